// Locks on devices, beside other programs that lock them.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "lib/file/fileLock.h"
#include "lib/file/fileLockInt.h"

namespace {

class FileDeviceLockTest : public testing::Test {
  protected:
    void SetUp() override {
        if (geteuid() != 0 && access("/var/lock", W_OK) != 0) {
            GTEST_SKIP() << "no right to lock devices";
        }
    }
    ~FileDeviceLockTest() override { unlink(path_.c_str()); }

    const std::string name_ = "qevtest" + std::to_string(getpid());
    const std::string path_ = "/var/lock/LCK.." + name_;
};

TEST_F(FileDeviceLockTest, IsHeldOnce) {
    EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::Acquired);
    std::string line;
    std::getline(std::ifstream(path_), line);
    EXPECT_EQ(line, std::to_string(getpid()) + " " + FileLockMachineID());
    EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::InUse);
    EXPECT_TRUE(FileLock_ReleaseDeviceLock(name_));
    EXPECT_FALSE(FileLock_ReleaseDeviceLock(name_));
    for (const auto& entry : std::filesystem::directory_iterator("/var/lock")) {
        EXPECT_EQ(entry.path().string().find(name_), std::string::npos) << entry.path();
    }
    EXPECT_EQ(FileLock_AcquireDeviceLock("../etc/x"), FileDeviceLock::Error);
}

TEST_F(FileDeviceLockTest, RespectsLiveOwnersOfAllPrograms) {
    const pid_t child = fork();
    if (child == 0) {
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    const std::string live = std::to_string(getpid());
    const std::string dead = std::to_string(child);
    const struct {
        std::string line;
        FileDeviceLock result;
    } rows[] = {
        {"      " + live + "\n", FileDeviceLock::InUse},  // the process id alone
        {live, FileDeviceLock::InUse},
        {live + " minicom root\n", FileDeviceLock::InUse},
        {live + " " + FileLockMachineID() + "\n", FileDeviceLock::InUse},
        {dead + " AAAAAAAAAAAAAAAA\n", FileDeviceLock::InUse},  // another host
        {"      " + dead + "\n", FileDeviceLock::Acquired},
        {dead + " minicom root\n", FileDeviceLock::Acquired},
        {dead + " " + FileLockMachineID() + "\n", FileDeviceLock::Acquired},
        {"", FileDeviceLock::Acquired},
        {"no process\n", FileDeviceLock::Acquired},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        std::ofstream(path_) << row.line;
        EXPECT_EQ(FileLock_AcquireDeviceLock(name_), row.result);
        unlink(path_.c_str());
    }
}

}  // namespace
