/*
 * Maps the guest's memory objects for the host and caches the mappings by id. SVGAMob_Map goes
 * through Reference, which reuses a cached object or has MapAnew validate the guest's table entry,
 * collect the page numbers and map them. The SVGAMobMapping it returns counts as one reference
 * until its Release. Objects without references stay cached until Trim, Evict or FlushAll drops
 * them; one dropped while in use leaves the table at once and is freed with its last reference.
 * SVGAMob_Init must come before any access.
 */
#include "devices/svga/memory/svgaMob.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaDiscard.h"
#include "devices/svga/svgaShared.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dSize.h"
#include "lib/svga/svgaObjectTable.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMemDMA.h"
#include "vmcore/memory/physMemHandle.h"

// The record of a mapped object. In a guest with guest-backed objects `handle` has the mapping,
// between accesses, too; in others the object is the process's own memory.
struct SVGAMobCached {
    uint32_t mobid = kSVGA3dNoId;
    // The SVGAMobMappings that hold this object. At 0 it is only cached, and Trim may free it.
    uint32_t refCount = 0;
    bool isDropped = false;  // no longer in the table: the last reference frees it
    bool hasHandle = false;
    bool isAccessOpen = false;  // PhysMemHandle_EndDMA is to be called
    std::span<uint8_t> bytes;
    PhysMemHandle handle = {};

    ~SVGAMobCached() {
        if (hasHandle) {
            PhysMemHandle_UnmapNoNotify(&handle);  // see SVGAMobMapping::Unmap
        }
    }
};

namespace {

constexpr uint32_t kBuckets = 8192;
// Trimming starts when fewer buckets than this are free, thus with more than 6144 in use.
constexpr uint32_t kFewBuckets = 2048;
constexpr uint64_t kDefaultLimit = 0x80000000;

struct Mobs {
    SVGAObjectTable<SVGAMobCached> table;
    // The bytes of the objects in the table. Dropped ones are taken off at once, even while they
    // are still in use.
    uint64_t cachedBytes = 0;
    uint64_t limit = 0;
    bool panicsOnFailure = false;
    uint32_t numReferences = 0;  // since power-on
};
std::unique_ptr<Mobs> mobs;

// Where the table's search for an id begins. Lookup, Put and Remove must agree on it, or an object
// isn't found again.
uint32_t Start(uint32_t mobid) { return mobid * 3; }

// ---- Pages -------------------------------------------------------------------------------------

// Copies up to `count` page numbers from a page of them. False for one that no guest page has.
template <typename Number>
bool ReadNumbers(uint64_t page, uint64_t count, std::vector<uint64_t>* pages) {
    constexpr uint64_t kInPage = kPageSize / sizeof(Number);
    Number numbers[kInPage];
    // A page has 1024 numbers of 32 bits or 512 of 64. The caller notices from the size of `pages`
    // when it wanted more.
    const uint64_t taken = std::min(count, kInPage);
    if (page > UINT32_MAX || !PhysMem_IsValidRange(page << kPageShift, kPageSize)) {
        return false;
    }
    PhysMem_Read(page << kPageShift, numbers, taken * sizeof(Number), 0, svgaUser.requester);
    pages->insert(pages->end(), numbers, numbers + taken);
    // The numbers are in `pages` by now even if this is false; CollectPages then clears them.
    return std::ranges::all_of(std::span(numbers, taken),
                               [](uint64_t number) { return number <= UINT32_MAX; });
}

template <typename Number>
bool ReadTwoLevels(uint64_t root, uint64_t count, std::vector<uint64_t>* pages) {
    constexpr uint64_t kInPage = kPageSize / sizeof(Number);
    std::vector<uint64_t> tables;
    // With 32-bit numbers 1500 pages need two tables: the first gives 1024 numbers and the second
    // the remaining 476.
    if (!ReadNumbers<Number>(root, (count + kInPage - 1) / kInPage, &tables)) {
        return false;
    }
    for (const uint64_t table : tables) {
        if (!ReadNumbers<Number>(table, count - pages->size(), pages)) {
            return false;
        }
    }
    return true;
}

// Empty when one can't be had.
std::vector<uint64_t> CollectPages(const SVGAMobEntry& entry) {
    // Rounded up, so 5000 bytes take two pages.
    const uint64_t count = (uint64_t{entry.sizeInBytes} + kPageSize - 1) >> kPageShift;
    const uint64_t base = entry.Base();
    std::vector<uint64_t> pages;
    pages.reserve(count);
    bool isWhole = true;
    switch (entry.format) {
        case SVGA_MOB_PT_1:
            isWhole = ReadNumbers<uint32_t>(base, count, &pages);
            break;
        case SVGA_MOB_PT64_1:
            isWhole = ReadNumbers<uint64_t>(base, count, &pages);
            break;
        case SVGA_MOB_PT_2:
            isWhole = ReadTwoLevels<uint32_t>(base, count, &pages);
            break;
        case SVGA_MOB_PT64_2:
            isWhole = ReadTwoLevels<uint64_t>(base, count, &pages);
            break;
        default:  // one page, or a range
            for (uint64_t i = 0; i < count; i++) {
                pages.push_back(base + i);
            }
    }
    // The size differs when the tables couldn't hold enough numbers. A partial list would leave
    // the object's end unmapped, so it is all or nothing.
    if (!isWhole || pages.size() != count || !PhysMem_ArePagesValid(pages.data(), count)) {
        pages.clear();
    }
    return pages;
}

std::optional<SVGAMobEntry> GetValidEntry(uint32_t mobid, SVGAMobEmpty empty) {
    const std::optional<SVGAMobEntry> entry = SVGAOTable_GetEntry<SVGAMobEntry>(mobid);
    return entry && SVGAMob_ValidateEntry(mobid, *entry, empty) ? entry : std::nullopt;
}

// ---- Mapping -----------------------------------------------------------------------------------

void Drop(uint32_t mobid) {
    std::unique_ptr<SVGAMobCached> mob = SVGAObjectTable_Remove(&mobs->table, mobid, Start(mobid));
    mobs->cachedBytes -= mob->bytes.size();
    if (mob->refCount != 0) {
        mob->isDropped = true;
        (void)mob.release();
    }
}

void ReportFailure(const SVGAMobEntry& entry, size_t numPages) {
    GUEST_LOG("SVGAMob: ptDepth=%d\n", entry.format);
    // 256 pages of 4096 bytes make one MB.
    GUEST_LOG("SVGAMob: mobSize=%u, numPages=%zu (%zu MB)\n", entry.sizeInBytes, numPages,
              numPages / 256);
    GUEST_LOG("SVGAMob: svgaMob.totalNumReferences=%u\n", mobs->numReferences);
    GUEST_LOG("SVGAMob: svgaMob.curCacheMem=%lu\n", mobs->cachedBytes);
    constexpr const char* kText = "SVGAMob: Unable to map Mob: GetPPNList failure\n";
    if (mobs->panicsOnFailure) {
        Panic("%s", kText);
    }
    GUEST_WARNING("%s", kText);
}

bool MapPages(const SVGAMobEntry& entry, PhysMemHandle* handle) {
    const std::vector<uint64_t> pages = CollectPages(entry);
    if (pages.empty()) {
        return false;
    }
    bool isFault = false;
    // Tries again after each Trim that freed something. This ends, since Trim returns false once
    // no unused object is left. A fault lies with the guest's pages, so trimming wouldn't help.
    while (!PhysMem_MapGuestPages(pages.data(), pages.size(), PHYSMEM_READ_WRITE,
                                  svgaUser.requester, &isFault, handle)) {
        if (isFault) {
            return false;
        }
        // The host has a limit to how many pieces a process maps.
        if (!SVGAMob_Trim()) {
            ReportFailure(entry, pages.size());
            return false;
        }
    }
    return true;
}

[[gnu::noinline]] SVGAMobCached* MapAnew(uint32_t mobid) {
    // What is still here was found out of date by Reference and has no references, so Drop frees
    // it.
    if (SVGAObjectTable_Lookup(mobs->table, mobid, Start(mobid)) != nullptr) {
        Drop(mobid);
    }
    const std::optional<SVGAMobEntry> entry = GetValidEntry(mobid, SVGAMobEmpty::Refuse);
    if (!entry) {
        return nullptr;
    }
    if (SVGAMob_NeedsTrim()) {
        SVGAMob_Trim();
    }
    auto mob = std::make_unique<SVGAMobCached>();
    mob->mobid = mobid;
    if (entry->format == SVGA_MOB_HOST) {
        // The entry's base is a host address here, so there is nothing to map and no handle to
        // close.
        mob->bytes = {reinterpret_cast<uint8_t*>(entry->Base()), entry->sizeInBytes};
    } else {
        if (!MapPages(*entry, &mob->handle)) {
            return nullptr;
        }
        // A new mapping begins with its access open, which the last Release must end.
        mob->hasHandle = mob->isAccessOpen = true;
        mob->bytes = {mob->handle.data, entry->sizeInBytes};
    }
    SVGAMobCached* const result =
        SVGAObjectTable_Put(&mobs->table, mobid, Start(mobid), std::move(mob));
    if (result == nullptr) {
        return nullptr;  // the table is full of objects in use
    }
    mobs->cachedBytes += result->bytes.size();
    // Only asks for a later trim. The new object has no reference yet, so calling SVGAMob_Trim
    // here would free the result.
    if (SVGAMob_NeedsTrim()) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_RECLAIM);
    }
    return result;
}

// Whether the mapping, which nobody uses now, is still right; if so, the next access begins.
bool IsCurrent(SVGAMobCached* mob) {
    if (!mob->hasHandle) {
        return false;  // objects in the process's own memory can move
    }
    // Without translation for DMA the mapping can't go out of date. isAccessOpen stays false then,
    // and Release has no DMA to end.
    if (!PhysMem_IsDMATranslated()) {
        return true;
    }
    mob->isAccessOpen = PhysMem_RevalidateGuestPages(&mob->handle, svgaUser.requester);
    return mob->isAccessOpen;
}

SVGAMobCached* Reference(uint32_t mobid) {
    SVGAMobCached* mob = SVGAObjectTable_Lookup(mobs->table, mobid, Start(mobid));
    // An object in use isn't checked again: its access is open already, and others hold pointers
    // into its mapping.
    if (mob == nullptr || (mob->refCount == 0 && !IsCurrent(mob))) [[unlikely]] {
        mob = MapAnew(mobid);
        if (mob == nullptr) {
            return nullptr;
        }
    }
    mob->refCount++;
    mobs->numReferences++;
    return mob;
}

// Both members together fill one 64-bit element of the effect's data, which std::bit_cast
// requires.
struct PendingWrite {
    uint32_t mobid;
    uint32_t offset;
};

void DeliverWrite(const SVGAFenceEffect& effect) {
    const auto place = std::bit_cast<PendingWrite>(effect.data[0]);
    const auto length = static_cast<uint32_t>(effect.data[2]);
    // The object is looked up only now, when the fence is done. If it is gone or too small by
    // then, the write is dropped silently.
    if (const SVGAMobMapping mapping =
            SVGAMob_MapRange(place.mobid, SVGA_MOB_WRITE, place.offset, length)) {
        memcpy(mapping.Data(), &effect.data[1], length);
    }
}

}  // namespace

void SVGAMob_Init() {
    mobs = std::make_unique<Mobs>();
    const int32_t limit = ConfigDB_GetInt32(0, "svga.mobCacheMemLimit");
    // A limit of 0 or less in the configuration means the default of 2 GB.
    mobs->limit = limit > 0 ? static_cast<uint64_t>(limit) : kDefaultLimit;
    mobs->panicsOnFailure = ConfigDB_GetBool(false, "svga.panicOnMobMapFailure");
    SVGAObjectTable_Init(&mobs->table, kBuckets, SVGA3d_SetPages, OvhdUser_SvgaMobCache);
}

void SVGAMob_Exit() {
    // May be called without a preceding Init, or twice.
    if (mobs != nullptr) {
        SVGAObjectTable_Destroy(&mobs->table);
        mobs.reset();
    }
}

// ---- Access ------------------------------------------------------------------------------------

SVGAMobMapping SVGAMob_Map(uint32_t mobid, SVGAMobAccess access) {
    SVGAMobCached* const mob = Reference(mobid);
    return mob != nullptr ? SVGAMobMapping(mob, access, mob->bytes) : SVGAMobMapping();
}

SVGAMobMapping SVGAMob_MapRange(uint32_t mobid, SVGAMobAccess access, uint32_t offset,
                                uint32_t length) {
    SVGAMobMapping whole = SVGAMob_Map(mobid, access);
    // Added in 64 bits, so offset 0xFFFFFFFF with length 2 doesn't wrap to 1 and pass.
    if (!whole || uint64_t{offset} + length > whole.Size()) {
        return {};
    }
    whole.Narrow(offset, length);
    return whole;
}

// Needs a mapping that holds an object, as mob_ is used without a check. Writes are reported at
// each release, but the DMA ends with the last one, since other mappings may still be using the
// same handle. Deleting comes last, as the steps before it need the handle.
void SVGAMobMapping::Release() {
    SVGAMobCached* const mob = std::exchange(mob_, nullptr);
    mob->refCount--;
    if (mob->hasHandle) {
        if ((access_ & SVGA_MOB_WRITE) != 0) {
            PhysMemHandle_NotifyWrites(&mob->handle);
        }
        if (mob->refCount == 0 && std::exchange(mob->isAccessOpen, false)) {
            PhysMemHandle_EndDMA(&mob->handle);
        }
    }
    if (mob->isDropped && mob->refCount == 0) {
        delete mob;
    }
}

bool SVGAMob_CoversRange(uint32_t mobid, uint32_t offset, uint32_t length) {
    if (mobid == kSVGA3dNoId) {
        return true;
    }
    const uint32_t end = SVGA3dSize_Add(offset, length);
    // A cached object answers from its mapped size, without another look at the guest's table.
    // Nothing is mapped for this question.
    if (const SVGAMobCached* const mob = SVGAObjectTable_Lookup(mobs->table, mobid, Start(mobid))) {
        return mob->bytes.size() >= end;
    }
    const std::optional<SVGAMobEntry> entry = GetValidEntry(mobid, SVGAMobEmpty::Allow);
    // An empty object has size 0 and yet covers any range.
    return entry && (entry->format == SVGA_MOB_EMPTY || entry->sizeInBytes >= end);
}

// `length` is at most 8, the size of `value`, whose first bytes are written.
void SVGAMob_WriteWhenDone(uint32_t mobid, uint32_t offset, uint64_t value, uint32_t length) {
    SVGAFence_AddEffect(
        {.deliver = DeliverWrite,
         .data = {std::bit_cast<uint64_t>(PendingWrite{mobid, offset}), value, length}});
}

// ---- Definition --------------------------------------------------------------------------------

bool SVGAMob_ValidateEntry(uint32_t mobid, const SVGAMobEntry& entry, SVGAMobEmpty empty) {
    constexpr uint64_t kMaxPages = 1024;  // by the tables of page numbers
    constexpr uint64_t kMaxPages64 = 512;
    constexpr uint64_t kMaxPages64TwoLevels = kMaxPages64 * kMaxPages64;
    const uint64_t base = entry.Base();
    if (mobid == kSVGA3dNoId || base == 0) {
        return false;
    }
    if (entry.format == SVGA_MOB_HOST) {
        return !svgaUser.gbObjects;
    }
    if (entry.format == SVGA_MOB_EMPTY) {
        return empty == SVGAMobEmpty::Allow && base == 1 && entry.sizeInBytes == 0 &&
               svgaUser.shared->Has(SVGA_CAP_DX);
    }
    const uint32_t maxBytes = svgaUser.shared->Get(SVGA_REG_MOB_MAX_SIZE);
    if (!svgaUser.gbObjects || base > UINT32_MAX || entry.sizeInBytes == 0 ||
        entry.sizeInBytes > maxBytes) {
        return false;
    }
    // One table of 32-bit numbers reaches 1024 pages, or 4 MB; one of 64-bit numbers 512 pages, or
    // 2 MB; two levels of those 262144 pages, or 1 GB.
    const uint64_t numPages = (uint64_t{entry.sizeInBytes} + kPageSize - 1) >> kPageShift;
    switch (entry.format) {
        case SVGA_MOB_PT_0:
        case SVGA_MOB_PT64_0:
            return numPages == 1;
        case SVGA_MOB_PT_1:
            return numPages <= kMaxPages;
        case SVGA_MOB_PT64_1:
            return numPages <= kMaxPages64;
        case SVGA_MOB_PT64_2:
            return numPages <= kMaxPages64TwoLevels;
        // Two levels of 32-bit numbers reach 1024 * 1024 pages, or 4 GB, which a 32-bit size can't
        // exceed.
        case SVGA_MOB_PT_2:
        case SVGA_MOB_RANGE:
            return true;
        default:
            return false;
    }
}

std::vector<uint64_t> SVGAMob_GetPPNList(uint32_t mobid) {
    const std::optional<SVGAMobEntry> entry = GetValidEntry(mobid, SVGAMobEmpty::Refuse);
    // Objects in the process's own memory have no guest pages, so their list is empty, as it is
    // for a failure.
    return entry && entry->format != SVGA_MOB_HOST ? CollectPages(*entry) : std::vector<uint64_t>();
}

// ---- The cache ---------------------------------------------------------------------------------

bool SVGAMob_Evict(uint32_t mobid) {
    SVGADiscard_EvictMob(mobid);  // which may evict the object, too
    if (SVGAObjectTable_Lookup(mobs->table, mobid, Start(mobid)) == nullptr) {
        return false;
    }
    Drop(mobid);
    return true;
}

// Frees what nobody uses. The result tells MapPages whether another try is worthwhile.
bool SVGAMob_Trim() {
    bool isAnyDropped = false;
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(mobs->table);
    while (const SVGAMobCached* const mob = SVGAObjectTable_IterNext(mobs->table, &iter)) {
        if (mob->refCount == 0) {
            Drop(mob->mobid);
            isAnyDropped = true;
        }
    }
    return isAnyDropped;
}

bool SVGAMob_NeedsTrim() {
    // Keeps space for one more object of the largest size: with a limit of 0x80000000 and a
    // maximum of 0x10000000, trimming starts above 0x70000000 cached bytes.
    return svgaUser.gbObjects &&
           (kBuckets - mobs->table.used < kFewBuckets ||
            mobs->cachedBytes + svgaUser.shared->Get(SVGA_REG_MOB_MAX_SIZE) > mobs->limit);
}

void SVGAMob_FlushAll() {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(mobs->table);
    while (const SVGAMobCached* const mob = SVGAObjectTable_IterNext(mobs->table, &iter)) {
        // Unlike Trim this takes objects in use as well. Their holders keep the old mapping, while
        // the next Reference maps anew.
        Drop(mob->mobid);
    }
    SVGAObjectTable_Clear(&mobs->table);
}
