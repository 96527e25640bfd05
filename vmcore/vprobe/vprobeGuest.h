// Probes on the guest's code and data: the processors' debug registers find them.
#pragma once

#include <cstdint>

// The calling virtual CPU has met points of kSharedDebugStub, a bit for each, and shows its general
// registers. Runs the probes there.
void VProbeGuest_Meet(uint32_t points);

// Gives one of the points up for gdb, if the probes can do without it: some returns of functions
// aren't seen then. False if they need all that they have. Any thread.
[[nodiscard]] bool VProbeGuest_GivePoint();
