// Open files: opening, locking, transfers at the position, sizes, and replacement by a temporary
// file. Transfers at an offset and of memory lists are defined in fileVector.cc.
#include "lib/file/fileIO.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/file/fileOwner.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"

namespace {

constexpr uint32_t kLockWaitMs = 3500;
constexpr long kExtMagic = 0xEF53;  // ext2, ext3 and ext4

// Indexed by FileIOResult, so the order must follow the enumeration. A missing last entry would
// compile, as a null pointer. FileIO_ErrorEnglish cuts after the first ")", so each text needs one
// there and none within its identifier.
constexpr const char* kMessages[FIO_RESULT_LAST] = {
    "@&!*@*@(msg.fileio.success)Success",
    "@&!*@*@(msg.fileio.cancel)The operation was cancelled by the user",
    "@&!*@*@(msg.fileio.generic)Error",
    "@&!*@*@(msg.fileio.exists)The file already exists",
    "@&!*@*@(msg.fileio.lock)Failed to lock the file",
    "@&!*@*@(msg.fileio.eof)Tried to read beyond the end of the file",
    "@&!*@*@(msg.fileio.notfound)Could not find the file",
    "@&!*@*@(msg.fileio.noPerm)Insufficient permission to access the file",
    "@&!*@*@(msg.fileio.namelong)The file name is too long",
    "@&!*@*@(msg.fileio.fBig)The file is too large",
    "@&!*@*@(msg.fileio.noSpc)There is no space left on the device",
    "@&!*@*@(msg.fileio.dQuot)There is no space left on the device",
};

// Turns the flags by which callers ask for a lock into those that this code tests. A second pass
// changes nothing, which matters because FileIO_Create resolves them and then calls FileIO_Lock,
// which does so again.
uint32_t ResolveLockFlags(uint32_t flags) {
    if (flags & FIO_KERNEL_LOCK) {
        flags = (flags & ~FIO_KERNEL_LOCK) | FIO_USE_KERNEL_LOCK;
    }
    if (flags & FIO_LOCKFILE) {
        flags = (flags & ~FIO_LOCKFILE) | FIO_USE_LOCKFILE;
    }
    return flags;
}

int OpenFlags(uint32_t flags, FileIOAction action) {
    struct Pair {
        uint32_t flag;
        int openFlag;
    };
    constexpr Pair kPairs[] = {
        {FIO_SYNC, O_DSYNC},        {FIO_DIRECT, O_DIRECT},
        {FIO_NONBLOCK, O_NONBLOCK}, {FIO_EXCL_READ | FIO_EXCL_WRITE, O_EXCL},
        {FIO_APPEND, O_APPEND},     {FIO_NOFOLLOW, O_NOFOLLOW},
    };
    // O_RDONLY is 0, so flags with neither FIO_READ nor FIO_WRITE open for reading too.
    int openFlags = O_CLOEXEC;
    if (flags & FIO_WRITE) {
        openFlags |= flags & FIO_READ ? O_RDWR : O_WRONLY;
    }
    for (const Pair& pair : kPairs) {
        // All bits of the pair must be there: FIO_EXCL_READ or FIO_EXCL_WRITE alone doesn't set
        // O_EXCL, both together do.
        if ((flags & pair.flag) == pair.flag) {
            openFlags |= pair.openFlag;
        }
    }
    switch (action) {
        case FIO_ACT_OPEN:
            return openFlags;
        case FIO_ACT_OPEN_EMPTY:
            return openFlags | O_TRUNC;
        case FIO_ACT_OPEN_CREATE:
            return openFlags | O_CREAT;
        case FIO_ACT_CREATE_NEW:
            return openFlags | O_CREAT | O_EXCL;
        case FIO_ACT_CREATE_EMPTY:
            return openFlags | O_CREAT | O_TRUNC;
    }
    NOT_REACHED();
}

// What open and unlink failed with. Callers report the specific results themselves.
FileIOResult OpenFailure(const char* format, const std::string& path) {
    // Must come before anything that could change errno, so callers may do nothing between the
    // failed call and this function.
    const FileIOResult result = FileIO_ResultFromErrno(errno);
    if (result == FIO_ERROR) {
        Log(format, path.c_str(), Err_LastErrnoString());
    }
    return result;
}

// As open(2), but a FIFO fails with ESPIPE: opening it would wait for a peer that may never come.
int OpenUnlessFifo(const std::string& path, int openFlags, mode_t mode) {
    // When a new file is demanded, open itself fails with EEXIST on a FIFO that exists, and
    // doesn't wait.
    if ((openFlags & O_EXCL) == 0) {
        // The zeros count when the file doesn't exist: ENOENT goes on to open, which may create
        // it, and a mode of 0 is no FIFO.
        struct stat status = {};
        if (Posix_Stat(path, &status) != 0 && errno != ENOENT) {
            return -1;
        }
        if (S_ISFIFO(status.st_mode)) {
            errno = ESPIPE;
            return -1;
        }
    }
    return Posix_Open(path, openFlags, mode);
}

// The lock belongs to this descriptor, not to the process, and ends with it. False when another has
// the file; one that can't be locked counts as free.
bool LockContents(const FileIODescriptor& file) {
    struct stat status;
    // Start 0 and length 0 mean the whole file, however far it grows later. The kernel also
    // demands that l_pid be 0 for this kind of lock.
    struct flock whole = {};
    // The kernel grants a write lock only on a descriptor open for writing, and a read lock only
    // on one open for reading, so the type follows the flags of the opening.
    whole.l_type = file.flags & FIO_WRITE ? F_WRLCK : F_RDLCK;
    // The order matters: errno means something only once fcntl has failed. F_OFD_SETLK doesn't
    // wait; EAGAIN and EACCES tell of somebody else's lock, and other errors, such as EINVAL from
    // a file system without such locks, let the caller go on.
    return fstat(file.fd.Get(), &status) != 0 || !S_ISREG(status.st_mode) ||
           File_IsRemote(file.fileName) || fcntl(file.fd.Get(), F_OFD_SETLK, &whole) == 0 ||
           (errno != EAGAIN && errno != EACCES);
}

}  // namespace

// Takes the result of a stat call just made, with errno still as that call left it. After a
// failure `status` isn't read and the sizes stay as they were. Either pointer may be null.
FileIOResult FileSizesOfStat(int result, const struct stat& status, int64_t* logicalSize,
                             int64_t* allocatedSize) {
    if (result != 0) {
        return FileIO_ResultFromErrno(errno);
    }
    if (logicalSize != nullptr) {
        *logicalSize = status.st_size;
    }
    // st_blocks counts units of 512 bytes whatever the file system's block size: 8 blocks are 4096
    // bytes. A sparse file can thus have less than its logical size.
    if (allocatedSize != nullptr) {
        *allocatedSize = status.st_blocks * 512;
    }
    return FIO_SUCCESS;
}

// For use after a failure only: 0 would come out as FIO_ERROR, like each code not listed. Callers
// who need to tell those apart must look at errno.
FileIOResult FileIO_ResultFromErrno(int error) {
    switch (error) {
        case ENOENT:
            return FIO_NOT_FOUND;
        case EACCES:
            return FIO_NO_PERMISSION;
        case EEXIST:
            return FIO_EXISTS;
        case EFBIG:
            return FIO_FILE_TOO_BIG;
        case ENOSPC:
            return FIO_DEVICE_FULL;
        case ENAMETOOLONG:
            return FIO_NAME_TOO_LONG;
        case EDQUOT:
            return FIO_QUOTA_EXCEEDED;
        default:
            return FIO_ERROR;
    }
}

const char* FileIO_MsgError(FileIOResult result) {
    if (result == FIO_RESULT_LAST) {
        NOT_IMPLEMENTED();
    }
    // FIO_RESULT_LAST itself was dealt with above, so what passes here is a valid index into
    // kMessages.
    if (result < 0 || result > FIO_RESULT_LAST) {
        Warning("%s: bad code %d\n", __func__, int{result});
        return "@&!*@*@(msg.fileio.unknown)Unknown error";
    }
    return kMessages[result];
}

// Skips the identifier: "@&!*@*@(msg.fileio.lock)Failed to lock the file" gives "Failed to lock
// the file". The text for unknown codes has a ")" too, so strchr finds one. The result points into
// a constant and must not be freed.
const char* FileIO_ErrorEnglish(FileIOResult result) {
    return strchr(FileIO_MsgError(result), ')') + 1;
}

// ---- Opening and closing ------------------------------------------------------------------------

FileIOResult FileIO_Create(FileIODescriptor* file, const std::string& path, uint32_t flags,
                           FileIOAction action, mode_t mode) {
    FileIODescriptor opened;  // lets go of everything on failure
    opened.flags = ResolveLockFlags(flags);
    opened.fileName = path;
    // Comes before the opening, since that may empty the file, which another holder of the lock
    // could be using. FileIO_Lock takes the path from `opened`, so the name must be set by now.
    if (opened.flags & FIO_USE_LOCKFILE) {
        const FileIOResult result = FileIO_Lock(&opened, opened.flags);
        if (result != FIO_SUCCESS) {
            return result;
        }
    }
    {
        // Root's rights last for the opening alone and end with this block; the unlink below runs
        // without them. OpenFailure reads errno after the scope has ended.
        std::optional<RootScope> root;
        if (flags & FIO_PRIVILEGED) {
            root.emplace();
        }
        opened.fd.Reset(OpenUnlessFifo(path, OpenFlags(flags, action), mode));
    }
    if (!opened.fd) {
        return OpenFailure("FILE:open error on %s: %s\n", path);
    }
    // Needs the open descriptor, unlike the lock file. On failure the caller's `file` is still
    // untouched, since it is assigned at the very end.
    if ((flags & FIO_LOCK_CONTENTS) && !LockContents(opened)) {
        Log("FILE: '%s' is locked, perhaps by another of its names.\n", path.c_str());
        return FIO_LOCK_FAILED;
    }
    // FIO_ACT_OPEN can't have made a file, so an existing one that is merely opened keeps its
    // owner.
    if (action != FIO_ACT_OPEN) {
        FileOwner_Give(opened.fd.Get());
    }
    // The open descriptor keeps the contents alive without a name; they vanish when it is closed.
    if ((flags & FIO_DELETE_ON_OPEN) && Posix_Unlink(path) != 0) {
        return OpenFailure("FILE:unlink error on %s: %s\n", path);
    }
    *file = std::move(opened);
    return FIO_SUCCESS;
}

// The mode matters only if the file is created: then it is its owner's alone.
FileIOResult FileIO_Open(FileIODescriptor* file, const std::string& path, uint32_t flags,
                         FileIOAction action) {
    return FileIO_Create(file, path, flags, action, 0600);
}

// Takes over `fd`, which the result closes. The name and the lock token stay empty, so
// FileIO_Close has no lock to release, and functions that go by the name, such as
// FileIO_AtomicTempFile, don't suit it.
FileIODescriptor FileIO_FromPosixDescriptor(int fd, int openFlags) {
    FileIODescriptor file;
    file.fd.Reset(fd);
    // The access mode is a number within O_ACCMODE, not a set of bits: O_RDONLY is 0 and couldn't
    // be tested with "&".
    const int access = openFlags & O_ACCMODE;
    file.flags = access == O_WRONLY ? FIO_WRITE
                 : access == O_RDWR ? FIO_READ | FIO_WRITE
                                    : uint32_t{FIO_READ};
    // On Linux O_SYNC contains the bit of O_DSYNC, so a descriptor opened with either gets
    // FIO_SYNC.
    if (openFlags & O_DSYNC) {
        file.flags |= FIO_SYNC;
    }
    if (openFlags & O_APPEND) {
        file.flags |= FIO_APPEND;
    }
    return file;
}

// Closes first and unlocks second, so that the next holder of the lock file doesn't get it while
// this descriptor is open. The descriptor is taken out before close, which must not be repeated
// even when it fails: the number may already belong to another file.
FileIOResult FileIO_Close(FileIODescriptor* file) {
    const bool closed = close(file->fd.Take()) == 0;
    // Callers get the errno of close, whatever unlocking does to it.
    ErrnoGuard keep;
    (void)FileIO_Unlock(file);  // has logged its failure
    *file = FileIODescriptor();
    return closed ? FIO_SUCCESS : FIO_ERROR;
}

FileIOResult FileIO_CloseAndUnlink(FileIODescriptor* file) {
    // A copy, because FileIO_Close resets the whole descriptor, its name included. If closing
    // fails, the file stays.
    const std::string path = file->fileName;
    const FileIOResult result = FileIO_Close(file);
    return result == FIO_SUCCESS && File_UnlinkIfExists(path) != 0 ? FIO_ERROR : result;
}

// Without a lock flag this succeeds and does nothing. Shared or exclusive follows from the `flags`
// given here, not from those in `file`.
FileIOResult FileIO_Lock(FileIODescriptor* file, uint32_t flags) {
    flags = ResolveLockFlags(flags);
    // Tested first, so a request for both kinds fails too. errno isn't set here, unlike in the
    // failures below.
    if (flags & FIO_USE_KERNEL_LOCK) {
        return FIO_LOCK_FAILED;
    }
    if (!(flags & FIO_USE_LOCKFILE)) {
        return FIO_SUCCESS;
    }
    int error;
    const FileLockMode mode = flags & FIO_WRITE ? FileLockMode::Exclusive : FileLockMode::Shared;
    file->lockToken = FileLock_Lock(file->fileName, mode, kLockWaitMs, &error, nullptr);
    if (file->lockToken != nullptr) {
        return FIO_SUCCESS;
    }
    Warning("FILE: %s on '%s' failed: %s\n", __func__, file->fileName.c_str(),
            error == EAGAIN ? "Lock timed out" : Err_ErrnoToString(error));
    // Warning may have changed errno, so it is set after it.
    errno = error;
    // Not FileIO_ResultFromErrno, which would turn a timeout (EAGAIN) and a read-only file system
    // (EROFS) into FIO_ERROR; here both mean that there is no lock.
    switch (error) {
        case EAGAIN:
        case EROFS:
            return FIO_LOCK_FAILED;
        case ENOENT:
            return FIO_NOT_FOUND;
        case EACCES:
            return FIO_NO_PERMISSION;
        case ENAMETOOLONG:
            return FIO_NAME_TOO_LONG;
        default:
            return FIO_ERROR;
    }
}

// A file without a lock token counts as unlocked, so FileIO_Close can call this for each file it
// closes.
FileIOResult FileIO_Unlock(FileIODescriptor* file) {
    int error;
    if (file->lockToken == nullptr ||
        FileLock_Unlock(std::move(file->lockToken), &error, nullptr)) {
        return FIO_SUCCESS;
    }
    Warning("FILE: %s on '%s' failed: %s\n", __func__, file->fileName.c_str(),
            Err_ErrnoToString(error));
    errno = error;
    return FIO_ERROR;
}

// The caller owns the descriptor and must close it. The flags go on as given, without the
// O_CLOEXEC that OpenFlags adds.
int File_OpenPrivileged(const std::string& path, int openFlags) {
    RootScope root;
    return Posix_Open(path, openFlags);
}

FileIOResult FileIO_Access(const std::string& path, uint32_t access) {
    // FIO_ACCESS_READ with FIO_ACCESS_WRITE gives 4 | 2 = 6. Each failure comes out as FIO_ERROR,
    // so only errno tells a missing file from a forbidden one.
    const int mode = (access & FIO_ACCESS_READ ? R_OK : 0) |
                     (access & FIO_ACCESS_WRITE ? W_OK : 0) | (access & FIO_ACCESS_EXEC ? X_OK : 0);
    return Posix_Access(path, mode) == 0 ? FIO_SUCCESS : FIO_ERROR;  // mode 0 is F_OK
}

FILE* FileIO_OpenStream(const FileIODescriptor& file) {
    // The stream gets a duplicate, so fclose on it leaves `file` open. Both share one position,
    // however, so reading ahead into the stream's buffer also moves that of `file`.
    Descriptor fd(fcntl(file.fd.Get(), F_DUPFD_CLOEXEC, 0));
    if (!fd) {
        return nullptr;
    }
    const bool writable = file.flags & FIO_WRITE;
    // Unlike with fopen, "w" doesn't empty the file here. The mode must fit the way the descriptor
    // was opened, or fdopen fails.
    FILE* stream = fdopen(fd.Get(), !writable ? "r" : file.flags & FIO_READ ? "r+" : "w");
    if (stream != nullptr) {
        // fclose now closes the duplicate. Had fdopen failed, `fd` would still own it and close it
        // on return.
        fd.Take();
    }
    return stream;
}

// ---- Transfers at the position ------------------------------------------------------------------

FileIOResult FileIO_Read(const FileIODescriptor& file, void* buffer, size_t length, size_t* moved) {
    VERIFY(length <= INT32_MAX);
    // `done` is the count of bytes already moved, so each call asks for the rest. Even a permitted
    // length can need several calls: Linux moves at most 2147479552 bytes at once, a little less
    // than INT32_MAX.
    const auto move = [&](size_t done) {
        return read(file.fd.Get(), static_cast<char*>(buffer) + done, length - done);
    };
    return FileTransferAll(move, length, FIO_EOF, moved);
}

FileIOResult FileIO_Write(const FileIODescriptor& file, const void* buffer, size_t length,
                          size_t* moved) {
    VERIFY(length <= INT32_MAX);
    // A write may take only part, for instance when the device fills up; the next call then starts
    // after the bytes that were taken.
    const auto move = [&](size_t done) {
        return write(file.fd.Get(), static_cast<const char*>(buffer) + done, length - done);
    };
    return FileTransferAll(move, length, FIO_DEVICE_FULL, moved);
}

int64_t FileIO_Seek(const FileIODescriptor& file, int64_t offset, FileIOSeekOrigin origin) {
    // The origin goes to lseek as it is, which holds only while these numbers agree.
    static_assert(FIO_SEEK_BEGIN == SEEK_SET && FIO_SEEK_CURRENT == SEEK_CUR &&
                  FIO_SEEK_END == SEEK_END);
    return lseek(file.fd.Get(), offset, origin);
}

FileIOResult FileIO_Sync(const FileIODescriptor& file) {
    return fsync(file.fd.Get()) == 0 ? FIO_SUCCESS : FIO_ERROR;
}

// ---- Sizes and times ----------------------------------------------------------------------------

bool FileIO_Truncate(const FileIODescriptor& file, int64_t length) {
    return ftruncate(file.fd.Get(), length) == 0;
}

// Returns -1 with errno set on failure. For a block device st_size is 0, not the size of the
// device.
int64_t FileIO_GetSize(const FileIODescriptor& file) {
    struct stat status;
    return fstat(file.fd.Get(), &status) == 0 ? status.st_size : -1;
}

int64_t FileIO_GetModTime(const FileIODescriptor& file) {
    struct stat status;
    return fstat(file.fd.Get(), &status) == 0 ? status.st_mtime : -1;
}

FileIOResult FileIO_GetAllocSize(const FileIODescriptor& file, int64_t* logicalSize,
                                 int64_t* allocatedSize) {
    struct stat status;
    const int result = fstat(file.fd.Get(), &status);
    return FileSizesOfStat(result, status, logicalSize, allocatedSize);
}

// Reserves space without changing the logical size, which FALLOC_FL_KEEP_SIZE leaves alone even
// when the space goes past the end.
bool FileIO_SetAllocSize(const FileIODescriptor& file, int64_t size) {
    int64_t allocated;
    if (FileIO_GetAllocSize(file, nullptr, &allocated) != FIO_SUCCESS) {
        return false;
    }
    // Can't give space back: with 8192 bytes allocated, a request for 4096 fails with EINVAL. An
    // equal one goes on to fallocate, which itself refuses a size of 0.
    if (size < allocated) {
        errno = EINVAL;
        return false;
    }
    // From the start: a sparse file has its holes anywhere.
    return fallocate(file.fd.Get(), FALLOC_FL_KEEP_SIZE, 0, size) == 0;
}

bool FileIO_CanPreallocate(const char* path) {
    if (path == nullptr) {
        return true;
    }
    const std::optional<std::string> full = File_FullPath(path);
    struct statfs status;
    return full && Posix_Statfs(*full, &status) == 0 && status.f_type == kExtMagic;
}

// Moves the position to `size` and back, which changes nothing in the file: lseek goes past the
// end but refuses what the file system can't address. Nobody may use the same open file meanwhile,
// since the position is shared.
bool FileIO_SupportsFileSize(const FileIODescriptor& file, int64_t size) {
    const int64_t position = FileIO_Seek(file, 0, FIO_SEEK_CURRENT);
    if (position < 0) {
        return false;
    }
    const bool supported = FileIO_Seek(file, size, FIO_SEEK_BEGIN) == size;
    // Keeps the errno of a refused size for the caller while the position is restored. If that
    // fails, later transfers would go to the wrong place, hence the VERIFY.
    ErrnoGuard keep;
    VERIFY(FileIO_Seek(file, position, FIO_SEEK_BEGIN) == position);
    return supported;
}

int64_t FileIO_ProbeMaxFileSize(const FileIODescriptor& file) {
    int64_t size = 0;
    // Builds the largest size from the highest bit down, keeping each bit that is still supported.
    // With a limit of 5, 4 passes, 4 | 2 = 6 doesn't, and 4 | 1 = 5 does. Bit 62 is the highest
    // below the sign. A file that can't seek gives 0.
    for (int64_t bit = int64_t{1} << 62; bit != 0; bit >>= 1) {
        if (FileIO_SupportsFileSize(file, size | bit)) {
            size |= bit;
        }
    }
    return size;
}

// ---- Replacement --------------------------------------------------------------------------------

std::optional<std::string> FileIO_AtomicTempPath(const std::string& path) {
    std::optional<std::string> full = File_FullPath(path);
    if (!full) {
        Log("%s: File_FullPath of '%s' failed.\n", __func__, path.c_str());
        return std::nullopt;
    }
    // In the directory of the file itself, since a rename can't cross file systems: /a/b gives
    // /a/b~. The name is the same each time, so one left by an interrupted update is in the way of
    // the next.
    return *full + "~";
}

// First half of a replacement: the caller fills the temporary file and hands it to
// FileIO_AtomicUpdate. `temporary` is assigned only on success.
FileIOResult FileIO_AtomicTempFile(const FileIODescriptor& file, FileIODescriptor* temporary) {
    const std::optional<std::string> path = FileIO_AtomicTempPath(file.fileName);
    if (!path) {
        return FIO_ERROR;
    }
    struct stat status;
    if (fstat(file.fd.Get(), &status) != 0) {
        Log("%s: Failed to fstat '%s', errno: %d.\n", __func__, file.fileName.c_str(), errno);
        return FIO_ERROR;
    }
    // A failure is only logged: if the old file is still there, FIO_ACT_CREATE_NEW fails below and
    // reports it.
    if (Posix_Unlink(*path) != 0 && errno != ENOENT) {
        Log("%s: Failed to unlink temporary file, errno: %d\n", __func__, errno);
    }
    // Drops the file's type and keeps the permissions with the set-uid, set-gid and sticky bits:
    // 0100644 becomes 0644.
    const mode_t mode = status.st_mode & 07777;
    FileIODescriptor created;
    const FileIOResult result =
        FileIO_Create(&created, *path, FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW, mode);
    if (result != FIO_SUCCESS) {
        Log("%s: Failed to create temporary file, %s (%d). errno: %d\n", __func__,
            FileIO_ErrorEnglish(result), int{result}, errno);
        return result;
    }
    // A new owner clears bits of the mode, which therefore comes last. In a user namespace that
    // doesn't know the group, the host refuses to set even the one that the file has.
    struct stat own;
    // If this fstat fails, the owner counts as different and fchown is tried, so `own` is never
    // read unset.
    const bool isOwners = fstat(created.fd.Get(), &own) == 0 && own.st_uid == status.st_uid &&
                          own.st_gid == status.st_gid;
    bool ready = false;
    if (!isOwners && fchown(created.fd.Get(), status.st_uid, status.st_gid) != 0) {
        Log("%s: Failed to chown temporary file, errno: %d\n", __func__, errno);
    } else if (fchmod(created.fd.Get(), mode) != 0) {
        Log("%s: Failed to chmod temporary file, errno: %d\n", __func__, errno);
    } else {
        ready = true;
    }
    // Removes the name; the descriptor closes when `created` goes. A file with the wrong owner or
    // mode must never take the place of the real one.
    if (!ready) {
        ErrnoGuard keep;
        if (Posix_Unlink(*path) != 0) {
            Log("%s: Failed to clean up temporary file, errno: %d\n", __func__, errno);
        }
        return FIO_ERROR;
    }
    *temporary = std::move(created);
    return FIO_SUCCESS;
}

// Second half of a replacement. Until the rename succeeds, each failure leaves `file` with its old
// contents and the temporary file in place, still open and the caller's to remove.
bool FileIO_AtomicUpdate(FileIODescriptor* temporary, FileIODescriptor* file) {
    const std::optional<std::string> target = File_FullPath(file->fileName);
    if (!target) {
        return false;
    }
    // The contents must reach the disk before the name does, or a crash after the rename could
    // leave the name on an incomplete file.
    if (FileIO_Sync(*temporary) != FIO_SUCCESS) {
        Log("%s: sync of '%s' failed %d.\n", __func__, temporary->fileName.c_str(), errno);
        return false;
    }
    if (Posix_Rename(temporary->fileName, *target) != 0) {
        Log("%s: rename of '%s' to '%s' failed %d.\n", __func__, temporary->fileName.c_str(),
            target->c_str(), errno);
        return false;
    }
    // The rename is a change to the directory, which needs its own sync to outlast a crash.
    File_SyncDirectoryOf(*target);
    // Only the descriptors change places: `file` keeps its name, flags and lock, but now reads and
    // writes the new contents, at the position where the temporary file was. `temporary` gets the
    // old descriptor, and closing it resets it.
    std::swap(temporary->fd, file->fd);
    (void)FileIO_Close(temporary);  // the old contents: a failure to write them means nothing now
    // Clears what the ignored close may have left, so that no error shows after a success.
    errno = 0;
    return true;
}
