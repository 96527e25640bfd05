/*
 * Decodes H.264 through VA-API by rewriting the guest's DXVA records as VA-API's. A frame goes
 * through StartFrame, Render and EndFrame: the first notes where the picture belongs, the second
 * converts the records into driver buffers, and the third submits those together to a surface from
 * the cache pool. Slices name their references by index into the converted picture record, so that
 * record has to be ready before any slice is converted. A decoder that couldn't be set up still
 * exists, but turns frames down with a warning.
 */
#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <vector>

#include "lib/log/log.h"
#include "mks/renderers/video/videoDecoder.h"
#include "mks/renderers/video/videoDecoderInt.h"

namespace {

// ---- Records ----------------------------------------------------------------------------------

constexpr uint32_t kFields = VA_PICTURE_H264_TOP_FIELD | VA_PICTURE_H264_BOTTOM_FIELD;

// Stands for an empty slot, both in the picture's references and in the slices' lists.
VAPictureH264 NoPicture() {
    return {.picture_id = VA_INVALID_SURFACE, .flags = VA_PICTURE_H264_INVALID};
}

VAPictureH264 GetReference(const DXVA_PicParams_H264& p, size_t i, VideoCachePool* pool) {
    const DXVA_PicEntry_H264 entry = p.RefFrameList[i];
    VideoPicture* picture = nullptr;
    // All index bits set mark an unused entry.
    if ((entry & DXVA_PICTURE_INDEX) == DXVA_PICTURE_INDEX) {
        return NoPicture();
    }
    // If the pool yields no picture, the entry still carries its frame number and order counts,
    // but with an invalid surface.
    VideoCachePool_GetRef(pool, nullptr, entry & DXVA_PICTURE_INDEX, &picture);
    if (picture) {
        picture->BeforeReference();
    }
    // Two bits for each reference, top field in the lower one. With flags of 0x2C, reference 0
    // gets 0 (none), reference 1 gets 3 (both fields) and reference 2 gets 2 (bottom only).
    const uint32_t fields = p.UsedForReferenceFlags >> 2 * i & 3;
    // In this list the entry's flag means a long-term reference; in CurrPic and in the slices'
    // lists it means the bottom field.
    uint32_t flags = entry & DXVA_PICTURE_FLAG ? VA_PICTURE_H264_LONG_TERM_REFERENCE
                                               : VA_PICTURE_H264_SHORT_TERM_REFERENCE;
    if (fields == 1 || fields == 2) {  // a frame has neither flag
        flags |= fields == 1 ? VA_PICTURE_H264_TOP_FIELD : VA_PICTURE_H264_BOTTOM_FIELD;
    }
    return {.picture_id = picture ? picture->handle : VA_INVALID_SURFACE,
            .frame_idx = p.FrameNumList[i],
            .flags = flags,
            .TopFieldOrderCnt = p.FieldOrderCntList[i][0],
            .BottomFieldOrderCnt = p.FieldOrderCntList[i][1]};
}

void FillPictureParams(const DXVA_PicParams_H264& p, VideoCachePool* pool,
                       VAPictureParameterBufferH264* va) {
    const uint32_t bits = p.wBitFields;
    const auto has = [bits](uint32_t flag) { return (bits & flag) != 0; };
    *va = {};
    uint32_t flags = has(DXVA_REFERENCE) ? VA_PICTURE_H264_SHORT_TERM_REFERENCE : 0;
    if (has(DXVA_FIELD_PIC)) {
        flags |= p.CurrPic & DXVA_PICTURE_FLAG ? VA_PICTURE_H264_BOTTOM_FIELD
                                               : VA_PICTURE_H264_TOP_FIELD;
    }
    // The surface isn't known yet: StartPicture puts it in once the pool has given a target.
    va->CurrPic = {.picture_id = VA_INVALID_SURFACE,
                   .frame_idx = p.frame_num,
                   .flags = flags,
                   .TopFieldOrderCnt = p.CurrFieldOrderCnt[0],
                   .BottomFieldOrderCnt = p.CurrFieldOrderCnt[1]};
    // Each reference keeps its index, and unused ones leave a gap, because the slices' lists point
    // into this array by position.
    for (size_t i = 0; i < std::size(va->ReferenceFrames); i++) {
        va->ReferenceFrames[i] = GetReference(p, i, pool);
    }
    va->picture_width_in_mbs_minus1 = p.wFrameWidthInMbsMinus1;
    va->picture_height_in_mbs_minus1 = p.wFrameHeightInMbsMinus1;
    va->bit_depth_luma_minus8 = p.bit_depth_luma_minus8;
    va->bit_depth_chroma_minus8 = p.bit_depth_chroma_minus8;
    va->num_ref_frames = p.num_ref_frames;

    auto& sequence = va->seq_fields.bits;
    // The shifted value still has higher flags above it; the two-bit field cuts them off. The same
    // goes for weighted_bipred_idc below.
    sequence.chroma_format_idc = bits >> DXVA_CHROMA_FORMAT_SHIFT;
    sequence.residual_colour_transform_flag = has(DXVA_RESIDUAL_COLOUR_TRANSFORM);
    sequence.frame_mbs_only_flag = has(DXVA_FRAME_MBS_ONLY);
    sequence.mb_adaptive_frame_field_flag = has(DXVA_MBAFF);
    sequence.direct_8x8_inference_flag = p.direct_8x8_inference_flag;
    sequence.MinLumaBiPredSize8x8 = has(DXVA_MIN_LUMA_BIPRED_8X8);
    sequence.log2_max_frame_num_minus4 = p.log2_max_frame_num_minus4;
    sequence.pic_order_cnt_type = p.pic_order_cnt_type;
    sequence.log2_max_pic_order_cnt_lsb_minus4 = p.log2_max_pic_order_cnt_lsb_minus4;
    sequence.delta_pic_order_always_zero_flag = p.delta_pic_order_always_zero_flag;

    va->pic_init_qp_minus26 = p.pic_init_qp_minus26;
    va->pic_init_qs_minus26 = p.pic_init_qs_minus26;
    va->chroma_qp_index_offset = p.chroma_qp_index_offset;
    va->second_chroma_qp_index_offset = p.second_chroma_qp_index_offset;

    auto& picture = va->pic_fields.bits;
    picture.entropy_coding_mode_flag = p.entropy_coding_mode_flag;
    picture.weighted_pred_flag = has(DXVA_WEIGHTED_PRED);
    picture.weighted_bipred_idc = bits >> DXVA_WEIGHTED_BIPRED_SHIFT;
    picture.transform_8x8_mode_flag = has(DXVA_TRANSFORM_8X8);
    picture.field_pic_flag = has(DXVA_FIELD_PIC);
    picture.constrained_intra_pred_flag = has(DXVA_CONSTRAINED_INTRA_PRED);
    picture.pic_order_present_flag = p.pic_order_present_flag;
    picture.deblocking_filter_control_present_flag = p.deblocking_filter_control_present_flag;
    picture.redundant_pic_cnt_present_flag = p.redundant_pic_cnt_present_flag;
    picture.reference_pic_flag = has(DXVA_REFERENCE);
    va->frame_num = p.frame_num;
}

void FillMatrices(const DXVA_Qmatrix_H264& matrices, VAIQMatrixBufferH264* va) {
    *va = {};
    VideoScalingLists_ToRaster(matrices, va->ScalingList4x4, va->ScalingList8x8);
}

VAPictureH264 GetListEntry(const VAPictureParameterBufferH264& picture, DXVA_PicEntry_H264 entry) {
    const size_t index = entry & DXVA_PICTURE_INDEX;
    // This also catches unused entries, whose index lies past the array.
    if (index >= std::size(picture.ReferenceFrames)) {
        return NoPicture();
    }
    VAPictureH264 reference = picture.ReferenceFrames[index];
    if (picture.pic_fields.bits.field_pic_flag) {
        // A reference with both fields has neither flag so far, so the one added here tells the
        // driver which field the slice means. In frame pictures the entry is passed on as it is.
        reference.flags |=
            entry & DXVA_PICTURE_FLAG ? VA_PICTURE_H264_BOTTOM_FIELD : VA_PICTURE_H264_TOP_FIELD;
    }
    return reference;
}

// The weights of a list. Each flag tells whether any of its weights does something.
void FillWeights(const int16_t (&from)[32][3][2], size_t count, uint32_t lumaDenom,
                 uint32_t chromaDenom, uint8_t* hasLuma, int16_t (&lumaWeights)[32],
                 int16_t (&lumaOffsets)[32], uint8_t* hasChroma, int16_t (&chromaWeights)[32][2],
                 int16_t (&chromaOffsets)[32][2]) {
    // A weight of 1 << denominator with an offset of 0 changes nothing: with a denominator of 5,
    // 32 is neutral and 33 sets the flag. The flags only gather, and entries from count on keep
    // the zeros the caller put there.
    for (size_t i = 0; i < count; i++) {
        lumaWeights[i] = from[i][0][0];
        lumaOffsets[i] = from[i][0][1];
        *hasLuma |= lumaOffsets[i] != 0 || lumaWeights[i] != 1 << lumaDenom;
        // Index 0 of the source is luma, so the two chroma planes are at 1 and 2.
        for (size_t c = 0; c < 2; c++) {
            chromaWeights[i][c] = from[i][c + 1][0];
            chromaOffsets[i][c] = from[i][c + 1][1];
            *hasChroma |= chromaOffsets[i][c] != 0 || chromaWeights[i][c] != 1 << chromaDenom;
        }
    }
}

void FillSliceParams(const VAPictureParameterBufferH264& picture, const DXVA_Slice_H264_Long& s,
                     VASliceParameterBufferH264* va) {
    // The bytes 0, 0, 1 in front of each slice, which the driver's offset and size leave out.
    constexpr uint32_t kStartCodeSize = 3;
    // The NAL unit's header byte, which the driver's bit offset counts and the guest's doesn't: 30
    // becomes 38.
    constexpr uint32_t kHeaderBits = 8;
    constexpr uint32_t kMaxDenom = 7;
    static constexpr size_t kMaxReferences = 32;
    enum : uint32_t { kB = 1, kI = 2, kSI = 4 };
    *va = {};
    // A driver may trust both to lie inside the buffer.
    const uint32_t prefix = std::min(kStartCodeSize, s.SliceBytesInBuffer);
    // A slice of 500 bytes at 100 becomes 497 bytes at 103. One of 2 bytes becomes empty, where
    // subtracting a fixed 3 would wrap around to a huge size.
    va->slice_data_offset = s.BSNALunitDataLocation + prefix;
    va->slice_data_size = s.SliceBytesInBuffer - prefix;
    va->slice_data_flag = VA_SLICE_DATA_FLAG_ALL;
    va->slice_data_bit_offset = static_cast<uint16_t>(s.BitOffsetToSliceData + kHeaderBits);
    va->first_mb_in_slice = s.first_mb_in_slice;
    va->slice_type = s.slice_type % 5;
    va->direct_spatial_mv_pred_flag = s.direct_spatial_mv_pred_flag;
    va->cabac_init_idc = s.cabac_init_idc;
    va->slice_qp_delta = s.slice_qp_delta;
    va->disable_deblocking_filter_idc = s.disable_deblocking_filter_idc;
    va->slice_alpha_c0_offset_div2 = s.slice_alpha_c0_offset_div2;
    va->slice_beta_offset_div2 = s.slice_beta_offset_div2;
    // Intra slices have no reference lists, so their counts stay 0 whatever the guest's record
    // says. List 1 below is for B slices alone.
    if (va->slice_type != kI && va->slice_type != kSI) {
        va->num_ref_idx_l0_active_minus1 =
            std::min(s.num_ref_idx_l0_active_minus1, VIDEO_MAX_ACTIVE_MINUS1);
    }
    if (va->slice_type == kB) {
        va->num_ref_idx_l1_active_minus1 =
            std::min(s.num_ref_idx_l1_active_minus1, VIDEO_MAX_ACTIVE_MINUS1);
    }

    // 7 is the most that H.264 allows. The limit also keeps the shift in FillWeights valid and its
    // neutral weight at 128 or less.
    const uint32_t lumaDenom = std::min<uint32_t>(s.luma_log2_weight_denom, kMaxDenom);
    const uint32_t chromaDenom = std::min<uint32_t>(s.chroma_log2_weight_denom, kMaxDenom);
    va->luma_log2_weight_denom = static_cast<uint8_t>(lumaDenom);
    va->chroma_log2_weight_denom = static_cast<uint8_t>(chromaDenom);
    // Turns the "minus 1" form into a count, held to the 32 entries of the arrays: 0 gives 1 and
    // 31 gives 32.
    const auto count = [](size_t activeMinus1) {
        return std::min(activeMinus1 + 1, kMaxReferences);
    };
    FillWeights(s.Weights[0], count(va->num_ref_idx_l0_active_minus1), lumaDenom, chromaDenom,
                &va->luma_weight_l0_flag, va->luma_weight_l0, va->luma_offset_l0,
                &va->chroma_weight_l0_flag, va->chroma_weight_l0, va->chroma_offset_l0);
    FillWeights(s.Weights[1], count(va->num_ref_idx_l1_active_minus1), lumaDenom, chromaDenom,
                &va->luma_weight_l1_flag, va->luma_weight_l1, va->luma_offset_l1,
                &va->chroma_weight_l1_flag, va->chroma_weight_l1, va->chroma_offset_l1);
    // The whole lists are converted, not just the active part, so that unused entries are marked
    // as invalid instead of naming surface 0.
    for (size_t i = 0; i < kMaxReferences; i++) {
        va->RefPicList0[i] = GetListEntry(picture, s.RefPicList[0][i]);
        va->RefPicList1[i] = GetListEntry(picture, s.RefPicList[1][i]);
    }
}

// ---- The decoder ------------------------------------------------------------------------------

class VAAPIDecoder final : public VideoDecoder {
  public:
    // A failure is only remembered in isUsable_. The handles have their invalid values before
    // Create runs, so the destructor can tell how far it got.
    VAAPIDecoder(VADisplay display, const VideoDecoderConfig& config)
        : display_(display), name_(config.name), size_{config.width, config.height} {
        isUsable_ = Create(config);
    }
    // The context was made from the configuration and goes before it. Handles that were never made
    // are skipped.
    ~VAAPIDecoder() override {
        DestroyBuffers();
        VideoCachePool_Destroy(pool_);
        if (context_ != VA_INVALID_ID) {
            vaapi_funcs.vaDestroyContext(display_, context_);
        }
        if (config_ != VA_INVALID_ID) {
            vaapi_funcs.vaDestroyConfig(display_, config_);
        }
    }

    VMVADecodeMode StartFrame(const VideoCacheKey& target) override {
        if (!isUsable_) {
            ReportMissing("DecodeStartFrame");
            return VMVADecodeMode::None;
        }
        // Drops what is left of a frame that was begun but never ended.
        DestroyBuffers();
        key_ = target;
        // Stays null until Render meets a decodable picture record; without one EndFrame submits
        // nothing.
        target_ = nullptr;
        // Asks for the long slice records, the form that RenderBuffer reads.
        return VMVADecodeMode::LongSlices;
    }

    void Render(std::span<const MKSRenderVideoData> buffers) override {
        if (!isUsable_) {
            return;
        }
        // The guest may put its buffers in any order, so picture records are converted in a pass
        // of their own, before a slice needs their references.
        for (const MKSRenderVideoData& buffer : buffers) {
            if (buffer.type == VIDEO_BUFFER_PICTURE && buffer.size >= sizeof picture_) {
                StartPicture(buffer);
            }
        }
        for (const MKSRenderVideoData& buffer : buffers) {
            // The first buffer that can't be made ends the pass; those made before it stay in
            // buffers_ until they are destroyed.
            if (!RenderBuffer(buffer)) {
                return;
            }
        }
    }

    void EndFrame() override {
        if (!isUsable_) {
            ReportMissing("DecodeEndFrame");
            return;
        }
        if (target_) {
            bool isGood = vaapi_funcs.vaBeginPicture(display_, context_, target_->handle) ==
                          VA_STATUS_SUCCESS;
            if (isGood) {
                isGood = vaapi_funcs.vaRenderPicture(display_, context_, buffers_.data(),
                                                     static_cast<int>(buffers_.size())) ==
                         VA_STATUS_SUCCESS;
            }
            // Using &= and not && means that this call is made in any case, so a picture that was
            // begun is also ended when rendering failed.
            isGood &= vaapi_funcs.vaEndPicture(display_, context_) == VA_STATUS_SUCCESS;
            if (isGood) {
                // Reached only if all three calls succeeded; otherwise the target isn't reported
                // as decoded.
                target_->AfterDecode(key_);
            } else {
                // One counter for all decoders, so they share the limit on messages.
                static uint32_t numLogged;
                LogThrottled(&numLogged, "%s_DecodeEndFrame: Failed to decode video\n", name_);
            }
        }
        DestroyBuffers();
    }

  private:
    // The order matters: the context needs the configuration and the surfaces of a filled pool. On
    // failure, what was already made is left for the destructor.
    bool Create(const VideoDecoderConfig& config) {
        VAConfigAttrib format = {.type = VAConfigAttribRTFormat};
        if (vaapi_funcs.vaGetConfigAttributes(display_, VAProfileH264High, VAEntrypointVLD, &format,
                                              1) != VA_STATUS_SUCCESS) {
            return false;
        }
        // The driver answers with a mask of all formats it can render to; it is narrowed to the
        // one wanted before the configuration is made.
        if ((format.value & VA_RT_FORMAT_YUV420) == 0) {
            Log("%s_CreateDecoder: Render target format is not YUV420\n", name_);
            return false;
        }
        format.value = VA_RT_FORMAT_YUV420;
        if (vaapi_funcs.vaCreateConfig(display_, VAProfileH264High, VAEntrypointVLD, &format, 1,
                                       &config_) != VA_STATUS_SUCCESS) {
            // Whatever the failed call may have left here must not reach vaDestroyConfig. The
            // context is treated likewise below.
            config_ = VA_INVALID_ID;
            return false;
        }
        // The pool has to hold all its pictures from the start, as their surfaces are handed over
        // when the context is created.
        pool_ = VideoCachePool_Create(config.cache, config.numRenderTargets, VideoPoolFill::AtOnce,
                                      {config.width, config.height});
        if (!pool_) {
            Log("%s_CreateDecoder: Unable to create picture cache.\n", name_);
            return false;
        }
        std::vector<VASurfaceID> surfaces;
        for (const VideoPicture* const picture : VideoCachePool_GetObjects(pool_)) {
            surfaces.push_back(picture->handle);
        }
        if (vaapi_funcs.vaCreateContext(display_, config_, static_cast<int>(config.width),
                                        static_cast<int>(config.height), VA_PROGRESSIVE,
                                        surfaces.data(), static_cast<int>(surfaces.size()),
                                        &context_) != VA_STATUS_SUCCESS) {
            Log("%s_CreateDecoder: Unable to create context.\n", name_);
            context_ = VA_INVALID_ID;
            return false;
        }
        return true;
    }

    void ReportMissing(const char* function) const {
        static uint32_t numLogged;
        WarningThrottled(&numLogged, "%s_%s: Decoder not found.\n", name_, function);
    }

    // The slices' records refer to the picture's, wherever they are.
    void StartPicture(const MKSRenderVideoData& buffer) {
        // Copied out because the guest's data needn't be aligned, and so that the values checked
        // are the very ones used.
        DXVA_PicParams_H264 picture;
        memcpy(&picture, buffer.data, sizeof picture);
        // A record that is turned down leaves target_ as it was, null for a new frame.
        if (!VideoPicture_IsDecodable(picture, size_)) {
            return;
        }
        VideoCachePool_BeginFrame(pool_);
        // References are looked up before the target is acquired, so no lookup can come upon the
        // picture that this frame is about to fill.
        FillPictureParams(picture, pool_, &picture_);
        target_ = VideoCachePool_AcquireTarget(pool_, key_, picture.CurrPic & DXVA_PICTURE_INDEX);
        if (target_) {
            picture_.CurrPic.picture_id = target_->handle;
            target_->BeforeDecode(key_);
        }
    }

    // False only if the driver refused a buffer; types that aren't known are skipped as a success.
    bool RenderBuffer(const MKSRenderVideoData& buffer) {
        switch (buffer.type) {
            case VIDEO_BUFFER_PICTURE:
                // Sends the record that StartPicture converted, with the target's surface in it,
                // and not the guest's bytes.
                return CreateBuffer(VAPictureParameterBufferType, sizeof picture_, 1, &picture_);
            case VIDEO_BUFFER_MATRICES: {
                DXVA_Qmatrix_H264 matrices = {};
                // A short record leaves the remaining entries 0, and a long one is cut.
                memcpy(&matrices, buffer.data, std::min<size_t>(buffer.size, sizeof matrices));
                VAIQMatrixBufferH264 va;
                FillMatrices(matrices, &va);
                return CreateBuffer(VAIQMatrixBufferType, sizeof va, 1, &va);
            }
            case VIDEO_BUFFER_SLICES: {
                // An incomplete record at the end is dropped by the division. With no records at
                // all, CreateBuffer returns before it touches the data.
                slices_.resize(buffer.size / sizeof(DXVA_Slice_H264_Long));
                const auto* const bytes = static_cast<const uint8_t*>(buffer.data);
                for (size_t i = 0; i < slices_.size(); i++) {
                    DXVA_Slice_H264_Long slice;
                    // Copied one by one, as the guest's records needn't be aligned for direct
                    // access.
                    memcpy(&slice, bytes + i * sizeof slice, sizeof slice);
                    FillSliceParams(picture_, slice, &slices_[i]);
                }
                return CreateBuffer(VASliceParameterBufferType, sizeof slices_[0], slices_.size(),
                                    slices_.data());
            }
            case VIDEO_BUFFER_BITSTREAM: {
                // The result may lie in filtered_, so that vector must stay unchanged until the
                // buffer is made. The cast below is there because vaCreateBuffer takes a pointer
                // to data that isn't const.
                const auto data =
                    VideoBitstream_Prepare(buffer, vaapi_funcs.filtersBitstream, &filtered_);
                // The driver copies it.
                return CreateBuffer(VASliceDataBufferType, data.size(), 1,
                                    const_cast<uint8_t*>(data.data()));
            }
            default:
                return true;
        }
    }

    bool CreateBuffer(VABufferType type, size_t size, size_t count, void* data) {
        // Nothing to send isn't a failure, so Render goes on with the next buffer.
        if (size == 0 || count == 0) {
            return true;
        }
        VABufferID id;
        if (vaapi_funcs.vaCreateBuffer(display_, context_, type, static_cast<uint32_t>(size),
                                       static_cast<uint32_t>(count), data,
                                       &id) != VA_STATUS_SUCCESS) {
            static uint32_t numLogged;
            LogThrottled(&numLogged, "%s_DecodeRender: Failed to create buffer\n", name_);
            return false;
        }
        // The order here is the order in which vaRenderPicture gets them; DestroyBuffers gives
        // them back.
        buffers_.push_back(id);
        return true;
    }

    // Clearing the list makes it fine to call this again, as happens when EndFrame is followed by
    // StartFrame or the destructor.
    void DestroyBuffers() {
        for (const VABufferID id : buffers_) {
            vaapi_funcs.vaDestroyBuffer(display_, id);
        }
        buffers_.clear();
    }

    const VADisplay display_;
    const char* const name_;
    // What the guest's picture records are checked against, as the surfaces and the context were
    // made for this size.
    const VideoPictureSize size_;
    bool isUsable_ = false;
    VAConfigID config_ = VA_INVALID_ID;
    VAContextID context_ = VA_INVALID_ID;
    VideoCachePool* pool_ = nullptr;

    // The current frame.
    VideoCacheKey key_;
    // Belongs to the pool, and is kept after EndFrame until the next StartFrame resets it.
    VideoPicture* target_ = nullptr;
    // Kept between calls of Render, so slices may arrive in a later call than their picture
    // record.
    VAPictureParameterBufferH264 picture_ = {};
    std::vector<VABufferID> buffers_;
    std::vector<VASliceParameterBufferH264> slices_;  // kept from frame to frame
    std::vector<uint8_t> filtered_;
};

}  // namespace

std::unique_ptr<VideoDecoder> VAAPI_CreateDecoder(VADisplay display,
                                                  const VideoDecoderConfig& config) {
    // The result is never null: a caller learns of a failed setup when StartFrame answers with
    // VMVADecodeMode::None.
    return std::make_unique<VAAPIDecoder>(display, config);
}
