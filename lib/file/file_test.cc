// Files and directories by path. Whatever call fails, copies and moves lose neither what they copy
// nor what they replace.
#include "lib/file/file.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/statfs.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "lib/file/testing/failingCalls.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/timeUtil.h"
#include "lib/user/msg.h"

namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;
using Texts = std::vector<std::string>;

// The mount table that the host shows; empty for its own.
std::string mounts;
// The file system of every path; without a size the real one.
struct statfs blockSizes;

// Gives a test its own directory and helpers that write, read and list files by names relative to
// it. Tree turns everything below a directory into sorted strings, so that one comparison shows
// what must be there and also what must not, such as a leftover of a failed copy. The globals
// `mounts` and `blockSizes` steer the replacements of setmntent and statfs; the destructor resets
// them and drops pending messages, so the next test starts without them.
class FileTest : public testing::Test {
  protected:
    ~FileTest() override {
        mounts.clear();
        blockSizes = {};
        Msg_Reset(false);
    }

    std::string Path(const std::string& name) const { return directory_.Path(name); }
    // Makes missing parents, replaces earlier contents and returns the full path. The stream is a
    // temporary, so the text is in the file when the statement ends.
    std::string Put(const std::string& name, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(Path(name)).parent_path());
        std::ofstream(Path(name)) << text;
        return Path(name);
    }
    std::string Get(const std::string& name) const {
        std::stringstream text;
        // A missing file gives an empty string, just like an empty one; tests that care about the
        // difference compare Tree.
        text << std::ifstream(Path(name)).rdbuf();
        return text.str();
    }
    // Everything below the directory, as "NAME" or "NAME=CONTENTS".
    Texts Tree(const std::string& name = "") const {
        Texts tree;
        std::error_code none;
        // With the error code, a missing directory yields no entries instead of an exception.
        // Links to directories are listed but not entered.
        for (const auto& entry : std::filesystem::recursive_directory_iterator(Path(name), none)) {
            const std::string relative =
                std::filesystem::path(entry.path()).lexically_relative(Path(name));
            // is_regular_file follows links, so a link to a file has to be ruled out separately;
            // it appears by its name alone.
            tree.push_back(entry.is_regular_file() && !entry.is_symlink()
                               ? relative + "=" + Get(name + "/" + relative)
                               : relative);
        }
        std::ranges::sort(tree);
        return tree;
    }
    mode_t Mode(const std::string& name) const {
        struct stat status = {};
        EXPECT_EQ(stat(Path(name).c_str(), &status), 0);
        return status.st_mode & 07777;
    }

    const TestDirectory directory_;
};

// ---- Deletion -----------------------------------------------------------------------------------

TEST_F(FileTest, DeletesLinksAndNotWhatTheyLeadTo) {
    Put("file", "");
    std::filesystem::create_directory(Path("real"));
    for (int (*const remove)(const std::string&) :
         {File_Delete, File_Unlink, File_UnlinkIfExists}) {
        std::filesystem::create_symlink("file", Path("link"));
        EXPECT_EQ(remove(Path("link")), 0);
        EXPECT_EQ(Tree(), (Texts{"file=", "real"}));
        // The link is gone by now. Only File_UnlinkIfExists counts that as success.
        EXPECT_EQ(remove(Path("link")) == 0, remove == File_UnlinkIfExists);
        EXPECT_NE(remove(Path("real")), 0);
    }
    // The byte 0xFF occurs in no UTF-8 text, so the path is turned down as invalid.
    EXPECT_EQ(File_Delete("a\xFF"), EINVAL);
}

TEST_F(FileTest, DeletesTreesButNothingOutside) {
    Put("outside/file", "");
    Put("tree/a/b/c", "");
    Put("tree/\xFF", "");  // not a text
    std::filesystem::create_symlink("../outside", Path("tree/link"));
    std::filesystem::create_symlink("tree", Path("top"));
    // Only the link `top` goes. The tree behind it keeps its five entries: a, a/b, a/b/c, the
    // undecodable name and the link.
    EXPECT_TRUE(File_DeleteDirectoryTree(Path("top")));
    EXPECT_EQ(Tree("tree").size(), 5u);
    EXPECT_TRUE(File_EmptyDirectory(Path("tree")));
    EXPECT_TRUE(File_IsEmptyDir(Path("tree")));
    EXPECT_TRUE(File_DeleteDirectoryTree(Path("tree")));
    EXPECT_TRUE(File_DeleteDirectoryTree(Path("tree")));  // gone already
    // tree/link led here, so deleting through it would have emptied this directory.
    EXPECT_EQ(Tree(), (Texts{"outside", "outside/file="}));
    EXPECT_FALSE(File_DeleteDirectoryTree(Path("outside/file")));
}

// ---- Directories --------------------------------------------------------------------------------

TEST_F(FileTest, CreatesDirectories) {
    Put("a/file", "");
    std::string topmost;
    EXPECT_TRUE(File_CreateDirectoryHierarchy(Path("a/b/c"), 0750, &topmost));
    // Of a/b/c only `a` existed, so a/b is the highest directory made, the one whose removal would
    // undo the call.
    EXPECT_EQ(topmost, Path("a/b"));
    EXPECT_EQ(Mode("a/b/c"), 0750u);
    EXPECT_TRUE(File_CreateDirectoryHierarchy(Path("a/b/c/"), 0777, &topmost));
    // Nothing was created this time, and the earlier value must not remain.
    EXPECT_EQ(topmost, "");
    EXPECT_FALSE(File_CreateDirectoryHierarchy(Path("a/file/b")));
    EXPECT_EQ(errno, ENOTDIR);
    EXPECT_TRUE(File_EnsureDirExists(Path("a")));
    EXPECT_FALSE(File_EnsureDirExists(Path("a/file")));
    EXPECT_EQ(errno, ENOTDIR);
}

TEST_F(FileTest, ListsDirectories) {
    // A directory that can't be listed differs from an empty one, which gives an empty list.
    EXPECT_EQ(File_ListDirectory(Path("missing")), std::nullopt);
    EXPECT_EQ(File_ListDirectory(Path("")), Texts());
    EXPECT_TRUE(File_DirHoldsOnlySfFiles(Path("")));
    Put("a.sf", "");
    Put("ü.sf", "");
    EXPECT_THAT(*File_ListDirectory(Path("")), UnorderedElementsAre("a.sf", "ü.sf"));
    EXPECT_TRUE(File_DirHoldsOnlySfFiles(Path("")));
    Put("\xFF", "");
    Put("\xFE", "");
    // The two names that aren't UTF-8 show up as one entry of three replacement characters, not as
    // two entries.
    EXPECT_THAT(*File_ListDirectory(Path("")),
                UnorderedElementsAre("a.sf", "ü.sf", "\uFFFD\uFFFD\uFFFD"));
    EXPECT_FALSE(File_DirHoldsOnlySfFiles(Path("")));
}

// ---- Copying and moving -------------------------------------------------------------------------

TEST_F(FileTest, CopyKeepsOldAndNewWhateverFails) {
    const std::string text(300000, 'x');
    for (const FileOverwrite overwrite : {FileOverwrite::No, FileOverwrite::Yes}) {
        const bool replaces = overwrite == FileOverwrite::Yes;
        for (FailingCalls calls(EIO); calls.Next();) {
            // Each round puts both files back, since the one before may have replaced or removed
            // them.
            Put("new", text);
            std::filesystem::remove(Path("old"));
            if (replaces) {
                Put("old", "old");
                std::filesystem::permissions(Path("old"), std::filesystem::perms{0644});
            }
            const bool copied =
                calls.Run([&] { return File_Copy(Path("new"), Path("old"), overwrite); });
            SCOPED_TRACE(calls.Failed());
            // A copy may get over a failed call, but it may not fail when every call worked.
            EXPECT_TRUE(copied || !calls.Failed().empty());
            // A message is pending exactly when the copy failed; it is dropped afterwards so that
            // the next round starts without one.
            EXPECT_EQ(copied, !Msg_HasPending());
            Msg_Reset(false);
            EXPECT_EQ(Get("new"), text);
            if (copied || replaces) {
                // Either the whole new text or the whole old one, never a mixture. A replaced file
                // keeps its mode 0644; a new one gets 0600.
                EXPECT_EQ(Get("old"), copied ? text : "old");
                EXPECT_EQ(Mode("old"), replaces ? 0644u : 0600u);
            }
            // Counts the source and, if there is one, the destination. A temporary file left
            // behind would make it one more.
            EXPECT_EQ(Tree().size(), copied || replaces ? 2u : 1u);
        }
    }
}

TEST_F(FileTest, CopyReplacesLinksAndNotWhatTheyLeadTo) {
    Put("new", "new");
    Put("precious", "precious");
    // The link leads to another file, to the source itself, and to nothing. Writing through it
    // would destroy `precious`, empty the source, or create `nowhere`.
    for (const char* const target : {"precious", "new", "nowhere"}) {
        std::filesystem::create_symlink(target, Path("link"));
        EXPECT_TRUE(File_Copy(Path("new"), Path("link"), FileOverwrite::Yes)) << Msg_TakeText();
        EXPECT_EQ(Tree(), (Texts{"link=new", "new=new", "precious=precious"}));
        std::filesystem::remove(Path("link"));
    }
}

// Other users' files, on a host that lets nobody give files away.
TEST_F(FileTest, CopyReplacesFilesWhoseOwnerCannotBeKept) {
    for (const int error : {EPERM, EINVAL}) {
        Put("new", "new");
        Put("old", "old");
        // Only fchown fails here, with the two errors that say the owner can't be set. The copy
        // has to go on without it.
        failingCalls = {.countdown = 1, .error = error, .only = "fchown", .alsoFirst = "fchown"};
        EXPECT_TRUE(File_Copy(Path("new"), Path("old"), FileOverwrite::Yes)) << Msg_TakeText();
        // Shows that the owner was really tried; otherwise the test would pass without having
        // checked anything.
        EXPECT_EQ(failingCalls.failed, "fchown");
        EXPECT_EQ(Get("old"), "new");
    }
}

TEST_F(FileTest, CopyRefuses) {
    // Each row must fail with its message and leave the tree as it was. Overwriting doesn't allow
    // a file to be copied onto itself, nor onto a directory, and a link at the destination counts
    // as an existing file.
    const struct {
        const char* source;
        const char* destination;
        FileOverwrite overwrite;
        const char* message;
    } rows[] = {
        {"a", "b", FileOverwrite::No, "Unable to create a new '"},
        {"a", "a", FileOverwrite::Yes, "The file already exists"},
        {"a", "link", FileOverwrite::No, "The file already exists"},
        {"missing", "b", FileOverwrite::Yes, "for read access: Could not find the file."},
        {"a", "missing/b", FileOverwrite::Yes, "Could not find the file"},
        {"a", ".", FileOverwrite::Yes, "Unable to create a new '"},
    };
    Put("a", "a");
    Put("b", "b");
    std::filesystem::create_symlink("a", Path("link"));
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.source << " " << row.destination);
        EXPECT_FALSE(File_Copy(Path(row.source), Path(row.destination), row.overwrite));
        EXPECT_THAT(Msg_TakeText(), HasSubstr(row.message));
        EXPECT_EQ(Tree(), (Texts{"a=a", "b=b", "link"}));
    }
    // The host reports no size for what it generates.
    EXPECT_TRUE(File_Copy("/proc/self/status", Path("status"), FileOverwrite::No));
    // A copy that trusted the reported size of 0 would be empty, so this shows that it reads up to
    // the end.
    EXPECT_THAT(Get("status"), HasSubstr("Pid:"));
}

// Between file systems, which the test makes of any two directories.
TEST_F(FileTest, MoveLosesNothingWhateverFails) {
    for (const bool exists : {false, true}) {
        for (FailingCalls calls(EIO); calls.Next();) {
            Put("new", "new");
            std::filesystem::remove(Path("old"));
            if (exists) {
                Put("old", "old");
            }
            // Starts as true, so that the false expected after a failed rename has to come from
            // File_Move.
            bool renamed = true;
            const bool moved =
                calls.Run([&] { return File_Move(Path("new"), Path("old"), &renamed); });
            SCOPED_TRACE(calls.Failed());
            EXPECT_TRUE(moved);  // by a copy when the first call, the rename, fails
            EXPECT_EQ(renamed, calls.Failed().empty());
            // One entry is left: the source is gone, and the copy has left no temporary file.
            EXPECT_EQ(Tree(), Texts{"old=new"});
        }
    }
}

TEST_F(FileTest, MoveTreeLosesNothingWhateverFails) {
    const Texts tree = {"a", "a/b=b", "a/link", "c=c"};
    for (const bool exists : {false, true}) {
        // EXDEV is what rename reports between two file systems, and it makes the move copy
        // instead.
        for (FailingCalls calls(EXDEV); calls.Next();) {
            (void)File_DeleteDirectoryTree(Path("source"));
            (void)File_DeleteDirectoryTree(Path("target"));
            Put("source/a/b", "b");
            Put("source/c", "c");
            std::filesystem::create_symlink("b", Path("source/a/link"));
            if (exists) {
                Put("target/other", "other");
            }
            const bool moved = calls.Run([&] {
                // The first failure makes it copy; a second one comes in the middle of that.
                failingCalls.alsoFirst = "rename";
                return File_MoveTree(Path("source"), Path("target"), FileOverwrite::No);
            });
            SCOPED_TRACE(calls.Failed());
            Texts all = tree;
            if (exists) {
                // Goes last because Tree sorts its entries and this one follows c.
                all.push_back("other=other");
            }
            // After a success the target holds the whole tree beside what it held before; after a
            // failure the source must still be complete.
            EXPECT_EQ(Tree(moved ? "target" : "source"), moved ? all : tree);
            if (!moved) {
                EXPECT_TRUE(Msg_HasPending());
                // A target that the move created itself is gone again after a failure. One that
                // existed before stays.
                EXPECT_TRUE(exists || !File_Exists(Path("target")));
            }
            Msg_Reset(false);
        }
    }
}

TEST_F(FileTest, NothingMovesIntoItself) {
    Put("a/file", "text");
    Put("a/b/other", "");
    EXPECT_FALSE(File_MoveTree(Path("a"), Path("a/b"), FileOverwrite::Yes));
    // This target doesn't exist yet, so comparing existing directories isn't enough to notice that
    // it lies within the source. A copy would run into its own output.
    EXPECT_FALSE(File_MoveTree(Path("a"), Path("a/new"), FileOverwrite::Yes));
    EXPECT_FALSE(File_CopyTree(Path("a"), Path("a/b"), FileOverwrite::Yes, FileLinks::Follow));
    EXPECT_EQ(Tree(), (Texts{"a", "a/b", "a/b/other=", "a/file=text"}));
}

TEST_F(FileTest, ReplaceFileKeepsPermissions) {
    std::filesystem::permissions(Put("old", "old"), std::filesystem::perms{0640});
    Put("new", "new");
    // Giving a file away takes privileges. Where this fails, the file keeps its owner and the
    // check of the numbers below is passed over.
    const bool isRoot = chown(Path("old").c_str(), 1234, 1235) == 0;
    EXPECT_TRUE(File_ReplaceFile(Path("old"), Path("new")));
    EXPECT_EQ(Tree(), Texts{"old=new"});
    EXPECT_EQ(Mode("old"), 0640u);
    struct stat status;
    ASSERT_EQ(stat(Path("old").c_str(), &status), 0);
    EXPECT_TRUE(!isRoot || (status.st_uid == 1234 && status.st_gid == 1235));
    // The first call used up `new`. The second one has nothing to put in place and must leave
    // `old` untouched.
    EXPECT_FALSE(File_ReplaceFile(Path("old"), Path("new")));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("Failed to duplicate file permissions"));
    EXPECT_EQ(Tree(), Texts{"old=new"});
}

// ---- Attributes and file systems ----------------------------------------------------------------

TEST_F(FileTest, TimesAndPermissions) {
    const std::string path = Put("a", "12345");
    // The second argument adds a fraction of a second. It must survive the round trip exactly,
    // while File_GetModTime returns whole seconds.
    const int64_t time = static_cast<int64_t>(TimeUtil_UnixTimeToNtTime(1'000'000'000, 500));
    ASSERT_TRUE(File_SetTimes(path, {.write = time}));
    FileTimes times;
    ASSERT_TRUE(File_GetTimes(path, &times));
    EXPECT_EQ(times.write, time);
    // -1 stands for a time that isn't known.
    EXPECT_EQ(times.creation, -1);
    // Only the write time was set, to a moment in 2001. The access time is still that of the file
    // made just now.
    EXPECT_GT(times.access, time);
    EXPECT_EQ(File_GetModTime(path), 1'000'000'000);
    EXPECT_FALSE(File_GetTimes(Path("b"), &times));
    // A failed call must not leave the times of the earlier one in place.
    EXPECT_EQ(times.write, -1);
    EXPECT_FALSE(File_SetTimes(Path("b"), {.write = time}));

    ASSERT_TRUE(File_SetFilePermissions(path, 0640));
    ASSERT_TRUE(File_AddExecuteBits(path));
    uint32_t mode;
    ASSERT_TRUE(File_GetFilePermissions(path, &mode));
    // From 0640 to 0750: owner and group gain the execute bit, others gain nothing. The file's
    // type is part of the value.
    EXPECT_EQ(mode, S_IFREG | 0750u);

    FileData data;
    ASSERT_EQ(File_GetData(path, &data), 0);
    EXPECT_EQ(data.type, FileType::Regular);
    EXPECT_EQ(data.size, 5u);
    std::filesystem::create_symlink("nowhere", Path("link"));
    // Here the link is followed, and its target is missing; File_IsSymbolicLink looks at the link
    // itself.
    EXPECT_EQ(File_GetData(Path("link"), &data), ENOENT);
    EXPECT_TRUE(File_IsSymbolicLink(Path("link")));
    EXPECT_TRUE(File_IsCharacterDevice("/dev/null"));

    std::filesystem::create_directory_symlink(".", Path("loop"));
    Put("d/b", "123");
    // 5 bytes of `a` and 3 of `d/b`. Following `loop`, which leads back to the same directory,
    // would count them again and again.
    EXPECT_EQ(File_GetTreeSize(Path("")), 8);
    EXPECT_TRUE(File_IsSameFile(path, Path("loop/a")));
    EXPECT_FALSE(File_IsSameFile(path, Path("d/b")));
}

TEST_F(FileTest, BlockDevices) {
    const std::string top = std::filesystem::canonical(Path(""));
    Put("disk/sub/file", "");
    Put("bound/file", "");
    Put("loop/file", "");
    mounts = "rootfs / rootfs rw 0 0\n/dev/root / ext4 rw 0 0\n";
    // The later of two mounts on the same directory hides the earlier one, so /dev/new is the
    // answer below it.
    mounts += "/dev/old " + top + "/disk ext4 rw 0 0\n/dev/new " + top + "/disk ext4 rw 0 0\n";
    // A bind mount names a directory instead of a device. bound/new/file therefore leads on to
    // disk/sub/new/file and from there to /dev/new, although that file doesn't exist.
    mounts += top + "/disk/sub/ " + top + "/bound none rw,bind 0 0\n";
    // Bound to itself, this directory never leads to a device; the search has to give up instead
    // of going round.
    mounts += top + "/loop " + top + "/loop none rw,bind 0 0\n";
    EXPECT_EQ(File_GetBlockDevice("/"), "/dev/root");
    EXPECT_EQ(File_GetBlockDevice(top + "/other/new"), "/dev/root");
    EXPECT_EQ(File_GetBlockDevice(top + "/disk/sub/file"), "/dev/new");
    EXPECT_EQ(File_GetBlockDevice(top + "/bound/new/file"), "/dev/new");
    EXPECT_EQ(File_GetBlockDevice(top + "/loop/file"), std::nullopt);
}

// As network file systems have them.
TEST_F(FileTest, SpaceIsCountedInFragments) {
    // The blocks are counted in units of f_frsize: 100 * 512 = 51200 bytes are free. With f_bsize
    // it would be 13107200, 256 times too much.
    blockSizes = {.f_bsize = 131072, .f_blocks = 1000, .f_bavail = 100, .f_frsize = 512};
    EXPECT_EQ(File_GetFreeSpace(Path(""), FileMissing::Fail), 51200);
    EXPECT_EQ(File_GetCapacity(Path("")), 512000);
}

TEST_F(FileTest, FileSystems) {
    EXPECT_FALSE(File_IsRemote(Path("")));
    // A path that can't be examined counts as remote.
    EXPECT_TRUE(File_IsRemote(Path("missing")));
    EXPECT_EQ(File_GetFreeSpace(Path("missing/a"), FileMissing::Fail), -1);
    EXPECT_GT(File_GetFreeSpace(Path("missing/a"), FileMissing::UseParent), 0);
    EXPECT_GE(File_GetCapacity(Path("missing")), File_GetFreeSpace(Path(""), FileMissing::Fail));
    EXPECT_EQ(File_GetBlockDevice("/proc/self/status"), "proc");
    EXPECT_TRUE(File_SupportsFileSize("/qev-missing", 1 << 30));
    EXPECT_TRUE(File_Supports4GiBFiles(Path("")));
    // 128 TiB, twice the most that File_GetMaxFileSize may report below.
    EXPECT_FALSE(File_SupportsFileSize(Path(""), uint64_t{1} << 47));
    EXPECT_LE(File_GetMaxFileSize(Path("new")).value_or(0), uint64_t{1} << 46);
    // Between 1 TiB here and 64 TiB above. The line above would accept a missing answer as 0; this
    // one doesn't.
    EXPECT_GE(File_GetMaxFileSize(Path("new")).value_or(0), uint64_t{1} << 40);
    // Finding out about sizes must leave no trial files behind.
    EXPECT_EQ(Tree(), Texts());
}

}  // namespace

// Defined in the program itself, this takes the place of the C library's function. The stream
// reads straight from the string, so `mounts` must not change while it is open.
extern "C" FILE* setmntent(const char* path, const char* mode) noexcept {
    return mounts.empty() ? fopen(path, mode) : fmemopen(mounts.data(), mounts.size(), mode);
}
extern "C" int statfs(const char* path, struct statfs* status) noexcept {
    REAL_CALL(statfs);
    *status = blockSizes;
    // With f_bsize at 0 the real call overwrites the zeros just stored, so tests that set nothing
    // see the host's own numbers.
    return blockSizes.f_bsize != 0 ? 0 : real(path, status);
}
