// The queue pairs of a paravirtual RDMA adapter: their states, and their queues of work requests.
//
// A queue pair's pages hold the indices of both queues, then the slots for sending, then those for
// receiving.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/misc/page.h"

namespace {

constexpr uint32_t kMaxPathMTU = 5;
// Packet sequence numbers and queue pair numbers both have 24 bits.
constexpr uint32_t kPSNMask = 0xFFFFFF;
constexpr uint32_t kAtomicArgumentsInWR = 32;  // bytes: longer ones take room before the SGEs

// ---- States ------------------------------------------------------------------------------------

// The states that can follow each state, as bits.
constexpr uint32_t Bits(std::initializer_list<ZORUDQPState> states) {
    uint32_t bits = 0;
    for (const ZORUDQPState state : states) {
        bits |= 1u << state;
    }
    return bits;
}
// Indexed by the state that is left, so the rows must keep the order of ZORUDQPState. The queue
// pair can go from INIT to RTR, for instance, but not straight to RTS.
constexpr uint32_t kSuccessors[] = {
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_INIT}),
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_INIT, ZORUD_QPS_RTR, ZORUD_QPS_ERR}),
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_RTS, ZORUD_QPS_ERR}),
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_RTS, ZORUD_QPS_SQD, ZORUD_QPS_ERR}),
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_RTS, ZORUD_QPS_SQD, ZORUD_QPS_ERR}),
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_RTS, ZORUD_QPS_ERR}),
    Bits({ZORUD_QPS_RESET, ZORUD_QPS_ERR}),
};

// The attributes that come with a change of state, as ZORUDQPMask. All other changes have none.
struct Masks {
    // All of these bits must be given. Bits in neither mask make ZORUD_QPCheckTransition refuse
    // the change.
    uint32_t required;
    uint32_t optional;
};
constexpr struct {
    ZORUDQPState from;
    ZORUDQPState to;
    Masks gsi;
    Masks rc;
    Masks ud;
} kChanges[] = {
    {ZORUD_QPS_RESET, ZORUD_QPS_INIT, {0x50, 0}, {0x38, 0}, {0x70, 0}},
    {ZORUD_QPS_INIT, ZORUD_QPS_INIT, {0, 0x50}, {0, 0x38}, {0, 0x70}},
    {ZORUD_QPS_INIT, ZORUD_QPS_RTR, {0, 0x50}, {0x129180, 0x4018}, {0, 0x50}},
    {ZORUD_QPS_RTR, ZORUD_QPS_RTS, {0x10000, 0x42}, {0x12E00, 0x4C00A}, {0x10000, 0x42}},
    {ZORUD_QPS_RTS, ZORUD_QPS_RTS, {0, 0x42}, {0, 0x4C00A}, {0, 0x42}},
    {ZORUD_QPS_SQD, ZORUD_QPS_RTS, {0, 0x42}, {0, 0x4C00A}, {0, 0x42}},
    {ZORUD_QPS_SQE, ZORUD_QPS_RTS, {0, 0x42}, {0, 0}, {0, 0x42}},
    {ZORUD_QPS_RTS, ZORUD_QPS_SQD, {0, 0x4}, {0, 0x4}, {0, 0x4}},
    {ZORUD_QPS_SQD, ZORUD_QPS_SQD, {0, 0x50}, {0, 0x6EEB8}, {0, 0x50}},
};

// A change without a row gives two empty masks, so going to RESET or ERR takes no attributes.
Masks GetMasks(ZORUDQPType type, uint32_t from, uint32_t to) {
    for (const auto& change : kChanges) {
        if (change.from == from && change.to == to) {
            return type == ZORUD_QP_RC ? change.rc : type == ZORUD_QP_GSI ? change.gsi : change.ud;
        }
    }
    return {};
}

// ---- Work requests -----------------------------------------------------------------------------

using WRBuffer = ZORUDWRBuffer;

// Copies the fixed part of a request out of the raw bytes, which may not be aligned for WR. The
// scatter/gather entries that follow are read by ZORUD_SGETotal.
template <typename WR>
WR As(const WRBuffer& buffer) {
    WR wr;
    memcpy(&wr, buffer.data(), sizeof wr);
    return wr;
}

// True only if a request is waiting. A queue without slots, such as the receive queue of a queue
// pair with a shared one, never has any. The guest writes the indices, so their range is checked
// each time: with 16 slots they run from 0 to 31. Testing both with one `|` works because the
// bound is a power of two.
bool ReadIndices(const ZORUDDevice& device, const VRDMAQP& qp, const ZORUDWorkQueue& queue,
                 ZORUDRingIndices* indices) {
    return queue.numSlots != 0 &&
           ZORUD_CopyPages(device, qp.ring, queue.indices, indices, sizeof *indices,
                           ZORUDCopy::FromGuest) &&
           (indices->tail | indices->head) < 2 * queue.numSlots && indices->tail != indices->head;
}

// Calls `function` for each request that is taken. A guest that goes on posting meanwhile doesn't
// keep the process here.
template <typename Function>
void TakeAll(const ZORUDDevice& device, const VRDMAQP& qp, const ZORUDWorkQueue& queue,
             Function function) {
    WRBuffer buffer;
    // At most one round of the ring. Each request is consumed before `function` sees its copy, so
    // it can't be handled twice, and if consuming fails it isn't handled at all.
    for (uint32_t i = 0; i < queue.numSlots && ZORUD_QPPeek(device, qp, queue, &buffer) &&
                         ZORUD_QPConsume(device, qp, queue);
         i++) {
        function(buffer);
    }
}

// Translates the opcode of a work request to that of its completion. Those not listed give 0.
uint32_t CompletionOpcode(uint32_t opcode) {
    switch (opcode) {
        case ZORUD_WR_WRITE:
        case ZORUD_WR_WRITE_IMMEDIATE:
            return 1;
        case ZORUD_WR_READ:
            return 2;
        case 5:  // atomic operations, which are never executed but may be flushed
            return 3;
        case 6:
            return 4;
        case ZORUD_WR_LOCAL_INVALIDATE:
            return 7;
        case ZORUD_WR_FAST_REGISTER:
            return 8;
        default:
            return 0;
    }
}

// Completes all send work as flushed, oldest first: the requests already sent, the one being sent,
// then those still in the ring. Programs count on completions in the order of posting.
void FlushSend(ZORUDDevice* device, VRDMAQP* qp) {
    ZORUDConnection& connection = qp->connection;
    if (connection.sending) {
        // The request being sent is the newest of those taken from the ring, so it goes to the end
        // of the list.
        connection.outstanding.push_back(*std::exchange(connection.sending, std::nullopt));
    }
    // The list is emptied before the first completion is posted, so no request can be completed
    // twice.
    for (const ZORUDRequest& request : std::exchange(connection.outstanding, {})) {
        ZORUD_QPComplete(device, *qp, request.wr, ZORUD_STATUS_FLUSHED);
    }
    connection.numReads = 0;
    TakeAll(*device, *qp, qp->send, [&](const WRBuffer& buffer) {
        ZORUD_QPComplete(device, *qp, As<ZORUDSendWR>(buffer), ZORUD_STATUS_FLUSHED);
    });
}

// Flushes the request that a message is being received into, then those in the ring. With a shared
// receive queue the ring part takes nothing, and the shared requests stay for other queue pairs.
void FlushRecv(ZORUDDevice* device, VRDMAQP* qp) {
    const auto flush = [&](uint64_t id) {
        device->host->PostCompletion(qp->recvCQ,
                                     {.id = id,
                                      .qp = qp->handle,
                                      .opcode = kZORUDCompletedReceive,
                                      .status = ZORUD_STATUS_FLUSHED},
                                     false);
    };
    if (const auto receive = std::exchange(qp->connection.receive, std::nullopt)) {
        flush(receive->id);
    }
    TakeAll(*device, *qp, qp->recv,
            [&](const WRBuffer& buffer) { flush(As<ZORUDRecvWR>(buffer).id); });
}

// Unlike a flush, this posts no completions: the requests simply vanish.
void Discard(const ZORUDDevice& device, const VRDMAQP& qp, const ZORUDWorkQueue& queue) {
    TakeAll(device, qp, queue, [](const WRBuffer&) {});
}

// ---- Creation ----------------------------------------------------------------------------------

bool IsValidQP(const ZORUDDevice& device, const ZORUDCreateQP& request) {
    const auto isWithin = [](uint32_t value, uint32_t most) { return value != 0 && value <= most; };
    const ZORUDQPCaps& caps = request.caps;
    const bool usesSRQ = request.usesSRQ != 0;
    const uint32_t atomics = request.maxAtomicArgument;
    // Only reliable connections may use a shared receive queue.
    if (request.type != ZORUD_QP_RC &&
        (usesSRQ || (request.type != ZORUD_QP_GSI && request.type != ZORUD_QP_UD))) {
        return false;
    }
    // The limits for receiving don't matter with a shared receive queue, and ZORUD_QPCreate sets
    // them to zero.
    if (!isWithin(caps.maxSendWRs, device.caps.maxWRs) ||
        !isWithin(caps.maxSendSGEs, device.caps.maxSGEs) ||
        (!usesSRQ && (!isWithin(caps.maxRecvWRs, device.caps.maxWRs) ||
                      !isWithin(caps.maxRecvSGEs, device.caps.maxSGEs)))) {
        return false;
    }
    // Zero means no atomic arguments of extended size. Otherwise the size is a power of two from 8
    // to 256, if the device allows it at all.
    if (atomics != 0 && (device.shared->allowsAtomicArguments == 0 || atomics < 8 ||
                         atomics > 256 || !std::has_single_bit(atomics))) {
        return false;
    }
    // The page of indices, the pages for sending, and at least one for receiving.
    return request.numSendPages != 0 &&
           request.numSendPages + (usesSRQ ? 1 : 2) <= request.numPages;
}

// The completion queues must belong to the user context of the domain, and the shared receive
// queue to the domain itself. ZORUD_UCDestroy and ZORUD_PDDestroy rely on it: once a domain's
// queue pairs are gone, nothing outside still uses these queues.
bool HasValidOwners(const VRDMAQP& qp, bool usesSRQ) {
    return qp.pd != nullptr && qp.sendCQ != nullptr && qp.recvCQ != nullptr &&
           qp.sendCQ->userContext == qp.pd->userContext &&
           qp.recvCQ->userContext == qp.pd->userContext &&
           (!usesSRQ || (qp.srq != nullptr && qp.srq->pd == qp.pd));
}

}  // namespace

// Checks the request, lays out both queues in the guest's pages, and only then enters the queue
// pair in the table and tells the host. Returns null on any failure, with no use counts raised.
VRDMAQP* ZORUD_QPCreate(ZORUDDevice* device, const ZORUDCreateQP& request, uint32_t handle) {
    ZORUDBackend& backend = *device->backend;
    // Handles that find nothing leave null pointers here, which HasValidOwners refuses below.
    VRDMAQP qp = {
        .handle = handle,
        .type = static_cast<ZORUDQPType>(request.type),
        .attributes = {.pathMTU = kMaxPathMTU, .destination = kZORUDNoHandle, .caps = request.caps},
        .signalAll = request.signalAll != 0,
        .pd = backend.pds.Find(request.pd),
        .sendCQ = backend.cqs.Find(request.sendCQ),
        .recvCQ = backend.cqs.Find(request.recvCQ),
        .srq = request.usesSRQ != 0 ? backend.srqs.Find(request.srq) : nullptr,
        .ring = {request.numPages, request.directory},
        .numSendPages = request.numSendPages,
        .maxAtomicArgument = request.maxAtomicArgument,
        .device = device};
    if (!IsValidQP(*device, request) || !HasValidOwners(qp, request.usesSRQ != 0)) {
        return nullptr;
    }
    // Slots and their number are powers of two. A request of 192 bytes takes a slot of 256, and a
    // page of 4096 holds 16 of them, so a wish for 20 requests, rounded up to 32, ends at 16
    // slots. Too large a slot is refused, because ZORUD_QPPeek copies whole slots into a
    // ZORUDWRBuffer.
    const auto layOut = [](ZORUDWorkQueue* queue, uint32_t numPages, uint32_t maxWRs) {
        queue->slotSize = std::bit_ceil(
            static_cast<uint32_t>(queue->sgeOffset + queue->maxSGEs * sizeof(ZORUDSGE)));
        queue->numSlots = std::min<uint32_t>(
            std::bit_ceil(maxWRs), std::bit_floor(numPages * kPageSize / queue->slotSize));
        return queue->slotSize <= kZORUDLargestWR;
    };
    // An argument size of 8 gives 32 bytes, which fit into the request itself. With 16 it is 64,
    // and the entries begin 32 bytes later.
    const uint32_t atomics = 4 * request.maxAtomicArgument;
    qp.send = {.indices = 0,
               .firstPage = 1,
               .sgeOffset = static_cast<uint32_t>(sizeof(ZORUDSendWR)) +
                            (atomics >= kAtomicArgumentsInWR ? atomics - kAtomicArgumentsInWR : 0),
               .maxSGEs = request.caps.maxSendSGEs};
    if (!layOut(&qp.send, request.numSendPages, request.caps.maxSendWRs)) {
        return nullptr;
    }
    if (qp.srq == nullptr) {
        // The receiving slots get the pages left after the page of indices and those for sending.
        // IsValidQP made sure there is at least one.
        qp.recv = {.indices = sizeof(ZORUDRingIndices),
                   .firstPage = 1u + request.numSendPages,
                   .sgeOffset = sizeof(ZORUDRecvWR),
                   .maxSGEs = request.caps.maxRecvSGEs};
        if (!layOut(&qp.recv, request.numPages - qp.recv.firstPage, request.caps.maxRecvWRs)) {
            return nullptr;
        }
    } else {
        qp.attributes.caps.maxRecvWRs = qp.attributes.caps.maxRecvSGEs = 0;
    }
    const bool isNew = handle == kZORUDNoHandle;
    if (isNew && !ZORUD_InitRing(*device, qp.ring, 2 * sizeof(ZORUDRingIndices))) {
        return nullptr;
    }
    // The GSI queue pair has a fixed handle, whatever `handle` says.
    VRDMAQP* const added =
        qp.type == ZORUD_QP_GSI ? backend.qps.AddAt(kZORUDGSIHandle, qp) : backend.qps.Add(qp);
    if (added == nullptr) {
        return nullptr;
    }
    if (isNew && !device->host->CreateQP(added)) {
        backend.qps.Remove(added);
        return nullptr;
    }
    // Counted only now that nothing can fail any more. ZORUD_QPDestroy takes the counts back, and
    // until then neither the completion queues nor the shared receive queue can be destroyed.
    added->sendCQ->numQPs++;
    added->recvCQ->numQPs++;
    if (added->srq != nullptr) {
        added->srq->numQPs++;
    }
    return added;
}

// Waiting is stopped first, so that nothing comes back to a queue pair that is gone. The host is
// told while the object is still whole, and the use counts drop before it leaves the table.
void ZORUD_QPDestroy(ZORUDDevice* device, VRDMAQP* qp) {
    VRDMAQP_StopWaiting(qp);
    device->host->DestroyQP(qp);
    qp->sendCQ->numQPs--;
    qp->recvCQ->numQPs--;
    if (qp->srq != nullptr) {
        qp->srq->numQPs--;
    }
    device->backend->qps.Remove(qp);
    device->host->WorkEnded();
}

// Only judges a change of state and changes nothing. ZORUD_QPModify doesn't repeat these checks,
// so its callers have to make them first.
bool ZORUD_QPCheckTransition(const VRDMAQP& qp, uint32_t from, uint32_t to, uint32_t mask) {
    // The states a guest may name as the one it believes the queue pair to be in.
    constexpr uint32_t kNamed = Bits({ZORUD_QPS_RTR, ZORUD_QPS_RTS, ZORUD_QPS_SQD, ZORUD_QPS_SQE});
    // The bounds come first, since `from` indexes kSuccessors and `to` is a shift count.
    if (from > ZORUD_QPS_ERR || to > ZORUD_QPS_ERR || (kSuccessors[from] >> to & 1) == 0 ||
        ((mask & ZORUD_QPM_CURRENT_STATE) != 0 && (kNamed >> from & 1) == 0)) {
        return false;
    }
    const auto [required, optional] = GetMasks(qp.type, from, to);
    // From RESET to INIT a reliable connection needs 0x38, so a mask of 0x30 fails.
    // ZORUD_QPM_STATE is accepted with every change.
    return (mask & required) == required && (mask & ~(required | optional | ZORUD_QPM_STATE)) == 0;
}

// Builds the new attributes in a copy and stores them only if the host agrees, so a refusal leaves
// the queue pair as it was. After a reset, false can also mean that the ring couldn't be cleared,
// and by then the reset has taken place.
bool ZORUD_QPModify(ZORUDDevice* device, VRDMAQP* qp, ZORUDQPState state, uint32_t mask,
                    const ZORUDQPAttributes& attributes) {
    ZORUDQPAttributes next = qp->attributes;
    next.currentState = next.state;
    next.state = state;
    const uint32_t before = next.currentState;
    // A reset takes no attributes from the caller and forgets the peer.
    if (state == ZORUD_QPS_RESET) {
        next.destination = kZORUDNoHandle;
        next.address = {};
        mask = 0;
    }
    // Takes over a field only if its bit is in the mask. All others keep their present value.
    const auto copy = [&](ZORUDQPMask bit, auto ZORUDQPAttributes::*field) {
        if ((mask & bit) != 0) {
            next.*field = attributes.*field;
        }
    };
    copy(ZORUD_QPM_PATH_MTU, &ZORUDQPAttributes::pathMTU);
    copy(ZORUD_QPM_QKEY, &ZORUDQPAttributes::qkey);
    copy(ZORUD_QPM_RQ_PSN, &ZORUDQPAttributes::rqPSN);
    copy(ZORUD_QPM_SQ_PSN, &ZORUDQPAttributes::sqPSN);
    copy(ZORUD_QPM_DESTINATION, &ZORUDQPAttributes::destination);
    copy(ZORUD_QPM_ACCESS, &ZORUDQPAttributes::access);
    copy(ZORUD_QPM_PKEY_INDEX, &ZORUDQPAttributes::pkeyIndex);
    copy(ZORUD_QPM_MAX_READS, &ZORUDQPAttributes::maxReads);
    copy(ZORUD_QPM_MAX_RESPONDER_READS, &ZORUDQPAttributes::maxResponderReads);
    copy(ZORUD_QPM_MIN_RNR_TIMER, &ZORUDQPAttributes::minRNRTimer);
    copy(ZORUD_QPM_PORT, &ZORUDQPAttributes::port);
    copy(ZORUD_QPM_TIMEOUT, &ZORUDQPAttributes::timeout);
    copy(ZORUD_QPM_RETRY_COUNT, &ZORUDQPAttributes::retryCount);
    copy(ZORUD_QPM_RNR_RETRY, &ZORUDQPAttributes::rnrRetry);
    copy(ZORUD_QPM_ADDRESS, &ZORUDQPAttributes::address);
    next.rqPSN &= kPSNMask;
    next.sqPSN &= kPSNMask;
    // Cut to 24 bits only when given, so that kZORUDNoHandle stays intact for a queue pair without
    // a destination.
    if ((mask & ZORUD_QPM_DESTINATION) != 0) {
        next.destination &= kPSNMask;
    }
    if (!device->host->ModifyQP(qp, next)) {
        return false;
    }
    qp->attributes = next;
    if (state == ZORUD_QPS_RESET) {
        // Requests under way are dropped together with the connection's state. Unlike in the error
        // state, they get no completions.
        VRDMAQP_StopWaiting(qp);
        qp->connection = {};
        device->host->WorkEnded();
        // Clears the indices, and so drops all work.
        return ZORUD_InitRing(*device, qp->ring, kPageSize);
    }
    if (state == ZORUD_QPS_ERR) {
        ZORUD_QPFlush(device, qp);
        // Tells the guest that this queue pair takes nothing more from the shared receive queue.
        // Checking the earlier state keeps a second change to ERR from repeating the event.
        if (device->shared->hostSuppliesCaps == 0 && qp->srq != nullptr &&
            before != ZORUD_QPS_ERR) {
            device->host->PostEvent(ZORUD_EVENT_LAST_WQE, qp->handle);
        }
    } else if (state == ZORUD_QPS_RTS || (state == ZORUD_QPS_RTR && qp->type == ZORUD_QP_RC)) {
        VRDMAQP_Kick(qp);  // requests may have come while the queue was drained
    }
    return true;
}

// Leads the host to the present state one step at a time, with the queue pair's full attributes at
// each: for RTS it goes through INIT, RTR and RTS. This needs the states to be numbered in that
// order. RESET takes no step, ERR a single one, and states numbered after SQD are led only as far
// as SQD. The queue pair's own attributes don't change.
bool ZORUD_QPReplay(ZORUDDevice* device, VRDMAQP* qp) {
    ZORUDQPAttributes step = qp->attributes;
    if (qp->attributes.state == ZORUD_QPS_ERR) {
        return device->host->ModifyQP(qp, step);
    }
    const uint32_t last = std::min<uint32_t>(qp->attributes.state, ZORUD_QPS_SQD);
    for (step.state = ZORUD_QPS_INIT; step.state <= last; step.state++) {
        step.currentState = step.state - 1;
        if (!device->host->ModifyQP(qp, step)) {
            return false;
        }
    }
    return true;
}

// Copies the oldest waiting request without taking it. With 16 slots, head 21 is slot 5. Callers
// work on the copy, which the guest can't change any more. False means an empty queue, bad indices
// or memory that can't be read.
bool ZORUD_QPPeek(const ZORUDDevice& device, const VRDMAQP& qp, const ZORUDWorkQueue& queue,
                  ZORUDWRBuffer* buffer) {
    ZORUDRingIndices indices;
    return ReadIndices(device, qp, queue, &indices) &&
           ZORUD_CopyPages(device, qp.ring,
                           queue.firstPage * kPageSize +
                               uint64_t{indices.head & (queue.numSlots - 1)} * queue.slotSize,
                           buffer->data(), queue.slotSize, ZORUDCopy::FromGuest);
}

// Takes the oldest request by moving the head, which frees its slot for the guest. The indices are
// read again, as they may have changed since ZORUD_QPPeek.
bool ZORUD_QPConsume(const ZORUDDevice& device, const VRDMAQP& qp, const ZORUDWorkQueue& queue) {
    ZORUDRingIndices indices;
    if (!ReadIndices(device, qp, queue, &indices)) {
        return false;
    }
    // Wraps at twice the number of slots: with 16 slots, 31 is followed by 0.
    uint32_t head = (indices.head + 1) & (2 * queue.numSlots - 1);
    // Only the head is written, because the tail is the guest's to move.
    return ZORUD_CopyPages(device, qp.ring, queue.indices + offsetof(ZORUDRingIndices, head), &head,
                           sizeof head, ZORUDCopy::ToGuest);
}

void ZORUD_QPComplete(ZORUDDevice* device, const VRDMAQP& qp, const ZORUDSendWR& wr,
                      ZORUDStatus status) {
    // A success is reported only if the request or the queue pair asks for it, a failure in any
    // case.
    if (status == ZORUD_STATUS_OK && !qp.signalAll && (wr.flags & ZORUD_SEND_SIGNALED) == 0) {
        return;
    }
    device->host->PostCompletion(
        qp.sendCQ,
        {.id = wr.id,
         .qp = qp.handle,
         .opcode = CompletionOpcode(wr.opcode),
         .status = status,
         .sourceQP = qp.type == ZORUD_QP_RC ? qp.attributes.destination : wr.remoteQP},
        false);
}

// For errors that arise while working. Unlike ZORUD_QPModify, it neither asks the host for the
// change nor posts an event. The state is set before the flush, so that requests posted later are
// flushed by their doorbells.
void ZORUD_QPFail(ZORUDDevice* device, VRDMAQP* qp) {
    qp->attributes.state = ZORUD_QPS_ERR;
    ZORUD_QPFlush(device, qp);
}

void ZORUD_QPFlush(ZORUDDevice* device, VRDMAQP* qp) {
    FlushSend(device, qp);
    FlushRecv(device, qp);
    device->host->WorkEnded();
}

// Before RTS, requests are dropped without completions, and in the error state they are flushed at
// once. In the states left to the default they stay in the ring until ZORUD_QPModify goes back to
// RTS and kicks the queue.
void ZORUD_QPSendDoorbell(ZORUDDevice* device, VRDMAQP* qp) {
    switch (qp->attributes.state) {
        case ZORUD_QPS_RESET:
        case ZORUD_QPS_INIT:
        case ZORUD_QPS_RTR:
            Discard(*device, *qp, qp->send);
            break;
        case ZORUD_QPS_RTS:
            VRDMAQP_Kick(qp);
            break;
        case ZORUD_QPS_ERR:
            FlushSend(device, qp);
            break;
        default:
            break;
    }
}

// Requests for receiving may be posted from INIT on, and outside RESET and ERR they just stay in
// the ring.
void ZORUD_QPRecvDoorbell(ZORUDDevice* device, VRDMAQP* qp) {
    switch (qp->attributes.state) {
        case ZORUD_QPS_RESET:
            Discard(*device, *qp, qp->recv);
            break;
        case ZORUD_QPS_INIT:
            if (qp->type == ZORUD_QP_RC) {
                device->host->RecvPosted(qp);
            }
            break;
        case ZORUD_QPS_ERR:
            FlushRecv(device, qp);
            // The flush took nothing from a shared receive queue, so the event is what the guest
            // gets instead.
            if (qp->srq != nullptr) {
                device->host->PostEvent(ZORUD_EVENT_LAST_WQE, qp->handle);
            }
            break;
        default:
            break;
    }
}

// Reads the scatter/gather entries of a request from its copy and adds up their lengths. The count
// comes from the guest, so it is checked before anything is allocated or read: more entries than
// the slot was laid out for would run past it.
bool ZORUD_SGETotal(const ZORUDWorkQueue& queue, const ZORUDWRBuffer& buffer, uint32_t count,
                    ZORUDPieces* pieces) {
    if (count > queue.maxSGEs) {
        return false;
    }
    *pieces = {std::vector<ZORUDSGE>(count), 0};
    for (size_t offset = queue.sgeOffset; ZORUDSGE & piece : pieces->list) {
        memcpy(&piece, buffer.data() + offset, sizeof piece);
        offset += sizeof piece;
        // A length of zero stands for the longest one. A single such entry just reaches the limit
        // below, and any further entry exceeds it.
        piece.length = piece.length == 0 ? kZORUDLongestSGE : piece.length;
        pieces->length += piece.length;
    }
    return pieces->length <= kZORUDLongestSGE;
}

// Copies between `bytes` and the part of a request's memory that begins at `offset`, across as
// many entries as it takes. With entries of 100 and 200 bytes, 80 bytes at offset 60 are 40 at the
// end of the first and 40 at the start of the second. A failure may leave the earlier entries
// copied.
ZORUDStatus ZORUD_SGECopy(ZORUDDevice* device, const VRDMAPD* pd, const ZORUDPieces& pieces,
                          uint64_t offset, std::span<uint8_t> bytes, ZORUDCopy direction) {
    // Compared by subtraction, so that a large offset can't wrap the sum.
    if (offset > pieces.length || bytes.size() > pieces.length - offset) {
        return ZORUD_STATUS_LENGTH;
    }
    for (const ZORUDSGE& piece : pieces.list) {
        if (offset >= piece.length) {
            offset -= piece.length;
            continue;
        }
        const size_t size = std::min<size_t>(piece.length - offset, bytes.size());
        if (size == 0) {
            break;
        }
        // Looked up for each entry and each copy, since a region may have been invalidated or
        // destroyed since the last one.
        VRDMAMR* const mr = ZORUD_MRFind(*device, piece.key);
        if (mr == nullptr || ZORUD_MRAccess(device, mr, pd, piece.address + offset,
                                            bytes.first(size), direction) != ZORUD_STATUS_OK) {
            return ZORUD_STATUS_PROTECTION;
        }
        bytes = bytes.subspan(size);
        // Only the first entry used is entered in the middle.
        offset = 0;
    }
    return ZORUD_STATUS_OK;
}
