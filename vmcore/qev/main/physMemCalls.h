// What guest memory asks of main memory and of devices.
#pragma once

#include <cstdint>

// The highest page number of the guest's main memory. Any thread.
uint64_t MainMem_GetTopPage();

extern uint64_t pmemSize;  // bytes of the guest's persistent memory

// The screen's thread, which uses guest memory, runs. Any thread.
bool SVGA_IsThreadAlive();
// Lets it finish what it does there. With no lock held.
void SVGA_SyncPhysMem();

// The register with which the guest closes memory to devices: bits 4 to 11 give the size in MB,
// bits 20 to 31 the end of the range. Any thread.
uint32_t TXT_GetProtectedRange();
