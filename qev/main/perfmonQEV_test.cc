/*
 * Powers the "Perfmon" module on and off through the machine test harness and reads its counters
 * back by name. The two functions at the end serve the module: one hands out entries of
 * `counters`, the other reports fixed memory figures.
 */
#include <deque>

#include "lib/perfmon/diskCounters.h"
#include "lib/perfmon/netPerfmon.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

namespace {

std::deque<PerfmonCounter> counters;

uint64_t GetValue(std::string_view name) {
    for (const PerfmonCounter& counter : counters) {
        if (name == counter.name) {
            return counter.value;
        }
    }
    return UINT64_MAX;
}

class PerfmonQEVTest : public machineTest::Machine {};

TEST_F(PerfmonQEVTest, CountsWhileTheMachineIsOn) {
    Configure("perfmon.enabled = FALSE\n");
    ASSERT_TRUE(PowerOnModule("Perfmon"));
    EXPECT_EQ(netPerfmonNumIOs, nullptr);

    Configure("");
    ASSERT_TRUE(PowerOnModule("Perfmon"));
    EXPECT_EQ(counters.size(), 18u);
    EXPECT_EQ(RunTimers(), std::vector<int64_t>{1'000'000});
    EXPECT_EQ(GetValue("MemoryGuestLockedMemoryBytes"), uint64_t{3} << 30);  // not cut to 32 bits
    EXPECT_EQ(GetValue("MemoryPercentGuestPhysicalMemoryTouched"), 42u);
    Perfmon_AddNetStats(100, 200, 1, 2, 3, 4);
    // The four small arguments add up to 10, the last two to 7.
    EXPECT_EQ(GetValue("NetNumIOs"), 10u);
    EXPECT_EQ(GetValue("NetNumErrors"), 7u);
    PowerOffModule("Perfmon");
    EXPECT_EQ(diskLibPerfmonNumHostIOs, nullptr);
}

}  // namespace

PerfmonCounter* Perfmon_AddCounter(PerfmonVM*, std::string_view name, PerfmonCounterType type) {
    // A deque leaves its elements in place when it grows at the end, so pointers returned earlier
    // stay valid.
    PerfmonCounter& counter = counters.emplace_back(PerfmonCounter{.type = type});
    name.copy(counter.name, sizeof counter.name - 1);
    return &counter;
}

bool VMMon_GetMemInfo(VMMonMemInfo* info) {
    info->callerIndex = 1;
    // 3 << 18 pages of 4096 bytes make the 3 << 30 bytes that the test expects.
    info->vms[1].locked = 3u << 18;
    info->vms[1].touchedPct = 42;
    return true;
}
