// Lines about blocked frames. See netDropLog.h.
#include "lib/netdetect/netDropLog.h"

#include <net/ethernet.h>
#include <net/if_arp.h>
#include <netinet/if_ether.h>
#include <netinet/ip.h>

#include <algorithm>
#include <cstring>

#include "lib/misc/encoding/bigEndian.h"
#include "lib/netdetect/netDetect.h"
#include "lib/string/str.h"

namespace {

using Bytes = std::span<const uint8_t>;

// Zeros where the bytes end.
template <typename Header>
Header Load(Bytes bytes) {
    Header header = {};
    memcpy(&header, bytes.data(), std::min(bytes.size(), sizeof header));
    return header;
}

std::string Dotted(const void* address) {
    const auto* const b = static_cast<const uint8_t*>(address);
    return Str_AsprintfOrPanic("%3u.%3u.%3u.%3u", b[0], b[1], b[2], b[3]);
}
std::string WithColons(const uint8_t* b) {
    return Str_AsprintfOrPanic("%02x:%02x:%02x:%02x:%02x:%02x", b[0], b[1], b[2], b[3], b[4], b[5]);
}

std::string DescribeProtocol(const iphdr& ip, Bytes packet) {
    constexpr size_t kPortsSize = 2 * sizeof(uint16_t);
    const bool isPlain = ip.ihl * 4 == sizeof ip && packet.size() >= sizeof ip + kPortsSize;
    if (isPlain && (ip.protocol == IPPROTO_ICMP || ip.protocol == IPPROTO_IGMP)) {
        return ip.protocol == IPPROTO_ICMP ? "ICMP" : "IGMP";
    }
    if (!isPlain || (ip.protocol != IPPROTO_TCP && ip.protocol != IPPROTO_UDP)) {
        return "proto " + std::to_string(ip.protocol);
    }
    const uint8_t* const ports = packet.data() + sizeof ip;
    std::string text = Str_AsprintfOrPanic(
        "%s srcPort %5u dstPort %5u", ip.protocol == IPPROTO_TCP ? "TCP" : "UDP",
        LoadBigEndian<uint16_t>(ports), LoadBigEndian<uint16_t>(ports + sizeof(uint16_t)));
    if (NetDetect_IsLogging(NetDetectLogKind::VerboseDrops)) {
        text +=
            Str_AsprintfOrPanic(" ipLen %5u tos %3u id 0x%04x flags 0x%04x offset %5u ttl %3u",
                                ntohs(ip.tot_len), ip.tos, ntohs(ip.id), ntohs(ip.frag_off) >> 12,
                                ntohs(ip.frag_off) & IP_OFFMASK, ip.ttl);
    }
    return text;
}

std::string DescribeIPv4(Bytes packet, const std::string& length) {
    const auto ip = Load<iphdr>(packet);
    if (packet.size() < sizeof ip) {
        return "unknown " + length;
    }
    const std::string start = "IPv" + std::to_string(ip.version) + " " + length;
    if (ip.version != IPVERSION || ip.ihl * 4u < sizeof ip) {
        return start;
    }
    return start + " src " + Dotted(&ip.saddr) + " dst " + Dotted(&ip.daddr) + " " +
           DescribeProtocol(ip, packet);
}

const char* NameOfArpOperation(uint16_t operation) {
    switch (operation) {
        case ARPOP_REQUEST:
            return "ArpRequest";
        case ARPOP_REPLY:
            return "ArpReply";
        case ARPOP_RREQUEST:
            return "RarpRequest";
        case ARPOP_RREPLY:
            return "RarpReply";
        case ARPOP_InREQUEST:
            return "IarpRequest";
        case ARPOP_InREPLY:
            return "IarpReply";
        default:
            return "ArpUnknown";
    }
}

std::string DescribeArp(Bytes packet, const std::string& length) {
    const auto arp = Load<ether_arp>(packet);
    const uint16_t hardware = ntohs(arp.arp_hrd);
    if (packet.size() < sizeof arp.ea_hdr) {
        return length;
    }
    if (packet.size() < sizeof arp || (hardware != ARPHRD_ETHER && hardware != ARPHRD_IEEE802) ||
        ntohs(arp.arp_pro) != ETHERTYPE_IP || arp.arp_hln != sizeof arp.arp_sha ||
        arp.arp_pln != sizeof arp.arp_spa) {
        return length +
               Str_AsprintfOrPanic(" hwAddr 0x%04x protoAddr 0x%04x hwLen %3u protoLen %3u",
                                   hardware, ntohs(arp.arp_pro), arp.arp_hln, arp.arp_pln);
    }
    return NameOfArpOperation(ntohs(arp.arp_op)) + (" srcIP " + Dotted(arp.arp_spa)) +
           " targetIP " + Dotted(arp.arp_tpa) + " sourceHw " + WithColons(arp.arp_sha) +
           " targetHw " + WithColons(arp.arp_tha);
}

std::string Describe(uint16_t etherType, Bytes payload) {
    const std::string length = Str_AsprintfOrPanic("length %4zu", payload.size());
    switch (etherType) {
        case ETHERTYPE_IP:
            return DescribeIPv4(payload, length);
        case ETHERTYPE_IPV6:
            return "IPv6 " + length;
        case ETHERTYPE_ARP:
        case ETHERTYPE_REVARP:
            return "ARP " + DescribeArp(payload, length);
        default:
            return Str_AsprintfOrPanic("EtherType 0x%04x ", etherType) + length;
    }
}

}  // namespace

void NetDetect_LogDrop(uint16_t etherType, std::span<const uint8_t> payload) {
    if (NetDetect_IsLogging(NetDetectLogKind::Details)) {
        NetDetect_Log(NetDetectLogKind::Details, "DROP %s\n", Describe(etherType, payload).c_str());
    }
}
