// Checksums, VLAN tags and segmentation in software.
//
// Sums are ones' complement sums of 16-bit words as they are in memory, so they are stored
// without a change of byte order, and numbers enter them in network order.
#include "devices/net/netPkt.h"

#include <netinet/in.h>

#include <algorithm>
#include <cinttypes>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/checksum.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint16_t kSumOfValidData = 0xFFFF;
constexpr uint8_t kSNAPControl[] = {0xAA, 0xAA, 0x03};
constexpr size_t kSNAPHeaderSize = 8;  // ends with the type
constexpr size_t kIPv6ExtensionUnit = 8;
constexpr size_t kMaxUnparsedFrameSize = 55;
// Twice what the largest request of a driver needs with TCP's smallest segments. Others would take
// hundreds of megabytes, and seconds.
constexpr size_t kMaxSegments = 4096;

// ---- Sums --------------------------------------------------------------------------------------

uint16_t Fold(uint64_t sum) {
    while (sum > UINT16_MAX) {
        sum = (sum & UINT16_MAX) + (sum >> 16);
    }
    return static_cast<uint16_t>(sum);
}

void StoreSum(uint8_t* field, uint16_t sum) { memcpy(field, &sum, sizeof sum); }

// Without the length.
uint16_t SumPseudoHeader(const uint8_t* ip, bool ipv4, uint8_t protocol) {
    const uint16_t addresses = ipv4
                                   ? InetCsum_Partial(ip + kIPv4SourceOffset, 2 * sizeof(in_addr))
                                   : InetCsum_Partial(ip + kIPv6SourceOffset, 2 * sizeof(in6_addr));
    return Fold(addresses + htons(protocol));
}

// ---- Headers -----------------------------------------------------------------------------------

struct IPHeaders {
    size_t end;
    uint8_t protocol;
    bool fragment;
};

// Both are empty unless the headers lie within `bytes`.
std::optional<IPHeaders> ParseIPv4(std::span<const uint8_t> bytes, size_t start) {
    if (start + kIPv4HeaderSize > bytes.size()) {
        return {};
    }
    const uint8_t* const ip = &bytes[start];
    const size_t length = IPv4_HeaderLength(ip);
    if (length < kIPv4HeaderSize || start + length > bytes.size()) {
        return {};
    }
    return IPHeaders{start + length, ip[kIPv4ProtocolOffset], IPv4_IsFragment(ip)};
}

std::optional<IPHeaders> ParseIPv6(std::span<const uint8_t> bytes, size_t start) {
    size_t end = start + kIPv6HeaderSize;
    if (end > bytes.size()) {
        return {};
    }
    uint8_t next = bytes[start + kIPv6NextHeaderOffset];
    while (next == IPPROTO_HOPOPTS || next == IPPROTO_ROUTING || next == IPPROTO_DSTOPTS) {
        if (end + kIPv6ExtensionUnit > bytes.size()) {
            return {};
        }
        next = bytes[end];
        end += (bytes[end + 1] + 1u) * kIPv6ExtensionUnit;
    }
    if (end > bytes.size()) {
        return {};
    }
    return IPHeaders{end, next, next == IPPROTO_FRAGMENT};
}

// ---- Reading a frame in pieces -----------------------------------------------------------------

// Reads from front to back, each byte once: the guest may change its memory meanwhile.
class FrameReader {
  public:
    FrameReader(const MACAdapter* adapter, const MACSGList& list)
        : list_(list), requester_(adapter->callbacks.dmaRequester) {}
    ~FrameReader() { Unmap(); }
    FrameReader(const FrameReader&) = delete;
    FrameReader& operator=(const FrameReader&) = delete;

    // Copies the next bytes and returns their sum; empty when the frame ends before them or can't
    // be read.
    std::optional<uint16_t> NetPktCopy(uint8_t* destination, size_t count) {
        uint64_t sum = 0;
        for (size_t done = 0; done < count;) {
            if (offset_ == length_ && !Advance()) {
                return {};
            }
            const size_t piece = std::min(count - done, length_ - offset_);
            uint16_t pieceSum;
            if (bytes_ != nullptr) {
                pieceSum = InetCsum_CopyPartial(destination + done, bytes_ + offset_, piece);
            } else {
                PhysMemHandle_CopyOut(&handle_, offset_, piece, destination + done);
                pieceSum = InetCsum_Partial(destination + done, piece);
            }
            sum += done % 2 == 0 ? pieceSum : __builtin_bswap16(pieceSum);
            done += piece;
            offset_ += piece;
        }
        return Fold(sum);
    }

  private:
    bool Advance() {
        Unmap();
        while (next_ < list_.count && list_.entries[next_].length == 0) {
            next_++;
        }
        if (next_ == list_.count) {
            return false;
        }
        const MACSGList::Entry& entry = list_.entries[next_++];
        if (list_.kind == MACSGList::HostMemory) {
            bytes_ = reinterpret_cast<const uint8_t*>(entry.address);
        } else {
            mapped_ =
                PhysMem_GetChecked(entry.address, entry.length, PHYSMEM_READ, requester_, &handle_);
            if (!mapped_) {
                static uint32_t failures = 0;
                LogThrottled(&failures, "NetPkt: failed to get buffer for physAddr %lx\n",
                             entry.address);
                return false;
            }
            bytes_ = handle_.IsMemory() ? handle_.data : nullptr;
        }
        offset_ = 0;
        length_ = entry.length;
        return true;
    }

    void Unmap() {
        if (std::exchange(mapped_, false)) {
            PhysMem_Release(&handle_);
        }
    }

    const MACSGList& list_;
    const uint32_t requester_;
    size_t next_ = 0;  // entry
    PhysMemHandle handle_;
    bool mapped_ = false;
    const uint8_t* bytes_ = nullptr;  // of the current entry; null when it isn't in one piece
    size_t offset_ = 0;
    size_t length_ = 0;
};

// ---- Building segments -------------------------------------------------------------------------

// A request in terms of the frames that leave, which have the tag.
struct Plan {
    Plan(const NetPktOffload& offload, size_t frameLength)
        : request(offload),
          tagSize(offload.vlanTag != 0 ? kEthVLANTagSize : 0),
          segments(offload.mss != 0),
          sumsIP(segments ? offload.tsoIPv4 : offload.ipcEnable),
          sumsL4(segments || offload.tucEnable),
          ipStart(offload.ipcStart + tagSize),
          ipField(offload.ipcOffset + tagSize),
          l4Start(offload.tucStart + tagSize),
          l4Field(offload.tucOffset + tagSize),
          headerLength((segments ? offload.hdrLen : frameLength) + tagSize),
          payloadLength(segments ? offload.payLen : 0) {}

    const NetPktOffload& request;
    const size_t tagSize;
    const bool segments;
    const bool sumsIP;
    const bool sumsL4;
    const size_t ipStart;
    const size_t ipField;
    const size_t l4Start;
    const size_t l4Field;
    const size_t headerLength;  // without segmentation, the whole frame
    const size_t payloadLength;
};

bool MeetsExpectations(const Plan& plan, size_t frameLength) {
    const size_t end = plan.headerLength;
    const auto regionFits = [end](size_t start, size_t length, size_t field) {
        return start < end && length <= end - start && field + sizeof(uint16_t) <= end;
    };
    return end + plan.request.mss <= kMACMaxFrameSize &&
           (plan.tagSize == 0 || end >= kEthTypeOffset + plan.tagSize) &&
           end - plan.tagSize + plan.payloadLength <= frameLength &&
           (!plan.segments ||
            (plan.payloadLength != 0 && plan.payloadLength <= kMaxSegments * plan.request.mss)) &&
           (!plan.sumsIP || regionFits(plan.ipStart, plan.request.ipcLen, plan.ipField)) &&
           (!plan.sumsL4 || regionFits(plan.l4Start, plan.request.tucLen, plan.l4Field));
}

void LogRefusal(const Plan& plan) {
    const NetPktOffload& o = plan.request;
    // They count in step, so that a refusal is logged whole or not at all.
    static uint32_t warnings = 0;
    static uint32_t details = 0;
    WarningThrottled(&warnings, "NetPkt: TxOffload: expectations not satisfied\n");
    LogThrottled(&details,
                 "NetPkt: TxOffload: headerLen %u, mss %u\n"
                 "NetPkt: TxOffload: vlan: %x\n"
                 "NetPkt: TxOffload: ipc: en %u, start %u, len %u, off %u\n"
                 "NetPkt: TxOffload: tuc: en %u, start %u, len %u, off %u\n"
                 "NetPkt: TxOffload: tso: hlen %u, mss %u, paylen %u\n"
                 "NetPkt: TxOffload: tso: ipv4 %u, tcp %u\n",
                 static_cast<unsigned>(plan.headerLength), o.mss, o.vlanTag, o.ipcEnable,
                 o.ipcStart, o.ipcLen, o.ipcOffset, o.tucEnable, o.tucStart, o.tucLen, o.tucOffset,
                 o.hdrLen, o.mss, o.payLen, o.tsoIPv4, o.tsoTCP);
}

// Whether the fields that change from segment to segment lie within the headers.
bool HasRoomForHeaders(const Plan& plan) {
    static uint32_t refusals = 0;
    const auto headerLength = static_cast<unsigned>(plan.headerLength);
    if (plan.ipStart + (plan.request.tsoIPv4 ? kIPv4HeaderSize : kIPv6HeaderSize) > headerLength) {
        LogThrottled(&refusals, "NetPkt: TxOffload: ipc start: %u, hdrLen %u. Invalid packet.\n",
                     static_cast<unsigned>(plan.ipStart), headerLength);
        return false;
    }
    if (plan.l4Start + (plan.request.tsoTCP ? kTCPHeaderSize : kUDPHeaderSize) > headerLength) {
        LogThrottled(&refusals, "NetPkt: TxOffload: tuc start: %u, headerLen %u. Invalid packet.\n",
                     static_cast<unsigned>(plan.l4Start), headerLength);
        return false;
    }
    return true;
}

// Leaves the IPv4 checksum's field at 0, ready for the sum.
bool ReadHeader(const Plan& plan, FrameReader* reader, uint8_t* header) {
    size_t done = 0;
    if (plan.tagSize != 0) {
        if (!reader->NetPktCopy(header, kEthTypeOffset)) {
            return false;
        }
        StoreBigEndian<uint32_t>(header + kEthTypeOffset, plan.request.vlanTag);
        done = kEthTypeOffset + plan.tagSize;
    }
    if (!reader->NetPktCopy(header + done, plan.headerLength - done)) {
        return false;
    }
    if (plan.sumsIP) {
        StoreSum(header + plan.ipField, 0);
    }
    return true;
}

// Makes a copy of the guest's header that of the segment with `length` bytes from `position` on.
void AdaptHeader(const Plan& plan, uint8_t* frame, size_t position, size_t length) {
    const size_t end = plan.headerLength + length;
    uint8_t* const ip = frame + plan.ipStart;
    uint8_t* const l4 = frame + plan.l4Start;
    if (plan.request.tsoIPv4) {
        const size_t id = LoadBigEndian<uint16_t>(ip + kIPv4IdOffset) + position / plan.request.mss;
        StoreBigEndian(ip + kIPv4IdOffset, static_cast<uint16_t>(id));
        StoreBigEndian(ip + kIPv4LengthOffset, static_cast<uint16_t>(end - plan.ipStart));
    } else {
        StoreBigEndian(ip + kIPv6LengthOffset,
                       static_cast<uint16_t>(end - plan.ipStart - kIPv6HeaderSize));
    }
    if (plan.request.tsoTCP) {
        const size_t sequence = LoadBigEndian<uint32_t>(l4 + kTCPSequenceOffset) + position;
        StoreBigEndian(l4 + kTCPSequenceOffset, static_cast<uint32_t>(sequence));
        if (position + length < plan.payloadLength) {
            l4[kTCPFlagsOffset] &= ~(kTCPFlagFIN | kTCPFlagPSH);
        }
    } else {
        StoreBigEndian(l4 + kUDPLengthOffset, static_cast<uint16_t>(end - plan.l4Start));
    }
    if (plan.request.pseudoValid) {
        StoreSum(frame + plan.l4Field, plan.request.pseudoCsum);
    }
}

// `rest` is the sum of what the second checksum covers besides the header.
void StoreChecksums(const Plan& plan, uint8_t* frame, uint32_t rest) {
    if (plan.sumsIP) {
        StoreSum(frame + plan.ipField,
                 ~InetCsum_Partial(frame + plan.ipStart, plan.request.ipcLen));
    }
    if (plan.sumsL4) {
        const uint16_t checksum =
            ~Fold(rest + InetCsum_Partial(frame + plan.l4Start, plan.headerLength - plan.l4Start));
        // To UDP a field of zero means that there is no checksum.
        const bool udp = plan.l4Field == plan.l4Start + kUDPChecksumOffset;
        StoreSum(frame + plan.l4Field, checksum == 0 && udp ? UINT16_MAX : checksum);
    }
}

bool FillSegments(const Plan& plan, FrameReader* reader, NetPktSegment* segment, size_t stride) {
    uint8_t header[kMACMaxFrameSize];
    if (!ReadHeader(plan, reader, header)) {
        return false;
    }
    const size_t l4HeaderLength = plan.headerLength - plan.l4Start;
    for (size_t position = 0; position < plan.payloadLength; position += plan.request.mss) {
        const size_t length = std::min<size_t>(plan.request.mss, plan.payloadLength - position);
        uint8_t* const frame = segment->Bytes();
        memcpy(frame, header, plan.headerLength);
        // Ahead of the payload: a sum of fields that have just been stored makes the processor
        // wait.
        AdaptHeader(plan, frame, position, length);
        const std::optional<uint16_t> sum = reader->NetPktCopy(frame + plan.headerLength, length);
        if (!sum) {
            return false;
        }
        StoreChecksums(plan, frame,
                       (l4HeaderLength % 2 == 0 ? *sum : __builtin_bswap16(*sum)) +
                           htons(static_cast<uint16_t>(l4HeaderLength + length)));
        segment->length = static_cast<uint16_t>(plan.headerLength + length);
        if (position + length < plan.payloadLength) {
            segment->next = new (reinterpret_cast<uint8_t*>(segment) + stride) NetPktSegment{};
            segment = segment->next;
        }
    }
    return true;
}

// ---- Received frames ---------------------------------------------------------------------------

bool HasVersion(const uint8_t* ip, unsigned version) {
    const unsigned found = ip[0] >> 4;
    if (found != version) {
        static uint32_t malformed = 0;
        LogThrottled(&malformed,
                     "NetPkt: ProcessRxOffload: malformed IPv%u packet received with invalid IP "
                     "version number %u.\n",
                     version, found);
    }
    return found == version;
}

}  // namespace

void NetPkt_FreeSegments(NetPktSegment* first) { free(first); }

NetPktSegments NetPkt_TxOffload(const MACAdapter* adapter, const MACSGList& frame,
                                const NetPktOffload& offload) {
    const size_t frameLength = frame.Length();
    const Plan plan(offload, frameLength);
    if (!MeetsExpectations(plan, frameLength)) {
        LogRefusal(plan);
        return nullptr;
    }
    if (plan.segments && !HasRoomForHeaders(plan)) {
        return nullptr;
    }
    const size_t count = plan.segments ? (plan.payloadLength + offload.mss - 1) / offload.mss : 1;
    constexpr size_t kAlignment = alignof(NetPktSegment);
    const size_t stride =
        (sizeof(NetPktSegment) + plan.headerLength + offload.mss + kAlignment - 1) / kAlignment *
        kAlignment;
    // The guest chooses the size; a host that can't spare it loses only this frame.
    void* const block = malloc(count * stride);
    if (block == nullptr) {
        return nullptr;
    }
    NetPktSegments first(new (block) NetPktSegment{});
    FrameReader reader(adapter, frame);
    if (plan.segments) {
        return FillSegments(plan, &reader, first.get(), stride) ? std::move(first) : nullptr;
    }
    if (!ReadHeader(plan, &reader, first->Bytes())) {
        return nullptr;
    }
    first->length = static_cast<uint16_t>(plan.headerLength);
    StoreChecksums(plan, first->Bytes(), 0);
    return first;
}

std::optional<NetPktPayload> NetPkt_FindPayload(std::span<const uint8_t> frame) {
    // The type stands right in front of what it describes.
    const auto payloadAt = [frame](size_t offset) -> std::optional<NetPktPayload> {
        if (offset > frame.size()) {
            return {};
        }
        return NetPktPayload{LoadBigEndian<uint16_t>(&frame[offset - sizeof(uint16_t)]), offset};
    };
    std::optional<NetPktPayload> payload = payloadAt(kEthHeaderSize);
    if (payload && payload->type == ETH_TYPE_VLAN) {
        payload = payloadAt(kEthHeaderSize + kEthVLANTagSize);
        if (payload && payload->type == ETH_TYPE_VLAN) {
            return payloadAt(kEthHeaderSize + 2 * kEthVLANTagSize);
        }
    }
    if (!payload || payload->type >= ETH_TYPE_FIRST) {
        return payload;
    }
    const std::optional<NetPktPayload> behindSNAP = payloadAt(payload->offset + kSNAPHeaderSize);
    if (!behindSNAP || memcmp(&frame[payload->offset], kSNAPControl, sizeof kSNAPControl) != 0) {
        return {};
    }
    return behindSNAP;
}

bool NetPkt_ParseTxHeaders(const MACAdapter* adapter, const MACSGList& frame,
                           NetPktOffload* offload) {
    if (frame.count == 0) {
        return false;
    }
    uint8_t copy[kMACMaxFrameSize];
    const std::span headers(copy, std::min<size_t>(frame.entries[0].length, sizeof copy));
    MAC_Gather(adapter, frame, headers);
    const std::optional<NetPktPayload> payload = NetPkt_FindPayload(headers);
    if (!payload) {
        return false;
    }
    const bool ipv4 = payload->type == ETH_TYPE_IPV4;
    if (!ipv4 && (payload->type != ETH_TYPE_IPV6 || offload->ipcEnable)) {
        return false;
    }
    const std::optional<IPHeaders> ip = (ipv4 ? ParseIPv4 : ParseIPv6)(headers, payload->offset);
    if (!ip || (ip->fragment && !ipv4)) {
        return false;
    }
    const bool segments = offload->mss != 0;
    if (offload->ipcEnable || segments) {
        offload->ipcStart = static_cast<uint16_t>(payload->offset);
        offload->ipcLen = ipv4 ? ip->end - payload->offset : UINT16_MAX;
        offload->ipcOffset = ipv4 ? payload->offset + kIPv4ChecksumOffset : UINT16_MAX;
    }
    if (!offload->tucEnable && !segments) {
        return true;
    }
    const bool tcp = ip->protocol == IPPROTO_TCP;
    if (ip->fragment || (!tcp && ip->protocol != IPPROTO_UDP) ||
        (tcp && ip->end + kTCPHeaderSize > headers.size())) {
        return false;
    }
    offload->tucStart = static_cast<uint16_t>(ip->end);
    offload->tucLen = 0;
    offload->tucOffset = ip->end + (tcp ? kTCPChecksumOffset : kUDPChecksumOffset);
    if (!segments) {
        return true;
    }
    const size_t end =
        ip->end + (tcp ? (headers[ip->end + kTCPDataOffsetOffset] >> 4) * 4u : kUDPHeaderSize);
    if (end > headers.size()) {
        return false;
    }
    offload->hdrLen = static_cast<uint16_t>(end);
    offload->payLen = static_cast<uint32_t>(frame.Length() - end);
    offload->tsoIPv4 = ipv4;
    offload->tsoTCP = tcp;
    if (offload->pseudoValid) {
        offload->pseudoCsum = SumPseudoHeader(&headers[payload->offset], ipv4, ip->protocol);
    }
    return true;
}

[[gnu::hot]] NetPktRxInfo NetPkt_ProcessRxOffload(std::span<const uint8_t> frame) {
    if (frame.size() <= kMaxUnparsedFrameSize) {
        return {};
    }
    const std::optional<NetPktPayload> payload = NetPkt_FindPayload(frame);
    if (!payload || (payload->type != ETH_TYPE_IPV4 && payload->type != ETH_TYPE_IPV6)) {
        return {};
    }
    const bool ipv4 = payload->type == ETH_TYPE_IPV4;
    const uint8_t* const header = &frame[payload->offset];
    if (!HasVersion(header, ipv4 ? 4 : 6)) {
        return {};
    }
    // Behind the datagram there may be padding.
    const size_t datagramLength =
        ipv4 ? LoadBigEndian<uint16_t>(header + kIPv4LengthOffset)
             : LoadBigEndian<uint16_t>(header + kIPv6LengthOffset) + kIPv6HeaderSize;
    frame = frame.first(std::min(frame.size(), payload->offset + datagramLength));
    const std::optional<IPHeaders> ip = (ipv4 ? ParseIPv4 : ParseIPv6)(frame, payload->offset);
    if (!ip) {
        return {};
    }
    NetPktRxInfo info = {.ipv4 = ipv4,
                         .ipv6 = !ipv4,
                         .fragment = ip->fragment,
                         .tcp = ip->protocol == IPPROTO_TCP,
                         .udp = ip->protocol == IPPROTO_UDP,
                         .ipChecked = true,
                         .l4Offset = static_cast<uint16_t>(ip->end)};
    if (ipv4) {
        info.firstFragment =
            ip->fragment &&
            (LoadBigEndian<uint16_t>(header + kIPv4FragmentOffset) & kIPv4FragmentPosition) == 0;
        info.ipChecksumOk = InetCsum_Partial(header, ip->end - payload->offset) == kSumOfValidData;
        info.ipId = LoadBigEndian<uint16_t>(header + kIPv4IdOffset);
    }
    if (!ip->fragment && (info.tcp || info.udp)) {
        const std::span<const uint8_t> l4 = frame.subspan(ip->end);
        // Over IPv4, UDP may go without a checksum, which is no error.
        const bool unsummed = ipv4 && info.udp && l4.size() >= kUDPHeaderSize &&
                              LoadBigEndian<uint16_t>(&l4[kUDPChecksumOffset]) == 0;
        info.l4ChecksumOk =
            unsummed || Fold(SumPseudoHeader(header, ipv4, ip->protocol) +
                             htons(static_cast<uint16_t>(l4.size())) +
                             InetCsum_Partial(l4.data(), l4.size())) == kSumOfValidData;
    }
    return info;
}
