// The ring in which a thread's probes leave what they put out, until the drain thread (drain.h)
// takes it.
//
// One thread writes at a time and one reads; neither waits for the other, takes a lock or
// allocates. A full ring refuses entries and remembers that with a marker, at which the reader
// ends the script. All entries of one firing carry the same number, and nobody reads them before
// the firing has ended: output comes out in the order of the firings, and each in one piece.
//
// An entry is a VpEntryHeader and its payload, at any address: copy fields, don't point at them.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>

enum VpEntryKind : uint32_t {
    VP_ENTRY_SAMPLE = 1,   // VpSample (aggregate.h)
    VP_ENTRY_RUNTIME = 2,  // VpRuntimeItem, 4 bytes of nothing, and what belongs to the item
    VP_ENTRY_WARNING = 3,  // these three: a text with its NUL
    VP_ENTRY_ERROR = 4,
    VP_ENTRY_LOG = 5,
    VP_ENTRY_EXIT = 6,         // no payload
    VP_ENTRY_OVERFLOW = 7,     // no payload; entries are missing from here on
    VP_ENTRY_CANCELLED = 8,    // to be skipped
    VP_ENTRY_ENVIRONMENT = 9,  // the monitor's
    VP_ENTRY_KINDS = 10,
};

// What a VP_ENTRY_RUNTIME does. The numbers are those of the builtins (builtins.h).
enum VpRuntimeItem : uint32_t {
    VP_ITEM_LOGINT = 2,      // u64 value
    VP_ITEM_LOGSTR = 3,      // text and NUL
    VP_ITEM_WRITEINT = 4,    // u64 value, u8 width
    VP_ITEM_PRINTA = 6,      // u64 aggregate, u64 VpPrintaFlags, u64 limit, format and NUL
    VP_ITEM_PRINTSTACK = 7,  // stack text and NUL
    VP_ITEM_CLEARAGGR = 8,   // u64 aggregate
    VP_ITEM_KINDS = 9,
};

struct VpEntryHeader {
    uint64_t sequence;   // of the firing
    uint16_t length;     // of the payload
    uint8_t inProgress;  // of a firing's first entry: the firing hasn't ended
    uint8_t reserved;
    uint32_t kind;  // VpEntryKind
};
static_assert(sizeof(VpEntryHeader) == 16);

inline constexpr uint32_t kVpRingSize = 65536;
inline constexpr uint32_t kVpMaxPayload = 496;
// An entry that begins near the end of the ring goes on behind it instead of wrapping.
inline constexpr uint32_t kVpRingSpill = sizeof(VpEntryHeader) + kVpMaxPayload;
// The last bytes are kept for the marker of an overflow.
inline constexpr uint32_t kVpMarkerLimit = kVpRingSize - sizeof(VpEntryHeader);
inline constexpr uint32_t kVpEntryLimit = kVpMarkerLimit - kVpRingSpill;

// A zeroed record is an empty queue.
struct VpQueue {
    // The writer's, null and 0 between firings.
    std::atomic<uint64_t>* nextSequence;
    uint64_t sequence;
    uint8_t* firstEntry;

    // Running counts of bytes; the place in the ring is the count modulo its size.
    std::atomic<uint32_t> written;
    std::atomic<uint32_t> read;
    uint8_t ring[kVpRingSize + kVpRingSpill];

    uint32_t Used() const {
        return written.load(std::memory_order_acquire) - read.load(std::memory_order_acquire);
    }
};

// ---- The writer --------------------------------------------------------------------------------

// Around whatever writes. The first entry takes its number from `nextSequence`, which all queues
// share; a firing that writes nothing takes none.
inline void VpQueueBeginFiring(VpQueue* queue, std::atomic<uint64_t>* nextSequence) {
    queue->nextSequence = nextSequence;
}
inline void VpQueueEndFiring(VpQueue* queue) {
    if (queue->firstEntry != nullptr) {
        std::atomic_ref(queue->firstEntry[offsetof(VpEntryHeader, inProgress)])
            .store(0, std::memory_order_release);
        queue->firstEntry = nullptr;
        queue->sequence = 0;
    }
    queue->nextSequence = nullptr;
}

// Where to write the payload of an entry, at most kVpMaxPayload bytes; null when the ring is full,
// which is marked. Whoever changes their mind simply doesn't commit.
uint8_t* VpQueueReserve(VpQueue* queue);
// Publishes what was written behind the last reservation.
void VpQueueCommit(VpQueue* queue, VpEntryKind kind, size_t length);
// Both at once. False when the ring is full.
bool VpQueueWrite(VpQueue* queue, VpEntryKind kind, const void* payload, size_t length);

// ---- The reader --------------------------------------------------------------------------------

// The oldest entry, with its payload behind `payload`. False when there is none, or when its firing
// goes on.
bool VpQueuePeek(VpQueue* queue, VpEntryHeader* header, const uint8_t** payload);
void VpQueuePop(VpQueue* queue, const VpEntryHeader& header);
// Forgets all that wasn't read. Only while nobody writes.
void VpQueueDiscard(VpQueue* queue);
