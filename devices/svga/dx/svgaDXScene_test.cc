// A guest's driver draws whole scenes with DX: everything lies in guest memory and goes through
// command buffers, and OpenGL draws it. What the guest then finds in its memory is compared with
// what the renderer draws by itself.
#include <gmock/gmock.h>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/testing/svgaDXDriver.h"
#include "devices/svga/testing/svgaGLGuest.h"
#include "mks/renderers/gl/testing/glCaseTexture.h"
#include "mks/renderers/testing/dxScene.h"

namespace {

using svga3dDriver::Append;
using svga3dDriver::DXContext;
using svga3dDriver::Mob;
using svga3dDriver::Surface;
using svgaGuest::Words;

const char* const kSettings = "mks.enable3d = TRUE\nmemsize = 64\n";

class SVGADXScene : public svga3dDriver::DXDriver<svgaGLGuest::Guest> {
  protected:
    // A skip in SetUp also keeps the test's body from running, so no test sees a machine that
    // wasn't powered on.
    void SetUp() override {
        if (!HasGL()) {
            GTEST_SKIP() << "there is no OpenGL here";
        }
        PowerOn(kSettings);
        StartDriver();
    }

    void ExpectDrawn(const DXScene& scene, const DXContext& context,
                     const std::vector<uint32_t>& pixels);
};

// Draws the scene directly with the renderer at the context's size and allows no pixel to differ.
// The picture is written only if the comparison fails, as the message isn't evaluated otherwise.
void SVGADXScene::ExpectDrawn(const DXScene& scene, const DXContext& context,
                              const std::vector<uint32_t>& pixels) {
    std::vector<uint32_t> expected;
    {
        // The GL lock is taken before the MKS lock, as in ReadScreen, and both are released before
        // the comparison.
        const MKSGLLockScope glLock;
        const MKSLockScope lock;
        expected = DXScene_Draw(scene, context.width, context.height);
    }
    EXPECT_EQ(DXScene_CountDifferences(pixels, expected), 0u)
        << DXScene_WritePicture("guest" + std::to_string(context.width), pixels, context.width);
}

const std::string kScenes = QEV_SOURCE_DIR "/mks/renderers/shim/shimScene_test.cases/";

TEST_F(SVGADXScene, IsTheSameAtAllSizes) {
    const DXScene scene = DXScene_Read(kScenes + "scene-dx10");
    // The sizes that aren't square would show width and height being mixed up.
    constexpr struct {
        uint32_t width;
        uint32_t height;
    } kSizes[] = {{kDXSceneSize, kDXSceneSize}, {64, 48}, {500, 300}};
    uint32_t cid = 0;
    for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(width);
        DXContext context = Begin(cid++, scene, width, height);
        for (const DXSceneDraw& draw : scene.draws) {
            Draw(&context, draw);
        }
        const std::vector<uint32_t> pixels = Finish(context);
        ExpectDrawn(scene, context, pixels);
        // The stored picture exists for one size only. A few pixels may differ from it, whereas
        // none may differ from the renderer's own drawing.
        if (width == kDXSceneSize) {
            EXPECT_LE(DXScene_CountDifferences(pixels, DXScene_ReadPicture(kScenes + "scene-dx10")),
                      kDXSceneEdgePixels);
        }
    }
}

TEST_F(SVGADXScene, ContextsDontDisturbEachOther) {
    const DXScene scenes[] = {DXScene_Read(kScenes + "scene-dx10"),
                              DXScene_Read(kScenes + "scene-dx10-instances")};
    DXContext contexts[] = {Begin(0, scenes[0], 128, 128), Begin(1, scenes[1], 200, 100)};
    // The draws alternate between the contexts, and the longer scene finishes alone. With 3 and 1
    // draws the order is 0, 1, 0, 0, so state that leaks from one context to the other would show
    // in a picture.
    for (size_t i = 0; i < std::max(scenes[0].draws.size(), scenes[1].draws.size()); i++) {
        for (size_t n = 0; n < std::size(scenes); n++) {
            if (i < scenes[n].draws.size()) {
                Draw(&contexts[n], scenes[n].draws[i]);
            }
        }
    }
    for (size_t n = 0; n < std::size(scenes); n++) {
        ExpectDrawn(scenes[n], contexts[n], Finish(contexts[n]));
    }
}

TEST_F(SVGADXScene, GoesOnAfterASuspension) {
    const DXScene scene = DXScene_Read(kScenes + "scene-dx10");
    DXContext context = Begin(3, scene, 128, 128);
    for (size_t i = 0; i < scene.draws.size(); i++) {
        // With 5 draws the machine is suspended before the one with index 2, so that the picture
        // consists of draws from both sides of the suspension.
        if (i == scene.draws.size() / 2) {
            Suspend(kSettings);
        }
        Draw(&context, scene.draws[i]);
    }
    ExpectDrawn(scene, context, Finish(context));
}

// The guest gives a texture other memory, with another picture, between two draws.
TEST_F(SVGADXScene, FindsNewMemory) {
    DXScene scene = DXScene_Read(kScenes + "scene-dx10");
    // One draw is kept, as the second one below repeats it with other texels and has to cover it
    // completely.
    scene.draws.resize(1);
    DXContext context = Begin(0, scene, 100, 100);
    Draw(&context, scene.draws[0]);
    // The scene itself is changed, so ExpectDrawn expects the inverted picture, and a texture
    // still showing the old memory fails.
    for (uint32_t& texel : scene.draws[0].texels) {
        texel = ~texel;
    }
    const Mob other = DefineMob(context.texture.mob.size);
    Write(other.address, scene.draws[0].texels);
    // Only the surface's memory is replaced before the draw is repeated. The context's bindings
    // stay the same, so the new contents must be noticed without a new binding.
    Put(SVGA_CMD_BIND_GB_SURFACE, {context.texture.sid, other.id});
    Put(SVGA_CMD_DX_DRAW_INDEXED, {static_cast<uint32_t>(scene.draws[0].indexes.size()), 0, 0});
    ASSERT_EQ(Flush(0), SVGA_CB_COMPLETED) << ErrorOffset();
    ExpectDrawn(scene, context, Finish(context));
}

// The first screen, as viewers get it.
std::vector<uint32_t> ReadScreen(uint32_t width, uint32_t height) {
    std::vector<uint32_t> pixels(size_t{width} * height);
    const MKSGLLockScope glLock;
    const MKSLockScope lock;
    const uint32_t shown = SWBScreenComp_GetPresentSurface(1);
    // An ASSERT can't be used in a function that returns a value, hence the condition below.
    // Without a surface the pixels stay zero.
    EXPECT_NE(shown, MKS_RENDER_NO_ID);
    if (shown != MKS_RENDER_NO_ID) {
        MKSRenderOps_ReadSurfaceToBuffer({shown, 0, 0}, pixels.data(), width * 4);
    }
    return pixels;
}

// What a guest has drawn is on its screen.
TEST_F(SVGADXScene, IsShown) {
    constexpr uint32_t kScreen = 0;
    constexpr uint32_t kWidth = 320;
    constexpr uint32_t kHeight = 200;
    const DXScene scene = DXScene_Read(kScenes + "scene-dx10-instances");
    DXContext context = Begin(0, scene, kWidth, kHeight, SVGA3D_SURFACE_SCREENTARGET);
    Put(SVGA_CMD_DEFINE_SCREEN_TARGET, {kScreen, kWidth, kHeight, 0, 0, 1, 0});
    Put(SVGA_CMD_BIND_SCREEN_TARGET, {kScreen, context.target.sid, 0, 0});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();
    for (const DXSceneDraw& draw : scene.draws) {
        Draw(&context, draw);
    }
    // Drawing alone isn't expected to reach the screen: the guest announces the changed rectangle,
    // and a frame is run before the screen is read.
    Put(SVGA_CMD_UPDATE_SCREEN_TARGET, {kScreen, 0, 0, kWidth, kHeight});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();
    RunFrame();
    ExpectDrawn(scene, context, ReadScreen(kWidth, kHeight));
}

// Two pixels of a film share their colours, and the last one of an odd row is alone.
TEST_F(SVGADXScene, FilmsOfOddWidthAreWhole) {
    constexpr uint32_t kUYVY = 0x59565955;
    // A row has 3 pixels but takes 8 bytes, as pixels are stored in pairs of 4 bytes and the last
    // pair is only half used.
    constexpr uint32_t kData = 0x200000, kPitch = 8, kWidth = 3, kHeight = 4;
    constexpr uint32_t kPlace = 8, kScreenSize = 64;
    const DXContext context = Begin(0, {}, kScreenSize, kScreenSize, SVGA3D_SURFACE_SCREENTARGET);
    Put(SVGA_CMD_DEFINE_SCREEN_TARGET, {0, kScreenSize, kScreenSize, 0, 0, 1, 0});
    Put(SVGA_CMD_BIND_SCREEN_TARGET, {0, context.target.sid, 0, 0});
    for (uint32_t y = 0; y < kHeight; y++) {
        // The bytes of a pair are U, Y, V, Y. The first pair is black (Y 0x10, colours 0x80), and
        // the third pixel has Y 0x80 and V 0xF0, a strong red. The last Y belongs to a fourth
        // pixel outside the film.
        constexpr uint8_t kRow[kPitch] = {0x80, 0x10, 0x80, 0x10, 0x50, 0x80, 0xF0, 0x10};
        memcpy(svgaUser.frameBuffer + kData + y * kPitch, kRow, sizeof kRow);
    }
    const Words values = {1, 0,      kData,   kUYVY,  0,      0,      kWidth,  kHeight, 0,
                          0, kWidth, kHeight, kPlace, kPlace, kWidth, kHeight, kPitch};
    for (uint32_t i = 0; i < values.size(); i++) {
        // Each value is sent with its index, so the order of the list matters. The 16 is the size
        // in bytes of the four words that follow it.
        PutWords({SVGA_CMD_ESCAPE, 0, 16, 0x20001, 0, i, values[i]});
    }
    PutWords({SVGA_CMD_ESCAPE, 0, 8, 0x20002, 0});
    Put(SVGA_CMD_UPDATE_SCREEN_TARGET, {0, 0, 0, kScreenSize, kScreenSize});
    EXPECT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();
    RunFrame();
    const std::vector<uint32_t> pixels = ReadScreen(kScreenSize, kScreenSize);
    // The second row of the film at its left edge: (8 + 1) * 64 + 8 = 584.
    const uint32_t* const row = &pixels[(kPlace + 1) * kScreenSize + kPlace];
    EXPECT_EQ(row[0] & 0xFFFFFF, 0u);
    // With the usual conversion, red is about 1.164 * (128 - 16) + 1.596 * (240 - 128) = 309,
    // which is cut to 255. If the pixel had the colours of the black pair, only about 130 would be
    // left.
    EXPECT_GT(row[kWidth - 1] >> 16 & 0xFF, 0xF0u) << "not red";
}

// ---- Single shaders ----------------------------------------------------------------------------

// Draws a shader's case into targets of floats.
class SVGADXShaders : public SVGADXScene {
  protected:
    // Begin and Draw hide the functions of the same names that draw scenes, so tests of this class
    // use those for shader cases.
    void Begin(uint32_t cid, const ShaderCase& test);
    void Draw(const ShaderCaseDraw& draw);
    void Compare();
    std::vector<VMGIFloats> ReadTarget(size_t target);

  private:
    void SetStage(VMGIProgramKind kind, const ShaderCaseStage& stage);
    void SetSamplers(VMGIProgramKind kind, const VMGITestState& state,
                     const ShaderCaseSettings& settings);
    uint32_t SetVertices(const ShaderCaseDraw& draw);
    uint32_t DefineView(const VMGITestTexture& texture);

    // Points to the caller's case, which must live until the last call of Draw and Compare.
    const ShaderCase* test_ = nullptr;
    DXContext context_ = {};
    std::vector<Surface> targets_;
};

// Defines the context with a depth target and as many colour targets as the case has, clears them,
// and binds the states that stay the same for all draws of the case. Draw adds what differs.
void SVGADXShaders::Begin(uint32_t cid, const ShaderCase& test) {
    constexpr uint32_t kDepth = SVGA3D_D32_FLOAT;
    constexpr uint32_t kColor = SVGA3D_R32G32B32A32_FLOAT;
    test_ = &test;
    context_ = {
        .cid = cid, .width = test.width, .height = test.height, .target = {}, .texture = {}};
    targets_.clear();
    DefineDXContext(cid, 128);
    const Svga3dExtent extent = {test.width, test.height, 1};
    const Surface depth = DefineSurface(
        {.format = kDepth, .extent = extent, .flags = SVGA3D_SURFACE_BIND_DEPTH_STENCIL});
    Put(SVGA_CMD_DX_DEFINE_DSVIEW, {0, depth.sid, kDepth, SVGADX_TEXTURE2D, 0, 0, 1, 0});
    // The first word is the id of the depth view defined above, and those of the colour views
    // follow. Two targets give {0, 0, 1}.
    Words targets = {0};
    for (uint32_t i = 0; i < test.targets; i++) {
        targets_.push_back(DefineSurface(
            {.format = kColor, .extent = extent, .flags = SVGA3D_SURFACE_BIND_RENDER_TARGET}));
        Put(SVGA_CMD_DX_DEFINE_RTVIEW, {i, targets_[i].sid, kColor, SVGADX_TEXTURE2D, 0, 0, 1});
        Words clear = {i};
        Append(&clear, test.clearColor);
        Put(SVGA_CMD_DX_CLEAR_RTVIEW, clear);
        targets.push_back(i);
    }
    Put(SVGA_CMD_DX_SET_RENDER_TARGETS, targets);
    constexpr uint32_t kDepthOnly = 2;
    // The depth is a float that travels as a word, so its bits are kept and it isn't converted to
    // an integer.
    Put(SVGA_CMD_DX_CLEAR_DSVIEW, {kDepthOnly, 0, std::bit_cast<uint32_t>(test.clearDepth)});
    Words viewport = {0};
    Append(&viewport, SVGADXViewport{0, 0, static_cast<float>(test.width),
                                     static_cast<float>(test.height), 0, 1});
    Put(SVGA_CMD_DX_SET_VIEWPORTS, viewport);

    // A blend state and a rasterizer state have to be bound even if a case doesn't care about
    // them: PrepareNeeded refuses a draw without them. All 8 targets get the same entry, however
    // many the case uses.
    Words blend = {0, 0};
    for (uint32_t i = 0; i < 8; i++) {
        Append(&blend, SVGADXBlendTarget{0, 2, 1, 1, 2, 1, 1, 0xF, 0, 0, 0});
    }
    Put(SVGA_CMD_DX_DEFINE_BLEND_STATE, blend);
    Put(SVGA_CMD_DX_SET_BLEND_STATE, {0, 0, 0, 0, 0, UINT32_MAX});
    // The quads are clockwise, but for one that shows its back.
    const uint8_t culled = test.name == "system-values" ? 1 : 3;
    Words rasterizer = {0};
    MKSRenderRasterizerState state = {};
    state.fillMode = 3;
    state.cullMode = culled;
    state.depthClipEnable = 1;
    state.lineWidth = 1;
    Append(&rasterizer, state);
    Put(SVGA_CMD_DX_DEFINE_RASTERIZER_STATE, rasterizer);
    Put(SVGA_CMD_DX_SET_RASTERIZER_STATE, {0});
    // Errors in the setup are reported here and aren't mistaken for those of a draw.
    EXPECT_EQ(Flush(cid), SVGA_CB_COMPLETED) << ErrorOffset();
}

// Makes a surface with the texture's contents and a view of it, and returns the view's id. The
// caller binds it.
uint32_t SVGADXShaders::DefineView(const VMGITestTexture& texture) {
    const uint32_t view = context_.NewId(SVGA_COTABLE_SRVIEW);
    const uint32_t vectors =
        texture.integers ? SVGA3D_R32G32B32A32_SINT : SVGA3D_R32G32B32A32_FLOAT;
    const std::vector<VMGIWords>& texels = texture.levels[0].texels;
    // A buffer has no levels or faces to lay out, so its vectors go into it as they are, and the
    // view covers all of them.
    if (texture.dimension == VMGI_RESOURCE_BUFFER) {
        const Surface buffer = DefineBuffer(texels, SVGA3D_SURFACE_BIND_SHADER_RESOURCE);
        Put(SVGA_CMD_DX_DEFINE_SRVIEW, {view, buffer.sid, vectors, SVGADX_BUFFER, 0,
                                        static_cast<uint32_t>(texels.size()), 0, 0});
        return view;
    }
    const bool isDepth = test_->name == "sample-compare";  // for comparisons GL wants depths
    const GLCaseImages images =
        GLCase_LayOutTexture(texture, {SVGA3D_R8G8B8A8_UNORM, {0, 8, 16, 24}, vectors});
    uint64_t flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
    flags |= images.isVolume ? uint64_t{SVGA3D_SURFACE_VOLUME} : 0;
    flags |= images.isCube ? uint64_t{SVGA3D_SURFACE_CUBEMAP} : 0;
    // A cube has several faces and so gets this flag in addition to its own.
    flags |= images.faces > 1 ? uint64_t{SVGA3D_SURFACE_ARRAY} : 0;
    flags |= isDepth ? uint64_t{SVGA3D_SURFACE_BIND_DEPTH_STENCIL} : 0;
    // The typeless format lets the same memory serve as depths and be seen by the view as 32-bit
    // floats.
    const Surface surface = DefineSurface({.format = isDepth ? SVGA3D_R32_TYPELESS : images.format,
                                           .extent = images.extent,
                                           .numMipLevels = images.mipLevels,
                                           .arraySize = images.faces,
                                           .flags = flags});
    // The images lie one behind the other in the surface's memory, in the order in which they were
    // laid out.
    uint64_t address = surface.mob.address;
    for (const std::vector<std::byte>& image : images.images) {
        Write(address, image);
        address += image.size();
    }
    // Writes one word for each texel of the first level over what the loop has put there: of a
    // texel (a, b, c, d) only a is kept.
    if (isDepth) {
        std::vector<uint32_t> depths;
        std::ranges::transform(texels, std::back_inserter(depths),
                               [](const VMGIWords& texel) { return texel[0]; });
        Write(surface.mob.address, depths);
    }
    const uint32_t dimension = images.isVolume ? SVGADX_TEXTURE3D
                               : images.isCube ? SVGADX_TEXTURECUBE
                                               : SVGADX_TEXTURE2D;
    Put(SVGA_CMD_DX_DEFINE_SRVIEW, {view, surface.sid, isDepth ? SVGA3D_R32_FLOAT : images.format,
                                    dimension, 0, 0, images.mipLevels, images.faces});
    return view;
}

// Binds the shader of one stage with its constant buffers and textures. The commands count shader
// types from one above the kind, as PrepareObjects expects.
void SVGADXShaders::SetStage(VMGIProgramKind kind, const ShaderCaseStage& stage) {
    const uint32_t type = kind + 1;
    // The stage has to be emptied explicitly, or a geometry shader of an earlier draw would take
    // part in this one.
    if (stage.tokens.empty()) {
        Put(SVGA_CMD_DX_SET_SHADER, {kSVGA3dNoId, type});
        return;
    }
    const auto size = static_cast<uint32_t>(stage.tokens.size() * sizeof(uint32_t));
    const Mob code = DefineMob(size);
    Write(code.address, stage.tokens);
    const uint32_t shader = context_.NewId(SVGA_COTABLE_DXSHADER);
    Put(SVGA_CMD_DX_DEFINE_SHADER, {shader, type, size});
    // The tokens are in guest memory before the shader is bound to it, and the shader is defined
    // before either command names it.
    Put(SVGA_CMD_DX_BIND_SHADER, {context_.cid, shader, code.id, 0});
    Put(SVGA_CMD_DX_SET_SHADER, {shader, type});
    for (uint32_t i = 0; i < stage.state.constantBuffers.size(); i++) {
        const std::vector<VMGIWords>& words = stage.state.constantBuffers[i];
        if (!words.empty()) {
            const Surface buffer = DefineBuffer(words, SVGA3D_SURFACE_BIND_CONSTANT_BUFFER);
            Put(SVGA_CMD_DX_SET_CONSTANT_BUFFER,
                {i, type, buffer.sid, 0, static_cast<uint32_t>(words.size() * sizeof(VMGIWords))});
        }
    }
    // The unit comes from the case and isn't counted up, so textures may leave gaps.
    for (const auto& [unit, texture] : stage.state.textures) {
        Put(SVGA_CMD_DX_SET_SHADER_RESOURCES, {unit, type, DefineView(texture)});
    }
}

// Gives each unit a sampler, whether or not the shader uses it. The ids are new ones, so samplers
// of earlier draws aren't redefined.
void SVGADXShaders::SetSamplers(VMGIProgramKind kind, const VMGITestState& state,
                                const ShaderCaseSettings& settings) {
    for (uint32_t unit = 0; unit < kGLCaseSamplers; unit++) {
        const uint32_t id = context_.NewId(SVGA_COTABLE_SAMPLER);
        DefineSampler(id, GLCase_GetSampler(settings, state, unit));
        Put(SVGA_CMD_DX_SET_SAMPLERS, {unit, kind + 1u, id});
    }
}

// Defines and binds the vertices of a draw and returns their count, which the draw command needs.
uint32_t SVGADXShaders::SetVertices(const ShaderCaseDraw& draw) {
    const ShaderCaseVertices vertices = ShaderCases_MakeVertices(*test_, draw);
    Words layout = {context_.NewId(SVGA_COTABLE_ELEMENTLAYOUT)};
    const auto numInputs = static_cast<uint32_t>(vertices.inputs.size());
    for (uint32_t i = 0; i < numInputs; i++) {
        // The inputs of a vertex lie side by side in one buffer. Three inputs of 16 bytes are at
        // 0, 16 and 32, and the stride set below is 48.
        Append(&layout, MKSRenderInputElement{0, i * static_cast<uint32_t>(sizeof(VMGIFloats)),
                                              SVGA3D_R32G32B32A32_FLOAT, 0, 0, vertices.inputs[i]});
    }
    Put(SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, layout);
    Put(SVGA_CMD_DX_SET_ELEMENT_LAYOUT, {layout[0]});
    // A shader that reads no inputs gets no new buffer, but the count still says how often it
    // runs.
    if (numInputs != 0) {
        const Surface buffer = DefineBuffer(vertices.values, SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
        Put(SVGA_CMD_DX_SET_VERTEX_BUFFERS,
            {0, buffer.sid, numInputs * static_cast<uint32_t>(sizeof(VMGIFloats)), 0});
    }
    return vertices.count;
}

// Sets all that a case may change between draws and then draws once. The commands are flushed
// together, so a failure belongs to this draw.
void SVGADXShaders::Draw(const ShaderCaseDraw& draw) {
    const ShaderCaseSettings& settings = *draw.settings;
    SetStage(VMGI_PROGRAM_VERTEX, settings.vertex);
    SetStage(VMGI_PROGRAM_GEOMETRY, settings.geometry);
    SetStage(VMGI_PROGRAM_PIXEL, settings.pixel);
    SetSamplers(VMGI_PROGRAM_VERTEX, settings.vertex.state, settings);
    SetSamplers(VMGI_PROGRAM_PIXEL, settings.pixel.state, settings);
    // Each draw has a state of its own, since the depth test can differ from one to the next.
    Words depthStencil = {context_.NewId(SVGA_COTABLE_DEPTHSTENCIL)};
    SVGADXDepthStencilEntry state = {};
    state.depthEnable = settings.depthTest;
    state.depthWriteMask = 1;
    state.depthFunc = 2;  // less
    state.frontStencilFunc = state.backStencilFunc = 8;
    state.frontStencilFailOp = state.frontStencilDepthFailOp = state.frontStencilPassOp = 1;
    state.backStencilFailOp = state.backStencilDepthFailOp = state.backStencilPassOp = 1;
    Append(&depthStencil, state);
    Put(SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE, depthStencil);
    Put(SVGA_CMD_DX_SET_DEPTH_STENCIL_STATE, {depthStencil[0], 0});
    const uint32_t count = SetVertices(draw);
    Put(SVGA_CMD_DX_SET_TOPOLOGY,
        {draw.point ? SVGA3D_PRIMITIVE_POINTLIST : SVGA3D_PRIMITIVE_TRIANGLESTRIP});
    Put(SVGA_CMD_DX_DRAW, {count, 0});
    EXPECT_EQ(Flush(context_.cid), SVGA_CB_COMPLETED) << ErrorOffset();
}

// The command brings the renderer's pixels into the surface's guest memory, where they lie row by
// row without gaps. They can be read only after the flush.
std::vector<VMGIFloats> SVGADXShaders::ReadTarget(size_t target) {
    Put(SVGA_CMD_READBACK_GB_SURFACE, {targets_[target].sid});
    EXPECT_EQ(Flush(), SVGA_CB_COMPLETED);
    return Read<VMGIFloats>(targets_[target].mob.address, size_t{test_->width} * test_->height);
}

void SVGADXShaders::Compare() {
    std::vector<std::vector<VMGIFloats>> pixels;
    for (size_t i = 0; i < targets_.size(); i++) {
        // All targets are read once in advance, as the comparison asks for single pixels. At a
        // width of 8, the pixel (3, 2) is at 2 * 8 + 3 = 19.
        pixels.push_back(ReadTarget(i));
    }
    ShaderCases_CompareResults(*test_, [&](uint32_t target, uint32_t x, uint32_t y) {
        return pixels[target][y * test_->width + x];
    });
}

std::vector<ShaderCase> ReadCases(const std::string& file) {
    return ShaderCases_Read(QEV_SOURCE_DIR "/mks/lib/shaders/shaderTransSM4_test.cases/" + file +
                            ".txt");
}

TEST_F(SVGADXShaders, GiveTheirPixels) {
    uint32_t cid = 0;
    for (const char* file : {"compiled", "pixel", "vertex"}) {
        for (const ShaderCase& test : ReadCases(file)) {
            SCOPED_TRACE(test.name);
            // A context for each case, so that no bindings are left over from the one before.
            Begin(cid++, test);
            for (const ShaderCaseDraw& draw : test.draws) {
                Draw(draw);
            }
            Compare();
        }
    }
    // The number of cases in the three files together. It catches cases that weren't read, and has
    // to change when one is added.
    EXPECT_EQ(cid, 50u);
}

// ---- Stream outputs ----------------------------------------------------------------------------

// What comes out of the vertex shader goes into a buffer, and is drawn from there.
TEST_F(SVGADXShaders, FeedThemselves) {
    constexpr uint32_t kVectors = 4;  // of a vertex, and of what comes out
    // A vertex has 4 vectors of 16 bytes, which is 64, and the 6 vertices of two triangles take
    // 384 bytes.
    constexpr uint32_t kStride = kVectors * sizeof(VMGIFloats);
    constexpr uint32_t kBytes = 6 * kStride;  // the strip has become two triangles
    const ShaderCase test = ReadCases("pixel")[0];
    Begin(0, test);
    // These are 263 words, and those that aren't set stay zero. Word 0 is the id, word 1 the
    // number of declarations, and each declaration takes four words from word 2 on. The one with i
    // = 3 has its register in word 15 and its mask in word 16. The stride follows behind room for
    // the largest number of declarations.
    Words definition(1052 / sizeof(uint32_t));
    definition[1] = kVectors;
    for (uint32_t i = 0; i < kVectors; i++) {
        definition[2 + i * 4 + 1] = i;
        definition[2 + i * 4 + 2] = 0xF;
    }
    definition[2 + kSVGADXMaxStreamOutputDecls * 4] = kStride;
    Put(SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, definition);
    const Surface buffer = DefineSurface(
        {.format = SVGA3D_BUFFER,
         .extent = {kBytes, 1, 1},
         .flags = SVGA3D_SURFACE_BIND_STREAM_OUTPUT | SVGA3D_SURFACE_BIND_VERTEX_BUFFER});
    Put(SVGA_CMD_DX_SET_STREAM_OUTPUT, {0});
    Put(SVGA_CMD_DX_SET_STREAM_OUT_TARGETS, {0, buffer.sid, 0, kBytes});
    Draw(test.draws[0]);
    const std::vector<VMGIFloats> drawn = ReadTarget(0);
    // Without this, two empty pictures would be equal and the test would pass with nothing drawn.
    EXPECT_THAT(drawn, testing::Contains(testing::Ne(VMGIFloats{})));

    // The buffer is released as an output before it becomes the source of vertices. The target is
    // cleared too, so what is found there later comes from the second draw.
    Put(SVGA_CMD_DX_SET_STREAM_OUTPUT, {kSVGA3dNoId});
    Put(SVGA_CMD_DX_SET_STREAM_OUT_TARGETS, {0, kSVGA3dNoId, 0, 0});
    Put(SVGA_CMD_DX_CLEAR_RTVIEW, {0, 0, 0, 0, 0});
    Put(SVGA_CMD_DX_SET_VERTEX_BUFFERS, {0, buffer.sid, kStride, 0});
    Put(SVGA_CMD_DX_SET_TOPOLOGY, {SVGA3D_PRIMITIVE_TRIANGLELIST});
    // The guest gives no count: it follows from what was written into the buffer, 384 / 64 = 6
    // vertices.
    Put(SVGA_CMD_DX_DRAW_AUTO, {0});
    EXPECT_EQ(Flush(0), SVGA_CB_COMPLETED) << ErrorOffset();
    EXPECT_EQ(ReadTarget(0), drawn);

    // Behind the buffer's contents the guest finds how far it is filled.
    Put(SVGA_CMD_READBACK_GB_SURFACE, {buffer.sid});
    EXPECT_EQ(Flush(), SVGA_CB_COMPLETED);
    EXPECT_EQ(Peek<uint32_t>(buffer.mob.address + kBytes + sizeof(uint32_t)), kBytes);
}

// ---- Long draws --------------------------------------------------------------------------------

// A draw of millions of instances is interrupted for other commands and saved while it goes on, and
// none is lost or drawn twice.
TEST_F(SVGADXShaders, GoOnAfterASuspension) {
    constexpr uint32_t kInstances = 200'000;
    const ShaderCase test = ReadCases("pixel")[0];
    const ShaderCaseDraw& quad = test.draws[0];
    // The quad's place holds two corners, so this is the number of pixels that one instance
    // covers.
    const auto area =
        static_cast<uint32_t>((quad.place[2] - quad.place[0]) * (quad.place[3] - quad.place[1]));
    Begin(0, test);
    const Mob result = DefineMob(kPageSize);
    Put(SVGA_CMD_DX_DEFINE_QUERY, {0, SVGA3D_QUERY_OCCLUSION64, 0});
    Put(SVGA_CMD_DX_BIND_QUERY, {0, result.id});
    Put(SVGA_CMD_DX_SET_QUERY_OFFSET, {0, 0});
    // This draw comes before the query begins. It sets up the shaders and states for the long one
    // and isn't counted.
    Draw(quad);
    Put(SVGA_CMD_DX_BEGIN_QUERY, {0});
    Put(SVGA_CMD_DX_DRAW_INSTANCED, {4, kInstances, 0, 0});
    Put(SVGA_CMD_DX_END_QUERY, {0});
    // The buffer is sent without waiting for it, as the following commands have to arrive while
    // the draw is going on.
    Send(0);
    AwaitTurn(9);
    constexpr uint32_t kNumber = 77;
    const auto switchContext = [&](uint32_t on) {  // with a header of its own
        this->Submit({.length = 12}, {1, on, 0}, kSVGADeviceContext, 1);
    };
    // The device context stops the context, a fence in the FIFO must then get through, and the
    // context is started again before the suspension.
    switchContext(0);
    RunFromFifo({SVGA_CMD_FENCE, kNumber});
    EXPECT_EQ(svgaUser.fifo[SVGA_FIFO_FENCE], kNumber);
    switchContext(1);
    Suspend(kSettings);
    EXPECT_EQ(Await(), SVGA_CB_COMPLETED) << ErrorOffset();
    // The first word says that the result is there, and the result follows 4 bytes behind it. The
    // product is taken in 64 bits: with 200,000 instances, more than 21,474 pixels each exceed 32
    // bits.
    EXPECT_EQ(Peek<uint32_t>(result.address), 1u);
    EXPECT_EQ(Peek<uint64_t>(result.address + 4), uint64_t{kInstances} * area);
}

// One that would take years leaves the screens and the machine to others: it is saved, given up by
// the guest's driver, and at last the machine ends under it.
TEST_F(SVGADXShaders, LeaveTheMachineToOthers) {
    const ShaderCase test = ReadCases("pixel")[0];
    // The second time there is no suspension, and the test ends while the draw is still going on.
    for (const bool isSuspended : {true, false}) {
        Begin(0, test);
        Draw(test.draws[0]);
        // About 2^31 vertices times 2^31 instances, so the draw can't have completed when the
        // status is looked at.
        Put(SVGA_CMD_DX_DRAW_INSTANCED, {INT32_MAX, INT32_MAX, 0, 0});
        Send(0);
        AwaitTurn(6);
        for (uint32_t i = 0; i < 3; i++) {
            const MKSGLLockScope glLock;
            MKSFrame_Run();
        }
        // Frames have been run, and the buffer still has no status.
        EXPECT_EQ(Peek<SVGACBHeader>(svgaGuest::kHeader).status, 0u);
        if (isSuspended) {
            Suspend(kSettings);
            // The driver gives up the device and starts again, so the next round can define
            // context 0 anew.
            Set(SVGA_REG_CONFIG_DONE, 0);
            StartDriver();
        }
    }
}

// ---- Queries -----------------------------------------------------------------------------------

TEST_F(SVGADXShaders, AreCounted) {
    const ShaderCase test = ReadCases("pixel")[0];
    const ShaderCaseDraw& quad = test.draws[0];
    // The area below is that of a quad and wouldn't be right for a point.
    ASSERT_FALSE(quad.point);
    const auto area =
        static_cast<uint32_t>((quad.place[2] - quad.place[0]) * (quad.place[3] - quad.place[1]));
    Begin(0, test);
    // Enough for what end() reads: a state word and 22 words are 92 bytes.
    constexpr uint32_t kPlace = 128;  // bytes for each result
    constexpr uint32_t kTypes[] = {SVGA3D_QUERY_OCCLUSION, SVGA3D_QUERY_OCCLUSION64,
                                   SVGA3D_QUERY_PIPELINE_STATS, SVGA3D_QUERY_TIMESTAMP,
                                   SVGA3D_QUERY_OCCLUSION_PREDICATE};
    // The index in kTypes, which is also the query's id.
    constexpr uint32_t kPredicate = 4;
    const Mob results = DefineMob(kPlace * std::size(kTypes));
    for (uint32_t id = 0; id < std::size(kTypes); id++) {
        Put(SVGA_CMD_DX_DEFINE_QUERY, {id, kTypes[id], 0});
        Put(SVGA_CMD_DX_BIND_QUERY, {id, results.id});
        Put(SVGA_CMD_DX_SET_QUERY_OFFSET, {id, id * kPlace});
    }
    const auto begin = [&](uint32_t id) { Put(SVGA_CMD_DX_BEGIN_QUERY, {id}); };
    // The flush has to complete with the result already announced, so the word is checked before
    // the result is read.
    const auto end = [&](uint32_t id) {
        Put(SVGA_CMD_DX_END_QUERY, {id});
        EXPECT_EQ(Flush(0), SVGA_CB_COMPLETED) << ErrorOffset();
        EXPECT_EQ(Peek<uint32_t>(results.address + id * kPlace), 1u);
        return Read<uint32_t>(results.address + id * kPlace + 4, 22);
    };

    // Some of it is drawn before the machine is saved, and the rest afterwards.
    for (const uint32_t id : {0, 1, 2}) {
        begin(id);
    }
    Draw(quad);
    Suspend(kSettings);
    Draw(quad);
    // Each draw covers the area once, so the double is reached only if the count from before the
    // suspension is kept.
    EXPECT_EQ(end(0)[0], 2 * area);
    EXPECT_EQ(end(1)[0], 2 * area);
    // Two strips of 4 vertices each.
    EXPECT_EQ(end(2)[0], 8u) << "vertices";

    // Nothing has been seen, so draws that depend on it are left out, or are the only ones.
    begin(kPredicate);
    // Nothing is drawn between the two commands. The query has to be ended before it can serve as
    // a predicate, see IsReadyPredicate.
    EXPECT_EQ(end(kPredicate)[0], 0u);
    // The predicate's result is 0. With the value 0 the draw is left out and nothing is counted;
    // with 1 it takes place and gives the whole area. Query 0 starts from zero each time it
    // begins.
    for (const uint32_t value : {0, 1}) {
        Put(SVGA_CMD_DX_SET_PREDICATION, {kPredicate, value});
        begin(0);
        Draw(quad);
        EXPECT_EQ(end(0)[0], value * area);
    }

    // The time comes last, since Mesa's softpipe counts no samples after it.
    begin(3);
    EXPECT_NE(end(3)[0], 0u);
}

}  // namespace
