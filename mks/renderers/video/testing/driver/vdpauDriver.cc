// A driver for libvdpau that decodes H.264 in software, for tests on hosts without a GPU.
#include <X11/Xlib.h>
#include <vdpau/vdpau.h>
#include <vdpau/vdpau_x11.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

#include "mks/renderers/video/testing/driver/locked.h"
#include "mks/renderers/video/testing/driver/softDecoder.h"

namespace {

// Rows are tight, and each pixel is a 0xAARRGGBB value as SoftPicture_ToRGB returns it.
struct Output {
    uint32_t width;
    uint32_t height;
    std::vector<uint32_t> pixels;
};

// All kinds of objects take their ids from one counter, so a handle of the wrong kind isn't found
// in a map instead of naming another object. Each decoder holds a stream of its own.
struct Device {
    uint32_t nextId = 1;
    std::map<uint32_t, SoftPicture> pictures;
    std::map<uint32_t, Output> outputs;
    std::map<uint32_t, SoftDecoder> decoders;
    std::map<uint32_t, VdpColor> mixers;
};
// Calls on surfaces, decoders and mixers pass a handle but no device, so the state has to be
// global. A process has this one device, however often it creates one.
Device device;

const char* GetErrorString(VdpStatus) { return "a driver for tests refuses"; }
VdpStatus GetInformationString(const char** text) {
    *text = "a driver for tests";
    return VDP_STATUS_OK;
}
VdpStatus GetApiVersion(uint32_t* version) {
    *version = VDPAU_VERSION;
    return VDP_STATUS_OK;
}
VdpStatus DestroyDevice(VdpDevice) {
    // Drops the remaining objects along with their packets, and ids start at 1 again.
    device = {};
    return VDP_STATUS_OK;
}

// ---- Pictures ----------------------------------------------------------------------------------

VdpStatus CreatePicture(VdpDevice, VdpChromaType type, uint32_t width, uint32_t height,
                        VdpVideoSurface* id) {
    // The pixels are kept as NV12, which can't hold any other chroma type. Refused before an id is
    // used up.
    if (type != VDP_CHROMA_TYPE_420) {
        return VDP_STATUS_INVALID_CHROMA_TYPE;
    }
    *id = device.nextId++;
    SoftPicture& picture = device.pictures[*id];
    // Rounded up to even sizes, since two rows and two columns share a chroma sample: 853 becomes
    // 854.
    picture.width = (width + 1) & ~1U;
    picture.height = (height + 1) & ~1U;
    picture.nv12.resize(size_t{picture.width} * picture.height * 3 / 2);
    return VDP_STATUS_OK;
}
// libvdpau's tracing (VDPAU_TRACE=1) asks for this and for a decoder's parameters.
VdpStatus GetPictureParameters(VdpVideoSurface id, VdpChromaType* type, uint32_t* width,
                               uint32_t* height) {
    const SoftPicture& picture = device.pictures[id];
    *type = VDP_CHROMA_TYPE_420;
    *width = picture.width;
    *height = picture.height;
    return VDP_STATUS_OK;
}
VdpStatus DestroyPicture(VdpVideoSurface id) {
    // An unknown id erases nothing and is reported. The packet stays with its decoder, where later
    // pictures may need it as a reference.
    return device.pictures.erase(id) != 0 ? VDP_STATUS_OK : VDP_STATUS_INVALID_HANDLE;
}

// Decoders look a picture up by its number, so any of them may have made it.
SoftPicture* Finish(VdpVideoSurface id) {
    const auto found = device.pictures.find(id);
    // Null tells GetPictureBits and Mix to refuse the handle.
    if (found == device.pictures.end()) {
        return nullptr;
    }
    for (const auto& [unused, decoder] : device.decoders) {
        decoder.Finish(&found->second);
    }
    return &found->second;
}

VdpStatus GetPictureBits(VdpVideoSurface id, VdpYCbCrFormat format, void* const* planes,
                         const uint32_t* pitches) {
    const SoftPicture* const picture = Finish(id);
    if (!picture || format != VDP_YCBCR_FORMAT_NV12) {
        return VDP_STATUS_INVALID_HANDLE;
    }
    const uint8_t* from = picture->nv12.data();
    // Luma and chroma lie one after the other in nv12, so one loop walks both. With 720 rows of
    // luma it runs to 1080, and row 720 becomes row 0 of the second plane. The source moves on by
    // its width, the target by the caller's pitch.
    for (uint32_t row = 0; row < picture->height * 3 / 2; row++, from += picture->width) {
        const bool isChroma = row >= picture->height;
        const size_t place = isChroma ? row - picture->height : row;
        memcpy(static_cast<uint8_t*>(planes[isChroma]) + place * pitches[isChroma], from,
               picture->width);
    }
    return VDP_STATUS_OK;
}

// ---- Decoders ----------------------------------------------------------------------------------

VdpStatus QueryDecoder(VdpDevice, VdpDecoderProfile profile, VdpBool* isSupported, uint32_t* level,
                       uint32_t* macroblocks, uint32_t* width, uint32_t* height) {
    *isSupported = profile == VDP_DECODER_PROFILE_H264_HIGH;
    *level = VDP_DECODER_LEVEL_H264_5_1;
    *macroblocks = 65536;
    *width = *height = 4096;
    return VDP_STATUS_OK;
}
VdpStatus CreateDecoder(VdpDevice, VdpDecoderProfile, uint32_t, uint32_t, uint32_t maxReferences,
                        VdpDecoder* id) {
    // H.264 allows 16 reference frames at most, and the picture record has places for no more.
    if (maxReferences > 16) {
        return VDP_STATUS_INVALID_VALUE;
    }
    *id = device.nextId++;
    // The lookup alone creates the entry, a decoder with no packets yet.
    device.decoders[*id];
    return VDP_STATUS_OK;
}
VdpStatus GetDecoderParameters(VdpDecoder, VdpDecoderProfile* profile, uint32_t* width,
                               uint32_t* height) {
    *profile = VDP_DECODER_PROFILE_H264_HIGH;
    *width = *height = 0;
    return VDP_STATUS_OK;
}
VdpStatus DestroyDecoder(VdpDecoder id) {
    // Pictures are decoded only when they are looked at, and the packets for that go away with the
    // decoder. Those still waiting have to be finished before the erase.
    for (auto& [unused, picture] : device.pictures) {
        device.decoders[id].Finish(&picture);
    }
    device.decoders.erase(id);
    return VDP_STATUS_OK;
}

VdpStatus Decode(VdpDecoder id, VdpVideoSurface target, const VdpPictureInfo* record,
                 uint32_t count, const VdpBitstreamBuffer* buffers) {
    const auto found = device.pictures.find(target);
    // The API passes the record without its type. Taking it for the H.264 one fits the single
    // profile that QueryDecoder reports as supported.
    const auto& v = *reinterpret_cast<const VdpPictureInfoH264*>(record);
    if (found == device.pictures.end() || v.slice_count == 0) {
        return VDP_STATUS_INVALID_HANDLE;
    }
    // An unused place holds VDP_INVALID_HANDLE. The surfaces are only checked for existence, since
    // libavcodec keeps the references itself while it replays the stream. The checks come before
    // Add, so a refused picture doesn't get into the stream.
    for (const VdpReferenceFrameH264& frame : v.referenceFrames) {
        if (frame.surface != VDP_INVALID_HANDLE && !device.pictures.contains(frame.surface)) {
            return VDP_STATUS_INVALID_HANDLE;
        }
    }
    SoftPicture& picture = found->second;
    DXVA_PicParams_H264 p = {};
    // VDPAU's record has no size, so it comes from the surface, rounded up to whole macroblocks:
    // 1080 rows give (1080 + 15) / 16 - 1 = 67, which means 68 rows of macroblocks.
    p.wFrameWidthInMbsMinus1 = static_cast<uint16_t>((picture.width + 15) / 16 - 1);
    p.wFrameHeightInMbsMinus1 = static_cast<uint16_t>((picture.height + 15) / 16 - 1);
    p.num_ref_frames = v.num_ref_frames;
    // The 1 is the chroma format 4:2:0, the only one that CreatePicture accepts.
    p.wBitFields = static_cast<uint16_t>(
        1 << DXVA_CHROMA_FORMAT_SHIFT | v.weighted_bipred_idc << DXVA_WEIGHTED_BIPRED_SHIFT |
        (v.weighted_pred_flag ? DXVA_WEIGHTED_PRED : 0) |
        (v.frame_mbs_only_flag ? DXVA_FRAME_MBS_ONLY : 0) |
        (v.transform_8x8_mode_flag ? DXVA_TRANSFORM_8X8 : 0) |
        (v.constrained_intra_pred_flag ? DXVA_CONSTRAINED_INTRA_PRED : 0));
    p.chroma_qp_index_offset = v.chroma_qp_index_offset;
    p.second_chroma_qp_index_offset = v.second_chroma_qp_index_offset;
    p.pic_init_qp_minus26 = v.pic_init_qp_minus26;
    p.num_ref_idx_l0_active_minus1 = v.num_ref_idx_l0_active_minus1;
    p.num_ref_idx_l1_active_minus1 = v.num_ref_idx_l1_active_minus1;
    p.log2_max_frame_num_minus4 = v.log2_max_frame_num_minus4;
    p.pic_order_cnt_type = v.pic_order_cnt_type;
    p.log2_max_pic_order_cnt_lsb_minus4 = v.log2_max_pic_order_cnt_lsb_minus4;
    p.delta_pic_order_always_zero_flag = v.delta_pic_order_always_zero_flag;
    p.direct_8x8_inference_flag = v.direct_8x8_inference_flag;
    p.entropy_coding_mode_flag = v.entropy_coding_mode_flag;
    p.pic_order_present_flag = v.pic_order_present_flag;
    p.deblocking_filter_control_present_flag = v.deblocking_filter_control_present_flag;
    p.redundant_pic_cnt_present_flag = v.redundant_pic_cnt_present_flag;
    DXVA_Qmatrix_H264 matrices;
    // Fills the whole record, which has no values before, and turns the lists from raster order
    // into the order that Add expects.
    SoftDecoder_ToZigZag(v.scaling_lists_4x4, v.scaling_lists_8x8, &matrices);
    std::vector<uint8_t> units;
    // A picture may come in several pieces, which are joined in order. Nothing is put between
    // them: callers of VDPAU send the start codes themselves, unlike those of libva.
    for (uint32_t i = 0; i < count; i++) {
        const auto* const data = static_cast<const uint8_t*>(buffers[i].bitstream);
        units.insert(units.end(), data, data + buffers[i].bitstream_bytes);
    }
    // Gives the picture its number in this decoder's stream. The pixels follow when Finish is
    // called for it, so errors in the stream don't show in the result of this call.
    device.decoders[id].Add(p, matrices, units, &picture);
    return VDP_STATUS_OK;
}

// ---- The mixer ---------------------------------------------------------------------------------

VdpStatus CreateMixer(VdpDevice, uint32_t, const VdpVideoMixerFeature*, uint32_t,
                      const VdpVideoMixerParameter*, void const* const*, VdpVideoMixer* id) {
    *id = device.nextId++;
    // The entry only lets DestroyMixer tell a known id from an unknown one; Mix doesn't look at
    // the mixer.
    device.mixers[*id];
    return VDP_STATUS_OK;
}
VdpStatus DestroyMixer(VdpVideoMixer id) {
    return device.mixers.erase(id) != 0 ? VDP_STATUS_OK : VDP_STATUS_INVALID_HANDLE;
}

// Converts the current picture to RGB and scales it into the output. The parameters without names,
// such as the background, the neighbouring fields and the layers, have no effect.
VdpStatus Mix(VdpVideoMixer, VdpOutputSurface, VdpRect const*, VdpVideoMixerPictureStructure,
              uint32_t, VdpVideoSurface const*, VdpVideoSurface current, uint32_t,
              VdpVideoSurface const*, VdpRect const* from, VdpOutputSurface outputId,
              VdpRect const* to, VdpRect const*, uint32_t, VdpLayer const*) {
    const SoftPicture* const picture = Finish(current);
    const auto output = device.outputs.find(outputId);
    if (!picture || output == device.outputs.end()) {
        return VDP_STATUS_INVALID_HANDLE;
    }
    const VdpRect whole = {0, 0, picture->width, picture->height};
    const VdpRect& src = from ? *from : whole;
    // Only the loops are clipped to the output. The scale still uses the full rectangle, so a
    // picture that sticks out is cut off and not squeezed.
    for (uint32_t y = to->y0; y < std::min(to->y1, output->second.height); y++) {
        for (uint32_t x = to->x0; x < std::min(to->x1, output->second.width); x++) {
            // Takes the nearest pixel: 1280 columns shown in 640 read column 200 for the 100th
            // after x0. An empty target rectangle never gets here, so the divisors aren't 0.
            // Pixels outside the rectangle keep their values.
            output->second.pixels[size_t{y} * output->second.width + x] = SoftPicture_ToRGB(
                *picture, src.x0 + (x - to->x0) * (src.x1 - src.x0) / (to->x1 - to->x0),
                src.y0 + (y - to->y0) * (src.y1 - src.y0) / (to->y1 - to->y0));
        }
    }
    return VDP_STATUS_OK;
}

VdpStatus CreateOutput(VdpDevice, VdpRGBAFormat, uint32_t width, uint32_t height,
                       VdpOutputSurface* id) {
    *id = device.nextId++;
    // Starts out as zeros, which is what GetOutputBits returns for places that no Mix has covered.
    // The format isn't looked at; pixels are 4 bytes in any case.
    device.outputs[*id] = {width, height, std::vector<uint32_t>(size_t{width} * height)};
    return VDP_STATUS_OK;
}
VdpStatus DestroyOutput(VdpOutputSurface id) {
    return device.outputs.erase(id) != 0 ? VDP_STATUS_OK : VDP_STATUS_INVALID_HANDLE;
}
VdpStatus GetOutputBits(VdpOutputSurface id, VdpRect const* rect, void* const* planes,
                        uint32_t const* pitches) {
    const auto found = device.outputs.find(id);
    if (found == device.outputs.end()) {
        return VDP_STATUS_INVALID_HANDLE;
    }
    const Output& output = found->second;
    const VdpRect whole = {0, 0, output.width, output.height};
    const VdpRect& src = rect ? *rect : whole;
    // The first row of the rectangle goes to the start of the caller's plane: with y0 = 10, row 10
    // is written at offset 0 and row 11 one pitch further.
    for (uint32_t y = src.y0; y < src.y1; y++) {
        memcpy(static_cast<uint8_t*>(planes[0]) + size_t{y - src.y0} * pitches[0],
               &output.pixels[size_t{y} * output.width + src.x0], size_t{src.x1 - src.x0} * 4);
    }
    return VDP_STATUS_OK;
}

// VDPAU hands functions out as void*, and the caller casts each to the type that belongs to its
// id. The pointer is to the locked form, so calls from outside take driverLock while calls between
// the functions here don't.
template <auto kFunction>
void* GetEntry() {
    return reinterpret_cast<void*>(kLocked<kFunction>);
}

VdpStatus GetProcAddress(VdpDevice, VdpFuncId id, void** address) {
    // Built at the first call and only read afterwards, so lookups need no lock; C++ makes other
    // threads wait while it is built. A function that isn't listed, such as those of the
    // presentation queue, can't be reached by callers.
    static const std::map<VdpFuncId, void*> kFunctions = {
        {VDP_FUNC_ID_GET_ERROR_STRING, GetEntry<GetErrorString>()},
        {VDP_FUNC_ID_GET_API_VERSION, GetEntry<GetApiVersion>()},
        {VDP_FUNC_ID_GET_INFORMATION_STRING, GetEntry<GetInformationString>()},
        {VDP_FUNC_ID_DEVICE_DESTROY, GetEntry<DestroyDevice>()},
        {VDP_FUNC_ID_VIDEO_SURFACE_CREATE, GetEntry<CreatePicture>()},
        {VDP_FUNC_ID_VIDEO_SURFACE_DESTROY, GetEntry<DestroyPicture>()},
        {VDP_FUNC_ID_VIDEO_SURFACE_GET_BITS_Y_CB_CR, GetEntry<GetPictureBits>()},
        {VDP_FUNC_ID_DECODER_QUERY_CAPABILITIES, GetEntry<QueryDecoder>()},
        {VDP_FUNC_ID_DECODER_CREATE, GetEntry<CreateDecoder>()},
        {VDP_FUNC_ID_VIDEO_SURFACE_GET_PARAMETERS, GetEntry<GetPictureParameters>()},
        {VDP_FUNC_ID_DECODER_GET_PARAMETERS, GetEntry<GetDecoderParameters>()},
        {VDP_FUNC_ID_DECODER_DESTROY, GetEntry<DestroyDecoder>()},
        {VDP_FUNC_ID_DECODER_RENDER, GetEntry<Decode>()},
        {VDP_FUNC_ID_VIDEO_MIXER_CREATE, GetEntry<CreateMixer>()},
        {VDP_FUNC_ID_VIDEO_MIXER_DESTROY, GetEntry<DestroyMixer>()},
        {VDP_FUNC_ID_VIDEO_MIXER_RENDER, GetEntry<Mix>()},
        {VDP_FUNC_ID_OUTPUT_SURFACE_CREATE, GetEntry<CreateOutput>()},
        {VDP_FUNC_ID_OUTPUT_SURFACE_DESTROY, GetEntry<DestroyOutput>()},
        {VDP_FUNC_ID_OUTPUT_SURFACE_GET_BITS_NATIVE, GetEntry<GetOutputBits>()},
    };
    const auto found = kFunctions.find(id);
    if (found == kFunctions.end()) {
        return VDP_STATUS_INVALID_FUNC_ID;
    }
    *address = found->second;
    return VDP_STATUS_OK;
}

}  // namespace

// libvdpau looks this function up by name in the driver that it loads, hence the C linkage. The
// device's id is a constant that the functions here ignore, and everything else is reached through
// GetProcAddress.
extern "C" VdpStatus vdp_imp_device_create_x11(Display*, int, VdpDevice* id,
                                               VdpGetProcAddress** getProcAddress) {
    *id = 1;
    *getProcAddress = GetProcAddress;
    return VDP_STATUS_OK;
}
