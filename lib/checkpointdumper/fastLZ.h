// FastLZ, a byte-aligned LZ77 coder: it compresses the pages of a checkpoint.
//
// A stream is a sequence of instructions, the first of which is a literal run whose top three bits
// hold the level less one. A match copies bytes that begin `distance` + 1 bytes back.
//
//     000nnnnn                   n + 1 literal bytes follow
//     lllddddd dddddddd          a match of l + 2 bytes, l from 1 to 6
//     111ddddd eeeeeeee dddddddd a match of 9 + e bytes
//
// At level 2 a length byte of 255 is followed by another one, and a distance of 8191 by two bytes,
// the high one first, that are added to it.
//
// Any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The room that the output of a compressor needs in the worst case.
constexpr size_t FastLZ_MaxCompressedSize(size_t length) { return length + length / 32 + 2; }

// All four return the compressed length; inputs are shorter than 4 GiB. Without a level, inputs
// below 64 KiB get level 1 and others level 2.
size_t FastLZ_Compress(std::span<const uint8_t> input, uint8_t* output);
// 0 for a level other than 1 and 2.
size_t FastLZ_CompressLevel(int level, std::span<const uint8_t> input, uint8_t* output);
// These use the caller's table, FastLZ_HashTableSize bytes aligned for uint32_t, instead of the
// stack. 0 for a level below 1; any above 1 is level 2.
size_t FastLZ_HashTableSize();
size_t FastLZ_CompressWithTable(void* table, std::span<const uint8_t> input, uint8_t* output);
size_t FastLZ_CompressLevelWithTable(void* table, int level, std::span<const uint8_t> input,
                                     uint8_t* output);

// Returns the decompressed length; 0 for a stream of an unknown level, one that is cut short or
// refers to bytes before its start, and one that doesn't fit into `output`.
size_t FastLZ_Decompress(std::span<const uint8_t> input, std::span<uint8_t> output);
