// Whether a machine can move to another virtual hardware version, and what that costs.
#include <algorithm>

#include "lib/dict/dictionary.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/diskLib.h"
#include "lib/file/file.h"
#include "lib/hwversion/guestOS.h"
#include "lib/hwversion/hwversion.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/undopoint/undopoint.h"
#include "lib/upgradeVM/upgradeVM.h"
#include "lib/upgradeVM/upgradeVMInt.h"
#include "lib/user/msgList.h"

namespace {

constexpr const char* kToolsName = "Zorvan Tools";
constexpr const char* kToolsUpgradeHelp = "https://www.zorvan.com/help/upgrade-tools";
constexpr const char* kNetworkSettingsHelp = "https://www.zorvan.com/help/upgrade-network-settings";

// This is the largest signed 32-bit number, so a plain comparison would take it for the newest
// tools. CheckTools therefore tests for it separately and treats it as old.
constexpr uint32_t kUnreadableToolsVersion = 2147483647;  // what some tools wrote for "none"

// Clusters share their disks through a bus. Only raw devices can be there, which don't count as
// disks here.
bool HasClusterDisk(Dictionary* dict) {
    // The callback answers false for a disk on a physically shared SCSI bus, and the iteration
    // hands that false back, hence the negation. For "scsi1:0" the key read is "scsi1.sharedBus".
    // The search ends at the first hit, and a machine without disks gives false.
    return !UpgradeVMForEachDisk(dict, UpgradeVMFailure::Stop, [dict](const std::string& disk) {
        const std::string bus = disk.substr(0, disk.find(':'));
        return !bus.starts_with("scsi") ||
               !UpgradeVM_HasValue(dict, bus + ".sharedBus", "physical");
    });
}

// A state name alone doesn't count. The file must exist too, so a name that outlived its file
// doesn't block the move.
bool IsSuspended(const std::string& configPath, Dictionary* dict) {
    const std::string state = Dictionary_GetString(dict, "", "checkpoint.vmState").value_or("");
    return !state.empty() && File_Exists(UpgradeVM_InWorkingDirectory(configPath, dict, state));
}

// Either file on the host is enough. An empty name stands for no file and is skipped.
bool HasRunningUndopoint(const UndopointInfo& info) {
    const UndopointFileNames names = Undopoint_GetFileNames(info);
    return (!names.checkpoint.empty() && File_Exists(names.checkpoint)) ||
           (!names.configBackup.empty() && File_Exists(names.configBackup));
}

// Returns 0 when the disk can't be opened, when the entry is absent and when it isn't a number.
// The caller can't tell these apart, and CheckTools takes 0 for old tools.
uint32_t UpgradeVMGetDiskVersion(const std::string& path, const KeySafeUserRing* ring) {
    DiskLibHandle* handle;
    DiskLibError error = DiskLib_Open(path, OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY, ring, &handle);
    if (DiskLib_Failed(error)) {
        Log("%s: failed to open disk '%s' : %s (%d).\n", __func__, path.c_str(),
            DiskLib_Err2String(error), static_cast<int>(error));
        return 0;
    }
    std::optional<std::string> text;
    error = DiskLib_DBGetStrict(handle, "toolsVersion", &text);
    uint32_t version = 0;
    // An absent entry is no error: the text stays unset, the version stays 0 and nothing is
    // logged. All three outcomes go on to the close below, which the open handle needs.
    if (DiskLib_Failed(error)) {
        Log("%s: failed to get DDB entry: %s\n", __func__, DiskLib_Err2String(error));
    } else if (text && !StrUtil_ParseUint32(&version, *text)) {
        Log("%s: invalid value for DDB entry\n", __func__);
        // Discards whatever the failed parse may have left.
        version = 0;
    }
    DiskLib_Close(handle);
    return version;
}

// The guest's tools note their version in the disks.
uint32_t ToolsVersion(const std::string& configPath, Dictionary* dict,
                      const KeySafeUserRing* ring) {
    // The highest version wins: disks with 0, 7000 and 8192 give 8192. With no disks the answer
    // stays 0.
    uint32_t newest = 0;
    UpgradeVMForEachDisk(dict, UpgradeVMFailure::Continue, [&](const std::string& disk) {
        newest = std::max(
            newest, UpgradeVMGetDiskVersion(UpgradeVM_DiskPath(configPath, dict, disk), ring));
        // A disk without a readable version adds 0 and must not count as a failure.
        return true;
    });
    return newest;
}

// Old tools in the guest don't find their way in the new hardware. False when that forbids the
// upgrade.
bool CheckTools(uint32_t version, uint32_t targetVersion, GuestOSId guest, uint32_t toolsVersion,
                UpgradeVMCheck extent, MsgList* messages) {
    const auto isAtMost = [toolsVersion](uint32_t limit) {
        return toolsVersion <= limit || toolsVersion == kUnreadableToolsVersion;
    };
    // This refusal holds for both extents. A version of 7391 is refused and 7392 passes; 0, for no
    // known version, is refused too.
    if (GuestOS_IsWin9x(guest) && isAtMost(7391)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.forceToolsUpdate)This virtual machine is not running "
                       "the latest version of %s. You need to update %s before you can upgrade the "
                       "virtual machine. For details on upgrading, see \"%s\".\n",
                       kToolsName, kToolsName, kToolsUpgradeHelp);
        return false;
    }
    // Only a difference between the two versions matters, so crossing this border counts in either
    // direction. Two versions that both support the PCI bridge, or both lack it, give false.
    const bool movesNetworkCards =
        HWVersion_IsSupported(version, ADAPTER_PRODUCT_HOSTED, "pciBridge.available") !=
        HWVersion_IsSupported(targetVersion, ADAPTER_PRODUCT_HOSTED, "pciBridge.available");
    // This only warns, so the result stays true. Tools at 8191 get the message and tools at 8192
    // don't. The caller finds the question by its message id, which must stay as it is.
    if (extent == UpgradeVMCheck::RefusalsAndWarnings && movesNetworkCards &&
        GuestOS_IsWinNT(guest) && !GuestOS_IsWinNT4(guest) && isAtMost(8191)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgradeVM.askToolsUpgrade)This virtual machine is not running "
                       "the latest version of %s. If this virtual machine is upgraded before "
                       "upgrading %s, the guest OS network settings will revert to the default "
                       "settings. For details, see \"%s\".\n",
                       kToolsName, kToolsName, kNetworkSettingsHelp);
    }
    return true;
}

void WarnOfDowngrade(Dictionary* dict, uint32_t version, uint32_t targetVersion,
                     MsgList* messages) {
    std::vector<std::string> removed;
    std::vector<std::string> modified;
    for (const HWVersionDevice& device :
         HWVersion_GetUnsupportedDevices(dict, version, targetVersion, HWVERSION_ANY_PRODUCT)) {
        // A key without a dot makes find return npos. Taking the smaller of that and the length
        // keeps substr in range, and the whole key then serves as the device name.
        const size_t dot = std::min(device.key.find('.'), device.key.size());
        // The key's ending picks the list: "usb.present" puts " * usb" among the removed devices,
        // while "scsi0.virtualDev" puts " * scsi0" among the modified ones.
        std::vector<std::string>& list = device.key.substr(dot) == ".present" ? removed : modified;
        const std::string line = " * " + device.key.substr(0, dot);
        // Several keys can belong to one device, so a line is added once per list. A device can
        // still appear in both lists.
        if (device.report && std::find(list.begin(), list.end(), line) == list.end()) {
            list.push_back(line);
        }
    }
    const auto join = [](const std::vector<std::string>& lines) {
        std::string text;
        for (const std::string& line : lines) {
            text += (text.empty() ? "" : "\n") + line;
        }
        return text;
    };
    if (!removed.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgradeVM.downgrade.removeDev)The following devices will be "
                       "removed:\n\n%s\n\n",
                       join(removed).c_str());
    }
    if (!modified.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgradeVM.downgrade.modifyDev)The configuration of the "
                       "following devices will be modified:\n\n%s\n\n",
                       join(modified).c_str());
    }
    // This general warning comes even when both lists are empty.
    MsgList_Append(messages,
                   "@&!*@*@(msg.upgradeVM.downgrade.unsupportedDev)Downgrading this virtual "
                   "machine will restrict functionality.\n\n");
}

}  // namespace

// The first refusal ends the check after its message, so later obstacles aren't reported. Warnings
// about a downgrade come last, once nothing forbids the move.
bool UpgradeVM_CheckUpgrade(const std::string& configPath, Dictionary* dict, uint32_t targetVersion,
                            const KeySafeUserRing* ring, UpgradeVMCheck extent, MsgList* messages) {
    // The two range checks come before the target version is used in any hardware lookup.
    if (targetVersion < HWVERSION_OLDEST) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.oldTargetHW)Requested hardware version %u is not "
                       "supported by %s.\n",
                       targetVersion, ProductState_GetName());
        return false;
    }
    if (targetVersion > HWVERSION_CURRENT) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.unknownTargetHW)Requested hardware version %u is not "
                       "supported by %s.\n",
                       targetVersion, ProductState_GetName());
        return false;
    }
    // A configuration without this entry counts as version 1, so the cluster check applies to it.
    const auto version = static_cast<uint32_t>(Dictionary_GetInt32(dict, 1, "virtualHW.version"));
    if (version <= 3 && HasClusterDisk(dict)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgradeDisk.unsupportedClusterOption)Cannot upgrade this "
                       "virtual machine. See the \"Upgrading Clusters\" section of the \"Setup for "
                       "Microsoft Cluster Service\" guide in the product documentation.\n");
        return false;
    }
    const std::unique_ptr<UndopointInfo> undopoint =
        UpgradeVM_InitUndopoint(configPath, dict, messages);
    // The message is already in the list by now.
    if (undopoint == nullptr) {
        return false;
    }
    if (IsSuspended(configPath, dict)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.suspendedVM)The virtual machine cannot be upgraded "
                       "while it is suspended.\n");
        return false;
    }
    // The snapshot files only matter while the configuration file is below version 8. A file
    // already at 8 passes even when they exist, and one without the entry is taken for the oldest
    // version.
    if (Dictionary_GetInt32(dict, kOldestConfigVersion, "config.version") < 8 &&
        HasRunningUndopoint(*undopoint)) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.upgrade.snapshotDataLoss)This virtual machine could not be "
            "upgraded because upgrading a virtual machine with a powered on or suspended "
            "snapshot would result in data loss.\n");
        return false;
    }
    // Hardware versions 1 and 2 skip the tools check unless the configuration allows very old
    // versions. The other setting switches the check off for any version.
    const bool toolsMatter =
        (version > 2 || Dictionary_GetBool(dict, false, "virtualHW.allowVeryOldVersion")) &&
        !Dictionary_GetBool(dict, false, "upgrade.noToolsVersion");
    const GuestOSId guest =
        GuestOS_FromName(Dictionary_GetString(dict, "", "guestOS").value_or("").c_str());
    // The order of the conditions keeps the disks closed unless the answer matters: ToolsVersion,
    // which opens each disk, runs only for Windows guests.
    if (toolsMatter && GuestOS_IsWindows(guest) &&
        !CheckTools(version, targetVersion, guest, ToolsVersion(configPath, dict, ring), extent,
                    messages)) {
        return false;
    }
    // Moving to the same version is no downgrade and adds no warning.
    if (extent == UpgradeVMCheck::RefusalsAndWarnings && targetVersion < version) {
        WarnOfDowngrade(dict, version, targetVersion, messages);
    }
    return true;
}
