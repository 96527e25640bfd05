/*
 * Splits an H.264 byte stream into NAL units, parses the parameter sets and slice headers among
 * them and hands accepted slices to a callback. ParseAnnexB finds the units and ParseUnit picks a
 * parser by type; the parsers share the reader bits_, which is restarted for each unit they read.
 * Sets are stored by id in spsTable_ and ppsTable_, where slice headers look them up, so a
 * sequence set has to come before the picture sets that use it, and both before their slices. A
 * bad unit turns the final result false but doesn't stop the walk.
 */
#include "mks/lib/vmva/h264Parser.h"

#include <algorithm>
#include <bit>

#include "lib/log/log.h"

namespace {

// Limits of the standard: 7.4.2 and 7.4.3, and for the size level 6.2 of Table A-1.
constexpr uint32_t kMaxSetId = 31;
constexpr uint32_t kMaxPPSId = 255;
constexpr uint32_t kMaxChromaFormat = 3;
constexpr uint32_t kMaxBitDepthMinus8 = 6;
// The fields sized by this are 4 to 16 bits wide.
constexpr uint32_t kMaxLog2Minus4 = 12;
constexpr uint32_t kMaxOrderCountType = 2;
constexpr uint32_t kMaxOrderCountCycle = 255;
constexpr uint32_t kMaxReferenceFrames = 16;
// The standard bounds a side by the square root of 8 times the frame size: 8 * 139264 = 1114112,
// and 1055 is the largest whole number whose square fits.
constexpr uint32_t kMaxSideInMbs = 1055;
constexpr uint32_t kMaxFrameInMbs = 139264;
constexpr uint32_t kMaxCpbCountMinus1 = 31;
constexpr uint32_t kMaxSliceGroupsMinus1 = 7;
constexpr uint32_t kMaxSliceGroupMapType = 6;
constexpr uint32_t kMaxDefaultActiveMinus1 = 31;
constexpr uint32_t kMaxWeightedBipred = 2;
// The lower limit is -(26 + 6 * bit_depth_luma_minus8), here -(26 + 6 * 6). It is applied whatever
// depth the stream really has.
constexpr int32_t kMinQPMinus26 = -62;  // with 14 bits a sample
constexpr int32_t kMaxQPMinus26 = 25;
constexpr int32_t kMaxChromaOffset = 12;
// Types 5 to 9 repeat 0 to 4 and add that the whole picture uses the same type.
constexpr uint32_t kMaxSliceType = 9;
constexpr uint32_t kMaxIDRPicId = 65535;
constexpr uint32_t kMaxRedundantPicCount = 127;
constexpr uint32_t kMaxWeightDenom = 7;
constexpr uint32_t kMaxCabacInit = 2;
constexpr uint32_t kMaxDeblocking = 2;
constexpr int32_t kMaxFilterOffset = 6;

enum NalUnitType : uint32_t {
    NAL_SLICE = 1,
    NAL_IDR_SLICE = 5,
    NAL_SEI = 6,
    NAL_SPS = 7,
    NAL_PPS = 8,
    NAL_AUXILIARY_SLICE = 19,
};

// Names the units that ParseUnit doesn't parse, for its warning. A null result means that nothing
// is logged.
const char* GetOtherUnitName(uint32_t type) {
    switch (type) {
        case 2:
            return "slice_data_partition_a_layer_rbsp";
        case 3:
            return "slice_data_partition_b_layer_rbsp";
        case 4:
            return "slice_data_partition_c_layer_rbsp";
        case 9:
            return "access_unit_delimiter_rbsp";
        case 10:
            return "end_of_seq_rbsp";
        case 11:
            return "end_of_stream_rbsp";
        case 12:
            return "filler_data_rbsp";
        case 13:
            return "seq_parameter_set_extension_rbsp";
        case 14:
            return "prefix_nal_unit_rbsp";
        case 15:
            return "subset_seq_parameter_set_rbsp";
        case 20:
            return "slice_layer_extension_rbsp";
        default:
            return nullptr;  // reserved
    }
}

// Sets of these profiles carry the chroma format, bit depths and scaling lists. For others
// ParseSPS must not read those fields, or the rest of the set would be read from the wrong bits.
bool HasChromaFormat(uint32_t profile) {
    constexpr std::array<uint32_t, 9> kProfiles = {100, 110, 122, 244, 44, 83, 86, 118, 128};
    return std::ranges::find(kProfiles, profile) != kProfiles.end();
}

// ---- Scaling lists ----------------------------------------------------------------------------

constexpr uint8_t kFlat = 16;

// Tables 7-3 and 7-4 of the standard.
constexpr std::array<uint8_t, 16> kIntra4x4 = {6,  13, 13, 20, 20, 20, 28, 28,
                                               28, 28, 32, 32, 32, 37, 37, 42};
constexpr std::array<uint8_t, 16> kInter4x4 = {10, 14, 14, 20, 20, 20, 24, 24,
                                               24, 24, 27, 27, 27, 30, 30, 34};
constexpr std::array<uint8_t, 64> kIntra8x8 = {
    6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
    25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
    31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42};
constexpr std::array<uint8_t, 64> kInter8x8 = {
    9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
    22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
    27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35};

// The 4x4 lists are three for intra, then three for inter, while the 8x8 ones alternate between
// the two. ParseScalingLists relies on this order when it steps back by 1 or by 2 to find the
// previous list of a kind.
constexpr H264ScalingLists kDefaultLists = {
    .lists4x4 = {kIntra4x4, kIntra4x4, kIntra4x4, kInter4x4, kInter4x4, kInter4x4},
    .lists8x8 = {kIntra8x8, kInter8x8, kIntra8x8, kInter8x8, kIntra8x8, kInter8x8}};

// A weight of 16 everywhere is the neutral matrix, which applies when no lists are sent.
void SetFlat(H264ScalingLists* lists) {
    for (auto& list : lists->lists4x4) {
        list.fill(kFlat);
    }
    for (auto& list : lists->lists8x8) {
        list.fill(kFlat);
    }
}

// Each entry is sent as a difference from the one before, starting from 8. Once `next` becomes 0,
// no more bits are read and the last value fills the rest: differences 8 and -16 give 16, then 0,
// so the whole list is 16.
template <size_t kSize>
void ParseScalingList(VMVABitReader* bits, std::array<uint8_t, kSize>* list,
                      const std::array<uint8_t, kSize>& defaultList) {
    uint32_t last = 8;
    uint32_t next = 8;
    for (size_t j = 0; j < kSize; j++) {
        if (next != 0) {
            // A negative difference wraps in unsigned arithmetic, which is harmless as 2^32 is a
            // multiple of 256: 8 - 16 gives 248.
            next = (last + static_cast<uint32_t>(bits->Se(-128, 127))) % 256;
            // A zero in the first place has a meaning of its own: use the default list.
            if (j == 0 && next == 0) {
                *list = defaultList;
                return;
            }
        }
        last = next != 0 ? next : last;
        (*list)[j] = static_cast<uint8_t>(last);
    }
}

}  // namespace

// A list that isn't sent is the one before it of its kind; the first of each kind comes from
// `fallback`.
void VMVAH264Parser::ParseScalingLists(H264ScalingLists* lists, const H264ScalingLists& fallback,
                                       size_t count) {
    for (size_t i = 0; i < lists->lists4x4.size(); i++) {
        auto& list = lists->lists4x4[i];
        if (bits_.Flag()) {
            ParseScalingList(&bits_, &list, kDefaultLists.lists4x4[i]);
        } else {
            // Lists 0 and 3 start the intra and inter groups. The others copy their neighbour,
            // which this loop has already filled, so the lists must be handled in order.
            list = i % 3 == 0 ? fallback.lists4x4[i] : lists->lists4x4[i - 1];
        }
    }
    for (size_t i = 0; i < lists->lists8x8.size(); i++) {
        auto& list = lists->lists8x8[i];
        // The flag exists only for the first `count` lists, so the comparison has to come first;
        // past it no bit may be consumed.
        if (i < count && bits_.Flag()) {
            ParseScalingList(&bits_, &list, kDefaultLists.lists8x8[i]);
        } else {
            // With a count of 2, lists 2 to 5 become copies of the two luma lists.
            list = i < 2 ? fallback.lists8x8[i] : lists->lists8x8[i - 2];
        }
    }
}

// ---- Sequence parameter sets ------------------------------------------------------------------

bool VMVAH264Parser::ParseSPS() {
    // Fills the table entry in place, so a new set with a known id replaces the old one even if
    // parsing fails later on.
    VMVABitReader& bits = bits_;
    const uint32_t profile = bits.U(8);
    uint32_t constraints = 0;
    for (uint32_t i = 0; i < 6; i++) {
        // The first flag sent ends up in bit 0.
        constraints |= bits.U(1) << i;
    }
    const bool isReservedSet = bits.U(2) != 0;
    const uint32_t level = bits.U(8);
    const uint32_t id = bits.Ue(kMaxSetId);
    // The id is about to index the table, so a failed read has to be caught before that.
    if (bits.HasFailed()) {
        return false;
    }

    VMVAH264SPS& sps = spsTable_[id];
    // Fields not named here fall back to their defaults, so nothing of an earlier set with this id
    // survives. A chroma_format_idc of 1, 4:2:0, is what applies to profiles that don't send it.
    sps = {.profile_idc = profile,
           .constraintFlags = constraints,
           .level_idc = level,
           .chroma_format_idc = 1};
    SetFlat(&sps.scalingLists);
    if (HasChromaFormat(profile)) {
        sps.chroma_format_idc = bits.Ue(kMaxChromaFormat);
        // The flag is in the stream for 4:4:4 only; the short circuit keeps it from being read
        // otherwise.
        sps.separate_colour_plane_flag = sps.chroma_format_idc == 3 && bits.Flag();
        sps.bit_depth_luma_minus8 = bits.Ue(kMaxBitDepthMinus8);
        sps.bit_depth_chroma_minus8 = bits.Ue(kMaxBitDepthMinus8);
        sps.qpprime_y_zero_transform_bypass_flag = bits.Flag();
        sps.seq_scaling_matrix_present_flag = bits.Flag();
        if (sps.seq_scaling_matrix_present_flag) {
            // Only 4:4:4 sends 8x8 lists for the chroma planes, hence 6 instead of 2.
            ParseScalingLists(&sps.scalingLists, kDefaultLists, sps.chroma_format_idc == 3 ? 6 : 2);
        }
    }
    sps.log2_max_frame_num_minus4 = bits.Ue(kMaxLog2Minus4);
    sps.pic_order_cnt_type = bits.Ue(kMaxOrderCountType);
    if (sps.pic_order_cnt_type == 0) {
        sps.log2_max_pic_order_cnt_lsb_minus4 = bits.Ue(kMaxLog2Minus4);
    } else if (sps.pic_order_cnt_type == 1) {
        sps.delta_pic_order_always_zero_flag = bits.Flag();
        sps.offset_for_non_ref_pic = bits.Se(INT32_MIN, INT32_MAX);
        sps.offset_for_top_to_bottom_field = bits.Se(INT32_MIN, INT32_MAX);
        sps.num_ref_frames_in_pic_order_cnt_cycle = bits.Ue(kMaxOrderCountCycle);
        for (uint32_t i = 0; i < sps.num_ref_frames_in_pic_order_cnt_cycle; i++) {
            // These offsets are signed, but signed and unsigned codes have the same length, and
            // the value is dropped.
            bits.Ue();
        }
    }
    sps.max_num_ref_frames = bits.Ue(kMaxReferenceFrames);
    sps.gaps_in_frame_num_value_allowed_flag = bits.Flag();
    sps.pic_width_in_mbs_minus1 = bits.Ue(kMaxSideInMbs - 1);
    sps.pic_height_in_map_units_minus1 = bits.Ue(kMaxSideInMbs - 1);
    // The fields hold one less than the size, so their limits are one lower, too. Even with both
    // sides in range the product can be too large: 1055 * 1055 is far above 139264.
    const bool isTooLarge = sps.GetPicSizeInMapUnits() > kMaxFrameInMbs;
    // The interfaces of the host's decoders don't tell them of lossless pictures.
    const bool isLossless = sps.qpprime_y_zero_transform_bypass_flag;
    // The last operand reads frame_mbs_only_flag itself. ParseSliceHeader refuses slices whose set
    // has it false, so a set turned down here can't be used for decoding.
    if (isTooLarge || isLossless || bits.HasFailed() || !bits.Flag()) {
        return false;  // interlaced, too, or broken: frame_mbs_only_flag stays false
    }
    sps.frame_mbs_only_flag = true;
    sps.direct_8x8_inference_flag = bits.Flag();
    sps.frame_cropping_flag = bits.Flag();
    if (sps.frame_cropping_flag) {
        for (uint32_t& offset : sps.frameCropOffsets) {
            offset = bits.Ue();
        }
    }
    sps.vui_parameters_present_flag = bits.Flag();
    if (sps.vui_parameters_present_flag) {
        SkipVUI();
    }
    return !isReservedSet && !bits.HasFailed();
}

// Nothing in it matters to a decoder.
void VMVAH264Parser::SkipVUI() {
    // The fields still have to be walked in their exact order, since ParseSPS checks afterwards
    // whether the reader ran into an error.
    constexpr uint32_t kExtendedSAR = 255;
    VMVABitReader& bits = bits_;
    if (bits.Flag() && bits.U(8) == kExtendedSAR) {
        bits.U(32);  // sar_width, sar_height
    }
    if (bits.Flag()) {
        bits.Flag();  // overscan_appropriate_flag
    }
    if (bits.Flag()) {  // video_signal_type_present_flag
        bits.U(4);
        if (bits.Flag()) {
            bits.U(24);
        }
    }
    if (bits.Flag()) {  // chroma_loc_info_present_flag
        bits.Ue();
        bits.Ue();
    }
    if (bits.Flag()) {  // timing_info_present_flag
        bits.U(32);
        bits.U(32);
        bits.Flag();
    }
    bool hasHRD = false;
    for (int i = 0; i < 2; i++) {  // of the NAL units and of the slices
        if (!bits.Flag()) {
            continue;
        }
        hasHRD = true;
        const uint32_t countMinus1 = bits.Ue(kMaxCpbCountMinus1);
        // The loop below depends on this count, so a failed read ends the walk; ParseSPS sees the
        // failure in the reader.
        if (bits.HasFailed()) {
            return;
        }
        // Two scales of 4 bits each.
        bits.U(8);
        for (uint32_t j = 0; j <= countMinus1; j++) {
            bits.Ue();
            bits.Ue();
            bits.Flag();
        }
        // Four length fields of 5 bits each.
        bits.U(20);
    }
    if (hasHRD) {
        bits.Flag();  // low_delay_hrd_flag
    }
    bits.Flag();        // pic_struct_present_flag
    if (bits.Flag()) {  // bitstream_restriction_flag
        bits.Flag();
        for (int i = 0; i < 6; i++) {
            bits.Ue();
        }
    }
}

// ---- Picture parameter sets -------------------------------------------------------------------

bool VMVAH264Parser::SkipSliceGroups(VMVAH264PPS* pps) {
    // Keeps the map type, which ParseSliceHeader checks later, and reads past the rest so that
    // ParsePPS can go on with the fields behind it.
    VMVABitReader& bits = bits_;
    pps->slice_group_map_type = bits.Ue(kMaxSliceGroupMapType);
    const uint32_t countMinus1 = pps->num_slice_groups_minus1;
    switch (pps->slice_group_map_type) {
        case 0:
            // One run length per group, so the last group counts as well.
            for (uint32_t i = 0; i <= countMinus1; i++) {
                bits.Ue();
            }
            break;
        case 2:
            // One rectangle per group except the last, which takes what is left over: 3 groups
            // send 2 pairs of corners.
            for (uint32_t i = 0; i < countMinus1; i++) {
                bits.Ue();
                bits.Ue();
            }
            break;
        case 3:
        case 4:
        case 5:
            bits.Flag();
            bits.Ue();
            break;
        case 6: {
            const uint32_t sizeMinus1 = bits.Ue(kMaxFrameInMbs - 1);
            // Enough bits for the highest group number: 5 groups make countMinus1 4, which needs 3
            // bits.
            const auto width = static_cast<uint32_t>(std::bit_width(countMinus1));
            // A map is long, and a buffer has room for many sets that only announce one.
            size_t end = 0;
            // Ends early once a read no longer moves the position, so a huge announced size costs
            // no more steps than there is data.
            for (uint32_t i = 0; i <= sizeMinus1 && bits.GetPosition() != end; i++) {
                end = bits.GetPosition();
                bits.U(width);
            }
            break;
        }
        default:
            break;
    }
    return !bits.HasFailed();
}

bool VMVAH264Parser::ParsePPS() {
    // Reads the chroma format and scaling lists of the sequence set as they are stored right now,
    // which is why that set has to be parsed first.
    VMVABitReader& bits = bits_;
    const uint32_t id = bits.Ue(kMaxSetId);
    const uint32_t spsId = bits.Ue(kMaxSetId);
    if (bits.HasFailed()) {
        return false;
    }

    const VMVAH264SPS& sps = spsTable_[spsId];
    VMVAH264PPS& pps = ppsTable_[id];
    // Starting from the sequence set's lists covers picture sets that end early or send no matrix.
    pps = {.seq_parameter_set_id = spsId, .scalingLists = sps.scalingLists};
    pps.entropy_coding_mode_flag = bits.Flag();
    pps.bottom_field_pic_order_in_frame_present_flag = bits.Flag();
    pps.num_slice_groups_minus1 = bits.Ue(kMaxSliceGroupsMinus1);
    if (pps.num_slice_groups_minus1 > 0 && !SkipSliceGroups(&pps)) {
        return false;
    }
    for (uint32_t& activeMinus1 : pps.num_ref_idx_default_active_minus1) {
        activeMinus1 = bits.Ue(kMaxDefaultActiveMinus1);
    }
    pps.weighted_pred_flag = bits.Flag();
    pps.weighted_bipred_idc = bits.U(2);
    pps.pic_init_qp_minus26 = bits.Se(kMinQPMinus26, kMaxQPMinus26);
    pps.pic_init_qs_minus26 = bits.Se(kMinQPMinus26, kMaxQPMinus26);
    pps.chroma_qp_index_offset = bits.Se(-kMaxChromaOffset, kMaxChromaOffset);
    // The second offset is part of the optional tail; without it, both chroma planes share the
    // first.
    pps.second_chroma_qp_index_offset = pps.chroma_qp_index_offset;
    pps.deblocking_filter_control_present_flag = bits.Flag();
    pps.constrained_intra_pred_flag = bits.Flag();
    pps.redundant_pic_cnt_present_flag = bits.Flag();
    // Older profiles end the set here, so the tail may be read only if data is left.
    if (bits.HasMoreData()) {
        pps.transform_8x8_mode_flag = bits.Flag();
        if (bits.Flag()) {
            const size_t count = sps.chroma_format_idc == 3 ? 6 : 2;
            // The first list of each kind falls back to the sequence set's lists if that set sent
            // a matrix, and to the standard's defaults, not the flat lists, if it didn't.
            const auto& fallback =
                sps.seq_scaling_matrix_present_flag ? sps.scalingLists : kDefaultLists;
            // Without 8x8 transforms no 8x8 flags are sent; a count of 0 then takes those lists
            // from the fallback.
            ParseScalingLists(&pps.scalingLists, fallback, pps.transform_8x8_mode_flag ? count : 0);
        }
        pps.second_chroma_qp_index_offset = bits.Se(-kMaxChromaOffset, kMaxChromaOffset);
    }
    // Two bits can also hold 3, which isn't a valid mode, and U() takes no limit as Ue() does.
    return pps.weighted_bipred_idc <= kMaxWeightedBipred && !bits.HasFailed();
}

// ---- Slices -----------------------------------------------------------------------------------

void VMVAH264Parser::ParseWeights(const VMVAH264SPS& sps) {
    // Separately coded colour planes are each treated as monochrome, so no chroma weights are in
    // the stream.
    const bool hasChroma = sps.chroma_format_idc != 0 && !sps.separate_colour_plane_flag;
    slice_.hasWeights = true;
    slice_.luma_log2_weight_denom = bits_.Ue(kMaxWeightDenom);
    slice_.chroma_log2_weight_denom = hasChroma ? bits_.Ue(kMaxWeightDenom) : 0;
    const auto parse = [this] {
        const int32_t weight = bits_.Se(-128, 127);
        const int32_t offset = bits_.Se(-128, 127);
        return H264Weight{static_cast<int16_t>(weight), static_cast<int16_t>(offset)};
    };
    // Relies on numActive being final. For P slices the second count is 0, so only the first list
    // is read.
    for (size_t list = 0; list < slice_.numActive.size(); list++) {
        for (uint32_t i = 0; i < slice_.numActive[list]; i++) {
            auto& weights = slice_.weights[list][i];
            if (bits_.Flag()) {
                weights[0] = parse();
            } else {
                // An entry without a weight gets 2^denom, a factor of one: a denominator of 5
                // gives 32.
                weights[0] = {static_cast<int16_t>(1 << slice_.luma_log2_weight_denom), 0};
            }
            if (hasChroma && bits_.Flag()) {
                weights[1] = parse();
                weights[2] = parse();
            } else {
                weights[1] = {static_cast<int16_t>(1 << slice_.chroma_log2_weight_denom), 0};
                weights[2] = weights[1];
            }
        }
    }
}

bool VMVAH264Parser::ParseMarking() {
    // Stores the marking commands without carrying them out. Read errors aren't looked at here but
    // at the end of ParseSliceHeader.
    VMVABitReader& bits = bits_;
    if (slice_.isIDR) {
        bits.Flag();  // no_output_of_prior_pics_flag
        slice_.long_term_reference_flag = bits.Flag();
        return true;
    }
    slice_.adaptive_ref_pic_marking_mode_flag = bits.Flag();
    if (!slice_.adaptive_ref_pic_marking_mode_flag) {
        return true;
    }
    // A code of 0 ends the list and isn't stored.
    while (const uint32_t code = bits.Ue()) {
        // Checked before the write, so a stream with too many commands fails instead of running
        // past the array.
        if (slice_.numMarkingOperations == H264_MAX_MARKING_OPERATIONS) {
            return false;
        }
        H264MarkingOperation operation = {.memory_management_control_operation = code};
        // Command 3 has both operands, and the difference comes first in the stream, so these two
        // conditions must keep their order.
        if (code == 1 || code == 3) {
            operation.difference_of_pic_nums_minus1 = bits.Ue();
        }
        if (code == 2 || code == 3 || code == 4 || code == 6) {
            operation.index = bits.Ue();
        }
        slice_.markingOperations[slice_.numMarkingOperations++] = operation;
    }
    return true;
}

bool VMVAH264Parser::ParseSliceHeader(bool isIDR, uint32_t refIdc) {
    // Works on the shared slice_, which still holds the previous slice. Optional fields are
    // therefore reset to the value that applies when the stream leaves them out.
    VMVABitReader& bits = bits_;
    VMVAH264SliceHeader& slice = slice_;
    // Every field is set; of the large arrays only what their counts cover.
    slice.nal_ref_idc = refIdc;
    slice.isIDR = isIDR;
    slice.first_mb_in_slice = bits.Ue(kMaxFrameInMbs - 1);
    slice.slice_type = bits.Ue(kMaxSliceType);
    const uint32_t ppsId = bits.Ue(kMaxPPSId);
    const VMVAH264PPS& pps = ppsTable_[ppsId];
    const VMVAH264SPS& sps = spsTable_[pps.seq_parameter_set_id];
    // The macroblock check needs a usable set, so it comes last. The first macroblock is counted
    // from 0 and must lie inside the picture.
    if (bits.HasFailed() || !sps.frame_mbs_only_flag ||
        slice.first_mb_in_slice >= sps.GetPicSizeInMapUnits()) {
        return false;
    }
    // These point into the parser's tables, so a later set with the same id changes what the slice
    // refers to. Use the slice before parsing on.
    slice.sps = &sps;
    slice.pps = &pps;
    if (sps.separate_colour_plane_flag) {
        bits.U(2);
    }
    // The width comes from the sequence set: log2_max_frame_num_minus4 of 0 means 4 bits. With the
    // wrong set, everything after this would be misread.
    slice.frame_num = bits.U(sps.log2_max_frame_num_minus4 + 4);
    slice.idr_pic_id = isIDR ? bits.Ue(kMaxIDRPicId) : 0;

    slice.pic_order_cnt_lsb = 0;
    if (sps.pic_order_cnt_type == 0) {
        slice.pic_order_cnt_lsb = bits.U(sps.log2_max_pic_order_cnt_lsb_minus4 + 4);
    }
    if (sps.pic_order_cnt_type == 0 ||
        (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag)) {
        if (sps.pic_order_cnt_type == 1) {
            // Signed in the stream, but the unsigned code is as long and the value isn't kept.
            bits.Ue();  // delta_pic_order_cnt[0]
        }
        if (pps.bottom_field_pic_order_in_frame_present_flag) {
            bits.Ue();  // the bottom field's
        }
    }
    slice.redundant_pic_cnt =
        pps.redundant_pic_cnt_present_flag ? bits.Ue(kMaxRedundantPicCount) : 0;

    const H264SliceKind kind = slice.GetKind();
    const bool isB = kind == H264SliceKind::B;
    slice.direct_spatial_mv_pred_flag = isB && bits.Flag();
    // Both counts are cleared so that an intra slice has none and a P slice has no second list.
    slice.numActive = {};
    if (!slice.IsIntra()) {
        const size_t numLists = isB ? 2 : 1;
        const bool isOverridden = bits.Flag();
        for (size_t list = 0; list < numLists; list++) {
            slice.numActive[list] =
                1 + (isOverridden ? bits.Ue() : pps.num_ref_idx_default_active_minus1[list]);
            // Subtracting 1 again also catches a count that wrapped: if the code read were 2^32 -
            // 1, the sum would be 0, and 0 - 1 is again far above the limit.
            if (slice.numActive[list] - 1 >= H264_MAX_ACTIVE_REFERENCES) {
                return false;
            }
        }
        for (size_t list = 0; list < numLists; list++) {
            if (bits.Flag()) {
                return false;  // a reordered list
            }
        }
    }

    slice.hasWeights = false;
    slice.luma_log2_weight_denom = 0;
    slice.chroma_log2_weight_denom = 0;
    // B slices send weights only in mode 1; mode 2 derives them from picture distances and sends
    // none. P and SP slices go by weighted_pred_flag.
    if (isB ? pps.weighted_bipred_idc == 1 : pps.weighted_pred_flag && !slice.IsIntra()) {
        ParseWeights(sps);
    }
    slice.long_term_reference_flag = false;
    slice.adaptive_ref_pic_marking_mode_flag = false;
    slice.numMarkingOperations = 0;
    // Marking commands are present only in slices of reference pictures, those with a nonzero
    // nal_ref_idc.
    if (refIdc != 0 && !ParseMarking()) {
        return false;
    }
    slice.cabac_init_idc =
        pps.entropy_coding_mode_flag && !slice.IsIntra() ? bits.Ue(kMaxCabacInit) : 0;
    slice.slice_qp_delta = bits.Se(INT8_MIN, INT8_MAX);
    slice.sp_for_switch_flag = kind == H264SliceKind::SP && bits.Flag();
    slice.slice_qs_delta =
        kind == H264SliceKind::SP || kind == H264SliceKind::SI ? bits.Se(INT8_MIN, INT8_MAX) : 0;
    slice.disable_deblocking_filter_idc = 0;
    slice.slice_alpha_c0_offset_div2 = 0;
    slice.slice_beta_offset_div2 = 0;
    if (pps.deblocking_filter_control_present_flag) {
        slice.disable_deblocking_filter_idc = bits.Ue(kMaxDeblocking);
        // A value of 1 turns the filter off, and then no offsets are sent; 0 and 2 both have them.
        if (slice.disable_deblocking_filter_idc != 1) {
            slice.slice_alpha_c0_offset_div2 = bits.Se(-kMaxFilterOffset, kMaxFilterOffset);
            slice.slice_beta_offset_div2 = bits.Se(-kMaxFilterOffset, kMaxFilterOffset);
        }
    }
    // Map types 3 to 5 would add one more field at this point of the header, so the position below
    // would be wrong for them.
    if (pps.num_slice_groups_minus1 > 0 && pps.slice_group_map_type >= 3 &&
        pps.slice_group_map_type <= 5) {
        return false;  // groups that change from slice to slice
    }
    // The slice data starts where the header ends, so this has to stay behind the last read.
    slice.dataBitOffset = static_cast<uint32_t>(bits.GetPosition());
    return !bits.HasFailed();
}

// ---- Streams ----------------------------------------------------------------------------------

// Everything but the slices, which the caller hands on.
bool VMVAH264Parser::ParseUnit(std::span<const uint8_t> unit) {
    // The unit must hold at least its header byte; ParseAnnexB drops empty ones beforehand.
    const uint8_t header = unit[0];
    const uint32_t type = header & 0x1F;
    const uint32_t refIdc = header >> 5 & 3;
    const bool isForbiddenSet = (header & 0x80) != 0;
    const auto payload = unit.subspan(1);
    switch (type) {
        case NAL_SLICE:
        case NAL_IDR_SLICE:
        case NAL_AUXILIARY_SLICE:
            bits_.Start(payload);
            // Only type 5 is parsed as IDR, which decides whether idr_pic_id is read and which
            // form the marking has.
            return ParseSliceHeader(type == NAL_IDR_SLICE, refIdc) && !isForbiddenSet;
        case NAL_SEI:
            return !isForbiddenSet;
        case NAL_SPS:
            bits_.StartWhole(payload);
            return ParseSPS() && !isForbiddenSet;
        case NAL_PPS:
            bits_.StartWhole(payload);
            return ParsePPS() && !isForbiddenSet;
        default:
            break;
    }
    const char* const name = GetOtherUnitName(type);
    // One bit per type, so each name is logged once however often the unit occurs: type 9 uses bit
    // 9. The type has 5 bits, so the shift stays below 32.
    if (name && (reportedTypes_ >> type & 1) == 0) {
        reportedTypes_ |= 1U << type;
        Warning("%s\n", name);
    }
    return false;
}

bool VMVAH264Parser::ParseAnnexB(std::span<const uint8_t> data, SliceFn onSlice, void* context) {
    // Collects failures from the whole buffer, so good slices behind a broken unit still reach the
    // callback.
    bool isGood = true;
    size_t at = 0;
    while (at < data.size()) {
        // Only zeros may come before a start code.
        size_t begin = VMVAH264_FindZeros(data, at);
        isGood &= std::all_of(data.begin() + static_cast<ptrdiff_t>(at),
                              data.begin() + static_cast<ptrdiff_t>(begin),
                              [](uint8_t byte) { return byte == 0; });
        // The run may be longer than a start code needs, as extra zeros are allowed in front of
        // it.
        while (begin < data.size() && data[begin] == 0) {
            begin++;
        }
        // Zeros at the end of the data are padding and don't count as an error.
        if (begin == data.size()) {
            break;
        }
        if (data[begin] != 1) {
            isGood = false;
            // Zeros that no 1 follows aren't a start code; the search goes on behind the byte that
            // broke the run.
            at = begin + 1;
            continue;
        }
        begin++;
        // The unit ends where the next zeros begin, so padding between units isn't part of it.
        at = VMVAH264_FindZeros(data, begin);
        if (at == begin) {
            isGood = false;  // an empty unit
            continue;
        }
        const auto unit = data.subspan(begin, at - begin);
        const uint32_t type = unit[0] & 0x1F;
        if (!ParseUnit(unit)) {
            // Sets and SEI units that parse well need nothing more; just slices are handed on.
            isGood = false;
        } else if (type == NAL_SLICE || type == NAL_IDR_SLICE || type == NAL_AUXILIARY_SLICE) {
            // The range given out includes the start code, so the offset moves back and the size
            // grows by the same amount. A unit of 50 bytes at 100 still ends at 150.
            slice_.unitOffset = static_cast<uint32_t>(begin - H264_START_CODE_SIZE);
            slice_.unitSize = static_cast<uint32_t>(unit.size() + H264_START_CODE_SIZE);
            // The callback gets slice_ itself, which the next slice overwrites. A false result
            // marks the data as bad, but the walk goes on.
            isGood &= onSlice(context, slice_);
        }
    }
    return isGood;
}
