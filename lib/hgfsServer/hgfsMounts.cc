/*
 * Finds the real place of directories that the host shows more than once. HgfsMounts_Read takes a
 * snapshot of the mount table, and the others compare its paths as text first, so that remote file
 * systems are left out before an open could wait for them. OpenSource is the common step: it picks
 * the mount that shows most of what is above a directory, opens the path there and checks by the
 * mount's number that nothing else covers it.
 */
#include "lib/hgfsServer/hgfsMounts.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <string_view>

namespace {

constexpr int DIRECTORY_FLAGS = O_PATH | O_DIRECTORY | O_CLOEXEC;

// The kernel writes blanks, line ends and backslashes as "\040".
std::string Unescape(const std::string& text) {
    constexpr size_t digits = 3;
    std::string plain;
    for (size_t i = 0; i < text.size(); i++) {
        // The three octal digits of "\040" give 32, a blank. A backslash in the name itself comes
        // as "\134", so one that is met here begins an escape.
        if (text[i] == '\\' && i + digits < text.size()) {
            plain += static_cast<char>(std::stoi(text.substr(i + 1, digits), nullptr, 8));
            i += digits;
        } else {
            plain += text[i];
        }
    }
    return plain;
}

// -1 if the kernel doesn't tell.
int GetMountId(int file) {
    struct statx status;
    // An older kernel can succeed and leave the bit clear; stx_mnt_id then means nothing.
    if (statx(file, "", AT_EMPTY_PATH, STATX_MNT_ID, &status) == 0 &&
        (status.stx_mask & STATX_MNT_ID) != 0) {
        return static_cast<int>(status.stx_mnt_id);
    }
    // Older kernels.
    std::ifstream info("/proc/self/fdinfo/" + std::to_string(file));
    int id = -1;
    for (std::string key; info >> key;) {
        if (key == "mnt_id:") {
            info >> id;
        }
    }
    return id;
}

bool IsSameFile(int a, int b) {
    struct stat first;
    struct stat second;
    return fstat(a, &first) == 0 && fstat(b, &second) == 0 && first.st_dev == second.st_dev &&
           first.st_ino == second.st_ino;
}

// The slash ends the last component, so that "/a" isn't taken for a parent of "/ab".
std::string WithSlash(const std::string& path) { return path.ends_with('/') ? path : path + "/"; }

// Where the root of `mount` is found by `other`, a mount of the same file system; empty when that
// shows another part of it.
std::string FindBy(const HgfsMount& mount, const HgfsMount& other) {
    if (mount.device != other.device) {
        return "";
    }
    const std::string top = WithSlash(other.root);
    // With root "/data" at "/mnt", `other` shows a mount with root "/data/x" as "/mnt/x".
    return mount.root == other.root      ? other.point
           : mount.root.starts_with(top) ? WithSlash(other.point) + mount.root.substr(top.size())
                                         : "";
}

// Opens the root of `mount` by the mount that shows most of what is above it. That is the same one
// for all places where a directory is seen. Others can cover it, and then the next one counts.
Descriptor OpenSource(const std::vector<HgfsMount>& mounts, const HgfsMount& mount, dev_t device,
                      std::string* path) {
    std::vector<const HgfsMount*> others;
    for (const HgfsMount& other : mounts) {
        if (!FindBy(mount, other).empty()) {
            others.push_back(&other);
        }
    }
    // The shorter the root, the more it shows. `mount` is a candidate too, so one that nothing
    // else shows is found at its own point.
    std::ranges::stable_sort(others, {}, [](const HgfsMount* other) { return other->root.size(); });
    for (const HgfsMount* other : others) {
        *path = FindBy(mount, *other);
        if (HgfsMounts_FindRemote(mounts, *path, device) != nullptr) {
            continue;
        }
        Descriptor source(open(path->c_str(), DIRECTORY_FLAGS));
        // Another number means that something is mounted over this path. `path` keeps the last try
        // on failure, so callers have to look at the descriptor first.
        if (source && GetMountId(source.Get()) == other->id) {
            return source;
        }
    }
    return {};
}

}  // namespace

std::vector<HgfsMount> HgfsMounts_Read() {
    constexpr std::string_view remoteTypes[] = {"nfs", "cifs", "smb", "fuse", "9p", "ceph", "afs"};
    std::vector<HgfsMount> mounts;
    std::ifstream file("/proc/self/mountinfo");
    for (std::string line; std::getline(file, line);) {
        // Number, parent, device, root, mount point, options…, "-", type, source
        std::istringstream fields(line);
        HgfsMount mount = {};
        unsigned major = 0;
        unsigned minor = 0;
        int parent = 0;
        char colon = 0;
        // The number of options varies, so the type is found by the separator. Blanks in paths are
        // escaped and can't be mistaken for it.
        const size_t end = line.find(" - ");
        if (end == std::string::npos || !(fields >> mount.id >> parent >> major >> colon >> minor >>
                                          mount.root >> mount.point)) {
            continue;
        }
        mount.device = makedev(major, minor);
        mount.root = Unescape(mount.root);
        mount.point = Unescape(mount.point);
        const std::string_view type = std::string_view(line).substr(end + 3);
        mount.isRemote =
            std::ranges::any_of(remoteTypes, [&](auto each) { return type.starts_with(each); });
        mounts.push_back(std::move(mount));
    }
    return mounts;
}

// Compares text and opens nothing. The shortest mount point is met first: for "/net/a/b" with
// remote mounts at "/net" and "/net/a" it is "/net". The pointer leads into `mounts` and is good
// as long as that stays unchanged.
const HgfsMount* HgfsMounts_FindRemote(const std::vector<HgfsMount>& mounts,
                                       const std::string& path, dev_t device) {
    const HgfsMount* found = nullptr;
    for (const HgfsMount& mount : mounts) {
        if (mount.isRemote && mount.device != device &&
            WithSlash(path).starts_with(WithSlash(mount.point)) &&
            (found == nullptr || mount.point.size() < found->point.size())) {
            found = &mount;
        }
    }
    return found;
}

std::vector<std::string> HgfsMounts_FindSources(const std::vector<HgfsMount>& mounts,
                                                dev_t device) {
    std::vector<std::string> sources;
    for (const HgfsMount& mount : mounts) {
        std::string path;
        // A root of "/" has nothing above it in its file system. A path equal to the mount point
        // is no second place. A directory that is mounted at two more places gives its source
        // twice.
        if (mount.root != "/" && OpenSource(mounts, mount, device, &path) && path != mount.point) {
            sources.push_back(path);
        }
    }
    return sources;
}

Descriptor HgfsMounts_OpenAbove(int directory) {
    Descriptor above(openat(directory, "..", DIRECTORY_FLAGS));
    const int id = GetMountId(directory);
    // With the same number the step up stayed inside the mount and is the real parent. If the
    // kernel tells no numbers, both are -1 and `above` is taken as it is.
    if (!above || GetMountId(above.Get()) == id) {
        return above;
    }
    const std::vector<HgfsMount> mounts = HgfsMounts_Read();
    const auto mount = std::ranges::find(mounts, id, &HgfsMount::id);
    std::string path;
    const Descriptor source =
        mount == mounts.end() ? Descriptor() : OpenSource(mounts, *mount, mount->device, &path);
    // The path comes from a table that can be out of date by now. If it leads to another
    // directory, its ".." would be the wrong one.
    if (!source || !IsSameFile(source.Get(), directory)) {
        errno = EIO;
        return {};
    }
    return Descriptor(openat(source.Get(), "..", DIRECTORY_FLAGS));
}
