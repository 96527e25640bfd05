/*
 * Turns a guest's name into a place on the host: a share, an open directory in it and the last
 * component, the leaf. HgfsServerGetLocalNameInfo does this and ends in HgfsName_OpenParent; later
 * calls start from that directory's descriptor and not from a path, so a rename above it doesn't
 * lead them elsewhere. OpenDirectory deals with links up to the parent, while one at the leaf is
 * left for HgfsName_FindFile, which follows it if the share does.
 */
#include "lib/hgfsServer/hgfsName.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <algorithm>

#include "lib/file/openBelow.h"
#include "lib/hgfsServer/cpName.h"
#include "lib/hgfsServer/hgfsServerInt.h"
#include "lib/unicode/unicode.h"

namespace {

struct CloseDirectory {
    void operator()(DIR* stream) const { closedir(stream); }
};

HgfsNameResult ResultOfError(int error) {
    switch (error) {
        case 0:
            return HgfsNameResult::Complete;
        case ENOENT:
            return HgfsNameResult::Missing;
        case ENOTDIR:
            return HgfsNameResult::NotDirectory;
        case ENAMETOOLONG:
            return HgfsNameResult::TooLong;
        // Other errors, EACCES among them, lose their number here and become EINVAL in
        // HgfsErrorOfName.
        default:
            return HgfsNameResult::Invalid;
    }
}

// Replaces `*path` by where its links lead, which must be inside the share. The share's own path
// comes from its descriptor and has no links.
HgfsNameResult ResolveLinks(int root, std::string* path) {
    char top[PATH_MAX];
    const std::string self = "/proc/self/fd/" + std::to_string(root);
    const ssize_t length = readlink(self.c_str(), top, sizeof top);
    // readlink adds no NUL and cuts a long path silently, so a full buffer may hold a cut one and
    // is refused.
    if (length <= 0 || length == sizeof top) {
        return HgfsNameResult::Invalid;
    }
    std::string prefix(top, static_cast<size_t>(length));
    if (prefix.back() != '/') {
        prefix += '/';
    }
    const std::unique_ptr<char, decltype(&free)> real(realpath((prefix + *path).c_str(), nullptr),
                                                      &free);
    if (real == nullptr) {
        return ResultOfError(errno);
    }
    // The slash makes the comparison end at a component: with the share at "/srv/a", "/srv/ab" is
    // outside and "/srv/a" itself inside. It is taken off again below, so "/srv/a/x/y" leaves
    // "x/y", and the share itself an empty path.
    const std::string whole = std::string(real.get()) + "/";
    if (!whole.starts_with(prefix)) {
        return HgfsNameResult::AccessDenied;
    }
    *path = whole.substr(prefix.size());
    if (!path->empty()) {
        path->pop_back();
    }
    return HgfsNameResult::Complete;
}

// Opens a directory of the share; `*path` is afterwards without links.
HgfsNameResult OpenDirectory(const HgfsPlace& place, std::string* path, Descriptor* directory) {
    const int root = place.root->Get();
    *directory = File_OpenDirectoryBelow(root, *path);
    if (*directory || errno != ELOOP) {
        return ResultOfError(*directory ? 0 : errno);
    }
    if (place.Follows()) {
        // The slash at the end makes the walk enter the last component, so end.directory is that
        // directory itself. HgfsName_FindFile leaves it out and takes a directory and a leaf.
        FileWalkEnd end;
        const int error = place.roots->Follow(root, *path + "/", &end);
        *directory = std::move(end.directory);
        return error == EACCES ? HgfsNameResult::AccessDenied : ResultOfError(error);
    }
    // The resolved path is opened from the share's root by the same call as at first, so a link
    // put there in the meantime is refused again.
    if (const HgfsNameResult result = ResolveLinks(root, path);
        result != HgfsNameResult::Complete) {
        return result;
    }
    *directory = File_OpenDirectoryBelow(root, *path);
    return ResultOfError(*directory ? 0 : errno);
}

bool IsSameIgnoringCase(const std::string& a, std::string_view b) {
    return Unicode_CompareRange(a, 0, -1, b, 0, -1, UnicodeCase::Ignore) == 0;
}

// Gives each component of the path the case that it has on the host. From the first that doesn't
// exist on, the guest's own is kept, in which the file can then be created.
HgfsNameResult RepairCase(HgfsPlace* place) {
    // A name that exists as given is kept, even if others differ from it by case, and spares the
    // scan. The copy leaves `place` unchanged for it.
    HgfsPlace asGiven = *place;
    if (HgfsName_OpenParent(&asGiven) == HgfsNameResult::Complete &&
        HgfsName_Exists(asGiven) == 0) {
        return HgfsNameResult::Complete;
    }
    const std::string wanted = place->path;
    std::string found;
    size_t start = 0;
    while (start < wanted.size()) {
        const size_t end = std::min(wanted.find('/', start), wanted.size());
        const std::string_view component = std::string_view(wanted).substr(start, end - start);
        Descriptor directory;
        // A copy, as OpenDirectory may replace it by where links lead, and `found` has to keep the
        // links' own names.
        std::string resolved = found;
        if (const HgfsNameResult result = OpenDirectory(*place, &resolved, &directory);
            result != HgfsNameResult::Complete) {
            return result;
        }
        const Descriptor readable(openat(directory.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        std::string name;
        // True to go on: the scan stops at the first match, which stays in `name`. Each miss
        // clears it, so it is empty after a scan without a match.
        const auto isOther = [&](const char* each) {
            name = IsSameIgnoringCase(each, component) ? each : "";
            return name.empty();
        };
        const int error = readable ? HgfsName_ReadDirectory(readable.Get(), isOther) : errno;
        if (error != 0) {
            return error == ENOTDIR ? HgfsNameResult::NotDirectory : HgfsNameResult::Invalid;
        }
        found += found.empty() ? "" : "/";
        // With "docs" on the host and nothing like "New" in it, "DOCS/New/x" becomes "docs/New/x".
        if (name.empty()) {
            found += wanted.substr(start);
            break;
        }
        found += name;
        start = end + 1;
    }
    place->path = found;
    return HgfsNameResult::Complete;
}

}  // namespace

int HgfsErrorOfName(HgfsNameResult result) {
    switch (result) {
        case HgfsNameResult::Complete:
            return 0;
        case HgfsNameResult::Missing:
            return ENOENT;
        case HgfsNameResult::AccessDenied:
            return EACCES;
        case HgfsNameResult::TooLong:
            return ENAMETOOLONG;
        case HgfsNameResult::NotDirectory:
            return ENOTDIR;
        default:
            return EINVAL;
    }
}

HgfsNameResult HgfsServerGetLocalNameInfo(HgfsServerState* server, const HgfsFileName& file,
                                          HgfsPlace* place) {
    *place = {};
    if (!Unicode_IsValidUTF8String(file.name)) {
        return HgfsNameResult::Invalid;
    }
    const char* end = file.name.data() + file.name.size();
    const char* next;
    const int length = CPName_GetComponent(file.name.data(), end, &next);
    // An empty first component is the level above the shares, where there is no file to find.
    if (length <= 0) {
        return length < 0 ? HgfsNameResult::Invalid : HgfsNameResult::ShareList;
    }
    std::optional<HgfsShare> share =
        server->shares->Find(file.name.substr(0, static_cast<size_t>(length)));
    if (!share) {
        return HgfsNameResult::Missing;
    }
    place->share = std::move(*share);
    place->roots = &server->roots;
    // A share with no path stands for the whole host, which the configuration has to allow.
    if (place->share.path.empty()) {
        if ((server->config.flags & HGFS_CONFIG_WHOLE_HOST) == 0) {
            return HgfsNameResult::AccessDenied;
        }
        place->share.path = "/";
    }
    const std::string_view rest(next, static_cast<size_t>(end - next));
    const std::optional<std::string> path =
        CPNameEscapeAndConvertFrom(rest, '/', file.name.size() * 2 + 1);
    if (!path) {
        return HgfsNameResult::Invalid;
    }
    if (place->share.path.size() + path->size() >= HGFS_MAX_PATH) {
        return HgfsNameResult::TooLong;
    }
    // Without its leading slash the path is relative to the share's root: "/a/b" becomes "a/b",
    // and an empty one stays empty.
    place->path = path->substr(path->empty() ? 0 : 1);
    if (const int error = server->roots.Open(place->share.path, &place->root); error != 0) {
        return ResultOfError(error);
    }
    const bool hasHostCase = (place->share.options & HGFS_SHARE_HOST_DEFAULT_CASE) != 0;
    if (file.caseType == HGFS_CASE_INSENSITIVE && !hasHostCase) {
        if (const HgfsNameResult result = RepairCase(place); result != HgfsNameResult::Complete) {
            return result;
        }
    }
    return HgfsName_OpenParent(place);
}

HgfsNameResult HgfsName_OpenParent(HgfsPlace* place) {
    // The share has no parent that may be opened, so it is "." in its own directory.
    if (place->IsShare()) {
        place->dir = place->root;
        place->leaf = ".";
        return HgfsNameResult::Complete;
    }
    const size_t slash = place->path.rfind('/');
    std::string parent = slash == std::string::npos ? "" : place->path.substr(0, slash);
    place->leaf = place->path.substr(slash == std::string::npos ? 0 : slash + 1);
    Descriptor directory;
    const HgfsNameResult result = OpenDirectory(*place, &parent, &directory);
    if (result == HgfsNameResult::Complete) {
        place->dir = std::make_shared<Descriptor>(std::move(directory));
        // The parent may have lost its links: "link/x" becomes "real/x" if "link" leads to "real".
        // On failure `dir` and `path` stay as they were.
        place->path = parent.empty() ? place->leaf : parent + "/" + place->leaf;
    }
    return result;
}

int HgfsName_FindFile(const HgfsPlace& place, HgfsFile* file) {
    *file = {place.dir, place.leaf};
    struct stat status;
    // A leaf whose status can't be had is no error here: it may be about to be created, and
    // otherwise the caller's own call on it fails.
    if (!place.Follows() || HgfsName_GetStatus(*file, &status) != 0 || !S_ISLNK(status.st_mode)) {
        return 0;
    }
    FileWalkEnd end;
    const int error = place.roots->Follow(place.dir->Get(), place.leaf, &end);
    *file = {std::make_shared<Descriptor>(std::move(end.directory)), std::move(end.leaf)};
    return error;
}

Descriptor HgfsName_OpenFile(const HgfsPlace& place, int flags, unsigned mode) {
    HgfsFile file = {place.dir, place.leaf};
    // An exclusive create has to fail on a name taken by a link, even a dangling one, so the link
    // isn't followed first.
    const int error = (flags & O_EXCL) != 0 ? 0 : HgfsName_FindFile(place, &file);
    if (error != 0) {
        errno = error;
        return {};
    }
    // O_NOFOLLOW refuses a leaf that is still a link, O_NONBLOCK keeps the open of a FIFO from
    // waiting for its other end, and O_NOCTTY keeps a terminal from becoming the process's own.
    return Descriptor(openat(file.dir->Get(), file.leaf.c_str(),
                             flags | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, mode));
}

int HgfsName_GetStatus(const HgfsFile& file, struct stat* status) {
    return fstatat(file.dir->Get(), file.leaf.c_str(), status, AT_SYMLINK_NOFOLLOW) == 0 ? 0
                                                                                         : errno;
}

int HgfsName_Exists(const HgfsPlace& place) {
    // The result is an errno, so 0 means that it exists. A link counts by itself, even if it leads
    // nowhere.
    struct stat status;
    return HgfsName_GetStatus({place.dir, place.leaf}, &status);
}

int HgfsName_ReadDirectory(int directory, const std::function<bool(const char* name)>& take) {
    // fdopendir takes over what it is given, so it gets a duplicate and the caller keeps
    // `directory`.
    Descriptor own(fcntl(directory, F_DUPFD_CLOEXEC, 0));
    const std::unique_ptr<DIR, CloseDirectory> stream(own ? fdopendir(own.Get()) : nullptr);
    if (stream == nullptr) {
        return errno;
    }
    // From here on closedir closes the duplicate; without this it would be closed twice.
    own.Take();
    // The duplicate shares its position with `directory`, which may have been read before.
    rewinddir(stream.get());
    // readdir returns null at the end as well as on failure and sets errno just for the latter, so
    // it is cleared before each call; `take` may have changed it.
    errno = 0;
    while (const dirent* entry = readdir(stream.get())) {
        if (Unicode_IsValidUTF8String(entry->d_name) && !take(entry->d_name)) {
            return 0;
        }
        errno = 0;
    }
    return errno;
}
