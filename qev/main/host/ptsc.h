// The pseudo time-stamp counter, on which the guest's clock and the process's notion of the guest's
// time rest: a counter of known frequency that never runs backwards, on whatever processor it is
// read. It is the host's TSC where that can be trusted, else a count made from the host's clock.
#pragma once

#include <cstdint>

#include "lib/misc/rateConv.h"

// The monitor gets a copy: the layout is fixed.
struct PTSCInfo {
    uint8_t tscsSynchronized;  // the TSCs of all processors agree
    uint8_t tscsAdjusted;      // the host may have changed them
    uint64_t hz;
    uint32_t khz;  // rounded
    uint32_t mhz;
    RateConv_Ratio usToTicks;
    RateConv_Ratio ticksToUs;
    RateConv_Ratio msToTicks;
    RateConv_Ratio ticksToNs;
};
static_assert(sizeof(PTSCInfo) == 56);

// Fixed once the process has started.
extern PTSCInfo ptscInfo;

// Starts the counter. False, logged, when the host's clocks don't allow it. Main thread, once.
[[nodiscard]] bool PTSC_Init(uint64_t tscHz);

// Any thread.
uint64_t PTSC_Get();

// Where a counter starts: what the setting "PREFIX.NAME" says, else `defaultValue`, or with
// `stress` a value close to an overflow that would otherwise take years to come.
uint64_t PTSCStressOption(const char* prefix, const char* name, bool stress, uint64_t hz,
                          uint64_t defaultValue);
