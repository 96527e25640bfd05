// The tagged allocator of the MKS.
//
// A block of the heap begins with room for the alignment, then a header, then what the caller gets:
//
//     heap block │ ... │ header (16 bytes) │ the caller's block │
#include "mks/main/mksMemMgr.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <limits>
#include <mutex>
#include <thread>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "mks/main/mks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksThread.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint64_t KiB = 1024;
constexpr uint64_t MiB = 1024 * KiB;
constexpr uint64_t GiB = 1024 * MiB;
// Exceeds tests for exactly this value, so an account that is given no limit never refuses a
// block.
constexpr uint64_t kUnlimited = UINT64_MAX;
// Comes after the MKS, GL and Xlib locks (1310, 1260, 1999), so a thread that holds those can
// still allocate, although ChargeBlock may take this lock on the way.
constexpr uint32_t kLockRank = 2000;
constexpr size_t kAlignment = 16;

// Lies directly in front of the caller's block, whatever the alignment, so free and realloc learn
// size, account and heap address from the pointer alone.
struct Header {
    uint64_t size;    // of the heap's block
    uint32_t tag;     // MKSMemTag
    uint32_t offset;  // from the heap's block to the caller's
};
// Allocate adds just sizeof(Header) for plain blocks. With a header of 24 bytes, the block would
// be rounded up to offset 32 and end 8 bytes behind the heap's block.
static_assert(sizeof(Header) == kAlignment);

// A lock for a few additions: taking it costs one exchange, where a mutex takes two. Whoever finds
// it taken tries again.
class AccountsLock {
  public:
    void lock() {
        // Acquire pairs with the release in unlock, so the next holder sees the sums that the last
        // one stored. The lock isn't recursive: a thread that took it twice would spin forever.
        while (isTaken_.test_and_set(std::memory_order_acquire)) {
            std::this_thread::yield();
        }
    }
    void unlock() { isTaken_.clear(std::memory_order_release); }

  private:
    std::atomic_flag isTaken_;
};

// Changed under the lock of the accounts, but read without it: two threads may pass a limit by a
// block.
struct Account {
    const char* name = nullptr;
    // ReadReservations overwrites the table's value for pools that have a category.
    std::atomic<uint64_t> limit = kUnlimited;
    std::atomic<uint64_t> active = 0;  // bytes, headers included
    std::atomic<uint64_t> max = 0;
    uint64_t reportedActive = 0;  // when the last report had a line for it
    uint64_t reportedMax = 0;
    uint32_t refusals = 0;  // counted by the throttled log
    // -1 means that the pool has no category: its limit stays as the table gives it and the
    // overhead isn't told of it.
    int32_t category = -1;  // of the machine's overhead, for pools
};

// The two locks are never nested here: accountsLock covers only the sums, and ChargeBlock lets go
// of it before it takes the slower lock.
struct Manager {
    // Around reports, and what the machine's overhead is told.
    MXUserExclLock* lock = MXUser_CreateExclLock("memMgr.writeLock", kLockRank);
    AccountsLock accountsLock;
    // The macro drops the row's index, so the order of the rows in the table must match the
    // numbers by which PoolAccount looks them up. The same goes for the tags below.
    Account pools[17] = {
#define MKS_MEMPOOL(index, id, text, bytes, overhead) \
    {.name = text, .limit = bytes, .category = overhead},
#include "mks/main/mksMemTags.inc"
#undef MKS_MEMPOOL
    };
    Account tags[54] = {
#define MKS_MEMTAG(index, id, text, pool, bytes) {.name = text, .limit = bytes},
#include "mks/main/mksMemTags.inc"
#undef MKS_MEMTAG
    };
    Account total;
    Account blocks;  // their number
};

Manager& GetManager() {
    static Manager& manager = *new Manager;  // the renderers' last blocks may outlive main
    return manager;
}

// A tag carries two indexes: the low 16 bits choose the tag's account, the high 16 bits its pool.
// 0x00020005 is tag 5 in pool 2. An index beyond the array falls back to account 0.
Account& TagAccount(uint32_t tag) {
    const uint32_t index = tag & 0xFFFF;
    return GetManager().tags[index < std::size(GetManager().tags) ? index : 0];
}

Account& PoolAccount(uint32_t tag) {
    const uint32_t index = tag >> 16;
    return GetManager().pools[index < std::size(GetManager().pools) ? index : 0];
}

Header* GetHeader(void* block) { return static_cast<Header*>(block) - 1; }

// ---- Accounts --------------------------------------------------------------------------------

uint64_t Pages(uint64_t bytes) { return (bytes + kPageSize - 1) / kPageSize; }

// Under the lock.
void PushOverhead(const Account& pool) {
    if (pool.category >= 0) {
        // Reads the sum afresh instead of taking it from the caller. When several threads queue
        // for the lock, the last one still passes on the current value.
        OvhdMem_SetPages(pool.category, static_cast<uint32_t>(Pages(pool.active)));
    }
}

// A change below 0 wraps around, and so subtracts.
uint64_t Charge(Account* account, uint64_t change) {
    // Load and store apart are enough because callers hold accountsLock; the atomics serve those
    // who read without it. Example: active 100 and a change of 0 - 40 give 60.
    const uint64_t active = account->active.load(std::memory_order_relaxed) + change;
    account->active.store(active, std::memory_order_relaxed);
    if (active > account->max.load(std::memory_order_relaxed)) {
        account->max.store(active, std::memory_order_relaxed);
    }
    return active;
}

// Size 0 stands for no block. A real block can't be mistaken for it, since its size includes at
// least the 16 bytes of the header.
constexpr Header kNoBlock = {};

// One block comes and another one goes, or only one of the two.
void ChargeBlock(uint32_t tag, const Header& added, const Header& removed) {
    Manager& manager = GetManager();
    Account& pool = PoolAccount(tag);
    // Growing a block from 48 to 80 bytes gives 32; freeing one of 48 gives 0 - 48, which wraps
    // and so subtracts.
    const uint64_t change = added.size - removed.size;
    uint64_t active;
    {
        const std::lock_guard accounts(manager.accountsLock);
        Charge(&TagAccount(tag), change);
        Charge(&manager.total, change);
        // 1 for a new block, 0 for a resized one, and a wrapped -1 for a freed one.
        Charge(&manager.blocks, uint64_t{added.size != 0} - (removed.size != 0));
        active = Charge(&pool, change);
    }
    // Most changes stay within a page and skip the slower lock. With pages of 4096 bytes, going
    // from 4000 to 4090 tells nothing, but going on to 4100 makes it two pages. What comes before
    // power-on is told by ReadReservations.
    if (pool.category >= 0 && Pages(active) != Pages(active - change) && mks.poweredOn) {
        const ExclLockScope lock(manager.lock);
        PushOverhead(pool);
    }
}

// Enforced calls return null when a limit or the heap refuses. Logged calls, the Safe ones, only
// log a passed limit and use the heap calls that panic.
enum class Limits { Enforced, Logged };

bool Exceeds(const Account& account, uint64_t size) {
    const uint64_t active = account.active;
    const uint64_t limit = account.limit;
    // The first test keeps limit - size from wrapping, and no sum is formed that could overflow.
    // With limit 100 and active 70, a size of 30 fits and 31 doesn't.
    return limit != kUnlimited && (size > limit || active > limit - size);
}

// False when the block may not be allocated.
bool CheckLimits(uint32_t tag, uint64_t size, Limits limits) {
    // Only looks, and charges nothing; ChargeBlock does that once the heap has delivered. In
    // Logged mode both limits are checked and the result is true in either case.
    Account& tagAccount = TagAccount(tag);
    Account& pool = PoolAccount(tag);
    if (Exceeds(tagAccount, size)) {
        LogThrottled(&tagAccount.refusals,
                     "MKSMemMgr tag (%s) size 0x%zx exceeds tag limit 0x%zx  current allocation "
                     "0x%zx.\n",
                     tagAccount.name, size_t{size}, size_t{tagAccount.limit},
                     size_t{tagAccount.active});
        if (limits == Limits::Enforced) {
            return false;
        }
    }
    if (Exceeds(pool, size)) {
        LogThrottled(&pool.refusals, "MKSMemMgr tag (%s) size 0x%zx exceeds pool limit 0x%zx\n",
                     tagAccount.name, size_t{size}, size_t{pool.limit});
        return limits == Limits::Logged;
    }
    return true;
}

// ---- Blocks ----------------------------------------------------------------------------------

enum class Contents { Undefined, Zeroed };

void* Allocate(MKSMemTag memTag, size_t size, size_t alignment, Contents contents, Limits limits) {
    const uint32_t tag = static_cast<uint32_t>(memTag);
    // An alignment of 0 becomes 16 here, which is why callers may pass 0 for "nothing special".
    alignment = std::max(alignment, kAlignment);
    // The heap aligns to 16 bytes; more costs room in front of the block.
    const size_t extra = alignment == kAlignment ? sizeof(Header) : alignment + sizeof(Header);
    size_t total;
    if (__builtin_add_overflow(size, extra, &total)) {
        // No heap can provide this size, so an overflow takes the usual path of a failed
        // allocation instead of yielding a block that is too small.
        total = std::numeric_limits<size_t>::max();
    }
    if (!CheckLimits(tag, total, limits)) {
        return nullptr;
    }
    void* heapBlock;
    if (limits == Limits::Logged) {
        heapBlock =
            contents == Contents::Zeroed ? Util_CallocOrPanic(1, total) : Util_MallocOrPanic(total);
    } else {
        heapBlock = contents == Contents::Zeroed ? calloc(1, total) : malloc(total);
        if (heapBlock == nullptr) {
            return nullptr;
        }
    }
    const uintptr_t start = reinterpret_cast<uintptr_t>(heapBlock);
    // Leaves room for the header, then rounds up. With alignment 64 and a start 16 bytes past a
    // multiple of 64, the block lies 48 bytes into the heap's block. With alignment 16 the offset
    // is always 16.
    const uintptr_t block = (start + sizeof(Header) + alignment - 1) & ~(alignment - 1);
    void* result = reinterpret_cast<void*>(block);
    Header* const header = GetHeader(result);
    *header = {.size = total, .tag = tag, .offset = static_cast<uint32_t>(block - start)};
    // Charged only now, so a refused or failed allocation leaves the accounts as they were.
    ChargeBlock(tag, *header, kNoBlock);
    return result;
}

// True for powers of two and for 0. The mask in Allocate works for no other values: 24 & 23 is 16,
// so 24 is turned down.
bool IsAlignment(size_t alignment) { return (alignment & (alignment - 1)) == 0; }

void CheckTag(uint32_t tag, const Header& header) {
    // Compares pool and tag together, before accounts or heap are touched. The message names the
    // tag that the caller passed, not the one in the header.
    if (header.tag != tag) {
        Panic("MKSMemMgr tag (%s) not found on free!\n", TagAccount(tag).name);
    }
}

void* Reallocate(MKSMemTag memTag, void* block, size_t size, Limits limits) {
    if (block == nullptr) {
        return Allocate(memTag, size, kAlignment, Contents::Undefined, limits);
    }
    // Here null means that the block is gone, not that the call failed. A Safe call goes on
    // instead and keeps a block that is only a header.
    if (size == 0 && limits == Limits::Enforced) {
        MKSMemMgrFree(memTag, block);
        return nullptr;
    }
    // A copy, because realloc may move the header and its size is overwritten before ChargeBlock
    // needs the old one.
    const Header old = *GetHeader(block);
    CheckTag(static_cast<uint32_t>(memTag), old);
    // For an aligned block this includes the slack behind it: 100 bytes asked at alignment 64 take
    // 180, and at offset 48 that leaves 132.
    const size_t oldSize = old.size - old.offset;
    size_t total;
    if (__builtin_add_overflow(size, sizeof(Header), &total)) {
        total = std::numeric_limits<size_t>::max();
    }
    // Only the growth is checked, as the old size is already in the accounts. Shrinking is never
    // refused here.
    if (total > old.size && !CheckLimits(old.tag, total - old.size, limits)) {
        return nullptr;
    }
    // The new block gets the plain alignment of 16. Both blocks count until the old one is freed,
    // and if the new one is refused the old one stays valid.
    if (old.offset != sizeof(Header)) {
        // The heap wouldn't keep the distance to an aligned block.
        void* moved = Allocate(memTag, size, kAlignment, Contents::Undefined, limits);
        if (moved != nullptr) {
            memcpy(moved, block, std::min(size, oldSize));
            MKSMemMgrFree(memTag, block);
        }
        return moved;
    }
    // At offset 16 the header is the start of the heap's block, so it moves along with its tag and
    // offset, and only the size needs an update.
    void* heapBlock = limits == Limits::Logged ? Util_ReallocOrPanic(GetHeader(block), total)
                                               : realloc(GetHeader(block), total);
    if (heapBlock == nullptr) {
        return nullptr;
    }
    Header* const header = static_cast<Header*>(heapBlock);
    header->size = total;
    ChargeBlock(old.tag, *header, old);
    return header + 1;
}

// ---- Limits from the machine's overhead --------------------------------------------------------

void ReadReservations() {
    Manager& manager = GetManager();
    const ExclLockScope lock(manager.lock);
    for (Account& pool : manager.pools) {
        if (pool.category >= 0) {
            // Widened first, so that the product of pages and page size is formed in 64 bits.
            pool.limit = uint64_t{OvhdMem_GetPagesReserved(pool.category)} * kPageSize;
            // Catches up on what was allocated while ChargeBlock kept silent before power-on.
            PushOverhead(pool);
        }
    }
}

// Repeats what PowerOn did, so that reservations changed since then take effect.
bool PowerOnLate() {
    ReadReservations();
    return true;
}

POWERON_ROW(175, "MKSMemMgrLate", PowerOnLate, nullptr);

// ---- Reports ---------------------------------------------------------------------------------

double InMiB(uint64_t bytes) { return static_cast<double>(bytes) / MiB; }

uint64_t Distance(uint64_t a, uint64_t b) { return a > b ? a - b : b - a; }

// Logs the accounts that have moved by `delta` bytes since their last line. True when any has.
template <size_t N>
bool ReportSection(const char* section, Account (&accounts)[N], uint64_t delta) {
    bool reported = false;
    for (Account& account : accounts) {
        const uint64_t active = account.active;
        const uint64_t max = account.max;
        // A delta of 0 skips nothing, since no distance is below 0. Changes add up across silent
        // reports because the reported values move only with a line: at delta 100, steps of 60 are
        // logged at 120.
        if (Distance(active, account.reportedActive) < delta &&
            Distance(max, account.reportedMax) < delta) {
            continue;
        }
        if (!reported) {
            Log("MKS-MEMMGR: %s                         active             max          limit\n",
                section);
        }
        reported = true;
        const uint64_t limit = account.limit;
        Log("MKS-MEMMGR: %s %-16s %8zu(%5.1fMB), %8zu(%5.1fMB), %8zu(%5.1fMB)\n", section,
            account.name, size_t{active}, InMiB(active), size_t{max}, InMiB(max), size_t{limit},
            InMiB(limit));
        account.reportedActive = active;
        account.reportedMax = max;
    }
    return reported;
}

void Report(uint64_t delta) {
    Manager& manager = GetManager();
    const ExclLockScope lock(manager.lock);
    const bool tags = ReportSection("tag :", manager.tags, delta);
    // Kept in its own variable, so that the pools are reported even when a tag was; inside the ||
    // below they would be skipped.
    const bool pools = ReportSection("pool:", manager.pools, delta);
    if (tags || pools) {
        const uint64_t total = manager.total.active;
        const uint64_t totalMax = manager.total.max;
        const uint64_t blocks = manager.blocks.active;
        // Counts 16 bytes per block, so 1000 blocks make 16000; the extra room for larger
        // alignments isn't in it.
        const uint64_t overhead = blocks * sizeof(Header);
        const uint64_t overheadMax = manager.blocks.max * sizeof(Header);
        Log("MKS-MEMMGR: Totals: totalSize=%lu (%.1fMB) totalMax=%lu (%.1fMB)\n", total,
            InMiB(total), totalMax, InMiB(totalMax));
        Log("MKS-MEMMGR: MKSMM : overheadSize=%lu (%.1fMB) overheadMax=%lu (%.1fMB) "
            "numAllocations=%lu\n",
            overhead, InMiB(overhead), overheadMax, InMiB(overheadMax), blocks);
    }
}

void OnReportTimer(void*) {
    // Without the max, a negative setting would turn into a huge delta and silence the report. As
    // 0 it logs everything.
    Report(static_cast<uint64_t>(std::max<int64_t>(0, mks.config.logMemMgrUsageDelta)));
}

// ---- The module --------------------------------------------------------------------------------

void PowerOn() {
    MKS_Log(1, "MKS-MEMMGR: Powering on MKSMemMgr\n");
    Manager& manager = GetManager();
    // Must come before ReadReservations: without a category these pools keep the table's limits
    // instead of getting the reserved ones.
    if (mks.config.cheatHosted3dMemoryLimits) {
        for (MKSMemPool pool :
             {MKSMemPool::ThreeD, MKSMemPool::GLRenderer, MKSMemPool::GLTransient}) {
            manager.pools[static_cast<uint32_t>(pool)].category = -1;
        }
    }
    ReadReservations();
    if (mks.config.logMemMgrUsage) {
        MKSThread_RunPeriodically(
            OnReportTimer, nullptr,
            std::max<int64_t>(1, mks.config.logMemMgrUsageFrequency) * 1'000'000);
    }
}

void PowerOff() {
    if (mks.config.logMemMgrUsage) {
        Report(0);
    }
}

MKS_MODULE_ROW(1, "MKSMemMgr", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

void* MKSMemMgrAlloc(MKSMemTag tag, size_t size) {
    return Allocate(tag, size, kAlignment, Contents::Undefined, Limits::Enforced);
}

void* MKSMemMgrAllocAligned(MKSMemTag tag, size_t size, size_t alignment) {
    return IsAlignment(alignment)
               ? Allocate(tag, size, alignment, Contents::Undefined, Limits::Enforced)
               : nullptr;
}

void* MKSMemMgrCalloc(MKSMemTag tag, size_t count, size_t size) {
    size_t total;
    return __builtin_mul_overflow(count, size, &total)
               ? nullptr
               : Allocate(tag, total, kAlignment, Contents::Zeroed, Limits::Enforced);
}

void* MKSMemMgrRealloc(MKSMemTag tag, void* block, size_t size) {
    return Reallocate(tag, block, size, Limits::Enforced);
}

// Needs the same tag as the allocation, or CheckTag panics. Null is ignored.
void MKSMemMgrFree(MKSMemTag memTag, void* block) {
    if (block == nullptr) {
        return;
    }
    const Header header = *GetHeader(block);
    CheckTag(static_cast<uint32_t>(memTag), header);
    ChargeBlock(header.tag, kNoBlock, header);
    // The offset leads back to what the heap handed out, which for aligned blocks lies further
    // ahead than the header.
    free(static_cast<char*>(block) - header.offset);
}

void* MKSMemMgrSafeMalloc(MKSMemTag tag, size_t size) {
    return Allocate(tag, size, kAlignment, Contents::Undefined, Limits::Logged);
}

void* MKSMemMgrSafeMallocAligned(MKSMemTag tag, size_t size, size_t alignment) {
    // A bad alignment stops here, whereas MKSMemMgrAllocAligned answers it with null.
    VERIFY(IsAlignment(alignment));
    return Allocate(tag, size, alignment, Contents::Undefined, Limits::Logged);
}

void* MKSMemMgrSafeCalloc(MKSMemTag tag, size_t count, size_t size) {
    size_t total;
    if (__builtin_mul_overflow(count, size, &total)) {
        total = std::numeric_limits<size_t>::max();
    }
    return Allocate(tag, total, kAlignment, Contents::Zeroed, Limits::Logged);
}

void* MKSMemMgrSafeRealloc(MKSMemTag tag, void* block, size_t size) {
    return Reallocate(tag, block, size, Limits::Logged);
}

char* MKSMemMgr_Strdup(MKSMemTag tag, const char* string) {
    return MKSMemMgrStrndup(tag, string, SIZE_MAX);
}

char* MKSMemMgrStrndup(MKSMemTag tag, const char* string, size_t maxLength) {
    if (string == nullptr) {
        return nullptr;
    }
    // Reads at most maxLength bytes, so the string needs no terminator within them. "screen" with
    // a maxLength of 3 becomes "scr" in 4 bytes.
    const size_t length = strnlen(string, maxLength);
    char* copy = static_cast<char*>(MKSMemMgrSafeMalloc(tag, length + 1));
    memcpy(copy, string, length);
    copy[length] = '\0';
    return copy;
}

MKSMemPoolUsage MKSMemMgr_GetPoolUsage(MKSMemPool pool) {
    const Account& account = GetManager().pools[static_cast<uint32_t>(pool)];
    // Two separate reads without a lock, so the values may stem from different moments. The bytes
    // include headers, and a pool without a limit shows UINT64_MAX.
    return {.activeBytes = account.active, .limitBytes = account.limit};
}
