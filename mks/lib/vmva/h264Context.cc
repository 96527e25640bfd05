/*
 * Turns one buffer of a stream into one picture for the renderer's decoder. The parser calls
 * AddSlice back, which starts the picture at the first slice and collects a record for each slice
 * it accepts. Submit then settles which image is the target and hands picture, matrices, bitstream
 * and slice records over together. The reference state in the context lives on from call to call,
 * so buffers must come in decoding order, and a picture is marked as a reference only after the
 * renderer has taken it.
 */
#include "mks/lib/vmva/h264Context.h"

#include <algorithm>

#include "lib/log/log.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kNumChosenSlices = 16;
// Streams have a few. Each costs a record, so a guest's buffer mustn't make millions.
constexpr size_t kMaxSlices = 1024;

}  // namespace

struct VMVAH264DecodeContext {
    uint32_t decoder;
    VMVAH264Parser parser;
    VMVAH264Refs refs;

    // The picture that is being read.
    uint32_t lastFirstMb = 0;
    // Overwritten by each accepted slice; what the last one leaves is applied once the picture is
    // decoded.
    H264Marking marking = {};
    DXVA_PicParams_H264 picture = {};
    DXVA_Qmatrix_H264 matrices = {};
    H264FrameList frames;
    H264RefLists lists;
    // Empty means that no picture has begun in this buffer.
    std::vector<DXVA_Slice_H264_Long> slices;

    uint32_t lastChosenSlice = 0;
};

namespace {

// Takes a slice from the parser; false refuses it, but keeps the records that came before. Slices
// must start at macroblock 0 and then rise: 0, 40, 80 pass, while 0, 80, 40 fails at the 40.
bool AddSlice(void* data, const VMVAH264SliceHeader& slice) {
    static uint32_t numDisordered, numUnexpected;
    auto* const context = static_cast<VMVAH264DecodeContext*>(data);
    VMVAH264Refs& refs = context->refs;
    if (context->slices.empty()) {
        if (slice.first_mb_in_slice != 0) {
            LogThrottled(
                &numDisordered,
                "slice_layer_without_partitioning_rbsp: Arbitrary slice order is not supported\n");
            return false;
        }
        // The reference state comes first, as the picture record is built from it; the frame list
        // made here then serves the records of later slices, too.
        VMVAH264Refs_BeginPicture(&refs, slice);
        VMVAH264_BuildPicParams(slice, refs, &context->picture, &context->frames);
        VMVAH264_BuildMatrices(*slice.pps, &context->matrices);
    } else if (slice.frame_num != context->picture.frame_num) {
        LogThrottled(&numUnexpected, "slice_layer_without_partitioning_rbsp: Unexpected frame\n");
        return false;
    } else if (slice.first_mb_in_slice <= context->lastFirstMb) {
        LogThrottled(
            &numDisordered,
            "slice_layer_without_partitioning_rbsp: Arbitrary slice order is not supported\n");
        return false;
    } else if (context->slices.size() == kMaxSlices) {
        return false;
    }
    context->lastFirstMb = slice.first_mb_in_slice;
    VMVAH264Refs_GetMarking(slice, &context->marking);
    VMVAH264Refs_BuildLists(refs, slice, &context->lists);
    VMVAH264_BuildSlice(slice, context->lists, context->frames, &context->slices.emplace_back());
    return true;
}

// The next slice after the last that no reference picture is in. False when there is none.
bool ChooseSlice(VMVAH264DecodeContext* context, uint32_t* slice) {
    const VMVAH264Refs& refs = context->refs;
    // Begins behind the last choice and comes to that one last: after 14 the order is 15, 0, 1 and
    // so on up to 14.
    for (uint32_t i = 1; i <= kNumChosenSlices; i++) {
        *slice = (context->lastChosenSlice + i) % kNumChosenSlices;
        const auto isThere = [&](const VMVAH264Picture& picture) {
            return picture.pictureIndex == *slice;
        };
        if (std::ranges::none_of(refs.shortTerm, isThere) &&
            std::ranges::none_of(refs.longTerm, isThere, &VMVAH264Refs::LongTerm::picture)) {
            context->lastChosenSlice = *slice;
            return true;
        }
    }
    return false;
}

// False when the decoder has refused the picture, which then isn't a reference for later ones.
bool Submit(VMVAH264DecodeContext* context, const VMVAH264Target& target,
            std::span<const uint8_t> data) {
    uint32_t slice = target.slice;
    if (slice == VMVAH264Target::H264_ANY_SLICE && !ChooseSlice(context, &slice)) {
        return false;
    }
    if (slice >= DXVA_PICTURE_INDEX) {
        return false;
    }
    DXVA_PicParams_H264& picture = context->picture;
    picture.CurrPic = static_cast<uint8_t>(slice);
    // Needed before marking: ChooseSlice passes over images by the index that reference pictures
    // carry.
    context->refs.current.pictureIndex = picture.CurrPic;
    // 1920x1088 gives 120 * 68 = 8160.
    const uint32_t numMacroblocks =
        (picture.wFrameWidthInMbsMinus1 + 1U) * (picture.wFrameHeightInMbsMinus1 + 1U);
    const auto& slices = context->slices;
    const std::array<MKSRenderVideoData, 4> buffers = {{
        {VIDEO_BUFFER_PICTURE, &picture, sizeof picture, 0},
        {VIDEO_BUFFER_MATRICES, &context->matrices, sizeof context->matrices, 0},
        {VIDEO_BUFFER_BITSTREAM, data.data(), static_cast<uint32_t>(data.size()), numMacroblocks},
        {VIDEO_BUFFER_SLICES, slices.data(),
         static_cast<uint32_t>(slices.size() * sizeof slices[0]), 0},
    }};
    const auto decode = mksRenderOps.active.VideoDecoderQuery;
    return decode &&
           decode(context->decoder, {target.sid, slice, 0}, buffers, MKS_VIDEO_LONG_SLICES);
}

}  // namespace

VMVAH264DecodeContext* VMVAH264Decode_CreateContext(uint32_t decoder) {
    return new VMVAH264DecodeContext{.decoder = decoder};
}

void VMVAH264Decode_DestroyContext(VMVAH264DecodeContext* context) { delete context; }

bool VMVAH264Decode_DecodeBuffer(VMVAH264DecodeContext* context, const VMVAH264Target& target,
                                 std::span<const uint8_t> data) {
    static uint32_t numRefused;
    context->slices.clear();
    bool isGood = context->parser.ParseAnnexB(data, AddSlice, context);
    // A buffer with nothing but parameter sets, say, is judged by the parser alone and leaves the
    // references untouched.
    if (context->slices.empty()) {
        return isGood;
    }
    if (target.sid != MKS_RENDER_NO_ID) {
        if (Submit(context, target, data)) {
            isGood &= VMVAH264Refs_Mark(&context->refs, context->marking);
        } else {
            LogThrottled(
                &numRefused,
                "VMVAH264Decode_SliceAnnexBMKSVideo: H.264 H/W decoder error or unsupported mode "
                "(did=%d)\n",
                context->decoder);
            isGood = false;
        }
    }
    // Closes what AddSlice began, also for a picture that was refused or only parsed.
    VMVAH264Refs_EndPicture(&context->refs);
    return isGood;
}
