/*
 * Copies parsed H.264 headers and the reference frames into fixed-layout DXVA records for the
 * picture, its scaling matrices and its slices. VMVAH264_BuildPicParams has to run before
 * VMVAH264_BuildSlice, because it settles the order and length of `frames`, and the slice record
 * names references by their position in that list. The picture and slice records are zeroed before
 * they are filled. The slice's `sps` and `pps` pointers are followed without a check, so both must
 * be set.
 */
#include "mks/lib/vmva/h264Params.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// Tells drivers that all fields of the record are valid.
constexpr uint8_t kAllFields = 1;
constexpr uint16_t kReserved16Bits = 0x034C;

// A picture without a count yields 0, whatever its orderCount holds.
int32_t GetOrderCount(const VMVAH264Picture& picture) {
    return picture.hasOrderCount ? picture.orderCount : 0;
}

// Most flags come from the parameter sets, but DXVA_SP_FOR_SWITCH, DXVA_REFERENCE and DXVA_INTRA
// come from the one slice passed in, which here speaks for the whole picture.
uint16_t GetBits(const VMVAH264SliceHeader& slice) {
    const VMVAH264SPS& sps = *slice.sps;
    const VMVAH264PPS& pps = *slice.pps;
    uint32_t bits = sps.chroma_format_idc << DXVA_CHROMA_FORMAT_SHIFT |
                    pps.weighted_bipred_idc << DXVA_WEIGHTED_BIPRED_SHIFT | DXVA_MBS_CONSECUTIVE |
                    DXVA_MIN_LUMA_BIPRED_8X8;
    const auto set = [&](bool isSet, uint32_t bit) { bits |= isSet ? bit : 0; };
    set(slice.sp_for_switch_flag, DXVA_SP_FOR_SWITCH);
    set(slice.nal_ref_idc != 0, DXVA_REFERENCE);
    set(pps.constrained_intra_pred_flag, DXVA_CONSTRAINED_INTRA_PRED);
    set(pps.weighted_pred_flag, DXVA_WEIGHTED_PRED);
    set(sps.frame_mbs_only_flag, DXVA_FRAME_MBS_ONLY);
    set(pps.transform_8x8_mode_flag, DXVA_TRANSFORM_8X8);
    set(slice.IsIntra(), DXVA_INTRA);
    return static_cast<uint16_t>(bits);
}

}  // namespace

void VMVAH264_BuildPicParams(const VMVAH264SliceHeader& slice, const VMVAH264Refs& refs,
                             DXVA_PicParams_H264* picture, H264FrameList* frames) {
    const VMVAH264SPS& sps = *slice.sps;
    const VMVAH264PPS& pps = *slice.pps;
    DXVA_PicParams_H264& p = *picture;
    p = {};
    p.wFrameWidthInMbsMinus1 = sps.pic_width_in_mbs_minus1;
    // A map unit is one macroblock only in streams with frame_mbs_only_flag, the only ones
    // ParseSliceHeader accepts. Field coding would need twice this height.
    p.wFrameHeightInMbsMinus1 = sps.pic_height_in_map_units_minus1;
    p.CurrPic = refs.current.pictureIndex;
    p.num_ref_frames = sps.max_num_ref_frames;
    p.wBitFields = GetBits(slice);
    p.bit_depth_luma_minus8 = sps.bit_depth_luma_minus8;
    p.bit_depth_chroma_minus8 = sps.bit_depth_chroma_minus8;
    p.Reserved16Bits = kReserved16Bits;
    // A picture has a single count here, so both fields get the same one.
    p.CurrFieldOrderCnt[0] = GetOrderCount(refs.current);
    p.CurrFieldOrderCnt[1] = GetOrderCount(refs.current);
    p.pic_init_qs_minus26 = pps.pic_init_qs_minus26;
    p.chroma_qp_index_offset = pps.chroma_qp_index_offset;
    p.second_chroma_qp_index_offset = pps.second_chroma_qp_index_offset;
    p.ContinuationFlag = kAllFields;
    p.pic_init_qp_minus26 = pps.pic_init_qp_minus26;
    // These are the defaults of the picture set; a slice that overrides them carries its own
    // counts in its slice record.
    p.num_ref_idx_l0_active_minus1 = pps.num_ref_idx_default_active_minus1[0];
    p.num_ref_idx_l1_active_minus1 = pps.num_ref_idx_default_active_minus1[1];
    p.frame_num = slice.frame_num;
    p.log2_max_frame_num_minus4 = sps.log2_max_frame_num_minus4;
    p.pic_order_cnt_type = sps.pic_order_cnt_type;
    p.log2_max_pic_order_cnt_lsb_minus4 = sps.log2_max_pic_order_cnt_lsb_minus4;
    p.delta_pic_order_always_zero_flag = sps.delta_pic_order_always_zero_flag;
    p.direct_8x8_inference_flag = sps.direct_8x8_inference_flag;
    p.entropy_coding_mode_flag = pps.entropy_coding_mode_flag;
    p.pic_order_present_flag = pps.bottom_field_pic_order_in_frame_present_flag;
    p.num_slice_groups_minus1 = pps.num_slice_groups_minus1;
    p.slice_group_map_type = pps.slice_group_map_type;
    p.deblocking_filter_control_present_flag = pps.deblocking_filter_control_present_flag;
    p.redundant_pic_cnt_present_flag = pps.redundant_pic_cnt_present_flag;

    // The last short-term entry goes first, and the long-term ones follow in their own order. The
    // loop below tells the two kinds apart by position alone.
    frames->assign(refs.shortTerm.rbegin(), refs.shortTerm.rend());
    const size_t numShortTerm = frames->size();
    for (const auto& entry : refs.longTerm) {
        frames->push_back(entry.picture);
    }
    // This only ever shrinks the list, and it drops long-term frames first: with 3 short-term, 2
    // long-term and max_num_ref_frames 4, the last long-term one goes.
    frames->resize(
        std::min({frames->size(), size_t{sps.max_num_ref_frames}, std::size(p.RefFrameList)}));
    // Zeroed entries would read as picture index 0, so the unused ones need an explicit mark.
    std::ranges::fill(p.RefFrameList, DXVA_NO_PICTURE);
    for (size_t i = 0; i < frames->size(); i++) {
        const VMVAH264Picture& frame = frames->at(i);
        // Still right if the list was cut below numShortTerm: then no index gets that far.
        const bool isLongTerm = i >= numShortTerm;
        p.RefFrameList[i] =
            static_cast<uint8_t>(frame.pictureIndex | (isLongTerm ? DXVA_PICTURE_FLAG : 0));
        p.FieldOrderCntList[i][0] = GetOrderCount(frame);
        p.FieldOrderCntList[i][1] = GetOrderCount(frame);
        // Long-term frames are identified by their long-term index instead of frame_num.
        p.FrameNumList[i] = isLongTerm ? refs.longTerm[i - numShortTerm].index : frame.frame_num;
        // Two bits per entry: entry 2 sets bits 4 and 5, or 0x30. Sixteen entries fill the 32
        // bits.
        p.UsedForReferenceFlags |= 3U << 2 * i;  // both fields
    }
}

void VMVAH264_BuildMatrices(const VMVAH264PPS& pps, DXVA_Qmatrix_H264* matrices) {
    // The size of the destination decides how much is copied. The record holds two 8x8 lists, so
    // just the first two are taken, those for intra and inter luma.
    memcpy(matrices->bScalingLists4x4, pps.scalingLists.lists4x4.data(),
           sizeof matrices->bScalingLists4x4);
    memcpy(matrices->bScalingLists8x8, pps.scalingLists.lists8x8.data(),
           sizeof matrices->bScalingLists8x8);
}

void VMVAH264_BuildSlice(const VMVAH264SliceHeader& slice, const H264RefLists& lists,
                         const H264FrameList& frames, DXVA_Slice_H264_Long* record) {
    DXVA_Slice_H264_Long& r = *record;
    r = {};
    r.BSNALunitDataLocation = slice.unitOffset;
    r.SliceBytesInBuffer = slice.unitSize;
    r.first_mb_in_slice = slice.first_mb_in_slice;
    r.NumMbsForSlice = slice.sps->GetPicSizeInMapUnits();
    r.BitOffsetToSliceData = slice.dataBitOffset;
    r.slice_type = slice.slice_type;
    r.luma_log2_weight_denom = slice.luma_log2_weight_denom;
    r.chroma_log2_weight_denom = slice.chroma_log2_weight_denom;
    // An intra slice has 0 active entries; without the max, 0 - 1 would wrap around.
    r.num_ref_idx_l0_active_minus1 = std::max(slice.numActive[0], 1U) - 1;
    r.num_ref_idx_l1_active_minus1 = std::max(slice.numActive[1], 1U) - 1;
    r.slice_alpha_c0_offset_div2 = slice.slice_alpha_c0_offset_div2;
    r.slice_beta_offset_div2 = slice.slice_beta_offset_div2;
    memset(r.RefPicList, DXVA_NO_PICTURE, sizeof r.RefPicList);
    for (size_t list = 0; list < lists.size(); list++) {
        for (size_t i = 0; i < slice.numActive[list]; i++) {
            // RefPicList holds positions in `frames`, not picture indexes: a reference at
            // frames[2] with pictureIndex 9 is written as 2. Active entries without a match get
            // DXVA_PICTURE_INDEX, while those past the active count keep DXVA_NO_PICTURE.
            const auto found =
                i < lists[list].size() ? std::ranges::find(frames, lists[list][i]) : frames.end();
            r.RefPicList[list][i] = found == frames.end()
                                        ? DXVA_PICTURE_INDEX
                                        : static_cast<uint8_t>(found - frames.begin());
            for (size_t component = 0; component < 3; component++) {
                // ParseSliceHeader leaves both denominators at 0 when no weights are sent, so a
                // weight of 1 means 1 / 2^0, which changes nothing.
                const H264Weight weight =
                    slice.hasWeights ? slice.weights[list][i][component] : H264Weight{1, 0};
                r.Weights[list][i][component][0] = weight.weight;
                r.Weights[list][i][component][1] = weight.offset;
            }
        }
    }
    r.slice_qs_delta = slice.slice_qs_delta;
    r.slice_qp_delta = slice.slice_qp_delta;
    r.redundant_pic_cnt = slice.redundant_pic_cnt;
    r.direct_spatial_mv_pred_flag = slice.direct_spatial_mv_pred_flag;
    r.cabac_init_idc = slice.cabac_init_idc;
    r.disable_deblocking_filter_idc = slice.disable_deblocking_filter_idc;
}
