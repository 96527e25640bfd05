/*
 * Checks the random device for filling exactly the requested bytes, and the generators against
 * published values or a step worked out by hand. The generators are deterministic, so a changed
 * number here means that existing sequences have changed.
 */
#include "lib/misc/random.h"

#include <gtest/gtest.h>

#include <set>

namespace {

TEST(Random, CryptoFillsTheBuffer) {
    std::set<uint64_t> values;
    for (int i = 0; i < 100; i++) {
        // The second word is a guard: it shows whether more than the 8 requested bytes are
        // written.
        uint64_t value[2] = {0, 0x5555};
        ASSERT_TRUE(Random_Crypto(sizeof value[0], &value[0]));
        EXPECT_EQ(value[1], 0x5555u);
        values.insert(value[0]);
    }
    // Two equal values among 100 of 64 bits are practically impossible unless the buffer isn't
    // filled.
    EXPECT_EQ(values.size(), 100u);
    EXPECT_TRUE(Random_Crypto(0, nullptr));
}

TEST(Random, TT800ReadsItsLastWordNext) {
    RandomTT800 state = Random_TT800New(0);
    // Kept because the call overwrites x[1].
    const RandomTT800 start = state;
    const uint32_t first = Random_TT800Next(&state);
    const uint32_t word = (start.x[0] >> 1) ^ start.x[7] ^ 0x8ebfd028;  // x[0] is odd
    EXPECT_EQ(state.x[1], word);
    EXPECT_EQ(state.x[0], start.x[0]);
    uint32_t r = word ^ ((word << 7) & 0x2b5b2500);
    r ^= (r << 15) & 0xdb8b0000;
    EXPECT_EQ(first, r ^ (r >> 16));

    RandomTT800 same = Random_TT800New(0);
    RandomTT800 other = Random_TT800New(1);
    // `state` has already given one number, so the other two must give one as well to be level
    // with it.
    Random_TT800Next(&same);
    Random_TT800Next(&other);
    int different = 0;
    for (int i = 0; i < 100; i++) {
        const uint32_t value = Random_TT800Next(&state);
        EXPECT_EQ(value, Random_TT800Next(&same));
        different += value != Random_TT800Next(&other);
    }
    // Leaves room for chance matches between the two seeds.
    EXPECT_GT(different, 90);
}

// The generator's published sequence.
TEST(Random, PCG32) {
    RandomPCG32 generator;
    Random_PCG32Seed(&generator, 42, 54);
    for (const uint32_t value :
         {0xa15c02b7u, 0x7b47f409u, 0xba1d3330u, 0x83d2f293u, 0xbfa4784bu, 0xcbed606eu}) {
        EXPECT_EQ(Random_PCG32Next(&generator), value);
    }
}

TEST(Random, ParkMiller) {
    const struct {
        int32_t seed, next;
    } cases[] = {
        {1, 16807},
        {0, 1},
        {0x7ffffffe, 0x7fffffff - 16807},
        {16807, 282475249},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Random_ParkMillerNext(c.seed), c.next) << c.seed;
    }
    int32_t value = 1;
    for (int i = 0; i < 10'000; i++) {
        value = Random_ParkMillerNext(value);
    }
    EXPECT_EQ(value, 1043618065);  // published with the generator
}

}  // namespace
