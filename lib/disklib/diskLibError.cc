// Conversions from the results of other layers, and the texts of the disk library's own.
#include "lib/disklib/diskLibError.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "lib/disklib/tracking/changeTracker.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolError.h"
#include "lib/misc/err.h"
#include "lib/misc/nbdErr.h"
#include "lib/objlib/objLibError.h"
#include "lib/panic/panic.h"
#include "lib/user/msgFmt.h"

namespace {

constexpr unsigned kExtraShift = 8;
constexpr unsigned kFileIOShift = 12;
constexpr unsigned kErrnoShift = 16;

struct Code {
    const char* name;
    const char* message;
};
constexpr Code kCodes[] = {
#include "lib/disklib/diskLibError.inc"
};
static_assert(std::size(kCodes) == DISKLIB_X_FS + 1);

constexpr const char* kSnapshotMessages[] = {
    "@&!*@*@(msg.disklibSnapshot.TOOMANY_LEVELS)The number of snapshot levels has exceeded "
    "supported limits",
    "@&!*@*@(msg.disklibSnapshot.TOOMANY_SNAPSHOTS)The number of snapshots for this file has "
    "exceeded supported limits",
    "@&!*@*@(msg.disklibSnapshot.LAST)Invalid snapshot error",
};

// By the error number of the library for backup images.
constexpr const char* kThirdPartyMessages[] = {
    "@&!*@*@(msg.v2iutil.SUCCESS)The operation completed successfully",
    "@&!*@*@(msg.v2iutil.NOT_IMPLEMENTED)This functionality is not implemented",
    "@&!*@*@(msg.v2iutil.NOT_INITIALIZED)The library is not initialized",
    "@&!*@*@(msg.v2iutil.DLL_LOAD_FAILED)A required DLL could not be loaded",
    "@&!*@*@(msg.v2iutil.OUT_OF_MEMORY)Could not allocate memory",
    "@&!*@*@(msg.v2iutil.API_NOT_FOUND)A required API was not found",
    "@&!*@*@(msg.v2iutil.INVALID_INPUT)Invalid input",
    "@&!*@*@(msg.v2iutil.MULTIPLE_DISKS)The source computer has more than one disk",
    "@&!*@*@(msg.v2iutil.LAYOUT_CREATION)Unable to create disk partition layout",
    "@&!*@*@(msg.v2iutil.CHARSET)A character set specific error occurred",
    "@&!*@*@(msg.v2iutil.NO_WRITE)Cannot write to the third-party image",
    "@&!*@*@(msg.v2iutil.SYSTEM)A system call failed:",
    "@&!*@*@(msg.v2iutil.V2ILIB)A library function call on the third-party extent failed:",
    "@&!*@*@(msg.v2iutil.DLL_VERSION_ERROR)Could not determine DLL version",
};

// By the error number of the filter library.
struct FilterResult {
    DiskLibError code;
    const char* message;
};
constexpr FilterResult kFilterResults[] = {
    {DISKLIB_SUCCESS, "@&!*@*@(msg.iofilter.success)Operation successful"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.failure)Operation failed"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.noMemory)Memory allocation failed"},
    {DISKLIB_INVAL, "@&!*@*@(msg.iofilter.badParam)Bad parameter"},
    {DISKLIB_ASYNC, "@&!*@*@(msg.iofilter.async)IO deferred"},
    {DISKLIB_NOIO, "@&!*@*@(msg.iofilter.noIO)Disk opened NO_IO"},
    {DISKLIB_RDONLY, "@&!*@*@(msg.iofilter.readOnly)Disk read-only"},
    {DISKLIB_NOSPACE, "@&!*@*@(msg.iofilter.noSpace)Not enough space"},
    {DISKLIB_OUTOFRANGE, "@&!*@*@(msg.iofilter.outOfRange)Access out of range"},
    {DISKLIB_INVALIDDISK, "@&!*@*@(msg.iofilter.invalidDisk)Invalid disk handle"},
    {DISKLIB_UNSUPPORTEDFEATURE, "@&!*@*@(msg.iofilter.notSupported)Operation not supported"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.notFound)Object not found"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.noResources)Not enough resources"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.sidecarLimit)Sidecar limit reached"},
    {DISKLIB_CANCELLED, "@&!*@*@(msg.iofilter.cancelled)Operation cancelled"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.ioAborted)IO was aborted"},
    {DISKLIB_FILEEXISTS, "@&!*@*@(msg.iofilter.alreadyExists)File already exists"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.misaligned)Parameters misaligned"},
    {DISKLIB_BUSY, "@&!*@*@(msg.iofilter.busy)Busy"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.noConnection)No connection"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.permDevLoss)Device is permanently unavailable"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.limitExceeded)Limit exceeded"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.ioError)IO error"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.retry)Retry operation"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.invalidAddress)Invalid address"},
    {DISKLIB_NOPERMISSION, "@&!*@*@(msg.iofilter.noAccess)Permission denied"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.scsiReservationConflict)SCSI reservation conflict"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.timeout)Timeout"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.systemError)System error"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.filterFailure)Filter failure"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.invalidFilterName)Invalid filter name"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.unsupportedPolicy)Unsupported policy"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.pluginError)Plugin loading error"},
    {DISKLIB_FILTLIB, "@&!*@*@(msg.iofilter.stunError)Stun required"},
};

const FilterResult& FilterResultOf(uint32_t error) {
    if (error >= std::size(kFilterResults)) {
        NOT_REACHED();
    }
    return kFilterResults[error];
}

DiskLibError WithExtra(DiskLibError code, uint64_t extra) {
    return code | static_cast<uint32_t>(extra << kExtraShift);
}

}  // namespace

DiskLibError DiskLib_MakeError(DiskLibError code, uint64_t extra) {
    switch (code) {
        case DISKLIB_IOMGR:
            return DiskLib_MakeErrorFromAIOMgr(static_cast<AIOMgrError>(extra));
        case DISKLIB_FILEIO:
            return DiskLib_MakeErrorFromFileIO(static_cast<FileIOResult>(extra));
        case DISKLIB_SYSTEM:
            return DiskLib_MakeErrorFromErrno(static_cast<int>(extra));
        case DISKLIB_OBJLIB:
            return DiskLib_MakeErrorFromObjLib(extra);
        case DISKLIB_FILTLIB:
            return DiskLib_MakeErrorFromFiltLib(static_cast<uint32_t>(extra));
        default:
            return WithExtra(code, extra);
    }
}

DiskLibError DiskLib_MakeErrorFromErrno(int error) {
    switch (error) {
        case 0:
            return DISKLIB_SUCCESS;
        case ENOENT:
            return DISKLIB_FILENOTFOUND;
        case EACCES:
            return DISKLIB_FILENOPERMISSION;
        case EEXIST:
            return DISKLIB_FILEEXISTS;
        case EMFILE:
            return DISKLIB_TOOMANYOPENFILES;
        case ENOSPC:
        case EDQUOT:  // passes like a full disk
            return DISKLIB_NOSPACE;
        case ENAMETOOLONG:
            return DISKLIB_NAMETOOLONG;
        default:
            return DISKLIB_SYSTEM | static_cast<uint32_t>(error) << kErrnoShift;
    }
}

DiskLibError DiskLib_MakeErrorFromFileIO(FileIOResult result) {
    switch (result) {
        case FIO_SUCCESS:
            return DISKLIB_SUCCESS;
        case FIO_ERROR:
            return DiskLib_MakeErrorFromErrno(errno == 0 ? EIO : errno);
        case FIO_EXISTS:
            return DISKLIB_FILEEXISTS;
        case FIO_NOT_FOUND:
            return DISKLIB_FILENOTFOUND;
        case FIO_NO_PERMISSION:
            return DISKLIB_FILENOPERMISSION;
        case FIO_NAME_TOO_LONG:
            return DISKLIB_NAMETOOLONG;
        case FIO_DEVICE_FULL:
        case FIO_QUOTA_EXCEEDED:
            return DISKLIB_NOSPACE;
        default:
            return DISKLIB_FILEIO | (static_cast<uint32_t>(result) & 0xf) << kFileIOShift;
    }
}

DiskLibError DiskLib_MakeErrorFromAIOMgr(AIOMgrError error) {
    switch (AIOMgr_ErrorKind(error)) {
        case AIOMGR_KIND_SUCCESS:
            return DISKLIB_SUCCESS;
        case AIOMGR_KIND_SYSTEM:
            return DiskLib_MakeError(DISKLIB_SYSTEM, AIOMgr_SubError(error));
        case AIOMGR_KIND_FILE:
            return DiskLib_MakeError(DISKLIB_FILEIO, AIOMgr_SubError(error));
        case AIOMGR_KIND_READ_ONLY:
            return DISKLIB_RDONLY;
        default:
            return WithExtra(DISKLIB_IOMGR, error);
    }
}

DiskLibError DiskLib_MakeErrorFromObjLib(uint64_t objLibError) {
    const auto error = static_cast<ObjLibError>(objLibError);
    switch (ObjLib_ErrorClass(error)) {
        case OBJLIB_ERR_SUCCESS:
            return DISKLIB_SUCCESS;
        case OBJLIB_ERR_AIOMGR:
            return DiskLib_MakeError(DISKLIB_IOMGR, ObjLib_SubCode(error));
        case OBJLIB_ERR_FILEIO:
            return DiskLib_MakeError(DISKLIB_FILEIO, ObjLib_SubCode(error));
        case OBJLIB_ERR_SYSTEM:
            return DiskLib_MakeError(DISKLIB_SYSTEM, ObjLib_SubCode(error));
        case OBJLIB_ERR_READ_ONLY:
            return DISKLIB_RDONLY;
        case OBJLIB_ERR_INVALID:
            return DISKLIB_INVAL;
        case OBJLIB_ERR_UNSUPPORTED:
            return DISKLIB_UNSUPPORTEDFEATURE;
        case OBJLIB_ERR_CANCELLED:
            return DISKLIB_CANCELLED;
        case OBJLIB_ERR_ASYNC:
            return DISKLIB_ASYNC;
        case OBJLIB_ERR_TOO_MANY_SNAPSHOTS:
            return WithExtra(DISKLIB_SNAPSHOT, DISKLIB_SNAPSHOT_TOOMANY_SNAPSHOTS);
        case OBJLIB_ERR_INCOMPATIBLE:
            return DISKLIB_UNSUPPORTEDDEVICE;
        case OBJLIB_ERR_INVALID_POLICY:
            return DISKLIB_INVALID_POLICY;
        case OBJLIB_ERR_INVALID_DEVICE:
            return DISKLIB_INVALIDDEVICE;
        case OBJLIB_ERR_NO_PERMISSION:
            return DISKLIB_FILENOPERMISSION;
        default:
            return WithExtra(DISKLIB_OBJLIB, error);
    }
}

DiskLibError DiskLib_MakeErrorFromFiltLib(uint32_t filtLibError) {
    const DiskLibError code = FilterResultOf(filtLibError).code;
    return code == DISKLIB_FILTLIB ? WithExtra(code, filtLibError) : code;
}

DiskLibError DiskLib_MakeErrorFromChangeTracker(uint32_t changeTrackerError) {
    return changeTrackerError == 0 ? DISKLIB_SUCCESS
                                   : WithExtra(DISKLIB_CHANGETRACK, changeTrackerError);
}

DiskLibError DiskLib_MakeErrorFromPlugin(uint64_t pluginError) {
    return pluginError == 0 ? DISKLIB_SUCCESS : WithExtra(DISKLIB_PLUGIN, pluginError & 0xffff);
}

DiskLibError DiskLib_MakeErrorFromCrypto(CryptoError error) {
    return error == CryptoError::Success ? DISKLIB_SUCCESS
                                         : WithExtra(DISKLIB_CRYPTO, static_cast<uint32_t>(error));
}

DiskLibError DiskLib_MakeErrorFromKeySafe(KeySafeError error) {
    return error == KeySafeError::Success
               ? DISKLIB_SUCCESS
               : WithExtra(DISKLIB_KEYSAFE, static_cast<uint32_t>(error));
}

const char* DiskLib_Err2MsgString(DiskLibError error) {
    const DiskLibError code = DiskLib_ErrorCode(error);
    const uint32_t extra = DiskLib_ErrorExtra(error);
    if (code >= std::size(kCodes)) {
        Log("DISKLIB-LIB_ERROR   : Err2MsgString: invalid DiskLibError: 0x%x\n", error);
        return "@&!*@*@(msg.disklib.invalid)Invalid Disklib error";
    }
    switch (code) {
        case DISKLIB_OBJLIB:
            return ObjLib_Err2MsgString(static_cast<ObjLibError>(extra));
        case DISKLIB_FILTLIB:
            return FilterResultOf(extra).message;
        case DISKLIB_IOMGR:
            return AIOMgr_Err2MsgString(static_cast<AIOMgrError>(extra));
        case DISKLIB_FILEIO:
            return FileIO_MsgError(static_cast<FileIOResult>(error >> kFileIOShift & 0xf));
        case DISKLIB_SYSTEM:
            return Err_ErrnoToString(static_cast<int>(error >> kErrnoShift));
        case DISKLIB_CRYPTO:
            return CryptoError_ToMsgString(static_cast<CryptoError>(extra));
        case DISKLIB_KEYSAFE:
            return KeySafe_Err2MsgString(static_cast<KeySafeError>(extra));
        case DISKLIB_NBD:
            return NBD_Err2MsgString(extra);
        case DISKLIB_CHANGETRACK:
            return ChangeTracker_Err2MsgString(ChangeTrackerError{extra});
        case DISKLIB_PLUGIN:
            return Jol_GetErrorText(JolError{extra});
        case DISKLIB_THIRDPARTY:
            return extra < std::size(kThirdPartyMessages) ? kThirdPartyMessages[extra]
                                                          : "invalid V2IErr";
        case DISKLIB_SNAPSHOT:
            return kSnapshotMessages[std::min<uint32_t>(extra, DISKLIB_SNAPSHOT_LAST)];
        default:
            return kCodes[code].message;
    }
}

const char* DiskLib_Err2String(DiskLibError error) {
    return MsgFmt_English(DiskLib_Err2MsgString(error));
}

const char* DiskLib_Err2Name(DiskLibError error) {
    const DiskLibError code = DiskLib_ErrorCode(error);
    return code < std::size(kCodes) ? kCodes[code].name : "UNKNOWN";
}
