// The fixed pipeline and the shaders of legacy contexts on GL.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/renderers/gl/testing/glCaseTexture.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

constexpr GLCaseFormats textureFormats = {SVGA3D_A8R8G8B8, {16, 8, 0, 24}, SVGA3D_ARGB_S23E8};

uint32_t DefineTarget(const ShaderCase& test, uint32_t format, uint16_t flags) {
    return MKSRenderOps_DefineSurface({.format = format,
                                       .extent = {test.width, test.height, 1},
                                       .usageClass = MKS_SURFACE_GUEST,
                                       .flags = flags});
}

class Drawer {
  public:
    explicit Drawer(const ShaderCase& test)
        : test_(test),
          cid_(mksRenderOps.active.CreateContext()),
          color_(DefineTarget(test, SVGA3D_A8R8G8B8, MKS_SURFACE_RENDER_TARGET)),
          depth_(DefineTarget(test, SVGA3D_Z_D24S8, MKS_SURFACE_DEPTH_STENCIL)) {
        SVGALegacyContextState state;
        SVGA3dState_InitLegacy(&state);
        SetTargets(&state);
        const MKSRenderRect all = {0, 0, test.width, test.height};
        mksRenderOps.active.ClearLegacy(cid_, state, Changes(), kClearColor | kClearDepth,
                                        Pack(test.clearColor), 0, test.clearDepth, {&all, 1});
    }
    ~Drawer() {
        mksRenderOps.active.DestroyContext(cid_);
        for (const uint32_t sid : surfaces_) {
            MKSRenderOps_DestroySurface(sid);
        }
        MKSRenderOps_DestroySurface(color_);
        MKSRenderOps_DestroySurface(depth_);
    }

    void Draw(const ShaderCaseDraw& draw);
    void Check() const;

  private:
    static constexpr uint32_t kClearColor = 1;
    static constexpr uint32_t kClearDepth = 2;
    static uint32_t Pack(const VMGIFloats& color) {
        const auto channel = [&color](size_t i) {
            return static_cast<uint32_t>(std::lround(color[i] * 255));
        };
        return channel(3) << 24 | channel(0) << 16 | channel(1) << 8 | channel(2);
    }

    static SVGALegacyDirtySet Changes() {
        SVGALegacyDirtySet changes;
        SVGA3dState_MarkAllChanged(&changes);
        return changes;
    }
    void SetTargets(SVGALegacyContextState* state) const {
        state->renderTargets[SVGA3D_RT_COLOR0] = {color_, 0, 0};
        state->renderTargets[SVGA3D_RT_DEPTH] = {depth_, 0, 0};
        state->viewport = {0, 0, test_.width, test_.height};
        state->depthRange = {0, 1};
    }
    void DefineShader(const ShaderCaseStage& stage, SVGALegacyStage kind, uint32_t id) const;
    uint32_t DefineVertices(const ShaderCaseDraw& draw, const LegacyCaseElements& elements);

    const ShaderCase& test_;
    uint32_t cid_;
    uint32_t color_;
    uint32_t depth_;
    uint32_t shaders_ = 0;
    std::vector<uint32_t> surfaces_;
};

void SetConstants(const VMGITestState& from, SVGALegacyConstants* to) {
    for (size_t i = 0; i < from.floatConsts.size(); i++) {
        to->floats[i] = VMGI_Floats(from.floatConsts[i]);
    }
    for (size_t i = 0; i < from.intConsts.size(); i++) {
        to->ints[i] = std::bit_cast<std::array<int32_t, 4>>(from.intConsts[i]);
    }
    for (size_t i = 0; i < from.boolConsts.size(); i++) {
        to->bools[i] = from.boolConsts[i][0] != 0;
    }
}

void SetSampler(const VMGITestSampler& sampler, Svga3dTextureStage* stage) {
    const uint32_t filter = sampler.linear ? SVGA3D_TEX_FILTER_LINEAR : SVGA3D_TEX_FILTER_NEAREST;
    const uint32_t address = std::array<uint32_t, 4>{
        SVGA3D_TEX_ADDRESS_WRAP, SVGA3D_TEX_ADDRESS_MIRROR, SVGA3D_TEX_ADDRESS_CLAMP,
        SVGA3D_TEX_ADDRESS_BORDER}[static_cast<size_t>(sampler.address)];
    (*stage)[SVGA3D_TS_MIN_FILTER] = (*stage)[SVGA3D_TS_MAG_FILTER] = filter;
    (*stage)[SVGA3D_TS_MIP_FILTER] =
        sampler.useLevels ? SVGA3D_TEX_FILTER_NEAREST : SVGA3D_TEX_FILTER_NONE;
    for (const SVGA3dTextureState state :
         {SVGA3D_TS_ADDRESS_U, SVGA3D_TS_ADDRESS_V, SVGA3D_TS_ADDRESS_W}) {
        (*stage)[state] = address;
    }
}

uint32_t Drawer::DefineVertices(const ShaderCaseDraw& draw, const LegacyCaseElements& elements) {
    std::vector<VMGIFloats> data;
    const auto [x0, y0, x1, y1, z] = draw.place;
    for (uint32_t i = 0; i < (draw.point ? 1u : 4u); i++) {
        const float x = (i & 1) != 0 ? x1 : x0;
        const float y = (i & 2) != 0 ? y1 : y0;
        for (const auto& [number, name] : elements.names) {
            const auto input = draw.inputs.find(name);
            VMGIFloats value{1, 1, 1, 1};
            if (name == "position") {
                value =
                    draw.point
                        ? VMGIFloats{x0, y0, x1, 1}
                        : VMGIFloats{2 * (x - 0.5F) / static_cast<float>(test_.width) - 1,
                                     1 - 2 * (y - 0.5F) / static_cast<float>(test_.height), z, 1};
            } else if (input != draw.inputs.end()) {
                for (size_t c = 0; c < 4; c++) {
                    value[c] = input->second.value[c] + input->second.perX[c] * (x - x0) +
                               input->second.perY[c] * (y - y0);
                }
            }
            data.push_back(value);
        }
    }
    surfaces_.push_back(
        GLCase_DefineBuffer(std::as_bytes(std::span(data)), MKS_SURFACE_VERTEX_BUFFER));
    return surfaces_.back();
}

void Drawer::DefineShader(const ShaderCaseStage& stage, SVGALegacyStage kind, uint32_t id) const {
    if (!stage.tokens.empty()) {
        mksRenderOps.active.DefineShader(
            cid_, id, kind,
            {reinterpret_cast<const uint8_t*>(stage.tokens.data()), stage.tokens.size() * 4});
    }
}

void Drawer::Draw(const ShaderCaseDraw& draw) {
    const ShaderCaseSettings& settings = *draw.settings;
    LegacyCaseGuest guest =
        LegacyCases_MakeGuest(test_, settings, [this](uint32_t, const VMGITestTexture& texture) {
            surfaces_.push_back(GLCase_DefineTexture(texture, textureFormats).sid);
            return surfaces_.back();
        });
    SVGALegacyContextState& state = guest.state;
    SetTargets(&state);
    SetConstants(settings.vertex.state, &state.constants[SVGA_LEGACY_VERTEX]);
    SetConstants(settings.pixel.state, &state.constants[SVGA_LEGACY_PIXEL]);
    for (uint32_t i = 0; i < 4; i++) {
        const auto sampler = settings.pixel.state.samplers.find(i);
        SetSampler(
            sampler != settings.pixel.state.samplers.end() ? sampler->second : VMGITestSampler(),
            &state.textureStages[i]);
    }
    state.renderStates[SVGA3D_RS_CULL_MODE] = SVGA3D_FACE_NONE;
    state.renderStates[SVGA3D_RS_Z_FUNC] = settings.depthTest ? SVGA3D_CMP_LESS : SVGA3D_CMP_ALWAYS;
    // Each draw has its own shaders: ids of guests aren't used twice.
    for (SVGALegacyShader& shader : state.shaders) {
        shader.id = shader.id != kSVGA3dNoId ? ++shaders_ : shader.id;
    }
    DefineShader(settings.vertex, SVGA_LEGACY_VERTEX, state.shaders[SVGA_LEGACY_VERTEX].id);
    DefineShader(settings.pixel, SVGA_LEGACY_PIXEL, state.shaders[SVGA_LEGACY_PIXEL].id);

    LegacyCaseElements elements = LegacyCases_MakeElements(draw);
    const uint32_t vertices = DefineVertices(draw, elements);
    for (MKSRenderVertexDecl& decl : elements.decls) {
        decl.surfaceId = vertices;
        decl.stride = static_cast<uint32_t>(elements.decls.size() * sizeof(VMGIFloats));
    }
    const MKSRenderPrimitiveRange range = {
        .primitiveType = draw.point ? SVGA3D_PRIMITIVE_POINTLIST : SVGA3D_PRIMITIVE_TRIANGLESTRIP,
        .primitiveCount = draw.point ? 1u : 2u,
        .indexSurfaceId = MKS_RENDER_NO_ID};
    mksRenderOps.active.DrawPrimitives(cid_, state, Changes(), elements.decls, 0, {}, {&range, 1});
}

void Drawer::Check() const {
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({color_, 0, 0}, MKS_MAP_READ, &map);
    for (const ShaderCaseResult& result : test_.results) {
        if (result.target != 0 || !result.bytes) {
            continue;
        }
        uint32_t packed;
        std::memcpy(&packed, map.data + result.y * map.rowPitch + result.x * sizeof packed,
                    sizeof packed);
        const VMGIFloats color = StateFFP_UnpackColor(packed);
        for (size_t i = 0; i < 4; i++) {
            EXPECT_NEAR(color[i] * 255, result.color[i], static_cast<float>(test_.tolerance) + 0.5F)
                << "pixel " << result.x << " " << result.y << ", channel " << i;
        }
    }
    mksRenderOps.active.UnmapImage(&map);
}

// A texture stage's constant isn't a state of these guests.
bool HasStageConstants(const ShaderCase& test) {
    return std::ranges::any_of(test.draws, [](const ShaderCaseDraw& draw) {
        return std::ranges::any_of(draw.settings->others, [](const ShaderCaseRow& row) {
            return row[0] == "stage" && row.size() > 3 && row[3] == "constant";
        });
    });
}

// With both forms of samples.
TEST(GLLegacy, CasesGiveTheirPixels) {
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    std::vector<ShaderCase> cases = LegacyCases_Read("fixed");
    std::ranges::move(LegacyCases_Read("legacy"), std::back_inserter(cases));
    std::erase_if(cases, HasStageConstants);
    for (const bool emulatesLegacyTex : {false, true}) {
        mks.config.shimEmulateLegacyTex = emulatesLegacyTex;
        for (const ShaderCase& test : cases) {
            SCOPED_TRACE(test.name);
            Drawer drawer(test);
            for (const ShaderCaseDraw& draw : test.draws) {
                drawer.Draw(draw);
            }
            drawer.Check();
        }
    }
}

}  // namespace
