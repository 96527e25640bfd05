#include "qev/main/host/ptsc.h"

#include <x86intrin.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "qev/main/host/iopl.h"
#include "qev/main/host/vmmonUser.h"

PTSCInfo ptscInfo;

namespace {

constexpr int64_t kRecheckUs = 5'000'000;

std::atomic<bool> useRefClock = false;  // once set, for good
std::atomic<int64_t> tscOffset = 0;     // to the host's TSC

// vmmon's last samples of both clocks. Main thread.
uint64_t lastTSC = 0;
uint64_t lastRefClock = 0;

// The smallest of a few measurements: others were disturbed.
uint64_t MeasureTSCDifference() {
    uint64_t least = ~uint64_t{0};
    bool measured = false;
    bool warned = false;
    for (int i = 0; i < 4; i++) {
        uint64_t difference;
        if (!VMMon_SyncGetTSCs(&difference)) {
            if (!std::exchange(warned, true)) {
                Warning("PTSC: failed to read the TSCs.\n");
            }
            continue;
        }
        if (!measured) {
            Log("TSC first measured delta %lu\n", difference);
            measured = true;
        }
        least = std::min(least, difference);
    }
    Log("TSC min delta %lu\n", least);
    return least;
}

// What a virtual machine measures says nothing about the processors below it.
bool OuterTSCsSynchronized() {
    const bool known = IOPL_HasOwnBackdoor();
    const bool synchronized = known && Hostinfo_BackdoorTSCsInSync();
    const char* const reason = synchronized ? ""
                               : known      ? "backdoor indicates "
                                            : "backdoor not found; assuming ";
    Log("PTSC: Nested VM: %sTSCs are %ssynchronized.\n", reason, synchronized ? "" : "not ");
    return synchronized;
}

bool TSCsSynchronized() {
    const int64_t maxDifference = ConfigDB_GetInt32(30'000, "host.TSC.maxDelta");
    const uint64_t difference = MeasureTSCDifference();
    const bool found = difference <= static_cast<uint64_t>(std::max<int64_t>(maxDifference, 0)) &&
                       (!IOPL_IsOwnHypervisor() || OuterTSCsSynchronized());
    const int32_t setting = ConfigDB_GetTriState(-1, "ptsc.synchronizedTSCs");
    return setting == -1 ? found : setting == 1;
}

bool SetFrequency(uint64_t hz) {
    ptscInfo.hz = hz;
    ptscInfo.khz = static_cast<uint32_t>((hz + 500) / 1000);
    ptscInfo.mhz = static_cast<uint32_t>((hz + 500'000) / 1'000'000);
    return RateConv_ComputeRatio(1'000'000, hz, &ptscInfo.usToTicks) &&
           RateConv_ComputeRatio(hz, 1'000'000, &ptscInfo.ticksToUs) &&
           RateConv_ComputeRatio(1000, hz, &ptscInfo.msToTicks) &&
           RateConv_ComputeRatio(hz, 1'000'000'000, &ptscInfo.ticksToNs);
}

void PTSCRecheck(void*) {
    const uint64_t oldTSC = lastTSC;
    const uint64_t oldRefClock = lastRefClock;
    if (!VMMon_CheckPseudoTSCRefClock(&lastTSC, &lastRefClock)) {
        return;
    }
    useRefClock = true;
    Log("PTSC: using reference clock [TSC: %lu->%lu, RC: %lu->%lu]\n", oldTSC, lastTSC, oldRefClock,
        lastRefClock);
    Log("PTSC: current PTSC=%lu\n", PTSC_Get());
    Poll_CallbackRemove(PollMaskMain, PollFlagPeriodic, PTSCRecheck, nullptr, PollRTime);
}

void ChooseClock() {
    useRefClock = VMMon_CheckPseudoTSCRefClock(&lastTSC, &lastRefClock);
    if (useRefClock) {
        Log("PTSC: using reference clock\n");
        return;
    }
    Log("PTSC: using TSC\n");
    VERIFY(Poll_Callback(PollMaskMain, PollFlagPeriodic, PTSCRecheck, nullptr, PollRTime,
                         kRecheckUs, nullptr) == PollSuccess);
}

}  // namespace

bool PTSC_Init(uint64_t tscHz) {
    const bool stress = ConfigDB_GetBool(false, "ptsc.stress");
    const bool noTSC = ConfigDB_GetBool(false, "ptsc.noTSC");
    const bool useTSC = ConfigDB_GetBool(false, "ptsc.useTSC");
    const uint64_t initialCount = PTSCStressOption("ptsc", "initialCount", stress, tscHz, 0);
    const bool synchronized = TSCsSynchronized();

    const uint64_t refClockHz = VMMon_GetReferenceClockHz();
    RateConv_Ratio ratio;
    if (refClockHz == 0 || tscHz == 0 || !RateConv_ComputeRatio(refClockHz, tscHz, &ratio)) {
        Log("PTSC_Init failed: refClockHz = %ld\n", static_cast<int64_t>(refClockHz));
        return false;
    }
    PTSCParams params = {.multiplier = ratio.multiplier,
                         .shift = ratio.shift,
                         .hz = tscHz,
                         .initialCount = initialCount,
                         .useKernelPTSC = noTSC || (!synchronized && !useTSC),
                         .useTSC = useTSC,
                         .synchronized = synchronized};
    VMMon_InitPseudoTSC(&params);
    tscOffset = params.tscOffset;
    ptscInfo.tscsSynchronized = params.synchronized;
    ptscInfo.tscsAdjusted = ConfigDB_GetTriState(-1, "ptsc.adjustedTSCs") == 1;
    if (params.hz != tscHz) {
        Log("PTSC: QEV computed TSC frequency of %lu, but vmmon pseudo TSC frequency was already "
            "set to %lu.\n",
            tscHz, params.hz);
    }
    RateConv_LogParams("PTSC: RefClockToPTSC", refClockHz, 0, params.hz, 0,
                       {params.multiplier, params.shift, params.addend});
    Log("PTSC: tscOffset %ld\n", params.tscOffset);
    if (!SetFrequency(params.hz)) {
        return false;
    }

    ChooseClock();
    Log("PTSC: hardware TSCs are %ssynchronized.\n", ptscInfo.tscsSynchronized ? "" : "not ");
    if (ptscInfo.tscsAdjusted) {
        Log("PTSC: hardware TSCs may have been adjusted by the host.\n");
    }
    Log("PTSC: current PTSC=%lu\n", PTSC_Get());
    return true;
}

uint64_t PTSC_Get() {
    if (useRefClock.load(std::memory_order_acquire)) {  // vmmon is ready for it
        return VMMon_GetPseudoTSC();
    }
    return __rdtsc() + static_cast<uint64_t>(tscOffset.load(std::memory_order_relaxed));
}

uint64_t PTSCStressOption(const char* prefix, const char* name, bool stress, uint64_t hz,
                          uint64_t defaultValue) {
    if (!ConfigDB_NotSet("%s.%s", prefix, name)) {
        return static_cast<uint64_t>(
            ConfigDB_GetInt64(static_cast<int64_t>(defaultValue), "%s.%s", prefix, name));
    }
    if (!stress) {
        return defaultValue;
    }
    constexpr uint64_t kFiveYears = 157'680'000;  // seconds
    const uint64_t beforeOverflow = ~(hz * kFiveYears);
    RandomTT800 random = Random_TT800New(static_cast<uint32_t>(__rdtsc()));
    const uint64_t any = uint64_t{Random_TT800Next(&random)} << 32 | Random_TT800Next(&random);
    const uint64_t choices[] = {
        defaultValue,
        beforeOverflow,
        INT64_MAX - hz * 60,  // a minute before the sign changes
        std::min(beforeOverflow, any),
    };
    const uint64_t chosen = choices[Random_TT800Next(&random) % std::size(choices)];
    Log("%s: stress %s: %lu\n", prefix, name, chosen);
    return chosen;
}
