#include "lib/hgFileCopy/copyTree.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <memory>
#include <vector>

#include "lib/file/openBelow.h"
#include "lib/log/log.h"

namespace {

struct Place {
    Descriptor parent;
    std::string name;
    int error = 0;
};

Place Find(const Descriptor& root, const std::string& path) {
    const size_t slash = path.rfind('/');
    Place place;
    place.parent = File_OpenDirectoryBelow(root.Get(),
                                           slash == std::string::npos ? "" : path.substr(0, slash));
    place.error = place.parent ? 0 : errno;
    place.name = path.substr(slash == std::string::npos ? 0 : slash + 1);
    return place;
}

struct CloseDirectory {
    void operator()(DIR* stream) const { closedir(stream); }
};

int DeleteTree(int parent, const std::string& name) {
    if (unlinkat(parent, name.c_str(), 0) == 0 || errno == ENOENT) {
        return 0;
    }
    if (errno != EISDIR && errno != EPERM) {
        return errno;
    }
    Descriptor directory(
        openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const std::unique_ptr<DIR, CloseDirectory> stream(directory ? fdopendir(directory.Get())
                                                                : nullptr);
    if (stream == nullptr) {
        return errno;
    }
    const int fd = directory.Take();
    while (const dirent* entry = readdir(stream.get())) {
        const std::string each = entry->d_name;
        if (each == "." || each == "..") {
            continue;
        }
        if (const int error = DeleteTree(fd, each); error != 0) {
            return error;
        }
    }
    return unlinkat(parent, name.c_str(), AT_REMOVEDIR) == 0 ? 0 : errno;
}

}  // namespace

int CopyTree::Open(const std::string& directory) {
    const char* path = directory.empty() ? "." : directory.c_str();
    root_.Reset(open(path, O_PATH | O_DIRECTORY | O_CLOEXEC));
    return root_ ? 0 : errno;
}

bool CopyTree::Exists(const std::string& path) const {
    const Place place = Find(root_, path);
    struct stat status;
    return place.error == 0 &&
           fstatat(place.parent.Get(), place.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
}

int CopyTree::CreateDirectory(const std::string& path, bool* created) const {
    const Place place = Find(root_, path);
    *created = false;
    if (place.error != 0) {
        return place.error;
    }
    if (mkdirat(place.parent.Get(), place.name.c_str(), 0777) == 0) {
        *created = true;
        return 0;
    }
    const int error = errno;
    struct stat status;
    const bool isDirectory =
        error == EEXIST &&
        fstatat(place.parent.Get(), place.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
        S_ISDIR(status.st_mode);
    return isDirectory ? 0 : error;
}

int CopyTree::CreateFile(const std::string& path, Descriptor* file) const {
    const Place place = Find(root_, path);
    if (place.error != 0) {
        return place.error;
    }
    constexpr int flags =
        O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
    constexpr mode_t ownerOnly = 0600;
    file->Reset(openat(place.parent.Get(), place.name.c_str(), flags, ownerOnly));
    if (!*file && errno == ELOOP && unlinkat(place.parent.Get(), place.name.c_str(), 0) == 0) {
        file->Reset(openat(place.parent.Get(), place.name.c_str(), flags | O_EXCL, ownerOnly));
    }
    return *file ? 0 : errno;
}

int CopyTree::CreateLink(const std::string& path, const std::string& target) const {
    const Place place = Find(root_, path);
    if (place.error != 0) {
        return place.error;
    }
    if (const int error = DeleteTree(place.parent.Get(), place.name); error != 0) {
        return error;
    }
    return symlinkat(target.c_str(), place.parent.Get(), place.name.c_str()) == 0 ? 0 : errno;
}

void CopyTree::SetAttr(const std::string& path, const HgfsAttr& attr) const {
    const Place place = Find(root_, path);
    struct stat status;
    const Descriptor file(place.error != 0 ? -1
                                           : openat(place.parent.Get(), place.name.c_str(),
                                                    O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!file || fstat(file.Get(), &status) != 0) {
        Log("%s: File %s error get attributes.\n", "HGFileCopySetLocalAttr", path.c_str());
        return;
    }
    if (S_ISLNK(status.st_mode)) {
        Log("%s: %s is a symlink: cannot set attributes.\n", "HGFileCopySetLocalAttr",
            path.c_str());
        return;
    }
    const std::string self = "/proc/self/fd/" + std::to_string(file.Get());
    constexpr uint64_t masks[] = {HGFS_ATTR_SPECIAL_PERMS, HGFS_ATTR_OWNER_PERMS,
                                  HGFS_ATTR_GROUP_PERMS, HGFS_ATTR_OTHER_PERMS};
    mode_t mode = status.st_mode & 01777;
    for (unsigned i = 0; i < std::size(masks); i++) {
        const unsigned shift = 9 - 3 * i;
        if ((attr.mask & masks[i]) != 0) {
            mode = (mode & ~(7u << shift)) | (attr.perms[i] & (i == 0 ? 1u : 7u)) << shift;
        }
    }
    if (mode != (status.st_mode & 07777) && chmod(self.c_str(), mode) != 0) {
        Log("%s: File %s error set file permissions.\n", "HGFileCopySetLocalAttr", path.c_str());
    }
    timespec times[] = {{0, UTIME_OMIT}, {0, UTIME_OMIT}};
    if ((attr.mask & HGFS_ATTR_ACCESS_TIME) != 0) {
        times[0] = HgfsTimeFromWire(attr.accessTime).value_or(times[0]);
    }
    if ((attr.mask & HGFS_ATTR_WRITE_TIME) != 0) {
        times[1] = HgfsTimeFromWire(attr.writeTime).value_or(times[1]);
    }
    if (utimensat(AT_FDCWD, self.c_str(), times, 0) != 0) {
        Log("%s: File %s error set timestamps.\n", "HGFileCopySetLocalAttr", path.c_str());
    }
}

void CopyTree::Delete(const std::string& path) const {
    const Place place = Find(root_, path);
    if (place.error == 0 && unlinkat(place.parent.Get(), place.name.c_str(), 0) != 0) {
        unlinkat(place.parent.Get(), place.name.c_str(), AT_REMOVEDIR);
    }
}
