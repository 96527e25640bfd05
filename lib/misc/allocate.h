// Heap memory that is always there.
//
// The wrappers behave like malloc, realloc, calloc, strdup and strndup, but a request that the heap
// can't serve ends the process with "Unrecoverable memory allocation failure" instead of returning
// null. Blocks are released with free(), or owned by a HeapPtr. As thread-safe as the heap.
//
// The "At" forms put the place of the call into the message, and the number of a known defect
// unless `bugNumber` is -1.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

struct HeapDeleter {
    void operator()(void* block) const { free(block); }
};

// The owner of a block from malloc and its kin. T is a type without a destructor.
template <typename T>
using HeapPtr = std::unique_ptr<T, HeapDeleter>;

// The results for a size of 0 are the heap's own, and may be null.
[[nodiscard]] void* Util_MallocOrPanic(size_t size) __attribute__((malloc, alloc_size(1)));
[[nodiscard]] void* Util_ReallocOrPanic(void* block, size_t size) __attribute__((alloc_size(2)));
[[nodiscard]] void* Util_CallocOrPanic(size_t count, size_t size)
    __attribute__((malloc, alloc_size(1, 2)));

// Null for a null string.
[[nodiscard]] char* Util_StrdupOrPanic(const char* string) __attribute__((malloc));
// The bytes before the first NUL among the first `maxLength`, and a NUL. Null for a null string.
[[nodiscard]] char* Util_StrndupOrPanic(const char* string, size_t maxLength)
    __attribute__((malloc));

[[nodiscard]] void* Util_MallocOrPanicAt(size_t size, int32_t bugNumber, const char* file, int line)
    __attribute__((malloc, alloc_size(1)));
[[nodiscard]] void* Util_ReallocOrPanicAt(void* block, size_t size, int32_t bugNumber,
                                          const char* file, int line)
    __attribute__((alloc_size(2)));
[[nodiscard]] void* Util_CallocOrPanicAt(size_t count, size_t size, int32_t bugNumber,
                                         const char* file, int line)
    __attribute__((malloc, alloc_size(1, 2)));
[[nodiscard]] char* Util_StrdupOrPanicAt(const char* string, int32_t bugNumber, const char* file,
                                         int line) __attribute__((malloc));
[[nodiscard]] char* Util_StrndupOrPanicAt(const char* string, size_t maxLength, int32_t bugNumber,
                                          const char* file, int line) __attribute__((malloc));
