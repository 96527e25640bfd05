// Rule sets that say which IPv4 traffic may pass, and their installation in the host's driver of
// virtual networks, where there is one. devices/net/macFilter.h applies them to a machine's frames.
//
// A set has these keys behind its prefix. The first rule that matches decides.
//
//     defaultAllow     TRUE
//     filterRule       an array, each element with:
//       allow          FALSE
//       direction      "in", "out" or "both"
//       IPproto        any
//       IPaddrs        "0.0.0.0/0": the remote hosts, as NetDetect_ParseHostList reads them
//       localPorts, remotePorts    any; "80,8000-8080"
//
// The program itself uses the rules' format only; hosts with such a driver would use the rest.
#pragma once

#include <functional>
#include <span>

#include "lib/netdetect/netZones.h"

enum class NetFilterDirection : uint32_t { In, Out, Both };

struct NetFilterPortRange {
    uint16_t first;
    uint16_t last;

    bool operator==(const NetFilterPortRange&) const = default;
};

struct NetFilterRule {
    static constexpr uint16_t kAnyProtocol = 0xFFFF;

    bool allow = false;
    NetFilterDirection direction = NetFilterDirection::Both;
    uint16_t protocol = kAnyProtocol;
    NetDetectHostList remoteHosts;
    std::vector<NetFilterPortRange> localPorts;  // none: any. Only TCP and UDP have ports.
    std::vector<NetFilterPortRange> remotePorts;
};

struct NetFilterRuleset {
    bool defaultAllow = true;
    std::vector<NetFilterRule> rules;
};

// `prefix` ends with a dot. Empty when a rule is missing or has no valid direction.
std::optional<NetFilterRuleset> NetFilter_LoadRuleset(const NetDetectConfig& config,
                                                      const std::string& prefix);
// Tries the unresolved names again. True when a rule has changed.
bool NetFilter_ResolveNames(NetFilterRuleset* set);
bool NetFilter_NeedsHostFilter(const NetFilterRuleset& set);  // whether it blocks anything

// ---- A set for each zone -----------------------------------------------------------------------

struct NetDetectZoneMappings {
    NetFilterRuleset elsewhere;
    std::vector<NetDetectZoneDescription> zones;  // the better ones first
    std::vector<NetFilterRuleset> rulesets;       // by zone
};

// Behind `prefix` are "defaultZone.filterRuleSet." and the array "zone", whose elements have a
// "descriptionName" and "filterRuleSet.". Empty on failure, which is logged.
std::optional<NetDetectZoneMappings> NetFilter_LoadRules(
    const NetDetectConfig& config, const std::string& prefix,
    std::span<const NetDetectZoneDescription> descriptions);
// The set for where the host is now. Null when its settings can't be read.
NetFilterRuleset* NetDetect_GetMappingForCurrentZone(NetDetectZoneMappings* mappings);

// ---- The host's driver -------------------------------------------------------------------------

// While it exists, it owns the driver's two sets: it begins and ends with none installed.
class NetFilterHandle {
  public:
    // Gives the driver a record, and returns 0 or an error number.
    using Driver = std::function<int(std::span<const uint32_t> record)>;

    explicit NetFilterHandle(Driver driver);
    ~NetFilterHandle();
    NetFilterHandle(const NetFilterHandle&) = delete;
    NetFilterHandle& operator=(const NetFilterHandle&) = delete;

    // The old set stays in force until the new one is, also when that fails.
    bool SetHostTrafficFilter(const NetFilterRuleset& set);
    void UnblockHost();
    bool EnableLog(bool on);

  private:
    bool Send(uint32_t command, std::vector<uint32_t> arguments) const;

    const Driver driver_;
    std::optional<uint32_t> activeId_;
    bool logging_ = false;
};

// Null, which is logged, on a host without the driver.
std::unique_ptr<NetFilterHandle> NetFilter_Open();
