// The traffic filter of the adapters. See macFilter.h.
#include "devices/net/macFilter.h"

#include <netinet/in.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "devices/net/adapterParts.h"
#include "devices/net/netPkt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/netdetect/netDropLog.h"

namespace {

// Frames are judged against a per-adapter list of rules, on their way out and in. A new list can
// come from any thread: it waits in an atomic slot until the adapter's next frame, whose thread
// takes it over under the adapter's lock, so judging a frame needs no further lock. The first rule
// that matches decides, and the list's default applies if none does. While the filter is off, or
// an adapter has no list, its frames pass.
std::atomic<bool> macFilterEnabled = false;

struct AdapterFilter {
    std::atomic<NetFilterRuleset*> pending;     // owned; on its way from another thread
    std::unique_ptr<NetFilterRuleset> current;  // under the adapter's lock
};
// Indexed by the adapter's number. Both pointers start as null, which means no rules.
AdapterFilter filters[kMACAdapters];

// What rules look at.
struct Flow {
    NetFilterDirection direction;
    uint8_t protocol;
    // In network byte order, as copied from the header, whereas the ports are converted to the
    // host's.
    uint32_t remoteAddress;
    // When false, the ports stay 0 and Matches ignores them.
    bool hasPorts;
    uint16_t localPort;
    uint16_t remotePort;
};

// An empty list means any port. Ranges include both ends, so 80 to 80 is port 80 alone.
bool IsAmong(uint16_t port, const std::vector<NetFilterPortRange>& ranges) {
    return ranges.empty() || std::ranges::any_of(ranges, [port](const NetFilterPortRange& range) {
               return port >= range.first && port <= range.last;
           });
}

// All conditions must hold. Unlike an empty port list, an empty list of subnets matches nothing.
// Port limits don't count for protocols without ports: a rule for any protocol and local port 22
// also matches a ping.
bool Matches(const NetFilterRule& rule, const Flow& flow) {
    return (rule.protocol == NetFilterRule::kAnyProtocol || rule.protocol == flow.protocol) &&
           (rule.direction == NetFilterDirection::Both || rule.direction == flow.direction) &&
           std::ranges::any_of(rule.remoteHosts.subnets,
                               [&](const auto& net) { return net.Contains(flow.remoteAddress); }) &&
           (!flow.hasPorts || (IsAmong(flow.localPort, rule.localPorts) &&
                               IsAmong(flow.remotePort, rule.remotePorts)));
}

bool HasRoomFor(const char* header, size_t end, size_t frameSize) {
    if (frameSize < end) {
        ADAPTER_ONCE(Log("Packet too short (%zu bytes) for %s header\n", frameSize, header));
    }
    return frameSize >= end;
}

bool IsAllowed(const NetFilterRuleset& set, std::span<const uint8_t> frame,
               NetFilterDirection direction) {
    if (!HasRoomFor("Ethernet", kEthHeaderSize, frame.size())) {
        return false;
    }
    // Rules describe IPv4 only, so ARP, for example, passes whatever they say.
    const std::optional<NetPktPayload> payload = NetPkt_FindPayload(frame);
    if (!payload || payload->type != ETH_TYPE_IPV4 ||
        !HasRoomFor("IPV4", payload->offset + kIPv4HeaderSize, frame.size())) {
        return true;
    }
    const uint8_t* const ip = &frame[payload->offset];
    // Later fragments have no TCP or UDP header to take ports from, and are dropped before any
    // rule is tried. The first has position 0 and is judged normally.
    if ((LoadBigEndian<uint16_t>(ip + kIPv4FragmentOffset) & kIPv4FragmentPosition) != 0) {
        return false;
    }
    const bool sent = direction == NetFilterDirection::Out;
    Flow flow = {.direction = direction, .protocol = ip[kIPv4ProtocolOffset]};
    memcpy(&flow.remoteAddress, ip + (sent ? kIPv4DestinationOffset : kIPv4SourceOffset),
           sizeof flow.remoteAddress);
    const bool tcp = flow.protocol == IPPROTO_TCP;
    flow.hasPorts = tcp || flow.protocol == IPPROTO_UDP;
    if (flow.hasPorts) {
        // IPv4 options make the header's length vary. Without options or a VLAN tag the ports
        // start at 14 + 20 = 34, and a UDP frame needs 42 bytes.
        const size_t start = payload->offset + IPv4_HeaderLength(ip);
        if (!HasRoomFor(tcp ? "TCP" : "UDP", start + (tcp ? kTCPHeaderSize : kUDPHeaderSize),
                        frame.size())) {
            return false;
        }
        const auto source = LoadBigEndian<uint16_t>(&frame[start]);
        const auto destination = LoadBigEndian<uint16_t>(&frame[start + sizeof source]);
        // Makes both directions of a connection look alike: a request from port 50000 to 443 and
        // its answer both have local port 50000 and remote port 443.
        flow.localPort = sent ? source : destination;
        flow.remotePort = sent ? destination : source;
    }
    const auto rule =
        std::ranges::find_if(set.rules, [&](auto& one) { return Matches(one, flow); });
    return rule != set.rules.end() ? rule->allow : set.defaultAllow;
}

[[gnu::hot]] bool Passes(int adapter, std::span<const uint8_t> frame,
                         NetFilterDirection direction) {
    if (!macFilterEnabled.load(std::memory_order_relaxed)) {
        return true;
    }
    AdapterFilter& filter = filters[adapter];
    // The plain load spares most frames the costlier exchange. The exchange then takes ownership
    // of the newest list, and the old one is freed.
    if (filter.pending != nullptr) {
        filter.current.reset(filter.pending.exchange(nullptr));
    }
    if (filter.current == nullptr || IsAllowed(*filter.current, frame, direction)) {
        return true;
    }
    // The drop log gets the type and what follows the header, so a frame without any payload isn't
    // reported.
    if (frame.size() > kEthHeaderSize) {
        NetDetect_LogDrop(LoadBigEndian<uint16_t>(&frame[kEthTypeOffset]),
                          frame.subspan(kEthHeaderSize));
    }
    return false;
}

// Frees the lists in use and those never picked up. The switch for the whole filter keeps its
// state.
void MACFilter_PowerOff(Device*) {
    for (AdapterFilter& filter : filters) {
        delete filter.pending.exchange(nullptr);
        filter.current.reset();
    }
}

}  // namespace

// Lists set while the filter is off stay pending until it is on and a frame comes.
void MACFilter_SetEnabled(bool enabled) { macFilterEnabled = enabled; }

// Stores a copy, so the caller keeps its own. A list that no frame has picked up yet is replaced
// and freed here. The index must be below kMACAdapters; it isn't checked.
void MACFilter_SetRules(int adapter, const NetFilterRuleset& set) {
    delete filters[adapter].pending.exchange(new NetFilterRuleset(set));
}

[[gnu::hot]] bool MACFilter_Transmit(int adapter, std::span<const uint8_t> frame) {
    return Passes(adapter, frame, NetFilterDirection::Out);
}

[[gnu::hot]] bool MACFilter_Receive(int adapter, std::span<const uint8_t> frame) {
    return Passes(adapter, frame, NetFilterDirection::In);
}

POWERON_ROW(42, "MACFilter", nullptr, MACFilter_PowerOff);
