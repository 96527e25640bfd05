// What overhead accounting and memory scheduling ask of the layers above: guest memory, the guest's
// tools and the management clients. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct ZoradClass;

uint32_t MainMem_GetSizeMB();  // of the guest's memory. Any thread.

// The memory that a guest system needs at least, in a machine of `memoryMB`; empty for a system
// that isn't known. `name` is that of the setting "guestOS".
std::optional<uint32_t> GuestOS_LookupMinMemory(const std::string& name, uint32_t memoryMB);

// Commands of the guest's tools, each in a slot of its own. `isolation` names the setting that
// forbids the command.
using GuestRpcHandler = bool (*)(void* data, std::string_view arguments, std::string* reply);
void GuestRpc_RegisterCommand(int slot, const char* isolation, const char* command,
                              GuestRpcHandler handler, void* data);
void GuestRpc_UnregisterCommand(int slot);
inline constexpr int kGuestRpcMemSched = 46;
inline constexpr int kGuestRpcGetCreds = 48;
// Queues a copy of the message for the program of the guest's tools that listens on the channel.
// Null when it couldn't be queued.
void* GuestRpc_SendTCLOMsg(const char* channel, std::string_view message, uint64_t timeoutUs);

// Publishes the fields of the OverheadMem module. Any thread.
struct OverheadMemFields {
    struct Pages {
        uint32_t paged;
        uint32_t nonpaged;  // and anonymous
        uint32_t excluded;
    };
    Pages atPowerOn;
    Pages current;
    uint32_t value;
    std::vector<std::pair<std::string, std::string>> configEntries;  // devices' settings
};
bool OverheadMem_Put(const OverheadMemFields& fields);

void CrashDetector_Put(bool crashed);  // publishes the crashed flag. Any thread.

// The management interfaces of the two modules' devices; null: none.
const ZoradClass* OverheadMem_GetZoradClass();
const ZoradClass* CrashDetector_GetZoradClass();
