// VHDX images, for reading only. Integers are little-endian.
//
//     0         "vhdxfile"
//     64 KiB    two headers, 64 KiB apart; the sound one with the higher sequence number counts
//     192 KiB   region table: "regi", checksum, count (4 each), 0 (4), then entries of
//               GUID (16), offset (8), length (4), flags (4)
//
//     offset  length  header (4 KiB)
//     0       4       "head"
//     4       4       CRC-32C, with 0 in this place
//     8       8       sequence number
//     48      16      the log's GUID; zeros when there is nothing to replay (vhdxLog.h)
//     66      2       version: 1
//     68      4       the log's length
//     72      8       its offset
//
// The metadata region is "metadata", 0 (2), count (2), 0 (20), then entries of GUID (16), offset
// from the region's start, length, flags and 0 (4 each).
//
// The block table (BAT) has 8 bytes for each block: a BlockState, and the block's offset. After
// each chunk of blocks it has one more entry, for the chunk's bitmap: a bit for each logical
// sector, the lowest bit first, set for those that a partly present block holds itself.
#include <algorithm>
#include <cstring>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/common/extentFormats.h"
#include "lib/disklib/foreign/foreignImage.h"
#include "lib/disklib/foreign/vhdxLog.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/string/str.h"

namespace {

constexpr char kLogPrefix[] = "DISKLIB-Vhdx:";
constexpr uint64_t kMiB = 1 << 20;

// The first three groups are stored little-endian.
constexpr VhdxGuid Guid(uint32_t a, uint16_t b, uint16_t c, uint64_t d) {
    // The first three groups are written lowest byte first, while `d` is filled in from the
    // array's end, so its highest byte comes first. 0x2DC27766 therefore starts a GUID with the
    // bytes 66 77 C2 2D, and a `d` of 0x9D64115E9BFD4A08 puts 9D at index 8.
    const uint64_t groups = a | uint64_t{b} << 32 | uint64_t{c} << 48;
    VhdxGuid guid = {};
    for (size_t i = 0; i < 8; i++) {
        guid[i] = groups >> 8 * i;
        guid[15 - i] = d >> 8 * i;
    }
    return guid;
}

constexpr VhdxGuid VHDX_REGION_BAT = Guid(0x2DC27766, 0xF623, 0x4200, 0x9D64115E9BFD4A08);
constexpr VhdxGuid VHDX_REGION_METADATA = Guid(0x8B7CA206, 0x4790, 0x4B9A, 0xB8FE575F050F886E);
constexpr VhdxGuid VHDX_FILE_PARAMETERS_ID = Guid(0xCAA16737, 0xFA36, 0x4D43, 0xB3B633F0AA44E76B);
constexpr VhdxGuid VHDX_VIRTUALDISK_SIZE_ID = Guid(0x2FA54224, 0xCD1B, 0x4876, 0xB2115DBED83BF4B8);
constexpr VhdxGuid VHDX_LOGICAL_SECTOR_SIZE_ID =
    Guid(0x8141BF1D, 0xA96F, 0x4709, 0xBA47F233A8FAAB5F);
constexpr VhdxGuid VHDX_PHYSICAL_SECTOR_SIZE_ID =
    Guid(0xCDA348C7, 0x445D, 0x4471, 0x9CC9E9885251C556);
constexpr VhdxGuid VHDX_PARENT_LOCATOR_ID = Guid(0xA8D35F2D, 0xB30B, 0x454D, 0xABF7D3D84834AB0C);
constexpr VhdxGuid VHDX_PAGE83_LOCATOR_ID = Guid(0xBECA12AB, 0xB2E6, 0x4523, 0x93EFC309E000C746);
constexpr VhdxGuid VHDX_PARENT_LOCATOR_TYPE = Guid(0xB04AEFB7, 0xD19E, 0x4A81, 0xB78925B8E9445913);

constexpr size_t kIdentifierBytes = 520;
constexpr uint64_t kHeaderOffsets[] = {64 << 10, 128 << 10};
constexpr uint64_t kRegionTableOffset = 192 << 10;
constexpr size_t kTableBytes = 64 << 10;  // of the region table, and of the metadata table
constexpr size_t kEntryBytes = 32;        // of both

enum HeaderOffset : size_t {
    kSequenceAt = 8,
    kLogGuidAt = 48,
    kVersionAt = 66,
    kLogLengthAt = 68,
    kLogOffsetAt = 72
};
// The first two count from the start of the table, the others from the start of an entry.
enum RegionOffset : size_t {
    kRegionCountAt = 8,
    kRegionsAt = 16,
    kRegionOffsetAt = 16,
    kRegionLengthAt = 24,
    kRegionFlagsAt = 28
};
// Again the first two count from the start of the table and the rest from the start of an entry.
enum ItemOffset : size_t {
    kItemCountAt = 10,
    kItemsAt = 32,
    kItemOffsetAt = 16,
    kItemLengthAt = 20,
    kItemFlagsAt = 24
};
// kPairCountAt and kPairsAt count from the start of the locator, the others from the start of a
// pair. The key's offset is the first thing in a pair, at 0, and so has no constant.
enum LocatorOffset : size_t {
    kPairCountAt = 18,
    kPairsAt = 20,
    kValueOffsetAt = 4,
    kKeyLengthAt = 8,
    kValueLengthAt = 10,
    kPairBytes = 12
};

constexpr uint32_t kRegionRequired = 0x1;
constexpr uint32_t kItemRequired = 0x4;
constexpr uint32_t kHasParent = 0x2;  // of the file parameters
constexpr int kRequiredRegions = 2;
// The entries of kKnownItems apart from the parent locator, which only an image with a parent has
// to have.
constexpr int kRequiredItems = 4;
constexpr uint64_t kMaxBlockBytes = 256 * kMiB;
constexpr uint64_t kMaxDiskBytes = uint64_t{64} << 40;
// Item lengths come from the file, so this limits how much memory one item can make ReadItems
// allocate.
constexpr uint64_t kMaxItemBytes = kMiB;
constexpr size_t kMaxPathBytes = 4096;
// One bitmap fills 1 MiB, and each of its bits stands for one logical sector.
constexpr uint64_t kSectorsPerBitmap = 8 * kMiB;
constexpr uint32_t kGrainSectors = 128;
constexpr uint32_t kVirtualHWVersion = 10;

enum BlockState : uint64_t {
    kNotPresent = 0,
    kUndefined = 1,
    kZero = 2,
    kUnmapped = 3,
    kPresent = 6,
    kPartlyPresent = 7
};
constexpr uint64_t kStateMask = 0x7;
// Block offsets are multiples of 1 MiB, which leaves the low bits of an entry free for the state.
// An entry of 0x500006 is in state 6, kPresent, with its data at 5 MiB.
constexpr uint64_t kOffsetMask = 0xFFFFFF00000;

using Bytes = std::vector<uint8_t>;

// Does no bounds check: the caller must know that `offset` plus the size of T lies within `bytes`.
template <typename T>
T Field(const Bytes& bytes, size_t offset) {
    return LoadLittleEndian<T>(&bytes[offset]);
}

struct Region {
    uint64_t offset = 0;
    uint64_t length = 0;
};

// Load fills this in a fixed order: the overlay, then the two regions, then the values from the
// metadata. Each step reads through what the earlier ones set.
struct VhdxExtent : FileExtent {
    using FileExtent::FileExtent;

    uint64_t BlockSectors() const { return blockBytes / DISKLIB_SECTOR_SIZE; }
    // Blocks in a chunk, which is as much of the disk as one bitmap describes. With 512-byte
    // logical sectors a chunk is 4 GiB, so blocks of 32 MiB give 128. Call it only once
    // ReadMetadata has checked blockBytes, because it divides by it.
    uint64_t ChunkRatio() const { return logicalSectorBytes * kSectorsPerBitmap / blockBytes; }

    // The region table, the metadata, the block table and the bitmaps are read through this, so
    // they appear as the replayed log leaves them although the file itself isn't changed.
    VhdxOverlay overlay;
    Region table;
    Region metadata;
    uint64_t blockBytes = 0;
    uint64_t diskBytes = 0;
    uint64_t logicalSectorBytes = 0;
    bool hasParent = false;
    // The raw item, kept for VhdxExtentGetLegacyInfo; empty if the image has none. When hasParent
    // is set, it holds at least kPairsAt bytes.
    Bytes parentLocator;
};

// The cast is unchecked, so this is only for extents that VhdxExtentOpen made.
VhdxExtent& AsVhdx(DiskExtent* extent) { return *static_cast<VhdxExtent*>(extent); }

// Logs why an image is refused.
DiskLibError Refuse(DiskLibError error, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
// Hands `error` back unchanged, so that a caller can log and return in one statement.
DiskLibError Refuse(DiskLibError error, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Log("%s %s\n", kLogPrefix, Str_VasprintfOrPanic(format, arguments).c_str());
    va_end(arguments);
    return error;
}

// ---- Opening ------------------------------------------------------------------------------------

DiskLibError ReadHeader(const VhdxExtent& extent, Bytes* header) {
    // The headers are read straight from the file and not through the overlay, which can't be set
    // up until a header has told where the log is.
    for (const uint64_t offset : kHeaderOffsets) {
        Bytes candidate(VHDX_PAGE_BYTES);
        const DiskLibError error =
            ExtentFile_Read(extent.object.Get(), candidate.data(), candidate.size(), offset);
        // A header that can't be read ends the search even if the other one is sound; only one
        // that was read and turns out damaged is passed over.
        if (DiskLib_Failed(error)) {
            return Refuse(error, "Cannot read the %s VHDX header.",
                          offset == kHeaderOffsets[0] ? "first" : "second");
        }
        if (memcmp(candidate.data(), "head", 4) != 0 || !Vhdx_ChecksumMatches(candidate)) {
            continue;
        }
        const auto sequence = Field<uint64_t>(candidate, kSequenceAt);
        // With equal numbers there is no telling which header is current, so neither is taken.
        if (!header->empty() && sequence == Field<uint64_t>(*header, kSequenceAt)) {
            return Refuse(DISKLIB_INVALIDDISK, "Both headers have the same sequence number: %lu.",
                          sequence);
        }
        // Keeps the newer of the sound headers: with numbers 7 and 8, the one with 8 wins wherever
        // it is stored.
        if (header->empty() || sequence > Field<uint64_t>(*header, kSequenceAt)) {
            *header = std::move(candidate);
        }
    }
    if (header->empty()) {
        return Refuse(DISKLIB_INVALIDDISK, "Both headers are invalid.");
    }
    if (const auto version = Field<uint16_t>(*header, kVersionAt); version != 1) {
        return Refuse(DISKLIB_UNSUPPORTEDDISKVERSION,
                      "VHDX version %u not supported. Only version 1 supported.", version);
    }
    return DISKLIB_SUCCESS;
}

// Finds the block table and the metadata region. It needs the overlay to be replayed already,
// since the log may hold newer pages of the region table.
DiskLibError ReadRegions(VhdxExtent* extent) {
    Bytes table(kTableBytes);
    if (const DiskLibError error =
            extent->overlay.Read(table.data(), table.size(), kRegionTableOffset);
        DiskLib_Failed(error)) {
        return Refuse(error, "Cannot read region header.");
    }
    if (memcmp(table.data(), "regi", 4) != 0) {
        return Refuse(DISKLIB_INVALIDDISK, "Region table signature doesn`t match.");
    }
    // The count is widened before the multiplication, because a damaged one could wrap around in
    // 32 bits and pass the check below. At most 2047 entries fit: 16 + 2047 * 32 is 65,520, and
    // one more would pass the table's 65,536 bytes.
    const uint64_t end =
        kRegionsAt + uint64_t{Field<uint32_t>(table, kRegionCountAt)} * kEntryBytes;
    if (end > table.size()) {
        return Refuse(DISKLIB_INVALIDDISK, "Cannot read region entry.");
    }
    for (size_t entry = kRegionsAt; entry < end; entry += kEntryBytes) {
        const auto guid = Field<VhdxGuid>(table, entry);
        const Region region = {Field<uint64_t>(table, entry + kRegionOffsetAt),
                               Field<uint32_t>(table, entry + kRegionLengthAt)};
        if (guid == VHDX_REGION_BAT || guid == VHDX_REGION_METADATA) {
            // Measured against the end that the log gives, which may lie beyond the file's present
            // size.
            if (!RangeLiesWithin(region.offset, region.length, extent->overlay.EndBytes())) {
                return Refuse(DISKLIB_INVALIDDISK, "A region lies outside the file.");
            }
            (guid == VHDX_REGION_BAT ? extent->table : extent->metadata) = region;
        } else if ((Field<uint32_t>(table, entry + kRegionFlagsAt) & kRegionRequired) != 0) {
            return Refuse(DISKLIB_NOTSUPPORTED, "Required region not recognized.");
        }
    }
    // A region counts as found by its length, so an entry with length 0 is treated like a missing
    // one.
    if (const int found = (extent->table.length != 0) + (extent->metadata.length != 0);
        found < kRequiredRegions) {
        return Refuse(DISKLIB_INVALIDDISK,
                      "Could not read all of the required regions (%d read, %d required).", found,
                      kRequiredRegions);
    }
    return DISKLIB_SUCCESS;
}

// An item that ReadMetadata looks for, with the fewest bytes it may have. The minimum is what lets
// the later Field calls go without checks: the file parameters need 8, for the block size and the
// flags after it.
struct KnownItem {
    VhdxGuid guid;
    size_t leastBytes;
    const char* name;  // for the log
};
constexpr KnownItem kKnownItems[] = {
    {VHDX_FILE_PARAMETERS_ID, 8, "FileParamters metadata"},
    {VHDX_VIRTUALDISK_SIZE_ID, 8, "virtual disk size"},
    {VHDX_LOGICAL_SECTOR_SIZE_ID, 4, "logical sector size"},
    {VHDX_PHYSICAL_SECTOR_SIZE_ID, 4, "physical sector size"},
    {VHDX_PARENT_LOCATOR_ID, kPairsAt, "parent locator"},
};

// Collects the known items by GUID. Whatever ends up in the map has passed the checks on length
// and position, and each GUID occurs in it once.
DiskLibError ReadItems(const VhdxExtent& extent, std::map<VhdxGuid, Bytes>* items) {
    Bytes table(kTableBytes);
    if (const DiskLibError error =
            extent.overlay.Read(table.data(), table.size(), extent.metadata.offset);
        DiskLib_Failed(error)) {
        return Refuse(error, "Cannot read metadata table header.");
    }
    if (memcmp(table.data(), "metadata", 8) != 0) {
        return Refuse(DISKLIB_INVALIDDISK, "Metadata header signature doesn`t match.");
    }
    // 2047 entries fill the table exactly, as 32 + 2047 * 32 is 65,536; a count of 2048 is
    // refused.
    const size_t end = kItemsAt + Field<uint16_t>(table, kItemCountAt) * kEntryBytes;
    if (end > table.size()) {
        return Refuse(DISKLIB_INVALIDDISK, "Cannot read metadata table entry.");
    }
    for (size_t entry = kItemsAt; entry < end; entry += kEntryBytes) {
        const auto guid = Field<VhdxGuid>(table, entry);
        const auto known = std::ranges::find(kKnownItems, guid, &KnownItem::guid);
        if (known == std::end(kKnownItems)) {
            // This identifier is let through even when it is marked as required, since nothing
            // here uses its value. Any other unknown item with that mark means that the image
            // can't be understood.
            if (guid != VHDX_PAGE83_LOCATOR_ID &&
                (Field<uint32_t>(table, entry + kItemFlagsAt) & kItemRequired) != 0) {
                return Refuse(DISKLIB_NOTSUPPORTED, "Required metadata entry not recognized.");
            }
            continue;
        }
        const auto offset = Field<uint32_t>(table, entry + kItemOffsetAt);
        const auto length = Field<uint32_t>(table, entry + kItemLengthAt);
        // Stands unless the checks pass and the read replaces it, so a bad entry and a failed read
        // share the report below.
        DiskLibError error = DISKLIB_INVALIDDISK;
        // A second item with the same GUID is an error rather than a replacement; ReadMetadata
        // relies on this when it counts the map's entries.
        if (length >= known->leastBytes && length <= kMaxItemBytes && !items->contains(guid) &&
            RangeLiesWithin(offset, length, extent.metadata.length)) {
            Bytes& item = items->emplace(guid, length).first->second;
            error = extent.overlay.Read(item.data(), length, extent.metadata.offset + offset);
        }
        if (DiskLib_Failed(error)) {
            return Refuse(error, "Cannot read %s.", known->name);
        }
    }
    return DISKLIB_SUCCESS;
}

// Turns the items into the extent's fields, then checks that they make sense together and that the
// block table is long enough for them.
DiskLibError ReadMetadata(VhdxExtent* extent) {
    std::map<VhdxGuid, Bytes> items;
    if (const DiskLibError error = ReadItems(*extent, &items); DiskLib_Failed(error)) {
        return error;
    }
    // The map holds only known items, each once, so four without the locator means that all the
    // required ones are there. The lookups below then can't add an empty item. The physical sector
    // size has to be present too, though its value isn't read.
    if (const int found = items.size() - items.count(VHDX_PARENT_LOCATOR_ID);
        found < kRequiredItems) {
        return Refuse(DISKLIB_INVALIDDISK,
                      "Could not read all of the required metadata entries (%d read, %d required).",
                      found, kRequiredItems);
    }
    const auto blockBytes = Field<uint32_t>(items[VHDX_FILE_PARAMETERS_ID], 0);
    const auto sectorBytes = Field<uint32_t>(items[VHDX_LOGICAL_SECTOR_SIZE_ID], 0);
    extent->hasParent =
        (Field<uint32_t>(items[VHDX_FILE_PARAMETERS_ID], sizeof blockBytes) & kHasParent) != 0;
    extent->diskBytes = Field<uint64_t>(items[VHDX_VIRTUALDISK_SIZE_ID], 0);
    // Without a locator in the map, the lookup adds an empty one, and that is what the check
    // further down tests for.
    extent->parentLocator = std::move(items[VHDX_PARENT_LOCATOR_ID]);
    extent->blockBytes = blockBytes;
    extent->logicalSectorBytes = sectorBytes;
    // Must come before ChunkRatio, which would divide by a block size of 0. The upper limit keeps
    // the ratio at 16 or more.
    if (blockBytes == 0 || blockBytes > kMaxBlockBytes || blockBytes % kMiB != 0) {
        return Refuse(DISKLIB_INVALIDDISK, "%u - Invalid block size.", blockBytes);
    }
    if (extent->diskBytes > kMaxDiskBytes) {
        return Refuse(DISKLIB_INVALIDDISK, "%lu - virtual disk size too big.", extent->diskBytes);
    }
    if (sectorBytes != 512 && sectorBytes != 4096) {
        return Refuse(DISKLIB_INVALIDDISK,
                      "%u - Invalid logical sector size. Only 512 and 4096 are valid.",
                      sectorBytes);
    }
    if (extent->hasParent && extent->parentLocator.empty()) {
        return Refuse(DISKLIB_INVALIDDISK, "Could not read the parent locator entry.");
    }
    // Counts an empty disk as one block, so that `blocks - 1` below can't wrap around.
    const uint64_t blocks = std::max<uint64_t>(DivideRoundingUp(extent->diskBytes, blockBytes), 1);
    const uint64_t ratio = extent->ChunkRatio();
    // With a parent, each chunk needs its bitmap entry, and that comes after room for a full chunk
    // of blocks, even in the last chunk. Otherwise only the bitmap entries that lie between blocks
    // count. For 130 blocks and a ratio of 128 this gives 2 * 129 = 258 entries with a parent, and
    // 130 + 129 / 128 = 131 without.
    const uint64_t entries = extent->hasParent ? DivideRoundingUp(blocks, ratio) * (ratio + 1)
                                               : blocks + (blocks - 1) / ratio;
    if (entries * sizeof(uint64_t) > extent->table.length) {
        return Refuse(DISKLIB_INVALIDDISK, "The block table doesn`t cover the disk.");
    }
    return DISKLIB_SUCCESS;
}

// The order matters: the header says where the log is, the replayed log decides what the region
// table holds, and the region table says where the metadata is. The first failure ends the
// loading.
ExtentOpenResult Load(FileExtent* base) {
    VhdxExtent* const extent = &AsVhdx(base);
    uint64_t fileBytes;
    Bytes header;
    DiskLibError error = ExtentFile_GetSize(extent->object.Get(), &fileBytes);
    if (DiskLib_Failed(error) || DiskLib_Failed(error = ReadHeader(*extent, &header))) {
        return {error, "Failed to load the VHDX header."};
    }
    extent->overlay = VhdxOverlay(extent->object.Get(), fileBytes);
    error = extent->overlay.Replay(Field<VhdxGuid>(header, kLogGuidAt),
                                   Field<uint64_t>(header, kLogOffsetAt),
                                   Field<uint32_t>(header, kLogLengthAt));
    if (DiskLib_Failed(error)) {
        return {error, "Failed to load the redo log."};
    }
    if (error = ReadRegions(extent); DiskLib_Failed(error)) {
        return {error, "Failed to read the VHDX regions."};
    }
    if (error = ReadMetadata(extent); DiskLib_Failed(error)) {
        return {error, "Failed to read the VHDX metadata."};
    }
    return ExtentFile_TakeCapacity(extent, extent->diskBytes / DISKLIB_SECTOR_SIZE);
}

DiskLibError VhdxExtentOpen(const DiskExtentOpenParams& params, std::string_view line,
                            const std::string& descriptorDir, std::unique_ptr<DiskExtent>* extent) {
    // OPEN_NOIO alone is enough, as such an extent is not going to be written either.
    if ((params.flags & (OPEN_RDONLY | OPEN_NOIO)) == 0) {
        return Refuse(DISKLIB_OPENRDONLY,
                      "\"%s\" : failed to open (%d): VHDX cannot be opened for writing.",
                      std::string(line).c_str(), DISKLIB_OPENRDONLY);
    }
    // Makes an extent that was opened with OPEN_NOIO alone read-only as well.
    DiskExtentOpenParams reading = params;
    reading.flags |= OPEN_RDONLY;
    return ExtentFile_Open(kLogPrefix, std::make_unique<VhdxExtent>(&vhdxExtentInterface, reading),
                           line, descriptorDir, Load, extent);
}

DiskLibError VhdxExtentClose(DiskExtent* extent) {
    return ExtentFile_Close(&AsVhdx(extent), kLogPrefix, __func__);
}

// ---- Reading ------------------------------------------------------------------------------------

// Sectors from the start of a request on that have one source.
struct Run {
    // Set by VhdxProcessBlock. Walk uses it only after that has succeeded.
    uint64_t sectors;
    DiskPieceSource source = DiskPieceSource::Parent;
    uint64_t fileOffset = 0;  // bytes; of the extent's own data
};

// Fails for an index beyond the block table, so that no bytes after the region are taken for an
// entry.
DiskLibError ReadTableEntry(const VhdxExtent& extent, uint64_t index, uint64_t* entry) {
    return RangeLiesWithin(index * sizeof *entry, sizeof *entry, extent.table.length)
               ? extent.overlay.Read(entry, sizeof *entry,
                                     extent.table.offset + index * sizeof *entry)
               : DISKLIB_INVALIDDISK;
}

// Cuts the run where the bitmap first changes, within the part of it that one read brings.
DiskLibError ConsultBitmap(const VhdxExtent& extent, uint64_t sector, Run* run) {
    // Decides for a partly present block whether the data at `sector` is its own or the parent's.
    // `run` must already be limited to the block and the request, as it is only ever shortened
    // here.
    const uint64_t ratio = extent.ChunkRatio();
    const uint64_t chunkSectors = ratio * extent.BlockSectors();
    uint64_t entry;
    // The bitmap's entry follows the chunk's `ratio` block entries. With a ratio of 128 it is
    // entry 128 for chunk 0 and 129 + 128 = 257 for chunk 1.
    DiskLibError error =
        ReadTableEntry(extent, sector / chunkSectors * (ratio + 1) + ratio, &entry);
    // The bitmap itself has to be in state kPresent. Any other state fails, since there would be
    // no telling whose sectors these are.
    if (DiskLib_Failed(error) || (entry & kStateMask) != kPresent) {
        return DiskLib_FirstError(error, DISKLIB_INVALIDDISK);
    }
    uint8_t bitmap[DISKLIB_SECTOR_SIZE];
    const uint64_t sectorsPerBit = extent.logicalSectorBytes / DISKLIB_SECTOR_SIZE;
    // Bits are numbered from the start of the chunk, not of the block, because all the blocks of a
    // chunk share one bitmap.
    const uint64_t bit = sector % chunkSectors / sectorsPerBit;
    constexpr uint64_t kBits = 8 * sizeof bitmap;
    // Reads just the sector of the bitmap that holds the bit. If that is 512 bytes, or 4096 bits,
    // bit 5000 is in the second one, as number 904.
    error = extent.overlay.Read(bitmap, sizeof bitmap,
                                (entry & kOffsetMask) + bit / kBits * sizeof bitmap);
    if (DiskLib_Failed(error)) {
        return Refuse(error, "Failed to read the bitmap.");
    }
    const auto isSet = [&](uint64_t index) { return (bitmap[index / 8] >> index % 8 & 1) != 0; };
    const uint64_t first = bit % kBits;
    uint64_t end = first + 1;
    while (end < kBits && isSet(end) == isSet(first)) {
        end++;
    }
    // Turns bits back into sectors and leaves out those before the requested one. Say a bit covers
    // 8 sectors, the request starts at sector 13 and bits 1 to 3 are alike: 3 * 8 - 5 = 19
    // sectors, 13 to 31. The result is at least 1, so Walk always moves on.
    run->sectors = std::min(run->sectors, (end - first) * sectorsPerBit - sector % sectorsPerBit);
    run->source = isSet(first) ? DiskPieceSource::Extent : DiskPieceSource::Parent;
    return DISKLIB_SUCCESS;
}

DiskLibError VhdxProcessBlock(const VhdxExtent& extent, const IOVector& request, Run* run) {
    // Finds the source for the start of the request, for as far as it reaches within one block.
    const uint64_t block = request.startSector / extent.BlockSectors();
    const uint64_t within = request.startSector % extent.BlockSectors();
    // Skips the bitmap entry after each full chunk. With a ratio of 128, block 127 has entry 127
    // but block 128 has entry 129, because entry 128 belongs to the first bitmap.
    const uint64_t index = block + block / extent.ChunkRatio();
    const auto fail = [&](DiskLibError error, const char* reason) {
        return Refuse(error, "%s: Failed to read block %lu - %s", "VhdxProcessBlock", index,
                      reason);
    };
    uint64_t entry;
    if (const DiskLibError error = ReadTableEntry(extent, index, &entry); DiskLib_Failed(error)) {
        return fail(error, "Failed to read bat entry.");
    }
    *run = {.sectors = std::min(request.numSectors, extent.BlockSectors() - within),
            .fileOffset = (entry & kOffsetMask) + SectorsToBytes(within)};
    // States 4 and 5 fit in the mask but aren't known, and fail in the default case.
    switch (entry & kStateMask) {
        // The block has no data here, so the run keeps its default source, the parent.
        case kNotPresent:
        case kUndefined:
        case kUnmapped:
            return DISKLIB_SUCCESS;
        // Unlike a block that isn't present, this one hides what the parent has there.
        case kZero:
            run->source = DiskPieceSource::Zeros;
            return DISKLIB_SUCCESS;
        case kPresent:
            run->source = DiskPieceSource::Extent;
            return DISKLIB_SUCCESS;
        case kPartlyPresent: {
            // Shortens the run and sets its source; fileOffset stays right, since the run still
            // begins at the same sector.
            const DiskLibError error = ConsultBitmap(extent, request.startSector, run);
            return DiskLib_Failed(error)
                       ? fail(error, "Failed to read data from partially present block")
                       : error;
        }
        default:
            return fail(DISKLIB_INVALIDDISK, "Invalid block state.");
    }
}

void ReadOwnData(VhdxExtent* extent, const IOVector& piece, uint64_t fileOffset,
                 DiskLibIOCounter* counter) {
    // The log can record a larger size than the file has. What lies between the two ends reads as
    // zeros, as in VhdxOverlay::IsZeroed, and is completed at once without touching the file.
    if (fileOffset >= extent->overlay.FileBytes() && fileOffset < extent->overlay.EndBytes()) {
        IOV_Zero(&piece);
        DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
    } else {
        ExtentFile_Queue(extent, nullptr, piece, fileOffset / DISKLIB_SECTOR_SIZE, counter);
    }
}

// Splits a request into runs with a single source each and passes them on in order. `own` tells
// whether the extent's own runs are read here or forwarded like the rest.
void Walk(VhdxExtent* extent, const DiskRoute& route, const IOVector& request,
          DiskLibIOCounter* counter, ExtentOwnPieces own) {
    for (const std::unique_ptr<IOVector> rest = IOV_Duplicate(&request); rest->numSectors != 0;) {
        Run run;
        // Writes and extents opened for information only are turned down before the block table is
        // consulted; `run` is then left unset and not used.
        const DiskLibError error = !request.read ? DISKLIB_NOTSUPPORTED
                                   : extent->IsForInfoOnly()
                                       ? DISKLIB_NOIO
                                       : VhdxProcessBlock(*extent, *rest, &run);
        if (DiskLib_Failed(error)) {
            // Reports everything that is left in one go. Pieces already passed on are accounted
            // for separately, so no bytes are counted twice or left out.
            DiskLibIOCounter_Done(counter, rest->numBytes, error);
            return;
        }
        // Takes the run off the front of `rest`; the loop ends when nothing remains.
        const std::unique_ptr<IOVector> piece =
            IOV_Split(rest.get(), run.sectors, DISKLIB_SECTOR_SIZE);
        if (run.source == DiskPieceSource::Extent && own == ExtentOwnPieces::Transfer) {
            ReadOwnData(extent, *piece, run.fileOffset, counter);
        } else {
            route.forward(route, extent, *piece, counter, run.source);
        }
    }
}

void VhdxExtentIssueIO(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                       DiskLibIOCounter* counter) {
    // Forwards all runs, even the extent's own, each with its source, and reads no disk data
    // itself.
    Walk(&AsVhdx(extent), route, request, counter, ExtentOwnPieces::Forward);
}

void VhdxExtentDoRWv(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                     DiskLibIOCounter* counter) {
    // Reads the extent's own runs from the file. Only zeros and the parent's runs go on, by a
    // route without the hook.
    Walk(&AsVhdx(extent), route.WithoutHook(), request, counter, ExtentOwnPieces::Transfer);
}

// ---- Information --------------------------------------------------------------------------------

DiskLibError VhdxExtentGetInfo(DiskExtent* extent, DiskExtentInfo* info) {
    const DiskLibError error = ExtentFile_GetInfo(AsVhdx(extent), EXTENT_VHDX, info);
    // Set after ExtentFile_GetInfo, so that the size from the metadata is the one that stays.
    info->capacity = AsVhdx(extent).diskBytes / DISKLIB_SECTOR_SIZE;
    info->grainSize = kGrainSectors;
    return error;
}

// The locator is a GUID, 0 (2), a count (2), and pairs of texts: two offsets (4 each), two lengths
// (2 each).
std::optional<std::string> LocatorValue(const Bytes& locator, std::string_view key) {
    // Offsets count from the start of the locator, and lengths are in bytes. A text that is too
    // long or reaches outside the locator gives no value instead of an error.
    const auto text = [&](size_t offsetAt, size_t lengthAt) -> std::optional<std::string> {
        const auto offset = Field<uint32_t>(locator, offsetAt);
        const auto length = Field<uint16_t>(locator, lengthAt);
        if (length > kMaxPathBytes || !RangeLiesWithin(offset, length, locator.size())) {
            return std::nullopt;
        }
        return ForeignImage_DecodePath(std::span(locator).subspan(offset, length),
                                       UnicodeEncoding::Utf16le);
    };
    // A count that is too high can't lead outside the locator. With 100 bytes and a count of 10,
    // the end is 100 rather than 140; six pairs are looked at, and the seventh, at 92, doesn't
    // fit.
    const size_t end = std::min(
        kPairsAt + size_t{Field<uint16_t>(locator, kPairCountAt)} * kPairBytes, locator.size());
    for (size_t pair = kPairsAt; pair + kPairBytes <= end; pair += kPairBytes) {
        // The first pair with the key decides: if its value is unusable, later pairs aren't tried.
        if (text(pair, pair + kKeyLengthAt) == key) {
            return text(pair + kValueOffsetAt, pair + kValueLengthAt);
        }
    }
    return std::nullopt;
}

DiskLibError VhdxExtentGetLegacyInfo(DiskExtent* base, DescriptorLegacyInfo* info) {
    const VhdxExtent& extent = AsVhdx(base);
    *info = ForeignImage_LegacyInfo(extent.diskBytes / DISKLIB_SECTOR_SIZE, kVirtualHWVersion);
    if (!extent.hasParent) {
        return DISKLIB_SUCCESS;
    }
    // Field is within bounds here, because ReadMetadata refuses an image with a parent but no
    // locator, and ReadItems a locator shorter than 20 bytes.
    if (Field<VhdxGuid>(extent.parentLocator, 0) != VHDX_PARENT_LOCATOR_TYPE) {
        return DISKLIB_INVALIDDISK;
    }
    // The relative path is tried first and is resolved against the place of this image. The
    // absolute ones follow only if it is missing or unusable.
    if (const auto relative = LocatorValue(extent.parentLocator, "relative_path")) {
        ForeignImage_SetParent(ForeignImage_PathBeside(extent.path, *relative), info);
        return DISKLIB_SUCCESS;
    }
    for (const char* const key : {"volume_path", "absolute_win32_path"}) {
        if (const auto path = LocatorValue(extent.parentLocator, key)) {
            ForeignImage_SetParent(*path, info);
            return DISKLIB_SUCCESS;
        }
    }
    // The image says it has a parent, but no key gave a path to it.
    return DISKLIB_INVALIDDISK;
}

}  // namespace

bool VhdxExtentIsVhdxExtent(ObjLibHandle file) {
    uint64_t size;
    // Starts as zeros, so a file too small to be read fails the comparison at the end and simply
    // counts as another format.
    char identifier[kIdentifierBytes] = {};
    DiskLibError error = ExtentFile_GetSize(file, &size);
    if (!DiskLib_Failed(error) && size > kRegionTableOffset) {
        error = ExtentFile_Read(file, identifier, sizeof identifier, 0);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-Vhdx: %s: %s (%d)\n", __func__, DiskLib_Err2String(error), error);
        return false;
    }
    return memcmp(identifier, "vhdxfile", 8) == 0;
}

// VhdxExtentOpen ties each extent to this table, and AsVhdx depends on that. Opening, reading and
// describing the disk are done here; the other entries are shared ExtentFile functions.
const DiskExtentInterface vhdxExtentInterface = {
    .name = "vhdx",
    .open = VhdxExtentOpen,
    .close = VhdxExtentClose,
    .issueIO = VhdxExtentIssueIO,
    .rwv = VhdxExtentDoRWv,
    .getInfo = VhdxExtentGetInfo,
    .setInfo = ExtentFile_SetInfo,
    .getLegacyInfo = VhdxExtentGetLegacyInfo,
    .poll = ExtentFile_Poll,
    .setIOMode = ExtentFile_SetIOMode,
    .getSizeInfo = ExtentFile_GetSizeInfo,
    .getSpaceUsedInfo = ExtentFile_GetSpaceUsedInfo,
};
