// The guest's machine-check architecture, and what happens when the guest touches a port that no
// device implements.
//
// From the power-on of "VMCEUser" on. Without the feature (the setting "mce.enable", by default on
// for newer virtual hardware) nothing is reported.
#pragma once

#include <cstddef>
#include <cstdint>

struct CheckpointState;

// A machine check, or a corrected error, that the monitor injects into the guest.
struct VMCEEvent {
    uint64_t status;   // of the bank
    uint64_t address;  // with bit 58 of the status
    uint64_t misc;     // with bit 59 of the status
    uint8_t bank;
    uint8_t mcgStatus;   // 0 for a corrected error
    uint8_t controlBit;  // of the bank's control register, which enables the report
    uint8_t reserved[5];
};
static_assert(offsetof(VMCEEvent, bank) == 24 && sizeof(VMCEEvent) == 32);

// For the calling virtual CPU, or virtual CPU 0. Dropped while four are waiting. Any thread.
void VMCE_QueueEvent(const VMCEEvent& event);

// For a device that doesn't serve an access to one of its ports: `count` elements of `size` bytes.
// Reads give all ones; "iospace.unimplemented" says what else happens. `source` and `line` tell
// where in the program. On the thread that serves the access.
void VMCE_UnimplementedPort(const char* source, int line, uint16_t port, uint32_t size,
                            uint32_t count, uint32_t direction, void* data);

// The module that the monitor's image needs for this machine.
const char* VMCE_SelectModule();

// Part of the virtual CPU's checkpoint. False with a message for the user when the state can't be
// restored. Main thread.
[[nodiscard]] bool VMCE_CheckpointVCPU(CheckpointState* state, int vcpu);
