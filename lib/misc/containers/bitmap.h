// A set of bits over all 32-bit indices, in which long runs of equal bits cost no memory.
//
// Guarded by its owner's lock. Running out of memory ends the process.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct Bitmap;

// Null is allowed. A unique_ptr calls it by itself.
void Bitmap_Destroy(Bitmap* bitmap);

template <>
struct std::default_delete<Bitmap> {
    void operator()(Bitmap* bitmap) const { Bitmap_Destroy(bitmap); }
};

std::unique_ptr<Bitmap> Bitmap_Create();  // all clear

bool Bitmap_Test(const Bitmap* bitmap, uint32_t index);
// Returns the former value.
bool Bitmap_Set(Bitmap* bitmap, uint32_t index, bool value);
// The first index above the given one whose bit has the value; the given one when there is none.
uint32_t Bitmap_NextBit(const Bitmap* bitmap, uint32_t index, bool value);
// The bytes of memory that the set takes.
size_t Bitmap_Size(const Bitmap* bitmap);
