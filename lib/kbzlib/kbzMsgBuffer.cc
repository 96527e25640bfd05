#include "lib/kbzlib/kbzMsgBuffer.h"

#include <cstdlib>
#include <cstring>

#include "lib/kbzlib/kbzObject.h"

namespace {

constexpr int kFreedByte = 0xFE;

}  // namespace

void KbzMsgBuffer_Free(KbzMsgBuffer* buffer) {
    if (buffer != nullptr) {
        memset(static_cast<void*>(buffer), kFreedByte, sizeof *buffer);
        free(buffer);
    }
}

KbzMsgBufferPtr KbzMsgBuffer_Create(size_t capacity) {
    KbzMsgBufferPtr buffer(static_cast<KbzMsgBuffer*>(malloc(sizeof(KbzMsgBuffer) + capacity)));
    if (buffer != nullptr) {
        *buffer = {.magic = KBZ_TAG_MSG_BUFFER, .inUse = 1, .length = 0, .capacity = capacity};
    }
    return buffer;
}

bool KbzMsgBuffer_Append(KbzMsgBufferPtr& buffer, const void* bytes, size_t length) {
    if (buffer->capacity - buffer->length < length) {
        const size_t capacity = 2 * (buffer->length + length);
        void* const grown = realloc(buffer.get(), sizeof(KbzMsgBuffer) + capacity);
        if (grown == nullptr) {
            return false;
        }
        (void)buffer.release();
        buffer.reset(static_cast<KbzMsgBuffer*>(grown));
        buffer->capacity = capacity;
    }
    if (length > 0) {
        memcpy(buffer->Data() + buffer->length, bytes, length);
        buffer->length += length;
    }
    return true;
}
