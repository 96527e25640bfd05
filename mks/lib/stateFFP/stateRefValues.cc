/*
 * Computes the vectors that generated programs read for their state references, one for each entry
 * of a StateRefTable. StateFFP_ComputeStateRefs sorts the enabled lights once, then walks the
 * table and sends each entry by its kind to a helper for plain state, texture stages, matrices or
 * lights. Matrices are stored by rows and multiply row vectors, so the transform applied first
 * stands on the left of a product. Products and normal matrices are kept in the caller's
 * StateFFPMatrixCache, and StateFFP_InitMatrixCache has to run before its first use and again
 * after a transform changes.
 */
#include "mks/lib/stateFFP/stateRefValues.h"

#include <cmath>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dFormat.h"

namespace {

// Places in StateFFPMatrixCache. NORMAL1 to NORMAL3 follow NORMAL.
enum Cached : uint32_t { CACHED_WV, CACHED_VP, CACHED_WVP, CACHED_NORMAL, CACHED_COUNT = 7 };

// The programs take powers of 2: exp(-d x) is 2 to the power of -d x / ln 2.
constexpr float kLn2 = 0.693147f;
// For the squared exponential: exp(-(d x)^2) is 2 to the power of -(d x / sqrt(ln 2))^2. The
// divisor goes inside the square, so it has to be the root.
constexpr float kSqrtLn2 = 0.832555f;
constexpr float kFogStep = 0.00001f;  // the length of a fog that begins where it ends

// Applies a first and then b, as vectors are rows. The result starts at zero because the loop adds
// to it.
Svga3dMatrix Multiply(const Svga3dMatrix& a, const Svga3dMatrix& b) {
    Svga3dMatrix result{};
    for (size_t i = 0; i < 4; i++) {
        for (size_t j = 0; j < 4; j++) {
            for (size_t k = 0; k < 4; k++) {
                result[i][j] += a[i][k] * b[k][j];
            }
        }
    }
    return result;
}

// The determinant of what is left without a row and a column, with its sign.
float Cofactor(const Svga3dMatrix& m, size_t row, size_t column) {
    std::array<std::array<float, 3>, 3> s;
    for (size_t i = 0; i < 3; i++) {
        for (size_t j = 0; j < 3; j++) {
            // The comparisons skip the row and column that are left out: without row 1, i = 0, 1,
            // 2 reads rows 0, 2, 3.
            s[i][j] = m[i + (i >= row)][j + (j >= column)];
        }
    }
    const float value = s[0][0] * (s[1][1] * s[2][2] - s[1][2] * s[2][1]) -
                        s[0][1] * (s[1][0] * s[2][2] - s[1][2] * s[2][0]) +
                        s[0][2] * (s[1][0] * s[2][1] - s[1][1] * s[2][0]);
    return (row + column) % 2 == 0 ? value : -value;
}

// The transposed inverse. Of a matrix that flattens everything it still has the normals'
// directions, without their lengths.
Svga3dMatrix NormalMatrix(const Svga3dMatrix& m) {
    // The matrix of cofactors over the determinant is already the transposed inverse, so nothing
    // is transposed here. A scale of 2 along x, diag(2, 1, 1, 1), has the cofactors diag(1, 2, 2,
    // 2) and the determinant 2, which gives diag(0.5, 1, 1, 1).
    Svga3dMatrix result;
    float determinant = 0;
    for (size_t i = 0; i < 4; i++) {
        for (size_t j = 0; j < 4; j++) {
            result[i][j] = Cofactor(m, i, j);
        }
    }
    // Expansion along the first row reuses the cofactors. It has to be complete before the rows
    // are divided.
    for (size_t j = 0; j < 4; j++) {
        determinant += m[0][j] * result[0][j];
    }
    if (determinant != 0) {
        for (Svga3dVector& row : result) {
            for (float& value : row) {
                value /= determinant;
            }
        }
    }
    return result;
}

// Returns a matrix of the cache and computes it only if its stale bit is set. The reference points
// into the cache, so it shows the new values once the same place is computed again.
const Svga3dMatrix& Derived(const SVGALegacyContextState& state, uint32_t which,
                            StateFFPMatrixCache* cache) {
    Svga3dMatrix* matrix = &cache->matrices[which];
    if ((cache->stale >> which & 1) == 0) {
        return *matrix;
    }
    // WVP and NORMAL call this function again for WV, which clears its own bit and fills another
    // place, so matrix stays valid meanwhile. A program that needs both has WV computed once.
    cache->stale &= ~(1u << which);
    const Svga3dMatrix& view = state.transforms[SVGA3D_TRANSFORM_VIEW];
    const Svga3dMatrix& projection = state.transforms[SVGA3D_TRANSFORM_PROJECTION];
    switch (which) {
        case CACHED_WV:
            *matrix = Multiply(state.transforms[SVGA3D_TRANSFORM_WORLD], view);
            break;
        case CACHED_VP:
            *matrix = Multiply(view, projection);
            break;
        case CACHED_WVP:
            *matrix = Multiply(Derived(state, CACHED_WV, cache), projection);
            break;
        case CACHED_NORMAL:
            *matrix = NormalMatrix(Derived(state, CACHED_WV, cache));
            break;
        // The three places after CACHED_NORMAL belong to WORLD1 to WORLD3: for which = 5 the index
        // is WORLD1 + 5 - 3 - 1, the second of them. Their products with the view have no place in
        // the cache and aren't kept.
        default:
            *matrix = NormalMatrix(Multiply(
                state.transforms[SVGA3D_TRANSFORM_WORLD1 + which - CACHED_NORMAL - 1], view));
    }
    return *matrix;
}

// Plain transforms come straight from the state; only the combined ones depend on the cache being
// marked stale in time.
const Svga3dMatrix& Matrix(const SVGALegacyContextState& state, uint32_t id,
                           StateFFPMatrixCache* cache) {
    switch (id) {
        case MATRIX_WORLD:
            return state.transforms[SVGA3D_TRANSFORM_WORLD];
        case MATRIX_WORLD1:
        case MATRIX_WORLD2:
        case MATRIX_WORLD3:
            return state.transforms[SVGA3D_TRANSFORM_WORLD1 + id - MATRIX_WORLD1];
        case MATRIX_WV:
            return Derived(state, CACHED_WV, cache);
        case MATRIX_VIEW:
            return state.transforms[SVGA3D_TRANSFORM_VIEW];
        case MATRIX_VP:
            return Derived(state, CACHED_VP, cache);
        case MATRIX_WVP:
            return Derived(state, CACHED_WVP, cache);
        case MATRIX_NORMAL:
        case MATRIX_NORMAL1:
        case MATRIX_NORMAL2:
        case MATRIX_NORMAL3:
            // Relies on the ids from MATRIX_NORMAL to MATRIX_NORMAL3 being consecutive, in the
            // order of the places from CACHED_NORMAL on.
            return Derived(state, CACHED_NORMAL + id - MATRIX_NORMAL, cache);
        default:
            // What is left are the texture matrices, one for each stage; the check keeps the index
            // from running past the last.
            VERIFY(id < MATRIX_TEXTURE + STATEFFP_TEXTURE_STAGES);
            return state.transforms[SVGA3D_TRANSFORM_TEXTURE0 + id - MATRIX_TEXTURE];
    }
}

// Takes window coordinates back to the range from -1 to 1: the scales of x and y, then their
// offsets. With x = 100 and width = 200 the scale is 0.01 and the offset -2, so 100 gives -1 and
// 300 gives 1. The scale of y is negative because y runs down in the window and up in clip space.
Svga3dVector ScreenInverse(const Svga3dRect& viewport) {
    const auto x = static_cast<float>(viewport.x);
    const auto y = static_cast<float>(viewport.y);
    const auto width = static_cast<float>(viewport.width);
    const auto height = static_cast<float>(viewport.height);
    return {2 / width, -2 / height, -(2 * x + width) / width, (2 * y + height) / height};
}

// Factor and offset of the distance.
Svga3dVector FogLine(float start, float end) {
    // The fog factor is the distance times the first value plus the second, 1 at the start and 0
    // at the end: from 10 to 30 they are -0.05 and 1.5. If start and end are equal, kFogStep is
    // taken as the length, which avoids a division by zero.
    const float length = end - start;
    return length != 0 ? Svga3dVector{-1 / length, end / length}
                       : Svga3dVector{-1 / kFogStep, end / kFogStep};
}

// States are 32-bit words: real reads one as a float, while colours and enumerations are taken
// from rs as they are. Where a value has fewer than four numbers, the initializer leaves the rest
// at zero.
Svga3dVector DerivedValue(const SVGALegacyContextState& state, uint32_t id) {
    const auto& rs = state.renderStates;
    const auto real = [&state](SVGA3dRenderState which) { return state.RenderStateF(which); };
    switch (id) {
        case DERIVED_SCREEN_INV:
            return ScreenInverse(state.viewport);
        case DERIVED_FOG_LINEAR:
            return FogLine(real(SVGA3D_RS_FOG_START), real(SVGA3D_RS_FOG_END));
        case DERIVED_FOG_EXP:
            return {real(SVGA3D_RS_FOG_DENSITY) / kLn2};
        case DERIVED_FOG_EXP2:
            return {real(SVGA3D_RS_FOG_DENSITY) / kSqrtLn2};
        case DERIVED_FOG_COLOR:
            return StateFFP_UnpackColor(rs[SVGA3D_RS_FOG_COLOR]);
        case DERIVED_AMBIENT:
            return StateFFP_UnpackColor(rs[SVGA3D_RS_AMBIENT_COLOR]);
        case DERIVED_MATERIAL_AMBIENT:
            return state.material.ambient;
        case DERIVED_MATERIAL_DIFFUSE:
            return state.material.diffuse;
        case DERIVED_MATERIAL_SPECULAR:
            return state.material.specular;
        case DERIVED_MATERIAL_EMISSIVE:
            return state.material.emissive;
        case DERIVED_MATERIAL_POWER:
            return {state.material.shininess};
        case DERIVED_POINT_SIZE:
            return {real(SVGA3D_RS_POINT_SIZE)};
        case DERIVED_POINT_SCALE:
            return {real(SVGA3D_RS_POINT_SCALE_A), real(SVGA3D_RS_POINT_SCALE_B),
                    real(SVGA3D_RS_POINT_SCALE_C), static_cast<float>(state.viewport.height)};
        case DERIVED_POINT_SIZE_MINMAX:
            return {real(SVGA3D_RS_POINT_SIZE_MIN), real(SVGA3D_RS_POINT_SIZE_MAX)};
        case DERIVED_ALPHAREF:
            // The state runs from 0 to 1 and the result from 0 to 255, rounded to the nearest
            // whole number: 0.5 gives 127.5 and becomes 128.
            return {std::floor(255 * real(SVGA3D_RS_ALPHA_REF) + 0.5f)};
        case DERIVED_TEXTUREFACTOR:
            return StateFFP_UnpackColor(rs[SVGA3D_RS_TEXTURE_FACTOR]);
        case DERIVED_POINT_RENDERING:
            return {1.0f, rs[SVGA3D_RS_FRONT_WINDING] == SVGA3D_FRONTWINDING_CCW ? 1.0f : -1.0f,
                    rs[SVGA3D_RS_CULL_MODE] == SVGA3D_FACE_BACK ? -1.0f : 1.0f,
                    rs[SVGA3D_RS_SHADE_MODE] == SVGA3D_SHADEMODE_FLAT ? 1.0f : 0.0f};
        default:
            // The ids from DERIVED_UCP up to DERIVED_COUNT are the clip planes, in the order of
            // the state.
            VERIFY(id < DERIVED_COUNT);
            return state.clipPlanes[id - DERIVED_UCP];
    }
}

// A channel of a packed texel.
float Channel(uint32_t texel, unsigned low, unsigned bits) {
    // Dividing by the channel's highest value, not by a power of 2, lets a full channel reach
    // exactly 1: five bits give 31 / 31. The shift needs bits to be below 32.
    const uint32_t highest = (1u << bits) - 1;
    return static_cast<float>(texel >> low & highest) / static_cast<float>(highest);
}

// A guest gives the key as a texel.
Svga3dVector ColorKey(uint32_t key, uint32_t format) {
    // Formats without alpha get 1, and the top bit of X1R5G5B5 is ignored. In R5G6B5 the key
    // 0x07E0 has 63 in its green bits, so it becomes (0, 1, 0, 1).
    switch (format) {
        case SVGA3D_X8R8G8B8:
            return {Channel(key, 16, 8), Channel(key, 8, 8), Channel(key, 0, 8), 1};
        case SVGA3D_A8R8G8B8:
            return StateFFP_UnpackColor(key);
        case SVGA3D_R5G6B5:
            return {Channel(key, 11, 5), Channel(key, 5, 6), Channel(key, 0, 5), 1};
        case SVGA3D_X1R5G5B5:
            return {Channel(key, 10, 5), Channel(key, 5, 5), Channel(key, 0, 5), 1};
        case SVGA3D_A1R5G5B5:
            return {Channel(key, 10, 5), Channel(key, 5, 5), Channel(key, 0, 5),
                    Channel(key, 15, 1)};
        case SVGA3D_A4R4G4B4:
            return {Channel(key, 8, 4), Channel(key, 4, 4), Channel(key, 0, 4),
                    Channel(key, 12, 4)};
        case SVGA3D_LUMINANCE8:
            return {Channel(key, 0, 8), Channel(key, 0, 8), Channel(key, 0, 8), 1};
        case SVGA3D_LUMINANCE8_ALPHA8:
            return {Channel(key, 0, 8), Channel(key, 0, 8), Channel(key, 0, 8), Channel(key, 8, 8)};
        default:
            // Static, so that the throttling counts over all calls. An unknown format yields
            // zeros, alpha included.
            static uint32_t count = 0;
            LogThrottled(&count, "%s: Format %u not handled. \n", "SVGA3dTexColorToFloatVector",
                         format);
            return {};
    }
}

Svga3dVector CombinerValue(const SVGALegacyContextState& state, const StateFFPPixelKey& key,
                           uint32_t id, uint32_t stage) {
    VERIFY(stage < STATEFFP_TEXTURE_STAGES);
    const auto real = [&](SVGA3dTextureState which) { return state.TextureStateF(stage, which); };
    switch (id) {
        case COMBINER_BUMPENVMAT:
            return {real(SVGA3D_TS_BUMP_MAT_00), real(SVGA3D_TS_BUMP_MAT_01),
                    real(SVGA3D_TS_BUMP_MAT_10), real(SVGA3D_TS_BUMP_MAT_11)};
        case COMBINER_BUMPENVL:
            return {real(SVGA3D_TS_BUMP_ENV_L_SCALE), real(SVGA3D_TS_BUMP_ENV_L_OFFSET)};
        case COMBINER_COLORKEY:
            // The key's colour comes from the stage's state but its layout from the pixel key, so
            // both have to describe the same texture.
            return ColorKey(state.textureStages[stage][SVGA3D_TS_COLOR_KEY],
                            key.stages[stage].colorKeyFormat);
        default:
            return {1, 1, 1, 1};  // guests can't set a stage's constant
    }
}

// Programs number the lights by type: points, spots, then directional ones. Null if there is none,
// as for a light of a type that isn't drawn.
using LightOrder = std::array<const Svga3dLightData*, 16>;

LightOrder OrderLights(const SVGALegacyContextState& state, const StateFFPVertexKey& key) {
    // The key's counts have to come from these same lights, as they fix where each type begins:
    // with two points and one spot, the points go to 0 and 1, the spot to 2 and directional lights
    // from 3 on. Within a type the state's order is kept. The entries point into state.lights, so
    // the order must not outlive the state.
    LightOrder order{};
    uint32_t point = 0;
    uint32_t spot = key.pointLightCount;
    uint32_t directional = key.pointSpotLightCount;
    for (const Svga3dLight& light : state.lights) {
        if (light.enabled == 0) {
            continue;
        }
        switch (light.data.type) {
            case SVGA3D_LIGHTTYPE_POINT:
                order[point++] = &light.data;
                break;
            case SVGA3D_LIGHTTYPE_SPOT2:
                order[spot++] = &light.data;
                break;
            case SVGA3D_LIGHTTYPE_DIRECTIONAL:
                order[directional++] = &light.data;
                break;
            default:
                break;
        }
    }
    return order;
}

// Towards the light, in eye space.
Svga3dVector EyeDirection(const Svga3dVector& direction, const Svga3dMatrix& view) {
    // Only the upper 3x3 part of the view is used, since a direction isn't moved. The negative
    // scale turns the vector round and normalizes it: (0, 0, 2) under an identity view becomes (0,
    // 0, -1). A zero vector stays zero, and w is passed on as given.
    std::array<float, 3> v{};
    for (size_t j = 0; j < 3; j++) {
        for (size_t i = 0; i < 3; i++) {
            v[j] += direction[i] * view[i][j];
        }
    }
    const float length = std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]);
    const float scale = length != 0 ? -1 / length : 0;
    return {v[0] * scale, v[1] * scale, v[2] * scale, direction[3]};
}

Svga3dVector EyePosition(const Svga3dVector& position, const Svga3dMatrix& view) {
    // Starting from the view's last row amounts to a w of 1, whatever position[3] holds.
    Svga3dVector result = view[3];
    for (size_t j = 0; j < 4; j++) {
        for (size_t i = 0; i < 3; i++) {
            result[j] += position[i] * view[i][j];
        }
    }
    return result;
}

Svga3dVector LightValue(const SVGALegacyContextState& state, const Svga3dLightData* light,
                        uint32_t id) {
    // A reference to a light that isn't there reads zeros, whichever value it asks for.
    if (light == nullptr) {
        return {};
    }
    // Lights are in the world, whatever they say themselves.
    const Svga3dMatrix& view = state.transforms[SVGA3D_TRANSFORM_VIEW];
    switch (id) {
        case LIGHT_EYEDIR:
            return EyeDirection(light->direction, view);
        case LIGHT_EYEPOS:
            return EyePosition(light->position, view);
        case LIGHT_AMBIENT:
            return light->ambient;
        case LIGHT_DIFFUSE:
            return light->diffuse;
        case LIGHT_SPECULAR:
            return light->specular;
        case LIGHT_ATTENUATION:
            return {light->attenuation0, light->attenuation1, light->attenuation2, light->range};
        default: {
            // Adding the first value to the cosine of an angle and multiplying by the second gives
            // 0 at the outer cone and 1 at the inner one. With phi at 120 degrees and theta at 0
            // they are -0.5 and 2, so a cosine of 0.75 gives 0.5. The angles are full ones in
            // radians, hence the halves.
            const float outer = std::cos(light->phi / 2);
            return {-outer, 1 / (std::cos(light->theta / 2) - outer), light->falloff};
        }
    }
}

}  // namespace

void StateFFP_InitMatrixCache(StateFFPMatrixCache* cache) {
    // Marks the seven places and leaves the old matrices alone, as Derived overwrites each before
    // returning it.
    cache->stale = (1u << CACHED_COUNT) - 1;
}

void StateFFP_ComputeStateRefs(const StateRefTable& table, const SVGALegacyContextState& state,
                               const StateFFPKeyBlock& keys, StateFFPMatrixCache* cache,
                               std::span<Svga3dVector, STATEREF_SLOTS> out) {
    const LightOrder lights = OrderLights(state, keys.vertex);
    // Slots from table.count on keep what they held.
    for (uint32_t i = 0; i < table.count; i++) {
        const StateRef& ref = table.entries[i];
        switch (ref.kind) {
            case STATEREF_DERIVED:
                out[i] = DerivedValue(state, ref.id);
                break;
            case STATEREF_COMBINER:
                out[i] = CombinerValue(state, keys.pixel, ref.id, ref.index);
                break;
            case STATEREF_MATRIX:
                // A reference names one row, so a whole matrix takes four entries; the cache keeps
                // the later ones from computing it again.
                out[i] = Matrix(state, ref.id, cache)[ref.index];
                break;
            case STATEREF_LIGHT:
                // Here ref.index is a place in the sorted order, not the light's number in the
                // state.
                out[i] = LightValue(state, lights[ref.index], ref.id);
                break;
            default:
                NOT_REACHED();
        }
    }
}

// A straight line near black and a curve above it, which meet at about 0.04 for an input of
// 0.0031308. An input of 1 stays 1, as 1.055 - 0.055. Alpha isn't encoded and keeps its value.
void StateFFP_LinearToSRGB(std::array<float, 4>* color) {
    for (size_t i = 0; i < 3; i++) {
        float* c = &(*color)[i];
        *c = *c < 0.0031308f ? 12.92f * *c : 1.055f * std::pow(*c, 0.41666666f) - 0.055f;
    }
}
