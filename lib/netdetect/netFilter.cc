// Rule sets of the traffic filter. See netFilter.h.
#include "lib/netdetect/netFilter.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <strings.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"

namespace {

using enum NetDetectLogKind;

// ---- Settings ----------------------------------------------------------------------------------

uint16_t ParsePort(const std::string& text) {
    // Stays 0 when the text has no leading digits or its number is above 65535, because from_chars
    // leaves the value alone then: "70000" is logged and gives 0.
    uint16_t port = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), port).ec != std::errc{}) {
        Log("Couldn't figure out port for service \"%s\"\n", text.c_str());
    }
    return port;
}

// Turns "80,8000-8080" into {80, 80} and {8000, 8080}: a lone number is a range that begins and
// ends with itself. Empty text gives no ranges, which PortEntries takes as any port.
std::vector<NetFilterPortRange> ParsePorts(const std::string& text) {
    std::vector<NetFilterPortRange> ranges;
    if (!text.empty()) {
        for (const std::string& item : NetDetect_Split(text, ",")) {
            const std::vector<std::string> ends = NetDetect_Split(item, "-");
            const uint16_t first = ParsePort(ends.front());
            ranges.push_back({first, ends.size() == 1 ? first : ParsePort(ends[1])});
        }
    }
    return ranges;
}

std::optional<NetFilterRule> LoadRule(const NetDetectConfig& config, const std::string& element) {
    // The index of the word found here is cast to NetFilterDirection, so the order must stay that
    // of In, Out, Both.
    static constexpr const char* kDirections[] = {"in", "out", "both"};
    const auto read = [&](const char* key, const char* defaultValue) {
        return NetDetect_GetString(config, element + "." + key).value_or(defaultValue);
    };
    // The default "" isn't in the list, so a missing direction is refused like a misspelt one. The
    // comparison minds case: "In" is refused too.
    const auto direction = std::ranges::find(kDirections, read("direction", ""));
    if (direction == std::end(kDirections)) {
        NetDetect_Log(Errors, "The rule '%s' has no valid direction.\n", element.c_str());
        return {};
    }
    return NetFilterRule{.allow = NetDetect_GetBool(config, false, element + ".allow"),
                         .direction = static_cast<NetFilterDirection>(direction - kDirections),
                         .protocol = static_cast<uint16_t>(NetDetect_GetInt(
                             config, NetFilterRule::kAnyProtocol, element + ".IPproto")),
                         .remoteHosts = NetDetect_ParseHostList(read("IPaddrs", "0.0.0.0/0")),
                         .localPorts = ParsePorts(read("localPorts", "")),
                         .remotePorts = ParsePorts(read("remotePorts", ""))};
}

// ---- The driver's records ----------------------------------------------------------------------
//
// Each is 32-bit words: the command, the version, its length in bytes, and the arguments.

constexpr char kDriverPath[] = "/dev/vmnet0";
constexpr unsigned long kDriverRequest = 0x400C99E1;
constexpr uint32_t kVersion = 1;

// Send relies on the order of the arguments: it logs the first one, and takes the third one of
// CHANGE_SET for the state.
enum Command : uint32_t {
    CREATE_SET = 0x1000,  // id, default action
    DELETE_SET = 0x1001,  // id
    ADD_RULE = 0x1002,    // see RuleArguments
    CHANGE_SET = 0x1004,  // id, default action, state
    SET_LOG = 0x1005,     // level
};
// The later values count up from the first, so DROP is 0x2001 and ALLOW 0x2002. A new name in
// between would change the numbers that the driver gets.
enum Action : uint32_t { KEEP_ACTION = 0x2000, DROP, ALLOW };
enum State : uint32_t { ENABLED = 0x4001, DISABLED };
constexpr uint32_t kFirstDirection = 0x3001;  // in the order of NetFilterDirection
constexpr uint32_t kLogEverything = 3;
// Wider than the 16 bits of a port, so it can't be mistaken for a real one.
constexpr uint32_t kAnyPort = UINT32_MAX;
// Two, so that a new set can be filled under one id while the set under the other is still in
// force.
constexpr uint32_t kSetIds[] = {1, 2};

// The result has at least one entry, so the product of both sides in RuleArguments is never 0.
// Port lists count for TCP and UDP only; with another protocol, or any, the rule gets the
// wildcard. So does a list with the range 0-65535, as its other ranges add nothing to that.
std::vector<std::array<uint32_t, 2>> PortEntries(const NetFilterRule& rule,
                                                 const std::vector<NetFilterPortRange>& ranges) {
    if ((rule.protocol != IPPROTO_TCP && rule.protocol != IPPROTO_UDP) || ranges.empty() ||
        std::ranges::count(ranges, NetFilterPortRange{0, UINT16_MAX}) != 0) {
        return {{kAnyPort, kAnyPort}};
    }
    std::vector<std::array<uint32_t, 2>> entries;
    for (const NetFilterPortRange& range : ranges) {
        entries.push_back({range.first, range.last});
    }
    return entries;
}

// Six fixed words, then two for each subnet and four for each pair of port ranges. A TCP rule with
// one subnet, the local ports "80,8000-8080" and no remote ports has 1 subnet and 2 * 1 pairs,
// which makes 6 + 2 + 8 = 16 words.
std::vector<uint32_t> RuleArguments(uint32_t id, const NetFilterRule& rule) {
    const auto localPorts = PortEntries(rule, rule.localPorts);
    const auto remotePorts = PortEntries(rule, rule.remotePorts);
    std::vector<uint32_t> words = {id,
                                   rule.allow ? ALLOW : DROP,
                                   kFirstDirection + static_cast<uint32_t>(rule.direction),
                                   static_cast<uint32_t>(rule.remoteHosts.subnets.size()),
                                   rule.protocol,
                                   static_cast<uint32_t>(localPorts.size() * remotePorts.size())};
    for (const NetDetectSubnet& subnet : rule.remoteHosts.subnets) {
        words.insert(words.end(), {subnet.network, subnet.mask});
    }
    // Each local range is paired with each remote one, which is why the count above is a product.
    // The words must follow in the order of the two counts: subnets first, then ports.
    for (const auto& local : localPorts) {
        for (const auto& remote : remotePorts) {
            words.insert(words.end(), {local[0], local[1], remote[0], remote[1]});
        }
    }
    return words;
}

}  // namespace

std::optional<NetFilterRuleset> NetFilter_LoadRuleset(const NetDetectConfig& config,
                                                      const std::string& prefix) {
    NetFilterRuleset set = {NetDetect_GetBool(config, true, prefix + "defaultAllow")};
    const std::string array = prefix + "filterRule";
    for (int i = 0, count = NetDetect_CountArrayElements(config, array); i < count; i++) {
        const auto element = NetDetect_GetArrayElement(config, array, i);
        auto rule = element ? LoadRule(config, *element) : std::nullopt;
        // One bad rule rejects the whole set. As the first match decides, a set that merely left
        // the rule out could pass or block other traffic than the settings say.
        if (!rule) {
            return {};
        }
        set.rules.push_back(std::move(*rule));
    }
    return set;
}

// The driver holds the subnets as they were when RuleArguments wrote them out, so a change found
// here reaches it only with another SetHostTrafficFilter.
bool NetFilter_ResolveNames(NetFilterRuleset* set) {
    bool changed = false;
    for (NetFilterRule& rule : set->rules) {
        // Unlike ||, this operator doesn't stop at the first change, so the names of the later
        // rules are tried as well.
        changed |= NetDetect_ResolveHostList(&rule.remoteHosts, false);
    }
    return changed;
}

// Errs on the side of yes: a blocking rule counts even if an earlier rule allows all that it
// covers. One without subnets doesn't count, since it matches nothing, so the answer may change
// once NetFilter_ResolveNames has found its hosts.
bool NetFilter_NeedsHostFilter(const NetFilterRuleset& set) {
    return !set.defaultAllow || std::ranges::any_of(set.rules, [](const NetFilterRule& rule) {
        return !rule.allow && !rule.remoteHosts.subnets.empty();
    });
}

// ---- A set for each zone -----------------------------------------------------------------------

std::optional<NetDetectZoneMappings> NetFilter_LoadRules(
    const NetDetectConfig& config, const std::string& prefix,
    std::span<const NetDetectZoneDescription> descriptions) {
    auto elsewhere = NetFilter_LoadRuleset(config, prefix + "defaultZone.filterRuleSet.");
    if (!elsewhere) {
        NetDetect_Log(Errors, "%s: Failed to load default rules set.\n", __func__);
        return {};
    }
    NetDetectZoneMappings mappings = {std::move(*elsewhere)};
    // Ends at the first number without an element, so the zones must be numbered from 0 without a
    // gap. NetFilter_LoadRuleset differs: it takes the count first, and fails on an element that
    // it can't get.
    for (int i = 0; const auto element = NetDetect_GetArrayElement(config, prefix + "zone", i);
         i++) {
        const auto name = NetDetect_GetString(config, *element + ".descriptionName");
        if (!name) {
            NetDetect_Log(Errors, "%s: Rule %d lacked a zone description.\n", __func__, i);
            return {};
        }
        // Names compare without case, and the first of several descriptions with the same name is
        // taken.
        const auto zone = std::ranges::find_if(descriptions, [&](const auto& description) {
            return strcasecmp(description.name.c_str(), name->c_str()) == 0;
        });
        if (zone == descriptions.end()) {
            NetDetect_Log(Errors, "%s: Failed to locate zone description named '%s'.\n", __func__,
                          name->c_str());
            return {};
        }
        auto set = NetFilter_LoadRuleset(config, *element + ".filterRuleSet.");
        if (!set) {
            NetDetect_Log(Errors, "%s: Failed to load rule set %d.\n", __func__, i);
            return {};
        }
        NetDetect_Log(Zones, "Policy set # %d has been defined for a zone called \"%s\"\n", i,
                      name->c_str());
        // Both lists must grow together, because the index that NetDetect_FindZone returns for a
        // zone also selects its rule set. The zone is a copy, so names resolved later don't touch
        // the caller's descriptions.
        mappings.zones.push_back(*zone);
        mappings.rulesets.push_back(std::move(*set));
    }
    NetDetect_Log(
        Zones, "In addition to the default policy, policies for %zu zone(s) have been defined.\n",
        mappings.zones.size());
    return mappings;
}

// The result points into `mappings` and is good only while that lives and its lists don't change.
// Without zones the host isn't examined, so that case can't fail. With them, NetDetect_FindZone
// may update the subnets of the zones in place.
NetFilterRuleset* NetDetect_GetMappingForCurrentZone(NetDetectZoneMappings* mappings) {
    if (mappings->zones.empty()) {
        return &mappings->elsewhere;
    }
    const std::optional<NetDetectHostInfo> host = NetDetectLinuxInit();
    if (!host) {
        NetDetect_Log(Errors, "%s: Failed to initialize.\n", __func__);
        return nullptr;
    }
    const std::optional<size_t> zone = NetDetect_FindZone(mappings->zones, *host);
    return zone ? &mappings->rulesets[*zone] : &mappings->elsewhere;
}

// ---- The host's driver -------------------------------------------------------------------------

NetFilterHandle::NetFilterHandle(Driver driver) : driver_(std::move(driver)) { UnblockHost(); }

// EnableLog sends something only if logging is on. Failures of either step get no further than the
// log.
NetFilterHandle::~NetFilterHandle() {
    EnableLog(false);
    UnblockHost();
}

// Puts the three header words before the arguments and hands the record to the driver. `arguments`
// must not be empty, as the error message reads the first, and CHANGE_SET needs all three.
bool NetFilterHandle::Send(uint32_t command, std::vector<uint32_t> arguments) const {
    const bool removes =
        command == DELETE_SET || (command == CHANGE_SET && arguments[2] == DISABLED);
    std::vector<uint32_t> record = {command, kVersion, 0};
    record.insert(record.end(), arguments.begin(), arguments.end());
    // Known only once the arguments are in. It includes the header: DELETE_SET with its id is 4
    // words, so 16 bytes.
    record[2] = static_cast<uint32_t>(record.size() * sizeof(uint32_t));
    int error;
    do {
        error = driver_(record);
    } while (error == EINTR);
    // ESRCH counts as success when a set is to be disabled or deleted, since UnblockHost names
    // both ids whether or not they are in use. For other commands it is an error.
    if (error != 0 && !(removes && error == ESRCH)) {
        NetDetect_Log(Errors, "NetFilter: command %#x for %u failed: %d.\n", command, arguments[0],
                      error);
        return false;
    }
    return true;
}

bool NetFilterHandle::SetHostTrafficFilter(const NetFilterRuleset& set) {
    if (!NetFilter_NeedsHostFilter(set)) {
        UnblockHost();
        return true;
    }
    // An empty activeId_ equals neither id, so the first set gets 1, the next one 2, and then 1
    // again.
    const uint32_t id = activeId_ == kSetIds[0] ? kSetIds[1] : kSetIds[0];
    if (!Send(CREATE_SET, {id, set.defaultAllow ? ALLOW : DROP})) {
        return false;
    }
    // A rule whose names haven't resolved matches nothing.
    const auto add = [&](const NetFilterRule& rule) {
        return rule.remoteHosts.subnets.empty() || Send(ADD_RULE, RuleArguments(id, rule));
    };
    // The set is enabled only after its last rule is in, so traffic never meets a half-filled one.
    // all_of stops at the first rule that fails; then the new set is deleted, and activeId_ still
    // names the old one.
    if (!std::ranges::all_of(set.rules, add) || !Send(CHANGE_SET, {id, KEEP_ACTION, ENABLED})) {
        Send(DELETE_SET, {id});
        return false;
    }
    // The old set goes last, so that there is no moment without a filter. If its deletion fails,
    // that is logged but the call still succeeds, because the new set is in force.
    if (const auto old = std::exchange(activeId_, id)) {
        Send(DELETE_SET, {*old});
    }
    return true;
}

// Goes through both ids and not just activeId_, so the constructor can also clear sets that were
// there before this object. Both are disabled before either is deleted.
void NetFilterHandle::UnblockHost() {
    for (const uint32_t id : kSetIds) {
        Send(CHANGE_SET, {id, KEEP_ACTION, DISABLED});
    }
    for (const uint32_t id : kSetIds) {
        Send(DELETE_SET, {id});
    }
    NetDetect_Log(Zones, "NetFilter_UnblockHost: removed host filter.\n");
}

// Tells whether logging is now as asked, not whether something was sent. After a failure logging_
// keeps its old value, so the same call tries again.
bool NetFilterHandle::EnableLog(bool on) {
    if (on != logging_ && Send(SET_LOG, {on ? kLogEverything : 0})) {
        logging_ = on;
    }
    return on == logging_;
}

std::unique_ptr<NetFilterHandle> NetFilter_Open() {
    const auto device = std::make_shared<Descriptor>(open(kDriverPath, O_RDWR | O_CLOEXEC));
    if (!*device) {
        NetDetect_Log(Errors, "Failed to open packet filter: %d\n", errno);
        return nullptr;
    }
    // std::function needs a callable that can be copied, hence the shared pointer: the device
    // stays open as long as a copy of this lambda exists.
    return std::make_unique<NetFilterHandle>([device](std::span<const uint32_t> record) {
        return ioctl(device->Get(), kDriverRequest, record.data()) < 0 ? errno : 0;
    });
}
