/*
 * Compares the bit vector with strings of '0' and '1', in which character i stands for bit i, and
 * tests the slot array that is searched for free slots. FromText and ToText convert between the
 * two forms, so expected results can be read off directly. Several tests deliberately dirty the
 * moot bits of the last word, because the calls have to give the same answers whatever those bits
 * hold.
 */
#include "lib/misc/containers/bitVector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "lib/misc/containers/slotArray.h"

namespace {

// Sets the bits one by one through SetRange, so the texts also exercise ranges of length 1.
std::unique_ptr<BitVector> FromText(const std::string& bits) {
    auto vector = BitVector_AllocOrPanic(bits.size());
    for (size_t i = 0; i < bits.size(); i++) {
        BitVector_SetRange(vector.get(), i, 1, bits[i] == '1');
    }
    return vector;
}

std::string ToText(const BitVector* vector) {
    std::string bits;
    for (uint64_t i = 0; i < vector->numBits; i++) {
        bits += BitVector_IsSet(vector, i) ? '1' : '0';
    }
    return bits;
}

TEST(BitVector, AgreesWithPlainText) {
    std::mt19937 random{1};
    // Sizes on both sides of the word borders at 32 and 64, where the masks for a partial last
    // word change to full ones.
    for (size_t numBits : {1, 31, 32, 33, 64, 70, 200}) {
        for (int round = 0; round < 30; round++) {
            std::string bits(numBits, '0');
            auto vector = BitVector_AllocOrPanic(numBits);
            for (int change = 0; change < 3; change++) {
                // The start may equal numBits, which leaves only a count of 0: an empty range at
                // the very end is allowed.
                size_t start = random() % (numBits + 1);
                size_t count = random() % (numBits - start + 1);
                char bit = "01"[random() % 2];
                int64_t before = std::count(bits.begin(), bits.end(), '1');
                std::fill_n(bits.begin() + start, count, bit);
                int64_t after = std::count(bits.begin(), bits.end(), '1');
                EXPECT_EQ(BitVector_SetRange(vector.get(), start, count, bit == '1'),
                          after - before);
            }
            ASSERT_EQ(ToText(vector.get()), bits);
            EXPECT_EQ(BitVector_CountSetBits(vector.get()),
                      std::count(bits.begin(), bits.end(), '1'));
            EXPECT_EQ(BitVector_IsAllClear(vector.get()), bits.find('1') == bits.npos);

            // The rest of the last word must not show.
            vector->words[vector->numWords - 1] |= numBits % 32 ? ~0u << numBits % 32 : 0;
            // Runs up to numBits itself, where the forward search must fail while the backward one
            // still sees the whole set.
            for (uint32_t i = 0; i <= numBits; i++) {
                for (char bit : {'0', '1'}) {
                    uint32_t found;
                    size_t next = bits.find(bit, i);
                    EXPECT_EQ(BitVector_NextBit(vector.get(), i, bit == '1', &found),
                              next != bits.npos);
                    // npos is the largest size_t, so the minimum turns "not found" into numBits,
                    // the value that the calls report.
                    EXPECT_EQ(found, std::min(next, numBits));
                    // rfind includes its start position but PrevBit excludes it, hence i - 1; at 0
                    // that would wrap and search the whole string.
                    size_t previous = i == 0 ? bits.npos : bits.rfind(bit, i - 1);
                    EXPECT_EQ(BitVector_PrevBit(vector.get(), i, bit == '1', &found),
                              previous != bits.npos);
                    EXPECT_EQ(found, std::min(previous, numBits));
                }
            }
        }
    }
}

TEST(BitVector, FindsRuns) {
    auto vector = FromText("0011100");
    uint32_t start;
    uint32_t length;
    EXPECT_TRUE(BitVector_NextRun(vector.get(), 0, true, &start, &length));
    EXPECT_EQ(start, 2u);
    EXPECT_EQ(length, 3u);
    // The run of ones covers positions 2 to 4, so nothing is left from 5 on.
    EXPECT_FALSE(BitVector_NextRun(vector.get(), 5, true, &start, &length));
    EXPECT_EQ(length, 0u);
    bool value;
    BitVector_GetRun(vector.get(), 5, &value, &length);
    EXPECT_FALSE(value);
    EXPECT_EQ(length, 2u);
}

TEST(BitVector, Resizes) {
    auto vector = FromText(std::string(40, '1'));
    // Sets the moot bits 40 to 63. Growing to 50 stays within two words, so this reaches the case
    // in which only the last word is cleaned.
    vector->words[1] = ~0u;
    ASSERT_TRUE(BitVector_Resize(&vector, 50));
    EXPECT_EQ(ToText(vector.get()), std::string(40, '1') + std::string(10, '0'));
    // Now bits 40 to 49 belong to the set and become ones, while 50 to 63 are moot. Growing to 70
    // adds a third word, and just the 50 ones may remain.
    vector->words[1] = ~0u;
    ASSERT_TRUE(BitVector_Resize(&vector, 70));
    EXPECT_EQ(ToText(vector.get()), std::string(50, '1') + std::string(20, '0'));
    auto clone = BitVector_CloneOrPanic(vector.get());
    ASSERT_TRUE(BitVector_Resize(&vector, 3));
    EXPECT_EQ(ToText(vector.get()), "111");
    // One bit over the limit is refused, and the vector has to keep its three bits.
    EXPECT_FALSE(BitVector_Resize(&vector, BitVector_MaxBits() + 1));
    EXPECT_EQ(BitVector_Alloc(BitVector_MaxBits() + 1), nullptr);
    EXPECT_EQ(ToText(vector.get()), "111");
    // The clone has its own block, so shrinking the vector left its 50 ones in place.
    EXPECT_EQ(BitVector_CountSetBits(clone.get()), 50u);
}

TEST(BitVector, Merges) {
    struct Case {
        std::string source;
        std::string destination;
        uint64_t offset;
        std::string merged;
    };
    std::string ones(40, '1');
    // The 40 ones at offset 29 end at bit 68 and so touch three words. Other cases cut the source
    // off at the destination's end, start wholly behind it, or have an empty side.
    for (const Case& c : {Case{"101", "0110", 0, "1110"}, Case{"101", "0110", 1, "0111"},
                          Case{"1", std::string(40, '0'), 39, std::string(39, '0') + "1"},
                          Case{ones, std::string(70, '0'), 29, std::string(29, '0') + ones + "0"},
                          Case{ones, "000", 1, "011"}, Case{ones, "000", 64, "000"},
                          Case{"", "01", 0, "01"}, Case{"1", "", 0, ""}}) {
        auto source = FromText(c.source);
        auto destination = FromText(c.destination);
        uint64_t before = BitVector_CountSetBits(destination.get());
        if (c.offset == 0) {
            // Works on a copy, since OrAtOffset below needs the destination as it was.
            auto copy = BitVector_CloneOrPanic(destination.get());
            uint64_t added = BitVector_OrCountNew(source.get(), copy.get());
            EXPECT_EQ(added, BitVector_CountSetBits(copy.get()) - before);
            EXPECT_EQ(ToText(copy.get()), c.merged);
        }
        BitVector_OrAtOffset(source.get(), destination.get(), c.offset);
        EXPECT_EQ(ToText(destination.get()), c.merged) << c.source << " at " << c.offset;
    }
}

TEST(BitVector, RefusesRangesBeyondTheEnd) {
    auto vector = FromText("000");
    EXPECT_DEATH(BitVector_FillRange(vector.get(), 2, 2), "VERIFY lib/misc/bitvector");
    // 2 + UINT64_MAX wraps to 1, which a check of the plain sum would accept.
    EXPECT_DEATH(BitVector_SetRange(vector.get(), 2, UINT64_MAX, true), "VERIFY");
}

TEST(SlotArray, HandsOutAndGrows) {
    SlotArray slots;
    ASSERT_TRUE(SlotArray_Init(&slots, 4, 100));
    uint32_t index;
    for (uint32_t i = 0; i < 40; i++) {
        ASSERT_TRUE(SlotArray_FindFree(&slots, 0, &index));
        EXPECT_EQ(index, i);
        SlotArray_SetInUse(&slots, index, true);
    }
    // A freed slot in the middle must be found before the array grows any further.
    SlotArray_SetInUse(&slots, 7, false);
    ASSERT_TRUE(SlotArray_FindFree(&slots, 0, &index));
    EXPECT_EQ(index, 7u);

    // Only slots that exist are handed out, wherever the search starts.
    ASSERT_TRUE(SlotArray_FindFree(&slots, 1000, &index));
    EXPECT_EQ(index, 40u);
    EXPECT_EQ(DynArray_Count(&slots.array), 41u);

    ASSERT_TRUE(SlotArray_SetCount(&slots, 8));
    ASSERT_TRUE(SlotArray_Trim(&slots));
    EXPECT_EQ(slots.inUse->numBits, 8u);
    // Slot 8 was in use before the array was cut to 8; after growing again it must come back as
    // free.
    ASSERT_TRUE(SlotArray_SetCount(&slots, 10));
    ASSERT_TRUE(SlotArray_FindFree(&slots, 8, &index));
    EXPECT_EQ(index, 8u);
}

}  // namespace
