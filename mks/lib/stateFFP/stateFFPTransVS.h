// The vertex program of the fixed pipeline: transforms, lights, fog, point size and texture
// coordinates. stateFFPLight.cc has the lights, stateFFPTexCoord.cc the coordinates.
#pragma once

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/vmgiEmit.h"

// False if the vertices have no position, or are blended without weights: the program is then
// incomplete.
[[nodiscard]] bool StateFFP_EmitVertexProgram(VMGIProgram* program, const StateFFPVertexKey& key);
