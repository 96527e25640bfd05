// A set of bits of a fixed size in one heap block: allocation bitmaps, maps of used ids, dirty
// maps.
//
// Positions must lie inside the set unless a call says otherwise; a violation ends the process. The
// calls with 32-bit positions are for callers that keep those. A vector is guarded by its owner's
// lock.
#pragma once

#include <cstdint>
#include <memory>

struct BitVector {
    uint64_t numBits;
    uint32_t numWords;
    alignas(
        8) uint32_t words[];  // bit i is bit i % 32 of word i / 32; the last word's rest is moot
};

// Null is allowed. A unique_ptr calls it by itself.
void BitVector_Free(BitVector* vector);

template <>
struct std::default_delete<BitVector> {
    void operator()(BitVector* vector) const { BitVector_Free(vector); }
};

// The most bits that a vector can have.
constexpr uint64_t BitVector_MaxBits() { return 0x7FFFFFFF; }

// An all-clear vector, or null when memory runs out or `numBits` exceeds BitVector_MaxBits. The
// "OrPanic" forms end the process instead.
std::unique_ptr<BitVector> BitVector_Alloc(uint64_t numBits);
std::unique_ptr<BitVector> BitVector_AllocOrPanic(uint64_t numBits);
std::unique_ptr<BitVector> BitVector_Clone(const BitVector* vector);
std::unique_ptr<BitVector> BitVector_CloneOrPanic(const BitVector* vector);

// Added bits are clear; the vector may move. False, with the old vector intact, in the cases in
// which BitVector_Alloc gives null.
[[nodiscard]] bool BitVector_Resize(std::unique_ptr<BitVector>* vector, uint64_t numBits);

inline bool BitVector_IsSet(const BitVector* vector, uint64_t position) {
    return (vector->words[position / 32] >> (position % 32) & 1) != 0;
}

uint64_t BitVector_CountSetBits(const BitVector* vector);
bool BitVector_IsAllClear(const BitVector* vector);

// The first position at or after `start`, or the last one before `position`, whose bit equals
// `value`. False, with *found = numBits, when there is none or the given position is beyond the
// set.
bool BitVector_FindNextBit(const BitVector* vector, uint64_t start, bool value, uint64_t* found);
bool BitVector_NextBit(const BitVector* vector, uint32_t start, bool value, uint32_t* found);
bool BitVector_FindPrevBit(const BitVector* vector, uint64_t position, bool value, uint64_t* found);
bool BitVector_PrevBit(const BitVector* vector, uint32_t position, bool value, uint32_t* found);

// The first run of bits equal to `value` at or after `start`. False, with *length = 0, when there
// is none.
bool BitVector_FindRun(const BitVector* vector, uint64_t start, bool value, uint64_t* runStart,
                       uint64_t* length);
bool BitVector_NextRun(const BitVector* vector, uint32_t start, bool value, uint32_t* runStart,
                       uint32_t* length);
// The value of the bit at `position`, and how many bits from there on have it.
void BitVector_GetRun(const BitVector* vector, uint32_t position, bool* value, uint32_t* length);

// Gives `count` bits from `start` the value. Returns the change in the number of set bits.
int64_t BitVector_SetRange(BitVector* vector, uint64_t start, uint64_t count, bool value);
// Sets `count` bits from `start`.
void BitVector_FillRange(BitVector* vector, uint64_t start, uint64_t count);

// Sets every bit of the destination that is set in the source, as far as both reach. Returns how
// many of them were clear before.
uint64_t BitVector_OrCountNew(const BitVector* source, BitVector* destination);
// Sets bit `offset` + i of the destination for every bit i of the source, as far as the destination
// reaches.
void BitVector_OrAtOffset(const BitVector* source, BitVector* destination, uint64_t offset);
