/*
 * Learns which tools the guest has, rates them against the host's images and decides whether they
 * are upgraded. The guest's reports are parsed by the command handlers, held in lastReport and
 * recorded on the main thread; the first one after a power-on or restart also fetches the guest's
 * manifest. A worker compares that manifest, and HaveCompared puts the result in status, on which
 * the answers to the guest and the upgrade check depend. ToolsUpgrade_PowerOn resets the state for
 * each run, and ToolsUpgrade_PowerOff stops the reports before it frees the workers.
 */
#include "management/tools/install/toolsUpgrade.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <optional>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/dict/dictll.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/workerLib/workerLib.h"
#include "management/tools/backup/throttledJob.h"
#include "management/tools/guestOS.h"
#include "management/tools/install/toolInstall.h"
#include "management/tools/install/toolsInstallManager.h"
#include "management/tools/toolsInt.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/guestCaps.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"
#include "zorad/modules/ToolsInstallManager.h"

namespace {

using Status = ToolsVersionStatus;

// ---- State -------------------------------------------------------------------------------------

// Kinds of tools, as the guest tells them.
enum ToolsType : int32_t { TYPE_UNSET = -1, TYPE_UNKNOWN = 0, TYPE_WINDOWS = 1, TYPE_OTHER = 2 };
// The highest type that is taken as the guest tells it; higher ones become TYPE_UNKNOWN. Types 3
// and 4 keep their number in the fields, but RecordReport treats them as unmanaged.
constexpr int32_t kMostTypes = 4;

// As a signed field this is -1. Tools_GetVersionAndType then goes by what the disks have.
constexpr uint32_t kNotReported = 0xFFFFFFFF;

// These outlive the machine's power cycles.
Status status = Status::Unknown;
// Set once the check has led to no immediate upgrade, after which IsUpgradeDue refuses. A report
// after a guest restart clears it, and checkpoints carry it, so resuming a machine doesn't start
// an upgrade.
bool upgradeChecked = false;
// The guest's uptime in seconds when it last told it; a lower one means that the guest has
// restarted.
uint64_t lastUptimeS = 0;

struct State {
    bool needsManifest = true;  // the guest's, at its next report
    bool hasRestarted = false;  // since its last report
    int32_t upgradeVersion = 0;
    bool upgraderParameters = false;
    WorkerGroup* workers = nullptr;           // made when it is first needed
    std::unique_ptr<VmdbCtx> cacheDirectory;  // that a client chooses for the images' manifests
};
State state;

// Major, minor and micro versions, of 22, 5 and 5 bits.
std::string FormatVersion(uint32_t version) {
    // For example 10346 gives 10.3.10: 10346 >> 10 is 10, 10346 >> 5 is 323 with 3 in its low five
    // bits, and the lowest five bits of 10346 are 10.
    return std::to_string(version >> 10) + "." + std::to_string(version >> 5 & 0x1F) + "." +
           std::to_string(version & 0x1F);
}

bool IsOldWindows() {
    return GuestOS_IsWin9x(GuestOS_GetId()) || GuestOS_IsWinNT4(GuestOS_GetId());
}

// ---- Comparing ---------------------------------------------------------------------------------

struct Comparison {
    // Holds copies of all that the worker needs, so it doesn't have to read the configuration or
    // the fields while the main thread changes them.
    ToolsVersionGuest guest;
    std::string libDir;
    std::optional<std::string> hint;
    ToolsISOTrust need;
    Status result = Status::Unknown;
    void (*done)(const Comparison& comparison);
    ToolsManifestReason reason;
};

// The images are read, so a worker does it.
void Compare(const std::string& manifest, const DiskToolsVersion& tools,
             void (*done)(const Comparison&), ToolsManifestReason reason) {
    if (state.workers == nullptr) {
        state.workers = Worker_CreateGroup(1, 0, "Tools");
    }
    // Both functions below get this one pointer. The first only fills in the result; the second
    // takes ownership and frees it, so neither may keep it longer.
    auto* const comparison = new Comparison{
        .guest = {.system = GuestOS_GetConfiguredName().value_or(""),
                  .manifest = manifest,
                  .version = static_cast<uint32_t>(tools.version),
                  .type = tools.installType},
        .libDir = HostConfig_GetPathName("/usr/lib/zorvan", "libdir").value_or(""),
        .hint = ConfigDB_GetString(nullptr, "tools.hint.imageName"),
        .need = ConfigDB_GetBool(false, "tools.signature.validate")
                    ? ToolsISOTrust::Signed
                    : ToolsISOTrust::SignedIfPossible,
        .done = done,
        .reason = reason,
    };
    Worker_Dispatch(
        state.workers, Worker_NewTag(),
        [](void* data) {
            auto* const work = static_cast<Comparison*>(data);
            work->result =
                ToolsVersion_GetStatus(work->libDir, work->guest, work->hint, work->need);
        },
        comparison,
        [](void* data) {
            const std::unique_ptr<Comparison> work(static_cast<Comparison*>(data));
            // The machine can be gone by the time the result arrives. The comparison is then freed
            // without calling done, which would use the fields of a device that no longer exists.
            if (toolsState.device != nullptr) {
                work->done(*work);
            }
        },
        comparison);
}

// Shows the status to clients but doesn't store it in status. A rating made from the version alone
// therefore leaves status at Unknown, and IsUpgradable and Tools_FindUpgradeObstacle go on
// comparing version numbers. The fields count as changed only when the number differs, whereas
// QEVVmdb_SetToolsVersionStatus is called each time unless it is disabled.
void PublishStatus(Status newStatus) {
    const auto number = static_cast<int32_t>(newStatus);
    Tools_ChangeFields([&](ToolsFields* fields) {
        return std::exchange(fields->versionStatus, number) != number;
    });
    if (!ConfigDB_GetBool(false, "tools.statusMsgs.disable")) {
        QEVVmdb_SetToolsVersionStatus(Tools_IsoImageExists(), number);
    }
}

// Where the status isn't known from the guest's manifest, its version tells.
void SetVersionFields(const DiskToolsVersion& tools) {
    bool isNews = false;
    Tools_ChangeFields([&](ToolsFields* fields) {
        // Worked out before the fields are overwritten, since afterwards nothing would differ.
        isNews = fields->version != tools.version || fields->installType != tools.installType;
        fields->version = tools.version;
        fields->installType = tools.installType;
        return isNews;
    });
    // A status from a manifest or from RecordReport comes first; the version is consulted only
    // when there is none. The two special versions need no images to be rated.
    if (status != Status::Unknown) {
        PublishStatus(status);
    } else if (tools.version == static_cast<int32_t>(kToolsVersionNone)) {
        PublishStatus(Status::NoTools);
    } else if (tools.version == static_cast<int32_t>(kToolsVersionUnmanaged)) {
        PublishStatus(Status::Unmanaged);
    } else if (isNews) {
        Compare(
            "", tools, [](const Comparison& comparison) { PublishStatus(comparison.result); },
            ToolsManifestReason::Report);
    }
}

void SetAutoUpgradeSupported(bool supported) {
    QEVVmdbGuest_SetAutoUpgradeSupported(supported);
    ToolsInstallManager_ChangeFields(
        [&](ToolsInstallManagerFields* fields) { fields->autoUpgradeSupported = supported; });
}

// Keep is for a version that came from the disks themselves: it isn't written back, and it isn't
// announced as an installation.
enum class Disks { Keep, Write };
void SetVersionAndType(const DiskToolsVersion& tools, Disks disks) {
    constexpr char kName[] = "Tools_SetVersionAndType";
    bool isKnown = false;
    Tools_ChangeFields([&](ToolsFields* fields) {
        isKnown = fields->version == tools.version && fields->installType == tools.installType;
        return false;
    });
    // A guest that repeats its version causes no write to the disks and no event for clients. The
    // type counts too, so the same version with another type goes through.
    if (isKnown) {
        Log("%s did nothing; new tools version (%d) and type (%d) match old Tools version and "
            "type\n",
            kName, tools.version, tools.installType);
        return;
    }
    Log("TOOLS setting legacy tools version to '%d' type %d, manifest status is %d\n",
        tools.version, tools.installType, static_cast<int>(status));
    QEVVmdbGuest_SetToolsVersion(tools.version);
    if (disks == Disks::Write) {
        Disk_SetToolsVersion(tools);
    }
    SetVersionFields(tools);
    if (disks == Disks::Keep) {
        // What follows tells clients that the tools were installed or removed, which isn't so when
        // a machine merely powers on with what its disks say.
        return;
    }
    // Tools that have gone take their capabilities with them, and the raised counter lets clients
    // notice the change. As there is no manifest to publish, a fixed text takes its place: "no
    // tools" here and "null" for unmanaged tools.
    if (tools.version == static_cast<int32_t>(kToolsVersionNone)) {
        Tools_BumpUpdateCounter();
        Tools_PublishManifestInfo("no tools", ToolsManifestReason::Installation);
        ToolsRunningStatus_ResetCapabilities();
    } else if (tools.version == static_cast<int32_t>(kToolsVersionUnmanaged)) {
        Tools_PublishManifestInfo("null", ToolsManifestReason::Installation);
    }
}

// ---- Deciding on an upgrade --------------------------------------------------------------------

// Tools that still work but are old: whether they are worth an upgrade.
bool UpgradesSupportedOld() { return ConfigDB_GetBool(true, "tools.supportedOld.autoupgrade"); }

// A management client can have asked for one upgrade, which its settings then no longer ask for.
bool TakeClientsWish() {
    constexpr char kUpgrade[] = "kry.upgradeToolsAtPowerCycle";
    constexpr char kSilent[] = "kry.toolsSilentInstallation";
    // Only the machine's own configuration counts. A default from another layer would come back
    // after ConfigDB_Unset and ask for an upgrade each time.
    if (!ConfigDB_IsDefinedInDictionary(ConfigLayer::Config, kUpgrade)) {
        return false;
    }
    const bool wanted = ConfigDB_GetBool(false, kUpgrade);
    if (wanted) {
        Log("TOOLS need to be upgraded according to KRY policy.\n");
        if (ConfigDB_GetBool(false, kSilent)) {
            Log("TOOLS kry.toolsSilentInstallation config flag is TRUE.\n");
            ToolInstall_SetQuietOnce(true);
        }
    }
    // Both settings go even if the wish was FALSE, and the file is saved at once, so the wish
    // can't be granted a second time after a restart of the process.
    ConfigDB_Unset(kUpgrade);
    ConfigDB_Unset(kSilent);
    ConfigDB_WriteConfig();
    return wanted;
}

bool IsUpgradeDue() {
    const bool byPolicy = Tools_IsAutoUpgradeAllowedByPolicy();
    Log("TOOLS %s be autoupgraded according to upgrade policy.\n",
        byPolicy ? "need to" : "need not");
    // Returns before the client's wish is taken, so the wish stays in the configuration for the
    // next check that counts.
    if (upgradeChecked) {
        Log("TOOLS Resumed after power-on autoupgrade check.\n");
        return false;
    }
    // The wish is asked for first so that it is used up even when the policy alone would do. In
    // the other order the evaluation would stop at byPolicy and leave the wish to trigger another
    // upgrade later.
    return TakeClientsWish() || byPolicy;
}

// The first tools that upgrade themselves don't say so.
constexpr int32_t kFirstSelfUpgrading = 6404;
constexpr int32_t kFirstAnnouncing = 6528;

void CheckForAutoUpgrade() {
    constexpr char kName[] = "ToolsCheckForAutoUpgrade";
    const int32_t version = Tools_GetVersionAndType().version;
    // From 6404 up to 6527 the support is assumed from the version; from 6528 on it waits for
    // tools.capability.auto_upgrade.
    if (version >= kFirstSelfUpgrading && version < kFirstAnnouncing) {
        SetAutoUpgradeSupported(true);
    }
    // The obstacles come first because IsUpgradeDue uses up a client's wish, which would be lost
    // on tools that can't be upgraded now.
    if (Tools_FindUpgradeObstacle() == TOOL_INSTALL_SUCCESS && IsUpgradeDue() &&
        !ToolInstall_IsActive()) {
        // Waiting for the shutdown needs both: tools that can do it and the setting that allows
        // it. Otherwise the upgrade starts now, and the check isn't marked as done here.
        if (!toolsState.upgradesAtShutdown || !Tools_IsUpgradeAtShutdownEnabled()) {
            Log("%s: starting tools auto upgrade\n", kName);
            ToolInstall_StartAutoUpgrade();
            return;
        }
        Log("%s: Defering upgrade to shutdown\n", kName);
    }
    Tools_SetAutoupgradeChecked(true);
}

// ---- The guest's manifest ----------------------------------------------------------------------

constexpr uint64_t kMaxManifestBytes = 1 << 20;

void HaveCompared(const Comparison& comparison) {
    // Must be set before the two calls below, since both read it: one publishes it beside the
    // manifest, the other prefers it to the version.
    status = comparison.result;
    Log("ToolsUpdateManifestInfo: Compared tools manifest from host and from the guest. Status = "
        "%d.\n",
        static_cast<int>(status));
    Tools_PublishManifestInfo(comparison.guest.manifest, comparison.reason);
    SetVersionFields({.version = static_cast<int32_t>(comparison.guest.version),
                      .installType = comparison.guest.type});
    // Only the guest's own report may lead to an upgrade. After an installation the manifest is
    // fetched just to be published and compared.
    if (comparison.reason == ToolsManifestReason::Report) {
        CheckForAutoUpgrade();
    }
}

void HaveManifest(bool ok, uint32_t error, std::string text, ToolsManifestReason reason) {
    const DiskToolsVersion tools = Tools_GetVersionAndType();
    // For these guests a manifest of one line is made from the version, for example with 10.3.10
    // for 10346. NetWare gets it even if a file was copied, old Windows only if the copy failed.
    if (GuestOS_IsNetware(GuestOS_GetId()) || (!ok && IsOldWindows())) {
        text.clear();
        DictLL_MarshalLine("legacy.version", FormatVersion(static_cast<uint32_t>(tools.version)),
                           &text);
        ok = true;
    }
    if (ok) {
        return Compare(text, tools, HaveCompared, reason);
    }
    Log("Failed to copy tools manifest file. success = %u, hgfsError = %u.\n", ok, error);
    // Without a manifest the version still gives a rating. The status has been Unknown since the
    // copy started, so the check that follows compares version numbers.
    SetVersionFields(tools);
    if (reason == ToolsManifestReason::Report) {
        CheckForAutoUpgrade();
    }
}

int TakeManifest(std::string* text, std::span<const uint8_t> data, uint64_t offset) {
    // The offset is tested first so that the subtraction can't wrap around. With the limit of
    // 1048576 bytes, 6 bytes at 1048570 still fit and 7 don't. The guest decides how much it
    // sends, so without the limit it could make the string grow at will.
    if (offset > kMaxManifestBytes || data.size() > kMaxManifestBytes - offset) {
        GUEST_LOG("Manifest file from the guest is unexpectedly large.\n");
        return EFBIG;
    }
    // Never shrinks, so a piece that arrives again or out of order doesn't cut off later ones. A
    // gap holds zero bytes until it is filled.
    text->resize(std::max<size_t>(text->size(), offset + data.size()));
    std::ranges::copy(data, text->begin() + static_cast<ptrdiff_t>(offset));
    return 0;
}

// ---- What the guest reports --------------------------------------------------------------------

void SetStatus(Status newStatus, const char* name) {
    if (std::exchange(status, newStatus) != newStatus) {
        Log("TOOLS Setting toolsVersionStatus = %s\n", name);
    }
}

void RecordReport(const DiskToolsVersion& tools) {
    const auto version = static_cast<uint32_t>(tools.version);
    // Besides the special version, tools count as unmanaged if their type is unknown, is above
    // TYPE_OTHER, or is TYPE_OTHER on a ZULkernel guest. Their manifest is never fetched.
    const bool isUnmanaged =
        version == kToolsVersionUnmanaged || tools.installType == TYPE_UNKNOWN ||
        tools.installType > TYPE_OTHER ||
        (tools.installType == TYPE_OTHER && GuestOS_IsZULkernel(GuestOS_GetId()));
    if (version == kToolsVersionNone) {
        SetStatus(Status::NoTools, "TOOLS_STATUS_NO_TOOLS");
    } else if (isUnmanaged) {
        // The two special statuses don't fit a version that is managed again, so the status
        // returns to Unknown. One that came from a manifest stays until a newer comparison
        // replaces it.
        SetStatus(Status::Unmanaged, "TOOLS_STATUS_UNMANAGED");
    } else if (status == Status::NoTools || status == Status::Unmanaged) {
        SetStatus(Status::Unknown, "TOOLS_STATUS_UNKNOWN");
    }
    // Comes after the status has been settled, because SetVersionFields publishes that status and
    // looks at the version only if it is Unknown.
    SetVersionAndType(tools, Disks::Write);
    VMAutomation_ReportToolsVersion(version);
    // A restarted guest may have other tools than before, so its manifest is wanted again and the
    // upgrade check may run once more.
    if (std::exchange(state.hasRestarted, false)) {
        Tools_SetAutoupgradeChecked(false);
        state.needsManifest = true;
    }
    // NetWare's manifest is made from the version, so each report has to renew it.
    state.needsManifest |= GuestOS_IsNetware(GuestOS_GetId());
    // The request is cleared only when the manifest is really fetched. A guest that first reports
    // no tools and later managed ones still gets its manifest read, because the exchange isn't
    // reached in the first case.
    if (status != Status::NoTools && status != Status::Unmanaged &&
        std::exchange(state.needsManifest, false)) {
        Tools_CopyGuestManifest(ToolsManifestReason::Report);
    }
}

// The guest's last report, for the main thread. It reaches the disks, clients and the log, so they
// don't get each that a guest may send.
std::optional<DiskToolsVersion> lastReport;  // guarded by the VM lock
// Reports that come faster than one a second overwrite each other in lastReport, and only the
// latest is recorded. One that is still waiting when the device has gone is taken out and dropped.
ThrottledJob recordReport(
    [] {
        if (const auto tools = std::exchange(lastReport, {});
            tools && toolsState.device != nullptr) {
            RecordReport(*tools);
        }
    },
    1'000'000);

bool Report(uint32_t version, int32_t type, std::string* reply) {
    // A version above the highest one is only logged. The command still counts as handled and the
    // last report stays, so 2147483648 after 10240 leaves 10240. Up to this limit the value fits
    // the signed field without becoming negative.
    if (version > kToolsVersionUnmanaged) {
        GUEST_LOG("%s failed. tools version (%u) is too large\n", "Tools_SetVersionAndType",
                  version);
        return true;
    }
    lastReport = {static_cast<int32_t>(version), type};
    recordReport.Request();
    reply->clear();
    return true;
}

bool TakeVersion(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                 std::string* reply) {
    size_t position = 0;
    uint32_t version;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    if (!StrUtil_NextTokenUint32(&version, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Invalid version");
    }
    // This command carries no type, so it is derived: 0 gives -1, the unmanaged version gives 0,
    // and other versions give 1 on Windows and 2 elsewhere. On a Debian guest 10346 is thus
    // recorded with type 2.
    const int32_t type = version == kToolsVersionNone         ? TYPE_UNSET
                         : version == kToolsVersionUnmanaged  ? TYPE_UNKNOWN
                         : GuestOS_IsWindows(GuestOS_GetId()) ? TYPE_WINDOWS
                                                              : TYPE_OTHER;
    GUEST_LOG("TOOLS Received tools.set.version rpc call, version = %u, type is %d\n", version,
              type);
    return Report(version, type, reply);
}

bool TakeVersionAndType(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                        std::string* reply) {
    size_t position = 0;
    uint32_t version;
    uint32_t type;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "2 arguments expected");
    }
    if (!StrUtil_NextTokenUint32(&version, &position, arguments, " ") ||
        !StrUtil_NextTokenUint32(&type, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Invalid arguments");
    }
    GUEST_LOG("TOOLS Received tools.set.versiontype rpc call, version = %u, type = %u\n", version,
              type);
    // The range is checked while the type is still unsigned. Cast first, 4294967295 would become
    // -1 and pass for TYPE_UNSET; now it becomes TYPE_UNKNOWN, like 5 or 7.
    return Report(version, type > kMostTypes ? TYPE_UNKNOWN : static_cast<int32_t>(type), reply);
}

// Tells the stored status, not the published one, so the guest sees Unknown as long as only its
// version has been rated.
bool TellVersionStatus(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    *reply = std::to_string(static_cast<uint32_t>(status));
    return true;
}

bool TellPackageVersion(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                        std::string* reply) {
    // The answer is "0" without an image, since the packaged version is of no use to a guest that
    // can't get it.
    if (!arguments.empty()) {
        return ToolsRefuse(reply, "No argument expected");
    }
    *reply = Tools_IsoImageExists() ? std::to_string(kPackagedToolsVersion) : "0";
    return true;
}

bool IsUpgradable() {
    switch (status) {
        case Status::TooOld:
        case Status::TooNew:
        case Status::Blacklisted:
            return true;
        // Whether users are warned can be set apart from whether the upgrade happens by itself.
        // Unset gives -1 and follows tools.supportedOld.autoupgrade; 0 and 1 decide directly.
        case Status::SupportedOld: {
            const int32_t warns = ConfigDB_GetTriState(-1, "tools.supportedOld.warn");
            return warns == -1 ? UpgradesSupportedOld() : warns == 1;
        }
        // Without a rating the numbers decide: 10240 is below 10346 and can be upgraded, 10346
        // itself can't. No tools at all have version 0, so they can be.
        case Status::NoTools:
        case Status::Unknown:
            return static_cast<uint32_t>(Tools_GetVersionAndType().version) < kPackagedToolsVersion;
        default:
            return false;
    }
}

bool TellIsUpgradable(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                      std::string* reply) {
    if (!arguments.empty()) {
        return ToolsRefuse(reply, "No argument expected");
    }
    *reply = Tools_IsoImageExists() && IsUpgradable() ? "1" : "0";
    return true;
}

bool TakeAutoUpgrade(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string* reply) {
    size_t position = 0;
    int32_t version;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    if (!StrUtil_NextTokenInt32(&version, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Non-integer argument");
    }
    // Stored at once, so Tools_GetAutoUpgradeVersion answers with it right after the command;
    // clients see it when the main thread has run the function below.
    state.upgradeVersion = version;
    GUEST_LOG("TOOLS autoupgrade protocol version %d\n", version);
    Tools_RunOnMainThread([version] {
        QEVVmdbGuest_SetAutoUpgradeVersion(version);
        SetAutoUpgradeSupported(true);
    });
    return true;
}

bool TakeUpgraderParameters(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                            std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    Tools_RunOnMainThread([] { Tools_SetUpgraderParametersSupported(true); });
    return true;
}

// tools.set.version is open to each caller, but the variant with a type is limited to a privileged
// toolbox, as it lets the caller choose the type instead of having it derived.
constexpr ToolsCommand kCommands[] = {
    {GUESTRPC_SET_VERSION, "setVersionDisable", "tools.set.version", TakeVersion},
    {GUESTRPC_SET_VERSION_TYPE,
     "setVersionDisable",
     "tools.set.versiontype",
     TakeVersionAndType,
     {.privilegedOnly = true, .application = "toolbox"}},
    {GUESTRPC_TOOLS_VERSION_STATUS, "qevGetToolsIsUpgradableDisable",
     "qev.tools.get_version_status", TellVersionStatus},
    {GUESTRPC_TOOLS_PKG_VERSION, "qevGetToolsPkgVersionDisable", "qev.capability.tools_pkg_version",
     TellPackageVersion},
    {GUESTRPC_TOOLS_IS_UPGRADABLE, "qevGetToolsIsUpgradableDisable",
     "qev.capability.tools_is_upgradable", TellIsUpgradable},
    {GUESTRPC_CAP_AUTO_UPGRADE, "autoUpgradeDisable", "tools.capability.auto_upgrade",
     TakeAutoUpgrade},
    {GUESTRPC_CAP_UPGRADER_PARAMETERS, "upgraderParametersDisable",
     "tools.capability.upgrader_parameters", TakeUpgraderParameters},
};

}  // namespace

const std::span<const ToolsCommand> toolsUpgradeCommands = kCommands;

// ---- Power and checkpoints ---------------------------------------------------------------------

namespace {

constexpr char kCacheDirectory[] = "guest/guestInfo/toolsManifestInfo/hostManifestCacheDir";

// Reads the value itself and ignores the updates, so ToolsUpgrade_PowerOn can call it directly. A
// missing or empty value changes nothing, and the directory set before stays in use.
void TakeCacheDirectory(void* /*data*/, std::span<const VmdbUpdate> /*updates*/) {
    std::string directory;
    if (state.cacheDirectory != nullptr &&
        Vmdb_Get(state.cacheDirectory.get(), kCacheDirectory, &directory) >= 0 &&
        !directory.empty()) {
        ToolsVersion_SetHostManifestCacheDir(directory);
    }
}

}  // namespace

void ToolsUpgrade_PowerOn() {
    // Replaces the state as a whole, so the manifest is wanted again and the capabilities are
    // forgotten. The worker group must have been freed by ToolsUpgrade_PowerOff, or its pointer
    // would be lost here.
    state = {};
    state.cacheDirectory = QEVVmdb_AllocCtxWithCallbacks();
    if (state.cacheDirectory == nullptr ||
        Vmdb_RegisterCallback(state.cacheDirectory.get(), kCacheDirectory, VMDB_CB_UPDATES,
                              TakeCacheDirectory) < 0) {
        Log("%s failed to register ToolsHostManifestCacheDirCallback\n", "ToolsVmdbInit");
    }
    // A directory that was chosen before the callback was registered brings no update, so it is
    // fetched once by hand.
    TakeCacheDirectory(nullptr, {});
    // What the disks have, until the guest reports.
    Tools_RunOnMainThread([] { SetVersionAndType(Tools_GetVersionAndType(), Disks::Keep); });
}

void ToolsUpgrade_PowerOff() {
    // Comes first because recording a report can start a comparison, which would create the worker
    // group anew after it was freed. The group is waited for before it goes, since a comparison
    // may still be reading the images.
    recordReport.Finish();
    state.cacheDirectory.reset();
    if (WorkerGroup* const workers = std::exchange(state.workers, nullptr)) {
        Worker_WaitGroup(workers);
        Worker_FreeGroup(workers);
    }
}

void ToolsUpgrade_Checkpoint(CheckpointState* checkpoint) {
    // This bit is part of saved checkpoints, so changing it would make older ones lose their mark.
    constexpr uint32_t kUpgradeChecked = 0x20;
    uint32_t flags = upgradeChecked ? kUpgradeChecked : 0;
    // The same call saves and restores, so the flag is taken over only when restoring.
    if (Checkpoint_Uint32(checkpoint, "tools.state", &flags) && Checkpoint_IsRestoring()) {
        upgradeChecked = (flags & kUpgradeChecked) != 0;
    }
    // Without this, going back from an uptime of 5000 s to a snapshot taken at 100 s would look
    // like a restart as soon as the guest told 101.
    Checkpoint_Item(checkpoint, "tools.guestUptime", &lastUptimeS);
}

// Takes back what TakeAutoUpgrade announced: with the guest's service gone, nobody there could
// carry out an upgrade.
void ToolsUpgrade_ServiceEnded() {
    state.upgradeVersion = 0;
    QEVVmdbGuest_SetAutoUpgradeVersion(0);
    SetAutoUpgradeSupported(false);
}

// ---- For clients -------------------------------------------------------------------------------

bool ToolsUpgrade_SetPolicy(int32_t policy) {
    // The index is the policy's number in ToolsFields::UpgradePolicy, to which it is cast below,
    // so the order must match that enumeration.
    static constexpr const char* kPolicies[] = {"useGlobal", "manual", "upgradeAtPowerCycle"};
    if (policy < 0 || policy >= static_cast<int>(std::size(kPolicies))) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.tools.invalidUpgradePolicy)Invalid upgrade policy value (%d).", policy);
        return false;
    }
    Tools_ChangeFields([&](ToolsFields* fields) {
        fields->upgradePolicy = static_cast<ToolsFields::UpgradePolicy>(policy);
        return true;
    });
    ConfigDB_SetString(kPolicies[policy], "tools.upgrade.policy");
    ToolsSaveConfig();
    return true;
}

// Compares anew even if the version hasn't changed, which SetVersionFields wouldn't do; this picks
// up other images or another cache directory. No tools and unmanaged tools are left out, as their
// status doesn't depend on the images.
void ToolsUpgrade_RefreshStatus() {
    const DiskToolsVersion tools = Tools_GetVersionAndType();
    const auto version = static_cast<uint32_t>(tools.version);
    const bool isComparable = version != kToolsVersionNone && version < kToolsVersionUnmanaged;
    Log("ToolsRefreshVersionStatus: %s a version status computation, version: %d, type: %d\n",
        isComparable ? "queue" : "skip", tools.version, tools.installType);
    if (isComparable) {
        Compare(
            "", tools, [](const Comparison& comparison) { PublishStatus(comparison.result); },
            ToolsManifestReason::Report);
    }
}

// ---- For the others ----------------------------------------------------------------------------

DiskToolsVersion Tools_GetVersionAndType() {
    std::optional<DiskToolsVersion> known;
    Tools_ChangeFields([&](ToolsFields* fields) {
        // What the guest has reported takes precedence; the disks serve only until then.
        if (static_cast<uint32_t>(fields->version) != kNotReported) {
            known = {.version = fields->version, .installType = fields->installType};
        }
        return false;
    });
    if (known) {
        return *known;
    }
    const DiskToolsVersion stored = Disk_GetToolsVersion();
    // A stored version above 2147483647 appears negative as a signed number. It is replaced by
    // version 0, which later code treats as no tools, so it can't pass for -1, the mark of a
    // missing report.
    if (stored.version < 0) {
        Log("%s: Tools version from disk (%d) is too large; resetting version to 0\n", __func__,
            stored.version);
        return {};
    }
    return stored;
}

uint32_t Tools_GetVersion() { return static_cast<uint32_t>(Tools_GetVersionAndType().version); }

bool Tools_IsoImageExists() {
    const std::optional<std::string> image = GuestOS_GetToolsImageName();
    // An empty image counts as none, so no upgrade is offered from it.
    return image && File_GetSizeByPath(*image) > 0;
}

void Tools_CopyGuestManifest(ToolsManifestReason reason) {
    // The old rating may belong to tools that have since been replaced. Until the new comparison
    // is in, the version decides.
    status = Status::Unknown;
    if (!Tools_IsoImageExists()) {
        Log("%s did not ship with the tools ISO.\n", ProductState_GetName());
        // Without an image there will be no comparison to start the upgrade check, so it is marked
        // as done here.
        if (reason == ToolsManifestReason::Report) {
            Tools_SetAutoupgradeChecked(true);
        }
        return;
    }
    const std::optional<std::string> server = Tools_GetHgfsChannel();
    const char* const separator = GuestOS_IsWindows(GuestOS_GetId()) ? "\\" : "/";
    const std::string path = Tools_GetGuestConfDirectory() + separator + "manifest.txt";
    // The copy goes on after this function has returned, so the reader and the completion share
    // the text; a local string would be gone by then.
    const auto text = std::make_shared<std::string>();
    Log("Starting copy guest manifest.\n");
    HGFileCopy_TransferFileUsingReader(
        {.transfer = [text](std::span<uint8_t> data, uint64_t offset,
                            uint32_t*) { return TakeManifest(text.get(), data, offset); }},
        path,
        {.transport = ToolsGetFileTransport(server.value_or("")),
         .completion =
             [text, reason](bool ok, uint32_t error) {
                 if (toolsState.device != nullptr) {
                     HaveManifest(ok, error, std::move(*text), reason);
                 }
                 return true;
             }},
        ToolsGetCopyFlags(HGFILECOPY_SILENT | HGFILECOPY_DELETE_ALL | HGFILECOPY_OVERWRITE),
        std::nullopt, HGFileCopyDirection::FromGuest);
}

void Tools_PublishManifestInfo(const std::string& manifest, ToolsManifestReason reason) {
    // Text that isn't valid UTF-8 goes to neither place, so clients keep the last manifest and not
    // one that they can't parse.
    if (!Unicode_IsValidUTF8String(manifest)) {
        Log("Failed to set tools manifest to vmdb as it wasn't valid utf8 data.\n");
        return;
    }
    const bool afterInstallation = reason == ToolsManifestReason::Installation;
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
        const std::string path = "guest/guestInfo/toolsManifestInfo/";
        const VmdbError errors[] = {
            Vmdb_Set(context, path + "dataBuffer", manifest),
            Vmdb_SetInt(context, path + "dataSize", static_cast<int32_t>(manifest.size())),
            Vmdb_Set(context, path + "vmCfgPath", ConfigDB_GetConfigFilePath().value_or("")),
            Vmdb_SetInt(context, path + "zrvToolsStatus", static_cast<int32_t>(status)),
            Vmdb_SetBool(context, path + "onInstallEvent", afterInstallation),
        };
        // All five values are set even if one fails. Errors are negative, so the smallest result
        // is an error if there is any.
        return *std::ranges::min_element(errors);
    });
    ToolsInstallManager_PublishManifest(manifest, status, afterInstallation);
}

void Tools_BumpUpdateCounter() {
    const int32_t counter = ToolsInstallManager_BumpUpdateCounter();
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
        return Vmdb_SetInt(context, "guest/guestInfo/toolsUpdateCounter", counter);
    });
}

bool Tools_IsAutoUpgradeAllowedByPolicy() {
    ToolsFields::UpgradePolicy policy = ToolsFields::TOOLS_UPGRADE_MANUAL;
    Tools_ChangeFields([&](ToolsFields* fields) {
        policy = fields->upgradePolicy;
        return false;
    });
    // The machine's own policy is final unless it defers to the global one. Should the fields not
    // be available, the initial value stands and nothing is upgraded by itself.
    if (policy != ToolsFields::TOOLS_UPGRADE_USE_GLOBAL) {
        return policy == ToolsFields::TOOLS_UPGRADE_AT_POWERCYCLE;
    }
    // The default guarantees a value to dereference. Here upgradeAlways means the same as
    // upgradeAtPowerCycle; anything else, a misspelt value included, counts as manual.
    const std::string global = *Preference_GetString("manual", "tools.upgrade.policy");
    Log("TOOLS global tools upgrade policy \"%s\"\n", global.c_str());
    return global == "upgradeAlways" || global == "upgradeAtPowerCycle";
}

bool Tools_IsRunProgramUpgradeSupported() {
    constexpr int32_t kLastThatRunsPrograms = 7231;
    const int32_t version = Tools_GetVersionAndType().version;
    const GuestOSId guest = GuestOS_GetId();
    // The versions from 6528 to 6559, all of 6.12, are left out, and 7231, which is 7.1.31, is the
    // last that qualifies. So 6527 and 6560 pass on Windows and Linux, and 6540 and 7232 don't.
    return !(version >= kFirstAnnouncing && version < 6560) && version <= kLastThatRunsPrograms &&
           (GuestOS_IsWindows(guest) || GuestOS_IsLinux(guest));
}

ToolInstallError Tools_FindUpgradeObstacle() {
    constexpr int32_t kLastThatRunsPrograms = 7231;
    const int32_t version = Tools_GetVersionAndType().version;
    Log("TOOLS installed legacy version %d, available legacy version %u\n", version,
        kPackagedToolsVersion);
    Log("TOOLS manifest update status is %d\n", static_cast<int>(status));
    // Up to 7231 an upgrade depends on running a program in the guest; newer tools pass on any
    // guest. For example 6400 is too old, 6540 falls in the gap above, and 10240 goes on to the
    // next test.
    if (version < kFirstSelfUpgrading ||
        (version <= kLastThatRunsPrograms && !Tools_IsRunProgramUpgradeSupported())) {
        Log("TOOLS cannot be autoupgraded.\n");
        return TOOL_INSTALL_AUTO_NOT_SUPPORTED;
    }
    const bool isUnknown = status == Status::NoTools || status == Status::Unknown;
    // Comes before the look at the image, so current tools are reported as up to date even where
    // no image exists. A status of Unknown or NoTools falls back on the numbers: 10346 is up to
    // date, 10240 isn't.
    if (status == Status::Current || status == Status::SupportedNew ||
        status == Status::Unmanaged ||
        (status == Status::SupportedOld && !UpgradesSupportedOld()) ||
        (isUnknown && static_cast<uint32_t>(version) >= kPackagedToolsVersion)) {
        return TOOL_INSTALL_UP_TO_DATE;
    }
    if (!Tools_IsoImageExists()) {
        Log("TOOLS %s did not ship with the tools ISO.\n", ProductState_GetName());
        return TOOL_INSTALL_NO_IMAGE;
    }
    Log("TOOLS can be autoupgraded.\n");
    return TOOL_INSTALL_SUCCESS;
}

bool Tools_IsUpgradeAtShutdownEnabled() {
    return ConfigDB_GetBool(false, "tools.upgrade.EnableUpgradeAtShutdown");
}

void Tools_SetAutoupgradeChecked(bool checked) {
    Log("TOOLS Setting autoupgrade-checked %s.\n", checked ? "TRUE" : "FALSE");
    upgradeChecked = checked;
}

int32_t Tools_GetAutoUpgradeVersion() { return state.upgradeVersion; }
bool Tools_GetUpgraderParametersSupported() { return state.upgraderParameters; }
void Tools_SetUpgraderParametersSupported(bool supported) {
    state.upgraderParameters = supported;
    QEVVmdbGuest_SetUpgraderParametersSupported(supported);
}

void Tools_GuestUptimeChanged(const std::string& seconds) {
    constexpr char kResultKey[] = "guestinfo.toolsInstallErrCode";
    constexpr char kRestartNeeded[] = "3010";
    VMAutomationPublishUptime();
    uint64_t uptimeS;
    if (!StrUtil_ParseUint64(&uptimeS, seconds)) {
        return;
    }
    // An uptime of 100 followed by 1 is a restart; an equal or higher one isn't, and 0 is never
    // taken for one. The flag only takes effect at the next version report, in RecordReport.
    if (uptimeS != 0 && uptimeS < lastUptimeS) {
        GUEST_LOG("TOOLS soft reset detected.\n");
        state.hasRestarted = true;
        std::string result;
        // The installer's result asked for a restart, which has just happened, so it is cleared;
        // other results are kept for whoever reads them.
        if (GuestVars_Get(kResultKey, &result) == GUESTVARS_OK && result == kRestartNeeded) {
            GuestVars_Set(kResultKey, "0", GUESTVARS_FROM_GUEST);
            Log("TOOLS cleared %s.\n", kResultKey);
        }
    }
    lastUptimeS = uptimeS;
}
