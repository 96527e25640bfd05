// VHD images. Integers are big-endian.
//
//     fixed       data | footer
//     dynamic     footer | header | block table (BAT), blocks and parent locators | footer
//
//     offset  length  footer (512 bytes; 511 at the end of old images)
//     0       8       "conectix"
//     48      8       capacity in bytes
//     60      4       DiskType
//
//     offset  length  header (1024 bytes)
//     0       8       "cxsparse"
//     16      8       the table's offset in bytes
//     28      4       its number of entries
//     32      4       bytes of a block
//     64      512     the parent's name, UTF-16
//     576     24 each eight locators: code (4), room (4), length (4), 0 (4), offset (8) of a path
//                     in little-endian UTF-16
//
// An entry of the table is the sector of a block, or all ones. A block is a sector with a bit for
// each of its sectors, the highest bit first and set for those that are in this file, and the data.
#include <algorithm>
#include <cstring>

#include "lib/disklib/common/extentFormats.h"
#include "lib/disklib/common/grainTableCache.h"
#include "lib/disklib/common/syncLedger.h"
#include "lib/disklib/foreign/foreignImage.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr char kSparsePrefix[] = "DISKLIB-VPCSPARSE:";
constexpr char kFlatPrefix[] = "DISKLIB-VPCFLAT:";

constexpr size_t kFooterBytes = 512;
constexpr size_t kHeaderBytes = 1024;
// A dynamic or differencing image begins with this much: the copy of the footer, then the header.
// ReadLead reads it in one go, and the offsets from kHeaderAt on index straight into that buffer.
constexpr size_t kLeadBytes = kFooterBytes + kHeaderBytes;
constexpr size_t kCookieBytes = 8;

enum FooterOffset : size_t { kCapacityAt = 48, kDiskTypeAt = 60 };
// From the start of the file.
enum HeaderOffset : size_t {
    kHeaderAt = kFooterBytes,
    kTableOffsetAt = kHeaderAt + 16,
    kTableEntriesAt = kHeaderAt + 28,
    kBlockBytesAt = kHeaderAt + 32,
    kParentNameAt = kHeaderAt + 64,
    kLocatorsAt = kHeaderAt + 576,
};
enum LocatorOffset : size_t { kLocatorLengthAt = 8, kLocatorOffsetAt = 16, kLocatorBytes = 24 };
enum DiskType : uint32_t { kFixed = 2, kDynamic = 3, kDifferencing = 4 };

constexpr size_t kParentNameBytes = 512;
constexpr size_t kLocators = 8;
constexpr size_t kMaxLocatorPathBytes = 4096;
constexpr uint32_t kRelativeLocator = 0x57327275;  // "W2ru"
constexpr uint32_t kAbsoluteLocator = 0x57326b75;  // "W2ku"
constexpr uint32_t kSmallBlockBytes = 512 << 10;
constexpr uint32_t kLargeBlockBytes = 2 << 20;
constexpr uint32_t kNoBlock = 0xFFFFFFFF;
// One sector has 4096 bits, which is just enough for the 4096 sectors of a large block. A small
// block has 1024 sectors and uses the first 128 bytes.
constexpr uint64_t kBitmapSectors = 1;
// Bounds both the capacity and the sectors that blocks may take, since an entry of the table has
// 32 bits and its highest value means that there is no block.
constexpr uint64_t kMaxSectors = 0xFFFFFFFF;
constexpr uint32_t kMaxGrainSectors = 128;
constexpr uint32_t kVirtualHWVersion = 14;

using Lead = std::array<uint8_t, kLeadBytes>;

// 0 for what is no footer.
uint32_t TypeOfFooter(const uint8_t* footer) {
    return memcmp(footer, "conectix", kCookieBytes) == 0
               ? LoadBigEndian<uint32_t>(footer + kDiskTypeAt)
               : 0;
}
bool IsSparseType(uint32_t type) { return type == kDynamic || type == kDifferencing; }
// Rounds down: a capacity of 1000 bytes counts as one sector.
uint64_t CapacityOfFooter(const uint8_t* footer) {
    return LoadBigEndian<uint64_t>(footer + kCapacityAt) / DISKLIB_SECTOR_SIZE;
}

// The defaults stand for a missing or unreadable footer. Type 0 is none of DiskType, so callers
// need to compare only the type.
struct LastFooter {
    uint32_t type = 0;
    uint64_t capacity = 0;
    uint64_t sector = 0;  // where it begins
};

// Both lengths of footer must begin on a sector. A file of 1049088 bytes is a multiple of 512, so
// its footer is at 1048576. With 1049087 bytes the remainder is 511 and 511 is taken off, which
// gives 1048576 again. After any other remainder the offset isn't a multiple of 512 and the result
// is empty. Only 511 bytes are read in either case, as the fields used lie near the start.
LastFooter ReadLastFooter(ObjLibHandle file) {
    uint64_t size;
    uint8_t footer[kFooterBytes - 1];
    if (DiskLib_Failed(ExtentFile_GetSize(file, &size)) || size < kFooterBytes) {
        return {};
    }
    const uint64_t offset = size - (size % DISKLIB_SECTOR_SIZE == 0 ? kFooterBytes : sizeof footer);
    if (offset % DISKLIB_SECTOR_SIZE != 0 ||
        DiskLib_Failed(ExtentFile_Read(file, footer, sizeof footer, offset))) {
        return {};
    }
    return {TypeOfFooter(footer), CapacityOfFooter(footer), offset / DISKLIB_SECTOR_SIZE};
}

// Fills the lead from the start of the file and accepts only a dynamic or differencing footer
// followed by a header. The content of the lead is of use only after true, since a failure can
// come after the read.
bool ReadLead(ObjLibHandle file, Lead* lead) {
    uint64_t size;
    if (DiskLib_Failed(ExtentFile_GetSize(file, &size)) || size < kLeadBytes ||
        DiskLib_Failed(ExtentFile_Read(file, lead->data(), kLeadBytes, 0)) ||
        !IsSparseType(TypeOfFooter(lead->data())) ||
        memcmp(&(*lead)[kHeaderAt], "cxsparse", kCookieBytes) != 0) {
        return false;
    }
    const auto blockBytes = LoadBigEndian<uint32_t>(&(*lead)[kBlockBytesAt]);
    // Other sizes are refused because later code relies on these two: the bitmap of a larger block
    // would not fit in its one sector, and a size of 0 would make the divisions by blockSectors
    // fail.
    if (blockBytes != kSmallBlockBytes && blockBytes != kLargeBlockBytes) {
        Log("DISKLIB-VPCSPARSE: %x (%u) is not a valid block size \n", blockBytes, blockBytes);
        return false;
    }
    return true;
}

// ---- Fixed images -------------------------------------------------------------------------------

struct VpcFlatExtent : FileExtent {
    using FileExtent::FileExtent;

    // In sectors, from the footer. It can be less than the data that the file has room for.
    uint64_t capacity = 0;
};

// The cast is unchecked. It holds for extents made by VpcFlatExtentOpen, whose interface leads to
// the functions below.
VpcFlatExtent& AsFixed(DiskExtent* extent) { return *static_cast<VpcFlatExtent*>(extent); }

// The data begins at sector 0, so the sector of the footer is also the number of data sectors. A
// footer at sector 2048 allows a capacity of up to 2048.
ExtentOpenResult LoadFixed(FileExtent* extent) {
    const LastFooter footer = ReadLastFooter(extent->object.Get());
    // With a capacity beyond the data, a write to the last sector would replace the footer.
    if (footer.type != kFixed || footer.capacity > footer.sector) {
        return {DISKLIB_INVALIDDISK, "Failed to load header."};
    }
    AsFixed(extent).capacity = footer.capacity;
    return ExtentFile_TakeCapacity(extent, footer.capacity);
}

DiskLibError VpcFlatExtentOpen(const DiskExtentOpenParams& params, std::string_view line,
                               const std::string& descriptorDir,
                               std::unique_ptr<DiskExtent>* extent) {
    return ExtentFile_Open(kFlatPrefix,
                           std::make_unique<VpcFlatExtent>(&vpcFlatExtentInterface, params), line,
                           descriptorDir, LoadFixed, extent);
}

DiskLibError VpcFlatExtentClose(DiskExtent* extent) {
    return ExtentFile_Close(&AsFixed(extent), kFlatPrefix, __func__);
}

// Sectors of the disk and of the file are the same here, so the start sector is passed on
// unchanged. The route isn't needed, as no sector is left to a parent.
void VpcFlatExtentRWv(DiskExtent* extent, const DiskRoute&, const IOVector& request,
                      DiskLibIOCounter* counter) {
    ExtentFile_Queue(&AsFixed(extent), nullptr, request, request.startSector, counter);
}

DiskLibError VpcFlatExtentGetInfo(DiskExtent* extent, DiskExtentInfo* info) {
    const DiskLibError error = ExtentFile_GetInfo(AsFixed(extent), EXTENT_VPCFLAT, info);
    // The capacity comes from the footer and not from the length of the file, which includes the
    // footer. It is set even when an error is returned.
    info->capacity = AsFixed(extent).capacity;
    return error;
}

DiskLibError VpcFlatExtentGetLegacyInfo(DiskExtent* extent, DescriptorLegacyInfo* info) {
    *info = ForeignImage_LegacyInfo(AsFixed(extent).capacity, kVirtualHWVersion);
    return DISKLIB_SUCCESS;
}

DiskLibError VpcFlatExtentGetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes) {
    const DiskLibError error = ExtentFile_GetSizeInfo(extent, sizes);
    sizes->logicalBytes = SectorsToBytes(AsFixed(extent).capacity);
    return error;
}

// ---- Dynamic and differencing images ------------------------------------------------------------

struct VpcSparseExtent : FileExtent {
    using FileExtent::FileExtent;

    // This and Capacity go by the copy of the footer at the start. Of the one at the end,
    // LoadDynamic uses only the type and the position.
    bool IsDifferencing() const { return TypeOfFooter(lead.data()) == kDifferencing; }
    uint64_t Capacity() const { return CapacityOfFooter(lead.data()); }

    // Kept for as long as the extent is open: its first 512 bytes are written out as the new
    // footer whenever a block is added, and FindParent looks up the name and the locators in it.
    Lead lead;
    uint64_t blockSectors = 0;
    uint64_t tableOffset = 0;      // bytes
    // Indexed by block number. An entry changes once at most, from kNoBlock to a sector when
    // AllocateBlock has succeeded, so a sector read before a wait is still right after it.
    std::vector<uint32_t> blocks;  // the table, as far as the capacity needs it
    // At first the sector of the last footer, which the next block will cover. It is also the end
    // of what the table, the blocks and the locator paths may occupy.
    uint64_t nextSector = 0;       // where the next block goes
    // Set while an AllocateBlock is under way. WritePiece keeps it.
    bool allocating = false;
    SyncLedger syncs;  // its blocks are those of the table
    // Shared by the bitmap cache and the writes that wait to add a block, so a waiter can be woken
    // for another's sake and has to test its condition again.
    ExtentWaiters waiters;
    // The key of a cached bitmap is its block number.
    GTCache bitmaps{this, &waiters, SectorsToBytes(kBitmapSectors)};
};

VpcSparseExtent& AsDynamic(DiskExtent* extent) { return *static_cast<VpcSparseExtent*>(extent); }

// Sector 0 gives 0x80 and sector 10 gives 0x20, to be used with byte 1. Sectors are counted from
// the start of the block's data, without the bitmap.
constexpr uint8_t BitOf(uint64_t sector) { return 0x80 >> sector % 8; }
bool HasSector(const uint8_t* bitmap, uint64_t sector) {
    return (bitmap[sector / 8] & BitOf(sector)) != 0;
}

// True when a bit has changed.
bool MarkSectors(uint8_t* bitmap, uint64_t first, uint64_t count) {
    bool changed = false;
    for (uint64_t sector = first; sector < first + count; sector++) {
        changed |= !HasSector(bitmap, sector);
        bitmap[sector / 8] |= BitOf(sector);
    }
    return changed;
}

// How many of the sectors from `first` on are like that one.
uint64_t RunLength(const uint8_t* bitmap, uint64_t first, uint64_t count) {
    uint64_t length = 1;
    while (length < count && HasSector(bitmap, first + length) == HasSector(bitmap, first)) {
        length++;
    }
    return length;
}

// One run that begins with a set bit and reaches the whole count means that all the bits are set.
bool HasSectors(const uint8_t* bitmap, uint64_t first, uint64_t count) {
    return HasSector(bitmap, first) && RunLength(bitmap, first, count) == count;
}

// No block may lie over the headers, the table or the footer: a guest could rewrite them through
// it.
bool LoadTable(VpcSparseExtent* extent) {
    const uint64_t entries = LoadBigEndian<uint32_t>(&extent->lead[kTableEntriesAt]);
    const uint64_t needed = DivideRoundingUp(extent->Capacity(), extent->blockSectors);
    const uint64_t tableOffset = extent->tableOffset;
    const uint64_t end = SectorsToBytes(extent->nextSector);
    // The limit on the capacity comes before the allocation below and bounds it: at most 4194304
    // entries, or 16 MB, with small blocks. The offset must be a multiple of 4 so that no entry
    // straddles two sectors.
    if (extent->Capacity() > kMaxSectors || entries < needed || tableOffset < kLeadBytes ||
        tableOffset % sizeof(uint32_t) != 0 ||
        !RangeLiesWithin(tableOffset, entries * sizeof(uint32_t), end)) {
        return false;
    }
    std::vector<uint8_t> table(needed * sizeof(uint32_t));
    if (DiskLib_Failed(
            ExtentFile_Read(extent->object.Get(), table.data(), table.size(), tableOffset))) {
        return false;
    }
    const uint64_t blockBytes = SectorsToBytes(kBitmapSectors + extent->blockSectors);
    for (size_t at = 0; at < table.size(); at += sizeof(uint32_t)) {
        const uint32_t sector = extent->blocks.emplace_back(LoadBigEndian<uint32_t>(&table[at]));
        const uint64_t offset = SectorsToBytes(sector);
        // Both ranges exclude their ends, so a block may begin right where the table ends or stop
        // right where it begins.
        const bool coversTable =
            offset < tableOffset + table.size() && tableOffset < offset + blockBytes;
        if (sector != kNoBlock &&
            (offset < kLeadBytes || coversTable || !RangeLiesWithin(offset, blockBytes, end))) {
            return false;
        }
    }
    // Two entries that shared sectors would let a write to one part of the disk change another.
    return !ForeignImage_BlocksOverlap(extent->blocks, kNoBlock,
                                       kBitmapSectors + extent->blockSectors);
}

// The order counts: ReadLead has checked the block size before it is used as a divisor, and
// LoadTable works on the fields set just before it.
ExtentOpenResult LoadDynamic(FileExtent* base) {
    VpcSparseExtent* const extent = &AsDynamic(base);
    const LastFooter footer = ReadLastFooter(extent->object.Get());
    if (!ReadLead(extent->object.Get(), &extent->lead) || !IsSparseType(footer.type)) {
        return {DISKLIB_INVALIDDISK, "Failed to load header."};
    }
    extent->nextSector = footer.sector;
    extent->blockSectors =
        LoadBigEndian<uint32_t>(&extent->lead[kBlockBytesAt]) / DISKLIB_SECTOR_SIZE;
    extent->tableOffset = LoadBigEndian<uint64_t>(&extent->lead[kTableOffsetAt]);
    if (!LoadTable(extent)) {
        return {DISKLIB_INVALIDDISK, "Reading VpcSparseCacheClumpTable Failed."};
    }
    return ExtentFile_TakeCapacity(extent, extent->Capacity());
}

DiskLibError VpcSparseExtentOpen(const DiskExtentOpenParams& params, std::string_view line,
                                 const std::string& descriptorDir,
                                 std::unique_ptr<DiskExtent>* extent) {
    return ExtentFile_Open(kSparsePrefix,
                           std::make_unique<VpcSparseExtent>(&vpcSparseExtentInterface, params),
                           line, descriptorDir, LoadDynamic, extent);
}

// The block must be in the table, because its first sector is what gets loaded. Callers hold a pin
// on the bitmap across the wait and afterwards, while they use its data.
ExtentStep LoadBitmap(VpcSparseExtent* extent, GTCache::Table* bitmap) {
    const DiskLibError error = co_await extent->bitmaps.Load(bitmap, extent->blocks[bitmap->key]);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-VPCSPARSE: \"%s\" : failed to load CM cache entry %d.\n", extent->path.c_str(),
            bitmap->key);
    }
    co_return error;
}

// Changes the file only, and without a sync. The caller updates `blocks`. With a table at 1536,
// the entry of block 3 is written at 1536 + 3 * 4 = 1548.
DiskLibError WriteTableEntry(VpcSparseExtent* extent, uint32_t block, uint32_t sector) {
    uint8_t entry[sizeof sector];
    StoreBigEndian(entry, sector);
    return ExtentFile_Write(extent->object.Get(), entry, sizeof entry,
                            extent->tableOffset + block * sizeof entry);
}

// A file without its last footer isn't recognised, so the new footer is on stable storage before
// the block covers the old one. The block in its turn is there before the table names it.
ExtentStep AllocateBlock(VpcSparseExtent* extent, const IOVector* piece) {
    const ObjLibHandle object = extent->object.Get();
    const uint64_t block = piece->startSector / extent->blockSectors;
    const uint64_t within = piece->startSector % extent->blockSectors;
    const uint64_t sector = extent->nextSector;
    const uint64_t sectors = kBitmapSectors + extent->blockSectors;
    // Tested before anything is written. It also keeps the new sector below kNoBlock, so a stored
    // entry can't be mistaken for a missing block.
    if (sector + sectors > kMaxSectors) {
        co_return DiskLib_MakeErrorFromFileIO(FIO_FILE_TOO_BIG);
    }
    const DiskLibSectorBuffer bitmap(DISKLIB_SECTOR_SIZE);
    memset(bitmap.Data(), 0, DISKLIB_SECTOR_SIZE);
    // Only the sectors of the piece are marked. The others are written as zeros but stay clear, so
    // that reads still go to the parent where there is one.
    MarkSectors(bitmap.Data(), within, piece->numSectors);
    std::vector<iovec> entries(1);
    entries[0].iov_base = bitmap.Data();
    entries[0].iov_len = DISKLIB_SECTOR_SIZE;
    // The zeros before and after the piece make the transfer cover the whole block. For 8 sectors
    // at 100 in a block of 4096 that is 1 + 100 + 8 + 3988 = 4097 sectors.
    ExtentFile_AppendZeros(SectorsToBytes(within), &entries);
    ExtentFile_AppendEntries(*piece, &entries);
    ExtentFile_AppendZeros(SectorsToBytes(extent->blockSectors - within - piece->numSectors),
                           &entries);

    // Taken before the first write. If someone else's sync fails during the transfer, a later one
    // may succeed although data was lost, so FailureSince is asked as well.
    const uint64_t numFailures = extent->syncs.NumFailures();
    DiskLibError error = ExtentFile_Write(object, extent->lead.data(), kFooterBytes,
                                          SectorsToBytes(sector + sectors));
    if (!DiskLib_Failed(error)) {
        error = extent->syncs.Sync(extent);
    }
    if (!DiskLib_Failed(error)) {
        error = co_await ExtentTask_Transfer(extent, object, entries, true, SectorsToBytes(sector),
                                             SectorsToBytes(sectors), nullptr, 0);
    }
    if (!DiskLib_Failed(error)) {
        error =
            DiskLib_FirstError(extent->syncs.Sync(extent), extent->syncs.FailureSince(numFailures));
    }
    // Neither nextSector nor the table has changed at this point, so the next attempt uses the
    // same sectors again.
    if (DiskLib_Failed(error)) {
        GUEST_LOG("DISKLIB-VPCSPARSE: \"%s\" : failed to grow disk: %s (%lx).\n",
                  extent->path.c_str(), DiskLib_Err2String(error), uint64_t{error});
        co_return error;
    }
    // The space is spent also when the next write fails, since its entry may have reached the file.
    extent->nextSector += sectors;
    error = WriteTableEntry(extent, block, sector);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-VPCSPARSE: \"%s\" : failed to write BAT to VHD disk. %lu byte(s) processed. "
            "%s (%lx).\n",
            extent->path.c_str(), uint64_t{0}, DiskLib_Err2String(error), uint64_t{error});
    } else {
        // From here on reads and writes find the block. This waits for the entry to be written, so
        // that nothing is put into a block that the file doesn't name.
        extent->blocks[block] = sector;
        // The entry has been written but not synced, so the ledger has to know of it.
        extent->syncs.Wrote(block, extent->syncs.NumFailures());
    }
    co_return error;
}

// The data goes before the bits that say it is there. Where these hide a parent's data, it is on
// stable storage by then: a power cut must not leave the bits alone.
ExtentStep WriteIntoBlock(VpcSparseExtent* extent, const IOVector* piece) {
    const uint64_t block = piece->startSector / extent->blockSectors;
    const uint64_t within = piece->startSector % extent->blockSectors;
    const uint64_t sector = extent->blocks[block];
    const GTCache::Pin bitmap = extent->bitmaps.Acquire(block);
    const std::span<const iovec> entries(piece->entries, piece->numEntries);
    DiskLibError error = co_await LoadBitmap(extent, bitmap.Get());
    if (!DiskLib_Failed(error)) {
        error = co_await ExtentTask_Transfer(extent, extent->object.Get(), entries, true,
                                             SectorsToBytes(sector + kBitmapSectors + within),
                                             piece->numBytes, nullptr, 0);
    }
    if (DiskLib_Failed(error)) {
        co_return error;
    }
    // The sync is left out when every bit is set already, as nothing of the parent becomes hidden,
    // and in a dynamic image. If the piece covers sectors 8 to 15 and byte 1 is 0xF0, the run is 4
    // of 8 and the sync is made.
    if (extent->IsDifferencing() && !HasSectors(bitmap->Data(), within, piece->numSectors)) {
        if (error = co_await extent->syncs.SyncTogether(extent); DiskLib_Failed(error)) {
            co_return error;
        }
    }
    // Even bits that were set may not be in the file yet, when another write has set them.
    bitmap->changes += MarkSectors(bitmap->Data(), within, piece->numSectors) ? 1 : 0;
    // Taken before the store, so that the ledger can tell whether a sync has failed while the
    // store was under way.
    const uint64_t numFailures = extent->syncs.NumFailures();
    error = co_await extent->bitmaps.Store(bitmap.Get(), 0, sector);
    // Recorded even when the store has failed, since part of it may have reached the file.
    extent->syncs.Wrote(block, numFailures);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-VPCSPARSE: \"%s\" : Failed to write CM %d. Requested %lu byte(s), returned "
            "%lu byte(s). %s "
            "(%lx).\n",
            extent->path.c_str(), bitmap->key, SectorsToBytes(kBitmapSectors), uint64_t{0},
            DiskLib_Err2String(error), uint64_t{error});
    }
    co_return error;
}

// The piece lies in one block. New blocks share the end of the file, so they come one at a time.
ExtentTask WritePiece(VpcSparseExtent* extent, std::unique_ptr<IOVector> piece,
                      DiskLibIOCounter* counter) {
    const uint64_t block = piece->startSector / extent->blockSectors;
    // Both conditions are tested again after each wake. When two writes hit the same missing
    // block, the second finds it in the table and goes on to WriteIntoBlock. If the first one
    // failed, the second tries to add the block itself.
    while (extent->blocks[block] == kNoBlock && extent->allocating) {
        co_await extent->waiters.Wait();
    }
    DiskLibError error;
    if (extent->blocks[block] != kNoBlock) {
        error = co_await WriteIntoBlock(extent, piece.get());
    } else {
        // There is no wait between the test in the loop and this line, so two writes can't both
        // get here.
        extent->allocating = true;
        error = co_await AllocateBlock(extent, piece.get());
        // Cleared after a failure too, or the writes that wait would never go on.
        extent->allocating = false;
        extent->waiters.WakeAll();
    }
    DiskLibIOCounter_Done(counter, piece->numBytes, error);
}

// Cuts the request into pieces that lie in one block and have one source. The route and the
// request are held by value because the caller goes on at the first wait. With blocks of 4096, 200
// sectors from 4000 are cut into 96 and 104 at least, and further wherever the bits change.
ExtentTask MapRequest(VpcSparseExtent* extent, DiskRoute route, std::unique_ptr<IOVector> rest,
                      DiskLibIOCounter* counter, ExtentOwnPieces own) {
    while (rest->numSectors != 0) {
        const uint64_t block = rest->startSector / extent->blockSectors;
        const uint64_t within = rest->startSector % extent->blockSectors;
        uint64_t count = std::min(rest->numSectors, extent->blockSectors - within);
        DiskPieceSource source = DiskPieceSource::Parent;
        if (extent->blocks[block] != kNoBlock) {
            const GTCache::Pin bitmap = extent->bitmaps.Acquire(block);
            const DiskLibError error = co_await LoadBitmap(extent, bitmap.Get());
            if (DiskLib_Failed(error)) {
                // Credits all that is left with the error. The pieces split off before have their
                // own credits, so the bytes still add up to the request.
                DiskLibIOCounter_Done(counter, rest->numBytes, error);
                break;
            }
            // Shortens the piece to the sectors whose bits are like the first one's, so that one
            // source is right for all of it.
            count = RunLength(bitmap->Data(), within, count);
            source = HasSector(bitmap->Data(), within) ? DiskPieceSource::Extent
                     : extent->IsDifferencing()        ? DiskPieceSource::Parent
                                                       : DiskPieceSource::Zeros;
        }
        const std::unique_ptr<IOVector> piece = IOV_Split(rest.get(), count, DISKLIB_SECTOR_SIZE);
        // A sector in this file is at the block's sector, plus 1 for the bitmap, plus its place in
        // the block: sector 10 of a block at 9000 is at 9011.
        if (source == DiskPieceSource::Extent && own == ExtentOwnPieces::Transfer) {
            ExtentFile_Queue(extent, nullptr, *piece,
                             extent->blocks[block] + kBitmapSectors + within, counter);
        } else {
            route.forward(route, extent, *piece, counter, source);
        }
    }
}

// Moves no data itself. Even the pieces that are in this file go to the route, marked as Extent.
void VpcSparseExtentIssueIO(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                            DiskLibIOCounter* counter) {
    MapRequest(&AsDynamic(extent), route, IOV_Duplicate(&request), counter,
               ExtentOwnPieces::Forward);
}

// Reads go through the bitmaps and may end up in the parent. Writes stay in this file, which is
// why they don't use the route.
void VpcSparseExtentRWv(DiskExtent* base, const DiskRoute& route, const IOVector& request,
                        DiskLibIOCounter* counter) {
    VpcSparseExtent* const extent = &AsDynamic(base);
    std::unique_ptr<IOVector> rest = IOV_Duplicate(&request);
    if (request.read) {
        MapRequest(extent, route.WithoutHook(), std::move(rest), counter,
                   ExtentOwnPieces::Transfer);
        return;
    }
    while (rest->numSectors != 0) {
        // Writes are cut at block boundaries only: 20 sectors from 4090 become 6 and 14 with
        // blocks of 4096. Each piece runs as a task of its own, so one may be waiting while others
        // go on.
        const uint64_t count = std::min(
            rest->numSectors, extent->blockSectors - rest->startSector % extent->blockSectors);
        WritePiece(extent, IOV_Split(rest.get(), count, DISKLIB_SECTOR_SIZE), counter);
    }
}

// Writes a block's entry and bitmap again, after a sync that has failed.
DiskLibError RestoreBlock(VpcSparseExtent* extent, uint32_t block) {
    const uint32_t sector = extent->blocks[block];
    const GTCache::Table* const cached = extent->bitmaps.Find(block);
    uint8_t bitmap[DISKLIB_SECTOR_SIZE];
    DiskLibError error = DISKLIB_SUCCESS;
    // The cached bitmap is preferred because it can have bits that never got to the file.
    // Otherwise the file's own bytes are written back, which makes them due for the next sync
    // again.
    if (cached != nullptr) {
        memcpy(bitmap, cached->Data(), sizeof bitmap);
    } else {
        error =
            ExtentFile_Read(extent->object.Get(), bitmap, sizeof bitmap, SectorsToBytes(sector));
    }
    if (!DiskLib_Failed(error)) {
        error =
            ExtentFile_Write(extent->object.Get(), bitmap, sizeof bitmap, SectorsToBytes(sector));
    }
    // The entry comes last and only if the bitmap was written, in the same order as when a block
    // is added.
    return DiskLib_Failed(error) ? error : WriteTableEntry(extent, block, sector);
}

// The file ends in its footer.
DiskLibError RestoreLength(VpcSparseExtent* extent) {
    const ObjLibHandle object = extent->object.Get();
    uint8_t last[DISKLIB_SECTOR_SIZE];
    uint64_t end;
    DiskLibError error = ExtentFile_GetSize(object, &end);
    if (!DiskLib_Failed(error)) {
        error = ExtentFile_Read(object, last, sizeof last, end - sizeof last);
    }
    return DiskLib_Failed(error) ? error
                                 : ExtentFile_Write(object, last, sizeof last, end - sizeof last);
}

// The ledger decides what has to be restored. This supplies the means: RestoreLength for the end
// of the file and RestoreBlock for a block.
DiskLibError VpcSparseExtentSync(DiskExtent* base) {
    VpcSparseExtent* const extent = &AsDynamic(base);
    return extent->syncs.SyncForCaller(extent, [](FileExtent* file) {
        VpcSparseExtent* const vhd = &AsDynamic(file);
        return vhd->syncs.Restore([vhd] { return RestoreLength(vhd); },
                                  [vhd](uint32_t block) { return RestoreBlock(vhd, block); });
    });
}

DiskLibError VpcSparseExtentClose(DiskExtent* base) {
    VpcSparseExtent* const extent = &AsDynamic(base);
    // Tasks under way hold a pointer to the extent, so they are run to their end before anything
    // is closed.
    while (ExtentFile_Poll(extent)) {
    }
    const DiskLibError error =
        extent->syncs.IsInDoubt() ? VpcSparseExtentSync(extent) : DISKLIB_SUCCESS;
    // The file is closed even when the sync has failed, and the error of the sync is the one
    // returned then.
    return DiskLib_FirstError(error, ExtentFile_Close(extent, kSparsePrefix, __func__));
}

DiskLibError VpcSparseExtentGetInfo(DiskExtent* base, DiskExtentInfo* info) {
    const VpcSparseExtent& extent = AsDynamic(base);
    const DiskLibError error = ExtentFile_GetInfo(extent, EXTENT_VPCSPARSE, info);
    info->capacity = extent.Capacity();
    // A fixed 128 sectors, or 64 KB, whatever the block size, which is 1024 or 4096 sectors.
    info->grainSize = kMaxGrainSectors;
    return error;
}

// Empty when the path lies outside the file, or can't be read or decoded.
std::optional<std::string> ReadLocator(const VpcSparseExtent& extent, const uint8_t* locator) {
    // The length comes from the file and could ask for 4 GB, so it is capped. A longer path is cut
    // to 4097 bytes, an odd number that can't be whole UTF-16 units.
    std::vector<uint8_t> bytes(std::min<size_t>(LoadBigEndian<uint32_t>(locator + kLocatorLengthAt),
                                                kMaxLocatorPathBytes + 1));
    const auto offset = LoadBigEndian<uint64_t>(locator + kLocatorOffsetAt);
    if (!RangeLiesWithin(offset, bytes.size(), SectorsToBytes(extent.nextSector)) ||
        DiskLib_Failed(ExtentFile_Read(extent.object.Get(), bytes.data(), bytes.size(), offset))) {
        return std::nullopt;
    }
    return ForeignImage_DecodePath(bytes, UnicodeEncoding::Utf16le);
}

// A relative path is preferred, since it holds wherever the images were moved together.
std::optional<std::string> FindParent(const VpcSparseExtent& extent) {
    const auto name = ForeignImage_DecodePath(
        std::span(extent.lead).subspan(kParentNameAt, kParentNameBytes), UnicodeEncoding::Utf16be);
    std::optional<std::string> parent = name;
    for (size_t i = 0; i < kLocators && name; i++) {
        const uint8_t* const locator = &extent.lead[kLocatorsAt + i * kLocatorBytes];
        const auto code = LoadBigEndian<uint32_t>(locator);
        if (code == kRelativeLocator) {
            const auto relative = ReadLocator(extent, locator);
            return relative ? ForeignImage_PathBeside(extent.path, *relative) : parent;
        }
        // The assignment is intended: the path is kept while the search goes on for a relative
        // one. An absolute path that can't be read ends the search with the name.
        if (code == kAbsoluteLocator && !(parent = ReadLocator(extent, locator))) {
            return name;
        }
    }
    return parent;
}

// On failure `info` has been filled in already, but without a parent, so the caller has to heed
// the error.
DiskLibError VpcSparseExtentGetLegacyInfo(DiskExtent* base, DescriptorLegacyInfo* info) {
    const VpcSparseExtent& extent = AsDynamic(base);
    *info = ForeignImage_LegacyInfo(extent.Capacity(), kVirtualHWVersion);
    if (extent.IsDifferencing()) {
        // Without a name it would pass for a whole disk, with zeros for all that the parent holds.
        const std::optional<std::string> parent = FindParent(extent);
        if (!parent) {
            return DISKLIB_INVALIDDISK;
        }
        ForeignImage_SetParent(*parent, info);
    }
    return DISKLIB_SUCCESS;
}

// Works from the bitmaps in the file, one block at a time. After an error the chunks marked so far
// stay marked.
DiskLibError VpcSparseExtentGetAllocatedSectorChunks(DiskExtent* base, uint64_t chunkSectors,
                                                     uint64_t start, uint64_t count,
                                                     uint64_t bitmapSector, BitVector* chunks) {
    VpcSparseExtent& extent = AsDynamic(base);
    const ExtentChunkMarker marker = {chunkSectors, start, count, bitmapSector, chunks};
    const uint64_t blockSectors = extent.blockSectors;
    // Rounded up to take in a block that the range only touches, and limited to the table for a
    // range that goes past the capacity.
    const uint64_t end =
        std::min<uint64_t>(DivideRoundingUp(start + count, blockSectors), extent.blocks.size());
    for (uint64_t block = start / blockSectors; block < end; block++) {
        // Every write that has been credited has its bits in the file.
        alignas(DISKLIB_SECTOR_SIZE) uint8_t bitmap[DISKLIB_SECTOR_SIZE];
        if (extent.blocks[block] == kNoBlock) {
            continue;
        }
        const DiskLibError error = ExtentFile_Read(extent.object.Get(), bitmap, sizeof bitmap,
                                                   SectorsToBytes(extent.blocks[block]));
        if (DiskLib_Failed(error)) {
            return error;
        }
        for (uint64_t sector = 0, length; sector < blockSectors; sector += length) {
            length = RunLength(bitmap, sector, blockSectors - sector);
            // Whole blocks are gone through, even where the range begins or ends inside one; the
            // marker knows the range. A run of 8 set bits at sector 16 of block 2, with blocks of
            // 1024, is marked as 8 sectors from 2064. A clear run is passed with a length of 0.
            marker.Mark(block * blockSectors + sector, HasSector(bitmap, sector) ? length : 0);
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

// Looks at the type alone. The capacity is checked when LoadFixed runs.
bool VpcFlatExtent_Recognize(ObjLibHandle file) { return ReadLastFooter(file).type == kFixed; }

bool VpcSparseExtent_Recognize(ObjLibHandle file) {
    Lead lead;
    if (!ReadLead(file, &lead)) {
        return false;
    }
    // The end of the file has to agree with its start. The data of a fixed image may itself begin
    // like a dynamic one, and then only the last footer tells them apart.
    if (!IsSparseType(ReadLastFooter(file).type)) {
        Log("DISKLIB-VPCSPARSE: ERROR The VHD specified is a split file. Not supported\n");
        return false;
    }
    return true;
}

// Has no issueIO or getAllocatedSectorChunks, as a fixed image has no table to answer from. It
// syncs without a ledger, since its writes change no table or bitmap.
const DiskExtentInterface vpcFlatExtentInterface = {
    .name = "vpcFlat",
    .open = VpcFlatExtentOpen,
    .close = VpcFlatExtentClose,
    .rwv = VpcFlatExtentRWv,
    .getInfo = VpcFlatExtentGetInfo,
    .setInfo = ExtentFile_SetInfo,
    .getLegacyInfo = VpcFlatExtentGetLegacyInfo,
    .poll = ExtentFile_Poll,
    .setIOMode = ExtentFile_SetIOMode,
    .sync = ExtentFile_Sync,
    .getSizeInfo = VpcFlatExtentGetSizeInfo,
    .getSpaceUsedInfo = ExtentFile_GetSpaceUsedInfo,
};

// Sync has a function of its own here because a failed one may have lost entries and bitmaps,
// which have to be written again.
const DiskExtentInterface vpcSparseExtentInterface = {
    .name = "vpcSparse",
    .open = VpcSparseExtentOpen,
    .close = VpcSparseExtentClose,
    .issueIO = VpcSparseExtentIssueIO,
    .rwv = VpcSparseExtentRWv,
    .getInfo = VpcSparseExtentGetInfo,
    .setInfo = ExtentFile_SetInfo,
    .getLegacyInfo = VpcSparseExtentGetLegacyInfo,
    .poll = ExtentFile_Poll,
    .setIOMode = ExtentFile_SetIOMode,
    .getAllocatedSectorChunks = VpcSparseExtentGetAllocatedSectorChunks,
    .sync = VpcSparseExtentSync,
    .getSizeInfo = ExtentFile_GetSizeInfo,
    .getSpaceUsedInfo = ExtentFile_GetSpaceUsedInfo,
};
