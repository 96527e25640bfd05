// Zones and rule sets from their settings, and the host's settings in a network namespace of this
// program's own.
#include <arpa/inet.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "devices/net/testing/privateNetwork.h"
#include "devices/net/testing/testFrames.h"
#include "lib/config/preference.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/netdetect/netDropLog.h"
#include "lib/netdetect/netFilter.h"

using testing::ElementsAre;

namespace {
const bool hasPrivateNetwork = PrivateNetwork_Enter();
std::map<std::string, std::string> preferences;
std::string logged;
}  // namespace

std::optional<std::string> Preference_GetString(const char*, const char* key) {
    return preferences.contains(key) ? std::optional(preferences[key]) : std::nullopt;
}
bool Preference_GetBool(bool defaultValue, const char* key) {
    return preferences.contains(key) ? preferences[key] == "TRUE" : defaultValue;
}
int32_t Preference_GetInt32(int32_t defaultValue, const char* key) {
    return preferences.contains(key) ? stoi(preferences[key]) : defaultValue;
}

namespace {

using Settings = std::map<std::string, std::string>;
using Record = std::vector<uint32_t>;

void SetArray(const std::string& array, const std::vector<Settings>& elements) {
    for (size_t i = 0; i < elements.size(); i++) {
        const std::string element = array + std::to_string(i) + ".";
        preferences[element + "present"] = "TRUE";
        preferences[element + "key"] = std::to_string(i);
        for (const auto& [key, value] : elements[i]) {
            preferences[element + key] = value;
        }
    }
}

class NetDetect : public testing::Test {
  protected:
    NetDetect() {
        preferences.clear();
        NetDetect_SetLogFunction([](const char* line) { logged = line; });
        NetDetect_SetLogging(NetDetectLogKind::Details, true);
    }
    const NetDetectConfig config_;
};

TEST_F(NetDetect, ReadsAddressLists) {
    EXPECT_THAT(
        NetDetect_ParseHostList("10.1.2.3/ 8 x, 10.0.0.1/08,, 1.2.3.4/33,0.0.0.0/0").subnets,
        ElementsAre(NetDetectSubnet{inet_addr("10.0.0.0"), inet_addr("255.0.0.0")},
                    NetDetectSubnet{inet_addr("1.2.3.4"), UINT32_MAX}, NetDetectSubnet{0, 0}));
    EXPECT_THAT(NetDetect_ParseServerList("1.2.3.4/8,1.2.3.4"), ElementsAre(inet_addr("1.2.3.4")));
}

TEST_F(NetDetect, AZoneNeedsAllItsCriteriaOnOneConnectedAdapter) {
    const auto list = NetDetect_ParseServerList;
    const NetDetectHostInfo host = {
        .adapters = {{"a", 1, true, list("10.0.0.2"), list("10.0.0.1"), list("10.0.0.3")},
                     {"b", 2, true, list("10.1.0.2")},
                     {"c", 3, false, list("10.2.0.2")}},
        .dnsServers = list("9.0.0.1,9.0.0.2"),
        .domain = "lab.Example.org"};
    const std::pair<Settings, bool> cases[] = {
        {{}, false},
        {{{"subnets", "10.0.0.0/16"}, {"gateways", "10.0.0.1"}, {"dhcpServers", "10.0.0.3"}}, true},
        {{{"subnets", "10.1.0.0/16"}, {"gateways", "10.0.0.1"}}, false},
        {{{"subnets", "10.2.0.0/16"}}, false},
        {{{"dhcpServers", "10.0.0.1"}}, false},
        {{{"domainName", "example"}}, true},
        {{{"domainName", "example"}, {"domainNameExactMatch", "TRUE"}}, false},
        {{{"dnsServers", "9.0.0.2,9.0.0.3"}}, true},
        {{{"dnsServers", "9.0.0.2,9.0.0.3"}, {"minDnsServersToMatch", "2"}}, false},
        {{{"domainName", "example"}, {"winsServers", "10.0.0.1"}}, false},
    };
    for (auto [criteria, matches] : cases) {
        preferences.clear();
        criteria["name"] = "first";
        SetArray("zoneDescription", {criteria, {{"name", "second"}, {"subnets", "10.1.0.2"}}});
        auto zones = NetDetect_LoadZoneDescriptions(config_);
        EXPECT_EQ(NetDetect_FindZone(zones, host), matches ? 0 : 1)
            << testing::PrintToString(criteria);
    }
}

TEST_F(NetDetect, FindsTheHostsSettingsAndItsZone) {
    if (!hasPrivateNetwork || system("ip link add up0 type veth peer name up1") != 0) {
        GTEST_SKIP() << "needs a network namespace and the ip command";
    }
    // More addresses than one reply of the kernel holds.
    ASSERT_EQ(
        system("ip link set up0 up && ip link set up1 up && "
               "seq -f 'address add 10.9.8.%g/24 dev up0' 2 250 | ip -batch - && "
               "ip route add default via 10.9.8.1 && ip route add 8.0.0.0/8 via 10.9.8.254 && "
               "until ip link show up0 | grep -q 'state UP'; do sleep 0.1; done"),
        0);
    const struct {
        const char *marker, *file, *text, *server;
    } leases[] = {
        {"dhcp/dhclient-x.leases", "dhcp/dhclient-up0.leases",
         "lease {\n option dhcp-server-identifier 10.0.0.1;\n}\nlease {\n fixed-address 10.9.8.7;\n"
         " option dhcp-server-identifier 10.0.0.2,127.0.0.1;\n}\n",
         "10.0.0.2"},
        {"dhcp3/dhclient.leases", "dhcp3/dhclient.up0.leases",
         "lease {\n fixed-address 10.9.9.7;\n option dhcp-server-identifier 10.0.0.2;\n}\n", ""},
        {"dhcpd/dhcpd-x.info", "dhcpcd/dhcpcd-up0.info", "IPADDR='10.9.8.7'\nDHCPSID='10.0.0.3'\n",
         "10.0.0.3"},
    };
    for (const auto& [marker, file, text, server] : leases) {
        const TestDirectory directory;
        for (const std::filesystem::path path : {directory.Path(marker), directory.Path(file)}) {
            create_directory(path.parent_path());
            std::ofstream(path) << text;
        }
        const NetDetectAdapterInfo adapter =
            NetDetectLinuxInit(directory.Path("")).value().adapters.back();
        EXPECT_EQ(adapter.name, "up0");
        EXPECT_EQ(adapter.addresses.size(), 249u);
        EXPECT_THAT(adapter.gateways, ElementsAre(inet_addr("10.9.8.1")));
        EXPECT_EQ(adapter.dhcpServers, NetDetect_ParseServerList(server)) << file;
    }

    SetArray("zoneDescription", {{{"name", "Office"}, {"gateways", "10.9.8.1"}}});
    SetArray("p.zone", {{{"descriptionName", "office"}, {"filterRuleSet.defaultAllow", "FALSE"}}});
    EXPECT_FALSE(NetFilter_LoadRules(config_, "p.", {}));
    auto mappings = NetFilter_LoadRules(config_, "p.", NetDetect_LoadZoneDescriptions(config_));
    ASSERT_TRUE(mappings);
    EXPECT_FALSE(NetDetect_GetMappingForCurrentZone(&*mappings)->defaultAllow);
    ASSERT_EQ(system("ip link del up0"), 0);
    EXPECT_TRUE(NetDetect_GetMappingForCurrentZone(&*mappings)->defaultAllow);
}

TEST_F(NetDetect, InstallsRuleSetsInTurnAndKeepsTheOldOneOnFailure) {
    constexpr uint32_t kAny = UINT32_MAX;
    SetArray(
        "p.filterRule",
        {{{"direction", "in"}, {"IPproto", "6"}, {"localPorts", "80, 443-444"}},
         {{"direction", "out"}, {"IPproto", "1"}, {"IPaddrs", "10.0.0.0/8"}, {"allow", "TRUE"}}});
    NetFilterRuleset set = NetFilter_LoadRuleset(config_, "p.").value();
    set.rules.push_back({.allow = true, .remoteHosts = {.hosts = {{"unresolved"}}}});
    std::vector<Record> records;
    uint32_t failingCommand = 0;
    NetFilterHandle handle([&](std::span<const uint32_t> record) {
        records.emplace_back(record.begin(), record.end());
        return record[0] == failingCommand ? EIO : 0;
    });
    const std::vector<Record> unblocking = std::exchange(records, {});
    EXPECT_TRUE(handle.SetHostTrafficFilter(set));
    EXPECT_THAT(std::exchange(records, {}),
                ElementsAre(Record{0x1000, 1, 20, 1, 0x2002},
                            Record{0x1002, 1, 76, 1, 0x2001, 0x3001, 1, 6, 2, 0, 0, 80, 80, kAny,
                                   kAny, 443, 444, kAny, kAny},
                            Record{0x1002, 1, 60, 1, 0x2002, 0x3002, 1, 1, 1, 10, 0xFF, kAny, kAny,
                                   kAny, kAny},
                            Record{0x1004, 1, 24, 1, 0x2000, 0x4001}));
    for (const auto& [failing, deleted] : {std::pair{0x1002u, 2u}, {0x1004, 2}, {0, 1}}) {
        failingCommand = failing;
        EXPECT_EQ(handle.SetHostTrafficFilter(set), failing == 0);
        EXPECT_EQ(std::exchange(records, {}).back(), (Record{0x1001, 1, 16, deleted}));
    }
    set.rules.erase(set.rules.begin());
    handle.SetHostTrafficFilter(set);
    EXPECT_EQ(records, unblocking);

    preferences["p.filterRule1.direction"] = "sideways";
    EXPECT_FALSE(NetFilter_LoadRuleset(config_, "p."));
}

TEST_F(NetDetect, DescribesDroppedFrames) {
    const Frame tcp = TestDatagram{}.Build();
    const Frame packet(tcp.begin() + kEthHeaderSize, tcp.end());
    const Frame arp = {0, 1, 8, 0, 6, 4, 0, 2, 1, 2, 3, 4, 5, 6,
                       9, 8, 7, 6, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1};
    const std::tuple<uint16_t, Frame, std::string> cases[] = {
        {0x0800, packet,
         "IPv4 length   40 src  10.  0.  2. 15 dst 192.  0.  2.  1 TCP srcPort  1024 dstPort    "
         "80"},
        {0x0800,
         {&packet[0], &packet[23]},
         "IPv4 length   23 src  10.  0.  2. 15 dst 192.  0.  2.  1 proto 6"},
        {0x0800, Frame(19), "unknown length   19"},
        {0x0800, Frame(20), "IPv0 length   20"},
        {0x0806, arp,
         "ARP ArpReply srcIP   9.  8.  7.  6 targetIP   1.  1.  1.  1 sourceHw 01:02:03:04:05:06 "
         "targetHw 00:00:00:00:00:00"},
        {0x8035,
         {&arp[0], &arp[8]},
         "ARP length    8 hwAddr 0x0001 protoAddr 0x0800 hwLen   6 protoLen   4"},
        {0x1234, Frame(1), "EtherType 0x1234 length    1"},
    };
    for (const auto& [type, payload, line] : cases) {
        NetDetect_LogDrop(type, payload);
        EXPECT_EQ(logged, "DROP " + line + "\n");
    }
}

}  // namespace
