// Sparse Parallels images. Integers are little-endian.
//
//     offset  length
//     0       16      "WithoutFreeSpace"
//     20      4 each  heads, cylinders, sectors of a block, number of blocks, capacity in sectors
//     64      4 each  for each block, its sector in the file; or 0
//
// No block is ever added, so only an image that has them all can be opened for writing.
#include <algorithm>
#include <cstring>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/foreign/foreignImage.h"
#include "lib/disklib/foreign/parallelsDescriptor.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr char kLogPrefix[] = "DISKLIB-PARALLELSSPARSE:";
constexpr std::string_view kMagic = "WithoutFreeSpace";
constexpr size_t kHeaderBytes = 64;
enum HeaderOffset : size_t {
    kHeadsAt = 20,
    kCylindersAt = 24,
    kBlockSectorsAt = 28,
    kBlockCountAt = 32,
    kCapacityAt = 36
};

constexpr uint64_t kMaxBlocks = 1 << 27;  // the table is held in memory
constexpr uint32_t kSectorsPerTrack = 63;
constexpr uint32_t kVirtualHWVersion = 14;

struct Header {
    uint32_t heads;
    uint32_t cylinders;
    uint32_t blockSectors;
    uint32_t blockCount;
    uint32_t capacity;
};

struct ParallelsExtent : FileExtent {
    using FileExtent::FileExtent;

    Header header = {};
    // Sector s of the extent is sector imageOffset + s of the image, and block numbers count from
    // the image's start, not the extent's.
    uint64_t imageOffset = 0;
    std::vector<uint32_t> blocks;  // as far as the extent needs them
};

// The cast is unchecked. It holds because kInterface, which leads here, is given to no other type
// than ParallelsExtent.
ParallelsExtent& AsParallels(DiskExtent* extent) { return *static_cast<ParallelsExtent*>(extent); }

std::optional<Header> ReadHeader(ObjLibHandle file) {
    uint64_t size;
    uint8_t bytes[kHeaderBytes];
    if (DiskLib_Failed(ExtentFile_GetSize(file, &size)) || size < DISKLIB_SECTOR_SIZE ||
        DiskLib_Failed(ExtentFile_Read(file, bytes, sizeof bytes, 0)) ||
        memcmp(bytes, kMagic.data(), kMagic.size()) != 0) {
        return std::nullopt;
    }
    const auto field = [&](size_t offset) { return LoadLittleEndian<uint32_t>(bytes + offset); };
    return Header{field(kHeadsAt), field(kCylindersAt), field(kBlockSectorsAt),
                  field(kBlockCountAt), field(kCapacityAt)};
}

// Loads the entries up to the extent's end, not the whole table. With blocks of 100 sectors,
// offset 0 and 250 sectors, end is 250, needed 3 and tableEnd 64 + 12 = 76. A blockCount of 2
// still passes, as the partial last block raises present to 3.
bool LoadTable(ParallelsExtent* extent, uint64_t fileBytes) {
    const uint64_t blockSectors = extent->header.blockSectors;
    const uint64_t end = extent->imageOffset + extent->numSectors;
    const uint64_t needed = DivideRoundingUp(end, blockSectors);
    // A last block that is only partly used may be missing from the count.
    const uint64_t present =
        uint64_t{extent->header.blockCount} + (end % blockSectors != 0 ? 1 : 0);
    const uint64_t tableEnd = kHeaderBytes + needed * sizeof(uint32_t);
    // Both limits are tested before resize, so a header can't demand more memory than kMaxBlocks
    // entries or than the file has room for.
    if (needed > std::min(present, kMaxBlocks) || tableEnd > fileBytes) {
        return false;
    }
    extent->blocks.resize(needed);
    if (DiskLib_Failed(ExtentFile_Read(extent->object.Get(), extent->blocks.data(),
                                       tableEnd - kHeaderBytes, kHeaderBytes))) {
        return false;
    }
    for (uint64_t block = 0; block < needed; block++) {
        const uint64_t offset = SectorsToBytes(extent->blocks[block]);
        // The last block needs to be in the file just as far as the extent uses it: 50 of 100
        // sectors for an end of 250.
        const uint64_t bytes = SectorsToBytes(std::min(blockSectors, end - block * blockSectors));
        // 0 marks an absent block and passes. Other blocks must start after the table, or a
        // guest's write could change the header or the table, and must end within the file.
        if (offset != 0 && (offset < tableEnd || !RangeLiesWithin(offset, bytes, fileBytes))) {
            Log("DISKLIB-PARALLELSSPARSE: blockTable pointing beyond EOF \n");
            return false;
        }
    }
    return !ForeignImage_BlocksOverlap(extent->blocks, 0, blockSectors);
}

// Passed to ExtentFile_Open as the step that fills the record. The order matters: LoadTable uses
// the header's block size and the extent's numSectors, so the header and the capacity come first.
ExtentOpenResult Load(FileExtent* base) {
    ParallelsExtent* const extent = &AsParallels(base);
    const std::optional<Header> header = ReadHeader(extent->object.Get());
    // The block size is a divisor in LoadTable, Walk and the chunk query, so 0 is refused here.
    if (!header || header->blockSectors == 0) {
        return {DISKLIB_INVALIDDISK, "Failed to load header."};
    }
    extent->header = *header;
    uint64_t fileBytes;
    if (const DiskLibError error = ExtentFile_GetSize(extent->object.Get(), &fileBytes);
        DiskLib_Failed(error)) {
        return {error, "Failed to determine file size."};
    }
    if (const ExtentOpenResult result = ExtentFile_TakeCapacity(extent, header->capacity);
        result.Failed()) {
        return result;
    }
    if (!LoadTable(extent, fileBytes)) {
        return {DISKLIB_INVALIDDISK, "ParallelsSparseCacheBlockTable Failed."};
    }
    // Counts the loaded entries, so absent blocks past the extent's end don't matter. With one
    // absent inside, a read-only open still succeeds, but an open for writing gets
    // DISKLIB_OPENRDONLY.
    const bool isWritable = std::ranges::count(extent->blocks, 0u) == 0;
    return {extent->IsReadOnly() || isWritable ? DISKLIB_SUCCESS : DISKLIB_OPENRDONLY,
            "The image lacks blocks that a guest may write."};
}

DiskLibError ParallelsSparseExtentClose(DiskExtent* extent) {
    return ExtentFile_Close(&AsParallels(extent), kLogPrefix, __func__);
}

// Cuts the request where blocks end. With blocks of 100 sectors, imageOffset 63 and a request for
// 50 sectors at 30, the first piece is image sectors 93 to 99 in block 0, and the second the other
// 43 from the start of block 1. Forward hands each piece to the route, marked as the extent's or
// the parent's; Transfer does the I/O for present blocks itself and forwards just the reads of
// absent ones.
void Walk(ParallelsExtent* extent, const DiskRoute& route, const IOVector& request,
          DiskLibIOCounter* counter, ExtentOwnPieces own) {
    const uint64_t blockSectors = extent->header.blockSectors;
    for (const std::unique_ptr<IOVector> rest = IOV_Duplicate(&request); rest->numSectors != 0;) {
        const uint64_t sector = extent->imageOffset + rest->startSector;
        const uint64_t within = sector % blockSectors;
        // Within the table for a request that stays inside the extent, because LoadTable sized it
        // for imageOffset + numSectors.
        const uint32_t block = extent->blocks[sector / blockSectors];
        const std::unique_ptr<IOVector> piece = IOV_Split(
            rest.get(), std::min(rest->numSectors, blockSectors - within), DISKLIB_SECTOR_SIZE);
        if (own == ExtentOwnPieces::Forward || (block == 0 && piece->read)) {
            route.forward(route, extent, *piece, counter,
                          block != 0 ? DiskPieceSource::Extent : DiskPieceSource::Parent);
        } else if (block != 0) {
            ExtentFile_Queue(extent, nullptr, *piece, block + within, counter);
        } else {
            // A write to an absent block. Nothing here can add one, so the piece is completed with
            // an error and the other pieces go on.
            DiskLibIOCounter_Done(counter, piece->numBytes, DISKLIB_NOTSUPPORTED);
        }
    }
}

void ParallelsSparseExtentIssueIO(DiskExtent* extent, const DiskRoute& route,
                                  const IOVector& request, DiskLibIOCounter* counter) {
    Walk(&AsParallels(extent), route, request, counter, ExtentOwnPieces::Forward);
}

void ParallelsSparseExtentRWv(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                              DiskLibIOCounter* counter) {
    Walk(&AsParallels(extent), route.WithoutHook(), request, counter, ExtentOwnPieces::Transfer);
}

DiskLibError ParallelsSparseExtentGetInfo(DiskExtent* extent, DiskExtentInfo* info) {
    return ExtentFile_GetInfo(AsParallels(extent), EXTENT_PARALLELSSPARSE, info);
}

DiskLibError ParallelsSparseExtentGetLegacyInfo(DiskExtent* extent, DescriptorLegacyInfo* info) {
    const Header& header = AsParallels(extent).header;
    *info = ForeignImage_LegacyInfo(header.capacity, kVirtualHWVersion);
    // Must follow the assignment above, which replaces the whole struct: the header's own geometry
    // wins over what the capacity gave.
    info->cylinders = header.cylinders;
    info->heads = header.heads;
    info->sectors = kSectorsPerTrack;
    return DISKLIB_SUCCESS;
}

DiskLibError ParallelsSparseExtentGetAllocatedSectorChunks(DiskExtent* base, uint64_t chunkSectors,
                                                           uint64_t start, uint64_t count,
                                                           uint64_t bitmapSector,
                                                           BitVector* bitmap) {
    const ParallelsExtent& extent = AsParallels(base);
    const uint64_t blockSectors = extent.header.blockSectors;
    const uint64_t first = extent.imageOffset + start;
    const ExtentChunkMarker marker = {chunkSectors, first, count, bitmapSector, bitmap};
    // Visits the blocks that the range touches, also partly: sectors 150 to 249 with blocks of 100
    // give blocks 1 and 2. For an absent block the length passed is 0.
    for (uint64_t block = first / blockSectors;
         block < DivideRoundingUp(first + count, blockSectors); block++) {
        marker.Mark(block * blockSectors, extent.blocks[block] != 0 ? blockSectors : 0);
    }
    return DISKLIB_SUCCESS;
}

// Whole blocks, without header and table: three entries of which one is 0 count as two blocks,
// even when the extent uses the last in part.
uint64_t AllocatedBytes(const ParallelsExtent& extent) {
    return SectorsToBytes((extent.blocks.size() - std::ranges::count(extent.blocks, 0u)) *
                          extent.header.blockSectors);
}

DiskLibError ParallelsSparseExtentGetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes) {
    sizes->logicalBytes = sizes->allocatedBytes = sizes->uniqueBytes =
        AllocatedBytes(AsParallels(extent));
    return DISKLIB_SUCCESS;
}

DiskLibError ParallelsSparseExtentGetSpaceUsedInfo(DiskExtent* extent, DiskExtentFileSpace* space) {
    *space = {AsParallels(extent).path, AllocatedBytes(AsParallels(extent))};
    return DISKLIB_SUCCESS;
}

// It has no line in a descriptor, and so no open by one.
const DiskExtentInterface kInterface = {
    .name = "parallelsSprase",
    .close = ParallelsSparseExtentClose,
    .issueIO = ParallelsSparseExtentIssueIO,
    .rwv = ParallelsSparseExtentRWv,
    .getInfo = ParallelsSparseExtentGetInfo,
    .getLegacyInfo = ParallelsSparseExtentGetLegacyInfo,
    .poll = ExtentFile_Poll,
    .setIOMode = ExtentFile_SetIOMode,
    .getAllocatedSectorChunks = ParallelsSparseExtentGetAllocatedSectorChunks,
    .sync = ExtentFile_Sync,
    .getSizeInfo = ParallelsSparseExtentGetSizeInfo,
    .getSpaceUsedInfo = ParallelsSparseExtentGetSpaceUsedInfo,
};

}  // namespace

bool ParallelsSparseExtent_Recognize(ObjLibHandle file) {
    const std::optional<Header> header = ReadHeader(file);
    // The count must be one block for each head of each cylinder: 16 heads and 1000 cylinders want
    // 16000. The product is taken in 64 bits, as in 32 bits 65536 times 65536 would wrap to 0.
    // Load doesn't repeat this test.
    if (header && header->blockCount != uint64_t{header->heads} * header->cylinders) {
        Log("DISKLIB-PARALLELSSPARSE: Parallels 2.x sparse disk seems to be split. Expected blocks "
            "=%u numBlocks=%u \n",
            header->heads * header->cylinders, header->blockCount);
        return false;
    }
    return header.has_value();
}

bool Parallels_IsPlainImage(const std::string& path) {
    return path.ends_with(".hdd") && File_IsFile(path);
}

bool Parallels_IsDescribedImage(const std::string& path) {
    return path.ends_with(".hds") && File_IsFile(path) &&
           File_Exists(ForeignImage_PathBeside(path, PARALLELS_DESCRIPTOR_NAME));
}

DiskLibError ParallelsSparseExtent_Open(const DiskExtentOpenParams& params, const std::string& path,
                                        uint64_t imageOffset, std::unique_ptr<DiskExtent>* extent) {
    extent->reset();
    DiskExtentOpenParams ofKind = params;
    ofKind.kind = EXTENT_PARALLELSSPARSE;
    auto record = std::make_unique<ParallelsExtent>(&kInterface, ofKind);
    // Set before ExtentFile_Open, which is given Load, because LoadTable reads the offset.
    record->imageOffset = imageOffset;
    return ExtentFile_Open(kLogPrefix, std::move(record), '"' + path + '"', "", Load, extent);
}
