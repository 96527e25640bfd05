// The interface of Microsoft's hypervisor, which Windows guests use where they find it: a page to
// call the hypervisor through, and a clock that they read from memory.
//
// The process decides which version the guest gets and provides the pages; the monitor serves the
// registers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

struct CheckpointState;

inline constexpr int32_t kHyperVNone = -1;
// From this version on there are the pages and registers; before it only the leaves of CPUID.
inline constexpr int32_t kHyperVPages = 2;

// What the configuration says: kHyperVNone, or 0 to 4.
int32_t HyperV_ComputeVersion();
// What the guest has: decided at each power-on, from its checkpoint if there is one.
int32_t HyperV_GetVersion();

// For the checkpoint of the guest's CPUID. The version of older checkpoints, which hold none, is
// that of the configuration.
void HyperV_CheckpointVersion(CheckpointState* state);
// For the checkpoint of the virtual CPUs. False when the state can't be restored.
[[nodiscard]] bool HyperV_CheckpointVCPU(CheckpointState* state, int vcpu);
