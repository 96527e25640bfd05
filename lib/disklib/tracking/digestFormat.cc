// The sizes and places in a digest disk, and the texts of the results.
#include "lib/disklib/tracking/digestFormat.h"

#include <bit>
#include <cstring>
#include <iterator>

#include "lib/disklib/tracking/digestInt.h"

namespace {

// Works out where everything in a digest disk lies, and judges stored headers by the same
// arithmetic. DigestMakeHeader derives the sizes and offsets from the options and the data disk's
// capacity. DigestHeaderIsSound rebuilds a header from a stored one's own options and compares the
// two, and DigestLib_FileGetCreateSize sizes a new disk from such a header. Options and capacity
// have to be checked before DigestMakeHeader runs, since it divides by the sizes and narrows the
// capacity to 32 bits.
constexpr uint32_t kMinBlockSize = 4096;
constexpr uint32_t kMaxBlockSize = 64 << 20;  // two are in memory at a time
constexpr uint32_t kMinCoverage = 1 << 20;
constexpr uint64_t kHashArrayAlignment = 128;  // these four in sectors
constexpr uint64_t kCapacityAlignment = 2048;
// With the default options a region has 2048 entries: 80 sectors of 20-byte hashes, or 208 sectors
// of 52-byte dual ones. The two chunks thus hold 16 and 40 whole regions.
constexpr uint64_t kHashChunk = 1280;
constexpr uint64_t kDualHashChunk = 8320;
constexpr uint64_t kPercentWithSpare = 101;

// By DigestLibError.
constexpr const char* kMessages[] = {
    "@&!*@*@(msg.digest.success)The operation completed successfully",
    "@&!*@*@(msg.digest.mem)Memory exhausted",
    "@&!*@*@(msg.digest.io)I/O error",
    "@&!*@*@(msg.digest.crypto)Cryptography error",
    "@&!*@*@(msg.digest.failed)Operation failed",
    "@&!*@*@(msg.digest.cancelled)Operation cancelled",
    "@&!*@*@(msg.digest.filenotfound)File not found",
    "@&!*@*@(msg.digest.diskliberror)DiskLib failed",
    "@&!*@*@(msg.digest.invalid)Invalid parameter",
    "@&!*@*@(msg.digest.toolarge)The disk is too large",
    "@&!*@*@(msg.digest.unknown)Unknown error",
};

// With dualHash an entry takes 20 + 32 = 52 bytes, whatever the algorithm field says.
uint8_t EntrySize(const DigestOptions& options) {
    return options.dualHash                   ? DIGEST_SHA1_BYTES + DIGEST_SHA256_BYTES
           : options.algorithm == DIGEST_SHA1 ? DIGEST_SHA1_BYTES
                                              : DIGEST_SHA256_BYTES;
}

}  // namespace

// The table has to keep the order of the enum. A value past its end gets the fallback text.
const char* DigestLib_Err2MsgString(DigestLibError error) {
    return error < std::size(kMessages) ? kMessages[error]
                                        : "@&!*@*@(msg.digest.digest.unknown)Unknown digest error";
}

// The English text starts after the first ')', which closes the message id. A text without one
// would make strchr return null here.
const char* DigestLib_Err2String(DigestLibError error) {
    return strchr(DigestLib_Err2MsgString(error), ')') + 1;
}

// Zero isn't a single bit, so it fails here and can't become a divisor later. As both sizes are
// powers of two and a block is no larger than a region, a region is a whole number of blocks.
bool DigestOptionsAreValid(const DigestOptions& options) {
    return (options.algorithm == DIGEST_SHA1 || options.algorithm == DIGEST_SHA256) &&
           std::has_single_bit(options.journalCoverage) &&
           options.journalCoverage >= kMinCoverage && std::has_single_bit(options.blockSize) &&
           options.blockSize >= kMinBlockSize && options.blockSize <= kMaxBlockSize &&
           options.blockSize <= options.journalCoverage;
}

DigestOptions DigestHeaderOptions(const DigestHeader& header) {
    return {header.journalCoverage, header.blockSize, header.algorithm, header.dualHash != 0,
            header.storedOption};
}

// The content id, the valid byte and the copy of the first sector are left at zero.
DigestHeader DigestMakeHeader(const DigestOptions& options, uint64_t capacity) {
    DigestHeader header = {};
    header.magic = DIGEST_MAGIC;
    header.formatFlag = 1;
    header.blockSize = options.blockSize;
    header.journalCoverage = options.journalCoverage;
    header.algorithm = options.algorithm;
    header.dualHash = options.dualHash;
    header.storedOption = options.storedOption;
    header.entrySize = EntrySize(options);
    header.coveredSectors = static_cast<uint32_t>(capacity);

    // For 1 GiB (2097152 sectors) and the default options there are 262144 blocks and 128 regions.
    // The hash bitmap takes 32768 bytes, or 64 sectors, and the 16 bytes of the journal still take
    // a whole sector.
    const uint64_t bytes = capacity * DISKLIB_SECTOR_SIZE;
    header.numBlocks = static_cast<uint32_t>(DigestUnits(bytes, options.blockSize));
    header.numRegions = static_cast<uint32_t>(DigestUnits(bytes, options.journalCoverage));
    header.hashBitmapBytes = static_cast<uint32_t>(DigestUnits(header.numBlocks, 8));
    header.journalBytes = static_cast<uint32_t>(DigestUnits(header.numRegions, 8));
    header.hashBitmapLength = DigestUnits(header.hashBitmapBytes, DISKLIB_SECTOR_SIZE);
    header.journalLength = DigestUnits(header.journalBytes, DISKLIB_SECTOR_SIZE);

    // In the same example the journal is at sector 8 and the hash bitmap at 9. The bitmap ends at
    // 73, which puts the hash array at 128.
    header.journalOffset = DIGEST_HEADER_SECTORS;
    header.hashBitmapOffset = header.journalOffset + header.journalLength;
    header.hashArrayOffset =
        DigestRoundUp(header.hashBitmapOffset + header.hashBitmapLength, kHashArrayAlignment);
    header.hashChunk = options.dualHash ? kDualHashChunk : kHashChunk;
    header.hashSectorsPerRegion =
        DigestBlocksPerRegion(header) * header.entrySize / DISKLIB_SECTOR_SIZE;
    return header;
}

// The product needs 64 bits: the largest disk has 2^27 blocks of 4 KiB, and at 52 bytes each their
// entries exceed 4 GiB.
uint64_t DigestHashArraySectors(const DigestHeader& header) {
    return DigestUnits(uint64_t{header.numBlocks} * header.entrySize, DISKLIB_SECTOR_SIZE);
}

bool DigestHeaderIsSound(const DigestHeader& header, uint64_t digestCapacity) {
    const DigestOptions options = DigestHeaderOptions(header);
    // These come first because DigestMakeHeader below relies on valid options and a capacity in
    // range.
    if (header.magic != DIGEST_MAGIC || !DigestOptionsAreValid(options) || header.baseSector != 0 ||
        header.coveredSectors == 0 || header.coveredSectors > DIGEST_MAX_CAPACITY) {
        return false;
    }
    // The last condition uses the rebuilt values, not the stored ones, so a wild offset can't
    // overflow the sum.
    const DigestHeader due = DigestMakeHeader(options, header.coveredSectors);
    return header.numBlocks == due.numBlocks && header.numRegions == due.numRegions &&
           header.entrySize == due.entrySize && header.journalOffset == due.journalOffset &&
           header.journalLength == due.journalLength &&
           header.hashBitmapOffset == due.hashBitmapOffset &&
           header.hashBitmapLength == due.hashBitmapLength &&
           header.hashArrayOffset == due.hashArrayOffset && header.hashChunk == due.hashChunk &&
           due.hashArrayOffset + DigestHashArraySectors(due) <= digestCapacity;
}

DigestLibError DigestLib_FileGetCreateSize(uint64_t capacity, const DigestOptions* options,
                                           uint64_t* sectors) {
    *sectors = 0;
    if (options == nullptr) {
        Log("DIGESTLIB-FILE : %s: could not get config options.\n", __func__);
        return DIGEST_UNKNOWN;
    }
    if (!DigestOptionsAreValid(*options)) {
        return DIGEST_INVALID;
    }
    // Has to precede DigestMakeHeader, which would cut a larger capacity down to 32 bits.
    if (capacity > DIGEST_MAX_CAPACITY) {
        return DIGEST_TOOLARGE;
    }
    // There is room for a second journal, and a hundredth to spare.
    const DigestHeader header = DigestMakeHeader(*options, capacity);
    // For 1 GiB and the default options, 8 + 2 + 64 sectors round up to 128, and the array adds
    // 10240. The hundredth makes that 10471, which rounds up to 12288.
    const uint64_t metadata =
        DigestRoundUp(DIGEST_HEADER_SECTORS + 2 * header.journalLength + header.hashBitmapLength,
                      kHashArrayAlignment);
    *sectors = DigestRoundUp((metadata + DigestHashArraySectors(header)) * kPercentWithSpare / 100,
                             kCapacityAlignment);
    return DIGEST_SUCCESS;
}
