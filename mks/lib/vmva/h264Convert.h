// A second layout in which guests may hand H.264 pictures over (MKS_VIDEO_ALTERNATE_FORMAT), and
// headers for streams that a guest gives without them.
//
// The second layout names pictures in 16 bits, and says of each slice in which of several bitstream
// buffers it is. It is converted to the records of videoBuffers.h.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "mks/lib/vmva/videoBuffers.h"

#pragma pack(push, 1)

inline constexpr uint16_t ALT_NO_PICTURE = 0xFFFF;

enum AltReferenceFlags : uint32_t {
    ALT_REFERENCE = 0x3,  // either
    ALT_LONG_TERM = 0x2,
    ALT_NON_EXISTING = 0x4,
    ALT_TOP_FIELD = 1 << 28,
    ALT_BOTTOM_FIELD = 1 << 29,
};

enum AltPictureFlags : uint32_t {
    ALT_DIRECT_8X8_INFERENCE = 1 << 0,
    ALT_FRAME_MBS_ONLY = 1 << 1,
    ALT_DELTA_PIC_ORDER_ALWAYS_ZERO = 1 << 2,
    ALT_ENTROPY_CODING_MODE = 1 << 4,
    ALT_TRANSFORM_8X8 = 1 << 5,
    ALT_WEIGHTED_PRED = 1 << 6,
    ALT_RESIDUAL_COLOUR_TRANSFORM = 1 << 7,
    ALT_DEBLOCKING_FILTER_CONTROL = 1 << 8,
    ALT_CONSTRAINED_INTRA_PRED = 1 << 9,
    ALT_REDUNDANT_PIC_CNT = 1 << 10,
    ALT_PIC_ORDER_PRESENT = 1 << 11,
    ALT_MBS_CONSECUTIVE = 1 << 12,
    ALT_MIN_LUMA_BIPRED_8X8 = 1 << 13,
    ALT_FIELD_PIC = 1 << 14,
    ALT_SP_FOR_SWITCH = 1 << 15,
    ALT_MBAFF = 1 << 16,
};

struct AltReference {
    uint16_t index;
    uint16_t frame_num;
    uint32_t flags;  // AltReferenceFlags
    int32_t fieldOrderCounts[2];
};

// Followed by `mapSize` bytes, one for each unit of the slice group map.
struct AltPicture {
    uint16_t widthInMbs;
    uint16_t heightInMbs;
    uint8_t index;
    uint8_t pad5;
    uint16_t frame_num;
    uint32_t referenceFlags;  // of the picture itself
    int32_t fieldOrderCounts[2];
    AltReference references[16];
    uint32_t statusReport;
    uint32_t flags;  // AltPictureFlags
    uint8_t chroma_format_idc;
    uint8_t bit_depth_luma_minus8;
    uint8_t bit_depth_chroma_minus8;
    uint8_t log2_max_frame_num_minus4;
    uint8_t num_ref_frames;
    uint8_t pic_order_cnt_type;
    uint8_t log2_max_pic_order_cnt_lsb_minus4;
    uint8_t num_ref_idx_active_minus1[2];
    uint8_t weighted_bipred_idc;
    int8_t pic_init_qp_minus26;
    int8_t pic_init_qs_minus26;
    int8_t chroma_qp_index_offset;
    int8_t second_chroma_qp_index_offset;
    uint16_t pad298;
    uint8_t lists4x4[6][16];
    uint8_t lists8x8[6][64];  // two, or with 4:4:4 all
    uint8_t num_slice_groups_minus1;
    uint8_t slice_group_map_type;
    uint16_t slice_group_change_rate_minus1;
    uint16_t mapSize;
};
static_assert(sizeof(AltPicture) == 786);
static_assert(offsetof(AltPicture, flags) == 280 && offsetof(AltPicture, lists4x4) == 300);

// A slice may come in pieces.
enum AltChopping : uint8_t { ALT_WHOLE = 0, ALT_FIRST = 1, ALT_MIDDLE = 2, ALT_LAST = 3 };

struct AltSliceShort {
    uint32_t offset;  // in its bitstream buffer
    uint32_t size;
    uint16_t dataBitOffset;  // in long records
    uint8_t buffer;          // an entry of the same call
    uint8_t chopping;        // AltChopping
};
static_assert(sizeof(AltSliceShort) == 12);

struct AltWeights {
    int16_t lumaWeights[32];
    int16_t lumaOffsets[32];
    int16_t chromaWeights[32][2];
    int16_t chromaOffsets[32][2];
};

struct AltSliceLong : AltSliceShort {
    AltReference references[2][32];  // ALT_NON_EXISTING: no picture at all
    uint16_t slice_id;
    uint16_t first_mb_in_slice;
    uint32_t isDirectSpatial;  // bit 0
    uint8_t slice_type;
    uint8_t redundant_pic_cnt;
    uint8_t num_ref_idx_active_minus1[2];
    uint8_t cabac_init_idc;
    uint8_t luma_log2_weight_denom;
    uint8_t chroma_log2_weight_denom;
    uint8_t pad1051[3];
    AltWeights weights0;
    uint16_t pad1438;
    AltWeights weights1;
    int8_t slice_qs_delta;
    int8_t slice_qp_delta;
    uint8_t disable_deblocking_filter_idc;
    int8_t slice_alpha_c0_offset_div2;
    int8_t slice_beta_offset_div2;
    uint8_t pad1829[3];
};
static_assert(sizeof(AltSliceLong) == 1832);

#pragma pack(pop)

// `data` is a whole AltPicture with its map. The picture's record is longer than
// DXVA_PicParams_H264 when the map is, the matrices' when there are lists for 4:4:4. False for a
// field that is neither the top nor the bottom one.
[[nodiscard]] bool VMVAH264_ConvertPicParams(std::span<const uint8_t> data,
                                             std::vector<uint8_t>* picture,
                                             std::vector<uint8_t>* matrices);
DXVA_Slice_H264_Long VMVAH264_ConvertSliceLong(const AltSliceLong& slice, bool isField);
DXVA_Slice_H264_Short VMVAH264_ConvertSliceShort(const AltSliceShort& slice);

// A sequence and a picture parameter set, both with id 0, that say what the records do. Nothing for
// pictures with slice groups.
std::optional<std::vector<uint8_t>> VMVAH264_WriteStreamHeader(const DXVA_PicParams_H264& picture,
                                                               std::span<const uint8_t> matrices);
