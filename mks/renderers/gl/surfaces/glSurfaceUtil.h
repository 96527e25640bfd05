// Texels that GL stores in another layout than the guest, and the planes of video.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/surfaces/glSurface.h"

// Between the guest's format and the one in which the surface stores it. Texels without another
// layout are copied. Rows needn't be packed.
void GLConvertFromHost(uint32_t format, const Svga3dImageView& stored,
                       const Svga3dImageView& guest);
void GLConvertToHost(uint32_t format, const Svga3dImageView& guest, const Svga3dImageView& stored);

struct GLVideoPlanes {
    uint32_t count;
    uint32_t bytesPerPixel;
    std::array<uint32_t, 2> offsets;
    std::array<uint32_t, 2> pitches;
    std::array<uint32_t, 2> rows;
};
// False for formats that the video decoder doesn't write.
[[nodiscard]] bool GLVideoPlaneLayout(const GLSurface& surface, GLVideoPlanes* planes);
