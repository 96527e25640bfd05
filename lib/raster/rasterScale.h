// Scaling of 32-bit images.
#pragma once

#include <cstdint>

#include "lib/region/rect.h"

// Smooth: bilinear, and the average of what a pixel covers when the image shrinks to half or less.
enum class RasterFilter { Nearest, Smooth };

// Scales all of `sourceRect` onto all of `destinationRect`, and writes those pixels that lie in
// `clip`, which is within the destination. They are the same whatever the clip is. The images don't
// overlap. An empty rectangle does nothing.
void Raster_ScaleImage(void* destination, uint32_t destinationStride, const miBox& destinationRect,
                       const miBox& clip, const void* source, uint32_t sourceStride,
                       const miBox& sourceRect, RasterFilter filter);
