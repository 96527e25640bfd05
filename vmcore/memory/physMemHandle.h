// Reading and writing guest memory, as every device does.
//
//     PhysMem_Read(address, &descriptor, sizeof descriptor, 0, requester);
//
//     PhysMemHandle handle;
//     if (!PhysMem_GetChecked(address, guestLength, PHYSMEM_WRITE, requester, &handle)) {
//         ... the guest gave a range beyond its memory, or an empty one
//     }
//     ... PhysMemHandle_CopyIn and its like, or handle.data where handle.numPages is 1
//     PhysMem_Release(&handle);
//
// No guest address makes an access fail. Memory that isn't there, registers of devices, protected
// pages and pages that the IOMMU refuses read as all ones, and writes to them are dropped.
//
// Lengths that the guest chose go through PhysMem_GetChecked or PhysMem_GetPooledChecked: all other
// calls allocate by them, or take as long. A range that isn't in one piece costs the host 64 bytes
// a page until its release, so a device also limits what one request maps altogether. The guest's
// processors run meanwhile and may change what was just checked: copy a descriptor, then check and
// use the copy.
//
// Threads: any that is registered (PhysMem_RegisterThread). Callers may hold locks of ranks below
// 1999, and need none: the memory map may change at any time. A handle goes on showing what it
// showed when it was filled, and its addresses are good until its release, at the latest when the
// device powers off. Work that no change may interrupt is done under a lock that the device has
// registered (PhysMem_RegisterDeviceLock): the monitor holds all of these when it changes the map
// of a running machine.
//
// A handle is released exactly once, on any thread, and may then be filled again; it may be copied.
// The monitor hears of what was written when the handle is released, or earlier by
// PhysMemHandle_NotifyWrites.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "vmcore/memory/physMem.h"

struct MXUserRecLock;

enum PhysMemAccess : uint32_t {
    PHYSMEM_READ = 0x1,
    PHYSMEM_WRITE = 0x2,
    PHYSMEM_READ_WRITE = 0x3,
    PHYSMEM_UNDER_LOCK = 0x40,   // first wait for a change of the map that is being made
    PHYSMEM_TRANSLATED = 0x800,  // set in a record: the IOMMU has translated the access
    PHYSMEM_ANY_RANGE = 0x2000,  // PhysMem_GetChecked: also beyond the end of guest memory
};

// Who accesses. Devices give the id of their PCI function, which is one from 3 on.
enum PhysMemRequester : uint32_t {
    PHYSMEM_REQUESTER_CPU = 0,      // neither translated nor refused
    PHYSMEM_REQUESTER_CHIPSET = 1,  // refused where devices are, but not translated
    PHYSMEM_REQUESTER_DIRECT = 2,   // like 0
};

// ---- Handles -----------------------------------------------------------------------------------

// Pages of a region that follow one another.
struct PhysMemExtent {
    uint64_t firstPage;  // in the region
    uint64_t numPages;
    uint64_t guestPage;       // GPPN as the device gave it
    uint64_t translatedPage;  // GPPN behind the IOMMU
};

// One mapping of pages into the process, as the functions of a region see it.
struct PhysMemMapRecord {
    uint8_t* address;  // of its first byte, or an error
    uint32_t access;   // PhysMemAccess
    uint32_t region;
    size_t numExtents;
    union {
        PhysMemExtent extent;    // when there is one
        PhysMemExtent* extents;  // else: an array of the handle's
    };

    std::span<const PhysMemExtent> Extents() const {
        return {numExtents == 1 ? &extent : extents, numExtents};
    }
};

struct PhysMemHandle {
    uint64_t length;
    uint32_t offset;    // of the first byte in its page
    uint32_t numPages;  // 1: `data` reaches the whole range
    uint8_t* data;      // null when there are more pages
    // Null when `data` reaches everything. Else for each guest page the address of its first byte
    // within the range, or an error (PhysMem_IsError).
    uint8_t** pages;
    union {
        PhysMemMapRecord record;    // when numPages is 1
        PhysMemMapRecord* records;  // else one for each page
    };
    uint64_t dmaContext;  // the IOMMU's

    // `data` reaches guest memory; false for a dummy and for more pages.
    bool IsMemory() const { return numPages == 1 && !PhysMem_IsError(record.address); }
};

void PhysMem_Get(uint64_t address, uint64_t length, uint32_t access, uint32_t requester,
                 PhysMemHandle* handle);
// False, with a zeroed handle that needs no release, for an empty range, for one that doesn't end
// within guest-physical memory and for one that is longer than all memory of the machine.
[[nodiscard]] bool PhysMem_GetChecked(uint64_t address, uint64_t length, uint32_t access,
                                      uint32_t requester, PhysMemHandle* handle);
void PhysMem_Release(PhysMemHandle* handle);

// Handles that a device keeps many of. `*chain` begins as null.
struct PhysMemPooledHandle {
    PhysMemHandle handle;
    PhysMemPooledHandle* next;  // the one taken before
    int32_t poolIndex;          // -1: from the heap
};
PhysMemHandle* PhysMem_GetPooled(uint64_t address, uint64_t length, uint32_t access,
                                 uint32_t requester, PhysMemPooledHandle** chain);
// Null where PhysMem_GetChecked returns false.
[[nodiscard]] PhysMemHandle* PhysMem_GetPooledChecked(uint64_t address, uint64_t length,
                                                      uint32_t access, uint32_t requester,
                                                      PhysMemPooledHandle** chain);
void PhysMem_ReleaseList(PhysMemPooledHandle** chain);  // empty afterwards

// Maps part of a region of memory, wherever the guest sees it. Returns the address or an error,
// after which the handle needs no release. A range beyond the region ends the process.
uint8_t* PhysMem_GetRegion(uint32_t region, uint64_t offset, uint64_t length, uint32_t access,
                           PhysMemHandle* handle);
// The same for a guest-physical range that lies in main memory as one piece; false, with nothing to
// release, for any other.
[[nodiscard]] bool PhysMem_GetMainMem(uint64_t address, uint64_t length, uint32_t access,
                                      PhysMemHandle* handle);

// Maps pages of main memory one behind the other. False when one isn't main memory or the IOMMU
// refuses it, with `*fault` (may be null) set; or when the host has no room, with `*fault` clear.
[[nodiscard]] bool PhysMem_MapGuestPages(const uint64_t* gppns, size_t count, uint32_t access,
                                         uint32_t requester, bool* fault, PhysMemHandle* handle);
// For a mapping of PhysMem_MapGuestPages that was kept after PhysMemHandle_EndDMA: begins the next
// access. False when the IOMMU would map other pages now; the mapping is to be unmapped then.
[[nodiscard]] bool PhysMem_RevalidateGuestPages(PhysMemHandle* handle, uint32_t requester);

// The two halves of PhysMem_Release, in this order.
void PhysMemHandle_EndDMA(PhysMemHandle* handle);
void PhysMemHandle_Unmap(PhysMemHandle* handle);
// For handles whose `data` reaches everything: the second half without telling the monitor what was
// written; and telling it, while the handle stays as it is.
void PhysMemHandle_UnmapNoNotify(PhysMemHandle* handle);
void PhysMemHandle_NotifyWrites(PhysMemHandle* handle);

// ---- Contents ----------------------------------------------------------------------------------

// `access` adds PHYSMEM_UNDER_LOCK where needed; 0 does. No bytes: nothing happens.
void PhysMem_Read(uint64_t address, void* destination, uint64_t length, uint32_t access,
                  uint32_t requester);
void PhysMem_Write(uint64_t address, const void* source, uint64_t length, uint32_t access,
                   uint32_t requester);
void PhysMem_Zero(uint64_t address, uint64_t length, uint32_t requester);

// Copy from or to any handle. A range that exceeds the handle ends the process.
void PhysMemHandle_CopyOut(const PhysMemHandle* handle, uint64_t offset, uint64_t length,
                           void* destination);
void PhysMemHandle_CopyIn(const PhysMemHandle* handle, uint64_t offset, uint64_t length,
                          const void* source);

// Writes one element for each piece of the range, at most handle->numPages, and returns how many.
// Pages without memory are replaced by dummies.
size_t PhysMemHandle_GetSGList(const PhysMemHandle* handle, iovec* elements);
// The address of a byte, or the error of its page.
uint8_t* PhysMemHandle_AddressAt(const PhysMemHandle* handle, uint64_t offset);

// Reads a range, or a plain buffer, from front to back. The range has less than 4 GB.
struct PhysMemCursor {
    uint32_t remaining;           // bytes
    uint32_t after;               // of those, behind the current piece
    const uint8_t* end;           // of the current piece
    const PhysMemHandle* handle;  // null over a buffer
};
void PhysMemCursor_Init(PhysMemCursor* cursor, const void* buffer, uint32_t length);
void PhysMemCursor_InitHandle(PhysMemCursor* cursor, const PhysMemHandle* handle);
// Moves on by `length` bytes and copies them, unless `destination` is null. Going beyond the end
// ends the process: compare `remaining` first.
void PhysMemCursor_Read(PhysMemCursor* cursor, uint32_t length, void* destination);

inline void PhysMemCursor_Skip(PhysMemCursor* cursor, uint32_t length) {
    PhysMemCursor_Read(cursor, length, nullptr);
}
template <typename Value>
inline Value PhysMemCursor_ReadValue(PhysMemCursor* cursor) {
    Value value;
    if (cursor->remaining - cursor->after > sizeof value) {
        memcpy(&value, cursor->end - (cursor->remaining - cursor->after), sizeof value);
        cursor->remaining -= static_cast<uint32_t>(sizeof value);
    } else {
        PhysMemCursor_Read(cursor, sizeof value, &value);
    }
    return value;
}
inline uint16_t PhysMemCursor_Read16(PhysMemCursor* cursor) {
    return PhysMemCursor_ReadValue<uint16_t>(cursor);
}
inline uint32_t PhysMemCursor_Read32(PhysMemCursor* cursor) {
    return PhysMemCursor_ReadValue<uint32_t>(cursor);
}
inline uint64_t PhysMemCursor_Read64(PhysMemCursor* cursor) {
    return PhysMemCursor_ReadValue<uint64_t>(cursor);
}

// ---- Threads and locks -------------------------------------------------------------------------

// Every thread that uses guest memory registers when it starts and unregisters when it has done so
// for the last time, before the machine's devices are gone. The main thread and those of virtual
// CPUs are registered.
void PhysMem_RegisterThread();
void PhysMem_UnregisterThread();

// The monitor takes all of these, by rising rank, before it changes memory that devices may be
// using. Registrations end when the machine powers off, and the lock must live until then, also
// when its device is removed earlier; with `destroy` it is destroyed there. Any thread.
void PhysMem_RegisterDeviceLock(MXUserRecLock* lock, bool destroy);
// For locks of another kind; the functions get `lock`, which may be null.
void PhysMemRegisterLockOps(void (*acquire)(void* lock), void (*release)(void* lock), void* lock,
                            uint32_t rank);
