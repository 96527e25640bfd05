/*
 * Links an extent format to the object layer. An open takes the quoted name from the extent line,
 * resolves it, opens the object and lets the format's own load check it; the caller gets the
 * record after all of that has succeeded. Blocking transfers widen unaligned ranges to whole
 * sectors, while queued ones report to a counter. The slots at the end cast to FileExtent
 * unchecked, so a format may use them if its record derives from that type. Requests under way use
 * the object's handle, so it has to stay open until polling finds none left.
 */
#include "lib/disklib/common/extentFile.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/disklib/encryptedIO.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/containers/bitVector.h"

namespace {

FileExtent& AsFile(DiskExtent* extent) { return *static_cast<FileExtent*>(extent); }

bool IsSectorAligned(const void* buffer, size_t bytes, uint64_t offset) {
    // Or-ing keeps every low bit that is set in one of the three, so a single remainder tests them
    // all. Memory at 0x1000, 512 bytes and offset 100 leave 100, which is not aligned. This relies
    // on the sector size being a power of two.
    return (reinterpret_cast<uintptr_t>(buffer) | bytes | offset) % DISKLIB_SECTOR_SIZE == 0;
}

// The whole sectors around a range of bytes.
struct Window {
    // For 100 bytes at offset 1000, skip is 488, start is 512, and the 588 bytes from there round
    // up to a length of 1024.
    Window(size_t bytes, uint64_t offset)
        : skip(offset % DISKLIB_SECTOR_SIZE),
          start(offset - skip),
          length(SectorsToBytes(DivideRoundingUp(skip + bytes, DISKLIB_SECTOR_SIZE))),
          buffer(length) {}

    // The members are initialised in the order of these declarations, and each builds on earlier
    // ones, so the order must stay.
    const size_t skip;
    const uint64_t start;
    const size_t length;
    const DiskLibSectorBuffer buffer;
};

}  // namespace

// ---- Names --------------------------------------------------------------------------------------

std::string ExtentFile_Resolve(const std::string& name, const std::string& descriptorDir) {
    // With the directory "/disks", "a.vuvu" becomes "/disks/a.vuvu". A name that is not a file
    // path means nothing to a directory and would be spoiled by joining.
    return descriptorDir.empty() || File_IsFullPath(name) || !ObjLib_IsFilePath(name)
               ? name
               : File_PathJoin(descriptorDir, name);
}

std::string ExtentFile_NameInLine(const std::string& path, const std::string& descriptorDir) {
    std::string directory;
    std::string name;
    File_GetPathName(path, &directory, &name);
    // Compares the directories as text, without trailing slashes. One that is spelled differently
    // counts as elsewhere, and the path is then kept in full, which still finds the file.
    const bool liesThere =
        !descriptorDir.empty() && ObjLib_IsFilePath(path) &&
        File_TrimTrailingSlashes(directory) == File_TrimTrailingSlashes(descriptorDir);
    return liesThere ? name : path;
}

// ---- Opening ------------------------------------------------------------------------------------

ExtentOpenResult ExtentFile_OpenObject(FileExtent* extent) {
    // Even an open for information reads headers and sizes. The descriptor's locks belong to names,
    // of which the file may have others.
    uint32_t flags = (DiskLib_ObjOpenFlags(extent->flags) | FIO_READ) & ~ObjLibOpenNoIO;
    // Swaps the lock on the name for one on the contents, so that two names of the same file
    // exclude each other. An open for information takes neither, and so does not compete with
    // whoever uses the disk.
    if (flags & FIO_LOCKFILE) {
        flags &= ~FIO_LOCKFILE;
        flags |= extent->IsForInfoOnly() ? uint32_t{0} : FIO_LOCK_CONTENTS;
    }
    const ObjLibError error = ObjLib_Open({.path = extent->path,
                                           .flags = flags,
                                           .lockRetries = DiskLib_OpenRetries(extent->flags),
                                           .aioMgrName = diskLibMiscOptions.aioMgrName.c_str(),
                                           .directory = extent->descriptorDir},
                                          extent->object.Out());
    // Chooses the text for the log alone; the error passed on is the same in both cases.
    const bool noManager = error == ObjLib_MakeAIOMgrError(AIOMGR_NO_MANAGER);
    return {DiskLib_MakeErrorFromObjLib(error),
            noManager ? "aiomgr not registered" : "ObjLib_Open failed"};
}

DiskLibError ExtentFile_Open(const char* logPrefix, std::unique_ptr<FileExtent> record,
                             std::string_view line, const std::string& descriptorDir,
                             ExtentOpenResult (*load)(FileExtent* extent),
                             std::unique_ptr<DiskExtent>* extent) {
    const size_t first = line.find('"');
    const size_t last = line.rfind('"');
    // The two positions are equal when there is no quote at all, both being npos, and when there
    // is a single one.
    const bool parsed = first != last;
    // Starts out as the parse failure. If the line has no name, the steps below are skipped and
    // this is what gets logged.
    ExtentOpenResult result = {DISKLIB_INVALIDDISK,
                               first == line.npos ? "Failed to parse first quote in extent line."
                                                  : "Failed to parse last quote in extent line."};
    // Lets the log show the whole line if no name can be taken from it.
    record->path = line;
    if (parsed) {
        // Takes what lies between the outermost quotes, so a quote inside the name stays part of
        // it.
        record->path = ExtentFile_Resolve(std::string(line.substr(first + 1, last - first - 1)),
                                          descriptorDir);
        // Has to be set before the open, which hands the directory on to ObjLib_Open.
        record->descriptorDir = descriptorDir;
        result = ExtentFile_OpenObject(record.get());
    }
    if (!result.Failed()) {
        // The format reads its headers here, so it can count on an open object.
        result = load(record.get());
    }
    if (result.Failed()) {
        Log("%s \"%s\" : failed to %s (%d): %s\n", logPrefix, record->path.c_str(),
            parsed ? "open" : "parse", result.error, result.reason);
        // The record is destroyed on the way out, and the caller's *extent has not been touched.
        return result.error;
    }
    *extent = std::move(record);
    return DISKLIB_SUCCESS;
}

ExtentOpenResult ExtentFile_TakeCapacity(FileExtent* extent, uint64_t capacity) {
    // A smaller size in the line is kept: with a capacity of 2048, a line that says 1000 stays at
    // 1000, and one that says 0 becomes 2048.
    if (extent->numSectors == 0) {
        extent->numSectors = capacity;
    }
    // An open for information lets the excessive claim pass, so that a shortened image can still
    // be examined. numSectors then goes beyond what the object holds.
    if (extent->numSectors > capacity && !extent->IsForInfoOnly()) {
        return {DISKLIB_INVALIDDISK, "Size of extent in descriptor file larger than real size"};
    }
    return {};
}

DiskLibError ExtentFile_Close(FileExtent* extent, const char* logPrefix, const char* caller) {
    // A completion may queue the next step of its request, for which it needs the handle.
    while (ExtentFile_Poll(extent)) {
    }
    // Noted before the close, since the message below needs the number afterwards.
    const ObjLibHandle handle = extent->object.Get();
    const ObjLibError error = extent->object.Close();
    if (ObjLib_Failed(error)) {
        Log("%s%s: Failed to close objhandle %d: %s (%lu)\n", logPrefix, caller, handle,
            ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObjLib(error);
}

// ---- Transfers ----------------------------------------------------------------------------------

DiskLibError ExtentFile_Read(ObjLibHandle object, void* buffer, size_t bytes,
                             uint64_t offsetBytes) {
    // Nothing is asked of the object, so an empty transfer succeeds at any offset.
    if (bytes == 0) {
        return DISKLIB_SUCCESS;
    }
    if (!IsSectorAligned(buffer, bytes, offsetBytes)) {
        // Direct I/O demands aligned memory, length and offset, so the range goes through a buffer
        // of whole sectors.
        const Window window(bytes, offsetBytes);
        const ObjLibError error =
            ObjLib_Read(object, window.buffer.Data(), window.length, window.start);
        if (!ObjLib_Failed(error)) {
            memcpy(buffer, window.buffer.Data() + window.skip, bytes);
        }
        // An object that ends inside the last sector may still have the bytes themselves.
        if (error != OBJLIB_READ_EOF) {
            return DiskLib_MakeErrorFromObjLib(error);
        }
    }
    // Serves aligned reads, and the second try after an end of file. In an object of 700 bytes,
    // 100 bytes at 600 need the window from 512 to 1024, which ends too late, but the bytes from
    // 600 to 700 are there.
    return DiskLib_MakeErrorFromObjLib(ObjLib_Read(object, buffer, bytes, offsetBytes));
}

DiskLibError ExtentFile_Write(ObjLibHandle object, const void* buffer, size_t bytes,
                              uint64_t offsetBytes) {
    if (bytes == 0) {
        return DISKLIB_SUCCESS;
    }
    if (IsSectorAligned(buffer, bytes, offsetBytes)) {
        return DiskLib_MakeErrorFromObjLib(ObjLib_Write(object, buffer, bytes, offsetBytes));
    }
    const Window window(bytes, offsetBytes);
    uint8_t* const data = window.buffer.Data();
    // The sectors at the edges hold bytes that are not ours, so they are read first and written
    // back. If the length equals the bytes, skip is 0 and just the memory was unaligned, so there
    // is nothing to preserve. Callers must not run two such writes on the same sector at once, as
    // one could put back what the other has replaced.
    ObjLibError error = window.length != bytes
                            ? ObjLib_Read(object, data, window.length, window.start)
                            : OBJLIB_SUCCESS;
    // After a failed read the buffer does not hold the neighbouring bytes, and writing it would
    // destroy them.
    if (!ObjLib_Failed(error)) {
        memcpy(data + window.skip, buffer, bytes);
        error = ObjLib_Write(object, data, window.length, window.start);
    }
    return DiskLib_MakeErrorFromObjLib(error);
}

DiskLibError ExtentFile_GetSize(ObjLibHandle object, uint64_t* bytes) {
    return DiskLib_MakeErrorFromObjLib(ObjLib_GetSize(object, bytes));
}

DiskLibError ExtentFile_Truncate(ObjLibHandle object, uint64_t bytes) {
    return DiskLib_MakeErrorFromObjLib(ObjLib_Truncate(object, bytes));
}

void ExtentFile_Queue(FileExtent* extent, const std::shared_ptr<CryptoDataKey>& dataKey,
                      const IOVector& piece, uint64_t fileSector, DiskLibIOCounter* counter) {
    // The offset is the place in the object, which the format has worked out; it need not match
    // the sector's place on the disk.
    const ObjLibIORequest request = {
        .entries = {piece.entries, piece.numEntries},
        .write = !piece.read,
        .offset = SectorsToBytes(fileSector),
        .size = piece.numBytes,
        .done = DiskLibIOCounter_PieceDone,
        .clientData = DiskLibIOCounter_PieceCreate(counter, piece.numBytes, extent->lock),
    };
    // The encryption is given the sector counted from the start of the disk, not of the file, so
    // reads and writes of the same data must arrive with the same startSector. The return value is
    // dropped because the outcome reaches the counter through the completion.
    static_cast<void>(DiskLibEncryptedQueue(dataKey, extent->object.Get(), request,
                                            extent->startSector + piece.startSector));
}

// For a piece of 5120 bytes over two entries of 4096, this adds 4096 and 1024. The new entries
// point into the same memory, which must outlive their use.
void ExtentFile_AppendEntries(const IOVector& piece, std::vector<iovec>* entries) {
    uint64_t left = piece.numBytes;
    for (uint32_t i = 0; i < piece.numEntries && left > 0; i++) {
        const size_t length = std::min<uint64_t>(piece.entries[i].iov_len, left);
        entries->push_back({piece.entries[i].iov_base, length});
        left -= length;
    }
}

void ExtentFile_AppendZeros(uint64_t bytes, std::vector<iovec>* entries) {
    while (bytes > 0) {
        // All of these entries share one buffer, so the list may serve as the source of a write
        // but never as the target of a read.
        entries->push_back(
            {DiskLibZeroBuffer(), std::min<uint64_t>(bytes, DISKLIB_ZERO_BUFFER_SIZE)});
        bytes -= entries->back().iov_len;
    }
}

bool ExtentFile_IsZero(std::span<const iovec> entries) {
    const IOVector vector = {.numEntries = static_cast<uint32_t>(entries.size()),
                             .entries = const_cast<iovec*>(entries.data())};
    return IOV_IsZero(&vector);
}

// ---- Information --------------------------------------------------------------------------------

DiskLibError ExtentFile_GetInfo(const FileExtent& extent, DescriptorExtentKind kind,
                                DiskExtentInfo* info) {
    info->fileName = extent.path;
    info->capacity = extent.numSectors;
    info->kind = kind;
    // The handle is lent: the extent still owns it, and it is of no use after the extent is
    // closed.
    info->object = extent.object.Get();
    return DiskLib_MakeErrorFromObjLib(
        ObjLib_GetExtParams(extent.path, extent.descriptorDir, &info->objParams));
}

// Rounds outwards, so a chunk with a single allocated sector is marked whole. With chunks of 128,
// start and count of 1000 and bitmapSector 0, sectors 1100 to 1300 are 100 to 300 from the start,
// which marks chunks 0, 1 and 2.
void ExtentChunkMarker::Mark(uint64_t sector, uint64_t sectors) const {
    const uint64_t from = std::max(sector, start);
    const uint64_t to = std::min(sector + sectors, start + count);
    if (from >= to) {
        return;
    }
    // bitmapSector shifts the result for a bitmap in which the range does not begin at bit 0.
    const uint64_t first = (from - start + bitmapSector) / chunkSectors;
    const uint64_t end =
        std::min(DivideRoundingUp(to - start + bitmapSector, chunkSectors), bitmap->numBits);
    // The end was cut to the size of the bitmap, so a range that lies wholly behind it comes out
    // empty here.
    if (first < end) {
        BitVector_FillRange(bitmap, first, end - first);
    }
}

// ---- Slots --------------------------------------------------------------------------------------

void ExtentFile_SetInfo(DiskExtent* extent, const DiskExtentInfo& info) {
    // Takes over the name and nothing else; the open object stays as it is.
    AsFile(extent).path = info.fileName;
}

bool ExtentFile_Poll(DiskExtent* extent) {
    const OwnedObject& object = AsFile(extent).object;
    // Without an object there is nothing to wait for, and the false ends the loop in
    // ExtentFile_Close.
    return object && ObjLib_Wait(object.Get());
}

DiskLibError ExtentFile_SetIOMode(DiskExtent* extent, uint32_t mode) {
    const OwnedObject& object = AsFile(extent).object;
    // A closed extent and any other mode are passed over as a success, not refused.
    if (!object || (mode != DISK_IO_MODE_SYNC && mode != DISK_IO_MODE_ASYNC)) {
        return DISKLIB_SUCCESS;
    }
    return DiskLib_MakeErrorFromObjLib(
        ObjLib_ForceSyncMode(object.Get(), mode == DISK_IO_MODE_SYNC));
}

DiskLibError ExtentFile_Sync(DiskExtent* extent) {
    const FileExtent& file = AsFile(extent);
    // Such an extent has written nothing that would need to reach the host's storage.
    if (file.IsReadOnly() || file.IsForInfoOnly()) {
        return DISKLIB_SUCCESS;
    }
    // The host tells only one of the syncs that run side by side of what it has lost.
    uint64_t failedBefore = 0, failedAfter = 0;
    static_cast<void>(ObjLib_CountFailedSyncs(file.object.Get(), &failedBefore));
    const DiskLibError error = DiskLib_MakeErrorFromObjLib(ObjLib_Sync(file.object.Get()));
    static_cast<void>(ObjLib_CountFailedSyncs(file.object.Get(), &failedAfter));
    // If the count of failures moved while this sync ran, it fails with EIO even though its own
    // call went well, since the lost data may have been this extent's. An error of its own comes
    // first.
    return DiskLib_FirstError(
        error, failedBefore == failedAfter ? DISKLIB_SUCCESS : DiskLib_MakeErrorFromErrno(EIO));
}

DiskLibError ExtentFile_GetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes) {
    const DiskLibError error =
        ExtentFile_GetSize(AsFile(extent).object.Get(), &sizes->logicalBytes);
    // Holes in the object are not deducted, so all three figures are the same.
    sizes->allocatedBytes = sizes->uniqueBytes = sizes->logicalBytes;
    return error;
}

DiskLibError ExtentFile_GetSpaceUsedInfo(DiskExtent* extent, DiskExtentFileSpace* space) {
    space->fileName = AsFile(extent).path;
    return ExtentFile_GetSize(AsFile(extent).object.Get(), &space->bytes);
}
