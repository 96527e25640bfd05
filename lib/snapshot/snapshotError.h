// The results of the snapshot library, and their texts. Any thread.
#pragma once

#include <cstdint>

#include "lib/disklib/diskLibError.h"
#include "lib/objlib/objLibError.h"

// Passed on to clients as numbers.
enum SnapshotErrorType : int {
    SNAPSHOT_E_SUCCESS = 0,
    SNAPSHOT_E_INVAL = 1,
    SNAPSHOT_E_MEM = 2,
    SNAPSHOT_E_FILEIO = 3,  // library error: FileIOResult
    SNAPSHOT_E_DUMPER = 4,
    SNAPSHOT_E_DISKLIB = 5,  // library error: DiskLibError
    SNAPSHOT_E_DICTIONARY = 6,
    SNAPSHOT_E_NOTFOUND = 7,
    SNAPSHOT_E_EXISTS = 8,
    SNAPSHOT_E_VERSION = 9,
    SNAPSHOT_E_NOPERM = 10,
    SNAPSHOT_E_CONFIG = 11,
    SNAPSHOT_E_NOCHANGE = 12,
    SNAPSHOT_E_CHECKPOINT = 13,
    SNAPSHOT_E_LOCKED = 14,
    SNAPSHOT_E_INCONSISTENT = 15,
    SNAPSHOT_E_NAMETOOLONG = 16,
    SNAPSHOT_E_NOTPATH = 17,
    SNAPSHOT_E_MIRRANEFILE = 18,
    SNAPSHOT_E_TEMPLATE = 19,
    SNAPSHOT_E_DISKLOCKED = 20,
    SNAPSHOT_E_DUPLICATEDISK = 21,
    SNAPSHOT_E_ENCFILE = 22,  // library error: EncFileResult
    SNAPSHOT_E_CRYPTO = 23,
    SNAPSHOT_E_INDEPDISK = 24,
    SNAPSHOT_E_NOSPACE = 25,
    SNAPSHOT_E_MAXSNAPSHOTS = 26,
    SNAPSHOT_E_MINFREESPACE = 27,
    SNAPSHOT_E_UNKNOWNUID = 28,
    SNAPSHOT_E_QUIESCINGERROR = 29,
    SNAPSHOT_E_NOTREVERTABLE = 30,
    SNAPSHOT_E_UNCOMMITTED = 31,
    SNAPSHOT_E_NOQUIESCING = 32,
    SNAPSHOT_E_NONVRAM = 33,
    SNAPSHOT_E_CANCELLED = 34,
    SNAPSHOT_E_OBJLIB = 35,  // library error: ObjLibError
    SNAPSHOT_E_FAILED = 36,
    SNAPSHOT_E_NOTSUPPORTED = 37,
    SNAPSHOT_E_SHAREDDISK = 38,
};

// `libraryError` is the result of the library underneath, where the type names one.
struct [[nodiscard]] SnapshotError {
    SnapshotErrorType type = SNAPSHOT_E_SUCCESS;
    uint64_t libraryError = 0;

    bool Failed() const { return type != SNAPSHOT_E_SUCCESS; }
};

// A message string (lib/user/msg.h), and its English text. Where the type names another library,
// both are that one's.
const char* Snapshot_Err2MsgString(SnapshotError error);
const char* Snapshot_Err2String(SnapshotError error);

// Whether the user has cancelled the operation.
bool Snapshot_IsCancelError(SnapshotError error);

// Success stays success.
SnapshotError Snapshot_ErrFromDiskLib(DiskLibError error);
SnapshotError Snapshot_ErrFromObjLib(ObjLibError error);

#define SNAPSHOT_TRY(call)                                        \
    if (const SnapshotError tryError = (call); tryError.Failed()) \
    return tryError
