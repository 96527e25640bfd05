// Ethernet frames and the Internet headers within them: where their fields stand.
//
// Fields of several bytes are big-endian.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "lib/misc/encoding/bigEndian.h"

using MACAddress = std::array<uint8_t, 6>;

inline constexpr MACAddress kEthBroadcast = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

inline MACAddress Eth_LoadAddress(const uint8_t* from) {
    return {from[0], from[1], from[2], from[3], from[4], from[5]};
}
// The broadcast address is a group address, too.
inline bool Eth_IsGroupAddress(const MACAddress& address) { return (address[0] & 1) != 0; }

// A frame begins with the destination's address.
inline constexpr size_t kEthSourceOffset = 6;
inline constexpr size_t kEthTypeOffset = 12;
inline constexpr size_t kEthHeaderSize = 14;
inline constexpr size_t kEthVLANTagSize = 4;  // type and control word, in front of the frame's type
inline constexpr size_t kEthFCSSize = 4;      // the check sequence at the frame's end
inline constexpr size_t kEthMinFrameSize = 60;  // without the check sequence

enum EthType : uint16_t {
    ETH_TYPE_FIRST = 0x0600,  // smaller values are lengths, and an LLC header follows
    ETH_TYPE_IPV4 = 0x0800,
    ETH_TYPE_ARP = 0x0806,
    ETH_TYPE_RARP = 0x8035,
    ETH_TYPE_VLAN = 0x8100,
    ETH_TYPE_IPV6 = 0x86DD,
};

inline constexpr size_t kIPv4HeaderSize = 20;  // without options
inline constexpr size_t kIPv4LengthOffset = 2;
inline constexpr size_t kIPv4IdOffset = 4;
inline constexpr size_t kIPv4FragmentOffset = 6;
inline constexpr size_t kIPv4ProtocolOffset = 9;
inline constexpr size_t kIPv4ChecksumOffset = 10;
inline constexpr size_t kIPv4SourceOffset = 12;
inline constexpr size_t kIPv4DestinationOffset = 16;
inline constexpr uint16_t kIPv4DontFragment = 0x4000;
inline constexpr uint16_t kIPv4MoreFragments = 0x2000;
inline constexpr uint16_t kIPv4FragmentPosition = 0x1FFF;  // in units of 8 bytes
inline size_t IPv4_HeaderLength(const uint8_t* header) { return (header[0] & 0xFu) * 4; }
inline bool IPv4_IsFragment(const uint8_t* header) {
    return (LoadBigEndian<uint16_t>(header + kIPv4FragmentOffset) & ~kIPv4DontFragment) != 0;
}

inline constexpr size_t kIPv6HeaderSize = 40;
inline constexpr size_t kIPv6LengthOffset = 4;  // of the payload
inline constexpr size_t kIPv6NextHeaderOffset = 6;
inline constexpr size_t kIPv6SourceOffset = 8;

// Both begin with the source's port and the destination's.
inline constexpr size_t kTCPHeaderSize = 20;  // without options
inline constexpr size_t kTCPSequenceOffset = 4;
inline constexpr size_t kTCPDataOffsetOffset = 12;
inline constexpr size_t kTCPFlagsOffset = 13;
inline constexpr size_t kTCPChecksumOffset = 16;
inline constexpr uint8_t kTCPFlagFIN = 0x01;
inline constexpr uint8_t kTCPFlagSYN = 0x02;
inline constexpr uint8_t kTCPFlagPSH = 0x08;
inline constexpr uint8_t kTCPFlagURG = 0x20;

inline constexpr size_t kUDPHeaderSize = 8;
inline constexpr size_t kUDPLengthOffset = 4;
inline constexpr size_t kUDPChecksumOffset = 6;
