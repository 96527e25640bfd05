// Signals to the process while a machine is powered on: an interrupt from the terminal doesn't end
// the machine, and on request a hang-up suspends it and a termination powers it off.
//
// A terminal that closes sends the hang-up alone. A login session that ends, as when the host shuts
// down, sends both, in either order, and the guest is to be kept then, too: where a hang-up
// suspends, the termination waits a moment for one, and then for the suspend.
//
// A machine that "nohup" has started runs on when its terminal closes. No hang-up tells it then
// that it has to end, so the termination alone suspends it.
//
// Callbacks run in the main loop.
#include <csignal>
#include <memory>
#include <set>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/sig/sig.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/stateFiles.h"
#include "qev/checkpoint/suspend.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/statusMessages.h"
#include "qev/main/vui.h"

namespace {

void SigQEV_PowerOff(Device* device);

constexpr DeviceOps kDeviceOps = {
    .powerOff = SigQEV_PowerOff,
};

struct SigDevice : Device {
    SigDevice() : Device("SigQEV", &kDeviceOps) {}
};

void SetCallback(int signal, SigCallbackFn fn, bool isWanted) {
    static std::set<int> taken;
    if (isWanted && taken.insert(signal).second) {
        Sig_RegisterCallback(signal, SigDeferred, fn, nullptr);
    } else if (!isWanted && taken.erase(signal) != 0) {
        Sig_RegisterCallback(signal, SigDefault, nullptr, nullptr);
    }
}

// --- A suspend on a hang-up, and what a termination waits for ---

constexpr int64_t kHangUpFollowsUs = 1'000'000;
constexpr int64_t kNextTryUs = 15'000'000;
constexpr int kMostFailures = 8;
constexpr PollClassMask kTryClasses = PollMaskMain | PollMaskPaused;

// Nobody sees the guest any more, and its owner relies on the suspend. Where there is no room for
// the state, the guest is paused until there is. For any other reason, which may pass too, a few
// tries are made while it goes on.
struct HangUp {
    bool isWanted = false;  // until the machine is saved or can't be
    bool isTried = false;   // just now
    int failures = 0;       // for another reason than a lack of room
    bool holdsGuest = false;
    std::unique_ptr<VUIUrgentRequest> urgent;  // meanwhile: nobody is there to answer questions
    int status = 0;                            // tells clients why; 0 for none
    bool terminates = false;                   // a termination waits for the outcome
};
HangUp hangUp;

void TryAgain(void*);

void ScheduleTry(int64_t delayUs) {
    Poll_CallbackRemove(kTryClasses, PollFlagRemoveAtPowerOff, TryAgain, nullptr, PollRTime);
    VERIFY(Poll_Callback(kTryClasses, PollFlagRemoveAtPowerOff, TryAgain, nullptr, PollRTime,
                         delayUs, nullptr) == PollSuccess);
}

void HoldGuest(bool hold) {
    if (std::exchange(hangUp.holdsGuest, hold) == hold) {
        return;
    }
    QEV_StopVCPUs(hold, "SigQEV");
    hangUp.urgent = hold ? std::make_unique<VUIUrgentRequest>(VUIEnd::Suspend) : nullptr;
    if (hold) {
        Warning("SIG: The guest is paused until there is room for its state\n");
        hangUp.status = VUI_AddStatusMessage(
            "@&!*@*@(msg.sigQEV.noRoom)The terminal of the virtual machine has closed, but there "
            "isn't enough disk space to suspend it. It is paused until there is.\n");
    } else {
        VUI_RemoveStatusMessage(std::exchange(hangUp.status, 0));
    }
}

// No state is saved without it. It is missing where the machine's directory has got another name.
bool HasConfigFile() { return File_Exists(ConfigDB_GetConfigFilePath().value_or("")); }

// What a termination does by itself. Without a setting for it, the process ends at once.
void Terminate() {
    if (ConfigDB_GetBool(false, "signal.powerOffOnTERM") || PowerCycle_HasEnded()) {
        Warning("SIG: Powering off on a SIGTERM\n");
        QEVRequestPowerOff();
        return;
    }
    SetCallback(SIGTERM, nullptr, false);
    raise(SIGTERM);
}

// Where it never will, the guest goes on without a terminal.
bool MayWorkLater(int error) {
    switch (error) {
        case SUSPEND_E_NOSPACE:
            return HasConfigFile();
        case SUSPEND_E_CHECKPOINT:
        case SUSPEND_E_CONFIG:
        case SUSPEND_E_UNKNOWN:
            return HasConfigFile() && ++hangUp.failures < kMostFailures;
        default:
            return false;
    }
}

void OnSuspendEnded(void*, int error) {
    hangUp.isTried = false;
    if (error == SUSPEND_E_SUCCESS) {
        return;
    }
    if (!hangUp.terminates && MayWorkLater(error)) {
        HoldGuest(error == SUSPEND_E_NOSPACE);
        ScheduleTry(kNextTryUs);
        return;
    }
    HoldGuest(false);
    if (std::exchange(hangUp, {}).terminates) {
        Warning("SIG: Not suspended, ending on the SIGTERM\n");
        Terminate();
    }
}

void TryAgain(void*) {
    const bool isFull = Checkpoint_CheckSpace(Checkpoint_SuspendFileName(),
                                              CheckpointExplain::No) == CheckpointSpace::Full;
    Msg_Reset(false);
    if (isFull && HasConfigFile() && !hangUp.terminates) {
        HoldGuest(true);
        ScheduleTry(kNextTryUs);
    } else {
        hangUp.isTried = true;
        Checkpoint_Suspend(CHECKPOINT_SUSPEND_QUIET, OnSuspendEnded, nullptr);
    }
}

void BeginSuspend() {
    if (!std::exchange(hangUp.isWanted, true)) {
        hangUp.isTried = true;
        QEVRequestSuspend(OnSuspendEnded, nullptr);
    }
}

void OnNoHangUp(void*) { Terminate(); }

bool CancelTermination() {
    return Poll_CallbackRemove(PollMaskMainThread, 0, OnNoHangUp, nullptr, PollRTime);
}

// --- The signals ---

void OnInterrupt(int signal, siginfo_t*, void*, void*) {
    if (!PowerCycle_IsRunning()) {
        Warning("Ignoring interrupt while virtual machine is not running.\n");
    }
    Warning("Interrupt ignored.\n");
    Msg_AppendAndPost(MsgSeverity::Notice,
                      "@&!*@*@(msg.sigQEV.interrupt)Ctrl-C doesn't end a virtual machine. Shut its "
                      "guest down, or cut its power with a management client.\n");
    Sig_Continue(signal);
}

void OnHangUp(int signal, siginfo_t*, void*, void*) {
    Warning("SIG: Suspending on a SIGHUP\n");
    hangUp.terminates |= CancelTermination();
    BeginSuspend();
    Sig_Continue(signal);
}

void OnTermination(int signal, siginfo_t*, void*, void*) {
    const bool suspends = ConfigDB_GetBool(false, "signal.suspendOnHUP");
    if (suspends && Sig_WasIgnored(SIGHUP)) {
        BeginSuspend();
    }
    if (hangUp.isWanted) {
        Warning("SIG: Suspending before the SIGTERM\n");
        hangUp.terminates = true;
        VUI_EndQuestions(VUIEnd::Suspend);
        if (!hangUp.isTried) {  // the last chance
            ScheduleTry(0);
        }
    } else if (suspends) {
        CancelTermination();
        VERIFY(Poll_Callback(PollMaskMainThread, 0, OnNoHangUp, nullptr, PollRTime,
                             kHangUpFollowsUs, nullptr) == PollSuccess);
    } else {
        Terminate();
    }
    Sig_Continue(signal);
}

// The first row of the table: its record is the last one to be powered off.
bool SigQEV_PowerOn() {
    const bool suspends = ConfigDB_GetBool(false, "signal.suspendOnHUP");
    SetCallback(SIGINT, OnInterrupt, !Sig_WasIgnored(SIGINT));
    SetCallback(SIGHUP, OnHangUp, suspends && !Sig_WasIgnored(SIGHUP));
    SetCallback(SIGTERM, OnTermination,
                suspends || ConfigDB_GetBool(false, "signal.powerOffOnTERM"));
    Device_Register(new SigDevice);
    if (hangUp.isWanted && !hangUp.isTried) {  // a restart has come in between
        ScheduleTry(kNextTryUs);
    }
    return true;
}

void SigQEV_PowerOff(Device* device) {
    HoldGuest(false);
    // What comes while the machine restarts, as for a hot plug, is carried out when it runs again.
    if (!PowerCycle_IsRestarting()) {
        // The process ends by itself. A late signal only ends its questions: it must cut off
        // neither a revert or a snapshot that follows, nor the last answers.
        hangUp = {};
        if (!PowerCycle_IsMoreToCome()) {
            SetCallback(SIGINT, nullptr, false);
        }
        if (CancelTermination()) {
            Terminate();
        }
    }
    Device_DefaultPowerOff(device);
}

}  // namespace

POWERON_ROW(0, "SigQEV", SigQEV_PowerOn, nullptr);
