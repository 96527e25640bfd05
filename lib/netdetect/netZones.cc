// Network zones. See netZones.h.
#include "lib/netdetect/netZones.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

namespace {

using enum NetDetectLogKind;

// Only the elements 0 to 9 are read; later ones are passed over without a message.
constexpr int kMaxZones = 10;

// Empty for an absent element, which is the normal end of the list, and for one without a name,
// which is logged. Either way NetDetect_LoadZoneDescriptions stops there.
std::optional<NetDetectZoneDescription> LoadZoneDescription(const NetDetectConfig& config,
                                                            int number) {
    const auto element = NetDetect_GetArrayElement(config, "zoneDescription", number);
    if (!element) {
        return {};
    }
    const auto read = [&](const char* key, const std::string& what) {
        const auto text = NetDetect_GetString(config, *element + "." + key);
        if (text) {
            NetDetect_Log(Zones, "Zone description # %d %s \"%s\"\n", number, what.c_str(),
                          text->c_str());
        }
        return text;
    };
    // An absent key gives an empty list, which NetworkMatchesCriteria takes as a criterion that
    // wasn't given.
    const auto readServers = [&](const char* key, const std::string& what) {
        const auto text = read(key, what);
        return text ? NetDetect_ParseServerList(*text) : NetDetectAddrList{};
    };
    // A minimum of 0, the default, is shown as 1, because NetworkMatchesCriteria raises it in the
    // same way when it compares.
    const auto requiring = [](int minimum, const char* kind) {
        return "requires " + std::to_string(std::max(minimum, 1)) + " " + kind + " server(s):";
    };
    const auto name = read("name", "is called");
    if (!name) {
        NetDetect_Log(Errors, "%s: Rule %d missing a name.\n", __func__, number);
        return {};
    }
    NetDetectZoneDescription zone = {.name = *name};
    if (const auto subnets = read("subnets", "subnet(s):")) {
        zone.subnets = NetDetect_ParseHostList(*subnets);
    }
    // Must be read before the domain, whose log line depends on it. The minimum of DNS servers
    // comes before their list for the same reason.
    zone.domainIsExact = NetDetect_GetBool(config, false, *element + ".domainNameExactMatch");
    zone.domain = read("domainName", zone.domainIsExact ? "domain name must exactly match:"
                                                        : "domain name must contain:");
    zone.dhcpServers = readServers("dhcpServers", "DHCP server(s):");
    zone.gateways = readServers("gateways", "default gateway(s):");
    zone.minDnsServers = NetDetect_GetInt(config, 0, *element + ".minDnsServersToMatch");
    zone.dnsServers = readServers("dnsServers", requiring(zone.minDnsServers, "DNS"));
    // The minimum serves the log line only and isn't kept, as the WINS criterion is never met.
    zone.winsServers = readServers(
        "winsServers",
        requiring(NetDetect_GetInt(config, 0, *element + ".minWinsServersToMatch"), "WINS"));
    return zone;
}

int CountCommon(const NetDetectAddrList& a, const NetDetectAddrList& b) {
    return static_cast<int>(
        std::ranges::count_if(a, [&](uint32_t one) { return std::ranges::count(b, one) != 0; }));
}

bool HasAddressIn(const NetDetectAdapterInfo& adapter, const NetDetectHostList& list) {
    return std::ranges::any_of(list.subnets, [&](const NetDetectSubnet& subnet) {
        return std::ranges::any_of(adapter.addresses,
                                   [&](uint32_t address) { return subnet.Contains(address); });
    });
}

// Ignores case both ways. Unless `exactly` is set, the text may be anywhere in the host's domain:
// "example.com" is found in "lab.example.com" and in "example.com.test" alike.
bool IsInDomain(const NetDetectHostInfo& host, const std::string& domain, bool exactly) {
    return exactly ? strcasecmp(host.domain.c_str(), domain.c_str()) == 0
                   : strcasestr(host.domain.c_str(), domain.c_str()) != nullptr;
}

// Subnet, DHCP and gateway are checked against this one adapter, while domain and DNS belong to
// the whole host. An adapter with the right subnet and another with the right gateway therefore
// don't make a match together.
bool NetworkMatchesCriteria(const NetDetectZoneDescription& zone, const NetDetectHostInfo& host,
                            const NetDetectAdapterInfo& adapter) {
    // Every row is worked out before the loop looks at isGiven, so each isMet must be computable
    // without its criterion. That is why the domain's row tests zone.domain before it dereferences
    // it.
    const struct {
        const char* name;
        bool isGiven;
        bool isMet;
    } criteria[] = {
        {"subnet", !zone.subnets.subnets.empty(), HasAddressIn(adapter, zone.subnets)},
        {"domain", zone.domain.has_value(),
         zone.domain && IsInDomain(host, *zone.domain, zone.domainIsExact)},
        {"DHCP", !zone.dhcpServers.empty(), CountCommon(adapter.dhcpServers, zone.dhcpServers) > 0},
        {"gateway", !zone.gateways.empty(), CountCommon(adapter.gateways, zone.gateways) > 0},
        {"DNS", !zone.dnsServers.empty(),
         CountCommon(host.dnsServers, zone.dnsServers) >= std::max(zone.minDnsServers, 1)},
        {"WINS", !zone.winsServers.empty(), false},
    };
    // Without this, a zone with no criteria would pass the loop unopposed and match each connected
    // adapter, hiding the zones behind it.
    bool anyGiven = false;
    for (const auto& [name, isGiven, isMet] : criteria) {
        if (isGiven && !isMet) {
            NetDetect_Log(Details, "%s: Didn't match %s criteria.\n", __func__, name);
            return false;
        }
        anyGiven |= isGiven;
    }
    return anyGiven;
}

}  // namespace

std::vector<NetDetectZoneDescription> NetDetect_LoadZoneDescriptions(
    const NetDetectConfig& config) {
    std::vector<NetDetectZoneDescription> zones;
    for (int number = 0; number < kMaxZones; number++) {
        auto zone = LoadZoneDescription(config, number);
        if (!zone) {
            // A gap ends the list: if element 2 is missing, element 3 isn't read.
            break;
        }
        zones.push_back(std::move(*zone));
    }
    if (zones.empty()) {
        NetDetect_Log(Zones, "No zone descriptions were defined.\n");
    } else {
        NetDetect_Log(Zones, "Descriptions for %zu zone(s) were loaded.\n", zones.size());
    }
    return zones;
}

// Zones are the outer loop, so an earlier zone wins whichever adapter matches it. The result is an
// index into `zones`.
std::optional<size_t> NetDetect_FindZone(std::span<NetDetectZoneDescription> zones,
                                         const NetDetectHostInfo& host) {
    for (size_t number = 0; number < zones.size(); number++) {
        // Done before the comparison, so that subnets found just now count already. It changes the
        // caller's zones, and those behind the match aren't tried.
        NetDetect_ResolveHostList(&zones[number].subnets, false);
        for (const NetDetectAdapterInfo& adapter : host.adapters) {
            if (!adapter.connected) {
                continue;
            }
            NetDetect_Log(Details, "%s: Checking adapter %s against zone %zu.\n", __func__,
                          adapter.name.c_str(), number);
            if (NetworkMatchesCriteria(zones[number], host, adapter)) {
                NetDetect_Log(Details, "%s: Matched zone %zu.\n", __func__, number);
                return number;
            }
        }
    }
    return {};
}
