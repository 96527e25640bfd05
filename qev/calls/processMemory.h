// Calls to the memory that the process allocates for the machine (vmcore/memory/mem.h, ovhdMem.h),
// for the layers below, which can't include the owners' own headers.
#pragma once

#include <cstdint>
#include <span>

// Copies a part of a region, without taking memory of the host for pages that nobody has used yet.
// False where there is no region but of contiguous pages or of a file of the caller's. Main thread.
bool Mem_Read(const void* address, std::span<uint8_t> copy);
// Gives a part of a region new contents, but leaves pages alone that have them already. Main
// thread.
void Mem_Update(void* address, std::span<const uint8_t> contents);
// Charges large tables of the disk library: `bytes` allocated, or below 0 freed. Any thread.
void OvhdMem_ChargeDiskLib(int64_t bytes);
