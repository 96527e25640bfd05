// Regions and holes of main memory.
#include "devices/mainmem/layout.h"

#include <atomic>
#include <vector>

#include "devices/chipset/chipset.h"
#include "devices/mainmem/mainMemInt.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "vmcore/memory/physMem.h"

namespace {

// Divides the pages of main memory into at most three regions of guest-physical addresses, with
// holes between them. MainMemComputeLayout builds the region table from the settings, or continues
// a restored one, and publishes the result for the monitor. MainMemMapRegions then maps the
// regions and holes, and keeps the handles by which MainMemUnmapAll removes them. So a layout has
// to be computed before it is mapped, and the old mappings go before new ones are made.
constexpr uint64_t kPPNOf4GiB = 0x100000;
constexpr uint64_t kHoleGranule = 1024;  // pages

// In pages: the hole begins at 1012 GiB and is 12 GiB long, so it ends at 0xFD00000 + 0x300000 =
// 0x10000000, which is 1 TiB.
constexpr int32_t kDefaultHTHoleStart = 0xFD00000;
constexpr int32_t kDefaultHTHoleSize = 0x300000;
constexpr uint64_t kMaxHTHoleSize = 0x8000000;

// Where the chipset locks its registers down, no device may be moved over memory, except over the
// part from 640 KiB to 1 MiB, which has always been theirs.
constexpr uint32_t kLockedDownPriority = 252;
constexpr uint64_t kLegacyFirstPPN = 160;
constexpr uint64_t kLegacyEndPPN = 256;

// Two holes split memory into three regions at most. The shared structure is filled with two
// holes, so a longer table must not get through.
constexpr uint32_t kMaxRegions = 3;
constexpr uint32_t kAlignMask = static_cast<uint32_t>(CheckpointAlignment::Memory);

// A region begins at the page number at which the one before it ends.
struct MainMemRegion {
    // Counts within main memory, without the holes, while `firstPPN` counts guest-physical pages
    // and includes them.
    uint64_t firstPage;
    uint64_t firstPPN;
    uint64_t numPages;

    uint64_t EndPPN() const { return firstPPN + numPages; }
};

std::vector<MainMemRegion> regions;
std::vector<uint32_t> mappings;
// Chosen by MainMemLayout_Init, and kept when the memory is laid out again.
uint32_t priority = PHYSMEM_PRIORITY_MAIN_MEMORY;

// --- Holes ---

MainMemHole GetPCIHole(uint64_t topPPN) {
    const uint64_t start = Chipset_GetPCIHoleStart();
    // The hole reaches up to 4 GiB. Memory that ends at or below its start isn't split.
    return topPPN > start ? MainMemHole{start, kPPNOf4GiB - start} : kMainMemNoHole;
}

MainMemHole GetHyperTransportHole(uint64_t topPPN) {
    static std::atomic<bool> startLogged = false;
    static std::atomic<bool> sizeLogged = false;
    // A negative setting becomes a huge number in the cast, which the tests below turn away.
    const auto start =
        static_cast<uint64_t>(ConfigDB_GetInt32(kDefaultHTHoleStart, "mainMem.htHoleStartPPN"));
    const auto size =
        static_cast<uint64_t>(ConfigDB_GetInt32(kDefaultHTHoleSize, "mainMem.htHoleSize"));
    if (start == 0) {
        return kMainMemNoHole;
    }
    if (start < kPPNOf4GiB || start % kHoleGranule != 0) {
        // The hole is asked for repeatedly, but the exchange lets only the first caller log.
        if (!startLogged.exchange(true)) {
            Log("MainMem: Invalid memory hole start configured (%#lx), ignoring.\n", start);
        }
        return kMainMemNoHole;
    }
    // Tested before the size, so that a bad size is logged only where memory reaches the hole.
    if (start >= topPPN || size == 0) {
        return kMainMemNoHole;
    }
    if (size > kMaxHTHoleSize || size % kHoleGranule != 0) {
        if (!sizeLogged.exchange(true)) {
            Log("MainMem: Invalid memory hole size configured (%#lx), ignoring.\n", size);
        }
        return kMainMemNoHole;
    }
    return {start, size};
}

// --- Regions ---

MainMemHole HoleBehind(size_t region) {
    // Needs a region behind this one, so it must not be called for the last.
    return {regions[region].EndPPN(), regions[region + 1].firstPPN - regions[region].EndPPN()};
}

void Publish() {
    MainMemShared& shared = *kSharedMainMem.Get();
    // The last address counts the holes, the number of pages doesn't.
    shared = {
        .lastAddress = regions.back().EndPPN() * kPageSize - 1,
        .numPages = MainMemNumPages(),
        .region = kPhysMemMainMemory,
        .numHoles = static_cast<uint32_t>(regions.size() - 1),
        .holes = {kMainMemNoHole, kMainMemNoHole},
    };
    for (size_t i = 0; i < shared.numHoles; i++) {
        shared.holes[i] = HoleBehind(i);
    }
}

// Lets the last region take the rest of the memory, and splits it where it meets its hole: the PCI
// hole can only split the first region, and the other one the second.
void MainMemComputeLayout() {
    // An empty table starts with page 0 at address 0. A restored one keeps its regions, and only
    // the last of them changes.
    if (regions.empty()) {
        regions.emplace_back();
    }
    for (;;) {
        MainMemRegion& last = regions.back();
        // With 4 GiB (0x100000 pages) and a PCI hole from 0xC0000, region 0 first takes everything
        // and is then cut to 0xC0000 pages. Region 1 begins at page 0xC0000 and PPN 0x100000, and
        // the next round gives it the remaining 0x40000 pages.
        last.numPages = MainMemNumPages() - last.firstPage;
        const MainMemHole hole =
            Chipset_PCIHoleRemap()
                ? MainMem_GetHole(static_cast<MainMemHoleKind>(regions.size() - 1), last.EndPPN())
                : kMainMemNoHole;
        if (hole.numPages == 0) {
            break;
        }
        last.numPages = hole.firstPPN - last.firstPPN;
        regions.push_back({last.firstPage + last.numPages, hole.firstPPN + hole.numPages, 0});
    }
    Publish();
}

void Map(uint32_t region, uint64_t firstPPN, uint64_t firstPage, uint64_t numPages,
         uint32_t mappingPriority) {
    // A region can be empty, for instance the second one when its hole begins exactly at 4 GiB.
    if (numPages != 0) {
        mappings.push_back(PhysMem_MapRegionRange(region, firstPPN, kPhysMemAllVCPUs, firstPage,
                                                  numPages, mappingPriority));
    }
}

// --- Checkpoints ---

bool AreRestoredRegionsValid() {
    // The caller makes sure that there is at least one region.
    const MainMemRegion& first = regions[0];
    if (first.firstPage != 0 || first.firstPPN != 0 || first.numPages == 0 ||
        first.numPages % kHoleGranule != 0) {
        Log("MainMem: Main memory region 0 is not valid (pn=%#lx, ppn=%#lx, size=%#lx).\n",
            first.firstPage, first.firstPPN, first.numPages);
        return false;
    }
    // The table has to describe the memory of the checkpoint, not that of the machine now, which
    // may be larger.
    const uint64_t expected = MainMem_GetCheckpointSizeMB() * kMainMemPagesPerMB;
    uint64_t described = 0;
    bool fits = expected <= MainMemNumPages();
    for (const MainMemRegion& region : regions) {
        // With each size limited, the sum of at most three can't wrap around and match by
        // accident.
        fits &= region.numPages <= expected;
        described += region.numPages;
    }
    if (!fits || described != expected) {
        Log("MainMem: Main memory size incorrectly described, size is %#lx, but %#lx is "
            "described.\n",
            expected, described);
        return false;
    }
    bool simple =
        regions.size() == 1 || (first.numPages < kPPNOf4GiB && regions[1].firstPPN == kPPNOf4GiB);
    for (size_t i = 1; i < regions.size(); i++) {
        const MainMemRegion& before = regions[i - 1];
        // Page numbers must continue without a gap. If a region began before the end of the
        // previous one, the unsigned difference would wrap to a huge number, so the limit refuses
        // overlaps as well.
        simple &= regions[i].firstPage == before.firstPage + before.numPages &&
                  HoleBehind(i - 1).numPages <= kMaxHTHoleSize;
    }
    if (!simple) {
        Log("MainMem: Main memory non-linear map too complex.\n");
    }
    return simple;
}

}  // namespace

MainMemHole MainMem_GetHole(MainMemHoleKind kind, uint64_t topPPN) {
    switch (kind) {
        case MainMemHoleKind::PCI:
            return GetPCIHole(topPPN);
        case MainMemHoleKind::HyperTransport:
            return GetHyperTransportHole(topPPN);
    }
    // Reached for the third region, whose index is no kind of hole. This ends the loop in
    // MainMemComputeLayout.
    return kMainMemNoHole;
}

uint64_t MainMem_GetLastPPN() {
    // Works from the settings, not from the region table. The second hole is compared with a top
    // that the first has already raised. With 4 GiB and a PCI hole from 0xC0000, the top becomes
    // 0x140000 and the last page 0x13FFFF.
    uint64_t top = MainMemNumPages();
    if (Chipset_PCIHoleRemap()) {
        top += GetPCIHole(top).numPages;
        top += GetHyperTransportHole(top).numPages;
    }
    return top - 1;
}

bool MainMem_HasMultipleRegions() { return regions.size() > 1; }

void MainMemLayout_Init() {
    priority = ACPI_SRPModeEnabled() ? kLockedDownPriority : uint32_t{PHYSMEM_PRIORITY_MAIN_MEMORY};
    // Only forgets the handles; nothing is unmapped here.
    mappings.clear();
    regions.clear();
    MainMemComputeLayout();
}

void MainMemMapRegions() {
    for (size_t i = 0; i < regions.size(); i++) {
        const MainMemRegion& region = regions[i];
        uint64_t skipped = 0;
        // Region 0 is mapped in three pieces, so that only pages 160 to 255 keep the ordinary
        // priority. Page numbers and PPNs are equal in this region, which must have at least 256
        // pages.
        if (i == 0 && priority == kLockedDownPriority) {
            Map(kPhysMemMainMemory, 0, 0, kLegacyFirstPPN, priority);
            Map(kPhysMemMainMemory, kLegacyFirstPPN, kLegacyFirstPPN,
                kLegacyEndPPN - kLegacyFirstPPN, PHYSMEM_PRIORITY_MAIN_MEMORY);
            skipped = kLegacyEndPPN;
        }
        Map(kPhysMemMainMemory, region.firstPPN + skipped, region.firstPage + skipped,
            region.numPages - skipped, priority);
    }
    // Written as a sum, because subtracting one from the size of an empty table would wrap around.
    for (size_t i = 0; i + 1 < regions.size(); i++) {
        const MainMemHole hole = HoleBehind(i);
        Map(kPhysMemBusError, hole.firstPPN, 0, hole.numPages, PHYSMEM_PRIORITY_HOLE);
    }
}

void MainMemUnmapAll() {
    for (const uint32_t mapping : mappings) {
        PhysMem_UnmapRegion(mapping);
    }
    mappings.clear();
}

void MainMem_Relayout() {
    const RecLockScope lock(physMemLock);  // the monitor never sees the machine without its memory
    MainMemUnmapAll();
    // Drops restored regions as well, so that the new layout follows the present settings alone.
    regions.clear();
    MainMemComputeLayout();
    MainMemMapRegions();
}

bool MainMemLayout_Checkpoint(CheckpointState* state) {
    uint32_t alignMask = kAlignMask;
    if (!Checkpoint_Uint32(state, {"align_mask", 0, 0}, &alignMask)) {
        return false;
    }
    // A different mask is only reported, and the restore goes on.
    if (alignMask != kAlignMask) {
        Warning("MainMem: Align mask mismatch; expected %#x, got %#x.\n", kAlignMask, alignMask);
    }
    const bool saving = Checkpoint_IsSaving();
    // Memory in one piece needs no table.
    auto count = static_cast<uint32_t>(saving && MainMem_HasMultipleRegions() ? regions.size() : 0);
    Checkpoint_Uint32(state, "regionsCount", &count);
    if (count > kMaxRegions) {
        Log("MainMem: Too many memory regions: %u\n", count);
        return false;
    }
    // A count of zero empties the table, and the layout below then starts from page 0.
    if (!saving) {
        regions.assign(count, {});
    }
    for (uint32_t i = 0; i < count; i++) {
        if (!Checkpoint_PageNum(state, {"regionPageNum", i}, &regions[i].firstPage) ||
            !Checkpoint_PPN(state, {"regionPPN", i}, &regions[i].firstPPN) ||
            !Checkpoint_PageNum(state, {"regionSize", i}, &regions[i].numPages)) {
            Log("MainMem: Mandatory field missing for memory region %u.\n", i);
            return false;
        }
    }
    if (saving) {
        return true;
    }
    if (count != 0 && !AreRestoredRegionsValid()) {
        return false;
    }
    // Gives added memory to the last region. If 4 GiB were saved with region 1 at page 0xC0000 and
    // the machine now has 6 GiB, that region grows from 0x40000 to 0xC0000 pages.
    MainMemComputeLayout();
    return true;
}
