// Probes: nothing is measured.
#include "lib/vprobe/fire.h"
#include "qev/pending/pending.h"

PENDING std::atomic<uint32_t> vprobeExecMask = 0;
PENDING void VProbeFire(VProbeStatic, size_t, const uint64_t*) {}
