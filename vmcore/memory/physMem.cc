// The regions of guest memory, where they are mapped, and what the monitor asks about them.
#include "vmcore/memory/physMem.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/calls/graphics.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMemInt.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/sharedState.h"
#include "vmcore/userCalls.h"
#include "vmmon/device.h"

#undef VERIFY_SOURCE
// Keeps the process's side of guest memory: the regions with the functions that lock their pages,
// the guest-physical ranges at which they appear, and the requests that the monitor makes about
// them. A region is created first and then mapped, which fills a slot of `physMemMappings`;
// PhysMemRequestRebuild() then builds the lookups from the slots or has the monitor told to. The
// monitor's requests all enter through PhysMemMonitorRequest(). Once the machine is up, slots and
// page entries change under `physMemLock`, and what PowerOn() sets up is gone after PowerOff().
#define VERIFY_SOURCE "vmcore/qev/main/physMem"

MXUserRecLock* physMemLock = nullptr;
PhysMemShared* thePhysMem = nullptr;
// Has the same index as `thePhysMem->regions` and holds what is of use in this process alone, such
// as functions, pointers and the region's lock.
PhysMemRegionOps physMemRegionsQEV[kPhysMemRegions] = {};
PhysMemMappings physMemMappings;

namespace {

// Higher than the VM lock's 1000, so whoever needs both has to take the VM lock first.
constexpr uint32_t kLockRank = 1999;
constexpr uint32_t kMinPhysBits = 32;  // the firmware lies just below 4 GiB
constexpr uint32_t kMaxPhysBits = 43;
constexpr size_t kMappings = 253;  // beside two for each virtual CPU
// One past the last category. The regions created with it are also flagged
// PHYSMEM_REGION_UNCHARGED, so Charge() and Discharge() don't pass it on.
constexpr int kNoCategory = kOvhdMemCategories;
constexpr uint32_t kUserMMIOBase = 4096;  // of the values that name user callbacks
// How much memory is asked back after a page couldn't be locked: 2 MB in pages of 4 KiB.
constexpr uint32_t kReclaimPages = 512;

uint32_t* physMemPASize = nullptr;  // shared: the width of guest-physical addresses

// The place in `userMMIO` is the number by which the monitor names a target, so entries mustn't be
// removed or reordered while their regions exist.
struct UserMMIO {
    uint32_t region;
    PhysMemUserMMIOFn callback;
    void* data;
};
std::vector<UserMMIO> userMMIO;  // changes only while no virtual CPU runs

// Counts the changes that the monitor is told of. Guarded by "physMemLock".
uint64_t announcedGeneration = 0;

// ---- The host ----------------------------------------------------------------------------------

struct HostWidths {
    uint8_t physical;       // 0: unknown
    uint8_t guestPhysical;  // 0: like `physical`
};
HostWidths GetHostWidths() {
    // The casts keep one byte each: bits 0 to 7 are the physical width, bits 16 to 23 the
    // guest-physical one. An EAX of 0x3030 gives 48 and 0.
    const uint32_t widths = CPUID_GetRegs(CPUID_GetHost(), 0x80000008).eax;
    return {static_cast<uint8_t>(widths), static_cast<uint8_t>(widths >> 16)};
}

// Bit 2 of ECX reports SVM. On such a host ChoosePhysBits() also holds the guest's addresses to
// the host's physical width.
bool HostHasSVM() { return (CPUID_GetRegs(CPUID_GetHost(), 0x80000001).ecx & 0x4) != 0; }

uint64_t HostPages() {
    const uint32_t width = GetHostWidths().physical;
    // With 46 bits and 4 KiB pages this is 1 << 34. A width of 0 or one no larger than the page
    // shift counts as 36 bits, 1 << 24 pages, which also keeps the unsigned subtraction from
    // wrapping.
    return width <= kPageShift ? uint64_t{1} << 24 : uint64_t{1} << (width - kPageShift);
}

// ---- Pages of regions --------------------------------------------------------------------------

uint8_t* MapMemory(const PhysMemMapRecord& record, void* data) {
    return static_cast<uint8_t*>(data) + (record.extent.firstPage << kPageShift);
}

int32_t LockRAMPage(uint8_t* address, uint64_t* mpn) {
    const int status = VMMon_LockPage(address, mpn);
    if (status == VMMON_LOCKED) {
        return kPhysMemPageDone;
    }
    // The refusals are a range of codes that runs downward from FIRST to LAST. They become
    // kPhysMemPageNoMemory, which a caller may answer with another attempt; a status outside of
    // the range is a broken contract and stops here.
    VERIFY(status <= VMMON_LOCK_REFUSED_FIRST && status >= VMMON_LOCK_REFUSED_LAST);
    return kPhysMemPageNoMemory;
}

// Serves both directions for ordinary memory. Locking fills in `*mpn`; unlocking reads it only for
// the warning, and `flags` matters only there.
int32_t PhysMemRAMPageLock(bool unlock, uint64_t page, uint32_t flags, uint64_t* mpn, void* data) {
    uint8_t* const address = static_cast<uint8_t*>(data) + (page << kPageShift);
    if (!unlock) {
        return LockRAMPage(address, mpn);
    }
    // Adding 0 is still a write, so the processor marks the page dirty in the host's page tables,
    // while the contents stay as they are. Because it is atomic, a store by another thread at the
    // same moment isn't lost.
    if ((flags & PHYSMEM_LOCK_PAGE_WRITTEN) != 0) {
        // The monitor has written it behind the host's back: this tells the host.
        __atomic_fetch_add(reinterpret_cast<uint64_t*>(address), 0, __ATOMIC_SEQ_CST);
    }
    const int status = VMMon_UnlockPage(address);
    if (status != VMMON_LOCKED) {
        Warning("PageUnlock fail, PageNum %lx va %lx MPN %lx ret %x\n", page,
                reinterpret_cast<uintptr_t>(address), *mpn, static_cast<unsigned>(status));
        NOT_REACHED();
    }
    return kPhysMemPageDone;
}

// Memory behind registers is locked by its owner.
int32_t FindMMIOPage(bool unlock, uint64_t page, uint32_t, uint64_t* mpn, void* data) {
    VERIFY(data != nullptr);
    if (!unlock) {
        *mpn = VMMon_LookUpMPN(static_cast<uint8_t*>(data) + (page << kPageShift));
        VERIFY(*mpn < kPhysMemNoMPN);
    }
    return kPhysMemPageDone;
}

constexpr PhysMemRegionFns kMemoryFns = {
    .map = MapMemory,
    .lockPage = PhysMemRAMPageLock,
};
// Only the pointer is kept, so the memory has to last as long as the region is in use.
void UseMemory(uint32_t region, void* memory) {
    PhysMemRegionOps& ops = physMemRegionsQEV[region];
    ops.functions = kMemoryFns;
    ops.data = memory;
    ops.readable = static_cast<const uint8_t*>(memory);
}
// There is no `map` here, unlike for ordinary memory.
constexpr PhysMemRegionFns kMMIOFns = {
    .lockPage = FindMMIOPage,
};

bool IsCharged(uint32_t region) {
    return (thePhysMem->regions[region].flags & PHYSMEM_REGION_UNCHARGED) == 0;
}

// Called once for each page that gets a machine page. `numCharged` repeats per region what went to
// the category, so that PowerOff() can give back the remainder in one call. Each charge needs its
// Discharge() or that call.
void Charge(uint32_t region) {
    if (IsCharged(region)) {
        physMemRegionsQEV[region].numCharged++;
        OvhdMem_AllocPages(physMemRegionsQEV[region].category, 1);
    }
}
void Discharge(uint32_t region) {
    if (IsCharged(region)) {
        physMemRegionsQEV[region].numCharged--;
        OvhdMem_FreePages(physMemRegionsQEV[region].category, 1);
    }
}

// A BPN has the region in its upper 32 bits and the page within the region in the lower ones:
// 0x300000010 is page 16 of region 3.
uint32_t RegionOf(uint64_t bpn) { return static_cast<uint32_t>(bpn >> 32); }
uint32_t PageOf(uint64_t bpn) { return static_cast<uint32_t>(bpn); }

// ---- Mappings ----------------------------------------------------------------------------------

bool IsMemoryInUse() { return MonitorLoop_VCPUsRunning() || SVGA_IsThreadRunning(); }

// With "physMemLock" held.
void PhysMemRequestRebuild(int32_t vcpu) {
    // With neither virtual CPUs nor the graphics thread running, the lookups can be replaced on
    // the spot. Otherwise this only sends a message with the new generation, and the change may
    // not be in effect yet when the function returns.
    if (!IsMemoryInUse()) {
        PhysMemBuildGlobalLookups();
        return;
    }
    announcedGeneration++;
    const MonitorActionMsg msg =
        MonitorAction_BuildMsg(MONITOR_MSG_MEMORY_MAP, announcedGeneration);
    if (vcpu == kPhysMemAllVCPUs) {
        MonitorAction_PostMsgToAll(msg);
    } else {
        MonitorAction_EnqueueMsg(msg, vcpu);
    }
}

// Finds the lowest free slot but doesn't mark it, so the caller must fill it before it lets go of
// the lock. The table doesn't grow: with 4 virtual CPUs it has 2 * 4 + 253 = 261 slots, and
// needing one more stops the machine. `highWater` is one past the highest slot taken so far and
// isn't lowered when mappings go.
uint32_t TakeSlot() {
    const auto found = std::ranges::find(physMemMappings.slots, false, &PhysMemMapping::inUse);
    VERIFY(found != physMemMappings.slots.end());
    const auto slot = static_cast<uint32_t>(found - physMemMappings.slots.begin());
    physMemMappings.highWater = std::max(physMemMappings.highWater, slot + 1);
    return slot;
}

// Comparing two keys compares the priority first, then the region, then the slot, so no two slots
// have the same key. Priority 2, region 3 and slot 5 give 0x02030006. The added 1 makes the key of
// priority 0, region 0 and slot 0 nonzero.
uint32_t KeyOf(uint32_t priority, uint32_t region, uint32_t slot) {
    return (priority << 24 | region << 16 | slot) + 1;
}

// With "physMemLock" held, as all of the following.
uint32_t PhysMemMapInt(uint32_t region, uint64_t firstGPPN, uint64_t lastGPPN, int32_t vcpu,
                       uint64_t firstPage, uint32_t priority) {
    VERIFY(region < kPhysMemRegions && priority <= 255 && firstGPPN <= lastGPPN &&
           vcpu < theCurrentVM->numVCPUs);
    const uint32_t slot = TakeSlot();
    // `base` is where page 0 of the region would lie, so a GPPN minus `base` is the page in the
    // region. Mapping from page 16 on at GPPN 0x100 gives 0xF0. If `firstPage` is the larger one,
    // the difference wraps, and the later subtraction wraps it back.
    physMemMappings.slots[slot] = {
        .region = region,
        .vcpu = vcpu,
        .base = firstGPPN - firstPage,
        .first = firstGPPN,
        .last = lastGPPN,
        .key = KeyOf(priority, region, slot),
        .inUse = true,
        .isPrivate = (thePhysMem->regions[region].flags & PHYSMEM_REGION_PER_VCPU) != 0,
    };
    // Remembers the latest mapping of this virtual CPU. An earlier one keeps its own slot but is
    // no longer found here.
    if (vcpu != kPhysMemAllVCPUs) {
        physMemMappings.privateSlots[static_cast<size_t>(vcpu)] = static_cast<int32_t>(slot);
    }
    // Comes after the slot is filled, because it may build the lookups from the slots right away.
    PhysMemRequestRebuild(vcpu);
    return slot;
}

// Returns whose mapping it was.
int32_t PhysMemUnmapInt(uint32_t slot) {
    VERIFY(slot < physMemMappings.slots.size() && physMemMappings.slots[slot].inUse);
    PhysMemMapping& mapping = physMemMappings.slots[slot];
    // Frees the slot but leaves the lookups as they were, so the caller has to see to the rebuild.
    // The number may be given out again from now on.
    mapping.inUse = false;
    if (mapping.vcpu != kPhysMemAllVCPUs) {
        int32_t& own = physMemMappings.privateSlots[static_cast<size_t>(mapping.vcpu)];
        // A newer mapping may have taken this place since, and then it stays.
        if (own == static_cast<int32_t>(slot)) {
            own = -1;
        }
    }
    return mapping.vcpu;
}

// Frees the slots of an earlier GART, if there is one, and asks for no rebuild: both callers do
// that when they are done.
void DropGart() {
    for (PhysMemMapping& mapping : physMemMappings.slots) {
        if (mapping.inUse && mapping.region == kPhysMemGartRegion) {
            mapping.inUse = false;
            thePhysMem->gartChanged = true;
        }
    }
}

// ---- Requests of the monitor -------------------------------------------------------------------

// Gives the page a machine page if it has none. With "physMemLock" held.
int32_t EnsureLocked(uint64_t bpn, PhysMemPageEntry* entry) {
    // A page that already has its machine page returns here, or it would be charged a second time.
    if (entry->GetMPN() != kPhysMemNoMPN) {
        return kPhysMemPageDone;
    }
    const PhysMemRegionOps& ops = physMemRegionsQEV[RegionOf(bpn)];
    VERIFY(ops.functions.lockPage != nullptr);
    uint64_t mpn = kPhysMemNoMPN;
    const int32_t status = ops.functions.lockPage(false, PageOf(bpn), 0, &mpn, ops.data);
    // The entry is still untouched, so the call can simply be repeated. The request for memory to
    // be released gives the next attempt a better chance.
    if (status != kPhysMemPageDone) {
        MemServices_Request(MEM_SERVICES_RELEASE, kReclaimPages, true);
        return status;
    }
    // Charged only once the lock has succeeded; PhysMem_UnlockPage() gives it back under the
    // condition that the entry had an MPN.
    Charge(RegionOf(bpn));
    MemSched_PagesAllocated(1);
    entry->SetMPN(mpn);
    MemSchedPageRestored(entry);
    return kPhysMemPageDone;
}

void TryToLockPage(PhysMemRequest* request) {
    const RecLockScope scope(physMemLock);
    PhysMemPageEntry* entry = PhysMem_GetPageEntry(RegionOf(request->bpn), PageOf(request->bpn));
    // A query locks nothing and reports the entry as it stands, perhaps with kPhysMemNoMPN. Its
    // `result` is the kPhysMemPageDone that PhysMemMonitorRequest() has set beforehand.
    if ((request->access & PHYSMEM_LOCK_QUERY) == 0) {
        request->result = EnsureLocked(request->bpn, entry);
        if (request->result != kPhysMemPageDone) {
            return;
        }
        entry->flags |= PHYSMEM_PAGE_LOCKED;
        if ((request->access & PHYSMEM_LOCK_FOR_WRITING) != 0) {
            entry->flags |= PHYSMEM_PAGE_WRITTEN;
        }
    }
    request->mpn = entry->GetMPN();
    request->pageFlags = PhysMemReportOf(*entry);
}

// Waits without "physMemLock": the main thread needs it, and the user's answer comes through there.
void ServeLockPage(PhysMemRequest* request) {
    VERIFY(PhysMem_IsPage(request->bpn));
    const bool tryOnce = (request->access & PHYSMEM_LOCK_TRY_ONCE) != 0;
    // Each round takes the lock anew inside TryToLockPage(). A request with PHYSMEM_LOCK_TRY_ONCE
    // hands the refusal back to the monitor; others repeat until the page is locked or
    // QEV_WaitForHostMemory() returns false, which ends the machine.
    for (int refusals = 1;; refusals++) {
        TryToLockPage(request);
        if (request->result != kPhysMemPageNoMemory || tryOnce) {
            return;
        }
        if (!QEV_WaitForHostMemory(refusals)) {
            Panic("Failed to lock page for guest RAM!\n");
        }
    }
}

// There may be hundreds of thousands, and the guest is paused: they aren't locked one by one.
void NoteWritten(const PhysMemRequest& request) {
    const RecLockScope scope(physMemLock);
    for (uint64_t word = 0; word < std::size(request.written); word++) {
        // Clearing the lowest set bit in each step makes one round per written page and skips the
        // others. Bits 1 and 3 in word 1 stand for the pages at `bpn` + 65 and `bpn` + 67.
        for (uint64_t bits = request.written[word]; bits != 0; bits &= bits - 1) {
            const uint64_t bpn =
                request.bpn + word * 64 + static_cast<uint64_t>(std::countr_zero(bits));
            VERIFY(PhysMem_IsPage(bpn));
            PhysMemPageEntry* const entry = PhysMem_GetPageEntry(RegionOf(bpn), PageOf(bpn));
            MemSchedPageRestored(entry);
            // Once written, the page can't be taken for a page of zeros any more.
            entry->flags &= static_cast<uint8_t>(~PHYSMEM_PAGE_ZERO);
            entry->flags |= PHYSMEM_PAGE_WRITTEN;
        }
    }
}

// Locks up to rank 999 are taken before the VM lock (rank 1000), others after it.
void ServeUserMMIO(PhysMemRequest::MMIO* access) {
    // The index and the size come with the request: the first selects an entry of the vector, the
    // second must fit the request's buffer.
    VERIFY(access->index < userMMIO.size() && access->size <= sizeof access->data);
    const UserMMIO& target = userMMIO[access->index];
    MXUserRecLock* const vmLock =
        (thePhysMem->regions[target.region].flags & PHYSMEM_REGION_NO_VM_LOCK) != 0
            ? nullptr
            : theCurrentVM->vmLock;
    MXUserRecLock* const lock = physMemRegionsQEV[target.region].lock;
    // Needs both locks, since either may be null. A region's lock of rank 500 is taken before the
    // VM lock, one of rank 1500 after it. The scopes end in reverse order, so the lock taken last
    // is released first.
    const bool lockFirst = lock != nullptr && vmLock != nullptr &&
                           MXUser_GetRecLockRank(lock) < MXUser_GetRecLockRank(vmLock);
    const RecLockScope first(lockFirst ? lock : vmLock);
    const RecLockScope second(lockFirst ? vmLock : lock);
    target.callback(target.data, access->busAddress, access->size, access->direction, access->data);
}

void ServeProtect(const PhysMemRequest::Protect& protect) {
    // One hold of the lock covers the new protection and the request for the rebuild, so no other
    // change gets in between. The rebuild is skipped if PhysMemProtectPages() returns false.
    const RecLockScope scope(physMemLock);
    if (PhysMemProtectPages(protect.firstBPN, protect.numPages, protect.add != 0)) {
        PhysMemRequestRebuild(kPhysMemAllVCPUs);
    }
}

void PhysMemMonitorRequest(UserCallBlock* block) {
    auto* request = block->As<PhysMemRequest>();
    // Success is the default, and only the locking of a page replaces it. Each case returns by
    // itself, so a type that isn't listed ends in NOT_REACHED().
    request->result = kPhysMemPageDone;
    switch (request->type) {
        case PHYSMEM_REQUEST_MAP: {
            const PhysMemRequest::Map& map = request->map;
            const RecLockScope scope(physMemLock);
            // The slot number fits into 16 bits: even 2048 virtual CPUs make a table of only 2 *
            // 2048 + 253 = 4349 slots.
            request->map.mapping = static_cast<uint16_t>(PhysMemMapInt(
                map.region, map.firstGPPN, map.lastGPPN, map.vcpu, map.firstPage, map.priority));
            return;
        }
        case PHYSMEM_REQUEST_UNMAP:
            PhysMem_UnmapRegion(request->map.mapping);
            return;
        case PHYSMEM_REQUEST_UNMAP_LOCAL: {
            const RecLockScope scope(physMemLock);
            PhysMemUnmapInt(request->map.mapping);
            // Rebuilds the lookups of this one virtual CPU at once and sends no message, so the
            // others aren't told. That suits a mapping that was made for it alone.
            PhysMemBuildVCPULookups(MonitorAction_TargetVCPU());
            return;
        }
        case PHYSMEM_REQUEST_PROTECT:
            ServeProtect(request->protect);
            return;
        case PHYSMEM_REQUEST_LOCK_PAGE:
            ServeLockPage(request);
            return;
        case PHYSMEM_REQUEST_NOTE_WRITTEN:
            NoteWritten(*request);
            return;
        case PHYSMEM_REQUEST_USER_MMIO:
            ServeUserMMIO(&request->mmio);
            return;
        case PHYSMEM_REQUEST_ACQUIRE_LOCKS:
            PhysMemAcquireDeviceLocks();
            return;
        // Builds at once, even while virtual CPUs run. PHYSMEM_REQUEST_POST_REBUILD below goes
        // through PhysMemRequestRebuild() and may only send a message, and
        // PHYSMEM_REQUEST_SYNC_REBUILD calls SVGA_SyncPhysMem() before it does the same.
        case PHYSMEM_REQUEST_REBUILD: {
            const RecLockScope scope(physMemLock);
            PhysMemBuildGlobalLookups();
            return;
        }
        case PHYSMEM_REQUEST_RELEASE_LOCKS:
            PhysMemReleaseDeviceLocks();
            return;
        case PHYSMEM_REQUEST_FETCH_TABLE: {
            const RecLockScope scope(physMemLock);
            PhysMemCopyGlobalTable(request->tablePage, request->table);
            return;
        }
        case PHYSMEM_REQUEST_FETCH_GART: {
            const RecLockScope scope(physMemLock);
            PhysMemCopyGart(request->tablePage, request->table);
            return;
        }
        case PHYSMEM_REQUEST_POST_REBUILD: {
            const RecLockScope scope(physMemLock);
            PhysMemRequestRebuild(kPhysMemAllVCPUs);
            return;
        }
        case PHYSMEM_REQUEST_SYNC_REBUILD:
            PhysMem_Rebuild();
            return;
    }
    NOT_REACHED();
}
// The handlers take the locks that they need themselves: `physMemLock` in most cases, and the VM
// lock in ServeUserMMIO().
USER_CALL(USERCALL_PHYS_MEM, UserCallVMLock::Free, PhysMemMonitorRequest);

// ---- Power -------------------------------------------------------------------------------------

uint32_t PhysMemConfiguredPhysBits() {
    // An explicit width comes first. A restored machine with "physMem.dynamicPA" prefers the width
    // that it ran with, if one was recorded. If the result is 0, the widest feature of the
    // hardware version decides, with 36 bits if it has none of the three. A negative setting turns
    // into a huge unsigned number, which ChoosePhysBits() refuses as too wide.
    auto width = static_cast<uint32_t>(ConfigDB_GetInt32(0, "monitor.phys_bits"));
    if (HWVersionQEV_ConfigGetBool("physMem.dynamicPA") &&
        Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING) {
        width = static_cast<uint32_t>(
            ConfigDB_GetInt32(static_cast<int32_t>(width), "monitor.phys_bits_used"));
    }
    if (width != 0) {
        return width;
    }
    return HWVersionQEV_ConfigGetBool("mmu.pa43")   ? 43
           : HWVersionQEV_ConfigGetBool("mmu.pa42") ? 42
           : HWVersionQEV_ConfigGetBool("mmu.pa40") ? 40
                                                    : 36;
}

// Decides how wide guest-physical addresses are.
bool ChoosePhysBits() {
    uint32_t width = PhysMemConfiguredPhysBits();
    if (width < kMinPhysBits) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.physmem.tooFewPhysBits)Physical address width set below the minimum of %d "
            "bits.",
            kMinPhysBits);
        return false;
    }
    if (width > kMaxPhysBits) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.physmem.badPhysBitsSize)Physical address width set above the maximum of "
            "%d bits.",
            kMaxPhysBits);
        return false;
    }
    const HostWidths host = GetHostWidths();
    // A machine that is being restored keeps its width, because its guest has already worked with
    // it. Only a fresh start may lower it to suit the host.
    const bool isDynamic = HWVersionQEV_ConfigGetBool("physMem.dynamicPA") &&
                           Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING;
    const bool hasSVM = HostHasSVM();
    // The guest's last page must be addressable on the host in any case. A width beyond the host's
    // is an error on SVM only if it is fixed; a dynamic one is lowered below instead, so 43 bits
    // on a host with 40 become 40.
    if (MainMem_GetLastPPN() >= HostPages() || (hasSVM && width > host.physical && !isDynamic)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cpuid.NPTLargeMem)Guest physical memory exceeds the maximum supported by "
            "RVI/EPT on this platform.\n");
        if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING && !VMMonDevice_IsSoftware()) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.physmem.resumeInSoftware)If the virtual machine was suspended on the "
                "software processor, \"-s monitor.virtual_exec=software\" on the command line "
                "resumes it there.\n");
        }
        return false;
    }
    if (isDynamic && hasSVM) {
        width = std::min<uint32_t>(width, host.physical);
    }
    // 0 means that the processor reports no separate limit for guests, so there is nothing further
    // to apply.
    if (isDynamic && host.guestPhysical != 0) {
        width = std::min<uint32_t>(width, host.guestPhysical);
    }
    *physMemPASize = width;
    return true;
}

// Puts a single page under the entire guest-physical range at priority 0, so that an address
// without any other mapping still leads somewhere.
bool CreateBusError() {
    const uint32_t region =
        PhysMem_CreateBackedRegion(1, PHYSMEM_REGION_BUS_ERROR, "BusError", OvhdUser_BusError);
    if (region == kPhysMemNoRegion) {
        return false;
    }
    // Reads from unmapped addresses find all bits set. The page is filled before it is mapped, so
    // it isn't seen with other contents.
    memset(physMemRegionsQEV[region].data, 0xFF, kPageSize);
    const RecLockScope scope(physMemLock);
    thePhysMem->busErrorMapping =
        PhysMemMapInt(region, 0, kPhysMemLastGPPN, kPhysMemAllVCPUs, 0, 0);
    BusMem_NotifyPages(PhysMem_BPN(region, 0), 1, true);
    return true;
}

// The pages that are still locked go with the memory that they belong to.
void PowerOff(Device*) {
    // The exchange zeroes each count as it is given back, so a page isn't returned twice.
    // PowerOn() also comes through here when it fails, perhaps before there is any region.
    for (PhysMemRegionOps& ops : physMemRegionsQEV) {
        OvhdMem_FreePages(ops.category, std::exchange(ops.numCharged, 0));
    }
    PhysMemLookup_PowerOff();
    PhysMem_UnregisterThread();
    PhysMemHandle_PowerOff();
    userMMIO.clear();
    physMemMappings = {};
    thePhysMem = nullptr;
    // The global pointer is already null when the lock is destroyed.
    MXUser_DestroyRecLock(std::exchange(physMemLock, nullptr));
}

bool PowerOn() {
    const auto numVCPUs = static_cast<size_t>(theCurrentVM->numVCPUs);
    // The table gets its final size here. The private slots start at -1 for "none", because 0 is a
    // valid slot.
    physMemMappings = {.slots = std::vector<PhysMemMapping>(2 * numVCPUs + kMappings),
                       .highWater = 0,
                       .privateSlots = std::vector<int32_t>(numVCPUs, -1)};
    std::ranges::fill(physMemRegionsQEV, PhysMemRegionOps{});
    // The lock and the shared structures come before the rest: creating the bus error region below
    // uses both.
    physMemLock = MX_CreateBoundRecLock(SharedArea_GetPerVM<MXRecLock>("physMemLock"), kLockRank);
    thePhysMem = SharedArea_GetPerVM<PhysMemShared>("thePhysMem");
    physMemPASize = kSharedPhysAddressBits.Get();
    physMemDmaExtEnabled = SharedArea_GetPerVM<std::atomic<uint8_t>>("physMemDmaExtEnabled");
    PhysMemLookup_PowerOn();
    PhysMemHandle_PowerOn();
    PhysMem_RegisterDeviceLock(physMemLock, false);
    PhysMem_RegisterDeviceLock(theCurrentVM->vmLock, false);
    PhysMem_RegisterThread();

    // A width that is already in the shared area is kept, and only 0 leads to a choice. From here
    // on, a failure undoes the setup before it is reported.
    if (*physMemPASize == 0 && !ChoosePhysBits()) {
        PowerOff(nullptr);
        return false;
    }
    // 36 bits give a top address of 0xFFFFFFFFF and, with 4 KiB pages, a top GPPN of 0xFFFFFF.
    // Both are the last valid values, not one past them.
    thePhysMem->topAddress = (uint64_t{1} << *physMemPASize) - 1;
    thePhysMem->topGPPN = thePhysMem->topAddress >> kPageShift;
    if (!CreateBusError()) {
        PowerOff(nullptr);
        return false;
    }
    return true;
}

}  // namespace

// ---- Regions -----------------------------------------------------------------------------------

uint32_t PhysMem_CreateCustomRegion(uint64_t numPages, uint32_t flags, const char* name,
                                    const PhysMemRegionFns& functions, void* data, int category) {
    const uint32_t region =
        BusMem_CreateRegion(numPages, flags | PHYSMEM_REGION_CUSTOM, name, category);
    // The number is used as an index only after this check. A failed creation returns
    // kPhysMemNoRegion and leaves the table alone, as in the functions below.
    if (region != kPhysMemNoRegion) {
        physMemRegionsQEV[region].functions = functions;
        physMemRegionsQEV[region].data = data;
    }
    return region;
}

uint32_t PhysMem_CreateMemRegion(uint64_t numPages, uint32_t flags, const char* name, void* memory,
                                 int category) {
    const uint32_t region =
        BusMem_CreateRegion(numPages, flags | PHYSMEM_REGION_RAM, name, category);
    if (region != kPhysMemNoRegion) {
        UseMemory(region, memory);
    }
    return region;
}

// Unlike PhysMem_CreateMemRegion(), this takes no memory from the caller: with
// PHYSMEM_REGION_ALLOCATE, BusMem_CreateRegion() leaves the address in the region's `data`, where
// it is picked up below.
uint32_t PhysMem_CreateBackedRegion(uint64_t numPages, uint32_t flags, const char* name,
                                    int category) {
    const uint32_t region = BusMem_CreateRegion(
        numPages, flags | PHYSMEM_REGION_RAM | PHYSMEM_REGION_ALLOCATE, name, category);
    if (region != kPhysMemNoRegion) {
        UseMemory(region, physMemRegionsQEV[region].data);
    }
    return region;
}

// `callback` is a handle that SCB_GetCallback() turns into what the monitor calls, and `value` is
// stored beside it. `memory` may be null for plain registers, but then the pages mustn't be
// locked: FindMMIOPage() insists on memory.
uint32_t PhysMem_CreateMMIORegion(uint64_t numPages, uint32_t flags, const char* name,
                                  uint32_t callback, uint32_t value, void* memory) {
    flags |= PHYSMEM_REGION_MMIO | PHYSMEM_REGION_UNCHARGED;
    if (memory != nullptr) {
        flags |= PHYSMEM_REGION_RAM;
    }
    const uint32_t region = BusMem_CreateRegion(numPages, flags, name, kNoCategory);
    if (region != kPhysMemNoRegion) {
        physMemRegionsQEV[region].functions = kMMIOFns;
        physMemRegionsQEV[region].data = memory;
        thePhysMem->regions[region].callback = SCB_GetCallback(callback);
        thePhysMem->regions[region].callbackValue = value;
    }
    return region;
}

uint32_t PhysMem_CreateUserMMIORegion(uint64_t numPages, uint32_t flags, const char* name,
                                      PhysMemUserMMIOFn callback, MXUserRecLock* lock, void* data) {
    // The index is needed before the region exists, as part of the value stored with it: the fifth
    // target has index 4 and the value 4100. The entry is added only on success, so a failed
    // creation leaves the index to the next one.
    const auto index = static_cast<uint32_t>(userMMIO.size());
    const uint32_t region =
        PhysMem_CreateMMIORegion(numPages, flags, name, SCB_GetHandle("PhysMemIOUserCallback"),
                                 kUserMMIOBase + index, nullptr);
    if (region != kPhysMemNoRegion) {
        physMemRegionsQEV[region].lock = lock;
        userMMIO.push_back({region, callback, data});
    }
    return region;
}

void PhysMem_SilenceUserMMIO(const MXUserRecLock* lock) {
    for (UserMMIO& target : userMMIO) {
        if (physMemRegionsQEV[target.region].lock == lock) {
            // The entry stays, because removing it would shift the numbers of those behind it.
            // Reads now leave the request's data as they came. The region keeps its lock, and
            // ServeUserMMIO() goes on taking it. A null `lock` would match the regions that were
            // created without one.
            target.callback = [](void*, uint64_t, uint32_t, uint32_t, void*) {};
        }
    }
}

uint32_t PhysMem_CreateSCBLockerRegion(uint64_t numPages, uint32_t flags, const char* name,
                                       uint32_t callback, uint64_t value) {
    // The functions are left empty since the pages are locked through a callback stored below.
    // PhysMem_UnlockPage() therefore stops at its check for such a region, and so does
    // PhysMem_LockPage() if the page has no MPN yet.
    const uint32_t region = PhysMem_CreateCustomRegion(numPages, flags | PHYSMEM_REGION_UNCHARGED,
                                                       name, {}, nullptr, kNoCategory);
    if (region != kPhysMemNoRegion) {
        thePhysMem->regions[region].pageLocker = SCB_GetCallback(callback);
        thePhysMem->regions[region].lockerValue = value;
    }
    return region;
}

// Makes a single attempt: it doesn't wait for host memory like ServeLockPage(), so the caller has
// to deal with kPhysMemPageNoMemory. It doesn't set PHYSMEM_PAGE_LOCKED either.
int32_t PhysMem_LockPage(uint64_t bpn) {
    VERIFY(PhysMem_IsPage(bpn));
    const RecLockScope scope(physMemLock);
    return EnsureLocked(bpn, PhysMem_GetPageEntry(RegionOf(bpn), PageOf(bpn)));
}

int32_t PhysMem_UnlockPage(uint64_t bpn) {
    VERIFY(PhysMem_IsPage(bpn));
    const RecLockScope scope(physMemLock);
    PhysMemPageEntry* entry = PhysMem_GetPageEntry(RegionOf(bpn), PageOf(bpn));
    const PhysMemRegionOps& ops = physMemRegionsQEV[RegionOf(bpn)];
    VERIFY(ops.functions.lockPage != nullptr);
    // With MONITOR_CONTROL_DIRTY_ON_UNLOCK set, every page is handed over as written, whatever its
    // own flag says.
    const bool written = (entry->flags & PHYSMEM_PAGE_WRITTEN) != 0 ||
                         MonitorControl_IsSet(MONITOR_CONTROL_DIRTY_ON_UNLOCK);
    uint64_t mpn = entry->GetMPN();
    // Noted before the entry is cleared. A page without an MPN wasn't charged, so discharging it
    // would make the counts too low.
    const bool hadPage = mpn != kPhysMemNoMPN;
    const int32_t status = ops.functions.lockPage(
        true, PageOf(bpn), written ? uint32_t{PHYSMEM_LOCK_PAGE_WRITTEN} : 0, &mpn, ops.data);
    entry->flags &= static_cast<uint8_t>(~(PHYSMEM_PAGE_WRITTEN | PHYSMEM_PAGE_LOCKED));
    entry->SetMPN(kPhysMemNoMPN);
    if (hadPage) {
        Discharge(RegionOf(bpn));
    }
    return status;
}

// ---- Mappings ----------------------------------------------------------------------------------

uint32_t PhysMem_MapRegion(uint32_t region, uint64_t firstGPPN, uint32_t priority) {
    // Checked here because the next statement already uses the region as an index, ahead of the
    // check in PhysMemMapInt().
    VERIFY(region < kPhysMemRegions);
    return PhysMem_MapRegionRange(region, firstGPPN, kPhysMemAllVCPUs, 0,
                                  thePhysMem->regions[region].numPages, priority);
}

uint32_t PhysMem_MapRegionRange(uint32_t region, uint64_t firstGPPN, int32_t vcpu,
                                uint64_t firstPage, uint64_t numPages, uint32_t priority) {
    // No pages would put the last GPPN before the first.
    VERIFY(numPages != 0);
    const RecLockScope scope(physMemLock);
    return PhysMemMapInt(region, firstGPPN, firstGPPN + numPages - 1, vcpu, firstPage, priority);
}

void PhysMem_UnmapRegion(uint32_t mapping) {
    const RecLockScope scope(physMemLock);
    // The inner call runs first, so the slot is already free when the lookups are built. Its
    // result decides whether one virtual CPU or all of them are told.
    PhysMemRequestRebuild(PhysMemUnmapInt(mapping));
}

uint32_t PhysMem_SetGart(uint64_t firstGPPN, std::span<const uint64_t> bpns, uint64_t firstSlot,
                         uint32_t priority) {
    VERIFY(!bpns.empty() && priority <= 255);
    const RecLockScope scope(physMemLock);
    // Dropped before a slot is taken, so there is at most one GART and its old slot can be used
    // again.
    DropGart();
    const uint32_t slot = TakeSlot();
    // `base` is the GPPN of slot 0 of the table, as it is that of page 0 for other regions. The
    // last GPPN relies on `bpns` not being empty.
    physMemMappings.slots[slot] = {
        .region = kPhysMemGartRegion,
        .vcpu = kPhysMemAllVCPUs,
        .base = firstGPPN - firstSlot,
        .first = firstGPPN,
        .last = firstGPPN + bpns.size() - 1,
        .key = KeyOf(priority, kPhysMemGartRegion, slot),
        .inUse = true,
        .isPrivate = false,
    };
    PhysMemFillGart(bpns);
    // DropGart() sets this only if there was a GART before, so the first one needs it here.
    thePhysMem->gartChanged = true;
    PhysMemRequestRebuild(kPhysMemAllVCPUs);
    return slot;
}

void PhysMem_RemoveGart() {
    const RecLockScope scope(physMemLock);
    DropGart();
    PhysMemRequestRebuild(kPhysMemAllVCPUs);
}

void PhysMem_SetReadOnly(uint32_t region, uint64_t firstPage, uint32_t numPages, bool readOnly) {
    ServeProtect(
        {.firstBPN = PhysMem_BPN(region, firstPage), .numPages = numPages, .add = readOnly});
}

void PhysMem_Rebuild() {
    SVGA_SyncPhysMem();
    const RecLockScope scope(physMemLock);
    PhysMemRequestRebuild(kPhysMemAllVCPUs);
}

// ---- Questions ---------------------------------------------------------------------------------

bool PhysMem_IsValidRange(uint64_t address, uint64_t length) {
    const uint64_t top = thePhysMem->topAddress;
    // Avoids `address` + `length`, which could wrap. With a top of 0xFFF, 16 bytes at 0xFF0 are
    // valid and 17 aren't. The comparison with `address` must precede the subtraction, and an
    // empty range isn't valid.
    return length > 0 && top >= address && top - address + 1 >= length;
}

bool PhysMem_ArePagesValid(const uint64_t* gppns, size_t count) {
    // An empty list counts as valid.
    return std::all_of(gppns, gppns + count,
                       [](uint64_t gppn) { return gppn <= thePhysMem->topGPPN; });
}

uint32_t PhysMem_GetPhysBits() { return *physMemPASize; }

bool PhysMem_CheckTopOfMemory(uint64_t pages) {
    const uint64_t limit = HostPages();
    const uint64_t top = MainMem_GetLastPPN();
    // The first comparison keeps the subtraction from wrapping. With a limit of 16777216 pages and
    // a last page of 16777000, up to 215 more pages are accepted.
    if (top < limit && pages < limit - top) {
        return true;
    }
    Warning(
        "New top of memory memory exceeds the maximum supported by RVI/EPT on this platform.\n");
    return false;
}

bool PhysMem_CanAccessDirectly() {
    // The thread `qevThreadID` has access while neither the virtual CPUs nor the graphics thread
    // run. Elsewhere only virtual CPU 0 has it, and only while a checkpoint is being saved.
    if (VThread_CurID() == qevThreadID) {
        return !IsMemoryInUse();
    }
    return QEV_GetCurrentVCPU() == 0 && Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;
}

static uint64_t SumOfPages(uint32_t excludedFlags) {
    uint64_t sum = 0;
    for (const PhysMemRegion& region : thePhysMem->regions) {
        // With 0 for `excludedFlags` no region is left out. PhysMem_TotalRAMPages() leaves out
        // register regions even if they have memory behind them, because those carry
        // PHYSMEM_REGION_MMIO as well.
        if ((region.flags & PHYSMEM_REGION_IN_USE) != 0 && (region.flags & excludedFlags) == 0) {
            sum += region.numPages;
        }
    }
    return sum;
}
uint64_t PhysMem_TotalPages() { return SumOfPages(0); }
uint64_t PhysMem_TotalRAMPages() { return SumOfPages(PHYSMEM_REGION_MMIO); }

// Works in two steps: the requester's DMA translation gives an address, and the run that contains
// it gives the BPN. The two kinds of failure differ: 0 for a GPPN out of range or a hole,
// kPhysMemNoBPN if the translation fails.
uint64_t PhysMem_GPPNToBPN(uint64_t gppn, uint32_t access, uint32_t requester) {
    if (!PhysMemIsAddressable(gppn)) {
        return 0;
    }
    uint64_t address;
    if (PhysMemTranslateDMA(gppn << kPageShift, &address, 1, &access, requester) == 0) {
        return kPhysMemNoBPN;
    }
    // Held until the BPN is computed, because `run` is a reference and a rebuild under this lock
    // could change what it refers to.
    const RecLockScope scope(physMemLock);
    const uint64_t page = address >> kPageShift;
    const PhysMemRunInfo& run = PhysMemFindRun(page);
    return (run.flags & PHYSMEM_RUN_HOLE) != 0 ? 0 : PhysMemRunBPN(run, page);
}

POWERON_ROW(47, "PhysMem", PowerOn, PowerOff);
