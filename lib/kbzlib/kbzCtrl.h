// The control channel: the two ends agree on version and capabilities, open and close channels by
// name, close the session in order, acknowledge payload and measure the round trip.
//
// All fields are big-endian. A control message is an ordinary message on channel 0:
//
//     offset  size  header
//     0       1     operation (KbzCtrlOp)
//     1       1     0x80: data follows
//     2       2     length of the data, else a parameter
//     4       n     data
//
//     INIT, INIT_ACK        2 major, 2 minor version of the sender, 4 capabilities, 4 zero, then
//                           from major version 2 on: 4 length of the extensions, and these
//       extension           2 type, 2 flags (0x8000: data), 4 length of the data or a parameter,
//                           data
//         1 version         2 major, 2 minor, 4 zero: another version that the sender speaks
//         2 probe           parameter bit 0: probes are answered
//         3 switch policy   40 bytes, see kbzCtrl.cc; only in INIT_ACK
//     OPEN_CHAN             4 channel id, 4 priority word, 4 flags, 4 time-out in ms, 3 zero,
//                           1 length of the name, 4 length of the initial data, name, initial data
//       priority word       4 bits 1, 4 bits latency in seconds, 8 bits 0, 16 bits priority
//     OPEN_CHAN_ACK         4 channel id, 4 status (KbzWireOpenStatus), 4 length, data
//     CLOSE_CHAN            4 channel id, 4 reason (KbzWireCloseReason)
//     CLOSE_CHAN_ACK        4 channel id, 4 status: 1 when the channel was unknown
//     CLOSE_SESSION         2 zero, 4 reason (KbzSessionCloseReason)
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "lib/kbzlib/kbzSession.h"

enum KbzCtrlOp : uint8_t {
    KBZ_CTRL_OP_ACK = 1,  // parameter: received payload bytes - 1
    KBZ_CTRL_OP_INIT = 2,
    KBZ_CTRL_OP_INIT_ACK = 3,
    KBZ_CTRL_OP_OPEN_CHAN = 4,
    KBZ_CTRL_OP_OPEN_CHAN_ACK = 5,
    KBZ_CTRL_OP_CLOSE_CHAN = 7,
    KBZ_CTRL_OP_CLOSE_CHAN_ACK = 8,
    KBZ_CTRL_OP_RTT = 9,
    KBZ_CTRL_OP_RTT_ACK = 10,  // parameter: microseconds that it waited with its sender
    KBZ_CTRL_OP_CLOSE_SESSION = 11,
};
enum KbzWireOpenStatus : uint32_t {
    KBZ_WIRE_OPEN_SUCCESS = 0,
    KBZ_WIRE_OPEN_REJECTED = 1,
    KBZ_WIRE_OPEN_TIMED_OUT = 2,
    KBZ_WIRE_OPEN_CLOSED = 3,
};
enum KbzWireCloseReason : uint32_t {
    KBZ_WIRE_CLOSE_NORMAL = 0,
    KBZ_WIRE_CLOSE_REJECTED = 1,
    KBZ_WIRE_CLOSE_ERROR = 2,
};

inline constexpr size_t kKbzCtrlHeaderSize = 4;

struct KbzSupportedVersion {
    uint16_t major;
    uint16_t minor;
    uint32_t value;
};
extern const KbzSupportedVersion supportedVersions[2];

std::vector<uint8_t> KbzCtrlBuildHeader(KbzCtrlOp op, uint16_t parameter,
                                        std::span<const uint8_t> data = {});
// `policy` may be null.
std::vector<uint8_t> KbzCtrlBuildInit(KbzCtrlOp op, uint32_t caps,
                                      const KbzSwitchPolicyValues* policy);
std::vector<uint8_t> KbzCtrlBuildOpenChan(std::string_view name, uint32_t channelId,
                                          uint32_t priorityWord, uint32_t timeoutMs, uint32_t flags,
                                          std::span<const uint8_t> initialData);
std::vector<uint8_t> KbzCtrlBuildOpenChanAck(uint32_t channelId, KbzWireOpenStatus status,
                                             std::span<const uint8_t> data);
std::vector<uint8_t> KbzCtrlBuildCloseChan(uint32_t channelId, KbzWireCloseReason reason);
std::vector<uint8_t> KbzCtrlBuildCloseChanAck(uint32_t channelId, uint32_t status);
std::vector<uint8_t> KbzCtrlBuildCloseSession(uint32_t reason);

uint32_t KbzPriorityWord(uint32_t priority);

// Handles a whole control message, in its place among the messages of the stream: what it settles
// holds for the bytes behind it. Fails the session on nonsense. With the session lock held.
void KbzCtrlOnRecv(KbzSession* session, int socketId, std::span<const uint8_t> message);

// The client's first message; again after a reconnect that came before the answer.
void KbzCtrlSendInit(KbzSession* session);
