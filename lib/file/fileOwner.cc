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

void FileOwner_Give(int fd, const std::string& path) {
    if (owner.user == 0) {
        return;
    }
    const ErrnoGuard keep;
    const size_t slash = path.rfind('/');
    struct stat around;
    struct stat status;
    if (Posix_Stat(slash == path.npos ? "." : path.substr(0, slash + 1), &around) != 0 ||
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
