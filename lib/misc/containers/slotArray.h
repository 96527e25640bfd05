// An allocator of numbered slots: an array that grows by a slot when all are in use.
//
// The index of a slot is the id that is handed out. Slots are raw bytes that their user clears, and
// move when the array grows. Guarded by its owner's lock. The calls that return a bool return false
// when memory runs out, and change nothing then.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "lib/misc/containers/bitVector.h"
#include "lib/misc/containers/dynArray.h"

struct SlotArray {
    DynArray array;
    std::unique_ptr<BitVector> inUse;  // a bit for each slot that there is storage for
};

// `count` free slots of `width` bytes.
[[nodiscard]] bool SlotArray_Init(SlotArray* slots, uint32_t count, size_t width);
void SlotArray_Destroy(SlotArray* slots);
// Added slots are free.
[[nodiscard]] bool SlotArray_SetCount(SlotArray* slots, uint32_t count);
// Gives back the storage behind the last slot.
[[nodiscard]] bool SlotArray_Trim(SlotArray* slots);
void SlotArray_SetInUse(SlotArray* slots, uint32_t index, bool inUse);
// The first free slot at or after `start`, or a new one behind the last. It stays free until
// SlotArray_SetInUse marks it. `*index` is set in any case.
[[nodiscard]] bool SlotArray_FindFree(SlotArray* slots, uint32_t start, uint32_t* index);
