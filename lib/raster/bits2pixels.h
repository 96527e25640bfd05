// Bitmaps of 1 bit a pixel, such as the masks of pointers and the glyphs of fonts.
#pragma once

#include <cstdint>

// Expands a bitmap at the top left corner of `destination`: 1 becomes `on`, 0 `off`. The leftmost
// pixel is a byte's bit 7. Pixels have 1, 2 or 4 bytes; other sizes end the process.
void Raster_BitsToPixels(const void* bitmap, uint32_t bitmapStride, void* destination,
                         uint32_t destinationStride, uint32_t bytesPerPixel, uint32_t width,
                         uint32_t height, uint32_t on, uint32_t off);
