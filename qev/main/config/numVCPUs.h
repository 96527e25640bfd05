// The number of the machine's virtual CPUs, fixed early at power-on. The VM record holds it
// (qev/main/vm.h).
#pragma once

#include "vmmon/requests.h"

// Every virtual CPU of the machine. Changes only while the machine powers on.
extern VCPUSet vcpuSetFull;

enum class NumVCPUsCheckResult : int {
    Fine = 0,
    None = 1,
    TooMany = 2,
    HostUnknown = 3,  // the host's processors can't be counted
    TooFewHostCPUs = 4,
};
// Whether the host can run a machine with that many. `hostCPUs` (may be null) gets the number of
// its processors where that was asked for.
NumVCPUsCheckResult NumVCPUsCheck(int count, int* hostCPUs);
