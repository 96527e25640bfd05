// A growable array of elements whose width is only known at run time.
#include "lib/misc/containers/dynArray.h"

#include "lib/panic/panic.h"

// Old storage isn't freed here: an array that has some goes through DynArray_Destroy first. The
// width must not be 0 because the count functions divide by it.
bool DynArray_Init(DynArray* array, uint32_t count, size_t width) {
    VERIFY(width != 0);
    DynBuf_Init(&array->buffer);
    array->width = width;
    return DynArray_SetCount(array, count);
}

void DynArray_Destroy(DynArray* array) { DynBuf_Destroy(&array->buffer); }

bool DynArray_SetCount(DynArray* array, uint32_t count) {
    size_t bytes;
    if (__builtin_mul_overflow(size_t{count}, array->width, &bytes)) {
        return false;
    }
    // DynBuf_Enlarge grows even when there is enough room, so it is called only for a real
    // shortage. Three 8-byte elements in a new array get 128 bytes.
    if (bytes > array->buffer.allocated && !DynBuf_Enlarge(&array->buffer, bytes)) {
        return false;
    }
    array->buffer.size = bytes;
    return true;
}

uint32_t DynArray_Count(const DynArray* array) {
    return static_cast<uint32_t>(array->buffer.size / array->width);
}

uint32_t DynArray_AllocCount(const DynArray* array) {
    // Rounds down: 128 bytes have room for ten 12-byte elements.
    return static_cast<uint32_t>(array->buffer.allocated / array->width);
}

void* DynArray_Get(const DynArray* array, uint32_t index) {
    // The index isn't checked against the count; that is up to the caller.
    return array->buffer.data + index * array->width;
}

void DynArray_QSort(DynArray* array, int (*compare)(const void*, const void*)) {
    // An empty array may have null data, which qsort must not be given.
    if (array->buffer.size != 0) {
        qsort(array->buffer.data, DynArray_Count(array), array->width, compare);
    }
}
