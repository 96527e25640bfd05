// Commands that wait: for what the guest's tools can do, and for a user at the guest's screen.
#include <algorithm>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "management/automation/guestCommands.h"

namespace {

constexpr int kTimeIsUp = 19;  // clients know it without a name

int64_t NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1'000); }

void VMAutomationToolsTimoutCallback(void* data) {
    VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command != nullptr) {
        VMAutomation_SendResponse(command, JOL_E_TIMEOUT_WAITING_FOR_TOOLS);
    }
}

void AnswerUserWait(VMAutomationCommand* command, JolError error) {
    std::vector<uint8_t> body;
    JolMsg_Append<uint8_t>(&body, 1);
    JolMsg_Append<int32_t>(&body, 0);
    VMAutomation_SendResponse(command, error, body);
}

void VMAutomationUserEventTimeout(void* data) {
    VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command != nullptr) {
        AnswerUserWait(command, static_cast<JolError>(kTimeIsUp));
    }
}

JolError VMAutomation_WaitForUserAction(VMAutomationCommand* command, JolCursor* body) {
    const auto userType = JolMsg_Read<int32_t>(body);
    const auto actionType = JolMsg_Read<int32_t>(body);
    const auto timeoutS = JolMsg_Read<int32_t>(body);
    if (VMAutomation_QEVIsShuttingDown()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    if (userType != 0 || actionType != 0) {
        return JOL_E_NOT_SUPPORTED;
    }
    if (vmAutomation.toolsUserRuns) {
        AnswerUserWait(command, JOL_OK);
    } else if (timeoutS > 0) {
        Poll_CallbackRTime(VMAutomationUserEventTimeout, VMAutomation_ToData(command->id),
                           int64_t{1'000'000} * timeoutS, false, nullptr);
    }
    return JOL_OK;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_WAIT_FOR_USER_ACTION_IN_GUEST, 75, VMAutomation_WaitForUserAction},
};

// Those whose time runs out later find their command gone.
template <typename Function>
void ForEachWaiting(JolCommand number, Function answer) {
    while (VMAutomationCommand* const command =
               VMAutomation_FindCommand([&](const VMAutomationCommand& known) {
                   return known.request.command == number && known.guest.message == 0;
               })) {
        answer(command);
    }
}

}  // namespace

const VMAutomationHandlers vmAutomationWaitHandlers = kHandlers;

void VMAutomation_AwaitCapabilities(VMAutomationCommand* command) {
    if (vmAutomation.toolsHaveCapabilities) {
        return VMAutomation_SendResponse(command, JOL_OK);
    }
    if (command->guest.timeoutUs == 0) {
        Log("%s: delaying response; waiting indefinitely for tools capabilities.\n",
            "VMAutomationOnWaitForToolsReturns");
        return;
    }
    const int64_t leftUs = command->guest.startUs + command->guest.timeoutUs - NowUs();
    Poll_CallbackRTime(VMAutomationToolsTimoutCallback, VMAutomation_ToData(command->id),
                       std::max<int64_t>(leftUs, 0), false, nullptr);
}

void VMAutomation_CompleteCapabilityWaits() {
    ForEachWaiting(JOL_COMMAND_WAIT_FOR_TOOLS, [](VMAutomationCommand* command) {
        VMAutomation_SendResponse(command, JOL_OK);
    });
}

void VMAutomationCompleteUserActionWaits(JolError error) {
    ForEachWaiting(JOL_COMMAND_WAIT_FOR_USER_ACTION_IN_GUEST,
                   [&](VMAutomationCommand* command) { AnswerUserWait(command, error); });
}
