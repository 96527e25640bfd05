// Parallel ports. The super I/O chip of older machines always has one, so the device exists; but it
// claims no I/O ports, and the guest finds nothing there.
//
// The calls are made with the default device lock held, or while no virtual CPU runs.
#pragma once

#include <cstdint>

struct Device;

// Stored in checkpoints and shown to the firmware.
enum ParallelMode : uint8_t {
    PARALLEL_STANDARD = 0,
    PARALLEL_BIDIRECTIONAL = 1,
    PARALLEL_ECP = 2,
    PARALLEL_EPP = 3,
};

// Registers the device "parallelN", which lasts until power-off.
Device* Parallel_New(unsigned number);
void Parallel_EnablePort(Device* port, uint16_t base, uint32_t irq, ParallelMode mode);
void Parallel_DisablePort(Device* port);
void Parallel_Reset(Device* port);
