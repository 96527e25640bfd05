// The work of connected queue pairs. The requester sends its requests in messages of at most one
// path MTU, and keeps them until the peer answers: with the data of a read, or with an
// acknowledgement. Both count the answers, so that each belongs to the oldest request. After any
// other answer, and after a link is lost in the midst of a request, the connection is over.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "devices/zorud/zorudMessage.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/poll/poll.h"

namespace {

// Tries are two seconds apart, so a path that stays pending is given up at the seventh, about 14
// seconds after the first call.
constexpr uint32_t kRetries = 7;
constexpr int64_t kRetryUs = 2'000'000;
// A range is 8 bytes of address, 4 of key and 4 of length. A value is either immediate data or a
// key to invalidate.
constexpr size_t kRangeSize = 16, kValueSize = 4;
constexpr size_t kMaxAnswers = 1024;  // no adapter has more requests under way

// Turns the number in the attributes into bytes: 3 gives 1024.
uint32_t MTUOf(const VRDMAQP& qp) { return 128u << qp.attributes.pathMTU; }

// Counts in 24 bits and returns the new value, so 0xFFFFFF is followed by 0. After a reset to 0
// the first number given out is 1.
uint32_t Next(uint32_t* count) { return *count = (*count + 1) & kZORUD24Bits; }

// Moves the number on by the messages that the length takes, rounded up: 2500 bytes at an MTU of
// 1024 add 3, and no bytes add 0. Requester and responder both count with this function, so they
// stay in step.
void Advance(const VRDMAQP& qp, uint64_t length, uint32_t* psn) {
    *psn = (*psn + (length + MTUOf(qp) - 1) / MTUOf(qp)) & kZORUD24Bits;
}

// All zero when the guest has named none.
ZORUDGID OwnGID(const VRDMAQP& qp) {
    const uint8_t index = qp.attributes.address.sourceGIDIndex;
    return index < kZORUDGIDs ? qp.device->shared->gids[index] : ZORUDGID{};
}

// Whether it comes from the queue pair's peer. Any machine of the group may send messages.
bool IsFromPeer(const VRDMAQP& qp, const ZORUDMessage& message) {
    // The first test matters for a queue pair without a GID of its own: a message with an all-zero
    // target would otherwise match it.
    const ZORUDGID own = OwnGID(qp);
    return own != ZORUDGID{} && message.target == own &&
           message.source == std::to_array(qp.attributes.address.gid) &&
           message.sourceQP == qp.attributes.destination;
}

// ---- Messages ----------------------------------------------------------------------------------

std::vector<uint8_t> Build(const VRDMAQP& qp, ZORUDMessage message, size_t extraSize,
                           size_t payloadSize) {
    const ZORUDAddress& address = qp.attributes.address;
    // Laid out as in the first word of an IPv6 header, without the version: class 0x10 and flow
    // label 5 give 0x01000005. The mask keeps a flow label of more than 20 bits out of the class.
    message.classAndFlow =
        static_cast<uint32_t>(address.trafficClass) << 20 | (address.flowLabel & 0xFFFFF);
    message.hopLimit = address.hopLimit;
    message.source = OwnGID(qp);
    message.target = std::to_array(address.gid);
    message.targetQP = qp.attributes.destination;
    message.sourceQP = qp.handle;
    return ZORUD_BuildMessage(message, (qp.device->caps.gidTypes & ZORUD_GID_ROUTABLE) != 0,
                              extraSize, payloadSize);
}

ZORUDTransmit Transmit(const VRDMAQP& qp, std::span<const uint8_t> message) {
    return qp.device->host->Transmit(std::to_array(qp.attributes.address.gid), message);
}

// ---- Requester ---------------------------------------------------------------------------------

void FailRequest(VRDMAQP* qp, const ZORUDSendWR& wr, ZORUDStatus status) {
    // The request is completed with its own status before the queue pair fails as a whole.
    ZORUD_QPComplete(qp->device, *qp, wr, status);
    ZORUD_QPFail(qp->device, qp);
}

bool IsKnownRequest(uint32_t opcode) {
    // The first test relies on the order of the opcodes: every one up to ZORUD_WR_READ is
    // accepted.
    return opcode <= ZORUD_WR_READ || opcode == ZORUD_WR_SEND_INVALIDATE ||
           opcode == ZORUD_WR_LOCAL_INVALIDATE || opcode == ZORUD_WR_FAST_REGISTER;
}

// Takes a request from the queue and makes it the one to send, or carries it out when it is local.
// False when there is none, or when it has to wait.
bool TakeRequest(VRDMAQP* qp) {
    ZORUDDevice* const device = qp->device;
    ZORUDConnection& connection = qp->connection;
    ZORUDWRBuffer buffer;
    ZORUDRequest request;
    // At most as many requests are outstanding as the queue has slots. While the link isn't open,
    // requests stay in the guest's queue. Peeking doesn't take them out.
    if (device->isHeld || connection.outstanding.size() >= qp->send.numSlots ||
        !device->host->IsOpen(std::to_array(qp->attributes.address.gid)) ||
        !ZORUD_QPPeek(*device, *qp, qp->send, &buffer)) {
        return false;
    }
    memcpy(&request.wr, buffer.data(), sizeof request.wr);
    // `wr` refers into `request`, so it must not be used any more once the request has been moved
    // away.
    const ZORUDSendWR& wr = request.wr;
    const bool isRead = wr.opcode == ZORUD_WR_READ;
    const uint32_t maxReads = qp->attributes.maxReads;
    // A fenced request waits for all reads under way, a read only for a free place among maxReads.
    // When maxReads is 0 and no read is under way, no place would ever come free, so the read
    // isn't held back and meets the error below.
    const bool mustWait = connection.numReads != 0 && ((wr.flags & ZORUD_SEND_FENCED) != 0 ||
                                                       (isRead && connection.numReads >= maxReads));
    // Consuming comes last. A request that has to wait is therefore still at the head of the queue
    // when it is looked at the next time.
    if (!IsKnownRequest(wr.opcode) ||
        !ZORUD_SGETotal(qp->send, buffer, wr.numSGEs, &request.pieces) || mustWait ||
        !ZORUD_QPConsume(*device, *qp, qp->send)) {
        return false;
    }
    if (isRead && maxReads == 0) {
        FailRequest(qp, wr, ZORUD_STATUS_OPERATION);
        return false;
    }
    if (wr.opcode != ZORUD_WR_LOCAL_INVALIDATE && wr.opcode != ZORUD_WR_FAST_REGISTER) {
        // A read counts from the moment it is taken, before it is sent. CompleteOldest takes it
        // off again.
        connection.numReads += isRead;
        connection.sending = std::move(request);
        return true;
    }
    // Local requests are carried out at once, whatever is outstanding before them. bit_cast reads
    // the same bytes in their fast-register form, and compiles only while both structures have the
    // same size.
    const ZORUDStatus status =
        wr.opcode == ZORUD_WR_LOCAL_INVALIDATE
            ? ZORUD_MRInvalidate(device, qp->pd, wr.immediateOrKey)
            : ZORUD_MRFastRegister(device, qp->pd, std::bit_cast<ZORUDFastRegisterWR>(wr));
    if (status != ZORUD_STATUS_OK) {
        FailRequest(qp, wr, status);
        return false;
    }
    // Completions have to come in the order of the requests. With nothing outstanding this one is
    // reported now; otherwise it joins the list, and CompleteOldest reports it right after the
    // request before it.
    if (connection.outstanding.empty()) {
        ZORUD_QPComplete(device, *qp, wr, status);
    } else {
        request.isLocal = true;
        connection.outstanding.push_back(std::move(request));
    }
    return true;
}

// Moves the request from `sending` to the end of `outstanding` and gives it the number that its
// answer must bear. There must be a request in `sending`. Numbers and places are given out
// together, so the front of the list always has the lowest count.
void AwaitAnswer(VRDMAQP* qp) {
    ZORUDConnection& connection = qp->connection;
    connection.sending->response = Next(&connection.lastResponse);
    connection.outstanding.push_back(*std::exchange(connection.sending, std::nullopt));
}

// The next message of the request. False when the link doesn't take it.
bool SendPart(VRDMAQP* qp) {
    ZORUDRequest& request = *qp->connection.sending;
    const ZORUDSendWR& wr = request.wr;
    const bool isRead = wr.opcode == ZORUD_WR_READ;
    const bool isWrite = wr.opcode == ZORUD_WR_WRITE || wr.opcode == ZORUD_WR_WRITE_IMMEDIATE;
    // At an MTU of 1024, a send of 2500 bytes goes out as 1024, 1024 and 452 bytes: first, middle
    // and last. An empty one is a single message without payload, and so is a read of any length.
    const uint64_t size =
        isRead ? 0 : std::min<uint64_t>(MTUOf(*qp), request.pieces.length - request.done);
    const bool isFirst = request.done == 0;
    const bool isLast = isRead || request.done + size == request.pieces.length;
    const uint8_t part = isFirst ? (isLast ? ZORUD_MSG_SEND_ONLY : ZORUD_MSG_SEND_FIRST)
                                 : (isLast ? ZORUD_MSG_SEND_LAST : ZORUD_MSG_SEND_MIDDLE);
    // sqPSN moves only after the last part, so all messages of one request carry the same number.
    // The responder expects just that, since its rqPSN also waits for the end of the request.
    ZORUDMessage message = {.psn = qp->attributes.sqPSN};
    // The write opcodes follow each other in the same order as those of sends, so the part can
    // simply be added to the first of them.
    message.opcode = isRead ? ZORUD_MSG_READ : isWrite ? ZORUD_MSG_WRITE_FIRST + part : part;
    if (isLast) {
        const bool hasImmediate =
            wr.opcode == ZORUD_WR_SEND_IMMEDIATE || wr.opcode == ZORUD_WR_WRITE_IMMEDIATE;
        // Sent with the last part only. The responder treats immediate data on an earlier part as
        // malformed.
        message.flags = (hasImmediate ? ZORUD_MSG_IMMEDIATE : 0) |
                        (wr.opcode == ZORUD_WR_SEND_INVALIDATE ? ZORUD_MSG_INVALIDATE : 0) |
                        ((wr.flags & ZORUD_SEND_SOLICITED) != 0 ? ZORUD_MSG_SOLICITED : 0);
    }
    const bool hasValue = (message.flags & (ZORUD_MSG_IMMEDIATE | ZORUD_MSG_INVALIDATE)) != 0;
    // Only the first message of a write names the remote range. The responder keeps it and counts
    // the later parts from there.
    const size_t rangeSize = isRead || (isWrite && isFirst) ? kRangeSize : 0;
    std::vector<uint8_t> bytes = Build(*qp, message, rangeSize + (hasValue ? kValueSize : 0), size);
    // Behind the header come the range, then the value, then the payload. For a whole write with
    // immediate data in one message these lie at offsets 0, 16 and 20.
    uint8_t* const extra = bytes.data() + kZORUDMessageHeader;
    if (rangeSize != 0) {
        const auto remote = std::bit_cast<ZORUDRemoteWR>(wr);
        StoreBigEndian(extra, remote.address);
        StoreBigEndian(extra + 8, remote.key);
        StoreBigEndian(extra + 12, static_cast<uint32_t>(request.pieces.length));
    }
    if (hasValue) {
        StoreBigEndian(extra + rangeSize, wr.immediateOrKey);
    }
    if (ZORUD_SGECopy(qp->device, qp->pd, request.pieces, request.done, std::span(bytes).last(size),
                      ZORUDCopy::FromGuest) != ZORUD_STATUS_OK) {
        // Empties `sending` before the queue pair fails. `request` and `wr` refer into it and must
        // not be used after this.
        FailRequest(qp, std::exchange(qp->connection.sending, std::nullopt)->wr,
                    ZORUD_STATUS_PROTECTION);
        return false;
    }
    switch (Transmit(*qp, bytes)) {
        case ZORUDTransmit::Busy:
            // request.done hasn't moved and the request is still in `sending`, so the same part is
            // built again, with the guest's data read anew, on the next call.
            return false;
        case ZORUDTransmit::Lost:
            FailRequest(qp, std::exchange(qp->connection.sending, std::nullopt)->wr,
                        ZORUD_STATUS_GENERAL);
            return false;
        case ZORUDTransmit::Sent:
            break;
    }
    request.done += size;
    if (isLast) {
        // The length is used before AwaitAnswer, which moves the request away from under the
        // reference.
        Advance(*qp, request.pieces.length, &qp->attributes.sqPSN);
        AwaitAnswer(qp);
    }
    return true;
}

void SendRequests(VRDMAQP* qp) {
    // A guest that posts local requests without end doesn't keep the process here. What has begun
    // is sent to its end, also when the driver drains the queue.
    for (uint32_t taken = 0;;) {
        // Lets through numSlots requests in one call: with 64 slots the 65th try returns. A
        // request already in `sending` skips the whole test, the one for the state included.
        if (!qp->connection.sending && (qp->attributes.state != ZORUD_QPS_RTS ||
                                        taken++ == qp->send.numSlots || !TakeRequest(qp))) {
            return;
        }
        // After a local request `sending` is still empty, and the loop goes on to take the next
        // one.
        if (qp->connection.sending && !SendPart(qp)) {
            return;
        }
    }
}

// Completes the oldest request, and the local ones that waited for it.
void CompleteOldest(VRDMAQP* qp, ZORUDStatus status) {
    // The list must not be empty, which both callers make sure of.
    ZORUDConnection& connection = qp->connection;
    do {
        const ZORUDRequest request = std::move(connection.outstanding.front());
        connection.outstanding.pop_front();
        connection.numReads -= request.wr.opcode == ZORUD_WR_READ;
        ZORUD_QPComplete(qp->device, *qp, request.wr, status);
    } while (status == ZORUD_STATUS_OK && !connection.outstanding.empty() &&
             connection.outstanding.front().isLocal);
    // With an error the loop ends after one request. What is left in the list is the business of
    // ZORUD_QPFail.
    if (status != ZORUD_STATUS_OK) {
        ZORUD_QPFail(qp->device, qp);
    }
}

// Copies one message of read data into the pieces of the oldest request and returns the status to
// go on with. request.done is the position for the copy, and also shows whether a first, middle or
// last message is due.
ZORUDStatus TakeReadData(VRDMAQP* qp, const ZORUDMessage& message, std::span<const uint8_t> data) {
    ZORUDRequest& request = qp->connection.outstanding.front();
    const bool isFirst =
        message.opcode == ZORUD_MSG_READ_FIRST || message.opcode == ZORUD_MSG_READ_ONLY;
    const bool isLast =
        message.opcode == ZORUD_MSG_READ_LAST || message.opcode == ZORUD_MSG_READ_ONLY;
    // The oldest request expects an acknowledgement, so the two sides no longer agree on which
    // answer is which.
    if (request.wr.opcode != ZORUD_WR_READ) {
        return ZORUD_STATUS_RETRY_EXCEEDED;
    }
    // All data has to arrive before the read succeeds.
    if (isFirst != (request.done == 0) || data.size() > MTUOf(*qp) ||
        (!isLast && data.size() != MTUOf(*qp)) ||
        (isLast && request.done + data.size() != request.pieces.length)) {
        return ZORUD_STATUS_BAD_RESPONSE;
    }
    // ZORUD_SGECopy works in both directions and takes bytes that it could write to, while the
    // received data is read-only.
    std::vector<uint8_t> copy(data.begin(), data.end());
    if (ZORUD_SGECopy(qp->device, qp->pd, request.pieces, request.done, copy, ZORUDCopy::ToGuest) !=
        ZORUD_STATUS_OK) {
        return ZORUD_STATUS_PROTECTION;
    }
    request.done += data.size();
    // The number of the answer is compared only with the last message, when the read would
    // otherwise be complete.
    return isLast && message.response != request.response ? ZORUD_STATUS_GENERAL : ZORUD_STATUS_OK;
}

void ReceiveResponse(VRDMAQP* qp, const ZORUDMessage& message, std::span<const uint8_t> payload) {
    ZORUDConnection& connection = qp->connection;
    // Answers still count in SQD, since what has been sent before the drain is to be completed.
    // SendRequests takes no new request in that state.
    if ((qp->attributes.state != ZORUD_QPS_RTS && qp->attributes.state != ZORUD_QPS_SQD) ||
        !IsFromPeer(*qp, message)) {
        return;
    }
    const bool isAcknowledgement = message.opcode == ZORUD_MSG_ACKNOWLEDGE;
    // The peer refuses at the first bad part, perhaps while later ones are still to be sent.
    // Without this step the refused request would be missing from `outstanding`, and its answer
    // would find no request. Its remaining parts are no longer sent.
    if (isAcknowledgement && message.syndrome != 0 && connection.sending) {
        AwaitAnswer(qp);  // the peer has refused its first part
    }
    if (connection.outstanding.empty()) {
        ZORUD_QPFail(qp->device, qp);
        return;
    }
    const ZORUDRequest& oldest = connection.outstanding.front();
    if (!isAcknowledgement) {
        const ZORUDStatus status = TakeReadData(qp, message, payload);
        if (status == ZORUD_STATUS_OK &&
            (message.opcode == ZORUD_MSG_READ_FIRST || message.opcode == ZORUD_MSG_READ_MIDDLE)) {
            // The read stays the oldest request until its last message has come.
            return;
        }
        CompleteOldest(qp, status);
    } else if (oldest.response != message.response ||
               (message.syndrome == 0 && oldest.wr.opcode == ZORUD_WR_READ)) {
        // Either the count is wrong, or a plain acknowledgement has come for a read, which only
        // its data can complete. A refusal of a read is valid and goes to the next branch.
        ZORUD_QPFail(qp->device, qp);
    } else {
        // The responder puts a ZORUDStatus into the syndrome, so it can serve as the status of the
        // completion without translation.
        CompleteOldest(qp, static_cast<ZORUDStatus>(message.syndrome));
    }
    // The answer may have made room for another read or released a fenced request, and no doorbell
    // would come for those.
    SendRequests(qp);
}

// ---- Responder ---------------------------------------------------------------------------------

void SendAnswers(VRDMAQP* qp) {
    // Sends answers in order until there are none left or the link is busy. An acknowledgement has
    // an empty range, so it is a single message without payload. A read is cut up by MTU, and
    // range.done keeps its progress from one call to the next.
    std::deque<ZORUDAnswer>& answers = qp->connection.answers;
    while (!answers.empty()) {
        ZORUDAnswer& answer = answers.front();
        ZORUDRemoteRange& range = answer.range;
        // In the error state no more read data goes out, but an acknowledgement still does, such
        // as the refusal that led to that state.
        if (answer.isRead && qp->attributes.state == ZORUD_QPS_ERR) {
            answers.pop_front();
            continue;
        }
        const uint32_t size = std::min(MTUOf(*qp), range.length - range.done);
        const bool isLast = range.done + size == range.length;
        const ZORUDMessageOpcode opcode =
            !answer.isRead    ? ZORUD_MSG_ACKNOWLEDGE
            : range.done == 0 ? (isLast ? ZORUD_MSG_READ_ONLY : ZORUD_MSG_READ_FIRST)
                              : (isLast ? ZORUD_MSG_READ_LAST : ZORUD_MSG_READ_MIDDLE);
        std::vector<uint8_t> bytes = Build(*qp,
                                           {.opcode = opcode,
                                            .psn = answer.psn,
                                            .syndrome = answer.syndrome,
                                            .response = answer.response},
                                           0, size);
        // The region is looked up and checked again for every message, since the guest may have
        // destroyed or invalidated it after the read was accepted. An answer without payload needs
        // no region.
        VRDMAMR* const mr = size != 0 ? ZORUD_MRFind(*qp->device, range.key) : nullptr;
        const bool isRead =
            size == 0 ||
            (mr != nullptr && mr->rkey == range.key &&
             (mr->access & ZORUD_ACCESS_REMOTE_READ) != 0 &&
             ZORUD_MRAccess(qp->device, mr, qp->pd, range.address + range.done,
                            std::span(bytes).last(size), ZORUDCopy::FromGuest) == ZORUD_STATUS_OK);
        // Data that can't be read is treated like a lost link: no message goes out and the queue
        // pair fails.
        const ZORUDTransmit sent = isRead ? Transmit(*qp, bytes) : ZORUDTransmit::Lost;
        if (sent == ZORUDTransmit::Busy) {
            // The answer stays at the front with range.done as it was, so the next call builds the
            // same message again.
            return;
        }
        if (sent == ZORUDTransmit::Lost) {
            // This also ends `answer` and `range`, which refer into the list.
            answers.clear();
            ZORUD_QPFail(qp->device, qp);
            return;
        }
        range.done += size;
        if (isLast) {
            answers.pop_front();
        }
    }
}

// Numbers the answer as it joins the list. Reads and acknowledgements share one count, just as the
// requester's AwaitAnswer counts both, so the number tells which request is meant.
void Answer(VRDMAQP* qp, ZORUDAnswer answer) {
    answer.response = Next(&qp->connection.lastAnswer);
    qp->connection.answers.push_back(answer);
    SendAnswers(qp);
}

// What becomes of a request: how the receive request that it uses is completed, the event that the
// driver gets, and the syndrome that the peer gets.
struct Outcome {
    ZORUDStatus status = ZORUD_STATUS_OK;
    // The empty value means that no event is posted.
    ZORUDEvent event = {};
    ZORUDStatus syndrome = ZORUD_STATUS_OK;
    bool fails = true;  // and the queue pair with it
    // When false, the peer hears nothing, not even a refusal.
    bool isAnswered = true;
};
constexpr Outcome kAccepted = {.fails = false};
// The fault lies with the receiver's own memory. Its driver sees a protection error, while the
// peer is told only that the operation failed.
constexpr Outcome kMisplaced = {ZORUD_STATUS_PROTECTION, {}, ZORUD_STATUS_REMOTE_OPERATION};
constexpr Outcome kMalformed = {ZORUD_STATUS_INVALID_REQUEST, ZORUD_EVENT_REQUEST_ERROR,
                                ZORUD_STATUS_INVALID_REQUEST};
// Only the requester's connection ends, when CompleteOldest sees the syndrome. This queue pair
// goes on, as it does after kNoReceive and kNoReads.
constexpr Outcome kOutOfOrder = {.syndrome = ZORUD_STATUS_RETRY_EXCEEDED, .fails = false};
constexpr Outcome kNoAccess = {ZORUD_STATUS_OK, ZORUD_EVENT_ACCESS_ERROR,
                               ZORUD_STATUS_REMOTE_ACCESS};
constexpr Outcome kBadReceive = {ZORUD_STATUS_OPERATION, {}, ZORUD_STATUS_REMOTE_OPERATION};
constexpr Outcome kNoReceive = {.syndrome = ZORUD_STATUS_NO_RECEIVE, .fails = false};
constexpr Outcome kTooLong = {ZORUD_STATUS_LENGTH, {}, ZORUD_STATUS_INVALID_REQUEST};
constexpr Outcome kNoCompletion = {.isAnswered = false};
constexpr Outcome kNotInvalidated = {.event = ZORUD_EVENT_ACCESS_ERROR};
constexpr Outcome kNoReads = {.syndrome = ZORUD_STATUS_INVALID_REQUEST, .fails = false};

// Leaves the next receive request in connection.receive, from the shared queue when there is one.
// After kBadReceive it is there too, so that ReceiveRequest can complete it with the error. After
// kNoReceive nothing has been taken.
Outcome TakeReceive(VRDMAQP* qp) {
    const ZORUDDevice& device = *qp->device;
    ZORUDWRBuffer buffer = {};
    ZORUDWorkQueue queue = qp->recv;
    if (qp->srq != nullptr) {
        // A shared queue has its own limit of pieces, so the description used for ZORUD_SGETotal
        // is made up here instead of being taken from the queue pair.
        queue = {.sgeOffset = sizeof(ZORUDRecvWR), .maxSGEs = qp->srq->attributes.maxSGEs};
        if (!device.host->GetSRQRecv(qp->srq, std::span(buffer).first(qp->srq->slotSize))) {
            return kNoReceive;
        }
    } else if (!ZORUD_QPPeek(device, *qp, queue, &buffer) || !ZORUD_QPConsume(device, *qp, queue)) {
        return kNoReceive;
    }
    ZORUDRecvWR wr;
    memcpy(&wr, buffer.data(), sizeof wr);
    qp->connection.receive = {.id = wr.id};
    return ZORUD_SGETotal(queue, buffer, wr.numSGEs, &qp->connection.receive->pieces) ? kAccepted
                                                                                      : kBadReceive;
}

bool MayAccess(const VRDMAQP& qp, const ZORUDRemoteRange& range, uint32_t access) {
    // The queue pair itself has to permit the access, even for an empty range, which needs no
    // region.
    if ((qp.attributes.access & access) == 0) {
        return false;
    }
    const VRDMAMR* const mr = range.length != 0 ? ZORUD_MRFind(*qp.device, range.key) : nullptr;
    // Compares by subtraction, since address plus length could wrap around. In a region of 0x2000
    // bytes at 0x1000, address 0x2000 is at offset 0x1000; a length of 0x1000 still fits and
    // 0x1001 doesn't.
    return range.length == 0 || (mr != nullptr && mr->pd == qp.pd && mr->rkey == range.key &&
                                 (mr->access & access) != 0 && range.address >= mr->start &&
                                 range.address - mr->start <= mr->length &&
                                 range.length <= mr->length - (range.address - mr->start));
}

// Once a request has begun, only a middle or last message of the same kind may follow. After any
// other opcode a new request has to begin.
bool Follows(uint8_t opcode, uint8_t previous) {
    switch (previous) {
        case ZORUD_MSG_SEND_FIRST:
        case ZORUD_MSG_SEND_MIDDLE:
            return opcode == ZORUD_MSG_SEND_MIDDLE || opcode == ZORUD_MSG_SEND_LAST;
        case ZORUD_MSG_WRITE_FIRST:
        case ZORUD_MSG_WRITE_MIDDLE:
            return opcode == ZORUD_MSG_WRITE_MIDDLE || opcode == ZORUD_MSG_WRITE_LAST;
        default:
            return opcode == ZORUD_MSG_SEND_FIRST || opcode == ZORUD_MSG_SEND_ONLY ||
                   opcode == ZORUD_MSG_WRITE_FIRST || opcode == ZORUD_MSG_WRITE_ONLY ||
                   opcode == ZORUD_MSG_READ;
    }
}

Outcome CompleteReceive(VRDMAQP* qp, const ZORUDMessage& message, uint32_t value, bool isWrite) {
    ZORUDConnection& connection = qp->connection;
    // Cleared before it is acted on, so that it can't carry over to the next request.
    const bool invalidates = std::exchange(connection.invalidates, false);
    // The key is invalidated before the completion is posted. A guest that sees the completion can
    // rely on it. On failure the receive request stays where it is.
    if (invalidates &&
        ZORUD_MRInvalidate(qp->device, qp->pd, connection.keyToInvalidate) != ZORUD_STATUS_OK) {
        return kNotInvalidated;
    }
    const bool hasImmediate = (message.flags & ZORUD_MSG_IMMEDIATE) != 0;
    // There must be a receive request here: TakeSend has one from the first message on, and
    // TakeWrite takes one for immediate data.
    const ZORUDReceive receive = *std::exchange(connection.receive, std::nullopt);
    // A write puts its data into the remote range and nothing into the pieces of the receive
    // request, so its length comes from there.
    const bool posted = qp->device->host->PostCompletion(
        qp->recvCQ,
        {.id = receive.id,
         .qp = qp->handle,
         .opcode = isWrite ? kZORUDCompletedWrite : kZORUDCompletedReceive,
         .length = isWrite ? connection.write.done : static_cast<uint32_t>(receive.done),
         .immediateOrKey = invalidates ? connection.keyToInvalidate : value,
         .flags = (hasImmediate ? ZORUD_COMPLETION_IMMEDIATE : 0u) |
                  (invalidates ? ZORUD_COMPLETION_INVALIDATED : 0u)},
        (message.flags & ZORUD_MSG_SOLICITED) != 0);
    return posted ? kAccepted : kNoCompletion;
}

Outcome TakeSend(VRDMAQP* qp, const ZORUDMessage& message, uint32_t value,
                 std::span<uint8_t> data) {
    ZORUDConnection& connection = qp->connection;
    // The first message takes the receive request, and the later ones go on filling it from
    // receive.done.
    if (message.opcode == ZORUD_MSG_SEND_FIRST || message.opcode == ZORUD_MSG_SEND_ONLY) {
        const Outcome outcome = TakeReceive(qp);
        if (outcome.syndrome != ZORUD_STATUS_OK) {
            return outcome;
        }
    } else if (!connection.receive) {
        return kBadReceive;
    }
    ZORUDReceive& receive = *connection.receive;
    const ZORUDStatus status =
        ZORUD_SGECopy(qp->device, qp->pd, receive.pieces, receive.done, data, ZORUDCopy::ToGuest);
    if (status != ZORUD_STATUS_OK) {
        // ZORUD_STATUS_LENGTH means that the peer sends more than the pieces hold, which is the
        // peer's fault. Any other error is blamed on this side.
        return status == ZORUD_STATUS_LENGTH ? kTooLong : kMisplaced;
    }
    receive.done += data.size();
    // The key is only noted here. CompleteReceive invalidates it when all data of the request has
    // arrived.
    if ((message.flags & ZORUD_MSG_INVALIDATE) != 0) {
        connection.invalidates = true;
        connection.keyToInvalidate = value;
    }
    if (message.opcode != ZORUD_MSG_SEND_LAST && message.opcode != ZORUD_MSG_SEND_ONLY) {
        return kAccepted;
    }
    // All parts carried the old number, so it moves once, by the whole request: 2500 bytes at an
    // MTU of 1024 add 3.
    Advance(*qp, receive.done, &qp->attributes.rqPSN);
    return CompleteReceive(qp, message, value, false);
}

Outcome TakeWrite(VRDMAQP* qp, const ZORUDMessage& message, uint32_t value,
                  std::span<uint8_t> data) {
    ZORUDRemoteRange& write = qp->connection.write;
    const bool hasImmediate = (message.flags & ZORUD_MSG_IMMEDIATE) != 0;
    // The range is checked again with every part, as the region may have gone since the last one.
    // write.done never exceeds write.length, because of the second test, so the subtraction can't
    // wrap.
    if (!MayAccess(*qp, write, ZORUD_ACCESS_REMOTE_WRITE) ||
        data.size() > write.length - write.done) {
        return kNoAccess;
    }
    // A plain write uses up no receive request. One with immediate data needs it for the
    // completion, and takes it before copying, so that this message writes nothing when there is
    // none.
    if (hasImmediate) {
        const Outcome outcome = TakeReceive(qp);
        if (outcome.syndrome != ZORUD_STATUS_OK) {
            return outcome;
        }
    }
    if (!data.empty() &&
        ZORUD_MRAccess(qp->device, ZORUD_MRFind(*qp->device, write.key), qp->pd,
                       write.address + write.done, data, ZORUDCopy::ToGuest) != ZORUD_STATUS_OK) {
        return kNoAccess;
    }
    write.done += data.size();
    if (message.opcode != ZORUD_MSG_WRITE_LAST && message.opcode != ZORUD_MSG_WRITE_ONLY) {
        return kAccepted;
    }
    Advance(*qp, write.done, &qp->attributes.rqPSN);
    return hasImmediate ? CompleteReceive(qp, message, value, true) : kAccepted;
}

// Checks one message and hands it on by its kind. The order of the checks decides what the peer is
// told: a wrong number is reported before the form of the message is looked at. `answer` is filled
// in only for a read that is accepted.
Outcome TakeRequestMessage(VRDMAQP* qp, const ZORUDMessage& message, std::span<const uint8_t> rest,
                           ZORUDAnswer* answer) {
    const uint8_t opcode = message.opcode;
    const bool isSend = opcode <= ZORUD_MSG_SEND_ONLY;
    const bool hasImmediate = (message.flags & ZORUD_MSG_IMMEDIATE) != 0;
    const bool invalidates = (message.flags & ZORUD_MSG_INVALIDATE) != 0;
    const bool hasRange = opcode == ZORUD_MSG_WRITE_FIRST || opcode == ZORUD_MSG_WRITE_ONLY ||
                          opcode == ZORUD_MSG_READ;
    const bool isEnd = opcode == ZORUD_MSG_SEND_LAST || opcode == ZORUD_MSG_SEND_ONLY ||
                       opcode == ZORUD_MSG_WRITE_LAST || opcode == ZORUD_MSG_WRITE_ONLY;
    const size_t rangeSize = hasRange ? kRangeSize : 0;
    // Has to match what SendPart writes: a single write with immediate data has 20 bytes here, an
    // ordinary middle part none.
    const size_t headerSize = rangeSize + (hasImmediate || invalidates ? kValueSize : 0);
    if (qp->connection.answers.size() >= kMaxAnswers) {
        return kMalformed;  // the peer doesn't take them, whatever it sends
    }
    if (message.psn != qp->attributes.rqPSN) {
        return kOutOfOrder;
    }
    // Immediate data belongs to the end of a request and can't go with a key, as both would use
    // the same 4 bytes. A key goes with sends only. The size has to be tested before the fields
    // are loaded below.
    if (rest.size() < headerSize || !Follows(opcode, qp->connection.previousOpcode) ||
        (hasImmediate && (!isEnd || invalidates)) || (invalidates && !isSend)) {
        return kMalformed;
    }
    const uint32_t value =
        headerSize != rangeSize ? LoadBigEndian<uint32_t>(rest.data() + rangeSize) : 0;
    std::vector<uint8_t> data(rest.begin() + headerSize, rest.end());
    ZORUDRemoteRange range;
    if (hasRange) {
        range = {LoadBigEndian<uint64_t>(rest.data()), LoadBigEndian<uint32_t>(rest.data() + 8),
                 LoadBigEndian<uint32_t>(rest.data() + 12)};
    }
    if (opcode == ZORUD_MSG_READ) {
        if (qp->attributes.maxResponderReads == 0) {
            return kNoReads;
        }
        if (!MayAccess(*qp, range, ZORUD_ACCESS_REMOTE_READ)) {
            return kNoAccess;
        }
        *answer = {.isRead = true, .range = range};
        // A read takes up as many numbers as its data needs messages, though it came as one: 2500
        // bytes at an MTU of 1024 add 3. The memory itself is read later, in SendAnswers.
        Advance(*qp, range.length, &qp->attributes.rqPSN);
        return kAccepted;
    }
    if (isSend) {
        return TakeSend(qp, message, value, data);
    }
    if (hasRange) {
        // Kept for the later parts, which name no range.
        qp->connection.write = range;
    }
    return TakeWrite(qp, message, value, data);
}

// Whether more messages of the same request follow.
bool IsPart(uint8_t opcode) {
    return opcode == ZORUD_MSG_SEND_FIRST || opcode == ZORUD_MSG_SEND_MIDDLE ||
           opcode == ZORUD_MSG_WRITE_FIRST || opcode == ZORUD_MSG_WRITE_MIDDLE;
}

// Whether the payload has a length that its opcode allows. Others are dropped.
bool HasValidLength(const VRDMAQP& qp, const ZORUDMessage& message, size_t size) {
    const size_t headerSize =
        (message.opcode == ZORUD_MSG_WRITE_FIRST || message.opcode == ZORUD_MSG_WRITE_ONLY ||
                 message.opcode == ZORUD_MSG_READ
             ? kRangeSize
             : 0) +
        ((message.flags & (ZORUD_MSG_IMMEDIATE | ZORUD_MSG_INVALIDATE)) != 0 ? kValueSize : 0);
    // At an MTU of 1024, a first or middle message must carry exactly 1024 bytes, and the others
    // up to 1024. The test for a short message comes first, so the subtractions can't wrap.
    return size < headerSize ||  // malformed, which is answered
           (size - headerSize <= MTUOf(qp) &&
            (!IsPart(message.opcode) || size - headerSize == MTUOf(qp)));
}

void ReceiveRequest(VRDMAQP* qp, const ZORUDMessage& message, std::span<const uint8_t> rest) {
    ZORUDDevice* const device = qp->device;
    ZORUDConnection& connection = qp->connection;
    // Messages that fail these tests are dropped without an answer, and nothing changes.
    if ((qp->attributes.state != ZORUD_QPS_RTR && qp->attributes.state != ZORUD_QPS_RTS) ||
        !IsFromPeer(*qp, message) || !HasValidLength(*qp, message, rest.size())) {
        return;
    }
    ZORUDAnswer answer = {.psn = message.psn};
    const Outcome outcome = TakeRequestMessage(qp, message, rest, &answer);
    // Set again because an accepted read has replaced the whole answer.
    answer.psn = message.psn;
    answer.syndrome = outcome.syndrome;
    if (outcome.event != ZORUDEvent{}) {
        device->host->PostEvent(outcome.event, qp->handle);
    }
    // The receive request may have been taken by this message or by an earlier part. It is removed
    // as it is completed, so it can't be completed twice.
    if (outcome.status != ZORUD_STATUS_OK && connection.receive) {
        device->host->PostCompletion(qp->recvCQ,
                                     {.id = std::exchange(connection.receive, std::nullopt)->id,
                                      .qp = qp->handle,
                                      .opcode = kZORUDCompletedReceive,
                                      .status = outcome.status},
                                     (message.flags & ZORUD_MSG_SOLICITED) != 0);
    }
    // A refused message doesn't become the previous one. The event comes once, with the first
    // accepted message, and only while the queue pair is still in RTR.
    if (!outcome.fails && outcome.syndrome == ZORUD_STATUS_OK) {
        connection.previousOpcode = message.opcode;
        if (qp->attributes.state == ZORUD_QPS_RTR &&
            !std::exchange(connection.isEstablished, true)) {
            device->host->PostEvent(ZORUD_EVENT_ESTABLISHED, qp->handle);
        }
    }
    // A request of three messages gets one answer, after the last. A refusal is sent at once,
    // whichever part it concerns.
    if (outcome.isAnswered && (!IsPart(message.opcode) || outcome.syndrome != ZORUD_STATUS_OK)) {
        Answer(qp, answer);
    }
    if (outcome.fails) {
        // Comes after the answer, so that the peer is told the reason before this side enters the
        // error state.
        ZORUD_QPFail(device, qp);
    }
}

// ---- Connection --------------------------------------------------------------------------------

void GoOn(VRDMAQP* qp) {
    if (qp->type != ZORUD_QP_RC) {
        ZORUD_SendDatagrams(qp->device, qp);
        return;
    }
    // Both calls stop when the link is busy and go on from the same message when they are called
    // again.
    SendAnswers(qp);
    SendRequests(qp);
}

// For events that concern many queue pairs. The peer is looked for only when there is a request for
// it, since one that can't be found ends the connection.
void GoOnIfConnected(VRDMAQP* qp) {
    ZORUDWRBuffer buffer;
    if (qp->attributes.state == ZORUD_QPS_RTS && !qp->device->isHeld &&
        ZORUD_QPPeek(*qp->device, *qp, qp->send, &buffer)) {
        VRDMAQP_Kick(qp);
    } else {
        GoOn(qp);
    }
}

// The peer can't be reached: the first request tells the driver why.
void TimeOut(VRDMAQP* qp) {
    ZORUDWRBuffer buffer;
    if (qp->type != ZORUD_QP_RC) {
        return;  // its requests wait for the next doorbell
    }
    // Only the request at the head of the queue gets the timeout status. The others are left to
    // ZORUD_QPFail.
    if (ZORUD_QPPeek(*qp->device, *qp, qp->send, &buffer) &&
        ZORUD_QPConsume(*qp->device, *qp, qp->send)) {
        ZORUDSendWR wr;
        memcpy(&wr, buffer.data(), sizeof wr);
        ZORUD_QPComplete(qp->device, *qp, wr, ZORUD_STATUS_TIMEOUT);
    }
    ZORUD_QPFail(qp->device, qp);
}

// Declared ahead because Wait and Retry refer to each other.
void Retry(void* data);

// A call to the host's Connect may have closed another link, and so have made the queue pair wait
// already. It has only one timer, which goes with it.
void Wait(VRDMAQP* qp) {
    if (!std::exchange(qp->connection.isWaiting, true)) {
        // The timer fires once, and Retry sets the next by calling Wait. isWaiting is true just as
        // long as a timer is set.
        Poll_CallbackRTime(Retry, qp, kRetryUs, false, qp->device->lock);
    }
}

void Retry(void* data) {
    auto* const qp = static_cast<VRDMAQP*>(data);
    ZORUDConnection& connection = qp->connection;
    // The timer has just fired. If the flag stayed set, Wait would take it for a timer still
    // running and start none.
    connection.isWaiting = false;
    // The queue pair was reset or has failed in the meantime, so the waiting ends without a new
    // timer.
    if (qp->attributes.state == ZORUD_QPS_RESET || qp->attributes.state == ZORUD_QPS_ERR) {
        return;
    }
    // Stops at 0 instead of wrapping. From 7 the tries leave 6, 5 and so on, and the seventh
    // leaves 0, which ends the waiting if the path is still pending.
    connection.retries -= connection.retries != 0;
    const ZORUDPath path = qp->device->host->Connect(connection.key, true);
    if (path == ZORUDPath::Ready) {
        GoOn(qp);
    } else if (path == ZORUDPath::Failed || connection.retries == 0) {
        TimeOut(qp);
    } else {
        Wait(qp);
    }
}

}  // namespace

// Asks the host for a path to the peer. When it is pending, the key and the number of tries are
// kept for Retry. While a timer is already set, the host isn't asked, and the new key and number
// are ignored.
ZORUDPath VRDMAQP_Connect(VRDMAQP* qp, const ZORUDPeerKey& key, uint32_t retries) {
    ZORUDConnection& connection = qp->connection;
    if (connection.isWaiting) {
        return ZORUDPath::Pending;
    }
    const ZORUDPath path = qp->device->host->Connect(key, false);
    if (path == ZORUDPath::Pending) {
        connection.key = key;
        connection.retries = retries;
        Wait(qp);
    }
    return path;
}

void VRDMAQP_StopWaiting(VRDMAQP* qp) {
    // Flag and timer go together, so a second call does nothing.
    if (std::exchange(qp->connection.isWaiting, false)) {
        Poll_CallbackRemoveRTime(Retry, qp, false);
    }
}

void VRDMAQP_Kick(VRDMAQP* qp) {
    if (qp->device->state == ZORUDState::LinkDown || qp->device->isHeld) {
        return;  // ZORUD_KickAll follows
    }
    if (qp->type != ZORUD_QP_RC) {
        ZORUD_SendDatagrams(qp->device, qp);
        return;
    }
    const ZORUDAddress& address = qp->attributes.address;
    const MACAddress mac = std::to_array(address.mac);
    const ZORUDPath path = VRDMAQP_Connect(qp,
                                           {.remoteGID = std::to_array(address.gid),
                                            .localGID = OwnGID(*qp),
                                            .remoteMAC = mac,
                                            .localMAC = qp->device->mac,
                                            .initiatorMAC = mac},
                                           kRetries);
    // A pending path needs no branch: a timer is set, and Retry goes on from there.
    if (path == ZORUDPath::Ready) {
        GoOn(qp);
    } else if (path == ZORUDPath::Failed) {
        ZORUD_QPFail(qp->device, qp);
    }
}

void ZORUD_KickAll(ZORUDDevice* device) {
    if (device->backend == nullptr) {
        return;
    }
    device->backend->qps.ForEach([](VRDMAQP* qp) {
        const uint32_t state = qp->attributes.state;
        // Before RTR a queue pair neither sends nor answers.
        if (state == ZORUD_QPS_RESET || state == ZORUD_QPS_INIT) {
            return;
        }
        if (!qp->connection.isWaiting) {
            GoOnIfConnected(qp);
        } else if (qp->device->host->Connect(qp->connection.key, true) == ZORUDPath::Ready) {
            // The path is there before the timer was due. The timer is removed first, or Retry
            // would run as well. If the path isn't ready, the timer stays and no try is used up.
            VRDMAQP_StopWaiting(qp);
            GoOn(qp);
        }
    });
}

bool ZORUD_IsBusy(const ZORUDDevice& device, const ZORUDGID& gid) {
    // Asks whether all queue pairs are idle or have another peer, and negates that: one busy queue
    // pair with this peer is enough.
    return device.backend != nullptr && !device.backend->qps.All([&](const VRDMAQP* qp) {
        return !qp->connection.IsBusy() || std::to_array(qp->attributes.address.gid) != gid;
    });
}

void ZORUD_LinkLost(ZORUDDevice* device, const ZORUDGID& gid) {
    if (device->backend == nullptr) {
        return;
    }
    device->backend->qps.ForEach([&](VRDMAQP* qp) {
        ZORUDConnection& connection = qp->connection;
        const uint32_t state = qp->attributes.state;
        // The comparison relies on the order of the states. A queue pair is concerned when its
        // peer has this GID, or when its own slot has just been emptied, as DestroyBind does
        // before it calls this.
        if (qp->type != ZORUD_QP_RC || state < ZORUD_QPS_RTR || state == ZORUD_QPS_ERR ||
            (std::to_array(qp->attributes.address.gid) != gid && OwnGID(*qp) != ZORUDGID{})) {
            return;
        }
        connection.answers.clear();
        // A request sent only in part counts as outstanding from here on, so that its rest isn't
        // sent over a new link in the midst of the request.
        if (connection.sending) {
            AwaitAnswer(qp);
        }
        if (!connection.outstanding.empty()) {
            CompleteOldest(qp, ZORUD_STATUS_GENERAL);
        } else if (IsPart(connection.previousOpcode)) {
            // The peer had begun a request whose remaining parts won't come. A queue pair with
            // nothing under way in either direction survives the loss.
            ZORUD_QPFail(device, qp);
        }
        // The answers are counted from 0 again for the next link, which works as long as the peer
        // starts over too.
        connection.lastResponse = connection.lastAnswer = 0;
        GoOnIfConnected(qp);  // its driver won't ring again
    });
}

void ZORUD_ReceiveMessage(ZORUDDevice* device, std::span<const uint8_t> bytes) {
    // Without a whole header nothing can be parsed, and first() below requires that many bytes.
    if (device->backend == nullptr || bytes.size() < kZORUDMessageHeader) {
        return;
    }
    const ZORUDMessage message = ZORUD_ParseMessage(bytes.first<kZORUDMessageHeader>());
    const auto rest = bytes.subspan(kZORUDMessageHeader);
    VRDMAQP* const qp = device->backend->qps.Find(message.targetQP);
    // Datagrams are handed on before the queue pair is looked at, with the header included. For
    // the rest the order of the opcodes decides: up to ZORUD_MSG_READ they are requests, from
    // there to ZORUD_MSG_ACKNOWLEDGE answers, and higher ones are dropped.
    if (message.opcode == ZORUD_MSG_DATAGRAM) {
        ZORUD_ReceiveDatagram(device, bytes);
    } else if (qp == nullptr || qp->type != ZORUD_QP_RC) {
        return;
    } else if (message.opcode <= ZORUD_MSG_READ) {
        ReceiveRequest(qp, message, rest);
    } else if (message.opcode <= ZORUD_MSG_ACKNOWLEDGE) {
        ReceiveResponse(qp, message, rest);
    }
}
