// The core of the lock library: signatures, serial numbers, the list of live locks, and the end
// of the process on misuse.
#include "lib/lock/userLockCore.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>

#include "lib/lock/lockOrder.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

constexpr int kKindShift = 28;
constexpr uint32_t kStampMask = (1u << kKindShift) - 1;
constexpr uint32_t kMaxLocks = 0xFFFFFF;
constexpr int kErrorsBeforePanicState = 5;

std::atomic<uint32_t> processStamp;
std::atomic<uint32_t> nextSerialNumber;
std::atomic<uint32_t> lockCount;  // live ones, listed or not
std::atomic<int> errorCount;
std::atomic<bool> inPanic;
std::atomic<const MXUserMXHooks*> installedHooks;

// The live locks, oldest first: a ring of `next` and `prev` through the newest and back.
constinit std::mutex listMutex;
constinit MXUserHeader* oldest = nullptr;  // guarded by listMutex
MXUserReportFn reportFunc = nullptr;       // guarded by listMutex, like the next two
void* reportContext = nullptr;
int64_t lastReported = -1;  // the highest serial number that was reported

uint32_t AllocSerialNumber() {
    // So many locks at once are a leak. How many there were in all is no matter: a machine that
    // runs for months makes a lock for every thread and connection.
    if (lockCount.fetch_add(1, std::memory_order_relaxed) >= kMaxLocks) {
        Panic("%s: too many locks!\n", "MXUserAllocSerialNumber");
    }
    return nextSerialNumber.fetch_add(1, std::memory_order_relaxed);
}

std::string NameOrAddress(const char* name, const char* kindPrefix, const void* creator) {
    if (name != nullptr) {
        return name;
    }
    char text[32];
    snprintf(text, sizeof text, "%s%p", kindPrefix, creator);
    return text;
}

void AddToList(MXUserHeader* lock) {
    std::lock_guard guard(listMutex);
    if (oldest == nullptr) {
        lock->next = lock->prev = oldest = lock;
        return;
    }
    lock->next = oldest;
    lock->prev = oldest->prev;
    lock->prev->next = lock;
    oldest->prev = lock;
}

void RemoveFromList(MXUserHeader* lock) {
    std::lock_guard guard(listMutex);
    if (lock->next == lock) {
        oldest = nullptr;
        return;
    }
    lock->next->prev = lock->prev;
    lock->prev->next = lock->next;
    if (oldest == lock) {
        oldest = lock->next;
    }
}

}  // namespace

uint32_t MXUserGetSignature(LockKind kind) {
    uint32_t stamp = processStamp.load(std::memory_order_relaxed);
    if (stamp == 0) {
        const uint32_t now = static_cast<uint32_t>(time(nullptr)) & kStampMask;
        const uint32_t made = now == 0 ? 1 : now;
        if (processStamp.compare_exchange_strong(stamp, made, std::memory_order_relaxed)) {
            stamp = made;
        }
    }
    return static_cast<uint32_t>(kind) << kKindShift | stamp;
}

MXUserHeader::MXUserHeader(LockKind kind, const char* name, const char* kindPrefix,
                           const void* creator, uint32_t rank, DumpFn dump, Listing listing)
    : signature(MXUserGetSignature(kind)),
      name(NameOrAddress(name, kindPrefix, creator)),
      rank(rank),
      serialNumber(AllocSerialNumber()),
      dumpFunc(dump),
      listing(listing) {
    if (listing == Listed) {
        AddToList(this);
    }
}

MXUserHeader::~MXUserHeader() {
    LockOrder_Forget(this);
    if (listing == Listed) {
        RemoveFromList(this);
    }
    lockCount.fetch_sub(1, std::memory_order_relaxed);
    // Volatile, so that the mark of a dead lock reaches memory that is about to be freed.
    *const_cast<volatile uint32_t*>(&signature) = 0;
}

void MXUserDumpHeader(const MXUserHeader* header) {
    Warning("\tsignature 0x%X\n", header->signature);
    Warning("\tname %s\n", header->name.c_str());
    Warning("\trank 0x%X\n", header->rank);
    Warning("\tserial number %u\n", header->serialNumber);
}

void MXUserDumpAndPanic(const MXUserHeader* header, const char* format, ...) {
    if (errorCount.fetch_add(1) >= kErrorsBeforePanicState) {
        MXUser_MarkInPanic();
    }

    // Logging takes locks itself: an error among those is reported without another dump.
    static thread_local bool dumping = false;
    if (!dumping) {
        dumping = true;
        header->dumpFunc(header);
    }

    char text[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    Panic("%s", text);
}

void MXUserInternalError(const MXUserHeader* header, const char* caller, int error) {
    MXUserDumpAndPanic(header, "%s: Internal error (%d)\n", caller, error);
}

timespec MXUserDeadline(uint32_t waitMs) {
    constexpr long kNsPerMs = 1'000'000;
    constexpr long kNsPerSecond = 1'000'000'000;
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += waitMs / 1000;
    deadline.tv_nsec += waitMs % 1000 * kNsPerMs;
    if (deadline.tv_nsec >= kNsPerSecond) {
        deadline.tv_nsec -= kNsPerSecond;
        deadline.tv_sec++;
    }
    return deadline;
}

// ---- The panic state -------------------------------------------------------------------------

void MXUser_MarkInPanic() {
    inPanic = true;
    if (const MXUserMXHooks* hooks = MXUserGetMXHooks()) {
        hooks->setInPanic();
    }
}

bool MXUser_IsInPanic() {
    const MXUserMXHooks* hooks = MXUserGetMXHooks();
    return inPanic || (hooks != nullptr && hooks->inPanic());
}

void MXUser_InstallMXHooks(const MXUserMXHooks* hooks) {
    const MXUserMXHooks* none = nullptr;
    installedHooks.compare_exchange_strong(none, hooks);
}

const MXUserMXHooks* MXUserGetMXHooks() { return installedHooks.load(std::memory_order_acquire); }

// ---- The report ------------------------------------------------------------------------------

void MXUser_SetStatsFunc(MXUserReportFn report, void* context) {
    std::lock_guard guard(listMutex);
    reportFunc = report;
    reportContext = context;
}

void MXUser_PerLockData() {
    std::unique_lock guard(listMutex, std::try_to_lock);
    if (!guard || reportFunc == nullptr || oldest == nullptr) {
        return;
    }
    const MXUserHeader* lock = oldest;
    do {
        if (lock->serialNumber > lastReported) {
            lastReported = lock->serialNumber;
            char line[256];
            snprintf(line, sizeof line, "MXUser: n n=%s l=%d r=0x%x\n", lock->name.c_str(),
                     static_cast<int>(lock->serialNumber), lock->rank);
            reportFunc(reportContext, line);
        }
        lock = lock->next;
    } while (lock != oldest);
}
