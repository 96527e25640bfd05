#include "lib/file/fileOwner.h"

#include <sys/stat.h>
#include <unistd.h>

#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"

namespace {

struct Owner {
    uid_t user = 0;  // root: nobody gets anything
    gid_t group = 0;
};
Owner owner;

}  // namespace

void FileOwner_SetMachine(const std::string& configPath) {
    struct stat status;
    const bool isRoot = getuid() == 0 && geteuid() == 0;
    owner = isRoot && Posix_Stat(configPath, &status) == 0 ? Owner{status.st_uid, status.st_gid}
                                                           : Owner{};
}

void FileOwner_Give(int fd) {
    if (owner.user == 0) {
        return;
    }
    const ErrnoGuard keep;
    // Where the file really is: its name may be a link of the user's into root's directories.
    const std::string path =
        Posix_ReadLink("/proc/self/fd/" + std::to_string(fd)).value_or(std::string());
    struct stat around;
    struct stat status;
    if (Posix_Stat(path.substr(0, path.rfind('/') + 1), &around) != 0 ||
        around.st_uid != owner.user || fstat(fd, &status) != 0) {
        return;
    }
    const bool isNew = S_ISREG(status.st_mode) && status.st_uid == 0 && status.st_size == 0 &&
                       status.st_nlink == 1;
    if (isNew) {
        // A directory with this bit has chosen the group. In a user namespace the owner may be
        // unknown, and then the file stays as it is.
        const gid_t group = (around.st_mode & S_ISGID) != 0 ? status.st_gid : owner.group;
        (void)!fchown(fd, owner.user, group);
    }
}
