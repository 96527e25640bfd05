// The heap inside a region: a header, and then blocks without gaps up to the region's end. All
// offsets count from the region's first byte.
#include "lib/vmdb/offsetHeap.h"

#include <algorithm>
#include <cstring>

#include "lib/lock/userLock.h"
#include "lib/panic/panic.h"

namespace {

constexpr int64_t kNone = -1;
constexpr size_t kAlignment = 8;

struct Block {
    int64_t size;          // with this header
    int64_t previousSize;  // of the block before it in the region; 0 for the first
    int64_t nextFree;      // kNone at the list's ends; both are 0 while the block is in use
    int64_t previousFree;

    bool IsFree() const { return nextFree != 0; }
    size_t Capacity() const { return size - sizeof(Block); }
    Block* Plus(int64_t bytes) {
        return reinterpret_cast<Block*>(reinterpret_cast<char*>(this) + bytes);
    }
};

struct Heap {
    int64_t size;
    int64_t firstFree;
    int64_t reserved[2];

    Block* At(int64_t offset) {
        return offset == kNone ? nullptr : reinterpret_cast<Block*>(this)->Plus(offset);
    }
    int64_t OffsetOf(const Block* block) const {
        return reinterpret_cast<const char*>(block) - reinterpret_cast<const char*>(this);
    }
    Block* Behind(Block* block) {
        return OffsetOf(block) + block->size < size ? block->Plus(block->size) : nullptr;
    }
    void Resize(Block* block, int64_t newSize) {
        block->size = newSize;
        if (Block* behind = Behind(block)) {
            behind->previousSize = newSize;
        }
    }
    // Puts the block into the free list, behind the one at `previous`.
    void Link(Block* block, int64_t previous) {
        int64_t& link = previous == kNone ? firstFree : At(previous)->nextFree;
        block->previousFree = previous;
        block->nextFree = link;
        link = OffsetOf(block);
        if (Block* next = At(block->nextFree)) {
            next->previousFree = link;
        }
    }
    void Unlink(Block* block) {
        (block->previousFree == kNone ? firstFree : At(block->previousFree)->nextFree) =
            block->nextFree;
        if (Block* next = At(block->nextFree)) {
            next->previousFree = block->previousFree;
        }
        block->nextFree = block->previousFree = 0;
    }
    void MergeIfFree(Block* first, Block* second) {
        if (second != nullptr && first->IsFree() && second->IsFree()) {
            Unlink(second);
            Resize(first, first->size + second->size);
        }
    }
};

MXUserExclLock* LockOf(const MemPool* pool) { return static_cast<MXUserExclLock*>(pool->context); }

void* PoolRealloc(MemPool* pool, void* block, size_t size) {
    if (LockOf(pool) == nullptr) {
        return OffsetHeap_Realloc(pool->base, block, size);
    }
    ExclLockScope locked(LockOf(pool));
    void* const result = OffsetHeap_Realloc(pool->base, block, size);
    locked.Release();
    if (result == nullptr && (size != 0 || block == nullptr)) {
        Panic("Out of memory trying to allocate %zu bytes.", size);
    }
    return result;
}

void* PoolMalloc(MemPool* pool, size_t size) { return PoolRealloc(pool, nullptr, size); }

void* PoolCalloc(MemPool* pool, size_t count, size_t size) {
    const size_t total = size != 0 && count > SIZE_MAX / size ? SIZE_MAX : count * size;
    void* const block = PoolMalloc(pool, total);
    return block != nullptr ? memset(block, 0, total) : nullptr;
}

void PoolFree(MemPool* pool, void* block) {
    if (block != nullptr) {
        PoolRealloc(pool, block, 0);
    }
}

}  // namespace

bool OffsetHeap_Init(void* region, size_t size) {
    if (size <= sizeof(Heap) + sizeof(Block)) {
        return false;
    }
    Heap* const heap = static_cast<Heap*>(region);
    heap->size = size;
    heap->firstFree = sizeof(Heap);
    *heap->At(heap->firstFree) = {heap->size - heap->firstFree, 0, kNone, kNone};
    return true;
}

void* OffsetHeap_Alloc(void* region, size_t size) {
    Heap* const heap = static_cast<Heap*>(region);
    if (size > static_cast<size_t>(heap->size)) {
        return nullptr;
    }
    const size_t need = (size + kAlignment - 1) / kAlignment * kAlignment;
    // Taking the lower of the first two that fit keeps the region's end in one piece.
    Block* chosen = nullptr;
    for (Block* block = heap->At(heap->firstFree); block; block = heap->At(block->nextFree)) {
        if (block->Capacity() >= need && chosen == nullptr) {
            chosen = block;
        } else if (block->Capacity() >= need) {
            chosen = std::min(chosen, block);
            break;
        }
    }
    if (chosen == nullptr) {
        return nullptr;
    }
    if (const size_t spare = chosen->Capacity() - need; spare > sizeof(Block)) {
        heap->Resize(chosen, sizeof(Block) + need);
        heap->Resize(heap->Behind(chosen), spare);
        heap->Link(heap->Behind(chosen), heap->OffsetOf(chosen));
    }
    heap->Unlink(chosen);
    return chosen + 1;
}

void OffsetHeap_Free(void* region, void* block) {
    if (block == nullptr) {
        return;
    }
    Heap* const heap = static_cast<Heap*>(region);
    Block* const freed = static_cast<Block*>(block) - 1;
    heap->Link(freed, kNone);
    heap->MergeIfFree(freed, heap->Behind(freed));
    if (freed->previousSize != 0) {
        heap->MergeIfFree(freed->Plus(-freed->previousSize), freed);
    }
}

void* OffsetHeap_Realloc(void* region, void* block, size_t size) {
    if (block == nullptr) {
        return OffsetHeap_Alloc(region, size);
    }
    const size_t capacity = (static_cast<Block*>(block) - 1)->Capacity();
    void* moved = nullptr;
    if (size != 0) {
        moved = size == capacity ? block : OffsetHeap_Alloc(region, size);
        if (moved == nullptr || moved == block) {
            return moved;
        }
        memcpy(moved, block, std::min(size, capacity));
    }
    OffsetHeap_Free(region, block);
    return moved;
}

bool MemPool_InitHeap(MemPool* pool, void* region, size_t size) {
    return MemPool_InitHeapLocked(pool, region, size, nullptr);
}

bool MemPool_InitHeapLocked(MemPool* pool, void* region, size_t size, MXUserExclLock* lock) {
    *pool = {.malloc = PoolMalloc,
             .calloc = PoolCalloc,
             .realloc = PoolRealloc,
             .free = PoolFree,
             .base = static_cast<char*>(region),
             .context = lock};
    return size == 0 || OffsetHeap_Init(region, size);
}
