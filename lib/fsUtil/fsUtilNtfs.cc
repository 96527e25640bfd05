// The volume is the guest's data. Each number in it is checked against the buffer that it leads
// into, and whatever doesn't fit leaves the whole partition in use.
//
// All numbers are little-endian. A file record and an index block begin alike:
//
//     offset  size  meaning
//     0       4     "FILE" or "INDX"
//     4       2     offset of the update sequence array
//     6       2     its entries: the number that each sector ends with, then what belongs there
//
// and a file record goes on with:
//
//     16      2     how often the record has been used
//     20      2     offset of the first attribute
//     22      2     1: in use
//
// An attribute:
//
//     0       4     type; 0xFFFFFFFF ends the list
//     4       4     length
//     8       1     1: the data lies in clusters, which runs tell
//     9       1     length of its name
//     16      4     resident: length of the value      8   else: first virtual cluster
//     20      2               offset of the value      32  2     offset of the runs
//                                                      48  8     bytes of the whole data
#include "lib/fsUtil/fsUtilNtfs.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/openFlags.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/posix.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/codeSet.h"

namespace {

using Bytes = std::vector<uint8_t>;
using View = std::span<const uint8_t>;

// Unit of the disk reads here. ReadLayout refuses a volume whose boot sector names another sector
// size, so the rest of the code can convert with this constant.
constexpr uint32_t kSectorBytes = 512;
constexpr std::string_view kOemId = "NTFS    ";

enum AttributeType : uint32_t {
    ATTRIBUTE_LIST = 0x20,
    ATTRIBUTE_VOLUME_INFORMATION = 0x70,
    ATTRIBUTE_DATA = 0x80,
    ATTRIBUTE_INDEX_ROOT = 0x90,
    ATTRIBUTE_INDEX_ALLOCATION = 0xA0,
    ATTRIBUTE_END = 0xFFFFFFFF,
};
// These files have fixed numbers in the MFT, so ReadRecord gets them directly, without a search by
// name.
enum SystemRecord : uint64_t {
    RECORD_MFT = 0,
    RECORD_VOLUME = 3,
    RECORD_ROOT = 5,
    RECORD_BITMAP = 6,
};

// The log has these numbers.
enum class Failure : uint32_t {
    None = 0,
    BadArgument = 0x8000,
    // The mild failure: FindInDirectory goes on to the next index block after it, and
    // RemovePageFile still accepts the volume. The others make RemovePageFile give the volume up.
    NotFound = 0x8001,
    Fixup = 0x8002,
    BadRecord = 0x8003,
};

// Consecutive clusters of a file.
struct Run {
    uint64_t vcn;  // in the file
    uint64_t lcn;  // on the volume
    uint64_t length;
};
using Runs = std::vector<Run>;

// Doesn't check the offset against the data, so the caller must have made sure that the whole
// number fits, mostly with Holds.
template <typename T>
T Load(View data, size_t offset) {
    return LoadLittleEndian<T>(&data[offset]);
}

// Compares by subtraction because `offset + length` could wrap around. Of 600 bytes with offset
// 590 there are 10 left, so a length of 16 is refused.
bool Holds(View data, size_t offset, size_t length) {
    return offset <= data.size() && length <= data.size() - offset;
}

// ReadLayout fills this in stages, and later steps use what earlier ones set: the cluster size
// first, then the record size, then a provisional `mft` that is enough to read the real one.
struct Volume {
    const PartitionDisk* disk;
    uint64_t start;           // sectors, on the disk
    uint64_t clusterSectors;  // a power of two
    uint64_t numClusters;
    uint32_t recordBytes;
    // The lower half of the 8-byte serial number; it serves to name the volume in the log.
    uint32_t serial;
    // Where file records are found. ReadRecord translates a record number through these runs, so
    // nothing can be looked up before they are set.
    Runs mft;

    uint64_t ClusterBytes() const { return clusterSectors * kSectorBytes; }
};

// ---- Runs --------------------------------------------------------------------------------------

// Bytes of a file. The offset and the length are whole sectors.
bool ReadRuns(const Volume& volume, const Runs& runs, uint64_t offset, std::span<uint8_t> data) {
    for (const Run& run : runs) {
        const uint64_t start = run.vcn * volume.ClusterBytes();
        const uint64_t end = start + run.length * volume.ClusterBytes();
        // Skips runs before the offset, and the remaining ones once the buffer is full.
        if (offset < start || offset >= end || data.empty()) {
            continue;
        }
        const auto length = static_cast<size_t>(std::min<uint64_t>(data.size(), end - offset));
        const uint64_t sector =
            volume.start + run.lcn * volume.clusterSectors + (offset - start) / kSectorBytes;
        if (!volume.disk->read(sector, length / kSectorBytes, data.data())) {
            Log("%s: failed to read from disk (offset = %lu, length = %lu).\n",
                "FsUtilReadDataFromDataRuns", sector, length / kSectorBytes);
            return false;
        }
        offset += length;
        data = data.subspan(length);
    }
    // Bytes left over mean that the runs ended too early. The caller then gets a failure, though
    // the front of its buffer may already be filled.
    return data.empty();
}

// The number of clusters that the list covers, as it has no gaps. It is also the `vcn` with which
// the next piece of an attribute has to begin.
uint64_t EndOf(const Runs& runs) { return runs.empty() ? 0 : runs.back().vcn + runs.back().length; }

// Appends the runs of one attribute: for each a byte with the sizes of its two numbers, the length,
// and the signed distance from the previous run's first cluster.
bool DecodeRuns(const Volume& volume, View attribute, Runs* runs) {
    constexpr const char* kName = "FsUtilGetDataRuns";
    // The offset of the runs is the last header field read here; it takes 2 bytes at 32.
    constexpr size_t kHeaderBytes = 34;
    if (attribute.size() < kHeaderBytes) {
        return false;
    }
    auto vcn = Load<uint64_t>(attribute, 16);
    if (static_cast<int64_t>(vcn) < 0) {
        Log("%s: Negative start VCN found.\n", kName);
        return false;
    }
    if (vcn != EndOf(*runs)) {  // a gap would shift what is behind it
        return false;
    }
    // Distances start again from cluster 0 in each piece of an attribute, so this isn't carried
    // over from the runs that are already in the list.
    int64_t lcn = 0;
    // The list ends at a zero byte or where the attribute does. The offset comes from the volume,
    // and one behind the end gives no runs.
    for (size_t at = Load<uint16_t>(attribute, 32); at < attribute.size() && attribute[at] != 0;) {
        // The low half of the byte is the size of the length, the high half that of the distance.
        // The bytes 0x11 0x08 0xF0 tell of 8 clusters, with a distance of one byte.
        const size_t lengthBytes = attribute[at] & 0xF, lcnBytes = attribute[at] >> 4;
        if (lengthBytes < 1 || lengthBytes > 8) {
            Log("%s: lenBytes = %u\n", kName, static_cast<unsigned>(lengthBytes));
            return false;
        }
        // A hole has no clusters to read, and Run can't express one. So a file with holes is
        // refused as a whole, rather than having its later clusters moved forward.
        if (lcnBytes < 1 || lcnBytes > 8) {  // 0: a hole
            Log("%s: lcnBytes = %u\n", kName, static_cast<unsigned>(lcnBytes));
            return false;
        }
        at++;
        if (!Holds(attribute, at, lengthBytes + lcnBytes)) {
            return false;
        }
        uint64_t length = 0, distance = 0;
        memcpy(&length, &attribute[at], lengthBytes);
        memcpy(&distance, &attribute[at + lengthBytes], lcnBytes);
        // Shifting up and back down by this many bits spreads the sign of a short number. One byte
        // 0xF0 gives 56 bits and becomes -16, so after a run at cluster 100 the next begins at 84.
        const auto unused = static_cast<int>(64 - 8 * lcnBytes);
        at += lengthBytes + lcnBytes;
        // Keeps each run inside the volume. RemovePageFile indexes the bitmap with these clusters
        // without a check of its own. The limit on `vcn` keeps the byte offsets in ReadRuns far
        // from overflowing.
        if (__builtin_add_overflow(lcn, static_cast<int64_t>(distance << unused) >> unused, &lcn) ||
            lcn < 0 || length == 0 || static_cast<uint64_t>(lcn) >= volume.numClusters ||
            length > volume.numClusters - lcn || vcn > volume.numClusters) {
            return false;
        }
        runs->push_back({vcn, static_cast<uint64_t>(lcn), length});
        vcn += length;
    }
    return true;
}

// ---- Records -----------------------------------------------------------------------------------

// Puts back what the last two bytes of each sector were before the record was written.
bool ApplyReadFixup(std::span<uint8_t> data) {
    constexpr const char* kName = "FsUtilApplyReadFixup";
    const size_t array = Load<uint16_t>(data, 4), entries = Load<uint16_t>(data, 6);
    // With no entry behind the number itself there is nothing to put back, which counts as
    // success.
    if (entries < 2) {
        Log("%s: No update sequence array found. Exiting.\n", kName);
        return true;
    }
    // Each entry after the first stands for one sector, so this limit keeps `end` in the loop
    // inside the data.
    if (entries - 1 > data.size() / kSectorBytes) {
        Log("%s: Update sequence array contains more entries than it should.\n", kName);
        return false;
    }
    if (!Holds(data, array, entries * 2)) {
        return false;
    }
    for (size_t i = 1; i < entries; i++) {
        uint8_t* const end = &data[i * kSectorBytes - 2];
        if (memcmp(end, &data[array], 2) != 0) {
            Log("%s: Data does not match update sequence number.\n", kName);
            return false;
        }
        // The array's offset is the guest's choice, so source and target could overlap; memcpy
        // doesn't allow that.
        memmove(end, &data[array + 2 * i], 2);
    }
    return true;
}

// The views from FindAttribute and ValueOf point into `bytes`, so the record must outlive them and
// must not be read anew while they are in use.
struct FileRecord {
    uint64_t number;
    Bytes bytes;
};

// Reads a record by its number, checks the signature and applies the fixup. It doesn't ask whether
// the record is in use; OpenReference does that for files found by name.
Failure ReadRecord(const Volume& volume, uint64_t number, FileRecord* record) {
    constexpr const char* kName = "FsUtilGetMftEntry";
    record->number = number;
    record->bytes.resize(volume.recordBytes);
    // Rejects numbers far behind the MFT before their offset is used. A number exactly at the end
    // passes here, and ReadRuns then fails because no run covers it.
    if (number > EndOf(volume.mft) * volume.ClusterBytes() / volume.recordBytes ||
        !ReadRuns(volume, volume.mft, number * volume.recordBytes, record->bytes)) {
        Log("%s: Could not read block for MFT entry %lu (offset = %lu, length = %u).\n", kName,
            number, number * volume.recordBytes, volume.recordBytes);
        return Failure::BadRecord;
    }
    if (memcmp(record->bytes.data(), "FILE", 4) != 0) {
        Log("%s: Bad magic while reading MFT entry %lu.\n", kName, number);
        return Failure::BadRecord;
    }
    if (!ApplyReadFixup(record->bytes)) {
        Log("%s: Fixup failed for MFT entry %lu.\n", kName, number);
        return Failure::Fixup;
    }
    return Failure::None;
}

// The attribute without a name, or empty. Of several pieces, the one that begins with `vcn`.
View FindAttribute(const FileRecord& record, uint32_t type, std::optional<uint64_t> vcn = {}) {
    constexpr size_t kHeaderBytes = 24;
    const View bytes = record.bytes;
    for (size_t at = Load<uint16_t>(bytes, 20); Holds(bytes, at, kHeaderBytes);) {
        const auto found = Load<uint32_t>(bytes, at);
        const auto length = Load<uint32_t>(bytes, at + 4);
        // A length below the header, above all 0, would keep the loop in place or let the fields
        // that callers read lie outside the attribute.
        if (found == ATTRIBUTE_END || length < kHeaderBytes || !Holds(bytes, at, length)) {
            break;
        }
        const View attribute = bytes.subspan(at, length);
        const bool isStream = type == ATTRIBUTE_DATA && attribute[9] != 0;
        if (found == type && !isStream && (!vcn || Load<uint64_t>(attribute, 16) == *vcn)) {
            return attribute;
        }
        at += length;
    }
    return {};
}

bool IsResident(View attribute) { return attribute[8] == 0; }

// Empty for an attribute that isn't there, isn't resident or doesn't fit.
View ValueOf(View attribute) {
    if (attribute.empty() || !IsResident(attribute)) {
        return {};
    }
    const auto length = Load<uint32_t>(attribute, 16);
    const auto offset = Load<uint16_t>(attribute, 20);
    return Holds(attribute, offset, length) ? attribute.subspan(offset, length) : View();
}

// The runs of a file, which may be spread over several records. Those of the MFT grow while they
// are read, since its own later records lie in its first clusters.
bool GetDataRuns(const Volume& volume, const FileRecord& record, uint32_t type, Runs* runs,
                 uint64_t* numBytes = nullptr) {
    constexpr const char* kName = "FsUtilGetDataRunsForAttribute";
    constexpr size_t kEntryBytes = 26;
    const View listAttribute = FindAttribute(record, ATTRIBUTE_LIST);
    // `runs` may be `volume.mft` itself. Emptying it does no harm to `record`, which is already in
    // memory, but further records can be read only after the first piece has been decoded.
    runs->clear();
    const auto decode = [&](View attribute) {
        constexpr size_t kSizesEnd = 56;
        // Only the piece that begins the data tells its size, and it is the one that finds `runs`
        // still empty.
        if (numBytes != nullptr && runs->empty() && attribute.size() >= kSizesEnd) {
            *numBytes = Load<uint64_t>(attribute, 48);
        }
        return DecodeRuns(volume, attribute, runs);
    };
    if (listAttribute.empty()) {
        const View attribute = FindAttribute(record, type);
        if (attribute.empty()) {
            Log("%s: no attribute in file record.\n", kName);
            return false;
        }
        return IsResident(attribute) || decode(attribute);
    }
    // An attribute list that lies in clusters itself has no value here. The loop then finds
    // nothing and the result is false.
    const View list = ValueOf(listAttribute);
    bool found = false;
    for (size_t at = 0; Holds(list, at, kEntryBytes);) {
        const auto length = Load<uint16_t>(list, at + 4);
        if (length < kEntryBytes) {
            break;
        }
        // The lower 48 bits are the record's number. The upper 16 tell how often it had been used
        // and aren't compared here.
        const uint64_t number = Load<uint64_t>(list, at + 16) & 0xFFFF'FFFF'FFFF;
        if (Load<uint32_t>(list, at) == type && (type != ATTRIBUTE_DATA || list[at + 6] == 0)) {
            // Declared inside the loop body because `attribute` may point into it until the piece
            // has been decoded.
            FileRecord other;
            if (number != record.number && ReadRecord(volume, number, &other) != Failure::None) {
                return false;
            }
            // One record can have several pieces of the same attribute, so the first cluster from
            // the list picks the right one. DecodeRuns then checks that it continues the pieces
            // before it.
            const View attribute = FindAttribute(number == record.number ? record : other, type,
                                                 Load<uint64_t>(list, at + 8));
            if (attribute.empty()) {
                Log("%s: failed to get attribute from file record.\n", kName);
                return false;
            }
            // A piece named in a list must have runs. This differs from the case without a list,
            // where resident data counts as success.
            if (IsResident(attribute) || !decode(attribute)) {
                Log("%s: no data runs for this attribute.\n", kName);
                return false;
            }
            found = true;
        }
        at += length;
    }
    return found;
}

// ---- Names -------------------------------------------------------------------------------------

// Looks through one node of a directory's index. Its header has the offset of the first entry and
// the length of all; an entry:
//
//     0   8  file record, in the upper 16 bits how often that had been used
//     8   2  length of the entry
//     12  2  flags; 2: the last one, without a name
//     80  1  characters of the name, which begins at 82
std::optional<uint64_t> FindInNode(View node, std::string_view name) {
    constexpr size_t kHeaderBytes = 16, kNameLength = 80, kName = 82;
    constexpr uint16_t kLast = 2;
    if (node.size() < kHeaderBytes) {
        return {};
    }
    // The stated length can shrink the view but not extend it. It may leave fewer than 4 bytes, so
    // the offset of the first entry is checked again below.
    node = node.first(std::min<size_t>(node.size(), Load<uint32_t>(node, 4)));
    for (size_t at = Holds(node, 0, 4) ? Load<uint32_t>(node, 0) : node.size();
         Holds(node, at, kHeaderBytes);) {
        const auto length = Load<uint16_t>(node, at + 8);
        if (length < kHeaderBytes || !Holds(node, at, length) ||
            (Load<uint16_t>(node, at + 12) & kLast) != 0) {
            break;
        }
        const View entry = node.subspan(at, length);
        // The first condition also makes the byte with the name's length readable. "pagefile.sys"
        // has 12 characters, so its 24 bytes end at 106 and the entry must be at least that long.
        if (length > kName && Holds(entry, kName, entry[kNameLength] * size_t{2})) {
            const std::optional<std::string> found =
                CodeSet_Utf16leToUtf8(&entry[kName], entry[kNameLength] * size_t{2});
            if (found && StrUtil_EqualsNoCase(*found, name)) {
                return Load<uint64_t>(entry, 0);
            }
        }
        at += length;
    }
    return {};
}

// Freed blocks of an index keep their old entries, so a file must still be the one that was meant.
Failure OpenReference(const Volume& volume, uint64_t reference, FileRecord* file) {
    constexpr uint16_t kInUse = 1;
    FileRecord record;
    const Failure failure = ReadRecord(volume, reference & 0xFFFF'FFFF'FFFF, &record);
    if (failure != Failure::None) {
        return failure;
    }
    if (Load<uint16_t>(record.bytes, 16) != reference >> 48 ||
        (Load<uint16_t>(record.bytes, 22) & kInUse) == 0) {
        return Failure::NotFound;
    }
    *file = std::move(record);
    return Failure::None;
}

// Searches the root node, which lies in the directory's own record, and then the index blocks in
// the order they are stored, without using the sorting of the tree.
Failure FindInDirectory(const Volume& volume, const FileRecord& directory, std::string_view name,
                        FileRecord* file) {
    constexpr const char* kName = "FsUtilGetMftEntryForFile";
    constexpr size_t kRootHeader = 16, kBlockHeader = 24;
    constexpr uint32_t kLargestBlock = 64 << 10;
    const View root = ValueOf(FindAttribute(directory, ATTRIBUTE_INDEX_ROOT));
    // There must be room for the root's own header and for the node header behind it.
    if (root.size() < 2 * kRootHeader) {
        Log("%s: failed to get attribute from file record for file '%s'.\n", kName,
            std::string(name).c_str());
        return Failure::NotFound;
    }
    // A match in the root is final. One in a block may be left over from a deleted file, so there
    // the search goes on after NotFound.
    if (const auto reference = FindInNode(root.subspan(kRootHeader), name)) {
        return OpenReference(volume, *reference, file);
    }
    const auto blockBytes = Load<uint32_t>(root, 8);
    Runs runs;
    uint64_t numBytes = 0;
    // A small directory fits into its root and has no blocks, so the name just isn't there. With
    // an attribute list, the blocks may be described in another record, which GetDataRuns finds
    // out.
    if (FindAttribute(directory, ATTRIBUTE_INDEX_ALLOCATION).empty() &&
        FindAttribute(directory, ATTRIBUTE_LIST).empty()) {
        return Failure::NotFound;
    }
    // ReadRuns needs whole sectors, the header fields must fit into a block, and the upper limit
    // bounds the memory that the volume can make this allocate.
    if (!std::has_single_bit(blockBytes) || blockBytes < kSectorBytes ||
        blockBytes > kLargestBlock ||
        !GetDataRuns(volume, directory, ATTRIBUTE_INDEX_ALLOCATION, &runs, &numBytes)) {
        Log("%s: failed to get data runs for attribute.\n", kName);
        return Failure::NotFound;
    }
    Bytes block(blockBytes);
    // Clusters may be reserved beyond the data, and what they hold needn't be index blocks. So the
    // size of the data ends the search if it is smaller.
    const uint64_t end = std::min(EndOf(runs) * volume.ClusterBytes(), numBytes);
    for (uint64_t at = 0; at + blockBytes <= end; at += blockBytes) {
        if (!ReadRuns(volume, runs, at, block)) {
            Log("%s: failed to read data from data runs.\n", kName);
            return Failure::NotFound;
        }
        if (memcmp(block.data(), "INDX", 4) != 0) {
            Log("%s: magic number is not correct.\n", kName);
            return Failure::BadRecord;
        }
        if (!ApplyReadFixup(block)) {
            Log("%s: failed to apply fixup to index block.\n", kName);
            return Failure::Fixup;
        }
        if (const auto reference = FindInNode(View(block).subspan(kBlockHeader), name)) {
            const Failure failure = OpenReference(volume, *reference, file);
            if (failure != Failure::NotFound) {
                return failure;
            }
        }
    }
    return Failure::NotFound;
}

// The clusters of a file; "\" is between the names of the path.
Failure FsUtil_GetFileBlocks(const Volume& volume, std::string_view path, Runs* runs) {
    constexpr const char* kName = "FsUtil_GetFileBlocks";
    FileRecord record;
    Failure failure = ReadRecord(volume, RECORD_ROOT, &record);
    if (failure != Failure::None) {
        Log("%s: Could not get MFT entry for root folder (0x%x).\n", kName,
            static_cast<uint32_t>(failure));
        return failure;
    }
    // Each round replaces the directory in `record` by what was found in it. For "a\b" the first
    // round looks up "a" and leaves "b", the second looks up "b" and leaves nothing.
    while (!path.empty()) {
        const std::string_view name = path.substr(0, path.find('\\'));
        failure = FindInDirectory(volume, record, name, &record);
        if (failure != Failure::None) {
            Log("%s: Could not get MFT entry for \"%s\" (0x%x).\n", kName,
                std::string(path).c_str(), static_cast<uint32_t>(failure));
            return failure;
        }
        path.remove_prefix(std::min(name.size() + 1, path.size()));
    }
    return GetDataRuns(volume, record, ATTRIBUTE_DATA, runs) ? Failure::None : Failure::NotFound;
}

// ---- Volumes -----------------------------------------------------------------------------------

bool MayContainNTFS(const PartitionDisk& disk, const PartitionEntry& entry) {
    constexpr uint8_t kNTFS = 0x07, kGPT = 0xEE;
    // On a GPT disk the type doesn't tell the file system, so the boot sector has to. Type 0x07 is
    // shared with other file systems, which ReadLayout sorts out by the same signature.
    if (entry.type != kGPT) {
        return entry.type == kNTFS;
    }
    uint8_t sector[kSectorBytes];
    if (!disk.read(entry.start, 1, sector)) {
        Log("%s: failed to read volume boot sector at %lu\n", "FsUtilPartitionMayContainNTFS",
            entry.start);
        return false;
    }
    return memcmp(sector + 3, kOemId.data(), kOemId.size()) == 0;
}

// A signed byte that tells a size: a count of `unit`, or from -31 to -1 the power of two of a
// number of bytes.
std::optional<uint64_t> DecodeSize(uint8_t value, uint64_t unit) {
    constexpr int kLargestPower = 31;
    // With a unit of 4096, the value 2 gives 8192 bytes, while 0xF6 is -10 and gives 1024 whatever
    // the unit. 0 gives 0, which ReadLayout refuses as it isn't a power of two.
    const int power = -static_cast<int8_t>(value);
    if (power > 0) {
        return power <= kLargestPower ? std::optional(uint64_t{1} << power) : std::nullopt;
    }
    return value * unit;
}

// The boot sector:
//
//     3   8  "NTFS    "                            40  8  sectors, without the backup of this one
//     11  2  bytes of a sector                     48  8  first cluster of the MFT
//     13  1  sectors of a cluster; above 128, the  64  1  clusters of a file record, or bytes as a
//            negative power of two                        negative power of two
//     21  1  medium: 0xF8, a fixed disk            72  8  serial number
//                                                  510 2  0x55 0xAA
bool ReadLayout(const PartitionEntry& entry, Volume* volume) {
    // The steps depend on each other: the cluster size is needed to decode the record size, and
    // both to read record 0, whose data attribute gives the runs of the whole MFT.
    constexpr const char* kName = "FsUtilGetMftDataRuns";
    constexpr uint8_t kFixedDisk = 0xF8, kLargestCount = 128;
    constexpr uint64_t kLargestCluster = 2 << 20, kLargestRecord = 64 << 10;
    constexpr uint64_t kMostClusters = UINT32_MAX;
    uint8_t boot[kSectorBytes];
    if (!volume->disk->read(entry.start, 1, boot)) {
        Log("%s: failed to read the bootsector.\n", kName);
        return false;
    }
    if (memcmp(boot + 3, kOemId.data(), kOemId.size()) != 0) {
        Log("%s: Volume has an invalid OEM ID.  Volume not NTFS or is corrupted.\n", kName);
        return false;
    }
    if (const auto bytes = LoadLittleEndian<uint16_t>(boot + 11); bytes != kSectorBytes) {
        Log("%s: Invalid bytes per sector (must be 512, was %u.\n", kName, bytes);
        return false;
    }
    if (const auto marker = LoadLittleEndian<uint16_t>(boot + 510); marker != 0xAA55) {
        Log("%s: sector marker is wrong, got 0x%04x.\n", kName, marker);
        return false;
    }
    if (boot[21] != kFixedDisk) {
        Log("%s: NTFS on non-fixed disk probably isn't actually NTFS.\n", kName);
        return false;
    }
    if ((boot[16] | boot[17] | boot[18] | boot[22] | boot[23]) != 0) {
        Log("%s: Fields that should be zero aren't.  Possible corruption.\n", kName);
        return false;
    }
    // Counts up to 128 are taken as they are, although 128 would be negative as a signed byte.
    // With unit 1 the result is in sectors: 0xF8 gives 2 to the power of 8, thus 256.
    const uint64_t clusterSectors =
        boot[13] <= kLargestCount ? boot[13] : DecodeSize(boot[13], 1).value_or(0);
    const uint64_t sectors = LoadLittleEndian<uint64_t>(boot + 40);
    // A volume may not reach past its partition. With at most 2 MB per cluster and fewer than 2^32
    // clusters, the products of clusters and bytes fit into 64 bits.
    if (!std::has_single_bit(clusterSectors) || clusterSectors * kSectorBytes > kLargestCluster ||
        sectors > entry.size || sectors / clusterSectors > kMostClusters) {
        return false;
    }
    volume->clusterSectors = clusterSectors;
    volume->numClusters = sectors / clusterSectors;
    volume->serial = LoadLittleEndian<uint32_t>(boot + 72);
    const uint64_t recordBytes = DecodeSize(boot[64], volume->ClusterBytes()).value_or(0);
    const auto mftCluster = LoadLittleEndian<uint64_t>(boot + 48);
    if (!std::has_single_bit(recordBytes) || recordBytes < kSectorBytes ||
        recordBytes > kLargestRecord || mftCluster >= volume->numClusters) {
        return false;
    }
    // Its first record tells where the rest of the MFT is.
    volume->recordBytes = static_cast<uint32_t>(recordBytes);
    // Just enough clusters for one record. 1024 bytes in clusters of 4096 would round down to 0,
    // hence the 1; 4096 bytes in clusters of 512 take 8. The run is cut off at the end of the
    // volume.
    volume->mft = {{0, mftCluster,
                    std::min(std::max<uint64_t>(recordBytes / volume->ClusterBytes(), 1),
                             volume->numClusters - mftCluster)}};
    FileRecord record;
    if (ReadRecord(*volume, RECORD_MFT, &record) != Failure::None) {
        Log("%s: Could not read MFT0.\n", kName);
        return false;
    }
    // The list that is being filled is also the one that ReadRecord reads through if the MFT's own
    // runs are spread over several records.
    if (!GetDataRuns(*volume, record, ATTRIBUTE_DATA, &volume->mft)) {
        Log("%s: failed to get data runs for attribute.\n", kName);
        return false;
    }
    // Resident data would have left the list empty, and then no other record could be found.
    return !volume->mft.empty();
}

bool CheckVersion(const Volume& volume) {
    constexpr const char* kName = "FsUtilCheckVersion";
    constexpr uint8_t kCurrentMajor = 3, kKnownMinor = 1;
    FileRecord record;
    if (const Failure failure = ReadRecord(volume, RECORD_VOLUME, &record);
        failure != Failure::None) {
        Log("%s: Could not get MFT for $Volume (0x%x).\n", kName, static_cast<uint32_t>(failure));
        return false;
    }
    const View value = ValueOf(FindAttribute(record, ATTRIBUTE_VOLUME_INFORMATION));
    // The two version numbers are the bytes at 8 and 9.
    if (value.size() < 10) {
        Log("%s: Could not get VOLUME_INFORMATION attribute.\n", kName);
        return false;
    }
    if (value[8] != kCurrentMajor && value[9] != kKnownMinor) {
        Log("%s: Version = %d.%d is not supported.\n", kName, value[8], value[9]);
        return false;
    }
    return true;
}

// A bit for each cluster, or empty.
Bytes ReadBitmap(const Volume& volume) {
    constexpr const char* kName = "FsUtilGetNtfsVolumeBitmap";
    FileRecord record;
    Runs runs;
    if (const Failure failure = ReadRecord(volume, RECORD_BITMAP, &record);
        failure != Failure::None) {
        Log("%s: failed to get MFT entry for %d (0x%x).\n", kName, static_cast<int>(RECORD_BITMAP),
            static_cast<uint32_t>(failure));
        return {};
    }
    if (!GetDataRuns(volume, record, ATTRIBUTE_DATA, &runs)) {
        Log("%s: failed to get data runs from attribute.\n", kName);
        return {};
    }
    const uint64_t bytes = (volume.numClusters + 7) / 8;
    // ReadRuns takes whole sectors. 10000 clusters need 1250 bytes, which become 1536. A volume
    // has at least one cluster here, so a bitmap that was read is never empty.
    const uint64_t rounded = (bytes + kSectorBytes - 1) / kSectorBytes * kSectorBytes;
    // Also refuses a resident bitmap, which has no runs.
    if (EndOf(runs) * volume.ClusterBytes() < rounded) {
        return {};
    }
    Bytes bitmap(rounded);
    if (!ReadRuns(volume, runs, 0, bitmap)) {
        Log("%s: failed to read bitmap from data runs.\n", kName);
        return {};
    }
    return bitmap;
}

// False when the volume can't be trusted any more.
bool RemovePageFile(const Volume& volume, Bytes* bitmap) {
    constexpr const char* kName = "FsUtilGetPageFileBlocks";
    Runs runs;
    const Failure failure = FsUtil_GetFileBlocks(volume, "pagefile.sys", &runs);
    if (failure != Failure::None) {
        Log("%s: GetFileBlocks returned (0x%x).\n", kName, static_cast<uint32_t>(failure));
        return failure == Failure::NotFound;
    }
    // Cluster 13 is bit 5 of byte 1. The clusters were checked against the volume in DecodeRuns,
    // and the bitmap covers the whole volume.
    for (const Run& run : runs) {
        for (uint64_t cluster = run.lcn; cluster < run.lcn + run.length; cluster++) {
            (*bitmap)[cluster / 8] &= static_cast<uint8_t>(~(1u << cluster % 8));
        }
    }
    Log("%s: Page file is removed for volume %08x.\n", kName, volume.serial);
    return true;
}

// Writes to `partition` only after each step has succeeded. Until then its bitmap is empty, and
// ForEachUsedRange takes that as wholly in use.
void ReadNTFS(const PartitionDisk& disk, const PartitionEntry& entry, FsUtilPageFile pageFile,
              FsUtilPartition* partition) {
    constexpr const char* kName = "FsUtilPerformNTFSOptimizationOnPartition";
    Volume volume = {.disk = &disk, .start = entry.start};
    if (!ReadLayout(entry, &volume)) {
        Log("%s: Could not get the layout for the master file table.\n", kName);
        return;
    }
    if (!CheckVersion(volume)) {
        Log("%s: Unsupported NTFS version for partition with startSector = %lu\n", kName,
            entry.start);
        return;
    }
    Bytes bitmap = ReadBitmap(volume);
    if (bitmap.empty()) {
        Log("%s: Could not get bitmap for partition.\n", kName);
        return;
    }
    // If the page file counts as in use, it isn't even looked up and the bitmap stays as the
    // volume has it.
    const bool active = pageFile == FsUtilPageFile::InUse || RemovePageFile(volume, &bitmap);
    Log("%s: NTFS Optimization is %sactive for volume %08x.\n", kName, active ? "" : "not ",
        volume.serial);
    if (active) {
        partition->clusterSectors = volume.clusterSectors;
        partition->numClusters = volume.numClusters;
        partition->bitmap = std::move(bitmap);
    }
}

// ---- Ranges ------------------------------------------------------------------------------------

// Calls `use` with each run of sectors below `capacity` that is in use, in any order.
template <typename Function>
void ForEachUsedRange(const std::vector<FsUtilPartition>& partitions, uint64_t capacity,
                      Function use) {
    // Cuts the range off at `capacity` and drops empty or reversed ones, so the calls below
    // needn't compare their bounds first.
    const auto add = [&](uint64_t first, uint64_t end) {
        if (first < std::min(end, capacity)) {
            use(first, std::min(end, capacity));
        }
    };
    constexpr uint64_t kBootSectors = 2;  // of the disk: in use, whatever the partitions say
    uint64_t covered = 0;
    add(0, kBootSectors);
    for (const FsUtilPartition& partition : partitions) {
        // Sectors that belong to no partition count as in use, for nothing tells what they hold.
        // If the partition begins inside an earlier one, there is no gap and `add` drops the
        // range.
        add(covered, partition.start);
        // The larger of both, since a partition may end before an earlier one does.
        covered = std::max(covered, partition.start + partition.size);
        if (partition.bitmap.empty()) {
            add(partition.start, partition.start + partition.size);
            continue;
        }
        uint64_t cluster = 0;
        const auto isUsed = [&] { return (partition.bitmap[cluster / 8] >> cluster % 8 & 1) != 0; };
        while (cluster < partition.numClusters) {
            if (!isUsed()) {
                // Skips a whole byte of free clusters at once. This may carry `cluster` past the
                // last one, which just ends the loop.
                cluster += cluster % 8 == 0 && partition.bitmap[cluster / 8] == 0 ? 8 : 1;
                continue;
            }
            const uint64_t first = cluster;
            while (cluster < partition.numClusters && isUsed()) {
                cluster++;
            }
            add(partition.start + first * partition.clusterSectors,
                partition.start + cluster * partition.clusterSectors);
        }
        // Behind the last cluster there is the backup of the boot sector.
        add(partition.start + partition.numClusters * partition.clusterSectors,
            partition.start + partition.size);
    }
    add(covered, capacity);
}

}  // namespace

// Without a partition list the result is empty, and ForEachUsedRange then reports the whole disk
// as in use.
std::vector<FsUtilPartition> FsUtil_ReadPartitions(const PartitionDisk& disk,
                                                   FsUtilPageFile pageFile) {
    std::vector<FsUtilPartition> partitions;
    const std::optional<PartitionList> list = Partition_GetList(disk);
    for (const PartitionEntry& entry : list ? list->entries : std::vector<PartitionEntry>()) {
        // The limits keep `start + size` from overflowing later. A partition that is left out
        // isn't lost: its sectors become a gap, unless another partition covers them, and gaps
        // count as in use.
        if (entry.size == 0 || entry.size > UINT64_MAX / 2 || entry.start > UINT64_MAX / 2) {
            continue;
        }
        FsUtilPartition& partition = partitions.emplace_back();
        partition.start = entry.start;
        partition.size = entry.size;
        if (MayContainNTFS(disk, entry)) {
            ReadNTFS(disk, entry, pageFile, &partition);
        }
    }
    // ForEachUsedRange needs this order to find the gaps, and the partition list needn't have it.
    std::ranges::stable_sort(partitions, {}, &FsUtilPartition::start);
    return partitions;
}

bool FsUtil_IsChildDiskSectorAllocated(const std::vector<FsUtilPartition>& partitions,
                                       uint64_t sector) {
    const auto bitmap = FsUtil_GetSectorAllocationBitmap(partitions, sector, 1);
    // If there is no bitmap, the sector counts as allocated, since the opposite mistake could lose
    // data.
    return bitmap == nullptr || BitVector_IsSet(bitmap.get(), 0);
}

std::unique_ptr<BitVector> FsUtil_GetSectorAllocationBitmap(
    const std::vector<FsUtilPartition>& partitions, uint64_t firstSector, uint64_t count) {
    auto bitmap = BitVector_Alloc(count);
    // Null is returned both when there is no memory for the bitmap and when the range would run
    // past the largest sector number.
    if (bitmap == nullptr || count > UINT64_MAX - firstSector) {
        return nullptr;
    }
    const uint64_t end = firstSector + count;
    // The end of the range serves as capacity, so nothing behind it is reported and only the front
    // has to be cut. For 50 sectors from 100 on, a used range from 90 to 120 sets the first 20
    // bits.
    ForEachUsedRange(partitions, end, [&](uint64_t usedFirst, uint64_t usedEnd) {
        usedFirst = std::max(usedFirst, firstSector);
        if (usedFirst < usedEnd) {
            BitVector_FillRange(bitmap.get(), usedFirst - firstSector, usedEnd - usedFirst);
        }
    });
    return bitmap;
}

// Writes one line for each bit, "a" if it is set and "-" if not, and replaces a file that is
// already there.
void FsUtil_DumpBitmap(const BitVector* bitmap, const std::string& path) {
    FILE* const file = Posix_Fopen(path, "w+");
    if (file == nullptr) {
        Log("%s: Could not open output file for dumping bitmap info.\n", __func__);
        return;
    }
    for (uint64_t bit = 0; bit < bitmap->numBits; bit++) {
        fputs(BitVector_IsSet(bitmap, bit) ? "a\n" : "-\n", file);
    }
    fclose(file);
}

// Starts with the chunks that are allocated in the disk file and takes away those that the guest
// uses. What stays set takes up space without need. On failure the result is null and `chunkKB` is
// 0.
std::unique_ptr<BitVector> FsUtil_GetUnusedChunks(const std::string& diskPath,
                                                  const KeySafeUserRing* ring, uint32_t* chunkKB) {
    DiskLibHandle* opened;
    DiskLibInfo info;
    *chunkKB = 0;
    DiskLibError error =
        DiskLib_OpenWithInfo(diskPath, OPEN_PARENT | OPEN_LOCK | OPEN_RDONLY, ring, &opened, &info);
    if (DiskLib_Failed(error)) {
        Log("%s: Cannot open %s: %s\n", __func__, diskPath.c_str(), DiskLib_Err2String(error));
        return nullptr;
    }
    // Owns the handle from here on, so the returns below needn't close it. The read function uses
    // it through `opened` and must not outlive it.
    const std::unique_ptr<DiskLibHandle> handle(opened);
    uint64_t chunkSectors;
    std::unique_ptr<BitVector> chunks;
    error = DiskLib_GetAllocatedChunksAll(opened, 0, 0, &chunkSectors, &chunks);
    if (DiskLib_Failed(error) || chunks == nullptr) {
        Log("%s: Failed getting allocated chunks for %s: %s\n", __func__, diskPath.c_str(),
            DiskLib_Err2String(error));
        return nullptr;
    }
    // Partition entries come from the guest and may point behind the disk's end. Such reads fail
    // here, before they get to the library.
    const PartitionDisk disk = {.read = [&](uint64_t sector, uint64_t count, void* buffer) {
        return sector < info.capacity && count <= info.capacity - sector &&
               !DiskLib_Failed(DiskLib_Read(opened, sector, count, buffer));
    }};
    // The page file counts as free here, so chunks that hold nothing else stay set.
    ForEachUsedRange(FsUtil_ReadPartitions(disk, FsUtilPageFile::Free), info.capacity,
                     [&](uint64_t first, uint64_t end) {
                         const uint64_t chunk = first / chunkSectors;
                         // One used sector is enough to keep a chunk. With 128 sectors to a chunk,
                         // the range from 200 to 300 touches chunks 1 and 2. `end` is exclusive,
                         // hence the 1 taken off before the division.
                         BitVector_SetRange(chunks.get(), chunk,
                                            (end - 1) / chunkSectors - chunk + 1, false);
                     });
    *chunkKB = static_cast<uint32_t>(chunkSectors / 2);
    return chunks;
}
