// Guest shaders that a renderer may have own code for.
#pragma once

#include <cstdint>
#include <span>

// For VMGI_PROPERTY_KNOWN_SHADER: 0 if the pixel shader isn't one of them, token for token.
enum ShaderTransKnownShader : uint32_t {
    SHADERTRANS_KNOWN_NONE = 0,
    SHADERTRANS_KNOWN_COPY = 7,  // the texel at t1
};
ShaderTransKnownShader ShaderTrans_KnownShaderId(std::span<const uint32_t> tokens);
