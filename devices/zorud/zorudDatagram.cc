// Datagrams between the queue pairs of RDMA adapters. A message has the form of an IPv6 packet,
// with big-endian fields:
//
//     8   IPv6 header: 12 payload length, 16 source GID, 32 destination GID
//     48  opcode, receiving queue pair (24 bits)     60  sending queue pair
//     52  flags                                      64  Q_Key, and again the sending queue pair
//     72  immediate data, if flagged, and the payload
//
// The receiver finds the IPv6 header in front of the payload.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr size_t kIPOffset = 8, kLengthOffset = 12, kNextHeaderOffset = 14, kHopLimitOffset = 15;
constexpr size_t kSourceGIDOffset = 16, kTargetGIDOffset = 32;
constexpr size_t kTargetOffset = 48, kFlagsOffset = 52, kSourceOffset = 60, kQKeyOffset = 64;
constexpr size_t kSourceAgainOffset = 68, kHeaderSize = 72;
constexpr size_t kIPSize = 40;
constexpr size_t kTransportSize = 24;  // what the payload length counts besides the payload

constexpr uint32_t kDatagram = 100;  // the opcode
constexpr uint32_t kHandleMask = 0xFFFFFF;
constexpr uint8_t kFlagImmediate = 0x1, kFlagSolicited = 0x2;
constexpr uint32_t kLongestSend = 4096, kLongestReceive = 4012;
constexpr uint8_t kUDP = 17, kGlobalRoute = 27;

uint32_t Load(std::span<const uint8_t> message, size_t offset) {
    return LoadBigEndian<uint32_t>(&message[offset]);
}

// The pieces of memory that a work request names.
struct Pieces {
    ZORUDSGE list[kZORUDLargestWR / sizeof(ZORUDSGE)];
    uint32_t count = 0;
    uint64_t length = 0;
};

// False when there are more of them than the queue allows.
bool LoadPieces(const ZORUDWorkQueue& queue, const ZORUDWRBuffer& buffer, uint32_t count,
                Pieces* pieces) {
    if (count > queue.maxSGEs) {
        return false;
    }
    memcpy(pieces->list, buffer.data() + queue.sgeOffset, count * sizeof(ZORUDSGE));
    pieces->count = count;
    for (ZORUDSGE& piece : std::span(pieces->list, count)) {
        piece.length = piece.length == 0 ? kZORUDLongestSGE : piece.length;
        pieces->length += piece.length;
    }
    return true;
}

ZORUDStatus Copy(ZORUDDevice* device, const VRDMAPD* pd, const Pieces& pieces,
                 std::span<uint8_t> bytes, ZORUDCopy direction) {
    if (bytes.size() > pieces.length) {
        return ZORUD_STATUS_LENGTH;
    }
    const uint32_t shift = device->shared->shiftsKeys != 0 ? 8 : 0;
    for (const ZORUDSGE& piece : std::span(pieces.list, pieces.count)) {
        const size_t size = std::min<size_t>(piece.length, bytes.size());
        if (size == 0) {
            break;
        }
        VRDMAMR* const mr = device->backend->mrs.Find(piece.key >> shift);
        if (mr == nullptr || ZORUD_MRAccess(device, mr, pd, piece.address, bytes.first(size),
                                            direction) != ZORUD_STATUS_OK) {
            return ZORUD_STATUS_PROTECTION;
        }
        bytes = bytes.subspan(size);
    }
    return ZORUD_STATUS_OK;
}

std::vector<uint8_t> BuildHeader(const ZORUDDevice& device, const VRDMAQP& qp,
                                 const ZORUDSendWR& wr, size_t length) {
    const bool hasImmediate = wr.opcode == ZORUD_WR_SEND_IMMEDIATE;
    const bool isRoutable = (device.caps.gidTypes & ZORUD_GID_ROUTABLE) != 0;
    const size_t immediateSize = hasImmediate ? sizeof wr.immediateOrKey : 0;
    std::vector<uint8_t> message(kHeaderSize + immediateSize + length);
    const auto store = [&](size_t offset, uint32_t value) {
        StoreBigEndian(&message[offset], value);
    };
    store(kIPOffset, 6u << 28 | (wr.classAndFlow & 0xFFFFFFF));
    StoreBigEndian(&message[kLengthOffset],
                   static_cast<uint16_t>(kTransportSize + (isRoutable ? 8 : 0) + immediateSize +
                                         (length + 3) / 4 * 4));
    message[kNextHeaderOffset] = isRoutable ? kUDP : kGlobalRoute;
    message[kHopLimitOffset] = wr.hopLimit;
    memcpy(&message[kSourceGIDOffset], device.shared->gids[wr.sourceGIDIndex].data(),
           sizeof(ZORUDGID));
    memcpy(&message[kTargetGIDOffset], wr.gid, sizeof wr.gid);
    store(kTargetOffset, kDatagram << 24 | (wr.remoteQP & kHandleMask));
    message[kFlagsOffset] = (hasImmediate ? kFlagImmediate : 0) |
                            ((wr.flags & ZORUD_SEND_SOLICITED) != 0 ? kFlagSolicited : 0);
    store(kSourceOffset, qp.handle);
    store(kQKeyOffset, wr.remoteQKey);
    store(kSourceAgainOffset, qp.handle);
    if (hasImmediate) {
        store(kHeaderSize, wr.immediateOrKey);
    }
    return message;
}

}  // namespace

void ZORUD_SendDatagrams(ZORUDDevice* device, VRDMAQP* qp) {
    ZORUDWRBuffer buffer;
    // A request that can't be sent stays at the head of the queue, and ends the pass. So does a
    // guest that posts without end.
    for (uint32_t i = 0; i < qp->send.numSlots && qp->attributes.state == ZORUD_QPS_RTS &&
                         ZORUD_QPPeek(*device, *qp, qp->send, &buffer);
         i++) {
        ZORUDSendWR wr;
        Pieces pieces;
        memcpy(&wr, buffer.data(), sizeof wr);
        if ((wr.opcode != ZORUD_WR_SEND && wr.opcode != ZORUD_WR_SEND_IMMEDIATE) ||
            wr.sourceGIDIndex >= kZORUDGIDs || !LoadPieces(qp->send, buffer, wr.numSGEs, &pieces) ||
            pieces.length > kLongestSend) {
            return;
        }
        std::vector<uint8_t> message = BuildHeader(*device, *qp, wr, pieces.length);
        const ZORUDStatus status = Copy(
            device, qp->pd, pieces, std::span(message).last(pieces.length), ZORUDCopy::FromGuest);
        ZORUDGID gid;
        memcpy(gid.data(), wr.gid, sizeof gid);
        if ((status == ZORUD_STATUS_OK && !device->host->Transmit(gid, message)) ||
            !ZORUD_QPConsume(*device, *qp, qp->send)) {
            return;
        }
        ZORUD_QPComplete(device, *qp, wr, status);
        if (status != ZORUD_STATUS_OK) {
            ZORUD_QPFail(device, qp);
        }
    }
}

void ZORUD_ReceiveDatagram(ZORUDDevice* device, std::span<const uint8_t> message) {
    if (device->backend == nullptr || message.size() < kHeaderSize ||
        message[kTargetOffset] != kDatagram) {
        return;
    }
    VRDMAQP* const qp = device->backend->qps.Find(Load(message, kTargetOffset) & kHandleMask);
    const bool hasImmediate = (message[kFlagsOffset] & kFlagImmediate) != 0;
    const size_t headerSize = kHeaderSize + (hasImmediate ? sizeof(uint32_t) : 0);
    if (qp == nullptr || qp->type == ZORUD_QP_RC || message.size() < headerSize ||
        (qp->attributes.state != ZORUD_QPS_RTR && qp->attributes.state != ZORUD_QPS_RTS) ||
        Load(message, kQKeyOffset) != qp->attributes.qkey ||
        message.size() - headerSize > std::min(device->shared->activeMTU, kLongestReceive)) {
        return;
    }
    ZORUDGID target;
    memcpy(target.data(), &message[kTargetGIDOffset], sizeof target);
    const auto& gids = device->shared->gids;
    if (target == ZORUDGID{} ||
        std::find(std::begin(gids), std::end(gids), target) == std::end(gids)) {
        return;
    }

    ZORUDWRBuffer buffer;
    ZORUDRecvWR wr;
    Pieces pieces;
    if (!ZORUD_QPPeek(*device, *qp, qp->recv, &buffer) ||
        !ZORUD_QPConsume(*device, *qp, qp->recv)) {
        return;  // nobody waits for it
    }
    memcpy(&wr, buffer.data(), sizeof wr);
    std::vector<uint8_t> bytes(message.begin() + kIPOffset, message.begin() + kIPOffset + kIPSize);
    bytes.insert(bytes.end(), message.begin() + headerSize, message.end());
    const ZORUDStatus status = LoadPieces(qp->recv, buffer, wr.numSGEs, &pieces)
                                   ? Copy(device, qp->pd, pieces, bytes, ZORUDCopy::ToGuest)
                                   : ZORUD_STATUS_OPERATION;
    device->host->PostCompletion(
        qp->recvCQ,
        {.id = wr.id,
         .qp = qp->handle,
         .opcode = kZORUDCompletedReceive,
         .status = status,
         .length = static_cast<uint32_t>(bytes.size()),
         .immediateOrKey = hasImmediate ? Load(message, kHeaderSize) : 0,
         .sourceQP = Load(message, kSourceOffset),
         .flags = ZORUD_COMPLETION_SOURCE | (hasImmediate ? ZORUD_COMPLETION_IMMEDIATE : 0u)});
    if (status != ZORUD_STATUS_OK) {
        ZORUD_QPFail(device, qp);
    }
}
