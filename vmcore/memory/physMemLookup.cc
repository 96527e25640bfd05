// The tables that say which page of which region a guest-physical page shows.
//
// They are made under "physMemLock" and read without it. There are two global tables: the one that
// the generation's lowest bit names is read while the other is written, and publishing a table is
// one store of the next generation. A reader that was overtaken twice sees that the generation has
// changed and looks again. Each thread keeps the last run that it found, with the generation that
// it belongs to.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>

#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "qev/main/vm.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/memory/physMemInt.h"
#include "vmcore/sharedArea.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/physMem"

std::atomic<uint64_t> physMemGeneration = 1;
constinit thread_local PhysMemRunInfo physMemFoundRun = {};  // no table has generation 0

namespace {

constexpr uint32_t kHole = PHYSMEM_RUN_HOLE | PHYSMEM_RUN_PROTECTED;
constexpr uint32_t kVCPUOnly = PHYSMEM_PRIORITY_VCPU_ONLY;
constexpr int32_t kNoVCPU = INT32_MAX;  // sees what only virtual CPUs see, but nothing of its own
constexpr uint32_t kAnywhere = UINT32_MAX;
constexpr size_t kGlobalRuns = std::size(PhysMemGlobalTable{}.runs);

struct ProtectedRange {
    uint64_t first;  // BPNs; all ones when free
    uint64_t last;
};
constexpr ProtectedRange kFree = {UINT64_MAX, UINT64_MAX};
constexpr size_t kProtectedRanges = 64;

// Guarded by "physMemLock", but for what the top of this file says of tables. A constructor would
// touch all of its memory in every process.
constinit struct {
    PhysMemGlobalTable tables[2];
    // The BPNs of the aperture, with all bits turned round: most machines never use it, and zeros
    // take no memory.
    std::atomic<uint64_t> gart[kPhysMemGartSlots];
    size_t gartSlots;  // that the aperture has; the others show nothing
    ProtectedRange protectedRanges[kProtectedRanges];
} physMemQEV = {};

// ---- Which mapping is seen ---------------------------------------------------------------------

bool Applies(const PhysMemMapping& mapping, int32_t vcpu) {
    if (!mapping.inUse) {
        return false;
    }
    if (mapping.Priority() == kVCPUOnly) {
        return vcpu != kPhysMemAllVCPUs;
    }
    return vcpu == kPhysMemAllVCPUs ? !mapping.isPrivate && mapping.vcpu == kPhysMemAllVCPUs
                                    : mapping.vcpu == vcpu || mapping.region == kPhysMemBusError;
}

void WarnOfOverlap(const PhysMemMapping& a, const PhysMemMapping& b, int32_t vcpu) {
    static uint32_t times = 0;
    WarningThrottled(&times,
                     "Memory regions %s (%#lx000, %#lx000) and %s (%#lx000, %#lx000) overlap "
                     "(%#x000 %#x000).vcpu %#x, vpcuId = %#x\n",
                     "", a.first, a.last, "", b.first, b.last, a.key, b.key,
                     static_cast<uint32_t>(a.vcpu), static_cast<uint32_t>(vcpu));
}

// Never null: the page of ones is mapped everywhere.
const PhysMemMapping* Winner(uint64_t gppn, int32_t vcpu) {
    const PhysMemMapping* winner = nullptr;
    for (uint32_t slot = 0; slot < physMemMappings.highWater; slot++) {
        const PhysMemMapping& mapping = physMemMappings.slots[slot];
        if (!Applies(mapping, vcpu) || !mapping.Contains(gppn)) {
            continue;
        }
        if (winner != nullptr && winner->Priority() == mapping.Priority()) {
            WarnOfOverlap(*winner, mapping, vcpu);
        }
        if (winner == nullptr || mapping.key > winner->key) {
            winner = &mapping;
        }
    }
    VERIFY(winner != nullptr);
    return winner;
}

const ProtectedRange* ProtectedRangeOf(uint64_t bpn) {
    const auto* range = std::ranges::find_if(
        physMemQEV.protectedRanges,
        [&](const ProtectedRange& r) { return r.first <= bpn && bpn <= r.last; });
    return range == std::end(physMemQEV.protectedRanges) ? nullptr : range;
}

bool ShowsMemory(const PhysMemMapping& mapping) {
    return mapping.region != kPhysMemBusError && mapping.region != kPhysMemGartRegion;
}

uint64_t DeltaOf(const PhysMemMapping& mapping) {
    return PhysMem_BPN(mapping.region, 0) - mapping.base;
}

// The last GPPN from `gppn` on that shows `winner` in the same way.
uint64_t RunEnd(uint64_t gppn, const PhysMemMapping& winner, int32_t vcpu) {
    uint64_t end = winner.last;
    for (uint32_t slot = 0; slot < physMemMappings.highWater; slot++) {
        const PhysMemMapping& mapping = physMemMappings.slots[slot];
        if (Applies(mapping, vcpu) && mapping.first > gppn && mapping.key > winner.key) {
            end = std::min(end, mapping.first - 1);
        }
    }
    if (ShowsMemory(winner)) {
        const uint64_t delta = DeltaOf(winner);
        const uint64_t first = gppn + delta;
        for (const ProtectedRange& range : physMemQEV.protectedRanges) {
            if (range.first > first && range.first <= end + delta) {
                end = range.first - 1 - delta;
            } else if (range.first <= first && first <= range.last) {
                end = std::min(end, range.last - delta);
            }
        }
    }
    return end;
}

uint32_t SlotOf(const PhysMemMapping& mapping) {
    return static_cast<uint32_t>(&mapping - physMemMappings.slots.data());
}

// The run without its end.
PhysMemRun DescribeRun(uint64_t gppn, const PhysMemMapping& winner) {
    PhysMemRun run = {.last = 0, .flags = SlotOf(winner), .reserved = 0, .delta = 0};
    if (winner.region == kPhysMemBusError) {
        run.flags |= kHole;
    } else if (winner.region == kPhysMemGartRegion) {
        run.flags |= PHYSMEM_RUN_GART;
        run.delta = winner.base;
    } else {
        run.delta = DeltaOf(winner);
        if (ProtectedRangeOf(gppn + run.delta) != nullptr) {
            run.flags |= PHYSMEM_RUN_PROTECTED;
        }
    }
    return run;
}

template <size_t capacity>
void Clear(PhysMemLookupTable<capacity>* table) {
    table->count = 0;
    table->before = {.last = UINT64_MAX, .flags = 0, .reserved = 0, .delta = 0};
}

// ---- The aperture ------------------------------------------------------------------------------

uint64_t BPNOf(const std::atomic<uint64_t>& gartSlot) {
    return gartSlot.load(std::memory_order_relaxed) ^ kPhysMemNoBPN;
}

bool GartShowsMainMemory() {
    return std::ranges::any_of(physMemQEV.gart, [](const std::atomic<uint64_t>& slot) {
        return BPNOf(slot) >> 32 == kPhysMemMainMemory;
    });
}

// Device addresses are translated either by the IOMMU or by the aperture.
void EnterGart(PhysMemRun* run) {
    if ((*physMemDmaExtEnabled & PHYSMEM_DMA_REMAPPING) != 0) {
        static bool warned = false;
        if (!warned && GartShowsMainMemory()) {
            warned = true;
            Warning("Warning: DMAR and the GART are incompatible.  Disabling the GART\n");
        }
        run->flags = (run->flags & PHYSMEM_RUN_MAPPING) | kHole;
        run->delta = 0;
        thePhysMem->gartDisabled = true;
        return;
    }
    thePhysMem->gartInUse = true;
    if (thePhysMem->gartDisabled) {
        thePhysMem->gartDisabled = false;
        thePhysMem->gartChanged = true;
    }
}

// ---- Global tables -----------------------------------------------------------------------------

// Words of a table may be read while they are written.
template <typename Word>
void Store(Word* word, Word value) {
    __atomic_store_n(word, value, __ATOMIC_RELEASE);
}
template <typename Word>
Word Load(const Word* word) {
    return __atomic_load_n(word, __ATOMIC_ACQUIRE);
}

PhysMemGlobalTable& CurrentTable() {
    return physMemQEV.tables[physMemGeneration.load(std::memory_order_relaxed) % 2];
}

void Publish(const PhysMemGlobalTable& built) {
    const uint64_t next = physMemGeneration.load(std::memory_order_relaxed) + 1;
    PhysMemGlobalTable& table = physMemQEV.tables[next % 2];
    table.before = built.before;
    table.anyPrivate = built.anyPrivate;
    for (uint32_t i = 0; i < built.count; i++) {
        Store(&table.runs[i].last, built.runs[i].last);
        Store(&table.runs[i].flags, built.runs[i].flags);
        Store(&table.runs[i].delta, built.runs[i].delta);
    }
    Store(&table.count, built.count);
    physMemGeneration.store(next, std::memory_order_release);
}

// False when the table has changed meanwhile.
bool FindRun(uint64_t gppn, PhysMemRunInfo* found) {
    found->generation = physMemGeneration.load(std::memory_order_acquire);
    const PhysMemGlobalTable& table = physMemQEV.tables[found->generation % 2];
    const uint32_t count = std::min<uint32_t>(Load(&table.count), kGlobalRuns);
    uint32_t low = 0;
    for (uint32_t high = count; low < high;) {
        const uint32_t middle = (low + high) / 2;
        if (Load(&table.runs[middle].last) < gppn) {
            low = middle + 1;
        } else {
            high = middle;
        }
    }
    found->first = low == 0 ? 0 : Load(&table.runs[low - 1].last) + 1;
    if (low == count) {  // beyond all that is mapped
        found->last = UINT64_MAX;
        found->flags = kHole;
        found->delta = 0;
    } else {
        found->last = Load(&table.runs[low].last);
        found->flags = Load(&table.runs[low].flags);
        found->delta = Load(&table.runs[low].delta);
    }
    return physMemGeneration.load(std::memory_order_relaxed) == found->generation;
}

// ---- Tables of virtual CPUs --------------------------------------------------------------------

PhysMemLocalMaps* LocalMaps(int32_t vcpu) {
    return SharedArea_GetPerVCPU<PhysMemLocalMaps>(vcpu, "physMemLocalMapsQEV");
}

// Its private mapping, where that is seen.
const PhysMemMapping* SeenPrivateMapping(int32_t vcpu) {
    const int32_t slot = physMemMappings.privateSlots[static_cast<size_t>(vcpu)];
    if (slot < 0) {
        return nullptr;
    }
    const PhysMemMapping& mapping = physMemMappings.slots[static_cast<size_t>(slot)];
    return mapping.key > Winner(mapping.first, kPhysMemAllVCPUs)->key ? &mapping : nullptr;
}

void BuildOverlay(const PhysMemMapping* mapping, PhysMemLookupTable<3>* overlay) {
    Clear(overlay);
    const auto add = [&](uint64_t last, uint32_t flags, uint64_t delta) {
        overlay->runs[overlay->count++] = {last, flags, 0, delta};
    };
    if (mapping != nullptr) {
        if (mapping->first > 0) {
            add(mapping->first - 1, PHYSMEM_RUN_USE_GLOBAL, 0);
        }
        add(mapping->last, SlotOf(*mapping), DeltaOf(*mapping));
    }
    if (mapping == nullptr || mapping->last < kPhysMemLastGPPN) {
        add(kPhysMemLastGPPN, PHYSMEM_RUN_USE_GLOBAL, 0);
    }
}

void BuildLocalLookup(int32_t vcpu, PhysMemLookupTable<53>* table) {
    Clear(table);
    uint64_t end;
    for (uint64_t gppn = 0;; gppn = end + 1) {
        const PhysMemMapping* winner = Winner(gppn, vcpu);
        end = RunEnd(gppn, *winner, vcpu);
        PhysMemRun run = DescribeRun(gppn, *winner);
        if (winner->vcpu != vcpu && winner->Priority() != kVCPUOnly) {
            run.flags = PHYSMEM_RUN_USE_GLOBAL;
            run.delta = 0;
        }
        run.last = end;
        if (run.flags == PHYSMEM_RUN_USE_GLOBAL && table->count != 0 &&
            table->runs[table->count - 1].flags == PHYSMEM_RUN_USE_GLOBAL) {
            table->runs[table->count - 1].last = end;
        } else {
            if (table->count == std::size(table->runs)) {
                Panic("PhysMem: creating too many vcpu lookups.\n");
            }
            table->runs[table->count++] = run;
        }
        if (end > thePhysMem->topGPPN) {
            break;
        }
    }
}

// Where the virtual CPU sees the registers of its local APIC.
uint32_t LapicPage(const PhysMemLookupTable<3>& overlay) {
    const uint32_t lapicRegion = lapicPtrs[0]->regionIndex;
    uint64_t first = 0;
    for (uint32_t i = 0; i < overlay.count && lapicRegion != 0; i++) {
        const PhysMemRun& run = overlay.runs[i];
        if (run.flags != PHYSMEM_RUN_USE_GLOBAL && (first + run.delta) >> 32 == lapicRegion) {
            return static_cast<uint32_t>(first);
        }
        first = run.last + 1;
    }
    return kAnywhere;
}

void CompareVCPUs() {
    bool uniform = true;
    bool anyPrivate = false;
    uint32_t previousPage = 0;
    for (int32_t vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        const PhysMemLocalMaps* maps = LocalMaps(vcpu);
        const uint32_t page = LapicPage(maps->overlay);
        const bool isX2APIC = lapicPtrs[vcpu]->x2apic != 0;
        if (vcpu > 0 &&
            ((!isX2APIC && page != previousPage) || isX2APIC != (lapicPtrs[0]->x2apic != 0))) {
            uniform = false;
        }
        previousPage = page;
        anyPrivate = anyPrivate || maps->overlay.count > 1 || maps->lookup.count > 1;
    }
    thePhysMem->uniformVCPUs = uniform && theCurrentVM->numVCPUs > 0;
    CurrentTable().anyPrivate = anyPrivate;
}

// ---- Protected pages ---------------------------------------------------------------------------

void SortProtectedRanges(bool merge) {
    auto& ranges = physMemQEV.protectedRanges;
    std::ranges::sort(ranges, {}, &ProtectedRange::first);
    if (!merge) {
        return;
    }
    ProtectedRange* kept = ranges;
    for (ProtectedRange* range = ranges + 1; range != std::end(ranges); range++) {
        if (range->first <= kept->last && range->first != UINT64_MAX) {
            kept->last = std::max(kept->last, range->last);
            *range = kFree;
        } else {
            kept = range;
        }
    }
    std::ranges::sort(ranges, {}, &ProtectedRange::first);
}

void AddProtectedRange(const ProtectedRange& added) {
    auto& ranges = physMemQEV.protectedRanges;
    auto* range = std::ranges::find(ranges, UINT64_MAX, &ProtectedRange::first);
    VERIFY(range != std::end(ranges));
    *range = added;
}

bool RemoveProtectedRange(const ProtectedRange& removed) {
    bool changed = false;
    for (ProtectedRange& range : physMemQEV.protectedRanges) {
        if (range.first == UINT64_MAX || range.last < removed.first || removed.last < range.first) {
            continue;
        }
        changed = true;
        const ProtectedRange old = range;
        range = kFree;
        if (old.first < removed.first) {
            range = {old.first, removed.first - 1};
        }
        if (removed.last < old.last) {
            const ProtectedRange rest = {removed.last + 1, old.last};
            if (range.first == UINT64_MAX) {
                range = rest;
            } else {
                AddProtectedRange(rest);
            }
        }
    }
    return changed;
}

}  // namespace

void PhysMemLookup_PowerOn() {
    std::ranges::fill(physMemQEV.protectedRanges, kFree);
    PhysMemFillGart({});
}

void PhysMemLookup_PowerOff() {
    PhysMemGlobalTable empty;
    Clear(&empty);
    empty.anyPrivate = false;
    Publish(empty);
}

void PhysMemBuildGlobalLookups() {
    PhysMemGlobalTable table;
    Clear(&table);
    table.anyPrivate = false;
    thePhysMem->gartInUse = false;
    uint64_t end;
    for (uint64_t gppn = 0;; gppn = end + 1) {
        const PhysMemMapping* winner = Winner(gppn, kPhysMemAllVCPUs);
        end = RunEnd(gppn, *winner, kPhysMemAllVCPUs);
        if (table.count == kGlobalRuns) {
            Panic("PhysMem: creating too many Global lookups.\n");
        }
        PhysMemRun& run = table.runs[table.count++];
        run = DescribeRun(gppn, *winner);
        run.last = end;
        if (winner->region == kPhysMemGartRegion) {
            EnterGart(&run);
        }
        if (end > thePhysMem->topGPPN) {
            break;
        }
    }
    Publish(table);
    PhysMemBuildVCPULookups(kPhysMemAllVCPUs);
    thePhysMem->gartChangedPublished = thePhysMem->gartChanged;
    thePhysMem->gartChanged = false;
}

void PhysMemBuildVCPULookups(int32_t vcpu) {
    for (int32_t v = 0; v < theCurrentVM->numVCPUs; v++) {
        if (vcpu == kPhysMemAllVCPUs || v == vcpu) {
            PhysMemLocalMaps* maps = LocalMaps(v);
            const PhysMemMapping* mapping = SeenPrivateMapping(v);
            BuildOverlay(mapping, &maps->overlay);
            BuildLocalLookup(mapping != nullptr ? v : kNoVCPU, &maps->lookup);
        }
    }
    CompareVCPUs();
}

bool PhysMemProtectPages(uint64_t firstBPN, uint64_t numPages, bool add) {
    if (numPages == 0) {
        return false;
    }
    const ProtectedRange range = {firstBPN, firstBPN + numPages - 1};
    if (add) {
        AddProtectedRange(range);
    } else if (!RemoveProtectedRange(range)) {
        return false;
    }
    SortProtectedRanges(add);
    return true;
}

void PhysMemFillGart(std::span<const uint64_t> bpns) {
    VERIFY(bpns.size() <= kPhysMemGartSlots);
    const size_t changed = std::max(bpns.size(), physMemQEV.gartSlots);
    for (size_t slot = 0; slot < changed; slot++) {
        const uint64_t bpn = slot < bpns.size() ? bpns[slot] : kPhysMemNoBPN;
        physMemQEV.gart[slot].store(bpn ^ kPhysMemNoBPN, std::memory_order_relaxed);
    }
    physMemQEV.gartSlots = bpns.size();
}

void PhysMemCopyGlobalTable(uint64_t page, uint8_t* destination) {
    constexpr uint64_t kSize = sizeof(PhysMemGlobalTable);
    memset(destination, 0, kPageSize);
    if (page < (kSize + kPageSize - 1) / kPageSize) {
        const uint64_t offset = page * kPageSize;
        memcpy(destination, reinterpret_cast<const uint8_t*>(&CurrentTable()) + offset,
               std::min(kPageSize, kSize - offset));
    }
}

// A slot without a page has all ones.
void PhysMemCopyGart(uint64_t page, uint8_t* destination) {
    constexpr uint64_t kSize = kPhysMemGartSlots * kPhysMemGartSlotSize;
    memset(destination, 0, kPageSize);
    if (page >= kSize / kPageSize) {
        return;
    }
    for (uint64_t i = 0; i < kPageSize; i++) {
        const uint64_t offset = page * kPageSize + i;
        const uint64_t bpn = BPNOf(physMemQEV.gart[offset / kPhysMemGartSlotSize]);
        destination[i] = static_cast<uint8_t>(bpn >> 8 * (offset % kPhysMemGartSlotSize));
    }
}

void PhysMemSearchRun(uint64_t gppn, PhysMemRunInfo* found) {
    while (!FindRun(gppn, found)) {
    }
}

uint64_t PhysMemGartBPN(uint64_t slot) {
    return slot < kPhysMemGartSlots ? BPNOf(physMemQEV.gart[slot]) : kPhysMemNoBPN;
}
