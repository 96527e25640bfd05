// What the host's traffic filter and the detection of network zones are built on: their settings,
// their log, and lists of IPv4 addresses.
//
//     netZones.h        which of the described networks the host is in now
//     netDetectLinux.h  the host's own addresses, gateways and servers
//     netFilter.h       rule sets, one for each zone
//     netDropLog.h      lines about blocked frames
//
// Any thread; an object belongs to one at a time. Resolving a name may wait for the network.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/vmdb/vmdb.h"

// ---- The log -----------------------------------------------------------------------------------

// Each kind of line is off until it is switched on.
enum class NetDetectLogKind { Zones, Errors, Details, VerboseDrops };
void NetDetect_SetLogging(NetDetectLogKind kind, bool on);
bool NetDetect_IsLogging(NetDetectLogKind kind);
// Null sends the lines to the process's log, behind "ZONES: ".
void NetDetect_SetLogFunction(void (*function)(const char* line));
[[gnu::format(printf, 2, 3)]] void NetDetect_Log(NetDetectLogKind kind, const char* format, ...);

// ---- Settings ----------------------------------------------------------------------------------

// Keys have dots. They name preferences or, with a context, paths from its current one.
struct NetDetectConfig {
    std::unique_ptr<VmdbCtx> vmdb;
};
// `path` may start from the context's current path. Empty on failure, which is logged.
std::optional<NetDetectConfig> NetDetect_LoadUsingVmdb(const VmdbCtx* context,
                                                       const std::string& path);

std::optional<std::string> NetDetect_GetString(const NetDetectConfig& config,
                                               const std::string& key);
bool NetDetect_GetBool(const NetDetectConfig& config, bool defaultValue, const std::string& key);
int32_t NetDetect_GetInt(const NetDetectConfig& config, int32_t defaultValue,
                         const std::string& key);

// An element of an array has its number under "key"; among preferences it is "ARRAYn", and has
// "present" too. Returns what the element's keys begin with, without the dot.
std::optional<std::string> NetDetect_GetArrayElement(const NetDetectConfig& config,
                                                     const std::string& array, int number);
int NetDetect_CountArrayElements(const NetDetectConfig& config, const std::string& array);

// ---- Addresses ---------------------------------------------------------------------------------
//
// Addresses and masks are in the network's byte order. No list has an element twice.

using NetDetectAddrList = std::vector<uint32_t>;
void NetDetect_AddAddress(NetDetectAddrList* list, uint32_t address);
std::string NetDetect_FormatAddress(uint32_t address);

struct NetDetectSubnet {
    uint32_t network;
    uint32_t mask;

    bool Contains(uint32_t address) const { return (address & mask) == network; }
    bool operator==(const NetDetectSubnet&) const = default;
};

struct NetDetectHostList {
    struct Host {
        std::string name;  // or a dotted address
        uint32_t mask;
        NetDetectAddrList addresses;  // none while the name is unresolved
    };
    std::vector<Host> hosts;
    std::vector<NetDetectSubnet> subnets;  // of all their addresses
};

// Adds all addresses of the name. False when it has none.
bool NetDetect_ResolveName(const std::string& name, NetDetectAddrList* list);
// Looks up the unresolved names again, or all of them. True when the subnets have changed.
bool NetDetect_ResolveHostList(NetDetectHostList* list, bool all);

// The text is "NAME[/BITS], ...". Both resolve the names; the second ignores the bits.
NetDetectHostList NetDetect_ParseHostList(std::string_view text);
NetDetectAddrList NetDetect_ParseServerList(std::string_view text);

// The parts of a text between any of the separators, without white space around them.
std::vector<std::string> NetDetect_Split(std::string_view text, std::string_view separators);
