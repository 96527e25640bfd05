// Direct I/O of any bytes, where the disk takes whole blocks only, and the choice of threads.
#include <gmock/gmock.h>

#include <map>
#include <mutex>
#include <thread>

#include "lib/aioManagers/testing/managerTest.h"
#include "lib/config/configDB.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/log/capturedLog.h"

namespace {

std::mutex settingsLock;
std::map<std::string, std::string> settings;

// Replaces all keys, so nothing is left of an earlier row's settings.
void Set(std::map<std::string, std::string> keys) {
    const std::lock_guard scope(settingsLock);
    settings = std::move(keys);
}

// Builds the key from the format as the real functions do. A missing key and an empty value look
// the same, and the callers then return their default.
std::string Setting(const char* format, va_list arguments) {
    const std::lock_guard scope(settingsLock);
    const auto found = settings.find(Str_VasprintfOrPanic(format, arguments));
    return found == settings.end() ? "" : found->second;
}

}  // namespace

#define SETTING_CALL(Type, name, convert)                 \
    Type name(Type defaultValue, const char* key, ...) {  \
        va_list arguments;                                \
        va_start(arguments, key);                         \
        const std::string text = Setting(key, arguments); \
        va_end(arguments);                                \
        return text.empty() ? defaultValue : convert;     \
    }
// Any text that isn't empty counts as true, even "FALSE", so a test says no by leaving the key
// out.
SETTING_CALL(bool, ConfigDB_GetBool, true)
SETTING_CALL(int32_t, ConfigDB_GetInt32, std::stoi(text))
std::optional<std::string> ConfigDB_GetString(const char* defaultValue, const char* key, ...) {
    va_list arguments;
    va_start(arguments, key);
    const std::string text = Setting(key, arguments);
    va_end(arguments);
    return text.empty() ? defaultValue : text;
}

namespace {
bool isCached = false;  // what the tests read, in the host's memory
}
// Takes the place of the C library's function, so that a test decides what is cached. A hit is a
// real read that can come out short at the file's end; a miss fails with EAGAIN, as the kernel
// does when it would have to wait.
ssize_t preadv2(int fd, const iovec* entries, int count, off_t offset, int flags) {
    EXPECT_EQ(flags, RWF_NOWAIT);
    errno = EAGAIN;
    return isCached ? preadv(fd, entries, count, offset) : -1;
}

namespace {

class AIOGeneric : public ManagerTest {
  protected:
    // Null where the file system refuses direct I/O; SetUp then skips the test before its body can
    // use the handle.
    AIOGeneric() : file_(Open("Generic", FIO_DIRECT)) {}
    ~AIOGeneric() override {
        // Both are globals that would carry over into the next test.
        failingCalls = {};
        Set({});
    }
    void SetUp() override {
        if (file_ == nullptr) {
            GTEST_SKIP() << "no direct I/O here";
        }
    }
    uint64_t Size() {
        uint64_t size = 0;
        EXPECT_EQ(AIOMgr_GetSize(file_.get(), &size), AIOMGR_SUCCESS);
        return size;
    }
    // The whole file as others see it.
    std::string Contents() {
        // Goes through another manager and a handle without FIO_DIRECT, so a mistake in the block
        // handling can't hide itself. It reads as many bytes as the file has, which also shows a
        // wrong length.
        const auto other = Open("Simple", 0, FIO_ACT_OPEN);
        return Read(other.get(), 0, Size());
    }

    std::unique_ptr<AIOHandle> file_;
};

TEST_F(AIOGeneric, WritesAndReadsAnyBytesDirectly) {
    std::string expected;
    // With blocks of 512: the second row moves the end from 1000 to 1100, the third appends a
    // single byte, the fourth is exactly one block and leaves a gap before it, the sixth crosses a
    // border inside the file, and the last one ends at 9000.
    const struct {
        uint64_t offset;
        size_t size;
    } rows[] = {{0, 1000}, {100, 1000}, {1100, 1}, {1536, 512}, {3000, 10}, {511, 2}, {5000, 4000}};
    char letter = 'a';
    for (const auto& row : rows) {
        SCOPED_TRACE(row.offset);
        const std::string text(row.size, letter++);
        // Gaps are filled with zero bytes, as they must be in the file. The maximum keeps the
        // length when a row such as 2 bytes at 511 lies inside.
        expected.resize(std::max(expected.size(), row.offset + row.size));
        expected.replace(row.offset, row.size, text);
        EXPECT_EQ(Write(file_.get(), text, row.offset), AIOMGR_SUCCESS);
        EXPECT_EQ(Read(file_.get(), row.offset, row.size), text);
        EXPECT_TRUE(Contents() == expected);
    }
    // The file ends at 9000, within a block. Reading up to exactly there works, but one byte more
    // fails the whole request, and the helper returns the error's text in place of data.
    EXPECT_EQ(Read(file_.get(), 8990, 10), std::string(10, 'g')) << "the end of the last block";
    EXPECT_EQ(Read(file_.get(), 8990, 11), "Read beyond the end of file");
    EXPECT_EQ(Read(file_.get(), 20000, 1), "Read beyond the end of file");
}

// Threads write their own bytes of the same blocks, and append.
TEST_F(AIOGeneric, ParallelWritesOfABlockKeepEachOthersBytes) {
    // Pieces of 200 bytes don't fit the blocks: that from 512 to 1023 holds bytes of the pieces 2
    // to 5, which belong to four different threads.
    constexpr size_t kThreads = 8;
    constexpr size_t kPiece = 200;
    // The first round makes the file grow, the later ones change it in place. A new letter for
    // each round shows any byte that was lost or put back.
    for (char letter = 'a'; letter < 'i'; letter++) {
        std::vector<std::thread> threads;
        for (size_t t = 0; t < kThreads; t++) {
            threads.emplace_back([&, t] {
                for (size_t i = 0; i < 4; i++) {
                    // Neighbouring pieces belong to different threads, and 4 * 8 pieces fill the
                    // first 6400 bytes without a gap.
                    const uint64_t offset = (i * kThreads + t) * kPiece;
                    EXPECT_EQ(Write(file_.get(), std::string(kPiece, letter), offset),
                              AIOMGR_SUCCESS);
                }
            });
        }
        threads.emplace_back([&] {  // whole blocks behind
            alignas(512) static char block[512];
            memset(block, letter, 512);
            const iovec entry = {block, 512};
            // 6656 is 13 * 512, the first border behind the pieces. This write is aligned and
            // needs no buffer, but an append that set the file's length at the wrong moment would
            // cut it off.
            EXPECT_EQ(AIOMgr_Queue(file_.get(), {{&entry, 1}, true, 6656, 512}), AIOMGR_SUCCESS);
        });
        for (std::thread& thread : threads) {
            thread.join();
        }
        // The 256 bytes from 6400 to 6656 belong to no thread and must stay zero.
        const std::string written(4 * kThreads * kPiece, letter);
        EXPECT_TRUE(Contents() == written + std::string(256, '\0') + std::string(512, letter));
    }
}

TEST_F(AIOGeneric, LosesNothingWhenACallFails) {
    const std::string before(1500, 'o');
    // One row lies within the first block, one crosses a border, one runs over the end at 1500,
    // and one starts behind it and leaves a gap from 1500 to 2000.
    const struct {
        uint64_t offset;
        size_t size;
    } rows[] = {{100, 300}, {500, 600}, {1400, 700}, {2000, 10}};
    for (const auto& row : rows) {
        std::string after = before;
        after.resize(std::max(after.size(), row.offset + row.size));
        after.replace(row.offset, row.size, row.size, 'n');
        for (FailingCalls calls(EIO); calls.Next();) {
            // Every pass builds the file anew, since a failed write may have left some of its
            // bytes. This happens outside calls.Run, which covers the tested write alone.
            EXPECT_EQ(AIOMgr_Truncate(file_.get(), 0), AIOMGR_SUCCESS);
            EXPECT_EQ(Write(file_.get(), before, 0), AIOMGR_SUCCESS);
            const AIOMgrError result = calls.Run(
                [&] { return Write(file_.get(), std::string(row.size, 'n'), row.offset); });
            SCOPED_TRACE(std::to_string(row.offset) + " " + calls.Failed());
            const std::string contents = Contents();
            if (result == AIOMGR_SUCCESS) {
                EXPECT_TRUE(contents == after);
                continue;
            }
            EXPECT_EQ(result, AIOMgr_ErrorFromErrno(EIO));
            // After a failure an old byte may have either value inside the request's range but
            // must be unchanged outside it, though the blocks written are wider than the range.
            // Bytes behind the old end aren't checked.
            for (size_t i = 0; i < before.size(); i++) {
                const bool written = i >= row.offset && i < row.offset + row.size;
                ASSERT_TRUE(contents[i] == 'o' || (written && contents[i] == 'n')) << i;
            }
        }
    }
}

TEST_F(AIOGeneric, ReadsThatNeedNoDiskAreDoneInTheCall) {
    // Opened without FIO_DIRECT, since direct files don't take the short way; the last row shows
    // that with `file_`.
    const std::unique_ptr<AIOHandle> cached = Open("Generic");
    EXPECT_EQ(Write(cached.get(), "0123456789", 0), AIOMGR_SUCCESS);
    // The first row alone meets all conditions. In the fourth, 6 bytes at 7 pass the end at 10, so
    // the cached read gets 3 and the request goes to a worker, which reports the end of the file.
    const struct {
        AIOHandle* file;
        bool wanted, isCached;
        uint64_t offset;
        bool inCall;
        AIOMgrError result = AIOMGR_SUCCESS;
    } rows[] = {
        {cached.get(), true, true, 2, true},
        {cached.get(), true, false, 2, false},
        {cached.get(), false, true, 2, false},
        {cached.get(), true, true, 7, false, AIOMGR_END_OF_FILE},
        {file_.get(), true, true, 2, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        completions_.rows.clear();
        isCached = row.isCached;
        std::string read(6, '?');
        // Two entries, so that the scattering is tested as well.
        const iovec entries[] = {{&read[0], 1}, {&read[1], 5}};
        // Ends with each row; if it lived on, the next row's scope would be an inner one and its
        // read would go the ordinary way.
        const AIOGenericCachedReads scope(row.wanted);
        EXPECT_EQ(AIOMgr_Queue(row.file, {entries, false, row.offset, read.size(), 1,
                                          Completions::Add, &completions_}),
                  AIOMGR_PENDING);
        // Looked at before the poll loop has run: a completion that is there by now can only have
        // come from within the call.
        EXPECT_EQ(completions_.rows.size(), row.inCall);
        RunUntil(1);
        EXPECT_EQ(completions_.rows[0].result, row.result);
        if (row.result == AIOMGR_SUCCESS) {
            EXPECT_EQ(read, "234567");
        }
    }
}

// However many requests a completion leads to, the stack doesn't grow with them.
TEST_F(AIOGeneric, OnlyTheFirstReadOfAChainIsDoneInTheCall) {
    struct Chain {
        AIOHandle* file;
        char byte = 0;
        int done = 0;

        static void Next(void* data, uint32_t, uint64_t, AIOMgrError) {
            auto* const chain = static_cast<Chain*>(data);
            // Four reads in all: the fourth completion queues nothing more.
            if (++chain->done < 4) {
                chain->Queue();
            }
        }
        void Queue() {
            const iovec entry = {&byte, 1};
            // When Next runs inside the call of an earlier Queue, that one's scope is still alive,
            // and this one therefore turns cached reads off.
            const AIOGenericCachedReads scope(true);
            EXPECT_EQ(AIOMgr_Queue(file, {{&entry, 1}, false, 0, 1, 1, Next, this}),
                      AIOMGR_PENDING);
        }
    };
    const std::unique_ptr<AIOHandle> cached = Open("Generic");
    EXPECT_EQ(Write(cached.get(), "x", 0), AIOMGR_SUCCESS);
    isCached = true;
    Chain chain = {cached.get()};
    chain.Queue();
    // The first read was completed in the call and its completion queued the second, which waits
    // for the poll loop.
    EXPECT_EQ(chain.done, 1);
    // The second completion comes from the loop, outside any scope, so the third read is done in
    // the call again and the fourth goes to a worker. The depth stays at one nested read.
    while (chain.done < 4) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
    }
}

TEST_F(AIOGeneric, ReservesSpace) {
    uint64_t size, allocated;
    const AIOMgrError result = AIOMgr_SetAllocSize(file_.get(), 1 << 20, nullptr, nullptr);
    // Not every file system can reserve space.
    if (result == AIOMgr_ErrorFromErrno(EOPNOTSUPP)) {
        GTEST_SKIP();
    }
    EXPECT_EQ(result, AIOMGR_SUCCESS);
    EXPECT_EQ(AIOMgr_GetAllocSize(file_.get(), &size, &allocated), AIOMGR_SUCCESS);
    // A reservation leaves the file's length alone.
    EXPECT_EQ(size, 0);
    EXPECT_GE(allocated, 1 << 20);
    // Less than is already reserved, which is refused. With a completion function the call itself
    // still returns AIOMGR_PENDING, and the error arrives in the row, with id 0 and no bytes.
    EXPECT_EQ(AIOMgr_SetAllocSize(file_.get(), 4096, Completions::Add, &completions_),
              AIOMGR_PENDING);
    RunUntil(1);
    EXPECT_EQ(completions_.rows[0], (Completions::Row{0, 0, AIOMgr_ErrorFromErrno(EINVAL)}));
}

TEST_F(AIOGeneric, ChoosesItsThreadsByTheDisks) {
    const auto scsi = [](int disks) {
        std::map<std::string, std::string> keys = {{"scsi0.present", "TRUE"}};
        for (int i = 0; i < disks; i++) {
            keys["scsi0:" + std::to_string(i) + ".present"] = "TRUE";
        }
        return keys;
    };
    // The device without a type counts as an IDE disk and the CD-ROM as pass-through despite its
    // capitals. The disk on scsi1 doesn't count, because that adapter isn't present. This makes 1
    // + 2 + 1 + 16 + 8 = 28 threads.
    auto mixed = scsi(2);
    mixed.merge(std::map<std::string, std::string>{{"ide0:0.present", "TRUE"},
                                                   {"ide1:0.present", "TRUE"},
                                                   {"ide1:0.deviceType", "CDROM-image"},
                                                   {"scsi1:0.present", "TRUE"}});
    // Seven disks give 1 + 16 + 8 + 4 + 2 + 1 = 32, where the last two add nothing. A number that
    // is set skips the counting, so its line names no disks.
    const struct {
        std::map<std::string, std::string> keys;
        const char* line;
    } rows[] = {
        {mixed, "AIOGNRC: numThreads=28 ide=1, scsi=2, passthru=1\n"},
        {scsi(7), "AIOGNRC: numThreads=32 ide=0, scsi=7, passthru=0\n"},
        {{}, "AIOGNRC: numThreads=1 ide=0, scsi=0, passthru=0\n"},
        {{{"aiomgr.numThreads", "5"}}, "AIOGNRC: numThreads=5\n"},
    };
    for (const auto& row : rows) {
        Set(row.keys);
        capturedLog.clear();
        // After the first row at the latest a group exists and is kept, so the log line is what
        // shows the choice.
        EXPECT_TRUE(AIOGeneric_Init());
        EXPECT_THAT(capturedLog, testing::HasSubstr(row.line));
    }
}

// The machine is off: what was left open still keeps its data, and the next start works.
TEST_F(AIOGeneric, ServesOpenFilesAfterItsEnd) {
    AIOGeneric_Exit();
    EXPECT_THAT(capturedLog, testing::HasSubstr("not closed '" + directory_.Path("disk") + "'\n"));
    // There is no group now, so the write runs in the call, still by way of whole blocks.
    EXPECT_EQ(Write(file_.get(), "late", 0), AIOMGR_SUCCESS);
    EXPECT_EQ(Contents(), "late");
    // Released, because closing deletes the file. It must also leave the list of open files, which
    // outlives the manager's end.
    EXPECT_EQ(AIOMgr_Close(file_.release()), AIOMGR_SUCCESS);
    EXPECT_TRUE(AIOGeneric_InitEx(2));
    EXPECT_NE(Open("Generic"), nullptr);
}

}  // namespace
