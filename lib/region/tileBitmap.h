// One bit for each square tile of a picture: which parts are of interest, or have changed.
//
// Tile (column, row) is bit `column % 8`, the least significant one first, of byte `column / 8` of
// its row. Clients receive the bytes as they are. The spare bits at the end of a row mean nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "lib/misc/allocate.h"
#include "lib/region/rect.h"

struct TileBitmap {
    uint32_t cols = 0;
    uint32_t rows = 0;
    uint32_t rowBytes = 0;
    uint32_t tileSize = 0;     // pixels along an edge
    std::span<uint8_t> data;   // rows * rowBytes bytes, or none: then it only tells the sizes
    HeapPtr<uint8_t> storage;  // null when the bytes are the caller's
};

// Sets the sizes and returns the bytes that the bits take, or nothing when the tile size is 0 or
// they don't fit into 32 bits. There are no data yet.
std::optional<uint32_t> TileBitmap_Init(TileBitmap* bitmap, uint32_t width, uint32_t height,
                                        uint32_t tileSize);
// With bits of its own, all clear. Nothing when memory runs out too.
std::optional<TileBitmap> TileBitmap_CreateWithData(uint32_t width, uint32_t height,
                                                    uint32_t tileSize);
// With bits in the caller's buffer, which stay as they are. Nothing when it is too small, too.
std::optional<TileBitmap> TileBitmap_CreateOnBuffer(std::span<uint8_t> buffer, uint32_t width,
                                                    uint32_t height, uint32_t tileSize);

// The bits that stand for tiles, in the byte `index` of a row.
uint8_t TileBitmap_RowBits(const TileBitmap& bitmap, size_t index);

void TileBitmap_ClearAll(TileBitmap* bitmap);
void TileBitmap_SetAll(TileBitmap* bitmap);
// Marks the tiles that the box touches, as far as there are any.
void TileBitmap_SetBox(TileBitmap* bitmap, const miBox& box);
uint32_t TileBitmap_CountSet(const TileBitmap& bitmap);
