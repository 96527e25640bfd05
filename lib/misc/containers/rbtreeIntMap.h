// A map from 32-bit keys to pointers, in key order, whose tree can live in a shared region.
//
// Keys may occur more than once, and compare like sequence numbers: a comes before b when the
// 32-bit difference a - b is negative. Nodes never move; their key and value are read directly.
// A map is guarded by its owner's lock.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/misc/containers/memPool.h"
#include "lib/misc/containers/rbtree.h"

struct RbtreeIntMapNode {
    OffsetPtr parent;
    OffsetPtr left;
    OffsetPtr right;
    int32_t key;
    bool red;
    bool ownedByMap;  // freed on removal
    void* value;
};
static_assert(sizeof(RbtreeIntMapNode) == 40);

// What one process keeps of a map.
struct RbtreeIntMap {
    MemPool pool;
    void* userA;  // for the map's user; setting one clears the other
    void* userB;
    bool ownsSelf;  // allocated from the pool and freed with the map
    RbtreeHeader* header;
};

// Removes all nodes and frees what the map allocated. Null is allowed. A unique_ptr calls it by
// itself.
void RbtreeIntMap_Destroy(RbtreeIntMap* map);

template <>
struct std::default_delete<RbtreeIntMap> {
    void operator()(RbtreeIntMap* map) const { RbtreeIntMap_Destroy(map); }
};

// An empty map on the process heap; on the pool of another map; and the same with a sentinel of the
// caller's, unless that is null. Null when the pool has no memory left.
std::unique_ptr<RbtreeIntMap> RbtreeIntMap_Create();
std::unique_ptr<RbtreeIntMap> RbtreeIntMap_CreateLike(const RbtreeIntMap* map);
std::unique_ptr<RbtreeIntMap> RbtreeIntMap_CreateLikeWithNil(const RbtreeIntMap* map,
                                                             RbtreeIntMapNode* nil);
// Makes an empty tree for a map whose other fields the caller has set.
[[nodiscard]] bool RbtreeIntMap_InitHeader(RbtreeIntMap* map, RbtreeIntMapNode* nil);

// A node that the map allocates, behind those with the same key. Null when the pool has no memory
// left.
RbtreeIntMapNode* RbtreeIntMap_Insert(RbtreeIntMap* map, int32_t key, void* value);
// The same with a node of the caller's, which must outlive its time in the map. Returns it.
RbtreeIntMapNode* RbtreeIntMap_InsertNode(RbtreeIntMap* map, RbtreeIntMapNode* node, int32_t key,
                                          void* value);
void RbtreeIntMap_Remove(RbtreeIntMap* map, RbtreeIntMapNode* node);
// Removes the nodes from `first` up to, but not including, `end`; to the last when that is null.
void RbtreeIntMap_RemoveRange(RbtreeIntMap* map, RbtreeIntMapNode* first, RbtreeIntMapNode* end);
void RbtreeIntMap_Clear(RbtreeIntMap* map);

// Null when there is no such node.
RbtreeIntMapNode* RbtreeIntMap_Find(const RbtreeIntMap* map, int32_t key);  // any of the key's
RbtreeIntMapNode* RbtreeIntMap_LowerBound(const RbtreeIntMap* map,
                                          int32_t key);  // first not before
RbtreeIntMapNode* RbtreeIntMap_UpperBound(const RbtreeIntMap* map, int32_t key);  // first behind
RbtreeIntMapNode* RbtreeIntMap_First(const RbtreeIntMap* map);
RbtreeIntMapNode* RbtreeIntMap_Next(const RbtreeIntMap* map, const RbtreeIntMapNode* node);
// The last node when `node` is null.
RbtreeIntMapNode* RbtreeIntMap_Prev(const RbtreeIntMap* map, const RbtreeIntMapNode* node);

uint32_t RbtreeIntMap_Count(const RbtreeIntMap* map);
// Exchanges the trees of two maps on the same pool.
void RbtreeIntMap_Swap(RbtreeIntMap* map, RbtreeIntMap* other);
// Both return the former word.
void* RbtreeIntMap_SetUserA(RbtreeIntMap* map, void* word);
void* RbtreeIntMap_SetUserB(RbtreeIntMap* map, void* word);
