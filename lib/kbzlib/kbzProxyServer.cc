// Proxy server: a listener of a node stands twice, on the main instance and on the node's own. So
// does each channel: whichever end opens it, the server accepts it paused, opens its twin on the
// other side, and lets the opener go on when that is open. A close on one side closes the other.
//
// The server's lock guards all records and is never held in a call of the library. A record lives
// until its last callback has run; handles of the library are kept by a reference of their own.
#include <algorithm>
#include <cstring>
#include <list>

#include "lib/kbzlib/kbzProxy.h"
#include "lib/kbzlib/kbzProxyControl.h"
#include "lib/kbzlib/kbzProxyMsg.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/lock/lockRanks.h"
#include "lib/string/str.h"

namespace {

enum Side { Prxy = 0, Main = 1 };
Side Other(Side side) { return side == Prxy ? Main : Prxy; }
const char* SideName(Side side) { return side == Prxy ? "prxy" : "main"; }

// A node's word alone fills these.
constexpr size_t kMaxPendingRefs = 1024;
constexpr size_t kMaxListeners = 1024;
constexpr uint64_t kMaxGroupBacklog = 16 << 20;  // bytes, for a node that is slow to read

struct Listener;

// A channel and its twin.
struct Pair {
    struct End {
        Pair* pair = nullptr;
        Side side = Prxy;
        enum { Unopened, Opening, Open, Closed } state = Unopened;
        KbzChannel* handle = nullptr;  // referenced until the pair is gone
        uint32_t channelId = 0;
        std::optional<uint32_t> closeWanted;  // a reason, for when it's open
    };
    Pair() {
        for (const Side side : {Prxy, Main}) {
            ends[side].pair = this;
            ends[side].side = side;
        }
    }
    ~Pair() {
        for (const End& end : ends) {
            if (end.handle != nullptr) {
                KBZLIB_ReleaseChannel(end.handle);
            }
        }
    }

    std::shared_ptr<Pair> self;  // until both ends are closed
    std::shared_ptr<Listener> listener;
    std::string name;
    End ends[2];
    Side openedFrom = Prxy;
    uint32_t priority = 1;
    std::vector<uint8_t> initialData;
    std::optional<uint64_t> channelRef;  // the node's name for its channel
    bool syncSendComplete = true;
};

struct Listener {
    struct End {
        Listener* listener = nullptr;
        Side side = Prxy;
        KbzListener* token = nullptr;  // referenced
        void* connection = nullptr;    // null until the session is there
        bool open = false;             // its onClose is still to come
    };
    ~Listener() {
        for (const End& end : ends) {
            if (end.token != nullptr) {
                KBZLIB_ReleaseListener(end.token);
            }
        }
    }

    std::shared_ptr<Listener> self;  // while a side is open
    std::shared_ptr<KbzProxyNode> node;
    std::string name;
    bool control = false;
    bool failed = false;  // accepts no more channels
    End ends[2];
    std::vector<std::shared_ptr<Pair>> pairs;
};

struct PendingRef {
    std::string listenerName;
    std::string channelName;
    uint64_t channelRef;
    bool syncSendComplete;
};

struct Relay {  // a buffer on its way through
    std::shared_ptr<Pair> pair;
    Side from;
};

}  // namespace

struct KbzProxyNode {
    ~KbzProxyNode() {
        KbzProxyServerDropMsgChannels(this, sessionId);
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: proxy srv node destroyed, session=%u\n",
                static_cast<uint32_t>(sessionId));
    }
    uint32_t nodeId = 0;
    int32_t sessionId = 0;
    KbzInstance* instance = nullptr;
    KbzSession* session = nullptr;
    KbzChannel* control = nullptr;  // referenced
    uint32_t peerVersion = 1;       // until it tells
    std::vector<std::shared_ptr<Listener>> listeners;
    std::deque<PendingRef> pendingRefs;  // of channels that aren't there yet
};

namespace {

struct Server {
    bool started = false;
    bool stopping = false;
    std::vector<std::shared_ptr<KbzProxyNode>> nodes;
    KbzIntf intf[2];  // by side
};
Server server;

MXUserExclLock* Lock() {
    static MXUserExclLock* slot;
    return MXUser_GetOrCreateExclLock(&slot, "kbzproxy_srv", kLeafRank);
}

extern const KbzChannelEvents kPairEvents;
extern const KbzChannelEvents kControlEvents;

// Holds a channel of the library through a call.
class ChannelHold {
  public:
    explicit ChannelHold(KbzChannel* channel) : channel_(channel) {
        if (channel_ != nullptr) {
            KBZLIB_AddRefChannel(channel_);
        }
    }
    ~ChannelHold() {
        if (channel_ != nullptr) {
            KBZLIB_ReleaseChannel(channel_);
        }
    }
    ChannelHold(const ChannelHold&) = delete;
    ChannelHold& operator=(const ChannelHold&) = delete;
    KbzChannel* Get() const { return channel_; }

  private:
    KbzChannel* const channel_;
};

int32_t SendControl(KbzProxyNode* node, KbzProxyMsgType type, std::span<const uint8_t> payload) {
    ExclLockScope lock(Lock());
    const ChannelHold control(node->control);
    lock.Release();
    if (control.Get() == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy srv control message not sent, channel closed\n");
        return KBZ_CLOSED;
    }
    uint32_t kind;
    if (type == KbzProxyMsgChannel && KbzProxyParseBody(payload, &kind) &&
        kind == KbzMsgChannelDeliver) {
        // What other nodes say to the group. Unlike the rest, it may be lost.
        KbzSessionLockScope sessionLock(control.Get()->session->lock.get());
        if (control.Get()->queuedBytes > kMaxGroupBacklog) {
            sessionLock.Release();
            KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv node %u is too slow for its group messages\n",
                    node->nodeId);
            return KBZ_FAILURE;
        }
    }
    return KbzProxySendMsg("srv", control.Get(), type, payload);
}

void SendRef(KbzProxyNode* node, KbzProxyMsgType type, uint64_t channelRef) {
    SendControl(node, type, {reinterpret_cast<const uint8_t*>(&channelRef), sizeof channelRef});
}

// With the lock held: the node may have named the channel before it came.
void TakePendingRef(Pair* pair) {
    std::deque<PendingRef>& pending = pair->listener->node->pendingRefs;
    const auto it = std::ranges::find_if(pending, [&](const PendingRef& ref) {
        return ref.listenerName == pair->listener->name && ref.channelName == pair->name;
    });
    if (!pair->channelRef.has_value() && it != pending.end()) {
        pair->channelRef = it->channelRef;
        pair->syncSendComplete = it->syncSendComplete;
        pending.erase(it);
    }
}

// ---- Channels --------------------------------------------------------------------------------

// An end has had its last callback. The node hears of it once, when both have.
void EndClosed(const std::shared_ptr<Pair>& pair, Side side) {
    const std::shared_ptr<KbzProxyNode> node = pair->listener->node;
    std::optional<uint64_t> toTell;
    {
        ExclLockScope lock(Lock());
        pair->ends[side].state = Pair::End::Closed;
        if (pair->ends[Other(side)].state != Pair::End::Closed || pair->self == nullptr) {
            return;
        }
        TakePendingRef(pair.get());
        toTell = node->peerVersion >= 2 ? pair->channelRef : std::nullopt;
        std::erase(pair->listener->pairs, pair);
        pair->self = nullptr;
    }
    if (toTell.has_value()) {
        SendRef(node.get(), KbzProxyClosed, *toTell);
    }
}

// Closes an end because the other one is closed, or the listener.
void CloseEnd(const std::shared_ptr<Pair>& pair, Side side, uint32_t reason) {
    Pair::End& end = pair->ends[side];
    ExclLockScope lock(Lock());
    const auto state = end.state;
    if (state == Pair::End::Opening) {
        end.closeWanted = reason;  // its handle comes with the open callback
    } else if (state == Pair::End::Unopened) {
        end.state = Pair::End::Closed;  // ConnectPeer, on another thread, must not open it any more
    }
    const ChannelHold handle(state == Pair::End::Open ? end.handle : nullptr);
    lock.Release();
    if (state == Pair::End::Unopened) {
        EndClosed(pair, side);
    } else if (handle.Get() != nullptr) {
        const int32_t status = server.intf[side].CloseChannel(handle.Get(), reason);
        if (status != KBZ_SUCCESS) {
            KBZ_LOG(KBZ_LOG_DEBUG,
                    "KBZ: (DEBUG) Proxy srv KBZLIB_CloseChannel FAILED, status: 0x%x\n", status);
        }
    }
}

void ConnectPeer(const std::shared_ptr<Pair>& pair, Side side) {
    Pair::End& end = pair->ends[side];
    KbzListener* token;
    void* connection;
    {
        ExclLockScope lock(Lock());
        const Listener::End& listenerEnd = pair->listener->ends[side];
        token = listenerEnd.token;
        connection = listenerEnd.connection;
        // Without a session on that side the channel waits for one.
        if (end.state != Pair::End::Unopened || connection == nullptr || token == nullptr) {
            return;
        }
        end.state = Pair::End::Opening;
    }
    const int32_t status = server.intf[side].OpenChannel(
        token, pair->name.c_str(), connection, &kPairEvents, pair->priority, 0, 0,
        pair->initialData.data(), static_cast<uint32_t>(pair->initialData.size()), &end,
        &end.channelId);
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv %s PEER CHANNEL OPEN FAILURE %s\n", SideName(side),
                pair->name.c_str());
        EndClosed(pair, side);
        CloseEnd(pair, Other(side), KBZ_CHANNEL_CLOSE_ERROR);
    }
}

std::shared_ptr<Pair> Ref(Pair* pair) {
    ExclLockScope lock(Lock());
    return pair->self;
}

void OnChannelOpenedCb(KbzChannel* channel, int32_t status, const void* data, uint32_t length,
                       void* clientData) {
    auto* const end = static_cast<Pair::End*>(clientData);
    const std::shared_ptr<Pair> pair = Ref(end->pair);
    const Side side = end->side;
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv OnChannelOpenedCb FAILED, status=0x%X\n",
                static_cast<uint32_t>(status));
        EndClosed(pair, side);
        CloseEnd(pair, Other(side),
                 status == KBZ_CLOSED ? KBZ_CHANNEL_CLOSE_NORMAL : KBZ_CHANNEL_CLOSE_ERROR);
        return;
    }
    KBZLIB_AddRefChannel(channel);
    std::optional<uint32_t> closeWanted;
    bool peerOpen;
    {
        ExclLockScope lock(Lock());
        end->handle = channel;
        end->state = Pair::End::Open;
        closeWanted = end->closeWanted;
        peerOpen = pair->ends[Other(side)].state == Pair::End::Open;
    }
    if (closeWanted.has_value()) {
        CloseEnd(pair, side, *closeWanted);
    } else if (side == pair->openedFrom) {
        server.intf[side].GetChannelPriority(channel, &pair->priority);
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Proxy srv %s OnChannelOpenedCb Ok, name=%s, connect peer\n",
                SideName(side), pair->name.c_str());
        ConnectPeer(pair, Other(side));
    } else if (peerOpen) {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Proxy srv %s OnChannelOpenedCb Ok, name=%s, peer paused\n",
                SideName(side), pair->name.c_str());
        if (server.intf[Other(side)].ResumeChannel(pair->ends[Other(side)].handle, data, length) !=
            KBZ_SUCCESS) {
            KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv peer KBZLIB_ResumeChannel FAILURE name=%s\n",
                    pair->name.c_str());
            CloseEnd(pair, Prxy, KBZ_CHANNEL_CLOSE_ERROR);
            CloseEnd(pair, Main, KBZ_CHANNEL_CLOSE_ERROR);
        }
    }
}

void OnChannelClosedCb(KbzChannel* /*channel*/, uint32_t reason, void* clientData) {
    auto* const end = static_cast<Pair::End*>(clientData);
    const std::shared_ptr<Pair> pair = Ref(end->pair);
    const Side side = end->side;
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv OnChannelClosedCb, reason=%u\n", reason);
    EndClosed(pair, side);
    CloseEnd(
        pair, Other(side),
        reason == KBZ_CHANNEL_CLOSE_NORMAL ? KBZ_CHANNEL_CLOSE_NORMAL : KBZ_CHANNEL_CLOSE_ERROR);
}

void OnChannelRecvCb(KbzChannel* channel, uint32_t flags, void* buffer, uint32_t length,
                     void* clientData) {
    auto* const end = static_cast<Pair::End*>(clientData);
    auto relay = std::make_unique<Relay>(Ref(end->pair), end->side);
    const Side to = Other(end->side);
    ExclLockScope lock(Lock());
    const Pair::End& peer = relay->pair->ends[to];
    const ChannelHold handle(peer.state == Pair::End::Open ? peer.handle : nullptr);
    lock.Release();
    // The buffer goes back when the other side has sent it: a slow side holds back the other.
    if (handle.Get() != nullptr) {
        const int32_t status =
            server.intf[to].Send(handle.Get(), flags, 0, buffer, length, relay.get(), nullptr);
        if (status == KBZ_SUCCESS) {
            (void)relay.release();
            return;
        }
        KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv KBZLIB_Send FAILED, name=%s, status=0x%x\n",
                relay->pair->name.c_str(), status);
    }
    server.intf[end->side].RecvComplete(channel, buffer);
}

void OnChannelSendCompleteCb(KbzChannel* /*channel*/, int32_t /*status*/, void* buffer,
                             uint32_t /*length*/, void* /*clientData*/, void* msgClientData,
                             uint64_t /*messageId*/) {
    const std::unique_ptr<Relay> relay(static_cast<Relay*>(msgClientData));
    Pair& pair = *relay->pair;
    KbzProxyNode* const node = pair.listener->node.get();
    std::optional<uint64_t> toTell;
    {
        ExclLockScope lock(Lock());
        TakePendingRef(&pair);
        if (relay->from == Prxy && pair.syncSendComplete && node->peerVersion > 1) {
            toTell = pair.channelRef;
        }
    }
    if (toTell.has_value()) {
        SendRef(node, KbzProxySendComplete, *toTell);
    }
    server.intf[relay->from].RecvComplete(pair.ends[relay->from].handle, buffer);
}

const KbzChannelEvents kPairEvents = {
    .onOpen = OnChannelOpenedCb,
    .onClose = OnChannelClosedCb,
    .onSendComplete = OnChannelSendCompleteCb,
    .onDelivered = nullptr,
    .onRecv = OnChannelRecvCb,
};

// ---- Listeners -------------------------------------------------------------------------------

std::shared_ptr<Listener> Ref(Listener* listener) {
    ExclLockScope lock(Lock());
    return listener->self;
}

void OnListenerConnectCb(const char* name, KbzListener* /*token*/, void* connection,
                         uint32_t /*caps*/, int32_t /*sessionId*/, void* clientData) {
    auto* const end = static_cast<Listener::End*>(clientData);
    const std::shared_ptr<Listener> listener = Ref(end->listener);
    std::vector<std::shared_ptr<Pair>> pairs;
    {
        ExclLockScope lock(Lock());
        end->connection = connection;
        pairs = listener->pairs;
    }
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv got %s OnListenerConnectCb for name=%s\n",
            SideName(end->side), name);
    for (const auto& pair : pairs) {
        if (pair->openedFrom != end->side &&
            pair->ends[Other(end->side)].state == Pair::End::Open) {
            ConnectPeer(pair, end->side);
        }
    }
}

void OnListenerDisconnectCb(KbzListener* /*token*/, int32_t /*sessionId*/, void* clientData) {
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv got OnListenerDisconnectCb\n");
    ExclLockScope lock(Lock());
    static_cast<Listener::End*>(clientData)->connection = nullptr;
}

void OnListenerPeerOpenCb(const char* name, KbzListener* /*token*/, KbzOpenChan* request,
                          uint32_t /*caps*/, int32_t /*sessionId*/, const void* data,
                          uint32_t length, void* clientData) {
    auto* const end = static_cast<Listener::End*>(clientData);
    const Side side = end->side;
    const std::shared_ptr<Listener> listener = Ref(end->listener);
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv got OnListenerPeerOpenCb for name=%s\n", name);
    uint32_t channelId;
    if (listener->control) {
        server.intf[side].AcceptChannel(request, 0, &kControlEvents, nullptr, 0,
                                        listener->node.get(), &channelId);
        return;
    }
    auto pair = std::make_shared<Pair>();
    {
        ExclLockScope lock(Lock());
        if (!server.started || listener->failed) {
            lock.Release();
            KBZ_LOG(KBZ_LOG_DEBUG,
                    "KBZ: (DEBUG) Proxy srv listener had previous error, reject this channel\n");
            server.intf[side].RejectChannel(request, 0, nullptr, 0);
            return;
        }
        pair->self = pair;
        pair->listener = listener;
        pair->name = name;
        pair->openedFrom = side;
        const auto* const bytes = static_cast<const uint8_t*>(data);
        pair->initialData.assign(bytes, bytes + length);
        pair->ends[side].state = Pair::End::Opening;
        listener->pairs.push_back(pair);
        if (side == Prxy) {
            TakePendingRef(pair.get());
        }
    }
    const int32_t status = server.intf[side].AcceptChannel(
        request, KBZ_ACCEPT_PAUSED, &kPairEvents, nullptr, 0, &pair->ends[side], &channelId);
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv %s CHANNEL ACCEPT FAILURE %s\n", SideName(side),
                name);
        EndClosed(pair, side);
        CloseEnd(pair, Other(side), KBZ_CHANNEL_CLOSE_ERROR);
    }
}

void OnListenerCloseCb(KbzListener* /*token*/, void* clientData) {
    auto* const end = static_cast<Listener::End*>(clientData);
    const std::shared_ptr<Listener> listener = Ref(end->listener);
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv got OnListenerCloseCb\n");
    ExclLockScope lock(Lock());
    end->open = false;
    if (!listener->ends[Prxy].open && !listener->ends[Main].open) {
        listener->self = nullptr;
    }
}

constexpr KbzListenerEvents kListenerEvents = {
    .onConnect = OnListenerConnectCb,
    .onPeerOpen = OnListenerPeerOpenCb,
    .onClose = OnListenerCloseCb,
    .onDisconnect = OnListenerDisconnectCb,
};

void CloseTokens(const std::shared_ptr<Listener>& listener) {
    for (const Side side : {Main, Prxy}) {
        if (KbzListener* const token = listener->ends[side].token) {
            const int32_t status = server.intf[side].CloseListener(token);
            if (status != KBZ_SUCCESS) {
                KBZ_LOG(KBZ_LOG_INFO,
                        "KBZ: Proxy srv KBZLIB_CloseListener %s FAILED, status: 0x%x\n",
                        SideName(side), status);
            }
        }
    }
}

bool OpenSide(const std::shared_ptr<Listener>& listener, Side side) {
    const KbzProxyNode& node = *listener->node;
    Listener::End& end = listener->ends[side];
    KbzListener* token = nullptr;
    const int32_t status =
        side == Main
            ? server.intf[Main].CreateListenerInstance(node.sessionId, listener->name.c_str(),
                                                       &kListenerEvents, &end, &token)
            : KBZLIB_CreateListenerInstance(node.instance, 0, node.sessionId,
                                            listener->name.c_str(), &kListenerEvents, &end, &token);
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv %s CreateListenerInstance FAILED, status=0x%x\n",
                SideName(side), status);
        return false;
    }
    KBZLIB_AddRefListener(token);
    {
        ExclLockScope lock(Lock());
        end.token = token;
        end.open = true;
    }
    const int32_t activated = server.intf[side].ActivateListener(token);
    if (activated != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv %s ActivateListener FAILED, status: 0x%x\n",
                SideName(side), activated);
    }
    return activated == KBZ_SUCCESS;
}

// A listener that fails stays in the node's list, so that its name is taken until it is closed.
bool CreateListener(const std::shared_ptr<KbzProxyNode>& node, std::string_view name,
                    bool control) {
    const auto listener = std::make_shared<Listener>();
    listener->node = node;
    listener->name = name;
    listener->control = control;
    for (const Side side : {Prxy, Main}) {
        listener->ends[side].listener = listener.get();
        listener->ends[side].side = side;
    }
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv got CreateListener, name=%s\n",
            listener->name.c_str());
    {
        ExclLockScope lock(Lock());
        const bool taken = std::ranges::any_of(
            node->listeners, [&](const auto& other) { return other->name == listener->name; });
        if (!server.started || taken) {
            lock.Release();
            KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) CreateListener when already exist\n");
            return false;
        }
        if (node->listeners.size() >= kMaxListeners) {
            lock.Release();
            KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv node %u has too many listeners\n", node->nodeId);
            return false;
        }
        listener->self = listener;
        node->listeners.push_back(listener);
    }
    if ((control || OpenSide(listener, Main)) && OpenSide(listener, Prxy)) {
        return true;
    }
    {
        ExclLockScope lock(Lock());
        listener->failed = true;
        if (listener->ends[Main].token == nullptr && listener->ends[Prxy].token == nullptr) {
            listener->self = nullptr;
        }
    }
    CloseTokens(listener);
    return false;
}

void CloseListenerInt(const std::shared_ptr<KbzProxyNode>& node, std::string_view name) {
    std::shared_ptr<Listener> listener;
    std::vector<std::shared_ptr<Pair>> pairs;
    {
        ExclLockScope lock(Lock());
        const auto it = std::ranges::find_if(
            node->listeners, [&](const auto& other) { return other->name == name; });
        if (it == node->listeners.end()) {
            lock.Release();
            KBZ_LOG(KBZ_LOG_DEBUG,
                    "KBZ: (DEBUG) Proxy srv CloseListenerInt NAME NOT FOUND, name=%s\n",
                    std::string(name).c_str());
            return;
        }
        listener = std::move(*it);
        node->listeners.erase(it);
        pairs = listener->pairs;
    }
    CloseTokens(listener);
    for (const auto& pair : pairs) {
        CloseEnd(pair, Main, KBZ_CHANNEL_CLOSE_NORMAL);
        CloseEnd(pair, Prxy, KBZ_CHANNEL_CLOSE_NORMAL);
    }
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv listener closed\n");
}

// ---- The control channel ---------------------------------------------------------------------

std::shared_ptr<KbzProxyNode> Ref(KbzProxyNode* node) {
    ExclLockScope lock(Lock());
    const auto it = std::ranges::find(server.nodes, node, &std::shared_ptr<KbzProxyNode>::get);
    return it != server.nodes.end() ? *it : nullptr;
}

void OnChannelRef(KbzProxyNode* node, const KbzProxyChannelRefMsg& message) {
    const std::string listenerName(message.listenerName);
    const std::string channelName(message.channelName);
    KBZ_LOG(
        KBZ_LOG_DEBUG,
        "KBZ: (DEBUG) Proxy srv got control ChannelRef listenerName=%s, channelName=%s, open=%u, "
        "syncSendComplete=%u\n",
        listenerName.c_str(), channelName.c_str(), message.fields.open,
        message.fields.syncSendComplete);
    const uint64_t ref = message.fields.channelRef;
    ExclLockScope lock(Lock());
    if (message.fields.open == 0) {
        std::erase_if(node->pendingRefs,
                      [&](const PendingRef& other) { return other.channelRef == ref; });
        return;
    }
    for (const auto& listener : node->listeners) {
        for (const auto& pair : listener->pairs) {
            if (listener->name == listenerName && pair->name == channelName &&
                !pair->channelRef.has_value()) {
                pair->channelRef = ref;
                pair->syncSendComplete = message.fields.syncSendComplete != 0;
                return;
            }
        }
    }
    if (node->pendingRefs.size() >= kMaxPendingRefs) {
        node->pendingRefs.pop_front();
    }
    node->pendingRefs.push_back(
        {listenerName, channelName, ref, message.fields.syncSendComplete != 0});
}

void OnFeatureName(KbzProxyNode* node, const KbzProxyNames& names) {
    const std::string channelName(names.first);
    const std::string featureName(names.second);
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Received msg for channel - %s to set feature name - %s\n",
            channelName.c_str(), featureName.c_str());
    std::shared_ptr<Pair> found;
    {
        ExclLockScope lock(Lock());
        for (const auto& listener : node->listeners) {
            for (const auto& pair : listener->pairs) {
                found = pair->name == channelName ? pair : found;
            }
        }
    }
    if (found == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Could not find channel - %s to set feature name - %s\n",
                channelName.c_str(), featureName.c_str());
        return;
    }
    for (const Side side : {Prxy, Main}) {
        ExclLockScope lock(Lock());
        const ChannelHold handle(found->ends[side].handle);
        lock.Release();
        if (handle.Get() != nullptr) {
            KBZLIB_SetFeatureName(found->listener->ends[side].token, handle.Get(),
                                  featureName.c_str());
        }
    }
}

void OnControlMessage(const std::shared_ptr<KbzProxyNode>& node, std::span<const uint8_t> bytes) {
    const std::optional<KbzProxyMsg> message = KbzProxyParseMsg(bytes);
    bool valid = message.has_value();
    if (valid) {
        const std::span<const uint8_t> payload = message->payload;
        switch (message->type) {
            case KbzProxyCreateListener:
            case KbzProxyCloseListener: {
                const auto name = KbzProxyParseName(payload);
                valid = name.has_value();
                if (valid && message->type == KbzProxyCreateListener) {
                    CreateListener(node, *name, false);
                } else if (valid) {
                    CloseListenerInt(node, *name);
                }
                break;
            }
            case KbzProxyVersionMsg: {
                KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Proxy srv got control msg Version=%u\n",
                        message->version);
                ExclLockScope lock(Lock());
                node->peerVersion = message->version;
                break;
            }
            case KbzProxyChannelRef:
                if (const auto ref = KbzProxyParseChannelRef(payload)) {
                    OnChannelRef(node.get(), *ref);
                } else {
                    valid = false;
                }
                break;
            case KbzProxyFeatureName:
                if (const auto names = KbzProxyParseNames(payload)) {
                    OnFeatureName(node.get(), *names);
                } else {
                    valid = false;
                }
                break;
            case KbzProxyMsgChannel:
                KbzProxyServerOnMsgChannel(node.get(), node->sessionId, payload);
                break;
            default:
                KbzProxyLogUnhandled("srv", *message);
                break;
        }
    }
    if (!valid) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv GOT CORRUPT CONTROL MESSAGE\n");
    }
}

void OnControlOpened(const std::shared_ptr<KbzProxyNode>& node, ExclLockScope* lock) {
    lock->Release();
    SendControl(node.get(), KbzProxyVersionMsg, {});
}

const KbzChannelEvents kControlEvents =
    KbzProxyControlEvents<KbzProxyNode, Ref, Lock, [](int32_t) {}, OnControlOpened,
                          OnControlMessage>();

// ---- Nodes -----------------------------------------------------------------------------------

void TearDown(const std::shared_ptr<KbzProxyNode>& node) {
    std::vector<std::string> names;
    KbzChannel* control;
    {
        ExclLockScope lock(Lock());
        for (const auto& listener : node->listeners) {
            names.push_back(listener->name);
        }
        control = std::exchange(node->control, nullptr);
    }
    if (control != nullptr) {
        KBZLIB_ReleaseChannel(control);
    }
    for (const std::string& name : names) {
        CloseListenerInt(node, name);
    }
    if (node->instance != nullptr) {
        const int32_t status = KBZLIB_Uninit(node->instance);
        if (status != KBZ_SUCCESS) {
            KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv KBZLIB_Uninit FAILED, status: 0x%x\n", status);
        }
    }
}

}  // namespace

int32_t KbzProxyServerSendControl(KbzProxyNode* node, KbzProxyMsgType type,
                                  std::span<const uint8_t> payload) {
    const std::shared_ptr<KbzProxyNode> ref = Ref(node);
    return ref != nullptr ? SendControl(ref.get(), type, payload)
                          : static_cast<int32_t>(KBZ_NOT_FOUND);
}

void KbzProxyServerForOtherNodes(KbzProxyNode* node, int32_t sessionId, KbzProxyMsgType type,
                                 std::span<const uint8_t> payload) {
    std::vector<std::shared_ptr<KbzProxyNode>> nodes;
    {
        ExclLockScope lock(Lock());
        nodes = server.nodes;
    }
    for (const auto& other : nodes) {
        if (other.get() != node && other->sessionId == sessionId) {
            SendControl(other.get(), type, payload);
        }
    }
}

int32_t KBZPRXY_InitServer(const KbzIntf* kbzMain, KbzSendCompleteFn* sendComplete,
                           KbzRecvCompleteFn* recvComplete) {
    static constexpr KbzVersion kVersion = {1, 1};
    KbzIntf own = {.length = sizeof own};
    if (kbzMain == nullptr || sendComplete == nullptr || recvComplete == nullptr ||
        KBZLIB_GetIntf(0, &kVersion, &own) != KBZ_SUCCESS) {
        return KBZ_FAILURE;
    }
    ExclLockScope lock(Lock());
    if (server.started || server.stopping) {
        lock.Release();
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: KBZPRXY_InitServer called when initiated\n");
        return KBZ_FAILURE;
    }
    server.intf[Prxy] = server.intf[Main] = own;
    if (kbzMain->major != 1 || kbzMain->minor != 0) {
        memcpy(static_cast<void*>(&server.intf[Main]), kbzMain,
               std::min<size_t>(kbzMain->length, sizeof own));
    }
    server.started = true;
    *sendComplete = KBZLIB_SessionTransportSendComplete;
    *recvComplete = KBZLIB_SessionTransportRecvComplete;
    lock.Release();
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy srv KBZPRXY_InitServer Ok\n");
    return KBZ_SUCCESS;
}

int32_t KBZPRXY_ConnectNode(uint32_t nodeId, int32_t sessionId, KbzTransport* transport,
                            KbzProxyNode** node) {
    *node = nullptr;
    const auto created = std::make_shared<KbzProxyNode>();
    created->nodeId = nodeId;
    created->sessionId = sessionId;
    {
        ExclLockScope lock(Lock());
        if (!server.started) {
            lock.Release();
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy srv ConnectNode called when not started\n");
            return KBZ_FAILURE;
        }
        server.nodes.push_back(created);  // its callbacks find it there
    }
    transport->flags |= KBZ_TRANSPORT_BE_AGENT_SIDE;
    static constexpr KbzSessionEvents kSessionEvents = {
        .onError =
            [](KbzSession* session, int32_t status, void*) {
                KBZ_LOG(KBZ_LOG_DEBUG,
                        "KBZ: (DEBUG) Proxy srv SessionOnError callback called, status=%d\n",
                        status);
                KBZLIB_CloseSession(session, {.config = KBZ_CLOSE_AT_ONCE});
            },
    };
    int32_t status =
        KBZLIB_Init({.name = Str_AsprintfOrPanic("prxy-srv-%u", nodeId)}, &created->instance);
    if (status == KBZ_SUCCESS) {
        status = KBZLIB_OpenSession(created->instance, *transport, sessionId, kSessionEvents,
                                    created.get(), &created->session);
    }
    if (status == KBZ_SUCCESS &&
        !CreateListener(created, KbzProxyControlChannelName(nodeId), true)) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv FAILED TO CREATE CONTROL LISTENER\n");
        status = KBZ_FAILURE;
    }
    if (status == KBZ_SUCCESS) {
        status = KBZLIB_StartSession(created->session);
    }
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy srv ConnectNode KBZLIB_OpenSession FAILED, status=0x%x\n",
                status);
        KBZPRXY_DisconnectNode(created.get());
        return status;
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy srv ConnectNode Ok, session=%u, control channel=%s\n",
            static_cast<uint32_t>(sessionId), KbzProxyControlChannelName(nodeId).c_str());
    *node = created.get();
    return KBZ_SUCCESS;
}

int32_t KBZPRXY_DisconnectNode(KbzProxyNode* node) {
    std::shared_ptr<KbzProxyNode> removed;
    {
        ExclLockScope lock(Lock());
        const auto it = std::ranges::find(server.nodes, node, &std::shared_ptr<KbzProxyNode>::get);
        if (it != server.nodes.end()) {
            removed = std::move(*it);
            server.nodes.erase(it);
        }
    }
    if (removed == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: DisconnectNode: bad nodeHandle\n");
        return KBZ_FAILURE;
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy srv DisconnectNode session=%u\n",
            static_cast<uint32_t>(removed->sessionId));
    TearDown(removed);
    return KBZ_SUCCESS;
}

int32_t KBZPRXY_UninitServer() {
    std::vector<std::shared_ptr<KbzProxyNode>> nodes;
    {
        ExclLockScope lock(Lock());
        if (!server.started) {
            return KBZ_SUCCESS;
        }
        server.started = false;
        server.stopping = true;
        nodes.swap(server.nodes);
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: Proxy srv KBZPRXY_UninitServer\n");
    for (const auto& node : nodes) {
        TearDown(node);
    }
    ExclLockScope lock(Lock());
    server.stopping = false;
    return KBZ_SUCCESS;
}
