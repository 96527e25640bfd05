// What the formats share that keep an extent in one object: its name, its open, its transfers, and
// the slots that only concern the object.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/disklib/diskLibOptions.h"
#include "lib/disklib/extent.h"
#include "lib/disklib/openFlags.h"

struct FileExtent : DiskExtent {
    using DiskExtent::DiskExtent;

    bool IsReadOnly() const { return (flags & OPEN_RDONLY) != 0; }
    bool IsForInfoOnly() const { return (flags & OPEN_NOIO) != 0; }

    std::string path;
    std::string descriptorDir;
    OwnedObject object;
};

constexpr uint64_t SectorsToBytes(uint64_t sectors) { return sectors * DISKLIB_SECTOR_SIZE; }
// Neither of these can overflow.
constexpr uint64_t DivideRoundingUp(uint64_t value, uint64_t unit) {
    return value / unit + (value % unit != 0 ? 1 : 0);
}
constexpr bool RangeLiesWithin(uint64_t start, uint64_t length, uint64_t limit) {
    return start <= limit && length <= limit - start;
}

// How an open went. The reason is for the log.
struct [[nodiscard]] ExtentOpenResult {
    DiskLibError error = DISKLIB_SUCCESS;
    const char* reason = "";

    bool Failed() const { return DiskLib_Failed(error); }
};

// ---- Names --------------------------------------------------------------------------------------

// A relative file name, made to start from the directory; anything else as it is.
std::string ExtentFile_Resolve(const std::string& name, const std::string& descriptorDir);
// The reverse, for a file that lies in the directory itself.
std::string ExtentFile_NameInLine(const std::string& path, const std::string& descriptorDir);

// ---- Opening ------------------------------------------------------------------------------------

// Opens the object at extent->path as the extent's flags say.
ExtentOpenResult ExtentFile_OpenObject(FileExtent* extent);
// The whole open of a format whose line is a name in quotes: opens that object, and has `load` read
// and check it. A failure is logged behind `logPrefix`.
[[nodiscard]] DiskLibError ExtentFile_Open(const char* logPrefix,
                                           std::unique_ptr<FileExtent> record,
                                           std::string_view line, const std::string& descriptorDir,
                                           ExtentOpenResult (*load)(FileExtent* extent),
                                           std::unique_ptr<DiskExtent>* extent);
// Takes the size of an extent whose line gave none, and refuses a line that claims more than the
// image has.
ExtentOpenResult ExtentFile_TakeCapacity(FileExtent* extent, uint64_t capacity);
// Waits for the extent's requests first.
[[nodiscard]] DiskLibError ExtentFile_Close(FileExtent* extent, const char* logPrefix,
                                            const char* caller);

// ---- Transfers ----------------------------------------------------------------------------------

// These block, and take any offset, length and memory, also on an object with direct I/O.
[[nodiscard]] DiskLibError ExtentFile_Read(ObjLibHandle object, void* buffer, size_t bytes,
                                           uint64_t offsetBytes);
[[nodiscard]] DiskLibError ExtentFile_Write(ObjLibHandle object, const void* buffer, size_t bytes,
                                            uint64_t offsetBytes);
[[nodiscard]] DiskLibError ExtentFile_GetSize(ObjLibHandle object, uint64_t* bytes);
[[nodiscard]] DiskLibError ExtentFile_Truncate(ObjLibHandle object, uint64_t bytes);

// What a walk over a request does with the pieces that the extent holds: DiskExtent_IssueIO
// forwards them like all others, and DiskExtent_RWv transfers them.
enum class ExtentOwnPieces { Forward, Transfer };

// Moves a piece from or to that sector of the object, and credits the counter.
void ExtentFile_Queue(FileExtent* extent, const std::shared_ptr<CryptoDataKey>& dataKey,
                      const IOVector& piece, uint64_t fileSector, DiskLibIOCounter* counter);

// Add to a list of entries: those of a piece, cut to its length; and the shared zeros.
void ExtentFile_AppendEntries(const IOVector& piece, std::vector<iovec>* entries);
void ExtentFile_AppendZeros(uint64_t bytes, std::vector<iovec>* entries);
bool ExtentFile_IsZero(std::span<const iovec> entries);

// ---- Information --------------------------------------------------------------------------------

// With the capacity of the extent's head.
[[nodiscard]] DiskLibError ExtentFile_GetInfo(const FileExtent& extent, DescriptorExtentKind kind,
                                              DiskExtentInfo* info);

// Marks allocated sectors in the bitmap of DiskExtent_GetAllocatedSectorChunks.
struct ExtentChunkMarker {
    // What lies outside the range that was asked for is left out.
    void Mark(uint64_t sector, uint64_t sectors) const;

    uint64_t chunkSectors;
    uint64_t start;
    uint64_t count;
    uint64_t bitmapSector;
    BitVector* bitmap;
};

// ---- Slots for any FileExtent -------------------------------------------------------------------

void ExtentFile_SetInfo(DiskExtent* extent, const DiskExtentInfo& info);
bool ExtentFile_Poll(DiskExtent* extent);
DiskLibError ExtentFile_SetIOMode(DiskExtent* extent, uint32_t mode);
DiskLibError ExtentFile_Sync(DiskExtent* extent);
// Both by the size of the object.
DiskLibError ExtentFile_GetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes);
DiskLibError ExtentFile_GetSpaceUsedInfo(DiskExtent* extent, DiskExtentFileSpace* space);
