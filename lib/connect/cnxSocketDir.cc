// The directories in which processes keep their sockets.
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>
#include <utility>

#include "lib/connect/cnxInt.h"
#include "lib/connect/cnxUnix.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

constexpr int kOpenDirectory = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
constexpr mode_t kModeBits = 07777 & ~S_ISGID;  // the group is inherited on some hosts

MXUserExclLock* cnxLock = nullptr;
int users = 0;  // of the process directory, under cnxLock
// The process directory, locked as long as it is used. Under cnxLock.
Descriptor& heldProcessDir = *new Descriptor;
// Names of the process directory that others had already.
std::atomic<uint64_t> namesPassedOver = 0;

std::string UserDir() {
    return Str_AsprintfOrPanic("%s/%d", CnxRootDir().c_str(), static_cast<int>(getuid()));
}

// A directory of root's that others can read, whatever the mask for new files is.
bool MakeRootDir(const std::string& path) {
    const RootScope root;
    if (Posix_Mkdir(path, 0755) != 0 && errno != EEXIST) {
        Warning("Cannot make directory %s: %s\n", path.c_str(), Err_LastErrnoString());
        return false;
    }
    const Descriptor directory(Posix_Open(path, kOpenDirectory));
    struct stat status;
    if (!directory || fstat(directory.Get(), &status) != 0 ||
        ((status.st_mode & kModeBits) != 0755 && fchmod(directory.Get(), 0755) != 0)) {
        Warning("Cannot change mode of %s to 0%o: %s\n", path.c_str(), 0755, Err_LastErrnoString());
        return false;
    }
    return true;
}

// Whether the path names this very directory, and not a later one. Some file systems in user space
// count no links.
bool IsNamed(const Descriptor& directory, const std::string& path) {
    struct stat held;
    struct stat named;
    return fstat(directory.Get(), &held) == 0 && Posix_Lstat(path, &named) == 0 &&
           held.st_ino == named.st_ino && held.st_dev == named.st_dev;
}

void RemoveIfStale(const std::string& path, const std::string& processDir) {
    const int pid = CnxPidFromPath(processDir);
    // A container that starts again often gives its process the id of the one before. This process
    // has no directory yet.
    const bool isOfOwnId = pid == getpid() && path == processDir;
    if (pid == -1 || (!isOfOwnId && Hostinfo_QueryProcessExistence(pid) != HostinfoProcess::Gone)) {
        return;
    }
    // The process may be in a container, where it has another id.
    const Descriptor directory = CnxOpenProcessDir(processDir);
    if (!directory && errno == ENOENT && path == processDir) {
        return;
    }
    // One that is deleted meanwhile may have a successor of the same name, which isn't locked here.
    if (directory &&
        (flock(directory.Get(), LOCK_EX | LOCK_NB) != 0 || !IsNamed(directory, processDir))) {
        return;
    }
    const RootScope root;
    if (Posix_Unlink(path) == 0) {
        Log("CnxUnlinkPath: unlinking stale file %s\n", path.c_str());
    } else if (errno == EISDIR) {
        Log("CnxUnlinkPath: removing stale directory %s\n", path.c_str());
        if (!File_DeleteDirectoryTree(path)) {
            Warning("Cannot rmdir %s: %s\n", path.c_str(), Err_LastErrnoString());
        }
    }
}

// What this user's processes have left that ended without a word.
void RemoveStaleEntries() {
    const std::string rootDir = CnxRootDir();
    const std::string userDir = UserDir();
    for (const std::string& name :
         File_ListDirectory(rootDir).value_or(std::vector<std::string>())) {
        const std::string path = rootDir + "/" + name;
        const std::optional<std::string> target = Posix_ReadLink(path);
        if (target && target->starts_with(userDir + "/")) {
            RemoveIfStale(path, *target);
        }
    }
    for (const std::string& name :
         File_ListDirectory(userDir).value_or(std::vector<std::string>())) {
        RemoveIfStale(userDir + "/" + name, userDir + "/" + name);
    }
}

// The user's own directory, which nobody else may enter.
bool CnxCreateUserProtectedDir(const std::string& path) {
    const RootScope root;
    const bool made = Posix_Mkdir(path, 0700) == 0;
    if (!made && errno != EEXIST) {
        Log("%s: Unable to create directory \"%s\": %s.\n", __func__, path.c_str(),
            Err_LastErrnoString());
        return false;
    }
    const Descriptor directory(Posix_Open(path, kOpenDirectory));
    struct stat status;
    if (!directory && (errno == ENOTDIR || errno == ELOOP)) {
        Log("%s: \"%s\" is not a directory. Please delete or rename the file.\n", __func__,
            path.c_str());
        return false;
    }
    if (!directory || fstat(directory.Get(), &status) != 0) {
        Log("%s: Unable to retrieve the attributes of file \"%s\": %s.\n", __func__, path.c_str(),
            Err_LastErrnoString());
        return false;
    }
    if ((status.st_mode & kModeBits) != 0700) {
        Log("%s: Directory \"%s\" has incorrect permissions (%#o). Please delete or rename the "
            "file.\n",
            __func__, path.c_str(), status.st_mode & 07777);
        return false;
    }
    if (status.st_uid == getuid()) {
        return true;
    }
    if (!made) {
        if (status.st_uid != 0) {
            Log("%s: Directory \"%s\" has the wrong owner. Please delete or rename the file.\n",
                __func__, path.c_str());
            return false;
        }
        Log("%s: Directory \"%s\" exists but is owned by root. Attempting to fix it.\n", __func__,
            path.c_str());
    }
    if (fchown(directory.Get(), getuid(), getgid()) != 0) {
        Log("%s: Unable to chown \"%s\": %s.\n", __func__, path.c_str(), Err_LastErrnoString());
        return false;
    }
    return true;
}

bool CnxRemoveProcessDir() {
    const std::string path = CnxProcessDir();
    const RootScope root;
    if (!File_DeleteDirectoryTree(path)) {
        Warning("Cannot rmdir %s: %s\n", path.c_str(), Err_LastErrnoString());
        return false;
    }
    return true;
}

// Until the directory is locked, others may take it for stale. False when they did: its name may be
// theirs by now.
bool HoldProcessDir(const std::string& path) {
    heldProcessDir = CnxOpenProcessDir(path);
    if (!heldProcessDir) {
        return errno != ENOENT;
    }
    if (flock(heldProcessDir.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        return false;
    }
    return IsNamed(heldProcessDir, path);
}

// Under the first name that is free. Containers can share the user's directory, and their processes
// often have equal ids and start at the same time.
bool MakeProcessDir() {
    for (;; namesPassedOver++) {
        const std::string path = CnxProcessDir();
        const bool isMade = Posix_Mkdir(path, 0755) == 0;
        if (!isMade && errno != EEXIST) {
            Warning("Cannot make directory %s: %s\n", path.c_str(), Err_LastErrnoString());
            return false;
        }
        if (isMade && HoldProcessDir(path)) {
            return true;
        }
    }
}

bool CnxCreateSocketDir() {
    if (!MakeRootDir(CnxRootDir())) {
        return false;
    }
    RemoveStaleEntries();
    if (!CnxCreateUserProtectedDir(UserDir())) {
        Warning("%s: Failed to create user socket dir.\n", __func__);
        return false;
    }
    return MakeProcessDir();
}

}  // namespace

std::string CnxRootDir() { return "/var/run/zorvan"; }

std::string CnxProcessDir() {
    // Tells the directory from one that was left before the host started anew.
    static const uint64_t uptimeUs = [] {
        const uint64_t uptime = Hostinfo_UptimeUS();
        if (uptime == 0) {
            Warning("Failed to get uptime: %s\n", Err_LastErrnoString());
        }
        return uptime;
    }();
    return Str_AsprintfOrPanic("%s/%lld_%d", UserDir().c_str(),
                               static_cast<long long>(uptimeUs + namesPassedOver), getpid());
}

int CnxPidFromPath(std::string_view path) {
    const size_t mark = path.rfind('_');
    int32_t pid;
    return mark != path.npos && StrUtil_ParseInt32(&pid, std::string(path.substr(mark + 1))) &&
                   pid > 0
               ? pid
               : -1;
}

Descriptor CnxOpenProcessDir(const std::string& path) {
    const std::string rootDir = CnxRootDir() + "/";
    const size_t slash = path.rfind('/');
    // A user's directory is an entry of root's directory, which that user can't change; the process
    // directory is an entry of the user's.
    if (!path.starts_with(rootDir) || slash < rootDir.size() ||
        path.find('/', rootDir.size()) != slash || CnxPidFromPath(path.substr(slash)) == -1) {
        errno = EINVAL;
        return {};
    }
    return Descriptor(Posix_Open(path, kOpenDirectory));
}

std::string CnxPathIn(const Descriptor& directory, const std::string& name) {
    return Str_AsprintfOrPanic("/proc/self/fd/%d/%s", directory.Get(), name.c_str());
}

bool CnxUnix_InitSocketDir() {
    const ExclLockScope scope(MXUser_GetOrCreateExclLock(&cnxLock, "cnxLock", 0xff000000));
    if (users == 0 && !CnxCreateSocketDir()) {
        return false;
    }
    users++;
    return true;
}

bool CnxUnix_ExitSocketDir() {
    const ExclLockScope scope(MXUser_GetOrCreateExclLock(&cnxLock, "cnxLock", 0xff000000));
    if (users == 0 || --users > 0) {
        return true;
    }
    const Descriptor held = std::move(heldProcessDir);
    if (!CnxRemoveProcessDir()) {
        Warning("Couldnt remove socket directory\n");
        return false;
    }
    return true;
}
