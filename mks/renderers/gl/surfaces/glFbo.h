// Framebuffers: the sets of views that are drawn to, each made once.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

// Null where nothing is attached.
struct GLFBOAttachments {
    GLTextureView* depth = nullptr;
    GLTextureView* stencil = nullptr;
    std::array<GLTextureView*, kGLDrawBuffers> colors = {};
    bool operator==(const GLFBOAttachments&) const = default;
};

// Binds the framebuffer of these views to GL_DRAW_FRAMEBUFFER or GL_READ_FRAMEBUFFER, with their
// contents up to date. False, logged once for each set, when GL doesn't draw to them together: the
// guest chose them, so the drawing is left out.
[[nodiscard]] bool GLFBO_Bind(const GLFBOAttachments& attachments, GLenum target);

// One view, or one image, in the place that its format has.
[[nodiscard]] bool GLFBO_BindView(GLTextureView* view, GLenum target);
[[nodiscard]] bool GLFBO_BindImage(const GLSurfaceImage& image, uint32_t slice, GLenum target);

// What is bound now has been drawn to.
void GLFBO_MarkDrawWritten();

// Before the processor copies or reads a surface's texels. Software GL draws in the background, and
// misses what was drawn into a texture that an earlier draw has read: so this waits until all is
// drawn, if anything may have been drawn into this surface. A GPU has its copies in order.
void GLFBO_FinishDrawing(const GLSurface& surface);

// Someone binds a framebuffer of his own.
void GLFBO_ForgetBindings();
void GLFBO_EvictView(const GLTextureView* view);
void GLSurface_EvictFramebuffers(const GLSurface* surface);
void GLFBO_ExitCache();

// Zeros by drawing.
void GLFBO_ClearMip(GLSurface* surface, uint32_t mip);
