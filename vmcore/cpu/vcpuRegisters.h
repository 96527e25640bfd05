// The registers of the virtual CPU whose thread calls: how backdoor commands and device handlers
// get their arguments and give their results.
//
// Only on the threads of virtual CPUs (QEV_GetCurrentVCPU, qev/main/qev.h). What is set reaches the
// guest when its access completes. Registers are numbered as VCPURegister and VCPUSegment
// (vcpuContext.h); numbers aren't checked.
#pragma once

#include <cstdint>

#include "qev/calls/vcpus.h"
#include "vmcore/cpu/vcpuContext.h"

// Before each of its calls the monitor shows the general registers, the instruction pointer and the
// flags. The host takes longer to collect the others, so that the monitor, which sets this when the
// process starts, is asked for them when somebody looks: by the functions below, and by whoever
// reads "__VC" itself. Does nothing on other threads.
extern void (*vcFetchSystemRegisters)();

uint64_t VC_GetReg64(int reg);
uint64_t VC_GetRegByMode(int reg);  // all 64 bits in 64-bit code, else the low 32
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
