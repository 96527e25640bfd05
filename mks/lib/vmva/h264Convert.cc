/*
 * Translates the second layout's picture and slice records into DXVA ones, and turns DXVA records
 * into the bits of two parameter sets. The conversions keep no state and don't check sizes, so the
 * caller must have done that. Picture and matrices come out as bytes because their length varies,
 * and the picture is converted first, since a slice's reference entries read differently in a
 * field. The header writer puts out the sequence set and then the picture set, field by field in
 * the order the standard prescribes; a value left out or moved would shift the rest.
 */
#include "mks/lib/vmva/h264Convert.h"

#include <algorithm>
#include <cstring>

#include "mks/lib/vmva/h264Bits.h"

namespace {

// Six 4x4 lists and six 8x8 lists fill 6 * 16 + 6 * 64 = 480 bytes of these; the rest stays zero.
constexpr size_t k444MatricesSize = 608;
constexpr uint32_t k444 = 3;

struct FlagPair {
    uint32_t from;
    uint32_t to;
};

// Flags that only change their place.
constexpr FlagPair kPictureBits[] = {
    {ALT_FIELD_PIC, DXVA_FIELD_PIC},
    {ALT_MBAFF, DXVA_MBAFF},
    {ALT_SP_FOR_SWITCH, DXVA_SP_FOR_SWITCH},
    {ALT_CONSTRAINED_INTRA_PRED, DXVA_CONSTRAINED_INTRA_PRED},
    {ALT_WEIGHTED_PRED, DXVA_WEIGHTED_PRED},
    {ALT_MBS_CONSECUTIVE, DXVA_MBS_CONSECUTIVE},
    {ALT_FRAME_MBS_ONLY, DXVA_FRAME_MBS_ONLY},
    {ALT_TRANSFORM_8X8, DXVA_TRANSFORM_8X8},
    {ALT_MIN_LUMA_BIPRED_8X8, DXVA_MIN_LUMA_BIPRED_8X8},
};

// Expects a zeroed record in which wBitFields is already set with DXVA_INTRA; the first entry that
// names a picture clears that bit, so it stays only when there are no references.
void ConvertReferences(const AltPicture& alt, DXVA_PicParams_H264* p) {
    for (uint32_t i = 0; i < std::size(alt.references); i++) {
        const AltReference& reference = alt.references[i];
        p->RefFrameList[i] = DXVA_NO_PICTURE;
        if (reference.index != ALT_NO_PICTURE) {
            const uint32_t flag = reference.flags & ALT_LONG_TERM ? DXVA_PICTURE_FLAG : 0;
            p->RefFrameList[i] =
                static_cast<uint8_t>((reference.index & DXVA_PICTURE_INDEX) | flag);
            p->wBitFields &= static_cast<uint16_t>(~DXVA_INTRA);
        }
        std::copy_n(reference.fieldOrderCounts, 2, p->FieldOrderCntList[i]);
        p->FrameNumList[i] = reference.frame_num;
        if (reference.flags & ALT_NON_EXISTING) {
            p->NonExistingFrameFlags |= 1U << i;
        }
        if (reference.flags & ALT_REFERENCE) {
            // Bits 28 and 29 become the pair for entry i: both fields of entry 3 give 3 << 6 =
            // 0xC0.
            const uint32_t fields = reference.flags >> 28 & 3;  // ALT_TOP_FIELD, ALT_BOTTOM_FIELD
            p->UsedForReferenceFlags |= fields << 2 * i;
        }
    }
}

}  // namespace

bool VMVAH264_ConvertPicParams(std::span<const uint8_t> data, std::vector<uint8_t>* picture,
                               std::vector<uint8_t>* matrices) {
    AltPicture alt;
    memcpy(&alt, data.data(), sizeof alt);
    // Holds only if the data is at least sizeof alt + mapSize long; subspan doesn't check.
    const auto map = data.subspan(sizeof alt, alt.mapSize);

    DXVA_PicParams_H264 p = {};
    p.wFrameWidthInMbsMinus1 = alt.widthInMbs - 1;
    p.wFrameHeightInMbsMinus1 = alt.heightInMbs - 1;
    p.CurrPic = alt.index & DXVA_PICTURE_INDEX;
    // With a single index for both fields of a frame, the flag tells them apart: clear for the top
    // one, set for the bottom one. If both bits are set, top wins.
    if (alt.flags & ALT_FIELD_PIC) {
        const bool isTop = (alt.referenceFlags & ALT_TOP_FIELD) != 0;
        if (!isTop && !(alt.referenceFlags & ALT_BOTTOM_FIELD)) {
            return false;
        }
        p.CurrPic |= isTop ? 0 : DXVA_PICTURE_FLAG;
    }
    p.num_ref_frames = alt.num_ref_frames;
    const bool is444 = alt.chroma_format_idc == k444;
    uint32_t bits = (alt.chroma_format_idc & 3U) << DXVA_CHROMA_FORMAT_SHIFT |
                    (alt.weighted_bipred_idc & 3U) << DXVA_WEIGHTED_BIPRED_SHIFT | DXVA_INTRA;
    for (const FlagPair& pair : kPictureBits) {
        bits |= alt.flags & pair.from ? pair.to : 0;
    }
    bits |=
        is444 && (alt.flags & ALT_RESIDUAL_COLOUR_TRANSFORM) ? DXVA_RESIDUAL_COLOUR_TRANSFORM : 0;
    bits |= alt.referenceFlags & ALT_REFERENCE ? DXVA_REFERENCE : 0;
    p.wBitFields = static_cast<uint16_t>(bits);
    p.bit_depth_luma_minus8 = alt.bit_depth_luma_minus8;
    p.bit_depth_chroma_minus8 = alt.bit_depth_chroma_minus8;
    p.StatusReportFeedbackNumber = alt.statusReport;
    std::copy_n(alt.fieldOrderCounts, 2, p.CurrFieldOrderCnt);
    ConvertReferences(alt, &p);
    p.pic_init_qs_minus26 = alt.pic_init_qs_minus26;
    p.chroma_qp_index_offset = alt.chroma_qp_index_offset;
    p.second_chroma_qp_index_offset = alt.second_chroma_qp_index_offset;
    // Tells the decoder that the fields behind it are filled in as well.
    p.ContinuationFlag = 1;
    p.pic_init_qp_minus26 = alt.pic_init_qp_minus26;
    p.num_ref_idx_l0_active_minus1 = alt.num_ref_idx_active_minus1[0];
    p.num_ref_idx_l1_active_minus1 = alt.num_ref_idx_active_minus1[1];
    p.frame_num = alt.frame_num;
    p.log2_max_frame_num_minus4 = alt.log2_max_frame_num_minus4;
    p.pic_order_cnt_type = alt.pic_order_cnt_type;
    p.log2_max_pic_order_cnt_lsb_minus4 = alt.log2_max_pic_order_cnt_lsb_minus4;
    p.delta_pic_order_always_zero_flag = (alt.flags & ALT_DELTA_PIC_ORDER_ALWAYS_ZERO) != 0;
    p.direct_8x8_inference_flag = (alt.flags & ALT_DIRECT_8X8_INFERENCE) != 0;
    p.entropy_coding_mode_flag = (alt.flags & ALT_ENTROPY_CODING_MODE) != 0;
    p.pic_order_present_flag = (alt.flags & ALT_PIC_ORDER_PRESENT) != 0;
    p.num_slice_groups_minus1 = alt.num_slice_groups_minus1;
    p.slice_group_map_type = alt.slice_group_map_type;
    p.deblocking_filter_control_present_flag = (alt.flags & ALT_DEBLOCKING_FILTER_CONTROL) != 0;
    p.redundant_pic_cnt_present_flag = (alt.flags & ALT_REDUNDANT_PIC_CNT) != 0;
    p.slice_group_change_rate_minus1 = alt.slice_group_change_rate_minus1;

    // Two units of the map share a byte, the first in its low half.
    constexpr size_t kMapOffset = offsetof(DXVA_PicParams_H264, SliceGroupMap);
    // The map begins inside the record, so a short one doesn't lengthen it. An odd count is
    // rounded up: 3 units take (3 + 1) / 2 = 2 bytes.
    picture->assign(std::max(sizeof p, kMapOffset + (map.size() + 1) / 2), 0);
    memcpy(picture->data(), &p, kMapOffset);
    for (size_t i = 0; i < map.size(); i++) {
        // Units 1, 2, 3 become the bytes 0x21, 0x03. The OR relies on the zeros from assign.
        picture->at(kMapOffset + i / 2) |= (map[i] & 0xF) << i % 2 * 4;
    }

    const bool has8x8 = (alt.flags & ALT_TRANSFORM_8X8) != 0;
    // The 4x4 lists are at the front, the 8x8 ones from byte 96 on. Without the 8x8 transform
    // these stay zero.
    matrices->assign(has8x8 && is444 ? k444MatricesSize : sizeof(DXVA_Qmatrix_H264), 0);
    memcpy(matrices->data(), alt.lists4x4, sizeof alt.lists4x4);
    if (has8x8) {
        const size_t count = is444 ? std::size(alt.lists8x8) : 2;
        memcpy(matrices->data() + sizeof alt.lists4x4, alt.lists8x8,
               count * sizeof alt.lists8x8[0]);
    }
    return true;
}

// The chopping field stays 0: pieces have been joined before they get here.
DXVA_Slice_H264_Short VMVAH264_ConvertSliceShort(const AltSliceShort& slice) {
    return {.BSNALunitDataLocation = slice.offset, .SliceBytesInBuffer = slice.size};
}

DXVA_Slice_H264_Long VMVAH264_ConvertSliceLong(const AltSliceLong& slice, bool isField) {
    DXVA_Slice_H264_Long r = {};
    r.BSNALunitDataLocation = slice.offset;
    r.SliceBytesInBuffer = slice.size;
    r.first_mb_in_slice = slice.first_mb_in_slice;
    r.BitOffsetToSliceData = slice.dataBitOffset;
    r.slice_type = slice.slice_type;
    r.luma_log2_weight_denom = slice.luma_log2_weight_denom;
    r.chroma_log2_weight_denom = slice.chroma_log2_weight_denom;
    r.num_ref_idx_l0_active_minus1 = slice.num_ref_idx_active_minus1[0];
    r.num_ref_idx_l1_active_minus1 = slice.num_ref_idx_active_minus1[1];
    r.slice_alpha_c0_offset_div2 = slice.slice_alpha_c0_offset_div2;
    r.slice_beta_offset_div2 = slice.slice_beta_offset_div2;

    enum : uint32_t { kB = 1, kI = 2, kSI = 4 };  // slice_type modulo 5
    const uint32_t kind = slice.slice_type % 5U;
    const size_t numLists = kind == kI || kind == kSI ? 0 : kind == kB ? 2 : 1;
    memset(r.RefPicList, DXVA_NO_PICTURE, sizeof r.RefPicList);
    for (size_t list = 0; list < numLists; list++) {
        // The count comes from a byte and may reach 256, but there are 32 entries.
        const size_t count = std::min<size_t>(slice.num_ref_idx_active_minus1[list] + 1U,
                                              std::size(r.RefPicList[list]));
        for (size_t i = 0; i < count; i++) {
            const AltReference& reference = slice.references[list][i];
            const bool isNone = reference.index == ALT_NO_PICTURE;
            // What the top bit of an entry says depends on the case: for an empty entry that there
            // is no picture, in a field that the bottom field is meant. In a frame the flag is 0,
            // so the bit stays clear.
            const uint32_t flag = isNone    ? ALT_NON_EXISTING
                                  : isField ? uint32_t{ALT_BOTTOM_FIELD}
                                            : 0;
            r.RefPicList[list][i] =
                static_cast<uint8_t>((reference.index & DXVA_PICTURE_INDEX) |
                                     (reference.flags & flag ? DXVA_PICTURE_FLAG : 0));
        }
    }
    for (size_t list = 0; list < std::size(r.Weights); list++) {
        const AltWeights& weights = list == 0 ? slice.weights0 : slice.weights1;
        for (size_t i = 0; i < std::size(r.Weights[list]); i++) {
            // Luma, then the two chroma planes, each with its weight before its offset.
            auto& to = r.Weights[list][i];
            to[0][0] = weights.lumaWeights[i];
            to[0][1] = weights.lumaOffsets[i];
            for (size_t c = 0; c < 2; c++) {
                to[c + 1][0] = weights.chromaWeights[i][c];
                to[c + 1][1] = weights.chromaOffsets[i][c];
            }
        }
    }
    r.slice_qs_delta = slice.slice_qs_delta;
    r.slice_qp_delta = slice.slice_qp_delta;
    r.redundant_pic_cnt = slice.redundant_pic_cnt;
    r.direct_spatial_mv_pred_flag = slice.isDirectSpatial & 1;
    r.cabac_init_idc = slice.cabac_init_idc;
    r.disable_deblocking_filter_idc = slice.disable_deblocking_filter_idc;
    r.slice_id = slice.slice_id;
    return r;
}

// ---- Stream headers ---------------------------------------------------------------------------

namespace {

// nal_ref_idc 3, and the types 7 and 8.
constexpr uint32_t kSPSHeader = 0x67;
constexpr uint32_t kPPSHeader = 0x68;
constexpr uint32_t kHighProfile = 100;
constexpr uint32_t kLevel5 = 50;
constexpr uint32_t kLevel51 = 51;

void WriteSPS(VMVABitWriter* w, const DXVA_PicParams_H264& p) {
    const uint32_t bits = p.wBitFields;
    const uint32_t chromaFormat = bits >> DXVA_CHROMA_FORMAT_SHIFT & 3;
    const bool isFrameOnly = (bits & DXVA_FRAME_MBS_ONLY) != 0;
    w->StartCode();
    w->U(8, kSPSHeader);
    w->U(8, kHighProfile);
    w->U(8, 0);  // constraint flags
    // The record has no level, so one is picked by the flag.
    w->U(8, bits & DXVA_MIN_LUMA_BIPRED_8X8 ? kLevel51 : kLevel5);
    w->Ue(0);  // seq_parameter_set_id
    w->Ue(chromaFormat);
    if (chromaFormat == k444) {
        w->U(1, 0);  // separate_colour_plane_flag
    }
    w->Ue(p.bit_depth_luma_minus8);
    w->Ue(p.bit_depth_chroma_minus8);
    // The scaling lists go into the picture set instead.
    w->U(2, 0);  // transform bypass, scaling matrix
    w->Ue(p.log2_max_frame_num_minus4);
    w->Ue(p.pic_order_cnt_type);
    if (p.pic_order_cnt_type == 0) {
        w->Ue(p.log2_max_pic_order_cnt_lsb_minus4);
    } else if (p.pic_order_cnt_type == 1) {
        w->U(1, p.delta_pic_order_always_zero_flag);
        // Two offsets and the length of the cycle; with a length of 0 no further offsets follow.
        w->Se(0);
        w->Se(0);
        w->Ue(0);
    }
    w->Ue(p.num_ref_frames);
    w->U(1, 0);  // gaps_in_frame_num_value_allowed_flag
    w->Ue(p.wFrameWidthInMbsMinus1);
    // Counted in map units, which are pairs of macroblock rows when fields are possible: 68 rows
    // give 68 / 2 - 1 = 33, or 67 for frames only.
    w->Ue((p.wFrameHeightInMbsMinus1 + 1U) / (isFrameOnly ? 1 : 2) - 1);
    w->U(1, isFrameOnly);
    if (!isFrameOnly) {
        w->U(1, (bits & DXVA_MBAFF) && !(bits & DXVA_FIELD_PIC));
    }
    w->U(1, p.direct_8x8_inference_flag);
    w->U(2, 0);  // cropping, VUI
    w->TrailingBits();
}

// Each entry is written as its difference from the one before, starting at 8: 6, 13, 13 becomes
// -2, 7, 0. A jump from 250 to 10 is -240, which wraps to 16, and the reader gets 266 modulo 256 =
// 10 again.
void WriteScalingList(VMVABitWriter* w, std::span<const uint8_t> list) {
    w->U(1, 1);
    int32_t last = 8;
    for (const uint8_t entry : list) {
        // Modulo 256, within what a delta may be.
        w->Se(static_cast<int8_t>(entry - last));
        last = entry;
    }
}

// `matrices` must hold the six 4x4 lists; the 8x8 ones are looked for behind them.
void WritePPS(VMVABitWriter* w, const DXVA_PicParams_H264& p, std::span<const uint8_t> matrices) {
    constexpr size_t kSize4x4 = 16;
    constexpr size_t kSize8x8 = 64;
    const uint32_t bits = p.wBitFields;
    w->StartCode();
    w->U(8, kPPSHeader);
    w->Ue(0);  // pic_parameter_set_id
    w->Ue(0);  // seq_parameter_set_id
    w->U(1, p.entropy_coding_mode_flag);
    w->U(1, p.pic_order_present_flag);
    w->Ue(0);  // num_slice_groups_minus1
    w->Ue(p.num_ref_idx_l0_active_minus1);
    w->Ue(p.num_ref_idx_l1_active_minus1);
    w->U(1, (bits & DXVA_WEIGHTED_PRED) != 0);
    w->U(2, bits >> DXVA_WEIGHTED_BIPRED_SHIFT & 3);
    w->Se(p.pic_init_qp_minus26);
    w->Se(p.pic_init_qs_minus26);
    w->Se(p.chroma_qp_index_offset);
    w->U(1, p.deblocking_filter_control_present_flag);
    w->U(1, (bits & DXVA_CONSTRAINED_INTRA_PRED) != 0);
    w->U(1, p.redundant_pic_cnt_present_flag);
    const bool has8x8 = (bits & DXVA_TRANSFORM_8X8) != 0;
    w->U(1, has8x8);
    w->U(1, 1);  // pic_scaling_matrix_present_flag
    for (size_t i = 0; i < 6; i++) {
        WriteScalingList(w, matrices.subspan(i * kSize4x4, kSize4x4));
    }
    matrices = matrices.subspan(6 * kSize4x4);
    const uint32_t chromaFormat = bits >> DXVA_CHROMA_FORMAT_SHIFT & 3;
    for (size_t i = 0; has8x8 && i < (chromaFormat == k444 ? 6 : 2); i++) {
        // DXVA_Qmatrix_H264 leaves 128 bytes here, enough for two lists; with 4:4:4 the third
        // would need 192, so it and those after it get a 0.
        if (matrices.size() >= (i + 1) * kSize8x8) {
            WriteScalingList(w, matrices.subspan(i * kSize8x8, kSize8x8));
        } else {
            w->U(1, 0);  // the same as luma's
        }
    }
    w->Se(p.second_chroma_qp_index_offset);
    w->TrailingBits();
}

}  // namespace

std::optional<std::vector<uint8_t>> VMVAH264_WriteStreamHeader(const DXVA_PicParams_H264& picture,
                                                               std::span<const uint8_t> matrices) {
    // The picture set below is written for a single slice group.
    if (picture.num_slice_groups_minus1 != 0) {
        return std::nullopt;
    }
    VMVABitWriter writer;
    // The picture set refers to the sequence set, so that goes first.
    WriteSPS(&writer, picture);
    WritePPS(&writer, picture, matrices);
    return writer.GetBytes();
}
