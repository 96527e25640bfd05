// What the guest's tools can do, as their applications announce it: to clients, to the screens, and
// to those who need to know which application serves them.
#include <algorithm>
#include <cstdio>
#include <map>
#include <utility>

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/policy/oqe.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "management/tools/toolsInt.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mksQEV.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/guestCaps.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

namespace {

using GuestCaps = ToolsFields::GuestCapabilities;

// ---- The numbered capabilities -----------------------------------------------------------------

constexpr char kCaps[] = "guest/caps";
// These paths are prefixes of client keys; ToolsClearAllCapabilities joins one to a row's name
// with a slash, as in "guest/caps/unityFeatures/startmenu", so they must not end in a slash
// themselves.
constexpr char kUnity[] = "guest/caps/unityFeatures";
constexpr char kGhi[] = "guest/caps/ghiFeatures";
constexpr char kHgfs[] = "guest/caps/hgfsUsabilityFeatures";

// Only the numbers that code below treats specially have a name here; the rest appear as plain
// numbers in kCapabilities. The values are those the guest sends, so they must not be renumbered.
enum Capability : uint32_t {
    DISPLAY_TOPOLOGY_MODES_SET = 18,
    AUTO_UPGRADE_AT_SHUTDOWN = 24,
    DESKTOP_AUTOLOCK = 26,
    SET_DISPLAY_SCALING = 31,
};

// One numbered capability. The path and name say where clients see it, and the field, where there
// is one, is its copy in the device's published fields.
struct ToolsCapabilityRow {
    uint32_t number;
    const char* path;  // where clients find it
    const char* name;
    bool GuestCaps::*field;  // null: nowhere else
};
// The number is a key, not an index: 17 is left out, so the row for 18 stands at index 17. A new
// row needs a number of its own, since the search stops at the first match, and a path and name,
// which ToolsClearAllCapabilities uses without a check.
constexpr ToolsCapabilityRow kCapabilities[] = {
    {0, kUnity, "startmenu", nullptr},
    {1, kUnity, "virtualdesk", nullptr},
    {2, kUnity, "workarea", &GuestCaps::workarea},
    {3, kUnity, "multimon", nullptr},
    {4, kGhi, "shellActionBrowse", &GuestCaps::shellActionBrowse},
    {5, kGhi, "shellLocationHGFS", &GuestCaps::shellLocationHGFS},
    {6, kGhi, "shellActionRun", &GuestCaps::shellActionRun},
    {7, kGhi, "cmdShellAction", &GuestCaps::cmdShellAction},
    {8, kHgfs, "mirrorDesktop", nullptr},
    {9, kHgfs, "mirrorDocuments", nullptr},
    {10, kHgfs, "mirrorMusic", nullptr},
    {11, kHgfs, "mirrorPictures", nullptr},
    {12, kHgfs, "createShortcut", nullptr},
    {13, kHgfs, "mapDrive", nullptr},
    {14, kGhi, "setHandler", &GuestCaps::setHandler},
    {15, kUnity, "unityActive", nullptr},
    {16, kGhi, "setOutlookTempFolder", &GuestCaps::setOutlookTempFolder},
    {DISPLAY_TOPOLOGY_MODES_SET, kCaps, "displayTopologyModesSet",
     &GuestCaps::displayTopologyModesSet},
    {19, kGhi, "trayIcons", &GuestCaps::trayIcons},
    {20, kGhi, "setFocusedWindow", &GuestCaps::setFocusedWindow},
    {21, kGhi, "getExecInfoHash", nullptr},
    {22, kUnity, "sticky", nullptr},
    {23, kCaps, "changeHost3DAvailabilityHint", nullptr},
    {AUTO_UPGRADE_AT_SHUTDOWN, kCaps, "autoUpgradeAtShutdown", nullptr},
    {25, kGhi, "autologon", &GuestCaps::autologon},
    {DESKTOP_AUTOLOCK, kCaps, "desktopAutolock", nullptr},
    {28, kHgfs, "mirrorDownloads", nullptr},
    {29, kHgfs, "mirrorMovies", nullptr},
    {30, kGhi, "toggleStartUI", &GuestCaps::toggleStartUI},
    {SET_DISPLAY_SCALING, kGhi, "setDisplayScaling", &GuestCaps::setDisplayScaling},
    {32, kUnity, "mouseButtonSwapping", &GuestCaps::mouseButtonSwapping},
    {33, kUnity, "getCaretPosition", &GuestCaps::caretPosition},
};

// Searches the table from the start and gives null for a number without a row, such as 17, 27 or
// 34. The result points into a constant table, so it stays valid and can serve as a key, as it
// does in TakeFeatures.
const ToolsCapabilityRow* FindCapability(uint32_t number) {
    const auto* const found = std::ranges::find(kCapabilities, number, &ToolsCapabilityRow::number);
    return found == std::end(kCapabilities) ? nullptr : found;
}

// Stores the flag and reports a change only when the old value differed, so an application that
// repeats its announcement causes no new publication. The member pointer lets one function serve
// all the boolean fields.
void SetField(bool GuestCaps::*field, bool on) {
    Tools_ChangeFields(
        [&](ToolsFields* fields) { return std::exchange(fields->guestCaps.*field, on) != on; });
}

// ---- Commands with a flag ----------------------------------------------------------------------

bool SetResolutionSet(bool on) {
    // The setting goes to the screens, to the published fields and to clients, in that order. Only
    // the last step's outcome is returned, so a refusal does not mean that the first two were
    // undone.
    MKSQEV_SetGuestCaps({.resolutionSet = on});
    SetField(&GuestCaps::resolutionSet, on);
    return QEVVmdb_SetResolutionSetSupported(on);
}

bool SetGlobalOffset(bool on) {
    MKSQEV_SetGuestCaps({.globalOffset = on});
    SetField(&GuestCaps::displayGlobalOffset, on);
    return QEVVmdb_SetDisplayGlobalOffsetSupported(on);
}

// The machine remembers that its guest can show its windows on the host's desktop.
bool SetUnity(bool on) {
    constexpr char kWasCapable[] = "unity.wasCapable";
    SetField(&GuestCaps::unity, on);
    // A failure to tell clients ends the function here, before the configuration is touched; the
    // guest then gets a refusal.
    if (!QEVVmdb_SetGuestFeatureSupported("unity", kUnity, on)) {
        return false;
    }
    // The stored value is compared first so that the configuration is saved only on a change. A
    // first announcement of 1 finds the default, false, and saves; a repeated one finds true and
    // skips the save.
    if (on != ConfigDB_GetBool(false, kWasCapable)) {
        CfgView_SetBoolIfNotDefault(ConfigDB_GetCfgView(), nullptr, kWasCapable, false, on);
        ToolsSaveConfig();
    }
    return true;
}

// The taskbar has a command of its own and no row in kCapabilities, so ToolsClearAllCapabilities
// must clear it by name, as it does for unity.
bool SetTaskbar(bool on) {
    SetField(&GuestCaps::taskbar, on);
    return QEVVmdb_SetGuestFeatureSupported("taskbar", kUnity, on);
}

// Reads the first token as the number and ignores what follows it. An empty argument gets a
// different refusal from one that does not parse, and on failure the caller must not use `number`.
bool ParseNumber(std::string_view arguments, int32_t* number, std::string* reply) {
    size_t position = 0;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    return StrUtil_NextTokenInt32(number, &position, arguments, " ") ||
           ToolsRefuse(reply, "Non-integer argument");
}

// Turns the outcome of a publication into the outcome of a command: success passes through with
// the reply untouched, failure puts the reason into the reply.
bool Published(bool ok, std::string* reply) {
    return ok || ToolsRefuse(reply, "Failed to set VMDB");
}

// Makes a command handler out of a setter that takes one flag. The setter is a template argument,
// so each instance has the plain handler signature that the command table needs and no context has
// to be passed.
template <bool (*apply)(bool)>
bool TakeFlag(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    int32_t number;
    // The order matters: `number` has no value until ParseNumber succeeds, and && keeps the setter
    // from running before that. Any number but 0 means on, so "1" and "2" have the same effect.
    return ParseNumber(arguments, &number, reply) && Published(apply(number != 0), reply);
}

// ---- Other announcements -----------------------------------------------------------------------

bool TakeMinResolution(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                       std::string* reply) {
    size_t position = 0;
    int32_t width;
    int32_t height;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "2 arguments expected");
    }
    // `position` carries over from this call to the next, which is how the second one gets the
    // second token: "800 600" gives a width of 800 and a height of 600. Nothing is published
    // unless both parse.
    if (!StrUtil_NextTokenInt32(&width, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Non-integer argument 1");
    }
    if (!StrUtil_NextTokenInt32(&height, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Non-integer argument 2");
    }
    return Published(QEVVmdb_SetCapabilityMinResolution(width, height), reply);
}

// Version 1 of the command meant something else to the tools of some systems.
bool CanSetTopology(int32_t version) {
    const GuestOSId guest = GuestOS_GetId();
    // Version 0 or a negative one is a no for any guest, 2 and above a yes for any guest, and only
    // 1 depends on the system: a Linux guest that sends 1 can set the topology, one outside the
    // list cannot.
    return version >= 2 || (version == 1 && (GuestOS_IsWinXP(guest) || GuestOS_IsWinNet(guest) ||
                                             GuestOS_IsLonghorn(guest) || GuestOS_IsVista(guest) ||
                                             GuestOS_IsLinux(guest)));
}

bool TakeTopologySet(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    int32_t version;
    if (!ParseNumber(arguments, &version, reply)) {
        return false;
    }
    // The version is reduced to a flag here and not kept. A version that does not qualify is no
    // error: it is passed on as false in all three places, so it also withdraws an earlier
    // announcement.
    const bool on = CanSetTopology(version);
    MKSQEV_SetGuestCaps({.topologySet = on});
    SetField(&GuestCaps::displayTopologySet, on);
    return Published(QEVVmdb_SetDisplayTopologySetSupported(on), reply);
}

// The user interface fits the guest to the window in the host's own pixels, unless told otherwise.
void PreferNativeResolution() {
    constexpr uint32_t kDesktopProduct = 64;
    constexpr char kNative[] = "gui.fitGuestUsingNativeDisplayResolution";
    // The setting is written only while it is absent, so a value that is already there, even
    // false, is left alone. Once written it counts as set, and later announcements change nothing.
    if (ProductState_GetProduct() == kDesktopProduct && ConfigDB_NotSet(kNative) &&
        ConfigDB_GetBool(true, "gui.applyHostDisplayScalingToGuest")) {
        ConfigDB_SetBool(true, kNative);
        ToolsSaveConfig();
    }
}

// A message can name a capability thousands of times: clients hear of each once.
bool TakeFeatures(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string*) {
    // Keyed by table row, so the map cannot outgrow the table however long the message is. "2=1
    // 17=1 2=0" leaves one entry, row 2 with false: 17 has no row, and the later value replaces
    // the earlier one.
    std::map<const ToolsCapabilityRow*, bool> capabilities;  // with the last value of each
    size_t position = 0;
    while (const auto token = StrUtil_NextToken(&position, arguments, " ")) {
        uint32_t number;
        uint32_t value;
        // Both numbers must convert, or the token is skipped and the rest of the message still
        // counts: "5" and "x=1" are passed over, "5=1" is taken.
        if (sscanf(token->c_str(), "%u=%u", &number, &value) != 2) {
            continue;
        }
        if (const ToolsCapabilityRow* const row = FindCapability(number)) {
            capabilities[row] = value != 0;
        }
    }
    // Applied only after the whole message has been read, so values that a later token replaces
    // never reach the fields or clients.
    for (const auto& [row, on] : capabilities) {
        Tools_SetCapability(row->number, on);
        // Clients are told even of rows without a field, for which Tools_SetCapability has nothing
        // to publish.
        QEVVmdb_SetGuestFeatureSupported(row->name, row->path, on);
        if (row->number == DISPLAY_TOPOLOGY_MODES_SET) {
            MKSQEV_SetGuestCaps({.topologyModesSet = on});
        } else if (row->number == SET_DISPLAY_SCALING && on) {
            // Runs only when the capability is switched on; switching it off does not take the
            // setting back.
            PreferNativeResolution();
        }
    }
    // The command succeeds whatever the message held: skipped tokens and failed publications do
    // not reach the guest.
    return true;
}

// ---- Who serves what ---------------------------------------------------------------------------

struct ServerArguments {
    std::string application;
    bool serves;
};
// Shared by the two commands that name a server, with arguments such as "toolbox 1". On failure it
// has already filled the reply, so the caller only has to return false; `what` serves the log
// alone.
std::optional<ServerArguments> ParseServer(std::string_view arguments, const char* what,
                                           std::string* reply) {
    size_t position = 0;
    if (arguments.empty()) {
        ToolsRefuse(reply, "2 arguments expected");
        return std::nullopt;
    }
    const std::optional<std::string> application = StrUtil_NextToken(&position, arguments, " ");
    if (!application) {
        ToolsRefuse(reply, "Invalid argument");
        return std::nullopt;
    }
    // The whole argument is checked before the name is handed back, since callers write that name
    // to the log and pass it on to clients.
    if (!Unicode_IsValidUTF8String(arguments)) {
        GUEST_LOG("Failed to set %s server channel as it wasn't valid utf8 data.\n", what);
        ToolsRefuse(reply, "Invalid data");
        return std::nullopt;
    }
    int32_t number;
    if (!StrUtil_NextTokenInt32(&number, &position, arguments, " ")) {
        ToolsRefuse(reply, "Non-integer argument");
        return std::nullopt;
    }
    // Only the low byte of the number decides: 1 and 257 mean that it serves, 0 and 256 that it
    // does not.
    return ServerArguments{*application, (number & 0xFF) != 0};
}

// Logs the unknown name and refuses the command. `caller` is just text for the log, and `reason`
// is what the guest gets to read.
bool RefuseServer(const char* caller, const std::string& application, std::string* reply,
                  const char* reason) {
    GUEST_LOG("%s: Unknown channel name: %s\n", caller, application.c_str());
    return ToolsRefuse(reply, reason);
}

bool TakeResolutionServer(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    const std::optional<ServerArguments> server = ParseServer(arguments, "resolution", reply);
    if (!server) {
        return false;
    }
    // Find gives a pointer to the application's own flag, or null for a name that has none. An
    // unknown name is refused here, before clients hear of it.
    bool* const serves = toolsState.resolutionServers.Find(server->application);
    if (serves == nullptr) {
        return RefuseServer("ToolsCapabilityResolutionServerSet", server->application, reply,
                            "Failed to set Capabilities");
    }
    *serves = server->serves;
    return Published(QEVVmdb_SetResolutionServerChannel(server->application, server->serves),
                     reply);
}

constexpr char kUpgrader[] = "tools-upgrader";  // serves files whenever it runs

bool TakeHgfsServer(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                    std::string* reply) {
    const std::optional<ServerArguments> server = ParseServer(arguments, "HGFS", reply);
    if (!server) {
        return false;
    }
    // The upgrader is accepted without a flag: nothing is recorded for it here, clients are still
    // told, and Tools_GetHgfsChannel recognises it by its name. Other names without a flag are
    // refused.
    if (bool* const serves = toolsState.hgfsServers.Find(server->application)) {
        *serves = server->serves;
    } else if (server->application != kUpgrader) {
        return RefuseServer("ToolsCapabilityHgfsServerSet", server->application, reply,
                            "Failed to set capability");
    }
    return Published(QEVVmdbGuest_SetHgfsServerChannel(server->application, server->serves), reply);
}

// ---- Directories -------------------------------------------------------------------------------

bool TakeTempDirectory(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                       std::string* reply) {
    size_t position = 0;
    int32_t version;
    if (!Unicode_IsValidUTF8String(arguments)) {
        GUEST_LOG("Failed to set temp dir capability as it wasn't valid utf8 data.\n");
        return ToolsRefuse(reply, "Invalid data");
    }
    if (arguments.empty()) {
        return ToolsRefuse(reply, "2 arguments expected");
    }
    // The version comes first and the directory second, as in "1 /tmp". `position` then stands
    // behind the version, where the search for the directory goes on.
    if (!StrUtil_NextTokenInt32(&version, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Non-integer argument");
    }
    toolsState.tempDirectoryVersion = version;
    QEVVmdbGuest_SetGuestTempDirectoryVersion(version);
    // A version of 0 or less needs no directory, so the command ends successfully with the version
    // alone.
    if (version <= 0) {
        return true;
    }
    const std::optional<std::string> directory = StrUtil_NextToken(&position, arguments, " ");
    if (!directory) {
        return ToolsRefuse(reply, "Null argument");
    }
    toolsState.tempDirectory = *directory;
    return QEVVmdbGuest_SetGuestTempDirectory(*directory) ||
           ToolsRefuse(reply, "Failed setting VMDB");
}

bool TakeConfDirectory(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                       std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    if (!Unicode_IsValidUTF8String(arguments)) {
        GUEST_LOG("Failed to set Guest Conf Directory as it wasn't valid utf8 data.\n");
        return ToolsRefuse(reply, "Invalid data");
    }
    // The argument is taken whole, not split into tokens, so a directory with spaces in its name
    // arrives intact.
    toolsState.confDirectory = arguments;
    return QEVVmdbGuest_SetGuestConfDirectory(toolsState.confDirectory) ||
           ToolsRefuse(reply, "Failed setting VMDB");
}

// ---- Versions of drag and drop, and of copy and paste ------------------------------------------

constexpr int32_t kOldestTransferVersion = 2;
// Also the answer to a guest whose own version is unknown or unusable, see TellDnDVersion and
// TellCopyPasteVersion.
constexpr int32_t kNewestTransferVersion = 4;

// Without a device the result is 0, which lies below the oldest version, so the callers treat it
// like a guest that has announced nothing.
int32_t GetTransferVersion(int32_t GuestCaps::*field) {
    return toolsState.device != nullptr ? Tools_GetFields(toolsState.device)->guestCaps.*field : 0;
}

// The counterpart of SetField for numbers: publishes only when the version differs from the stored
// one.
void SetTransferVersion(int32_t GuestCaps::*field, int32_t version) {
    Tools_ChangeFields([&](ToolsFields* fields) {
        return std::exchange(fields->guestCaps.*field, version) != version;
    });
}

bool TakeDnDVersion(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                    std::string* reply) {
    int32_t version;
    if (!ParseNumber(arguments, &version, reply)) {
        return false;
    }
    // Refused before anything is stored, so an earlier valid version survives a bad announcement.
    if (version < kOldestTransferVersion) {
        return ToolsRefuse(reply, "Invalid protocol version.");
    }
    SetTransferVersion(&GuestCaps::dndGuestVersion, version);
    if (!Published(QEVVmdbGuest_SetDnDVersion(version), reply)) {
        return false;
    }
    // Only versions above 2 mark the guest as capable from here; version 2 is stored and published
    // but leaves that mark as it was. A failed publication returns earlier and does not get this
    // far.
    if (version > kOldestTransferVersion) {
        Tools_SetGuestDnDCapable(true);
    }
    return true;
}

bool TakeCopyPasteVersion(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    int32_t version;
    if (!ParseNumber(arguments, &version, reply)) {
        return false;
    }
    SetTransferVersion(&GuestCaps::copyPasteGuestVersion, version);
    return Published(QEVVmdbGuest_SetCopyPasteVersion(version), reply);
}

// For the commands that only ask: an argument is refused, and the caller has to return before it
// writes its answer, or it would replace the reason in the reply.
bool HasNoArgument(std::string_view arguments, std::string* reply) {
    return arguments.empty() || ToolsRefuse(reply, "No argument expected");
}

bool TellDnDVersion(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                    std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    int32_t version = GetTransferVersion(&GuestCaps::dndGuestVersion);
    // A version outside 2 to 4 is replaced by 4: 3 stays 3, while 0, from a guest that has
    // announced none, becomes 4.
    if (version < kOldestTransferVersion || version > kNewestTransferVersion) {
        version = kNewestTransferVersion;
        GUEST_LOG("DnDCP: dndGuestVersion from vmdb failed, setting to %d\n", version);
    }
    GUEST_LOG("DnDCP: set guest controllers to version %d\n", version);
    // The controllers get the same version that the reply names, after the replacement above, so
    // host and guest go by one number.
    DnD_SetGuestVersion(version);
    *reply = std::to_string(version);
    return true;
}

bool TellCopyPasteVersion(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                          std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    // A version below 2, which includes the 0 of a guest that has announced none, is answered with
    // 4. Unlike TellDnDVersion this sets up no controllers; it only answers.
    const int32_t version = GetTransferVersion(&GuestCaps::copyPasteGuestVersion);
    *reply = std::to_string(version < kOldestTransferVersion ? kNewestTransferVersion : version);
    return true;
}

// ---- What the guest may edit -------------------------------------------------------------------

bool TellEditScripts(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    *reply = "1";
    return true;
}

bool TellEditDevices(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    *reply = OQE_IsManagedVM() ? "0" : "1";
    return true;
}

// ---- The pointer -------------------------------------------------------------------------------

bool TakePointerGrabListener(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                             std::string*) {
    // An empty name or one longer than 64 bytes is ignored, and the listener stays as it was; the
    // command still succeeds.
    if (!arguments.empty() && arguments.size() <= 64) {
        toolsState.pointerGrabListener = arguments;
        // The pointer may have been grabbed before the listener was known. It is told at once
        // then, since it would otherwise hear only of the next grab.
        if (MKS_IsGrabbed()) {
            Tools_NotifyPointerGrabbed();
        }
    }
    return true;
}

// A row ties a command's identifier and text to its handler. Where only clients need to know of a
// flag, TakeFlag wraps the QEVVmdb setter directly; the other flags go through the Set functions
// above, which also update the fields. The two resolution commands share the entry
// "resolutionSetDisable".
constexpr ToolsCommand kCommands[] = {
    {GUESTRPC_EDIT_SCRIPTS, "scriptEditDisable", "qev.capability.edit_scripts", TellEditScripts},
    {GUESTRPC_EDIT_DEVICES, "deviceEditDisable", "qev.capability.edit_devices", TellEditDevices},
    {GUESTRPC_CAP_RESOLUTION_SET, "resolutionSetDisable", "tools.capability.resolution_set",
     TakeFlag<SetResolutionSet>},
    {GUESTRPC_CAP_RESOLUTION_SERVER, "resolutionSetDisable", "tools.capability.resolution_server",
     TakeResolutionServer},
    {GUESTRPC_CAP_COLOR_DEPTH_SET, "colorDepthSetDisable", "tools.capability.color_depth_set",
     TakeFlag<QEVVmdb_SetColorDepthSetSupported>},
    {GUESTRPC_CAP_RESOLUTION_MIN, "resolutionMinDisable", "tools.capability.resolution_min",
     TakeMinResolution},
    {GUESTRPC_CAP_DISPLAY_TOPOLOGY_SET, "displayTopologySetDisable",
     "tools.capability.display_topology_set", TakeTopologySet},
    {GUESTRPC_CAP_DISPLAY_GLOBAL_OFFSET, "displayGlobalOffsetDisable",
     "tools.capability.display_global_offset", TakeFlag<SetGlobalOffset>},
    {GUESTRPC_CAP_UNITY, "unityDisable", "tools.capability.unity", TakeFlag<SetUnity>},
    {GUESTRPC_CAP_UNITY_TASKBAR, "unityTaskbarDisable", "tools.capability.unity.taskbar",
     TakeFlag<SetTaskbar>},
    {GUESTRPC_CAP_FEATURES, "guestFeaturesDisable", "tools.capability.features", TakeFeatures},
    {GUESTRPC_CAP_PRINTER_SET, "printerSetDisable", "tools.capability.printer_set",
     TakeFlag<QEVVmdb_SetPrinterSetSupported>},
    {GUESTRPC_PTR_GRAB_NOTIFICATION, "ptrGrabDisable", "qev.capability.ptr_grab_notification",
     TakePointerGrabListener},
    {GUESTRPC_CAP_HGFS_SERVER, "hgfsServerSetDisable", "tools.capability.hgfs_server",
     TakeHgfsServer},
    {GUESTRPC_CAP_OPEN_URL, "openUrlDisable", "tools.capability.open_url",
     TakeFlag<QEVVmdb_SetOpenUrlSupported>},
    {GUESTRPC_CAP_GUEST_TEMP_DIRECTORY, "guestTempDirectoryDisable",
     "tools.capability.guest_temp_directory", TakeTempDirectory},
    {GUESTRPC_CAP_GUEST_CONF_DIRECTORY, "guestConfDirectoryDisable",
     "tools.capability.guest_conf_directory", TakeConfDirectory},
    {GUESTRPC_CAP_DND_VERSION, "guestDnDVersionSetDisable", "tools.capability.dnd_version",
     TakeDnDVersion},
    {GUESTRPC_HOST_DND_VERSION, "qevDnDVersionGetDisable", "qev.capability.dnd_version",
     TellDnDVersion},
    {GUESTRPC_CAP_COPYPASTE_VERSION, "guestCopyPasteVersionSetDisable",
     "tools.capability.copypaste_version", TakeCopyPasteVersion},
    {GUESTRPC_HOST_COPYPASTE_VERSION, "qevCopyPasteVersionGetDisable",
     "qev.capability.copypaste_version", TellCopyPasteVersion},
};

}  // namespace

// The table has static storage, so the span over it stays valid for as long as the process runs.
const std::span<const ToolsCommand> toolsCapabilityCommands = kCommands;

// ---- For the others ----------------------------------------------------------------------------

bool Tools_SetCapability(ToolsFields* fields, uint32_t capability, bool on) {
    // These two have no field in the table and are kept in the module's state instead. The
    // function returns false for them even when their value changes, because there is nothing to
    // publish.
    if (capability == AUTO_UPGRADE_AT_SHUTDOWN) {
        toolsState.upgradesAtShutdown = on;
    } else if (capability == DESKTOP_AUTOLOCK) {
        toolsState.locksDesktop = on;
    }
    const ToolsCapabilityRow* const row = FindCapability(capability);
    // The checks must come before the exchange, which goes through both pointers. Switching
    // capability 2 on twice gives true and then false, so the second call causes no publication.
    return row != nullptr && row->field != nullptr &&
           std::exchange(fields->guestCaps.*row->field, on) != on;
}

void Tools_SetCapability(uint32_t capability, bool on) {
    // The work happens inside the callback, so the module's state is changed under the device's
    // lock as well. Without a machine the callback does not run, and not even the two flags kept
    // outside the fields are recorded.
    Tools_ChangeFields(
        [&](ToolsFields* fields) { return Tools_SetCapability(fields, capability, on); });
}

void Tools_RequestCapabilities() { GuestRpc_BroadcastTCLOMsg("Capabilities_Register"); }

void Tools_SetGuestDnDCapable(bool capable) {
    SetField(&GuestCaps::guestCapable, capable);
    // Clients read this from a path of its own, not from those in kCapabilities, so
    // ToolsClearAllCapabilities does not reset it.
    QEVVmdb_Publish("Tools_SetGuestDnDCapable", [&](VmdbCtx* context) {
        return Vmdb_SetBool(context, "qev/dnd/cap/guestCapable", capable);
    });
}

std::optional<std::string> Tools_GetHgfsChannel(std::string_view preferred) {
    const RecLockScope lock(Device_GetDefaultLock());
    const bool* const serves = toolsState.hgfsServers.Find(preferred);
    // The upgrader is returned on its name alone, as it has no flag to consult. Another preferred
    // application must be known and serving; if it is not, the choice below applies.
    if (preferred == kUpgrader || (serves != nullptr && *serves)) {
        return std::string(preferred);
    }
    // The user's application goes before the service: when both serve and no preference is met,
    // the answer is "toolbox-dnd". A caller that prefers "toolbox" gets "toolbox-dnd" too if only
    // that one serves.
    return toolsState.hgfsServers.user      ? std::optional<std::string>("toolbox-dnd")
           : toolsState.hgfsServers.service ? std::optional<std::string>("toolbox")
                                            : std::nullopt;
}

// Returns a copy, made while the lock is still held; a reference would let the caller read the
// string while a command of the guest replaces it.
std::string Tools_GetGuestTempDirectory() {
    const RecLockScope lock(Device_GetDefaultLock());
    return toolsState.tempDirectory;
}

int32_t Tools_GetGuestTempDirectoryVersion() {
    const RecLockScope lock(Device_GetDefaultLock());
    return toolsState.tempDirectoryVersion;
}

std::string Tools_GetGuestConfDirectory() {
    const RecLockScope lock(Device_GetDefaultLock());
    return toolsState.confDirectory;
}

void Tools_NotifyPointerGrabbed() {
    // TakePointerGrabListener calls this from a guest command, which already holds the lock, so
    // the lock has to be one that its holder can take again.
    const RecLockScope lock(Device_GetDefaultLock());
    // At most one message is under way: a grab that comes before the last one is answered sends
    // nothing more.
    if (toolsState.pointerGrabListener.empty() || toolsState.pointerGrabPending) {
        return;
    }
    const auto done = [](void*, const GuestRpcAnswer&) { toolsState.pointerGrabPending = false; };
    // A result of 0 leaves the pending flag false, so the next grab tries again. Otherwise the
    // flag stays set until the answer runs `done`.
    toolsState.pointerGrabPending = GuestRpc_SendTCLOMsg(toolsState.pointerGrabListener,
                                                         "Pointer_Grabbed", 0, done, nullptr) != 0;
}

void ToolsResetDisplayCapabilities() {
    MKSQEV_SetGuestCaps({.resolutionSet = false, .topologySet = false, .topologyModesSet = false});
    Tools_ChangeFields([](ToolsFields* fields) {
        // The array makes all three exchanges happen. Joined with ||, they would stop at the first
        // field that had been set and leave the later ones on.
        const bool had[] = {std::exchange(fields->guestCaps.resolutionSet, false),
                            std::exchange(fields->guestCaps.displayTopologySet, false),
                            std::exchange(fields->guestCaps.displayTopologyModesSet, false)};
        return std::ranges::find(had, true) != std::end(had);
    });
    // Forgets which applications serve the resolution; the two calls at the end tell clients the
    // same, by name. Both are needed, because the flags and what clients see are stored apart.
    toolsState.resolutionServers = {};
    QEVVmdb_SetResolutionSetSupported(false);
    QEVVmdb_SetDisplayTopologySetSupported(false);
    QEVVmdb_SetDisplayTopologyModesSetSupported(false);
    // This capability has no field in the table and the printer one has no row at all, so clearing
    // them for clients is all there is to do for them here.
    QEVVmdb_SetChangeHost3DAvailabilityHintSupported(false);
    QEVVmdb_SetPrinterSetSupported(false);
    QEVVmdb_SetResolutionServerChannel("toolbox", false);
    QEVVmdb_SetResolutionServerChannel("toolbox-dnd", false);
}

void ToolsClearAllCapabilities() {
    Tools_ChangeFields([](ToolsFields* fields) {
        const bool hadUnity = std::exchange(fields->guestCaps.unity, false);
        const bool hadTaskbar = std::exchange(fields->guestCaps.taskbar, false);
        bool changed = hadUnity || hadTaskbar;
        // Each row goes through the form that does not publish, so one change covers the whole
        // table. It also resets the flags for upgrading at shutdown and for locking the desktop,
        // and |= does not skip the call once something has changed.
        for (const ToolsCapabilityRow& row : kCapabilities) {
            changed |= Tools_SetCapability(fields, row.number, false);
        }
        return changed;
    });
    // All the flags are cleared within one publication instead of one for each row.
    QEVVmdb_Publish("ToolsClearAllCapabilities", [](VmdbCtx* context) {
        const auto clear = [&](const char* path, const char* name) {
            return Vmdb_SetBool(context, std::string(path) + '/' + name, false);
        };
        // The first negative error is kept and the remaining calls are skipped, so the publication
        // gets the error that stopped the work and not the result of a later call.
        VmdbError error = clear(kUnity, "unity");
        error = error < 0 ? error : clear(kUnity, "taskbar");
        for (const ToolsCapabilityRow& row : kCapabilities) {
            error = error < 0 ? error : clear(row.path, row.name);
        }
        return error;
    });
}
