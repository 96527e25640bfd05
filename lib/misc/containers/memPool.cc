// The process heap as a pool for structures that link by offsets.
#include "lib/misc/containers/memPool.h"

#include <cstdlib>

#include "lib/panic/panic.h"

namespace {

void* Check(void* block, size_t size) {
    // A request for 0 bytes may rightly yield null, so null means exhaustion only for other sizes.
    if (!block && size != 0) [[unlikely]] {
        Panic("Out of memory trying to allocate %zu bytes.", size);
    }
    return block;
}

void* MemPoolStdHeapMalloc(MemPool*, size_t size) { return Check(malloc(size), size); }

void* MemPoolStdHeapCalloc(MemPool*, size_t count, size_t size) {
    size_t bytes;
    // Without this, 2^63 items of 2 bytes would wrap to 0, and Check would let the null from
    // calloc pass as an empty request.
    if (__builtin_mul_overflow(count, size, &bytes)) {
        Panic("%s: integer overflow (%zu, %zu", __func__, count, size);
    }
    return Check(calloc(count, size), bytes);
}

void* MemPoolStdHeapRealloc(MemPool*, void* block, size_t size) {
    return Check(realloc(block, size), size);
}

void MemPoolStdHeapFree(MemPool*, void* block) { free(block); }

}  // namespace

// The operations ignore their pool argument, so copies of this record are interchangeable.
bool MemPool_InitStdHeap(MemPool* pool) {
    *pool = {.malloc = MemPoolStdHeapMalloc,
             .calloc = MemPoolStdHeapCalloc,
             .realloc = MemPoolStdHeapRealloc,
             .free = MemPoolStdHeapFree,
             .base = nullptr,
             .context = nullptr};
    return true;
}
