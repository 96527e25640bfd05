// A map from 32-bit keys to pointers, in key order, whose tree can live in a shared region.
#include "lib/misc/containers/rbtreeIntMap.h"

#include <utility>

namespace {

using Node = RbtreeIntMapNode;

// Built anew for each call, because the view keeps the sentinel's address, which changes when
// trees are swapped or the region moves.
Rbtree<Node> Tree(const RbtreeIntMap* map) { return {&map->pool, map->header}; }

// The unsigned subtraction wraps instead of overflowing: 0x7fffffff minus -0x80000000 gives
// 0xffffffff, which is -1, so the largest key comes just before the smallest. The order is
// consistent only while the keys of a map span less than half of the 32-bit range.
bool IsBefore(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b)) < 0;
}

// The first node for which isTooLow is false.
template <typename Predicate>
Node* Search(const RbtreeIntMap* map, Predicate isTooLow) {
    Rbtree<Node> tree = Tree(map);
    Node* found = nullptr;
    for (Node* node = tree.Root(); node != tree.Nil();) {
        if (isTooLow(node->key)) {
            node = tree.Child(node, &Node::right);
        } else {
            // A candidate; only its left subtree can hold an earlier one. This needs a predicate
            // that is true for a leading run of nodes and false from there on.
            found = node;
            node = tree.Child(node, &Node::left);
        }
    }
    return found;
}

void Link(RbtreeIntMap* map, Node* node) {
    Rbtree<Node> tree = Tree(map);
    Node* parent = tree.Nil();
    Rbtree<Node>::Side side = &Node::left;
    for (Node* next = tree.Root(); next != tree.Nil(); next = tree.Child(parent, side)) {
        parent = next;
        // Equal keys go right, which puts the new node behind those with the same key.
        side = IsBefore(node->key, parent->key) ? &Node::left : &Node::right;
    }
    tree.Link(node, parent, side);
}

// The memory is zeroed, so the user words of a new map start as null.
template <typename T>
T* Allocate(MemPool* pool) {
    return static_cast<T*>(pool->calloc(pool, 1, sizeof(T)));
}

std::unique_ptr<RbtreeIntMap> Create(MemPool pool, Node* nil) {
    std::unique_ptr<RbtreeIntMap> map{Allocate<RbtreeIntMap>(&pool)};
    if (!map) {
        return nullptr;
    }
    map->pool = pool;
    // Set before the header is made: when that fails, the unique_ptr destroys the map, which has a
    // null header by then and is only given back to the pool.
    map->ownsSelf = true;
    return RbtreeIntMap_InitHeader(map.get(), nil) ? std::move(map) : nullptr;
}

}  // namespace

std::unique_ptr<RbtreeIntMap> RbtreeIntMap_Create() {
    MemPool pool;
    MemPool_InitStdHeap(&pool);
    return Create(pool, nullptr);
}

std::unique_ptr<RbtreeIntMap> RbtreeIntMap_CreateLike(const RbtreeIntMap* map) {
    return Create(map->pool, nullptr);
}

std::unique_ptr<RbtreeIntMap> RbtreeIntMap_CreateLikeWithNil(const RbtreeIntMap* map,
                                                             RbtreeIntMapNode* nil) {
    return Create(map->pool, nil);
}

bool RbtreeIntMap_InitHeader(RbtreeIntMap* map, RbtreeIntMapNode* nil) {
    Node* sentinel = nil ? nil : Allocate<Node>(&map->pool);
    // The header ends up null whichever allocation failed, so one test covers both.
    map->header = sentinel ? Allocate<RbtreeHeader>(&map->pool) : nullptr;
    if (!map->header) {
        if (!nil) {
            map->pool.free(&map->pool, sentinel);
        }
        return false;
    }
    // The sentinel links to itself and is black, since `red` is left out below and becomes false.
    OffsetPtr offset = MemPool_Offset(&map->pool, sentinel);
    *sentinel = {.parent = offset, .left = offset, .right = offset};
    *map->header = {.root = offset, .nil = offset, .ownsNil = nil == nullptr, .count = 0};
    return true;
}

void RbtreeIntMap_Destroy(RbtreeIntMap* map) {
    if (!map) {
        return;
    }
    if (map->header) {
        // Unlinking reads the sentinel and the header, so the nodes go first, then the sentinel,
        // then the header.
        RbtreeIntMap_Clear(map);
        if (map->header->ownsNil) {
            map->pool.free(&map->pool, Tree(map).Nil());
        }
        map->pool.free(&map->pool, std::exchange(map->header, nullptr));
    }
    if (map->ownsSelf) {
        // The pool's functions are stored in the map itself, so they are copied out before its
        // memory goes.
        MemPool pool = map->pool;
        pool.free(&pool, map);
    }
}

RbtreeIntMapNode* RbtreeIntMap_Insert(RbtreeIntMap* map, int32_t key, void* value) {
    Node* node = Allocate<Node>(&map->pool);
    if (node) {
        *node = {.key = key, .ownedByMap = true, .value = value};
        Link(map, node);
    }
    return node;
}

RbtreeIntMapNode* RbtreeIntMap_InsertNode(RbtreeIntMap* map, RbtreeIntMapNode* node, int32_t key,
                                          void* value) {
    *node = {.key = key, .ownedByMap = false, .value = value};
    Link(map, node);
    return node;
}

void RbtreeIntMap_Remove(RbtreeIntMap* map, RbtreeIntMapNode* node) {
    // Unlink rewires the neighbours and reads the node's links, so the node can be freed only
    // afterwards.
    Tree(map).Unlink(node);
    if (node->ownedByMap) {
        map->pool.free(&map->pool, node);
    }
}

void RbtreeIntMap_RemoveRange(RbtreeIntMap* map, RbtreeIntMapNode* first, RbtreeIntMapNode* end) {
    while (first && first != end) {
        // The successor is looked up before the removal, which may free the node. An `end` that
        // lies before `first` is not met, and the removal then runs to the last node.
        RbtreeIntMap_Remove(map, std::exchange(first, RbtreeIntMap_Next(map, first)));
    }
}

void RbtreeIntMap_Clear(RbtreeIntMap* map) {
    RbtreeIntMap_RemoveRange(map, RbtreeIntMap_First(map), nullptr);
}

RbtreeIntMapNode* RbtreeIntMap_Find(const RbtreeIntMap* map, int32_t key) {
    // The lower bound is the first node with this key if there is one, otherwise a node with a
    // later key or null.
    Node* node = RbtreeIntMap_LowerBound(map, key);
    return node && node->key == key ? node : nullptr;
}

RbtreeIntMapNode* RbtreeIntMap_LowerBound(const RbtreeIntMap* map, int32_t key) {
    return Search(map, [key](int32_t nodeKey) { return IsBefore(nodeKey, key); });
}

RbtreeIntMapNode* RbtreeIntMap_UpperBound(const RbtreeIntMap* map, int32_t key) {
    // Nodes with the key itself count as too low here. With keys 1, 3, 3, 5 and key 3, the lower
    // bound is the first 3 and this returns 5.
    return Search(map, [key](int32_t nodeKey) { return !IsBefore(key, nodeKey); });
}

RbtreeIntMapNode* RbtreeIntMap_First(const RbtreeIntMap* map) { return Tree(map).First(); }

RbtreeIntMapNode* RbtreeIntMap_Next(const RbtreeIntMap* map, const RbtreeIntMapNode* node) {
    return Tree(map).Next(node);
}

RbtreeIntMapNode* RbtreeIntMap_Prev(const RbtreeIntMap* map, const RbtreeIntMapNode* node) {
    // Null stands for the place behind the last node, so a backward walk can start from it.
    return node ? Tree(map).Prev(node) : Tree(map).Last();
}

uint32_t RbtreeIntMap_Count(const RbtreeIntMap* map) { return map->header->count; }

void RbtreeIntMap_Swap(RbtreeIntMap* map, RbtreeIntMap* other) {
    // The contents change places, not the pointers, so each header stays where it is. Root and
    // sentinel are offsets, which mean the same node only within one pool.
    std::swap(*map->header, *other->header);
}

void* RbtreeIntMap_SetUserA(RbtreeIntMap* map, void* word) {
    // Only the former `userA` is returned; a word in `userB` is dropped without notice to the
    // caller.
    map->userB = nullptr;
    return std::exchange(map->userA, word);
}

void* RbtreeIntMap_SetUserB(RbtreeIntMap* map, void* word) {
    map->userA = nullptr;
    return std::exchange(map->userB, word);
}
