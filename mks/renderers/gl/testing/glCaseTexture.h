// Textures of shader cases (mks/lib/vmgi/testing/shaderCases.h) as surfaces of the renderer.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "lib/svga/svga3dRegion.h"
#include "mks/lib/vmgi/testing/shaderCases.h"
#include "mks/renderers/mksRenderTypes.h"

// What a texture can be. One of 8 bits a channel, where all texels allow it, is of more use: GL has
// several ways to keep it.
struct GLCaseFormats {
    uint32_t packed;
    std::array<uint8_t, 4> shifts;  // of red, green, blue and alpha
    uint32_t vectors;               // four words a texel
};

struct GLCaseImages {
    uint32_t format;
    Svga3dExtent extent;
    uint32_t mipLevels;
    uint32_t faces;
    bool isVolume;
    bool isCube;
    // The levels of a face, then those of the next. There are no gaps between rows or slices.
    std::vector<std::vector<std::byte>> images;
};
GLCaseImages GLCase_LayOutTexture(const VMGITestTexture& texture, const GLCaseFormats& formats);

struct GLCaseSurface {
    uint32_t sid;
    uint32_t format;
};
GLCaseSurface GLCase_DefineTexture(const VMGITestTexture& texture, const GLCaseFormats& formats);

// A buffer with these contents.
uint32_t GLCase_DefineBuffer(std::span<const std::byte> contents, uint16_t flags);

// The sampler of a unit in a DX case; `state` is that of the stage.
inline constexpr uint32_t kGLCaseSamplers = 4;  // in use
MKSRenderSamplerState GLCase_GetSampler(const ShaderCaseSettings& settings,
                                        const VMGITestState& state, uint32_t unit);
