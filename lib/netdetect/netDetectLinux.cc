// The host's own IPv4 settings. See netDetectLinux.h.
#include "lib/netdetect/netDetectLinux.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <resolv.h>

#include <algorithm>
#include <fstream>

#include "lib/file/file.h"
#include "lib/netdetect/netlink.h"

namespace {

using enum NetDetectLogKind;

// ---- The kernel and the resolver ---------------------------------------------------------------

NetDetectAdapterInfo* FindAdapter(NetDetectHostInfo* host, int index) {
    const auto found = std::ranges::find(host->adapters, index, &NetDetectAdapterInfo::index);
    return found == host->adapters.end() ? nullptr : &*found;
}

bool ReadAddresses(NetDetectHostInfo* host) {
    const auto messages = Netlink_Dump(RTM_GETADDR, AF_INET, sizeof(ifaddrmsg));
    if (!messages) {
        return false;
    }
    for (const NetlinkMessage& message : *messages) {
        const auto record = message.GetRecord<ifaddrmsg>();
        const std::optional<uint32_t> address = message.FindUint32(IFA_LOCAL);
        if (record.ifa_family != AF_INET || !address) {
            continue;
        }
        const auto index = static_cast<int>(record.ifa_index);
        if (FindAdapter(host, index) == nullptr) {
            host->adapters.push_back({.index = index});
        }
        NetDetect_AddAddress(&FindAdapter(host, index)->addresses, *address);
    }
    return true;
}

bool ReadGateways(NetDetectHostInfo* host) {
    const auto messages = Netlink_Dump(RTM_GETROUTE, AF_INET, sizeof(rtmsg));
    if (!messages) {
        NetDetect_Log(Errors, "Error collecting routing info (okay)\n");
        return false;
    }
    for (const NetlinkMessage& message : *messages) {
        const auto record = message.GetRecord<rtmsg>();
        const std::optional<uint32_t> gateway = message.FindUint32(RTA_GATEWAY);
        if (record.rtm_scope != RT_SCOPE_UNIVERSE || record.rtm_type != RTN_UNICAST ||
            message.Find(RTA_DST) || !gateway) {
            continue;
        }
        if (auto* const adapter = FindAdapter(host, message.FindUint32(RTA_OIF).value_or(0))) {
            NetDetect_AddAddress(&adapter->gateways, *gateway);
        } else {
            NetDetect_Log(Errors, "Got router with no corresponding interface\n");
        }
    }
    return true;
}

bool ReadLinks(NetDetectHostInfo* host) {
    const auto links = Netlink_ListLinks();
    if (!links) {
        NetDetect_Log(Errors, "Error collecting Link connected or not info (okay)\n");
        return false;
    }
    for (const NetlinkLink& link : *links) {
        if (auto* const adapter = FindAdapter(host, link.index)) {
            adapter->name = link.name;
            adapter->connected = (link.flags & IFF_RUNNING) != 0;
        }
    }
    return true;
}

bool ReadResolver(NetDetectHostInfo* host) {
    struct __res_state resolver = {};
    if (const int error = res_ninit(&resolver); error != 0) {
        NetDetect_Log(Errors, "NetDetectLinuxInit: Error calling res_init: %d\n", error);
        return false;
    }
    for (const sockaddr_in& server : std::span(resolver.nsaddr_list, resolver.nscount)) {
        if (server.sin_family == AF_INET) {
            NetDetect_AddAddress(&host->dnsServers, server.sin_addr.s_addr);
        }
    }
    host->domain = resolver.defdname;
    res_nclose(&resolver);
    return true;
}

// ---- Leases ------------------------------------------------------------------------------------

// What a lease file calls things. A file without `leaseStart` holds one lease.
struct LeaseSyntax {
    const char* leaseStart;
    const char* address;
    const char* server;
    const char* separators;
};
constexpr LeaseSyntax kISCSyntax = {"lease {", "fixed-address", "dhcp-server-identifier", "\",;"};
constexpr LeaseSyntax kPhystechSyntax = {nullptr, "IPADDR=", "DHCPSID=", ",'"};

// The host's client is the first whose directory has a file with both words in its name.
constexpr struct DHCPClient {
    const char* name;
    const char* directory;
    const char* words[2];
    const char* leasePrefix;  // the interface's name and a dot follow, and then the second word
    const LeaseSyntax* syntax;
} kClients[] = {
    {"ISC3", "dhcp3", {"dhclient", "leases"}, "dhcp3/dhclient.", &kISCSyntax},
    {"ISC", "dhcp", {"dhclient-", "leases"}, "dhcp/dhclient-", &kISCSyntax},
    {"ISC3 for RHEL5", "dhclient", {"dhclient-", "leases"}, "dhclient/dhclient-", &kISCSyntax},
    {"PHYSTECH", "dhcpd", {"dhcpd-", "info"}, "dhcpcd/dhcpcd-", &kPhystechSyntax},
};

bool Contains(const std::string& text, const char* word) { return text.find(word) != text.npos; }

const DHCPClient* FindClient(const std::string& stateDirectory) {
    for (const DHCPClient& client : kClients) {
        const auto names = File_ListDirectory(stateDirectory + "/" + client.directory);
        if (names && std::ranges::any_of(*names, [&](const std::string& name) {
                return Contains(name, client.words[0]) && Contains(name, client.words[1]);
            })) {
            return &client;
        }
    }
    return nullptr;
}

std::vector<std::string> ReadLastLease(std::istream& file, const LeaseSyntax& syntax) {
    std::vector<std::string> lease;
    bool within = syntax.leaseStart == nullptr;
    for (std::string line; getline(file, line);) {
        if (syntax.leaseStart != nullptr && Contains(line, syntax.leaseStart)) {
            lease.clear();
            within = true;
        } else if (syntax.leaseStart != nullptr && Contains(line, "}")) {
            within = false;
        } else if (within) {
            lease.push_back(line);
        }
    }
    return lease;
}

// Those behind the keyword that a host on a network can have.
NetDetectAddrList FindAddresses(const std::vector<std::string>& lease, std::string_view keyword,
                                const char* separators) {
    NetDetectAddrList addresses;
    for (const std::string& line : lease) {
        const size_t at = line.find(keyword);
        if (at == line.npos) {
            continue;
        }
        for (const std::string& text :
             NetDetect_Split(line.substr(at + keyword.size()), separators)) {
            uint32_t address = 0;
            if (!text.empty() && inet_pton(AF_INET, text.c_str(), &address) != 1) {
                NetDetect_Log(Errors, "Error converting IP addr string: %s.\n", text.c_str());
            } else if (address != INADDR_ANY && address != INADDR_BROADCAST &&
                       ntohl(address) >> IN_CLASSA_NSHIFT != IN_LOOPBACKNET) {
                NetDetect_AddAddress(&addresses, address);
            }
        }
    }
    return addresses;
}

void ReadLease(const std::string& stateDirectory, const DHCPClient& client,
               NetDetectAdapterInfo* adapter) {
    const std::string path =
        stateDirectory + "/" + client.leasePrefix + adapter->name + "." + client.words[1];
    std::ifstream file(path);
    if (!file) {
        NetDetect_Log(Details,
                      "Couldn't open lease file '%s'. Interface may not be configured for DHCP.\n",
                      path.c_str());
        return;
    }
    const LeaseSyntax& syntax = *client.syntax;
    const std::vector<std::string> lease = ReadLastLease(file, syntax);
    const auto isOwn = [&](uint32_t address) {
        return std::ranges::count(adapter->addresses, address) != 0;
    };
    if (std::ranges::all_of(FindAddresses(lease, syntax.address, syntax.separators), isOwn)) {
        adapter->dhcpServers = FindAddresses(lease, syntax.server, syntax.separators);
    }
}

}  // namespace

std::optional<NetDetectHostInfo> NetDetectLinuxInit(const std::string& stateDirectory) {
    NetDetectHostInfo host;
    if (!ReadResolver(&host) || !ReadAddresses(&host) || !ReadGateways(&host) ||
        !ReadLinks(&host)) {
        return {};
    }
    const DHCPClient* const client = FindClient(stateDirectory);
    NetDetect_Log(Details, "NetDetectLinuxDetermineDHCPType: DHCP type: %s.\n",
                  client != nullptr ? client->name : "unknown");
    for (NetDetectAdapterInfo& adapter : host.adapters) {
        if (client != nullptr) {
            ReadLease(stateDirectory, *client, &adapter);
        }
    }
    return host;
}
