// Deleting the files of a link.
#include "lib/disklib/jobs/unlink.h"

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// All but the descriptor and the digest.
DiskLibError ListOwnFiles(const DiskLink& link, std::vector<std::string>* files) {
    const DiskLibCreateType type = link.Contents().createType;
    if (const std::string tracking = DiskLinkGetChangeTrackPath(link); !tracking.empty()) {
        files->push_back(tracking);
    }
    // The device isn't the disk's own, but the table beside the descriptor is.
    if (type == DISKLIB_TYPE_PARTITIONED_DEVICE) {
        files->push_back(DiskLibExtentName(link.Path(), DISKLIB_TAG_PARTITION_TABLE));
    }
    if (DiskLib_CreateTypeHas(type, DISKLIB_OWNS_EXTENTS)) {
        std::vector<DiskExtentInfo> extents;
        DISKLIB_TRY(DiskLinkGetExtentInfos(link, &extents));
        for (size_t i = 0; i < extents.size(); i++) {
            // An extent that didn't open has been replaced by zeros, and its line still names it.
            const DescriptorExtent& line = link.Contents().extents[i];
            const std::optional<std::string> name = extents[i].kind != EXTENT_ZERO
                                                        ? extents[i].fileName
                                                        : DescriptorExtractExtentName(line.text);
            if (line.kind == EXTENT_ZERO || !name) {
                continue;
            }
            const std::string file =
                ObjLib_IsFilePath(*name) ? DiskLibPathBeside(link.Path(), *name) : *name;
            // The descriptor's file may itself be an extent, and has to wait until the others are
            // gone. A block device of the host is not the disk's to delete.
            if (file != link.Path() && !HostDisk_IsBlockDevice(file)) {
                files->push_back(file);
            }
        }
    }
    // Applies to the whole list, so that a tracking file elsewhere is kept as well.
    std::erase_if(*files, [&](const std::string& file) {
        const bool foreign = !DiskLibLiesBeside(link.Path(), file);
        if (foreign) {
            Log("DISKLIB-LIB   : Keeping '%s', which is not in the disk's directory.\n",
                DiskLibPathForLog(file).c_str());
        }
        return foreign;
    });
    return DISKLIB_SUCCESS;
}

// A file that is already missing counts as removed, or a second try after a half-done deletion
// would stop at the first file that the first try got rid of.
DiskLibError Remove(const std::string& file, uint32_t flags, const std::string& directory) {
    const DiskLibError error = DiskLib_MakeErrorFromObjLib(ObjLib_Unlink(file, flags, directory));
    return error == DISKLIB_FILENOTFOUND ? DISKLIB_SUCCESS : error;
}

DiskLibError DiskLibUnlinkInt(const std::string& path, const KeySafeUserRing* ring,
                              uint32_t flags) {
    // Extents may be short or missing, so that a disk whose deletion broke off can still be opened
    // and finished. A locked file fails at once.
    constexpr uint32_t kOpenFlags = OPEN_METADATA_ONLY | OPEN_SKIP_SIZE_CHECK | OPEN_NO_RETRY;
    std::unique_ptr<DiskLibHandle> handle;
    DiskLibError error = DiskLibOpenInt(path, kOpenFlags | OPEN_LOCK, ring, &handle);
    // A full file system has no room for a lock, and deleting is the way out.
    if (error == DISKLIB_NOSPACE &&
        !FileLock_IsLocked(File_FullPath(path).value_or(path), nullptr, nullptr)) {
        // This open takes no lock of its own, so it is tried only when nobody else holds one.
        error = DiskLibOpenInt(path, kOpenFlags, ring, &handle);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Unlink() : Failed to open '%s' : %s\n",
            DiskLibPathForLog(path).c_str(), DiskLib_Err2String(error));
        return error;
    }
    // The mark is looked at here, because DiskLibUnlinkOpen deletes whatever it is given.
    bool deletable;
    DISKLIB_TRY(DiskLib_IsDeletable(handle.get(), &deletable));
    return deletable ? DiskLibUnlinkOpen(std::move(handle), ring, flags) : DISKLIB_MARKEDASNODELETE;
}

}  // namespace

DiskLibError DiskLibUnlinkOpen(std::unique_ptr<DiskLibHandle> handle, const KeySafeUserRing* ring,
                               uint32_t flags) {
    DiskLink* link = handle->Top();
    // Copied, since the link is gone once the handle is reset below.
    const std::string path = link->Path();
    const std::string directory = DiskLibPathDirectory(path);
    // What didn't open as a digest may be somebody's disk.
    const std::string digest =
        handle->digest != nullptr ? link->DB().GetText(DDB_DIGEST_FILENAME) : "";
    std::vector<std::string> files;
    DISKLIB_TRY(ListOwnFiles(*link, &files));

    // Taken out of the descriptor before the handle closes, so that the lock is held until this
    // function returns, also when a removal fails.
    const FileIODescriptor lock = std::move(link->descriptor.lock);
    // Keeps the close from writing back a descriptor that is about to be deleted.
    link->descriptor.dirty = false;
    handle.reset();
    // The first failure ends it with the descriptor still there, by which a later try finds the
    // files that remain.
    for (const std::string& file : files) {
        if (const DiskLibError error = Remove(file, flags, directory); DiskLib_Failed(error)) {
            Log("DISKLIB-LIB   : Cannot remove extent `%s': %s\n", file.c_str(),
                DiskLib_Err2String(error));
            return error;
        }
    }
    if (const DiskLibError error = Remove(path, flags, directory); DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   :%s: Cannot remove disk descriptor `%s': %s\n",
            "DiskLibUnlinkDescriptor", path.c_str(), DiskLib_Err2String(error));
        return error;
    }
    // The digest is a disk of its own and goes through the same deletion, lock included. By now
    // the disk itself is gone, so a failure is logged and the result stays a success.
    if (!digest.empty() && DiskLib_Failed(DiskLib_Unlink(DiskLibPathBeside(path, digest), ring))) {
        Log("DISKLIB-LIB   : %s: failed to unlink digest disk '%s'.\n", "DiskLibUnlinkInt",
            digest.c_str());
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_UnlinkEx(const std::string& path, const KeySafeUserRing* ring,
                              uint32_t flags) {
    const DiskLibError error = DiskLibUnlinkInt(path, ring, flags);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Failed to delete disk '%s' or one of its components: %s\n",
            DiskLibPathForLog(path).c_str(), DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError DiskLib_Unlink(const std::string& path, const KeySafeUserRing* ring) {
    return DiskLib_UnlinkEx(path, ring, 0);
}
