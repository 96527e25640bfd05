// How far the virtual CPUs have got.
#pragma once

#include <cstdint>

// The cycles that a virtual CPU has had. Any thread.
uint64_t VCPUProgress_GetCycles(int vcpu);
