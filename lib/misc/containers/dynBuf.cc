// A growable byte buffer.
#include "lib/misc/containers/dynBuf.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/public/dynbuf"

namespace {

constexpr size_t kFirstSize = 128;
constexpr size_t kLargestStep = 256 * 1024;

// Moves the contents to a block of exactly `allocated` bytes, or frees the storage for 0. That
// case is separate because realloc may return null for size 0, which would look like a failure.
bool SetStorage(DynBuf* buffer, size_t allocated) {
    if (allocated == 0) {
        free(std::exchange(buffer->data, nullptr));
        buffer->allocated = 0;
        return true;
    }
    void* block = realloc(buffer->data, allocated);
    // A failed realloc leaves the old block valid, and no field was changed yet, so the buffer is
    // as it was.
    if (!block) {
        return false;
    }
    buffer->data = static_cast<char*>(block);
    // No storage but a size is the state that DynBuf_Detach leaves. The minimum below keeps the
    // memset inside the block when less than the old size was asked for.
    if (buffer->allocated == 0 && buffer->size != 0) {
        // The contents were detached: don't show what the heap held before.
        memset(buffer->data, 0, std::min(buffer->size, allocated));
    }
    buffer->allocated = allocated;
    return true;
}

}  // namespace

void DynBuf_Init(DynBuf* buffer) { DynBuf_InitWithMemory(buffer, 0, nullptr); }

// Old storage isn't freed. The block has to come from malloc or its kin, because realloc and free
// get it later.
void DynBuf_InitWithMemory(DynBuf* buffer, size_t allocated, void* block) {
    buffer->data = static_cast<char*>(block);
    buffer->size = 0;
    buffer->allocated = allocated;
}

void DynBuf_Destroy(DynBuf* buffer) {
    free(buffer->data);
    DynBuf_Init(buffer);
}

// The old storage goes first, so `block` must not be the buffer's own.
void DynBuf_Attach(DynBuf* buffer, size_t length, void* block) {
    free(buffer->data);
    DynBuf_InitWithMemory(buffer, length, block);
    buffer->size = length;
}

HeapPtr<char> DynBuf_Detach(DynBuf* buffer) {
    buffer->allocated = 0;
    return HeapPtr<char>{std::exchange(buffer->data, nullptr)};
}

HeapPtr<char> DynBuf_DetachString(DynBuf* buffer) {
    // Also true without storage, where even empty contents need a block for the NUL. The test for
    // SIZE_MAX keeps the size plus one from wrapping to 0.
    if (buffer->size >= buffer->allocated) {
        VERIFY_ALLOCATED(buffer->size != SIZE_MAX && DynBuf_Enlarge(buffer, buffer->size + 1));
    }
    buffer->data[buffer->size] = '\0';
    return DynBuf_Detach(buffer);
}

bool DynBuf_Enlarge(DynBuf* buffer, size_t minimumSize) {
    size_t grown = kFirstSize;
    if (buffer->allocated != 0) {
        // 100 bytes become 200, and 1 MiB becomes 1 MiB + 256 KiB. A larger minimum wins over
        // both.
        grown = buffer->allocated + std::min(buffer->allocated, kLargestStep);
    }
    size_t allocated = std::max(grown, minimumSize);
    // If the sum wrapped around and the minimum is small, the result is below the present size.
    // That is refused, as realloc would cut off contents.
    return allocated >= buffer->allocated && SetStorage(buffer, allocated);
}

bool DynBuf_Append(DynBuf* buffer, const void* bytes, size_t length) {
    // Returns before memcpy, so `bytes` may be null here, and an empty buffer gets no storage.
    if (length == 0) {
        return true;
    }
    size_t newSize;
    if (__builtin_add_overflow(buffer->size, length, &newSize)) {
        return false;
    }
    if (newSize > buffer->allocated && !DynBuf_Enlarge(buffer, newSize)) {
        return false;
    }
    memcpy(buffer->data + buffer->size, bytes, length);
    buffer->size = newSize;
    return true;
}

void DynBuf_AppendOrPanic(DynBuf* buffer, const void* bytes, size_t length, const char* file,
                          unsigned line) {
    if (!DynBuf_Append(buffer, bytes, length)) [[unlikely]] {
        Panic("Unrecoverable memory allocation failure at %s:%u\n", file, line);
    }
}

// With size 0 this frees the block. After a trim to 3 bytes, the next small append doubles that to
// 6 and doesn't start at 128 again.
bool DynBuf_Trim(DynBuf* buffer) { return SetStorage(buffer, buffer->size); }

bool DynBuf_Copy(const DynBuf* source, DynBuf* destination) {
    void* block = source->allocated ? malloc(source->allocated) : nullptr;
    if (source->allocated != 0 && !block) {
        DynBuf_Destroy(destination);
        return false;
    }
    // Both are read before DynBuf_Attach overwrites the destination, which may be the source
    // itself.
    size_t size = source->size;
    size_t allocated = source->allocated;
    if (block) {
        memcpy(block, source->data, size);
    }
    DynBuf_Attach(destination, allocated, block);
    // DynBuf_Attach counted the whole block as contents: 128 bytes for a text of 3, say.
    destination->size = size;
    return true;
}
