// Lists of small nodes that come from chunks instead of single allocations.
//
// A pool hands out nodes with a payload of one size, and lists link them. Payloads are raw bytes,
// aligned to 8, that their user sets. Pools and lists are guarded by their owner's lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct ListNode {
    ListNode* next;
    alignas(8) char payload[];
};

struct NodePool;

// Frees the pool and all nodes that it ever handed out. Null is allowed. A unique_ptr calls it by
// itself.
void NodePool_Destroy(NodePool* pool);

template <>
struct std::default_delete<NodePool> {
    void operator()(NodePool* pool) const { NodePool_Destroy(pool); }
};

// A pool, or null when memory runs out. The first chunk is allocated at once, or with the first
// node when `nodesPerChunk` is 0, which stands for 32.
std::unique_ptr<NodePool> NodePool_Create(uint32_t payloadSize, uint32_t nodesPerChunk);
// A node whose link is null, or null when memory runs out.
[[nodiscard]] ListNode* NodePool_Alloc(NodePool* pool);
void NodePool_Free(ListNode* node, NodePool* pool);

struct NodeList {
    ListNode* head = nullptr;
    ListNode* tail = nullptr;
    NodePool* pool = nullptr;
    bool ownsPool = false;
};

// Gives the nodes back to the pool, destroys the pool if the list owns it, and frees the list. Null
// is allowed. A unique_ptr calls it by itself.
void NodeList_Free(NodeList* list);

template <>
struct std::default_delete<NodeList> {
    void operator()(NodeList* list) const { NodeList_Free(list); }
};

// Makes a list in the caller's storage an empty one on the pool. It ends with NodeList_Clear.
void NodeList_Init(NodeList* list, NodePool* pool);
// The same in storage of its own, or null when memory runs out.
std::unique_ptr<NodeList> NodeList_New(NodePool* pool);
std::unique_ptr<NodeList> NodeList_NewWithOwnPool(uint32_t payloadSize, uint32_t nodesPerChunk);

// A node from the list's pool, not linked yet; null when memory runs out.
[[nodiscard]] ListNode* NodeList_AllocNode(NodeList* list);
void NodeList_Append(NodeList* list, ListNode* node);
// Gives all nodes back to the pool.
void NodeList_Clear(NodeList* list);
// Makes the destination a list on `pool`, or on the source's pool if that is null, and copies the
// payloads into it. Nodes for which there is no memory are left out.
void NodeList_Copy(NodeList* destination, const NodeList* source, NodePool* pool);
// Moves the nodes behind `last` into `rest`, which becomes a list on the same pool. All move when
// `last` is null.
void NodeList_SplitAfter(NodeList* list, ListNode* last, NodeList* rest);
