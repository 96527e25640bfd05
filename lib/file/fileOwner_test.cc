#include "lib/file/fileOwner.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "lib/file/fileIO.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

constexpr uid_t kUser = 1234;
constexpr gid_t kGroup = 1235;
constexpr gid_t kShared = 1236;

TEST(FileOwner, NewFilesBesideAUsersMachineAreHis) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs root, who runs another's machine";
    }
    const TestDirectory directory;
    const std::string config = directory.Path("my.qev");
    std::ofstream(config) << "config";
    ASSERT_EQ(chown(config.c_str(), kUser, kGroup), 0);
    const struct {
        const char* what;
        uid_t directoryOwner;
        mode_t directoryMode;
        const char* contents;  // of a file that root has there already
        uid_t user;
        gid_t group;
    } cases[] = {
        {"his directory", kUser, 0755, nullptr, kUser, kGroup},
        {"his directory, which chooses the group", kUser, 02775, nullptr, kUser, kShared},
        {"root's directory", 0, 0777, nullptr, 0, 0},
        {"another's directory", kUser + 1, 0777, nullptr, 0, 0},
        {"a file that root had before", kUser, 0755, "secret", 0, 0},
    };
    const auto make = [](const std::string& path) {
        FileIODescriptor file;
        struct stat status = {};
        EXPECT_EQ(FileIO_Open(&file, path, FIO_READ | FIO_WRITE, FIO_ACT_OPEN_CREATE), FIO_SUCCESS);
        EXPECT_EQ(fstat(file.fd.Get(), &status), 0);
        EXPECT_EQ(FileIO_Close(&file), FIO_SUCCESS);
        return status;
    };
    FileOwner_SetMachine(config);
    int number = 0;
    for (const auto& [what, directoryOwner, mode, contents, user, group] : cases) {
        SCOPED_TRACE(what);
        const std::string place = directory.Path(std::to_string(number++));
        const std::string path = place + "/state";
        std::filesystem::create_directory(place);
        if (contents != nullptr) {
            std::ofstream(path) << contents;
        }
        const bool choosesGroup = (mode & S_ISGID) != 0;
        ASSERT_EQ(chown(place.c_str(), directoryOwner, choosesGroup ? kShared : 0), 0);
        ASSERT_EQ(chmod(place.c_str(), mode), 0);
        const struct stat status = make(path);
        EXPECT_EQ(status.st_uid, user);
        EXPECT_EQ(status.st_gid, group);
    }
    // His link mustn't get him a file in root's directory.
    std::filesystem::create_directory(directory.Path("root"));
    std::filesystem::create_symlink(directory.Path("root/new"), directory.Path("0/link"));
    EXPECT_EQ(make(directory.Path("0/link")).st_uid, 0u);
    EXPECT_TRUE(std::filesystem::exists(directory.Path("root/new")));
    FileOwner_SetMachine("");
}

}  // namespace
