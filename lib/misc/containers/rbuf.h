// Byte strings that are cut and joined without copying: packets of layered protocols.
//
// A buffer is a leaf that holds bytes, or stands for a part of another one or for two joined. It
// never changes once it is shared, and lives as long as something refers to it. A unique_ptr holds
// one reference; plain pointers are borrowed. Buffers come from a pool, which limits their length
// and outlives them. A pool and its buffers are guarded by their owner's lock. Running out of
// memory ends the process.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

struct RBuf;
struct RBufPool;

// Drops a reference. Null is allowed. A unique_ptr calls it by itself.
void RBuf_Unref(RBuf* buffer);
// Warns when buffers are still in use. A unique_ptr calls it by itself.
void RBufPool_Destroy(RBufPool* pool);

template <>
struct std::default_delete<RBuf> {
    void operator()(RBuf* buffer) const { RBuf_Unref(buffer); }
};
template <>
struct std::default_delete<RBufPool> {
    void operator()(RBufPool* pool) const { RBufPool_Destroy(pool); }
};

// `maxLength` is the most bytes that joined buffers may have. The nodes that stand for parts and
// joints are allocated `nodesPerChunk` at a time.
std::unique_ptr<RBufPool> RBufPool_Create(uint32_t nodesPerChunk, uint32_t maxLength);
std::unique_ptr<RBuf> RBufPool_Empty(RBufPool* pool);

// A leaf of that many bytes, to be filled in through RBuf_Data before it is shared.
std::unique_ptr<RBuf> RBuf_New(RBufPool* pool, uint32_t length);
uint8_t* RBuf_Data(RBuf* leaf);
// 0 for null.
uint32_t RBuf_Length(const RBuf* buffer);
// Null for null.
std::unique_ptr<RBuf> RBuf_Ref(RBuf* buffer);

// A part of the buffer; null when the buffer ends before.
std::unique_ptr<RBuf> RBuf_Slice(RBuf* buffer, uint32_t offset, uint32_t length);
// Both joined. Either may be null. Beyond the pool's maximum length the result is empty, with a
// warning in the log.
std::unique_ptr<RBuf> RBuf_Concat(RBuf* first, RBuf* second);

// Visits a range of the buffer: copies it to `destination`, or, when that is null, lists where its
// pieces lie. Returns the number of pieces, of which only those are stored that have room. The
// range must lie inside the buffer.
size_t RBuf_Walk(const RBuf* buffer, uint32_t offset, uint32_t length, void* destination,
                 std::span<std::span<const uint8_t>> pieces = {});
// Copies the first `length` bytes. False, with nothing copied, when there are fewer.
[[nodiscard]] bool RBuf_CopyOut(const RBuf* buffer, uint32_t length, void* destination);

// Cuts a range out of the held buffer, which then holds what follows the range. Null, with the held
// buffer unchanged, when the buffer ends before.
std::unique_ptr<RBuf> RBuf_Take(std::unique_ptr<RBuf>* held, uint32_t offset, uint32_t length);
// Replaces the held buffer by itself with `buffer` joined to it.
void RBuf_Append(std::unique_ptr<RBuf>* held, RBuf* buffer);
