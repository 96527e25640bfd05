// Views, samplers and blend states for those who don't define any: legacy contexts and our own
// draws.
//
// The renderer's object for a description is made when it is first asked for, and kept in a cache.
// An object that leaves its cache is taken out of every context that binds it, and the next legacy
// draw binds a new one.
#pragma once

#include <cstdint>
#include <memory>

#include "mks/renderers/shim/shimInt.h"

void Shim3DSurfaceViews_Start();  // the caches of views and blend states

struct Shim3DViewKey {
    uint32_t kind;  // Shim3DViewKind
    uint32_t sid;
    uint32_t srgb;  // 0 or 1
    uint32_t firstMip;
    uint32_t mipLevels;
    uint32_t firstSlice;
    uint32_t arraySize;
};
static_assert(sizeof(Shim3DViewKey) == 7 * 4);

// Null without a surface, and when the renderer can't make it. It lives until the cache needs its
// place: a draw that gets several first asks for room.
Shim3DView* Shim3DSurfaceViews_Get(const Shim3DViewKey& key);
// Of one image, as a target.
Shim3DView* Shim3DSurfaceViews_GetTarget(Shim3DViewKind kind, const MKSRenderImageId& image,
                                         bool srgb);
// Of a whole surface, as a texture.
Shim3DView* Shim3DSurfaceViews_GetTexture(uint32_t sid, bool srgb);

void Shim3DSurfaceViews_RemoveSurface(uint32_t sid);

std::unique_ptr<HashCache> Shim3DLegacySamplers_Create();
// For a legacy texture stage and its texture.
Shim3DSampler* Shim3DLegacySamplers_Get(HashCache* samplers, const Svga3dTextureStage& stage);

// Where a legacy texture stage is bound: 0 to 15 are the pixel shader's, 16 to 19 the vertex
// shader's.
inline constexpr uint32_t SHIM3D_LEGACY_TEXTURES = 20;
struct Shim3DTextureSlot {
    uint32_t stage;
    uint32_t index;
};
Shim3DTextureSlot Shim3DLegacyTextureSlot(uint32_t texture);

// So that all objects that one legacy draw can bind have a place beside each other.
void Shim3DSurfaceViews_MakeRoom(HashCache* samplers);

// For the blend states among a legacy context's render states.
Shim3DBlendState* Shim3DLegacyBlendStates_Get(const SVGALegacyContextState& state);
