// Generated programs. See glslMain.h.
//
// Geometry stages draw what the host's GL can't: wide, stippled and smooth lines, flat colours of
// lines, and point sprites. They follow a vertex stage whose program has no geometry stage of the
// guest. The pixel stage's signature tells how its inputs are interpolated, null without one.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "mks/renderers/gl/shaders/glslMain.h"

// `flags` are GLSLKeyFlags. *isWide tells whether the lines have become triangles, which must not
// be culled.
std::string GLShaderVMGI_BuildLineGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                                     const GLShaderVMGISignature* pixel, uint16_t flags,
                                     bool* isWide);
// Both ends of a line get the colours of the first.
std::string GLShaderVMGI_BuildLinePassGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                                         const GLShaderVMGISignature* pixel, uint16_t flags);
enum class GLSLSpriteSource : bool { Points, TriangleVertices };
std::string GLShaderVMGI_BuildPointGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                                      const GLShaderVMGISignature* pixel, GLSLSpriteSource source,
                                      uint16_t flags);

// Conversions of video. Sources are textures whose texels hold a format's bytes.
enum GLVideoProgram : uint32_t {
    GL_VIDEO_PACKED_TO_RGB = 0,  // UYVY and YUY2
    GL_VIDEO_PACKED_TO_YUV = 1,
    GL_VIDEO_RECT_TO_RGB = 2,
    GL_VIDEO_RECT_TO_NV12 = 3,
    GL_VIDEO_RECT_TO_YV12 = 4,
    GL_VIDEO_NV12_TO_RGB = 5,
    GL_VIDEO_NV12_ARRAY_TO_RGB = 6,
    GL_VIDEO_YV12_TO_RGB = 7,
    GL_VIDEO_NV12_TO_YUV = 8,
    GL_VIDEO_NV12_ARRAY_TO_YUV = 9,
    GL_VIDEO_WEAVE = 10,  // two fields of an interlaced picture
    GL_VIDEO_WEAVE_CHROMA = 11,
    GL_NUM_VIDEO_PROGRAMS = 12,
};
struct GLSLProgramText {
    std::string vertex;  // attributes "Attr0" and "Attr1": position and texture coordinates
    std::string fragment;
};
GLSLProgramText GLShaderVMGI_BuildVideoText(GLVideoProgram program);
