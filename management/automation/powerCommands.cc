#include "management/automation/powerCommands.h"

#include <strings.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <string>

#include "lib/log/log.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshot.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "management/snapshot/take.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/save.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/checkpoint/suspend.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/operations/operations.h"

namespace {

int vmAutomationPauseRefCount = 0;
OperationTicket pausing;             // while that is above 0
bool softPowerOffRequested = false;  // the guest was asked to end, by a power-off or a suspend

// Adds the type that the configuration names for the operation.
JolError AddConfiguredType(const char* operation, uint32_t* options) {
    if ((*options & VM_POWER_CONFIGURED) == 0) {
        return JOL_OK;
    }
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return JOL_E_VMDB;
    }
    std::string type;
    if (Vmdb_Get(context.get(), std::string("qev/cfgState/val/powerType/") + operation, &type) <
        0) {
        type.clear();
    }
    if (strcasecmp(type.c_str(), "hard") == 0) {
        *options |= VM_POWER_HARD;
    } else if (strcasecmp(type.c_str(), "soft") == 0) {
        *options |= VM_POWER_SOFT;
    }
    return JOL_OK;
}

// The running guest is lost with the power-off, so a revert that can't succeed is refused before.
JolError CheckRevert(int64_t uid, SnapshotRoom* room) {
    if (Checkpoint_IsLazySaving()) {  // perhaps into this snapshot
        Checkpoint_FinishLazy(false, false);
    }
    SnapshotTree tree;
    const std::optional<KeySafeUserRing> ring = ConfigDB_GetKeySafeCopy();
    const SnapshotMachine machine = {ConfigDB_GetConfigFilePath().value_or(""),
                                     ConfigDB_GetKeyLocator(), ring ? &*ring : nullptr};
    SnapshotError error = Snapshot_GetTree(machine, &tree);
    if (!error.Failed()) {
        if (std::ranges::find(tree.nodes, uid, &SnapshotTree::Node::uid) == tree.nodes.end()) {
            return JOL_E_SNAPSHOT_NOTFOUND;
        }
        MsgList reasons;
        error = Snapshot_IsRevertAllowed(machine, static_cast<int32_t>(uid), &reasons, room);
        Msg_AppendMsgList(reasons);
    }
    if (error.Failed()) {
        Log("%s: Can't revert to snapshot %d: %s.\n", "VMAutomation_InitiatePowerOff",
            static_cast<int>(uid), Snapshot_Err2String(error));
    }
    return error.Failed()
               ? Jol_TranslateSnapshotError(error.type, static_cast<uint32_t>(error.libraryError))
               : JOL_OK;
}

void DisablePowerOffSnapshot() {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        Log("%s: failed to get local VMDB context.\n", "VMAutomation_InitiatePowerOff");
    } else if (Vmdb_SetBool(context.get(), "qev/snapshot/powerOffActionEnabled", false) < 0) {
        Log("%s: failed to update powerOffActionEnabled.\n", "VMAutomation_InitiatePowerOff");
    }
    SnapshotQEV_SetPowerOffActionEnabled(false);
}

}  // namespace

JolError VMAutomation_InitiatePowerOffImpl(uint32_t options, int64_t revertUid, QEVSoftDoneFn done,
                                           void* data, bool* soft) {
    *soft = false;
    SnapshotRoom roomForRevert;
    if (const JolError error = AddConfiguredType("powerOff", &options); error != JOL_OK) {
        return error;
    }
    if (revertUid != kNoRevert) {
        Log("%s: going to revert to snapshot uid %d upon poweroff\n",
            "VMAutomation_InitiatePowerOff", static_cast<int>(revertUid));
        if (const JolError error = CheckRevert(revertUid, &roomForRevert); error != JOL_OK) {
            return error;
        }
    }
    if ((options & VM_POWER_NO_SNAPSHOT) != 0) {
        DisablePowerOffSnapshot();
    }
    // A guest that is asked to end does so later or never, and the machine then only powers off.
    if ((options & VM_POWER_SOFT) != 0 && revertUid == kNoRevert) {
        softPowerOffRequested = true;
        *soft = QEV_SoftHalt(done, data);
        Log("VMAutomation_InitiatePowerOff. Tried to soft halt. Success = %d\n", *soft);
        if (*soft) {
            return JOL_OK;
        }
        Log("VMAutomation: Unable to do soft power off.\n");
    }
    if ((options & VM_POWER_SOFT_ONLY) != 0) {
        Log("VMAutomation_InitiatePowerOff. Giving up; soft halt was required but it also "
            "failed\n");
        return JOL_E_POWEROP_SCRIPTS_NOT_AVAILABLE;
    }
    Log("VMAutomation_InitiatePowerOff. Trying hard powerOff\n");
    if (revertUid != kNoRevert) {
        if (!QEVRequestRevert(static_cast<uint32_t>(revertUid))) {
            return JOL_E_OBJECT_IS_BUSY;
        }
        SnapshotQEV_KeepRoomForRevert(std::move(roomForRevert));
        return JOL_OK;
    }
    return QEVRequestPowerOff() ? JOL_OK : JOL_E_OBJECT_IS_BUSY;
}

JolError VMAutomation_ResetImpl(uint32_t options, QEVSoftDoneFn done, void* data, bool* soft) {
    *soft = false;
    if (const JolError error = AddConfiguredType("reset", &options); error != JOL_OK) {
        return error;
    }
    if ((options & VM_POWER_SOFT) != 0) {
        *soft = QEV_SoftReboot(done, data);
        Log("%s: SoftReboot %s.\n", "VMAutomation_Reset", *soft ? "succeeded" : "failed");
        if (*soft) {
            return JOL_OK;
        }
    }
    if ((options & VM_POWER_SOFT_ONLY) != 0) {
        return JOL_E_POWEROP_SCRIPTS_NOT_AVAILABLE;
    }
    Log("VMAutomation_Reset. Trying hard reset\n");
    return QEVRequestReset() ? JOL_OK : JOL_E_OBJECT_IS_BUSY;
}

JolError VMAutomation_SuspendImpl(uint32_t options, const VMSuspendCallbacks& callbacks, void* data,
                                  bool* soft) {
    *soft = false;
    if (const JolError error = AddConfiguredType("suspend", &options); error != JOL_OK) {
        return error;
    }
    if ((options & VM_POWER_SOFT) != 0) {
        softPowerOffRequested = true;
        *soft = QEV_SoftSuspend(callbacks.done, data);
        Log("%s: SoftSuspend %s.\n", "VMAutomation_Suspend", *soft ? "succeeded" : "failed");
        if (*soft) {
            return JOL_OK;
        }
    }
    if ((options & VM_POWER_SOFT_ONLY) != 0) {
        return JOL_E_POWEROP_SCRIPTS_NOT_AVAILABLE;
    }
    struct Suspend {
        VMSuspendCallbacks callbacks;
        void* data;
        std::optional<VUIUrgentRequest> urgent;  // until it begins
    };
    const auto start = [](void* clientData) {
        const std::unique_ptr<Suspend> suspend(static_cast<Suspend*>(clientData));
        const VMSuspendCallbacks& to = suspend->callbacks;
        suspend->urgent.reset();  // it may have something to ask
        if (theCurrentVM != nullptr) {
            Checkpoint_SuspendEx(0, to.progress, suspend->data, to.ended, suspend->data);
        } else {  // powered off meanwhile
            to.ended(suspend->data, SUSPEND_E_STATE);
        }
    };
    auto* const suspend = new Suspend{callbacks, data, std::nullopt};
    suspend->urgent.emplace(VUIEnd::Suspend);
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, start, suspend, PollRTime, 0, nullptr) ==
           PollSuccess);
    return JOL_OK;
}

bool VMAutomation_HandleCLIHLTEvent() {
    if (!softPowerOffRequested) {
        Log("%s. Do nothing.\n", __func__);
        return false;
    }
    Log("%s. Trying hard powerOff\n", __func__);
    QEVRequestPowerOff();
    return true;
}

// ---- Pausing ---------------------------------------------------------------------------------

void VMAutomation_PauseVCPUs(bool pause, const char* caller) {
    Log("%s: pause = %s\n", caller, pause ? "TRUE" : "FALSE");
    if (pause) {
        ++vmAutomationPauseRefCount;
        pausing = Operations_Enter({.operation = Operation::Pause, .spansRestart = true});
        QEV_StopVCPUs(true, caller);
        return;
    }
    pausing = {};
    for (; vmAutomationPauseRefCount > 0; --vmAutomationPauseRefCount) {
        QEV_StopVCPUs(false, caller);
    }
}

bool VMAutomation_IsPaused() { return vmAutomationPauseRefCount > 0; }

void VMAutomation_InitPause() {
    const bool staysPaused = PowerCycle_IsRestarting() && VMAutomation_IsPaused();
    vmAutomationPauseRefCount = 0;
    pausing = {};
    if (staysPaused || qevState.startPaused) {
        vmAutomationPauseRefCount = 1;
        pausing = Operations_Enter({.operation = Operation::Pause, .spansRestart = true});
        QEV_StopVCPUs(true, "VMAutomation_EarlyPowerOn");
    }
}
