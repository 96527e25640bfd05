#include "lib/file/fileReplacement.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/file/fileOwner.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/cityHash.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"

namespace {

// With its last slash; empty for the current directory.
std::string DirectoryOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

// The names of one target's files differ from those of other targets, and fit whatever its length.
std::string PrefixFor(const std::string& target) {
    const std::string name = target.substr(DirectoryOf(target).size());
    return ".qev" + std::to_string(CityHash64(name.data(), name.size()) % 1000000007) + "-";
}

}  // namespace

void File_SyncDirectoryOf(const std::string& path) {
    ErrnoGuard keep;
    const std::string directory = DirectoryOf(path);
    const Descriptor fd(
        Posix_Open(directory.empty() ? "." : directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (fd) {
        fsync(fd.Get());
    }
}

void File_UnlinkIfSymbolicLink(const std::string& path) {
    if (File_IsSymbolicLink(path)) {
        Log("FILE: '%s' was a symbolic link, and becomes a file. What it led to stays.\n",
            path.c_str());
        Posix_Unlink(path);
    }
}

FileReplacement::~FileReplacement() {
    ErrnoGuard keep;
    if (!path_.empty()) {
        Posix_Unlink(path_);
    }
}

int FileReplacement::Create(const std::string& target, mode_t mode) {
    do {
        path_ = DirectoryOf(target) + PrefixFor(target) + std::to_string(FileRandom32());
        file_.Reset(Posix_Open(path_, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    } while (!file_ && errno == EEXIST);
    if (file_) {
        FileOwner_Give(Fd());
    } else {
        path_.clear();
    }
    return Fd();
}

void FileReplacement::Sweep(const std::string& target) {
    const std::string directory = DirectoryOf(target);
    const std::string prefix = PrefixFor(target);
    for (const std::string& name :
         File_ListDirectory(directory + ".").value_or(std::vector<std::string>())) {
        if (name.starts_with(prefix)) {
            Posix_Unlink(directory + name);
        }
    }
}

bool FileReplacement::Write(std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = write(Fd(), text.data(), text.size());
        if (written >= 0) {
            text.remove_prefix(static_cast<size_t>(written));
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

// Only root can give a file away; a group that we aren't in can't be kept either. In a user
// namespace that doesn't know the owner or the group, the error is EINVAL. Changing the owner
// clears bits of the mode, which therefore comes last.
bool FileInherit(int fd, const struct stat& other) {
    return (fchown(fd, other.st_uid, other.st_gid) == 0 ||
            fchown(fd, static_cast<uid_t>(-1), other.st_gid) == 0 || errno == EPERM ||
            errno == EINVAL) &&
           fchmod(fd, other.st_mode & 07777) == 0;
}

bool FileReplacement::Inherit(const struct stat& other) { return FileInherit(Fd(), other); }

int FileReplacement::Close() { return close(file_.Take()); }

int FileReplacement::Rename(const std::string& target) {
    const int result = Posix_Rename(path_, target);
    if (result == 0) {
        path_.clear();
        File_SyncDirectoryOf(target);
    }
    return result;
}
