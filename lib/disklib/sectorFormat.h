// Which sector sizes a disk can have.
#pragma once

#include <cstdint>

// The capacity in bytes. The logical sector is a power of two from 512 on and divides the capacity;
// the physical one holds 1 to 32,768 of them, a power of two.
bool SectorFormat_IsValid(uint64_t capacity, uint32_t logicalSectorSize,
                          uint32_t physicalSectorSize);
