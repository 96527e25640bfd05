// The table of I/O ports: the shared variable "theIOSpace". The monitor looks ports up in it while
// it holds the lock; only ioSpace.cc changes it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "vmcore/lock/mxLock.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedArea.h"

enum IOSpaceSharedPortStatus : uint16_t {
    IOSPACE_SLOT_ALLOCATED = 0x1,
    IOSPACE_SLOT_REGISTERED = 0x2,
};

enum IOSpaceEntryFlags : uint16_t {  // besides IOSpacePortFlags
    IOSPACE_ENTRY_SLOT = 0x2,        // the shared value is an IOSpaceSharedPort
    IOSPACE_ENTRY_PROCESS = 0x4,
    IOSPACE_ENTRY_USER = 0x8,      // `handler` is the address of an IOSpaceUserCallback
    IOSPACE_ENTRY_VALUE = 0x10,    // `handler` is a number of 32 bits
    IOSPACE_ENTRY_CHANGED = 0x20,  // since the table was last compacted
    // What a string instruction moves comes in as few calls as its memory allows. A device sets it
    // among the flags of its registration.
    IOSPACE_ENTRY_STRINGS = 0x200,
};

struct IOSpaceEntry {
    uint16_t port;
    uint16_t flags;
    SharedAreaRef sharedValue;
    uint64_t handler;    // an address in the monitor, unless the flags say otherwise
    SharedAreaRef data;  // for a handler in the monitor
    SharedAreaRef lock;  // an MXRecLock
    uint32_t owner;
    uint8_t countByte;  // bits 0 to 6: registrations, signed; bit 7: there was a second one
    uint8_t reserved[3];

    int Count() const { return static_cast<int8_t>(countByte << 1) >> 1; }
    bool IsMultiple() const { return (countByte & 0x80) != 0; }
};
static_assert(offsetof(IOSpaceEntry, sharedValue) == 4 && offsetof(IOSpaceEntry, handler) == 8 &&
              offsetof(IOSpaceEntry, data) == 16 && offsetof(IOSpaceEntry, owner) == 24 &&
              offsetof(IOSpaceEntry, countByte) == 28 && sizeof(IOSpaceEntry) == 32);

// `count` ports are served by the entry of the first one. A count of 0 marks a free range.
struct IOSpacePortRange {
    uint16_t first;
    uint16_t count;
};

inline constexpr int kIOSpaceSharedPorts = 52;
inline constexpr int kIOSpacePortRanges = 96;
inline constexpr int kIOSpaceEntries = 622;  // and one for each virtual CPU

struct IOSpaceShared {
    MXRecLock lock;        // "iospaceLock"
    int32_t live;          // registered, or not yet retired
    int32_t length;        // entries in use, with those that wait for the next compaction
    uint8_t sorted;        // by port, and without gaps
    uint8_t ignoreSecond;  // registrations of a port
    IOSpaceSharedPort slots[kIOSpaceSharedPorts];
    IOSpacePortRange ranges[kIOSpacePortRanges];
    uint8_t padding[2];
    std::atomic<uint32_t> changes;  // counts them
    IOSpaceEntry entries[kIOSpaceEntries];
};
static_assert(offsetof(IOSpaceShared, live) == 24 && offsetof(IOSpaceShared, sorted) == 32 &&
              offsetof(IOSpaceShared, slots) == 34 && offsetof(IOSpaceShared, ranges) == 970 &&
              offsetof(IOSpaceShared, changes) == 1356 &&
              offsetof(IOSpaceShared, entries) == 1360 && sizeof(IOSpaceShared) == 21264);

extern IOSpaceShared* theIOSpace;

// Who serves a port, looked up as fast as the table allows; false when nobody does. Any thread.
[[nodiscard]] bool IOSpace_Find(uint16_t port, IOSpaceEntry* entry);

// What IOSpace_Find has answered a virtual CPU. Guests use few ports at a time, and the table
// seldom changes. Of one machine, and used on one thread.
class IOSpaceLookups {
  public:
    // `changes` is the table's count, read before the call.
    bool Find(uint16_t port, uint32_t changes, IOSpaceEntry* entry);

  private:
    struct Lookup {
        bool isKnown;
        bool isServed;
        uint16_t port;
        uint32_t changes;
        IOSpaceEntry entry;
    };
    Lookup lookups_[16] = {};  // by the port's low bits
};

// For the monitor: who serves a port, with what the handler needs held until the end of the scope.
// That is the port's lock and, where the port asks for it, the VM lock. On the thread of a virtual
// CPU, with no lock held.
class IOSpaceAccessScope {
  public:
    // `lookups` are the virtual CPU's.
    IOSpaceAccessScope(uint16_t port, IOSpaceLookups* lookups);
    ~IOSpaceAccessScope();
    IOSpaceAccessScope(const IOSpaceAccessScope&) = delete;
    IOSpaceAccessScope& operator=(const IOSpaceAccessScope&) = delete;

    const IOSpaceEntry* Entry() const { return isServed_ ? &entry_ : nullptr; }
    void ReleaseLocks();  // before the end of the scope

  private:
    void TakeLocks();

    bool isServed_;
    IOSpaceEntry entry_;
    MXRecLock* first_ = nullptr;  // of the two locks that of the lower rank; either may be null
    MXRecLock* second_ = nullptr;
};

// Memory of the process, at addresses that are good until the machine powers off.
struct IOSpaceUserCallback {
    IOSpaceHandler handler;
    void* data;
};

// The arguments of user call 327, with which the monitor has the process serve an access.
struct IOSpaceUserRequest {
    uint32_t portOrValue;  // the port; on return what a single IN has read
    uint8_t reserved4[4];
    uint64_t handler;  // the entry's
    uint8_t reserved16[20];
    uint32_t count;          // elements
    uint32_t size;           // bytes of each: 1, 2 or 4
    uint32_t direction;      // IOSpaceDirection
    uint32_t numPages;       // of a string operation
    uint32_t offsetOrValue;  // of a string operation its offset in the first page; else what is
                             // written
    uint8_t isString;        // between the port and guest memory
    uint8_t reserved57[7];
    uint64_t pages[1];  // numPages of them, as BPNs: those of RAM
};
static_assert(offsetof(IOSpaceUserRequest, handler) == 16 - 8 &&
              offsetof(IOSpaceUserRequest, count) == 44 - 8 &&
              offsetof(IOSpaceUserRequest, direction) == 52 - 8 &&
              offsetof(IOSpaceUserRequest, isString) == 64 - 8 &&
              offsetof(IOSpaceUserRequest, pages) == 72 - 8);
