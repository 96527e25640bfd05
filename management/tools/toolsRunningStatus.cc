// Whether the guest's tools run, their heartbeat, and soft power operations: the machine asks them
// to prepare the guest, waits until they report, and only then goes on.
//
//     request ──► "OS_Halt" to the service ──► it runs the guest's script ──► it reports
//                                                                              │
//     halt, reboot: the guest does that itself      suspend: the machine is saved ◄┘
//
// A power-on or resume waits until the tools have started. So does the one that follows a reboot.
#include <atomic>
#include <memory>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "management/tools/toolsInt.h"
#include "qev/calls/automation.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/suspend.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/vmdb/qevVmdb.h"
#include "vmcore/time/vmTime.h"
#include "zorad/modules/Heartbeat.h"
#include "zorad/modules/Tools.h"

namespace {

// ---- State -------------------------------------------------------------------------------------

// What the tools have announced.
enum StateCapability : uint32_t {
    CAN_HALT_REBOOT = 0x2,
    CAN_CHANGE_STATE = 0x4,
    CAN_RETRY = 0x8,  // the user may ask again to go on without the script
};

enum class Phase { New, Delivered, Reported, Suspending };

struct Request {
    ToolsStateChange change;
    void (*done)(bool ok, void* data);  // may be null
    void* data;
    uint64_t id;  // by which callbacks know whether it is still the current one
    Phase phase = Phase::New;
};

// The requests and capabilities are guarded by the VM lock. Callbacks of the poll loop hold it, and
// so do the guest's commands.
std::unique_ptr<Request> current;
std::unique_ptr<Request> delayed;  // until the tools have started
uint64_t lastId = 0;
uint32_t capabilities = 0;
int lastFailed = 0;           // the change whose script has failed, or 0
int64_t rebootUs = 0;         // virtual time at which the guest last said that it starts anew
bool allIsCleared = false;    // the tools have stopped, and are to announce everything again
bool awaitsActivity = false;  // the inactivity timer runs

std::atomic<int> status = TOOLS_NOT_RUNNING;
std::atomic<int64_t> heartbeat = 0;
constexpr int64_t kNever = -1;
std::atomic<int64_t> lastHeartbeatUs = kNever;  // virtual time
std::atomic<bool> isStarting = false;           // the main thread will change the status
Device* heartbeatDevice = nullptr;

constexpr int64_t kSilenceUs = 60'000'000;  // after which the tools have stopped

struct Change {
    const char* name;
    const char* command;
    const char* scriptFailed;  // message: the operation's button, if any, and the tools' name
    const char* button;        // null: the message doesn't name the operation
};
#define SCRIPT_FAILED(id, script)                                                                 \
    "@&!*@*@(" id                                                                                 \
    ")The request to %s this virtual machine failed because the corresponding %s "                \
    "script did not run successfully. If you have configured a custom " script                    \
    " script in this "                                                                            \
    "virtual machine, make sure that it contains no errors. Attempting the operation again will " \
    "ignore the script failure. You can also submit a support request to report this issue.\n\n"
#define START_SCRIPT_FAILED(id, script)                          \
    "@&!*@*@(" id ")The %s " script                              \
    " script did not run successfully in this virtual machine. " \
    "If you have configured a custom " script                    \
    " script in this virtual machine, make sure that "           \
    "it contains no errors. You can also submit a support request to report this issue.\n"

const Change& GetChange(ToolsStateChange change) {
    static constexpr Change kChanges[] = {
        {"halt", "OS_Halt", SCRIPT_FAILED("msg.tools.haltFailed", "power-off"),
         "@&!*@*@(button.gui.halt.request)Power off"},
        {"reboot", "OS_Reboot", SCRIPT_FAILED("msg.tools.rebootFailed", "reset"),
         "@&!*@*@(button.gui.reboot.request)Reset"},
        {"poweron", "OS_PowerOn", START_SCRIPT_FAILED("msg.tools.poweronFailed", "power-on"),
         nullptr},
        {"resume", "OS_Resume", START_SCRIPT_FAILED("msg.tools.resumeFailed", "resume"), nullptr},
        {"suspend", "OS_Suspend", SCRIPT_FAILED("msg.tools.suspendFailed", "suspend"),
         "@&!*@*@(button.gui.suspend.request)Suspend"},
    };
    VERIFY(change >= TOOLS_HALT && change <= TOOLS_SUSPEND);
    return kChanges[change - TOOLS_HALT];
}
#undef SCRIPT_FAILED
#undef START_SCRIPT_FAILED

bool IsStart(ToolsStateChange change) { return change == TOOLS_POWER_ON || change == TOOLS_RESUME; }

// The guest said that it starts anew, but its tools never went away.
bool HasMissedReboot() {
    return delayed != nullptr && current == nullptr && capabilities != 0 &&
           VmTime_ReadVirtualTime() - rebootUs > kSilenceUs;
}

std::unique_ptr<Request> NewRequest(ToolsStateChange change, void (*done)(bool, void*),
                                    void* data) {
    return std::make_unique<Request>(
        Request{.change = change, .done = done, .data = data, .id = ++lastId});
}

void* ToData(uint64_t id) { return reinterpret_cast<void*>(id); }
bool IsCurrent(const void* data) {
    return current != nullptr && current->id == reinterpret_cast<uint64_t>(data);
}

// ---- Soft power operations ---------------------------------------------------------------------

void OnStatusTimeout(void* data);

void Finish(bool ok) {
    const std::unique_ptr<Request> request = std::move(current);
    Poll_CallbackRemoveRTime(OnStatusTimeout, ToData(request->id), false);
    if (request->change == TOOLS_REBOOT) {
        rebootUs = VmTime_ReadVirtualTime();
        if (!ok) {
            delayed.reset();  // the guest doesn't start anew
        }
    }
    if (status != TOOLS_NOT_RUNNING) {  // the guest may have been reset meanwhile
        if (!ok || IsStart(request->change)) {
            VMAutomation_ReportToolsRunningState(true);
        }
        Tools_ChangeRunningStatus(TOOLS_RUNNING);
    }
    if (request->done != nullptr) {
        request->done(ok, request->data);
    }
}

void OnStatusTimeout(void* data) {
    if (IsCurrent(data)) {
        Log("Tools: Timed out waiting for state change status.\n");
        Finish(false);
    }
}

int32_t GetStatusTimeoutS() {
    constexpr int32_t kMost = 2'147;
    constexpr int32_t kDefault = 30;
    const int32_t value = ConfigDB_GetInt32(kDefault, "tools.statechange.status.timeout");
    if (value >= 0 && value <= kMost) {
        return value;
    }
    Log("Tools: Invalid value %d for tools.statechange.status.timeout. Must be in the range "
        "[0-%d]. Using default value %d seconds.\n",
        value, kMost, kDefault);
    return kDefault;
}

// The tools have the command, or not.
void HaveDelivered(bool ok) {
    if (current->phase != Phase::New) {
        return;  // the report was faster
    }
    current->phase = Phase::Delivered;
    if (!ok) {
        return Finish(false);
    }
    Poll_CallbackRTime(OnStatusTimeout, ToData(current->id),
                       int64_t{1'000'000} * GetStatusTimeoutS(), false, nullptr);
}

void OnSent(void* data, const GuestRpcAnswer& answer) {
    if (!IsCurrent(data)) {
        return;
    }
    const auto change = static_cast<unsigned>(current->change);
    if ((answer.flags & GUESTRPC_CHECKPOINT) != 0 && current->change == TOOLS_SUSPEND &&
        PowerCycle_IsRunning()) {
        Log("Tools: Late completion message on soft suspend; ignored.\n");
    } else if (answer.flags != GUESTRPC_ANSWERED) {
        Warning("Tools: Unable to send state change %u: RPC error.\n", change);
        HaveDelivered(false);
    } else {
        if (answer.status != GUESTRPC_OK) {
            Log("Tools: Unable to send state change %u: TCLO error.\n", change);
        }
        HaveDelivered(answer.status == GUESTRPC_OK);
    }
}

void Post(std::unique_ptr<Request> request) {
    constexpr uint64_t kTimeoutUs = 30'000'000;
    current = std::move(request);
    Tools_ChangeRunningStatus(TOOLS_SCRIPT_EXECUTING);
    if (GuestRpc_SendTCLOMsg("toolbox", GetChange(current->change).command, kTimeoutUs, OnSent,
                             ToData(current->id)) == 0) {
        Finish(false);
    }
}

// The guest is ready, but the machine couldn't be saved: it goes on as after a resume.
void OnSuspended(void* data, int error) {
    if (!IsCurrent(data)) {
        return;
    }
    Finish(error == SUSPEND_E_SUCCESS);
    if (error == SUSPEND_E_SUCCESS) {
        return;
    }
    Log("Tools: Suspend failed: %s.\n", Checkpoint_SuspendErrorText(error));
    const auto resumed = [](bool ok, void*) {
        if (!ok) {
            Log("Tools: Failed resume attempt after failed suspend.\n");
        }
    };
    if (current == nullptr && PowerCycle_IsRunning()) {
        Post(NewRequest(TOOLS_RESUME, resumed, nullptr));
    }
}

void Suspend() {
    current->phase = Phase::Suspending;
    Checkpoint_Suspend(0, OnSuspended, ToData(current->id));
}

void TellScriptFailed(ToolsStateChange change) {
    constexpr char kTools[] = "Zorvan Tools";
    const Change& record = GetChange(change);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"
    if (record.button != nullptr) {
        Msg_AppendAndPost(MsgSeverity::Error, record.scriptFailed,
                          Msg_LocalizeButtonLabel(record.button).c_str(), kTools);
    } else {
        Msg_AppendAndPost(MsgSeverity::Error, record.scriptFailed, kTools);
    }
#pragma GCC diagnostic pop
}

// The guest's script has run, or failed.
void HaveReport(bool ok) {
    if (current == nullptr || current->phase > Phase::Delivered) {
        return;
    }
    const ToolsStateChange change = current->change;
    Poll_CallbackRemoveRTime(OnStatusTimeout, ToData(current->id), false);
    current->phase = Phase::Reported;
    // The second time the user wants it all the same.
    const bool goesOnAnyway = !ok && (capabilities & CAN_RETRY) != 0 && lastFailed == change;
    if (!ok && !goesOnAnyway) {
        lastFailed = change;
        TellScriptFailed(change);
        return Finish(false);
    }
    lastFailed = 0;
    if (change == TOOLS_SUSPEND) {
        return Suspend();
    }
    if (goesOnAnyway && change == TOOLS_HALT) {
        QEVRequestPowerOff();
    } else if (goesOnAnyway && change == TOOLS_REBOOT) {
        QEVRequestReset();
    }
    Finish(true);
}

// ---- What the tools tell -----------------------------------------------------------------------

bool TakeReport(std::string_view arguments, bool hasChange, std::string* reply) {
    size_t position = 0;
    int32_t result;
    int32_t change = TOOLS_HALT;
    if (current == nullptr) {
        return ToolsRefuse(reply, "Not currently in a state change");
    }
    if (arguments.empty()) {
        return ToolsRefuse(reply, "2 arguments expected");
    }
    if (!StrUtil_NextTokenInt32(&result, &position, arguments, " ")) {
        return ToolsRefuse(reply, "First argument must be an integer");
    }
    if (hasChange && !StrUtil_NextTokenInt32(&change, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Second argument must be an integer");
    }
    if (change < TOOLS_HALT || change > TOOLS_SUSPEND) {
        return ToolsRefuse(reply, "Invalid value for the second argument");
    }
    Tools_RunOnMainThread([id = current->id, ok = result != 0] {
        if (IsCurrent(ToData(id))) {
            HaveReport(ok);
        }
    });
    return true;
}

bool TakeHaltRebootStatus(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    return TakeReport(arguments, false, reply);
}
bool TakeStateChangeStatus(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                           std::string* reply) {
    return TakeReport(arguments, true, reply);
}

void SetStateChangeSupported(bool supported) {
    Tools_ChangeFields([&](ToolsFields* fields) {
        return std::exchange(fields->stateChangeSupported, supported) != supported;
    });
    QEVVmdb_Publish("ToolsStatusSetStateChangeSupported", [&](VmdbCtx* context) {
        return Vmdb_SetBool(context, "qev/caps/softExecStateChange", supported);
    });
}

// The tools are up: what has waited for them goes on.
void StartDelayed() {
    if (delayed != nullptr && current == nullptr) {
        Post(std::move(delayed));
    } else if (current == nullptr) {
        VMAutomation_ReportToolsRunningState(true);
    }
}

template <StateCapability capability>
bool TakeCapability(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                    std::string* reply) {
    if (!arguments.empty()) {
        return ToolsRefuse(reply, "No argument expected");
    }
    if constexpr (capability == CAN_RETRY) {
        if ((capabilities & CAN_CHANGE_STATE) == 0) {
            return ToolsRefuse(reply, "Unexpected capability.");
        }
        capabilities |= CAN_RETRY;
    } else {
        if (capability == CAN_CHANGE_STATE) {
            SetStateChangeSupported(true);
        }
        capabilities = capability;
        Tools_RunOnMainThread(StartDelayed);
    }
    return true;
}

constexpr ToolsCommand kCommands[] = {
    {GUESTRPC_HALT_REBOOT_STATUS, "haltRebootStatusDisable", "tools.os.haltreboot.status",
     TakeHaltRebootStatus},
    {GUESTRPC_STATE_CHANGE_STATUS, "osStateChangeStatusDisable", "tools.os.statechange.status",
     TakeStateChangeStatus},
    {GUESTRPC_CAP_HALT_REBOOT, "haltRebootDisable", "tools.capability.haltreboot",
     TakeCapability<CAN_HALT_REBOOT>},
    {GUESTRPC_CAP_STATE_CHANGE, "osStateChangeDisable", "tools.capability.statechange",
     TakeCapability<CAN_CHANGE_STATE>},
    {GUESTRPC_CAP_SOFT_POWER_OP_RETRY, "softPowerOpRetryDisable",
     "tools.capability.softpowerop_retry", TakeCapability<CAN_RETRY>},
};

// ---- The heartbeat -----------------------------------------------------------------------------

void PublishHeartbeat(void*) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (heartbeatDevice != nullptr) {
        HeartbeatFields* const fields = Heartbeat_GetFields(heartbeatDevice);
        const int64_t value = heartbeat;
        Heartbeat_PutIf(heartbeatDevice, std::exchange(fields->toolsHeartbeat, value) != value);
    }
}

void OnSilence(void*);

void AwaitSilence(int64_t delayUs) {
    Poll_CallbackRTime(OnSilence, nullptr, delayUs, false, nullptr);
}

// The tools are asked for signs of life more often than this by their own programs. A machine that
// is paused gives them none, so its own time counts.
void OnSilence(void*) {
    const int64_t silentUs = VmTime_ReadVirtualTime() - lastHeartbeatUs;
    if (status == TOOLS_NOT_RUNNING) {
        return;
    }
    if (silentUs < kSilenceUs) {
        return AwaitSilence(kSilenceUs - silentUs + 1'000'000);
    }
    Tools_ChangeRunningStatus(TOOLS_NOT_RUNNING);
}

int32_t GetHeartbeatPeriodS() {
    constexpr int32_t kDefault = 5;
    const int32_t value = ConfigDB_GetInt32(kDefault, "tools.heartbeatFrequency");
    if (value > 0) {
        return value;
    }
    Log("Tools: Invalid heartbeat frequency (%d) ignored. Using default.\n", value);
    return kDefault;
}

void OnInactivity(void*) {
    Log("Tools: No activity for 10 minutes, resetting Tools version.\n");
    awaitsActivity = false;
    Tools_ChangeFields([](ToolsFields* fields) {
        constexpr int32_t kNone = -1;
        const bool known = fields->version != kNone || fields->installType != kNone;
        fields->version = kNone;
        fields->installType = kNone;
        return known;
    });
}

// ---- The sub-module ----------------------------------------------------------------------------

// The device goes before the module that it belongs to.
void PowerOffHeartbeat(Device* device) {
    {
        const RecLockScope lock(device->lock);
        heartbeatDevice = nullptr;
    }
    Device_DefaultPowerOff(device);
}
constexpr DeviceOps kHeartbeatOps = {.powerOff = PowerOffHeartbeat};

bool Init() {
    auto* const device = new Device("ZoradHeartbeat", &kHeartbeatOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = Heartbeat_GetZoradClass();
    Device_Register(device);
    heartbeatDevice = device;
    heartbeat = 0;
    lastHeartbeatUs = kNever;
    status = TOOLS_NOT_RUNNING;
    capabilities = 0;
    lastFailed = 0;
    allIsCleared = false;
    Heartbeat_Put(device);
    Poll_CallbackRTime(PublishHeartbeat, nullptr, int64_t{1'000'000} * GetHeartbeatPeriodS(), true,
                       nullptr);
    for (const ToolsCommand& command : kCommands) {
        GuestRpc_RegisterCommand(command.row, command.isolation, command.name, command.handler,
                                 nullptr);
    }
    return true;
}

void Exit() {
    for (const ToolsCommand& command : kCommands) {
        GuestRpc_UnregisterCommand(command.row);
    }
    Poll_CallbackRemoveRTime(PublishHeartbeat, nullptr, true);
    Poll_CallbackRemoveRTime(OnSilence, nullptr, false);
    delayed.reset();
    // A suspend ends with the machine, and tells so itself.
    if (current != nullptr && current->phase != Phase::Suspending) {
        Finish(false);
    }
    Tools_ChangeRunningStatus(TOOLS_NOT_RUNNING);
}

void Reset() {
    Tools_ChangeRunningStatus(TOOLS_NOT_RUNNING);
    if (current == nullptr || current->phase == Phase::Suspending) {
        return;
    }
    // The guest won't report any more what has become of the request. A reboot has what it wanted.
    Tools_RunOnMainThread([id = current->id] {
        if (IsCurrent(ToData(id))) {
            Finish(current->change == TOOLS_REBOOT);
        }
    });
}

}  // namespace

TOOLS_MODULE(toolsStatus, .init = Init, .exit = Exit, .reset = Reset);
const ZoradVTable_Heartbeat _zoradvtable_Heartbeat = {};  // the fields are set as they change

// ---- For the others ----------------------------------------------------------------------------

int Tools_GetRunningStatus() { return status; }

void ToolsRunningStatus_LogHeartbeat(const char* label) {
    const int64_t lastUs = lastHeartbeatUs;
    const int64_t value = heartbeat;
    if (lastUs == kNever) {
        Log("Tools: [%s] Last heartbeat value %ld (never received)\n", label, value);
    } else {
        Log("Tools: [%s] Last heartbeat value %ld (last received %lds ago)\n", label, value,
            (VmTime_ReadVirtualTime() - lastUs) / 1'000'000);
    }
}

void Tools_ChangeRunningStatus(ToolsRunningStatus newStatus) {
    static constexpr const char* kTexts[] = {"notRunning", "running", "scriptExecuting"};
    const int old = status.exchange(newStatus);
    if (old == newStatus) {
        return;
    }
    Log("Tools: Changing running status: %u => %u.\n", old, newStatus);
    ToolsRunningStatus_LogHeartbeat("RunningStatus");
    if (newStatus == TOOLS_NOT_RUNNING) {
        ToolsClearAllCapabilities();
        allIsCleared = true;
    } else {
        if (old == TOOLS_NOT_RUNNING) {
            Poll_CallbackRemoveRTime(OnSilence, nullptr, false);
            AwaitSilence(kSilenceUs);
            if (std::exchange(allIsCleared, false)) {
                Tools_RequestCapabilities();
            }
        }
        if (std::exchange(awaitsActivity, false)) {
            Log("Tools: Removing Tools inactivity timer.\n");
            Poll_CallbackRemoveRTime(OnInactivity, nullptr, false);
        }
    }
    QEVVmdb_Publish("Tools_ChangeRunningStatus", [&](VmdbCtx* context) {
        return Vmdb_Set(context, "qev/guestTools/runningStatus",
                        std::string_view(kTexts[newStatus]));
    });
    Tools_ChangeFields([&](ToolsFields* fields) {
        fields->runningStatus = static_cast<ToolsFields::ZoradRunningStatus>(newStatus);
        fields->running = newStatus != TOOLS_NOT_RUNNING;
        return true;
    });
}

void ToolsRunningStatus_NoteActivity() {
    heartbeat.fetch_add(1, std::memory_order_relaxed);
    lastHeartbeatUs = VmTime_ReadVirtualTime();
    if (status == TOOLS_NOT_RUNNING && !isStarting.exchange(true)) {
        Tools_RunOnMainThread([] {
            isStarting = false;
            if (status == TOOLS_NOT_RUNNING) {
                Log("Tools: Running status rpc handler: %u => %u.\n", TOOLS_NOT_RUNNING,
                    TOOLS_RUNNING);
                Tools_ChangeRunningStatus(TOOLS_RUNNING);
            }
        });
    }
}

void ToolsRunningStatus_ResetCapabilities() {
    capabilities = 0;
    SetStateChangeSupported(false);
}

void ToolsRunningStatus_ArmInactivityTimer() {
    constexpr int64_t kInactivityUs = 600'000'000;
    if (status == TOOLS_NOT_RUNNING && !std::exchange(awaitsActivity, true)) {
        Log("Tools: Adding Tools inactivity timer.\n");
        Poll_CallbackRTime(OnInactivity, nullptr, kInactivityUs, false, nullptr);
    }
}

bool ToolsRunningStatus_RequestStateChange(ToolsStateChange change, void (*done)(bool, void*),
                                           void* data) {
    if (!IsStart(change) && HasMissedReboot()) {
        delayed.reset();
    }
    if (current != nullptr || delayed != nullptr) {
        Log("Tools: State change already in progress.\n");
        return false;
    }
    if (IsStart(change) && status != TOOLS_NOT_RUNNING) {
        Log("Tools: Ignoring POWERON or RESUME request: VM is already on.\n");
        return false;
    }
    if (!IsStart(change) && (capabilities & (CAN_HALT_REBOOT | CAN_CHANGE_STATE)) == 0) {
        Log("Tools: Tools do not support state changes, ignoring request.\n");
        return false;
    }
    if ((capabilities & CAN_HALT_REBOOT) != 0 && change != TOOLS_HALT && change != TOOLS_REBOOT) {
        Log("Tools: Tools do not support state change %u.\n", change);
        return false;
    }
    std::unique_ptr<Request> request = NewRequest(change, done, data);
    Log("Tools: sending '%s' (state = %d) state change request\n", GetChange(change).command,
        change);
    if (IsStart(change)) {
        Log("Tools: Delaying state change request to state %d.\n", change);
        delayed = std::move(request);
        return true;
    }
    if (change == TOOLS_REBOOT) {
        delayed = NewRequest(TOOLS_POWER_ON, nullptr, nullptr);
    }
    Post(std::move(request));
    return true;
}
