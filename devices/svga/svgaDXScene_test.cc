// A guest's driver draws whole scenes with DX: everything lies in guest memory and goes through
// command buffers, and OpenGL draws it. What the guest then finds in its memory is compared with
// what the renderer draws by itself.
#include <gmock/gmock.h>

#include "devices/svga/svga3d.h"
#include "devices/svga/testing/svgaDXDriver.h"
#include "devices/svga/testing/svgaGuest.h"
#include "mks/main/mksThread.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/testing/dxScene.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

bool SVGA3d_IsBuilt() { return true; }
// The machine has no poll loop. All that it would do is to end the 3D renderer when it is idle.
bool MKSThread_RunLater(PollCallbackFn, void*, int64_t) { return false; }
bool MKSThread_Cancel(PollCallbackFn, void*) { return false; }

namespace {

using svga3dDriver::DXContext;

const char* const kSettings = "mks.enable3d = TRUE\nmemsize = 64\n";

// The machine's own way to its renderer: it begins with one that has no 3D, and the first command
// that needs it asks for another.
class SVGADXScene : public svga3dDriver::DXDriver<svgaGuest::Guest> {
  protected:
    void SetUp() override {
        {
            GLTest gl({});
            if (!gl.Starts()) {
                GTEST_SKIP() << "there is no OpenGL here";
            }
        }
        MKSLocks_Exit();
        PowerOn(kSettings);
        StartDriver();
    }

    void StartRenderer() override {
        mks.config.enableEGL = true;
        mks.config.glAllowBlacklistedDrivers = true;
        mks.config.prefer3dRenderer = mks.config.allowAcceleratedRenderers = 1;
        mks.config.enableGLRenderer = mks.config.runFullRendererOnlyWhenNeeded = 1;
        ASSERT_TRUE(RenderMain_PowerOn());
        ASSERT_EQ(RenderMain_GetFullRenderer(), MKS_RENDERER_GL);
    }

    // The machine is saved, ends, and begins again from what was saved.
    void Suspend();

    void ExpectDrawn(const DXScene& scene, const DXContext& context,
                     const std::vector<uint32_t>& pixels);
};

void SVGADXScene::ExpectDrawn(const DXScene& scene, const DXContext& context,
                              const std::vector<uint32_t>& pixels) {
    std::vector<uint32_t> expected;
    {
        const MKSGLLockScope glLock;
        const MKSLockScope lock;
        expected = DXScene_Draw(scene, context.width, context.height);
    }
    EXPECT_EQ(DXScene_CountDifferences(pixels, expected), 0u)
        << DXScene_WritePicture("guest" + std::to_string(context.width), pixels, context.width);
}

void SVGADXScene::Suspend() {
    const auto sync = [](CheckpointMode mode) {
        const CheckpointModeScope scope(mode);
        SVGA_CheckpointSyncRequest();
        SVGA_CheckpointSyncWait();
    };
    sync(CHECKPOINT_MODE_STUNNING);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
    const std::vector<uint8_t> memory = ReadAll();
    PowerOn(kSettings, Adapter::Restored);
    Write(kFirstByte, memory);
    {
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        ASSERT_EQ(checkpoint.Restore("SVGA"), CHECKPOINT_DONE);
    }
    sync(CHECKPOINT_MODE_RESTORE_SYNC);
}

const std::string kScenes = QEV_SOURCE_DIR "/mks/hostops/shim/shimScene_test.cases/";

TEST_F(SVGADXScene, IsTheSameAtAllSizes) {
    const DXScene scene = DXScene_Read(kScenes + "scene-dx10");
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
        if (i == scene.draws.size() / 2) {
            Suspend();
        }
        Draw(&context, scene.draws[i]);
    }
    ExpectDrawn(scene, context, Finish(context));
}

}  // namespace
