// Legacy guest pixel shaders, 2.0 to 3.0, as intermediate programs. What the context's state adds
// to any pixel program (colour keys, alpha test, fog, gamma) is in them too.
#pragma once

#include <span>

#include "mks/lib/shaders/shaderTransBase.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"

// Which renderer the program is for.
struct ShaderTransPSCaps {
    bool hasNativeLoops;
    bool hasKnownShaders;  // it is told of shaders that it has own code for
};

// False if the shader breaks a rule.
[[nodiscard]] bool ShaderTransPS_Translate(VMGIProgram* program, std::span<const uint32_t> tokens,
                                           const StateFFPPixelKey& key,
                                           const ShaderTransPSCaps& caps,
                                           const ShaderTransOptions& options);
