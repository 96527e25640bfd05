// Instructions as GLSL. See glslMain.h.
#pragma once

#include <cstdint>
#include <span>

#include "mks/renderers/gl/shaders/glslMain.h"

// Translates a program of that kind. On success the stage is complete; false, with an empty stage,
// for tokens that can't be read. Instructions that have no translation are logged and left out, and
// a program nested too deeply for GLSL compilers gets empty texts, so that it doesn't link.
[[nodiscard]] bool GLShaderVMGI_TranslateBody(const GLSLTarget& target, VMGIProgramKind kind,
                                              std::span<const uint32_t> tokens,
                                              GLShaderVMGIStage* stage);
