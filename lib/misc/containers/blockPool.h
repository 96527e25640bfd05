// A cache of heap blocks of one size, for records that come and go at a high rate: I/O requests,
// completions, work items.
//
// Blocks are taken and given back on any thread without a lock, and are kept without limit until
// the pool is destroyed. They are aligned to 8 bytes.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

struct BlockPool {
    size_t blockSize = 0;
    std::atomic<int32_t> numFree = 0;  // about as many blocks as the list has
    std::atomic<void*> freeList = nullptr;
};

void BlockPool_Init(BlockPool* pool, size_t blockSize);
// A block that isn't cleared. Never null: the process ends when memory runs out.
[[nodiscard]] void* BlockPool_Alloc(BlockPool* pool);
// Gives the block back to its pool, which must still exist. Null is allowed.
void BlockPool_Free(void* block);
// Frees the cached blocks. No other thread may use the pool meanwhile. Blocks that are in use stay
// valid; the pool can still be used and takes them back.
void BlockPool_Destroy(BlockPool* pool);
