// Finds the handler of a command.
#include <poll.h>

#include <algorithm>

#include "lib/log/log.h"
#include "management/automation/automationInt.h"
#include "management/automation/guestCommands.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"

namespace {

const VMAutomationHandler* Find(int32_t command) {
    for (const VMAutomationHandlers& handlers :
         {vmAutomationPowerHandlers, vmAutomationHotPlugHandlers, vmAutomationVariableHandlers,
          vmAutomationStateHandlers, vmAutomationSessionHandlers, vmAutomationSnapshotHandlers,
          vmAutomationGuestHandlers, vmAutomationWaitHandlers, vmAutomationConsoleHandlers,
          vmAutomationToolsHandlers, vmAutomationSharedFolderHandlers, vmAutomationNicHandlers}) {
        const auto found = std::ranges::find(handlers, command, &VMAutomationHandler::command);
        if (found != handlers.end()) {
            return &*found;
        }
    }
    return nullptr;
}

// False once the client has left, also before that is noticed: nothing is received from it while
// its request is being carried out.
bool IsThere(const VMAutomationConnection& connection) {
    pollfd state = {AsyncSocket_GetFd(connection.socket), POLLRDHUP, 0};
    return connection.socket != nullptr && poll(&state, 1, 0) <= 0;
}

JolError Run(const VMAutomationHandler* handler, VMAutomationCommand* command) {
    const bool isForGuest = (command->request.common.flags & JOL_MSG_GUEST_COMMAND) != 0;
    if (handler == nullptr && !isForGuest) {
        Log("VMAutomation: Received unrecognized command.\n");
        return JOL_E_UNRECOGNIZED_COMMAND;
    }
    JolCursor body;
    const size_t fixedSize = handler == nullptr ? kJolHeaderSize : handler->fixedSize;
    const JolError error = JolMsg_ParseRequest(command->message, fixedSize, &body);
    if (error != JOL_OK) {
        return error;
    }
    if (handler == nullptr) {
        return VMAutomation_ForwardWithLogin(command);
    }
    if (handler->needs == VMAutomationNeeds::Machine && !PowerCycle_IsRunning()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    return handler->handler(command, &body);
}

}  // namespace

void VMAutomation_Dispatch(VMAutomationCommand* command) {
    const uint64_t id = command->id;
    const VMAutomationHandler* const handler = Find(command->request.command);
    const VUIClientRequest asker(
        [connection = command->connection] { return IsThere(*connection); });
    const JolError error = Run(handler, command);
    if (error == JOL_OK &&
        (handler == nullptr || handler->answer == VMAutomationAnswer::ByHandler)) {
        return;
    }
    // The handler may have answered all the same, or closed the connection.
    VMAutomationCommand* const open = VMAutomationFindCommand(id);
    if (open != nullptr && (error != JOL_OK || open->guest.message == 0)) {
        Jol_Debug("%s: Send a response. err = %ld\n", __func__, static_cast<long>(error));
        const std::vector<uint8_t> reply = std::move(open->reply);
        VMAutomation_SendResponse(open, error, reply);
    }
}
