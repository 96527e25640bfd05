// Probes: nothing is measured.
#include "qev/pending/pending.h"
#include "vmcore/vprobe.h"

PENDING std::atomic<uint32_t> vprobeExecMask = 0;
PENDING void VProbe_FireStatic1(VProbeStatic, uint64_t) {}
PENDING void VProbe_FireStaticN(VProbeStatic, std::span<const uint64_t>) {}
PENDING void VProbe_FireStatic2(VProbeStatic, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic3(VProbeStatic, uint64_t, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic4(VProbeStatic, uint64_t, uint64_t, uint64_t, uint64_t) {}
