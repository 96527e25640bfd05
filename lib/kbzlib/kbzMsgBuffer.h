// The growable buffer in which a received message comes together. The payload follows the header in
// the same block, so a whole message costs one allocation and one copy.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

struct KbzMsgBuffer {
    uint32_t magic;  // KBZ_TAG_MSG_BUFFER
    uint32_t inUse;  // 1 until it is freed
    size_t length;
    size_t capacity;
    std::atomic<uint64_t>* account;  // counts the bytes of all buffers of a session

    uint8_t* Data() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* Data() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

void KbzMsgBuffer_Free(KbzMsgBuffer* buffer);  // accepts null
struct KbzMsgBufferDelete {
    void operator()(KbzMsgBuffer* buffer) const { KbzMsgBuffer_Free(buffer); }
};
using KbzMsgBufferPtr = std::unique_ptr<KbzMsgBuffer, KbzMsgBufferDelete>;

// Null when there is no memory, which a peer may ask for too much of.
// `account` outlives the buffer.
[[nodiscard]] KbzMsgBufferPtr KbzMsgBuffer_Create(size_t capacity, std::atomic<uint64_t>* account);
// Appends, and moves the buffer when it must grow, to twice the new length. False when there is no
// memory; the buffer is then unchanged.
[[nodiscard]] bool KbzMsgBuffer_Append(KbzMsgBufferPtr& buffer, const void* bytes, size_t length);
// Gives back room that a finished message has left over, where it is worth a call.
void KbzMsgBuffer_Trim(KbzMsgBufferPtr& buffer);
