// Conversions keep every sector, the chain around the link, and the disk itself when they fail.
#include "lib/disklib/convert/diskConvert.h"

#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/testing/testDisks.h"

namespace {

// Runs conversions on real disks in a test directory and compares the file names and the sectors
// with what should be there. A DiskImage holds the expected contents: Scribble takes it along with
// each write, and Holds compares it with what the disk reads. Prepare leaves the waiting copy in
// conversion_, and Commit uses it up, so whatever a test does between the two calls happens while
// the copy waits.
class ConvertTest : public DiskTest {
  protected:
    DiskLibError Prepare(const std::string& name, const DiskLibLayout& layout,
                         DiskLibProgressCallback progress = {}) {
        return DiskLib_Convert(Path(name), &ring_,
                               {.layout = layout, .adapterType = DISKLIB_ADAPTER_IDE}, progress,
                               &conversion_);
    }
    // The move leaves conversion_ null even when the commit fails, so a test can go straight on to
    // its next Prepare.
    DiskLibError Commit() { return DiskLib_ConvertCommit(std::move(conversion_)); }

    // The handle is a temporary that closes with the statement, so no open disk stands in the way
    // of a later conversion.
    DiskLibInfo Info(const std::string& name) {
        DiskLibInfo info;
        EXPECT_EQ(DiskLib_GetInfo(Open(name, kReadOnly).get(), &info), DISKLIB_SUCCESS);
        return info;
    }

    using Names = std::set<std::string>;
    std::unique_ptr<DiskLibConversion> conversion_;
};

TEST_F(ConvertTest, BaseGoesThroughTheFormatsUnderItsChild) {
    DiskImage base;
    Create("d.vuvu", DiskLibMonolithicSparse{});
    Scribble("d.vuvu", &base, 1);
    ASSERT_EQ(DiskLib_DBSet(Open("d.vuvu").get(), "uuid", DiskLib_GenerateUUID()), DISKLIB_SUCCESS);
    CreateChild("d.vuvu", "c.vuvu");
    // The child reads its parent wherever it has not been written itself, so its image starts as a
    // copy of the base's.
    DiskImage child = base;
    Scribble("c.vuvu", &child, 2);
    const auto uuid = [&] {
        std::optional<std::string> value;
        EXPECT_EQ(DiskLib_DBGetStrict(Open("d.vuvu", kReadOnly).get(), "uuid", &value),
                  DISKLIB_SUCCESS);
        return value;
    };
    const std::optional<std::string> identity = uuid();

    // Each step converts what the step before has left. Flat comes twice because old and new data
    // file then want the same name, d-flat.vuvu. The custom extent keeps the name it got at the
    // temporary path.
    const std::pair<DiskLibLayout, Names> steps[] = {
        {DiskLibMonolithicFlat{}, {"d-flat.vuvu"}},
        {DiskLibMonolithicFlat{}, {"d-flat.vuvu"}},
        {DiskLibSplitSparse{}, {"d-s001.vuvu"}},
        {DiskLibStreamOptimized{}, {}},
        {DiskLibSplitFlat{}, {"d-f001.vuvu"}},
        {DiskLibCustomLayout{{{.kind = EXTENT_FLAT, .length = kCapacity}}},
         {"d-c001.vuvu-converttmp"}},
    };
    for (auto [layout, files] : steps) {
        SCOPED_TRACE(DiskLib_CreateTypeName(DiskLib_LayoutCreateType(layout)));
        ASSERT_EQ(Prepare("d.vuvu", layout), DISKLIB_SUCCESS);
        ASSERT_EQ(Commit(), DISKLIB_SUCCESS);
        // The set is a copy of the table's entry, completed here by the descriptor and the child.
        // As the comparison is exact, a leftover of the conversion fails the test too.
        files.insert({"d.vuvu", "c.vuvu"});
        EXPECT_EQ(Files(), files);
        EXPECT_EQ(Info("d.vuvu").createType, DiskLib_LayoutCreateType(layout));
        EXPECT_EQ(uuid(), identity);
        // Reading through the child also shows that the base still has the content id that the
        // child has recorded.
        EXPECT_TRUE(Holds("c.vuvu", child));
    }
}

TEST_F(ConvertTest, ExtentsInUseAreNotTakenForLeftovers) {
    DiskImage image;
    Create("d.vuvu-converttmp", DiskLibMonolithicFlat{});
    Scribble("d.vuvu-converttmp", &image, 1);
    // Only the descriptor is renamed. It goes on naming a data file whose name was made from the
    // temporary path, just where the new copy would put its own. Prepare has to refuse instead of
    // clearing that file away, since it holds the disk's data.
    ASSERT_EQ(rename(Path("d.vuvu-converttmp").c_str(), Path("d.vuvu").c_str()), 0);
    EXPECT_EQ(Prepare("d.vuvu", DiskLibMonolithicFlat{}), DISKLIB_FILEEXISTS);
    EXPECT_TRUE(Holds("d.vuvu", image));
}

TEST_F(ConvertTest, ACommitThatIsUnderWayIsNotUndone) {
    // An old disk with nothing at d.vuvu is what a commit leaves between its two renames, whether
    // it has crashed or is still running.
    Create("d.vuvu-convertold", DiskLibMonolithicSparse{});
    {
        // The lock on PATH-convert tells the two apart: while it is held, recovery fails with the
        // lock error. Once the scope has ended, the same call puts the old disk back.
        FileIODescriptor commit;
        commit.fileName = Path("d.vuvu-convert");
        ASSERT_EQ(FileIO_Lock(&commit, FIO_WRITE | FIO_LOCKFILE), FIO_SUCCESS);
        EXPECT_EQ(DiskLib_ConvertRecover(Path("d.vuvu"), nullptr),
                  DiskLib_MakeErrorFromFileIO(FIO_LOCK_FAILED));
    }
    EXPECT_EQ(DiskLib_ConvertRecover(Path("d.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_EQ(Files(), Names{"d.vuvu"});
}

TEST_F(ConvertTest, MiddleLinkKeepsParentAndChild) {
    // The base is filled with a byte other than zero, so that sectors wrongly left out of a larger
    // grain would read as something else.
    DiskImage image(kCapacity * DISKLIB_SECTOR_SIZE, 0x55);
    Create("d.vuvu", DiskLibMonolithicSparse{});
    ASSERT_EQ(DiskLib_Write(Open("d.vuvu").get(), 0, kCapacity, image.data()), DISKLIB_SUCCESS);
    CreateChild("d.vuvu", "m.vuvu");
    Scribble("m.vuvu", &image, 2, 3);
    CreateChild("m.vuvu", "t.vuvu");
    const std::string parent = ReadFile("d.vuvu");
    // Larger grains take in sectors of the parent.
    for (const DiskLibLayout& layout : {DiskLibLayout(DiskLibSplitSparse{.grainSize = 16}),
                                        DiskLibLayout(DiskLibMonolithicSparse{.grainSize = 512})}) {
        ASSERT_EQ(Prepare("m.vuvu", layout), DISKLIB_SUCCESS);
        ASSERT_EQ(Commit(), DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds("t.vuvu", image));
    }
    EXPECT_EQ(Files(), (Names{"d.vuvu", "m.vuvu", "t.vuvu"}));
    EXPECT_TRUE(ReadFile("d.vuvu") == parent);
    // A link with a parent must be able to leave sectors to it, which a flat layout can't.
    EXPECT_EQ(Prepare("m.vuvu", DiskLibMonolithicFlat{}), DISKLIB_INVAL);
}

TEST_F(ConvertTest, FailureLeavesOnlyTheDisk) {
    DiskImage image;
    Create("d.vuvu", DiskLibSplitSparse{});
    Scribble("d.vuvu", &image, 1);
    const Snapshot start = TakeSnapshot();
    // Each mishap strikes between Prepare and Commit. They share one disk and don't restore it in
    // between: the first also changes the image, and the last leaves its setting in the disk, so
    // it has to come last.
    const std::pair<const char*, std::function<void()>> mishaps[] = {
        {"written meanwhile", [&] { Scribble("d.vuvu", &image, 2); }},
        {"the copy is gone", [&] { Shell("rm *-converttmp"); }},
        {"a name is taken", [&] { WriteFile("d-flat.vuvu", "x"); }},
        {"not deletable",
         [&] {
             EXPECT_EQ(DiskLib_DBSet(Open("d.vuvu").get(), "deletable", "false"), DISKLIB_SUCCESS);
         }},
    };
    for (const auto& [name, mishap] : mishaps) {
        SCOPED_TRACE(name);
        ASSERT_EQ(Prepare("d.vuvu", DiskLibMonolithicFlat{}), DISKLIB_SUCCESS);
        mishap();
        EXPECT_TRUE(DiskLib_Failed(Commit()));
        // Takes away the file that the third mishap has put there, so that the list below is the
        // same for all of them.
        Shell("rm -f d-flat.vuvu");
        EXPECT_EQ(Files(), (Names{"d.vuvu", "d-s001.vuvu"}));
        EXPECT_TRUE(Holds("d.vuvu", image));
    }
    // The image still has the second Scribble in it and no longer fits the disk, so from here on
    // the snapshot is what counts.
    Restore(start);
    EXPECT_EQ(Prepare("d.vuvu", DiskLibMonolithicFlat{},
                      {[](void*, uint64_t, uint64_t) { return false; }}),
              DISKLIB_CANCELLED);
    EXPECT_EQ(Prepare("d.vuvu", DiskLibFullDevice{}), DISKLIB_NOTSUPPORTED);
    ASSERT_EQ(Prepare("d.vuvu", DiskLibMonolithicFlat{}), DISKLIB_SUCCESS);
    // Dropping the conversion aborts it, which must delete the copy and nothing else.
    conversion_.reset();
    EXPECT_TRUE(TakeSnapshot() == start);
}

TEST_F(ConvertTest, TakesUpWhatACrashLeft) {
    DiskImage image;
    Create("d.vuvu", DiskLibSplitSparse{});
    Scribble("d.vuvu", &image, 1);
    ASSERT_EQ(Prepare("d.vuvu", DiskLibMonolithicFlat{}), DISKLIB_SUCCESS);
    // Does the first rename of a commit by hand and stops there. The snapshot is taken while the
    // copy still exists, because the reset deletes it; Restore then brings back both disks, as a
    // crash would leave them. The next Prepare has to recover the old disk and get past the stale
    // copy.
    ASSERT_EQ(DiskLib_Rename(Path("d.vuvu"), Path("d.vuvu-convertold"), nullptr), DISKLIB_SUCCESS);
    const Snapshot crashed = TakeSnapshot();
    conversion_.reset();
    Restore(crashed);
    ASSERT_EQ(Prepare("d.vuvu", DiskLibMonolithicSparse{}), DISKLIB_SUCCESS);
    ASSERT_EQ(Commit(), DISKLIB_SUCCESS);
    EXPECT_EQ(Files(), Names{"d.vuvu"});
    EXPECT_TRUE(Holds("d.vuvu", image));
}

TEST_F(ConvertTest, ReencryptionChangesTheKeysOfAChain) {
    for (const DiskLibLayout& layout :
         {DiskLibLayout(DiskLibMonolithicFlat{}), DiskLibLayout(DiskLibSplitSparse{})}) {
        Restore({});
        ring_ = {};
        DiskImage image;
        Create("d.vuvu", layout);
        Scribble("d.vuvu", &image, 1);
        // The first round encrypts a plain disk, the second replaces the keys of an encrypted one.
        // ring_ changes only after the failed open, which shows that the former ring is of no more
        // use.
        for (int round = 0; round < 2; round++) {
            const DiskLibCreateCryptoParam crypto = {.enabled = true, .keyRing = NewRing()};
            ASSERT_EQ(
                DiskLib_ReencryptStart(Path("d.vuvu"), &ring_, crypto, nullptr, {}, &conversion_),
                DISKLIB_SUCCESS);
            ASSERT_EQ(Commit(), DISKLIB_SUCCESS);
            EXPECT_TRUE(DiskLib_Failed(OpenResult("d.vuvu")));
            ring_ = crypto.keyRing;
            EXPECT_TRUE(Holds("d.vuvu", image));
        }
        EXPECT_EQ(Info("d.vuvu").createType, DiskLib_LayoutCreateType(layout));

        CreateChild("d.vuvu", "c.vuvu");
        Scribble("c.vuvu", &image, 2);
        // The ring stays the same here, so a new key id shows that the data key itself was
        // replaced.
        const uint32_t keyId = Info("c.vuvu").keyID;
        ASSERT_EQ(
            DiskLib_ReencryptStart(Path("c.vuvu"), &ring_, {.enabled = true, .keyRing = ring_},
                                   nullptr, {}, &conversion_),
            DISKLIB_SUCCESS);
        ASSERT_EQ(Commit(), DISKLIB_SUCCESS);
        EXPECT_NE(Info("c.vuvu").keyID, keyId);
        EXPECT_TRUE(Holds("c.vuvu", image));
    }
}

TEST_F(ConvertTest, MigratesALegacySparseChain) {
    DiskImage image;
    Create("d.vuvu", DiskLibLegacySparse{}, 4 * 1008);
    Scribble("d.vuvu", &image, 1);
    CreateChild("d.vuvu", "d.vuvu.REDO");
    Scribble("d.vuvu.REDO", &image, 2);
    // The base goes first, so after the first round a legacy child stands on a base of the current
    // format, and the chain must still read the same.
    for (const char* name : {"d.vuvu", "d.vuvu.REDO"}) {
        ASSERT_EQ(DiskLib_Migrate(Path(name), nullptr), DISKLIB_SUCCESS);
        EXPECT_EQ(Info(name).topCreateType, DISKLIB_TYPE_SPLIT_SPARSE);
        EXPECT_TRUE(Holds("d.vuvu.REDO", image));
    }
    const Snapshot migrated = TakeSnapshot();
    EXPECT_EQ(DiskLib_Migrate(Path("d.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_TRUE(TakeSnapshot() == migrated);
}

TEST_F(ConvertTest, LegacyPlainKeepsItsDataFiles) {
    WriteFile("a b.dat", std::string(100 * DISKLIB_SECTOR_SIZE, '\0'));
    WriteFile("c.dat", std::string(50 * DISKLIB_SECTOR_SIZE, '\0'));
    // The two files join into one disk of 150 sectors: the first holds sectors 0 to 99, the second
    // 100 to 149. The quoted name has a space in it, which the new descriptor has to carry over.
    WriteFile("d.pln",
              "#vm|VERSION 2\nDRIVETYPE scsi\nACCESS \"a b.dat\" 0 100\nACCESS c.dat 100 50\n");
    DiskImage image;
    Scribble("d.pln", &image, 1);
    ASSERT_EQ(DiskLib_Migrate(Path("d.pln"), nullptr), DISKLIB_SUCCESS);
    EXPECT_EQ(Files(), (Names{"a b.dat", "c.dat", "d.pln"}));
    EXPECT_EQ(Info("d.pln").createType, DISKLIB_TYPE_SPLIT_FLAT);
    EXPECT_NE(ReadFile("d.pln").find("buslogic"), std::string::npos);
    EXPECT_TRUE(Holds("d.pln", image));
}

}  // namespace
