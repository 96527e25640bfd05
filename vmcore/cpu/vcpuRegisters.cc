#include "vmcore/cpu/vcpuRegisters.h"

#include "lib/panic/panic.h"
#include "qev/main/qev.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kFlagsAlwaysSet = 2;
constexpr uint32_t kCR0ProtectedMode = 1;
constexpr uint8_t kCode64 = 8;

VCPUContext& Current() {
    const int vcpu = QEV_GetCurrentVCPU();
    VERIFY(vcpu >= 0);
    return *vcpuContextPtrs[vcpu];
}

const VCPUContext& CurrentWithSystem() {
    vcFetchSystemRegisters();
    return Current();
}

}  // namespace

void (*vcFetchSystemRegisters)() = [] {};

uint32_t VC_GetReg32(int reg) { return static_cast<uint32_t>(Current().generalRegisters[reg]); }

uint64_t VC_GetReg64(int reg) { return Current().generalRegisters[reg]; }

uint64_t VC_GetRegByMode(int reg) {
    return CurrentWithSystem().codeSize == kCode64 ? VC_GetReg64(reg) : VC_GetReg32(reg);
}

void VC_SetReg32(int reg, uint32_t value) {
    uint64_t& whole = Current().generalRegisters[reg];
    whole = (whole & ~uint64_t{UINT32_MAX}) | value;
}

void VC_SetReg64(int reg, uint64_t value) { Current().generalRegisters[reg] = value; }

uint32_t VC_GetSegSelector(int segment) { return CurrentWithSystem().selectors[segment]; }

uint64_t VC_GetRIP() { return Current().instructionPointer; }

uint32_t VC_GetEFLAGS() {
    const VCPUContext& context = Current();
    return (context.systemFlags & kVCPUSystemFlags) |
           (context.arithmeticFlags & kVCPUArithmeticFlags) | kFlagsAlwaysSet;
}

const VCPUDescriptorTable* VC_GetGDTR() { return &CurrentWithSystem().gdtr; }
const VCPUDescriptorTable* VC_GetIDTR() { return &CurrentWithSystem().idtr; }

bool VC_IsCPL0() { return CurrentWithSystem().privilegeLevel == 0; }

bool VC_IOPLAllowsIO() { return (VC_GetEFLAGS() >> 12 & 3) >= CurrentWithSystem().privilegeLevel; }

bool VC_IsRealMode() { return (CurrentWithSystem().cr0 & kCR0ProtectedMode) == 0; }

bool VC_InNestedGuest() { return (Current().nestedGuest & 1) != 0; }
