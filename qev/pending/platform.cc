// What ports and interrupts ask of the platform's devices.
#include "devices/misc/chipset.h"
#include "qev/calls/chipset.h"
#include "qev/pending/pending.h"

PENDING bool Chipset_SRPEnabled() { return false; }
PENDING void VCPUHotPlug_SetSMITargets(const VCPUSet&) {}
PENDING uint64_t Chipset_GetPCIHoleStart() { return 0xC0000; }
PENDING bool Chipset_PCIHoleRemap() { return true; }
