// Textures of shader cases (mks/lib/vmgi/testing/shaderCases.h) as surfaces of the renderer.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/lib/vmgi/testing/vmgiInterpreter.h"

// What a texture can be. One of 8 bits a channel, where all texels allow it, is of more use: GL has
// several ways to keep it.
struct GLCaseFormats {
    uint32_t packed;
    std::array<uint8_t, 4> shifts;  // of red, green, blue and alpha
    uint32_t vectors;               // four words a texel
};
struct GLCaseSurface {
    uint32_t sid;
    uint32_t format;
};
GLCaseSurface GLCase_DefineTexture(const VMGITestTexture& texture, const GLCaseFormats& formats);

// A buffer with these contents.
uint32_t GLCase_DefineBuffer(std::span<const std::byte> contents, uint16_t flags);
