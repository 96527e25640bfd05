// The pages of regions, and what guest memory and the memory scheduler share.
#include "vmcore/memory/busMem.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/busmem_user"

PhysMemPageRef* busmemBalloonPageList = nullptr;
std::atomic<uint8_t*> busmemTraceBitmap = nullptr;

namespace {

constexpr uint16_t kBalloonPort = 0x5670;
constexpr uint32_t kFirstLowIndex = 2;
constexpr uint32_t kFirstIndex = 67;
constexpr uint64_t kPagesPerMB = 256;

// Written while the machine powers on.
uint32_t nextLowIndex = kFirstLowIndex;
uint32_t nextIndex = kFirstIndex;
uint32_t pageEntryPages = 0;  // of the process, for all regions

// ---- Regions -----------------------------------------------------------------------------------

uint64_t PagesFor(uint64_t bytes) { return (bytes + kPageSize - 1) >> kPageShift; }

PhysMemPageEntry* AllocatePageEntries(uint64_t numPages) {
    const uint64_t pages = PagesFor(numPages * sizeof(PhysMemPageEntry));
    auto* entries = static_cast<PhysMemPageEntry*>(
        Mem_Map(OvhdUser_PFrame, pages << kPageShift, nullptr, MEM_SHARED));
    if (entries != nullptr) {
        pageEntryPages += static_cast<uint32_t>(pages);
    }
    return entries;
}

uint32_t ChooseIndex(std::string_view name, uint32_t flags) {
    if (name == "BusError") {
        return kPhysMemBusError;
    }
    if (name == "MainMem") {
        return kPhysMemMainMemory;
    }
    if (name == "EPC") {
        return kPhysMemEPC;
    }
    const bool isLow = (flags & PHYSMEM_REGION_LOW_INDEX) != 0;
    uint32_t& next = isLow ? nextLowIndex : nextIndex;
    return next < (isLow ? kPhysMemEPC : kPhysMemRegions) ? next++ : kPhysMemNoRegion;
}

// ---- Large pages -------------------------------------------------------------------------------

// AMD's families 0x10, model 2, and 0x14 can't use them for guests.
bool HostBreaksLargePages() {
    const CPUIDSet* host = CPUID_GetHost();
    const uint32_t version = CPUID_GetRegs(host, 1).eax;
    const uint32_t baseFamily = version >> 8 & 0xF;
    const uint32_t family = baseFamily + (version >> 20 & 0xFF);
    const uint32_t model = (version >> 4 & 0xF) | (version >> 12 & 0xF0);
    return host->vendor == CPUID_VENDOR_AMD && baseFamily == 0xF &&
           ((family == 0x10 && model == 2) || family == 0x14);
}

bool BusMem_PowerOn() {
    *SharedArea_GetPerVM<uint8_t>("busMem2MRegionMaxBackoffCount") =
        static_cast<uint8_t>(ConfigDB_GetInt32(12, "sched.mem.lpage.maxbackoffcount"));
    if (ConfigDB_NotSet("monitor_control.disable_mmu_largepages") && HostBreaksLargePages()) {
        MonitorControl_Set(MONITOR_CONTROL_DISABLE_MMU_LARGEPAGES);
        Log("LP disabled\n");
    }
    nextLowIndex = kFirstLowIndex;
    nextIndex = kFirstIndex;
    pageEntryPages = 0;
    return true;
}

void BusMem_PowerOff(Device*) {
    if (uint8_t* bitmap = busmemTraceBitmap.exchange(nullptr)) {
        Mem_Unmap(bitmap);
    }
}

// ---- Balloon -----------------------------------------------------------------------------------

bool SetUpBalloon() {
    MemSchedInfo* info = memschedInfo;
    info->balloonPresent = true;
    info->balloonEnabled = true;
    info->balloonTarget = 0;
    info->balloonSize = 0;
    info->balloonKind = 0;
    info->balloonLimit = 0;
    info->balloonMaxDebugTarget =
        static_cast<uint64_t>(ConfigDB_GetInt64(64, "sched.mem.balloon.maxdebugtarget"));
    info->balloonDebugZeroFrequency =
        static_cast<uint32_t>(ConfigDB_GetInt32(10, "sched.mem.balloon.debugzerofrequency"));
    info->forceSmallPages = ConfigDB_GetBool(false, "sched.mem.balloon.forceSmallPages");
    busmemBalloonPageList = static_cast<PhysMemPageRef*>(
        MemAllocLockedPage(OvhdUser_BalloonMPN, &info->balloonListMPN, MEM_LOCK | MEM_SHARED));
    if (busmemBalloonPageList == nullptr) {
        return false;
    }
    info->balloonResetLimit =
        static_cast<uint32_t>(ConfigDB_GetInt32(12, "sched.mem.balloon.resetlimit"));
    info->balloonDecayPeriod =
        static_cast<uint32_t>(ConfigDB_GetInt32(43200, "sched.mem.balloon.decayperiod"));
    info->balloonS1Wakeup = ConfigDB_GetBool(true, "sched.mem.balloon.s1.wakeup");
    IOSpace_RegisterPortSCB({.port = kBalloonPort,
                             .name = "Zorvan Balloon Backdoor Port",
                             .owner = kIOSpacePlatform,
                             .flags = IOSPACE_NO_VM_LOCK},
                            SCB_GetHandle("BusMemBalloonBackdoorPort"), nullptr);
    return true;
}

// ---- Samples of what the guest uses ------------------------------------------------------------

// The shared variable "sample". What isn't named is the monitor's.
struct BusMemSampleShared {
    struct Entry {
        uint8_t touchedPct;
        uint8_t dirtiedPct;
        uint8_t reserved2[6];
        uint64_t page;
    };
    struct Set {
        uint64_t reserved0;
        Entry entries[100];
    };
    uint32_t mapLargeThreshold;
    uint8_t isThresholdSet;  // by the configuration
    uint8_t reserved5[523];
    Set sets[4];
};
static_assert(offsetof(BusMemSampleShared, sets[0].entries) == 536 &&
              sizeof(BusMemSampleShared) == 6960);

uint64_t GuestPages() { return MainMem_GetSizeMB() * kPagesPerMB; }

uint64_t PagesOfPct(uint8_t percent) {
    return std::min<uint64_t>(percent, 100) * GuestPages() / 100;
}
uint8_t PctOfPages(uint64_t pages) {
    const uint64_t guestPages = GuestPages();
    return guestPages == 0 ? 0
                           : static_cast<uint8_t>(std::min(pages, guestPages) * 100 / guestPages);
}

int32_t BusMemSampleCheckpoint(CheckpointState* state, void*) {
    Checkpoint_Uint64(state, "touched", &memschedInfo->minActivePages);
    Checkpoint_Uint64(state, "dirtied", &memschedInfo->minDirtiedPages);
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING) {
        memschedInfo->touchedPct = PctOfPages(memschedInfo->minActivePages);
        memschedInfo->dirtiedPct = PctOfPages(memschedInfo->minDirtiedPages);
    }
    return CHECKPOINT_DONE;
}
constexpr CheckpointGroupOps kSampleOps = {
    .checkpoint = BusMemSampleCheckpoint,
};

void SetUpSampling() {
    auto* sample = SharedArea_GetPerVM<BusMemSampleShared>("sample");
    for (BusMemSampleShared::Set& set : sample->sets) {
        std::ranges::fill(set.entries, BusMemSampleShared::Entry{100, 100, {}, kPhysMemNoBPN});
    }
    sample->mapLargeThreshold =
        static_cast<uint32_t>(ConfigDB_GetInt32(512, "mem.sched.sample.mapLargeThreshold"));
    sample->isThresholdSet = !ConfigDB_NotSet("mem.sched.sample.mapLargeThreshold");

    MemSchedInfo* info = memschedInfo;
    const bool isFixed = info->samplingFixed != 0;
    const auto percent = [&](const char* key) {
        return isFixed ? uint8_t{100} : static_cast<uint8_t>(ConfigDB_GetInt32(75, "%s", key));
    };
    info->samplePeriodS =
        isFixed ? 0 : static_cast<uint32_t>(ConfigDB_GetInt32(60, "MemSamplePeriod"));
    info->sampleSize = static_cast<uint16_t>(ConfigDB_GetInt32(100, "MemSampleSize"));
    info->numSamples = static_cast<uint32_t>(ConfigDB_GetInt32(4, "MemSampleHistory"));
    info->touchedPct = percent("mem.sched.sample.initTouchedPercent");
    info->dirtiedPct = percent("mem.sched.sample.initDirtiedPercent");
    info->minActivePages = PagesOfPct(info->touchedPct);
    info->minDirtiedPages = PagesOfPct(info->dirtiedPct);
    Checkpoint_RegisterGroup("BusMemSample", kSampleOps, sample, nullptr);
}

// The balloon's list goes with the machine's other locked memory.
void BusMemServices_PowerOff(Device*) {
    Checkpoint_UnregisterGroup("BusMemSample");
    busmemBalloonPageList = nullptr;
}

bool BusMemServices_PowerOn() {
    if (!SetUpBalloon()) {
        return false;
    }
    SetUpSampling();
    if (!MemServices_Init()) {
        BusMemServices_PowerOff(nullptr);
        return false;
    }
    return true;
}

void BusMemSampleSetUpStats() {
    MemSchedInfo* info = memschedInfo;
    for (int i = 0; i < 3; i++) {
        std::ranges::fill(info->activeStats[i], info->touchedPct);
        std::ranges::fill(info->dirtiedStats[i], info->dirtiedPct);
    }
    Log("%s: touched: initPct %d pages %lu : dirtied: initPct %d pages %lu\n", __func__,
        info->touchedPct, info->minActivePages, info->dirtiedPct, info->minDirtiedPages);
}

bool BusMemServicesLate_PowerOn() {
    BusMemSampleSetUpStats();
    MemSchedSampleNow();
    MemSched_StartSampling();
    return true;
}

// ---- What the monitor traces -------------------------------------------------------------------

// The monitor keeps these for `pages` pages of regions, `special` of them in small pages only.
uint64_t MonitorFramePages(uint64_t pages) { return (pages + 1023) / 1024; }
uint64_t MonitorPages(uint64_t pages, uint64_t special) {
    return MonitorFramePages(pages) + ((special + 511) / 512 + 127) / 128 + 4 +
           ((special + 262143) / 262144 + 511) / 512;
}
// And this to map `pages` pages of its own, without those for the last level.
uint64_t TablesFor(uint64_t pages) { return pages / 512 + pages / 262144; }

void Reserve(int category, uint64_t pages) {
    OvhdMem_SetPagesReserved(category, static_cast<uint32_t>(pages));
}

bool BusMemLate_PowerOn() {
    const uint64_t bitmapPages = (PhysMem_TotalPages() / 8 + 4301) / kPageSize;
    auto* bitmap = static_cast<uint8_t*>(
        Mem_Map(OvhdUser_BusMemTraceBitmap, bitmapPages << kPageShift, nullptr, MEM_SHARED));
    if (bitmap == nullptr) {
        return false;
    }
    *SharedArea_GetPerVM<uint64_t>("traceBitmapUserVPN") =
        reinterpret_cast<uintptr_t>(bitmap) >> kPageShift;
    *SharedArea_GetPerVM<uint64_t>("traceBitmapNumPages") = bitmapPages;

    uint64_t offset = 0;
    uint64_t total = 0;
    uint64_t special = 0;
    for (PhysMemRegion& region : thePhysMem->regions) {
        if ((region.flags & PHYSMEM_REGION_IN_USE) != 0) {
            region.traceOffset = offset;
            offset += (region.numPages + 7) / 8;
            total += region.numPages;
            special += (region.flags & PHYSMEM_REGION_SPECIAL) != 0 ? region.numPages : 0;
        }
    }
    busmemTraceBitmap = bitmap;
    Reserve(1, MonitorFramePages(total));
    Reserve(9, TablesFor(bitmapPages) + 4 + TablesFor(MonitorPages(total, special)));
    Reserve(OvhdUser_PFrame, pageEntryPages);
    return true;
}

// ---- User calls --------------------------------------------------------------------------------

PhysMemPageEntry* EntryOf(uint64_t bpn) {
    VERIFY(PhysMem_IsPage(bpn));
    return PhysMem_GetPageEntry(static_cast<uint32_t>(bpn >> 32), static_cast<uint32_t>(bpn));
}

void BusMemAdjustPageCounter(UserCallBlock* block) {
    struct Arguments {
        uint64_t bpn;
        int32_t delta;
    };
    const auto* arguments = block->As<Arguments>();
    const RecLockScope scope(physMemLock);
    PhysMemPageEntry* entry = EntryOf(arguments->bpn);
    entry->count = static_cast<uint16_t>(entry->count + arguments->delta);
}
USER_CALL(USERCALL_ADJUST_PAGE_COUNTER, UserCallVMLock::Free, BusMemAdjustPageCounter);

void BusMemQueryPages(UserCallBlock* block) {
    constexpr uint64_t kMaxPages = 240;
    struct Arguments {
        uint64_t reserved;
        uint64_t count;
        uint64_t bpns[kMaxPages];
        uint64_t mpns[kMaxPages];
        uint8_t flags[kMaxPages];
    };
    static_assert(offsetof(Arguments, mpns) == 1944 - 8 && offsetof(Arguments, flags) == 3864 - 8);
    constexpr uint8_t kKnown = 0x1;
    auto* arguments = block->As<Arguments>();
    VERIFY(arguments->count <= kMaxPages);
    const RecLockScope scope(physMemLock);
    for (uint64_t i = 0; i < arguments->count; i++) {
        const PhysMemPageEntry* entry = EntryOf(arguments->bpns[i]);
        arguments->mpns[i] = entry->GetMPN();
        arguments->flags[i] = static_cast<uint8_t>(
            kKnown | (PhysMemReportOf(*entry) & (PHYSMEM_REPORT_LOCKED | PHYSMEM_REPORT_WRITTEN)));
    }
}
USER_CALL(USERCALL_QUERY_PAGES, UserCallVMLock::Free, BusMemQueryPages);

void BusMemAdmitPages(UserCallBlock* block) {
    struct Arguments {
        uint32_t numPages;
        uint8_t admitted;
    };
    auto* arguments = block->As<Arguments>();
    arguments->admitted = VMMon_Readmit(0, 0, static_cast<int32_t>(arguments->numPages));
}
USER_CALL(USERCALL_ADMIT_PAGES, UserCallVMLock::Held, BusMemAdmitPages);

}  // namespace

uint32_t BusMem_CreateRegion(uint64_t numPages, uint32_t flags, const char* name, int category) {
    VERIFY(!PowerCycle_IsRunning());
    void* memory = nullptr;
    if ((flags & PHYSMEM_REGION_ALLOCATE) != 0) {
        memory = Mem_Map(category, numPages << kPageShift, nullptr, MEM_SHARED);
        if (memory == nullptr) {
            Log("Failed to allocate backing store for region %s\n", name);
            return kPhysMemNoRegion;
        }
    }
    PhysMemPageEntry* pages = AllocatePageEntries(numPages);
    if (pages == nullptr) {
        Log("BusMem: Failed to allocate pFrames for region %s.\n", name);
    }
    const uint32_t region = pages == nullptr ? kPhysMemNoRegion : ChooseIndex(name, flags);
    if (region == kPhysMemNoRegion) {
        if (pages != nullptr) {
            Log("Failed to allocate memory handle for %s\n", name);
            Mem_Unmap(pages);
        }
        if (memory != nullptr) {
            Mem_Unmap(memory);
        }
        return kPhysMemNoRegion;
    }
    thePhysMem->regions[region] = {
        .flags = PHYSMEM_REGION_IN_USE | flags,
        .reserved4 = 0,
        .numPages = numPages,
        .callback = 0,
        .callbackValue = 0,
        .reserved28 = 0,
        .pageLocker = 0,
        .reserved40 = {},
        .traceOffset = 0,
        .lockerValue = 0,
        .pagesVPN = reinterpret_cast<uintptr_t>(pages) >> kPageShift,
        .reserved88 = 0,
    };
    physMemRegionsQEV[region] = {
        .functions = {},
        .lock = nullptr,
        .data = memory,
        .pages = pages,
        .category = category,
    };
    return region;
}

PhysMemPageEntry* PhysMem_GetPageEntry(uint32_t region, uint32_t page) {
    return &physMemRegionsQEV[region].pages[page];
}

void BusMem_NotifyPages(uint64_t bpn, uint64_t numPages, bool flag) {
    struct {
        uint64_t bpn;
        uint64_t numPages;
        uint64_t flag;
    } const body = {bpn, numPages, flag};
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_PAGES_CHANGED, body),
                             MonitorAction_TargetVCPU());
}

// ---- Preallocation -----------------------------------------------------------------------------

bool BusMem_PreallocDisabled() { return memschedInfo->preallocate == 0; }

void BusMem_PreallocMainMem(uint8_t mode) {
    if (!BusMem_PreallocDisabled()) {
        memschedInfo->preallocationMode = mode;
        Log("MainMem preallocation started.\n");
        Log("MainMem preallocation finished.\n");
        memschedInfo->preallocationMode = 0;
        Panic("Failed to preallocate MainMem.\n");
    }
}

void BusMem_PreallocPMem(uint8_t mode) {
    if (!BusMem_PreallocDisabled() && pmemSize >= kPageSize) {
        memschedInfo->preallocationMode = mode;
        Log("PMem preallocation started.\n");
        Log("PMem preallocation finished.\n");
        memschedInfo->preallocationMode = 0;
        Panic("Failed to preallocate PMem.\n");
    }
}

void BusMem_PreallocHint(uint64_t) {}

bool BusMem_MonitorControlBit6() {
    return MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_BALLOONING);
}

void BusMem_LogBalloon() {
    Log("%s Balloon enabled %d guestType %d maxSize %lu\n",
        "MemSched:", memschedInfo->balloonEnabled, memschedInfo->balloonKind,
        memschedInfo->balloonLimit);
}

POWERON_ROW(32, "BusMem", BusMem_PowerOn, BusMem_PowerOff);
POWERON_ROW(62, "BusMemServices", BusMemServices_PowerOn, BusMemServices_PowerOff);
POWERON_ROW(162, "BusMemServicesLate", BusMemServicesLate_PowerOn, nullptr);
POWERON_ROW(171, "BusMemLate", BusMemLate_PowerOn, nullptr);
