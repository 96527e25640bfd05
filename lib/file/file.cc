// Files and directories by path: tests, deletion, directories, sizes, times and permissions.
#include "lib/file/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>

#include "lib/file/fileInt.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/localText.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"
#include "lib/misc/timeUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"

namespace {

constexpr uint32_t kNfsMagic = 0x6969;
constexpr uint32_t kSmbMagics[] = {0x517B, 0xFF534D42, 0xFE534D42};  // SMB, CIFS, SMB 2 and later

constexpr char kUnconvertibleName[] = "\uFFFD\uFFFD\uFFFD";

FileType TypeOf(mode_t mode) {
    switch (mode & S_IFMT) {
        case S_IFREG:
            return FileType::Regular;
        case S_IFDIR:
            return FileType::Directory;
        case S_IFBLK:
            return FileType::BlockDevice;
        case S_IFCHR:
            return FileType::CharacterDevice;
        case S_IFLNK:
            return FileType::SymbolicLink;
        default:
            return FileType::Other;
    }
}

bool HasType(const std::string& path, FileType type) {
    FileData data;
    return File_GetData(path, &data) == 0 && data.type == type;
}

struct StreamCloser {
    void operator()(DIR* stream) const { closedir(stream); }
};
using DirectoryStream = std::unique_ptr<DIR, StreamCloser>;

// The entries as the host names them. False with errno when they can't be read.
bool ReadNames(DIR* stream, std::vector<std::string>* names) {
    for (;;) {
        errno = 0;
        const dirent* entry = readdir(stream);
        if (entry == nullptr) {
            return errno == 0;
        }
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") {
            names->emplace_back(name);
        }
    }
}

// Deletes everything in an open directory, which it takes. 0, or the last error number. Names are
// looked up in the directory itself: nobody can lead the deletion elsewhere.
int DeleteContents(Descriptor directory) {
    const DirectoryStream stream(fdopendir(directory.Get()));
    if (stream == nullptr) {
        return errno;
    }
    const int fd = directory.Take();  // the stream's now
    std::vector<std::string> names;
    int error = ReadNames(stream.get(), &names) ? 0 : errno;
    for (const std::string& name : names) {
        if (unlinkat(fd, name.c_str(), 0) == 0 || errno == ENOENT) {
            continue;
        }
        if (errno != EISDIR) {
            error = errno;
            continue;
        }
        Descriptor child(openat(fd, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        const int childError = child ? DeleteContents(std::move(child)) : errno;
        if (unlinkat(fd, name.c_str(), AT_REMOVEDIR) != 0 && errno != ENOENT) {
            error = childError != 0 ? childError : errno;
        }
    }
    return error;
}

// The contents of the directory at `path`. A missing one has none.
bool DeleteContentsOf(const std::string& path, int extraFlags) {
    Descriptor directory(Posix_Open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC | extraFlags));
    const int error = directory ? DeleteContents(std::move(directory)) : errno;
    errno = error;
    return error == 0 || error == ENOENT;
}

}  // namespace

// ---- Tests --------------------------------------------------------------------------------------

bool File_Exists(const std::string& path) {
    return FileIO_Access(path, FIO_ACCESS_EXISTS) == FIO_SUCCESS;
}

bool File_IsFile(const std::string& path) { return HasType(path, FileType::Regular); }
bool File_IsDirectory(const std::string& path) { return HasType(path, FileType::Directory); }
bool File_IsCharacterDevice(const std::string& path) {
    return HasType(path, FileType::CharacterDevice);
}

bool File_IsSymbolicLink(const std::string& path) {
    struct stat status;
    return Posix_Lstat(path, &status) == 0 && S_ISLNK(status.st_mode);
}

bool File_IsEmptyDir(const std::string& path) {
    const auto names = File_ListDirectory(path);
    return names && names->empty();
}

bool File_DirHoldsOnlySfFiles(const std::string& directory) {
    const auto names = File_ListDirectory(directory);
    return names && std::ranges::all_of(
                        *names, [](const std::string& name) { return name.ends_with(".sf"); });
}

bool File_IsWritableDirectory(const std::string& path) {
    return File_IsDirectory(path) && Posix_EuidAccess(path, W_OK | X_OK) == 0;
}

bool File_IsRemote(const std::string& path) {
    struct statfs fileSystem;
    if (Posix_Statfs(path, &fileSystem) != 0) {
        Log("FILE: %s: statfs(%s) failed: %s\n", __func__, path.c_str(), Err_LastErrnoString());
        return true;
    }
    const auto magic = static_cast<uint32_t>(fileSystem.f_type);
    return magic == kNfsMagic || std::ranges::find(kSmbMagics, magic) != std::end(kSmbMagics);
}

bool File_IsSameFile(const std::string& a, const std::string& b) {
    struct stat first;
    struct stat second;
    return a == b || (Posix_Stat(a, &first) == 0 && Posix_Stat(b, &second) == 0 &&
                      first.st_dev == second.st_dev && first.st_ino == second.st_ino);
}

int File_GetData(const std::string& path, FileData* data) {
    struct stat status;
    if (Posix_Stat(path, &status) != 0) {
        return errno;
    }
    data->accessTime = status.st_atime;
    data->attributeChangeTime = status.st_ctime;
    data->modificationTime = status.st_mtime;
    data->size = static_cast<uint64_t>(status.st_size);
    data->type = TypeOf(status.st_mode);
    data->mode = status.st_mode;
    data->owner = status.st_uid;
    data->group = status.st_gid;
    return 0;
}

// ---- Deletion and renaming ----------------------------------------------------------------------

int File_Delete(const std::string& path) { return Posix_Unlink(path) == 0 ? 0 : errno; }

int File_Unlink(const std::string& path) { return Posix_Unlink(path); }

int File_UnlinkIfExists(const std::string& path) {
    return Posix_Unlink(path) == 0 || errno == ENOENT ? 0 : -1;
}

int File_Rename(const std::string& from, const std::string& to) {
    return Posix_Rename(from, to) == 0 ? 0 : errno;
}

int File_RenameNoReplace(const std::string& from, const std::string& to) {
    const LocalName source(from);
    const LocalName target(to);
    if (!source || !target) {
        return EINVAL;
    }
    if (renameat2(AT_FDCWD, source.Get(), AT_FDCWD, target.Get(), RENAME_NOREPLACE) == 0) {
        return 0;
    }
    if (errno != EINVAL && errno != ENOSYS) {
        return errno;
    }
    // Not every file system can promise it.
    return File_Exists(to) ? EEXIST : File_Rename(from, to);
}

bool File_ReplaceFile(const std::string& oldFile, const std::string& newFile) {
    for (const std::string* path : {&oldFile, &newFile}) {
        if (!LocalName(*path)) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.filePosix.replaceConversionFailed)Failed to convert file path \"%s\" "
                "to current encoding\n",
                path->c_str());
            return false;
        }
    }
    const Descriptor fd(Posix_Open(newFile, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    if (Posix_Stat(oldFile, &status) == 0 &&
        !(fd ? FileInherit(fd.Get(), status) : Posix_Chmod(newFile, status.st_mode & 07777) == 0)) {
        ErrnoGuard keep;
        Msg_AppendFormatted(
            "@&!*@*@(msg.filePosix.replaceChmodFailed)Failed to duplicate file permissions from "
            "\"%s\" to \"%s\": %s\n",
            oldFile.c_str(), newFile.c_str(), Err_LastErrnoString());
        return false;
    }
    // The new contents reach the disk before the old ones lose their name.
    if ((fd && fsync(fd.Get()) != 0 && errno != EINVAL) || Posix_Rename(newFile, oldFile) != 0) {
        ErrnoGuard keep;
        Msg_AppendFormatted(
            "@&!*@*@(msg.filePosix.replaceRenameFailed)Failed to rename \"%s\" to \"%s\": %s\n",
            newFile.c_str(), oldFile.c_str(), Err_LastErrnoString());
        return false;
    }
    File_SyncDirectoryOf(oldFile);
    errno = 0;
    return true;
}

// ---- Directories --------------------------------------------------------------------------------

bool File_CreateDirectory(const std::string& path, mode_t mode) {
    return Posix_Mkdir(path, mode) == 0;
}

bool File_EnsureDirExists(const std::string& path, mode_t mode) {
    if (File_CreateDirectory(path, mode)) {
        return true;
    }
    if (errno != EEXIST) {
        return false;
    }
    const bool isDirectory = File_IsDirectory(path);
    errno = isDirectory ? 0 : ENOTDIR;
    return isDirectory;
}

bool File_CreateDirectoryHierarchy(const std::string& path, mode_t mode, std::string* topmost) {
    std::string first;
    bool complete = true;
    for (size_t end = 0; complete && end < path.size();) {
        end = std::min(path.find('/', end + 1), path.size());
        const std::string directory = path.substr(0, end);
        if (File_CreateDirectory(directory, mode)) {
            if (first.empty()) {
                first = directory;
            }
        } else if (errno != EEXIST || !File_IsDirectory(directory)) {
            const int error = errno == EEXIST ? ENOTDIR : errno;
            Log("FILE: %s: Failure on '%s'. Error = %d\n", __func__, directory.c_str(), error);
            errno = error;
            complete = false;
        }
    }
    if (topmost != nullptr) {
        *topmost = first;
    }
    return complete;
}

bool File_RemoveEmptyDirectory(const std::string& path) { return Posix_Rmdir(path) == 0; }

bool File_DeleteDirectoryTree(const std::string& path) {
    if (File_IsSymbolicLink(path)) {
        return Posix_Unlink(path) == 0;
    }
    return DeleteContentsOf(path, O_NOFOLLOW) && (Posix_Rmdir(path) == 0 || errno == ENOENT);
}

bool File_EmptyDirectory(const std::string& path) { return DeleteContentsOf(path, 0); }

std::optional<std::vector<std::string>> File_ListDirectory(const std::string& directory) {
    const DirectoryStream stream(Posix_OpenDir(directory));
    std::vector<std::string> names;
    if (stream == nullptr || !ReadNames(stream.get(), &names)) {
        return std::nullopt;
    }
    bool unconvertible = false;
    std::erase_if(names, [&](std::string& name) {
        if (std::optional<std::string> text = LocalText_ToUtf8(name.c_str())) {
            name = *std::move(text);
            return false;
        }
        Warning("%s: file '%s' in directory '%s' cannot be converted to UTF8\n",
                "File_ListDirectory",
                Unicode_EscapeBuffer(name.c_str(), -1, UnicodeEncoding::Utf8).c_str(),
                directory.c_str());
        unconvertible = true;
        return true;
    });
    if (unconvertible) {
        names.push_back(kUnconvertibleName);
    }
    errno = 0;
    return names;
}

// ---- Sizes, times, permissions ------------------------------------------------------------------

int64_t File_GetSize(const std::string& path) {
    FileIODescriptor file;
    return FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) == FIO_SUCCESS ? FileIO_GetSize(file)
                                                                           : -1;
}

int64_t File_GetSizeByPath(const std::string& path) {
    struct stat status;
    return Posix_Stat(path, &status) == 0 ? status.st_size : -1;
}

int64_t File_GetTreeSize(const std::string& path) {
    if (!File_IsDirectory(path)) {
        return File_GetSizeByPath(path);
    }
    const auto names = File_ListDirectory(path);
    if (!names) {
        return -1;
    }
    int64_t total = 0;
    for (const std::string& name : *names) {
        const std::string entry = File_PathJoin(path, name);
        if (!File_IsSymbolicLink(entry)) {
            total += std::max<int64_t>(File_GetTreeSize(entry), 0);
        }
    }
    return total;
}

FileIOResult File_GetAllocSize(const std::string& path, int64_t* logicalSize,
                               int64_t* allocatedSize) {
    struct stat status;
    const int result = Posix_Stat(path, &status);
    return FileSizesOfStat(result, status, logicalSize, allocatedSize);
}

int64_t File_GetModTime(const std::string& path) {
    struct stat status;
    return Posix_Stat(path, &status) == 0 ? status.st_mtime : -1;
}

std::optional<std::string> File_GetModTimeString(const std::string& path) {
    const int64_t time = File_GetModTime(path);
    return time == -1 ? std::nullopt : std::optional(TimeUtil_FormatCTime(time));
}

bool File_GetTimes(const std::string& path, FileTimes* times) {
    *times = {};
    struct stat status;
    if (Posix_Lstat(path, &status) != 0) {
        Log("FILE: %s: error stating file \"%s\": %s\n", __func__, path.c_str(),
            Err_LastErrnoString());
        return false;
    }
    const auto ntTime = [](const timespec& time) {
        return static_cast<int64_t>(TimeUtil_UnixTimeToNtTime(time.tv_sec, time.tv_nsec));
    };
    times->access = ntTime(status.st_atim);
    times->write = ntTime(status.st_mtim);
    times->attributeChange = ntTime(status.st_ctim);
    return true;
}

bool File_SetTimes(const std::string& path, const FileTimes& times) {
    const auto unixTime = [](int64_t ntTime) {
        timespec time = {0, UTIME_OMIT};
        int64_t seconds;
        int64_t nanoseconds;
        if (ntTime > 0 &&
            TimeUtil_NtTimeToUnixTime(&seconds, &nanoseconds, static_cast<uint64_t>(ntTime)) == 0) {
            time = {seconds, nanoseconds};
        }
        return time;
    };
    const LocalName name(path);
    if (!name) {
        Log("FILE: %s: failed to convert \"%s\" to current encoding\n", __func__, path.c_str());
        return false;
    }
    const timespec values[2] = {unixTime(times.access), unixTime(times.write)};
    if (utimensat(AT_FDCWD, name.Get(), values, 0) != 0) {
        Log("FILE: %s: utimes error on file \"%s\": %s\n", __func__, path.c_str(),
            Err_LastErrnoString());
        return false;
    }
    return true;
}

bool File_GetFilePermissions(const std::string& path, uint32_t* mode) {
    FileData data;
    if (File_GetData(path, &data) != 0) {
        return false;
    }
    *mode = data.mode;
    return true;
}

bool File_SetFilePermissions(const std::string& path, uint32_t mode) {
    if (Posix_Chmod(path, mode) != 0) {
        Log("FILE: %s: failed to change permissions on file \"%s\": %s\n", __func__, path.c_str(),
            Err_LastErrnoString());
        return false;
    }
    return true;
}

bool File_AddExecuteBits(const std::string& path) {
    struct stat status;
    if (Posix_Stat(path, &status) != 0) {
        return false;
    }
    const mode_t old = status.st_mode & 07777;
    const mode_t mode =
        old | S_IRWXU | (old & S_IRGRP ? S_IXGRP : 0) | (old & S_IROTH ? S_IXOTH : 0);
    return mode == old || Posix_Chmod(path, mode) == 0;
}
