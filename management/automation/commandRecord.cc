// The requests that are being worked on, and their answers.
#include <algorithm>
#include <list>
#include <utility>

#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/vmdb/vmdb.h"
#include "management/automation/automationInt.h"
#include "qev/calls/vmdb.h"
#include "qev/main/appState.h"

namespace {

// Counted for each connection, so the 257th request under way is turned down. Commands from
// VMAutomation_NewZoradCommand have no connection and share one count.
constexpr size_t kMaxCommandsPerClient = 256;

using CommandPtr = std::unique_ptr<VMAutomationCommand>;
// Owns each command from VMAutomationNewCommand until Take removes it, which happens when it is
// answered or its connection closes. Pointers handed out by the functions below are good only
// until then; code that must outlast an answer keeps the id and looks it up again.
std::list<CommandPtr> commands;  // newest first
// Raised before use, so ids start at 1 and none is used twice.
uint64_t commandsMade = 0;

// Marks the request in "qev/jol/cmds", where its client waits for it. False when it isn't there.
bool VMAutomationNotifyCompletionWithVmdb(uint64_t cookie) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    const std::string id = Str_AsprintfOrPanic("%lu", static_cast<unsigned long>(cookie));
    std::string element = "qev/jol/cmds/##";
    // Each round starts from the element found last, which is written back into the same string.
    // Without a context the loop is skipped and the result is false.
    while (context != nullptr &&
           Vmdb_GetNextSibling(context.get(), element, &element) == VMDB_SUCCESS) {
        // The name may come with or without a slash at its end; both "a/#1" and "a/#1/" lead to
        // "a/#1/id".
        const std::string path = element.ends_with('/') ? element : element + "/";
        if (Vmdb_TestEqual(context.get(), path + "id", id) == VMDB_SUCCESS) {
            // The element is unset only if "done" could be set. When either step fails the result
            // is false, and the answer doesn't claim to be in the database.
            return Vmdb_SetBool(context.get(), path + "done", true) >= 0 &&
                   Vmdb_LocalArrayUnset(context.get(), element, VmdbCommands::All) >= 0;
        }
    }
    return false;
}

void Send(const VMAutomationConnectionPtr& connection, const JolRequestHeader& request,
          JolError error, uint32_t additionalError, std::span<const uint8_t> body, uint32_t flags) {
    std::vector<uint8_t> message = JolMsg_NewResponse(&request, error, additionalError, body);
    // An empty message means that the answer couldn't be built. The client still waits for its
    // cookie, so it gets an error without a body.
    if (message.empty()) {
        message = JolMsg_NewResponse(&request, JOL_E_OUT_OF_MEMORY, 0, {});
    }
    if ((request.flags & JOL_REQUEST_NOTIFY_VMDB) != 0 &&
        VMAutomationNotifyCompletionWithVmdb(request.cookie)) {
        flags |= JOL_RESPONSE_IN_VMDB;
    }
    // Written into the finished message because the last flag is known only after the database has
    // been tried.
    memcpy(message.data() + offsetof(JolResponseHeader, flags), &flags, sizeof flags);
    VMAutomation_Send(connection, std::move(message));
}

// The command must be in the list, as the result of the search is used unchecked. The caller
// becomes the owner, and the command lives as long as what is returned.
CommandPtr Take(const VMAutomationCommand* command) {
    const auto found = std::ranges::find(commands, command, &CommandPtr::get);
    CommandPtr taken = std::move(*found);
    commands.erase(found);
    return taken;
}

// Lets a caller answer commands while it goes through them. Each answer erases an entry and may
// close a connection, which can erase more, so walking the list itself could step onto an erased
// entry. The order is newest first.
std::vector<uint64_t> ListIds() {
    std::vector<uint64_t> ids;
    for (const CommandPtr& command : commands) {
        ids.push_back(command->id);
    }
    return ids;
}

// How a command ends that can't be completed any more.
JolError ErrorAtEnd(const VMAutomationCommand& command, VMAutomationEnd end, uint32_t* flags) {
    switch (command.request.command) {
        // The machine isn't running at any of these ends, so the client has what it asked for.
        case JOL_COMMAND_VM_POWEROFF:
            return JOL_OK;
        case JOL_COMMAND_VM_SUSPEND:  // which another power-off may have overtaken
            return end == VMAutomationEnd::PowerOff &&
                           AppState_Get(AppStateVariable::Checkpoint) != APPSTATE_SUSPENDED
                       ? JOL_E_VM_NOT_RUNNING
                       : JOL_OK;
        case JOL_COMMAND_HOT_PLUG_COMMIT_BATCH:
        case JOL_COMMAND_SUSPEND_AND_RESUME:
            // Success here means that somebody else carries on, and the flag tells the client so.
            // At any other end both commands fail.
            if (end == VMAutomationEnd::HandedOver) {
                *flags |= JOL_RESPONSE_HANDED_OVER;
                return JOL_OK;
            }
            return JOL_E_VM_NOT_RUNNING;
        // A guest program under way at a power-off gives the error about the tools; the same
        // program when the machine is handed over gives the one about the machine.
        default:
            // What the guest was doing has ended with its tools.
            return end == VMAutomationEnd::PowerOff &&
                           (command.guest.programRuns || command.guest.message != 0)
                       ? JOL_E_TOOLS_NOT_RUNNING
                       : JOL_E_VM_NOT_RUNNING;
    }
}

}  // namespace

// Gives null when the client has too many requests under way. Nothing is recorded then and the
// message is gone, so the caller has to answer from its own copy of the header, as
// VMAutomation_Refuse allows.
VMAutomationCommand* VMAutomationNewCommand(const VMAutomationConnectionPtr& connection,
                                            std::vector<uint8_t> message, Descriptor passedFd) {
    if (std::ranges::count(commands, connection, [](const CommandPtr& command) {
            return command->connection;
        }) >= static_cast<ptrdiff_t>(kMaxCommandsPerClient)) {
        return nullptr;
    }
    auto command = std::make_unique<VMAutomationCommand>();
    command->id = ++commandsMade;
    command->connection = connection;
    (void)JolMsg_CheckRequest(message, &command->request);  // which has been done
    // Moved only after the header has been read from it.
    command->message = std::move(message);
    command->passedFd = std::move(passedFd);
    return commands.emplace_front(std::move(command)).get();
}

VMAutomationCommand* VMAutomation_NewZoradCommand(const ZoradRequest& request,
                                                  std::vector<uint8_t> message) {
    VMAutomationCommand* const command =
        VMAutomationNewCommand(nullptr, std::move(message), Descriptor());
    if (command != nullptr) {
        // Its presence is what makes VMAutomation_SendResponse answer by way of
        // VMAutomation_AnswerZorad, as there is no connection to send to.
        command->zoradRequest = request;
    }
    return command;
}

VMAutomationCommand* VMAutomation_FindCommand(
    const std::function<bool(const VMAutomationCommand&)>& isIt) {
    const auto found =
        std::ranges::find_if(commands, [&](const CommandPtr& command) { return isIt(*command); });
    return found == commands.end() ? nullptr : found->get();
}

void VMAutomation_DiscardPrograms(JolError error, bool ofUser) {
    // Searches from the start each time, since an answer may remove other commands too. It ends
    // because every round takes one matching command out of the list.
    while (VMAutomationCommand* const command =
               VMAutomation_FindCommand([&](const VMAutomationCommand& known) {
                   return known.guest.programRuns &&
                          ((known.request.flags & JOL_REQUEST_NEEDS_USER) != 0) == ofUser;
               })) {
        VMAutomation_SendResponse(command, error);
    }
}

VMAutomationCommand* VMAutomationFindCommand(uint64_t id) {
    const auto found =
        std::ranges::find(commands, id, [](const CommandPtr& command) { return command->id; });
    return found == commands.end() ? nullptr : found->get();
}

VMAutomationCommand* VMAutomation_FindCommandByProgress(JolCommand number, const void* handle) {
    const auto found = std::ranges::find_if(commands, [=](const CommandPtr& command) {
        return command->request.command == number && command->progressHandle == handle;
    });
    return found == commands.end() ? nullptr : found->get();
}

// Ends the command: the pointer is dead when this returns. For a Zorad request the response flags
// are not passed on.
void VMAutomation_SendResponse(VMAutomationCommand* command, JolError error,
                               std::span<const uint8_t> body, uint32_t responseFlags) {
    const CommandPtr answered = Take(command);  // sending may close the connection
    if (answered->zoradRequest) {
        return VMAutomation_AnswerZorad(*answered, error, body);
    }
    Send(answered->connection, answered->request, error, answered->additionalError, body,
         responseFlags);
}

// Answers a request that has no command in the list. A client that waits in the database is told
// there as well.
void VMAutomation_Refuse(const VMAutomationConnectionPtr& connection,
                         const JolRequestHeader& request, JolError error) {
    Send(connection, request, error, 0, {}, 0);
}

void VMAutomationDiscardActiveCommands(const VMAutomationConnectionPtr& connection,
                                       VMAutomationEnd end) {
    for (const uint64_t id : ListIds()) {
        VMAutomationCommand* const command = VMAutomationFindCommand(id);
        // An earlier answer in this loop may have removed the command already. A null connection
        // stands for all of them.
        if (command == nullptr || (connection != nullptr && command->connection != connection)) {
            continue;
        }
        // Nobody is left to read an answer, so the command is just destroyed.
        if (end == VMAutomationEnd::Closed) {
            Take(command);
            continue;
        }
        uint32_t flags = 0;
        const JolError error = ErrorAtEnd(*command, end, &flags);
        Jol_Debug("%s: Discard command. opCode = %d.\n", __func__, command->request.command);
        VMAutomation_SendResponse(command, error, {}, flags);
    }
}

void VMAutomationReportPowerStateChange(JolCommand number, bool softOnly, JolError error) {
    Jol_Debug("%s: Reporting power state change (opcode=%d, err=%ld).\n", __func__, number,
              static_cast<long>(error));
    for (const uint64_t id : ListIds()) {
        VMAutomationCommand* const command = VMAutomationFindCommand(id);
        // With softOnly a hard reset stays in the list while a soft one is answered. Without it
        // both are, and each answer carries the soft flag by its own command.
        if (command != nullptr && command->request.command == number &&
            (command->soft || !softOnly)) {
            VMAutomation_SendResponse(command, error, {},
                                      command->soft ? uint32_t{JOL_RESPONSE_SOFT_POWER_OP} : 0);
        }
    }
}
