// The virtual CPU whose thread calls, and requests to the monitor that runs it.
#pragma once

#include <cstdint>

// General registers by their encoding: 0 EAX, 1 ECX, 2 EDX, 3 EBX, 6 ESI, 7 EDI. What is set
// reaches the guest when its access completes.
uint32_t VC_GetReg32(int reg);
void VC_SetReg32(int reg, uint32_t value);

// Resets the whole machine's virtual CPUs, or only the calling one, before they run again.
void MonitorAction_RequestReset(bool wholeVM);
