// The table of the commands that programs in the guest can send.
#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/panic/panic.h"
#include "management/tools/rpc/guestRpc.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "management/tools/rpc/guestWork.h"
#include "management/tools/tools.h"
#include "qev/main/device/device.h"

namespace {

struct Command {
    std::string_view name;  // empty: the row is free
    GuestRpcHandler handler;
    GuestRpcBeginFn begin;  // in place of the handler
    void* data;
    bool disabled;  // by its isolation setting: the guest finds it unknown
    bool privilegedOnly;
};
Command commands[kGuestRpcRows];  // guarded by the default device lock

bool IsRestricted(const char* command, const GuestRpcAccess& access) {
    const char* const application = access.application;
    return access.privilegedOnly || ConfigDB_GetBool(false, "guest_rpc.rpci.auth") ||
           (application != nullptr &&
            ConfigDB_GetBool(false, "guest_rpc.rpci.auth.app.%s", application)) ||
           ConfigDB_GetBool(false, "guest_rpc.rpci.auth.cmd.%s", command);
}

const Command* FindCommand(std::string_view commandLine) {
    const std::string_view name = commandLine.substr(0, commandLine.find(' '));
    for (const Command& command : commands) {
        if (!name.empty() && command.name == name) {
            return command.disabled ? nullptr : &command;
        }
    }
    return nullptr;
}

}  // namespace

void GuestRpc_RegisterCommand(GuestRpcRow row, const char* isolation, const char* command,
                              GuestRpcHandler handler, void* data) {
    GuestRpc_RegisterCommandEx(row, isolation, command, handler, data, {});
}

void GuestRpc_RegisterCommandEx(GuestRpcRow row, const char* isolation, const char* command,
                                GuestRpcHandler handler, void* data, const GuestRpcAccess& access) {
    VERIFY(row >= 0 && row < kGuestRpcRows && handler != nullptr);
    const Command record = {.name = command,
                            .handler = handler,
                            .begin = nullptr,
                            .data = data,
                            .disabled = GuestIsolation_IsDisabled(isolation),
                            .privilegedOnly = IsRestricted(command, access)};
    const RecLockScope lock(Device_GetDefaultLock());
    commands[row] = record;
}

void GuestRpc_RegisterWork(GuestRpcRow row, const char* command, GuestRpcBeginFn begin,
                           void* data) {
    VERIFY(row >= 0 && row < kGuestRpcRows && begin != nullptr);
    const Command record = {.name = command,
                            .handler = nullptr,
                            .begin = begin,
                            .data = data,
                            .disabled = false,
                            .privilegedOnly = IsRestricted(command, {})};
    const RecLockScope lock(Device_GetDefaultLock());
    commands[row] = record;
}

void GuestRpc_UnregisterCommand(GuestRpcRow row) {
    VERIFY(row >= 0 && row < kGuestRpcRows);
    const RecLockScope lock(Device_GetDefaultLock());
    commands[row] = {};
}

bool GuestRpc_IsCommandRegistered(GuestRpcRow row) {
    VERIFY(row >= 0 && row < kGuestRpcRows);
    const RecLockScope lock(Device_GetDefaultLock());
    return !commands[row].name.empty();
}

void GuestRpcRunCommand(const GuestRpcChannelInfo& channel, std::string_view commandLine,
                        const GuestRpcAnsweredFn& answered) {
    const auto answer = [](const GuestRpcAnsweredFn& to, bool ok, std::string reply) {
        constexpr size_t kResultLength = 2;  // "1 "
        to(std::move(reply.insert(0, ok ? "1 " : "0 ", kResultLength)));
    };
    const Command* const command = FindCommand(commandLine);
    if (command == nullptr) {
        return answer(answered, false, "Unknown command");
    }
    if (command->privilegedOnly && !channel.isPrivileged) {
        return answer(answered, false, "Permission denied");
    }
    const std::string_view arguments =
        commandLine.substr(std::min(command->name.size() + 1, commandLine.size()));
    if (command->begin != nullptr) {
        return GuestWork_Post([=, work = command->begin(command->data, arguments)] {
            struct Result {
                std::string reply;
                bool ok = false;
            };
            const auto result = std::make_shared<Result>();
            const bool isDone = GuestWork_WithoutLocks([=] { result->ok = work(&result->reply); });
            answer(answered, isDone && result->ok, isDone ? std::move(result->reply) : "");
        });
    }
    std::string reply;
    const bool ok = command->handler(command->data, channel, arguments, &reply);
    answer(answered, ok, std::move(reply));
}
