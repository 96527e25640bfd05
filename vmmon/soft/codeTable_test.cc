// A table that grows shows the last value of each key or, where four newer ones have taken its
// place, none.
#include "vmmon/soft/codeTable.h"

#include <gtest/gtest.h>

#include <map>

#include "vmmon/soft/zeroedMemory.h"
#include "vmmon/testing/randomCode.h"

namespace soft {
namespace {

TEST(CodeTable, FindsWhatWasEnteredLast) {
    constexpr unsigned kKeys = 1 << 17;
    constexpr unsigned kSteps = 1 << 17;
    const auto table = ZeroedMemory_Make<CodeTable<const uint8_t, 1 << 14>>();
    static const uint8_t values[kSteps] = {};
    std::map<uint64_t, const uint8_t*> entered;
    randomCode::Dice dice;
    const auto keyOf = [](unsigned number) { return uint64_t{1} << 57 | (0x7F0000000 + number); };
    for (unsigned step = 0; step < kSteps; step++) {
        const uint64_t key = keyOf(dice.Below(kKeys));
        table->Enter(key, &values[step]);
        entered[key] = &values[step];
        ASSERT_EQ(table->Find(key), &values[step]);
        if (dice.OneIn(kSteps / 4)) {
            const uint8_t* const first = &values[dice.Below(step + 1)];
            const auto isOld = [&](const uint8_t* value) { return value < first; };
            table->Remove(isOld);
            std::erase_if(entered, [&](const auto& entry) { return isOld(entry.second); });
        }
    }
    size_t numFound = 0;
    for (unsigned number = 0; number < kKeys; number++) {
        const uint8_t* const found = table->Find(keyOf(number));
        const auto last = entered.find(keyOf(number));
        numFound += found != nullptr;
        ASSERT_TRUE(found == nullptr || (last != entered.end() && found == last->second));
    }
    EXPECT_GT(numFound, entered.size() / 2);
    table->Clear();
    EXPECT_EQ(table->Find(entered.begin()->first), nullptr);
}

}  // namespace
}  // namespace soft
