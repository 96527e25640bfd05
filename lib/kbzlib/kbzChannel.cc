// Channels: opening, accepting, closing, and the program's messages.
#include <algorithm>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/kbzlib/kbzTrace.h"

namespace {

// Takes channels from the open request to the close and carries the program's messages. Opening,
// accepting, sending and closing work under the session lock: they change the state, queue what
// the peer must get and post work. Callbacks go the other way, as events on the instance. A peer's
// request waits in session->openRequests, and whoever takes it off that list settles it, be it an
// answer, the timeout or a withdrawal. Functions here that change session state without a lock
// scope of their own rely on the caller to hold the session lock.
bool IsChannel(const KbzChannel* channel) {
    return channel != nullptr && channel->magic == KBZ_TAG_CHANNEL;
}
bool IsListener(const KbzListener* listener) {
    return listener != nullptr && listener->magic == KBZ_TAG_LISTENER;
}
// No data is fine as a null pointer with length 0; a null pointer with any other length is
// refused.
bool IsOpenData(const void* data, uint32_t length) {
    return length <= KBZ_MAX_OPEN_DATA && (data != nullptr || length == 0);
}
std::span<const uint8_t> Bytes(const void* data, uint32_t length) {
    return {static_cast<const uint8_t*>(data), length};
}

// Read before the session lock is taken, since settings have a lock of their own.
uint32_t ChannelTraceFlags(const KbzSession* session, const std::string& name) {
    // The session's own flags are the main switch: while they are 0 the channel's setting isn't
    // even looked up. For a channel "a" the name read is
    // "kbz.channelProperties.a.debugTraceFlags".
    return session->config.debugTraceFlags == 0 ? 0
                                                : static_cast<uint32_t>(ConfigDB_GetInt32(
                                                      0, "%s.%s.%s.%s", "kbz", "channelProperties",
                                                      name.c_str(), "debugTraceFlags"));
}

// Each use here comes under the session lock and after the messages in question were queued.
void PostWork(KbzSession* session) { KbzPostWork(session->instance.Get(), session); }

}  // namespace

// ---- Requests of the peer --------------------------------------------------------------------

// A program can keep a request that the peer has withdrawn, so their number alone is no limit.
KbzOpenChan::~KbzOpenChan() {
    // The bytes go back with the last reference and not when the request leaves the list. The
    // session is tested because it is set only after construction.
    if (session) {
        session->heldBytes -= heldBytes;
    }
}

namespace {

void KbzOpenChanTimeoutCb(KbzObject* object) {
    auto* const request = static_cast<KbzOpenChan*>(object);
    KbzSession* const session = request->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    // An answer may have won while this callback waited for the lock. The request is then no
    // longer listed, and the peer must not get a second reply. The removal gives up the list's
    // reference, so the lines after it need the request to be held elsewhere, as by the timer's
    // own reference.
    if (session->openRequests.remove_if(
            [&](const auto& other) { return other.Get() == request; })) {
        KbzQueueCtrlMsg(session,
                        KbzCtrlBuildOpenChanAck(request->channelId, KBZ_WIRE_OPEN_TIMED_OUT, {}));
        PostWork(session);
    }
}

// Gives a request to a listener. The program's reference lasts until its answer.
void OfferRequest(KbzOpenChan* request, KbzRef<KbzListener> listener) {
    KbzSession* const session = request->session.Get();
    KbzInstance* const instance = session->instance.Get();
    if (listener->events.onPeerOpen == nullptr) {
        KBZ_LOG(
            KBZ_LOG_WARN,
            "KBZ: Listener found for KBZ_CTRL_OP_OPEN_CHAN request, BUT listener is missing "
            "onPeerOpen event callback, instance: %s, listener: %s, channel: %s, sessionId: %d\n",
            instance->name.c_str(), listener->name.c_str(), request->name.c_str(),
            session->sessionId);
        // The refusal is built before the removal, because the list may hold the last reference
        // and the request may be gone afterwards.
        KbzQueueCtrlMsg(session,
                        KbzCtrlBuildOpenChanAck(request->channelId, KBZ_WIRE_OPEN_REJECTED, {}));
        session->openRequests.remove_if([&](const auto& other) { return other.Get() == request; });
        return;
    }
    KBZ_LOG(
        KBZ_LOG_DEBUG,
        "KBZ: (DEBUG) Queuing listener on peer open event, instance: %s, listener: %s, channel: "
        "%s, sessionId: %d\n",
        instance->name.c_str(), listener->name.c_str(), request->name.c_str(), session->sessionId);
    // Its last callback may be queued since it was found; the request then waits for another one.
    ExclLockScope lock(instance->lock.get());
    if (listener->state != KBZ_LISTENER_ACTIVE) {
        return;
    }
    // Read before the listener is moved into the request, which leaves the local reference empty.
    const uint32_t plugin = listener->plugin;
    // A request with a listener counts as offered, and KbzOfferOpenRequests passes over it from
    // now on.
    request->listener = std::move(listener);
    // This reference belongs to the program from the callback on. KBZLIB_AcceptChannel and
    // KBZLIB_RejectChannel adopt it, so it must exist before the event can run.
    KbzAddRef(request, KbzRefTag::External);
    KbzQueueEvent(instance, plugin,
                  {.kind = KbzEvListenerOnPeerOpen,
                   .run =
                       [](KbzEvent& event) {
                           auto* const from = static_cast<KbzOpenChan*>(event.object1.Get());
                           KbzListener* const to = from->listener.Get();
                           to->events.onPeerOpen(from->name.c_str(), to, from, from->session->caps,
                                                 from->session->sessionId, from->initialData.data(),
                                                 static_cast<uint32_t>(from->initialData.size()),
                                                 to->clientData);
                       },
                   .object1 = {request, KbzRefTag::Event}});
}

}  // namespace

// Stores a request first and then looks for a listener, so that one without a listener simply
// stays on the list until KbzOfferOpenRequests finds it a match. The caller holds the session
// lock, which also keeps the timeout callback out until the request is listed.
void KbzCreateOpenChan(KbzSession* session, uint32_t channelId, uint32_t priorityWord,
                       uint32_t timeoutMs, uint32_t flags, std::string_view name,
                       std::span<const uint8_t> initialData) {
    auto request = KbzRef<KbzOpenChan>::Adopt(new KbzOpenChan, KbzRefTag::Creation);
    request->session = {session, KbzRefTag::ChildOpenChan};
    request->channelId = channelId;
    request->priorityWord = priorityWord;
    request->timeoutMs = timeoutMs;
    request->flags = flags;
    request->name = name;
    request->initialData.assign(initialData.begin(), initialData.end());
    // The same figure is kept in the request, so that the destructor takes off exactly what was
    // added here.
    request->heldBytes = sizeof(KbzOpenChan) + initialData.size();
    session->heldBytes += request->heldBytes;
    // The reference moves into the list further down; this pointer stays usable as long as the
    // list keeps the request.
    KbzOpenChan* const created = request.Get();
    KbzInstance* const instance = session->instance.Get();
    // With 0 there is no timer and the request waits without limit. Otherwise milliseconds become
    // microseconds in 64 bits, since from 4'294'968 ms on the product would no longer fit in 32.
    if (timeoutMs != 0) {
        const bool ok =
            KbzStartTimer(instance, KbzOpenChanTimeoutCb, created, KbzRefTag::OpenChanTimeout,
                          KbzTimerKind::OneShot, static_cast<uint64_t>(timeoutMs) * 1000);
        // A timer that can't be started doesn't end the request: it stays open to an answer but
        // won't time out by itself.
        if (!ok) {
            KBZ_LOG(KBZ_LOG_ERROR,
                    "KBZ: (ERROR) Failed to schedule open channel timeout callback, instance: %s, "
                    "channel: %s, sessionId: %d, status: 0x%x\n",
                    instance->name.c_str(), created->name.c_str(), session->sessionId, KBZ_FAILURE);
        }
    }
    session->openRequests.push_back(std::move(request));
    // The request must be listed by now, because OfferRequest may take it off again. After that
    // call the pointer may be stale and must not be used.
    if (KbzRef<KbzListener> listener = KbzFindListener(session, name)) {
        OfferRequest(created, std::move(listener));
    } else {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Caching channel open, instance: %s, channel: %s, sessionId: %d\n",
                instance->name.c_str(), created->name.c_str(), session->sessionId);
    }
}

// Without an id every request goes, with one only those that carry it. The answer tells whether
// there were any. The program may still hold a dropped request; when it accepts it later, it gets
// KBZ_CLOSED.
bool KbzDropOpenRequests(KbzSession* session, std::optional<uint32_t> channelId) {
    return session->openRequests.remove_if([&](const KbzRef<KbzOpenChan>& request) {
        const bool drop = !channelId.has_value() || request->channelId == *channelId;
        if (drop) {
            KbzStopTimer(KbzOpenChanTimeoutCb, request.Get());
        }
        return drop;
    }) != 0;
}

void KbzOfferOpenRequests(KbzSession* session) {
    std::vector<KbzRef<KbzOpenChan>> waiting;  // an offer may take a request off the list
    for (const auto& request : session->openRequests) {
        if (!request->listener) {
            waiting.emplace_back(request.Get(), KbzRefTag::Snapshot);
        }
    }
    for (const auto& request : waiting) {
        if (KbzRef<KbzListener> listener = KbzFindListener(session, request->name)) {
            OfferRequest(request.Get(), std::move(listener));
        }
    }
}

namespace {

// Ends a request that the program answers. False when it's no longer there.
bool TakeRequest(KbzOpenChan* request) {
    // Stopping the timer alone doesn't decide who answers, as its callback may already be waiting
    // for the lock. The removal decides: it succeeds for one side only.
    KbzStopTimer(KbzOpenChanTimeoutCb, request);
    return request->session->openRequests.remove_if(
               [&](const auto& other) { return other.Get() == request; }) != 0;
}

}  // namespace

// ---- Channels --------------------------------------------------------------------------------

KbzChannel* KbzFindChannelById(KbzSession* session, uint32_t channelId) {
    const auto it = session->channels.find(channelId);
    return it != session->channels.end() ? it->second.Get() : nullptr;
}

// A waiting request has no channel yet but will become one under the same id when it's accepted,
// so its id counts as taken too.
bool KbzIsChannelIdTaken(KbzSession* session, uint32_t channelId) {
    return session->channels.contains(channelId) ||
           std::ranges::any_of(session->openRequests, [&](const KbzRef<KbzOpenChan>& request) {
               return request->channelId == channelId;
           });
}

// The session's map owns the new channel and the caller gets a borrowed pointer. Priority,
// timeout, flags and trace flags are left to the caller, which sets them under the same lock.
KbzChannel* KbzCreateChannel(KbzSession* session, KbzListener* listener, uint32_t channelId,
                             std::string_view name, const KbzChannelEvents& events,
                             void* clientData) {
    auto channel = KbzRef<KbzChannel>::Adopt(new KbzChannel, KbzRefTag::Creation);
    channel->session = {session, KbzRefTag::ChildChannel};
    channel->listener = {listener, KbzRefTag::ChildChannel};
    channel->channelId = channelId;
    channel->name = name;
    channel->events = events;
    channel->clientData = clientData;
    // A channel without a listener has its events queued under plugin 0.
    channel->plugin = listener != nullptr ? listener->plugin : 0;
    KbzChannel* const created = channel.Get();
    // An entry that exists already isn't replaced, so the id must be free; otherwise the new
    // channel would have no owner and the pointer returned below would not last.
    session->channels.emplace(channelId, std::move(channel));
    return created;
}

void KbzRemoveChannel(KbzChannel* channel) {
    KbzSession* const session = channel->session.Get();
    KbzUnscheduleChannel(channel);
    // Copied because the erase below may drop the last reference, and the id is needed after it.
    const uint32_t channelId = channel->channelId;
    const auto it = session->channels.find(channelId);
    // The entry must be this very channel. A late call for a channel that is already out of the
    // map must not remove another one that has its id.
    if (it != session->channels.end() && it->second.Get() == channel) {
        session->channels.erase(it);
        // Nothing will finish the message that it was receiving.
        if (session->recvState != nullptr) {
            session->recvState->channelMessageMap.erase(channelId);
        }
        // Parts of a message can be gathered per socket as well as for the session, so each place
        // is cleared. What stayed behind could be mixed with the messages of a later channel with
        // this id.
        for (const auto& backend : session->sockets.backends) {
            backend->recvState->channelMessageMap.erase(channelId);
        }
    }
}

// The event gets a copy of the data, because the caller's bytes need not last until it runs. Its
// reference keeps the channel alive until then.
void KbzQueueChannelOnOpen(KbzChannel* channel, int32_t status, std::span<const uint8_t> data) {
    if (channel->events.onOpen == nullptr) {
        return;
    }
    KbzQueueEvent(channel->session->instance.Get(), channel->plugin,
                  {.kind = KbzEvChannelOnOpen,
                   .run =
                       [](KbzEvent& event) {
                           auto* const to = static_cast<KbzChannel*>(event.object1.Get());
                           to->events.onOpen(to, event.status, event.data.data(),
                                             static_cast<uint32_t>(event.data.size()),
                                             to->clientData);
                       },
                   .object1 = {channel, KbzRefTag::Event},
                   .status = status,
                   .data = {data.begin(), data.end()}});
}

namespace {

// The last step of a channel. The program's callback runs before the session lock is taken here,
// and only then is the peer's close acknowledged, so the id isn't given back while the program is
// still being told. The event's reference keeps the channel valid through its removal from the
// map.
void RunChannelOnClose(KbzEvent& event) {
    auto* const channel = static_cast<KbzChannel*>(event.object1.Get());
    KbzSession* const session = channel->session.Get();
    if (channel->events.onClose != nullptr) {
        channel->events.onClose(channel, static_cast<uint32_t>(event.status), channel->clientData);
    }
    KbzSessionLockScope lock(session->lock.get());
    // Only a close that the peer began is answered. The other ways to get here set a different
    // state first, such as KBZ_CHANNEL_CLOSED when the session ends.
    if (channel->state == KBZ_CHANNEL_PEER_CLOSING) {
        KbzQueueCtrlMsg(session, KbzCtrlBuildCloseChanAck(channel->channelId, 0));
        PostWork(session);
    }
    channel->state = KBZ_CHANNEL_CLOSED;
    KbzRemoveChannel(channel);
}

}  // namespace

// Sees to it that onClose is queued once, however many causes come together: a channel may be
// closing when its session ends too. The control and probe channels belong to the library and get
// no such event.
void KbzQueueChannelOnClose(KbzChannel* channel, KbzChannelCloseTrigger trigger) {
    const KbzSession* const session = channel->session.Get();
    const bool own =
        channel->channelId == KBZ_CTRL_CHANNEL_ID || channel->channelId == KBZ_PROBE_CHANNEL_ID;
    if (own || channel->channelOnCloseQueued) {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Did not queue channel onClose, instance: %s, channel: %s, trigger: "
                "%s\n",
                session->instance->name.c_str(), channel->name.c_str(),
                KbzChannelCloseTriggerName(static_cast<uint32_t>(trigger)));
        return;
    }
    channel->channelOnCloseQueued = true;
    // Done before the close event is queued, so that completions queued by the purge stand ahead
    // of it.
    KbzPurgeSendQueue(channel, KBZ_CLOSED, true);
    if (trigger == KbzChannelCloseTrigger::SessionClose) {
        // Must be read before the state is overwritten in the next step.
        const bool neverOpen = channel->state == KBZ_CHANNEL_INIT;
        channel->state = KBZ_CHANNEL_CLOSED;
        // The end of the session replaces whatever reason an earlier close had stored, and the
        // event below takes its status from here.
        channel->closeReason = KBZ_CHANNEL_CLOSE_SESSION_ENDED;
        if (neverOpen) {
            KbzQueueChannelOnOpen(channel, KBZ_CLOSED, {});
            channel->events.onClose = nullptr;  // the failed open is its last callback
        }
    }
    KBZ_LOG(KBZ_LOG_DEBUG,
            "KBZ: (DEBUG) Queued channel onClose, instance: %s, channel: %s, trigger: %s\n",
            session->instance->name.c_str(), channel->name.c_str(),
            KbzChannelCloseTriggerName(static_cast<uint32_t>(trigger)));
    // Queued even when onClose was cleared above, because RunChannelOnClose is also what takes the
    // channel out of the session.
    KbzQueueEvent(session->instance.Get(), channel->plugin,
                  {.kind = KbzEvChannelOnClose,
                   .run = RunChannelOnClose,
                   .object1 = {channel, KbzRefTag::Event},
                   .status = static_cast<int32_t>(channel->closeReason)});
}

// Sends the close message once nothing is queued or unacknowledged, so that it can't overtake the
// program's data. With two messages under way the first call returns without effect; it has to be
// called again as acknowledgements come in.
void KbzContinueChannelClose(KbzChannel* channel) {
    if (!channel->closeWhenSent || !channel->queue.empty() || !channel->unacked.empty()) {
        return;
    }
    // Cleared first, so that further calls don't send a second close message.
    channel->closeWhenSent = false;
    KbzQueueCtrlMsg(
        channel->session.Get(),
        KbzCtrlBuildCloseChan(channel->channelId, channel->closeReason == KBZ_CHANNEL_CLOSE_NORMAL
                                                      ? KBZ_WIRE_CLOSE_NORMAL
                                                      : KBZ_WIRE_CLOSE_ERROR));
}

// Starts an open and returns at once: success means that the request was queued, while the peer's
// decision comes later through onOpen. The name must fit the listener's, and the priority must lie
// within 1 to 65535. The connection is a session's address or, with KBZ_OPEN_BY_SESSION_ID, its
// number carried in the pointer.
int32_t KBZLIB_OpenChannel(KbzListener* listener, const char* name, void* connection,
                           const KbzChannelEvents* events, uint32_t priority, uint32_t timeoutMs,
                           uint32_t flags, const void* data, uint32_t length, void* clientData,
                           uint32_t* channelId) {
    if (!IsListener(listener) || name == nullptr || events == nullptr || channelId == nullptr ||
        priority == 0 || priority > UINT16_MAX || (flags & ~KBZ_OPEN_BY_SESSION_ID) != 0 ||
        !IsOpenData(data, length)) {
        return KBZ_INVALID_ARGUMENT;
    }
    const std::string channelName = name;
    if (channelName.empty() || channelName.size() > KBZ_MAX_CHANNEL_NAME ||
        !KbzListenerNameMatches(listener->name, channelName)) {
        return KBZ_INVALID_ARGUMENT;
    }
    // The connection is only compared: it may have ended.
    KbzInstance* const instance = listener->instance.Get();
    KbzRef<KbzSession> session;
    {
        // This scope ends before the session lock is taken. OfferRequest takes the instance lock
        // while its caller holds the session's, so holding both here in the opposite order could
        // deadlock.
        ExclLockScope lock(instance->lock.get());
        for (const auto& other : instance->sessions) {
            const bool same = (flags & KBZ_OPEN_BY_SESSION_ID) != 0
                                  ? other->sessionId ==
                                        static_cast<int32_t>(reinterpret_cast<intptr_t>(connection))
                                  : other.Get() == connection;
            if (same) {
                // The reference is taken while the instance lock still keeps the list steady;
                // afterwards the session may leave the list without being freed.
                session = {other.Get(), KbzRefTag::FindSessionFromId};
            }
        }
    }
    if (!session) {
        return KBZ_NOT_FOUND;
    }
    const uint32_t traceFlags = ChannelTraceFlags(session.Get(), channelName);

    KbzSessionLockScope lock(session->lock.get());
    // Checked only now, because the session may have changed since it was found.
    if (session->state != KBZ_SESSION_ESTABLISHED) {
        return KBZ_INVALID_STATE;
    }
    uint32_t& next = session->nextChannelId;
    // Steps of 2 keep to odd or to even ids, whichever nextChannelId began with. The test also
    // covers the wrap: 4294967295 plus 2 gives 1, which is below 2 and moves on to 3. Ids still in
    // use are skipped.
    while (next < 2 || KbzIsChannelIdTaken(session.Get(), next)) {
        next += 2;
    }
    KbzChannel* const channel =
        KbzCreateChannel(session.Get(), listener, next, channelName, *events, clientData);
    next += 2;
    channel->priority = priority;
    channel->timeoutMs = timeoutMs;
    channel->flags = flags;
    channel->traceFlags = traceFlags;
    *channelId = channel->channelId;
    KbzQueueCtrlMsg(session.Get(),
                    KbzCtrlBuildOpenChan(channelName, channel->channelId, KbzPriorityWord(priority),
                                         timeoutMs, flags, Bytes(data, length)));
    PostWork(session.Get());
    return KBZ_SUCCESS;
}

// Once the arguments have passed, the call uses up the program's reference to the request, even if
// it answers KBZ_CLOSED, so the request must not be used again. After KBZ_INVALID_ARGUMENT the
// reference is still the program's.
int32_t KBZLIB_AcceptChannel(KbzOpenChan* request, uint32_t flags, const KbzChannelEvents* events,
                             const void* data, uint32_t length, void* clientData,
                             uint32_t* channelId) {
    if (request == nullptr || request->magic != KBZ_TAG_OPEN_CHAN || events == nullptr ||
        channelId == nullptr || (flags & ~KBZ_ACCEPT_PAUSED) != 0 || !IsOpenData(data, length)) {
        return KBZ_INVALID_ARGUMENT;
    }
    const uint32_t traceFlags = ChannelTraceFlags(request->session.Get(), request->name);
    // Declared before the lock scope, so the reference is dropped after the unlock. It may be the
    // last one that keeps the session, and with it the lock, alive.
    const auto answered = KbzRef<KbzOpenChan>::Adopt(request, KbzRefTag::External);
    KbzSession* const session = request->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    // The request timed out or was withdrawn in the meantime, so there is no one left to answer.
    if (!TakeRequest(request)) {
        return KBZ_CLOSED;
    }
    KbzChannel* const channel = KbzCreateChannel(
        session, request->listener.Get(), request->channelId, request->name, *events, clientData);
    // The priority is the low half of the word and at least 1: 0x00010064 gives 100, and
    // 0x00010000 gives 1.
    channel->priority = std::max(request->priorityWord & 0xFFFF, 1u);
    channel->timeoutMs = request->timeoutMs;
    channel->flags = request->flags;
    channel->traceFlags = traceFlags;
    *channelId = channel->channelId;
    // Queued before the peer hears of the success, so that onOpen stands ahead of the messages
    // that the answer brings.
    KbzQueueChannelOnOpen(channel, KBZ_SUCCESS, {});
    // A paused channel has had its onOpen, but the peer isn't told yet. The data of this call
    // isn't sent; KBZLIB_ResumeChannel brings its own.
    if ((flags & KBZ_ACCEPT_PAUSED) != 0) {
        channel->state = KBZ_CHANNEL_ACCEPT_PAUSED;
        return KBZ_SUCCESS;
    }
    channel->state = KBZ_CHANNEL_OPEN;
    KbzQueueCtrlMsg(session, KbzCtrlBuildOpenChanAck(channel->channelId, KBZ_WIRE_OPEN_SUCCESS,
                                                     Bytes(data, length)));
    PostWork(session);
    return KBZ_SUCCESS;
}

// Uses up the program's reference as an accept does. The peer gets KBZ_WIRE_OPEN_REJECTED whatever
// the reason, and a request that has already ended still counts as success.
int32_t KBZLIB_RejectChannel(KbzOpenChan* request, uint32_t /*reason*/, const void* data,
                             uint32_t length) {
    if (request == nullptr || request->magic != KBZ_TAG_OPEN_CHAN || !IsOpenData(data, length)) {
        return KBZ_INVALID_ARGUMENT;
    }
    const auto answered = KbzRef<KbzOpenChan>::Adopt(request, KbzRefTag::External);
    KbzSession* const session = request->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    if (TakeRequest(request)) {
        KbzQueueCtrlMsg(session, KbzCtrlBuildOpenChanAck(request->channelId, KBZ_WIRE_OPEN_REJECTED,
                                                         Bytes(data, length)));
        PostWork(session);
    }
    return KBZ_SUCCESS;
}

int32_t KBZLIB_ResumeChannel(KbzChannel* channel, const void* data, uint32_t length) {
    if (!IsChannel(channel) || !IsOpenData(data, length)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSession* const session = channel->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    // Only the first call after a paused accept gets through, so the opener receives one answer.
    if (channel->state != KBZ_CHANNEL_ACCEPT_PAUSED) {
        return KBZ_INVALID_STATE;
    }
    channel->state = KBZ_CHANNEL_OPEN;
    KbzQueueCtrlMsg(session, KbzCtrlBuildOpenChanAck(channel->channelId, KBZ_WIRE_OPEN_SUCCESS,
                                                     Bytes(data, length)));
    PostWork(session);
    return KBZ_SUCCESS;
}

// A normal close lets the queued messages go out first; any other reason discards what is still
// queued. From then on KBZLIB_Send refuses and arriving messages are dropped, since both look at
// the state. A channel whose own open hasn't been answered can't be closed this way and gives
// KBZ_INVALID_STATE.
int32_t KBZLIB_CloseChannel(KbzChannel* channel, uint32_t reason) {
    if (!IsChannel(channel) || reason > KBZ_CHANNEL_CLOSE_ERROR) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSession* const session = channel->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    if (channel->state == KBZ_CHANNEL_ACCEPT_PAUSED) {
        // The opener still waits: its open fails, and nothing follows on the channel.
        KbzQueueCtrlMsg(session, KbzCtrlBuildOpenChanAck(channel->channelId,
                                                         reason == KBZ_CHANNEL_CLOSE_NORMAL
                                                             ? KBZ_WIRE_OPEN_CLOSED
                                                             : KBZ_WIRE_OPEN_REJECTED,
                                                         {}));
        // This state, unlike KBZ_CHANNEL_PEER_CLOSING, makes RunChannelOnClose send no
        // acknowledgement: the peer never had an open channel to close.
        channel->state = KBZ_CHANNEL_PEER_CLOSED;
        // Must be set before the event is queued, which copies it as the status for onClose.
        channel->closeReason = reason;
        KbzQueueChannelOnClose(channel, KbzChannelCloseTrigger::PendingOpen);
        PostWork(session);
        return KBZ_SUCCESS;
    }
    if (channel->state != KBZ_CHANNEL_OPEN) {
        return KBZ_INVALID_STATE;
    }
    channel->state = KBZ_CHANNEL_CLOSING;
    channel->closeReason = reason;
    // Marks the close as pending, so that KbzContinueChannelClose acts now or, if messages are
    // still under way, on a later call.
    channel->closeWhenSent = true;
    if (reason != KBZ_CHANNEL_CLOSE_NORMAL) {
        KbzPurgeSendQueue(channel, KBZ_CLOSED, false);
    }
    KbzContinueChannelClose(channel);
    PostWork(session);
    return KBZ_SUCCESS;
}

// Each reference taken here has to be given back with KBZLIB_ReleaseChannel.
int32_t KBZLIB_AddRefChannel(KbzChannel* channel) {
    if (!IsChannel(channel)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzAddRef(channel, KbzRefTag::External);
    return KBZ_SUCCESS;
}

int32_t KBZLIB_ReleaseChannel(KbzChannel* channel) {
    if (!IsChannel(channel)) {
        return KBZ_INVALID_ARGUMENT;
    }
    // The channel may be freed by this, so the caller must not touch it without another reference.
    KbzRelease(channel, KbzRefTag::External);
    return KBZ_SUCCESS;
}

int32_t KBZLIB_GetChannelId(KbzChannel* channel, uint32_t* channelId) {
    if (!IsChannel(channel) || channelId == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *channelId = channel->channelId;
    return KBZ_SUCCESS;
}

int32_t KBZLIB_GetChannelName(KbzChannel* channel, char* name, uint32_t size) {
    // The closing zero needs room as well: a name of 5 characters takes a size of at least 6. A
    // name is never cut short.
    if (!IsChannel(channel) || name == nullptr || size <= channel->name.size()) {
        return KBZ_INVALID_ARGUMENT;
    }
    memcpy(name, channel->name.c_str(), channel->name.size() + 1);
    return KBZ_SUCCESS;
}

int32_t KBZLIB_GetChannelSessionId(KbzChannel* channel, int32_t* sessionId) {
    if (!IsChannel(channel) || sessionId == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *sessionId = channel->session->sessionId;
    return KBZ_SUCCESS;
}

int32_t KBZLIB_GetChannelPriority(KbzChannel* channel, uint32_t* priority) {
    if (!IsChannel(channel) || priority == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *priority = channel->priority;
    return KBZ_SUCCESS;
}

int32_t KBZLIB_SetFeatureName(KbzListener* listener, KbzChannel* channel, const char* featureName) {
    if (!IsListener(listener) || !IsChannel(channel) || featureName == nullptr ||
        strlen(featureName) > KBZ_MAX_CHANNEL_NAME) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSessionLockScope lock(channel->session->lock.get());
    channel->featureName = featureName;
    return KBZ_SUCCESS;
}

// ---- Messages --------------------------------------------------------------------------------

int32_t KBZLIB_Send(KbzChannel* channel, uint32_t /*flags*/, uint32_t /*reserved*/, void* buffer,
                    uint32_t length, void* msgClientData, uint64_t* messageId) {
    if (!IsChannel(channel) || buffer == nullptr || length == 0 || length > KBZ_MAX_MESSAGE) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSession* const session = channel->session.Get();
    KbzSessionLockScope lock(session->lock.get());
    if (channel->state != KBZ_CHANNEL_OPEN) {
        return KBZ_INVALID_STATE;
    }
    auto message = std::make_unique<KbzMsg>();
    message->buffer = buffer;
    message->length = length;
    message->msgClientData = msgClientData;
    message->id = session->send.nextMessageId++;
    // Kept aside because the message is moved away before the id is handed out. A message that
    // can't be queued still uses up its number.
    const uint64_t id = message->id;
    const int32_t status = KbzQueueMsg(channel, std::move(message));
    if (status != KBZ_SUCCESS) {
        return status;
    }
    if (messageId != nullptr) {
        *messageId = id;
    }
    if ((channel->traceFlags & KBZ_TRACE_SEND_RECV) != 0) {
        KbzTraceSendRecv(session, "msg send", channel->name.c_str(), buffer, length);
    }
    PostWork(session);
    return KBZ_SUCCESS;
}

// Takes over the message and frees it on return, so the event copies each value that the callback
// needs. Messages with bytes of their own come from the library and aren't reported to the
// program.
void KbzCompleteMsg(KbzChannel* channel, KbzMsgPtr message, int32_t status) {
    if (!message->own.empty() || channel->events.onSendComplete == nullptr) {
        return;
    }
    KbzQueueEvent(channel->session->instance.Get(), channel->plugin,
                  {.kind = KbzEvChannelOnSendComplete,
                   .run =
                       [](KbzEvent& event) {
                           auto* const to = static_cast<KbzChannel*>(event.object1.Get());
                           to->events.onSendComplete(
                               to, event.status, event.buffer, static_cast<uint32_t>(event.length),
                               to->clientData, event.msgClientData, event.messageId);
                       },
                   .object1 = {channel, KbzRefTag::Event},
                   .status = status,
                   .buffer = message->buffer,
                   .length = message->length,
                   .msgClientData = message->msgClientData,
                   .messageId = message->id});
}

namespace {

// Serves two kinds of delivery. With a message, the buffer is the library's and the program
// returns it through KBZLIB_RecvComplete; without one, it is the program's own posted buffer and
// nothing has to be returned.
void QueueOnRecv(KbzChannel* channel, uint32_t flags, void* buffer, uint32_t length,
                 KbzMsgBufferPtr message) {
    KbzQueueEvent(channel->session->instance.Get(), channel->plugin,
                  {.kind = KbzEvChannelOnRecv,
                   .run =
                       [](KbzEvent& event) {
                           auto* const to = static_cast<KbzChannel*>(event.object1.Get());
                           if (event.message != nullptr) {
                               // The channel outlives its messages: each keeps a reference.
                               KbzSessionLockScope lock(to->session->lock.get());
                               KbzAddRef(to, KbzRefTag::EventData);
                               // Entered before the callback, so that the program can complete the
                               // message from within onRecv. The lock ends with this block and
                               // isn't held by this function during the callback.
                               to->pendingRecvMsgs.emplace(event.buffer, std::move(event.message));
                           }
                           to->events.onRecv(to, static_cast<uint32_t>(event.status), event.buffer,
                                             static_cast<uint32_t>(event.length), to->clientData);
                       },
                   .object1 = {channel, KbzRefTag::Event},
                   .status = static_cast<int32_t>(flags),
                   .buffer = buffer,
                   .length = length,
                   .message = std::move(message)});
}

// Fills the posted buffer; true when nothing of the message is left.
bool FillPostedBuffer(KbzChannel* channel, KbzMsgBuffer* message) {
    // With a buffer of 100 that holds 40, a message of 80 gives min(80, 60) = 60. The buffer is
    // full and handed over, and the other 20 bytes go to the program as an ordinary message.
    const auto part = static_cast<uint32_t>(
        std::min<size_t>(message->length, channel->recvBufferLen - channel->recvBufferRecvLen));
    memcpy(static_cast<uint8_t*>(channel->recvBuffer) + channel->recvBufferRecvLen, message->Data(),
           part);
    channel->recvBufferRecvLen += part;
    // The minimum is never above the buffer's length, so a full buffer always goes out here and no
    // later message meets a posted buffer without room. Below the minimum it stays posted and
    // collects more.
    if (channel->recvBufferRecvLen >= channel->recvBufferRecvMin) {
        QueueOnRecv(channel, KBZ_RECV_POSTED, std::exchange(channel->recvBuffer, nullptr),
                    channel->recvBufferRecvLen, nullptr);
    }
    message->length -= part;
    // The rest moves to the front, because the start of the data is the address that the program
    // gets and later hands back. The two ranges can overlap, hence memmove.
    memmove(message->Data(), message->Data() + part, message->length);
    return message->length == 0;
}

}  // namespace

// Sends an arriving message down one of four ways: to the control handler, to nowhere, into the
// posted buffer or into an onRecv event. It owns the message, so on the ways that don't pass it on
// the memory goes when it returns.
void KbzChannelQueueRecvMsg(KbzChannel* channel, KbzRecvMsg message) {
    KbzSession* const session = channel->session.Get();
    // Taken before the owner is moved: the last call reads through it and gives the owner away
    // among the same arguments, whose order of evaluation isn't fixed.
    KbzMsgBuffer* const buffer = message.buffer.get();
    // Comes before all the returns, so control messages and dropped ones are counted as well.
    if (!message.IsNotCounted()) {
        KbzIncrementSessionRecvBytes(session, message.socketId, buffer->length);
    }
    // Control data is handled at once and not through an event, so it takes effect before later
    // messages are looked at.
    if (message.channelId == KBZ_CTRL_CHANNEL_ID || message.inlineCtrl) {
        KbzCtrlOnRecv(session, message.socketId, {buffer->Data(), buffer->length});
        return;
    }
    // A channel that waits for its open to be answered takes messages too. In other states, such
    // as paused or closing, they are dropped.
    if (channel->events.onRecv == nullptr ||
        (channel->state != KBZ_CHANNEL_OPEN && channel->state != KBZ_CHANNEL_INIT)) {
        return;
    }
    if ((channel->traceFlags & KBZ_TRACE_SEND_RECV) != 0) {
        KbzTraceSendRecv(session, "msg recv", channel->name.c_str(), buffer->Data(),
                         buffer->length);
    }
    if (channel->recvBuffer != nullptr && FillPostedBuffer(channel, buffer)) {
        return;
    }
    QueueOnRecv(channel, 0, buffer->Data(), static_cast<uint32_t>(buffer->length),
                std::move(message.buffer));
}

// Gives back a message by the address that onRecv received. A posted buffer was never entered in
// the map, so it yields KBZ_INVALID_ARGUMENT, as does a second call for the same message.
int32_t KBZLIB_RecvComplete(KbzChannel* channel, void* buffer) {
    if (!IsChannel(channel)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzRef<KbzChannel> ref;  // dropped after the lock, which may go with the channel
    // Locals go in reverse order: first the lock is released, then the message is freed, and the
    // channel's reference is dropped last.
    KbzMsgBufferPtr message;
    KbzSessionLockScope lock(channel->session->lock.get());
    const auto it = channel->pendingRecvMsgs.find(buffer);
    if (it == channel->pendingRecvMsgs.end()) {
        return KBZ_INVALID_ARGUMENT;
    }
    message = std::move(it->second);
    channel->pendingRecvMsgs.erase(it);
    // Takes over the reference that was added when the message was handed out, which ends with
    // this call.
    ref = KbzRef<KbzChannel>::Adopt(channel, KbzRefTag::EventData);
    return KBZ_SUCCESS;
}

// Posts one buffer at a time for messages that arrive from now on; those already queued as events
// still come in the library's buffers. It goes back through onRecv with KBZ_RECV_POSTED once it
// holds the minimum.
int32_t KBZLIB_RecvBuffer(KbzChannel* channel, void* buffer, uint32_t length, uint32_t minimum) {
    if (!IsChannel(channel) || buffer == nullptr || length == 0 || minimum > length) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSessionLockScope lock(channel->session->lock.get());
    if (channel->recvBuffer != nullptr) {
        return KBZ_INVALID_STATE;
    }
    channel->recvBuffer = buffer;
    channel->recvBufferLen = length;
    // At least 1, so that an empty message can't complete the buffer with nothing in it.
    channel->recvBufferRecvMin = std::max(minimum, 1u);
    channel->recvBufferRecvLen = 0;
    return KBZ_SUCCESS;
}

// Takes the posted buffer back. Bytes that it has already collected get no onRecv, so the program
// must read them from the buffer, up to the received count. KBZ_INVALID_STATE means that none is
// posted, perhaps because its onRecv is already queued.
int32_t KBZLIB_CancelRecvBuffer(KbzChannel* channel, uint32_t* received) {
    if (!IsChannel(channel)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSessionLockScope lock(channel->session->lock.get());
    if (channel->recvBuffer == nullptr) {
        return KBZ_INVALID_STATE;
    }
    channel->recvBuffer = nullptr;
    if (received != nullptr) {
        *received = channel->recvBufferRecvLen;
    }
    return KBZ_SUCCESS;
}
