// The guest's main memory: from address 0 on, and what doesn't fit below the devices' addresses,
// from 3 GiB on, follows at 4 GiB.
#include <sys/mman.h>

#include <algorithm>
#include <cstddef>

#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/screen.h"
#include "qev/main/memory/mem.h"
#include "qev/main/memory/ovhdMem.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/memory/physMemHandle.h"
#include "vmcore/qev/main/sharedArea.h"

namespace {

constexpr uint64_t kHoleStart = 0xC0000;  // GPPNs
constexpr uint64_t kHoleEnd = 0x100000;

uint64_t NumPages() { return uint64_t{MainMem_GetSizeMB()} * 256; }

}  // namespace

PENDING uint64_t MainMem_GetTopPage() {
    const uint64_t numPages = NumPages();
    return numPages - 1 + (numPages > kHoleStart ? kHoleEnd - kHoleStart : 0);
}
PENDING bool SVGA_IsThreadAlive() { return false; }
PENDING void SVGA_SyncPhysMem() {}
PENDING uint32_t TXT_GetProtectedRange() { return 0; }
PENDING uint64_t pmemSize = 0;

namespace {

// "mainMem"
struct MainMemShared {
    struct Hole {
        uint64_t firstGPPN;
        uint64_t numPages;
    };
    uint64_t lastAddress;
    uint64_t numPages;
    uint32_t region;
    uint32_t numHoles;
    Hole holes[2];
};
static_assert(sizeof(MainMemShared) == 56);

uint8_t* PagesAt(void* memory, uint64_t page) {
    return static_cast<uint8_t*>(memory) + page * kPageSize;
}

uint64_t LengthOf(const PhysMemMapRecord& record) {
    uint64_t pages = 0;
    for (const PhysMemExtent& extent : record.Extents()) {
        pages += extent.numPages;
    }
    return pages * kPageSize;
}

// Shows pages that are apart a second time, side by side.
uint8_t* Map(const PhysMemMapRecord& record, void* memory) {
    if (record.numExtents == 1) {
        return PagesAt(memory, record.extent.firstPage);
    }
    const uint64_t length = LengthOf(record);
    void* const start = length == 0
                            ? MAP_FAILED
                            : mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED) {
        return PhysMem_ErrorAddress(PHYSMEM_ERROR_MAP);
    }
    auto* next = static_cast<uint8_t*>(start);
    for (const PhysMemExtent& extent : record.Extents()) {
        const uint64_t size = extent.numPages * kPageSize;
        // An old size of 0 leaves a shared mapping where it is and makes another.
        if (mremap(PagesAt(memory, extent.firstPage), 0, size, MREMAP_MAYMOVE | MREMAP_FIXED,
                   next) == MAP_FAILED) {
            munmap(start, length);
            return PhysMem_ErrorAddress(PHYSMEM_ERROR_MAP);
        }
        next += size;
    }
    return static_cast<uint8_t*>(start);
}

void Unmap(const PhysMemMapRecord& record, void*) {
    if (record.numExtents != 1) {
        munmap(record.address, LengthOf(record));
    }
}

bool MainMem_PowerOn() {
    const uint64_t numPages = NumPages();
    void* const memory = Mem_Map(OvhdUser_MainMem, numPages * kPageSize, nullptr, MEM_SHARED);
    if (memory == nullptr ||
        PhysMem_CreateMemRegion(numPages, PHYSMEM_REGION_NO_VM_LOCK | PHYSMEM_REGION_MAIN_MEMORY,
                                "MainMem", memory, OvhdUser_MainMem) != kPhysMemMainMemory) {
        Msg_AppendFormatted("@&!*@*@(msg.mainMem.allocFailed)Failed to allocate main memory.\n");
        return false;
    }
    physMemRegionsQEV[kPhysMemMainMemory].functions.map = Map;
    physMemRegionsQEV[kPhysMemMainMemory].functions.unmap = Unmap;
    auto* const shared = SharedArea_GetPerVM<MainMemShared>("mainMem");
    *shared = {
        .lastAddress = (MainMem_GetTopPage() + 1) * kPageSize - 1,
        .numPages = numPages,
        .region = kPhysMemMainMemory,
        .numHoles = 0,
        .holes = {{UINT64_MAX, 0}, {UINT64_MAX, 0}},
    };
    const uint64_t low = std::min(numPages, kHoleStart);
    PhysMem_MapRegionRange(kPhysMemMainMemory, 0, kPhysMemAllVCPUs, 0, low,
                           PHYSMEM_PRIORITY_MAIN_MEMORY);
    if (numPages > low) {
        shared->numHoles = 1;
        shared->holes[0] = {kHoleStart, kHoleEnd - kHoleStart};
        PhysMem_MapRegionRange(kPhysMemMainMemory, kHoleEnd, kPhysMemAllVCPUs, low, numPages - low,
                               PHYSMEM_PRIORITY_MAIN_MEMORY);
    }
    return true;
}

}  // namespace

POWERON_ROW(67, "MainMem", MainMem_PowerOn, nullptr);
