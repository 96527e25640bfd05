// How parts of a renderer's surfaces are named, and what a mapped one looks like: the records that
// the graphics adapter, the renderers and the drawing library share.
#pragma once

#include <cstdint>

// One image of a surface.
struct MKSRenderImageId {
    uint32_t surfaceId;
    uint32_t face;  // or array slice
    uint32_t mipLevel;
    bool operator==(const MKSRenderImageId&) const = default;
};

struct MKSRenderBox {
    uint32_t x;
    uint32_t y;
    uint32_t z;
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    bool operator==(const MKSRenderBox&) const = default;
};

// What a mapping is for.
enum MKSRenderMapMode : uint32_t {
    MKS_RENDER_MAP_READ = 0x1,
    MKS_RENDER_MAP_WRITE = 0x2,
    MKS_RENDER_MAP_DISCARD = 0x4,  // with WRITE: the old contents aren't needed
    MKS_RENDER_MAP_BOX = 0x10,     // a box that is written, not the whole image
};

// Pixels in memory: an image of a surface that a renderer has mapped, or a caller's own picture in
// a surface's format. Who has only the picture leaves what stands below `data` as it is.
struct MKSRenderImageMap {
    uint32_t format = 0;  // SVGA3dSurfaceFormat
    uint32_t width = 0;   // of the mip level, or the box
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t rowPitch = 0;    // bytes from one row of blocks to the next
    uint32_t slicePitch = 0;  // and from one slice to the next
    void* data = nullptr;     // the first pixel of what is mapped

    MKSRenderImageId image = {};
    MKSRenderBox box = {};
    uint32_t mode = 0;                // MKSRenderMapMode
    void* rendererPrivate = nullptr;  // the renderer's, until it unmaps
};
