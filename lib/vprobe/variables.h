// Where the variables of a probe script are: the table by whose index emitted code and runtime name
// them, the slots that every thread has of its own, and the heap that all threads share.
//
// The table, the heap and the code are shared with the monitor, so their layouts are fixed. Only
// the compiler and the engine change them, under safeCallLock; running probes read the table, and
// read and write the variables' values, without locks.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct VpInstance;

// ---- Types -------------------------------------------------------------------------------------

// An aggregate's type also holds how many integers and strings its keys have.
using VpType = uint32_t;
inline constexpr VpType kVpTypeNone = 0;
inline constexpr VpType kVpTypeInteger = 1;
inline constexpr VpType kVpTypeString = 2;
inline constexpr VpType kVpTypeBag = 3;
inline constexpr VpType kVpTypeUnknown = 5;  // not yet inferred
inline constexpr VpType kVpTypeAnyAggr = 0xffff04;

constexpr VpType VpAggrType(uint32_t numIntegers, uint32_t numStrings) {
    return 4 | numIntegers << 8 | numStrings << 16;
}
constexpr bool VpIsAggrType(VpType type) { return (type & 0xff) == 4; }
constexpr uint32_t VpAggrIntegers(VpType type) { return type >> 8 & 0xff; }
constexpr uint32_t VpAggrStrings(VpType type) { return type >> 16 & 0xff; }

std::string VpTypeName(VpType type);  // for messages: "integer", "aggr[1][0]"

// A string variable, as a value of the script, is its index in the table. This index is the name of
// the probe that runs, which can't be written.
inline constexpr uint64_t kVpProbeNameString = uint64_t{1} << 32;

// ---- The heap ----------------------------------------------------------------------------------

enum VpHeapKind : uint8_t {
    VP_HEAP_INTEGER = 1,
    VP_HEAP_BAG = 2,
    VP_HEAP_STRING = 5,
    VP_HEAP_PROBE = 6,  // of probe.h, for all but the first at a point
};

struct VpHeapRef {
    uint32_t offset = 0;
    uint8_t heap = 0;
    VpHeapKind kind = {};  // 0: no reference
    uint16_t reserved = 0;

    explicit operator bool() const { return kind != 0; }
    bool operator==(const VpHeapRef&) const = default;
};
static_assert(sizeof(VpHeapRef) == 8 && offsetof(VpHeapRef, kind) == 5);

inline constexpr uint32_t kVpPerDomainHeap = 1;

struct VpHeap {
    char* base;
    uint32_t id;
    uint32_t size;
    uint32_t used;
    bool usedPartOnly;  // only the part in use needs fences after stores
};
static_assert(sizeof(VpHeap) == 24);

// Zeroed bytes, freed only all at once, with VpStorageReset. Nothing, with a warning in the log,
// when the heap is full or `alignment` isn't a power of two.
std::optional<VpHeapRef> VpHeapAlloc(VpHeap* heap, VpHeapKind kind, uint32_t alignment,
                                     uint32_t size);
// Null for no reference.
void* VpHeapResolve(const VpInstance& instance, VpHeapRef ref);
template <typename Record>
Record* VpHeapResolve(const VpInstance& instance, VpHeapRef ref) {
    return ref ? static_cast<Record*>(VpHeapResolve(instance, ref)) : nullptr;
}

// ---- Each thread's own variables ---------------------------------------------------------------

inline constexpr size_t kVpStringSize = 256;  // with its NUL

// An integer in the first 8 bytes, or a string.
struct alignas(8) VpSlot {
    char bytes[kVpStringSize];
};
inline constexpr uint16_t kVpSlots = 256;
struct VpPerThread {
    VpSlot slots[kVpSlots];
};
static_assert(sizeof(VpPerThread) == 65536);

// ---- The table ---------------------------------------------------------------------------------

struct VpVarDesc {
    VpType type;
    uint16_t slot;  // of an integer or string of each thread, or the id of an aggregate
    uint16_t reserved;
    VpHeapRef ref;  // where a shared variable is; none for those of each thread
};
static_assert(sizeof(VpVarDesc) == 16);
inline constexpr uint16_t kVpNoSlot = 256;
inline constexpr uint32_t kVpVariables = 1024;

// The shared variable "vmmExecState".
struct VpExecState {
    uint32_t count;  // variables in use
    uint32_t reserved;
    VpVarDesc variables[kVpVariables];
    uint8_t flags;  // what the script may do: VpPermission; nothing of it is ever granted
    uint8_t reserved2[3];
    uint32_t liveCoreTaken;
};
static_assert(sizeof(VpExecState) == 16400);
enum VpPermission : uint8_t {
    VP_PERMIT_DESTRUCTIVE = 0x1,
    VP_PERMIT_EXPERIMENTAL = 0x2,
};

// The shared variable "vprobeGlobalData".
struct VpGlobalData {
    std::atomic<uint64_t> sequence;  // of the next firing that prints something; from 1
    std::atomic<uint32_t> random;    // the state of `rand`
    uint8_t reserved[52];
    std::atomic<uint32_t> flags;
    uint8_t reserved2[60];
};
static_assert(sizeof(VpGlobalData) == 128 && offsetof(VpGlobalData, flags) == 64);
enum VpGlobalFlag : uint32_t {
    VP_GLOBAL_OVERHEAD_ABORT = 0x1,  // the probes took too much of the processors' time
    VP_GLOBAL_STOPPING = 0x2,        // the drain thread has asked for an unload
};

// ---- Emitted code ------------------------------------------------------------------------------

// A mapping of its own, shared with the monitor. The code is at offset 8; offsets of code count
// from there.
struct VpTransStore {
    uint32_t capacity;  // of `code`, in bytes
    uint32_t used;
    uint8_t code[];
};

// Changes the protection of the whole mapping: all of it is writable, or else all is executable.
// Ends the process when the host refuses.
enum class VpStoreAccess { Write, Run };
void VpTransStoreProtect(VpTransStore* store, VpStoreAccess access);

// ---- For the engine ----------------------------------------------------------------------------

// Forgets the variables of a script, its permissions and its code, and empties the heap. No probe
// runs, and none is attached.
void VpStorageReset(VpInstance* instance);
