// What ports and interrupts ask of the platform's devices.
#include "qev/pending/pending.h"
#include "vmcore/qev/main/platformCalls.h"

PENDING bool Chipset_SRPEnabled() { return false; }
PENDING void VCPUHotPlug_SetSMITargets(const VCPUSet&) {}
