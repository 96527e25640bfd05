// Requests to the power cycle. They note what is wanted; the run loop carries it out.
#include "qev/main/qev.h"

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/disk.h"
#include "qev/calls/monitorCore.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/main/appState.h"
#include "qev/main/config/upgrade.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycleInt.h"
#include "qev/main/qevInt.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradTransport.h"

QEVState qevState;
PowerCycleWishes powerCycleWishes;
PollExitFlag mainLoopExit = false;

namespace {

int RunState() { return theCurrentVM == nullptr ? VM_STOPPED : theCurrentVM->runState.load(); }

// The devices and virtual CPUs have been reset, or not.
void QEVResetCB(bool ok) {
    if (ok) {
        AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_ON);
        return;
    }
    Warning("%s: Failed to reset device state. Powering off.\n", __func__);
    if (!PowerCycle_IsRunning()) {
        return;
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.qev.resetError.callback)The virtual machine failed to reset and "
                      "must power off.");
    QEVRequestPowerOff();
}

bool RefuseReset() {
    if (!qevState.poweredOn) {
        Warning("VM reset: invalid state: cannot reset\n");
    } else if (theCurrentVM == nullptr) {
        Warning("VM reset: VM=NULL\n");
    } else if (PowerCycle_IsStarting()) {
        Warning("VM reset: The virtual machine is not initialized yet.\n");
    } else {
        Warning("VM reset: The virtual machine is in state %d\n", RunState());
    }
    return false;
}

bool RefuseRevert() {
    if (!qevState.poweredOn) {
        Warning("invalid state: cannot revert\n");
    } else if (theCurrentVM == nullptr) {
        Warning("revert: VM=NULL\n");
    } else if (PowerCycle_IsStarting()) {
        Warning("revert: The virtual machine is not initialized yet.\n");
    } else {
        Warning("revert: The virtual machine is in state %d\n", RunState());
    }
    return false;
}

// Powers the machine off and on. False when it doesn't come back.
bool Restart(PowerEvent why) {
    const bool comesBack = PowerCycleMove(why) != PowerOutcome::Refused;
    QEV_WakeMainLoop();
    return comesBack;
}

bool IsPoweredOnWithTools() {
    return AppState_Get(AppStateVariable::Power) == APPSTATE_POWERED_ON &&
           Tools_GetRunningStatus() != 0;
}

bool IsSuspended() {
    const int state = AppState_Get(AppStateVariable::Checkpoint);
    return state == APPSTATE_SUSPENDED || state == APPSTATE_SUSPENDED_READ_ONLY;
}

struct SuspendRequest {
    QEVSuspendDoneFn done;
    void* data;
    std::optional<VUIUrgentRequest> urgent;  // until it begins
};
using SuspendRequestPtr = std::unique_ptr<SuspendRequest>;
std::vector<SuspendRequestPtr> laterSuspends;  // for a machine that has yet to run

void StartSuspend(void* clientData) {
    SuspendRequestPtr request(static_cast<SuspendRequest*>(clientData));
    const PowerPhase phase = PowerCycle_GetState().phase;
    if (phase == PowerPhase::Starting || phase == PowerPhase::Restarting) {
        laterSuspends.push_back(std::move(request));
        return;
    }
    request->urgent.reset();  // it may have something to ask
    if (theCurrentVM != nullptr) {
        Checkpoint_Suspend(0, request->done, request->data);
    } else if (request->done != nullptr) {  // powered off meanwhile
        request->done(request->data, SUSPEND_E_STATE);
    }
}

void PostSuspend(SuspendRequestPtr request) {
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, StartSuspend, request.release(),
                         PollRTime, 0, nullptr) == PollSuccess);
}

}  // namespace

void QEVRequestPowerOn() {
    if (qevState.exiting) {
        Warning("Ignoring power on request (the process ends).\n");
    } else if (qevState.poweredOn) {
        Warning("Ignoring power on request (already powered on).\n");
    } else if (qevState.powerOnRequested.exchange(true)) {
        Warning("Ignoring power on request (already requested).\n");
    } else {
        QEV_WakeMainLoop();
    }
}

bool QEVRequestPowerOff() {
    const PowerOutcome outcome = PowerCycleMove(PowerEvent::PowerOff);
    switch (outcome) {
        case PowerOutcome::Done:
            MonitorLoop_Pause(true);
            break;
        case PowerOutcome::Cancels:  // a power-on may be in the middle of anything, and ends itself
            Zorad_CancelPowerOn();
            break;
        case PowerOutcome::Later:  // only a machine that runs leaves no saved state
            break;
        case PowerOutcome::Refused:  // one whose power-on has failed may wait for a reader
            Log("Ignoring power off request from state %d\n", RunState());
            break;
    }
    VUI_EndQuestions(VUIEnd::PowerOff);  // whoever asks holds the main loop up
    QEV_WakeMainLoop();
    return true;
}

bool QEVRequestReset() {
    if (PowerCycle_GetState().phase == PowerPhase::Restarting) {
        return PowerCycleMove(PowerEvent::Reset) != PowerOutcome::Refused;
    }
    if (!PowerCycle_IsRunning() || Migrate_IsHandingOver()) {
        return RefuseReset();
    }
    if (ConfigDB_GetBool(false, "qev.reset.powerOff") || Upgrade_IsPending() ||
        Checkpoint_IsSuspendResumeActive()) {
        Log("VM reset requested: Attempting QEV power-off/on.\n");
        return Restart(PowerEvent::Reset);
    }
    Log("VM reset requested: Attempting CPUs/Devices reset.\n");
    Devices_Reset(nullptr, QEVResetCB);
    return true;
}

bool QEVRequestResume() { return Restart(PowerEvent::Resume); }

bool QEVRequestRevert(uint32_t snapshotUid) {
    if (Migrate_IsHandingOver() || PowerCycleMove(PowerEvent::Revert) != PowerOutcome::Done) {
        return RefuseRevert();
    }
    Warning("\n\nQEVRequestRevert\n");
    powerCycleWishes.revertUid = snapshotUid;
    // Going back to a snapshot replaces what the power-off would do with one.
    SnapshotQEV_SetPowerOffActionEnabled(false);
    QEV_WakeMainLoop();
    return true;
}

void QEVCarryOutLater() {
    if (PowerCycle_GetState().phase == PowerPhase::On) {
        const PowerCycleLater later = PowerCycleTakeLater();
        if (later.powerOff) {
            QEVRequestPowerOff();
        } else if (later.reset) {
            QEVRequestReset();
        }
    }
    for (SuspendRequestPtr& request : std::exchange(laterSuspends, {})) {
        PostSuspend(std::move(request));
    }
}

void QEVRequestSuspend(QEVSuspendDoneFn done, void* data) {
    auto request = std::make_unique<SuspendRequest>(done, data);
    request->urgent.emplace(VUIEnd::Suspend);  // whoever asks holds the main loop up
    PostSuspend(std::move(request));
}

bool QEV_SoftHalt(QEVSoftDoneFn done, void* data) {
    if (!IsPoweredOnWithTools()) {
        Warning("QEV: attempted to do a soft halt while not in the correct state. Ignored...\n");
        return false;
    }
    return ToolsRunningStatus_RequestStateChange(TOOLS_HALT, done, data);
}

bool QEV_SoftReboot(QEVSoftDoneFn done, void* data) {
    if (!IsPoweredOnWithTools()) {
        Warning("QEV: attempted to do a soft reboot while not in the correct state. Ignored...\n");
        return false;
    }
    return ToolsRunningStatus_RequestStateChange(TOOLS_REBOOT, done, data);
}

bool QEV_SoftSuspend(QEVSoftDoneFn done, void* data) {
    if (!IsPoweredOnWithTools()) {
        Warning("QEV: attempted to do a soft suspend while not in the correct state. Ignored...\n");
        return false;
    }
    return ToolsRunningStatus_RequestStateChange(TOOLS_SUSPEND, done, data);
}

bool QEV_SoftResume(QEVSoftDoneFn done, void* data) {
    if (AppState_Get(AppStateVariable::Power) != APPSTATE_POWERED_OFF) {
        Warning("QEV: attempted to do a soft resume while not in the correct state. Ignored...\n");
        return false;
    }
    QEVRequestPowerOn();
    return ToolsRunningStatus_RequestStateChange(TOOLS_RESUME, done, data);
}

bool QEV_SoftPowerOn(QEVSoftDoneFn done, void* data) {
    if (AppState_Get(AppStateVariable::Power) != APPSTATE_POWERED_OFF || IsSuspended()) {
        Warning("QEV: attempted to do a soft poweron while not in the correct state. Ignored...\n");
        return false;
    }
    QEVRequestPowerOn();
    return ToolsRunningStatus_RequestStateChange(TOOLS_POWER_ON, done, data);
}

void QEV_StopVCPUs(bool stop, const char*) {
    VM* vm = theCurrentVM;
    if (vm == nullptr || (!stop && vm->stopCount == 0)) {
        return;
    }
    vm->stopCount += stop ? 1 : -1;
    MonitorLoop_Pause(stop);
    QEV_WakeMainLoop();  // which poll class it serves depends on the count
}

void QEV_WakeMainLoop() {
    mainLoopExit = true;
    Poll_NotifyChange(PollMaskMainThread);
}

void QEVSkipCleanShutdown() { powerCycleWishes.skipCleanShutdown = true; }

void QEV_ReportPoweredOn(bool report) {
    const RecLockScope lock(theCurrentVM->vmLock);
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_ON);
    theCurrentVM->reportedPoweredOn = true;
    PowerCycleMove(PowerEvent::Launched);
    QEV_WakeMainLoop();  // which has kept operations waiting
    Disk_PostPowerOn();
    if (!Disk_AttachDEZAFilter()) {
        if (ConfigDB_GetBool(false, "disk.needDEZAAttachToPowerOn")) {
            Panic("Failed to attach DEZA filter on disk devices. Panic'ing.");
        }
        Log("%s: Failed to attach the DEZA filter. Moving on without the DEZA on some disk "
            "devices.\n",
            __func__);
    }
    Migrate_CleanupIfDeferred();
    ZoradTransport_ServerResumeListen();
    ToolsRunningStatus_ArmInactivityTimer();
    if (report) {
        VMAutomation_ReportEvent(VMAUTOMATION_EVENT_CHECKPOINT_COMPLETED);
    }
}
