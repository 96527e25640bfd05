// Plain operations on rectangles of pixels: fill, copy, and the sixteen logical functions.
//
// Beside it: bits2pixels.h expands 1-bit bitmaps, rasterConv.h converts between pixel formats,
// rasterCursor.h draws pointers, rasterScale.h scales.
//
// A frame buffer is a base address, a stride (bytes from one row to the next) and the size of its
// pixels. Pixels of 2 and 4 bytes are little-endian, and the stride is a multiple of their size; a
// pixel of 3 bytes has bits 0 to 7 of its value first, then 8 to 15 and 16 to 23. A 32-bit colour
// has blue in bits 0 to 7, green in 8 to 15, red in 16 to 23 and alpha, or nothing, in 24 to 31.
//
// Nothing here clips: the rectangle lies within the buffers. A width or height of 0 does nothing. A
// size of pixels other than 1 to 4 ends the process. Any thread, as long as the buffers are the
// caller's.
#pragma once

#include <cstdint>

// What becomes of a destination pixel D and a source pixel S. X11's numbers, which guests use too.
// Any other number leaves the destination alone.
enum RasterOp : uint32_t {
    RASTER_OP_CLEAR = 0,
    RASTER_OP_AND = 1,             // S & D
    RASTER_OP_AND_REVERSE = 2,     // S & ~D
    RASTER_OP_COPY = 3,            // S
    RASTER_OP_AND_INVERTED = 4,    // ~S & D
    RASTER_OP_NOOP = 5,            // D
    RASTER_OP_XOR = 6,             // S ^ D
    RASTER_OP_OR = 7,              // S | D
    RASTER_OP_NOR = 8,             // ~(S | D)
    RASTER_OP_EQUIV = 9,           // ~S ^ D
    RASTER_OP_INVERT = 10,         // ~D
    RASTER_OP_OR_REVERSE = 11,     // S | ~D
    RASTER_OP_COPY_INVERTED = 12,  // ~S
    RASTER_OP_OR_INVERTED = 13,    // ~S | D
    RASTER_OP_NAND = 14,           // ~(S & D)
    RASTER_OP_SET = 15,
};

void Raster_FillRect(void* buffer, uint32_t stride, uint32_t bytesPerPixel, uint32_t pixel,
                     uint32_t x, uint32_t y, uint32_t width, uint32_t height);
// Both may be the same buffer, and the rectangles may overlap.
void Raster_CopyRect(void* destination, uint32_t destinationStride, const void* source,
                     uint32_t sourceStride, uint32_t bytesPerPixel, uint32_t sourceX,
                     uint32_t sourceY, uint32_t destinationX, uint32_t destinationY, uint32_t width,
                     uint32_t height);
// `pixel` is the source of every pixel. `op` is a RasterOp.
void Raster_RopFill(void* buffer, uint32_t stride, uint32_t bytesPerPixel, uint32_t pixel,
                    uint32_t op, uint32_t x, uint32_t y, uint32_t width, uint32_t height);
// Both may be the same buffer, and the rectangles may overlap.
void Raster_RopCopy(void* destination, uint32_t destinationStride, const void* source,
                    uint32_t sourceStride, uint32_t bytesPerPixel, uint32_t sourceX,
                    uint32_t sourceY, uint32_t op, uint32_t destinationX, uint32_t destinationY,
                    uint32_t width, uint32_t height);

// 32-bit pixels: sets bits 24 to 31 to the low byte of `alpha`.
void Raster_SetAlpha(void* buffer, uint32_t stride, uint32_t alpha, uint32_t x, uint32_t y,
                     uint32_t width, uint32_t height);
// 32-bit pixels, from the top left corner of `source` to (x, y) of `destination`: copies those for
// which the pixel (x, y) of `keyImage` has the value `key`. `keyDepth` is 8, 16 or 32; at 32 the
// colour alone counts.
void Raster_ColorKeyCopy(void* destination, const void* source, const void* keyImage,
                         uint32_t destinationStride, uint32_t sourceStride, uint32_t keyStride,
                         uint32_t key, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                         uint32_t keyDepth);

inline constexpr uint32_t kRasterSizeOverflow = 0xFFFFFFFF;
// The bytes of an image whose rows are padded to 32 bits, with `depth` bits a pixel.
// kRasterSizeOverflow when that doesn't fit into 32 bits, so any limit that callers have refuses
// it.
uint32_t Raster_PaddedImageSize(uint32_t width, uint32_t height, uint32_t depth);
