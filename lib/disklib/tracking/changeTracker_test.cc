// The change tracker on real files.
#include "lib/disklib/tracking/changeTracker.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>
#include <set>

#include "lib/disklib/openFlags.h"
#include "lib/file/file.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/log/log.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/objlib/objLib.h"

void LogV(int, const char*, va_list) {}

namespace {

using Blocks = std::set<uint64_t>;
using Areas = std::vector<ChangeTrackerArea>;

// More than one chunk of blocks, the last of which is cut.
constexpr uint64_t kCapacity = 5000 * 128 - 5;

// FindNextBit stores the position it found in `block`, and the loop's increment then steps past
// it. The count is checked here too, so each test that lists blocks also proves that changedCount
// agrees with the bit map.
Blocks BlocksOf(const ChangeTrackerEpoch& changes) {
    Blocks blocks;
    for (uint64_t block = 0;
         BitVector_FindNextBit(changes.changedBlocks.get(), block, true, &block); block++) {
        blocks.insert(block);
    }
    EXPECT_EQ(blocks.size(), changes.changedCount);
    return blocks;
}

// Each test starts with a new tracker on a real file, with 5000 blocks of 128 sectors. The helpers
// act on `tracker`, so a test that wants to ask another one swaps it in. The directory is declared
// first because the paths are made from it, and so it outlives the tracker.
class ChangeTrackerTest : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(ObjLib_Init());
        ASSERT_EQ(ChangeTracker_Init(disk, kCapacity, 0, &tracker), CHANGETRACK_OK);
    }
    void TearDown() override { EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS); }

    ChangeId Now() {
        ChangeId id;
        // The id names the last flush. Without a flush here, writes recorded just before would
        // count as made after the id.
        EXPECT_EQ(ChangeTracker_Flush(tracker.get(), ChangeTrackerFlushing::Forced),
                  CHANGETRACK_OK);
        EXPECT_EQ(ChangeTracker_GetChangeId(tracker.get(), &id), CHANGETRACK_OK);
        return id;
    }
    Blocks Since(const ChangeId& id) {
        ChangeTrackerEpoch changes;
        EXPECT_EQ(ChangeTracker_GetChanges(tracker.get(), id, &changes), CHANGETRACK_OK);
        // An answer may come without a bit map, which counts as no changes.
        return changes.changedBlocks != nullptr ? BlocksOf(changes) : Blocks();
    }
    ChangeTrackerError Query(const ChangeId& id) {
        ChangeTrackerEpoch changes;
        return ChangeTracker_GetChanges(tracker.get(), id, &changes);
    }
    ChangeTrackerError Open(uint32_t flags = 0, uint64_t capacity = kCapacity) {
        return ChangeTracker_Open(path, disk, flags, capacity, &tracker);
    }
    ChangeTrackerError Close() { return ChangeTracker_Close(std::move(tracker)); }

    TestDirectory directory;
    const std::string disk = directory.Path("disk.vuvu");
    const std::string path = directory.Path("disk-ctk.vuvu");
    std::unique_ptr<ChangeTracker> tracker;
};

TEST_F(ChangeTrackerTest, NamesAndBlockSizes) {
    // Only the last dot of the file name starts the extension, a dot in a directory's name doesn't
    // count, and a doubled slash becomes one.
    const std::pair<const char*, const char*> names[] = {
        {"x.y.vuvu", "x.y-ctk.vuvu"}, {"/disk", "/disk-ctk"}, {"a.b//disk", "a.b/disk-ctk"}};
    for (const auto& [diskName, name] : names) {
        EXPECT_EQ(ChangeTracker_GetFileName(diskName), name);
    }
    // The capacity is 639995 sectors, 5 short of 5000 blocks. The cut block has a stamp as well.
    EXPECT_EQ(File_GetSize(path), 512 + 4 * 5000);
    // Capacity, wanted block size and chosen one, where 0 stands for a refusal. 268436480 sectors
    // are the first that are too many for blocks of 128: a free choice goes up to 256, but an
    // explicit 128 fails. A wish for 64 is raised to 128.
    const uint64_t sizes[][3] = {
        {268436479, 0, 128}, {268436480, 0, 256}, {1000, 64, 128}, {268436480, 128, 0}};
    for (const auto& [capacity, wanted, chosen] : sizes) {
        EXPECT_EQ(ChangeTracker_Init("", capacity, wanted, &tracker),
                  chosen != 0 ? CHANGETRACK_OK : CHANGETRACK_MAPTOOBIG);
        EXPECT_EQ(tracker != nullptr ? ChangeTracker_GetBlockSize(tracker.get()) : 0, chosen);
    }
}

// Runs random steps against a simple model: beside each id and each epoch stands the set of blocks
// written since. Answers must equal the model, which is stricter than the promise never to name
// too few.
TEST_F(ChangeTrackerTest, EveryIdAndEveryEpochKnowsExactlyWhatWasWrittenSince) {
    std::mt19937 random(1);
    std::vector<std::pair<ChangeId, Blocks>> ids = {{Now(), {}}};
    std::vector<std::pair<ChangeId, Blocks>> epochs;
    for (int step = 0; step < 600; step++) {
        SCOPED_TRACE(step);
        // Of 20 values, 0 reopens, 1 and 2 take an id, 3 to 5 push an epoch, 6 to 8 collect, 9 and
        // 10 release, and the rest write. While there are no epochs, 6 to 9 write as well.
        const uint32_t choice = random() % 20;
        if (choice == 0) {
            ASSERT_EQ(Close(), CHANGETRACK_OK);
            ASSERT_EQ(Open(), CHANGETRACK_OK);
            // A caller's epochs end with the tracker, while the ids must outlive it through the
            // file.
            epochs.clear();
        } else if (choice < 3) {
            ids.emplace_back(Now(), Blocks());
        } else if (choice < 6) {
            ASSERT_EQ(ChangeTrackerPushEpoch(tracker.get(), &epochs.emplace_back().first),
                      CHANGETRACK_OK);
        } else if (choice < 9 && !epochs.empty()) {
            auto& [id, written] = epochs[random() % epochs.size()];
            ChangeTrackerEpoch changes;
            // The same id is both the epoch to end and the place for the next one, so this also
            // tests that the two may overlap.
            ASSERT_EQ(ChangeTracker_CollectEpoch(tracker.get(), id, &changes, &id), CHANGETRACK_OK);
            ASSERT_EQ(BlocksOf(changes), std::exchange(written, {}));
        } else if (choice == 9 && !epochs.empty()) {
            ASSERT_EQ(ChangeTracker_ReleaseEpoch(tracker.get(), epochs.front().first),
                      CHANGETRACK_OK);
            epochs.erase(epochs.begin());
        } else if (choice == 10) {
            // The epoch that the file needs survives this.
            static_cast<void>(ChangeTracker_ReleaseEpoch(tracker.get(), ids.back().first));
        } else {
            // The last sector written is at most kCapacity - 2, so nothing is cut off and the
            // model needs no limit.
            const uint64_t sector = random() % (kCapacity - 300);
            const uint64_t count = 1 + random() % 300;
            ChangeTracker_RecordWrite(tracker.get(), sector, count);
            // Sector 100 with a count of 200 ends at sector 299 and so touches blocks 0, 1 and 2.
            for (uint64_t block = sector / 128; block <= (sector + count - 1) / 128; block++) {
                for (auto* list : {&ids, &epochs}) {
                    for (auto& entry : *list) {
                        entry.second.insert(block);
                    }
                }
            }
        }
        const auto& [id, written] = ids[random() % ids.size()];
        ASSERT_EQ(Since(id), written);
    }
    EXPECT_EQ(Query({ids[0].first.uuid, 0}), CHANGETRACK_INVALIDEPOCH);
    EXPECT_EQ(Query({ids[0].first.uuid, 100000}), CHANGETRACK_INVALIDRANGE);
}

TEST_F(ChangeTrackerTest, AFileThatCannotBeTrustedStartsANewHistory) {
    // Each row overwrites four bytes of the header. A capacity one higher still makes 5000 blocks,
    // so the header agrees with itself and only the disk's capacity gives it away. The flags value
    // 3 is clean and invalid at once. The version must come last, as it leaves no tracker for
    // another round.
    const struct {
        const char* name;
        int offset;
        uint32_t value;
        ChangeTrackerError error = CHANGETRACK_OK;
    } cases[] = {
        {"magic", 0, 1},
        {"capacity", 16, kCapacity + 1},
        {"in use", 32, 0},
        {"invalid", 32, 3},
        {"block size", 36, 0},
        {"tiny blocks", 36, 1},
        {"block count", 40, 8},
        {"epochs used up", 24, UINT32_MAX},
        {"version", 4, 2, CHANGETRACK_UNKNOWNVERSION},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const ChangeId id = Now();
        ASSERT_EQ(Close(), CHANGETRACK_OK);
        std::fstream(path).seekp(row.offset).write(reinterpret_cast<const char*>(&row.value), 4);
        // Opening for reading comes first and must leave the file as it is, or the second opening
        // wouldn't meet the same damage.
        ASSERT_EQ(Open(OPEN_RDONLY), row.error);
        if (tracker != nullptr && row.offset != 24) {
            EXPECT_EQ(Query(id), CHANGETRACK_NEEDREINIT);
        }
        ASSERT_EQ(Open(), row.error);
        if (tracker != nullptr) {
            EXPECT_EQ(Query(id), CHANGETRACK_INVALIDUUID);
        }
    }
}

TEST_F(ChangeTrackerTest, NoFailingCallMakesAChangeGoMissing) {
    for (FailingCalls calls(EIO); calls.Next();) {
        const ChangeId id = Now();
        // Sectors 127 and 128 lie in blocks 0 and 1. The resize doubles the blocks to 256 sectors,
        // which puts both in block 0, and sector 4500 * 128 in block 2250.
        ChangeTracker_RecordWrite(tracker.get(), 127, 2);
        const bool resized = calls.Run([&] {
            // The result is dropped on purpose: what a failed flush leaves undone must be made
            // good later, or the history given up.
            static_cast<void>(ChangeTracker_Flush(tracker.get(), ChangeTrackerFlushing::Forced));
            ChangeTracker_RecordWrite(tracker.get(), 4500 * 128, 1);
            const bool done = ChangeTracker_Resize(tracker.get(), 268436480) == CHANGETRACK_OK;
            // Close stands first so that it runs also after a failed resize.
            return Close() == CHANGETRACK_OK && done;
        });
        SCOPED_TRACE(calls.Failed());
        ASSERT_EQ(Open(0, 268436480), CHANGETRACK_OK);
        // If all went well, the old id must still be known. After a failure a new history will do,
        // but an id that is accepted must get the full answer.
        if (resized || Query(id) != CHANGETRACK_INVALIDUUID) {
            EXPECT_EQ(Since(id), (Blocks{0, 2250}));
        }
        ASSERT_EQ(ChangeTracker_Init(disk, kCapacity, 0, &tracker), CHANGETRACK_OK);
    }
}

TEST_F(ChangeTrackerTest, TheHistoryGoesAlongWithClonesRenamesAndCombines) {
    const ChangeId id = Now();
    ChangeTracker_RecordWrite(tracker.get(), 128, 1);
    std::unique_ptr<ChangeTracker> other;
    ASSERT_EQ(ChangeTracker_Clone(tracker.get(), directory.Path("clone"), &other), CHANGETRACK_OK);
    ChangeTracker_RecordWrite(tracker.get(), 256, 1);
    // Since asks `tracker`, which is now the clone. It knows block 1, written before the cloning,
    // but not block 2, which went to the source alone.
    std::swap(tracker, other);
    EXPECT_EQ(Since(id), Blocks{1});
    ASSERT_EQ(ChangeTracker_Merge(other.get(), id.epoch, tracker.get()), CHANGETRACK_OK);
    ASSERT_EQ(ChangeTracker_Rename(tracker.get(), directory.Path("child")), CHANGETRACK_OK);

    // The source lets go of its file in order, because the combine below takes that same file as
    // its target.
    ASSERT_EQ(ChangeTracker_Close(std::move(other)), CHANGETRACK_OK);
    ASSERT_EQ(ChangeTracker_StartCombine(tracker.get(), {disk, true, true}, &other),
              CHANGETRACK_OK);
    ChangeTracker_RecordWrite(tracker.get(), 512, 1);
    ASSERT_EQ(ChangeTracker_EndCombine(std::move(other), tracker.get(), true), CHANGETRACK_OK);
    ASSERT_EQ(ChangeTracker_Delete(std::move(tracker), ""), CHANGETRACK_OK);
    // The clone's file was renamed and then deleted under its new name, so only the combine's
    // target is left.
    EXPECT_EQ(File_ListDirectory(directory.Path()), std::vector<std::string>{"disk-ctk.vuvu"});
    ASSERT_EQ(Open(), CHANGETRACK_OK);
    // Block 1 came with the clone, 2 with the merge, and 4 was written to the live tracker during
    // the combine.
    EXPECT_EQ(Since(id), (Blocks{1, 2, 4}));
}

TEST_F(ChangeTrackerTest, AFileWithGapsIsNotClonedAsAWholeHistory) {
    const ChangeId id = Now();
    ChangeTracker_RecordWrite(tracker.get(), 128, 1);
    // The write was never flushed, so the file lacks block 1, and a clone that kept the UUID would
    // hide that.
    tracker.reset();  // as a crash would
    ASSERT_EQ(ChangeTracker_CloneFile(path, kCapacity, directory.Path("clone"), &tracker),
              CHANGETRACK_OK);
    EXPECT_EQ(Query(id), CHANGETRACK_INVALIDUUID);
}

TEST_F(ChangeTrackerTest, AnswersAreShapedAndListed) {
    ChangeTrackerEpoch changes;
    ASSERT_EQ(ChangeTracker_GetChanges(tracker.get(), Now(), &changes), CHANGETRACK_OK);
    // Sectors 127 to 526 touch blocks 0 to 4. The second range starts in block 4998, and its huge
    // length must neither overflow nor reach past block 4999.
    ChangeTracker_SetRanges(&changes, Areas{{127, 400}, {kCapacity - 200, UINT64_MAX}},
                            ChangeTrackerMark::Set);
    // Sectors 1 to 300 cover only block 1 whole, so 0 and 2 stay set.
    ChangeTracker_SetRanges(&changes, Areas{{1, 300}}, ChangeTrackerMark::Clear);
    Areas areas;
    uint64_t scanned;
    // Sector 5 is taken back to the start of block 0, but the scanned count runs from 5 itself, so
    // the next call starts at 640, after block 4.
    ASSERT_EQ(ChangeTracker_GetChangedAreas(changes, 5, 2, &areas, &scanned), CHANGETRACK_OK);
    EXPECT_EQ(areas, (Areas{{0, 128}, {256, 384}}));
    ASSERT_EQ(ChangeTracker_GetChangedAreas(changes, 5 + scanned, 2, &areas, &scanned),
              CHANGETRACK_OK);
    // The last run stops at the capacity: 639995 - 639744 = 251 sectors, not 256.
    EXPECT_EQ(areas, (Areas{{4998 * 128, 251}}));
    EXPECT_EQ(ChangeTracker_GetChangedAreas(changes, 640 + scanned, 2, &areas, &scanned),
              CHANGETRACK_PASTEND);
    // The range reaches the end of the disk, so the cut last block counts as covered and is
    // cleared too.
    ChangeTracker_SetRanges(&changes, Areas{{128, kCapacity - 128}}, ChangeTrackerMark::Clear);
    EXPECT_EQ(BlocksOf(changes), Blocks{0});
}

}  // namespace
