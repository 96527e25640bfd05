// Legacy guest pixel shaders, 1.0 to 1.4, as intermediate programs.
//
// In versions 1.0 to 1.3 a texture register tn is its stage: an instruction that writes it samples
// the texture of stage n, with the stage's state. shaderTransPS1xTex.cc has these instructions.
#pragma once

#include <span>

#include "mks/lib/shaders/shaderTransBase.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"

// False if the shader breaks a rule.
[[nodiscard]] bool ShaderTransPS1x_Translate(VMGIProgram* program, std::span<const uint32_t> tokens,
                                             const StateFFPPixelKey& key,
                                             const ShaderTransOptions& options);
