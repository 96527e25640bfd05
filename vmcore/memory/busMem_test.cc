// What guest memory and the memory scheduler share.
#include "vmcore/memory/busMem.h"

#include "qev/main/testing/modules.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/testing/guestMemoryTest.h"

using machineTest::logged;
using testing::HasSubstr;

void IOSpace_RegisterPortSCB(const IOSpacePort& port, uint32_t, const void*) {
    EXPECT_EQ(port.port, 0x5670);
}
void MemSchedSampleNow() {}

static bool hasServices = true;
bool MemServices_Init() { return hasServices; }

namespace {

class BusMem : public guestMemoryTest::GuestMemory {};

TEST_F(BusMem, EveryRegionHasItsBitsInTheTraceBitmap) {
    const uint32_t first = PhysMem_CreateBackedRegion(13, 0, "Thirteen", 59);
    const uint32_t second = PhysMem_CreateBackedRegion(1, 0, "One", 59);
    ASSERT_TRUE(PowerOnModule("BusMemLate"));
    const PhysMemRegion* regions = thePhysMem->regions;
    EXPECT_EQ(regions[kPhysMemMainMemory].traceOffset, 1u);  // behind one page
    EXPECT_EQ(regions[first].traceOffset, 1 + guestMemoryTest::kMemoryPages / 8);
    EXPECT_EQ(regions[second].traceOffset, regions[first].traceOffset + 2);
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("traceBitmapNumPages"), 1u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("traceBitmapUserVPN"),
              reinterpret_cast<uintptr_t>(busmemTraceBitmap.load()) / 4096);
    // Of 1,039 pages: the entries take two pages, and one for each other region.
    EXPECT_EQ(OvhdMem_GetPagesReserved(1), 2u);
    EXPECT_EQ(OvhdMem_GetPagesReserved(51), 5u);
}

TEST_F(BusMem, TellsWhatTheGuestUsesUntilThereAreSamples) {
    struct {
        const char* config;
        bool isFixed;
        int touchedPct;
        uint64_t touchedPages;
        uint32_t periodS;
    } const cases[] = {
        {"", false, 75, 768, 60},
        {"mem.sched.sample.initTouchedPercent = 150\nMemSamplePeriod = 7\n", false, 150, 1024, 7},
        {"mem.sched.sample.initTouchedPercent = 50\n", true, 100, 1024, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.config);
        Configure(std::string("memsize = 4\n") + row.config);
        memschedInfo->samplingFixed = row.isFixed;
        ASSERT_TRUE(PowerOnModule("BusMemServices"));
        ASSERT_TRUE(PowerOnModule("BusMemServicesLate"));
        EXPECT_NE(busmemBalloonPageList, nullptr);
        EXPECT_EQ(memschedInfo->touchedPct, row.touchedPct);
        EXPECT_EQ(memschedInfo->minActivePages, row.touchedPages);
        EXPECT_EQ(memschedInfo->activeStats[2][3], static_cast<uint32_t>(row.touchedPct));
        EXPECT_EQ(memschedInfo->samplePeriodS, row.periodS);
        PowerOffModule("BusMemServices");
    }
    hasServices = false;
    EXPECT_FALSE(PowerOnModule("BusMemServices"));
    EXPECT_EQ(busmemBalloonPageList, nullptr);
    BusMem_LogBalloon();
    EXPECT_THAT(logged, HasSubstr("MemSched: Balloon enabled 1 guestType 0 maxSize 0\n"));
}

}  // namespace
