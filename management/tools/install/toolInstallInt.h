// What the files of the tools' installation share. Guarded by the VM lock.
#pragma once

#include <optional>
#include <string>

#include "management/tools/install/toolInstall.h"

// Checkpoints have the numbers, and clients know them.
enum class ToolInstallState : uint32_t {
    Idle = 0,
    Beginning = 1,
    Inserted = 2,    // the disc, or the upgrader runs
    Copying = 3,     // the image, into the guest
    Installing = 4,  // the upgrader does
    Ending = 5,      // the drive gets its old disc back
    UpdateAgent = 6,
};

struct ToolInstallation {
    ToolInstallState state = ToolInstallState::Idle;
    ToolInstallError error = TOOL_INSTALL_SUCCESS;
    ToolInstallDoneFn done = nullptr;  // null once it has been called
    void* data = nullptr;
    ToolInstallBacking backing = TOOL_INSTALL_DEFAULT;
    std::string path;          // of the image, or its URL; empty for the default
    uint64_t serverCheck = 0;  // of the image's server, while one is under way

    // The drive, and what is to be put back.
    std::string device;
    std::string previousType;
    std::string previousFileName;  // empty: none was configured
    bool startConnected = false;
    bool connected = false;
    bool clientDevice = false;  // it belonged to a remote client

    // By the guest.
    bool autoUpgrade = false;
    bool hostInitiated = false;  // else the tools or the guest's user want it
    bool atShutdown = false;
    bool quietOnce = false;
    std::string arguments;  // the installer's
    std::string guestDirectory;
    int retries = 0;  // of a copy whose place was taken
    bool directoryCreated = false;
};
extern ToolInstallation toolInstall;

void ToolInstallSetState(ToolInstallState state);
void ToolInstallReset();  // back to Idle, with what `error` says
void ToolInstallNotifyDone();
// Puts everything back. Does nothing when there is no installation to cancel.
enum class ToolInstallDisc { Disconnect, Leave };
void ToolInstallCancel(ToolInstallDisc disc, ToolInstallError error);
// False with `error` set, and messages for the user.
bool ToolInstallCheckImage();
std::optional<std::string> ToolInstallGetImagePath();
// "toolinstall.end" is known only while there is something to end.
void ToolInstallListenForEnd(bool listen);

// toolInstallMedia.cc
std::optional<std::string> ToolInstallChooseDevice();
void ToolInstallSaveDevice();  // its settings
void ToolInstallConfigureDevice();
void ToolInstallRestoreDevice();
// The same at power-on for a process that died during an installation.
void ToolInstallRecoverDevice();
// These wait a moment after the drive has been disconnected, so that the guest sees it empty.
void ToolInstallConnectImage();
void ToolInstallReconnectPrevious();
void ToolInstallEjectAndEnd(ToolInstallDisc disc);
// The discs with which the guest system was installed unattended.
void ToolInstallEjectExpressMedia();
// Deletes a file that a setting names, if it is beside the machine's own. The setting may name any
// file of the host's.
void ToolInstallDeleteOwnFile(const std::string& path);

// toolInstallGuest.cc
void ToolInstallCopyImage();
extern const char kToolsUpgrader[];                         // the application in the guest
bool ToolInstallTakeGuestDirectory(std::string directory);  // which wants the image. False if not.
const char* ToolInstallStartAtShutdown();                   // the answer for the guest
