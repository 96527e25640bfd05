// Digests of real disks, and their way through the library's jobs.
#include "lib/disklib/changes/diskDigest.h"

#include <gmock/gmock.h>

#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/jobs/grow.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/jobs/reparent.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/disklib/testing/testDisks.h"

using testing::ElementsAre;

namespace {

// The image is 3 MiB, since sector 8 is where the second 4096-byte block starts and a sector is
// therefore 512 bytes.
constexpr uint64_t kSectors = 6144;  // three regions
// One region takes 1 << 20 bytes, or 2048 sectors, so the 6144 sectors above fill three regions
// exactly.
constexpr DigestOptions kOptions = {.journalCoverage = 1 << 20};

// Pairs the disks with a picture of what they must contain. Every Scribble is given image_ along
// with the disk, so Holds can later tell whether a job has changed what a reader sees, while State
// tells what became of the digest.
class DiskDigest : public DiskTest {
  protected:
    void MakeBase(const DiskLibLayout& layout = DiskLibMonolithicSparse{}) {
        Create("base.vuvu", layout, kSectors);
        Scribble("base.vuvu", &image_, 1);
    }
    DiskLibError Enable(const std::string& name, const DigestOptions& options = kOptions) {
        return DiskLib_DigestEnableWithOptions(Path(name), &ring_, options);
    }
    DiskLibError Recompute(const std::string& name) {
        return DiskLib_DigestRecompute(Path(name), nullptr, DiskLibDigestRecompute::Missing);
    }
    // "none", "incomplete", "wrong" or "complete".
    std::string State(const std::string& name) {
        // Has no value until the call below sets it, so the answer INVAL must leave before it is
        // read.
        bool needed;
        if (DiskLib_DigestNeedRecompute(Path(name), nullptr, &needed) == DISKLIB_INVAL) {
            return "none";
        }
        std::vector<DigestMismatch> mismatches;
        // An EXPECT, because the ASSERT macros return without a value and cannot stand in a
        // function that returns a string.
        EXPECT_EQ(DiskLib_DigestCheck(Path(name), nullptr, {}, &mismatches), DISKLIB_SUCCESS);
        // A mismatch outweighs a missing hash. "incomplete" therefore also promises that the
        // hashes which are there agree with the data.
        return !mismatches.empty() ? "wrong" : needed ? "incomplete" : "complete";
    }

    // Must be as long as the disk; a test that grows the disk has to resize it too.
    DiskImage image_ = DiskImage(kSectors * DISKLIB_SECTOR_SIZE);
};

TEST_F(DiskDigest, GivesTheHashOfABlockUntilTheDiskIsWritten) {
    // A flat layout keeps the block at its own offset in base-flat.vuvu, where dd can read it
    // without the library.
    MakeBase(DiskLibMonolithicFlat{});
    // The plain call is refused for this disk, and DiskLib_ErrorCode reduces the answer to its
    // main code. The next call has to succeed on the same disk, so the refusal must leave nothing
    // behind that is in its way.
    EXPECT_EQ(DiskLib_ErrorCode(DiskLib_DigestEnable(Path("base.vuvu"), nullptr)), DISKLIB_DIGEST);
    ASSERT_EQ(Enable("base.vuvu"), DISKLIB_SUCCESS);
    TestDisk disk = Open("base.vuvu");
    // Sector 8 starts at byte 4096, the block that dd reads below with skip=1.
    uint64_t sector = 8;
    std::array<uint8_t, 20> hash;
    const std::unique_ptr<BitVector> found = BitVector_Alloc(1);
    ASSERT_EQ(DiskLib_DigestGetHashByOffset(disk.get(), {&sector, 1}, found.get(), hash),
              DISKLIB_SUCCESS);
    std::string text;
    for (const uint8_t byte : hash) {
        // High half first, as sha1sum prints it: 0xa5 becomes "a5".
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    }
    EXPECT_EQ(Shell("dd if=base-flat.vuvu bs=4096 skip=1 count=1 status=none | sha1sum"),
              text + "  -\n");

    Scribble(disk.get(), &image_, 2);
    // Closes the disk before State and Recompute open it again by name.
    disk.reset();
    // Not "wrong": the write has to withdraw the hashes of the blocks it changes, rather than
    // leave old ones in place.
    EXPECT_EQ(State("base.vuvu"), "incomplete");
    EXPECT_EQ(Recompute("base.vuvu"), DISKLIB_SUCCESS);
    EXPECT_EQ(State("base.vuvu"), "complete");
    EXPECT_TRUE(Holds("base.vuvu", image_));
}

// A process dies while it has the disk open. The next to open it may be a snapshot, for reading.
TEST_F(DiskDigest, OutlivesAProcessThatDies) {
    diskLibMiscOptions.locking = false;  // the files are copied as they are then
    const auto write = [&](const std::string& name, uint32_t seed) {
        for (int run = 0; run < 2; run++) {  // the second one updates the digest
            // The first run leaves the files as a dead process would, so the second must open them
            // with OPEN_REPAIR.
            TestDisk disk = Open(name, kReadWrite | OPEN_REPAIR);
            Scribble(disk.get(), &image_, seed + run);
            EXPECT_EQ(DiskLib_Sync(disk.get()), DISKLIB_SUCCESS);
            // Taken after the sync but before the close. The close may still tidy up the files,
            // and Restore then undoes that, which leaves what a killed process would have left.
            const Snapshot files = TakeSnapshot();
            disk.reset();
            Restore(files);
        }
    };
    const auto makeChild = [&](const std::string& parent, const std::string& name) {
        // The parent was last left by write, so it needs repair even though it is opened for
        // reading here.
        const TestDisk disk = Open(parent, kReadOnly | OPEN_REPAIR);
        DiskLibCreateParam param;
        // A failed ASSERT leaves just this lambda, and the test goes on after the call.
        ASSERT_EQ(DiskLib_InitChildCreateParam(disk.get(), Path(name), &param), DISKLIB_SUCCESS);
        ASSERT_EQ(DiskLib_CreateChild(disk.get(), param), DISKLIB_SUCCESS) << name;
    };
    MakeBase();
    ASSERT_EQ(Enable("base.vuvu"), DISKLIB_SUCCESS);
    write("base.vuvu", 2);
    makeChild("base.vuvu", "middle.vuvu");
    write("middle.vuvu", 3);
    makeChild("middle.vuvu", "top.vuvu");
    // Nothing was written to top.vuvu itself, so all of its data comes through the two repaired
    // parents.
    EXPECT_TRUE(Holds("top.vuvu", image_));
    EXPECT_EQ(Recompute("top.vuvu"), DISKLIB_SUCCESS);
    EXPECT_EQ(State("top.vuvu"), "complete");
}

TEST_F(DiskDigest, CoversAChainAndLeavesItOnlyByForce) {
    MakeBase();
    CreateChild("base.vuvu", "top.vuvu");
    Scribble("top.vuvu", &image_, 2);
    ASSERT_EQ(Enable("top.vuvu"), DISKLIB_SUCCESS);
    EXPECT_EQ(State("base.vuvu"), "complete");
    EXPECT_EQ(State("top.vuvu"), "complete");

    // Succeeds without effect: the child keeps its digest as long as its parent has one, unless
    // force is used.
    EXPECT_EQ(DiskLib_DigestDisable(Path("top.vuvu"), nullptr, DiskLibDigestForce::No),
              DISKLIB_SUCCESS);
    EXPECT_EQ(State("top.vuvu"), "complete");

    // The base's digest goes away under the child's, and comes back with another layout.
    EXPECT_EQ(DiskLib_DigestDisable(Path("base.vuvu"), nullptr, DiskLibDigestForce::No),
              DISKLIB_SUCCESS);
    // Names just the algorithm, so the coverage is the default and not that of kOptions.
    ASSERT_EQ(Enable("top.vuvu", {.algorithm = DIGEST_SHA256}), DISKLIB_SUCCESS);
    EXPECT_EQ(State("top.vuvu"), "complete");

    EXPECT_EQ(DiskLib_DigestDisable(Path("base.vuvu"), nullptr, DiskLibDigestForce::No),
              DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_DigestDisable(Path("top.vuvu"), nullptr, DiskLibDigestForce::Yes),
              DISKLIB_SUCCESS);
    // Both digest files are gone, and each sparse disk is a single file again.
    EXPECT_THAT(Files(), ElementsAre("base.vuvu", "top.vuvu"));
    EXPECT_TRUE(Holds("top.vuvu", image_));
}

TEST_F(DiskDigest, FollowsItsDiskThroughEveryJob) {
    MakeBase();
    ASSERT_EQ(Enable("base.vuvu"), DISKLIB_SUCCESS);
    CreateChild("base.vuvu", "top.vuvu");
    // A new child of a disk with a digest gets its own at once, and it is complete since the child
    // has no data yet.
    EXPECT_EQ(State("top.vuvu"), "complete");
    Scribble("top.vuvu", &image_, 2);
    EXPECT_EQ(State("top.vuvu"), "incomplete");
    ASSERT_EQ(Recompute("top.vuvu"), DISKLIB_SUCCESS);

    ASSERT_EQ(DiskLib_Rename(Path("base.vuvu"), Path("root.vuvu"), nullptr), DISKLIB_SUCCESS);
    // top.vuvu still names base.vuvu as its parent after the rename, so the link has to be set
    // anew before the chain can be opened.
    ASSERT_EQ(DiskLib_Reparent(Path("top.vuvu"), Path("root.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_EQ(State("top.vuvu"), "complete");
    {
        const TestDisk top = Open("top.vuvu", OPEN_LOCK);
        // release() gives up the parent's handle, so that TestDisk does not close a disk which now
        // belongs to the chain.
        ASSERT_EQ(DiskLib_Attach(Open("root.vuvu", kReadOnly).release(), top.get()),
                  DISKLIB_SUCCESS);
        ASSERT_EQ(DiskLib_Clone(top.get(),
                                {.path = Path("copy.vuvu"), .layout = DiskLibMonolithicFlat{}}),
                  DISKLIB_SUCCESS);
    }
    EXPECT_EQ(State("copy.vuvu"), "complete");

    {
        // Combining writes into the parent, which a chain would otherwise open for reading.
        const TestDisk top = Open("top.vuvu", kReadWrite | OPEN_NO_RDONLY_PARENTS);
        // Starts as a success, so a completion that never ran would show up below.
        DiskLibError answer = DISKLIB_SUCCESS;
        EXPECT_EQ(DiskLibCombine(top.get(), 0, 2, {},
                                 {.done =
                                      [](void* data, DiskLibError result) {
                                          *static_cast<DiskLibError*>(data) = result;
                                      },
                                  .clientData = &answer}),
                  DISKLIB_ASYNC);
        // The refusal arrives through the completion, and before the call returns. The blocking
        // form then does the same work.
        EXPECT_EQ(answer, DISKLIB_NOTSUPPORTED);
        ASSERT_EQ(DiskLib_Combine(top.get(), 0, 2), DISKLIB_SUCCESS);
    }
    ASSERT_EQ(DiskLib_Unlink(Path("top.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_EQ(State("root.vuvu"), "complete");

    // Both disks grow from 6144 to 98304 sectors, so the image is enlarged once, before the loop.
    image_.resize(16 * image_.size());
    for (const char* name : {"root.vuvu", "copy.vuvu"}) {
        ASSERT_EQ(DiskLib_Grow(Path(name), nullptr, 16 * kSectors, DiskLibGrowGeometry::Recompute),
                  DISKLIB_SUCCESS);
        // The added range has no hashes yet, while those of the old range must still be right.
        EXPECT_EQ(State(name), "incomplete");
        EXPECT_TRUE(Holds(name, image_));
    }
    EXPECT_THAT(Files(), ElementsAre("copy-digest.vuvu", "copy-flat.vuvu", "copy.vuvu",
                                     "root-digest.vuvu", "root.vuvu"));
}

TEST_F(DiskDigest, RefusalsChangeNothing) {
    MakeBase();
    ASSERT_EQ(Enable("base.vuvu"), DISKLIB_SUCCESS);
    Create("own.vuvu", DiskLibMonolithicSparse{});
    // This is the name that the digest of own.vuvu would take. The size is given because Scribble
    // writes a whole image_ to it.
    Create("own-digest.vuvu", DiskLibMonolithicSparse{}, kSectors);
    Scribble("own-digest.vuvu", &image_, 2);
    // Comes after the other disks, so that secret.vuvu alone is made with the key.
    UseKey();
    Create("secret.vuvu", DiskLibMonolithicSparse{});
    const Snapshot before = TakeSnapshot();

    // 12 << 20 and 6144 are not powers of two. 4 << 20 and 65536 both are, and come to 64 blocks
    // for each region. The disk already has a digest, yet bad options must still be refused.
    for (const DigestOptions& bad : {DigestOptions{.journalCoverage = 12 << 20},
                                     {.blockSize = 6144},
                                     {.journalCoverage = 4 << 20, .blockSize = 65536},
                                     {.algorithm = 3}}) {
        EXPECT_EQ(Enable("base.vuvu", bad), DISKLIB_INVAL);
    }
    EXPECT_EQ(Enable("secret.vuvu"), DISKLIB_NOTSUPPORTED);
    EXPECT_EQ(Enable("own.vuvu"), DISKLIB_FILEEXISTS) << "a disk with data has the digest's name";
    EXPECT_EQ(DiskLib_DigestDiskAttach(Path("base.vuvu"), Path("own.vuvu"), nullptr,
                                       DISKLIB_DIGEST_ATTACH),
              DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_DigestDiskAttach(Path("own.vuvu"), Path("own.vuvu"), nullptr,
                                       DISKLIB_DIGEST_ATTACH),
              DISKLIB_INVAL);
    // Compares the files themselves, so a refusal that had already written something would fail
    // here.
    EXPECT_TRUE(TakeSnapshot() == before);
}

TEST_F(DiskDigest, IsAttachedAgainAndADamagedOneDoesNotKeepTheDiskShut) {
    MakeBase();
    ASSERT_EQ(Enable("base.vuvu"), DISKLIB_SUCCESS);
    ASSERT_EQ(DiskLib_Rename(Path("base-digest.vuvu"), Path("kept.vuvu"), nullptr),
              DISKLIB_SUCCESS);
    // A digest that cannot be found must not stop the disk from being read.
    EXPECT_TRUE(Holds("base.vuvu", image_));
    EXPECT_EQ(State("base.vuvu"), "none");
    ASSERT_EQ(DiskLib_DigestDiskAttach(Path("base.vuvu"), Path("kept.vuvu"), nullptr,
                                       DISKLIB_DIGEST_ATTACH),
              DISKLIB_SUCCESS);
    EXPECT_EQ(State("base.vuvu"), "complete");
    EXPECT_EQ(DiskLib_DigestDiskAttach(Path("base.vuvu"), "", nullptr, DISKLIB_DIGEST_FORCE),
              DISKLIB_SUCCESS);
    EXPECT_EQ(State("base.vuvu"), "complete");
    // Leaves a link under the expected name, so the digest has to be found through it.
    Shell("mkdir drive; mv base-digest.vuvu drive; ln -s drive/base-digest.vuvu .");
    EXPECT_EQ(State("base.vuvu"), "complete");

    // Puts bytes in the digest's place that no open can accept as a disk.
    WriteFile("base-digest.vuvu", std::string(4096, '\xff'));
    const TestDisk disk = Open("base.vuvu");
    bool hasDigest;
    // The open of the disk itself succeeded; the damage is reported here, when the digest is asked
    // for.
    EXPECT_EQ(DiskLib_HasDigestAndOpened(disk.get(), &hasDigest), DISKLIB_INVAL);
    EXPECT_TRUE(Holds(disk.get(), image_));
}

}  // namespace
