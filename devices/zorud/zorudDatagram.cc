// Datagrams between the queue pairs of RDMA adapters. The receiver finds the IPv6 header of the
// message (zorudMessage.h) in front of the payload.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "devices/zorud/zorudMessage.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr size_t kQKeyOffset = kZORUDMessageHeader, kSourceAgainOffset = kQKeyOffset + 4;
constexpr size_t kExtraSize = 8, kHeaderSize = kZORUDMessageHeader + kExtraSize;
constexpr uint32_t kLongestSend = 4096, kLongestReceive = 4012;
constexpr uint32_t kRetries = 7;

std::vector<uint8_t> BuildHeader(const ZORUDDevice& device, const VRDMAQP& qp,
                                 const ZORUDSendWR& wr, size_t length) {
    const bool hasImmediate = wr.opcode == ZORUD_WR_SEND_IMMEDIATE;
    const size_t immediateSize = hasImmediate ? sizeof wr.immediateOrKey : 0;
    const bool isSolicited = (wr.flags & ZORUD_SEND_SOLICITED) != 0;
    std::vector<uint8_t> message = ZORUD_BuildMessage(
        {.classAndFlow = wr.classAndFlow,
         .hopLimit = wr.hopLimit,
         .source = device.shared->gids[wr.sourceGIDIndex],
         .target = std::to_array(wr.gid),
         .opcode = ZORUD_MSG_DATAGRAM,
         .targetQP = wr.remoteQP,
         .flags = static_cast<uint8_t>((hasImmediate ? ZORUD_MSG_IMMEDIATE : 0) |
                                       (isSolicited ? ZORUD_MSG_SOLICITED : 0)),
         .sourceQP = qp.handle},
        (device.caps.gidTypes & ZORUD_GID_ROUTABLE) != 0, kExtraSize + immediateSize, length);
    StoreBigEndian(&message[kQKeyOffset], wr.remoteQKey);
    StoreBigEndian(&message[kSourceAgainOffset], qp.handle);
    if (hasImmediate) {
        StoreBigEndian(&message[kHeaderSize], wr.immediateOrKey);
    }
    return message;
}

}  // namespace

void ZORUD_SendDatagrams(ZORUDDevice* device, VRDMAQP* qp) {
    ZORUDWRBuffer buffer;
    // A request that can't be sent stays at the head of the queue, and ends the pass. So does a
    // guest that posts without end.
    for (uint32_t i = 0;
         i < qp->send.numSlots && !device->isHeld && qp->attributes.state == ZORUD_QPS_RTS &&
         ZORUD_QPPeek(*device, *qp, qp->send, &buffer);
         i++) {
        ZORUDSendWR wr;
        ZORUDPieces pieces;
        memcpy(&wr, buffer.data(), sizeof wr);
        if ((wr.opcode != ZORUD_WR_SEND && wr.opcode != ZORUD_WR_SEND_IMMEDIATE) ||
            wr.sourceGIDIndex >= kZORUDGIDs ||
            !ZORUD_SGETotal(qp->send, buffer, wr.numSGEs, &pieces) ||
            pieces.length > kLongestSend) {
            return;
        }
        const ZORUDGID gid = std::to_array(wr.gid);
        const MACAddress mac = std::to_array(wr.mac);
        if (VRDMAQP_Connect(qp,
                            {.remoteGID = gid,
                             .localGID = device->shared->gids[wr.sourceGIDIndex],
                             .remoteMAC = mac,
                             .localMAC = device->mac,
                             .initiatorMAC = mac},
                            qp->type == ZORUD_QP_GSI ? 0 : kRetries) != ZORUDPath::Ready ||
            !device->host->IsOpen(gid)) {
            return;
        }
        std::vector<uint8_t> message = BuildHeader(*device, *qp, wr, pieces.length);
        const ZORUDStatus status =
            ZORUD_SGECopy(device, qp->pd, pieces, 0, std::span(message).last(pieces.length),
                          ZORUDCopy::FromGuest);
        if ((status == ZORUD_STATUS_OK &&
             device->host->Transmit(gid, message) != ZORUDTransmit::Sent) ||
            !ZORUD_QPConsume(*device, *qp, qp->send)) {
            return;
        }
        ZORUD_QPComplete(device, *qp, wr, status);
        if (status != ZORUD_STATUS_OK) {
            ZORUD_QPFail(device, qp);
        }
    }
}

void ZORUD_ReceiveDatagram(ZORUDDevice* device, std::span<const uint8_t> bytes) {
    if (device->backend == nullptr || bytes.size() < kHeaderSize) {
        return;
    }
    const ZORUDMessage message = ZORUD_ParseMessage(bytes.first<kZORUDMessageHeader>());
    VRDMAQP* const qp = device->backend->qps.Find(message.targetQP);
    const bool hasImmediate = (message.flags & ZORUD_MSG_IMMEDIATE) != 0;
    const size_t headerSize = kHeaderSize + (hasImmediate ? sizeof(uint32_t) : 0);
    if (message.opcode != ZORUD_MSG_DATAGRAM || qp == nullptr || qp->type == ZORUD_QP_RC ||
        bytes.size() < headerSize ||
        (qp->attributes.state != ZORUD_QPS_RTR && qp->attributes.state != ZORUD_QPS_RTS) ||
        LoadBigEndian<uint32_t>(&bytes[kQKeyOffset]) != qp->attributes.qkey ||
        bytes.size() - headerSize > std::min(device->shared->activeMTU, kLongestReceive)) {
        return;
    }
    const auto& gids = device->shared->gids;
    if (message.target == ZORUDGID{} ||
        std::find(std::begin(gids), std::end(gids), message.target) == std::end(gids)) {
        return;
    }

    ZORUDWRBuffer buffer;
    ZORUDRecvWR wr;
    ZORUDPieces pieces;
    if (!ZORUD_QPPeek(*device, *qp, qp->recv, &buffer) ||
        !ZORUD_QPConsume(*device, *qp, qp->recv)) {
        return;  // nobody waits for it
    }
    memcpy(&wr, buffer.data(), sizeof wr);
    const auto header = bytes.subspan(kZORUDIPOffset, kZORUDIPSize);
    std::vector<uint8_t> received(header.begin(), header.end());
    received.insert(received.end(), bytes.begin() + headerSize, bytes.end());
    const ZORUDStatus status =
        ZORUD_SGETotal(qp->recv, buffer, wr.numSGEs, &pieces)
            ? ZORUD_SGECopy(device, qp->pd, pieces, 0, received, ZORUDCopy::ToGuest)
            : ZORUD_STATUS_OPERATION;
    device->host->PostCompletion(
        qp->recvCQ,
        {.id = wr.id,
         .qp = qp->handle,
         .opcode = kZORUDCompletedReceive,
         .status = status,
         .length = static_cast<uint32_t>(received.size()),
         .immediateOrKey = hasImmediate ? LoadBigEndian<uint32_t>(&bytes[kHeaderSize]) : 0,
         .sourceQP = message.sourceQP,
         .flags = ZORUD_COMPLETION_SOURCE | (hasImmediate ? ZORUD_COMPLETION_IMMEDIATE : 0u)},
        (message.flags & ZORUD_MSG_SOLICITED) != 0);
    if (status != ZORUD_STATUS_OK) {
        ZORUD_QPFail(device, qp);
    }
}
