// Keeping a digest with its disk.
#include "lib/disklib/changes/digestLink.h"

#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/grow.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

// The mark tells a digest's disk from an ordinary one. Opening uses it to avoid giving a digest a
// digest, and deletion to spare other people's disks.
bool IsMarked(const DiskLink& link) {
    return StrUtil_EqualsNoCase(link.DB().GetText(DDB_IS_DIGEST), "true");
}

// Writes the parent's digest metadata, with the parent's content id and capacity, into the child's
// digest disk. The parent must have its digest attached. The disk is closed on success and failure
// alike.
DiskLibError FillChildDigest(DiskLibHandle* parent, const std::string& digestPath) {
    std::unique_ptr<DiskLibHandle> disk;
    DISKLIB_TRY(DiskLibOpenInt(digestPath, OPEN_LOCK | OPEN_NO_CID_UPDATE, nullptr, &disk));
    const DigestLibError error =
        DigestLib_FlushMetaDataToDisk(DiskLinkGetCID(*parent->Top()), disk.get(),
                                      parent->digest.get(), parent->chain->Capacity());
    if (error != DIGEST_SUCCESS) {
        Log("DISKLIB-LIB_CREATE   : %s: could not init child digest disk: %s (%d).\n",
            "DiskLibPostCreateChild", DigestLib_Err2String(error), error);
    }
    return DiskLibCloseAfter(std::move(disk), DiskLib_MakeErrorFromDigest(error));
}

}  // namespace

// Returns nothing because a disk stays usable without its digest: failures are logged and the open
// goes on. The digest is either on the handle already and just needs initializing, or is looked up
// by the name in the disk's database.
void DiskLibDigestOpen(DiskLibHandle* handle) {
    if (handle->digest != nullptr) {
        // An open without I/O keeps the digest attached but doesn't initialize it.
        const DiskLibError error =
            handle->flags & OPEN_NOIO ? DISKLIB_SUCCESS : DiskLibDigestInitMultiWriter(handle);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-LIB   : Could not initialize digest : %s (0x%x). Disk will be opened, but "
                "digest will not be attached.\n",
                DiskLib_Err2String(error), error);
            handle->digest.reset();
        }
        return;
    }
    const std::string name = handle->Top()->DB().GetText(DDB_DIGEST_FILENAME);
    // The name is stored without a directory and looked up next to the disk.
    const std::string path = DiskLibPathBeside(handle->Top()->Path(), name);
    // Jobs follow a disk to its digest, and must not be led in a circle.
    if (name.empty() || IsMarked(*handle->Top()) || File_IsSameFile(path, handle->Top()->Path())) {
        return;
    }
    const DigestLibError error = DigestLib_FileOpen(path, handle, handle->flags, &handle->digest);
    if (error != DIGEST_SUCCESS) {
        Log("DISKLIB-LIB   : %s: could not open digest disk: %s (%d).\n", "DiskLibOpenInt",
            DigestLib_Err2String(error), error);
    }
}

DiskLibError DiskLibDigestClose(DiskLibHandle* handle) {
    // The handle gives up its digest before the close is tried, so it holds none afterwards even
    // if closing fails.
    return DiskLib_MakeErrorFromDigest(DigestLib_FileClose(handle->digest.release()));
}

// Splits one progress scale into two equal halves, the digest's work first and the disk's second.
// With a capacity of 1000 the whole is 2000: the digest covers 0 to 1000 and the disk 1000 to
// 2000. `disk_` reads `digest_`, so `digest_` has to be declared before it.
DiskLibDigestProgress::DiskLibDigestProgress(const DiskLibHandle& handle,
                                             DiskLibProgressCallback caller)
    : hasDigest_(handle.digest != nullptr),
      digest_{caller, 0, handle.chain->Capacity(), 2 * handle.chain->Capacity()},
      disk_{caller, digest_.length, digest_.length, digest_.whole} {}

// Sets the mark on a disk that was just created. If that fails the disk is deleted, so callers
// needn't clean up after this call.
DiskLibError DiskLibDigestMark(const std::string& digestPath) {
    std::unique_ptr<DiskLibHandle> disk;
    DiskLibError error = DiskLibOpenInt(digestPath, OPEN_NOIO, nullptr, &disk);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_DIGEST   : %s: cannot open newly created digest disk: %s (%d).\n",
            __func__, DiskLib_Err2String(error), error);
    } else if (error = DiskLib_DBSet(disk.get(), DDB_IS_DIGEST, "true"); DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_DIGEST   : %s: failed to set ddb: %s (%d).\n", __func__,
            DiskLib_Err2String(error), error);
    }
    error = DiskLibCloseAfter(std::move(disk), error);
    if (DiskLib_Failed(error)) {
        static_cast<void>(DiskLib_Unlink(digestPath, nullptr));
    }
    return error;
}

DiskLibError DiskLibDigestRecord(DiskLibHandle* handle) {
    // Just the base name is kept, which lets disk and digest be moved together to another
    // directory.
    const DiskLibDBEntry entries[] = {
        {DDB_DIGEST_FILENAME, DiskLibBaseName(DiskLib_DigestFileName(handle->Top()->Path()))},
        {DDB_DIGEST_TYPE, DISKLIB_DIGEST_TYPE_FILE},
    };
    return DiskLibDBEntriesSet(handle, entries);
}

// A missing file counts as deleted. One that can't be opened or examined is left alone and its
// error returned.
DiskLibError DiskLibDigestDelete(const std::string& digestPath) {
    if (!File_Exists(digestPath)) {
        return DISKLIB_SUCCESS;
    }
    // Anybody's disk may happen to have the name. One that a crash left unmarked was never written.
    std::unique_ptr<DiskLibHandle> disk;
    DiskLibInfo info;
    DISKLIB_TRY(DiskLibOpenInt(digestPath, OPEN_METADATA_ONLY | OPEN_RDONLY, nullptr, &disk));
    DISKLIB_TRY(DiskLib_GetInfo(disk.get(), &info));
    // Refused when the disk has been written and bears no mark, as it may be somebody's data.
    if (!info.childUntouched && !IsMarked(*disk->Top())) {
        return DISKLIB_FILEEXISTS;
    }
    // The handle is closed before the file is unlinked.
    disk.reset();
    return DiskLib_Unlink(digestPath, nullptr);
}

// Makes the new digest disk a child of the parent's digest disk, then marks it and fills in the
// metadata. The flag keeps it from getting a digest of its own.
DiskLibError DiskLibDigestCreateChild(DiskLibHandle* parent, const std::string& childPath,
                                      DiskLibProgressCallback progress) {
    const std::string path = DiskLib_DigestFileName(childPath);
    DISKLIB_TRY(DiskLib_CreateChild(
        DiskLib_DigestGetDisk(parent),
        {.path = path, .layout = DiskLibMonolithicSparse{}, .flags = DISKLIB_CREATE_NO_DIGEST},
        progress));
    DISKLIB_TRY(DiskLibDigestMark(path));
    const DiskLibError error = FillChildDigest(parent, path);
    // Covers the filling step alone, since DiskLibDigestMark removes the file itself when it
    // fails.
    if (DiskLib_Failed(error)) {
        static_cast<void>(DiskLib_Unlink(path, nullptr));
    }
    return error;
}

DiskLibError DiskLibDigestClone(DiskLibHandle* source, const std::string& clonePath,
                                DiskLibProgressCallback progress) {
    const std::string path = DiskLib_DigestFileName(clonePath);
    // The content comes over with the copy, so unlike a child's digest this one needs no filling,
    // just the mark.
    DISKLIB_TRY(DiskLibCloneGrowInt(DiskLib_DigestGetDisk(source),
                                    {.path = path, .layout = DiskLibMonolithicSparse{}},
                                    DiskLibCloneKind::Copy, progress));
    return DiskLibDigestMark(path);
}

// Enlarges the digest's disk for a capacity that the main disk is yet to get.
// DiskLibDigestFollowGrowth completes the work afterwards.
DiskLibError DiskLibDigestMakeRoom(DiskLibHandle* handle, uint64_t capacity,
                                   DiskLibProgressCallback progress) {
    DiskLibHandle* disk = DiskLib_DigestGetDisk(handle);
    if (disk == nullptr) {
        return DISKLIB_SUCCESS;
    }
    uint64_t needed;
    // `needed` is set only if the capacity is within the limit and the size could be worked out.
    // Otherwise the error returns here, before it is read.
    DISKLIB_TRY(DiskLib_MakeErrorFromDigest(
        capacity > DIGEST_MAX_CAPACITY
            ? DIGEST_TOOLARGE
            : DigestLib_FileGetSizeForCapacity(handle->digest.get(), capacity, &needed)));
    // The digest's disk is left as it is when it already has room, so a smaller capacity doesn't
    // shrink it.
    const DiskLibError error =
        needed <= disk->chain->Capacity()
            ? DISKLIB_SUCCESS
            : DiskLib_GrowWithHandle(disk, nullptr, needed, DiskLibGrowGeometry::Recompute,
                                     progress);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : %s: could not grow digest disk\n", "DiskLib_GrowWithHandle");
    }
    return error;
}

// Takes the new size from the chain, so it belongs after the disk itself has grown. Called
// earlier, it would pass on the old capacity.
DiskLibError DiskLibDigestFollowGrowth(DiskLibHandle* handle) {
    return handle->digest == nullptr ? DISKLIB_SUCCESS
                                     : DiskLib_MakeErrorFromDigest(DigestLibFileGrowDisk(
                                           handle->digest.get(), handle->chain->Capacity()));
}
