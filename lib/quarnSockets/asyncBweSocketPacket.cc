// What two estimating sockets say to each other, and what became of each packet.
//
// The stream is a sequence of 16-bit words, big-endian, and payload:
//
//     bits    data                                         acknowledgement
//     15      0                                            1
//     14      the sender is emptying the line to measure its round trip
//     13      and few enough of its packets are on their way
//     12      an acknowledgement is wanted                 0
//     11..8   length, high bits                            0
//     7..0    length, low bits                             packets
//
// A data word is followed by as many bytes of payload as it says. One without any is a probe, and
// an acknowledgement of no packets answers it. Other acknowledgements count packets that wanted
// one, in their order.
#include <algorithm>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/panic/panic.h"
#include "lib/quarnSockets/asyncBweSocketInt.h"

namespace {

// Turns what is owed to the peer into words, parses the peer's stream, and keeps a record of each
// sent packet from which round trips and rate samples come. BweComposeControlWords works off
// `owed`; BweParseReceived adds to it, and hands acknowledgements to BwePacketAcked, which looks
// up what BwePacketSent noted. Since an acknowledgement is only a count, BwePacketSent has to run
// once for each packet that wants one, in the order in which they go out. The results go on to the
// rate and window calls.
enum WordBits : uint16_t {
    WordAck = 0x8000,
    WordProbesRtt = 0x4000,
    WordDrained = 0x2000,
    WordWantsAck = 0x1000,
    WordLength = 0x0FFF,
    WordCount = 0x00FF,
};

uint16_t Flags(const AsyncBweSocket* sock) {
    if (!sock->estimating) {
        return 0;
    }
    return static_cast<uint16_t>((sock->cc.probesRtt ? WordProbesRtt : 0) |
                                 (BweCCIsDrained(sock) ? WordDrained : 0));
}

void ProbeAcked(AsyncBweSocket* sock, double now) {
    sock->counters.probeAcksReceived++;
    const double sent = std::exchange(sock->probeSendTime, 0);
    // `sent` is 0 when no probe was on its way, and the default estimationStart of 0 would let
    // that pass the first test alone.
    if (sent >= sock->estimationStart && sent > 0 && now > sent) {
        BweRtoUpdate(sock, now - sent);
        BweMinRttUpdate(sock, 0, BweRttSource::Probe, now - sent, now);
    }
}

// Both kinds of word carry the peer's flags, so these are taken first. 0x8003 acknowledges three
// packets, 0x8000 answers a probe, and 0x14BA announces 1210 bytes that want an acknowledgement.
void TakeWord(AsyncBweSocket* sock, uint16_t word, double now) {
    BweParser& parser = sock->parser;
    BwePeerFlags(sock, (word & WordProbesRtt) != 0, (word & WordDrained) != 0, now);
    if ((word & WordAck) != 0) {
        const uint32_t count = word & WordCount;
        if (count > 0) {
            sock->counters.acksReceived += count;
            BwePacketAcked(sock, count, now);
        } else {
            ProbeAcked(sock, now);
        }
        return;
    }
    parser.wantsAck = (word & WordWantsAck) != 0;
    parser.payloadLeft = word & WordLength;
    parser.inPayload = parser.payloadLeft > 0;
    if (!parser.inPayload) {
        sock->counters.probesReceived++;
        sock->owed.probeAcks += parser.wantsAck;
    }
}

}  // namespace

// ---- Composing -------------------------------------------------------------------------------

size_t BweComposeControlWords(AsyncBweSocket* sock, std::span<uint8_t> room, double now) {
    BweOwed& owed = sock->owed;
    const uint16_t flags = Flags(sock);
    size_t used = 0;
    for (; owed.Any() && room.size() - used >= kBweWordSize; used += kBweWordSize) {
        uint16_t word = flags;
        if (owed.probes > 0) {
            word |= WordWantsAck;
            owed.probes--;
            sock->counters.probesSent++;
            sock->probeSendTime = sock->lastSendTime = now;
        } else if (owed.probeAcks > 0) {
            word |= WordAck;
            owed.probeAcks--;
            sock->counters.probeAcksSent++;
        } else {
            // The count has eight bits: 600 packets take three words, of 255, 255 and 90.
            const uint32_t count = std::min<uint32_t>(owed.acks, WordCount);
            word |= static_cast<uint16_t>(WordAck | count);
            owed.acks -= count;
            sock->counters.acksSent += count;
        }
        StoreBigEndian(&room[used], word);
    }
    return used;
}

// `length` must be from 1 to kBweMaxPacketSize: 0 would read as a probe, and 4096 is the bit of
// WordWantsAck.
void BweComposeDataHeader(AsyncBweSocket* sock, uint8_t* to, size_t length, bool wantsAck) {
    const auto flags = static_cast<uint16_t>(Flags(sock) | (wantsAck ? WordWantsAck : 0));
    StoreBigEndian(to, static_cast<uint16_t>(flags | length));
    sock->counters.dataSent++;
}

// ---- Parsing ---------------------------------------------------------------------------------

void BweParseReceived(AsyncBweSocket* sock, std::span<const uint8_t> bytes, double now) {
    BweParser& parser = sock->parser;
    size_t pos = 0;
    while (pos < bytes.size()) {
        if (!parser.inPayload) {
            if (!parser.haveFirst) {
                parser.first = bytes[pos++];
                parser.haveFirst = true;
                continue;
            }
            parser.haveFirst = false;
            TakeWord(sock, static_cast<uint16_t>(parser.first << 8 | bytes[pos++]), now);
            continue;
        }
        const size_t length = std::min(parser.payloadLeft, bytes.size() - pos);
        // These point into `bytes`, which has to stay unchanged until the payload is read.
        parser.segments.push_back({&bytes[pos], length});
        parser.unread += length;
        sock->counters.bytesReceived += length;
        pos += length;
        parser.payloadLeft -= length;
        if (parser.payloadLeft == 0) {
            parser.inPayload = false;
            sock->counters.dataReceived++;
            sock->owed.acks += parser.wantsAck;
        }
    }
}

// ---- The books -------------------------------------------------------------------------------

void BwePacketSent(AsyncBweSocket* sock, uint32_t size, double now) {
    BweFlight& flight = sock->flight;
    // The ring has one slot more than this, so the new packet never takes the slot of one on its
    // way.
    VERIFY(flight.InFlight() < kBweMaxWindow);
    sock->refreshPending = true;
    sock->lastCheckTime = sock->lastSendTime = now;
    if (flight.InFlight() == 0) {
        flight.newest.ackTime = 0;
    }
    BwePacketInfo& packet = flight.At(flight.lastSent + 1);
    packet.sendTime = now;
    packet.inFlightBefore = flight.InFlight();
    packet.previous = flight.newest;
    if (packet.previous.ackTime == 0) {
        // The line was idle: the time since the last acknowledgement says nothing about it.
        packet.previous.ackTime = now;
        // So a first packet's interval is at least one smoothed round trip: 1210 bytes and 0.1 s
        // give no more than 12,100 bytes/s.
        packet.previous.sendTime = now - sock->rto.rtt;
    }
    flight.lastSent++;
    flight.bytesSent += size;
    packet.bytesSent = flight.bytesSent;
    // After the counts, so that they include this packet, and before the copy, so that a limit set
    // in this call marks it.
    BweCCOnSend(sock, now);
    for (int i = 0; i < BweLimits; i++) {
        packet.limited[static_cast<size_t>(i)] = flight.limits[i].set;
    }
    sock->pacing.credit -= static_cast<double>(size) / sock->packetSize;
}

void BwePacketAcked(AsyncBweSocket* sock, uint32_t count, double now) {
    BweFlight& flight = sock->flight;
    const uint32_t seq = flight.lastAcked + count;
    // Such a count would lead to a slot whose packet was never sent or is long acknowledged;
    // nothing is changed then.
    if (count > flight.InFlight()) {
        WarningThrottled(
            &sock->badAcks, "BweSock: %d packet not at seq %u sndUna %u nAcks %u inflight %u.\n",
            static_cast<int>(sock->id), seq, flight.lastAcked, count, flight.InFlight());
        return;
    }
    // Only the last of the counted packets is measured; its byte count covers the others.
    const BwePacketInfo& packet = flight.At(seq);
    const bool measured = packet.sendTime >= sock->estimationStart;
    std::optional<BweRateSample> sample;
    if (measured && packet.previous.seq != 0) {
        // Acknowledgements that were held back arrive close together, so the longer of the two
        // gaps counts: 12,100 bytes sent over 10 ms and acknowledged over 2 ms give 1.21e6
        // bytes/s, not 6.05e6.
        const double interval = std::max(
            {packet.sendTime - packet.previous.sendTime, now - packet.previous.ackTime, 1e-6});
        const uint64_t delivered = packet.bytesSent - packet.previous.bytesSent;
        sample = {seq, seq - packet.previous.seq, delivered,
                  static_cast<double>(delivered) / interval, packet.limited};
    }
    flight.newest = {packet.sendTime, now, packet.bytesSent, seq};
    // With endSeq 10, an acknowledgement of 10 leaves the limit set and 11 clears it.
    for (auto& limit : flight.limits) {
        limit.set = limit.set && !BweSeqBefore(limit.endSeq, seq);
    }
    flight.lastAcked = seq;
    flight.bytesAcked = packet.bytesSent;
    if (measured) {
        const double rtt = std::max(now - packet.sendTime, 1e-6);
        BweRtoUpdate(sock, rtt);
        BweMinRttUpdate(sock, packet.inFlightBefore, BweRttSource::Packet, rtt, now);
    }
    BweCCOnAck(sock, count, seq, sample, now);
}

uint32_t BweSendAllowance(AsyncBweSocket* sock) {
    if (!sock->estimating) {
        return UINT32_MAX;
    }
    BweFlight& flight = sock->flight;
    const uint32_t inFlight = flight.InFlight();
    const uint32_t window = BweCCWindow(sock);
    flight.largestSpan = std::max(flight.largestSpan, inFlight);
    // The window may have shrunk below what is on its way, and the unsigned difference would wrap.
    // Window 10 with 7 on their way allows 3 * 1210 = 3630 bytes.
    return inFlight < window ? (window - inFlight) * sock->packetSize : 0;
}

// Each call moves the end to the newest packet, so the limit outlasts its cause by the packets
// then on their way. Those already sent keep their marks.
void BweSetLimited(AsyncBweSocket* sock, BweLimit limit) {
    sock->flight.limits[limit] = {true, sock->flight.lastSent};
}
