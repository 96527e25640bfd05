// Commands that define legacy contexts and set their state.
//
// A value is stored and marked as changed; the renderer gets all of it with the next draw. In a
// list of values the wrong ones are passed over.
#include <algorithm>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/svgaShared.h"

namespace {

using Words = std::span<const uint32_t>;

// ---- Contexts ----------------------------------------------------------------------------------

struct OfContext {
    uint32_t cid;
};

SVGACmdStatus Define(const OfContext& c) {
    return SVGACmd_DoneIf(c.cid <= kSVGAHBMaxCid && SVGA3dContext_Lookup(c.cid) == nullptr &&
                          SVGAHB_DefineContext(c.cid) != nullptr);
}

SVGACmdStatus Destroy(const OfContext& c) {
    if (SVGA3dContext_Lookup(c.cid) == nullptr) {
        return SVGACmdStatus::Refused;
    }
    SVGAHB_DestroyContext(c.cid);
    return SVGACmdStatus::Done;
}

SVGACmdStatus DefineGB(const OfContext& c) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAContextEntry>(c.cid);
    return SVGACmd_DoneIf(entry && entry->cid == kSVGA3dNoId &&
                          SVGAOTable_SetEntry(c.cid, SVGAContextEntry{c.cid, kSVGA3dNoId}));
}

SVGACmdStatus DestroyGB(const OfContext& c) {
    SVGA3dContext_Destroy(c.cid);
    return SVGACmd_DoneIf(SVGA3dContext_IsDefinedGB(c.cid) &&
                          SVGAOTable_InitEntry(SVGA_OTABLE_CONTEXT, c.cid));
}

struct BindGB {
    uint32_t cid;
    uint32_t mobid;
    uint32_t isValid;  // the memory has a context's state
};
SVGACmdStatus Bind(const BindGB& c) {
    if (!SVGA3dContext_IsDefinedGB(c.cid) ||
        !SVGAMob_CoversRange(c.mobid, 0, kSVGA3dContextBytes)) {
        return SVGACmdStatus::Refused;
    }
    if (c.mobid == kSVGA3dNoId) {
        SVGA3dContext_SaveAndDestroy(c.cid);
    } else {
        SVGA3dContext_Destroy(c.cid);  // its state is in the new memory, or begins anew
        if (c.isValid == 0) {
            const SVGAMobMapping memory =
                SVGAMob_MapRange(c.mobid, SVGA_MOB_WRITE, 0, kSVGA3dContextBytes);
            if (!memory) {
                return SVGACmdStatus::Refused;
            }
            SVGA3dContext_InitStateBlock(memory.Bytes().first<kSVGA3dContextBytes>());
        }
    }
    return SVGACmd_DoneIf(SVGAOTable_SetEntry(c.cid, SVGAContextEntry{c.cid, c.mobid}));
}

SVGACmdStatus Readback(const OfContext& c) {
    if (SVGA3dContext* const context = SVGA3dContext_Lookup(c.cid)) {
        SVGA3dContext_Save(context);
        return SVGACmdStatus::Done;
    }
    return SVGACmd_DoneIf(SVGA3dContext_IsDefinedGB(c.cid));
}

SVGACmdStatus Invalidate(const OfContext& c) {
    if (!SVGA3dContext_IsDefinedGB(c.cid)) {
        return SVGACmdStatus::Refused;
    }
    SVGA3dContext_Destroy(c.cid);
    return SVGACmdStatus::Done;
}

// ---- Single values -----------------------------------------------------------------------------

// Calls set(context) and marks the group.
template <typename Set>
SVGACmdStatus SetGroup(uint32_t cid, bool isGood, SVGALegacyDirtyGroup group, Set set) {
    SVGA3dContext* const context = isGood ? SVGA3dContext_Get(cid) : nullptr;
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    set(context);
    context->dirty.groups |= group;
    return SVGACmdStatus::Done;
}

struct Transform {
    uint32_t cid;
    uint32_t type;
    Svga3dMatrix matrix;
};
SVGACmdStatus SetTransform(const Transform& c) {
    const bool isType = c.type != SVGA3D_TRANSFORM_INVALID && c.type < kSVGA3dTransforms;
    return SetGroup(c.cid, isType, SVGA_LEGACY_DIRTY_TRANSFORMS,
                    [&](SVGA3dContext* context) { context->state.transforms[c.type] = c.matrix; });
}

struct DepthRange {
    uint32_t cid;
    std::array<float, 2> range;
};
SVGACmdStatus SetDepthRange(const DepthRange& c) {
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_DEPTH_RANGE,
                    [&](SVGA3dContext* context) { context->state.depthRange = c.range; });
}

struct Material {
    uint32_t cid;
    uint32_t face;
    Svga3dMaterial material;
};
SVGACmdStatus SetMaterial(const Material& c) {
    const bool isFace = c.face != SVGA3D_FACE_INVALID && c.face <= SVGA3D_FACE_FRONT_BACK;
    return SetGroup(c.cid, isFace, SVGA_LEGACY_DIRTY_MATERIAL, [&](SVGA3dContext* context) {
        context->state.materialFace = c.face;
        context->state.material = c.material;
    });
}

struct LightData {
    uint32_t cid;
    uint32_t index;
    Svga3dLightData data;
};
SVGACmdStatus SetLightData(const LightData& c) {
    const bool isLight = c.index < kSVGA3dLights && c.data.type != SVGA3D_LIGHTTYPE_INVALID &&
                         c.data.type <= SVGA3D_LIGHTTYPE_DIRECTIONAL;
    return SetGroup(c.cid, isLight, SVGA_LEGACY_DIRTY_LIGHTS, [&](SVGA3dContext* context) {
        context->state.lights[c.index].data = c.data;
        context->dirty.lightData |= static_cast<uint8_t>(1u << c.index);
    });
}

struct LightEnabled {
    uint32_t cid;
    uint32_t index;
    uint32_t enabled;
};
SVGACmdStatus SetLightEnabled(const LightEnabled& c) {
    return SetGroup(c.cid, c.index < kSVGA3dLights, SVGA_LEGACY_DIRTY_LIGHTS,
                    [&](SVGA3dContext* context) {
                        context->state.lights[c.index].enabled = c.enabled;
                        context->dirty.lightEnable |= static_cast<uint8_t>(1u << c.index);
                    });
}

struct Rect {
    uint32_t cid;
    Svga3dRect rect;
};
SVGACmdStatus SetViewport(const Rect& c) {
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_VIEWPORT,
                    [&](SVGA3dContext* context) { context->state.viewport = c.rect; });
}
SVGACmdStatus SetScissorRect(const Rect& c) {
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_SCISSOR,
                    [&](SVGA3dContext* context) { context->state.scissorRect = c.rect; });
}

struct ClipPlane {
    uint32_t cid;
    uint32_t index;
    Svga3dVector plane;
};
SVGACmdStatus SetClipPlane(const ClipPlane& c) {
    return SetGroup(c.cid, c.index < kSVGA3dClipPlanes, SVGA_LEGACY_DIRTY_CLIP_PLANES,
                    [&](SVGA3dContext* context) { context->state.clipPlanes[c.index] = c.plane; });
}

struct RenderTarget {
    uint32_t cid;
    uint32_t type;
    Svga3dImageId image;
};
SVGACmdStatus SetRenderTarget(const RenderTarget& c) {
    if (c.type >= kSVGA3dRenderTargets) {
        return SVGACmdStatus::Refused;
    }
    if (c.image.surfaceId != kSVGA3dNoId) {
        const SVGASurface* const surface = SVGASurface_GetActive(c.image.surfaceId);
        if (surface == nullptr || !SVGA3dContext_CanRenderTo(*surface, c.type, c.image)) {
            return SVGACmdStatus::Refused;
        }
    }
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_RENDER_TARGETS, [&](SVGA3dContext* context) {
        SVGA3dContext_BindTarget(context, c.type, c.image);
    });
}

// ---- Lists of values ---------------------------------------------------------------------------

SVGACmdStatus SetRenderStates(const OfContext& c, Words pairs) {
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_RENDER_STATES, [&](SVGA3dContext* context) {
        for (; pairs.size() >= 2; pairs = pairs.subspan(2)) {
            const uint32_t state = pairs[0];
            const uint32_t value = pairs[1];
            if (state == 0 || state >= kSVGA3dRenderStates) {
                continue;
            }
            const uint32_t limit = svga3dRenderStateMaxValues[state];
            if (limit == 0 || value < limit) {
                context->state.renderStates[state] = value;
                context->dirty.renderStates[state / 64] |= uint64_t{1} << state % 64;
            }
        }
    });
}

SVGACmdStatus SetTextureStates(const OfContext& c, Words triples) {
    SVGA3dContext* const context = SVGA3dContext_Get(c.cid);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    bool isGood = true;
    for (; triples.size() >= 3; triples = triples.subspan(3)) {
        const uint32_t stage = triples[0];
        const uint32_t state = triples[1];
        const uint32_t value = triples[2];
        if (stage >= kSVGA3dTextureStages ||
            !SVGA3dContext_ValidateTextureState(
                state, value, SVGA3D_CHECK_INACTIVE | SVGA3D_CHECK_COMMAND | SVGA3D_CHECK_LOAD)) {
            isGood = false;
        } else if (state == SVGA3D_TS_BOUND_TEXTURE) {
            SVGA3dContext_BindTexture(context, stage, value);
        } else {
            context->state.textureStages[stage][state] = value;
            context->dirty.groups |= SVGA_LEGACY_DIRTY_TEXTURE_STAGES;
            context->dirty.textureStages |= 1u << stage;
            context->dirty.textureStates[stage] |= uint64_t{1} << state;
        }
    }
    return SVGACmd_DoneIf(isGood);
}

// ---- Shaders -----------------------------------------------------------------------------------

bool IsShaderType(uint32_t type) {
    return type == SVGA3D_SHADERTYPE_VS || type == SVGA3D_SHADERTYPE_PS;
}
SVGALegacyStage StageOf(uint32_t type) {
    return type == SVGA3D_SHADERTYPE_VS ? SVGA_LEGACY_VERTEX : SVGA_LEGACY_PIXEL;
}

struct Shader {
    uint32_t cid;
    uint32_t type;
    uint32_t shader;
};
SVGACmdStatus SetShader(const Shader& c) {
    if (!IsShaderType(c.type)) {
        return SVGACmdStatus::Refused;
    }
    uint32_t key = kSVGA3dNoId;
    if (c.shader != kSVGA3dNoId) {
        key = svgaUser.gbObjects ? c.shader : SVGAHB_LookupShaderSlot(c.shader, c.type, c.cid);
        const SVGA3dShader* shader = SVGA3dShader_Lookup(key);
        if (shader == nullptr) {
            SVGA3dShader_Reclaim();
            shader = SVGA3dShader_LoadFromOTable(key, c.type);
        }
        if (shader == nullptr || shader->type != c.type) {
            return SVGACmdStatus::Refused;
        }
    }
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_SHADERS, [&](SVGA3dContext* context) {
        SVGA3dContext_BindShader(context, StageOf(c.type), key);
    });
}

struct Constants {
    uint32_t cid;
    uint32_t first;
    uint32_t shaderType;
    uint32_t type;  // SVGA3dShaderConstantType
};
constexpr uint32_t kVectorWords = 4;

uint32_t CountOf(uint32_t type) {
    return type == SVGA3D_CONST_FLOAT ? kSVGA3dFloatConstants : kSVGA3dIntConstants;
}
static_assert(kSVGA3dIntConstants == kSVGA3dBoolConstants);

// Each constant has `step` words. The caller has checked the first one and the length.
SVGACmdStatus StoreConstants(const Constants& c, Words values, uint32_t step) {
    return SetGroup(c.cid, true, SVGA_LEGACY_DIRTY_CONSTANTS, [&](SVGA3dContext* context) {
        const SVGALegacyStage stage = StageOf(c.shaderType);
        SVGALegacyConstants& constants = context->state.constants[stage];
        const auto count = static_cast<uint32_t>(values.size() / step);
        for (uint32_t i = 0; i < count; i++) {
            const uint32_t* const value = &values[size_t{i} * step];
            if (c.type == SVGA3D_CONST_FLOAT) {
                memcpy(&constants.floats[c.first + i], value, sizeof constants.floats[0]);
            } else if (c.type == SVGA3D_CONST_INT) {
                memcpy(&constants.ints[c.first + i], value, sizeof constants.ints[0]);
            } else {
                constants.bools[c.first + i] = *value != 0;
            }
        }
        if (count != 0) {
            Svga3dRange& changed = context->dirty.constants[stage][c.type];
            changed.lowest = std::min(changed.lowest, static_cast<int32_t>(c.first));
            changed.highest = std::max(changed.highest, static_cast<int32_t>(c.first + count - 1));
        }
    });
}

bool CheckConstants(const Constants& c) {
    return IsShaderType(c.shaderType) && c.type <= SVGA3D_CONST_BOOL && c.first < CountOf(c.type);
}

// Every constant has a vector's place; those beyond the last are passed over.
SVGACmdStatus SetConstants(const Constants& c, Words values) {
    if (!CheckConstants(c)) {
        return SVGACmdStatus::Refused;
    }
    const size_t count = std::min<size_t>(values.size() / kVectorWords, CountOf(c.type) - c.first);
    return StoreConstants(c, values.first(count * kVectorWords), kVectorWords);
}

SVGACmdStatus SetPackedConstants(const Constants& c, Words values) {
    const uint32_t step = c.type == SVGA3D_CONST_BOOL ? 1 : kVectorWords;
    if (!CheckConstants(c) || values.size() % step != 0 ||
        values.size() / step > CountOf(c.type) - c.first) {
        return SVGACmdStatus::Refused;
    }
    return StoreConstants(c, values, step);
}

using enum SVGACmdNeeds;
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<Define>(SVGA_CMD_DEFINE_CONTEXT, HostBacked3D),
    SVGACmd_Row<Destroy>(SVGA_CMD_DESTROY_CONTEXT, HostBacked3D),
    SVGACmd_Row<SetTransform>(SVGA_CMD_SET_TRANSFORM, Renderer3D),
    SVGACmd_Row<SetDepthRange>(SVGA_CMD_SET_DEPTH_RANGE, Renderer3D),
    SVGACmd_Row<SetRenderStates>(SVGA_CMD_SET_RENDER_STATES, Renderer3D),
    SVGACmd_Row<SetRenderTarget>(SVGA_CMD_SET_RENDER_TARGET, Renderer3D),
    SVGACmd_Row<SetTextureStates>(SVGA_CMD_SET_TEXTURE_STATES, Renderer3D),
    SVGACmd_Row<SetMaterial>(SVGA_CMD_SET_MATERIAL, Renderer3D),
    SVGACmd_Row<SetLightData>(SVGA_CMD_SET_LIGHT_DATA, Renderer3D),
    SVGACmd_Row<SetLightEnabled>(SVGA_CMD_SET_LIGHT_ENABLED, Renderer3D),
    SVGACmd_Row<SetViewport>(SVGA_CMD_SET_VIEWPORT, Renderer3D),
    SVGACmd_Row<SetClipPlane>(SVGA_CMD_SET_CLIP_PLANE, Renderer3D),
    SVGACmd_Row<SetShader>(SVGA_CMD_SET_SHADER, Renderer3D),
    SVGACmd_Row<SetConstants>(SVGA_CMD_SET_CONSTANTS, HostBacked3D),
    SVGACmd_Row<SetScissorRect>(SVGA_CMD_SET_SCISSOR_RECT, Renderer3D),
    SVGACmd_ExactRow<DefineGB>(SVGA_CMD_DEFINE_GB_CONTEXT, GuestBacked3D),
    SVGACmd_ExactRow<DestroyGB>(SVGA_CMD_DESTROY_GB_CONTEXT, GuestBacked3D),
    SVGACmd_ExactRow<Bind>(SVGA_CMD_BIND_GB_CONTEXT, GuestBacked3D),
    SVGACmd_ExactRow<Readback>(SVGA_CMD_READBACK_GB_CONTEXT, GuestBacked3D),
    SVGACmd_ExactRow<Invalidate>(SVGA_CMD_INVALIDATE_GB_CONTEXT, GuestBacked3D),
    SVGACmd_Row<SetPackedConstants>(SVGA_CMD_SET_PACKED_CONSTANTS, GuestBacked3D),
};
const SVGACmdRows rows(kRows);

}  // namespace
