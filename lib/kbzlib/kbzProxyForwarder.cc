// Proxy forwarder: the node's end. Its programs hold listeners of the forwarder's own instance, on
// which nothing ever connects. For each hub, a listener and the channels of the same names belong
// to the hub's session, and their events are passed on as if they came from the program's listener.
//
// The forwarder's lock guards all records and is never held in a call of the library or of a
// program.
#include <algorithm>
#include <cstring>
#include <deque>

#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzProxy.h"
#include "lib/kbzlib/kbzProxyControl.h"
#include "lib/kbzlib/kbzProxyMsg.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/lock/lockRanks.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

// Stands for a session on another platform wherever a program is given an id: ReportedSessionId
// uses it for such hubs, and FilterGetPlatformId when no hub has the session. Being even, it
// doesn't count as the any-session wildcard in Matches.
constexpr int32_t kOtherPlatformSession = -128;

struct ListenHub;

// A channel that a program opens or accepts. The server knows it by its number, which no other
// channel of the process ever has: a late message can't reach a new one.
struct FwdChannel {
    // The library holds this object as a raw client data pointer, so the object owns itself until
    // DropChannel clears this field. It also sits in a cycle with listenHub, whose list holds the
    // channel, and DropChannel breaks that one too.
    std::shared_ptr<FwdChannel> self;  // until the program's last callback
    std::shared_ptr<ListenHub> listenHub;
    std::string name;
    // Counted up from 1 in MakeChannel. The server's messages about send completions and closes
    // name the channel by this number alone.
    uint64_t channelRef = 0;
    // Null until the library reports the open or, if the peer closes first, the close. FinishClose
    // releases the reference that goes with it.
    KbzChannel* handle = nullptr;
    // Whoever sets this back to null under the lock has the duty to answer the request:
    // TakeRequest for the program, or TearDown when the hub goes.
    KbzOpenChan* request = nullptr;  // not answered yet
    KbzChannelEvents events{};
    void* clientData = nullptr;
    // Copied from the hub when the channel is made and told to the server with the number, so a
    // version message that comes later doesn't change the rule for this channel.
    bool syncSendComplete = false;

    // The arguments of one send completion, kept so that the program's callback can be made later
    // from another call.
    struct Completion {
        void* buffer;
        uint32_t length;
        void* msgClientData;
        uint64_t messageId;
    };
    // Oldest first. At most one of held and credits is non-empty: a completion uses up a credit if
    // there is one, and a server message takes a held completion if there is one.
    std::deque<Completion> held;  // until the server has sent them on
    uint32_t credits = 0;         // the server was faster
    // Set when the library reports the close. The program hears of it when remotelyClosed is set
    // as well.
    bool locallyClosed = false;
    // Set by the server's message, by TearDown, or by the local close itself when no such message
    // is to be expected.
    bool remotelyClosed = false;
    uint32_t closeReason = 0;
};

// A listener as the program made it.
struct ListenInfo {
    int32_t sessionId = 0;
    std::string name;
    // True between the program's activate and close calls. MakeListenHub checks it again under the
    // lock, so a listener that is being closed isn't put on a further hub.
    bool activated = false;
    // Makes sure that the program gets one onClose, whether FilterCloseListener or the last hub's
    // callback comes to make it.
    bool closeCalled = false;
    // Counts the ListenHubs whose library onClose is still to come. The program's onClose waits
    // until this is 0.
    int openHubs = 0;
    KbzListenerEvents events{};
    void* clientData = nullptr;
    KbzListener* filterHandle = nullptr;  // what the program holds
};

// The number pairs the server's answer with the request. The channel is allocated on its own
// because its address is the program's handle and must not move when the vector grows.
struct OwnMsgChannel {
    uint64_t reqId;
    std::unique_ptr<KbzMsgChannel> channel;
};

}  // namespace

// Owned by the forwarder's list and, through ListenHub, by its own listeners. That cycle lasts
// until TearDown clears listenHubs. Callers and library callbacks hold the raw pointer, which Ref
// turns into a shared one while the hub is listed.
struct KbzProxyHub {
    uint32_t nodeId = 0;
    int32_t kbzSessionId = 0;
    // Compared with kbzSessionId to tell whether the session belongs to the hub's own platform:
    // equal ids mean that it does.
    int32_t hubPlatformSid = 0;
    KbzInstance* instance = nullptr;
    KbzSession* session = nullptr;
    KbzListener* controlListener = nullptr;
    // Null before the control channel opens and again from the start of TearDown. In both states
    // SendControl fails with KBZ_CLOSED and no close waits for the server.
    KbzChannel* control = nullptr;  // referenced
    // An entry stays after the program has closed its listener, until TearDown, so the server's
    // messages still find the channels that outlive it.
    std::vector<std::shared_ptr<ListenHub>> listenHubs;
    uint32_t peerVersion = 1;  // until the server tells
    // Starts as the configured value. The server's version message can turn it off but not on.
    bool syncSendComplete = true;
    std::string serializedId;
    void (*onConnected)(void* clientData, int32_t kbzSessionId) = nullptr;
    void* onConnectedData = nullptr;
    // Request numbers are counted per hub, which suffices because an answer comes over the same
    // hub's control channel.
    uint64_t lastReqId = 0;
    std::vector<OwnMsgChannel> ownMsgChannels;
    // Senders learned from delivered messages, for FilterGetMsgChannelInfo. A close message from
    // the server removes its entry, and the size is limited in OnDeliver.
    std::vector<KbzMsgChannelInfo> knownSources;
};

namespace {

// A listener of a program on one hub.
struct ListenHub {
    // This calls the library, so the last shared pointer must not go while the forwarder's lock is
    // held. The functions that clear self or the lists keep a shared pointer of their own until
    // the lock is released.
    ~ListenHub() {
        if (listenerHandle != nullptr) {
            KBZLIB_ReleaseListener(listenerHandle);
        }
    }
    std::shared_ptr<ListenHub> self;  // until the library's last callback
    std::shared_ptr<KbzProxyHub> hub;
    std::shared_ptr<ListenInfo> info;
    KbzListener* listenerHandle = nullptr;  // referenced
    std::vector<std::shared_ptr<FwdChannel>> channels;
};

struct Forwarder {
    bool started = false;
    // True while KBZPRXY_UninitClient tears the hubs down outside the lock. It keeps
    // KBZPRXY_InitClient from starting anew in the middle of that.
    bool stopping = false;
    KbzInstance* instance = nullptr;
    std::vector<std::shared_ptr<KbzProxyHub>> hubs;
    std::vector<std::shared_ptr<ListenInfo>> listenInfos;
    // Not reset by KBZPRXY_UninitClient, so that numbers don't repeat after a restart within the
    // process either.
    uint64_t lastChannelRef = 0;
};
Forwarder forwarder;

// The lock is created at the first call and then shared through the static slot. Code that already
// holds it uses helpers that don't take it, such as FindChannelLocked.
MXUserExclLock* Lock() {
    static MXUserExclLock* slot;
    return MXUser_GetOrCreateExclLock(&slot, "kbzproxy_fwd", kLeafRank);
}

// A negative odd id is the wildcard, and it takes just hubs on their own platform session. With id
// -1, a hub with ids 3 and 3 matches and one with 3 and 7 doesn't, while a listener for session 3
// matches both. An id of -2 is no wildcard, as -2 % 2 is 0.
bool Matches(const ListenInfo& info, const KbzProxyHub& hub) {
    const bool anySession = info.sessionId < 0 && info.sessionId % 2 != 0;
    return info.sessionId == hub.kbzSessionId ||
           (anySession && hub.kbzSessionId == hub.hubPlatformSid);
}

// Replaces the id that the library passes to the listener callbacks, so that programs see the
// platform's session or kOtherPlatformSession.
int32_t ReportedSessionId(const KbzProxyHub& hub) {
    return hub.hubPlatformSid == hub.kbzSessionId ? hub.hubPlatformSid : kOtherPlatformSession;
}

// Compares addresses and doesn't read through the pointer, so a hub that has left the list gives
// null instead of an access to freed memory.
std::shared_ptr<KbzProxyHub> Ref(KbzProxyHub* hub) {
    ExclLockScope lock(Lock());
    const auto it = std::ranges::find(forwarder.hubs, hub, &std::shared_ptr<KbzProxyHub>::get);
    return it != forwarder.hubs.end() ? *it : nullptr;
}
// Hubs of several nodes may carry the same session id. The first in the list, which is the one
// connected earliest, is returned.
std::shared_ptr<KbzProxyHub> FindHub(int32_t kbzSessionId) {
    ExclLockScope lock(Lock());
    for (const auto& hub : forwarder.hubs) {
        if (hub->kbzSessionId == kbzSessionId) {
            return hub;
        }
    }
    return nullptr;
}
// Gives null for a handle that wasn't created through the filter functions, and for one that
// FilterCloseListener has already taken off the list.
std::shared_ptr<ListenInfo> FindListenInfo(const KbzListener* filterHandle) {
    ExclLockScope lock(Lock());
    for (const auto& info : forwarder.listenInfos) {
        if (info->filterHandle == filterHandle) {
            return info;
        }
    }
    return nullptr;
}

// Callable from any thread without the lock. The message goes out after the lock is released, so
// senders that need an order between two messages must call this in that order from one thread.
int32_t SendControl(KbzProxyHub* hub, KbzProxyMsgType type, std::span<const uint8_t> payload) {
    KbzChannel* control;
    {
        ExclLockScope lock(Lock());
        control = hub->control;
        if (control != nullptr) {
            // Taken under the lock, because TearDown may release the hub's own reference as soon
            // as the lock is free.
            KBZLIB_AddRefChannel(control);
        }
    }
    if (control == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Proxy fwd failed to send control msg for hub=0x%p, invalid control channel "
                "handle.\n",
                static_cast<void*>(hub));
        return KBZ_CLOSED;
    }
    const int32_t status = KbzProxySendMsg("fwd", control, type, payload);
    KBZLIB_ReleaseChannel(control);
    return status;
}

// ---- Channels --------------------------------------------------------------------------------

void SendChannelRef(const FwdChannel& channel, bool open) {
    SendControl(channel.listenHub->hub.get(), KbzProxyChannelRef,
                KbzProxyBuildChannelRef({.fields = {.channelRef = channel.channelRef,
                                                    .open = open,
                                                    .syncSendComplete = channel.syncSendComplete},
                                         .listenerName = channel.listenHub->info->name,
                                         .channelName = channel.name}));
}

// Used both for channels that the program opens and for those a peer asks for. The record is
// listed before the server hears its number, so that a quick answer already finds it.
std::shared_ptr<FwdChannel> MakeChannel(const std::shared_ptr<ListenHub>& listenHub,
                                        const char* name) {
    const auto channel = std::make_shared<FwdChannel>();
    channel->listenHub = listenHub;
    channel->name = name;
    {
        ExclLockScope lock(Lock());
        // Must be set before the raw pointer goes to the library as client data, since Ref takes
        // its shared pointer from here.
        channel->self = channel;
        channel->channelRef = ++forwarder.lastChannelRef;
        channel->syncSendComplete = listenHub->hub->syncSendComplete;
        listenHub->channels.push_back(channel);
    }
    // Sent after the lock is released, as SendControl takes the lock itself, and before the caller
    // lets the library open or accept the channel.
    SendChannelRef(*channel, true);
    return channel;
}

// The argument must be a shared pointer of the caller's own, not channel->self or the list's
// element. Both are cleared here, and the object could otherwise be freed during the call and with
// the lock held.
void DropChannel(const std::shared_ptr<FwdChannel>& channel) {
    ExclLockScope lock(Lock());
    std::erase(channel->listenHub->channels, channel);
    channel->self = nullptr;
}

// For channels that didn't come to be: a failed open or accept, or a rejected request. A channel
// that was open ends in FinishClose, which doesn't send this message.
void WithdrawChannel(const std::shared_ptr<FwdChannel>& channel) {
    SendChannelRef(*channel, false);
    DropChannel(channel);
}

// The callbacks use the result without a check. DropChannel must therefore not run before the
// library's last callback for the channel.
std::shared_ptr<FwdChannel> Ref(void* clientData) {
    ExclLockScope lock(Lock());
    return static_cast<FwdChannel*>(clientData)->self;
}

// Runs the program's code, so the lock must not be held. The buffer goes back to the program with
// this call.
void Deliver(const FwdChannel& channel, int32_t status, const FwdChannel::Completion& done) {
    if (channel.events.onSendComplete != nullptr) {
        channel.events.onSendComplete(channel.handle, status, done.buffer, done.length,
                                      channel.clientData, done.msgClientData, done.messageId);
    }
}

// The program's last callback, once both ends are closed.
void FinishClose(const std::shared_ptr<FwdChannel>& channel) {
    KBZ_LOG(
        KBZ_LOG_DEBUG,
        "KBZ: (DEBUG) Proxy fwd both local and remote channel closed done, call user OnCloseCb, "
        "name=%s\n",
        channel->name.c_str());
    // Completions that the server has not confirmed by now are reported as successful, in their
    // order and before onClose, so that the program gets each buffer back before it loses the
    // channel.
    std::deque<FwdChannel::Completion> held;
    {
        ExclLockScope lock(Lock());
        held.swap(channel->held);
    }
    for (const FwdChannel::Completion& done : held) {
        Deliver(*channel, KBZ_SUCCESS, done);
    }
    if (channel->events.onClose != nullptr) {
        channel->events.onClose(channel->handle, channel->closeReason, channel->clientData);
    }
    // Gives back the reference taken in onOpen, or in onClose if there was no open. Until here the
    // handle stays valid for the program, though the library has closed the channel.
    KBZLIB_ReleaseChannel(channel->handle);
    DropChannel(channel);
}

// The library gets these in place of the program's callbacks, with the FwdChannel as client data.
// They look the record up, apply the rules for late completions and closes, and call the program
// with its own client data.
constexpr KbzChannelEvents kFwdEvents = {
    .onOpen =
        [](KbzChannel* handle, int32_t status, const void* data, uint32_t length,
           void* clientData) {
            const std::shared_ptr<FwdChannel> channel = Ref(clientData);
            channel->handle = handle;
            KBZ_LOG(KBZ_LOG_DEBUG,
                    "KBZ: (DEBUG) Proxy fwd got filter channel OnOpenCb, name=%s, syncSend=%u, "
                    "status=%u\n",
                    channel->name.c_str(), channel->syncSendComplete,
                    static_cast<uint32_t>(status));
            if (status == KBZ_SUCCESS) {
                KBZLIB_AddRefChannel(handle);  // beyond its close, for the program
            }
            if (channel->events.onOpen != nullptr) {
                channel->events.onOpen(handle, status, data, length, channel->clientData);
            }
            // The program has heard of the failure by now. No reference was taken for a failed
            // open, so there is none to release, and withdrawing ends the record.
            if (status != KBZ_SUCCESS) {
                WithdrawChannel(channel);
            }
        },
    .onClose =
        [](KbzChannel* handle, uint32_t reason, void* clientData) {
            const std::shared_ptr<FwdChannel> channel = Ref(clientData);
            // Without the reference taken here, FinishClose would release one that this record
            // doesn't hold.
            if (channel->handle == nullptr) {  // the peer closed it instead of answering the open
                KBZLIB_AddRefChannel(handle);
                channel->handle = handle;
            }
            // Decided under the lock together with RemoteClosed, so that of the two ends the one
            // that closes last calls FinishClose, and the other one doesn't.
            bool finish;
            {
                ExclLockScope lock(Lock());
                channel->closeReason = reason;
                channel->locallyClosed = true;
                // A server of version 1 doesn't tell when its end is closed.
                finish = channel->remotelyClosed || channel->listenHub->hub->peerVersion < 2 ||
                         channel->listenHub->hub->control == nullptr;
                // Marks the remote end as closed when nothing more is awaited from it. A
                // RemoteClosed that still comes then finds the flag set and doesn't finish the
                // channel a second time.
                channel->remotelyClosed |= finish;
            }
            if (finish) {
                FinishClose(channel);
                return;
            }
            KBZ_LOG(
                KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Proxy fwd got local channel closed, postpone user call until remote "
                "close, name=%s\n",
                channel->name.c_str());
        },
    .onSendComplete =
        [](KbzChannel*, int32_t status, void* buffer, uint32_t length, void* clientData,
           void* msgClientData, uint64_t messageId) {
            const std::shared_ptr<FwdChannel> channel = Ref(clientData);
            FwdChannel::Completion done = {buffer, length, msgClientData, messageId};
            // A failed send is reported at once and uses no credit. So is a successful one if the
            // channel doesn't wait for the server.
            if (status == KBZ_SUCCESS && channel->syncSendComplete) {
                ExclLockScope lock(Lock());
                channel->held.push_back(done);
                // The completion is queued first and the front taken, which keeps the order. If
                // the server's message came first, credits is 1 and held was empty: the credit
                // drops to 0 and this very completion is delivered. With no credit it stays in
                // held until OnSendComplete takes it.
                if (channel->credits == 0) {
                    return;
                }
                channel->credits--;
                done = channel->held.front();
                channel->held.pop_front();
            }
            Deliver(*channel, status, done);
        },
    .onDelivered =
        [](KbzChannel* handle, uint64_t length, void* clientData) {
            const std::shared_ptr<FwdChannel> channel = Ref(clientData);
            if (channel->events.onDelivered != nullptr) {
                channel->events.onDelivered(handle, length, channel->clientData);
            }
        },
    .onRecv =
        [](KbzChannel* handle, uint32_t flags, void* buffer, uint32_t length, void* clientData) {
            const std::shared_ptr<FwdChannel> channel = Ref(clientData);
            if (channel->events.onRecv != nullptr) {
                channel->events.onRecv(handle, flags, buffer, length, channel->clientData);
            } else {
                // Nobody else will return the buffer when the program has no receive callback, so
                // it goes back to the library here.
                KBZLIB_RecvComplete(handle, buffer);
            }
        },
};

// With the lock held.
std::shared_ptr<FwdChannel> FindChannelLocked(KbzProxyHub* hub, auto matches) {
    for (const auto& listenHub : hub->listenHubs) {
        for (const auto& channel : listenHub->channels) {
            if (matches(*channel)) {
                return channel;
            }
        }
    }
    return nullptr;
}

std::shared_ptr<FwdChannel> FindChannel(KbzProxyHub* hub, auto matches) {
    ExclLockScope lock(Lock());
    return FindChannelLocked(hub, matches);
}

// Takes the channel that waits for the answer to a request. Only one answer gets it.
std::shared_ptr<FwdChannel> TakeRequest(const KbzOpenChan* request) {
    // Channels with no open request hold null in that field, so a null argument would match the
    // first of them.
    if (request == nullptr) {
        return nullptr;
    }
    ExclLockScope lock(Lock());
    // The program's answer names neither hub nor listener, so the hubs are searched one after
    // another for the request.
    for (const auto& hub : forwarder.hubs) {
        const auto channel = FindChannelLocked(
            hub.get(), [&](const FwdChannel& other) { return other.request == request; });
        if (channel != nullptr) {
            // Cleared in the same locked section as the search. A second accept or reject of the
            // same request then finds nothing and returns KBZ_NOT_FOUND.
            channel->request = nullptr;
            return channel;
        }
    }
    return nullptr;
}

// The program passes its placeholder listener, which has no connection. The call is carried out on
// the listener of the same name that belongs to the hub of the given connection.
int32_t KBZPRXY_OpenChannel(KbzListener* filterHandle, const char* name, void* connection,
                            const KbzChannelEvents* events, uint32_t priority, uint32_t timeoutMs,
                            uint32_t flags, const void* data, uint32_t length, void* clientData,
                            uint32_t* channelId) {
    if (name == nullptr || events == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    // With this flag the connection argument is not a pointer but a session id stored in one, and
    // is compared with the hub's id rather than its session.
    const bool byId = (flags & KBZ_OPEN_BY_SESSION_ID) != 0;
    std::shared_ptr<ListenHub> found;
    {
        ExclLockScope lock(Lock());
        for (const auto& hub : forwarder.hubs) {
            const bool same = byId
                                  ? hub->kbzSessionId ==
                                        static_cast<int32_t>(reinterpret_cast<intptr_t>(connection))
                                  : hub->session == connection;
            for (const auto& listenHub : hub->listenHubs) {
                // A listener that the program has closed keeps its entry on the hub, so activated
                // has to be checked as well as the handle.
                if (same && listenHub->info->activated &&
                    listenHub->info->filterHandle == filterHandle) {
                    found = listenHub;
                }
            }
        }
    }
    if (found == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy fwd KBZPRXY_OpenChannel listenerHandle NOT FOUND\n");
        return KBZ_NOT_FOUND;
    }
    const std::shared_ptr<FwdChannel> channel = MakeChannel(found, name);
    // Filled in before the library is called, because its callbacks can run on another thread
    // before the call returns.
    channel->events = *events;
    channel->clientData = clientData;
    const int32_t status =
        KBZLIB_OpenChannel(found->listenerHandle, name, connection, &kFwdEvents, priority,
                           timeoutMs, flags, data, length, channel.get(), channelId);
    // No callback will end the record when the call itself fails, so it is withdrawn here, after
    // the server had already been told its number.
    if (status != KBZ_SUCCESS) {
        WithdrawChannel(channel);
    }
    return status;
}

// The record was made in onPeerOpen, when the request arrived. Accepting attaches the program's
// callbacks to it and lets the library drive it through kFwdEvents like an opened channel.
int32_t KBZPRXY_AcceptChannel(KbzOpenChan* request, uint32_t flags, const KbzChannelEvents* events,
                              const void* data, uint32_t length, void* clientData,
                              uint32_t* channelId) {
    // From here on the request belongs to this call, and TearDown won't reject it too.
    const std::shared_ptr<FwdChannel> channel = TakeRequest(request);
    if (channel == nullptr || events == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy fwd KBZPRXY_AcceptChannel cookie NOT FOUND\n");
        return KBZ_NOT_FOUND;
    }
    channel->events = *events;
    channel->clientData = clientData;
    const int32_t status =
        KBZLIB_AcceptChannel(request, flags, &kFwdEvents, data, length, channel.get(), channelId);
    if (status != KBZ_SUCCESS) {
        WithdrawChannel(channel);
    }
    return status;
}

int32_t KBZPRXY_RejectChannel(KbzOpenChan* request, uint32_t reason, const void* data,
                              uint32_t length) {
    const std::shared_ptr<FwdChannel> channel = TakeRequest(request);
    if (channel == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy fwd KBZPRXY_RejectChannel cookie NOT FOUND\n");
        return KBZ_NOT_FOUND;
    }
    const int32_t status = KBZLIB_RejectChannel(request, reason, data, length);
    // Done whatever the library returned: the request is used up, and no callbacks were attached
    // that could end the record later.
    WithdrawChannel(channel);
    return status;
}

// ---- Listeners -------------------------------------------------------------------------------

std::shared_ptr<ListenHub> RefListenHub(void* clientData) {
    ExclLockScope lock(Lock());
    return static_cast<ListenHub*>(clientData)->self;
}

// Call without the lock, and only after setting closeCalled under it.
void CallOnClose(ListenInfo* info) {
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy fwd call OnListenerCloseCb, name=%s\n",
            info->name.c_str());
    if (info->events.onClose != nullptr) {
        info->events.onClose(info->filterHandle, info->clientData);
    }
}

// Events of a hub's listener, passed on with the program's own handle and client data in place of
// the hub's. The session id becomes the one from ReportedSessionId.
constexpr KbzListenerEvents kListenHubEvents = {
    .onConnect =
        [](const char* name, KbzListener*, void* connection, uint32_t caps, int32_t,
           void* clientData) {
            const std::shared_ptr<ListenHub> to = RefListenHub(clientData);
            const ListenInfo& info = *to->info;
            if (info.events.onConnect != nullptr) {
                info.events.onConnect(name, info.filterHandle, connection, caps,
                                      ReportedSessionId(*to->hub), info.clientData);
            }
        },
    .onPeerOpen =
        [](const char* name, KbzListener*, KbzOpenChan* request, uint32_t caps, int32_t,
           const void* data, uint32_t length, void* clientData) {
            const std::shared_ptr<ListenHub> to = RefListenHub(clientData);
            const ListenInfo& info = *to->info;
            // With no callback to ask, the request is refused on the program's behalf. No record
            // is made, so the server hears of no number.
            if (info.events.onPeerOpen == nullptr) {
                KBZLIB_RejectChannel(request, 0, nullptr, 0);
                return;
            }
            // The request must be in the record before the program is called, since the program
            // may accept or reject it within the callback.
            MakeChannel(to, name)->request = request;
            info.events.onPeerOpen(name, info.filterHandle, request, caps,
                                   ReportedSessionId(*to->hub), data, length, info.clientData);
        },
    .onClose =
        [](KbzListener*, void* clientData) {
            const std::shared_ptr<ListenHub> to = RefListenHub(clientData);
            ListenInfo& info = *to->info;
            ExclLockScope lock(Lock());
            // With a listener on two hubs that the program has closed, the first onClose lowers
            // the count from 2 to 1 and returns. The second brings it to 0, sets closeCalled and
            // calls the program.
            info.openHubs--;
            to->self = nullptr;
            // A listener that is still activated has lost just this hub and lives on, so its
            // program isn't told of a close. The exchange comes last in the condition, so
            // closeCalled stays untouched when an earlier part decides.
            if (info.activated || info.openHubs > 0 || std::exchange(info.closeCalled, true)) {
                return;
            }
            // The program's callback may call back into the forwarder, which would take the lock
            // again. The shared pointer taken above keeps info alive meanwhile.
            lock.Release();
            CallOnClose(&info);
        },
    .onDisconnect =
        [](KbzListener*, int32_t, void* clientData) {
            const std::shared_ptr<ListenHub> to = RefListenHub(clientData);
            const ListenInfo& info = *to->info;
            // Once the program has asked for the close, the loss of the session is no news to it,
            // and onClose follows on its own.
            if (info.activated && !info.closeCalled && info.events.onDisconnect != nullptr) {
                info.events.onDisconnect(info.filterHandle, ReportedSessionId(*to->hub),
                                         info.clientData);
            }
        },
};

// Puts a program's listener on a hub, and tells the server.
void MakeListenHub(const std::shared_ptr<KbzProxyHub>& hub,
                   const std::shared_ptr<ListenInfo>& info) {
    const auto listenHub = std::make_shared<ListenHub>();
    listenHub->hub = hub;
    listenHub->info = info;
    {
        ExclLockScope lock(Lock());
        // Activating a listener and opening a hub's control channel can both lead here for the
        // same pair. The check and the insertion share one locked section, so one of them wins and
        // the other returns.
        const bool there = std::ranges::any_of(
            hub->listenHubs, [&](const auto& other) { return other->info == info; });
        if (!info->activated || there) {
            return;
        }
        listenHub->self = listenHub;
        // Counted before the library is called, so that a close by the program in the meantime
        // waits for this hub's onClose.
        info->openHubs++;
        hub->listenHubs.push_back(listenHub);
    }
    // Made in the hub's instance and with the hub's actual session id, even if the program asked
    // for the wildcard.
    int32_t status = KBZLIB_CreateListenerInstance(hub->instance, 0, hub->kbzSessionId,
                                                   info->name.c_str(), &kListenHubEvents,
                                                   listenHub.get(), &listenHub->listenerHandle);
    if (status == KBZ_SUCCESS) {
        // Held until the ListenHub is destroyed, so the handle outlives the close of the listener.
        KBZLIB_AddRefListener(listenHub->listenerHandle);
        status = KBZLIB_ActivateListener(listenHub->listenerHandle);
    } else {
        KBZ_LOG(KBZ_LOG_WARN,
                "KBZ: Proxy fwd KBZLIB_CreateListenerInstance FAILED,name=%s status=0x%x\n",
                info->name.c_str(), status);
        ExclLockScope lock(Lock());
        // Undoes the registration, as no onClose will come for a listener that wasn't created. A
        // count left at 1 would hold back the program's onClose for good.
        info->openHubs--;
        std::erase(hub->listenHubs, listenHub);
        listenHub->self = nullptr;
        return;
    }
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy fwd listener added for hub=0x%p, name=%s\n",
            static_cast<void*>(hub.get()), info->name.c_str());
    // The server hears the name after the local listener is set up, so that a connection it passes
    // on can find that listener.
    SendControl(hub.get(), KbzProxyCreateListener, KbzProxyBuildName(info->name));
}

// Makes the placeholder whose handle the program will use, and keeps the program's callbacks in a
// ListenInfo. Nothing goes to a hub before FilterActivateListener.
int32_t FilterCreateListener(int32_t sessionId, const char* name, const KbzListenerEvents* events,
                             void* clientData, KbzListener** listener) {
    static constexpr KbzListenerEvents kNothing = {};  // no session ever connects there
    if (events == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzInstance* instance;
    {
        ExclLockScope lock(Lock());
        instance = forwarder.instance;
    }
    const auto info = std::make_shared<ListenInfo>();
    const int32_t status = KBZLIB_CreateListenerInstance(instance, 0, sessionId, name, &kNothing,
                                                         clientData, listener);
    if (status != KBZ_SUCCESS) {
        return status;
    }
    // Released at the end of FilterCloseListener. Until then no other listener can get the same
    // address, which FindListenInfo relies on.
    KBZLIB_AddRefListener(*listener);  // the number by which the program knows it stays its own
    info->sessionId = sessionId;
    info->name = name;
    info->events = *events;
    info->clientData = clientData;
    info->filterHandle = *listener;
    ExclLockScope lock(Lock());
    forwarder.listenInfos.push_back(info);
    return KBZ_SUCCESS;
}

// For programs below interface level 12. Just the three callbacks named here are read from the
// program's table, and the others stay null, so such a program isn't told of disconnects.
int32_t FilterCreateListenerV10(int32_t sessionId, const char* name,
                                const KbzListenerEvents* events, void* clientData,
                                KbzListener** listener) {
    if (events == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    const KbzListenerEvents whole = {.onConnect = events->onConnect,
                                     .onPeerOpen = events->onPeerOpen,
                                     .onClose = events->onClose};
    return FilterCreateListener(sessionId, name, &whole, clientData, listener);
}

int32_t FilterCreateListenerBySid(const int32_t* sessionId, const char* name,
                                  const KbzListenerEvents* events, void* clientData,
                                  KbzListener** listener) {
    // Unlike FilterCreateListener, this takes a concrete session id. The wildcard and 0 are
    // refused.
    if (sessionId == nullptr || *sessionId <= 0) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to create listener. Invalid kbz session id (<=0)  %d\n",
                sessionId != nullptr ? *sessionId : 0);
        return KBZ_INVALID_ARGUMENT;
    }
    return FilterCreateListener(*sessionId, name, events, clientData, listener);
}

// The placeholder is activated first, then a listener is put on the hubs that match. A hub where
// that fails is logged there, and the call still succeeds.
int32_t FilterActivateListener(KbzListener* filterHandle) {
    const int32_t status = KBZLIB_ActivateListener(filterHandle);
    const std::shared_ptr<ListenInfo> info = FindListenInfo(filterHandle);
    if (status != KBZ_SUCCESS || info == nullptr) {
        return status;
    }
    std::vector<std::shared_ptr<KbzProxyHub>> hubs;
    {
        ExclLockScope lock(Lock());
        // Set in the same locked section that collects the hubs. A hub without a control channel
        // is left out here and gets the listener from OnControlOpened, which looks for activated
        // ones.
        info->activated = true;
        for (const auto& hub : forwarder.hubs) {
            if (hub->control != nullptr && Matches(*info, *hub)) {
                hubs.push_back(hub);
            }
        }
    }
    for (const auto& hub : hubs) {
        MakeListenHub(hub, info);
    }
    return KBZ_SUCCESS;
}

// Closes the placeholder and then the listeners on the hubs. The program's onClose comes from this
// call if no hub listener is open, and otherwise from the last hub's callback.
int32_t FilterCloseListener(KbzListener* filterHandle) {
    const std::shared_ptr<ListenInfo> info = FindListenInfo(filterHandle);
    const int32_t status = KBZLIB_CloseListener(filterHandle);
    if (status != KBZ_SUCCESS || info == nullptr) {
        return status;
    }
    std::vector<std::shared_ptr<ListenHub>> listenHubs;
    bool closed;
    {
        ExclLockScope lock(Lock());
        // From here MakeListenHub refuses this listener, so the list gathered below can't miss one
        // that is added later.
        info->activated = false;
        for (const auto& hub : forwarder.hubs) {
            for (const auto& listenHub : hub->listenHubs) {
                if (listenHub->info == info) {
                    listenHubs.push_back(listenHub);
                }
            }
        }
        // With openHubs at 0, closeCalled becomes true and closed tells whether this call was
        // first. With openHubs at 2 the exchange isn't reached, and the onClose of the hubs'
        // listeners takes over.
        closed = info->openHubs == 0 && !std::exchange(info->closeCalled, info->openHubs == 0);
        std::erase(forwarder.listenInfos, info);
    }
    for (const auto& listenHub : listenHubs) {
        // The server is told first, so that it can stop offering the name before the listener here
        // goes away.
        SendControl(listenHub->hub.get(), KbzProxyCloseListener, KbzProxyBuildName(info->name));
        KBZLIB_CloseListener(listenHub->listenerHandle);
    }
    if (closed) {
        CallOnClose(info.get());
    }
    // Comes after the callback above, which still passes this handle to the program.
    KBZLIB_ReleaseListener(filterHandle);
    return KBZ_SUCCESS;
}

// The channel must belong to the given listener on some hub. That hub is then told, so that the
// server can apply the same feature name at its end.
int32_t FilterSetFeatureName(KbzListener* filterHandle, KbzChannel* channel,
                             const char* featureName) {
    std::shared_ptr<ListenHub> found;
    {
        ExclLockScope lock(Lock());
        for (const auto& hub : forwarder.hubs) {
            for (const auto& listenHub : hub->listenHubs) {
                for (const auto& other : listenHub->channels) {
                    if (listenHub->info->filterHandle == filterHandle && other->handle == channel) {
                        found = listenHub;
                    }
                }
            }
        }
    }
    if (found == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Could not find Listener to send control message\n");
        return KBZ_FAILURE;
    }
    const int32_t status = KBZLIB_SetFeatureName(filterHandle, channel, featureName);
    // One byte longer than the longest name, for the terminating zero.
    char name[KBZ_MAX_CHANNEL_NAME + 1];
    // The server gets the channel's name rather than its number in this message, so the name is
    // read back from the library. If that fails the server isn't told, but the result stays that
    // of the local call.
    if (status == KBZ_SUCCESS && KBZLIB_GetChannelName(channel, name, sizeof name) == KBZ_SUCCESS) {
        SendControl(found->hub.get(), KbzProxyFeatureName, KbzProxyBuildNames(name, featureName));
    }
    return status;
}

// An unknown session is answered with kOtherPlatformSession, which is a valid reply for the
// program rather than an error code.
int32_t FilterGetPlatformId(const int32_t* sessionId) {
    const std::shared_ptr<KbzProxyHub> hub = sessionId != nullptr ? FindHub(*sessionId) : nullptr;
    if (hub == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to get platform id. Failed to find instance handle.\n");
        return kOtherPlatformSession;
    }
    return KbzGetPlatformIdOnInstance(hub->instance, sessionId);
}

bool FilterCompareSerializedId(const int32_t* sessionId, const char* serializedId) {
    const std::shared_ptr<KbzProxyHub> hub = sessionId != nullptr ? FindHub(*sessionId) : nullptr;
    // A hub without a serialized id matches nothing, not even an empty string.
    return hub != nullptr && !hub->serializedId.empty() && serializedId != nullptr &&
           hub->serializedId == serializedId;
}

// ---- Group message channels ------------------------------------------------------------------

int32_t FilterOpenMsgChannel(const int32_t* sessionId, const KbzMsgChannelEvents* events,
                             void* clientData, KbzMsgChannelDesc desc) {
    const std::shared_ptr<KbzProxyHub> hub = sessionId != nullptr ? FindHub(*sessionId) : nullptr;
    if (hub == nullptr || events == nullptr || !KbzMsgChannelDesc_IsValid(desc)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Opening msg channel failed due to wrong Session ID - %d\n",
                sessionId != nullptr ? *sessionId : 0);
        return KBZ_FAILURE;
    }
    KbzMsgOpenRequest request = {
        .sessionId = static_cast<uint32_t>(*sessionId), .desc = desc, .nodeId = hub->nodeId};
    {
        auto channel = std::make_unique<KbzMsgChannel>();
        channel->sessionId = *sessionId;
        channel->desc = desc;
        channel->events = *events;
        channel->clientData = clientData;
        channel->nodeId = hub->nodeId;
        ExclLockScope lock(Lock());
        // The record is stored before the request is sent, as the answer may be handled on another
        // thread before SendControl returns.
        request.reqId = ++hub->lastReqId;
        hub->ownMsgChannels.push_back({request.reqId, std::move(channel)});
    }
    const int32_t status =
        SendControl(hub.get(), KbzProxyMsgChannel,
                    KbzProxyBuildBody(KbzMsgChannelOpenRequest, &request, sizeof request));
    if (status == KBZ_SUCCESS) {
        return KBZ_SUCCESS;
    }
    ExclLockScope lock(Lock());
    // Without a request there will be no answer, so the record goes again and onOpen isn't called.
    // The number finds it, as the program has no handle yet.
    std::erase_if(hub->ownMsgChannels,
                  [&](const OwnMsgChannel& own) { return own.reqId == request.reqId; });
    return KBZ_FAILURE;
}

// The hub of a message channel that a program names, which may be gone.
std::shared_ptr<KbzProxyHub> FindMsgChannel(const KbzMsgChannel* channel, KbzMsgChannel* copy) {
    ExclLockScope lock(Lock());
    for (const auto& hub : forwarder.hubs) {
        for (const OwnMsgChannel& own : hub->ownMsgChannels) {
            if (own.channel.get() == channel) {
                *copy = *channel;
                return hub;
            }
        }
    }
    return nullptr;
}

int32_t FilterCloseMsgChannel(KbzMsgChannel* channel) {
    KbzMsgChannel closed;
    const std::shared_ptr<KbzProxyHub> hub = FindMsgChannel(channel, &closed);
    if (hub == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Could not find msg channel (0x%p) to close\n",
                static_cast<void*>(channel));
        return KBZ_FAILURE;
    }
    {
        ExclLockScope lock(Lock());
        // This frees the channel, so the message below takes its ids from the copy. The handle is
        // gone even if sending then fails.
        std::erase_if(hub->ownMsgChannels,
                      [&](const OwnMsgChannel& own) { return own.channel.get() == channel; });
    }
    const KbzMsgClose request = {static_cast<uint32_t>(closed.sessionId), closed.msgChannelId};
    return SendControl(hub.get(), KbzProxyMsgChannel,
                       KbzProxyBuildBody(KbzMsgChannelClose, &request, sizeof request));
}

int32_t FilterSendMsgChannel(KbzMsgChannel* channel, uint64_t group, const void* data,
                             uint32_t length) {
    KbzMsgChannel from;
    const std::shared_ptr<KbzProxyHub> hub = FindMsgChannel(channel, &from);
    if (hub == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Did not find msg channel to send data\n");
        return KBZ_FAILURE;
    }
    // A channel whose open hasn't been answered has no id from the server yet, so there is nothing
    // to name as the source.
    if (from.state != KbzMsgChannel::Open) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) State of channel is incorrect to send data. State - %d\n",
                static_cast<int>(from.state));
        return KBZ_FAILURE;
    }
    // The data follows this struct directly, and length counts just that data. The channel's id
    // fills both source fields.
    const KbzMsgSendRequest request = {
        .sessionId = static_cast<uint32_t>(from.sessionId),
        .srcMsgChannelId = from.msgChannelId,
        .group = group,
        .reserved = 0,
        .desc = from.desc,
        .zero = 0,
        .nodeId = from.nodeId,
        .srcMsgChannelId2 = from.msgChannelId,
        .length = length,
    };
    return SendControl(hub.get(), KbzProxyMsgChannel,
                       KbzProxyBuildBody(KbzMsgChannelSendRequest, &request, sizeof request,
                                         {static_cast<const uint8_t*>(data), length}));
}

// Looks at the program's own channels first and then at senders known from earlier deliveries. A
// remote channel that has sent nothing to this hub is not found.
int32_t FilterGetMsgChannelInfo(const int32_t* sessionId, uint64_t msgChannelId,
                                KbzMsgChannelInfo* info) {
    const std::shared_ptr<KbzProxyHub> hub = sessionId != nullptr ? FindHub(*sessionId) : nullptr;
    if (hub == nullptr || info == nullptr) {
        return KBZ_FAILURE;
    }
    ExclLockScope lock(Lock());
    for (const OwnMsgChannel& own : hub->ownMsgChannels) {
        if (own.channel->msgChannelId == msgChannelId) {
            *info = {.sessionId = *sessionId,
                     .desc = own.channel->desc,
                     .nodeId = own.channel->nodeId,
                     .msgChannelId = msgChannelId};
            return KBZ_SUCCESS;
        }
    }
    for (const KbzMsgChannelInfo& known : hub->knownSources) {
        if (known.msgChannelId == msgChannelId) {
            *info = known;
            return KBZ_SUCCESS;
        }
    }
    // Logging is done without the lock.
    lock.Release();
    KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Could not find the msg channel to get info\n");
    return KBZ_FAILURE;
}

// Matches the answer to its request by number and reports the result to the program. The server's
// channel id is stored first, so that the program can send from within onOpen.
void OnOpenResponse(KbzProxyHub* hub, const KbzMsgOpenResponse& response) {
    const bool accepted = response.accepted == 1;
    KbzMsgChannel* channel = nullptr;
    KbzMsgChannel copy;
    {
        ExclLockScope lock(Lock());
        for (const OwnMsgChannel& own : hub->ownMsgChannels) {
            // Requiring the Opening state means that a repeated answer to the same request changes
            // nothing and causes no second callback.
            if (own.reqId == response.reqId && own.channel->state == KbzMsgChannel::Opening) {
                channel = own.channel.get();
                channel->msgChannelId = response.msgChannelId;
                channel->state = accepted ? KbzMsgChannel::Open : KbzMsgChannel::Closed;
                copy = *channel;
            }
        }
    }
    // The record may be gone, or the answer may be a repeated one.
    if (channel == nullptr) {
        return;
    }
    if (copy.events.onOpen != nullptr) {
        copy.events.onOpen(channel, accepted ? 0 : 1, copy.msgChannelId, copy.clientData);
    }
    // A refused channel is removed after the callback, so the handle passed to onOpen is still
    // valid during it. Another look-up is needed because the program may have closed it there.
    if (!accepted) {
        ExclLockScope lock(Lock());
        std::erase_if(hub->ownMsgChannels,
                      [&](const OwnMsgChannel& own) { return own.channel.get() == channel; });
    }
}

// Notes who sent the message, then passes the data to the one channel it is meant for. The data
// lies in the control message and isn't copied.
void OnDeliver(KbzProxyHub* hub, const KbzMsgDeliver& deliver, std::span<const uint8_t> data) {
    KbzMsgChannel* target = nullptr;
    KbzMsgChannel copy;
    {
        ExclLockScope lock(Lock());
        const uint64_t from = deliver.srcMsgChannelId;
        const bool known =
            std::ranges::any_of(
                hub->ownMsgChannels,
                [&](const auto& own) { return own.channel->msgChannelId == from; }) ||
            std::ranges::any_of(hub->knownSources,
                                [&](const auto& info) { return info.msgChannelId == from; });
        // When the list is full a new sender isn't recorded. Its messages are still delivered, but
        // FilterGetMsgChannelInfo won't know it.
        if (!known && hub->knownSources.size() < kKbzMaxMsgChannels) {
            hub->knownSources.push_back({.sessionId = hub->kbzSessionId,
                                         .desc = deliver.desc,
                                         .nodeId = deliver.nodeId,
                                         .msgChannelId = from});
        }
        for (const OwnMsgChannel& own : hub->ownMsgChannels) {
            // A channel doesn't get its own messages back, and one that isn't open gets none.
            if (own.channel->msgChannelId == deliver.targetMsgChannelId &&
                own.channel->state == KbzMsgChannel::Open && deliver.targetMsgChannelId != from) {
                target = own.channel.get();
                copy = *target;
            }
        }
    }
    // Called with the copied callbacks after the lock is released, so the program may send or
    // close from here.
    if (target != nullptr && copy.events.onRecv != nullptr) {
        copy.events.onRecv(target, deliver.group, deliver.srcMsgChannelId, data.data(),
                           static_cast<uint32_t>(data.size()), copy.clientData);
    }
}

// Returns false for a message that should be logged as corrupt. A kind that isn't known is logged
// here and counts as valid.
bool OnMsgChannel(KbzProxyHub* hub, std::span<const uint8_t> payload) {
    uint32_t kind;
    if (!KbzProxyParseBody(payload, &kind)) {
        return false;
    }
    const std::span<const uint8_t> body = payload.subspan(sizeof kind);
    // A message for another session than the hub's is treated as corrupt. The answer to an open
    // isn't checked this way, as its request number identifies it.
    const auto ours = [&](uint32_t sessionId) {
        return static_cast<int32_t>(sessionId) == hub->kbzSessionId;
    };
    if (kind == KbzMsgChannelOpenResponse) {
        KbzMsgOpenResponse response;
        if (!KbzProxyParseBody(body, &response)) {
            return false;
        }
        OnOpenResponse(hub, response);
    } else if (kind == KbzMsgChannelClose) {
        KbzMsgClose closed;
        if (!KbzProxyParseBody(body, &closed) || !ours(closed.sessionId)) {
            return false;
        }
        ExclLockScope lock(Lock());
        // Forgets a remote sender. The program's own channels are not touched by the server's
        // close message.
        std::erase_if(hub->knownSources, [&](const KbzMsgChannelInfo& info) {
            return info.msgChannelId == closed.msgChannelId;
        });
    } else if (kind == KbzMsgChannelDeliver) {
        KbzMsgDeliver deliver;
        // The length must equal the number of bytes after the struct, neither less nor more: with
        // 10 bytes following, just 10 is accepted. The subtraction comes last, after the body was
        // found to hold the struct.
        if (!KbzProxyParseBody(body, &deliver) || !ours(deliver.sessionId) ||
            !KbzMsgChannelDesc_IsValid(deliver.desc) ||
            deliver.length != body.size() - sizeof deliver) {
            return false;
        }
        OnDeliver(hub, deliver, body.subspan(sizeof deliver));
    } else {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Got unknown msg type - %d\n", static_cast<int>(kind));
    }
    return true;
}

// ---- The control channel ---------------------------------------------------------------------

void OnSendComplete(KbzProxyHub* hub, uint64_t ref) {
    const auto channel =
        FindChannel(hub, [&](const FwdChannel& other) { return other.channelRef == ref; });
    // Messages can arrive after the channel was finished or withdrawn. Numbers aren't reused, so
    // they can't hit a newer channel.
    if (channel == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Proxy fwd got msgSendComplete for non-existing channel ref 0x%lx\n", ref);
        return;
    }
    FwdChannel::Completion done;
    {
        ExclLockScope lock(Lock());
        if (channel->held.empty()) {
            channel->credits++;
            return;
        }
        done = channel->held.front();
        channel->held.pop_front();
    }
    Deliver(*channel, KBZ_SUCCESS, done);
}

// Called for the server's message and by TearDown. The exchange makes a second call do nothing,
// and if the local end is still open its onClose finishes the channel later.
void RemoteClosed(const std::shared_ptr<FwdChannel>& channel) {
    bool finish;
    {
        ExclLockScope lock(Lock());
        finish = !std::exchange(channel->remotelyClosed, true) && channel->locallyClosed;
    }
    if (finish) {
        FinishClose(channel);
    }
}

// Handles one message from the server. A corrupt one is logged and dropped, and the control
// channel stays open.
void OnControlMessage(const std::shared_ptr<KbzProxyHub>& owner, std::span<const uint8_t> bytes) {
    KbzProxyHub* const hub = owner.get();
    const std::optional<KbzProxyMsg> message = KbzProxyParseMsg(bytes);
    bool valid = message.has_value();
    if (valid) {
        switch (message->type) {
            case KbzProxyVersionMsg: {
                ExclLockScope lock(Lock());
                hub->peerVersion = message->version;
                // Version 1 turns waiting for the server off for channels made from now on.
                // Version 2 leaves the configured value as it is.
                hub->syncSendComplete &= message->version > 1;
                break;
            }
            case KbzProxySendComplete:
            case KbzProxyClosed:
                // Both types carry just a channel number, so they share the parsing. For a close,
                // a number that finds no channel is ignored without a log entry, since the channel
                // may have ended already.
                if (const auto ref = KbzProxyParseRef(message->payload); !ref.has_value()) {
                    valid = false;
                } else if (message->type == KbzProxySendComplete) {
                    OnSendComplete(hub, *ref);
                } else if (const auto channel = FindChannel(hub, [&](const FwdChannel& other) {
                               return other.channelRef == *ref;
                           })) {
                    RemoteClosed(channel);
                }
                break;
            case KbzProxyMsgChannel:
                valid = OnMsgChannel(hub, message->payload);
                break;
            default:
                KbzProxyLogUnhandled("fwd", *message);
                break;
        }
    }
    if (!valid) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy fwd GOT CORRUPT CONTROL MESSAGE\n");
    }
}

void OnControlNotOpened(int32_t status) {
    KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy fwd control OnChannelOpenedCb FAILED, status: 0x%X\n",
            static_cast<uint32_t>(status));
}

// Entered with the lock held, and must release it before calling the program or the library. The
// matching listeners are collected first, as shared pointers that stay valid if the program closes
// one meanwhile.
void OnControlOpened(const std::shared_ptr<KbzProxyHub>& hub, ExclLockScope* lock) {
    std::vector<std::shared_ptr<ListenInfo>> infos;
    for (const auto& info : forwarder.listenInfos) {
        if (info->activated && Matches(*info, *hub)) {
            infos.push_back(info);
        }
    }
    lock->Release();
    if (hub->onConnected != nullptr) {
        hub->onConnected(hub->onConnectedData, hub->kbzSessionId);
    }
    // Goes out before the first listener name.
    SendControl(hub.get(), KbzProxyVersionMsg, {});
    for (const auto& info : infos) {
        MakeListenHub(hub, info);
    }
}

// The client data on the control channel is the hub itself, so the Ref that takes a KbzProxyHub
// belongs here, not the one for channels.
constexpr KbzChannelEvents kControlEvents =
    KbzProxyControlEvents<KbzProxyHub, Ref, Lock, OnControlNotOpened, OnControlOpened,
                          OnControlMessage>();

// When the hub's session connects on the control channel's name, this end opens the channel. The
// hub is passed on as client data, and what follows is up to kControlEvents.
constexpr KbzListenerEvents kControlListenerEvents = {
    .onConnect =
        [](const char* name, KbzListener* listener, void* connection, uint32_t, int32_t,
           void* clientData) {
            uint32_t channelId;
            const int32_t status = KBZLIB_OpenChannel(listener, name, connection, &kControlEvents,
                                                      1, 0, 0, nullptr, 0, clientData, &channelId);
            if (status != KBZ_SUCCESS) {
                KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy fwd KBZLIB_OpenChannel FAILED, status=0x%x\n",
                        status);
            }
        },
};

// ---- Hubs ------------------------------------------------------------------------------------

// The hub is out of the list.
void TearDown(const std::shared_ptr<KbzProxyHub>& hub) {
    KbzChannel* control;
    std::vector<std::shared_ptr<ListenHub>> listenHubs;
    {
        ExclLockScope lock(Lock());
        // Must come before KBZLIB_Uninit. The onClose callbacks then see that there is no control
        // channel and finish at once, instead of waiting for a server message that can't come any
        // more.
        control = std::exchange(hub->control, nullptr);
        listenHubs = hub->listenHubs;
    }
    if (control != nullptr) {
        KBZLIB_CloseChannel(control, KBZ_CHANNEL_CLOSE_NORMAL);
        KBZLIB_ReleaseChannel(control);
    }
    // Null if creating the instance is what failed in KBZPRXY_ConnectHub.
    if (hub->instance != nullptr) {
        KBZLIB_Uninit(hub->instance);  // with the last callbacks of all its channels
    }
    for (const auto& listenHub : listenHubs) {
        std::vector<std::shared_ptr<FwdChannel>> channels;
        {
            ExclLockScope lock(Lock());
            // A copy, because finishing a channel erases it from the list that would otherwise be
            // walked here.
            channels = listenHub->channels;
        }
        for (const auto& channel : channels) {
            // Finishes channels that had closed locally earlier and were still waiting for the
            // server.
            RemoteClosed(channel);
            // The program's answer would no longer find the hub.
            ExclLockScope lock(Lock());
            KbzOpenChan* const request = std::exchange(channel->request, nullptr);
            lock.Release();
            if (request != nullptr) {
                KBZLIB_RejectChannel(request, 0, nullptr, 0);
                DropChannel(channel);
            }
        }
    }
    // Declared before the lock, so the channels are destroyed after it is released. The copy of
    // listenHubs above does the same for the ListenHubs, whose destructor calls the library.
    std::vector<OwnMsgChannel> msgChannels;
    ExclLockScope lock(Lock());
    // Breaks the cycle between the hub and its ListenHubs, without which neither would be freed.
    hub->listenHubs.clear();
    msgChannels.swap(hub->ownMsgChannels);
}

}  // namespace

// Version 2.0 is level 20 in KBZPRXY_GetIntf, at which the whole set of functions is replaced.
int32_t KBZPRXY_GetVersion(KbzVersion* version) {
    if (version == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *version = {2, 0};
    return KBZ_SUCCESS;
}

// The library fills the table first, then the functions that have to know about hubs are put over
// it. Whatever isn't replaced goes straight to the library.
int32_t KBZPRXY_GetIntf(const KbzVersion* version, KbzIntf* intf) {
    const int32_t status = KBZLIB_GetIntf(0, version, intf);
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy fwd KBZPRXY_GetIntf, KBZLIB_GetIntf FAILED\n");
        return status;
    }
    // Version 1.5 gives 15 and version 2.0 gives 20. Entries above the program's level are not
    // written here, so they stay as the library left them.
    const int level = version->major * 10 + version->minor;
    intf->CreateListenerInstance = level < 12 ? FilterCreateListenerV10 : FilterCreateListener;
    intf->ActivateListener = FilterActivateListener;
    intf->CloseListener = FilterCloseListener;
    intf->OpenChannel = KBZPRXY_OpenChannel;
    intf->AcceptChannel = KBZPRXY_AcceptChannel;
    intf->RejectChannel = KBZPRXY_RejectChannel;
    if (level >= 12) {
        intf->GetInfo = KBZPRXY_GetInfo;
    }
    if (level >= 14) {
        intf->SetFeatureName = FilterSetFeatureName;
    }
    if (level >= 15) {
        intf->CreateListener = FilterCreateListenerBySid;
        intf->GetPlatformIdFromKbzSessionId = FilterGetPlatformId;
    }
    if (level >= 20) {
        intf->OpenMsgChannel = FilterOpenMsgChannel;
        intf->CloseMsgChannel = FilterCloseMsgChannel;
        intf->SendMsgChannel = FilterSendMsgChannel;
        intf->GetMsgChannelInfo = FilterGetMsgChannelInfo;
        intf->CompareSerializedIdToKbzSessionId = FilterCompareSerializedId;
    }
    return KBZ_SUCCESS;
}

int32_t KBZPRXY_InitClient(const KbzVersion* version, KbzIntf* intf,
                           KbzSendCompleteFn* sendComplete, KbzRecvCompleteFn* recvComplete) {
    if (intf == nullptr || sendComplete == nullptr || recvComplete == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    {
        ExclLockScope lock(Lock());
        if (forwarder.started || forwarder.stopping) {
            lock.Release();
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: KBZPRXY_InitClient called when initiated\n");
            return KBZ_FAILURE;
        }
    }
    // Done before the instance is created, so an unsupported version leaves nothing to undo.
    int32_t status = KBZPRXY_GetIntf(version, intf);
    if (status != KBZ_SUCCESS) {
        return status;
    }
    KbzInstance* instance;
    // This instance carries the placeholder listeners. The hubs' traffic runs in instances of
    // their own.
    status = KBZLIB_Init({.flags = KBZ_INIT_MAIN | KBZ_INIT_NO_NATIVE_PEER, .name = "prxy-fwd"},
                         &instance);
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy fwd KBZPRXY_InitClient KBZLIB_Init FAILED\n");
        return status;
    }
    *sendComplete = KBZLIB_SessionTransportSendComplete;
    *recvComplete = KBZLIB_SessionTransportRecvComplete;
    ExclLockScope lock(Lock());
    forwarder.instance = instance;
    // Set together with the instance in one locked section. KBZPRXY_ConnectHub refuses hubs until
    // then.
    forwarder.started = true;
    return KBZ_SUCCESS;
}

// The pointer handed out is owned by the forwarder's list. It is valid until KBZPRXY_DisconnectHub
// or KBZPRXY_UninitClient, and stays null on failure. Success means that the session was started;
// onConnected tells when the control channel is open.
int32_t KBZPRXY_ConnectHub(const KbzHubParams& params, KbzProxyHub** hub) {
    *hub = nullptr;
    const auto created = std::make_shared<KbzProxyHub>();
    created->nodeId = params.nodeId;
    created->kbzSessionId = params.kbzSessionId;
    created->hubPlatformSid = params.hubPlatformSid;
    created->serializedId = params.serializedId;
    created->onConnected = params.onConnected;
    created->onConnectedData = params.onConnectedData;
    created->syncSendComplete = ConfigDB_GetBool(true, "%s.%s", "kbz", "proxySyncSendComplete");
    {
        ExclLockScope lock(Lock());
        // Checked in the same locked section that adds the hub, so KBZPRXY_UninitClient either
        // finds the hub in the list or prevents its being added.
        if (!forwarder.started) {
            return KBZ_FAILURE;
        }
        forwarder.hubs.push_back(created);  // its callbacks find it there
    }
    static constexpr KbzSessionEvents kSessionEvents = {
        .onError =
            [](KbzSession* session, int32_t status, void*) {
                KBZ_LOG(KBZ_LOG_DEBUG,
                        "KBZ: (DEBUG) Proxy fwd SessionOnError callback called, status=%d\n",
                        status);
                // Ends the session, but not the hub, which stays listed until it is disconnected.
                KBZLIB_CloseSession(session, {.config = KBZ_CLOSE_AT_ONCE});
            },
    };
    // Having its own instance lets TearDown end this hub's channels without touching those of
    // others. Session 3 on node 7 gives the name prxy-fwd-3-7.
    int32_t status = KBZLIB_Init(
        {.name = Str_AsprintfOrPanic("prxy-fwd-%u-%u", static_cast<uint32_t>(params.kbzSessionId),
                                     params.nodeId)},
        &created->instance);
    if (status == KBZ_SUCCESS) {
        status = KBZLIB_OpenSession(created->instance, params.transport, params.kbzSessionId,
                                    kSessionEvents, created.get(), &created->session);
    }
    // From here each step runs only if the ones before it succeeded, and the first failure is the
    // status returned.
    if (status == KBZ_SUCCESS) {
        status = KBZLIB_CreateListenerInstance(created->instance, 0, params.kbzSessionId,
                                               KbzProxyControlChannelName(params.nodeId).c_str(),
                                               &kControlListenerEvents, created.get(),
                                               &created->controlListener);
    }
    if (status == KBZ_SUCCESS) {
        // The control listener must be active before the session starts, or the connect event that
        // opens the control channel could be missed.
        status = KBZLIB_ActivateListener(created->controlListener);
    }
    if (status == KBZ_SUCCESS) {
        status = KBZLIB_StartSession(created->session);
    }
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy fwd KBZLIB_OpenSession FAILED\n");
        // Takes the hub off the list and undoes whatever steps were completed.
        KBZPRXY_DisconnectHub(created.get());
        return status;
    }
    *hub = created.get();
    return KBZ_SUCCESS;
}

// Ends the hub together with its channels, and returns after their last callbacks have been made.
// The pointer must not be used afterwards.
int32_t KBZPRXY_DisconnectHub(KbzProxyHub* hub) {
    std::shared_ptr<KbzProxyHub> removed;
    {
        ExclLockScope lock(Lock());
        const auto it = std::ranges::find(forwarder.hubs, hub, &std::shared_ptr<KbzProxyHub>::get);
        if (it != forwarder.hubs.end()) {
            // Taking the hub out under the lock gives the teardown to a single caller. A second
            // call with the same pointer finds nothing and fails. The moved pointer keeps the hub
            // alive until TearDown is done.
            removed = std::move(*it);
            forwarder.hubs.erase(it);
        }
    }
    if (removed == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy fwd DisconnectHub: bad handle\n");
        return KBZ_FAILURE;
    }
    TearDown(removed);
    return KBZ_SUCCESS;
}

// Calling this when nothing is started succeeds and does nothing.
int32_t KBZPRXY_UninitClient() {
    std::vector<std::shared_ptr<KbzProxyHub>> hubs;
    KbzInstance* instance;
    {
        ExclLockScope lock(Lock());
        if (!forwarder.started) {
            return KBZ_SUCCESS;
        }
        forwarder.started = false;
        forwarder.stopping = true;
        // Empties the list in one step, so that a KBZPRXY_DisconnectHub at the same time can't
        // tear down the same hub.
        hubs.swap(forwarder.hubs);
        instance = std::exchange(forwarder.instance, nullptr);
    }
    for (const auto& hub : hubs) {
        TearDown(hub);
    }
    // Comes after the hubs, whose callbacks still pass placeholder handles of this instance to the
    // programs.
    KBZLIB_Uninit(instance);
    ExclLockScope lock(Lock());
    forwarder.stopping = false;
    return KBZ_SUCCESS;
}

// The buffer serves both ways: its first four bytes hold the session id that selects the hub, and
// the hub's instance then gets the same buffer for the result.
int32_t KBZPRXY_GetInfo(uint32_t type, uint32_t id, void* buffer, uint32_t size, void* extra) {
    int32_t sessionId;
    if (buffer == nullptr || size < sizeof sessionId) {
        return KBZ_INVALID_ARGUMENT;
    }
    // Copied by bytes, as the caller's buffer need not be aligned for an integer.
    memcpy(&sessionId, buffer, sizeof sessionId);
    const std::shared_ptr<KbzProxyHub> hub = FindHub(sessionId);
    return hub != nullptr ? KbzGetInfoOnInstance(hub->instance, type, id, buffer, size, extra)
                          : static_cast<int32_t>(type == KBZ_INFO_SESSION ? KBZ_INVALID_STATE
                                                                          : KBZ_INVALID_ARGUMENT);
}
