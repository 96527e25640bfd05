// The guest's video decoders, which every renderer with video has alike: their render operations,
// and the back-end that serves. Without one guests get decoders that decode nothing.
//
//     video/basicVideo.h    the rest for the renderers without 3D
//     gl/video/glVideo.h    the rest for the GL renderer
//
// One renderer runs at a time, so there is one state.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "mks/renderers/mksRenderOpsTable.h"
#include "mks/renderers/video/videoDecoder.h"

// A library of the host that decodes. Renderers add what they need of one.
struct VideoBackend {
    const char* name;      // in the log
    bool needsLongSlices;  // it can't do with the short ones that guests prefer
    bool (*Start)();       // false, with nothing left, when the host doesn't have it
    void (*Stop)();
    VideoPictureFactory createPicture;  // null for decoders with a way of their own
    std::unique_ptr<VideoDecoder> (*CreateDecoder)(const VideoDecoderConfig& config);
};

struct VideoRenderer {
    const MKSRenderOpsTable* ops;  // its own
    // Where the pictures of an image are kept, and its size. False when nothing can be decoded into
    // it.
    bool (*FindTarget)(const MKSRenderImageId& image, VideoCacheKey* key, VideoPictureSize* size);
};

// With the renderer's start and stop, between which `renderer` stays.
void VideoRenderer_Start(const VideoRenderer& renderer);
void VideoRenderer_Stop();
// The first of these back-ends that starts serves from then on. False when the host has none.
[[nodiscard]] bool VideoRenderer_UseBackend(const VideoBackend& backend);
// The host's picture for an image, or null.
VideoPicture* VideoRenderer_FindPicture(const VideoCacheKey& key);
bool VideoRenderer_KeepsPictures();  // false for decoders with a way of their own

// ---- Render operations: see mksRenderOpsTable.h ------------------------------------------------

uint32_t VideoRenderer_DefineDecoder(uint32_t profile, uint32_t width, uint32_t height,
                                     uint32_t outputFormat, uint32_t numRenderTargets);
void VideoRenderer_DestroyDecoder(uint32_t decoder);
bool VideoRenderer_DecodeFrame(uint32_t decoder, const MKSRenderImageId& target,
                               std::span<const MKSRenderVideoBuffer> buffers, uint32_t flags,
                               std::span<const MKSRenderImageId> references);
bool VideoRenderer_DecodeFrameFromPtr(uint32_t decoder, const MKSRenderImageId& target,
                                      std::span<const MKSRenderVideoData> data, uint32_t flags);
