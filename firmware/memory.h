// The machine's RAM: what there is, what the BIOS keeps of it, and the map that systems get.
#pragma once

#include "firmware/base.h"

// An entry of the process's table of memory that is there or may be plugged in.
struct MemoryRange {
    uint64_t start;
    uint64_t end;
    uint8_t node;
    bool present;
    bool isDevice;  // systems learn of it through ACPI too, since it may come or go
};
// False behind the table's end; there may be no table.
bool Memory_GetRange(uint32_t index, MemoryRange* range);

void Memory_Init();

// Zeroed memory that stays the BIOS's, from the top of the RAM below the devices. Only during
// start-up. `alignment` is a power of two.
uint8_t* Memory_Allocate(uint32_t bytes, uint32_t alignment);
// The end of what is left to systems of the RAM that starts at 1 MiB.
uint32_t Memory_GetLowTop();

// Memory that start-up may use for anything, one user at a time.
inline constexpr uint32_t kScratchAddress = 0x10000;
inline constexpr uint32_t kScratchBytes = 0x80000;

struct [[gnu::packed]] E820Entry {
    uint64_t start;
    uint64_t bytes;
    uint32_t type;
};
// The map by rising address, with a count of its entries.
size_t Memory_GetMap(const E820Entry** entries);
