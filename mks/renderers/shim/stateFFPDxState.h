// The depth-stencil and rasterizer states that DX contexts bind.
//
// There is one table of each, with 256 places. Ids are the lowest free ones, MKS_RENDER_NO_ID when
// all are taken.
#pragma once

#include <cstdint>

#include "mks/renderers/mksRenderTypes.h"
#include "mks/renderers/shim/shimDrawState.h"

uint32_t StateFFP_DefineDepthStencil(const MKSRenderDepthStencilState& state);
void StateFFP_DestroyDepthStencil(uint32_t id);
uint32_t StateFFP_DefineRasterizer(const MKSRenderRasterizerState& state);
void StateFFP_DestroyRasterizer(uint32_t id);
void StateFFP_DestroyAllDxStates();

// Copy a state into the fields that it describes and return these as bits of Shim3DFixedItem. An id
// without a state changes nothing.
uint64_t StateFFP_ApplyDepthStencil(uint32_t id, uint32_t stencilRef, Shim3DFixedState* fixed);

enum StateFFPMultisampleMode : uint8_t {
    STATEFFP_MULTISAMPLE_OFF = 0,
    STATEFFP_MULTISAMPLE_ON = 1,
    STATEFFP_MULTISAMPLE_NOT_LINES = 2,
};
// The multisample mode depends on what is drawn, so the caller gets it instead.
uint64_t StateFFP_ApplyRasterizer(uint32_t id, Shim3DFixedState* fixed,
                                  StateFFPMultisampleMode* multisampleMode);
