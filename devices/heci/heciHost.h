// The host's management engine, through its driver's device "/dev/heci".
#pragma once

#include <sys/types.h>

#include <array>
#include <cstddef>
#include <cstdint>

using HECIClientMap = std::array<uint8_t, 32>;  // bit n: there is a client with the address n

// Also what the guest gets.
struct [[gnu::packed]] HECIClientProperties {
    std::array<uint8_t, 16> protocol;  // a GUID
    uint8_t version;
    uint8_t maxConnections;
    uint8_t fixedAddress;
    uint8_t singleReceiveBuffer;
    uint32_t maxMessageLength;
};
static_assert(sizeof(HECIClientProperties) == 24);

inline constexpr const char* kHECIHostPath = "/dev/heci";

// The descriptor doesn't block and is the caller's; -1 with errno.
int HECIHost_Open();
// False with errno.
bool HECIHost_Enumerate(int fd, HECIClientMap* clients);
bool HECIHost_GetProperties(int fd, uint8_t client, HECIClientProperties* properties);
bool HECIHost_Connect(int fd, const std::array<uint8_t, 16>& protocol);
// On a connected descriptor: one whole message. -1 with errno.
ssize_t HECIHost_Read(int fd, void* buffer, size_t size);
ssize_t HECIHost_Write(int fd, const void* buffer, size_t size);
