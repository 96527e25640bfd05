// Network zones: named descriptions of networks that the host may be in, such as an office's.
//
// The array "zoneDescription" has up to 10, each with a "name" and any of these criteria, all of
// which one connected adapter of the host must meet:
//
//     subnets                               one of them has an address of the adapter
//     domainName, domainNameExactMatch      the resolver's domain contains it, or is it
//     dhcpServers, gateways                 the adapter has one of them
//     dnsServers, minDnsServersToMatch      the resolver has one of them, or that many
//     winsServers, minWinsServersToMatch    never met: this host has none
//
// For hosts whose driver of virtual networks filters by zones. This program doesn't link it.
#pragma once

#include <span>

#include "lib/netdetect/netDetectLinux.h"

struct NetDetectZoneDescription {
    std::string name;
    NetDetectHostList subnets;
    std::optional<std::string> domain;
    bool domainIsExact = false;
    NetDetectAddrList dhcpServers;
    NetDetectAddrList gateways;
    NetDetectAddrList dnsServers;
    int minDnsServers = 0;
    NetDetectAddrList winsServers;
};

// Up to the first element that is missing or has no name.
std::vector<NetDetectZoneDescription> NetDetect_LoadZoneDescriptions(const NetDetectConfig& config);

// The first of the zones that the host is in; a zone without criteria is never that. Names of
// subnets that didn't resolve before are tried again.
std::optional<size_t> NetDetect_FindZone(std::span<NetDetectZoneDescription> zones,
                                         const NetDetectHostInfo& host);
