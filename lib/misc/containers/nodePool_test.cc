/*
 * Exercises a node pool and the lists that draw on it. Add builds a list with one letter per node,
 * and Text reads it back, checking on the way that the tail is the last node reached. The lists
 * cut in the loop share one pool, so nodes cleared from one can serve the next.
 */
#include "lib/misc/containers/nodePool.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

namespace {

void Add(NodeList* list, const char* letters) {
    for (; *letters; letters++) {
        ListNode* node = NodeList_AllocNode(list);
        node->payload[0] = *letters;
        NodeList_Append(list, node);
    }
}

std::string Text(const NodeList* list) {
    std::string letters;
    const ListNode* last = nullptr;
    for (const ListNode* node = list->head; node; node = node->next) {
        letters += node->payload[0];
        last = node;
    }
    EXPECT_EQ(list->tail, last);
    return letters;
}

TEST(NodePool, HandsOutNodesOfAllChunks) {
    for (uint32_t nodesPerChunk : {0, 1, 5}) {
        auto pool = NodePool_Create(12, nodesPerChunk);
        std::set<char*> nodes;
        for (int i = 0; i < 100; i++) {
            auto* node = reinterpret_cast<char*>(NodePool_Alloc(pool.get()));
            auto next = nodes.insert(node).first;
            // The set is sorted by address, so this is the nearest node above; 8 + 12 bytes must
            // fit in between.
            EXPECT_TRUE(++next == nodes.end() || *next - node >= 8 + 12);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(node) % 8, 0u);
        }
        EXPECT_EQ(nodes.size(), 100u);
    }
}

TEST(NodeList, CutsCopiesAndClears) {
    auto pool = NodePool_Create(1, 4);
    // Index of the last node that stays; -1 leaves `node` null, which moves the whole list to
    // `rest`.
    for (int last : {-1, 0, 2}) {
        auto list = NodeList_New(pool.get());
        Add(list.get(), "abc");
        ListNode* node = nullptr;
        for (int i = 0; i <= last; i++) {
            node = node ? node->next : list->head;
        }
        NodeList rest;
        NodeList_SplitAfter(list.get(), node, &rest);
        EXPECT_EQ(Text(list.get()), std::string("abc").substr(0, last + 1));
        EXPECT_EQ(Text(&rest), std::string("abc").substr(last + 1));
        Add(&rest, "d");
        Add(list.get(), "e");
        // For `last` 0, "ae" and "bcd" must give "aebcd".
        EXPECT_EQ(Text(list.get()) + Text(&rest), std::string("abc").insert(last + 1, "e") + "d");
        NodeList_Clear(&rest);
        NodeList_Clear(&rest);
    }

    auto list = NodeList_NewWithOwnPool(8, 0);
    Add(list.get(), "xyz");
    NodeList copy;
    NodeList_Copy(&copy, list.get(), pool.get());
    EXPECT_EQ(Text(&copy), "xyz");
    ListNode* head = copy.head;
    NodeList_Clear(&copy);
    // The pool hands out the head of the cleared list first.
    EXPECT_EQ(NodePool_Alloc(pool.get()), head);
}

}  // namespace
