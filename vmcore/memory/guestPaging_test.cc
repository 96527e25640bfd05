// Page tables of every format, made of single entries.
#include "vmcore/memory/guestPaging.h"

#include <gtest/gtest.h>

#include <map>

namespace {

constexpr uint64_t kPaging = 0x80000001;
constexpr uint64_t kPSE = 0x10;
constexpr uint64_t kPAE = 0x20;
constexpr uint64_t kLong = 0x500;

struct Case {
    const char* name;
    GuestPagingState state;
    std::map<uint64_t, uint64_t> entries;
    uint64_t linear;
    uint64_t physical;  // 0: not mapped
};
const Case kCases[] = {
    {"no paging", {}, {}, 0x12345, 0x12345},
    {"4 KB, legacy", {kPaging, 0x1000}, {{0x1004, 0x2007}, {0x2008, 0x9007}}, 0x402123, 0x9123},
    {"PS without PSE", {kPaging, 0x1000}, {{0x1004, 0x2087}, {0x2008, 0x9007}}, 0x402123, 0x9123},
    {"4 MB, above 4 GB", {kPaging, 0x1000, kPSE}, {{0x1004, 0xc02087}}, 0x402123, 0x100c02123},
    {"PAE",
     {kPaging, 0x1020, kPAE},
     {{0x1028, 0x3001}, {0x3008, 0x4007}, {0x4010, 0x9007}},
     0x40202123,
     0x9123},
    {"PAE, 2 MB",
     {kPaging, 0x1020, kPAE},
     {{0x1028, 0x3001}, {0x3008, 0x600087}},
     0x40202123,
     0x602123},
    {"long, 4 KB",
     {kPaging, 0x1000, kPAE, kLong},
     {{0x1ff8, 0x2007}, {0x2ff0, 0x3007}, {0x3040, 0x4007}, {0x4008, 0x8000000000009007}},
     0xffffffff81001123,
     0x9123},
    {"long, 1 GB",
     {kPaging, 0x1000, kPAE, kLong},
     {{0x1000, 0x2007}, {0x2008, 0x80000087}},
     0x40202123,
     0x80202123},
    {"not present", {kPaging, 0x1000, kPAE, kLong}, {{0x1000, 0x2006}}, 0x1000, 0},
    {"no memory", {kPaging, 0x1000, kPAE, kLong}, {}, 0x1000, 0},
    {"not canonical",
     {kPaging, 0x1000, kPAE, kLong},
     {{0x1000, 0x2007}, {0x2000, 0x87}},
     uint64_t{1} << 48,
     0},
};

TEST(GuestPaging, TranslatesThroughEveryFormat) {
    for (const Case& test : kCases) {
        const auto read = [&](uint64_t address, int) -> std::optional<uint64_t> {
            const auto entry = test.entries.find(address);
            return entry == test.entries.end() ? std::nullopt : std::optional(entry->second);
        };
        const auto result = GuestPaging_Translate(test.state, test.linear, read);
        EXPECT_EQ(result ? result->physicalAddress : 0, test.physical) << test.name;
    }
}

}  // namespace
