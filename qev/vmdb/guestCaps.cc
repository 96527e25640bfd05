#include "qev/vmdb/guestCaps.h"

#include "lib/log/log.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

bool SetBool(const char* name, const std::string& path, bool value) {
    return QEVVmdb_Publish(name,
                           [&](VmdbCtx* context) { return Vmdb_SetBool(context, path, value); });
}
bool SetInt(const char* name, const std::string& path, int32_t value) {
    return QEVVmdb_Publish(name,
                           [&](VmdbCtx* context) { return Vmdb_SetInt(context, path, value); });
}
bool SetText(const char* name, const std::string& path, const std::string& value) {
    return QEVVmdb_Publish(name, [&](VmdbCtx* context) { return Vmdb_Set(context, path, value); });
}
bool Unset(const char* name, const std::string& path) {
    return QEVVmdb_Publish(name, [&](VmdbCtx* context) { return Vmdb_Unset(context, path); });
}

std::optional<bool> GetBool(const char* name, const std::string& path) {
    bool value = false;
    const bool ok = QEVVmdb_Publish(
        name, [&](VmdbCtx* context) { return Vmdb_GetBool(context, path, &value); });
    return ok ? std::optional(value) : std::nullopt;
}
std::optional<int32_t> GetInt(const char* name, const std::string& path) {
    int32_t value = 0;
    const bool ok =
        QEVVmdb_Publish(name, [&](VmdbCtx* context) { return Vmdb_GetInt(context, path, &value); });
    return ok ? std::optional(value) : std::nullopt;
}
std::optional<std::string> GetText(const char* name, const std::string& path) {
    std::string value;
    const bool ok =
        QEVVmdb_Publish(name, [&](VmdbCtx* context) { return Vmdb_Get(context, path, &value); });
    return ok ? std::optional(value) : std::nullopt;
}

struct Channel {
    const char* name;
    const char* path;
};
bool SetChannel(const char* name, std::span<const Channel> channels, const std::string& channel,
                bool supported) {
    for (const Channel& known : channels) {
        if (known.name == channel) {
            return SetBool(name, known.path, supported);
        }
    }
    Log("%s: Unknown channel name: %s\n", name, channel.c_str());
    return false;
}

constexpr size_t kMaxDeployMessage = 254;
constexpr char kDeployState[] = "qev/guestTools/deployPkgState/";
constexpr char kPendingPackage[] = "qev/cfgState/val/toolsDeployPkg/pendingPackage";

}  // namespace

bool QEVVmdb_SetResolutionSetSupported(bool supported) {
    return SetBool(__func__, "guest/caps/resolutionSet", supported);
}
bool QEVVmdb_SetDisplayTopologyModesSetSupported(bool supported) {
    return SetBool(__func__, "guest/caps/displayTopologyModesSet", supported);
}
bool QEVVmdb_SetDisplayTopologySetSupported(bool supported) {
    return SetBool(__func__, "guest/caps/displayTopologySet", supported);
}
bool QEVVmdb_SetDisplayGlobalOffsetSupported(bool supported) {
    return SetBool(__func__, "guest/caps/displayGlobalOffset", supported);
}
bool QEVVmdb_SetChangeHost3DAvailabilityHintSupported(bool supported) {
    return SetBool(__func__, "guest/caps/changeHost3DAvailabilityHint", supported);
}
bool QEVVmdb_SetCapabilityMinResolution(int32_t width, int32_t height) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetInt(context, "guest/caps/minResolution/width", width));
        return Vmdb_SetInt(context, "guest/caps/minResolution/height", height);
    });
}
bool QEVVmdb_SetPrinterSetSupported(bool supported) {
    return SetBool(__func__, "guest/caps/printerSet", supported);
}
bool QEVVmdb_SetOpenUrlSupported(bool supported) {
    return SetBool(__func__, "guest/caps/openUrl", supported);
}
bool QEVVmdb_SetColorDepthSetSupported(bool supported) {
    return SetBool(__func__, "guest/caps/colorDepthSet", supported);
}
std::optional<bool> QEVVmdb_GetColorDepthSetSupported() {
    return GetBool(__func__, "guest/caps/colorDepthSet");
}
bool QEVVmdb_SetGuestFeatureSupported(const std::string& feature, const std::string& path,
                                      bool supported) {
    return SetBool(__func__, path + "/" + feature, supported);
}

bool QEVVmdb_SetResolutionServerChannel(const std::string& channel, bool supported) {
    constexpr Channel kChannels[] = {
        {"toolbox", "guest/caps/resolutionServerDaemon"},
        {"toolbox-dnd", "guest/caps/resolutionServerUser"},
    };
    return SetChannel(__func__, kChannels, channel, supported);
}
bool QEVVmdbGuest_SetHgfsServerChannel(const std::string& channel, bool supported) {
    constexpr Channel kChannels[] = {
        {"toolbox", "guest/caps/hgfsServerDaemon"},
        {"toolbox-dnd", "guest/caps/hgfsServerUser"},
        {"tools-upgrader", "guest/caps/hgfsServerUpgrader"},
    };
    return SetChannel(__func__, kChannels, channel, supported);
}
std::optional<bool> QEVVmdb_GetHgfsServerEnabled() {
    return GetBool(__func__, "qev/guestTools/currentStatus/hgfsEnabled");
}

bool QEVVmdbGuest_SetAutoUpgradeVersion(int32_t version) {
    return SetInt(__func__, "guest/caps/autoUpgradeVersion", version);
}
bool QEVVmdbGuest_SetAutoUpgradeSupported(bool supported) {
    return SetBool(__func__, "guest/caps/autoUpgrade", supported);
}
bool QEVVmdbGuest_GetAutoUpgradeSupported() {
    return GetBool(__func__, "guest/caps/autoUpgrade").value_or(false);
}
bool QEVVmdbGuest_SetUpgraderParametersSupported(bool supported) {
    return SetBool(__func__, "guest/caps/upgraderParams", supported);
}
bool QEVVmdbGuest_SetGuestTempDirectoryVersion(int32_t version) {
    return SetInt(__func__, "guest/caps/guestTempDirectoryVersion", version);
}
bool QEVVmdbGuest_SetDnDVersion(int32_t version) {
    return SetInt(__func__, "qev/dnd/cap/dndGuestVersion", version);
}
int32_t QEVVmdbGuest_GetDnDVersion() {
    return GetInt(__func__, "qev/dnd/cap/dndGuestVersion").value_or(-1);
}
bool QEVVmdbGuest_SetCopyPasteVersion(int32_t version) {
    return SetInt(__func__, "qev/copypaste/cap/copyPasteGuestVersion", version);
}
int32_t QEVVmdbGuest_GetCopyPasteVersion() {
    return GetInt(__func__, "qev/copypaste/cap/copyPasteGuestVersion").value_or(-1);
}

bool QEVVmdb_ToolInstallCallback(int32_t status) {
    constexpr int32_t kFirstUnderWay = 2;
    constexpr int32_t kLastUnderWay = 6;
    const bool initiated = status >= kFirstUnderWay && status <= kLastUnderWay;
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(
            Vmdb_Set(context, "qev/guestTools/installState/val", initiated ? "initiated" : "none"));
        return Vmdb_SetInt(context, "qev/guestTools/installStatus", status);
    });
}
bool QEVVmdb_ToolInstallError(int32_t error) {
    return SetInt(__func__, "qev/guestTools/installError", error);
}
bool QEVVmdb_SetToolsCustomPath(const std::string& path) {
    return SetText(__func__, "qev/guestTools/customPath", path);
}
bool QEVVmdb_SetToolsInstallerActive(bool active) {
    return SetBool(__func__, "qev/guestTools/installerActive", active);
}
bool QEVVmdbGuest_ClearToolsInstallResults() {
    return Unset(__func__, "qev/guestTools/lastInstallStatus");
}
bool QEVVmdbGuest_SetToolsInstallResults(int32_t code) {
    constexpr int32_t kSuccess = 0;
    constexpr int32_t kNotFinished = 5;
    constexpr int32_t kFailure = 12;
    Log("%s received \"%d\"\n", __func__, code);
    if (code == kNotFinished) {
        return true;
    }
    if (code != kSuccess && code != kFailure) {
        Log("%s received unknown installation result %d.\n", __func__, code);
    }
    return SetText(__func__, "qev/guestTools/lastInstallStatus",
                   code == kSuccess   ? "success"
                   : code == kFailure ? "failure"
                                      : "unknown");
}
std::optional<std::string> QEVVmdbGuest_GetToolsUpgradePolicy() {
    return GetText(__func__, "qev/cfgState/val/toolPolicies/upgrade");
}

void QEVVmdb_SetToolsVersionStatus(bool installable, int status) {
    constexpr struct {
        const char* status;
        const char* installable;  // the older clients' words
        const char* notInstallable;
    } kStatuses[] = {
        {"unknown", "unknown", "notAvailable"},
        {"tooOld", "oldTools", "notAvailable"},
        {"supportedOld", "oldTools", "ok"},
        {"current", "ok", "ok"},
        {"supportedNew", "ok", "ok"},
        {"tooNew", "oldTools", "notAvailable"},
        {"blacklisted", "oldTools", "notAvailable"},
        {"noTools", "noTools", "notAvailable"},
        {"unmanaged", "unmanaged", "unmanaged"},
    };
    const bool known = status >= 0 && static_cast<size_t>(status) < std::size(kStatuses);
    const auto& row = kStatuses[known ? status : 0];
    const char* const old = installable ? row.installable : row.notInstallable;
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_Set(context, "qev/guestTools/versionStatus", old));
        VMDB_TRY(Vmdb_Set(context, "qev/guestTools/versionStatus2", row.status));
        return Vmdb_SetBool(context, "qev/guestTools/toolsAvailable", installable);
    });
    Log("%s: status value set to '%s', '%s', install %spossible\n", __func__, old, row.status,
        installable ? "" : "im");
}

void QEVVmdbGuest_SetToolsImagePath(const std::optional<std::string>& path) {
    if (path) {
        SetText(__func__, "guest/toolsImagePath", *path);
    }
}

bool QEVVmdbGuest_SetToolsVersion(int32_t version) {
    return SetInt(__func__, "guest/guestInfo/config/toolsVersion", version);
}
std::optional<int32_t> QEVVmdbGuest_GetToolsVersion() {
    const std::optional<int32_t> version = GetInt(__func__, "guest/guestInfo/config/toolsVersion");
    if (version == -1) {
        Log("%s did nothing; tools version has not yet been initialized\n", __func__);
        return std::nullopt;
    }
    return version;
}
std::optional<std::string> QEVVmdbGuest_GetGuestOsName() {
    return GetText(__func__, "guest/guestInfo/config/osName");
}
bool QEVVmdbGuest_SetGuestTempDirectory(const std::string& directory) {
    return SetText(__func__, "qev/guestTools/currentStatus/guestTempDirectory", directory);
}
bool QEVVmdbGuest_SetGuestConfDirectory(const std::string& directory) {
    return SetText(__func__, "qev/guestTools/currentStatus/guestConfDirectory", directory);
}

// ---- Packages: these act as the guest's tools --------------------------------------------------

namespace {

bool AsGuest(const char* name, const std::function<VmdbError(VmdbCtx*)>& work) {
    VmdbCtx* const context = QEVVmdb_GetGuestCtx();
    VmdbError error = Vmdb_SetCurrentPath(context, kVmPath);
    if (error >= 0) {
        error = work(context);
    }
    if (error < 0) {
        QEVVmdb_LogFailure(name, error);
    }
    return error >= 0;
}

}  // namespace

bool QEVVmdbGuest_SetToolsDeployPkgState(const ToolsDeployPkgState& state) {
    if (state.errorMessage.size() > kMaxDeployMessage) {
        Log("%s failed. errorMsg too long.\n", __func__);
        return false;
    }
    return AsGuest(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetCurrentPath(context, kDeployState));
        VMDB_TRY(Vmdb_SetInt(context, "state", state.state));
        VMDB_TRY(Vmdb_SetInt(context, "errorCode", state.errorCode));
        VMDB_TRY(
            Vmdb_SetInt(context, "errorMsgSize", static_cast<int32_t>(state.errorMessage.size())));
        return Vmdb_Set(context, "errorMsg", state.errorMessage);
    });
}

std::optional<ToolsDeployPkgState> QEVVmdbGuest_GetToolsDeployPkgState() {
    ToolsDeployPkgState state;
    const bool ok = AsGuest(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetCurrentPath(context, kDeployState));
        VMDB_TRY(Vmdb_GetInt(context, "state", &state.state));
        VMDB_TRY(Vmdb_GetInt(context, "errorCode", &state.errorCode));
        return Vmdb_Get(context, "errorMsg", &state.errorMessage);
    });
    return ok ? std::optional(state) : std::nullopt;
}

std::string QEVVmdbGuest_GetPendingToolsDeployPkg() {
    std::string package;
    AsGuest(__func__,
            [&](VmdbCtx* context) { return Vmdb_Get(context, kPendingPackage, &package); });
    return package;
}

bool QEVVmdbGuest_ClearPendingToolsDeployPkg() {
    return AsGuest(__func__, [](VmdbCtx* context) { return Vmdb_Unset(context, kPendingPackage); });
}
