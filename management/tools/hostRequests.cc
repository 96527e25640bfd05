// What the host asks of the guest's tools for its screens and its desktop.
#include <algorithm>
#include <memory>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "management/tools/toolsInt.h"
#include "mks/role/local/mksRoleLocal.h"
#include "qev/calls/sharedFolders.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/guestCaps.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

namespace {

constexpr char kService[] = "toolbox";
constexpr char kUser[] = "toolbox-dnd";
constexpr uint64_t kTimeoutUs = 60'000'000;
constexpr size_t kMaxMessage = 4'096;  // that the tools take of a list

using GuestCaps = ToolsFields::GuestCapabilities;

bool HasAnnounced(bool GuestCaps::*capability) {
    const RecLockScope lock(Device_GetDefaultLock());
    return toolsState.device != nullptr &&
           Tools_GetFields(toolsState.device)->guestCaps.*capability;
}

// ---- Displays ----------------------------------------------------------------------------------

struct DisplayRequest {
    ToolsDisplayDoneFn done;
    void* data;
};

void OnDisplayDone(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<DisplayRequest> request(static_cast<DisplayRequest*>(data));
    if (request->done != nullptr) {
        request->done(request->data, answer.Succeeded());
    }
}

const char* ToolsGetResolutionChannel() {
    const RecLockScope lock(Device_GetDefaultLock());
    const ToolsServers& servers = toolsState.resolutionServers;
    return !servers.user && (servers.service || GuestOS_IsWindows(GuestOS_GetId())) ? kService
                                                                                    : kUser;
}

void RefuseDisplays(const char* reason, ToolsDisplayDoneFn done, void* data) {
    Log("%s", reason);
    if (done != nullptr) {
        done(data, false);
    }
}

void SendDisplayMessage(const std::string& message, ToolsDisplayDoneFn done, void* data) {
    Log("%s: Sending rpcMsg = %s\n", "ToolsSendDisplayMessage", message.c_str());
    auto request = std::make_unique<DisplayRequest>(DisplayRequest{done, data});
    if (message.size() < kMaxMessage &&
        GuestRpc_SendTCLOMsg(ToolsGetResolutionChannel(), message, kTimeoutUs, OnDisplayDone,
                             request.get()) != 0) {
        static_cast<void>(request.release());
    } else if (done != nullptr) {
        done(data, false);
    }
}

// ---- Requests of the user interface ------------------------------------------------------------

struct GHIRequest {
    uint32_t channel;
    uint32_t id;
};

void ToolsGHIRequestDone(void* data, const GuestRpcAnswer& answer) {
    enum Result : uint32_t { SUCCESS = 0, REFUSED = 1, FAILED = 2 };
    const std::unique_ptr<GHIRequest> request(static_cast<GHIRequest*>(data));
    const uint32_t result = answer.flags != GUESTRPC_ANSWERED ? FAILED
                            : answer.status == GUESTRPC_OK    ? SUCCESS
                                                              : REFUSED;
    MKSRole_SendControlMsg(
        request->channel, request->id, result,
        {reinterpret_cast<const uint8_t*>(answer.text.data()), answer.text.size()});
}

// ---- Shell folders -----------------------------------------------------------------------------

GuestRpcMessageId shellFolderMessage = 0;  // that the guest hasn't answered

// The user's folders and, of each that is redirected, the shared folder that stands for it.
std::string ListShellFolders(VmdbCtx* context) {
    constexpr char kPath[] = "qev/cfgState/val/hgfsUsability/redirectShellFolder/#";
    const bool shares = QEVVmdb_GetHgfsServerEnabled().value_or(false);
    std::string list;
    std::string next = kPath;
    while (Vmdb_GetNextSibling(context, next, &next) == VMDB_SUCCESS) {
        bool enabled = false;
        std::string name;
        if (Vmdb_GetBool(context, next + "enabled", &enabled) < 0 ||
            Vmdb_Get(context, next + "name", &name) < 0 || name.empty()) {
            continue;
        }
        const std::vector<std::string> folders =
            shares && enabled ? HgfsSharePolicy_GetSharesWithTag(name) : std::vector<std::string>();
        list += folders.empty() ? Str_AsprintfOrPanic(" %s %d", name.c_str(), 0)
                                : Str_AsprintfOrPanic(" %s %d %zu %s", name.c_str(), 1,
                                                      folders[0].size(), folders[0].c_str());
    }
    return list;
}

uint32_t consoleConnections = 0;

}  // namespace

void Tools_SetGuestResolution(int32_t width, int32_t height, ToolsDisplayDoneFn done, void* data) {
    SendDisplayMessage(Str_AsprintfOrPanic("Resolution_Set %d %d", width, height), done, data);
}

void ToolsSetDisplayTopology(std::span<const GuestDisplayRect> displays, ToolsDisplayDoneFn done,
                             void* data) {
    if (!HasAnnounced(&GuestCaps::displayTopologySet)) {
        return RefuseDisplays("Guest does not support display topology set. Ignoring.\n", done,
                              data);
    }
    const bool hasNegative = std::ranges::any_of(displays, [](const GuestDisplayRect& display) {
        return display.left < 0 || display.top < 0;
    });
    if (hasNegative && !HasAnnounced(&GuestCaps::displayGlobalOffset)) {
        return RefuseDisplays(
            "Guest display does not support global offset capability, and the new display topology "
            "contains a display with a negative offset.\n",
            done, data);
    }
    std::string message = "DisplayTopology_Set " + std::to_string(displays.size());
    for (const GuestDisplayRect& display : displays) {
        message += Str_AsprintfOrPanic(" , %d %d %d %d", display.left, display.top,
                                       display.right - display.left, display.bottom - display.top);
    }
    SendDisplayMessage(message, done, data);
}

void ToolsSetDisplayTopologyModes(int32_t monitor, int32_t mode,
                                  std::span<const GuestDisplayRect> displays,
                                  ToolsDisplayDoneFn done, void* data) {
    if (!HasAnnounced(&GuestCaps::displayTopologyModesSet)) {
        return RefuseDisplays("Guest does not support display topology mode set. Ignoring.\n", done,
                              data);
    }
    std::string message =
        Str_AsprintfOrPanic("DisplayTopologyModes_Set %zu %d %d", displays.size(), monitor, mode);
    for (const GuestDisplayRect& display : displays) {
        message += Str_AsprintfOrPanic(" , %d %d", display.right - display.left,
                                       display.bottom - display.top);
    }
    SendDisplayMessage(message, done, data);
}

void Tools_GHIRequest(uint32_t channel, uint32_t id, std::string_view name,
                      std::span<const uint8_t> data) {
    constexpr const char* kApplications[] = {kUser, kService};
    constexpr uint32_t kUnknownChannel = 3;
    if (channel >= std::size(kApplications)) {
        Warning("%s: unknown channel %u\n", __func__, channel);
        return MKSRole_SendControlMsg(channel, id, kUnknownChannel, {});
    }
    std::string message(name);
    if (!data.empty()) {
        message += ' ';
        message.append(data.begin(), data.end());
    }
    auto* const request = new GHIRequest{channel, id};
    if (GuestRpc_SendTCLOMsg(kApplications[channel], message, kTimeoutUs, ToolsGHIRequestDone,
                             request) == 0) {
        ToolsGHIRequestDone(request, {.flags = GUESTRPC_NOT_SENT});
    }
}

void ToolsRequestUnityUpdate(bool incremental) {
    const bool isSupported = HasAnnounced(&GuestCaps::unity);
    if (!isSupported || Tools_GetRunningStatus() == TOOLS_NOT_RUNNING) {
        Warning("%s: Trying to request a unity update when Tools %s.\n", __func__,
                isSupported ? "is not running" : "does not support unity");
        return;
    }
    const auto done = [](void* wasIncremental, const GuestRpcAnswer& answer) {
        if (Tools_GetRunningStatus() == TOOLS_NOT_RUNNING) {
            return;
        }
        if (answer.Succeeded() && !answer.text.empty()) {
            Tools_PublishUnityUpdate(answer.text);
        } else if (answer.flags == GUESTRPC_ANSWERED && answer.status != GUESTRPC_OK) {
            Warning("Callback failed: (rpcStatus:%d result:%s).\n", answer.flags,
                    answer.text.c_str());
            if (wasIncremental != nullptr) {
                ToolsRequestUnityUpdate(false);
            }
        }
    };
    GuestRpc_SendTCLOMsg(kUser,
                         incremental ? "unity.get.update.incremental" : "unity.get.update.full",
                         kTimeoutUs, done, incremental ? &toolsState : nullptr);
}

void Tools_SetSpecialGuestShellFolders() {
    std::string folders;
    QEVVmdb_Publish("Tools_SetSpecialGuestShellFolders", [&](VmdbCtx* context) {
        folders = ListShellFolders(context);
        return VMDB_SUCCESS;
    });
    if (!folders.empty()) {
        GuestRpc_CancelTCLOMsg(std::exchange(shellFolderMessage, 0));
        shellFolderMessage = GuestRpc_SendTCLOMsg(kUser, "hgfsusability.redirectshell" + folders);
    }
}

// The guest locks its desktop when nobody sees it any more.
void Tools_SetConsoleConnectionCount(uint32_t count) {
    constexpr uint64_t kLockTimeoutUs = 5'000'000;
    const uint32_t before = std::exchange(consoleConnections, count);
    if (before != 0 && count == 0 && toolsState.locksDesktop &&
        ConfigDB_GetBool(false, "tools.guest.desktop.autolock")) {
        GuestRpc_SendTCLOMsg(kUser, "Autolock_Desktop", kLockTimeoutUs);
    }
}
