// The device "GuestAppMonitor": an application in the guest has itself watched. Once it has enabled
// the monitor it gives a sign of life now and then; every 30 seconds the machine looks whether one
// has come, and shows clients a green or a red status.
#include <iterator>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "management/tools/rpc/guestRpc.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/GuestAppMonitor.h"

namespace {

constexpr int64_t kPeriodUs = 30'000'000;
// The timer period is 30 seconds, so after a checkpoint the checks at 30, 60 and so on up to 210
// seconds are skipped, and the one at 240 seconds is the first that can turn the status red.
constexpr int kGraceChecks = 7;  // after a checkpoint, while the application finds its feet
// Indexed by Status, so both lists must keep the same order. Clients read these texts and
// checkpoints store them.
constexpr const char* kStatuses[] = {"gray", "green", "red"};
// The index is cast to and from the module's AppState, so the order here must match that enum.
constexpr const char* kStates[] = {"none", "appStateOk", "appStateNeedReset"};
enum Status { GRAY, GREEN, RED };

// Guarded by the default device lock.
struct Monitor {
    // Null outside power-on to power-off; Check relies on this to know that there is nothing left
    // to watch.
    Device* device = nullptr;
    bool enabled = false;
    bool checks = false;  // the timer is armed
    // Only compared for equality with lastHeartbeat, so wrapping round to 0 does no harm.
    uint32_t heartbeat = 0;
    uint32_t lastHeartbeat = 0;  // when it was last checked
    int graceChecks = 0;         // to skip
    bool changed = true;         // since the last save
};
Monitor monitor;

// ---- What clients see --------------------------------------------------------------------------

template <size_t N>
std::optional<int> FindText(const char* const (&texts)[N], std::string_view text) {
    for (size_t i = 0; i < N; ++i) {
        if (texts[i] == text) {
            return static_cast<int>(i);
        }
    }
    return std::nullopt;
}

// Marks the state for the next save, puts the module and then writes the text to the tree
// database. The result tells only of the database; the module's field has been changed by the
// caller before.
bool Publish(const char* caller, const std::string& name, const char* text) {
    monitor.changed = true;
    GuestAppMonitor_Put(monitor.device);
    return QEVVmdb_Publish(caller, [&](VmdbCtx* context) {
        return Vmdb_SetIfModified(context, "guest/appHealthMonitor/" + name, std::string_view(text),
                                  nullptr);
    });
}

bool SetStatus(int status) {
    // The field is set before Publish, which puts the module with the values it has at that
    // moment.
    GuestAppMonitor_GetFields(monitor.device)->appMonitorStatus =
        static_cast<GuestAppMonitorFields::Status>(status);
    return Publish("GuestAppMonitorSetStatusVMDB", "appStatus", kStatuses[status]);
}

bool SetState(std::string_view text) {
    const std::optional<int> state = FindText(kStates, text);
    // The guest and a restored checkpoint both supply this text, so an unknown one is logged and
    // leaves the old state in place.
    if (!state) {
        GUEST_LOG("%s: invalid application state %s\n", "GuestAppMonitorSetState",
                  std::string(text).c_str());
        return false;
    }
    GuestAppMonitor_GetFields(monitor.device)->appState =
        static_cast<GuestAppMonitorFields::AppState>(*state);
    return Publish("GuestAppMonitorSetStateVMDB", "appState", kStates[*state]);
}

int GetStatus() { return GuestAppMonitor_GetFields(monitor.device)->appMonitorStatus; }

// ---- Checks ------------------------------------------------------------------------------------

void Check(void*) {
    const RecLockScope lock(Device_GetDefaultLock());
    // PowerOff clears the device under this same lock, so a check that had to wait for the lock
    // finds null here and must not touch the module.
    if (monitor.device == nullptr || !PowerCycle_IsRunning()) {
        return;
    }
    // A skipped check leaves lastHeartbeat alone, so a sign of life that comes during the grace
    // time still counts at the first real check.
    if (monitor.graceChecks > 0) {
        --monitor.graceChecks;
        return;
    }
    // Any number of signs since the last check counts as one. With heartbeat 5 and lastHeartbeat 3
    // the application is alive; if no more come, the next check compares 5 with 5 and finds it
    // silent.
    const bool isAlive = monitor.heartbeat != monitor.lastHeartbeat;
    monitor.lastHeartbeat = monitor.heartbeat;
    // Publishes only on a change: red turns green when a sign has come, green turns red when none
    // has. Gray matches neither case and stays.
    if (GetStatus() == (isAlive ? RED : GREEN)) {
        SetStatus(isAlive ? GREEN : RED);
    }
}

void StartChecks() {
    // The flag makes a second call harmless, so that Enable and Sync can't arm the timer twice.
    // StopChecks mirrors this.
    if (!std::exchange(monitor.checks, true)) {
        Poll_CallbackRTime(Check, nullptr, kPeriodUs, true, nullptr);
    }
}
void StopChecks() {
    if (std::exchange(monitor.checks, false)) {
        Poll_CallbackRemoveRTime(Check, nullptr, true);
    }
}

// ---- Commands of the guest ---------------------------------------------------------------------

// The replies are codes; "0" is success.
bool Answer(std::string* reply, const char* code) {
    *reply = code;
    return *reply == "0";
}

bool Enable(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    if (!monitor.enabled) {
        // The status goes first: if it can't be published, the guest gets "1" and the monitor
        // stays disabled with no timer. Enabling an enabled monitor changes nothing and succeeds.
        if (!SetStatus(GREEN)) {
            return Answer(reply, "1");
        }
        monitor.enabled = true;
        StartChecks();
    }
    return Answer(reply, "0");
}

bool Disable(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    if (monitor.enabled) {
        if (!SetStatus(GRAY)) {
            return Answer(reply, "1");
        }
        StopChecks();
        monitor.enabled = false;
    }
    return Answer(reply, "0");
}

// Unlike most commands this replies with a word instead of a code, and it succeeds in both cases.
bool IsEnabled(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    *reply = monitor.enabled ? "true" : "false";
    return true;
}

bool MarkActive(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    // Signs of life are refused with "2" until Enable has been called, and again after Disable or
    // a reset.
    if (!monitor.enabled) {
        return Answer(reply, "2");
    }
    ++monitor.heartbeat;
    monitor.changed = true;
    return Answer(reply, "0");
}

bool GetAppStatus(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    *reply = kStatuses[GetStatus()];
    return true;
}

// Replies "3" for no arguments, "4" when they hold no token, "5" for a token of more than 20
// characters and "1" when SetState turns it down. Text after the first token is ignored, and the
// monitor needn't be enabled.
bool PostAppState(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    constexpr size_t kMaxLength = 20;
    size_t position = 0;
    if (arguments.empty()) {
        return Answer(reply, "3");
    }
    const std::optional<std::string> state = StrUtil_NextToken(&position, arguments, " ");
    if (!state) {
        return Answer(reply, "4");
    }
    if (state->size() > kMaxLength) {
        return Answer(reply, "5");
    }
    return Answer(reply, SetState(*state) ? "0" : "1");
}

struct Command {
    GuestRpcRow row;
    const char* name;
    GuestRpcHandler handler;
};
constexpr Command kCommands[] = {
    {GUESTRPC_APP_MONITOR_ENABLE, "GuestAppMonitor.Cmd.Enable", Enable},
    {GUESTRPC_APP_MONITOR_DISABLE, "GuestAppMonitor.Cmd.Disable", Disable},
    {GUESTRPC_APP_MONITOR_IS_ENABLED, "GuestAppMonitor.Cmd.IsEnabled", IsEnabled},
    {GUESTRPC_APP_MONITOR_MARK_ACTIVE, "GuestAppMonitor.Cmd.MarkActive", MarkActive},
    {GUESTRPC_APP_MONITOR_GET_APP_STATUS, "GuestAppMonitor.Cmd.GetAppStatus", GetAppStatus},
    {GUESTRPC_APP_MONITOR_POST_APP_STATE, "GuestAppMonitor.Cmd.PostAppState", PostAppState},
};

// ---- Reset, checkpoints, power -----------------------------------------------------------------

void Reset(Device*) {
    // Must come before the assignment, which clears the flag that tells StopChecks that a timer is
    // armed.
    StopChecks();
    // Keeps only the device. The application has to enable the monitor again after a reset.
    monitor = {.device = monitor.device};
    SetStatus(GRAY);
    SetState(kStates[0]);
}

// Serves both directions: the same calls write the values when saving and fill them in when
// restoring. Status and state travel as texts, so a checkpoint doesn't depend on the numbers of
// the enums.
int32_t Checkpoint(CheckpointState* state, void*) {
    const RecLockScope lock(Device_GetDefaultLock());
    std::optional<std::string> status = kStatuses[GetStatus()];
    std::optional<std::string> appState =
        kStates[GuestAppMonitor_GetFields(monitor.device)->appState];
    Checkpoint_Bool(state, "guestAppMonitor.enabled", &monitor.enabled);
    Checkpoint_Uint32(state, "guestAppMonitor.heartbeat", &monitor.heartbeat);
    Checkpoint_Uint32(state, "guestAppMonitor.lastHeartbeat", &monitor.lastHeartbeat);
    Checkpoint_String(state, "guestAppMonitor.status", &status);
    Checkpoint_String(state, "guestAppMonitor.state", &appState);
    if (Checkpoint_IsSaving()) {
        // From here saveNeeded answers false until Publish or MarkActive sets the flag again.
        monitor.changed = false;
        return CHECKPOINT_DONE;
    }
    // A status that is absent or unknown is passed over, and the present one stays. Publishing the
    // restored values also brings the clients up to date.
    if (const std::optional<int> known = FindText(kStatuses, status.value_or(""))) {
        SetStatus(*known);
    }
    if (appState) {
        SetState(*appState);
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState* state, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    const CheckpointOperation operation = Checkpoint_GetOperation(state);
    if (!monitor.enabled) {
        return CHECKPOINT_DONE;
    }
    // The armed timer isn't part of the checkpoint, so it is started again here, with grace checks
    // because the application may need time before its next sign. A timer still running is left as
    // it is.
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        if (!monitor.checks) {
            monitor.graceChecks = kGraceChecks;
            StartChecks();
        }
    } else if (operation == CHECKPOINT_OPERATION_SNAPSHOT) {
        monitor.graceChecks = kGraceChecks;
    } else if (operation != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        StopChecks();
    }
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    // The commands go first, so that no new request arrives for a monitor without a device.
    for (const Command& command : kCommands) {
        GuestRpc_UnregisterCommand(command.row);
    }
    {
        const RecLockScope lock(device->lock);
        StopChecks();
        monitor = {};
    }
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint, .sync = Sync, .saveNeeded = [](void*) { return monitor.changed; }};

bool PowerOn() {
    auto* const device = new Device("GuestAppMonitor", &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = GuestAppMonitor_GetZoradClass();
    Device_Register(device);
    const RecLockScope lock(device->lock);
    // SetStatus and SetState reach the module through monitor.device, so it has to be set before
    // them; the commands follow last, when their handlers can rely on it.
    monitor = {.device = device};
    if (!SetStatus(GRAY) || !SetState(kStates[0])) {
        return false;
    }
    for (const Command& command : kCommands) {
        GuestRpc_RegisterCommandEx(command.row, "guestAppMonitorHeartbeatDisable", command.name,
                                   command.handler, nullptr, {.application = "APP_MONITOR"});
    }
    return true;
}

}  // namespace

const ZoradVTable_GuestAppMonitor _zoradvtable_GuestAppMonitor = {};

POWERON_ROW(122, "GuestAppMonitor", PowerOn, nullptr);
