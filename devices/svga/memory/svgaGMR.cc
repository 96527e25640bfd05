/*
 * Turns an offset in a guest region into a host address. A region's page list comes from a chain
 * of descriptors, from a define followed by remaps, or from a checkpoint, and its length changes
 * in Release and SetPages, which keep the shared total right. SVGAGMR_Map checks the bounds, then
 * maps a single page by itself or uses the mapping that the region keeps; SVGAGMR_Unmap ends that
 * access. The state of the current access is common to all regions, so accesses can't nest.
 * SVGAGMR_Init must come first, and a stun or restore refuses mappings until SVGAGMR_Unblock.
 */
#include "devices/svga/memory/svgaGMR.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "devices/svga/objects/svga3d.h"
#include "devices/svga/svga.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint64_t kNoPage = 0xFFFFFFFF;  // not given yet, or none of the guest's
constexpr size_t kMaxDescriptors = 4096;
// 0x40000 pages of 4096 bytes are 1 GB. A checkpoint is refused, on saving as well as on
// restoring, when the register allows more.
constexpr uint32_t kMaxRestoredPages = 0x40000;

// A run of pages. One without a length ends its page of descriptors, and names the next one or 0.
struct Descriptor {
    uint32_t page;
    uint32_t numPages;
};
constexpr size_t kDescriptorsInPage = kPageSize / sizeof(Descriptor);

struct Region {
    // The index is the offset in the region divided by the page size. A place holds a guest page
    // number or kNoPage.
    std::vector<uint64_t> pages;  // empty: undefined
    // Ranges of several pages are mapped once and kept, since drivers use them again and again.
    PhysMemHandle cached = {};
    uint64_t cachedFirst = 0;  // page of the region
    uint64_t cachedCount = 0;  // 0: none

    ~Region() { DropCache(); }

    // Must run whenever `pages` changes, else the mapping would go on showing the former pages.
    void DropCache() {
        if (cachedCount != 0) {
            PhysMemHandle_UnmapNoNotify(&cached);  // see SVGAGMR_Unmap
            cachedCount = 0;
        }
    }
};

struct GMRs {
    Region regions[kSVGAGMRs];
    // The sum of the sizes of all the regions' `pages`, which GetRoom sets against the guest's
    // limit.
    uint64_t totalPages = 0;
    bool isBlocked = false;

    // The one mapping that is in use. Both null: of the frame buffer, or none.
    Region* cachedRegion = nullptr;
    // For a range within one page. It is given back at Unmap, and hasSingle tells Unmap which kind
    // of mapping it ends.
    PhysMemHandle single = {};
    bool hasSingle = false;
    // Kept from SVGAGMR_Map for Unmap: a region's mapping is read-write whatever the access, so
    // the handle can't tell whether writes are to be reported.
    uint32_t access = 0;
};
std::unique_ptr<GMRs> gmrs;

// The pages that this region may have. Its own don't count, as they are about to be replaced: with
// a limit of 1000, 900 in total and 300 here, the others have 600 and the room is 400. The min
// keeps the difference from wrapping when the others exceed the limit.
uint64_t GetRoom(const Region& region) {
    const uint64_t limit = svgaUser.shared->Get(SVGA_REG_GMRS_MAX_PAGES);
    const uint64_t others = gmrs->totalPages - region.pages.size();
    return limit - std::min(limit, others);
}

void Release(Region* region) {
    region->DropCache();
    gmrs->totalPages -= region->pages.size();
    region->pages = {};
}

void SetPages(Region* region, std::vector<uint64_t> pages) {
    Release(region);
    region->pages = std::move(pages);
    gmrs->totalPages += region->pages.size();
}

// A number without a guest page becomes kNoPage instead of an error, so a region can have holes.
// Only an access that touches one fails.
uint64_t CheckPage(uint64_t page) {
    return page < kNoPage && PhysMem_ArePagesValid(&page, 1) ? page : kNoPage;
}

// The pages of all runs; empty when they are more than `room`.
std::vector<uint64_t> Flatten(const std::vector<Descriptor>& runs, uint64_t room) {
    // Summed in 64 bits and compared before anything is allocated: two runs of 0xFFFFFFFF pages
    // would wrap in 32 bits and pass for a smaller total.
    uint64_t total = 0;
    for (const Descriptor& run : runs) {
        total += run.numPages;
    }
    std::vector<uint64_t> pages;
    if (total > room) {
        return pages;
    }
    pages.reserve(total);
    for (const Descriptor& run : runs) {
        for (uint64_t i = 0; i < run.numPages; i++) {
            // Added in 64 bits, so a run that goes past the last 32-bit number yields kNoPage
            // there and doesn't start over at page 0.
            pages.push_back(CheckPage(uint64_t{run.page} + i));
        }
    }
    return pages;
}

// Adds the runs of one page of descriptors, and finds the next page. False for a malformed one.
bool ReadDescriptors(uint32_t* page, std::vector<Descriptor>* runs) {
    Descriptor descriptors[kDescriptorsInPage];
    PhysMemHandle handle;
    if (!PhysMem_GetMainMem(uint64_t{*page} << kPageShift, sizeof descriptors, PHYSMEM_READ,
                            &handle)) {
        return false;
    }
    // The checks below work on a copy, since the guest can write to its page at the same time.
    memcpy(descriptors, handle.data, sizeof descriptors);
    PhysMem_Release(&handle);
    for (const Descriptor& descriptor : descriptors) {
        if (descriptor.numPages == 0) {
            const bool isFirst = &descriptor == descriptors;
            *page = descriptor.page;
            // A page that names another must hold at least one run. With the limit on runs this
            // also ends a chain that leads back to itself. An end in first place with 0 is fine:
            // the chain is just over.
            return !isFirst || descriptor.page == 0;
        }
        if (runs->size() == kMaxDescriptors) {
            return false;
        }
        runs->push_back(descriptor);
    }
    // The page was full of runs, so no entry told where the chain goes on.
    return false;
}

// ---- Mapping -----------------------------------------------------------------------------------

bool MapPages(Region* region, uint64_t first, uint64_t count) {
    const uint64_t* const pages = &region->pages[first];
    // A hole anywhere in the range makes it fail here, before kNoPage can be taken for a real page
    // number.
    if (std::find(pages, pages + count, kNoPage) != pages + count ||
        !PhysMem_MapGuestPages(pages, count, PHYSMEM_READ_WRITE, svgaUser.requester, nullptr,
                               &region->cached)) {
        return false;
    }
    region->cachedFirst = first;
    region->cachedCount = count;
    return true;
}

// Grows what is mapped already by what is wanted.
bool MapSeveralPages(Region* region, uint64_t first, uint64_t count) {
    // With nothing cached the mapping starts at page 0 of the region: a wish for pages 4 and 5
    // maps 0 to 5. If 7 and 8 are wanted next, it is replaced by one of 0 to 8.
    uint64_t start = 0;
    uint64_t end = first + count;
    if (region->cachedCount != 0) {
        const uint64_t cachedEnd = region->cachedFirst + region->cachedCount;
        if (first >= region->cachedFirst && end <= cachedEnd) {
            // The last Unmap ended the DMA on this mapping, so it has to be validated again before
            // each new use.
            if (PhysMem_RevalidateGuestPages(&region->cached, svgaUser.requester)) {
                return true;
            }
            region->DropCache();
            return MapPages(region, first, count);
        }
        start = std::min(first, region->cachedFirst);
        end = std::max(end, cachedEnd);
        region->DropCache();
    }
    // The larger range may include holes that the wanted one doesn't, so a failure is followed by
    // a try with the wanted pages alone.
    return MapPages(region, start, end - start) || MapPages(region, first, count);
}

uint8_t* MapSinglePage(uint64_t page, uint32_t offset, uint32_t length, uint32_t access) {
    if (page == kNoPage || !PhysMem_GetChecked((page << kPageShift) + offset, length, access,
                                               svgaUser.requester, &gmrs->single)) {
        return nullptr;
    }
    // The address can belong to something other than memory. The handle is released here because
    // hasSingle is still false, so Unmap would pass it over.
    if (!gmrs->single.IsMemory()) {
        PhysMem_Release(&gmrs->single);
        return nullptr;
    }
    gmrs->hasSingle = true;
    return gmrs->single.data;
}

}  // namespace

void SVGAGMR_Init() { gmrs = std::make_unique<GMRs>(); }

void SVGAGMR_PowerOff() { gmrs.reset(); }

// ---- Definition --------------------------------------------------------------------------------

void SVGAGMR_DefineFromDescriptor(uint32_t id, uint32_t firstPage) {
    if (id >= kSVGAGMRs) {
        return;
    }
    Region* const region = &gmrs->regions[id];
    // Released before the chain is read, so that the early return below leaves the region
    // undefined. A firstPage of 0 skips the loop and ends with an empty region too.
    Release(region);
    std::vector<Descriptor> runs;
    for (uint32_t page = firstPage; page != 0;) {
        if (!ReadDescriptors(&page, &runs)) {
            return;
        }
    }
    SetPages(region, Flatten(runs, GetRoom(*region)));
}

bool SVGAGMR_Define(uint32_t id, uint32_t numPages) {
    if (id >= kSVGAGMRs || numPages > GetRoom(gmrs->regions[id])) {
        return false;
    }
    // Places start as kNoPage, so what SVGAGMR_Remap hasn't filled can't be mapped.
    SetPages(&gmrs->regions[id], std::vector<uint64_t>(numPages, kNoPage));
    return true;
}

void SVGAGMR_ReleaseAll() {
    for (Region& region : gmrs->regions) {
        Release(&region);
    }
}

bool SVGAGMR_Remap(uint32_t id, uint32_t flags, uint32_t firstPage, uint32_t numPages,
                   SVGAGuestPtr source, std::span<const uint32_t> inlinePages) {
    // In 64 bits: firstPage 0xFFFFFFFF with 2 pages ends at 0x100000001 and is refused, where 32
    // bits would give 1.
    const uint64_t end = uint64_t{firstPage} + numPages;
    if (id >= kSVGAGMRs || numPages == 0 || end > gmrs->regions[id].pages.size()) {
        return false;
    }
    const bool isWide = (flags & SVGA_REMAP_PPN64) != 0;
    const bool isSingle =
        (flags & (SVGA_REMAP_SINGLE_PPN | SVGA_REMAP_VIA_GMR)) == SVGA_REMAP_SINGLE_PPN;
    const uint32_t count = isSingle ? 1 : numPages;
    // Three wide numbers take 24 bytes, which is six elements of `inlinePages`.
    const size_t bytes = size_t{count} * (isWide ? sizeof(uint64_t) : sizeof(uint32_t));
    std::vector<uint64_t> pages(count);
    const auto read = [&](const void* numbers) {
        for (uint32_t i = 0; i < count; i++) {
            // Zeroed because a 32-bit number fills only the low half. The numbers needn't be
            // aligned, hence memcpy.
            uint64_t page = 0;
            memcpy(&page, static_cast<const uint8_t*>(numbers) + i * (bytes / count),
                   bytes / count);
            pages[i] = CheckPage(page);
        }
    };
    if ((flags & SVGA_REMAP_VIA_GMR) != 0) {
        // All numbers are copied to `pages` before the region is changed, so `source` may lie in
        // the very region that is remapped.
        const uint8_t* const numbers =
            SVGAGMR_Map(source, static_cast<uint32_t>(bytes), SVGA_GMR_READ);
        if (numbers == nullptr) {
            return false;
        }
        read(numbers);
        SVGAGMR_Unmap();
    } else if (inlinePages.size_bytes() >= bytes) {
        read(inlinePages.data());
    } else {
        return false;
    }
    Region& region = gmrs->regions[id];
    for (uint32_t i = 0; i < numPages; i++) {
        region.pages[firstPage + i] = pages[isSingle ? 0 : i];
    }
    region.DropCache();
    return true;
}

// ---- Access ------------------------------------------------------------------------------------

bool SVGAGMR_InBounds(SVGAGuestPtr ptr, uint32_t length) {
    const uint64_t end = uint64_t{ptr.offset} + length;
    // The end must fit in 32 bits: offset 0xFFFFF000 with length 0x1000 is refused.
    if (length == 0 || end > UINT32_MAX) {
        return false;
    }
    if (ptr.gmrId == kSVGAGMRFrameBuffer) {
        return !SVGA3d_HasGart() && end <= svgaUser.frameBufferBytes;
    }
    return ptr.gmrId < kSVGAGMRs && end <= gmrs->regions[ptr.gmrId].pages.size() * kPageSize;
}

uint8_t* SVGAGMR_Map(SVGAGuestPtr ptr, uint32_t length, uint32_t access) {
    if (gmrs->isBlocked || !SVGAGMR_InBounds(ptr, length)) {
        return nullptr;
    }
    gmrs->access = access;
    if (ptr.gmrId == kSVGAGMRFrameBuffer) {
        return svgaUser.frameBuffer + ptr.offset;
    }
    Region* const region = &gmrs->regions[ptr.gmrId];
    const uint64_t first = ptr.offset / kPageSize;
    // Counts the pages touched from the last byte: offset 0xFF0 with length 0x20 ends at 0x100F,
    // in page 1, so the count is 2.
    const uint64_t count = (uint64_t{ptr.offset} + length - 1) / kPageSize - first + 1;
    if (count == 1) {
        return MapSinglePage(region->pages[first], ptr.offset % kPageSize, length, access);
    }
    if (!MapSeveralPages(region, first, count)) {
        return nullptr;
    }
    gmrs->cachedRegion = region;
    // The mapping may begin before `first`: with cachedFirst 2, offset 0x5010 is at data + 0x3010.
    return region->cached.data + (ptr.offset - region->cachedFirst * kPageSize);
}

// Does nothing after an access to the frame buffer, which sets neither kind of mapping. A region's
// mapping stays in place for the next access; only its DMA ends, after the writes are reported.
void SVGAGMR_Unmap() {
    if (gmrs->hasSingle) {
        PhysMem_Release(&gmrs->single);
        gmrs->hasSingle = false;
    } else if (Region* const region = std::exchange(gmrs->cachedRegion, nullptr)) {
        if ((gmrs->access & SVGA_GMR_WRITE) != 0) {
            PhysMemHandle_NotifyWrites(&region->cached);
        }
        PhysMemHandle_EndDMA(&region->cached);
    }
}

// ---- Checkpoints -------------------------------------------------------------------------------

void SVGAGMR_BlockForStun() {
    gmrs->isBlocked = true;
    for (Region& region : gmrs->regions) {
        region.DropCache();
    }
}

void SVGAGMR_Unblock() { gmrs->isBlocked = false; }

namespace {

// With the capability GMR2 each region is a list of pages, without it a list of runs of pages.
void SavePages(CheckpointState* state, uint32_t id, Region* region) {
    auto numPages = static_cast<uint32_t>(region->pages.size());
    // The same call saves and restores, so it takes a pointer to a local copy.
    Checkpoint_Uint32(state, {"GMR.numPages", id}, &numPages);
    if (numPages != 0) {
        Checkpoint_PageNumArray(state, {"GMR.PPNList", id}, region->pages);
    }
}

// Pages 5, 6, 7 and 20 become two runs: offset 0, size 0x3000, address 0x5000, and offset 0x3000,
// size 0x1000, address 0x14000. Adjacent holes don't count up, so each is a run of its own.
void SaveRuns(CheckpointState* state, uint32_t id, const Region& region) {
    uint32_t numRuns = 0;
    for (size_t i = 0; i < region.pages.size(); numRuns++) {
        size_t end = i + 1;
        while (end < region.pages.size() && region.pages[end] == region.pages[end - 1] + 1) {
            end++;
        }
        auto offset = static_cast<uint32_t>(i * kPageSize);
        auto size = static_cast<uint32_t>((end - i) * kPageSize);
        uint64_t address = region.pages[i] * kPageSize;
        Checkpoint_Uint32(state, {"GMR.offset", id, numRuns}, &offset);
        Checkpoint_Uint32(state, {"GMR.size", id, numRuns}, &size);
        Checkpoint_Uint64(state, {"GMR.pa", id, numRuns}, &address);
        i = end;
    }
    Checkpoint_Uint32(state, {"GMR.numMappings", id}, &numRuns);
}

bool RestorePages(CheckpointState* state, uint32_t id, Region* region) {
    uint32_t numPages = 0;
    Checkpoint_Uint32(state, {"GMR.numPages", id}, &numPages);
    const uint32_t maxPages = svgaUser.shared->Get(SVGA_REG_GMRS_MAX_PAGES);
    // Regions restored earlier are in the total already, so the limit holds for their sum.
    if (numPages > GetRoom(*region)) {
        Log("SVGAGMR: Too many pages in GMR at restore. (gmrId=%u, totalCount=%u, maxPages=%u\n",
            id, static_cast<uint32_t>(gmrs->totalPages) + numPages, maxPages);
        return false;
    }
    std::vector<uint64_t> pages(numPages, kNoPage);
    if (numPages != 0) {
        Checkpoint_PageNumArray(state, {"GMR.PPNList", id}, pages);
        // The numbers are checked again, as they come from the checkpoint and not from a remap.
        std::ranges::transform(pages, pages.begin(), CheckPage);
    }
    SetPages(region, std::move(pages));
    return true;
}

void RestoreRuns(CheckpointState* state, uint32_t id, Region* region) {
    uint32_t numRuns = 0;
    Checkpoint_Uint32(state, {"GMR.numMappings", id}, &numRuns);
    if (numRuns == 0 || numRuns >= kMaxDescriptors) {
        return;
    }
    std::vector<Descriptor> runs;
    for (uint32_t i = 0; i < numRuns; i++) {
        uint32_t size = 0;
        uint64_t address = 0;
        Checkpoint_Uint32(state, {"GMR.size", id, i}, &size);
        Checkpoint_Uint64(state, {"GMR.pa", id, i}, &address);
        // Limited before the cast: address 0x100000005000 is page 0x100000005, which would be cut
        // down to page 5. It becomes a hole instead.
        runs.push_back({static_cast<uint32_t>(std::min(address / kPageSize, kNoPage)),
                        static_cast<uint32_t>(size / kPageSize)});
    }
    std::vector<uint64_t> pages = Flatten(runs, GetRoom(*region));
    // Reached when the runs exceed the room or have no whole page. The region is left undefined
    // and the restore goes on, unlike in RestorePages.
    if (pages.empty()) {
        Warning("SVGAGMR v1: Restore region #%u failure: 0x%x mappings 0x%x pages.\n", id, numRuns,
                0u);
    }
    SetPages(region, std::move(pages));
}

}  // namespace

CheckpointResult SVGAGMR_Checkpoint(CheckpointState* state) {
    const uint32_t maxPages = svgaUser.shared->Get(SVGA_REG_GMRS_MAX_PAGES);
    if (maxPages > kMaxRestoredPages) {
        Log("SVGAGMR: Invalid gmr max pages %u\n", maxPages);
        return CHECKPOINT_IO_ERROR;
    }
    const bool saving = Checkpoint_IsSaving();
    uint32_t count = 0;
    if (saving) {
        for (uint32_t id = 0; id < kSVGAGMRs; id++) {
            // Ends as the highest defined id plus one: with regions 0 and 5 it is 6, and those
            // between are saved as empty.
            count = gmrs->regions[id].pages.empty() ? count : id + 1;
        }
    } else {
        // Starts from a total of 0, so that GetRoom measures only what this restore brings in.
        SVGAGMR_ReleaseAll();
        gmrs->isBlocked = true;
    }
    Checkpoint_Uint32(state, "GMR.maxIds", &count);
    if (count > kSVGAGMRs) {
        Warning(
            "SVGAGMR: Restoring checkpoint with %d GMR IDs, this QEV only supports %d. DMA "
            "operations to unsupported GMRs will fail.\n",
            count, kSVGAGMRs);
        count = kSVGAGMRs;
    }
    const bool asPages = svgaUser.shared->Has(SVGA_CAP_GMR2);
    for (uint32_t id = 0; id < count; id++) {
        Region* const region = &gmrs->regions[id];
        if (saving) {
            asPages ? SavePages(state, id, region) : SaveRuns(state, id, *region);
        } else if (asPages && Checkpoint_HasItem(state, {"GMR.numPages", id})) {
            if (!RestorePages(state, id, region)) {
                return CHECKPOINT_IO_ERROR;
            }
        } else if (Checkpoint_HasItem(state, {"GMR.numMappings", id})) {
            RestoreRuns(state, id, region);
        }
    }
    return CHECKPOINT_DONE;
}
