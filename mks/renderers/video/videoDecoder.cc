/*
 * Prepares and checks what the guest sends before a driver sees it: the bitstream, the picture
 * parameters and the scaling lists, and also cuts rectangles for drawing. The functions keep no
 * state and don't call each other.
 */
#include "mks/renderers/video/videoDecoder.h"

#include <algorithm>
#include <array>

#include "mks/lib/vmva/h264Bits.h"
#include "mks/renderers/video/videoDecoderInt.h"

namespace {

// Entry i is the raster position of the i-th value in zig-zag order: value 2 goes to position 4,
// the start of the second row.
constexpr std::array<uint8_t, 16> kZigZag4x4 = {0, 1,  4,  8,  5, 2,  3,  6,
                                                9, 12, 13, 10, 7, 11, 14, 15};
constexpr std::array<uint8_t, 64> kZigZag8x8 = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

}  // namespace

std::span<const uint8_t> VideoBitstream_Prepare(const MKSRenderVideoData& buffer, bool filters,
                                                std::vector<uint8_t>* filtered) {
    // Without filtering the result points into the guest's buffer. With it, it points into
    // `filtered`, and holds until that vector changes.
    const std::span data(static_cast<const uint8_t*>(buffer.data), buffer.size);
    if (!filters) {
        return data;
    }
    filtered->resize(data.size());
    VMVAH264_FilterNALUnits(data, H264_SLICE_UNITS, filtered->data());
    return *filtered;
}

bool VideoPicture_IsDecodable(const DXVA_PicParams_H264& picture, const VideoPictureSize& size) {
    constexpr uint32_t kMacroblock = 16;
    constexpr uint32_t kMaxChromaFormat = 1;  // 4:2:0, or none
    constexpr uint32_t kMaxReferences = 16;
    const auto fits = [](uint32_t macroblocksMinus1, uint32_t length) {
        // Compares where the last macroblock begins, since a size needn't be a multiple of 16. For
        // 1080 lines, 67 gives 1072 and fits, and 68 gives 1088 and doesn't.
        return macroblocksMinus1 * kMacroblock < length;
    };
    const uint32_t bits = picture.wBitFields;
    // A stream that declares frames only can't also have field pictures or macroblock-adaptive
    // coding, so that mixture is refused below.
    const bool isInterlaced = (bits & (DXVA_FIELD_PIC | DXVA_MBAFF)) != 0;
    return fits(picture.wFrameWidthInMbsMinus1, size.width) &&
           fits(picture.wFrameHeightInMbsMinus1, size.height) &&
           (bits >> DXVA_CHROMA_FORMAT_SHIFT & 3) <= kMaxChromaFormat &&
           (bits & DXVA_RESIDUAL_COLOUR_TRANSFORM) == 0 && picture.bit_depth_luma_minus8 == 0 &&
           picture.bit_depth_chroma_minus8 == 0 && picture.num_ref_frames <= kMaxReferences &&
           !((bits & DXVA_FRAME_MBS_ONLY) && isInterlaced);
}

void VideoScalingLists_ToRaster(const DXVA_Qmatrix_H264& matrices, uint8_t (&lists4x4)[6][16],
                                uint8_t (&lists8x8)[2][64]) {
    for (size_t list = 0; list < std::size(lists4x4); list++) {
        for (size_t i = 0; i < kZigZag4x4.size(); i++) {
            lists4x4[list][kZigZag4x4[i]] = matrices.bScalingLists4x4[list][i];
        }
    }
    for (size_t list = 0; list < std::size(lists8x8); list++) {
        for (size_t i = 0; i < kZigZag8x8.size(); i++) {
            lists8x8[list][kZigZag8x8[i]] = matrices.bScalingLists8x8[list][i];
        }
    }
}

bool VideoItem_Clip(const VideoPictureSize& size, MKSRenderRect* srcRect, MKSRenderRect* dstRect) {
    // Must come first: the subtractions below would wrap around for a corner outside the surface,
    // and `cut` divides by the destination's length.
    if (dstRect->x >= size.width || dstRect->y >= size.height || dstRect->width == 0 ||
        dstRect->height == 0) {
        return false;
    }
    // Shortens the source in proportion: with room for 25 of 100, a source of 50 becomes 12. The
    // product is taken in 64 bits so that it can't overflow, and the source keeps at least 1. Just
    // the far edges are cut, so both corners stay.
    const auto cut = [](uint32_t room, uint32_t* src, uint32_t* dst) {
        if (room < *dst) {
            *src = std::max(static_cast<uint32_t>(uint64_t{*src} * room / *dst), 1U);
            *dst = room;
        }
    };
    cut(size.width - dstRect->x, &srcRect->width, &dstRect->width);
    cut(size.height - dstRect->y, &srcRect->height, &dstRect->height);
    return true;
}
