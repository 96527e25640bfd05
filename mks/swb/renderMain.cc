/*
 * Decides which renderer runs and carries out each change, with one registry as the shared state.
 * Power-on starts the allowed renderers one after the other, in order of preference, and keeps the
 * limits of the chosen one as promises to the guest. Later requests set flags in the registry;
 * SelectRenderer derives the wanted renderer from them, RunRenderer starts it or falls back to the
 * basic one, and SwitchRenderer does the stop and start between BeginSwitch and EndSwitch. A lost
 * full renderer is tried again by a timer, which posts the reset action instead of switching by
 * itself.
 */
#include "mks/swb/renderMain.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <string>
#include <tuple>
#include <utility>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svgaFeature/svgaFeature.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksThread.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/mksRenderRecord.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/swbScreenComp.h"
#include "mks/swb/swbWinComp.h"
#include "mks/x11/mksX.h"
#include "qev/calls/graphics.h"
#include "qev/calls/screen.h"

// A renderer that isn't built has no table.
extern const MKSRenderOpsTable MKSRenderOpsSW [[gnu::weak]];
extern const MKSRenderOpsTable MKSRenderOpsGL [[gnu::weak]];
extern const MKSRenderOpsTable mksRenderOpsGLBasic [[gnu::weak]];
extern const MKSRenderOpsTable MKSRenderOpsVABasic [[gnu::weak]];

RenderMainIn renderMainIn;

namespace {

constexpr uint32_t kMaxTextureSize = 32768;      // that render operations can address
constexpr uint32_t kRequiredTextureSize = 8192;  // of the full renderer
constexpr int64_t kRetryUs = 100;
// How long to wait for what the host has lost: twice as long each time.
constexpr int64_t kFirstHostRetryUs = 1'000'000;
constexpr int64_t kLastHostRetryUs = 16'000'000;

// One row per renderer. A null setting means that no option turns the renderer on or off, so
// isAllowedByDefault decides alone; otherwise that default counts only while the option is -1.
struct Renderer {
    const char* name;
    const MKSRenderOpsTable* ops;
    bool isBasic;        // 2D only
    bool isAccelerated;  // by the host's GPU
    bool isAllowedByDefault;
    int32_t MKSConfig::*setting;
};

// By MKSRendererIndex.
const std::array<Renderer, MKS_NUM_RENDERERS> kRenderers = {{
    {"MKSBasicOps", &MKSRenderOpsBasic, true, false, true, nullptr},
    {"SWRenderer", &MKSRenderOpsSW, false, false, false, &MKSConfig::enableSoftwareRenderer},
    {"DX11Renderer", nullptr, false, true, false, &MKSConfig::enableDX11Renderer},
    {"DX11BasicRenderer", nullptr, true, true, false, &MKSConfig::enableDX11BasicRenderer},
    {"GLRenderer", &MKSRenderOpsGL, false, true, true, &MKSConfig::enableGLRenderer},
    {"GLBasic", &mksRenderOpsGLBasic, true, true, true, &MKSConfig::enableGLBasicRenderer},
    {"MTLRenderer", nullptr, false, true, false, &MKSConfig::enableMTLRenderer},
    {"D3DRenderer", nullptr, false, true, false, &MKSConfig::enableD3DRenderer},
    {"VABasic", &MKSRenderOpsVABasic, true, true, false, &MKSConfig::enableVABasicRenderer},
    {"Vulkan", &MKSRenderOpsVulkan, true, true, false, &MKSConfig::enableVulkanRenderer},
}};

using Order = std::array<MKSRendererIndex, MKS_NUM_RENDERERS>;
// Full renderers come first, the software one among them, and those with 2D only are the last
// resort. A renderer left out of an order would never be tried, so each order has to name all of
// them.
constexpr Order kOrderFor3D = {
    MKS_RENDERER_DX11,     MKS_RENDERER_METAL,  MKS_RENDERER_GL,         MKS_RENDERER_SOFTWARE,
    MKS_RENDERER_D3D,      MKS_RENDERER_VULKAN, MKS_RENDERER_DX11_BASIC, MKS_RENDERER_GL_BASIC,
    MKS_RENDERER_VA_BASIC, MKS_RENDERER_BASIC};
// Cheap 2D renderers lead here. The software renderer comes even after the basic one, so it gets a
// turn only when that is not allowed or falls short.
constexpr Order kOrderFor2D = {MKS_RENDERER_DX11_BASIC, MKS_RENDERER_GL_BASIC, MKS_RENDERER_DX11,
                               MKS_RENDERER_METAL,      MKS_RENDERER_GL,       MKS_RENDERER_D3D,
                               MKS_RENDERER_VULKAN,     MKS_RENDERER_VA_BASIC, MKS_RENDERER_BASIC,
                               MKS_RENDERER_SOFTWARE};

// In the middle of a switch, active is NONE. During the search at power-on full is still NONE,
// which turns the promise checks off until there is something promised.
struct Registry {
    MKSRendererIndex active = MKS_RENDERER_NONE;
    MKSRendererIndex full = MKS_RENDERER_NONE;
    SVGA3dRendererLimits limits;  // of the active one
    SVGA3dRendererLimits fullLimits;
    // What every renderer that runs later has to offer, the basic one included. The full renderer
    // is held to fullLimits as well.
    SVGA3dRendererLimits minimalLimits;
    std::array<bool, MKS_NUM_RENDERERS> isAllowed = {};

    bool runsFullOnlyWhenNeeded = true;
    bool prefersVideo = false;
    bool wants3D = false;
    bool wantsVideo = false;
    // While this is set, SelectRenderer leaves the basic renderer running even if 3D is wanted.
    // Only the reset action clears it, apart from a new power-on or a power-off.
    bool isFullAway = false;       // the host has lost what the full renderer needs
    bool isFullAwayKnown = false;  // and the log says why
    int64_t hostRetryUs = kFirstHostRetryUs;
};
Registry registry;
// Kept apart from the registry and atomic, since other threads read it while the MKS thread may be
// changing the registry.
std::atomic<uint32_t> maxTextureSize = 0;
// Not part of the registry, because RenderMain_PowerOn clears that and would lose a request made
// before it.
bool printsCaps = false;  // the process was started to tell what the host's GPU can do

// ---- Switching --------------------------------------------------------------------------------

// Nothing is drawn or shown from here to EndSwitch.
void BeginSwitch() {
    MKS_Log(1, "MKS-RenderMain: Beginning backend switch\n");
    MKSRole_BeforeRendererChange();
    const MKSLockScope lock;
    SWBScreenComp_ResetSurfaces();
    SWBWinComp_RendererStopping();
    HWinMux_StopBackends();
    // Work that was already handed to the renderer has to finish before its Stop, so this waits
    // for a fence placed behind it.
    if (registry.active != MKS_RENDERER_NONE) {
        MKSRenderOps_WaitFence(MKSRenderOps_InsertFence());
    }
}

// Brings back what BeginSwitch stopped. Without an active renderer the compositor and the
// back-ends stay down and renderMainIn is all false, until a later switch succeeds.
void EndSwitch() {
    renderMainIn = {};
    if (registry.active != MKS_RENDERER_NONE) {
        renderMainIn = {.has3D = mksRenderOps.active.QueryFeature(MKS_FEATURE_3D),
                        .hasVideo = mksRenderOps.active.QueryFeature(MKS_FEATURE_VIDEO),
                        .is3DAway = registry.isFullAway};
        {
            // The lock covers the window side only and is released before the role is told, just
            // as BeginSwitch tells the role before it takes the lock.
            const MKSLockScope lock;
            SWBWinComp_RendererStarted();
            if (SWBWindow_GetCount() != 0) {
                HWinMux_StartBackends();
            }
            MKSX_ScheduleEvents(MKSXFlush::Yes);
        }
        MKSRole_RendererChanged();
    }
    MKS_Log(1, "MKS-RenderMain: Finished backend switch\n");
    MKSFrame_RequestNow();
}

// A guest that runs can't do with less than it was promised.
bool MeetsLimits(const SVGA3dRendererLimits& promised, const char* title, const char* message) {
    // Compares with registry.limits, so the renderer in question must be running already. The long
    // report is written for the first loss only; while isFullAwayKnown is set, each failed retry
    // just returns false.
    if (!SVGA3dRendererLimits_Incompatible(promised, registry.limits)) {
        return true;
    }
    if (registry.isFullAwayKnown) {
        return false;
    }
    Log("%s", title);
    SVGA3dRendererLimits_Dump(promised);
    Log("MKS-RenderMain: Reduced Caps:\n");
    SVGA3dRendererLimits_Dump(registry.limits);
    Log("MKS-RenderMain: Caps Diff:\n");
    SVGA3dRendererLimits_DumpDiff(promised, registry.limits);
    Log("%s", message);
    return false;
}

// The full renderer must meet both sets of limits, any other one only the minimal set. With GL as
// the full one, the basic renderer passes without 3D as long as it still offers what it did at
// power-on.
bool MeetsPromises(MKSRendererIndex index) {
    return registry.full == MKS_RENDERER_NONE || index == MKS_RENDERER_NONE ||
           ((index != registry.full ||
             MeetsLimits(registry.fullLimits, "MKS-RenderMain: Original Full Caps:\n",
                         "MKS-RenderMain: Full renderer lost capabilities.\n")) &&
            MeetsLimits(registry.minimalLimits, "MKS-RenderMain: Original Minimal Caps:\n",
                        "MKS-RenderMain: Renderer lost minimal capabilities.\n"));
}

// While a lost GPU is looked for, the basic renderer makes room for each attempt.
bool IsLogged(const Renderer& renderer) { return !registry.isFullAwayKnown || !renderer.isBasic; }

enum class OnFailure { GoOn, Panic };

// Stops the running renderer and starts another, or none. False when that didn't start.
bool SwitchRenderer(MKSRendererIndex index, OnFailure onFailure) {
    // The old renderer is stopped even when index names the same one, which is how a reset
    // restarts it in place. After a failure with GoOn nothing runs, so the caller has to start
    // another or accept that.
    BeginSwitch();
    if (registry.active != MKS_RENDERER_NONE) {
        // Uninstalled before Stop, so that no render operation can reach a renderer that is
        // already stopped.
        MKSRenderOps_UninstallRenderer();
        kRenderers[registry.active].ops->Stop();
        if (IsLogged(kRenderers[registry.active])) {
            Log("MKS-RenderMain: Stopping %s\n", kRenderers[registry.active].name);
        }
        registry.active = MKS_RENDERER_NONE;
        registry.limits = {};
    }
    bool isStarted = true;
    if (index != MKS_RENDERER_NONE) {
        const Renderer& renderer = kRenderers[index];
        isStarted = renderer.ops->Start(&registry.limits);
        if (isStarted) {
            registry.active = index;
            if (IsLogged(renderer)) {
                Log("MKS-RenderMain: Started %s\n", renderer.name);
            }
            // EndSwitch asks the running renderer for its features, so the table has to be
            // installed before that.
            MKSRenderOps_InstallRenderer(*renderer.ops);
        } else {
            static uint32_t counter = 0;
            LogThrottled(&counter, "MKS-RenderMain: Failed to start the renderer %s\n",
                         renderer.name);
            // Start may have filled in the limits before it failed, and no renderer runs that they
            // could belong to.
            registry.limits = {};
            if (onFailure == OnFailure::Panic) {
                Panic("MKS-RenderMain: Failed to start the renderer.\n");
            }
        }
    }
    EndSwitch();
    return isStarted;
}

// Timer callback. It only posts the action, which then passes the same checks as any other reset.
// A timer that outlives the loss, for instance after a power-off, finds the flag cleared and does
// nothing.
void LookForHost(void*) {
    const MKSGLLockScope lock;
    if (registry.isFullAway) {
        MKS_PostAction(MKSAction::ResetRenderer);
    }
}

// Runs a renderer that has run before. When the host has lost what that needs, such as its X server
// or its GPU, the basic one shows what there is in 2D.
void RunRenderer(MKSRendererIndex index) {
    // Starting isn't enough: a renderer that comes back with less than promised counts as lost
    // too. NONE passes both checks, so the table below isn't indexed with -1.
    if (SwitchRenderer(index, OnFailure::GoOn) && MeetsPromises(index)) {
        if (index == registry.full) {
            registry.hostRetryUs = kFirstHostRetryUs;
            registry.isFullAwayKnown = false;
        }
        return;
    }
    // A lost 2D renderer isn't looked for again. Making the basic one the full one lets later
    // calls of SelectRenderer settle on it without another attempt.
    if (kRenderers[index].isBasic) {
        registry.full = MKS_RENDERER_BASIC;  // it does the same
    } else {
        if (!registry.isFullAwayKnown) {
            Warning("MKS-RenderMain: The host can't run %s now. 3D waits for it.\n",
                    kRenderers[index].name);
        }
        // Set before the switch to the basic renderer, because EndSwitch copies it to
        // renderMainIn.is3DAway.
        registry.isFullAway = true;
        std::ignore = MKSThread_Cancel(LookForHost, nullptr);  // from before another loss
        std::ignore = MKSThread_RunLater(LookForHost, nullptr, registry.hostRetryUs);
        // Doubled after use, so the waits are 1, 2, 4, 8 and then 16 seconds for each further
        // attempt. RunRenderer goes back to 1 second once the full renderer runs again.
        registry.hostRetryUs = std::min(2 * registry.hostRetryUs, kLastHostRetryUs);
    }
    SwitchRenderer(MKS_RENDERER_BASIC, OnFailure::Panic);
    // Set only now, so that the first fallback still logs the start of the basic renderer. From
    // here on IsLogged and MeetsLimits keep the retries quiet.
    registry.isFullAwayKnown = registry.isFullAway;
}

void SelectRenderer() {
    const bool needsFull =
        registry.wants3D || registry.wantsVideo || !registry.runsFullOnlyWhenNeeded;
    // The wish stays in the registry. The reset action clears isFullAway and calls this again, and
    // then the full renderer is tried.
    if (needsFull && registry.isFullAway) {
        return;
    }
    const MKSRendererIndex wanted = needsFull ? registry.full : MKS_RENDERER_BASIC;
    if (wanted == registry.active) {
        Log("MKS-RenderMain: The correct renderer is already running.\n");
    } else {
        RunRenderer(wanted);
        // RunRenderer may have ended with the basic renderer, which has no 3D. That is a loss to
        // wait out, not the missing support that the checks below panic for.
        if (registry.isFullAway) {
            return;
        }
    }
    if (registry.wants3D && !renderMainIn.has3D) {
        Panic("MKS-RenderMain: 3d requested, but no 3d renderer available.\n");
    }
    if (registry.wantsVideo && !renderMainIn.hasVideo) {
        Panic("MKS-RenderMain: MKSVideo requested, but no video renderer available.\n");
    }
}

// ---- Power-on ---------------------------------------------------------------------------------

enum class Policy { Automatic, Software, Hardware };

// Without 3D the option has no effect: "hardware" then gives Automatic, and the machine still gets
// a 2D renderer.
Policy ReadPolicy(bool is3DEnabled) {
    const std::string text = mks.config.use3dRenderer.value_or("automatic");
    if (!is3DEnabled || text == "automatic") {
        return Policy::Automatic;
    }
    if (text == "hardware") {
        return Policy::Hardware;
    }
    if (text == "software") {
        return Policy::Software;
    }
    Log("MKS-RenderMain: Invalid 3d Renderer policy: \"%s\" ignored, replaced by \"automatic\".\n",
        text.c_str());
    return Policy::Automatic;
}

// Options are tri-state: -1 leaves the choice to the default, 0 is off and any other value is on.
bool Setting(int32_t value, bool defaultValue) { return value == -1 ? defaultValue : value != 0; }

// The options are read first, and each later step can only take a renderer away. An option that
// enables an accelerated renderer is therefore overruled by the software policy.
void ChooseAllowed(Policy policy, bool allowsAccelerated) {
    std::string names;
    for (uint32_t i = 0; i < MKS_NUM_RENDERERS; i++) {
        const Renderer& renderer = kRenderers[i];
        bool isAllowed = renderer.setting
                             ? Setting(mks.config.*renderer.setting, renderer.isAllowedByDefault)
                             : renderer.isAllowedByDefault;
        if (renderer.isAccelerated && (!allowsAccelerated || policy == Policy::Software)) {
            isAllowed = false;
        }
        // This rules out the basic renderer too, so with this policy power-on fails when no full
        // GPU renderer is usable. RunRenderer doesn't look at isAllowed and can still fall back to
        // the basic one later.
        if (policy == Policy::Hardware && (!renderer.isAccelerated || renderer.isBasic)) {
            isAllowed = false;
        }
        // Covers rows with a null table as well as weak tables that weren't linked in, whose
        // address is null.
        if (isAllowed && !renderer.ops) {
            Log("MKS-RenderMain: Disabling renderer due to missing ops: %s\n", renderer.name);
            isAllowed = false;
        }
        registry.isAllowed[i] = isAllowed;
        names += isAllowed ? renderer.name + std::string(" ") : "";
    }
    Log("MKS-RenderMain: PowerOn allowed %s\n", names.c_str());
}

// Starts the first renderer that has all that the machine needs, or else the first that has started
// at all.
void FindFullRenderer(const Order& order) {
    // Usable means started with textures of at least 8192. A renderer that reports 4096 is passed
    // over even as a fallback, while one that lacks only VM features or video remains a candidate.
    std::array<bool, MKS_NUM_RENDERERS> isUsable = {};
    for (const MKSRendererIndex index : order) {
        if (!registry.isAllowed[index]) {
            continue;
        }
        Log("MKS-RenderMain: Collecting RenderOps caps from %s\n", kRenderers[index].name);
        // Each attempt stops the one before it, so when the search returns early the match is
        // already running. A failed start leaves none.
        if (!SwitchRenderer(index, OnFailure::GoOn)) {
            continue;
        }
        isUsable[index] = registry.limits.maxTextureSize >= kRequiredTextureSize;
        if (!isUsable[index]) {
            Log("MKS-RenderMain: Renderer failed to meet required texture size (got=%d, "
                "required=%d)\n",
                registry.limits.maxTextureSize, kRequiredTextureSize);
        } else if (!SVGA3dCaps_RendererMeetsVM(registry.limits)) {
            Log("MKS-RenderMain: Renderer failed to meet VMFeature requirements.\n");
        } else if (registry.prefersVideo && !renderMainIn.hasVideo) {
            Log("MKS-RenderMain: Renderer does not have video support.\n");
        } else {
            return;
        }
    }
    if (registry.prefersVideo) {
        Log("MKS-RenderMain: Unable to find a renderer that supports video.\n");
    }
    const auto first =
        std::ranges::find_if(order, [&](MKSRendererIndex index) { return isUsable[index]; });
    if (first == order.end()) {
        Log("MKS-RenderMain: Unable to find a renderer\n");
        SwitchRenderer(MKS_RENDERER_NONE, OnFailure::GoOn);
    } else if (*first != registry.active) {
        Log("MKS-RenderMain: Retrying %s\n", kRenderers[*first].name);
        SwitchRenderer(*first, OnFailure::Panic);
    }
}

// Expects the chosen renderer to be running, as FindFullRenderer leaves it, since its limits are
// taken from the registry.
void SetFullRenderer(bool hasMinimalLimits) {
    registry.full = registry.active;
    Log("MKS-RenderMain: Found Full Renderer: %s\n", kRenderers[registry.full].name);
    if (registry.limits.maxTextureSize > kMaxTextureSize) {
        Log("MKS-RenderMain: Clamping maximum texture size down to RenderOps limit (from %d, to "
            "%d)\n",
            registry.limits.maxTextureSize, kMaxTextureSize);
        registry.limits.maxTextureSize = kMaxTextureSize;
    }
    registry.fullLimits = registry.limits;
    // With a basic renderer measured beforehand, the guest may rely only on what both offer,
    // because they take turns. Otherwise the full renderer sets the minimum alone.
    if (hasMinimalLimits) {
        SVGA3dRendererLimits_Merge(registry.minimalLimits, registry.fullLimits,
                                   &registry.minimalLimits);
    } else {
        registry.minimalLimits = registry.fullLimits;
    }
    maxTextureSize = registry.minimalLimits.maxTextureSize;
}

// For whoever collects what hosts can do: a line for each feature, on standard output.
void PrintCaps() {
    const SVGAFeatureRecord features = SVGAFeature_FromLimits(registry.fullLimits);
    for (size_t i = 0; i < features.size(); i++) {
        printf("%s %u\n", SVGAFeature_Name(i), features[i]);
    }
    fflush(stdout);
}

}  // namespace

// Measures the basic renderer, searches for the full one, fixes the promises and only then selects
// what runs first. With the automatic policy and a good GPU, the basic renderer starts and stops,
// GL starts and becomes the full one, and SelectRenderer switches back to the basic one.
bool RenderMain_PowerOn() {
    Log("MKS-RenderMain: Powering on RenderMain\n");
    registry = {};
    const bool is3DEnabled = MKSRole_SVGA3DEnabled();
    const Policy policy = ReadPolicy(is3DEnabled);
    registry.runsFullOnlyWhenNeeded = Setting(mks.config.runFullRendererOnlyWhenNeeded, true);
    registry.prefersVideo = Setting(mks.config.preferVideoRenderer, false);
    const bool prefers3D = Setting(mks.config.prefer3dRenderer, is3DEnabled);
    const bool allowsAccelerated = Setting(mks.config.allowAcceleratedRenderers, is3DEnabled);
    Log("MKS-RenderMain: Policy: runFullRendererOnlyWhenNeeded=%d, prefer3dRenderer=%d, "
        "preferVideoRenderer=%d, allowAcceleratedRenderers=%d\n",
        registry.runsFullOnlyWhenNeeded, prefers3D, registry.prefersVideo, allowsAccelerated);
    if (policy == Policy::Hardware) {
        registry.runsFullOnlyWhenNeeded = false;
    }
    ChooseAllowed(policy, allowsAccelerated);

    // The basic limits matter only if that renderer will take turns with the full one.
    const bool hasMinimalLimits =
        registry.isAllowed[MKS_RENDERER_BASIC] && registry.runsFullOnlyWhenNeeded;
    if (hasMinimalLimits) {
        if (!SwitchRenderer(MKS_RENDERER_BASIC, OnFailure::GoOn)) {
            Panic("MKS-RenderMain: Unable to start BasicOps\n");
        }
        registry.minimalLimits = registry.limits;
        // The full limits are clamped to this bound in SetFullRenderer, but the basic ones are
        // not, so they are checked here.
        VERIFY(registry.minimalLimits.maxTextureSize <= kMaxTextureSize);
        SwitchRenderer(MKS_RENDERER_NONE, OnFailure::GoOn);
    }
    FindFullRenderer(prefers3D ? kOrderFor3D : kOrderFor2D);
    if (registry.active != MKS_RENDERER_NONE) {
        SetFullRenderer(hasMinimalLimits);
    }

    // Also true when no renderer was found, since fullLimits is then still in its default state.
    if (!registry.fullLimits.supports3D) {
        if (is3DEnabled) {
            MKS_PostMsg(MsgSeverity::Warning,
                        "@&!*@*@(msg.mks.no3D)No 3D support is available from the host. The 3D "
                        "features of the virtual machine will be disabled.");
        }
        if (mks.config.require3dRendererAvailable) {
            Panic("Config option mks.require3dRendererAvailable set, but no 3D renderers found.\n");
        }
    }
    // The answer is on standard output, so the power-on is ended on purpose, whatever the search
    // has found.
    if (printsCaps) {
        PrintCaps();
        return false;
    }
    if (registry.full == MKS_RENDERER_NONE) {
        Log("MKS-RenderMain: Failed to PowerOn: Unable to find a renderer.\n");
        return false;
    }
    SelectRenderer();
    Log("MKS-RenderMain: MinimalCaps: maxTextureSize=%d\n", registry.minimalLimits.maxTextureSize);
    Log("MKS-RenderMain: RenderMain successfully powered on.\n");
    return true;
}

// Does nothing but clear the registry when no renderer runs, so it may follow a failed power-on or
// come before the first one.
void RenderMain_PowerOff() {
    if (registry.active != MKS_RENDERER_NONE) {
        SwitchRenderer(MKS_RENDERER_NONE, OnFailure::Panic);
    }
    registry = {};
}

MKS_MODULE_ROW(16, "RenderMain", .powerOn = RenderMain_PowerOn, .powerOff = RenderMain_PowerOff);

// ---- Requests ---------------------------------------------------------------------------------

void RenderMain_SetWant3D(bool isWanted) {
    // Recorded even while the full renderer is away, so that the next attempt knows whether it is
    // still needed.
    registry.wants3D = isWanted;
    SelectRenderer();
}

void RenderMain_SetWantVideo(bool isWanted) {
    registry.wantsVideo = isWanted;
    SelectRenderer();
}

namespace {

// An action that changes the renderer, and has to wait while the adapter doesn't allow that.
struct Action {
    MKSAction action;
    const char* deferring;
    const char* alreadyDeferred;
    bool isDeferred = false;
};
// These objects are static because the timer keeps a pointer to them until PostAgain runs.
Action resetAction = {MKSAction::ResetRenderer, "MKS-RenderMain: Deferring ResetRenderer action\n",
                      "MKS-RenderMain: ResetRenderer action already deferred\n"};
Action recordingAction = {MKSAction::Recording, "MKS-RenderMain: Deferring recording action\n",
                          "MKS-RenderMain: Recording action already deferred\n"};

void PostAgain(void* data) {
    auto* action = static_cast<Action*>(data);
    {
        const MKSGLLockScope lock;
        // Cleared before the action is posted, so that its handler can put it off once more if the
        // adapter is still busy.
        action->isDeferred = false;
    }
    MKS_PostAction(action->action);
}

// False when the action was put off. It is posted again soon.
bool MayRun(Action* action) {
    if (MKSRole_RendererActionsMayRun()) {
        return true;
    }
    if (action->isDeferred) {
        Log("%s", action->alreadyDeferred);
    } else {
        Log("%s", action->deferring);
        // The flag allows one timer per action at a time. If the timer can't be set the flag stays
        // false, and the next request tries again.
        action->isDeferred = MKSThread_RunLater(PostAgain, action, kRetryUs);
    }
    return false;
}

}  // namespace

void RenderMain_ResetRendererAction() {
    if (!MayRun(&resetAction)) {
        return;
    }
    // The flag has to be cleared first, or SelectRenderer would return at once. If the host still
    // can't run the full renderer, RunRenderer sets it again and arms the next timer.
    if (std::exchange(registry.isFullAway, false)) {
        SelectRenderer();
        // If the basic renderer is wanted and already running, no switch happens and EndSwitch
        // doesn't refresh this field.
        renderMainIn.is3DAway = registry.isFullAway;  // also when nobody needed it any more
    } else {
        RunRenderer(registry.active);
    }
}

// The role hears of the loss at once, even if the restart itself has to be put off.
void RenderMain_LostRenderer() {
    MKSRole_LostRenderer();
    RenderMain_ResetRendererAction();
}

void RenderMain_RecordingAction() {
    // Tested in this order, so that nothing is deferred when there is no change to apply.
    if (MKSRenderRecord_IsChangePending() && MayRun(&recordingAction)) {
        // The renderer itself keeps running. The bracket is needed because recording may change
        // only while nothing is drawn, and the owners define their surfaces again afterwards.
        BeginSwitch();
        MKSRenderRecord_Apply();
        EndSwitch();
    }
}

// ---- Questions --------------------------------------------------------------------------------

MKSRendererIndex RenderMain_GetActiveRenderer() { return registry.active; }
MKSRendererIndex RenderMain_GetFullRenderer() { return registry.full; }
// The cast turns MKS_RENDERER_NONE, which is -1, into a huge number, so a single comparison
// catches both ends of the range.
const char* RenderMain_GetRendererName(int32_t index) {
    return static_cast<uint32_t>(index) < MKS_NUM_RENDERERS ? kRenderers[index].name : "None";
}
const SVGA3dRendererLimits& RenderMain_GetLimits() { return registry.limits; }
const SVGA3dRendererLimits& RenderMain_GetFullLimits() { return registry.fullLimits; }
uint32_t RenderMain_GetMaxTextureSize() { return maxTextureSize; }
void MKS_SetOutputGPUCaps() { printsCaps = true; }
