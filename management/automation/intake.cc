// When requests are carried out: at once while the machine runs, later while it starts or a dialog
// holds it up, and not at all when it is going.
#include <algorithm>
#include <atomic>
#include <deque>
#include <utility>

#include "lib/log/log.h"
#include "lib/mirraneMsg/jolProperties.h"
#include "management/automation/automationInt.h"
#include "management/automation/powerCommands.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"

namespace {

constexpr size_t kMaxQueuedPerClient = 256;

std::deque<VMAutomationPostponed> queue;

// Any thread opens and closes dialogs.
std::atomic<int> openDialogs = 0;
std::atomic<int> blockingDialogs = 0;

bool MayRunInAnyState(const JolRequestHeader& request) {
    switch (request.command) {
        case JOL_COMMAND_GET_HANDLE_STATE:
        case JOL_CREATE_SESSION_KEY_COMMAND:
        case 109:  // a number that no command has today
        case JOL_COMMAND_TRANSFER_CONNECTION:
        case JOL_COMMAND_TRANSFER_REQUEST:
        case JOL_COMMAND_TRANSFER_FINAL_DATA:
        case JOL_COMMAND_GENERATE_NONCE:
            return true;
        default:
            return (request.flags & JOL_REQUEST_ANY_STATE) != 0;
    }
}

// Whether only the guest itself may power off or suspend.
bool IsLeftToGuest(std::span<const uint8_t> message) {
    JolCursor body = {.rest = message.subspan(kJolHeaderSize)};
    return (JolMsg_Read<uint32_t>(&body) & VM_POWER_SOFT_ONLY) != 0;
}

// A power-off, a suspend or a reset doesn't wait for an answer of the user: it ends the questions,
// but for the reset also those of a machine that starts. Whoever asks may take a moment to notice.
// Null for all others.
std::unique_ptr<VUIUrgentRequest> MakeWayFor(const JolRequestHeader& request,
                                             std::span<const uint8_t> message) {
    const bool powersOff = request.command == JOL_COMMAND_VM_POWEROFF;
    const bool isUrgent = powersOff || request.command == JOL_COMMAND_VM_SUSPEND
                              ? PowerCycle_IsStarting() || PowerCycle_IsRunning()
                              : request.command == JOL_COMMAND_VM_RESET && PowerCycle_IsRunning();
    if (!isUrgent) {
        return nullptr;
    }
    return std::make_unique<VUIUrgentRequest>(
        powersOff && !IsLeftToGuest(message) ? VUIEnd::PowerOff : VUIEnd::Suspend);
}

// How a request ends that the machine doesn't come to any more. A power-off has what it wants: it
// may have kept the machine from starting.
JolError ErrorAtEnd(const JolRequestHeader& request, std::span<const uint8_t> message) {
    if (request.command != JOL_COMMAND_VM_POWEROFF || IsLeftToGuest(message)) {
        return JOL_E_VM_NOT_RUNNING;
    }
    JolCursor body = {.rest = message.subspan(kJolHeaderSize)};
    JolMsg_Read<uint32_t>(&body);  // its options
    JolPropertyList properties;
    int32_t revertUid = kNoRevert;
    if (JolPropertyList_Deserialize(&properties, JolMsg_ReadRest(&body)) == JOL_OK) {
        JolPropertyList_GetInteger(properties, JOL_PROPERTY_REVERT_UID, 0, &revertUid);
    }
    return revertUid == kNoRevert ? JOL_OK : JOL_E_VM_NOT_RUNNING;
}

void CloseDialog(std::atomic<int>* count) {
    int open = *count;
    while (open > 0 && !count->compare_exchange_weak(open, open - 1)) {
    }
}

void Run(const VMAutomationConnectionPtr& connection, const JolRequestHeader& request,
         std::vector<uint8_t> message, Descriptor passedFd) {
    const JolError error = VMAutomation_AuthenticateRequest(connection.get(), message);
    if (error != JOL_OK) {
        Log("VMAutomation_AuthenticateRequest failed.\n");
        return VMAutomation_Refuse(connection, request, error);
    }
    VMAutomationCommand* const command =
        VMAutomationNewCommand(connection, std::move(message), std::move(passedFd));
    if (command == nullptr) {
        return VMAutomation_Refuse(connection, request, JOL_E_OUT_OF_MEMORY);
    }
    VMAutomation_Dispatch(command);
}

}  // namespace

bool VMAutomationIsVMReady() {
    return !vmAutomation.qevIsInitializing && PowerCycle_IsRunning() &&
           theCurrentVM->checkpoint != nullptr && Checkpoint_GetMode() == CHECKPOINT_MODE_IDLE;
}

bool VMAutomation_QEVIsShuttingDown() {
    if (vmAutomation.qevIsInitializing) {
        return PowerCycle_HasEnded();  // without having run
    }
    return !vmAutomation.initialized || (!PowerCycle_IsStarting() && !PowerCycle_IsRunning());
}

void VMAutomation_OpenUIDialog(bool blocking) {
    ++openDialogs;
    blockingDialogs += blocking ? 1 : 0;
}

void VMAutomation_CloseUIDialog(bool blocking) {
    CloseDialog(&openDialogs);
    if (blocking) {
        CloseDialog(&blockingDialogs);
    }
}

void VMAutomationProcessMessage(const VMAutomationConnectionPtr& connection,
                                std::vector<uint8_t> message, Descriptor passedFd,
                                VMAutomationOrigin origin) {
    JolRequestHeader request;
    (void)JolMsg_CheckRequest(message, &request);  // which has been done
    if (!VMAutomationIsCommandAllowedForConnection(*connection, message)) {
        return VMAutomation_Refuse(connection, request, JOL_E_HOST_USER_PERMISSIONS);
    }
    if (origin == VMAutomationOrigin::Socket) {
        VMAutomationProcessQueuedCommands();  // those come first
    }
    std::unique_ptr<VUIUrgentRequest> urgent = MakeWayFor(request, message);
    // The power-off of a machine that runs doesn't wait for a stun either.
    const bool anyState = (PowerCycle_IsRunning() && request.command == JOL_COMMAND_VM_POWEROFF) ||
                          MayRunInAnyState(request);
    const bool isHeldUp = !anyState && openDialogs > 0;
    if (anyState || (VMAutomationIsVMReady() && !isHeldUp)) {
        return Run(connection, request, std::move(message), std::move(passedFd));
    }
    if (!urgent && VMAutomationIsVMReady() && blockingDialogs > 0 &&
        QEVVmdb_GetNumConnections("ui") == 0) {
        Log("%s: Abort the command. QEV is blocked on a Msg_Post and there is no UI\n", __func__);
        return VMAutomation_Refuse(connection, request, JOL_E_QEV_MSG_DIALOG_AND_NO_UI);
    }
    if (!VMAutomationIsVMReady() && VMAutomation_QEVIsShuttingDown() &&
        !PowerCycle_IsMoreToCome()) {
        Log("%s: Abort the command. QEV is shutting down\n", __func__);
        return VMAutomation_Refuse(connection, request, JOL_E_VM_NOT_RUNNING);
    }
    Jol_Debug("%s: Postpone the command (opcode %d)\n", __func__, request.command);
    const auto queued = std::ranges::count(queue, connection, &VMAutomationPostponed::connection);
    if (static_cast<size_t>(queued) >= kMaxQueuedPerClient) {
        return VMAutomation_Refuse(connection, request, JOL_E_OUT_OF_MEMORY);
    }
    VMAutomationQueueCommand(
        {connection, std::move(message), std::move(passedFd), std::move(urgent)});
}

void VMAutomationQueueCommand(VMAutomationPostponed postponed) {
    queue.push_back(std::move(postponed));
}

void VMAutomationProcessQueuedCommands() {
    while (!queue.empty() && openDialogs == 0 && VMAutomationIsVMReady()) {
        VMAutomationPostponed postponed = std::move(queue.front());
        queue.pop_front();
        VMAutomationProcessMessage(postponed.connection, std::move(postponed.message),
                                   std::move(postponed.passedFd), VMAutomationOrigin::Queue);
    }
}

void VMAutomation_RefuseQueuedCommands() {
    for (const VMAutomationPostponed& postponed : std::exchange(queue, {})) {
        JolRequestHeader request;
        (void)JolMsg_CheckRequest(postponed.message, &request);
        VMAutomation_Refuse(postponed.connection, request, ErrorAtEnd(request, postponed.message));
    }
}

std::vector<VMAutomationPostponed> VMAutomation_TakeQueuedCommands(
    const VMAutomationConnectionPtr& connection) {
    std::vector<VMAutomationPostponed> taken;
    std::deque<VMAutomationPostponed> kept;
    for (VMAutomationPostponed& postponed : std::exchange(queue, {})) {
        if (postponed.connection == connection) {
            taken.push_back(std::move(postponed));
        } else {
            kept.push_back(std::move(postponed));
        }
    }
    queue = std::move(kept);
    return taken;
}
