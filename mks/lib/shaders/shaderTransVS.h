// Legacy guest vertex shaders, 1.0 to 3.0, as intermediate programs.
#pragma once

#include <span>

#include "mks/lib/shaders/shaderTransBase.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"

// False if the shader breaks a rule.
[[nodiscard]] bool ShaderTransVS_Translate(VMGIProgram* program, std::span<const uint32_t> tokens,
                                           const StateFFPVertexKey& key, bool hasNativeLoops,
                                           const ShaderTransOptions& options);
