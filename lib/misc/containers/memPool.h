// Where a structure takes its memory: the operations of a heap, and the address that links count
// from.
//
// Structures that may live in a region which their users map at different addresses link their
// records by offsets from the region's start. On the process heap that base is 0, so that an offset
// is the address itself. Such a structure begins with a copy of its pool's record and passes itself
// as the pool argument of the operations.
#pragma once

#include <cstddef>
#include <cstdint>

struct MemPool {
    void* (*malloc)(MemPool* pool, size_t size);
    void* (*calloc)(MemPool* pool, size_t count, size_t size);  // zeroed
    void* (*realloc)(MemPool* pool, void* block, size_t size);
    void (*free)(MemPool* pool, void* block);  // null is allowed
    char* base;
    void* context;  // the heap's own
};

// An address in a structure, as its distance from the base; 0 is null. Nothing is ever allocated at
// offset 0.
using OffsetPtr = int64_t;

template <typename T>
T* MemPool_Get(const MemPool* pool, OffsetPtr offset) {
    return offset ? reinterpret_cast<T*>(reinterpret_cast<intptr_t>(pool->base) + offset) : nullptr;
}
inline OffsetPtr MemPool_Offset(const MemPool* pool, const void* address) {
    return address ? reinterpret_cast<intptr_t>(address) - reinterpret_cast<intptr_t>(pool->base)
                   : 0;
}

// The process heap. Its operations end the process when memory runs out. Returns true.
bool MemPool_InitStdHeap(MemPool* pool);
