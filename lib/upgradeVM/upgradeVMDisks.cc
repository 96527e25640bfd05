// The disks of an upgraded machine.
#include <fcntl.h>
#include <linux/cdrom.h>
#include <strings.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cerrno>

#include "lib/dict/dictionary.h"
#include "lib/disklib/convert/diskConvert.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/diskSpace.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/productState/productState.h"
#include "lib/undopoint/undopoint.h"
#include "lib/upgradeVM/upgradeVM.h"
#include "lib/upgradeVM/upgradeVMInt.h"
#include "lib/user/msgList.h"

namespace {

// The safety margin of the disk library is counted in sectors, and this turns it into bytes.
constexpr uint64_t kSectorSize = 512;

// A unit must be marked present; without that entry it isn't a disk, whatever its type says.
bool IsDisk(Dictionary* dict, const std::string& unit) {
    if (!Dictionary_GetBool(dict, false, "%s.present", unit.c_str())) {
        return false;
    }
    const std::string key = unit + ".deviceType";
    constexpr const char* kTypes[] = {"disk", "rawDisk", "plainDisk", "ata-hardDisk",
                                      "scsi-hardDisk"};
    // A unit without a type counts as a disk. Otherwise the type must match one in the list, in
    // upper or lower case, which keeps out CD-ROM drives and other devices.
    return Dictionary_NotSet(dict, key) ||
           std::any_of(std::begin(kTypes), std::end(kTypes),
                       [&](const char* type) { return UpgradeVM_HasValue(dict, key, type); });
}

// --- Migration ---

// How many bytes the host lacks for the copy that the migration of this file makes; 0 when it has
// them, or nobody knows.
uint64_t MissingSpace(const std::string& path, const KeySafeUserRing* ring) {
    DiskLibHandle* handle;
    DiskLibInfo info;
    DiskLibError error = DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_RDONLY, ring, &handle, &info);
    // A disk that can't be opened here reports no shortage. The migration then goes ahead and
    // gives its own result.
    if (DiskLib_Failed(error)) {
        Log(" Failed to open and get info for disk: '%s' : %s (%d)\n", path.c_str(),
            DiskLib_Err2String(error), static_cast<int>(error));
        return 0;
    }
    uint64_t needed = 0;
    // Only the legacy sparse format gets an estimate. For other types the need stays 0, which fits
    // in any free space.
    if (info.createType == DISKLIB_TYPE_LEGACY_SPARSE) {
        error = DiskLib_BottomLinkSpaceUsed(handle, &needed);
        needed += static_cast<uint64_t>(diskLibMiscOptions.createSpaceSafetyMargin) * kSectorSize;
    }
    DiskLib_Close(handle);
    const int64_t free = File_GetFreeSpace(path, FileMissing::Fail);
    // A failed estimate or a negative amount of free space means that nobody knows, and the
    // migration isn't held back. Otherwise a need equal to the free space still fits.
    const bool fits = DiskLib_Failed(error) || free < 0 || needed <= static_cast<uint64_t>(free);
    return fits ? 0 : needed;
}

// Looks at the disk and its redo log before either is migrated, so a shortage for one of them
// leaves both untouched. A file that doesn't exist needs no space.
bool HasSpace(const UndopointDisk& disk, MsgList* messages) {
    const uint64_t diskBytes = File_Exists(disk.path) ? MissingSpace(disk.path, &disk.ring) : 0;
    const uint64_t redoBytes = !disk.redoPath.empty() && File_Exists(disk.redoPath)
                                   ? MissingSpace(disk.redoPath, &disk.ring)
                                   : 0;
    if (diskBytes == 0 && redoBytes == 0) {
        return true;
    }
    // Names the file with the larger need, the disk on a tie. The size is rounded up to whole
    // megabytes: 1048577 bytes are shown as 2, not 1.
    MsgList_Append(
        messages,
        "@&!*@*@(msg.disk.migrateDiskLib.failedMigrateNoSpace)%s could not start upgrading the "
        "virtual disk because the host's hard disk does not have enough free space for \"%s\". The "
        "virtual machine can run but to take advantage of all the features of %s %s, %ld MB of "
        "free space is needed. Free space on the host's hard disk, then upgrade the virtual "
        "hardware again.\n",
        ProductState_GetName(), diskBytes >= redoBytes ? disk.path.c_str() : disk.redoPath.c_str(),
        ProductState_GetName(), ProductState_GetVersion(),
        static_cast<long>((std::max(diskBytes, redoBytes) + (1 << 20) - 1) >> 20));
    return false;
}

bool MigrateDisk(const std::string& configPath, Dictionary* dict, const std::string& name,
                 const UndopointDisk& disk, MsgList* messages) {
    if (!HasSpace(disk, messages)) {
        return false;
    }
    const std::string fileName =
        Dictionary_GetString(dict, "", "%s.fileName", name.c_str()).value_or("");
    // The search path is tried first, starting from the directory of the configuration file. A
    // name not found there is resolved against the working directory instead.
    const std::string path =
        File_FindFileInSearchPath(fileName,
                                  Dictionary_GetString(dict, ".", "fileSearchPath").value_or("."),
                                  UpgradeVM_BesideConfig(configPath, ""))
            .value_or(UpgradeVM_DiskPath(configPath, dict, name));
    // The disk goes first, and its redo log is left alone when that fails. Having no redo log, or
    // a name without a file behind it, counts as success.
    return !DiskLib_Failed(DiskLib_Migrate(path, &disk.ring)) &&
           (disk.redoPath.empty() || !File_IsFile(disk.redoPath) ||
            !DiskLib_Failed(DiskLib_Migrate(disk.redoPath, &disk.ring)));
}

DiskLibError SetHWVersion(const std::string& path, const KeySafeUserRing* ring, uint32_t version) {
    constexpr const char* kEntry = "virtualHWVersion";
    DiskLibHandle* handle;
    DiskLibError error = DiskLib_Open(path, OPEN_NOIO, ring, &handle);
    if (DiskLib_Failed(error)) {
        Log("DIZO: failed to open disk '%s' : %s (%d).\n", path.c_str(), DiskLib_Err2String(error),
            static_cast<int>(error));
        return error;
    }
    // The entry is text, so version 7 is stored as "7". A failure is logged and returned, but the
    // handle is closed first.
    error = DiskLib_DBSet(handle, kEntry, std::to_string(version));
    if (DiskLib_Failed(error)) {
        Log("DIZO: failed to set DDB entry '%s' : %s (%d).\n", kEntry, DiskLib_Err2String(error),
            static_cast<int>(error));
    }
    DiskLib_Close(handle);
    return error;
}

// The directory from which relative names of disks and states start.
std::string WorkingDirectory(const std::string& configPath, Dictionary* dict) {
    // The first of the two keys that names an existing directory wins. A relative value starts
    // from the directory of the configuration file.
    for (const char* key : {"workingDir", "redoLogDir"}) {
        const std::string directory = Dictionary_GetString(dict, "", "%s", key).value_or("");
        const std::string path = UpgradeVM_BesideConfig(configPath, directory);
        // An empty value has to be ruled out separately, because its path is the configuration's
        // own directory, which would pass the second test and hide the other key.
        if (!directory.empty() && File_IsDirectory(path)) {
            return path;
        }
    }
    return UpgradeVM_BesideConfig(configPath, ".");
}

}  // namespace

std::vector<std::string> UpgradeVM_IDEUnits() { return {"ide0:0", "ide0:1", "ide1:0", "ide1:1"}; }

// Lists the possible units of one adapter, whether or not anything is attached. Only a "pvscsi"
// adapter can have more than 16: a maxTargets of 8 gives 16, 64 gives 64, and 300 gives 255,
// ending at "scsi0:254" on bus 0.
std::vector<std::string> UpgradeVM_SCSIUnits(Dictionary* dict, int bus) {
    constexpr int kNarrow = 16;
    const std::string adapter = "scsi" + std::to_string(bus);
    const int count =
        UpgradeVM_HasValue(dict, adapter + ".virtualDev", "pvscsi")
            ? std::clamp(Dictionary_GetInt32(dict, kNarrow, "%s.maxTargets", adapter.c_str()),
                         kNarrow, 255)
            : kNarrow;
    std::vector<std::string> units;
    for (int unit = 0; unit < count; unit++) {
        units.push_back(adapter + ":" + std::to_string(unit));
    }
    return units;
}

// IDE units precede SCSI units, and UpgradeVMForEachDisk passes this order on to its callers.
// Without larger adapters there are 4 + 4 * 16 = 68 units.
std::vector<std::string> UpgradeVM_AllUnits(Dictionary* dict) {
    std::vector<std::string> units = UpgradeVM_IDEUnits();
    for (int bus = 0; bus < 4; bus++) {
        const std::vector<std::string> more = UpgradeVM_SCSIUnits(dict, bus);
        units.insert(units.end(), more.begin(), more.end());
    }
    return units;
}

// Adds the message on failure itself, so callers only need to test for null.
std::unique_ptr<UndopointInfo> UpgradeVM_InitUndopoint(const std::string& configPath,
                                                       Dictionary* dict, MsgList* messages) {
    std::unique_ptr<UndopointInfo> info = Undopoint_Init(configPath, dict);
    if (info == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgrade.initUndopointInfoFailed)Cannot upgrade the virtual "
                       "machine. Cannot obtain sufficient information.\n");
    }
    return info;
}

// The directory is joined without a separator, so it has to come with its trailing slash. An empty
// path gives the directory itself, which MigrateDisk uses as the start of its search.
std::string UpgradeVM_BesideConfig(const std::string& configPath, const std::string& path) {
    std::string directory;
    File_SplitName(configPath, &directory, nullptr);
    return File_IsFullPath(path) ? path : directory + path;
}

// An empty path stays empty. Joining it would turn a missing name into the path of the working
// directory.
std::string UpgradeVM_InWorkingDirectory(const std::string& configPath, Dictionary* dict,
                                         const std::string& path) {
    return path.empty() || File_IsFullPath(path)
               ? path
               : File_PathJoin(WorkingDirectory(configPath, dict), path);
}

std::string UpgradeVM_DiskPath(const std::string& configPath, Dictionary* dict,
                               const std::string& disk) {
    return UpgradeVM_InWorkingDirectory(
        configPath, dict, Dictionary_GetString(dict, "", "%s.fileName", disk.c_str()).value_or(""));
}

// Upper and lower case don't matter. An absent key matches no value.
bool UpgradeVM_HasValue(Dictionary* dict, const std::string& key, const char* value) {
    const std::optional<std::string> found = Dictionary_GetString(dict, nullptr, "%s", key.c_str());
    return found && strcasecmp(found->c_str(), value) == 0;
}

bool UpgradeVMForEachDisk(Dictionary* dict, UpgradeVMFailure onFailure,
                          const std::function<bool(const std::string&)>& function) {
    bool isDone = true;
    // The list of units is fixed before the first call, but each unit is looked up in the
    // dictionary when its turn comes, so changes made by the function affect later units.
    for (const std::string& unit : UpgradeVM_AllUnits(dict)) {
        if (IsDisk(dict, unit) && !function(unit)) {
            // With Continue, one failure makes the final answer false even when later calls
            // succeed.
            isDone = false;
            if (onFailure == UpgradeVMFailure::Stop) {
                break;
            }
        }
    }
    return isDone;
}

bool UpgradeVM_MigrateDisks(const std::string& configPath, Dictionary* dict, MsgList* messages) {
    const std::unique_ptr<UndopointInfo> info = UpgradeVM_InitUndopoint(configPath, dict, messages);
    if (info == nullptr) {
        return false;
    }
    const bool isDone =
        UpgradeVMForEachDisk(dict, UpgradeVMFailure::Continue, [&](const std::string& name) {
            // A disk unknown to the snapshot information counts as a failure, though the remaining
            // disks are still tried.
            const std::optional<UndopointDisk> disk = UndopointGetDataFileKey(*info, name);
            return disk && MigrateDisk(configPath, dict, name, *disk, messages);
        });
    // This message comes once, however many disks failed, and follows any messages about missing
    // space.
    if (!isDone) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.upgradeDisk.diskMigrationError)Unable to upgrade the virtual "
                       "machine due to a disk migration error.");
    }
    return isDone;
}

uint32_t UpgradeVM_SetDisksHWVersion(const std::string& configPath, Dictionary* dict,
                                     const KeySafeUserRing* ring, uint32_t version) {
    DiskLibError first = 0;
    UpgradeVMForEachDisk(dict, UpgradeVMFailure::Continue, [&](const std::string& disk) {
        // The default makes a unit without a type a plain disk, in line with IsDisk. Raw disks
        // pass IsDisk too, but the test below leaves them out, so nothing is written to them.
        const std::string type =
            Dictionary_GetString(dict, "disk", "%s.deviceType", disk.c_str()).value_or("");
        const std::string bus = disk.substr(0, disk.find(':'));
        // A SCSI disk can be marked present while its adapter isn't; such a disk is skipped. IDE
        // has no such entry to look at here.
        const bool isThere =
            bus.starts_with("ide") || Dictionary_GetBool(dict, false, "%s.present", bus.c_str());
        if (isThere && (type == "disk" || type == "ata-hardDisk" || type == "scsi-hardDisk")) {
            const DiskLibError error =
                SetHWVersion(UpgradeVM_DiskPath(configPath, dict, disk), ring, version);
            // Keeps the first failure while later disks are still written. A success before it is
            // simply replaced.
            first = DiskLib_Failed(first) ? first : error;
        }
        // Errors travel through the variable above, so the iteration itself has nothing to report.
        return true;
    });
    return first;
}

bool CDROM_RawVerify(const std::string& path) {
    const std::string device = strcasecmp(path.c_str(), "auto detect") == 0 ? "/dev/cdrom" : path;
    // Without O_NONBLOCK, Linux would refuse to open a drive that has no disc in it. The
    // descriptor is closed on return.
    const Descriptor fd(open(device.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!fd) {
        Log("CDROM_RawVerify: could not open device '%s': %s.\n", device.c_str(),
            Err_ErrnoToString(errno));
        return false;
    }
    // The drive answers with a mask of its abilities, which isn't negative. A device that doesn't
    // know this request fails with -1, so an ordinary disk or file gives false.
    return ioctl(fd.Get(), CDROM_GET_CAPABILITY, 0) >= 0;
}
