/*
 * Lets a test's Director drive a guest through one page of MMIO. When the guest accesses it,
 * Direct gives the result to the finished step's callback, asks for the next step and puts that
 * into the virtual CPU's registers. No step is given until DirectedGuest_Attach has mapped the
 * page.
 */
#include "monitor/testing/directedGuest.h"

#include <map>

#include "devices/chipset/chipset.h"
#include "lib/misc/page.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMem.h"

extern "C" const char directedGuest[kPageSize];

namespace {

std::map<int, DirectedStep> lastSteps;  // by virtual CPU; guarded by the VM lock

void Direct(void* data, uint64_t busAddress, uint32_t, uint32_t, void*) {
    auto* const director = static_cast<Director*>(data);
    const int vcpu = QEV_GetCurrentVCPU();
    DirectedStep& step = lastSteps[vcpu];
    if (busAddress % kPageSize == DIRECTED_STARTED % kPageSize) {
        // Drops a step from before a reset, whose callback would get a wrong result.
        step = {};
        director->Started(vcpu);
        return;
    }
    if (step.then) {
        step.then(VC_GetReg32(VCPU_RAX));
    }
    step = director->Next(vcpu);
    const bool isString =
        step.operation == DIRECTED_IN_STRING || step.operation == DIRECTED_OUT_STRING;
    VC_SetReg32(VCPU_RBP, step.operation);
    VC_SetReg32(VCPU_RAX, step.value);
    VC_SetReg32(VCPU_RBX, step.ebx);
    VC_SetReg32(VCPU_RCX, step.ecx);
    VC_SetReg32(VCPU_RDX, step.place);
    VC_SetReg32(VCPU_RSI, kDirectedStrings);
    VC_SetReg32(VCPU_RDI, isString ? kDirectedStrings : step.place);
}

}  // namespace

std::string_view DirectedGuest_GetROM() { return {directedGuest, sizeof directedGuest}; }

void DirectedGuest_Attach(Director* director) {
    const ChipsetBiosRom& rom = *Chipset_GetBiosRomRegion();
    // Both places show the ROM's last page, the second just below 4 GiB, where the processor
    // starts.
    for (const uint64_t page : {DIRECTED_CODE / kPageSize, UINT32_MAX / kPageSize}) {
        PhysMem_MapRegionRange(rom.region, page, kPhysMemAllVCPUs, rom.size / kPageSize - 1, 1,
                               kDirectedPriority);
    }
    PhysMem_MapRegion(PhysMem_CreateUserMMIORegion(1, 0, "Director", Direct, nullptr, director),
                      DIRECTED_NEXT / kPageSize, kDirectedPriority);
}
