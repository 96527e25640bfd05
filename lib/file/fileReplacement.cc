#include "lib/file/fileReplacement.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <utility>

#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"

namespace {

// With its last slash; empty for the current directory.
std::string DirectoryOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

// File systems that can't sync a directory keep the order themselves.
void SyncDirectory(const std::string& directory) {
    ErrnoGuard keep;
    const int fd =
        Posix_Open(directory.empty() ? "." : directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (fd >= 0) {
        fsync(fd);
        close(fd);
    }
}

}  // namespace

FileReplacement::~FileReplacement() {
    ErrnoGuard keep;
    if (fd_ >= 0) {
        close(fd_);
    }
    if (!path_.empty()) {
        Posix_Unlink(path_);
    }
}

int FileReplacement::Create(const std::string& target, mode_t mode) {
    do {
        const std::optional<std::string> path = Posix_MkTemp(DirectoryOf(target) + ".qevXXXXXX");
        if (!path) {
            return -1;
        }
        fd_ = Posix_Open(*path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        if (fd_ >= 0) {
            path_ = *path;
        }
    } while (fd_ < 0 && errno == EEXIST);
    return fd_;
}

bool FileReplacement::Write(std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = write(fd_, text.data(), text.size());
        if (written >= 0) {
            text.remove_prefix(static_cast<size_t>(written));
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

int FileReplacement::Close() { return close(std::exchange(fd_, -1)); }

int FileReplacement::Rename(const std::string& target) {
    const int result = Posix_Rename(path_, target);
    if (result == 0) {
        path_.clear();
        SyncDirectory(DirectoryOf(target));
    }
    return result;
}
