// The clocks of a virtual CPU: the shared variable "vcpuTimes", found through vcpuTimesPtrs
// (sharedArea.h). The monitor advances them while the virtual CPU runs.
#pragma once

#include <cstddef>
#include <cstdint>

struct VCPUTimes {
    // The sum of the two is the virtual CPU's virtual clock, in cycles of the apparent frequency.
    uint64_t progressBase;
    uint64_t progress;
    uint64_t reserved16[4];
    int64_t tscOffset;
    uint64_t tscAdjustDelta;
    uint64_t apparentTime;  // when the time tracker started
    uint8_t reserved72[20];
    uint8_t reserved92;  // cleared by the time tracker
    uint8_t countsProgress;
    uint8_t reserved94[2];
    uint64_t pollDeadline;  // virtual CPU 0's: when the poll loop has something to do
};
static_assert(offsetof(VCPUTimes, tscOffset) == 48 && offsetof(VCPUTimes, apparentTime) == 64 &&
              offsetof(VCPUTimes, reserved92) == 92 && offsetof(VCPUTimes, pollDeadline) == 96 &&
              sizeof(VCPUTimes) == 104);
