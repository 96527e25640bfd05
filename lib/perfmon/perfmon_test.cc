/*
 * Checks that pointers to counters survive the adding of others, that a freed slot is taken again
 * with a clean name and value, and that the limit on machines counts only those present.
 */
#include "lib/perfmon/perfmon.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(Perfmon, CountersStayInPlaceAndTheirSlotsAreReused) {
    const Perfmon_Ptr perfmon = Perfmon_Create();
    PerfmonVM* vm = Perfmon_AddVM(perfmon.get(), "machine");
    std::vector<PerfmonCounter*> counters;
    // Checked in a second loop, after all 250 exist, so that a counter moved by later growth would
    // show.
    for (int i = 0; i < 250; i++) {
        counters.push_back(Perfmon_AddCounter(vm, std::to_string(i), PerfmonCounterType::Count));
        Perfmon_Count(counters.back(), static_cast<uint64_t>(i));
    }
    for (int i = 0; i < 250; i++) {
        EXPECT_EQ(counters[i]->name, std::to_string(i));
        EXPECT_EQ(counters[i]->value, static_cast<uint64_t>(i));
    }
    Perfmon_RemoveCounter(counters[7]);
    // The slot now holds 7 + 5 = 12, which the next counter must not inherit.
    Perfmon_Count(counters[7], 5);  // a late one
    PerfmonCounter* reused =
        Perfmon_AddCounter(vm, std::string(50, 'x'), PerfmonCounterType::Value);
    EXPECT_EQ(reused, counters[7]);
    EXPECT_EQ(reused->name, std::string(39, 'x'));
    EXPECT_EQ(reused->value, 0u);
    Perfmon_Count(nullptr, 1);
}

TEST(Perfmon, HoldsFiveHundredMachines) {
    const Perfmon_Ptr perfmon = Perfmon_Create();
    PerfmonVM* first = Perfmon_AddVM(perfmon.get(), "first");
    // Starts at 1 because "first" already counts: 499 more make 500.
    for (int i = 1; i < 500; i++) {
        ASSERT_NE(Perfmon_AddVM(perfmon.get(), "another"), nullptr);
    }
    EXPECT_EQ(Perfmon_AddVM(perfmon.get(), "too many"), nullptr);
    Perfmon_RemoveVM(perfmon.get(), first);
    EXPECT_NE(Perfmon_AddVM(perfmon.get(), "one more"), nullptr);
}

}  // namespace
