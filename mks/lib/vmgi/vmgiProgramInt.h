// What the emitter asks of the program's own file.
#pragma once

#include "mks/lib/vmgi/vmgiProgram.h"

// Completes the current phase in the stream and begins another one.
void VMGIProgramBeginPhase(VMGIProgram* program, VMGIPhase phase);
