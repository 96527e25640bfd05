// Probes on the guest's code and data: the processors' debug registers find them.
#pragma once

#include <cstdint>

// The calling virtual CPU has met points of kSharedDebugStub, a bit for each, and shows its general
// registers. Runs the probes there.
void VProbeGuest_Meet(uint32_t points);
