/*
 * Hands out regions of memory and keeps a list of them, so that each can be found by its address
 * and freed. Most requests extend one memory file and map the new piece of it; contiguous ones get
 * their pages from vmmon, and a caller's own file can be mapped as well. Locked regions are locked
 * page by page and charged to their category. Whoever frees a region first takes it off the list
 * under the lock and then undoes the mapping outside it. Power-on has to create the file before
 * regions can grow it.
 */
#include "vmcore/memory/mem.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <list>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostMemory.h"
#include "lib/misc/page.h"
#include "lib/misc/pageIn.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/sig/sig.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint64_t kLowMaxMPN = 0xfffff;
constexpr uint64_t kAnyMaxMPN = 0x3ffffffffc;

struct MemRegion {
    int category;
    void* address;
    size_t size;  // whole pages
    uint32_t flags;
    int64_t offset = -1;  // in the backing file, if it is there
};

// Between power-on and power-off. Main thread.
Descriptor backingFile;
// Also the offset at which the next region will start. It doesn't shrink when regions are freed,
// so offsets aren't used twice.
int64_t backingSize = 0;  // the sum of what was mapped

std::list<MemRegion> regions;  // guarded by the lock below
MXUserExclLock* ListLock() {
    static MXUserExclLock* lock;
    return MXUser_GetOrCreateExclLock(&lock, "memRegionsLock", 0xff000002);
}

char* PageOf(const MemRegion& region, size_t page) {
    return static_cast<char*>(region.address) + page * kPageSize;
}

bool IsContiguous(const MemRegion& region) {
    return (region.flags & (MEM_CONTIGUOUS | MEM_CONTIGUOUS_LOW)) != 0;
}

// Takes a count of pages, not the whole region, so that LockRegion can undo a start that got only
// part of the way.
void UnlockPages(const MemRegion& region, size_t numPages) {
    for (size_t page = 0; page < numPages; page++) {
        VMMon_UnlockPage(PageOf(region, page));
    }
}

// Locks and charges one page at a time, so a failure can be undone exactly. If page 3 is refused,
// pages 0 to 2 are unlocked, three pages are taken off the category's charge, and nothing stays
// locked.
bool LockRegion(const MemRegion& region) {
    PageIn_ForWriting(region.address, region.size);
    for (size_t page = 0; page < region.size / kPageSize; page++) {
        uint64_t mpn;
        if (QEV_LockPage(PageOf(region, page), false, &mpn) != VMMON_LOCKED) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.mem.lockFailed.page)Could not lock %lu bytes of memory at %p (page "
                "%p).\n",
                region.size, region.address, PageOf(region, page));
            UnlockPages(region, page);
            OvhdMem_FreePages(region.category, static_cast<uint32_t>(page));
            return false;
        }
        OvhdMem_AllocPages(region.category, 1);
    }
    return true;
}

// The backing file gives the pages back, though not its length.
void UnmapFile(const MemRegion& region) {
    // A region from a caller's file keeps the offset -1, so its contents aren't cut out of that
    // file. The call needs the mapping and must come before munmap.
    if (region.offset >= 0) {
        madvise(region.address, region.size, MADV_REMOVE);
    }
    VERIFY(munmap(region.address, region.size) == 0);
}

// The address in `region` is only a hint, as MAP_FIXED isn't passed; it is replaced by the one
// that mmap chose. When locking fails, the mapping is removed again, and the caller has nothing to
// clean up but the file's length.
bool MapFile(MemRegion* region, int fd, int64_t offset) {
    const int sharing = (region->flags & MEM_SHARED) != 0 ? MAP_SHARED : MAP_PRIVATE;
    void* const address =
        mmap(region->address, region->size, PROT_READ | PROT_WRITE, sharing, fd, offset);
    if (address == MAP_FAILED) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memPosix.mmapFileFailed)Could not mmap %lu bytes of memory from file "
            "offset %ld at %p: %s.\n",
            region->size, offset, region->address, Err_LastErrnoString());
        return false;
    }
    region->address = address;
    if ((region->flags & MEM_LOCK) != 0 && !LockRegion(*region)) {
        UnmapFile(*region);
        return false;
    }
    return true;
}

// Where the host may refuse pages, growth is also allocated at once, so that a shortage shows up
// here as an error and not at the first touch of a page. Going from 8192 to 12288 allocates 4096
// bytes at 8192. `backingSize` itself is left to the caller.
bool SetBackingSize(int64_t size) {
    return ftruncate(backingFile.Get(), size) == 0 &&
           (size <= backingSize || !HostMemory_MayRefusePages() ||
            fallocate(backingFile.Get(), 0, backingSize, size - backingSize) == 0);
}

bool GrowAndMap(MemRegion* region) {
    const int64_t newSize = backingSize + static_cast<int64_t>(region->size);
    if (!SetBackingSize(newSize)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memPosix.ftruncateFailed)Could not allocate %lu bytes of disk space: "
            "%s.\n",
            region->size, Err_LastErrnoString());
        return false;
    }
    // A private mapping would keep its writes to itself, and Mem_Read, which goes through the
    // file, would miss them.
    region->flags |= MEM_SHARED;
    if (!MapFile(region, backingFile.Get(), backingSize)) {
        // `offset` is still -1 here, so UnmapFile didn't give the pages back. Cutting the file to
        // its old length does.
        static_cast<void>(SetBackingSize(backingSize));
        return false;
    }
    // The old size becomes the region's offset and the new one is stored: with 8192 bytes in use,
    // a region of 4096 starts at 8192 and leaves 12288.
    region->offset = std::exchange(backingSize, newSize);
    return true;
}

// The third argument is the base-2 logarithm of the page count, rounded up: 4 pages give 2, and 5
// pages give 3.
bool MapContiguous(MemRegion* region) {
    const size_t numPages = region->size / kPageSize;
    region->flags |= MEM_SHARED;
    region->address =
        VMMon_AllocContigPages(nullptr, numPages, std::bit_width(numPages - 1),
                               (region->flags & MEM_CONTIGUOUS_LOW) != 0 ? kLowMaxMPN : kAnyMaxMPN);
    return region->address != nullptr;
}

// Rounds up to whole pages: with pages of 4096 bytes, 5000 becomes 8192.
MemRegion NewRegion(int category, size_t size, void* address, uint32_t flags) {
    return {category, address, (size + kPageSize - 1) / kPageSize * kPageSize, flags};
}

void* AddRegion(const MemRegion& region) {
    Sig_SetCoreDumpRegion(
        (region.flags & MEM_NO_DUMP) != 0 ? SigCoreRegion::Exclude : SigCoreRegion::Include,
        region.address, region.size);
    const ExclLockScope lock(ListLock());
    regions.push_front(region);
    return region.address;
}

void FreeRegion(const MemRegion& region) {
    Sig_SetCoreDumpRegion(SigCoreRegion::Forget, region.address, region.size);
    // Contiguous pages were neither mapped from a file nor locked and charged by LockRegion, so
    // none of the steps below apply to them.
    if (IsContiguous(region)) {
        VMMon_FreeContigPages(region.address, region.size / kPageSize);
        return;
    }
    UnlockPages(region, region.size / kPageSize);  // whoever has locked them
    if ((region.flags & MEM_LOCK) != 0) {
        OvhdMem_FreePages(region.category, static_cast<uint32_t>(region.size / kPageSize));
    }
    UnmapFile(region);
}

// Its pages are ordinary memory of the host. A file system that is full would refuse those that
// haven't been touched yet, and end the process by that.
bool CreateBackingFile() {
    backingFile.Reset(memfd_create("ram", MFD_CLOEXEC));
    if (!backingFile) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memPosix.makeTempFailed)Cannot make temporary file for mapped memory.\n");
        return false;
    }
    backingSize = 0;
    return true;
}

// The file keeps its length: regions that stay mapped would lose their pages with it. The host
// frees it with the last of them.
void Mem_PowerOff(Device* device) {
    backingFile.Reset();
    std::list<MemRegion> all;
    {
        const ExclLockScope lock(ListLock());
        // Takes the whole list at once, so the slow work runs without the lock. Regions with
        // MEM_KEEP leave the list too, and Mem_Unmap won't find them afterwards.
        all.swap(regions);
    }
    for (const MemRegion& region : all) {
        if ((region.flags & MEM_KEEP) == 0) {
            FreeRegion(region);
        }
    }
    Device_DefaultPowerOff(device);
}

bool Mem_PowerOn() {
    static constexpr DeviceOps kOps = {
        .powerOff = Mem_PowerOff,
    };
    if (!CreateBackingFile()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.mem.powerOnFailed)Failed to initialize mapped memory.\n");
        return false;
    }
    Device_Register(new Device("Mem", &kOps));
    return true;
}

}  // namespace

void* Mem_Map(int category, size_t size, void* address, uint32_t flags) {
    MemRegion region = NewRegion(category, size, address, flags);
    // One page is contiguous by itself and can come from the file. MEM_CONTIGUOUS_LOW stays, since
    // it also limits where the page may lie.
    if (region.size == kPageSize) {
        region.flags &= ~MEM_CONTIGUOUS;
    }
    const bool mapped = IsContiguous(region) ? MapContiguous(&region) : GrowAndMap(&region);
    return mapped ? AddRegion(region) : nullptr;
}

void* Mem_MapFromFile(int category, size_t size, void* address, uint32_t flags, int fd,
                      int64_t offset) {
    // With a contiguous flag left in, FreeRegion would hand this mapping to vmmon instead of
    // unmapping it.
    MemRegion region =
        NewRegion(category, size, address, flags & ~(MEM_CONTIGUOUS | MEM_CONTIGUOUS_LOW));
    return MapFile(&region, fd, offset) ? AddRegion(region) : nullptr;
}

void Mem_Unmap(void* address) {
    std::list<MemRegion> found;
    {
        const ExclLockScope lock(ListLock());
        const auto region = std::ranges::find(regions, address, &MemRegion::address);
        if (region != regions.end()) {
            // Moves the entry out under the lock. If two threads unmap the same address, only one
            // finds it, and the region is freed once.
            found.splice(found.begin(), regions, region);
        }
    }
    if (found.empty()) {
        Log("%s: no region starts at %p\n", __func__, address);
        return;
    }
    FreeRegion(found.front());
}

bool Mem_Read(const void* address, std::span<uint8_t> copy) {
    const auto start = reinterpret_cast<uintptr_t>(address);
    const ExclLockScope lock(ListLock());
    const auto region = std::ranges::find_if(regions, [=](const MemRegion& r) {
        const auto first = reinterpret_cast<uintptr_t>(r.address);
        // The size is compared first, so that the subtraction can't wrap. In a region of 8192
        // bytes, 4096 bytes may start at 4096 but not at 4097.
        return r.offset >= 0 && start >= first && copy.size() <= r.size &&
               start - first <= r.size - copy.size();
    });
    return region != regions.end() && backingFile &&
           pread(backingFile.Get(), copy.data(), copy.size(),
                 region->offset + static_cast<const char*>(address) -
                     static_cast<const char*>(region->address)) == std::ssize(copy);
}

// Writes only the pieces that differ, so pages with equal contents aren't dirtied. Pieces are
// counted from `address`, which is best on a page boundary. If the old contents can't be read,
// everything is written.
void Mem_Update(void* address, std::span<const uint8_t> contents) {
    std::vector<uint8_t> old(contents.size());
    const bool isKnown = Mem_Read(address, old);
    for (size_t at = 0; at < contents.size(); at += kPageSize) {
        const size_t length = std::min(contents.size() - at, kPageSize);
        if (!isKnown || memcmp(&old[at], &contents[at], length) != 0) {
            memcpy(static_cast<char*>(address) + at, &contents[at], length);
        }
    }
}

void* MemAllocLockedPage(int category, uint64_t* mpn, uint32_t flags) {
    void* const page = Mem_Map(category, kPageSize, nullptr, flags);
    if (page != nullptr) {
        *mpn = VMMon_LookUpMPN(page);
    }
    return page;
}

int MemGetBackingFd() { return backingFile.Get(); }

POWERON_ROW(7, "Mem", Mem_PowerOn, nullptr);
