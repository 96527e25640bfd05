// Video objects of the guest: what lies between the render operations 105 to 112 and a renderer's
// decoders.
//
//     renderer's operation ──► VMVA... ──► VMVAVideoCallbacks of the renderer ──► host's decoder
//
//     videoBuffers.h   the records of a picture           h264Convert.h   headers, other layouts
//     h264Parser.h     reads streams                      h264Refs.h      reference pictures
//     h264Params.h     builds records from what was read
//
// Decoders may want more than the guest gives: parsed slice headers, where it hands over positions
// only. Then the guest's stream is parsed here, with "mks.vmva.enableParserContext", and the result
// goes to the decoder through the renderer's own VideoDecoderQuery.
//
// Everything comes from the guest and is checked here. On the thread that calls the renderer, under
// its caller's locks.
#pragma once

#include <cstdint>
#include <span>

#include "mks/lib/vmva/videoBuffers.h"
#include "mks/renderers/mksRenderOpsTable.h"

// Which slice records a decoder takes.
enum class VMVADecodeMode : uint32_t {
    None = 0,  // it can't decode
    LongSlices = 1,
    ShortSlices = 2,
};

struct VMVADecoderConfig {
    uint32_t width;
    uint32_t height;
    uint32_t numRenderTargets;  // how many pictures the guest keeps; any number
};

// A renderer's side. Ids are below VMVA_MAX_OBJECTS.
struct VMVAVideoCallbacks {
    void (*CreateDecoder)(uint32_t decoder, const VMVADecoderConfig& config);
    void (*DestroyDecoder)(uint32_t decoder);
    // Of one picture. EndFrame follows whenever StartFrame gave a mode. Buffers may be empty.
    VMVADecodeMode (*StartFrame)(uint32_t decoder, const MKSRenderImageId& target);
    void (*Render)(uint32_t decoder, std::span<const MKSRenderVideoData> buffers);
    void (*EndFrame)(uint32_t decoder);
    void (*CreateProcessor)(uint32_t processor);
    void (*DestroyProcessor)(uint32_t processor);
    // `dst` and the items' images may name surfaces that don't exist.
    void (*ProcessFrame)(uint32_t processor, const MKSRenderImageId& dst,
                         std::span<const VideoItem> items);
};
inline constexpr uint32_t VMVA_MAX_OBJECTS = 32;  // decoders, and as many processors

// The operations, with the arguments of MKSRenderOpsTable. Objects are destroyed through the
// renderer that made them, before it stops. MKS_RENDER_NO_ID when the host has no such decoder or
// processor, or they are used up: the guest's object then has none behind it.
uint32_t VMVAOnMKSVideo_DefineDecoderFallback(const VMVAVideoCallbacks& renderer, uint32_t profile,
                                              uint32_t width, uint32_t height,
                                              uint32_t outputFormat, uint32_t numRenderTargets);
void VMVAOnMKSVideo_DestroyDecoderFallback(const VMVAVideoCallbacks& renderer, uint32_t decoder);
uint32_t VMVAOnMKSVideo_DefineProcessorFallback(const VMVAVideoCallbacks& renderer, uint32_t width,
                                                uint32_t height, uint32_t framesPerSecond,
                                                uint32_t outputFormat);
void VMVAOnMKSVideo_DestroyProcessorFallback(const VMVAVideoCallbacks& renderer,
                                             uint32_t processor);
bool VMVAOnMKSVideo_ProcessFrameFallback(const VMVAVideoCallbacks& renderer, uint32_t processor,
                                         const MKSRenderImageId& dst,
                                         std::span<const MKSRenderVideoStream> streams,
                                         std::span<const MKSRenderImageId> images);

// Decodes a picture. With `Parse` nothing goes to the renderer directly: for decoders that need
// long slice records where the guest gives short ones. `ops` is the renderer's own table, for its
// maps.
enum class VMVADecodeRoad { Direct, Parse };
[[nodiscard]] bool VMVAH264DecodeOnMKS_DecodeFrame(const MKSRenderOpsTable& ops,
                                                   const VMVAVideoCallbacks& renderer,
                                                   VMVADecodeRoad road, uint32_t decoder,
                                                   const MKSRenderImageId& target,
                                                   std::span<const MKSRenderVideoBuffer> buffers,
                                                   uint32_t flags);
[[nodiscard]] bool VMVAH264DecodeOnMKS_DecodeFrameFromPtr(const VMVAVideoCallbacks& renderer,
                                                          uint32_t decoder,
                                                          const MKSRenderImageId& target,
                                                          std::span<const MKSRenderVideoData> data,
                                                          uint32_t flags);
