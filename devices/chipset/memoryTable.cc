// Building the table, step by step, and then growing it. Ranges count guest pages; sizes in MB
// count memory, without the holes.
#include "devices/chipset/memoryTable.h"

#include <algorithm>
#include <bit>
#include <map>
#include <utility>

#include "devices/chipset/chipset.h"
#include "devices/mainmem/mainMem.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/numa.h"

namespace {

using Ranges = std::vector<MemoryRange>;

constexpr uint8_t kFirmwareOwned = MEMORY_RANGE_VALID | MEMORY_RANGE_PRESENT;
constexpr uint8_t kMadePresent = MEMORY_RANGE_PRESENT | MEMORY_RANGE_STA;
constexpr uint8_t kUnassigned = 0xFF;
constexpr uint32_t kLastNode = 127;

constexpr uint32_t kMaxGranules = kMemoryTableEntries - 4;  // low memory and the holes take some
constexpr uint32_t kMinGranuleMB = 4;
constexpr uint32_t kMaxGranuleMB = 4096;
constexpr uint32_t kUsualGranuleMB = 1024;
constexpr uint32_t kMaxSizeMB = 8'372'224;
constexpr uint32_t kMaxGrowth = 1000;

constexpr uint64_t kConventionalPages = 0xA0;
constexpr uint64_t kLowSplitPPN = 256 * kMainMemPagesPerMB;

constexpr MainMemHoleKind kHoles[] = {MainMemHoleKind::PCI, MainMemHoleKind::HyperTransport};

template <typename Number>
Number RoundDown(Number value, Number unit) {
    return value / unit * unit;
}

// ---- What the configuration asks for -----------------------------------------------------------

struct Plan {
    uint32_t sizeMB = MainMem_GetSizeMB();
    uint32_t granuleMB = 0;  // 0: no hot add
    uint32_t maxMB = sizeMB;
    bool hotRemove = false;
    uint32_t fixedMB = sizeMB;  // what lies below can't be removed

    uint32_t numNodes = static_cast<uint32_t>(NUMA_GetNumNodes());
    bool newNodes = MemoryTable_AddsToNewNodes();
    bool spread = false;         // added memory goes to more than one node
    uint32_t numaGranuleMB = 0;  // 0: no NUMA
    uint8_t presentNode = 0;
    uint8_t futureNode = 0;
};

uint32_t ChooseGranuleMB() {
    if (!Chipset_PCIHoleRemap()) {
        Log("memoryHotplug: No PCI hole remapping.  Hot add and hot remove unsupported\n");
        return 0;
    }
    const auto granuleMB = static_cast<uint32_t>(GuestOS_ConfigGetInt32("memory.gransize"));
    if (!ConfigDB_GetBool(false, "mem.hotadd") || granuleMB < kMinGranuleMB) {
        return 0;
    }
    return std::has_single_bit(granuleMB) && granuleMB <= kMaxGranuleMB ? granuleMB
                                                                        : kUsualGranuleMB;
}

void PlanHotAdd(Plan* plan) {
    const auto holeMB = static_cast<uint32_t>(Chipset_GetPCIHoleStart() / kMainMemPagesPerMB);
    uint64_t maxMB = std::min(HWVersionQEV_GetMaxMemoryMB(), kMaxSizeMB);
    if (const auto wanted = static_cast<uint32_t>(ConfigDB_GetInt32(0, "memory.maxsize"));
        wanted >= kMinGranuleMB) {
        maxMB = std::min<uint64_t>(maxMB, wanted);
    }
    const auto growth = static_cast<uint32_t>(ConfigDB_GetInt32(16, "memory.maxgrow"));
    maxMB = std::min(maxMB, uint64_t{plan->sizeMB} * std::clamp(growth, 1u, kMaxGrowth));
    if (plan->sizeMB <= holeMB && GuestOS_ConfigGetBool("memory.noHotAddOver4GB")) {
        maxMB = std::min<uint64_t>(maxMB, holeMB);
    }
    plan->maxMB = std::max(RoundDown(static_cast<uint32_t>(maxMB), plan->granuleMB), plan->sizeMB);

    plan->hotRemove = ConfigDB_GetBool(false, "memory.hotremove");
    if (!plan->hotRemove) {
        return;
    }
    while (plan->maxMB / plan->granuleMB > kMaxGranules) {
        plan->granuleMB *= 2;
    }
    const uint32_t wholeMB = RoundDown(plan->sizeMB, plan->granuleMB);
    const uint32_t minMB =
        RoundDown(static_cast<uint32_t>(ConfigDB_GetInt32(0, "memory.minsize")), plan->granuleMB);
    const uint32_t fixedMB = minMB < wholeMB ? std::max(minMB, holeMB) : wholeMB;
    if (fixedMB != 0 && fixedMB < plan->sizeMB) {
        plan->fixedMB = fixedMB;
    }
}

// Ranges that are added later must hold whole granules, and all of them must fit into the table.
bool MemoryHotplug_NUMAGranOK(const Plan& plan, uint32_t granuleMB) {
    return granuleMB >= plan.granuleMB &&
           (plan.spread ? plan.maxMB : plan.sizeMB) / granuleMB <= kMaxGranules;
}

void PlanNodes(Plan* plan) {
    constexpr uint32_t kLargeMachineMB = 65536;
    constexpr uint32_t kLargeGranuleMB = 16384;
    plan->spread = HWVersionQEV_ConfigGetBool("numa.memory.hotadd");
    plan->futureNode = plan->spread ? kUnassigned : static_cast<uint8_t>(plan->numNodes - 1);
    plan->presentNode = plan->numNodes > 1 ? kUnassigned : 0;
    auto granuleMB = static_cast<uint32_t>(ConfigDB_GetInt32(0, "numa.memory.gransize"));
    if (granuleMB == 0) {
        const uint32_t limitMB = plan->sizeMB > kLargeMachineMB ? kLargeGranuleMB : kUsualGranuleMB;
        granuleMB = kMinGranuleMB;
        while (granuleMB < limitMB && !MemoryHotplug_NUMAGranOK(*plan, granuleMB)) {
            granuleMB *= 2;
        }
    }
    if (plan->sizeMB / granuleMB > kMaxGranules) {
        const uint32_t unitMB = std::max(plan->granuleMB, 1u);
        granuleMB =
            RoundDown((plan->sizeMB + kMaxGranules - 1) / kMaxGranules + unitMB - 1, unitMB);
    }
    plan->numaGranuleMB = granuleMB;
}

// ---- The ranges --------------------------------------------------------------------------------

void Append(Ranges* ranges, const MemoryRange& range) {
    if (range.firstPPN >= range.endPPN) {
        return;
    }
    if (ranges->size() < kMemoryTableEntries) {
        ranges->push_back(range);
    } else {
        Log("memoryHotplug: No slot available for memory %016lX-%016lX\n",
            range.firstPPN << kPageShift, range.endPPN << kPageShift);
    }
}

uint8_t FutureFlags(const Plan& plan) {
    return MEMORY_RANGE_VALID | (plan.hotRemove ? MEMORY_RANGE_REMOVABLE : 0);
}

// Some guests can't add memory right above what the firmware has reported, unless it comes in small
// ranges. Returns where these end.
uint64_t AppendFirstGranules(const Plan& plan, uint64_t top, uint64_t maxTop, Ranges* ranges) {
    constexpr uint64_t k64MB = 64 * kMainMemPagesPerMB;
    constexpr uint64_t k256MB = 256 * kMainMemPagesPerMB;
    const uint64_t granule = plan.granuleMB * kMainMemPagesPerMB;
    const uint64_t cap = top < Chipset_GetPCIHoleStart()
                             ? RoundDown(top, k256MB) + k256MB + k64MB
                             : RoundDown(top + k64MB - kMainMemPagesPerMB, k64MB);
    while (top < cap) {
        const uint64_t end = RoundDown(top + 2 * granule - 1, granule);
        if (end > maxTop) {
            break;
        }
        Append(ranges, {top, end, FutureFlags(plan), plan.futureNode});
        top = end;
    }
    return top;
}

Ranges ListRanges(const Plan& plan) {
    const uint64_t fixedTop = MemoryHotplug_MBToPages(plan.fixedMB);
    const uint64_t maxTop = MemoryHotplug_MBToPages(plan.maxMB);
    uint64_t top = MemoryHotplug_MBToPages(plan.sizeMB);
    Ranges ranges = {{0, kConventionalPages, kFirmwareOwned, 0}};
    Append(&ranges, {kMainMemPagesPerMB, std::min(fixedTop, kLowSplitPPN), kFirmwareOwned,
                     plan.presentNode});
    Append(&ranges, {kLowSplitPPN, fixedTop, kFirmwareOwned, plan.presentNode});
    Append(&ranges, {fixedTop, top, static_cast<uint8_t>(FutureFlags(plan) | kMadePresent),
                     plan.presentNode});
    if (plan.granuleMB != 0 && GuestOS_ConfigGetBool("memory.skipbios")) {
        top = AppendFirstGranules(plan, top, maxTop, &ranges);
    }
    Append(&ranges, {top, maxTop, FutureFlags(plan), plan.futureNode});
    return ranges;
}

Ranges CutHole(const Ranges& ranges, MainMemHole hole) {
    if (hole.numPages == 0) {
        return ranges;
    }
    Ranges cut;
    for (const MemoryRange& range : ranges) {
        MemoryRange below = range;
        MemoryRange above = range;
        below.endPPN = std::min(range.endPPN, hole.firstPPN);
        above.firstPPN = std::max(range.firstPPN, hole.firstPPN + hole.numPages);
        Append(&cut, below);
        Append(&cut, above);
    }
    return cut;
}

// Ranges are removed and given to nodes as a whole. When the table is full, the rest stay as they
// are.
Ranges SplitIntoGranules(const Ranges& ranges, uint64_t granule) {
    Ranges split;
    size_t spare = kMemoryTableEntries - ranges.size();
    bool warned = false;
    for (MemoryRange rest : ranges) {
        while (rest.IsRemovable() || rest.node == kUnassigned) {
            const uint64_t end = RoundDown(rest.firstPPN, granule) + granule;
            if (end >= rest.endPPN) {
                break;
            }
            if (spare == 0) {
                if (!std::exchange(warned, true)) {
                    Warning("memoryHotplug: Out of entries\n");
                }
                break;
            }
            spare--;
            split.push_back({rest.firstPPN, end, rest.flags, rest.node});
            rest.firstPPN = end;
        }
        split.push_back(rest);
    }
    return split;
}

// ---- Nodes -------------------------------------------------------------------------------------

std::vector<MemoryRange*> Unassigned(Ranges* ranges, bool present) {
    std::vector<MemoryRange*> found;
    for (MemoryRange& range : *ranges) {
        if (range.node == kUnassigned && range.IsPresent() == present) {
            found.push_back(&range);
        }
    }
    return found;
}

void LogEmptyNodes(const std::vector<MemoryRange*>& ranges, uint32_t numNodes) {
    uint64_t empty = numNodes >= 64 ? UINT64_MAX : (uint64_t{1} << numNodes) - 1;
    for (const MemoryRange* range : ranges) {
        empty &= range->node < 64 ? ~(uint64_t{1} << range->node) : UINT64_MAX;
    }
    if (empty != 0 && !ranges.empty()) {
        Log("%s: empty nodes: %#lx\n", "MemoryHotplugDistributeNUMAEntries", empty);
    }
}

// Each node gets its share in one piece; the first ones get what is left over.
void DistributePresent(const Plan& plan, const std::vector<MemoryRange*>& ranges) {
    uint64_t totalMB = 0;
    for (const MemoryRange* range : ranges) {
        totalMB += range->NumPages() / kMainMemPagesPerMB;
    }
    const uint64_t granules = (totalMB + 1) / plan.numaGranuleMB;  // the first MB is node 0's
    const auto quotaMB = [&](uint32_t node) {
        return (granules / plan.numNodes + (node < granules % plan.numNodes)) * plan.numaGranuleMB;
    };
    uint32_t node = 0;
    uint64_t filledMB = 1;
    for (MemoryRange* range : ranges) {
        const uint64_t sizeMB = range->NumPages() / kMainMemPagesPerMB;
        const bool isFull =
            range != ranges.front() &&
            (filledMB >= quotaMB(node) || (node == 0 && filledMB + sizeMB / 2 > quotaMB(node)));
        if (isFull && node + 1 < plan.numNodes) {
            node++;
            filledMB = 0;
        }
        range->node = static_cast<uint8_t>(node);
        filledMB += sizeMB;
    }
    LogEmptyNodes(ranges, plan.numNodes);
}

// New nodes get as much as the first one has.
void DistributeToNewNodes(const Plan& plan, const Ranges& all,
                          const std::vector<MemoryRange*>& ranges) {
    uint64_t firstNodePages = 0;
    for (const MemoryRange& range : all) {
        firstNodePages += range.IsPresent() && range.node == 0 ? range.NumPages() : 0;
    }
    const uint64_t granule = plan.numaGranuleMB * kMainMemPagesPerMB;
    const uint64_t quota = RoundDown(firstNodePages, granule) + granule;
    uint32_t node = plan.numNodes;
    uint64_t filled = 0;
    for (MemoryRange* range : ranges) {
        range->node = static_cast<uint8_t>(std::min(node, kLastNode));
        if ((filled += range->NumPages()) >= quota) {
            node++;
            filled = 0;
        }
    }
}

void MemoryHotplug_DistributeNUMA(const Plan& plan, Ranges* ranges) {
    DistributePresent(plan, Unassigned(ranges, true));
    const std::vector<MemoryRange*> future = Unassigned(ranges, false);
    if (plan.newNodes) {
        DistributeToNewNodes(plan, *ranges, future);
        return;
    }
    for (size_t i = 0; i < future.size(); i++) {
        future[i]->node = static_cast<uint8_t>(i % plan.numNodes);
    }
    LogEmptyNodes(future, plan.numNodes);
}

}  // namespace

MemoryTable MemoryHotplug_BuildTable() {
    Plan plan = {.granuleMB = ChooseGranuleMB()};
    if (plan.granuleMB != 0) {
        PlanHotAdd(&plan);
    }
    if (plan.newNodes || plan.numNodes > 1) {
        PlanNodes(&plan);
    }
    const uint64_t maxTop = MemoryHotplug_MBToPages(plan.maxMB);
    Ranges ranges = ListRanges(plan);
    if (Chipset_PCIHoleRemap()) {
        for (const MainMemHoleKind kind : kHoles) {
            ranges = CutHole(ranges, MainMem_GetHole(kind, maxTop));
        }
    }
    const uint32_t unitMB =
        plan.hotRemove || plan.numaGranuleMB == 0 ? plan.granuleMB : plan.numaGranuleMB;
    std::erase_if(ranges, [=](const MemoryRange& range) {
        return !range.IsPresent() && range.NumPages() < unitMB * kMainMemPagesPerMB;
    });
    if (plan.hotRemove || plan.numaGranuleMB != 0) {
        ranges = SplitIntoGranules(ranges, unitMB * kMainMemPagesPerMB);
    }
    // Each addition splits a range, and the guest has devices only for the entries that it has
    // seen.
    if (plan.granuleMB != 0 && !plan.hotRemove && !(plan.numNodes > 1 && plan.spread)) {
        const uint64_t end = ranges.back().endPPN;
        const size_t spares = (plan.maxMB - plan.fixedMB) / plan.granuleMB;
        ranges.resize(std::min(ranges.size() + spares, kMemoryTableEntries),
                      {end, end, MEMORY_RANGE_VALID, plan.futureNode});
    }
    if (plan.numaGranuleMB != 0) {
        MemoryHotplug_DistributeNUMA(plan, &ranges);
    }
    return {.ranges = std::move(ranges), .granuleMB = plan.granuleMB, .maxMB = plan.maxMB};
}

uint64_t MemoryHotplug_MBToPages(uint32_t sizeMB) {
    uint64_t end = sizeMB * kMainMemPagesPerMB;
    if (Chipset_PCIHoleRemap()) {
        for (const MainMemHoleKind kind : kHoles) {
            end += MainMem_GetHole(kind, end).numPages;
        }
    }
    return end;
}

uint32_t MemoryHotplug_PagesToMB(uint64_t endPPN) {
    uint64_t numPages = endPPN;
    if (Chipset_PCIHoleRemap()) {
        for (const MainMemHoleKind kind : kHoles) {
            const MainMemHole hole = MainMem_GetHole(kind, endPPN);
            numPages -= std::min(hole.numPages, endPPN - hole.firstPPN);
        }
    }
    return static_cast<uint32_t>(numPages / kMainMemPagesPerMB);
}

bool MemoryTable_AddsToNewNodes() {
    return HWVersionQEV_ConfigGetBool("numa.hotadd.newNode") && NUMA_AllowHotadd();
}

uint64_t MemoryTable_GetPresentEnd(const MemoryTable& table) {
    const auto future = std::ranges::find_if_not(table.ranges, &MemoryRange::IsPresent);
    return future == table.ranges.begin() ? 0 : (future - 1)->endPPN;
}

std::vector<uint32_t> MemoryTable_Grow(MemoryTable* table, uint64_t endPPN) {
    Ranges& ranges = table->ranges;
    const uint64_t granule = table->granuleMB * kMainMemPagesPerMB;
    std::vector<uint32_t> added;
    for (uint32_t i = 0; i < ranges.size() && ranges[i].firstPPN < endPPN; i++) {
        const MemoryRange range = ranges[i];
        if (range.IsPresent() || range.NumPages() == 0) {
            continue;
        }
        if (range.endPPN > endPPN) {
            if (range.IsRemovable() || endPPN - range.firstPPN < granule ||
                range.endPPN - endPPN < granule) {
                break;
            }
            // The upper part takes the place of a spare entry, if there is one.
            const bool dropsLast =
                ranges.back().NumPages() == 0 || ranges.size() == kMemoryTableEntries;
            ranges.insert(ranges.begin() + i + 1, {endPPN, range.endPPN, range.flags, range.node});
            if (dropsLast) {
                ranges.pop_back();
            }
            ranges[i].endPPN = endPPN;
        }
        ranges[i].flags |= kMadePresent;
        added.push_back(i);
    }
    return added;
}

void MemoryHotplug_LogNodes(const MemoryTable& table) {
    struct Pages {
        uint64_t present = 0;
        uint64_t all = 0;
    };
    std::map<uint32_t, Pages> nodes;
    Pages total;
    uint32_t lastNode = 0;
    for (const MemoryRange& range : table.ranges) {
        for (Pages* pages : {&nodes[range.node], &total}) {
            pages->present += range.IsPresent() ? range.NumPages() : 0;
            pages->all += range.NumPages();
        }
        lastNode = std::max<uint32_t>(lastNode, range.IsPresent() ? range.node : 0);
    }
    const auto percent = [](uint64_t part, uint64_t whole) {
        return static_cast<int>(whole == 0 ? 0 : part * 100 / whole);
    };
    for (uint32_t node = 0; node <= lastNode; node++) {
        const Pages& pages = nodes[node];
        Log("memoryHotplug: Node %x: Present: %ld MB (%d %%) Size:%ld MB (%d %%)\n", node,
            pages.present / kMainMemPagesPerMB, percent(pages.present, total.present),
            pages.all / kMainMemPagesPerMB, percent(pages.all, total.all));
    }
}
