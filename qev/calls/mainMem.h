// Calls into the guest's main memory, for the layers below, which can't include the owner's own
// headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

uint32_t MainMem_GetSizeMB();  // of the guest's memory. Any thread.

// The highest page number of the guest's main memory. Any thread.
uint64_t MainMem_GetTopPage();

extern uint64_t pmemSize;  // bytes of the guest's persistent memory
