// The table of the commands that programs in the guest can send.
#include <optional>
#include <string>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/panic/panic.h"
#include "qev/main/device/device.h"
#include "qev/tools/guestRpc.h"
#include "qev/tools/guestRpcInt.h"
#include "qev/tools/tools.h"

namespace {

struct Command {
    std::string_view name;  // empty: the row is free
    GuestRpcHandler handler;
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
    const Command record = {command, handler, data, GuestIsolation_IsDisabled(isolation),
                            IsRestricted(command, access)};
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
                        std::string* answer) {
    constexpr size_t kResultLength = 2;  // "1 "
    answer->clear();
    const Command* const command = FindCommand(commandLine);
    bool ok = false;
    if (command == nullptr) {
        *answer = "Unknown command";
    } else if (command->privilegedOnly && !channel.isPrivileged) {
        *answer = "Permission denied";
    } else {
        const size_t arguments = std::min(command->name.size() + 1, commandLine.size());
        ok = command->handler(command->data, channel, commandLine.substr(arguments), answer);
    }
    answer->insert(0, ok ? "1 " : "0 ", kResultLength);
}
