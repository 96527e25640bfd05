// The socket: what its owner sends waits in a queue, leaves in packets when the pacing allows, and
// comes back to the owner once the transport has written it. What the transport receives stays in
// one buffer until the owner has taken it.
//
// The transport has a receive posted only while the owner has one and the buffer holds no payload.
// A slow owner thus holds the peer back, and the end of the stream never overtakes data.
#include "lib/quarnSockets/asyncBweSocket.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <utility>

#include "lib/asyncsocket/asyncSocketNetworkStats.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/quarnSockets/asyncBweSocketInt.h"
#include "lib/string/str.h"

namespace {

// Intervals are in seconds. AreValid() applies the minimums to values other than 0, which turns
// the feature off.
constexpr double kMinKeepAliveInterval = 20.0;
constexpr double kMinStatsLogInterval = 1.0;
// A tenth of a second, which is also the precision of the keep-alive, timeout and statistics
// checks in EstimationFired().
constexpr int64_t kEstimationTimerUs = 100'000;
constexpr int64_t kLongestPauseUs = 10'000;  // of the pacing
// Least delay before looking again at a full transport that has no send of ours to call back.
constexpr int64_t kFullRetryUs = 100;
constexpr size_t kMaxTransportBuffer = 16336;
// Holds the control words and the header word of each packet. When many packets use it up,
// SendBuffer() stops filling, and the rest of the payload goes into the next buffer.
constexpr size_t kControlRoom = 125;  // bytes of a buffer beside the payload
constexpr size_t kFirstSegments = 256;
constexpr double kQuietStatsIntervals = 30;  // between statistics of an idle socket

// The cast holds because kBweSocketOps is installed by AsyncBweSocket_Wrap() alone, on an object
// it has just made as an AsyncBweSocket.
AsyncBweSocket* BWE(AsyncSocket* asock) { return static_cast<AsyncBweSocket*>(asock); }

// In seconds, as are the times and intervals of the estimation; the poll delays are in
// microseconds.
double Now() { return static_cast<double>(Hostinfo_MonotonicTimeNS()) * 1e-9; }

bool IsConnected(const AsyncBweSocket* sock) { return sock->state == AsyncSocketConnected; }

// Says that something waits, not that it may leave: window, credit and a full transport are looked
// at later.
bool HasWork(const AsyncBweSocket* sock) { return sock->unsentBytes > 0 || sock->owed.Any(); }

bool IsTransportFull(const AsyncBweSocket* sock) {
    // Compared with 1 because the result is an int that can also carry an error code, as
    // IsSendBufferFull() below shows.
    return AsyncSocket_IsSendBufferFull(sock->transport) == 1;
}

// ---- Pacing ----------------------------------------------------------------------------------

AsyncSocketError Drain(AsyncBweSocket* sock, bool flush = false);

void PacingFired(void* clientData) {
    auto sock = static_cast<AsyncBweSocket*>(clientData);
    // Cleared first, so that the drain can arm the next timer through ArmPacing().
    sock->pacingArmed = false;
    if (IsConnected(sock)) {
        const AsyncSocketError result = Drain(sock);
        if (result != ASOCKERR_SUCCESS) {
            BweLog(sock, LOG_LEVEL_WARNING, "PollCb drain sendBuf error %d for %p\n", result,
                   static_cast<void*>(sock->transport));
        }
    }
    // Gives back the reference that ArmPacing() took for the timer. It may be the last one, so
    // nothing may touch the socket after it.
    AsyncSocket_Release(sock);
}

// Until there is credit for a packet.
int64_t PauseUs(AsyncBweSocket* sock) {
    // Neither case depends on credit: without estimation there is no measured rate to wait for,
    // and control words aren't charged to the budget. The timer should just fire soon.
    if (!sock->estimating || sock->owed.Any()) {
        return 1;
    }
    // Credit counts packets and the rate is packets per second. With a credit of 0.25 and a rate
    // of 1000, the missing 0.75 packet takes 750 us. A credit above 1 gives a negative pause,
    // which becomes 1 us, and a very low rate waits no longer than the maximum before it is looked
    // at again.
    const double pause = (1 - sock->pacing.credit) / sock->pacing.rate * 1e6;
    return static_cast<int64_t>(std::clamp(pause, 1.0, double{kLongestPauseUs}));
}

// Drains a little later. A full transport needs no timer: its next callback arms this one.
AsyncSocketError ArmPacing(AsyncBweSocket* sock) {
    // pacingArmed stands for one registered timer and one reference. A second registration would
    // upset both.
    if (sock->pacingArmed || !IsConnected(sock)) {
        return ASOCKERR_SUCCESS;
    }
    int64_t delayUs = PauseUs(sock);
    if (!IsTransportFull(sock)) {
        sock->pacing.transportFull = 0;
    } else {
        // Counts full findings in a row, since the branch above resets it. LogStats() prints it.
        sock->pacing.transportFull++;
        // With a send of ours outstanding, TransportSent() will run, see waitsForRoom and arm the
        // timer. With none, no callback is coming, so the timer has to poll.
        if (sock->transportSends > 0) {
            sock->waitsForRoom = true;
            return ASOCKERR_SUCCESS;
        }
        delayUs = std::max(delayUs, kFullRetryUs);
    }
    const AsyncSocketPollParams& poll = sock->pollParams;
    // Flag and reference are in place before the registration, since the timer uses both. The
    // reference keeps the socket alive until PacingFired() runs or Close() removes the timer; a
    // failed registration undoes both.
    sock->pacingArmed = true;
    AsyncSocket_AddRef(sock);
    if (Poll_Callback(poll.pollClass, poll.flags, PacingFired, sock, PollRTime, delayUs,
                      poll.lock) != PollSuccess) {
        BweLog(sock, LOG_LEVEL_WARNING, "Failed to setup poll timer callback for %p\n",
               static_cast<void*>(sock->transport));
        sock->pacingArmed = false;
        AsyncSocket_Release(sock);
        return ASOCKERR_POLL;
    }
    return ASOCKERR_SUCCESS;
}

// How many bytes of payload the credit allows now.
uint64_t TakeBudget(AsyncBweSocket* sock, double now) {
    // Returns before creditTime moves, so the time spent on a full transport still earns credit at
    // the next call, up to the cap.
    if (IsTransportFull(sock)) {
        return 0;
    }
    // Without estimation each drain may send one fixed burst, and the credit is left alone.
    if (!sock->estimating) {
        return kBweBurstBytes;
    }
    BwePacing& pacing = sock->pacing;
    // With nothing in flight the pacing starts afresh, with credit for one packet, so that the
    // first one needn't wait.
    if (sock->flight.InFlight() == 0) {
        pacing.interval = 0;
        pacing.capHits = 0;
        pacing.credit = 1;
    }
    // The exchange stores the new time and yields the old one, so each stretch of time earns
    // credit once.
    const double elapsed = now - std::exchange(pacing.creditTime, now);
    const double before = std::exchange(pacing.credit, pacing.credit + pacing.rate * elapsed);
    // A smoothed time between calls: an interval of 0.1 followed by a gap of 0.2 gives 0.125. Gaps
    // of a second or more are left out, so that idle time doesn't swamp the figure.
    if (elapsed < 1) {
        pacing.interval = 0.75 * pacing.interval + 0.25 * elapsed;
    }
    // Counted before the credit is cut to the cap. A credit of exactly 1 is what a restart sets,
    // and passing the cap from there doesn't count.
    if (pacing.interval > 0.2 && before != 1 && pacing.credit > pacing.cap) {
        pacing.capHits++;
    }
    pacing.credit = std::min(pacing.credit, pacing.cap);
    // Rounds down to whole packets: a credit of 2.7 with packets of 1000 bytes allows 2000 bytes.
    // Nothing is subtracted here, so the fraction isn't lost.
    return pacing.credit < 1 ? 0 : static_cast<uint64_t>(pacing.credit) * sock->packetSize;
}

// ---- Sending ---------------------------------------------------------------------------------

// A buffer that the transport writes, and the requests that are over then.
struct TransportSend {
    AsyncBweSocket* sock;
    std::unique_ptr<uint8_t[]> buffer;
    // Bytes handed to the transport, words and headers included. TransportSent() compares the
    // written length with it.
    size_t used = 0;
    // Requests whose last byte is in this buffer. A request spread over several buffers is thus
    // completed by the last of them.
    std::vector<BweSendRequest> completes;
};

// Gives the buffer back to whoever sent it. `sent` is 0 when the request failed or was dropped.
void Complete(AsyncBweSocket* sock, const BweSendRequest& request, int sent) {
    if (request.sendFn != nullptr) {
        request.sendFn(request.buffer, sent, sock, request.clientData);
    }
}

void TransportSent(const void*, int length, AsyncSocket*, void* clientData) {
    // Takes back the ownership that SendBuffer() released, so buffer and list are freed on return.
    const std::unique_ptr<TransportSend> send(static_cast<TransportSend*>(clientData));
    AsyncBweSocket* sock = send->sock;
    // The callbacks below may drop the owner's last reference, and the socket is used after them.
    AsyncSocketReference keep(sock);
    const bool whole = static_cast<size_t>(length) == send->used;
    if (!whole) {
        BweLog(sock, LOG_LEVEL_INFO, "sendCb partial send for asock %p\n",
               static_cast<void*>(sock));
    }
    // Counted down before the callbacks, because one of them may send and reach ArmPacing(), which
    // decides by this number whether another callback is still to come.
    sock->transportSends--;
    for (const BweSendRequest& request : send->completes) {
        // After a short write it isn't known which requests got through, so each of them reports
        // 0.
        Complete(sock, request, whole ? request.consumed : 0);
    }
    // ArmPacing() left this mark instead of a timer. It is cleared even if no work remains, so
    // that a later callback doesn't act on it.
    if (std::exchange(sock->waitsForRoom, false) && HasWork(sock)) {
        (void)ArmPacing(sock);
    }
}

void TakePayload(AsyncBweSocket* sock, uint8_t* to, size_t length,
                 std::vector<BweSendRequest>* completes) {
    // `length` must not exceed unsentBytes, or the loop would read the front of an empty queue.
    // For requests of 300 and 500 bytes and a length of 400, the first is copied whole and moves
    // to `completes`, while the second stays in front with 100 consumed.
    sock->unsentBytes -= length;
    while (length > 0) {
        BweSendRequest& request = sock->queue.front();
        const size_t part =
            std::min(length, static_cast<size_t>(request.length - request.consumed));
        memcpy(to, static_cast<const uint8_t*>(request.buffer) + request.consumed, part);
        request.consumed += static_cast<int>(part);
        to += part;
        length -= part;
        if (request.consumed == request.length) {
            // Copied before the pop, which destroys the element that `request` refers to.
            completes->push_back(request);
            sock->queue.pop_front();
        }
    }
}

// What one drain may still send.
struct Allowance {
    bool flush;  // all there is, whatever window and pacing say
    // Set once per drain from TakeBudget(). `sent` grows against it over all the buffers of that
    // drain.
    uint64_t budget;
    uint64_t sent = 0;

    // Bytes of payload; 0 when none are waiting.
    uint64_t Left(AsyncBweSocket* sock) const {
        if (flush) {
            return sock->unsentBytes;
        }
        // With 5000 bytes waiting, a budget of 3000 of which 2000 are used, and a window of 4000,
        // 1000 are left. The subtraction can't wrap, since no packet is longer than what this
        // returned just before.
        return std::min({sock->unsentBytes, budget - sent, uint64_t{BweSendAllowance(sock)}});
    }
};

// Fills a buffer with owed words and packets, and hands it to the transport.
AsyncSocketError SendBuffer(AsyncBweSocket* sock, Allowance* allowance, double now) {
    // Sized for the payload that may go now. When that is 0 and words are owed, a buffer of
    // kControlRoom bytes is enough.
    const size_t size = std::min(allowance->Left(sock) + kControlRoom, kMaxTransportBuffer);
    auto send = std::make_unique<TransportSend>();
    send->sock = sock;
    send->buffer = std::make_unique_for_overwrite<uint8_t[]>(size);
    uint8_t* const buffer = send->buffer.get();
    // Words come first, so a long run of payload can't crowd them out of the buffer.
    size_t used = BweComposeControlWords(sock, {buffer, size}, now);
    size_t payload = 0;
    // Goes on while a header and at least one byte of payload fit. The allowance is asked anew for
    // each packet, since the packet before has used some of it.
    for (uint64_t left; size - used > kBweWordSize && (left = allowance->Left(sock)) > 0;) {
        const size_t length =
            std::min({left, uint64_t{sock->packetSize}, size - used - kBweWordSize});
        // A flush sends more than the window holds. The books have no place for that, and the peer
        // acknowledges only what it is asked to.
        const bool measured = sock->estimating && BweSendAllowance(sock) > 0;
        // Logged once per stretch without estimation: StopEstimation() resets the flag.
        if (!sock->estimating && !std::exchange(sock->unmeasuredLogged, true)) {
            BweLog(sock, LOG_LEVEL_INFO,
                   "BW estimation not started until receive callback is registered.\n");
        }
        // The header takes the word at `used` and the payload follows directly, which is why
        // `length` left kBweWordSize free.
        BweComposeDataHeader(sock, buffer + used, length, measured);
        TakePayload(sock, buffer + used + kBweWordSize, length, &send->completes);
        if (measured) {
            BwePacketSent(sock, static_cast<uint32_t>(length), now);
        }
        used += kBweWordSize + length;
        payload += length;
        allowance->sent += length;
    }
    if (payload > 0) {
        sock->lastDataSendTime = now;
    }
    // This and the count are set before the call, because the transport may run TransportSent()
    // inside it.
    send->used = used;
    sock->transportSends++;
    const AsyncSocketError result = AsyncSocket_Send(
        sock->transport, buffer, static_cast<int>(used), TransportSent, send.get());
    if (result != ASOCKERR_SUCCESS) {
        BweLog(sock, LOG_LEVEL_WARNING, "transport send data failed. error %d\n", result);
        sock->transportSends--;
        // These requests had left the queue. They go back in front, in their old order, so that
        // TearDown() still finds them and their senders get their buffers back. The unique_ptr
        // still owns the buffer and frees it.
        sock->queue.insert(sock->queue.begin(), send->completes.begin(), send->completes.end());
        return result;
    }
    (void)send.release();  // TransportSent's, which may have run already
    sock->counters.bytesSent += payload;
    return ASOCKERR_SUCCESS;
}

AsyncSocketError SendWhatMay(AsyncBweSocket* sock, bool flush) {
    // One time stands for the whole drain, so its packets and the credit share a clock reading.
    const double now = Now();
    // A flush doesn't call TakeBudget(), so it leaves credit and creditTime as they were.
    Allowance allowance = {flush, flush ? 0 : TakeBudget(sock, now)};
    // Words wait for a transport that is full, or a peer that asks without reading the answers
    // could fill the memory with them.
    const bool mayAnswer = flush || !IsTransportFull(sock);
    // Each round sends one buffer. Owed words alone are reason enough for one, even with no
    // payload allowed.
    while ((mayAnswer && sock->owed.Any()) || allowance.Left(sock) > 0) {
        const AsyncSocketError result = SendBuffer(sock, &allowance, now);
        if (result != ASOCKERR_SUCCESS) {
            return result;
        }
        // The transport may have run callbacks.
        if (sock->errorSeen) {
            // A callback may have met an error or closed the socket, and another round would then
            // use a transport that is gone.
            return ASOCKERR_GENERIC;
        }
        if (!IsConnected(sock)) {
            BweLog(sock, LOG_LEVEL_INFO, "socket not connected while draining sendBuf\n");
            return ASOCKERR_NOTCONNECTED;
        }
    }
    const bool windowIsFull = BweSendAllowance(sock) == 0;
    if (sock->unsentBytes == 0) {
        // Everything has left and there is credit to spare, so the sender itself had too little to
        // send. Credit above one packet is dropped, so that a pause isn't followed by a burst
        // saved up beforehand.
        if (sock->estimating && sock->pacing.credit > 0.5 && !windowIsFull) {
            sock->pacing.credit = std::min(sock->pacing.credit, 1.0);
            BweSetLimited(sock, BweLimitApplication);
        }
    } else if (windowIsFull && allowance.sent == 0 && allowance.budget > 0) {
        BweSetLimited(sock, BweLimitWindow);
    }
    // A full window needs no timer: acknowledgements will open it.
    const bool waits = sock->owed.Any() || (sock->unsentBytes > 0 && !windowIsFull);
    return waits ? ArmPacing(sock) : ASOCKERR_SUCCESS;
}

// Sends what may be sent now, and sees to the rest. Reports its failures. In a callback of a drain
// there is nothing to do, since that one goes on; but a flush can't wait for it.
AsyncSocketError Drain(AsyncBweSocket* sock, bool flush) {
    // The drain already running reads queue and owed words anew in each round, so it meets what
    // its callbacks add.
    if ((sock->draining && !flush) || !HasWork(sock)) {
        return ASOCKERR_SUCCESS;
    }
    AsyncSocketReference keep(sock);
    // The old value is put back afterwards, so that a flush inside a drain leaves the outer
    // drain's mark standing.
    const bool outer = std::exchange(sock->draining, true);
    const AsyncSocketError result = sock->errorSeen ? ASOCKERR_GENERIC : SendWhatMay(sock, flush);
    sock->draining = outer;
    // A socket that was closed meanwhile, or whose error has been reported, isn't reported again.
    if (result != ASOCKERR_SUCCESS && IsConnected(sock) && !sock->errorSeen) {
        AsyncSocketHandleError(sock, result);
    }
    return result;
}

AsyncSocketError Send(AsyncSocket* asock, const void* buffer, int length, AsyncSocketSendFn sendFn,
                      void* clientData) {
    AsyncBweSocket* sock = BWE(asock);
    // An empty request must not be queued: it adds nothing to unsentBytes, so HasWork() could stay
    // false and its callback would not be called.
    if (buffer == nullptr || length <= 0) {
        BweLog(sock, LOG_LEVEL_WARNING,
               "Send called with invalid arguments!buffer: %p length: %d\n", buffer, length);
        return ASOCKERR_INVALID;
    }
    if (!IsConnected(sock)) {
        BweLog(sock, LOG_LEVEL_WARNING, "Send attempted on socket not connected\n");
        return ASOCKERR_NOTCONNECTED;
    }
    // Only the pointer is kept. The bytes are copied in TakePayload(), so the buffer must stay
    // valid and unchanged until sendFn gets it back.
    sock->queue.push_back({buffer, length, 0, sendFn, clientData});
    sock->unsentBytes += static_cast<uint64_t>(length);
    // Sends within this call rather than from the timer. Window and pacing still apply, so part of
    // the request may remain queued.
    if (sock->sendLowLatency) {
        (void)Drain(sock);  // the error handler has heard of a failure, and the buffer comes back
        return ASOCKERR_SUCCESS;
    }
    const AsyncSocketError result = ArmPacing(sock);
    if (result != ASOCKERR_SUCCESS) {
        // ArmPacing() registers a timer but sends nothing, so the request is still last and
        // untouched. The caller keeps the buffer, and sendFn isn't called.
        sock->queue.pop_back();
        sock->unsentBytes -= static_cast<uint64_t>(length);
    }
    return result;
}

AsyncSocketError Flush(AsyncSocket* asock, int timeoutMs) {
    AsyncBweSocket* sock = BWE(asock);
    if (!IsConnected(sock)) {
        BweLog(sock, LOG_LEVEL_WARNING, "Flush attempted on socket not connected\n");
        return ASOCKERR_NOTCONNECTED;
    }
    // Two stages: the queue goes to the transport whatever window and pacing say, and then the
    // transport writes it out. The timeout covers the second stage.
    const AsyncSocketError result = Drain(sock, true);
    if (result != ASOCKERR_SUCCESS) {
        BweLog(sock, LOG_LEVEL_WARNING, "Flush failed (%d) on socket %p\n", result,
               static_cast<void*>(sock));
        return result;
    }
    return AsyncSocket_Flush(sock->transport, timeoutMs);
}

// ---- Estimation ------------------------------------------------------------------------------

void ResetEstimator(AsyncBweSocket* sock) {
    const double now = Now();
    sock->rto = BweRto();
    sock->pacing = BwePacing();
    // The credit counts packets, so the burst is divided by the packet size, as doubles to keep
    // the fraction. Starting at the cap allows one full burst at once.
    sock->pacing.cap = sock->pacing.credit = double{kBweBurstBytes} / sock->packetSize;
    sock->pacing.creditTime = now;
    // A common start, so that no elapsed time reaches back before the reset. The keep-alive
    // timeout therefore counts from here, even if nothing has been received yet.
    sock->estimationStart = sock->lastCheckTime = sock->lastSendTime = sock->lastDataSendTime =
        sock->lastReceiveTime = sock->nextStatsTime = sock->quietUntil = sock->ackedRateTime = now;
    sock->flight.newest = {};
    BweCCInit(sock, now);
}

void LogStats(AsyncBweSocket* sock) {
    const BwePacing& pacing = sock->pacing;
    const BweRto& rto = sock->rto;
    const BweFlight& flight = sock->flight;
    const BweCounters& count = sock->counters;
    BweCCLogLine(sock);
    // Bandwidth is in bytes per second and the pacing rate in packets per second, hence the packet
    // size: 100 packets of 1000 bytes print as 800 kbps.
    BweLog(sock, LOG_LEVEL_INFO,
           "BW:est/ackd/ins(kbps) %.1f/%.1f/%.1f RTT:sa/var(ms) %.1f/%.1f RTO %.1fs\n",
           BweCCBandwidth(sock) * 8 / 1000, sock->ackedRateKbps,
           pacing.rate * sock->packetSize * 8 / 1000, rto.rtt * 1000, rto.variance * 1000,
           rto.timeout);
    BweLog(sock, LOG_LEVEL_INFO,
           "cwnd:cur/out/max(p) %d/%d/%d bytes:out/win/sendq %lu/%u/%u sp:xf/bf/bd/ea "
           "%u/%u/%.1f/%.1f\n",
           static_cast<int>(BweCCWindow(sock)), static_cast<int>(flight.InFlight()),
           static_cast<int>(flight.largestSpan), flight.bytesSent - flight.bytesAcked,
           BweSendAllowance(sock), static_cast<uint32_t>(sock->unsentBytes), pacing.transportFull,
           pacing.capHits, pacing.credit, pacing.interval * 1000);
    BweLog(sock, LOG_LEVEL_INFO,
           "pkts(s/r):data %lu/%lu acks %lu/%lu prbs %u/%u prbks %u/%u ka %u bytes %lu/%lu\n",
           count.dataSent, count.dataReceived, count.acksSent, count.acksReceived, count.probesSent,
           count.probesReceived, count.probeAcksSent, count.probeAcksReceived, count.keepAlives,
           count.bytesSent, count.bytesReceived);
}

void EstimationFired(void* clientData) {
    auto sock = static_cast<AsyncBweSocket*>(clientData);
    AsyncSocketReference keep(sock);
    const AsyncBweSocketOptions& options = sock->options;
    const double now = Now();
    // Counts from the last bytes received, of whatever kind. The timer goes on firing after an
    // error, so errorSeen keeps the timeout from being reported again.
    if (options.keepAliveTimeout > 0 && now - sock->lastReceiveTime >= options.keepAliveTimeout) {
        if (!sock->errorSeen) {
            AsyncSocketHandleError(sock, ASOCKERR_TIMEOUT);
        }
        return;
    }
    // Refresh and keep-alive are looked at once per retransmission timeout, not at each tick. A
    // pending refresh waits for an open window and is tried again as long as BweCCRefresh()
    // returns true.
    if (now - sock->lastCheckTime >= sock->rto.timeout) {
        if (sock->refreshPending && BweSendAllowance(sock) > 0) {
            sock->refreshPending = BweCCRefresh(sock, now);
        }
        if (options.keepAliveInterval > 0 &&
            now - sock->lastSendTime >= options.keepAliveInterval && BweCCKeepAlive(sock, now)) {
            sock->counters.keepAlives++;
            (void)ArmPacing(sock);
        }
        sock->lastCheckTime = now;
    }
    // Updated at most once per round trip. 12500 bytes acknowledged in 0.1 s are 1000 kbps, and
    // with an old value of 800 the smoothed rate becomes 850.
    const double elapsed = now - sock->ackedRateTime;
    if (elapsed >= sock->rto.rtt) {
        const auto bytes = static_cast<double>(sock->flight.bytesAcked - sock->ackedRateBytes);
        sock->ackedRateKbps = 0.75 * sock->ackedRateKbps + 0.25 * (bytes * 8 / (elapsed * 1000));
        sock->ackedRateTime = now;
        sock->ackedRateBytes = sock->flight.bytesAcked;
    }
    if (options.statsLogInterval > 0 && now >= sock->nextStatsTime) {
        // A socket that sent data lately logs at each interval, an idle one after 30 of them: with
        // an interval of 10 s, every 300 s.
        if (now - sock->lastDataSendTime <= options.statsLogInterval || now >= sock->quietUntil) {
            LogStats(sock);
            sock->quietUntil = now + kQuietStatsIntervals * options.statsLogInterval;
        }
        sock->nextStatsTime = now + options.statsLogInterval;
    }
}

bool StartEstimation(AsyncBweSocket* sock) {
    const AsyncSocketPollParams& poll = sock->pollParams;
    // Registered before anything else changes, so that a failure leaves the socket without
    // estimation as it was. The timer takes no reference, so StopEstimation() has to remove it
    // before the socket goes.
    if (Poll_Callback(poll.pollClass, poll.flags | PollFlagPeriodic, EstimationFired, sock,
                      PollRTime, kEstimationTimerUs, poll.lock) != PollSuccess) {
        BweLog(sock, LOG_LEVEL_WARNING, "Failed to start Bwe socket timer poll\n");
        return false;
    }
    ResetEstimator(sock);
    sock->refreshPending = true;
    sock->estimating = true;
    return true;
}

void StopEstimation(AsyncBweSocket* sock) {
    // Makes repeated calls harmless, such as the one from TearDown() after the receive has already
    // been stopped.
    if (!std::exchange(sock->estimating, false)) {
        return;
    }
    const AsyncSocketPollParams& poll = sock->pollParams;
    // Names the same class, flags, function and data as the registration did, which is how the
    // entry is found.
    if (!Poll_CallbackRemove(poll.pollClass, poll.flags | PollFlagPeriodic, EstimationFired, sock,
                             PollRTime)) {
        BweLog(sock, LOG_LEVEL_WARNING, "Failed to remove Bwe socket timer poll callback.\n");
    }
    sock->unmeasuredLogged = false;
    ResetEstimator(sock);
    if (HasWork(sock)) {
        (void)ArmPacing(sock);  // no acknowledgement will open the window
    }
}

// ---- Receiving -------------------------------------------------------------------------------

void TransportReceived(void* buffer, int length, AsyncSocket* transport, void* clientData);

AsyncSocketError StartReceiving(AsyncBweSocket* sock) {
    // The transport's receive stays posted from one callback to the next, so there is nothing to
    // renew while the flag is set.
    if (sock->receivePosted) {
        return ASOCKERR_SUCCESS;
    }
    // Acknowledgements arrive through this receive, so the estimation runs just as long as it is
    // posted: it starts here and ends in StopReceiving().
    if (!sock->estimating && !StartEstimation(sock)) {
        BweLog(sock, LOG_LEVEL_WARNING, "Bandwidth estimation couldn't be started\n");
        return ASOCKERR_GENERIC;
    }
    // Set before the call, which may run TransportReceived() at once; that function and Deliver()
    // read the flag.
    sock->receivePosted = true;
    const AsyncSocketError result = AsyncSocket_RecvPartial(
        sock->transport, sock->receiveBuffer.data(), static_cast<int>(sock->receiveBuffer.size()),
        TransportReceived, sock);
    if (result != ASOCKERR_SUCCESS) {
        BweLog(sock, LOG_LEVEL_WARNING, "transport read failed. error %d\n", result);
        sock->receivePosted = false;
        StopEstimation(sock);
    }
    return result;
}

AsyncSocketError StopReceiving(AsyncBweSocket* sock, bool force) {
    const AsyncSocketError result =
        AsyncSocket_CancelRecvEx(sock->transport, nullptr, nullptr, nullptr, force);
    // If the cancel fails the receive is still posted, so flag and estimation must stay as they
    // are.
    if (result == ASOCKERR_SUCCESS) {
        sock->receivePosted = false;
        StopEstimation(sock);
    }
    return result;
}

// Copies up to `room` bytes of the buffered payload.
size_t ReadPayload(BweParser* parser, uint8_t* to, size_t room) {
    // `segment` and `offset` mark the next unread byte. With segments of 100 and 200 bytes and
    // room for 150, this copies 100 and 50 and stops in the second segment at offset 50, with 150
    // unread.
    size_t copied = 0;
    while (copied < room && parser->unread > 0) {
        const BweSegment& segment = parser->segments[parser->segment];
        const size_t part = std::min(room - copied, segment.length - parser->offset);
        memcpy(to + copied, segment.data + parser->offset, part);
        copied += part;
        parser->unread -= part;
        parser->offset += part;
        if (parser->offset == segment.length) {
            parser->segment++;
            parser->offset = 0;
        }
    }
    // The list is dropped once nothing in it is unread. Until then the indexes must stay valid for
    // the next call.
    if (parser->unread == 0) {
        parser->segments.clear();
        parser->segment = 0;
    }
    return copied;
}

// Hands buffered payload to the owner's receive, and has the transport receive when there is none.
AsyncSocketError Deliver(AsyncBweSocket* sock) {
    // The owner's callback may call Recv() and so come back here. The outer loop then finds the
    // new receive buffer, which keeps the stack flat and the bytes in order.
    if (sock->delivering) {
        return ASOCKERR_SUCCESS;  // the outer one goes on
    }
    AsyncSocketReference keep(sock);
    sock->delivering = true;
    AsyncSocketError result = ASOCKERR_SUCCESS;
    // Looked at anew after each dispatch, because the owner's callback may have closed the socket,
    // cancelled the receive or posted another.
    while (IsConnected(sock) && !sock->errorSeen && sock->recvBuf != nullptr) {
        if (sock->parser.unread == 0) {
            sock->delivering = false;  // the transport may have data, and call back at once
            return StartReceiving(sock);
        }
        // recvPos is where the owner's buffer is filled up to, so a receive can be completed from
        // several arrivals.
        sock->recvPos += static_cast<int>(
            ReadPayload(&sock->parser, static_cast<uint8_t*>(sock->recvBuf) + sock->recvPos,
                        static_cast<size_t>(sock->recvLen - sock->recvPos)));
        if (AsyncSocketDispatchRecv(sock, &result)) {
            break;
        }
    }
    sock->delivering = false;
    if (sock->errorSeen) {
        result = ASOCKERR_GENERIC;
    }
    // The transport may go on receiving only if the owner wants data and none is left. Otherwise
    // its next write would land in the buffer that still holds unread payload. The cancel is
    // forced, so that pending sends don't prevent it.
    const bool wantsMore = sock->recvBuf != nullptr && sock->parser.unread == 0;
    if (IsConnected(sock) && sock->receivePosted && !wantsMore) {
        const AsyncSocketError cancelled = StopReceiving(sock, true);
        if (cancelled != ASOCKERR_SUCCESS) {
            BweLog(sock, LOG_LEVEL_WARNING, "Error %d canceling recv for transport %p\n", cancelled,
                   static_cast<void*>(sock->transport));
        }
    }
    return result;
}

void TransportReceived(void* buffer, int length, AsyncSocket*, void* clientData) {
    auto sock = static_cast<AsyncBweSocket*>(clientData);
    AsyncSocketReference keep(sock);
    const double now = Now();
    // Whatever arrives counts as a sign of life for the keep-alive timeout, acknowledgements
    // without payload too.
    sock->lastReceiveTime = now;
    BweParseReceived(sock, {static_cast<uint8_t*>(buffer), static_cast<size_t>(length)}, now);
    const AsyncSocketError result = Deliver(sock);
    // The owner may have closed the socket in its callback, which leaves no transport to answer
    // on.
    if (!IsConnected(sock) || sock->errorSeen) {
        return;
    }
    if (result != ASOCKERR_SUCCESS) {
        BweLog(sock, LOG_LEVEL_WARNING,
               "recvCb couldn't drain (%d) RecvBuf for asock %p transport %p\n", result,
               static_cast<void*>(sock), static_cast<void*>(sock->transport));
        AsyncSocketHandleError(sock, result);
        return;
    }
    // Plain acknowledgements can wait for the next packets, unless those would be long in coming.
    const double patience = std::min(0.01, 16300 / (sock->packetSize * sock->pacing.rate));
    // Patience is the time 16300 bytes take at the pacing rate, at most 10 ms: packets of 1000
    // bytes at 16300 per second give 1 ms. Probes and their answers don't wait, nor does anything
    // once the receive has been cancelled, since the estimation has stopped with it.
    if (now - sock->lastDataSendTime > patience || sock->owed.probeAcks > 0 ||
        sock->owed.probes > 0 || !sock->receivePosted) {
        (void)Drain(sock);
    } else if (HasWork(sock)) {
        (void)ArmPacing(sock);
    }
}

AsyncSocketError Recv(AsyncSocket* asock, void* buffer, int length, bool fireOnPartial,
                      AsyncSocketRecvFn recvFn, void* clientData) {
    AsyncBweSocket* sock = BWE(asock);
    if (buffer == nullptr || recvFn == nullptr || length <= 0) {
        BweLog(sock, LOG_LEVEL_WARNING, "Recv called with invalid arguments!\n");
        return ASOCKERR_INVALID;
    }
    if (!IsConnected(sock)) {
        BweLog(sock, LOG_LEVEL_WARNING, "Recv attempted on socket not connected\n");
        return ASOCKERR_NOTCONNECTED;
    }
    // Payload already buffered is handed over at once, so recvFn may run before this call returns.
    const AsyncSocketError result =
        AsyncSocketSetRecvBuf(sock, buffer, length, fireOnPartial, recvFn, clientData);
    return result == ASOCKERR_SUCCESS ? Deliver(sock) : result;
}

AsyncSocketError CancelRecv(AsyncSocket* asock, int* received, void** buffer,
                            AsyncSocketRecvFn* recvFn, bool force) {
    AsyncBweSocket* sock = BWE(asock);
    // Cancelling the receive also stops the estimation that paces the queued data, so without
    // `force` it is refused while requests wait.
    if (!force && !sock->queue.empty()) {
        BweLog(sock, LOG_LEVEL_WARNING, "Can't cancel request as socket has send data pending.\n");
        return ASOCKERR_INVALID;
    }
    // The transport comes first: if it refuses, the owner's receive stays in place. Payload
    // already buffered isn't dropped, and a later Recv() gets it.
    const AsyncSocketError result = StopReceiving(sock, force);
    if (result != ASOCKERR_SUCCESS) {
        BweLog(sock, LOG_LEVEL_WARNING, "Cancel Recv on %p, transport %p failed %d\n",
               static_cast<void*>(sock), static_cast<void*>(sock->transport), result);
        return result;
    }
    AsyncSocketCancelRecvState(sock, received, buffer, recvFn);
    return ASOCKERR_SUCCESS;
}

// ---- Closing ---------------------------------------------------------------------------------

void TransportFailed(AsyncSocketError error, AsyncSocket* transport, void* clientData) {
    auto sock = static_cast<AsyncBweSocket*>(clientData);
    // The owner's error handler may close the socket and drop its reference.
    AsyncSocketReference keep(sock);
    BweLog(sock, LOG_LEVEL_INFO, "ErrorCb fired for asock %p (transport %p)\n",
           static_cast<void*>(sock), static_cast<void*>(transport));
    AsyncSocketHandleError(sock, error);
}

// What an owner that hears nothing more leaves behind.
void TearDown(AsyncBweSocket* sock) {
    AsyncSocketCancelRecvState(sock, nullptr, nullptr, nullptr);
    sock->receivePosted = false;
    // The callers have already left the connected state, so ArmPacing() returns without a timer
    // even though requests are still queued here.
    StopEstimation(sock);
    sock->unsentBytes = 0;
    // The queue is emptied before the first callback, so a callback finds nothing pending and
    // can't change the list being walked.
    for (const BweSendRequest& request : std::exchange(sock->queue, {})) {
        Complete(sock, request, 0);
    }
}

AsyncSocketError CancelCbForClose(AsyncSocket* asock) {
    AsyncBweSocket* sock = BWE(asock);
    if (!IsConnected(sock)) {
        return ASOCKERR_NOTCONNECTED;
    }
    // The transport goes first, so that a refusal leaves this socket connected and working.
    const AsyncSocketError result = AsyncSocket_CancelCbForClose(sock->transport);
    if (result != ASOCKERR_SUCCESS) {
        BweLog(sock, LOG_LEVEL_WARNING, "Cancel Cb for close on %p, transport %p failed %d\n",
               static_cast<void*>(sock), static_cast<void*>(sock->transport), result);
        return result;
    }
    // Senders still get their buffers back through TearDown(). A pacing timer that is armed may
    // still fire, but then it just gives back its reference.
    sock->state = AsyncSocketCBCancelled;
    TearDown(sock);
    return ASOCKERR_SUCCESS;
}

AsyncSocketError Close(AsyncSocket* asock) {
    AsyncBweSocket* sock = BWE(asock);
    // Must come while the socket is connected, since Flush() refuses otherwise. A failure is
    // logged and the close goes on.
    if (sock->flushOnCloseMs != 0 && IsConnected(sock) && !sock->errorSeen) {
        const AsyncSocketError flushed = Flush(sock, sock->flushOnCloseMs);
        if (flushed != ASOCKERR_SUCCESS) {
            BweLog(sock, LOG_LEVEL_WARNING, "AsyncBweSocket_Flush failed: %d. Closing now.\n",
                   flushed);
        }
    }
    if (sock->state == AsyncSocketClosed) {  // perhaps by a callback of the flush
        BweLog(sock, LOG_LEVEL_WARNING, "Close attempted on socket %p already closed\n",
               static_cast<void*>(sock));
        return ASOCKERR_CLOSED;
    }
    const AsyncSocketPollParams& poll = sock->pollParams;
    if (sock->pacingArmed) {
        // A removed timer won't run, so its reference is given back here. If the removal fails,
        // PacingFired() still has it to give back.
        if (Poll_CallbackRemove(poll.pollClass, poll.flags, PacingFired, sock, PollRTime)) {
            sock->pacingArmed = false;
            AsyncSocket_Release(sock);
        } else {
            BweLog(sock, LOG_LEVEL_WARNING, "Failed to remove Bwe socket send poll callback.\n");
        }
    }
    // Set before the transport is closed, so that callbacks run by that close see a closed socket
    // and start nothing new.
    sock->state = AsyncSocketClosed;
    // The pointer is cleared before the call, so callbacks during it get the closed answers of
    // Forward() and SetOption().
    const AsyncSocketError result = AsyncSocket_Close(std::exchange(sock->transport, nullptr));
    TearDown(sock);
    AsyncSocketTeardown(sock);
    return result;
}

// ---- The table -------------------------------------------------------------------------------

AsyncSocketError SetOption(AsyncSocket* asock, int layer, int option, const void* value,
                           uint32_t length) {
    AsyncBweSocket* sock = BWE(asock);
    if (sock->transport == nullptr) {
        BweLog(sock, LOG_LEVEL_WARNING,
               "BweSock: %s: Option layer [%d], option [%d] is not set because transport socket "
               "does not exist or not yet connected.\n",
               "AsyncBweSocketSetOption", layer, option);
        return ASOCKERR_CLOSED;
    }
    const AsyncSocketError result =
        AsyncSocket_SetOption(sock->transport, layer, option, value, length);
    // The transport has to accept the option first. This socket then notes it as well, since
    // Send() chooses by it between draining at once and arming the timer.
    if (result == ASOCKERR_SUCCESS && layer == ASYNCSOCKET_LAYER &&
        option == ASYNCSOCKET_SEND_LOW_LATENCY) {
        sock->sendLowLatency = *static_cast<const uint8_t*>(value) != 0;
        BweLog(sock, LOG_LEVEL_INFO, "%s: sendLowLatencyMode set to [%d].\n",
               "AsyncBweSocketSetOption", sock->sendLowLatency);
    }
    return result;
}

AsyncSocketError GetOption(AsyncSocket* asock, int layer, int option, void* value,
                           uint32_t* length) {
    AsyncBweSocket* sock = BWE(asock);
    if (sock->transport == nullptr) {
        BweLog(sock, LOG_LEVEL_WARNING,
               "BweSock: %s: Option layer [%d], option [%d] is not obtained because transport "
               "socket does not exist or not yet connected.\n",
               "AsyncBweSocketGetOption", layer, option);
        return ASOCKERR_CLOSED;
    }
    return AsyncSocket_GetOption(sock->transport, layer, option, value, length);
}

AsyncSocketError SetCloseOptions(AsyncSocket* asock, int flushTimeoutMs,
                                 AsyncSocketCloseFn closeFn) {
    AsyncBweSocket* sock = BWE(asock);
    if (sock->transport == nullptr) {
        return ASOCKERR_CLOSED;
    }
    // A close callback isn't supported, so passing one is a programming error.
    VERIFY(closeFn == nullptr);
    // Kept here as well as in the transport, because this socket's own queue has to be emptied
    // before the transport can flush it.
    sock->flushOnCloseMs = flushTimeoutMs;
    return AsyncSocket_SetCloseOptions(sock->transport, flushTimeoutMs, nullptr);
}

int IsSendBufferFull(AsyncSocket* asock) {
    AsyncBweSocket* sock = BWE(asock);
    if (!IsConnected(sock)) {
        return ASOCKERR_NOTCONNECTED;
    }
    // Any unsent byte counts as full, so an owner that waits for 0 keeps at most its own last
    // requests in the queue.
    return sock->unsentBytes > 0 || IsTransportFull(sock);
}

AsyncSocketError GetNetworkStats(AsyncSocket* asock, AsyncSocketNetworkStats* stats) {
    AsyncBweSocket* sock = BWE(asock);
    if (!IsConnected(sock)) {
        return ASOCKERR_NOTCONNECTED;
    }
    // Bandwidth times round trip: 1,000,000 bytes per second at 0.05 s give 50,000 bytes. The
    // product is held within 2147483647, which is also the answer without estimation. The round
    // trip is reported as at least 1 ms, so 0.0004 s doesn't become 0.
    const double rtt = sock->rto.rtt;
    const BweFlight& flight = sock->flight;
    *stats = {
        .bandwidthDelayBytes =
            sock->estimating
                ? static_cast<uint32_t>(std::clamp(BweCCBandwidth(sock) * rtt, 0.0, 2147483647.0))
                : 2147483647,
        .smoothedRttMs = std::max(static_cast<uint32_t>(rtt * 1000), 1u),
        .rttVarianceMs = static_cast<uint32_t>(sock->rto.variance * 1000),
        .queuedBytes = static_cast<uint32_t>(std::min<uint64_t>(sock->unsentBytes, UINT32_MAX)),
        .inFlightBytes =
            sock->estimating ? static_cast<uint32_t>(flight.bytesSent - flight.bytesAcked) : 0,
        .packetLossPercent = 0,
    };
    return ASOCKERR_SUCCESS;
}

// The same call on the transport, or `closed` when it is gone.
template <auto function, auto closed, typename Result, typename... Arguments>
Result Forward(AsyncSocket* asock, Arguments... arguments) {
    // Function and fallback are template arguments, so each use is a plain function that fits its
    // table entry. Close() clears the pointer, and from then on the fallback is returned.
    AsyncSocket* transport = BWE(asock)->transport;
    return transport == nullptr ? Result{closed} : function(transport, arguments...);
}

// What touches the queue, the window or the receive has its own function here; questions about the
// connection below go to the transport.
constexpr AsyncSocketVTable kBweSocketOps = {
    .getState = AsyncSocketGetStateImpl,
    .setOption = SetOption,
    .getOption = GetOption,
    .getOSError = Forward<AsyncSocket_GetOSError, int{ASOCKERR_CLOSED}>,
    .getFd = Forward<AsyncSocket_GetFd, -1>,
    .getRemoteIPStr = Forward<AsyncSocket_GetRemoteIPStr, ASOCKERR_CLOSED>,
    .getINETIPStr = Forward<AsyncSocket_GetINETIPStr, ASOCKERR_CLOSED>,
    .getPort = Forward<AsyncSocket_GetPort, 0x7FFFFFFF>,
    .setCloseOptions = SetCloseOptions,
    .flush = Flush,
    .recv = Recv,
    .send = Send,
    .isSendBufferFull = IsSendBufferFull,
    .getNetworkStats = GetNetworkStats,
    .close = Close,
    .cancelRecv = CancelRecv,
    .cancelCbForClose = CancelCbForClose,
    .getWebSocketError = Forward<AsyncSocket_GetWebSocketError, int{ASOCKERR_CLOSED}>,
    .getWebSocketURI = Forward<AsyncSocket_GetWebSocketURI, std::nullopt>,
    .getWebSocketCookie = Forward<AsyncSocket_GetWebSocketCookie, std::nullopt>,
    .getWebSocketCloseStatus = Forward<AsyncSocket_GetWebSocketCloseStatus, uint16_t{0}>,
    .getWebSocketProtocol = Forward<AsyncSocket_GetWebSocketProtocol, std::nullopt>,
    .setWebSocketCookie = Forward<AsyncSocket_SetWebSocketCookie, int{ASOCKERR_CLOSED}>,
    .destroy = [](AsyncSocket* asock) { delete BWE(asock); },
};

// ---- Making one ------------------------------------------------------------------------------

bool AreValid(const AsyncBweSocketOptions& options, AsyncSocket* transport) {
    void* const asock = transport;
    const double interval = options.keepAliveInterval;
    // Written as a negated comparison so that NaN is refused too. Negative values fail as well,
    // and 0 passes as "off".
    if (interval != 0 && !(interval >= kMinKeepAliveInterval)) {
        AsyncSocketLog(
            transport, LOG_LEVEL_WARNING,
            "keepAliveInterval[%.1fs] is less than the minimum supported[%.1fs] for %p.\n",
            interval, kMinKeepAliveInterval, asock);
        return false;
    }
    // An interval of 20 s needs a timeout of at least 40 s, so that one lost keep-alive doesn't
    // end the connection.
    if (options.keepAliveTimeout != 0 && !(options.keepAliveTimeout >= 2 * interval)) {
        AsyncSocketLog(
            transport, LOG_LEVEL_WARNING,
            "keepAliveTimeout[%.1fs] is less than twice the keepAliveInterval[%.1fs] for %p.\n",
            options.keepAliveTimeout, interval, asock);
        return false;
    }
    if (options.statsLogInterval != 0 && !(options.statsLogInterval >= kMinStatsLogInterval)) {
        AsyncSocketLog(
            transport, LOG_LEVEL_WARNING,
            "statsLogInterval[%.1fs] is less than the minimum supported[%.1fs] for %p.\n",
            options.statsLogInterval, kMinStatsLogInterval, asock);
        return false;
    }
    // Zero must not pass: ResetEstimator() divides by the packet size.
    if (options.pktSize < 1 || options.pktSize > kBweMaxPacketSize) {
        AsyncSocketLog(transport, LOG_LEVEL_WARNING,
                       "pktSize [%u] should be within [%u, %u] for %p.\n", options.pktSize, 1u,
                       kBweMaxPacketSize, asock);
        return false;
    }
    return true;
}

}  // namespace

void BweLog(AsyncBweSocket* sock, int level, const char* format, ...) {
    // Checked first, so that a level that is off costs no formatting.
    if (!Log_LevelIsOn(level)) {
        return;
    }
    va_list args;
    va_start(args, format);
    const std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    // The finished text goes in through "%s", so percent signs in it aren't read as a format.
    Log_Level(level, "BweSock: %d (%d) %s", static_cast<int>(sock->id),
              AsyncSocket_GetFd(sock->transport), text.c_str());
}

void AsyncBweSocket_DefaultOptions(AsyncBweSocketOptions* options) { *options = {}; }

AsyncSocket* AsyncBweSocket_Wrap(AsyncSocket* transport, const AsyncBweSocketOptions* options) {
    // Each failure returns null before the transport is changed, so it stays the caller's. After
    // success Close() on the new socket closes the transport too.
    if (transport == nullptr) {
        Warning("BweSock: Wrap failed. transport is NULL\n");
        return nullptr;
    }
    AsyncSocketScope hold(transport);
    void* const address = transport;
    if (AsyncSocket_GetState(transport) != AsyncSocketConnected) {
        AsyncSocketLog(transport, LOG_LEVEL_WARNING,
                       "BweSock: Wrap failed. transport %p not connected\n", address);
        return nullptr;
    }
    // A receive already posted would take bytes that the parser has to see.
    if (transport->recvFn != nullptr) {
        AsyncSocketLog(transport, LOG_LEVEL_WARNING,
                       "BweSock: Wrap failed. transport %p recv in progress\n", address);
        return nullptr;
    }
    // A copy, so the caller's options needn't outlive this call. Null stands for the defaults.
    const AsyncBweSocketOptions chosen = options != nullptr ? *options : AsyncBweSocketOptions();
    if (!AreValid(chosen, transport)) {
        AsyncSocketLog(transport, LOG_LEVEL_WARNING,
                       "BweSock: Wrap failed. transport %p failed to set static options\n",
                       address);
        return nullptr;
    }
    auto sock = new AsyncBweSocket;
    AsyncSocketInitSocket(sock, AsyncSocketGetPollParams(transport), &kBweSocketOps);
    sock->transport = transport;
    sock->options = chosen;
    sock->packetSize = chosen.pktSize;
    sock->parser.segments.reserve(kFirstSegments);
    // Needs packetSize, which is set above, for the starting credit. The estimation itself begins
    // with the first receive.
    ResetEstimator(sock);
    AsyncSocket_SetErrorFn(transport, TransportFailed, sock);
    sock->state = AsyncSocketConnected;
    BweLog(sock, LOG_LEVEL_INFO,
           "set keepAliveTimeout[%.1fs], keepAliveInterval[%.1fs], statsLogInterval[%.1fs] "
           "pktSize[%u bytes] for %p.\n",
           chosen.keepAliveTimeout, chosen.keepAliveInterval, chosen.statsLogInterval,
           chosen.pktSize, address);
    BweLog(sock, LOG_LEVEL_INFO, "BWE Wrap %p to %p\n", address, static_cast<void*>(sock));
    return sock;
}
