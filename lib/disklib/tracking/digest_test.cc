// Digests beside real disks: their entries, and that a stale or doubtful one is never given out.
#include <cstring>

#include "lib/crypto/cryptoHash.h"
#include "lib/disklib/databaseNames.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/jobs/grow.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/disklib/tracking/digestFormat.h"

namespace {

// Builds small disks with a digest beside them and compares the hashes given out with ones
// computed afresh from the data. Make leaves a data disk and a complete digest open; tests then
// change the data with Put, or raw bytes of the digest disk with Patch, and go through Reopen to
// see what the library still vouches for. RightHashes does the comparing and returns a count, so
// most expectations are numbers of surviving blocks. The digest keeps a plain pointer to the data
// disk, which decides the order in which the two are opened and closed.
constexpr uint64_t kRegion = 2048;  // sectors
constexpr DigestOptions kSmall = {.journalCoverage = kRegion * DISKLIB_SECTOR_SIZE};
// 8195 sectors: regions 0 to 3 are whole, and region 4 has just 3 sectors. With 8 sectors to a
// block that makes 1024 whole blocks and a short one, 1025 in all.
constexpr uint64_t kSectors = 4 * kRegion + 3;  // the last block is short
constexpr uint64_t kBlocks = 4 * kRegion / 8 + 1;
constexpr uint64_t kBlocksPerRegion = kRegion / 8;

// Gives the raw bytes, not hex, so that the entry of a dual digest can be put together by joining
// two results: 20 + 32 = 52 bytes.
std::string Hash(const char* name, std::span<const uint8_t> data) {
    const CryptoHash* hash;
    EXPECT_EQ(CryptoHash_FromString(name, &hash), CryptoError::Success);
    std::vector<uint8_t> digest(CryptoHash_GetOutputSize(hash));
    EXPECT_EQ(CryptoHash_Compute(hash, data, digest), CryptoError::Success);
    return {digest.begin(), digest.end()};
}

class DigestTest : public DiskTest {
  protected:
    ~DigestTest() override { Close(); }

    // The digest goes first because it points to the data disk without owning it.
    void Close() {
        digest_.reset();
        data_.reset();
    }

    // Writes through data_, so the write counts as a change of content unless the disk was opened
    // with OPEN_NO_CID_UPDATE.
    void Put(uint64_t sector, uint8_t fill) {
        const std::vector<uint8_t> bytes(DISKLIB_SECTOR_SIZE, fill);
        ASSERT_EQ(DiskLib_Write(data_.get(), sector, 1, bytes.data()), DISKLIB_SUCCESS);
    }

    uint32_t ContentId() {
        uint32_t id = 0;
        EXPECT_EQ(DiskLib_GetCID(data_.get(), &id), DISKLIB_SUCCESS);
        return id;
    }

    // A data disk "d" with something in its regions 0, 2 and 4, and its complete digest "h".
    void Make(const DigestOptions& options = kSmall) {
        // Handles are closed before the files are replaced, which lets a test call Make again in a
        // loop.
        Close();
        Restore({});
        Create("d", DiskLibMonolithicFlat{}, kSectors);
        data_ = Open("d");
        // Sectors 0 and 9 lie in region 0, 4296 in region 2 and 8194 in region 4. The fills are 1,
        // 10, 201 and 3 after the cast to a byte, so none of them is mistaken for an unwritten
        // sector.
        for (const uint64_t sector : {0ul, 9ul, 2 * kRegion + 200, kSectors - 1}) {
            Put(sector, static_cast<uint8_t>(sector + 1));
        }
        uint64_t size;
        ASSERT_EQ(DigestLib_FileGetCreateSize(kSectors, &options, &size), DIGEST_SUCCESS);
        Create("h", DiskLibMonolithicSparse{}, size);
        // The temporary handle is closed at the end of the statement, before FileInit opens the
        // same disk by its path.
        ASSERT_EQ(DiskLib_DBSet(Open("h").get(), DDB_IS_DIGEST, "true"), DISKLIB_SUCCESS);
        ASSERT_EQ(DigestLib_FileInit(Path("h"), &options, kSectors, DigestOrigin::New, ContentId(),
                                     data_.get(), &digest_),
                  DIGEST_SUCCESS);
        // One bit for each of the five regions; 0b10101 names 0, 2 and 4, the ones written above.
        // Blocks of regions 1 and 3 are still expected to have hashes afterwards, those of zeros.
        const std::unique_ptr<BitVector> regions = BitVector_AllocOrPanic(5);
        regions->words[0] = 0b10101;
        ASSERT_EQ(
            DigestLib_FileProcessLink(digest_.get(), {}, DigestLink::Base, 0, 1, regions.get()),
            DIGEST_SUCCESS);
    }

    // Returns the result instead of asserting it, since some tests expect the open to fail. Both
    // disks get the same flags.
    DigestLibError Reopen(uint32_t flags = kReadWrite, const std::string& data = "d",
                          const std::string& digest = "h") {
        Close();
        data_ = Open(data, flags);
        return DigestLib_FileOpen(Path(digest), data_.get(), flags, &digest_);
    }

    // Reads a sector, changes one byte and writes it back: offset 1030 is byte 6 of sector 2. Both
    // handles stay closed afterwards, so a Reopen has to follow.
    void Patch(uint64_t offset, uint8_t value) {
        Close();
        const TestDisk disk = Open("h", kReadWrite | OPEN_NO_CID_UPDATE);
        uint8_t sector[DISKLIB_SECTOR_SIZE];
        ASSERT_EQ(DiskLib_Read(disk.get(), offset / sizeof sector, 1, sector), DISKLIB_SUCCESS);
        sector[offset % sizeof sector] = value;
        ASSERT_EQ(DiskLib_Write(disk.get(), offset / sizeof sector, 1, sector), DISKLIB_SUCCESS);
    }

    // The number of hashes that are given out. Each is compared with the data, and goes to
    // entries_.
    uint64_t RightHashes(const DigestOptions& options = kSmall) {
        DiskLibInfo diskInfo;
        DigestInfo info;
        EXPECT_EQ(DiskLib_GetInfo(data_.get(), &diskInfo), DISKLIB_SUCCESS);
        EXPECT_EQ(DigestLib_DigestGetInfo(digest_.get(), diskInfo, &info), DIGEST_SUCCESS);
        const uint64_t perBlock = info.blockSize / DISKLIB_SECTOR_SIZE;
        std::vector<uint64_t> sectors;
        for (uint64_t block = info.numBlocks; block-- > 0;) {
            sectors.push_back(block * perBlock);
        }
        // Bit i of `found` and entry i of entries_ belong to sectors[i].
        const std::unique_ptr<BitVector> found = BitVector_AllocOrPanic(sectors.size());
        entries_.assign(sectors.size() * info.entrySize, 0);
        EXPECT_EQ(DigestLib_FileGetHashByOffset(digest_.get(), sectors, found.get(), entries_),
                  DIGEST_SUCCESS);
        for (size_t i = 0; i < sectors.size(); i++) {
            if (BitVector_IsSet(found.get(), i)) {
                // The buffer starts as zeros and the read stops at the disk's end. The last block
                // of 8195 sectors gets 3 sectors of data, and its hash covers 1536 bytes of them
                // and 2560 zeros.
                std::vector<uint8_t> block(info.blockSize);
                EXPECT_EQ(
                    DiskLib_Read(data_.get(), sectors[i],
                                 std::min(perBlock, diskInfo.capacity - sectors[i]), block.data()),
                    DISKLIB_SUCCESS);
                const std::string due =
                    options.dualHash
                        ? Hash("SHA-1", block) + Hash("SHA-256", block)
                        : Hash(options.algorithm == DIGEST_SHA1 ? "SHA-1" : "SHA-256", block);
                // The size is compared first, so memcmp doesn't run over into the next entry. One
                // wrong block ends the loop, to keep a broken digest from reporting a thousand
                // failures.
                if (due.size() != info.entrySize ||
                    memcmp(due.data(), &entries_[i * info.entrySize], due.size()) != 0) {
                    ADD_FAILURE() << "block " << i;
                    break;
                }
            }
        }
        // The count in the info has to agree with the hashes really handed out, and `incomplete`
        // with what FileNeedRecompute says.
        EXPECT_EQ(BitVector_CountSetBits(found.get()), info.numValidHashes);
        EXPECT_EQ(DigestLib_FileNeedRecompute(digest_.get()), info.incomplete);
        return info.numValidHashes;
    }

    // Needs a digest that is open for writing and was made with kSmall, whose options RightHashes
    // assumes by default.
    void ExpectRecomputes() {
        ASSERT_EQ(DigestLib_FileHashRecompute(digest_.get(), {}), DIGEST_SUCCESS);
        RightHashes();
        EXPECT_FALSE(DigestLib_FileNeedRecompute(digest_.get()));
    }

    TestDisk data_;
    std::unique_ptr<DigestLibFile> digest_;
    std::vector<uint8_t> entries_;
};

TEST_F(DigestTest, LayoutOfEightGiB) {
    const DigestOptions options;
    // 16777216 sectors are 2097152 blocks of 4096 bytes. One bit for each takes 262144 bytes, or
    // 512 sectors; from 9 on, they end at 521, and the array starts at 640, a multiple of 128. 80
    // sectors hold 2048 entries of 20 bytes.
    const DigestHeader header = DigestMakeHeader(options, 16777216);
    EXPECT_EQ(uint64_t{header.hashBitmapOffset}, 9u);
    EXPECT_EQ(uint64_t{header.hashBitmapLength}, 512u);
    EXPECT_EQ(uint64_t{header.hashArrayOffset}, 640u);
    EXPECT_EQ(uint64_t{header.hashSectorsPerRegion}, 80u);
    uint64_t size;
    EXPECT_EQ(DigestLib_FileGetCreateSize(16777216, &options, &size), DIGEST_SUCCESS);
    EXPECT_EQ(size, 83968u);
    EXPECT_EQ(DigestLib_FileGetCreateSize(16777216, nullptr, &size), DIGEST_UNKNOWN);
}

TEST_F(DigestTest, EveryBlockHasItsHash) {
    for (const DigestOptions& options : {kSmall, DigestOptions{1 << 20, 65536, DIGEST_SHA256},
                                         DigestOptions{1 << 20, 1 << 20, DIGEST_SHA1, true}}) {
        Make(options);
        ASSERT_EQ(Reopen(kReadOnly), DIGEST_SUCCESS);
        // The disk is no multiple of any of these block sizes, so the division drops the short
        // block and the 1 adds it back: 1025, 65 and 5 blocks.
        EXPECT_EQ(RightHashes(options), kSectors * DISKLIB_SECTOR_SIZE / options.blockSize + 1);
    }
}

TEST_F(DigestTest, Sha1sumAgrees) {
    Make();
    RightHashes();
    std::string hex;
    for (size_t i = 0; i < 3 * 20; i++) {
        hex += {"0123456789abcdef"[entries_[i] >> 4], "0123456789abcdef"[entries_[i] & 15]};
    }
    EXPECT_EQ(Shell("for i in 0 1 2; do dd if=d-flat bs=4096 skip=$i count=1 status=none | sha1sum "
                    "| head -c 40; done"),
              hex);
}

// One changed sector is enough to withdraw every hash, as the digest is tied to the content id of
// the whole disk. The second round shows that this works again after a recompute.
TEST_F(DigestTest, AWriteEndsAllHashes) {
    Make();
    for (int round = 0; round < 2; round++) {
        Put(17, static_cast<uint8_t>(round + 1));
        EXPECT_EQ(RightHashes(), 0u);
        ExpectRecomputes();
    }
    Put(17, 9);
    Close();
    // A stale digest opened read-only must give out nothing and also leave the files as they were.
    // Opening it for writing doesn't make it valid either; only the recompute does.
    const Snapshot before = TakeSnapshot();
    ASSERT_EQ(Reopen(kReadOnly), DIGEST_SUCCESS);
    EXPECT_EQ(RightHashes(), 0u);
    Close();
    EXPECT_TRUE(TakeSnapshot() == before);
    ASSERT_EQ(Reopen(), DIGEST_SUCCESS);
    EXPECT_EQ(RightHashes(), 0u);
    ExpectRecomputes();
}

TEST_F(DigestTest, JournalTakesItsRegionsOut) {
    Make();
    // The first byte after the header is the start of the journal. Bits 1, 2, 4 and 7 are set;
    // with regions 0 to 4, that takes out 1, 2 and 4 and leaves 0 and 3, so 512 blocks.
    Patch(DIGEST_HEADER_SECTORS * DISKLIB_SECTOR_SIZE, 0b10010110);  // the last is no region
    for (const uint32_t flags : {kReadOnly, kReadWrite, kReadOnly}) {
        ASSERT_EQ(Reopen(flags), DIGEST_SUCCESS);
        EXPECT_EQ(RightHashes(), 2 * kBlocksPerRegion);
    }
    ASSERT_EQ(Reopen(), DIGEST_SUCCESS);
    // Stops the recompute at its first question. After reopening, the 512 hashes that held before
    // must still be there, and no more.
    const DiskLibProgressCallback cancel = {[](void*, uint64_t, uint64_t) { return false; }};
    EXPECT_EQ(DigestLib_FileHashRecompute(digest_.get(), cancel), DIGEST_CANCELLED);
    ASSERT_EQ(Reopen(), DIGEST_SUCCESS);
    EXPECT_EQ(RightHashes(), 2 * kBlocksPerRegion);
    ExpectRecomputes();
    ASSERT_EQ(Reopen(), DIGEST_SUCCESS);
    EXPECT_EQ(RightHashes(), kBlocks);
}

// Each round spoils one byte of one field, for instance turning an entry size of 20 into 119. A
// read-only open succeeds but reports the digest as invalid; after a writable open, the info can
// be read again and no hash is valid.
TEST_F(DigestTest, DamagedHeaderIsNotFollowed) {
    for (const size_t offset :
         {offsetof(DigestHeader, magic), offsetof(DigestHeader, blockSize) + 1,
          offsetof(DigestHeader, numBlocks) + 3, offsetof(DigestHeader, entrySize),
          offsetof(DigestHeader, journalCoverage) + 2, offsetof(DigestHeader, hashBitmapLength) + 5,
          offsetof(DigestHeader, hashArrayOffset) + 6}) {
        SCOPED_TRACE(offset);
        Make();
        Patch(offset, 0x77);
        ASSERT_EQ(Reopen(kReadOnly), DIGEST_SUCCESS);
        DigestInfo info;
        EXPECT_EQ(DigestLib_DigestGetInfo(digest_.get(), {}, &info), DIGEST_INVALID);
        EXPECT_TRUE(DigestLib_FileNeedRecompute(digest_.get()));
        ASSERT_EQ(Reopen(), DIGEST_SUCCESS);
        EXPECT_EQ(RightHashes(), 0u);
    }
}

TEST_F(DigestTest, CheckFindsTheChangedBlock) {
    Make();
    std::vector<DigestMismatch> mismatches;
    // Without OPEN_NO_CID_UPDATE the Put below would make the digest stale as a whole, and the
    // check is about finding a single block.
    ASSERT_EQ(Reopen(kReadWrite | OPEN_NO_CID_UPDATE), DIGEST_SUCCESS);
    EXPECT_EQ(DigestLib_DiskCheck(digest_.get(), {}, &mismatches), DIGEST_SUCCESS);
    EXPECT_TRUE(mismatches.empty());
    Put(kRegion + 21, 1);
    EXPECT_EQ(DigestLib_DiskCheck(digest_.get(), {}, &mismatches), DIGEST_SUCCESS);
    ASSERT_EQ(mismatches.size(), 1u);
    // Sector 2069 lies in the block that starts at 2064, which is kRegion + 16. Make wrote nothing
    // in region 1, so the stored hash is that of a block of zeros.
    EXPECT_EQ(mismatches[0].sector, kRegion + 16);
    EXPECT_EQ(mismatches[0].stored, "1C EA F7 3D F4 0E 53 1D F3 BF B2 6B 4F B7 CD 95 FB 7B FF 1D");
    const DiskLibProgressCallback cancel = {[](void*, uint64_t, uint64_t) { return false; }};
    EXPECT_EQ(DigestLib_DiskCheck(digest_.get(), cancel, &mismatches), DIGEST_CANCELLED);
}

TEST_F(DigestTest, ChildInheritsWhatStillHolds) {
    for (const bool parentIsStale : {false, true}) {
        SCOPED_TRACE(parentIsStale);
        Make();
        if (parentIsStale) {
            Put(1, 7);
        }
        Close();
        CreateChild("d", "d2");
        CreateChild("h", "h2");
        ASSERT_EQ(Reopen(kReadOnly), DIGEST_SUCCESS);
        // Stores the parent digest's state in the child's digest disk, under the content id of the
        // data disk both children start from.
        ASSERT_EQ(DigestLib_FlushMetaDataToDisk(ContentId(),
                                                Open("h2", OPEN_LOCK | OPEN_NO_CID_UPDATE).get(),
                                                digest_.get(), kSectors),
                  DIGEST_SUCCESS);
        ASSERT_EQ(DiskLib_DBSet(Open("h2").get(), DDB_IS_DIGEST, "true"), DISKLIB_SUCCESS);
        ASSERT_EQ(Reopen(kReadWrite, "d2", "h2"), DIGEST_SUCCESS);
        EXPECT_EQ(RightHashes(), parentIsStale ? 0 : kBlocks);

        for (const uint64_t region : {1, 2}) {
            Put(region * kRegion + 5, 3);
            ASSERT_EQ(Reopen(kReadWrite, "d2", "h2"), DIGEST_SUCCESS);
            // A write ends what was computed for the child, and only regions its own link doesn't
            // hold keep the inherited hashes. After the first round 1025 - 256 = 769 are left.
            // After the second the child holds regions 1 and 2, so 513 are left, although region 1
            // had been recomputed. A stale parent has nothing to fall back on.
            EXPECT_EQ(RightHashes(), parentIsStale ? 0 : kBlocks - region * kBlocksPerRegion);
            ExpectRecomputes();
        }
    }
}

TEST_F(DigestTest, GrowingKeepsTheWholeBlocks) {
    // The second moves the hash array, and gives the journal a further sector.
    for (const uint64_t capacity : {8 * kRegion, 5000 * kRegion}) {
        Make();
        uint64_t size;
        ASSERT_EQ(DigestLib_FileGetSizeForCapacity(digest_.get(), capacity, &size), DIGEST_SUCCESS);
        if (size > kRegion) {
            // The larger layout doesn't fit until the digest disk itself has grown. The refused
            // attempt must leave the digest fit for the second one.
            EXPECT_EQ(DigestLibFileGrowDisk(digest_.get(), capacity), DIGEST_TOOLARGE);
            ASSERT_EQ(DiskLib_GrowWithHandle(DigestLib_GetDigestDisk(digest_.get()), nullptr, size),
                      DISKLIB_SUCCESS);
        }
        ASSERT_EQ(DigestLibFileGrowDisk(digest_.get(), capacity), DIGEST_SUCCESS);
        const uint32_t id = ContentId();
        Close();
        // Grows the flat file and its descriptor line from outside the library, so that the
        // content id stays the same and the digest still counts as current.
        Shell("truncate -s " + std::to_string(capacity * DISKLIB_SECTOR_SIZE) +
              " d-flat; sed -i 's/^RW [0-9]*/RW " + std::to_string(capacity) + "/' d");
        ASSERT_EQ(Reopen(), DIGEST_SUCCESS);
        ASSERT_EQ(ContentId(), id);
        // The block that was short now has further sectors behind it, so its hash is given up and
        // the 1024 whole ones remain.
        EXPECT_EQ(RightHashes(), kBlocks - 1);
    }
}

TEST_F(DigestTest, OpenTakesOnlyADigest) {
    Make();
    Close();
    Create("other", DiskLibMonolithicSparse{});
    const Snapshot before = TakeSnapshot();
    EXPECT_EQ(Reopen(kReadWrite, "d", "other"), DIGEST_FAILED);
    Close();
    EXPECT_TRUE(TakeSnapshot() == before);

    // Opens the data disk by hand because Reopen leaves no room to set the entry in between. A
    // digest that is gone is also expected to vanish from the data disk's descriptor, while that
    // disk is still open.
    data_ = Open("d");
    ASSERT_EQ(DiskLib_DBSet(data_.get(), DDB_DIGEST_FILENAME, "gone"), DISKLIB_SUCCESS);
    EXPECT_EQ(DigestLib_FileOpen(Path("gone"), data_.get(), kReadWrite, &digest_),
              DIGEST_FILENOTFOUND);
    EXPECT_EQ(ReadFile("d").find(DDB_DIGEST_FILENAME), std::string::npos);
}

}  // namespace
