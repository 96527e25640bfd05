// Sampling: what this machine may keep locked, and how it gives up the rest.
#include "vmcore/memory/memSched.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/telemetryQEV.h"
#include "qev/main/vm.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/memSchedInt.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/ovhdModel.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorControl.h"
#include "vmcore/sharedArea.h"
#include "vmcore/vcpuProgress.h"

MemSchedConfig memschedConfig;
MemSchedInfo* memschedInfo;

namespace {

const char* const kPrefix = "MemSched:";
constexpr int64_t kSamplePeriodUs = 1'000'000;
// Pages are 4 KB here.
constexpr uint32_t kPagesPerMB = 256;

// How scarce the host's lockable memory is. The fewer pages are free, the sooner the host is looked
// at again.
enum State : uint32_t { High = 0, Soft = 1, Hard = 2, Low = 3 };
struct StateRecord {
    uint8_t thresholdPct;  // free pages below which this state begins
    uint32_t allocdPages;  // pages that may be locked between two looks
    uint64_t numSamples;
};

// All of it is guarded by "physMemLock", except the atomic counters.

StateRecord states[4];

// The targets carry over: ComputeTargets starts from the balloon and swap targets of the last time
// and corrects them by how far the locked pages are from the lock target.
struct {
    uint32_t locked;
    uint32_t lockTarget;
    uint32_t balloonTarget;
    uint32_t trim;
    uint32_t swapTarget;
    uint32_t released;  // at the last sample
    uint32_t balloonSize;
    uint32_t maxBalloon;
    bool balloonResponsive;
    State state;
} client;

std::atomic<uint32_t> allocatedPages;      // since the last look at the host
std::atomic<uint32_t> mostAllocatedPages;  // until the next one; the state's
std::atomic<uint32_t> releasedPages;

// The order is that of `histograms`, which these values index.
enum HistogramIndex { Balloon, Swap, Lock, LockTarget, ActivePct, NumVMs, HostLock };
MemSchedHistogram histograms[] = {{"BALLOON"},    {"SWAP"},    {"LOCK"},    {"LOCK_TARGET"},
                                  {"ACTIVE_PCT"}, {"NUM_VMS"}, {"HOSTLOCK"}};

struct {
    uint64_t numSamples;
    uint64_t sumVMs;
    uint32_t maxVMs;
} summary;

// The balloon answers as long as its counter moves on.
struct {
    uint32_t generation;
    uint32_t progress;
    double atSeconds;  // of virtual CPU time
} balloonWatch;

uint32_t GuestPages() { return MainMem_GetSizeMB() * kPagesPerMB; }

// ---- Configuration ----

uint8_t ToPercent(int32_t value) { return static_cast<uint8_t>(std::clamp(value, 0, 100)); }

// A negative rate falls back to 30, with a line in the log. Zero is allowed and turns trimming
// off, as the rate is a factor of the trim.
void SetTrimRate(int32_t rate) {
    constexpr int32_t kDefaultRate = 30;
    if (rate < 0) {
        Log("%s memTrimRate was %d, now %d\n", kPrefix, rate, kDefaultRate);
        rate = kDefaultRate;
    }
    memschedConfig.trimRate = static_cast<uint32_t>(rate);
}

void ReadConfig() {
    constexpr int32_t kMaxBalloonPercent = 75;
    const int32_t maxBalloonMB = ConfigDB_GetInt32(-1, "sched.mem.maxmemctl");
    // The multiplier grows with the tax: 0 gives 25600 / 100 = 256, and 75 gives 25600 / 25 =
    // 1024. From 99 on the divisor is 1, so that 100 doesn't divide by zero.
    const uint8_t idleTax = ToPercent(ConfigDB_GetInt32(75, "MemIdleTax"));
    // The two page limits that default to -1 become 4294967295 as unsigned numbers, so the
    // std::min calls that use them leave the other value. `maxMemCtlPages` keeps its -1, which
    // tells MaxBalloon to use the percentage; 100 MB would be 25600 pages.
    memschedConfig = {
        .maxVMTargetPages =
            static_cast<uint32_t>(ConfigDB_GetInt32(-1, "sched.mem.hosted.maxVMTargetPages")),
        .maxTotalLockedPages =
            static_cast<uint32_t>(ConfigDB_GetInt32(-1, "sched.mem.hosted.maxTotalLockedPages")),
        .restoreLockedPct = ToPercent(ConfigDB_GetInt32(96, "sched.mem.hosted.restoreLockedPct")),
        .maxMemCtlPages = maxBalloonMB < 0 ? -1
                                           : static_cast<int32_t>(std::min<int64_t>(
                                                 int64_t{maxBalloonMB} * kPagesPerMB, INT32_MAX)),
        .memCtlMaxPercent = static_cast<uint8_t>(
            std::clamp(ConfigDB_GetInt32(65, "Mem.CtlMaxPercent"), 0, kMaxBalloonPercent)),
        .balloonTimeoutDelta = ConfigDB_GetInt64(3, "sched.mem.balloonTimeoutDelta"),
        .idleTax = idleTax,
        .idleTaxMultiplier = 25600u / (idleTax > 99 ? 1 : 100 - idleTax),
        .trimRate = 0,
        .logInterval =
            static_cast<uint32_t>(std::max(1, ConfigDB_GetInt32(1800, "MemLogInterval"))),
        .minActivePct = ToPercent(ConfigDB_GetInt32(0, "sched.mem.minActivePct")),
        .minDirtiedPct = ToPercent(ConfigDB_GetInt32(0, "sched.mem.minDirtiedPct")),
        .vmTimeoutDelta = ConfigDB_GetInt64(10, "sched.mem.vmTimeoutDelta"),
    };
    // Has to follow the assignment above, which sets the rate to 0 with the rest.
    SetTrimRate(ConfigDB_GetInt32(30, "MemTrimRate"));
    static constexpr struct {
        const char* name;
        int32_t thresholdPct;
        int32_t allocdPages;
    } kStates[] = {{"high", 100, 512}, {"soft", 7, 384}, {"hard", 4, 256}, {"low", 2, 128}};
    for (size_t i = 0; i < std::size(states); i++) {
        states[i] = {
            .thresholdPct = ToPercent(ConfigDB_GetInt32(
                kStates[i].thresholdPct, "sched.mem.%s.thresholdPct", kStates[i].name)),
            .allocdPages = static_cast<uint32_t>(
                std::max(0, ConfigDB_GetInt32(kStates[i].allocdPages, "sched.mem.%s.allocdPages",
                                              kStates[i].name))),
            .numSamples = 0,
        };
    }
}

// ---- Reports ----

// Its process still updates its entry.
bool IsResponsive(const VMMonMemInfoVM& vm, uint64_t now) {
    // Timestamps that are level with or ahead of `now` are dealt with first, since the unsigned
    // difference would wrap. With a delta of 10 and `now` at 100, an entry from 90 still counts
    // and one from 89 doesn't.
    return vm.timestamp == 0 || vm.timestamp >= now ||
           now - vm.timestamp <= static_cast<uint64_t>(memschedConfig.vmTimeoutDelta);
}

void LogState(const VMMonMemInfo& info) {
    Log("%s caller %d numvm %d locked pages: num %d max %d\n", kPrefix, info.callerIndex,
        info.numVMs, info.lockedPages, info.maxLockedPages);
    Log("%s locked Page Limit: host %d config %d dynam %d\n", kPrefix, info.hostLockedLimit,
        info.configLockedLimit, info.dynamicLockedLimit);
    Log("%s minmempct %d  timestamp %ld\n", kPrefix, info.minMemPct,
        static_cast<long>(info.timestamp));
    for (uint32_t i = 0; i < info.numVMs; i++) {
        const VMMonMemInfoVM& vm = info.vms[i];
        if (vm.inUse != 0) {
            Log("%s VM %d min %d max %d shares %d paged %d nonpaged %d anonymous %d locked %d "
                "touchedPct %d dirtiedPct %d timestamp %ld vmResponsive is %d\n",
                kPrefix, i, vm.min, vm.max, vm.shares, vm.paged, vm.nonpaged, vm.anonymous,
                vm.locked, vm.touchedPct, vm.dirtiedPct, static_cast<long>(vm.timestamp),
                IsResponsive(vm, info.timestamp));
        }
    }
    const StateRecord& state = states[client.state];
    Log("%s locked %d target %d balloon %d %d %d swapped %d %d allocd %d %d state %d %d\n", kPrefix,
        client.locked, client.lockTarget, client.balloonSize, client.balloonTarget,
        client.maxBalloon, client.released, client.swapTarget, allocatedPages.load(),
        state.allocdPages, client.state, state.thresholdPct);
    Log("%s states: %d %lu : %d %lu : %d %lu : %d %lu\n", kPrefix, High, states[High].numSamples,
        Soft, states[Soft].numSamples, Hard, states[Hard].numSamples, Low, states[Low].numSamples);
    BusMem_LogBalloon();
}

// The buckets are named by tens, "Hist0-10", "Hist10-20" and so on, with zeros and overflows as
// items of their own.
TelemetryData Describe(const MemSchedHistogram& histogram) {
    TelemetryData data = {.name = histogram.name};
    for (uint32_t i = 0; i < std::size(histogram.buckets); i++) {
        data.items.push_back({.name = Str_AsprintfOrPanic("%s%u-%u", "Hist", i * 10, i * 10 + 10),
                              .tot = histogram.buckets[i]});
    }
    data.items.push_back({.name = "ZeroCnt", .tot = histogram.zeroCount});
    data.items.push_back({.name = "OverFlowCnt", .tot = histogram.overflowCount});
    data.items.push_back({.name = histogram.name,
                          .tot = histogram.greatest,
                          .max = histogram.max,
                          .min = histogram.min});
    return data;
}

bool WriteTelemetry() {
    const RecLockScope scope(physMemLock);
    for (size_t i = 0; i < std::size(histograms); i++) {
        // The number of machines is left out here, as its greatest and average values go into the
        // summary below. The first write that fails ends the report.
        if (i != NumVMs && !TelemetryQEV_WriteData(Describe(histograms[i]))) {
            return false;
        }
    }
    const double averageVMs = summary.numSamples == 0 ? 0
                                                      : static_cast<double>(summary.sumVMs) /
                                                            static_cast<double>(summary.numSamples);
    return TelemetryQEV_WriteData(
        {.name = "MemSched",
         .items = {{.name = "High", .tot = states[High].numSamples},
                   {.name = "Soft", .tot = states[Soft].numSamples},
                   {.name = "Hard", .tot = states[Hard].numSamples},
                   {.name = "Low", .tot = states[Low].numSamples},
                   {.name = "vm", .max = summary.maxVMs, .avg = averageVMs}}});
}

// ---- Targets ----

void RequestRelease(uint32_t pages, bool replace) {
    if (pages != 0) {
        MemServices_Request(MEM_SERVICES_RELEASE, pages, replace);
    }
}

// The most that the balloon may take, in pages. For a guest of 262144 pages with no limits set,
// 65% makes 170393. If the guest needs at least 65536, there would be room for 196608, so the
// answer stays 170393. A balloon that doesn't answer gets 0.
uint32_t MaxBalloon() {
    constexpr uint32_t kMaxKind1Pages = 0x30000;
    constexpr uint32_t kMaxKind3Pages = 0x8000;
    if (!client.balloonResponsive) {
        return 0;
    }
    const uint64_t guest = GuestPages();
    // A limit counts only if it is set and smaller than the guest.
    const bool ownLimit = memschedInfo->balloonLimit != 0 && memschedInfo->balloonLimit < guest;
    const uint64_t limit = ownLimit ? memschedInfo->balloonLimit : guest;
    uint64_t cap = memschedConfig.maxMemCtlPages >= 0
                       ? std::min(limit, static_cast<uint64_t>(memschedConfig.maxMemCtlPages))
                       : limit * memschedConfig.memCtlMaxPercent / 100;
    if (memschedInfo->balloonKind == 1 && !ownLimit) {
        cap = std::min<uint64_t>(cap, kMaxKind1Pages);
    } else if (memschedInfo->balloonKind == 3) {
        cap = std::min<uint64_t>(cap, kMaxKind3Pages);
    }
    const uint64_t least = memschedInfo->minGuestSize;
    // The comparison comes first, as `limit - least` would wrap for a guest that needs more than
    // the limit.
    return static_cast<uint32_t>(least >= limit ? 0 : std::min(limit - least, cap));
}

State StateOf(const VMMonMemInfo& info) {
    // With 10000 lockable pages and the default thresholds, the state is High below 9300 locked
    // pages, Soft below 9600, Hard below 9800 and Low from there on. The checks run in this order,
    // so the thresholds should fall from Soft to Low.
    const uint64_t most = std::min(memschedConfig.maxTotalLockedPages, info.maxLockedPages);
    const auto isBelow = [&](State next) {
        return info.lockedPages < most * (100 - states[next].thresholdPct) / 100;
    };
    return isBelow(Soft) ? High : isBelow(Hard) ? Soft : isBelow(Low) ? Hard : Low;
}

// Works out the state and the new balloon and swap targets from a snapshot. Both MaxBalloon and
// the old targets are inputs, so `balloonResponsive` must be up to date before the call. The
// caller holds the lock and passes a snapshot that TakeSnapshot accepted.
void ComputeTargets(const VMMonMemInfo& info, uint32_t target, uint32_t trim) {
    client.locked = info.vms[info.callerIndex].locked;
    client.lockTarget = target;
    client.trim = trim;
    client.maxBalloon = MaxBalloon();
    client.state = StateOf(info);
    states[client.state].numSamples++;
    // From here on MemSched_PagesAllocated looks at the host again after this many pages; scarcer
    // states have smaller defaults.
    mostAllocatedPages = states[client.state].allocdPages;

    int64_t balloon = client.balloonTarget;
    // Signed, since it goes below zero when there is room. With 800 pages locked, a target of 1000
    // and an old swap target of 50, it is -150: the swap target becomes 0 and a balloon target of
    // 300 shrinks to 150.
    int64_t swap = int64_t{client.swapTarget} + client.locked - target;
    if (client.locked <= target) {
        if (swap <= 0) {
            balloon = std::max<int64_t>(0, balloon + swap);
            swap = 0;
        }
    } else if (client.state == High || client.state == Soft) {
        // Too much is locked, but the host isn't short yet, so the balloon takes what it can. With
        // 1200 locked, a target of 1000, a balloon target of 300 and a maximum of 400, the total
        // is 500: 400 for the balloon and 100 to swap. In the Hard and Low states the balloon
        // target stays, and swapping bears the whole excess.
        const int64_t total = balloon + swap;
        balloon = std::min<int64_t>(total, client.maxBalloon);
        swap = total - balloon;
    }
    client.balloonTarget = static_cast<uint32_t>(balloon);
    client.swapTarget = static_cast<uint32_t>(std::min<int64_t>(swap, GuestPages()));
}

void ApplyTargets() {
    memschedInfo->balloonTarget = client.balloonTarget;
    const uint32_t released = releasedPages;
    // The check also keeps the subtraction from wrapping. With a swap target of 100, 30 pages
    // released and a trim of 5, the request is for 75.
    if (released < client.swapTarget) {
        RequestRelease(client.trim + client.swapTarget - released, true);
    } else {
        RequestRelease(client.trim, false);
    }
}

// ---- Samples ----

// The greatest of the setting and the monitor's estimates. `numSamples` comes from the monitor.
uint8_t GreatestEstimate(uint8_t configured, uint32_t current, const uint32_t (&stats)[3][4]) {
    // The clamp keeps the index inside a row whatever the monitor wrote: 0 gives index 0, 3 gives
    // 2, and 9 gives 3.
    const uint32_t last = std::clamp(memschedInfo->numSamples, 1u, 4u) - 1;
    uint32_t greatest = std::max<uint32_t>(configured, current);
    for (const auto& row : {std::cref(stats[1]), std::cref(stats[2])}) {
        greatest = std::max({greatest, row.get()[0], row.get()[last]});
    }
    return static_cast<uint8_t>(std::min(greatest, 100u));
}

// Multiplies the two lines of /proc/meminfo: 512 pages of 2048 kB make 1073741824 bytes. A line
// that doesn't match leaves the variables alone, and if the file can't be opened the answer is 0.
uint64_t HostHugePageBytes() {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen("/proc/meminfo", "re"), fclose);
    uint64_t total = 0;
    uint64_t sizeKB = 0;
    char line[128];
    while (file && fgets(line, sizeof line, file.get()) != nullptr) {
        sscanf(line, "HugePages_Total: %lu", &total);
        sscanf(line, "Hugepagesize: %lu", &sizeKB);
    }
    return total * sizeKB * 1024;
}

double AverageVCPUSeconds() {
    const int numVCPUs = theCurrentVM == nullptr ? 0 : theCurrentVM->numVCPUs;
    if (numVCPUs == 0 || ptscInfo.hz == 0) {
        return 0;
    }
    double cycles = 0;
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        cycles += static_cast<double>(VCPUProgress_GetCycles(vcpu));
    }
    // Two virtual CPUs with 4 and 2 billion cycles at 1 GHz give 3 seconds.
    return cycles / numVCPUs / static_cast<double>(ptscInfo.hz);
}

bool IsBalloonResponsive() {
    if (MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_BALLOONING)) {
        return false;
    }
    // Time is that of the virtual CPUs, so a balloon isn't given up while the guest doesn't run
    // and couldn't have answered.
    const double now = AverageVCPUSeconds();
    // Any change counts as a sign of life, a counter that starts again included. The wait then
    // begins anew.
    if (memschedInfo->balloonGeneration != balloonWatch.generation ||
        memschedInfo->balloonProgress != balloonWatch.progress) {
        balloonWatch = {memschedInfo->balloonGeneration, memschedInfo->balloonProgress, now};
    }
    return now - balloonWatch.atSeconds <= static_cast<double>(memschedConfig.balloonTimeoutDelta);
}

// How many pages this machine may keep locked.
uint32_t MyAllocation(const VMMonMemInfo& info) {
    std::vector<MemSchedShare> shares;
    size_t mine = 0;
    for (uint32_t i = 0; i < info.numVMs; i++) {
        if (i == info.callerIndex) {
            // The index of the entry that the loop adds next. This machine is added even if it
            // isn't marked as in use, so `shares[mine]` exists; MemSchedDivide has to keep the
            // order.
            mine = shares.size();
        }
        if (info.vms[i].inUse != 0 || i == info.callerIndex) {
            shares.push_back(
                {&info.vms[i], IsResponsive(info.vms[i], info.timestamp), info.vms[i].min});
        }
    }
    const uint64_t most = std::min(memschedConfig.maxTotalLockedPages, info.maxLockedPages);
    // What is shared out ends where StateOf goes over from High to Soft: 9300 of 10000 pages at
    // the default of 7%.
    MemSchedDivide(&shares, most * (100 - states[Soft].thresholdPct) / 100,
                   memschedConfig.idleTaxMultiplier);
    return std::min(shares[mine].allocation, memschedConfig.maxVMTargetPages);
}

// Every use of `info.vms` relies on these bounds, so a snapshot that fails them must not be used.
[[nodiscard]] bool TakeSnapshot(VMMonMemInfo* info) {
    return VMMon_GetMemInfo(info) && info->numVMs <= kVMMonMaxVMs &&
           info->callerIndex < info->numVMs;
}

void Sample() {
    // The lock can be taken again by its holder, and MemSched_RestorablePages does call this with
    // the lock held.
    const RecLockScope scope(physMemLock);
    const uint8_t activePct = GreatestEstimate(memschedConfig.minActivePct, memschedInfo->activePct,
                                               memschedInfo->activeStats);
    const uint8_t dirtiedPct =
        GreatestEstimate(memschedConfig.minDirtiedPct, memschedInfo->estimatedDirtiedPct,
                         memschedInfo->dirtiedStats);
    memschedInfo->minActivePages = uint64_t{GuestPages()} * activePct / 100;
    memschedInfo->minDirtiedPages = uint64_t{GuestPages()} * dirtiedPct / 100;
    // The estimates go to vmmon even if the snapshot below fails.
    VMMon_UpdateMemSchedInfo(activePct, dirtiedPct, HostHugePageBytes());

    client.balloonSize = static_cast<uint32_t>(memschedInfo->balloonSize);
    client.released = releasedPages;
    summary.numSamples++;
    VMMonMemInfo info;
    if (!TakeSnapshot(&info)) {
        // The targets from the last sample then stay in force.
        return;
    }
    const uint32_t target = MyAllocation(info);
    const VMMonMemInfoVM& vm = info.vms[info.callerIndex];
    histograms[Balloon].Add(client.balloonSize);
    histograms[Swap].Add(client.released);
    histograms[Lock].Add(vm.locked);
    histograms[LockTarget].Add(target);
    histograms[ActivePct].Add(activePct);
    histograms[NumVMs].Add(info.numVMs);
    histograms[HostLock].Add(info.lockedPages);

    // Trimming gives back a little even without pressure, while the lock target leaves room and
    // more than the minimum is locked. It grows with the square of idleness: at 20% active and a
    // rate of 30, 80 * 80 * 30 / 10000 gives 19 pages. It doesn't go below the machine's minimum.
    const uint32_t idlePct = 100u - activePct;
    const uint32_t trim = target >= vm.locked && vm.min < vm.locked
                              ? static_cast<uint32_t>(std::min<uint64_t>(
                                    vm.locked - vm.min,
                                    uint64_t{idlePct} * idlePct * memschedConfig.trimRate / 10000))
                              : 0;
    // ComputeTargets needs this for the balloon's maximum, so it comes first.
    client.balloonResponsive = IsBalloonResponsive();
    ComputeTargets(info, target, trim);
    ApplyTargets();
    if (summary.numSamples % memschedConfig.logInterval == 0) {
        LogState(info);
    }
    // The host has just been looked at, so the count towards the next look starts again.
    allocatedPages = 0;
    summary.sumVMs += info.numVMs;
    summary.maxVMs = std::max(summary.maxVMs, info.numVMs);
}

// ---- Power-on and power-off ----

bool HostPowerOn(uint32_t guestPages) {
    releasedPages = 0;
    allocatedPages = 0;
    // At zero, MemSched_PagesAllocated returns early for every call; the first complete sample
    // sets a real mark.
    mostAllocatedPages = 0;
    summary = {};
    client = {};
    balloonWatch = {};
    TelemetryQEV_RegisterCallback(WriteTelemetry);
    ReadConfig();
    VMMonMemInfo info;
    // Admission also fills `info`, whose greatest number of lockable pages sets the range of the
    // last histogram.
    if (!MemSchedAdmit(guestPages, &info)) {
        return false;
    }
    for (HistogramIndex index : {Balloon, Swap, Lock, LockTarget}) {
        histograms[index].Reset(guestPages);
    }
    histograms[ActivePct].Reset(100);
    histograms[NumVMs].Reset(10);
    histograms[HostLock].Reset(info.maxLockedPages);
    return true;
}

// The least memory that the guest's system is content with; 0 when it isn't known.
uint32_t RequiredGuestPages() {
    // The guest's own setting wins, and the hint is used only when there is none.
    std::optional<std::string> name = ConfigDB_GetString(nullptr, "guestOS");
    if (!name) {
        name = ConfigDB_GetString(nullptr, "hint.guestOS");
    }
    const std::optional<uint32_t> requiredMB =
        name ? GuestOS_LookupMinMemory(*name, MainMem_GetSizeMB()) : std::nullopt;
    if (!requiredMB) {
        Log("Unknown Guest OS. Ensure sufficient memory provisioning if ballooning is enabled.\n");
    }
    return requiredMB.value_or(0) * kPagesPerMB;
}

bool PowerOn() {
    const uint32_t required = RequiredGuestPages();
    const uint8_t reservedPct =
        ToPercent(ConfigDB_GetInt32(80, "sched.mem.balloon.minGuestReservedPct"));
    // Has to be set before sampling starts, as the samples read and write through this pointer.
    memschedInfo = kSharedMemSchedInfo.Get();
    // If the system needs 262144 pages, 80% of them are 209715. The guest's size is the upper
    // bound; when that is reached, MaxBalloon leaves nothing for the balloon. An unknown system
    // gives 0 and so holds nothing back.
    memschedInfo->minGuestSize =
        std::min(uint64_t{required} * reservedPct / 100, uint64_t{GuestPages()});
    if (!OvhdMem_PowerOn()) {
        return false;
    }
    Log("%s: balloon minGuestSize %lu (%d%% of min required size %d)\n", "MemSched_PowerOn",
        memschedInfo->minGuestSize, reservedPct, required);
    return HostPowerOn(GuestPages());
}

// Does nothing itself; the row is there for its power-off half.
bool PowerOnLate() { return true; }

void PowerOffLate(Device*) {
    GuestRpc_UnregisterCommand(GUESTRPC_MEM_SCHED);
    const RecLockScope scope(physMemLock);
    for (const MemSchedHistogram& histogram : histograms) {
        histogram.Log();
    }
}

}  // namespace

void MemSched_StartSampling() {
    const PollStatus status = Poll_Callback(
        PollMaskMain, PollFlagPeriodic | PollFlagRemoveAtPowerOff | PollFlagNoVMLock,
        [](void*) { MemSchedSampleNow(); }, nullptr, PollRTime, kSamplePeriodUs, nullptr);
    (void)status;  // timers can't fail
}

void MemSchedSampleNow() {
    // Timed samples pause while a checkpoint is being saved, which leaves the targets as they are.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING) {
        Sample();
    }
}

void MemSched_SetTrimRate(int32_t rate) {
    const RecLockScope scope(physMemLock);
    SetTrimRate(rate);
}

// Takes a fresh sample first, as the answer depends on the present state. With a lock target of
// 10000 and 96%, 9600 pages are allowed: 9000 locked leave 600, and 9700 leave 0, because the
// subtraction is capped.
uint32_t MemSched_RestorablePages() {
    const RecLockScope scope(physMemLock);
    Sample();
    if (client.state != High && client.state != Soft) {
        return 0;
    }
    const uint64_t allowed = uint64_t{client.lockTarget} * memschedConfig.restoreLockedPct / 100;
    return static_cast<uint32_t>(allowed - std::min<uint64_t>(allowed, client.locked));
}

void MemSched_PagesAllocated(uint32_t pages) {
    const uint32_t before = allocatedPages.fetch_add(pages);
    const uint32_t most = mostAllocatedPages;
    // Only the call that crosses the mark goes on. With a mark of 512, adding 4 to 510 does, while
    // the next call finds 514 and returns. Most calls therefore never take the lock.
    if (before >= most || before + pages < most) {
        return;  // also for all but one of the threads that pass the mark together
    }
    const RecLockScope scope(physMemLock);
    VMMonMemInfo info;
    // New targets are worked out only if this machine's lock target is below its minimum. The
    // target itself stays, since dividing the memory anew is left to Sample, and nothing is
    // trimmed.
    if (TakeSnapshot(&info) && client.lockTarget < info.vms[info.callerIndex].min) {
        ComputeTargets(info, client.lockTarget, 0);
        ApplyTargets();
    }
    // Done even without a snapshot; otherwise the count would stay past the mark, and no call
    // could cross it before the next sample.
    allocatedPages = 0;
}

// The mark and the counter must move together. The mark isn't tested, so a page that is released
// already would be counted twice; MemRelease_ReleasePages passes only pages that still had a
// machine page.
void MemSchedPageReleased(PhysMemPageEntry* page) {
    page->flags |= PHYSMEM_PAGE_RELEASED;
    releasedPages++;
}

// Does nothing for a page that wasn't marked, so callers needn't check.
void MemSchedPageRestored(PhysMemPageEntry* page) {
    if ((page->flags & PHYSMEM_PAGE_RELEASED) != 0) {
        page->flags &= static_cast<uint8_t>(~PHYSMEM_PAGE_RELEASED);
        releasedPages--;
    }
}

void MemSchedLowStateRelease() {
    const RecLockScope scope(physMemLock);
    const uint32_t released = releasedPages;
    // Each finished release asks for what is still missing, so in the Low state the work goes on
    // without waiting for the next sample. It ends when the swap target is reached.
    if (client.state == Low && released < client.swapTarget) {
        RequestRelease(client.swapTarget - released, true);
    }
}

POWERON_ROW(29, "MemSched", PowerOn, nullptr);
POWERON_ROW(167, "MemSchedLate", PowerOnLate, PowerOffLate);
