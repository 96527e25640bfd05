// The host's side of the guest's tools: the device "Tools", which publishes what is known of them,
// and the commands through which they tell it.
//
//     tools.cc                power, checkpoints, the applications of the tools
//     toolsOptions.cc         settings that guest and host share; the guest's clock
//     toolsCapabilities.cc    what the tools can do
//     toolsRunningStatus.cc   whether they run; soft power operations
//     guestRequests.cc        what the guest asks for its desktop
//     hostRequests.cc         what the host asks of it
//     guestInfo.cc, …         the sub-modules, see below
//     guestRpc.h              the channels beneath
//     qev/calls/tools.h       what the rest of the process calls
//
// The module's state is guarded by the default device lock, which is the Tools device's own, and
// behind the VM lock. Commands of the guest run on its virtual CPUs' threads with both.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "qev/calls/tools.h"

struct Device;
struct ToolsFields;

// ---- The device --------------------------------------------------------------------------------

// Changes the published fields (zorad/modules/Tools.h) under the device's lock, and publishes them
// when `change` says that it did. Does nothing without a machine. Any thread.
void Tools_ChangeFields(const std::function<bool(ToolsFields*)>& change);

// Runs the work on the main thread, from its poll loop and with the VM lock; drops it when the
// machine powers off first. Any thread.
void Tools_RunOnMainThread(std::function<void()> work);

// ---- Applications ------------------------------------------------------------------------------

// Under which name clients know an application: "daemon" for "toolbox", "userProc" for
// "toolbox-dnd". Empty for one that has none.
std::optional<std::string> ToolsGetAppGenericName(std::string_view application);

// Guest RPC tells of an application that can be reached from now on, and of its state: 0 ended, 1
// runs, 2 has missed a sign of life.
void Tools_AppChannelReady(const std::string& application);
enum ToolsAppEndFlags : uint32_t {
    TOOLS_APP_LEFT_CLEANLY = 0x1,
    TOOLS_APP_CHECKPOINT = 0x2,  // it will come back
};
void ToolsSetAppRunningStatusVMDB(const std::string& application, int status, int oldStatus,
                                  uint32_t endFlags);

// ---- Capabilities ------------------------------------------------------------------------------

// Records one of the numbered capabilities ("tools.capability.features"). True when that changes
// the fields, which the first form leaves to the caller to publish.
bool Tools_SetCapability(ToolsFields* fields, uint32_t capability, bool on);
void Tools_SetCapability(uint32_t capability, bool on);
void Tools_RequestCapabilities();  // has all applications announce theirs again
void Tools_SetGuestDnDCapable(bool capable);

// The application that serves requests for the guest's files: `preferred` if it does. Empty when
// none does.
std::optional<std::string> Tools_GetHgfsChannel(std::string_view preferred = {});
std::string Tools_GetGuestTempDirectory();
int32_t Tools_GetGuestTempDirectoryVersion();
std::string Tools_GetGuestConfDirectory();

// ---- The guest's desktop -----------------------------------------------------------------------

// Has the guest tell of all its windows, or of what has changed; passes on what it tells.
void ToolsRequestUnityUpdate(bool incremental);
void Tools_PublishUnityUpdate(std::string_view update);

// ---- Running status ----------------------------------------------------------------------------

enum ToolsRunningStatus : int {
    TOOLS_NOT_RUNNING = 0,
    TOOLS_RUNNING = 1,
    TOOLS_SCRIPT_EXECUTING = 2,  // the guest prepares a soft power operation
};
void Tools_ChangeRunningStatus(ToolsRunningStatus status);
void ToolsRunningStatus_NoteActivity();  // the guest's tools have said something. Any thread.

// ---- Sub-modules -------------------------------------------------------------------------------

// Parts of the module that start and end with it. Each has its place in a fixed order, which it
// claims in its own source, outside its anonymous namespace; places that nobody claims are skipped.
//
//     TOOLS_MODULE(guestInfo, .init = GuestInfo_Init, .exit = GuestInfo_Exit);
struct ToolsSubModule {
    bool (*init)();   // false, after a message if the user must know why, fails the power-on
    void (*exit)();   // may be null
    void (*reset)();  // the guest restarts. May be null
};
#define TOOLS_MODULES(X) \
    X(diskWipe) X(guestInfo) X(guestlib) X(hgfc) X(toolsStatus) X(unity) X(vmbackup) X(moldrin)
#define TOOLS_MODULE_DECLARATION(name) extern "C" const ToolsSubModule toolsModule_##name;
TOOLS_MODULES(TOOLS_MODULE_DECLARATION)
#undef TOOLS_MODULE_DECLARATION
#define TOOLS_MODULE(name, ...)                                            \
    extern "C" {                                                           \
    [[gnu::used]] const ToolsSubModule toolsModule_##name = {__VA_ARGS__}; \
    }                                                                      \
    static_assert(true)
