// What a guest has flushed must outlive a power cut of the host, and so must whatever it hasn't
// written since.
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/file/testing/failingCalls.h"

namespace {

// One disk to put through the test. For a child the layout is the parent's, and the guest's writes
// go to the child.
struct Case {
    const char* name;
    DiskLibLayout layout;
    bool isChild = false;
    bool isEncrypted = false;
};
// PrintToStringParamName makes the tests' names from this output, so each name must be unique and
// have only letters, digits and underscores.
void PrintTo(const Case& disk, std::ostream* out) { *out << disk.name; }

class PowerCut : public DiskTest, public testing::WithParamInterface<Case> {};

// Keeps a copy of the expected contents for every flush, then opens the disk as each cut would
// leave it and compares it with the copy of the last flush before that cut.
TEST_P(PowerCut, KeepsWhatWasFlushed) {
    constexpr int kFlushes = 6;
    constexpr uint32_t kDraws = 6;
    diskLibMiscOptions.locking = false;
    diskLibMiscOptions.sparsePreallocSectors = 0;
    if (GetParam().isEncrypted) {
        UseKey();
    }
    Create("disk.vuvu", GetParam().layout);
    std::string name = "disk.vuvu";
    DiskImage image(kCapacity * DISKLIB_SECTOR_SIZE);
    if (GetParam().isChild) {
        Scribble(name, &image, 1);
        CreateChild(name, "child.vuvu");
        name = "child.vuvu";
    }

    FileJournal journal(directory_.Path());
    // `flushed` and `images` run in step: images[i] is what the disk holds for certain from
    // position flushed[i] on. The first pair is the state before any write, so that a cut before
    // the first flush has something to be compared with.
    std::vector<size_t> flushed = {journal.Now()};
    std::vector<DiskImage> images = {image};
    {
        // The disk is closed at the end of this block and before the journal stops, so cuts during
        // the closing are tried too.
        const TestDisk disk = Open(name);
        for (uint32_t i = 0; i < kFlushes; i++) {
            Scribble(disk.get(), &image, 100 + i, 3);
            ASSERT_EQ(DiskLib_Sync(disk.get()), DISKLIB_SUCCESS);
            flushed.push_back(journal.Now());
            images.push_back(image);
        }
    }
    for (const size_t cut : journal.Stop()) {
        // The last flush that was complete at the cut. With flushes at 0, 10 and 20, a cut at 10
        // gives upper_bound index 2 and so 1, and a cut at 9 gives 0.
        const size_t last = std::ranges::upper_bound(flushed, cut) - flushed.begin() - 1;
        const DiskImage& before = images[last];
        // After the last flush there is no later image. Then `after` equals `before`, and no
        // sector at all may differ.
        const DiskImage& after = images[std::min(last + 1, images.size() - 1)];
        for (uint32_t seed = 0; seed < kDraws; seed++) {
            journal.CutPower(cut, seed);
            const TestDisk disk = Open(name, kReadOnly | OPEN_REPAIR);
            SCOPED_TRACE(testing::Message() << "cut at " << cut << ", draw " << seed);
            ASSERT_NE(disk, nullptr);
            DiskImage left(image.size());
            ASSERT_EQ(DiskLib_Read(disk.get(), 0, kCapacity, left.data()), DISKLIB_SUCCESS);
            for (size_t at = 0; at < left.size(); at += DISKLIB_SECTOR_SIZE) {
                const auto same = [&](const DiskImage& other) {
                    return std::equal(&other[at], &other[at] + DISKLIB_SECTOR_SIZE, &left[at]);
                };
                // A sector that the interrupted round changed is left out of the comparison. One
                // that the round did not touch must still have its flushed contents.
                const bool written =
                    !std::equal(&before[at], &before[at] + DISKLIB_SECTOR_SIZE, &after[at]);
                ASSERT_TRUE(written || same(before)) << "sector " << at / DISKLIB_SECTOR_SIZE;
            }
        }
    }
}

// A log's last block is written again with one more record, first of all after a snapshot. Until
// the next flush a sector may have its old contents or the new ones.
TEST_F(DiskTest, PowerCutKeepsWhatIsWrittenOver) {
    constexpr uint32_t kDraws = 10;
    constexpr uint64_t kGrain = 16;
    constexpr uint64_t kSectors = 16 * kGrain;
    diskLibMiscOptions.locking = false;
    diskLibMiscOptions.redoGrainSize = kGrain;
    diskLibMiscOptions.sparsePreallocSectors = 0;
    const struct {
        const char* name;
        uint64_t sectors;  // of the block
        uint8_t behind;    // what fills the rest of the grain
    } cases[] = {{"before zeros", 8, 0}, {"before data", 8, 3}, {"a whole grain", kGrain, 0}};
    for (const auto& log : cases) {
        const std::string parent = log.name;
        const std::string child = parent + " child";
        // The whole image gets `behind` first, and fillBlocks then replaces only the start of each
        // grain. In the case "before data" every grain has 8 sectors of the block's value and 8
        // sectors of 3.
        DiskImage image(kSectors * DISKLIB_SECTOR_SIZE, log.behind);
        const size_t blockBytes = log.sectors * DISKLIB_SECTOR_SIZE;
        const auto fillBlocks = [&](uint8_t contents) {
            for (size_t at = 0; at < image.size(); at += kGrain * DISKLIB_SECTOR_SIZE) {
                std::fill_n(&image[at], blockBytes, contents);
            }
        };
        fillBlocks(1);
        Create(parent, DiskLibMonolithicSparse{.grainSize = kGrain}, kSectors);
        // The temporary disk lives to the end of the statement, so the parent is closed before its
        // child is made.
        ASSERT_EQ(DiskLib_Write(Open(parent).get(), 0, kSectors, image.data()), DISKLIB_SUCCESS);
        CreateChild(parent, child);
        // From here on the image is what the child has once all is written, while the parent keeps
        // its ones.
        fillBlocks(2);

        FileJournal journal(directory_.Path());
        {
            const TestDisk disk = Open(child);
            for (uint64_t sector = 0; sector < kSectors; sector += kGrain) {
                ASSERT_EQ(DiskLib_Write(disk.get(), sector, log.sectors,
                                        &image[sector * DISKLIB_SECTOR_SIZE]),
                          DISKLIB_SUCCESS);
                // Flushes after every second block: not after sector 0, but after 16, then after
                // 48. So a cut can meet two blocks that are not flushed yet.
                if (sector % (2 * kGrain) != 0) {
                    ASSERT_EQ(DiskLib_Sync(disk.get()), DISKLIB_SUCCESS);
                }
            }
        }
        for (const size_t cut : journal.Stop()) {
            for (uint32_t seed = 0; seed < kDraws; seed++) {
                SCOPED_TRACE(testing::Message()
                             << log.name << ", cut at " << cut << ", draw " << seed);
                journal.CutPower(cut, seed);
                const TestDisk disk = Open(child, kReadOnly | OPEN_REPAIR);
                ASSERT_NE(disk, nullptr);
                DiskImage left(image.size());
                ASSERT_EQ(DiskLib_Read(disk.get(), 0, kSectors, left.data()), DISKLIB_SUCCESS);
                for (size_t at = 0; at < left.size(); at += DISKLIB_SECTOR_SIZE) {
                    // A block may read as 2 or as the parent's 1. What lies behind it was never
                    // written by the guest, so there only the image's own value will do.
                    ASSERT_TRUE(left[at] == image[at] || (image[at] == 2 && left[at] == 1))
                        << "sector " << at / DISKLIB_SECTOR_SIZE << " has " << int{left[at]};
                }
            }
        }
    }
}

// That of an encrypted disk with many parents has several pages, and half of one opens nothing.
TEST_F(DiskTest, PowerCutLeavesAWholeDescriptor) {
    constexpr uint32_t kDraws = 20;
    diskLibMiscOptions.locking = false;
    Create("disk.vuvu", DiskLibMonolithicSparse{});
    // Each call opens the disk and closes it again. The note is one character repeated, which
    // makes a mixture of two notes easy to see.
    const auto set = [&](char c, size_t length) {
        return DiskLib_DBSet(Open("disk.vuvu", OPEN_NOIO).get(), "note", std::string(length, c));
    };
    // Set before the journal begins, so that there is a whole note to be found even at the
    // earliest cut.
    ASSERT_EQ(set('a', 3500), DISKLIB_SUCCESS);
    FileJournal journal(directory_.Path());
    // The descriptor is replaced by one of the same length as well as by longer and shorter ones.
    for (const size_t length : {3500, 4000, 10, 3000}) {
        ASSERT_EQ(set('b', length), DISKLIB_SUCCESS);
        ASSERT_EQ(set('c', length), DISKLIB_SUCCESS);
    }
    const std::vector<size_t> cuts = journal.Stop();
    for (const size_t cut : cuts) {
        for (uint32_t seed = 0; seed < kDraws; seed++) {
            SCOPED_TRACE(testing::Message() << "cut at " << cut << ", draw " << seed);
            journal.CutPower(cut, seed);
            std::optional<std::string> note;
            {
                const TestDisk disk = Open("disk.vuvu", OPEN_NOIO | OPEN_RDONLY);
                ASSERT_NE(disk, nullptr);
                ASSERT_EQ(DiskLib_DBGetStrict(disk.get(), "note", &note), DISKLIB_SUCCESS);
            }
            // No note that was set is shorter than 10 characters.
            ASSERT_TRUE(note && note->size() >= 10);
            EXPECT_EQ(note->find_first_not_of(note->front()), note->npos);
            // Earlier cuts may leave any of the notes, but the last one must leave the note that
            // was set last.
            EXPECT_TRUE(cut != cuts.back() || *note == std::string(3000, 'c'));
            // What the cut has left must also take another change and open again after it.
            ASSERT_EQ(set('d', 3600), DISKLIB_SUCCESS);
            EXPECT_EQ(OpenResult("disk.vuvu"), DISKLIB_SUCCESS);
        }
    }
}

// With the empty prefix a test is called PowerCut.KeepsWhatWasFlushed/Sparse.
INSTANTIATE_TEST_SUITE_P(
    , PowerCut,
    testing::Values(Case{"Sparse", DiskLibMonolithicSparse{.grainSize = 16}},
                    Case{"LargeGrains", DiskLibMonolithicSparse{}},
                    Case{"Split", DiskLibSplitSparse{.grainSize = 16, .splitSize = 1024}},
                    Case{"Flat", DiskLibMonolithicFlat{DISKLIB_ALLOC_ON_DEMAND}},
                    Case{"Encrypted", DiskLibMonolithicSparse{}, false, true},
                    Case{"Child", DiskLibMonolithicSparse{}, true},
                    Case{"ChildOfFlat", DiskLibMonolithicFlat{}, true},
                    Case{"EncryptedChild", DiskLibMonolithicSparse{}, true, true}),
    testing::PrintToStringParamName());

}  // namespace
