/*
 * Works out which host directories lead to the shares, and from that whether a guest's request to
 * make, move, delete or follow something may go on. Open keeps a Root for each share path in
 * roots_: the directory's descriptor, its id and the lookups passed on the way to it.
 * CheckNewLink, Move and Follow each start with GetFolders, which takes one picture of the shares
 * for the whole request, and pass it to CheckWay and FindFree. CheckDelete looks only at roots_.
 * lock_ guards just that map and isn't held during lookups in the file system, while moveLock_ is
 * held throughout a search and the rename after it.
 */
#include "lib/hgfsServer/hgfsRoots.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <linux/magic.h>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <sys/xattr.h>

#include <algorithm>
#include <fstream>
#include <utility>

#include "lib/file/file.h"
#include "lib/hgfsServer/hgfsMounts.h"
#include "lib/hgfsServer/hgfsName.h"
#include "lib/log/guestLog.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/unicode/unicode.h"

namespace {

using namespace std::string_literals;

// O_PATH gives a descriptor that serves as a start for lookups and needs no right to read the
// directory, but its entries can't be listed through it.
constexpr int DIRECTORY_FLAGS = O_PATH | O_DIRECTORY | O_CLOEXEC;

constexpr char kGuestLinks[] = "user.zorvan.guestLinks";

// Attributes can't be reached by a descriptor of O_PATH itself.
std::string PathOf(int directory) { return "/proc/self/fd/" + std::to_string(directory); }

// With a size of 0 the call only tells how long the value is, so a mark with an empty value counts
// too. Any failure reads as "no mark".
bool HasGuestLinks(int directory) {
    return getxattr(PathOf(directory).c_str(), kGuestLinks, nullptr, 0) >= 0;
}

// One byte is enough, since readlinkat cuts the target short instead of failing. For anything but
// a link it fails.
bool IsLink(int directory, const std::string& name) {
    char start;
    return readlinkat(directory, name.c_str(), &start, sizeof start) >= 0;
}

// The id of a file in a directory, or of the directory itself for "". Nothing for a missing one.
HgfsFileId GetId(int directory, const std::string& name) {
    // AT_EMPTY_PATH lets "" stand for the directory itself. Without AT_SYMLINK_NOFOLLOW a link
    // would get the id of its target, and the ids kept in a way would no longer tell the two
    // apart.
    struct stat status;
    return fstatat(directory, name.c_str(), &status, AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW) == 0
               ? HgfsFileId{status.st_dev, status.st_ino}
               : HgfsFileId{};
}

// Whether the host's file system is somewhere else, or a program, which can stop to answer.
bool IsRemote(int directory) {
    // A volume that can't be asked counts as remote, so GetFolders goes on with what is known of
    // it instead of looking again.
    struct statfs volume;
    return fstatfs(directory, &volume) != 0 || volume.f_type == FUSE_SUPER_MAGIC ||
           File_IsRemote(PathOf(directory));
}

bool IsSameIgnoringCase(const std::string& a, const std::string& b) {
    return Unicode_CompareRange(a, 0, -1, b, 0, -1, UnicodeCase::Ignore) == 0;
}

enum class LinkKind {
    Upwards,      // out of the tree, by ".."
    ToDirectory,  // wherever that is
};

bool IsLinkOfKind(int directory, const std::string& name, std::string_view target, LinkKind kind,
                  int depth) {
    if (kind == LinkKind::ToDirectory) {
        // Without AT_SYMLINK_NOFOLLOW the link is followed, so one whose target is missing isn't
        // of this kind.
        struct stat status;
        return fstatat(directory, name.c_str(), &status, 0) == 0 && S_ISDIR(status.st_mode);
    }
    // The added slashes let ".." match at either end of the target as well. The search goes on at
    // the closing slash, which can open the next match: "../../x" becomes "/../../x/", with
    // matches at 0 and 3.
    const std::string path = "/" + std::string(target) + "/";
    int ups = 0;
    for (size_t at = 0; (at = path.find("/../", at)) != std::string::npos; at += 3) {
        ups++;
    }
    // A link two directories below the top may go up once and is still inside, so there "../x"
    // passes and "../../x" doesn't. At depth 0 and 1 a single ".." already leaves the tree. Names
    // before a ".." don't lower the count: "a/../b" at depth 1 counts as upwards. An absolute
    // target leads to the same place from everywhere, so it doesn't count.
    return ups > std::max(depth - 1, 0) && !target.starts_with('/');
}

// Whether a tree has such a link, or can't be searched. `name` is `depth` directories below its
// top.
bool HasLink(int directory, const std::string& name, LinkKind kind, int depth = 0) {
    constexpr int deepest = 100;  // each needs a descriptor
    char target[PATH_MAX];
    const ssize_t length = readlinkat(directory, name.c_str(), target, sizeof target);
    // A link is judged by itself and not entered, so the search stays in the tree.
    if (length >= 0) {
        return IsLinkOfKind(directory, name, {target, static_cast<size_t>(length)}, kind, depth);
    }
    // Opened for reading, as DIRECTORY_FLAGS wouldn't allow listing the entries.
    const Descriptor below(
        openat(directory, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    // A plain file, or a name that is gone by now, holds no link. Any other failure counts as a
    // link found, and so does a directory at the greatest depth, because what is below it stays
    // unknown.
    if (!below || depth == deepest) {
        return below || (errno != ENOTDIR && errno != ENOENT);
    }
    bool isFound = false;
    // Each entry sets isFound anew, so reading has to stop at the first hit, or the next entry
    // would clear it. "." and ".." are left out, or the search would run in circles or leave the
    // tree.
    const int error = HgfsName_ReadDirectory(below.Get(), [&](const char* each) {
        isFound = strcmp(each, ".") != 0 && strcmp(each, "..") != 0 &&
                  HasLink(below.Get(), each, kind, depth + 1);
        return !isFound;
    });
    return isFound || error != 0;
}

// For what a guest may not move. After EXDEV it copies the tree and deletes the old one: where
// links are followed, it would delete the files in the directories that they lead to.
int ErrorOfRefusedMove(int directory, const std::string& name) {
    // A tree that can't be searched counts as having such a link, so the guest gets EACCES and
    // isn't told to copy.
    return HasLink(directory, name, LinkKind::ToDirectory) ? EACCES : EXDEV;
}

// In the root directory ".." is the root itself, and by that WalkUp knows that it has arrived.
Descriptor OpenParent(int directory) {
    return Descriptor(openat(directory, "..", DIRECTORY_FLAGS));
}

// Calls `visit` for a directory and those above it until it returns true. 0 or an errno value.
template <typename Visit>
int WalkUp(int directory, Descriptor (*openAbove)(int directory), const Visit& visit) {
    constexpr int kMostDirectories = 10'000;  // mounts within one another can make a circle
    Descriptor above;
    HgfsFileId id = GetId(directory, "");
    int count = 0;
    // For /a the ids visited are those of /a and of the root. Then the root's parent has the
    // root's own id, `id` equals `below`, and the loop ends.
    for (HgfsFileId below; id != below;) {
        if (visit(id)) {
            return 0;
        }
        if (++count > kMostDirectories) {
            return ELOOP;
        }
        above = openAbove(above ? above.Get() : directory);
        below = std::exchange(id, above ? GetId(above.Get(), "") : HgfsFileId{});
        // An empty id means that the directory above couldn't be opened or examined. Without this
        // check that would pass for one more directory to visit.
        if (id == HgfsFileId{}) {
            return EIO;
        }
    }
    return 0;
}

int Rename(int fromDirectory, const std::string& from, int toDirectory, const std::string& to,
           bool replaces) {
    // With this flag the kernel checks and renames in one step, and an existing target gives
    // EEXIST.
    const unsigned flags = replaces ? 0 : RENAME_NOREPLACE;
    if (renameat2(fromDirectory, from.c_str(), toDirectory, to.c_str(), flags) == 0) {
        return 0;
    }
    // When replacing, no flag was passed, so the error is final. Otherwise EINVAL can mean an
    // unknown flag or a directory moved into itself, and in the second case the plain renameat
    // below fails with it again.
    if (replaces || (errno != EINVAL && errno != ENOSYS)) {
        return errno;
    }
    // File systems without that flag: the best that can be done is to look first.
    struct stat status;
    // Not following links makes a link with a missing target count as existing.
    if (fstatat(toDirectory, to.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) {
        return EEXIST;
    }
    if (errno != ENOENT) {
        return errno;
    }
    return renameat(fromDirectory, from.c_str(), toDirectory, to.c_str()) == 0 ? 0 : errno;
}

}  // namespace

// Walks the path and notes each lookup: in which directory, which name, and what was there. On
// failure the lookups made so far stay in `way`, which GetFolders relies on, while `directory` and
// `id` stay empty.
int HgfsRoots::Load(const std::string& path, Root* root) {
    const auto step = [&](int directory, const std::string& name, FileWalkKind /*kind*/) {
        root->way.push_back({GetId(directory, ""), name, GetId(directory, name)});
        return 0;
    };
    FileWalkEnd end;
    if (const int error = File_WalkPath(AT_FDCWD, path, step, &end); error != 0) {
        return error;
    }
    // The walk has already resolved the links, so one found here now was put there since, and
    // opening fails instead of following it.
    auto opened = std::make_shared<Descriptor>(
        openat(end.directory.Get(), end.leaf.c_str(), DIRECTORY_FLAGS | O_NOFOLLOW));
    if (!*opened) {
        return errno;
    }
    // Taken from the descriptor and not from the path, so that id and directory belong together
    // even if the path changes meanwhile.
    root->id = GetId(opened->Get(), "");
    root->directory = std::move(opened);
    return 0;
}

// The caller shares ownership, so the Root stays valid after the lock is released, even when Open
// or KeepOnly drops it from the map.
std::shared_ptr<const HgfsRoots::Root> HgfsRoots::Find(const std::string& path) const {
    const ExclLockScope scope(lock_.get());
    const auto found = roots_.find(path);
    return found == roots_.end() ? nullptr : found->second;
}

int HgfsRoots::Open(const std::string& path, HgfsDescriptor* directory) {
    const std::shared_ptr<const Root> known = Find(path);
    // Another directory can have taken its place, or been mounted there.
    struct stat now;
    // This stat can wait for a file server, so it's done without lock_, which would hold up the
    // other requests.
    if (known != nullptr && stat(path.c_str(), &now) == 0 &&
        known->id == HgfsFileId{now.st_dev, now.st_ino}) {
        *directory = known->directory;
        return 0;
    }
    auto root = std::make_shared<Root>();
    const int error = Load(path, root.get());
    root->isRemote = error == 0 && IsRemote(root->directory->Get());
    *directory = root->directory;
    // Two requests can have loaded the same path at once. The later one wins, and the first still
    // has its own descriptor.
    const ExclLockScope scope(lock_.get());
    if (error == 0) {
        roots_[path] = std::move(root);
    } else {
        // A path that can't be opened is forgotten, so GetFolders doesn't go on with an old Root
        // for it. The caller has got a null directory.
        roots_.erase(path);
    }
    return error;
}

// Requests that still use a dropped Root keep it, and its descriptor, until they end.
void HgfsRoots::KeepOnly(const std::vector<std::string>& paths) {
    const ExclLockScope scope(lock_.get());
    std::erase_if(roots_, [&](const auto& each) {
        return std::find(paths.begin(), paths.end(), each.first) == paths.end();
    });
}

std::vector<HgfsRoots::Folder> HgfsRoots::GetFolders(int directory) const {
    const dev_t device = GetId(directory, "").device;
    std::optional<std::vector<HgfsMount>> mounts;
    std::vector<Folder> folders;
    for (const std::string& name : shares_->Names()) {
        std::optional<HgfsShare> share = shares_->Find(name);
        // A share can vanish between Names and Find. An empty path stands for the whole host and
        // counts only if the configuration allows that.
        if (!share || (share->path.empty() && (config_->flags & HGFS_CONFIG_WHOLE_HOST) == 0)) {
            continue;
        }
        const std::string path = share->path.empty() ? "/" : share->path;
        std::shared_ptr<const Root> root = Find(path);
        // Only a known remote share on another device than the request's is taken as it is. On the
        // same device the request depends on that server anyway, and local shares are looked up
        // anew each time.
        if (root == nullptr || !root->isRemote || root->id.device == device) {
            auto now = std::make_shared<Root>();
            const HgfsMount* mount = nullptr;
            if (root == nullptr) {
                // The mounts are read at most once per call, and only when a share isn't known
                // yet.
                mounts = mounts ? std::move(mounts) : HgfsMounts_Read();
                mount = HgfsMounts_FindRemote(*mounts, path, device);
            }
            if (mount == nullptr) {
                (void)Load(path, now.get());  // its way counts as far as there is one
            } else if (const size_t slash = mount->point.rfind('/');
                       Load(mount->point.substr(0, slash + 1), now.get()) == 0) {
                // For a mount at "/mnt/nas", "/mnt/" has been loaded, and the lookup of "nas" in
                // it is added without touching the mount. The exchange also clears `id`, or
                // FindFree would take "/mnt" for the share's directory.
                now->way.push_back(
                    {std::exchange(now->id, {}), mount->point.substr(slash + 1), {}});
            }
            root = std::move(now);
        }
        // A share without a directory is listed as well, since its way still matters to CheckWay.
        folders.push_back({*std::move(share), std::move(root)});
    }
    return folders;
}

// Whether the way has an entry of this name. The host's file system may take "Data" for "data".
bool HgfsRoots::Root::LeadsBy(HgfsFileId parent, const std::string& name, HgfsFileId file) const {
    // If "data" is on the way and a guest says "Data", both have the same id where the host
    // ignores case, so it counts. Where they are two files, the ids differ and it doesn't. Two
    // missing names both have the empty id and match as well.
    return std::ranges::any_of(way, [&](const Lookup& lookup) {
        return lookup.directory == parent &&
               (lookup.name == name ||
                (lookup.found == file && IsSameIgnoringCase(lookup.name, name)));
    });
}

// The name needn't exist. An exact match counts even then, so a guest can't put something where a
// share's missing path would lead.
int HgfsRoots::CheckWay(const std::vector<Folder>& folders, int directory,
                        const std::string& name) {
    const HgfsFileId parent = GetId(directory, "");
    const HgfsFileId file = GetId(directory, name);
    const bool leads = std::ranges::any_of(
        folders, [&](const Folder& folder) { return folder.root->LeadsBy(parent, name, file); });
    return leads ? EACCES : 0;
}

// Where no share follows links, they harm nobody.
bool HgfsRoots::DoesAnyFollow(const std::vector<Folder>& folders) {
    return std::ranges::any_of(folders, [](const Folder& folder) {
        return (folder.share.options & HGFS_SHARE_FOLLOW_SYMLINKS) != 0;
    });
}

// Whether a guest would move a directory that the host has mounted somewhere else too, or one
// around it. Nobody could tell meanwhile what holds that.
int HgfsRoots::CheckSources(int directory, const std::string& name) {
    const HgfsFileId parent = GetId(directory, "");
    const HgfsFileId file = GetId(directory, name);
    for (const std::string& path :
         HgfsMounts_FindSources(HgfsMounts_Read(), GetId(directory, "").device)) {
        Root source;
        // A way holds every directory from the root down, so one around the source is found too.
        // Here a way that breaks off counts for nothing, unlike in GetFolders.
        if (Load(path, &source) == 0 && source.LeadsBy(parent, name, file)) {
            return EACCES;
        }
    }
    return 0;
}

// Walks up from the directory until a share decides. With /srv following links and /srv/b writable
// and not following, /srv/b/x isn't free, because the second walk meets /srv. With /srv writable
// and /srv/a following, /srv/x is free and /srv/a/x isn't. When an error is returned, *isFree is
// false.
int HgfsRoots::FindFree(const std::vector<Folder>& folders, int directory, bool* isFree) {
    *isFree = !DoesAnyFollow(folders);
    if (*isFree) {
        return 0;
    }
    // Several shares can have the same directory, and one of them that follows links is enough.
    const auto isFollowing = [&](HgfsFileId id) {
        return std::ranges::any_of(folders, [&](const Folder& folder) {
            return folder.root->id == id &&
                   (folder.share.options & HGFS_SHARE_FOLLOW_SYMLINKS) != 0;
        });
    };
    int error = 0;
    const int ownError = WalkUp(directory, HgfsMounts_OpenAbove, [&](HgfsFileId id) {
        if (isFollowing(id)) {
            return true;
        }
        for (const Folder& folder : folders) {
            if (folder.root->id != id || !folder.share.mayWrite) {
                continue;
            }
            // The share can lie elsewhere: the host may have mounted the directory twice.
            bool isBelow = false;
            error = WalkUp(folder.root->directory->Get(), OpenParent,
                           [&](HgfsFileId above) { return isBelow = isFollowing(above); });
            *isFree = error == 0 && !isBelow;
            if (*isFree || error != 0) {
                return true;
            }
        }
        // Nothing decided here, so the walk goes on. If it reaches the root that way, the
        // directory isn't free.
        return false;
    });
    return ownError != 0 ? ownError : error;
}

int HgfsRoots::CheckNewLink(int directory, const std::string& name) const {
    const std::vector<Folder> folders = GetFolders(directory);
    int error = CheckWay(folders, directory, name);
    bool isFree = false;
    // Each step runs only if those before it found no error, so the first one is what the guest
    // gets.
    error = error != 0 ? error : FindFree(folders, directory, &isFree);
    return error == 0 && !isFree ? EACCES : error;
}

void HgfsRoots::MarkForLink(int directory) {
    if (HasGuestLinks(directory)) {
        return;
    }
    // errno is saved at once, because the calls that follow can change it. The path read back from
    // /proc is only for the log.
    const int error = setxattr(PathOf(directory).c_str(), kGuestLinks, "", 0, 0) == 0 ? 0 : errno;
    const std::string path = Posix_ReadLink(PathOf(directory)).value_or("?");
    if (error == 0) {
        GUEST_LOG(
            "HGFS: A guest makes links in '%s'. Shares that follow links won't follow any there, "
            "until \"setfattr -x %s DIRECTORY\" allows it again.\n",
            path.c_str(), kGuestLinks);
    } else {
        GUEST_LOG(
            "HGFS: A guest makes links in '%s', and that can't be noted there: %s. Another share "
            "of the directory may follow them.\n",
            path.c_str(), Err_ErrnoToString(error));
    }
}

int HgfsRoots::Move(int fromDirectory, const std::string& from, int toDirectory,
                    const std::string& to, bool replaces) const {
    const std::vector<Folder> folders = GetFolders(fromDirectory);
    int error = CheckWay(folders, fromDirectory, from);
    error = error != 0 ? error : CheckWay(folders, toDirectory, to);
    // The mounts need checking only where some share follows links.
    error = error != 0 || !DoesAnyFollow(folders) ? error : CheckSources(fromDirectory, from);
    bool fromFree = false;
    bool toFree = false;
    error = error != 0 ? error : FindFree(folders, fromDirectory, &fromFree);
    error = error != 0 ? error : FindFree(folders, toDirectory, &toFree);
    if (error != 0) {
        return error;
    }
    // The mark comes before the rename, so that no machine sees the link in an unmarked directory.
    // Only a link moved by itself needs it: directories inside a moved tree bring their own marks
    // along.
    if (fromFree && toFree && IsLink(fromDirectory, from)) {
        MarkForLink(toDirectory);
    }
    if (fromFree) {
        return toFree ? Rename(fromDirectory, from, toDirectory, to, replaces) : EXDEV;
    }
    // Neither kind of directory may pass its links to the other. This way round the tree can hold
    // links of the host, so it is searched before the guest is told to copy.
    if (toFree) {
        return ErrorOfRefusedMove(fromDirectory, from);
    }
    const ExclLockScope scope(moveLock_.get());
    // Within one directory a relative target leads where it did before, so the search is needed
    // only between two.
    const bool isSameDirectory = GetId(fromDirectory, "") == GetId(toDirectory, "");
    return !isSameDirectory && HasLink(fromDirectory, from, LinkKind::Upwards)
               ? ErrorOfRefusedMove(fromDirectory, from)
               : Rename(fromDirectory, from, toDirectory, to, replaces);
}

// What is known of a share on a file server isn't looked up again, so it has to stay right.
int HgfsRoots::CheckDelete(int directory, const std::string& name) const {
    const HgfsFileId parent = GetId(directory, "");
    const HgfsFileId file = GetId(directory, name);
    const ExclLockScope scope(lock_.get());
    // Ways of local shares don't count here, as GetFolders loads those anew for each request.
    const bool leads = std::ranges::any_of(roots_, [&](const auto& each) {
        return each.second->isRemote && each.second->LeadsBy(parent, name, file);
    });
    return leads ? EACCES : 0;
}

int HgfsRoots::Follow(int directory, std::string_view path, FileWalkEnd* end) const {
    const std::vector<Folder> folders = GetFolders(directory);
    // Only links need the walk up, so plain names on the path cost nothing more. If no share
    // follows links any longer, FindFree calls every directory free, and each link is refused.
    const auto step = [&](int parent, const std::string& /*name*/, FileWalkKind kind) {
        bool isFree = false;
        const int error = kind == FileWalkKind::Link ? FindFree(folders, parent, &isFree) : 0;
        return isFree || (kind == FileWalkKind::Link && HasGuestLinks(parent)) ? EACCES : error;
    };
    return File_WalkPath(directory, path, step, end);
}
