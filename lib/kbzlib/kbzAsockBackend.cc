/*
 * Connects a session with the sockets that carry it: picks one for each send, feeds what arrives
 * to the session, and takes the sockets away when one breaks or the session closes. A socket comes
 * in through KbzAddAsockBackend, PostFirstRecv posts its first receive once the session has
 * started, and the receive callback posts the next ones. An error on one socket removes them all,
 * by way of a timer, before the owner hears of it. The list and the active index belong to the
 * session's lock. Where a socket's lock is needed together with it, the socket's is taken first.
 */
#include "lib/kbzlib/kbzAsockBackend.h"

#include <algorithm>
#include <cstring>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/asyncsocket/asyncSocketNetworkStats.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzTransportSwitch.h"

namespace {

// KbzAddAsockBackend refuses a further socket with KBZ_INVALID_STATE.
constexpr size_t kMaxSockets = 2;
constexpr int kFlushTimeoutMs = 2000;  // at an orderly close

// Returns the first match in the order of adding, or null. The pointer is borrowed from the list,
// so callers hold the session's lock, and take a KbzRef if they need the backend after letting it
// go.
KbzAsockBackend* Find(KbzSession* session, auto matches) {
    const auto& backends = session->sockets.backends;
    const auto it = std::ranges::find_if(
        backends, [&](const auto& backend) { return matches(*backend.Get()); });
    return it != backends.end() ? it->Get() : nullptr;
}

KbzTransportKind Kind(const KbzAsockBackend& backend) {
    return backend.socket.isControlAsock ? KbzTransportKind::TCP : KbzTransportKind::RIDO;
}

const char* YesNo(bool value) { return value ? "True" : "False"; }

}  // namespace

// ---- Which socket ----------------------------------------------------------------------------

KbzAsockBackend* KbzGetTCPAsockBackend(KbzSession* session) {
    return Find(session, [](const auto& backend) { return backend.socket.isControlAsock; });
}

KbzAsockBackend* KbzGetBEATAsockBackend(KbzSession* session) {
    return Find(session, [](const auto& backend) { return !backend.socket.isControlAsock; });
}

// An index of -1 means that no socket has been chosen. The sign is tested before the cast, which
// would turn it into a huge number.
KbzAsockBackend* KbzGetActiveAsockBackend(KbzSession* session) {
    const KbzSessionSockets& sockets = session->sockets;
    return sockets.activeIndex >= 0 &&
                   static_cast<size_t>(sockets.activeIndex) < sockets.backends.size()
               ? sockets.backends[static_cast<size_t>(sockets.activeIndex)].Get()
               : nullptr;
}

// Falls back to the socket added last while none is active yet, so null means that the session has
// no socket at all.
KbzAsockBackend* KbzGetAsockBackend(KbzSession* session) {
    KbzAsockBackend* const active = KbzGetActiveAsockBackend(session);
    if (active != nullptr || session->sockets.backends.empty()) {
        return active;
    }
    return session->sockets.backends.back().Get();
}

KbzAsockBackend* KbzGetAsockBackendFromAsockID(KbzSession* session, int socketId) {
    return Find(session, [&](const auto& backend) { return backend.asockId == socketId; });
}

bool KbzIsActiveAsockBackendTCP(KbzSession* session) {
    const KbzAsockBackend* const active = KbzGetActiveAsockBackend(session);
    return active != nullptr && active->socket.isControlAsock;
}

// A kind that has no socket, or that names none, gets the active socket or else the newest. The
// result is 0 only when the list is empty.
int KbzChooseSocket(KbzSession* session, KbzTransportKind kind) {
    const KbzAsockBackend* backend = nullptr;
    if (kind == KbzTransportKind::TCP) {
        backend = KbzGetTCPAsockBackend(session);
    } else if (kind == KbzTransportKind::RIDO) {
        backend = KbzGetBEATAsockBackend(session);
    }
    if (backend == nullptr) {
        backend = KbzGetAsockBackend(session);
    }
    return backend != nullptr ? backend->asockId : 0;
}

// An id that is no longer in the list counts as Active. The counters below use the result as an
// index, so bytes of a socket that has just been removed still have a slot.
KbzTransportKind KbzSocketTransportKind(KbzSession* session, int socketId) {
    const KbzAsockBackend* const backend = KbzGetAsockBackendFromAsockID(session, socketId);
    return backend != nullptr ? Kind(*backend) : KbzTransportKind::Active;
}

// An end-to-end connection is left out because its own figures can be asked for, as
// KbzMultiAsockBackendGetNwStats does.
bool KbzSocketNeedsEstimation(KbzSession* session, int socketId) {
    const KbzAsockBackend* const backend = KbzGetAsockBackendFromAsockID(session, socketId);
    return backend != nullptr && !backend->socket.isEndToEndConnection &&
           !session->config.disableBandwidthDetection;
}

// ---- Counters --------------------------------------------------------------------------------

void KbzIncrementSessionRecvBytes(KbzSession* session, int socketId, uint64_t bytes) {
    // Counted twice, for the session as a whole and for the kind of transport.
    session->recvedBytes += bytes;
    session->sockets.recvedBytes[static_cast<size_t>(KbzSocketTransportKind(session, socketId))] +=
        bytes;
}

void KbzIncrementSessionSentProtocolBytes(KbzSession* session, int socketId, uint32_t bytes) {
    if (bytes == 0) {
        return;
    }
    session->sentBytes += bytes;
    session->sockets.sentBytes[static_cast<size_t>(KbzSocketTransportKind(session, socketId))] +=
        bytes;
    // Bandwidth detection sees only the bytes of sockets for which the session uses its own
    // acknowledgements, so its count can be lower than the totals above.
    if (KbzShouldSendKbzAck(session, socketId)) {
        session->detection.bweSentBytes += bytes;
        KbzBandwidthDetection_OnBytesSent(session, bytes);
    }
}

// ---- Connected and disconnected --------------------------------------------------------------

void KbzOnAsockBackendDisconnected(KbzSession* session) {
    // The flag tells KbzOnAsockBackendConnected that a connection was lost and has to be made
    // good; while it is clear, that function does nothing.
    session->sockets.asockXBeDown = true;
    KbzPurgeSendTree(session);
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s END asockXbeDown=%s, negotiatedDoChannelResync=%s \n", __func__,
            "TRUE", session->HasCap(KBZ_CAP_CHANNEL_RESYNC) ? "TRUE" : "FALSE");
}

void KbzOnAsockBackendConnected(KbzSession* session) {
    // The receive callback calls this for all data that it accepts, so returning here is the usual
    // case.
    if (!session->sockets.asockXBeDown) {
        return;
    }
    KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    // Without the control channel nothing can be announced yet. The flag stays set, so a later
    // call tries again.
    if (ctrl == nullptr) {
        return;
    }
    KbzNewAsockBackendConnected(session);
    if (!session->IsAgent()) {
        // The session has started but isn't established, and nothing waits on the control channel.
        // Without a new init both ends could wait for each other.
        if (session->state == KBZ_SESSION_STARTED && ctrl->queue.empty()) {
            KbzCtrlSendInit(session);  // the answer, or the question, was lost
        }
        // The agent sends nothing before it hears from this end.
        KbzSendChannelMPTAck(ctrl, KbzTransportKind::Active);
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: END negotiatedDoChannelResync=%s asockXBeDown=%s\n", __func__,
            session->HasCap(KBZ_CAP_CHANNEL_RESYNC) ? "TRUE" : "FALSE", "FALSE");
}

namespace {

// Runs from the event queue. The event's reference keeps the backend alive until then, and the
// socket comes from `buffer` because a shutdown may have cleared the backend's own pointer in the
// meantime.
void RunActivated(KbzEvent& event) {
    const auto* const backend = static_cast<KbzAsockBackend*>(event.object1.Get());
    backend->socket.onDataSockActivated(static_cast<AsyncSocket*>(event.buffer),
                                        backend->session->sessionId, backend->socket.isControlAsock,
                                        backend->socket.onDataSockActivatedData);
}

// Data has begun to flow over sockets that are new.
void Activate(KbzSession* session, KbzAsockBackend* backend) {
    KbzSessionSockets& sockets = session->sockets;
    // KbzRemoveAllAsockBackends sets the flag again, so the first socket to bring data after a
    // reconnect becomes the active one, and data on the other doesn't change that choice.
    if (!sockets.waitingForDataAsock ||
        (session->state != KBZ_SESSION_STARTED && session->state != KBZ_SESSION_ESTABLISHED)) {
        return;
    }
    KBZ_LOG(KBZ_LOG_INFO,
            "KBZ: %s: Setting isDataAsock flag for asock: %p, this is %s Control Socket \n",
            __func__, static_cast<void*>(backend->socket.asock),
            backend->socket.isControlAsock ? "also" : "not");
    sockets.waitingForDataAsock = false;
    // The backend is surely in the list: the caller has found `removed` clear under the same lock,
    // and the two change together.
    sockets.activeIndex = static_cast<int>(
        std::ranges::find(sockets.backends, backend, &KbzRef<KbzAsockBackend>::Get) -
        sockets.backends.begin());
    // Forgets the reason that an earlier disconnect left behind, as the session lives on.
    session->closeReason = KbzSessionCloseInvalid;
    // Data on one socket confirms the whole set, so the others are marked with it.
    for (const auto& other : sockets.backends) {
        other->isDataAsock = true;
    }
    if (backend->socket.onDataSockActivated != nullptr) {
        // The session's lock is held here, so the owner's callback is queued and not called
        // directly.
        KbzQueueEvent(session->instance.Get(), 0,
                      {.kind = KbzEvSocketActivated,
                       .run = RunActivated,
                       .object1 = {backend, KbzRefTag::Event},
                       .buffer = backend->socket.asock});
    }
    // Removing the sockets stopped the timers and the estimation. A session that is only started
    // doesn't get them here.
    if (session->state == KBZ_SESSION_ESTABLISHED) {
        KbzEnableBandwidthEstimation(session);
        KbzStartSocketTimers(session);
    }
}

// ---- Callbacks of a socket, with its lock held -----------------------------------------------

int32_t KbzAsockBackendRecv(KbzAsockBackend* backend);

void KbzAsockBackendRecvCb(void* /*buffer*/, int length, AsyncSocket* asock, void* clientData) {
    auto* const backend = static_cast<KbzAsockBackend*>(clientData);
    // Keeps the backend alive to the end of the callback, even if another thread takes it out of
    // the list while the session's lock is free.
    const KbzRef<KbzAsockBackend> ref(backend, KbzRefTag::AsockBeInAsockCb);
    KbzSession* const session = backend->session.Get();
    {
        KbzSessionLockScope lock(session->lock.get());
        backend->lastRecvTs = KbzNowUs();
        // Data may still arrive after the backend has left the list or the session has become
        // unusable; it must not reach the session then.
        bool goOn = !backend->removed && KbzIsSessionUsable(session);
        if (goOn) {
            Activate(session, backend);
            const KbzAsockBackend* const active = KbzGetActiveAsockBackend(session);
            // Looked up after Activate, which may just have made this socket the active one.
            // Without concurrent transports only the active socket may deliver data.
            goOn = active == nullptr || active == backend ||
                   session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS);
        }
        if (!goOn) {
            KBZ_LOG(KBZ_LOG_TRACE,
                    "KBZ: (TRACE) %s: Received data on non-active AsockBackend, ignored.\n",
                    __func__);
            // The session's lock is let go before the call into the socket layer. Returning here
            // also posts no further receive, so the socket stays quiet from now on.
            lock.Release();
            AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
            return;
        }
        // Has to come before the data is processed, so that a session that lost its connection is
        // put right before it handles what the new one brings.
        KbzOnAsockBackendConnected(session);
        KbzTransportReceiveAndAck(session, backend->recvState.get(), static_cast<uint32_t>(length));
        KbzPostWork(session->instance.Get(), session);
    }
    // Only now has the session dealt with the buffer, and `leftover` says how much of it must
    // stay. A receive that can't be posted would leave the session deaf, so that becomes its
    // error.
    if (KbzAsockBackendRecv(backend) != KBZ_SUCCESS) {
        KbzSessionLockScope lock(session->lock.get());
        KbzSetSessionError(session, KBZ_TRANSPORT_ERROR);
    }
}

// New bytes go behind those that are still unprocessed. With 100 left over, the receive starts at
// byte 100 and may bring at most kSize - 100. The buffer belongs to this one receive until the
// callback runs.
int32_t KbzAsockBackendRecv(KbzAsockBackend* backend) {
    KbzRecvState& state = *backend->recvState;
    return AsyncSocket_RecvPartial(backend->socket.asock, state.buffer.get() + state.leftover,
                                   static_cast<int>(KbzRecvState::kSize - state.leftover),
                                   KbzAsockBackendRecvCb, backend) == ASOCKERR_SUCCESS
               ? KBZ_SUCCESS
               : KBZ_TRANSPORT_ERROR;
}

// Runs from the timer that kbzMultiAsockBackendErrorCb starts, and so outside the socket's
// callback. The error code was left in the backend for it.
void HandleErrorCb(KbzObject* object) {
    auto* const backend = static_cast<KbzAsockBackend*>(object);
    KbzMultiAsockBackendErrorHandler(backend->error, backend);
}

void kbzMultiAsockBackendErrorCb(AsyncSocketError error, AsyncSocket* asock, void* clientData) {
    auto* const backend = static_cast<KbzAsockBackend*>(clientData);
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Error: %d Asock: %p\n", __func__, error,
            static_cast<void*>(asock));
    if (error == ASOCKERR_GENERIC) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Received generic Asyncsocket error, error:%d.\n",
                AsyncSocket_GetOSError(asock));
    }
    // The socket shall not call back with more errors or data while the handler is still on its
    // way.
    AsyncSocket_CancelCbForClose(asock);
    backend->error = error;
    // The handler takes the locks of all sockets and calls the owner, which can't be done inside
    // this callback with a socket's lock held. A timer with no delay moves it out, and its
    // reference keeps the backend alive. If it can't be started, the session is given the error
    // directly.
    if (!KbzStartTimer(backend->session->instance.Get(), HandleErrorCb, backend,
                       KbzRefTag::AsockBeErrorHandler, KbzTimerKind::OneShot, 0)) {
        KbzSessionLockScope lock(backend->session->lock.get());
        KbzSetSessionError(backend->session.Get(), KBZ_TRANSPORT_ERROR);
    }
}

// What comes before the session has started stays in the socket. With the socket's lock held.
void PostFirstRecv(KbzAsockBackend* backend) {
    {
        KbzSessionLockScope lock(backend->session->lock.get());
        // The order matters: recvStarted is set only if the first two tests let the call through.
        // A backend that was added too early can thus still be started by KbzStartSocketRecvs,
        // while a second call finds the flag set and posts nothing.
        if (backend->session->state == KBZ_SESSION_INIT || backend->removed ||
            std::exchange(backend->recvStarted, true)) {
            return;
        }
    }
    if (KbzAsockBackendRecv(backend) != KBZ_SUCCESS) {
        // The socket is the session's by now, and ends like any other that breaks.
        kbzMultiAsockBackendErrorCb(ASOCKERR_GENERIC, backend->socket.asock, backend);
    }
}

void KbzMultiAsockBackendSendCompleteCb(const void* /*buffer*/, int /*length*/,
                                        AsyncSocket* /*asock*/, void* clientData) {
    // What a broken connection didn't take is sent again or lost, as after any disconnect.
    KbzCompleteSend(static_cast<KbzSendContext*>(clientData), KBZ_SUCCESS);
}

// Ends a socket that is out of the session's list. Without locks.
void KbzAsockBackendShutdown(KbzAsockBackend* backend, bool isSocketError) {
    {
        RecLockScope lock(backend->socket.lock);
        // Whoever sends later takes the same lock and finds null instead of a closed socket. A
        // second shutdown finds null too and closes nothing.
        AsyncSocket* const asock = std::exchange(backend->socket.asock, nullptr);
        if (asock != nullptr) {
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Doing AsyncSocket_Close() for asock %d session %d\n",
                    "KbzAsockBackendClose", backend->asockId, backend->session->sessionId);
            AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
            // After an error there is nobody to flush to, so the wait of kFlushTimeoutMs set at
            // adding is replaced with 0.
            if (isSocketError) {
                AsyncSocket_SetCloseOptions(asock, 0, nullptr);
            }
            AsyncSocket_Close(asock);
        }
    }
    KbzSession* const session = backend->session.Get();
    // Taken only after the socket's lock has been released. The amount that the receive state
    // returns comes off the session's total, which would otherwise go on counting bytes of a
    // socket that is gone.
    KbzSessionLockScope lock(session->lock.get());
    if (backend->recvState != nullptr) {
        session->unackedRecvBytes -=
            static_cast<int64_t>(KbzRecvState_Destroy(std::move(backend->recvState)));
    }
}

// A client's connection was turned down by the server's answer. Without locks: asking a socket
// takes its own, which comes before the session's.
bool IsPeerRejected(KbzSession* session) {
    KbzRef<KbzAsockBackend> active;
    {
        KbzSessionLockScope lock(session->lock.get());
        // The reference lets the backend outlive the session's lock, which must be released before
        // the socket's is taken below.
        active = {KbzGetActiveAsockBackend(session), KbzRefTag::AsockBeGeneric};
    }
    if (!active || session->IsAgent() || !active->socket.isControlAsock) {
        return false;
    }
    RecLockScope lock(active->socket.lock);
    const int status = AsyncSocket_GetWebSocketError(active->socket.asock);
    // These are the HTTP answers that blame the request: 403 is a rejection, while 500 is treated
    // as an ordinary network error.
    return status >= 400 && status <= 499;
}

}  // namespace

// ---- Adding and removing ---------------------------------------------------------------------

int32_t KBZLIB_AddSocket(KbzSession* session, const KbzSocket& socket) {
    // KbzAddAsockBackend uses the session and the socket without testing them, so arguments from
    // outside are checked here.
    if (session == nullptr || session->magic != KBZ_TAG_SESSION || socket.asock == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    return KbzAddAsockBackend(session, socket);
}

int32_t KbzAddAsockBackend(KbzSession* session, const KbzSocket& socket) {
    // A second control socket means that the peer has connected anew, so the old connection counts
    // as lost and goes with all its sockets. The handler takes the session's lock and those of the
    // sockets, so this has to happen before any lock is taken below.
    if (socket.isControlAsock) {
        KbzRef<KbzAsockBackend> old;
        {
            KbzSessionLockScope lock(session->lock.get());
            old = {KbzGetTCPAsockBackend(session), KbzRefTag::AsockBeGeneric};
        }
        if (old) {
            KBZ_LOG(KBZ_LOG_WARN,
                    "KBZ: %s: Found existing asock backend with control asock: %p %d.Removing all "
                    "backends before adding a new control asock: %p %d\n",
                    __func__, static_cast<void*>(old->socket.asock), old->asockId,
                    static_cast<void*>(socket.asock), AsyncSocket_GetID(socket.asock));
            KbzMultiAsockBackendErrorHandler(ASOCKERR_REMOTE_DISCONNECT, old.Get());
        }
    }

    auto backend = KbzRef<KbzAsockBackend>::Adopt(new KbzAsockBackend, KbzRefTag::Creation);
    // Held until the function returns. Callbacks of this socket need the same lock, so none can
    // run before the backend is in the list and set up.
    RecLockScope socketLock(socket.lock);
    {
        KbzSessionLockScope lock(session->lock.get());
        KbzSessionSockets& sockets = session->sockets;
        // Both texts take the function's name as their one argument. The format isn't a literal,
        // which is why the warning is turned off around the log call.
        const char* fault = nullptr;
        if (!session->IsMultiProtocol()) {
            fault =
                "KBZ: (ERROR) %s: Can not add asockBackend, KbzSession is not set up with "
                "MultiProtocol transport flag.\n";
        } else if (sockets.backends.size() >= kMaxSockets || !KbzIsSessionUsable(session)) {
            fault = "KBZ: (ERROR) %s: No more asockBackends can be added.\n";
        }
        if (fault != nullptr) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
            KBZ_LOG(KBZ_LOG_ERROR, fault, __func__);
#pragma GCC diagnostic pop
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: KbzAddAsockBackend: %s \n", "Failure");
            return KBZ_INVALID_STATE;
        }
        backend->session = {session, KbzRefTag::AsockBackend};
        backend->socket = socket;
        backend->asockId = AsyncSocket_GetID(socket.asock);
        // The agent doesn't take the caller's word for it: there the socket becomes a data socket
        // when data arrives, in Activate.
        backend->isDataAsock = socket.isDataAsock && !session->IsAgent();
        backend->recvState = std::make_unique<KbzRecvState>(backend->asockId);
        backend->lastRecvTs = backend->lastSendTs = KbzNowUs();
        KBZ_LOG(
            KBZ_LOG_INFO,
            "KBZ: Adding AsockBackend: asock: %d (%p), asockLock: %p, isEndToEndConnection: %s, "
            "isControlAsock: %s, isDataAsock: %s\n",
            backend->asockId, static_cast<void*>(socket.asock), static_cast<void*>(socket.lock),
            YesNo(socket.isEndToEndConnection), YesNo(socket.isControlAsock),
            YesNo(socket.isDataAsock));
        // The list has a reference of its own, apart from the local one that ends with this
        // function. From here on other threads can find the backend.
        sockets.backends.emplace_back(backend.Get(), KbzRefTag::AsockBeSessionParent);
    }
    AsyncSocket_SetCloseOptions(socket.asock, kFlushTimeoutMs, nullptr);
    const uint8_t on = 1;
    AsyncSocket_SetOption(socket.asock, ASYNCSOCKET_LAYER, ASYNCSOCKET_SEND_LOW_LATENCY, &on,
                          sizeof on);
    AsyncSocket_UseNodelay(socket.asock, true);
    AsyncSocket_SetErrorFn(socket.asock, kbzMultiAsockBackendErrorCb, backend.Get());
    {
        // The socket was set up without the session's lock, so the state is read afresh here and
        // not remembered from above.
        KbzSessionLockScope lock(session->lock.get());
        KbzSessionSockets& sockets = session->sockets;
        const bool established = session->state == KBZ_SESSION_ESTABLISHED;
        // This is a further socket beside a working connection, to which the data is to move.
        // After a disconnect the session has to recover first, so no switch is asked for then.
        if (established && session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS) &&
            !socket.isControlAsock && !sockets.asockXBeDown) {
            KBZ_LOG(
                KBZ_LOG_INFO, "KBZ: Requesting a ForceSwitch for session: %p, asock: %d (%p).\n",
                static_cast<void*>(session), backend->asockId, static_cast<void*>(socket.asock));
            KbzDataTransportSwitch_ForceSwitch(session);
        }
        if (backend->isDataAsock) {
            sockets.activeIndex = static_cast<int>(sockets.backends.size()) - 1;
            if (established) {
                KbzEnableBandwidthEstimation(session);
            }
            // A data socket counts as connected at once. For the others this normally waits for
            // the first data, in the receive callback.
            KbzOnAsockBackendConnected(session);
        } else if (session->IsAgent() && session->peerConfirmed &&
                   !session->HasCap(KBZ_CAP_CHANNEL_RESYNC)) {
            KbzOnAsockBackendConnected(session);  // a client without resync may wait for this end
        }
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: KbzAddAsockBackend: %s \n", "Success");
    // Comes last, when data that arrives at once finds everything in place. In a session that
    // hasn't started it posts nothing and leaves that to KbzStartSocketRecvs.
    PostFirstRecv(backend.Get());
    KbzPostWork(session->instance.Get(), session);
    return KBZ_SUCCESS;
}

void KbzStartSocketRecvs(KbzSession* session) {
    std::vector<KbzRef<KbzAsockBackend>> backends;
    {
        KbzSessionLockScope lock(session->lock.get());
        for (const auto& backend : session->sockets.backends) {
            // The list is copied because PostFirstRecv needs the socket's lock first and the
            // session's inside it. A backend removed in between is still alive through its
            // reference, and is turned away by its `removed` flag.
            backends.emplace_back(backend.Get(), KbzRefTag::AsockBeSnapshot);
        }
    }
    for (const auto& backend : backends) {
        RecLockScope lock(backend->socket.lock);
        PostFirstRecv(backend.Get());
    }
}

void KbzRemoveAllAsockBackends(KbzSession* session, bool isSocketError, int* removed) {
    // Asked first, while there is still an active socket to ask and no lock is held.
    const bool isRejected = isSocketError && IsPeerRejected(session);
    std::vector<KbzRef<KbzAsockBackend>> backends;
    {
        KbzSessionLockScope lock(session->lock.get());
        KbzStopSocketTimers(session);
        if (isRejected) {
            KbzSetSessionCloseReason(session, KbzSessionClosePeerRejected);
        }
        KbzSessionSockets& sockets = session->sockets;
        // The swap empties the list in one step under the lock, so if two threads get here, one
        // has all the backends and the other none. Each backend is thus shut down by one of them
        // only.
        backends.swap(sockets.backends);
        for (const auto& backend : backends) {
            // Callbacks and timers that are already under way test this flag and leave the session
            // alone.
            backend->removed = true;
        }
        sockets.activeIndex = -1;
        // Lets the first new socket that brings data become the active one.
        sockets.waitingForDataAsock = true;
        if (session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS)) {
            KbzDataTransportSwitch_ResetSwitchCount(session);
        }
    }
    // Without the session's lock, as each shutdown takes the socket's lock before it.
    for (const auto& backend : backends) {
        KbzAsockBackendShutdown(backend.Get(), isSocketError);
    }
    *removed = static_cast<int>(backends.size());
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Done, numAsockBeRemoved: %d \n", __func__, *removed);
}

void KbzMultiAsockBackendErrorHandler(int error, KbzAsockBackend* backend) {
    KbzSession* const session = backend->session.Get();
    {
        KbzSessionLockScope lock(session->lock.get());
        // Both sockets of a session can break, each with a timer of its own. The first handler
        // removes both, the second returns here, and the owner hears of one disconnect, not two.
        if (backend->removed) {
            return;
        }
        KbzOnAsockBackendDisconnected(session);
        // A session that is closing keeps the reason it already has.
        if (session->state != KBZ_SESSION_CLOSING) {
            KbzSetSessionCloseReason(session, KbzSessionCloseNetworkDisconnect);
        }
    }
    int removed;
    KbzRemoveAllAsockBackends(session, true, &removed);
    bool closed;
    {
        KbzSessionLockScope lock(session->lock.get());
        KbzDisableBandwidthEstimation(session);
        // The peer may end the connection as the last step of an orderly close. That is reported
        // as a close, not as an error.
        closed = KbzIsCloseComplete(session);
        if (closed) {
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: [KBZ Close Seq] Close sequence complete. Do not fire user error callback "
                    "in KbzMultiAsockBackendErrorHandler.\n");
            KbzQueueSessionOnClose(session);
        }
    }
    // No lock is held, so the owner may call back into the library. A count of 0 means that
    // another thread took the sockets away first. The exchange clears the pointer before the call,
    // so this backend can't report twice.
    if (removed > 0 && !closed && backend->socket.onError != nullptr) {
        std::exchange(backend->socket.onError, nullptr)(error, session->sessionId,
                                                        backend->socket.onErrorData);
    }
}

// The orderly way out: the sockets keep their flush timeout, and the owner gets no error callback.
// Call it without locks, as the removal takes them itself.
void KbzMultiAsockBackendClose(KbzSession* session) {
    int removed;
    KbzRemoveAllAsockBackends(session, false, &removed);
    KbzSessionLockScope lock(session->lock.get());
    KbzDisableBandwidthEstimation(session);
    KbzDataTransportSwitch_Destroy(session);
}

// ---- Sending and asking ----------------------------------------------------------------------

int32_t KbzMultiAsockBackendSend(const void* buffer, uint32_t length, KbzSendContext* context,
                                 KbzSession* session) {
    KbzRef<KbzAsockBackend> backend;
    {
        KbzSessionLockScope lock(session->lock.get());
        // The socket was chosen when the context was made, perhaps by KbzChooseSocket, and may be
        // gone by now. It is looked up by its id, and no other one is used in its place.
        backend = {KbzGetAsockBackendFromAsockID(session, context->socketId),
                   KbzRefTag::AsockBeGeneric};
        if (backend) {
            backend->lastSendTs = KbzNowUs();
        }
    }
    // Stands for both ways of having no socket: the backend has left the list, or its shutdown has
    // already cleared the pointer.
    AsyncSocketError error = ASOCKERR_NOTCONNECTED;
    if (backend) {
        RecLockScope lock(backend->socket.lock);
        if (backend->socket.asock != nullptr) {
            // Success here means that the socket has accepted the data; the completion callback
            // then finishes the context.
            error = AsyncSocket_Send(backend->socket.asock, buffer, static_cast<int>(length),
                                     KbzMultiAsockBackendSendCompleteCb, context);
        }
    }
    if (error == ASOCKERR_SUCCESS) {
        return KBZ_SUCCESS;
    }
    // The socket went between the choice and the send. With resync the messages wait for their
    // acknowledgement and come again; without it they are lost with the connection.
    KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) %s: Could not send data, asock: %d (%p)\n", __func__,
            context->socketId, backend ? static_cast<void*>(backend->socket.asock) : nullptr);
    return KBZ_FAILURE;
}

int32_t KbzMultiAsockBackendGetNwStats(KbzSession* session, KbzNetworkStats* stats) {
    *stats = {};
    KbzRef<KbzAsockBackend> backend;
    {
        KbzSessionLockScope lock(session->lock.get());
        backend = {KbzGetAsockBackend(session), KbzRefTag::AsockBeGeneric};
        if (!backend) {
            return KBZ_NOT_FOUND;
        }
        // For other connections the session's own measurements are used. They give only the rate
        // and the round trip, so the remaining fields stay 0 as set above.
        if (!backend->socket.isEndToEndConnection) {
            stats->bandwidthBytesPerSecond = KbzBandwidthDetection_GetRate(session, 0);
            stats->rttSeconds = KbzBandwidthDetection_GetMinRtt(session);
            return KBZ_SUCCESS;
        }
    }
    AsyncSocketNetworkStats measured{};
    // The session's lock is free again by now, which keeps the order of the locks. The reference
    // holds the backend meanwhile.
    RecLockScope lock(backend->socket.lock);
    const AsyncSocketError error = AsyncSocket_GetNetworkStats(backend->socket.asock, &measured);
    if (error != ASOCKERR_SUCCESS) {
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) Failed to get network stats from AsyncSocket, AsockErr : %d \n",
                error);
        return KBZ_FAILURE;
    }
    // The socket reports milliseconds, and the result is in seconds: 25 becomes 0.025.
    stats->rttSeconds = measured.smoothedRttMs * 0.001;
    stats->rttVarianceSeconds = measured.rttVarianceMs * 0.001;
    stats->queuedBytes = measured.queuedBytes;
    stats->inFlightBytes = measured.inFlightBytes;
    stats->packetLossPercent = measured.packetLossPercent;
    // The bandwidth-delay product divided by the round trip gives the rate: 50,000 bytes at 0.025
    // s are 2,000,000 bytes per second. Without a round trip yet the rate is 0, not a division by
    // zero.
    stats->bandwidthBytesPerSecond =
        stats->rttSeconds > 0 ? measured.bandwidthDelayBytes / stats->rttSeconds : 0;
    return KBZ_SUCCESS;
}

std::optional<KbzNetworkStats> KbzGetSendStats(KbzSession* session) {
    KbzNetworkStats stats{};
    if (!session->IsMultiProtocol()) {
        KbzSessionLockScope lock(session->lock.get());
        const auto get = session->transport.getNetworkStats;
        if (get == nullptr || session->transport.send == nullptr) {
            return {};
        }
        // The transport's callback must run without the session's lock. The begin and end calls
        // mark the time in which the lock is free but the transport is in use, so both have to
        // stay inside the locked stretches.
        KbzBeginTransportCall(session);
        MXUser_ReleaseExclLock(session->lock.get());
        const int32_t status = get(&stats, session->transport.clientData);
        MXUser_AcquireExclLock(session->lock.get());
        KbzEndTransportCall(session);
        return status == 0 ? std::optional(stats) : std::nullopt;
    }
    {
        KbzSessionLockScope lock(session->lock.get());
        const KbzAsockBackend* const backend = KbzGetAsockBackend(session);
        // Estimates of the session's own detection aren't returned from here; the caller gets an
        // empty result instead.
        if (backend == nullptr || !backend->socket.isEndToEndConnection) {
            return {};
        }
    }
    return KbzMultiAsockBackendGetNwStats(session, &stats) == KBZ_SUCCESS ? std::optional(stats)
                                                                          : std::nullopt;
}

int32_t KbzMultiAsockBackendGetAuxiliaryFlowInfo(KbzSession* session, KbzAuxFlowInfo* info) {
    KbzSocket socket;
    {
        KbzSessionLockScope lock(session->lock.get());
        const KbzAsockBackend* const backend = KbzGetAsockBackend(session);
        if (backend == nullptr || backend->socket.getAuxFlowInfo == nullptr) {
            return KBZ_FAILURE;
        }
        // Copied so that the provider's callback can run after the lock is released, even if the
        // backend goes away meanwhile.
        socket = backend->socket;
    }
    KbzAuxFlowProviderInfo given{};
    if (!socket.getAuxFlowInfo(&given, sizeof given, socket.getAuxFlowInfoData)) {
        return KBZ_NOT_FOUND;
    }
    // strnlen stops at the end of the array, so a provider that fills it without a terminator does
    // no harm.
    const size_t destinationLength = strnlen(given.destination, sizeof given.destination);
    const size_t algorithmLength = strnlen(given.hmacAlgorithm, sizeof given.hmacAlgorithm);
    // The length comes from the provider, and is tested before it is used to read from its array.
    // The two limits below likewise come before the copying; a destination of exactly 256 bytes
    // still passes.
    if (given.hmacKeyLength > sizeof given.hmacKey) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) HMAC key too big (%u) for AuxiliaryFlowInfo\n",
                given.hmacKeyLength);
        return KBZ_FAILURE;
    }
    if (destinationLength > 256) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) dest string too big (%zu) for AuxiliaryFlowInfo\n",
                destinationLength);
        return KBZ_FAILURE;
    }
    if (algorithmLength > 32) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) HMAC algo string too big (%zu) for AuxiliaryFlowInfo\n",
                algorithmLength);
        return KBZ_FAILURE;
    }
    *info = {.word = given.word, .halfWord = given.halfWord, .hmacKeyLength = given.hmacKeyLength};
    // The lengths leave out the terminator. The assignment above has cleared the arrays, so zeros
    // follow a shorter string.
    memcpy(info->destination, given.destination, destinationLength);
    memcpy(info->hmacKey, given.hmacKey, given.hmacKeyLength);
    memcpy(info->hmacAlgorithm, given.hmacAlgorithm, algorithmLength);
    return KBZ_SUCCESS;
}
