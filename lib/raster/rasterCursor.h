// Images of pointers, and how they are drawn over 32-bit pixels.
//
// A pointer either has an image with alpha, or two planes: screen = (screen & AND) ^ XOR. Older
// guests define planes as masks of 1 bit a pixel, with rows padded to 32 bits; here they are always
// expanded.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

enum class RasterCursorType : uint32_t { Masks = 0, Alpha = 1 };

// Rows are `width` pixels long, without padding.
struct RasterCursor {
    RasterCursorType type = RasterCursorType::Alpha;
    uint32_t hotSpotX = 0;  // the pixel that points, counted from the top left corner
    uint32_t hotSpotY = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint32_t> pixels;    // Alpha: colours are premultiplied by their alpha
    std::vector<uint32_t> andPlane;  // Masks
    std::vector<uint32_t> xorPlane;
};

// The part of a pointer that is visible on a screen.
struct RasterCursorClip {
    uint32_t x;  // its corner on the screen
    uint32_t y;
    uint32_t width;
    uint32_t height;
    uint32_t sourceX;  // and in the image
    uint32_t sourceY;
};

// Places the hot spot at (x, y). False when nothing of the pointer is on the screen.
bool Raster_ClipCursor(uint32_t screenWidth, uint32_t screenHeight, const RasterCursor& cursor,
                       int32_t x, int32_t y, RasterCursorClip* clip);
// Draws that part into the frame buffer. With a `copy` the frame buffer stays as it is: what the
// pointer covers is copied to the top left corner of `copy`, and the pointer drawn there.
void Raster_DrawCursor(void* frameBuffer, uint32_t frameBufferStride, void* copy,
                       uint32_t copyStride, const RasterCursor& cursor,
                       const RasterCursorClip& clip);
// Draws premultiplied pixels over others, whose own alpha stays.
void Raster_AlphaBlend(void* destination, uint32_t destinationX, uint32_t destinationY,
                       uint32_t destinationStride, const void* source, uint32_t sourceX,
                       uint32_t sourceY, uint32_t sourceStride, uint32_t width, uint32_t height);
// A new pointer for a scaled screen. It has a transparent border, which the smoothing needs, so it
// is somewhat larger than the factors say. Null for factors that would need a huge image, such as
// those of a screen of a few pixels that fills a window.
std::unique_ptr<RasterCursor> Raster_ScaleCursor(const RasterCursor& cursor, double scaleX,
                                                 double scaleY);

// Take over a copy of an image of the pointer's width and height. `source` for masks has the rows
// of the AND mask, then those of the XOR mask, at a `sourceDepth` of 1; or at 32 one image, whose
// alpha says where the screen is kept.
void Raster_CursorSetAlphaImage(RasterCursor* cursor, uint32_t sourceStride, const void* source);
void Raster_CursorSetMasks(RasterCursor* cursor, uint32_t sourceStride, uint32_t sourceDepth,
                           const void* source);

// Expands a mask of 1 bit a pixel to `depth` bits, all ones or all zeros. Rows are padded to 32
// bits on both sides. A destination of fewer than Raster_PaddedImageSize(width, height, depth)
// bytes ends the process.
void Raster_CursorMaskToPixels(uint32_t width, uint32_t height, uint32_t depth, const void* mask,
                               void* destination, uint32_t destinationSize);
// Writes the AND plane and behind it the XOR plane. Each mask has a depth of 1 or `depth` already;
// any other ends the process.
void Raster_ConvertCursorMasks(uint32_t width, uint32_t height, uint32_t andDepth,
                               const void* andMask, uint32_t xorDepth, const void* xorMask,
                               uint32_t depth, void* destination, uint32_t destinationSize);
