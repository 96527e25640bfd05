// VDPAU for the renderers without 3D, whatever way its pictures take into their surfaces.
#pragma once

#include "mks/renderers/video/basicVideo.h"

// How what VDPAU has drawn gets into a new surface of the renderer.
struct BasicVdpauOutput {
    bool (*Start)();  // with VDPAU started; false when the host can't do it
    void (*Stop)();
    bool (*Copy)(VdpOutputSurface output, const VideoPictureSize& size, uint32_t sid);
    void (*Forget)();  // before the output is destroyed; the next may have its number
};

// Slots of the back-end.
bool BasicVdpau_Start(const BasicVdpauOutput& output);
void BasicVdpau_Stop();
std::unique_ptr<VideoPicture> BasicVdpau_CreatePicture(const VideoPictureSize& size);
bool BasicVdpau_CopyPicture(const VideoCacheKey& key, const VideoPicture* picture,
                            const VideoPictureSize& size, uint32_t sid);

// The back-end, with one of them:
//
//     const BasicVideoBackend basicVideo = BasicVdpau_MakeBackend<kThroughMemory>();
template <const BasicVdpauOutput& kOutput>
constexpr BasicVideoBackend BasicVdpau_MakeBackend() {
    return {
        .host =
            {
                .name = "BVDPAU",
                .needsLongSlices = false,
                .Start = [] { return BasicVdpau_Start(kOutput); },
                .Stop = BasicVdpau_Stop,
                .createPicture = BasicVdpau_CreatePicture,
                .CreateDecoder = VDPAU_CreateDecoder,
            },
        .CopyPicture = BasicVdpau_CopyPicture,
    };
}
