// The fixed pipeline and the shaders of legacy contexts on GL.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "lib/svga/svga3dSurface.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/renderers/gl/testing/glCaseTexture.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/gl/testing/legacyDrawer.h"

namespace {

constexpr GLCaseFormats textureFormats = {SVGA3D_A8R8G8B8, {16, 8, 0, 24}, SVGA3D_ARGB_S23E8};

class RenderOps : public LegacyDevice {
  public:
    RenderOps() : cid_(mksRenderOps.active.CreateContext()) {}
    ~RenderOps() override {
        mksRenderOps.active.DestroyContext(cid_);
        for (const uint32_t sid : surfaces_) {
            MKSRenderOps_DestroySurface(sid);
        }
    }

    uint32_t DefineTarget(uint32_t format, uint32_t width, uint32_t height,
                          uint64_t bind) override {
        return Keep(MKSRenderOps_DefineSurface({.format = format,
                                                .extent = {width, height, 1},
                                                .usageClass = MKS_SURFACE_GUEST,
                                                .flags = MKSRenderOps_SurfaceFlagsFromSVGA(bind)}));
    }
    uint32_t DefineBuffer(std::span<const std::byte> contents, uint64_t bind) override {
        return Keep(GLCase_DefineBuffer(contents, MKSRenderOps_SurfaceFlagsFromSVGA(bind)));
    }
    uint32_t DefineTexture(const VMGITestTexture& texture) override {
        return Keep(GLCase_DefineTexture(texture, textureFormats).sid);
    }
    void DefineShader(uint32_t id, SVGALegacyStage stage,
                      std::span<const uint32_t> tokens) override {
        mksRenderOps.active.DefineShader(
            cid_, id, stage, {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * 4});
    }
    void Clear(const SVGALegacyContextState& state, uint32_t flags, uint32_t color,
               float depth) override {
        const MKSRenderRect& all = state.viewport;
        mksRenderOps.active.ClearLegacy(cid_, state, Changes(), flags, color, 0, depth, {&all, 1});
    }
    void Draw(const SVGALegacyContextState& state, std::span<const MKSRenderVertexDecl> decls,
              std::span<const uint32_t> divisors, const MKSRenderPrimitiveRange& range) override {
        mksRenderOps.active.DrawPrimitives(cid_, state, Changes(), decls, 0, divisors, {&range, 1});
    }
    std::vector<uint32_t> ReadTarget(uint32_t target) override {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({target, 0, 0}, MKS_MAP_READ, &map);
        const Svga3dExtent extent = map.extent;
        std::vector<uint32_t> pixels(size_t{extent.width} * extent.height);
        for (uint32_t y = 0; y < extent.height; y++) {
            std::memcpy(&pixels[size_t{y} * extent.width], map.data + y * map.rowPitch,
                        extent.width * sizeof pixels[0]);
        }
        mksRenderOps.active.UnmapImage(&map);
        return pixels;
    }

  private:
    static SVGALegacyDirtySet Changes() {
        SVGALegacyDirtySet changes;
        SVGA3dState_MarkAllChanged(&changes);
        return changes;
    }
    uint32_t Keep(uint32_t sid) {
        surfaces_.push_back(sid);
        return sid;
    }

    uint32_t cid_;
    std::vector<uint32_t> surfaces_;
};

TEST(GLLegacy, ScenesLookLikeTheirPictures) {
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    for (const char* name : {"scene-fixed", "scene-shaders"}) {
        SCOPED_TRACE(name);
        const std::string path =
            std::string(QEV_SOURCE_DIR) + "/mks/renderers/gl/glLegacy_test.cases/" + name;
        const std::vector<ShaderCase> scenes = ShaderCases_Read(path + ".txt");
        RenderOps device;
        LegacyDrawer drawer(scenes.at(0), &device);
        drawer.DrawAll();
        drawer.CheckPicture(path + ".png");
    }
}

// With both forms of samples.
TEST(GLLegacy, CasesGiveTheirPixels) {
    GLTest gl({.egl = true});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    std::vector<ShaderCase> cases = LegacyCases_Read("fixed");
    std::ranges::move(LegacyCases_Read("legacy"), std::back_inserter(cases));
    std::erase_if(cases, LegacyDrawer_HasStageConstants);
    for (const bool emulatesLegacyTex : {false, true}) {
        mks.config.shimEmulateLegacyTex = emulatesLegacyTex;
        for (const ShaderCase& test : cases) {
            SCOPED_TRACE(test.name);
            RenderOps device;
            LegacyDrawer drawer(test, &device);
            drawer.DrawAll();
            drawer.Check();
        }
    }
}

}  // namespace
