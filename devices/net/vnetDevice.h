// Which of the host's networks an adapter is configured for.
//
// The host's networks are numbered and named "/dev/vmnet3" or "VMnet3": 0 is bridged to a real
// network, 1 shared with the host alone, 8 behind address translation. A private network is named
// by its UUID. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

enum class VNetConnectionType : uint8_t {
    Device = 1,  // a device that is given by its name: "monitor_dev"
    Bridged = 2,
    HostOnly = 4,
    NAT = 8,
    Custom = 16,
    Private = 32,  // "pvn"
};

inline constexpr uint32_t kVNetNATNumber = 8;

struct VNetDevice {
    std::string name;  // at most 127 bytes
    VNetConnectionType type;
};

// By "ethernetINDEX.networkName", or else by "ethernetINDEX.connectionType". Empty, with one
// message, when the configuration can't be used.
std::optional<VNetDevice> VNet_GetNetworkDevice(int index);

VNetConnectionType MAC_GetConnectionTypeFromDevice(std::string_view name);
// Empty for a name that isn't one of a numbered network.
std::optional<uint32_t> MACVNet_GetVNetNumber(std::string_view name);
