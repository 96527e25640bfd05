// File systems: space, devices and the largest possible file.
#include <sys/statfs.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"

namespace {

constexpr uint64_t kMaxFileSize = 0x400000000000;  // 64 TiB
constexpr uint64_t kAlwaysPossibleSize = 0x80000000;
constexpr int kMaxBindMounts = 10;

// Blocks are counted in units of f_frsize; f_bsize is only the best size for transfers.
bool StatFileSystem(std::string* path, FileMissing missing, struct statfs* fileSystem) {
    while (Posix_Statfs(*path, fileSystem) != 0) {
        if (errno != ENOENT || missing == FileMissing::Fail || File_ToParentDirectory(path)) {
            return false;
        }
    }
    return true;
}

struct Mount {
    std::string source;
    bool isBind;  // `source` is a directory then
};

// What is mounted at this very path. Later mounts hide earlier ones.
std::optional<Mount> FindMount(const std::string& path) {
    FILE* table = Posix_Setmntent("/etc/mtab", "r");
    if (table == nullptr) {  // absent from the smallest installations
        table = Posix_Setmntent("/proc/self/mounts", "r");
    }
    if (table == nullptr) {
        return std::nullopt;
    }
    std::optional<Mount> found;
    while (const mntent* entry = Posix_Getmntent(table)) {
        if (path == entry->mnt_dir) {
            found = {entry->mnt_fsname, hasmntopt(entry, "bind") != nullptr};
        }
    }
    endmntent(table);
    return found;
}

// A descriptor to try sizes on: the file itself, or one that is gone with it.
std::optional<FileIODescriptor> OpenForProbe(const std::string& path) {
    const std::optional<std::string> full = File_FullPath(path);
    if (!full) {
        Log("FILE: %s: Error acquiring full path for path: %s.\n", "FileGetMaxOrSupportsFileSize",
            path.c_str());
        return std::nullopt;
    }
    FileIODescriptor file;
    if (File_IsFile(*full) && FileIO_Open(&file, *full, FIO_READ, FIO_ACT_OPEN) == FIO_SUCCESS) {
        return file;
    }
    std::string directory = *full;
    if (!File_IsDirectory(directory)) {
        File_GetPathName(*full, &directory, nullptr);
    }
    std::string temporary;
    const int fd = File_MakeTempFileIn(directory, ".vmBigFileTest", &temporary);
    if (fd < 0) {
        Log("FILE: %s: Failed to create temporary file in dir: %s\n",
            "FilePosixCreateTestGetMaxOrSupportsFileSize", directory.c_str());
        return std::nullopt;
    }
    File_Unlink(temporary);
    return FileIO_FromPosixDescriptor(fd, O_RDWR);
}

}  // namespace

int64_t File_GetFreeSpace(const std::string& path, FileMissing missing) {
    std::optional<std::string> full = File_FullPath(path);
    struct statfs fileSystem;
    if (!full) {
        return -1;
    }
    if (!StatFileSystem(&*full, missing, &fileSystem)) {
        Warning("%s: Couldn't statfs %s\n", __func__, full->c_str());
        return -1;
    }
    return static_cast<int64_t>(fileSystem.f_bavail) * fileSystem.f_frsize;
}

int64_t File_GetCapacity(const std::string& path) {
    std::optional<std::string> full = File_FullPath(path);
    struct statfs fileSystem;
    if (!full) {
        return -1;
    }
    if (!StatFileSystem(&*full, FileMissing::UseParent, &fileSystem)) {
        Warning("FILE: %s: Couldn't statfs\n", __func__);
        return -1;
    }
    return static_cast<int64_t>(fileSystem.f_blocks) * fileSystem.f_frsize;
}

std::optional<std::string> File_GetBlockDevice(const std::string& path) {
    std::optional<std::string> current = Posix_RealPath(FileNearestExistingAncestor(path));
    for (int bindMounts = 0; current; bindMounts++) {
        std::string mountPoint = *current;
        std::optional<Mount> mount = FindMount(mountPoint);
        while (!mount && !File_ToParentDirectory(&mountPoint)) {
            mount = FindMount(mountPoint);
        }
        if (!mount || !mount->isBind) {
            return mount ? std::optional(mount->source) : std::nullopt;
        }
        if (bindMounts == kMaxBindMounts) {
            Warning("FILE: %s: The --[r]bind mount count exceeds %u. Giving up.\n",
                    "FilePosixGetBlockDevice", unsigned{kMaxBindMounts});
            return std::nullopt;
        }
        const std::string_view below =
            std::string_view(*current).substr(mountPoint == "/" ? 0 : mountPoint.size());
        current = File_TrimTrailingSlashes(mount->source).append(below);
    }
    return std::nullopt;
}

std::optional<uint64_t> File_GetMaxFileSize(const std::string& path) {
    const std::optional<FileIODescriptor> file = OpenForProbe(path);
    if (!file) {
        return std::nullopt;
    }
    return std::min(static_cast<uint64_t>(FileIO_ProbeMaxFileSize(*file)), kMaxFileSize);
}

bool File_SupportsFileSize(const std::string& path, uint64_t size) {
    if (size < kAlwaysPossibleSize) {
        return true;
    }
    if (size > kMaxFileSize) {
        return false;
    }
    const std::optional<FileIODescriptor> file = OpenForProbe(path);
    return file && FileIO_SupportsFileSize(*file, static_cast<int64_t>(size));
}

bool File_Supports4GiBFiles(const std::string& path) {
    return File_SupportsFileSize(path, uint64_t{1} << 32);
}
