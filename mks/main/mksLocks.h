// The locks of the MKS.
//
// Order: VM lock, GL lock, the adapter's locks, MKS lock, then the others by their ranks. A thread
// takes a lock only while it holds none that comes after it.
//
// The MKS lock guards the state of the MKS: windows, screens, grab, and the renderer's state that
// it shares with the adapter's thread. It is recursive.
//
// The GL lock is held by whoever draws with the renderer. The adapter's thread holds it for life
// and gives it up for a moment when MKS_AcquireGLLock asks it to: so never take it in another way.
#pragma once

#include <cstdint>

#include "lib/lock/userLock.h"

struct MKSLocks {
    MXUserRecLock* mksLock = nullptr;               // "mksLock"
    MXUserExclLock* mksShadowLock = nullptr;        // whoever waits for the MKS lock holds this
    MXUserExclLock* glLock = nullptr;               // "glLock"
    MXUserExclLock* glShadowLock = nullptr;         // whoever waits for the GL lock holds this
    MXUserRecLock* mksSocketLock = nullptr;         // sockets of remote consoles
    MXUserExclLock* mksInputLock = nullptr;         // input filters and their state
    MXUserExclLock* mksScreenBufferLock = nullptr;  // the pixels of the guest's screens
    MXUserExclLock* mksHostEventsLock = nullptr;    // the host's input events
    MXUserRecLock* mksXlibLock = nullptr;           // every call of the X library
};

// Null from MKS_Exit on and before MKS_Init.
extern MKSLocks mksLocks;

inline constexpr uint32_t kMKSLockRank = 1310;

void MKSLocks_Init();
void MKSLocks_Exit();

void MKS_AcquireLock();
void MKS_ReleaseLock();
bool MKS_IsLocked();  // by the calling thread

// Take the GL lock and make the renderer's context current on this thread. The second form is the
// adapter's thread's own.
void MKS_AcquireGLLock();
void MKS_AcquireGLLockSVGA();
void MKS_ReleaseGLLock();

class [[nodiscard]] MKSLockScope {
  public:
    MKSLockScope() { MKS_AcquireLock(); }
    ~MKSLockScope() { MKS_ReleaseLock(); }
    MKSLockScope(const MKSLockScope&) = delete;
    MKSLockScope& operator=(const MKSLockScope&) = delete;
};

// Gives the MKS lock up for a step that takes long and needs nothing that it guards, however often
// this thread has taken it. Its callers must expect that others had it meanwhile.
class [[nodiscard]] MKSLockPause {
  public:
    MKSLockPause() {
        while (MKS_IsLocked()) {
            MKS_ReleaseLock();
            depth_++;
        }
    }
    ~MKSLockPause() {
        while (depth_-- > 0) {
            MKS_AcquireLock();
        }
    }
    MKSLockPause(const MKSLockPause&) = delete;
    MKSLockPause& operator=(const MKSLockPause&) = delete;

  private:
    int depth_ = 0;
};

class [[nodiscard]] MKSGLLockScope {
  public:
    MKSGLLockScope() { MKS_AcquireGLLock(); }
    ~MKSGLLockScope() { MKS_ReleaseGLLock(); }
    MKSGLLockScope(const MKSGLLockScope&) = delete;
    MKSGLLockScope& operator=(const MKSGLLockScope&) = delete;
};
