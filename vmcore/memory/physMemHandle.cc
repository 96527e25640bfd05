// Access to guest memory: handles, copies, and the locks and threads that take part.
#include "vmcore/memory/physMemHandle.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/containers/bitVector.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "qev/calls/chipset.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMemInt.h"
#include "vmcore/memory/viommu.h"
#include "vmcore/monitorAction.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/physMem"

// Read in place of the shared variable while there is none, so that physMemDmaExtEnabled can be
// followed at any time. PhysMemHandle_PowerOff points back here.
static std::atomic<uint8_t> noDmaExt = 0;
std::atomic<uint8_t>* physMemDmaExtEnabled = &noDmaExt;

// What holds without an IOMMU. The code below compares translateDMA, isProtected, beginDMA and
// endDMA with null before it calls them.
VIOMMUOps viommuOps = {
    .translateDMA = nullptr,
    .isProtected = nullptr,
    .isRemappableMSI = [](uint64_t) { return false; },
    .remapMSI = nullptr,
    .allowsCompatibilityMSI = [](uint32_t) { return true; },
    .beginDMA = nullptr,
    .endDMA = nullptr,
    .invalidateContext = nullptr,
    .powerOnLate = nullptr,
    .powerOff = nullptr,
};

namespace {

// Buffers for refused writes that may exist at one time; beyond them writes share writeDummy.
constexpr uint32_t kMaxDummyBuffers = 10;
constexpr uint32_t kTracedWrite = 33;    // the monitor's name for writes of the process
constexpr uint64_t kNoDMA = UINT64_MAX;  // context of a handle that no device asked for
constexpr int32_t kPoolSize = 256;
// Zero, and thus distinct from the errors, which are negative.
constexpr auto kFound = PhysMemError{};
constexpr uint64_t kAlwaysAllowed = 16 << 20;  // bytes that the guest may ask for at once

// What stands in for pages without memory. Writes to the second are never read.
alignas(kPageSize) uint8_t readDummy[kPageSize];
alignas(kPageSize) uint8_t writeDummy[kPageSize];

// Guarded by "physMemLock".
PhysMemPooledHandle pool[kPoolSize];
// A set bit marks a free slot of the pool. Null before power-on and after power-off.
std::unique_ptr<BitVector> freeHandles;

// A lock of any kind behind two functions. `destroy` may be set only where `lock` is an
// MXUserRecLock, since PhysMemHandle_PowerOff casts it to one.
struct DeviceLock {
    uint32_t rank;
    void (*acquire)(void* lock);
    void (*release)(void* lock);
    void* lock;
    bool destroy;
};
std::vector<DeviceLock> physMemMutexList;  // by rising rank; guarded by "physMemLock"
// The locks that were really taken. physMemMutexList may have grown since, and releasing by that
// list would release locks that nobody took.
std::vector<DeviceLock> acquiredLocks;     // guarded by all of them

std::atomic<int> registeredThreads = 0;
// This thread's share of registeredThreads; it catches a thread that unregisters more often than
// it registered.
thread_local int registrations = 0;

uint64_t GPPNOf(uint64_t address) { return address >> kPageShift; }
uint32_t OffsetOf(uint64_t address) { return static_cast<uint32_t>(address % kPageSize); }

// ---- Devices' addresses ------------------------------------------------------------------------

bool IsBehindIOMMU(uint32_t requester) {
    // Requesters up to PHYSMEM_REQUESTER_DIRECT use guest-physical addresses as they are, even
    // while the IOMMU is on.
    return *physMemDmaExtEnabled != 0 && requester > PHYSMEM_REQUESTER_DIRECT &&
           viommuOps.translateDMA != nullptr;
}

// The word holds the size in megabytes in bits 4 to 11 and the end of the range in its upper 12
// bits: 0x80000031 means 3 MB below 0x80000000, so from 0x7FD00000 on. The last comparison
// subtracts instead of adding address and length, which could overflow.
bool TouchesTXTRange(uint64_t address, uint64_t length) {
    const uint32_t word = TXT_GetProtectedRange();
    const uint64_t size = uint64_t{word >> 4 & 0xFF} << 20;
    const uint64_t end = word & 0xFFF00000;
    const uint64_t start = end - std::min(size, end);
    return size != 0 && address < end && (address >= start || length > start - address);
}

// The address is the one the device used, before translation. One counter throttles the faults of
// all devices together.
void LogFault(uint64_t address, uint64_t length, uint32_t access) {
    static uint32_t times = 0;
    LogThrottled(&times, "%s: pa=%#lx len=%#lx flags=%#x\n", "PhysMemHandleDmarFault", address,
                 length, access);
}

// Passes on the handle's length, so that must be set before. Without an IOMMU function the context
// stays 0.
void BeginDMA(PhysMemHandle* handle, uint32_t access, uint32_t requester) {
    handle->dmaContext = 0;
    if (viommuOps.beginDMA != nullptr) {
        viommuOps.beginDMA(&handle->dmaContext, handle->length, access, requester);
    }
}

// ---- Mapping -----------------------------------------------------------------------------------

struct Place {
    uint64_t region;
    // In bytes from the start of the region.
    uint64_t offset;
};

// Where a guest-physical range lies that one run shows. kFound, or why it doesn't.
inline PhysMemError FindPlace(uint64_t address, uint64_t length, uint32_t access, Place* place) {
    const uint64_t gppn = GPPNOf(address);
    const PhysMemRunInfo& run = PhysMemFindRun(gppn);
    // Covers protected pages as well, when the access is a write.
    if (PhysMemIsRefused(run, access)) [[unlikely]] {
        return PHYSMEM_ERROR_HOLE;
    }
    // Neighbouring pages of the aperture may show unrelated pages, so a piece ends there with its
    // page. Elsewhere it reaches to the end of the run.
    const uint64_t lastInPiece = (run.flags & PHYSMEM_RUN_GART) != 0 ? gppn : run.last;
    // Neither side overflows: GPPNs have at most 52 bits.
    if (length > ((lastInPiece - gppn + 1) << kPageShift) - OffsetOf(address)) [[unlikely]] {
        // With a run that ends at page 0x10, a range from 0xFF00 on may have 0x2000 - 0xF00 =
        // 0x1100 bytes. Longer ones aren't lost: Get tries them again page by page.
        return PHYSMEM_ERROR_SPLIT;
    }
    // Splits the BPN: 0x100000123 with an address that ends in 0x045 gives region 1, offset
    // 0x123045.
    const uint64_t bpn = PhysMemRunBPN(run, gppn);
    *place = {bpn >> 32, (bpn & UINT32_MAX) << kPageShift | OffsetOf(address)};
    // A mapping may reach beyond its region. A slot of the aperture may name any page, also that of
    // ones, which nobody writes.
    const bool isInside = place->region != kPhysMemBusError && place->region < kPhysMemRegions &&
                          place->offset + length <= thePhysMem->regions[place->region].numPages
                                                        << kPageShift;
    // The page of ones counts as a hole, too. Its readers get ones from readDummy instead, and
    // writes to it go to a dummy.
    return isInside ? kFound : PHYSMEM_ERROR_HOLE;
}

// Maps a range that lies inside a region. Returns the address, which is the record's too, or an
// error.
[[gnu::hot]] uint8_t* PhysMemRegionMap(uint64_t region, uint64_t offset, uint64_t length,
                                       PhysMemMapRecord* record) {
    // Callers have checked that the region exists and that the range lies inside it.
    const PhysMemRegionOps& ops = physMemRegionsQEV[region];
    const uint64_t inPage = offset % kPageSize;
    // An extent's guestPage and translatedPage aren't filled in here. PhysMem_RevalidateGuestPages
    // reads them and so needs a record from PhysMem_MapGuestPages.
    record->region = static_cast<uint32_t>(region);
    record->numExtents = 1;
    record->extent.firstPage = offset >> kPageShift;
    // Counts each page that is touched: offset 0x1F80 with 0x100 bytes gives (0xF80 + 0x100 +
    // 0xFFF) >> 12 = 2 pages, beginning with page 1.
    record->extent.numPages = (inPage + length + kPageSize - 1) >> kPageShift;
    // Registers have no `map`; devices that reach them get an error here, and a dummy from Get.
    if (ops.functions.map == nullptr) [[unlikely]] {
        return record->address = PhysMem_ErrorAddress(PHYSMEM_ERROR_MMIO);
    }
    uint8_t* const address = ops.functions.map(*record, ops.data);
    // `map` answers with the start of the first page. An error must stay as it is: -3 plus an
    // offset of 16 would be 13, which PhysMem_IsError takes for an address.
    return record->address = PhysMem_IsError(address) ? address : address + inPage;
}

// Takes its own copy of region and offset out of the run, so that `place` remains usable when the
// lock is gone, whatever happens to the mappings.
[[gnu::noinline]] PhysMemError FindPlaceUnderLock(uint64_t address, uint64_t length,
                                                  uint32_t access, Place* place) {
    const RecLockScope scope(physMemLock);
    return FindPlace(address, length, access, place);
}

// The same for a guest-physical range. The record's access tells what is wanted. The region is
// asked without the lock: it may wait for threads that need it.
[[gnu::hot]] uint8_t* PhysMemLookup(uint64_t address, uint64_t length, PhysMemMapRecord* record) {
    Place place;
    // The record's access is used, not the caller's, because translation may have added flags to
    // it.
    const PhysMemError error = (record->access & PHYSMEM_UNDER_LOCK) != 0
                                   ? FindPlaceUnderLock(address, length, record->access, &place)
                                   : FindPlace(address, length, record->access, &place);
    return error == kFound ? PhysMemRegionMap(place.region, place.offset, length, record)
                           : record->address = PhysMem_ErrorAddress(error);
}

// The short way for most reads: the range's address in a region that can be read without being
// mapped. Null for all others.
inline const uint8_t* FindReadable(uint64_t address, uint64_t length, uint32_t access) {
    Place place;
    // This way leaves out BeginDMA, translation, the lock and `unmap`. It is therefore closed as
    // soon as one of the first three is wanted. Ranges that cross runs or meet a hole take the
    // long way, too.
    if (*physMemDmaExtEnabled != 0 || viommuOps.beginDMA != nullptr ||
        (access & PHYSMEM_UNDER_LOCK) != 0 ||
        FindPlace(address, length, PHYSMEM_READ, &place) != kFound) {
        return nullptr;
    }
    const uint8_t* const readable = physMemRegionsQEV[place.region].readable;
    return readable != nullptr ? readable + place.offset : nullptr;
}

// A range longer than all memory has pages that aren't there, for each of which a handle would need
// memory of the host.
bool IsAllowed(uint64_t address, uint64_t length, uint32_t access) {
    // PHYSMEM_ANY_RANGE lifts the check of the addresses, not that of the length: 32 MB are 8,192
    // pages and pass only if the RAM regions have at least as many.
    return length != 0 &&
           (length <= kAlwaysAllowed || length >> kPageShift <= PhysMem_TotalRAMPages()) &&
           ((access & PHYSMEM_ANY_RANGE) != 0 || PhysMem_IsValidRange(address, length));
}

// One page here means one piece, however long it is: ForEachPiece and Unmap tell by numPages == 1
// that `data` covers the whole range and that there are no records to go through.
void SetContiguous(PhysMemHandle* handle, uint8_t* data, uint32_t offset) {
    handle->offset = offset;
    handle->numPages = 1;
    handle->data = data;
    handle->pages = nullptr;
}

// Writes get a buffer of their own as long as there are few: a device may read back what it wrote.
uint8_t* GetDummy(uint64_t length, uint32_t access) {
    // Reads can share one page of ones, as the range doesn't leave its page: Get has checked that.
    if ((access & PHYSMEM_WRITE) == 0) {
        return readDummy;
    }
    uint8_t* buffer = writeDummy;
    // Each buffer counts as one page, however short it is. UnmapContiguous frees it and gives the
    // page back to the count.
    if (OvhdMem_GetPagesUsed(OvhdUser_QevPhysMemErrPages) < kMaxDummyBuffers) {
        OvhdMem_AllocPages(OvhdUser_QevPhysMemErrPages, 1);
        buffer = static_cast<uint8_t*>(Util_MallocOrPanic(length));
    } else {
        static std::atomic<bool> warned = false;
        if (!warned.exchange(true)) {
            Warning("%s: Ran out of error pages.\n", "PhysMemSetupDummyPage");
        }
    }
    // Ones, as addresses without memory read. The shared page is filled anew as well, for it may
    // hold what another device wrote.
    memset(buffer, 0xFF, length);
    return buffer;
}

void PhysMemSetupDummyPage(uint64_t address, uint64_t length, uint32_t access,
                           PhysMemHandle* handle) {
    // An error in place of the dummy's address: no region has mapped this range, so none may be
    // asked to unmap it. Holes and registers end up with this same error.
    handle->record.address = PhysMem_ErrorAddress(PHYSMEM_ERROR_FAULT);
    handle->record.access = access;
    SetContiguous(handle, GetDummy(length, access), OffsetOf(address));
}

void MapByPages(uint64_t address, uint64_t length, uint32_t access, uint32_t requester,
                PhysMemHandle* handle) {
    // For address 0x1F80 and 0x1100 bytes this gives 3 pages, with pieces of 0x80, 0x1000 and 0x80
    // bytes.
    const uint64_t numPages = (OffsetOf(address) + length + kPageSize - 1) >> kPageShift;
    // A length close to 2^64 would wrap the sum above to a small count, and the loop below would
    // run over the end of its arrays. numPages must also fit into the handle's 32 bits.
    VERIFY(length <= UINT64_MAX - 2 * kPageSize && numPages <= UINT32_MAX);
    handle->offset = OffsetOf(address);
    // At least 2, since Get comes here only with ranges that cross the end of a page. A count of 1
    // would be taken for a range in one piece.
    handle->numPages = static_cast<uint32_t>(numPages);
    handle->data = nullptr;
    static_assert(sizeof(PhysMemMapRecord) + sizeof(uint8_t*) == 64);  // as the header says
    // Records and addresses share one block, 64 bytes for each page, so that UnmapPages has a
    // single pointer to free. 256 pages take 16 KB.
    handle->records = static_cast<PhysMemMapRecord*>(
        Util_MallocOrPanic(numPages * (sizeof(PhysMemMapRecord) + sizeof(uint8_t*))));
    handle->pages = reinterpret_cast<uint8_t**>(handle->records + numPages);
    for (uint64_t page = 0; page < numPages; page++) {
        const uint64_t piece = std::min(kPageSize - OffsetOf(address), length);
        PhysMemMapRecord& record = handle->records[page];
        // Starts from the caller's access for each page, as the translation may change the
        // record's.
        record.access = access;
        uint64_t translated;
        // A page that is translated in part counts as refused. The others go on, so that one bad
        // page doesn't cost the device the whole range.
        if (PhysMemTranslateDMA(address, &translated, piece, &record.access, requester) == piece) {
            PhysMemLookup(translated, piece, &record);
        } else {
            LogFault(address, piece, access);
            record.address = PhysMem_ErrorAddress(PHYSMEM_ERROR_FAULT);
        }
        // Holds the error if there is one. For the first page the address already includes the
        // offset within the page, which ForEachPiece has to allow for.
        handle->pages[page] = record.address;
        address += piece;
        length -= piece;
    }
}

// ---- Unmapping ---------------------------------------------------------------------------------

bool IsTraced(const uint8_t* bits, const PhysMemExtent& extent) {
    // There is one bit for each page of the region, lowest bit first.
    const uint64_t end = extent.firstPage + extent.numPages;
    for (uint64_t page = extent.firstPage; page < end;) {
        const uint8_t byte = __atomic_load_n(bits + page / 8, __ATOMIC_RELAXED);
        if (byte == 0) {
            // Skips to the first page of the next byte: from page 13 in an empty byte to page 16.
            page = (page / 8 + 1) * 8;
        } else if ((byte >> page % 8 & 1) != 0) {
            return true;
        } else {
            page++;
        }
    }
    return false;
}

void PhysMemNotifyTracedWrites(const uint8_t* bitmap, const PhysMemMapRecord& record) {
    // A region's bits start at a byte of their own, so page numbers within the region can be used
    // unchanged.
    const uint8_t* const bits = bitmap + thePhysMem->regions[record.region].traceOffset;
    for (const PhysMemExtent& extent : record.Extents()) {
        // One traced page is enough to report the whole extent, in a single message.
        if (IsTraced(bits, extent)) {
            // The address has the region's number above bit 44, as in PhysMemUserMMIOFn: page 0x20
            // of region 3 is 0x300000020000. `reserved` fills the struct up to 24 bytes, so that
            // no unset padding goes to the monitor.
            struct {
                uint64_t busAddress;
                uint64_t length;
                uint32_t kind;
                uint32_t reserved;
            } const body = {uint64_t{record.region} << 44 | extent.firstPage << kPageShift,
                            extent.numPages << kPageShift, kTracedWrite, 0};
            MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_TRACED_WRITE, body),
                                     MonitorAction_TargetVCPU());
        }
    }
}

[[gnu::hot]] void NotifyWrites(const PhysMemMapRecord& record) {
    // Read once, so that the pointer that is tested is also the one that is used.
    const uint8_t* const bitmap = busmemTraceBitmap;
    if ((record.access & PHYSMEM_WRITE) != 0 && bitmap != nullptr) {
        PhysMemNotifyTracedWrites(bitmap, record);
    }
}

[[gnu::hot]] void UnmapRecord(const PhysMemMapRecord& record) {
    // The region's function still needs the extents, so they are deleted after it. A single extent
    // lies in the record itself; an array of them belongs to the record.
    const PhysMemRegionOps& ops = physMemRegionsQEV[record.region];
    if (ops.functions.unmap != nullptr) {
        ops.functions.unmap(record, ops.data);
    }
    if (record.numExtents != 1) {
        delete[] record.extents;
    }
}

// ---- Handles -----------------------------------------------------------------------------------
//
// Here, so that they become part of PhysMem_Read and PhysMem_Write.

[[gnu::hot]] inline void Get(uint64_t address, uint64_t length, uint32_t access, uint32_t requester,
                             PhysMemHandle* handle) {
    // Must come before BeginDMA, which reads it. Get tries the whole range in one piece first,
    // then falls back to a dummy or to single pages. It reports no failure to its caller.
    handle->length = length;
    BeginDMA(handle, access, requester);
    uint64_t translated;
    handle->record.access = access;
    const bool isAllowed = PhysMemTranslateDMA(address, &translated, length, &handle->record.access,
                                               requester) == length;
    if (isAllowed) [[likely]] {
        uint8_t* const data = PhysMemLookup(translated, length, &handle->record);
        if (!PhysMem_IsError(data)) [[likely]] {
            SetContiguous(handle, data, OffsetOf(translated));
            return;
        }
    }
    // Within one page a second try would find nothing new, so a dummy takes its place. A longer
    // range may have failed merely because it crosses runs, and its pages may still be found one
    // by one. Only refused translations are logged, not holes.
    if (length <= kPageSize - OffsetOf(address)) {
        if (!isAllowed) {
            LogFault(address, length, access);
        }
        PhysMemSetupDummyPage(address, length, access, handle);
    } else {
        MapByPages(address, length, access, requester, handle);
    }
}

inline void EndDMA(PhysMemHandle* handle) {
    // Handles of PhysMem_GetRegion have begun nothing that could be ended.
    if (viommuOps.endDMA != nullptr && handle->dmaContext != kNoDMA) {
        viommuOps.endDMA(&handle->dmaContext);
    }
}

inline void UnmapContiguous(PhysMemHandle* handle) {
    if (handle->IsMemory()) [[likely]] {
        // By now writes must have been reported: this may delete the extents that NotifyWrites
        // goes through.
        UnmapRecord(handle->record);
    } else if (handle->data != readDummy && handle->data != writeDummy) {
        // Neither of the shared pages, so it is a buffer that GetDummy allocated and counted.
        free(handle->data);
        OvhdMem_FreePages(OvhdUser_QevPhysMemErrPages, 1);
    }
}

void UnmapPages(PhysMemHandle* handle) {
    for (uint32_t page = 0; page < handle->numPages; page++) {
        const PhysMemMapRecord& record = handle->records[page];
        // A page with an error was not mapped by its region, so there is nothing to report or to
        // undo.
        if (!PhysMem_IsError(record.address)) {
            NotifyWrites(record);
            UnmapRecord(record);
        }
    }
    // A handle that PhysMem_GetChecked refused is all zeros and has no block. Releasing it does no
    // harm here.
    if (handle->numPages != 0) {
        free(handle->records);
    }
}

inline void Unmap(PhysMemHandle* handle) {
    if (handle->numPages == 1) [[likely]] {
        if (handle->IsMemory()) [[likely]] {
            // Before the record is unmapped, while its extents still exist.
            NotifyWrites(handle->record);
        }
        UnmapContiguous(handle);
    } else {
        UnmapPages(handle);
    }
}

inline void Release(PhysMemHandle* handle) {
    // PhysMemHandle_EndDMA and PhysMemHandle_Unmap offer the two steps one by one, for mappings
    // that outlast an access.
    EndDMA(handle);
    Unmap(handle);
}

// ---- Contents ----------------------------------------------------------------------------------

// Calls `act` with the address, or the error, and the length of each piece of the range.
template <typename Act>
void ForEachPiece(const PhysMemHandle& handle, uint64_t offset, uint64_t length, const Act& act) {
    // Written so that offset plus length can't overflow. Handles without any bytes don't pass,
    // which is why PhysMem_Read, PhysMem_Write and PhysMem_Zero return early for them.
    VERIFY(handle.length != 0 && offset <= handle.length && length <= handle.length - offset);
    if (handle.numPages == 1) {
        act(handle.data + offset, length);
        return;
    }
    while (length != 0) {
        const uint64_t inPages = handle.offset + offset;
        const uint64_t page = GPPNOf(inPages);
        const uint64_t piece = std::min(kPageSize - OffsetOf(inPages), length);
        uint8_t* const start = handle.pages[page];
        // The first page's address already points at the range's first byte, the others at the
        // start of their page. With a handle offset of 0xF80, byte 0x40 lies at pages[0] + 0x40,
        // and byte 0x90 at pages[1] + 0x10. Errors are passed on unchanged, so that `act` can
        // recognize them.
        act(PhysMem_IsError(start) ? start : start + (page == 0 ? offset : OffsetOf(inPages)),
            piece);
        offset += piece;
        length -= piece;
    }
}

// ---- Main memory in pieces ---------------------------------------------------------------------

struct GuestPage {
    // Page numbers, not addresses: as the guest names the page, after translation, and within main
    // memory.
    uint64_t guest;
    uint64_t translated;
    uint64_t inRegion;
};

// Joins a page to the last extent only if all three numbers continue. PhysMem_RevalidateGuestPages
// depends on it: it translates an extent as one range from its first guest page. Guest pages 10
// and 12 stay apart even if they are pages 5 and 6 of main memory.
void AddPage(const GuestPage& page, std::vector<PhysMemExtent>* extents) {
    if (!extents->empty()) {
        PhysMemExtent& last = extents->back();
        if (last.firstPage + last.numPages == page.inRegion &&
            last.guestPage + last.numPages == page.guest &&
            last.translatedPage + last.numPages == page.translated) {
            last.numPages++;
            return;
        }
    }
    extents->push_back({page.inRegion, 1, page.guest, page.translated});
}

// False when one of the pages isn't main memory, or may not be written.
bool FindMainMemory(std::span<const uint64_t> gppns, const std::vector<uint64_t>& translated,
                    uint32_t access, std::vector<PhysMemExtent>* extents) {
    // Held for the whole list, so that all pages are looked up in the same state of the mappings.
    const RecLockScope scope(physMemLock);
    for (size_t i = 0; i < gppns.size(); i++) {
        const PhysMemRunInfo& run = PhysMemFindRun(translated[i]);
        // A refused page becomes BPN 0, whose region is kPhysMemBusError and thus fails the test
        // for main memory.
        const uint64_t bpn = PhysMemIsRefused(run, access) ? 0 : PhysMemRunBPN(run, translated[i]);
        if (bpn >> 32 != kPhysMemMainMemory ||
            (bpn & UINT32_MAX) >= thePhysMem->regions[kPhysMemMainMemory].numPages) {
            return false;
        }
        AddPage({gppns[i], translated[i], bpn & UINT32_MAX}, extents);
    }
    return true;
}

}  // namespace

void PhysMemHandle_PowerOn() {
    memset(readDummy, 0xFF, sizeof readDummy);
    // PhysMem_GetPooled needs this, even when it ends up taking a handle from the heap.
    freeHandles = BitVector_AllocOrPanic(kPoolSize);
    BitVector_FillRange(freeHandles.get(), 0, kPoolSize);
}

void PhysMemHandle_PowerOff() {
    // Only a warning: power-off goes on regardless.
    if (registeredThreads != 0) {
        Warning("PhysMem: %d threads still use guest memory.\n", registeredThreads.load());
    }
    // The list is emptied, too, so that the next power-on doesn't find locks of this one. Locks
    // registered without `destroy` stay with their owners.
    for (const DeviceLock& deviceLock : std::exchange(physMemMutexList, {})) {
        if (deviceLock.destroy) {
            MXUser_DestroyRecLock(static_cast<MXUserRecLock*>(deviceLock.lock));
        }
    }
    freeHandles = nullptr;
    physMemDmaExtEnabled = &noDmaExt;
}

// Returns how many bytes the device may access, 0 when it is refused; callers compare that with
// what they asked for. Without translation `translated` is read but not set here, so the caller
// must have put the address there.
uint64_t PhysMemTranslateByIOMMU(uint64_t address, uint64_t* translated, uint64_t length,
                                 uint32_t* access, uint32_t requester) {
    if (IsBehindIOMMU(requester)) {
        *access |= PHYSMEM_TRANSLATED;
        length = viommuOps.translateDMA(address, translated, length, *access, requester);
    } else if (requester == PHYSMEM_REQUESTER_CHIPSET && viommuOps.isProtected != nullptr &&
               viommuOps.isProtected(address, length)) {
        return 0;
    }
    // Tested after translation, so that remapped addresses can't lead into the range either. A
    // single byte in it refuses the whole access.
    return length != 0 && TouchesTXTRange(*translated, length) ? 0 : length;
}

void PhysMem_SetDmaExt(bool set, uint8_t extensions) {
    const RecLockScope scope(physMemLock);
    // Other extensions keep their bits: taking 0x1 from 0x5 leaves 0x4, and accesses are still
    // translated.
    if (set) {
        *physMemDmaExtEnabled |= extensions;
    } else {
        *physMemDmaExtEnabled &= static_cast<uint8_t>(~extensions);
    }
}

// ---- Handles -----------------------------------------------------------------------------------

void PhysMem_Get(uint64_t address, uint64_t length, uint32_t access, uint32_t requester,
                 PhysMemHandle* handle) {
    // Failure shows only in the contents: missing pages read as ones and drop writes. Lengths that
    // the guest chose belong in PhysMem_GetChecked, as MapByPages allocates memory for each page
    // and ends in VERIFY for extreme ones.
    Get(address, length, access, requester, handle);
}

bool PhysMem_GetChecked(uint64_t address, uint64_t length, uint32_t access, uint32_t requester,
                        PhysMemHandle* handle) {
    if (!IsAllowed(address, length, access)) {
        // Gives the handle no pages, so that unmapping it does nothing.
        memset(handle, 0, sizeof *handle);
        return false;
    }
    PhysMem_Get(address, length, access, requester, handle);
    return true;
}

void PhysMem_Release(PhysMemHandle* handle) { Release(handle); }

void PhysMemHandle_EndDMA(PhysMemHandle* handle) { EndDMA(handle); }

void PhysMemHandle_Unmap(PhysMemHandle* handle) { Unmap(handle); }

// Looks at the handle's one record only, as PhysMemHandle_NotifyWrites does, so neither suits a
// handle that was mapped page by page. Where writes need reporting, that call comes first.
void PhysMemHandle_UnmapNoNotify(PhysMemHandle* handle) { UnmapContiguous(handle); }

void PhysMemHandle_NotifyWrites(PhysMemHandle* handle) {
    if (handle->IsMemory()) {
        NotifyWrites(handle->record);
    }
}

PhysMemHandle* PhysMem_GetPooled(uint64_t address, uint64_t length, uint32_t access,
                                 uint32_t requester, PhysMemPooledHandle** chain) {
    PhysMemPooledHandle* taken;
    {
        const RecLockScope scope(physMemLock);
        uint64_t index;
        if (BitVector_FindNextBit(freeHandles.get(), 0, true, &index)) {
            // The slot is taken under the lock that found it, so two threads can't get the same
            // one.
            BitVector_SetRange(freeHandles.get(), index, 1, false);
            taken = &pool[index];
            taken->poolIndex = static_cast<int32_t>(index);
        } else {
            // An exhausted pool isn't an error. The index of -1 tells PhysMem_ReleaseList to
            // delete the handle.
            taken = new PhysMemPooledHandle;
            taken->poolIndex = -1;
        }
    }
    // Outside the lock, as the region's `map` may wait for threads that need it.
    PhysMem_Get(address, length, access, requester, &taken->handle);
    // New handles go to the front, so the chain is released in the opposite order.
    taken->next = std::exchange(*chain, taken);
    return &taken->handle;
}

PhysMemHandle* PhysMem_GetPooledChecked(uint64_t address, uint64_t length, uint32_t access,
                                        uint32_t requester, PhysMemPooledHandle** chain) {
    // A refused range leaves the chain as it was.
    return IsAllowed(address, length, access)
               ? PhysMem_GetPooled(address, length, access, requester, chain)
               : nullptr;
}

void PhysMem_ReleaseList(PhysMemPooledHandle** chain) {
    while (*chain != nullptr) {
        PhysMemPooledHandle* released = *chain;
        PhysMem_Release(&released->handle);
        *chain = released->next;
        // `next` has been read by now: once the slot is free, another thread may take it and
        // overwrite the link. The lock is taken for each handle anew, after its release, and isn't
        // held by this function while a region unmaps.
        const RecLockScope scope(physMemLock);
        if (released->poolIndex < 0) {
            delete released;
        } else {
            BitVector_FillRange(freeHandles.get(), static_cast<uint64_t>(released->poolIndex), 1);
        }
    }
}

uint8_t* PhysMem_GetRegion(uint32_t region, uint64_t offset, uint64_t length, uint32_t access,
                           PhysMemHandle* handle) {
    VERIFY(region < kPhysMemRegions);
    const uint64_t size = thePhysMem->regions[region].numPages << kPageShift;
    // The subtraction can't go below zero after the first test, and no sum can overflow.
    VERIFY(offset <= size && length <= size - offset);
    handle->length = length;
    // No device asked, so nothing is translated, and EndDMA leaves this handle alone. Mappings
    // aren't consulted, so protection of pages isn't checked either.
    handle->dmaContext = kNoDMA;
    handle->record.access = access;
    uint8_t* const address = PhysMemRegionMap(region, offset, length, &handle->record);
    // No dummy stands in on failure: `data` is then the error itself, and callers have to test the
    // result.
    SetContiguous(handle, address, OffsetOf(offset));
    return address;
}

bool PhysMem_GetMainMem(uint64_t address, uint64_t length, uint32_t access, PhysMemHandle* handle) {
    if (!PhysMem_IsValidRange(address, length)) {
        return false;
    }
    // Takes no lock unless the access asks for it.
    RecLockScope scope((access & PHYSMEM_UNDER_LOCK) != 0 ? physMemLock : nullptr);
    const uint64_t gppn = GPPNOf(address);
    const PhysMemRunInfo& run = PhysMemFindRun(gppn);
    // Outside the aperture the GPPN plus the run's delta is the BPN, whose upper half must be main
    // memory's number. The last byte has to lie in the same run, as there is no fallback to single
    // pages here.
    if (PhysMemIsRefused(run, access) || (run.flags & PHYSMEM_RUN_GART) != 0 ||
        (gppn + run.delta) >> 32 != kPhysMemMainMemory || GPPNOf(address + length - 1) > run.last) {
        return false;
    }
    // BPN 0x1000C0000 begins at offset 0xC0000000 of main memory.
    const uint64_t start = ((gppn + run.delta) & UINT32_MAX) << kPageShift;
    // What is needed from the run has been copied, and mapping may wait for threads that want the
    // lock.
    scope.Release();
    return !PhysMem_IsError(
        PhysMem_GetRegion(kPhysMemMainMemory, start + OffsetOf(address), length, access, handle));
}

bool PhysMem_MapGuestPages(const uint64_t* gppns, size_t count, uint32_t access, uint32_t requester,
                           bool* fault, PhysMemHandle* handle) {
    bool ignored;
    fault = fault != nullptr ? fault : &ignored;
    *fault = false;
    handle->length = count << kPageShift;
    handle->record.access = access;
    BeginDMA(handle, access, requester);

    std::vector<uint64_t> translated(count);
    // Ends at the first fault, as the mapping is made for all pages or for none.
    for (size_t i = 0; i < count && !*fault; i++) {
        const uint64_t address = gppns[i] << kPageShift;
        uint64_t target = 0;
        // The guest may have put any number in its list, so this is tested before the address is
        // translated.
        if (!PhysMemIsAddressable(gppns[i]) ||
            PhysMemTranslateDMA(address, &target, kPageSize, &handle->record.access, requester) !=
                kPageSize) {
            LogFault(address, kPageSize, access);
            *fault = true;
        }
        translated[i] = GPPNOf(target);
    }
    std::vector<PhysMemExtent> extents;
    if (*fault || !FindMainMemory({gppns, count}, translated, access, &extents)) {
        *fault = true;
        // Ends what BeginDMA began, as each failing way out must. `fault` is true for refused
        // pages, holes, protected pages and memory other than main memory.
        PhysMemHandle_EndDMA(handle);
        return false;
    }

    PhysMemMapRecord& record = handle->record;
    record.region = kPhysMemMainMemory;
    record.numExtents = extents.size();
    if (extents.size() == 1) {
        // The record's own place for a single extent; UnmapRecord relies on this distinction when
        // it decides whether to delete.
        record.extent = extents[0];
    } else {
        record.extents = new PhysMemExtent[extents.size()];
        std::ranges::copy(extents, record.extents);
    }
    const PhysMemRegionOps& ops = physMemRegionsQEV[kPhysMemMainMemory];
    record.address = ops.functions.map(record, ops.data);
    if (PhysMem_IsError(record.address)) {
        // The caller won't release a handle it didn't get, so the array goes here. `fault` stays
        // false: the pages were fine, but the region couldn't bring them together.
        if (extents.size() != 1) {
            delete[] record.extents;
        }
        PhysMemHandle_EndDMA(handle);
        return false;
    }
    // Whole pages, hence no offset.
    SetContiguous(handle, record.address, 0);
    return true;
}

bool PhysMem_RevalidateGuestPages(PhysMemHandle* handle, uint32_t requester) {
    const uint32_t access = handle->record.access;
    // The pages were looked up with translation and the device no longer has it, or the reverse.
    // Nothing has begun yet, so nothing needs ending.
    if (((access & PHYSMEM_TRANSLATED) != 0) != IsBehindIOMMU(requester)) {
        return false;
    }
    // On success the DMA stays open, and the caller ends it after the access.
    BeginDMA(handle, access, requester);
    if (!PhysMem_IsDMATranslated()) {
        return true;
    }
    const auto isSame = [&](const PhysMemExtent& extent) {
        // An extent of 4 pages from guest page 0x200, once translated to page 0x900, still holds
        // if all 0x4000 bytes from 0x200000 on translate in one piece that begins in page 0x900.
        const uint64_t length = extent.numPages << kPageShift;
        uint64_t translated;
        // A copy, so that checking leaves the record's access alone.
        uint32_t ignored = access;
        return PhysMemTranslateDMA(extent.guestPage << kPageShift, &translated, length, &ignored,
                                   requester) == length &&
               GPPNOf(translated) == extent.translatedPage;
    };
    if (!std::ranges::all_of(handle->record.Extents(), isSame)) {
        PhysMemHandle_EndDMA(handle);
        return false;
    }
    return true;
}

// ---- Contents ----------------------------------------------------------------------------------

[[gnu::hot]] void PhysMem_Read(uint64_t address, void* destination, uint64_t length,
                               uint32_t access, uint32_t requester) {
    if (length == 0) {
        return;
    }
    // Most reads end here, without a handle and with nothing to release.
    if (const uint8_t* readable = FindReadable(address, length, access)) [[likely]] {
        memcpy(destination, readable, length);
        return;
    }
    PhysMemHandle handle;
    Get(address, length, access | PHYSMEM_READ, requester, &handle);
    if (handle.numPages == 1) [[likely]] {
        // Without memory this is a dummy full of ones, so no test for errors is needed.
        memcpy(destination, handle.data, length);
    } else {
        PhysMemHandle_CopyOut(&handle, 0, length, destination);
    }
    Release(&handle);
}

[[gnu::hot]] void PhysMem_Write(uint64_t address, const void* source, uint64_t length,
                                uint32_t access, uint32_t requester) {
    if (length == 0) {
        return;
    }
    // Writes have no short way: they may have to be reported to the monitor, which Release does
    // once the bytes are in place.
    PhysMemHandle handle;
    Get(address, length, access | PHYSMEM_WRITE, requester, &handle);
    if (handle.numPages == 1) [[likely]] {
        memcpy(handle.data, source, length);
    } else {
        PhysMemHandle_CopyIn(&handle, 0, length, source);
    }
    Release(&handle);
}

void PhysMem_Zero(uint64_t address, uint64_t length, uint32_t requester) {
    if (length == 0) {
        return;
    }
    PhysMemHandle handle;
    Get(address, length, PHYSMEM_WRITE, requester, &handle);
    ForEachPiece(handle, 0, length, [](uint8_t* piece, size_t size) {
        // Pages without memory are skipped; the rest is still cleared.
        if (!PhysMem_IsError(piece)) {
            memset(piece, 0, size);
        }
    });
    Release(&handle);
}

void PhysMemHandle_CopyOut(const PhysMemHandle* handle, uint64_t offset, uint64_t length,
                           void* destination) {
    auto* to = static_cast<uint8_t*>(destination);
    ForEachPiece(*handle, offset, length, [&](const uint8_t* piece, size_t size) {
        if (PhysMem_IsError(piece)) {
            // The whole destination is filled in any case, with ones for missing pages, so no old
            // bytes of the caller's remain in it.
            memset(to, 0xFF, size);
        } else {
            memcpy(to, piece, size);
        }
        to += size;
    });
}

void PhysMemHandle_CopyIn(const PhysMemHandle* handle, uint64_t offset, uint64_t length,
                          const void* source) {
    const auto* from = static_cast<const uint8_t*>(source);
    ForEachPiece(*handle, offset, length, [&](uint8_t* piece, size_t size) {
        if (!PhysMem_IsError(piece)) {
            memcpy(piece, from, size);
        }
        // Moves on past missing pages as well, or the following pages would get the wrong bytes.
        from += size;
    });
}

// `elements` needs room for one entry per page of the handle. A handle in one piece gives a single
// entry, which may be its dummy.
size_t PhysMemHandle_GetSGList(const PhysMemHandle* handle, iovec* elements) {
    size_t count = 0;
    // The first record speaks for all, as MapByPages gives them the same access. Handles in one
    // piece already have a dummy in `data`.
    const bool isWrite = handle->numPages > 1 && (handle->records[0].access & PHYSMEM_WRITE) != 0;
    if (isWrite) {
        memset(writeDummy, 0xFF, sizeof writeDummy);
    }
    ForEachPiece(*handle, 0, handle->length, [&](uint8_t* piece, size_t size) {
        if (PhysMem_IsError(piece)) {
            // One page is enough, since a piece never exceeds a page. Several elements may name
            // the same dummy.
            piece = isWrite ? writeDummy : readDummy;
        }
        elements[count++] = {piece, size};
    });
    return count;
}

uint8_t* PhysMemHandle_AddressAt(const PhysMemHandle* handle, uint64_t offset) {
    // One byte lies in one piece, so the function below runs once. The result may be an error, and
    // an offset at the handle's end fails the check in ForEachPiece.
    uint8_t* address = nullptr;
    ForEachPiece(*handle, offset, 1, [&](uint8_t* piece, size_t) { address = piece; });
    return address;
}

// ---- Cursors -----------------------------------------------------------------------------------

// Sets the piece in which the remaining bytes begin.
static void FindPiece(PhysMemCursor* cursor) {
    // A cursor keeps the end of its piece and two counts: `remaining` bytes in all, `after` of
    // them behind this piece. The next byte is thus at end - (remaining - after).
    const PhysMemHandle& handle = *cursor->handle;
    const uint64_t offset = handle.length - cursor->remaining;
    // With offset 0xF80 and 0x1100 bytes the first piece has 0x80 bytes and leaves 0x1080 in
    // `after`.
    const uint64_t piece =
        handle.numPages == 1
            ? handle.length
            : std::min<uint64_t>(kPageSize - OffsetOf(handle.offset + offset), cursor->remaining);
    const uint8_t* const start = PhysMemHandle_AddressAt(&handle, offset);
    // A page without memory reads as ones.
    cursor->end = (PhysMem_IsError(start) ? readDummy : start) + piece;
    cursor->after = cursor->remaining - static_cast<uint32_t>(piece);
}

// A plain buffer is a single piece with nothing after it, so PhysMemCursor_Read doesn't look for
// another and doesn't touch the null handle.
void PhysMemCursor_Init(PhysMemCursor* cursor, const void* buffer, uint32_t length) {
    *cursor = {length, 0, static_cast<const uint8_t*>(buffer) + length, nullptr};
}

void PhysMemCursor_InitHandle(PhysMemCursor* cursor, const PhysMemHandle* handle) {
    // The cursor counts in 32 bits. The handle must not be empty, since FindPiece asks for the
    // address of a byte.
    VERIFY(handle->length <= UINT32_MAX);
    *cursor = {static_cast<uint32_t>(handle->length), 0, nullptr, handle};
    FindPiece(cursor);
}

void PhysMemCursor_Read(PhysMemCursor* cursor, uint32_t length, void* destination) {
    VERIFY(length <= cursor->remaining);
    auto* to = static_cast<uint8_t*>(destination);
    while (length != 0) {
        const uint32_t inPiece = cursor->remaining - cursor->after;
        const uint32_t size = std::min(length, inPiece);
        // Without a destination the bytes are skipped.
        if (to != nullptr) {
            memcpy(to, cursor->end - inPiece, size);
            to += size;
        }
        cursor->remaining -= size;
        length -= size;
        // Moves to the next piece as soon as this one is used up, so that `end` is ready for the
        // next read. After the last piece there is nothing to find.
        if (cursor->remaining == cursor->after && cursor->after != 0) {
            FindPiece(cursor);
        }
    }
}

// ---- Threads and locks -------------------------------------------------------------------------

void PhysMem_RegisterThread() {
    registrations++;
    registeredThreads++;
}

void PhysMem_UnregisterThread() {
    VERIFY(registrations > 0);
    registrations--;
    registeredThreads--;
}

static void AddDeviceLock(const DeviceLock& added) {
    const RecLockScope scope(physMemLock);
    // Keeps the list sorted without sorting it again: rank 200 goes between 100 and 300. Among
    // equal ranks the newest comes first.
    physMemMutexList.insert(
        std::ranges::lower_bound(physMemMutexList, added.rank, {}, &DeviceLock::rank), added);
}

void PhysMem_RegisterDeviceLock(MXUserRecLock* lock, bool destroy) {
    AddDeviceLock({
        .rank = MXUser_GetRecLockRank(lock),
        .acquire = [](void* l) { MXUser_AcquireRecLock(static_cast<MXUserRecLock*>(l)); },
        .release = [](void* l) { MXUser_ReleaseRecLock(static_cast<MXUserRecLock*>(l)); },
        .lock = lock,
        .destroy = destroy,
    });
}

void PhysMemRegisterLockOps(void (*acquire)(void* lock), void (*release)(void* lock), void* lock,
                            uint32_t rank) {
    // Such a lock may be of any kind, so power-off must not destroy it as an MXUserRecLock.
    AddDeviceLock({rank, acquire, release, lock, false});
}

// The list may grow while its locks are waited for.
void PhysMemAcquireDeviceLocks() {
    std::vector<DeviceLock> locks;
    {
        // Held for the copy alone. Waiting for a device's lock with it held would stop everyone
        // who changes mappings, perhaps including that lock's owner.
        const RecLockScope scope(physMemLock);
        locks = physMemMutexList;
    }
    // In rising rank, as the list is sorted, so that threads taking several of these locks do so
    // in the same order.
    for (const DeviceLock& deviceLock : locks) {
        deviceLock.acquire(deviceLock.lock);
    }
    // Stored only now that all of them are held, which is what guards this list.
    acquiredLocks = std::move(locks);
}

void PhysMemReleaseDeviceLocks() {
    // The list is emptied before the first lock goes; from then on another thread may be about to
    // fill it.
    for (const DeviceLock& deviceLock : std::exchange(acquiredLocks, {})) {
        deviceLock.release(deviceLock.lock);
    }
}
