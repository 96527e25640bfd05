/*
 * Carries entries from one writer to one reader through a ring, without a lock. `written` and
 * `read` are running counts of bytes; only their remainder gives a place. The writer fills in the
 * payload first and then commits, and the reader peeks before it pops.
 */
#include "lib/vprobe/queue.h"

namespace {

uint8_t* Place(VpQueue* queue, uint32_t count) { return queue->ring + count % kVpRingSize; }

}  // namespace

uint8_t* VpQueueReserve(VpQueue* queue) {
    const uint32_t used = queue->Used();
    if (used > kVpEntryLimit) {
        if (used <= kVpMarkerLimit) {
            // Uses room kept above the entry limit, so the reader learns of the loss.
            VpQueueCommit(queue, VP_ENTRY_OVERFLOW, 0);
        }
        return nullptr;
    }
    return Place(queue, queue->written.load(std::memory_order_relaxed)) + sizeof(VpEntryHeader);
}

void VpQueueCommit(VpQueue* queue, VpEntryKind kind, size_t length) {
    const uint32_t written = queue->written.load(std::memory_order_relaxed);
    uint8_t* const entry = Place(queue, written);
    const bool isFirst = queue->firstEntry == nullptr;
    if (isFirst) {
        // The number is taken with a firing's first entry; later entries share it, and a firing
        // without entries uses none.
        queue->sequence = queue->nextSequence->fetch_add(1);
        queue->firstEntry = entry;
    }
    const VpEntryHeader header{.sequence = queue->sequence,
                               .length = static_cast<uint16_t>(length),
                               .inProgress = isFirst,
                               .reserved = 0,
                               .kind = kind};
    memcpy(entry, &header, sizeof header);
    const auto size = static_cast<uint32_t>(sizeof header + length);
    // Published last, so a reader that sees the new count also sees the entry's bytes.
    queue->written.store(written + size, std::memory_order_release);
}

bool VpQueueWrite(VpQueue* queue, VpEntryKind kind, const void* payload, size_t length) {
    uint8_t* const place = VpQueueReserve(queue);
    if (place == nullptr) {
        return false;
    }
    // An empty entry may come with a null payload, which memcpy must not get.
    if (length != 0) {
        memcpy(place, payload, length);
    }
    VpQueueCommit(queue, kind, length);
    return true;
}

bool VpQueuePeek(VpQueue* queue, VpEntryHeader* header, const uint8_t** payload) {
    const uint32_t read = queue->read.load(std::memory_order_relaxed);
    if (queue->written.load(std::memory_order_acquire) == read) {
        return false;
    }
    uint8_t* const entry = Place(queue, read);
    const uint8_t inProgress =
        std::atomic_ref(entry[offsetof(VpEntryHeader, inProgress)]).load(std::memory_order_acquire);
    // Only a firing's first entry carries the flag, but it also holds back the entries behind it.
    if (inProgress != 0) {
        return false;
    }
    memcpy(header, entry, sizeof *header);
    *payload = entry + sizeof *header;
    return true;
}

void VpQueuePop(VpQueue* queue, const VpEntryHeader& header) {
    // Frees the bytes for the writer, so the payload from VpQueuePeek must no longer be used.
    queue->read.fetch_add(static_cast<uint32_t>(sizeof header + header.length),
                          std::memory_order_release);
}

void VpQueueDiscard(VpQueue* queue) {
    queue->read.store(queue->written.load(std::memory_order_acquire), std::memory_order_release);
}
