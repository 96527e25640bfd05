/*
 * Runs the registry against a make-believe host, whose GPU is described by a few variables that
 * the tests change between calls. Two renderer tables defined here take the place of the GL ones,
 * and the stubs for the role and the thread answer from the same variables. Callbacks that are put
 * off land in a list and run only when a test calls them, so retries need no real time. The tests
 * then check which renderer runs, what renderMainIn reports and what was logged.
 */
#include "mks/swb/renderMain.h"

#include "lib/log/capturedLog.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksThread.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/testing/screenTest.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// The host's GPU, the machine's adapter, and what has been put off.
SVGA3dRendererLimits hostLimits;
bool has2DRenderer = false;
bool is3DEnabled = false;
bool mayRun = true;
std::vector<std::pair<PollCallbackFn, void*>> later;

}  // namespace

const MKSRenderOpsTable MKSRenderOpsGL = {
    .Start =
        [](SVGA3dRendererLimits* limits) {
            *limits = hostLimits;
            // Size 0 stands for a host without a GPU. The limits are written even then, as a
            // failing renderer may do.
            return hostLimits.maxTextureSize != 0;
        },
    .Stop = [] {},
    .QueryFeature = [](uint32_t feature) { return feature == MKS_FEATURE_3D; },
    .CreateFence = [] { return uint64_t{1}; },
    .DestroyFence = [](uint64_t) {},
};
const MKSRenderOpsTable mksRenderOpsGLBasic = {
    .Start =
        [](SVGA3dRendererLimits* limits) {
            *limits = {.maxTextureSize = 16384};
            // Always reports 16384, enough for the 8192 that the search asks for, so has2DRenderer
            // alone decides whether it is usable.
            return has2DRenderer;
        },
    .Stop = [] {},
    .QueryFeature = [](uint32_t) { return false; },
    .CreateFence = [] { return uint64_t{1}; },
    .DestroyFence = [](uint64_t) {},
};
bool MKSRole_SVGA3DEnabled() { return is3DEnabled; }
bool MKSRole_RendererActionsMayRun() { return mayRun; }
void MKS_PostMsg(MsgSeverity, const char* message, ...) { capturedLog += message; }
bool MKSThread_RunLater(PollCallbackFn callback, void* data, int64_t) {
    // The delay is ignored. Tests read the length of this list to see how many timers are pending.
    later.emplace_back(callback, data);
    return true;
}
bool MKSThread_Cancel(PollCallbackFn callback, void* data) {
    // Matches callback and data together, so cancelling the search for the host leaves deferred
    // actions in the list.
    return std::erase(later, std::pair(callback, data)) != 0;
}

namespace {

constexpr SVGA3dRendererLimits kGoodGPU = {.supports3D = true, .maxTextureSize = 16384};

// The power-off comes first, because it may still stop a renderer and log that. The log and the
// list are cleared after it, so each test sees only its own entries.
class RenderMainTest : public ScreenTest {
  protected:
    RenderMainTest() {
        RenderMain_PowerOff();
        hostLimits = kGoodGPU;
        has2DRenderer = false;
        is3DEnabled = true;
        mayRun = true;
        later.clear();
        capturedLog.clear();
    }
};

TEST_F(RenderMainTest, TheSettingsChooseTheRenderers) {
    struct Case {
        const char* name;
        bool is3DEnabled;
        const char* policy;
        uint32_t hostTextureSize;
        MKSRendererIndex full;  // MKS_RENDERER_NONE: the power-on fails
        MKSRendererIndex running;
    };
    // With "hardware" the basic renderer is ruled out, so a GPU with 4096, below the required
    // 8192, makes the power-on fail; with "automatic" the same GPU leaves the basic one as the
    // full renderer. In the first row the policy has no effect, as 3D is off.
    const Case cases[] = {
        {"2D", false, "hardware", 16384, MKS_RENDERER_BASIC, MKS_RENDERER_BASIC},
        {"3D when needed", true, "automatic", 16384, MKS_RENDERER_GL, MKS_RENDERER_BASIC},
        {"unknown policy", true, "magic", 16384, MKS_RENDERER_GL, MKS_RENDERER_BASIC},
        {"by the processor", true, "software", 16384, MKS_RENDERER_BASIC, MKS_RENDERER_BASIC},
        {"always 3D", true, "hardware", 16384, MKS_RENDERER_GL, MKS_RENDERER_GL},
        {"weak GPU", true, "automatic", 4096, MKS_RENDERER_BASIC, MKS_RENDERER_BASIC},
        {"weak GPU demanded", true, "hardware", 4096, MKS_RENDERER_NONE, MKS_RENDERER_NONE},
        {"no GPU", true, "automatic", 0, MKS_RENDERER_BASIC, MKS_RENDERER_BASIC},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        is3DEnabled = row.is3DEnabled;
        mks.config.use3dRenderer = row.policy;
        hostLimits.maxTextureSize = row.hostTextureSize;
        EXPECT_EQ(RenderMain_PowerOn(), row.full != MKS_RENDERER_NONE);
        EXPECT_EQ(RenderMain_GetFullRenderer(), row.full);
        EXPECT_EQ(RenderMain_GetActiveRenderer(), row.running);
        RenderMain_PowerOff();
    }
}

TEST_F(RenderMainTest, The3DRendererRunsWhileItIsWanted) {
    ASSERT_TRUE(RenderMain_PowerOn());
    EXPECT_EQ(RenderMain_GetMaxTextureSize(), 16384u);  // both can do that
    RenderMain_SetWant3D(true);
    EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_GL);
    EXPECT_TRUE(renderMainIn.has3D);
    RenderMain_SetWant3D(false);
    EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_BASIC);
    EXPECT_FALSE(renderMainIn.has3D);
}

// A host may lose its GPU or its X server, or come back with less than the guest was promised.
TEST_F(RenderMainTest, ALost3DRendererIsLookedFor) {
    ASSERT_TRUE(RenderMain_PowerOn());
    RenderMain_SetWant3D(true);
    // The first round has a GPU that doesn't start at all, the second one that starts with 16384
    // but without 3D, so that only the comparison with the promised limits can reject it.
    for (SVGA3dRendererLimits less : {SVGA3dRendererLimits{}, kGoodGPU}) {
        less.supports3D = false;
        hostLimits = less;
        RenderMain_LostRenderer();
        EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_BASIC);
        EXPECT_TRUE(renderMainIn.is3DAway);
        // A second loss tries the full renderer again at once. Its new timer replaces the earlier
        // one, so exactly one is left.
        RenderMain_LostRenderer();
        ASSERT_EQ(later.size(), 1u);
        later[0].first(later[0].second);  // posts the action
        later.clear();
        capturedLog.clear();
        // Returns early because the renderer is away; an attempt to start it would show up in the
        // log.
        RenderMain_SetWant3D(true);  // waits for that
        EXPECT_THAT(capturedLog, Not(HasSubstr("Failed to start")));
        RenderMain_ResetRendererAction();  // looks for it in vain, and doesn't fill the log
        EXPECT_TRUE(renderMainIn.is3DAway);
        EXPECT_THAT(capturedLog, Not(HasSubstr("Caps")));
        EXPECT_EQ(later.size(), 1u);
        later.clear();
        hostLimits = kGoodGPU;
        RenderMain_ResetRendererAction();
        EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_GL);
        EXPECT_TRUE(renderMainIn.has3D);
        EXPECT_FALSE(renderMainIn.is3DAway);
    }

    hostLimits = {};
    RenderMain_LostRenderer();
    // The basic renderer is already running, so no switch takes place and is3DAway stays as it was
    // until the reset action.
    RenderMain_SetWant3D(false);
    EXPECT_TRUE(renderMainIn.is3DAway);
    RenderMain_ResetRendererAction();
    EXPECT_FALSE(renderMainIn.is3DAway);  // nobody needs it
    EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_BASIC);
}

TEST_F(RenderMainTest, ALost2DRendererHasASubstitute) {
    hostLimits.maxTextureSize = 0;
    has2DRenderer = true;
    // Makes the 2D renderer, which is the full one here, run from the start instead of the basic
    // one.
    mks.config.runFullRendererOnlyWhenNeeded = 0;
    ASSERT_TRUE(RenderMain_PowerOn());
    RenderMain_LostRenderer();
    EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_GL_BASIC);  // has started again
    has2DRenderer = false;
    RenderMain_LostRenderer();
    EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_BASIC);
    // The full renderer is still the one to run, but after the loss that is the basic one, so
    // GLBasic isn't tried again.
    RenderMain_SetWant3D(false);
    EXPECT_EQ(RenderMain_GetActiveRenderer(), MKS_RENDERER_BASIC);
}

TEST_F(RenderMainTest, AnActionWaitsUntilTheAdapterAllowsIt) {
    ASSERT_TRUE(RenderMain_PowerOn());
    capturedLog.clear();
    mayRun = false;
    RenderMain_ResetRendererAction();
    // The second request finds the first still pending and must not add another timer.
    RenderMain_ResetRendererAction();
    EXPECT_THAT(capturedLog, HasSubstr("Deferring ResetRenderer action"));
    EXPECT_THAT(capturedLog, HasSubstr("ResetRenderer action already deferred"));
    EXPECT_THAT(capturedLog, Not(HasSubstr("Started")));
    ASSERT_EQ(later.size(), 1u);
    // Clears the deferred mark, which lives in a static object and would otherwise carry over into
    // later tests.
    later[0].first(later[0].second);
    mayRun = true;
    // Nothing is away, so the active renderer is restarted in place, and the log shows its start.
    RenderMain_ResetRendererAction();
    EXPECT_THAT(capturedLog, HasSubstr("Started MKSBasicOps"));
}

}  // namespace
