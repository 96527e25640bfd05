// An allocator of numbered slots.
#include "lib/misc/containers/slotArray.h"

#include "lib/panic/panic.h"

bool SlotArray_Init(SlotArray* slots, uint32_t count, size_t width) {
    if (!DynArray_Init(&slots->array, count, width)) {
        return false;
    }
    slots->inUse = BitVector_Alloc(count);
    if (!slots->inUse) {
        // Frees the array again, so that a failed call keeps no storage.
        DynArray_Destroy(&slots->array);
        return false;
    }
    return true;
}

void SlotArray_Destroy(SlotArray* slots) {
    DynArray_Destroy(&slots->array);
    slots->inUse.reset();
}

bool SlotArray_SetCount(SlotArray* slots, uint32_t count) {
    uint32_t oldCount = DynArray_Count(&slots->array);
    if (!DynArray_SetCount(&slots->array, count)) {
        return false;
    }
    // There is a bit for each slot of storage, not of the count, so growing within the storage
    // needs no more bits.
    if (!BitVector_Resize(&slots->inUse, DynArray_AllocCount(&slots->array))) {
        // Puts the old count back. The size is in bytes: 3 slots of 8 bytes make 24.
        slots->array.buffer.size = size_t{oldCount} * slots->array.width;
        return false;
    }
    // Slots that come back later must not be in use still.
    if (count < oldCount) {
        BitVector_SetRange(slots->inUse.get(), count, oldCount - count, false);
    }
    return true;
}

bool SlotArray_Trim(SlotArray* slots) {
    return DynBuf_Trim(&slots->array.buffer) &&
           BitVector_Resize(&slots->inUse, DynArray_Count(&slots->array));
}

void SlotArray_SetInUse(SlotArray* slots, uint32_t index, bool inUse) {
    BitVector_SetRange(slots->inUse.get(), index, 1, inUse);
}

bool SlotArray_FindFree(SlotArray* slots, uint32_t start, uint32_t* index) {
    uint32_t count = DynArray_Count(&slots->array);
    // Bits beyond the count belong to spare storage. With 4 slots all in use and storage for 8,
    // bit 4 is clear but 4 < 4 fails, so the array grows to 5 slots and slot 4 is returned.
    if (BitVector_NextBit(slots->inUse.get(), start, false, index) && *index < count) {
        return true;
    }
    *index = count;
    // Adding one to the largest count would wrap to 0.
    return count != UINT32_MAX && SlotArray_SetCount(slots, count + 1);
}
