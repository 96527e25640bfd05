// Guest RPC: text commands between the machine and the programs of the guest's tools.
//
// A program in the guest sends a command line, which the owner of the command answers at once. In
// the other direction the machine queues messages for a program, by the name under which it has
// registered ("toolbox": the service, "toolbox-dnd": the process of the user who is logged in); the
// program fetches them one at a time and answers each. management/tools/rpc/guestRpc.h has the
// rest.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// ---- Commands from the guest -------------------------------------------------------------------

// The rows of the command table. A command belongs to one row; the rows are searched in this order.
enum GuestRpcRow : int {
    GUESTRPC_HGFS = 0,
    GUESTRPC_DISK_WIPER_ENABLE = 3,
    GUESTRPC_DISK_SHRINK = 4,
    GUESTRPC_TOOLINSTALL_END = 5,
    GUESTRPC_LOG = 6,
    GUESTRPC_MACHINE_ID_GET = 7,
    GUESTRPC_TOOLINSTALL_IS_IMAGE_INSERTED = 8,
    GUESTRPC_TOOLINSTALL_INSTALLER_ACTIVE = 9,
    GUESTRPC_CAP_HALT_REBOOT = 10,
    GUESTRPC_HALT_REBOOT_STATUS = 11,
    GUESTRPC_SET_VERSION = 12,
    GUESTRPC_SET_VERSION_TYPE = 13,
    GUESTRPC_INFO_GET = 14,
    GUESTRPC_INFO_SET = 15,
    GUESTRPC_UNIFIED_LOOP = 16,
    GUESTRPC_SET_OPTION = 17,
    GUESTRPC_STATE_CHANGE_STATUS = 18,
    GUESTRPC_CAP_STATE_CHANGE = 19,
    GUESTRPC_DND_READY = 20,
    GUESTRPC_DND_ENTER = 21,
    GUESTRPC_DND_DATA_SET = 22,
    GUESTRPC_DND_FEEDBACK = 23,
    GUESTRPC_DND_SET_GUEST_FILE_ROOT = 25,
    GUESTRPC_EDIT_SCRIPTS = 27,
    GUESTRPC_CAP_RESOLUTION_SET = 28,
    GUESTRPC_CAP_RESOLUTION_SERVER = 29,
    GUESTRPC_CAP_RESOLUTION_MIN = 30,
    GUESTRPC_CAP_PRINTER_SET = 31,
    GUESTRPC_CAP_OPEN_URL = 32,
    GUESTRPC_CAP_AUTO_UPGRADE = 33,
    GUESTRPC_PTR_GRAB_NOTIFICATION = 34,
    GUESTRPC_SET_GUEST_INFO = 35,
    GUESTRPC_RUN_PROGRAM_DONE = 36,
    GUESTRPC_CAP_HGFS_SERVER = 37,
    GUESTRPC_EDIT_DEVICES = 38,
    GUESTRPC_AUTO_INSTALL_GET_PARAMS = 39,
    GUESTRPC_CAP_DND_VERSION = 41,
    GUESTRPC_HOST_DND_VERSION = 42,
    GUESTRPC_CAP_COPYPASTE_VERSION = 43,
    GUESTRPC_HOST_COPYPASTE_VERSION = 44,
    GUESTRPC_UPGRADER_SET_GUEST_FILE_ROOT = 45,
    GUESTRPC_MEM_SCHED = 46,
    GUESTRPC_GET_CREDS = 48,
    GUESTRPC_CAP_DISPLAY_TOPOLOGY_SET = 49,
    GUESTRPC_TOOLS_PKG_VERSION = 50,
    GUESTRPC_CAP_UPGRADER_PARAMETERS = 51,
    GUESTRPC_CAP_GUEST_TEMP_DIRECTORY = 52,
    GUESTRPC_CAP_UNITY = 53,
    GUESTRPC_DEPLOY_PKG_UPDATE_STATE = 54,
    GUESTRPC_BACKUP_EVENT_SET = 57,
    GUESTRPC_UNITY_PUSH_UPDATE = 58,
    GUESTRPC_CAP_COLOR_DEPTH_SET = 59,
    GUESTRPC_CAP_UNITY_TASKBAR = 60,
    GUESTRPC_UNITY_SHOW_TASKBAR = 61,
    GUESTRPC_CAP_SOFT_POWER_OP_RETRY = 62,
    GUESTRPC_GHI_LAUNCH_MENU_CHANGE = 63,
    GUESTRPC_CAP_FEATURES = 64,
    GUESTRPC_TOOLS_IS_UPGRADABLE = 65,
    GUESTRPC_CAP_GUEST_CONF_DIRECTORY = 66,
    GUESTRPC_DND_TRANSPORT = 67,
    GUESTRPC_COPYPASTE_TRANSPORT = 68,
    GUESTRPC_CAP_DISPLAY_GLOBAL_OFFSET = 69,
    GUESTRPC_WIRELESS_CONFIG_SHOW = 70,
    GUESTRPC_GHI_PROTOCOL_HANDLER_INFO = 72,
    GUESTRPC_GHI_HOST_SHELL_ACTION = 73,
    GUESTRPC_INITIATE_AUTO_UPGRADE = 74,
    GUESTRPC_INITIATE_UPGRADE_AT_SHUTDOWN = 75,
    GUESTRPC_UNITY_ACTIVE = 76,
    GUESTRPC_SUPPORT_STATUS = 77,
    GUESTRPC_DND_IS_ACTIVE = 79,
    GUESTRPC_GHI_TRAY_ICON_UPDATE = 81,
    GUESTRPC_UNITY_OPERATION_REQUEST = 82,
    GUESTRPC_UNITY_OPERATION_ACK = 83,
    GUESTRPC_UNITY_CONTENTS_START = 84,
    GUESTRPC_UNITY_CONTENTS_CHUNK = 85,
    GUESTRPC_UNITY_CONTENTS_END = 86,
    GUESTRPC_APP_MONITOR_ENABLE = 87,
    GUESTRPC_APP_MONITOR_DISABLE = 88,
    GUESTRPC_APP_MONITOR_IS_ENABLED = 89,
    GUESTRPC_APP_MONITOR_MARK_ACTIVE = 90,
    GUESTRPC_APP_MONITOR_GET_APP_STATUS = 91,
    GUESTRPC_APP_MONITOR_POST_APP_STATE = 92,
    GUESTRPC_UPGRADER_CMD_LINE_ARGS = 100,
    GUESTRPC_TOOLS_VERSION_STATUS = 104,
    GUESTRPC_DISK_WIPE_PROGRESS = 105,
    GUESTRPC_VNC_VSOCKET_PORT_TOKEN = 106,
    GUESTRPC_CUSTOMIZATION_UPDATE_STATE = 108,
};
inline constexpr int kGuestRpcRows = 109;

// How a command has come.
struct GuestRpcChannelInfo {
    uint16_t channel;
    bool overVsock;
    bool isPrivileged;  // over a vSocket that only the guest's administrator can have opened
};

// Answers a command: returns whether it succeeded, with a text in `reply`, which is empty before.
// Arguments and reply are bytes, which may include NULs. The arguments come from the guest, and
// needn't be UTF-8.
//
// Runs on a virtual CPU's thread or on the main thread, with the VM lock and the default device
// lock. What belongs to the main thread (writing the configuration, questions, power operations)
// goes there by Poll_CallbackRTime, or by Tools_RunOnMainThread of management/tools/tools.h.
using GuestRpcHandler = bool (*)(void* data, const GuestRpcChannelInfo& channel,
                                 std::string_view arguments, std::string* reply);

// Fill and clear a row, at power-on and power-off or while the machine runs. `isolation` names the
// setting that forbids the command, which the guest then finds unknown. `command` isn't copied.
void GuestRpc_RegisterCommand(GuestRpcRow row, const char* isolation, const char* command,
                              GuestRpcHandler handler, void* data);
void GuestRpc_UnregisterCommand(GuestRpcRow row);

// For a command that waits for the host's files. `begin` is called as other handlers are. What it
// returns then answers the command without any lock, while the machine goes on and the guest's
// virtual CPU waits; the row may have been cleared meanwhile.
using GuestRpcWork = std::function<bool(std::string* reply)>;
using GuestRpcBeginFn = GuestRpcWork (*)(void* data, std::string_view arguments);
void GuestRpc_RegisterWork(GuestRpcRow row, const char* command, GuestRpcBeginFn begin, void* data);

// ---- Messages to the guest ---------------------------------------------------------------------

// Why a message is done: a combination.
enum GuestRpcFlags : uint32_t {
    GUESTRPC_ANSWERED = 0x01,
    GUESTRPC_CHANNEL_CLOSED = 0x04,
    GUESTRPC_NOT_SENT = 0x08,  // the guest has never fetched it
    GUESTRPC_CHECKPOINT = 0x10,
    GUESTRPC_POWER_OFF = 0x20,
    GUESTRPC_RECLAIMED = 0x40,  // another program took the channel
};
enum GuestRpcStatus : uint32_t {
    GUESTRPC_OK = 0,
    GUESTRPC_ERROR = 1,  // the guest refuses, or doesn't know the command
    GUESTRPC_TIMED_OUT = 2,
};
struct GuestRpcAnswer {
    uint32_t flags = 0;  // GuestRpcFlags
    GuestRpcStatus status = GUESTRPC_OK;
    std::string text;  // from the guest: any bytes

    bool Succeeded() const { return flags == GUESTRPC_ANSWERED && status == GUESTRPC_OK; }
};
// Called once for each message that was queued, from the poll loop of the main thread with the VM
// lock, never inside the call that queued it. At the latest when the machine powers off.
using GuestRpcDoneFn = void (*)(void* data, const GuestRpcAnswer& answer);

using GuestRpcMessageId = uint64_t;  // 0: none

// Queues a copy of the message for the application, which needn't have registered yet. `done` may
// be null; a time of 0 waits without limit. Returns 0, and never calls `done`, while the machine
// powers off and without one. Any thread that may take the default device lock.
GuestRpcMessageId GuestRpc_SendTCLOMsg(const std::string& application, std::string_view message,
                                       uint64_t timeoutUs = 0, GuestRpcDoneFn done = nullptr,
                                       void* data = nullptr);
