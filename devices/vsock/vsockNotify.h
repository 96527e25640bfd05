// How the two ends of a connection wake each other. Data moves without packets; these tell that
// there is data for a reader that waits, or room for a writer that does.
//
// There are two ways. With the older one an end that begins to wait says so, and the other answers
// WROTE or READ once. With the newer one an end sends WROTE when it has written into an empty
// queue, and READ when it has made room in a full one.
//
// The writer isn't woken for every bit of room: it is when more than the queue's size less the
// notify window is free. The window shrinks while a writer waits again and again, and grows when
// the reader finds the queue empty.
#pragma once

#include <cstdint>

struct VSockPacket;
struct VSockSocket;

enum class VSockNotifyKind : uint32_t { None = 0, Packets = 1, QueueState = 2 };  // in checkpoints

struct VSockQueuePlace {
    uint64_t generation = 0;  // how often the position has passed the queue's end
    uint64_t offset = 0;
};

struct VSockNotify {
    VSockNotifyKind kind = VSockNotifyKind::None;
    bool peerWaitsForRoom = false;
    bool peerWaitSeen = false;  // the window has shrunk for this wait
    uint64_t window = 0;
    uint64_t minWindow = 0;

    // Of the older way alone.
    uint64_t produceGeneration = 0;
    uint64_t consumeGeneration = 0;
    bool peerWaitsForData = false;
    bool toldWaitingForData = false;
    bool toldWaitingForRoom = false;
    VSockQueuePlace peerDataPlace;
    VSockQueuePlace peerRoomPlace;
};

void VSockNotify_Init(VSockSocket* socket, VSockNotifyKind kind);
// True when the packet was one of these; `*events` gets what the owner is to hear.
[[nodiscard]] bool VSockNotify_HandlePacket(VSockSocket* socket, const VSockPacket& packet,
                                            uint32_t* events);

// After `length` bytes were taken from a queue whose head was at `head`, or put into one whose tail
// was at `tail`.
void VSockNotify_AfterRead(VSockSocket* socket, uint64_t head, uint64_t length);
void VSockNotify_AfterWrite(VSockSocket* socket, uint64_t tail, uint64_t length);
// This end found no data, or no room.
void VSockNotify_WaitForData(VSockSocket* socket);
void VSockNotify_WaitForRoom(VSockSocket* socket);
