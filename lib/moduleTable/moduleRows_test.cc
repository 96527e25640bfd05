#include "lib/moduleTable/moduleRows.h"

#include <gtest/gtest.h>

namespace {

template <size_t N>
void ExpectNumberedInOrder(const moduleRows::Row (&table)[N]) {
    for (size_t i = 0; i < N; i++) {
        EXPECT_EQ(table[i].index, static_cast<int>(i)) << table[i].name;
    }
}

TEST(ModuleRows, AreNumberedInOrder) {
    ExpectNumberedInOrder(moduleRows::kInit);
    ExpectNumberedInOrder(moduleRows::kPowerOn);
}

static_assert(moduleRows::Matches(moduleRows::kPowerOn, 67, "MainMem", true, false));
static_assert(!moduleRows::Matches(moduleRows::kPowerOn, 66, "MainMem", true, false));
static_assert(!moduleRows::Matches(moduleRows::kPowerOn, 67, "MainMem", true, true));
static_assert(!moduleRows::Matches(moduleRows::kPowerOn, 181, "VMAutomation", true, false));

}  // namespace
