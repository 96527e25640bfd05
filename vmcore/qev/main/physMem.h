// The guest's physical memory.
#pragma once

#include <cstdint>

struct MXUserRecLock;

// "physMemLock", rank 1999: guards the mappings and page entries of guest memory and the memory
// scheduler's targets. Null while there is no monitor.
extern MXUserRecLock* physMemLock;

// One for each page of a memory region; shared with the monitor.
struct PhysMemPageEntry {
    uint8_t mpn[5];  // little-endian; 0x3fffffffff: no machine page
    uint8_t flags;   // PhysMemPageFlags
    uint16_t count;  // the monitor's
};
static_assert(sizeof(PhysMemPageEntry) == 8);

enum PhysMemPageFlags : uint8_t {
    PHYSMEM_PAGE_RELEASED = 0x04,   // counted as released by the memory scheduler
    PHYSMEM_PAGE_BALLOONED = 0x40,  // the guest's balloon holds it
};

// The entry of a page of a region; nothing is checked.
PhysMemPageEntry* PhysMem_GetPageEntry(uint32_t region, uint32_t page);
// Gives the machine page of a guest page back to the host; -1 on success. The region's number
// stands in the upper half of `bpn`, the page's in the lower.
int32_t PhysMem_UnlockPage(uint64_t bpn);
