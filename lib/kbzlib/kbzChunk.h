// Framing: how messages travel over a byte stream.
//
// A message is cut into chunks, and the chunks of several channels take turns. All fields are
// big-endian.
//
//     offset  size  chunk header
//     0       1     channel id below 256, else 0 and an extension has it
//     1       1     flags (KbzChunkFlags)
//     2       2     data length - 1; 0 with EMPTY or LEN32
//     4       4     with LEN32: data length - 1
//     4 or 8  8..   with EXT: extensions, up to the one marked as the last
//
//     offset  size  extension
//     0       1     type (KbzChunkExt)
//     1       1     0x80 data follows, 0x40 the last one
//     2       2     data length - 1
//     4       n     data; both known types have 4 bytes
//
// With channel resync each chunk tells the sequence number of its message and acknowledges the
// peer's (KBZ_CHUNK_EXT_MPT: 2 bytes ackSeq, the next one expected, and 2 bytes seq). Numbers count
// messages of one channel, wrap at 65,536 and are compared in serial order. A chunk with these
// numbers and no data only acknowledges.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "lib/kbzlib/kbzMsgBuffer.h"

struct KbzChannel;
struct KbzSession;

enum KbzChunkFlags : uint8_t {
    KBZ_CHUNK_FLAG_LAST = 0x80,   // ends the message
    KBZ_CHUNK_FLAG_LEN32 = 0x40,  // more than 65,536 bytes
    KBZ_CHUNK_FLAG_EXT = 0x20,
    KBZ_CHUNK_FLAG_EMPTY = 0x08,
    KBZ_CHUNK_FLAG_INLINE_CTRL = 0x04,  // a control message, on the channel that it concerns
};
enum KbzChunkExt : uint8_t {
    KBZ_CHUNK_EXT_CHANNEL_ID = 1,
    KBZ_CHUNK_EXT_MPT = 2,
};

inline constexpr uint32_t kKbzMaxShortChunk = 65536;
inline constexpr uint32_t kKbzMaxChunkHeader = 24;  // of those that are built here

struct KbzMptFields {
    uint16_t seq;
    uint16_t ackSeq;
};

// a comes before b, within half the range.
inline bool KbzSeqPrecedes(uint16_t a, uint16_t b) { return static_cast<uint16_t>(a - b) >= 32768; }
struct KbzSeqLess {
    bool operator()(uint16_t a, uint16_t b) const { return KbzSeqPrecedes(a, b); }
};

struct KbzBuiltChunk {
    uint8_t header[kKbzMaxChunkHeader];
    uint32_t headerLength;
    uint32_t dataLength;
    uint64_t remaining;  // of the message, after this chunk
};
KbzBuiltChunk KbzBuildChunkHeader(uint32_t channelId, bool inlineCtrl, uint64_t remaining,
                                  uint64_t maxChunkLength, std::optional<KbzMptFields> mpt);

struct KbzChunkHeader {
    uint32_t channelId;
    uint8_t flags;
    uint32_t headerLength;
    uint64_t dataLength;
    std::optional<KbzMptFields> mpt;
    uint64_t consumed;  // data bytes parsed so far
};
enum class KbzHeaderStatus { Complete, Incomplete, Malformed };
KbzHeaderStatus KbzParseChunkHeader(const uint8_t* bytes, size_t length, KbzChunkHeader* header);

// A message that is coming in.
struct KbzRecvMsg {
    uint32_t channelId = 0;
    int socketId = 0;
    std::optional<KbzMptFields> mpt;  // of its first chunk
    bool inlineCtrl = false;
    KbzMsgBufferPtr buffer;

    // Its bytes aren't payload.
    bool IsNotCounted() const { return channelId == 0 || inlineCtrl; }
};

// The receiving side of one byte stream. The chunks of a message all come over the same one.
struct KbzRecvState {
    explicit KbzRecvState(int id) : socketId(id) {}

    static constexpr uint32_t kSize = 65536;
    const int socketId;
    const std::unique_ptr<uint8_t[]> buffer = std::make_unique_for_overwrite<uint8_t[]>(kSize);
    uint32_t leftover = 0;  // bytes of an incomplete header at the start of the buffer
    bool inChunk = false;
    bool drop = false;  // the current chunk's data
    KbzChunkHeader header{};
    std::unordered_map<uint32_t, KbzRecvMsg> channelMessageMap;  // unfinished messages
};
// Frees the state and returns how many payload bytes of unfinished messages were lost with it.
uint64_t KbzRecvState_Destroy(std::unique_ptr<KbzRecvState> state);

// Takes in what a stream has brought and hands each finished message on. Called with the session
// lock held. Returns KBZ_SUCCESS, KBZ_PROTOCOL_ERROR or KBZ_NO_MEMORY. `usefulBytes` counts
// payload, `leftover` are the bytes at the end that must come again, with more behind them.
int32_t KbzRecvParseMessage(KbzSession* session, KbzRecvState* state, const uint8_t* bytes,
                            size_t length, uint64_t* usefulBytes, uint32_t* leftover);

// The peer has the `count` oldest messages of the channel. With the session lock held.
void KbzOnMPTAck(KbzChannel* channel, uint32_t count);
