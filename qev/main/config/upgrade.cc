/*
 * Checks at power-on that the program can run the machine's virtual hardware, converts a
 * configuration of an earlier format, and runs a scheduled hardware upgrade when the machine
 * starts, stops or reboots. The schedule is kept in the configuration itself, where management
 * clients set it and the result of a run is recorded. A run goes through Upgrade_DoUpgrade, which
 * decides with UpgradeCheck and then lets UpgradeConfig work on a clone that replaces the
 * configuration only at the end. Two variables carry the reason for a stop to UpgradePowerOffCb,
 * so UpgradeLate_PowerOff must run before it.
 */
#include "qev/main/config/upgrade.h"

#include <algorithm>

#include "lib/config/cfgView.h"
#include "lib/hwversion/hwversion.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/upgradeVM/upgradeVM.h"
#include "lib/user/msg.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/restore.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "zorad/modules/Upgrade.h"

namespace {

using UpgradeState = UpgradeFields::UpgradeStateType;
using UpgradeWhen = UpgradeFields::UpgradeWhenType;

constexpr int32_t kConfigVersion = 8;  // of the files of every machine that this program runs
constexpr int32_t kNewestVersion = HWVERSION_CURRENT;

constexpr char kStateKey[] = "virtualHW.scheduledUpgrade.state";
constexpr char kWhenKey[] = "virtualHW.scheduledUpgrade.when";
constexpr char kVersionKey[] = "virtualHW.scheduledUpgrade.version";
constexpr char kReasonKey[] = "virtualHW.scheduledUpgrade.reason";
constexpr char kNeedsPowerOnKey[] = "virtualHW.scheduledUpgrade.poweredOffNeedsPowerOn";

// The row with -1 ends the table. The first row has a null text too, but for the state that has no
// word in the file.
constexpr CfgEnumEntry kStates[] = {{nullptr, UpgradeFields::UPGRADE_STATE_NONE},
                                    {"scheduled", UpgradeFields::UPGRADE_STATE_SCHEDULED},
                                    {"done", UpgradeFields::UPGRADE_STATE_DONE},
                                    {"failed", UpgradeFields::UPGRADE_STATE_FAILED},
                                    {nullptr, -1}};
constexpr CfgEnumEntry kWhens[] = {{nullptr, UpgradeFields::UPGRADE_WHEN_NEVER},
                                   {"safe", UpgradeFields::UPGRADE_WHEN_SAFE},
                                   {"always", UpgradeFields::UPGRADE_WHEN_ALWAYS},
                                   {nullptr, -1}};

// What the machine's power-off is, once it is known.
enum class PowerOffKind { None, Reset, PowerOff } powerOffKind;
// A reboot of the guest became a power cycle, so that the upgrade can run.
bool rebootForUpgrade = false;

// --- The schedule ---

UpgradeState GetState() {
    return static_cast<UpgradeState>(CfgView_GetEnum(ConfigDB_GetCfgView(), kStateKey, kStates));
}
void SetState(UpgradeState state) {
    CfgView_SetEnum(ConfigDB_GetCfgView(), nullptr, kStateKey, kStates, state);
}

UpgradeWhen GetWhen() {
    return static_cast<UpgradeWhen>(CfgView_GetEnum(ConfigDB_GetCfgView(), kWhenKey, kWhens));
}

// The time counts only while the state is "scheduled". With when = "always" and state = "failed"
// the answer is NEVER, so a leftover time starts nothing.
UpgradeWhen UpgradeGetSchedule() {
    return GetState() == UpgradeFields::UPGRADE_STATE_SCHEDULED ? GetWhen()
                                                                : UpgradeFields::UPGRADE_WHEN_NEVER;
}

// Takes the machine's lock, which ConvertConfigFile and UpgradeConfig also hold while they replace
// settings, so that no half-changed configuration of theirs is written.
void WriteConfig() {
    const RecLockScope lock(VM_GetLock());
    ConfigDB_WriteConfig();
}

// The write comes before the publishing of the fields, which FieldsGet reads from the same
// configuration.
void Save() {
    WriteConfig();
    Upgrade_Publish();
}

// An empty list means success; any message means failure and becomes the stored reason. Either way
// the state is no longer "scheduled", so a failed upgrade isn't tried again until someone
// schedules it anew.
void UpgradeFinish(const MsgList& messages) {
    if (MsgList_HasMsg(messages)) {
        MsgList_Log(messages);
        SetState(UpgradeFields::UPGRADE_STATE_FAILED);
        ConfigDB_SetString(Msg_ListToString(messages).c_str(), kReasonKey);
    } else {
        SetState(UpgradeFields::UPGRADE_STATE_DONE);
        ConfigDB_Unset(kReasonKey);
    }
    ConfigDB_Unset(kWhenKey);
    ConfigDB_Unset(kVersionKey);
    Save();
}

// `softPowerOff` matters only for "safe", which needs a guest that has shut down in good order;
// "always" runs whatever the value.
void UpgradeRunScheduled(bool softPowerOff) {
    const UpgradeWhen when = UpgradeGetSchedule();
    if (when != UpgradeFields::UPGRADE_WHEN_ALWAYS &&
        !(when == UpgradeFields::UPGRADE_WHEN_SAFE && softPowerOff)) {
        return;
    }
    MsgList messages;
    bool cancelled = false;
    // A version that isn't set is read as 0, which Upgrade_DoUpgrade takes for the newest.
    // `cancelled` stays false, because a scheduled run never asks the user. On failure at least
    // one message is in the list, so UpgradeFinish can't mistake it for success.
    if (Upgrade_DoUpgrade(UPGRADE_CHECK_TOOLS | UPGRADE_SCHEDULED,
                          ConfigDB_GetInt32(0, kVersionKey), &cancelled, &messages)) {
        // UpgradeFinish takes any message for a failure, so a run that succeeded must hand over
        // none.
        messages = {};
    }
    UpgradeFinish(messages);
}

// --- Whether the machine can be upgraded ---

void TakeOver(Dictionary* converted) {
    // The live configuration is changed only where the converted one differs. From a=1, b=2 to
    // b=3, c=4, the first pass removes a, and the second sets b and c. The passes walk over this
    // copy and over `converted`, never over the configuration that they change.
    const DictionaryPtr before = ConfigDB_CopyConfig();
    const auto removeLost = [&](const std::string& name, const std::string&, int) {
        if (Dictionary_NotSet(converted, name)) {
            ConfigDB_UnsetInDictionary(ConfigLayer::Config, name);
        }
        return true;
    };
    // A name that is new or has another text is set; one with the same text isn't touched.
    const auto setChanged = [&](const std::string& name, const std::string& text, int) {
        if (Dictionary_NotSet(before.get(), name) ||
            Dictionary_GetAsString(before.get(), name) != text) {
            ConfigDB_SetAnyEx(ConfigLayer::Config, text, name);
        }
        return true;
    };
    Dictionary_Iterate(before.get(), removeLost, false);
    Dictionary_Iterate(converted, setChanged, false);
}

// Disks of earlier versions have modes that this program lacks, and some have their latest changes
// in redo logs that only such a mode would find. A machine whose saved state is about to be
// restored is left as it was saved, until it starts anew. A file that can't be written, or mustn't,
// is converted again at the next start.
bool ConvertConfigFile(MsgList* messages) {
    // The first test passes files that are already of version 8 or later, the second those whose
    // saved state is still to be restored. Both count as success.
    if (ConfigDB_CompareConfigVersion(kConfigVersion) >= 0 || !Checkpoint_StartsAfresh()) {
        return true;
    }
    const RecLockScope lock(VM_GetLock());
    const DictionaryPtr config = ConfigDB_CloneConfig();
    // Must be asked before TakeOver, while the live configuration still shows what the file said.
    const bool hadNoUSB = ConfigDB_NotSet("usb.present");
    if (config != nullptr && UpgradeVM_ConvertConfig(ConfigDB_GetConfigFilePath().value_or(""),
                                                     config.get(), kConfigVersion)) {
        if (hadNoUSB) {  // nor does it need an adapter that this program would warn about
            Dictionary_Unset(config.get(), "usb.present");
        }
        TakeOver(config.get());
        ConfigDB_WriteConfig();
        return true;
    }
    // Only the clone has been worked on when the conversion fails, so the live configuration is
    // still as it was loaded.
    MsgList_Append(messages,
                   "@&!*@*@(msg.upgrade.configVersion)The virtual machine's file is of an earlier "
                   "version, and it or its disks could not be converted.\n");
    return false;
}

// Whether this program runs the machine as it is.
bool UpgradeCheckCurrentVersion(MsgList* messages) {
    // An unset version is refused here, so the default of 1 in the read below is never used.
    if (ConfigDB_NotSet("virtualHW.version")) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.upgrade.noHWVersion)The virtual machine's file doesn't say which "
            "hardware it has. A new virtual machine needs the line virtualHW.version = "
            "\"%d\".\n",
            kNewestVersion);
        return false;
    }
    const int32_t version = ConfigDB_GetInt32(1, "virtualHW.version");
    // Refuses at both ends: hardware too old for this program lacks the first property, and
    // hardware too new for it has the second.
    if (!HWVersionQEV_ConfigGetBoolForVersion(version, "virtualHW.atLeastKQ50") ||
        HWVersionQEV_ConfigGetBoolForVersion(version, "virtualHW.future")) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.unsupportedCurrentHWVersion)The virtual machine is "
                       "using a hardware version that is not supported by this version of %s. Use "
                       "an earlier version of %s to upgrade the virtual machine.\n",
                       ProductState_GetName(), ProductState_GetName());
        Log("UPGRADE: Unsupported hardware version: %d\n", version);
        return false;
    }
    // Reached only when the properties above accept a version that is higher than kNewestVersion.
    // The two then disagree about what the program can run, and it stops instead of going on.
    if (version > kNewestVersion) {
        Panic("Unable to load future VM version, %d.\n", version);
    }
    return true;
}

bool HasMessage(const MsgList& list, const char* id) {
    return std::any_of(list.messages.begin(), list.messages.end(),
                       [id](const MsgList_Message& message) { return message.id == id; });
}

// The warnings are shown first, as the question itself doesn't repeat them.
bool UserContinues(const MsgList& warnings) {
    static constexpr const char* kButtons[] = {
        "@&!*@*@(button.upgrade.cancel)Cancel",
        "@&!*@*@(button.upgrade.contVMU)Continue with the VM upgrade", nullptr};
    Msg_PostMsgList(MsgSeverity::Warning, warnings);
    // The answer is the index of a button: 0 is Cancel, 1 goes on.
    return MsgQuestion(kButtons, 0,
                       "@&!*@*@(msg.upgrade.okToContinue)Are you sure you want to continue with "
                       "the upgrade?") != 0;
}

enum class Decision { Upgrade, NotNeeded, NotPossible, Cancelled };

// Without `messages` only the versions are compared: the disks aren't read for an answer that
// nobody would see.
Decision UpgradeCheck(int32_t targetVersion, uint32_t flags, MsgList* messages) {
    if (!UpgradeCheckCurrentVersion(messages)) {
        return Decision::NotPossible;
    }
    // Also true for a target below the machine's version: hardware of version 9 with a target of 8
    // is left alone. Upgrade_DoUpgrade reports this as success.
    if (ConfigDB_GetInt32(1, "virtualHW.version") >= targetVersion) {
        return Decision::NotNeeded;
    }
    // Scheduled runs are exempt, as they belong to the power-on and power-off themselves.
    // Upgrade_IsPending passes the same flag, so it can ask while the machine runs.
    if ((flags & UPGRADE_SCHEDULED) == 0 && qevState.poweredOn) {
        // What the machine saves from now on would be of the old hardware, and never be resumed.
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.poweredOn)The virtual machine must be powered off for "
                       "the upgrade of its virtual hardware.\n");
        return Decision::NotPossible;
    }
    if (messages == nullptr) {
        return Decision::Upgrade;
    }
    const DictionaryPtr config = ConfigDB_CloneConfig();
    if (config == nullptr) {
        return Decision::NotPossible;
    }
    if ((flags & UPGRADE_CHECK_TOOLS) == 0 || !Tools_IsoImageExists()) {
        // Set only in this clone, which is dropped after the check. UpgradeConfig makes its own,
        // so the setting doesn't reach the machine's file from here.
        Dictionary_SetBool(config.get(), true, "upgrade.noToolsVersion");
    }
    // Collected apart from `messages`, since what was found decides whether it is passed on,
    // replaced by another text or shown to the user.
    MsgList found;
    // Kept in a local variable because the check gets a pointer to the ring inside it, or null
    // when there is none.
    const std::optional<KeySafeUserRing> ring = ConfigDB_GetAllKeysRing();
    const bool possible = UpgradeVM_CheckUpgrade(
        ConfigDB_GetConfigFilePath().value_or(""), config.get(), targetVersion,
        ring ? &*ring : nullptr, UpgradeVMCheck::RefusalsAndWarnings, &found);
    if (possible && !MsgList_HasMsg(found)) {
        return Decision::Upgrade;
    }
    // The advice to upgrade the tools first is the only warning that can be overridden. Any other,
    // even when the upgrade would be possible, counts as a refusal and is passed on.
    if (!possible || !HasMessage(found, "msg.upgradeVM.askToolsUpgrade")) {
        MsgList_AppendList(messages, std::move(found));
        return Decision::NotPossible;
    }
    // A scheduled run turns the warning into a refusal instead of a question, and UpgradeFinish
    // stores the text as the reason.
    if ((flags & UPGRADE_SCHEDULED) != 0) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.upgrade.unsupported.nicState.expanded)Scheduled upgrade is not supported "
            "because this virtual machine is not running the latest version of Zorvan Tools. If "
            "this virtual machine is upgraded before upgrading Zorvan Tools, the guest operating "
            "system network settings will revert to the default settings. Upgrade Zorvan Tools "
            "before upgrading the virtual machine to avoid reverting to the default network "
            "settings. For more information, see "
            "https://www.zorvan.com/help/upgrade-network-settings.\n");
        return Decision::NotPossible;
    }
    return UserContinues(found) ? Decision::Upgrade : Decision::Cancelled;
}

// Leaves the machine's file as it is unless the whole upgrade succeeds.
bool UpgradeConfig(int32_t targetVersion) {
    // Held from the clone to the replacement, so that a change made under the lock in between
    // can't be lost. Each step runs only if the one before succeeded, and only the last touches
    // the live configuration.
    const RecLockScope lock(VM_GetLock());
    const DictionaryPtr config = ConfigDB_CloneConfig();
    return config != nullptr &&
           UpgradeVM_UpgradeConfig(ConfigDB_GetConfigFilePath().value_or(""), config.get(),
                                   targetVersion, kConfigVersion, ADAPTER_PRODUCT_HOSTED) &&
           ConfigDB_ReplaceConfig(config.get());
}

// --- The machine's power-on and power-off ---

void UpgradePowerOffCb(Device* device) {
    // Taking the value also clears it, so it can't be used for a later stop. With None no upgrade
    // runs.
    const PowerOffKind kind = std::exchange(powerOffKind, PowerOffKind::None);
    if (kind == PowerOffKind::Reset) {
        // A reset counts as soft only when TurnRebootIntoPowerCycle asked for it, which for "safe"
        // has made sure that the tools had left. After any other reset a "safe" upgrade goes on
        // waiting.
        UpgradeRunScheduled(std::exchange(rebootForUpgrade, false));
    } else if (kind == PowerOffKind::PowerOff) {
        UpgradeRunScheduled(ConfigDB_GetBool(false, "softPowerOff"));
    }
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = UpgradePowerOffCb,
};

bool Upgrade_PowerOn() {
    powerOffKind = PowerOffKind::None;
    MsgList messages;
    // The hardware is checked first, so the file of a machine that this program can't run isn't
    // converted.
    if (!UpgradeCheckCurrentVersion(&messages) || !ConvertConfigFile(&messages)) {
        Msg_AppendMsgList(messages);
        return false;
    }
    // The device ties UpgradePowerOffCb to the machine's power-off and gives clients the class
    // with the fields. It is registered only once both checks have passed.
    auto* device = new Device("Upgrade", &kDeviceOps);
    device->zoradClass = Upgrade_GetZoradClass();
    Device_Register(device);
    ConfigDB_Unset(kNeedsPowerOnKey);
    Upgrade_Publish();
    return true;
}

// A machine whose saved state is about to be restored keeps the hardware that it was saved with.
bool UpgradeLate_PowerOn() {
    // False means that the start isn't a soft power-off, so only "always" upgrades here. The
    // result is recorded in the schedule, and a failed upgrade doesn't keep the machine from
    // starting.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING && !Migrate_IsDestination()) {
        UpgradeRunScheduled(false);
    }
    return true;
}

// Runs before UpgradePowerOffCb, while it is still known why the machine stops.
void UpgradeLate_PowerOff(Device*) {
    // In any other checkpoint mode the kind stays None, and the hardware isn't upgraded at this
    // stop. The condition below groups as (more to come or reboot for the upgrade), and then picks
    // the kind.
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_IDLE) {
        powerOffKind = PowerCycle_IsMoreToCome() || rebootForUpgrade ? PowerOffKind::Reset
                                                                     : PowerOffKind::PowerOff;
    }
}

// --- What management clients see and change ---

void FieldsGet(Device*, UpgradeFields* fields) {
    *fields = {
        .poweredOffNeedsPowerOn = ConfigDB_GetBool(false, kNeedsPowerOnKey),
        .scheduledUpgradeVersion = ConfigDB_GetInt32(0, kVersionKey),
        .scheduledUpgradeReason = ConfigDB_GetString(nullptr, kReasonKey),
        .scheduledUpgradeState = GetState(),
        .scheduledUpgradeWhen = GetWhen(),
    };
}

bool SetScheduledUpgradeVersion(Device*, int32_t version) {  // 0: the newest
    // Zero passes and is stored as such, so "the newest" is worked out only when the upgrade runs.
    // A version below the machine's own passes too, and a run then ends as done without a change.
    if (version < 0 || version > kNewestVersion) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.upgrade.invalidUpgradeVersion)Upgrade version value (%d) is invalid.",
            version);
        return false;
    }
    CfgView_SetIntIfNotDefault(ConfigDB_GetCfgView(), nullptr, kVersionKey, 0, version);
    Save();
    return true;
}

bool SetScheduledUpgradeState(Device*, UpgradeState state) {
    SetState(state);
    Save();
    return true;
}

// Neither this nor the state is enough alone: UpgradeGetSchedule wants the state "scheduled" and a
// time other than NEVER, so clients can set them in either order.
bool SetScheduledUpgradeWhen(Device*, UpgradeWhen when) {
    CfgView_SetEnum(ConfigDB_GetCfgView(), nullptr, kWhenKey, kWhens, when);
    Save();
    return true;
}

// --- The guest's reboot ---

// The guest has shut down in good order, so that its tools have left.
bool ToolsHaveLeft() {
    int status;
    bool leftCleanly;
    // The order matters: `status` and `leftCleanly` have no value until the call has succeeded.
    return Tools_GetAppStatus("toolbox", &status, &leftCleanly) && status == 0 && leftCleanly;
}

// The first reboot sets the flag and asks for a power cycle, in which UpgradePowerOffCb takes the
// flag back and runs the upgrade. If the guest reboots again with the flag still set, that
// power-off never came: the upgrade is recorded as failed, and later reboots are ordinary ones.
void TurnRebootIntoPowerCycle(void*) {
    const UpgradeWhen when = UpgradeGetSchedule();
    if (when == UpgradeFields::UPGRADE_WHEN_NEVER ||
        (when == UpgradeFields::UPGRADE_WHEN_SAFE && !ToolsHaveLeft())) {
        return;
    }
    if (!rebootForUpgrade) {
        // Set before the request, since UpgradeLate_PowerOff and UpgradePowerOffCb both read it
        // during the stop.
        rebootForUpgrade = true;
        QEVRequestReset();
        return;
    }
    rebootForUpgrade = false;
    UpgradeFinish(MsgList_Create(
        "@&!*@*@(msg.upgrade.notRunOnReboot)Virtual hardware upgrade could not be initiated during "
        "operating system reboot.\n"));
}

}  // namespace

const ZoradVTable_Upgrade _zoradvtable_Upgrade = {
    .fieldsGet = FieldsGet,
    .SetScheduledUpgradeVersion = {.sync = SetScheduledUpgradeVersion},
    .SetScheduledUpgradeState = {.sync = SetScheduledUpgradeState},
    .SetScheduledUpgradeWhen = {.sync = SetScheduledUpgradeWhen},
};

bool Upgrade_DoUpgrade(uint32_t flags, int32_t targetVersion, bool* cancelled, MsgList* messages) {
    VERIFY(ConfigDB_HasConfigFile());
    const int32_t version = targetVersion == 0 ? kNewestVersion : targetVersion;
    // A null list would make UpgradeCheck compare only the versions. This one stands in, so that a
    // caller who wants no messages still gets the full check.
    MsgList dropped;
    MsgList* const reasons = messages == nullptr ? &dropped : messages;
    const Decision decision = UpgradeCheck(version, flags, reasons);
    *cancelled = decision == Decision::Cancelled;
    if (decision == Decision::NotPossible) {
        MsgList_Append(reasons,
                       "@&!*@*@(msg.upgrade.unsupported)Requested virtual hardware upgrade is not "
                       "supported.\n");
    }
    // UpgradeConfig runs only for Decision::Upgrade. NotNeeded skips all of this and counts as
    // success, while a cancelled upgrade returns false, and only `cancelled` tells it from a
    // failure.
    if (decision == Decision::NotPossible || decision == Decision::Cancelled ||
        (decision == Decision::Upgrade && !UpgradeConfig(version))) {
        MsgList_Append(reasons,
                       "@&!*@*@(msg.upgrade.failed)Requested virtual hardware upgrade failed.\n");
        return false;
    }
    // An upgrade by hand, or one that wasn't needed, makes the schedule pointless, so all of it is
    // removed. A scheduled run leaves that to UpgradeFinish, which still has to record the result.
    if ((flags & UPGRADE_SCHEDULED) == 0) {
        for (const char* key : {kStateKey, kWhenKey, kVersionKey, kReasonKey}) {
            ConfigDB_Unset("%s", key);
        }
        Save();
    }
    return true;
}

// The work is left to a poll callback, so it isn't done inside the guest's reboot call.
void Upgrade_GuestReboot() {
    Poll_CallbackRTime(TurnRebootIntoPowerCycle, nullptr, 0, false, nullptr);
}

// The null list limits the check to the versions. So the answer can be true for an upgrade that
// the full check later refuses, for instance because of old tools.
bool Upgrade_IsPending() {
    const int32_t version = ConfigDB_GetInt32(0, kVersionKey);
    return GetState() == UpgradeFields::UPGRADE_STATE_SCHEDULED &&
           UpgradeCheck(version == 0 ? kNewestVersion : version,
                        UPGRADE_CHECK_TOOLS | UPGRADE_SCHEDULED, nullptr) == Decision::Upgrade;
}

// Two rows, because the scheduled upgrade needs a configuration that Upgrade_PowerOn has already
// checked and converted. The first names no power-off function, as its device brings the callback.
POWERON_ROW(3, "Upgrade", Upgrade_PowerOn, nullptr);
POWERON_ROW(10, "UpgradeLate", UpgradeLate_PowerOn, UpgradeLate_PowerOff);
