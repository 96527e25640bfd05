// The commands that clients write to "mks/cmd/##".
#include <algorithm>
#include <functional>

#include "lib/keyboard/hidKeymap.h"
#include "lib/log/log.h"
#include "lib/unicode/codeSet.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbPath.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksHostCursor.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksScreenShotMgr.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"
#include "qev/vmdb/cmdStatus.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr int32_t kMaxModes = 512;
constexpr size_t kLongestQuote = 100;  // characters of a text that an error repeats

// A command that is being carried out. Its context is at its element.
struct Command {
    VmdbCtx* context;
    const std::string element;
    const std::string arguments;  // "op/NAME/in/"
    std::string error;            // with a failure, for the client
    bool isAnsweredLater = false;

    VmdbError Get(const char* name, int32_t* value) const {
        return Vmdb_GetInt(context, arguments + name, value);
    }
    VmdbError Get(const char* name, bool* value) const {
        return Vmdb_GetBool(context, arguments + name, value);
    }
};

void Answer(const std::string& element, VmdbError result, const std::string& error) {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    if (context != nullptr && Vmdb_SetCurrentPath(context.get(), element) >= 0) {
        QEVVmdbCmdSetStatus(context.get(), {.result = result, .error = error});
    }
}

MKSRoleDone AnswerWhenDone(Command* command) {
    command->isAnsweredLater = true;
    return [element = command->element](bool ok) {
        Answer(element, ok ? VMDB_SUCCESS : VMDB_ERROR, "");
    };
}

// ---- Pictures ----------------------------------------------------------------------------------

VmdbError BeginRecording(Command* command) {
    command->error =
        Msg_LocalizeString("@&!*@*@(msg.mks.noMovieBackend)Movie recording is unavailable.");
    return VMDB_ERROR;
}

// None ever begins.
VmdbError EndRecording(Command* command) {
    std::string index;
    VMDB_TRY(Vmdb_Get(command->context, command->arguments + "index", &index));
    return VMDB_SUCCESS;
}

VmdbError WriteShots(VmdbCtx* context, const std::vector<MKSScreenShot>& shots) {
    for (const MKSScreenShot& shot : shots) {
        std::string out;
        VMDB_TRY(Vmdb_NewArrayIndex(context, "op/getScreenshot/out/#", &out));
        VMDB_TRY(Vmdb_SetBinary(context, out + "screenshotData", shot.png));
        VMDB_TRY(Vmdb_SetInt(context, out + "displayID", shot.screen.id));
        VMDB_TRY(Vmdb_SetBool(context, out + "isPrimary",
                              (shot.screen.flags & SWB_SCREEN_PRIMARY) != 0));
        VMDB_TRY(Vmdb_SetInt(context, out + "positionX", shot.screen.x));
        VMDB_TRY(Vmdb_SetInt(context, out + "positionY", shot.screen.y));
    }
    return VMDB_SUCCESS;
}

void OnScreenshot(void* data, const std::vector<MKSScreenShot>& shots) {
    const std::unique_ptr<std::string> element(static_cast<std::string*>(data));
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    if (context == nullptr || Vmdb_SetCurrentPath(context.get(), *element) < 0) {
        return;
    }
    const VmdbError error = shots.empty() ? VMDB_ERROR : WriteShots(context.get(), shots);
    if (error < 0) {
        Log("%s failed: %s\n", "MKSVmdbScreenShotCallback", Vmdb_GetErrorText(error));
    }
    QEVVmdbCmdSetStatus(context.get(), {.result = error < 0 ? error : VMDB_SUCCESS});
}

VmdbError GetScreenshot(Command* command) {
    bool isEachScreen = false;
    VMDB_TRY(command->Get("multiMonitor", &isEachScreen));
    auto element = std::make_unique<std::string>(command->element);
    if (!MKSScreenShotMgr_Queue(
            isEachScreen ? MKSScreenShotOf::EachScreen : MKSScreenShotOf::Desktop, OnScreenshot,
            element.get())) {
        return VMDB_ERROR;
    }
    element.release();
    command->isAnsweredLater = true;
    return VMDB_SUCCESS;
}

// ---- Input -------------------------------------------------------------------------------------

VmdbError SendKey(Command* command) {
    int32_t page = 0;
    int32_t code = 0;
    bool down = false;
    VMDB_TRY(command->Get("usagePage", &page));
    VMDB_TRY(command->Get("usageCode", &code));
    VMDB_TRY(command->Get("down", &down));
    const bool isForGuest =
        MKS_IsGrabbed() || (MKS_IsUnityGrabbed() && MKSVmdb_IsUnityGrabWanted());
    if (isForGuest && mks.config.keyboardAllowKBLR) {
        MKSKeyboard_UIKey(
            HIDUsage(static_cast<HIDPage>(page & 0xFFFF), static_cast<uint32_t>(code)), down);
    }
    return VMDB_SUCCESS;
}

VmdbError SendUnicodeCodePoint(Command* command) {
    int32_t codePoint = 0;
    VMDB_TRY(command->Get("unicodeCodePoint", &codePoint));
    return VMDB_SUCCESS;  // no keyboard has a key for just any character
}

std::string DescribeUntypable(const std::string& text) {
    const std::optional<std::u32string> characters =
        Unicode_IsValidUTF8String(text) ? CodeSet_Utf8ToCodePoints(text) : std::nullopt;
    if (!characters) {
        return Msg_LocalizeString(
            "@&!*@*@(msg.mks.inject.error.nonunicode)Text cannot be converted to keystrokes.");
    }
    std::string ellipsis = Msg_LocalizeString("@&!*@*@(msg.mks.inject.error.ellipsis)...");
    std::string quote = text;
    if (characters->size() > kLongestQuote) {
        const size_t kept = kLongestQuote - std::min(kLongestQuote, ellipsis.size());
        quote = CodeSet_CodePointsToUtf8(characters->substr(0, kept)).value_or("");
    } else {
        ellipsis.clear();
    }
    return Msg_FormatLocalized(
        "@&!*@*@(msg.mks.inject.error.format)\"%s%s\" cannot be converted to keystrokes.",
        quote.c_str(), ellipsis.c_str());
}

VmdbError InjectKeys(Command* command) {
    std::string text;
    VMDB_TRY(Vmdb_Get(command->context, command->arguments + "sequence", &text));
    if (MKSInput_TypeString(text)) {
        return VMDB_SUCCESS;
    }
    Log("%s: failure converting to keystrokes.\n", "MKSVmdbCmdInjectKeys");
    command->error = DescribeUntypable(text);
    return VMDB_ERROR;
}

VmdbError SendUnityMouseEvent(Command* command) {
    MKSMouseReport report = {.absolute = true};
    int32_t wheel = 0;
    int32_t pan = 0;
    VMDB_TRY(command->Get("x", &report.x));
    VMDB_TRY(command->Get("y", &report.y));
    VMDB_TRY(command->Get("dz", &wheel));
    VMDB_TRY(command->Get("dhs", &pan));
    constexpr const char* kButtons[] = {"buttonLeft", "buttonRight", "buttonMiddle", "button4",
                                        "button5"};
    for (size_t i = 0; i < std::size(kButtons); i++) {
        bool isHeld = false;
        VMDB_TRY(command->Get(kButtons[i], &isHeld));
        report.buttons |= static_cast<uint16_t>(isHeld << i);
    }
    MKSInputSource* const mouse = MKSVmdb_GetUnityMouse();
    if (!MKS_IsUnityGrabbed() || !MKSVmdb_IsUnityGrabWanted() || mouse == nullptr) {
        MKS_Log(1, "MKS-VMDB: Received unity mouse event while not grabbed in Unity\n");
        return VMDB_SUCCESS;
    }
    const miBox desktop = SWBScreen_GetBoundingBox();
    report.x += desktop.x1;
    report.y += desktop.y1;
    report.wheel = static_cast<int8_t>(-wheel);
    report.pan = static_cast<int8_t>(pan);
    MKSInputSource_SendPointer(
        mouse, report, MKS_INPUT_HOST_DEVICE | MKS_INPUT_USER_INTERFACE | MKS_INPUT_DESKTOP);
    return VMDB_SUCCESS;
}

VmdbError SendUnityTouchEvent(Command*) {
    Log("%s: Received Unity touch input information on a platform that doesn't support touch "
        "redirection.\n",
        "MKSVmdbCmdSendUnityTouchEvent");
    return VMDB_SUCCESS;
}

VmdbError RequestGrab(Command* command) {
    int32_t windowId = -1;
    bool isMotion = false;
    VMDB_TRY(command->Get("windowId", &windowId));
    VMDB_TRY(command->Get("motionGrab", &isMotion));
    if (SWBWindow_GetCount() != 0) {
        MKS_GrabWindow(static_cast<uint32_t>(windowId),
                       isMotion ? MKSGrabCause::Motion : MKSGrabCause::Request);
    }
    return VMDB_SUCCESS;
}

VmdbError SetCursorGrabAllowed(Command* command) {
    bool isAllowed = true;
    VMDB_TRY(command->Get("allowed", &isAllowed));
    const bool canChange = isAllowed || MKSVmdb_IsUnityGrabWanted();
    MKSHostCursor_SetEnabled(isAllowed || !canChange);
    return canChange ? VMDB_SUCCESS : VMDB_ERROR;
}

VmdbError UpdateMouseInWindow(Command* command) {
    bool isInside = false;
    return command->Get("inWindow", &isInside);
}

VmdbError DropDelayedModifiers(Command*) {
    MKSKeyDelayer_Forget();
    return VMDB_SUCCESS;
}

VmdbError ReleaseAllKeys(Command*) {
    MKSKeyboard_ReleaseAll(0);
    return VMDB_SUCCESS;
}

// ---- The guest's displays ----------------------------------------------------------------------

VmdbError ReadExtent(const Command& command, const std::string& extent, MKSDisplayRect* rect) {
    int32_t width = 0;
    int32_t height = 0;
    VMDB_TRY(Vmdb_GetInt(command.context, extent + "width", &width));
    VMDB_TRY(Vmdb_GetInt(command.context, extent + "height", &height));
    miBox box;
    if (!Rect_SetXYWHClamped(&box, rect->left, rect->top, width, height)) {
        return VMDB_BAD_ARGUMENT;
    }
    *rect = {box.x1, box.y1, box.x2, box.y2};
    return VMDB_SUCCESS;
}

VmdbError SetDisplayTopology(Command* command) {
    std::vector<MKSDisplayRect> displays;
    for (const std::string& extent :
         MKSVmdb_ListElements(command->context, command->arguments + "extents/#")) {
        MKSDisplayRect rect = {};
        bool isPrimary = false;
        VMDB_TRY(Vmdb_GetInt(command->context, extent + "x", &rect.left));
        VMDB_TRY(Vmdb_GetInt(command->context, extent + "y", &rect.top));
        VMDB_TRY(Vmdb_GetBool(command->context, extent + "isPrimary", &isPrimary));
        VMDB_TRY(ReadExtent(*command, extent, &rect));
        displays.push_back(rect);
        if (isPrimary) {
            std::swap(displays.front(), displays.back());
        }
    }
    return MKSRole_SetDisplayTopology(displays, AnswerWhenDone(command)) ? VMDB_SUCCESS
                                                                         : VMDB_ERROR;
}

VmdbError SetDisplayTopologyModes(Command* command) {
    int32_t mode = 0;
    int32_t screen = 0;
    VMDB_TRY(command->Get("command", &mode));
    VMDB_TRY(command->Get("screen", &screen));
    const std::vector<std::string> extents =
        MKSVmdb_ListElements(command->context, command->arguments + "extents/#");
    if (mode < 0 || mode > 2 || extents.empty() || extents.size() > kMaxModes) {
        return VMDB_BAD_ARGUMENT;
    }
    std::vector<MKSDisplayRect> displays;
    for (const std::string& extent : extents) {
        VMDB_TRY(ReadExtent(*command, extent, &displays.emplace_back()));
    }
    Log("%s: dispatched new list of %zu modes for screen %d to guest.\n",
        "MKSVmdbSetDisplayTopologyModesCmd", displays.size(), screen);
    return MKSRole_RunOnMainThread([=, done = AnswerWhenDone(command)] {
        MKSRole_SetDisplayTopologyModes(screen, mode, displays, done);
    })
               ? VMDB_SUCCESS
               : VMDB_ERROR;
}

VmdbError SetResolution(Command* command) {
    int32_t width = 0;
    int32_t height = 0;
    VMDB_TRY(command->Get("width", &width));
    VMDB_TRY(command->Get("height", &height));
    return MKSRole_SetGuestResolution(width, height, AnswerWhenDone(command)) ? VMDB_SUCCESS
                                                                              : VMDB_ERROR;
}

VmdbError SetScale(Command* command) { return SWBVmdbLegacy_CmdSetScale(command->context); }

// ---- Dispatch ----------------------------------------------------------------------------------

enum class Lock { None, MKS };

constexpr struct {
    const char* name;
    VmdbError (*run)(Command* command);
    Lock lock;
} kCommands[] = {
    {"beginRecording", BeginRecording, Lock::None},
    {"endRecording", EndRecording, Lock::None},
    {"setScale", SetScale, Lock::None},
    {"queryButtonDownUngrab", [](Command*) { return VMDB_NOT_IMPLEMENTED; }, Lock::None},
    {"getScreenshot", GetScreenshot, Lock::None},
    {"kblrSendKey", SendKey, Lock::MKS},
    {"sendUnicodeCodePoint", SendUnicodeCodePoint, Lock::MKS},
    {"injectKeys", InjectKeys, Lock::MKS},
    {"sendUnityMouseEvent", SendUnityMouseEvent, Lock::MKS},
    {"sendUnityTouchEvent", SendUnityTouchEvent, Lock::MKS},
    {"setDisplayTopology", SetDisplayTopology, Lock::MKS},
    {"setDisplayTopologyModes", SetDisplayTopologyModes, Lock::MKS},
    {"resolutionSet", SetResolution, Lock::MKS},
    {"grabRequest", RequestGrab, Lock::MKS},
    {"setCursorGrabAllowed", SetCursorGrabAllowed, Lock::MKS},
    {"updateMouseInMKSWindow", UpdateMouseInWindow, Lock::MKS},
    {"dropDelayedModKeys", DropDelayedModifiers, Lock::None},
    {"releaseAllKeys", ReleaseAllKeys, Lock::None},
};

VmdbError Run(Command* command, const std::string& name) {
    for (const auto& row : kCommands) {
        if (name == row.name && row.lock == Lock::MKS) {
            const MKSLockScope lock;
            return row.run(command);
        }
        if (name == row.name) {
            return row.run(command);
        }
    }
    return VMDB_ERROR;
}

void Dispatch(const std::string& element) {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    std::string name;
    if (context == nullptr || Vmdb_SetCurrentPath(context.get(), element) < 0 ||
        Vmdb_Get(context.get(), "op", &name) < 0 || name.empty()) {
        return;
    }
    Command command = {.context = context.get(),
                       .element = Vmdb_GetCurrentPath(context.get()),
                       .arguments = "op/" + name + "/in/",
                       .error = {}};
    const VmdbError result = Run(&command, name);
    if (result < 0) {
        Log("%s failed: %s\n", name.c_str(), Vmdb_GetErrorText(result));
    }
    if (result < 0 || !command.isAnsweredLater) {
        Answer(command.element, result, command.error);
    }
}

}  // namespace

void MKSVmdbCbCmd(void*, std::span<const VmdbUpdate> updates) {
    for (const VmdbUpdate& update : updates) {
        if (update.action == VmdbAction::Set) {
            Dispatch(std::string(VmdbUtil_ParentPath(update.path)));
        }
    }
}

void MKSVmdbCmd_RunWaiting() {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    if (context == nullptr) {
        return;
    }
    for (const std::string& element : MKSVmdb_ListElements(context.get(), "cmd/##")) {
        Dispatch(element);
    }
}
