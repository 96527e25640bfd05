/*
 * Checks how the state of a legacy context becomes the keys from which fixed-function programs are
 * made. A Guest holds what goes into StateFFP_UpdateKeys and the key block that it fills in; a
 * test alters the guest, calls Update, and looks at its result or at the keys. Two tests go
 * further: one emits a vertex program from the keys, and one uses them to compute the values that
 * a program refers to.
 */
#include "mks/renderers/shim/stateFFPKeyUpdate.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <vector>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/stateFFP/stateFFPTransVS.h"
#include "mks/lib/stateFFP/stateRefValues.h"

namespace {

// No surfaces exist here. A test binds a usage kind where a texture id belongs, and these queries
// read the kind back from the id.
constexpr StateFFPTextureQueries textures = {
    .dimension = [](uint32_t sid) { return static_cast<MKSSurfaceUsageKind>(sid); },
    .format = [](uint32_t sid) -> uint32_t {
        return sid == MKS_USAGE_BUFFER ? SVGA3D_Z_D24S8 : SVGA3D_A8R8G8B8;
    },
};

// Cases may write to state directly before the first Update, because a new guest has everything
// marked as changed. After that a render state has to go through Change, or the set of changes
// doesn't mention it.
struct Guest {
    Guest() {
        SVGA3dState_InitLegacy(&state);
        SVGA3dState_MarkAllChanged(&changes);
    }
    bool Update() {
        const bool isRebuilt = StateFFP_UpdateKeys(state, elements, isTransformed, changes,
                                                   textures, primitive, caps, &keys);
        // The next Update is told only what changed after this one. Elements, isTransformed and
        // primitive have no mark in the set; they are passed anew each time.
        SVGA3dState_ClearChanged(&changes);
        return isRebuilt;
    }
    void Change(SVGA3dRenderState which, uint32_t value) {
        state.renderStates[which] = value;
        changes.groups |= SVGA_LEGACY_DIRTY_RENDER_STATES;
        // A word holds the bits of 64 render states: number 70 is bit 6 of word 1.
        changes.renderStates[which / 64] |= uint64_t{1} << which % 64;
    }

    SVGALegacyContextState state;
    SVGALegacyDirtySet changes;
    std::vector<MKSRenderVertexDecl> elements{{.type = 2, .usage = STATEFFP_USAGE_POSITION}};
    bool isTransformed = false;
    uint32_t primitive = SVGA3D_PRIMITIVE_TRIANGLELIST;
    Shim3DCaps caps{};
    StateFFPKeyBlock keys{};
};

TEST(StateFFPKeyUpdate, FieldsFollowTheState) {
    // Static, so that the lambdas can name it without a capture and the pointer put into the state
    // stays valid.
    static constexpr uint32_t pixelShader3[] = {LEGACY_PS(3, 0), 0xFFFF};
    const struct {
        const char* name;
        std::function<void(Guest*)> change;
        std::function<uint64_t(const StateFFPKeyBlock&)> field;
        uint64_t expected;
    } cases[] = {
        {"an alpha test that always passes is none",
         [](Guest* g) { g->state.renderStates[SVGA3D_RS_ALPHA_TEST_ENABLE] = 1; },
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.pixel.alphaFunc; }, 0},
        {"shaders of model 3 have no fog",
         [](Guest* g) {
             // Fog is on, so the 0 expected below is due to the shader and not to fog being off.
             g->state.renderStates[SVGA3D_RS_FOG_ENABLE] = 1;
             g->state.shaders[SVGA_LEGACY_PIXEL] = {7, sizeof pixelShader3, pixelShader3};
         },
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.vertex.shared.fog; }, 0},
        {"transformed vertices need no shader",
         [](Guest* g) {
             // A vertex shader is bound as well, so an id of UINT32_MAX shows that the flag wins
             // over it.
             g->isTransformed = true;
             g->state.shaders[SVGA_LEGACY_VERTEX] = {7, sizeof pixelShader3, pixelShader3};
         },
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.vertex.shaderId; }, UINT32_MAX},
        {"of 32 elements the first 31 count", [](Guest* g) { g->elements.resize(32); },
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.vertex.declCount; }, 31},
        {"gamma 1 changes nothing", [](Guest*) {},
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.pixel.outputGamma; }, 0},
        {"a volume, a cube and a depth texture",
         [](Guest* g) {
             // Each stage has three bits in samplerKinds: the cube of stage 1 is shifted by 3, the
             // depth texture of stage 15 by 45. That is past 32 bits, so the expected value is
             // widened first.
             g->state.textureStages[0][SVGA3D_TS_BOUND_TEXTURE] = MKS_USAGE_3D;
             g->state.textureStages[1][SVGA3D_TS_BOUND_TEXTURE] = MKS_USAGE_CUBE;
             g->state.textureStages[15][SVGA3D_TS_BOUND_TEXTURE] = MKS_USAGE_BUFFER;
         },
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.pixel.samplerKinds; },
         STATEFFP_SAMPLER_VOLUME | STATEFFP_SAMPLER_CUBE << 3 |
             uint64_t{STATEFFP_SAMPLER_DEPTH} << 45},
        {"the chain of stages ends where a texture is missing",
         [](Guest* g) {
             // Stages 0 to 2 all have an operation, but stage 1 has no texture. The count is
             // therefore 1, and stage 2 is left out although it has a texture.
             for (uint32_t i : {0, 1, 2}) {
                 g->state.textureStages[i][SVGA3D_TS_COLOR_OP] = SVGA3D_TC_MODULATE;
                 g->state.textureStages[i][SVGA3D_TS_BOUND_TEXTURE] =
                     i == 1 ? kSVGA3dNoId : uint32_t{MKS_USAGE_2D};
             }
         },
         [](const StateFFPKeyBlock& k) -> uint64_t { return k.pixel.stageCount; }, 1},
    };
    for (const auto& test : cases) {
        // A fresh guest for each case keeps changes from leaking into the next, and makes its
        // first Update return true.
        Guest guest;
        test.change(&guest);
        EXPECT_TRUE(guest.Update()) << test.name;
        EXPECT_EQ(test.field(guest.keys), test.expected) << test.name;
    }
}

TEST(StateFFPKeyUpdate, OnlyRelevantChangesMakeNewKeys) {
    Guest guest;
    ASSERT_TRUE(guest.Update());
    EXPECT_FALSE(guest.Update());
    guest.Change(SVGA3D_RS_FOG_COLOR, 0x123456);
    // Being marked as changed isn't enough: Update returns true only if the keys come out
    // different.
    EXPECT_FALSE(guest.Update());
    guest.Change(SVGA3D_RS_SPECULAR_ENABLE, 1);
    EXPECT_TRUE(guest.Update());
    // Nothing marks this in the set of changes, so Update has to notice new elements by itself, as
    // it does the primitive below.
    guest.elements.push_back({.type = 4, .usage = STATEFFP_USAGE_COLOR});
    EXPECT_TRUE(guest.Update());
    EXPECT_FALSE(guest.Update());
    guest.primitive = SVGA3D_PRIMITIVE_LINELIST;
    EXPECT_TRUE(guest.Update());
}

// Vertex elements and clip planes that need more outputs than there are.
TEST(StateFFPKeyUpdate, TooManyOutputsAreRefused) {
    Guest guest;
    for (uint32_t i = 0; i < 30; i++) {
        // With the position this makes 31 elements, as many as the keys count. The usage indices
        // run from 8 to 37.
        guest.elements.push_back(
            {.type = 3, .usage = STATEFFP_USAGE_TEXCOORD, .usageIndex = 8 + i});
    }
    // Bits 0, 2 and 5, so three clip planes add to the outputs.
    guest.Change(SVGA3D_RS_CLIP_PLANE_ENABLE, 0x25);
    ASSERT_TRUE(guest.Update());
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    // Emitting succeeds even so. The refusal comes from VMGIProgram_Finalize, whose result
    // therefore has to be checked.
    ASSERT_TRUE(StateFFP_EmitVertexProgram(program.get(), guest.keys.vertex));
    VMGIProgramResult result;
    EXPECT_FALSE(VMGIProgram_Finalize(program.get(), &result));
}

// Programs number lights by type. One whose type isn't drawn counts, and is dark.
TEST(StateFFPKeyUpdate, LightsAreOrderedByType) {
    Guest guest;
    const uint32_t types[] = {SVGA3D_LIGHTTYPE_DIRECTIONAL, SVGA3D_LIGHTTYPE_SPOT2,
                              SVGA3D_LIGHTTYPE_SPOT1, SVGA3D_LIGHTTYPE_POINT};
    for (size_t i = 0; i < std::size(types); i++) {
        guest.state.lights[i] = {1, {.type = types[i]}};
        // Red is the light's index plus one and tells below which light ended up in which slot.
        guest.state.lights[i].data.diffuse = {static_cast<float>(i + 1)};
    }
    ASSERT_TRUE(guest.Update());
    ASSERT_EQ(guest.keys.vertex.lightCount, 4u);

    StateRefTable table;
    // These indices are the program's numbers for the lights, not the indices in the state.
    for (uint32_t i = 0; i < 4; i++) {
        StateFFP_AddStateRef(&table, {STATEREF_LIGHT, LIGHT_DIFFUSE, i});
    }
    StateFFPMatrixCache cache;
    StateFFP_InitMatrixCache(&cache);
    std::array<Svga3dVector, STATEREF_SLOTS> values;
    // No light has this value, so the zeros expected in the last slot must have been written
    // there.
    values.fill({99, 99, 99, 99});
    StateFFP_ComputeStateRefs(table, guest.state, guest.keys, &cache, values);
    // The point light (3) comes first, then SPOT2 (1), then the directional light (0). SPOT1 (2)
    // comes last and is all zeros, although its red was 3.
    EXPECT_EQ(values[0][0], 4);
    EXPECT_EQ(values[1][0], 2);
    EXPECT_EQ(values[2][0], 1);
    EXPECT_EQ(values[3], Svga3dVector{});
}

}  // namespace
