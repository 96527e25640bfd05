// What ports and interrupts ask of the platform's devices.
#include "qev/calls/chipset.h"
#include "qev/pending/pending.h"

PENDING bool Chipset_SRPEnabled() { return false; }
PENDING void VCPUHotPlug_SetSMITargets(const VCPUSet&) {}
