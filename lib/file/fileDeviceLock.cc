// Locks on devices that other programs use too: terminal programs, modem managers.
//
// /var/lock/LCK..ttyS0 holds one line that begins with its owner's process id. This process adds
// the host's name as in lock directories; others add what they like, or nothing. A file appears
// whole, by a link to a temporary one. Whoever removes the file of a dead owner holds its flock, so
// that two who find it dead at once don't remove each other's new ones.
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <thread>

#include "lib/file/fileIO.h"
#include "lib/file/fileLock.h"
#include "lib/file/fileLockInt.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/string/str.h"

namespace {

constexpr char kDirectory[] = "/var/lock";
constexpr size_t kMaxLine = 1000;

std::string LockPath(const std::string& name) {
    return Str_AsprintfOrPanic("%s/LCK..%s", kDirectory, name.c_str());
}

// A name with a directory in it would lead out of ours.
bool IsDeviceName(const std::string& name) {
    if (!name.empty() && name.find('/') == std::string::npos) {
        return true;
    }
    errno = EINVAL;
    return false;
}

// True for 16 Base64 characters with "-" for "/", and for the form that other kinds of hosts write.
bool IsMachineID(std::string_view text) {
    return text.starts_with("uuid=") ||
           (text.size() == FileLockMachineID().size() &&
            text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
                                   "0123456789+-=") == std::string_view::npos);
}

// A line without a well-formed owner has none.
bool IsOwnerAlive(const std::string& path, const char* line) {
    int pid;
    char host[kMaxLine] = "";
    if (sscanf(line, "%d %999s", &pid, host) < 1 || pid <= 0) {
        Warning("FILE: Badly formatted lock file %s.\n", path.c_str());
        return false;
    }
    if (host != FileLockMachineID() && IsMachineID(host)) {
        return true;  // for all we can know
    }
    return kill(pid, 0) == 0 || errno != ESRCH;
}

// Returns what read(2) does. Some programs create the file first and write into it then.
ssize_t ReadLine(int fd, char* line) {
    const ssize_t length = read(fd, line, kMaxLine);
    if (length != 0) {
        return length;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return read(fd, line, kMaxLine);
}

enum class Existing { InUse, Removed, Error };

// Removes the lock file of a dead owner. Errors leave errno.
Existing ExamineExisting(const std::string& path) {
    Descriptor fd(Posix_Open(path, O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
    if (!fd) {
        const int error = errno;
        Warning("FILE: Failed to open existing lock file %s (%s).\n", path.c_str(),
                Err_ErrnoToString(error));
        errno = error;
        return error == ENOENT ? Existing::Removed : Existing::Error;
    }
    if (flock(fd.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        return Existing::InUse;  // or about to be, by whoever removes it
    }
    struct stat opened;
    struct stat current;
    if (fstat(fd.Get(), &opened) != 0 || Posix_Lstat(path, &current) != 0 ||
        opened.st_ino != current.st_ino || opened.st_dev != current.st_dev) {
        return Existing::Removed;  // by somebody else, meanwhile
    }
    char line[kMaxLine + 1] = "";
    if (ReadLine(fd.Get(), line) < 0) {
        Warning("FILE: Failed to read line from lock file %s (%s).\n", path.c_str(),
                Err_LastErrnoString());
    } else if (IsOwnerAlive(path, line)) {
        return Existing::InUse;
    }
    Log("FILE: Found a previous instance of lock file '%s'. It will be removed automatically.\n",
        path.c_str());
    if (Posix_Unlink(path) != 0) {
        Warning("FILE: Failed to remove stale lock file %s (%s).\n", path.c_str(),
                Err_LastErrnoString());
        return Existing::Error;
    }
    return Existing::Removed;
}

}  // namespace

FileDeviceLock FileLock_AcquireDeviceLock(const std::string& name) {
    if (!IsDeviceName(name)) {
        return FileDeviceLock::Error;
    }
    RootScope root;
    const std::string path = LockPath(name);
    const std::string temporary =
        Str_AsprintfOrPanic("%s/LTMP..%s.t%05d", kDirectory, name.c_str(), getpid());
    Posix_Unlink(temporary);  // of an earlier process with this id
    FileIODescriptor file;
    if (FileIO_Create(&file, temporary, FIO_WRITE, FIO_ACT_CREATE_NEW, 0444) != FIO_SUCCESS) {
        Log("FILE: Failed to create new lock file %s (%s).\n", temporary.c_str(),
            Err_LastErrnoString());
        return FileDeviceLock::Error;
    }
    FileDeviceLock result = FileDeviceLock::Error;
    const std::string line = Str_AsprintfOrPanic("%d %s\n", getpid(), FileLockMachineID().c_str());
    if (FileIO_Write(file, line.data(), line.size()) != FIO_SUCCESS ||
        FileIO_Close(&file) != FIO_SUCCESS) {
        Warning("FILE: Failed to write to new lock file %s (%s).\n", temporary.c_str(),
                Err_LastErrnoString());
    } else {
        Existing existing = Existing::Removed;
        while (existing == Existing::Removed) {
            if (Posix_Link(temporary, path) == 0) {
                result = FileDeviceLock::Acquired;
                break;
            }
            existing = errno == EEXIST ? ExamineExisting(path) : Existing::Error;
        }
        if (existing == Existing::InUse) {
            result = FileDeviceLock::InUse;
        }
    }
    ErrnoGuard keep;
    if (Posix_Unlink(temporary) != 0) {
        Warning("FILE: Failed to remove temporary lock file %s (%s).\n", temporary.c_str(),
                Err_LastErrnoString());
    }
    return result;
}

bool FileLock_ReleaseDeviceLock(const std::string& name) {
    if (!IsDeviceName(name)) {
        return false;
    }
    RootScope root;
    if (Posix_Unlink(LockPath(name)) != 0) {
        Log("FILE: Cannot remove lock file %s (%s).\n", LockPath(name).c_str(),
            Err_LastErrnoString());
        return false;
    }
    return true;
}
