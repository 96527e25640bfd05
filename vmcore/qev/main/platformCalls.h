// What ports and interrupts ask of the platform's devices, which stand above and define these
// calls.
#pragma once

struct VCPUSet;

// The chipset protects its registers: the first registration of a port counts. Main thread, while
// the machine powers on.
bool Chipset_SRPEnabled();

// Records which virtual CPUs an SMI goes to, for the firmware to read. Any thread.
void VCPUHotPlug_SetSMITargets(const VCPUSet& vcpus);
