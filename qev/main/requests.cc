// Requests to the power cycle. They note what is wanted; the run loop carries it out.
#include "qev/main/qev.h"

#include <memory>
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
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/main/appState.h"
#include "qev/main/config/upgrade.h"
#include "qev/main/device/device.h"
#include "qev/main/qevInt.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradTransport.h"
#include "vmcore/monitorLoop.h"

QEVState qevState;
PowerCycleWishes powerCycleWishes;
PollExitFlag mainLoopExit = false;
std::atomic<bool> machineHasGone = false;

namespace {

void SetRunState(VMRunState state) {
    theCurrentVM->runState = state;
    QEV_WakeMainLoop();
}

// The devices and virtual CPUs have been reset, or not.
void QEVResetCB(bool ok) {
    if (ok) {
        AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_ON);
        return;
    }
    Warning("%s: Failed to reset device state. Powering off.\n", __func__);
    if (theCurrentVM == nullptr || theCurrentVM->runState == VM_POWER_OFF_REQUESTED) {
        return;
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.qev.resetError.callback)The virtual machine failed to reset and "
                      "must power off.");
    QEVRequestPowerOff();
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
};
std::vector<SuspendRequest> suspendsAfterRestart;

void StartSuspend(void* clientData) {
    const std::unique_ptr<SuspendRequest> request(static_cast<SuspendRequest*>(clientData));
    const bool exists = theCurrentVM != nullptr;
    if (powerCycleWishes.restarting && (!exists || theCurrentVM->runState == VM_POWERING_ON)) {
        suspendsAfterRestart.push_back(*request);
    } else if (exists) {
        Checkpoint_Suspend(0, request->done, request->data);
    } else if (request->done != nullptr) {  // powered off meanwhile
        request->done(request->data, SUSPEND_E_STATE);
    }
}

void PostSuspend(const SuspendRequest& request) {
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, StartSuspend,
                         new SuspendRequest(request), PollRTime, 0, nullptr) == PollSuccess);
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
    // Only a machine that runs leaves no saved state.
    if (powerCycleWishes.restarting &&
        (theCurrentVM == nullptr || theCurrentVM->runState != VM_RUNNING)) {
        powerCycleWishes.powerOffAfterwards = true;
        return true;
    }
    if (theCurrentVM == nullptr) {  // the main loop ends the process, or a power-on that begins
        powerCycleWishes.exit = true;
        Zorad_CancelPowerOn();
        VUI_EndQuestions(VUIEnd::PowerOff);
        QEV_WakeMainLoop();
        return true;
    }
    const VMRunState state = theCurrentVM->runState;
    switch (state) {
        case VM_POWERING_ON:  // which may be in the middle of anything, and ends itself
            powerCycleWishes.powerOffAfterwards = true;
            Zorad_CancelPowerOn();
            VUI_EndQuestions(VUIEnd::PowerOff);
            break;
        case VM_RUNNING:
            MonitorLoop_Pause(true);
            SetRunState(VM_POWER_OFF_REQUESTED);
            VUI_EndQuestions(VUIEnd::PowerOff);  // whoever asks holds the main loop up
            break;
        case VM_RESET_REQUESTED:  // the main loop has yet to see it
            powerCycleWishes.powerOffAfterwards = true;
            break;
        case VM_STOPPED:
            Warning("Power off request from invalid state %d\n", state);
            break;
        default:
            Log("Ignoring power off request from state %d\n", state);
            break;
    }
    return true;
}

bool QEVRequestReset() {
    if (!qevState.poweredOn) {
        Warning("VM reset: invalid state: cannot reset\n");
        return false;
    }
    if (theCurrentVM == nullptr) {
        Warning("VM reset: VM=NULL\n");
        return false;
    }
    const VMRunState state = theCurrentVM->runState;
    if (state == VM_POWERING_ON) {
        Warning("VM reset: The virtual machine is not initialized yet.\n");
        return false;
    }
    if (state == VM_RESET_REQUESTED) {
        // The restart does for both, unless it is for a hot plug, behind which the guest goes on.
        powerCycleWishes.resetAfterwards = Checkpoint_IsSuspendResumeActive();
        return true;
    }
    if (state != VM_RUNNING || Migrate_IsHandingOver()) {
        Warning("VM reset: The virtual machine is in state %d\n", state);
        return false;
    }
    if (ConfigDB_GetBool(false, "qev.reset.powerOff") || Upgrade_IsPending() ||
        Checkpoint_IsSuspendResumeActive()) {
        Log("VM reset requested: Attempting QEV power-off/on.\n");
        qevState.resetRequested = true;
        QEVVmdb_SetRequestReset(true);
        SetRunState(VM_RESET_REQUESTED);
    } else {
        Log("VM reset requested: Attempting CPUs/Devices reset.\n");
        Devices_Reset(nullptr, QEVResetCB);
    }
    return true;
}

bool QEVRequestRevert(uint32_t snapshotUid) {
    if (!qevState.poweredOn) {
        Warning("invalid state: cannot revert\n");
        return false;
    }
    if (theCurrentVM == nullptr) {
        Warning("revert: VM=NULL\n");
        return false;
    }
    const VMRunState state = theCurrentVM->runState;
    if (state == VM_POWERING_ON) {
        Warning("revert: The virtual machine is not initialized yet.\n");
        return false;
    }
    if (state != VM_RUNNING || Migrate_IsHandingOver()) {
        Warning("revert: The virtual machine is in state %d\n", state);
        return false;
    }
    Warning("\n\nQEVRequestRevert\n");
    powerCycleWishes.revertUid = snapshotUid;
    SetRunState(VM_REVERT_REQUESTED);
    // Going back to a snapshot replaces what the power-off would do with one.
    SnapshotQEV_SetPowerOffActionEnabled(false);
    return true;
}

void QEVCarryOutAfterRestart() {
    if (powerCycleWishes.powerOffAfterwards.exchange(false) && theCurrentVM != nullptr) {
        QEVRequestPowerOff();
    }
    if (powerCycleWishes.resetAfterwards.exchange(false) && theCurrentVM != nullptr) {
        QEVRequestReset();
    }
    for (const SuspendRequest& request : std::exchange(suspendsAfterRestart, {})) {
        PostSuspend(request);
    }
}

void QEVRequestSuspend(QEVSuspendDoneFn done, void* data) {
    PostSuspend({done, data});
    VUI_EndQuestions(VUIEnd::Suspend);  // whoever asks holds the main loop up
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
