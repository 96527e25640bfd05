/*
 * Condenses the state of a legacy context into the keys by which its programs are looked up.
 * StateFFP_UpdateKeys first tests whether a change or the draw itself can affect the keys, and
 * leaves them alone if not. Otherwise Rebuild clears the vertex and pixel keys and fills them
 * again, carrying over the context ids and the parts of unchanged texture stages. The caller must
 * therefore pass the same key block each time, with every change since the last call. State that
 * has no effect on a program is mostly left at zero, so that draws differing only in it share
 * their programs.
 */
#include "mks/renderers/shim/stateFFPKeyUpdate.h"

#include <algorithm>
#include <bit>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/stateFFP/stateFFPTransTSS.h"

namespace {

// What RS_FOG_MODE holds.
constexpr uint32_t kFogTypePixel = 2;
enum FogFunction : uint32_t { FOG_EXP = 1, FOG_EXP2 = 2, FOG_LINEAR = 3 };

constexpr uint32_t kFillModePoint = 1;
constexpr uint32_t kTransformProjected = 1u << 15;  // of TS_TRANSFORM_FLAGS
// The loops below count up from SVGA3D_RS_WRAP_0, so these states must have consecutive numbers.
// Sixteen of them at four bits each fill the 64 bits of wrapMasks.
constexpr uint32_t kWrapStates = SVGA3D_RS_WRAP_15 - SVGA3D_RS_WRAP_0 + 1;
constexpr uint32_t kVertexTypeFloats = 4;  // types 0 to 3 have 1 to 4 floats

using RenderStateSet = std::array<uint64_t, 2>;

// Makes a bit set of the render states that the keys depend on: state 70 is bit 6 of word 1. Each
// render state that the functions below read must be in it, or a change to that state alone would
// leave old keys in use.
constexpr RenderStateSet KeyRenderStates() {
    RenderStateSet set{};
    for (const SVGA3dRenderState state : {SVGA3D_RS_ALPHA_TEST_ENABLE,
                                          SVGA3D_RS_FOG_ENABLE,
                                          SVGA3D_RS_SPECULAR_ENABLE,
                                          SVGA3D_RS_LIGHTING_ENABLE,
                                          SVGA3D_RS_NORMALIZE_NORMALS,
                                          SVGA3D_RS_POINT_SPRITE_ENABLE,
                                          SVGA3D_RS_POINT_SCALE_ENABLE,
                                          SVGA3D_RS_POINT_SIZE,
                                          SVGA3D_RS_CLIP_PLANE_ENABLE,
                                          SVGA3D_RS_FOG_MODE,
                                          SVGA3D_RS_FILL_MODE,
                                          SVGA3D_RS_ALPHA_FUNC,
                                          SVGA3D_RS_VERTEX_MATERIAL_ENABLE,
                                          SVGA3D_RS_DIFFUSE_MATERIAL_SOURCE,
                                          SVGA3D_RS_SPECULAR_MATERIAL_SOURCE,
                                          SVGA3D_RS_AMBIENT_MATERIAL_SOURCE,
                                          SVGA3D_RS_EMISSIVE_MATERIAL_SOURCE,
                                          SVGA3D_RS_LOCAL_VIEWER,
                                          SVGA3D_RS_VERTEX_BLEND,
                                          SVGA3D_RS_OUTPUT_GAMMA}) {
        set[state / 64] |= uint64_t{1} << state % 64;
    }
    for (uint32_t i = 0; i < kWrapStates; i++) {
        const uint32_t state = SVGA3D_RS_WRAP_0 + i;
        set[state / 64] |= uint64_t{1} << state % 64;
    }
    return set;
}
constexpr RenderStateSet keyRenderStates = KeyRenderStates();

// Any change in these groups remakes the keys, whichever item it is. Transforms are among them
// because the projection decides where fog takes its depth from.
constexpr uint16_t kKeyGroups = SVGA_LEGACY_DIRTY_TEXTURE_STAGES | SVGA_LEGACY_DIRTY_TRANSFORMS |
                                SVGA_LEGACY_DIRTY_LIGHTS | SVGA_LEGACY_DIRTY_SHADERS;

// Render states are the one group looked at state by state, so that frequent changes to states
// outside the keys cost no rebuild.
bool TouchesKeys(const SVGALegacyDirtySet& changes) {
    return (changes.groups & kKeyGroups) != 0 ||
           ((changes.groups & SVGA_LEGACY_DIRTY_RENDER_STATES) != 0 &&
            ((changes.renderStates[0] & keyRenderStates[0]) != 0 ||
             (changes.renderStates[1] & keyRenderStates[1]) != 0));
}

// The number of floats matters only for texture coordinates: type 2 gives 3, while any other usage
// or type gives 0. Usages beyond the known ones all become STATEFFP_USAGE_COUNT.
// StateFFP_UpdateKeys compares elements in this form, so differences dropped here cause no
// rebuild.
StateFFPElement ElementKey(const MKSRenderVertexDecl& decl) {
    const bool counted = decl.usage == STATEFFP_USAGE_TEXCOORD && decl.type < kVertexTypeFloats;
    return {static_cast<uint8_t>(counted ? decl.type + 1 : 0),
            static_cast<uint8_t>(std::min<uint32_t>(decl.usage, STATEFFP_USAGE_COUNT)),
            static_cast<uint8_t>(decl.usageIndex), 0};
}

// Shaders of model 3 do their fog themselves.
bool HasModel3Shader(const SVGALegacyContextState& state) {
    // The first token of the bytecode is the version, and the size is tested first so that an
    // empty shader isn't read. One such shader in either stage is enough.
    const auto is = [](const SVGALegacyShader& shader, uint32_t version) {
        return shader.id != kSVGA3dNoId && shader.byteSize >= sizeof(uint32_t) &&
               shader.bytecode[0] == version;
    };
    return is(state.shaders[SVGA_LEGACY_VERTEX], LEGACY_VS(3, 0)) ||
           is(state.shaders[SVGA_LEGACY_PIXEL], LEGACY_PS(3, 0));
}

// Zero and unknown functions mean no fog function.
StateFFPFogFunc FogFunc(uint32_t function) {
    switch (function) {
        case FOG_EXP:
            return STATEFFP_FOG_EXP;
        case FOG_EXP2:
            return STATEFFP_FOG_EXP2;
        case FOG_LINEAR:
            return STATEFFP_FOG_LINEAR;
        default:
            return STATEFFP_FOG_NONE;
    }
}

// Reads key->shaderId, so that must be set before. Specular doesn't depend on fog and is set
// before the early return.
void UpdateFog(const SVGALegacyContextState& state, StateFFPVertexKey* key) {
    key->shared.specular = state.renderStates[SVGA3D_RS_SPECULAR_ENABLE] != 0;
    if (state.renderStates[SVGA3D_RS_FOG_ENABLE] == 0 || HasModel3Shader(state)) {
        return;
    }
    key->shared.fog = 1;
    // Where w is 1 everywhere, depth is in z.
    const Svga3dMatrix& projection = state.transforms[SVGA3D_TRANSFORM_PROJECTION];
    // These four entries make up the clip-space w. With 0, 0, 0, 1 it is 1 for every point; a
    // perspective projection with 0, 0, 1, 0 gives w the depth in view space, and fog then uses w.
    key->shared.fogFromW = !(projection[0][3] == 0 && projection[1][3] == 0 &&
                             projection[2][3] == 0 && projection[3][3] == 1);
    // The function is in the low 16 bits and the type in the 8 bits above: 0x20003 is type 2 with
    // function 3, linear fog per pixel. Any type other than 2 is treated as fog per vertex.
    const uint32_t mode = state.renderStates[SVGA3D_RS_FOG_MODE];
    const StateFFPFogFunc function = FogFunc(mode & 0xFFFF);
    if ((mode >> 16 & 0xFF) == kFogTypePixel) {
        key->shared.pixelFogFunc = function;
    } else if (key->shaderId == UINT32_MAX) {
        // Only the fixed vertex pipeline computes fog from a function. With a guest's vertex
        // shader both functions stay at none, though the fog bit is set.
        key->vertexFogFunc = function;
    }
}

// Only counts go into the key, so it doesn't matter which places the enabled lights have. The last
// count includes the one before it: two point lights, a spot light and a directional one give 4, 2
// and 3.
void UpdateLights(const SVGALegacyContextState& state, StateFFPVertexKey* key) {
    uint32_t lights = 0;
    uint32_t points = 0;
    uint32_t spots = 0;
    for (const Svga3dLight& light : state.lights) {
        if (light.enabled != 0) {
            lights++;
            points += light.data.type == SVGA3D_LIGHTTYPE_POINT;
            spots += light.data.type == SVGA3D_LIGHTTYPE_SPOT2;
        }
    }
    key->lightCount = lights & 0xF;
    key->pointLightCount = points & 0xF;
    key->pointSpotLightCount = (points + spots) & 0xF;
}

// Runs only if no vertex shader is in use. Otherwise these fields stay zero, so that
// fixed-pipeline state doesn't multiply the keys of a guest's shader.
void UpdateFixedVertex(const SVGALegacyContextState& state,
                       std::span<const MKSRenderVertexDecl> elements, StateFFPVertexKey* key) {
    const auto& rs = state.renderStates;
    key->lighting = rs[SVGA3D_RS_LIGHTING_ENABLE] != 0;
    key->normalizeNormals = rs[SVGA3D_RS_NORMALIZE_NORMALS] != 0;
    key->localViewer = rs[SVGA3D_RS_LOCAL_VIEWER] != 0;
    key->pointScale = rs[SVGA3D_RS_POINT_SCALE_ENABLE] != 0;
    key->vertexBlend = rs[SVGA3D_RS_VERTEX_BLEND] & 3;
    // Without vertex materials the sources have no effect, so they stay zero whatever the render
    // states say.
    if (rs[SVGA3D_RS_VERTEX_MATERIAL_ENABLE] != 0) {
        key->ambientSource = rs[SVGA3D_RS_AMBIENT_MATERIAL_SOURCE] & 3;
        key->diffuseSource = rs[SVGA3D_RS_DIFFUSE_MATERIAL_SOURCE] & 3;
        key->specularSource = rs[SVGA3D_RS_SPECULAR_MATERIAL_SOURCE] & 3;
        key->emissiveSource = rs[SVGA3D_RS_EMISSIVE_MATERIAL_SOURCE] & 3;
    }
    key->declCount = elements.size() & 0x1F;
    // The key has a limited number of places; StateFFP_UpdateKeys has already cut the list to
    // STATEFFP_MAX_ELEMENTS.
    std::transform(elements.begin(), elements.end(), key->elements.begin(), ElementKey);
    UpdateLights(state, key);
}

// Decides whether points must be turned into larger shapes by a program, which is needed only
// where the renderer can't draw wide points or sprites itself. The vertex key's shaderId must be
// set by now.
void UpdatePoints(const SVGALegacyContextState& state,
                  std::span<const MKSRenderVertexDecl> elements, uint32_t primitiveType,
                  const Shim3DCaps& caps, StateFFPKeyBlock* keys) {
    const auto& rs = state.renderStates;
    StateFFPGeometryExtension* key = &keys->geometry;
    const bool points = primitiveType == SVGA3D_PRIMITIVE_POINTLIST;
    key->pointExpand = 0;
    if (caps.widePoints == 0) {
        // In point fill mode the size isn't looked at: everything but a line list is expanded.
        if ((rs[SVGA3D_RS_FILL_MODE] & 0xFFFF) == kFillModePoint) {
            key->pointExpand = primitiveType != SVGA3D_PRIMITIVE_LINELIST;
        } else if (points) {
            // A size for each vertex counts only in the fixed pipeline. Its value isn't known
            // here, so having the element is enough.
            const bool sized =
                keys->vertex.shaderId == UINT32_MAX &&
                std::any_of(elements.begin(), elements.end(), [](const MKSRenderVertexDecl& decl) {
                    return decl.usage == STATEFFP_USAGE_POINT_SIZE;
                });
            // A point list of size 1 without scaling or sizes for each vertex needs no expansion.
            key->pointExpand = sized || rs[SVGA3D_RS_POINT_SCALE_ENABLE] != 0 ||
                               state.RenderStateF(SVGA3D_RS_POINT_SIZE) > 1.0f;
        }
    }
    // Sprites apply only where points are drawn, either as a point list or through point fill
    // mode.
    key->pointSprite = caps.pointSprites == 0 && rs[SVGA3D_RS_POINT_SPRITE_ENABLE] != 0 &&
                       (key->pointExpand != 0 || points);
}

StateFFPSamplerKind SamplerKind(uint32_t texture, const StateFFPTextureQueries& textures) {
    if (texture == kSVGA3dNoId) {
        return STATEFFP_SAMPLER_NONE;
    }
    // The format is tested before the dimension, so a cube texture with a depth format counts as
    // depth.
    switch (textures.format(texture)) {
        case SVGA3D_Z_D16:
        case SVGA3D_Z_D24S8:
        case SVGA3D_Z_D24X8:
            return STATEFFP_SAMPLER_DEPTH;
        default:
            break;
    }
    switch (textures.dimension(texture)) {
        case MKS_USAGE_3D:
            return STATEFFP_SAMPLER_VOLUME;
        case MKS_USAGE_CUBE:
            return STATEFFP_SAMPLER_CUBE;
        default:
            return STATEFFP_SAMPLER_2D;
    }
}

void UpdateStage(const Svga3dTextureStage& stage, uint32_t i,
                 const StateFFPTextureQueries& textures, StateFFPKeyBlock* keys) {
    // The low four bits are the kind of transform and bit 15 asks for projection: 0x8003 is
    // transform 3, projected. The projected bit goes into a mask shared by the stages, where only
    // bit i may change: stage 2 turns 0b001 into 0b101.
    const uint32_t transform = stage[SVGA3D_TS_TRANSFORM_FLAGS];
    const uint32_t projected = (transform & kTransformProjected) != 0;
    uint8_t* mask = &keys->vertex.shared.projectedMask;
    *mask = static_cast<uint8_t>((*mask & ~(1u << i)) | projected << i);

    const uint32_t gen = stage[SVGA3D_TS_TEX_COORD_GEN];
    keys->vertex.texCoordState[i] = {};
    keys->vertex.texCoordState[i].index = stage[SVGA3D_TS_TEX_INDEX] & 7;
    keys->vertex.texCoordState[i].transform = transform & 0xF;
    // Unknown modes become 0. Masking alone would turn a value such as 9 into 9 & 7 = 1, a
    // different mode.
    keys->vertex.texCoordState[i].gen = gen <= STATEFFP_GEN_SPHERE ? gen & 7 : 0;

    StateFFPPixelStage key{};
    key.colorOp = stage[SVGA3D_TS_COLOR_OP] & 0x1F;
    key.colorArg0 = stage[SVGA3D_TS_COLOR_ARG_0] & 0x3F;
    key.colorArg1 = stage[SVGA3D_TS_COLOR_ARG_1] & 0x3F;
    key.colorArg2 = stage[SVGA3D_TS_COLOR_ARG_2] & 0x3F;
    key.alphaOp = stage[SVGA3D_TS_ALPHA_OP] & 0x1F;
    key.alphaArg0 = stage[SVGA3D_TS_ALPHA_ARG_0] & 0x3F;
    key.alphaArg1 = stage[SVGA3D_TS_ALPHA_ARG_1] & 0x3F;
    key.alphaArg2 = stage[SVGA3D_TS_ALPHA_ARG_2] & 0x3F;
    // The texture's format enters the key only with colour keying on, so that otherwise textures
    // of different formats share a program.
    if (stage[SVGA3D_TS_COLOR_KEY_ENABLE] != 0) {
        const uint32_t texture = stage[SVGA3D_TS_BOUND_TEXTURE];
        key.colorKeyEnable = 1;
        key.colorKeyFormat = texture != kSVGA3dNoId ? textures.format(texture) : 0;
    }
    keys->pixel.stages[i] = key;
}

void UpdatePixel(const SVGALegacyContextState& state, bool draws,
                 const StateFFPTextureQueries& textures, const Shim3DCaps& caps,
                 StateFFPPixelKey* key) {
    const auto& rs = state.renderStates;
    // The test goes into the program only if the renderer can't do it. A function of 0 means no
    // test.
    if (rs[SVGA3D_RS_ALPHA_TEST_ENABLE] != 0 && caps.alphaTest == 0) {
        key->alphaFunc = rs[SVGA3D_RS_ALPHA_FUNC] & 7;  // 8, which always passes, is 0
    }
    const float gamma = state.RenderStateF(SVGA3D_RS_OUTPUT_GAMMA);
    // A gamma of 1 changes nothing, and zero or less is taken as unset.
    key->outputGamma = gamma > 0.0f && gamma != 1.0f && caps.outputGamma == 0;
    if (draws) {
        uint64_t kinds = 0;
        for (uint32_t i = 0; i < STATEFFP_SAMPLERS; i++) {
            const uint32_t texture = state.textureStages[i][SVGA3D_TS_BOUND_TEXTURE];
            // Three bits for each sampler: the kind of sampler 2 is in bits 6 to 8. The 48 bits
            // kept below have room for 16 samplers.
            kinds |= uint64_t{SamplerKind(texture, textures)} << 3 * i;
        }
        key->samplerKinds = kinds & 0xFFFFFFFFFFFF;
    }
}

// The order matters: shader ids come first because fog and points depend on them, stages come
// before their analysis, and the shared part is copied last.
void Rebuild(const SVGALegacyContextState& state, std::span<const MKSRenderVertexDecl> elements,
             bool preTransformed, const SVGALegacyDirtySet& changes,
             const StateFFPTextureQueries& textures, uint32_t primitiveType, const Shim3DCaps& caps,
             StateFFPKeyBlock* keys) {
    // Stages that haven't changed keep their part of the keys.
    const StateFFPKeyBlock old = *keys;
    StateFFPVertexKey* vertex = &keys->vertex;
    StateFFPPixelKey* pixel = &keys->pixel;
    *vertex = {};
    vertex->contextId = old.vertex.contextId;
    vertex->texCoordState = old.vertex.texCoordState;
    vertex->shared.projectedMask = old.vertex.shared.projectedMask;
    *pixel = {};
    pixel->contextId = old.pixel.contextId;
    pixel->stages = old.pixel.stages;

    const bool draws = !elements.empty();
    // A clear has no elements and never counts as pretransformed.
    vertex->preTransformed = draws && preTransformed;
    // Pretransformed vertices skip the guest's vertex shader even if one is bound. UINT32_MAX
    // selects the fixed pipeline.
    vertex->shaderId =
        vertex->preTransformed != 0 ? UINT32_MAX : state.shaders[SVGA_LEGACY_VERTEX].id;
    pixel->shaderId = state.shaders[SVGA_LEGACY_PIXEL].id;
    UpdateFog(state, vertex);
    if (vertex->shaderId == UINT32_MAX) {
        UpdateFixedVertex(state, elements, vertex);
    }
    if (caps.clipPlanes == 0) {
        vertex->clipPlaneMask = state.renderStates[SVGA3D_RS_CLIP_PLANE_ENABLE] & 0x3F;
    }

    // The geometry key isn't cleared above, so wrap states that haven't changed keep their bits.
    // Setting wrap state 2 to 3 clears bits 8 to 11 and then sets 8 and 9.
    for (uint32_t i = 0; i < kWrapStates; i++) {
        if (changes.HasRenderState(SVGA3D_RS_WRAP_0 + i)) {
            const uint64_t mask = state.renderStates[SVGA3D_RS_WRAP_0 + i] & 0xF;
            keys->geometry.wrapMasks &= ~(uint64_t{0xF} << 4 * i);
            keys->geometry.wrapMasks |= mask << 4 * i;
        }
    }
    keys->geometry.primClass = StateFFP_PrimClass(primitiveType);
    UpdatePoints(state, elements, primitiveType, caps, keys);

    UpdatePixel(state, draws, textures, caps, pixel);
    if ((changes.groups & SVGA_LEGACY_DIRTY_TEXTURE_STAGES) != 0) {
        for (uint32_t i = 0; i < STATEFFP_TEXTURE_STAGES; i++) {
            if ((changes.textureStages >> i & 1) != 0) {
                UpdateStage(state.textureStages[i], i, textures, keys);
            }
        }
    }
    // The fixed pixel pipeline tells which texture coordinates its stages use, so the vertex
    // program need only make those. A guest's shader isn't examined for this, and all eight are
    // asked for.
    if (pixel->shaderId == UINT32_MAX) {
        uint32_t count;
        vertex->texCoordMask = StateFFP_AnalyzeTextureStages(*pixel, &count);
        pixel->stageCount = count & 0xF;
    } else {
        vertex->texCoordMask = 0xFF;
    }
    // By now fog, specular and the projected mask are final, so the vertex and pixel programs
    // agree on them.
    pixel->shared = vertex->shared;
}

}  // namespace

bool StateFFP_UpdateKeys(const SVGALegacyContextState& state,
                         std::span<const MKSRenderVertexDecl> elements, bool preTransformed,
                         const SVGALegacyDirtySet& changes, const StateFFPTextureQueries& textures,
                         uint32_t primitiveType, const Shim3DCaps& caps, StateFFPKeyBlock* keys) {
    // Must come before the comparison: the key never holds more elements than this, so a longer
    // list would never match.
    elements = elements.first(std::min<size_t>(elements.size(), STATEFFP_MAX_ELEMENTS));
    const auto hasSameElements = [&] {
        const StateFFPVertexKey& key = keys->vertex;
        // With a vertex shader the key holds no elements, so there is nothing to compare.
        return key.shaderId != UINT32_MAX ||
               (key.declCount == elements.size() &&
                std::equal(elements.begin(), elements.end(), key.elements.begin(),
                           [](const MKSRenderVertexDecl& decl, const StateFFPElement& element) {
                               return ElementKey(decl) == element;
                           }));
    };
    // Without relevant changes, a clear can use the keys as they are. A draw must also match them
    // in its elements, its pretransformed flag and its primitive class, none of which the set of
    // changes covers.
    if (!TouchesKeys(changes) &&
        (elements.empty() ||
         (preTransformed == (keys->vertex.preTransformed != 0) && hasSameElements() &&
          keys->geometry.primClass == StateFFP_PrimClass(primitiveType)))) {
        return false;
    }
    Rebuild(state, elements, preTransformed, changes, textures, primitiveType, caps, keys);
    return true;
}

// The next call of StateFFP_UpdateKeys compares with the class set here, so a draw that starts
// with another class gets new keys even if no state has changed.
void StateFFP_SetPrimClass(StateFFPKeyBlock* keys, StateFFPPrimClass primClass) {
    keys->geometry.primClass = primClass;
}
