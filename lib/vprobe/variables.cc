// The storage of variables and of emitted code.
#include "lib/vprobe/variables.h"

#include <sys/mman.h>

#include <cstring>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/vprobe/instance.h"

namespace {

constexpr uint8_t kBreakpoint = 0xcc;  // INT3, where no code is

}  // namespace

// An aggregate's numbers are unpacked from its type: 0x10204 gives "aggr[2][1]". kVpTypeAnyAggr
// needs its own case, as it would otherwise pass for an aggregate with 255 of each. Other unlisted
// values end in the VERIFY.
std::string VpTypeName(VpType type) {
    switch (type) {
        case kVpTypeNone:
            return "<invalid>";
        case kVpTypeInteger:
            return "integer";
        case kVpTypeString:
            return "string";
        case kVpTypeBag:
            return "bag";
        case kVpTypeUnknown:
            return "unknown";
        case kVpTypeAnyAggr:
            return "aggr";
        default:
            VERIFY(VpIsAggrType(type));
            return Str_AsprintfOrPanic("aggr[%u][%u]", VpAggrIntegers(type), VpAggrStrings(type));
    }
}

std::optional<VpHeapRef> VpHeapAlloc(VpHeap* heap, VpHeapKind kind, uint32_t alignment,
                                     uint32_t size) {
    // With the size known to fit the heap, the subtraction in the overflow check below can't wrap.
    if (size > heap->size || alignment == 0 || (alignment & (alignment - 1)) != 0) {
        Warning("invalid vpheap alloc request: size=%u, alignment=%u, heapSize=%u\n", size,
                alignment, heap->size);
        return std::nullopt;
    }
    // Rounds up to the alignment: with 10 bytes used and an alignment of 8, the offset is 16.
    const uint32_t offset = (heap->used + alignment - 1) & ~(alignment - 1);
    // The first comparison catches a rounding that wrapped past 32 bits.
    if (offset < heap->used || offset > heap->size - size) {
        Log("vpheap overflow: size=%u, alignment=%u, heapSize=%u\n", size, alignment, heap->size);
        return std::nullopt;
    }
    heap->used = offset + size;
    // VpStorageReset only sets `used` back, so these bytes may still hold an earlier script's
    // values.
    memset(heap->base + offset, 0, size);
    return VpHeapRef{.offset = offset, .heap = static_cast<uint8_t>(heap->id), .kind = kind};
}

void* VpHeapResolve(const VpInstance& instance, VpHeapRef ref) {
    if (!ref) {
        return nullptr;
    }
    const VpHeap& heap =
        ref.heap == kVpPerDomainHeap ? instance.perDomainHeap : instance.perHostHeap;
    return heap.base + ref.offset;
}

void VpTransStoreProtect(VpTransStore* store, VpStoreAccess access) {
    const int protection =
        access == VpStoreAccess::Write ? PROT_READ | PROT_WRITE : PROT_READ | PROT_EXEC;
    VERIFY(mprotect(store, sizeof *store + store->capacity, protection) == 0);
}

void VpStorageReset(VpInstance* instance) {
    VpTransStore* const store = instance->transStore;
    // The header is in the same mapping as the code, so `used` too can only be changed before the
    // switch back to Run.
    VpTransStoreProtect(store, VpStoreAccess::Write);
    memset(store->code, kBreakpoint, store->capacity);
    store->used = 0;
    VpTransStoreProtect(store, VpStoreAccess::Run);

    VpExecState* const state = instance->execState;
    // The whole table is cleared, not just the entries in use; type and reference become zero.
    for (VpVarDesc& variable : state->variables) {
        variable = {.slot = kVpNoSlot};
    }
    state->count = 0;
    state->flags = 0;
    state->liveCoreTaken = 0;
    instance->perDomainHeap.used = 0;
}
