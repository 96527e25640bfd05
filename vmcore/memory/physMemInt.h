// Between the sources of guest memory.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "lib/misc/page.h"
#include "vmcore/memory/physMemDMA.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/memory/physMemShared.h"

inline constexpr uint32_t kPhysMemGartRegion = kPhysMemRegions;  // in mappings: the aperture
inline constexpr uint64_t kPhysMemLastGPPN = 0xFFFFFFFF;         // that tables tell apart

// ---- Mappings: physMem.cc ----------------------------------------------------------------------

struct PhysMemMapping {
    uint32_t region;
    int32_t vcpu;    // the one that sees it; kPhysMemAllVCPUs
    uint64_t base;   // the page in the region is the GPPN less this, modulo 2^64
    uint64_t first;  // GPPNs
    uint64_t last;
    uint32_t key;  // the greatest is seen
    bool inUse;
    bool isPrivate;  // to virtual CPUs

    uint32_t Priority() const { return (key - 1) >> 24; }
    bool Contains(uint64_t gppn) const { return first <= gppn && gppn <= last; }
};

// All guarded by "physMemLock".
struct PhysMemMappings {
    std::vector<PhysMemMapping> slots;
    uint32_t highWater;                 // slots from here on have never been used
    std::vector<int32_t> privateSlots;  // of each virtual CPU; -1: none
};
extern PhysMemMappings physMemMappings;

// ---- Tables: physMemLookup.cc ------------------------------------------------------------------

// For the power-on and power-off of "PhysMem".
void PhysMemLookup_PowerOn();
void PhysMemLookup_PowerOff();

// With "physMemLock" held:
void PhysMemBuildGlobalLookups();            // and those of all virtual CPUs
void PhysMemBuildVCPULookups(int32_t vcpu);  // kPhysMemAllVCPUs: all of them

// Changes which pages are protected; false when nothing has changed.
[[nodiscard]] bool PhysMemProtectPages(uint64_t firstBPN, uint64_t numPages, bool add);
void PhysMemFillGart(std::span<const uint64_t> bpns);

// A page of the tables as the monitor fetches them; zeros behind their end.
void PhysMemCopyGlobalTable(uint64_t page, uint8_t* destination);
void PhysMemCopyGart(uint64_t page, uint8_t* destination);

// GPPNs that the guest chose may have more bits than those of addresses.
constexpr bool PhysMemIsAddressable(uint64_t gppn) { return gppn >> (64 - kPageShift) == 0; }

// What a guest-physical page shows.
struct PhysMemRunInfo {
    uint64_t first;  // GPPNs of the run
    uint64_t last;
    uint32_t flags;
    uint64_t delta;
    uint64_t generation;  // of the table that said so
};
// Counts the global tables; from 1 on.
extern std::atomic<uint64_t> physMemGeneration;
// The run that the thread found last.
extern constinit thread_local PhysMemRunInfo physMemFoundRun [[gnu::tls_model("initial-exec")]];
void PhysMemSearchRun(uint64_t gppn, PhysMemRunInfo* found);

// On any thread, with or without the lock. Every access to guest memory comes through here.
inline const PhysMemRunInfo& PhysMemFindRun(uint64_t gppn) {
    PhysMemRunInfo& run = physMemFoundRun;
    if (run.generation != physMemGeneration.load(std::memory_order_acquire) ||
        gppn - run.first > run.last - run.first) [[unlikely]] {
        PhysMemSearchRun(gppn, &run);
    }
    return run;
}

// Nothing is there for an access of that kind.
inline bool PhysMemIsRefused(const PhysMemRunInfo& run, uint32_t access) {
    return (run.flags & PHYSMEM_RUN_HOLE) != 0 ||
           ((run.flags & PHYSMEM_RUN_PROTECTED) != 0 && (access & PHYSMEM_WRITE) != 0);
}

// The BPN in a slot of the aperture; kPhysMemNoBPN for an empty one.
uint64_t PhysMemGartBPN(uint64_t slot);
// The BPN of a page in a run that is no hole.
inline uint64_t PhysMemRunBPN(const PhysMemRunInfo& run, uint64_t gppn) {
    return (run.flags & PHYSMEM_RUN_GART) != 0 ? PhysMemGartBPN(gppn - run.delta)
                                               : gppn + run.delta;
}

// ---- Handles: physMemHandle.cc -----------------------------------------------------------------

void PhysMemHandle_PowerOn();
void PhysMemHandle_PowerOff();  // destroys the registered locks that ask for it

// How many bytes from `address` on a device reaches as one piece; 0: refused. `*access` is told
// when the IOMMU has translated.
uint64_t PhysMemTranslateByIOMMU(uint64_t address, uint64_t* translated, uint64_t length,
                                 uint32_t* access, uint32_t requester);
inline uint64_t PhysMemTranslateDMA(uint64_t address, uint64_t* translated, uint64_t length,
                                    uint32_t* access, uint32_t requester) {
    *translated = address;
    if (*physMemDmaExtEnabled == 0 || requester == PHYSMEM_REQUESTER_CPU ||
        requester == PHYSMEM_REQUESTER_DIRECT) [[likely]] {
        return length;
    }
    return PhysMemTranslateByIOMMU(address, translated, length, access, requester);
}

// All registered locks, by rising rank.
void PhysMemAcquireDeviceLocks();
void PhysMemReleaseDeviceLocks();
