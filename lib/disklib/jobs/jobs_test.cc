// The jobs on whole disks, when nothing goes wrong underneath. jobFaults_test.cc has the rest.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/jobs/grow.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/jobs/reparent.h"
#include "lib/disklib/jobs/shrink.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/disklib/storage/filters.h"
#include "lib/disklib/storage/nativeLinks.h"
#include "lib/disklib/storage/sidecars.h"
#include "lib/disklib/storage/storagePolicy.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/disklib/upkeep/diskKeys.h"
#include "lib/disklib/upkeep/diskQueries.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// Opens the parents for writing together with the top link. Combine and the re-encryption of
// descriptors change links below the top, and both answer DISKLIB_RDONLY when the parents were
// opened read-only.
constexpr uint32_t kAllWritable = kReadWrite | OPEN_NO_RDONLY_PARENTS;

// Remembers the reports, and cancels once they have reached a sector.
struct Watcher {
    // The lambda captures nothing; the watcher travels beside it as the self argument. The
    // callback therefore points at this object, which has to outlive the job that reports to it.
    DiskLibProgressCallback Callback() {
        return {[](void* self, uint64_t done, uint64_t total) {
                    auto* watcher = static_cast<Watcher*>(self);
                    watcher->reports.push_back(done);
                    watcher->total = total;
                    return done < watcher->cancelAt;
                },
                this};
    }
    // A job goes on while done is below this. With 1024 and a report every 256 sectors, the fourth
    // report is the one that cancels; 0 cancels at the first report, and the default lets a job
    // run to its end.
    uint64_t cancelAt = UINT64_MAX;
    std::vector<uint64_t> reports = {};
    uint64_t total = 0;
};

// Keeps, beside the disks, an image of the contents that each link of a chain should show.
// Scribble changes disk and image alike, so that Holds can compare the two after a job.
class Jobs : public DiskTest {
  protected:
    // base <- middle <- top, each written to.
    void MakeChain(const DiskLibLayout& layout = DiskLibMonolithicSparse{}) {
        // Each link is written before its child is created, because a later write would change its
        // content ID and the child would no longer open. Each image starts as a copy of the
        // parent's, since a link shows whatever it has not overwritten itself. base_ is not reset
        // here, so a test that builds several chains has to clear it or restore the disks that go
        // with it.
        Create("base.vuvu", layout);
        Scribble("base.vuvu", &base_, 1);
        CreateChild("base.vuvu", "middle.vuvu");
        middle_ = base_;
        Scribble("middle.vuvu", &middle_, 2);
        CreateChild("middle.vuvu", "top.vuvu");
        top_ = middle_;
        Scribble("top.vuvu", &top_, 3);
    }
    // An entry that is missing comes back as an empty string, just like one that is set to an
    // empty string.
    std::string Entry(const std::string& disk, const std::string& name) {
        std::optional<std::string> value;
        EXPECT_EQ(DiskLib_DBGet(Open(disk, OPEN_NOIO | OPEN_RDONLY).get(), name,
                                DiskLibDBRule::Lenient, &value),
                  DISKLIB_SUCCESS);
        return value.value_or("");
    }
    std::vector<ChangeTrackerArea> ChangesSince(const std::string& name,
                                                const DiskLibChangeId& id) {
        DiskLibChangeInfo info;
        std::vector<ChangeTrackerArea> areas;
        uint64_t scanned;
        // This handle is a temporary and is closed at the end of the statement, so info must carry
        // what the next call needs to list the areas.
        EXPECT_EQ(DiskLib_BlockTrackQueryChanges(Open(name, kReadOnly).get(), id, &info),
                  DISKLIB_SUCCESS)
            << name;
        EXPECT_EQ(DiskLib_BlockTrackGetChangedAreas(info, 0, 100, &areas, &scanned),
                  DISKLIB_SUCCESS);
        return areas;
    }
    uintmax_t FileSize(const std::string& name) { return std::filesystem::file_size(Path(name)); }

    DiskImage base_;
    DiskImage middle_;
    DiskImage top_;
    // Only the first byte is 1 and the rest are zero, so looking at byte 0 is enough to tell a
    // written sector from an empty one.
    const uint8_t sector_[DISKLIB_SECTOR_SIZE] = {1};
};

// Clones the same encrypted chain of three links once for each layout, with and without encryption
// of the result, and expects a single link with the contents seen from the top.
TEST_F(Jobs, CloneFlattensAChainIntoEveryLayout) {
    const struct {
        DiskLibLayout layout;
        bool encrypted = false;
    } cases[] = {
        {DiskLibMonolithicSparse{}},
        {DiskLibMonolithicSparse{.grainSize = 512}, true},
        {DiskLibStreamOptimized{}},
        {DiskLibSplitSparse{.splitSize = 640}},
        {DiskLibMonolithicFlat{}},
        {DiskLibMonolithicFlat{DISKLIB_ALLOC_ON_DEMAND}},
        {DiskLibMonolithicFlat{DISKLIB_ALLOC_ON_DEMAND}, true},
        {DiskLibSplitFlat{.splitSize = 1000}},
        {DiskLibLegacySparse{}},
    };
    UseKey();
    diskLibMiscOptions.redoGrainSize = 16;
    // 600 is a multiple of neither grain size nor split size in the table, so the copied chunks
    // begin and end inside grains and files. The second chunk, sectors 600 to 1199, crosses both
    // the border at 640 and the one at 1000.
    diskLibMiscOptions.copyChunkSectors = 600;
    MakeChain();
    const Snapshot chain = TakeSnapshot();
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        // Takes away the clone of the previous row, whose name would otherwise be in use already.
        Restore(chain);
        Watcher watcher;
        const TestDisk source = Open("top.vuvu", kReadOnly);
        ASSERT_EQ(DiskLib_Clone(source.get(),
                                {.path = Path("clone.vuvu"),
                                 .layout = c.layout,
                                 .adapterType = DISKLIB_ADAPTER_UNKNOWN,
                                 .crypto = {.enabled = c.encrypted, .keyRing = ring_}},
                                watcher.Callback()),
                  DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds("clone.vuvu", top_));
        EXPECT_TRUE(std::ranges::is_sorted(watcher.reports));
        // Reports may repeat a value but not go back, and the last one has to reach the total, or
        // a progress display would stop short of the end.
        EXPECT_EQ(watcher.reports.back(), watcher.total);

        DiskLibInfo from;
        DiskLibInfo to;
        ASSERT_EQ(DiskLib_GetInfo(source.get(), &from), DISKLIB_SUCCESS);
        ASSERT_EQ(DiskLib_GetInfo(Open("clone.vuvu", kReadOnly).get(), &to), DISKLIB_SUCCESS);
        EXPECT_EQ(to.numLinks, 1u);
        // The clone has the same contents and so keeps the content ID of the source. It is a disk
        // of its own all the same, which is why its uuid must differ from that of the base.
        EXPECT_EQ(to.contentID, from.contentID);
        EXPECT_EQ(to.hasDataKeys, c.encrypted);
        EXPECT_EQ(to.encryptedDescriptor, c.encrypted);
        EXPECT_EQ(Entry("clone.vuvu", "adapterType"), "buslogic");
        EXPECT_NE(Entry("clone.vuvu", "uuid"), Entry("base.vuvu", "uuid"));
    }
}

// Runs through the ways a clone can end without a new disk and compares one snapshot at the end,
// so a file left behind by any of the attempts makes the test fail.
TEST_F(Jobs, CloneThatIsRefusedOrCancelledLeavesNothing) {
    MakeChain();
    const Snapshot before = TakeSnapshot();
    const DiskLibCreateParam param = {.path = Path("clone.vuvu"), .layout = DiskLibSplitSparse{}};
    // These flags open the top link without its parents. A clone needs the whole chain to flatten
    // it, so it is refused.
    EXPECT_EQ(DiskLib_Clone(Open("top.vuvu", OPEN_LOCK | OPEN_RDONLY).get(), param),
              DISKLIB_PARTIALCHAIN);
    const TestDisk source = Open("top.vuvu", kReadOnly);
    // Cancels at the first report that counts at least one sector, when the copy has begun and
    // there is already something to clean up.
    Watcher watcher = {.cancelAt = 1};
    EXPECT_EQ(DiskLib_Clone(source.get(), param, watcher.Callback()), DISKLIB_CANCELLED);
    // A dry run goes through the checks and reports success, but must not create the files either.
    EXPECT_EQ(DiskLib_Clone(source.get(), {.path = param.path, .flags = DISKLIB_CREATE_DRY_RUN}),
              DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_Clone(source.get(), {.path = Path("base.vuvu")}), DISKLIB_FILEEXISTS);
    // The same source can be cloned to other layouts; it is this layout together with the IDE
    // adapter that is turned down.
    EXPECT_EQ(DiskLib_Clone(source.get(), {.path = param.path,
                                           .layout = DiskLibLegacySparse{},
                                           .adapterType = DISKLIB_ADAPTER_IDE}),
              DISKLIB_RAWTOOSMALL);
    EXPECT_TRUE(TakeSnapshot() == before);
}

TEST_F(Jobs, CloneAndCombineCrossAHugeEmptyDisk) {
    // 100 GiB, or 209715200 sectors, of which only the very last is written. The jobs have to pass
    // over the empty part without reading or writing it for the test to end in reasonable time and
    // space.
    constexpr uint64_t kHuge = (100ull << 30) / DISKLIB_SECTOR_SIZE;
    Create("base.vuvu", DiskLibMonolithicSparse{}, kHuge);
    CreateChild("base.vuvu", "top.vuvu");
    TestDisk disk = Open("top.vuvu", kAllWritable);
    ASSERT_EQ(DiskLib_Write(disk.get(), kHuge - 1, 1, sector_), DISKLIB_SUCCESS);
    uint64_t bytes;
    ASSERT_EQ(DiskLib_SpaceNeededForClone(disk.get(), std::nullopt, &bytes), DISKLIB_SUCCESS);
    // The written sector takes up one whole grain of 128 sectors, 65536 bytes. The clone estimate
    // is the precise combine figure below plus one percent: 4259840 * 101 / 100 = 4302438, rounded
    // down.
    EXPECT_EQ(bytes, (65536u + 4194304u) * 101 / 100);
    ASSERT_EQ(DiskLib_SpaceNeededForCombine(disk.get(), 0, 0, DiskLibEstimate::Precise, {}, &bytes),
              DISKLIB_SUCCESS);
    EXPECT_EQ(bytes, 65536u + 4194304u);
    ASSERT_EQ(DiskLib_Clone(disk.get(), {.path = Path("clone.vuvu")}), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_Combine(disk.get(), 0, 2), DISKLIB_SUCCESS);
    // The handle covers base.vuvu as well, so it is closed before the loop opens that disk by
    // itself.
    disk.reset();
    for (const char* name : {"clone.vuvu", "base.vuvu"}) {
        uint8_t read[DISKLIB_SECTOR_SIZE];
        ASSERT_EQ(DiskLib_Read(Open(name).get(), kHuge - 1, 1, read), DISKLIB_SUCCESS);
        EXPECT_EQ(read[0], 1);
    }
}

// Offsets count from the top, so in this chain 0 is top, 1 is middle and 2 is base. The
// destination is the link at offset + count - 1, and it must end up with what was seen through the
// link at offset: offset 1 and count 2 give base the contents of middle.
TEST_F(Jobs, CombineGivesTheLowestLinkTheContentsOfTheTopmost) {
    const struct {
        DiskLibLayout layout;
        uint32_t offset;
        uint32_t count;
        const char* destination;
        const DiskImage* image;
        bool encrypted = false;
    } cases[] = {
        {DiskLibMonolithicSparse{}, 0, 3, "base.vuvu", &top_},
        {DiskLibMonolithicSparse{}, 0, 2, "middle.vuvu", &top_, true},
        {DiskLibMonolithicFlat{}, 1, 2, "base.vuvu", &middle_},
        {DiskLibSplitSparse{.grainSize = 8, .splitSize = 700}, 0, 3, "base.vuvu", &top_},
        {DiskLibLegacySparse{}, 0, 3, "base.vuvu", &top_},
    };
    diskLibMiscOptions.copyChunkSectors = 300;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        // Restoring an empty snapshot clears the directory. base_ has to be emptied with it,
        // because MakeChain adds to that image and would otherwise expect data from the previous
        // row. The ring is set before the chain is made, as it decides whether the disks are
        // encrypted.
        Restore({});
        base_.clear();
        ring_ = c.encrypted ? NewRing() : KeySafeUserRing{};
        MakeChain(c.layout);
        // The entry is set in middle only. Where base is the destination it has to be carried down
        // by the combine, and where middle is the destination it has to survive. Setting it leaves
        // the content ID alone, so top still opens.
        ASSERT_EQ(DiskLib_DBSet(Open("middle.vuvu").get(), "toolsVersion", "9"), DISKLIB_SUCCESS);
        // Without kAllWritable the parents are read-only, and the destination is always one of
        // them.
        EXPECT_EQ(DiskLib_Combine(Open("top.vuvu").get(), c.offset, c.count), DISKLIB_RDONLY);
        EXPECT_EQ(DiskLib_Combine(Open("top.vuvu", kAllWritable).get(), c.offset, c.count),
                  DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds(c.destination, *c.image));
        EXPECT_TRUE(Holds("top.vuvu", top_));
        EXPECT_EQ(Entry(c.destination, "toolsVersion"), "9");
        // top still names middle as its parent here. It must be attached to base, which now has
        // the same contents, before middle can be deleted; in the other order top would lose its
        // parent.
        if (c.offset == 1) {
            EXPECT_EQ(DiskLib_Reparent(Path("top.vuvu"), Path("base.vuvu"), &ring_),
                      DISKLIB_SUCCESS);
            EXPECT_EQ(DiskLib_Unlink(Path("middle.vuvu"), &ring_), DISKLIB_SUCCESS);
            EXPECT_TRUE(Holds("top.vuvu", top_));
        }
    }
    const TestDisk disk = Open("top.vuvu", kAllWritable);
    // One link alone leaves nothing to merge, and offset 2 with count 2 would need a fourth link
    // in a chain of three.
    EXPECT_EQ(DiskLib_Combine(disk.get(), 0, 1), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_Combine(disk.get(), 2, 2), DISKLIB_INVAL);
    // base is an ancestor of top, so making it a child of top would close the chain into a circle.
    EXPECT_EQ(DiskLib_Reparent(Path("base.vuvu"), Path("top.vuvu"), &ring_), DISKLIB_INVAL);
}

// A cancelled combine records how far it got. The test tells a resumed run from a fresh one by the
// first report of the second run.
TEST_F(Jobs, CancelledCombineResumesUnlessSomethingHasChanged) {
    enum Between { Nothing, Write, OtherDestination };
    diskLibMiscOptions.copyChunkSectors = 256;
    MakeChain();
    const Snapshot chain = TakeSnapshot();
    for (const Between between : {Nothing, Write, OtherDestination}) {
        SCOPED_TRACE(between);
        Restore(chain);
        DiskImage image = top_;
        // With chunks of 256 sectors the reports are 256, 512, 768 and 1024, and the last of these
        // cancels. The sector recorded for resuming is therefore 1024.
        Watcher first = {.cancelAt = 1024};
        EXPECT_EQ(DiskLib_Combine(Open("top.vuvu", kAllWritable).get(), 0, 3, first.Callback()),
                  DISKLIB_CANCELLED);
        EXPECT_EQ(Entry("top.vuvu", "resumeConsolidateSector"), "1024");
        // The base already holds part of the new contents at this point, but seen from the top
        // nothing may have changed, since those sectors were copied from that very view.
        EXPECT_TRUE(Holds("top.vuvu", image));
        if (between == Write) {
            Scribble("top.vuvu", &image, 4);
        } else if (between == OtherDestination) {
            // Starts a combine into middle instead of base and cancels it at its first report. The
            // position recorded for the earlier destination must not be used after that.
            Watcher other = {.cancelAt = 0};
            EXPECT_EQ(DiskLib_Combine(Open("top.vuvu", kAllWritable).get(), 0, 2, other.Callback()),
                      DISKLIB_CANCELLED);
        }
        Watcher second;
        EXPECT_EQ(DiskLib_Combine(Open("top.vuvu", kAllWritable).get(), 0, 3, second.Callback()),
                  DISKLIB_SUCCESS);
        // A resumed run copies sectors 1024 to 1279 first and reports 1280. A run that starts over
        // reports 256. After a write the copied part may be out of date, so starting over is the
        // only way to get the right contents.
        EXPECT_EQ(second.reports.front(), between == Nothing ? 1280u : 256u);
        EXPECT_TRUE(Holds("base.vuvu", image));
    }
}

// While a combine is half done, base holds sectors that belong to top. A disk that reads through
// base without going through top would see a mixture, so it must fail to open.
TEST_F(Jobs, OtherChildrenNoticeACombineThatWasCutShort) {
    diskLibMiscOptions.copyChunkSectors = 256;
    MakeChain();
    CreateChild("base.vuvu", "onBase.vuvu");
    CreateChild("middle.vuvu", "onMiddle.vuvu");
    Watcher watcher = {.cancelAt = 1024};
    EXPECT_EQ(DiskLib_Combine(Open("top.vuvu", kAllWritable).get(), 0, 3, watcher.Callback()),
              DISKLIB_CANCELLED);
    EXPECT_TRUE(Holds("top.vuvu", top_));
    EXPECT_EQ(OpenResult("onBase.vuvu"), DISKLIB_CID_MISMATCH);
    // No data goes into middle in this combine, but onMiddle reads through it down to the changed
    // base and has to be refused just the same.
    EXPECT_EQ(OpenResult("onMiddle.vuvu"), DISKLIB_CID_MISMATCH);
}

TEST_F(Jobs, AttachJoinsOnlyAChildAndItsParent) {
    MakeChain();
    // Opens top without its parents, so that they can be attached by hand.
    const TestDisk disk = Open("top.vuvu", OPEN_LOCK);
    // release() gives the handle away, so the test does not close it afterwards. top records the
    // content ID of middle, its direct parent, and base does not match that although it is an
    // ancestor.
    EXPECT_EQ(DiskLib_Attach(Open("base.vuvu", kReadOnly).release(), disk.get()),
              DISKLIB_CID_MISMATCH);
    EXPECT_EQ(DiskLib_Attach(Open("middle.vuvu", kReadOnly).release(), disk.get()),
              DISKLIB_SUCCESS);
    Scribble(disk.get(), &top_, 4);
    EXPECT_TRUE(Holds(disk.get(), top_));
    std::string path;
    // Offset 2 exists only because attaching middle brought its own parent along: top is 0, middle
    // 1 and base 2.
    EXPECT_EQ(DiskLib_GetDiskPathAtOffset(disk.get(), 2, &path), DISKLIB_SUCCESS);
    EXPECT_EQ(path, Path("base.vuvu"));
}

// Grows each layout from 2048 to 4100 sectors through an open handle. Sparse layouts round up to
// whole grains: with 128 sectors to a grain, 4100 becomes 33 grains or 4224 sectors, and with 16
// it becomes 257 grains or 4112. Flat ones get exactly 4100.
TEST_F(Jobs, GrowKeepsDataIdentityKeysAndTheHandle) {
    const struct {
        DiskLibLayout layout;
        uint64_t capacity;
        size_t files;
        bool encrypted = false;
    } cases[] = {
        {DiskLibMonolithicSparse{}, 4224, 1},
        {DiskLibMonolithicSparse{.grainSize = 16}, 4112, 1, true},
        {DiskLibMonolithicFlat{DISKLIB_ALLOC_ON_DEMAND}, 4100, 2},
        {DiskLibMonolithicFlat{}, 4100, 2, true},
        {DiskLibSplitSparse{.splitSize = 1024}, 4224, 4},
        {DiskLibSplitFlat{.splitSize = 1024}, 4100, 3},
        {DiskLibKlfsLayout{}, 4100, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        Restore({});
        // The disk is made for both users, but the grow is given only the first ring. Opening the
        // result with the other ring further down shows that the grow has kept the second user's
        // access.
        const KeySafeUserRing one = c.encrypted ? NewRing() : KeySafeUserRing{};
        const KeySafeUserRing other = c.encrypted ? NewRing() : KeySafeUserRing{};
        ring_ = one;
        KeySafeUserRing_AddRing(&ring_, other);
        Create("d.vuvu", c.layout);
        // Gives the file permissions that a newly created one is unlikely to have by chance, so a
        // job that replaces the file without carrying them over is noticed.
        chmod(Path("d.vuvu").c_str(), 0640);
        const std::string uuid = Entry("d.vuvu", "uuid");
        TestDisk disk = Open("d.vuvu");
        DiskImage image;
        Scribble(disk.get(), &image, 1);
        if (c.encrypted) {
            ASSERT_EQ(DiskLib_ReencryptDescriptor(disk.get(), &ring_), DISKLIB_SUCCESS);
        }
        // The new capacity has to be larger than the present one; an equal one is refused.
        EXPECT_EQ(DiskLib_GrowWithHandle(disk.get(), &one, kCapacity), DISKLIB_INVAL);
        ASSERT_EQ(DiskLib_GrowWithHandle(disk.get(), &one, 4100), DISKLIB_SUCCESS);
        // The handle stays open across the grow, and so does its hold on the file.
        EXPECT_TRUE(FileLock_IsLocked(Path("d.vuvu"), nullptr, nullptr));
        // resize fills up with zeros, which is what the added sectors must read as.
        image.resize(c.capacity * DISKLIB_SECTOR_SIZE);
        EXPECT_TRUE(Holds(disk.get(), image));
        Scribble(disk.get(), &image, 2);
        ASSERT_EQ(DiskLib_Close(disk.release()), DISKLIB_SUCCESS);

        ring_ = other;
        EXPECT_TRUE(Holds("d.vuvu", image));
        EXPECT_EQ(Files().size(), c.files);
        EXPECT_EQ(Entry("d.vuvu", "uuid"), uuid);
        EXPECT_EQ(Entry("d.vuvu", "geometry.cylinders"), "2");
        // In an encrypted descriptor the word geometry cannot be found as plain text; in a plain
        // one it must be there.
        EXPECT_EQ(ReadFile("d.vuvu").find("geometry") == std::string::npos, c.encrypted);
        EXPECT_EQ(std::filesystem::status(Path("d.vuvu")).permissions(),
                  std::filesystem::perms{0640});
    }
    // Uses the plain disk left by the last row. Its child cannot be grown, and the refusal comes
    // whatever capacity is asked for here.
    CreateChild("d.vuvu", "child.vuvu");
    EXPECT_EQ(DiskLib_Grow(Path("child.vuvu"), nullptr, 9000), DISKLIB_PARTIALCHAIN);
}

TEST_F(Jobs, SplitFlatDiskGrowsIntoFurtherFiles) {
    // 8323072 sectors, the size of a full file in the expected descriptor. The disk starts with
    // 2048 sectors, so its first file is filled up to this before a second full one and a third of
    // 5 sectors are added.
    constexpr uint64_t kSplit = 0x7F0000;
    Create("d.vuvu", DiskLibSplitFlat{});
    ASSERT_EQ(DiskLib_Grow(Path("d.vuvu"), nullptr, 2 * kSplit + 5), DISKLIB_SUCCESS);
    EXPECT_THAT(ReadFile("d.vuvu"), HasSubstr("RW 8323072 FLAT \"d-f001.vuvu\" 0\nRW 8323072 FLAT "
                                              "\"d-f002.vuvu\" 0\nRW 5 FLAT \"d-f003.vuvu\" 0\n"));
    // The last sector of the grown disk, which lies at the end of the third file.
    EXPECT_EQ(DiskLib_Write(Open("d.vuvu").get(), 2 * kSplit + 4, 1, sector_), DISKLIB_SUCCESS);
}

// Each row lists the files expected under the new name, so a piece that was left behind or kept
// its old name shows up as a difference. The child created afterwards must stay readable from
// another directory, and deleting it must leave the files of its parent.
TEST_F(Jobs, RenameMovesAllFilesAndUnlinkDeletesThem) {
    const struct {
        DiskLibLayout layout;
        std::set<std::string> files;
    } cases[] = {
        {DiskLibMonolithicSparse{}, {"new/n.vuvu", "new/n-ctk.vuvu"}},
        {DiskLibMonolithicFlat{}, {"new/n.vuvu", "new/n-flat.vuvu", "new/n-ctk.vuvu"}},
        {DiskLibSplitSparse{.splitSize = 1024},
         {"new/n.vuvu", "new/n-s001.vuvu", "new/n-s002.vuvu", "new/n-ctk.vuvu"}},
        {DiskLibLegacySparse{}, {"new/n.vuvu"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        Restore({});
        std::filesystem::create_directory(Path("new"));
        Create("d.vuvu", c.layout);
        DiskImage image;
        Scribble("d.vuvu", &image, 1);
        // The result is dropped on purpose: the legacy layout ends up without a tracking file, as
        // its row shows, while the others get one that has to move along.
        static_cast<void>(DiskLib_BlockTrackActivate(Open("d.vuvu").get()));
        ASSERT_EQ(DiskLib_Rename(Path("d.vuvu"), Path("new/n.vuvu"), nullptr), DISKLIB_SUCCESS);
        EXPECT_EQ(Files(), c.files);
        EXPECT_TRUE(Holds("new/n.vuvu", image));

        CreateChild("new/n.vuvu", "new/child.vuvu");
        EXPECT_EQ(DiskLib_Rename(Path("new/child.vuvu"), Path("new/n.vuvu"), nullptr),
                  DISKLIB_FILEEXISTS);
        // Moves the child up one directory while its parent stays, so the way from one to the
        // other changes and the rename has to adjust it.
        EXPECT_EQ(DiskLib_Rename(Path("new/child.vuvu"), Path("c.vuvu"), nullptr), DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds("c.vuvu", image));
        EXPECT_EQ(DiskLib_Unlink(Path("c.vuvu"), nullptr), DISKLIB_SUCCESS);
        EXPECT_EQ(Files(), c.files);
        EXPECT_EQ(DiskLib_Unlink(Path("new/n.vuvu"), nullptr), DISKLIB_SUCCESS);
        // Looks for hidden leftovers too, which the list of files might not show.
        EXPECT_EQ(Shell("ls -A new"), "");
    }
}

TEST_F(Jobs, RenameAndUnlinkTouchNothingWhenTheyMayNot) {
    Create("d.vuvu", DiskLibSplitSparse{.splitSize = 1024});
    ASSERT_EQ(DiskLib_BlockTrackActivate(Open("d.vuvu").get()), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_DBSet(Open("d.vuvu").get(), "deletable", "FALSE"), DISKLIB_SUCCESS);
    // Only the name needed for the second piece is taken. The rename must find this out before it
    // moves the first, or the disk would be split between two names.
    WriteFile("n-s002.vuvu", "somebody's");
    const Snapshot before = TakeSnapshot();
    EXPECT_EQ(DiskLib_Rename(Path("d.vuvu"), Path("n.vuvu"), nullptr), DISKLIB_FILEEXISTS);
    EXPECT_EQ(DiskLib_Unlink(Path("d.vuvu"), nullptr), DISKLIB_MARKEDASNODELETE);
    EXPECT_EQ(DiskLib_Unlink(Path("n-s002.vuvu"), nullptr), DISKLIB_INVALIDDISK);
    // With a reader holding the disk, the answer is the failed lock and no longer the deletable
    // entry, so the lock is tried before that entry counts.
    const TestDisk reader = Open("d.vuvu", kReadOnly);
    EXPECT_EQ(DiskLib_Unlink(Path("d.vuvu"), nullptr),
              DiskLib_MakeErrorFromFileIO(FIO_LOCK_FAILED));
    EXPECT_TRUE(TakeSnapshot() == before);
}

// Each line makes a descriptor refer to something that is not, or not only, a file of the disk
// itself: another file, a path outside the directory, a link, or the same file twice. Rename and
// unlink must work on the disk and leave everything else as it was.
TEST_F(Jobs, DescriptorCannotLeadAJobToOtherPeoplesFiles) {
    const std::string lines[] = {
        "changeTrackPath=\"notes\"",
        "changeTrackPath=\"../outside-ctk\"",
        "changeTrackPath=\"d-flat.vuvu\"",
        "ddb.digestFilename = \"other.vuvu\"",
        "ddb.digestFilename = \"d.vuvu\"\nddb.isDigest = \"true\"",
        "RW 1 FLAT \"../outside-ctk\" 0",
        "RW 1 FLAT \"" + Path("outside-ctk") + "\" 0",
        "RW 1 FLAT \"link\" 0",
        "RW 1 FLAT \"d-flat.vuvu\" 1",
    };
    diskLibMiscOptions.locking = false;  // no lock ends a circle
    WriteFile("outside-ctk", std::string(DISKLIB_SECTOR_SIZE, 'x'));
    WriteFile("vm/notes", "somebody's");
    Create("vm/other.vuvu", DiskLibMonolithicSparse{});
    std::filesystem::create_symlink("../outside-ctk", Path("vm/link"));
    const Snapshot others = TakeSnapshot();
    for (const std::string& line : lines) {
        SCOPED_TRACE(line);
        WriteFile("vm/d-flat.vuvu", std::string(2 * DISKLIB_SECTOR_SIZE, 'x'));
        WriteFile(
            "vm/d.vuvu",
            "version=1\ncreateType=\"twoGbMaxExtentFlat\"\nRW 1 FLAT \"d-flat.vuvu\" 0\n" + line);
        // An RW line adds a second extent of one sector to the one already there. The files they
        // refer to are filled with x, so the expected contents are the same for all rows but for
        // the length.
        const DiskImage image((line.starts_with("RW") ? 2 : 1) * DISKLIB_SECTOR_SIZE, 'x');
        EXPECT_EQ(OpenResult("vm/d.vuvu"), DISKLIB_SUCCESS);
        EXPECT_EQ(DiskLib_Rename(Path("vm/d.vuvu"), Path("vm/n.vuvu"), nullptr), DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds("vm/n.vuvu", image));
        EXPECT_EQ(DiskLib_Unlink(Path("vm/n.vuvu"), nullptr), DISKLIB_SUCCESS);
        // The snapshot was taken before the disk was written, so it matches only if the disk's own
        // two files are gone under both names and the others are untouched.
        ASSERT_TRUE(TakeSnapshot() == others) << testing::PrintToString(Files());
    }
}

TEST_F(Jobs, RenameToAnotherFileSystemCopies) {
    // A writable array, because mkdtemp puts the generated name in place of the X characters.
    char elsewhere[] = "/dev/shm/qevtest.XXXXXX";
    // The devices are compared first, so no directory is created when the test is going to be
    // skipped.
    if (File_GetBlockDevice("/dev/shm") == File_GetBlockDevice(directory_.Path()) ||
        mkdtemp(elsewhere) == nullptr) {
        GTEST_SKIP() << "no second file system";
    }
    UseKey();
    Create("d.vuvu", DiskLibMonolithicSparse{});
    Scribble("d.vuvu", &base_, 1);
    const std::string uuid = Entry("d.vuvu", "uuid");
    const std::string there = std::string(elsewhere) + "/n.vuvu";
    // A plain rename does not cross file systems and leaves the disk where it is, ready for the
    // copying variant on the next line.
    EXPECT_EQ(DiskLib_Rename(Path("d.vuvu"), there, &ring_), DISKLIB_X_FS);
    EXPECT_EQ(DiskLib_RenameWithCopy(Path("d.vuvu"), there, &ring_), DISKLIB_SUCCESS);
    EXPECT_THAT(Files(), IsEmpty());
    EXPECT_EQ(DiskLib_RenameWithCopy(there, Path("back.vuvu"), &ring_), DISKLIB_SUCCESS);
    std::filesystem::remove_all(elsewhere);
    EXPECT_TRUE(Holds("back.vuvu", base_));
    // Although the data was copied, this is still a move: unlike a clone, the disk keeps its uuid.
    EXPECT_EQ(Entry("back.vuvu", "uuid"), uuid);
    // Without the keys the disk must not open, which shows that both copies stayed encrypted.
    ring_ = {};
    EXPECT_EQ(OpenResult("back.vuvu"), DISKLIB_NEEDKEY);
}

// Both parents lie below the directory that is renamed, so after the rename neither can be found
// under the path recorded for it.
TEST_F(Jobs, PrefixChangeFollowsTheAncestors) {
    for (const char* directory : {"old/a", "old/b", "vm"}) {
        std::filesystem::create_directories(Path(directory));
    }
    Create("old/a/base.vuvu", DiskLibMonolithicSparse{});
    CreateChild("old/a/base.vuvu", "old/b/middle.vuvu");
    CreateChild("old/b/middle.vuvu", "vm/top.vuvu");
    std::filesystem::rename(Path("old"), Path("new"));
    const std::string from = Path("old");
    const std::string to = Path("new");
    std::string failed;
    // With no prefix to replace, the job fails at the first parent it looks for, and failed names
    // that path.
    EXPECT_EQ(DiskLib_PathPrefixChange(Path("vm/top.vuvu"), nullptr, {}, DiskLibAncestors::Follow,
                                       &failed),
              DISKLIB_FILENOTFOUND);
    EXPECT_EQ(failed, Path("old/b/middle.vuvu"));
    // Replacing old by new lets the job find middle, and following the ancestors takes it on to
    // base, which was moved as well.
    EXPECT_EQ(DiskLib_PathPrefixChange(Path("vm/top.vuvu"), nullptr, {{{from, to}}},
                                       DiskLibAncestors::Follow, nullptr),
              DISKLIB_SUCCESS);
    EXPECT_EQ(OpenResult("vm/top.vuvu"), DISKLIB_SUCCESS);
}

TEST_F(Jobs, ShrinkingKeepsEveryChunkInUse) {
    Create("d.vuvu", DiskLibMonolithicSparse{});
    const uintmax_t empty = FileSize("d.vuvu");
    TestDisk disk = Open("d.vuvu");
    DiskImage image(kCapacity * DISKLIB_SECTOR_SIZE, 'x');
    // Writes the 16 grains from the last to the first. They are laid down in the file in the
    // reverse of their order on the disk, which makes it as fragmented as the test needs.
    for (uint64_t grain = 16; grain-- > 0;) {
        ASSERT_EQ(DiskLib_Write(disk.get(), grain * 128, 128, image.data()), DISKLIB_SUCCESS);
    }
    uint32_t percent;
    EXPECT_EQ(DiskLib_GetFragmentation(disk.get(), &percent), DISKLIB_SUCCESS);
    EXPECT_GT(percent, 50u);
    EXPECT_EQ(DiskLib_Defragment(disk.get()), DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_GetFragmentation(disk.get(), &percent), DISKLIB_SUCCESS);
    EXPECT_EQ(percent, 0u);

    // A map of 14 grains, in chunks of 8 sectors, of which only the last of grain 3 is used.
    const std::unique_ptr<BitVector> used = BitVector_AllocOrPanic(14 * 16);
    // Each grain of 128 sectors has 16 chunks, so bit 63 is the last chunk of grain 3. One used
    // chunk is enough to keep a whole grain.
    BitVector_FillRange(used.get(), 4 * 16 - 1, 1);
    EXPECT_EQ(DiskLib_ShrinkWithAllocMap(disk.get(), 0, 0, 8, used.get()), DISKLIB_SUCCESS);
    uint64_t chunk;
    std::unique_ptr<BitVector> held;
    ASSERT_EQ(DiskLib_GetAllocatedChunksAll(disk.get(), 0, 1, &chunk, &held), DISKLIB_SUCCESS);
    EXPECT_EQ(chunk, 128u);
    // Bits 3, 14 and 15. Grain 3 is kept for its one used chunk, and grains 14 and 15 because the
    // map ends before them and says nothing about them.
    EXPECT_EQ(held->words[0] & 0xffff, 0xc008u);
    EXPECT_EQ(DiskLib_GetAllocatedSectorChunks(disk.get(), 0, 1, 96, 0, 1, &held), DISKLIB_INVAL);

    // Makes the image match the disk after the shrink: zeros except for grains 3 and 15, where
    // 65536 bytes are one grain.
    std::fill(image.begin(), image.end() - 65536, 0);
    std::fill_n(image.begin() + 3 * 65536, 65536, 'x');
    // The start of the image is zero by now, so this fills grain 14 with zeros. Shrink has to find
    // that from the data and drop the grain, leaving two of the three.
    ASSERT_EQ(DiskLib_Write(disk.get(), 14 * 128, 128, image.data()), DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_Shrink(disk.get()), DISKLIB_SUCCESS);
    disk.reset();
    EXPECT_EQ(FileSize("d.vuvu"), empty + 2 * 65536);
    EXPECT_TRUE(Holds("d.vuvu", image));
    EXPECT_EQ(DiskLib_Shrink(Open("d.vuvu", kReadOnly).get()), DISKLIB_RDONLY);
    EXPECT_EQ(DiskLib_Defragment(Open("d.vuvu", kReadOnly).get()), DISKLIB_RDONLY);
}

// Rekeying the top locks out its former users, while base can still be opened with the old ring
// once its descriptor is plain again.
TEST_F(Jobs, NewUsersReplaceTheOldOnes) {
    UseKey();
    MakeChain();
    const KeySafeUserRing old = ring_;
    const KeySafeUserRing fresh = NewRing();
    EXPECT_EQ(DiskLib_Rekey(Open("top.vuvu", OPEN_LOCK).get(), fresh), DISKLIB_PARTIALCHAIN);
    EXPECT_EQ(DiskLib_Rekey(Open("top.vuvu").get(), {}), DISKLIB_NOKEY);
    EXPECT_EQ(DiskLib_Rekey(Open("top.vuvu").get(), fresh), DISKLIB_SUCCESS);
    EXPECT_EQ(OpenResult("top.vuvu"), DISKLIB_NEEDKEY);
    ring_ = fresh;
    EXPECT_TRUE(Holds("top.vuvu", top_));  // its safe has the keys of its parents too

    // Re-encrypting covers the descriptors of the parents too, so they have to be writable.
    EXPECT_EQ(DiskLib_ReencryptDescriptor(Open("top.vuvu").get(), &ring_), DISKLIB_RDONLY);
    EXPECT_EQ(DiskLib_ReencryptDescriptor(Open("top.vuvu", kAllWritable).get(), &ring_),
              DISKLIB_SUCCESS);
    EXPECT_THAT(ReadFile("base.vuvu"), Not(HasSubstr("createType")));
    Scribble("top.vuvu", &top_, 4);
    EXPECT_TRUE(Holds("top.vuvu", top_));
    ring_ = old;
    // With its descriptor encrypted for the new ring, base does not even open without I/O for the
    // old one.
    EXPECT_EQ(OpenResult("base.vuvu", OPEN_NOIO), DISKLIB_NEEDKEY);
    ring_ = fresh;
    // A null ring turns the descriptor back into plain text. The data keys of base were not
    // rekeyed, so the old ring can read the data again.
    EXPECT_EQ(DiskLib_ReencryptDescriptor(Open("base.vuvu", OPEN_NOIO).get(), nullptr),
              DISKLIB_SUCCESS);
    ring_ = old;
    EXPECT_TRUE(Holds("base.vuvu", base_));
}

// Takes a change ID before the first write and asks for the changes since then after each job. The
// history has to pass from parent to child, back down in a combine, and on through clone, rename
// and grow.
TEST_F(Jobs, ChangeHistoryFollowsTheDiskThroughEveryJob) {
    Create("base.vuvu", DiskLibMonolithicSparse{});
    TestDisk disk = Open("base.vuvu");
    DiskLibChangeId id;
    EXPECT_EQ(DiskLib_BlockTrackGetInfo(disk.get(), &id),
              DiskLib_MakeErrorFromChangeTracker(CHANGETRACK_NOTRACKING));
    ASSERT_EQ(DiskLib_BlockTrackActivate(disk.get(), 128), DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_BlockTrackActivate(disk.get()),
              DiskLib_MakeErrorFromChangeTracker(CHANGETRACK_ALREADYTRACKING));
    ASSERT_EQ(DiskLib_BlockTrackFlush(disk.get()), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_BlockTrackGetInfo(disk.get(), &id), DISKLIB_SUCCESS);

    // A child that fails leaves the tracking on; one that succeeds gets what is only in memory.
    ASSERT_EQ(DiskLib_Write(disk.get(), 0, 1, sector_), DISKLIB_SUCCESS);
    EXPECT_NE(DiskLib_CreateChild(disk.get(), {.path = Path("no/child.vuvu")}), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_Write(disk.get(), 256, 1, sector_), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_CreateChild(disk.get(), {.path = Path("child.vuvu")}), DISKLIB_SUCCESS);
    disk.reset();
    ASSERT_EQ(DiskLib_Write(Open("child.vuvu").get(), 512, 1, sector_), DISKLIB_SUCCESS);
    // The tracker counts in blocks of 128 sectors, so the single sectors written at 0, 256 and 512
    // each mark a whole block. The first two writes went to the base and the third to the child.
    const std::vector<ChangeTrackerArea> expected = {{0, 128}, {256, 128}, {512, 128}};
    EXPECT_EQ(ChangesSince("child.vuvu", id), expected);

    ASSERT_EQ(DiskLib_Combine(Open("child.vuvu", kAllWritable).get(), 0, 2), DISKLIB_SUCCESS);
    EXPECT_EQ(ChangesSince("base.vuvu", id), expected);
    ASSERT_EQ(DiskLib_Clone(Open("base.vuvu", kReadOnly).get(), {.path = Path("clone.vuvu")}),
              DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_Rename(Path("clone.vuvu"), Path("moved.vuvu"), nullptr), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_Grow(Path("moved.vuvu"), nullptr, 2 * kCapacity), DISKLIB_SUCCESS);
    // A superset is asked for, as growing may add areas of its own to the three.
    EXPECT_THAT(ChangesSince("moved.vuvu", id), testing::IsSupersetOf(expected));

    disk = Open("moved.vuvu");
    DiskLibTrackSession session;
    DiskLibChangeInfo info;
    ASSERT_EQ(DiskLib_BlockTrackStartSession(disk.get(), &session), DISKLIB_SUCCESS);
    // Each query must report one block, 128 sectors, and not 256 the second time: the session
    // moves on with every query. Sector 3000 also lies beyond the original 2048, so the grown part
    // is shown to be tracked.
    for (const uint64_t sector : {3000, 100}) {
        ASSERT_EQ(DiskLib_Write(disk.get(), sector, 1, sector_), DISKLIB_SUCCESS);
        ASSERT_EQ(DiskLib_BlockTrackQuerySession(disk.get(), &session, &info), DISKLIB_SUCCESS);
        EXPECT_EQ(info.ChangedSectors(), 128u);
    }
    EXPECT_EQ(DiskLib_BlockTrackEndSession(disk.get(), session), DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_BlockTrackReset(disk.get()), DISKLIB_SUCCESS);
    // A reset starts a new history, in which the ID taken at the beginning means nothing.
    EXPECT_EQ(DiskLib_BlockTrackQueryChanges(disk.get(), id, &info),
              DiskLib_MakeErrorFromChangeTracker(CHANGETRACK_INVALIDUUID));
    EXPECT_EQ(DiskLib_BlockTrackDeactivate(disk.get()), DISKLIB_SUCCESS);
    EXPECT_THAT(Files(), Not(testing::Contains("moved-ctk.vuvu")));
    EXPECT_THAT(ReadFile("moved.vuvu"), Not(HasSubstr("changeTrackPath")));
}

TEST_F(Jobs, WhatThisHostLacksIsRefusedWithoutAChange) {
    Create("d.vuvu", DiskLibMonolithicFlat{});
    Create("filtered.vuvu", DiskLibMonolithicFlat{});
    ASSERT_EQ(DiskLib_DBSet(Open("filtered.vuvu").get(), "KMFilters", "cache"), DISKLIB_SUCCESS);
    const Snapshot before = TakeSnapshot();
    EXPECT_EQ(OpenResult("filtered.vuvu"), DISKLIB_INVAL);
    // Opening without filters gets past the refusal above, so that loading them can be tried by
    // itself.
    EXPECT_EQ(DiskLib_ForceLoadFilters(Open("filtered.vuvu", kReadWrite | OPEN_NOFILTERS).get()),
              DISKLIB_INVAL);
    TestDisk disk = Open("d.vuvu");
    std::string id;
    EXPECT_EQ(DiskLib_VDFMFilterAttach(disk.get(), "rmwfilter"), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_SidecarCreate(disk.get(), "key"), DISKLIB_INVAL);
    EXPECT_EQ(
        DiskLib_CreateChild(disk.get(), {.path = Path("c.vuvu"), .flags = DISKLIB_CREATE_NATIVE}),
        DISKLIB_UNSUPPORTEDFEATURE);
    EXPECT_EQ(DiskLib_RevertChild(disk.get(), Open("filtered.vuvu", OPEN_NOIO).get()),
              DISKLIB_NOTSUPPORTED);
    // The code is taken out before comparing, as the error can carry more than that.
    EXPECT_EQ(DiskLib_ErrorCode(
                  DiskLib_ChangePolicy(disk.get(), "<a><namespace>IOFILTERS</namespace>", nullptr)),
              DISKLIB_FILTLIB);
    EXPECT_EQ(DiskLib_GetObjectIdByFilename(Path("d.vuvu"), nullptr, &id), DISKLIB_INVALIDDISK);
    // Starting at sector 1, a full capacity of sectors ends one past the last.
    EXPECT_EQ(DiskLib_Unmap(disk.get(), 1, kCapacity), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_GetObjectId(disk.get(), &id), DISKLIB_SUCCESS);
    EXPECT_EQ(id, Path("d-flat.vuvu"));
    disk.reset();
    EXPECT_TRUE(TakeSnapshot() == before);
}

// Fakes the entries of native children with no such support underneath: c is a child of b, and b a
// child of a. Moving c to a has to make up for the link left out.
TEST_F(Jobs, NativeChildOfAnotherHostCanBeReparented) {
    for (const char* name : {"a.vuvu", "b.vuvu", "c.vuvu"}) {
        Create(name, DiskLibMonolithicFlat{});
    }
    const DiskLibDBEntry b[] = {{"nativeParentHint", "a.vuvu"},
                                {"nativeParentCID", "00000001"},
                                {"nativeDeltaBytes", "20"}};
    const DiskLibDBEntry c[] = {
        {"nativeParentHint", "b.vuvu"}, {"nativeParentCID", "00000002"}, {"nativeDeltaBytes", "3"}};
    ASSERT_EQ(DiskLibDBEntriesSet(Open("b.vuvu").get(), b), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLibDBEntriesSet(Open("c.vuvu").get(), c), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_Reparent(Path("c.vuvu"), Path("a.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_THAT(
        (std::vector{Entry("c.vuvu", "nativeParentHint"), Entry("c.vuvu", "nativeParentCID"),
                     Entry("c.vuvu", "nativeDeltaBytes")}),
        ElementsAre("a.vuvu", "fffffffe", "23"));
    EXPECT_EQ(DiskLib_RefreshDeltaBytes(Path("c.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_EQ(Entry("c.vuvu", "nativeDeltaBytesIsEstimate"), "no");
    EXPECT_EQ(DiskLib_RemoveNativeParent(Path("c.vuvu"), nullptr, DiskLibDelta::Keep),
              DISKLIB_SUCCESS);
    // The first call took the parent away, so there is nothing left to remove.
    EXPECT_EQ(DiskLib_RemoveNativeParent(Path("c.vuvu"), nullptr, DiskLibDelta::Keep),
              DISKLIB_INVAL);
}

}  // namespace
