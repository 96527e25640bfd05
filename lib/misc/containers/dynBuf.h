// A growable byte buffer, for text and raw bytes that are assembled piece by piece.
//
// The storage is one heap block, released with the buffer, that can be handed in and out. It starts
// at 128 bytes, doubles up to 256 KiB and grows by 256 KiB from there. The calls that return a bool
// return false when memory runs out, and leave the buffer as it was. A buffer belongs to one thread
// at a time.
#pragma once

#include <cstddef>
#include <string_view>
#include <utility>

#include "lib/misc/allocate.h"

struct DynBuf {
    char* data = nullptr;  // null while there is no storage
    size_t size = 0;       // bytes in use; callers may lower it, or raise it up to `allocated`
    size_t allocated = 0;  // bytes of storage

    DynBuf() = default;
    ~DynBuf() { free(data); }
    DynBuf(const DynBuf&) = delete;  // DynBuf_Copy reports failure
    DynBuf& operator=(const DynBuf&) = delete;
    DynBuf(DynBuf&& other) noexcept
        : data(std::exchange(other.data, nullptr)),
          size(std::exchange(other.size, 0)),
          allocated(std::exchange(other.allocated, 0)) {}
    DynBuf& operator=(DynBuf&& other) noexcept {
        std::swap(data, other.data);
        std::swap(size, other.size);
        std::swap(allocated, other.allocated);
        return *this;
    }
};

// The contents, valid until the buffer changes.
inline std::string_view DynBuf_Get(const DynBuf* buffer) {
    return buffer->data ? std::string_view{buffer->data, buffer->size} : std::string_view{};
}

// Makes the buffer empty without looking at it: for records whose constructor didn't run, and after
// DynBuf_Detach.
void DynBuf_Init(DynBuf* buffer);
// The same with a heap block of the caller's as storage, which the buffer owns from now on.
void DynBuf_InitWithMemory(DynBuf* buffer, size_t allocated, void* block);
// Frees the storage and leaves the buffer empty and usable.
void DynBuf_Destroy(DynBuf* buffer);

// Replaces storage and contents by a heap block of `length` bytes, which the buffer owns from now
// on.
void DynBuf_Attach(DynBuf* buffer, size_t length, void* block);
// Hands out the storage, null if there is none. `size` keeps its value, so that the length can
// still be read; what is appended before the next DynBuf_Init follows as many zero bytes.
[[nodiscard]] HeapPtr<char> DynBuf_Detach(DynBuf* buffer);
// The same with a NUL behind the contents, which `size` doesn't count. Never null.
[[nodiscard]] HeapPtr<char> DynBuf_DetachString(DynBuf* buffer);

// Grows the storage to at least `minimumSize` bytes in all. Grows also when there was enough.
[[nodiscard]] bool DynBuf_Enlarge(DynBuf* buffer, size_t minimumSize);
// `bytes` must not lie inside the buffer, which may move.
[[nodiscard]] bool DynBuf_Append(DynBuf* buffer, const void* bytes, size_t length);
// Ends the process when memory runs out; the message names the caller.
void DynBuf_AppendOrPanic(DynBuf* buffer, const void* bytes, size_t length,
                          const char* file = __builtin_FILE(), unsigned line = __builtin_LINE());
// Gives back the storage behind the contents.
[[nodiscard]] bool DynBuf_Trim(DynBuf* buffer);
// Replaces the destination by a copy of the source with as much room. The destination has no
// storage after a failure.
[[nodiscard]] bool DynBuf_Copy(const DynBuf* source, DynBuf* destination);
