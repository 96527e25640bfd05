// Lists of small nodes that come from chunks.
#include "lib/misc/containers/nodePool.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "lib/misc/allocate.h"

namespace {

constexpr uint32_t kDefaultNodesPerChunk = 32;

// The nodes start at a multiple of 8 and nodeSize is one too, which keeps each payload aligned.
struct Chunk {
    Chunk* next;
    alignas(8) char nodes[];
};

}  // namespace

// Free nodes are linked through their own `next`. Chunks are linked apart from them, since they
// are freed only with the pool.
struct NodePool {
    ListNode* freeList;
    Chunk* chunks;
    size_t payloadSize;
    size_t nodeSize;
    uint32_t nodesPerChunk;
};

namespace {

bool AddChunk(NodePool* pool) {
    auto* chunk = static_cast<Chunk*>(malloc(sizeof(Chunk) + pool->nodeSize * pool->nodesPerChunk));
    if (!chunk) {
        return false;
    }
    chunk->next = std::exchange(pool->chunks, chunk);
    // Freeing puts a node at the front, so going backwards makes a new chunk hand out its nodes in
    // rising address order.
    for (uint32_t i = pool->nodesPerChunk; i-- > 0;) {
        NodePool_Free(reinterpret_cast<ListNode*>(chunk->nodes + i * pool->nodeSize), pool);
    }
    return true;
}

}  // namespace

void NodePool_Destroy(NodePool* pool) {
    while (pool && pool->chunks) {
        // The next chunk is read before the old one is freed.
        free(std::exchange(pool->chunks, pool->chunks->next));
    }
    free(pool);
}

std::unique_ptr<NodePool> NodePool_Create(uint32_t payloadSize, uint32_t nodesPerChunk) {
    // Zeroed memory is already a valid empty pool, so a later failure can simply let the
    // unique_ptr destroy it.
    std::unique_ptr<NodePool> pool{static_cast<NodePool*>(calloc(1, sizeof(NodePool)))};
    if (!pool) {
        return nullptr;
    }
    pool->payloadSize = payloadSize;
    // Rounds the payload up to a multiple of 8: 5 bytes take 8, and 0 take none. Widening first
    // keeps the + 7 from wrapping in 32 bits.
    pool->nodeSize = sizeof(ListNode) + (size_t{payloadSize} + 7) / 8 * 8;
    pool->nodesPerChunk = nodesPerChunk ? nodesPerChunk : kDefaultNodesPerChunk;
    if (nodesPerChunk != 0 && !AddChunk(pool.get())) {
        return nullptr;
    }
    return pool;
}

ListNode* NodePool_Alloc(NodePool* pool) {
    if (!pool->freeList && !AddChunk(pool)) {
        return nullptr;
    }
    ListNode* node = std::exchange(pool->freeList, pool->freeList->next);
    node->next = nullptr;
    return node;
}

void NodePool_Free(ListNode* node, NodePool* pool) {
    node->next = std::exchange(pool->freeList, node);
}

void NodeList_Free(NodeList* list) {
    if (list) {
        // The nodes go back even to a shared pool, so that pool must outlive the list.
        NodeList_Clear(list);
        if (list->ownsPool) {
            NodePool_Destroy(list->pool);
        }
        free(list);
    }
}

// Overwrites every field: nodes still linked here are not given back, and an owned pool is
// forgotten.
void NodeList_Init(NodeList* list, NodePool* pool) { *list = {.pool = pool}; }

std::unique_ptr<NodeList> NodeList_New(NodePool* pool) {
    std::unique_ptr<NodeList> list{static_cast<NodeList*>(malloc(sizeof(NodeList)))};
    if (list) {
        NodeList_Init(list.get(), pool);
    }
    return list;
}

std::unique_ptr<NodeList> NodeList_NewWithOwnPool(uint32_t payloadSize, uint32_t nodesPerChunk) {
    std::unique_ptr<NodePool> pool = NodePool_Create(payloadSize, nodesPerChunk);
    std::unique_ptr<NodeList> list = pool ? NodeList_New(pool.get()) : nullptr;
    if (list) {
        // The pool changes hands only once the list exists; until then a failure destroys it here.
        list->pool = pool.release();
        list->ownsPool = true;
    }
    return list;
}

ListNode* NodeList_AllocNode(NodeList* list) { return NodePool_Alloc(list->pool); }

void NodeList_Append(NodeList* list, ListNode* node) {
    // Walks along the list end at a null link, so a reused node must lose its old one.
    node->next = nullptr;
    (list->tail ? list->tail->next : list->head) = node;
    list->tail = node;
}

void NodeList_Clear(NodeList* list) {
    if (list->head) {
        // Puts the whole chain in front of the free list without walking it: the last node gets
        // the old free list, whose head becomes the first node.
        list->tail->next = std::exchange(list->pool->freeList, list->head);
        list->head = list->tail = nullptr;
    }
}

void NodeList_Copy(NodeList* destination, const NodeList* source, NodePool* pool) {
    NodeList_Init(destination, pool ? pool : source->pool);
    // The smaller payload sets the size. If the destination's is larger, its remaining bytes stay
    // unset.
    size_t size = std::min(destination->pool->payloadSize, source->pool->payloadSize);
    for (const ListNode* node = source->head; node; node = node->next) {
        if (ListNode* copy = NodeList_AllocNode(destination)) {
            memcpy(copy->payload, node->payload, size);
            NodeList_Append(destination, copy);
        }
    }
}

void NodeList_SplitAfter(NodeList* list, ListNode* last, NodeList* rest) {
    NodeList_Init(rest, list->pool);
    // Cuts the link behind `last` and takes what followed. For a, b, c with `last` at a, the rest
    // is b, c.
    rest->head = std::exchange(last ? last->next : list->head, nullptr);
    if (rest->head) {
        // A null `last` leaves head and tail both null, a proper empty list. If nothing followed
        // `last`, the tail was already right.
        rest->tail = std::exchange(list->tail, last);
    }
}
