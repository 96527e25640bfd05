// Redo logs: links that take the guest's writes so that the disk below stays as it is.
#include <unistd.h>

#include <cerrno>

#include "devices/disk/diskInt.h"
#include "lib/config/configDB.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/snapshot/snapshot.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/config/configFile.h"

namespace {

// Bounds the search for a free name in DiskCreateRedoLog, so that a lasting error ends it too.
constexpr int kMaxCreateAttempts = 5;

// ---- New ones ----------------------------------------------------------------------------------

// Another process can take the name before the disk library has created the file; the caller then
// asks for another.
std::optional<std::string> MakeUniquePath(const std::string& directory, const std::string& parent) {
    // The unique part is a template for mkstemp, which overwrites its last six characters in
    // place. After the call the string is the real name.
    std::string path = File_PathJoin(
        directory, DiskLibBaseName(parent) + kSnapshotRedoMark + kSnapshotRedoUniquePart);
    const int fd = mkstemp(path.data());
    if (fd < 0) {
        // Saved at once, because later calls may change errno.
        const int error = errno;
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.mktempFailed)Failed to make unique filename '%s': %s.\n",
            path.c_str(), Err_ErrnoToString(error));
        return {};
    }
    close(fd);
    // Only the name is wanted: CreateChild makes the file itself, and an empty one in its place
    // would be in the way.
    File_Unlink(path);
    return path;
}

// With the parent, the snapshot library picks the name. Otherwise the log goes to the working
// directory, except for a klfsSparse parent, whose child is placed in the parent's directory. That
// choice rests on the type alone.
std::optional<std::string> DiskMakeRedoLogPath(const std::string& parent, DiskLibCreateType type,
                                               DiskRedoPlace place) {
    const std::string workingDir = Disk_GetWorkingDir();
    if (place == DiskRedoPlace::WithParent) {
        return Snapshot_MakeChildDiskName(
            parent, File_PrependToPath(*ConfigDB_GetString(".", "fileSearchPath"), workingDir),
            workingDir, ConfigDB_GetBool(true, "snapshot.redoNotWithParent"));
    }
    if (type != DISKLIB_TYPE_KLFS_SPARSE) {
        return MakeUniquePath(workingDir, parent);
    }
    Log("DISK: Working directory '%s' does not support klfsSparse, will create redo log in "
        "directory of parent disk '%s' instead.\n",
        File_FullPath(workingDir).value_or(workingDir).c_str(), parent.c_str());
    return MakeUniquePath(DiskLibPathDirectory(parent), parent);
}

// The child of an encrypted disk is encrypted, with the machine's own key.
DiskLibError CreateChild(DiskLibHandle* parent, const DiskLibInfo& info, const std::string& path) {
    DiskLibCreateParam param;
    const DiskLibError error = DiskLib_InitChildCreateParam(parent, path, &param);
    if (DiskLib_Failed(error)) {
        return error;
    }
    // Without the machine's keys this gives up before any file is made, so that no unencrypted
    // child can come to hold the writes of an encrypted disk.
    if (info.hasDataKeys) {
        const std::optional<KeySafeUserRing> ring = ConfigDB_GetKeySafeCopy();
        if (!ring) {
            return DISKLIB_NEEDKEY;
        }
        param.crypto = {.enabled = true, .keyRing = *ring};
    }
    return DiskLib_CreateChild(parent, param);
}

// ---- Old ones ----------------------------------------------------------------------------------

// The machine's file could name any disk, another machine's or a snapshot of this one, which would
// be deleted as a redo log.
bool IsRedoLogOf(const std::string& redoLog, const std::string& disk) {
    // The name is tested first because it costs no access to the file.
    if (!Snapshot_IsRedoLogName(redoLog)) {
        return false;
    }
    DiskLibPtr link;
    DiskLibInfo info;
    std::string parent;
    // Each step needs the one before it, and a failure of any counts as "not its redo log", which
    // errs on the side of keeping the file. OPEN_PARENT is left out, so a log whose parent is
    // missing can still be read.
    return !DiskLib_Failed(Disk_OpenWithRetries(redoLog, OPEN_NOIO | OPEN_RDONLY, &link)) &&
           !DiskLib_Failed(DiskLib_GetInfo(link.get(), &info)) &&
           !info.parentFileNameHint.empty() &&
           !DiskLib_Failed(DiskLib_ResolveParentPath(redoLog, info.parentFileNameHint, &parent)) &&
           File_IsSameFile(parent, disk);
}

// An empty job counts as finished, which also avoids a division by zero. Otherwise the percentage
// is rounded down: 3 of 8 gives 37.
bool DiskProgress(void*, uint64_t done, uint64_t total) {
    Msg_Progress(total == 0 ? 100 : static_cast<int>(done * 100 / total), false);
    return true;
}

// Writes the redo log's contents into the disk below and then deletes the log. The two are opened
// separately and joined, so that just these two links take part and the parent is opened for
// writing.
bool DiskCommit(const std::string& redoLog) {
    // Logs a failed step and passes on whether it failed, so that the steps can be chained with ||
    // and stop at the first failure.
    const auto failed = [&](const char* step, DiskLibError error) {
        if (DiskLib_Failed(error)) {
            Log("DISK: DiskCommit: Failed to %s '%s': %s (%d).\n", step, redoLog.c_str(),
                DiskLib_Err2String(error), error);
        }
        return DiskLib_Failed(error);
    };
    DiskLibPtr chain, parent;
    DiskLibInfo info;
    if (failed("open", Disk_OpenWithRetries(redoLog, OPEN_LOCK, &chain)) ||
        failed("inspect", DiskLib_GetInfo(chain.get(), &info))) {
        return false;
    }
    if (info.parentFileNameHint.empty()) {
        Log("DISK: Disk has no parentFileName field\n");
        return false;
    }
    std::string parentPath;
    if (failed("find the parent of",
               DiskLib_ResolveParentPath(redoLog, info.parentFileNameHint, &parentPath)) ||
        failed("open the parent of", Disk_OpenWithRetries(parentPath, OPEN_LOCK, &parent)) ||
        failed("attach", DiskLib_Attach(parent.release(), chain.get()))) {
        return false;
    }
    const ExclLockScope scope(DiskGetDialogLock());
    Msg_Progress(-1, false, "@&!*@*@(msg.disk.combineStatus)Committing disk.");
    // The progress display is opened before the combine and ended after it, whether it succeeded
    // or not.
    const DiskLibError error = DiskLib_Combine(chain.get(), 0, 2, {DiskProgress});
    Msg_Progress(101, false);
    // The order protects the guest's data: the log is unlinked only once the combine and the close
    // have both succeeded. Until then it may be the sole complete copy of the writes.
    return !failed("combine", error) && !failed("close", DiskLib_Close(chain.release())) &&
           !failed("unlink", DiskUnlink(redoLog));
}

void Discard(const std::string& name, const std::string& redoLog) {
    Log("DISK: Unlinking stale redo log \"%s\".\n", redoLog.c_str());
    // A log that can't be removed is no reason to stop, as the disk below is complete without it.
    // The user gets a warning and the caller goes on.
    if (const DiskLibError error = DiskUnlink(redoLog); DiskLib_Failed(error)) {
        const ExclLockScope scope(DiskGetDialogLock());
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.disk.cantRemoveOldRedoLog)Cannot remove the old redo log "
                          "(file name '%s') for disk '%s': %s.",
                          redoLog.c_str(), name.c_str(), DiskLib_Err2String(error));
    }
}

// The values are the positions of the buttons in AskForAction, whose answer is cast to this type.
// Change both together.
enum Action : unsigned { kCommit, kDiscard, kCancel };

Action AskForAction(const std::string& name, DiskMode mode) {
    static const char* const kButtons[] = {"@&!*@*@(button.disk.commit)Co_mmit",
                                           "@&!*@*@(button.disk.discard)_Discard",
                                           "@&!*@*@(button.disk.cancel)Cancel", nullptr};
    const ExclLockScope scope(DiskGetDialogLock());
    return static_cast<Action>(
        MsgQuestion(kButtons, kCancel,
                    "@&!*@*@(msg.disk.redoLogPersistent)A redo log for disk '%s' was found but the "
                    "disk is marked as %s.\nSelect an action for the redo log.\n",
                    name.c_str(), DiskGetModeName(mode).c_str()));
}

// The guest whose writes it holds is about to go on.
bool IsRedoLogInUse(DiskMode mode) {
    // Undoable and append disks keep their log from one run to the next. For other modes it counts
    // only while a checkpoint, a saved state or a migration is involved: a nonpersistent disk
    // keeps its log on resuming, but loses it at an ordinary start.
    return mode == DiskMode::Undoable || mode == DiskMode::Append ||
           Checkpoint_GetMode() != CHECKPOINT_MODE_IDLE || Checkpoint_FindVMStateFile() ||
           Migrate_InProgress();
}

}  // namespace

// The temporary DiskKeys lives until the end of the full expression, so the ring stays valid
// throughout the call.
DiskLibError DiskUnlink(const std::string& path) { return DiskLib_Unlink(path, DiskKeys().Get()); }

std::string DiskGetModeName(DiskMode mode) {
    // In the order of DiskMode, whose values start at 1: mode 1 takes the first name, mode 6 the
    // last. A new mode needs its name at the matching place.
    constexpr const char* kNames[] = {
        "@&!*@*@(msg.disk.mode.persistent)persistent",
        "@&!*@*@(msg.disk.mode.nonpersistent)nonpersistent",
        "@&!*@*@(msg.disk.mode.undoable)undoable",
        "@&!*@*@(msg.disk.mode.independentpersistent)independent-persistent",
        "@&!*@*@(msg.disk.mode.independentnonpersistent)independent-nonpersistent",
        "@&!*@*@(msg.disk.mode.append)append",
    };
    return Msg_LocalizeString(kNames[static_cast<int>(mode) - 1]);
}

// On entry the path and the chain are those of the disk to be covered, on success those of the new
// redo log on top of it. On failure the path is unchanged and the chain is empty, except after
// DISKLIB_TOOMANYREDO.
DiskLibError DiskCreateRedoLog(uint32_t flags, DiskRedoPlace place, std::string* path,
                               DiskLibPtr* chain) {
    DiskLibPtr parent = std::move(*chain);
    DiskLibInfo info;
    DiskLibError error = DiskLib_GetInfo(parent.get(), &info);
    if (DiskLib_Failed(error)) {
        return error;
    }
    std::optional<std::string> childPath;
    // Any error leads to another attempt with a newly made path, not just a name that is taken.
    // The error of the last attempt is the one that counts.
    for (int attempt = 0; attempt < kMaxCreateAttempts; attempt++) {
        childPath = DiskMakeRedoLogPath(*path, info.topCreateType, place);
        if (!childPath) {
            return DISKLIB_INVAL;
        }
        error = CreateChild(parent.get(), info, *childPath);
        if (!DiskLib_Failed(error)) {
            break;
        }
    }
    // Too many redo logs is the one failure after which the caller gets its parent back, still
    // open, and can carry on with it. After others the parent is closed.
    if (DiskLib_Failed(error)) {
        *chain = error == DISKLIB_TOOMANYREDO ? std::move(parent) : nullptr;
        return error;
    }
    // Opened anew as a whole, the parent is read-only whatever it was before.
    error = DiskLib_Close(parent.release());
    if (!DiskLib_Failed(error)) {
        error = Disk_OpenWithRetries(*childPath, flags | OPEN_PARENT, chain);
    }
    if (DiskLib_Failed(error)) {
        // The child holds no writes yet and nobody else knows of it, so it can go. The result is
        // ignored to keep the error that matters.
        static_cast<void>(DiskUnlink(*childPath));
        return error;
    }
    *path = *childPath;
    return DISKLIB_SUCCESS;
}

// Returns false if the disk must not be opened. On true, a redo log still named in the backing has
// to be opened on top of the disk; an empty field means the disk is used alone.
bool DiskSettleOldRedoLog(const std::string& name, DiskBacking* backing) {
    const DiskMode mode = backing->mode;
    // Taken out first, so that each path below drops the log unless it puts it back.
    const std::string redoLog = std::exchange(backing->redoLog, {});
    if (redoLog.empty() || !File_Exists(redoLog)) {
        return true;
    }
    if (!IsRedoLogOf(redoLog, backing->fileName)) {
        // Clears what the attempts to open the file may have appended, since the message below
        // says what matters.
        Msg_Reset(true);
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.notItsRedoLog)The file '%s', which the virtual machine's "
            "configuration names as the redo log of disk '%s', is not a redo log of this disk. It "
            "is left alone.\n",
            redoLog.c_str(), backing->fileName.c_str());
        if (IsRedoLogInUse(mode)) {  // the guest can't go on without its writes
            return false;
        }
        // The guest doesn't depend on the file, so the message is shown as a warning and the disk
        // is used without it.
        const ExclLockScope scope(DiskGetDialogLock());
        Msg_Post(MsgSeverity::Warning);
        return true;
    }
    // In the two persistent modes writes belong in the disk itself, so a log found there is left
    // over and only the user can say what it is worth. In the others the mode and the machine's
    // state decide.
    if (mode != DiskMode::Persistent && mode != DiskMode::IndependentPersistent) {
        if (IsRedoLogInUse(mode)) {
            backing->redoLog = redoLog;
        } else {
            Discard(name, redoLog);
        }
        return true;
    }
    switch (AskForAction(name, mode)) {
        case kCommit:
            // After the commit the disk itself holds the writes, so the field rightly stays empty.
            if (DiskCommit(redoLog)) {
                return true;
            }
            Msg_AppendFormatted(
                "@&!*@*@(msg.disk.noBackEnd2)Cannot open either the disk '%s' or the redo log "
                "'%s'.\n",
                backing->fileName.c_str(), redoLog.c_str());
            return false;
        case kDiscard:
            Discard(name, redoLog);
            return true;
        // Any answer but the first two counts as a cancel, and the file stays as it was.
        default:
            Msg_AppendFormatted("@&!*@*@(msg.disk.cancelRedo)Canceled the redo operation.\n");
            return false;
    }
}
