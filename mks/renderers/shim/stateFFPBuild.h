// Programs for the keys of a legacy context: generated from its fixed-function state, or translated
// from the guest's shaders.
//
// `shader` is the bytecode of the guest's shader that the key names, empty if it names none. All
// return false, with an empty result, for a program that can't be built: the draw is left out.
#pragma once

#include <span>
#include <vector>

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/vmgiProgram.h"
#include "mks/renderers/shim/shimTypes.h"

[[nodiscard]] bool StateFFP_BuildVertexProgram(const StateFFPKeyBlock& keys,
                                               std::span<const uint32_t> shader,
                                               const Shim3DCaps& caps, VMGIProgramResult* result,
                                               VMGIInputMap* inputs,
                                               std::vector<VMGIOutputSemantic>* outputs);
// For the outputs of the vertex program before it.
[[nodiscard]] bool StateFFP_BuildGeometryProgram(const StateFFPKeyBlock& keys,
                                                 std::span<const VMGIOutputSemantic> vertexOutputs,
                                                 VMGIProgramResult* result);
[[nodiscard]] bool StateFFP_BuildPixelProgram(const StateFFPKeyBlock& keys,
                                              std::span<const uint32_t> shader,
                                              const Shim3DCaps& caps, VMGIProgramResult* result);
