// A heap inside one region of memory. It links its blocks by offsets and keeps nothing outside the
// region, whose users may so map it at different addresses. The caller serialises all calls.
#pragma once

#include <cstddef>

#include "lib/misc/containers/memPool.h"

struct MXUserExclLock;

// Formats a region, which is aligned to 8 bytes, as blocks are. False for 64 bytes or less.
[[nodiscard]] bool OffsetHeap_Init(void* region, size_t size);
// Null when no free block is large enough; a block that can't be resized stays as it is.
void* OffsetHeap_Alloc(void* region, size_t size);
void* OffsetHeap_Realloc(void* region, void* block, size_t size);
void OffsetHeap_Free(void* region, void* block);  // null is allowed

// A pool over such a heap. A size of 0 takes the region as formatted; false when it can't be
// formatted. The second pool takes `lock` around each operation, and ends the process when the
// region is full.
[[nodiscard]] bool MemPool_InitHeap(MemPool* pool, void* region, size_t size);
[[nodiscard]] bool MemPool_InitHeapLocked(MemPool* pool, void* region, size_t size,
                                          MXUserExclLock* lock);
