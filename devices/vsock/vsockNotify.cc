/*
 * Decides when the two ends of a stream tell each other of data and room, and sends the packets
 * for it. Its state lies in the socket's `notify`, which VSockNotify_Init must fill once the queue
 * size is settled. Reads and writes report what they moved, a reader or writer that found nothing
 * to do reports its wait, and packets of the peer come in through VSockNotify_HandlePacket. A wait
 * of the peer is remembered as a flag until a packet has answered it.
 */
#include "devices/vsock/vsockNotify.h"

#include <algorithm>

#include "devices/vsock/vsockSocket.h"
#include "lib/log/guestLog.h"

namespace {

// The window moves by this much at a time, and it is also the window's floor unless the queue is
// smaller.
constexpr uint64_t kWindowStep = 4096;

// What the peer doesn't hear of now it hears of with the next read or write. Each direction ends by
// itself: a peer that reads no more can still wait for room.
bool Send(const VSockSocket& socket, VSockPacketType type, VSockQueuePlace place = {}) {
    // WROTE and WAITING_WRITE speak of the queue that this end writes, the other types of the one
    // that the peer writes; this settles whose shutdown counts as the sender's.
    const bool isOfOurData = type == VSOCK_PACKET_WROTE || type == VSOCK_PACKET_WAITING_WRITE;
    const uint32_t sender = isOfOurData ? socket.shutdown : socket.peerShutdown;
    const uint32_t reader = isOfOurData ? socket.peerShutdown : socket.shutdown;
    const bool isNeeded =
        (sender & VSOCK_SHUTDOWN_SEND) == 0 && (reader & VSOCK_SHUTDOWN_RECEIVE) == 0;
    // A packet that is no longer needed counts as sent, so that callers clear their flags and
    // don't try again.
    return !isNeeded ||
           VSockSendPacket(socket, {.type = type, .argument = {place.generation, place.offset}});
}

bool HasRoomForPeer(VSockSocket* socket) {
    VSockNotify& notify = socket->notify;
    if (!notify.peerWaitsForRoom) {
        return false;
    }
    // The flag stops later checks of the same wait from shrinking the window again. With a queue
    // and window of 65536, the first check makes the window 61440, so the peer hears of room once
    // more than 4096 bytes are free.
    if (!notify.peerWaitSeen) {
        notify.window = notify.window < notify.minWindow + kWindowStep
                            ? notify.minWindow
                            : notify.window - kWindowStep;
        notify.peerWaitSeen = true;
    }
    const int64_t room = VMCIQueuePair_ConsumeFreeSpace(*socket->queuePair);
    // Errors are negative and must be sorted out before the cast, which would make them huge. The
    // subtraction can't wrap, as the window stays between minWindow and queueSize.
    if (room < 0 || static_cast<uint64_t>(room) <= socket->queueSize - notify.window) {
        return false;
    }
    notify.peerWaitSeen = false;
    return true;
}

void TellOfRoom(VSockSocket* socket) {
    // The flag falls only when the packet went out; after a failure the next read tries again.
    if (HasRoomForPeer(socket) && Send(*socket, VSOCK_PACKET_READ)) {
        socket->notify.peerWaitsForRoom = false;
    }
}

void TellOfData(VSockSocket* socket) {
    if (socket->notify.peerWaitsForData && VMCIQueuePair_ProduceBufReady(*socket->queuePair) > 0 &&
        Send(*socket, VSOCK_PACKET_WROTE)) {
        socket->notify.peerWaitsForData = false;
    }
}

}  // namespace

// Window and floor both come from queueSize, so that must be set first. A queue of 2048 bytes gets
// a floor of 2048, not 4096, which keeps the window within the queue.
void VSockNotify_Init(VSockSocket* socket, VSockNotifyKind kind) {
    socket->notify = {.kind = kind,
                      .window = socket->queueSize,
                      .minWindow = std::min(kWindowStep, socket->queueSize)};
}

bool VSockNotify_HandlePacket(VSockSocket* socket, const VSockPacket& packet, uint32_t* events) {
    VSockNotify& notify = socket->notify;
    const bool hasQueues = socket->queuePair != nullptr;
    switch (packet.type) {
        case VSOCK_PACKET_WROTE:
            // With the flag down, the next read that finds nothing may send WAITING_READ again.
            notify.toldWaitingForData = false;
            *events = VSOCK_EVENT_READABLE;
            return true;
        case VSOCK_PACKET_READ:
            notify.toldWaitingForRoom = false;
            *events = VSOCK_EVENT_WRITABLE;
            return true;
        case VSOCK_PACKET_WAITING_WRITE:
            notify.peerWaitsForRoom = true;
            notify.peerRoomPlace = {packet.argument[0], packet.argument[1]};
            // The wait is noted even without queues, but the answer has to look into the queue
            // pair.
            if (hasQueues) {
                TellOfRoom(socket);
            }
            return notify.kind == VSockNotifyKind::Packets;
        case VSOCK_PACKET_WAITING_READ:
            notify.peerWaitsForData = true;
            notify.peerDataPlace = {packet.argument[0], packet.argument[1]};
            if (hasQueues) {
                TellOfData(socket);
            }
            return notify.kind == VSockNotifyKind::Packets;
        default:
            return false;
    }
}

void VSockNotify_AfterRead(VSockSocket* socket, uint64_t head, uint64_t length) {
    VSockNotify& notify = socket->notify;
    // `head` is from before the read: in a queue of 65536 with head at 65000, taking 536 bytes
    // reaches the end and counts a pass. In the newer way the peer doesn't announce its wait; free
    // space equal to the bytes just taken shows that there was none before.
    if (notify.kind == VSockNotifyKind::Packets) {
        notify.consumeGeneration += length >= socket->queueSize - head ? 1 : 0;
    } else if (VMCIQueuePair_ConsumeFreeSpace(*socket->queuePair) == static_cast<int64_t>(length)) {
        notify.peerWaitsForRoom = true;  // the queue was full
    }
    TellOfRoom(socket);
}

void VSockNotify_AfterWrite(VSockSocket* socket, uint64_t tail, uint64_t length) {
    VSockNotify& notify = socket->notify;
    // The older way answers only a peer that said it waits. In the newer way, if just the bytes of
    // this write are ready, the queue was empty before and the peer is told at once.
    if (notify.kind == VSockNotifyKind::Packets) {
        notify.produceGeneration += length >= socket->queueSize - tail ? 1 : 0;
        TellOfData(socket);
    } else if (VMCIQueuePair_ProduceBufReady(*socket->queuePair) == static_cast<int64_t>(length) &&
               !Send(*socket, VSOCK_PACKET_WROTE)) {  // the queue was empty
        GUEST_LOG("VSock: The guest can't be told of data for port %u.\n", socket->remote.port);
    }
}

void VSockNotify_WaitForData(VSockSocket* socket) {
    VSockNotify& notify = socket->notify;
    // This comes before the early return, so the window grows in both ways and also when the peer
    // has been told already.
    notify.window = std::min(notify.window + kWindowStep, socket->queueSize);
    uint64_t tail;
    uint64_t head;
    if (notify.kind != VSockNotifyKind::Packets || notify.toldWaitingForData ||
        VMCIQueuePair_GetConsumeIndexes(*socket->queuePair, &tail, &head) != VMCI_SUCCESS) {
        return;
    }
    // The place asked for is one byte past head. With head at 65535 in a queue of 65536, that is
    // offset 0 of the next generation.
    const bool wraps = head + 1 >= socket->queueSize;
    notify.toldWaitingForData =
        Send(*socket, VSOCK_PACKET_WAITING_READ,
             {notify.consumeGeneration + (wraps ? 1 : 0), wraps ? 0 : head + 1});
}

void VSockNotify_WaitForRoom(VSockSocket* socket) {
    constexpr uint64_t kNeeded = 2;  // a full queue still has a byte free
    VSockNotify& notify = socket->notify;
    uint64_t tail;
    uint64_t head;
    if (notify.kind != VSockNotifyKind::Packets || notify.toldWaitingForRoom ||
        VMCIQueuePair_GetProduceIndexes(*socket->queuePair, &tail, &head) != VMCI_SUCCESS) {
        return;
    }
    // The place is where the reader's head must get to, and in a full queue the reader is a pass
    // behind the writer. With a size of 65536, tail 100 gives offset 102 of the generation before;
    // tail 65535 gives offset 1 of the current one.
    const bool fits = socket->queueSize - tail > kNeeded;
    notify.toldWaitingForRoom = Send(*socket, VSOCK_PACKET_WAITING_WRITE,
                                     {notify.produceGeneration - (fits ? 1 : 0),
                                      fits ? tail + kNeeded : tail + kNeeded - socket->queueSize});
}
