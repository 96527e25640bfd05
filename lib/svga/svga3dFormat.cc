/*
 * Gives the names of formats, the sizes of rows, slices and images, and translates regions between
 * pixels and bytes. Everything is counted in blocks, with the numbers of a format's row in
 * svga3dFormatTable: row pitch leads to slice pitch, and that to image size. Bytes are the common
 * measure by which SVGA3dFormat_ConvertBox gets from one format to another. No function keeps
 * state.
 */
#include "lib/svga/svga3dFormat.h"

#include <algorithm>

#include "lib/svga/svga3dSize.h"

namespace {

// Reads the same list as the table, keeping the names alone, so both have the same order.
constexpr const char* kNames[] = {
#define FORMAT(number, name, ...) #name,
#include "lib/svga/svga3dFormat.inc"
#undef FORMAT
};
static_assert(std::size(kNames) == kSVGA3dFormats);
// Rows are looked up by position, so a missing or misplaced one has to stop the build.
static_assert(std::ranges::all_of(svga3dFormatTable, [](const Svga3dFormatInfo& info) {
    return &info == &svga3dFormatTable[info.id];
}));

uint32_t BlockRows(const Svga3dFormatInfo& info, const Svga3dExtent& extent) {
    return SVGA3dSize_CeilDivide(extent.height, info.block.height);
}

uint32_t Scale(uint32_t value, uint32_t factor, uint32_t divisor) {
    // The product is made in 64 bits, as it can exceed 32 before the division. The rest is
    // dropped, which loses nothing for regions aligned to blocks.
    return static_cast<uint32_t>(uint64_t{value} * factor / divisor);
}

}  // namespace

const char* SVGA3dFormat_Name(uint32_t format) {
    return format < kSVGA3dFormats ? kNames[format] : "SVGA3D_FORMAT_UNKNOWN";
}

uint32_t SVGA3dFormat_GetRowPitch(const Svga3dFormatInfo& info, const Svga3dExtent& extent) {
    return SVGA3dSize_Multiply(SVGA3dSize_CeilDivide(extent.width, info.block.width),
                               info.pitchBytesPerBlock);
}

uint32_t SVGA3dFormat_GetImageSize(const Svga3dFormatInfo& info, const Svga3dExtent& extent,
                                   uint32_t rowPitch) {
    if (rowPitch == 0)
        rowPitch = SVGA3dFormat_GetRowPitch(info, extent);
    const uint32_t slice = SVGA3dFormat_GetSlicePitch(info, extent, rowPitch);
    // The slice of a planar format already holds all planes, so depth isn't counted.
    if (info.flags & SVGA3D_FMT_PLANAR)
        return slice;
    return SVGA3dSize_Multiply(slice, SVGA3dSize_CeilDivide(extent.depth, info.block.depth));
}

uint32_t SVGA3dFormat_GetSlicePitch(const Svga3dFormatInfo& info, const Svga3dExtent& extent,
                                    uint32_t rowPitch) {
    const uint32_t slice = SVGA3dSize_Multiply(rowPitch, BlockRows(info, extent));
    // A row of blocks has two rows of the first plane, and one row's worth in the others.
    return info.flags & SVGA3D_FMT_PLANAR ? SVGA3dSize_Multiply(slice, 3) : slice;
}

Svga3dRegion SVGA3dFormat_BoxToBytes(uint32_t format, const Svga3dRegion& region) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    // For BC1, with 8 bytes per block of 4x4, 16x8 pixels become 32 bytes by 2 rows.
    return {Scale(region.x, info.bytesPerBlock, info.block.width),
            region.y / info.block.height,
            region.z / info.block.depth,
            Scale(region.width, info.bytesPerBlock, info.block.width),
            region.height / info.block.height,
            region.depth / info.block.depth};
}

Svga3dRegion SVGA3dFormat_BoxFromBytes(uint32_t format, const Svga3dRegion& bytes) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    // Row 0 has blocks without bytes, and Scale would divide by zero.
    if (info.bytesPerBlock == 0)
        return {};
    return {Scale(bytes.x, info.block.width, info.bytesPerBlock),
            bytes.y * info.block.height,
            bytes.z * info.block.depth,
            Scale(bytes.width, info.block.width, info.bytesPerBlock),
            bytes.height * info.block.height,
            bytes.depth * info.block.depth};
}

Svga3dRegion SVGA3dFormat_ConvertBox(uint32_t fromFormat, const Svga3dRegion& region,
                                     uint32_t toFormat) {
    // 16x8 pixels of BC1 are 32 bytes by 2 rows, which is 4x2 pixels of R32G32_UINT.
    return SVGA3dFormat_BoxFromBytes(toFormat, SVGA3dFormat_BoxToBytes(fromFormat, region));
}

uint32_t SVGA3dFormat_GetRasterDepth(uint32_t format) {
    switch (format) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_A8R8G8B8:
        case SVGA3D_R8G8B8A8_UNORM:
        case SVGA3D_B8G8R8A8_UNORM_SRGB:
        case SVGA3D_B8G8R8A8_UNORM:
        case SVGA3D_B8G8R8X8_UNORM:
            return 32;
        case SVGA3D_R5G6B5:
        case SVGA3D_X1R5G5B5:
        case SVGA3D_A1R5G5B5:
            // Storage bits count here, so X1R5G5B5 gives 16 where SVGA3dFormat_RasterConvDepth
            // gives 15.
            return 16;
        default:
            return 8;
    }
}
