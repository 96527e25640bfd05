// Video of the guest for the renderers without 3D. Their decoders are those of videoRenderer.h.
//
// Decoded pictures stay in the decoder's own surfaces, each for an image of the guest's. Only video
// processors draw them, scaled, into the renderer's surfaces.
//
//     basicVaapi.h, basicVdpau.h   the back-ends; here they copy pictures through memory
//     mks/renderers/glBasic        has some whose pictures stay in the GPU
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "mks/renderers/mksRenderOpsTable.h"
#include "mks/renderers/video/videoRenderer.h"

struct BasicVideoBackend {
    VideoBackend host;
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
