// A client's commands for the guest's windows, which the user interface shows among the host's own.
// Each becomes a command of the guest's tools.
#include <algorithm>
#include <span>

#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/tools.h"
#include "management/vmdb/callbacks.h"
#include "management/vmdb/guestCommandArray.h"
#include "qev/calls/guestRpc.h"
#include "qev/vmdb/guestIntegration.h"

namespace {

// Turns a client's commands for guest windows into messages for the guest's tools and stores what
// they answer. Run finds the command in kCommands, lets the row's build function compose the
// message from the arguments, checks its length and sends it along with the row's result function,
// which writes the answer beneath an output path. Some messages are plain text; others are a text
// prefix followed by a record in XDR form. Errors in arguments collect in the QEVVmdbArguments
// object, so a build function can read them all and return the error once at its end.
constexpr char kUser[] = "toolbox-dnd";
constexpr size_t kMaxMessage = 4'096;  // that the tools take of a list

// ---- Messages ----------------------------------------------------------------------------------

using BuildFn = VmdbError (*)(QEVVmdbArguments* in, std::string* message);

// "unity.window.close 42"
template <const char* command>
VmdbError ForWindow(QEVVmdbArguments* in, std::string* message) {
    *message = Str_AsprintfOrPanic("%s %d", command, in->Int("window"));
    // A bad argument doesn't stop the building; the error returned here makes Run drop the
    // message.
    return in->error;
}
// A string literal can't be a template argument, so each command text needs a named array with
// static storage for ForWindow to take.
#define WINDOW_COMMAND(name, text) constexpr char name[] = text
WINDOW_COMMAND(kGetPath, "unity.get.window.path");
WINDOW_COMMAND(kGetContents, "unity.get.window.contents");
WINDOW_COMMAND(kClose, "unity.window.close");
WINDOW_COMMAND(kShow, "unity.window.show");
WINDOW_COMMAND(kHide, "unity.window.hide");
WINDOW_COMMAND(kMinimize, "unity.window.minimize");
WINDOW_COMMAND(kRestore, "unity.window.restore");
WINDOW_COMMAND(kMaximize, "unity.window.maximize");
WINDOW_COMMAND(kUnmaximize, "unity.window.unmaximize");
WINDOW_COMMAND(kStick, "unity.window.stick");
WINDOW_COMMAND(kUnstick, "unity.window.unstick");
WINDOW_COMMAND(kSetTop, "unity.window.settop");
#undef WINDOW_COMMAND

// The first four numbers are printed as unsigned, so -1 becomes 4294967295, and the length keeps
// just its low 16 bits, so 65537 is sent as 1.
VmdbError GetIconData(QEVVmdbArguments* in, std::string* message) {
    *message = "unity.get.icon.data";
    for (const char* name : {"window", "iconType", "iconSize", "dataOffset"}) {
        *message += Str_AsprintfOrPanic(" %u", static_cast<uint32_t>(in->Int(name)));
    }
    *message += Str_AsprintfOrPanic(" %u", static_cast<uint16_t>(in->Int("dataLength")));
    return in->error;
}

// Two screens side by side give "unity.desktop.work_area.set 2 , 0 0 1920 1080 , 1920 0 1280
// 1024": the count comes first, and each area starts with a comma.
VmdbError SetWorkAreas(QEVVmdbArguments* in, std::string* message) {
    std::vector<QEVVmdbArguments> areas = in->Elements("#");
    *message = Str_AsprintfOrPanic("unity.desktop.work_area.set %zu", areas.size());
    for (QEVVmdbArguments& area : areas) {
        const int32_t x = area.Int("x");
        const int32_t y = area.Int("y");
        const int32_t width = area.Int("width");
        *message += Str_AsprintfOrPanic(" , %d %d %d %d", x, y, width, area.Int("height"));
    }
    // The elements keep errors of their own, so they are joined before in->error is read.
    in->Join(areas);
    return in->error;
}

// Gives "unity.window.settop 7 9" for windows 7 and 9. A group of 100 still passes; with 101 the
// whole command fails instead of being cut short.
VmdbError SetTopWindows(QEVVmdbArguments* in, std::string* message) {
    constexpr size_t kMaxWindows = 100;
    std::vector<QEVVmdbArguments> windows = in->Elements("windows/#");
    *message = kSetTop;
    for (QEVVmdbArguments& window : windows) {
        *message += Str_AsprintfOrPanic(" %u", static_cast<uint32_t>(window.Int("window")));
    }
    in->Join(windows);
    return windows.size() > kMaxWindows ? VMDB_ERROR : in->error;
}

VmdbError SetDesktopConfig(QEVVmdbArguments* in, std::string* message) {
    *message = "unity.desktop.config.set " + in->NeedText("configuration");
    return in->error;
}
VmdbError SetDesktopActive(QEVVmdbArguments* in, std::string* message) {
    *message = Str_AsprintfOrPanic("unity.desktop.active.set %d", in->Int("desktopId"));
    return in->error;
}
VmdbError SetWindowDesktop(QEVVmdbArguments* in, std::string* message) {
    const auto window = static_cast<uint32_t>(in->Int("windowId"));
    *message = Str_AsprintfOrPanic("unity.window.desktop.set %u %d", window, in->Int("desktopId"));
    return in->error;
}

// The values are printed signed, since a window may lie left of or above the origin:
// "unity.window.move_resize 42 -10 0 800 600". TakePlace reads the answer.
VmdbError MoveResize(QEVVmdbArguments* in, std::string* message) {
    *message = "unity.window.move_resize";
    for (const char* name : {"window", "x", "y", "width", "height"}) {
        *message += Str_AsprintfOrPanic(" %d", in->Int(name));
    }
    return in->error;
}

// Appends the record, unless an argument is missing.
template <typename T>
VmdbError Finish(const QEVVmdbArguments& in, std::string* message, bool_t (*codec)(XDR*, T*),
                 T record) {
    // The error is checked first, so that a record with missing arguments is never encoded.
    // Xdr_Append adds the record behind the text already in the message.
    return in.error < 0                          ? in.error
           : Xdr_Append(message, codec, &record) ? VMDB_SUCCESS
                                                 : VMDB_ERROR;
}

// The record only points to the local options, which is enough because Finish encodes it before
// returning.
VmdbError SetOptions(QEVVmdbArguments* in, std::string* message) {
    UnityOptionsV1 options = {.features = in->Int("featureMask")};
    *message = "unity.set.options ";
    return Finish(*in, message, xdr_UnityOptions,
                  {.ver = GUEST_MESSAGE_V1, .UnityOptions_u = {.v1 = &options}});
}

// The request borrows the vector's storage, so the vector must be complete before the request is
// made and must live until Finish has encoded it.
VmdbError RequestContents(QEVVmdbArguments* in, std::string* message) {
    std::vector<QEVVmdbArguments> elements = in->Elements("#");
    std::vector<UnityWindowId> windows;
    for (QEVVmdbArguments& element : elements) {
        windows.push_back(static_cast<UnityWindowId>(element.Int("window")));
    }
    in->Join(elements);
    UnityWindowContentsRequestV1 request = {
        .windowIds = {static_cast<u_int>(windows.size()), windows.data()}};
    *message = "unity.window.contents.request ";
    return Finish(*in, message, xdr_UnityWindowContentsRequest,
                  {.ver = GUEST_MESSAGE_V1, .UnityWindowContentsRequest_u = {.v1 = &request}});
}

VmdbError ConfirmOperation(QEVVmdbArguments* in, std::string* message) {
    const std::optional<UnityOperation> operation = QEVVmdbUnityOpFromString(in->Text("details"));
    in->Need(operation.has_value());
    UnityConfirmOperationV1 confirmation = {
        .sequence = in->Int("sequence"),
        .windowId = in->Int("windowId"),
        .details = {.operation = UNITY_MINIMIZE, .UnityOperationDetails_u = {.value = 0}},
        .allow = in->Bool("allow")};
    *message = "unity.operation.confirm ";
    return Finish(*in, message, xdr_UnityConfirmOperation,
                  {.ver = GUEST_MESSAGE_V1, .UnityConfirmOperation_u = {.v1 = &confirmation}});
}

VmdbError SendMouseWheel(QEVVmdbArguments* in, std::string* message) {
    UnityMouseWheelV1 wheel = {.deltaX = in->Int("deltaX"),
                               .deltaY = in->Int("deltaY"),
                               .deltaZ = in->Int("deltaZ"),
                               .modifiers = static_cast<uint32_t>(in->Int("modifierFlags"))};
    *message = "unity.sendMouseWheel ";
    return Finish(*in, message, xdr_UnityMouseWheel,
                  {.ver = GUEST_MESSAGE_V1, .UnityMouseWheel_u = {.v1 = &wheel}});
}

VmdbError Enter(QEVVmdbArguments*, std::string* message) {
    *message = "unity.enter";
    return VMDB_SUCCESS;
}
// Fails while the tools aren't running, so Run sends nothing.
VmdbError Exit(QEVVmdbArguments*, std::string* message) {
    *message = "unity.exit";
    return Tools_GetRunningStatus() != 0 ? VMDB_SUCCESS : VMDB_ERROR;
}

// ---- Answers -----------------------------------------------------------------------------------

std::span<const uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The window's own path, a NUL, and that of its program.
VmdbError TakePaths(VmdbCtx* context, const std::string& out, const std::string& answer) {
    constexpr size_t kMaxPaths = 0x6000;
    const std::string_view text = answer;
    // Without a NUL, find gives npos and the whole text is the window's path. For "/w", a NUL and
    // "/bin/x", end is 2 and rest is "/bin/x".
    const size_t end = std::min(text.find('\0'), text.size());
    // An answer without a window path, or of more than 0x6000 bytes, is refused before anything is
    // written.
    if (end == 0 || text.size() > kMaxPaths) {
        return VMDB_ERROR;
    }
    // substr throws when it starts past the end, which end + 1 does when there is no NUL; the
    // clamp makes the program's path empty instead.
    const std::string_view rest = text.substr(std::min(end + 1, text.size()));
    const VmdbError error = QEVVmdbCbSetUtf8(context, out + "windowPath", text.substr(0, end));
    return error < 0 ? error
                     : QEVVmdbCbSetUtf8(context, out + "execPath", rest.substr(0, rest.find('\0')));
}

VmdbError TakePicture(VmdbCtx* context, const std::string& out, const std::string& answer) {
    return Vmdb_SetBinary(context, out + "png", Bytes(answer));
}

// Expects four numbers separated by spaces. Each is written as it is read, so "10 20" sets newX
// and newY before the missing width gives the error.
VmdbError TakePlace(VmdbCtx* context, const std::string& out, const std::string& answer) {
    size_t position = 0;
    for (const char* name : {"newX", "newY", "newWidth", "newHeight"}) {
        int32_t value;
        if (!StrUtil_NextTokenInt32(&value, &position, answer, " ")) {
            return VMDB_ERROR;
        }
        VMDB_TRY(Vmdb_SetInt(context, out + name, value));
    }
    return VMDB_SUCCESS;
}

// The icon's whole length, that of this piece, and the piece.
VmdbError TakeIconData(VmdbCtx* context, const std::string& out, const std::string& answer) {
    size_t position = 0;
    uint32_t whole;
    uint32_t length;
    // The increment steps over the one space after the second number. In "5000 3 abc" the piece
    // starts at 7 of 10 bytes, leaving 3, just the stated length. The test that position lies
    // within the answer comes before the subtraction, which would otherwise wrap around.
    if (!StrUtil_NextTokenUint32(&whole, &position, answer, " ") ||
        !StrUtil_NextTokenUint32(&length, &position, answer, " ") || answer.size() < ++position ||
        answer.size() - position < length) {
        return VMDB_ERROR;
    }
    VMDB_TRY(Vmdb_SetUint(context, out + "pngFullLength", whole));
    return Vmdb_SetBinary(context, out + "pngChunk",
                          Bytes(std::string_view(answer).substr(position, length)));
}

// ---- The commands ------------------------------------------------------------------------------

struct UnityCommand {
    const char* name;
    BuildFn build;
    // Null for a command that stores nothing from the guest's answer.
    QEVVmdbResultFn result = nullptr;
};
constexpr UnityCommand kCommands[] = {
    {"getGuestWindowExecutable", ForWindow<kGetPath>, TakePaths},
    {"getGuestWindowContents", ForWindow<kGetContents>, TakePicture},
    {"getGuestIconData", GetIconData, TakeIconData},
    {"setDesktopWorkAreas", SetWorkAreas},
    {"setDesktopConfig", SetDesktopConfig},
    {"setDesktopActive", SetDesktopActive},
    {"setWindowDesktop", SetWindowDesktop},
    {"setTopWindow", ForWindow<kSetTop>},
    {"setTopWindowGroup", SetTopWindows},
    {"closeWindow", ForWindow<kClose>},
    {"moveResizeWindow", MoveResize, TakePlace},
    {"showWindow", ForWindow<kShow>},
    {"hideWindow", ForWindow<kHide>},
    {"minimizeWindow", ForWindow<kMinimize>},
    {"unminimizeWindow", ForWindow<kRestore>},
    {"maximizeWindow", ForWindow<kMaximize>},
    {"unmaximizeWindow", ForWindow<kUnmaximize>},
    {"stickWindow", ForWindow<kStick>},
    {"unstickWindow", ForWindow<kUnstick>},
    {"setOptions", SetOptions},
    {"requestWindowContents", RequestContents},
    {"unityConfirmOperation", ConfirmOperation},
    {"enterUnity", Enter},
    {"exitUnity", Exit},
    {"sendMouseWheel", SendMouseWheel},
};

VmdbError Run(VmdbCtx* context, const QEVVmdbCommand& command) {
    const auto* const row = std::ranges::find(kCommands, command.name, &UnityCommand::name);
    if (row == std::end(kCommands)) {
        // This one has no row and no message built here, so it is answered at once and not by way
        // of a result function.
        if (command.name != "requestFullUpdate") {
            return VMDB_NOT_IMPLEMENTED;
        }
        ToolsRequestUnityUpdate(false);
        QEVVmdbCmdSetStatus(context, {});
        return VMDB_SUCCESS;
    }
    QEVVmdbArguments in(context, command.Argument(""));
    std::string message;
    VMDB_TRY(row->build(&in, &message));
    // A record in XDR form holds NUL bytes, as even small numbers take four bytes there, and is
    // exempt from the limit. For text, 4,095 bytes pass and 4,096 don't.
    const bool isText = message.find('\0') == std::string::npos;
    if (isText && message.size() >= kMaxMessage) {
        return VMDB_ERROR;
    }
    VMDB_TRY(QEVVmdb_SendGuestCommand(command, kUser, message, row->result));
    if (command.name == "enterUnity") {
        ToolsRequestUnityUpdate(false);
    }
    return VMDB_SUCCESS;
}

}  // namespace

void QEVVmdbCbUnityCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, Run);
}

void QEVVmdbCbShowUnityTaskbar(void*, std::span<const VmdbUpdate>) {
    // The value is used only if the read succeeded; otherwise the guest is told nothing, and not
    // that the taskbar is off.
    bool show = false;
    if (QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
            return Vmdb_GetBool(context, "qev/cfgState/val/unity/showTaskbar", &show);
        })) {
        GuestRpc_SendTCLOMsg(kUser, show ? "unity.show.taskbar 1" : "unity.show.taskbar 0");
    }
}
