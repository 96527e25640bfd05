/*
 * Connects the guest's decoder operations to the one back-end in use. The operations hand
 * kCallbacks to the shared VMVA code, and the callbacks find the decoder by its id in `state` and
 * pass the work to its host decoder. A host decoder is made at the first frame and not at
 * definition, since its size comes from the target image. VideoRenderer_Start has to come first,
 * and nothing is decoded until a back-end has started.
 */
#include "mks/renderers/video/videoRenderer.h"

#include <array>

#include "mks/renderers/video/videoWatermark.h"

namespace {

struct Decoder {
    VMVADecoderConfig config;
    // Made for its first picture, of whose size it stays.
    std::unique_ptr<VideoDecoder> host;
};

struct State {
    const VideoRenderer* renderer = nullptr;  // while it runs
    const VideoBackend* backend = nullptr;
    VideoCache* cache = nullptr;
    std::array<std::unique_ptr<Decoder>, VMVA_MAX_OBJECTS> decoders;
};
State state;

VMVADecodeMode StartFrame(uint32_t id, const MKSRenderImageId& target) {
    Decoder* const decoder = state.decoders[id].get();
    VideoCacheKey key;
    VideoPictureSize size;
    // FindTarget comes last, so it runs only with a back-end and a decoder, and has filled `key`
    // and `size` for the code below.
    if (!state.backend || !decoder || !state.renderer->FindTarget(target, &key, &size)) {
        return VMVADecodeMode::None;
    }
    if (!decoder->host) {
        decoder->host =
            state.backend->CreateDecoder({.name = state.backend->name,
                                          .cache = state.cache,
                                          .width = size.width,
                                          .height = size.height,
                                          .numRenderTargets = decoder->config.numRenderTargets});
    }
    return decoder->host->StartFrame(key);
}

// Null for an id without a decoder, and for a decoder that StartFrame hasn't given a host yet;
// Render and EndFrame then do nothing.
VideoDecoder* GetHost(uint32_t decoder) {
    return state.decoders[decoder] ? state.decoders[decoder]->host.get() : nullptr;
}

constexpr VMVAVideoCallbacks kCallbacks = {
    .CreateDecoder =
        [](uint32_t decoder, const VMVADecoderConfig& config) {
            // Defining an id again destroys the decoder it had, with its host.
            state.decoders[decoder] =
                std::make_unique<Decoder>(Decoder{.config = config, .host = nullptr});
        },
    .DestroyDecoder = [](uint32_t decoder) { state.decoders[decoder] = nullptr; },
    .StartFrame = StartFrame,
    .Render =
        [](uint32_t decoder, std::span<const MKSRenderVideoData> buffers) {
            if (VideoDecoder* const host = GetHost(decoder)) {
                host->Render(buffers);
            }
        },
    .EndFrame =
        [](uint32_t decoder) {
            if (VideoDecoder* const host = GetHost(decoder)) {
                host->EndFrame();
            }
        },
};

}  // namespace

void VideoRenderer_Start(const VideoRenderer& renderer) {
    state = {};
    state.renderer = &renderer;
}

void VideoRenderer_Stop() {
    // Decoders go first: their hosts were given the cache and may call the back-end's library
    // while they are destroyed.
    state.decoders = {};
    VideoCache_Destroy(state.cache);
    if (state.backend) {
        state.backend->Stop();
    }
    MKSVideoWatermark_Destroy();
    state = {};
}

bool VideoRenderer_UseBackend(const VideoBackend& backend) {
    // `state` changes only after a successful start, so the caller can go on to another back-end.
    if (!backend.Start()) {
        return false;
    }
    state.backend = &backend;
    // Without a picture factory the cache stays null, which makes FindPicture return null and
    // KeepsPictures false.
    state.cache = backend.createPicture ? VideoCache_Create(backend.createPicture) : nullptr;
    return true;
}

VideoPicture* VideoRenderer_FindPicture(const VideoCacheKey& key) {
    return state.cache ? VideoCache_Lookup(state.cache, key) : nullptr;
}
bool VideoRenderer_KeepsPictures() { return state.cache != nullptr; }

// ---- Render operations -------------------------------------------------------------------------

uint32_t VideoRenderer_DefineDecoder(uint32_t profile, uint32_t width, uint32_t height,
                                     uint32_t outputFormat, uint32_t numRenderTargets) {
    return VMVAOnMKSVideo_DefineDecoderFallback(kCallbacks, profile, width, height, outputFormat,
                                                numRenderTargets);
}

void VideoRenderer_DestroyDecoder(uint32_t decoder) {
    VMVAOnMKSVideo_DestroyDecoderFallback(kCallbacks, decoder);
}

bool VideoRenderer_DecodeFrame(uint32_t decoder, const MKSRenderImageId& target,
                               std::span<const MKSRenderVideoBuffer> buffers, uint32_t flags,
                               std::span<const MKSRenderImageId> /*references*/) {
    // Parsing is chosen only if the back-end needs long slices and the guest's flags don't
    // announce them; without a back-end the road is Direct.
    const bool isParsed =
        state.backend && state.backend->needsLongSlices && !(flags & MKS_VIDEO_LONG_SLICES);
    return VMVAH264DecodeOnMKS_DecodeFrame(
        *state.renderer->ops, kCallbacks, isParsed ? VMVADecodeRoad::Parse : VMVADecodeRoad::Direct,
        decoder, target, buffers, flags);
}

bool VideoRenderer_DecodeFrameFromPtr(uint32_t decoder, const MKSRenderImageId& target,
                                      std::span<const MKSRenderVideoData> data, uint32_t flags) {
    return VMVAH264DecodeOnMKS_DecodeFrameFromPtr(kCallbacks, decoder, target, data, flags);
}
