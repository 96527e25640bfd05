// The configuration of an upgraded machine.
//
// Configuration files of version 8 differ from those of version 7 in the names of some keys and
// values; what crosses that boundary, up or down, is converted.
#include "lib/upgradeVM/upgradeVM.h"

#include "lib/adapterTable/adapterTable.h"
#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/hwversion/hwversion.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/undopoint/undopoint.h"
#include "lib/upgradeVM/upgradeVMInt.h"

namespace {

constexpr int kBoundary = 8;

struct ConfigVersions {
    int32_t from;
    int32_t to;

    // From 7 to 8 goes up, from 8 to 7 goes down; from 8 to 9 is neither, and what depends on
    // these two is then left alone.
    bool GoesUp() const { return from < kBoundary && to >= kBoundary; }
    bool GoesDown() const { return from >= kBoundary && to < kBoundary; }
};

bool IsPresent(Dictionary* dict, const std::string& name) {
    return Dictionary_GetBool(dict, false, "%s.present", name.c_str());
}

// --- Between the versions of configuration files ---

void ReplaceValue(Dictionary* dict, const std::string& key, const char* from, const char* to) {
    if (UpgradeVM_HasValue(dict, key, from)) {
        Dictionary_SetString(dict, to, "%s", key.c_str());
    }
}

void CopyValue(Dictionary* dict, const char* from, const char* to) {
    if (!Dictionary_NotSet(dict, from)) {
        // The source key stays, so both names are in the dictionary afterwards, and a value under
        // the new name is overwritten.
        Dictionary_SetText(dict, Dictionary_GetAsString(dict, from).value_or("").c_str(), "%s", to);
    }
}

void ConvertGuestOS(Dictionary* dict, ConfigVersions versions) {
    const std::string guest = Dictionary_GetString(dict, "", "guestOS").value_or("");
    const char* renamed = nullptr;
    if (versions.GoesUp() && guest == "longhorn") {
        renamed = "winvista";
    } else if (versions.GoesDown() && guest == "winvista") {
        renamed = "longhorn";
    } else if (versions.GoesDown() && guest == "longhorn") {
        // Below the boundary "longhorn" is the name for "winvista", so a "longhorn" from above it
        // can't keep its name. The tests look at the value read at the start, so a "winvista"
        // renamed just now isn't renamed again.
        renamed = "other";
    }
    if (renamed != nullptr) {
        Dictionary_SetString(dict, renamed, "guestOS");
    }
}

void ConvertDevices(Dictionary* dict, ConfigVersions versions) {
    for (int bus = 0; bus < 4; bus++) {
        const std::string adapter = "scsi" + std::to_string(bus);
        const bool isPresent = IsPresent(dict, adapter);
        if (isPresent) {
            ReplaceValue(dict, adapter + ".virtualDev", "qevbuslogic", "buslogic");
            ReplaceValue(dict, adapter + ".virtualDev", "qevlsilogic", "lsilogic");
        }
        for (const std::string& unit : UpgradeVM_SCSIUnits(dict, bus)) {
            if (!isPresent && IsPresent(dict, unit)) {
                // Without its adapter the unit is marked absent too, and its type stays as it is.
                Dictionary_SetBool(dict, false, "%s.present", unit.c_str());
            } else if (isPresent && versions.to >= kBoundary) {
                // Goes by the target alone, so an old name is also replaced from 8 to 8; the IDE
                // units below change only at a crossing.
                ReplaceValue(dict, unit + ".deviceType", "scsi-hardDisk", "disk");
            } else if (isPresent && versions.GoesDown()) {
                ReplaceValue(dict, unit + ".deviceType", "disk", "scsi-hardDisk");
            }
        }
    }
    for (const std::string& unit : UpgradeVM_IDEUnits()) {
        // Asks only whether the key is there: a unit with present set to FALSE is converted too.
        if (Dictionary_NotSet(dict, unit + ".present")) {
            continue;
        }
        if (versions.GoesUp()) {
            ReplaceValue(dict, unit + ".deviceType", "ata-hardDisk", "disk");
        } else if (versions.GoesDown()) {
            ReplaceValue(dict, unit + ".deviceType", "disk", "ata-hardDisk");
        }
    }
}

void ConvertNames(Dictionary* dict, ConfigVersions versions) {
    constexpr struct {
        const char* old;
        const char* current;
    } kNames[] = {
        {"undopoint.protected", "snapshot.protected"},
        {"undopoint.action", "snapshot.action"},
        {"redoLogDir", "workingDir"},
    };
    if (!versions.GoesUp() && !versions.GoesDown()) {
        return;
    }
    for (const auto& name : kNames) {
        if (versions.GoesUp()) {
            CopyValue(dict, name.old, name.current);
        } else {
            CopyValue(dict, name.current, name.old);
        }
    }
    if (Dictionary_NotSet(dict, "usb.present")) {
        // Written out only if the dictionary says nothing: TRUE on the way up, FALSE on the way
        // down.
        Dictionary_SetBool(dict, versions.GoesUp(), "usb.present");
    }
}

// Host drives had the type of drives that the machine reaches through an image.
void ConvertCDROMs(Dictionary* dict) {
    for (const std::string& unit : UpgradeVM_AllUnits(dict)) {
        if (IsPresent(dict, unit) &&
            UpgradeVM_HasValue(dict, unit + ".deviceType", "atapi-cdrom") &&
            CDROM_RawVerify(
                Dictionary_GetString(dict, "", "%s.fileName", unit.c_str()).value_or(""))) {
            Dictionary_SetString(dict, "cdrom-raw", "%s.deviceType", unit.c_str());
            Log("Migrated %s to cdrom-raw\n", unit.c_str());
        }
    }
}

// An undoable disk goes on with its redo log, which holds what the machine wrote last.
void TakeRedoLog(const std::string& configPath, Dictionary* dict, const std::string& disk,
                 int32_t configVersion) {
    // The key that will receive the redo log. On a ZUL kernel, a configuration below version 7
    // without a redo key has it derived from the name key, where disk.vmdk leads to
    // disk.vmdk.REDO, and the result goes back into that key.
    const char* fileKey = "fileName";
    std::string redo = Dictionary_GetString(dict, "", "%s.redo", disk.c_str()).value_or("");
    if (redo.empty() && configVersion < 7 && Hostinfo_OSIsZULkernel()) {
        fileKey = "name";
        redo = Dictionary_GetString(dict, "", "%s.name", disk.c_str()).value_or("") + ".REDO";
    }
    if (!redo.empty() && !File_IsFullPath(redo)) {
        // Only the last part of a relative path counts: logs/a.REDO is looked for as a.REDO beside
        // the configuration.
        std::string name;
        File_GetPathName(redo, nullptr, &name);
        redo = UpgradeVM_BesideConfig(configPath, name);
    }
    // If the log doesn't exist, the disk keeps the file that it names now.
    if (!redo.empty() && File_Exists(redo)) {
        Dictionary_SetString(dict, redo.c_str(), "%s.%s", disk.c_str(), fileKey);
    }
    Dictionary_UnsetF(dict, "%s.redo", disk.c_str());
}

void ConvertDiskModes(const std::string& configPath, Dictionary* dict, int32_t configVersion) {
    // At every power-off the machine has thrown away what its disks had written.
    const bool throwsAway = UpgradeVM_HasValue(dict, "undopoint.action", "autoRevert");
    UpgradeVMForEachDisk(dict, UpgradeVMFailure::Continue, [&](const std::string& disk) {
        const std::string key = disk + ".mode";
        // The modes undoable and append end the same way. With autoRevert the disk becomes
        // nonpersistent and its redo log is forgotten, because its content would have been thrown
        // away; otherwise it becomes persistent on top of the log.
        const bool isUndoable =
            UpgradeVM_HasValue(dict, key, "undoable") || UpgradeVM_HasValue(dict, key, "append");
        if (isUndoable && throwsAway) {
            Dictionary_SetString(dict, "independent-nonpersistent", "%s", key.c_str());
            Dictionary_UnsetF(dict, "%s.redo", disk.c_str());
        } else if (isUndoable) {
            Dictionary_SetString(dict, "persistent", "%s", key.c_str());
            TakeRedoLog(configPath, dict, disk, configVersion);
        }
        ReplaceValue(dict, key, "nonPersistent", "independent-nonpersistent");
        return true;
    });
}

// --- Files that go with a downgrade ---

// The name comes from the configuration, which may be anybody's: only a file of the machine's own
// directory is deleted.
void DeleteOwnFile(const std::string& configPath, const std::string& path) {
    if (!File_Exists(path)) {
        return;
    }
    std::string directory;
    File_SplitName(path, &directory, nullptr);
    // A name like ../other/a.db gives a directory other than the configuration's, and the file
    // stays. A symbolic link stays even in the right directory, because its target may lie
    // elsewhere, and so does a directory.
    if (File_FullPath(directory + ".") != File_FullPath(UpgradeVM_BesideConfig(configPath, ".")) ||
        File_IsSymbolicLink(path) || !File_IsFile(path)) {
        Warning("%s: '%s' is no file of the virtual machine and stays.\n", __func__, path.c_str());
        return;
    }
    if (File_Delete(path) != 0) {
        Warning("%s: failed to delete '%s'.\n", __func__, path.c_str());
    }
}

// Removes the database of a device that the target version doesn't have. Its file goes when the
// configuration no longer names it.
bool RemoveNamespaceDatabase(const std::string& configPath, Dictionary* dict) {
    constexpr const char* kKey = "namespaceMgr.dbFile";
    const std::string name = Dictionary_GetString(dict, "", kKey).value_or("");
    // The key goes first, then the configuration is written, then the file is deleted. If the
    // writing fails, the function stops before the deletion, so the configuration on disk still
    // has the database that it names.
    Dictionary_Unset(dict, kKey);
    if (name.empty()) {
        return true;
    }
    if (!Dictionary_WriteLocked(dict, configPath)) {
        return false;
    }
    const std::string path = UpgradeVM_BesideConfig(configPath, name);
    DeleteOwnFile(configPath, path);
    DeleteOwnFile(configPath, path + "-journal");
    return true;
}

const char* StatusName(HWVersionDeviceStatus status) {
    switch (status) {
        case HWVersionDeviceStatus::AdapterNotSupported:
            return "ADAPTER";
        case HWVersionDeviceStatus::BackendNotSupported:
            return "DEVICE_BACKEND";
        case HWVersionDeviceStatus::OutOfPCISlots:
            return "PCI_SLOTS";
        default:
            return "UNKNOWN";
    }
}

}  // namespace

bool UpgradeVM_ConvertConfig(const std::string& configPath, Dictionary* dict,
                             int32_t configVersion) {
    // Read before anything is converted, because the last step overwrites config.version. A
    // configuration without the key counts as the oldest.
    const ConfigVersions versions = {
        Dictionary_GetInt32(dict, kOldestConfigVersion, "config.version"), configVersion};
    ConvertGuestOS(dict, versions);
    if (versions.from < 7) {
        // A failure here leaves config.version at its old value, though guestOS may already have
        // changed in the dictionary.
        if (!Undopoint_MigrateLegacy(configPath, dict)) {
            return false;
        }
        ConvertCDROMs(dict);
    }
    // Depends on the old version only, so disk modes also change from 6 to 7, without a crossing.
    if (versions.from < kBoundary) {
        ConvertDiskModes(configPath, dict, versions.from);
    }
    ConvertDevices(dict, versions);
    ConvertNames(dict, versions);
    Dictionary_SetInt32(dict, configVersion, "config.version");
    return true;
}

bool UpgradeVM_UpgradeConfig(const std::string& configPath, Dictionary* dict,
                             uint32_t targetVersion, int32_t configVersion, int32_t product) {
    if (targetVersion == 0 || configVersion <= 0 ||
        (product != ADAPTER_PRODUCT_HOSTED && product != ADAPTER_PRODUCT_BARE_METAL)) {
        return false;
    }
    // Kept in a variable because virtualHW.version holds the target by the time the devices are
    // compared. Without the key the machine counts as version 1.
    const auto version = static_cast<uint32_t>(Dictionary_GetInt32(dict, 1, "virtualHW.version"));
    if (!HWVersion_IsSupported(version, ADAPTER_PRODUCT_HOSTED, "sound.defaultPresent")) {
        Dictionary_SetBool(dict, true, "sound.present");
    }
    if (!UpgradeVM_ConvertConfig(configPath, dict, configVersion)) {
        return false;
    }
    Dictionary_SetInt32(dict, static_cast<int32_t>(targetVersion), "virtualHW.version");
    UpgradeVM_AddRemoveDevice(dict, version, targetVersion, product);
    // Comes last because it may write the configuration, which must then hold the converted keys
    // and the new version. Targets above 8 keep the database, and nothing is written here.
    return targetVersion > 8 || RemoveNamespaceDatabase(configPath, dict);
}

void UpgradeVM_AddRemoveDevice(Dictionary* dict, uint32_t currentVersion, uint32_t targetVersion,
                               int32_t product) {
    const std::vector<HWVersionDevice> devices =
        HWVersion_GetUnsupportedDevices(dict, currentVersion, targetVersion, HWVERSION_ANY_PRODUCT);
    for (const HWVersionDevice& device : devices) {
        Log("%s: Option:[%s] removed:%s\n", __func__, device.key.c_str(),
            StatusName(device.status));
    }
    HWVersion_DisableUnsupportedDevices(dict, devices);

    // Computed only now, so that it sees the dictionary with the unsupported devices already
    // disabled.
    const std::vector<HWVersionChange> changes =
        HWVersion_GetUpgradeChanges(dict, currentVersion, targetVersion, product);
    for (const HWVersionChange& change : changes) {
        if (!change.description.empty()) {
            Log("%s: Device:[%s] added\n", __func__, change.description.c_str());
        }
    }
    HWVersion_ApplyUpgradeChanges(dict, changes);

    const auto lower = [dict](const char* key, int32_t defaultValue, uint32_t limit) {
        // Compared in 64 bits: against the unsigned limit a negative value such as -1 would count
        // as 4294967295 and be replaced. A missing key counts as its default.
        if (Dictionary_GetInt32(dict, defaultValue, "%s", key) > static_cast<int64_t>(limit)) {
            Dictionary_SetInt32(dict, static_cast<int32_t>(limit), "%s", key);
        }
    };
    // The limits apply only on the way down; an upgrade leaves both values alone.
    if (targetVersion < currentVersion) {
        lower("numvcpus", 1, HWVersion_GetMaxVCPUs(targetVersion, product));
        lower("memsize", 32, HWVersion_GetMaxMemoryMB(targetVersion, product));
    }
    if (!HWVersion_IsAvailable(targetVersion, "cpuid.supportsMulticore")) {
        Dictionary_Unset(dict, "cpuid.coresPerSocket");
    }
    const bool nestingAvailable = HWVersion_IsAvailable(targetVersion, "vhv.enable");
    // A machine that had vhv.enable in version 8 gets the mark vhv.hwv8 on its way up. If it later
    // goes to a version without that option, the mark keeps vhv.enable; an unmarked machine loses
    // it.
    if (currentVersion == 8 && targetVersion > 8 && nestingAvailable &&
        Dictionary_GetBool(dict, false, "vhv.enable")) {
        Dictionary_SetBool(dict, true, "vhv.hwv8");
    } else if (!nestingAvailable && !Dictionary_GetBool(dict, false, "vhv.hwv8")) {
        Dictionary_Unset(dict, "vhv.enable");
    }
}
