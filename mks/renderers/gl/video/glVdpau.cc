// VDPAU for the GL renderer. See glVideo.h.
//
// GL_NV_vdpau_interop gives GL the decoder's surfaces as textures: a picture as four, the
// brightness and colour of each field, and what the mixer has drawn as one.
#include <array>
#include <vector>

#include "lib/log/log.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/video/glVideo.h"
#include "mks/renderers/gl/video/vdpauInterop.h"

namespace {

// ---- The mixer ---------------------------------------------------------------------------------

// Scales pictures and makes RGB of them.
class Mixer final : public GLVideoProcessor {
  public:
    ~Mixer() override {
        DestroyMixer();
        DestroyOutput();
    }

    // Has the mixer scale the picture into the output surface, then lets GL copy dstRect from
    // there to the same place in `dst`. The output stays mapped afterwards, until Prepare or
    // DestroyOutput lets go of it.
    bool Draw(const VideoPicture& picture, const VideoPictureSize& srcSize,
              const MKSRenderRect& srcRect, const GLSurfaceImage& dst,
              const MKSRenderRect& dstRect) override {
        const Svga3dExtent extent = dst.Extent();
        if (!Prepare(srcSize, {extent.width, extent.height})) {
            return false;
        }
        const VdpRect from = ToVdpRect(srcRect), to = ToVdpRect(dstRect);
        // The picture is rendered as a whole frame: no background, no earlier or later fields for
        // deinterlacing, and no layers on top.
        const VdpStatus status = vdpau_funcs.videoMixerRender(
            mixer_, VDP_INVALID_HANDLE, nullptr, VDP_VIDEO_MIXER_PICTURE_STRUCTURE_FRAME, 0,
            nullptr, picture.handle, 0, nullptr, &from, output_, &to, nullptr, 0, nullptr);
        if (!VDPAU_Check(status, "VDPAU_ProcessFrame", "vdpVideoMixerRender")) {
            return false;
        }
        // GL may read the output while it is mapped, and VDPAU may write it while it isn't, so
        // this has to follow the rendering.
        shared_.Map();
        const MKSRenderBox box = {dstRect.x, dstRect.y, 0, dstRect.width, dstRect.height, 1};
        const GLBoxPair pair = {box, box};
        GLSurfaceTexture_DrawBoxes(GL_TEXTURE_2D, shared_.GetTextures(), GLProgram::Copy2D, dst,
                                   {&pair, 1});
        return true;
    }

  private:
    // VDPAU wants two corners instead of a size: 100 by 50 at (10, 20) becomes {10, 20, 110, 70}.
    static VdpRect ToVdpRect(const MKSRenderRect& rect) {
        return {rect.x, rect.y, rect.x + rect.width, rect.y + rect.height};
    }

    // A mixer is bound to the size of its source and an output to that of the destination, so each
    // is replaced when its own size changes. After a failure the handle is invalid, and the next
    // call tries again.
    bool Prepare(const VideoPictureSize& srcSize, const VideoPictureSize& dstSize) {
        if (mixer_ == VDP_INVALID_HANDLE || srcSize_ != srcSize) {
            DestroyMixer();
            CreateMixer(srcSize);
        }
        // Gives the output back to VDPAU, which is about to draw into it again even if its size
        // stays the same.
        shared_.Unmap();
        if (output_ == VDP_INVALID_HANDLE || dstSize_ != dstSize) {
            DestroyOutput();
            CreateOutput(dstSize);
        }
        return mixer_ != VDP_INVALID_HANDLE && output_ != VDP_INVALID_HANDLE;
    }

    void CreateMixer(const VideoPictureSize& size) {
        constexpr VdpChromaType kChroma = VDP_CHROMA_TYPE_420;
        const std::array<VdpVideoMixerParameter, 3> names = {
            VDP_VIDEO_MIXER_PARAMETER_VIDEO_SURFACE_WIDTH,
            VDP_VIDEO_MIXER_PARAMETER_VIDEO_SURFACE_HEIGHT, VDP_VIDEO_MIXER_PARAMETER_CHROMA_TYPE};
        // The parameters are passed by address, in the same order as the names above.
        const std::array<const void*, 3> values = {&size.width, &size.height, &kChroma};
        if (VDPAU_Check(vdpau_funcs.videoMixerCreate(vdpau_funcs.device, 0, nullptr, names.size(),
                                                     names.data(), values.data(), &mixer_),
                        "VDPAUProcValidateMixer", "vdpVideoMixerCreate")) {
            srcSize_ = size;
        } else {
            mixer_ = VDP_INVALID_HANDLE;
        }
    }
    void DestroyMixer() {
        if (mixer_ != VDP_INVALID_HANDLE) {
            VDPAU_Check(vdpau_funcs.videoMixerDestroy(mixer_), "VDPAUProcUninit",
                        "vdpVideoMixerDestroy");
            mixer_ = VDP_INVALID_HANDLE;
        }
    }

    // Leaves either a surface that is registered with GL, or none. If the registration fails, the
    // new surface is destroyed at once, so that Prepare can judge by the handle alone.
    void CreateOutput(const VideoPictureSize& size) {
        if (!VDPAU_Check(
                vdpau_funcs.outputSurfaceCreate(vdpau_funcs.device, VDP_RGBA_FORMAT_B8G8R8A8,
                                                size.width, size.height, &output_),
                "VDPAUProcValidateStaging", "vdpOutputSurfaceCreate")) {
            output_ = VDP_INVALID_HANDLE;
        } else if (shared_.Register(_vmglVDPAURegisterOutputSurfaceNV, output_)) {
            dstSize_ = size;
        } else {
            DestroyOutput();
        }
    }
    void DestroyOutput() {
        // GL has to let go of the surface before VDPAU destroys it.
        shared_.Unregister();
        if (output_ != VDP_INVALID_HANDLE) {
            VDPAU_Check(vdpau_funcs.outputSurfaceDestroy(output_), "VDPAUProcUninit",
                        "vdpOutputSurfaceDestroy");
            output_ = VDP_INVALID_HANDLE;
        }
    }

    VdpVideoMixer mixer_ = VDP_INVALID_HANDLE;
    VideoPictureSize srcSize_ = {};
    VdpOutputSurface output_ = VDP_INVALID_HANDLE;
    VideoPictureSize dstSize_ = {};
    VDPAUSharedSurface<1> shared_;  // the output, as GL sees it
};

// For pictures that go into surfaces of other formats than their own.
std::unique_ptr<Mixer> converter;

// ---- Pictures ----------------------------------------------------------------------------------

class Picture final : public VDPAUPicture, public GLVideoLink {
  public:
    Picture(VdpVideoSurface surface, const VideoPictureSize& size)
        : VDPAUPicture(surface), size_(size) {}

    void BeforeDecode(const VideoCacheKey& key) override {
        // The decoder can't write to a surface that GL has mapped, and TransferToGL leaves it
        // mapped.
        shared_.Unmap();
        Attach(key);
    }
    void AfterDecode(const VideoCacheKey& key) override { MarkNewer(key); }
    // Reading it as a reference for another picture needs it unmapped too.
    void BeforeReference() override { shared_.Unmap(); }
    void OnUnbind() override { Detach(GLImageRelease::Drop); }

  private:
    // Chooses one of three ways: the mixer for images that aren't NV12, shared textures for NV12,
    // and a copy through memory if the surface can't be registered.
    void TransferToGL(const GLSurfaceImage& image) override {
        const Svga3dExtent extent = image.Extent();
        if (image.surface->format != SVGA3D_NV12) {
            const MKSRenderRect all = {0, 0, extent.width, extent.height};
            // The mixer reads the surface through VDPAU, so GL must not hold it. Source and
            // destination are the same rectangle, so the picture is converted without being
            // scaled.
            shared_.Unmap();
            converter->Draw(*this, {extent.width, extent.height}, all, image, all);
        } else if (shared_.Register(_vmglVDPAURegisterVideoSurfaceNV, handle)) {
            // Stays mapped after the fields are woven together; the next decode or use as a
            // reference unmaps it.
            shared_.Map();
            GLSurfaceTexture_WeaveFields(image, shared_.GetTextures());
        } else {
            ReadBack(image, extent);
        }
    }

    // Drivers write the whole picture, and may have made it a little larger than it was asked for.
    void ReadBack(const GLSurfaceImage& image, const Svga3dExtent& extent) const {
        constexpr uint32_t kAlignment = 16;
        // Both sizes are rounded up to 16, to have room for what drivers may add: 1920 by 1080
        // gets 1088 rows.
        const uint32_t pitch = (size_.width + kAlignment - 1) / kAlignment * kAlignment;
        const uint32_t rows = (size_.height + kAlignment - 1) / kAlignment * kAlignment;
        if (extent.width > pitch || extent.height > rows) {
            return;  // the image is larger than the decoder's pictures
        }
        // NV12 has a full plane of brightness and one of half the rows for colour, with the same
        // pitch. For 1920 by 1088 that is 3133440 bytes, and the colour begins at 2088960.
        std::vector<uint8_t> pixels(size_t{pitch} * rows * 3 / 2);
        uint8_t* const chroma = &pixels[size_t{pitch} * rows];
        void* const planes[] = {pixels.data(), chroma};
        const uint32_t pitches[] = {pitch, pitch};
        if (VDPAU_Check(vdpau_funcs.videoSurfaceGetBitsYCbCr(handle, VDP_YCBCR_FORMAT_NV12, planes,
                                                             pitches),
                        "VDPAUCopyFrameNative", "vdpVideoSurfaceGetBitsYCbCr")) {
            GLVideo_Upload(image, {.planes = {pixels.data(), chroma}, .pitches = {pitch, pitch}});
        }
    }

    // The size that was asked for; ReadBack computes its buffer from it.
    const VideoPictureSize size_;
    VDPAUSharedSurface<4> shared_;
};

std::unique_ptr<VideoPicture> CreatePicture(const VideoPictureSize& size) {
    const VdpVideoSurface surface = VDPAU_CreateSurface(size);
    return surface == VDP_INVALID_HANDLE ? nullptr : std::make_unique<Picture>(surface, size);
}

// ---- The back-end ------------------------------------------------------------------------------

void Stop() {
    // The converter goes first, because destroying it unregisters its output from GL and calls
    // VDPAU. The interop ends next, and VDPAU itself last.
    converter = nullptr;
    _vmglVDPAUFiniNV();
    VDPAU_Stop();
}

// Each step that fails undoes the ones before it. The converter is cheap to make here, as its
// mixer and output are created when it first draws.
bool Start() {
    if (!vmGL_NV_vdpau_interop.present || !VDPAU_Start()) {
        return false;
    }
    if (!VDPAUInterop_Start()) {
        VDPAU_Stop();
        return false;
    }
    converter = std::make_unique<Mixer>();
    return true;
}

}  // namespace

const GLVideoBackend glVideoVDPAU = {
    .host =
        {
            .name = "VDPAU",
            .needsLongSlices = false,
            .Start = Start,
            .Stop = Stop,
            .createPicture = CreatePicture,
            .CreateDecoder = VDPAU_CreateDecoder,
        },
    .GetVideoCaps = VDPAU_GetVideoCaps,
    .CreateProcessor = []() -> std::unique_ptr<GLVideoProcessor> {
        // Every processor has a mixer of its own, apart from the converter, so their differing
        // sizes don't force each other's surfaces to be made anew.
        return std::make_unique<Mixer>();
    },
};
