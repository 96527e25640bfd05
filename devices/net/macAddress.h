// Choosing the address of a network adapter.
//
// "ethernetN.addressType" says where it comes from:
//
//     static     "ethernetN.address", written by the user
//     generated  made from the machine's UUID and kept in "ethernetN.generatedAddress"; a copy of
//                the machine that gets a new UUID gets new addresses
//     jyp        "ethernetN.generatedAddress", assigned by the management server
//
// Main thread.
#pragma once

#include <algorithm>
#include <optional>
#include <string>

#include "devices/net/ethernet.h"

// The first three bytes of the addresses that the product gives out. All are locally administered,
// so that no real card has one.
using MACPrefix = std::array<uint8_t, 3>;
inline constexpr MACPrefix MainOUI = {0x02, 0xC9, 0xB1};  // divided by the fourth byte, see below
inline constexpr MACPrefix GeneratedOUI = {0x06, 0xC9, 0xB1};
inline constexpr MACPrefix ReservedOUI = {0x0A, 0xC9, 0xB1};
inline constexpr MACPrefix AcceptedOUI = {0x0E, 0xC9, 0xB1};  // allowed for every type

inline constexpr uint8_t kMACRangeMask = 0xC0;
inline constexpr uint8_t kMACRangeStatic = 0x00;
inline constexpr uint8_t kMACRangeJyp = 0x80;
inline constexpr uint8_t kMACRangeHost = 0xC0;  // with a fifth byte of 0: the host's own adapters

inline bool MAC_HasPrefix(const MACAddress& address, const MACPrefix& prefix) {
    return std::equal(prefix.begin(), prefix.end(), address.begin());
}

// Chooses and checks the address of the adapter, and writes it to the machine's file and its
// published configuration. Empty on failure, with messages.
std::optional<MACAddress> MACSetupAddress(int index);

// Six hexadecimal numbers with colons between them. Empty for any other text, with a message.
std::optional<MACAddress> MAC_ParseAddress(const std::string& text);
std::string MAC_FormatAddress(const MACAddress& address);

// The setting "ethernetINDEX.KEY"; an empty value counts as absent.
std::optional<std::string> MACGetConfigString(int index, const char* key);
