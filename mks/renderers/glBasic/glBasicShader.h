// The programs of the 2D-only GL renderer, and drawing a rectangle with one of them.
#pragma once

#include <cstdint>

#include "mks/renderers/gl/host/vmgl.h"

enum class GLBasicProgram : uint32_t {
    Blit,         // the source's texels
    BlitXRGB,     // with an alpha of 1
    Widen,        // of 16 bits a pixel, to the colours that the processor makes of them
    PaletteBlit,  // looked up in the palette, which is the second texture
    WindowScale,  // the average of eight texels of what a pixel covers
    ColorKey,     // those of the second texture, where the source has the key
    YUVBlit,      // of packed video
    YV12Blit,     // of planar video
    Clear,        // one colour
    Count
};

// What a program needs besides its textures. One that hasn't the uniform ignores it.
enum class GLBasicUniform : uint32_t {
    Color,         // to clear with; the key
    Tolerance,     // how far the sum of the channels may be from the key
    OverlayStart,  // where the second texture begins, in texels of the source
    SourceSize,    // in texels
    SecondSize,    // of the second texture
    FilterSize,    // the part of the source that a pixel covers, of its whole size
    Levels,        // the highest value of each channel
    ImageHeight,   // in pixels
    IsUYVY,
    Count
};

// Builds the programs, and sets the GL state that stays. A program that the driver refuses is
// missing from then on, and what needs it isn't drawn; its text is in the log.
void GLBasicInitShaders();
void GLBasicDestroyShaders();

// For the next draws. False when the program is missing.
[[nodiscard]] bool GLBasicUseProgram(GLBasicProgram program);
// Of the program in use.
void GLBasicSetUniform(GLBasicUniform uniform, float x, float y = 0, float z = 0, float w = 0);

// In texels, with the size of the whole texture or window that it is part of.
struct GLBasicRect {
    float x, y, width, height;
    float wholeWidth, wholeHeight;
};
// Draws `source` of the texture in unit 0 onto `target` of the framebuffer that is bound.
void GLBasicDrawQuad(const GLBasicRect& source, const GLBasicRect& target);
