/*
 * Turns a 1-bit bitmap into pixels of two given values, with one loop that is instantiated for the
 * pixel size chosen at run time.
 */
#include "lib/raster/bits2pixels.h"

#include <cstddef>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/raster/bits2pixels"

namespace {

template <typename Pixel>
void Expand(const uint8_t* bits, size_t bitmapStride, uint8_t* destination, size_t stride,
            uint32_t width, uint32_t height, Pixel on, Pixel off) {
    for (; height != 0; height--, bits += bitmapStride, destination += stride) {
        auto* const pixels = reinterpret_cast<Pixel*>(destination);
        for (uint32_t x = 0; x < width; x++) {
            // The shift brings the wanted bit to the top before the mask is applied: x = 10 takes
            // byte 1, shifted by 2, so its bit 5.
            pixels[x] = (bits[x / 8] << (x % 8) & 0x80) != 0 ? on : off;
        }
    }
}

}  // namespace

void Raster_BitsToPixels(const void* bitmap, uint32_t bitmapStride, void* destination,
                         uint32_t destinationStride, uint32_t bytesPerPixel, uint32_t width,
                         uint32_t height, uint32_t on, uint32_t off) {
    // The type of the argument selects the loop. Both values are cut to the pixel's size, so
    // 0xFFFFFFFF becomes 0xFFFF for 2 bytes.
    const auto expand = [&]<typename Pixel>(Pixel onPixel) {
        Expand(static_cast<const uint8_t*>(bitmap), bitmapStride,
               static_cast<uint8_t*>(destination), destinationStride, width, height, onPixel,
               static_cast<Pixel>(off));
    };
    switch (bytesPerPixel) {
        case 1:
            expand(static_cast<uint8_t>(on));
            break;
        case 2:
            expand(static_cast<uint16_t>(on));
            break;
        case 4:
            expand(on);
            break;
        default:
            NOT_IMPLEMENTED();
    }
}
