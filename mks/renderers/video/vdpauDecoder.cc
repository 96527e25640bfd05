/*
 * Decodes H.264 through VDPAU from buffers that use the DXVA structures. For each frame StartFrame
 * clears the state, Render collects picture parameters, scaling lists, slice count and bitstream,
 * and EndFrame tells the target that decoding is over. Render calls the driver only when it was
 * given bitstream data, and by then a picture buffer must have chosen the target. Target and
 * reference frames come from one pool, which the decoder creates and destroys. A failed render, or
 * bitstream without a target, sets hasFailed_ for good.
 */
#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/renderers/video/videoDecoder.h"
#include "mks/renderers/video/videoDecoderInt.h"

namespace {

constexpr uint32_t kMaxReferences = 16;

// Translates entry i of the reference list. A picture the pool can't supply gets
// VDP_INVALID_HANDLE but keeps its flags and counts.
VdpReferenceFrameH264 GetReference(const DXVA_PicParams_H264& p, size_t i, VideoCachePool* pool) {
    const DXVA_PicEntry_H264 entry = p.RefFrameList[i];
    // All index bits set mark an unused entry.
    if ((entry & DXVA_PICTURE_INDEX) == DXVA_PICTURE_INDEX) {
        return {.surface = VDP_INVALID_HANDLE};
    }
    VideoPicture* picture = nullptr;
    VideoCachePool_GetRef(pool, nullptr, entry & DXVA_PICTURE_INDEX, &picture);
    if (picture) {
        picture->BeforeReference();
    }
    // In a reference entry the flag bit means long-term. UsedForReferenceFlags has two bits per
    // entry: for i = 3 the shift is 6, so bit 6 is the top field and bit 7 the bottom one.
    return {.surface = picture ? picture->handle : VDP_INVALID_HANDLE,
            .is_long_term = (entry & DXVA_PICTURE_FLAG) != 0,
            .top_is_reference = (p.UsedForReferenceFlags >> 2 * i & 1) != 0,
            .bottom_is_reference = (p.UsedForReferenceFlags >> 2 * i & 2) != 0,
            .field_order_cnt = {p.FieldOrderCntList[i][0], p.FieldOrderCntList[i][1]},
            .frame_idx = p.FrameNumList[i]};
}

// More than a copy of fields: looking up the references also calls BeforeReference on each picture
// found.
void FillPictureInfo(const DXVA_PicParams_H264& p, VideoCachePool* pool, VdpPictureInfoH264* info) {
    const uint32_t bits = p.wBitFields;
    const auto has = [bits](uint32_t flag) { return static_cast<uint8_t>((bits & flag) != 0); };
    info->field_order_cnt[0] = p.CurrFieldOrderCnt[0];
    info->field_order_cnt[1] = p.CurrFieldOrderCnt[1];
    info->is_reference = has(DXVA_REFERENCE);
    info->frame_num = p.frame_num;
    info->field_pic_flag = has(DXVA_FIELD_PIC);
    // In CurrPic the flag bit marks the bottom field, and it counts only when the picture is a
    // single field.
    info->bottom_field_flag = has(DXVA_FIELD_PIC) && (p.CurrPic & DXVA_PICTURE_FLAG);
    info->num_ref_frames = p.num_ref_frames;
    info->mb_adaptive_frame_field_flag = has(DXVA_MBAFF);
    info->constrained_intra_pred_flag = has(DXVA_CONSTRAINED_INTRA_PRED);
    info->weighted_pred_flag = has(DXVA_WEIGHTED_PRED);
    // A number of two bits, not a flag, so it is shifted down and masked to 0 to 3.
    info->weighted_bipred_idc = bits >> DXVA_WEIGHTED_BIPRED_SHIFT & 3;
    info->frame_mbs_only_flag = has(DXVA_FRAME_MBS_ONLY);
    info->transform_8x8_mode_flag = has(DXVA_TRANSFORM_8X8);
    info->chroma_qp_index_offset = p.chroma_qp_index_offset;
    info->second_chroma_qp_index_offset = p.second_chroma_qp_index_offset;
    info->pic_init_qp_minus26 = p.pic_init_qp_minus26;
    // Capped, so a larger value in the buffer doesn't reach the driver.
    info->num_ref_idx_l0_active_minus1 =
        std::min(p.num_ref_idx_l0_active_minus1, VIDEO_MAX_ACTIVE_MINUS1);
    info->num_ref_idx_l1_active_minus1 =
        std::min(p.num_ref_idx_l1_active_minus1, VIDEO_MAX_ACTIVE_MINUS1);
    info->log2_max_frame_num_minus4 = p.log2_max_frame_num_minus4;
    info->pic_order_cnt_type = p.pic_order_cnt_type;
    info->log2_max_pic_order_cnt_lsb_minus4 = p.log2_max_pic_order_cnt_lsb_minus4;
    info->delta_pic_order_always_zero_flag = p.delta_pic_order_always_zero_flag;
    info->direct_8x8_inference_flag = p.direct_8x8_inference_flag;
    info->entropy_coding_mode_flag = p.entropy_coding_mode_flag;
    info->pic_order_present_flag = p.pic_order_present_flag;
    info->deblocking_filter_control_present_flag = p.deblocking_filter_control_present_flag;
    info->redundant_pic_cnt_present_flag = p.redundant_pic_cnt_present_flag;
    for (size_t i = 0; i < std::size(info->referenceFrames); i++) {
        info->referenceFrames[i] = GetReference(p, i, pool);
    }
}

class VDPAUDecoder final : public VideoDecoder {
  public:
    // The name is kept as a pointer, so the string must outlive the decoder.
    explicit VDPAUDecoder(const VideoDecoderConfig& config)
        : name_(config.name), size_{config.width, config.height} {
        pool_ = VideoCachePool_Create(config.cache, config.numRenderTargets,
                                      VideoPoolFill::OnDemand, {config.width, config.height});
        // The number of references follows the number of render targets within 1 to 16, the most
        // H.264 allows: 0 targets ask for 1, 20 ask for 16.
        const VdpStatus status = vdpau_funcs.decoderCreate(
            vdpau_funcs.device, VDP_DECODER_PROFILE_H264_HIGH, config.width, config.height,
            std::clamp(config.numRenderTargets, 1U, kMaxReferences), &decoder_);
        if (!Check(status, "CreateDecoder", "vdpDecoderCreate")) {
            decoder_ = VDP_INVALID_HANDLE;
        }
    }
    ~VDPAUDecoder() override {
        VideoCachePool_Destroy(pool_);
        if (decoder_ != VDP_INVALID_HANDLE) {
            Check(vdpau_funcs.decoderDestroy(decoder_), "DestroyDecoder", "vdpDecoderDestroy");
        }
    }

    VMVADecodeMode StartFrame(const VideoCacheKey& target) override {
        if (!IsThere("DecodeStartFrame") || hasFailed_) {
            return VMVADecodeMode::None;
        }
        key_ = target;
        // Forgets the last frame's target, so bitstream that comes without a new picture can't be
        // decoded into it.
        target_ = nullptr;
        info_ = {};
        // Render sizes the slice records by the same setting, so the two must agree.
        return mks.config.vmvaEnableShortSlice ? VMVADecodeMode::ShortSlices
                                               : VMVADecodeMode::LongSlices;
    }

    void Render(std::span<const MKSRenderVideoData> buffers) override {
        if (decoder_ == VDP_INVALID_HANDLE || hasFailed_) {
            return;
        }
        const size_t sliceSize = mks.config.vmvaEnableShortSlice ? sizeof(DXVA_Slice_H264_Short)
                                                                 : sizeof(DXVA_Slice_H264_Long);
        std::vector<VdpBitstreamBuffer> bitstreams;
        // One vector per buffer, sized up front and kept until after decoderRender, because
        // prepared data can lie in them and bitstreams holds only pointers.
        std::vector<std::vector<uint8_t>> filtered(buffers.size());
        // Counted afresh in each call, so slice records must come in the same call as their
        // bitstream.
        info_.slice_count = 0;
        for (size_t i = 0; i < buffers.size(); i++) {
            const MKSRenderVideoData& buffer = buffers[i];
            if (buffer.type == VIDEO_BUFFER_PICTURE && buffer.size >= sizeof(DXVA_PicParams_H264)) {
                StartPicture(buffer);
            } else if (buffer.type == VIDEO_BUFFER_MATRICES) {
                // A short buffer leaves the remaining entries zero, and a long one is cut at the
                // size of the struct.
                DXVA_Qmatrix_H264 matrices = {};
                memcpy(&matrices, buffer.data, std::min<size_t>(buffer.size, sizeof matrices));
                // VDPAU takes the scaling lists in raster order.
                VideoScalingLists_ToRaster(matrices, info_.scaling_lists_4x4,
                                           info_.scaling_lists_8x8);
            } else if (buffer.type == VIDEO_BUFFER_SLICES) {
                // Only whole records count: 35 bytes of 10-byte records would make 3 slices.
                info_.slice_count += static_cast<uint32_t>(buffer.size / sliceSize);
            } else if (buffer.type == VIDEO_BUFFER_BITSTREAM && buffer.size != 0) {
                const auto data =
                    VideoBitstream_Prepare(buffer, vdpau_funcs.filtersBitstream, &filtered[i]);
                bitstreams.push_back({.struct_version = VDP_BITSTREAM_BUFFER_VERSION,
                                      .bitstream = data.data(),
                                      .bitstream_bytes = static_cast<uint32_t>(data.size())});
            }
        }
        // Picture and matrices stay in info_ for a later call in the same frame.
        if (bitstreams.empty()) {
            return;
        }
        // The target is tested first, so a null one never gets as far as the driver call.
        hasFailed_ =
            !target_ || !Check(vdpau_funcs.decoderRender(decoder_, target_->handle, &info_,
                                                         static_cast<uint32_t>(bitstreams.size()),
                                                         bitstreams.data()),
                               "DecodeRender", "vdpDecoderRender");
    }

    void EndFrame() override {
        // Pairs with BeforeDecode in StartPicture and passes the same key.
        if (IsThere("DecodeEndFrame") && !hasFailed_ && target_) {
            target_->AfterDecode(key_);
        }
    }

  private:
    // A picture leaves the slices and matrices that came before it.
    void StartPicture(const MKSRenderVideoData& buffer) {
        // Copied out, so the buffer's data needn't be aligned for the struct.
        DXVA_PicParams_H264 picture;
        memcpy(&picture, buffer.data, sizeof picture);
        // Leaves target_ as it was, which is null right after StartFrame; bitstream that follows
        // then counts as a failure.
        if (!VideoPicture_IsDecodable(picture, size_)) {
            return;
        }
        VideoCachePool_BeginFrame(pool_);
        // The references are looked up before this frame's own target is taken from the pool.
        FillPictureInfo(picture, pool_, &info_);
        target_ = VideoCachePool_AcquireTarget(pool_, key_, picture.CurrPic & DXVA_PICTURE_INDEX);
        if (target_) {
            target_->BeforeDecode(key_);
        }
    }

    // The counter is static, so all decoders share one throttle for this warning.
    bool IsThere(const char* function) const {
        static uint32_t numLogged;
        if (decoder_ == VDP_INVALID_HANDLE) {
            WarningThrottled(&numLogged, "%s_%s: Decoder not found.\n", name_, function);
        }
        return decoder_ != VDP_INVALID_HANDLE;
    }

    // The label is built only on failure, and the temporary string lives until VDPAU_Check has
    // returned.
    bool Check(VdpStatus status, const char* function, const char* call) const {
        return status == VDP_STATUS_OK ||
               VDPAU_Check(status, (std::string(name_) + "_" + function).c_str(), call);
    }

    const char* const name_;
    const VideoPictureSize size_;
    VdpDecoder decoder_ = VDP_INVALID_HANDLE;
    VideoCachePool* pool_ = nullptr;
    bool hasFailed_ = false;  // after which it refuses every frame

    // The current frame.
    VideoCacheKey key_;
    // Comes from pool_ and isn't freed here; null until a picture buffer has been accepted.
    VideoPicture* target_ = nullptr;
    VdpPictureInfoH264 info_ = {};
};

}  // namespace

// Returns an object even when the driver refused to create a decoder; its StartFrame then answers
// None.
std::unique_ptr<VideoDecoder> VDPAU_CreateDecoder(const VideoDecoderConfig& config) {
    return std::make_unique<VDPAUDecoder>(config);
}
