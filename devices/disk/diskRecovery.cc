// Opening a disk's files: what the user is told when that fails, and what is tried then.
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "devices/disk/diskInt.h"
#include "lib/config/configDB.h"
#include "lib/disklib/convert/diskConvert.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/storage/filters.h"
#include "lib/disklib/upkeep/diskQueries.h"
#include "lib/file/otherHostLocks.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/memUtil.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/qev.h"

namespace {

// MayRepair compares the result of MsgQuestion with these, so their values have to follow the
// order of the buttons in Msg_YesNoButtons.
enum YesNo : unsigned { kYes = 0, kNo = 1 };

// Upper bound on the waits in Disk_OpenWithRetries, whatever the configuration asks for, because
// the caller is blocked during each of them.
constexpr int32_t kMaxSleeps = 3;

// Opens the disk and attaches the filter as one step, so that a caller gets either a disk with
// both done or an error. Whatever the handle held before is let go, on failure as well.
DiskLibError Open(const std::string& path, uint32_t flags, const KeySafeUserRing* ring,
                  DiskLibPtr* handle) {
    DiskLibHandle* opened = nullptr;
    DiskLibError error = DiskLib_Open(path, flags, ring, &opened);
    // Ownership passes to the handle before the result is looked at, so each return below leaves
    // nothing behind that only the raw pointer knows. With a failed open that set no pointer, this
    // empties the handle.
    handle->reset(opened);
    if (DiskLib_Failed(error)) {
        return error;
    }
    error = DiskLib_VDFMAttachRMWfilterIfNeeded(opened);
    if (DiskLib_Failed(error)) {
        Log("DISK: failed to attach VDFM RMWfilter: %s\n", DiskLib_Err2String(error));
        // A disk without its filter must not reach the caller, so it is given up here although the
        // open itself succeeded.
        handle->reset();
    }
    return error;
}

// Tells the user the hard limit, rlim_max, and asks for a power-off. The structure starts out
// zeroed, so if getrlimit failed the message would show 0 rather than a stray value.
void ExplainDescriptorLimit() {
    rlimit limit = {};
    getrlimit(RLIMIT_NOFILE, &limit);
    Msg_AppendFormatted(
        "@&!*@*@(msg.disk.runOutOfFileDescriptors)The host is currently configured to allow only "
        "%lu file descriptors to be open simultaneously. Contact your system administrator to "
        "increase this limit. You cannot power on this virtual machine until this limit is "
        "increased.\n",
        limit.rlim_max);
    // Several disks can fail for want of descriptors one after the other. The exchange returns
    // false only to the first caller in this process, so the power-off is requested once, while
    // the message is appended each time.
    static std::atomic<bool> requested;
    if (!requested.exchange(true)) {
        QEVRequestPowerOff();
    }
}

// False for a failure that has no explanation of its own.
bool Explain(const char* path, DiskLibError error) {
    const char* const product = ProductState_GetName();
    const DiskLibError code = DiskLib_ErrorCode(error);
    // The first two cases compare the whole error, since the file layer's result or the errno
    // inside it is what matters. The later cases compare the code alone, so that they match
    // whatever detail the error carries besides.
    if (error == DiskLib_MakeErrorFromFileIO(FIO_FILE_TOO_BIG)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disklib.tooBigForFSLongDesc)%s cannot open one of the virtual disks "
            "needed by this VM because it is larger than the maximum file size supported by the "
            "host file system. Some remote file systems do not support files larger than 2 GB, "
            "even though the file system on the server might.\n",
            product);
    } else if (error == DiskLib_MakeErrorFromErrno(EMFILE)) {
        ExplainDescriptorLimit();
    } else if (code == DISKLIB_UNSUPPORTEDDISKVERSION) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.unsupportedVersion)The version of the virtual disk \"%s\" is newer "
            "than the version of %s currently in use. Update your copy of %s in order to use this "
            "disk.\n",
            path, product, product);
    } else if (code == DISKLIB_FILENOTFOUND) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.fileNotFound)%s cannot find the virtual disk \"%s\". Verify the path "
            "is valid and try again.\n",
            product, path);
    } else if (code == DISKLIB_INVALIDMULTIWRITER) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.invalidClusterDisk)%s cannot open the virtual disk \"%s\" for "
            "clustering. Verify that the virtual disk was created using the thick option.\n",
            product, path);
    } else {
        // DiskOpenWithRecovery takes this as leave to go on: it tries a remedy or, having none,
        // logs the error.
        return false;
    }
    return true;
}

// The file layer's result is at the same place whichever layer has passed it on.
bool IsLocked(DiskLibError error) { return (error >> 12 & 0xF) == FIO_LOCK_FAILED; }

// Of the disk's files and of those that it builds on, as far as they can be read.
std::vector<FileLockWish> ListLocks(const std::string& path, const KeySafeUserRing* ring) {
    // Built in the order of the links, the disk itself first. For a child c with an extent file c1
    // on top of a base b, the list is c and c1 exclusive, then b shared.
    std::vector<FileLockWish> locks;
    DiskLibPtr disk;
    DiskLibInfo info;
    DiskLibHandle* opened = nullptr;
    // Read-only and metadata only, because the disk is known to be locked and just the names of
    // its links are wanted.
    const DiskLibError error = DiskLib_OpenWithInfo(
        path, OPEN_METADATA_ONLY | OPEN_SKIP_SIZE_CHECK | OPEN_RDONLY | OPEN_PARENT, ring, &opened,
        &info);
    disk.reset(opened);
    // If the disk can't be opened, its own path is still worth asking about, so the list then
    // starts from that alone.
    for (const std::string& link : DiskLib_Failed(error) ? std::vector{path} : info.linkFileNames) {
        // The list is empty only for the first link, the one that would be written. Links below it
        // are shared, since other disks may build on them too. The mode is fixed before the first
        // push, so a link's extents get the same mode as the link.
        const auto mode = locks.empty() ? FileLockMode::Exclusive : FileLockMode::Shared;
        locks.push_back({link, mode});
        std::vector<std::string> extents;
        if (DiskLib_Failed(
                DiskLib_EnumExtents(link, ring, DiskLibExtentNames::FilesOnly, &extents))) {
            // The link itself is already in the list; only its extents are missing from it.
            continue;
        }
        for (const std::string& name : extents) {
            const std::string file = DiskLibPathBeside(link, name);
            // An extent can lie in the same file as its descriptor, and that file is in the list
            // already.
            if (!name.empty() && file != link) {
                locks.push_back({file, mode});
            }
        }
    }
    return locks;
}

// Goes from the most definite cause to the least: this process, another process of this host,
// another host, and last a directory in which no lock file can be created. If none of them fits,
// nothing is appended and the user has only what the caller logged.
void ExplainLock(const std::string& path, const KeySafeUserRing* ring) {
    // Asked for before anything else, since ListLocks opens disks itself and could change which
    // one failed last.
    const std::string failed = DiskLib_GetLastFailedDescriptor();
    const std::string& locked = failed.empty() ? path : failed;  // perhaps a parent
    const auto holder = FileLock_GetLocalHolder(locked, FileLockMode::Exclusive);
    MsgList messages;
    // An empty holder equals no process id, so an unknown holder falls through to the checks
    // below.
    if (holder == getpid()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.usedTwice)The disk '%s' is in use by another drive of this virtual "
            "machine. Each drive needs a disk of its own.\n",
            locked.c_str());
    } else if (holder.value_or(0) > 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.usedByProcess)The disk '%s' is in use by process %d of this host, "
            "probably another virtual machine. End that one first.\n",
            locked.c_str(), *holder);
    } else if (FileLock_ExplainOtherHosts(ListLocks(path, ring), &messages)) {
        Msg_AppendMsgList(messages);
    } else if (const std::string directory = DiskLibPathDirectory(locked);
               access(directory.c_str(), W_OK) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.lockDirectory)Disks are locked by files beside them, and the "
            "directory '%s' can't be written: %s.\n",
            directory.c_str(), Err_ErrnoToString(errno));
    }
}

// Opening the parent by itself gives it its own chance of a repair.
bool CanOpenParent(const std::string& path, uint32_t flags, const KeySafeUserRing* ring) {
    // Both disks are closed again when this returns. Only the knowledge that the parent opens is
    // kept, and the caller then opens the whole chain anew.
    DiskLibPtr link;
    DiskLibInfo info;
    std::string parentPath;
    // Without OPEN_PARENT the link opens even though its parent doesn't, which is enough to read
    // where the parent should be.
    DiskLibError error = Open(path, flags & ~OPEN_PARENT, ring, &link);
    if (!DiskLib_Failed(error)) {
        error = DiskLib_GetInfo(link.get(), &info);
    }
    if (!DiskLib_Failed(error)) {
        error = DiskLib_ResolveParentPath(info.linkFileNames.back(), info.parentFileNameHint,
                                          &parentPath);
    }
    DiskLibPtr parent;
    if (!DiskLib_Failed(error)) {
        // This leads back into DiskOpenWithRecovery, with fresh flags for the remedies tried. If
        // the parent in turn fails on its own parent, the same happens one level down, so a chain
        // is mended from the bottom up. The parent is asked for read-only, which is why Repair
        // checks for write access by itself.
        error = Disk_OpenWithRetries(
            parentPath, (flags & ~OPEN_FIRST_PARENT_RW) | OPEN_RDONLY | OPEN_LOCK, &parent);
    }
    if (DiskLib_Failed(error)) {
        Log("DISK: Cannot open the parent of '%s': %s (%d).\n", path.c_str(),
            DiskLib_Err2String(error), error);
    }
    return !DiskLib_Failed(error);
}

// Four cases: possible data loss with lost sectors, possible data loss without them, lost sectors
// alone, and neither. The last needs no consent and is repaired without a question; in the other
// three the user decides.
bool MayRepair(const char* path, const DiskLibCheckResult& result) {
    // Held while the question is open, so that it doesn't mix with a dialog of another thread.
    const ExclLockScope scope(DiskGetDialogLock());
    const char* const product = ProductState_GetName();
    const bool losesSectors = result.lostSectors != 0;
    if (result.mayLoseData && losesSectors) {
        return MsgQuestion(
                   Msg_YesNoButtons, kNo,
                   "@&!*@*@(msg.disk.scaryWithLostSectors)The disk '%s' has internal "
                   "inconsistencies that are likely due to corruption of the disk file. It is "
                   "highly recommended that you restore a backup of this virtual machine because "
                   "guest data might also be corrupted. This corruption can lead to instability "
                   "and unexpected behavior inside the guest. If you do not have a backup, %s can "
                   "repair the disk to let the guest attempt to boot from it. However, it is "
                   "recommended that you attempt to save your data and move it to a different or "
                   "new virtual machine. If you do choose to repair, %ld sectors of data will be "
                   "lost and an additional %ld sectors might be lost in the recovery process.\nDo "
                   "you wish to repair the disk and continue?",
                   path, product, result.lostSectors, uint64_t{0}) != kNo;
    }
    if (result.mayLoseData) {
        return MsgQuestion(
                   Msg_YesNoButtons, kNo,
                   "@&!*@*@(msg.disk.scaryWithNoLostSectors)The disk '%s' has internal consistency "
                   "errors that might be caused by partial corruption of the disk file. It is "
                   "recommended that you restore a backup of this virtual machine. If you do not "
                   "have a backup, %s can repair the disk, but there is a possibility that the "
                   "data on the disk may be corrupt and affect the stability of the guest.\nDo you "
                   "wish to repair the disk and continue?",
                   path, product) != kNo;
    }
    return !losesSectors ||
           MsgQuestion(
               Msg_YesNoButtons, kYes,
               "@&!*@*@(msg.disk.consistencyErrors)The disk \"%s\" has internal consistency "
               "errors that were most likely caused by a host crash or host power failure. "
               "%s can attempt to repair these errors. However, important guest data might "
               "have been lost and the guest OS may not function properly.  As a result, "
               "you may wish to restore this virtual machine from backup.\nDo you wish to "
               "repair the disk and continue?",
               path, product) != kNo;
}

// Success when another attempt to open the disk is worthwhile.
DiskLibError Repair(const std::string& path, uint32_t flags, const KeySafeUserRing* ring) {
    // A disk opened read-only may still be repaired if its file can be written. Otherwise the
    // check is skipped, as its findings could not be acted on.
    if ((flags & OPEN_RDONLY) != 0 && access(path.c_str(), W_OK) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.rdonlyNeedsRepair)The disk '%s' has internal inconsistencies that "
            "need to be repaired before the disk can be used. You do not have write access to the "
            "virtual disk, and %s cannot repair the disk. Contact your system administrator for "
            "assistance.",
            path.c_str(), ProductState_GetName());
        return DISKLIB_NEEDSREPAIR;
    }
    DiskLibCheckResult result;
    if (const DiskLibError error = DiskLib_Check(path, ring, &result); DiskLib_Failed(error)) {
        Log("DISK: Cannot check disk: %s.\n", DiskLib_Err2String(error));
        return error;
    }
    // Comes before the test of needsRepair, so that the user is never asked to agree to a repair
    // that can't succeed.
    if (result.unrepairable) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.unrepairable)The disk '%s' has one or more internal errors that "
            "cannot be fixed. Restore from a backup copy of this disk.\n",
            path.c_str());
        return DISKLIB_NEEDSREPAIR;
    }
    // The check found nothing to mend, perhaps because the state changed since the open failed.
    // Success makes the caller open the disk again, but as the repair counts as tried, a second
    // such failure ends the loop.
    if (!result.needsRepair) {
        return DISKLIB_SUCCESS;
    }
    // A refusal returns the same code that led here, so the caller sees the disk as still in need
    // of repair.
    return MayRepair(path.c_str(), result) ? DiskLib_Repair(path, ring, result)
                                           : DISKLIB_NEEDSREPAIR;
}

// Each remedy is tried once, so that one that doesn't help can't go on for ever.
DiskLibError DiskOpenWithRecovery(const std::string& path, uint32_t flags,
                                  const KeySafeUserRing* ring, DiskLibPtr* handle) {
    // Has to come before the first open, which would otherwise meet the files as an interrupted
    // conversion left them.
    if (const DiskLibError failure = DiskLib_ConvertRecover(path, ring); DiskLib_Failed(failure)) {
        return failure;
    }
    bool triedParent = false, triedRepair = false;
    // At most three opens. For example, the first fails with DISKLIB_OPENPARENT and the parent is
    // mended, the second with DISKLIB_NEEDSREPAIR and the disk is repaired, and the third either
    // succeeds or its error is returned.
    for (;;) {
        const DiskLibError error = Open(path, flags, ring, handle);
        // With OPEN_NOIO the caller only wants to look at the disk, so Explain is skipped, and
        // with it both its messages and the power-off that it can request.
        if (!DiskLib_Failed(error) || ((flags & OPEN_NOIO) == 0 && Explain(path.c_str(), error))) {
            return error;
        }
        const DiskLibError code = DiskLib_ErrorCode(error);
        // The exchange runs only when the code matches, so one remedy doesn't use up the other.
        // When a code comes back after its remedy, the condition is false and the error ends in
        // the last branch.
        if (code == DISKLIB_OPENPARENT && !std::exchange(triedParent, true)) {
            if (!CanOpenParent(path, flags, ring)) {
                return error;
            }
        } else if (code == DISKLIB_NEEDSREPAIR && !std::exchange(triedRepair, true)) {
            if (const DiskLibError failure = Repair(path, flags, ring); DiskLib_Failed(failure)) {
                return failure;
            }
        } else if (code == DISKLIB_NEEDKEY) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.disk.encrypted)The disk '%s' is encrypted and a required key was not "
                "found.",
                path.c_str());
            return error;
        } else {
            Log("DISK: Cannot open disk '%s': %s (%d).\n", path.c_str(), DiskLib_Err2String(error),
                error);
            if (IsLocked(error)) {
                ExplainLock(path, ring);
            }
            return error;
        }
    }
}

}  // namespace

bool Disk_AnyIsLocked() {
    // The callback returns true for a disk that is no obstacle. Disks that are open already, or
    // aren't hard disks, have nothing to wait for.
    return !Disk_ForEach([](DiskHandle* disk) {
        const std::optional<DiskBacking> backing = Disk_IsHardDisk(disk) && !Disk_IsOpen(disk)
                                                       ? Disk_GetConfiguredBacking(disk->name)
                                                       : std::nullopt;
        if (!backing) {
            return true;
        }
        // The redo log, if there is one, is the top link and so the file that is locked
        // exclusively.
        const std::string& path = backing->redoLog.empty() ? backing->fileName : backing->redoLog;
        int error = 0;
        // Only EAGAIN means that somebody else holds the lock. Other failures, such as a missing
        // file, don't go away by waiting and are left for the real open to report.
        return FileLock_Lock(path, FileLockMode::Exclusive, 0, &error, nullptr) != nullptr ||
               error != EAGAIN;
    });
}

// After a failed migration the other side may lock the disk once more before it gives it up. For
// longer waits there is Disk_AnyIsLocked, since nothing else goes on here meanwhile.
DiskLibError Disk_OpenWithRetries(const std::string& path, uint32_t flags, DiskLibPtr* handle) {
    const DiskKeys keys;
    for (int32_t retry = 1;; retry++) {
        const DiskLibError error = DiskOpenWithRecovery(path, flags, keys.Get(), handle);
        // With the default of 15 the bound is 3: the sleeps last 1, 2 and 3 seconds, and the
        // fourth failure is returned after 6 seconds in all. A setting of 0 or less returns after
        // the first attempt. Success and errors other than a lock leave here at once.
        if (!IsLocked(error) || !Migrate_IsSource() ||
            retry > std::min(ConfigDB_GetInt32(15, "migrate.maxDiskReopenRetries"), kMaxSleeps)) {
            return error;
        }
        Util_SleepUsec(static_cast<uint64_t>(retry) * 1'000'000);
        // Drops what ExplainLock appended for this attempt, or the user would read about a lock
        // that a later attempt got past.
        Msg_Reset(true);
        Log("DISK: Trying again to reopen the disk.\n");
    }
}
