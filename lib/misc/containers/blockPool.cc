// A cache of heap blocks of one size.
//
// Each block has a header that names its pool while the block is in use, and the next free block
// while it is on the list. A thread takes the whole list before it looks into it, so that it never
// reads a block which another one may be taking at that moment.
#include "lib/misc/containers/blockPool.h"

#include "lib/misc/allocate.h"

namespace {

struct Block {
    void* link;
    char memory[];
};

Block* Next(Block* block) { return static_cast<Block*>(block->link); }

// Puts blocks back that another thread's frees may have joined meanwhile.
void GiveBack(BlockPool* pool, Block* blocks) {
    void* empty = nullptr;
    while (!pool->freeList.compare_exchange_weak(empty, blocks, std::memory_order_release,
                                                 std::memory_order_relaxed)) {
        if (auto* freed =
                static_cast<Block*>(pool->freeList.exchange(nullptr, std::memory_order_acquire))) {
            Block* last = freed;
            while (last->link) {
                last = Next(last);
            }
            last->link = blocks;
            blocks = freed;
        }
        empty = nullptr;
    }
}

}  // namespace

void BlockPool_Init(BlockPool* pool, size_t blockSize) {
    pool->blockSize = blockSize;
    pool->numFree.store(0, std::memory_order_relaxed);
    pool->freeList.store(nullptr, std::memory_order_relaxed);
}

void* BlockPool_Alloc(BlockPool* pool) {
    auto* block = static_cast<Block*>(pool->freeList.exchange(nullptr, std::memory_order_acquire));
    if (block) {
        pool->numFree.fetch_sub(1, std::memory_order_relaxed);
        if (Block* rest = Next(block)) {
            GiveBack(pool, rest);
        }
        block->link = pool;
    } else {
        block = static_cast<Block*>(Util_MallocOrPanic(sizeof(Block) + pool->blockSize));
        // While another thread holds the list, a block goes back to the heap after its use: the
        // pool would grow without need.
        block->link = pool->numFree.load(std::memory_order_relaxed) == 0 ? pool : nullptr;
    }
    return block->memory;
}

void BlockPool_Free(void* memory) {
    if (!memory) {
        return;
    }
    auto* block = reinterpret_cast<Block*>(static_cast<char*>(memory) - sizeof(Block));
    auto* pool = static_cast<BlockPool*>(block->link);
    if (!pool) {
        free(block);
        return;
    }
    pool->numFree.fetch_add(1, std::memory_order_relaxed);
    block->link = pool->freeList.load(std::memory_order_relaxed);
    while (!pool->freeList.compare_exchange_weak(block->link, block, std::memory_order_release,
                                                 std::memory_order_relaxed)) {
    }
}

void BlockPool_Destroy(BlockPool* pool) {
    auto* block = static_cast<Block*>(pool->freeList.exchange(nullptr, std::memory_order_acquire));
    while (block) {
        Block* next = Next(block);
        free(block);
        pool->numFree.fetch_sub(1, std::memory_order_relaxed);
        block = next;
    }
}
