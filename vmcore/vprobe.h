// Instrumentation scripts that users load into the running machine: the points at which the process
// fires their probes. Any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

// 0: no probe can fire. Look here first; firing costs more.
extern std::atomic<uint32_t> vprobeExecMask;

// By number among the probes with a name.
enum VProbeStatic : int {
    VPROBE_DISK_IO_START = 52,
    VPROBE_DISK_IO_FINISH = 53,
    VPROBE_MAC_TRANSMIT = 54,  // the adapter's configured address
    VPROBE_MAC_RECEIVE = 55,
    VPROBE_USER_CALL = 90,
    VPROBE_USER_CALL_LOCKED = 91,
    VPROBE_USER_CALL_DONE = 92,  // the number of the call
    VPROBE_OVHDMEM_ALLOC_PAGES = 94,
    VPROBE_OVHDMEM_FREE_PAGES = 95,
    VPROBE_GI_MESSAGE_QUEUED = 96,
    VPROBE_GI_MESSAGE_SENT = 97,
    VPROBE_GI_MESSAGE_DROPPED = 98,
};

void VProbe_FireStatic1(VProbeStatic probe, uint64_t first);
void VProbe_FireStatic2(VProbeStatic probe, uint64_t first, uint64_t second);
void VProbe_FireStatic3(VProbeStatic probe, uint64_t first, uint64_t second, uint64_t third);
void VProbe_FireStatic4(VProbeStatic probe, uint64_t first, uint64_t second, uint64_t third,
                        uint64_t fourth);
void VProbe_FireStaticN(VProbeStatic probe, std::span<const uint64_t> values);
