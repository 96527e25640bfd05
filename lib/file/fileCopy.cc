// Copying and moving files and directories.
//
// Contents that a copy replaces, and those that a move deletes at their old place, go only when the
// new ones are on the disk.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/file/fileReplacement.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"
#include "lib/user/msg.h"

namespace {

constexpr size_t kCopyBufferSize = 256 << 10;
constexpr size_t kHostCopySize = 1 << 30;

bool CopyToEnd(int source, int destination) {
    // The host copies by itself where it can. Where it can't, or thinks there is nothing to copy as
    // it does for generated files, the loop goes on from where it stopped.
    while (copy_file_range(source, nullptr, destination, nullptr, kHostCopySize, 0) > 0) {
    }
    std::vector<char> buffer(kCopyBufferSize);
    for (;;) {
        const ssize_t length = read(source, buffer.data(), buffer.size());
        if (length == 0) {
            return true;
        }
        if (length < 0 && errno == EINTR) {
            continue;
        }
        if (length < 0) {
            ErrnoGuard keep;
            Msg_AppendFormatted("@&!*@*@(msg.File.CopyFromFdToFd.read.failure)Read error: %s.\n\n",
                                FileIO_MsgError(FileIO_ResultFromErrno(errno)));
            return false;
        }
        const auto move = [&](size_t done) {
            return write(destination, buffer.data() + done, static_cast<size_t>(length) - done);
        };
        const FileIOResult result =
            FileTransferAll(move, static_cast<size_t>(length), FIO_DEVICE_FULL, nullptr);
        if (result != FIO_SUCCESS) {
            ErrnoGuard keep;
            Msg_AppendFormatted(
                "@&!*@*@(msg.File.CopyFromFdToFd.write.failure)Write error: %s.\n\n",
                FileIO_MsgError(result));
            return false;
        }
    }
}

bool TellCreateFailure(const std::string& path, FileIOResult result) {
    ErrnoGuard keep;
    Msg_AppendFormatted(
        "@&!*@*@(msg.File.CopyFromFdToName.create.failure)Unable to create a new '%s' file: "
        "%s.\n\n",
        path.c_str(), FileIO_MsgError(result));
    return false;
}

bool TellCloseFailure(const std::string& path) {
    ErrnoGuard keep;
    Msg_AppendFormatted(
        "@&!*@*@(msg.File.CopyFromFdToName.close.failure)Unable to close the '%s' file: %s.\n\n",
        path.c_str(), Err_LastErrnoString());
    return false;
}

bool CopyToNew(int source, const std::string& path) {
    FileIODescriptor file;
    const FileIOResult created = FileIO_Open(&file, path, FIO_WRITE, FIO_ACT_CREATE_NEW);
    if (created != FIO_SUCCESS) {
        return TellCreateFailure(path, created);
    }
    if (CopyToEnd(source, file.fd.Get()) &&
        (FileIO_Close(&file) == FIO_SUCCESS || TellCloseFailure(path))) {
        return true;
    }
    ErrnoGuard keep;
    File_Unlink(path);
    return false;
}

// Devices and their like are written to, not replaced.
bool CopyInto(int source, const std::string& path) {
    FileIODescriptor file;
    const FileIOResult opened = FileIO_Open(&file, path, FIO_WRITE, FIO_ACT_OPEN);
    if (opened != FIO_SUCCESS) {
        return TellCreateFailure(path, opened);
    }
    return CopyToEnd(source, file.fd.Get()) &&
           (FileIO_Close(&file) == FIO_SUCCESS || TellCloseFailure(path));
}

bool CopyOver(int source, const std::string& path) {
    struct stat from;
    struct stat old;
    const int found = Posix_Lstat(path, &old);
    if (found != 0 && errno != ENOENT) {
        return TellCreateFailure(path, FileIO_ResultFromErrno(errno));
    }
    // A symbolic link gives way to the copy. What it leads to may be anybody's, and stays.
    const bool exists = found == 0 && !S_ISLNK(old.st_mode);
    if (exists && fstat(source, &from) == 0 && from.st_dev == old.st_dev &&
        from.st_ino == old.st_ino) {
        errno = EEXIST;
        return TellCreateFailure(path, FIO_EXISTS);
    }
    if (exists && !S_ISREG(old.st_mode)) {
        return CopyInto(source, path);
    }
    FileReplacement file;
    if ((exists && Posix_EuidAccess(path, W_OK) != 0) || file.Create(path, 0600) < 0 ||
        (exists && !file.Inherit(old))) {
        return TellCreateFailure(path, FileIO_ResultFromErrno(errno));
    }
    if (!CopyToEnd(source, file.Fd())) {
        return false;
    }
    if (fsync(file.Fd()) != 0 || file.Close() != 0) {
        return TellCloseFailure(path);
    }
    return file.Rename(path) == 0 || TellCreateFailure(path, FileIO_ResultFromErrno(errno));
}

bool TellCopyFailure(const std::string& source, const std::string& destination) {
    ErrnoGuard keep;
    Msg_AppendFormatted(
        "@&!*@*@(msg.File.CopyTree.copy.failure)Unable to copy '%s' to '%s': %s\n\n",
        source.c_str(), destination.c_str(), Err_LastErrnoString());
    return false;
}

// Whether a copy of `directory` there would copy itself, and a move delete it.
bool IsInside(const std::string& directory, const std::string& path) {
    const std::optional<std::string> outer = File_FullPath(directory);
    const std::optional<std::string> inner = File_FullPath(path);
    return outer && inner && (*inner + "/").starts_with(File_TrimTrailingSlashes(*outer) + "/");
}

bool CopyLink(const std::string& source, const std::string& destination) {
    const std::string target = Posix_ReadLink(source).value_or("");
    if (Posix_Symlink(target, destination) == 0) {
        return true;
    }
    ErrnoGuard keep;
    Msg_AppendFormatted(
        "@&!*@*@(msg.File.CopyTree.symlink.failure)Unable to symlink '%s' to '%s': %s\n\n",
        target.c_str(), destination.c_str(), Err_LastErrnoString());
    return false;
}

bool CopyDirectory(const std::string& source, const std::string& destination,
                   FileOverwrite overwrite, FileLinks links);

bool CopyEntry(const std::string& source, const std::string& destination, FileOverwrite overwrite,
               FileLinks links) {
    struct stat status;
    const int result =
        links == FileLinks::Follow ? Posix_Stat(source, &status) : Posix_Lstat(source, &status);
    if (result != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.CopyTree.stat.failure)Unable to get information on '%s' when copying "
            "files.\n\n",
            source.c_str());
        return false;
    }
    if (S_ISDIR(status.st_mode)) {
        return CopyDirectory(source, destination, overwrite, links);
    }
    if (S_ISLNK(status.st_mode)) {
        return CopyLink(source, destination);
    }
    return File_Copy(source, destination, overwrite) || TellCopyFailure(source, destination);
}

bool CopyDirectory(const std::string& source, const std::string& destination,
                   FileOverwrite overwrite, FileLinks links) {
    const auto names = File_ListDirectory(source);
    if (!names || !File_EnsureDirExists(destination)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.CopyTree.walk.failure)Unable to access '%s' when copying "
            "files.\n\n",
            names ? destination.c_str() : source.c_str());
        return false;
    }
    for (const std::string& name : *names) {
        if (!CopyEntry(File_PathJoin(source, name), File_PathJoin(destination, name), overwrite,
                       links)) {
            return false;
        }
    }
    return true;
}

// Also sees the copy through to the disk.
bool CopyTreeToDisk(const std::string& source, const std::string& destination,
                    FileOverwrite overwrite) {
    // Open all the time: the host reports the write errors since then.
    const Descriptor fd(Posix_Open(destination, O_RDONLY | O_CLOEXEC));
    return fd && File_CopyTree(source, destination, overwrite, FileLinks::NoFollow) &&
           syncfs(fd.Get()) == 0;
}

// Makes sure that the destination of a moved directory is there and has space. `created` tells
// whether it is new.
bool PrepareMove(const std::string& source, const std::string& destination, bool* created) {
    struct stat status;
    if (Posix_Stat(destination, &status) == 0) {
        if (!S_ISDIR(status.st_mode)) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.File.MoveTree.dest.notDirectory)The destination path '%s' is not a "
                "directory.\n\n",
                destination.c_str());
            return false;
        }
        return true;
    }
    if (errno != ENOENT) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.MoveTree.statFailed)%d:Failed to stat destination '%s'.\n\n", errno,
            destination.c_str());
        return false;
    }
    if (!File_CreateDirectoryHierarchy(destination)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.MoveTree.dst.couldntCreate)Could not create '%s'.\n\n",
            destination.c_str());
        return false;
    }
    *created = true;
    const int64_t size = File_GetTreeSize(source);
    if (File_GetFreeSpace(destination, FileMissing::Fail) < size) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.MoveTree.dst.insufficientSpace)There is not enough space in the file "
            "system to move the directory tree. Free %s and try again.",
            Msg_FormatByteSize(static_cast<uint64_t>(size)).c_str());
        return false;
    }
    return true;
}

}  // namespace

bool File_CopyFromFdToFd(const FileIODescriptor& source, const FileIODescriptor& destination) {
    return CopyToEnd(source.fd.Get(), destination.fd.Get());
}

bool File_CopyFromFdToName(const FileIODescriptor& source, const std::string& destination,
                           FileOverwrite overwrite) {
    return overwrite == FileOverwrite::Yes ? CopyOver(source.fd.Get(), destination)
                                           : CopyToNew(source.fd.Get(), destination);
}

bool File_Copy(const std::string& source, const std::string& destination, FileOverwrite overwrite) {
    FileIODescriptor file;
    const FileIOResult opened = FileIO_Open(&file, source, FIO_READ, FIO_ACT_OPEN);
    if (opened != FIO_SUCCESS) {
        ErrnoGuard keep;
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.Copy.open.failure)Unable to open the '%s' file for read access: "
            "%s.\n\n",
            source.c_str(), FileIO_MsgError(opened));
        return false;
    }
    return File_CopyFromFdToName(file, destination, overwrite);
}

bool File_CopyTree(const std::string& source, const std::string& destination,
                   FileOverwrite overwrite, FileLinks links) {
    if (!File_IsDirectory(source)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.CopyTree.source.notDirectory)Source path '%s' is not a directory.",
            source.c_str());
        return false;
    }
    if (!File_IsDirectory(destination)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.CopyTree.dest.notDirectory)Destination path '%s' is not a directory.",
            destination.c_str());
        return false;
    }
    if (IsInside(source, destination)) {
        errno = EINVAL;
        return TellCopyFailure(source, destination);
    }
    return CopyDirectory(source, destination, overwrite, links);
}

bool File_Move(const std::string& source, const std::string& destination, bool* renamed) {
    const bool direct = Posix_Rename(source, destination) == 0;
    if (renamed != nullptr) {
        *renamed = direct;
    }
    if (!direct) {
        if (!File_Copy(source, destination, FileOverwrite::Yes)) {
            return false;
        }
        File_Unlink(source);
    }
    errno = 0;
    return true;
}

bool File_MoveTree(const std::string& source, const std::string& destination,
                   FileOverwrite overwrite, bool* renamed) {
    bool ignored;
    bool* direct = renamed != nullptr ? renamed : &ignored;
    *direct = false;
    if (!File_IsDirectory(source)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.MoveTree.source.notDirectory)Source path '%s' is not a directory.",
            source.c_str());
        return false;
    }
    if (Posix_Rename(source, destination) == 0) {
        *direct = true;
        return true;
    }
    bool created = false;
    bool moved = PrepareMove(source, destination, &created);
    if (moved && !CopyTreeToDisk(source, destination, overwrite)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.MoveTree.copyFailed)Could not rename and failed to copy source "
            "directory '%s'.\n\n",
            source.c_str());
        moved = false;
    }
    if (!moved) {
        if (created) {
            (void)File_DeleteDirectoryTree(destination);
        }
        return false;
    }
    if (!File_DeleteDirectoryTree(source)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.File.MoveTree.cleanupFailed)Forced to copy '%s' into '%s' but unable to "
            "remove source directory.\n\n",
            source.c_str(), destination.c_str());
    }
    return true;
}
