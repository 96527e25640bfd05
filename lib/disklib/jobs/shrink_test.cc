// A disk that shrinks while it is written keeps everything that was written, also when its process
// is killed.
#include "lib/disklib/jobs/shrink.h"

#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <thread>

#include "lib/disklib/diskLibOptions.h"
#include "lib/disklib/testing/testDisks.h"

namespace {

// Shrinks a disk in a forked process while four threads write to it, then opens it again and
// compares it with what the writers noted. The notes lie in memory that both processes share, so
// they outlive a kill. UseDisk runs the writers and the shrinks, Write keeps the notes, and
// ExpectAllKept settles the writes that were cut short before it compares. A last case shrinks on
// a file system that becomes too full for the copy.
constexpr uint64_t kGrain = 8;
constexpr uint64_t kSectors = 4096 * kGrain;  // several rounds in place
// Each part is written by one thread, and shares grains with those of others.
constexpr uint32_t kWriters = 4;
// 20 isn't a multiple of the 8 sectors of a grain, so neighbours meet inside one: part 0 ends with
// sector 19, part 1 begins with 20, and both lie in grain 2, which is sectors 16 to 23.
constexpr uint64_t kPart = 20;

// Shared with the process that uses the disk.
struct Record {
    uint8_t sectors[kSectors];  // each is filled with one byte
    struct Writer {             // and the write that may be under way
        uint64_t first, count;
        uint8_t value;
        bool isWriting;
        uint64_t numWrites;
    } writers[kWriters];
};

struct Case {
    const char* name;
    DiskShrinkMode mode;
    bool hasParent = false;
    bool encrypted = false;
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class ShrinkInUse : public DiskTest, public testing::WithParamInterface<Case> {
  protected:
    ShrinkInUse() {
        diskLibMiscOptions.locking = false;
        diskLibMiscOptions.redoGrainSize = kGrain;
        if (GetParam().encrypted) {
            UseKey();
        }
        Create("disk.vuvu", DiskLibMonolithicSparse{.grainSize = kGrain}, kSectors);
        // Shared and anonymous, so that what the forked process notes can still be read after it
        // was killed. It begins as zeros, like the new disk.
        record_ = static_cast<Record*>(mmap(nullptr, sizeof(Record), PROT_READ | PROT_WRITE,
                                            MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        if (GetParam().hasParent) {
            TestDisk disk = Open("disk.vuvu");
            Fill(disk.get(), 1);
            disk.reset();
            CreateChild("disk.vuvu", "top.vuvu");
            name_ = "top.vuvu";
        }
    }
    ~ShrinkInUse() override { munmap(record_, sizeof(Record)); }

    // The order counts, as the process may be killed between two lines: the write is described,
    // flagged, made, and only then noted in sectors. The main thread shares slot 0 with writer 0,
    // and may do so because it writes before the writers start or while it holds them off.
    void Write(DiskLibHandle* disk, uint64_t first, uint64_t count, uint8_t value,
               uint32_t number = 0) {
        const std::vector<uint8_t> bytes(count * 512, value);
        Record::Writer& writer = record_->writers[number];
        writer.first = first, writer.count = count, writer.value = value;
        std::atomic_ref(writer.isWriting).store(true);
        if (DiskLib_Failed(DiskLib_Write(disk, first, count, bytes.data()))) {
            _exit(3);
        }
        std::fill_n(record_->sectors + first, count, value);
        writer.numWrites++;
        std::atomic_ref(writer.isWriting).store(false);
    }
    void Fill(DiskLibHandle* disk, uint8_t value) {
        for (uint64_t sector = 0; sector < kSectors; sector += 64 * kGrain) {
            Write(disk, sector, 64 * kGrain, value);
        }
    }

    // In a process of its own, which ends with 0 after that many shrinks.
    void UseDisk(int shrinks, uint32_t seed) {
        TestDisk disk = Open(name_, kReadWrite | OPEN_REPAIR);
        Fill(disk.get(), 2);
        std::mutex gate;
        std::shared_mutex requests;
        std::atomic<bool> isOver = false;
        const auto write = [&](uint32_t number) {
            std::minstd_rand random(seed * kWriters + number + 1);
            while (!isOver) {
                // The shared lock is taken while the gate is held. Once the main thread has the
                // gate, no new write can begin, and it has only to wait for those under way.
                gate.lock();
                const std::shared_lock lock(requests);
                gate.unlock();
                // 16384 / 20 / 4 gives 204, so the last part begins at (203 * 4 + 3) * 20 = 16300
                // and ends before 16320. The random writes thus stay in the first half, each in a
                // part of its own thread.
                const uint64_t part = random() % (kSectors / 2 / kPart / kWriters);
                const uint64_t skip = random() % kPart;
                // Half of it is zeros.
                Write(disk.get(), (part * kWriters + number) * kPart + skip,
                      1 + random() % (kPart - skip), random() % 2 == 0 ? 0 : random(), number);
            }
        };
        std::vector<std::thread> writers;
        for (uint32_t number = 0; number < kWriters; number++) {
            writers.emplace_back(write, number);
        }
        for (int i = 0; i < shrinks; i++) {
            {
                const std::lock_guard stop(gate);  // first, or the writers go on for ever
                const std::lock_guard lock(requests);
                // In each 128 sectors of the second half 96 become zeros, which is 12 of 16 grains
                // that the shrink can drop.
                for (uint64_t sector = kSectors / 2; sector < kSectors; sector += 128) {
                    Write(disk.get(), sector, std::min<uint64_t>(96, kSectors - sector), 0);
                }
            }
            DiskLibShrinkSteps steps(disk.get(), {}, GetParam().mode, "");
            const auto advance = [&] {
                const std::lock_guard stop(gate);
                const std::lock_guard lock(requests);
                return steps.Advance();
            };
            while (advance()) {
                steps.Work();
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            if (DiskLib_Failed(steps.Result())) {
                _exit(2);
            }
        }
        isOver = true;
        std::ranges::for_each(writers, &std::thread::join);
        // _exit runs no destructors, so the disk is closed by hand. The status tells what went
        // wrong: 3 for a write, 2 for a shrink, 1 for a failed expectation.
        disk.reset();
        _exit(testing::Test::HasFailure() ? 1 : 0);
    }

    void ExpectAllKept() {
        TestDisk disk = Open(name_, kReadWrite | OPEN_REPAIR);
        ASSERT_TRUE(disk);
        for (Record::Writer& writer : record_->writers) {
            // Cleared here, so that a later round doesn't settle the same write again.
            if (!std::exchange(writer.isWriting, false)) {
                continue;
            }
            std::vector<uint8_t> bytes(writer.count * 512);
            ASSERT_EQ(DiskLib_Read(disk.get(), writer.first, writer.count, bytes.data()),
                      DISKLIB_SUCCESS);
            // A write cut short may have reached some of its sectors. Those that show the new
            // value are noted with it, and the others must still hold the old one, which the
            // comparison of whole sectors below finds out.
            for (uint64_t i = 0; i < writer.count; i++) {
                if (bytes[i * 512] == writer.value) {
                    record_->sectors[writer.first + i] = writer.value;
                }
            }
        }
        DiskImage image(kSectors * 512);
        for (uint64_t i = 0; i < kSectors; i++) {
            std::fill_n(&image[i * 512], 512, record_->sectors[i]);
        }
        ASSERT_TRUE(Holds(disk.get(), image));
    }

    std::string name_ = "disk.vuvu";
    Record* record_;
};

TEST_P(ShrinkInUse, KeepsWhatIsWrittenMeanwhile) {
    const pid_t child = fork();
    if (child == 0) {
        UseDisk(3, 1);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_EQ(status, 0);
    for (const Record::Writer& writer : record_->writers) {
        EXPECT_NE(writer.numWrites, 0u);
    }
    ExpectAllKept();
    // A copy left behind would count as one more file.
    const size_t files = GetParam().hasParent ? 2 : 1;
    EXPECT_EQ(Files().size(), files) << testing::PrintToString(Files());
    // Of the half that isn't written all the time, most is zeros.
    EXPECT_LT(std::filesystem::file_size(Path(name_)), kSectors * 512 * 3 / 4);
}

TEST_P(ShrinkInUse, KeepsItWheneverTheProcessDies) {
    std::minstd_rand random(2);
    // The rounds share one disk, so each goes on from what the last kill left.
    for (int round = 0; round < 10 && !HasFatalFailure(); round++) {
        const pid_t child = fork();
        if (child == 0) {
            UseDisk(1000, round);
        }
        std::this_thread::sleep_for(std::chrono::microseconds(20'000 + random() % 300'000));
        kill(child, SIGKILL);
        int status;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        // A process that ended by itself before the kill, say with 2 for a failed shrink, is
        // caught here.
        ASSERT_TRUE(WIFSIGNALED(status)) << status;
        SCOPED_TRACE(round);
        ExpectAllKept();
    }
}

INSTANTIATE_TEST_SUITE_P(, ShrinkInUse,
                         testing::Values(Case{"Copy", SHRINK_COPY},
                                         Case{"InPlace", SHRINK_IN_PLACE},
                                         Case{"Child", SHRINK_COPY, true},
                                         Case{"EncryptedCopy", SHRINK_COPY, false, true},
                                         Case{"EncryptedInPlace", SHRINK_IN_PLACE, false, true}),
                         testing::PrintToStringParamName());

// The copy gives up in time for the guest's writes, though there was room for it at first.
class ShrinkOnSmallHost : public DiskTest {};

TEST_F(ShrinkOnSmallHost, LeavesTheRoomToTheGuest) {
    diskLibMiscOptions.locking = false;
    const std::string directory = Path("small");
    std::filesystem::create_directory(directory);
    if (system(("mount -t tmpfs -o size=300M none " + directory + " 2>/dev/null").c_str()) != 0) {
        GTEST_SKIP() << "can't mount a small file system";
    }
    constexpr uint64_t kPiece = 2048;
    constexpr uint64_t kPieces = 200;
    Create("small/disk.vuvu", DiskLibMonolithicSparse{}, kPieces * kPiece);
    TestDisk disk = Open("small/disk.vuvu");
    const std::vector<uint8_t> bytes(kPiece * 512, 7);
    const auto write = [&](uint64_t first, uint64_t end) {
        for (uint64_t piece = first; piece < end; piece++) {
            ASSERT_EQ(DiskLib_Write(disk.get(), piece * kPiece, kPiece, bytes.data()),
                      DISKLIB_SUCCESS);
        }
    };
    // 100 of 300 MiB are in use, so a copy of as much has room at first. The writes below bring
    // the disk to 190 and then 200 MiB, which leaves too little for both.
    write(0, kPieces / 2);
    {
        DiskLibShrinkSteps steps(disk.get(), {}, SHRINK_COPY, "");
        EXPECT_TRUE(steps.Advance());
        write(kPieces / 2, kPieces - 10);
        steps.Work();
        write(kPieces - 10, kPieces);
        EXPECT_FALSE(steps.Advance());
        EXPECT_EQ(steps.Result(), DISKLIB_NOSPACE);
    }
    // The steps must be gone before their disk is closed, and the disk before the file system is
    // unmounted. One file in the directory means that the copy is gone too.
    disk.reset();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory), {}), 1);
    EXPECT_EQ(system(("umount " + directory).c_str()), 0);
}

}  // namespace
