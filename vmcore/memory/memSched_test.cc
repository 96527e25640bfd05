// The memory scheduler on a pretended host: the virtualization layer, the guest's memory and the
// shared area are this file's.
#include "vmcore/memory/memSched.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "lib/config/preference.h"
#include "lib/defaults/memDefaults.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/memUtil.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/tools.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/memSchedInt.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/ovhdModel.h"
#include "vmcore/memory/physMem.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr uint32_t kGuestMB = 1024;
// A megabyte is 256 pages of 4 KB, so the guest has 262,144 pages.
constexpr uint32_t kGuestPages = kGuestMB * 256;

// The scheduler gets this very object from SharedArea_GetPerVM, so tests can set samples in it and
// read targets from it.
MemSchedInfo sharedInfo;
// What the virtualization layer reports. Tests change it between calls, and the next snapshot
// shows the change.
VMMonMemInfo host;
bool admits;
// Calls of VMMon_GetMemInfo until the locked pages drop to 0; with 0 here they never do.
int snapshotsUntilFree;
int sleeps;
uint32_t lockedLimit;
MemDefaults hostDefaults;
std::map<std::string, int> preferences;
// One entry for each request to release pages: the number, with "!" appended when it was forced.
std::vector<std::string> requests;
std::vector<std::string> posted;
// The reply to questions. The fixture doesn't reset it, so a test that expects a question sets it
// first.
unsigned answer;

// Gives each test a fresh configuration, shared area and host with one machine, whose limits leave
// room for it. Tests then spoil one condition at a time and power the module on by name.
class MemSchedTest : public testing::Test {
  protected:
    MemSchedTest() {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        sharedInfo = {};
        host = {};
        host.numVMs = 1;
        host.timestamp = 100;
        host.minMemPct = 50;
        host.hostLockedLimit = host.dynamicLockedLimit = 600'000;
        host.configLockedLimit = host.maxLockedPages = 500'000;
        host.vms[0] = {.min = 150'000,
                       .max = 280'000,
                       .shares = kGuestPages,
                       .memorySize = kGuestPages,
                       .touchedPct = 50,
                       .inUse = 1,
                       .timestamp = 100};
        admits = true;
        snapshotsUntilFree = 0;
        sleeps = 0;
        hostDefaults = {
            .hostMB = 4096, .minReservedMB = 128, .maxReservedMB = 3584, .recommendedMB = 3584};
        preferences.clear();
        requests.clear();
        posted.clear();
        MsgCallbacks callbacks = {};
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        // A list arrives in one call but is recorded message by message, which lets tests check
        // the order of its parts.
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            for (const MsgList_Message& message : list.messages) {
                posted.push_back(message.id);
            }
        };
        callbacks.question = [](std::span<const std::string>, unsigned, const char* id,
                                const std::string&) {
            posted.push_back(id);
            return answer;
        };
        Msg_SetCallbacks(callbacks);
        capturedLog.clear();
    }
    ~MemSchedTest() override {
        Msg_Exit();
        ConfigDB_Exit();
    }
};

}  // namespace

// This and the functions below take the place of the real ones at link time, so they stand outside
// the unnamed namespace. The size check notices a change in the layout of the shared area.
void* SharedArea_GetPerVM(const char* name, size_t size) {
    EXPECT_STREQ(name, "memschedInfo");
    EXPECT_EQ(size, 328u);
    return &sharedInfo;
}
uint32_t MainMem_GetSizeMB() { return kGuestMB; }
std::optional<uint32_t> GuestOS_LookupMinMemory(const std::string& name, uint32_t) {
    return name == "ubuntu" ? std::optional(256u) : std::nullopt;
}
// A host size of 0 stands for a failed query; the power-on must then be refused.
bool MemDefaults_GetHostMemoryLimits(MemDefaults* limits) {
    *limits = hostDefaults;
    return hostDefaults.hostMB != 0;
}
bool Preference_GetBool(bool defaultValue, const char* key) {
    return preferences.contains(key) ? preferences[key] != 0 : defaultValue;
}
int32_t Preference_GetInt32(int32_t defaultValue, const char* key) {
    return preferences.contains(key) ? preferences[key] : defaultValue;
}
// Only counts, so that waiting for several seconds costs the tests no time.
void Util_SleepUsec(uint64_t) { sleeps++; }

bool OvhdMem_PowerOn() { return true; }
// The overhead grows with the guest, by a page for each hundred. The check holds the caller to
// guest sizes in steps of 1,024 pages, which is 4 MB.
bool OvhdModel_GetOverheads(uint32_t guestPages, OvhdMemTotals* totals) {
    EXPECT_EQ(guestPages % 1024, 0u);
    *totals = {.nonpaged = 10'000, .anonymous = 5'000 + guestPages / 100};
    return true;
}

void VMMon_SetLockedPageLimit(uint32_t pages) { lockedLimit = pages; }
bool VMMon_Admit(VMMonMemInfo* info) {
    // The caller's entry is saved before the host's state overwrites it, since the overheads it
    // reported have to survive in the result.
    const VMMonMemInfoVM vm = info->vms[0];
    *info = host;
    info->vms[0].perVMOverhead = vm.perVMOverhead;
    info->vms[0].anonymous = vm.anonymous;
    info->vms[0].nonpaged = vm.nonpaged;
    return admits;
}
bool VMMon_GetMemInfo(VMMonMemInfo* info) {
    *info = host;
    // The copy is made before the countdown, so the call that reaches 0 still reports the old
    // number; the one after it is the first to see free memory.
    if (snapshotsUntilFree > 0 && --snapshotsUntilFree == 0) {
        host.lockedPages = 0;
    }
    return true;
}
// Feeds the reported activity back into the host's entry, so the next snapshot contains it.
void VMMon_UpdateMemSchedInfo(uint8_t activePct, uint8_t, uint64_t) {
    host.vms[host.callerIndex].touchedPct = activePct;
}
bool MemServices_Request(MemServicesKind kind, uint32_t pages, bool forced) {
    EXPECT_EQ(kind, MEM_SERVICES_RELEASE);
    requests.push_back(std::to_string(pages) + (forced ? "!" : ""));
    return true;
}

namespace {

TEST_F(MemSchedTest, ReadsItsSettings) {
    static const struct {
        const char* key;
        const char* value;
        uint32_t MemSchedConfig::*field;
        uint32_t expected;
    } kCases[] = {
        {"MemIdleTax", "75", &MemSchedConfig::idleTaxMultiplier, 1024},
        {"MemIdleTax", "100", &MemSchedConfig::idleTaxMultiplier, 25600},
        {"MemTrimRate", "-1", &MemSchedConfig::trimRate, 30},
        {"sched.mem.hosted.restoreLockedPct", "150", &MemSchedConfig::restoreLockedPct, 100},
        {"sched.mem.hosted.restoreLockedPct", "-5", &MemSchedConfig::restoreLockedPct, 0},
    };
    // Settings of earlier cases stay in the dictionary, and the module is powered on anew for each
    // case. Log lines can therefore repeat, which the substring checks allow.
    for (const auto& c : kCases) {
        ConfigDB_SetAnyEx(ConfigLayer::Config, c.value, c.key);
        ASSERT_TRUE(PowerOnModule("MemSched"));
        EXPECT_EQ(memschedConfig.*c.field, c.expected) << c.key << " " << c.value;
    }
    EXPECT_THAT(capturedLog, HasSubstr("MemSched: memTrimRate was -1, now 30\n"));
    EXPECT_THAT(capturedLog, HasSubstr("Unknown Guest OS."));
    EXPECT_EQ(lockedLimit, 3584u * 256);
    ConfigDB_SetString("ubuntu", "guestOS");
    ASSERT_TRUE(PowerOnModule("MemSched"));
    // 256 MB are 65,536 pages, of which 80 percent, rounded down, are 52,428.
    EXPECT_EQ(sharedInfo.minGuestSize, 256u * 256 * 80 / 100);
}

TEST_F(MemSchedTest, ExplainsWhyTheMachineDoesNotFit) {
    admits = false;
    // Two values each for the machine's room, the host's limit and the number of machines make
    // eight cases, each with advice of its own. The 648 MB are the largest multiple of 4 MB that
    // fits 100,000 pages: half of its 165,888 pages is 82,944, and overheads of 10,000, 5,000 and
    // 1,658 bring that to 99,602. With 652 MB it would be 100,125. An empty text matches any log.
    static const struct {
        uint32_t maxLockedPages;
        uint32_t hostLimit;
        uint32_t numVMs;
        const char* advice;
        const char* text;
    } kCases[] = {
        {100'000, 500'000, 1, "msg.memsched.notEnoughMem", "to 648 MB"},
        {100'000, 500'000, 2, "msg.memsched.notEnoughMem2", ""},
        {100'000, 100, 1, "msg.memsched.notEnoughMemGuestMemVal", ""},
        {100'000, 100, 2, "msg.memsched.notEnoughMemGuestMemVal2", ""},
        {10'000, 500'000, 1, "msg.memsched.notEnoughMemHostMemVal", ""},
        {10'000, 500'000, 2, "msg.memsched.notEnoughMemHostMemVal2", ""},
        {10'000, 100, 1, "msg.memsched.notEnoughMemNoVal", ""},
        {10'000, 100, 2, "msg.memsched.notEnoughMemNoVal2", ""},
    };
    for (const auto& c : kCases) {
        host.maxLockedPages = c.maxLockedPages;
        host.dynamicLockedLimit = c.hostLimit;
        host.numVMs = c.numVMs;
        posted.clear();
        capturedLog.clear();
        EXPECT_FALSE(PowerOnModule("MemSched"));
        EXPECT_THAT(posted, ElementsAre("msg.memsched.preNotEnoughMem", c.advice,
                                        "msg.memsched.postNotEnoughMem"));
        EXPECT_THAT(capturedLog, HasSubstr(c.text));
    }
    // More than the user allows, but not more than the host has.
    host.dynamicLockedLimit = 600'000;
    // The loop left its last case in `host`, so the limits and the number of machines are set
    // again here.
    host.configLockedLimit = host.maxLockedPages = 100'000;
    host.numVMs = 1;
    posted.clear();
    EXPECT_FALSE(PowerOnModule("MemSched"));
    EXPECT_THAT(posted, testing::Contains("msg.memsched.notEnoughMem"));
    host.hostLockedLimit = 100;
    posted.clear();
    EXPECT_FALSE(PowerOnModule("MemSched"));
    EXPECT_THAT(posted, testing::Contains("msg.memsched.hostUnderDuress"));
    // With an empty record the query for the host's memory fails, and the single message shows
    // that admission was not reached.
    hostDefaults = {};
    posted.clear();
    EXPECT_FALSE(PowerOnModule("MemSched"));
    EXPECT_THAT(posted, ElementsAre("msg.monitorInit.mem.notSupported"));
}

TEST_F(MemSchedTest, AsksAboutUnusualLimits) {
    // 64 MB is below the 128 MB minimum of the host defaults, and 4,000 MB further down is above
    // their 3,584 MB maximum. Answer 0 goes on, answer 1 gives up the power-on.
    preferences = {{"prefqev.useRecommendedLockedMemSize", 0}, {"prefqev.allVMMemoryLimit", 64}};
    answer = 0;
    EXPECT_TRUE(PowerOnModule("MemSched"));
    EXPECT_EQ(lockedLimit, 64u * 256);
    preferences["prefqev.allVMMemoryLimit"] = 4000;
    answer = 1;
    EXPECT_FALSE(PowerOnModule("MemSched"));
    // `posted` isn't cleared between the two power-ons, so it holds one question from each.
    EXPECT_THAT(posted,
                ElementsAre("msg.monitorInit.mem.minLocked", "msg.monitorInit.mem.maxlocked"));
    preferences["prefqev.allVMMemoryLimit"] = 16 << 20;  // 2^32 pages
    answer = 0;
    EXPECT_TRUE(PowerOnModule("MemSched"));
    // The limit stops at the greatest 32-bit value; a plain conversion of 2^32 would wrap to 0.
    EXPECT_EQ(lockedLimit, UINT32_MAX);
}

TEST_F(MemSchedTest, WaitsForMemoryThatOthersGiveBack) {
    OvhdMem_SetInitialReservation(0, OvhdMemKind::Monitor, 1000);
    // Leaves 999 pages free for a reservation of 1,000, one too few. The layer itself admits the
    // machine throughout, so only the shortage delays it.
    host.lockedPages = host.maxLockedPages - 999;
    snapshotsUntilFree = 3;
    EXPECT_TRUE(PowerOnModule("MemSched"));
    // Three snapshots still show the shortage and the fourth shows free memory, with one sleep for
    // each.
    EXPECT_EQ(sleeps, 4);
    // The countdown has run out, so nothing is freed this time and the wait goes through all its 7
    // sleeps.
    host.lockedPages = host.maxLockedPages + 1;
    sleeps = 0;
    EXPECT_FALSE(PowerOnModule("MemSched"));
    EXPECT_EQ(sleeps, 7);
    EXPECT_THAT(posted,
                ElementsAre("msg.memsched.preNotEnoughMem", "msg.memsched.postNotEnoughMem"));
    // The reservation isn't part of what the fixture sets up, so the test takes it back itself.
    OvhdMem_SetInitialReservation(0, OvhdMemKind::Monitor, 0);
}

TEST_F(MemSchedTest, TakesWhatIsAboveTheTarget) {
    ASSERT_TRUE(PowerOnModule("MemSched"));
    // All of it fits: the idle part is trimmed slowly.
    host.vms[0].locked = host.lockedPages = 200'000;
    sharedInfo.activePct = 40;
    sharedInfo.numSamples = 0xffffffff;
    MemSchedSampleNow();
    EXPECT_EQ(sharedInfo.minActivePages, kGuestPages * 40u / 100);
    EXPECT_EQ(sharedInfo.balloonTarget, 0u);
    EXPECT_THAT(requests, ElementsAre("10"));  // 60 * 60 * 30 / 10000
    // 96 percent of the machine's 280,000 pages are 268,800, which leaves 68,800 above the 200,000
    // it has locked.
    EXPECT_EQ(MemSched_RestorablePages(), 280'000u * 96 / 100 - 200'000);

    // The host shrinks: the balloon takes what it may, releases the rest.
    requests.clear();
    host.maxLockedPages = 200'000;
    host.lockedPages = 180'000;
    host.vms[0].min = 150'000;
    host.vms[0].locked = 190'000;
    // Lets the balloon take no more than 1,000 pages. The machine is 4,000 above its target, so
    // the other 3,000 have to be released, and by force.
    sharedInfo.minGuestSize = kGuestPages - 1'000;
    MemSchedSampleNow();  // target 186,000
    EXPECT_EQ(sharedInfo.balloonTarget, 1'000u);
    EXPECT_THAT(requests, ElementsAre("3000!"));

    PhysMemPageEntry page = {};
    // One entry plays 3,000 pages: its flags are put back each time, so every call sees a page not
    // yet released.
    for (int i = 0; i < 3'000; i++) {
        page.flags = 0x40;
        MemSchedPageReleased(&page);
    }
    EXPECT_EQ(page.flags, 0x44);
    MemSchedPageRestored(&page);
    // The second call finds the page already restored and must not count it again; the maximum of
    // 2,999 in the log below confirms that.
    MemSchedPageRestored(&page);
    EXPECT_EQ(page.flags, 0x40);
    host.vms[0].locked = 186'000;
    requests.clear();
    MemSchedSampleNow();
    EXPECT_THAT(requests, ElementsAre(testing::EndsWith("!")));  // the one that came back

    capturedLog.clear();
    PowerOffModule("MemSchedLate");
    // Three of the four samples are 0, and 2,999 of 262,144 is in the first tenth as well. P50 and
    // P70 want the second and third sample and end among the zeros, giving 1; P90 wants the fourth
    // and gives 10.
    EXPECT_THAT(capturedLog, HasSubstr("MemSched: SWAP HIST [0, 262144]: 3 4 0 0 0 0 0 0 0 0 0 0\n"
                                       "MemSched: SWAP P50 1 P70 1 P90 10 MIN 0 MAX 2999\n"));
}

TEST_F(MemSchedTest, LooksAgainAfterManyAllocations) {
    ASSERT_TRUE(PowerOnModule("MemSched"));
    MemSched_PagesAllocated(100'000);  // before the first sample
    // Caps the target at 100 pages, so that 600 locked ones are 500 too many.
    ConfigDB_SetInt32(100, "sched.mem.hosted.maxVMTargetPages");
    ASSERT_TRUE(PowerOnModule("MemSched"));
    MemSchedSampleNow();
    requests.clear();
    // Set after the sample, so that only a new look at the host can lead to a request.
    host.vms[0].locked = 600;
    // With the least guest size at the full size the balloon can take nothing, and all 500 pages
    // have to be released.
    sharedInfo.minGuestSize = kGuestPages;
    // The allocations add up over calls: 511 don't yet cause a new sample, the 512th page does.
    MemSched_PagesAllocated(511);
    EXPECT_THAT(requests, ElementsAre());
    MemSched_PagesAllocated(1);
    EXPECT_THAT(requests, ElementsAre("500!"));
}

TEST(MemSchedDivide, GivesMemoryToThoseWhoUseIt) {
    struct VM {
        uint32_t min;
        uint32_t max;
        uint32_t memorySize;
        uint8_t touchedPct;
        uint32_t shares;
        bool responsive;
        uint32_t expected;
    };
    static const struct {
        const char* name;
        uint64_t goal;
        std::vector<VM> vms;
    } kCases[] = {
        {"room for all",
         10'000,
         {{100, 1'000, 900, 50, 900, true, 1'000}, {100, 2'000, 1'900, 0, 1'900, true, 2'000}}},
        {"nothing to move", 500, {{1'000, 1'000, 900, 50, 900, true, 500}}},
        {"never below the overhead", 0, {{1'000, 1'000, 900, 50, 900, true, 100}}},
        {"active before idle",
         1'000,
         {{100, 1'000, 1'000, 80, 1'000, true, 800}, {100, 1'000, 1'000, 20, 1'000, true, 200}}},
        {"twice the shares",
         900,
         {{0, 900, 900, 100, 2'000, true, 600}, {0, 900, 900, 100, 1'000, true, 300}}},
        {"silent machines keep theirs",
         500,
         {{600, 1'000, 1'000, 50, 1'000, false, 600}, {300, 1'000, 1'000, 50, 1'000, true, 0}}},
        {"no shares", 100, {{0, 100, 100, 100, 0, true, 100}}},
    };
    for (const auto& c : kCases) {
        std::vector<VMMonMemInfoVM> entries;
        for (const VM& vm : c.vms) {
            // All entries are in place before the shares point to them, since a growing vector
            // would move them.
            entries.push_back({.min = vm.min,
                               .max = vm.max,
                               .shares = vm.shares,
                               .memorySize = vm.memorySize,
                               .touchedPct = vm.touchedPct});
        }
        std::vector<MemSchedShare> shares;
        for (size_t i = 0; i < c.vms.size(); i++) {
            // The allocation of 0 is a mere filler: the division starts from each machine's
            // minimum and works out the costs itself.
            shares.push_back({&entries[i], c.vms[i].responsive, 0});
        }
        MemSchedDivide(&shares, c.goal, 1024);
        for (size_t i = 0; i < c.vms.size(); i++) {
            // Whole pages and rounded costs keep the result slightly off the ideal. With twice the
            // shares a page costs 1,073,741 against 2,147,483, so at 600 and 300 the receiver
            // would already be the costlier one, and the division stops at 601 and 299.
            EXPECT_NEAR(shares[i].allocation, c.vms[i].expected, 2) << c.name << " " << i;
        }
    }
}

TEST(MemSchedHistogram, CountsTenths) {
    MemSchedHistogram histogram = {"TEST"};
    histogram.Reset(100);
    EXPECT_EQ(histogram.Percentile(50), 1u);
    histogram.Add(95);
    EXPECT_EQ(histogram.buckets[9], 1u);
    EXPECT_EQ(histogram.overflowCount, 0u);
    histogram.Add(100);
    EXPECT_EQ(histogram.buckets[9], 2u);
    EXPECT_EQ(histogram.overflowCount, 1u);
    histogram.Add(0);
    histogram.Add(15);
    // Of the samples 0, 15, 95 and 100, a quarter is one sample, which the zero covers. Half is
    // two, reached in the second tenth, hence 20.
    EXPECT_EQ(histogram.Percentile(25), 1u);
    EXPECT_EQ(histogram.Percentile(50), 20u);
    EXPECT_EQ(histogram.Percentile(90), 100u);
    histogram.Reset(10);
    // 300 percent of the greatest value still goes into the last tenth. The counts of 1 also show
    // that Reset cleared the earlier ones.
    histogram.Add(30);
    EXPECT_EQ(histogram.buckets[9], 1u);
    EXPECT_EQ(histogram.overflowCount, 1u);
}

}  // namespace
