// Locks on devices that other programs use too: terminal programs, modem managers.
//
// /var/lock/LCK..ttyS0 holds one line that begins with its owner's process id. This process adds
// the host's name as in lock directories; others add what they like, or nothing. A file appears
// whole, by a link to a temporary one. Whoever removes the file of a dead owner holds its flock, so
// that two who find it dead at once don't remove each other's new ones.
//
// On many hosts everybody may make files there. So that nobody locks others' devices in the name of
// a process that isn't his, a file counts only if it belongs to root, to this process's user, or to
// the user of the process that it names. In a user namespace all others look the same, and count.
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <string>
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

// A program that is installed set-uid makes its files as one of several users. True, too, when the
// host hides the process.
bool IsUserOf(int pid, uid_t user) {
    std::ifstream status("/proc/" + std::to_string(pid) + "/status");
    std::string line;
    while (std::getline(status, line) && !line.starts_with("Uid:")) {
    }
    uid_t users[4];  // real, effective, saved, of the file system
    return sscanf(line.c_str(), "Uid: %u %u %u %u", &users[0], &users[1], &users[2], &users[3]) !=
               4 ||
           std::ranges::find(users, user) != std::end(users);
}

// Whether the line, in a file of that user's, names a live process. A line without a well-formed
// owner has none.
bool IsHeld(const std::string& path, uid_t user, const char* line) {
    int pid;
    char host[kMaxLine] = "";
    if (sscanf(line, "%d %999s", &pid, host) < 1 || pid <= 0) {
        Warning("FILE: Badly formatted lock file %s.\n", path.c_str());
        return false;
    }
    const bool isElsewhere = host != FileLockMachineID() && IsMachineID(host);
    if (!isElsewhere && kill(pid, 0) != 0 && errno == ESRCH) {
        return false;
    }
    if (user != 0 && user != getuid() && (isElsewhere || !IsUserOf(pid, user))) {
        Warning("FILE: Ignored lock file %s: it belongs to user %u, who doesn't run process %d.\n",
                path.c_str(), user, pid);
        return false;
    }
    return true;
}

// Nobody needs it for long, but everybody who can read a file can keep it.
void AwaitFlock(int fd) {
    constexpr int kTries = 10;
    constexpr std::chrono::milliseconds kPause(100);
    for (int i = 0; i < kTries && flock(fd, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; i++) {
        std::this_thread::sleep_for(kPause);
    }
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
    AwaitFlock(fd.Get());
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
    } else if (IsHeld(path, opened.st_uid, line)) {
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

std::string FileLock_GetDeviceLockPath(const std::string& name) {
    return Str_AsprintfOrPanic("%s/LCK..%s", kDirectory, name.c_str());
}

FileDeviceLock FileLock_AcquireDeviceLock(const std::string& name) {
    if (!IsDeviceName(name)) {
        return FileDeviceLock::Error;
    }
    RootScope root;
    const std::string path = FileLock_GetDeviceLockPath(name);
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
    if (Posix_Unlink(FileLock_GetDeviceLockPath(name)) != 0) {
        Log("FILE: Cannot remove lock file %s (%s).\n", FileLock_GetDeviceLockPath(name).c_str(),
            Err_LastErrnoString());
        return false;
    }
    return true;
}
