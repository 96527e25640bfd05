// The host's own IPv4 settings, as the kernel, the resolver and the DHCP client have them.
#pragma once

#include "lib/netdetect/netDetect.h"

struct NetDetectAdapterInfo {
    std::string name;
    int index = 0;  // the kernel's
    bool connected = false;
    NetDetectAddrList addresses;
    NetDetectAddrList gateways;     // of default routes
    NetDetectAddrList dhcpServers;  // of its latest lease, if that is for one of its addresses
};

struct NetDetectHostInfo {
    std::vector<NetDetectAdapterInfo> adapters;  // those that have an address
    NetDetectAddrList dnsServers;
    std::string domain;  // empty for none
};

// Of the calling thread's network namespace. `stateDirectory` is where DHCP clients have their
// directories. Empty on failure, which is logged.
std::optional<NetDetectHostInfo> NetDetectLinuxInit(const std::string& stateDirectory = "/var/lib");
