// Our own shaders, and the rectangle over a whole target that they are drawn with.
//
// The shaders (vmgiShaders.h) are defined when they are first needed.
#pragma once

#include <cstdint>

#include "mks/renderers/shim/shimDrawState.h"

// Has `state` draw the pixel shader of this number (VMGIShader), with the fixed state that it
// needs. What differs from before is marked. From VMGI_SHADER_READ_COLOR on, the vertices are the
// rectangle's: draw 4 from 0. False if the shader or the rectangle can't be made.
[[nodiscard]] bool Shim3DQuadBlit_Bind(uint32_t shader, Shim3DDrawState* state,
                                       Shim3DDirtySet* dirty);
void Shim3DQuadBlit_Stop();
