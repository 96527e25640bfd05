// Renaming a link.
#include "lib/disklib/jobs/rename.h"

#include <algorithm>
#include <cerrno>
#include <unordered_map>

#include "lib/disklib/create/linkCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"

namespace {

// The files beside the descriptor. They have both names from Add until Commit; without that they
// get back what they had.
class DiskLibRenameFileSet {
  public:
    DiskLibRenameFileSet() = default;
    // The destructor undoes changes on disk, so a copy holding the same entries would undo them
    // twice.
    DiskLibRenameFileSet(const DiskLibRenameFileSet&) = delete;
    DiskLibRenameFileSet& operator=(const DiskLibRenameFileSet&) = delete;

    // Takes back whatever Commit hasn't cleared, so an early return in RenameLink restores the old
    // names. A linked file still has its old name and just loses the new one; a moved file must be
    // renamed back. A failure is logged and the remaining files are still tried.
    ~DiskLibRenameFileSet() {
        for (const File& file : files_) {
            if (file.linked ? File_Unlink(file.to) != 0 : File_Rename(file.to, file.from) != 0) {
                Report(file.to, file.from, DiskLib_MakeErrorFromErrno(errno));
            }
        }
    }

    DiskLibError Add(const std::string& from, const std::string& to) {
        // A file that keeps its path needs nothing. One already added isn't linked again, since
        // extents that share a file each arrive here.
        if (from == to || std::ranges::find(files_, from, &File::from) != files_.end()) {
            return DISKLIB_SUCCESS;
        }
        // A hard link leaves the old name in place, and fails rather than replacing an existing
        // target.
        int error = Posix_Link(from, to) == 0 ? 0 : errno;
        const bool linked = error == 0;
        // Taken to mean that hard links aren't available here. The file is then moved at once and
        // has only its new name, unless the destructor moves it back.
        if (error == EPERM || error == EOPNOTSUPP) {
            error = File_RenameNoReplace(from, to);
        }
        // Only successes are recorded. If the target already existed, an entry for it would make
        // the destructor act on that other file.
        if (error == 0) {
            files_.push_back({from, to, linked});
        }
        return Report(from, to, error == EXDEV ? DISKLIB_X_FS : DiskLib_MakeErrorFromErrno(error));
    }

    // Runs once the descriptor with the new names is in place. An old name that can't be removed
    // is logged and stays as an extra link; the rename still counts as done.
    void Commit() {
        for (const File& file : files_) {
            if (file.linked && File_Unlink(file.from) != 0) {
                Report(file.from, file.to, DiskLib_MakeErrorFromErrno(errno));
            }
        }
        // An empty list leaves the destructor nothing to undo.
        files_.clear();
    }

    static DiskLibError Report(const std::string& from, const std::string& to, DiskLibError error) {
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-LIB   : %s:%u Failed to rename: '%s' -> '%s': %s (%d)\n",
                "DiskLibRenameFileSet", __LINE__, from.c_str(), to.c_str(),
                DiskLib_Err2String(error), error);
        }
        return error;
    }

  private:
    struct File {
        std::string from;
        std::string to;
        // True when the file got a second name, false when it was moved; Commit and the destructor
        // treat the two differently.
        bool linked;
    };
    std::vector<File> files_;
};

// The extent's path afterwards: its old one where the file isn't the disk's own.
std::string NewExtentPath(const DiskLink& link, const std::string& newPath, const std::string& file,
                          uint32_t index) {
    const DiskLibCreateType type = link.Contents().createType;
    if (file == link.Path()) {
        return newPath;
    }
    // Comes before the directory check, so members of this type are renamed by index wherever they
    // lie.
    if (type == DISKLIB_TYPE_LEGACY_SPARSE) {
        return DiskLibLegacyMemberName(newPath, index);
    }
    if (!DiskLibLiesBeside(link.Path(), file)) {
        return file;
    }
    switch (type) {
        case DISKLIB_TYPE_SPLIT_SPARSE:
            return DiskLibExtentName(newPath, DISKLIB_TAG_SPLIT_SPARSE, index);
        case DISKLIB_TYPE_SPLIT_FLAT:
            return DiskLibExtentName(newPath, DISKLIB_TAG_SPLIT_FLAT, index);
        case DISKLIB_TYPE_PARTITIONED_DEVICE:
            // Only the partition table's file takes a new name; other extents of this type keep
            // their paths.
            return file == DiskLibExtentName(link.Path(), DISKLIB_TAG_PARTITION_TABLE)
                       ? DiskLibExtentName(newPath, DISKLIB_TAG_PARTITION_TABLE)
                       : file;
        default:
            // Of the remaining types, only the first extent is renamed, and only if the type has a
            // tag.
            return index == 0 && DiskLibExtentTag(type) != nullptr
                       ? DiskLibExtentName(newPath, DiskLibExtentTag(type))
                       : file;
    }
}

// Gives the files beside the descriptor their new names, and `contents` the same.
DiskLibError DiskLibRenameDescriptor(const DiskLink& link, const std::string& newPath,
                                     DiskLibRenameFileSet* files, DescriptorContents* contents) {
    const std::string newDirectory = DiskLibPathDirectory(newPath);
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(link, &extents));
    // Maps old paths to new ones. If extents 0 and 1 share a file of a type handled by the default
    // case above, NewExtentPath would rename it for index 0 but keep it for index 1; try_emplace
    // ignores the second answer, so both extents get the same name.
    std::unordered_map<std::string, std::string> newNames;
    for (uint32_t i = 0; i < extents.size(); i++) {
        const std::string& file = extents[i].fileName;
        // A zero extent has no file to rename, and the link's own file is dealt with later,
        // together with the descriptor.
        if (extents[i].kind == EXTENT_ZERO || file == link.Path()) {
            continue;
        }
        // Several extents may be windows into one file, whose first extent names it.
        const std::string& to =
            newNames.try_emplace(file, NewExtentPath(link, newPath, file, i)).first->second;
        DISKLIB_TRY(files->Add(file, to));
        std::string& text = contents->extents[i].text;
        // Files in the new directory are written by base name, others by full path. With a new
        // path in /b, the file /b/x becomes x and /c/y stays /c/y.
        const std::string name =
            DiskLibPathDirectory(to) == newDirectory ? DiskLibBaseName(to) : to;
        if (DescriptorExtractExtentName(text)) {
            DescriptorReplaceExtentName(&text, name);
        } else {
            // Without an extractable name, everything before the first blank is taken as the name
            // and the rest is kept: old 0 becomes "new" 0. If there is no blank, min() turns npos
            // into the text's length and nothing is appended.
            text =
                "\"" + name + "\"" + text.substr(std::min(text.find_first_of(" \t"), text.size()));
        }
    }
    if (const std::string tracking = DiskLinkGetChangeTrackPath(link); !tracking.empty()) {
        const std::string to = ChangeTracker_GetFileName(newPath);
        // The next open replaces a file that is missing.
        if (const DiskLibError error = files->Add(tracking, to); error != DISKLIB_FILENOTFOUND) {
            DISKLIB_TRY(error);
        }
        // Set even when the file was missing, so the descriptor no longer refers to the old name.
        contents->changeTrackPath = DiskLibBaseName(to);
    }
    // Only the entry changes here. The digest's file isn't in the file set; DiskLibRenameInt moves
    // it beforehand.
    if (contents->db.Get(DDB_DIGEST_FILENAME)) {
        contents->db.Set(DDB_DIGEST_FILENAME,
                         DiskLibBaseName(DiskLibExtentName(newPath, DISKLIB_TAG_DIGEST)));
    }
    // A full path is right under both names.
    if (!contents->parentFileNameHint.empty() &&
        newDirectory != DiskLibPathDirectory(link.Path())) {
        // Resolved from the old path, because a relative hint starts from the old directory. A
        // rename within one directory leaves the hint alone.
        DISKLIB_TRY(DiskLib_ResolveParentPathNoFull(link.Path(), link.Contents().parentFileNameHint,
                                                    &contents->parentFileNameHint));
    }
    return DISKLIB_SUCCESS;
}

// A second descriptor, and then no first one.
DiskLibError ReplaceDescriptorFile(const DiskLink& link, const std::string& newPath,
                                   const DescriptorContents& contents) {
    uint32_t mode;
    if (!File_GetFilePermissions(link.Path(), &mode)) {
        return DiskLib_MakeErrorFromFileIO(FIO_ERROR);
    }
    DiskDescriptor renamed = {.path = newPath,
                              .kind = link.descriptor.kind,
                              .packageSafe = link.descriptor.packageSafe,
                              .contents = contents};
    DISKLIB_TRY(Descriptor_WriteNew(&renamed, link.Path()));
    static_cast<void>(File_SetFilePermissions(newPath, mode));  // not every file system has them
    // The new descriptor's directory entry should be on disk before the old descriptor is deleted;
    // otherwise a crash could leave neither.
    File_SyncDirectoryOf(newPath);
    if (File_Unlink(link.Path()) != 0) {
        // The error is taken before the cleanup, whose own unlink may overwrite errno.
        const DiskLibError error = DiskLib_MakeErrorFromErrno(errno);
        File_Unlink(newPath);
        return DiskLibRenameFileSet::Report(link.Path(), newPath, error);
    }
    return DISKLIB_SUCCESS;
}

// For a descriptor that is inside the file, or isn't ours to compose. It is changed first, in ways
// that leave it working under its old name.
DiskLibError MoveDescriptorFile(DiskLink* link, const std::string& newPath,
                                const DescriptorContents& contents) {
    const DescriptorContents before = link->Contents();
    // Writes the descriptor only if one of these three fields differs, so a rename that touches
    // none of them skips the update. The same lambda serves to apply the new contents and to
    // restore the old ones.
    const auto store = [&](const DescriptorContents& wanted) {
        const DescriptorContents& now = link->Contents();
        const bool differs = wanted.parentFileNameHint != now.parentFileNameHint ||
                             wanted.changeTrackPath != now.changeTrackPath ||
                             wanted.db.Get(DDB_DIGEST_FILENAME) != now.db.Get(DDB_DIGEST_FILENAME);
        return differs ? DiskLinkUpdate(link, DiskLibDBWrite::Now,
                                        [&](DescriptorContents& changed) { changed = wanted; })
                       : DISKLIB_SUCCESS;
    };
    DISKLIB_TRY(store(contents));
    const int error = File_RenameNoReplace(link->Path(), newPath);
    if (error != 0) {
        // The rename's error is the one returned; a failed restore is ignored.
        static_cast<void>(store(before));
    }
    return DiskLibRenameFileSet::Report(
        link->Path(), newPath, error == EXDEV ? DISKLIB_X_FS : DiskLib_MakeErrorFromErrno(error));
}

// Gives the companion files their new names first, then switches the descriptor, and drops the old
// names last. A failure before Commit returns through the destructor of the file set, which
// restores the files.
DiskLibError RenameLink(DiskLink* link, const std::string& newPath) {
    const DescriptorKind kind = link->descriptor.kind;
    const bool sameDirectory = DiskLibPathDirectory(newPath) == DiskLibPathDirectory(link->Path());
    const bool hasText = kind == DescriptorKind::Text || kind == DescriptorKind::Encrypted;
    if (link->Contents().createType == DISKLIB_TYPE_CUSTOM) {
        return DISKLIB_INVAL;
    }
    // The names in these can't be rewritten, and may start from the directory.
    const bool namesOthers = link->Contents().createType == DISKLIB_TYPE_LEGACY_PLAIN ||
                             (kind > DescriptorKind::LegacySparse &&
                              (!link->IsRoot() || kind == DescriptorKind::Parallels3x));
    // Within the same directory such names stay right, so only a move to another directory is
    // refused.
    if (!hasText && namesOthers && !sameDirectory) {
        return DISKLIB_NOTSUPPORTED;
    }
    DiskLibRenameFileSet files;
    DescriptorContents contents = link->Contents();
    DISKLIB_TRY(DiskLibRenameDescriptor(*link, newPath, &files, &contents));
    // Makes the files' new names durable before a descriptor that refers to them appears.
    File_SyncDirectoryOf(newPath);
    // A text descriptor in a file of its own is written anew under the new path; one embedded in a
    // larger file has to move with that file.
    DISKLIB_TRY(hasText && link->descriptor.embeddedSize == 0
                    ? ReplaceDescriptorFile(*link, newPath, contents)
                    : MoveDescriptorFile(link, newPath, contents));
    // The link still holds the old path, and its contents have already been stored, so nothing
    // should remain to be written there.
    link->descriptor.dirty = false;
    File_SyncDirectoryOf(newPath);
    // The descriptor's switch must be durable in both directories before Commit removes the old
    // names.
    File_SyncDirectoryOf(link->Path());
    files.Commit();
    return DISKLIB_SUCCESS;
}

// Clones the disk and then deletes the source. Whether it may be deleted is checked first, so a
// protected disk is refused before any data is copied.
DiskLibError DiskLibCopyInt(const std::string& path, const std::string& newPath,
                            const KeySafeUserRing* ring, DiskLibProgressCallback progress) {
    std::unique_ptr<DiskLibHandle> source;
    DiskLibCreateParam param;
    bool deletable;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_LOCK, ring, &source));
    DISKLIB_TRY(DiskLib_IsDeletable(source.get(), &deletable));
    if (!deletable) {
        return DISKLIB_MARKEDASNODELETE;
    }
    DISKLIB_TRY(DiskLib_InitCloneCreateParam(source.get(), newPath, std::nullopt, &param));
    if (ring != nullptr) {
        param.crypto.keyRing = *ring;
    }
    DISKLIB_TRY(DiskLibCloneGrowInt(source.get(), param, DiskLibCloneKind::Twin, progress));
    // Consumes the source handle. If this fails the caller gets the error although the clone is
    // complete and stays.
    const DiskLibError error = DiskLibUnlinkOpen(std::move(source), ring);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : %s: failed to unlink source file '%s': %s (%d).\n", __func__,
            path.c_str(), DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLibRenameInt(const std::string& path, const std::string& givenNewPath,
                              const KeySafeUserRing* ring) {
    // An empty path, a URI or a path that can't be made full is refused. The full form matters
    // because directories are later compared as strings.
    const std::optional<std::string> newPath = givenNewPath.empty() || DiskLibIsURI(givenNewPath)
                                                   ? std::nullopt
                                                   : File_FullPath(givenNewPath);
    if (!newPath) {
        return DISKLIB_INVAL;
    }
    if (File_Exists(*newPath)) {
        Log("DISKLIB-LIB   : %s(): The destination disk %s already exists.\n", __func__,
            newPath->c_str());
        return DISKLIB_FILEEXISTS;
    }
    std::unique_ptr<DiskLibHandle> handle;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_METADATA_ONLY | OPEN_LOCK, ring, &handle));
    DiskLink* link = handle->Top();
    // Checked before anything is changed, so DiskLib_RenameWithCopy can start from an untouched
    // source.
    if (File_GetBlockDevice(link->Path()) != File_GetBlockDevice(*newPath)) {
        return DISKLIB_X_FS;
    }
    // A disk opens without its digest, so that goes first. What didn't open as a digest may be
    // somebody's disk.
    const bool hasDigest = handle->digest != nullptr;
    handle->digest.reset();
    const std::string digestName = link->DB().GetText(DDB_DIGEST_FILENAME);
    const std::string digest = DiskLibPathBeside(link->Path(), digestName);
    const std::string newDigest = DiskLibExtentName(*newPath, DISKLIB_TAG_DIGEST);
    if (hasDigest) {
        // Opens the digest as a disk of its own, which is why the handle to it was closed above.
        // If this fails the disk itself hasn't been touched.
        DISKLIB_TRY(DiskLibRenameInt(digest, newDigest, ring));
    }
    const DiskLibError error = RenameLink(link, *newPath);
    if (DiskLib_Failed(error) && hasDigest) {
        // Moves the digest back by the same route with the paths swapped. The disk's error is
        // returned whatever comes of this.
        static_cast<void>(DiskLibRenameInt(newDigest, digest, ring));
    }
    return error;
}

DiskLibError Reported(DiskLibError error, const std::string& path) {
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : %s: failed to replace '%s': %s (%d).\n", "DiskLibRenameInt",
            DiskLibPathForLog(path).c_str(), DiskLib_Err2String(error), error);
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_Rename(const std::string& path, const std::string& newPath,
                            const KeySafeUserRing* ring) {
    return Reported(DiskLibRenameInt(path, newPath, ring), path);
}

DiskLibError DiskLib_RenameWithCopy(const std::string& path, const std::string& newPath,
                                    const KeySafeUserRing* ring, DiskLibProgressCallback progress) {
    // Only X_FS leads to a copy; other errors are returned as they are.
    const DiskLibError error = DiskLibRenameInt(path, newPath, ring);
    return Reported(error == DISKLIB_X_FS ? DiskLibCopyInt(path, newPath, ring, progress) : error,
                    path);
}
