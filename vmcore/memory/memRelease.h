// Giving guest pages back to the host, and the pages that the guest's balloon driver hands over.
//
// On threads of virtual CPUs; "physMemLock" is taken inside.
#pragma once

#include <cstddef>
#include <cstdint>

// A guest page by its place in a region of memory, as in lists that the monitor reads.
struct PhysMemPageRef {
    uint32_t page;
    uint8_t region;
    uint8_t result;  // 1: nothing was done, or nothing more is to be
    uint8_t reserved[2];
};
static_assert(sizeof(PhysMemPageRef) == 8 && offsetof(PhysMemPageRef, result) == 5);

// Fills `list` with up to `count` pages of the guest's main memory that may be released, and
// returns how many. A page can be there twice. `limited` ends the search after
// "sched.mem.swap.earlyExitLimit" pages instead of all.
uint32_t MemRelease_PickPages(PhysMemPageRef* list, uint32_t count, bool limited);
void MemRelease_ReleasePages(PhysMemPageRef* list, uint32_t count);
