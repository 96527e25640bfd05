// What the guest asks for its desktop, which the user interface can show as part of the host's:
// windows, tray icons, menus and actions. The messages are those of guestMessages.x.
//
// They go to the user interface twice: as they are over the connection of the screens, and into the
// tree database, from where its clients take and remove them. Without a user interface nothing is
// stored, and neither is what exceeds a limit.
#include <algorithm>
#include <memory>
#include <span>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/toolsInt.h"
#include "mks/role/local/mksRoleLocal.h"
#include "qev/calls/automation.h"
#include "qev/vmdb/guestIntegration.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

namespace {

// ---- The user interface ------------------------------------------------------------------------

// The kinds of messages as the user interface knows them.
enum ForwardKind : uint32_t {
    FORWARD_UNITY_UPDATE = 0,
    FORWARD_OPERATION = 1,
    FORWARD_TRAY_ICON = 2,
    FORWARD_CONTENTS_START = 3,
    FORWARD_CONTENTS_CHUNK = 4,
    FORWARD_CONTENTS_END = 5,
    FORWARD_SHELL_ACTION = 11,
    FORWARD_LAUNCH_MENU = 12,
};

std::span<const uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

void Forward(ForwardKind kind, std::string_view message) {
    MKSRole_SendControlData(kind, Bytes(message));
}

constexpr int32_t kMaxElements = 256;  // of an array

// Whether one more element may be stored in an array that clients empty.
bool HasRoom(const char* array) {
    int32_t count = 0;
    return QEVVmdb_GetNumConnections("ui") != 0 &&
           QEVVmdb_Publish(
               "GuestRequests",
               [&](VmdbCtx* context) { return Vmdb_CountArrayElements(context, array, &count); }) &&
           count < kMaxElements;
}

constexpr char kNoParameters[] = "Invalid parameters";
constexpr char kNoData[] = "Invalid data";
constexpr char kUnreadable[] = "Error deserializing data";

// Reads a message of version 1; refuses what has no record. The names of a union's parts follow
// from its own.
#define READ_MESSAGE(name, arguments, reply, record)    \
    XdrMessage<name> record##Message;                   \
    const name##V1* record = nullptr;                   \
    if (!record##Message.Read(arguments, xdr_##name)) { \
        return ToolsRefuse(reply, kUnreadable);         \
    }                                                   \
    record = record##Message->name##_u.v1;              \
    if (record == nullptr) {                            \
        return ToolsRefuse(reply, kNoData);             \
    }

// ---- Windows -----------------------------------------------------------------------------------

bool TakeUnityUpdate(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, "Empty update buffer");
    }
    Tools_PublishUnityUpdate(arguments);
    return true;
}

bool TakeOperationRequest(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    READ_MESSAGE(UnityRequestOperation, arguments, reply, request);
    const bool ok =
        !HasRoom("qev/unity/unityRequestOperation/#") ||
        QEVVmdb_RequestUnityOperation(static_cast<uint32_t>(request->sequence),
                                      static_cast<uint32_t>(request->windowId),
                                      static_cast<UnityOperation>(request->details.operation));
    Forward(FORWARD_OPERATION, arguments);
    return ok || ToolsRefuse(reply, "Error updating VMDB");
}

bool TakeOperationAck(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                      std::string* reply) {
    return !arguments.empty() || ToolsRefuse(reply, kNoParameters);
}

// A window's picture, which comes in pieces.
constexpr uint32_t kMaxImageBytes = 128 << 20;  // also of all that clients haven't taken yet
struct WindowContents {
    uint32_t windowId = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t length = 0;
    uint32_t nextChunk = 0;
    std::vector<uint8_t> image;  // grows to `length`
    bool isOpen = false;
};
WindowContents assembly;      // guarded by the default device lock
uint64_t publishedBytes = 0;  // since the array was last empty

// Forgets the count when clients have taken all pictures.
bool MayPublish(size_t size) {
    int32_t count = 0;
    QEVVmdb_Publish("GuestRequests", [&](VmdbCtx* context) {
        return Vmdb_CountArrayElements(context, "qev/unity/windowContents/#", &count);
    });
    publishedBytes = count == 0 ? 0 : publishedBytes;
    if (!HasRoom("qev/unity/windowContents/#") || publishedBytes + size > kMaxImageBytes) {
        return false;
    }
    publishedBytes += size;
    return true;
}

bool StartContents(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                   std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    Forward(FORWARD_CONTENTS_START, arguments);
    READ_MESSAGE(UnityWindowContentsStart, arguments, reply, start);
    if (start->width == 0 && start->height == 0) {
        return !MayPublish(0) || QEVVmdb_AddWindowContents(start->windowId, 0, 0, {});
    }
    if (start->imageLength == 0) {
        return ToolsRefuse(reply, "Image length is zero");
    }
    if (start->imageLength > kMaxImageBytes) {
        return ToolsRefuse(reply, "Maximum image size exceeded");
    }
    assembly = {.windowId = start->windowId,
                .width = start->width,
                .height = start->height,
                .length = start->imageLength,
                .isOpen = true};
    return true;
}

bool TakeContents(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    Forward(FORWARD_CONTENTS_CHUNK, arguments);
    READ_MESSAGE(UnityWindowContentsChunk, arguments, reply, chunk);
    const std::span<const char> data(chunk->data.data_val, chunk->data.data_len);
    if (data.empty()) {
        return ToolsRefuse(reply, kNoData);
    }
    if (chunk->windowId != assembly.windowId) {
        return ToolsRefuse(reply, "Mismatched window ID");
    }
    if (chunk->number != assembly.nextChunk) {
        return ToolsRefuse(reply, "Mismatched chunk");
    }
    if (!assembly.isOpen) {
        return ToolsRefuse(reply, "No image buffer");
    }
    if (data.size() > assembly.length - assembly.image.size()) {
        return ToolsRefuse(reply, "Out of space");
    }
    assembly.image.insert(assembly.image.end(), data.begin(), data.end());
    ++assembly.nextChunk;
    return true;
}

bool EndContents(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                 std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    Forward(FORWARD_CONTENTS_END, arguments);
    READ_MESSAGE(UnityWindowContentsEnd, arguments, reply, end);
    if (end->windowId != assembly.windowId) {
        return ToolsRefuse(reply, "Mismatched window ID");
    }
    if (!assembly.isOpen) {
        return ToolsRefuse(reply, "No window contents");
    }
    if (assembly.image.size() != assembly.length) {
        return ToolsRefuse(reply, "Incomplete window contents");
    }
    const WindowContents contents = std::exchange(assembly, {});
    if (MayPublish(contents.image.size())) {
        QEVVmdb_AddWindowContents(contents.windowId, contents.width, contents.height,
                                  contents.image);
    }
    return true;
}

bool TakeUnityActive(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    XdrMessage<UnityActive> message;
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    if (!message.Read(arguments, xdr_UnityActive)) {
        GUEST_WARNING("%s: Error deserializing data\n", "ToolsRpcUnityActive");
        return ToolsRefuse(reply, "Unable to deserialize data");
    }
    const bool active = message->UnityActive_u.active != 0;
    if (!QEVVmdb_Publish("ToolsRpcUnityActive", [&](VmdbCtx* context) {
            return Vmdb_SetBool(context, "qev/guestTools/currentStatus/unityActive", active);
        })) {
        return ToolsRefuse(reply, "Unable to set Vmdb variable");
    }
    Tools_RunOnMainThread([active] { VMAutomation_UnityStateCallback(active); });
    return true;
}

bool TellShowTaskbar(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    bool show = false;
    if (!QEVVmdb_Publish("ToolsRpcShowTaskbar", [&](VmdbCtx* context) {
            return Vmdb_GetBool(context, "qev/cfgState/val/unity/showTaskbar", &show);
        })) {
        return ToolsRefuse(reply, "error reading from VMDB");
    }
    *reply = show ? "1" : "0";
    return true;
}

// ---- Menu, tray, handlers ----------------------------------------------------------------------

bool TakeTrayIcon(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    Forward(FORWARD_TRAY_ICON, arguments);
    READ_MESSAGE(GHITrayIcon, arguments, reply, update);
    QEVVmdbTrayIcon icon = {.id = update->id};
    if ((update->flags & TRAY_ICON_HAS_IMAGE) != 0) {
        icon.image = {update->width, update->height,
                      Bytes({update->png.png_val, update->png.png_len})};
    }
    if ((update->flags & TRAY_ICON_HAS_TOOLTIP) != 0) {
        icon.tooltip = update->tooltip;
    }
    if ((update->flags & TRAY_ICON_HAS_BLACKLIST_KEY) != 0) {
        icon.blacklistKey = update->blacklistKey;
    }
    const bool ok = update->op == TRAY_ICON_ADD      ? QEVVmdb_AddTrayIcon(icon)
                    : update->op == TRAY_ICON_UPDATE ? QEVVmdb_UpdateTrayIcon(icon)
                    : update->op == TRAY_ICON_DELETE ? QEVVmdb_DeleteTrayIcon(icon.id)
                                                     : false;
    return ok || ToolsRefuse(reply, "VMDB update failed");
}

bool TakeLaunchMenuChange(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    Forward(FORWARD_LAUNCH_MENU, arguments);
    std::vector<std::string> keys;
    if (!arguments.empty()) {
        XdrMessage<GHIStartMenuChanged> message;
        if (!message.Read(arguments, xdr_GHIStartMenuChanged) ||
            message->GHIStartMenuChanged_u.v1 == nullptr) {
            return ToolsRefuse(reply, kUnreadable);
        }
        const auto& list = message->GHIStartMenuChanged_u.v1->keys;
        keys.assign(list.keys_val, list.keys_val + list.keys_len);
    }
    return QEVVmdb_SetLaunchMenuChange(keys) || ToolsRefuse(reply, "Failed to set VMDB");
}

bool AreTexts(std::initializer_list<const char*> texts) {
    return std::ranges::all_of(texts,
                               [](const char* text) { return Unicode_IsValidUTF8String(text); });
}

// The element of an array in which a node has this value, or the path of a new one.
VmdbError FindOrAdd(VmdbCtx* context, const std::string& array, const char* node, const char* value,
                    std::string* element, bool* found) {
    std::string next = array + "/#";
    *found = false;
    while (Vmdb_GetNextSibling(context, next, &next) == VMDB_SUCCESS) {
        std::string known;
        if (Vmdb_Get(context, next + node, &known) >= 0 && known == value) {
            *element = next;
            *found = true;
            return VMDB_SUCCESS;
        }
    }
    const VmdbError error = Vmdb_NewArrayIndex(context, array + "/#", element);
    *element += element->ends_with('/') ? "" : "/";
    return error < 0 ? error : Vmdb_Set(context, *element + node, std::string_view(value));
}

bool TakeProtocolHandlers(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    constexpr char kFailed[] = "Error updating Vmdb";
    constexpr char kPath[] = "qev/ghIntegration/protocolHandlers";
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    XdrMessage<GHIProtocolHandlerList> message;
    if (!message.Read(arguments, xdr_GHIProtocolHandlerList)) {
        return ToolsRefuse(reply, kFailed);
    }
    const auto& list = message->handlers;
    for (const GHIProtocolHandlerDetails& handler :
         std::span(list.handlers_val, list.handlers_len)) {
        if (!HasRoom("qev/ghIntegration/protocolHandlers/#")) {
            break;
        }
        const bool ok =
            AreTexts({handler.schemeName, handler.actionURI, handler.executablePath}) &&
            QEVVmdb_Publish("ToolsRpcProtocolHandlers", [&](VmdbCtx* context) {
                std::string scheme;
                std::string action;
                bool found = false;
                VmdbError error =
                    FindOrAdd(context, kPath, "schemeName", handler.schemeName, &scheme, &found);
                int32_t actions = 0;
                if (error >= 0) {
                    error = Vmdb_CountArrayElements(context, scheme + "handlerList/#", &actions);
                }
                if (error < 0 || actions >= kMaxElements) {
                    return error;
                }
                error = FindOrAdd(context, scheme + "handlerList", "handlerActionURI",
                                  handler.actionURI, &action, &found);
                return error < 0 || found ? error
                                          : Vmdb_Set(context, action + "handlerExecutablePath",
                                                     std::string_view(handler.executablePath));
            });
        if (!ok) {
            return ToolsRefuse(reply, kFailed);
        }
    }
    return true;
}

bool TakeShellAction(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    constexpr char kArray[] = "qev/ghIntegration/hostShellActions/#";
    if (arguments.empty()) {
        return ToolsRefuse(reply, kNoParameters);
    }
    if (!ConfigDB_GetBool(false, "proxyApps.publishToGuest")) {
        return ToolsRefuse(reply, "proxyApps.publishToGuest is disabled");
    }
    Forward(FORWARD_SHELL_ACTION, arguments);
    XdrMessage<GHIShellAction> message;
    const GHIShellActionV1* const action =
        message.Read(arguments, xdr_GHIShellAction) ? message->GHIShellAction_u.v1 : nullptr;
    if (action == nullptr || !AreTexts({action->actionURI, action->targetURI}) ||
        !HasRoom(kArray)) {
        return true;
    }
    return QEVVmdb_Publish(
               "ToolsRpcShellAction",
               [&](VmdbCtx* context) {
                   std::string element;
                   VmdbError error = Vmdb_NewArrayIndex(context, kArray, &element);
                   const auto set = [&](const std::string& path, const char* text) {
                       error = error < 0 ? error : Vmdb_Set(context, path, std::string_view(text));
                   };
                   element += element.ends_with('/') ? "" : "/";
                   set(element + "actionURI", action->actionURI);
                   set(element + "targetURI", action->targetURI);
                   const auto& list = action->locations;
                   for (u_int i = 0; i < list.locations_len; ++i) {
                       if (Unicode_IsValidUTF8String(list.locations_val[i])) {
                           set(element + "locationURIs/#" + std::to_string(i) + "/locationURI",
                               list.locations_val[i]);
                       }
                   }
                   return error;
               }) ||
           ToolsRefuse(reply, "Error updating VMDB");
}

bool ShowWirelessConfig(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    constexpr char kPath[] = "qev/wirelessIcon/iconClicked";
    return QEVVmdb_Publish("QEVVmdb_ShowWirelessConfig",
                           [&](VmdbCtx* context) {
                               int32_t clicks = 0;
                               const VmdbError error = Vmdb_GetInt(context, kPath, &clicks);
                               return error < 0 ? error : Vmdb_SetInt(context, kPath, clicks + 1);
                           }) ||
           ToolsRefuse(reply, "Failed to set VMDB");
}

// No screen of the guest has a port that it could reach itself.
bool TellVncPortToken(void*, const GuestRpcChannelInfo&, std::string_view, std::string*) {
    return true;
}

// ---- Customisation -----------------------------------------------------------------------------

using Fields = ToolsFields;

// "CODE, text"
bool IsFailMessage(std::string_view message) {
    size_t position = 0;
    int32_t code;
    return StrUtil_NextTokenInt32(&code, &position, message, ", ");
}

bool TakeCustomizationState(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                            std::string* reply) {
    constexpr std::pair<std::string_view, Fields::GuestCustomizationState> kStates[] = {
        {"running", Fields::GUEST_CUSTOMIZATION_RUNNING},
        {"performed", Fields::GUEST_CUSTOMIZATION_PERFORMED},
        {"acquiring_networks", Fields::GUEST_CUSTOMIZATION_ACQUIRING_NETWORKS},
        {"done", Fields::GUEST_CUSTOMIZATION_DONE},
        {"fail", Fields::GUEST_CUSTOMIZATION_FAIL},
    };
    if (!Unicode_IsValidUTF8String(arguments)) {
        return ToolsRefuse(reply, "non-UTF8 args");
    }
    if (arguments.find('\0') != std::string_view::npos) {
        return ToolsRefuse(reply, "non-string data");
    }
    if (arguments.empty()) {
        return ToolsRefuse(reply, "empty args");
    }
    size_t position = 0;
    const std::optional<std::string> name = StrUtil_NextToken(&position, arguments, " ");
    if (!name) {
        return ToolsRefuse(reply, "must specify state");
    }
    const auto* const state =
        std::ranges::find(kStates, std::string_view(*name),
                          &std::pair<std::string_view, Fields::GuestCustomizationState>::first);
    if (state == std::end(kStates)) {
        GUEST_WARNING("%s: Invalid state: %s\n", "ToolsRpcGuestCustomizationUpdateState",
                      name->c_str());
        return ToolsRefuse(reply, "invalid state");
    }
    std::optional<std::string> message;
    const size_t start = std::min(arguments.find_first_not_of(' ', position), arguments.size());
    if (state->second == Fields::GUEST_CUSTOMIZATION_FAIL && start < arguments.size()) {
        message = arguments.substr(start);
        if (!IsFailMessage(*message)) {
            return ToolsRefuse(reply, "invalid failure message");
        }
    }
    Tools_ChangeFields([&](Fields* fields) {
        fields->guestCustomizationStatus.state = state->second;
        fields->guestCustomizationStatus.message = message;
        ++fields->guestCustomizationStatus.updateCount;
        return true;
    });
    *reply = "ok";
    return true;
}

constexpr ToolsCommand kCommands[] = {
    {GUESTRPC_UNITY_PUSH_UPDATE, "unityPushUpdateDisable", "tools.unity.push.update",
     TakeUnityUpdate},
    {GUESTRPC_UNITY_SHOW_TASKBAR, "unityTaskbarDisable", "qev.unity.show.taskbar", TellShowTaskbar},
    {GUESTRPC_GHI_LAUNCH_MENU_CHANGE, "launchMenuChangeDisable", "tools.ghi.launchmenu.change",
     TakeLaunchMenuChange},
    {GUESTRPC_GHI_TRAY_ICON_UPDATE, "trayIconDisable", "ghi.guest.trayIcon.update", TakeTrayIcon},
    {GUESTRPC_UNITY_ACTIVE, "unityActiveDisable", "unity.active", TakeUnityActive},
    {GUESTRPC_WIRELESS_CONFIG_SHOW, "showWirelessConfigDisable", "qev.wireless.config.show",
     ShowWirelessConfig},
    {GUESTRPC_GHI_PROTOCOL_HANDLER_INFO, "setProtocolHandlerInfoDisable",
     "tools.ghi.protocolhandler.info", TakeProtocolHandlers},
    {GUESTRPC_GHI_HOST_SHELL_ACTION, "setHostShellActionDisable", "ghi.host.shell.action",
     TakeShellAction},
    {GUESTRPC_UNITY_OPERATION_REQUEST, "unityInterlockOperationDisable", "unity.operation.request",
     TakeOperationRequest},
    {GUESTRPC_UNITY_OPERATION_ACK, "unityInterlockOperationDisable", "unity.operation.ack",
     TakeOperationAck},
    {GUESTRPC_UNITY_CONTENTS_START, "unityWindowContentsDisable", "unity.window.contents.start",
     StartContents},
    {GUESTRPC_UNITY_CONTENTS_CHUNK, "unityWindowContentsDisable", "unity.window.contents.chunk",
     TakeContents},
    {GUESTRPC_UNITY_CONTENTS_END, "unityWindowContentsDisable", "unity.window.contents.end",
     EndContents},
    {GUESTRPC_VNC_VSOCKET_PORT_TOKEN, "mksVncGetVSocketPortTokenDisable",
     "mks.vnc.getVsocketPortToken", TellVncPortToken},
    {GUESTRPC_CUSTOMIZATION_UPDATE_STATE,
     "guestCustomizationUpdateStateDisable",
     "guestCustomization.update.state",
     TakeCustomizationState,
     {.privilegedOnly = true}},
};

}  // namespace

const std::span<const ToolsCommand> toolsGuestRequestCommands = kCommands;

void Tools_PublishUnityUpdate(std::string_view update) {
    if (HasRoom("qev/unity/unityUpdate/#")) {
        QEVVmdb_AddUnityUpdate(Bytes(update));
    }
    Forward(FORWARD_UNITY_UPDATE, update);
}
