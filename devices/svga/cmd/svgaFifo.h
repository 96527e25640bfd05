// How commands reach the adapter: through the FIFO, a ring in the memory behind BAR 2 whose first
// words are registers (SVGAFifoRegister), and as buffers in guest memory, which the guest queues in
// contexts. The commands themselves are in svgaCommand.h.
//
// On the adapter's thread with the user lock held, unless said otherwise.
#pragma once

#include <cstdint>

#include "devices/svga/svgaShared.h"

struct CheckpointState;

// ---- Power, on the main thread -----------------------------------------------------------------

void SVGAFifo_Init();      // the capabilities are known
void SVGAFifo_AllocMem();  // MEM_SIZE bytes; Init does it unless the machine is being restored
void SVGAFifo_Free();

// ---- The FIFO ----------------------------------------------------------------------------------

// The guest has written CONFIG_DONE: 0 switches the FIFO off, and both contexts with it.
void SVGAFifo_ConfigDone(uint8_t value);

// Chooses the handler of each command anew, by what the adapter offers and the renderer can do.
void SVGAFifo_BuildDispatch();

// Runs commands as long as there are any, but not more than a few hundred, and only while nothing
// has been posted to the thread. Returns their number.
uint32_t SVGAFifo_Process();

// The guest has queued nothing that could be run. A FIFO whose registers make no sense counts as
// idle.
bool SVGAFifo_IsIdle();
// In words. `memWords` is the size of the memory.
bool SVGAFifo_RegistersValid(uint32_t next, uint32_t stop, uint32_t min, uint32_t max,
                             uint32_t memWords);

// A stun may begin: no command buffer is half done, or the machine may be saved so.
bool SVGAFifo_CanPause();
// The FIFO's registers, and the commands that wait in it. False for what can't be restored.
[[nodiscard]] bool SVGAFifo_Checkpoint(CheckpointState* state);

// ---- Command buffers ---------------------------------------------------------------------------

void SVGACB_Process();  // runs one buffer, or the part of it that runs before something is posted
