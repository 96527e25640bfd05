// For user interfaces that know only one view of the guest's desktop: they name a window of the
// host and, if they scroll, the part of the view that is visible. It becomes window 0.
#include <cmath>
#include <cstdlib>
#include <optional>
#include <string>
#include <utility>

#include "lib/log/log.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// Builds window 0 from the nodes under "view" and a scale command, and reports the desktop's size,
// the scaled size, the topology and the fullscreen hint back to the tree. ReadView and
// SWBVmdbLegacy_CmdSetScale change the shared view, from which DefineWindow derives the window
// together with the bounding box of the screens. When screens change, SWBVmdbLegacyScreenChanged
// publishes at once but leaves the window to Refresh, which runs later and takes the locks itself.
constexpr uint32_t kWindowId = 0;

// A factor scales both axes alike. A target fixes one side and the other follows from the
// desktop's proportions, so the resulting factor changes whenever the desktop does.
enum class ScaleMode { Factor, TargetWidth, TargetHeight };

struct Scale {
    ScaleMode mode = ScaleMode::Factor;
    double value = 1;  // the factor, or the target in pixels
};

// Under the MKS lock.
struct View {
    bool isActive = false;  // the module is powered on
    // Tells that window 0 was defined from here. Screen changes and new scales redefine it only
    // while this is set.
    bool hasWindow = false;
    // Keeps at most one Refresh pending, however many screens change before it runs.
    bool isRefreshScheduled = false;
    uint64_t hostWindow = 0;  // 0: there is no view
    int32_t clipX = 0;
    int32_t clipY = 0;
    int32_t clipWidth = 0;
    int32_t clipHeight = 0;
    Scale scale;

    // Four zeros mean that the view doesn't scroll and shows the whole desktop.
    bool HasClip() const { return clipX != 0 || clipY != 0 || clipWidth != 0 || clipHeight != 0; }
};
View view;

struct Size {
    int32_t width;
    int32_t height;
};

// 110 / 1.1 is 99.99…: what lacks only a rounding error counts as whole.
int32_t Truncate(double value) {
    constexpr double tolerance = 1e-12;
    value *= 1 + tolerance;
    // Converting a double that doesn't fit is undefined, so 3e9 is first brought down to
    // 2147483647.
    return static_cast<int32_t>(std::clamp(value, double{INT32_MIN}, double{INT32_MAX}));
}

// How many pixels of the view show one of the desktop.
double GetFactor(const Scale& scale, const Size& desktop) {
    switch (scale.mode) {
        case ScaleMode::Factor:
            return scale.value;
        case ScaleMode::TargetWidth:
            // A target of 800 on a desktop 1600 wide gives 0.5. The 1 avoids dividing by zero
            // while there is no desktop.
            return scale.value / std::max(desktop.width, 1);
        case ScaleMode::TargetHeight:
            return scale.value / std::max(desktop.height, 1);
    }
    return 1;
}

Size GetViewSize(const Scale& scale, const Size& desktop) {
    const int64_t target = static_cast<int64_t>(scale.value);
    switch (scale.mode) {
        case ScaleMode::Factor:
            return {Truncate(desktop.width * scale.value), Truncate(desktop.height * scale.value)};
        case ScaleMode::TargetWidth:
            // The other side is computed in whole numbers: a target width of 1000 on 1366 x 768
            // gives 768 * 1000 / 1366 = 562. ReadScale keeps the target below INT32_MAX, so the
            // 64-bit product can't overflow.
            return {Truncate(scale.value),
                    Truncate(
                        static_cast<double>(desktop.height * target / std::max(desktop.width, 1)))};
        case ScaleMode::TargetHeight:
            return {
                Truncate(static_cast<double>(desktop.width * target / std::max(desktop.height, 1))),
                Truncate(scale.value)};
    }
    return desktop;
}

Size GetDesktopSize() {
    const miBox desktop = SWBScreen_GetBoundingBox();
    return {Rect_Width(desktop), Rect_Height(desktop)};
}

// ---- The window --------------------------------------------------------------------------------

void SetRects(SWBWindowDef* window) {
    const miBox desktop = SWBScreen_GetBoundingBox();
    const Size size = GetDesktopSize();
    miBox source = {0, 0, size.width, size.height};
    Size shown = GetViewSize(view.scale, size);
    if (view.HasClip()) {
        // With a clip, the host window is filled by exactly the visible part, whatever the scaled
        // desktop would measure.
        shown = {view.clipWidth, view.clipHeight};
        // A scaled view is as wide, or as high, as what is visible of it.
        const double visible = view.scale.mode == ScaleMode::TargetWidth    ? view.clipWidth
                               : view.scale.mode == ScaleMode::TargetHeight ? view.clipHeight
                                                                            : view.scale.value;
        // With a target mode the visible width or height replaces the target. At a clip width of
        // 800 on a desktop 1600 wide the factor is 0.5, so a clip at y 50 with height 300 shows
        // the desktop from y 100 with height 600. An empty clip side counts as 1, which keeps the
        // divisor above zero.
        const double factor = GetFactor({view.scale.mode, visible > 0 ? visible : 1}, size);
        Rect_SetXYWHClamped(&source, Truncate(view.clipX / factor), Truncate(view.clipY / factor),
                            Truncate(view.clipWidth / factor), Truncate(view.clipHeight / factor));
    }
    // Up to here the source counts from the desktop's corner. Screens may lie left of or above the
    // origin: if the box starts at x -1280, so must the source.
    window->sourceRect = Rect_Offset(source, {desktop.x1, desktop.y1});
    window->destRect = {0, 0, shown.width, shown.height};
}

void DefineWindow() {
    SWBWindowDef window = {
        .id = kWindowId,
        .flags = SWB_WINDOW_ENABLE_MOUSE | SWB_WINDOW_ALLOW_GRAB | SWB_WINDOW_IS_RENDERING,
        .hostWindow = view.hostWindow};
    SetRects(&window);
    // An invalid definition is logged and the window destroyed only if it had been defined from
    // here. After that, only ReadView defines it again, as the other callers ask for hasWindow.
    if (SWBWindow_Validate(&window)) {
        SWBWindow_Define(window);
        view.hasWindow = true;
    } else if (std::exchange(view.hasWindow, false)) {
        Log("SWBVmdbLegacy: Destroy SWB Window Id #%u because an invalid MKSWindow definition is "
            "received from UI over legacy VMDB.\n",
            kWindowId);
        SWBWindow_Destroy(kWindowId);
    }
}

// Another user interface may own window 0 when there is no view.
void DestroyWindow() {
    if (std::exchange(view.hasWindow, false)) {
        SWBWindow_Destroy(kWindowId);
    }
}

VmdbError ReadView(VmdbCtx* context) {
    uint64_t hostWindow = 0;
    VMDB_TRY(Vmdb_GetULong(context, "view/val", &hostWindow));
    VMDB_TRY(Vmdb_GetInt(context, "view/clip/x", &view.clipX));
    VMDB_TRY(Vmdb_GetInt(context, "view/clip/y", &view.clipY));
    VMDB_TRY(Vmdb_GetInt(context, "view/clip/width", &view.clipWidth));
    VMDB_TRY(Vmdb_GetInt(context, "view/clip/height", &view.clipHeight));
    // Stores the new handle and compares the former one. A window on another host window is
    // destroyed rather than redefined, and with a handle of 0 nothing replaces it.
    if (std::exchange(view.hostWindow, hostWindow) != hostWindow) {
        DestroyWindow();
    }
    if (hostWindow != 0) {
        DefineWindow();
    }
    return VMDB_SUCCESS;
}

void OnView(void*, std::span<const VmdbUpdate>) {
    // The updates aren't looked at, since ReadView reads all the nodes anew. That is why
    // SWBVmdbLegacy_PowerOn can call this with none.
    const MKSGLLockScope gl;
    MKSVmdb_Handle("SWBVmdbCbViewTree", ReadView);
}

void Refresh(void*) {
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    // Cleared under the lock before the screens are read, so a change that comes later schedules
    // another run.
    view.isRefreshScheduled = false;
    // The view may have gone between the scheduling and now.
    if (view.hasWindow) {
        DefineWindow();
    }
}

// ---- What the user interface is told -----------------------------------------------------------

void PublishWindowSize() {
    const Size desktop = GetDesktopSize();
    // Without a desktop the last published size stays in the tree, rather than a size of zero.
    if (desktop.width == 0 || desktop.height == 0) {
        return;
    }
    // The clip plays no part here: this is the size of the whole scaled desktop.
    const Size size = GetViewSize(view.scale, desktop);
    QEVVmdb_Publish("SWBVmdbLegacyWindowResize", [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetIntIfModified(context, "mks/windowSize/width", size.width, nullptr));
        return Vmdb_SetIntIfModified(context, "mks/windowSize/height", size.height, nullptr);
    });
}

void PublishTopology(const SWBScreen& screen, uint32_t changes) {
    QEVVmdb_Publish("SWBVmdbLegacyGuestTopology", [&](VmdbCtx* context) -> VmdbError {
        const std::string element = "mks/guestTopology/#" + std::to_string(screen.id) + "/";
        if ((changes & SWB_SCREEN_DESTROYED) != 0) {
            return Vmdb_Unset(context, element);
        }
        // All values are widened to one type so that a single loop can write them; isPrimary
        // becomes 0 or 1.
        const std::pair<const char*, int64_t> values[] = {
            {"displayID", screen.id}, {"isPrimary", (screen.flags & SWB_SCREEN_PRIMARY) != 0},
            {"width", screen.width},  {"height", screen.height},
            {"positionX", screen.x},  {"positionY", screen.y},
        };
        for (const auto& [name, value] : values) {
            VMDB_TRY(Vmdb_SetLongIfModified(context, element + name, value, nullptr));
        }
        return VMDB_SUCCESS;
    });
}

void PublishScreens(uint32_t change) {
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        SWBVmdbLegacyScreenChanged(*screen, change);
    }
}

// ---- The command -------------------------------------------------------------------------------

VmdbError ReadScale(VmdbCtx* context, Scale* scale) {
    const std::string arguments = "op/setScale/in/mode";
    std::string mode;
    std::string text;
    VMDB_TRY(Vmdb_Get(context, arguments, &mode));
    // The mode's text is itself a part of the path, as in "op/setScale/in/mode/targetWidth/value".
    // Any mode that isn't one of the two targets is then treated as a factor.
    VMDB_TRY(Vmdb_Get(context, arguments + "/" + mode + "/value", &text));
    scale->mode = mode == "targetWidth"    ? ScaleMode::TargetWidth
                  : mode == "targetHeight" ? ScaleMode::TargetHeight
                                           : ScaleMode::Factor;
    // Text without a number gives 0, which the test below refuses.
    scale->value = strtod(text.c_str(), nullptr);
    if (scale->mode != ScaleMode::Factor) {
        // Targets are whole pixels, so 0.5 becomes 0 and is refused as well.
        scale->value = std::trunc(scale->value);
    }
    const Size desktop = GetDesktopSize();
    // The longer side of the scaled desktop, which has to fit into 32 bits: a factor of 2000000 on
    // a desktop 1600 wide would give 3.2e9 and is refused.
    const double largest =
        GetFactor(*scale, desktop) * std::max({desktop.width, desktop.height, 1});
    if (std::isfinite(scale->value) && scale->value > 0 && largest < INT32_MAX) {
        return VMDB_SUCCESS;
    }
    if (scale->mode == ScaleMode::Factor) {
        Log("%s: Invalid scale factor %.2f ('%s')\n", "SWBVmdbLegacy_CmdSetScale", scale->value,
            text.c_str());
    } else {
        Log("%s: Invalid %s %s\n", "SWBVmdbLegacy_CmdSetScale",
            scale->mode == ScaleMode::TargetWidth ? "width" : "height", text.c_str());
    }
    return VMDB_BAD_ARGUMENT;
}

}  // namespace

VmdbError SWBVmdbLegacy_CmdSetScale(VmdbCtx* context) {
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    Scale scale;
    // Read into a local, so a refused command leaves the former scale in force.
    VMDB_TRY(ReadScale(context, &scale));
    view.scale = scale;
    if (view.hasWindow) {
        DefineWindow();
    }
    PublishWindowSize();
    return VMDB_SUCCESS;
}

void SWBVmdbLegacyScreenChanged(const SWBScreen& screen, uint32_t changes) {
    if (!view.isActive) {
        return;
    }
    PublishTopology(screen, changes);
    if ((changes & SWB_SCREEN_BOUNDS_CHANGED) != 0) {
        if (view.hasWindow && !view.isRefreshScheduled) {
            // Only scheduled, because Refresh needs the GL lock before the MKS lock and this
            // function takes neither. The result is kept, so if scheduling fails the next change
            // tries again.
            view.isRefreshScheduled = MKSThread_RunLater(Refresh, nullptr);
        }
        const Size desktop = GetDesktopSize();
        QEVVmdb_Publish("SWBVmdbLegacyGuestResize", [&](VmdbCtx* context) -> VmdbError {
            // Written even if the size is the same, unlike the window's size.
            VMDB_TRY(Vmdb_SetInt(context, "mks/virtualScreen/width", desktop.width));
            return Vmdb_SetInt(context, "mks/virtualScreen/height", desktop.height);
        });
        PublishWindowSize();
    }
    constexpr uint32_t kHint =
        SWB_SCREEN_DEFINED | SWB_SCREEN_PRIMARY_CHANGED | SWB_SCREEN_HINT_CHANGED;
    // Only the primary screen speaks for the guest. When another screen becomes primary, its own
    // change publishes its hint, and the former one no longer passes this test.
    if ((screen.flags & SWB_SCREEN_PRIMARY) != 0 && (changes & kHint) != 0) {
        QEVVmdb_Publish("SWBVmdbLegacyFullscreenChange", [&](VmdbCtx* context) {
            return Vmdb_SetBoolIfModified(context, "mks/guestHints/fullscreen",
                                          (screen.flags & SWB_SCREEN_FULLSCREEN_HINT) != 0,
                                          nullptr);
        });
    }
}

VmdbError SWBVmdbLegacy_PowerOn() {
    VMDB_TRY(MKSVmdb_Watch("view", VMDB_CB_SUBTREE | VMDB_CB_UPDATES | VMDB_CB_HOLDABLE, OnView));
    // Resets the scale and the clip too. It comes after the watch, so a failure there leaves the
    // state untouched, and before the publishing, which needs isActive.
    view = {.isActive = true};
    // With the bounds counted as changed, the sizes are published as well and not just the
    // topology.
    PublishScreens(SWB_SCREEN_DEFINED | SWB_SCREEN_BOUNDS_CHANGED);
    // Reads the view once without waiting for an update, so that nodes set earlier are taken in
    // too.
    MKSThread_RunLater([](void*) { OnView(nullptr, {}); }, nullptr);
    return VMDB_SUCCESS;
}

void SWBVmdbLegacy_PowerOff() {
    if (view.isActive) {
        PublishScreens(SWB_SCREEN_DESTROYED);
    }
    // A Refresh that is still pending then finds no window and defines nothing.
    view = {};
}
