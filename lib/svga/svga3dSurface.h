// Surfaces: a texture, buffer, render target or depth buffer with all its images.
//
// A surface has the mip levels of each face or array slice, once for each sample. Their bytes lie
// together, sample after sample, face after face and level after level, each image at its smallest
// pitch. A guest gives a surface memory of its own in this layout, whose size must match. Sizes
// saturate at 0xFFFFFFFF.
#pragma once

#include <cstdint>
#include <span>

#include "lib/svga/svga3dFormat.h"

enum SVGA3dSurfaceFlags : uint64_t {
    SVGA3D_SURFACE_CUBEMAP = 1ull << 0,
    SVGA3D_SURFACE_HINT_STATIC = 1ull << 1,
    SVGA3D_SURFACE_HINT_DYNAMIC = 1ull << 2,
    SVGA3D_SURFACE_HINT_INDEXBUFFER = 1ull << 3,
    SVGA3D_SURFACE_HINT_VERTEXBUFFER = 1ull << 4,
    SVGA3D_SURFACE_HINT_TEXTURE = 1ull << 5,
    SVGA3D_SURFACE_HINT_RENDERTARGET = 1ull << 6,
    SVGA3D_SURFACE_HINT_DEPTHSTENCIL = 1ull << 7,
    SVGA3D_SURFACE_HINT_WRITEONLY = 1ull << 8,
    SVGA3D_SURFACE_AUTOGENMIPMAPS = 1ull << 10,
    SVGA3D_SURFACE_MOB_PITCH = 1ull << 12,  // one image, with a pitch of the guest's choice
    SVGA3D_SURFACE_INACTIVE = 1ull << 13,
    SVGA3D_SURFACE_VOLUME = 1ull << 15,
    SVGA3D_SURFACE_SCREENTARGET = 1ull << 16,
    SVGA3D_SURFACE_ALIGN16 = 1ull << 17,  // images begin at multiples of 16 bytes
    SVGA3D_SURFACE_1D = 1ull << 18,
    SVGA3D_SURFACE_ARRAY = 1ull << 19,
    SVGA3D_SURFACE_BIND_VERTEX_BUFFER = 1ull << 20,
    SVGA3D_SURFACE_BIND_INDEX_BUFFER = 1ull << 21,
    SVGA3D_SURFACE_BIND_CONSTANT_BUFFER = 1ull << 22,
    SVGA3D_SURFACE_BIND_SHADER_RESOURCE = 1ull << 23,
    SVGA3D_SURFACE_BIND_RENDER_TARGET = 1ull << 24,
    SVGA3D_SURFACE_BIND_DEPTH_STENCIL = 1ull << 25,
    SVGA3D_SURFACE_BIND_STREAM_OUTPUT = 1ull << 26,
    SVGA3D_SURFACE_STAGING_UPLOAD = 1ull << 27,
    SVGA3D_SURFACE_STAGING_DOWNLOAD = 1ull << 28,
    SVGA3D_SURFACE_HINT_INDIRECT_UPDATE = 1ull << 29,
    SVGA3D_SURFACE_TRANSFER_FROM_BUFFER = 1ull << 30,
    SVGA3D_SURFACE_VADECODE = 1ull << 31,
    SVGA3D_SURFACE_MULTISAMPLE = 1ull << 32,
    SVGA3D_SURFACE_BIND_UAVIEW = 1ull << 33,
    SVGA3D_SURFACE_TRANSFER_TO_BUFFER = 1ull << 34,
};

inline constexpr uint32_t kSVGA3dNoId = 0xFFFFFFFF;  // no surface, view, shader or other object

// One image of a surface.
struct Svga3dImageId {
    uint32_t surfaceId;
    uint32_t face;  // or array slice
    uint32_t mipLevel;
    bool operator==(const Svga3dImageId&) const = default;
};

// An image whose bytes are in memory, which belongs to whoever mapped it.
struct Svga3dImageView {
    uint32_t format;
    Svga3dExtent extent;
    uint32_t rowPitch;
    uint32_t slicePitch;
    uint8_t* data;
};

// Sets the view's slice pitch from its format, size and row pitch, and returns it.
uint32_t SVGA3dSurface_ComputeSlicePitch(Svga3dImageView* view);

// The same memory as bytes: SVGA3D_R8_UINT, with a row for each row of blocks.
Svga3dImageView SVGA3dImage_AsBytes(const Svga3dImageView& view);

// The bytes of one face's mip levels, and of all faces. Images begin at multiples of
// 1 << alignShift; alignTotal rounds the sum up in the same way.
uint32_t SVGA3dSurface_GetMipChainSize(uint32_t format, const Svga3dExtent& extent,
                                       uint32_t mipCount, uint32_t alignShift, bool alignTotal);
uint32_t SVGA3dSurface_GetArraySize(uint32_t format, const Svga3dExtent& extent, uint32_t mipCount,
                                    uint32_t arraySize, uint32_t alignShift, bool alignTotal);

// The bytes of the whole surface. A count of 0 means 1 for slices and samples.
uint32_t SVGA3dSurface_GetSerializedSize(uint32_t format, const Svga3dExtent& extent,
                                         uint32_t mipCount, uint32_t arraySize,
                                         uint32_t sampleCount, uint32_t alignShift);
// The same, with samples and alignment as the flags say.
uint32_t SVGA3dSurface_GetSizeForFlags(uint32_t format, uint64_t surfaceFlags,
                                       const Svga3dExtent& extent, uint32_t mipCount,
                                       uint32_t arraySize, uint32_t sampleCount);
// The bytes that the guest's memory behind a surface must have. A pitch other than 0 is the
// guest's choice for a surface of one image. Behind a stream output's data is its fill state.
uint32_t SVGA3dSurface_GetBackingSize(uint32_t format, uint64_t surfaceFlags,
                                      const Svga3dExtent& extent, uint32_t mipCount,
                                      uint32_t arraySize, uint32_t sampleCount, uint32_t pitch);

// Where an image begins within the surface.
uint32_t SVGA3dSurface_GetImageOffset(uint32_t format, const Svga3dExtent& extent,
                                      uint32_t mipCount, uint32_t arraySize, uint32_t mipLevel,
                                      uint32_t face, uint32_t sampleIndex, uint32_t alignShift);

// The planes that a region of an NV12 or YV12 image covers, as regions of bytes of the whole
// memory: rows of the image's width, the luma plane's rows first. Returns how many there are.
inline constexpr uint32_t kSVGA3dMaxPlanarBoxes = 5;
uint32_t SVGA3dSurface_SplitPlanarBox(uint32_t format, const Svga3dExtent& extent,
                                      const Svga3dRegion& region,
                                      std::span<Svga3dRegion, kSVGA3dMaxPlanarBoxes> boxes);
uint32_t SVGA3dSurface_SplitPlanarCopy(uint32_t format, const Svga3dExtent& source,
                                       const Svga3dExtent& destination,
                                       const Svga3dCopyRegion& copy,
                                       std::span<Svga3dCopyRegion, kSVGA3dMaxPlanarBoxes> copies);

// The bytes of an entry of the guest's object tables, by the table's type.
uint32_t SVGA3dOTable_EntrySize(uint32_t type);   // of the device
uint32_t SVGA3dCOTable_EntrySize(uint32_t type);  // of a DX context
