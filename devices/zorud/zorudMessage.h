// The messages that carry the work of queue pairs from machine to machine. They have the form of an
// IPv6 packet, with big-endian fields:
//
//     0   zeros
//     8   IPv6 header: 12 payload length, 16 source GID, 32 destination GID
//     48  opcode, receiving queue pair (24 bits)
//     52  flags, PSN (24 bits): that of the request's first message, in all of its messages
//     56  syndrome, number of the response (24 bits): zero in requests
//     60  sending queue pair
//     64  of datagrams: Q_Key, and again the sending queue pair
//         of a write's first message, and of a read: remote address (8 bytes), key, length
//     ..  immediate data or the key to invalidate, if flagged, and the payload
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "devices/zorud/zorudDiscovery.h"

enum ZORUDMessageOpcode : uint8_t {
    ZORUD_MSG_SEND_FIRST,
    ZORUD_MSG_SEND_MIDDLE,
    ZORUD_MSG_SEND_LAST,
    ZORUD_MSG_SEND_ONLY,
    ZORUD_MSG_WRITE_FIRST,
    ZORUD_MSG_WRITE_MIDDLE,
    ZORUD_MSG_WRITE_LAST,
    ZORUD_MSG_WRITE_ONLY,
    ZORUD_MSG_READ,
    ZORUD_MSG_READ_FIRST,  // responses
    ZORUD_MSG_READ_MIDDLE,
    ZORUD_MSG_READ_LAST,
    ZORUD_MSG_READ_ONLY,
    ZORUD_MSG_ACKNOWLEDGE,
    ZORUD_MSG_DATAGRAM = 100,
};
enum ZORUDMessageFlag : uint8_t {
    ZORUD_MSG_IMMEDIATE = 0x1,
    ZORUD_MSG_SOLICITED = 0x2,
    ZORUD_MSG_INVALIDATE = 0x4,
};

struct ZORUDMessage {
    uint32_t classAndFlow = 0;  // traffic class << 20 | flow label
    uint8_t hopLimit = 0;
    ZORUDGID source = {};
    ZORUDGID target = {};
    uint8_t opcode = 0;
    uint32_t targetQP = 0;
    uint8_t flags = 0;
    uint32_t psn = 0;
    uint8_t syndrome = 0;
    uint32_t response = 0;
    uint32_t sourceQP = 0;
};
inline constexpr size_t kZORUDMessageHeader = 64;
inline constexpr size_t kZORUDIPOffset = 8, kZORUDIPSize = 40;
inline constexpr uint32_t kZORUD24Bits = 0xFFFFFF;

// With room for `extraSize` bytes of further headers and for the payload.
std::vector<uint8_t> ZORUD_BuildMessage(const ZORUDMessage& message, bool isRoutable,
                                        size_t extraSize, size_t payloadSize);
ZORUDMessage ZORUD_ParseMessage(std::span<const uint8_t, kZORUDMessageHeader> bytes);
