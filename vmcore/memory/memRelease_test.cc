// Releasing and ballooning guest pages, over page entries of the test's own.
#include "vmcore/memory/memRelease.h"

#include <gmock/gmock.h>

#include <set>
#include <vector>

#include "vmcore/memory/busMem.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;

namespace {

// Twice the 4096 pages of one round, so a full search has to take the lock again midway.
constexpr uint32_t kPages = 8192;

std::vector<PhysMemPageEntry> entries;
std::vector<uint64_t> unlocked;
// Each page that the search examines fetches its entry once, so this counts the looks.
uint32_t looked;
int followUps;

}  // namespace

PhysMemPageEntry* PhysMem_GetPageEntry(uint32_t region, uint32_t page) {
    EXPECT_EQ(region, 1u);
    looked++;
    return &entries.at(page);
}
// The low half of the number is the page, which the cast keeps. Clearing the machine page matters:
// the code recognises duplicates by it. The value returned has to equal kPhysMemPageDone, or the
// balloon would report its first page as refused.
int32_t PhysMem_UnlockPage(uint64_t bpn) {
    unlocked.push_back(bpn);
    entries.at(static_cast<uint32_t>(bpn)).SetMPN(kPhysMemNoMPN);
    return -1;
}
void MemSchedLowStateRelease() { followUps++; }

namespace {

class MemRelease : public testing::Test {
  protected:
    void SetUp() override {
        PhysMemPageEntry entry = {};
        entry.SetMPN(1);
        entries.assign(kPages, entry);
        unlocked.clear();
        looked = 0;
        followUps = 0;
        shared_.regions[kPhysMemMainMemory].numPages = kPages;
        thePhysMem = &shared_;
    }
    void TearDown() override { thePhysMem = nullptr; }

    static void SetFlags(uint8_t flags) {
        for (PhysMemPageEntry& entry : entries) {
            entry.flags = flags;
        }
    }

    PhysMemShared shared_ = {};
    PhysMemPageRef list_[512] = {};
};

TEST_F(MemRelease, PicksOnlyWhatMayGo) {
    EXPECT_EQ(MemRelease_PickPages(list_, 512, true), 512u);
    // All pages qualify, so the random tries fill the list and the search in order never starts.
    EXPECT_EQ(looked, 512u);
    EXPECT_EQ(list_[0].region, 1);

    // This is the balloon's mark, which rules out every page. The search then makes its 30 random
    // tries and looks at each of the 8192 pages once.
    SetFlags(0x40);
    looked = 0;
    EXPECT_EQ(MemRelease_PickPages(list_, 10, false), 0u);
    EXPECT_EQ(looked, 30 + kPages);
    looked = 0;
    EXPECT_EQ(MemRelease_PickPages(list_, 10, true), 0u);
    // The limit is the initial 3000, as nothing here runs the power-on that reads the setting. It
    // applies to the search in order, not to the random tries.
    EXPECT_EQ(looked, 30u + 3000);

    // Three are left among those that have no machine page, are in use or released before.
    entries[5].flags = entries[6].flags = entries[kPages - 1].flags = 0;
    entries[7].flags = 0;
    entries[7].count = 1;
    entries[8].flags = 0;
    entries[8].SetMPN(kPhysMemNoMPN);
    entries[9].flags = 0x04;
    const uint32_t picked = MemRelease_PickPages(list_, 100, false);
    // A set, because the random tries and the search in order can both pick the same page.
    std::set<uint32_t> pages;
    for (uint32_t i = 0; i < picked; i++) {
        pages.insert(list_[i].page);
    }
    EXPECT_THAT(pages, ElementsAre(5, 6, kPages - 1));
}

TEST_F(MemRelease, ReleasesEachPageOnce) {
    // The same page twice and a page in use: only the first entry can be released.
    list_[0] = list_[1] = {.page = 3, .region = 1};
    list_[2] = {.page = 4, .region = 1};
    entries[4].count = 1;
    MemRelease_ReleasePages(list_, 3);
    // Region 1 is in the upper half of the number and page 3 in the lower.
    EXPECT_THAT(unlocked, ElementsAre(uint64_t{1} << 32 | 3));
    EXPECT_EQ(entries[3].flags, 0x04);
    EXPECT_THAT(std::vector({list_[0].result, list_[1].result, list_[2].result}),
                ElementsAre(0, 1, 1));
    EXPECT_EQ(followUps, 1);
}

TEST_F(MemRelease, TheBalloonTakesAndReturnsPages) {
    UserCallBlock block = {};
    busmemBalloonPageList = list_;
    for (uint32_t i = 0; i < 4; i++) {
        list_[i] = {.page = i, .region = 1};
    }
    list_[1].result = 1;  // not to be touched
    // This page goes to the balloon without being unlocked, which is why only page 0 shows up in
    // `unlocked`.
    entries[2].SetMPN(kPhysMemNoMPN);
    entries[3].count = 1;
    // The first page past the end. It has to be refused before its entry is fetched, or `at` would
    // throw.
    list_[4] = {.page = kPages, .region = 1};  // there is none
    *block.As<uint32_t>() = 5;
    const auto results = [&] {
        return std::vector({list_[0].result, list_[1].result, list_[2].result, list_[3].result});
    };
    UserCall_GetEntry(USERCALL_BALLOON_RELEASE)->handler(&block);
    EXPECT_THAT(results(), ElementsAre(0, 1, 0, 1));
    EXPECT_EQ(list_[4].result, 1);
    EXPECT_THAT(unlocked, ElementsAre(uint64_t{1} << 32));
    EXPECT_EQ(entries[0].flags, 0x40);
    EXPECT_EQ(entries[2].flags, 0x40);
    // Pages 0 and 2 are in the balloon by now, so a second request for them is refused.
    UserCall_GetEntry(USERCALL_BALLOON_RELEASE)->handler(&block);
    EXPECT_THAT(results(), ElementsAre(1, 1, 1, 1));

    // Page 0 comes back and page 3 is refused, as it was never taken. Entry 2 still has its result
    // from before, so it is skipped and the page keeps its mark.
    list_[0].result = list_[3].result = 0;
    UserCall_GetEntry(USERCALL_BALLOON_RECLAIM)->handler(&block);
    EXPECT_EQ(entries[0].flags, 0);
    EXPECT_EQ(entries[2].flags, 0x40);
    EXPECT_THAT(results(), ElementsAre(0, 1, 1, 1));
}

}  // namespace
