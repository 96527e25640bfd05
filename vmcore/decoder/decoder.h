// The decoder of x86 instructions.
#pragma once

// Takes in the instructions that the monitor replaces. Main thread, before anything is decoded.
void Decoder_LoadOpcodePatchSet();
