// A growable array of elements whose width is only known at run time, packed into a DynBuf.
//
// Elements are raw bytes: the array never constructs, clears or destroys them. It belongs to one
// thread at a time. Code that knows its element type and needs no raw storage uses std::vector.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "lib/misc/containers/dynBuf.h"

struct DynArray {
    DynBuf buffer;     // element i is at data + i * width
    size_t width = 1;  // bytes per element, never 0
};

// An array of `count` elements that aren't cleared. False when memory runs out: it is empty then.
[[nodiscard]] bool DynArray_Init(DynArray* array, uint32_t count, size_t width);
void DynArray_Destroy(DynArray* array);
// Elements that a larger count adds aren't cleared; a smaller one keeps the storage. False, with
// nothing changed, when memory runs out.
[[nodiscard]] bool DynArray_SetCount(DynArray* array, uint32_t count);
uint32_t DynArray_Count(const DynArray* array);
// The number of elements for which there is storage.
uint32_t DynArray_AllocCount(const DynArray* array);
// The element's bytes, valid until the count changes.
void* DynArray_Get(const DynArray* array, uint32_t index);
// Sorts with qsort's comparison function.
void DynArray_QSort(DynArray* array, int (*compare)(const void*, const void*));

// Declares TypeArray, a DynArray of Type, with the same calls under names that begin with
// "TypeArray_", and TypeArray_Copy, which works like DynBuf_Copy.
#define DYN_ARRAY_OF(Type)                                                                        \
    static_assert(std::is_trivially_copyable_v<Type>, "elements are moved as bytes");             \
    struct Type##Array : DynArray {};                                                             \
    [[nodiscard]] inline bool Type##Array_Init(Type##Array* array, uint32_t count) {              \
        return DynArray_Init(array, count, sizeof(Type));                                         \
    }                                                                                             \
    inline void Type##Array_Destroy(Type##Array* array) { DynArray_Destroy(array); }              \
    [[nodiscard]] inline bool Type##Array_SetCount(Type##Array* array, uint32_t count) {          \
        return DynArray_SetCount(array, count);                                                   \
    }                                                                                             \
    inline uint32_t Type##Array_Count(const Type##Array* array) { return DynArray_Count(array); } \
    inline uint32_t Type##Array_AllocCount(const Type##Array* array) {                            \
        return DynArray_AllocCount(array);                                                        \
    }                                                                                             \
    inline Type* Type##Array_Get(const Type##Array* array, uint32_t index) {                      \
        return static_cast<Type*>(DynArray_Get(array, index));                                    \
    }                                                                                             \
    inline void Type##Array_QSort(Type##Array* array, int (*compare)(const void*, const void*)) { \
        DynArray_QSort(array, compare);                                                           \
    }                                                                                             \
    [[nodiscard]] inline bool Type##Array_Copy(const Type##Array* source,                         \
                                               Type##Array* destination) {                        \
        destination->width = source->width;                                                       \
        return DynBuf_Copy(&source->buffer, &destination->buffer);                                \
    }                                                                                             \
    static_assert(true)
