// Whether a processor can be in a given state. The engines refuse others only when the machine
// starts, and by then the checkpoint that held the state has been used up.
#pragma once

struct VCPUContext;
struct VCPULapic;

// The name of a register whose value is impossible; null when there is none.
const char* VCPUCheck_FindImpossible(const VCPUContext& context, const VCPULapic& lapic);
