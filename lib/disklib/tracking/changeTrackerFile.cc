/*
 * Turns the header of a tracking file into a struct and back, and moves runs of block stamps
 * between memory and their place behind it. ChangeTrackerFile_ReadHeader checks the sizes on which
 * the stamp offsets rest; the stamp functions take their range as given. Stamps must be written
 * before ChangeTrackerWriteHeader is called, whose first sync puts them on disk ahead of the
 * counter that vouches for them. Nothing is kept between calls: the caller holds the open file and
 * the header.
 */
#include "lib/disklib/tracking/changeTrackerFile.h"

#include <algorithm>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/createFile.h"
#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr uint32_t kMagic = 0xF61972A2;
constexpr uint32_t kVersion = 1;
constexpr uint64_t kMaxBitmapBytes = 0x40000;

enum HeaderOffset : size_t {
    kMagicAt = 0,
    kVersionAt = 4,
    kReservedAt = 8,
    kHeaderSizeAt = 12,
    kCapacityAt = 16,
    kEpochCounterAt = 24,
    kLastChangeAt = 28,
    kFlagsAt = 32,
    kBlockSizeAt = 36,
    kBlockCountAt = 40,
    kUUIDAt = 44,
};

constexpr uint64_t OffsetOfBlock(uint64_t block) {
    return CTK_HEADER_BYTES + block * sizeof(uint32_t);
}

ChangeTrackerError Report(FileIOResult result, const char* verb, const FileIODescriptor& file,
                          uint64_t offset, size_t length) {
    if (result == FIO_SUCCESS) {
        return CHANGETRACK_OK;
    }
    Warning("DISKLIB-CTK   : %s to offset %lu, len %u on \"%s\" failed.\n", verb, offset,
            static_cast<uint32_t>(length), file.fileName.c_str());
    return CHANGETRACK_IO;
}

ChangeTrackerError Read(const FileIODescriptor& file, void* buffer, size_t length,
                        uint64_t offset) {
    return Report(FileIO_Pread(file, buffer, length, offset), "Read", file, offset, length);
}

ChangeTrackerError Write(const FileIODescriptor& file, const void* buffer, size_t length,
                         uint64_t offset) {
    return Report(FileIO_Pwrite(file, buffer, length, offset), "Write", file, offset, length);
}

}  // namespace

bool ChangeTrackerFile_HasTooManyBlocks(uint64_t capacity, uint64_t blockSize) {
    // Both divisions round down. At 128 sectors a block, a capacity of 268436479 gives 262144
    // bytes and passes; one sector more gives 262145 and is too many. The block size must not be
    // 0.
    return capacity / blockSize / 8 > kMaxBitmapBytes;
}

ChangeTrackerError ChangeTrackerFile_ReadHeader(const FileIODescriptor& file,
                                                ChangeTrackerHeader* header) {
    // A crash in the creation leaves a file without a header.
    const int64_t size = FileIO_GetSize(file);
    if (size >= 0 && static_cast<uint64_t>(size) < CTK_HEADER_BYTES) {
        return CHANGETRACK_INVSIGNATURE;
    }
    const uint8_t* const bytes = header->stored.data();
    // A negative size means that it could not be found out. It skips the test above and ends here
    // as an I/O error, not as a bad signature.
    if (size < 0 || Read(file, header->stored.data(), CTK_HEADER_BYTES, 0) != CHANGETRACK_OK) {
        return CHANGETRACK_IO;
    }
    if (LoadLittleEndian<uint32_t>(bytes + kMagicAt) != kMagic) {
        return CHANGETRACK_INVSIGNATURE;
    }
    // Only newer versions are refused; a lower number passes.
    if (LoadLittleEndian<uint32_t>(bytes + kVersionAt) > kVersion) {
        return CHANGETRACK_UNKNOWNVERSION;
    }
    header->capacity = LoadLittleEndian<uint64_t>(bytes + kCapacityAt);
    header->epochCounter = LoadLittleEndian<uint32_t>(bytes + kEpochCounterAt);
    header->lastChangeEpoch = LoadLittleEndian<uint32_t>(bytes + kLastChangeAt);
    header->flags = LoadLittleEndian<uint32_t>(bytes + kFlagsAt);
    header->blockSize = LoadLittleEndian<uint32_t>(bytes + kBlockSizeAt);
    header->blockCount = LoadLittleEndian<uint32_t>(bytes + kBlockCountAt);
    header->uuid = LoadLittleEndian<UUID>(bytes + kUUIDAt);
    // The order matters: a block size of 0 must fail before the divisions. A capacity of 639995
    // with blocks of 128 needs a count of 5000 and at least 512 + 4 * 5000 = 20512 bytes; a longer
    // file passes too. The flags are left for the caller to judge, and the fields are filled in
    // even when this fails.
    const bool fits = header->blockSize != 0 &&
                      !ChangeTrackerFile_HasTooManyBlocks(header->capacity, header->blockSize) &&
                      header->blockCount == DivideRoundingUp(header->capacity, header->blockSize) &&
                      static_cast<uint64_t>(size) >= OffsetOfBlock(header->blockCount);
    return fits ? CHANGETRACK_OK : CHANGETRACK_NEEDREINIT;
}

ChangeTrackerError ChangeTrackerWriteHeader(const FileIODescriptor& file,
                                            const ChangeTrackerHeader& header) {
    // Starts from the bytes that were read, so that those from 60 on go back unchanged. In a
    // header that was never read they are zeros.
    std::array<uint8_t, CTK_HEADER_BYTES> stored = header.stored;
    uint8_t* const bytes = stored.data();
    StoreLittleEndian(bytes + kMagicAt, kMagic);
    StoreLittleEndian(bytes + kVersionAt, kVersion);
    StoreLittleEndian<uint32_t>(bytes + kReservedAt, 0);
    StoreLittleEndian<uint32_t>(bytes + kHeaderSizeAt, CTK_HEADER_BYTES);
    StoreLittleEndian(bytes + kCapacityAt, header.capacity);
    StoreLittleEndian(bytes + kEpochCounterAt, header.epochCounter);
    StoreLittleEndian(bytes + kLastChangeAt, header.lastChangeEpoch);
    StoreLittleEndian(bytes + kFlagsAt, header.flags);
    StoreLittleEndian(bytes + kBlockSizeAt, header.blockSize);
    StoreLittleEndian(bytes + kBlockCountAt, header.blockCount);
    StoreLittleEndian(bytes + kUUIDAt, header.uuid);
    // Each step runs only if the one before it succeeded. When the first sync fails, the header on
    // disk is left as it was, with the old counter.
    const bool done = FileIO_Sync(file) == FIO_SUCCESS &&
                      Write(file, bytes, stored.size(), 0) == CHANGETRACK_OK &&
                      FileIO_Sync(file) == FIO_SUCCESS;
    return done ? CHANGETRACK_OK : CHANGETRACK_IO;
}

ChangeTrackerError ChangeTrackerFile_ReadStamps(const FileIODescriptor& file, uint64_t firstBlock,
                                                std::span<uint32_t> stamps) {
    return Read(file, stamps.data(), stamps.size_bytes(), OffsetOfBlock(firstBlock));
}

ChangeTrackerError ChangeTrackerFile_WriteStamps(const FileIODescriptor& file, uint64_t firstBlock,
                                                 std::span<const uint32_t> stamps) {
    return Write(file, stamps.data(), stamps.size_bytes(), OffsetOfBlock(firstBlock));
}

bool ChangeTrackerFile_SetBlockCount(const FileIODescriptor& file, uint32_t count) {
    return FileIO_Truncate(file, OffsetOfBlock(count));
}

ChangeTrackerError ChangeTrackerFile_Create(const char* caller, const std::string& path,
                                            const std::string& permissionHint,
                                            FileIODescriptor* file) {
    // The link itself goes, and the file that it points to is left alone.
    File_UnlinkIfSymbolicLink(path);
    const bool created =
        !DiskLib_Failed(DiskLibCreateFile(path, nullptr, permissionHint, DiskLibExisting::Replace));
    if (created && FileIO_Open(file, path, FIO_READ | FIO_WRITE, FIO_ACT_OPEN) == FIO_SUCCESS) {
        return CHANGETRACK_OK;
    }
    Log("DISKLIB-CTK   : %s: Failed to %s tracker file \"%s\".\n", caller,
        created ? "open" : "create", path.c_str());
    // Only a file that was made here is removed. When the creation failed, what lies at the path
    // may be an older file.
    if (created) {
        File_Unlink(path);
    }
    return CHANGETRACK_NOTOPEN;
}

ChangeTrackerError ChangeTrackerFile_Copy(const char* caller, const FileIODescriptor& source,
                                          const std::string& path,
                                          const std::string& permissionHint,
                                          FileIODescriptor* copy) {
    if (ChangeTrackerFile_Create(caller, path, permissionHint, copy) != CHANGETRACK_OK) {
        Log("DISKLIB-CTK   : %s: Failed to create CTK file %s.\n", caller, path.c_str());
        return CHANGETRACK_NOTOPEN;
    }
    // The source's position may be anywhere, so it is set to the start first; without that the
    // copy could lack the header. The caller's descriptor is left with its position moved.
    if (FileIO_Seek(source, 0, FIO_SEEK_BEGIN) != 0 || !File_CopyFromFdToFd(source, *copy)) {
        Log("DISKLIB-CTK   : %s: Failed to copy to CTK file %s.\n", caller, path.c_str());
        // A partial copy must not stay behind to be taken for a whole history. The result is
        // dropped because the failed copy is what gets reported.
        static_cast<void>(FileIO_CloseAndUnlink(copy));
        return CHANGETRACK_IO;
    }
    return CHANGETRACK_OK;
}
