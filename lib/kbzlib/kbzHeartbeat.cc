// Watching the sockets of a session for silence, and keeping one open that is silent by intention.
//
// The heartbeat looks every 5 seconds how long the active data socket has been silent in each
// direction, and gives it up after 40 seconds without a byte from the peer. Bandwidth detection
// asks for a round trip every 2 seconds, so that a living peer is never that silent.
//
// The control keep-alive is for an agent whose TCP connection passes an intermediary, while the
// data goes over the other socket: a byte a minute keeps it open. The peer doesn't read that socket
// then; as soon as TCP carries the data, a byte of its own would shift all that follows.
#include "lib/asyncsocket/asyncSocket.h"
#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzCtrl.h"

namespace {

// Arms and serves two timers for a session: a one-shot check of a data socket that arms itself
// again after each healthy look, and a periodic byte on an idle TCP socket. KbzStartSocketTimers
// starts what the session's present state calls for and can be called repeatedly, since
// keepaliveInstalled and ctrlKeepAliveRunning record what is already armed; KbzStopSocketTimers
// clears these flags and stops the timers. The check compares the backend's receive and send
// stamps with the clock under the session lock, and hands a dead socket to the error handler after
// leaving that lock. The keep-alive picks its socket under the session lock but sends under the
// socket's own.
constexpr uint64_t kCheckUs = 5'000'000;
// Silence from which the check starts to prod, well before the timeout. With a look every 5
// seconds, a last byte 2 seconds before one look gives idle times of 2, 7, 12, 17 and so on:
// prodding starts at 17 seconds, and the socket is given up at 42, the first look past 40.
constexpr uint64_t kIdleUs = 14'000'000;
constexpr uint64_t kTimeoutUs = 40'000'000;
constexpr uint64_t kCtrlKeepAliveUs = 60'000'000;

void KbzKeepaliveTimeoutCb(KbzObject* object);

// Arms the next single look. The flag takes the timer's own result, so after a failure it stays
// false and a later KbzStartSocketTimers can try again; until then nobody watches this socket.
void KbzAsockBackendInstallKeepaliveTimer(KbzAsockBackend* backend) {
    backend->keepaliveInstalled =
        KbzStartTimer(backend->session->instance.Get(), KbzKeepaliveTimeoutCb, backend,
                      KbzRefTag::AsockBeKeepaliveTimerCb, KbzTimerKind::OneShot, kCheckUs);
    if (!backend->keepaliveInstalled) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) [KBZ Heartbeats] Failed to start heartbeat expiry callback on asock "
                "%d\n",
                backend->asockId);
    }
}

// The heartbeat check of one socket.
void KbzKeepaliveTimeoutCb(KbzObject* object) {
    auto* const backend = static_cast<KbzAsockBackend*>(object);
    KbzSession* const session = backend->session.Get();
    {
        KbzSessionLockScope lock(session->lock.get());
        // The one-shot has fired, so nothing is armed at this point. Clearing the flag first keeps
        // it true to that on the paths that leave without arming again.
        backend->keepaliveInstalled = false;
        // A removed socket ends its chain of checks here, since the timer isn't armed again.
        if (backend->removed) {
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: [KBZ HeartBeats] Asock %d has been removed! Bailing out.\n",
                    backend->asockId);
            return;
        }
        const uint64_t now = KbzNowUs();
        // Unsigned difference: it relies on the stamps not lying after `now`, as it would
        // otherwise wrap to a huge idle time and count as a timeout.
        const uint64_t recvIdle = now - backend->lastRecvTs;
        const uint64_t sendIdle = now - backend->lastSendTs;
        if (recvIdle < kTimeoutUs) {
            KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
            // Silence from the peer alone sends nothing new. It merely wakes the sender if control
            // messages are still waiting, as their answers may be what is missing. Without a
            // control channel both prods are skipped, while the timeout still applies.
            if (recvIdle >= kIdleUs && ctrl != nullptr) {
                const bool queued = !ctrl->queue.empty();
                KBZ_LOG(KBZ_LOG_DEBUG,
                        "KBZ: (DEBUG) [KBZ Heartbeats] Asock %d has been Recv inactive for %lu, "
                        "ctrlData is%s queued\n",
                        backend->asockId, recvIdle, queued ? "" : " not");
                if (queued) {
                    KbzPostWork(session->instance.Get(), session);
                }
            }
            // Tested apart from the receiving side, so one look can do both. This end's own
            // silence matters because the peer may be counting it in the same way.
            if (sendIdle >= kIdleUs && ctrl != nullptr) {
                KBZ_LOG(KBZ_LOG_INFO,
                        "KBZ: [KBZ Heartbeats] Asock %d has been Send inactive for %lu\n",
                        backend->asockId, sendIdle);
                // With two transports side by side the scheduler might choose the other socket, so
                // the acknowledgement is pinned to TCP. Otherwise an RTT request goes through the
                // control queue, and the posted work sends it.
                if (session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS)) {
                    KBZ_LOG(KBZ_LOG_INFO,
                            "KBZ: [KBZ Heartbeats] Sending a DupAck pinned to TCP Asock, asockID: "
                            "%d, asock: %p\n",
                            backend->asockId, static_cast<void*>(backend->socket.asock));
                    KbzSendChannelMPTAck(ctrl, KbzTransportKind::TCP);
                } else {
                    // The peer's answer shows that it lives, also where nobody measures.
                    KbzQueueCtrlMsg(session, KbzCtrlBuildHeader(KBZ_CTRL_OP_RTT, 0));
                    KbzPostWork(session->instance.Get(), session);
                }
            }
            // Done while the session lock is still held, so the flag and the timer change together
            // as seen by others that take this lock.
            KbzAsockBackendInstallKeepaliveTimer(backend);
            return;
        }
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) [KBZ Heartbeats] Asock %d has timed out, hasn't received data within "
                "inteval: %lu. Last received data at: %lu, time now: %lu\n",
                backend->asockId, recvIdle, backend->lastRecvTs, now);
    }
    // Reached only by the timeout, after the scope above has given up the session lock. The timer
    // isn't armed again on this path, so this chain of checks reports the socket once.
    KbzMultiAsockBackendErrorHandler(ASOCKERR_GENERIC, backend);
}

// True for an established agent session that has a second socket beside a TCP one that isn't end
// to end. With a single backend TCP carries the data itself and needs no extra byte; with
// concurrent transports TCP is in use too, and a stray byte would land in its stream.
bool KbzIsCtrlKeepAliveNeeded(KbzSession* session) {
    const KbzAsockBackend* const tcp = KbzGetTCPAsockBackend(session);
    return session->IsAgent() && session->state == KBZ_SESSION_ESTABLISHED &&
           !session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS) &&
           session->sockets.backends.size() > 1 && tcp != nullptr &&
           !tcp->socket.isEndToEndConnection;
}

// Nothing to release here: the byte sent is static and no client data was passed. The callback
// just leaves a trace of the completed send.
void KbzCtrlKeepAliveSendCompleteCb(const void* /*buffer*/, int /*length*/, AsyncSocket* asock,
                                    void* /*clientData*/) {
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) KbzCtrlKeepAliveSendCompleteCb - asock: %p \n",
            static_cast<void*>(asock));
}

// Decides anew at each tick, because the data may have moved to TCP since the timer was started.
void KbzDispatchCtrlKeepAlive(KbzObject* object) {
    auto* const session = static_cast<KbzSession*>(object);
    KbzRef<KbzAsockBackend> tcp;
    {
        KbzSessionLockScope lock(session->lock.get());
        const KbzAsockBackend* const active = KbzGetActiveAsockBackend(session);
        // If TCP is the active socket, the byte would end up in the middle of the framed data, so
        // the tick passes without sending. The same goes for a session that has no active socket
        // at the moment.
        if (active == nullptr || active->socket.isControlAsock) {
            return;
        }
        // The reference keeps the backend alive once the session lock is gone. That lock has to go
        // first: socket locks have lower ranks, and lower ranks are taken before higher ones.
        tcp = {KbzGetTCPAsockBackend(session), KbzRefTag::AsockBeGeneric};
    }
    if (!tcp) {
        return;
    }
    // Static because the send may complete after this function has returned, and the buffer must
    // last until then.
    static constexpr uint8_t kByte = 0;
    RecLockScope lock(tcp->socket.lock);
    // Looked at under the socket's own lock, since the socket may have been closed after the
    // session lock was released.
    if (tcp->socket.asock == nullptr) {
        return;
    }
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) KbzCtrlKeepAliveSend - asock: %p\n",
            static_cast<void*>(tcp->socket.asock));
    const AsyncSocketError error = AsyncSocket_Send(tcp->socket.asock, &kByte, sizeof kByte,
                                                    KbzCtrlKeepAliveSendCompleteCb, nullptr);
    // A failed send is logged and otherwise ignored; the periodic timer brings the next attempt a
    // minute later.
    if (error != ASOCKERR_SUCCESS) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Could not send CtrlKeepAlive, asock:%p, err=%d \n",
                static_cast<void*>(tcp->socket.asock), error);
    }
}

}  // namespace

// Takes no lock itself, although the heartbeat callback changes keepaliveInstalled under the
// session lock; callers are expected to hold that lock. The two timers are independent, so a
// session can have either, both or none.
void KbzStartSocketTimers(KbzSession* session) {
    KbzAsockBackend* const active = KbzGetActiveAsockBackend(session);
    // An end-to-end socket is left out, as is one that isn't open for data yet. When such a socket
    // becomes a data socket, another call is needed to start its check.
    if (session->HasCap(KBZ_CAP_HEARTBEATS) && active != nullptr && active->isDataAsock &&
        !active->socket.isEndToEndConnection && !active->keepaliveInstalled) {
        KbzAsockBackendInstallKeepaliveTimer(active);
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: [KBZ Heartbeats] Started expiry callback for asock %d, isEndToEndConnection: "
                "%d\n",
                active->asockId, active->socket.isEndToEndConnection);
    }
    if (!session->sockets.ctrlKeepAliveRunning && KbzIsCtrlKeepAliveNeeded(session)) {
        session->sockets.ctrlKeepAliveRunning =
            KbzStartTimer(session->instance.Get(), KbzDispatchCtrlKeepAlive, session,
                          KbzRefTag::CtrlKeepAlive, KbzTimerKind::Periodic, kCtrlKeepAliveUs);
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Started CtrlKeepAlive, instance: %s, session:%p, sessionId: %d\n",
                session->instance->name.c_str(), static_cast<void*>(session), session->sessionId);
    }
}

// Goes through all backends and not just the active one, because a socket that was active earlier
// can still have its check armed.
void KbzStopSocketTimers(KbzSession* session) {
    for (const auto& backend : session->sockets.backends) {
        if (std::exchange(backend->keepaliveInstalled, false)) {
            // A timer is found by its function and object, so this pair must be the same as the
            // one given to KbzStartTimer.
            KbzStopTimer(KbzKeepaliveTimeoutCb, backend.Get());
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: [KBZ Heartbeats] Stopped KBZ heartbeats, instance: %s, sessionId: %d, "
                    "asock: %d\n",
                    session->instance->name.c_str(), session->sessionId, backend->asockId);
        }
    }
    if (std::exchange(session->sockets.ctrlKeepAliveRunning, false)) {
        KbzStopTimer(KbzDispatchCtrlKeepAlive, session);
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Stopped CtrlKeepAlive, instance: %s, session:%p, sessionId: %d\n",
                session->instance->name.c_str(), static_cast<void*>(session), session->sessionId);
    }
}
