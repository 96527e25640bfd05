// Between the sources of main memory.
#pragma once

#include <cstdint>

#include "devices/mainmem/mainMem.h"
#include "lib/misc/page.h"

inline constexpr int kMainMemMBShift = 20;

inline uint64_t MainMemNumPages() { return MainMem_GetSizeMB() * kMainMemPagesPerMB; }
inline uint64_t MainMemNumBytes() { return MainMemNumPages() * kPageSize; }
// Of the checkpoint that is being restored; never more than the machine has.
uint64_t MainMemNumCheckpointPages();
