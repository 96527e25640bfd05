// Requests and combines with completions, over worker threads that finish in any order.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <thread>

#include "lib/aioManagers/aioGeneric.h"
#include "lib/aiomgr/aioMgr.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/misc/descriptor.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/thread/vthread.h"
#include "lib/workerLib/workerLib.h"

namespace {

// Tests asynchronous reads, writes and combines whose completions may arrive in any order. The
// fixture brings up the poll loop, the worker library and an I/O manager with eight workers, while
// an image in memory tracks what the disk should hold. Requests report to a Tally, LoopUntil turns
// the poll loop until the tally shows what a test waits for, and the disk is then compared with
// the image. The combine tests also step through the chunks by hand, so that writes, a cancel or a
// close can fall between or into them.
constexpr uint32_t kAllWritable = kReadWrite | OPEN_NO_RDONLY_PARENTS;
constexpr int kWorkers = 8;

// The callbacks' side of a test. Its members are atomic because completions and the test may run
// on different threads, and it must outlive the requests that hold its address.
struct Tally {
    static void Done(void* self, DiskLibError result) {
        auto* tally = static_cast<Tally*>(self);
        if (DiskLib_Failed(result)) {
            // Stored before the count goes up, so a test that has seen the full count also sees
            // the failure. Only the latest one is kept.
            tally->failure = result;
        }
        tally->done++;
    }
    static void ChunkReady(void* self) { static_cast<Tally*>(self)->chunkDue = true; }
    DiskLibCombineCallbacks ForCombine() { return {ChunkReady, Done, this}; }

    std::atomic<size_t> done = 0;
    std::atomic<DiskLibError> failure = DISKLIB_SUCCESS;
    std::atomic<bool> chunkDue = false;
};

struct Stretch {
    uint64_t start;
    uint64_t count;
};

class AsyncDisk : public DiskTest {
  protected:
    static void SetUpTestSuite() { VThread_Init("test"); }
    AsyncDisk() {
        PollDefault_Init();
        EXPECT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
        AIOMgr_Init();
        AIOGeneric_InitEx(kWorkers);
        diskLibMiscOptions.aioMgrName = "Generic";
        diskLibMiscOptions.combineSize = 256;
    }
    ~AsyncDisk() override {
        // Taken down in the reverse order of the constructor, as each layer builds on those
        // started before it.
        AIOGeneric_Exit();
        AIOMgr_Exit();
        Worker_Exit();
        Poll_Exit();
    }

    template <typename Condition>
    static void LoopUntil(Condition met) {
        while (!met()) {
            // Each turn is limited in time, so a condition that another thread fulfils is noticed
            // even if no event wakes the loop.
            Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
        }
    }

    // Short runs that cover the disk once, in no order. Many share a grain.
    static std::vector<Stretch> Patchwork(uint32_t seed) {
        std::mt19937 random(seed);
        std::vector<Stretch> runs;
        // The step uses the run just added: after a run of 40 sectors at 0 the next starts at 40.
        // The last run is cut to end at kCapacity, which ends the loop. Equal seeds give equal
        // runs.
        for (uint64_t start = 0; start < kCapacity; start += runs.back().count) {
            runs.push_back({start, std::min<uint64_t>(1 + random() % 90, kCapacity - start)});
        }
        std::ranges::shuffle(runs, random);
        return runs;
    }

    // The image gets new bytes for the runs, and is the data of their writes.
    static void StartWrites(DiskLibHandle* disk, std::span<const Stretch> runs, DiskImage* image,
                            Tally* tally) {
        // The writes read straight from the image, so it must be large enough beforehand and must
        // not be resized until they are done. Runs that don't overlap can be filled from several
        // threads at once.
        for (const Stretch& run : runs) {
            uint8_t* data = &(*image)[run.start * DISKLIB_SECTOR_SIZE];
            // The bytes count up from the low byte of start + count: a run of 20 sectors at 300
            // starts with 320 - 256 = 64.
            std::iota(data, data + run.count * DISKLIB_SECTOR_SIZE, run.start + run.count);
            EXPECT_EQ(DiskLib_Write(disk, run.start, run.count, data, Tally::Done, tally),
                      DISKLIB_ASYNC);
        }
    }

    // Leaves image_ as what top.vuvu shows. That link gets no data of its own here, so the image
    // fits middle.vuvu as well.
    void MakeChain() {
        Create("base.vuvu", DiskLibMonolithicSparse{});
        Scribble("base.vuvu", &image_, 1);
        CreateChild("base.vuvu", "middle.vuvu");
        Scribble("middle.vuvu", &image_, 2, 24);
        CreateChild("middle.vuvu", "top.vuvu");
    }

    DiskImage image_;
};

TEST_F(AsyncDisk, RequestsInFlightTogetherAllArrive) {
    // With `child` set the layout is the base's, while the requests go to a child on top of it and
    // unwritten sectors are read through to the base.
    const struct {
        DiskLibLayout layout;
        bool child;
        bool encrypted;
    } cases[] = {
        {DiskLibMonolithicFlat{}, false, false},
        {DiskLibSplitSparse{.splitSize = 512}, false, false},
        {DiskLibMonolithicFlat{}, true, false},
        {DiskLibLegacySparse{}, true, false},
        {DiskLibMonolithicFlat{}, false, true},
        {DiskLibMonolithicSparse{}, true, true},
    };
    for (const auto& [layout, child, encrypted] : cases) {
        SCOPED_TRACE(testing::Message() << layout.index() << child << encrypted);
        Restore({});
        image_.clear();
        ring_ = encrypted ? NewRing() : KeySafeUserRing{};
        const std::string name = child ? "top.vuvu" : "base.vuvu";
        Create("base.vuvu", layout, 4 * kCapacity);
        Scribble("base.vuvu", &image_, 1, 32);
        if (child) {
            CreateChild("base.vuvu", name);
        }
        TestDisk disk = Open(name);
        const std::vector<Stretch> runs = Patchwork(1);
        // Half of the runs stay unwritten, so the reads below meet old data next to new, often
        // within one grain.
        const std::span written = std::span(runs).first(runs.size() / 2);
        Tally writes;
        StartWrites(disk.get(), written, &image_, &writes);
        // The reads cover the same sectors, and one that overtook a write could rightly return the
        // old bytes.
        LoopUntil([&] { return writes.done == written.size(); });

        Tally reads;
        DiskImage read(kCapacity * DISKLIB_SECTOR_SIZE);
        for (const Stretch& run : runs) {
            DiskLib_Read(disk.get(), run.start, run.count, &read[run.start * DISKLIB_SECTOR_SIZE],
                         Tally::Done, &reads);
        }
        // A close waits for what is in flight.
        EXPECT_EQ(DiskLib_Close(disk.release()), DISKLIB_SUCCESS);
        // The poll loop wasn't turned by the test after the reads were issued, so the full count
        // shows that the close has waited for them.
        EXPECT_EQ(reads.done, runs.size());
        EXPECT_EQ(writes.failure | reads.failure, DISKLIB_SUCCESS);
        EXPECT_TRUE(std::equal(read.begin(), read.end(), image_.begin()));
        EXPECT_TRUE(Holds(name, image_));
    }
}

TEST_F(AsyncDisk, ThreadsShareAHandleWithThePollLoop) {
    constexpr size_t kThreads = 3;
    MakeChain();
    for (uint32_t round = 0; round < 5; round++) {
        const TestDisk disk = Open("top.vuvu");
        const std::vector<Stretch> runs = Patchwork(round);
        // One share and the remainder are left unwritten in each round: of 45 runs each thread
        // gets 11, and 12 keep their old contents.
        const size_t share = runs.size() / (kThreads + 1);
        Tally writes;
        std::atomic<size_t> finished = 0;
        // Declared last, so the threads are joined before the tally, the runs and the disk that
        // they use are destroyed.
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < kThreads; i++) {
            threads.emplace_back([&, i] {
                StartWrites(disk.get(), std::span(runs).subspan(i * share, share), &image_,
                            &writes);
                EXPECT_EQ(DiskLib_Sync(disk.get()), DISKLIB_SUCCESS);
                finished++;
            });
        }
        // The main thread turns the poll loop while the others write and sync; it doesn't join
        // them first.
        LoopUntil([&] { return finished == kThreads && writes.done == kThreads * share; });
        EXPECT_EQ(writes.failure, DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds(disk.get(), image_));
    }
    EXPECT_TRUE(Holds("top.vuvu", image_));
}

TEST_F(AsyncDisk, CombineRunsBesideTheWritesToALinkAboveIt) {
    MakeChain();
    // What the base must hold in the end. The later writes go to top.vuvu and must not show up
    // there.
    const DiskImage middle = image_;
    TestDisk disk = Open("top.vuvu", kAllWritable);
    const std::vector<Stretch> runs = Patchwork(1);
    Tally combine;
    Tally writes;
    size_t issued = 0;
    // Starts one link below the top and takes two links, so middle.vuvu goes into base.vuvu while
    // top.vuvu stays out of it.
    ASSERT_EQ(DiskLibCombine(disk.get(), 1, 2, {}, combine.ForCombine()), DISKLIB_ASYNC);
    // Each pass waits until a chunk is due or the combine has ended. The exchange uses up the
    // notice; when there is none, the combine is over and the loop ends.
    for (; LoopUntil([&] { return combine.chunkDue || combine.done != 0; }),
           combine.chunkDue.exchange(false);
         issued += 2) {
        StartWrites(disk.get(), std::span(runs).subspan(issued, 2), &image_, &writes);
        EXPECT_EQ(DiskLib_CombineNextChunk(disk.get()), DISKLIB_ASYNC);
    }
    // Closing waits for the writes still in flight, so the counts below are final.
    disk.reset();
    // Without this the test would pass even if the combine had never paused for a write.
    EXPECT_GT(issued, 0u);
    EXPECT_EQ(writes.done, issued);
    EXPECT_EQ(combine.done, 1u);
    EXPECT_EQ(combine.failure | writes.failure, DISKLIB_SUCCESS);
    EXPECT_TRUE(Holds("base.vuvu", middle));
    EXPECT_TRUE(Holds("top.vuvu", image_));
}

TEST_F(AsyncDisk, CombineThatIsDisturbedEndsOnceAndLosesNothing) {
    enum Disturbance { Cancel, Close, Write };
    MakeChain();
    const Snapshot start = TakeSnapshot();
    // Either the combine is waiting to be told to go on when it is disturbed, or a chunk has
    // already been started.
    for (const bool midChunk : {false, true}) {
        for (const Disturbance disturbance : {Cancel, Close, Write}) {
            SCOPED_TRACE(testing::Message() << disturbance << midChunk);
            Restore(start);
            DiskImage image = image_;
            TestDisk disk = Open("middle.vuvu", kAllWritable);
            Tally combine;
            // Takes in the open link itself, so unlike in the test above a write hits a link that
            // is being combined, and the combine ends with BUSY.
            ASSERT_EQ(DiskLibCombine(disk.get(), 0, 2, {}, combine.ForCombine()), DISKLIB_ASYNC);
            LoopUntil([&] { return combine.chunkDue.exchange(false); });
            if (midChunk) {
                DiskLib_CombineNextChunk(disk.get());
            }
            if (disturbance == Cancel) {
                DiskLib_CombineCancel(disk.get());
            } else if (disturbance == Write) {
                Scribble(disk.get(), &image, 3);
                // The notice of the first chunk was used up above. If that chunk wasn't started it
                // has to be marked as due again, or the loop would wait for a callback that
                // doesn't come.
                for (combine.chunkDue = combine.chunkDue || !midChunk; combine.done == 0;) {
                    if (combine.chunkDue.exchange(false)) {
                        DiskLib_CombineNextChunk(disk.get());
                    }
                    LoopUntil([&] { return combine.chunkDue || combine.done != 0; });
                }
            }
            // For Close this is the disturbance itself; in the other cases it just ends the use of
            // the disk.
            disk.reset();
            EXPECT_EQ(combine.done, 1u);
            EXPECT_EQ(combine.failure, disturbance == Write ? DISKLIB_BUSY : DISKLIB_CANCELLED);
            EXPECT_TRUE(Holds("middle.vuvu", image));
            // A new combine must run to its end on what the disturbed one has left, and bring all
            // the data into the base.
            EXPECT_EQ(DiskLib_Combine(Open("middle.vuvu", kAllWritable).get(), 0, 2),
                      DISKLIB_SUCCESS);
            EXPECT_TRUE(Holds("base.vuvu", image));
        }
    }
}

// What a sparse file reserves behind its end, so as to lie in few pieces, would stay with each
// snapshot for good.
TEST_F(AsyncDisk, RoomBehindTheEndIsGivenBack) {
    constexpr int64_t kBlock = 4096;
    diskLibMiscOptions.sparsePreallocMode = "ondemand";
    Create("disk.vuvu", DiskLibMonolithicSparse{}, 65536);
    // The space allocated beyond the file's length. Up to one block of it is mere rounding, hence
    // the comparisons with kBlock.
    const auto reserved = [this] {
        struct stat status = {};
        EXPECT_EQ(stat(Path("disk.vuvu").c_str(), &status), 0);
        return status.st_blocks * DISKLIB_SECTOR_SIZE - status.st_size;
    };
    DiskImage image;
    TestDisk disk = Open("disk.vuvu");
    Scribble(disk.get(), &image, 1);
    if (reserved() <= kBlock) {
        GTEST_SKIP() << "this file system reserves nothing";
    }
    disk.reset();
    EXPECT_LE(reserved(), kBlock);

    // What a killed process leaves, and a snapshot takes for its own before the guest runs again.
    constexpr off_t kUncleanMarkAt = 72;
    const Descriptor file(open(Path("disk.vuvu").c_str(), O_RDWR));
    ASSERT_EQ(pwrite(file.Get(), "\1", 1, kUncleanMarkAt), 1);
    // Reserves 16 MiB from the start of the file without changing its length, so the reserved room
    // grows while st_size stays.
    ASSERT_EQ(fallocate(file.Get(), FALLOC_FL_KEEP_SIZE, 0, 16 << 20), 0);
    EXPECT_GT(reserved(), kBlock);
    // The returned disk is dropped at once, so this opens and closes it. The room must be given
    // back although the open is read-only.
    Open("disk.vuvu", kReadOnly | OPEN_REPAIR);
    EXPECT_LE(reserved(), kBlock);
}

}  // namespace
