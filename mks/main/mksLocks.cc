// The locks of the MKS, and how threads queue for the two that are contended.
//
// A thread that must wait takes a shadow lock first. So only one thread waits for the lock itself,
// and one that releases it and takes it again at once can't overtake those who wait.
#include "mks/main/mksLocks.h"

#include "mks/renderers/gl/host/glHost.h"
#include "mks/x11/mksX.h"
#include "qev/calls/graphics.h"

MKSLocks mksLocks;

namespace {

constexpr uint32_t kGLLockRank = 1260;
constexpr uint32_t kHostEventsLockRank = 1270;
constexpr uint32_t kScreenBufferLockRank = 1330;
constexpr uint32_t kInputLockRank = 1400;
constexpr uint32_t kXlibLockRank = 1999;
constexpr uint32_t kSocketLockRank = 2000;

}  // namespace

void MKSLocks_Init() {
    mksLocks = {
        .mksLock = MXUser_CreateRecLock("mksLock", kMKSLockRank),
        .mksShadowLock = MXUser_CreateExclLock("mksShadowLock", kMKSLockRank - 1),
        .glLock = MXUser_CreateExclLock("glLock", kGLLockRank),
        .glShadowLock = MXUser_CreateExclLock("glShadowLock", kGLLockRank - 1),
        .mksSocketLock = MXUser_CreateRecLock("mksSocketLock", kSocketLockRank),
        .mksInputLock = MXUser_CreateExclLock("mksInputLock", kInputLockRank),
        .mksScreenBufferLock = MXUser_CreateExclLock("mksScreenBufferLock", kScreenBufferLockRank),
        .mksHostEventsLock = MXUser_CreateExclLock("mksHostEventsLock", kHostEventsLockRank),
        .mksXlibLock = MXUser_CreateRecLock("mksXlibLock", kXlibLockRank),
    };
}

void MKSLocks_Exit() {
    const MKSLocks old = mksLocks;
    mksLocks = {};
    MXUser_DestroyRecLock(old.mksLock);
    MXUser_DestroyExclLock(old.mksShadowLock);
    MXUser_DestroyExclLock(old.glLock);
    MXUser_DestroyExclLock(old.glShadowLock);
    MXUser_DestroyRecLock(old.mksSocketLock);
    MXUser_DestroyExclLock(old.mksInputLock);
    MXUser_DestroyExclLock(old.mksScreenBufferLock);
    MXUser_DestroyExclLock(old.mksHostEventsLock);
    MXUser_DestroyRecLock(old.mksXlibLock);
}

void MKS_AcquireLock() {
    if (!MXUser_TryAcquireRecLock(mksLocks.mksLock)) {
        const ExclLockScope queue(mksLocks.mksShadowLock);
        MXUser_AcquireRecLock(mksLocks.mksLock);
    }
}

void MKS_ReleaseLock() { MXUser_ReleaseRecLock(mksLocks.mksLock); }

bool MKS_IsLocked() {
    return mksLocks.mksLock != nullptr && MXUser_IsCurThreadHoldingRecLock(mksLocks.mksLock);
}

void MKS_AcquireGLLock() {
    {
        const ExclLockScope queue(mksLocks.glShadowLock);
        SVGA_WantGLLock();
        MXUser_AcquireExclLock(mksLocks.glLock);
    }
    GLHost_MakeCurrent();
}

void MKS_AcquireGLLockSVGA() {
    {
        const ExclLockScope queue(mksLocks.glShadowLock);
        MXUser_AcquireExclLock(mksLocks.glLock);
    }
    GLHost_MakeCurrent();
}

void MKS_ReleaseGLLock() {
    GLHost_ReleaseCurrent();
    MKSX_ScheduleEvents(MKSXFlush::Yes);
    MXUser_ReleaseExclLock(mksLocks.glLock);
}
