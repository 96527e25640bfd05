// Boxes in images: clipping, containment, overlap, and pixels against blocks.
//
// Sizes and positions are in pixels unless a name says blocks. A guest's copy commands have boxes
// in the layout of Svga3dCopyRegion. No sum here wraps, whatever the guest wrote. Everything is a
// function of its arguments, for any thread.
#pragma once

#include <cstdint>
#include <span>

struct Svga3dExtent {  // also the shape of a block
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    bool operator==(const Svga3dExtent&) const = default;
};

struct Svga3dRegion {
    uint32_t x;
    uint32_t y;
    uint32_t z;
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    bool operator==(const Svga3dRegion&) const = default;
};

// What to copy: the place in the destination, the size, the place in the source.
struct Svga3dCopyRegion {
    uint32_t x;
    uint32_t y;
    uint32_t z;
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    uint32_t srcX;
    uint32_t srcY;
    uint32_t srcZ;
    bool operator==(const Svga3dCopyRegion&) const = default;
};
static_assert(sizeof(Svga3dCopyRegion) == 36);

struct Svga3dPoint {
    int32_t x;
    int32_t y;
    int32_t z;
    bool operator==(const Svga3dPoint&) const = default;
};

// A box whose place may be negative.
struct Svga3dBox {
    int32_t x;
    int32_t y;
    int32_t z;
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    bool operator==(const Svga3dBox&) const = default;
};

inline Svga3dRegion SVGA3dCopyRegion_Source(const Svga3dCopyRegion& copy) {
    return {copy.srcX, copy.srcY, copy.srcZ, copy.width, copy.height, copy.depth};
}
inline Svga3dRegion SVGA3dCopyRegion_Destination(const Svga3dCopyRegion& copy) {
    return {copy.x, copy.y, copy.z, copy.width, copy.height, copy.depth};
}

// Cuts a region to an image of the given size. False when nothing is left; `out`, which may be the
// region itself, is then unspecified.
[[nodiscard]] bool SVGA3dRegion_Clip(const Svga3dExtent& extent, const Svga3dRegion& region,
                                     Svga3dRegion* out);

// The same for both ends of a copy. An image that is null sets no limit.
[[nodiscard]] bool SVGA3dCopyRegion_Clip(const Svga3dExtent* source,
                                         const Svga3dExtent* destination,
                                         const Svga3dCopyRegion& copy, Svga3dCopyRegion* out);

bool SVGA3dRegion_IsInside(const Svga3dRegion& region, const Svga3dExtent& extent);
bool SVGA3dCopyRegion_IsInside(const Svga3dCopyRegion& copy, const Svga3dExtent& source,
                               const Svga3dExtent& destination);

// Regions that only touch don't overlap.
bool SVGA3dRegion_Overlaps(const Svga3dRegion& a, const Svga3dRegion& b);
// A copy within one image whose source and destination overlap.
bool SVGA3dCopyRegion_SelfOverlaps(const Svga3dCopyRegion& copy);

// The blocks that a region touches, and the pixels of a region of blocks. No side of `block` is 0.
Svga3dRegion SVGA3dRegion_ToBlocks(const Svga3dExtent& block, const Svga3dRegion& region);
Svga3dRegion SVGA3dRegion_FromBlocks(const Svga3dExtent& block, const Svga3dRegion& blocks);
bool SVGA3dRegion_IsBlockAligned(const Svga3dExtent& block, const Svga3dRegion& region);
// Covers both the source's and the destination's pixels.
Svga3dCopyRegion SVGA3dCopyRegion_ToBlocks(const Svga3dExtent& block, const Svga3dCopyRegion& copy);

// The smallest images that hold the sources and the destinations of all copies; 0xFFFFFFFF where
// that is more than 32 bits hold. Either output may be null.
void SVGA3dCopyRegion_Bounds(std::span<const Svga3dCopyRegion> copies, Svga3dExtent* source,
                             Svga3dExtent* destination);

// Whether `sizes`, one for each level of each face and face after face, are the mip chains of the
// first size, for one face or the six of a cube.
bool SVGA3dExtent_CheckMipSizes(std::span<const Svga3dExtent> sizes, uint32_t mipCount,
                                bool isCube);

// The size of a mip level: halved for each, and at least 1.
Svga3dExtent SVGA3dExtent_MipLevel(const Svga3dExtent& extent, uint32_t level);

// Maps from one box into another: moves between boxes of one size, and scales otherwise. A region
// that is scaled grows to whole pixels. A side of 0 maps to the beginning of `to`.
Svga3dPoint SVGA3dBox_MapPoint(const Svga3dBox& from, const Svga3dBox& to,
                               const Svga3dPoint& point);
Svga3dBox SVGA3dBox_MapRegion(const Svga3dBox& from, const Svga3dBox& to, const Svga3dBox& region);
