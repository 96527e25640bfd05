/*
 * Converts the headers of both generations between their bytes and their structs, and works out
 * sizes from their numbers. A decode tests the magic number, then runs the field list with a
 * Decoder; an encode clears the buffer, stores the magic number and runs the same list with an
 * Encoder. The two read functions fetch the bytes from an open object first. Nothing here judges
 * the decoded values until SparseFormat_Geometry, whose result SparseFormat_OverHead takes.
 */
#include "lib/disklib/sparse/sparseFormat.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "lib/disklib/common/extentFile.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

// Each layout is written once, and serves both directions: `field(offset, member)` for numbers, and
// `field(offset, member, room)` for texts.

template <typename Header, typename Field>
void ForEachField(Header& header, Field field) {
    // The type of the member sets how many bytes are moved: capacity fills 12 to 19, and grainSize
    // follows at 20. Another type for a member would change the format.
    field(4, header.version);
    field(8, header.flags);
    field(12, header.capacity);
    field(20, header.grainSize);
    field(28, header.descriptorOffset);
    field(36, header.descriptorSize);
    field(44, header.numGTEsPerGT);
    field(48, header.rgdOffset);
    field(56, header.gdOffset);
    field(64, header.overHead);
    field(72, header.uncleanShutdown);
    field(73, header.newlineBytes);
    field(77, header.compressAlgorithm);
}

template <typename Header, typename Field>
void ForEachLegacyField(Header& header, Field field) {
    field(0x004, header.version);
    field(0x008, header.flags);
    field(0x00C, header.numSectors);
    field(0x010, header.grainSize);
    field(0x014, header.rootOffset);
    field(0x018, header.numRootEntries);
    field(0x01C, header.freeSector);
    // A decode has filled in the flags by now, so they must stay ahead of this test. Both branches
    // use the bytes from 0x020; the members of the branch not taken keep their defaults in a
    // decode, and are not stored by an encode.
    if ((header.flags & LEGACY_ROOT) != 0) {
        field(0x020, header.cylinders);
        field(0x024, header.heads);
        field(0x028, header.sectors);
    } else {
        // 1024 bytes from 0x020 end exactly at 0x420, where the next field begins.
        field(0x020, header.parentFileName, LEGACY_MAX_PARENT_NAME + 1);
    }
    field(0x420, header.parentGeneration);
    field(0x424, header.generation);
    field(0x428, header.name, 60);
    field(0x464, header.description, 512);
    field(0x664, header.savedGeneration);
    field(0x668, header.driveType, 8);
    field(0x670, header.diskNum);
    field(0x674, header.numDisks);
    field(0x678, header.totalCylinders);
    field(0x67C, header.totalHeads);
    field(0x680, header.totalSectors);
    field(0x684, header.totalCapacity);
    field(0x688, header.sequenceNumber);
    field(0x68C, header.singleCOWDiskSize);
    field(0x690, header.virtualHWVersion);
    field(0x694, header.toolsVersion);
}

struct Decoder {
    template <typename T>
    void operator()(size_t offset, T& value) const {
        value = LoadLittleEndian<T>(bytes + offset);
    }
    void operator()(size_t offset, std::string& text, size_t room) const {
        const auto* const start = reinterpret_cast<const char*>(bytes + offset);
        // Stops at the first zero byte, or before the last byte of the field if there is none:
        // driveType with its room of 8 yields at most 7 characters.
        text.assign(start, strnlen(start, room - 1));
    }

    const uint8_t* bytes;
};

struct Encoder {
    template <typename T>
    void operator()(size_t offset, const T& value) const {
        StoreLittleEndian(bytes + offset, value);
    }
    void operator()(size_t offset, const std::string& text, size_t room) const {
        // Cuts a text that is too long, and writes no terminator: that is a zero left from the
        // clearing of the buffer.
        text.copy(reinterpret_cast<char*>(bytes + offset), room - 1);
    }

    uint8_t* bytes;
};

}  // namespace

std::optional<SparseExtentHeader> SparseFormat_DecodeHeader(
    std::span<const uint8_t, SPARSE_HEADER_BYTES> bytes) {
    if (LoadLittleEndian<uint32_t>(bytes.data()) != SPARSE_MAGIC) {
        return std::nullopt;
    }
    SparseExtentHeader header;
    ForEachField(header, Decoder{bytes.data()});
    return header;
}

void SparseFormat_EncodeHeader(const SparseExtentHeader& header,
                               std::span<uint8_t, SPARSE_HEADER_BYTES> bytes) {
    std::ranges::fill(bytes, 0);
    StoreLittleEndian(bytes.data(), SPARSE_MAGIC);
    ForEachField(header, Encoder{bytes.data()});
}

std::optional<LegacySparseHeader> SparseFormat_DecodeLegacyHeader(
    std::span<const uint8_t, LEGACY_SPARSE_HEADER_BYTES> bytes) {
    if (LoadLittleEndian<uint32_t>(bytes.data()) != LEGACY_SPARSE_MAGIC) {
        return std::nullopt;
    }
    LegacySparseHeader header;
    ForEachLegacyField(header, Decoder{bytes.data()});
    return header;
}

void SparseFormat_EncodeLegacyHeader(const LegacySparseHeader& header,
                                     std::span<uint8_t, LEGACY_SPARSE_HEADER_BYTES> bytes) {
    // Supplies the terminators of the texts, and zeros for the bytes that no field covers, such as
    // those from 0x698 on.
    std::ranges::fill(bytes, 0);
    StoreLittleEndian(bytes.data(), LEGACY_SPARSE_MAGIC);
    ForEachLegacyField(header, Encoder{bytes.data()});
}

DiskLibError SparseFormat_ReadHeader(ObjLibHandle object, uint64_t offset,
                                     SparseExtentHeader* header) {
    *header = {};
    uint8_t bytes[SPARSE_HEADER_BYTES];
    const DiskLibError error = ExtentFile_Read(object, bytes, sizeof bytes, offset);
    if (DiskLib_Failed(error)) {
        // An object too short to hold a header there simply has none; other failures reach the
        // caller as they are.
        return error == DiskLib_MakeErrorFromObjLib(OBJLIB_READ_EOF) ? DISKLIB_INVAL : error;
    }
    const std::optional<SparseExtentHeader> decoded = SparseFormat_DecodeHeader(bytes);
    *header = decoded.value_or(*header);
    return decoded ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

DiskLibError SparseFormat_ReadLegacyHeader(ObjLibHandle object,
                                           std::optional<LegacySparseHeader>* header) {
    header->reset();
    uint64_t size;
    DiskLibError error = ExtentFile_GetSize(object, &size);
    if (DiskLib_Failed(error) || size < LEGACY_SPARSE_HEADER_BYTES) {
        // For a short object the error is still success, and the header stays empty.
        return error;
    }
    uint8_t bytes[LEGACY_SPARSE_HEADER_BYTES];
    if (error = ExtentFile_Read(object, bytes, sizeof bytes, 0); !DiskLib_Failed(error)) {
        *header = SparseFormat_DecodeLegacyHeader(bytes);
    }
    return error;
}

uint32_t SparseFormat_VersionOfFlags(uint32_t flags) {
    // Goes first because it outranks the other flag: 0x10004 gives 3, 0x7 gives 2 and 0x3 gives 1.
    if ((flags & SPARSE_INCOMPATIBLE_FLAGS) != 0) {
        return 3;
    }
    return (flags & FLAG_MAGIC_GTE) != 0 ? 2 : 1;
}

uint64_t SparseFormat_LegacyCapacity(const LegacySparseHeader& header, uint64_t startSector) {
    const bool isRoot = (header.flags & LEGACY_ROOT) != 0;
    if ((header.flags & LEGACY_BIG) == 0) {
        const uint64_t tracks = uint64_t{header.cylinders} * header.heads;
        // The product of three 32-bit numbers can exceed 64 bits. With the tracks capped at 32
        // bits, the last multiplication can't wrap.
        return isRoot ? std::min(tracks, SPARSE_MAX_SECTORS) * header.sectors : header.numSectors;
    }
    const uint64_t total =
        isRoot ? header.totalCapacity : std::max(header.numSectors, header.totalCapacity);
    const uint64_t member =
        header.singleCOWDiskSize != 0 ? header.singleCOWDiskSize : LEGACY_SPARSE_MEMBER_SECTORS;
    // What is left of the disk from startSector on, up to the size of one member. With a total of
    // 10,000,000 and members of 4,000,000, the starts 0, 4,000,000 and 8,000,000 give 4,000,000,
    // 4,000,000 and 2,000,000. The inner minimum makes a start beyond the total give 0 instead of
    // wrapping.
    return std::min(total - std::min(total, startSector), member);
}

std::optional<SparseGeometry> SparseFormat_Geometry(uint64_t capacity, uint64_t grainSectors,
                                                    uint32_t numGTEsPerGT) {
    // Zero has no single bit, so this also keeps the division below from a zero divisor. The
    // limits bound that divisor to 2^31.
    if (capacity > SPARSE_MAX_SECTORS || !std::has_single_bit(grainSectors) ||
        grainSectors > SPARSE_MAX_GRAIN_SECTORS || !std::has_single_bit(numGTEsPerGT) ||
        numGTEsPerGT > SPARSE_MAX_GTES_PER_GT) {
        return std::nullopt;
    }
    // 1,000,000 sectors in grains of 128 with 512 entries per table: a table covers 65,536
    // sectors, which makes 16 tables, the last one partly used.
    const uint64_t numGTs = DivideRoundingUp(capacity, numGTEsPerGT * grainSectors);
    // Tiny grains and tables can still ask for billions of tables, so the count is tested before
    // it is narrowed to 32 bits.
    if (numGTs > SPARSE_MAX_GTS) {
        return std::nullopt;
    }
    const auto sectorsOf = [](uint64_t entries) {
        return static_cast<uint32_t>(
            DivideRoundingUp(entries * sizeof(uint32_t), DISKLIB_SECTOR_SIZE));
    };
    return SparseGeometry{.grainSectors = grainSectors,
                          .numGTEsPerGT = numGTEsPerGT,
                          .numGTs = static_cast<uint32_t>(numGTs),
                          .gtSectors = sectorsOf(numGTEsPerGT),
                          .gdSectors = sectorsOf(numGTs)};
}

uint64_t SparseFormat_OverHead(const SparseGeometry& geometry, uint64_t descriptorSectors) {
    // The 1 is the header's own sector. With the 16 tables of 4 sectors and a directory of 1, each
    // copy takes 65; a descriptor of 20 makes 151 in all, rounded up to 256 so that the grains
    // begin at a multiple of their size.
    const uint64_t used = 1 + descriptorSectors + 2 * geometry.MetaSectors();
    return DivideRoundingUp(used, geometry.grainSectors) * geometry.grainSectors;
}
