// The buffers through which a guest hands H.264 pictures over, and what a video processor gets.
//
// The records are those that DirectX Video Acceleration defines for H.264. Their fields have the
// standards' own names, so that a reader finds them there (ITU-T H.264, 7.4). All are
// little-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "mks/renderers/mksRenderTypes.h"

// What a buffer holds (MKSRenderVideoBuffer::type, MKSRenderVideoData::type).
enum VideoBufferType : uint32_t {
    VIDEO_BUFFER_PICTURE = 0,    // DXVA_PicParams_H264
    VIDEO_BUFFER_MATRICES = 4,   // DXVA_Qmatrix_H264
    VIDEO_BUFFER_SLICES = 5,     // an array of DXVA_Slice_H264_Long or _Short
    VIDEO_BUFFER_BITSTREAM = 6,  // the slices' NAL units behind start codes (Annex B)
};

#pragma pack(push, 1)

// A picture by its index, bits 0 to 6, and a flag: the bottom field or, in RefFrameList, a
// long-term reference. No picture has index 127.
using DXVA_PicEntry_H264 = uint8_t;
inline constexpr uint8_t DXVA_PICTURE_INDEX = 0x7F;
inline constexpr uint8_t DXVA_PICTURE_FLAG = 0x80;
inline constexpr uint8_t DXVA_NO_PICTURE = 0xFF;

// DXVA_PicParams_H264::wBitFields.
enum DXVAPictureBits : uint16_t {
    DXVA_FIELD_PIC = 1 << 0,
    DXVA_MBAFF = 1 << 1,
    DXVA_RESIDUAL_COLOUR_TRANSFORM = 1 << 2,
    DXVA_SP_FOR_SWITCH = 1 << 3,
    DXVA_REFERENCE = 1 << 6,
    DXVA_CONSTRAINED_INTRA_PRED = 1 << 7,
    DXVA_WEIGHTED_PRED = 1 << 8,
    DXVA_MBS_CONSECUTIVE = 1 << 11,
    DXVA_FRAME_MBS_ONLY = 1 << 12,
    DXVA_TRANSFORM_8X8 = 1 << 13,
    DXVA_MIN_LUMA_BIPRED_8X8 = 1 << 14,
    DXVA_INTRA = 1 << 15,
};
inline constexpr uint32_t DXVA_CHROMA_FORMAT_SHIFT = 4;    // two bits
inline constexpr uint32_t DXVA_WEIGHTED_BIPRED_SHIFT = 9;  // two bits

struct DXVA_PicParams_H264 {
    uint16_t wFrameWidthInMbsMinus1;
    uint16_t wFrameHeightInMbsMinus1;
    DXVA_PicEntry_H264 CurrPic;
    uint8_t num_ref_frames;
    uint16_t wBitFields;  // DXVAPictureBits
    uint8_t bit_depth_luma_minus8;
    uint8_t bit_depth_chroma_minus8;
    uint16_t Reserved16Bits;
    uint32_t StatusReportFeedbackNumber;
    DXVA_PicEntry_H264 RefFrameList[16];
    int32_t CurrFieldOrderCnt[2];  // top, bottom
    int32_t FieldOrderCntList[16][2];
    int8_t pic_init_qs_minus26;
    int8_t chroma_qp_index_offset;
    int8_t second_chroma_qp_index_offset;
    uint8_t ContinuationFlag;
    int8_t pic_init_qp_minus26;
    uint8_t num_ref_idx_l0_active_minus1;
    uint8_t num_ref_idx_l1_active_minus1;
    uint8_t Reserved8BitsA;
    uint16_t FrameNumList[16];
    uint32_t UsedForReferenceFlags;  // bits 2i and 2i + 1: top and bottom field of reference i
    uint16_t NonExistingFrameFlags;
    uint16_t frame_num;
    uint8_t log2_max_frame_num_minus4;
    uint8_t pic_order_cnt_type;
    uint8_t log2_max_pic_order_cnt_lsb_minus4;
    uint8_t delta_pic_order_always_zero_flag;
    uint8_t direct_8x8_inference_flag;
    uint8_t entropy_coding_mode_flag;
    uint8_t pic_order_present_flag;
    uint8_t num_slice_groups_minus1;
    uint8_t slice_group_map_type;
    uint8_t deblocking_filter_control_present_flag;
    uint8_t redundant_pic_cnt_present_flag;
    uint8_t Reserved8BitsB;
    uint16_t slice_group_change_rate_minus1;
    uint8_t SliceGroupMap[810];
};
static_assert(sizeof(DXVA_PicParams_H264) == 1040);
static_assert(offsetof(DXVA_PicParams_H264, FrameNumList) == 176);
static_assert(offsetof(DXVA_PicParams_H264, SliceGroupMap) == 230);

// Scaling lists, in the order in which a stream codes them (zig-zag).
struct DXVA_Qmatrix_H264 {
    uint8_t bScalingLists4x4[6][16];
    uint8_t bScalingLists8x8[2][64];
};
static_assert(sizeof(DXVA_Qmatrix_H264) == 224);

struct DXVA_Slice_H264_Short {
    uint32_t BSNALunitDataLocation;  // of the start code, in the bitstream
    uint32_t SliceBytesInBuffer;
    uint16_t wBadSliceChopping;  // 0 for a whole slice
};
static_assert(sizeof(DXVA_Slice_H264_Short) == 10);

struct DXVA_Slice_H264_Long {
    uint32_t BSNALunitDataLocation;
    uint32_t SliceBytesInBuffer;
    uint16_t wBadSliceChopping;
    uint16_t first_mb_in_slice;
    uint16_t NumMbsForSlice;
    uint16_t BitOffsetToSliceData;  // from behind the NAL unit's header, without emulation bytes
    uint8_t slice_type;
    uint8_t luma_log2_weight_denom;
    uint8_t chroma_log2_weight_denom;
    uint8_t num_ref_idx_l0_active_minus1;
    uint8_t num_ref_idx_l1_active_minus1;
    int8_t slice_alpha_c0_offset_div2;
    int8_t slice_beta_offset_div2;
    uint8_t Reserved8Bits;
    DXVA_PicEntry_H264 RefPicList[2][32];  // indexes into RefFrameList
    int16_t Weights[2][32][3][2];          // list, entry, component, {weight, offset}
    int8_t slice_qs_delta;
    int8_t slice_qp_delta;
    uint8_t redundant_pic_cnt;
    uint8_t direct_spatial_mv_pred_flag;
    uint8_t cabac_init_idc;
    uint8_t disable_deblocking_filter_idc;
    uint16_t slice_id;
};
static_assert(sizeof(DXVA_Slice_H264_Long) == 864);

#pragma pack(pop)

// The bitstream that the records of buffers[slices] are about: the one just before them, or else
// the next, or the last before. Null when there is none.
const MKSRenderVideoData* VideoBuffer_FindBitstream(std::span<const MKSRenderVideoData> buffers,
                                                    size_t slices);

// A picture that a video processor draws. The guest's record is MKSRenderVideoStream.
struct VideoItem {
    MKSRenderImageId image;
    MKSRenderRect srcRect;
    MKSRenderRect dstRect;
    uint32_t frameFormat;  // VideoFrameFormat
};
enum VideoFrameFormat : uint32_t {
    VIDEO_FRAME_PROGRESSIVE = 2,  // the only one that is processed; others are just scaled
};
inline constexpr size_t VIDEO_MAX_ITEMS = 16;  // more are left out

VideoItem VideoItem_FromStream(const MKSRenderVideoStream& stream, const MKSRenderImageId& image);
