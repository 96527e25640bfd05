// Decoders of the host for H.264. Every renderer with video uses them, and differs only in what it
// does with their pictures (videoCache.h).
//
//     vaapiLib.h, vdpauLib.h, xvbaLib.h   the host's libraries
//     vaapiDecoder.cc, vdpauDecoder.cc    their decoders
//     mks/lib/vmva/h264Decode.h           what lies between them and the guest
//
// All buffers are the guest's, checked by h264Decode.h for size and no more.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "mks/lib/vmva/h264Decode.h"
#include "mks/renderers/video/vaapiLib.h"
#include "mks/renderers/video/vdpauLib.h"
#include "mks/renderers/video/videoCache.h"

// The adapter's capabilities that a renderer with video answers.
enum VideoCapability : uint32_t {
    VIDEO_CAP_DECODE = 85,   // VIDEO_DECODES_H264, or 0
    VIDEO_CAP_PROCESS = 86,  // 1
};
inline constexpr uint32_t VIDEO_DECODES_H264 = 2;

class VideoDecoder {
  public:
    VideoDecoder() = default;
    VideoDecoder(const VideoDecoder&) = delete;
    VideoDecoder& operator=(const VideoDecoder&) = delete;
    virtual ~VideoDecoder() = default;

    // Begins the picture of an image, and tells which slice records Render takes. VMVADecodeMode::
    // None when the host couldn't make the decoder, or it has failed.
    virtual VMVADecodeMode StartFrame(const VideoCacheKey& target) = 0;
    virtual void Render(std::span<const MKSRenderVideoData> buffers) = 0;
    virtual void EndFrame() = 0;
};

struct VideoDecoderConfig {
    const char* name;   // of the back-end, in the log: "VAAPI" gives "VAAPI_DecodeStartFrame: ..."
    VideoCache* cache;  // outlives the decoder, and makes pictures of the decoder's library
    uint32_t width;
    uint32_t height;
    uint32_t numRenderTargets;  // how many pictures the guest keeps
};

// Never null: a decoder that the host refuses answers None to every frame.
std::unique_ptr<VideoDecoder> VAAPI_CreateDecoder(VADisplay display,
                                                  const VideoDecoderConfig& config);
std::unique_ptr<VideoDecoder> VDPAU_CreateDecoder(const VideoDecoderConfig& config);

// Where a picture is drawn, for renderers that process video.
//
// Cuts a destination rectangle to a surface's size, and off the source what falls outside with it.
// False when nothing is left.
[[nodiscard]] bool VideoItem_Clip(const VideoPictureSize& size, MKSRenderRect* srcRect,
                                  MKSRenderRect* dstRect);
