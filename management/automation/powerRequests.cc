// Clients power the machine off, reset, suspend and pause it. What the requests do is in
// powerCommands.cc.
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolProperties.h"
#include "lib/user/msg.h"
#include "management/automation/automationInt.h"
#include "management/automation/powerCommands.h"

namespace {

constexpr size_t kPowerSize = 55;

// Reset and suspend: the answer doesn't wait for the machine, only for the guest's tools.
constexpr uint32_t kDontWait = 0x8;

uint32_t ReadOptions(JolCursor* body) { return JolMsg_Read<uint32_t>(body); }

// The tools have done their part. A reset or a suspend is over when the machine says so.
void VMAutomationStateChangeCompletion(bool ok, void* data) {
    VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command == nullptr) {
        Log("%s: received a dead command, ignoring.\n", __func__);
        return;
    }
    JolCursor body = {.rest = std::span(command->message).subspan(kJolHeaderSize)};
    const bool waits = command->request.command != JOL_COMMAND_VM_POWEROFF &&
                       (ReadOptions(&body) & kDontWait) == 0;
    if (!ok || !waits) {
        VMAutomation_SendResponse(command, ok ? JOL_OK : JOL_E_FAIL, {},
                                  JOL_RESPONSE_SOFT_POWER_OP);
    }
}

// The tools may have answered before the start returns.
JolError NoteSoft(uint64_t id, JolError error, bool soft) {
    if (VMAutomationCommand* const command = VMAutomationFindCommand(id); command != nullptr) {
        command->soft = soft;
    }
    return error;
}

JolError VMAutomation_InitiatePowerOff(VMAutomationCommand* command, JolCursor* body) {
    const uint32_t options = ReadOptions(body);
    JolPropertyList properties;
    const JolError error = JolPropertyList_Deserialize(&properties, JolMsg_ReadRest(body));
    if (error != JOL_OK) {
        return error;
    }
    int32_t revertUid = kNoRevert;
    JolPropertyList_GetInteger(properties, JOL_PROPERTY_REVERT_UID, 0, &revertUid);
    const uint64_t id = command->id;
    bool soft = false;
    const JolError result = VMAutomation_InitiatePowerOffImpl(
        options, revertUid, VMAutomationStateChangeCompletion, VMAutomation_ToData(id), &soft);
    if (result != JOL_OK) {
        Msg_Reset(true);  // the answer has room for a number
    }
    return NoteSoft(id, result, soft);
}

JolError VMAutomation_Reset(VMAutomationCommand* command, JolCursor* body) {
    const uint64_t id = command->id;
    bool soft = false;
    const JolError result = VMAutomation_ResetImpl(
        ReadOptions(body), VMAutomationStateChangeCompletion, VMAutomation_ToData(id), &soft);
    return NoteSoft(id, result, soft);
}

// ---- Suspend ---------------------------------------------------------------------------------

JolError VMAutomationTranslateSuspendError(int error) {
    switch (error) {
        case SUSPEND_E_SUCCESS:
            return JOL_OK;
        case SUSPEND_E_VERSION:
            return JOL_E_NOT_SUPPORTED_FOR_VM_VERSION;
        case SUSPEND_E_DISABLED:
            return JOL_E_SUSPEND_DISABLED;
        case SUSPEND_E_STATE:
            return JOL_E_VM_NOT_RUNNING;
        case SUSPEND_E_INVAL:
            return JOL_E_INVALID_ARG;
        case SUSPEND_E_CONFIG:
            return JOL_E_VM_CONFIG_ERROR;
        case SUSPEND_E_NOSPACE:
            return JOL_E_DISK_FULL;
        case SUSPEND_E_NOPERM:
            return JOL_E_HOST_USER_PERMISSIONS;
        case SUSPEND_E_LARGEFILES:
            return JOL_E_REQUIRES_LARGE_FILES;
        case SUSPEND_E_CANCELLED:
            return JOL_E_CANCELLED;
        default:
            return JOL_E_FAIL;
    }
}

// A success is answered when the machine has powered off.
void VMAutomationHardSuspendCb(void* data, int result) {
    VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command != nullptr && result != SUSPEND_E_SUCCESS) {
        VMAutomation_SendResponse(command, VMAutomationTranslateSuspendError(result));
    }
}

constexpr VMSuspendCallbacks kSuspendCallbacks = {.done = VMAutomationStateChangeCompletion,
                                                  .progress = nullptr,
                                                  .ended = VMAutomationHardSuspendCb};

JolError VMAutomation_Suspend(VMAutomationCommand* command, JolCursor* body) {
    const uint64_t id = command->id;
    bool soft = false;
    const JolError result = VMAutomation_SuspendImpl(ReadOptions(body), kSuspendCallbacks,
                                                     VMAutomation_ToData(id), &soft);
    return NoteSoft(id, result, soft);
}

JolError VMAutomation_SuspendResume(VMAutomationCommand*, JolCursor* body) {
    const uint32_t options = ReadOptions(body);
    const auto size = JolMsg_Read<uint32_t>(body);
    JolPropertyList properties;
    const JolError error = JolPropertyList_Deserialize(&properties, JolMsg_ReadBytes(body, size));
    if (error != JOL_OK || body->error != JOL_OK) {
        return error != JOL_OK ? error : body->error;
    }
    return options != 0 ? Jol_ReportError(JOL_E_INVALID_ARG, __func__, __LINE__, __FILE__,
                                          "Unsupported options.")
                        : Jol_ReportError(JOL_E_NOT_SUPPORTED, __func__, __LINE__, __FILE__,
                                          "SuspendResume is not supported");
}

// ---- Pause -----------------------------------------------------------------------------------

JolError VMAutomation_Pause(VMAutomationCommand* command, JolCursor*) {
    const bool wasPaused = VMAutomation_IsPaused();
    VMAutomation_PauseVCPUs(command->request.command == JOL_COMMAND_VM_PAUSE, __func__);
    VMAutomationPublishState();
    if (VMAutomation_IsPaused() != wasPaused) {
        VMAutomationSendPausedEvent(!wasPaused);
    }
    return JOL_OK;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_VM_POWEROFF, kPowerSize, VMAutomation_InitiatePowerOff,
     VMAutomationAnswer::ByHandler, VMAutomationNeeds::Nothing},
    {JOL_COMMAND_VM_RESET, kPowerSize, VMAutomation_Reset},
    {JOL_COMMAND_VM_SUSPEND, kPowerSize, VMAutomation_Suspend},
    {JOL_COMMAND_VM_PAUSE, kJolHeaderSize, VMAutomation_Pause, VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_VM_UNPAUSE, kJolHeaderSize, VMAutomation_Pause, VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_SUSPEND_AND_RESUME, 59, VMAutomation_SuspendResume},
};

}  // namespace

const VMAutomationHandlers vmAutomationPowerHandlers = kHandlers;
