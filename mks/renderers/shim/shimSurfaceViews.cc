/*
 * Gives legacy draws their views, samplers and blend states, each from a cache whose key is plain
 * bytes. A miss has the renderer create the object; an eviction first takes it out of every
 * context and then destroys it. Contexts that lose a view or a sampler note it as pending legacy
 * state, so that a later draw looks for it again, unless the surface itself is gone. A draw must
 * make room before it asks for its first object, or a later request could evict one that it
 * already holds. Views and blend states have one cache each in `shim3D`, while the sampler cache
 * is passed in by the caller.
 */
#include "mks/renderers/shim/shimSurfaceViews.h"

#include <cmath>
#include <cstring>

#include "lib/misc/encoding/cityHash.h"
#include "lib/svga/svga3dFormat.h"

namespace {

constexpr uint32_t kMaxViews = 2048;
constexpr uint32_t kMaxBlendStates = 512;
// The view and sampler caches must hold at least what one draw needs, 29 and 20 entries. With
// less, the loop that makes room would never end.
constexpr uint32_t kMaxLegacySamplers = 256;

// Of one legacy draw: 20 textures, 8 colour targets and the depth target.
constexpr uint32_t kViewsOfDraw = 29;
// One for each legacy texture: 16 of the pixel shader and 4 of the vertex shader.
constexpr uint32_t kSamplersOfDraw = 20;

constexpr uint32_t kPixelTextures = 16;  // texture stages; the next four are the vertex shader's
constexpr uint32_t kVertexTextures = 4;

constexpr uint32_t kCubeFaces = 6;
constexpr uint32_t kAddressClampToEdge = 6;
constexpr uint32_t kFilterAnisotropic = 3;
constexpr uint32_t kCompareLessEqual = 4;

// An entry and its key, which is its first member.
template <typename Key, typename Object>
struct Entry : Shim3DMemory {
    Key key;
    Object* object;
};

template <typename Key>
uint64_t HashKey(const void* key) {
    return CityHash64(key, sizeof(Key));
}
template <typename Key>
bool SameKey(const void* a, const void* b) {
    return std::memcmp(a, b, sizeof(Key)) == 0;
}
template <typename Key>
std::unique_ptr<HashCache> CreateCache(uint32_t capacity, HashCacheEvictFn evict) {
    // Keys are hashed and compared byte by byte, so equal keys must have equal bytes. This rejects
    // keys with padding or floats at compile time, which is why a float is kept as its bits.
    static_assert(std::has_unique_object_representations_v<Key>);
    return HashCache_Create(capacity, HashKey<Key>, SameKey<Key>, evict);
}

// The object for the key, made by `create` if the cache doesn't have it. One that can't be made
// isn't kept.
template <typename Object, typename Key, typename Create>
Object* GetOrCreate(HashCache* cache, const Key& key, Create create) {
    using CacheEntry = Entry<Key, Object>;
    if (void* found = HashCache_Lookup(cache, &key, HashKey<Key>(&key))) {
        return static_cast<CacheEntry*>(found)->object;
    }
    // A failure isn't remembered, so the next request with this key has the renderer try again.
    Object* object = create();
    if (object) {
        auto* entry = new CacheEntry{{}, key, object};
        // The cache gets the address of the key inside the entry, and the entry as its value. The
        // eviction function deletes the entry.
        HashCache_Insert(cache, &entry->key, entry);
    }
    return object;
}

// Calls visit(binding, texture stage) for all bindings of a context that legacy textures have.
template <typename Visit>
void ForEachLegacyTexture(Shim3DContext* context, Visit visit) {
    for (uint32_t i = 0; i < kPixelTextures + kVertexTextures; i++) {
        const Shim3DTextureSlot slot = Shim3DLegacyTextureSlot(i);
        visit(&context->state.stageBindings[slot.stage][slot.index], i);
    }
}

// ---- Views ----

using ViewEntry = Entry<Shim3DViewKey, Shim3DView>;

// Set while the views of a surface are removed, which can't be bound again.
bool isSurfaceGone = false;

// Clears all places where the context has this view. If the surface still exists, the legacy state
// is marked, so that the next legacy draw fetches a new view. If it is gone, there is nothing to
// fetch, and the empty slot itself is marked for the renderer.
void UnbindView(Shim3DContext* context, const ViewEntry& entry) {
    Shim3DDrawState& state = context->state;
    Shim3DDirtySet& dirty = context->dirty;
    switch (entry.key.kind) {
        case SHIM3D_VIEW_SHADER_RESOURCE:
            // One texture may be bound at several stages, so the walk goes on after a match.
            ForEachLegacyTexture(context, [&](Shim3DStageBinding* binding, uint32_t texture) {
                if (binding->view != entry.object) {
                    return;
                }
                binding->view = nullptr;
                if (isSurfaceGone) {
                    const Shim3DTextureSlot slot = Shim3DLegacyTextureSlot(texture);
                    dirty.groups |= SHIM3D_DIRTY_SHADER_RESOURCES;
                    // Legacy textures have indices below 16 in their stage, so the first 64-bit
                    // word is enough. Texture 17 is bit 1 of the vertex stage here, but bit 17 in
                    // texturesWithoutView.
                    dirty.slots[slot.stage].shaderResources[0] |= uint64_t{1} << slot.index;
                } else {
                    context->texturesWithoutView |= 1u << texture;
                    context->pendingLegacyDirty |= SVGA_LEGACY_DIRTY_TEXTURE_STAGES;
                }
            });
            return;
        case SHIM3D_VIEW_RENDER_TARGET:
            for (Shim3DView*& view : state.renderTargetViews) {
                if (view != entry.object) {
                    continue;
                }
                view = nullptr;
                if (isSurfaceGone) {
                    dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
                    // The position isn't tracked: all targets count as changed.
                    dirty.renderTargetCount = kSVGADXRenderTargets;
                } else {
                    context->pendingLegacyDirty |= SVGA_LEGACY_DIRTY_RENDER_TARGETS;
                }
            }
            return;
        default:
            if (state.depthStencilView != entry.object) {
                return;
            }
            state.depthStencilView = nullptr;
            if (isSurfaceGone) {
                dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
            } else {
                context->pendingLegacyDirty |= SVGA_LEGACY_DIRTY_RENDER_TARGETS;
            }
    }
}

void EvictView(void*, void* value) {
    std::unique_ptr<ViewEntry> entry(static_cast<ViewEntry*>(value));
    // All contexts must let go of the view before it is destroyed, or one of them would keep a
    // dangling pointer.
    Shim3DForEachContext([&](Shim3DContext& context) { UnbindView(&context, *entry); });
    shim3D.ops->DestroyView(entry->object);
}

// ---- Samplers ----

struct SamplerKey {
    // The bit fields add up to exactly 16 bits: three of 3, three of 2 and one of 1. With the two
    // bytes and the four words after them the key has 20 bytes and no padding.
    uint16_t addressU : 3;
    uint16_t addressV : 3;
    uint16_t addressW : 3;
    uint16_t mipFilter : 2;  // Shim3DFilter
    uint16_t magFilter : 2;
    uint16_t minFilter : 2;
    uint16_t comparison : 1;
    uint8_t srgbDecode;
    // Fills what would be a padding byte, whose value could make equal keys differ.
    uint8_t zero;
    uint32_t borderColor;
    uint32_t mipLODBias;  // a float's bits
    uint32_t maxMipLevel;
    uint32_t maxAnisotropy;
};
static_assert(sizeof(SamplerKey) == 20);

using SamplerEntry = Entry<SamplerKey, Shim3DSampler>;

void EvictSampler(void*, void* value) {
    std::unique_ptr<SamplerEntry> entry(static_cast<SamplerEntry*>(value));
    Shim3DForEachContext([&](Shim3DContext& context) {
        ForEachLegacyTexture(&context, [&](Shim3DStageBinding* binding, uint32_t texture) {
            // Samplers are shared by all textures with the same settings, so several bindings may
            // match. Each is noted by its texture number, and a later legacy draw finds it a
            // sampler again.
            if (binding->sampler == entry->object) {
                binding->sampler = nullptr;
                context.texturesWithoutSampler |= 1u << texture;
                context.pendingLegacyDirty |= SVGA_LEGACY_DIRTY_TEXTURE_STAGES;
            }
        });
    });
    shim3D.ops->DestroySampler(entry->object);
}

// 0 and 1 become point, 2 and above linear. Anisotropic filtering, 3, is therefore linear here,
// and its level is passed on separately.
Shim3DFilter FilterClass(uint32_t filter) {
    return filter < 2 ? SHIM3D_FILTER_POINT : SHIM3D_FILTER_LINEAR;
}

bool IsDecoded(const Svga3dTextureStage& stage, uint32_t sid, uint32_t format) {
    const uint32_t flags = SVGA3dFormat_GetInfo(format).flags;
    // If the renderer has the surface as sRGB, the guest's gamma decides: 2.2 decodes and 1.0
    // doesn't, and float formats are never decoded. For other surfaces the format's own flag
    // decides.
    if (shim3D.ops->IsSurfaceSRGB(sid)) {
        return std::bit_cast<float>(stage[SVGA3D_TS_GAMMA]) > 1 && !(flags & SVGA3D_FMT_FLOAT);
    }
    return flags & SVGA3D_FMT_SRGB;
}

SamplerKey MakeSamplerKey(const Svga3dTextureStage& stage) {
    const uint32_t sid = stage[SVGA3D_TS_BOUND_TEXTURE];
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
    // A stage without a surface still gets a valid key, as if the format were 0, and the renderer
    // isn't asked about the surface.
    const uint32_t format = surface ? surface->format : 0;
    const bool isCube = surface && shim3D.ops->GetSurfaceDimension(sid) == MKS_USAGE_CUBE;
    const auto address = [&](SVGA3dTextureState state) {
        // Cube maps are clamped to the edge on all three axes, whatever the guest has set.
        return isCube ? kAddressClampToEdge : stage[state];
    };
    const uint32_t mip = stage[SVGA3D_TS_MIP_FILTER];
    const uint32_t mag = stage[SVGA3D_TS_MAG_FILTER];
    const uint32_t min = stage[SVGA3D_TS_MIN_FILTER];
    // One anisotropic filter of the three is enough to turn anisotropy on for the whole sampler.
    const bool isAnisotropic =
        mip == kFilterAnisotropic || mag == kFilterAnisotropic || min == kFilterAnisotropic;
    const uint32_t bias = stage[SVGA3D_TS_LOD_BIAS];

    // Clears the filler byte too, which isn't set below.
    SamplerKey key = {};
    key.addressU = address(SVGA3D_TS_ADDRESS_U);
    key.addressV = address(SVGA3D_TS_ADDRESS_V);
    key.addressW = address(SVGA3D_TS_ADDRESS_W);
    // Only the mip filter has a "none": 0 means no mipmapping here, while for the other two
    // filters it means point.
    key.mipFilter = mip == 0 ? SHIM3D_FILTER_NONE : FilterClass(mip);
    key.magFilter = FilterClass(mag);
    key.minFilter = FilterClass(min);
    // Textures of these depth formats are sampled with a comparison.
    key.comparison = format == SVGA3D_Z_D16 || format == SVGA3D_Z_D24S8 || format == SVGA3D_Z_D24X8;
    key.srgbDecode = surface && IsDecoded(stage, sid, format);
    key.borderColor = stage[SVGA3D_TS_BORDER_COLOR];
    // A NaN or infinite bias from the guest counts as no bias.
    key.mipLODBias = std::isfinite(std::bit_cast<float>(bias)) ? bias : 0;
    key.maxMipLevel = stage[SVGA3D_TS_MIP_MAP_LEVEL];
    // A level of 0 is raised to 1. Without an anisotropic filter the level is 1 whatever the guest
    // has set, so that a leftover 16 doesn't lead to another sampler.
    key.maxAnisotropy = isAnisotropic ? std::max(stage[SVGA3D_TS_ANISOTROPIC_LEVEL], 1u) : 1;
    return key;
}

// ---- Blend states ----

struct BlendKey {
    // Seven words and four write masks make 44 bytes without padding. The fields are wider than
    // the renderer's own bytes for that reason.
    uint32_t enable;
    uint32_t src, dst, op;
    uint32_t srcAlpha, dstAlpha, opAlpha;
    std::array<uint32_t, 4> writeMasks;
};
static_assert(sizeof(BlendKey) == 44);

using BlendEntry = Entry<BlendKey, Shim3DBlendState>;

// The factors and the equation of a plain copy.
constexpr uint32_t kBlendZero = 1;
constexpr uint32_t kBlendOne = 2;
constexpr uint32_t kBlendAdd = 1;

constexpr uint8_t kWriteAll = 0xF;

void EvictBlendState(void*, void* value) {
    std::unique_ptr<BlendEntry> entry(static_cast<BlendEntry*>(value));
    Shim3DForEachContext([&](Shim3DContext& context) {
        // A context whose blend state goes is marked, so that the renderer doesn't go on with the
        // destroyed object.
        if (context.state.blendState == entry->object) {
            context.state.blendState = nullptr;  // the next legacy draw looks for another
            context.dirty.groups |= SHIM3D_DIRTY_BLEND_STATE;
        }
    });
    shim3D.ops->DestroyBlendState(entry->object);
}

void EvictOldest(HashCache* cache, uint32_t numFree) {
    // With a capacity of 2048 and 2030 entries used, 18 are free, so a draw that needs 29 evicts
    // 11. A cache with enough free entries is left alone.
    while (HashCache_GetCapacity(cache) - HashCache_GetNumUsed(cache) < numFree) {
        HashCache_EvictOldest(cache);
    }
}

}  // namespace

Shim3DTextureSlot Shim3DLegacyTextureSlot(uint32_t texture) {
    // Texture 5 is slot 5 of the pixel shader, and texture 17 is slot 1 of the vertex shader.
    return texture < kPixelTextures
               ? Shim3DTextureSlot{VMGI_PROGRAM_PIXEL, texture}
               : Shim3DTextureSlot{VMGI_PROGRAM_VERTEX, texture - kPixelTextures};
}

void Shim3DSurfaceViews_Start() {
    shim3D.legacyBlendStates = CreateCache<BlendKey>(kMaxBlendStates, EvictBlendState);
    shim3D.surfaceViews = CreateCache<Shim3DViewKey>(kMaxViews, EvictView);
}

// ---- Views ------------------------------------------------------------------------------------

Shim3DView* Shim3DSurfaceViews_Get(const Shim3DViewKey& key) {
    // Without a surface there is no view, and the cache isn't consulted.
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(key.sid);
    if (!surface) {
        return nullptr;
    }
    // The format and the dimension aren't part of the key, as they follow from the surface. So all
    // views of a surface must be removed before its id is used for another.
    return GetOrCreate<Shim3DView>(shim3D.surfaceViews.get(), key, [&] {
        MKSSurfaceUsageKind dimension = shim3D.ops->GetSurfaceDimension(key.sid);
        // A target shows faces of a cube map as slices of a 2D image. Only a shader samples it as
        // a cube.
        if (dimension == MKS_USAGE_CUBE && key.kind != SHIM3D_VIEW_SHADER_RESOURCE) {
            dimension = MKS_USAGE_2D;
        }
        return shim3D.ops->CreateView({
            .kind = static_cast<Shim3DViewKind>(key.kind),
            .sid = key.sid,
            .format = surface->format,
            .srgb = key.srgb != 0,
            .dimension = dimension,
            .firstMip = key.firstMip,
            .mipLevels = key.mipLevels,
            .firstSlice = key.firstSlice,
            .arraySize = key.arraySize,
            .firstElement = 0,
            .numElements = 0,
        });
    });
}

Shim3DView* Shim3DSurfaceViews_GetTarget(Shim3DViewKind kind, const MKSRenderImageId& image,
                                         bool srgb) {
    // One mip level and one slice, the image's face: mip level 2 of face 3 gives first level 2,
    // one level, first slice 3 and one slice.
    return Shim3DSurfaceViews_Get({kind, image.surfaceId, srgb, image.mipLevel, 1, image.face, 1});
}

Shim3DView* Shim3DSurfaceViews_GetTexture(uint32_t sid, bool srgb) {
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
    if (!surface) {
        return nullptr;
    }
    const bool isCube = shim3D.ops->GetSurfaceDimension(sid) == MKS_USAGE_CUBE;
    // A texture's view has all mip levels, and all six faces of a cube map.
    return Shim3DSurfaceViews_Get({SHIM3D_VIEW_SHADER_RESOURCE, sid, srgb, 0, surface->mipLevels, 0,
                                   isCube ? kCubeFaces : 1});
}

void Shim3DSurfaceViews_RemoveSurface(uint32_t sid) {
    HashCache* cache = shim3D.surfaceViews.get();
    // The flag reaches UnbindView through the eviction function, which has no argument for it. It
    // must be reset afterwards, or ordinary evictions would no longer have their views fetched
    // again.
    isSurfaceGone = true;
    HashCache_ForEach(cache, [&](void* key, void*) {
        if (static_cast<const Shim3DViewKey*>(key)->sid == sid) {
            HashCache_Remove(cache, key);
        }
    });
    isSurfaceGone = false;
}

// ---- Samplers ---------------------------------------------------------------------------------

std::unique_ptr<HashCache> Shim3DLegacySamplers_Create() {
    return CreateCache<SamplerKey>(kMaxLegacySamplers, EvictSampler);
}

Shim3DSampler* Shim3DLegacySamplers_Get(HashCache* samplers, const Svga3dTextureStage& stage) {
    // The sampler is made from the key alone and not from the stage. Whatever the key leaves out
    // or changes can't make two samplers with the same key differ. The guest's mip level becomes
    // the lower LOD bound, and the upper bound of 1000 is beyond any real mip chain.
    const SamplerKey key = MakeSamplerKey(stage);
    return GetOrCreate<Shim3DSampler>(samplers, key, [&] {
        return shim3D.ops->CreateSampler({
            .addressU = key.addressU,
            .addressV = key.addressV,
            .addressW = key.addressW,
            .mipFilter = static_cast<Shim3DFilter>(key.mipFilter),
            .magFilter = static_cast<Shim3DFilter>(key.magFilter),
            .minFilter = static_cast<Shim3DFilter>(key.minFilter),
            .comparison = key.comparison != 0,
            .comparisonFunc = kCompareLessEqual,
            .srgbDecode = key.srgbDecode != 0,
            .borderColor = StateFFP_UnpackColor(key.borderColor),
            .minLOD = static_cast<float>(key.maxMipLevel),
            .maxLOD = 1000,
            .mipLODBias = std::bit_cast<float>(key.mipLODBias),
            .maxAnisotropy = key.maxAnisotropy,
        });
    });
}

void Shim3DSurfaceViews_MakeRoom(HashCache* samplers) {
    // This has to come before the first lookup of a draw. It assumes the worst case, in which
    // every object is missing: nothing that the draw has already fetched is then evicted by its
    // own later requests.
    EvictOldest(samplers, kSamplersOfDraw);
    EvictOldest(shim3D.surfaceViews.get(), kViewsOfDraw);
}

// ---- Blend states -----------------------------------------------------------------------------

Shim3DBlendState* Shim3DLegacyBlendStates_Get(const SVGALegacyContextState& state) {
    const auto& values = state.renderStates;
    // Without blending the key has the factors of a plain copy, so leftover guest factors don't
    // lead to more blend states. The write masks count in either case.
    BlendKey key = {
        .enable = values[SVGA3D_RS_BLEND_ENABLE] != 0,
        .src = kBlendOne,
        .dst = kBlendZero,
        .op = kBlendAdd,
        .srcAlpha = kBlendOne,
        .dstAlpha = kBlendZero,
        .opAlpha = kBlendAdd,
        .writeMasks = {values[SVGA3D_RS_COLOR_WRITE_ENABLE], values[SVGA3D_RS_COLOR_WRITE_ENABLE_1],
                       values[SVGA3D_RS_COLOR_WRITE_ENABLE_2],
                       values[SVGA3D_RS_COLOR_WRITE_ENABLE_3]}};
    if (key.enable) {
        const bool isSeparate = values[SVGA3D_RS_SEPARATE_ALPHA_BLEND_ENABLE] != 0;
        key.src = values[SVGA3D_RS_SRC_BLEND];
        key.dst = values[SVGA3D_RS_DST_BLEND];
        key.op = values[SVGA3D_RS_BLEND_EQUATION];
        // Unless alpha is blended separately, it gets the colour's factors and equation, and the
        // guest's alpha values are ignored.
        key.srcAlpha = isSeparate ? values[SVGA3D_RS_SRC_BLEND_ALPHA] : key.src;
        key.dstAlpha = isSeparate ? values[SVGA3D_RS_DST_BLEND_ALPHA] : key.dst;
        key.opAlpha = isSeparate ? values[SVGA3D_RS_BLEND_EQUATION_ALPHA] : key.op;
    }
    return GetOrCreate<Shim3DBlendState>(shim3D.legacyBlendStates.get(), key, [&] {
        std::array<MKSRenderBlendTarget, kSVGADXRenderTargets> targets;
        // All targets share the same blending and start with every channel written.
        targets.fill({.blendEnable = static_cast<uint8_t>(key.enable),
                      .srcBlend = static_cast<uint8_t>(key.src),
                      .destBlend = static_cast<uint8_t>(key.dst),
                      .blendOp = static_cast<uint8_t>(key.op),
                      .srcBlendAlpha = static_cast<uint8_t>(key.srcAlpha),
                      .destBlendAlpha = static_cast<uint8_t>(key.dstAlpha),
                      .blendOpAlpha = static_cast<uint8_t>(key.opAlpha),
                      .renderTargetWriteMask = kWriteAll,
                      .logicOpEnable = 0,
                      .logicOp = 0});
        // The guest has masks for the first four targets only; the others keep writing all
        // channels. Only the low four bits count: 0x17 becomes 0x7.
        for (size_t i = 0; i < key.writeMasks.size(); i++) {
            targets[i].renderTargetWriteMask = key.writeMasks[i] & kWriteAll;
        }
        return shim3D.ops->CreateBlendState(false, true, targets);
    });
}
