// A set of bits of a fixed size in one heap block.
#include "lib/misc/containers/bitVector.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
// The name that a failed VERIFY in this code reports; the death tests match it.
#define VERIFY_SOURCE "lib/misc/bitvector"

namespace {

constexpr uint64_t kWordBits = 32;

// Rounds up: 33 bits take (33 + 31) / 32 = 2 words, and 0 bits take none. The cast loses nothing
// because callers first hold `numBits` to BitVector_MaxBits.
uint32_t NumWords(uint64_t numBits) {
    return static_cast<uint32_t>((numBits + kWordBits - 1) / kWordBits);
}

size_t BlockSize(uint32_t numWords) {
    return sizeof(BitVector) + size_t{numWords} * sizeof(uint32_t);
}

// The bits of the last word that belong to the set, for a set that has any.
uint32_t LastWordMask(uint64_t numBits) { return ~0u >> (-numBits % kWordBits); }

// Clears the bits behind the last one, so that whole words can be used.
void ClearRest(BitVector* vector) {
    // An empty set has no last word, and index numWords - 1 would wrap.
    if (vector->numWords != 0) {
        vector->words[vector->numWords - 1] &= LastWordMask(vector->numBits);
    }
}

// The meaningful bits of a word.
uint32_t Word(const BitVector* vector, uint32_t index) {
    // Readers mask here instead of relying on a clean last word, since a const vector can't be
    // cleaned first.
    uint32_t word = vector->words[index];
    return index + 1 == vector->numWords ? word & LastWordMask(vector->numBits) : word;
}

// Calls change(word, mask) for each word of a range, with the mask of the range's bits in it.
template <typename Change>
void ForWordsOfRange(BitVector* vector, uint64_t start, uint64_t count, Change change) {
    // Compares by subtraction, as start + count could wrap past 2^64 and seem to lie inside the
    // set.
    VERIFY(start <= vector->numBits && count <= vector->numBits - start);
    if (count == 0) {
        return;
    }
    // For start 30 and count 5, the words are 0 and 34 / 32 = 1. The first mask keeps bits 30 and
    // 31, the last one LastWordMask(35) = 7, the bits 32 to 34. A count of 0 has left already, or
    // start + count - 1 could wrap.
    uint64_t first = start / kWordBits;
    uint64_t last = (start + count - 1) / kWordBits;
    uint32_t firstMask = ~0u << (start % kWordBits);
    uint32_t lastMask = LastWordMask(start + count);
    if (first == last) {
        // Both ends lie in one word, so only the bits in both masks belong to the range.
        change(vector->words[first], firstMask & lastMask);
        return;
    }
    change(vector->words[first], firstMask);
    for (uint64_t i = first + 1; i < last; i++) {
        change(vector->words[i], ~0u);
    }
    change(vector->words[last], lastMask);
}

}  // namespace

void BitVector_Free(BitVector* vector) { free(vector); }

std::unique_ptr<BitVector> BitVector_Alloc(uint64_t numBits) {
    if (numBits > BitVector_MaxBits()) {
        return nullptr;
    }
    uint32_t numWords = NumWords(numBits);
    // calloc makes all bits clear, the moot ones of the last word included.
    std::unique_ptr<BitVector> vector{static_cast<BitVector*>(calloc(1, BlockSize(numWords)))};
    if (vector) {
        vector->numBits = numBits;
        vector->numWords = numWords;
    }
    return vector;
}

std::unique_ptr<BitVector> BitVector_AllocOrPanic(uint64_t numBits) {
    std::unique_ptr<BitVector> vector = BitVector_Alloc(numBits);
    VERIFY(vector);
    return vector;
}

std::unique_ptr<BitVector> BitVector_Clone(const BitVector* vector) {
    size_t size = BlockSize(vector->numWords);
    std::unique_ptr<BitVector> clone{static_cast<BitVector*>(malloc(size))};
    if (clone) {
        // Copies the header and the words in one go, moot bits included, so the clone needs no
        // setup.
        memcpy(static_cast<void*>(clone.get()), vector, size);
    }
    return clone;
}

std::unique_ptr<BitVector> BitVector_CloneOrPanic(const BitVector* vector) {
    std::unique_ptr<BitVector> clone = BitVector_Clone(vector);
    VERIFY(clone);
    return clone;
}

bool BitVector_Resize(std::unique_ptr<BitVector>* vector, uint64_t numBits) {
    if (numBits > BitVector_MaxBits()) {
        return false;
    }
    uint32_t oldWords = (*vector)->numWords;
    uint32_t numWords = NumWords(numBits);
    // On failure realloc leaves the old block alone, and the caller's vector stays valid.
    auto* resized = static_cast<BitVector*>(realloc(vector->get(), BlockSize(numWords)));
    if (!resized) {
        return false;
    }
    // realloc has already dealt with the old block. The pointer must be given up before reset,
    // which would otherwise free it a second time.
    static_cast<void>(vector->release());
    vector->reset(resized);
    // Stale moot bits would become members of the larger set, so they are cleared while numBits
    // and numWords still hold the old size. From 40 to 70 bits, ClearRest cleans bits 40 to 63 and
    // memset clears word 2. When shrinking, nothing needs clearing, and the old last word may lie
    // outside the block.
    if (numWords > oldWords) {
        ClearRest(resized);
        memset(resized->words + oldWords, 0, (numWords - oldWords) * sizeof(uint32_t));
    } else if (numBits > resized->numBits) {
        ClearRest(resized);
    }
    resized->numBits = numBits;
    resized->numWords = numWords;
    return true;
}

uint64_t BitVector_CountSetBits(const BitVector* vector) {
    uint64_t count = 0;
    for (uint32_t i = 0; i < vector->numWords; i++) {
        count += std::popcount(Word(vector, i));
    }
    return count;
}

bool BitVector_IsAllClear(const BitVector* vector) {
    uint64_t found;
    return !BitVector_FindNextBit(vector, 0, true, &found);
}

bool BitVector_FindNextBit(const BitVector* vector, uint64_t start, bool value, uint64_t* found) {
    *found = vector->numBits;
    if (start >= vector->numBits) {
        return false;
    }
    // Searching for a clear bit is searching the inverted words for a set one, so one loop serves
    // both values.
    uint32_t flip = value ? 0 : ~0u;
    uint32_t mask = ~0u << (start % kWordBits);
    // Only the first word is masked, to skip the bits before `start`; the step sets the mask to
    // all ones for the rest. Moot bits may match too, but they lie at or behind numBits, so the
    // minimum turns such a hit into "none". With 40 set bits, a search for a clear one stops at
    // bit 8 of word 1, which is 40.
    for (uint64_t i = start / kWordBits; i < vector->numWords; i++, mask = ~0u) {
        if (uint32_t word = (vector->words[i] ^ flip) & mask) {
            *found = std::min(i * kWordBits + std::countr_zero(word), vector->numBits);
            break;
        }
    }
    return *found < vector->numBits;
}

bool BitVector_FindPrevBit(const BitVector* vector, uint64_t position, bool value,
                           uint64_t* found) {
    *found = vector->numBits;
    if (position == 0 || position > vector->numBits) {
        return false;
    }
    uint32_t flip = value ? 0 : ~0u;
    // Keeps the bits below `position` in its word: for 33, bit 0 of word 1. As `position` is at
    // most numBits, moot bits never get through.
    uint32_t mask = LastWordMask(position);
    // The index is unsigned, so it starts one too high and is lowered in the test, which ends the
    // loop after word 0.
    for (uint64_t i = (position - 1) / kWordBits + 1; i-- > 0; mask = ~0u) {
        if (uint32_t word = (vector->words[i] ^ flip) & mask) {
            *found = i * kWordBits + std::bit_width(word) - 1;
            return true;
        }
    }
    return false;
}

bool BitVector_FindRun(const BitVector* vector, uint64_t start, bool value, uint64_t* runStart,
                       uint64_t* length) {
    *length = 0;
    if (!BitVector_FindNextBit(vector, start, value, runStart)) {
        return false;
    }
    uint64_t end;
    // The result can be ignored: if no bit differs, `end` is numBits and the run reaches the end
    // of the set.
    BitVector_FindNextBit(vector, *runStart, !value, &end);
    *length = end - *runStart;
    return true;
}

bool BitVector_NextBit(const BitVector* vector, uint32_t start, bool value, uint32_t* found) {
    // The search works on 64 bits; its answer is at most numBits, which BitVector_MaxBits keeps
    // within 32 bits.
    uint64_t position;
    bool result = BitVector_FindNextBit(vector, start, value, &position);
    *found = static_cast<uint32_t>(position);
    return result;
}

bool BitVector_PrevBit(const BitVector* vector, uint32_t position, bool value, uint32_t* found) {
    uint64_t previous;
    bool result = BitVector_FindPrevBit(vector, position, value, &previous);
    *found = static_cast<uint32_t>(previous);
    return result;
}

bool BitVector_NextRun(const BitVector* vector, uint32_t start, bool value, uint32_t* runStart,
                       uint32_t* length) {
    uint64_t wideStart;
    uint64_t wideLength;
    bool result = BitVector_FindRun(vector, start, value, &wideStart, &wideLength);
    *runStart = static_cast<uint32_t>(wideStart);
    *length = static_cast<uint32_t>(wideLength);
    return result;
}

void BitVector_GetRun(const BitVector* vector, uint32_t position, bool* value, uint32_t* length) {
    // Beyond the set, IsSet would read a foreign word and end - position could wrap.
    VERIFY(position < vector->numBits);
    *value = BitVector_IsSet(vector, position);
    uint64_t end;
    BitVector_FindNextBit(vector, position, !*value, &end);
    *length = static_cast<uint32_t>(end - position);
}

int64_t BitVector_SetRange(BitVector* vector, uint64_t start, uint64_t count, bool value) {
    int64_t change = 0;
    // Counts the bits that differ before overwriting them, so bits that already have the value add
    // nothing. Setting 4 bits of which 1 is set gives +3; clearing them afterwards gives -4.
    ForWordsOfRange(vector, start, count, [&](uint32_t& word, uint32_t mask) {
        if (value) {
            change += std::popcount(~word & mask);
            word |= mask;
        } else {
            change -= std::popcount(word & mask);
            word &= ~mask;
        }
    });
    return change;
}

void BitVector_FillRange(BitVector* vector, uint64_t start, uint64_t count) {
    ForWordsOfRange(vector, start, count, [](uint32_t& word, uint32_t mask) { word |= mask; });
}

uint64_t BitVector_OrCountNew(const BitVector* source, BitVector* destination) {
    ClearRest(destination);
    uint64_t added = 0;
    for (uint32_t i = 0; i < std::min(source->numWords, destination->numWords); i++) {
        uint32_t word = Word(source, i);
        // The source may be longer, and its bits behind the destination's end must be neither
        // counted nor set.
        if (i + 1 == destination->numWords) {
            word &= LastWordMask(destination->numBits);
        }
        added += std::popcount(word & ~destination->words[i]);
        destination->words[i] |= word;
    }
    return added;
}

void BitVector_OrAtOffset(const BitVector* source, BitVector* destination, uint64_t offset) {
    uint64_t first = offset / kWordBits;
    uint64_t shift = offset % kWordBits;
    for (uint32_t i = 0; i < source->numWords && first + i < destination->numWords; i++) {
        // A shifted word can straddle two words of the destination, so it is widened first. At
        // offset 29, the low half brings 3 source bits to bits 29 to 31, and the high half holds
        // the other 29 for the next word.
        uint64_t bits = uint64_t{Word(source, i)} << shift;
        destination->words[first + i] |= static_cast<uint32_t>(bits);
        if (first + i + 1 < destination->numWords) {
            destination->words[first + i + 1] |= static_cast<uint32_t>(bits >> kWordBits);
        }
    }
    // The last word may have received source bits behind the end of the set.
    ClearRest(destination);
}
