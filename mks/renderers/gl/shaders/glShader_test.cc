// The guest's shaders on GL give the pixels that the interpreter gives.
#include <gtest/gtest.h>

#include <cstring>

#include "mks/lib/vmgi/testing/shaderCases.h"
#include "mks/renderers/gl/testing/glCaseTexture.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

// Reads the three files in the order of their names here and joins them into one list. They come
// from the source tree when the test runs, so that tree must still be where it was built.
std::vector<ShaderCase> Cases() {
    std::vector<ShaderCase> all;
    for (const char* file : {"compiled", "pixel", "vertex"}) {
        auto cases =
            ShaderCases_Read(std::string(QEV_SOURCE_DIR) +
                             "/mks/lib/shaders/shaderTransSM4_test.cases/" + file + ".txt");
        std::move(cases.begin(), cases.end(), std::back_inserter(all));
    }
    return all;
}

// `size` is in bytes, not elements, so callers multiply by the size of what they hold.
uint32_t DefineBuffer(const void* data, size_t size, uint16_t flags) {
    return GLCase_DefineBuffer({static_cast<const std::byte*>(data), size}, flags);
}

enum ViewDimension : uint32_t {
    VIEW_BUFFER = 1,
    VIEW_2D = 3,
    VIEW_3D = 4,
    VIEW_CUBE = 5,
};

// For comparisons GL wants depths.
uint32_t DefineDepths(const VMGITestLevel& image) {
    // The surface has no type of its own: as a depth surface it can be compared with, and the view
    // below reads the same 32 bits as a float.
    const uint32_t sid = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_R32_TYPELESS,
         .extent = {image.width, image.height, 1},
         .usageClass = MKS_SURFACE_GUEST,
         .flags = MKS_SURFACE_SHADER_RESOURCE | MKS_SURFACE_DEPTH_STENCIL});
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_WRITE, &map);
    // Texel i belongs in row i / width and column i % width: with a width of 4, texel 6 goes to
    // row 1, 8 bytes in. Rows are stepped by the map's pitch, which may be more than the width
    // takes. Just the first component is copied, since a depth has no others.
    for (uint32_t i = 0; i < image.texels.size(); i++) {
        memcpy(map.data + i / image.width * map.rowPitch + i % image.width * 4, &image.texels[i][0],
               4);
    }
    mksRenderOps.active.UnmapImage(&map);
    // The view covers one level and one layer, so further levels of the case's texture are not
    // used for comparisons.
    return mksRenderOps.active.DXDefineShaderResourceView(sid, SVGA3D_R32_FLOAT, VIEW_2D,
                                                          {0, 0, 1, 1});
}

// A buffer takes the case's words as they are. Other textures go through the shared helper, which
// is offered three layouts; the view must then use the format that the helper reports, not one
// assumed here.
uint32_t DefineTexture(const VMGITestTexture& texture) {
    if (texture.dimension == VMGI_RESOURCE_BUFFER) {
        const std::vector<VMGIWords>& texels = texture.levels[0].texels;
        const uint32_t sid = DefineBuffer(texels.data(), texels.size() * sizeof(VMGIWords),
                                          MKS_SURFACE_SHADER_RESOURCE);
        // A view of a buffer counts elements, not bytes: 8 texels give 8 here, though the buffer
        // has 8 * sizeof(VMGIWords) bytes.
        return mksRenderOps.active.DXDefineShaderResourceView(
            sid, texture.integers ? SVGA3D_R32G32B32A32_SINT : SVGA3D_R32G32B32A32_FLOAT,
            VIEW_BUFFER, {0, static_cast<uint32_t>(texels.size()), 0, 0});
    }
    const bool volume = texture.dimension == VMGI_RESOURCE_3D;
    const bool cube = texture.dimension == VMGI_RESOURCE_CUBE;
    const GLCaseSurface surface = GLCase_DefineTexture(
        texture, {SVGA3D_R8G8B8A8_UNORM,
                  {0, 8, 16, 24},
                  texture.integers ? SVGA3D_R32G32B32A32_SINT : SVGA3D_R32G32B32A32_FLOAT});
    // The last two numbers are levels and layers. A volume's slices are not layers of an array, so
    // it gets 1 whatever its depth.
    return mksRenderOps.active.DXDefineShaderResourceView(
        surface.sid, surface.format, volume ? VIEW_3D : (cube ? VIEW_CUBE : VIEW_2D),
        {0, 0, static_cast<uint32_t>(texture.levels.size()),
         volume ? 1 : texture.levels[0].layers});
}

// Holds the context and state of one case. The constructor makes and clears the targets once, each
// Draw adds to them, and Check reads them at the end, so the draws of a case see the colors and
// depths that earlier ones left.
class Drawer {
  public:
    // Keeps a reference to the case, which must outlive the drawer.
    explicit Drawer(const ShaderCase& test)
        : test_(test), cid_(mksRenderOps.active.DXDefineContext()) {
        SVGA3dState_InitDxBindings(&state_);
        SVGA3dState_MarkAllChanged(&dirty_);
        const MKSRenderOpsTable& ops = mksRenderOps.active;
        for (uint32_t i = 0; i < test.targets; i++) {
            targets_.push_back(MKSRenderOps_DefineSurface({.format = SVGA3D_R32G32B32A32_FLOAT,
                                                           .extent = {test.width, test.height, 1},
                                                           .usageClass = MKS_SURFACE_GUEST}));
            // The view's slot in the state is the number of the target, the same that the pixel
            // shader writes and that Check later asks for.
            state_.renderTargetViewIds[i] = ops.DXDefineRenderTargetView(
                targets_[i], SVGA3D_R32G32B32A32_FLOAT, VIEW_2D, {0, 0, 1});
            ops.DXClearRenderTargetView(cid_, state_, dirty_, state_.renderTargetViewIds[i],
                                        test.clearColor);
        }
        const uint32_t depth = MKSRenderOps_DefineSurface({.format = SVGA3D_D32_FLOAT,
                                                           .extent = {test.width, test.height, 1},
                                                           .usageClass = MKS_SURFACE_GUEST,
                                                           .flags = MKS_SURFACE_DEPTH_STENCIL});
        state_.depthStencilViewId =
            ops.DXDefineDepthStencilView(depth, SVGA3D_D32_FLOAT, VIEW_2D, 0, 0, 1, 0);
        ops.DXClearDepthStencilView(cid_, state_, dirty_, 2, 0, state_.depthStencilViewId,
                                    test.clearDepth);
        state_.numViewports = 1;
        state_.viewports[0] = {
            0, 0, static_cast<float>(test.width), static_cast<float>(test.height), 0, 1};
        // All bits are set, so the mask drops no sample.
        state_.sampleMask = ~0U;
        MKSRenderRasterizerState rasterizer = {};
        rasterizer.fillMode = 3;
        // The quads are clockwise, but for one that shows its back.
        rasterizer.cullMode = test.name == "system-values" ? 1 : 3;
        rasterizer.depthClipEnable = 1;
        rasterizer.lineWidth = 1;
        state_.rasterizerStateId = ops.DXDefineRasterizerState(rasterizer);
    }
    ~Drawer() {
        mksRenderOps.active.DXDestroyRasterizerState(state_.rasterizerStateId);
        mksRenderOps.active.DXDestroyContext(cid_);
    }

    // Sets up all that the draw depends on and then issues it. Shaders, samplers, depth state and
    // layout are defined anew for each draw, so a case may change them from one draw to the next.
    void Draw(const ShaderCaseDraw& draw) {
        const ShaderCaseSettings& settings = *draw.settings;
        SetStage(VMGI_PROGRAM_VERTEX, settings.vertex);
        SetStage(VMGI_PROGRAM_GEOMETRY, settings.geometry);
        SetStage(VMGI_PROGRAM_PIXEL, settings.pixel);
        SetSamplers(settings);
        MKSRenderDepthStencilState depth = {};
        depth.depthEnable = settings.depthTest;
        depth.depthWriteMask = 1;
        depth.depthFunc = 2;  // less
        depth.frontStencilFunc = depth.backStencilFunc = 8;
        depth.frontStencilFailOp = depth.frontStencilDepthFailOp = depth.frontStencilPassOp = 1;
        depth.backStencilFailOp = depth.backStencilDepthFailOp = depth.backStencilPassOp = 1;
        state_.depthStencilStateId = mksRenderOps.active.DXDefineDepthStencilState(depth);
        const uint32_t count = SetVertices(draw);
        state_.topology = draw.point ? SVGA3D_PRIMITIVE_POINTLIST : SVGA3D_PRIMITIVE_TRIANGLESTRIP;
        // The state was edited in place, and nothing noted which parts. Without this, the renderer
        // could keep the bindings of the previous draw of the case.
        SVGA3dState_MarkAllChanged(&dirty_);
        mksRenderOps.active.DXDraw(cid_, state_, dirty_, count, 0);
        mksRenderOps.active.DXDestroyDepthStencilState(state_.depthStencilStateId);
    }

    // All targets are mapped together, because the comparison calls back for a pixel of whichever
    // target it likes. They are unmapped after it has returned.
    void Check() const {
        std::vector<MKSRenderImageMap> maps(targets_.size());
        for (size_t i = 0; i < maps.size(); i++) {
            mksRenderOps.active.MapImage({targets_[i], 0, 0}, MKS_MAP_READ, &maps[i]);
        }
        ShaderCases_CompareResults(test_, [&](uint32_t target, uint32_t x, uint32_t y) {
            VMGIFloats color;
            // A pixel is 16 bytes of four floats: the one at x = 3, y = 2 starts at 2 * rowPitch +
            // 48.
            memcpy(color.data(), maps[target].data + y * maps[target].rowPitch + x * sizeof color,
                   sizeof color);
            return color;
        });
        for (MKSRenderImageMap& map : maps) {
            mksRenderOps.active.UnmapImage(&map);
        }
    }

  private:
    void SetStage(VMGIProgramKind kind, const ShaderCaseStage& stage) {
        SVGADXStage& bound = state_.stages[kind];
        // Unbinds first, so that a geometry shader of an earlier draw doesn't stay when this draw
        // has none. Buffers and views remain in their slots until a stage with tokens fills the
        // same ones.
        bound.shaderId = MKS_RENDER_NO_ID;
        if (stage.tokens.empty()) {
            return;
        }
        // Tokens are words of 32 bits, and the renderer wants bytes, hence the factor of 4.
        bound.shaderId = mksRenderOps.active.DXDefineShader(
            kind, {reinterpret_cast<const uint8_t*>(stage.tokens.data()), stage.tokens.size() * 4});
        // A failed assertion returns from this function alone, which must be void for it. The
        // caller goes on to draw, and the test is marked as failed.
        ASSERT_NE(bound.shaderId, MKS_RENDER_NO_ID);
        for (size_t i = 0; i < stage.state.constantBuffers.size(); i++) {
            const std::vector<VMGIWords>& words = stage.state.constantBuffers[i];
            // The index is the guest's slot. An empty entry means that the case leaves this slot
            // alone, not that it wants an empty buffer.
            if (!words.empty()) {
                const auto size = static_cast<uint32_t>(words.size() * sizeof words[0]);
                bound.constantBuffers[i] = {
                    DefineBuffer(words.data(), size, MKS_SURFACE_CONSTANT_BUFFER), 0, size};
            }
        }
        for (const auto& [unit, texture] : stage.state.textures) {
            // In this one case all textures are depths, since its shaders compare.
            bound.shaderResourceViewIds[unit] = test_.name == "sample-compare"
                                                    ? DefineDepths(texture.levels[0])
                                                    : DefineTexture(texture);
        }
    }

    void SetSamplers(const ShaderCaseSettings& settings) {
        const std::pair<VMGIProgramKind, const VMGITestState*> stages[] = {
            {VMGI_PROGRAM_VERTEX, &settings.vertex.state},
            {VMGI_PROGRAM_PIXEL, &settings.pixel.state}};
        for (const auto& [kind, state] : stages) {
            // Every unit gets a sampler, whether the shader reads it or not. Geometry shaders get
            // none.
            for (uint32_t unit = 0; unit < kGLCaseSamplers; unit++) {
                state_.stages[kind].samplerIds[unit] = mksRenderOps.active.DXDefineSamplerState(
                    GLCase_GetSampler(settings, *state, unit));
            }
        }
    }

    // A float4 for each of the vertex shader's inputs.
    uint32_t SetVertices(const ShaderCaseDraw& draw) {
        const ShaderCaseVertices vertices = ShaderCases_MakeVertices(test_, draw);
        std::vector<MKSRenderInputElement> elements;
        for (const uint32_t reg : vertices.inputs) {
            // The offset is taken before the element is added: the third input finds two there and
            // gets 2 * 16 = 32. Each is bound to its own register, so gaps between registers do no
            // harm.
            elements.push_back({0, static_cast<uint32_t>(elements.size() * sizeof(VMGIFloats)),
                                SVGA3D_R32G32B32A32_FLOAT, 0, 0, reg});
        }
        state_.elementLayoutId = mksRenderOps.active.DXDefineElementLayout(elements);
        // A shader without inputs needs no buffer, and its draw has a count of vertices only.
        // Otherwise the stride is 16 bytes for each input, such as 48 for three.
        if (!vertices.values.empty()) {
            state_.vertexBuffers[0] = {
                DefineBuffer(vertices.values.data(), vertices.values.size() * sizeof(VMGIFloats),
                             MKS_SURFACE_VERTEX_BUFFER),
                static_cast<uint32_t>(elements.size() * sizeof(VMGIFloats)), 0};
        }
        return vertices.count;
    }

    const ShaderCase& test_;
    uint32_t cid_;
    SVGADXContextState state_;
    SVGADXDirtySet dirty_;
    std::vector<uint32_t> targets_;
};

class GLShaderTest : public testing::TestWithParam<GLTestHost> {};
// The host's name becomes the end of the test's name, so no two hosts may share one.
INSTANTIATE_TEST_SUITE_P(, GLShaderTest,
                         testing::Values(GLTestHost{}, kOldGL,
                                         GLTestHost{.name = "GLX", .egl = false}),
                         [](const auto& info) { return info.param.name; });

TEST_P(GLShaderTest, CasesGiveTheirPixels) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    const std::vector<ShaderCase> cases = Cases();
    // Files that are missing or cut short would otherwise let the test pass with fewer cases. The
    // number has to follow when cases are added.
    ASSERT_EQ(cases.size(), 50u);
    for (const ShaderCase& test : cases) {
        // Shaders of model 4.1, and several samplers for one texture, need more.
        if (!GetParam().without.empty() &&
            (test.name == "gather" || test.name == "sample-addresses")) {
            continue;
        }
        SCOPED_TRACE(test.name);
        // Each case has a context and targets of its own, so nothing that one draws or binds
        // reaches the next.
        Drawer drawer(test);
        for (const ShaderCaseDraw& draw : test.draws) {
            drawer.Draw(draw);
        }
        drawer.Check();
    }
}

}  // namespace
