// The process's memory beside the guest's own, by category, in pages of 4,096 bytes. Any thread.
#pragma once

#include <cstdint>

inline constexpr int kOvhdMemDiskLib = 101;  // large tables of the disk library

void OvhdMem_AllocPages(int category, uint32_t pages);
void OvhdMem_FreePages(int category, uint32_t pages);
