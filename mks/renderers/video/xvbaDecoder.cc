/*
 * Decodes H.264 through the XvBA library into surfaces that it keeps per target image. For each
 * frame StartFrame picks or makes the target's surface, Render turns the guest's DXVA records into
 * driver buffers, and EndFrame submits them, waits for the surface and tells the renderer. The
 * target is the front of the picture list from a successful StartFrame until EndFrame, and
 * `hasTarget_` guards the two later steps. A decoder whose session couldn't be made still exists,
 * but it refuses each frame.
 */
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <list>
#include <vector>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/renderers/video/videoDecoderInt.h"
#include "mks/renderers/video/xvbaLib.h"

namespace {

// ---- Records ----------------------------------------------------------------------------------

struct PictureDescriptor {
    void* past;
    void* future;
    uint32_t profile;
    uint32_t level;
    uint32_t widthInMbs;
    uint32_t heightInMbs;
    uint32_t pictureStructure;
    uint32_t sequenceFlags;
    uint8_t chroma_format_idc;
    uint8_t bit_depth_luma_minus8;
    uint8_t bit_depth_chroma_minus8;
    uint8_t log2_max_frame_num_minus4;
    uint8_t pic_order_cnt_type;
    uint8_t log2_max_pic_order_cnt_lsb_minus4;
    uint8_t num_ref_frames;
    uint8_t reserved0;
    uint32_t pictureFlags;
    uint8_t num_slice_groups_minus1;
    uint8_t slice_group_map_type;
    uint8_t num_ref_idx_l0_active_minus1;
    uint8_t num_ref_idx_l1_active_minus1;
    int8_t pic_init_qp_minus26;
    int8_t pic_init_qs_minus26;
    int8_t chroma_qp_index_offset;
    int8_t second_chroma_qp_index_offset;
    uint16_t slice_group_change_rate_minus1;
    uint16_t reserved1;
    uint32_t frame_num;
    uint32_t frameNumList[16];
    int32_t fieldOrderCounts[2];
    int32_t fieldOrderCountList[16][2];
    uint8_t sliceGroupMap[810];
    uint32_t isIntra;
    uint32_t isReference;
    uint32_t reserved2[14];
};
// The driver reads this record as raw bytes, so its layout must not shift. The size counts two
// 8-byte pointers and the 2 bytes of padding after the 810 of `sliceGroupMap`.
static_assert(sizeof(PictureDescriptor) == 1144);

struct DataControl {
    uint32_t sizeInBits;
    uint32_t offset;
    uint32_t sizeInBytes;
    uint32_t reserved[5];
};
static_assert(sizeof(DataControl) == 32);

// Each flag to its bit.
uint32_t Pack(std::initializer_list<uint32_t> flags) {
    // The first flag lands in bit 0, and any nonzero value counts as 1, so masked bits can be
    // passed as they are: {4, 0, 1} gives 5.
    uint32_t word = 0, bit = 0;
    for (const uint32_t flag : flags) {
        word |= (flag != 0 ? 1U : 0U) << bit++;
    }
    return word;
}

// Fills what the picture parameters tell and clears the rest. The slice fields, `isIntra` and the
// two active reference counts, are set by Render afterwards.
void FillPictureDescriptor(const DXVA_PicParams_H264& p, PictureDescriptor* x) {
    constexpr uint32_t kHighProfile = 3, kLevel51 = 51;
    constexpr uint32_t kTopField = 0, kBottomField = 1, kFrame = 3;
    constexpr uint32_t kLongTerm = 1U << 31;
    const uint32_t bits = p.wBitFields;
    *x = {};
    x->profile = kHighProfile;
    x->level = kLevel51;
    // DXVA stores the size less one: 119 gives 120 macroblocks, which is 1920 pixels.
    x->widthInMbs = p.wFrameWidthInMbsMinus1 + 1U;
    x->heightInMbs = p.wFrameHeightInMbsMinus1 + 1U;
    x->pictureStructure = kFrame;
    if (bits & DXVA_FIELD_PIC) {
        // For a field, the flag bit of CurrPic tells bottom from top.
        x->pictureStructure = p.CurrPic & DXVA_PICTURE_FLAG ? kBottomField : kTopField;
        std::copy_n(p.CurrFieldOrderCnt, 2, x->fieldOrderCounts);
    }
    // The order sets the bits, and the constant 0 holds the place of bit 2. A stream with only
    // frame macroblocks and 8x8 inference gets bits 3 and 5, which is 0x28.
    x->sequenceFlags =
        Pack({bits & DXVA_RESIDUAL_COLOUR_TRANSFORM, p.delta_pic_order_always_zero_flag, 0,
              bits & DXVA_FRAME_MBS_ONLY, bits & DXVA_MBAFF, p.direct_8x8_inference_flag});
    // A chroma format of 0 is raised to 1, which is 4:2:0, the layout of the NV12 surfaces.
    x->chroma_format_idc = static_cast<uint8_t>(std::max(bits >> DXVA_CHROMA_FORMAT_SHIFT & 3, 1U));
    x->bit_depth_luma_minus8 = p.bit_depth_luma_minus8;
    x->bit_depth_chroma_minus8 = p.bit_depth_chroma_minus8;
    x->log2_max_frame_num_minus4 = p.log2_max_frame_num_minus4;
    x->pic_order_cnt_type = p.pic_order_cnt_type;
    x->log2_max_pic_order_cnt_lsb_minus4 = p.log2_max_pic_order_cnt_lsb_minus4;
    x->num_ref_frames = p.num_ref_frames;
    // A two-bit number that goes into two neighbouring flags, low bit first: 2 leaves bit 3 clear
    // and sets bit 4.
    const uint32_t bipred = bits >> DXVA_WEIGHTED_BIPRED_SHIFT & 3;
    x->pictureFlags =
        Pack({p.entropy_coding_mode_flag, p.pic_order_present_flag, bits & DXVA_WEIGHTED_PRED,
              bipred & 1, bipred & 2, p.deblocking_filter_control_present_flag,
              bits & DXVA_CONSTRAINED_INTRA_PRED, p.redundant_pic_cnt_present_flag,
              bits & DXVA_TRANSFORM_8X8});
    x->num_slice_groups_minus1 = p.num_slice_groups_minus1;
    x->slice_group_map_type = p.slice_group_map_type;
    x->pic_init_qp_minus26 = p.pic_init_qp_minus26;
    x->pic_init_qs_minus26 = p.pic_init_qs_minus26;
    x->chroma_qp_index_offset = p.chroma_qp_index_offset;
    x->second_chroma_qp_index_offset = p.second_chroma_qp_index_offset;
    x->slice_group_change_rate_minus1 = p.slice_group_change_rate_minus1;
    x->frame_num = p.frame_num;
    for (size_t i = 0; i < std::size(p.RefFrameList); i++) {
        // An entry with all its index bits set is unused and stays 0. Otherwise the index is kept,
        // with the flag moved to the top bit: index 5 as a long-term reference becomes 0x80000005.
        const uint32_t index = p.RefFrameList[i] & DXVA_PICTURE_INDEX;
        if (index != DXVA_PICTURE_INDEX) {
            x->frameNumList[i] = index | (p.RefFrameList[i] & DXVA_PICTURE_FLAG ? kLongTerm : 0);
        }
    }
    x->isReference = (bits & DXVA_REFERENCE) != 0;
}

// ---- The decoder ------------------------------------------------------------------------------

class XVBADecoder final : public VideoDecoder {
  public:
    // A failure can't be returned from here, so it shows as a null `session_`, which IsThere
    // checks. A context that was made before the session failed is kept for the destructor.
    XVBADecoder(const VideoDecoderConfig& config, const XVBARenderer& renderer)
        : config_(config), renderer_(renderer) {
        XVBACreateContextInput contextInput = {sizeof contextInput, xvba_funcs.display, kXNone};
        XVBAHandleOutput output = {sizeof output, nullptr};
        if (xvba_funcs.XVBACreateContext(&contextInput, &output) != XVBA_SUCCESS) {
            Log("%s_CreateDecoder: Unable to create context.\n", config_.name);
            return;
        }
        context_ = output.handle;
        const XVBADecodeCapability capability = {sizeof capability, XVBA_H264, XVBA_H264_HIGH,
                                                 XVBA_NV12};
        XVBACreateDecodeInput input = {sizeof input, config.width, config.height, context_,
                                       &capability};
        if (xvba_funcs.XVBACreateDecode(&input, &output) != XVBA_SUCCESS) {
            Log("%s_CreateDecoder: Unable to create session.\n", config_.name);
            return;
        }
        session_ = output.handle;
    }
    // Takes things down in the reverse order of their making: buffers and surfaces are destroyed
    // through the session, and the session was made from the context.
    ~XVBADecoder() override {
        DestroyBuffers();
        while (!pictures_.empty()) {
            DestroyPicture(pictures_.begin());
        }
        if (session_) {
            xvba_funcs.XVBADestroyDecode(session_);
        }
        if (context_) {
            xvba_funcs.XVBADestroyContext(context_);
        }
    }

    VMVADecodeMode StartFrame(const VideoCacheKey& target) override {
        if (!IsThere("DecodeStartFrame")) {
            return VMVADecodeMode::None;
        }
        // Drops what a frame without an EndFrame may have left, and keeps Render and EndFrame idle
        // if this start fails.
        DestroyBuffers();
        hasTarget_ = false;
        // The picture that is written goes to the front, so that the oldest are at the end.
        const auto found = std::ranges::find(pictures_, target, &Picture::key);
        if (found != pictures_.end()) {
            // Moves the list node itself, so the picture keeps its surface.
            pictures_.splice(pictures_.begin(), pictures_, found);
        } else if (!CreatePicture(target)) {
            return VMVADecodeMode::None;
        }
        // Both ways lead here with the target at the front.
        XVBAStartPictureInput input = {sizeof input, session_, pictures_.front().surface};
        if (xvba_funcs.XVBAStartDecodePicture(&input) != XVBA_SUCCESS) {
            // The surface isn't kept after a failed start, so the next frame for this key makes a
            // new one.
            DestroyPicture(pictures_.begin());
            return VMVADecodeMode::None;
        }
        hasTarget_ = true;
        // Render reads slice records of the long form, so this is the form to ask for.
        return VMVADecodeMode::LongSlices;
    }

    void Render(std::span<const MKSRenderVideoData> buffers) override {
        if (!hasTarget_) {
            return;
        }
        PictureDescriptor picture = {};
        DXVA_Qmatrix_H264 matrices = {};
        std::span<const uint8_t> bitstream;
        std::vector<uint8_t> filtered;
        size_t offset = 0;
        // Picture parameters get a pass of their own because FillPictureDescriptor clears the
        // whole record. In a single pass, a picture buffer that came after the slices would wipe
        // the slice fields.
        for (const MKSRenderVideoData& buffer : buffers) {
            if (buffer.type == VIDEO_BUFFER_PICTURE && buffer.size >= sizeof(DXVA_PicParams_H264)) {
                DXVA_PicParams_H264 params;
                memcpy(&params, buffer.data, sizeof params);
                // This return comes before the first AddBuffer, so a refused picture adds nothing
                // to the submission.
                if (!VideoPicture_IsDecodable(params, {config_.width, config_.height})) {
                    return;
                }
                FillPictureDescriptor(params, &picture);
            }
        }
        for (const MKSRenderVideoData& buffer : buffers) {
            if (buffer.type == VIDEO_BUFFER_MATRICES) {
                // A short buffer leaves the remaining matrices at zero, and a long one is cut.
                memcpy(&matrices, buffer.data, std::min<size_t>(buffer.size, sizeof matrices));
            } else if (buffer.type == VIDEO_BUFFER_SLICES &&
                       buffer.size >= sizeof(DXVA_Slice_H264_Long)) {
                DXVA_Slice_H264_Long slice;
                // Only the first record of the buffer is read; it stands for the picture in the
                // fields below.
                memcpy(&slice, buffer.data, sizeof slice);
                // Skips the start code: a slice at location 0 has its data copied from byte 3.
                offset = size_t{slice.BSNALunitDataLocation} + kStartCodeSize;
                // H.264 slice types 5 to 9 repeat 0 to 4, so both 2 and 7 count as intra.
                picture.isIntra = slice.slice_type % 5 == kIntraSlice;
                picture.num_ref_idx_l0_active_minus1 = slice.num_ref_idx_l0_active_minus1;
                picture.num_ref_idx_l1_active_minus1 = slice.num_ref_idx_l1_active_minus1;
            } else if (buffer.type == VIDEO_BUFFER_BITSTREAM && buffer.size != 0) {
                // `filtered` is declared outside the loop so that a span into it would last until
                // AddBuffer has copied the bytes.
                bitstream =
                    VideoBitstream_Prepare(buffer, mks.config.vmvaFilterUnsupportedNALU, &filtered);
            }
        }
        // Also covers a missing bitstream, where both are 0. Past this point at least one byte is
        // left, so the subtraction below can't wrap.
        if (offset >= bitstream.size()) {
            return;
        }
        const auto size = static_cast<uint32_t>(bitstream.size());
        // Sizes cover the whole bitstream, whatever the offset. With 1000 bytes and a slice at
        // location 0, the control record says 1000 bytes and 8000 bits, while 997 bytes are
        // copied.
        const DataControl control = {.sizeInBits = size * 8, .sizeInBytes = size};
        AddBuffer(XVBA_BUFFER_PICTURE, &picture, sizeof picture, sizeof picture);
        AddBuffer(XVBA_BUFFER_MATRICES, &matrices, sizeof matrices, sizeof matrices);
        AddBuffer(XVBA_BUFFER_DATA, &bitstream[offset],
                  static_cast<uint32_t>(bitstream.size() - offset), size);
        AddBuffer(XVBA_BUFFER_CONTROL, &control, sizeof control, sizeof control);
    }

    void EndFrame() override {
        if (!IsThere("DecodeEndFrame") || !hasTarget_) {
            return;
        }
        XVBABuffersInput input = {sizeof input, session_, static_cast<uint32_t>(buffers_.size()),
                                  buffers_.data()};
        XVBAHandleInput end = {sizeof end, session_};
        // Each step runs only if the one before succeeded, and a frame without buffers isn't
        // submitted.
        const bool isDecoded = !buffers_.empty() &&
                               xvba_funcs.XVBADecodePicture(&input) == XVBA_SUCCESS &&
                               xvba_funcs.XVBAEndDecodePicture(&end) == XVBA_SUCCESS;
        DestroyBuffers();
        hasTarget_ = false;
        // The reference stays good without a target, since only StartFrame and the destructor
        // change the list.
        const Picture& picture = pictures_.front();
        // The wait comes before the callback, so the renderer isn't told of a surface that is
        // still pending.
        if (isDecoded && WaitFor(picture) && renderer_.OnDecoded) {
            renderer_.OnDecoded(picture.key, GetPicture(picture));
        }
    }

  private:
    static constexpr uint32_t kStartCodeSize = 3;
    static constexpr uint32_t kIntraSlice = 2;

    struct Picture {
        VideoCacheKey key;  // its surface may have gone, and is never looked into here
        void* surface;
    };

    bool IsThere(const char* function) const {
        // One counter for all decoders, so the throttling spans them.
        static uint32_t numLogged;
        if (!session_) {
            WarningThrottled(&numLogged, "%s_%s: Decoder not found.\n", config_.name, function);
        }
        return session_ != nullptr;
    }

    XVBAPicture GetPicture(const Picture& picture) const {
        return {session_, picture.surface, {config_.width, config_.height}};
    }

    bool CreatePicture(const VideoCacheKey& key) {
        // As many as the guest said that it keeps, whatever surfaces it makes for them.
        if (pictures_.size() >= std::clamp(config_.numRenderTargets, 1U, VIDEO_POOL_MAX_SLOTS)) {
            // The last in the list was written longest ago. Its surface goes before the new one is
            // made, so the count stays within the limit; a limit of 0 from the guest works as 1.
            DestroyPicture(std::prev(pictures_.end()));
        }
        XVBACreateSurfaceInput input = {sizeof input, session_, config_.width, config_.height,
                                        XVBA_NV12};
        XVBAHandleOutput output = {sizeof output, nullptr};
        if (xvba_funcs.XVBACreateSurface(&input, &output) != XVBA_SUCCESS) {
            return false;
        }
        pictures_.push_front({key, output.handle});
        return true;
    }

    // The renderer hears first, while the surface still exists and the key is still in the list.
    // Erasing comes last, as it ends the life of `*picture`.
    void DestroyPicture(std::list<Picture>::iterator picture) {
        if (renderer_.OnDestroy) {
            renderer_.OnDestroy(picture->key, GetPicture(*picture));
        }
        xvba_funcs.XVBADestroySurface(picture->surface);
        pictures_.erase(picture);
    }

    // The driver is told `dataSize`, which counts the start code that isn't copied.
    void AddBuffer(uint32_t type, const void* data, uint32_t size, uint32_t dataSize) {
        XVBACreateBuffersInput input = {sizeof input, session_, type, 1};
        XVBAHandleOutput output = {sizeof output, nullptr};
        if (xvba_funcs.XVBACreateDecodeBuffers(&input, &output) != XVBA_SUCCESS || !output.handle) {
            return;
        }
        auto* const buffer = static_cast<XVBABuffer*>(output.handle);
        buffer->dataOffset = 0;
        // The larger of the two sizes has to fit, since `dataSize` can exceed the bytes copied.
        if (buffer->data && std::max(size, dataSize) <= buffer->capacity) {
            memcpy(buffer->data, data, size);
            buffer->dataSize = dataSize;
        }
        // Queued until EndFrame submits the whole list; DestroyBuffers gives it back to the
        // driver.
        buffers_.push_back(buffer);
    }

    void DestroyBuffers() {
        for (XVBABuffer* buffer : buffers_) {
            // Buffers go back one at a time, with the loop variable serving as an array of one.
            XVBABuffersInput input = {sizeof input, session_, 1, &buffer};
            xvba_funcs.XVBADestroyDecodeBuffers(&input);
        }
        buffers_.clear();
    }

    bool WaitFor(const Picture& picture) const {
        // The pauses add up to at least 5002 * 5 us, about 25 ms, before the wait is given up.
        constexpr int kMaxQueries = 5002;
        constexpr useconds_t kPauseUs = 5;
        for (int i = 0; i < kMaxQueries; i++) {
            XVBASyncSurfaceInput input = {sizeof input, session_, picture.surface,
                                          XVBA_QUERY_STATUS};
            XVBASyncSurfaceOutput output = {sizeof output, 0, {}};
            if (xvba_funcs.XVBASyncSurface(&input, &output) != XVBA_SUCCESS) {
                return false;
            }
            // Any status but pending ends the wait as a success; a failed query has already ended
            // it above.
            if (output.status != XVBA_PENDING) {
                return true;
            }
            usleep(kPauseUs);
        }
        Warning("%s_DecodeEndFrame: Unable to sync surface, still pending and timed out.\n",
                config_.name);
        return false;
    }

    const VideoDecoderConfig config_;
    const XVBARenderer renderer_;
    void* context_ = nullptr;
    void* session_ = nullptr;
    std::list<Picture> pictures_;  // newest first
    bool hasTarget_ = false;       // the first of them
    std::vector<XVBABuffer*> buffers_;
};

}  // namespace

// Returns an object even if the driver refused the context or session; its StartFrame then answers
// None. `xvba_funcs` has to be filled before this call, as the constructor already uses it.
std::unique_ptr<VideoDecoder> XVBA_CreateDecoder(const VideoDecoderConfig& config,
                                                 const XVBARenderer& renderer) {
    return std::make_unique<XVBADecoder>(config, renderer);
}
