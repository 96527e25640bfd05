// Fast compression of blocks of memory, in the FastLZ format.
//
// The compressed block begins with its level in the top 3 bits: 0 for level 1, 1 for level 2, which
// reaches further back. Its instructions are runs of literals and copies of earlier output.
//
// A block doesn't tell how long its data was: whoever stores it keeps the length. Any thread may
// call; nothing is allocated.
#pragma once

#include <cstddef>
#include <cstdint>

// The room that a compressor needs: 5 % more than the input, and 66 bytes at least.
constexpr size_t LZBlock_MaxCompressedSize(size_t length) { return length + length / 20 + 66; }

// Return the compressed length. Level 1 for less than 64 KiB, else 2; other levels give 0.
size_t LZBlock_Compress(const uint8_t* input, int32_t length, uint8_t* output);
size_t LZBlock_CompressLevel(int level, const uint8_t* input, int32_t length, uint8_t* output);

// The same for threads with small stacks. The workspace is aligned as a pointer.
size_t LZBlock_WorkspaceSize();
size_t LZBlock_CompressWithWorkspace(void* workspace, const uint8_t* input, int32_t length,
                                     uint8_t* output);
size_t LZBlock_CompressLevelWithWorkspace(void* workspace, int level, const uint8_t* input,
                                          int32_t length, uint8_t* output);

// The length of the data, or 0 when the block is damaged or its data longer than the capacity.
size_t LZBlock_Decompress(const uint8_t* input, size_t length, uint8_t* output, size_t capacity);
