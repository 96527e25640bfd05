/*
 * Checks the host log against real files in a test directory: the exact text, the reading of
 * malformed text, and what a cleanup deletes in which order. Items must be flushed before Text()
 * or Hostlog_Load() can see them. Clean() runs a cleanup with Remove() as its callback, which
 * notes each request in deleted_ and really deletes the object, so that later steps meet the
 * changed directory.
 */
#include "lib/hostlog/hostlog.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <vector>

#include "lib/misc/testing/testDirectory.h"

using testing::ElementsAre;

namespace {

class HostlogTest : public testing::Test {
  protected:
    std::unique_ptr<Hostlog> Create() {
        return Hostlog_Create(path_.c_str(), "uuid", HostlogToFrom::To, HostlogOpType::Nfc);
    }
    std::string MakeFile(const std::string& name, const std::string& text = "text") {
        const std::string path = directory_.Path(name);
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        std::ofstream(path) << text;
        return path;
    }
    std::string Text() const {
        std::ostringstream text;
        text << std::ifstream(path_).rdbuf();
        return text.str();
    }
    // Runs the cleanup; returns what was asked to be deleted, as "TYPE NAME".
    std::vector<std::string> Clean(Hostlog* hostlog, bool success, bool onlyMarked = false) {
        deleted_.clear();
        EXPECT_TRUE(Hostlog_ExecuteCleanup(hostlog, success, onlyMarked, Remove, this));
        return deleted_;
    }
    static bool Remove(HostlogItemType type, const std::string& path, void* data) {
        static HostlogTest* test;
        // Directories left over by a cleanup come with null data, so the test is remembered from
        // the last call that had one. This works because such a call follows the deletion of an
        // item.
        test = data == nullptr ? test : static_cast<HostlogTest*>(data);
        test->deleted_.push_back(std::to_string(static_cast<int>(type)) + " " +
                                 std::filesystem::relative(path, test->directory_.Path()).string());
        std::filesystem::remove_all(path);
        return true;
    }

    const TestDirectory directory_;
    // Initialised from directory_, so it must stay declared after it.
    const std::string path_ = directory_.Path("host.log");
    std::vector<std::string> deleted_;
};

TEST_F(HostlogTest, FileHoldsEverything) {
    auto hostlog = Create();
    Hostlog_Set(hostlog.get(), {.migrationId = 17,
                                .state = HostlogState::Immigrating,
                                .migrateType = MigrateType::InstantClone});
    // The quotes go into the file unescaped, and the reader must still find the whole path. The
    // expected text repeats the path as given, so the test directory's own path must be absolute
    // and free of links.
    const std::string odd = directory_.Path("a \"b\" c");
    EXPECT_TRUE(Hostlog_AddCleanupItem(hostlog.get(), HostlogItemType::Vm, true, odd));
    EXPECT_TRUE(Hostlog_AddCleanupItem(hostlog.get(), HostlogItemType::Disk, false, "/d"));
    EXPECT_TRUE(Hostlog_Flush(hostlog.get()));
    const std::string text =
        "uuid\n17\nimmigrating\nto\ninstant_clone\nnfc\n0\nVm S \"" + odd + "\"\nDisk F \"/d\"\n";
    EXPECT_EQ(Text(), text);

    hostlog = Hostlog_Load(path_);
    ASSERT_NE(hostlog, nullptr);
    EXPECT_TRUE(Hostlog_HasItem(hostlog.get(), odd));
    const HostlogFields read = Hostlog_Get(hostlog.get(), false);
    EXPECT_EQ(read.uuid, "uuid");
    EXPECT_EQ(read.migrateType, MigrateType::InstantClone);
    EXPECT_EQ(read.worldId, std::nullopt);  // 0 is none
    EXPECT_EQ(Hostlog_Get(hostlog.get(), true).worldId, 0);
    EXPECT_TRUE(Hostlog_Flush(hostlog.get()));
    EXPECT_EQ(Text(), text);
}

TEST_F(HostlogTest, MigrationIdsUseAllBits) {
    // These are 2^63 - 1, 2^63 and 2^64 - 1; handling them as signed numbers would spoil the last
    // two.
    for (const uint64_t id : {uint64_t{INT64_MAX}, uint64_t{1} << 63, UINT64_MAX}) {
        const auto hostlog = Create();
        Hostlog_Set(hostlog.get(), {.migrationId = id});
        ASSERT_TRUE(Hostlog_Flush(hostlog.get()));
        EXPECT_EQ(Hostlog_Get(Hostlog_Load(path_).get(), false).migrationId, id);
    }
}

TEST_F(HostlogTest, MalformedFiles) {
    const std::string header = "uuid\n1\nnone\nto\nskelp\nnfc\n5\n";
    // Items start after the seven header lines. With "Disk X" in the middle the count is 1, not 2,
    // because the valid item behind it is no longer read; a blank line has the same effect. A UUID
    // of 47 characters loads even without a line break, one of 48 doesn't.
    struct {
        std::string text;
        int items;  // -1: doesn't load
    } const cases[] = {
        {"", -1},
        {std::string(48, 'u') + "\n1\n", -1},
        {std::string(47, 'u'), 0},
        {"uuid\nx\nwrong\n", 0},
        {header + "Disk S \"/a\"\nFile  F   \"/b\"\n", 2},
        {header + "Disk S \"/a\"\nDisk X \"/b\"\nDisk S \"/c\"\n", 1},
        {header + "Disk S \"/a\"\n\nDisk S \"/b\"\n", 1},
        {header + "disk S \"/a\"\n", 0},
        {header + "Disk S \"\"\n", 0},
        {header + "Disk S \"\n", 0},
        {header + "Disk S /a\n", 0},
        {header + "Disk SF \"/a\"\n", 0},
        {header + "Disk \"/a\"\n", 0},
        {header + "Disk S \"/a\" \n", 0},
        {header + "Disk", 0},
    };
    for (const auto& [text, expected] : cases) {
        SCOPED_TRACE(text);
        std::ofstream(path_) << text;
        const auto hostlog = Hostlog_Load(path_);
        int items = hostlog == nullptr ? -1 : 0;
        if (hostlog != nullptr) {
            Hostlog_ForEachItem(
                hostlog.get(),
                [](bool, HostlogItemType, bool marked, void* data) {
                    EXPECT_FALSE(marked);
                    ++*static_cast<int*>(data);
                },
                &items);
        }
        EXPECT_EQ(items, expected);
    }
    EXPECT_EQ(Hostlog_Load(directory_.Path("missing")), nullptr);
}

TEST_F(HostlogTest, PathsCannotForgeItems) {
    const auto hostlog = Create();
    // Written as it is, the text after the line break would read as an item of its own, Dir S
    // "/home". The path is refused whole, so the flush leaves just the header lines.
    EXPECT_FALSE(
        Hostlog_AddCleanupItem(hostlog.get(), HostlogItemType::File, true, "/a\"\nDir S \"/home"));
    EXPECT_TRUE(Hostlog_Flush(hostlog.get()));
    EXPECT_EQ(Text(), "uuid\n0\nnone\nto\ninvalid\nnfc\n0\n");
}

TEST_F(HostlogTest, CleansUpWhatTheOutcomeCallsFor) {
    const auto hostlog = Create();
    const auto add = [&](HostlogItemType type, bool onSuccess, const std::string& path) {
        EXPECT_TRUE(Hostlog_AddCleanupItem(hostlog.get(), type, onSuccess, path));
    };
    MakeFile("vm/keep.sf");
    MakeFile("other/file");
    add(HostlogItemType::Disk, true, MakeFile("vm/disk1"));
    add(HostlogItemType::File, true, MakeFile("other/file1"));
    // Recorded as a disk, but expected in the cleanup as type 1, a file, because it is empty.
    add(HostlogItemType::Disk, true, MakeFile("vm/empty", ""));
    add(HostlogItemType::File, true, MakeFile("other/file2"));
    add(HostlogItemType::File, false, MakeFile("other/file3"));
    // Doesn't exist, so no deletion is asked for.
    add(HostlogItemType::Disk, true, directory_.Path("vm/gone"));
    add(HostlogItemType::File, true, path_);
    // The first entry keeps its type: the path is deleted once, as type 0, although it is a File
    // here.
    add(HostlogItemType::File, true, directory_.Path("vm/disk1"));  // again
    ASSERT_TRUE(Hostlog_Flush(hostlog.get()));

    // The host log first, then the disks from the last to the first, then the others. The directory
    // that is left with system files goes with its last disk.
    EXPECT_THAT(Clean(hostlog.get(), true), ElementsAre("1 host.log", "1 vm/empty", "0 vm/disk1",
                                                        "2 vm", "1 other/file1", "1 other/file2"));
    EXPECT_THAT(Clean(hostlog.get(), true), ElementsAre());
    // The item for failure has outlasted two cleanups for success. Its directory stays, because
    // other/file was never recorded.
    EXPECT_THAT(Clean(hostlog.get(), false), ElementsAre("1 other/file3"));
}

TEST_F(HostlogTest, RemoteItemsKeepTheHostLog) {
    auto hostlog = Create();
    const std::string remote = directory_.Path("missing/file");
    // The directory of the first path doesn't exist, which makes the item count as out of this
    // host's reach.
    for (const std::string& path : {remote, path_, MakeFile("dir/mine"), MakeFile("dir/other")}) {
        EXPECT_TRUE(Hostlog_AddCleanupItem(hostlog.get(), HostlogItemType::File, true, path));
    }
    ASSERT_TRUE(Hostlog_Flush(hostlog.get()));

    // Marks aren't kept in the file, so after loading only the item that is added again is marked.
    hostlog = Hostlog_Load(path_);
    EXPECT_TRUE(Hostlog_AddCleanupItem(hostlog.get(), HostlogItemType::File, true,
                                       directory_.Path("dir/mine")));
    EXPECT_THAT(Clean(hostlog.get(), true, true), ElementsAre("1 dir/mine"));
    EXPECT_THAT(Clean(hostlog.get(), true), ElementsAre("1 dir/other", "2 dir"));
    EXPECT_TRUE(Hostlog_HasItem(hostlog.get(), remote));
    // The log lists itself for deletion, but the remote item still needs it, so it must remain on
    // disk with both entries.
    EXPECT_TRUE(Hostlog_HasItem(Hostlog_Load(path_).get(), path_));
}

TEST_F(HostlogTest, DeletesNothingWhenTheFileCannotBeWritten) {
    const auto hostlog = Create();
    const std::string file = MakeFile("dir/file");
    EXPECT_TRUE(Hostlog_AddCleanupItem(hostlog.get(), HostlogItemType::File, true, file));
    ASSERT_TRUE(Hostlog_Flush(hostlog.get()));
    const std::string text = Text();

    // Writing past the size limit raises SIGXFSZ, which would end the process; when it is ignored,
    // the write fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Five bytes hold "uuid" and its line break, so the rest can't be written. Only the soft limit
    // is lowered, because an unprivileged process couldn't raise the hard one again.
    const rlimit full = {5, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_FALSE(Hostlog_ExecuteCleanup(hostlog.get(), true, false, Remove, this));
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(Text(), text);
    EXPECT_THAT(deleted_, ElementsAre());
    // The failed run must have kept the items in memory, so that a second attempt deletes them.
    EXPECT_THAT(Clean(hostlog.get(), true), ElementsAre("1 dir/file", "2 dir"));
}

}  // namespace
