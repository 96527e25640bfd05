// What the files of the tools' module share. Guarded by the default device lock.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/hgFileCopy/hgFileCopy.h"
#include "management/tools/rpc/guestRpc.h"
#include "management/tools/tools.h"
#include "qev/calls/guestRpc.h"
#include "qev/checkpoint/checkpoint.h"

// The applications that serve something behind them.
struct ToolsServers {
    bool service = false;  // "toolbox"
    bool user = false;     // "toolbox-dnd"

    bool* Find(std::string_view application) {
        return application == "toolbox" ? &service : application == "toolbox-dnd" ? &user : nullptr;
    }
};

struct ToolsState {
    Device* device = nullptr;
    ToolsServers resolutionServers;
    ToolsServers hgfsServers = {.service = true};
    bool upgradesAtShutdown = false;
    bool locksDesktop = false;
    int32_t tempDirectoryVersion = 0;
    std::string tempDirectory;
    std::string confDirectory;
    std::string pointerGrabListener;  // the application that is told when the pointer is grabbed
    bool pointerGrabPending = false;  // the last notice hasn't been answered
    std::vector<std::string> optionListeners;  // in the order in which they have asked
};
extern ToolsState toolsState;

// A command of the guest, with its row.
struct ToolsCommand {
    GuestRpcRow row;
    const char* isolation;
    const char* name;
    GuestRpcHandler handler;
    GuestRpcAccess access = {};
};
extern const std::span<const ToolsCommand> toolsCapabilityCommands;
extern const std::span<const ToolsCommand> toolsOptionCommands;
extern const std::span<const ToolsCommand> toolsGuestRequestCommands;
extern const std::span<const ToolsCommand> toolsUpgradeCommands;

// For handlers: the reply of a refusal.
inline bool ToolsRefuse(std::string* reply, const char* reason) {
    *reply = reason;
    return false;
}

// Writes the configuration and publishes it, from the main thread.
void ToolsSaveConfig();

// "1" or "0"; anything else is logged, with the name of who wanted to know.
std::optional<bool> ToolsParseBool(const std::string& value, const char* caller);

// For copies between the host and the guest (lib/hgFileCopy): the way to the file server of an
// application (hgfs/hgfcTransportRPC.h), and the flags with the one that the guest system needs.
HGFileCopyTransport ToolsGetFileTransport(const std::string& application);
uint32_t ToolsGetCopyFlags(uint32_t flags);

void ToolsBroadcastIPTimer(void*);

// Nothing that the tools could do is known any more. All but the first are called at a reset.
void ToolsResetDisplayCapabilities();
void ToolsClearAllCapabilities();  // the tools don't run
void ToolsRunningStatus_ResetCapabilities();
void ToolsRunningStatus_LogHeartbeat(const char* label);

// install/toolsUpgrade.cc
void ToolsUpgrade_PowerOn();
void ToolsUpgrade_PowerOff();
void ToolsUpgrade_Checkpoint(CheckpointState* checkpoint);
void ToolsUpgrade_ServiceEnded();             // nobody is there to upgrade the tools
bool ToolsUpgrade_SetPolicy(int32_t policy);  // a ToolsFields::UpgradePolicy. False with a message.
void ToolsUpgrade_RefreshStatus();            // the host has other tools now

// install/deployPkg.cc
void ToolsDeployPkg_Begin();  // the tools' service can be reached. Main thread.
// For the next power-on; nothing for none. A key would be that of an encrypted package.
bool ToolsDeployPkg_SetPendingPackage(Device* device, const std::optional<std::string>& name,
                                      const std::optional<std::string>& keyId);
