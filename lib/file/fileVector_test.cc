// Memory lists and offsets: every byte arrives in its place, however the host splits the work.
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <set>

#include "lib/file/fileIO.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// Writes and reads memory lists and compares the bytes, while failingCalls makes the host's calls
// come up short or fail. Numbered gives each byte a value that depends on its place, and Split
// lays a list over such a text without copying, so data in the wrong place shows in a plain
// comparison. failingCalls is shared by the whole program: tests set it right before the calls
// they examine, and the fixture clears it. The last test takes the shared pool from set-up to
// exit.
std::string Numbered(size_t length) {
    std::string text(length, '\0');
    for (size_t i = 0; i < length; i++) {
        // Seven is odd, so the 256 bytes of a block all differ, and i / 256 shifts each block by
        // one against the one before: byte 0 is 0, byte 256 is 1.
        text[i] = static_cast<char>(i * 7 + i / 256);
    }
    return text;
}

// The text as a list of entries with these sizes.
std::vector<iovec> Split(std::string* text, const std::vector<size_t>& sizes) {
    std::vector<iovec> entries;
    size_t offset = 0;
    for (const size_t size : sizes) {
        // The entries point into the string, which must not be reallocated while they are in use.
        entries.push_back({text->data() + offset, size});
        offset += size;
    }
    EXPECT_EQ(offset, text->size());
    return entries;
}

class FileVectorTest : public testing::Test {
  protected:
    FileVectorTest() {
        EXPECT_EQ(
            FileIO_Open(&file_, directory_.Path("disk"), FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW),
            FIO_SUCCESS);
    }
    // Also after a failed ASSERT, which leaves the test before its own reset.
    ~FileVectorTest() override { failingCalls = {}; }

    const TestDirectory directory_;
    FileIODescriptor file_;
};

TEST_F(FileVectorTest, MovesEveryByteToItsPlace) {
    // This is 21474836485. Cut to 32 bits it would be 5, and the check of the file's size would
    // notice.
    constexpr int64_t kOffset = (int64_t{5} << 32) + 5;
    const std::vector<size_t> lists[] = {
        {1000},
        {0, 512, 0, 0, 488, 0},
        {1, 2, 3, 4, 5, 6, 7, 8, 9, 10},  // small ones go through a buffer
        std::vector<size_t>(2000, 3),     // more than one system call takes
        {100000, 1, 200000},
        std::vector<size_t>(100, 16000),  // and more than the buffer holds
    };
    for (const auto& sizes : lists) {
        for (const size_t pieceSize : {size_t{0}, size_t{37}, size_t{65536}}) {
            SCOPED_TRACE(testing::Message()
                         << sizes.size() << " of " << sizes[0] << " in pieces of " << pieceSize);
            const size_t size = std::accumulate(sizes.begin(), sizes.end(), size_t{0});
            // Leaves out rounds with too many calls: 1600000 bytes in pieces of 37 would take
            // 43243, while 300001 bytes take about 8108 and are run.
            if (pieceSize != 0 && size / pieceSize > 10000) {
                continue;
            }
            std::string text = Numbered(size);
            std::string read(size, '\0');
            const std::vector<iovec> source = Split(&text, sizes);
            const std::vector<iovec> target = Split(&read, sizes);
            for (const bool positional : {true, false}) {
                ASSERT_TRUE(FileIO_Truncate(file_, 0));
                ASSERT_EQ(FileIO_Seek(file_, kOffset, FIO_SEEK_BEGIN), kOffset);
                failingCalls = {.pieceSize = pieceSize, .interrupt = pieceSize != 0};
                size_t moved;
                EXPECT_EQ(positional ? FileIO_Pwritev(file_, source, kOffset, size, &moved)
                                     : FileIO_Writev(file_, source, size, &moved),
                          FIO_SUCCESS);
                EXPECT_EQ(moved, size);
                EXPECT_EQ(FileIO_GetSize(file_), static_cast<int64_t>(size) + kOffset);
                // Transfers at an offset must not touch the file's position; the others must leave
                // it behind the last byte.
                EXPECT_EQ(FileIO_Seek(file_, 0, FIO_SEEK_CURRENT),
                          positional ? kOffset : static_cast<int64_t>(size) + kOffset);

                ASSERT_EQ(FileIO_Seek(file_, kOffset, FIO_SEEK_BEGIN), kOffset);
                // The length stays the same, so `target` still points into this string.
                read.assign(size, '\0');
                EXPECT_EQ(positional ? FileIO_Preadv(file_, target, kOffset, size, &moved)
                                     : FileIO_Readv(file_, target, size, &moved),
                          FIO_SUCCESS);
                EXPECT_TRUE(read == text);

                // One byte more than there is.
                read.assign(size, '\0');
                ASSERT_EQ(FileIO_Seek(file_, kOffset + 1, FIO_SEEK_BEGIN), kOffset + 1);
                EXPECT_EQ(positional ? FileIO_Preadv(file_, target, kOffset + 1, size, &moved)
                                     : FileIO_Readv(file_, target, size, &moved),
                          FIO_EOF);
                // A list of 1000 bytes gets 999. The end of the file is reported together with the
                // count, and the bytes before it are delivered.
                EXPECT_EQ(moved, size - 1);
                EXPECT_TRUE(read.substr(0, size - 1) == text.substr(1));
                failingCalls = {};
            }
        }
    }
}

// As direct I/O refuses unaligned memory: also after a part has been moved.
TEST_F(FileVectorTest, GoesThroughABufferWhereTheHostRefusesTheList) {
    std::string text = Numbered(3000);
    const std::vector<iovec> source = Split(&text, {1000, 1500, 500});
    // The first call is refused with the whole list, the second after a piece of 1000 bytes, when
    // two entries with 2000 bytes are left for the buffer.
    for (const int refusedCall : {1, 2}) {
        SCOPED_TRACE(refusedCall);
        ASSERT_TRUE(FileIO_Truncate(file_, 0));
        failingCalls = {.countdown = refusedCall, .error = EINVAL, .pieceSize = 1000};
        EXPECT_EQ(FileIO_Pwritev(file_, source, 0, text.size()), FIO_SUCCESS);
        std::string read(3000, '\0');
        const std::vector<iovec> target = Split(&read, {1000, 1500, 500});
        failingCalls = {.countdown = refusedCall, .error = EINVAL, .pieceSize = 1000};
        EXPECT_EQ(FileIO_Preadv(file_, target, 0, read.size()), FIO_SUCCESS);
        EXPECT_TRUE(read == text);
    }
    // EIO is no refusal of the list, so nothing is tried again through a buffer. `moved` starts at
    // 1 to show that it is set to 0.
    failingCalls = {.countdown = 1, .error = EIO};
    size_t moved = 1;
    EXPECT_EQ(FileIO_Pwritev(file_, source, 0, text.size(), &moved), FIO_ERROR);
    EXPECT_EQ(moved, 0u);
    // Taken as -1, this offset would mean the file's position, and the write would succeed.
    EXPECT_EQ(FileIO_Pwrite(file_, text.data(), 1, UINT64_MAX), FIO_ERROR);
}

// Whole blocks in memory that isn't aligned.
TEST_F(FileVectorTest, DirectTransfers) {
    FileIODescriptor file;
    if (FileIO_Open(&file, directory_.Path("disk"), FIO_READ | FIO_WRITE | FIO_DIRECT,
                    FIO_ACT_OPEN) != FIO_SUCCESS) {
        GTEST_SKIP() << "not on this file system";
    }
    constexpr size_t kSize = 3 << 20;  // more than the buffer holds
    std::string text = Numbered(kSize);
    std::string read(kSize, '\0');
    // The entries start 0, 1000 and 4097 bytes into the text, so they can't all be aligned,
    // wherever the string lies.
    const std::vector<size_t> sizes = {1000, 3097, kSize - 4097};
    EXPECT_EQ(FileIO_Pwritev(file, Split(&text, sizes), 4096, kSize), FIO_SUCCESS);
    EXPECT_EQ(FileIO_Seek(file, 4096, FIO_SEEK_BEGIN), 4096);
    EXPECT_EQ(FileIO_Readv(file, Split(&read, sizes), kSize), FIO_SUCCESS);
    EXPECT_TRUE(read == text);
    read.assign(kSize, '\0');
    // Through the descriptor opened without FIO_DIRECT, to see that ordinary reads find the same
    // bytes.
    EXPECT_EQ(FileIO_Preadv(file_, Split(&read, sizes), 4096, kSize), FIO_SUCCESS);
    EXPECT_TRUE(read == text);

    // The file ends within a block.
    ASSERT_TRUE(FileIO_Truncate(file, 5000));
    void* const block = FileIOAligned_PoolMalloc(8192);
    // Aligned halves, which the host takes as they are. The file's 5000 bytes end 904 bytes into
    // the second, so the rest would start off a block boundary.
    const iovec halves[] = {{block, 4096}, {static_cast<char*>(block) + 4096, 4096}};
    size_t moved;
    EXPECT_EQ(FileIO_Preadv(file, halves, 0, 8192, &moved), FIO_EOF);
    EXPECT_EQ(moved, 5000u);
    // Cut to 8192 bytes, the list is 1000, 3097 and 4095; unaligned, it reaches the same result
    // through the buffer.
    EXPECT_EQ(FileIO_Preadv(file, Split(&read, sizes), 0, 8192, &moved), FIO_EOF);
    EXPECT_EQ(moved, 5000u);
    EXPECT_EQ(FileIO_Seek(file, 0, FIO_SEEK_BEGIN), 0);
    EXPECT_EQ(FileIO_Read(file, block, 8192, &moved), FIO_EOF);
    EXPECT_EQ(moved, 5000u);
    EXPECT_TRUE(FileIOAligned_PoolFree(block));
}

TEST_F(FileVectorTest, TakesTheFirstBytesOfLongerLists) {
    std::string text = Numbered(10);
    const std::vector<iovec> entries = Split(&text, {4, 4, 2});
    EXPECT_EQ(FileIO_Pwritev(file_, entries, 0, 7), FIO_SUCCESS);
    EXPECT_EQ(FileIO_GetSize(file_), 7);
    // The list holds 10 bytes. The size of 7 at the end shows that nothing was written before the
    // refusal.
    EXPECT_EQ(FileIO_Pwritev(file_, entries, 0, 11), FIO_ERROR);
    EXPECT_EQ(FileIO_Pwritev(file_, {}, 0, 0), FIO_ERROR);
    EXPECT_EQ(FileIO_Pwritev(file_, entries, 0, 0), FIO_SUCCESS);
    EXPECT_EQ(FileIO_GetSize(file_), 7);
}

// Needs every buffer of the pool for itself, and leaves the pool without its lock.
TEST(FileIOAligned, PoolLendsThirtyBuffers) {
    FileIO_OptionsInit();
    EXPECT_EQ(FileIOAligned_PoolMalloc((1 << 20) + 1), nullptr);
    std::set<void*> buffers;
    while (void* buffer = FileIOAligned_PoolMalloc(1 << 20)) {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer) % 4096, 0u);
        EXPECT_TRUE(buffers.insert(buffer).second);
    }
    EXPECT_EQ(buffers.size(), 30u);
    EXPECT_FALSE(FileIOAligned_PoolFree(&buffers));
    void* const middle = *std::next(buffers.begin(), 13);
    EXPECT_TRUE(FileIOAligned_PoolFree(middle));
    // Once returned, it lies behind the lent places, where the search doesn't look.
    EXPECT_FALSE(FileIOAligned_PoolFree(middle));
    EXPECT_EQ(FileIOAligned_PoolMalloc(1), middle);  // still warm
    buffers.erase(middle);
    for (void* buffer : buffers) {
        EXPECT_TRUE(FileIOAligned_PoolFree(buffer));
    }
    // `middle` is still lent here, so exit frees the other 29 and leaves this one valid.
    FileIOAligned_PoolExit();
    memset(middle, 1, 1 << 20);  // its user's now
    EXPECT_FALSE(FileIOAligned_PoolFree(middle));
    free(middle);
    EXPECT_EQ(FileIOAligned_PoolMalloc(1), nullptr);
}

}  // namespace
