// Settings, log and address lists of the zone detection. See netDetect.h.
#include "lib/netdetect/netDetect.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <strings.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

using enum NetDetectLogKind;

constexpr size_t kMaxLineSize = 500;
constexpr uint32_t kAddressBits = 32;

std::atomic<bool> logging[static_cast<int>(VerboseDrops) + 1];
std::atomic<void (*)(const char*)> logFunction;

std::string Replaced(std::string text, char from, char to) {
    std::ranges::replace(text, from, to);
    return text;
}

// Returns the elements' keys, in the order of the tree.
std::vector<std::string> ListVmdbElements(VmdbCtx* context, const std::string& array) {
    std::vector<std::string> elements;
    std::string path = Replaced(array, '.', '/') + "/#";
    for (std::string next; Vmdb_GetNextSibling(context, path, &next) == VMDB_SUCCESS; path = next) {
        elements.push_back(Replaced(next.substr(0, next.size() - next.ends_with('/')), '/', '.'));
    }
    return elements;
}

std::string FirstWord(std::string_view text) {
    const std::string trimmed = StrUtil_TrimWhitespace(text);
    return trimmed.substr(0, trimmed.find(' '));
}

uint32_t ParseMask(const std::string& text) {
    uint32_t bits = 0;
    const char* const end = text.data() + text.size();
    if (text.empty() || text.size() > 2 || std::from_chars(text.data(), end, bits).ptr != end ||
        bits > kAddressBits) {
        NetDetect_Log(Errors, "NETDETECT: Invalid netmask specified (%s), using 32.\n",
                      text.c_str());
        bits = kAddressBits;
    }
    return htonl(static_cast<uint32_t>(uint64_t{UINT32_MAX} << (kAddressBits - bits)));
}

}  // namespace

// ---- The log -----------------------------------------------------------------------------------

void NetDetect_SetLogging(NetDetectLogKind kind, bool on) { logging[static_cast<int>(kind)] = on; }
bool NetDetect_IsLogging(NetDetectLogKind kind) { return logging[static_cast<int>(kind)]; }
void NetDetect_SetLogFunction(void (*function)(const char* line)) { logFunction = function; }

void NetDetect_Log(NetDetectLogKind kind, const char* format, ...) {
    if (!NetDetect_IsLogging(kind)) {
        return;
    }
    char line[kMaxLineSize];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    if (const auto function = logFunction.load()) {
        function(line);
    } else {
        Log("ZONES: %s", line);
    }
}

// ---- Settings ----------------------------------------------------------------------------------

std::optional<NetDetectConfig> NetDetect_LoadUsingVmdb(const VmdbCtx* context,
                                                       const std::string& path) {
    NetDetectConfig config;
    if (context == nullptr) {
        NetDetect_Log(Errors, "ND: %s: invalid arguments.\n", __func__);
    } else if (Vmdb_CloneCtx(context, VMDB_CLONE_ALL, &config.vmdb) < 0) {
        NetDetect_Log(Errors, "ND: %s: failed to clone VMDB ctx.\n", __func__);
    } else if (Vmdb_SetCurrentPath(config.vmdb.get(), path) < 0) {
        NetDetect_Log(Errors, "ND: %s: failed to set input VMDB path in new context.\n", __func__);
    } else {
        return config;
    }
    return {};
}

std::optional<std::string> NetDetect_GetString(const NetDetectConfig& config,
                                               const std::string& key) {
    if (config.vmdb == nullptr) {
        return Preference_GetString(nullptr, key.c_str());
    }
    std::optional<std::string> value;
    return Vmdb_AllocGet(config.vmdb.get(), Replaced(key, '.', '/'), &value) >= 0 ? value
                                                                                  : std::nullopt;
}

bool NetDetect_GetBool(const NetDetectConfig& config, bool defaultValue, const std::string& key) {
    if (config.vmdb == nullptr) {
        return Preference_GetBool(defaultValue, key.c_str());
    }
    const std::string text = NetDetect_GetString(config, key).value_or("");
    return text.empty() ? defaultValue : text == "1" || strcasecmp(text.c_str(), "true") == 0;
}

int32_t NetDetect_GetInt(const NetDetectConfig& config, int32_t defaultValue,
                         const std::string& key) {
    if (config.vmdb == nullptr) {
        return Preference_GetInt32(defaultValue, key.c_str());
    }
    const std::optional<std::string> text = NetDetect_GetString(config, key);
    int32_t value;
    return text && StrUtil_ParseInt32(&value, *text) ? value : defaultValue;
}

std::optional<std::string> NetDetect_GetArrayElement(const NetDetectConfig& config,
                                                     const std::string& array, int number) {
    if (config.vmdb == nullptr) {
        const std::string element = array + std::to_string(number);
        return NetDetect_GetBool(config, false, element + ".present") ? std::optional(element)
                                                                      : std::nullopt;
    }
    for (const std::string& element : ListVmdbElements(config.vmdb.get(), array)) {
        if (NetDetect_GetString(config, element + ".key") == std::to_string(number)) {
            return element;
        }
    }
    return {};
}

int NetDetect_CountArrayElements(const NetDetectConfig& config, const std::string& array) {
    if (config.vmdb != nullptr) {
        return static_cast<int>(ListVmdbElements(config.vmdb.get(), array).size());
    }
    int count = 0;
    while (NetDetect_GetInt(config, -1, array + std::to_string(count) + ".key") == count) {
        count++;
    }
    return count;
}

// ---- Addresses ---------------------------------------------------------------------------------

void NetDetect_AddAddress(NetDetectAddrList* list, uint32_t address) {
    if (std::ranges::find(*list, address) == list->end()) {
        list->push_back(address);
    }
}

std::string NetDetect_FormatAddress(uint32_t address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address, text, sizeof text);
}

bool NetDetect_ResolveName(const std::string& name, NetDetectAddrList* list) {
    const addrinfo wanted = {.ai_family = AF_INET, .ai_socktype = SOCK_DGRAM};
    addrinfo* answers = nullptr;
    if (const int error = getaddrinfo(name.c_str(), nullptr, &wanted, &answers); error != 0) {
        NetDetect_Log(Errors, "NETDETECT: Failed lookup for '%s': %d\n", name.c_str(), error);
        return false;
    }
    for (const addrinfo* answer = answers; answer != nullptr; answer = answer->ai_next) {
        const uint32_t address = reinterpret_cast<sockaddr_in*>(answer->ai_addr)->sin_addr.s_addr;
        NetDetect_Log(Details, "DNS name \"%s\" resolves to %s\n", name.c_str(),
                      NetDetect_FormatAddress(address).c_str());
        NetDetect_AddAddress(list, address);
    }
    freeaddrinfo(answers);
    return true;
}

bool NetDetect_ResolveHostList(NetDetectHostList* list, bool all) {
    std::vector<NetDetectSubnet> subnets;
    for (NetDetectHostList::Host& host : list->hosts) {
        if (all || host.addresses.empty()) {
            host.addresses.clear();
            NetDetect_ResolveName(host.name, &host.addresses);
        }
        for (const uint32_t address : host.addresses) {
            const NetDetectSubnet subnet = {address & host.mask, host.mask};
            if (std::ranges::find(subnets, subnet) == subnets.end()) {
                subnets.push_back(subnet);
            }
        }
    }
    return std::exchange(list->subnets, subnets) != subnets;
}

NetDetectHostList NetDetect_ParseHostList(std::string_view text) {
    NetDetectHostList list;
    for (const std::string& entry : NetDetect_Split(text, ",")) {
        const size_t slash = entry.find('/');
        const std::string name = FirstWord(entry.substr(0, slash));
        if (name.empty()) {
            NetDetect_Log(Errors, "NETDETECT: Was given an empty hostname, skipping.\n");
            continue;
        }
        list.hosts.push_back({name, slash == entry.npos
                                        ? UINT32_MAX
                                        : ParseMask(FirstWord(entry.substr(slash + 1)))});
    }
    if (list.hosts.empty()) {
        NetDetect_Log(Errors, "NETDETECT: Failed to parse config string.\n");
    }
    NetDetect_ResolveHostList(&list, true);
    return list;
}

NetDetectAddrList NetDetect_ParseServerList(std::string_view text) {
    NetDetectAddrList servers;
    for (const NetDetectHostList::Host& host : NetDetect_ParseHostList(text).hosts) {
        for (const uint32_t address : host.addresses) {
            NetDetect_AddAddress(&servers, address);
        }
    }
    return servers;
}

std::vector<std::string> NetDetect_Split(std::string_view text, std::string_view separators) {
    std::vector<std::string> parts;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find_first_of(separators, start), text.size());
        parts.push_back(StrUtil_TrimWhitespace(text.substr(start, end - start)));
        start = end + 1;
    }
    return parts;
}
