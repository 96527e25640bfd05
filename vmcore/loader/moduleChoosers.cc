// The choices of the modules that every monitor has.
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/guestIntegrity.h"
#include "vmcore/cpu/vmce.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/monitorControl.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/time/timeTracker.h"

namespace {

bool HostHasVT() { return (CPUID_GetRegs(CPUID_GetHost(), 1).ecx >> 5 & 1) != 0; }

bool HasProbes() { return MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_VPROBES); }

// Every monitor serves timers and I/O ports, and needs their tables.
const char* ChooseVmm() {
    TimeTracker_ReserveShared();
    IOSpace_ReserveShared();
    return "vmm";
}
const char* ChooseVprobe() { return HasProbes() ? "vprobe-vprobe" : "vprobe-none"; }
const char* ChooseHV() { return HostHasVT() ? "hv-vt" : "hv-svm"; }
const char* ChooseGphys() { return HostHasVT() ? "gphys-ept" : "gphys-npt"; }
const char* ChooseCallstack() { return HasProbes() ? "callstack-callstack" : "callstack-none"; }
const char* ChooseGI() { return GI_IsEnabled() ? "gi-gi" : "gi-none"; }

}  // namespace

MONITOR_MODULE_CHOOSER(vmm, ChooseVmm);
MONITOR_MODULE_CHOOSER(vprobe, ChooseVprobe);
MONITOR_MODULE_CHOOSER(hv, ChooseHV);
MONITOR_MODULE_CHOOSER(gphys, ChooseGphys);
MONITOR_MODULE_CHOOSER(callstack, ChooseCallstack);
MONITOR_MODULE_CHOOSER(vmce, VMCE_SelectModule);
MONITOR_MODULE_CHOOSER(gi, ChooseGI);
