// Reads H.264 streams (ITU-T H.264, Annex B): parameter sets and the headers of slices.
//
// Fields have the standard's names; a field that isn't in the stream has the value that the
// standard infers. What the guest's decoders don't produce is left out, and fails: interlaced
// pictures, reordered reference lists, data partitions, and the scalable and multiview extensions.
//
// A violation of the standard costs the unit where it is; the others of the buffer are read.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/lib/vmva/h264Bits.h"

// In the order in which they are coded (zig-zag). The 8 x 8 lists alternate between intra and inter
// macroblocks; the first two are for luma, the others serve 4:4:4 alone.
struct H264ScalingLists {
    std::array<std::array<uint8_t, 16>, 6> lists4x4;
    std::array<std::array<uint8_t, 64>, 6> lists8x8;
    bool operator==(const H264ScalingLists&) const = default;
};

struct VMVAH264SPS {
    uint32_t profile_idc;
    uint32_t constraintFlags;  // bit 0 is constraint_set0_flag
    uint32_t level_idc;
    uint32_t chroma_format_idc;
    bool separate_colour_plane_flag;
    uint32_t bit_depth_luma_minus8;
    uint32_t bit_depth_chroma_minus8;
    bool qpprime_y_zero_transform_bypass_flag;
    bool seq_scaling_matrix_present_flag;
    H264ScalingLists scalingLists;
    uint32_t log2_max_frame_num_minus4;
    uint32_t pic_order_cnt_type;
    uint32_t log2_max_pic_order_cnt_lsb_minus4;
    bool delta_pic_order_always_zero_flag;
    int32_t offset_for_non_ref_pic;
    int32_t offset_for_top_to_bottom_field;
    uint32_t num_ref_frames_in_pic_order_cnt_cycle;
    uint32_t max_num_ref_frames;
    bool gaps_in_frame_num_value_allowed_flag;
    uint32_t pic_width_in_mbs_minus1;
    uint32_t pic_height_in_map_units_minus1;
    bool frame_mbs_only_flag;
    bool direct_8x8_inference_flag;
    bool frame_cropping_flag;
    std::array<uint32_t, 4> frameCropOffsets;  // left, right, top, bottom
    bool vui_parameters_present_flag;

    uint32_t GetPicSizeInMapUnits() const {
        return (pic_width_in_mbs_minus1 + 1) * (pic_height_in_map_units_minus1 + 1);
    }
    uint32_t GetMaxFrameNum() const { return 1U << (log2_max_frame_num_minus4 + 4); }
};

struct VMVAH264PPS {
    uint32_t seq_parameter_set_id;
    bool entropy_coding_mode_flag;
    bool bottom_field_pic_order_in_frame_present_flag;
    uint32_t num_slice_groups_minus1;
    uint32_t slice_group_map_type;
    std::array<uint32_t, 2> num_ref_idx_default_active_minus1;
    bool weighted_pred_flag;
    uint32_t weighted_bipred_idc;
    int32_t pic_init_qp_minus26;
    int32_t pic_init_qs_minus26;
    int32_t chroma_qp_index_offset;
    int32_t second_chroma_qp_index_offset;
    bool deblocking_filter_control_present_flag;
    bool constrained_intra_pred_flag;
    bool redundant_pic_cnt_present_flag;
    bool transform_8x8_mode_flag;
    H264ScalingLists scalingLists;
};

// slice_type modulo 5.
enum class H264SliceKind : uint32_t { P = 0, B = 1, I = 2, SP = 3, SI = 4 };

inline constexpr size_t H264_MAX_ACTIVE_REFERENCES = 16;  // of a frame
inline constexpr size_t H264_MAX_MARKING_OPERATIONS = 66;

struct H264MarkingOperation {
    uint32_t memory_management_control_operation;
    uint32_t difference_of_pic_nums_minus1;
    uint32_t index;  // long_term_pic_num, long_term_frame_idx or max_long_term_frame_idx_plus1
};

struct H264Weight {
    int16_t weight;
    int16_t offset;
};

struct VMVAH264SliceHeader {
    // The unit in the buffer, from its start code of three bytes on.
    uint32_t unitOffset;
    uint32_t unitSize;
    uint32_t nal_ref_idc;
    bool isIDR;
    const VMVAH264SPS* sps;  // until the next unit
    const VMVAH264PPS* pps;

    uint32_t
        dataBitOffset;  // of slice_data(), from behind the unit's header, without emulation bytes
    uint32_t first_mb_in_slice;
    uint32_t slice_type;
    uint32_t frame_num;
    uint32_t idr_pic_id;
    uint32_t pic_order_cnt_lsb;
    uint32_t redundant_pic_cnt;
    bool direct_spatial_mv_pred_flag;
    std::array<uint32_t, 2> numActive;  // num_ref_idx_lX_active_minus1 + 1; 0 for an unused list
    bool hasWeights;
    uint32_t luma_log2_weight_denom;
    uint32_t chroma_log2_weight_denom;
    // By list, reference and component. Where the stream has none, the neutral ones.
    std::array<std::array<std::array<H264Weight, 3>, H264_MAX_ACTIVE_REFERENCES>, 2> weights;
    bool long_term_reference_flag;
    bool adaptive_ref_pic_marking_mode_flag;
    uint32_t numMarkingOperations;
    std::array<H264MarkingOperation, H264_MAX_MARKING_OPERATIONS> markingOperations;
    uint32_t cabac_init_idc;
    int32_t slice_qp_delta;
    bool sp_for_switch_flag;
    int32_t slice_qs_delta;
    uint32_t disable_deblocking_filter_idc;
    int32_t slice_alpha_c0_offset_div2;
    int32_t slice_beta_offset_div2;

    H264SliceKind GetKind() const { return static_cast<H264SliceKind>(slice_type % 5); }
    bool IsIntra() const { return GetKind() == H264SliceKind::I || GetKind() == H264SliceKind::SI; }
};

class VMVAH264Parser {
  public:
    // Gets each slice's header. False counts as a violation.
    using SliceFn = bool (*)(void* context, const VMVAH264SliceHeader& slice);

    // Reads every unit of the buffer. False when one of them violates the standard, or is of a kind
    // that isn't known here. Parameter sets stay for later buffers.
    [[nodiscard]] bool ParseAnnexB(std::span<const uint8_t> data, SliceFn onSlice, void* context);

    const VMVAH264SPS& GetSPS(uint32_t id) const { return spsTable_[id]; }
    const VMVAH264PPS& GetPPS(uint32_t id) const { return ppsTable_[id]; }

  private:
    bool ParseUnit(std::span<const uint8_t> unit);
    bool ParseSPS();
    bool ParsePPS();
    bool ParseSliceHeader(bool isIDR, uint32_t refIdc);
    void ParseScalingLists(H264ScalingLists* lists, const H264ScalingLists& fallback, size_t count);
    bool SkipSliceGroups(VMVAH264PPS* pps);
    void SkipVUI();
    void ParseWeights(const VMVAH264SPS& sps);
    bool ParseMarking();

    VMVABitReader bits_;
    VMVAH264SliceHeader slice_ = {};
    std::array<VMVAH264SPS, 32> spsTable_ = {};
    std::array<VMVAH264PPS, 256> ppsTable_ = {};
    uint32_t reportedTypes_ = 0;  // a bit for each, so that a stream can't fill the log
};
