// From an adapter's settings to the name of a network of the host.
#include "devices/net/vnetDevice.h"

#include <charconv>

#include "devices/net/macAddress.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/netmap/netmap.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/uuid/uuid.h"

namespace {

constexpr size_t kNameLimit = 128;
constexpr std::string_view kPathPrefix = "/dev/vmnet";
constexpr std::string_view kNamePrefix = "VMnet";

// Connection types and network names alike.
struct StandardNetwork {
    const char* name;
    const char* device;
    VNetConnectionType type;
};
constexpr StandardNetwork kNAT = {"nat", "/dev/vmnet8", VNetConnectionType::NAT};
constexpr StandardNetwork kStandardNetworks[] = {
    {"bridged", "/dev/vmnet0", VNetConnectionType::Bridged},
    {"hostonly", "/dev/vmnet1", VNetConnectionType::HostOnly},
    kNAT,
};

std::optional<VNetDevice> FindStandardNetwork(std::string_view name) {
    for (const StandardNetwork& network : kStandardNetworks) {
        if (StrUtil_EqualsNoCase(name, network.name)) {
            return VNetDevice{network.device, network.type};
        }
    }
    return {};
}

// What follows either prefix.
std::optional<std::string_view> NumberText(std::string_view name) {
    if (name.starts_with(kPathPrefix)) {
        return name.substr(kPathPrefix.size());
    }
    if (StrUtil_StartsWithNoCase(name, kNamePrefix)) {
        return name.substr(kNamePrefix.size());
    }
    return {};
}

bool IsDeviceName(std::string_view name) { return name.size() < kNameLimit && NumberText(name); }

std::optional<VNetDevice> FindInMapping(const Netmap& mapping, const std::string& network) {
    const std::optional<std::string> device = Netmap_GetDeviceForNetwork(mapping, network);
    if (!device) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.invalidNetworkName)Failed to locate a device associated with network "
            "'%s'.\nPlease verify that a mapping exists.\n",
            network.c_str());
        return {};
    }
    if (!IsDeviceName(*device)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.invalidNetworkDeviceMapping)The mapping of network '%s' to device "
            "'%s' is invalid.\nPlease verify correctness of network map file.\n",
            network.c_str(), device->c_str());
        return {};
    }
    return VNetDevice{*device, MAC_GetConnectionTypeFromDevice(*device)};
}

std::optional<VNetDevice> FindByNetworkName(const std::string& network) {
    if (const std::optional<Netmap> mapping = Netmap_Open(kNetmapPath)) {
        return FindInMapping(*mapping, network);
    }
    if (std::optional<VNetDevice> device = FindStandardNetwork(network)) {
        return device;
    }
    if (IsDeviceName(network)) {
        return VNetDevice{network, MAC_GetConnectionTypeFromDevice(network)};
    }
    Log("Using NAT for network name '%s'.\n", network.c_str());
    return VNetDevice{kNAT.device, kNAT.type};
}

std::optional<VNetDevice> FindCustom(int index) {
    const std::optional<std::string> name = ConfigDB_GetString(nullptr, "ethernet%d.vnet", index);
    if (!name || name->size() >= kNameLimit) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.noVNet)The VNET parameter for 'ethernet%d' is either missing or "
            "invalid.\n",
            index);
        return {};
    }
    return VNetDevice{*name, VNetConnectionType::Custom};
}

std::optional<VNetDevice> FindPrivate(int index) {
    const std::optional<std::string> id = MACGetConfigString(index, "pvnID");
    if (!id) {
        Msg_AppendFormatted("@&!*@*@(msg.mac.noPVN)No PVN ID was located for 'ethernet%d'.\n",
                            index);
        return {};
    }
    const std::optional<UUID> uuid = UUID_ParseSpaced(*id);
    if (!uuid || *uuid == UUID{} || id->size() >= kNameLimit) {
        Msg_AppendFormatted("@&!*@*@(msg.mac.badPVN)PVN ID '%s' is invalid for 'ethernet%d'.\n",
                            id->c_str(), index);
        return {};
    }
    return VNetDevice{*id, VNetConnectionType::Private};
}

std::optional<VNetDevice> FindDevice(int index) {
    const std::optional<std::string> name =
        ConfigDB_GetString(nullptr, "ethernet%d.devName", index);
    if (!name || name->size() >= kNameLimit) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.noDevName)Device name of '%s' is invalid for 'ethernet%d'.\n",
            name.value_or("").c_str(), index);
        return {};
    }
    return VNetDevice{*name, VNetConnectionType::Device};
}

}  // namespace

std::optional<VNetDevice> VNet_GetNetworkDevice(int index) {
    if (MACGetConfigString(index, "dvs.switchId")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.noDVS)Distributed Virtual Switch is not supported by this product.\n");
        return {};
    }
    if (const std::optional<std::string> network = MACGetConfigString(index, "networkName")) {
        return FindByNetworkName(*network);
    }
    const std::string type = MACGetConfigString(index, "connectionType").value_or("bridged");
    if (std::optional<VNetDevice> device = FindStandardNetwork(type)) {
        return device;
    }
    if (StrUtil_EqualsNoCase(type, "custom")) {
        return FindCustom(index);
    }
    if (StrUtil_EqualsNoCase(type, "pvn")) {
        return FindPrivate(index);
    }
    if (StrUtil_EqualsNoCase(type, "monitor_dev")) {
        return FindDevice(index);
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.ethernet.badType)Connection type of '%s' is invalid for 'ethernet%d'.\n",
        type.c_str(), index);
    return {};
}

VNetConnectionType MAC_GetConnectionTypeFromDevice(std::string_view name) {
    const std::optional<std::string_view> number = NumberText(name);
    if (!number) {
        return VNetConnectionType::Device;
    }
    for (const StandardNetwork& network : kStandardNetworks) {
        if (NumberText(network.device) == number) {
            return network.type;
        }
    }
    return VNetConnectionType::Custom;
}

std::optional<uint32_t> MACVNet_GetVNetNumber(std::string_view name) {
    const std::optional<std::string_view> text = NumberText(name);
    if (!text) {
        return {};
    }
    uint32_t number = 0;
    const char* const end = text->data() + text->size();
    const std::from_chars_result parsed = std::from_chars(text->data(), end, number);
    // A name may go on behind its number, a path may not.
    if (parsed.ec != std::errc() || (name.starts_with(kPathPrefix) && parsed.ptr != end)) {
        return {};
    }
    return number;
}
