// Clients power the machine on and off, reset and suspend it: "qev/execState".
//
// The request stays open until the state has changed, which ends it (QEVVmdb_ChangeStateCallback),
// or until it is clear that it won't. "Soft" requests are carried out by the guest's tools, where
// these run.
#include <memory>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbPath.h"
#include "management/vmdb/callbacks.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/checkpoint/suspend.h"
#include "qev/main/appState.h"
#include "qev/main/config/upgrade.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vui.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr char kExitOnHalt[] = "gui.exitOnCLIHLT";

struct ExecRequest {
    std::string path;  // its element
    std::string current;
    std::string wanted;
    bool reset = false;
    bool lockOut = false;
    std::string softOption;
    int32_t softTimeoutUs = 0;
    bool guestCan = false;  // carry out soft requests
    bool powerOffAction = false;
};

enum class Progress {
    Open,         // until the state changes
    SoftStarted,  // the guest has been asked
    Refused,
};

VmdbError ReadRequest(VmdbCtx* context, ExecRequest* request) {
    VMDB_TRY(Vmdb_Get(context, "../../val", &request->current));
    VMDB_TRY(Vmdb_Get(context, "val", &request->wanted));
    VMDB_TRY(Vmdb_GetBool(context, "param/reset", &request->reset));
    VMDB_TRY(Vmdb_GetBool(context, "param/lockOut", &request->lockOut));
    VMDB_TRY(Vmdb_Get(context, "param/softOption", &request->softOption));
    VMDB_TRY(Vmdb_GetInt(context, "param/softOptionTimeoutMicroSeconds", &request->softTimeoutUs));
    const std::string root = kVmPath;
    VMDB_TRY(Vmdb_GetBool(context, root + "/qev/caps/softExecStateChange", &request->guestCan));
    return Vmdb_GetBool(context, root + "/qev/snapshot/powerOffActionEnabled",
                        &request->powerOffAction);
}

// ---- Soft requests -----------------------------------------------------------------------------

bool softOpPending = false;  // the guest has been asked, and a time-out runs

void QEVVmdbSoftOpTimeout(void*) {
    Log("Soft power operation timed out.\n");
    softOpPending = false;
    QEVVmdb_EndCurrentExecReq();
}

// False when no time-out runs.
bool CancelSoftTimeout() {
    if (!softOpPending) {
        return false;
    }
    softOpPending = false;
    Poll_CallbackRemoveRTime(QEVVmdbSoftOpTimeout, nullptr, false);
    return true;
}

// A success shows in the machine's state.
void QEVVmdbSoftOpDone(bool ok, void*) {
    if (CancelSoftTimeout() && !ok) {
        QEVVmdb_EndCurrentExecReq();
    }
}

void StartSoftTimeout(const ExecRequest& request) {
    if (request.softTimeoutUs <= 0) {
        (void)QEVVmdbEndBusyOp(request.path, VMDB_SUCCESS, true);
        return;
    }
    softOpPending = true;
    Poll_CallbackRTime(QEVVmdbSoftOpTimeout, nullptr, request.softTimeoutUs, false, nullptr);
}

// A guest that shuts itself down ends in a halt, which has to power the machine off this once.
void QEVVmdbCbVmSoftComplete(void*, std::span<const VmdbUpdate> updates) {
    ConfigDB_SetBool(false, kExitOnHalt);
    if (const VmdbError error = Vmdb_UnregisterCallback(
            QEVVmdb_GetRequestCtx(), updates.front().path, QEVVmdbCbVmSoftComplete);
        error < 0) {
        Warning("%s: Unregister failed %s\n", __func__, Vmdb_GetErrorText(error));
    }
}

bool SoftPowerOff() {
    constexpr int kProductWithHaltExit = 4;
    if (ConfigDB_GetBool(ProductState_GetProduct() == kProductWithHaltExit, kExitOnHalt)) {
        return QEV_SoftHalt(QEVVmdbSoftOpDone, nullptr);
    }
    ConfigDB_SetBool(true, kExitOnHalt);
    if (!QEV_SoftHalt(QEVVmdbSoftOpDone, nullptr)) {
        ConfigDB_SetBool(false, kExitOnHalt);
        return false;
    }
    const std::string state = std::string(kVmPath) + "/qev/execState/val";
    if (const VmdbError error = Vmdb_RegisterCallback(QEVVmdb_GetRequestCtx(), state,
                                                      VMDB_CB_UPDATES, QEVVmdbCbVmSoftComplete);
        error < 0) {
        Warning("%s: Failed %s", "QEVVmdbCbVmQevExecState", Vmdb_GetErrorText(error));
    }
    return true;
}

// ---- Each state --------------------------------------------------------------------------------

bool IsSoft(const ExecRequest& request) { return request.softOption != "hard"; }

Progress Reset(const ExecRequest& request) {
    if (IsSoft(request) && request.guestCan && QEV_SoftReboot(nullptr, nullptr)) {
        return Progress::SoftStarted;
    }
    return QEVRequestReset() ? Progress::Open : Progress::Refused;
}

Progress PowerOn(const ExecRequest& request) {
    switch (AppState_Get(AppStateVariable::Checkpoint)) {
        case APPSTATE_HANDED_OVER:  // another process has the machine
            return Progress::Refused;
        case APPSTATE_SUSPENDED_READ_ONLY:
        case APPSTATE_SUSPENDED:
        case APPSTATE_SUSPENDED_OTHER:
            if (IsSoft(request)) {
                QEV_SoftResume(nullptr, nullptr);
                return Progress::Open;
            }
            break;
        default:
            if (IsSoft(request)) {
                QEV_SoftPowerOn(nullptr, nullptr);
                return Progress::Open;
            }
            break;
    }
    QEVRequestPowerOn();
    return Progress::Open;
}

Progress PowerOff(const ExecRequest& request) {
    if (request.current == "suspended" && !qevState.poweredOn && !qevState.powerOnRequested) {
        return Progress::Refused;  // its guest goes on some day
    }
    SnapshotQEV_SetPowerOffActionEnabled(request.powerOffAction);
    if (IsSoft(request) && request.guestCan && SoftPowerOff()) {
        return Progress::SoftStarted;
    }
    return QEVRequestPowerOff() ? Progress::Open : Progress::Refused;
}

// A success shows in the machine's state.
void QEVVmdbSuspendDone(void*, int error) {
    if (error != 0) {
        QEVVmdb_EndCurrentExecReq();
    }
}

uint32_t SuspendFlags(const ExecRequest& request) {
    return request.wanted == "fastSuspended" ? uint32_t{CHECKPOINT_SUSPEND_FAST} : 0;
}

Progress Suspend(const ExecRequest& request) {
    if (!qevState.poweredOn) {
        Log("%s: Powered-off virtual machine is ignoring suspend request.\n",
            "QEVVmdbCbVmQevExecState");
        return Progress::Refused;
    }
    const uint32_t flags = SuspendFlags(request);
    if (flags == 0 && IsSoft(request) && request.guestCan &&
        QEV_SoftSuspend(QEVVmdbSoftOpDone, nullptr)) {
        return Progress::SoftStarted;
    }
    Checkpoint_Suspend(flags, QEVVmdbSuspendDone, nullptr);
    return Progress::Open;
}

Progress CarryOut(const ExecRequest& request) {
    if (request.reset) {
        return Reset(request);
    }
    if (request.wanted == "poweredOn") {
        return PowerOn(request);
    }
    return request.wanted == "poweredOff" ? PowerOff(request) : Suspend(request);
}

// ---- Requests on their way ---------------------------------------------------------------------

// The main loop comes to a request in its next pass, or in the one behind it.
struct UrgentRequest {
    VUIUrgentRequest urgent{VUIEnd::Suspend};
    int passesLeft = 2;
};

void CountPass(void* data) {
    std::unique_ptr<UrgentRequest> request(static_cast<UrgentRequest*>(data));
    if (request->passesLeft-- > 0) {
        VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, CountPass, request.release(),
                             PollRTime, 0, nullptr) == PollSuccess);
    }
}

// Until the main loop has come to the request that has just been made.
void HoldOffQuestions() { CountPass(new UrgentRequest); }

// ---- Upgrades ----------------------------------------------------------------------------------

VmdbError RunUpgradeJob(VmdbCtx* context, const char** status) {
    int32_t version;
    VMDB_TRY(Vmdb_GetInt(context, "targetHwVersion", &version));
    bool cancelled = false;
    MsgList messages;
    const bool ok = Upgrade_DoUpgrade(UPGRADE_CHECK_TOOLS, version, &cancelled, &messages);
    if (ok) {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.upgrade.success)You have successfully upgraded the virtual "
                          "machine.");
    } else {
        Msg_PostMsgList(MsgSeverity::Error, messages);
    }
    *status = cancelled ? "canceled" : ok ? "done" : "error";
    return VMDB_SUCCESS;
}

VmdbError EndUpgradeJob(VmdbCtx* context, const char* status) {
    VMDB_TRY(Vmdb_BeginTransaction(context));
    VmdbError error = Vmdb_Unset(context, "run");
    if (error >= 0) {
        error = Vmdb_Set(context, "status", status);
    }
    const VmdbError ended =
        Vmdb_EndTransaction(context, error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
    return error < 0 ? error : ended;
}

}  // namespace

void QEVVmdbCbVmQevExecState(void*, std::span<const VmdbUpdate> updates) {
    ExecRequest request;
    const std::unique_ptr<VmdbCtx> context =
        QEVVmdbBeginBusyOpFromVmdbUpdate(updates, &request.path);
    if (context == nullptr) {
        return;
    }
    // The machine's state may have changed before the guest answered an earlier request, whose
    // time-out must not end this one.
    CancelSoftTimeout();
    if (const VmdbError error = ReadRequest(context.get(), &request); error < 0) {
        Log("%s Failed: %s\n", __func__, Vmdb_GetErrorText(error));
        (void)QEVVmdbEndBusyOp(request.path, error, false);
        return;
    }
    Log("%s: Exec state change requested to state %s with%s reset, %s, softOptionTimeout: %d.\n",
        __func__, request.wanted.c_str(), request.reset ? "" : "out", request.softOption.c_str(),
        request.softTimeoutUs);
    if (request.lockOut) {  // all requests wait until the state changes by other means
        return;
    }
    // A machine that is starting still shows the state from before.
    const bool isStarting = request.current != "poweredOn" && qevState.poweredOn;
    if (QEVVmdbIsReached(request.wanted, request.current) && !request.reset && !isStarting) {
        (void)QEVVmdbEndBusyOp(request.path, VMDB_SUCCESS, true);
        return;
    }
    switch (CarryOut(request)) {
        case Progress::Open:
            break;
        case Progress::SoftStarted:
            StartSoftTimeout(request);
            break;
        case Progress::Refused:
            (void)QEVVmdbEndBusyOp(request.path, VMDB_ERROR, false);
            break;
    }
}

// The request is carried out by the callback above, in its turn. But the main loop may wait for the
// user or for a stun, and one before it for a guest that doesn't answer: a power-off and a suspend
// don't wait for those. They get their outcome when they have had their turn. Nor does a reset wait
// for the user.
void QEVVmdbCbExecStateOvertakes(void*, std::span<const VmdbUpdate> updates) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr || updates.empty() || updates.front().action != VmdbAction::Set ||
        !PowerCycle_IsRunning()) {
        return;
    }
    const VmdbUpdate& update = updates.front();
    const std::optional<std::string> path =
        VmdbUtil_JoinPath(update.path, update.value.value_or(""));
    ExecRequest request;
    if (!path || Vmdb_SetCurrentPath(context.get(), *path) < 0 ||
        ReadRequest(context.get(), &request) < 0 || request.lockOut) {
        return;
    }
    if (request.reset) {
        return HoldOffQuestions();
    }
    const std::optional<std::string> busy = QEVVmdb_GetBusyRequest();
    const bool overtakes = busy && *busy != *path;
    if (request.wanted == "poweredOff") {
        if (IsSoft(request) && request.guestCan) {
            return HoldOffQuestions();
        }
        SnapshotQEV_SetPowerOffActionEnabled(request.powerOffAction);
        QEVRequestPowerOff();
    } else if (request.wanted != "poweredOn") {
        HoldOffQuestions();
        if (overtakes) {
            Checkpoint_Suspend(SuspendFlags(request), nullptr, nullptr);
        }
    }
}

void QEVVmdbCbVmQevUpgradeJob(void*, std::span<const VmdbUpdate> updates) {
    for (const VmdbUpdate& update : updates) {
        if (update.action != VmdbAction::Set) {
            continue;
        }
        const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
        const char* status = "error";
        VmdbError error = VMDB_ERROR;
        if (context != nullptr) {
            error = Vmdb_SetCurrentPath(context.get(), VmdbUtil_ParentPath(update.path));
        }
        if (error >= 0) {
            error = RunUpgradeJob(context.get(), &status);
            const VmdbError ended = EndUpgradeJob(context.get(), status);
            error = error < 0 ? error : ended;
        }
        if (error < 0) {
            QEVVmdb_LogFailure(__func__, error);
        }
    }
    QEVVmdb_EnableIdleExit();
}
