// Guest memory between the process and the monitor: shared records, the tables of the memory map,
// and the monitor's requests.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/memory/physMem.h"

// ---- Shared variables --------------------------------------------------------------------------

// The monitor's side of a region.
struct PhysMemRegion {
    uint32_t flags;  // PhysMemRegionFlags
    uint32_t reserved4;
    uint64_t numPages;
    uint64_t callback;  // of registers: a function of the monitor
    uint32_t callbackValue;
    uint32_t reserved28;
    // A function of the monitor that finds the pages. 0: PHYSMEM_REQUEST_LOCK_PAGE does.
    uint64_t pageLocker;
    uint8_t reserved40[24];
    uint64_t traceOffset;  // of its first byte in busmemTraceBitmap
    uint64_t lockerValue;
    uint64_t pagesVPN;  // page of the process at which the page entries begin
    uint64_t reserved88;
};
static_assert(sizeof(PhysMemRegion) == 96 && offsetof(PhysMemRegion, callback) == 16 &&
              offsetof(PhysMemRegion, pageLocker) == 32 &&
              offsetof(PhysMemRegion, traceOffset) == 64 &&
              offsetof(PhysMemRegion, pagesVPN) == 80);

// "thePhysMem"
struct PhysMemShared {
    PhysMemRegion regions[kPhysMemRegions];
    uint64_t topAddress;
    uint64_t topGPPN;
    uint32_t busErrorMapping;
    uint8_t uniformVCPUs;  // all virtual CPUs see their private pages in the same places
    uint8_t gartInUse;
    uint8_t gartChangedPublished;  // what gartChanged was when the tables were last made
    uint8_t gartChanged;
    uint8_t gartDisabled;  // by DMA remapping
    uint8_t reserved[7];
};
static_assert(offsetof(PhysMemShared, topAddress) == 19776 &&
              offsetof(PhysMemShared, busErrorMapping) == 19792 &&
              offsetof(PhysMemShared, gartDisabled) == 19800 && sizeof(PhysMemShared) == 19808);
extern PhysMemShared* thePhysMem;  // null while the machine is off

// Whether a BPN names a page of a region.
inline bool PhysMem_IsPage(uint64_t bpn) {
    const uint64_t region = bpn >> 32;
    return region < kPhysMemRegions && (bpn & UINT32_MAX) < thePhysMem->regions[region].numPages;
}

// ---- Tables ------------------------------------------------------------------------------------
//
// A table covers all GPPNs in runs, in order. The BPN of a page is the GPPN plus the run's delta.

enum PhysMemRunFlags : uint32_t {
    PHYSMEM_RUN_MAPPING = 0x0FFFFFFF,     // number of the mapping that is seen
    PHYSMEM_RUN_GART = 0x10000000,        // GPPN minus delta is the slot in the aperture's table
    PHYSMEM_RUN_PROTECTED = 0x20000000,   // writes are refused
    PHYSMEM_RUN_HOLE = 0x40000000,        // no memory
    PHYSMEM_RUN_USE_GLOBAL = 0x80000000,  // in a virtual CPU's table: the global one holds
};

struct PhysMemRun {
    uint64_t last;  // GPPN; the run begins behind the previous one
    uint32_t flags;
    uint32_t reserved;
    uint64_t delta;
};
static_assert(sizeof(PhysMemRun) == 24);

template <size_t capacity>
struct PhysMemLookupTable {
    uint32_t count;
    uint8_t anyPrivate;  // global table: some virtual CPU has a table that differs
    uint8_t reserved[3];
    PhysMemRun before;  // ends in front of GPPN 0
    PhysMemRun runs[capacity];
};

// 12,272 bytes, which the monitor fetches in three pieces.
using PhysMemGlobalTable = PhysMemLookupTable<510>;
static_assert(offsetof(PhysMemGlobalTable, runs) == 32 && sizeof(PhysMemGlobalTable) == 12272);

// "physMemLocalMapsQEV", of each virtual CPU.
struct PhysMemLocalMaps {
    PhysMemLookupTable<3> overlay;  // its private mapping
    uint8_t reserved104[1200];
    PhysMemLookupTable<53> lookup;
};
static_assert(offsetof(PhysMemLocalMaps, lookup) == 1304 && sizeof(PhysMemLocalMaps) == 2608);

inline constexpr uint32_t kPhysMemGartSlots = 32768;
inline constexpr size_t kPhysMemGartSlotSize = 5;  // u32 page in the region, u8 region; ones: none

// ---- User call 362 -----------------------------------------------------------------------------

enum PhysMemRequestType : uint32_t {
    PHYSMEM_REQUEST_MAP = 0,
    PHYSMEM_REQUEST_UNMAP = 1,
    PHYSMEM_REQUEST_UNMAP_LOCAL = 2,  // a mapping of the calling virtual CPU's own
    PHYSMEM_REQUEST_PROTECT = 3,
    PHYSMEM_REQUEST_LOCK_PAGE = 4,
    PHYSMEM_REQUEST_USER_MMIO = 5,
    PHYSMEM_REQUEST_ACQUIRE_LOCKS = 6,  // those of PhysMem_RegisterDeviceLock
    PHYSMEM_REQUEST_REBUILD = 7,        // answers MONITOR_MSG_MEMORY_MAP, between 6 and 8
    PHYSMEM_REQUEST_RELEASE_LOCKS = 8,
    PHYSMEM_REQUEST_FETCH_TABLE = 9,  // the global one
    PHYSMEM_REQUEST_FETCH_GART = 10,
    PHYSMEM_REQUEST_POST_REBUILD = 11,  // for all virtual CPUs
    PHYSMEM_REQUEST_SYNC_REBUILD = 12,  // PhysMem_Rebuild
    // The guest has written those pages from `bpn` on that have a bit in `written`.
    PHYSMEM_REQUEST_NOTE_WRITTEN = 13,
};

// What the monitor wants of a page: the access of PHYSMEM_REQUEST_LOCK_PAGE.
enum PhysMemLockAccess : uint32_t {
    PHYSMEM_LOCK_FOR_WRITING = 0x1,
    PHYSMEM_LOCK_TRY_ONCE = 0x10,  // don't wait for memory or ask the user for it
    PHYSMEM_LOCK_QUERY = 0x60,     // either bit: only tell how the page stands
};

enum PhysMemPageReport : uint32_t {
    PHYSMEM_REPORT_LOCKED = 0x8,
    PHYSMEM_REPORT_WRITTEN = 0x20,
    PHYSMEM_REPORT_ZERO = 0x200,
};

inline uint32_t PhysMemReportOf(const PhysMemPageEntry& entry) {
    uint32_t report = 0;
    if ((entry.flags & PHYSMEM_PAGE_LOCKED) != 0) {
        report |= PHYSMEM_REPORT_LOCKED;
    }
    if ((entry.flags & PHYSMEM_PAGE_WRITTEN) != 0) {
        report |= PHYSMEM_REPORT_WRITTEN;
    }
    if ((entry.flags & PHYSMEM_PAGE_ZERO) != 0) {
        report |= PHYSMEM_REPORT_ZERO;
    }
    return report;
}

struct PhysMemRequest {
    PhysMemRequestType type;
    uint8_t reserved12[12];
    uint32_t access;
    uint32_t reserved28;
    int32_t result;  // -1: done
    uint32_t reserved36;
    uint64_t bpn;
    uint64_t mpn;  // out
    uint8_t reserved56[32];
    uint32_t pageFlags;  // out: PhysMemPageReport
    uint32_t reserved92;

    struct Map {
        uint64_t firstGPPN;
        uint64_t lastGPPN;
        uint32_t firstPage;
        uint16_t region;
        uint16_t mapping;  // out; in to unmap
        int32_t vcpu;
        uint32_t priority;
    };
    struct Protect {
        uint64_t firstBPN;
        uint32_t numPages;
        uint32_t reserved;
        uint8_t add;
    };
    struct MMIO {
        uint64_t busAddress;
        uint32_t index;  // callbackValue of the region, less 4096
        uint32_t size;
        uint32_t direction;
        uint32_t reserved;
        uint8_t data[4096];
    };
    union {
        Map map;
        Protect protect;
        MMIO mmio;
        uint64_t tablePage;  // in: its number; replaced by the page itself
        uint8_t table[4096];
        uint64_t written[512];  // bit n % 64 of word n / 64 is page n
    };
};
// Offsets in the block of user calls, in which the record starts at 8.
constexpr size_t PhysMemBlockOffset(size_t offset) { return offset + 8; }
static_assert(PhysMemBlockOffset(offsetof(PhysMemRequest, access)) == 24 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, result)) == 32 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, bpn)) == 40 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, pageFlags)) == 88 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, map)) == 96 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, map.mapping)) == 118 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, map.priority)) == 124 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, protect.add)) == 112 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, mmio.direction)) == 112 &&
              PhysMemBlockOffset(offsetof(PhysMemRequest, mmio.data)) == 120);
