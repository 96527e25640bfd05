#include "lib/msrCache/msrCache.h"

#include <gtest/gtest.h>

namespace {

struct Value {
    uint32_t msr;
    uint64_t value;
};

MSRCache Machine(std::vector<std::vector<Value>> cpus) {
    MSRCache cache = MSRCache_Create(cpus.size(), MSRCache_GetVTList());
    for (size_t cpu = 0; cpu < cpus.size(); cpu++) {
        for (const Value& row : cpus[cpu]) {
            MSRCache_Set(&cache, row.msr, cpu, row.value);
        }
    }
    return cache;
}

TEST(MSRCache, CombinesWhatProcessorsOffer) {
    constexpr uint64_t kBasic = 0x00d8100000000001;
    constexpr uint64_t kSecondaryOn = uint64_t{1} << 63;
    const struct {
        const char* what;
        std::vector<std::vector<Value>> cpus;
        uint32_t msr;
        uint64_t expected;
        bool consistent;
    } cases[] = {
        {"may be 1 on both",
         {{{0x480, kBasic}, {0x481, 0x7f00000016}}, {{0x480, kBasic}, {0x481, 0x3f00000016}}},
         0x481,
         0x3f00000016,
         true},
        {"one needs what the other lacks",
         {{{0x480, kBasic}, {0x481, 0xff00000040}}, {{0x480, kBasic}, {0x481, 0x3f00000000}}},
         0x480,
         0xffffe000ffffffff,
         false},
        {"different revisions",
         {{{0x480, kBasic}}, {{0x480, kBasic + 1}}},
         0x480,
         0xffffe000ffffffff,
         false},
        {"fewest CR3 targets",
         {{{0x480, kBasic}, {0x485, 0x400401e0}}, {{0x480, kBasic}, {0x485, 0x40020060}}},
         0x485,
         0x40020060,
         true},
        {"secondary controls can't be activated",
         {{{0x480, kBasic}, {0x48b, 0xff00000000}}},
         0x48b,
         0,
         true},
        {"one processor as it is",
         {{{0x480, kBasic}, {0x482, kSecondaryOn}, {0x48b, 0xff00000000}, {0x48c, 0x6114141}}},
         0x48c,
         0x6114141,
         true},
    };
    for (const auto& row : cases) {
        MSRCache combined = MSRCache_Create(1, MSRCache_GetVTList());
        EXPECT_EQ(MSRCache_CombineVMX(&combined, Machine(row.cpus)), row.consistent) << row.what;
        EXPECT_EQ(MSRCache_Get(&combined, row.msr, 0), row.expected) << row.what;
    }
}

TEST(MSRCache, ReadsAllProcessorsAtOnce) {
    const uint32_t msrs[] = {1, 2};
    MSRCache cache = MSRCache_Create(2, msrs);
    MSRCache_Set(&cache, 2, 1, 99);
    MSRCache_Populate(&cache, [](uint32_t msr, std::span<uint64_t> values) {
        values[0] = 10;
        values[1] = 11;
        return msr == 1;
    });
    EXPECT_EQ(MSRCache_Get(&cache, 1, 1), 11u);
    EXPECT_EQ(MSRCache_Get(&cache, 2, 1), 0u);
    EXPECT_EQ(MSRCache_Get(&cache, 3, 0), 0u);
    EXPECT_EQ(MSRCache_Get(nullptr, 1, 0), 0u);
    EXPECT_DEATH(MSRCache_Set(&cache, 3, 0, 0), "NOT_REACHED lib/msrCache/msrCache");
}

}  // namespace
