// The monitor's calls about its own memory.
#include <cstdint>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/vprobe/fire.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kReclaimPages = 0xfffff;
constexpr uint64_t kLastMPN = 0x3ffffffffc;

void KeepOutOfDumps(UserCallBlock* block) {
    const uint32_t page = *block->As<uint32_t>();
    VERIFY(page < kMonitorPages);
    theMonitor->vcpus[static_cast<size_t>(QEV_GetCurrentVCPU())].noDump.set(page);
}
USER_CALL(USERCALL_KEEP_OUT_OF_DUMPS, UserCallVMLock::Free, KeepOutOfDumps);

// The monitor has taken over: it has its own copies of what it was started from. Unmapping a region
// unlocks its pages and settles its account.
void ReleaseBootPages(UserCallBlock*) {
    for (std::byte** const region : {&theMonitor->codeAndData, &theMonitor->loaderPages}) {
        if (*region != nullptr) {
            Mem_Unmap(*region);
            *region = nullptr;
        }
    }
    theMonitor->nextLoaderPage = nullptr;
    OvhdMem_SetPagesReserved(OvhdUser_MonNuma, 0);
    OvhdMem_SetPagesReserved(OvhdUser_MonWiredNuma, 0);
}
USER_CALL(USERCALL_RELEASE_BOOT_PAGES, UserCallVMLock::Held, ReleaseBootPages);

void LogMemInfo() {
    VMMonMemInfo info = {.numVMs = kVMMonMaxVMs};
    if (VMMon_GetMemInfo(&info)) {
        Log("AnonPageFail: %u machines, %u pages locked of %u.\n", info.numVMs, info.lockedPages,
            info.maxLockedPages);
    }
}

void AllocatePage(UserCallBlock* block) {
    uint64_t* const result = block->As<uint64_t>();
    uint64_t mpn = kMonitorNoMPN;
    if (VMMon_AllocLockedPages(&mpn, 1, false) < 1) {
        MemServices_Request(MEM_SERVICES_RELEASE, kReclaimPages, true);
        LogMemInfo();
        if (VMMon_AllocLockedPages(&mpn, 1, true) < 1) {
            mpn = kMonitorNoMPN;
        }
    }
    *result = mpn;
    if (mpn > kLastMPN) {
        Panic("Unable to allocate locked memory. Aborting the virtual machine.\n");
    }
    MemSched_PagesAllocated(1);
    VProbe_FireStatic(VProbeStatic::AllocAnonPage, mpn);
}
USER_CALL(USERCALL_ALLOCATE_PAGE, UserCallVMLock::Held, AllocatePage);

void FreeSharedTables(UserCallBlock*) {
    if (theMonitor->sharedTables == nullptr) {
        return;
    }
    auto& tables = theMonitor->vcpus[0].tables;
    for (uint32_t slot = kMonitorSharedSlot; slot < kMonitorSlots; slot++) {
        tables[slot] = nullptr;
    }
    Mem_Unmap(theMonitor->sharedTables);
    theMonitor->sharedTables = nullptr;
}
USER_CALL(USERCALL_FREE_SHARED_TABLES, UserCallVMLock::Free, FreeSharedTables);

}  // namespace
