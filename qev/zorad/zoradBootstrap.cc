#include "qev/zorad/zoradBootstrap.h"

#include <strings.h>
#include <unistd.h>

#include <memory>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/main/appState.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/zorad/userMessages.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradTransport.h"
#include "zorad/modules/Bootstrap.h"

namespace {

struct Steps {
    uint64_t done;
    uint64_t total;
};

// From the server's start to its end; not on the machine's list.
std::unique_ptr<Device> bootstrapDevice;

ZoradRequest powerOnRequest;  // waits for the machine to be on, or off
// Older requests for the reset that it waits for. If the machine goes off instead, their
// device is detached, which answers them.
std::vector<ZoradRequest> joinedResets;
bool powerOnCancelled = false;
Steps moduleSteps;
Steps restoreSteps;

// Warnings and errors of a start, the newest first; guarded by the lock.
MsgList collectedMessages;
std::atomic<bool> powerOnPending = false;  // for threads that post: a request waits

void SetPowerOnRequest(const ZoradRequest& request) {
    powerOnRequest = request;
    powerOnPending = static_cast<bool>(request);
}

bool IsPowerOnPending() { return ZoradRequest_IsOpen(powerOnRequest); }

MsgList TakeCollectedMessages() {
    const RecLockScope lock(Zorad_GetLock());
    return std::exchange(collectedMessages, {});
}

bool HasCollectedMessages() {
    const RecLockScope lock(Zorad_GetLock());
    return MsgList_HasMsg(collectedMessages);
}

BootstrapFields::QevState GetState() {
    switch (AppState_Get(AppStateVariable::Power)) {
        case APPSTATE_POWERED_ON:
            return BootstrapFields::QEV_STATE_ON;
        case APPSTATE_POWERED_OFF:
            if (PowerCycle_IsRestarting()) {
                return BootstrapFields::QEV_STATE_ON;
            }
            [[fallthrough]];
        case APPSTATE_POWERING_ON:
            return AppState_Get(AppStateVariable::Checkpoint) != APPSTATE_NO_CHECKPOINT
                       ? BootstrapFields::QEV_STATE_SUSPENDED
                       : BootstrapFields::QEV_STATE_OFF;
        default:
            return BootstrapFields::QEV_STATE_OFF;
    }
}

void ZoradBootstrapRefresh() {
    if (BootstrapFields* const fields = ZoradBootstrap_GetFields()) {
        fields->valid = true;
        fields->qevState = GetState();
        fields->pid = getpid();
        fields->runningOnValgrind = false;
        ZoradBootstrap_Publish();
    }
}

// ---- Power-on --------------------------------------------------------------------------------

bool ReportPowerOnProgress() {
    if (IsPowerOnPending()) {
        Zorad_ReportProgress(powerOnRequest, moduleSteps.done + restoreSteps.done,
                             moduleSteps.total + restoreSteps.total);
    }
    return powerOnCancelled;
}

void AnswerFailedPowerOn() {
    const ZoradRequest request = std::exchange(powerOnRequest, {});
    if (ConfigDB_GetBool(false, "virtualHW.scheduledUpgrade.poweredOffNeedsPowerOn")) {
        return Zorad_ReplyWaitForShutdown(request);
    }
    if (powerOnCancelled) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.operationCancelled)The operation was cancelled by the user.");
    } else {
        Msg_AppendMsgList(TakeCollectedMessages());
        Msg_AppendFormatted(
            "@&!*@*@(msg.qev.poweron.failed)Failed to start the virtual machine.\n");
    }
    Log("\nPower on failure messages: %s\n", Msg_PendingText().c_str());
    Zorad_ReplyWaitForShutdownFail(request);
}

void TakePowerOffSnapshot() {
    if (PowerCycle_IsRestarting() || !SnapshotQEV_IsPowerOffActionEnabled()) {
        return;
    }
    const std::string action = ConfigDB_GetString("", "snapshot.action").value_or("");
    if (!action.empty() && strcasecmp(action.c_str(), "default") != 0 &&
        strcasecmp(action.c_str(), "keep") != 0) {
        SnapshotQEVTakeOnPowerOff(action);
    }
}

void PoweredOff(int oldCode) {
    joinedResets.clear();
    if (IsPowerOnPending() && !PowerCycle_IsRestarting()) {
        if (oldCode == APPSTATE_POWERED_ON) {  // it is a reset's, which the power-off has overtaken
            Zorad_ReplyPoweringOff(std::exchange(powerOnRequest, {}));
        } else {
            AnswerFailedPowerOn();
        }
        powerOnPending = false;
    } else if (oldCode == APPSTATE_POWERING_ON && Msg_HasPending()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.qev.poweron.failed)Failed to start the virtual machine.\n");
    }
    TakeCollectedMessages();
    const int checkpoint = AppState_Get(AppStateVariable::Checkpoint);
    if (checkpoint == APPSTATE_NO_CHECKPOINT) {  // else its state is kept already
        TakePowerOffSnapshot();
    }
}

void PoweredOn() {
    ZoradPowerState_PoweredOn();
    Zorad_ReplyDone(powerOnRequest);
    SetPowerOnRequest({});
    for (const ZoradRequest& request : std::exchange(joinedResets, {})) {
        Zorad_ReplyDone(request);
    }
    TakeCollectedMessages();
    SnapshotQEV_SetPowerOffActionEnabled(true);
}

// ---- Operations ------------------------------------------------------------------------------

bool ZoradBootstrapKill(Device*) {
    Warning("Hard exit requested via Zorad\n");
    _exit(1);  // other threads still run
}

bool ZoradBootstrapPanic(Device*) { Panic("Zorad API requested Panic\n"); }

void ZoradBootstrapPriorityPowerOff(Device*, const ZoradRequest& request) {
    ZoradPowerState_PowerOffHard(request);
}

void ZoradBootstrapPowerOn(Device*, const ZoradRequest& request, bool paused, bool soft) {
    if (qevState.poweredOn || qevState.powerOnRequested) {
        return Zorad_ReplyError(request,
                                MsgList_Create("@&!*@*@(msg.bootstrap.alreadyon)The virtual "
                                               "machine is already running."));
    }
    qevState.startPaused = paused;
    qevState.toolsSoftPowerOn = soft;
    powerOnCancelled = false;
    moduleSteps = restoreSteps = {};
    SetPowerOnRequest(request);
    QEVRequestPowerOn();
}

void ZoradBootstrapMigrate(Device*, const ZoradRequest& request,
                           const std::optional<std::string>& uuid,
                           const std::vector<uint8_t>& spec) {
    Migrate_Receive(request, uuid.value_or(""), spec);
}

bool ZoradBootstrapPowerOnCancel(Device*) {
    if (IsPowerOnPending()) {
        Log_Level(LOG_LEVEL_VERBOSE, "%s: Power-on cancel requested.\n", __func__);
        powerOnCancelled = true;
    }
    return true;
}

}  // namespace

const ZoradVTable_Bootstrap _zoradvtable_Bootstrap = {
    .Kill = {.sync = ZoradBootstrapKill},
    .Panic = {.sync = ZoradBootstrapPanic},
    .PriorityPowerOff = {.async = ZoradBootstrapPriorityPowerOff},
    .PowerOn = {.async = ZoradBootstrapPowerOn},
    .PowerOnCancel = {.sync = ZoradBootstrapPowerOnCancel},
    .Migrate = {.async = ZoradBootstrapMigrate},
    .MessageReply = {.sync = ZoradBootstrapMessageReply},
};

// ---- For the power cycle ---------------------------------------------------------------------

void Zorad_AppStateChanged(int variable, int oldCode, int newCode) {
    ZoradBootstrapRefresh();
    if (variable != static_cast<int>(AppStateVariable::Power)) {
        return;
    }
    if (newCode == APPSTATE_POWERED_OFF) {
        PoweredOff(oldCode);
    } else if (newCode == APPSTATE_POWERED_ON) {
        PoweredOn();
    }
}

void Zorad_ReportExitError(int status) {
    if (!IsPowerOnPending()) {
        if (!HasCollectedMessages()) {
            return;
        }
        constexpr int64_t kDefaultSeconds = 30;
        constexpr uint64_t kNsPerSecond = 1'000'000'000;
        const auto seconds =
            static_cast<uint64_t>(ConfigDB_GetInt64(kDefaultSeconds, "qev.exitError.timeout"));
        const uint64_t startNs = Hostinfo_MonotonicTimeNS();
        while (!IsPowerOnPending() && ZoradTransport_ServerNumUIClients() > 0 &&
               (Hostinfo_MonotonicTimeNS() - startNs) / kNsPerSecond < seconds) {
            QEVVmdb_PumpPoll(true);
        }
    }
    const MsgList messages = TakeCollectedMessages();
    if (!IsPowerOnPending()) {
        return;
    }
    Log("Bootstrap power on failed: %d\n", status);
    Msg_AppendMsgList(messages);
    Msg_AppendFormatted(
        "@&!*@*@(msg.qev.poweron.failedErrorCode)Failed to start the virtual machine (error %d).\n",
        status);
    Zorad_ReplyWaitForShutdownFail(powerOnRequest);
    SetPowerOnRequest({});
}

void Zorad_MsgPostHook(MsgSeverity severity, const MsgList& messages) {
    if ((severity != MsgSeverity::Warning && severity != MsgSeverity::Error) ||
        bootstrapDevice == nullptr ||
        (!powerOnPending && theCurrentVM != nullptr && !PowerCycle_IsStarting())) {
        return;
    }
    const RecLockScope lock(Zorad_GetLock());
    for (const MsgList_Message& message : messages.messages) {  // oldest first
        collectedMessages.messages.push_front(message);
    }
}

bool Zorad_SetPowerOnProgress(uint64_t done, uint64_t total) {
    moduleSteps = {done, total};
    return ReportPowerOnProgress();
}

bool Zorad_SetRestoreProgress(uint64_t done, uint64_t total) {
    restoreSteps = {done, total};
    return ReportPowerOnProgress();
}

bool Zorad_RefreshPowerOnProgress() { return ReportPowerOnProgress(); }

void Zorad_CancelPowerOn() { powerOnCancelled = true; }

void Zorad_Reset(const ZoradRequest& request) {
    Log("%s: Attaching to reset.\n", __func__);
    powerOnCancelled = false;
    if (IsPowerOnPending()) {
        joinedResets.push_back(powerOnRequest);
    }
    SetPowerOnRequest(request);
}

void Zorad_SetMigrateReady(bool ready, bool flush) {
    if (BootstrapFields* const fields = ZoradBootstrap_GetFields()) {
        fields->migrateReady = ready;
        ZoradBootstrap_Publish();
    }
    if (flush) {
        ZoradTransport_ServerFlush(0);
    }
}

// ---- For the server --------------------------------------------------------------------------

void ZoradBootstrap_Attach() {
    bootstrapDevice = std::make_unique<Device>("Bootstrap", &Device_DefaultOps);
    bootstrapDevice->zoradClass = Bootstrap_GetZoradClass();
    bootstrapDevice->zoradClass->attach(bootstrapDevice.get());
    ZoradBootstrapRefresh();
}

void ZoradBootstrap_Detach() {
    if (IsPowerOnPending()) {  // the process ends before the machine runs
        AnswerFailedPowerOn();
    }
    TakeCollectedMessages();
    if (bootstrapDevice != nullptr) {
        bootstrapDevice->zoradClass->detach(bootstrapDevice.get());
        bootstrapDevice.reset();
    }
}

BootstrapFields* ZoradBootstrap_GetFields() {
    return bootstrapDevice == nullptr ? nullptr : Bootstrap_GetFields(bootstrapDevice.get());
}

bool ZoradBootstrap_Publish() { return Bootstrap_Put(bootstrapDevice.get()); }

void ZoradBootstrap_NoteRequest(const ZoradRequest& request, std::string_view module,
                                std::string_view operation) {
    if (module == "Bootstrap" && operation == "PowerOn" && !IsPowerOnPending() &&
        HasCollectedMessages()) {
        SetPowerOnRequest(request);
    }
}

bool ZoradBootstrap_IsPowerOnRequest(const ZoradRequest& request) {
    return request == powerOnRequest;
}
