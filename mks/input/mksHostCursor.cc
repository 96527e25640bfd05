// The host's pointer with the guest's image.
#include "mks/input/mksHostCursor.h"

#include <memory>
#include <optional>
#include <utility>

#include "lib/lock/userLock.h"
#include "mks/input/mksCursorPosition.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksThread.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbWinComp.h"
#include "mks/x11/mksX.h"

namespace {

// What is drawn into the windows.
struct SoftwareCursor {
    bool isShown = true;
    uint32_t windowId = SWB_NO_WINDOW;
    bool operator==(const SoftwareCursor&) const = default;
};

// Under "mksInputLock".
struct HostCursor {
    bool isEnabled = true;
    bool isGrabbed = false;
    bool isAbsolute = false;
    bool isRecent = false;  // the guest follows the host's pointer
    uint32_t grabWindow = SWB_NO_WINDOW;
    double remoteScale = 1;
    // Kept so that a refused image isn't tried again at each update; a dirty one gets a new
    // chance.
    bool hasFailed = false;  // the host can't show the image
    bool isSet = false;      // it shows it
    bool isDirty = false;    // the image, or its scale, has changed
    bool isScheduled = false;
    SoftwareCursor published;
};
HostCursor host;

// Why the host's pointer can't show the guest's image, as a line for the log; null when it can.
const char* FindObstacle() {
    // The first obstacle found is the one logged. This one has to be ruled out before ShowOnHost,
    // which dereferences the guest's image.
    if (!SWBCursor_IsDefined()) {
        return "MKS HostCursor: Disabling Host Cursor: no shape from the guest\n";
    }
    if (host.hasFailed) {
        return "MKS HostCursor: Disabling Host Cursor: shape failed on the host\n";
    }
    if (!host.isRecent && !MKS_IsUnityGrabbed()) {
        return "MKS HostCursor: Disabling Host Cursor: non-local mouse\n";
    }
    if (!host.isAbsolute) {
        return "MKS HostCursor: Disabling Host Cursor: no absolute mouse in the guest\n";
    }
    if (!host.isGrabbed || !host.isEnabled) {
        return "MKS HostCursor: Disabling Host Cursor: cursor is not grabbed\n";
    }
    if (mks.config.noHostCursor) {
        return "MKS HostCursor: Disabling Host Cursor: disabled by config option\n";
    }
    return nullptr;
}

bool IsUsable() {
    const char* const obstacle = FindObstacle();
    if (obstacle != nullptr) {
        MKS_LogArea(mks.config.logLevelHostCursor, 5, "%s", obstacle);
    }
    return obstacle == nullptr;
}

bool ShowOnHost() {
    const RasterCursor* image = SWBCursor_GetDefinition();
    std::unique_ptr<RasterCursor> withAlpha;
    // The conversion may give null, and then the image goes on as it came. withAlpha owns the new
    // image, so it must live until MKSX_DefineCursor has been called.
    if (image->type != RasterCursorType::Alpha && mks.config.convertANDXORCursor) {
        withAlpha = SWBCursorImage_ToAlpha(
            *image, MKS_IsUnityGrabbed() ? SWBInvert::AllowInvert : SWBInvert::Refuse);
        image = withAlpha != nullptr ? withAlpha.get() : image;
    }
    const std::optional<SWBWindowDef> window = SWBWindow_GetInfo(host.grabWindow);
    const SWBScale scale = MKS_IsUnityGrabbed()
                               ? SWBScale{host.remoteScale, host.remoteScale}
                               : SWBCursor_GetWindowScale(window ? &*window : nullptr);
    const std::unique_ptr<RasterCursor> scaled = SWBCursorImage_Scale(*image, scale);
    return MKSX_DefineCursor(scaled != nullptr ? scaled.get() : image);
}

SoftwareCursor GetSoftwareCursor() {
    const bool isOurs = host.isRecent || MKS_IsUnityGrabbed();
    const bool isHiddenOutside =
        isOurs && !(host.isGrabbed && host.isEnabled) && mks.grabPrefs.hideCursorOnUngrab;
    // The pointer is drawn into the windows unless the host shows it already or the user wants it
    // hidden after an ungrab. With alwaysShowSWBCursor the first reason doesn't count.
    if ((host.isSet && !mks.config.alwaysShowSWBCursor) || isHiddenOutside) {
        // The window stays at its default, so two hidden states compare equal whichever window was
        // grabbed.
        return {.isShown = false};
    }
    return {.isShown = true, .windowId = host.grabWindow};
}

void Refresh() {
    // Input that the user interface holds counts as grabbed and as absolute.
    host.isGrabbed = MKS_IsGrabbed() || MKS_IsUnityGrabbed();
    host.isAbsolute = MKS_IsUnityGrabbed() || MKSGamingMouse_IsAbsolute();
    host.isRecent = MKSCursorPosition_IsRecent();
    host.grabWindow = MKSCursorPosition_GetGrabWindow();
}

// Under the MKS lock, too.
void Update() {
    if (host.isDirty) {
        host.hasFailed = false;
    }
    // FindObstacle reads what this fetches, so it comes before IsUsable.
    Refresh();
    const bool wasSet = host.isSet;
    const bool isWanted = IsUsable() && SWBCursor_IsVisible();
    if (!isWanted) {
        host.isSet = false;
    } else if (!wasSet || host.isDirty) {
        // Reached when the image isn't shown yet or has changed; otherwise the host keeps what it
        // has.
        host.isSet = ShowOnHost();
        host.hasFailed = !host.isSet;
    }
    if (wasSet && !host.isSet) {
        // Covers a pointer that the guest has hidden, a new obstacle, and a changed image that the
        // host has just refused.
        MKSX_DefineCursor(nullptr);
    }
    // A changed window may be a new one, which doesn't know.
    const SoftwareCursor wanted = GetSoftwareCursor();
    // The exchange stands on the left, so each update clears the flag, and a dirty image is
    // published again even if nothing else differs.
    if (std::exchange(host.isDirty, false) || wanted != host.published) {
        host.published = wanted;
        SWBWinComp_SetShowCursor(wanted.isShown, wanted.windowId);
        MKSFrame_Request();
    }
}

void OnScheduled() {
    const ExclLockScope lock(mksLocks.mksInputLock);
    host.isScheduled = false;
    Update();
}

void Schedule() {
    if (!host.isScheduled) {
        // Update needs the MKS lock, which callers such as the filter may lack, so it is deferred.
        // A refused deferral leaves the flag false for the next try.
        host.isScheduled = MKSInput_Defer(OnScheduled);
    }
}

}  // namespace

void MKSHostCursor_PowerOn() { host = {}; }

void MKSHostCursor_PowerOff() {
    if (host.isSet) {
        MKSX_DefineCursor(nullptr);
    }
    host = {};
}

void MKSHostCursor_SetEnabled(bool isEnabled) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    host.isEnabled = isEnabled;
    // Updates at once, so the caller must hold the MKS lock.
    Update();
}

void MKSHostCursor_SetRemoteScale(double scale) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    host.remoteScale = scale;
    host.isDirty = true;
    Schedule();
}

void MKSHostCursor_CursorChanged() {
    // Takes no lock itself: Update needs both the MKS lock and "mksInputLock", so the caller has
    // to hold them.
    host.isDirty = true;
    Update();
}

void MKSHostCursor_CursorMoved() {
    // They differ when the guest has just shown or hidden its pointer, and also while the host
    // can't show the image.
    if (SWBCursor_IsVisible() != host.isSet) {
        Update();
    }
    // A pointer drawn into the windows needs a new frame when it moves; the host's moves by
    // itself.
    if (host.published.isShown) {
        MKSFrame_Request();
    }
}

void MKSHostCursor_WindowChanged(const SWBWindow&, uint32_t) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    host.isDirty = true;
    Schedule();
}

bool MKSHostCursor_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    const HostCursor before = host;
    if (event->kind == MKSInputKind::Pointer) {
        Refresh();
    } else {
        host.isGrabbed = MKS_IsGrabbed() || MKS_IsUnityGrabbed();
    }
    // A new grab or window needs the image defined again, while a change of isAbsolute or isRecent
    // below just needs another look at the obstacles. The "or" keeps an earlier mark.
    host.isDirty |= host.isGrabbed != before.isGrabbed || host.grabWindow != before.grabWindow;
    if (host.isDirty || host.isAbsolute != before.isAbsolute || host.isRecent != before.isRecent) {
        Schedule();
    }
    return true;
}
