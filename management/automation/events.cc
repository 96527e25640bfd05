// What clients hear without having asked.
#include <unistd.h>

#include <utility>

#include "lib/log/guestLog.h"
#include "lib/mirraneMsg/jolProperties.h"
#include "lib/mirraneMsg/jolPropertyList.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "management/automation/automationInt.h"
#include "management/automation/guestCommands.h"
#include "management/automation/zoradModules.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/appState.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"

namespace {

enum EventType : uint32_t {
    EVENT_PROPERTY_UPDATE = 1,   // 4 bytes 0, 4 bytes length of the property list, the list
    EVENT_PROGRESS = 3,          // 8 bytes work to do, 8 bytes work done
    EVENT_TOOLS_CHANGED = 9,     // their service has come or gone; also after a reset
    EVENT_PAUSED = 24,           // one byte: 1 paused, 0 running
    EVENT_SNAPSHOT_UPDATE = 25,  // as the property update
};

constexpr char kConnectionsPath[] = "/db/connection";

std::vector<uint8_t> StartEvent(EventType type) {
    std::vector<uint8_t> body;
    JolMsg_Append<uint32_t>(&body, type);
    return body;
}

std::vector<uint8_t> MakeEvent(const JolRequestHeader* request, std::span<const uint8_t> body) {
    std::vector<uint8_t> message = JolMsg_NewResponse(request, JOL_OK, 0, body);
    if (!message.empty()) {
        message[offsetof(JolHeader, flags)] |= JOL_MSG_EVENT;
    }
    return message;
}

// To one client or, with null, to all.
void SendTo(const VMAutomationConnectionPtr& only, std::span<const uint8_t> body) {
    const std::vector<uint8_t> message = MakeEvent(nullptr, body);
    for (const VMAutomationConnectionPtr& connection : std::vector(VMAutomation_GetConnections())) {
        if (only != nullptr && connection != only) {
            continue;
        }
        if (!VMAutomation_MayHearEvents(*connection)) {
            Jol_Debug(
                "VMAutomation: Ignoring %s because connection %u has not authenticated "
                "yet.\n",
                __func__, connection->id);
        } else if (connection->token.empty()) {
            VMAutomation_Send(connection, message);
        }
    }
}

void SendToAll(std::span<const uint8_t> body) { SendTo(nullptr, body); }

void SendProperties(EventType type, const JolPropertyList& properties,
                    const VMAutomationConnectionPtr& only = nullptr) {
    std::vector<uint8_t> list;
    if (!VMAutomationIsVMReady() ||
        JolPropertyList_Serialize(properties, JolProperties::All, &list) != JOL_OK) {
        return;
    }
    std::vector<uint8_t> body = StartEvent(type);
    JolMsg_Append<uint32_t>(&body, 0);
    JolMsg_Append<uint32_t>(&body, static_cast<uint32_t>(list.size()));
    body.insert(body.end(), list.begin(), list.end());
    SendTo(only, body);
}

// ---- Progress of background snapshots --------------------------------------------------------

// The callbacks that show lasting operations, behind ours. Set once, at the start.
MsgCallbacks shown;

void* VMAutomationLazyProgressStartHook(const char* id, const std::string& text, bool cancellable) {
    void* const handle = shown.lazyProgressStart(id, text, cancellable);
    if (handle != nullptr && id != nullptr &&
        std::string_view(id) == "msg.checkpoint.snapshotStatusShort") {
        VMAutomation_QueueOnMainThread([handle] {
            VMAutomationCommand* const command =
                VMAutomation_FindCommandByProgress(JOL_COMMAND_CREATE_RUNNING_VM_SNAPSHOT, nullptr);
            if (command != nullptr) {
                command->progressHandle = handle;
            }
        });
    }
    return handle;
}

bool VMAutomationLazyProgressHook(void* handle, const char* id, const std::string& text,
                                  bool cancellable, int percent) {
    if (handle != nullptr) {
        VMAutomation_QueueOnMainThread([handle, percent] {
            const VMAutomationCommand* const command =
                VMAutomation_FindCommandByProgress(JOL_COMMAND_CREATE_RUNNING_VM_SNAPSHOT, handle);
            if (command != nullptr) {
                constexpr int kAll = 100;
                VMAutomation_SendProgressMessage(*command, kAll, static_cast<uint64_t>(percent));
            }
        });
    }
    return shown.lazyProgress(handle, id, text, cancellable, percent);
}

bool VMAutomationLazyProgressEndHook(void* handle) {
    if (handle != nullptr) {
        VMAutomation_QueueOnMainThread([handle] {
            VMAutomationCommand* const command =
                VMAutomation_FindCommandByProgress(JOL_COMMAND_CREATE_RUNNING_VM_SNAPSHOT, handle);
            if (command != nullptr) {
                command->progressHandle = nullptr;
            }
        });
    }
    return shown.lazyProgressEnd(handle);
}

bool VMAutomationHookMsgLazyProgress() {
    MsgCallbacks callbacks = Msg_GetCallbacks();
    if (callbacks.lazyProgressStart == nullptr || callbacks.lazyProgress == nullptr ||
        callbacks.lazyProgressEnd == nullptr) {
        Log("%s: no listeners for lazy progress updates.\n", __func__);
        return true;
    }
    shown = callbacks;
    callbacks.lazyProgressStart = VMAutomationLazyProgressStartHook;
    callbacks.lazyProgress = VMAutomationLazyProgressHook;
    callbacks.lazyProgressEnd = VMAutomationLazyProgressEndHook;
    Msg_SetCallbacks(callbacks);
    return true;
}

// ---- User interfaces come and go -------------------------------------------------------------

// Never destroyed: the process may end while a machine runs.
std::unique_ptr<VmdbCtx>& connectionsContext = *new std::unique_ptr<VmdbCtx>;

void VMAutomationConnectionVMDBCallback(void*, std::span<const VmdbUpdate>) {
    JolPropertyList properties;
    JolPropertyList_SetBool(&properties, JOL_PROPERTY_IS_HEADLESS,
                            QEVVmdb_GetNumConnections("ui") == 0);
    SendProperties(EVENT_PROPERTY_UPDATE, properties);
    VMAutomationPublishState();
}

// ---- The machine's power ---------------------------------------------------------------------

void PowerOpFinished(int variable, int code, bool success) {
    if (!vmAutomation.initialized || variable != static_cast<int>(AppStateVariable::Power)) {
        return;
    }
    if (!success) {  // the machine that was to come back doesn't
        VMAutomationDiscardActiveCommands(nullptr, VMAutomationEnd::PowerOff);
        VMAutomation_RefuseQueuedCommands();
    } else if (code == APPSTATE_POWERED_ON && PowerCycle_IsRunning()) {
        if (Checkpoint_GetMode() == CHECKPOINT_MODE_IDLE) {
            VMAutomationSendSnapshotUpdateEvent(nullptr);
        }
        VMAutomationReportPowerStateChange(JOL_COMMAND_VM_POWERON, false, JOL_OK);
        VMAutomationReportPowerStateChange(JOL_COMMAND_VM_RESET, false, JOL_OK);
    }
}

}  // namespace

void VMAutomation_QueueOnMainThread(std::function<void()> work) {
    const auto run = [](void* data) {
        const std::unique_ptr<std::function<void()>> queued(
            static_cast<std::function<void()>*>(data));
        (*queued)();
    };
    VERIFY(Poll_Callback(PollMaskMainThread, 0, run, new std::function(std::move(work)), PollRTime,
                         0, nullptr) == PollSuccess);
}

void VMAutomation_WatchConnections() {
    connectionsContext = QEVVmdb_AllocCtxWithCallbacks();
    if (connectionsContext == nullptr ||
        Vmdb_RegisterCallback(connectionsContext.get(), kConnectionsPath, VMDB_CB_SUBTREE,
                              VMAutomationConnectionVMDBCallback) < 0) {
        Warning("VMAutomation: Unable to register VMDB callback for connections.\n");
    }
}

void VMAutomation_UnwatchConnections() { connectionsContext.reset(); }

void VMAutomationSendSnapshotUpdateEvent(const VMAutomationConnectionPtr& connection) {
    JolPropertyList properties;
    if (!VMAutomation_GetConnections().empty() &&
        VMAutomation_AddSnapshotDictBuffersToPropList(&properties)) {
        SendProperties(EVENT_SNAPSHOT_UPDATE, properties, connection);
    }
}

void VMAutomation_SendProgressMessage(const VMAutomationCommand& command, uint64_t workToDo,
                                      uint64_t workDone) {
    std::vector<uint8_t> body = StartEvent(EVENT_PROGRESS);
    JolMsg_Append<uint64_t>(&body, workToDo);
    JolMsg_Append<uint64_t>(&body, workDone);
    VMAutomation_Send(command.connection, MakeEvent(&command.request, body));
}

void VMAutomation_SendStageEvent(const VMAutomationCommand& command, VMAutomationStage stage) {
    std::vector<uint8_t> body;
    JolMsg_Append<uint32_t>(&body, static_cast<uint32_t>(stage));
    VMAutomation_Send(command.connection, MakeEvent(&command.request, body));
}

void VMAutomationSendPausedEvent(bool paused) {
    std::vector<uint8_t> body = StartEvent(EVENT_PAUSED);
    body.push_back(paused);
    SendToAll(body);
}

void VMAutomation_ReportEvent(VMAutomationEvent event) {
    if (PowerCycle_HasStopped()) {
        return;
    }
    if (event == VMAUTOMATION_EVENT_CHECKPOINT_COMPLETED ||
        event == VMAUTOMATION_EVENT_BG_RESUME_COMPLETED ||
        event == VMAUTOMATION_EVENT_SNAPSHOT_CHANGED) {
        VMAutomation_QueueOnMainThread([] { VMAutomationSendSnapshotUpdateEvent(nullptr); });
    }
}

void VMAutomation_ReportPowerOpFinished(int variable, int code, bool success, int error) {
    Jol_Debug("%s: statevar=%d, newAppState=%d, success=%d additionalError=%d\n", __func__,
              variable, code, success, error);
    if (gettid() == getpid()) {
        return PowerOpFinished(variable, code, success);
    }
    VMAutomation_QueueOnMainThread([=] { PowerOpFinished(variable, code, success); });
}

void VMAutomation_UnityStateCallback(bool active) {
    JolPropertyList properties;
    JolPropertyList_SetBool(&properties, JOL_PROPERTY_UNITY_ACTIVE, active);
    SendProperties(EVENT_PROPERTY_UPDATE, properties);
    VMAutomationPublishState();
}

void VMAutomation_ReportToolsRunningState(bool running) {
    GUEST_LOG("%s: Tools have %s.\n", __func__, running ? "powered on" : "powered off");
    if (running) {
        VMAutomationReportPowerStateChange(JOL_COMMAND_VM_RESET, true, JOL_OK);
        ZoradPowerState_GuestRebooted();
        VMAutomation_CompleteCapabilityWaits();
    }
    vmAutomation.toolsHaveCapabilities = running;
}

void VMAutomation_ReportResetPowerOn() { SendToAll(StartEvent(EVENT_TOOLS_CHANGED)); }

INIT_ROW(12, "VMAutomationLate", VMAutomationHookMsgLazyProgress, nullptr);
