// Copies a picture into another of the same pixel size, and finds out on the way which tiles have
// changed: how a copy of a frame buffer is kept up to date.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "lib/region/tileBitmap.h"

// Counterclockwise. At 90 and 270 degrees the destination is `height` wide and `width` high.
enum class BlitRotation : uint32_t { None = 0, Rotate90 = 8, Rotate180 = 16, Rotate270 = 24 };

struct BlitSpec2D {
    void* dst = nullptr;
    int32_t dstPitch = 0;  // bytes from one row to the next
    size_t dstSize = 0;    // bytes in all; nothing beyond them is touched
    const void* src = nullptr;
    int32_t srcPitch = 0;
    size_t srcSize = 0;
    uint8_t bpp = 0;    // bits a pixel, a multiple of 8
    int32_t width = 0;  // of the source, in pixels
    int32_t height = 0;
    // With tiles: copy only what differs, and clear the bits of the tiles that don't. At 32 bits a
    // pixel the colours alone count.
    bool compare = false;
    bool clearXChannel = false;  // at 32 bits a pixel: byte 3 of copied pixels becomes 0
    BlitRotation rotate = BlitRotation::None;
};

// Copies the tiles of the source that are marked in `tiles`, or all of the source when that is null
// or has no data. False, with the description in the log, when the picture doesn't fit its sizes or
// the tiles don't fit the picture: nothing is copied then.
[[nodiscard]] bool Blit_Copy2D(const BlitSpec2D& spec, TileBitmap* tiles);

// Copies a planar YUV picture with a quarter of the colours: `width` by `height` bytes of luma,
// then two planes of half the width and height. The planes follow each other; those of the
// destination have half its pitch.
[[nodiscard]] bool Blit_CopyPlanar420(void* dst, int32_t dstPitch, size_t dstSize, const void* src,
                                      const std::array<int32_t, 3>& srcPitches, size_t srcSize,
                                      int32_t width, int32_t height);
