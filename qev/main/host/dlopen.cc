// Every library that the process loads passes through here, in place of the system's dlopen: the
// process has root's rights, so a library named by its path must be one that only root can have
// put there.
#include <dlfcn.h>
#include <sys/stat.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/host/id.h"
#include "lib/panic/panic.h"

namespace {

using DlopenFn = void* (*)(const char* path, int flags);

DlopenFn SystemDlopen() {
    static const auto function = reinterpret_cast<DlopenFn>(dlsym(RTLD_NEXT, "dlopen"));
    VERIFY(function != nullptr);
    return function;
}

// In a user namespace root's files look like those of any other stranger. There the directories
// where the linker finds libraries by their names are known to be root's by their place; what is
// below them counts as long as nobody else may write there.
bool IsRoots(const struct stat& status, const std::string& path) {
    return status.st_uid == 0 ||
           (path.starts_with("/usr/lib/") && Id_IsUnknownOwner(status.st_uid) &&
            (status.st_mode & (S_IWGRP | S_IWOTH)) == 0);
}

bool BelongsToRoot(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) {
        Log("Fail to stat file: %s, errno=%d\n", path.c_str(), errno);
        return false;
    }
    if (!IsRoots(status, path)) {
        Log("File not root-owned: %s, id=%d\n", path.c_str(), status.st_uid);
        return false;
    }
    const size_t slash = path.rfind('/');
    if (slash == std::string::npos) {
        Log("Fail to find dir: %s\n", path.c_str());
        return false;
    }
    const std::string directory = path.substr(0, slash + 1);
    if (stat(directory.c_str(), &status) != 0) {
        Log("Fail to stat dir: %s, errno=%d\n", directory.c_str(), errno);
        return false;
    }
    if (!IsRoots(status, directory) || (status.st_mode & S_IWOTH) != 0) {
        Log("Dir not root-owned or others-writable: %s, id=%d mode=0x%x\n", directory.c_str(),
            status.st_uid, status.st_mode);
        return false;
    }
    return true;
}

}  // namespace

extern "C" void* dlopen(const char* path, int flags) noexcept {
    if (path == nullptr || strchr(path, '/') == nullptr) {
        return SystemDlopen()(path, flags);
    }
    char resolved[PATH_MAX];
    if (realpath(path, resolved) == nullptr) {
        Log("Fail to realpath: %s, errno=%d\n", path, errno);
    } else if (BelongsToRoot(resolved)) {
        return SystemDlopen()(resolved, flags);
    }
    Log("Denied library: %s\n", path);
    // So that dlerror tells of a failure.
    return SystemDlopen()("/dev/null/dlopen/denied", 0);
}
