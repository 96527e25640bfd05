// Flat, zero and sparse extents: against a model, through crashes and failing calls, and with
// damaged files.
#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/disklib/testing/extentModel.h"
#include "lib/file/file.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/containers/bitVector.h"
#include "lib/misc/testing/testDirectory.h"

// Hundreds of crashes would fill the screen.
void LogV(int, const char* format, va_list arguments) {
    if (getenv("QEV_TEST_LOG") != nullptr) {
        vfprintf(stderr, format, arguments);
    }
}

namespace {

using Bytes = RecordingStore::Bytes;
using Crash = RecordingStore::Crash;
using Event = RecordingStore::Event;

// Small grains and tables make a small disk cross every border. Its last grain is cut.
constexpr uint64_t kGrain = 8;
constexpr uint32_t kPerTable = 16;
// These 893 sectors make 112 grains in seven tables. The last grain, number 111, starts at 888 and
// has only 5 sectors.
constexpr uint64_t kCapacity = 7 * kPerTable * kGrain - 3;

std::shared_ptr<CryptoDataKey> NewKey() {
    const CryptoCipher* cipher;
    std::shared_ptr<CryptoDataKey> key;
    EXPECT_EQ(CryptoCipher_FromString("AES-256", &cipher), CryptoError::Success);
    EXPECT_EQ(CryptoDataKey_Generate(cipher, &key), CryptoError::Success);
    return key;
}

// The sizes fix the places the tests use. The descriptor takes sectors 1 and 2, the redundant
// directory 3, its seven tables 4 to 10, the directory 11 and its tables 12 to 18. The grains
// start at 24, the next multiple of 8.
DiskLibExtentCreateParam Plain() {
    return {.length = kCapacity, .grainSize = kGrain, .embeddedDescSize = 2};
}
DiskLibExtentCreateParam Compressed(bool stream) {
    DiskLibExtentCreateParam entry = Plain();
    entry.compressAlgorithm = COMPRESSION_DEFLATE;
    entry.streamOptimized = stream;
    return entry;
}
DiskLibExtentCreateParam Legacy(bool dynamicTables, uint32_t capacity = 9000) {
    return {.length = capacity,
            .grainSize = kGrain,
            .layout = SPARSE_LAYOUT_LEGACY,
            .legacy = LegacySparseCreateValues{.driveType = "scsi", .totalCapacity = capacity},
            .dynamicGrainTables = dynamicTables};
}
DiskLibExtentCreateParam Flat() {
    return {.kind = EXTENT_FLAT, .length = kCapacity, .allocType = DISKLIB_ALLOC_ZERO_PRE_ALLOCATE};
}

class ExtentTest : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(ObjLib_Init());
        store.emplace();
        // The options are global, so what one test has changed must not reach the next.
        diskLibMiscOptions = defaultDiskLibMiscOptions;
        diskLibMiscOptions.defaultGTEsPerGT = kPerTable;
        diskLibMiscOptions.gtCacheSizeKB = 0;
        diskLibMiscOptions.maxNumGrainsCoalesced = 3;
    }
    void TearDown() override {
        disk.extent.reset();
        store.reset();
        EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS);
    }

    // In the store, unless the entry has a path.
    void Create(DiskLibExtentCreateParam entry) {
        disk.extent.reset();
        store->objects.clear();
        if (entry.path.empty()) {
            entry.path = kName;
            entry.objParams.type = RecordingStore::Type();
        }
        disk.params.kind = entry.kind;
        ASSERT_EQ(DiskExtent_Create(&entry, disk.params.dataKey, disk.params.startSector, nullptr),
                  DISKLIB_SUCCESS);
        const std::string line = DiskExtent_CreateExtentLine(entry, "");
        // Drops the first word, the kind, and the newline: of `FLAT "a" 0` the part from the blank
        // on is kept, which is what opening the extent takes.
        disk.line = line.substr(line.find(' '), line.find('\n') - line.find(' '));
        store->Forget();
    }

    // Grain 10 + n lies at `kSlot0 + n * kGrain`, and all of them are in the first table.
    void CreateWithGrains(int count, DiskLibExtentCreateParam entry = Plain()) {
        Create(entry);
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        for (int i = 0; i < count; i++) {
            // Each grain carries its own number as its stamp, so a grain that is lost or swapped
            // with its neighbour shows up in a read.
            ASSERT_EQ(disk.Write((10 + i) * kGrain, kGrain, 10 + i), DISKLIB_SUCCESS);
        }
        ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
        store->Forget();
    }
    static constexpr uint32_t kRGD = 3, kGD = 11, kSlot0 = 24;
    // A directory takes one sector and its tables follow it. Entry 10 of the first redundant table
    // is at byte 4 * 512 + 40 = 2088, its twin in the main table at 12 * 512 + 40 = 6184.
    static constexpr size_t RGTE(int grain) { return (kRGD + 1) * 512 + grain * 4; }
    static constexpr size_t GTE(int grain) { return (kGD + 1) * 512 + grain * 4; }

    // Grains in no order, of which a third hold zeros.
    std::vector<Stamp> Scatter() {
        EXPECT_EQ(disk.Open(), DISKLIB_SUCCESS);
        for (uint64_t i = 0; i < 30; i++) {
            // Since 41 and 111 have no common factor, the 30 grains are all different: 0, 41, 82,
            // 12 and so on. Ten of them get zeros, so a shrink that drops those leaves 20.
            EXPECT_EQ(disk.Write(i * 41 % 111 * kGrain, kGrain, i % 3 == 1 ? 0 : 2 + i),
                      DISKLIB_SUCCESS);
        }
        EXPECT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
        return disk.ReadAll();
    }

    DiskLibError Shrink(bool hasParent, uint32_t mode) {
        std::unique_ptr<DiskExtentShrink> shrink;
        const DiskLibError error =
            DiskExtent_BeginShrink(disk.extent.get(), nullptr, hasParent, mode, "", &shrink);
        return DiskLib_Failed(error) ? error : DiskExtentShrink_Run(shrink.get());
    }

    void OpenAfterCrash() {
        // Demands a repair that gives up nothing, so use it only where no loss is allowed. An
        // ASSERT that fails in here leaves just this method; callers that must stop as well wrap
        // the call in ASSERT_NO_FATAL_FAILURE.
        disk.extent.reset();
        DiskCheckSummary summary;
        ASSERT_EQ(disk.Repair(&summary), DISKLIB_SUCCESS);
        ASSERT_FALSE(summary.RepairLosesData());
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    }

    Bytes& File() { return store->objects[kName]; }
    template <typename T>
    void Poke(size_t offset, T value) {
        StoreLittleEndian(&File().at(offset), value);
    }

    const std::string kName = RecordingStore::Uri("disk");
    std::optional<RecordingStore> store;
    TestDirectory directory;
    ExtentUnderTest disk;
};

// ---- The model ----------------------------------------------------------------------------------

struct ModelCase {
    const char* name;
    DiskLibExtentCreateParam entry;
    bool child = false;
    bool encrypted = false;
    uint32_t policy = DISKLIB_WRITE_NO_DELAY;
    bool redundant = true;
    bool zeroedGrains = false;
    const char* lineEnd = "";
};

class ExtentModelTest : public ExtentTest, public testing::WithParamInterface<ModelCase> {};

TEST_P(ExtentModelTest, KeepsWhatWasSynced) {
    const ModelCase& row = GetParam();
    diskLibMiscOptions.gtWritePolicy = diskLibMiscOptions.rgtWritePolicy = row.policy;
    diskLibMiscOptions.redundantGrainMetadata = row.redundant;
    disk.underneath = row.child ? kParentStamp : 0;
    disk.params.dataKey = row.encrypted ? NewKey() : nullptr;
    disk.params.startSector = row.entry.legacy ? 0 : 1000;
    const bool compressed = row.entry.compressAlgorithm != COMPRESSION_NONE;
    for (const bool held : {false, true}) {
        SCOPED_TRACE(held ? "completions in any order" : "completions in the call");
        Create(row.entry);
        disk.line += row.lineEnd;
        if (row.zeroedGrains) {
            Poke<uint32_t>(8, FLAG_NL_CHECK | FLAG_REDUNDANT_GT | FLAG_MAGIC_GTE);
        }
        store->holdsRequests = held;
        // Without --gtest_shuffle the factor is 0 and the seeds are 0 and 1, so a failure repeats
        // itself. With it they follow gtest's own random seed, and other orders are tried.
        store->random.seed(
            testing::UnitTest::GetInstance()->random_seed() * GTEST_FLAG_GET(shuffle) + held);
        ExtentModel model(&*store, &disk,
                          {.steps = 50,
                           .writeUnit = compressed ? kGrain : 0,
                           .failedSyncIsFinal = row.policy != DISKLIB_WRITE_NO_DELAY,
                           .repairMayLoseData = row.entry.legacy.has_value(),
                           .crashStride = row.entry.legacy || row.encrypted ? 5u : 1u});
        ASSERT_NO_FATAL_FAILURE(model.Run());
        model.CrashEverywhere(Crash::Process);
        // A grain that was lost reads as zeros, which is right where zeros were before, but for
        // what these decrypt to.
        if (row.child || (!row.encrypted && !compressed)) {
            model.CrashEverywhere(Crash::Power);
        }
    }
}

// gtest builds the tests' names from the rows' names, so these have to be unique and made of
// letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(
    Formats, ExtentModelTest,
    testing::Values(
        ModelCase{"flat", Flat()}, ModelCase{"flatEncrypted", Flat(), false, true},
        ModelCase{"sparse", Plain()}, ModelCase{"child", Plain(), true},
        ModelCase{"childEncrypted", Plain(), true, true},
        ModelCase{"delayed", Plain(), true, false, DISKLIB_WRITE_DELAY_TO_FLUSH},
        ModelCase{.name = "single", .entry = Plain(), .redundant = false},
        ModelCase{.name = "zeroed", .entry = Plain(), .child = true, .zeroedGrains = true},
        ModelCase{"compressed", Compressed(false), true},
        ModelCase{"streamEncrypted", Compressed(true), false, true},
        ModelCase{"legacy", Legacy(false)}, ModelCase{"legacyDynamic", Legacy(true), true},
        ModelCase{
            .name = "klfsSparse", .entry = Legacy(true), .child = true, .lineEnd = "klfsSparse"}),
    [](const auto& info) { return info.param.name; });

// ---- Files --------------------------------------------------------------------------------------

TEST_F(ExtentTest, ANewSparseFileHasItsLayout) {
    // 4194304 sectors in grains of 128 make 32768 grains, or 64 tables of 512 entries and 4
    // sectors. Behind the 20 sectors of descriptor come the redundant directory at 21, its tables
    // at 22 to 277, the directory at 278 and its tables up to 534. The next multiple of 128 is
    // 640, the file's length.
    diskLibMiscOptions.defaultGTEsPerGT = 512;
    Create({.length = 4194304, .embeddedDescSize = 20});
    ASSERT_EQ(File().size(), 640u * 512);
    const Bytes header = {'K', 'D',  'M',  'V',  1,    0, 0, 0, 3, 0, 0,    0, 0,  0, 0x40, 0, 0, 0,
                          0,   0,    128,  0,    0,    0, 0, 0, 0, 0, 1,    0, 0,  0, 0,    0, 0, 0,
                          20,  0,    0,    0,    0,    0, 0, 0, 0, 2, 0,    0, 21, 0, 0,    0, 0, 0,
                          0,   0,    0x16, 1,    0,    0, 0, 0, 0, 0, 0x80, 2, 0,  0, 0,    0, 0, 0,
                          0,   '\n', ' ',  '\r', '\n', 0, 0, 0};
    EXPECT_EQ(Bytes(File().begin(), File().begin() + 80), header);
    EXPECT_EQ(SparseGetGTE(&File()[21 * 512], 0), 22u);
    EXPECT_EQ(SparseGetGTE(&File()[278 * 512], 63), 279u + 63 * 4);
}

TEST_F(ExtentTest, AFileWhoseMetadataEndsOnAGrainOpens) {
    DiskLibExtentCreateParam entry = Plain();
    // With 7 sectors of descriptor the directories are at 8 and 16 and the last table is at sector
    // 23, so the grains begin at 24 with no gap before them. A check that insists on padding would
    // refuse such a file.
    entry.embeddedDescSize = 7;
    Create(entry);
    EXPECT_EQ(disk.Open(), DISKLIB_SUCCESS);
}

TEST_F(ExtentTest, TheMarkEnclosesGrainThenRedundantTableThenTable) {
    Create(Plain());
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(3, 1, 2), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
    std::vector<std::string> calls;
    for (const Event& event : store->history.events) {
        // Turns the recorded calls into words: a write at offset 0 is the header, whose byte 72 is
        // the unclean mark, and other writes are named by their sector.
        calls.push_back(event.kind == Event::Sync ? "sync"
                        : event.offset == 0       ? "mark " + std::to_string(event.data[72])
                                                  : std::to_string(event.offset / 512));
    }
    // The mark is synced before the grain at 24, the redundant table at 4 and the table at 12 are
    // written, and these are synced before it is taken back, so a crash in between finds the
    // header marked. The grain has no sync of its own here, as no parent's data lies underneath.
    EXPECT_THAT(calls,
                testing::ElementsAre("mark 1", "sync", "24", "4", "12", "sync", "mark 0", "sync"));
}

// The power cut has kept the header without the file's length, or data without the header.
TEST_F(ExtentTest, AKlfsSparseFileGrowsOnAfterAPowerCut) {
    constexpr size_t kFreeSector = 0x1C;
    Create(Legacy(true));
    disk.line += "klfsSparse";
    const uint32_t end = File().size() / 512;
    // The header now counts 1000 sectors that the file doesn't have. Opening must cope with that
    // without a repair.
    Poke(kFreeSector, end + 1000);
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);

    // As a table, this would name the first grain behind it over and over.
    const uint32_t grain = end + KLFS_SPARSE_GTES_PER_GT * sizeof(uint32_t) / DISKLIB_SECTOR_SIZE;
    // The opposite case: 100 sectors lie behind the used part, each word of them naming one grain,
    // while the header is put back to the old end. The write below has to cut them off before it
    // grows the file, or a power cut could show them as a table full of entries.
    File().resize((end + 100) * 512);
    for (size_t offset = end * 512; offset < File().size(); offset += sizeof end) {
        Poke(offset, grain);
    }
    Poke(kFreeSector, end);
    store->Forget();
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(0, kGrain, 2), DISKLIB_SUCCESS);
    disk.extent.reset();
    const RecordingStore::History past = store->history;
    for (size_t round = 0; round < 2 * past.events.size(); round++) {
        store->Replay(past, round % past.events.size(), Crash::Power);
        DiskCheckSummary summary;
        ASSERT_EQ(disk.Repair(&summary), DISKLIB_SUCCESS) << round;
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS) << round;
    }
}

// Its format has no numbers for more.
TEST_F(ExtentTest, AKlfsSparseFileGrowsToNoMoreThan2TB) {
    DiskLibExtentCreateParam entry = Legacy(true);
    entry.path = directory.Path("disk");
    if (!File_SupportsFileSize(entry.path, SectorsToBytes(SPARSE_MAX_SECTORS))) {
        GTEST_SKIP() << "the file system has no files of 2 TB";
    }
    Create(entry);
    disk.line += "klfsSparse";
    constexpr off_t kFreeSector = 0x1C;
    // Less than one growth step of 0x8000 sectors is left below the limit, so the growth has to
    // stop at 2 TB instead of taking a whole step.
    const uint32_t end = SPARSE_MAX_SECTORS - 1000;
    std::fstream(entry.path).seekp(kFreeSector).write(reinterpret_cast<const char*>(&end), 4);
    std::filesystem::resize_file(entry.path, SectorsToBytes(end));
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(0, kGrain, 2), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    EXPECT_EQ(disk.Read(0, kGrain), std::vector<Stamp>(kGrain, 2));
}

TEST_F(ExtentTest, APowerCutChangesNoSectorThatWasNotBeingWritten) {
    const ModelCase cases[] = {{"child", Plain(), true},
                               {"delayed", Plain(), true, false, DISKLIB_WRITE_DELAY_TO_FLUSH},
                               {"encrypted", Plain(), false, true},
                               {"compressed", Compressed(false), true}};
    for (const ModelCase& row : cases) {
        SCOPED_TRACE(row.name);
        diskLibMiscOptions.gtWritePolicy = diskLibMiscOptions.rgtWritePolicy = row.policy;
        disk.underneath = row.child ? kParentStamp : 0;
        disk.params.dataKey = row.encrypted ? NewKey() : nullptr;
        Create(row.entry);
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        // One sector of a grain that doesn't exist yet is written, so the extent has to fill the
        // other 7 from underneath. Those are read after each cut: they must show the parent's
        // stamp or zeros, whether the new grain has survived or not.
        ASSERT_EQ(disk.Write(kGrain - 1, 1, 3), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
        const RecordingStore::History past = store->history;
        // Twenty replays for each point, because a power cut may keep one or another of the writes
        // that weren't synced.
        for (size_t round = 0; round < 20 * past.events.size(); round++) {
            store->Replay(past, round % past.events.size(), Crash::Power);
            ASSERT_NO_FATAL_FAILURE(OpenAfterCrash());
            ASSERT_EQ(disk.Read(0, kGrain - 1), std::vector(kGrain - 1, disk.underneath));
        }
    }
}

// The host's disk fills up under two writes to one table, and the guest repeats the one that
// failed.
TEST_F(ExtentTest, AWriteThatIsRepeatedAfterAFailureStays) {
    store->holdsRequests = true;
    for (int round = 0; round < 600; round++) {
        Create(Plain());
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Write(2 * kGrain, kGrain, 2), DISKLIB_SUCCESS);
        store->FailCall(1 + round % 6, ENOSPC);
        ExtentUnderTest::Request writes[2];
        disk.Start(&writes[0], 0, kGrain, false, 4);
        disk.Start(&writes[1], kGrain, kGrain, false, 4);
        while (store->CompleteOne()) {
            if (store->HasFailed()) {
                // This flush comes while the other write may still be under way, and the call that
                // failed must not keep it from succeeding.
                ASSERT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
            }
        }
        // In a round that never reached the chosen call, the failure would otherwise hit the
        // writes below.
        store->FailCall(0, 0);
        ASSERT_EQ(disk.Write(0, 2 * kGrain, 6), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
        if (disk.Open() != DISKLIB_SUCCESS) {
            ASSERT_NO_FATAL_FAILURE(OpenAfterCrash());
        }
        ASSERT_EQ(disk.Read(0, 2 * kGrain), std::vector<Stamp>(2 * kGrain, 6)) << round;
    }
}

// A new grain has its own sync, which gets the host's only word about older data. The guest flushes
// before that has gone round.
TEST_F(ExtentTest, AFlushLearnsOfASyncThatHasJustFailed) {
    disk.underneath = kParentStamp;
    store->holdsRequests = true;
    for (int round = 0; round < 20; round++) {
        Create(Plain());
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Write(0, kGrain, 2), DISKLIB_SUCCESS);
        ExtentUnderTest::Request part;
        const size_t numEvents = store->history.events.size();
        disk.Start(&part, kGrain, 1, false, 4);
        // Whether the grain's data has reached the store inside Start decides which call is its
        // sync: the next one if it has, the one after that if not.
        const bool isWritten = store->history.events.size() != numEvents;
        store->FailCall(isWritten ? 1 : 2, EIO);
        while (!store->HasFailed()) {
            ASSERT_TRUE(store->CompleteOne());
        }
        // The request hasn't been told yet, as nothing has polled since the failure. The flush
        // must find out by itself, although its own sync may well succeed, since the host reports
        // a lost write only once.
        EXPECT_TRUE(DiskLib_Failed(DiskExtent_Sync(disk.extent.get())));
        EXPECT_TRUE(DiskLib_Failed(disk.Finish(&part)));
        static_cast<void>(disk.Close());
    }
}

// And the other way round: only the flush gets the host's word about the grain.
TEST_F(ExtentTest, AGrainLearnsOfAFlushThatHasJustFailed) {
    disk.underneath = kParentStamp;
    store->holdsRequests = true;
    for (int round = 0; round < 20; round++) {
        Create(Plain());
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Write(0, kGrain, 2), DISKLIB_SUCCESS);
        ExtentUnderTest::Request part;
        disk.Start(&part, kGrain, 1, false, 4);
        ASSERT_TRUE(store->CompleteOne());
        store->FailCall(1, EIO);
        // Runs inside the flush's sync. Polling there lets the new grain's request go on, and it
        // has to end with the flush's error without waiting for the flush to return.
        store->duringSync = [&] {
            while (DiskExtent_Poll(disk.extent.get())) {
            }
            EXPECT_TRUE(part.IsDone());  // also while the flush goes on
        };
        EXPECT_TRUE(DiskLib_Failed(DiskExtent_Sync(disk.extent.get())));
        EXPECT_TRUE(DiskLib_Failed(disk.Finish(&part)));
        static_cast<void>(disk.Close());
    }
}

// The host loses a table, and only then its write's completion goes round. When the guest has
// written the data again and flushed it, something must lead there.
TEST_F(ExtentTest, ATableThatIsLostBeforeItsCompletionIsWrittenAgain) {
    diskLibMiscOptions.redundantGrainMetadata = false;
    for (int round = 0; round < 20; round++) {
        Create(Plain());
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Write(0, kGrain, 2), DISKLIB_SUCCESS);
        ASSERT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
        store->holdsRequests = true;
        ExtentUnderTest::Request grain;
        disk.Start(&grain, kGrain, kGrain, false, 4);
        // From here on the grain is written and its table is on the way, with the completion not
        // yet seen. The failed sync then hits a table whose write still counts as unfinished.
        ASSERT_TRUE(store->CompleteOne());
        store->FailCall(1, EIO);
        EXPECT_TRUE(DiskLib_Failed(DiskExtent_Sync(disk.extent.get())));
        EXPECT_EQ(disk.Finish(&grain), DISKLIB_SUCCESS);
        store->holdsRequests = false;
        // The grain exists now, so this write changes no entry and gives no reason of its own to
        // write the table. It is written again only because SparseExtentWriteGT hands Wrote the
        // number of failures from before the table's write, which leaves the table in doubt.
        ASSERT_EQ(disk.Write(kGrain, kGrain, 4), DISKLIB_SUCCESS);
        ASSERT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
        const RecordingStore::History past = store->history;
        disk.extent.reset();
        store->Replay(past, past.events.size(), RecordingStore::Crash::Power);
        ASSERT_NO_FATAL_FAILURE(OpenAfterCrash());
        EXPECT_EQ(disk.Read(kGrain, kGrain), std::vector<Stamp>(kGrain, 4));
        ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
    }
}

// Requests may be writing any of it meanwhile.
TEST_F(ExtentTest, WhatAFailedSyncLeavesInDoubtIsMendedWithoutTouchingData) {
    Create(Plain());
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(0, kGrain, 2), DISKLIB_SUCCESS);
    store->FailCall(1, EIO);
    ASSERT_TRUE(DiskLib_Failed(DiskExtent_Sync(disk.extent.get())));
    store->Forget();
    ASSERT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
    int numWrites = 0;
    for (const RecordingStore::Event& event : store->history.events) {
        if (event.kind == RecordingStore::Event::Write) {
            // Whatever ends at or below sector 24 is metadata. A write beyond it would repeat
            // data, and could replace a newer state that a request has just sent.
            EXPECT_LE(event.offset + event.data.size(), SectorsToBytes(kSlot0));
            numWrites++;
        }
    }
    EXPECT_NE(numWrites, 0);
}

TEST_F(ExtentTest, AFileThatHasLostItsEndIsNotWritten) {
    for (const auto& entry : {Plain(), Compressed(false)}) {
        CreateWithGrains(2, entry);
        // Cuts the file where grain 11 begins, so that its entry leads to nothing while grain 10
        // stays whole.
        File().resize(SparseGetGTE(&File()[GTE(11)], 0) * 512);
        EXPECT_EQ(disk.Open(), DISKLIB_NEEDSREPAIR);
        EXPECT_EQ(store->history.events.size(), 0u);
        ASSERT_EQ(disk.Open(OPEN_RDONLY), DISKLIB_SUCCESS) << "the rest can be rescued";
        EXPECT_EQ(disk.Read(10 * kGrain, 1), std::vector<Stamp>{10});

        DiskCheckSummary summary;
        ASSERT_EQ(disk.Repair(&summary), DISKLIB_SUCCESS);
        EXPECT_TRUE(summary.mayLoseData);
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Write(12 * kGrain, kGrain, 12), DISKLIB_SUCCESS);
        // Sector 95 is the last of the lost grain and 96 the first of the new one. The lost grain
        // must read as zeros, and not as something that was written after the repair.
        EXPECT_EQ(disk.Read(12 * kGrain - 1, 2), (std::vector<Stamp>{0, 12}));
    }
}

TEST_F(ExtentTest, HostileHeadersAreRefusedAndLeftAlone) {
    // A row overwrites `width` bytes of the header at `offset`. Besides zeros and huge numbers
    // there are values that clash with the rest: a grain of 24 sectors is no power of two, an
    // overHead of 25 is no multiple of 8, and kGD puts the descriptor or the redundant directory
    // onto the directory.
    const struct {
        size_t offset;
        uint64_t value;
        size_t width;
        DiskLibError error = DISKLIB_NEEDSREPAIR;
        bool legacy = false;
    } cases[] = {
        {0, 0, 4, DISKLIB_INVALIDDISK},
        {4, 4, 4, DISKLIB_UNSUPPORTEDDISKVERSION},
        {4, 0x4000100000003, 8, DISKLIB_UNSUPPORTEDFEATURE},
        {12, 1ull << 60, 8},  // capacity
        {12, UINT32_MAX, 8},
        {20, 0, 8},  // grain
        {20, 4, 8},
        {20, 24, 8},
        {20, 1ull << 62, 8},
        {28, 0, 8},  // descriptor
        {28, kGD, 8},
        {36, UINT64_MAX, 8},
        {44, 0, 4},  // entries of a table
        {44, 1u << 31, 4},
        {48, 0, 8},  // directories
        {48, kGD, 8},
        {56, GD_AT_END, 8},
        {64, 0, 8},  // overHead
        {64, 25, 8},
        {64, 1 << 20, 8},
        {73, '\r', 1},
        {0x04, 0, 4, DISKLIB_NEEDSREPAIR, true},
        {0x10, 0, 4, DISKLIB_NEEDSREPAIR, true},
        {0x10, 256, 4, DISKLIB_NEEDSREPAIR, true},
        {0x14, 0, 4, DISKLIB_NEEDSREPAIR, true},
        {0x18, UINT32_MAX, 4, DISKLIB_NEEDSREPAIR, true},
        {0x684, UINT32_MAX, 4, DISKLIB_INVALIDDISK, true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.value << " at " << row.offset);
        CreateWithGrains(2, row.legacy ? Legacy(false) : Plain());
        memcpy(&File()[row.offset], &row.value, row.width);
        EXPECT_EQ(disk.Open(), row.error);
        EXPECT_EQ(disk.Open(OPEN_RDONLY), row.error);
        DiskCheckSummary summary;
        static_cast<void>(disk.Repair(&summary));
        EXPECT_EQ(store->history.events.size(), 0u);
    }
}

TEST_F(ExtentTest, NoDamagedByteOfTheMetadataEndsTheProcess) {
    for (const auto& entry : {Plain(), Compressed(true), Legacy(true, 900)}) {
        CreateWithGrains(3, entry);
        const RecordingStore::History sound = store->history;
        for (int round = 0; round < 400; round++) {
            store->Replay(sound, 0, Crash::Process);
            // Every second round hits the header and the others a sector drawn from the whole
            // file, within its first 80 bytes, where the header's fields and the first entries of
            // a table are.
            const size_t sector = round % 2 == 0 ? 0 : store->random() % (File().size() / 512);
            // Two thirds of the values are below 40. As the low byte of a sector number, such a
            // value often leads to a place that exists, and so gets past a mere test against the
            // file's end.
            File()[sector * 512 + store->random() % 80] =
                store->random() % 3 == 0 ? 0xFF : store->random() % 40;
            DiskCheckSummary summary;
            // With % 4 both kinds of damage come with and without a repair: rounds 0 and 1 repair,
            // 2 and 3 open the damaged file as it is.
            if (round % 4 < 2) {
                static_cast<void>(disk.Repair(&summary));
            }
            if (disk.Open() == DISKLIB_SUCCESS) {
                // A damaged capacity may be huge or 0, so the request is kept between 1 and 120
                // sectors. Its result doesn't matter; the process only has to live through it.
                const uint64_t sectors = std::min<uint64_t>(disk.extent->numSectors, 120);
                disk.Read(0, std::max<uint64_t>(sectors, 1));
                static_cast<void>(disk.Write(0, std::max<uint64_t>(sectors, 1), 2));
                static_cast<void>(disk.Close());
            }
        }
    }
}

TEST_F(ExtentTest, AnEntryIsNeverFollowedIntoTheMetadata) {
    CreateWithGrains(1);
    // Sector 2 belongs to the descriptor. The file was closed cleanly and opens, so the entry is
    // noticed only when it is used, and the write is refused before even the unclean mark is set.
    Poke<uint32_t>(GTE(10), 2);
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    EXPECT_EQ(disk.Write(10 * kGrain, 1, 2), DISKLIB_NEEDSREPAIR);
    EXPECT_EQ(store->history.events.size(), 0u);
}

// ---- The checker --------------------------------------------------------------------------------

TEST_F(ExtentTest, PairsOfEntriesAreResolvedOrRefused) {
    // The file's 40 sectors hold grain 10 at 24 and grain 11 at 32. So 800 lies behind the end,
    // and 25 isn't on a grain's border.
    constexpr uint32_t a = kSlot0, b = kSlot0 + kGrain, beyond = 800, crooked = a + 1;
    enum Verdict { Harmless, Lossy, Hopeless };
    // The same pair can be judged in two ways. An entry that stands in one copy only is what a
    // crash between the two writes leaves, so it is harmless in an unclean file, but counts as
    // loss in one that was closed. Two grains with an equal claim to one place are beyond repair,
    // and so are two crooked entries.
    const struct {
        const char* name;
        uint32_t gte, rgte;  // of grain 10, which was at `a`; grain 11 is at `b`
        bool unclean;
        Verdict verdict;
        Stamp after;
    } cases[] = {
        {"GZ", a, 0, true, Harmless, 10},
        {"GZ without a crash", a, 0, false, Lossy, 10},
        {"ZG", 0, a, true, Harmless, 10},
        {"orphan", 0, 0, true, Harmless, 0},
        {"orphan without a crash", 0, 0, false, Lossy, 0},
        {"EE", beyond, beyond, true, Harmless, 0},
        {"GX", a, crooked, true, Lossy, 10},
        {"EG", beyond, a, true, Lossy, 10},
        {"DG", b, a, true, Lossy, 10},
        {"DZ loses to DD", b, 0, true, Lossy, 0},
        {"DD against DD", b, b, true, Hopeless},
        {"XX", crooked, crooked, true, Hopeless},
        {"EE2", beyond, beyond + kGrain, true, Hopeless},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        CreateWithGrains(2);
        Poke(GTE(10), row.gte);
        Poke(RGTE(10), row.rgte);
        File()[72] = row.unclean;
        store->Forget();
        DiskCheckSummary summary;
        EXPECT_EQ(disk.Repair(&summary),
                  row.verdict == Hopeless ? DISKLIB_NEEDSREPAIR : DISKLIB_SUCCESS);
        EXPECT_EQ(summary.unrepairable  ? Hopeless
                  : summary.mayLoseData ? Lossy
                                        : Harmless,
                  row.verdict);
        const RecordingStore::History repair = store->history;
        if (row.verdict == Hopeless) {
            EXPECT_EQ(repair.events.size(), 0u);
            continue;
        }
        // Wherever the repair is cut short, the next one comes to the same end.
        for (size_t count = 0; count <= repair.events.size(); count++) {
            store->Replay(repair, count, Crash::Power);
            ASSERT_EQ(disk.Repair(&summary), DISKLIB_SUCCESS) << count;
            ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
            EXPECT_EQ(disk.Read(11 * kGrain - 1, 2), (std::vector<Stamp>{row.after, 11})) << count;
            EXPECT_EQ(disk.Close(), DISKLIB_SUCCESS);
            // Losing grain 10 leaves a hole at 24, and grain 11 moves into it, so the file ends at
            // sector 32; otherwise it keeps its 40.
            EXPECT_EQ(File().size(), (row.after != 0 ? b + kGrain : b) * 512);
        }
    }
}

TEST_F(ExtentTest, DamageOutsideTheTablesIsRepaired) {
    const struct {
        const char* name;
        bool legacy;
        std::function<void()> damage;
    } cases[] = {
        {"excess bytes", false, [&] { File().resize(File().size() + 700); }},
        {"directory", false, [&] { Poke<uint32_t>(kGD * 512, 5); }},
        {"compressed flag", false, [&] { Poke<uint64_t>(4, 0x1000300000003); }},
        {"legacy tail", true, [&] { File().resize(File().size() + 1024); }},
        {"legacy table", true, [&] { Poke<uint32_t>(4 * 512 + 4, 2); }},
        {"legacy entry", true, [&] { Poke<uint32_t>(5 * 512, 9999); }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        CreateWithGrains(2, row.legacy ? Legacy(true) : Plain());
        const Bytes sound = File();
        row.damage();
        EXPECT_EQ(disk.Open(), DISKLIB_NEEDSREPAIR);
        DiskCheckSummary summary;
        EXPECT_EQ(disk.Repair(&summary), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        EXPECT_EQ(disk.Close(), DISKLIB_SUCCESS);
        // What the repair needs is still in the rest of the file, so the result has to be the same
        // as before, byte for byte.
        EXPECT_TRUE(File() == sound);
    }
    CreateWithGrains(2, Legacy(true));
    // Entry 0 now names the same grain as entry 10. A legacy file has no second copy that could
    // tell which of them is right.
    Poke<uint32_t>(5 * 512, SparseGetGTE(&File()[5 * 512], 10));
    DiskCheckSummary summary;
    EXPECT_EQ(disk.Repair(&summary), DISKLIB_NEEDSREPAIR);
    EXPECT_TRUE(summary.unrepairable);
}

TEST_F(ExtentTest, RedundancyFollowsTheOptionThroughAnyCrash) {
    CreateWithGrains(2);
    for (const bool redundant : {false, true}) {
        diskLibMiscOptions.redundantGrainMetadata = redundant;
        store->Forget();
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        const std::vector<Stamp> contents = disk.ReadAll();
        ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
        const RecordingStore::History toggle = store->history;
        // A cut may leave the switch half done. The next opening has to finish it, since the
        // redundant entry of grain 10 must then be 0 or 24 according to the option, wherever the
        // cut was.
        for (size_t count = 0; count <= toggle.events.size(); count++) {
            store->Replay(toggle, count, Crash::Power);
            ASSERT_NO_FATAL_FAILURE(OpenAfterCrash());
            EXPECT_EQ(disk.ReadAll(), contents);
            ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
            EXPECT_EQ(SparseGetGTE(&File()[RGTE(10)], 0), redundant ? kSlot0 : 0) << count;
        }
    }
}

// ---- Compressed grains --------------------------------------------------------------------------

TEST_F(ExtentTest, AStreamIsZlibRecordsAndAMarker) {
    disk.params.startSector = 1000;
    Create(Compressed(true));
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(0, 2, 3), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(16, kGrain, 5), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(17, kGrain - 1, 4), DISKLIB_SUCCESS) << "the last record may change";
    EXPECT_EQ(disk.Write(2, 1, 4), DISKLIB_IOMGR) << "no other";
    ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);

    // Without a redundant copy the directory is in sector 3 and the first table in sector 4. Entry
    // 2 is the grain at sector 16.
    const size_t record = SparseGetGTE(&File()[4 * 512], 2) * 512;
    const auto size = LoadLittleEndian<uint32_t>(&File()[record + 8]);
    // A record begins with its sector number, counted on the disk and not in the extent, so 1000 +
    // 16. The size of the compressed data follows at byte 8.
    EXPECT_EQ(LoadLittleEndian<uint64_t>(&File()[record]), 1016u);
    // The record's 12 + size bytes are filled up to whole sectors: a size of 500 needs one and 501
    // needs two. The sector of zeros behind it is the marker that ends the stream.
    EXPECT_EQ(File().size(), record + (12 + size + 511) / 512 * 512 + 512);
    EXPECT_EQ(Bytes(File().end() - 512, File().end()), Bytes(512));

    // The footer takes the header's place.
    const Bytes header(File().begin(), File().begin() + 512);
    // The copy goes in before the last sector, since the marker has to stay at the end. Then the
    // directory's place in the header is overwritten, so that only the footer still knows it.
    File().insert(File().end() - 512, header.begin(), header.end());
    Poke(56, GD_AT_END);
    ASSERT_EQ(disk.Open(OPEN_RDONLY), DISKLIB_SUCCESS);
    EXPECT_EQ(disk.Read(15, 3), (std::vector<Stamp>{0, 5, 4}));
    // One flipped bit in the sector number, one in the size and one in the last byte, which
    // belongs to zlib's checksum. Each must make the read fail rather than return wrong data.
    for (const size_t offset : {record, record + 10, record + 12 + size - 1}) {
        File()[offset] ^= 1;
        EXPECT_EQ(disk.Read(16, kGrain).size(), 0u) << offset - record;
        File()[offset] ^= 1;
    }

    if (system("python3 -c 'import zlib' 2>/dev/null") != 0) {
        GTEST_SKIP() << "no Python to inflate the record with";
    }
    std::ofstream(directory.Path("stream"))
        .write(reinterpret_cast<char*>(&File()[record + 12]), size);
    // The grain has 8 * 512 = 4096 bytes, its first sector is stamped 5 and its second 4. If so,
    // the condition is false and Python exits with 0.
    const std::string script =
        "import sys, zlib; g = zlib.decompress(sys.stdin.buffer.read()); "
        "sys.exit(len(g) != 4096 or g[0] != 5 or g[512] != 4)";
    EXPECT_EQ(system(("python3 -c '" + script + "' < " + directory.Path("stream")).c_str()), 0);
}

// Its check would count the grains of that table thousands of times.
TEST_F(ExtentTest, AStreamThatNamesATableTwiceIsRefusedAfterACrash) {
    Create(Compressed(true));
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(0, kGrain, 1), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Write(kPerTable * kGrain, kGrain, 2), DISKLIB_SUCCESS);
    ASSERT_EQ(disk.Close(), DISKLIB_SUCCESS);
    Poke<uint8_t>(72, 1);
    const Bytes sound = File();
    DiskCheckSummary summary;
    EXPECT_EQ(disk.Repair(&summary), DISKLIB_SUCCESS);
    File() = sound;
    const size_t directory = LoadLittleEndian<uint64_t>(&File()[56]) * 512;
    Poke<uint32_t>(directory + 4, SparseGetGTE(&File()[directory], 0));
    static_cast<void>(disk.Repair(&summary));
    EXPECT_TRUE(summary.unrepairable);
}

// ---- Upkeep -------------------------------------------------------------------------------------

TEST_F(ExtentTest, AShrinkInPlaceLosesNothingWhereverItStops) {
    disk.params.dataKey = NewKey();
    Create(Plain());
    const std::vector<Stamp> contents = Scatter();
    store->Forget();
    const auto shrink = [&] { return Shrink(false, SHRINK_IN_PLACE); };
    ASSERT_EQ(shrink(), DISKLIB_SUCCESS);
    // Scatter left 20 grains with data, and 24 + 20 * 8 = 184 sectors. The ten grains of zeros are
    // gone.
    EXPECT_EQ(File().size(), (kSlot0 + 20 * kGrain) * 512);
    EXPECT_EQ(disk.ReadAll(), contents);
    const RecordingStore::History job = store->history;
    for (size_t count = 0; count <= job.events.size(); count++) {
        store->Replay(job, count, Crash::Power);
        ASSERT_NO_FATAL_FAILURE(OpenAfterCrash()) << count;
        ASSERT_EQ(disk.ReadAll(), contents) << count;
    }
    for (int call = 1;; call += 2) {
        store->Replay(job, 0, Crash::Process);
        OpenAfterCrash();
        store->FailCall(call, EIO, 1 + call % 4 * 3);
        const DiskLibError error = shrink();
        const bool hasFailed = store->HasFailed();
        store->FailCall(0, 0);
        if (!hasFailed) {
            break;
        }
        EXPECT_TRUE(DiskLib_Failed(error));
        ASSERT_EQ(disk.ReadAll(), contents) << call;
        // The first sync may still report the failure, and only the second has to succeed. After
        // that, the power cuts below may not cost anything.
        static_cast<void>(DiskExtent_Sync(disk.extent.get()));  // it tells of one that has failed
        ASSERT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
        const RecordingStore::History past = store->history;
        for (int draw = 0; draw < 10; draw++) {
            store->Replay(past, past.events.size(), Crash::Power);
            ASSERT_NO_FATAL_FAILURE(OpenAfterCrash()) << call;
            ASSERT_EQ(disk.ReadAll(), contents) << call;
        }
    }
}

TEST_F(ExtentTest, OnlyGrainsWhoseChunksAreAllUnusedAreDiscarded) {
    disk.params.startSector = 4;
    CreateWithGrains(3);
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    const auto unused = BitVector_AllocOrPanic(300);
    // Chunks have 4 sectors and count from the disk's start, 4 sectors before the extent. Grain 10
    // is at 84 to 91 there, chunks 21 and 22, and grain 11 at 92 to 99, chunks 23 and 24, of which
    // only the first is unused.
    BitVector_FillRange(unused.get(), 21, 3);  // grain 10, and the first half of grain 11
    DiskLibProgress cancelled(1, {});
    cancelled.cancelled = true;
    EXPECT_EQ(DiskExtent_InvalidateGrains(disk.extent.get(), 4, &cancelled, unused.get()),
              DISKLIB_CANCELLED);
    EXPECT_EQ(store->history.events.size(), 0u);
    ASSERT_EQ(DiskExtent_InvalidateGrains(disk.extent.get(), 4, nullptr, unused.get()),
              DISKLIB_SUCCESS);
    EXPECT_EQ(disk.Read(11 * kGrain - 1, 2), (std::vector<Stamp>{0, 11}));
    EXPECT_EQ(DiskExtent_GetAllocatedSectors(disk.extent.get()), 2 * kGrain);

    const auto allocated = BitVector_AllocOrPanic(32);
    // Of the 20 sectors from 80 on, 88 to 99 still have grains. They are 8 to 19 behind the start,
    // or 10 to 21 with the 2 added, and in chunks of 3 that gives bits 3 to 7.
    ASSERT_EQ(DiskExtent_GetAllocatedSectorChunks(disk.extent.get(), 3, 80, 20, 2, allocated.get()),
              DISKLIB_SUCCESS);
    EXPECT_EQ(allocated->words[0], 0b11111000u);
}

TEST_F(ExtentTest, ARewriteKeepsTheContentsAndOrdersTheGrains) {
    const struct {
        DiskLibExtentCreateParam entry;
        bool child;
        bool shrinks;
        // Scatter makes 30 grains, ten of them zeros. A shrink drops those, except in the legacy
        // file with a parent, whose data would show through in their place. Defragment keeps them
        // all.
        uint32_t grains;
    } cases[] = {{Plain(), false, true, 20},      {Plain(), true, true, 20},
                 {Plain(), true, false, 30},      {Compressed(true), false, true, 20},
                 {Legacy(true), false, true, 20}, {Legacy(false), true, true, 30}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        DiskLibExtentCreateParam entry = row.entry;
        entry.path = directory.Path(std::to_string(&row - cases));
        disk.underneath = row.child ? kParentStamp : 0;
        Create(entry);
        if (!entry.legacy) {
            // Byte 1024 is in sector 2, a part of the embedded descriptor, which the rewritten
            // file has to take over.
            std::fstream(entry.path).seekp(1024) << "descriptor";
        }
        std::filesystem::permissions(entry.path, std::filesystem::perms(0640));
        const std::vector<Stamp> contents = Scatter();
        ASSERT_EQ(row.shrinks ? Shrink(row.child, SHRINK_COPY)
                              : DiskExtent_Defragment(disk.extent.get(), nullptr, ""),
                  DISKLIB_SUCCESS);
        uint32_t fragmented, grains;
        EXPECT_EQ(DiskExtent_GetFragmentation(disk.extent.get(), &fragmented, &grains),
                  DISKLIB_SUCCESS);
        EXPECT_EQ(std::pair(fragmented, grains), std::pair(0u, row.grains));
        EXPECT_EQ(disk.ReadAll(), contents);
        EXPECT_EQ(disk.Close(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        EXPECT_EQ(disk.ReadAll(), contents);
        std::string text(10, ' ');
        std::ifstream(entry.path).seekg(1024).read(text.data(), 10);
        EXPECT_TRUE(text == "descriptor" || entry.legacy);
        EXPECT_EQ(std::filesystem::status(entry.path).permissions(), std::filesystem::perms(0640));
    }
}

TEST_F(ExtentTest, ARewriteLosesNothingWhicheverCallFails) {
    DiskLibExtentCreateParam entry = Plain();
    entry.path = directory.Path("disk");
    CreateWithGrains(3, entry);
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    const std::vector<Stamp> contents = disk.ReadAll();
    // Another call fails in each round until none is left to fail. The extent is then closed and
    // opened again, so that the contents come from the file and not from what was in memory.
    for (FailingCalls calls(EIO); calls.Next();) {
        const DiskLibError error =
            calls.Run([&] { return DiskExtent_Defragment(disk.extent.get(), nullptr, ""); });
        SCOPED_TRACE(calls.Failed());
        EXPECT_TRUE(error == DISKLIB_SUCCESS || !calls.Failed().empty());
        static_cast<void>(disk.Close());
        ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
        ASSERT_EQ(disk.ReadAll(), contents);
    }
    // No round may leave a half-written file behind.
    EXPECT_EQ(File_ListDirectory(directory.Path()), std::vector<std::string>{"disk"});
}

// ---- Flat and zero extents ----------------------------------------------------------------------

TEST_F(ExtentTest, FlatLinesAreParsedAndCheckedAgainstTheFile) {
    for (const char* name : {"a \"b\"", "c\n|d"}) {
        std::ofstream(directory.Path(name)) << std::string(10 * 512, 'x');
    }
    // A row with 0 sectors asks for the rest of the file: 8 of its 10 from offset 2 on. `|0A` and
    // `|7C` stand for the newline and the bar in the second name, and 18446744073709551615 is an
    // offset that would wrap around when the sectors are added.
    const struct {
        const char* line;
        uint64_t sectors;
        uint32_t flags;
        DiskLibError error;
        uint64_t opened = 0;
    } cases[] = {
        {"\"a \"b\"\" 2", 0, 0, DISKLIB_SUCCESS, 8},
        {"c|0A|7Cd 0", 10, 0, DISKLIB_SUCCESS, 10},
        {"c|0A|7Cd 1", 10, 0, DISKLIB_INVALIDDISK},
        {"c|0A|7Cd 1", 10, OPEN_SKIP_SIZE_CHECK, DISKLIB_SUCCESS, 10},
        {"c|0A|7Cd 18446744073709551615", 2, 0, DISKLIB_INVALIDDISK},
        {"c|0A|7Cd -1", 2, 0, DISKLIB_INVALIDDISK},
        {"c|0A|7Cd", 2, 0, DISKLIB_INVALIDDISK},
        {"c|0A|7Cd 0 partitionUUID 12", 2, 0, DiskLib_MakeErrorFromErrno(EAGAIN)},
        {"\"a 0", 2, 0, DISKLIB_INVALIDDISK},
        {"", 2, 0, DISKLIB_INVALIDDISK},
        {"missing 0", 2, 0, DISKLIB_FILENOTFOUND},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.line);
        ASSERT_EQ(
            DiskExtent_Open({.flags = row.flags, .numSectors = row.sectors, .kind = EXTENT_FLAT},
                            row.line, directory.Path(), &disk.extent),
            row.error);
        if (disk.extent != nullptr) {
            // Rows that fail expect no extent. If one were left over from the row before, its size
            // would not match their 0.
            EXPECT_EQ(disk.extent->numSectors, row.opened);
            DiskExtentInfo info;
            ASSERT_EQ(DiskExtent_GetInfo(disk.extent.get(), &info), DISKLIB_SUCCESS);
            const uint64_t offset = std::stoul(strrchr(row.line, ' '));
            EXPECT_EQ(DiskExtent_CreateExtentLine(
                          {.kind = EXTENT_FLAT, .path = info.fileName, .fileOffset = offset},
                          directory.Path()),
                      std::string("FLAT ") + row.line + "\n");
        }
    }
}

TEST_F(ExtentTest, AFlatFileGrowsWithoutLosingDataAndIsRestoredOnCancel) {
    DiskLibExtentCreateParam entry = {.kind = EXTENT_FLAT, .length = 1000};
    Create(entry);
    EXPECT_EQ(File().size(), 1000u * 512);
    File().back() = 7;
    const Bytes before = File();
    entry.path = kName;
    entry.create = false;
    EXPECT_EQ(DiskExtent_Create(&entry, nullptr, 0, nullptr), DISKLIB_SUCCESS);
    entry.length = 2000;
    entry.allocType = DISKLIB_ALLOC_SCRUBBED_PRE_ALLOCATE;
    // Stops the growth halfway, when a part of the new sectors may have been written, so the
    // cancelled call has something to take back.
    DiskLibProgress progress(1000, {[](void*, uint64_t done, uint64_t) { return done < 500; }});
    EXPECT_EQ(DiskExtent_Create(&entry, nullptr, 0, &progress), DISKLIB_CANCELLED);
    EXPECT_TRUE(File() == before);
}

// The host tells only one of them.
TEST_F(ExtentTest, FlushesOfAFlatFileThatRunSideBySideFailTogether) {
    Create({.kind = EXTENT_FLAT, .length = 1000});
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    // Starts a second flush while the first is inside its sync, and lets the inner one get the
    // host's error. The outer one must report it too, although its own sync succeeds.
    store->duringSync = [&] {
        store->FailCall(1, EIO);
        EXPECT_TRUE(DiskLib_Failed(DiskExtent_Sync(disk.extent.get())));
    };
    EXPECT_TRUE(DiskLib_Failed(DiskExtent_Sync(disk.extent.get())));
    EXPECT_EQ(DiskExtent_Sync(disk.extent.get()), DISKLIB_SUCCESS);
}

TEST_F(ExtentTest, AZeroExtentDropsWrites) {
    disk.params = {.numSectors = 4, .kind = EXTENT_ZERO};
    ASSERT_EQ(disk.Open(), DISKLIB_SUCCESS);
    EXPECT_EQ(disk.Write(1, 2, 5), DISKLIB_SUCCESS);
    EXPECT_EQ(disk.ReadAll(), std::vector<Stamp>(4));
    // Sectors 3 and 4 are asked for, but 3 is the last. Writes are dropped only within the extent;
    // beyond it they are an error.
    EXPECT_EQ(disk.Write(3, 2, 5), DISKLIB_OUTOFRANGE);
}

}  // namespace
