// The registers of the virtual CPU whose thread calls: how backdoor commands and device handlers
// get their arguments and give their results.
//
// Only on the threads of virtual CPUs (QEV_GetCurrentVCPU, qev/main/qev.h). What is set reaches the
// guest when its access completes. Registers are numbered as VCPURegister and VCPUSegment
// (vcpuContext.h); numbers aren't checked.
#pragma once

#include <cstdint>

#include "vmcore/qev/main/vcpuContext.h"

uint32_t VC_GetReg32(int reg);
uint64_t VC_GetReg64(int reg);
uint64_t VC_GetRegByMode(int reg);          // all 64 bits in 64-bit code, else the low 32
void VC_SetReg32(int reg, uint32_t value);  // the upper half stays as it is
void VC_SetReg64(int reg, uint64_t value);

uint32_t VC_GetSegSelector(int segment);
uint64_t VC_GetRIP();
uint32_t VC_GetEFLAGS();
const VCPUDescriptorTable* VC_GetGDTR();
const VCPUDescriptorTable* VC_GetIDTR();

bool VC_IsCPL0();
bool VC_IOPLAllowsIO();
bool VC_IsRealMode();
bool VC_InNestedGuest();  // runs a guest of its own
