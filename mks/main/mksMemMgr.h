// The memory of the screens and their renderers.
//
// Every block belongs to a tag, and every tag to a pool. Both have limits, and several pools are
// charged to the machine's overhead: so what a guest makes the renderers allocate stays within what
// the machine was admitted with. Use the plain calls for whatever the guest asks for, and the Safe
// ones for what the process itself can't do without.
//
// Blocks are aligned to 16 bytes and freed with the tag that they were allocated with; another one
// ends the process. Any thread may call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

enum class MKSMemPool : uint32_t {
#define MKS_MEMPOOL(index, name, text, limit, category) name = index,
#include "mks/main/mksMemTags.inc"
#undef MKS_MEMPOOL
};

// The pool is in bits 16 to 31.
enum class MKSMemTag : uint32_t {
#define MKS_MEMTAG(index, name, text, pool, limit) \
    name = static_cast<uint32_t>(MKSMemPool::pool) << 16 | index,
#include "mks/main/mksMemTags.inc"
#undef MKS_MEMTAG
};

// Null when a limit would be passed, which is logged now and then, or when the heap has no more.
// The alignment is a power of two, or 0 for 16. Realloc keeps the old block when it fails; it
// allocates for a null block, and frees for a size of 0. Free ignores null.
[[nodiscard]] void* MKSMemMgrAlloc(MKSMemTag tag, size_t size);
[[nodiscard]] void* MKSMemMgrAllocAligned(MKSMemTag tag, size_t size, size_t alignment);
[[nodiscard]] void* MKSMemMgrCalloc(MKSMemTag tag, size_t count, size_t size);
[[nodiscard]] void* MKSMemMgrRealloc(MKSMemTag tag, void* block, size_t size);
void MKSMemMgrFree(MKSMemTag tag, void* block);

// Never null: a limit is logged and passed, and a heap without memory ends the process.
[[nodiscard]] void* MKSMemMgrSafeMalloc(MKSMemTag tag, size_t size);
[[nodiscard]] void* MKSMemMgrSafeMallocAligned(MKSMemTag tag, size_t size, size_t alignment);
[[nodiscard]] void* MKSMemMgrSafeCalloc(MKSMemTag tag, size_t count, size_t size);
[[nodiscard]] void* MKSMemMgrSafeRealloc(MKSMemTag tag, void* block, size_t size);
// Null for a null string.
[[nodiscard]] char* MKSMemMgr_Strdup(MKSMemTag tag, const char* string);
[[nodiscard]] char* MKSMemMgrStrndup(MKSMemTag tag, const char* string, size_t maxLength);

// The owner of a block of that tag. T is a type without a destructor.
template <MKSMemTag tag>
struct MKSMemDeleter {
    void operator()(void* block) const { MKSMemMgrFree(tag, block); }
};
template <typename T, MKSMemTag tag>
using MKSMemPtr = std::unique_ptr<T, MKSMemDeleter<tag>>;

struct MKSMemPoolUsage {
    uint64_t activeBytes;
    uint64_t limitBytes;
};
MKSMemPoolUsage MKSMemMgr_GetPoolUsage(MKSMemPool pool);
