// VDPAU for the renderers without 3D. See basicVideo.h.
#include "mks/renderers/video/basicVdpau.h"

#include <array>

namespace {

constexpr const char* kCaller = "BVDPAU_ProcessFrame";

// Set only once everything has started. The mixer uses it up to its destruction.
const BasicVdpauOutput* way;  // while the back-end runs

// Makes 32-bit pixels of pictures of one size. Kept for the next one.
class Mixer {
  public:
    ~Mixer() { Destroy(); }
    Mixer() = default;
    Mixer(const Mixer&) = delete;
    Mixer& operator=(const Mixer&) = delete;

    // Renders the picture into output_ as 32-bit pixels and has the output's Copy bring them into
    // surface sid. Mixer and output are made anew only when the size changes, so a stream of one
    // size pays for them once.
    bool Copy(VdpVideoSurface picture, const VideoPictureSize& size, uint32_t sid) {
        if (size_ != size) {
            Destroy();
            Create(size);
        }
        // Source and destination are the same rectangle, so nothing is scaled here. That comes
        // later, when the renderer stretches the copy.
        const VdpRect all = {0, 0, size.width, size.height};
        // After a failed creation one of the handles is invalid, and each further picture of that
        // size ends here.
        if (mixer_ == VDP_INVALID_HANDLE || output_ == VDP_INVALID_HANDLE ||
            !VDPAU_Check(vdpau_funcs.videoMixerRender(mixer_, VDP_INVALID_HANDLE, nullptr,
                                                      VDP_VIDEO_MIXER_PICTURE_STRUCTURE_FRAME, 0,
                                                      nullptr, picture, 0, nullptr, &all, output_,
                                                      &all, nullptr, 0, nullptr),
                         kCaller, "vdpVideoMixerRender")) {
            return false;
        }
        return way->Copy(output_, size, sid);
    }

  private:
    void Create(const VideoPictureSize& size) {
        constexpr VdpChromaType kChroma = VDP_CHROMA_TYPE_420;
        const std::array<VdpVideoMixerParameter, 3> names = {
            VDP_VIDEO_MIXER_PARAMETER_VIDEO_SURFACE_WIDTH,
            VDP_VIDEO_MIXER_PARAMETER_VIDEO_SURFACE_HEIGHT, VDP_VIDEO_MIXER_PARAMETER_CHROMA_TYPE};
        // VDPAU takes the values by pointer, in the order of the names. It reads them during the
        // call, so pointers to a parameter and a local will do.
        const std::array<const void*, 3> values = {&size.width, &size.height, &kChroma};
        if (!VDPAU_Check(vdpau_funcs.videoMixerCreate(vdpau_funcs.device, 0, nullptr, names.size(),
                                                      names.data(), values.data(), &mixer_),
                         kCaller, "vdpVideoMixerCreate")) {
            // Keeps Copy and Destroy from using whatever a failed call may have left in the
            // handle. The output below is treated likewise.
            mixer_ = VDP_INVALID_HANDLE;
        }
        if (!VDPAU_Check(
                vdpau_funcs.outputSurfaceCreate(vdpau_funcs.device, VDP_RGBA_FORMAT_B8G8R8A8,
                                                size.width, size.height, &output_),
                kCaller, "vdpOutputSurfaceCreate")) {
            output_ = VDP_INVALID_HANDLE;
        }
        // Recorded even when a creation failed. Otherwise Copy would see a new size each time and
        // try again for every picture.
        size_ = size;
    }
    void Destroy() {
        if (mixer_ != VDP_INVALID_HANDLE) {
            VDPAU_Check(vdpau_funcs.videoMixerDestroy(mixer_), kCaller, "vdpVideoMixerDestroy");
        }
        if (output_ != VDP_INVALID_HANDLE) {
            way->Forget();
            VDPAU_Check(vdpau_funcs.outputSurfaceDestroy(output_), kCaller,
                        "vdpOutputSurfaceDestroy");
        }
        mixer_ = output_ = VDP_INVALID_HANDLE;
        size_ = {};
    }

    VdpVideoMixer mixer_ = VDP_INVALID_HANDLE;
    VdpOutputSurface output_ = VDP_INVALID_HANDLE;
    VideoPictureSize size_ = {};
};
// Null outside of start and stop, so BasicVdpau_CopyPicture may only be called between them.
std::unique_ptr<Mixer> mixer;  // while the back-end runs

// The null rectangle asks for the whole output, which was created in the picture's size, so the
// size isn't needed. The native format B8G8R8A8 has its bytes in the order of SVGA3D_X8R8G8B8 in
// memory, so the rows arrive without conversion, spaced by the surface's pitch.
bool CopyThroughMemory(VdpOutputSurface output, const VideoPictureSize&, uint32_t sid) {
    const BasicVideoPixels pixels(sid);
    void* const planes[] = {(*pixels).data};
    const uint32_t pitches[] = {(*pixels).rowPitch};
    return VDPAU_Check(vdpau_funcs.outputSurfaceGetBitsNative(output, nullptr, planes, pitches),
                       kCaller, "vdpOutputSurfaceGetBitsNative");
}

constexpr BasicVdpauOutput kThroughMemory = {
    .Start = [] { return true; },
    .Stop = [] {},
    .Copy = CopyThroughMemory,
    .Forget = [] {},
};

}  // namespace

bool BasicVdpau_Start(const BasicVdpauOutput& output) {
    if (!VDPAU_Load() || !VDPAU_Start()) {
        return false;
    }
    // The output may rely on VDPAU running. If it declines, VDPAU is stopped again, so a failed
    // start leaves nothing behind for BasicVdpau_Stop to undo.
    if (!output.Start()) {
        VDPAU_Stop();
        return false;
    }
    way = &output;
    mixer = std::make_unique<Mixer>();
    return true;
}

void BasicVdpau_Stop() {
    // The mixer has to go first: its destructor calls way->Forget and destroys VDPAU objects, for
    // which both the output and VDPAU must still be running.
    mixer = nullptr;
    way->Stop();
    VDPAU_Stop();
}

std::unique_ptr<VideoPicture> BasicVdpau_CreatePicture(const VideoPictureSize& size) {
    const VdpVideoSurface surface = VDPAU_CreateSurface(size);
    return surface == VDP_INVALID_HANDLE ? nullptr : std::make_unique<VDPAUPicture>(surface);
}

bool BasicVdpau_CopyPicture(const VideoCacheKey&, const VideoPicture* picture,
                            const VideoPictureSize& size, uint32_t sid) {
    return mixer->Copy(picture->handle, size, sid);
}

const BasicVideoBackend basicVideoVDPAU = BasicVdpau_MakeBackend<kThroughMemory>();
