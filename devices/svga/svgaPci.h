// The adapter's PCI function: device 15 of the root bus, where its BIOS looks for it. BAR 0 has the
// ports, BAR 1 the frame buffer, BAR 2 the FIFO. With `svgaUser.lock` held.
#pragma once

#include <cstdint>

#include "qev/checkpoint/checkpoint.h"

void SVGAPci_Create();
// The sizes of both memories are known, and their regions exist: the guest may see them.
void SVGAPci_LatePowerOn();
// The size of BAR 1, which may be larger than the frame buffer. It stays as long as the machine
// runs: no lock is needed.
uint32_t SVGAPci_GetFrameBufferWindow();
void SVGAPci_Free();
void SVGAPci_Reset();

[[nodiscard]] bool SVGAPci_Checkpoint(CheckpointState* state);
// Puts into force what a checkpoint has left, without any lock that ranks behind the port table's.
void SVGAPci_Restored();
