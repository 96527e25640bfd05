/*
 * Computes how many bytes a surface's images take, where an image begins, and how boxes of planar
 * images map to rows of bytes. Sizes build up from mip levels to slices to samples, and a part is
 * padded before it repeats. Image offsets come from the same sums with the padding kept, so sizes
 * and offsets must change together. Sums and products of sizes go through saturating helpers, so a
 * total that does not fit comes out as 0xFFFFFFFF.
 */
#include "lib/svga/svga3dSurface.h"

#include <algorithm>

#include "lib/panic/panic.h"
#include "lib/svga/svga3dSize.h"

namespace {

constexpr uint32_t kAlign16Shift = 4;
constexpr uint32_t kStreamOutputStateBytes = 16;  // behind a stream output's data

// The bytes of the first `levels` mip levels, each but the first aligned.
uint32_t GetLevelsSize(uint32_t format, const Svga3dExtent& extent, uint32_t levels,
                       uint32_t alignShift) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    uint32_t total = 0;
    for (uint32_t level = 0; level < levels && total != UINT32_MAX; level++) {
        const Svga3dExtent size = SVGA3dExtent_MipLevel(extent, level);
        // Padding goes in before a level and not after the last. A 3 x 3 R8 image with two levels
        // at 16-byte alignment gives 9, then 16 + 1 = 17.
        total = SVGA3dSize_Add(SVGA3dSize_Align(total, alignShift),
                               SVGA3dFormat_GetImageSize(info, size, 0));
    }
    return total;
}

// Chroma samples stand for 2 x 2 pixels. A YV12 image has V's rows and then U's, two to a row of
// luma: every second one makes a region with those below it, and the others a region beside it.
uint32_t SplitYV12Chroma(const Svga3dExtent& extent, const Svga3dRegion& region,
                         Svga3dRegion* boxes) {
    const uint32_t rows = (region.height + 1) / 2;
    uint32_t count = 0;
    for (const uint32_t plane : {0u, extent.height / 2}) {
        // A single chroma row has no second box, which would be 0 rows high. Otherwise the boxes
        // take rows in turn: of 3 rows the first gets 2 and the second 1.
        for (uint32_t i = 0; i < (rows < 2 ? 1u : 2u); i++) {
            // The chroma row counted from V's start. For y = 10 in a 64 x 64 image, V's rows begin
            // at 5: odd, so in the right half, at image row 64 + 5 / 2 = 66.
            const uint32_t position = plane + region.y / 2 + i;
            boxes[count++] = {position % 2 * (extent.width / 2) + region.x / 2,
                              extent.height + position / 2,
                              region.z,
                              (region.width + 1) / 2,
                              (rows + 1 - i) / 2,
                              region.depth};
        }
    }
    return count;
}

}  // namespace

uint32_t SVGA3dSurface_ComputeSlicePitch(Svga3dImageView* view) {
    // The row pitch must be set before this, since the slice pitch is derived from it.
    view->slicePitch = SVGA3dFormat_GetSlicePitch(SVGA3dFormat_GetInfo(view->format), view->extent,
                                                  view->rowPitch);
    return view->slicePitch;
}

Svga3dImageView SVGA3dImage_AsBytes(const Svga3dImageView& view) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(view.format);
    const uint32_t rows = SVGA3dSize_CeilDivide(view.extent.height, info.block.height);
    // A row of planar blocks covers two rows of pixels and takes three rows of bytes, two of luma
    // and one of chroma: 4 pixel rows of NV12 make 2 * 3 = 6.
    const bool isPlanar = (info.flags & SVGA3D_FMT_PLANAR) != 0;
    return {.format = SVGA3D_R8_UINT,
            .extent = {SVGA3dFormat_GetRowPitch(info, view.extent), isPlanar ? rows * 3 : rows,
                       SVGA3dSize_CeilDivide(view.extent.depth, info.block.depth)},
            .rowPitch = view.rowPitch,
            .slicePitch = view.slicePitch,
            .data = view.data};
}

uint32_t SVGA3dSurface_GetMipChainSize(uint32_t format, const Svga3dExtent& extent,
                                       uint32_t mipCount, uint32_t alignShift, bool alignTotal) {
    const uint32_t size = GetLevelsSize(format, extent, mipCount, alignShift);
    return alignTotal ? SVGA3dSize_Align(size, alignShift) : size;
}

uint32_t SVGA3dSurface_GetArraySize(uint32_t format, const Svga3dExtent& extent, uint32_t mipCount,
                                    uint32_t arraySize, uint32_t alignShift, bool alignTotal) {
    uint32_t size = GetLevelsSize(format, extent, mipCount, alignShift);
    // With several slices each is padded, the last too: 17 bytes become 32, and two slices take
    // 64. A count of 0 or 1 skips this.
    if (arraySize > 1)
        size = SVGA3dSize_Multiply(arraySize, SVGA3dSize_Align(size, alignShift));
    return alignTotal ? SVGA3dSize_Align(size, alignShift) : size;
}

uint32_t SVGA3dSurface_GetSerializedSize(uint32_t format, const Svga3dExtent& extent,
                                         uint32_t mipCount, uint32_t arraySize,
                                         uint32_t sampleCount, uint32_t alignShift) {
    const uint32_t size =
        SVGA3dSurface_GetArraySize(format, extent, mipCount, arraySize, alignShift, false);
    return sampleCount > 1 ? SVGA3dSize_Multiply(sampleCount, SVGA3dSize_Align(size, alignShift))
                           : size;
}

uint32_t SVGA3dSurface_GetSizeForFlags(uint32_t format, uint64_t surfaceFlags,
                                       const Svga3dExtent& extent, uint32_t mipCount,
                                       uint32_t arraySize, uint32_t sampleCount) {
    return SVGA3dSurface_GetSerializedSize(
        format, extent, mipCount, arraySize,
        surfaceFlags & SVGA3D_SURFACE_MULTISAMPLE ? sampleCount : 1,
        surfaceFlags & SVGA3D_SURFACE_ALIGN16 ? kAlign16Shift : 0);
}

uint32_t SVGA3dSurface_GetBackingSize(uint32_t format, uint64_t surfaceFlags,
                                      const Svga3dExtent& extent, uint32_t mipCount,
                                      uint32_t arraySize, uint32_t sampleCount, uint32_t pitch) {
    // A surface with a chosen pitch has one image, so levels, slices and samples do not count.
    // With the flag and a pitch of 0 the smallest pitch applies.
    if (surfaceFlags & SVGA3D_SURFACE_MOB_PITCH || pitch != 0)
        return SVGA3dFormat_GetImageSize(SVGA3dFormat_GetInfo(format), extent, pitch);
    const uint32_t size = SVGA3dSurface_GetSizeForFlags(format, surfaceFlags, extent, mipCount,
                                                        arraySize, sampleCount);
    return surfaceFlags & SVGA3D_SURFACE_BIND_STREAM_OUTPUT
               ? SVGA3dSize_Add(size, kStreamOutputStateBytes)
               : size;
}

uint32_t SVGA3dSurface_GetImageOffset(uint32_t format, const Svga3dExtent& extent,
                                      uint32_t mipCount, uint32_t arraySize, uint32_t mipLevel,
                                      uint32_t face, uint32_t sampleIndex, uint32_t alignShift) {
    // Strides include the padding, since another image follows. An index of 0 needs no stride,
    // which saves the loop over the levels.
    const uint32_t sampleStride =
        sampleIndex == 0
            ? 0
            : SVGA3dSurface_GetArraySize(format, extent, mipCount, arraySize, alignShift, true);
    const uint32_t faceStride =
        face == 0 ? 0 : SVGA3dSurface_GetMipChainSize(format, extent, mipCount, alignShift, true);
    // The padded size of the levels before this one. With 4 x 4 A8R8G8B8, three levels and no
    // alignment, level 1 of face 1 begins at 84 + 64 = 148.
    const uint32_t mipOffset =
        SVGA3dSurface_GetMipChainSize(format, extent, mipLevel, alignShift, true);
    return SVGA3dSize_Add(SVGA3dSize_Add(SVGA3dSize_Multiply(sampleIndex, sampleStride),
                                         SVGA3dSize_Multiply(face, faceStride)),
                          mipOffset);
}

uint32_t SVGA3dSurface_SplitPlanarBox(uint32_t format, const Svga3dExtent& extent,
                                      const Svga3dRegion& region,
                                      std::span<Svga3dRegion, kSVGA3dMaxPlanarBoxes> boxes) {
    VERIFY(format == SVGA3D_NV12 || format == SVGA3D_YV12);
    boxes[0] = region;
    if (format == SVGA3D_YV12)
        return 1 + SplitYV12Chroma(extent, region, &boxes[1]);
    // Chroma rows are as wide as luma rows but half as many, so y and height are halved and x and
    // width are not: y = 8 in an image 64 high gives row 68.
    boxes[1] = {region.x & ~1u,  // pairs of U and V
                extent.height + region.y / 2,
                region.z,
                (region.width + 1) & ~1u,
                (region.height + 1) / 2,
                region.depth};
    return 2;
}

uint32_t SVGA3dSurface_SplitPlanarCopy(uint32_t format, const Svga3dExtent& source,
                                       const Svga3dExtent& destination,
                                       const Svga3dCopyRegion& copy,
                                       std::span<Svga3dCopyRegion, kSVGA3dMaxPlanarBoxes> copies) {
    const Svga3dCopyRegion all = {0, 0, 0, source.width, source.height, source.depth, 0, 0, 0};
    // With equal sizes the chroma starts at the same row on both sides, so one box of 3 / 2 the
    // height moves everything. Other copies need a box for each plane.
    if (copy == all && source == destination) {
        // This path returns before the same check in SVGA3dSurface_SplitPlanarBox.
        VERIFY(format == SVGA3D_NV12 || format == SVGA3D_YV12);
        copies[0] = all;
        copies[0].height = source.height * 3 / 2;
        return 1;
    }
    std::array<Svga3dRegion, kSVGA3dMaxPlanarBoxes> from, to;
    const uint32_t count =
        SVGA3dSurface_SplitPlanarBox(format, source, SVGA3dCopyRegion_Source(copy), from);
    // The number and sizes of the boxes depend on format, width and height, which both sides
    // share. So one count serves both, and only positions differ.
    SVGA3dSurface_SplitPlanarBox(format, destination, SVGA3dCopyRegion_Destination(copy), to);
    for (uint32_t i = 0; i < count; i++) {
        copies[i] = {to[i].x,     to[i].y,   to[i].z,   to[i].width, to[i].height,
                     to[i].depth, from[i].x, from[i].y, from[i].z};
    }
    return count;
}

uint32_t SVGA3dOTable_EntrySize(uint32_t type) {
    constexpr uint32_t kSizes[] = {16, 64, 8, 16, 64, 8, 128};
    // A type past the table gets 128 instead of a read out of bounds, so a result does not prove
    // that the type exists.
    return type < std::size(kSizes) ? kSizes[type] : 128;
}

uint32_t SVGA3dCOTable_EntrySize(uint32_t type) {
    constexpr uint32_t kSizes[] = {32, 32, 32, 1024, 128, 16, 32, 64, 2048, 16, 32};
    return type < std::size(kSizes) ? kSizes[type] : 64;
}
