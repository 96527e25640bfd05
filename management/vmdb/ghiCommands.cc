// A client's commands for the guest's files, file handlers, start menu, tray icons and log-on, as
// the user interface works with them from the host's desktop.
#include <algorithm>
#include <memory>
#include <span>
#include <utility>

#include "lib/log/guestLog.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "management/tools/guestFileInfo.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/vmdb/callbacks.h"
#include "management/vmdb/guestCommandArray.h"
#include "qev/calls/guestRpc.h"
#include "qev/vmdb/guestIntegration.h"

namespace {

constexpr char kService[] = "toolbox";
constexpr char kUser[] = "toolbox-dnd";
constexpr uint64_t kTimeoutUs = 60'000'000;

// ---- Messages ----------------------------------------------------------------------------------

// Appends to the message, which is the name of the guest's command.
using BuildFn = VmdbError (*)(QEVVmdbArguments* in, std::string* message);

template <const char* argument>
VmdbError AddText(QEVVmdbArguments* in, std::string* message) {
    *message += ' ' + in->NeedText(argument);
    return in->error;
}
constexpr char kPath[] = "path";
constexpr char kFileName[] = "fileName";

// Appends the record, unless an argument is missing.
template <typename T>
VmdbError Finish(const QEVVmdbArguments& in, std::string* message, bool_t (*codec)(XDR*, T*),
                 T record) {
    *message += ' ';
    return in.error < 0                          ? in.error
           : Xdr_Append(message, codec, &record) ? VMDB_SUCCESS
                                                 : VMDB_ERROR;
}

VmdbError ShellAction(QEVVmdbArguments* in, std::string* message) {
    std::string action = in->NeedText("actionURI");
    std::string target = in->Text("targetURI");
    std::vector<QEVVmdbArguments> elements = in->Elements("locationURIs/#");
    std::vector<std::string> texts;
    for (QEVVmdbArguments& element : elements) {
        texts.push_back(element.Text("locationURI"));
    }
    std::erase(texts, "");
    std::vector<char*> locations;
    std::ranges::transform(texts, std::back_inserter(locations),
                           [](std::string& text) { return text.data(); });
    GHIShellActionV1 record = {
        .actionURI = action.data(),
        .targetURI = target.data(),
        .locations = {static_cast<u_int>(locations.size()), locations.data()}};
    return Finish(*in, message, xdr_GHIShellAction,
                  {.ver = GUEST_MESSAGE_V1, .GHIShellAction_u = {.v1 = &record}});
}

// Of which one at least names the kind of files.
struct FileKind {
    std::string suffix;
    std::string mimeType;
    std::string uti;
};
FileKind GetFileKind(QEVVmdbArguments* in) {
    FileKind kind = {in->Text("handlerType"), in->Text("mimeType"), in->Text("UTI")};
    in->Need(!kind.suffix.empty() || !kind.mimeType.empty() || !kind.uti.empty());
    return kind;
}

VmdbError SetHandler(QEVVmdbArguments* in, std::string* message) {
    FileKind kind = GetFileKind(in);
    std::vector<QEVVmdbArguments> elements = in->Elements("actionURIs/#");
    std::vector<std::pair<std::string, std::string>> texts;
    for (QEVVmdbArguments& element : elements) {
        std::string action = element.NeedText("actionURI");
        texts.emplace_back(std::move(action), element.Text("targetURI"));
    }
    in->Join(elements);
    std::vector<GHISetGuestHandlerAction> actions;
    for (auto& [action, target] : texts) {
        actions.push_back({action.data(), target.data()});
    }
    GHISetGuestHandlerV1 record = {.suffix = kind.suffix.data(),
                                   .mimeType = kind.mimeType.data(),
                                   .uti = kind.uti.data(),
                                   .actions = {static_cast<u_int>(actions.size()), actions.data()}};
    return Finish(*in, message, xdr_GHISetGuestHandler,
                  {.ver = GUEST_MESSAGE_V1, .GHISetGuestHandler_u = {.v1 = &record}});
}

VmdbError RestoreHandler(QEVVmdbArguments* in, std::string* message) {
    FileKind kind = GetFileKind(in);
    GHIRestoreDefaultGuestHandlerV1 record = {
        .suffix = kind.suffix.data(), .mimeType = kind.mimeType.data(), .uti = kind.uti.data()};
    return Finish(*in, message, xdr_GHIRestoreDefaultGuestHandler,
                  {.ver = GUEST_MESSAGE_V1, .GHIRestoreDefaultGuestHandler_u = {.v1 = &record}});
}

VmdbError SetOutlookFolder(QEVVmdbArguments* in, std::string* message) {
    std::string folder = in->NeedText("path");
    GHISetOutlookTempFolderV1 record = {.folder = folder.data()};
    return Finish(*in, message, xdr_GHISetOutlookTempFolder,
                  {.ver = GUEST_MESSAGE_V1, .GHISetOutlookTempFolder_u = {.v1 = &record}});
}

VmdbError SetFocusedWindow(QEVVmdbArguments* in, std::string* message) {
    GHISetFocusedWindowV1 record = {.windowId = in->Int("windowId")};
    return Finish(*in, message, xdr_GHISetFocusedWindow,
                  {.ver = GUEST_MESSAGE_V1, .GHISetFocusedWindow_u = {.v1 = &record}});
}

VmdbError GetExecHash(QEVVmdbArguments* in, std::string* message) {
    std::string path = in->Text("execPath");
    GHIGetExecInfoHashRequestV1 record = {.path = path.data()};
    return Finish(*in, message, xdr_GHIGetExecInfoHashRequest,
                  {.ver = GUEST_MESSAGE_V1, .GHIGetExecInfoHashRequest_u = {.v1 = &record}});
}

VmdbError SendTrayEvent(QEVVmdbArguments* in, std::string* message) {
    std::string id = in->NeedText("iconID");
    GHITrayIconEventV1 record = {.id = id.data(),
                                 .event = static_cast<uint32_t>(in->Int("event")),
                                 .x = static_cast<uint32_t>(in->Int("x")),
                                 .y = static_cast<uint32_t>(in->Int("y"))};
    return Finish(*in, message, xdr_GHITrayIconEvent,
                  {.ver = GUEST_MESSAGE_V1, .GHITrayIconEvent_u = {.v1 = &record}});
}

VmdbError ClearTray(QEVVmdbArguments*, std::string*) {
    return QEVVmdb_ClearTrayIcons() ? VMDB_SUCCESS : VMDB_ERROR;
}

VmdbError SetAutologon(QEVVmdbArguments* in, std::string* message) {
    std::string name = in->NeedText("username");
    std::string password = in->Text("password");
    GHIAutologonSetV1 record = {.userName = name.data(), .password = password.data()};
    const VmdbError error = Finish(*in, message, xdr_GHIAutologonSet,
                                   {.ver = GUEST_MESSAGE_V1, .GHIAutologonSet_u = {.v1 = &record}});
    explicit_bzero(password.data(), password.size());
    return error;
}

VmdbError SetScaling(QEVVmdbArguments* in, std::string* message) {
    std::vector<QEVVmdbArguments> elements = in->Elements("displays/#");
    std::vector<GHIDisplayDPIInfoV1> displays;
    for (QEVVmdbArguments& element : elements) {
        displays.push_back({.x = element.Int("x"),
                            .y = element.Int("y"),
                            .width = element.Int("width"),
                            .height = element.Int("height"),
                            .dpi = element.Int("DPI")});
    }
    in->Join(elements);
    GHIDisplaysDPIInfoV1 record = {
        .percent = in->Int("percent"),
        .reset = in->Int("reset"),
        .reserved = 0,
        .displays = {static_cast<u_int>(displays.size()), displays.data()}};
    in->Need(record.percent >= 0);
    return Finish(*in, message, xdr_GHIDisplaysDPIInfo,
                  {.ver = GUEST_MESSAGE_V1, .GHIDisplaysDPIInfo_u = {.v1 = &record}});
}

// ---- Answers -----------------------------------------------------------------------------------

// An answer that can't be read leaves the client without results; one without a record fails.
template <typename T>
bool IsReadable(XdrMessage<T>* message, const std::string& answer, bool_t (*codec)(XDR*, T*)) {
    if (message->Read(answer, codec)) {
        return true;
    }
    GUEST_LOG("%s: Error deserializing data\n", "QEVVmdbCbGHIntegrationCmd");
    return false;
}

VmdbError TakeRequirements(VmdbCtx* context, const std::string& out, const std::string& answer) {
    XdrMessage<GHIAutologonRequirements> message;
    if (!IsReadable(&message, answer, xdr_GHIAutologonRequirements)) {
        return answer.empty() ? VMDB_ERROR : VMDB_SUCCESS;
    }
    const GHIAutologonRequirementsV1* const record = message->GHIAutologonRequirements_u.v1;
    return record == nullptr
               ? VMDB_ERROR
               : Vmdb_SetBool(context, out + "passwordRequired", record->passwordRequired != 0);
}

VmdbError TakeAutologon(VmdbCtx* context, const std::string& out, const std::string& answer) {
    XdrMessage<GHIAutologonQuery> message;
    if (!IsReadable(&message, answer, xdr_GHIAutologonQuery)) {
        return answer.empty() ? VMDB_ERROR : VMDB_SUCCESS;
    }
    const GHIAutologonQueryV1* const record = message->GHIAutologonQuery_u.v1;
    if (record == nullptr) {
        return VMDB_ERROR;
    }
    VMDB_TRY(Vmdb_SetBool(context, out + "enabled", record->enabled != 0));
    return QEVVmdbCbSetUtf8(context, out + "username", record->userName);
}

VmdbError TakeHash(VmdbCtx* context, const std::string& out, const std::string& answer) {
    XdrMessage<GHIGetExecInfoHashReply> message;
    const GHIGetExecInfoHashReplyV1* const record =
        IsReadable(&message, answer, xdr_GHIGetExecInfoHashReply)
            ? message->GHIGetExecInfoHashReply_u.v1
            : nullptr;
    return record == nullptr ? VMDB_ERROR
                             : QEVVmdbCbSetUtf8(context, out + "execHash", record->hash);
}

VmdbError TakeHandler(VmdbCtx* context, const std::string& array,
                      const GHIBinaryHandlersDetails& handler) {
    std::string element;
    VMDB_TRY(QEVVmdb_NewElement(context, array, &element));
    VMDB_TRY(QEVVmdbCbSetUtf8(context, element + "handlerType", handler.suffix));
    VMDB_TRY(QEVVmdbCbSetUtf8(context, element + "mimetype", handler.mimeType));
    VMDB_TRY(QEVVmdbCbSetUtf8(context, element + "UTI", handler.uti));
    VMDB_TRY(QEVVmdbCbSetUtf8(context, element + "friendlyName", handler.friendlyName));
    for (const auto& action : std::span(handler.actions.actions_val, handler.actions.actions_len)) {
        std::string path;
        VMDB_TRY(QEVVmdb_NewElement(context, element + "actionURIs", &path));
        VMDB_TRY(QEVVmdbCbSetUtf8(context, path + "verb", action.verb));
        VMDB_TRY(QEVVmdbCbSetUtf8(context, path + "actionURI", action.actionURI));
    }
    return VMDB_SUCCESS;
}

VmdbError TakeHandlers(VmdbCtx* context, const std::string& out, const std::string& answer) {
    XdrMessage<GHIBinaryHandlers> message;
    if (!IsReadable(&message, answer, xdr_GHIBinaryHandlers)) {
        return answer.empty() ? VMDB_ERROR : VMDB_SUCCESS;
    }
    const GHIBinaryHandlersList* const list = message->GHIBinaryHandlers_u.v1;
    if (list == nullptr) {
        return VMDB_ERROR;
    }
    for (const auto& handler :
         std::span(list->handlers.handlers_val, list->handlers.handlers_len)) {
        VMDB_TRY(TakeHandler(context, out + "handlers", handler));
    }
    return VMDB_SUCCESS;
}

VmdbError TakeFileInfo(VmdbCtx* context, const std::string& out, const std::string& answer) {
    const std::optional<GuestFileInfo> info = GuestFileInfo_ParseReply(answer);
    if (!info) {
        GUEST_LOG("%s: Unable to parse arguments.\n", "QEVVmdbGuestBinaryInfoCB");
        return VMDB_ERROR;
    }
    VMDB_TRY(QEVVmdbCbSetUtf8(context, out + "name", info->name));
    for (const GuestFileInfo::Icon& icon : info->icons) {
        std::string element;
        VMDB_TRY(QEVVmdb_NewElement(context, out + "icon", &element));
        VMDB_TRY(Vmdb_SetUint(context, element + "width", icon.width));
        VMDB_TRY(Vmdb_SetUint(context, element + "height", icon.height));
        VMDB_TRY(Vmdb_SetUint(context, element + "size", static_cast<uint32_t>(icon.bgra.size())));
        VMDB_TRY(Vmdb_SetBinary(context, element + "bgraData", icon.bgra));
    }
    return VMDB_SUCCESS;
}

// ---- The start menu ----------------------------------------------------------------------------

// The guest opens the menu and tells how many items it has; then each is asked for.
struct LaunchMenu {
    QEVVmdbCommand command;
    uint32_t maxItems;
    uint32_t handle = 0;
    uint32_t count = 0;
    uint32_t answered = 0;
    VmdbError result = VMDB_SUCCESS;  // of the last item
};

void CloseMenu(const LaunchMenu& menu) {
    GuestRpc_SendTCLOMsg(kUser, Str_AsprintfOrPanic("unity.launchmenu.close %d", menu.handle));
}

void QEVVmdbLaunchMenuDone(const LaunchMenu& menu, VmdbError result, const char* error) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context != nullptr && Vmdb_SetCurrentPath(context.get(), menu.command.Element()) >= 0) {
        QEVVmdbCmdSetStatus(context.get(), {.result = result, .error = error});
    }
}

// The item's name, its flags, its path, and perhaps its name in the user's language, each with a
// NUL.
VmdbError AddItem(VmdbCtx* context, const std::string& out, std::string_view answer) {
    std::string_view parts[4];
    size_t count = 0;
    while (count < std::size(parts) && answer.find('\0') != std::string_view::npos) {
        parts[count++] = answer.substr(0, answer.find('\0'));
        answer.remove_prefix(answer.find('\0') + 1);
    }
    uint32_t flags;
    if (count < 3 || !StrUtil_ParseUint32(&flags, std::string(parts[1]))) {
        return VMDB_ERROR;
    }
    std::string element;
    VMDB_TRY(QEVVmdb_NewElement(context, out + "children", &element));
    VMDB_TRY(QEVVmdbCbSetUtf8(context, element + "item", parts[0]));
    VMDB_TRY(Vmdb_SetBool(context, element + "folder", flags == 1));
    VMDB_TRY(QEVVmdbCbSetUtf8(context, element + "path", parts[2]));
    return QEVVmdbCbSetUtf8(context, element + "itemLocalName", parts[3]);
}

void OnMenuItem(void* data, const GuestRpcAnswer& answer) {
    auto* const menu = static_cast<LaunchMenu*>(data);
    menu->result = VMDB_ERROR;
    if (answer.Succeeded() && QEVVmdb_Publish("QEVVmdbGuestLaunchMenuCB", [&](VmdbCtx* context) {
            return AddItem(context, menu->command.op + menu->command.name + "/out/", answer.text);
        })) {
        menu->result = VMDB_SUCCESS;
    }
    if (++menu->answered == menu->count) {
        const std::unique_ptr<LaunchMenu> last(menu);
        CloseMenu(*menu);
        QEVVmdbLaunchMenuDone(*menu, menu->result, "");
    }
}

void OnMenuOpened(void* data, const GuestRpcAnswer& answer) {
    std::unique_ptr<LaunchMenu> menu(static_cast<LaunchMenu*>(data));
    size_t position = 0;
    if (!answer.Succeeded()) {
        return QEVVmdbLaunchMenuDone(*menu, VMDB_ERROR, "Rpc to get the item count failed");
    }
    if (!StrUtil_NextTokenUint32(&menu->handle, &position, answer.text, " ")) {
        return QEVVmdbLaunchMenuDone(*menu, VMDB_ERROR, "Could not retrieve the menu tree handle");
    }
    if (!StrUtil_NextTokenUint32(&menu->count, &position, answer.text, " ")) {
        CloseMenu(*menu);
        return QEVVmdbLaunchMenuDone(*menu, VMDB_ERROR, "Could not retrieve the menu item count");
    }
    if (menu->count > menu->maxItems) {
        GUEST_LOG("%s: Maximum number of menu items exceeded, limiting %u to %u.\n",
                  "ToolsGetLaunchMenuCB", menu->count, menu->maxItems);
        menu->count = menu->maxItems;
    }
    const uint32_t wanted = std::exchange(menu->count, 0);
    while (menu->count < wanted &&
           GuestRpc_SendTCLOMsg(
               kUser,
               Str_AsprintfOrPanic("unity.launchmenu.get.item %d %d", menu->handle, menu->count),
               kTimeoutUs, OnMenuItem, menu.get()) != 0) {
        ++menu->count;
    }
    if (menu->count != 0) {
        static_cast<void>(menu.release());  // the last item's answer frees it
        return;
    }
    CloseMenu(*menu);
    QEVVmdbLaunchMenuDone(*menu, wanted == 0 ? VMDB_SUCCESS : VMDB_ERROR, "");
}

VmdbError OpenLaunchMenu(VmdbCtx* context, const QEVVmdbCommand& command) {
    constexpr int32_t kMostItems = 4'000;  // below what guest RPC queues for the tools
    QEVVmdbArguments in(context, command.Argument(""));
    const std::string key = in.NeedText("key");
    const auto flags = static_cast<uint32_t>(in.Int("flags"));
    const int32_t maxItems = in.Int("maxItems");
    if (in.error < 0) {
        return in.error;
    }
    std::string message = "unity.launchmenu.open " + key;
    message += '\0';
    message += std::to_string(flags);
    auto menu = std::make_unique<LaunchMenu>(
        LaunchMenu{.command = command,
                   .maxItems = static_cast<uint32_t>(std::clamp(maxItems, 0, kMostItems))});
    if (GuestRpc_SendTCLOMsg(kUser, message, kTimeoutUs, OnMenuOpened, menu.get()) == 0) {
        return VMDB_ERROR;
    }
    static_cast<void>(menu.release());
    return VMDB_SUCCESS;
}

// ---- The commands ------------------------------------------------------------------------------

struct GHICommand {
    const char* name;
    const char* guestCommand;
    BuildFn build = nullptr;  // null: there are no arguments
    QEVVmdbResultFn result = nullptr;
    const char* application = kUser;
};
constexpr GHICommand kCommands[] = {
    {"getGuestFileInfo", "unity.get.binary.info", AddText<kPath>, TakeFileInfo},
    {"getGuestHandlers", "unity.get.binary.handlers", AddText<kPath>, TakeHandlers},
    {"openGuestFile", "unity.shell.open", AddText<kFileName>},
    {"guestShellAction", "ghi.guest.shell.action", ShellAction},
    {"setGuestHandler", "ghi.guest.handler.set", SetHandler},
    {"restoreDefaultGuestHandler", "ghi.guest.handler.restoreDefault", RestoreHandler},
    {"setOutlookTempFolder", "ghi.guest.outlook.set.tempFolder", SetOutlookFolder},
    {"restoreOutlookTempFolder", "ghi.guest.outlook.restore.tempFolder"},
    {"setFocusedWindow", "ghi.guest.setFocusedWindow", SetFocusedWindow},
    {"getExecInfoHash", "ghi.guest.getExecInfoHash", GetExecHash, TakeHash},
    {"trayIconSendEvent", "ghi.guest.trayIcon.sendEvent", SendTrayEvent},
    {"trayIconStartUpdates", "ghi.guest.trayIcon.startUpdates", ClearTray},
    {"trayIconStopUpdates", "ghi.guest.trayIcon.stopUpates", ClearTray},  // as the tools spell it
    {"autologonRequirements", "ghi.guest.autologon.requirements", nullptr, TakeRequirements,
     kService},
    {"autologonSet", "ghi.guest.autologon.set", SetAutologon, nullptr, kService},
    {"autologonQuery", "ghi.guest.autologon.query", nullptr, TakeAutologon, kService},
    {"autologonClear", "ghi.guest.autologon.clear", nullptr, nullptr, kService},
    {"toggleStartUI", "ghi.guest.toggleStartUI"},
    {"setDisplayScaling", "ghi.guest.setDisplayScaling", SetScaling},
};

VmdbError Run(VmdbCtx* context, const QEVVmdbCommand& command) {
    if (command.name == "getGuestLaunchMenu") {
        return OpenLaunchMenu(context, command);
    }
    const auto* const row = std::ranges::find(kCommands, command.name, &GHICommand::name);
    if (row == std::end(kCommands)) {
        return VMDB_NOT_IMPLEMENTED;
    }
    std::string message = row->guestCommand;
    if (row->build != nullptr) {
        QEVVmdbArguments in(context, command.Argument(""));
        VMDB_TRY(row->build(&in, &message));
    }
    const VmdbError error =
        QEVVmdb_SendGuestCommand(command, row->application, message, row->result);
    explicit_bzero(message.data(), message.size());  // it may hold a password
    return error;
}

}  // namespace

void QEVVmdbCbGHIntegrationCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, Run);
}
