/*
 * Splits outgoing messages into chunks with compact headers, and puts incoming bytes back together
 * into messages. On the sending side KbzBuildChunkHeader encodes one chunk header at a time. On
 * the receiving side KbzRecvParseMessage alternates between reading a header, which BeginChunk
 * judges, and taking data, which TakeData appends to the channel's unfinished message.
 * KbzRecvState carries the current header and those unfinished messages from call to call, so
 * input may break off anywhere. With channel resync, finished messages pass in sequence order, and
 * the acknowledgements that come with chunks let KbzOnMPTAck release messages this side has sent.
 */
#include "lib/kbzlib/kbzChunk.h"

#include <algorithm>

#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr uint32_t kExtHeaderSize = 4;
constexpr uint32_t kExtDataSize = 4;
// Without this bit an extension has no data, whatever its length field says.
constexpr uint8_t kExtHasData = 0x80;
constexpr uint8_t kExtLast = 0x40;

}  // namespace

// The header is a channel byte, a flags byte and a 16-bit length, then an optional 32-bit length
// and up to two extensions of 8 bytes. The longest form is 4 + 4 + 8 + 8 = 24 bytes, so
// chunk.header must have room for that many.
KbzBuiltChunk KbzBuildChunkHeader(uint32_t channelId, bool inlineCtrl, uint64_t remaining,
                                  uint64_t maxChunkLength, std::optional<KbzMptFields> mpt) {
    // Zeroing matters: the channel byte stays 0 when the ID goes into an extension, and the 16-bit
    // length stays 0 when it isn't used.
    KbzBuiltChunk chunk{};
    // The UINT32_MAX bound keeps the cast from losing bits. With 100000 bytes remaining and a
    // limit of 60000, this chunk carries 60000 and 40000 remain, so it isn't the last.
    chunk.dataLength = static_cast<uint32_t>(
        std::min({remaining, maxChunkLength, static_cast<uint64_t>(UINT32_MAX)}));
    chunk.remaining = remaining - chunk.dataLength;

    uint8_t flags = inlineCtrl ? KBZ_CHUNK_FLAG_INLINE_CTRL : 0;
    uint8_t* at = chunk.header + 4;
    // Lengths are stored less one, so 300 goes out as 299. Zero can't be written that way and
    // needs the EMPTY flag instead.
    if (chunk.dataLength > kKbzMaxShortChunk) {
        flags |= KBZ_CHUNK_FLAG_LEN32;
        StoreBigEndian<uint32_t>(at, chunk.dataLength - 1);
        at += 4;
    } else if (chunk.dataLength == 0) {
        flags |= KBZ_CHUNK_FLAG_EMPTY;
    } else {
        StoreBigEndian<uint16_t>(chunk.header + 2, static_cast<uint16_t>(chunk.dataLength - 1));
    }
    // An empty message is thus a single chunk with both EMPTY and LAST set.
    if (chunk.remaining == 0) {
        flags |= KBZ_CHUNK_FLAG_LAST;
    }

    // Writes at the cursor and moves it on, so extensions land after the 32-bit length if there is
    // one. The parser reads on until it meets the last bit, so exactly the final extension must
    // have it.
    const auto addExtension = [&](KbzChunkExt type, uint32_t value, bool last) {
        at[0] = type;
        at[1] = kExtHasData | (last ? kExtLast : 0);
        StoreBigEndian<uint16_t>(at + 2, kExtDataSize - 1);
        StoreBigEndian<uint32_t>(at + kExtHeaderSize, value);
        at += kExtHeaderSize + kExtDataSize;
        flags |= KBZ_CHUNK_FLAG_EXT;
    };
    // IDs up to 255 fit the channel byte. From 256 on the ID goes into an extension, which is the
    // final one only if no MPT extension follows.
    if (channelId < 256) {
        chunk.header[0] = static_cast<uint8_t>(channelId);
    } else {
        addExtension(KBZ_CHUNK_EXT_CHANNEL_ID, channelId, !mpt.has_value());
    }
    if (mpt.has_value()) {
        // The acknowledgement takes the high half: ackSeq 2 and seq 5 give 0x00020005, sent as 00
        // 02 00 05. The parser therefore reads ackSeq at offset 0 and seq at offset 2.
        addExtension(KBZ_CHUNK_EXT_MPT, static_cast<uint32_t>(mpt->ackSeq) << 16 | mpt->seq, true);
    }
    // The flags can be stored only now, since the length, the end of the message and the
    // extensions each add to them.
    chunk.header[1] = flags;
    chunk.headerLength = static_cast<uint32_t>(at - chunk.header);
    if (mpt.has_value()) {
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) %s: Channel %u flags %x chunkLen %u headerLen %u remaining %u seq %u "
                "ackSeq %u\n",
                __func__, channelId, flags, chunk.dataLength, chunk.headerLength,
                static_cast<uint32_t>(chunk.remaining), mpt->seq, mpt->ackSeq);
    }
    return chunk;
}

// Always parses from the first byte of a header. After Incomplete the caller must come back with
// the same bytes and more behind them. The fields of header are overwritten along the way and mean
// something only after Complete.
KbzHeaderStatus KbzParseChunkHeader(const uint8_t* bytes, size_t length, KbzChunkHeader* header) {
    if (length < 4) {
        return KbzHeaderStatus::Incomplete;
    }
    *header = {.channelId = bytes[0], .flags = bytes[1]};
    size_t at = 4;
    if ((header->flags & KBZ_CHUNK_FLAG_LEN32) != 0) {
        if (length - at < 4) {
            return KbzHeaderStatus::Incomplete;
        }
        // Widened before adding, since a stored 0xFFFFFFFF means 2^32 bytes, which 32 bits can't
        // hold.
        header->dataLength = static_cast<uint64_t>(LoadBigEndian<uint32_t>(bytes + at)) + 1;
        at += 4;
    } else if ((header->flags & KBZ_CHUNK_FLAG_EMPTY) == 0) {
        header->dataLength = static_cast<uint64_t>(LoadBigEndian<uint16_t>(bytes + 2)) + 1;
    }

    uint32_t extLength = 0;
    bool last = (header->flags & KBZ_CHUNK_FLAG_EXT) == 0;
    // Each step checks the remaining length before moving on, so `at` never passes `length` and
    // the unsigned subtraction can't wrap.
    while (!last) {
        if (length - at < kExtHeaderSize) {
            return KbzHeaderStatus::Incomplete;
        }
        const uint8_t type = bytes[at];
        const uint8_t flags = bytes[at + 1];
        extLength = (flags & kExtHasData) != 0 ? LoadBigEndian<uint16_t>(bytes + at + 2) + 1u : 0;
        at += kExtHeaderSize;
        // Tested before waiting for the data, so a header that can't become valid is refused at
        // once. Longer data is accepted, and only its first four bytes are read. Extensions of
        // other types are skipped by their length.
        if ((type == KBZ_CHUNK_EXT_CHANNEL_ID || type == KBZ_CHUNK_EXT_MPT) &&
            extLength < kExtDataSize) {
            KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) %s: Bad Chunk header!\n", __func__);
            return KbzHeaderStatus::Malformed;
        }
        if (length - at < extLength) {
            return KbzHeaderStatus::Incomplete;
        }
        // Replaces the ID taken from the channel byte.
        if (type == KBZ_CHUNK_EXT_CHANNEL_ID) {
            header->channelId = LoadBigEndian<uint32_t>(bytes + at);
        } else if (type == KBZ_CHUNK_EXT_MPT) {
            header->mpt = {.seq = LoadBigEndian<uint16_t>(bytes + at + 2),
                           .ackSeq = LoadBigEndian<uint16_t>(bytes + at)};
        }
        at += extLength;
        last = (flags & kExtLast) != 0;
    }
    header->headerLength = static_cast<uint32_t>(at);
    if (header->mpt.has_value()) {
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) %s: ChannelId %u flags %x ChunkDataLen %u ExtDataLen %u MPT headers: "
                "seq %u ackSeq %u\n",
                __func__, header->channelId, header->flags,
                static_cast<uint32_t>(header->dataLength), extLength, header->mpt->seq,
                header->mpt->ackSeq);
    }
    return KbzHeaderStatus::Complete;
}

// Takes ownership, so the unfinished messages are freed with the state. Returns how many of their
// bytes were of the counted kind: TakeData reported these as useful, but no complete message will
// ever deliver them.
uint64_t KbzRecvState_Destroy(std::unique_ptr<KbzRecvState> state) {
    uint64_t lost = 0;
    for (const auto& [_, message] : state->channelMessageMap) {
        lost += message.IsNotCounted() ? 0 : message.buffer->length;
    }
    return lost;
}

// ---- Receiving -------------------------------------------------------------------------------

namespace {

// What a session holds for its peer: unfinished and early messages, and those that the program
// hasn't given back. The peer can't be held back instead, since its acknowledgements come the same
// way, and the program may wait for them.
constexpr uint64_t kMaxHeldBytes = uint64_t{512} << 20;

// Callers create or grow the buffer first and ask afterwards, so the total can pass the limit by
// one such step before the session fails. Exactly 536870912 bytes still pass.
bool HoldsTooMuch(const KbzSession* session) {
    if (session->heldBytes <= kMaxHeldBytes) {
        return false;
    }
    KBZ_LOG(KBZ_LOG_ERROR,
            "KBZ: (ERROR) The peer's messages fill the memory, session: %p, sessionId: %d, bytes: "
            "%lu\n",
            static_cast<const void*>(session), session->sessionId, session->heldBytes.load());
    return true;
}

// Notes over which transport the peer sends.
void TrackTransport(KbzSession* session, const KbzRecvMsg& message) {
    KbzSessionSockets& sockets = session->sockets;
    if (sockets.backends.empty() || message.channelId == KBZ_CTRL_CHANNEL_ID) {
        return;
    }
    const KbzTransportKind kind = KbzSocketTransportKind(session, message.socketId);
    // Active stands here for a socket that matches no backend, and peerActive then keeps its
    // earlier value.
    if (kind == KbzTransportKind::Active) {
        KBZ_LOG(KBZ_LOG_WARN,
                "KBZ: %s: channel %u message seq %u: could not find AsockBackend; will not track "
                "traffic type.\n",
                __func__, message.channelId, message.mpt.has_value() ? message.mpt->seq : 0u);
    } else if (kind != sockets.peerActive) {
        sockets.peerActive = kind;
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Detected change in peer active transport type to [%s].\n",
                __func__, kind == KbzTransportKind::TCP ? "TCP" : "UDP");
    }
}

// A message is complete: hands it on, and what it was holding up, or keeps it for its turn.
void QueueRecvMessage(KbzSession* session, KbzChannel* channel, KbzRecvMsg message) {
    TrackTransport(session, message);
    // Without sequence numbers there is nothing to sort by, so messages go on as they arrive.
    if (!session->HasCap(KBZ_CAP_CHANNEL_RESYNC) || !message.mpt.has_value()) {
        KbzChannelQueueRecvMsg(channel, std::move(message));
        return;
    }
    // Set before the duplicate check, so that a message that came twice is acknowledged as well
    // and the peer can stop sending it.
    channel->owesMptAck = true;
    const uint16_t seq = message.mpt->seq;
    if (KbzSeqPrecedes(seq, channel->rcvNxt)) {
        return;  // it came whole over another socket meanwhile
    }
    if (seq != channel->rcvNxt) {
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) %s: channel %u out of order seq %u > rcvNxt %u; saving in reassembly "
                "queue.\n",
                __func__, channel->channelId, seq, channel->rcvNxt);
        // If the same number is already waiting, try_emplace keeps the first copy and this one is
        // freed on return.
        channel->reassemblyQueue.try_emplace(seq, std::move(message));
        return;
    }
    // Handing a message on may close the channel, which is then out of the session's list.
    const KbzRef<KbzChannel> ref(channel, KbzRefTag::EventData);
    // Moved on before the message is handed over, so whatever that call sets off already sees it
    // as received.
    channel->rcvNxt++;
    KbzChannelQueueRecvMsg(channel, std::move(message));
    auto& waiting = channel->reassemblyQueue;
    // Stops at the first gap. If 5 arrives while 6, 7 and 9 wait, then 5, 6 and 7 are handed on,
    // rcvNxt becomes 8, and 9 stays.
    while (!waiting.empty() && !KbzSeqPrecedes(channel->rcvNxt, waiting.begin()->first)) {
        // Taken out of the map before it is handed on, so the loop holds no iterator into a queue
        // that the call might change.
        auto next = waiting.extract(waiting.begin());
        if (next.key() == channel->rcvNxt) {
            channel->rcvNxt++;
            KbzChannelQueueRecvMsg(channel, std::move(next.mapped()));
        } else {
            KBZ_LOG(KBZ_LOG_WARN,
                    "KBZ: %s: channel %u reassembly queue seq %u < rcvNxt %u; indicates duplicate "
                    "seq; popping but ignoring.\n",
                    __func__, channel->channelId, next.key(), channel->rcvNxt);
        }
    }
}

// What the sequence numbers of a chunk say. `drop` is set for a message that has come before.
int32_t CheckSequence(KbzSession* session, KbzChannel* channel, const KbzChunkHeader& header,
                      const KbzRecvMsg* continued, bool* drop) {
    // Once resync is negotiated each chunk must have an MPT header. The one exception is the
    // control channel on the agent's side, and it ends with the first chunk that has one, which
    // sets peerConfirmed.
    if (!header.mpt.has_value()) {
        // A client that hasn't had the agent's answer begins anew on its next connection.
        if (channel->channelId == KBZ_CTRL_CHANNEL_ID && session->IsAgent() &&
            !session->peerConfirmed) {
            return KBZ_SUCCESS;
        }
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: %s: Received a chunk without MPT header when we already negotiated channel "
                "resync!\n",
                __func__);
        return KBZ_PROTOCOL_ERROR;
    }
    session->peerConfirmed = true;
    const auto [seq, ackSeq] = *header.mpt;
    // Chunks with data must carry the number of the message they continue. Those without data are
    // mere acknowledgements and may come in between.
    if (header.dataLength > 0 && continued != nullptr &&
        (!continued->mpt.has_value() || continued->mpt->seq != seq)) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: %s: The MPT Seq of a chunk is inconsistent with those of previous chunks for "
                "message seq %u ackSeq %u\n",
                __func__, seq, ackSeq);
        return KBZ_PROTOCOL_ERROR;
    }
    // An old message isn't an error, and the check goes on to ackSeq, which can be new even if the
    // data is not.
    if (KbzSeqPrecedes(seq, channel->rcvNxt)) {
        KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) %s: channel %u old or duplicate seq %u < rcvNxt %u\n",
                __func__, channel->channelId, seq, channel->rcvNxt);
        *drop = true;
        // The peer sends it again because it hasn't had the acknowledgement.
        channel->owesMptAck |= header.dataLength > 0;
    }
    // ackSeq is the number the peer expects next, so it is valid from sndUna to sndNxt inclusive.
    // Values outside that range are ignored without failing the session.
    if (KbzSeqPrecedes(ackSeq, channel->sndUna) || KbzSeqPrecedes(channel->sndNxt, ackSeq)) {
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) %s: channel %u Received old or advanced ackSeq %u (sndUna %u sndNxt "
                "%u)\n",
                __func__, channel->channelId, ackSeq, channel->sndUna, channel->sndNxt);
    } else if (ackSeq != channel->sndUna) {
        // Kept in 16 bits so that it survives wraparound: from sndUna 65534 to ackSeq 1 makes 3,
        // for the messages 65534, 65535 and 0.
        const uint16_t count = ackSeq - channel->sndUna;
        channel->sndUna = ackSeq;
        KbzOnMPTAck(channel, count);
    }
    return KBZ_SUCCESS;
}

// Decides what becomes of a new chunk's data. Nothing is kept of what will be dropped: a peer could
// otherwise fill the memory with chunks for channels that don't exist.
int32_t BeginChunk(KbzSession* session, KbzRecvState* state) {
    const KbzChunkHeader& header = state->header;
    auto& messages = state->channelMessageMap;
    const auto continued = messages.find(header.channelId);
    KbzChannel* const channel = KbzFindChannelById(session, header.channelId);
    // A chunk for an unknown channel doesn't end the session. Its data still has to be read past
    // to reach the next header.
    state->drop = channel == nullptr;
    if (channel == nullptr) {
        KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) %s: Received a chunk on an unknown channelId %u\n",
                __func__, header.channelId);
    } else if (session->HasCap(KBZ_CAP_CHANNEL_RESYNC)) {
        // An acknowledgement can carry a channel's close further through KbzOnMPTAck, so the
        // reference keeps the channel alive during the check.
        const KbzRef<KbzChannel> ref(channel, KbzRefTag::EventData);
        const int32_t status =
            CheckSequence(session, channel, header,
                          continued != messages.end() ? &continued->second : nullptr, &state->drop);
        if (status != KBZ_SUCCESS) {
            messages.erase(header.channelId);
            return status;
        }
    }
    // With an MPT header, no data means no message. Without one, an empty chunk is part of a
    // message and has to be finished by TakeData.
    state->inChunk = !header.mpt.has_value() || header.dataLength > 0;
    if (!state->inChunk) {
        return KBZ_SUCCESS;  // an acknowledgement
    }
    if (state->drop) {
        // Also discards what earlier chunks brought, for instance when the same message has
        // meanwhile come whole over another socket.
        messages.erase(header.channelId);
        return KBZ_SUCCESS;
    }
    if (continued == messages.end()) {
        // The length of a message is known when it is a single chunk, but a peer's word alone is no
        // reason for a large allocation.
        const uint64_t initial = session->config.channelRecvBufInitialSize;
        // If the initial size were 4096, a single chunk of 100 bytes would get a buffer of 100,
        // and one of a million would start at 4096 and grow as data really arrives.
        const bool whole = (header.flags & KBZ_CHUNK_FLAG_LAST) != 0;
        // Socket, sequence number and control marking are fixed by the first chunk; later ones
        // only add data.
        KbzRecvMsg message = {
            .channelId = header.channelId,
            .socketId = state->socketId,
            .mpt = header.mpt,
            .inlineCtrl = (header.flags & KBZ_CHUNK_FLAG_INLINE_CTRL) != 0 &&
                          session->HasCap(KBZ_CAP_CHANNEL_RESYNC),
            .buffer = KbzMsgBuffer_Create(whole ? std::min(header.dataLength, initial) : initial,
                                          &session->heldBytes),
        };
        if (message.buffer == nullptr || HoldsTooMuch(session)) {
            return KBZ_NO_MEMORY;
        }
        messages.emplace(header.channelId, std::move(message));
    }
    return KBZ_SUCCESS;
}

// Takes in as much of a chunk's data as there is.
int32_t TakeData(KbzSession* session, KbzRecvState* state, const uint8_t* bytes, size_t length,
                 uint64_t* usefulBytes, size_t* taken) {
    // A chunk may be spread over many calls, and the input may hold more than the chunk. With 1000
    // bytes of data, 600 consumed and 700 at hand, 400 are taken and the other 300 are left for
    // the next header.
    KbzChunkHeader& header = state->header;
    *taken = static_cast<size_t>(std::min<uint64_t>(header.dataLength - header.consumed, length));
    header.consumed += *taken;
    const auto message = state->channelMessageMap.find(header.channelId);
    // The channel can be gone since the chunk began.
    const bool drop = state->drop || message == state->channelMessageMap.end();
    // A dropped chunk has no message to ask, so the header decides: control data is left out and
    // other data counts, even though it is thrown away.
    const bool counted = drop ? header.channelId != KBZ_CTRL_CHANNEL_ID &&
                                    !((header.flags & KBZ_CHUNK_FLAG_INLINE_CTRL) != 0 &&
                                      session->HasCap(KBZ_CAP_CHANNEL_RESYNC))
                              : !message->second.IsNotCounted();
    *usefulBytes += counted ? *taken : 0;
    if (!drop) {
        KbzMsgBufferPtr& buffer = message->second.buffer;
        // Checked before appending, so a message never grows beyond the maximum. Exactly
        // KBZ_MAX_MESSAGE is allowed.
        if (buffer->length + *taken > KBZ_MAX_MESSAGE) {
            return KBZ_PROTOCOL_ERROR;
        }
        if (!KbzMsgBuffer_Append(buffer, bytes, *taken) || HoldsTooMuch(session)) {
            return KBZ_NO_MEMORY;
        }
    }
    if (header.consumed < header.dataLength) {
        return KBZ_SUCCESS;
    }
    state->inChunk = false;
    // Without LAST the message stays in the map until its channel's next chunk, and chunks of
    // other channels may come in between.
    if (!drop && (header.flags & KBZ_CHUNK_FLAG_LAST) != 0) {
        // Taken out of the map before it is handed on, so the channel's next chunk begins a new
        // message.
        KbzRecvMsg whole = std::move(message->second);
        state->channelMessageMap.erase(message);
        KbzMsgBuffer_Trim(whole.buffer);
        // Looked up afresh, because the channel may have gone since the chunk began. The message
        // is then simply freed.
        if (KbzChannel* const channel = KbzFindChannelById(session, header.channelId)) {
            QueueRecvMessage(session, channel, std::move(whole));
        }
    }
    return KBZ_SUCCESS;
}

}  // namespace

// Chunk data is taken in however little there is, so only an incomplete header is ever left over.
// The caller must put those leftover bytes in front of the next input. After any result but
// KBZ_SUCCESS parsing has stopped midway, and usefulBytes covers only what was taken until then.
int32_t KbzRecvParseMessage(KbzSession* session, KbzRecvState* state, const uint8_t* bytes,
                            size_t length, uint64_t* usefulBytes, uint32_t* leftover) {
    *usefulBytes = 0;
    *leftover = 0;
    // An empty message ends without any data, so the loop goes on until its chunk is dealt with.
    while (length > 0 || state->inChunk) {
        size_t taken = 0;
        int32_t status;
        if (state->inChunk) {
            // The input ended within a chunk. inChunk stays set, so the next call goes on with its
            // data instead of looking for a header.
            if (length == 0 && state->header.consumed < state->header.dataLength) {
                break;
            }
            status = TakeData(session, state, bytes, length, usefulBytes, &taken);
        } else {
            switch (KbzParseChunkHeader(bytes, length, &state->header)) {
                case KbzHeaderStatus::Malformed:
                    KBZ_LOG(KBZ_LOG_WARN, "KBZ: %s: Couldn't parse chunk header!\n", __func__);
                    return KBZ_PROTOCOL_ERROR;
                case KbzHeaderStatus::Incomplete:
                    KBZ_LOG(KBZ_LOG_TRACE,
                            "KBZ: (TRACE) %s: Incomplete chunk header, %u bytes leftover\n",
                            __func__, static_cast<uint32_t>(length));
                    // A header as large as the whole buffer would never be complete.
                    if (length >= KbzRecvState::kSize) {
                        return KBZ_PROTOCOL_ERROR;
                    }
                    *leftover = static_cast<uint32_t>(length);
                    return KBZ_SUCCESS;
                case KbzHeaderStatus::Complete:
                    break;
            }
            taken = state->header.headerLength;
            status = BeginChunk(session, state);
        }
        if (status != KBZ_SUCCESS) {
            return status;
        }
        bytes += taken;
        length -= taken;
    }
    return KBZ_SUCCESS;
}

// Releases the `count` oldest numbered messages, first from unacked and then from those put back
// in the queue. CheckSequence has already moved sndUna.
void KbzOnMPTAck(KbzChannel* channel, uint32_t count) {
    KbzSession* const session = channel->session.Get();
    uint64_t delivered = 0;
    // After a reconnect some of what the peer has is in the queue again.
    size_t requeued = 0;
    for (; count > 0; count--) {
        KbzMsgPtr message;
        if (!channel->unacked.empty()) {
            message = std::move(channel->unacked.front());
            channel->unacked.pop_front();
        } else {
            // Messages acknowledged earlier and those without MPT have no part in the count. The
            // index is kept between rounds, since everything before it has been dealt with.
            while (requeued < channel->queue.size() &&
                   (channel->queue[requeued]->acked || !channel->queue[requeued]->useMpt)) {
                requeued++;
            }
            // A message that has no number yet can't have been acknowledged, so the rest of the
            // count is let go.
            if (requeued == channel->queue.size() || !channel->queue[requeued]->hasSeq) {
                break;
            }
            KbzMsg& next = *channel->queue[requeued];
            if (next.sent > 0) {
                // The peer waits for the end of this message, whose content it will drop.
                next.acked = true;
                // Leaves at most the final byte to send: with 300 of 1000 bytes sent, `sent` jumps
                // to 999. The message stays queued and isn't completed or counted as delivered
                // here.
                next.sent = std::max(next.sent, next.length - 1);
                continue;
            }
            message = std::move(channel->queue[requeued]);
            channel->queue.erase(channel->queue.begin() + static_cast<ptrdiff_t>(requeued));
            // Only messages taken from the queue are subtracted; those from unacked are not.
            channel->queuedBytes -= message->length;
        }
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) %s: Channel %u SndUna %u SndNxt %u. Freeing a KbzMPTMessage of %u "
                "bytes\n",
                __func__, channel->channelId, channel->sndUna, channel->sndNxt, message->length);
        // Read before the message is moved away in the next step.
        delivered += message->length;
        KbzCompleteMsg(channel, std::move(message), KBZ_SUCCESS);
    }
    // One event reports the sum, so messages of 100, 200 and 50 bytes give a single call with 350.
    // The event holds its own reference, which keeps the channel valid until the callback has run.
    if (delivered > 0 && channel->events.onDelivered != nullptr) {
        KbzQueueEvent(session->instance.Get(), channel->plugin,
                      {.kind = KbzEvChannelOnDelivered,
                       .run =
                           [](KbzEvent& event) {
                               auto* const to = static_cast<KbzChannel*>(event.object1.Get());
                               to->events.onDelivered(to, event.length, to->clientData);
                           },
                       .object1 = {channel, KbzRefTag::Event},
                       .length = delivered});
    }
    if (!channel->queue.empty()) {
        KbzScheduleChannel(channel);  // it may have waited for a sequence number
    }
    // Comes after the completions above, so the close sees the released messages as gone.
    KbzContinueChannelClose(channel);
    KbzPostWork(session->instance.Get(), session);  // a session that closes may go on with it
}
