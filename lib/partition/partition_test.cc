// Partition tables that sfdisk has written, read, changed, and shown to it again.
#include "lib/partition/partition.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <random>
#include <sstream>

#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"
#include "lib/partition/partitionFormat.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint64_t kSector = 512;
constexpr uint64_t kSectors = 16384;
// The extended partition covers sectors 4096 to 14335, and the last two entries lie inside it as
// logical partitions.
constexpr char kDos[] =
    "label: dos\nlabel-id: 0x12345678\n2048,1024,83,*\n4096,10240,E\n6144,1024,82\n10240,2048,7";
constexpr char kGpt[] = "label: gpt\n2048,1024,U\n8192,1024,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7";

// Holds a disk image in memory that two sides work on: sfdisk through a file that is written
// before and read back after each run, the library through the callbacks from Disk. Each side sees
// what the other changed, so a test can let one write and the other read.
class Partitions : public testing::Test {
  protected:
    void SetUp() override {
        if (Sfdisk("--version").find("util-linux") == std::string::npos) {
            GTEST_SKIP() << "sfdisk is not installed";
        }
    }

    // Runs it on the image, and returns all that it says.
    std::string Sfdisk(const std::string& options, const std::string& script = "") {
        const std::string path = directory_.Path("image");
        // The temporary stream closes at the end of this statement, so the whole image is in the
        // file before sfdisk opens it.
        std::ofstream(path) << image_;
        // Standard error is merged in, so that warnings reach the caller as well. The script ends
        // at a line that is just E, which a line such as "4096,10240,E" is not.
        const std::string command = "PATH=$PATH:/usr/sbin sfdisk " + options + " " + path +
                                    " 2>&1 <<E\n" + script + "\nE\n";
        const std::string output = TestShell_Run(command).output;
        image_ = (std::ostringstream() << std::ifstream(path).rdbuf()).str();
        return output;
    }
    void Make(const std::string& script) {
        image_.assign(kSectors * kSector, 0);
        // With -q, sfdisk prints nothing on success, so any output is a failure. The assertion
        // leaves Make only; the test that called it goes on.
        ASSERT_EQ(Sfdisk("-q --no-tell-kernel", script), "");
    }

    PartitionDisk Disk() {
        // Subtracts instead of adding, because sector + count could wrap around. On 16384 sectors,
        // 16000 with 384 passes and 16000 with 385 does not.
        const auto inside = [this](uint64_t sector, uint64_t count) {
            return sector <= image_.size() / kSector && count <= image_.size() / kSector - sector;
        };
        // The callbacks reach the image through `this`, so they see later changes to it, while the
        // disk's size is fixed when Disk is called. memcpy returns its destination, which counts
        // as true here.
        return {[=, this](uint64_t sector, uint64_t count, void* buffer) {
                    return inside(sector, count) &&
                           memcpy(buffer, image_.data() + sector * kSector, count * kSector);
                },
                [=, this](uint64_t sector, uint64_t count, const void* buffer) {
                    // Every attempt uses up one permitted write. When none is left, the write
                    // fails and leaves the image as it was.
                    return writesLeft_-- > 0 && inside(sector, count) &&
                           memcpy(image_.data() + sector * kSector, buffer, count * kSector);
                },
                image_.size() / kSector};
    }
    // "start+size " of each that holds data.
    std::string Listed() {
        const std::optional<PartitionList> list = Partition_GetList(Disk());
        std::ostringstream text;
        for (const PartitionEntry& entry : list ? list->entries : std::vector<PartitionEntry>{}) {
            if (!Partition_IsExtended(entry)) {
                text << entry.start << '+' << entry.size << ' ';
            }
        }
        // An empty text means a table without data partitions, which a test must be able to tell
        // from a rejected one.
        return list ? text.str() : "refused";
    }

    const TestDirectory directory_;
    std::string image_;
    int writesLeft_ = INT32_MAX;
};

TEST_F(Partitions, AreReadAsTheyWereWritten) {
    Make(kDos);
    EXPECT_EQ(Partition_GetTableType(Disk()), PartitionTableType::MBR);
    EXPECT_EQ(Partition_GetMBRSignature(Disk()), 0x12345678u);
    EXPECT_EQ(Listed(), "2048+1024 6144+1024 10240+2048 ");
    Make(kGpt);
    EXPECT_EQ(Partition_GetTableType(Disk()), PartitionTableType::GPT);
    // A GPT disk also carries a protective MBR in sector 0, and that is what this scope finds.
    EXPECT_EQ(Partition_GetTableType(Disk(), PartitionScope::MBROnly), PartitionTableType::MBR);
    EXPECT_EQ(Listed(), "2048+1024 8192+1024 ");
    image_.assign(image_.size(), 0);
    EXPECT_EQ(Partition_GetTableType(Disk()), PartitionTableType::None);
}

TEST_F(Partitions, ExtendedBootRecordsInACircleEnd) {
    using namespace partitionFormat;
    Make(kDos);
    // The second entry of the boot record at 4096 links to the next record, counted from the start
    // of the extended partition. A start of 0 therefore leads back to 4096 itself. The reader may
    // reject the table or stop after the first logical partition, but must not loop.
    memset(&image_[4096 * kSector + kMbrEntries + kMbrEntryBytes + kMbrStart], 0, 4);
    EXPECT_THAT(Listed(), testing::AnyOf("refused", "2048+1024 6144+1024 "));
}

TEST_F(Partitions, DamagedTablesAreNeverFollowedBlindly) {
    using namespace partitionFormat;
    // A fixed seed, so that a failing round comes back on the next run.
    std::mt19937 random(1);
    for (const char* script : {kDos, kGpt}) {
        Make(script);
        // The MBR and the GPT header. Damage is done only here, so putting these two sectors back
        // gives each round a single changed byte.
        const std::string sound = image_.substr(0, 2 * kSector);
        for (int i = 0; i < 1000; i++) {
            image_.replace(0, sound.size(), sound);
            auto* bytes = reinterpret_cast<uint8_t*>(image_.data());
            // Hits one of the header's 92 bytes for GPT, or one of the 64 bytes of the four MBR
            // entries. Comparing pointers is enough, as the loop runs over the arrays themselves.
            bytes[script == kGpt ? kSector + random() % 92 : kMbrEntries + random() % 64] =
                static_cast<uint8_t>(random());
            // With a right checksum, so that the fields themselves are looked at.
            if (Load32(bytes + kSector + kGptHeaderSize) == 92) {
                const uint32_t crc = HeaderCrc(bytes + kSector);
                memcpy(bytes + kSector + kGptHeaderCrc, &crc, sizeof crc);
            }
            // An intact table lists in at most 31 characters; the limit catches a list that runs
            // away.
            EXPECT_LT(Listed().size(), 1000u);
        }
    }
}

TEST_F(Partitions, MovingTheBackupCanBeRepeatedAfterAnyFailedWrite) {
    Make(kGpt);
    image_.resize(2 * image_.size());
    const std::string grown = image_;
    bool rewritten;
    ASSERT_TRUE(Partition_UpdateGptBackup(Disk(), &rewritten));
    const std::string moved = image_;
    // Allows 0 writes, then 1, then 2, each time from the grown image, until the update gets
    // through. That breaks it off once at every write it makes.
    for (int writes = 0;
         image_ = grown, writesLeft_ = writes, !Partition_UpdateGptBackup(Disk(), &rewritten);
         writes++) {
        // Even half done, the disk must stay readable, and a second, unhindered run must give the
        // same bytes as one that was never interrupted.
        EXPECT_EQ(Listed(), "2048+1024 8192+1024 ") << writes;
        writesLeft_ = INT32_MAX;
        EXPECT_TRUE(Partition_UpdateGptBackup(Disk(), &rewritten) && image_ == moved) << writes;
    }
    EXPECT_TRUE(rewritten);
    // The disk now has 32768 sectors. The backup header takes the last one and its entries the 32
    // before it, which leaves 32734 as the last usable sector.
    EXPECT_THAT(Sfdisk("-d"),
                testing::AllOf(Not(HasSubstr("corrupt")), HasSubstr("last-lba: 32734")));
}

TEST_F(Partitions, InsertTakesOnlyFreeSectors) {
    Make(kGpt);
    PartitionList list = *Partition_GetList(Disk());
    const auto insert = [&](uint64_t start, uint64_t size) {
        return Partition_Insert(Disk(), &list,
                                {.kind = PartitionKind::GPT,
                                 .start = start,
                                 .size = size,
                                 .gpt = {.type = partitionFormat::kBasicDataType, .unique = {1}}});
    };
    const std::string before = image_;
    // In turn: over the primary table, over the end of the first partition, over the start of the
    // second, around the second, over the backup table, a size whose end wraps around to 4095, and
    // no size at all.
    for (const auto& [start, size] : {std::pair<uint64_t, uint64_t>{1, 8},
                                      {3000, 100},
                                      {8000, 200},
                                      {7000, 4000},
                                      {16000, 384},
                                      {4096, UINT64_MAX},
                                      {4096, 0}}) {
        EXPECT_FALSE(insert(start, size)) << start << '+' << size;
    }
    EXPECT_TRUE(image_ == before);
    // Fits the gap from 3072 to 8191. It uses the list that went through all the refusals.
    ASSERT_TRUE(insert(4096, 2048));
    EXPECT_THAT(Sfdisk("-d"), testing::AllOf(testing::StartsWith("label: gpt"),
                                             ContainsRegex("start= *4096, size= *2048")));
}

TEST_F(Partitions, OnlyALastNtfsPartitionIsExtendedAndThatCanBeUndone) {
    // 8 * 64 * 32 is 16384, the size of the image.
    const DiskGeometry geometry = {8, 64, 32};
    // The MBR partition grows to the disk's end, 4096 + 12288 = 16384. The GPT one stops at 16351,
    // before the backup table. In the last case the NTFS partition isn't the last one.
    const std::pair<const char*, const char*> cases[] = {
        {"label: dos\n2048,1024,83\n4096,1024,7", "2048+1024 4096+12288 "},
        {kGpt, "2048+1024 8192+8159 "},
        {"label: dos\n2048,1024,7\n4096,1024,83", nullptr},
    };
    for (const auto& [script, expected] : cases) {
        Make(script);
        // The volume's boot record, for 32 sectors on each of 64 heads.
        const uint64_t volume = Partition_GetList(Disk())->entries.back().start * kSector;
        // Written in the refused case too, so there it is the partition's type that decides, not
        // what the volume contains.
        image_.replace(volume + 3, 4, "NTFS");
        image_[volume + 24] = 32;
        image_[volume + 26] = 64;
        const std::string before = image_;
        PartitionResize resize;
        const auto step = [&](PartitionResizeStep which) {
            return Partition_ResizeLastNTFS(Disk(), geometry, which, &resize);
        };
        EXPECT_EQ(step(PartitionResizeStep::Prepare),
                  expected ? PartitionResizeResult::Done : PartitionResizeResult::UnsupportedType);
        // Prepare may only plan. The steps share `resize`, and Undo must bring back every byte
        // that Apply changed.
        EXPECT_TRUE(image_ == before);
        if (expected != nullptr) {
            EXPECT_EQ(step(PartitionResizeStep::Apply), PartitionResizeResult::Done);
            EXPECT_EQ(Listed(), expected);
            EXPECT_THAT(Sfdisk("-d"), Not(HasSubstr("corrupt")));
            EXPECT_EQ(step(PartitionResizeStep::Undo), PartitionResizeResult::Done);
            EXPECT_TRUE(image_ == before) << script;
        }
    }
}

}  // namespace
