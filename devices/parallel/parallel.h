// Parallel ports, each with a printer or nothing at its other end.
//
// "parallelN.fileType" tells what "parallelN.fileName" names:
//     "file"    a file to which the guest's output is appended
//     "device"  (the default) a parallel port of the host, such as /dev/parport0, with whose
//               registers the guest then works, without interrupts; or what else takes bytes, such
//               as /dev/lp0. Without a name the first port is taken.
//
// The calls are made with the default device lock held, or while no virtual CPU runs.
#pragma once

#include <cstdint>

struct ParallelPort;

// Stored in checkpoints and shown to the firmware.
enum ParallelMode : uint8_t {
    PARALLEL_STANDARD = 0,
    PARALLEL_BIDIRECTIONAL = 1,
    PARALLEL_ECP = 2,  // works as a bidirectional one
    PARALLEL_EPP = 3,
};

// Registers the device "parallelN", which lasts until power-off.
ParallelPort* Parallel_New(unsigned number);
void Parallel_EnablePort(ParallelPort* port, uint16_t base, uint32_t irq, ParallelMode mode);
void Parallel_DisablePort(ParallelPort* port);
void Parallel_Reset(ParallelPort* port);
