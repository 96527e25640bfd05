// Brings a legacy context's keys into line with its state.
#pragma once

#include <cstdint>
#include <span>

#include "lib/svga/svga3dState.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/renderers/shim/shimTypes.h"

// What the keys need to know of a bound texture.
struct StateFFPTextureQueries {
    MKSSurfaceUsageKind (*dimension)(uint32_t sid);
    uint32_t (*format)(uint32_t sid);
};

// Before each draw and clear, which has no vertex elements. `primitiveType` is that of the draw's
// first range, 0 for a clear. True if the keys were made anew: then the programs must be looked up
// again.
bool StateFFP_UpdateKeys(const SVGALegacyContextState& state,
                         std::span<const MKSRenderVertexDecl> elements, bool preTransformed,
                         const SVGALegacyDirtySet& changes, const StateFFPTextureQueries& textures,
                         uint32_t primitiveType, const Shim3DCaps& caps, StateFFPKeyBlock* keys);

// For a further range of the same draw, whose class differs.
void StateFFP_SetPrimClass(StateFFPKeyBlock* keys, StateFFPPrimClass primClass);
