// The functions of the region "MainMem", and the marks in its page entries.
#include "devices/mainmem/pages.h"

#include <algorithm>
#include <atomic>

#include "devices/mainmem/backing.h"
#include "devices/mainmem/lazyIo.h"
#include "devices/mainmem/mainMemInt.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorAction.h"

namespace {

PhysMemPageEntry& EntryOf(uint64_t page) {
    return physMemRegionsQEV[kPhysMemMainMemory].pages[page];
}

// Marks change under "physMemLock", but are looked at without it.
std::atomic_ref<uint8_t> MarksOf(uint64_t page) { return std::atomic_ref(EntryOf(page).flags); }

bool HasMark(uint64_t page, uint8_t marks) {
    return (MarksOf(page).load(std::memory_order_relaxed) & marks) != 0;
}

void ClearKnownZero(uint64_t page) { MarksOf(page) &= static_cast<uint8_t>(~PHYSMEM_PAGE_ZERO); }

MainMemBitmap PagesWith(uint8_t marks, uint8_t withoutMarks = 0) {
    const uint64_t numPages = MainMemNumPages();
    MainMemBitmap pages(numPages);
    for (uint64_t page = 0; page < numPages; page++) {
        if (HasMark(page, marks) && !HasMark(page, withoutMarks)) {
            pages.Add(page);
        }
    }
    return pages;
}

// --- Mapping ---

[[gnu::noinline]] void NoteFirstWrite(uint64_t page) {
    const RecLockScope lock(physMemLock);
    if (HasMark(page, PHYSMEM_PAGE_BALLOONED)) {  // the guest uses what its balloon has given away
        MonitorAction_Raise(MONITOR_ACTION_BALLOON_RESET, 0);
    }
    ClearKnownZero(page);
}

void EndWrites(const PhysMemMapRecord& record) {
    CodePages* const codePages = MainMem_GetCodePages();
    if (codePages != nullptr && (record.access & PHYSMEM_WRITE) != 0) {
        for (const PhysMemExtent& range : record.Extents()) {
            codePages->Release(range.firstPage, range.numPages);
        }
    }
}

[[gnu::hot]] uint8_t* MainMemPageMapper(const PhysMemMapRecord& record, void*) {
    const MainMemPageFile* const file = MainMem_GetPageFile();
    if (file == nullptr) [[unlikely]] {  // a restore hasn't come to the memory yet
        return PhysMem_ErrorAddress(PHYSMEM_ERROR_MAP);
    }
    for (const PhysMemExtent& range : record.Extents()) {
        MainMemCpt_FinishRange(range.firstPage, range.numPages);
        if ((record.access & PHYSMEM_WRITE) == 0) {
            continue;
        }
        if (CodePages* const codePages = MainMem_GetCodePages(); codePages != nullptr) {
            codePages->Hold(range.firstPage, range.numPages);
        }
        for (uint64_t page = range.firstPage; page < range.firstPage + range.numPages; page++) {
            if (HasMark(page, PHYSMEM_PAGE_ZERO | PHYSMEM_PAGE_BALLOONED)) [[unlikely]] {
                NoteFirstWrite(page);
            }
        }
    }
    if (record.numExtents == 1) [[likely]] {
        return file->Base() + record.extent.firstPage * kPageSize;
    }
    uint8_t* const address = file->MapRanges(record.Extents());
    if (address == nullptr) {
        EndWrites(record);
        return PhysMem_ErrorAddress(PHYSMEM_ERROR_MAP);
    }
    return address;
}

[[gnu::hot]] void MainMemPageUnmapper(const PhysMemMapRecord& record, void*) {
    EndWrites(record);
    if (record.numExtents != 1) {
        MainMemPageFile::UnmapRanges(record.address, record.Extents());
    }
}

// --- Locking ---

uint8_t* AddressOf(uint64_t page) { return MainMem_GetPageFile()->Base() + page * kPageSize; }

int32_t MainMemLockPage(uint64_t page, uint64_t* mpn) {
    const int status = VMMon_LockPage(AddressOf(page), mpn);
    if (status != VMMON_LOCKED) {
        VERIFY(status <= VMMON_LOCK_REFUSED_FIRST && status >= VMMON_LOCK_REFUSED_LAST);
        *mpn = kPhysMemNoMPN;
        return kPhysMemPageNoMemory;
    }
    ClearKnownZero(page);
    return kPhysMemPageDone;
}

// The guest writes through the process's own mapping, so the host knows what has been written.
int32_t UnlockPage(uint64_t page, uint64_t mpn) {
    const uint8_t* const address = AddressOf(page);
    const int status = VMMon_UnlockPageByMPN(mpn, address);
    if (status != VMMON_LOCKED) {
        Warning("MainMem: Page unlock fail, page %lx va %lx MPN %lx ret %x.\n", page,
                reinterpret_cast<uintptr_t>(address), mpn, static_cast<unsigned>(status));
        NOT_IMPLEMENTED();
    }
    return kPhysMemPageDone;
}

int32_t MainMemPageLocker(bool unlock, uint64_t page, uint32_t, uint64_t* mpn, void*) {
    return unlock ? UnlockPage(page, *mpn) : MainMemLockPage(page, mpn);
}

constexpr PhysMemRegionFns kRegionFunctions = {
    .map = MainMemPageMapper,
    .unmap = MainMemPageUnmapper,
    .lockPage = MainMemPageLocker,
};

}  // namespace

void MainMemBitmap::AddRange(uint64_t firstPage, uint64_t endPage) {
    for (uint64_t page = firstPage; page < endPage; page++) {
        Add(page);
    }
}

bool MainMemBitmap::HasAny(uint64_t firstPage, uint64_t numPages) const {
    for (uint64_t page = firstPage; page < firstPage + numPages; page++) {
        if (Has(page)) {
            return true;
        }
    }
    return false;
}

bool MainMemBitmap::IsEmpty() const {
    return std::ranges::all_of(bytes_, [](uint8_t byte) { return byte == 0; });
}

bool MainMemBitmap::Checkpoint(CheckpointState* state, const char* sizeItem, const char* bitsItem) {
    uint64_t numBits = bytes_.size() * 8;
    if (Checkpoint_PageNum(state, sizeItem, &numBits) && numBits <= bytes_.size() * 8 &&
        Checkpoint_Block(state, bitsItem, bytes_.data(), numBits / 8)) {
        return true;
    }
    if (!Checkpoint_IsSaving()) {
        std::ranges::fill(bytes_, 0);
    }
    return false;
}

bool MainMemHostedInit() {
    const uint64_t numPages = MainMemNumPages();
    if (PhysMem_CreateCustomRegion(numPages, PHYSMEM_REGION_NO_VM_LOCK | PHYSMEM_REGION_MAIN_MEMORY,
                                   "MainMem", kRegionFunctions, nullptr,
                                   OvhdUser_MainMem) != kPhysMemMainMemory) {
        return false;
    }
    if (!Checkpoint_IsRestoring()) {
        for (uint64_t page = 0; page < numPages; page++) {
            EntryOf(page).flags |= PHYSMEM_PAGE_ZERO;
        }
    }
    return true;
}

void MainMemUnlockAll() {
    const RecLockScope lock(physMemLock);
    const uint64_t numPages = thePhysMem->regions[kPhysMemMainMemory].numPages;
    for (uint64_t page = 0; page < numPages; page++) {
        if (EntryOf(page).GetMPN() != kPhysMemNoMPN) {
            PhysMem_UnlockPage(PhysMem_BPN(kPhysMemMainMemory, page));
        }
    }
}

bool MainMemIsKnownZero(uint64_t firstPage, uint64_t numPages) {
    for (uint64_t page = firstPage; page < firstPage + numPages; page++) {
        if (!HasMark(page, PHYSMEM_PAGE_ZERO)) {
            return false;
        }
    }
    return true;
}

MainMemBitmap MainMemGetKnownZero() { return PagesWith(PHYSMEM_PAGE_ZERO); }
MainMemBitmap MainMemGetHot() {
    return PagesWith(PHYSMEM_PAGE_LOCKED | PHYSMEM_PAGE_WRITTEN, PHYSMEM_PAGE_ZERO);
}

void MainMemSetKnownZero(const MainMemBitmap& pages) {
    const RecLockScope lock(physMemLock);
    const uint64_t numPages = MainMemNumPages();
    for (uint64_t page = 0; page < numPages; page++) {
        if (pages.Has(page)) {
            EntryOf(page).flags |= PHYSMEM_PAGE_ZERO;
        }
    }
}

int32_t MainMemDirtyPages(CheckpointState* state) {
    const uint64_t numPages = MainMemNumPages();
    const bool saving = Checkpoint_IsSaving();
    MainMemBitmap dirty = saving ? PagesWith(PHYSMEM_PAGE_WRITTEN) : MainMemBitmap(numPages);
    if (!dirty.Checkpoint(state, "MainMemDirtyPagesMappingSize", "MainMemDirtyPageMapping")) {
        return CHECKPOINT_FAILED;
    }
    for (uint64_t page = 0; !saving && page < numPages; page++) {
        if (dirty.Has(page) &&
            PhysMem_LockPage(PhysMem_BPN(kPhysMemMainMemory, page)) != kPhysMemPageDone) {
            Warning("MainMem: Could not lock dirty page num %lu.\n", page);
        }
        if ((page + 1) % kMainMemPagesPerMB == 0) {
            Checkpoint_Progress(state, kMainMemPagesPerMB * kPageSize);
        }
    }
    return CHECKPOINT_DONE;
}
