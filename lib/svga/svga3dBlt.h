// Copies of boxes between images in memory, with conversion between their formats.
//
// Images belong to the caller, who keeps others from writing them meanwhile. Boxes are cut to both
// images. Where formats share a layout, bytes are copied; frequent pairs have loops of their own;
// all others go pixel by pixel through lib/svga/sDraw.h, which is slow.
#pragma once

#include <cstdint>
#include <span>

#include "lib/svga/svga3dSurface.h"

// Whether there is a conversion. Other pairs end the process.
bool SVGA3dBlt_CanConvert(uint32_t sourceFormat, uint32_t destinationFormat);

void SVGA3dBlt_ConvertImage(const Svga3dImageView& source, const Svga3dImageView& destination,
                            const Svga3dCopyRegion& copy);
void SVGA3dBlt_ConvertImageBoxes(const Svga3dImageView& source, const Svga3dImageView& destination,
                                 std::span<const Svga3dCopyRegion> copies);

// A copy from one place of an image to another. They may overlap.
void SVGA3dBlt_CopyWithinImage(const Svga3dImageView& image, const Svga3dCopyRegion& copy);
