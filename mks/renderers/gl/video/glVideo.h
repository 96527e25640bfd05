// Video of the guest, decoded by the host into the renderer's surfaces.
//
//     glVideo           processors, and what the back-ends share
//     glVaapi, glVdpau, glXvba   the back-ends; the first that the host has serves
//     mks/renderers/video        decoders (videoRenderer.h), and the cache of decoded pictures
//
// A decoded picture stays in the decoder's own surface. It is the newest version of its image
// (GLImageClaim), and is copied into the texture when something reads that. All of this needs
// "mks.enableHardwareVideo".
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/video/videoRenderer.h"

// With the renderer's start and stop, while its context is current.
void GLVideo_LoadLibraries();
void GLVideo_Start();
void GLVideo_Stop();
void GLVideo_UnloadLibraries();
uint32_t GLVideo_GetVideoCaps(uint32_t capability);  // VideoCapability; 0 without a back-end
bool GLVideo_IsSupported();

// ---- Render operations: see mksRenderOpsTable.h ------------------------------------------------

uint32_t GLRender_VideoDefineProcessor(uint32_t width, uint32_t height, uint32_t framesPerSecond,
                                       uint32_t outputFormat);
void GLRender_VideoDestroyProcessor(uint32_t processor);
bool GLRender_VideoProcessFrame(uint32_t processor, const MKSRenderImageId& dst,
                                std::span<const MKSRenderVideoStream> streams,
                                std::span<const MKSRenderImageId> images);

// ---- Back-ends ---------------------------------------------------------------------------------

// Scales decoded pictures by the host's hardware.
class GLVideoProcessor {
  public:
    GLVideoProcessor() = default;
    GLVideoProcessor(const GLVideoProcessor&) = delete;
    GLVideoProcessor& operator=(const GLVideoProcessor&) = delete;
    virtual ~GLVideoProcessor() = default;

    // Draws a part of a picture. `srcSize` is that of its image, `dstRect` inside `dst`. False when
    // it couldn't, and the renderer's own blit has to do it.
    virtual bool Draw(const VideoPicture& picture, const VideoPictureSize& srcSize,
                      const MKSRenderRect& srcRect, const GLSurfaceImage& dst,
                      const MKSRenderRect& dstRect) = 0;
};

struct GLVideoBackend {
    VideoBackend host;
    uint32_t (*GetVideoCaps)(uint32_t capability);
    std::unique_ptr<GLVideoProcessor> (*CreateProcessor)();  // null where the blits serve
};
extern const GLVideoBackend glVideoVAAPI;
extern const GLVideoBackend glVideoVDPAU;
extern const GLVideoBackend glVideoXvBA;

// A decoded picture as the newest version of an image. The back-ends' pictures derive from it.
class GLVideoLink : public GLImageClaim {
  public:
    ~GLVideoLink() override;
    void Attach(const VideoCacheKey& key);  // once the picture is about to be that of the image
    void MarkNewer(const VideoCacheKey& key);
    void Detach(GLImageRelease release);

    void CopyBack(uint32_t mip, uint32_t firstSlice, uint32_t count) final;
    void Refresh(uint32_t, uint32_t, uint32_t) final {}  // decoders don't read what others write

  private:
    // Copies the picture into the texture. It neither syncs nor marks.
    virtual void TransferToGL(const GLSurfaceImage& image) = 0;
};

// Copies an NV12 or 32-bit picture from memory. Planes may be anywhere.
struct GLVideoMemory {
    std::array<const uint8_t*, 2> planes;
    std::array<uint32_t, 2> pitches;
};
void GLVideo_Upload(const GLSurfaceImage& image, const GLVideoMemory& memory);
