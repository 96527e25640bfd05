// For tests of what waits: sleeping takes a fraction of its time, or none, and the monotonic clock
// moves on by the rest. Included by a single source of a test program.
#pragma once

#include <time.h>

#include <atomic>
#include <cstdint>

#include "lib/misc/host/hostinfo.h"

inline std::atomic<uint64_t> skippedNs;
inline int sleepDivisor = 0;  // 0 skips all of it

extern "C" int nanosleep(const timespec* time, timespec*) {
    const long ns = time->tv_sec * 1'000'000'000 + time->tv_nsec;
    const long sleptNs = sleepDivisor == 0 ? 0 : ns / sleepDivisor;
    skippedNs += static_cast<uint64_t>(ns - sleptNs);
    const timespec slept = {sleptNs / 1'000'000'000, sleptNs % 1'000'000'000};
    return sleptNs == 0 ? 0 : clock_nanosleep(CLOCK_MONOTONIC, 0, &slept, nullptr);
}

uint64_t Hostinfo_MonotonicTimeNS() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec * 1'000'000'000 + now.tv_nsec) + skippedNs;
}
