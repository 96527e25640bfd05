// Signals to the process while a machine is powered on: an interrupt from the terminal doesn't end
// the machine, and on request a hang-up suspends it and a termination powers it off.
//
// Callbacks run in the main loop.
#include <set>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/sig/sig.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"

namespace {

void SigQEV_PowerOff(Device* device);

constexpr DeviceOps kDeviceOps = {
    .powerOff = SigQEV_PowerOff,
};

struct SigDevice : Device {
    SigDevice() : Device("SigQEV", &kDeviceOps) {}
};

// A host that shuts down sends both signals, the hang-up first: a termination behind it must not
// take the memory that the guest is to keep. Both end the process.
struct {
    bool isUnderWay = false;
    bool powersOffOnFailure = false;
} suspend;

void OnSuspendEnded(void*, int error) {
    const bool powersOff = std::exchange(suspend, {}).powersOffOnFailure;
    if (error != 0 && powersOff) {
        Warning("SIG: Not suspended, powering off\n");
        QEVRequestPowerOff();
    }
}

void OnInterrupt(int signal, siginfo_t*, void*, void*) {
    if (theCurrentVM == nullptr || theCurrentVM->runState != VM_RUNNING) {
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
    if (!std::exchange(suspend.isUnderWay, true)) {
        QEVRequestSuspend(OnSuspendEnded, nullptr);
    }
    Sig_Continue(signal);
}

void OnTermination(int signal, siginfo_t*, void*, void*) {
    if (suspend.isUnderWay) {
        Warning("SIG: Suspending before the SIGTERM\n");
        suspend.powersOffOnFailure = true;
        VUI_EndQuestions(VUIEnd::Suspend);
    } else {
        Warning("SIG: Powering off on a SIGTERM\n");
        QEVRequestPowerOff();
    }
    Sig_Continue(signal);
}

void SetCallback(int signal, SigCallbackFn fn, bool isWanted) {
    static std::set<int> taken;
    if (isWanted && taken.insert(signal).second) {
        Sig_RegisterCallback(signal, SigDeferred, fn, nullptr);
    } else if (!isWanted && taken.erase(signal) != 0) {
        Sig_RegisterCallback(signal, SigDefault, nullptr, nullptr);
    }
}

// The first row of the table: its record is the last one to be powered off.
bool SigQEV_PowerOn() {
    SetCallback(SIGINT, OnInterrupt, true);
    SetCallback(SIGHUP, OnHangUp, ConfigDB_GetBool(false, "signal.suspendOnHUP"));
    SetCallback(SIGTERM, OnTermination, ConfigDB_GetBool(false, "signal.powerOffOnTERM"));
    Device_Register(new SigDevice);
    return true;
}

void SigQEV_PowerOff(Device* device) {
    // What comes while the machine restarts, as for a hot plug, is carried out when it runs again.
    if (!PowerCycle_IsRestarting()) {
        for (const int signal : {SIGINT, SIGHUP, SIGTERM}) {
            SetCallback(signal, nullptr, false);
        }
    }
    Device_DefaultPowerOff(device);
}

}  // namespace

POWERON_ROW(0, "SigQEV", SigQEV_PowerOn, nullptr);
