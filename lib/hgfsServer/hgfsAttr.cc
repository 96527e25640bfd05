// Attributes of files.
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <time.h>

#include <algorithm>

#include "lib/file/sizeLimit.h"
#include "lib/hgfsServer/hgfsServerInt.h"

namespace {

constexpr uint64_t HOST_ATTRS = 0xFBFF;  // all but the flags and what this process may do
constexpr uint8_t MAY_READ = 4;
constexpr uint8_t MAY_WRITE = 2;
constexpr uint8_t MAY_EXECUTE = 1;

// Works from the status alone, without the limits of the share; the callers apply those.
HgfsAttr AttrOfStatus(const struct stat& status, const HgfsPlace& place) {
    constexpr uint64_t blockSize = 512;
    HgfsAttr attr;
    attr.mask = HOST_ATTRS;
    attr.type = S_ISDIR(status.st_mode)   ? HGFS_TYPE_DIRECTORY
                : S_ISLNK(status.st_mode) ? HGFS_TYPE_SYMLINK
                                          : HGFS_TYPE_REGULAR;
    attr.size = static_cast<uint64_t>(status.st_size);
    // st_blocks counts units of 512 bytes, whatever block size the file system has.
    attr.allocationSize = static_cast<uint64_t>(status.st_blocks) * blockSize;
    // struct stat has no time of creation, so the write time stands in for it.
    attr.creationTime = attr.writeTime = HgfsTimeToWire(status.st_mtim);
    attr.accessTime = HgfsTimeToWire(status.st_atim);
    attr.changeTime = HgfsTimeToWire(status.st_ctim);
    // Entry 0 holds the set-ID and sticky bits, then come owner, group and others: mode 04755
    // gives 4, 7, 5, 5.
    for (size_t i = 0; i < attr.perms.size(); i++) {
        attr.perms[i] = static_cast<uint8_t>(status.st_mode >> (9 - 3 * i) & 7);
    }
    attr.userId = status.st_uid;
    attr.groupId = status.st_gid;
    attr.fileId = status.st_ino;
    attr.volumeId = static_cast<uint32_t>(status.st_dev);
    // A share itself is judged by the last component of its directory on the host. Without a slash
    // rfind gives npos, which plus 1 is 0, so the whole path is the name.
    const std::string_view path = place.IsShare() ? place.share.path : place.path;
    const std::string_view name = path.substr(path.rfind('/') + 1);
    if (name.starts_with('.') && name != "." && name != "..") {
        attr.flags |= HGFS_FLAG_HIDDEN_BY_NAME;
        attr.mask |= HGFS_ATTR_FLAGS;
    }
    if (S_ISFIFO(status.st_mode) || S_ISSOCK(status.st_mode)) {
        attr.flags |= HGFS_FLAG_NOT_SEEKABLE;
    }
    return attr;
}

// Asks for the effective user, under whom files are really opened, and for a link itself, not its
// target.
bool MayAccess(const HgfsFile& file, int how) {
    constexpr int flags = AT_EACCESS | AT_SYMLINK_NOFOLLOW;
    return faccessat(file.dir->Get(), file.leaf.c_str(), how, flags) == 0;
}

// The target of the link at the place, with NULs between its components.
std::string TargetOf(const HgfsPlace& place) {
    std::string target(HGFS_MAX_PATH, '\0');
    const ssize_t length =
        readlinkat(place.dir->Get(), place.leaf.c_str(), target.data(), target.size());
    // A link that can't be read gives an empty target and no error.
    target.resize(length < 0 ? 0 : static_cast<size_t>(length));
    std::replace(target.begin(), target.end(), '/', '\0');
    return target;
}

// The status comes from the descriptor; the place of the node supplies only the name and the
// rights of the share.
int AttrOfHandle(HgfsRequest* request, uint32_t handle, HgfsAttr* attr) {
    HgfsDescriptor file;
    HgfsNode node;
    if (const int error = request->server->nodes.Open(request->session, handle,
                                                      HgfsAppend::AsOpened, &file, &node);
        error != 0) {
        return error;
    }
    struct stat status;
    if (fstat(file->Get(), &status) != 0) {
        return errno;
    }
    *attr = AttrOfStatus(status, node.place);
    // A share without write access shows no write bits: 0644 is reported as 0444. Entry 0 is
    // passed over, because there the same bit means set-group-ID.
    if (!node.place.share.mayWrite) {
        std::for_each(attr->perms.begin() + 1, attr->perms.end(),
                      [](uint8_t& bits) { bits &= static_cast<uint8_t>(~MAY_WRITE); });
    }
    return 0;
}

// `target` is filled for links only and otherwise left as it was.
int AttrOfName(HgfsRequest* request, const HgfsFileName& file, HgfsAttr* attr,
               std::string* target) {
    HgfsPlace place;
    const HgfsNameResult result = HgfsServerGetLocalNameInfo(request->server, file, &place);
    // The list of shares is no directory on the host, so its attributes are made up.
    if (result == HgfsNameResult::ShareList) {
        *attr = HgfsAttrOfShareList();
        return 0;
    }
    int error = HgfsErrorOfName(result);
    if (error == 0) {
        error = HgfsAttrOfPlace(place, HgfsAccessBits::Yes, attr);
    }
    if (error != 0) {
        // A share whose directory is gone is no missing file, which the guest would then create.
        const bool isShare = !place.share.name.empty() && place.IsShare();
        return error == ENOENT && isShare ? EIO : error;
    }
    if (attr->type == HGFS_TYPE_SYMLINK) {
        *target = TargetOf(place);
    }
    // The right to read is checked last, so a missing file is reported as missing even on a share
    // that may not be read. The caller drops the attributes when there is an error.
    return place.share.mayRead ? 0 : EACCES;
}

// Without a time from the guest the kernel sets its own present time. A wire time that can't be
// converted becomes the start of 1970.
timespec TimeToSet(uint64_t wanted, bool isGuestTime) {
    if (!isGuestTime) {
        return {0, UTIME_NOW};
    }
    return HgfsTimeFromWire(wanted).value_or(timespec{0, 0});
}

// A descriptor opened with O_PATH can't be used for ftruncate or fchmod, so SetAttr goes through
// the link in /proc for those files.
enum class FileKind { Open, Path };  // opened for use, or as a place alone

// All steps are tried; the last error is the result.
int SetAttr(int file, FileKind kind, const HgfsSetAttrRequest& request, bool hostTime) {
    const HgfsAttr& attr = request.attr;
    struct stat status;
    if (fstat(file, &status) != 0) {
        return errno;
    }
    if (S_ISLNK(status.st_mode)) {
        return EINVAL;
    }
    // Leads to this very file, whatever has become of its name.
    const std::string self = "/proc/self/fd/" + std::to_string(file);
    int error = 0;
    // A step that succeeds keeps the error of an earlier one. errno is read right after the call,
    // before another can change it.
    const auto note = [&error](int result) { error = result == 0 ? error : errno; };

    if ((attr.mask & (HGFS_ATTR_USER_ID | HGFS_ATTR_GROUP_ID)) != 0) {
        // All bits set tells chown to leave that id alone, so the guest can change the user or the
        // group by itself. The empty path makes the call act on the descriptor.
        const uid_t user = (attr.mask & HGFS_ATTR_USER_ID) != 0 ? attr.userId : ~uid_t{0};
        const gid_t group = (attr.mask & HGFS_ATTR_GROUP_ID) != 0 ? attr.groupId : ~gid_t{0};
        note(fchownat(file, "", user, group, AT_EMPTY_PATH));
    }
    constexpr uint64_t perms = HGFS_ATTR_SPECIAL_PERMS | HGFS_ATTR_OWNER_PERMS |
                               HGFS_ATTR_GROUP_PERMS | HGFS_ATTR_OTHER_PERMS;
    if ((attr.mask & perms) != 0) {
        std::array<uint8_t, 4> wanted = attr.perms;
        for (size_t i = 0; i < wanted.size(); i++) {
            // Classes the guest didn't send keep their present bits: with mode 0640 and only the
            // owner's bits sent as 7, the result is 0740. The shift relies on the four mask bits
            // being neighbours, in the order of `perms`.
            if ((attr.mask & HGFS_ATTR_SPECIAL_PERMS << i) == 0) {
                wanted[i] = static_cast<uint8_t>(status.st_mode >> (9 - 3 * i) & 7);
            }
        }
        // Harmless on a directory, whose new files get its group by it.
        const mode_t groupId =
            S_ISDIR(status.st_mode) && (wanted[0] & 2) != 0 ? mode_t{S_ISGID} : mode_t{0};
        note(chmod(self.c_str(),
                   groupId | HgfsModeOfPerms(wanted, perms, HGFS_ATTR_SPECIAL_PERMS, 0)));
    }
    if ((attr.mask & HGFS_ATTR_SIZE) != 0) {
        const auto size = static_cast<off_t>(attr.size);
        // A size that isn't allowed leaves the file as it is, but the steps after this one still
        // run.
        if (!File_SizeIsAllowed(attr.size)) {
            error = EFBIG;
        } else {
            note(kind == FileKind::Open ? ftruncate(file, size) : truncate(self.c_str(), size));
        }
    }
    if ((attr.mask & HGFS_ATTR_FLAGS) != 0) {
        error = 0;  // this host has none; guests take a failure for one of the whole request
    }
    // Times come last, because changing the size sets the write time anew. UTIME_OMIT keeps the
    // one that wasn't asked for.
    if ((attr.mask & (HGFS_ATTR_ACCESS_TIME | HGFS_ATTR_WRITE_TIME)) != 0) {
        timespec times[] = {{0, UTIME_OMIT}, {0, UTIME_OMIT}};
        if ((attr.mask & HGFS_ATTR_ACCESS_TIME) != 0) {
            // The guest's value counts only when its hint is set and the configuration doesn't
            // demand host time; in the other cases the present time is set.
            const bool isGuestTime = (request.hints & HGFS_ATTR_HINT_SET_ACCESS_TIME) != 0;
            times[0] = TimeToSet(attr.accessTime, isGuestTime && !hostTime);
        }
        if ((attr.mask & HGFS_ATTR_WRITE_TIME) != 0) {
            const bool isGuestTime = (request.hints & HGFS_ATTR_HINT_SET_WRITE_TIME) != 0;
            times[1] = TimeToSet(attr.writeTime, isGuestTime && !hostTime);
        }
        note(utimensat(AT_FDCWD, self.c_str(), times, 0));
    }
    return error;
}

}  // namespace

HgfsAttr HgfsAttrOfShareList() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    HgfsAttr attr;
    // The flag is a single bit, so one less sets all the bits below it.
    attr.mask = HGFS_ATTR_FLAGS - 1;  // all before the flags
    attr.type = HGFS_TYPE_DIRECTORY;
    attr.size = 4192;
    // Taken anew on each call, so the list looks freshly changed every time.
    attr.creationTime = attr.accessTime = attr.writeTime = attr.changeTime = HgfsTimeToWire(now);
    // Everyone may list and enter, and nobody may write.
    attr.perms = {0, MAY_READ | MAY_EXECUTE, MAY_READ | MAY_EXECUTE, MAY_READ | MAY_EXECUTE};
    return attr;
}

// The first error wins, and `attr` is written only when both steps succeed.
int HgfsAttrOfPlace(const HgfsPlace& place, HgfsAccessBits access, HgfsAttr* attr) {
    HgfsFile file;
    struct stat status;
    int error = HgfsName_FindFile(place, &file);
    error = error != 0 ? error : HgfsName_GetStatus(file, &status);
    if (error != 0) {
        return error;
    }
    *attr = AttrOfStatus(status, place);
    if (access == HgfsAccessBits::Yes && attr->type != HGFS_TYPE_SYMLINK) {
        // What the guest may write depends on the share as well as on the file, so a share without
        // write access removes the bit even where this process could write.
        const bool mayWrite = place.share.mayWrite && MayAccess(file, W_OK);
        attr->effectivePerms = (MayAccess(file, R_OK) ? MAY_READ : 0u) |
                               (mayWrite ? MAY_WRITE : 0u) |
                               (MayAccess(file, X_OK) ? MAY_EXECUTE : 0u);
        attr->mask |= HGFS_ATTR_EFFECTIVE_PERMS;
    }
    return 0;
}

// A handle and a name lead to the same attributes by different ways. The reply is begun only once
// they are known, so an error leaves no half-written one.
int HgfsServerGetattr(HgfsRequest* request) {
    const std::optional<HgfsNameRequest> wanted = HgfsUnpackGetAttr(request->header);
    if (!wanted) {
        return EPROTO;
    }
    HgfsAttr attr;
    // Stays empty for a handle and for whatever is no link; the newer reply forms send it even
    // then, and the first form has no place for it.
    std::string target;
    const int error = wanted->file.byHandle ? AttrOfHandle(request, wanted->file.handle, &attr)
                                            : AttrOfName(request, wanted->file, &attr, &target);
    if (error != 0) {
        return error;
    }
    HgfsWriter writer = request->Reply();
    if (request->header.operation == HGFS_OP_GETATTR) {
        writer.AttrV1(attr);
    } else if (request->IsOld()) {
        writer.AttrV2(attr).ShortName(target);
    } else {
        writer.AttrV2(attr).Zeros(sizeof(uint64_t)).LongName({.name = target});
    }
    return 0;
}

int HgfsServerSetattr(HgfsRequest* request) {
    const std::optional<HgfsSetAttrRequest> wanted = HgfsUnpackSetAttr(request->header);
    if (!wanted) {
        return EPROTO;
    }
    const bool hostTime = (request->server->config.flags & HGFS_CONFIG_HOST_TIME) != 0;
    int error;
    if (wanted->file.byHandle) {
        // The node is looked up before it is opened, so that a share without write access is
        // refused before the file is touched. An unknown handle gives EBADF.
        const std::optional<HgfsNode> known =
            request->server->nodes.Find(request->session, wanted->file.handle);
        if (!known || !known->place.share.mayWrite) {
            return known ? EACCES : EBADF;
        }
        HgfsDescriptor file;
        HgfsNode node;
        error = request->server->nodes.Open(request->session, wanted->file.handle,
                                            HgfsAppend::AsOpened, &file, &node);
        error = error != 0 ? error : SetAttr(file->Get(), FileKind::Open, *wanted, hostTime);
    } else {
        HgfsPlace place;
        const HgfsNameResult result =
            HgfsServerGetLocalNameInfo(request->server, wanted->file, &place);
        if (result != HgfsNameResult::Complete) {
            return HgfsErrorOfName(result);
        }
        if (!place.share.mayWrite) {
            return EACCES;
        }
        // O_PATH needs no right to read or write the file, so even one with mode 0 can get a new
        // mode.
        const Descriptor file = HgfsName_OpenFile(place, O_PATH);
        error = file ? SetAttr(file.Get(), FileKind::Path, *wanted, hostTime) : errno;
    }
    return error != 0 ? error : request->Done();
}
