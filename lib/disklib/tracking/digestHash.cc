// Computing the hashes of a digest, and answering questions about them.
#include <algorithm>
#include <cstring>
#include <functional>

#include "lib/crypto/cryptoHash.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/disklib/tracking/digestInt.h"
#include "lib/misc/util.h"

namespace {

// Hashes blocks of the data disk into the digest, and looks up or checks the hashes stored there.
// Work is described as runs of blocks: HashBlocks reads them in pieces through two alternating
// buffers and passes the entries on, either to an EntryWriter that stores them or to a comparison
// with what is stored. The hash bitmap is the shared state that tells which entries count, so its
// bits are cleared before entries are recomputed and set after they are written. Each public call
// loads the bitmaps before using them, and those that store hashes go through CatchUp first.
constexpr uint64_t kSector = DISKLIB_SECTOR_SIZE;
constexpr uint64_t kReadBytes = 1 << 20;  // or one block

// A half-open range: End() is the first block after the run.
struct BlockRun {
    uint64_t End() const { return first + count; }

    uint64_t first;
    uint64_t count;
};

// The blocks of the regions whose bit has the value. Regions beyond the bitmap count as clear.
std::vector<BlockRun> BlocksOfRegions(const DigestHeader& header, const BitVector* regions,
                                      bool value) {
    // Each region gets a run of its own, even beside a neighbour, so no run is longer than a
    // region. The last may be shorter: with 5000 blocks and 2048 per region, region 2 begins at
    // 4096 and has 904.
    const uint64_t perRegion = DigestBlocksPerRegion(header);
    std::vector<BlockRun> runs;
    for (uint64_t region = 0; region < header.numRegions; region++) {
        if ((region < regions->numBits && BitVector_IsSet(regions, region)) == value) {
            const uint64_t first = region * perRegion;
            runs.push_back({first, std::min(perRegion, header.numBlocks - first)});
        }
    }
    return runs;
}

// In bytes, not sectors, since entries cross sector borders: with 20-byte entries, that of block
// 25 covers bytes 500 to 519 of the array.
uint64_t EntryOffset(const DigestHeader& header, uint64_t block) {
    return header.hashArrayOffset * kSector + block * header.entrySize;
}

// False means that the caller wants to stop. Without a callback the work goes on.
bool Report(DiskLibProgressCallback progress, uint64_t done, uint64_t total) {
    return progress.function == nullptr || progress.function(progress.clientData, done, total);
}

// Reads a full blockSize bytes and writes entrySize bytes to `entry`. The order of the loop is the
// order within a dual entry: SHA-1 at byte 0, SHA-256 at byte 20.
DigestLibError DigestLibFileHashCompute(const DigestHeader& header, const uint8_t* block,
                                        uint8_t* entry) {
    for (const DigestAlgorithm algorithm : {DIGEST_SHA1, DIGEST_SHA256}) {
        if (!header.dualHash && header.algorithm != algorithm) {
            continue;
        }
        const size_t size = algorithm == DIGEST_SHA1 ? DIGEST_SHA1_BYTES : DIGEST_SHA256_BYTES;
        const CryptoHash* hash;
        CryptoError error =
            CryptoHash_FromString(algorithm == DIGEST_SHA1 ? "SHA-1" : "SHA-256", &hash);
        if (error == CryptoError::Success) {
            error = CryptoHash_Compute(hash, {block, header.blockSize}, {entry, size});
        }
        DIGEST_TRY(DigestCheck(DiskLib_MakeErrorFromCrypto(error), __func__, "crypto hash error ",
                               DIGEST_CRYPTO));
        entry += size;
    }
    return DIGEST_SUCCESS;
}

// A read of some blocks of the data disk, which goes on while others are hashed.
class BlockRead {
  public:
    BlockRead(const DigestLibFile& digest, uint64_t maxBlocks)
        : digest_(digest), buffer_(maxBlocks * digest.header.blockSize) {
        // Wait is also called for a reader that was never started, such as the second one when
        // there is a single piece. It must find nothing pending.
        slot_.done = true;
    }
    // A read still under way writes to the buffer and the slot, so neither may go before it ends.
    // This matters when HashBlocks returns early with the next piece in flight.
    ~BlockRead() { static_cast<void>(Wait()); }

    // What a last block has beyond the disk's end counts as zeros.
    void Start(BlockRun run) {
        // With 20 covered sectors and 4 KiB blocks, a run of blocks 0 to 2 spans 24 sectors: 20
        // are read, and the last 4 are zeroed. The zeroing is needed at each start because the
        // buffer may still hold an earlier piece.
        const uint64_t perBlock = digest_.header.blockSize / kSector;
        const uint64_t start = run.first * perBlock;
        const uint64_t sectors =
            std::min(run.count * perBlock, digest_.header.coveredSectors - start);
        memset(buffer_.Data() + sectors * kSector, 0, (run.count * perBlock - sectors) * kSector);
        // Cleared before the read is issued; doing it afterwards could wipe out a completion that
        // had already come in.
        slot_.done = false;
        DiskLib_Read(digest_.dataDisk, start, sectors, buffer_.Data(), DiskLibAsyncDone, &slot_);
    }
    DiskLibError Wait() { return DiskChainWait(digest_.dataDisk->chain.get(), slot_); }
    const uint8_t* Block(uint64_t index) const {
        return buffer_.Data() + index * digest_.header.blockSize;
    }

  private:
    const DigestLibFile& digest_;
    const DiskLibSectorBuffer buffer_;
    DiskLibResultSlot slot_;
};

// Hands the entries of the runs to `use`, piece by piece and in their order.
using EntryUser = std::function<DigestLibError(BlockRun piece, std::span<const uint8_t> entries)>;
// While piece i is hashed, piece i + 1 is read into the other buffer. `use` runs on the calling
// thread, and its entries are valid during that call alone, as the vector is used again. The first
// error ends the work.
DigestLibError HashBlocks(const DigestLibFile& digest, const std::vector<BlockRun>& runs,
                          const EntryUser& use) {
    const DigestHeader& header = digest.header;
    // 256 blocks of 4 KiB make a piece. Blocks above 1 MiB would give 0, hence the minimum of one.
    const uint64_t perPiece = std::max<uint64_t>(kReadBytes / header.blockSize, 1);
    std::vector<BlockRun> pieces;
    for (const BlockRun& run : runs) {
        for (uint64_t first = run.first; first < run.End(); first += perPiece) {
            pieces.push_back({first, std::min(perPiece, run.End() - first)});
        }
    }
    // Nothing to hash is a success, and the first Start below needs a piece.
    if (pieces.empty()) {
        return DIGEST_SUCCESS;
    }
    BlockRead reads[] = {{digest, perPiece}, {digest, perPiece}};
    std::vector<uint8_t> entries;
    reads[0].Start(pieces[0]);
    for (size_t i = 0; i < pieces.size(); i++) {
        BlockRead& read = reads[i % 2];
        DIGEST_TRY(DigestCheck(read.Wait(), __func__, "failed to read"));
        // The other buffer is free by now: its piece, i - 1, was hashed and handed over in the
        // round before.
        if (i + 1 < pieces.size()) {
            reads[(i + 1) % 2].Start(pieces[i + 1]);
        }
        entries.resize(pieces[i].count * header.entrySize);
        for (uint64_t block = 0; block < pieces[i].count; block++) {
            DIGEST_TRY(DigestLibFileHashCompute(header, read.Block(block),
                                                &entries[block * header.entrySize]));
        }
        DIGEST_TRY(use(pieces[i], entries));
    }
    return DIGEST_SUCCESS;
}

// Gathers neighbouring entries into large writes, and marks them in the hash bitmap once written.
class EntryWriter {
  public:
    explicit EntryWriter(DigestLibFile* digest) : digest_(digest) {}

    DigestLibError Add(BlockRun run, std::span<const uint8_t> entries) {
        // The size is tested before the new entries go in, so a write can exceed the chunk by part
        // of a run. A chunk of 1280 sectors holds 32768 entries of 20 bytes. A fresh writer has
        // End() at 0, so a run from block 0 simply continues it.
        if (run.first != gathered_.End() ||
            entries_.size() >= digest_->header.hashChunk * kSector) {
            DIGEST_TRY(Flush());
            gathered_.first = run.first;
        }
        gathered_.count += run.count;
        entries_.insert(entries_.end(), entries.begin(), entries.end());
        return DIGEST_SUCCESS;
    }

    DigestLibError Flush() {
        // The bits follow the write, so a failed write leaves its blocks without new marks.
        if (gathered_.count != 0) {
            DIGEST_TRY(DigestWrite(digest_->disk.get(),
                                   EntryOffset(digest_->header, gathered_.first), entries_));
            BitVector_FillRange(digest_->hashBitmap.get(), gathered_.first, gathered_.count);
        }
        gathered_ = {};
        entries_.clear();
        return DIGEST_SUCCESS;
    }

  private:
    DigestLibFile* const digest_;
    BlockRun gathered_ = {};
    std::vector<uint8_t> entries_;
};

// Hashes a single block of zeros and repeats that entry for a whole region, without reading the
// data disk. A run may therefore be no longer than a region, which holds for those from
// BlocksOfRegions.
DigestLibError DigestLibFileProcessZeroChunks(const DigestHeader& header,
                                              const std::vector<BlockRun>& runs,
                                              EntryWriter* writer) {
    std::vector<uint8_t> entries(DigestBlocksPerRegion(header) * header.entrySize);
    DIGEST_TRY(DigestLibFileHashCompute(header, std::vector<uint8_t>(header.blockSize).data(),
                                        entries.data()));
    for (size_t at = header.entrySize; at < entries.size(); at += header.entrySize) {
        memcpy(&entries[at], entries.data(), header.entrySize);
    }
    for (const BlockRun& run : runs) {
        DIGEST_TRY(writer->Add(run, {entries.data(), run.count * header.entrySize}));
    }
    return DIGEST_SUCCESS;
}

// `function` is the public caller's name, for the log.
DigestLibError LoadBitmaps(const char* function, DigestLibFile* digest) {
    const DigestLibError error = DigestLibInitBitmaps(digest);
    if (error != DIGEST_SUCCESS) {
        Log("DIGESTLIB-FILE : %s: could not read read bitmaps for digest\n", function);
        return error;
    }
    // Only an open for writing has done this already.
    DigestApplyJournal(digest);
    return DIGEST_SUCCESS;
}

// Leaves in the hash bitmap what holds for the data as it is now, and gives the header its id.
DigestLibError CatchUp(const char* function, DigestLibFile* digest) {
    // Both the bitmap and the header are about to change, which a digest opened for reading can't
    // take.
    if (!digest->IsWritable()) {
        return DIGEST_INVALID;
    }
    DIGEST_TRY(LoadBitmaps(function, digest));
    // The marks are dropped together with taking the new id. Taking the id alone would make hashes
    // of older data pass for current ones.
    if (!DigestMatchesData(*digest)) {
        BitVector_SetRange(digest->hashBitmap.get(), 0, digest->hashBitmap->numBits, false);
        digest->header.contentId = DiskLinkGetCID(*digest->dataDisk->Top());
    }
    // Else a crash could leave the hashes without their data.
    return DigestCheck(DiskLib_Sync(digest->dataDisk), function, "sync failed");
}

// Recomputes the set regions. For a base link the clear ones get the hash of zeros; for a child
// they keep the entries and marks they have.
DigestLibError DigestLibFileProcessBitmap(DigestLibFile* digest, const BitVector* regions,
                                          DiskLibProgressCallback progress, DigestLink link,
                                          uint64_t linksDone, uint64_t numLinks) {
    const DigestHeader& header = digest->header;
    const std::vector<BlockRun> runs = BlocksOfRegions(header, regions, true);
    // The cleared marks are flushed before the first new entry is written, so a crash midway can't
    // leave these blocks marked over half-replaced entries.
    for (const BlockRun& run : runs) {
        BitVector_SetRange(digest->hashBitmap.get(), run.first, run.count, false);
    }
    DIGEST_TRY(DigestLibFileFlush(digest, false));

    EntryWriter writer(digest);
    // Earlier links count in full. With 100 regions, 30 of them set, and one of two links done,
    // the reports run from 101 to 130 out of 200.
    uint64_t done = linksDone * header.numRegions;
    DIGEST_TRY(HashBlocks(*digest, runs, [&](BlockRun piece, std::span<const uint8_t> entries) {
        DIGEST_TRY(writer.Add(piece, entries));
        // A region can take several pieces, so progress moves only on the piece that completes
        // one. The last region may end short of a full one, at numBlocks.
        const bool endsRegion =
            piece.End() % DigestBlocksPerRegion(header) == 0 || piece.End() == header.numBlocks;
        return endsRegion && !Report(progress, ++done, numLinks * header.numRegions)
                   ? DIGEST_CANCELLED
                   : DIGEST_SUCCESS;
    }));
    if (link == DigestLink::Base) {
        DIGEST_TRY(DigestLibFileProcessZeroChunks(header, BlocksOfRegions(header, regions, false),
                                                  &writer));
    }
    DIGEST_TRY(writer.Flush());
    // Accounts for the regions that weren't read: the example above jumps from 130 to 200. Had all
    // 100 been set, the last report would have been 200 already.
    if (runs.size() < header.numRegions &&
        !Report(progress, (linksDone + 1) * header.numRegions, numLinks * header.numRegions)) {
        return DIGEST_CANCELLED;
    }
    // Reached only when all entries are written. After an error or a cancellation this flush is
    // skipped.
    return DigestLibFileFlush(digest, true);
}

// Three characters a byte, two digits and a blank, and one for the terminator. If the dump fails
// the text is empty.
std::string EntryText(std::span<const uint8_t> entry) {
    char text[(DIGEST_SHA1_BYTES + DIGEST_SHA256_BYTES) * 3 + 1];
    return Util_HexDumpToBuffer(text, sizeof text, entry.data(), entry.size()) ? text : "";
}

}  // namespace

// CatchUp has to come first: it loads the bitmap that the processing changes, and drops marks that
// belong to other data.
DigestLibError DigestLib_FileProcessLink(DigestLibFile* digest, DiskLibProgressCallback progress,
                                         DigestLink link, uint32_t linksDone, uint32_t numLinks,
                                         const BitVector* regions) {
    DIGEST_TRY(CatchUp(__func__, digest));
    return DigestLibFileProcessBitmap(digest, regions, progress, link, linksDone, numLinks);
}

DigestLibError DigestLib_FileHashRecompute(DigestLibFile* digest,
                                           DiskLibProgressCallback progress) {
    DIGEST_TRY(CatchUp(__func__, digest));
    const std::unique_ptr<BitVector> regions = BitVector_Alloc(digest->header.numRegions);
    if (regions == nullptr) {
        return DIGEST_MEM;
    }
    const uint64_t perRegion = DigestBlocksPerRegion(digest->header);
    // One missing hash is enough to select a region, so the search resumes at the next region.
    // With 2048 blocks per region, a clear bit at 5000 selects region 2 and the search goes on
    // from 6144. The bound keeps out bits past the last block.
    for (uint64_t block = 0;
         BitVector_FindNextBit(digest->hashBitmap.get(), block, false, &block) &&
         block < digest->header.numBlocks;
         block = (block / perRegion + 1) * perRegion) {
        BitVector_FillRange(regions.get(), block / perRegion, 1);
    }
    // Processed as a child link so that complete regions keep their hashes. As a base link they
    // would be overwritten with the hash of zeros.
    const DigestLibError error =
        DigestLibFileProcessBitmap(digest, regions.get(), progress, DigestLink::Child, 0, 1);
    if (error != DIGEST_SUCCESS) {
        Log("DIGESTLIB-FILE : %s: bitmap processing failed: %s (%d).\n",
            "DigestLibFileHashRecompute", DigestLib_Err2String(error), error);
    }
    return error;
}

// Each check that fails logs its reason and falls through to true, and so does a failure to load
// the bitmaps. Otherwise the answer is whether a block of the disk has a clear bit.
bool DigestLib_FileNeedRecompute(DigestLibFile* digest) {
    const DigestHeader& header = digest->header;
    if (digest->flags & OPEN_NOIO) {
        Log("DIGESTLIB-FILE : %s: digest opened with NOIO - can't tell if the disk needs "
            "recompute.\n",
            __func__);
        return false;
    }
    // The magic is tested first, since the other fields mean nothing without it.
    if (header.magic != DIGEST_MAGIC) {
        Log("DIGESTLIB-FILE : %s: invalid magic 0x%x.\n", __func__, header.magic);
    } else if (header.valid != 1) {
        Log("DIGESTLIB-FILE : %s: header not valid.\n", __func__);
    } else if (!DigestMatchesData(*digest)) {
        Log("DIGESTLIB-FILE : %s: CID mismatch -> disk=0x%x, header=0x%x.\n", __func__,
            DiskLinkGetCID(*digest->dataDisk->Top()), header.contentId);
    } else if (LoadBitmaps(__func__, digest) == DIGEST_SUCCESS) {
        uint64_t block;
        return BitVector_FindNextBit(digest->hashBitmap.get(), 0, false, &block) &&
               block < header.numBlocks;
    }
    return true;
}

// Hashes all blocks, but compares those marked in the bitmap only. Mismatches found before a
// cancellation or an error stay in the vector.
DigestLibError DigestLib_DiskCheck(DigestLibFile* digest, DiskLibProgressCallback progress,
                                   std::vector<DigestMismatch>* mismatches) {
    mismatches->clear();
    if (!digest->IsWritable()) {
        return DIGEST_INVALID;
    }
    DIGEST_TRY(LoadBitmaps(__func__, digest));
    const DigestHeader& header = digest->header;
    std::vector<uint8_t> stored;
    return HashBlocks(
        *digest, {{0, header.numBlocks}}, [&](BlockRun piece, std::span<const uint8_t> computed) {
            // Sized like the computed piece, so entry i of both belongs to block piece.first + i.
            stored.resize(computed.size());
            DIGEST_TRY(DigestRead(digest->disk.get(), EntryOffset(header, piece.first), stored));
            for (uint64_t i = 0; i < piece.count; i++) {
                const std::span<const uint8_t> is =
                    std::span(stored).subspan(i * header.entrySize, header.entrySize);
                const std::span<const uint8_t> due =
                    computed.subspan(i * header.entrySize, header.entrySize);
                if (BitVector_IsSet(digest->hashBitmap.get(), piece.first + i) &&
                    !std::ranges::equal(is, due)) {
                    // Turns a block into its first sector: block 3 of 4 KiB blocks begins at
                    // sector 24.
                    mismatches->push_back({(piece.first + i) * header.blockSize / kSector,
                                           EntryText(is), EntryText(due)});
                }
            }
            // Progress is counted in blocks here, after each piece.
            return Report(progress, piece.End(), header.numBlocks) ? DIGEST_SUCCESS
                                                                   : DIGEST_CANCELLED;
        });
}

DigestLibError DigestLib_DigestGetInfo(DigestLibFile* digest, const DiskLibInfo& diskInfo,
                                       DigestInfo* info) {
    *info = {};
    // Under this flag the header hasn't been read from the disk, so there is nothing to report.
    if (digest->flags & OPEN_NOIO) {
        return DIGEST_INVALID;
    }
    DIGEST_TRY(LoadBitmaps(__func__, digest));
    const DigestHeader& header = digest->header;
    const uint64_t marked = BitVector_CountSetBits(digest->hashBitmap.get());
    // More marks than blocks means that bits past the last block are set, so the count can't be
    // used. The check also lets the count fit 32 bits below.
    if (marked > header.numBlocks) {
        Log("DIGESTLIB-FILE : %s: invalid number of bit set in the hash bitmap.\n", __func__);
        return DIGEST_INVALID;
    }
    // Hashes of other data count as none, which makes the digest incomplete as well.
    const uint32_t valid = DigestMatchesData(*digest) ? static_cast<uint32_t>(marked) : 0;
    *info = {.blockSize = header.blockSize,
             .journalCoverage = header.journalCoverage,
             .numBlocks = header.numBlocks,
             .numValidHashes = valid,
             .entrySize = header.entrySize,
             .contentID = header.contentId,
             .digestFileName = diskInfo.digestFileName,
             .diskFileName = diskInfo.linkFileNames.empty() ? "" : diskInfo.linkFileNames.front(),
             .formatFlag = header.formatFlag != 0,
             .dualHash = header.dualHash != 0,
             .incomplete = valid != header.numBlocks};
    return DIGEST_SUCCESS;
}

DigestLibError DigestLib_FileGetHashByOffset(DigestLibFile* digest, std::span<uint64_t> sectors,
                                             BitVector* found, std::span<uint8_t> entries) {
    if (found->numBits < sectors.size()) {
        Log("DIGESTLIB-FILE : %s: incorrect number of bits, should be at least %zu, is %lu.\n",
            __func__, sectors.size(), found->numBits);
        return DIGEST_INVALID;
    }
    BitVector_SetRange(found, 0, found->numBits, false);
    // Sorts the caller's array in place, and results follow the new order. The window below
    // depends on it: offsets must not go down, or the subtraction from windowStart would wrap.
    std::ranges::sort(sectors);
    DIGEST_TRY(LoadBitmaps(__func__, digest));
    const DigestHeader& header = digest->header;
    // Can't be checked sooner, because the entry size comes from the header.
    if (entries.size() < sectors.size() * header.entrySize) {
        return DIGEST_INVALID;
    }
    const uint64_t perBlock = header.blockSize / kSector;
    // If the content id differs, the sectors are still validated, but the call succeeds with no
    // bit set.
    const bool current = DigestMatchesData(*digest);
    // Neighbours share the sectors that were read last.
    const uint64_t arrayEnd = EntryOffset(header, 0) + DigestHashArraySectors(header) * kSector;
    std::vector<uint8_t> window;
    uint64_t windowStart = 0;
    for (size_t i = 0; i < sectors.size(); i++) {
        if (sectors[i] % perBlock != 0) {
            Log("DIGESTLIB-FILE : %s: block %lu is not on a block boundary.\n", __func__,
                sectors[i]);
            return DIGEST_INVALID;
        }
        if (sectors[i] >= header.coveredSectors) {
            Log("DIGESTLIB-FILE : %s: block %lu is beyond the end of the disk.\n", __func__,
                sectors[i]);
            return DIGEST_INVALID;
        }
        if (!current || !BitVector_IsSet(digest->hashBitmap.get(), sectors[i] / perBlock)) {
            continue;
        }
        const uint64_t offset = EntryOffset(header, sectors[i] / perBlock);
        // Two sectors hold an entry that starts anywhere in the first. With 20-byte entries, block
        // 100 is at byte 2000 of the array, so bytes 1536 to 2559 are read. They serve up to block
        // 127, and block 128 causes the next read. The window is cut at the array's end, and the
        // empty one at the start forces the first read.
        if (offset + header.entrySize > windowStart + window.size()) {
            windowStart = offset / kSector * kSector;
            window.resize(std::min(2 * kSector, arrayEnd - windowStart));
            DIGEST_TRY(DigestRead(digest->disk.get(), windowStart, window));
        }
        memcpy(&entries[i * header.entrySize], &window[offset - windowStart], header.entrySize);
        BitVector_FillRange(found, i, 1);
    }
    return DIGEST_SUCCESS;
}
