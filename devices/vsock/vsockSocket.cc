/*
 * Runs the control protocol of stream sockets between the process and the guest, and offers the
 * calls by which owners use their sockets. Packets of the guest enter at OnPacket, which finds the
 * socket by local port and remote address and passes them on by the stage of the connection. The
 * data itself goes through a queue pair that both ends attach to during the handshake. All stages
 * share the list `sockets`, which holds a stream from the time it has a port until Drop.
 * VSock_Start must come before any socket is created, and one timer ends handshakes that take too
 * long.
 */
#include "devices/vsock/vsockSocket.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/poll/poll.h"
#include "qev/main/device/device.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr uint32_t kProcessResource = 15;  // where the guest's control packets go
constexpr uint32_t kGuestResource = 1;
constexpr size_t kPacketSize = 32;
constexpr uint8_t kVersion = 1;
constexpr uint16_t kQueueStateProtocol = 0x1;

// kVMCINoHandle here means that nothing is started: VSockSocket_Create and VSockSocket_Bind then
// answer ENETUNREACH, and VSock_Stop has nothing to do.
VMCIHandle endpoint = kVMCINoHandle;
uint32_t detachSubscription = 0;
// Listeners, handshakes and connections are all in here and share ports, so lookups must also go
// by state or remote address. The references keep streams alive for the packets that are still to
// come.
std::list<VSockRef> sockets;  // streams with a port
bool isWatching = false;      // for connections that take too long

// ---- Packets -----------------------------------------------------------------------------------

bool SendPacket(VSockAddress from, VSockAddress to, const VSockPacket& packet) {
    // Version and type take a byte each, protocols start at 2, the ports at 4 and 8, the arguments
    // at 16 and 24. Bytes 12 to 15 stay zero, as IsWellFormed demands of the guest's older packets
    // too.
    uint8_t bytes[kPacketSize] = {kVersion, packet.type};
    StoreLittleEndian(bytes + 2, packet.protocols);
    StoreLittleEndian(bytes + 4, from.port);
    StoreLittleEndian(bytes + 8, to.port);
    StoreLittleEndian(bytes + 16, packet.argument[0]);
    StoreLittleEndian(bytes + 24, packet.argument[1]);
    return VMCIDevice_SendDatagram(
               {{to.context, kGuestResource}, {kVMCINoId, kProcessResource}, bytes}) ==
           VMCI_SUCCESS;
}

bool IsZero(std::span<const uint8_t> bytes) {
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

// The rules that a packet keeps whatever the socket's state.
bool IsWellFormed(const VSockPacket& packet, std::span<const uint8_t> bytes) {
    // This relies on the order of the enum: types before REQUEST2 are of the older protocol, which
    // has no protocols field, so those bytes must be zero. `bytes` must hold a whole packet, which
    // OnPacket checks first.
    const bool isOlder = packet.type < VSOCK_PACKET_REQUEST2;
    if (packet.type > VSOCK_PACKET_NEGOTIATE2 || bytes[0] != kVersion ||
        (isOlder && (packet.protocols != 0 || !IsZero(bytes.subspan(12, 4))))) {
        return false;
    }
    // A request needs a size and an offer a handle, so the handlers further on needn't deal with
    // zero sizes or with kVMCINoHandle.
    switch (packet.type) {
        case VSOCK_PACKET_REQUEST:
        case VSOCK_PACKET_NEGOTIATE:
            return packet.argument[0] != 0;
        case VSOCK_PACKET_OFFER:
        case VSOCK_PACKET_ATTACH:
            return VMCIHandle::FromWord(packet.argument[0]) != kVMCINoHandle;
        case VSOCK_PACKET_INVALID:
        case VSOCK_PACKET_WROTE:
        case VSOCK_PACKET_READ:
        case VSOCK_PACKET_RESET:
            return packet.argument[0] == 0 && packet.argument[1] == 0;
        default:
            return true;
    }
}

// ---- Sockets -----------------------------------------------------------------------------------

void Raise(const VSockSocket& socket, uint32_t events) {
    // Zero events are swallowed here, so callers can pass on what they worked out without a check
    // of their own.
    if (socket.onEvent != nullptr && events != 0) {
        socket.onEvent(socket.data, events);
    }
}

// Tells neither the peer nor the owner; callers do that where it is due. As it changes `sockets`,
// a loop that calls it must go over a copy. Calling it again for the same socket changes nothing.
void Drop(const VSockRef& socket) {
    if (socket->queuePair != nullptr) {
        VMCIQueuePair_Release(std::exchange(socket->queuePair, nullptr));
    }
    socket->state = VSockState::Closed;
    sockets.remove(socket);
}

void ResetPeer(const VSockSocket& socket) { VSockSendPacket(socket, {.type = VSOCK_PACKET_RESET}); }

// Connections that came through a listener have its port as well, so the state has to be compared
// too.
VSockRef FindListener(uint32_t port) {
    const auto socket = std::ranges::find_if(sockets, [=](const VSockRef& item) {
        return item->state == VSockState::Listening && item->local.port == port;
    });
    return socket == sockets.end() ? nullptr : *socket;
}

// The local port alone isn't enough, because all connections of a listener share it; the guest's
// address tells them apart.
VSockRef FindConnection(uint32_t port, VSockAddress remote) {
    const auto socket = std::ranges::find_if(sockets, [=](const VSockRef& item) {
        return item->state != VSockState::Listening && item->local.port == port &&
               item->remote == remote;
    });
    return socket == sockets.end() ? nullptr : *socket;
}

bool IsAllowedSize(const VSockSocket& socket, uint64_t size) {
    return size >= socket.options.minQueueSize && size <= socket.options.maxQueueSize;
}

void SetDeadline(VSockSocket* socket) {
    socket->deadline = Clock::now() + std::chrono::milliseconds(socket->options.connectTimeoutMs);
}

// A listener without one comes from a checkpoint.
bool HasOwner(const VSockRef& socket) {
    return socket->state == VSockState::Listening && socket->onEvent != nullptr;
}

// Counts handshakes that the guest hasn't finished. AcceptOffer clears `listener`, so a connection
// in the accepted queue isn't counted here.
size_t CountPending(const VSockSocket* listener) {
    return std::ranges::count_if(sockets,
                                 [=](const VSockRef& item) { return item->listener == listener; });
}

// ---- The handshake -----------------------------------------------------------------------------

// The owner of a connection that the process wanted hears of it.
void GiveUp(const VSockRef& socket, int error) {
    // The error is stored and the socket closed before the event, so a callback that asks for
    // VSOCK_SOCKET_ERROR finds the reason.
    socket->error = error;
    Drop(socket);
    Raise(*socket, VSOCK_EVENT_CLOSED);
}

void DropLateConnections(void*) {
    // The timer has run out by now; unless this is cleared first, VSockWatchDeadlines at the end
    // would not set the next one.
    isWatching = false;
    const Clock::time_point now = Clock::now();
    // GiveUp removes from `sockets` and its callback may change the list as well, so the loop
    // holds a copy.
    for (const VSockRef& socket : std::list(sockets)) {
        if (socket->state == VSockState::Connecting && socket->deadline <= now) {
            ResetPeer(*socket);
            GiveUp(socket, ETIMEDOUT);
        }
    }
    VSockWatchDeadlines();
}

void AcceptRequest(const VSockRef& listener, VSockAddress local, VSockAddress remote,
                   const VSockPacket& packet) {
    const bool isNewer = packet.type == VSOCK_PACKET_REQUEST2;
    // Unfinished handshakes and connections not yet taken count together: with a backlog of 4,
    // three pending and one accepted make the next request fail. A newer request may name further
    // protocols, as long as the one known here is among them.
    if (CountPending(listener.get()) + listener->accepted.size() >= listener->backlog ||
        (isNewer && (packet.protocols & kQueueStateProtocol) == 0)) {
        SendPacket(local, remote, {.type = VSOCK_PACKET_RESET});
        return;
    }
    auto socket = std::make_shared<VSockSocket>();
    const uint64_t wish = packet.argument[0];
    socket->state = VSockState::Connecting;
    socket->local = local;
    socket->remote = remote;
    socket->options = listener->options;
    // A wish outside the listener's limits isn't refused but replaced by the listener's own size,
    // and the answer tells the guest which size holds.
    socket->queueSize = IsAllowedSize(*listener, wish) ? wish : listener->queueSize;
    // This is a plain pointer, and not null just while the handshake lasts. Whoever ends or
    // replaces the listener must therefore drop these sockets or point them elsewhere.
    socket->listener = listener.get();
    SetDeadline(socket.get());
    VSockNotify_Init(socket.get(),
                     isNewer ? VSockNotifyKind::QueueState : VSockNotifyKind::Packets);
    // The socket enters the list only when the answer went out; otherwise it is destroyed at the
    // end of this function.
    if (VSockSendPacket(*socket,
                        {.type = isNewer ? VSOCK_PACKET_NEGOTIATE2 : VSOCK_PACKET_NEGOTIATE,
                         .protocols = static_cast<uint16_t>(isNewer ? kQueueStateProtocol : 0),
                         .argument = {socket->queueSize}})) {
        sockets.push_back(std::move(socket));
        VSockWatchDeadlines();
    }
}

// The guest chooses the queues: they must be what was agreed.
void AcceptOffer(const VSockRef& socket, VMCIHandle handle) {
    socket->queuePair = VMCIQueuePair_Attach(handle);
    const VMCIQueuePair* const pair = socket->queuePair.get();
    // Both directions must have exactly the agreed size, since the notify code calculates with
    // queueSize for either. ATTACH is sent last, once the pair has proved right, and Drop gives
    // back a pair that was attached but doesn't fit.
    if (pair == nullptr || pair->ProduceSize() != socket->queueSize ||
        pair->ConsumeSize() != socket->queueSize ||
        !VSockSendPacket(*socket, {.type = VSOCK_PACKET_ATTACH, .argument = {handle.Word()}})) {
        ResetPeer(*socket);
        return Drop(socket);
    }
    // Clearing the pointer takes the connection out of the pending count and makes OnPacket treat
    // it as established from now on.
    VSockSocket* const listener = std::exchange(socket->listener, nullptr);
    socket->state = VSockState::Connected;
    // It is queued before the event, so the listener's callback can accept it right away.
    listener->accepted.push_back(socket);
    Raise(*listener, VSOCK_EVENT_ACCEPT);
}

// ---- The handshake with a listener of the guest ------------------------------------------------

// One that no queue pair of a connection has.
VMCIHandle NewHandle() {
    // Takes the lowest free resource from 1 up: with 1 offered and 2 attached, the result is 3.
    // Offers count as well, since their pairs aren't attached here yet.
    VMCIHandle handle = {kVMCIHostContext, 1};
    while (std::ranges::any_of(sockets, [&](const VSockRef& socket) {
        return socket->offered == handle ||
               (socket->queuePair != nullptr && socket->queuePair->handle == handle);
    })) {
        ++handle.resource;
    }
    return handle;
}

uint32_t NewPort() {
    // The last port is remembered across calls, so a port just given up isn't handed out again at
    // once. The first is 1025; after the highest number, last + 1 wraps to 0 and std::max brings
    // it back to 1025.
    static uint32_t last = 1024;  // from here on they are nobody's
    do {
        last = std::max(last + 1, uint32_t{1025});
    } while (last == kVMCINoId || std::ranges::any_of(sockets, [](const VSockRef& socket) {
                 return socket->local.port == last;
             }));
    return last;
}

// The size is only a wish: the listener may answer with another one, which OfferQueues checks
// against the limits.
bool SendRequest(const VSockSocket& socket) {
    return VSockSendPacket(
        socket, {.type = socket.triesOlder ? VSOCK_PACKET_REQUEST : VSOCK_PACKET_REQUEST2,
                 .protocols = socket.triesOlder ? uint16_t{0} : kQueueStateProtocol,
                 .argument = {socket.queueSize}});
}

void OfferQueues(const VSockRef& socket, const VSockPacket& packet) {
    const bool isNewer = packet.type == VSOCK_PACKET_NEGOTIATE2;
    const uint64_t size = packet.argument[0];
    // An offer already made means a second answer. The flags are equal when the answer is of the
    // other protocol than the request: a newer answer fits only if triesOlder is false.
    if (socket->offered != kVMCINoHandle || isNewer == socket->triesOlder ||
        (isNewer && packet.protocols != kQueueStateProtocol) || !IsAllowedSize(*socket, size)) {
        ResetPeer(*socket);
        return GiveUp(socket, EINVAL);
    }
    // The size must be stored before VSockNotify_Init, which derives the window from it.
    socket->queueSize = size;
    VSockNotify_Init(socket.get(),
                     isNewer ? VSockNotifyKind::QueueState : VSockNotifyKind::Packets);
    socket->offered = NewHandle();
    if (!VSockSendPacket(*socket,
                         {.type = VSOCK_PACKET_OFFER, .argument = {socket->offered.Word()}})) {
        GiveUp(socket, ENOBUFS);
    }
}

void TakeQueues(const VSockRef& socket, VMCIHandle handle) {
    // The exchange uses up the offer, so a handle can be attached just once and one that wasn't
    // offered is not attached at all. Without an offer nothing matches, because IsWellFormed
    // refuses kVMCINoHandle.
    socket->queuePair = handle == std::exchange(socket->offered, kVMCINoHandle)
                            ? VMCIQueuePair_Attach(handle)
                            : nullptr;
    const VMCIQueuePair* const pair = socket->queuePair.get();
    if (pair == nullptr || pair->ProduceSize() != socket->queueSize ||
        pair->ConsumeSize() != socket->queueSize) {
        ResetPeer(*socket);
        return GiveUp(socket, EINVAL);
    }
    socket->state = VSockState::Connected;
    Raise(*socket, VSOCK_EVENT_CONNECTED);
}

void ServeListenersAnswer(const VSockRef& socket, const VSockPacket& packet) {
    switch (packet.type) {
        case VSOCK_PACKET_NEGOTIATE:
        case VSOCK_PACKET_NEGOTIATE2:
            return OfferQueues(socket, packet);
        case VSOCK_PACKET_ATTACH:
            return TakeQueues(socket, VMCIHandle::FromWord(packet.argument[0]));
        case VSOCK_PACKET_INVALID:  // a reset follows
            // A guest that doesn't know the newer request answers INVALID, and the older one is
            // tried once. A second INVALID, or a request that can't be sent, ends the attempt.
            if (!std::exchange(socket->triesOlder, true) && SendRequest(*socket)) {
                socket->expectsReset = true;
                return;
            }
            break;
        case VSOCK_PACKET_RESET:
            // The reset that follows INVALID belongs to the first request and would otherwise end
            // the second. Only one is passed over; the next counts.
            if (std::exchange(socket->expectsReset, false)) {
                return;
            }
            break;
        default:
            break;
    }
    GiveUp(socket, ECONNRESET);
}

// ---- Connections -------------------------------------------------------------------------------

void ServeConnection(const VSockRef& socket, const VSockPacket& packet) {
    uint32_t events = 0;
    if (packet.type == VSOCK_PACKET_RESET) {
        // The queue pair stays, so the owner can still read what was written before the reset, and
        // meets the end after that.
        socket->peerShutdown = VSOCK_SHUTDOWN_RECEIVE | VSOCK_SHUTDOWN_SEND;
        events = VSOCK_EVENT_CLOSED;
    } else if (packet.type == VSOCK_PACKET_SHUTDOWN) {
        socket->peerShutdown |= packet.argument[0] & (VSOCK_SHUTDOWN_RECEIVE | VSOCK_SHUTDOWN_SEND);
        // Only a peer that sends no more closes the stream for the owner. If it merely stops
        // receiving, no event is raised and VSockSocket_Send returns -EPIPE.
        if ((socket->peerShutdown & VSOCK_SHUTDOWN_SEND) != 0) {
            events = VSOCK_EVENT_CLOSED;
        }
    } else if (!VSockNotify_HandlePacket(socket.get(), packet, &events)) {
        GUEST_LOG("VSock: Packet %u has no meaning for a connection.\n", packet.type);
    }
    Raise(*socket, events);
}

// The queues are the guest's again when this returns: what they hold is kept.
void OnPeerDetached(void*, VMCIEvent, VMCIHandle handle) {
    for (const VSockRef& socket : std::list(sockets)) {
        if (socket->queuePair == nullptr || socket->queuePair->handle != handle) {
            continue;
        }
        // An error counts as nothing to save. The vector is first made for what is ready and then
        // cut to what was really taken.
        const int64_t ready = VMCIQueuePair_ConsumeBufReady(*socket->queuePair);
        std::vector<uint8_t> rest(static_cast<size_t>(std::max<int64_t>(ready, 0)));
        const int64_t length =
            rest.empty() ? 0 : VMCIQueuePair_Dequeue(socket->queuePair.get(), rest);
        rest.resize(static_cast<size_t>(std::max<int64_t>(length, 0)));
        socket->rest = std::move(rest);
        socket->queuePair->attached = false;
        // Without a pair, VSockSocket_Recv serves the saved bytes and then reports the end, and
        // VSockSocket_Send fails.
        socket->queuePair = nullptr;
        socket->peerShutdown = VSOCK_SHUTDOWN_RECEIVE | VSOCK_SHUTDOWN_SEND;
        Raise(*socket, VSOCK_EVENT_CLOSED);
    }
}

int32_t OnPacket(void*, const VMCIMessage& message) {
    // Control packets count only when they come from the guest's one fixed resource, so other
    // datagram sockets in the guest can't send them.
    if (message.source.context == kVMCIHostContext || message.source.resource != kGuestResource) {
        return VMCI_ERROR_NO_ACCESS;
    }
    // This must precede the reads below, which go up to byte 31. Longer payloads are allowed and
    // their tail is ignored.
    if (message.payload.size() < kPacketSize) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    const uint8_t* const bytes = message.payload.data();
    const VSockPacket packet = {
        static_cast<VSockPacketType>(bytes[1]),
        LoadLittleEndian<uint16_t>(bytes + 2),
        {LoadLittleEndian<uint64_t>(bytes + 16), LoadLittleEndian<uint64_t>(bytes + 24)}};
    // The context comes from the message and just the port from the packet, so a packet can't name
    // another context as its sender.
    const VSockAddress remote = {message.source.context, LoadLittleEndian<uint32_t>(bytes + 4)};
    const VSockAddress local = {kVMCIHostContext, LoadLittleEndian<uint32_t>(bytes + 8)};
    // A reset is never answered with a reset, or two ends that don't know each other's connection
    // could go on forever.
    const auto refuse = [&] {
        if (packet.type != VSOCK_PACKET_RESET) {
            SendPacket(local, remote, {.type = VSOCK_PACKET_RESET});
        }
    };
    if (remote.port == kVMCINoId || local.port == kVMCINoId ||
        !IsWellFormed(packet, message.payload)) {
        refuse();
        return VMCI_ERROR_INVALID_ARGS;
    }
    // This is a reference of its own: the handlers may drop the socket from the list, and
    // callbacks may release it, while it is still in use here.
    if (const VSockRef socket = FindConnection(local.port, remote)) {
        // A connecting socket without a listener is one that the process began. One with a
        // listener waits for the guest's offer, and any other packet ends it.
        if (socket->state == VSockState::Connecting && socket->listener == nullptr) {
            ServeListenersAnswer(socket, packet);
        } else if (socket->listener == nullptr) {
            ServeConnection(socket, packet);
        } else if (packet.type == VSOCK_PACKET_OFFER) {
            AcceptOffer(socket, VMCIHandle::FromWord(packet.argument[0]));
        } else {
            refuse();
            Drop(socket);
        }
        return VMCI_SUCCESS;
    }
    // Reached only when no connection matches, so a request repeated during its handshake goes to
    // the pending socket above, not to the listener.
    const VSockRef listener = FindListener(local.port);
    const bool isRequest =
        packet.type == VSOCK_PACKET_REQUEST || packet.type == VSOCK_PACKET_REQUEST2;
    if (listener != nullptr && isRequest) {
        AcceptRequest(listener, local, remote, packet);
    } else {
        refuse();
    }
    return VMCI_SUCCESS;
}

}  // namespace

int32_t VSock_Start() {
    const int32_t result =
        VMCIDevice_CreateDatagramHandle(kProcessResource, OnPacket, nullptr, &endpoint);
    return result != VMCI_SUCCESS
               ? result
               : VMCIDevice_SubscribeEvent(VMCI_EVENT_PEER_DETACHED, OnPeerDetached, nullptr,
                                           &detachSubscription);
}

void VSock_Stop() {
    if (endpoint == kVMCINoHandle) {
        return;
    }
    // The endpoint goes first: no further packets arrive while the sockets are closed, and owners
    // can't create or bind new ones.
    VMCIDevice_DestroyDatagramHandle(std::exchange(endpoint, kVMCINoHandle));
    VMCIDevice_UnsubscribeEvent(detachSubscription);
    VSockReleaseAllDatagrams();
    // Sockets are dropped without a packet and without an event to their owners.
    for (const VSockRef& socket : std::list(sockets)) {
        Drop(socket);
    }
    if (std::exchange(isWatching, false)) {
        Poll_CallbackRemoveRTime(DropLateConnections, nullptr, false);
    }
}

bool VSockSendPacket(const VSockSocket& socket, const VSockPacket& packet) {
    return SendPacket(socket.local, socket.remote, packet);
}

std::list<VSockRef>& VSockSockets() { return sockets; }

void VSockWatchDeadlines() {
    Clock::time_point first = Clock::time_point::max();
    for (const VSockRef& socket : sockets) {
        if (socket->state == VSockState::Connecting) {
            first = std::min(first, socket->deadline);
        }
    }
    // There is at most one timer. If it is already set it stays as it is, and DropLateConnections
    // calls this again for the deadlines that remain.
    if (!isWatching && first != Clock::time_point::max()) {
        // Rounded up, so the timer doesn't run just before the deadline and find nothing late:
        // 1500 ns become 2 microseconds. A deadline already past gives a negative delay, which
        // becomes 0.
        const auto delay = std::chrono::ceil<std::chrono::microseconds>(first - Clock::now());
        isWatching =
            Poll_CallbackRTime(DropLateConnections, nullptr, std::max<int64_t>(delay.count(), 0),
                               false, Device_GetDefaultLock()) == PollSuccess;
    }
}

void VSockDropOrphans() {
    for (const VSockRef& socket : std::list(sockets)) {
        // Listeners and unfinished handshakes are passed over here; a listener without a callback
        // can still be taken over by VSockSocket_Listen.
        if (socket->onEvent == nullptr && socket->state == VSockState::Connected) {
            ResetPeer(*socket);
            Drop(socket);
        }
    }
}

int VSockSocket_Create(VSockType type, VSockRef* socket) {
    if (endpoint == kVMCINoHandle) {
        return ENETUNREACH;
    }
    *socket = std::make_shared<VSockSocket>();
    (*socket)->type = type;
    return 0;
}

int VSockSocket_Bind(const VSockRef& socket, uint32_t port) {
    if (endpoint == kVMCINoHandle) {
        return ENETUNREACH;
    }
    if (socket->local.port != kVMCINoId || socket->state == VSockState::Closed) {
        return EINVAL;
    }
    if (socket->type == VSockType::Datagram) {
        return VSockBindDatagrams(socket, port);
    }
    // Connections don't block their port, and neither does a listener without an owner:
    // VSockSocket_Listen needs the same port to take that one's place.
    const bool isTaken = std::ranges::any_of(sockets, [=](const VSockRef& item) {
        return item->local.port == port &&
               (item->state == VSockState::Unconnected || HasOwner(item));
    });
    if (port != kVMCINoId && isTaken) {
        return EADDRINUSE;
    }
    socket->local = {kVMCIHostContext, port == kVMCINoId ? NewPort() : port};
    sockets.push_back(socket);
    return 0;
}

int VSockSocket_Listen(const VSockRef& socket, uint32_t backlog) {
    if (socket->type == VSockType::Datagram) {
        return EOPNOTSUPP;
    }
    if (socket->local.port == kVMCINoId ||
        (socket->state != VSockState::Unconnected && socket->state != VSockState::Listening)) {
        return EINVAL;
    }
    socket->backlog = backlog;
    // A socket that listens already gets just the new backlog.
    if (socket->state == VSockState::Unconnected) {
        if (const VSockRef restored = FindListener(socket->local.port)) {
            if (HasOwner(restored)) {
                return EADDRINUSE;
            }
            // Pending handshakes point to the old listener, which may be destroyed once it is
            // dropped, so they must be moved to the new one first.
            for (const VSockRef& item : sockets) {
                if (item->listener == restored.get()) {
                    item->listener = socket.get();
                }
            }
            socket->accepted = std::move(restored->accepted);
            Drop(restored);
        }
    }
    // Set only now, because FindListener above would otherwise find this socket itself if it came
    // first in the list.
    socket->state = VSockState::Listening;
    return 0;
}

int VSockSocket_Connect(const VSockRef& socket, uint32_t port) {
    if (port == kVMCINoId) {
        return EINVAL;
    }
    const VSockAddress remote = {VMCIDevice_GetContextId(), port};
    // For datagrams this only stores where VSockSocket_SendTo goes by default. Nothing is sent,
    // and a later call can choose another port.
    if (socket->type == VSockType::Datagram && socket->state != VSockState::Closed) {
        socket->remote = remote;
        socket->state = VSockState::Connected;
        return 0;
    }
    if (socket->state != VSockState::Unconnected) {
        return socket->state == VSockState::Connected ? EISCONN : EALREADY;
    }
    if (socket->local.port == kVMCINoId) {
        if (const int error = VSockSocket_Bind(socket, kVMCINoId)) {
            return error;
        }
    }
    socket->remote = remote;
    if (!SendRequest(*socket)) {
        // The socket stays unconnected and keeps its port, so the owner can simply try again.
        socket->remote = {};
        return ENOBUFS;
    }
    socket->state = VSockState::Connecting;
    SetDeadline(socket.get());
    // The state and the deadline must be set before this, as only connecting sockets are looked
    // at.
    VSockWatchDeadlines();
    return 0;
}

int VSockSocket_Accept(VSockSocket* listener, VSockRef* socket) {
    if (listener->accepted.empty()) {
        return EAGAIN;
    }
    *socket = std::move(listener->accepted.front());
    // The move leaves an empty reference at the front, which must go before the next accept.
    listener->accepted.pop_front();
    return 0;
}

int VSockSocket_GetLocalAddress(const VSockSocket& socket, VSockAddress* address) {
    *address = socket.local;
    return socket.local.port == kVMCINoId ? EINVAL : 0;
}

int VSockSocket_GetPeerAddress(const VSockSocket& socket, VSockAddress* address) {
    *address = socket.remote;
    return socket.state == VSockState::Connected ? 0 : ENOTCONN;
}

int VSockSocket_Shutdown(VSockSocket* socket, uint32_t what) {
    if (what == 0 || (what & ~(VSOCK_SHUTDOWN_RECEIVE | VSOCK_SHUTDOWN_SEND)) != 0) {
        return EINVAL;
    }
    if (socket->state != VSockState::Connected) {
        return ENOTCONN;
    }
    // The peer is told first. If that fails, `shutdown` stays unchanged and the call can be
    // repeated. Datagram sockets have no peer to tell, so for them just the flags change.
    if (socket->type == VSockType::Stream && socket->queuePair != nullptr &&
        !VSockSendPacket(*socket, {.type = VSOCK_PACKET_SHUTDOWN, .argument = {what}})) {
        return ENOBUFS;
    }
    socket->shutdown |= what;
    return 0;
}

void VSockSocket_SetEventCallback(VSockSocket* socket, VSockEventFn onEvent, void* data) {
    socket->onEvent = onEvent;
    socket->data = data;
}

void VSockSocket_Release(const VSockRef& socket) {
    // Cleared before anything else, so that the owner hears no more events from a socket it has
    // given up.
    socket->onEvent = nullptr;
    if (socket->type == VSockType::Datagram) {
        return VSockReleaseDatagrams(socket);
    }
    if (socket->state == VSockState::Listening) {
        // These handshakes hold a plain pointer to the listener and must end before it does.
        for (const VSockRef& item : std::list(sockets)) {
            if (item->listener == socket.get()) {
                ResetPeer(*item);
                Drop(item);
            }
        }
        // Nobody can accept these any more. Each is released like a socket with an owner, so the
        // guest gets a SHUTDOWN for those that still have queues.
        for (const VSockRef& item : std::exchange(socket->accepted, {})) {
            VSockSocket_Release(item);
        }
    } else if (socket->state == VSockState::Connecting) {
        ResetPeer(*socket);
    } else if (socket->queuePair != nullptr) {
        VSockSendPacket(*socket, {.type = VSOCK_PACKET_SHUTDOWN,
                                  .argument = {VSOCK_SHUTDOWN_RECEIVE | VSOCK_SHUTDOWN_SEND}});
    }
    Drop(socket);
}

// Returns the bytes read, 0 when there is nothing yet, or a negative errno; -EPIPE stands for the
// end of the stream.
int64_t VSockSocket_Recv(VSockSocket* socket, std::span<uint8_t> buffer) {
    if (buffer.empty()) {
        return 0;
    }
    if ((socket->shutdown & VSOCK_SHUTDOWN_RECEIVE) != 0) {
        return -EPIPE;
    }
    // With 100 bytes saved from a detached queue and a buffer of 60, the calls return 60, then 40,
    // then -EPIPE.
    if (socket->restRead < socket->rest.size()) {
        const size_t length = std::min(buffer.size(), socket->rest.size() - socket->restRead);
        std::copy_n(socket->rest.begin() + static_cast<ptrdiff_t>(socket->restRead), length,
                    buffer.begin());
        socket->restRead += length;
        return static_cast<int64_t>(length);
    }
    if (socket->queuePair == nullptr) {
        return -EPIPE;
    }
    uint64_t tail;
    uint64_t head;
    // The indexes are read before the bytes are taken, because VSockNotify_AfterRead needs the old
    // head to see whether the read passed the queue's end.
    if (VMCIQueuePair_GetConsumeIndexes(*socket->queuePair, &tail, &head) != VMCI_SUCCESS) {
        return -ENOBUFS;
    }
    int64_t length = VMCIQueuePair_Dequeue(socket->queuePair.get(), buffer);
    if (length == VMCI_ERROR_QUEUE_EMPTY) {
        // The peer's shutdown is looked at only once the queue is empty, so that what it wrote
        // before isn't lost.
        if ((socket->peerShutdown & VSOCK_SHUTDOWN_SEND) != 0) {
            return -EPIPE;
        }
        VSockNotify_WaitForData(socket);
        return 0;
    }
    if (length < 0) {
        return -ENOBUFS;
    }
    VSockNotify_AfterRead(socket, head, static_cast<uint64_t>(length));
    return length;
}

// Returns the bytes written, 0 when the queue is full, or a negative errno. After 0 the peer has
// been asked to report room, if it uses the older way.
int64_t VSockSocket_Send(VSockSocket* socket, std::span<const uint8_t> data) {
    if (socket->queuePair == nullptr || (socket->shutdown & VSOCK_SHUTDOWN_SEND) != 0 ||
        (socket->peerShutdown & VSOCK_SHUTDOWN_RECEIVE) != 0) {
        return -EPIPE;
    }
    uint64_t tail;
    uint64_t head;
    // As with reading, the old tail is needed afterwards to tell whether the write passed the
    // queue's end.
    if (VMCIQueuePair_GetProduceIndexes(*socket->queuePair, &tail, &head) != VMCI_SUCCESS) {
        return -ENOBUFS;
    }
    const int64_t length = VMCIQueuePair_Enqueue(socket->queuePair.get(), data);
    if (length == VMCI_ERROR_QUEUE_FULL) {
        VSockNotify_WaitForRoom(socket);
        return 0;
    }
    if (length < 0) {
        return -ENOBUFS;
    }
    VSockNotify_AfterWrite(socket, tail, static_cast<uint64_t>(length));
    return length;
}
