// The geometry program of legacy contexts, between their vertex and pixel programs. It hands the
// vertices on, and does what the renderer can't: wide points and sprites, and texture coordinates
// that wrap around a cylinder.
#pragma once

#include <span>

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/vmgiEmit.h"

// False if there is no kind of primitive to draw.
[[nodiscard]] bool StateFFPGS_EmitProgram(VMGIProgram* program,
                                          const StateFFPGeometryExtension& key,
                                          std::span<const VMGIOutputSemantic> vertexOutputs);
