// The host's mouse.
#include "mks/input/mksMouse.h"

#include <utility>

#include "lib/lock/userLock.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mks.h"
#include "mks/main/mksModules.h"
#include "mks/swb/swbScreen.h"

namespace {

constexpr uint32_t kBackendLockRank = 1992;
constexpr uint32_t kSourceLockRank = 1998;

struct Mouse {
    MXUserExclLock* const backendLock = MXUser_CreateExclLock("mksMouseLock", kBackendLockRank);
    bool isGrabbed = false;  // under it

    MXUserExclLock* const sourceLock = MXUser_CreateExclLock("mksMouseSourceLock", kSourceLockRank);
    MKSInputSource* source = nullptr;  // under it; null while powered off

    MKSInputSource* automation = nullptr;  // under the MKS lock
};

Mouse& GetMouse() {
    static Mouse& mouse = *new Mouse;
    return mouse;
}

void LogMouse(uint32_t level, const char* text) {
    MKS_LogArea(mks.config.logLevelMouse, level, "%s", text);
}

bool PowerOn() {
    LogMouse(1, "MKS Mouse: Powering on MKSMouse\n");
    Mouse& mouse = GetMouse();
    mouse.automation = MKSInputSource_Create(MKSInputSlot::AutomationPointer);
    {
        const ExclLockScope lock(mouse.sourceLock);
        mouse.source = MKSInputSource_Create(MKSInputSlot::HostMouse);
    }
    const ExclLockScope lock(mouse.backendLock);
    return x11MouseBackendOps.powerOn == nullptr || x11MouseBackendOps.powerOn();
}

void PowerOff() {
    LogMouse(1, "MKSMouse_PowerOff\n");
    Mouse& mouse = GetMouse();
    {
        const ExclLockScope lock(mouse.backendLock);
        if (mouse.source != nullptr && x11MouseBackendOps.powerOff != nullptr) {
            x11MouseBackendOps.powerOff();
        }
        mouse.isGrabbed = false;
    }
    const ExclLockScope lock(mouse.sourceLock);
    MKSInputSource_Destroy(std::exchange(mouse.source, nullptr));
    MKSInputSource_Destroy(std::exchange(mouse.automation, nullptr));
}

MKS_MODULE_ROW(8, "MKSMouse", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

bool MKSMouse_Grab() {
    Mouse& mouse = GetMouse();
    const ExclLockScope lock(mouse.backendLock);
    LogMouse(2, "MKSMouse_Grab\n");
    mouse.isGrabbed =
        x11MouseBackendOps.grab != nullptr && x11MouseBackendOps.grab(MKSGamingMouse_IsAbsolute());
    return mouse.isGrabbed;
}

void MKSMouse_Ungrab(bool release) {
    Mouse& mouse = GetMouse();
    const ExclLockScope lock(mouse.backendLock);
    if (std::exchange(mouse.isGrabbed, false)) {
        LogMouse(2, release ? "MKSMouse_Ungrab release\n" : "MKSMouse_Ungrab\n");
        x11MouseBackendOps.ungrab(release);
    }
}

void MKSMouse_UseAbsoluteMode(bool absolute) {
    Mouse& mouse = GetMouse();
    {
        const ExclLockScope lock(mouse.backendLock);
        if (!mouse.isGrabbed) {
            return;
        }
        LogMouse(3, "MKSMouse_UseAbsoluteMode\n");
        if (x11MouseBackendOps.useAbsoluteMode(absolute)) {
            return;
        }
    }
    MKS_LogArea(mks.config.logLevelMouse, 0,
                "MKS Mouse: Failed to change mouse mode (absolute=%d)\n", absolute);
    MKS_Ungrab(MKSUngrab::Hard);
}

void MKSMouse_Report(const MKSMouseReport& report) {
    Mouse& mouse = GetMouse();
    {
        const ExclLockScope lock(mouse.sourceLock);
        if (mouse.source != nullptr) {
            MKSInputSource_SendReport(mouse.source, report, MKS_INPUT_HOST_DEVICE);
        }
    }
    MKS_CheckHang();
}

void MKSMouse_ReleaseButtons() {
    Mouse& mouse = GetMouse();
    const ExclLockScope lock(mouse.sourceLock);
    if (mouse.source != nullptr) {
        MKSInputState_Reset(&mouse.source->pending);
        MKSInputSource_Commit(mouse.source);
    }
}

void MKSInput_InjectPointer(const MKSMouseReport& report, MKSPointerUnits units) {
    MKSInputSource* const source = GetMouse().automation;
    if (source == nullptr) {
        return;
    }
    MKSMouseReport onDesktop = report;
    if (report.absolute) {
        const miBox desktop = SWBScreen_GetBoundingBox();
        if (units == MKSPointerUnits::Pixels) {
            onDesktop.x += desktop.x1;
            onDesktop.y += desktop.y1;
        } else if (const std::optional<miPoint> point = SWBPoint_FromAbsolute(
                       {static_cast<uint32_t>(report.x), static_cast<uint32_t>(report.y)}, desktop,
                       SWBClamp::Clamp)) {
            onDesktop.x = point->x;
            onDesktop.y = point->y;
        }
    }
    MKSInputSource_SendPointer(source, onDesktop, MKS_INPUT_AUTOMATION | MKS_INPUT_DESKTOP);
}
