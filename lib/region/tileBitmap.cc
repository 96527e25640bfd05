/*
 * Works out how many tiles a picture has, attaches bits from the heap or from the caller, and
 * marks or counts them. Both creating functions get their sizes from TileBitmap_Init and set
 * `data` only once the length is known to fit. Filling ignores the spare bits, so counting has to
 * mask them.
 */
#include "lib/region/tileBitmap.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace {

// Rounds up, so a partial tile counts: 1921 pixels make 241 tiles of 8. The sum is 64 bits wide,
// as pixels + tileSize may not fit into 32. It also turns bits into bytes.
constexpr uint32_t TilesFor(uint64_t pixels, uint32_t tileSize) {
    return static_cast<uint32_t>((pixels + tileSize - 1) / tileSize);
}

}  // namespace

std::optional<uint32_t> TileBitmap_Init(TileBitmap* bitmap, uint32_t width, uint32_t height,
                                        uint32_t tileSize) {
    *bitmap = {};
    if (tileSize == 0) {
        return std::nullopt;
    }
    const uint32_t cols = TilesFor(width, tileSize);
    const uint32_t rows = TilesFor(height, tileSize);
    const uint32_t rowBytes = TilesFor(cols, 8);
    const uint64_t length = uint64_t{rows} * rowBytes;
    // The sizes are stored only after this check, so a failed call leaves the bitmap all 0.
    if (length > UINT32_MAX) {
        return std::nullopt;
    }
    bitmap->cols = cols;
    bitmap->rows = rows;
    bitmap->rowBytes = rowBytes;
    bitmap->tileSize = tileSize;
    return static_cast<uint32_t>(length);
}

std::optional<TileBitmap> TileBitmap_CreateWithData(uint32_t width, uint32_t height,
                                                    uint32_t tileSize) {
    TileBitmap bitmap;
    const std::optional<uint32_t> length = TileBitmap_Init(&bitmap, width, height, tileSize);
    if (!length) {
        return std::nullopt;
    }
    // At least one byte, because calloc may return null for 0 bytes, which would pass for a lack
    // of memory.
    bitmap.storage.reset(static_cast<uint8_t*>(calloc(std::max(*length, 1u), 1)));
    if (bitmap.storage == nullptr) {
        return std::nullopt;
    }
    bitmap.data = {bitmap.storage.get(), *length};
    return bitmap;
}

std::optional<TileBitmap> TileBitmap_CreateOnBuffer(std::span<uint8_t> buffer, uint32_t width,
                                                    uint32_t height, uint32_t tileSize) {
    TileBitmap bitmap;
    const std::optional<uint32_t> length = TileBitmap_Init(&bitmap, width, height, tileSize);
    if (!length || buffer.size() < *length) {
        return std::nullopt;
    }
    bitmap.data = buffer.first(*length);
    return bitmap;
}

uint8_t TileBitmap_RowBits(const TileBitmap& bitmap, size_t index) {
    // `index` must be below rowBytes, or the subtraction can wrap. With 10 columns, byte 0 gives
    // 0xFF and byte 1 has 2 tiles left, giving 3.
    const size_t tiles = bitmap.cols - index * 8;
    return tiles >= 8 ? 0xFF : static_cast<uint8_t>((1 << tiles) - 1);
}

void TileBitmap_ClearAll(TileBitmap* bitmap) { std::ranges::fill(bitmap->data, 0); }

void TileBitmap_SetAll(TileBitmap* bitmap) { std::ranges::fill(bitmap->data, 0xFF); }

void TileBitmap_SetBox(TileBitmap* bitmap, const miBox& box) {
    // For the end of a range, which is exclusive and so rounded up: pixels 7 to 9 with tiles of 8
    // mark columns 0 and 1.
    const auto tileOf = [bitmap](int32_t position, uint32_t tiles) {
        return std::min(TilesFor(std::max(position, 0), bitmap->tileSize), tiles);
    };
    // A default bitmap has a tile size of 0 and no data, so this also keeps the divisions below
    // from dividing by 0.
    if (Rect_IsEmpty(box) || bitmap->data.empty()) {
        return;
    }
    const uint32_t firstColumn = std::max(box.x1, 0) / bitmap->tileSize;
    const uint32_t endColumn = tileOf(box.x2, bitmap->cols);
    const uint32_t endRow = tileOf(box.y2, bitmap->rows);
    for (uint32_t row = std::max(box.y1, 0) / bitmap->tileSize; row < endRow; row++) {
        for (uint32_t column = firstColumn; column < endColumn; column++) {
            bitmap->data[size_t{row} * bitmap->rowBytes + column / 8] |= 1 << column % 8;
        }
    }
}

uint32_t TileBitmap_CountSet(const TileBitmap& bitmap) {
    uint32_t count = 0;
    for (size_t i = 0; i < bitmap.data.size(); i++) {
        const uint8_t tiles = TileBitmap_RowBits(bitmap, i % bitmap.rowBytes);
        count += std::popcount(static_cast<uint8_t>(bitmap.data[i] & tiles));
    }
    return count;
}
