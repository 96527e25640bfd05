// The accounts of overhead memory, without a model. The shared area is this file's.
#include "vmcore/memory/ovhdMem.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "qev/calls/mainMem.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/OverheadMem.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Stands in for the memory shared with the monitor. The sizes are those that SharedArea_GetPerVM
// expects: 44 records of 56 bytes are 2,464 bytes, and four counters are 16. The counters are
// ordered paged, nonpaged, excluded, anonymous.
struct {
    OvhdMemCategory monitorCategories[44];
    uint32_t used[4];
    uint32_t reserved[4];
    uint32_t maxUsed[4];
    uint32_t maxReserved[4];
} shared;
// One entry "paged,nonpaged,anonymous " for each request to the host, refused ones included.
std::string readmitted;
// The answer that the host's side gives to the next requests.
bool readmits;
PollCallbackFn timer;

class OvhdMemTest : public testing::Test {
  protected:
    OvhdMemTest() {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        theCurrentVM = &vm_;
        // A pattern that no test expects as a count, so a field that power-on leaves unwritten
        // shows up.
        memset(&shared, 0xee, sizeof shared);
        EXPECT_TRUE(PowerOnModule("OvhdMem"));
        // Only after power-on, so that the tests see just the requests and lines they cause
        // themselves.
        readmitted.clear();
        readmits = true;
        capturedLog.clear();
    }
    ~OvhdMemTest() override {
        DevicesPowerOffAll();
        theCurrentVM = nullptr;
        ConfigDB_Exit();
        // The accounts outlive the machine, so pages left in use would show up in the next test of
        // the same process.
        for (int category = 0; category < kOvhdMemCategories; category++) {
            OvhdMem_SetPages(category, 0);
        }
    }

    VM vm_;
};

}  // namespace

// Any name not listed gets the area of the largest reservations.
void* SharedArea_GetPerVM(const char* name, size_t size) {
    EXPECT_EQ(size, strcmp(name, "ovhdmemAnon") == 0 ? 2464u : 16u);
    return strcmp(name, "ovhdmemAnon") == 0 ? static_cast<void*>(shared.monitorCategories)
           : strcmp(name, "ovhdmemUsedByCategory") == 0    ? shared.used
           : strcmp(name, "ovhdmemRsvdByCategory") == 0    ? shared.reserved
           : strcmp(name, "ovhdmemMaxUsedByCategory") == 0 ? shared.maxUsed
                                                           : shared.maxReserved;
}

bool VMMon_Readmit(int32_t paged, int32_t nonpaged, int32_t anonymous) {
    readmitted += Str_AsprintfOrPanic("%d,%d,%d ", paged, nonpaged, anonymous);
    return readmits;
}

// 64 MB are the 16,384 pages that the tests reserve as guest memory.
uint32_t MainMem_GetSizeMB() { return 64; }

// Keeps the callback instead of running it; a test calls it to let 4 seconds pass.
PollStatus Poll_CallbackRTime(PollCallbackFn function, void*, int64_t delayUs, bool periodic,
                              MXUserRecLock*) {
    EXPECT_EQ(delayUs, 4'000'000);
    EXPECT_TRUE(periodic);
    timer = function;
    return PollSuccess;
}
bool Poll_CallbackRemoveRTime(PollCallbackFn function, void*, bool) { return function == timer; }

namespace {

// The four kinds used here fall into four different groups: Heap is paged, ProcessLocked nonpaged,
// GuestMemory excluded and Monitor anonymous.
TEST_F(OvhdMemTest, CountsByCategoryAndGroup) {
    OvhdMem_SetInitialReservation(0, OvhdMemKind::Monitor, 100);
    OvhdMem_SetInitialReservation(44, OvhdMemKind::ProcessLocked, 50);
    OvhdMem_SetInitialReservation(86, OvhdMemKind::GuestMemory, 16384);
    OvhdMem_SetInitialReservation(105, OvhdMemKind::Heap, 10);
    OvhdMem_AllocPages(0, 20);
    OvhdMem_AllocPages(44, 30);
    OvhdMem_FreePages(44, 10);
    OvhdMem_SetPages(105, 8);
    // Sets the count rather than adding to it: 3 pages remain in use, and the peak stays at 8.
    OvhdMem_SetPages(105, 3);
    // The indexes just outside both ends of the table are ignored.
    OvhdMem_AllocPages(157, 5);
    OvhdMem_AllocPages(-1, 5);
    EXPECT_EQ(OvhdMem_GetPagesUsed(44), 20u);
    EXPECT_EQ(OvhdMem_GetPagesUsed(157), 0u);
    EXPECT_STREQ(shared.monitorCategories[0].name, "OvhdMon_Alloc");
    EXPECT_EQ(shared.monitorCategories[0].used, 20u);
    EXPECT_THAT(shared.used, testing::ElementsAre(3, 20, 0, 20));
    // Peaks: category 44 held 30 pages before 10 were freed.
    EXPECT_THAT(shared.maxUsed, testing::ElementsAre(8, 30, 0, 20));
    EXPECT_THAT(shared.reserved, testing::ElementsAre(10, 50, 16384, 100));
    EXPECT_FALSE(OvhdMem_LimitsExceeded());

    // Requests carry differences: 50 to 20 gives -30 nonpaged. Guest memory is excluded, so its
    // change from 16,384 to 1 asks for 0,0,0.
    OvhdMem_SetPagesReserved(44, 20);
    OvhdMem_AddPagesReserved(105, 5);
    OvhdMem_SetPagesReserved(86, 1);
    OvhdMem_SetPagesReserved(0, 101);
    EXPECT_EQ(readmitted, "0,-30,0 5,0,0 0,0,0 0,0,1 ");
    EXPECT_THAT(shared.reserved, testing::ElementsAre(15, 20, 1, 101));
    // The admitted values stay, even where the current reservation is now higher, as with 101
    // anonymous pages against 100.
    EXPECT_THAT(shared.maxReserved, testing::ElementsAre(10, 50, 16384, 100));

    // Guest memory appears in none of these sums.
    const OvhdMemTotals most = OvhdMem_Totals(OvhdMemReservation::Maximum);
    EXPECT_EQ(most.paged, 10u);
    EXPECT_EQ(most.nonpaged, 50u);
    EXPECT_EQ(most.anonymous, 100u);
    EXPECT_EQ(OvhdMem_Totals(OvhdMemReservation::Current).nonpaged, 20u);
}

// The host still counts 100 anonymous pages after it refused 40 more. The change to 90 is
// therefore asked as -10 from 100, not as -50 from 140. The change of category 44 in between asks
// for its own 10 pages alone.
TEST_F(OvhdMemTest, AsksAgainForWhatWasRefused) {
    OvhdMem_SetInitialReservation(0, OvhdMemKind::Monitor, 100);
    OvhdMem_SetInitialReservation(44, OvhdMemKind::ProcessLocked, 50);
    readmits = false;
    OvhdMem_SetPagesReserved(0, 140);
    readmits = true;
    OvhdMem_SetPagesReserved(44, 60);
    OvhdMem_SetPagesReserved(0, 90);
    OvhdMem_SetPagesReserved(0, 91);
    EXPECT_EQ(readmitted, "0,0,40 0,10,0 0,0,-10 0,0,1 ");
}

TEST_F(OvhdMemTest, WarnsAboveTheReservation) {
    OvhdMem_AllocPages(105, 1000);  // nothing is reserved yet
    EXPECT_EQ(capturedLog, "");
    OvhdMem_FreePages(105, 1000);
    OvhdMem_SetInitialReservation(OvhdUser_QevHeap, OvhdMemKind::Heap, 1);
    OvhdMem_AllocPages(OvhdUser_QevHeap, 10);
    // 10 pages against 1 are worth a warning, but are exactly the tenfold that the heap is
    // allowed; only the eleventh page exceeds the limit.
    EXPECT_EQ(capturedLog, "OvhdMemCheckLimits: OvhdUser_QevHeap 10 > 1\n");
    EXPECT_FALSE(OvhdMem_LimitsExceeded());
    OvhdMem_AllocPages(OvhdUser_QevHeap, 1);
    EXPECT_TRUE(OvhdMem_LimitsExceeded());
    // A category that stays above its limit doesn't fill the log.
    for (int i = 0; i < 10'000; i++) {
        OvhdMem_AllocPages(OvhdUser_QevHeap, 1);
    }
    // A warning has at least 44 characters, so one for each of the 10,000 allocations would need
    // more than 440,000.
    EXPECT_LT(capturedLog.size(), 20'000u);
}

TEST_F(OvhdMemTest, KeepsItsAccountsAcrossPowerCycles) {
    OvhdMem_AllocPages(0, 7);
    OvhdMem_AllocPages(101, 5);
    DevicesPowerOffAll();
    // Refilled so that any write to the area after power-off would be noticed.
    memset(&shared, 0xee, sizeof shared);
    OvhdMem_FreePages(0, 3);
    EXPECT_EQ(OvhdMem_GetPagesUsed(0), 4u);
    EXPECT_EQ(shared.used[0], 0xeeeeeeee);  // gone with the machine
    EXPECT_TRUE(PowerOnModule("OvhdMem"));
    EXPECT_EQ(OvhdMem_GetPagesUsed(0), 4u);
    EXPECT_EQ(shared.monitorCategories[0].used, 4u);
    // 4 pages of category 0 and 5 of category 101. The sum over all groups doesn't depend on which
    // group either one is in.
    EXPECT_EQ(shared.used[0] + shared.used[1] + shared.used[2] + shared.used[3], 9u);
    OvhdMem_FreePages(0, 4);
    OvhdMem_FreePages(101, 5);
    EXPECT_EQ(OvhdMem_GetPagesUsed(101), 0u);
}

// Each round leaves one page: 4 threads times 2,000 rounds are 8,000, and a lost update would
// change that. Allocating before freeing keeps the count from going below zero.
TEST_F(OvhdMemTest, CountsFromManyThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([] {
            for (int n = 0; n < 2000; n++) {
                OvhdMem_AllocPages(110, 3);
                OvhdMem_FreePages(110, 2);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(OvhdMem_GetPagesUsed(110), 8000u);
}

TEST_F(OvhdMemTest, Reports) {
    OvhdMem_SetInitialReservation(46, OvhdMemKind::Heap, 512);
    OvhdMem_SetInitialReservation(86, OvhdMemKind::GuestMemory, 16384);
    // Leaves 10 pages in use with a peak of 12, the two numbers in the row below.
    OvhdMem_AllocPages(46, 12);
    OvhdMem_FreePages(46, 2);
    OvhdMem_AllocPages(86, 100);
    OvhdMem_StatsLog("test");
    EXPECT_THAT(capturedLog,
                testing::StartsWith("OvhdMem: begin stats dump test\n\nOvhdMem: Current "
                                    "Overheads\n"));
    EXPECT_THAT(
        capturedLog,
        HasSubstr(
            "OvhdMem paged                                     cur    max    avg |    cur    "
            "max    avg\n"
            "OvhdMem OvhdUser_KSTATS_vmm                 :     512    512      - |     10     "
            "12      -\n"
            "OvhdMem Total paged                         :     512    512      - |     10     "
            "12      -\n"
            "OvhdMem Actual maximum                      :            512        |            "
            "12\n\n"));
    // The 100 pages used in category 86 are not shown; the excluded group has dashes in its
    // columns of use.
    EXPECT_THAT(capturedLog,
                HasSubstr("OvhdMem Total excluded                      :   16384  16384      - |   "
                          "   -      -      -\n"));
    // 512 pages of heap are 2 MB; the guest's 16,384 pages are not part of the sum.
    EXPECT_THAT(capturedLog, HasSubstr("VMMEM: Maximum Reservation: 2MB (MainMem=64MB)\n"
                                       "OvhdMem: end stats dump test\n"));
    const auto reservation = ModuleFields(_zoradvtable_OverheadMem).reservation;
    EXPECT_EQ(reservation.maximum.inPages.paged, 512);
    // The precise reservation stays zero until OvhdMemLate is powered on, as the next test shows.
    EXPECT_EQ(reservation.precise.inPages.paged, 0);
}

TEST_F(OvhdMemTest, ReportsAveragesWhileTheMachineRuns) {
    // Set before OvhdMemLate is powered on. With a timer of 4 seconds, every second call is due to
    // report.
    ConfigDB_SetInt32(8, "overheadmem.logperiod");
    OvhdMem_SetInitialReservation(46, OvhdMemKind::Heap, 512);
    ASSERT_TRUE(PowerOnModule("OvhdMemLate"));
    EXPECT_THAT(capturedLog, HasSubstr("OvhdMem: Static (Power On) Overheads\n"));
    EXPECT_EQ(ModuleFields(_zoradvtable_OverheadMem).reservation.precise.inPages.paged, 512);
    capturedLog.clear();
    OvhdMem_AllocPages(46, 10);
    timer(nullptr);
    // Only 4 of the 8 seconds have passed, but the 10 pages in use now count as the first sample.
    EXPECT_EQ(capturedLog, "");
    OvhdMem_AllocPages(46, 10);
    timer(nullptr);  // 8 seconds
    // The samples were 10 and 20 pages, hence the average of 15.
    EXPECT_THAT(
        capturedLog,
        HasSubstr("OvhdMem OvhdUser_KSTATS_vmm                 :     512    512    512 |     "
                  "20     20     15\n"));
    capturedLog.clear();
    PowerOffModule("OvhdMemLate");
    EXPECT_THAT(capturedLog, HasSubstr("OvhdMem: Final (Power Off) Overheads\n"));
}

}  // namespace
