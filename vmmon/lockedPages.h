// The pages that the process has locked for its machine.
//
// A machine page number is the page's address / 4,096. The host's kernel keeps pages where the
// guest can reach them by itself: locking makes sure that a page is there, and records it. All
// calls may be made on any thread, under "vmmonPages".
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/page.h"

// False for a page that isn't mapped or that the host can't provide.
[[nodiscard]] bool LockedPages_Lock(uint64_t address);
void LockedPages_Unlock(uint64_t mpn);
bool LockedPages_Contains(uint64_t mpn);
// The lowest locked page above `mpn`; kVMMonNoMPN starts before the first and ends the walk.
uint64_t LockedPages_Next(uint64_t mpn);
uint32_t LockedPages_Count();

// Maps zeroed pages for the machine and locks them. False with errno.
[[nodiscard]] bool LockedPages_Allocate(uint32_t count, uint64_t* mpns);
// Frees all that were allocated so.
void LockedPages_FreeAllocated();
