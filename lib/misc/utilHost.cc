// What the host grants and has: directories, descriptors, names of processes, kinds of disks.
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/escape.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"

// Goes through four steps and stops at the first that fails: expand, look, create if nothing was
// found, check access. Only the last component can be created, because mkdir makes no parents.
bool Util_EnsureDirectory(const std::string& path, mode_t mode) {
    const std::optional<std::string> directory = Util_ExpandString(path);
    if (!directory) {
        return false;
    }
    struct stat status;
    // Whatever made stat fail, mkdir is tried next and its errno gives the reason in the message,
    // such as ENOENT for a missing parent.
    if (Posix_Stat(*directory, &status) != 0) {
        if (Posix_Mkdir(*directory, mode) != 0) {
            Msg_AppendFormatted("@&!*@*@(msg.util.msde.mkdir)Cannot create directory \"%s\": %s.\n",
                                directory->c_str(), Err_LastErrnoString());
            return false;
        }
    } else if (!S_ISDIR(status.st_mode)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.util.msde.notDir)The path \"%s\" exists, but it is not a directory.\n",
            directory->c_str());
        return false;
    }
    // A directory made just above is checked as well, since `mode` less the umask may deny its
    // owner one of the three: listing, adding entries or entering.
    if (Posix_Access(*directory, R_OK | W_OK | X_OK) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.util.msde.noAccess)Directory \"%s\" is not accessible: %s.\n",
            directory->c_str(), Err_LastErrnoString());
        return false;
    }
    return true;
}

// Open descriptors

namespace {

// Hands the error number back as the result, so that the caller can compare it and no later call
// can overwrite it.
int SetFdLimit(rlim_t soft, rlim_t hard) {
    const struct rlimit limit = {soft, hard};
    return setrlimit(RLIMIT_NOFILE, &limit) == 0 ? 0 : errno;
}

// Only root may raise the hard limit.
int SetFdLimitAsRoot(rlim_t soft, rlim_t hard) {
    // Lives until the function returns. The result is computed before `root` is destroyed, so the
    // error number can't be changed by what happens then.
    RootScope root;
    return SetFdLimit(soft, hard);
}

}  // namespace

// Tries up to three ways: as the present user, as root, and at last with the hard limit that is
// there already. With soft 1024, hard 4096 and 16,384 wanted, the first is skipped; if root is
// refused too, both limits end at 4096 and the result is still 0. `*wanted` isn't lowered to that,
// so a caller who needs the real number has to ask the host.
int Util_RaiseFdLimit(uint32_t* current, uint32_t* wanted) {
    constexpr uint32_t kUsual = 16'384;
    struct rlimit old;
    VERIFY(getrlimit(RLIMIT_NOFILE, &old) == 0);
    // For the log and `current` only. The comparisons below use the full rlim_t, because
    // RLIM_INFINITY is cut to 4,294,967,295 here.
    const auto oldSoft = static_cast<unsigned>(old.rlim_cur);
    const auto oldHard = static_cast<unsigned>(old.rlim_max);
    if (current != nullptr) {
        *current = oldSoft;
    }
    if (wanted != nullptr && *wanted == 0) {
        *wanted = kUsual;
    }
    const rlim_t soft = wanted != nullptr ? *wanted : kUsual;
    // RLIM_INFINITY is the largest number.
    if (old.rlim_cur >= soft) {
        Log("UTIL: Current file descriptor limit: soft %u, hard %u.\n", oldSoft, oldHard);
        return 0;
    }
    rlim_t newSoft = soft;
    // The hard limit is never lowered: with hard 20,000 and 16,384 wanted it stays at 20,000, as a
    // user without privileges couldn't raise it again.
    rlim_t newHard = std::max(old.rlim_max, soft);
    // A higher hard limit counts as refused without asking the host, which leads straight to the
    // attempt as root.
    int error = newHard > old.rlim_max ? EPERM : SetFdLimit(newSoft, newHard);
    if (error == EPERM) {
        error = SetFdLimitAsRoot(newSoft, newHard);
    }
    if (error != 0) {
        // Raising the soft limit up to the present hard one takes no privileges, so this can work
        // where the attempts above failed.
        newSoft = newHard = old.rlim_max;
        error = SetFdLimit(newSoft, newHard);
    }
    if (error != 0) {
        Log("UTIL: Failed to set number of fds at %u, was %u: %s (%d)\n",
            static_cast<unsigned>(soft), oldSoft, Err_ErrnoToString(error), error);
        return error;
    }
    Log("UTIL: Change file descriptor limit from soft %u,hard %u to soft %u,hard %u.\n", oldSoft,
        oldHard, static_cast<unsigned>(newSoft), static_cast<unsigned>(newHard));
    return 0;
}

// Processes and disks

std::optional<std::string> Util_GetProcessName(pid_t pid) {
    const std::string path = Str_AsprintfOrPanic("/proc/%d/status", pid);
    const Descriptor file(Posix_Open(path, O_RDONLY | O_CLOEXEC));
    if (!file) {
        Log("%s: Error: cannot open %s\n", __func__, path.c_str());
        return std::nullopt;
    }
    char text[128 + 1];
    // One read is enough: the name is on the first line, and 15 bytes take at most 60 characters
    // even if each is escaped as four.
    const ssize_t length = read(file.Get(), text, sizeof text - 1);
    if (length <= 0) {
        Log("%s: Error: could not read %s\n", __func__, path.c_str());
        return std::nullopt;
    }
    text[length] = '\0';
    char escaped[128 + 1];
    // The blanks in the format match the tab that the kernel writes after the colon. The width 128
    // leaves room for the final null in `escaped`.
    if (sscanf(text, "Name:   %128[^\n]\n", escaped) != 1) {
        Log("%s: Error, could not parse contents of %s\n", __func__, path.c_str());
        return std::nullopt;
    }
    std::string name = escaped;
    // The kernel escapes line feeds and backslashes in this file, which keeps the name on one
    // line; here they become single bytes again.
    Escape_UnescapeInPlace(&name);
    return name;
}

// Finds the disk's directory in sysfs and reads its "rotational" property, where 0 means
// solid-state. Each step that fails is logged, and all but a failing fclose give false.
bool Util_IsPhysicalSSD(const std::string& device) {
    std::string node = device;
    constexpr std::string_view kMapper = "/dev/mapper/";
    if (device.starts_with(kMapper)) {
        // Sysfs knows logical volumes by their kernel names only: "/dev/mapper/fast" may lead to
        // "/dev/dm-0", which is looked up as "dm-0".
        const std::optional<std::string> volume =
            Posix_RealPath("/dev/disk/by-id/dm-name-" + device.substr(kMapper.size()));
        if (!volume) {
            Log("UtilPosix: %s: Failed to get block device path for logical volume %s\n", __func__,
                device.c_str());
            return false;
        }
        node = *volume;
    }
    constexpr std::string_view kDevices = "/dev/";
    const std::string link =
        "/sys/class/block/" + (node.starts_with(kDevices) ? node.substr(kDevices.size()) : node);
    const std::optional<std::string> directory = Posix_RealPath(link);
    if (!directory) {
        Log("UtilPosix: %s: Failed to follow the device sys path symlink %s\n", __func__,
            link.c_str());
        return false;
    }
    // A partition has no queue of its own; its directory lies in that of the disk.
    std::string property = *directory + "/queue/rotational";
    FILE* file = Posix_Fopen(property, "r");
    if (file == nullptr) {
        // For a partition in ".../block/sda/sda1" this gives ".../block/sda/queue/rotational".
        property = directory->substr(0, directory->rfind('/')) + "/queue/rotational";
        file = Posix_Fopen(property, "r");
    }
    if (file == nullptr) {
        Log("UtilPosix: %s: Failed to open device's block rotational property file %s error: %s\n",
            __func__, property.c_str(), Err_LastErrnoString());
        return false;
    }
    int rotational = 1;
    const bool read = fscanf(file, "%d", &rotational) == 1;
    if (fclose(file) != 0) {
        Log("UtilPosix: %s: Failed to close device's block rotational property file %s error: %s\n",
            __func__, property.c_str(), Err_LastErrnoString());
    }
    if (!read) {
        Log("UtilPosix: %s: Failed to read device's block rotational property from %s\n", __func__,
            property.c_str());
    }
    return read && rotational == 0;
}
