// Calls into the guest's tools and variables, for the layers below, which can't include the owner's
// own headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// The guest runs. Without a sign of its tools within 10 minutes there are none. With the VM lock.
void ToolsRunningStatus_ArmInactivityTimer();
int Tools_GetRunningStatus();  // a ToolsRunningStatus, 0: not running. Any thread.
bool Tools_IsoImageExists();   // there are tools to install for the guest system
// False when the application ("toolbox") has never told its status. `leftCleanly` says that it
// ended in good order, when the status is 0.
bool Tools_GetAppStatus(const std::string& application, int* status, bool* leftCleanly);

// Has the guest's tools set its clock to the host's time, backwards too if that is asked for. Does
// nothing where the configuration forbids it. Any thread.
void Tools_SendTimeSync(bool backward);

enum ToolsStateChange : int {
    TOOLS_HALT = 1,
    TOOLS_REBOOT = 2,
    TOOLS_POWER_ON = 3,
    TOOLS_RESUME = 4,
    TOOLS_SUSPEND = 5,
};
// Asks the guest's tools for a change of state. False when they can't; `done` (may be null) is
// called once otherwise.
bool ToolsRunningStatus_RequestStateChange(ToolsStateChange change, void (*done)(bool ok, void*),
                                           void* data);

// The memory that a guest system needs at least, in a machine of `memoryMB`; empty for a system
// that isn't known. `name` is that of the setting "guestOS".
std::optional<uint32_t> GuestOS_LookupMinMemory(const std::string& name, uint32_t memoryMB);

// Whether the configuration forbids the guest what the label stands for ("copy", or "copyDisable").
// False for a null or empty label; true, with a warning, for an unknown one. Any thread.
bool GuestIsolation_IsDisabled(const char* label);

// Options of the guest's tools ("synctime"): sets one and tells the tools, now or when they start;
// tells them again what one is; reads one, empty when there is none. Any thread.
void Tools_SetOption(const std::string& name, const std::string& value);
void Tools_BroadcastOption(const std::string& name);
std::optional<std::string> Tools_GetOption(const std::string& name);
uint32_t Tools_GetVersion();  // of those that run in the guest; 0 when unknown. Any thread.

// How an installation of the tools ends. The numbers are published.
enum ToolInstallError : int {
    TOOL_INSTALL_SUCCESS = 0,
    TOOL_INSTALL_NO_IMAGE = 1,  // for the guest system
    TOOL_INSTALL_IMAGE_INACCESSIBLE = 2,
    TOOL_INSTALL_NO_DEVICE = 3,
    TOOL_INSTALL_NOT_CONNECTED = 4,
    TOOL_INSTALL_CANCELLED = 5,
    TOOL_INSTALL_INIT_FAILED = 6,
    TOOL_INSTALL_AUTO_NOT_SUPPORTED = 7,
    TOOL_INSTALL_UP_TO_DATE = 8,
    TOOL_INSTALL_GUEST_NOT_READY = 9,
    TOOL_INSTALL_IN_PROGRESS = 10,
    TOOL_INSTALL_BAD_SIGNATURE = 11,
    TOOL_INSTALL_FAILED = 12,
    TOOL_INSTALL_COPY_FAILED = 13,
};
// What is installed: the tools that belong to the guest system, or those of an image.
enum ToolInstallBacking : int {
    TOOL_INSTALL_DEFAULT = 0,
    TOOL_INSTALL_IMAGE = 1,  // a path of the host
    TOOL_INSTALL_URI = 2,    // "http://" or "https://"
};
using ToolInstallDoneFn = void (*)(void* data, int result);  // a ToolInstallError
// `arguments` are the installer's. `done` (may be null) is called once, also for a start that
// fails, whose result is returned; messages that explain it are pending then.
int ToolInstall_Begin(const std::optional<std::string>& arguments, ToolInstallDoneFn done,
                      void* data, ToolInstallBacking backing,
                      const std::optional<std::string>& path, bool upgradeOnly);
void ToolInstall_BeginDefault();
void ToolInstall_BeginWithImage(const std::string& path);
void ToolInstall_Cancel();                 // nothing happens when they aren't being installed
void Tools_SetSpecialGuestShellFolders();  // redirects the user's folders to shared ones

enum GuestVarsFlags : int {
    GUESTVARS_FROM_GUEST = 1,
    GUESTVARS_FROM_CONFIG = 2,  // through the host's configuration view
    GUESTVARS_FROM_CHECKPOINT = 4,
};
enum GuestVarsStatus : int {
    GUESTVARS_OK = 0,
    GUESTVARS_NO_SPACE = 1,
    GUESTVARS_BAD_KEY = 2,
    GUESTVARS_BAD_VALUE = 3,
    GUESTVARS_NOT_FOUND = 4,
    GUESTVARS_VMDB_ERROR = 5,  // not published, or not changed
};
// The text that the guest's tools get for it.
const char* GuestVars_StatusText(GuestVarsStatus status);
// Variables are named "guestinfo.NAME". Both calls on any thread.
GuestVarsStatus GuestVars_Get(const std::string& key, std::string* value);
GuestVarsStatus GuestVars_Set(const std::string& key, const std::string& value, int flags);

// The installation of the guest's tools borrows a CD-ROM drive. With the VM lock held.
struct ToolInstallImage {
    std::string name;
    bool isURL;
};
bool ToolInstall_IsActive();
bool ToolInstall_IsActive(const std::string& device);  // and uses this drive
// What the drive is to be connected to; empty for any other.
std::optional<ToolInstallImage> ToolInstall_GetImagePathForDevice(const std::string& device);

// The image with the tools for a guest system, below the installation's library directory, or the
// one that `hint` names; empty when there is none. `validate`: only one with a valid signature.
std::optional<std::string> ToolsISO_SelectImage(const std::string& libDir,
                                                const std::string& guestOS,
                                                const std::optional<std::string>& hint,
                                                bool validate);

// ---- Requests of the MKS ---------------------------------------------------------------------

// A rectangle of the guest's desktop; right and bottom are outside.
struct GuestDisplayRect {
    int32_t left, top, right, bottom;

    bool operator==(const GuestDisplayRect&) const = default;
};
// Called once, on the main thread; at once when the tools can't do it.
using ToolsDisplayDoneFn = void (*)(void* data, bool ok);
void Tools_SetGuestResolution(int32_t width, int32_t height, ToolsDisplayDoneFn done, void* data);
void ToolsSetDisplayTopology(std::span<const GuestDisplayRect> displays, ToolsDisplayDoneFn done,
                             void* data);
void ToolsSetDisplayTopologyModes(int32_t monitor, int32_t mode,
                                  std::span<const GuestDisplayRect> displays,
                                  ToolsDisplayDoneFn done, void* data);
// Forwards a request of the integration of the guest's desktop into the host's.
void Tools_GHIRequest(uint32_t channel, uint32_t value, std::string_view name,
                      std::span<const uint8_t> data);

void GuestInfo_SetVirtualScreen(int32_t width, int32_t height);  // of all displays together
void Tools_SetConsoleConnectionCount(uint32_t count);
void Tools_NotifyPointerGrabbed();

// Makes the drag and drop, and the copy and paste, of this version of the guest's tools ready.
void DnD_SetGuestVersion(int32_t version);
