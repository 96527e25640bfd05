// Draws cases of the fixed pipeline and of legacy guest shaders: from the context's state to keys,
// programs, the values that these read, and pixels.
#include "mks/renderers/shim/stateFFPBuild.h"

#include <gtest/gtest.h>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/main/mks.h"
#include "mks/renderers/shim/stateFFPKeyUpdate.h"

namespace {

// Cases use a texture's dimension as its id, so the id itself answers the dimension query, and
// values other than cube and 3D count as 2D. The one format is a colour format, so the depth
// sampler kind doesn't occur in these tests.
constexpr StateFFPTextureQueries textureQueries = {
    .dimension =
        [](uint32_t sid) {
            return sid == VMGI_RESOURCE_CUBE ? MKS_USAGE_CUBE
                   : sid == VMGI_RESOURCE_3D ? MKS_USAGE_3D
                                             : MKS_USAGE_2D;
        },
    .format = [](uint32_t) -> uint32_t { return SVGA3D_A8R8G8B8; },
};

// Fills the constants that a built program reads, then wraps its tokens in an interpreter. A
// failed build is recorded without ending the test, and the plain program returned gives the
// caller something to run.
std::shared_ptr<VMGIInterpreter> Finish(bool isBuilt, const VMGIProgramResult& result,
                                        const LegacyCaseGuest& guest, const StateFFPKeyBlock& keys,
                                        VMGITestState* state) {
    if (!isBuilt) {
        ADD_FAILURE() << "the program can't be built";
        return ShaderCases_PlainVertexProgram();
    }
    // A new cache for each program, so no matrices carry over from another draw's state.
    StateFFPMatrixCache cache;
    StateFFP_InitMatrixCache(&cache);
    std::array<Svga3dVector, STATEREF_SLOTS> values{};
    StateFFP_ComputeStateRefs(result.stateRefs, guest.state, keys, &cache, values);
    for (uint32_t i = 0; i < result.stateRefs.count; i++) {
        const StateRef& ref = result.stateRefs.entries[i];
        // Stage constants of the case replace the computed value, but only for combiner constants;
        // other kinds of reference may have the same index.
        const auto constant = guest.stageConstants.find(ref.index);
        if (ref.kind == STATEREF_COMBINER && ref.id == COMBINER_CONSTANT &&
            constant != guest.stageConstants.end()) {
            values[i] = constant->second;
        }
        state->stateConsts.push_back(VMGI_Words(values[i]));
    }
    for (const StateRefLiteral& literal : result.stateRefs.literals) {
        // Grows the list just far enough and never shrinks it: with 2 constants and a literal in
        // register 5 it becomes 6 long, with 10 it stays at 10.
        state->floatConsts.resize(std::max<size_t>(state->floatConsts.size(), literal.reg + 1));
        state->floatConsts[literal.reg] = VMGI_Words(literal.value);
    }
    return std::make_shared<VMGIInterpreter>(result.tokens);
}

// Set by SetUp before each test and read by Translate.
Shim3DCaps caps;

ShaderCasePrograms Translate(const ShaderCase& test, const ShaderCaseDraw& draw) {
    const ShaderCaseSettings& settings = *draw.settings;
    // A texture's id is its dimension here.
    const LegacyCaseGuest guest = LegacyCases_MakeGuest(
        test, settings,
        [](uint32_t, const VMGITestTexture& texture) -> uint32_t { return texture.dimension; });
    const LegacyCaseElements elements = LegacyCases_MakeElements(draw);
    SVGALegacyDirtySet changes;
    // The keys start out zeroed, and only stages and wrap states marked as changed are copied into
    // them, so everything must be marked.
    SVGA3dState_MarkAllChanged(&changes);
    StateFFPKeyBlock keys{};
    EXPECT_TRUE(StateFFP_UpdateKeys(
        guest.state, elements.decls, false, changes, textureQueries,
        draw.point ? SVGA3D_PRIMITIVE_POINTLIST : SVGA3D_PRIMITIVE_TRIANGLESTRIP, caps, &keys));

    ShaderCasePrograms programs;
    programs.wholeCenters = true;
    // The case's own constants must be copied before Finish runs, because Finish adds the
    // program's constants to them.
    programs.vertexState = settings.vertex.state;
    programs.pixelState = settings.pixel.state;
    VMGIProgramResult vertex;
    VMGIProgramResult pixel;
    VMGIInputMap inputs;
    std::vector<VMGIOutputSemantic> outputs;
    const bool hasVertex =
        StateFFP_BuildVertexProgram(keys, settings.vertex.tokens, caps, &vertex, &inputs, &outputs);
    programs.vertex = Finish(hasVertex, vertex, guest, keys, &programs.vertexState);
    if (settings.vertex.tokens.empty()) {
        programs.inputNames = elements.names;
    }
    // The geometry program is built from the vertex program's outputs, so it must come after that.
    // Texture coordinate wrapping needs it only for primitives other than points.
    if (keys.geometry.pointExpand != 0 || keys.geometry.pointSprite != 0 ||
        (!draw.point && keys.geometry.wrapMasks != 0)) {
        VMGIProgramResult geometry;
        const bool isBuilt = StateFFP_BuildGeometryProgram(keys, outputs, &geometry);
        programs.geometry = Finish(isBuilt, geometry, guest, keys, &programs.geometryState);
    }
    const bool hasPixel = StateFFP_BuildPixelProgram(keys, settings.pixel.tokens, caps, &pixel);
    programs.pixel = Finish(hasPixel, pixel, guest, keys, &programs.pixelState);
    return programs;
}

void CheckAll(const std::string& directory) {
    for (const ShaderCase& test : LegacyCases_Read(directory)) {
        ShaderCases_Check(test,
                          [&test](const ShaderCaseDraw& draw) { return Translate(test, draw); });
    }
}

// Both ways to sample, with loops of the renderer's and without.
class StateFFPBuild : public testing::TestWithParam<std::tuple<bool, bool>> {
  protected:
    // Assigning the whole of caps puts its other members back to their defaults, so the forms
    // differ only in these two settings.
    void SetUp() override {
        mks.config.shimEmulateLegacyTex = std::get<0>(GetParam());
        caps = {.nativeLoops = std::get<1>(GetParam())};
    }
};
// Two flags give four forms, so each of the two tests below runs four times.
INSTANTIATE_TEST_SUITE_P(Forms, StateFFPBuild, testing::Combine(testing::Bool(), testing::Bool()));

TEST_P(StateFFPBuild, FixedPipeline) { CheckAll("fixed"); }
TEST_P(StateFFPBuild, LegacyShaders) { CheckAll("legacy"); }

}  // namespace
