// Open files: the layer under disks, settings, checkpoints and everything else that is stored.
//
//     FileIODescriptor file;
//     FileIOResult result = FileIO_Open(&file, path, FIO_READ | FIO_LOCKFILE, FIO_ACT_OPEN);
//     if (result != FIO_SUCCESS) { ... FileIO_ErrorEnglish(result) ... }
//
// Transfers move the whole length, through short transfers and interruptions, and always report
// how much was moved. errno is left as the failing system call set it, also across clean-up. All
// calls block as the host does. A descriptor is used by one thread at a time, except that any
// number of threads may use positional transfers (FileIO_Pread and its family) at once.
#pragma once

#include <fcntl.h>
#include <sys/types.h>
#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "lib/file/fileLock.h"
#include "lib/misc/descriptor.h"

// Stored and passed on as numbers by the asynchronous managers.
enum [[nodiscard]] FileIOResult : int{
    FIO_SUCCESS = 0,
    FIO_CANCELLED = 1,  // for callers that can be cancelled; never returned here
    FIO_ERROR = 2,      // errno tells
    FIO_EXISTS = 3,          FIO_LOCK_FAILED = 4,   FIO_EOF = 5,          FIO_NOT_FOUND = 6,
    FIO_NO_PERMISSION = 7,   FIO_NAME_TOO_LONG = 8, FIO_FILE_TOO_BIG = 9, FIO_DEVICE_FULL = 10,
    FIO_QUOTA_EXCEEDED = 11, FIO_RESULT_LAST = 12,
};

FileIOResult FileIO_ResultFromErrno(int error);
// A message string (lib/user/msg.h), and its English text alone.
const char* FileIO_MsgError(FileIOResult result);
const char* FileIO_ErrorEnglish(FileIOResult result);

// How a file is opened. Other bits are kept in the descriptor's flags and change nothing.
enum FileIOFlags : uint32_t {
    FIO_READ = 0x1,
    FIO_WRITE = 0x2,
    FIO_SYNC = 0x4,            // each write returns when its data is on the disk
    FIO_DELETE_ON_OPEN = 0x8,  // the name goes at once, the file with the descriptor
    FIO_DIRECT = 0x10,         // past the host's cache: offsets, lengths and memory are aligned
    FIO_LOCKFILE = 0x20,       // with a lock (fileLock.h): exclusive for writers, else shared
    FIO_NONBLOCK = 0x80,
    FIO_PRIVILEGED = 0x100,  // as root
    FIO_EXCL_READ = 0x200,   // both together: O_EXCL, which claims a block device
    FIO_EXCL_WRITE = 0x400,
    FIO_KERNEL_LOCK = 0x2000,  // a lock of the bare-metal hypervisor's kernel; none on this host
    FIO_APPEND = 0x20000,
    FIO_NOFOLLOW = 0x40000,  // a symbolic link at the path's end is refused
    // What the lock flags become in an open descriptor.
    FIO_USE_LOCKFILE = 0x100000,
    FIO_USE_KERNEL_LOCK = 0x200000,
    // The lock of FIO_LOCKFILE belongs to a name, and a file may have several: hard links. This one
    // belongs to the file itself and to the open descriptor, and ends with it. Writers have it for
    // themselves, readers share it. It isn't waited for: the open fails with FIO_LOCK_FAILED. Only
    // regular files of this host have it: a file server may not know such locks, or take long to
    // say so.
    FIO_LOCK_CONTENTS = 0x400000,
};

enum FileIOAction : int {
    FIO_ACT_OPEN = 0,          // an existing file
    FIO_ACT_OPEN_EMPTY = 1,    // an existing file, emptied
    FIO_ACT_OPEN_CREATE = 2,   // created when missing
    FIO_ACT_CREATE_NEW = 3,    // must not exist
    FIO_ACT_CREATE_EMPTY = 4,  // created, or emptied
};

enum FileIOSeekOrigin : int {
    FIO_SEEK_BEGIN = 0,
    FIO_SEEK_CURRENT = 1,
    FIO_SEEK_END = 2,
};

// An open file, or none. Letting go of it closes the file and then releases its lock; only
// FileIO_Close tells whether the host had a write failure left to report.
struct FileIODescriptor {
    FileIODescriptor() = default;
    FileIODescriptor(FileIODescriptor&&) = default;
    FileIODescriptor& operator=(FileIODescriptor&& other) noexcept {
        fd = std::move(other.fd);  // closes the file
        lockToken = std::move(other.lockToken);
        flags = other.flags;
        fileName = std::move(other.fileName);
        return *this;
    }

    std::unique_ptr<FileLockToken> lockToken;  // held from open to close
    Descriptor fd;
    uint32_t flags = 0;    // FileIOFlags
    std::string fileName;  // as it was opened; empty for a descriptor from elsewhere
};

inline bool FileIO_IsValid(const FileIODescriptor& file) { return bool{file.fd}; }

// Opens into `file`, which must not be open. On failure it stays invalid and nothing is held. A
// lock is waited for up to 3.5 seconds.
FileIOResult FileIO_Create(FileIODescriptor* file, const std::string& path, uint32_t flags,
                           FileIOAction action, mode_t mode);
// New files may be read and written by their owner alone.
FileIOResult FileIO_Open(FileIODescriptor* file, const std::string& path, uint32_t flags,
                         FileIOAction action);
// Takes an open descriptor; `openFlags` are those of open(2).
FileIODescriptor FileIO_FromPosixDescriptor(int fd, int openFlags);

// FIO_ERROR when the host reports a failed write; the file is closed all the same.
FileIOResult FileIO_Close(FileIODescriptor* file);
// Deletes the file too, unless closing failed. A file that is gone already is no failure.
FileIOResult FileIO_CloseAndUnlink(FileIODescriptor* file);

// The lock of `fileName`, for whoever locks without opening or changes the kind of lock. Lock does
// nothing unless the flags ask for a lock.
FileIOResult FileIO_Lock(FileIODescriptor* file, uint32_t flags);
FileIOResult FileIO_Unlock(FileIODescriptor* file);

// Transfers at the file's position, which they advance. FIO_EOF: the file ended before the buffer
// was full. Lengths above 0x7FFFFFFF end the process. `moved` gets the bytes transferred, also on
// failure, and may be null.
FileIOResult FileIO_Read(const FileIODescriptor& file, void* buffer, size_t length,
                         size_t* moved = nullptr);
FileIOResult FileIO_Write(const FileIODescriptor& file, const void* buffer, size_t length,
                          size_t* moved = nullptr);

// The same from and into a list of memory regions, of which the first `size` bytes take part.
// FIO_ERROR with nothing moved when there is no region or they hold less.
FileIOResult FileIO_Readv(const FileIODescriptor& file, std::span<const iovec> entries, size_t size,
                          size_t* moved = nullptr);
FileIOResult FileIO_Writev(const FileIODescriptor& file, std::span<const iovec> entries,
                           size_t size, size_t* moved = nullptr);

// The same at a given offset; the file's position stays.
FileIOResult FileIO_Preadv(const FileIODescriptor& file, std::span<const iovec> entries,
                           uint64_t offset, size_t size, size_t* moved = nullptr);
FileIOResult FileIO_Pwritev(const FileIODescriptor& file, std::span<const iovec> entries,
                            uint64_t offset, size_t size, size_t* moved = nullptr);
FileIOResult FileIO_Pread(const FileIODescriptor& file, void* buffer, size_t length,
                          uint64_t offset);
FileIOResult FileIO_Pwrite(const FileIODescriptor& file, const void* buffer, size_t length,
                           uint64_t offset);

// Reads the settings of vectored transfers ("filePosix.coalesce."), which the first of them does
// otherwise, and sets up the pool below.
void FileIO_OptionsInit();

// Page-aligned buffers of 1 MiB that stay warm for direct I/O. Any thread, under "alignedPoolLock".
// Null when `size` is larger, 30 are in use, or the pool isn't set up.
void* FileIOAligned_PoolMalloc(size_t size);
// False when it isn't a buffer of the pool, or isn't any more: whoever has it frees it then.
bool FileIOAligned_PoolFree(void* buffer);
// Frees what isn't lent and gives up the rest. No other thread may be in a call.
void FileIOAligned_PoolExit();

int64_t FileIO_Seek(const FileIODescriptor& file, int64_t offset,
                    FileIOSeekOrigin origin);  // the new position or -1
[[nodiscard]] bool FileIO_Truncate(const FileIODescriptor& file, int64_t length);
FileIOResult FileIO_Sync(const FileIODescriptor& file);  // returns when all is on the disk

int64_t FileIO_GetSize(const FileIODescriptor& file);     // bytes, or -1
int64_t FileIO_GetModTime(const FileIODescriptor& file);  // Unix time, or -1
// The file's length and the bytes it takes on the disk; either may be null.
FileIOResult FileIO_GetAllocSize(const FileIODescriptor& file, int64_t* logicalSize,
                                 int64_t* allocatedSize);
// Reserves disk space for the first `size` bytes; the file's length stays. EINVAL when the file
// takes more already.
[[nodiscard]] bool FileIO_SetAllocSize(const FileIODescriptor& file, int64_t size);
// Whether that works on this kernel and, with a path, on its file system.
bool FileIO_CanPreallocate(const char* path);

inline uint32_t FileIO_GetFlags(const FileIODescriptor& file) { return file.flags; }
inline const std::string& FileIO_GetName(const FileIODescriptor& file) { return file.fileName; }

// Whether the file could grow to that size, and the largest size it could.
bool FileIO_SupportsFileSize(const FileIODescriptor& file, int64_t size);
int64_t FileIO_ProbeMaxFileSize(const FileIODescriptor& file);

// A buffered stream over a duplicate of the descriptor: each is closed by itself, and they share
// the position. Null on failure.
FILE* FileIO_OpenStream(const FileIODescriptor& file);

enum FileIOAccess : uint32_t {
    FIO_ACCESS_READ = 0x1,
    FIO_ACCESS_WRITE = 0x2,
    FIO_ACCESS_EXEC = 0x4,
    FIO_ACCESS_EXISTS = 0x8,
};
// FIO_SUCCESS when the process's real user has all of these, else FIO_ERROR.
FileIOResult FileIO_Access(const std::string& path, uint32_t access);

// open(2) as root: for device nodes. The descriptor is the caller's; -1 on failure.
int File_OpenPrivileged(const std::string& path, int openFlags);

// Replacing a file whole: readers see the old contents or the new, also after a crash. The file's
// lock keeps writers apart, who would else use the same temporary file.
//
//     FileIODescriptor temporary;
//     if (FileIO_AtomicTempFile(file, &temporary) == FIO_SUCCESS) {
//         if (... writes to it ... && FileIO_AtomicUpdate(&temporary, &file)) {
//             return true;  // `file` has the new contents
//         }
//         FileIO_CloseAndUnlink(&temporary);  // the old file is untouched
//     }
//
// FileReplacement (fileReplacement.h) does the same for a file that isn't open.

// The full path with "~" behind it, symbolic links resolved: a link stays, its target is replaced.
std::optional<std::string> FileIO_AtomicTempPath(const std::string& path);
// A new file there, with the owner, group and mode of `file`.
FileIOResult FileIO_AtomicTempFile(const FileIODescriptor& file, FileIODescriptor* temporary);
// Sees the contents through to the disk and gives them the file's name. `temporary` is closed then.
// False with errno when the file couldn't be replaced.
[[nodiscard]] bool FileIO_AtomicUpdate(FileIODescriptor* temporary, FileIODescriptor* file);
