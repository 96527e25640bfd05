#include "lib/mirraneMsg/jolTranslate.h"

#include <algorithm>
#include <cerrno>
#include <span>

#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/nbdErr.h"

namespace {

struct Translation {
    template <typename Error>
    constexpr Translation(Error error, JolError result)
        : from(static_cast<int64_t>(error)), to(result) {}

    int64_t from;
    JolError to;
};

// Clients get these codes, although they have neither name nor text.
constexpr JolError kThirdPartyNotImplemented{16044};
constexpr JolError kThirdPartyLoadFailed{16045};
constexpr JolError kThirdPartyNotInitialized{16046};
constexpr JolError kThirdPartyNoAPI{16048};
constexpr JolError kThirdPartyMultipleDisks{16049};
constexpr JolError kThirdPartyLayout{16050};
constexpr JolError kThirdPartyCharset{16051};

#include "lib/mirraneMsg/jolTranslations.inc"

constexpr int kSnapshotFileError = 3;
constexpr int kSnapshotDiskError = 5;
// Where a disk error keeps the result of the file layer, and errno.
constexpr int kDiskFileIOShift = 12;
constexpr int kDiskErrnoShift = 16;

// The first that the text holds decides.
struct KnownText {
    const char* text;
    JolError error;
    bool namesFile = false;
    const char* alsoText = "";
};
constexpr KnownText kKnownTexts[] = {
    {"The configuration file does not specify a guest operating system.",
     JOL_E_NO_GUEST_OS_INSTALLED},
    {"Not enough physical memory is available to power on this virtual machine.",
     JOL_E_VM_INSUFFICIENT_HOST_MEMORY},
    {"This virtual machine is configured to run with 2 CPUs, but the host only has 1 CPU",
     JOL_E_VM_NOT_ENOUGH_CPUS},
    {"cannot find the virtual disk", JOL_E_FILE_NOT_FOUND, true},
    {"Device or resource busy", JOL_E_FILE_ALREADY_LOCKED},
    {"Reason: Failed to lock the file", JOL_E_FILE_ALREADY_LOCKED, true},
    {"Cannot power on virtual machine: Too many virtual machines.", JOL_E_TOO_MANY_VMS},
    {"Busy", JOL_E_FILE_ALREADY_LOCKED, false, "Failed to initialize swap file"},
    {"No space left on device", JOL_E_DISK_FULL},
    {"Out of memory", JOL_E_VM_INSUFFICIENT_HOST_MEMORY},
    {"Lock was not free", JOL_E_FILE_ALREADY_LOCKED},
    {"No free data blocks.", JOL_E_DISK_FULL},
};

template <typename Error>
JolError Find(std::span<const Translation> table, Error error, JolError otherwise = JOL_E_FAIL) {
    const auto found = std::ranges::find(table, static_cast<int64_t>(error), &Translation::from);
    return found != table.end() ? found->to : otherwise;
}

// JOL_E_FILE_ERROR says little, so the log keeps what it was made of.
template <typename Error>
JolError FindAndLog(std::span<const Translation> table, Error error, const char* caller,
                    const char* what) {
    const JolError result = Find(table, error);
    if (result == JOL_E_FILE_ERROR) {
        Log("%s: %s %d\n", caller, what, static_cast<int>(error));
    }
    return result;
}

}  // namespace

JolError Jol_TranslateErrno(int error) {
    const JolError result = FindAndLog(kErrno, error, __func__, "errno =");
    Log("Mirrane operation failed with system error: %s (%d), translated to %ld\n",
        Err_ErrnoToString(error), error, result);
    return result;
}

JolError Jol_TranslateCryptoError(CryptoError error) {
    return FindAndLog(kCrypto, error, __func__, "crypto error =");
}
JolError Jol_TranslateKeySafeError(KeySafeError error) {
    return FindAndLog(kKeySafe, error, __func__, "key safe error =");
}
JolError Jol_TranslateNbdError(uint32_t error) {
    return FindAndLog(kNbd, error, __func__, "received Nbd Error");
}
JolError Jol_TranslateHgfsError(uint32_t status) {
    return FindAndLog(kHgfs, status, __func__, "hgfs error =");
}
JolError Jol_TranslateFileIOError(FileIOResult error) { return Find(kFileIO, error); }
JolError Jol_TranslateThirdPartyError(V2IError error) { return Find(kThirdParty, error); }
JolError Jol_TranslateVmdbError(int error) { return Find(kVmdb, error, JOL_E_VMDB); }
JolError Jol_TranslateConnectError(CnxError error) {
    return Find(kConnect, error, JOL_E_CANNOT_CONNECT_TO_VM);
}

JolError Jol_TranslateAIOError(AIOMgrError error) {
    switch (AIOMgr_ErrorKind(error)) {
        case AIOMGR_KIND_SUCCESS:
        case AIOMGR_KIND_PENDING:
            return JOL_OK;
        case AIOMGR_KIND_SYSTEM:
            return Jol_TranslateErrno(static_cast<int>(AIOMgr_SubError(error)));
        case AIOMGR_KIND_FILE:
            return Jol_TranslateFileIOError(static_cast<FileIOResult>(AIOMgr_SubError(error)));
        case AIOMGR_KIND_SECTOR_SIZE:
            return JOL_E_HOST_DISK_SECTORSIZE;
        case AIOMGR_KIND_END_OF_FILE:
            return JOL_E_HOST_FILE_ERROR_EOF;
        default:
            return JOL_E_FAIL;
    }
}

JolError Jol_TranslateDiskLibError(DiskLibError error) {
    const uint32_t extra = DiskLib_ErrorExtra(error);
    switch (DiskLib_ErrorCode(error)) {
        case DISKLIB_IOMGR:
            // Without a cause it is a failure all the same.
            return extra != 0 ? Jol_TranslateAIOError(AIOMgrError{extra}) : JOL_E_FAIL;
        case DISKLIB_FILEIO:
            return Jol_TranslateFileIOError(
                static_cast<FileIOResult>(error >> kDiskFileIOShift & 0xF));
        case DISKLIB_SYSTEM:
            return Jol_TranslateErrno(static_cast<int>(error >> kDiskErrnoShift));
        case DISKLIB_CRYPTO:
            return Jol_TranslateCryptoError(static_cast<CryptoError>(extra));
        case DISKLIB_KEYSAFE:
            return Jol_TranslateKeySafeError(static_cast<KeySafeError>(extra));
        case DISKLIB_NBD:
            return Jol_TranslateNbdError(extra);
        case DISKLIB_THIRDPARTY:
            return Jol_TranslateThirdPartyError(V2IError{extra});
        case DISKLIB_PLUGIN:
            return JolError{extra};
        case DISKLIB_SNAPSHOT:
            return extra == DISKLIB_SNAPSHOT_TOOMANY_LEVELS      ? JOL_E_SNAPSHOT_HIERARCHY_TOODEEP
                   : extra == DISKLIB_SNAPSHOT_TOOMANY_SNAPSHOTS ? JOL_E_SNAPSHOT_MAXSNAPSHOTS
                                                                 : JOL_E_SNAPSHOT_INVAL;
        default:
            return Find(kDiskLib, DiskLib_ErrorCode(error));
    }
}

JolError Jol_TranslateSnapshotError(int type, uint32_t cause) {
    if (type == kSnapshotDiskError) {
        const JolError result = Jol_TranslateDiskLibError(cause);
        return result != JOL_E_FAIL ? result : JOL_E_SNAPSHOT_DISKLIB;
    }
    if (type != kSnapshotFileError) {
        return Find(kSnapshot, type);
    }
    const JolError result = Find(kFileIO, cause);
    if (result == JOL_E_FAIL) {
        Log("%s: file IO error = %d\n", __func__, cause);
        return JOL_E_FILE_ERROR;
    }
    return result;
}

JolError Jol_TranslateLoginText(std::string_view text) {
    return text.find("Login (username/password) incorrect") != text.npos
               ? JOL_E_HOST_USER_PERMISSIONS
               : JOL_E_VMDB;
}

std::optional<JolError> Jol_TranslateMsgPostError(const std::string& text, std::string* fileName) {
    for (const KnownText& known : kKnownTexts) {
        if (text.find(known.text) != text.npos && text.find(known.alsoText) != text.npos) {
            if (known.namesFile && fileName != nullptr) {
                *fileName = Jol_GetFileNameFromMsgPostError(text);
            }
            return known.error;
        }
    }
    Log("%s: No translation found for error message \"%s\".\n", __func__, text.c_str());
    return std::nullopt;
}

std::string Jol_GetFileNameFromMsgPostError(std::string_view text) {
    for (size_t open = text.find('\''); open != text.npos;) {
        const size_t close = text.find('\'', open + 1);
        if (close == text.npos) {
            break;
        }
        if (close > open + 1) {
            return std::string(text.substr(open + 1, close - open - 1));
        }
        open = text.find('\'', close + 1);
    }
    return "";
}
