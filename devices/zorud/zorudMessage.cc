/*
 * Turns a ZORUDMessage into the 64 header bytes of a message and back. Building allocates the
 * whole message at once, and the caller fills in what follows the header. Parsing picks the fields
 * out and judges none of them, so that is left to its caller. Both use the same offsets, and a
 * change to one direction has to be made in the other.
 */
#include "devices/zorud/zorudMessage.h"

#include <algorithm>

#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr size_t kLengthOffset = 12, kNextHeaderOffset = 14, kHopLimitOffset = 15;
constexpr size_t kSourceGIDOffset = 16, kTargetGIDOffset = 32;
constexpr size_t kOpcodeOffset = 48, kFlagsOffset = 52, kSyndromeOffset = 56, kSourceOffset = 60;

// What the payload length counts besides the payload.
constexpr size_t kTransportSize = 16, kRoutableSize = 8, kDatagramSize = 8, kValueSize = 4;
constexpr uint8_t kUDP = 17, kGlobalRoute = 27;

}  // namespace

std::vector<uint8_t> ZORUD_BuildMessage(const ZORUDMessage& message, bool isRoutable,
                                        size_t extraSize, size_t payloadSize) {
    std::vector<uint8_t> bytes(kZORUDMessageHeader + extraSize + payloadSize);
    // Packs a byte and a 24-bit number into one word: opcode 100 for queue pair 5 becomes
    // 0x64000005. Higher bits of the number are dropped, so they can't spill into the byte.
    const auto store = [&](size_t offset, uint8_t high, uint32_t low) {
        StoreBigEndian(&bytes[offset], static_cast<uint32_t>(high) << 24 | (low & kZORUD24Bits));
    };
    const bool hasValue = (message.flags & (ZORUD_MSG_IMMEDIATE | ZORUD_MSG_INVALIDATE)) != 0;
    StoreBigEndian(&bytes[kZORUDIPOffset], 6u << 28 | (message.classAndFlow & 0xFFFFFFF));
    // A routable datagram with immediate data and 5 bytes of payload counts 16 + 8 + 8 + 4 + 8 =
    // 44. The padding to a multiple of 4 is only counted, not allocated above.
    StoreBigEndian(
        &bytes[kLengthOffset],
        static_cast<uint16_t>(kTransportSize + (isRoutable ? kRoutableSize : 0) +
                              (message.opcode == ZORUD_MSG_DATAGRAM ? kDatagramSize : 0) +
                              (hasValue ? kValueSize : 0) + (payloadSize + 3) / 4 * 4));
    bytes[kNextHeaderOffset] = isRoutable ? kUDP : kGlobalRoute;
    bytes[kHopLimitOffset] = message.hopLimit;
    std::copy(message.source.begin(), message.source.end(), &bytes[kSourceGIDOffset]);
    std::copy(message.target.begin(), message.target.end(), &bytes[kTargetGIDOffset]);
    store(kOpcodeOffset, message.opcode, message.targetQP);
    store(kFlagsOffset, message.flags, message.psn);
    store(kSyndromeOffset, message.syndrome, message.response);
    StoreBigEndian(&bytes[kSourceOffset], message.sourceQP);
    return bytes;
}

// The span's fixed extent leaves it to the caller to have a full header at hand.
ZORUDMessage ZORUD_ParseMessage(std::span<const uint8_t, kZORUDMessageHeader> bytes) {
    const auto load = [&](size_t offset) { return LoadBigEndian<uint32_t>(&bytes[offset]); };
    ZORUDMessage message = {.classAndFlow = load(kZORUDIPOffset) & 0xFFFFFFF,
                            .hopLimit = bytes[kHopLimitOffset],
                            .opcode = bytes[kOpcodeOffset],
                            .targetQP = load(kOpcodeOffset) & kZORUD24Bits,
                            .flags = bytes[kFlagsOffset],
                            .psn = load(kFlagsOffset) & kZORUD24Bits,
                            .syndrome = bytes[kSyndromeOffset],
                            .response = load(kSyndromeOffset) & kZORUD24Bits,
                            .sourceQP = load(kSourceOffset)};
    std::copy_n(&bytes[kSourceGIDOffset], message.source.size(), message.source.begin());
    std::copy_n(&bytes[kTargetGIDOffset], message.target.size(), message.target.begin());
    return message;
}
