// The frame scheduler.
//
// A request is outstanding until a frame runs. It runs at once, or by a timer: when the last frame
// was less than `intervalUs` ago, or the caller can wait for further changes. A delay that reaches
// beyond the interval is kept by the requests that follow, which would else run at once and leave
// nothing to wait for.
#include "mks/main/mksFrame.h"

#include <algorithm>
#include <memory>

#include "lib/lock/userLock.h"
#include "mks/backends/vnc/vncSwb.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksScreenShotMgr.h"
#include "mks/main/mksThread.h"
#include "mks/main/swbvmdb.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbScreenComp.h"
#include "mks/swb/swbWinComp.h"
#include "mks/swb/winBSOD.h"

namespace {

constexpr uint32_t kLockRank = 2000;

// Lives with the process: requests may come at any time, also from the adapter's power-on.
struct Frame {
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("mksFrame", kLockRank)};

    // Under the lock.
    int64_t lastUs = 0;  // when the last frame ran
    int64_t nextUs = 0;  // when the timer is due
    int64_t intervalUs = 0;
    bool isPending = false;  // requested, and not run yet
    bool isTimerArmed = false;
    bool keepsDeadline = false;  // nextUs holds for further requests, too
    bool drawsAll = false;       // frames have been skipped: what had changed is forgotten
    uint32_t watchers = 0;       // a bit each
};

Frame& GetFrame() {
    static Frame& frame = *new Frame;  // threads may still ask for frames when the process ends
    return frame;
}

enum class Urgency { Normal, Forced };

bool IsWatched(const Frame& frame) {
    return frame.watchers != 0 || !mks.config.allowFrameWatchingChecks;
}

void OnTimer(void*);

// How long the frame has to wait.
int64_t ChooseDelay(Frame* frame, int64_t now, int64_t delayUs) {
    if (frame->keepsDeadline) {
        return std::max<int64_t>(0, frame->nextUs - now);
    }
    const int64_t elapsed = std::max<int64_t>(0, now - frame->lastUs);
    if (frame->intervalUs >= elapsed) {
        return std::max<int64_t>(0, frame->lastUs + frame->intervalUs - now);
    }
    frame->keepsDeadline = delayUs > 0;
    return delayUs;
}

void Request(int64_t delayUs, Urgency urgency) {
    Frame& frame = GetFrame();
    {
        const ExclLockScope lock(frame.lock.get());
        if (urgency == Urgency::Normal && frame.isPending) {
            return;
        }
        frame.isPending = true;
        if (urgency == Urgency::Normal && !IsWatched(frame)) {
            return;  // the first watcher will run it
        }
        const int64_t now = MKS_NowUs();
        delayUs = urgency == Urgency::Forced ? 0 : ChooseDelay(&frame, now, delayUs);
        if (frame.isTimerArmed) {
            MKSThread_Cancel(OnTimer, nullptr);
        }
        frame.nextUs = now + delayUs;
        frame.isTimerArmed = delayUs > 0 && MKSThread_RunLater(OnTimer, nullptr, delayUs);
        if (delayUs > 0) {
            return;
        }
    }
    MKS_PostAction(MKSAction::Frame);
}

void OnTimer(void*) {
    {
        const ExclLockScope lock(GetFrame().lock.get());
        GetFrame().isTimerArmed = false;
    }
    Request(0, Urgency::Forced);
}

// What of the frame's duties is due: false when nobody watches. `drawsAll` tells that changes have
// been forgotten.
bool Begin(bool* drawsAll) {
    Frame& frame = GetFrame();
    const ExclLockScope lock(frame.lock.get());
    frame.keepsDeadline = false;
    if (!IsWatched(frame)) {
        frame.drawsAll = true;
        return false;
    }
    frame.lastUs = MKS_NowUs();
    frame.isPending = false;
    *drawsAll = frame.drawsAll;
    frame.drawsAll = false;
    return true;
}

void ComposeScreens() {
    const uint32_t changed = SWBScreenComp_Compose();
    for (uint32_t rest = changed; rest != 0; rest &= rest - 1) {
        const int32_t screen = __builtin_ctz(rest);
        if (MKSFrame_IsWatching(MKSFrameWatcher::TextScreen)) {
            WinBSOD_Update(screen);
        }
        if (MKSFrame_IsWatching(MKSFrameWatcher::RemoteDisplay)) {
            VNCSWB_UpdateScreen(screen);
        }
    }
    if (MKSFrame_IsWatching(MKSFrameWatcher::Windows)) {
        SWBWinComp_Compose(changed);
    }
    if (MKSFrame_IsWatching(MKSFrameWatcher::Screenshots)) {
        MKSScreenShotMgr_Serve();
    }
    if (MKSFrame_IsWatching(MKSFrameWatcher::WindowFences)) {
        SWBVmdbSignalFence();
    }
    SWBScreenComp_ClearDamage();
}

void PowerOn() {
    MKS_LogArea(mks.config.logLevelFrame, 1, "MKSFrame: Powering on MKSFrame\n");
    Frame& frame = GetFrame();
    const ExclLockScope lock(frame.lock.get());
    const int64_t framesPerSecond = mks.config.maxCompositingFPS;
    frame.intervalUs = framesPerSecond > 0 ? 1'000'000 / framesPerSecond : 0;
    frame.lastUs = MKS_NowUs() - frame.intervalUs;
}

void PowerOff() {
    Frame& frame = GetFrame();
    const ExclLockScope lock(frame.lock.get());
    MKSThread_Cancel(OnTimer, nullptr);
    frame.isPending = frame.isTimerArmed = frame.keepsDeadline = frame.drawsAll = false;
    frame.watchers = 0;
}

MKS_MODULE_ROW(11, "MKSFrame", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

void MKSFrame_Request() { Request(0, Urgency::Normal); }

void MKSFrame_RequestWithDelay() {
    Request(std::max<int64_t>(0, mks.config.updateCoalescePeriodUS), Urgency::Normal);
}

void MKSFrame_RequestWithVDPDelay() {
    Request(std::max<int64_t>(0, mks.config.vdpMinFrameDelayMS) * 1000, Urgency::Normal);
}

void MKSFrame_RequestNow() { Request(0, Urgency::Forced); }

void MKSFrame_HostFrame() {
    const auto isPending = [] {
        const ExclLockScope lock(GetFrame().lock.get());
        return GetFrame().isPending;
    };
    if (!mks.config.ignoreHostFrames && isPending()) {
        Request(0, Urgency::Forced);
    }
}

void MKSFrame_SetWatching(MKSFrameWatcher watcher, bool watching) {
    Frame& frame = GetFrame();
    const uint32_t bit = 1u << static_cast<int>(watcher);
    {
        const ExclLockScope lock(frame.lock.get());
        const uint32_t before = frame.watchers;
        frame.watchers = watching ? before | bit : before & ~bit;
        if (!mks.config.allowFrameWatchingChecks || (before == 0) == (frame.watchers == 0)) {
            return;
        }
    }
    // A first watcher gets its frame; after the last one the devices forget what had changed.
    Request(0, Urgency::Forced);
}

bool MKSFrame_IsWatching(MKSFrameWatcher watcher) {
    const ExclLockScope lock(GetFrame().lock.get());
    return (GetFrame().watchers >> static_cast<int>(watcher) & 1) != 0;
}

bool MKSFrame_IsAnyWatching() {
    const ExclLockScope lock(GetFrame().lock.get());
    return IsWatched(GetFrame());
}

void MKSFrame_Run() {
    bool drawsAll = false;
    if (!Begin(&drawsAll)) {
        MKSRole_SkipFrame();
        return;
    }
    MKSRole_PrepareFrame();
    const MKSLockScope lock;
    if (drawsAll) {
        SWBScreenComp_DamageAll();
    }
    ComposeScreens();
}
