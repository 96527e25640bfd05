// A guest's driver draws whole scenes with DX: everything lies in guest memory and goes through
// command buffers, and OpenGL draws it. What the guest then finds in its memory is compared with
// what the renderer draws by itself.
#include <gmock/gmock.h>

#include "devices/svga/svga3d.h"
#include "devices/svga/svgaDXEntries.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svgaGuest.h"
#include "mks/main/mksThread.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/testing/dxScene.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

// The test program gives this answer itself, so that the adapter counts 3D as present.
bool SVGA3d_IsBuilt() { return true; }
// The machine has no poll loop. All that it would do is to end the 3D renderer when it is idle.
bool MKSThread_RunLater(PollCallbackFn, void*, int64_t) { return false; }
// Nothing is ever scheduled, so there is never anything to cancel.
bool MKSThread_Cancel(PollCallbackFn, void*) { return false; }

namespace {

using svga3dDriver::Mob;
using svga3dDriver::Surface;
using svgaGuest::Words;

// Adds the bytes of a value to a command as they lie in memory. Only types of whole words are
// accepted, and they must be plain data, as memcpy copies them. The address is taken after the
// resize, which may move the words.
template <typename Value>
void Append(Words* words, const Value& value) {
    static_assert(sizeof value % sizeof(uint32_t) == 0);
    const size_t end = words->size();
    words->resize(end + sizeof value / sizeof(uint32_t));
    memcpy(&(*words)[end], &value, sizeof value);
}

// Used for the first power-on and again in Suspend, so that the restored machine has the same
// settings as the saved one.
const char* const kSettings = "mks.enable3d = TRUE\nmemsize = 64\n";

// The machine's own way to its renderer: it begins with one that has no 3D, and the first command
// that needs it asks for another.
class SVGADXScene : public svga3dDriver::Driver<svgaGuest::Guest> {
  protected:
    void SetUp() override {
        {
            // Only a probe for OpenGL. Its block ends before the machine powers on, so the two
            // renderers never exist side by side.
            GLTest gl({});
            if (!gl.Starts()) {
                // Leaves SetUp at once; GoogleTest then doesn't run the test's body either.
                GTEST_SKIP() << "there is no OpenGL here";
            }
        }
        MKSLocks_Exit();
        PowerOn(kSettings);
        StartDriver();
    }

    // Allows the GL renderer but has it run only when it is needed, so the tests also cover the
    // change of renderer that the first drawing command asks for.
    void StartRenderer() override {
        mks.config.enableEGL = true;
        mks.config.glAllowBlacklistedDrivers = true;
        mks.config.prefer3dRenderer = mks.config.allowAcceleratedRenderers = 1;
        mks.config.enableGLRenderer = mks.config.runFullRendererOnlyWhenNeeded = 1;
        ASSERT_TRUE(RenderMain_PowerOn());
        // Without this check the scenes might be drawn by another renderer and the tests would say
        // nothing about OpenGL.
        ASSERT_EQ(RenderMain_GetFullRenderer(), MKS_RENDERER_GL);
    }

    // A context of its own with a target.
    struct Context {
        uint32_t cid;
        uint32_t width;
        uint32_t height;
        Surface target;
        // How many ids of each type have been handed out, which is also the next free one. Each
        // context counts from 0, so two contexts use the same numbers for different objects.
        std::array<uint32_t, kSVGACOTables> used = {};  // ids of each type

        // Ids are never given back, so an object of an earlier draw is not overwritten by a later
        // one.
        uint32_t NewId(SVGACOTableType type) { return used[type]++; }
    };
    Context Begin(uint32_t cid, const DXScene& scene, uint32_t width, uint32_t height);
    void Draw(Context* context, const DXSceneDraw& draw);
    std::vector<uint32_t> Finish(const Context& context);

    // The machine is saved, ends, and begins again from what was saved.
    void Suspend();

    void ExpectDrawn(const DXScene& scene, const Context& context,
                     const std::vector<uint32_t>& pixels);

  private:
    void BindShaders(Context* context, const DXSceneDraw& draw);
    void BindMesh(Context* context, const DXSceneDraw& draw);
    void BindStates(Context* context, const DXSceneDraw& draw);
};

// Makes a context with a colour target and a depth buffer of the same size, binds both, sets what
// stays the same for all draws, and clears with the scene's values. Nothing in Draw touches these
// again, so each draw adds to the picture of those before.
SVGADXScene::Context SVGADXScene::Begin(uint32_t cid, const DXScene& scene, uint32_t width,
                                        uint32_t height) {
    DefineDXContext(cid);
    Context context = {.cid = cid, .width = width, .height = height, .target = {}};
    context.target = DefineSurface({.format = kDXSceneTargetFormat,
                                    .extent = {width, height, 1},
                                    .flags = SVGA3D_SURFACE_BIND_RENDER_TARGET});
    const Surface depth = DefineSurface({.format = kDXSceneDepthFormat,
                                         .extent = {width, height, 1},
                                         .flags = SVGA3D_SURFACE_BIND_DEPTH_STENCIL});
    // The two views take id 0 directly and not from NewId, since a context has just one of each.
    Put(1187, {0, context.target.sid, kDXSceneTargetFormat, SVGADX_TEXTURE2D, 0, 0, 1});
    Put(1189, {0, depth.sid, kDXSceneDepthFormat, SVGADX_TEXTURE2D, 0, 0, 1, 0});
    Put(1161, {0, 0});
    Words viewport = {0};
    Append(&viewport,
           SVGADXViewport{0, 0, static_cast<float>(width), static_cast<float>(height), 0, 1});
    Put(1174, viewport);
    Put(1160, {SVGA3D_PRIMITIVE_TRIANGLELIST});
    Words color = {0};
    Append(&color, scene.clearColor);
    Put(1176, color);
    constexpr uint16_t kDepthAndStencil = 6;
    // Two 16-bit fields share the first word: the flags below and the stencil value above, so a
    // stencil of 1 gives 0x10006. The depth goes as the bits of its float: 1.0 is 0x3F800000.
    Put(1177, {kDepthAndStencil | uint32_t{scene.clearStencil} << 16, 0,
               std::bit_cast<uint32_t>(scene.clearDepth)});
    // Commands only gather until they are flushed. Here they are sent for this context, and a
    // failure shows the offset at which the buffer stopped.
    EXPECT_EQ(Flush(cid), SVGA_CB_COMPLETED) << ErrorOffset();
    return context;
}

// Gives each stage its code and constants, and the pixel shader its texture. Everything is made
// anew for each draw, in memory of its own, so data that earlier draws still refer to stays as it
// was.
void SVGADXScene::BindShaders(Context* context, const DXSceneDraw& draw) {
    for (uint32_t stage = 0; stage < draw.shaders.size(); stage++) {
        // The array counts stages from 0, the adapter's shader types from 1.
        const uint32_t type = stage + 1;
        const auto size = static_cast<uint32_t>(draw.shaders[stage].size() * sizeof(uint32_t));
        const Mob code = DefineMob(size);
        // The code is written straight into guest memory, which must be done before the flush in
        // which the adapter reads it.
        Write(code.address, draw.shaders[stage]);
        const uint32_t shader = context->NewId(SVGA_COTABLE_DXSHADER);
        // The order matters: the shader is defined by id, then tied to the memory with its code,
        // and only then set for its stage.
        Put(1201, {shader, type, size});
        Put(1203, {context->cid, shader, code.id, 0});
        Put(1150, {shader, type});

        const std::vector<uint32_t>& values = draw.constants[stage];
        // A stage without constants sends nothing, so the buffer of an earlier draw stays bound to
        // it.
        if (!values.empty()) {
            const Surface constants = DefineBuffer(values, SVGA3D_SURFACE_BIND_CONSTANT_BUFFER);
            Put(1148, {0, type, constants.sid, 0,
                       static_cast<uint32_t>(values.size() * sizeof(uint32_t))});
        }
    }
    // A draw without texels needs neither texture nor sampler, and those of an earlier draw stay
    // bound.
    if (draw.texels.empty()) {
        return;
    }
    const Surface texture = DefineSurface({.format = SVGA3D_R8G8B8A8_UNORM,
                                           .extent = {kDXSceneTextureSize, kDXSceneTextureSize, 1},
                                           .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
    // The texels go into the memory behind the surface, and not through a command.
    Write(texture.mob.address, draw.texels);
    const uint32_t view = context->NewId(SVGA_COTABLE_SRVIEW);
    Put(1185, {view, texture.sid, SVGA3D_R8G8B8A8_UNORM, SVGADX_TEXTURE2D, 0, 0, 1, 1});
    Put(1149, {0, SVGA3D_SHADERTYPE_PS, view});
    const MKSRenderSamplerState& s = draw.sampler;
    // The first word is the new id; it is read again below to bind the sampler.
    Words sampler = {context->NewId(SVGA_COTABLE_SAMPLER)};
    Append(&sampler, SVGADXSamplerEntry{.filter = s.filter,
                                        .addressU = s.addressU,
                                        .addressV = s.addressV,
                                        .addressW = s.addressW,
                                        .mipLODBias = s.mipLODBias,
                                        .maxAnisotropy = s.maxAnisotropy,
                                        .comparisonFunc = s.comparisonFunc,
                                        .borderColor = s.borderColor,
                                        .minLOD = s.minLOD,
                                        .maxLOD = s.maxLOD});
    // Brings the command to eleven words, the id and ten of state, whatever the size of the
    // table's entry.
    sampler.resize(11);
    Put(1199, sampler);
    Put(1151, {0, SVGA3D_SHADERTYPE_PS, sampler[0]});
}

// Binds the layout of the vertices, the vertices, the instances if there are any, and the indexes.
void SVGADXScene::BindMesh(Context* context, const DXSceneDraw& draw) {
    Words layout = {context->NewId(SVGA_COTABLE_ELEMENTLAYOUT)};
    for (const MKSRenderInputElement& element : draw.elements) {
        // Copied without conversion, so the renderer's element must have the same fields in the
        // same order as the command's.
        Append(&layout, element);
    }
    Put(1191, layout);
    Put(1157, {layout[0]});
    const Surface vertices = DefineBuffer(draw.vertices, SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
    Put(1158, {0, vertices.sid, draw.vertexStride, 0});
    if (!draw.instances.empty()) {
        const Surface instances = DefineBuffer(draw.instances, SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
        // Instance data goes into slot 1 beside the vertices in slot 0. Without instances slot 1
        // keeps what it had.
        Put(1158, {1, instances.sid, draw.instanceStride, 0});
    }
    const Surface indexes = DefineBuffer(draw.indexes, SVGA3D_SURFACE_BIND_INDEX_BUFFER);
    Put(1159, {indexes.sid, SVGA3D_R32_UINT, 0});
}

// Defines new state objects for the draw and sets them at once. In each command the id is the
// first word, from where the setting command takes it.
void SVGADXScene::BindStates(Context* context, const DXSceneDraw& draw) {
    Words blend = {context->NewId(SVGA_COTABLE_BLENDSTATE), 0};
    for (const MKSRenderBlendTarget& target : draw.blend.targets) {
        // The entry is another type than the renderer's target, so the fields go over one by one
        // and the last three are filled with 0.
        Append(&blend,
               SVGADXBlendTarget{target.blendEnable, target.srcBlend, target.destBlend,
                                 target.blendOp, target.srcBlendAlpha, target.destBlendAlpha,
                                 target.blendOpAlpha, target.renderTargetWriteMask, 0, 0, 0});
    }
    Put(1193, blend);
    Words setBlend = {blend[0]};
    Append(&setBlend, draw.blendFactor);
    setBlend.push_back(UINT32_MAX);
    Put(1162, setBlend);

    Words depthStencil = {context->NewId(SVGA_COTABLE_DEPTHSTENCIL)};
    // Goes over as it is, unlike the blend targets and the rasterizer, so the renderer's structure
    // must match the command.
    Append(&depthStencil, draw.depthStencil);
    Put(1195, depthStencil);
    Put(1163, {depthStencil[0], draw.stencilRef});

    const MKSRenderRasterizerState& r = draw.rasterizer;
    Words rasterizer = {context->NewId(SVGA_COTABLE_RASTERIZERSTATE)};
    Append(&rasterizer, SVGADXRasterizerStateEntry{.fillMode = r.fillMode,
                                                   .cullMode = r.cullMode,
                                                   .depthBias = r.depthBias,
                                                   .depthBiasClamp = r.depthBiasClamp,
                                                   .slopeScaledDepthBias = r.slopeScaledDepthBias,
                                                   .depthClipEnable = r.depthClipEnable,
                                                   .scissorEnable = r.scissorEnable,
                                                   .lineWidth = r.lineWidth});
    // Eight words: the id and seven of state.
    rasterizer.resize(8);
    Put(1197, rasterizer);
    Put(1164, {rasterizer[0]});
    Words scissor = {0};
    // Computed from the size of this context's target, so that the same scene can be drawn at
    // different sizes.
    Append(&scissor, draw.ScissorAt(context->width, context->height));
    Put(1175, scissor);
}

// Binds everything the draw has and sends it in one flush, so a failure belongs to this draw.
// Nothing is destroyed afterwards: ids and guest memory in use grow with each draw.
void SVGADXScene::Draw(Context* context, const DXSceneDraw& draw) {
    BindShaders(context, draw);
    BindMesh(context, draw);
    BindStates(context, draw);
    const auto numIndexes = static_cast<uint32_t>(draw.indexes.size());
    // Without instances the command has no instance count. Otherwise the number of indexes is
    // meant for each instance.
    if (draw.instances.empty()) {
        Put(1153, {numIndexes, 0, 0});
    } else {
        Put(1155, {numIndexes, draw.NumInstances(), 0, 0, 0});
    }
    EXPECT_EQ(Flush(context->cid), SVGA_CB_COMPLETED) << ErrorOffset();
}

// Has the target's picture brought into its guest memory and reads it there. This command goes
// without a context, as it names a surface. One word is read for each pixel, with no gap between
// lines, in the order in which the expected picture is compared.
std::vector<uint32_t> SVGADXScene::Finish(const Context& context) {
    Put(1104, {context.target.sid});
    EXPECT_EQ(Flush(), SVGA_CB_COMPLETED);
    return Read<uint32_t>(context.target.mob.address, size_t{context.width} * context.height);
}

// Draws the same scene with the renderer alone, without the adapter's commands, and allows no
// difference at all, since both pictures come from the same OpenGL.
void SVGADXScene::ExpectDrawn(const DXScene& scene, const Context& context,
                              const std::vector<uint32_t>& pixels) {
    std::vector<uint32_t> expected;
    {
        // Drawing needs both locks, the one for GL first. They are released before the comparison.
        const MKSGLLockScope glLock;
        const MKSLockScope lock;
        expected = DXScene_Draw(scene, context.width, context.height);
    }
    // The message, and with it the file of the picture, is made only if the comparison fails.
    EXPECT_EQ(DXScene_CountDifferences(pixels, expected), 0u)
        << DXScene_WritePicture("guest" + std::to_string(context.width), pixels, context.width);
}

// Brings the adapter to rest, saves it, and replaces the machine by a new one that is restored
// from it. The test's own Context lives on, so ids go on from where they were, and the new machine
// must know all objects defined before.
void SVGADXScene::Suspend() {
    // The mode must hold over the request and the wait, as the adapter's thread does its part
    // between them.
    const auto sync = [](CheckpointMode mode) {
        const CheckpointModeScope scope(mode);
        SVGA_CheckpointSyncRequest();
        SVGA_CheckpointSyncWait();
    };
    sync(CHECKPOINT_MODE_STUNNING);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
    // The group "SVGA" is saved apart from guest memory, so the test carries that over itself. It
    // must be read before PowerOn replaces the machine.
    const std::vector<uint8_t> memory = ReadAll();
    PowerOn(kSettings, Adapter::Restored);
    // Memory is filled before the adapter is restored, so that its objects find their contents
    // there from the start.
    Write(kFirstByte, memory);
    {
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        ASSERT_EQ(checkpoint.Restore("SVGA"), CHECKPOINT_DONE);
    }
    // The second sync lets the thread finish the restoring before the guest sends its next
    // command.
    sync(CHECKPOINT_MODE_RESTORE_SYNC);
}

const std::string kScenes = QEV_SOURCE_DIR "/mks/hostops/shim/shimScene_test.cases/";

TEST_F(SVGADXScene, IsTheSameAtAllSizes) {
    const DXScene scene = DXScene_Read(kScenes + "scene-dx10");
    constexpr struct {
        uint32_t width;
        uint32_t height;
    } kSizes[] = {{kDXSceneSize, kDXSceneSize}, {64, 48}, {500, 300}};
    // Each size gets a context of its own on the same machine, so what an earlier one left behind
    // must not show in the next.
    uint32_t cid = 0;
    for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(width);
        Context context = Begin(cid++, scene, width, height);
        for (const DXSceneDraw& draw : scene.draws) {
            Draw(&context, draw);
        }
        const std::vector<uint32_t> pixels = Finish(context);
        ExpectDrawn(scene, context, pixels);
        // Only this size has a stored picture. It may have been drawn by another OpenGL, so some
        // pixels at edges may differ, whereas ExpectDrawn allows none.
        if (width == kDXSceneSize) {
            EXPECT_LE(DXScene_CountDifferences(pixels, DXScene_ReadPicture(kScenes + "scene-dx10")),
                      kDXSceneEdgePixels);
        }
    }
}

// The draws of two scenes alternate, in contexts whose ids overlap and whose targets differ in
// size. A state that one context took from the other would change a picture.
TEST_F(SVGADXScene, ContextsDontDisturbEachOther) {
    const DXScene scenes[] = {DXScene_Read(kScenes + "scene-dx10"),
                              DXScene_Read(kScenes + "scene-dx10-instances")};
    Context contexts[] = {Begin(0, scenes[0], 128, 128), Begin(1, scenes[1], 200, 100)};
    // Runs to the longer scene's end; the shorter one just has no more draws.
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

// Draws half of the scene before the suspension and the rest after it. The picture is right only
// if the earlier pixels, the depth buffer and the bound state all come back.
TEST_F(SVGADXScene, GoesOnAfterASuspension) {
    const DXScene scene = DXScene_Read(kScenes + "scene-dx10");
    // An id other than 0, with none defined below it, so the restored contexts must keep their
    // numbers.
    Context context = Begin(3, scene, 128, 128);
    for (size_t i = 0; i < scene.draws.size(); i++) {
        // With 5 draws the machine is suspended after two of them, and three follow.
        if (i == scene.draws.size() / 2) {
            Suspend();
        }
        Draw(&context, scene.draws[i]);
    }
    ExpectDrawn(scene, context, Finish(context));
}

}  // namespace
