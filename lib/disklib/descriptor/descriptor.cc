// Opening a descriptor and its extents. Storing one is in descriptorWrite.cc.
#include "lib/disklib/descriptor/descriptor.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "lib/disklib/descriptor/descriptorImage.h"
#include "lib/disklib/descriptor/descriptorLegacy.h"
#include "lib/disklib/descriptor/descriptorPackage.h"
#include "lib/disklib/descriptor/embeddedDescriptor.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/sparse/sparseFormat.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/log/log.h"
#include "lib/misc/memUtil.h"

namespace {

// IdentifyFile decodes the sparse headers from what the first read brings, so a chunk must not be
// smaller than the larger of the two headers.
constexpr size_t kReadChunk = 16384;

// One value serves the whole process, so the latest failure on any thread replaces the one before.
std::mutex lastFailedLock;
std::string lastFailed;  // under lastFailedLock

// ---- Finding out what a path holds -----------------------------------------------------------

DiskLibError ReadBytes(ObjLibHandle file, uint64_t offset, uint64_t size, std::string* bytes) {
    // Appends to the buffer, which lets callers read a file piece by piece. After a failure the
    // buffer keeps its new length, so its size doesn't tell how much was really read; the returned
    // error does.
    const size_t before = bytes->size();
    bytes->resize(before + size);
    const ObjLibError error = ObjLib_Read(file, bytes->data() + before, size, offset);
    if (ObjLib_Failed(error)) {
        Log("DISKLIB-DSCPTR: %s: failed to read: %s (%lx)\n", "DescriptorOpenInt",
            ObjLib_Err2String(error), static_cast<uint64_t>(error));
    }
    return DiskLib_MakeErrorFromObjLib(error);
}

// Up to the chunk with the first NUL, and a little past DESCRIPTOR_MAX_BYTES at most.
DiskLibError ReadLeadingText(ObjLibHandle file, uint64_t fileSize, std::string* bytes) {
    // The size is tested with <=, so the buffer can grow past the limit. That is how IdentifyFile
    // tells a text that is too long from one that just fits. Limit permitting, a text of 40000
    // bytes takes reads of 16384, 16384 and 7232 bytes.
    while (bytes->size() < fileSize && bytes->size() <= DESCRIPTOR_MAX_BYTES) {
        const size_t before = bytes->size();
        const DiskLibError error =
            ReadBytes(file, before, std::min(kReadChunk, fileSize - before), bytes);
        // Searching from `before` is enough, since an earlier chunk with a NUL would have ended
        // the loop. Binary files mostly stop here after one chunk.
        if (DiskLib_Failed(error) || bytes->find('\0', before) != bytes->npos) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError IdentifySparse(ObjLibHandle file, uint64_t fileSize, const SparseExtentHeader& header,
                            DiskDescriptor* descriptor, std::string* bytes) {
    // Without a region there is nothing to read. The file is still identified, so this counts as
    // success, and DescriptorOpenImage deals with the kind later.
    if (header.descriptorOffset == 0 || header.descriptorSize == 0) {
        descriptor->kind = DescriptorKind::SparseMember;
        return DISKLIB_SUCCESS;
    }
    const uint64_t fileSectors = fileSize / DISKLIB_SECTOR_SIZE;
    // Both values come from the file. Testing the offset first keeps the subtraction from
    // wrapping, where a sum of the two could overflow. In a file of 100 sectors, offset 1 with
    // size 20 passes, as 20 is at most 99; offset 101 fails at once. The products below then stay
    // within the file size.
    if (header.descriptorOffset > fileSectors ||
        header.descriptorSize > fileSectors - header.descriptorOffset) {
        return DISKLIB_INVALIDDISK;
    }
    descriptor->embeddedOffset = header.descriptorOffset * DISKLIB_SECTOR_SIZE;
    descriptor->embeddedSize = header.descriptorSize * DISKLIB_SECTOR_SIZE;
    // Tested before the read, because ReadBytes allocates the full size that the header asks for.
    if (descriptor->embeddedSize > DESCRIPTOR_MAX_BYTES) {
        Log("DISKLIB-DSCPTR: descriptor above max size: %lu\n", descriptor->embeddedSize);
        return DISKLIB_INVALIDDISK;
    }
    // The buffer still has the start of the file with the header; from here on it is to hold the
    // descriptor's region alone.
    bytes->clear();
    const DiskLibError error =
        ReadBytes(file, descriptor->embeddedOffset, descriptor->embeddedSize, bytes);
    // Works on the buffer in memory, and the test for a package looks at its result. A read error
    // passes through here and is returned at the end, after the kind has been set.
    EmbeddedDescriptor_Redo(bytes);
    descriptor->kind =
        DescriptorIsPackage(*bytes) ? DescriptorKind::Encrypted : DescriptorKind::Text;
    return error;
}

// Goes from the cheap tests to the costly one: text, legacy text, the two sparse headers and other
// images are told from the leading bytes or by their own checks. What is left can only be a
// package, which has to be read whole before it can be recognised.
DiskLibError IdentifyFile(ObjLibHandle file, DiskDescriptor* descriptor, std::string* bytes) {
    uint64_t size = 0;
    DiskLibError error = DiskLib_MakeErrorFromObjLib(ObjLib_GetSize(file, &size));
    if (!DiskLib_Failed(error)) {
        error = ReadLeadingText(file, size, bytes);
    }
    if (DiskLib_Failed(error)) {
        return error;
    }
    if (size == 0) {
        Log("DISKLIB-DSCPTR:%s: Cannot open disk descriptor \"%s\" because it is an empty file. "
            "This could be due to a buggy s/xskelp workflow.\n",
            "DescriptorOpenInt", descriptor->path.c_str());
        return DISKLIB_INVALIDDISK;
    }
    const bool isText = DescriptorIsText(*bytes);
    if (isText || DescriptorIsLegacyText(*bytes)) {
        descriptor->kind = isText ? DescriptorKind::Text : DescriptorKind::LegacyText;
        // More bytes than the limit means that ReadLeadingText ran past it, so the text is too
        // long. The kind has been set by then, even though the call fails.
        return bytes->size() > DESCRIPTOR_MAX_BYTES ? DISKLIB_INVALIDDISK : DISKLIB_SUCCESS;
    }

    // The first chunk holds either header.
    const std::span<const uint8_t> head = Secret_AsBytes(*bytes);
    // A span's first<N>() requires at least N elements, so a shorter file has to skip the
    // decoding. The same holds for the other header below.
    if (head.size() >= LEGACY_SPARSE_HEADER_BYTES &&
        SparseFormat_DecodeLegacyHeader(head.first<LEGACY_SPARSE_HEADER_BYTES>())) {
        descriptor->kind = DescriptorKind::LegacySparse;
        return DISKLIB_SUCCESS;
    }
    if (head.size() >= SPARSE_HEADER_BYTES) {
        if (const auto header = SparseFormat_DecodeHeader(head.first<SPARSE_HEADER_BYTES>())) {
            return IdentifySparse(file, size, *header, descriptor, bytes);
        }
    }
    if (const std::optional<DescriptorKind> kind =
            DescriptorIdentifyImage(descriptor->path, file)) {
        descriptor->kind = *kind;
        return DISKLIB_SUCCESS;
    }
    // The rest of the file is about to be loaded, so its size is limited first.
    if (size > DESCRIPTOR_MAX_BYTES) {
        return DISKLIB_INVALIDDISK;
    }
    descriptor->kind = DescriptorKind::Encrypted;
    // Goes on where ReadLeadingText stopped. Of a 50000 byte package with a NUL in its first
    // chunk, 16384 bytes are there already and 33616 are read now.
    error = ReadBytes(file, bytes->size(), size - bytes->size(), bytes);
    // A read error is returned as it is; without one, `error` is success and stands only if the
    // bytes are a package.
    return DiskLib_Failed(error) || DescriptorIsPackage(*bytes) ? error : DISKLIB_INVALIDDISK;
}

// Sets the kind and the region. `bytes` gets the text or the package, where there is one.
DiskLibError DescriptorOpenInt(DiskDescriptor* descriptor, std::string* bytes) {
    std::optional<DescriptorKind> kind;
    const DiskLibError error = DescriptorIdentifyAddress(descriptor->path, &kind);
    // Some paths are settled by the address alone. The file is then not opened and `bytes` stays
    // empty. On failure without a kind the descriptor keeps the one it had.
    if (DiskLib_Failed(error) || kind) {
        descriptor->kind = kind.value_or(descriptor->kind);
        return error;
    }
    OwnedObject file;
    const ObjLibError openError = ObjLib_Open(
        {.path = descriptor->path, .flags = FIO_READ, .objClass = OBJCLASS_VDISK}, file.Out());
    if (ObjLib_Failed(openError)) {
        Log("DISKLIB-DSCPTR: %s: failed to open '%s' with flags %#x: %s (%lx)\n", __func__,
            descriptor->path.c_str(), FIO_READ, ObjLib_Err2String(openError),
            static_cast<uint64_t>(openError));
        return DiskLib_MakeErrorFromObjLib(openError);
    }
    // Comes before the contents are looked at, so a file recognised here is not taken for a text
    // or a sparse extent, whatever its bytes say. It also skips the check of kind against name
    // below.
    if (kind = DescriptorIdentifyRawImage(descriptor->path, file.Get()); kind) {
        descriptor->kind = *kind;
        return DISKLIB_SUCCESS;
    }
    const DiskLibError readError = IdentifyFile(file.Get(), descriptor, bytes);
    return DiskLib_Failed(readError)
               ? readError
               : DescriptorCheckKindFitsName(descriptor->path, descriptor->kind);
}

// Whether a process of this host keeps the file, be it this one. A machine does so for hours, a
// program that looks at it only for a moment.
bool IsKeptOnThisHost(const std::string& path, uint32_t access) {
    constexpr int kMomentMs = 1000;
    constexpr int kPassMs = 50;
    const FileLockMode mode = access & FIO_WRITE ? FileLockMode::Exclusive : FileLockMode::Shared;
    // Asks before each sleep. With a lasting holder there are 20 sleeps of 50 ms, and the 21st
    // query, at 1000 ms, returns true. Only the sleeps are counted, so the real wait is somewhat
    // longer.
    for (int waitedMs = 0; FileLock_GetLocalHolder(path, mode); waitedMs += kPassMs) {
        if (waitedMs >= kMomentMs) {
            return true;
        }
        Util_SleepUsec(kPassMs * 1000);
    }
    return false;
}

// Reduces the open flags to what matters for a lock: whether to write and whether to lock at all.
// Reading is always included. Callers take a missing FIO_LOCKFILE as "no lock wanted".
uint32_t LockAccess(uint32_t openFlags) {
    return (DiskLib_ObjOpenFlags(openFlags) & (FIO_WRITE | FIO_LOCKFILE)) | FIO_READ;
}

FileIOResult LockFile(const std::string& path, uint32_t openFlags, FileIODescriptor* lock) {
    const uint32_t access = LockAccess(openFlags);
    lock->fileName = path;
    // Starting with this value makes a file that is kept on this host come out as locked, although
    // the loop body never ran.
    FileIOResult result = FIO_LOCK_FAILED;
    // Two retries mean up to three attempts. Only FIO_LOCK_FAILED is tried again; success and
    // other errors end the loop. A lasting holder on this host ends it too, whatever attempts are
    // left, and each check for one may take about a second.
    for (uint32_t attempts = DiskLib_OpenRetries(openFlags) + 1;
         result == FIO_LOCK_FAILED && attempts > 0 && !IsKeptOnThisHost(path, access); attempts--) {
        result = FileIO_Lock(lock, access);
    }
    return result;
}

DiskLibError DescriptorLock(DiskDescriptor* descriptor, uint32_t openFlags) {
    if (!(LockAccess(openFlags) & FIO_LOCKFILE) || DiskLibIsURI(descriptor->path)) {
        return DISKLIB_SUCCESS;
    }
    FileData data;
    // Lets a path that can't be examined fail with its own errno instead of with an error from the
    // locking.
    if (const int missing = File_GetData(descriptor->path, &data)) {
        return DiskLib_MakeErrorFromErrno(missing);
    }
    // Every failure counts here, not just a lock held by someone else. LockExtentFile is more
    // lenient.
    const DiskLibError error =
        DiskLib_MakeErrorFromFileIO(LockFile(descriptor->path, openFlags, &descriptor->lock));
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-DSCPTR: Couldn't lock descriptor file %s: %s (%d).\n",
            descriptor->path.c_str(), DiskLib_Err2String(error), error);
        DiskLib_SetLastFailedDescriptor(descriptor->path);
    }
    return error;
}

// Another descriptor may list the same file, or reach it through a link. Devices are claimed by
// their extents: disks may each have partitions of their own there.
DiskLibError LockExtentFile(DiskDescriptor* descriptor, const std::string& text,
                            const std::string& directory, uint32_t openFlags) {
    const std::string name = DescriptorExtractExtentName(text).value_or("");
    // With OPEN_NOIO the data isn't touched, so extent files need no lock; the descriptor's own is
    // still taken by DescriptorLock.
    if ((openFlags & OPEN_NOIO) || !(LockAccess(openFlags) & FIO_LOCKFILE) || name.empty() ||
        !ObjLib_IsFilePath(name)) {
        return DISKLIB_SUCCESS;
    }
    const std::optional<std::string> path =
        File_FullPath(File_IsFullPath(name) ? name : File_PathJoin(directory, name));
    // Where the descriptor lies inside the extent, DescriptorLock has locked this file already.
    // IsKeptOnThisHost counts this process too, so a second try would find our own lock and fail.
    // Files in `extentLocks` are skipped for the same reason.
    const std::string own = File_PathJoin(File_FullPath(directory).value_or(directory),
                                          DiskLibBaseName(descriptor->path));
    if (!path || !File_IsFile(*path) || *path == own ||
        std::ranges::find(descriptor->extentLocks, *path, &FileIODescriptor::fileName) !=
            descriptor->extentLocks.end()) {
        return DISKLIB_SUCCESS;
    }
    FileIODescriptor lock;
    const FileIOResult result = LockFile(*path, openFlags, &lock);
    // Results other than this one don't stop the opening. The record is added below even if no
    // lock was obtained, which also keeps the next extent in the same file from trying again.
    if (result == FIO_LOCK_FAILED) {
        Log("DISKLIB-DSCPTR: Couldn't lock the extent file %s of %s.\n", path->c_str(),
            descriptor->path.c_str());
        DiskLib_SetLastFailedDescriptor(*path);
        return DiskLib_MakeErrorFromFileIO(result);
    }
    // Where the user may not write to the directory, nobody can lock the file.
    descriptor->extentLocks.push_back(std::move(lock));
    return DISKLIB_SUCCESS;
}

// ---- Texts and packages ----------------------------------------------------------------------

bool HasText(DescriptorKind kind) {
    // The kinds whose contents ReadContents can read. LegacyText is left out since
    // DescriptorReadLegacy reads it, and so DescriptorReread leaves it alone.
    return kind == DescriptorKind::Text || kind == DescriptorKind::Encrypted;
}

DiskLibError ReadContents(DiskDescriptor* descriptor, std::string_view bytes,
                          const KeySafeUserRing* ring) {
    // Declared outside the branch because `bytes` is made to point into it and is used until the
    // contents have been read.
    SecretBytes decrypted;
    if (descriptor->kind == DescriptorKind::Encrypted) {
        if (ring == nullptr) {
            return DISKLIB_NEEDKEY;
        }
        const DiskLibError error =
            DescriptorFileDecrypt(bytes, *ring, &descriptor->packageSafe.emplace(), &decrypted);
        if (DiskLib_Failed(error)) {
            return error;
        }
        bytes = Secret_AsText(decrypted);
    }
    DescriptorContents& contents = descriptor->contents;
    // A region size other than 0 was set by IdentifySparse alone, so it tells an embedded
    // descriptor from a file of its own. Reading may mark the descriptor dirty.
    const DiskLibError error = DescriptorReadHandleEncoding(
        bytes, descriptor->embeddedSize != 0 ? DescriptorPlace::Embedded : DescriptorPlace::OwnFile,
        &contents, &descriptor->dirty);
    // A single file finds its data whatever it was renamed to.
    if (!DiskLib_Failed(error) && (contents.createType == DISKLIB_TYPE_MONOLITHIC_SPARSE ||
                                   contents.createType == DISKLIB_TYPE_STREAM_OPTIMIZED)) {
        // After a rename from a.vmdk to b.vmdk the line names "b.vmdk", whatever is stored. The
        // dirty mark is left alone, so a rename by itself doesn't cause a write.
        contents.extents.front().text = "\"" + DiskLibBaseName(descriptor->path) + "\"";
    }
    return error;
}

DiskLibError FindDataKey(const DescriptorContents& contents, uint32_t openFlags,
                         DescriptorOpenContext* context, std::shared_ptr<CryptoDataKey>* dataKey) {
    if (!contents.dataKeySafe) {
        return DISKLIB_SUCCESS;
    }
    KeySafe safe = *contents.dataKeySafe;  // the descriptor's own stays locked
    // NeedKey is no failure yet: `context->keys` may hold the key from a link opened earlier.
    // Other errors end the opening, even with OPEN_NOIO.
    const KeySafeError error = KeySafe_Unlock(nullptr, &safe, context->ring);
    if (error == KeySafeError::Success) {
        // Importing nothing is only logged, because the lookup by key id below decides whether the
        // link can be used.
        if (DiskLibKeyTable_Import(&context->keys, Secret_AsText(*safe.data)) == 0) {
            Log("DISKLIB-DSCPTR:no keys successfully imported\n");
        }
    } else if (error != KeySafeError::NeedKey) {
        Log("DISKLIB-DSCPTR: Failed to interpret encryption keys.\n");
        return DiskLib_MakeErrorFromKeySafe(error);
    }
    *dataKey = DiskLibKeyTable_Find(context->keys, contents.keyId);
    if (*dataKey == nullptr && !(openFlags & OPEN_NOIO)) {
        Log("DISKLIB-DSCPTR: Encryption key not available.\n");
        return DISKLIB_NEEDKEY;
    }
    return DISKLIB_SUCCESS;
}

// ---- Extents ---------------------------------------------------------------------------------

DiskLibError DescriptorOpenExtents(DiskDescriptor* descriptor, uint32_t openFlags,
                                   DiskExtentOpenParams params, DiskExtentList* extents) {
    // The most sectors whose size in bytes still fits a signed 64-bit offset.
    constexpr uint64_t kMaxSectors = INT64_MAX / DISKLIB_SECTOR_SIZE;
    DescriptorContents& contents = descriptor->contents;
    const std::string directory = DiskLibPathDirectory(descriptor->path);
    // Kept apart because `params.flags` is made anew for each extent.
    const uint32_t flags = params.flags;
    const auto nameOf = [](const DescriptorExtent& line) {
        return DescriptorExtractExtentName(line.text).value_or("");
    };
    std::set<std::string> writtenNames;
    for (const DescriptorExtent& line : contents.extents) {
        if (line.access == ACCESS_RW) {
            writtenNames.insert(nameOf(line));
        }
    }
    std::set<std::string> names;
    for (DescriptorExtent& line : contents.extents) {
        const auto index = static_cast<int>(extents->size());
        // A descriptor with such a line gets the type that fits it, and the dirty mark has the
        // change stored. Once the type has changed, the condition is false for the lines that
        // follow.
        if (line.kind == EXTENT_KLFS && (contents.createType == DISKLIB_TYPE_SPLIT_SPARSE ||
                                         contents.createType == DISKLIB_TYPE_KLFS_SPARSE ||
                                         contents.createType == DISKLIB_TYPE_SESPARSE)) {
            contents.createType = DISKLIB_TYPE_KLFS;
            descriptor->dirty = true;
        }
        // Written as a subtraction so that a huge size in the descriptor can't overflow the sum.
        // Together with the test after opening, it keeps `startSector` within kMaxSectors.
        if (line.size > kMaxSectors - params.startSector) {
            return DISKLIB_INVALIDDISK;
        }
        // Several extents may be parts of one file. The first of them has its lock. A file that is
        // only read may be others' as well, or not ours to write.
        const std::string name = nameOf(line);
        const uint32_t readOnly = writtenNames.contains(name) ? 0 : uint32_t{OPEN_RDONLY};
        const bool isFirst = names.insert(name).second;
        // With OPEN_LOCK and three lines for one file, the first extent is opened with the lock
        // and the other two without it, so they don't collide with the first.
        params.flags = (isFirst ? flags : flags & ~OPEN_LOCK) | readOnly;
        std::unique_ptr<DiskExtent> opened;
        DiskLibError error = LockExtentFile(descriptor, line.text, directory, openFlags | readOnly);
        if (!DiskLib_Failed(error)) {
            error = DescriptorOpenExtent(line, params, directory, &opened);
        }
        if (DiskLib_Failed(error)) {
            return error;
        }
        // Extents opened before a later failure stay in the list, where DescriptorOpen finds and
        // closes them.
        const DiskExtent& extent = *extents->emplace_back(std::move(opened));
        if (extent.numSectors != line.size) {
            // Only the last extent may differ, as nothing behind it would move. With sizes 100,
            // 200 and 300, a last extent of 350 is accepted and the disk grows from 600 to 650
            // sectors. A second one of 250 would shift the third from sector 300 to 350, so it is
            // refused.
            if (&line != &contents.extents.back() ||
                extent.numSectors > kMaxSectors - params.startSector) {
                Log("DISKLIB-DSCPTR: Capacity of [%d]: %s changed from %lu to %lu.  Disk "
                    "corrupted.\n",
                    index, line.text.c_str(), line.size, extent.numSectors);
                return DISKLIB_INVALIDDISK;
            }
            line.size = extent.numSectors;
            descriptor->dirty = true;
        }
        // Takes over the access that the opened extent reports. This alone doesn't make the
        // descriptor dirty.
        line.access = extent.access;
        params.startSector += line.size;
        if (!(params.flags & OPEN_NOIO)) {
            Log("DISKLIB-DSCPTR: Opened [%d]: %s (%#x)\n", index, line.text.c_str(), params.flags);
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError OpenIdentified(DiskDescriptor* descriptor, std::string_view bytes, uint32_t openFlags,
                            DescriptorOpenContext* context, DiskExtentList* extents,
                            std::shared_ptr<CryptoDataKey>* dataKey) {
    DiskExtentOpenParams params = {.flags = openFlags, .lock = context->lock};
    DiskLibError error;
    if (HasText(descriptor->kind)) {
        error = ReadContents(descriptor, bytes, context->ring);
    } else if (descriptor->kind == DescriptorKind::LegacyText) {
        error = DescriptorReadLegacy(bytes, &descriptor->contents);
    } else {
        // Kinds without a text go their own way here, past the lookup of a data key; `dataKey`
        // stays as the caller passed it.
        return DescriptorOpenImage(descriptor, params, extents);
    }
    if (!DiskLib_Failed(error)) {
        error = FindDataKey(descriptor->contents, openFlags, context, dataKey);
    }
    params.dataKey = *dataKey;
    return DiskLib_Failed(error) ? error
                                 : DescriptorOpenExtents(descriptor, openFlags, params, extents);
}

}  // namespace

// The extents of the cluster file system are plain files once they have been copied to this host.
DiskLibError DescriptorOpenExtent(const DescriptorExtent& line, DiskExtentOpenParams params,
                                  const std::string& directory,
                                  std::unique_ptr<DiskExtent>* extent) {
    params.access = line.access;
    params.numSectors = line.size;
    params.kind = line.kind;
    // Changes go to a copy: the descriptor keeps the stored wording, and the fallback below needs
    // the line as it was. For EXTENT_KLFS, "disk-flat.vmdk" in quotes is followed by a space and
    // 0.
    std::string text = line.text;
    if (line.kind == EXTENT_KLFS) {
        params.kind = EXTENT_FLAT;
        text += " 0";
    } else if (line.kind == EXTENT_KLFSSPARSE || line.kind == EXTENT_SESPARSE) {
        params.kind = EXTENT_SPARSE;
        text += DiskLib_CreateTypeName(line.kind == EXTENT_SESPARSE ? DISKLIB_TYPE_SESPARSE
                                                                    : DISKLIB_TYPE_KLFS_SPARSE);
    }
    const DiskLibError error = DiskExtent_Open(params, text, directory, extent);
    // An extent of zeros takes the place of one that can't be opened. It gets the same start and
    // size, so the extents behind it keep their positions. DescriptorOpen allows this flag only
    // together with OPEN_NOIO.
    if (DiskLib_Failed(error) && (params.flags & OPEN_SKIP_SIZE_CHECK)) {
        params.kind = EXTENT_ZERO;
        return DiskExtent_Open(params, line.text, directory, extent);
    }
    return error;
}

// Works on a temporary record and takes no lock. The kind is handed over on failure too, and may
// then be just the default, Text.
DiskLibError DescriptorIdentify(const std::string& path, DescriptorKind* kind) {
    DiskDescriptor descriptor = {.path = path};
    std::string bytes;
    const DiskLibError error = DescriptorOpenInt(&descriptor, &bytes);
    *kind = descriptor.kind;
    return error;
}

DiskLibError DescriptorOpen(const std::string& path, uint32_t openFlags,
                            DescriptorOpenContext* context, DiskDescriptor* descriptor,
                            DiskExtentList* extents, std::shared_ptr<CryptoDataKey>* dataKey) {
    // Skipping the size check lets DescriptorOpenExtent put zeros in place of lost data, so it is
    // refused where data could be read or written.
    if ((openFlags & OPEN_SKIP_SIZE_CHECK) && !(openFlags & OPEN_NOIO)) {
        Log("DISKLIB-DSCPTR: %s : Invalid disk open flags (0x%x)\n", __func__, openFlags);
        return DISKLIB_INVAL;
    }
    descriptor->path = path;
    std::string bytes;
    DiskLibError error = DescriptorLock(descriptor, openFlags);
    if (!DiskLib_Failed(error)) {
        error = DescriptorOpenInt(descriptor, &bytes);
    }
    if (DiskLib_Failed(error)) {
        return error;
    }
    error = OpenIdentified(descriptor, bytes, openFlags, context, extents, dataKey);
    if (DiskLib_Failed(error)) {
        // The caller gets either all extents or none. The locks are not released here; they belong
        // to the record.
        for (std::unique_ptr<DiskExtent>& extent : *extents) {
            DiskExtent_Close(std::move(extent));
        }
        extents->clear();
        const DiskLibError locked = DiskLib_MakeErrorFromFileIO(FIO_LOCK_FAILED);
        if (error != locked) {  // that has told which file
            DiskLib_SetLastFailedDescriptor(path);
        }
        // Gives callers one error for a locked file, whichever layer noticed it. It comes after
        // the test above, so in this case the descriptor's path has been recorded as the failed
        // one.
        if (error == DiskLib_MakeErrorFromObjLib(ObjLib_MakeAIOMgrError(AIOMGR_FILE_LOCKED))) {
            error = locked;  // by another name
        }
    }
    return error;
}

DiskLibError DescriptorReread(DiskDescriptor* descriptor, const KeySafeUserRing* ring) {
    if (!HasText(descriptor->kind)) {
        return DISKLIB_SUCCESS;
    }
    // Everything is read into a second record, so each failure on the way leaves the caller's
    // untouched. DescriptorOpenInt takes no locks, and so this doesn't collide with the ones being
    // held.
    DiskDescriptor fresh = {.path = descriptor->path};
    std::string bytes;
    DiskLibError error = DescriptorOpenInt(&fresh, &bytes);
    if (!DiskLib_Failed(error)) {
        // A file that has turned into another kind in the meantime can't replace a text whose
        // extents are open.
        error = HasText(fresh.kind) ? ReadContents(&fresh, bytes, ring) : DISKLIB_INVALIDDISK;
    }
    // The extents stay open, and each has its line.
    if (!DiskLib_Failed(error) &&
        fresh.contents.extents.size() != descriptor->contents.extents.size()) {
        error = DISKLIB_INVALIDDISK;
    }
    if (!DiskLib_Failed(error)) {
        // The locks have to move over before the assignment, which replaces the whole record and
        // would otherwise drop them while the extents are still open.
        fresh.lock = std::move(descriptor->lock);
        fresh.extentLocks = std::move(descriptor->extentLocks);
        *descriptor = std::move(fresh);
    }
    return error;
}

void DiskLib_SetLastFailedDescriptor(const std::string& path) {
    const std::lock_guard guard(lastFailedLock);
    lastFailed = path;
}

// Returns a copy made under the lock, so the caller's string is unaffected by later failures.
std::string DiskLib_GetLastFailedDescriptor() {
    const std::lock_guard guard(lastFailedLock);
    return lastFailed;
}
