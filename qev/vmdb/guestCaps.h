// What the guest's tools can do and how they are installed, as clients see it. Main thread.
//
// The setters return false when the value couldn't be published, which is logged.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// ---- Capabilities ------------------------------------------------------------------------------

bool QEVVmdb_SetResolutionSetSupported(bool supported);
bool QEVVmdb_SetDisplayTopologyModesSetSupported(bool supported);
bool QEVVmdb_SetDisplayTopologySetSupported(bool supported);
bool QEVVmdb_SetDisplayGlobalOffsetSupported(bool supported);
bool QEVVmdb_SetChangeHost3DAvailabilityHintSupported(bool supported);
bool QEVVmdb_SetCapabilityMinResolution(int32_t width, int32_t height);
bool QEVVmdb_SetPrinterSetSupported(bool supported);
bool QEVVmdb_SetOpenUrlSupported(bool supported);
bool QEVVmdb_SetColorDepthSetSupported(bool supported);
std::optional<bool> QEVVmdb_GetColorDepthSetSupported();
// The bool `feature` below `path`.
bool QEVVmdb_SetGuestFeatureSupported(const std::string& feature, const std::string& path,
                                      bool supported);

// A service of the guest's program behind a channel: "toolbox", "toolbox-dnd", and for shared
// folders also "tools-upgrader". Other channels are refused.
bool QEVVmdb_SetResolutionServerChannel(const std::string& channel, bool supported);
bool QEVVmdbGuest_SetHgfsServerChannel(const std::string& channel, bool supported);
std::optional<bool> QEVVmdb_GetHgfsServerEnabled();

bool QEVVmdbGuest_SetAutoUpgradeVersion(int32_t version);
bool QEVVmdbGuest_SetAutoUpgradeSupported(bool supported);
bool QEVVmdbGuest_GetAutoUpgradeSupported();
bool QEVVmdbGuest_SetUpgraderParametersSupported(bool supported);
bool QEVVmdbGuest_SetGuestTempDirectoryVersion(int32_t version);
bool QEVVmdbGuest_SetDnDVersion(int32_t version);
int32_t QEVVmdbGuest_GetDnDVersion();  // -1: unknown
bool QEVVmdbGuest_SetCopyPasteVersion(int32_t version);
int32_t QEVVmdbGuest_GetCopyPasteVersion();  // -1: unknown

// ---- Installation ------------------------------------------------------------------------------

bool QEVVmdb_ToolInstallCallback(int32_t status);  // of the tools' installation
bool QEVVmdb_ToolInstallError(int32_t error);
bool QEVVmdb_SetToolsCustomPath(const std::string& path);
bool QEVVmdb_SetToolsInstallerActive(bool active);
bool QEVVmdbGuest_ClearToolsInstallResults();
bool QEVVmdbGuest_SetToolsInstallResults(int32_t code);
std::optional<std::string> QEVVmdbGuest_GetToolsUpgradePolicy();

// ---- What the tools have reported --------------------------------------------------------------

bool QEVVmdbGuest_SetToolsVersion(int32_t version);
std::optional<int32_t> QEVVmdbGuest_GetToolsVersion();
std::optional<std::string> QEVVmdbGuest_GetGuestOsName();
bool QEVVmdbGuest_SetGuestTempDirectory(const std::string& directory);
bool QEVVmdbGuest_SetGuestConfDirectory(const std::string& directory);

// ---- Packages that customise the guest ---------------------------------------------------------

struct ToolsDeployPkgState {
    int32_t state = 0;
    int32_t errorCode = 0;
    std::string errorMessage;  // 254 bytes at most
};
bool QEVVmdbGuest_SetToolsDeployPkgState(const ToolsDeployPkgState& state);
std::optional<ToolsDeployPkgState> QEVVmdbGuest_GetToolsDeployPkgState();
// The package that is to be deployed next; empty for none.
std::string QEVVmdbGuest_GetPendingToolsDeployPkg();
bool QEVVmdbGuest_ClearPendingToolsDeployPkg();
