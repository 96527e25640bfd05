// Copies between images by drawing: with conversion between formats, scaled, and into windows.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/surfaces/glSurface.h"

struct SWBWindow;

enum GLBlitMode : uint32_t {
    GL_BLIT_SMOOTH = 0x1,
    GL_BLIT_RAW = 0x2,      // sRGB colours are taken as they are
    GL_BLIT_XR_BIAS = 0x4,  // the source has the extended range
    GL_BLIT_ENCODE = 0x8,   // colours become sRGB, whatever the destination's format says
};

// Copies a box; the sizes may differ. What GL can't do is done in memory, if the sizes are the
// same, and otherwise left out.
void GLSurface_StretchBlit(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t mode);
void GLSurface_Blit(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                    const MKSRenderCopyBox& box);
// Copies a whole image whose samples become one each. `format`, in which the guest sees typeless
// surfaces then, tells whether they are averaged as light.
void GLSurface_Resolve(const GLSurfaceImage& src, const GLSurfaceImage& dst, uint32_t format);
// Makes a picture smaller, with all its pixels counted.
void GLSurface_FilteredStretch(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                               const MKSRenderBox& srcBox, const MKSRenderBox& dstBox);

// Between framebuffers, which resolves samples. False when formats don't go together.
bool GLSurfaceTexture_FramebufferBlitImages(const GLSurfaceImage& src, const GLSurfaceImage& dst,
                                            const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                                            GLenum filter);

// Binds an image's texture for the renderer's own programs.
class GLSourceBinding {
  public:
    GLSourceBinding(const GLSurfaceImage& image, GLuint unit, bool isSmooth, bool decodesSRGB);
    ~GLSourceBinding();
    GLSourceBinding(const GLSourceBinding&) = delete;
    GLSourceBinding& operator=(const GLSourceBinding&) = delete;

  private:
    const GLSurface& surface_;
    const GLuint unit_;
};

// Draw from textures that aren't a surface's, such as a video decoder's. They neither sync nor mark
// the destination.
struct GLBoxPair {
    MKSRenderBox src;
    MKSRenderBox dst;
};
// The textures are of equal size, and bound to the units from 0 on.
void GLSurfaceTexture_DrawBoxes(GLenum target, std::span<const GLuint> textures, GLProgram program,
                                const GLSurfaceImage& dst, std::span<const GLBoxPair> boxes);
// Makes an NV12 picture of the brightness of its two fields, and their colours.
void GLSurfaceTexture_WeaveFields(const GLSurfaceImage& dst, const std::array<GLuint, 4>& fields);

// Shows the surface's first image in the host's window that is current.
bool GLSurface_Present(uint32_t sid, const MKSRenderBox& box, uint32_t windowWidth,
                       uint32_t windowHeight);
