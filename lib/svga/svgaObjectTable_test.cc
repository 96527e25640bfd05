/*
 * Checks the table's edge cases: marks of removed objects, a full table, refused ids, page counts,
 * removal during a walk, and a long random comparison with std::map. Where the order of slots
 * matters, ids share a start slot so that they collide and their places can be worked out by hand.
 * Lookups and removals pass the same start as the creation did, or the search could miss the
 * object.
 */
#include "lib/svga/svgaObjectTable.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

namespace {

struct Object {
    uint32_t id = 0;
    // Brings the object to 4 + 996 = 1000 bytes, which the page counts in ReportsItsPages rest on.
    uint8_t rest[996] = {};
};

uint32_t reportedPages;
void Account(uint32_t tag, uint32_t pages) {
    EXPECT_EQ(tag, 110u);
    reportedPages = pages;
}

// Goes by slot, so the result also shows where the table put the objects.
std::vector<uint32_t> Visit(const SVGAObjectTable<Object>& table) {
    std::vector<uint32_t> ids;
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(table);
    while (const Object* object = SVGAObjectTable_IterNext(table, &iter))
        ids.push_back(object->id);
    return ids;
}

TEST(SVGAObjectTable, FindsObjectsBehindRemovedOnes) {
    SVGAObjectTable<Object> table;
    SVGAObjectTable_Init(&table, 8, Account, 110);
    // All start at slot 6 of 8 and wrap round: ids 1 to 5 land in slots 6, 7, 0, 1 and 2.
    for (const uint32_t id : {1, 2, 3, 4, 5})
        SVGAObjectTable_Create(&table, id, 6)->id = id;
    EXPECT_EQ(table.used, 5u);
    SVGAObjectTable_Delete(&table, 1, 6);
    EXPECT_EQ(SVGAObjectTable_Remove(&table, 3, 6)->id, 3u);
    EXPECT_EQ(SVGAObjectTable_Remove(&table, 3, 6), nullptr);
    EXPECT_EQ(SVGAObjectTable_Lookup(table, 3, 6), nullptr);
    // The search passes the marks in slots 6 and 0 before it reaches slot 2.
    EXPECT_EQ(SVGAObjectTable_Lookup(table, 5, 6)->id, 5u);
    EXPECT_EQ(Visit(table), (std::vector<uint32_t>{4, 5, 2}));  // slots 1, 2 and 7
    // A removed object's place is used again, and a known id keeps its place.
    SVGAObjectTable_Create(&table, 9, 6)->id = 9;
    // Replaced in slot 2, while 9 went into the mark in slot 6. Neither takes an empty slot, so
    // `used` stays 5.
    SVGAObjectTable_Create(&table, 5, 6)->id = 5;
    EXPECT_EQ(table.used, 5u);

    // Id 9 now goes to slot 9 & 7 = 1, the others to 2, 4 and 5. The mark in slot 0 is dropped.
    SVGAObjectTable_Rehash(&table, [](uint32_t id) { return id; });
    EXPECT_EQ(table.used, 4u);
    EXPECT_EQ(Visit(table), (std::vector<uint32_t>{9, 2, 4, 5}));
    EXPECT_EQ(SVGAObjectTable_Lookup(table, 9, 9)->id, 9u);
}

// As many as there are slots, and the two ids that mark slots: a guest can ask for both.
TEST(SVGAObjectTable, RefusesWhatHasNoPlace) {
    SVGAObjectTable<Object> table;
    SVGAObjectTable_Init(&table, 4);
    for (uint32_t id = 0; id < 4; id++)
        EXPECT_NE(SVGAObjectTable_Create(&table, id, id), nullptr);
    EXPECT_EQ(SVGAObjectTable_Create(&table, 4, 4), nullptr);
    EXPECT_EQ(SVGAObjectTable_Lookup(table, 4, 4), nullptr);
    // A full table still takes an id that it has, since the old object's slot serves again.
    EXPECT_NE(SVGAObjectTable_Create(&table, 3, 3), nullptr);
    for (const uint32_t id : {kSVGAObjectTableEmpty, kSVGAObjectTableRemoved}) {
        // With every slot empty, only the check of the id itself can cause the refusal.
        SVGAObjectTable_Clear(&table);
        EXPECT_EQ(SVGAObjectTable_Create(&table, id, 0), nullptr);
        EXPECT_EQ(SVGAObjectTable_Lookup(table, id, 0), nullptr);
    }
}

TEST(SVGAObjectTable, ReportsItsPages) {
    SVGAObjectTable<Object> table;
    SVGAObjectTable_Init(&table, 1024, Account, 110);
    // 1024 * 12 = 12288 bytes, exactly 3 pages of 4096.
    EXPECT_EQ(reportedPages, 3u);  // 12 bytes a slot
    for (uint32_t id = 0; id < 5; id++)
        SVGAObjectTable_Create(&table, id, id);
    // 12288 + 5 * 1000 = 17288 bytes, rounded up to 5 pages; one object fewer makes 16288, which
    // fits in 4.
    EXPECT_EQ(reportedPages, 5u);
    SVGAObjectTable_Delete(&table, 0, 0);
    EXPECT_EQ(reportedPages, 4u);
    SVGAObjectTable_Destroy(&table);
    EXPECT_EQ(reportedPages, 0u);
}

TEST(SVGAObjectTable, WalksWhileObjectsAreRemoved) {
    SVGAObjectTable<Object> table;
    SVGAObjectTable_Init(&table, 64);
    for (uint32_t id = 0; id < 40; id++)
        SVGAObjectTable_Create(&table, id, id * 3)->id = id;
    std::set<uint32_t> visited;
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(table);
    while (const Object* object = SVGAObjectTable_IterNext(table, &iter)) {
        // Copied first, because the deletion below frees the object.
        const uint32_t id = object->id;
        visited.insert(id);
        SVGAObjectTable_Delete(&table, id, id * 3);
    }
    EXPECT_EQ(visited.size(), 40u);
    EXPECT_TRUE(Visit(table).empty());
}

TEST(SVGAObjectTable, AgreesWithAMap) {
    SVGAObjectTable<Object> table;
    SVGAObjectTable_Init(&table, 256);
    std::map<uint32_t, uint32_t> expected;
    std::mt19937 random(1);
    for (uint32_t step = 0; step < 20000; step++) {
        const uint32_t id = random() % 300;
        // At most 200 objects in 256 slots, so a creation is never refused for want of room.
        if (random() % 2 && expected.size() < 200) {
            // The step, not the id, is stored, so that a replaced object can be told from its
            // successor.
            SVGAObjectTable_Create(&table, id, id * 5)->id = step;
            expected[id] = step;
        } else {
            const std::unique_ptr<Object> object = SVGAObjectTable_Remove(&table, id, id * 5);
            ASSERT_EQ(object != nullptr, expected.erase(id) == 1);
        }
        const Object* found = SVGAObjectTable_Lookup(table, step % 300, step % 300 * 5);
        const auto wanted = expected.find(step % 300);
        ASSERT_EQ(found != nullptr, wanted != expected.end());
        if (found) {
            ASSERT_EQ(found->id, wanted->second);
        }
    }
}

}  // namespace
