// Who sends next.
//
// Chunks go to the transport in batches of about 64 KiB, of which a few may be on their way.
// Control messages come first, whole. Then the channels take turns by virtual time: a chunk moves
// its channel back by its length divided by the channel's priority, so that busy channels share the
// line in proportion to their priorities, and one that was silent doesn't save up a claim. What the
// measured bandwidth allows in a period bounds the channels together, not the control messages.
#include <algorithm>

#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/kbzlib/kbzTrace.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

// The weights and limits of the scheduler.
constexpr uint32_t kBatchSize = 65536;  // bytes of a transport's send
// Applies when the session sets no limit of its own. With full batches that is about 4 * 65536 =
// 262144 bytes handed over and not yet completed.
constexpr uint32_t kMaxInFlight = 4;    // sends on their way
constexpr uint32_t kTurn = 16384;       // bytes of a turn, while several channels take turns
constexpr uint64_t kVirtualScale = UINT16_MAX + 1;  // virtual time of a byte at priority 1
constexpr double kMinPeriodUs = 10'000;
constexpr double kMaxPeriodUs = 100'000;
constexpr uint64_t kQuantum = 1400;  // least bytes of a period: a packet
constexpr uint16_t kMaxUnacked =
    16384;  // messages of a channel: half of what numbers can tell apart

bool CanSend(const KbzSession* session) {
    // A limit of 0 means that the session has none of its own. The dispatcher asks all of this
    // again before each batch, since it gives up the lock during a send and the answer may have
    // changed.
    const uint32_t maxInFlight =
        session->send.maxInFlight != 0 ? session->send.maxInFlight : kMaxInFlight;
    return session->send.inFlight < maxInFlight && session->state != KBZ_SESSION_INIT &&
           KbzIsSessionUsable(session) &&
           (session->IsMultiProtocol()
                ? !session->sockets.asockXBeDown && !session->sockets.backends.empty()
                : session->transport.send != nullptr);
}

void AppendChunkHeader(KbzSendContext* context, const KbzBuiltChunk& chunk) {
    context->bytes.insert(context->bytes.end(), chunk.header, chunk.header + chunk.headerLength);
}

void AppendMptAck(KbzSendContext* context, KbzChannel* channel) {
    // A chunk without data that carries just the acknowledgement. It uses up no sequence number:
    // it names the one before sndUna, and the cast makes that 65535 when sndUna is 0.
    channel->owesMptAck = false;
    const auto seq = static_cast<uint16_t>(channel->sndUna - 1);
    AppendChunkHeader(context, KbzBuildChunkHeader(channel->channelId, false, 0, 0,
                                                   KbzMptFields{seq, channel->rcvNxt}));
}

// Round trips are measured without the time that their messages wait here.
void StampQueueTime(KbzSession* session, KbzMsg* message) {
    // Runs before AppendChunk copies the bytes, as the answer to a round trip carries its waiting
    // time inside the message, in bytes 2 and 3. The time is capped to fit: 70000 us is written as
    // 65535. The message must have its bytes in `own`, with the operation first, as
    // KbzQueueCtrlMsg makes them.
    const uint64_t waitedUs = KbzNowUs() - message->queuedUs;
    switch (message->own[0]) {
        case KBZ_CTRL_OP_RTT:
            session->detection.queueTimeLocal = waitedUs;
            break;
        case KBZ_CTRL_OP_RTT_ACK:
            StoreBigEndian<uint16_t>(message->own.data() + 2,
                                     static_cast<uint16_t>(std::min<uint64_t>(waitedUs, 65535)));
            break;
        default:
            break;
    }
}

// Appends the next chunk of the channel's first message. Returns its data length, or nothing when
// the channel has to wait or must go over another socket than the batch.
std::optional<uint32_t> AppendChunk(KbzSendContext* context, KbzChannel* channel,
                                    uint64_t maxLength) {
    KbzSession* const session = channel->session.Get();
    KbzMsg& message = *channel->queue.front();
    const KbzTransportKind kind =
        message.kind == KbzMsgKind::PinnedToTCP ? KbzTransportKind::TCP : KbzTransportKind::Active;
    // Once a message has begun, its later chunks stay on the same socket. 0 means that none was
    // chosen yet.
    const int socketId = message.socketId != 0 ? message.socketId : KbzChooseSocket(session, kind);
    // The first chunk decides the socket for the whole batch, since a batch is one send over one
    // socket.
    if (context->bytes.empty()) {
        context->socketId = socketId;
        context->transportKind = kind;
    } else if (socketId != context->socketId) {
        return {};
    }
    // A message gets its number with its first chunk and keeps it when it is sent again. The
    // difference is taken in 16 bits, so it survives wrapping: sndNxt 5 and sndUna 65530 give 11.
    if (message.useMpt && !message.hasSeq) {
        if (static_cast<uint16_t>(channel->sndNxt - channel->sndUna) >= kMaxUnacked) {
            return {};
        }
        message.hasSeq = true;
        message.seq = channel->sndNxt++;
    }
    // Stored after the early returns, so a message that has to wait is free to choose another
    // socket next time.
    message.socketId = socketId;

    std::optional<KbzMptFields> mpt;
    if (message.useMpt) {
        mpt = {message.seq, channel->rcvNxt};
        // This chunk carries rcvNxt too, so no separate acknowledgement is needed.
        channel->owesMptAck = false;
    }
    const KbzBuiltChunk chunk = KbzBuildChunkHeader(channel->channelId, message.inlineCtrl,
                                                    message.length - message.sent, maxLength, mpt);
    AppendChunkHeader(context, chunk);
    const auto* const data = static_cast<const uint8_t*>(message.buffer) + message.sent;
    context->bytes.insert(context->bytes.end(), data, data + chunk.dataLength);
    message.sent += chunk.dataLength;
    // A numbered message keeps its buffer in `unacked`, because it may have to be sent again.
    // Others are complete as soon as their bytes are copied into the batch, and so is one whose
    // acknowledgement came before its resend was finished.
    if (chunk.remaining == 0) {
        KbzMsgPtr whole = std::move(channel->queue.front());
        channel->queue.pop_front();
        channel->queuedBytes -= whole->length;
        if (whole->useMpt && !whole->acked) {
            channel->unacked.push_back(std::move(whole));
        } else {
            KbzCompleteMsg(channel, std::move(whole), KBZ_SUCCESS);
        }
    }
    // 0 is a valid result, for a message without data, and differs from nothing, which means that
    // no chunk was added.
    return chunk.dataLength;
}

void AppendControlMessages(KbzSession* session, KbzSendContext* context) {
    KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    while (ctrl != nullptr && !ctrl->queue.empty() && context->bytes.size() < kBatchSize) {
        // Just before the first chunk. A message that starts over after a reconnect is stamped
        // again, its wait still counted from when it was queued.
        if (ctrl->queue.front()->sent == 0) {
            StampQueueTime(session, ctrl->queue.front().get());
        }
        const std::optional<uint32_t> length = AppendChunk(context, ctrl, UINT32_MAX);
        // A first message that has to wait holds back those behind it, which keeps the control
        // messages in order.
        if (!length.has_value()) {
            return;
        }
        context->controlBytes += *length;
    }
}

void AppendChannels(KbzSession* session, KbzSendContext* context, uint64_t allowance) {
    KbzSessionSend& send = session->send;
    // Channels that can't go into this batch stay out of the tree until the loop is done. Put back
    // at once, they could come up first again and again, and the loop would not end.
    std::vector<KbzChannel*> waiting;
    while (!send.tree.empty() && allowance > 0 && context->bytes.size() < kBatchSize) {
        KbzChannel* const channel = KbzFindChannelById(session, send.tree.begin()->second);
        // The session's time follows the channel being served and never runs backwards.
        send.virtualTime = std::max(send.virtualTime, send.tree.begin()->first);
        KbzUnscheduleChannel(channel);
        if (channel->queue.empty()) {
            continue;
        }
        const uint64_t room = kBatchSize - context->bytes.size();
        // A channel alone may fill the batch. Otherwise it gets the rest of its turn: after 6000
        // bytes in an earlier batch, at most 16384 - 6000 = 10384.
        const uint64_t most =
            send.tree.empty() ? room : std::min<uint64_t>(room, kTurn - channel->turnBytes);
        const size_t messages = channel->queue.size();
        const std::optional<uint32_t> length =
            AppendChunk(context, channel, std::min(most, allowance));
        if (!length.has_value()) {
            waiting.push_back(channel);
            continue;
        }
        context->usefulBytes += *length;
        allowance -= *length;
        channel->turnBytes += *length;
        // A turn ends after its full length or with the end of a message, and is charged then.
        // Until that point the channel keeps its virtual time, and so its place near the front.
        if (channel->turnBytes >= kTurn || channel->queue.size() < messages) {
            // A full turn of 16384 bytes costs 214748364 at priority 5 and 53687091 at priority
            // 20, so the second channel gets about four turns for one of the first.
            channel->virtualTime +=
                std::exchange(channel->turnBytes, 0) * kVirtualScale / channel->priority;
        }
        if (!channel->queue.empty()) {
            KbzScheduleChannel(channel);
        } else {
            // A close that was waiting for the queue to drain can go on now.
            KbzContinueChannelClose(channel);
        }
    }
    // Channels out of sequence numbers come back with their next acknowledgement.
    for (KbzChannel* const channel : waiting) {
        // Those that waited for another socket return to the tree. One that has run out of numbers
        // stays out, since the tree would otherwise show work that can't be done yet.
        if (channel->queue.front()->hasSeq || !channel->queue.front()->useMpt ||
            static_cast<uint16_t>(channel->sndNxt - channel->sndUna) < kMaxUnacked) {
            KbzScheduleChannel(channel);
        }
    }
}

// The next batch, or null when there is nothing to send.
std::unique_ptr<KbzSendContext> BuildBatch(KbzSession* session, uint64_t allowance) {
    auto context = std::make_unique<KbzSendContext>();
    if (!session->send.tree.empty()) {
        // Leaves some space for headers, so that the bytes seldom have to move while the batch
        // grows.
        context->bytes.reserve(kBatchSize + 1024);
    }
    // Such an acknowledgement must go over TCP, so it gets a batch to itself and doesn't tie other
    // chunks to that socket. The flag is cleared here, and the dispatcher's next round builds an
    // ordinary batch.
    if (std::exchange(session->send.tcpAckWanted, false)) {
        context->socketId = KbzChooseSocket(session, KbzTransportKind::TCP);
        context->transportKind = KbzTransportKind::TCP;
        if (KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID)) {
            AppendMptAck(context.get(), ctrl);
        }
    } else {
        AppendControlMessages(session, context.get());
        AppendChannels(session, context.get(), allowance);
        // No chunk has chosen a socket, and the acknowledgements below don't choose one.
        if (context->bytes.empty()) {
            context->socketId = KbzChooseSocket(session, KbzTransportKind::Active);
        }
        // Comes after the channels, because those that sent a chunk have already acknowledged with
        // it.
        for (const auto& [_, channel] : session->channels) {
            if (channel->owesMptAck) {
                AppendMptAck(context.get(), channel.Get());
            }
        }
    }
    if (context->bytes.empty()) {
        return nullptr;
    }
    // This reference keeps the session alive until the batch is completed, which may be long after
    // the dispatcher has returned.
    context->session = {session, KbzRefTag::SendCompletionContext};
    context->sentUs = KbzNowUs();
    return context;
}

void CountSent(KbzSession* session, const KbzSendContext& context) {
    // Data alone is counted, that of control messages apart. Chunk headers and bare
    // acknowledgements are in neither sum.
    session->send.period.sentBytes += context.usefulBytes;
    session->send.period.controlSentBytes += context.controlBytes;
    KbzIncrementSessionSentProtocolBytes(session, context.socketId, context.usefulBytes);
    KbzTraceSendRecv(session, "tp send", "session", context.bytes.data(), context.bytes.size());
    KbzTraceMsgDispatch(session, context.bytes.size(), context.usefulBytes);
}

int32_t SendBatch(KbzSession* session, decltype(KbzTransport::send) send, KbzSendContext* context) {
    if (session->IsMultiProtocol()) {
        return KbzMultiAsockBackendSend(
            context->bytes.data(), static_cast<uint32_t>(context->bytes.size()), context, session);
    }
    return send(context->bytes.data(), static_cast<uint32_t>(context->bytes.size()), context,
                session->transport.clientData);
}

void DispatchSendPollCb(KbzObject* object) {
    KbzDispatchSendQueues(static_cast<KbzSession*>(object), KbzDispatchContext::PollCallback);
}

// Comes back when the next period begins.
void WaitForPeriod(KbzSession* session, uint64_t nowUs) {
    // At least a millisecond passes. For a period of 10000 us begun at 5000, the delay is 3000 us
    // at time 12000, but 1000 us at 14500, where just 500 are left.
    const KbzSendPeriod& period = session->send.period;
    const uint64_t endUs = period.startUs + period.lengthUs;
    const uint64_t delayUs = std::max<uint64_t>(endUs > nowUs ? endUs - nowUs : 0, 1000);
    session->send.command = "dispatch";
    KbzTraceSendPoll(session, "start", delayUs);
    // Without the timer nothing might wake the waiting channels again, so a failure to start it
    // ends in a session error.
    if (!KbzStartTimer(session->instance.Get(), DispatchSendPollCb, session,
                       KbzRefTag::DispatchSendPoll, KbzTimerKind::OneShot, delayUs)) {
        KbzSetSessionError(session, KBZ_FAILURE);
    }
}

}  // namespace

// ---- Queues ----------------------------------------------------------------------------------

void KbzScheduleChannel(KbzChannel* channel) {
    // The control channel never enters the tree, as AppendControlMessages serves it directly. The
    // flag keeps a channel from being listed twice.
    if (channel->scheduled || channel->channelId == KBZ_CTRL_CHANNEL_ID) {
        return;
    }
    KbzSessionSend& send = channel->session->send;
    // A channel left at 200 while the session has reached 900 starts again at 900. One that is
    // already ahead, at 1000, keeps its time.
    channel->virtualTime = std::max(channel->virtualTime, send.virtualTime);
    send.tree.emplace(channel->virtualTime, channel->channelId);
    channel->scheduled = true;
}

void KbzUnscheduleChannel(KbzChannel* channel) {
    if (channel->scheduled) {
        // Finds the entry by the very key under which it was added. A channel's virtualTime may
        // therefore change only while the channel is out of the tree.
        channel->session->send.tree.erase({channel->virtualTime, channel->channelId});
        channel->scheduled = false;
    }
}

int32_t KbzQueueMsg(KbzChannel* channel, KbzMsgPtr message) {
    KbzSession* const session = channel->session.Get();
    // While a close is wanted, control messages still pass and data doesn't. Once it is sent, only
    // the close sequence itself may follow. A refused message gets no KbzCompleteMsg: the caller
    // learns of it from the status.
    const bool closed = session->localCloseSent ||
                        (session->localCloseWanted && channel->channelId != KBZ_CTRL_CHANNEL_ID);
    if (!KbzIsSessionUsable(session) || (closed && message->kind != KbzMsgKind::CloseSequence)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to queue kbz message for session: %p, sessionId: %d Invalid "
                "session state: %s.\n",
                static_cast<void*>(session), session->sessionId,
                KbzSessionStateName(session->state));
        return KBZ_INVALID_STATE;
    }
    message->useMpt = session->HasCap(KBZ_CAP_CHANNEL_RESYNC);
    message->queuedUs = KbzNowUs();
    // The length is read before the message is moved away. Queueing doesn't send anything by
    // itself: KbzDispatchSendQueues has to run afterwards.
    channel->queuedBytes += message->length;
    channel->queue.push_back(std::move(message));
    KbzScheduleChannel(channel);
    return KBZ_SUCCESS;
}

void KbzQueueCtrlMsg(KbzSession* session, std::vector<uint8_t> bytes, KbzMsgKind kind) {
    KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    // Without a control channel, or after the close was sent, the message is dropped silently.
    if (ctrl == nullptr || (session->localCloseSent && kind != KbzMsgKind::CloseSequence)) {
        return;
    }
    auto message = std::make_unique<KbzMsg>();
    message->own = std::move(bytes);
    // Points into the message's own bytes, so it must be set after they have moved in. Passing on
    // the owning pointer later doesn't move them.
    message->buffer = message->own.data();
    message->length = static_cast<uint32_t>(message->own.size());
    message->kind = kind;
    (void)KbzQueueMsg(ctrl, std::move(message));
}

void KbzPurgeSendQueue(KbzChannel* channel, int32_t status, bool all) {
    std::deque<KbzMsgPtr> kept;
    for (KbzMsgPtr& message : channel->queue) {
        // Unless everything goes, a message that has a number or is partly sent stays. Dropping it
        // would leave a gap in the numbers or half a message at the peer.
        if (!all && (message->hasSeq || message->sent > 0)) {
            kept.push_back(std::move(message));
        } else {
            channel->queuedBytes -= message->length;
            KbzCompleteMsg(channel, std::move(message), status);
        }
    }
    channel->queue = std::move(kept);
    if (all) {
        // These were taken off queuedBytes when their last chunk was built, so they aren't
        // subtracted again.
        for (KbzMsgPtr& message : std::exchange(channel->unacked, {})) {
            KbzCompleteMsg(channel, std::move(message), status);
        }
    }
    if (channel->queue.empty()) {
        KbzUnscheduleChannel(channel);
    }
}

void KbzPurgeSendTree(KbzSession* session) {
    // Takes away the turns, not the messages, which stay in their queues.
    for (const auto& [_, channel] : session->channels) {
        KbzUnscheduleChannel(channel.Get());
    }
}

void KbzNewAsockBackendConnected(KbzSession* session) {
    KbzPurgeSendTree(session);
    for (const auto& [_, channel] : session->channels) {
        std::deque<KbzMsgPtr> queue;
        // Unacknowledged messages go first, as they are the older ones: 7 and 8 in `unacked` and 9
        // in the queue become 7, 8, 9.
        for (std::deque<KbzMsgPtr>* const from : {&channel->unacked, &channel->queue}) {
            for (KbzMsgPtr& message : *from) {
                if (message->acked) {
                    channel->queuedBytes -= message->length;
                    KbzCompleteMsg(channel.Get(), std::move(message), KBZ_SUCCESS);
                    continue;
                }
                // Messages in `unacked` had left this count, and they wait to be sent once more.
                channel->queuedBytes += from == &channel->unacked ? message->length : 0;
                // The message starts over from its first byte and may take a new socket. Its
                // sequence number stays, so it goes out again under the same one.
                message->sent = 0;
                message->socketId = 0;
                channel->turnBytes = 0;
                queue.push_back(std::move(message));
            }
            from->clear();
        }
        channel->queue = std::move(queue);
        if (!channel->queue.empty()) {
            KbzScheduleChannel(channel.Get());
        }
    }
    // CanSend refuses while this is set, so it is cleared after the queues are in order again.
    session->sockets.asockXBeDown = false;
    KbzPostWork(session->instance.Get(), session);
}

void KbzSendChannelMPTAck(KbzChannel* channel, KbzTransportKind kind) {
    KbzSession* const session = channel->session.Get();
    if (!session->HasCap(KBZ_CAP_CHANNEL_RESYNC)) {
        return;
    }
    // Both ways just leave a flag, so several requests before the next dispatch make one
    // acknowledgement. The TCP flag belongs to the session and is answered for the control
    // channel, while the other acknowledges this very channel.
    if (kind == KbzTransportKind::TCP) {
        session->send.tcpAckWanted = true;
    } else {
        channel->owesMptAck = true;
    }
    KbzPostWork(session->instance.Get(), session);
}

uint64_t KbzGetSchedulePeriodUs(const KbzSession* session, double rate) {
    const auto quantum = static_cast<double>(KbzSendTreeQuantum(session));
    // The time that a packet takes at `rate` bytes per second, within limits: 1400 bytes at 50000
    // take 28000 us, at 1000000 the result is raised to 10000, and at 10000 it is cut to 100000.
    return static_cast<uint64_t>(std::clamp(quantum / rate * 1e6, kMinPeriodUs, kMaxPeriodUs));
}

uint64_t KbzSendTreeQuantum(const KbzSession* session) {
    return session->send.tree.empty() ? 0 : kQuantum;
}

// ---- Dispatch --------------------------------------------------------------------------------

void KbzDispatchSendQueues(KbzSession* session, KbzDispatchContext context) {
    std::optional<KbzNetworkStats> stats = KbzGetSendStats(session);
    KbzSessionLockScope lock(session->lock.get());
    KbzSessionSend& send = session->send;
    // The lock is free during a transport call, so another thread, or a completion inside the
    // call, can get here. It leaves a request and returns, and the dispatch under way goes round
    // again. Batches are thus built by one caller at a time.
    if (send.sending) {
        send.again = true;
        return;
    }
    send.sending = true;
    bool spent = false;
    do {
        // Cleared before the work begins, so that a request made during it isn't lost.
        send.again = false;
        while (CanSend(session)) {
            // With no channel waiting the allowance is 0, and control messages and
            // acknowledgements still go out.
            const uint64_t allowance =
                send.tree.empty() ? 0 : KbzBandwidthComputeBytesToSend(session, context, stats);
            // Channels are waiting but the period's bytes are used up. This is the case in which a
            // timer has to bring the dispatcher back.
            spent = !send.tree.empty() && allowance == 0;
            std::unique_ptr<KbzSendContext> batch = BuildBatch(session, allowance);
            if (batch == nullptr) {
                break;
            }
            CountSent(session, *batch);
            // The statistics were taken once, before the loop. Adding each batch keeps the next
            // allowance from counting the same room twice.
            if (stats.has_value()) {  // which don't know of this batch
                stats->queuedBytes += static_cast<uint32_t>(batch->bytes.size());
            }
            // Counted before the call, since the completion may lower it again before the call
            // returns.
            send.inFlight++;
            KbzBeginTransportCall(session);
            // Copied while the lock is still held, as the call itself is made without it.
            const auto sendFn = session->transport.send;
            MXUser_ReleaseExclLock(session->lock.get());
            // The transport has the context until it completes it, perhaps before it returns.
            KbzSendContext* const sent = batch.release();
            const int32_t status = SendBatch(session, sendFn, sent);
            // A transport that returns an error must not complete the context as well. It is
            // completed here, which frees it and lowers the count of sends.
            if (status != 0) {
                KbzCompleteSend(sent, status);
            }
            MXUser_AcquireExclLock(session->lock.get());
            KbzEndTransportCall(session);
        }
    } while (send.again);
    send.sending = false;
    // When the session can't send for another reason, such as too many sends on their way, no
    // timer is needed for the period: a completion brings the dispatcher back.
    if (spent && CanSend(session)) {
        WaitForPeriod(session, KbzNowUs());
    } else {
        send.command = "no work";
    }
    KbzContinueSessionClose(session);
}

void KbzStopSending(KbzSession* session) {
    KbzStopTimer(DispatchSendPollCb, session);
    session->send.command = "stop";
}

int32_t KbzCompleteSend(KbzSendContext* context, int32_t status) {
    if (context == nullptr || context->magic != KBZ_TAG_SEND_CONTEXT) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Invalid transport send completion context, completionContext: %p\n",
                static_cast<void*>(context));
        return KBZ_INVALID_ARGUMENT;
    }
    // Declared before the lock, so it is destroyed after it. The context may hold the last
    // reference to the session, whose lock must be released before the session can go.
    const std::unique_ptr<KbzSendContext> owned(context);
    KbzSession* const session = context->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    context->magic = 0;
    session->send.inFlight--;
    KbzTraceSendCompletion(session, *context);
    // With several protocols a failed send is no error of the session: the messages can go again
    // once a new socket is connected.
    if (status != KBZ_SUCCESS && !session->IsMultiProtocol()) {
        KbzSetSessionError(session, KBZ_TRANSPORT_ERROR);
    }
    // There is room for another batch now. A running dispatch is told to look again, and otherwise
    // work is posted.
    if (session->send.sending) {
        session->send.again = true;
    } else {
        KbzPostWork(session->instance.Get(), session);
    }
    return KBZ_SUCCESS;
}

int32_t KBZLIB_SessionTransportSendComplete(void* context, int32_t status, const void* /*buffer*/,
                                            uint32_t /*length*/) {
    auto* const sent = static_cast<KbzSendContext*>(context);
    // With this flag the call is refused, and the context is neither freed nor taken off the sends
    // on their way. The dispatcher's own completions of failed sends don't come through here, so
    // the flag doesn't stop them. A null context goes on to KbzCompleteSend, which logs it and
    // refuses.
    if (sent != nullptr && sent->magic == KBZ_TAG_SEND_CONTEXT &&
        (sent->session->transport.flags & KBZ_TRANSPORT_BE_ENABLE_FORCE_CANCEL_SAFE_IO) != 0) {
        return KBZ_INVALID_ARGUMENT;
    }
    return KbzCompleteSend(sent, status);
}
