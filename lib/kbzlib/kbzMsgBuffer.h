// The growable buffer in which a received message comes together. The payload follows the header in
// the same block, so a whole message costs one allocation and one copy.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct KbzMsgBuffer {
    uint32_t magic;  // KBZ_TAG_MSG_BUFFER
    uint32_t inUse;  // 1 until it is freed
    size_t length;
    size_t capacity;

    uint8_t* Data() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* Data() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

void KbzMsgBuffer_Free(KbzMsgBuffer* buffer);  // accepts null
struct KbzMsgBufferDelete {
    void operator()(KbzMsgBuffer* buffer) const { KbzMsgBuffer_Free(buffer); }
};
using KbzMsgBufferPtr = std::unique_ptr<KbzMsgBuffer, KbzMsgBufferDelete>;

// Null when there is no memory, which a peer may ask for too much of.
[[nodiscard]] KbzMsgBufferPtr KbzMsgBuffer_Create(size_t capacity);
// Appends, and moves the buffer when it must grow, to twice the new length. False when there is no
// memory; the buffer is then unchanged.
[[nodiscard]] bool KbzMsgBuffer_Append(KbzMsgBufferPtr& buffer, const void* bytes, size_t length);
