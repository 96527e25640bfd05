// The state of the x87, MMX and SSE units, which is one FXSAVE image.
//
// The host's own x87 unit loads that image to execute an instruction. It would fault, and end the
// process, on a reserved bit of MXCSR and on an exception that is flagged and unmasked, so every
// image from outside passes LoadFXImage, and every such instruction CheckMathFault.
#pragma once

#include "vmmon/soft/cpu.h"

namespace soft {

FXImage InitialFXImage();
// MXCSR has been checked.
void LoadFXImage(CPU& cpu, const FXImage& image);
// Raises #MF when an exception is pending.
void CheckMathFault(const CPU& cpu);

// MMX registers are those of the x87 unit, counted from the bottom instead of the top of its stack.
uint64_t GetMMX(const CPU& cpu, unsigned number);
// Each MMX instruction that completes makes all registers valid, with the top at 0.
void EnterMMX(CPU& cpu);
void SetMMX(CPU& cpu, unsigned number, uint64_t value);  // enters

}  // namespace soft
