// The 2D-only GL renderer: what the compositor and a guest without 3D need, drawn by the host's
// GPU. It serves where the host's GL is too old for the GL renderer, and where the settings ask for
// it.
//
//     glBasic.h         surfaces, and how they are mapped and shown
//     glBasicShader.h   the programs, and drawing a rectangle with one
//     glBasicBlit.h     the 2D operations, which give the pixels that the basic renderer gives
//
// A surface has one image, which is a texture, and a framebuffer to draw to it. Row 0 of the
// surface is row 0 of the texture; only windows begin at the bottom. Packed video has a texel for
// each pixel, with two of its bytes. A planar image is a texture of its bytes, plane after plane,
// so that mapping it converts nothing.
//
// Everything here runs with the host's GL context current, under the GL lock. Framebuffers,
// programs and textures are bound where they are needed; all other GL state is set when the
// renderer starts, and whoever changes it puts it back.
#pragma once

#include <cstdint>
#include <vector>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/mksRenderTypes.h"

struct GLBasicSurface {
    uint32_t format = 0;  // SVGA3dFormat; 0 while there is no surface of this id
    Svga3dExtent extent = {};
    // Of the texture. Uploads and read-backs move texels of this format and type.
    GLsizei width = 0;
    GLsizei height = 0;
    GLenum pixelFormat = 0;
    GLenum pixelType = 0;
    GLuint texture = 0;
    GLuint framebuffer = 0;
    bool isComplete = false;  // false when the GPU had no room for it: then nothing is drawn
};

struct GLBasicState {
    std::vector<GLBasicSurface> surfaces;  // by id; entries never move
    bool drawsClears = false;              // the driver loses uploads that follow a clear
};
extern GLBasicState glBasic;

// Shows a box of a surface at the same place of the window that is current. False when it can't.
[[nodiscard]] bool GLBasicPresentToWindow(uint32_t sid, const MKSRenderBox& box,
                                          uint32_t windowWidth, uint32_t windowHeight);
