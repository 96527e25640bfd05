// Single pixels of surfaces in any uncompressed format, as four floats. Slow and general: what has
// a faster way of its own uses that.
//
// Colours: a channel that the format lacks reads as 0, a missing alpha as 1. Normalised channels
// are 0 to 1, or -1 to 1 if they are signed. Depth reads as red, stencil as green, luminance as
// red, green and blue. Colours of sRGB formats are linear here. YUV formats are converted (BT.601,
// limited range).
//
// A format that isn't supported ends the process: ask the predicates first. Positions lie within
// the image. Any thread, as long as the image is the caller's.
#pragma once

#include <cstdint>

#include "lib/svga/svga3dSurface.h"

struct SDrawColor {
    float red;
    float green;
    float blue;
    float alpha;
    bool operator==(const SDrawColor&) const = default;
};

// Whether single pixels can be read and written.
bool SDraw_CanReadFormat(uint32_t format);
bool SDraw_CanWriteFormat(uint32_t format);
// The same, and a pixel is a block of its own, so that SDraw_GetRaw and SDraw_PutRaw apply.
bool SDraw_CanReadImage(uint32_t format);
bool SDraw_CanWriteImage(uint32_t format);

// The pixel at an address. Writing keeps the bits that belong to no channel.
SDrawColor SDraw_GetRaw(const void* pixel, const Svga3dFormatInfo& format);
void SDraw_PutRaw(void* pixel, const Svga3dFormatInfo& format, const SDrawColor& color);

// Pixels of an image, the planar and packed YUV formats included.
SDrawColor SDraw_ReadPixel(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z);
void SDraw_WritePixel(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z,
                      const SDrawColor& color);

// Where the samples of a pixel are in a slice of a UYVY, YUY2, NV12 or YV12 image of `height` rows.
struct SDrawYUVAddresses {
    uint8_t* y;
    uint8_t* u;
    uint8_t* v;
};
SDrawYUVAddresses SDraw_GetYUVAddresses(uint32_t format, void* slice, uint32_t rowPitch,
                                        uint32_t height, uint32_t x, uint32_t y);

// Sets all pixels to 0, and nothing between rows that are further apart than they need to be. Does
// nothing to an image without data.
void SDraw_ClearImage(const Svga3dImageView& image);
// The image has one slice.
void SDraw_FillBox(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t z, uint32_t width,
                   uint32_t height, const SDrawColor& color);

// Aids for tests. They take images of one slice.
// A line that is horizontal or vertical, both ends included.
void SDraw_DrawLine(const Svga3dImageView& image, uint32_t x0, uint32_t y0, uint32_t x1,
                    uint32_t y1, const SDrawColor& color);
// `across` grows from left to right, `down` from top to bottom, and they add up.
void SDraw_FillGradient(const Svga3dImageView& image, uint32_t x, uint32_t y, uint32_t width,
                        uint32_t height, const SDrawColor& across, const SDrawColor& down);
// Clears the bits that renderers may return as they like.
void SDraw_MaskIgnoredBits(const Svga3dImageView& image);
enum class SDrawReport { Silent, Log };
// Whether both have the same pixels: exactly, or by a difference of at most `tolerance` in each
// channel. Log says where the first difference is.
bool SDraw_CompareRaw(const Svga3dImageView& expected, const Svga3dImageView& got,
                      SDrawReport report);
bool SDraw_Compare(const Svga3dImageView& expected, const Svga3dImageView& got, SDrawReport report,
                   float tolerance);
// Writes the bytes of the image to the log.
void SDraw_Log(const Svga3dImageView& image);
