// The life of the MKS thread.
//
//     main thread                       MKS thread
//     PowerOn: start      ────────────► modules power on
//              wait       ◄──────────── done
//     StartThreadLoop     ────────────► its poll loop
//     Stop:    exit flag  ────────────► gives input, windows and screens up
//              wait       ◄──────────── done
//     PowerOff: go on     ────────────► modules power off, the thread ends
#include "mks/main/mksThread.h"

#include <atomic>
#include <memory>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksInt.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksMsg.h"
#include "mks/renderers/mksRenderRecord.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/mksX.h"
#include "qev/calls/screen.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr size_t kStackSize = 2 << 20;
constexpr uint32_t kSignalRank = 2000;
constexpr uint32_t kLoopTimeoutUs = 1'000'000;
constexpr uint32_t kCallbackFlags = PollFlagRemoveAtPowerOff | PollFlagNoVMLock;

struct Thread {
    std::unique_ptr<MXUserSemaphore> threadSignal{
        MXUser_CreateSemaphore("mksThreadSignal", kSignalRank)};
    std::unique_ptr<MXUserSemaphore> mainSignal{
        MXUser_CreateSemaphore("mksMainSignal", kSignalRank)};
    std::atomic<bool> finalized = false;  // has been let into its loop
    bool stopped = false;                 // has left it
};

// Changed on the main thread only, while the MKS thread doesn't run.
std::unique_ptr<Thread> thread;
std::atomic<VThreadID> threadId = 0;
PollExitFlag exitRequested = false;

// The main thread's VM lock, to whatever depth it holds it, given up for a scope.
class VMLockReleased {
  public:
    VMLockReleased() {
        while (lock_ != nullptr && MXUser_IsCurThreadHoldingRecLock(lock_)) {
            MXUser_ReleaseRecLock(lock_);
            depth_++;
        }
    }
    ~VMLockReleased() {
        while (depth_-- > 0) {
            MXUser_AcquireRecLock(lock_);
        }
    }
    VMLockReleased(const VMLockReleased&) = delete;
    VMLockReleased& operator=(const VMLockReleased&) = delete;

  private:
    MXUserRecLock* const lock_ = VM_GetLock();
    int depth_ = 0;
};

void RunLoop() {
    while (!exitRequested) {
        MKSX_ScheduleEvents(MKSXFlush::Yes);
        Poll_LoopTimeout(true, &exitRequested, PollClassMks, kLoopTimeoutUs);
    }
}

void LeaveLoop() {
    const MKSGLLockScope gl;
    {
        const MKSLockScope lock;
        if (mks.config.clearClipboardOnExit) {
            MKS_SetHostSelection({});
        }
        MKS_Release(true);
        MKS_Ungrab(MKSUngrab::Hard);
        SWBWindow_DestroyAll();
        SWBScreen_DestroyAll();
    }
    MKSRenderRecord_Request(MKSRecordRequest::Close);
    if (thread->finalized) {
        MKS_RunActions();
    }
}

void MKSThreadMain(void*) {
    Log("MKS thread is alive\n");
    const int priority = ConfigDB_GetInt32(0, "mks.threadPriority");
    if (priority != 0 && !VThread_SetSchedPriority(priority)) {
        Log("MKS: Unable to set thread priority\n");
    }
    MXUser_DownSemaphore(thread->threadSignal.get());
    MKS_ThreadPowerOn();
    MXUser_UpSemaphore(thread->mainSignal.get());

    MXUser_DownSemaphore(thread->threadSignal.get());
    // Devices hand the guest its input on this thread.
    PhysMem_RegisterThread();
    RunLoop();
    LeaveLoop();
    PhysMem_UnregisterThread();
    MXUser_UpSemaphore(thread->mainSignal.get());

    MXUser_DownSemaphore(thread->threadSignal.get());
    MKS_ThreadPowerOff();
    Log("MKS thread is exiting\n");
}

}  // namespace

bool MKSThread_PowerOn() {
    const VMLockReleased released;
    thread = std::make_unique<Thread>();
    exitRequested = false;
    VThreadID id;
    VERIFY(VThread_CreateThreadWithStackSize(MKSThreadMain, nullptr, "mks", kStackSize, &id));
    threadId = id;
    MXUser_UpSemaphore(thread->threadSignal.get());
    MXUser_DownSemaphore(thread->mainSignal.get());
    const bool ok = mks.poweredOn;
    if (!ok) {
        MKS_PostMsg(MsgSeverity::Error,
                    "@&!*@*@(msg.mks.powerOnFailed)Failed to initialize mouse-keyboard-screen "
                    "control.\n");
        MKSThread_PowerOff();
    }
    MKS_DeliverMsgs();
    return ok;
}

void MKS_StartThreadLoop() {
    if (thread != nullptr && !thread->finalized.exchange(true)) {
        MXUser_UpSemaphore(thread->threadSignal.get());
    }
}

void MKSThread_Stop() {
    if (thread == nullptr) {
        return;
    }
    const VMLockReleased released;
    if (thread->stopped) {
        Log("MKS thread was already stopped\n");
    } else {
        exitRequested = true;
        Poll_NotifyChange(PollMaskMks);
        if (!thread->finalized) {
            Log("MKS thread stopping before Finalize\n");
            MXUser_UpSemaphore(thread->threadSignal.get());
        }
        MXUser_DownSemaphore(thread->mainSignal.get());
        thread->stopped = true;
        Log("MKS thread is stopped\n");
    }
    MKS_DeliverMsgs();
}

void MKSThread_PowerOff() {
    if (thread == nullptr) {
        return;
    }
    MKSThread_Stop();
    const VMLockReleased released;
    MXUser_UpSemaphore(thread->threadSignal.get());
    VThread_DestroyThread(threadId);
    threadId = 0;
    thread.reset();
}

bool MKS_IsMKSThread() { return VThread_CurID() == threadId; }

bool MKSThread_IsStopping() { return exitRequested; }

bool MKSThread_RunLater(PollCallbackFn callback, void* data, int64_t delayUs) {
    return !PowerCycle_HasStopped() && Poll_Callback(PollMaskMks, kCallbackFlags, callback, data,
                                                     PollRTime, delayUs, nullptr) == PollSuccess;
}

bool MKSThread_RunPeriodically(PollCallbackFn callback, void* data, int64_t periodUs) {
    return !PowerCycle_HasStopped() &&
           Poll_Callback(PollMaskMks, kCallbackFlags | PollFlagPeriodic, callback, data, PollRTime,
                         periodUs, nullptr) == PollSuccess;
}

bool MKSThread_Cancel(PollCallbackFn callback, void* data) {
    return Poll_CallbackRemove(PollMaskMks, kCallbackFlags, callback, data, PollRTime);
}
