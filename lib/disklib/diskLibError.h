// The result of every operation of the disk library, and its texts.
//
//     bits 0 to 7     the code; success is told by the code alone
//     bits 8 to 31    what the layer underneath said, for the codes that name one
//
// All calls may be made on any thread and allocate nothing.
#pragma once

#include <cstdint>

#include "lib/aiomgr/aioMgr.h"
#include "lib/crypto/cryptoError.h"
#include "lib/file/fileIO.h"
#include "lib/keyLocator/keySafe.h"

using DiskLibError = uint32_t;

// The numbers are passed on to clients.
inline constexpr DiskLibError DISKLIB_SUCCESS = 0;
inline constexpr DiskLibError DISKLIB_INVAL = 1;
inline constexpr DiskLibError DISKLIB_NOINIT = 2;
inline constexpr DiskLibError DISKLIB_ASYNC = 3;
inline constexpr DiskLibError DISKLIB_NOIO = 4;
inline constexpr DiskLibError DISKLIB_PARTIALCHAIN = 5;
inline constexpr DiskLibError DISKLIB_RDONLY = 6;
inline constexpr DiskLibError DISKLIB_IOMGR = 7;
inline constexpr DiskLibError DISKLIB_FILEIO = 8;
inline constexpr DiskLibError DISKLIB_SYSTEM = 9;
inline constexpr DiskLibError DISKLIB_CRYPTO = 10;
inline constexpr DiskLibError DISKLIB_KEYSAFE = 11;
inline constexpr DiskLibError DISKLIB_TOOBIGFORFS = 12;
inline constexpr DiskLibError DISKLIB_NOSPACE = 13;
inline constexpr DiskLibError DISKLIB_NEEDSREPAIR = 14;
inline constexpr DiskLibError DISKLIB_INVALIDDISK = 15;
inline constexpr DiskLibError DISKLIB_PERMISSIONS = 16;
inline constexpr DiskLibError DISKLIB_OUTOFRANGE = 17;
inline constexpr DiskLibError DISKLIB_CID_MISMATCH = 18;
inline constexpr DiskLibError DISKLIB_CANTSHRINK = 19;
inline constexpr DiskLibError DISKLIB_INVALIDDEVICE = 20;
inline constexpr DiskLibError DISKLIB_PARTMISMATCH = 21;
inline constexpr DiskLibError DISKLIB_UNSUPPORTEDDISKVERSION = 22;
inline constexpr DiskLibError DISKLIB_OPENPARENT = 23;
inline constexpr DiskLibError DISKLIB_NOTSUPPORTED = 24;
inline constexpr DiskLibError DISKLIB_FILENOTFOUND = 25;
inline constexpr DiskLibError DISKLIB_NEEDKEY = 26;
inline constexpr DiskLibError DISKLIB_NOKEYOVERRIDE = 27;
inline constexpr DiskLibError DISKLIB_NOTENCRYPTED = 28;
inline constexpr DiskLibError DISKLIB_NOKEY = 29;
inline constexpr DiskLibError DISKLIB_INVALIDPARTITIONTABLE = 30;
inline constexpr DiskLibError DISKLIB_NOTNORMAL = 31;
inline constexpr DiskLibError DISKLIB_NOTENCDESC = 32;
inline constexpr DiskLibError DISKLIB_CANCELLED = 33;
inline constexpr DiskLibError DISKLIB_NBD = 34;
inline constexpr DiskLibError DISKLIB_NOTKLFS = 35;
inline constexpr DiskLibError DISKLIB_BLKLSTDEPRECATED = 36;
inline constexpr DiskLibError DISKLIB_RAWTOOBIG = 37;
inline constexpr DiskLibError DISKLIB_FILENOPERMISSION = 38;
inline constexpr DiskLibError DISKLIB_FILEEXISTS = 39;
inline constexpr DiskLibError DISKLIB_TOOMANYOPENFILES = 40;
inline constexpr DiskLibError DISKLIB_TOOMANYREDO = 41;
inline constexpr DiskLibError DISKLIB_RAWTOOSMALL = 42;
inline constexpr DiskLibError DISKLIB_INVALIDCHAIN = 43;
inline constexpr DiskLibError DISKLIB_THIRDPARTY = 44;
inline constexpr DiskLibError DISKLIB_NAMETOOLONG = 45;
inline constexpr DiskLibError DISKLIB_CMPRDONLY = 46;
inline constexpr DiskLibError DISKLIB_CANTCMP = 47;
inline constexpr DiskLibError DISKLIB_CMPUNSUP = 48;
inline constexpr DiskLibError DISKLIB_INVALIDMULTIWRITER = 49;
inline constexpr DiskLibError DISKLIB_GENFILE = 50;
inline constexpr DiskLibError DISKLIB_INVCHILDGEN = 51;
inline constexpr DiskLibError DISKLIB_INVGENATTACH = 52;
inline constexpr DiskLibError DISKLIB_INVGENCREATE = 53;
inline constexpr DiskLibError DISKLIB_INVGENCREATEOPENCHAIN = 54;
inline constexpr DiskLibError DISKLIB_UPDATEGEN = 55;
inline constexpr DiskLibError DISKLIB_ZLIB = 56;
inline constexpr DiskLibError DISKLIB_UNSUPPORTEDFEATURE = 57;
inline constexpr DiskLibError DISKLIB_NOPERMISSION = 58;
inline constexpr DiskLibError DISKLIB_MARKEDASNODELETE = 59;
inline constexpr DiskLibError DISKLIB_CHANGETRACK = 60;
inline constexpr DiskLibError DISKLIB_ENCODING = 61;
inline constexpr DiskLibError DISKLIB_PLUGIN = 62;
inline constexpr DiskLibError DISKLIB_NODEVICE = 63;
inline constexpr DiskLibError DISKLIB_UNSUPPORTEDDEVICE = 64;
inline constexpr DiskLibError DISKLIB_FALLBACK = 65;
inline constexpr DiskLibError DISKLIB_DIGEST = 66;
inline constexpr DiskLibError DISKLIB_CAPACITY_MISMATCH = 67;
inline constexpr DiskLibError DISKLIB_PARENT_NOTALLOWED = 68;
inline constexpr DiskLibError DISKLIB_ATTACH_ROOTLINK = 69;
inline constexpr DiskLibError DISKLIB_OPENRDONLY = 70;
inline constexpr DiskLibError DISKLIB_BUSY = 71;
inline constexpr DiskLibError DISKLIB_SNAPSHOT = 72;
inline constexpr DiskLibError DISKLIB_RAWDISKINUSE = 73;
inline constexpr DiskLibError DISKLIB_WRONLY = 74;
inline constexpr DiskLibError DISKLIB_OBJLIB = 75;
inline constexpr DiskLibError DISKLIB_OBJ_HOSTEDIO_REQUIRED = 76;
inline constexpr DiskLibError DISKLIB_INVALID_POLICY = 77;
inline constexpr DiskLibError DISKLIB_FILTLIB = 78;
inline constexpr DiskLibError DISKLIB_DIRTY = 79;
inline constexpr DiskLibError DISKLIB_X_FS = 80;

// The extra values of DISKLIB_THIRDPARTY.
enum V2IError : uint32_t {
    V2I_SUCCESS = 0,
    V2I_NOT_IMPLEMENTED = 1,
    V2I_NOT_INITIALIZED = 2,
    V2I_DLL_LOAD_FAILED = 3,
    V2I_OUT_OF_MEMORY = 4,
    V2I_API_NOT_FOUND = 5,
    V2I_INVALID_INPUT = 6,
    V2I_MULTIPLE_DISKS = 7,
    V2I_LAYOUT_CREATION = 8,
    V2I_CHARSET = 9,
    V2I_NO_WRITE = 10,
    V2I_SYSTEM = 11,
    V2I_V2ILIB = 12,
    V2I_DLL_VERSION_ERROR = 13,
};

// The extra values of DISKLIB_SNAPSHOT.
enum DiskLibSnapshotError : uint32_t {
    DISKLIB_SNAPSHOT_TOOMANY_LEVELS = 0,
    DISKLIB_SNAPSHOT_TOOMANY_SNAPSHOTS = 1,
    DISKLIB_SNAPSHOT_LAST = 2,
};

constexpr DiskLibError DiskLib_ErrorCode(DiskLibError error) { return error & 0xff; }
constexpr uint32_t DiskLib_ErrorExtra(DiskLibError error) { return error >> 8; }
// True also for DISKLIB_ASYNC.
constexpr bool DiskLib_Failed(DiskLibError error) { return DiskLib_ErrorCode(error) != 0; }
// The first failure of two steps that were both taken.
constexpr DiskLibError DiskLib_FirstError(DiskLibError first, DiskLibError second) {
    return DiskLib_Failed(first) ? first : second;
}

// For IOMGR, FILEIO, SYSTEM, OBJLIB and FILTLIB the extra value goes through the conversion below.
DiskLibError DiskLib_MakeError(DiskLibError code, uint64_t extra);

// A layer's success becomes ours, and its well-known failures become codes of our own.
DiskLibError DiskLib_MakeErrorFromErrno(int error);
DiskLibError DiskLib_MakeErrorFromFileIO(FileIOResult result);  // FIO_ERROR stands for errno
DiskLibError DiskLib_MakeErrorFromAIOMgr(AIOMgrError error);
DiskLibError DiskLib_MakeErrorFromObjLib(uint64_t objLibError);
DiskLibError DiskLib_MakeErrorFromFiltLib(uint32_t filtLibError);
DiskLibError DiskLib_MakeErrorFromChangeTracker(uint32_t changeTrackerError);
DiskLibError DiskLib_MakeErrorFromPlugin(uint64_t pluginError);
DiskLibError DiskLib_MakeErrorFromCrypto(CryptoError error);
DiskLibError DiskLib_MakeErrorFromKeySafe(KeySafeError error);

// Texts that live as long as the process: a message string (lib/user/msg.h), its English text, and
// the name of the code.
const char* DiskLib_Err2MsgString(DiskLibError error);
const char* DiskLib_Err2String(DiskLibError error);
const char* DiskLib_Err2Name(DiskLibError error);
