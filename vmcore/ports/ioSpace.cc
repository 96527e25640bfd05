// The table of I/O ports, and the accesses that the process serves.
//
// A changed table isn't sorted. The monitor, which hears of the first change, has it compacted
// before it goes on; until then lookups are linear and retired entries keep their places.
//
// The monitor looks a port up and calls its handler without the table's lock in between, so the
// port may be unregistered meanwhile, unless one of the locks that the monitor holds keeps whoever
// does that out. That is why the callbacks of the process stay where they are until the machine
// powers off. The same function with the same data has one, however often the guest moves the
// device.
#include "vmcore/ports/ioSpace.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/calls/chipset.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/userCalls.h"

// Lies in the shared area and is null until PowerOn has run. The functions here use it without a
// check, so none of those that touch the table may be called earlier.
IOSpaceShared* theIOSpace = nullptr;

namespace {

constexpr uint32_t kLockRank = 1250;
// IOSpace_NewOwnerId starts here, so it hands out neither 0 nor 1 unless the counter wraps.
constexpr uint32_t kFirstOwnerId = 2;
// Set in countByte once a port has been registered more than once. It survives SetCount, so an
// entry that went from 0x82 to 0x81 still counts as multiple.
constexpr uint8_t kMultiple = 0x80;
constexpr uint8_t kCountMask = 0x7F;
constexpr int kMaxCount = 63;  // of a signed field of 7 bits

// The lock is recursive: RegisterUser holds it while Register takes it again, and the shared port
// functions hold it around both registering and unregistering.
class TableScope {
  public:
    TableScope() { MX_LockRec(&theIOSpace->lock); }
    ~TableScope() { MX_UnlockRec(&theIOSpace->lock); }
    TableScope(const TableScope&) = delete;
    TableScope& operator=(const TableScope&) = delete;
};

// ---- The table, with its lock held -------------------------------------------------------------

struct CallbackOrder {
    // The handlers are compared as integers because the language leaves < on unrelated function
    // pointers unspecified. One handler with two different data pointers makes two callbacks.
    bool operator()(const IOSpaceUserCallback& a, const IOSpaceUserCallback& b) const {
        return std::pair(reinterpret_cast<uintptr_t>(a.handler), a.data) <
               std::pair(reinterpret_cast<uintptr_t>(b.handler), b.data);
    }
};
// Table entries hold the plain address of an element. A set's nodes don't move when others are
// inserted, which a vector's elements might.
std::set<IOSpaceUserCallback, CallbackOrder> userCallbacks;
// Atomic because IOSpace_NewOwnerId takes no lock.
std::atomic<uint32_t> nextOwnerId = kFirstOwnerId;

// Covers the entries in use, retired ones included. It is a snapshot of the length and has to be
// fetched again after the length changes.
std::span<IOSpaceEntry> Entries() {
    return {static_cast<IOSpaceEntry*>(theIOSpace->entries),
            static_cast<size_t>(theIOSpace->length)};
}

// A count of 0 retires the entry; the multiple bit is left alone.
void SetCount(IOSpaceEntry* entry, int count) {
    entry->countByte = static_cast<uint8_t>((entry->countByte & kMultiple) | (count & kCountMask));
}

// The pointer is good only while the table's lock is held and until the next Compact, which moves
// entries.
IOSpaceEntry* FindEntry(uint16_t port) {
    const std::span<IOSpaceEntry> entries = Entries();
    // No count is checked here: BeginChange clears `sorted` before a count can fall, so a sorted
    // table has no retired entries.
    if (theIOSpace->sorted != 0) {
        const auto found = std::ranges::lower_bound(entries, port, {}, &IOSpaceEntry::port);
        return found != entries.end() && found->port == port ? &*found : nullptr;
    }
    for (IOSpaceEntry& entry : entries) {
        // A retired entry may have the same port as the one that replaced it, and must be passed
        // over.
        if (entry.port == port && entry.Count() > 0) {
            return &entry;
        }
    }
    return nullptr;
}

// A free slot, with count 0, contains nothing, not even port 0, since the difference is never
// below 0.
bool Contains(const IOSpacePortRange& range, uint16_t port) {
    return port >= range.first && port - range.first < range.count;
}

// Returns how many ports the range had, 1 when there was none.
uint32_t RemoveRange(uint16_t first) {
    for (IOSpacePortRange& range : theIOSpace->ranges) {
        // Free slots are zeroed, so without the test of the count one of them would match port 0
        // and the result would be 0 instead of 1.
        if (range.count != 0 && range.first == first) {
            return std::exchange(range, {}).count;
        }
    }
    return 1;
}

// The newest registration of a port decides how many ports follow it: a guest may put any number
// of devices into one place, and take them away in any order.
void SetRange(uint16_t first, uint16_t count) {
    RemoveRange(first);
    if (count > 1) {
        const auto free = std::ranges::find(theIOSpace->ranges, 0, &IOSpacePortRange::count);
        VERIFY(free != std::end(theIOSpace->ranges));
        *free = {first, count};
    }
}

void Compact() {
    std::span<IOSpaceEntry> entries = Entries();
    for (IOSpaceEntry& entry : entries) {
        // `live` still includes entries retired with the changed flag. Those without it were
        // subtracted when they were dropped, and must not be subtracted twice.
        if ((entry.flags & IOSPACE_ENTRY_CHANGED) != 0 && entry.Count() <= 0) {
            theIOSpace->live--;
        }
        entry.flags = static_cast<uint16_t>(entry.flags & ~IOSPACE_ENTRY_CHANGED);
    }
    const auto unused = std::ranges::remove_if(
        entries, [](const IOSpaceEntry& entry) { return entry.Count() <= 0; });
    std::ranges::fill(unused, IOSpaceEntry{});
    // With 10 entries of which 3 are retired, the last 3 places are blanked and the length becomes
    // 7.
    theIOSpace->length -= static_cast<int32_t>(unused.size());
    // Entries are fetched anew so that the blanked places stay out of the sort; their port 0 would
    // put them in front.
    std::ranges::sort(Entries(), {}, &IOSpaceEntry::port);
    theIOSpace->sorted = 1;
}

// Before every change: has the monitor ask for a compaction when it next can.
void BeginChange() {
    theIOSpace->changes++;
    if (theIOSpace->sorted != 0) {
        theIOSpace->sorted = 0;
        MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_IO_SPACE),
                                 MonitorAction_TargetVCPU());
    }
}

// ---- Registering -------------------------------------------------------------------------------

struct Registration {
    uint16_t port;
    uint16_t count;
    uint16_t flags;
    const char* name;
    uint64_t handler;
    SharedAreaRef data;
    SharedAreaRef sharedValue;
    SharedAreaRef lock;
    uint32_t owner;
};

const char* KindOf(uint16_t flags) {
    return (flags & IOSPACE_ENTRY_USER) != 0    ? "user"
           : (flags & IOSPACE_ENTRY_VALUE) != 0 ? "zulkernel"
                                                : "mon";
}

// The field of a process entry points to a callback record, so the log gets the function in that
// record instead.
uint64_t HandlerForLog(uint16_t flags, uint64_t handler) {
    return (flags & IOSPACE_ENTRY_USER) != 0
               ? reinterpret_cast<uint64_t>(
                     reinterpret_cast<const IOSpaceUserCallback*>(handler)->handler)
               : handler;
}

// Has to run before the entry is overwritten. The counter is shared by all ports, so they are
// throttled together.
void LogSecond(const Registration& registration, const IOSpaceEntry& old) {
    static uint32_t logged;
    LogThrottled(&logged, "IOSPACE: 2nd registration for port %#x (%s), old %#lx %s, new %#lx %s\n",
                 registration.port, registration.name, HandlerForLog(old.flags, old.handler),
                 KindOf(old.flags), HandlerForLog(registration.flags, registration.handler),
                 KindOf(registration.flags));
}

// At most capacity - 1 entries are live: with room for 100, the 99th is still granted, and the
// next is fatal if compacting frees nothing. It may move entries, so the caller must hold no entry
// pointer across it; Register calls it only when it has none.
IOSpaceEntry* TakeFreeEntry() {
    const int32_t capacity = kIOSpaceEntries + theCurrentVM->numVCPUs;
    if (theIOSpace->live >= capacity - 1 || theIOSpace->length == capacity) {
        Compact();  // what was retired since the last time makes room
        // Compact has just declared the table sorted, but the new entry goes wherever there is
        // room. The request for a later compaction was already made by BeginChange.
        theIOSpace->sorted = 0;
    }
    VERIFY(theIOSpace->live < capacity - 1);
    theIOSpace->live++;
    for (IOSpaceEntry& entry : Entries()) {
        // An entry retired with the changed flag may still be in use by an access, so only those
        // without it are reused before a compaction.
        if (entry.Count() <= 0 && (entry.flags & IOSPACE_ENTRY_CHANGED) == 0) {
            return &entry;
        }
    }
    return static_cast<IOSpaceEntry*>(theIOSpace->entries) + theIOSpace->length++;
}

// A second registration replaces the first; the older handler isn't kept, only counted. An entry
// with a lock is overwritten in place, one without is retired and the new one goes elsewhere with
// the count carried over.
void Register(const Registration& registration) {
    TableScope scope;
    BeginChange();
    IOSpaceEntry* entry = FindEntry(registration.port);
    int count = 1;
    if (entry != nullptr) {
        // In this mode the first registration stands, and its range and count stay as they were.
        if (theIOSpace->ignoreSecond != 0) {
            return;
        }
        LogSecond(registration, *entry);
        // The second registration makes 2, stored as 0x82. The limit keeps the signed field from
        // turning negative, which would look like a retired entry.
        count = std::min(entry->Count() + 1, kMaxCount);
        // An access that has found an entry without a lock may still be on its way.
        if (entry->lock == 0) {
            // The flag keeps the place from being reused, and `live` from falling, until the next
            // compaction.
            entry->flags |= IOSPACE_ENTRY_CHANGED;
            SetCount(entry, 0);
            entry = nullptr;
        }
    }
    if (entry == nullptr) {
        entry = TakeFreeEntry();
    }
    SetRange(registration.port, registration.count);
    *entry = {
        .port = registration.port,
        .flags = static_cast<uint16_t>(registration.flags | IOSPACE_ENTRY_CHANGED),
        .sharedValue = registration.sharedValue,
        .handler = registration.handler,
        .data = registration.data,
        .lock = registration.lock,
        .owner = registration.owner,
        .countByte = static_cast<uint8_t>(count > 1 ? count | kMultiple : count),
        .reserved = {},
    };
}

// The entry's own data is 0 because the data pointer stays in the callback record, which
// ServeAccess gets back through the handler field.
void RegisterUser(const IOSpacePort& port, uint16_t moreFlags, const void* sharedValue,
                  MXRecLock* lock, IOSpaceHandler handler, void* data) {
    TableScope scope;
    // If the pair is there already, insert returns the existing record, so registering again gives
    // the same address.
    const IOSpaceUserCallback& callback = *userCallbacks.insert({handler, data}).first;
    Register({
        .port = port.port,
        .count = 1,
        .flags = static_cast<uint16_t>(port.flags | moreFlags | IOSPACE_ENTRY_PROCESS |
                                       IOSPACE_ENTRY_USER),
        .name = port.name,
        .handler = reinterpret_cast<uint64_t>(&callback),
        .data = 0,
        .sharedValue = SharedArea_GetRef(sharedValue),
        .lock = SharedArea_GetRef(lock),
        .owner = port.owner,
    });
}

// A port without a lock stays without one: null passes through and becomes the reference that
// Register and TakeLocks test for.
MXRecLock* MonitorLock(MXUserRecLock* lock) {
    return lock == nullptr ? nullptr : MXUser_GetRecLockVmmLock(lock);
}

// ---- Unregistering -----------------------------------------------------------------------------

// Returns false when the port stays registered.
bool DropRegistration(IOSpaceEntry* entry, uint32_t owner) {
    if (entry->owner != owner && !entry->IsMultiple()) {
        return false;
    }
    const int left = entry->Count() - 1;
    SetCount(entry, left);
    if (left > 0) {
        static uint32_t logged;
        if (entry->owner != owner) {
            const uint16_t flags = entry->flags;
            LogThrottled(&logged,
                         "IOSPACE: Multiple-registered port (%#x) being unregistered, leaving "
                         "callback (%#lx %s)\n",
                         entry->port, HandlerForLog(flags, entry->handler),
                         (flags & IOSPACE_ENTRY_VALUE) != 0 ? "zlk" : KindOf(flags));
            return false;
        }
        LogThrottled(&logged,
                     "IOSPACE: Multiple-registered port (%#x) being unregistered, dropping all "
                     "callbacks typeFlags=%#x\n",
                     entry->port, entry->flags);
        // Older registrations have no handler left to fall back on, so they go along with the
        // newest.
        SetCount(entry, 0);
    }
    if (entry->lock == 0) {
        // An access may have found this entry without any lock, so its place is kept and Compact
        // subtracts it from `live`.
        entry->flags |= IOSPACE_ENTRY_CHANGED;  // retired by the next compaction
    } else if ((entry->flags & IOSPACE_ENTRY_CHANGED) == 0) {
        // With a lock, the place can be reused at once and is subtracted now. An entry still
        // marked as changed is left for Compact to subtract.
        theIOSpace->live--;
    }
    return true;
}

// ---- Accesses ----------------------------------------------------------------------------------

constexpr size_t kStackBuffer = 32768;

// Copies between a buffer and the request's pages of guest memory.
void CopyPages(const IOSpaceUserRequest& request, uint32_t access, uint8_t* buffer, size_t length) {
    size_t offset = request.offsetOrValue;
    for (uint32_t i = 0; i < request.numPages && length != 0; i++) {
        // With 4096-byte pages, 200 bytes at offset 4000 are copied as 96 and then 104.
        const size_t piece = std::min<size_t>(length, kPageSize - offset);
        const auto region = static_cast<uint32_t>(request.pages[i] >> 32);
        const uint64_t page = request.pages[i] & UINT32_MAX;
        PhysMemHandle handle;
        uint8_t* memory =
            PhysMem_GetRegion(region, page * kPageSize + offset, piece, access, &handle);
        // A page that can't be had is skipped but still counted, so later bytes keep their places.
        // On a read the buffer keeps the ones it was filled with.
        if (!PhysMem_IsError(memory)) {
            if (access == PHYSMEM_READ) {
                memcpy(buffer, memory, piece);
            } else {
                memcpy(memory, buffer, piece);
            }
            PhysMem_Release(&handle);
        }
        buffer += piece;
        length -= piece;
        offset = 0;
    }
}

// `buffer` has the data of an OUT, and all ones for an IN.
void CallHandler(const IOSpaceUserRequest& request, uint16_t port, uint8_t* buffer) {
    const auto* callback = reinterpret_cast<const IOSpaceUserCallback*>(request.handler);
    if (callback->handler == nullptr) {
        Warning("IOSpace: Port 0x%X %s, but no callback function!\n", port,
                (request.direction & IOSPACE_IN) != 0 ? "read" : "written");
        return;
    }
    // A handler may serve fewer items than asked: 4 of 10 leads to another call for 6, with the
    // buffer moved on by 4 items. Returning 0 ends the access.
    for (uint32_t done = 0; done < request.count;) {
        const uint32_t handled =
            callback->handler(callback->data, port, request.count - done, request.size,
                              request.direction, buffer + size_t{done} * request.size);
        if (handled == 0) {
            break;
        }
        // A handler that claims more than it was offered can't push `done` past the count.
        done += std::min(handled, request.count - done);
    }
}

void AccessString(const IOSpaceUserRequest& request, uint16_t port, size_t length) {
    // How many page words fit into the argument block behind the request's fixed fields.
    constexpr size_t kMaxPages =
        (sizeof(UserCallBlock::arguments) - offsetof(IOSpaceUserRequest, pages)) / sizeof(uint64_t);
    VERIFY(request.numPages <= kMaxPages && request.offsetOrValue < kPageSize &&
           length <= request.numPages * kPageSize - request.offsetOrValue);
    // Up to 32768 bytes stay on the stack; only longer transfers allocate.
    std::array<uint8_t, kStackBuffer> small;
    std::vector<uint8_t> large(length > small.size() ? length : 0);
    uint8_t* buffer = large.empty() ? small.data() : large.data();
    // Items that no handler fills then read as ones, as from a port that nobody serves.
    memset(buffer, 0xFF, length);
    if ((request.direction & IOSPACE_OUT) != 0) {
        CopyPages(request, PHYSMEM_READ, buffer, length);
    }
    CallHandler(request, port, buffer);
    if ((request.direction & IOSPACE_IN) != 0) {
        CopyPages(request, PHYSMEM_WRITE, buffer, length);
    }
}

// The request's fields serve twice: portOrValue brings the port and takes back the result of an
// IN, and offsetOrValue is the data of a single OUT but the page offset of a string access.
void ServeAccess(UserCallBlock* block) {
    auto* request = block->As<IOSpaceUserRequest>();
    const auto port = static_cast<uint16_t>(request->portOrValue);
    const size_t length = size_t{request->count} * request->size;
    if (request->isString != 0) {
        AccessString(*request, port, length);
        return;
    }
    // A one-byte IN that yields 0x5A returns 0xFFFFFF5A: the handler writes only the low byte, and
    // the rest stays ones.
    uint32_t value = (request->direction & IOSPACE_OUT) != 0 ? request->offsetOrValue : UINT32_MAX;
    VERIFY(length <= sizeof value);
    CallHandler(*request, port, reinterpret_cast<uint8_t*>(&value));
    if ((request->direction & IOSPACE_IN) != 0) {
        request->portOrValue = value;
    }
}
USER_CALL(USERCALL_PORT_ACCESS, UserCallVMLock::Free, ServeAccess);

// Reached by the monitor's call and also directly from IOSpace_UnregisterPorts, which passes null;
// the block isn't used.
void ServeCompact(UserCallBlock*) {
    TableScope scope;
    Compact();
}
USER_CALL(USERCALL_COMPACT_PORTS, UserCallVMLock::Held, ServeCompact);

// ---- Power-on and power-off --------------------------------------------------------------------

void PowerOff(Device* device) {
    theIOSpace->length = 0;  // devices that power off later may still unregister
    userCallbacks.clear();
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

bool PowerOn() {
    theIOSpace =
        static_cast<IOSpaceShared*>(SharedArea_GetPerVM("theIOSpace", IOSpaceSharedSize()));
    MX_InitLock(&theIOSpace->lock.lock, kLockRank);
    theIOSpace->lock.recursionCount = 0;
    theIOSpace->lock.owner = 0;
    // An empty table is sorted, and saying so lets the first registration send its message.
    theIOSpace->sorted = 1;
    theIOSpace->ignoreSecond = ACPI_SRPModeEnabled();
    nextOwnerId.store(kFirstOwnerId, std::memory_order_release);
    Device_Register(new Device("IOSpace", &kDeviceOps));
    return true;
}
POWERON_ROW(60, "IOSpace", PowerOn, nullptr);

}  // namespace

// The entries added per virtual CPU match the capacity in TakeFreeEntry; change both together. The
// number of virtual CPUs must be final before the area is reserved, as PowerOn asks for the same
// size again.
size_t IOSpaceSharedSize() {
    return sizeof(IOSpaceShared) +
           static_cast<size_t>(theCurrentVM->numVCPUs) * sizeof(IOSpaceEntry);
}

void IOSpace_ReserveShared() {
    SharedArea_Reserve("theIOSpace", static_cast<uint32_t>(IOSpaceSharedSize()));
}

// A port's own entry wins over a range around it: with 8 ports from 0x100 and a separate 0x104,
// port 0x103 gets the range's entry and 0x104 its own. The entry is copied under the lock, so the
// caller may use it afterwards; it isn't written when nothing is found.
bool IOSpace_Find(uint16_t port, IOSpaceEntry* entry) {
    TableScope scope;
    const IOSpaceEntry* found = FindEntry(port);
    if (found == nullptr) {
        for (const IOSpacePortRange& range : theIOSpace->ranges) {
            if (Contains(range, port)) {
                found = FindEntry(range.first);
                break;
            }
        }
    }
    if (found == nullptr) {
        return false;
    }
    *entry = *found;
    return true;
}

// Each port has one place in the cache, shared with ports of the same remainder. That a port isn't
// served is remembered too. The caller reads `changes` before the lookup, so a change in between
// makes the result look outdated, never newer than it is.
bool IOSpaceLookups::Find(uint16_t port, uint32_t changes, IOSpaceEntry* entry) {
    Lookup& lookup = lookups_[port % std::size(lookups_)];
    if (!lookup.isKnown || lookup.port != port || lookup.changes != changes) {
        lookup = {.isKnown = true, .port = port, .changes = changes};
        lookup.isServed = IOSpace_Find(port, &lookup.entry);
    }
    *entry = lookup.entry;
    return lookup.isServed;
}

// The port's lock is known only after the lookup, so it is taken afterwards and the change counter
// compared again. If it moved, the entry may be outdated and everything is repeated. An unserved
// port leaves no lock held, which is why the destructor asks isServed_.
IOSpaceAccessScope::IOSpaceAccessScope(uint16_t port, IOSpaceLookups* lookups) {
    for (;;) {
        const uint32_t changes = theIOSpace->changes;
        isServed_ = lookups->Find(port, changes, &entry_);
        if (!isServed_) {
            return;
        }
        TakeLocks();
        if (theIOSpace->changes == changes) {
            return;
        }
        ReleaseLocks();  // whoever had them may have moved the port
    }
}

IOSpaceAccessScope::~IOSpaceAccessScope() {
    if (isServed_) {
        ReleaseLocks();
    }
}

void IOSpaceAccessScope::TakeLocks() {
    // The flag against the VM lock overrides the one that asks for it.
    const bool needsVMLock =
        (entry_.flags & IOSPACE_VM_LOCK) != 0 && (entry_.flags & IOSPACE_NO_VM_LOCK) == 0;
    first_ = SharedArea_FromRef<MXRecLock>(entry_.lock);
    second_ = needsVMLock ? MonitorLock(theCurrentVM->vmLock) : nullptr;
    // Locks are taken in order of rising rank, whichever of the two is the port's.
    if (first_ != nullptr && second_ != nullptr && first_->lock.rank > second_->lock.rank) {
        std::swap(first_, second_);
    }
    for (MXRecLock* lock : {first_, second_}) {
        if (lock != nullptr) {
            MX_LockRec(lock);
        }
    }
}

void IOSpaceAccessScope::ReleaseLocks() {
    // Clearing the pointers lets the constructor's next round start afresh, and a second call
    // would release nothing.
    for (MXRecLock* lock : {std::exchange(first_, nullptr), std::exchange(second_, nullptr)}) {
        if (lock != nullptr) {
            MX_UnlockRec(lock);
        }
    }
}

void IOSpace_RegisterPort(const IOSpacePort& port, IOSpaceHandler handler, void* data) {
    RegisterUser(port, 0, port.sharedValue, MonitorLock(port.lock), handler, data);
}

// For callers that have the monitor's form of the lock already; `port.lock` isn't looked at.
void IOSpace_RegisterPortMonLock(const IOSpacePort& port, MXRecLock* lock, IOSpaceHandler handler,
                                 void* data) {
    RegisterUser(port, 0, port.sharedValue, lock, handler, data);
}

void IOSpace_RegisterPortSCB(const IOSpacePort& port, uint32_t callback, const void* data) {
    IOSpace_RegisterPortRangeSCB(port, 1, callback, data);
}

// Only the first port gets an entry; IOSpace_Find reaches the others through the range. `data`
// goes in as a shared area reference, unlike a process handler's pointer.
void IOSpace_RegisterPortRangeSCB(const IOSpacePort& first, uint32_t count, uint32_t callback,
                                  const void* data) {
    VERIFY(count >= 1 && count <= UINT16_MAX);
    Register({
        .port = first.port,
        .count = static_cast<uint16_t>(count),
        .flags = first.flags,
        .name = first.name,
        .handler = SCB_GetCallback(callback),
        .data = SharedArea_GetRef(data),
        .sharedValue = SharedArea_GetRef(first.sharedValue),
        .lock = SharedArea_GetRef(MonitorLock(first.lock)),
        .owner = first.owner,
    });
}

void IOSpace_UnregisterPorts(uint16_t first, uint32_t count, uint32_t owner) {
    {
        TableScope scope;
        BeginChange();
        // Dropping 8 ports from 0x100 sets this to 0x108, so 0x101 to 0x107, which have no entries
        // of their own, cause no warning.
        uint32_t served = 0;  // ports below this one went with the range before them
        // The counter is wider than a port, so a range that ends at 0xFFFF still ends the loop.
        for (uint32_t port = first; port < first + count; port++) {
            IOSpaceEntry* entry = FindEntry(static_cast<uint16_t>(port));
            if (entry != nullptr) {
                if (DropRegistration(entry, owner)) {
                    served = port + RemoveRange(static_cast<uint16_t>(port));
                }
            } else if (port >= served) {
                static uint32_t logged;
                WarningThrottled(&logged, "IOSPACE: unreg. non-registered port %#x\n", port);
            }
        }
    }
    // With no virtual CPU running, the compaction needn't wait for the monitor to ask for it.
    if (!MonitorLoop_VCPUsRunning()) {
        ServeCompact(nullptr);
    }
}

// Process ports with this lock stay registered, but their handler now claims every item and
// touches nothing: an IN reads ones and an OUT is lost.
void IOSpace_SilencePorts(MXUserRecLock* lock) {
    const auto serveNothing = [](void*, uint16_t, uint32_t count, uint32_t, uint32_t, void*) {
        return count;
    };
    const SharedAreaRef ref = SharedArea_GetRef(MonitorLock(lock));
    TableScope scope;
    const IOSpaceUserCallback& nothing = *userCallbacks.insert({serveNothing, nullptr}).first;
    for (IOSpaceEntry& entry : Entries()) {
        // Without the test for 0, a null lock would match every process port that has none.
        if ((entry.flags & IOSPACE_ENTRY_USER) != 0 && ref != 0 && entry.lock == ref) {
            entry.handler = reinterpret_cast<uint64_t>(&nothing);
        }
    }
    // The order of the ports is unchanged, so the table stays sorted; only cached copies of the
    // old handlers have to be dropped.
    theIOSpace->changes++;
}

uint32_t IOSpace_NewOwnerId() { return nextOwnerId.fetch_add(1); }

// ---- Shared port slots -------------------------------------------------------------------------

IOSpaceSharedPort* IOSpace_AllocSharedPort(uint16_t kind, uint32_t value, uint32_t mask) {
    constexpr uint16_t kSlotKind = 0x800;
    TableScope scope;
    for (IOSpaceSharedPort& slot : theIOSpace->slots) {
        if ((slot.status & IOSPACE_SLOT_ALLOCATED) == 0) {
            slot = {
                .data = 0,
                .value = value,
                .mask = mask,
                .kind = static_cast<uint16_t>(kind | kSlotKind),
                .status = IOSPACE_SLOT_ALLOCATED,
                .port = 0,
            };
            return &slot;
        }
    }
    NOT_REACHED();
}

void IOSpace_FreeSharedPort(IOSpaceSharedPort* slot) {
    TableScope scope;
    slot->status = 0;
}

// The slot itself becomes the entry's shared value, in place of `port.sharedValue`. It is filled
// in first, and the lock is held throughout, so nobody can look the port up before its slot is
// ready.
void IOSpace_RegisterSharedPort(IOSpaceSharedPort* slot, const IOSpacePort& port,
                                IOSpaceHandler handler, void* data) {
    TableScope scope;
    slot->status |= IOSPACE_SLOT_REGISTERED;
    slot->port = port.port;
    RegisterUser(port, uint16_t{IOSPACE_STORE_WRITES} | IOSPACE_ENTRY_SLOT, slot,
                 MonitorLock(port.lock), handler, data);
}

// The slot stays allocated and keeps its value, so it can be registered again at another port.
void IOSpace_UnregisterSharedPort(uint16_t port, IOSpaceSharedPort* slot, uint32_t owner) {
    TableScope scope;
    slot->status = static_cast<uint16_t>(slot->status & ~IOSPACE_SLOT_REGISTERED);
    IOSpace_UnregisterPorts(port, 1, owner);
}
