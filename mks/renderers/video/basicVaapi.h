// VA-API for the renderers without 3D, whatever way its pictures take into their surfaces.
#pragma once

#include "mks/renderers/video/basicVideo.h"
#include "mks/renderers/video/vaapiLib.h"

// How pictures get into surfaces of the renderer.
struct BasicVaapiOutput {
    void (*Stop)();
    // False when it can't be done this way. Memory serves then.
    bool (*Copy)(VADisplay display, VASurfaceID picture, const VideoPictureSize& size,
                 uint32_t sid);
};

// Slots of the back-end.
bool BasicVaapi_Start(const BasicVaapiOutput& output);
void BasicVaapi_Stop();
std::unique_ptr<VideoPicture> BasicVaapi_CreatePicture(const VideoPictureSize& size);
std::unique_ptr<VideoDecoder> BasicVaapi_CreateDecoder(const VideoDecoderConfig& config);
bool BasicVaapi_CopyPicture(const VideoCacheKey& key, const VideoPicture* picture,
                            const VideoPictureSize& size, uint32_t sid);

// The back-end, with one of them:
//
//     const BasicVideoBackend basicVideo = BasicVaapi_MakeBackend<kThroughMemory>();
template <const BasicVaapiOutput& kOutput>
constexpr BasicVideoBackend BasicVaapi_MakeBackend() {
    return {
        .host =
            {
                .name = "BVAAPI",
                .needsLongSlices = true,
                .Start = [] { return BasicVaapi_Start(kOutput); },
                .Stop = BasicVaapi_Stop,
                .createPicture = BasicVaapi_CreatePicture,
                .CreateDecoder = BasicVaapi_CreateDecoder,
            },
        .CopyPicture = BasicVaapi_CopyPicture,
    };
}
