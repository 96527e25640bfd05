/*
 * Chooses guest pages that the host can have back, releases them, and handles the pages that the
 * guest's balloon takes and returns. Picking and releasing are separate steps with the lock given
 * up in between, so the release checks each page again. All changes to page entries are made under
 * "physMemLock", and the count of released pages is kept through the MemSched calls. Results go
 * back to the caller in the `result` field of each list entry.
 */
#include "vmcore/memory/memRelease.h"

#include <algorithm>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/misc/random.h"
#include "lib/moduleTable/moduleRows.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kPagesBetweenBreaks = 4096;
// With 8 bytes for each entry, a list of one 4096-byte page holds 512.
constexpr uint32_t kBalloonListPages = 4096 / sizeof(PhysMemPageRef);
constexpr int32_t kPageRefused = -2;

uint32_t earlyExitLimit = 3000;  // pages

// Where to look next. Guarded by "physMemLock".
int32_t randomState = 31415;

// `numPages` must not be zero. The caller holds the lock, as each call moves the shared state on.
uint32_t RandomPage(uint32_t numPages) {
    randomState = Random_ParkMillerNext(randomState);
    return static_cast<uint32_t>(randomState) % numPages;
}

bool HasMachinePage(const PhysMemPageEntry& entry) { return entry.GetMPN() != kPhysMemNoMPN; }

bool MayRelease(const PhysMemPageEntry& entry) {
    return HasMachinePage(entry) && entry.count == 0 &&
           (entry.flags & (PHYSMEM_PAGE_BALLOONED | PHYSMEM_PAGE_RELEASED)) == 0;
}

// Fills a list as pages are looked at.
struct Picker {
    PhysMemPageRef* list;
    uint32_t count;
    uint32_t picked = 0;

    bool IsFull() const { return picked == count; }
    // Call it only while the list isn't full, as the room isn't checked here. A page that is
    // looked at twice is listed twice.
    void Look(uint32_t page) {
        if (MayRelease(*PhysMem_GetPageEntry(kPhysMemMainMemory, page))) {
            list[picked++] = {.page = page, .region = kPhysMemMainMemory};
        }
    }
};

// ---- Balloon -----------------------------------------------------------------------------------

// Both answer kPhysMemPageDone, or why the page stays as it is.
int32_t Balloon(const PhysMemPageRef& ref, PhysMemPageEntry* entry) {
    if ((entry->flags & PHYSMEM_PAGE_BALLOONED) != 0 || entry->count != 0) {
        return kPageRefused;
    }
    if (HasMachinePage(*entry)) {
        const int32_t unlocked = PhysMem_UnlockPage(PhysMem_BPN(ref.region, ref.page));
        if (unlocked != kPhysMemPageDone) {
            return unlocked;
        }
    } else {
        // The page had no machine page already. If it counted as released, it stops doing so,
        // because from now on it belongs to the balloon.
        MemSchedPageRestored(entry);
    }
    // Set last, so a page whose unlocking failed isn't marked.
    entry->flags |= PHYSMEM_PAGE_BALLOONED;
    return kPhysMemPageDone;
}

int32_t Reclaim(const PhysMemPageRef&, PhysMemPageEntry* entry) {
    if ((entry->flags & PHYSMEM_PAGE_BALLOONED) == 0) {
        return kPageRefused;
    }
    // Only the mark goes. The page gets no machine page here.
    entry->flags &= static_cast<uint8_t>(~PHYSMEM_PAGE_BALLOONED);
    return kPhysMemPageDone;
}

// The block holds the number of entries of the balloon's list. Which pages they name is the guest's
// choice.
void ForBalloonList(UserCallBlock* block,
                    int32_t (*change)(const PhysMemPageRef&, PhysMemPageEntry*)) {
    // The count is cut to what the list can hold: 600 becomes 512.
    const uint32_t count = std::min(*block->As<uint32_t>(), kBalloonListPages);
    const RecLockScope scope(physMemLock);
    for (uint32_t i = 0; i < count; i++) {
        PhysMemPageRef& ref = busmemBalloonPageList[i];
        // An entry with a result is skipped. The place is checked before the page's entry is
        // fetched, since the guest may name a page that doesn't exist.
        if (ref.result == 0 &&
            (!PhysMem_IsPage(PhysMem_BPN(ref.region, ref.page)) ||
             change(ref, PhysMem_GetPageEntry(ref.region, ref.page)) != kPhysMemPageDone)) {
            ref.result = 1;
        }
    }
}

void Balloon_ReleasePages(UserCallBlock* block) { ForBalloonList(block, Balloon); }
USER_CALL(USERCALL_BALLOON_RELEASE, UserCallVMLock::Free, Balloon_ReleasePages);

void Balloon_ReclaimPages(UserCallBlock* block) { ForBalloonList(block, Reclaim); }
USER_CALL(USERCALL_BALLOON_RECLAIM, UserCallVMLock::Free, Balloon_ReclaimPages);

bool MemRelease_PowerOn() {
    // A negative setting becomes 0, which leaves a limited search with its random tries alone.
    earlyExitLimit = static_cast<uint32_t>(
        std::max(0, ConfigDB_GetInt32(3000, "sched.mem.swap.earlyExitLimit")));
    return true;
}

}  // namespace

uint32_t MemRelease_PickPages(PhysMemPageRef* list, uint32_t count, bool limited) {
    const auto numPages = static_cast<uint32_t>(thePhysMem->regions[kPhysMemMainMemory].numPages);
    Picker picker = {list, count};
    if (numPages == 0) {
        return 0;
    }
    uint32_t page;
    {
        const RecLockScope scope(physMemLock);
        // Random tries spread the picks over the memory. For 10 pages there are at most 30, which
        // is usually enough when many pages qualify.
        for (uint32_t i = 0; i < 3 * count && !picker.IsFull(); i++) {
            picker.Look(RandomPage(numPages));
        }
        if (picker.IsFull()) {
            return count;
        }
        // The search in order starts at a random page and wraps round at the end, so it doesn't
        // favour the low pages. The number is drawn while the lock is still held.
        page = RandomPage(numPages);
    }
    // The lock is given up now and then: the search may go through all of the memory.
    uint32_t left = limited ? std::min(numPages, earlyExitLimit) : numPages;
    while (left != 0 && !picker.IsFull()) {
        const RecLockScope scope(physMemLock);
        // One round under one hold of the lock: 8192 pages take two rounds of 4096.
        uint32_t beforeBreak = std::min(left, kPagesBetweenBreaks);
        left -= beforeBreak;
        for (; beforeBreak != 0 && !picker.IsFull(); beforeBreak--) {
            picker.Look(page);
            page = (page + 1) % numPages;
        }
    }
    return picker.picked;
}

void MemRelease_ReleasePages(PhysMemPageRef* list, uint32_t count) {
    {
        const RecLockScope scope(physMemLock);
        for (uint32_t i = 0; i < count; i++) {
            PhysMemPageEntry* entry = PhysMem_GetPageEntry(list[i].region, list[i].page);
            // Since the pick, the page may have come into use or lost its machine page. This also
            // catches duplicates: the first one takes the machine page away, and the second is
            // marked 1.
            if (!HasMachinePage(*entry) || entry->count != 0) {
                list[i].result = 1;
                continue;
            }
            PhysMem_UnlockPage(PhysMem_BPN(list[i].region, list[i].page));
            MemSchedPageReleased(entry);
        }
    }
    // Comes after the whole list, so it sees the new count of released pages and can ask for the
    // rest.
    MemSchedLowStateRelease();
}

POWERON_ROW(48, "MemRelease", MemRelease_PowerOn, nullptr);
