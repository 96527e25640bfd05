// The guest's physical memory: its regions, and the addresses at which the guest sees them.
//
// A region is a piece of memory with a number of its own: main memory, a ROM, a frame buffer, the
// registers of a device. Regions are made while the machine powers on and live until it powers off.
// Mappings place their pages at guest-physical addresses; they come and go at any time. Where
// mappings overlap, the one with the higher priority is seen, and among equal ones that of the
// region with the higher number. Addresses without a mapping read as all ones.
//
// Pages have 4,096 bytes. A GPPN is the number of a page among guest-physical addresses. A BPN
// names a page by its region: the region's number in the upper half, the page within it in the
// lower one.
//
// Devices read and write guest memory through vmcore/memory/physMemHandle.h. The records
// that the monitor shares are defined in vmcore/memory/physMemShared.h.
//
// Everything here exists from the power-on of "PhysMem" to the machine's power-off. What changes
// mappings, tables or page entries takes "physMemLock" itself, and callers may hold it already.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "lib/misc/page.h"
#include "qev/calls/guestAccess.h"

struct MXUserRecLock;
struct PhysMemMapRecord;

// "physMemLock", rank 1999, recursive and shared with the monitor: guards mappings, tables and page
// entries of guest memory and the memory scheduler's targets. Null while there is no monitor.
extern MXUserRecLock* physMemLock;

constexpr uint64_t PhysMem_BPN(uint32_t region, uint64_t page) {
    return uint64_t{region} << 32 | page;
}

// ---- Regions -----------------------------------------------------------------------------------

inline constexpr uint32_t kPhysMemRegions = 206;
inline constexpr uint32_t kPhysMemNoRegion = 255;  // a region couldn't be made
inline constexpr uint32_t kPhysMemBusError = 0;    // the page of ones behind all unmapped addresses
inline constexpr uint32_t kPhysMemMainMemory = 1;
inline constexpr uint32_t kPhysMemEPC = 66;

enum PhysMemRegionFlags : uint32_t {
    PHYSMEM_REGION_NO_VM_LOCK = 0x1,  // its user callbacks run without the VM lock
    PHYSMEM_REGION_RAM = 0x10,
    PHYSMEM_REGION_MMIO = 0x20,
    PHYSMEM_REGION_MONITOR_40 = 0x40,  // the guest reads what lies behind registers by itself
    PHYSMEM_REGION_ALLOCATE = 0x80,
    PHYSMEM_REGION_IN_USE = 0x100,
    PHYSMEM_REGION_PER_VCPU = 0x200,  // a page for each virtual CPU, which alone sees its mapping
    PHYSMEM_REGION_CUSTOM = 0x400,
    PHYSMEM_REGION_BUS_ERROR = 0x800,
    PHYSMEM_REGION_UNCHARGED = 0x1000,  // its locked pages aren't charged to a category
    PHYSMEM_REGION_MAIN_MEMORY = 0x2000,
    PHYSMEM_REGION_LOW_INDEX = 0x4000,  // takes one of the 64 low numbers
    PHYSMEM_REGION_EPC = 0x8000,
    PHYSMEM_REGION_SPECIAL = 0xE000,
    PHYSMEM_REGION_MONITOR_10000 = 0x10000,  // the monitor's, as are the others
    PHYSMEM_REGION_MONITOR_20000 = 0x20000,
    PHYSMEM_REGION_MONITOR_40000 = 0x40000,
};

// What functions that return an address of the process return on failure: see PhysMem_IsError.
enum PhysMemError : intptr_t {
    PHYSMEM_ERROR_HOLE = -3,   // no memory there, or a write to a protected page
    PHYSMEM_ERROR_MAP = -5,    // the region couldn't bring the pages together
    PHYSMEM_ERROR_MMIO = -6,   // registers, not memory
    PHYSMEM_ERROR_FAULT = -7,  // refused by the IOMMU, or replaced by a dummy page
    PHYSMEM_ERROR_SPLIT = -8,  // not in one piece
};
inline uint8_t* PhysMem_ErrorAddress(PhysMemError error) {
    return reinterpret_cast<uint8_t*>(static_cast<intptr_t>(error));
}
inline bool PhysMem_IsError(const void* address) {
    return reinterpret_cast<uintptr_t>(address) > static_cast<uintptr_t>(-9);
}

// What a region does with its pages; `data` is the region's. On any thread that uses guest memory.
struct PhysMemRegionFns {
    // The address at which the pages of the record's extents follow one another, or an error. With
    // one extent this is the hot path of every device access. Never null for RAM.
    uint8_t* (*map)(const PhysMemMapRecord& record, void* data);
    // Ends what `map` did, whose answer is the record's address. Null: nothing to do.
    void (*unmap)(const PhysMemMapRecord& record, void* data);
    // Locks a page for the monitor, or unlocks it: kPhysMemPageDone, kPhysMemPageNoMemory when the
    // host can't spare a page now, or another reason of the region's. With "physMemLock" held, so
    // it neither waits for memory nor asks the user. Null for regions whose pages the monitor finds
    // by itself.
    int32_t (*lockPage)(bool unlock, uint64_t page, uint32_t flags, uint64_t* mpn, void* data);
};
enum PhysMemLockPageFlags : uint32_t {
    PHYSMEM_LOCK_PAGE_WRITTEN = 0x1,  // to unlock: the page may have been written
};
inline constexpr int32_t kPhysMemPageDone = -1;
inline constexpr int32_t kPhysMemPageNoMemory = -5;

// An access to registers that no part of the monitor serves. The offset within the region stands in
// the lower 44 bits of `busAddress`, the region's number above them. Reads (`direction` has bit 0)
// fill `size` bytes of the buffer, writes find them there; what the guest did at once may come in
// pieces of any size. On a virtual CPU's thread, with the region's lock and, unless the region
// refuses it, the VM lock held.
using PhysMemUserMMIOFn = void (*)(void* data, uint64_t busAddress, uint32_t size,
                                   uint32_t direction, void* buffer);
inline constexpr uint64_t kPhysMemBusOffsetMask = 0xFFFFFFFFFFF;
inline constexpr uint32_t PHYSMEM_DIRECTION_READ = 0x1;

// All return the region's number, or kPhysMemNoRegion with a line in the log. Main thread, while
// the machine powers on; later they end the process. `flags` are the caller's own,
// PhysMemRegionFlags. The names "BusError", "MainMem" and "EPC" stand for the fixed numbers.
// `category` is charged with pages that are locked (vmcore/memory/ovhdMem.h).

// RAM over memory of the caller's, which outlives the region.
uint32_t PhysMem_CreateMemRegion(uint64_t numPages, uint32_t flags, const char* name, void* memory,
                                 int category);
// RAM over memory of its own: physMemRegionsQEV[region].data. It is freed with the machine.
uint32_t PhysMem_CreateBackedRegion(uint64_t numPages, uint32_t flags, const char* name,
                                    int category);
// Registers that a function of the monitor serves (sharedCallbacks.h); it gets `value`. `memory`,
// which may be null, holds what the monitor maps behind them: locked pages.
uint32_t PhysMem_CreateMMIORegion(uint64_t numPages, uint32_t flags, const char* name,
                                  uint32_t callback, uint32_t value, void* memory);
// Registers that the process serves. `lock` is taken around `callback` and may be null; the monitor
// takes it for changes of the memory map only if it is registered, too (physMemHandle.h).
uint32_t PhysMem_CreateUserMMIORegion(uint64_t numPages, uint32_t flags, const char* name,
                                      PhysMemUserMMIOFn callback, MXUserRecLock* lock, void* data);
uint32_t PhysMem_CreateCustomRegion(uint64_t numPages, uint32_t flags, const char* name,
                                    const PhysMemRegionFns& functions, void* data, int category);
// Memory whose pages the monitor finds through a function of its own, which gets `value`.
uint32_t PhysMem_CreateSCBLockerRegion(uint64_t numPages, uint32_t flags, const char* name,
                                       uint32_t callback, uint64_t value);

inline constexpr uint64_t kPhysMemNoMPN = 0x3FFFFFFFFF;

// One for each page of a region; shared with the monitor. It begins as zeros: large regions of
// which few pages are used take no memory for the others.
struct PhysMemPageEntry {
    uint8_t mpn[5];  // little-endian; 0 before the first is set
    uint8_t flags;   // PhysMemPageFlags
    uint16_t count;  // the monitor's

    uint64_t GetMPN() const {  // kPhysMemNoMPN: no machine page
        uint64_t value = 0;
        memcpy(&value, mpn, sizeof mpn);
        return value == 0 ? kPhysMemNoMPN : value;
    }
    void SetMPN(uint64_t value) { memcpy(mpn, &value, sizeof mpn); }
};
static_assert(sizeof(PhysMemPageEntry) == 8);

enum PhysMemPageFlags : uint8_t {
    PHYSMEM_PAGE_LOCKED = 0x02,
    PHYSMEM_PAGE_RELEASED = 0x04,   // counted as released by the memory scheduler
    PHYSMEM_PAGE_ZERO = 0x10,       // never written since it was made
    PHYSMEM_PAGE_WRITTEN = 0x20,    // locked for writing, or reported as written by the guest
    PHYSMEM_PAGE_BALLOONED = 0x40,  // the guest's balloon holds it
};

// The process's side of a region.
struct PhysMemRegionOps {
    PhysMemRegionFns functions;
    MXUserRecLock* lock;  // around user callbacks; may be null
    void* data;           // the functions'; of a region over memory: that memory
    // Where the pages follow each other, if they may be read there at any time without
    // `map`; else null.
    const uint8_t* readable;
    PhysMemPageEntry* pages;
    int32_t category;
    uint32_t numCharged = 0;  // pages, to the category; guarded by "physMemLock"
};
// Written while the machine powers on, but for what is charged.
extern PhysMemRegionOps physMemRegionsQEV[kPhysMemRegions];

// ---- Mappings ----------------------------------------------------------------------------------
//
// On any thread. While virtual CPUs run, the guest sees a change when its monitor has taken it
// over.

inline constexpr int32_t kPhysMemAllVCPUs = -1;

enum PhysMemPriority : uint32_t {  // 0 to 255
    PHYSMEM_PRIORITY_MAIN_MEMORY = 2,
    PHYSMEM_PRIORITY_HOLE = 4,  // of kPhysMemBusError, in main memory
    PHYSMEM_PRIORITY_DEVICE = 5,
    PHYSMEM_PRIORITY_VCPU_ONLY = 12,  // seen by virtual CPUs, not by devices
};

// Both return the mapping's number for PhysMem_UnmapRegion, which is never 0. The guest may have
// chosen the place: where no addresses are, nothing is seen.
uint32_t PhysMem_MapRegion(uint32_t region, uint64_t firstGPPN, uint32_t priority);
// Part of a region, for one virtual CPU or for all.
uint32_t PhysMem_MapRegionRange(uint32_t region, uint64_t firstGPPN, int32_t vcpu,
                                uint64_t firstPage, uint64_t numPages, uint32_t priority);
void PhysMem_UnmapRegion(uint32_t mapping);

// The graphics aperture: guest pages from `firstGPPN` on are those of `bpns`, which fill the table
// from its start. `firstSlot` is the table's slot that the first page shows. One at a time: a new
// one takes the place of the old.
uint32_t PhysMem_SetGart(uint64_t firstGPPN, std::span<const uint64_t> bpns, uint64_t firstSlot,
                         uint32_t priority);
void PhysMem_RemoveGart();

// Protects pages of a region, wherever they are mapped, or makes them writable again. What the
// guest and its devices write to protected pages is dropped.
void PhysMem_SetReadOnly(uint32_t region, uint64_t firstPage, uint32_t numPages, bool readOnly);

// Has the tables made anew, after the screen's thread has finished with guest memory.
void PhysMem_Rebuild();

// ---- Questions ---------------------------------------------------------------------------------
//
// On any thread; those that take guest-physical addresses accept any.

bool PhysMem_IsValidRange(uint64_t address, uint64_t length);  // false for no bytes
bool PhysMem_ArePagesValid(const uint64_t* gppns, size_t count);
uint32_t PhysMem_GetPhysBits();  // width of guest-physical addresses
// Whether the host could address guest memory that is larger by `pages`; logs a warning if not.
bool PhysMem_CheckTopOfMemory(uint64_t pages);
// No virtual CPU or screen thread changes guest memory meanwhile.
bool PhysMem_CanAccessDirectly();
uint64_t PhysMem_TotalPages();     // of all regions
uint64_t PhysMem_TotalRAMPages();  // without registers

inline constexpr uint64_t kPhysMemNoBPN = 0xFFFFFFFFFF;
// The page behind a guest page, as a device with that requester id sees it: 0 in a hole,
// kPhysMemNoBPN when the IOMMU refuses.
uint64_t PhysMem_GPPNToBPN(uint64_t gppn, uint32_t access, uint32_t requester);

// The entry of a page of a region; nothing is checked. Entries change under "physMemLock" only.
PhysMemPageEntry* PhysMem_GetPageEntry(uint32_t region, uint32_t page);
// Gives a guest page a machine page, unless it has one; answers as PhysMemRegionFns::lockPage.
int32_t PhysMem_LockPage(uint64_t bpn);
// Gives the machine page of a guest page, which must have one, back to the host; -1 on success.
int32_t PhysMem_UnlockPage(uint64_t bpn);

// What is between devices and guest memory; device accesses are translated while any is set.
enum PhysMemDMAExtensions : uint8_t {
    PHYSMEM_DMA_REMAPPING = 0x1,
    PHYSMEM_DMA_REMAPPING_OTHER = 0x2,
    PHYSMEM_DMA_PROTECTED = 0x4,  // a range is closed to devices
};
void PhysMem_SetDmaExt(bool set, uint8_t extensions);
