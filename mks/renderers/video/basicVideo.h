// Video of the guest for the renderers without 3D: their render operations 105 to 112.
//
// Decoded pictures stay in the decoder's own surfaces, each for an image of the guest's. Only video
// processors draw them, scaled, into the renderer's surfaces. The first back-end that the host has
// serves; without one guests get decoders that decode nothing.
//
//     basicVaapi.h, basicVdpau.h   the back-ends; here they copy pictures through memory
//     mks/renderers/glBasic        has some whose pictures stay in the GPU
//
// One renderer runs at a time, so there is one state.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "mks/renderers/mksRenderOpsTable.h"
#include "mks/renderers/video/videoDecoder.h"

struct BasicVideoBackend {
    const char* name;      // in the log
    bool needsLongSlices;  // it can't do with the short ones that guests prefer
    bool (*Start)();       // false, with nothing left, when the host doesn't have it
    void (*Stop)();
    VideoPictureFactory createPicture;  // null for decoders with a way of their own
    std::unique_ptr<VideoDecoder> (*CreateDecoder)(const VideoDecoderConfig& config);
    // Copies an image's picture into a surface, SVGA3D_X8R8G8B8 and of its size, which serves the
    // next ones of that size, too. `picture` is null without createPicture. False when it can't.
    bool (*CopyPicture)(const VideoCacheKey& key, const VideoPicture* picture,
                        const VideoPictureSize& size, uint32_t sid);
};
extern const BasicVideoBackend basicVideoVAAPI;
extern const BasicVideoBackend basicVideoVDPAU;

// With the renderer's start and stop. `ops` is its own table, and `watermark` its mark
// (videoWatermark.h).
void BasicVideo_Start(const MKSRenderOpsTable& ops, const char* watermark,
                      std::span<const BasicVideoBackend* const> backends);
void BasicVideo_Stop();
void BasicVideo_SurfaceDestroyed(uint32_t sid);

// ---- Render operations: see mksRenderOpsTable.h ------------------------------------------------

uint32_t BasicVideo_DefineDecoder(uint32_t profile, uint32_t width, uint32_t height,
                                  uint32_t outputFormat, uint32_t numRenderTargets);
void BasicVideo_DestroyDecoder(uint32_t decoder);
bool BasicVideo_DecodeFrame(uint32_t decoder, const MKSRenderImageId& target,
                            std::span<const MKSRenderVideoBuffer> buffers, uint32_t flags,
                            std::span<const MKSRenderImageId> references);
bool BasicVideo_DecodeFrameFromPtr(uint32_t decoder, const MKSRenderImageId& target,
                                   std::span<const MKSRenderVideoData> data, uint32_t flags);
uint32_t BasicVideo_DefineProcessor(uint32_t width, uint32_t height, uint32_t framesPerSecond,
                                    uint32_t outputFormat);
void BasicVideo_DestroyProcessor(uint32_t processor);
bool BasicVideo_ProcessFrame(uint32_t processor, const MKSRenderImageId& dst,
                             std::span<const MKSRenderVideoStream> streams,
                             std::span<const MKSRenderImageId> images);

// ---- For the back-ends -------------------------------------------------------------------------

// The pixels of CopyPicture's surface, all to be written, for as long as this lives.
class BasicVideoPixels {
  public:
    explicit BasicVideoPixels(uint32_t sid);
    ~BasicVideoPixels();
    BasicVideoPixels(const BasicVideoPixels&) = delete;
    BasicVideoPixels& operator=(const BasicVideoPixels&) = delete;
    const MKSRenderImageMap& operator*() const { return map_; }

  private:
    MKSRenderImageMap map_;
};
