// What guests draw with legacy contexts, by commands alone: with surfaces that the adapter keeps
// for them, and with surfaces in their own memory.
#include "devices/svga/testing/svgaGLGuest.h"
#include "devices/svga/testing/svgaLegacyDriver.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/testing/dxScene.h"

namespace {

// The two machines differ only in the virtual hardware's version, and most tests run on one after
// the other.
constexpr char kHostBacked[] = "mks.enable3d = TRUE\nmemsize = 64\nvirtualHW.version = 9\n";
constexpr char kGuestBacked[] = "mks.enable3d = TRUE\nmemsize = 64\nvirtualHW.version = 16\n";

// SetUp powers nothing on, so that a test can call Start several times, once for each machine.
class SVGALegacy : public svgaLegacyDriver::Driver<svgaGLGuest::Guest> {
  protected:
    void SetUp() override {
        if (!HasGL()) {
            GTEST_SKIP() << "there is no OpenGL here";
        }
    }

    void Start(const char* settings) {
        PowerOn(settings);
        StartLegacyDriver();
    }
};

// ---- Tests -------------------------------------------------------------------------------------

ShaderCase ReadScene(const char* name) {
    // Only the first case of the file is used, and at() throws if there is none.
    return ShaderCases_Read(std::string(QEV_SOURCE_DIR) + "/mks/renderers/gl/glLegacy_test.cases/" +
                            name + ".txt")
        .at(0);
}
std::string PictureOf(const char* name) {
    return std::string(QEV_SOURCE_DIR) + "/mks/renderers/gl/glLegacy_test.cases/" + name + ".png";
}

TEST_F(SVGALegacy, ScenesLookLikeTheirPictures) {
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        for (const char* name : {"scene-fixed", "scene-shaders"}) {
            SCOPED_TRACE(name);
            const ShaderCase scene = ReadScene(name);
            // Each scene gets a new device with the same context id, after the last one's device
            // has gone. The drawer is declared later and so is destroyed before the device that it
            // points to.
            const auto device = MakeDevice(7);
            LegacyDrawer drawer(scene, device.get());
            drawer.DrawAll();
            drawer.CheckPicture(PictureOf(name));
        }
    }
}

// Larger and smaller, and in parts that aren't whole pages.
TEST_F(SVGALegacy, ScenesHaveAnySize) {
    std::vector<ShaderCase> scenes;
    std::vector<std::vector<uint32_t>> expected;
    {
        // The expected pixels come from the same scene drawn straight through LegacyRenderOps,
        // without the adapter. This GLTest ends with the block, before a machine is powered on.
        GLTest gl({});
        ASSERT_TRUE(gl.Starts());
        // Odd widths such as 31 and 1201 give rows and images that don't end at round sizes.
        for (const auto& [width, height] : {std::pair(31u, 17u), {640u, 480u}, {1201u, 900u}}) {
            scenes.push_back(ReadScene("scene-fixed"));
            scenes.back().width = width;
            scenes.back().height = height;
            LegacyRenderOps device;
            LegacyDrawer drawer(scenes.back(), &device);
            drawer.DrawAll();
            expected.push_back(drawer.Read());
        }
    }
    MKSLocks_Exit();
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        for (size_t i = 0; i < scenes.size(); i++) {
            const auto device = MakeDevice(7);
            LegacyDrawer drawer(scenes[i], device.get());
            drawer.DrawAll();
            // Both pictures come from this host's renderer, so not a single pixel may differ.
            EXPECT_EQ(DXScene_CountDifferences(drawer.Read(), expected[i]), 0u) << scenes[i].width;
        }
    }
}

TEST_F(SVGALegacy, ContextsDontDisturbEachOther) {
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        const ShaderCase scenes[] = {ReadScene("scene-fixed"), ReadScene("scene-shaders")};
        // 0 and 255 are the lowest and the highest context id that a host-backed guest can have.
        const auto first = MakeDevice(0);
        const auto second = MakeDevice(255);
        LegacyDrawer drawers[] = {{scenes[0], first.get()}, {scenes[1], second.get()}};
        // The draws take turns, so each one follows a draw with the other context's states. With 3
        // and 5 draws, the second scene draws its last two alone.
        for (size_t i = 0; i < std::max(scenes[0].draws.size(), scenes[1].draws.size()); i++) {
            for (size_t n : {0, 1}) {
                if (i < scenes[n].draws.size()) {
                    drawers[n].Draw(scenes[n].draws[i]);
                }
            }
        }
        drawers[0].CheckPicture(PictureOf("scene-fixed"));
        drawers[1].CheckPicture(PictureOf("scene-shaders"));
    }
}

// Whether the adapter takes the case's states from a guest.
bool IsOffered(const ShaderCase& test, bool gbObjects) {
    const auto has = [](const ShaderCaseRow& row, const char* word) {
        return std::ranges::find(row, word) != row.end();
    };
    // One such row in any draw rules out the whole case. A complement together with alphareplicate
    // is ruled out on both machines, a colorkey only where there are no guest-backed objects.
    return std::ranges::none_of(test.draws, [=](const ShaderCaseDraw& draw) {
        return std::ranges::any_of(draw.settings->others, [=](const ShaderCaseRow& row) {
            return row[0] == "stage" && ((has(row, "complement") && has(row, "alphareplicate")) ||
                                         (has(row, "colorkey") && !gbObjects));
        });
    });
}

TEST_F(SVGALegacy, SceneSurvivesASuspension) {
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        const ShaderCase scene = ReadScene("scene-fixed");
        const auto device = MakeDevice(7);
        LegacyDrawer drawer(scene, device.get());
        for (size_t i = 0; i < scene.draws.size(); i++) {
            drawer.Draw(scene.draws[i]);
            // With 5 draws the machine is suspended after the third. The later ones go on top of
            // what was drawn before, so the picture is right only if surfaces and states both came
            // through.
            if (i == scene.draws.size() / 2) {
                Suspend(settings);
            }
        }
        drawer.CheckPicture(PictureOf("scene-fixed"));
    }
}

// The host's driver says that its GPU was reset, and the renderer starts again.
TEST_F(SVGALegacy, GuestsDrawOnAfterAReset) {
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        const ShaderCase scene = ReadScene("scene-fixed");
        // The second round draws with a new context on the machine whose renderer was reset in the
        // first.
        for (const uint32_t context : {7, 8}) {
            const auto device = MakeDevice(context);
            LegacyDrawer drawer(scene, device.get());
            drawer.DrawAll();
            drawer.CheckPicture(PictureOf("scene-fixed"));
            // It reports a reset at each call, so it has to be replaced for the renderer to run
            // on.
            const auto ask = []() -> GLenum { return GL_INNOCENT_CONTEXT_RESET_ARB; };
            {
                // The lock is held just for the change and given up before the frames run.
                const MKSGLLockScope lock;
                vmGL_ARB_robustness.present = true;
                _vmglGetGraphicsResetStatusARB = ask;
            }
            RunFrame();
            RunFrame();
            const MKSGLLockScope lock;
            // The fake function is gone once the renderer has loaded its functions anew, which
            // shows that the reset was noticed. The next line shows that the renderer is still
            // OpenGL.
            EXPECT_TRUE(_vmglGetGraphicsResetStatusARB != ask);
            EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_GL);
        }
    }
}

TEST_F(SVGALegacy, QueriesCountSamples) {
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        const std::vector<ShaderCase> cases = LegacyCases_Read("fixed");
        const auto test = std::ranges::find(cases, "argument-diffuse", &ShaderCase::name);
        ASSERT_NE(test, cases.end());
        const auto device = MakeDevice(7);
        // No query was begun on this device, so the count is 0.
        EXPECT_EQ(device->EndQuery(), 0u);  // of nothing
        LegacyDrawer drawer(*test, device.get());
        device->BeginQuery();
        drawer.Draw(test->draws[0]);
        const uint32_t once = device->EndQuery();
        // Without this check, a count that is always 0 would pass the comparison below.
        EXPECT_GT(once, 0u);
        device->BeginQuery();
        drawer.Draw(test->draws[0]);
        Suspend(settings);
        drawer.Draw(test->draws[0]);
        // One draw lies on each side of the suspension, so the samples from before it must be kept
        // and added to the later ones. If one draw gives 100, this expects 200.
        EXPECT_EQ(device->EndQuery(), 2 * once);
    }
}

// A command that takes long isn't in the ring any more while it goes on.
TEST_F(SVGALegacy, LongCommandsKeepTheAdapterBusy) {
    constexpr uint32_t kRects = 2000, kSize = 16384, kContext = 7;
    Start(kHostBacked);
    const auto device = MakeDevice(kContext);
    // Runs what MakeDevice has sent, so that the clear is the only command left to wait for.
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();
    svgaUser.fifo[SVGA_FIFO_MAX] = 0x10000;
    // The size leaves out the first two words: 5 + 8000 words are 32020 bytes. With those two the
    // command has 32028 bytes and fits below the limit of 65536 set above.
    Words clear = {SVGA_CMD_CLEAR, (5 + kRects * 4) * sizeof(uint32_t), kContext, 1, 0, 0, 0};
    for (uint32_t i = 0; i < kRects; i++) {
        clear.insert(clear.end(), {0, 0, kSize, kSize});
    }
    RunFromFifo(clear);
    // The ring is empty while the 2000 large rectangles are cleared, and still the adapter must
    // not count as stalled.
    EXPECT_EQ(svgaUser.shared->consumerStalled, 0u);
}

// Every state that guests have, as far as it is drawn.
TEST_F(SVGALegacy, CasesGiveTheirPixels) {
    std::vector<ShaderCase> cases = LegacyCases_Read("fixed");
    std::ranges::move(LegacyCases_Read("legacy"), std::back_inserter(cases));
    // Cases with stage constants are left out on both machines.
    std::erase_if(cases, LegacyDrawer_HasStageConstants);
    for (const char* settings : {kHostBacked, kGuestBacked}) {
        SCOPED_TRACE(settings);
        Start(settings);
        for (const ShaderCase& test : cases) {
            SCOPED_TRACE(test.name);
            // Asked here and not when the list is made, because gbObjects is known only after
            // Start.
            if (!IsOffered(test, svgaUser.gbObjects)) {
                continue;
            }
            // A new device for each case, so that no case starts with the states of the one
            // before.
            const auto device = MakeDevice(7);
            LegacyDrawer drawer(test, device.get());
            drawer.DrawAll();
            drawer.Check();
        }
    }
}

}  // namespace
