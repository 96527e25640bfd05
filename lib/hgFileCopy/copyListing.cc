// What there is to copy. A directory has two entries, one before its contents and one after them.
#include <sys/stat.h>

#include "lib/file/file.h"
#include "lib/hgFileCopy/copyMessages.h"
#include "lib/hgFileCopy/hgFileCopyInt.h"
#include "lib/hgfsServer/cpName.h"
#include "lib/hgfsServer/hgfsEscape.h"
#include "lib/log/log.h"

namespace {

// The host's type for the guest; nothing for devices and the like.
std::optional<HgfsFileType> TypeOfMode(mode_t mode) {
    switch (mode & S_IFMT) {
        case S_IFREG:
            return HGFS_TYPE_REGULAR;
        case S_IFDIR:
            return HGFS_TYPE_DIRECTORY;
        case S_IFLNK:
            return HGFS_TYPE_SYMLINK;
        default:
            return std::nullopt;
    }
}

}  // namespace

// Turns a name from the guest into one component of a host path, or nothing. "." and ".." would
// lead to another directory, and a zero byte would end the path early in system calls.
std::optional<std::string> HGFileCopyLocalName(const std::string& component) {
    const bool isName = !component.empty() && component != "." && component != ".." &&
                        component.find('\0') == std::string::npos;
    return isName ? HgfsEscape_Apply(component) : std::nullopt;
}

// Both listings add their entries through this function, so the limits on names and on the whole
// listing hold for either direction. Names must be shorter than HGFS_MAX_PATH, not equal to it.
uint32_t HGFileCopyState::AddFileInfo(const HGFileCopyFileInfo& info) {
    if (info.remoteName.size() >= HGFS_MAX_PATH) {
        return Fail(HGFS_STATUS_INVALID_NAME, MSG_NAME_TOO_LONG_REMOTE);
    }
    if (info.localPath.size() >= HGFS_MAX_PATH) {
        return Fail(HGFS_STATUS_INVALID_NAME, MSG_NAME_TOO_LONG_LOCAL);
    }
    // A running estimate of the memory for all entries. A directory counts twice, once for each of
    // its entries.
    listingSize += sizeof info + info.remoteName.size() + info.localPath.size();
    if (listingSize > HGFILECOPY_MAX_LISTING) {
        Log("%s: there are too many files\n", "HGFileCopy");
        return HGFS_STATUS_GENERIC_ERROR;
    }
    // The size of a directory is not data to copy and would keep the progress from reaching its
    // total.
    if (info.attr.type != HGFS_TYPE_DIRECTORY) {
        progress.AddTotal(info.attr.size);
    }
    entries.push_back(info);
    return 0;
}

// Walks a host tree depth first. Each call adds its own entry, then those of its children, then
// the closing entry, and the first error ends the walk.
CopyStep HGFileCopyState::ListLocal(std::string localPath, std::string remoteName) {
    struct stat status;
    // lstat does not follow links. Otherwise a link to a parent directory would make the walk
    // endless.
    const bool isThere = lstat(localPath.c_str(), &status) == 0;
    const std::optional<HgfsFileType> type = isThere ? TypeOfMode(status.st_mode) : std::nullopt;
    if (!type) {
        Log("%s: Cannot determine %s file type\n", "HGFileCopy", localPath.c_str());
        co_return Fail(isThere ? HGFS_STATUS_ACCESS_DENIED : HGFS_STATUS_NO_SUCH_FILE_OR_DIR,
                       MSG_NO_GET_TYPE);
    }
    HGFileCopyFileInfo info = {.localPath = localPath, .remoteName = remoteName};
    info.attr.type = *type;
    info.attr.size = static_cast<uint64_t>(status.st_size);
    uint32_t result = AddFileInfo(info);
    if (result != 0 || *type != HGFS_TYPE_DIRECTORY) {
        co_return result;
    }
    const std::optional<std::vector<std::string>> names = File_ListDirectory(localPath);
    if (!names) {
        co_return Fail(HGFS_STATUS_ACCESS_DENIED, MSG_NO_SCAN_DIR);
    }
    for (const std::string& name : *names) {
        const std::string localChild = localPath + "/" + name;
        // A device or socket inside a directory is left out and counted, while one named as the
        // source itself is an error above. If lstat fails here, the child is not left out:
        // ListLocal tries again and reports it. `status` can be reused because `info` already
        // holds what it needs.
        if (lstat(localChild.c_str(), &status) == 0 && !TypeOfMode(status.st_mode)) {
            Log("%s: Left out %s, which is no file\n", "HGFileCopy", localChild.c_str());
            // Keeps the name of the first one left out; later ones only raise the count.
            leftOutName = leftOut++ == 0 ? name : leftOutName;
            continue;
        }
        std::string remoteChild = remoteName;
        // Components of a remote name are separated by a zero byte, added as a character because a
        // string literal would end there. "dir" and "a" become dir\0a.
        remoteChild += '\0';
        remoteChild += CPName_FromPosixPath(name);
        result = co_await ListLocal(localChild, remoteChild);
        if (result != 0) {
            co_return result;
        }
    }
    info.isClosing = true;
    co_return AddFileInfo(info);
}

// Lists what the caller named. Its attributes need a request of their own; those of entries
// further down come with the directory search.
CopyStep HGFileCopyState::ListRemote(std::string remoteName, std::string localPath) {
    HGFileCopyFileInfo info = {.localPath = localPath, .remoteName = remoteName};
    uint32_t status = co_await GetGuestFileAttr(remoteName, &info.attr, &info.linkTarget);
    if (status != 0) {
        Log("%s: Error getattr [%s] file attr (%d)\n", "HGFileCopyFinishedGetFileAttrCB",
            CPName_DebugString(remoteName).c_str(), static_cast<int>(status));
        // GetGuestFileAttr may have set a more exact message, as for a link target that is too
        // long. Calling Fail again would replace it.
        co_return message_ != nullptr ? status : Fail(status, MSG_NO_GUEST_GET_ATTR);
    }
    // Override touches neither type nor size, so the checks below still judge what the guest sent.
    if (kind == HGFileCopyOpType::GetWithAttr) {
        Override(&info.attr);
    }
    if (info.attr.type > HGFS_TYPE_SYMLINK) {
        co_return HGFS_STATUS_GENERIC_ERROR;
    }
    if (kind == HGFileCopyOpType::ReaderFromGuest && info.attr.type != HGFS_TYPE_REGULAR) {
        Log("%s: Remote file [%s] is no regular file: not supported.\n",
            "HGFileCopyFinishedGetFileAttrCB", CPName_DebugString(remoteName).c_str());
        co_return HGFS_STATUS_OPERATION_NOT_SUPPORTED;
    }
    // AddFileInfo adds the size to the progress total, so a file without one can't be listed.
    if (info.attr.type != HGFS_TYPE_DIRECTORY && (info.attr.mask & HGFS_ATTR_SIZE) == 0) {
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    status = AddFileInfo(info);
    if (status != 0 || info.attr.type != HGFS_TYPE_DIRECTORY) {
        co_return status;
    }
    status = co_await ListRemoteDirectory(remoteName, localPath);
    info.isClosing = true;
    co_return status != 0 ? status : AddFileInfo(info);
}

// Opens a search, reads entries by index until an empty name, and closes it. A subdirectory is
// listed before the next index is read, so the searches of all its parents stay open meanwhile.
CopyStep HGFileCopyState::ListRemoteDirectory(std::string remoteName, std::string localPath) {
    std::vector<uint8_t> open;
    HgfsWriter(&open).ShortName(remoteName);
    uint32_t status = co_await Send(HGFS_OP_SEARCH_OPEN, std::move(open));
    if (status != 0) {
        co_return Fail(status, MSG_NO_GUEST_OPEN_SEARCH);
    }
    HgfsReader opened = Reply();
    const uint32_t handle = opened.Take<uint32_t>();
    if (!opened.Ok()) {
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    for (uint32_t index = 0;; index++) {
        // The request is the same in both versions and only the reply differs. searchReadOp is
        // looked at again after the loop, as it then names the version that was answered.
        do {
            std::vector<uint8_t> read;
            HgfsWriter(&read).Put(handle).Put(index);
            status = co_await Send(searchReadOp, std::move(read));
        } while (FallBack(status, &searchReadOp, HGFS_OP_SEARCH_READ));
        if (status != 0) {
            Log("%s: Error reading guest search (%d)\n", "HGFileCopyFinishedSearchReadCB",
                static_cast<int>(status));
            co_return Fail(status, MSG_NO_GUEST_SEARCH_READ);
        }
        HgfsReader reader = Reply();
        HGFileCopyFileInfo info;
        info.attr = searchReadOp == HGFS_OP_SEARCH_READ ? reader.AttrV1() : reader.AttrV2();
        const std::string name(reader.ShortName().name);
        if (!reader.Ok()) {
            co_return HGFS_STATUS_PROTOCOL_ERROR;
        }
        // The empty name marks the end. It has to be tested before the type and the local name,
        // since both checks would turn the end into an error.
        if (name.empty()) {
            break;
        }
        if (name == "." || name == "..") {
            continue;
        }
        if ((info.attr.mask & HGFS_ATTR_TYPE) == 0) {
            co_return HGFS_STATUS_PROTOCOL_ERROR;
        }
        // Only the local path gets the converted name. The remote one keeps the guest's spelling,
        // by which later requests must find the file.
        const std::optional<std::string> localName = HGFileCopyLocalName(name);
        if (!localName) {
            co_return Fail(HGFS_STATUS_INVALID_NAME, MSG_NAME_CANT_CONVERT);
        }
        if (info.attr.type > HGFS_TYPE_SYMLINK) {
            co_return HGFS_STATUS_GENERIC_ERROR;
        }
        info.localPath = localPath + "/" + *localName;
        info.remoteName = remoteName;
        info.remoteName += '\0';
        info.remoteName += name;
        status = AddFileInfo(info);
        // The closing entry is added only after the contents were listed without an error.
        if (status == 0 && info.attr.type == HGFS_TYPE_DIRECTORY) {
            status = co_await ListRemoteDirectory(info.remoteName, info.localPath);
            info.isClosing = true;
            status = status != 0 ? status : AddFileInfo(info);
        }
        if (status != 0) {
            co_return status;
        }
    }
    std::vector<uint8_t> close;
    HgfsWriter(&close).Put(handle);
    status = co_await Send(HGFS_OP_SEARCH_CLOSE, std::move(close));
    // A failed close fails the listing even though all entries were read.
    co_return status == 0 ? 0 : Fail(status, MSG_NO_GUEST_SEARCH_CLOSE);
}
