// Names, space, record and deletion of saved states.
#include "qev/checkpoint/stateFiles.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/graphics.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/vm.h"

namespace {

constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kGiB = 1 << 30;
constexpr uint64_t kDeviceStateBytes = 8 * kMiB;  // of all but the screen's
constexpr uint64_t kAlwaysPossibleBytes = 2 * kGiB;
constexpr uint64_t kLargestFileBytes = uint64_t{64} << 40;

std::string SuspendDirectory(CheckpointExplain explain) {
    for (const char* key : {"workingDir", "suspend.directory"}) {
        const std::string directory = ConfigDB_GetString("", "%s", key).value_or("");
        if (directory.empty()) {
            continue;
        }
        if (File_IsDirectory(directory)) {
            return directory;
        }
        if (explain == CheckpointExplain::Yes) {
            Msg_Hint(MsgHintType::Ok,
                     "@&!*@*@(msg.disk.validate.dir)The directory '%s' in the configuration "
                     "variable %s cannot be accessed. The value is ignored.",
                     directory.c_str(), key);
        }
    }
    return ".";
}

uint32_t HashOfConfigDirectory() {
    const std::string directory = ConfigDB_GetConfigDir().value_or("");
    const std::optional<std::string> fullPath = File_FullPath(directory);
    if (!fullPath) {
        const int error = errno;
        Log("CPT: Unknown absolute path for '%s': '%s' (%d)\n", directory.c_str(),
            Err_ErrnoToString(error), error);
        Log("CPT: Using non-canonical file path for hash.\n");
    }
    uint32_t hash = 5381;
    for (const char byte : fullPath.value_or(directory)) {
        hash = hash * 33 + static_cast<uint32_t>(static_cast<signed char>(byte));
    }
    return hash;
}

std::string SuspendName() {
    return Str_AsprintfOrPanic(
        "%s-%08x.vmss", File_DropExtension(ConfigDB_GetConfigFileName().value_or("")).c_str(),
        HashOfConfigDirectory());
}

// A machine may come from elsewhere, and name any file as its state. Its own ones are in its
// directory, or in another one under the name that only this machine gives them.
bool IsOwnState(const std::string& path) {
    std::string directory;
    std::string name;
    File_GetPathName(File_FullPath(path).value_or(path), &directory, &name);
    return name == SuspendName() ||
           File_IsSameFile(directory + "/", ConfigDB_GetConfigDir().value_or(".") + "/");
}

// A machine that was renamed while it was suspended doesn't know its own state any more, and nobody
// else looks for it.
void TellThatStateStays(const std::string& path) {
    std::string files;
    for (const std::string& file : {path, Snapshot_MemFileName(path)}) {
        if (File_Exists(file) && !MainMem_IsPageFile(file)) {
            files += (files.empty() ? "\"" : ", \"") + file + "\"";
        }
    }
    if (!files.empty()) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.checkpoint.stateStays)The virtual machine doesn't need its suspended "
            "state any more, but its files stay, since by their name they may be another virtual "
            "machine's: %s. This happens where a virtual machine or its directory was renamed "
            "while it was suspended. You can delete them then.\n",
            files.c_str());
    }
}

uint64_t SizeOf(const std::string& path) {
    return static_cast<uint64_t>(std::max<int64_t>(File_GetSizeByPath(path), 0));
}

bool UserAcceptsRemoteFile() {
    const std::string ok = Msg_LocalizeString("@&!*@*@(button.ok)OK");
    const std::string cancel = Msg_LocalizeString("@&!*@*@(button.cancel)Cancel");
    return Msg_Hint(
               MsgHintType::OkCancel,
               "@&!*@*@(msg.checkpoint.nfsMountedHintMuted)The snapshot/suspend file is stored "
               "on a remote file system. Improve performance by specifying a local directory "
               "for your snapshot/suspend file in the virtual machine settings.\nSelect %s to "
               "continue, %s to resume operation.\n",
               ok.c_str(), cancel.c_str()) != MsgHintAnswer::Cancel;
}

CheckpointSpace CheckSpace(const std::string& path, bool explains) {
    std::string directory;
    File_GetPathName(File_FullPath(path).value_or(path), &directory, nullptr);
    if (Posix_EuidAccess(directory + "/", W_OK | X_OK) != 0) {
        if (explains) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.baddir)Unable to save snapshot in %s.  Verify that the "
                "directory exists and that you have write permissions.\n",
                directory.c_str());
        }
        return CheckpointSpace::NoAccess;
    }
    if (explains && File_IsRemote(directory + "/") && !UserAcceptsRemoteFile()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.operationCancelled)The operation was cancelled by the user.");
        return CheckpointSpace::Cancelled;
    }
    const uint64_t needed =
        SVGA_GetCheckpointSize() + MainMem_GetSizeMB() * kMiB + kDeviceStateBytes;
    const int64_t freeBytes = File_GetFreeSpace(path, FileMissing::UseParent);
    const uint64_t imageBytes = std::max(SizeOf(Snapshot_MemFileName(path)),
                                         path.ends_with(".vmss") ? MainMem_GetImageBytes() : 0);
    const uint64_t available = static_cast<uint64_t>(freeBytes) + SizeOf(path) + imageBytes;
    if (freeBytes >= 0 && available < needed) {
        if (explains) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.nospaceEstimate)There is not enough disk space to save the "
                "virtual machine state. Free an additional %s and try again.\n",
                Msg_FormatByteSize(needed - available).c_str());
        }
        return CheckpointSpace::Full;
    }
    if (needed < kAlwaysPossibleBytes ||
        (needed <= kLargestFileBytes && File_SupportsFileSize(path, needed))) {
        return CheckpointSpace::Enough;
    }
    if (explains) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.tooBigForFS)Unable to save the virtual machine state. The "
            "state of this virtual machine can be saved only on a file system that supports files "
            "larger than %.3f GB.\n",
            static_cast<double>(needed) / kGiB);
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.tooBigForFS.2GB)The filesystem does not support files larger "
            "than 2 GB.\n");
    }
    return CheckpointSpace::FileTooLarge;
}

}  // namespace

std::string Checkpoint_SuspendFileName() {
    return SuspendDirectory(CheckpointExplain::Yes) + "/" + SuspendName();
}

std::optional<CheckpointStateFile> Checkpoint_FindVMStateFile() {
    const std::string name = ConfigDB_GetString("", kSnapshotStateFileKey).value_or("");
    if (name.empty()) {
        return std::nullopt;
    }
    const std::string searchPath =
        File_PrependToPath(ConfigDB_GetString(".", "fileSearchPath").value_or("."),
                           SuspendDirectory(CheckpointExplain::No));
    const std::string path =
        File_FindFileInSearchPath(name, searchPath, ConfigDB_GetConfigDir().value_or("."))
            .value_or(name);
    // Another machine's state isn't this one's to use up, nor is the memory beside it.
    return CheckpointStateFile{
        .path = path,
        .readOnly = ConfigDB_GetBool(false, kSnapshotStateReadOnlyKey) || !IsOwnState(path),
    };
}

std::string Checkpoint_GetFilePath(const CheckpointState*) {
    const std::string path = Checkpoint_IsSaving() ? checkpointState.save.path
                                                   : checkpointState.restorePath.value_or("");
    return path.empty() ? "" : File_FullPath(path).value_or(path);
}

std::string Checkpoint_GetMemFilePath(const CheckpointState* state) {
    const std::string path = Checkpoint_GetFilePath(state);
    return path.empty() ? "" : Snapshot_MemFileName(path);
}

CheckpointSpace Checkpoint_CheckSpace(const std::string& path, CheckpointExplain explain) {
    const CheckpointSpace space = CheckSpace(path, explain == CheckpointExplain::Yes);
    if (space != CheckpointSpace::Enough) {
        Msg_AppendFormatted("@&!*@*@(msg.checkpoint.verifyFailFileName)Unable to save file '%s'.\n",
                            path.c_str());
    }
    return space;
}

bool Checkpoint_DeleteState(const std::string& path) {
    if (path.empty()) {
        return true;
    }
    // What a link leads to stays, and so does the memory beside that.
    const bool isLink = File_IsSymbolicLink(path);
    if (!isLink && !IsOwnState(path)) {
        Log("CPT: The state file '%s' isn't this machine's to delete.\n", path.c_str());
        return true;
    }
    const std::optional<std::string> fullPath = File_FullPath(path);
    Log("CPT: Deleting checkpoint state, '%s'.\n", path.c_str());
    if (File_UnlinkIfExists(path) != 0) {
        const int error = errno;
        Warning("CPT: Failed to delete checkpoint file, '%s': %s (%d).\n", path.c_str(),
                Err_ErrnoToString(error), error);
        return false;
    }
    if (isLink) {
        return true;
    }
    if (!fullPath) {
        Warning("CPT: Failed to determine checkpoint file path.\n");
        return false;
    }
    const std::string memoryFile = Snapshot_MemFileName(*fullPath);
    if (MainMem_IsPageFile(memoryFile)) {
        MainMem_ReleaseImage();
        return true;
    }
    return Snapshot_UnlinkMainMemFile(memoryFile);
}

void CheckpointClearRestoreFile() {
    const std::optional<std::string> path = std::exchange(checkpointState.restorePath, {});
    if (path && checkpointState.isResume && !checkpointState.keepFile) {
        Checkpoint_DeleteState(*path);
    }
}

SnapshotError CheckpointRecordVMState(const std::optional<std::string>& path, bool readOnly) {
    const RecLockScope lock(VM_GetLock());
    const SnapshotError error = Snapshot_SetVMStateFile(path, readOnly, ConfigDB_WriteConfig);
    if (error.Failed()) {
        ConfigDB_WriteConfig();  // it has been taken back
    } else {
        VMAutomation_ReportEvent(VMAUTOMATION_EVENT_SNAPSHOT_CHANGED);
    }
    return error;
}

bool Checkpoint_ClearVMState() {
    const std::optional<CheckpointStateFile> file = Checkpoint_FindVMStateFile();
    const bool isSnapshots = ConfigDB_GetBool(false, kSnapshotStateReadOnlyKey);
    const SnapshotError error = CheckpointRecordVMState(std::nullopt, false);
    if (error.Failed()) {
        Warning("CPT: Failed to clear the saved state from the configuration: %s.\n",
                Snapshot_Err2String(error));
    } else if (file && file->readOnly && !isSnapshots) {
        TellThatStateStays(file->path);
    }
    return !error.Failed();
}
