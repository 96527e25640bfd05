// Creating, deleting and renaming, links, and the space on volumes.
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>

#include "lib/hgfsServer/hgfsServerInt.h"

namespace {

// Operations that a share's rights forbid still tell whether there is a file.
int ErrorOfCreating(const HgfsPlace& place) {
    const int missing = HgfsName_Exists(place);
    if (missing == 0) {
        return EEXIST;
    }
    // A free name is what creating needs, so only the missing right stands in the way: EACCES.
    // Other errors, such as ENOTDIR, pass through.
    return missing == ENOENT ? EACCES : missing;
}

// The mirror image of ErrorOfCreating: a file that is there gives EACCES, and a missing one keeps
// its ENOENT.
int ErrorOfChanging(const HgfsPlace& place) {
    const int missing = HgfsName_Exists(place);
    return missing == 0 ? EACCES : missing;
}

int PlaceOfHandle(HgfsRequest* request, uint32_t handle, HgfsPlace* place) {
    const std::optional<HgfsNode> node = request->server->nodes.Find(request->session, handle);
    if (!node) {
        return EBADF;
    }
    *place = node->place;
    // HgfsNodes::Add drops the parent's descriptor from the stored place, so `dir` and `leaf` have
    // to be set anew before anything below uses them.
    if (const int error = HgfsErrorOfName(HgfsName_OpenParent(place)); error != 0) {
        return error;
    }
    // Somebody can have put another file there, which isn't the one that the guest means.
    HgfsFile file;
    struct stat status;
    int error = HgfsName_FindFile(*place, &file);
    error = error != 0 ? error : HgfsName_GetStatus(file, &status);
    if (error != 0) {
        return error;
    }
    // Example: the handle was opened on inode 12, then the file was deleted and another made under
    // its name as inode 15. The numbers differ, so the handle's own file counts as missing.
    return status.st_dev == node->device && status.st_ino == node->inode ? 0 : ENOENT;
}

int PlaceOfFile(HgfsRequest* request, const HgfsFileName& file, HgfsPlace* place) {
    return file.byHandle
               ? PlaceOfHandle(request, file.handle, place)
               : HgfsErrorOfName(HgfsServerGetLocalNameInfo(request->server, file, place));
}

int Delete(HgfsRequest* request, int flags) {
    const std::optional<HgfsNameRequest> wanted = HgfsUnpackDelete(request->header);
    if (!wanted) {
        return EPROTO;
    }
    HgfsPlace place;
    if (const int error = PlaceOfFile(request, wanted->file, &place); error != 0) {
        return error;
    }
    if (place.IsShare() && flags == AT_REMOVEDIR) {
        return EACCES;
    }
    if (!place.MayChange()) {
        // PlaceOfHandle has just found the file of a handle, so EPERM needs no further look. For a
        // name it still has to be told whether there is a file.
        return wanted->file.byHandle ? EPERM : ErrorOfChanging(place);
    }
    const int directory = place.dir->Get();
    if (const int error = place.roots->CheckDelete(directory, place.leaf); error != 0) {
        return error;
    }
    return unlinkat(directory, place.leaf.c_str(), flags) == 0 ? request->Done() : errno;
}

struct Space {
    uint64_t free = 0;
    uint64_t total = 0;
};

// O_PATH needs no right to read the file and is enough for fstatvfs. Blocks count in units of
// f_frsize: 1,000 available ones of 4,096 bytes make 4,096,000 bytes free.
bool MeasureVolume(const HgfsPlace& place, Space* space) {
    struct statvfs volume;
    const Descriptor file = HgfsName_OpenFile(place, O_PATH);
    if (!file || fstatvfs(file.Get(), &volume) != 0) {
        return false;
    }
    *space = {volume.f_bavail * volume.f_frsize, volume.f_blocks * volume.f_frsize};
    return true;
}

// The list of shares has the space of the share with the least, or the most.
int MeasureShares(HgfsServerState* server, Space* space) {
    const bool wantsLeast = (server->config.flags & HGFS_CONFIG_LEAST_SPACE) != 0;
    bool isMeasured = false;
    int firstError = 0;
    for (const std::string& name : server->shares->Names()) {
        HgfsPlace place;
        int error = HgfsErrorOfName(HgfsServerGetLocalNameInfo(server, {.name = name}, &place));
        if (error == 0 && !place.share.mayRead) {
            error = EACCES;
        }
        Space each;
        if (error == 0 && !MeasureVolume(place, &each)) {
            error = EIO;
        }
        // A share that can't be measured is left out. The first such error is returned when no
        // share could be measured; without any shares the result is 0 and `space` stays as it was.
        if (error != 0) {
            firstError = firstError == 0 ? error : firstError;
            continue;
        }
        // The first share measured is taken as it is, since nothing would be less than the 0 that
        // `space` starts with. Example: 30, 10 and 20 free give 10 with the flag and 30 without.
        // The total comes from the same share.
        if (!isMeasured || (wantsLeast ? each.free < space->free : each.free > space->free)) {
            *space = each;
        }
        isMeasured = true;
    }
    return isMeasured ? 0 : firstError;
}

}  // namespace

int HgfsServerCreateDir(HgfsRequest* request) {
    const std::optional<HgfsCreateDirRequest> wanted = HgfsUnpackCreateDir(request->header);
    if (!wanted) {
        return EPROTO;
    }
    HgfsPlace place;
    const HgfsNameResult result = HgfsServerGetLocalNameInfo(request->server, wanted->file, &place);
    if (result != HgfsNameResult::Complete) {
        // Components are separated by NUL, so a name without one is a share alone, which can't be
        // made this way. When missing, `docs` gives EACCES, but `docs\0new\0sub` gives ENOENT.
        const bool isShare = wanted->file.name.find('\0') == std::string_view::npos;
        return result == HgfsNameResult::Missing && isShare ? EACCES : HgfsErrorOfName(result);
    }
    if (place.IsShare()) {
        return EEXIST;
    }
    if (!place.share.mayWrite) {
        return ErrorOfCreating(place);
    }
    constexpr unsigned all = 7;
    const unsigned mode =
        HgfsModeOfPerms(wanted->perms, wanted->mask, HGFS_CREATE_DIR_HAS_SPECIAL_PERMS, all);
    // The lookup succeeds whether or not the last component exists; mkdirat settles that with
    // EEXIST. The umask of the process still comes off `mode`.
    return mkdirat(place.dir->Get(), place.leaf.c_str(), mode) == 0 ? request->Done() : errno;
}

int HgfsServerDeleteFile(HgfsRequest* request) { return Delete(request, 0); }

int HgfsServerDeleteDir(HgfsRequest* request) { return Delete(request, AT_REMOVEDIR); }

int HgfsServerRename(HgfsRequest* request) {
    const std::optional<HgfsTwoNamesRequest> wanted = HgfsUnpackRename(request->header);
    if (!wanted) {
        return EPROTO;
    }
    HgfsPlace from;
    if (const int error = PlaceOfFile(request, wanted->from, &from); error != 0) {
        return error;
    }
    if (from.IsShare()) {
        return EACCES;
    }
    if (!from.MayChange()) {
        return ErrorOfChanging(from);
    }
    HgfsPlace to;
    if (const int error = PlaceOfFile(request, wanted->to, &to); error != 0) {
        return error;
    }
    if (to.IsShare()) {
        return EACCES;
    }
    if (!to.MayChange()) {
        const int error = ErrorOfChanging(to);
        // A missing target is normal for a rename. ENOENT would read as if the source were gone,
        // so the guest hears of the missing right instead.
        return error == ENOENT ? EACCES : error;
    }
    const bool replaces = (wanted->hints & HGFS_RENAME_HINT_NO_REPLACE) == 0;
    if (const int error =
            from.roots->Move(from.dir->Get(), from.leaf, to.dir->Get(), to.leaf, replaces);
        error != 0) {
        return error;
    }
    // Open handles keep the path of their file, so they have to follow a rename that succeeded.
    // Otherwise PlaceOfHandle and HgfsNodes::Open would look at the old path and answer ENOENT.
    request->server->nodes.Move(from, to);
    return request->Done();
}

// `from` is the name of the new link, `to` the text that goes into it. The target isn't looked up
// here, so it may be missing.
int HgfsServerCreateSymlink(HgfsRequest* request) {
    const std::optional<HgfsTwoNamesRequest> wanted = HgfsUnpackCreateSymlink(request->header);
    if (!wanted) {
        return EPROTO;
    }
    if (wanted->from.byHandle || wanted->to.byHandle) {
        return EINVAL;
    }
    HgfsPlace place;
    if (const int error = PlaceOfFile(request, wanted->from, &place); error != 0) {
        return error;
    }
    if (!place.share.mayWrite) {
        return ErrorOfCreating(place);
    }
    // The guest could make a link to any file and have it followed.
    const int directory = place.dir->Get();
    const int refused = place.Follows() ? EACCES : place.roots->CheckNewLink(directory, place.leaf);
    if (refused != 0) {
        return refused;
    }
    std::string target(wanted->to.name);
    if (target.size() >= HGFS_MAX_PATH) {
        return ENAMETOOLONG;
    }
    // symlinkat reads up to the first NUL, so `a\0b` would become a link to `a`; with the
    // separator replaced it leads to `a/b`.
    std::replace(target.begin(), target.end(), '\0', '/');
    HgfsRoots::MarkForLink(directory);
    return symlinkat(target.c_str(), directory, place.leaf.c_str()) == 0 ? request->Done() : errno;
}

int HgfsServerQueryVolume(HgfsRequest* request) {
    const std::optional<HgfsNameRequest> wanted = HgfsUnpackQueryVolume(request->header);
    if (!wanted || wanted->file.byHandle) {
        return wanted ? EINVAL : EPROTO;
    }
    HgfsPlace place;
    const HgfsNameResult result = HgfsServerGetLocalNameInfo(request->server, wanted->file, &place);
    Space space;
    int error = HgfsErrorOfName(result);
    if (result == HgfsNameResult::ShareList) {
        error = MeasureShares(request->server, &space);
    } else if (result == HgfsNameResult::Complete && !MeasureVolume(place, &space)) {
        error = EIO;
    }
    if (error != 0) {
        return error;
    }
    HgfsWriter writer = request->Reply();
    // An old request gets 16 bytes, free before total; others get 8 zero bytes more.
    writer.Put(space.free).Put(space.total).Zeros(request->IsOld() ? 0 : sizeof(uint64_t));
    return 0;
}
