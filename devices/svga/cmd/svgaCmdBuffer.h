// Commands that the guest has queued as buffers in its memory (SVGACBHeader), one context before
// the other. SVGACB_Process is in svgaFifo.h. With the user lock held.
#pragma once

#include <cstdint>

void SVGACB_Reset();     // the contexts have been emptied
void SVGACB_Restored();  // their first buffers may have been begun before the checkpoint

// A buffer has been begun, and nothing but time keeps the rest of it from running.
bool SVGACB_WillFinish();

// The DX context that the commands which run now act on; kSVGA3dNoId when their buffer names none,
// and for commands of the FIFO.
uint32_t SVGACB_GetDXContext();
