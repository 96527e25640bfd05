// Temporary files and the private directory. The host's temporary directory is the test's own.
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "lib/file/file.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// Checks that the private temporary directory has mode 0700, is made again after its removal, and
// gives way to another name when its mode or type is wrong, and that entries made in it are new
// and private. The constructor points TMPDIR at the test's directory and then removes the safe
// directory that the library names, so the order of its two lines matters. Modes are read with
// lstat, so a link counts as a link.
class FileTempTest : public testing::Test {
  protected:
    FileTempTest() {
        setenv("TMPDIR", base_.c_str(), 1);
        std::filesystem::remove_all(File_GetSafeTmpDir(false).value());  // an earlier test's
    }
    mode_t Mode(const std::string& path) {
        struct stat status = {};
        EXPECT_EQ(lstat(path.c_str(), &status), 0);
        return status.st_mode;
    }

    static inline const TestDirectory directory_;
    const std::string base_ = std::filesystem::canonical(directory_.Path());
    const std::string user_ = getpwuid(geteuid())->pw_name;
};

TEST_F(FileTempTest, TheSafeDirectoryIsPrivate) {
    const std::string path = base_ + "/zorvan-" + user_;
    EXPECT_EQ(File_GetSafeTmpDir(false), path);
    EXPECT_EQ(Mode(path), S_IFDIR | 0700u);
    std::filesystem::remove(path);
    EXPECT_EQ(File_GetSafeTmpDir(false), path);  // created again
    EXPECT_EQ(Mode(path), S_IFDIR | 0700u);

    // Somebody else may look in, or has put a link there.
    for (const bool link : {false, true}) {
        // The second round swaps the directory for a link to an existing directory. That its
        // target is a directory must not make the link acceptable.
        if (link) {
            std::filesystem::remove(path);
            std::filesystem::create_symlink(base_, path);
        } else {
            std::filesystem::permissions(path, std::filesystem::perms{0755});
        }
        const std::string other = File_GetSafeTmpDir(false).value();
        EXPECT_TRUE(other.starts_with(path + "-")) << other;
        EXPECT_EQ(Mode(other), S_IFDIR | 0700u);
        // Asked again, it keeps to the replacement instead of making one more.
        EXPECT_EQ(File_GetSafeTmpDir(false), other);
    }
    const std::string own = File_GetSafeTmpDirPerProcess(false).value();
    EXPECT_TRUE(own.starts_with(path + "_" + std::to_string(getpid()) + "-")) << own;
    EXPECT_EQ(File_GetSafeTmpDirPerProcess(false), own);
    // This removes the link itself and leaves base_, to which it leads.
    std::filesystem::remove(path);
}

TEST_F(FileTempTest, NewEntriesAreNew) {
    const std::string safe = File_GetSafeTmpDir(false).value();
    for (int i = 0; i < 300; i++) {  // more than the first numbers hold
        std::string path;
        const int fd = File_MakeSafeTemp(nullptr, &path);
        ASSERT_GE(fd, 0);
        close(fd);
        ASSERT_TRUE(path.starts_with(safe + "/zorvan")) << path;
        ASSERT_NE(path.find_last_of("13579"), std::string::npos);
        ASSERT_EQ(Mode(path), S_IFREG | 0600u);
        const std::optional<std::string> directory = File_MakeSafeTempSubdir("test");
        ASSERT_TRUE(directory);
        ASSERT_EQ(Mode(*directory), S_IFDIR | 0700u);
    }
    const std::filesystem::directory_iterator entries(safe);
    // Each round leaves one file and one subdirectory, so 300 rounds make 600 entries.
    EXPECT_EQ(std::distance(begin(entries), end(entries)), 600);

    std::string path;
    const int fd = File_MakeSafeTemp((base_ + "/prefix").c_str(), &path);
    EXPECT_GE(fd, 0);
    close(fd);
    EXPECT_TRUE(path.starts_with(base_ + "/prefix"));
    EXPECT_EQ(File_MakeTempFileIn(base_ + "/missing", "a", &path), -1);
    EXPECT_EQ(errno, ENOENT);
}

}  // namespace
