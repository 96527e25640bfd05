/*
 * Reads and sets the progress of virtual CPUs in their time records, as the sum of a base and a
 * running count; power-on turns the counting on.
 */
#include "vmcore/vcpuProgress.h"

#include "lib/moduleTable/moduleRows.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/vcpuTimes.h"

namespace {

bool PowerOn() {
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        vcpuTimesPtrs[vcpu]->countsProgress = 1;
    }
    return true;
}

}  // namespace

uint64_t VCPUProgress_GetCycles(int vcpu) {
    const VCPUTimes& times = *vcpuTimesPtrs[vcpu];
    // The machine's clock goes on meanwhile, on a thread of its own.
    return times.progressBase + __atomic_load_n(&times.progress, __ATOMIC_RELAXED);
}

uint64_t VCPUProgress_GetCurrentCycles() { return VCPUProgress_GetCycles(QEV_GetCurrentVCPU()); }

void VCPUProgress_SetCycles(int vcpu, uint64_t cycles) {
    // With the base at 0 the sum is exactly `cycles`. The two writes are separate, so a reader in
    // between could see a mixture.
    vcpuTimesPtrs[vcpu]->progressBase = 0;
    vcpuTimesPtrs[vcpu]->progress = cycles;
}

POWERON_ROW(77, "VCPUProgress", PowerOn, nullptr);
