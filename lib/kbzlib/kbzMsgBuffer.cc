/*
 * Allocates, grows, trims and frees message buffers, and keeps the session's byte account in step
 * with each change of size. Growing and trimming both go through Resize, which may move the block,
 * so pointers from Data() do not outlive a call to either.
 */
#include "lib/kbzlib/kbzMsgBuffer.h"

#include <cstdlib>
#include <cstring>

#include "lib/kbzlib/kbzObject.h"

namespace {

constexpr int kFreedByte = 0xFE;
constexpr size_t kWorthTrimming = 4096;
// Counted for each buffer: its header, and about what the lists and the event that hold it take.
constexpr size_t kOverhead = sizeof(KbzMsgBuffer) + 256;

// Moves the buffer into a block of another size. False when there is none.
bool Resize(KbzMsgBufferPtr& buffer, size_t capacity) {
    // On failure realloc leaves the old block as it was, and the buffer still owns it.
    void* const moved = realloc(buffer.get(), sizeof(KbzMsgBuffer) + capacity);
    if (moved == nullptr) {
        return false;
    }
    (void)buffer.release();
    buffer.reset(static_cast<KbzMsgBuffer*>(moved));
    *buffer->account += capacity - buffer->capacity;  // modulo 2^64 when it shrinks
    buffer->capacity = capacity;
    return true;
}

}  // namespace

void KbzMsgBuffer_Free(KbzMsgBuffer* buffer) {
    if (buffer != nullptr) {
        *buffer->account -= kOverhead + buffer->capacity;
        // A stale pointer then no longer shows the tag or an inUse of 1.
        memset(static_cast<void*>(buffer), kFreedByte, sizeof *buffer);
        free(buffer);
    }
}

KbzMsgBufferPtr KbzMsgBuffer_Create(size_t capacity, std::atomic<uint64_t>* account) {
    KbzMsgBufferPtr buffer(static_cast<KbzMsgBuffer*>(malloc(sizeof(KbzMsgBuffer) + capacity)));
    if (buffer != nullptr) {
        *buffer = {.magic = KBZ_TAG_MSG_BUFFER,
                   .inUse = 1,
                   .length = 0,
                   .capacity = capacity,
                   .account = account};
        *account += kOverhead + capacity;
    }
    return buffer;
}

bool KbzMsgBuffer_Append(KbzMsgBufferPtr& buffer, const void* bytes, size_t length) {
    // With capacity 100 and length 80, adding 30 bytes finds only 20 free and grows to 220.
    if (buffer->capacity - buffer->length < length &&
        !Resize(buffer, 2 * (buffer->length + length))) {
        return false;
    }
    // An empty append may pass null, which memcpy does not allow.
    if (length > 0) {
        memcpy(buffer->Data() + buffer->length, bytes, length);
        buffer->length += length;
    }
    return true;
}

void KbzMsgBuffer_Trim(KbzMsgBufferPtr& buffer) {
    // At length 500 a capacity of 10000 is trimmed, as 5000 exceeds 4596; at length 1000 it stays.
    if (buffer->capacity / 2 > buffer->length + kWorthTrimming) {
        (void)Resize(buffer, buffer->length);
    }
}
