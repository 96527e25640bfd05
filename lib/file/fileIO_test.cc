// Open files: opening, locks, whole transfers, sizes, and files that are replaced whole whatever
// fails.
#include "lib/file/fileIO.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "lib/file/skippedSleep.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

using Texts = std::vector<std::string>;

// googletest builds a new fixture for each test, so no test sees files that another one put
// through `directory_`.
class FileIOTest : public testing::Test {
  protected:
    void Put(const std::string& name, const std::string& text) {
        // The stream is a temporary: it empties an existing file when it opens and is flushed and
        // closed at the end of the statement, so the text is in the file before the caller's next
        // step.
        std::ofstream(directory_.Path(name)) << text;
    }
    std::string Get(const std::string& name) {
        std::stringstream text;
        // A missing file gives "" just as an empty one does, so a test that cares about the
        // difference has to check for existence too.
        text << std::ifstream(directory_.Path(name)).rdbuf();
        return text.str();
    }
    Texts Names() {
        Texts names;
        for (const auto& entry : std::filesystem::directory_iterator(directory_.Path())) {
            names.push_back(entry.path().filename());
        }
        // Directory iteration has no defined order, and callers compare with a fixed list. Only
        // the top level is listed: a subdirectory appears by its own name, without its contents.
        std::ranges::sort(names);
        return names;
    }

    const TestDirectory directory_;
};

TEST_F(FileIOTest, OpensAsAsked) {
    // Each row is one open and what it must leave behind. "old" exists with "text", "new" doesn't
    // exist, "link" points to "old", and "fifo" is a pipe without a partner.
    const struct {
        const char* name;
        uint32_t flags;
        FileIOAction action;
        FileIOResult result;
        const char* contents;  // afterwards; null when there is no file
    } rows[] = {
        {"old", FIO_READ, FIO_ACT_OPEN, FIO_SUCCESS, "text"},
        {"old", FIO_READ | FIO_WRITE, FIO_ACT_OPEN_EMPTY, FIO_SUCCESS, ""},
        {"old", FIO_WRITE, FIO_ACT_OPEN_CREATE, FIO_SUCCESS, "text"},
        {"old", FIO_WRITE, FIO_ACT_CREATE_NEW, FIO_EXISTS, "text"},
        {"old", FIO_WRITE, FIO_ACT_CREATE_EMPTY, FIO_SUCCESS, ""},
        {"old", FIO_READ | FIO_DELETE_ON_OPEN, FIO_ACT_OPEN, FIO_SUCCESS, nullptr},
        {"new", FIO_READ, FIO_ACT_OPEN, FIO_NOT_FOUND, nullptr},
        {"new", FIO_WRITE, FIO_ACT_OPEN_EMPTY, FIO_NOT_FOUND, nullptr},
        {"new", FIO_WRITE, FIO_ACT_OPEN_CREATE, FIO_SUCCESS, ""},
        {"new", FIO_WRITE | FIO_LOCKFILE, FIO_ACT_CREATE_NEW, FIO_SUCCESS, ""},
        {"link", FIO_READ, FIO_ACT_OPEN, FIO_SUCCESS, "text"},
        {"link", FIO_READ | FIO_NOFOLLOW, FIO_ACT_OPEN, FIO_ERROR, "text"},
        {"old", FIO_READ | FIO_KERNEL_LOCK | FIO_LOCKFILE, FIO_ACT_OPEN, FIO_LOCK_FAILED, "text"},
        {".", FIO_WRITE, FIO_ACT_OPEN, FIO_ERROR, nullptr},
        {"fifo", FIO_READ, FIO_ACT_OPEN, FIO_ERROR, nullptr},
        {"fifo", FIO_WRITE, FIO_ACT_CREATE_EMPTY, FIO_ERROR, nullptr},
    };
    // A plain blocking open of a pipe waits for its other end, which nobody opens here. The two
    // rows for it therefore also show that the open returns with an error and doesn't hang.
    ASSERT_EQ(mkfifo(directory_.Path("fifo").c_str(), 0600), 0);
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.name << " " << row.flags << " " << row.action);
        // Rows create, empty and delete files, so the starting state is rebuilt for each one and
        // their order doesn't matter.
        std::filesystem::remove(directory_.Path("new"));
        Put("old", "text");
        std::filesystem::remove(directory_.Path("link"));
        // The target is relative to the link's own directory. The old link has to go first, since
        // creating one over an existing name throws.
        std::filesystem::create_symlink("old", directory_.Path("link"));
        FileIODescriptor file;
        EXPECT_EQ(FileIO_Open(&file, directory_.Path(row.name), row.flags, row.action), row.result);
        EXPECT_EQ(FileIO_IsValid(file), row.result == FIO_SUCCESS);
        EXPECT_EQ(file.fileName.empty(), row.result != FIO_SUCCESS);
        const std::string path = directory_.Path(row.name);
        // Asked while the descriptor is still open, which is how FIO_DELETE_ON_OPEN is seen to
        // remove the name at once. The check follows symbolic links, so "link" counts as a file,
        // while "." and "fifo" don't and have null contents.
        EXPECT_EQ(std::filesystem::is_regular_file(path), row.contents != nullptr);
        if (row.contents != nullptr) {
            EXPECT_EQ(Get(row.name), row.contents);
        }
        if (row.result == FIO_SUCCESS) {
            EXPECT_EQ(FileIO_Close(&file), FIO_SUCCESS);
        }
        // No lock file may remain, neither after a close nor after an open that failed.
        EXPECT_FALSE(std::filesystem::exists(path + ".lck"));
    }
}

TEST_F(FileIOTest, ReadersShareALockAndWritersDoNot) {
    Put("disk", "text");
    const std::string path = directory_.Path("disk");
    FileIODescriptor reader;
    FileIODescriptor reader2;
    FileIODescriptor writer;
    ASSERT_EQ(FileIO_Open(&reader, path, FIO_READ | FIO_LOCKFILE, FIO_ACT_OPEN), FIO_SUCCESS);
    ASSERT_EQ(FileIO_Open(&reader2, path, FIO_READ | FIO_LOCKFILE, FIO_ACT_OPEN), FIO_SUCCESS);
    // FIO_ACT_OPEN_EMPTY is chosen on purpose: were the file emptied before the lock is held, a
    // refused writer would already have destroyed what the readers are using. The contents are
    // compared below.
    EXPECT_EQ(FileIO_Open(&writer, path, FIO_READ | FIO_WRITE | FIO_LOCKFILE, FIO_ACT_OPEN_EMPTY),
              FIO_LOCK_FAILED);
    EXPECT_EQ(errno, EAGAIN);
    // The wait for the lock is up to 3.5 seconds; nearly all of it must have been spent before
    // giving up.
    EXPECT_GE(skippedNs, 3'400'000'000u);
    EXPECT_EQ(Get("disk"), "text");
    // The first call that can fail from here on gets EIO. That it turns out to be "close" shows
    // that the file is let go before the lock.
    failingCalls = {.countdown = 1, .error = EIO};
    reader = {};  // lets go of the file, then of the lock
    EXPECT_EQ(failingCalls.failed, "close");
    EXPECT_EQ(FileIO_Close(&reader2), FIO_SUCCESS);
    // Succeeds only if both shared locks are gone, including that of the reader whose close
    // failed.
    EXPECT_EQ(FileIO_Open(&writer, path, FIO_WRITE | FIO_LOCKFILE, FIO_ACT_OPEN), FIO_SUCCESS);
}

TEST_F(FileIOTest, MovesTheWholeLengthInPieces) {
    const std::string text = "a text of some length";
    FileIODescriptor file;
    ASSERT_EQ(FileIO_Open(&file, directory_.Path("a"), FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW),
              FIO_SUCCESS);
    // The 21 bytes of the text can't go in one call: in pieces of at most 4 they take six, the
    // last with a single byte.
    failingCalls = {.pieceSize = 4, .interrupt = true};
    size_t moved;
    EXPECT_EQ(FileIO_Write(file, text.data(), text.size(), &moved), FIO_SUCCESS);
    EXPECT_EQ(moved, text.size());
    EXPECT_EQ(FileIO_Seek(file, 2, FIO_SEEK_BEGIN), 2);
    std::string read(text.size(), '\0');
    // From position 2 only 19 of the 21 bytes asked for are left, so the result is FIO_EOF while
    // `moved` still tells that 19 arrived.
    EXPECT_EQ(FileIO_Read(file, read.data(), read.size(), &moved), FIO_EOF);
    EXPECT_EQ(read.substr(0, moved), text.substr(2));
    EXPECT_EQ(FileIO_Read(file, read.data(), 1, &moved), FIO_EOF);
    EXPECT_EQ(moved, 0u);
    // Nothing asked for is nothing missing: a length of 0 succeeds even at the end of the file.
    EXPECT_EQ(FileIO_Read(file, read.data(), 0, &moved), FIO_SUCCESS);
    failingCalls = {};

    FileIODescriptor full;
    // Linux's /dev/full refuses every write with ENOSPC, which gives a full disk without filling
    // one.
    ASSERT_EQ(FileIO_Open(&full, "/dev/full", FIO_WRITE, FIO_ACT_OPEN), FIO_SUCCESS);
    EXPECT_EQ(FileIO_Write(full, text.data(), text.size(), &moved), FIO_DEVICE_FULL);
    EXPECT_EQ(moved, 0u);
}

TEST_F(FileIOTest, ReportsAFailedClose) {
    FileIODescriptor file;
    ASSERT_EQ(
        FileIO_Open(&file, directory_.Path("a"), FIO_WRITE | FIO_LOCKFILE, FIO_ACT_CREATE_NEW),
        FIO_SUCCESS);
    // Set after the open, so that the first call to fail is the close.
    failingCalls = {.countdown = 1, .error = EDQUOT};
    EXPECT_EQ(FileIO_CloseAndUnlink(&file), FIO_ERROR);
    // The lock is released after the failed close, and that clean-up mustn't overwrite errno.
    EXPECT_EQ(errno, EDQUOT);
    EXPECT_FALSE(FileIO_IsValid(file));
    // The file stays because its close failed, and the lock leaves nothing beside it.
    EXPECT_EQ(Names(), Texts{"a"});
}

TEST_F(FileIOTest, Sizes) {
    FileIODescriptor file;
    ASSERT_EQ(FileIO_Open(&file, directory_.Path("a"), FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW),
              FIO_SUCCESS);
    // Growing a file this way leaves a hole: its length is 1 MiB, but no blocks are taken yet.
    ASSERT_TRUE(FileIO_Truncate(file, 1 << 20));
    int64_t logical;
    int64_t allocated;
    ASSERT_EQ(FileIO_GetAllocSize(file, &logical, &allocated), FIO_SUCCESS);
    EXPECT_EQ(logical, 1 << 20);
    EXPECT_EQ(allocated, 0);
    // A block at the end: the space before it must not count as there.
    ASSERT_EQ(FileIO_Pwrite(file, "x", 1, (1 << 20) - 1), FIO_SUCCESS);
    ASSERT_TRUE(FileIO_SetAllocSize(file, 1 << 20));
    ASSERT_EQ(FileIO_GetAllocSize(file, &logical, &allocated), FIO_SUCCESS);
    EXPECT_EQ(logical, 1 << 20);
    EXPECT_GE(allocated, 1 << 20);
    // The file takes at least 1 MiB by now, so a request for 4096 bytes would mean shrinking and
    // is refused.
    EXPECT_FALSE(FileIO_SetAllocSize(file, 4096));
    EXPECT_EQ(errno, EINVAL);

    // A position other than the start or the end, so that the last check notices if probing moves
    // it.
    ASSERT_EQ(FileIO_Seek(file, 5, FIO_SEEK_BEGIN), 5);
    const int64_t largest = FileIO_ProbeMaxFileSize(file);
    EXPECT_TRUE(FileIO_SupportsFileSize(file, largest));
    // The first half also keeps `largest + 1` from overflowing when there is no limit below
    // INT64_MAX.
    EXPECT_TRUE(largest == INT64_MAX || !FileIO_SupportsFileSize(file, largest + 1));
    EXPECT_EQ(FileIO_Seek(file, 0, FIO_SEEK_CURRENT), 5);
}

TEST_F(FileIOTest, StreamsAreClosedByThemselves) {
    Put("a", "line\n");
    FileIODescriptor file;
    ASSERT_EQ(FileIO_Open(&file, directory_.Path("a"), FIO_READ | FIO_WRITE, FIO_ACT_OPEN),
              FIO_SUCCESS);
    FILE* stream = FileIO_OpenStream(file);
    ASSERT_NE(stream, nullptr);
    char line[8];
    EXPECT_STREQ(fgets(line, sizeof line, stream), "line\n");
    EXPECT_GE(fputs("more\n", stream), 0);
    EXPECT_EQ(fclose(stream), 0);
    // fclose wrote out the buffer and closed only the duplicate, so `file` still answers: 5 bytes
    // of "line\n" and 5 of "more\n".
    EXPECT_EQ(FileIO_GetSize(file), 10);
}

// The settings of a machine, reached through a symbolic link.
TEST_F(FileIOTest, ReplacesAFileWholeWhateverFails) {
    std::filesystem::create_directory(directory_.Path("real"));
    std::filesystem::create_symlink("real/vm.cfg", directory_.Path("vm.cfg"));
    for (FailingCalls calls(EIO); calls.Next();) {
        Put("real/vm.cfg", "old");
        // A mode that wouldn't come about by itself: new files get 0600, and a usual umask of 022
        // would take the write bit from others. Finding 0646 afterwards means it was copied.
        ASSERT_EQ(chmod(directory_.Path("vm.cfg").c_str(), 0646), 0);
        FileIODescriptor file;
        ASSERT_EQ(FileIO_Open(&file, directory_.Path("vm.cfg"), FIO_READ | FIO_WRITE, FIO_ACT_OPEN),
                  FIO_SUCCESS);
        // Only the replacement runs under injected failures; the preparation before it and the
        // checks after it don't.
        const bool replaced = calls.Run([&] {
            FileIODescriptor temporary;
            if (FileIO_AtomicTempFile(file, &temporary) != FIO_SUCCESS) {
                return false;
            }
            if (FileIO_Write(temporary, "new", 3) == FIO_SUCCESS &&
                FileIO_AtomicUpdate(&temporary, &file)) {
                return true;
            }
            (void)FileIO_CloseAndUnlink(&temporary);
            return false;
        });
        SCOPED_TRACE(calls.Failed());
        EXPECT_EQ(Get("real/vm.cfg"), replaced ? "new" : "old");
        EXPECT_TRUE(std::filesystem::is_symlink(directory_.Path("vm.cfg")));
        EXPECT_EQ(Names(), (Texts{"real", "vm.cfg"}));
        struct stat status;
        ASSERT_EQ(stat(directory_.Path("vm.cfg").c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0646u);
        EXPECT_EQ(FileIO_GetSize(file), 3);
        char text[3];
        // After a success `file` must already stand for the new file, without being reopened;
        // after a failure it must still read the old one.
        EXPECT_EQ(FileIO_Pread(file, text, 3, 0), FIO_SUCCESS);
        EXPECT_EQ(std::string(text, 3), replaced ? "new" : "old");
        // Not replacing the file is acceptable only in a round where a call was made to fail.
        EXPECT_TRUE(replaced || !calls.Failed().empty());
    }
}

// As a user namespace answers for groups that it doesn't know.
TEST_F(FileIOTest, ReplacesAFileWhoseGroupCannotBeSet) {
    Put("a", "old");
    FileIODescriptor file;
    FileIODescriptor temporary;
    ASSERT_EQ(FileIO_Open(&file, directory_.Path("a"), FIO_READ, FIO_ACT_OPEN), FIO_SUCCESS);
    // Limited to fchown, so that the countdown isn't used up by another call. The temporary file
    // must be made even though its group can't be set.
    failingCalls = {.countdown = 1, .error = EINVAL, .only = "fchown"};
    EXPECT_EQ(FileIO_AtomicTempFile(file, &temporary), FIO_SUCCESS);
    failingCalls = {};
}

TEST(FileIO, Messages) {
    EXPECT_STREQ(FileIO_MsgError(FIO_NOT_FOUND),
                 "@&!*@*@(msg.fileio.notfound)Could not find the file");
    EXPECT_STREQ(FileIO_ErrorEnglish(FIO_DEVICE_FULL), "There is no space left on the device");
    // 13 lies beyond FIO_RESULT_LAST, as a stored number might; it must give a text and not read
    // past the known messages.
    EXPECT_STREQ(FileIO_MsgError(static_cast<FileIOResult>(13)),
                 "@&!*@*@(msg.fileio.unknown)Unknown error");
}

}  // namespace
