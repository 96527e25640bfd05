// The renderer's own programs, and drawing rectangles with them.
#pragma once

#include <array>
#include <cstdint>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/shaders/glslGeometry.h"

enum class GLProgram : uint32_t {
    // Copies, by the source's target. "layer" is the array's element, the cube's face (of a cube
    // array 6 * element + face) or the depth from 0 to 1.
    Copy1D,
    Copy1DArray,
    Copy2D,
    Copy2DArray,
    Copy3D,
    CopyCube,
    CopyCubeArray,
    CopyDepth1D,  // the same into depth buffers
    CopyDepth1DArray,
    CopyDepth2D,
    CopyDepth2DArray,
    CopyDepth3D,
    CopyDepthCube,
    CopyDepthCubeArray,
    CopySamples,  // "sample" of a multisampled texture into the same one; with "layer"
    CopySamplesArray,
    CopyDepthSamples,
    CopyDepthSamplesArray,
    CopyOpaque,  // alpha becomes 1
    CopyXRBias,  // of the extended range to plain colours
    BoxFilter,   // "filterSize": the footprint of a pixel
    Fill,        // "color"
    Scaled,      // times "scale"
    ColorKey,    // all but "transColor"; with alpha if "honorAlpha" is 1
    Overlay,     // S1 where S0 has "colorKey"
    Palette,     // S0's red looked up in S1
    TextBlend,   // see GLLogicOps_ClearTypeBlend
    TextGammaBlend,
    ChangeCompare,  // see glChangeMap.h
    ChangeReduce,
    FirstVideo,
    Count = FirstVideo + GL_NUM_VIDEO_PROGRAMS,
};

// False, with the driver's reasons in the log, when one of them doesn't work.
[[nodiscard]] bool GLPrograms_Init();
void GLPrograms_Exit();

// Makes it current. False when the host can't run it (cube arrays and samples need GLSL 4.00).
[[nodiscard]] bool GLPrograms_Use(GLProgram program);
// Uniforms of the current one.
void GLPrograms_Set(const char* name, float x);
void GLPrograms_Set(const char* name, float x, float y);
void GLPrograms_Set(const char* name, const std::array<float, 4>& value);
void GLPrograms_SetInt(const char* name, int32_t value);

// In pixels. Sizes may be negative, to turn the picture over.
struct GLRect {
    float x;
    float y;
    float width;
    float height;
};

enum GLQuadFlags : uint32_t {
    GL_QUAD_ENCODE_SRGB = 0x1,
    GL_QUAD_DEPTH = 0x2,     // writes depth instead of colours
    GL_QUAD_BLEND = 0x4,     // with the functions that are set
    GL_QUAD_LOGIC_OP = 0x8,  // leaves it on
    GL_QUAD_SAMPLES = 0x10,  // the program chooses the samples
};

// Draws a rectangle into the bound framebuffer with the current program. `src` is scaled to the
// texture's coordinates, 0 to 1. What the next draw has to send again is marked.
void GLManagerUtil_DrawQuad(const GLRect& src, uint32_t srcWidth, uint32_t srcHeight,
                            const GLRect& dst, uint32_t dstWidth, uint32_t dstHeight,
                            uint32_t flags);
