// The texts of snapshot errors.
#include "lib/snapshot/snapshotError.h"

#include <iterator>

#include "lib/encFile/encFile.h"
#include "lib/user/msgFmt.h"

namespace {

// By number; null where another library explains the failure.
constexpr const char* kMessages[] = {
    "@&!*@*@(msg.snapshot.error-SUCCESS)The operation completed successfully",
    "@&!*@*@(msg.snapshot.error-INVAL)One of the parameters is invalid",
    "@&!*@*@(msg.snapshot.error-MEM)Out of memory",
    nullptr,
    "@&!*@*@(msg.snapshot.error-DUMPER)The state file of the snapshot can't be used",
    nullptr,
    "@&!*@*@(msg.snapshot.error-DICTIONARY)The snapshot database can't be read or written",
    "@&!*@*@(msg.snapshot.error-NOTFOUND)A required file was not found",
    "@&!*@*@(msg.snapshot.error-EXISTS)The file already exists",
    "@&!*@*@(msg.snapshot.error-VERSION)The snapshots were made by a newer version",
    "@&!*@*@(msg.snapshot.error-NOPERM)Insufficient permissions",
    "@&!*@*@(msg.snapshot.error-CONFIG)The configuration file could not be written",
    "@&!*@*@(msg.snapshot.error-NOCHANGE)The state of the virtual machine has not changed",
    "@&!*@*@(msg.snapshot.error-CHECKPOINT)The state of the virtual machine could not be saved",
    "@&!*@*@(msg.snapshot.error-LOCKED)Another snapshot operation is in progress",
    "@&!*@*@(msg.snapshot.error-INCONSISTENT)The snapshots don't fit the virtual disks",
    "@&!*@*@(msg.snapshot.error-NAMETOOLONG)The file name is too long",
    "@&!*@*@(msg.snapshot.error-NOTPATH)The name is not a path",
    "@&!*@*@(msg.snapshot.error-MIRRANEFILE)The snapshot database is in use",
    "@&!*@*@(msg.snapshot.error-TEMPLATE)The virtual machine is a template",
    "@&!*@*@(msg.snapshot.error-DISKLOCKED)A virtual disk is in use",
    "@&!*@*@(msg.snapshot.error-DUPLICATEDISK)Two virtual disks have the same file",
    nullptr,
    "@&!*@*@(msg.snapshot.error-CRYPTO)The virtual machine's keys can't be used",
    "@&!*@*@(msg.snapshot.error-INDEPDISK)An independent disk doesn't allow the operation",
    "@&!*@*@(msg.snapshot.error-NOSPACE)There is not enough space on the file system",
    "@&!*@*@(msg.snapshot.error-MAXSNAPSHOTS)The virtual machine has too many snapshots: "
    "delete some before you take another",
    "@&!*@*@(msg.snapshot.error-MINFREESPACE)The file system would be left without free space",
    "@&!*@*@(msg.snapshot.error-UNKNOWNUID)There is no such snapshot",
    "@&!*@*@(msg.snapshot.error-QUIESCINGERROR)Failed to quiesce the virtual machine",
    "@&!*@*@(msg.snapshot.error-NOTREVERTABLE)The virtual machine can't revert to this snapshot",
    "@&!*@*@(msg.snapshot.error-UNCOMMITTED)A snapshot isn't complete yet",
    "@&!*@*@(msg.snapshot.error-NOQUIESCING)The guest system can't be quiesced",
    "@&!*@*@(msg.snapshot.error-NONVRAM)The NVRAM file can't be used",
    "@&!*@*@(msg.snapshot.error-CANCELLED)The operation was cancelled",
    nullptr,
    "@&!*@*@(msg.snapshot.error-FAILED)The operation failed",
    "@&!*@*@(msg.snapshot.error-NOTSUPPORTED)The operation is not supported",
    "@&!*@*@(msg.snapshot.error-SHAREDDISK)A virtual disk is shared with other virtual machines",
};
static_assert(std::size(kMessages) == SNAPSHOT_E_SHAREDDISK + 1);

}  // namespace

const char* Snapshot_Err2MsgString(SnapshotError error) {
    switch (error.type) {
        case SNAPSHOT_E_FILEIO:
            return FileIO_MsgError(static_cast<FileIOResult>(error.libraryError));
        case SNAPSHOT_E_DISKLIB:
            return DiskLib_Err2MsgString(static_cast<DiskLibError>(error.libraryError));
        case SNAPSHOT_E_ENCFILE:
            return EncFile_MsgError(static_cast<EncFileResult>(error.libraryError));
        case SNAPSHOT_E_OBJLIB:
            return ObjLib_Err2MsgString(static_cast<ObjLibError>(error.libraryError));
        default:
            return static_cast<size_t>(error.type) < std::size(kMessages)
                       ? kMessages[error.type]
                       : "@&!*@*@(msg.snapshot.error.invalid)Invalid snapshot error";
    }
}

const char* Snapshot_Err2String(SnapshotError error) {
    return MsgFmt_English(Snapshot_Err2MsgString(error));
}

bool Snapshot_IsCancelError(SnapshotError error) {
    switch (error.type) {
        case SNAPSHOT_E_CANCELLED:
            return true;
        case SNAPSHOT_E_FILEIO:
            return error.libraryError == FIO_CANCELLED;
        case SNAPSHOT_E_DISKLIB:
            return DiskLib_ErrorCode(static_cast<DiskLibError>(error.libraryError)) ==
                   DISKLIB_CANCELLED;
        case SNAPSHOT_E_OBJLIB:
            return ObjLib_ErrorClass(static_cast<ObjLibError>(error.libraryError)) ==
                   OBJLIB_ERR_CANCELLED;
        default:
            return false;
    }
}

SnapshotError Snapshot_ErrFromDiskLib(DiskLibError error) {
    return DiskLib_Failed(error) ? SnapshotError{SNAPSHOT_E_DISKLIB, error} : SnapshotError{};
}

SnapshotError Snapshot_ErrFromObjLib(ObjLibError error) {
    return ObjLib_Failed(error) ? SnapshotError{SNAPSHOT_E_OBJLIB, error} : SnapshotError{};
}
