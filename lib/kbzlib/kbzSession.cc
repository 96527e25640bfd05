// Sessions: their life from the open call to the last callback, and what their transports bring.
#include "lib/kbzlib/kbzSession.h"

#include <algorithm>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/kbzTrace.h"
#include "lib/kbzlib/kbzTransportSwitch.h"

namespace {

// StartClose arms CloseTimeoutCb with this delay, so a close sequence that the peer doesn't finish
// still ends the session.
constexpr uint64_t kCloseTimeoutUs = 10'000'000;  // for an orderly close, whose peer may be gone
constexpr uint64_t kLingerUs = 2'000'000;         // for a peer that misses only the last message
// An acknowledgement carries its byte count less one in a uint16_t, so 65536 travels as 65535. A
// larger limit would no longer fit.
constexpr uint32_t kMaxAckedBytes = 65536;        // in one acknowledgement
// Compared with the length of the control channel's queue before each newly received block is
// parsed. Beyond it the session fails, which bounds the memory that a peer can make this end hold.
constexpr size_t kMaxWaitingAnswers = 65536;      // to a peer that doesn't read them

constexpr char kPrefix[] = "kbz";

// Each lookup passes the field's initial value as its default, so the defaults are kept in one
// place, in KbzSessionConfig. Keys are joined to the prefix, as in "kbz.KBZCloseSeq".
KbzSessionConfig ReadConfig() {
    const auto getBool = [](bool defaultValue, const char* key) {
        return ConfigDB_GetBool(defaultValue, "%s.%s", kPrefix, key);
    };
    const auto getInt = [](int32_t defaultValue, const char* key) {
        return ConfigDB_GetInt32(defaultValue, "%s.%s", kPrefix, key);
    };
    KbzSessionConfig config;
    config.closeSeq = getBool(config.closeSeq, "KBZCloseSeq");
    config.reconnectToken = getBool(config.reconnectToken, "KBZReconnectTokenEnable");
    config.pluginReconnectTokenDisable =
        getBool(config.pluginReconnectTokenDisable, "PluginReconnectTokenDisable");
    config.heartbeats = getBool(config.heartbeats, "KBZHeartbeats");
    config.receiveWindow = getBool(config.receiveWindow, "receiveWindow");
    config.channelResync = getBool(config.channelResync, "channelResync");
    config.numDataTransports = getInt(config.numDataTransports, "numDataTransports");
    // The value is clamped while it is still signed. A configured -1 becomes 64 here, whereas a
    // cast made first would turn it into about four billion and clamp it to the upper end.
    config.channelRecvBufInitialSize = static_cast<uint32_t>(std::clamp(
        getInt(static_cast<int32_t>(config.channelRecvBufInitialSize), "ChannelRecvBufInitialSize"),
        64, 1 << 24));
    config.debugTraceFlags = static_cast<uint32_t>(getInt(0, "debugTraceFlags"));
    config.debugTraceDumpLen = static_cast<uint32_t>(std::clamp(
        getInt(static_cast<int32_t>(config.debugTraceDumpLen), "debugTraceDumpLen"), 0, 65536));
    config.debugTraceFolder = ConfigDB_GetString(nullptr, "%s.%s", kPrefix, "debugTraceFolder");
    config.disableBandwidthDetection =
        getBool(config.disableBandwidthDetection, "disableBandwidthDetection");
    return config;
}

// Works out what this end offers. HasCap doesn't look at this value but at the negotiated `caps`.
// With the default settings and a transport whose one flag is multi-protocol, the bits for the
// close sequence (25), the disabled plug-in token (27) and heartbeats (28) are set, which gives
// 0x1A000000.
uint32_t LocalCaps(const KbzSessionConfig& config, uint32_t transportFlags) {
    const bool multiProtocol = (transportFlags & KBZ_TRANSPORT_BE_MULTI_PROTOCOL) != 0;
    const bool resync =
        config.channelResync || (transportFlags & KBZ_TRANSPORT_BE_CHANNEL_RESYNC) != 0;
    // Both conditions are needed: the transport must be able to do it, and the settings must allow
    // more than one data transport. With numDataTransports at 1 the capability isn't offered,
    // whatever the transport's flags say.
    const bool concurrent =
        (transportFlags & KBZ_TRANSPORT_BE_CONCURRENT) != 0 && config.numDataTransports > 1;
    uint32_t caps = 0;
    const auto add = [&](bool wanted, KbzCaps cap) { caps |= wanted ? cap : 0u; };
    add(config.closeSeq, KBZ_CAP_CLOSE_SEQ);
    add(config.reconnectToken, KBZ_CAP_RECONNECT_TOKEN);
    add(config.pluginReconnectTokenDisable, KBZ_CAP_PLUGIN_RECONNECT_TOKEN_DISABLED);
    add(config.heartbeats && multiProtocol, KBZ_CAP_HEARTBEATS);
    add(config.receiveWindow, KBZ_CAP_RECEIVE_WINDOW);
    add(resync, KBZ_CAP_CHANNEL_RESYNC);
    add(concurrent, KBZ_CAP_CONCURRENT_TRANSPORTS);
    return caps;
}

// Logs before it assigns, since the log line needs the old state as well as the new one. The
// caller holds the session lock.
void SetState(KbzSession* session, KbzSessionState state) {
    KbzDebugLogStateTransition(session->instance->name.c_str(), session, session->state, state);
    session->state = state;
}

bool IsSession(const KbzSession* session) {
    return session != nullptr && session->magic == KBZ_TAG_SESSION;
}

// Without locks.
void CloseTransport(KbzSession* session) {
    if (session->IsMultiProtocol()) {
        KbzMultiAsockBackendClose(session);
        return;
    }
    void (*close)(void*) = nullptr;
    {
        // A failed session comes through here twice, once for its error event and once for its
        // close event. Taking `close` out under the lock means that the second pass finds null and
        // doesn't call it again.
        KbzSessionLockScope lock(session->lock.get());
        close = std::exchange(session->transport.close, nullptr);
        // With these cleared, KbzPostTransportRecv finds no function and starts no new call. This
        // has to come before the wait below, or new calls could keep the count from reaching zero.
        session->transport.send = nullptr;
        session->transport.recv = nullptr;
        KbzDisableBandwidthEstimation(session);
        // Calls that are already under way run without the lock and still use the transport's
        // clientData, so `close` has to wait for them. Waiting gives up the lock, which lets
        // KbzEndTransportCall count down. The loop checks again after each wake-up.
        while (session->transportCalls > 0) {
            MXUser_WaitCondVarExclLock(session->lock.get(), session->transportIdle.get());
        }
    }
    // Called after the lock is released, as the transport belongs to the program and may call back
    // into the library.
    if (close != nullptr) {
        close(session->transport.clientData);
    }
}

// Runs as the session's last event. The transport is closed before the program's callback, so the
// callback can count on no further transport calls. The session leaves the instance's list after
// that, and the reference that KBZLIB_OpenSession took for the program goes last. The event's own
// reference keeps the session alive throughout.
void RunOnClose(KbzEvent& event) {
    auto* const session = static_cast<KbzSession*>(event.object1.Get());
    KbzInstance* const instance = session->instance.Get();
    CloseTransport(session);
    if (session->events.onClose != nullptr) {
        session->events.onClose(session, static_cast<uint32_t>(event.status), session->clientData);
    }
    {
        KbzSessionLockScope lock(session->lock.get());
        KbzTraceCloseFiles(session);
    }
    // Declared ahead of the lock and filled by a move, so that the list's reference is dropped
    // when the function returns and not while the instance lock is held.
    std::vector<KbzRef<KbzSession>> removed;
    ExclLockScope lock(instance->lock.get());
    const auto it = std::ranges::find(instance->sessions, session, &KbzRef<KbzSession>::Get);
    if (it != instance->sessions.end()) {
        removed.push_back(std::move(*it));
        instance->sessions.erase(it);
    }
    lock.Release();
    // The program's reference is tied to the session's place in the list: both were added under
    // one hold of the instance lock. Releasing it just when the entry was found keeps it from
    // being released twice.
    if (!removed.empty()) {
        KbzRelease(session, KbzRefTag::Creation);
    }
}

// Serves both the long wait for the whole sequence and the short linger after a broken connection.
// It may still run when KbzStopTimer has been called, which does no harm, because KbzEndSession
// returns at once for a session that has already ended.
void CloseTimeoutCb(KbzObject* object) {
    auto* const session = static_cast<KbzSession*>(object);
    KbzSessionLockScope lock(session->lock.get());
    KbzEndSession(session, session->closeReason);
}

// Begins an orderly close, whether the program or the peer asked for it. CLOSE_SESSION isn't sent
// here: localCloseWanted makes KbzContinueSessionClose send it once the waiting messages are out.
// Needs the session lock.
void StartClose(KbzSession* session, uint32_t reason) {
    SetState(session, KBZ_SESSION_CLOSING);
    KbzSetSessionCloseReason(session, reason);
    session->localCloseWanted = true;
    // Without the timer nothing would limit the wait for the peer, so a failure to start it ends
    // the session at once.
    if (!KbzStartTimer(session->instance.Get(), CloseTimeoutCb, session, KbzRefTag::Destroy,
                       KbzTimerKind::OneShot, kCloseTimeoutUs)) {
        KbzEndSession(session, reason);
        return;
    }
    KbzPostWork(session->instance.Get(), session);
}

}  // namespace

KbzSession::KbzSession() : KbzObject(KBZ_TAG_SESSION) {}
// Destroying the unique_ptr members needs the complete types, which kbzSession.h only
// forward-declares. That is why the destructor is defined here and not in the class.
KbzSession::~KbzSession() = default;

void KbzBeginTransportCall(KbzSession* session) { session->transportCalls++; }
// Wakes CloseTransport, which may be waiting for the last call to return before it closes the
// transport.
void KbzEndTransportCall(KbzSession* session) {
    if (--session->transportCalls == 0) {
        MXUser_BroadcastCondVar(session->transportIdle.get());
    }
}

// ---- The program's calls ---------------------------------------------------------------------

int32_t KBZLIB_OpenSession(KbzInstance* instance, const KbzTransport& transport, int32_t sessionId,
                           const KbzSessionEvents& events, void* clientData, KbzSession** session) {
    // The output pointer is checked on its own and then cleared, so that each later failure leaves
    // the caller with null and not with an old value.
    if (session == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *session = nullptr;
    // A multi-protocol session works through socket backends and can do without `send` and `recv`.
    // A program's own transport must bring both.
    const bool multiProtocol = (transport.flags & KBZ_TRANSPORT_BE_MULTI_PROTOCOL) != 0;
    if (instance == nullptr || instance->magic != KBZ_TAG_INSTANCE || sessionId <= 0 ||
        (!multiProtocol && (transport.send == nullptr || transport.recv == nullptr))) {
        return KBZ_INVALID_ARGUMENT;
    }

    // This first reference belongs to the function and is dropped on return. What outlives the
    // call are the list's reference and the one added for the program further down, so an early
    // return frees the session.
    auto created = KbzRef<KbzSession>::Adopt(new KbzSession, KbzRefTag::Creation);
    created->instance = {instance, KbzRefTag::ChildSession};
    created->sessionId = sessionId;
    created->events = events;
    created->clientData = clientData;
    created->transport = transport;
    created->config = ReadConfig();
    created->detection.config = std::make_unique<KbzBwdConfig>(KbzBandwidthReadConfig());
    KbzDebugReadLogLevel();
    created->localCaps = LocalCaps(created->config, transport.flags);
    // Ids 0 and 1 belong to the control and probe channels. The two ends start from different
    // numbers above these, the agent from 3 and the other side from 2, so their first channels
    // don't collide.
    created->nextChannelId = created->IsAgent() ? 3 : 2;
    created->send.maxInFlight = transport.maxInFlight;
    created->sockets.waitingForDataAsock = multiProtocol;
    if (!multiProtocol) {
        created->recvState = std::make_unique<KbzRecvState>(0);
    }
    KbzTraceOpenFiles(created.Get());
    {
        // The control channel is put straight into the open state, since the messages that open
        // other channels travel on it.
        KbzSessionLockScope lock(created->lock.get());
        KbzCreateChannel(created.Get(), nullptr, KBZ_CTRL_CHANNEL_ID, "", {}, nullptr)->state =
            KBZ_CHANNEL_OPEN;
    }

    ExclLockScope lock(instance->lock.get());
    // Tested under the same hold of the lock that adds the session to the list, so the instance
    // can't begin to end between the two steps.
    if (instance->ending) {
        // The session lock comes before the instance lock in the locking order, so this one must
        // be given up first. The control channel holds a reference to the session, and the
        // session's map holds the channel. Emptying the map breaks that circle, without which
        // neither would be freed.
        lock.Release();
        KbzSessionLockScope sessionLock(created->lock.get());
        const auto channels = std::exchange(created->channels, {});
        return KBZ_INVALID_STATE;
    }
    instance->sessions.emplace_back(created.Get(), KbzRefTag::ChildSession);
    *session = created.Get();
    KbzAddRef(created.Get(), KbzRefTag::Creation);  // the program's, until the last callback
    return KBZ_SUCCESS;
}

// Works once per session: a second call finds a state other than INIT and gets KBZ_INVALID_STATE.
// The state has to change before any receive is posted, because KbzPostTransportRecv refuses a
// session in INIT.
int32_t KBZLIB_StartSession(KbzSession* session) {
    if (!IsSession(session)) {
        return KBZ_INVALID_ARGUMENT;
    }
    {
        KbzSessionLockScope lock(session->lock.get());
        if (session->state != KBZ_SESSION_INIT) {
            return KBZ_INVALID_STATE;
        }
        SetState(session, KBZ_SESSION_STARTED);
        // One side opens the exchange with INIT. The agent sends nothing yet and waits for it.
        if (!session->IsAgent()) {
            KbzCtrlSendInit(session);
        }
    }
    KbzStartSocketRecvs(session);
    KbzPostWork(session->instance.Get(), session);
    return KBZ_SUCCESS;
}

// Closes in sequence or at once. The result tells that the close was accepted, not that it is
// done; the end comes with the onClose callback.
int32_t KBZLIB_CloseSession(KbzSession* session, const KbzCloseParams& params) {
    if (!IsSession(session)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSessionLockScope lock(session->lock.get());
    if (session->onCloseQueued) {
        return KBZ_INVALID_STATE;
    }
    const uint32_t reason =
        params.reason != KbzSessionCloseInvalid ? params.reason : KbzSessionCloseNormal;
    // A sequence needs an established session and a peer that agreed to it. In any other state,
    // such as STARTED or ERROR, the same request ends the session at once. While a sequence is
    // running, a second request for one changes nothing, but a request of another kind cuts it
    // short.
    if (params.config == KBZ_CLOSE_IN_SEQUENCE && session->state == KBZ_SESSION_ESTABLISHED &&
        session->HasCap(KBZ_CAP_CLOSE_SEQ)) {
        StartClose(session, reason);
    } else if (params.config != KBZ_CLOSE_IN_SEQUENCE || session->state != KBZ_SESSION_CLOSING) {
        KbzEndSession(session, reason);
    }
    return KBZ_SUCCESS;
}

// ---- Ends ------------------------------------------------------------------------------------

bool KbzIsSessionUsable(const KbzSession* session) {
    switch (session->state) {
        case KBZ_SESSION_INIT:
        case KBZ_SESSION_STARTED:
        case KBZ_SESSION_ESTABLISHED:
            return true;
        // During a close sequence messages must still pass both ways: what is queued here, the
        // acknowledgements, and the peer's own CLOSE_SESSION. Without the capability there is no
        // sequence to finish.
        case KBZ_SESSION_CLOSING:
            return session->HasCap(KBZ_CAP_CLOSE_SEQ);
        default:
            return false;
    }
}

// True means that this call moved the session to ERROR and queued the error event. A session that
// was closing is ended with the reason it already had, and gets no onError.
bool KbzSetSessionError(KbzSession* session, int32_t status) {
    if (session->state == KBZ_SESSION_ERROR || session->state == KBZ_SESSION_CLOSED) {
        return false;
    }
    if (session->state == KBZ_SESSION_CLOSING) {
        KbzEndSession(session, session->closeReason);  // nothing more will come of its sequence
        return false;
    }
    SetState(session, KBZ_SESSION_ERROR);
    if (gKbzDebugLogLevel > 0) {
        KbzDebugDumpSession(session->instance->name.c_str(), 0, session);
    }
    // The caller holds the session lock, and the program's callbacks must run without it, so both
    // the closing of the transport and the callback are left to an event.
    KbzQueueEvent(session->instance.Get(), 0,
                  {.kind = KbzEvSessionOnError,
                   .run =
                       [](KbzEvent& event) {
                           auto* const failed = static_cast<KbzSession*>(event.object1.Get());
                           CloseTransport(failed);
                           // A program with an onError callback is expected to close the session
                           // itself, through KBZLIB_CloseSession, so the session stays in ERROR
                           // until then. Without the callback nobody would, and the session is
                           // ended here.
                           if (failed->events.onError != nullptr) {
                               failed->events.onError(failed, event.status, failed->clientData);
                               return;
                           }
                           KbzSessionLockScope lock(failed->lock.get());
                           KbzEndSession(failed, KbzSessionCloseNetworkDisconnect);
                       },
                   .object1 = {session, KbzRefTag::Event},
                   .status = status});
    return true;
}

void KbzSetSessionCloseReason(KbzSession* session, uint32_t reason) {
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Setting closeReason: %s \n", __func__,
            KbzSessionCloseReasonName(reason));
    session->closeReason = reason;
}

// Every way to the end of a session leads here, and onCloseQueued lets the body run once. It is
// set before anything else, so that calls made from the steps below can't start a second end.
// Needs the session lock.
void KbzEndSession(KbzSession* session, uint32_t reason) {
    if (session->onCloseQueued) {
        return;
    }
    session->onCloseQueued = true;
    SetState(session, KBZ_SESSION_CLOSED);
    session->closeReason = reason;
    KbzStopTimer(CloseTimeoutCb, session);
    KbzStopSending(session);
    KbzDropOpenRequests(session, {});
    // Queues the last callbacks and leaves the channels in the map. Each leaves the session after
    // its callback has run, so the loop's iterator stays valid.
    for (const auto& [_, channel] : session->channels) {
        KbzQueueChannelOnClose(channel.Get(), KbzChannelCloseTrigger::SessionClose);
    }
    // The session's own channels have no last callback that would take them out.
    for (const uint32_t own : {KBZ_CTRL_CHANNEL_ID, KBZ_PROBE_CHANNEL_ID}) {
        // Removal changes the map, which is why this is done after the loop over it. Purging with
        // `all` set also completes messages that were sent in part, as nothing will carry the
        // rest.
        if (KbzChannel* const channel = KbzFindChannelById(session, own)) {
            KbzPurgeSendQueue(channel, KBZ_CLOSED, true);
            KbzRemoveChannel(channel);
        }
    }

    KbzInstance* const instance = session->instance.Get();
    ExclLockScope lock(instance->lock.get());
    for (const auto& listener : instance->listeners) {
        // Just the listeners that were recorded as knowing of the session hear that it is gone.
        // They are matched by serial, which isn't reused, so a newer listener can't be taken for
        // an older one.
        if (session->connectedListeners.contains(listener->serial) &&
            listener->events.onDisconnect != nullptr) {
            KbzQueueEvent(instance, listener->plugin,
                          {.kind = KbzEvListenerOnDisconnect,
                           .run =
                               [](KbzEvent& event) {
                                   auto* const to = static_cast<KbzListener*>(event.object1.Get());
                                   to->events.onDisconnect(to, event.status, to->clientData);
                               },
                           .object1 = {listener.Get(), KbzRefTag::Event},
                           .status = session->sessionId});
        }
    }
    // Queued after the channels' and listeners' events. The event's reference keeps the session
    // alive until RunOnClose has finished with it.
    KbzQueueEvent(instance, 0,
                  {.kind = KbzEvSessionOnClose,
                   .run = RunOnClose,
                   .object1 = {session, KbzRefTag::Event},
                   .status = static_cast<int32_t>(reason)});
}

void KbzQueueSessionOnClose(KbzSession* session) {
    if (!session->onCloseQueued) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: [KBZ Close Seq] Close sequence complete. Queue on session close event, "
                "session: %p, sessionId: %d\n",
                static_cast<void*>(session), session->sessionId);
        KbzEndSession(session, session->closeReason);
    }
}

// The two ends may close in either order. If CLOSE_SESSION has already gone out from here, the
// peer's reason replaces the local one. If the session was still established, the peer's message
// starts the local close with the peer's reason. If a local close is wanted but not yet sent, the
// flag alone is noted and the local reason stays.
void KbzSessionOnPeerClose(KbzSession* session, uint32_t reason) {
    session->peerCloseReceived = true;
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: [KBZ Close Seq] Peer close complete. session: %p, sessionId: %d\n",
            static_cast<void*>(session), session->sessionId);
    if (session->localCloseSent) {
        session->closeReason = reason;
    } else if (session->state == KBZ_SESSION_ESTABLISHED) {
        StartClose(session, reason);
    }
}

bool KbzIsCloseComplete(KbzSession* session) {
    if (!session->localCloseSent || !session->peerCloseReceived) {
        return false;
    }
    const KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    // With both close messages exchanged, the one thing left to wait for is the peer's
    // acknowledgement on the control channel. If nothing there is queued or unacknowledged, the
    // sequence is complete.
    if (ctrl == nullptr || (ctrl->queue.empty() && ctrl->unacked.empty())) {
        return true;
    }
    // KbzStartTimer doesn't start a second timer for the same function and object, so the long one
    // must go first. Otherwise the session would wait out the rest of that delay and not the short
    // linger.
    KbzStopTimer(CloseTimeoutCb, session);
    // Negated on purpose: a timer that started means the close isn't complete yet. One that
    // couldn't start counts as complete, since nothing would end the wait later.
    return !KbzStartTimer(session->instance.Get(), CloseTimeoutCb, session, KbzRefTag::Destroy,
                          KbzTimerKind::OneShot, kLingerUs);
}

void KbzContinueSessionClose(KbzSession* session) {
    // This test also protects the use of `ctrl` below: KbzEndSession, which takes the control
    // channel out, sets onCloseQueued first.
    if (!session->localCloseWanted || session->onCloseQueued) {
        return;
    }
    KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    // Second stage, after CLOSE_SESSION was queued. The session ends when the peer's close has
    // come and the control channel has nothing left to send or to have acknowledged, which
    // includes the local CLOSE_SESSION.
    if (session->localCloseSent) {
        if (session->peerCloseReceived && ctrl->queue.empty() && ctrl->unacked.empty()) {
            KbzQueueSessionOnClose(session);
        }
        return;
    }
    // First stage. A queued message on any channel holds the close back, and so does an
    // unacknowledged one on any channel but the control channel. For example, with one data
    // message sent and not yet acknowledged the function returns, and a later call, after the
    // acknowledgement, gets past the loop.
    for (const auto& [_, channel] : session->channels) {
        if (!channel->queue.empty() || (channel.Get() != ctrl && !channel->unacked.empty())) {
            return;
        }
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: Sent close msg with reason: %d.\n",
            static_cast<int>(session->closeReason));
    KbzQueueCtrlMsg(session, KbzCtrlBuildCloseSession(session->closeReason),
                    KbzMsgKind::CloseSequence);
    // Set as soon as the message is queued, so that the next call goes to the second stage and
    // doesn't queue another.
    session->localCloseSent = true;
    KbzPostWork(session->instance.Get(), session);
}

// ---- Established -----------------------------------------------------------------------------

void KbzQueueListenerConnectEvents(KbzSession* session) {
    if (session->state != KBZ_SESSION_ESTABLISHED) {
        return;
    }
    KbzInstance* const instance = session->instance.Get();
    ExclLockScope lock(instance->lock.get());
    // The order of the tests below matters. A listener is recorded after it has proved active and
    // matching, so one that becomes active later can still be told. It is recorded before
    // onConnect is checked, so a listener without that callback still gets its onDisconnect. An
    // insert that finds the serial already there skips the listener, which makes repeated calls
    // harmless.
    for (const auto& listener : instance->listeners) {
        if (listener->state != KBZ_LISTENER_ACTIVE ||
            !KbzListenerMatchesSession(session, listener.Get()) ||
            !session->connectedListeners.insert(listener->serial).second ||
            listener->events.onConnect == nullptr) {
            continue;
        }
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Queuing listener connect event, instance: %s, listener: %s, "
                "sessionId: %d\n",
                instance->name.c_str(), listener->name.c_str(), session->sessionId);
        KbzQueueEvent(instance, listener->plugin,
                      {.kind = KbzEvListenerOnConnect,
                       .run =
                           [](KbzEvent& event) {
                               auto* const to = static_cast<KbzListener*>(event.object1.Get());
                               auto* const from = static_cast<KbzSession*>(event.object2.Get());
                               to->events.onConnect(to->name.c_str(), to, from, from->caps,
                                                    from->sessionId, to->clientData);
                           },
                       .object1 = {listener.Get(), KbzRefTag::Event},
                       .object2 = {session, KbzRefTag::Event}});
    }
}

void KbzCtrlOnSessionEstablished(KbzSession* session) {
    {
        KbzSessionLockScope lock(session->lock.get());
        // The session may have failed or begun to close before this runs, and then neither its
        // listeners nor the program should hear that it is established.
        if (session->state != KBZ_SESSION_ESTABLISHED) {
            return;
        }
        KbzQueueListenerConnectEvents(session);
        if (!session->IsMultiProtocol()) {
            // A program's own transport has no sockets, so the socket timers and the transport
            // switch of the next branch don't apply to it.
            KbzEnableBandwidthEstimation(session);
        } else if (!session->sockets.backends.empty()) {
            KbzEnableBandwidthEstimation(session);
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: [KBZ Heartbeats] Cap exchange occurred, value of "
                    "negotiatedDoKBZHeartbeats: %d\n",
                    session->HasCap(KBZ_CAP_HEARTBEATS));
            KbzStartSocketTimers(session);
            const bool concurrent = session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS);
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: KbzSession: %p (%d), concurrent transports is%s negotiated.\n",
                    static_cast<void*>(session), session->sessionId, concurrent ? "" : " not");
            if (concurrent) {
                (void)KbzDataTransportSwitch_Start(session);
            }
        } else {
            KBZ_LOG(
                KBZ_LOG_INFO,
                "KBZ: Currently no asockBackends on session: %d (%p), transition to established "
                "and wait for asockBackends to connect.\n",
                session->sessionId, static_cast<void*>(session));
        }
    }
    // Called directly and not through an event queue, after the lock scope above has ended, so the
    // program may call the library from it.
    if (session->events.onEstablished != nullptr) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Dispatching session established event, instance: %s, sessionId: %d\n",
                session->instance->name.c_str(), session->sessionId);
        session->events.onEstablished(session, session->clientData);
    }
    KbzPostWork(session->instance.Get(), session);
}

// ---- Receiving -------------------------------------------------------------------------------

void KbzPostTransportRecv(KbzSession* session) {
    uint8_t* at;
    uint32_t length;
    int32_t (*recv)(void*, uint32_t, void*, void*);
    {
        KbzSessionLockScope lock(session->lock.get());
        // Copied under the lock, because CloseTransport may clear the field as soon as the lock is
        // free.
        recv = session->transport.recv;
        // One receive at a time, since they share one buffer. INIT is tested separately because
        // KbzIsSessionUsable accepts it, and a session that hasn't been started mustn't read yet.
        if (session->IsMultiProtocol() || recv == nullptr || session->recvPosted ||
            session->state == KBZ_SESSION_INIT || !KbzIsSessionUsable(session)) {
            return;
        }
        session->recvPosted = true;
        KbzBeginTransportCall(session);
        // New bytes go behind the unfinished rest of the last receive. With 10 bytes left over,
        // the transport writes from offset 10 and may bring kSize - 10 bytes.
        at = session->recvState->buffer.get() + session->recvState->leftover;
        length = KbzRecvState::kSize - session->recvState->leftover;
    }
    KbzAddRef(session, KbzRefTag::AsyncRead);  // until its completion
    const int32_t status = recv(at, length, session, session->transport.clientData);
    KbzSessionLockScope lock(session->lock.get());
    KbzEndTransportCall(session);
    // A failed call brings no completion that would take over the reference, so it is released
    // here. The lock goes first, as it is part of the session, which this release may free.
    if (status != 0) {
        KbzSetSessionError(session, KBZ_TRANSPORT_ERROR);
        lock.Release();
        KbzRelease(session, KbzRefTag::AsyncRead);
    }
}

// Completes the receive that KbzPostTransportRecv posted, with the session as its context. The
// reference taken there is adopted and, being declared before the lock, is dropped after the lock
// is released.
int32_t KBZLIB_SessionTransportRecvComplete(void* context, int32_t status, void* /*buffer*/,
                                            uint32_t length) {
    auto* const session = static_cast<KbzSession*>(context);
    if (!IsSession(session)) {
        return KBZ_INVALID_ARGUMENT;
    }
    const auto ref = KbzRef<KbzSession>::Adopt(session, KbzRefTag::AsyncRead);
    KbzSessionLockScope lock(session->lock.get());
    session->recvPosted = false;
    // A length beyond what was offered would mean that the buffer's count can't be relied on, so
    // it fails the session before anything is parsed.
    if (status != 0 || length > KbzRecvState::kSize - session->recvState->leftover) {
        KbzSetSessionError(session, status != 0 ? KBZ_CLOSED : KBZ_TRANSPORT_ERROR);
    } else if (KbzIsSessionUsable(session)) {
        KbzTransportReceiveAndAck(session, session->recvState.get(), length);
    }
    KbzPostWork(session->instance.Get(), session);
    return KBZ_SUCCESS;
}

void KbzTransportReceiveAndAck(KbzSession* session, KbzRecvState* state, uint32_t received) {
    const KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    if (ctrl != nullptr && ctrl->queue.size() > kMaxWaitingAnswers) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) The peer asks without reading the answers. instance: %s, session: "
                "%p, sessionId: %d\n",
                session->instance->name.c_str(), static_cast<void*>(session), session->sessionId);
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    uint8_t* const buffer = state->buffer.get();
    // With 100 bytes left over and 1400 received, 1500 are parsed. If the parser leaves 200, they
    // are moved from offset 1300 to the front and the next receive continues at 200.
    const uint32_t length = state->leftover + received;
    KbzTraceSendRecv(session, "tp recv", "session", buffer + state->leftover, received);
    uint64_t usefulBytes;
    uint32_t leftover;
    const int32_t status =
        KbzRecvParseMessage(session, state, buffer, length, &usefulBytes, &leftover);
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) %s: Got error while parsing received data. instance: %s, session: %p, "
            "sessionId: %d\n",
            __func__, session->instance->name.c_str(), static_cast<void*>(session),
            session->sessionId);
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    if (leftover > 0) {
        // The ranges can overlap: when 900 of 1500 bytes are left, they move from offset 600 to 0.
        // memcpy wouldn't allow that.
        memmove(buffer, buffer + length - leftover, leftover);
    }
    state->leftover = leftover;
    if (KbzShouldSendKbzAck(session, state->socketId)) {
        KbzQueueKbzAck(session, static_cast<int64_t>(usefulBytes));
    }
}

// Socket id 0 stands for a program's own transport, where the setting decides. For real sockets
// the decision is made per socket.
bool KbzShouldSendKbzAck(KbzSession* session, int socketId) {
    return socketId == 0 ? !session->config.disableBandwidthDetection
                         : KbzSocketNeedsEstimation(session, socketId);
}

// Wider than KbzShouldSendKbzAck: with concurrent transports negotiated, acknowledgements count on
// any socket, even one for which this end sends none.
bool KbzShouldCountKbzAck(KbzSession* session, int socketId) {
    return KbzShouldSendKbzAck(session, socketId) ||
           (socketId != 0 && session->HasCap(KBZ_CAP_CONCURRENT_TRANSPORTS));
}

// Bytes that arrive before the session is established are added up and go out with the first call
// after that.
void KbzQueueKbzAck(KbzSession* session, int64_t bytes) {
    session->unackedRecvBytes += bytes;
    if (session->state != KBZ_SESSION_ESTABLISHED) {
        return;
    }
    // Splits what is owed into acknowledgements of at most 65536 bytes. For 150000 bytes it queues
    // three, for 65536, 65536 and 18928, which carry 65535, 65535 and 18927. The loop doesn't run
    // for zero, so `part - 1` can't wrap.
    while (session->unackedRecvBytes > 0) {
        const int64_t part = std::min<int64_t>(session->unackedRecvBytes, kMaxAckedBytes);
        KbzQueueCtrlMsg(session,
                        KbzCtrlBuildHeader(KBZ_CTRL_OP_ACK, static_cast<uint16_t>(part - 1)));
        session->unackedRecvBytes -= part;
    }
}
