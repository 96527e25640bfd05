// What has been dropped isn't found any more, however much was entered in between.
#include "vmmon/soft/tlb.h"

#include <gtest/gtest.h>

#include <map>

#include "vmmon/testing/randomCode.h"

namespace soft {
namespace {

TEST(TLB, ForgetsWhatIsDropped) {
    constexpr unsigned kRounds = 100;
    constexpr uint64_t kPages = 1 << 19;  // enough for memory to be given back
    constexpr uint64_t kLargePages = 512;
    static TLB tlb;  // so that it lies in zeros
    std::map<uint64_t, TLB::Kind> entered;
    randomCode::Dice dice;
    for (unsigned round = 0; round < kRounds; round++) {
        // The lists have 1,024 and 8,192 places.
        const unsigned count = dice.OneOf({3, 1023, 1024, 1025, 5000, 10000});
        const bool hasGlobal = dice.OneIn(2);
        uint64_t page = 0;
        for (unsigned i = 0; i < count; i++) {
            page = dice.Below(kPages);
            const uint64_t linear = page * kPageSize;
            const TLB::Kind kind = {.isLarge = page / kLargePages % 2 != 0,
                                    .isGlobal = hasGlobal && dice.OneIn(8)};
            tlb.Insert(linear, DataTranslation{{linear, linear}, 0}, kind);
            tlb.Insert(linear, CodeTranslation{linear, 0}, kind);
            entered[page] = kind;
            ASSERT_EQ(tlb.Data(linear).tags[0], linear);
            ASSERT_EQ(tlb.Code(linear).tag, linear);
        }
        switch (dice.Below(3)) {
            case 0:
                tlb.DropAll();
                entered.clear();
                break;
            case 1:
                tlb.DropLocal();
                std::erase_if(entered, [](const auto& entry) { return !entry.second.isGlobal; });
                break;
            default:
                tlb.Drop(page * kPageSize);
                std::erase_if(entered, [&](const auto& entry) {
                    return entry.first == page || (entry.second.isLarge &&
                                                   entry.first / kLargePages == page / kLargePages);
                });
        }
        for (page = 0; page < kPages; page++) {
            const uint64_t linear = page * kPageSize;
            const bool isFound =
                tlb.Data(linear).tags[0] == linear || tlb.Code(linear).tag == linear;
            ASSERT_TRUE(!isFound || entered.contains(page))
                << "page " << page << ", round " << round;
        }
    }
}

}  // namespace
}  // namespace soft
