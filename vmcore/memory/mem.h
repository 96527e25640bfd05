// Memory of the process that the monitor reaches, too: shared areas, frames, rings, video memory.
//
// A region is a window of one nameless file, which grows with every region, or a run of pages that
// vmmon gives out. Regions exist between the power-on and the power-off of "Mem". They are
// made on the main thread; any thread may free one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "qev/calls/processMemory.h"

enum MemFlags : uint32_t {
    MEM_LOCK = 0x1,     // lock every page
    MEM_SHARED = 0x2,   // shared with the file; always so but for Mem_MapFromFile
    MEM_KEEP = 0x4,     // "Mem" leaves the region mapped when it powers off
    MEM_NO_DUMP = 0x8,  // not in core dumps
    // Contiguous for the machine. MEM_CONTIGUOUS has no effect on a single page.
    MEM_CONTIGUOUS = 0x10,
    MEM_CONTIGUOUS_LOW = 0x20,  // below machine page 0xfffff
};

// Maps zeroed memory; `address` is a hint, or null. `category` is charged with the locked pages
// (vmcore/memory/ovhdMem.h) until the region is unmapped. Null on failure, with a message
// pending.
void* Mem_Map(int category, size_t size, void* address, uint32_t flags);
// The same from a file of the caller's, which may be closed afterwards.
void* Mem_MapFromFile(int category, size_t size, void* address, uint32_t flags, int fd,
                      int64_t offset);
// Ignores an address at which no region starts, with a line in the log.
void Mem_Unmap(void* address);

// One locked page and its machine page number. Null on failure.
void* MemAllocLockedPage(int category, uint64_t* mpn, uint32_t flags);

// The file behind the regions: -1 when "Mem" isn't powered on.
int MemGetBackingFd();
