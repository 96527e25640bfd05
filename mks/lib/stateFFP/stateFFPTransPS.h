// The pixel program of the fixed pipeline: texture stages, alpha test, specular, fog and gamma.
#pragma once

#include "mks/lib/shaders/shaderTransBase.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"

// False if a stage has an argument that doesn't exist: the program is then incomplete.
[[nodiscard]] bool StateFFP_EmitPixelProgram(VMGIProgram* program, const StateFFPPixelKey& key,
                                             const ShaderTransOptions& options);
