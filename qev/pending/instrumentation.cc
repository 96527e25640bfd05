// Probes and the instruction decoder: nothing is measured or patched.
#include "qev/pending/pending.h"
#include "vmcore/decoder/patchDecoder.h"
#include "vmcore/vprobe.h"

PENDING void PatchSet_ApplyToDecoder() { LOG_PENDING_ONCE(); }
PENDING std::atomic<uint32_t> vprobeExecMask = 0;
PENDING void VProbe_FireStatic1(VProbeStatic, uint64_t) {}
PENDING void VProbe_FireStaticN(VProbeStatic, std::span<const uint64_t>) {}
PENDING void VProbe_FireStatic2(VProbeStatic, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic3(VProbeStatic, uint64_t, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic4(VProbeStatic, uint64_t, uint64_t, uint64_t, uint64_t) {}
