/*
 * Clips, draws, scales and builds mouse pointers, which are either an alpha image or a pair of AND
 * and XOR planes, with 32 bits a pixel in both cases. Raster_CursorSetAlphaImage and
 * Raster_CursorSetMasks fill the planes of a RasterCursor whose size is already set.
 * Raster_ClipCursor then finds the part that is on the screen, and Raster_DrawCursor needs that
 * result to combine the part with the frame buffer or with a copy of it. Raster_ScaleCursor makes
 * a new pointer with a transparent border. The last two functions work on raw masks without a
 * RasterCursor.
 */
#include "lib/raster/rasterCursor.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "lib/panic/panic.h"
#include "lib/raster/bits2pixels.h"
#include "lib/raster/rasterScale.h"
#include "lib/raster/rasterops.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/raster/rasterCursor"

namespace {

constexpr uint32_t kPixelSize = sizeof(uint32_t);

// The part of `size` pixels from `start` on that is within [0, limit). False when there is none.
bool ClipAxis(int64_t start, uint32_t size, uint32_t limit, uint32_t* position, uint32_t* length,
              uint32_t* skipped) {
    // A pointer of 32 pixels that starts at -5 on a screen of 1024 gives position 0, length 27 and
    // 5 skipped. The 64-bit sums can't overflow with 32-bit inputs.
    const int64_t first = std::max<int64_t>(start, 0);
    const int64_t end = std::min<int64_t>(start + size, limit);
    if (first >= end) {
        return false;
    }
    *position = static_cast<uint32_t>(first);
    *length = static_cast<uint32_t>(end - first);
    *skipped = static_cast<uint32_t>(first - start);
    return true;
}

// The transparent pixels around a pointer that is to be scaled, at each side: what the filter
// reaches.
uint32_t BorderFor(double scale) { return static_cast<uint32_t>(std::max(1 / scale, scale)) + 1; }

// Whether that many pixels, with their border, are few enough before and after the scaling.
bool CanScale(uint32_t size, double scale) {
    // Calculated in double, so that a tiny scale, whose inverse is huge, is refused here instead
    // of overflowing the integers in Scaling. At scale 2, 32 pixels are padded to 38 and count as
    // 76.
    constexpr double kMaxSize = 2048;
    const double paddedSize = size + 2 * (std::max(1 / scale, scale) + 1);
    return paddedSize * std::max(1.0, scale) <= kMaxSize;
}

// How a pointer's planes are scaled.
struct Scaling {
    // At scale 2 a width of 32 gets a border of 3, so 38 padded and 76 scaled pixels. Rounding up
    // keeps a very small pointer from vanishing. The sizes must have passed CanScale.
    Scaling(const RasterCursor& cursor, double scaleX, double scaleY)
        : width(cursor.width),
          height(cursor.height),
          borderX(BorderFor(scaleX)),
          borderY(BorderFor(scaleY)),
          paddedWidth(width + 2 * borderX),
          paddedHeight(height + 2 * borderY),
          scaledWidth(static_cast<uint32_t>(std::ceil(paddedWidth * scaleX))),
          scaledHeight(static_cast<uint32_t>(std::ceil(paddedHeight * scaleY))) {}

    // Puts the plane in the middle of a larger one filled with `background`, then scales the
    // whole. The background has to be the value that leaves the screen alone in that kind of
    // plane.
    std::vector<uint32_t> Scale(const std::vector<uint32_t>& plane, uint32_t background,
                                RasterFilter filter) const {
        std::vector<uint32_t> padded(size_t{paddedWidth} * paddedHeight, background);
        Raster_CopyRect(padded.data(), paddedWidth * kPixelSize, plane.data(), width * kPixelSize,
                        kPixelSize, 0, 0, borderX, borderY, width, height);
        std::vector<uint32_t> scaled(size_t{scaledWidth} * scaledHeight);
        miBox from;
        miBox to;
        Rect_SetXYWH(&from, 0, 0, paddedWidth, paddedHeight);
        Rect_SetXYWH(&to, 0, 0, scaledWidth, scaledHeight);
        Raster_ScaleImage(scaled.data(), scaledWidth * kPixelSize, to, to, padded.data(),
                          paddedWidth * kPixelSize, from, filter);
        return scaled;
    }

    // Members are initialised in the order of these declarations, and the later ones are
    // calculated from the earlier: size, border, padded, scaled. Keep that order.
    uint32_t width;
    uint32_t height;
    uint32_t borderX;
    uint32_t borderY;
    uint32_t paddedWidth;
    uint32_t paddedHeight;
    uint32_t scaledWidth;
    uint32_t scaledHeight;
};

}  // namespace

bool Raster_ClipCursor(uint32_t screenWidth, uint32_t screenHeight, const RasterCursor& cursor,
                       int32_t x, int32_t y, RasterCursorClip* clip) {
    // Widened before the hot spot is subtracted, so x = 3 with a hot spot at 8 gives -5 instead of
    // wrapping. If only the vertical axis misses the screen, the horizontal fields are already
    // written, so `clip` counts only when this returns true.
    return ClipAxis(int64_t{x} - cursor.hotSpotX, cursor.width, screenWidth, &clip->x, &clip->width,
                    &clip->sourceX) &&
           ClipAxis(int64_t{y} - cursor.hotSpotY, cursor.height, screenHeight, &clip->y,
                    &clip->height, &clip->sourceY);
}

void Raster_DrawCursor(void* frameBuffer, uint32_t frameBufferStride, void* copy,
                       uint32_t copyStride, const RasterCursor& cursor,
                       const RasterCursorClip& clip) {
    void* target = frameBuffer;
    uint32_t stride = frameBufferStride;
    uint32_t x = clip.x;
    uint32_t y = clip.y;
    if (copy != nullptr) {
        // Given a copy, the frame buffer is merely read and the pointer is drawn into the copy,
        // whose origin is the clip's corner. The screen's pixels must be there first, since the
        // drawing below combines with them.
        Raster_CopyRect(copy, copyStride, frameBuffer, frameBufferStride, kPixelSize, clip.x,
                        clip.y, 0, 0, clip.width, clip.height);
        target = copy;
        stride = copyStride;
        x = 0;
        y = 0;
    }
    // The pointer's rows are packed at its full width, even if the clip is narrower.
    const uint32_t cursorStride = cursor.width * kPixelSize;
    if (cursor.type == RasterCursorType::Alpha) {
        Raster_AlphaBlend(target, x, y, stride, cursor.pixels.data(), clip.sourceX, clip.sourceY,
                          cursorStride, clip.width, clip.height);
        return;
    }
    // AND comes first: it clears the pixels that the pointer covers, and XOR then puts the colour
    // in. Where AND has ones, an XOR of 0 leaves the screen as it is, and ones invert it. In the
    // other order AND would wipe out the colour.
    Raster_RopCopy(target, stride, cursor.andPlane.data(), cursorStride, kPixelSize, clip.sourceX,
                   clip.sourceY, RASTER_OP_AND, x, y, clip.width, clip.height);
    Raster_RopCopy(target, stride, cursor.xorPlane.data(), cursorStride, kPixelSize, clip.sourceX,
                   clip.sourceY, RASTER_OP_XOR, x, y, clip.width, clip.height);
}

void Raster_AlphaBlend(void* destination, uint32_t destinationX, uint32_t destinationY,
                       uint32_t destinationStride, const void* source, uint32_t sourceX,
                       uint32_t sourceY, uint32_t sourceStride, uint32_t width, uint32_t height) {
    uint8_t* to = static_cast<uint8_t*>(destination) + size_t{destinationY} * destinationStride +
                  size_t{destinationX} * kPixelSize;
    const uint8_t* from = static_cast<const uint8_t*>(source) + size_t{sourceY} * sourceStride +
                          size_t{sourceX} * kPixelSize;
    for (; height != 0; height--, to += destinationStride, from += sourceStride) {
        for (size_t i = 0; i < size_t{width} * kPixelSize; i += kPixelSize) {
            // The source's colours are taken as already multiplied by their alpha, so just the
            // destination is weighted. With alpha 128, source 100 and destination 200: kept is
            // 127, and 100 + 200 * 127 / 255 = 199.
            const uint32_t kept = 255 - from[i + 3];
            for (size_t channel = i; channel < i + 3; channel++) {
                // The limit matters for colours greater than their alpha, which could sum to more
                // than 255 and wrap. The destination's fourth byte isn't touched.
                to[channel] = static_cast<uint8_t>(
                    std::min<uint32_t>(255, from[channel] + to[channel] * kept / 255));
            }
        }
    }
}

std::unique_ptr<RasterCursor> Raster_ScaleCursor(const RasterCursor& cursor, double scaleX,
                                                 double scaleY) {
    VERIFY(scaleX > 0 && scaleY > 0);
    // Callers have to expect null for a pointer that would be too big. This must precede Scaling,
    // which allocates by these sizes.
    if (!CanScale(cursor.width, scaleX) || !CanScale(cursor.height, scaleY)) {
        return nullptr;
    }
    const Scaling scaling(cursor, scaleX, scaleY);
    auto scaled = std::make_unique<RasterCursor>();
    scaled->type = cursor.type;
    // The border moves the image, so the hot spot moves with it before scaling: 5 with a border of
    // 3 at scale 2 becomes 16.
    scaled->hotSpotX = static_cast<uint32_t>((cursor.hotSpotX + scaling.borderX) * scaleX);
    scaled->hotSpotY = static_cast<uint32_t>((cursor.hotSpotY + scaling.borderY) * scaleY);
    scaled->width = scaling.scaledWidth;
    scaled->height = scaling.scaledHeight;
    if (cursor.type == RasterCursorType::Alpha) {
        // A background of 0 is fully transparent and, with multiplied colours, adds nothing when
        // the filter mixes it into the edge.
        scaled->pixels = scaling.Scale(cursor.pixels, 0, RasterFilter::Smooth);
    } else {
        // A mixture of "keep the screen" and "don't" means nothing, so these aren't smoothed.
        scaled->andPlane = scaling.Scale(cursor.andPlane, 0xFFFFFFFF, RasterFilter::Nearest);
        scaled->xorPlane = scaling.Scale(cursor.xorPlane, 0, RasterFilter::Nearest);
    }
    return scaled;
}

void Raster_CursorSetAlphaImage(RasterCursor* cursor, uint32_t sourceStride, const void* source) {
    // Uses the size the caller has set in the cursor. The type is left alone, so the caller must
    // set that too.
    cursor->pixels.resize(size_t{cursor->width} * cursor->height);
    Raster_CopyRect(cursor->pixels.data(), cursor->width * kPixelSize, source, sourceStride,
                    kPixelSize, 0, 0, 0, 0, cursor->width, cursor->height);
}

void Raster_CursorSetMasks(RasterCursor* cursor, uint32_t sourceStride, uint32_t sourceDepth,
                           const void* source) {
    const uint32_t stride = cursor->width * kPixelSize;
    cursor->andPlane.resize(size_t{cursor->width} * cursor->height);
    cursor->xorPlane.resize(cursor->andPlane.size());
    if (sourceDepth == 1) {
        // At depth 1 the source holds two masks, one after the other: with 32 rows of 4 bytes, XOR
        // begins at byte 128.
        const auto* const xorMask =
            static_cast<const uint8_t*>(source) + size_t{cursor->height} * sourceStride;
        Raster_BitsToPixels(source, sourceStride, cursor->andPlane.data(), stride, kPixelSize,
                            cursor->width, cursor->height, 0xFFFFFFFF, 0);
        Raster_BitsToPixels(xorMask, sourceStride, cursor->xorPlane.data(), stride, kPixelSize,
                            cursor->width, cursor->height, 0xFFFFFFFF, 0);
        return;
    }
    VERIFY(sourceDepth == 32);
    Raster_CopyRect(cursor->xorPlane.data(), stride, source, sourceStride, kPixelSize, 0, 0, 0, 0,
                    cursor->width, cursor->height);
    // Derived from the XOR plane, which must be filled by now. A high byte other than 0 keeps the
    // screen, 0 replaces it: 0x00FF0000 draws red, and 0xFFFFFFFF inverts.
    std::transform(cursor->xorPlane.begin(), cursor->xorPlane.end(), cursor->andPlane.begin(),
                   [](uint32_t pixel) { return pixel >> 24 != 0 ? 0xFFFFFFFF : 0; });
}

void Raster_CursorMaskToPixels(uint32_t width, uint32_t height, uint32_t depth, const void* mask,
                               void* destination, uint32_t destinationSize) {
    VERIFY(destinationSize >= Raster_PaddedImageSize(width, height, depth));
    // Both strides are the padded size of a single row, at 1 bit for the mask and at `depth` for
    // the result. The pixel size is depth / 8, and Raster_BitsToPixels accepts 1, 2 or 4.
    Raster_BitsToPixels(mask, Raster_PaddedImageSize(width, 1, 1), destination,
                        Raster_PaddedImageSize(width, 1, depth), depth / 8, width, height,
                        0xFFFFFFFF, 0);
}

void Raster_ConvertCursorMasks(uint32_t width, uint32_t height, uint32_t andDepth,
                               const void* andMask, uint32_t xorDepth, const void* xorMask,
                               uint32_t depth, void* destination, uint32_t destinationSize) {
    const uint32_t planeSize = Raster_PaddedImageSize(width, height, depth);
    // Room for two planes is needed. Halving the size avoids doubling planeSize, which could wrap
    // at 32 bits.
    VERIFY(destinationSize / 2 >= planeSize);
    const auto convert = [&](uint32_t maskDepth, const void* mask, void* plane) {
        if (maskDepth == depth) {
            // Equal depths are copied as they are, row padding included, so the mask must have
            // planeSize bytes. This comes first, so masks of 1 bit stay as they are if that is the
            // wanted depth.
            memcpy(plane, mask, planeSize);
        } else if (maskDepth == 1) {
            Raster_CursorMaskToPixels(width, height, depth, mask, plane, planeSize);
        } else {
            NOT_IMPLEMENTED();
        }
    };
    convert(andDepth, andMask, destination);
    // The XOR plane follows the AND plane directly, planeSize bytes from the start.
    convert(xorDepth, xorMask, static_cast<uint8_t*>(destination) + planeSize);
}
