// Locks on devices, beside other programs that lock them: minicom, where it is installed.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>

#include "lib/file/fileLock.h"
#include "lib/file/fileLockInt.h"
#include "lib/misc/descriptor.h"

namespace {

// What others do while the test's thread sleeps.
std::function<void()> whileAsleep;

// The process id in the name keeps two runs at once from meeting on one lock file. The destructor
// also runs after a skip or a failed assertion, so no test leaves its file in the shared
// directory.
class FileDeviceLockTest : public testing::Test {
  protected:
    void SetUp() override {
        if (geteuid() != 0 && access("/var/lock", W_OK) != 0) {
            GTEST_SKIP() << "no right to lock devices";
        }
    }
    ~FileDeviceLockTest() override { unlink(path_.c_str()); }

    // Must stay ahead of `path_`, whose initializer reads it.
    const std::string name_ = "qevtest" + std::to_string(getpid());
    const std::string path_ = "/var/lock/LCK.." + name_;
};

TEST_F(FileDeviceLockTest, IsHeldOnce) {
    EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::Acquired);
    std::string line;
    std::getline(std::ifstream(path_), line);
    EXPECT_EQ(line, std::to_string(getpid()) + " " + FileLockMachineID());
    // The same process gets no second lock: the file names a live process, and that this is the
    // caller makes no difference.
    EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::InUse);
    EXPECT_TRUE(FileLock_ReleaseDeviceLock(name_));
    EXPECT_FALSE(FileLock_ReleaseDeviceLock(name_));
    // Looks for the name anywhere in an entry, which finds a left-over LTMP.. file as well as an
    // LCK.. one.
    for (const auto& entry : std::filesystem::directory_iterator("/var/lock")) {
        EXPECT_EQ(entry.path().string().find(name_), std::string::npos) << entry.path();
    }
    EXPECT_EQ(FileLock_AcquireDeviceLock("../etc/x"), FileDeviceLock::Error);
}

TEST_F(FileDeviceLockTest, RespectsLiveOwnersOfAllPrograms) {
    // The child is there to yield the id of a dead process. Without waitpid it would stay a
    // zombie, for which kill(pid, 0) still succeeds, and its locks would look held.
    const pid_t child = fork();
    if (child == 0) {
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    const std::string live = std::to_string(getpid());
    const std::string dead = std::to_string(child);
    // What follows the id decides whether it is looked up here. The 16 letters A have the form of
    // a machine's id, so that dead process counts as another host's and holds its lock; "minicom"
    // has 7 characters and doesn't.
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
        // The unnamed stream closes at the end of the statement, so the line is in the file before
        // the lock is tried.
        std::ofstream(path_) << row.line;
        EXPECT_EQ(FileLock_AcquireDeviceLock(name_), row.result);
        unlink(path_.c_str());
    }
}

// Debian lets everybody make files there.
TEST_F(FileDeviceLockTest, IgnoresLocksInTheNameOfOthers) {
    constexpr uid_t kOther = 4321;
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs root";
    }
    const pid_t process = fork();
    if (process == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        _exit(setuid(kOther) == 0 ? pause() : 1);
    }
    const auto write = [&](pid_t named, const char* more) {
        std::ofstream(path_) << named << more << '\n';
        EXPECT_EQ(chown(path_.c_str(), kOther, kOther), 0);
    };
    // Until the child has changed its user, the file's owner doesn't run the process it names, so
    // the lock is ignored, replaced and acquired. Each round therefore writes the file again.
    while (std::filesystem::exists("/proc/" + std::to_string(process)) &&
           FileLock_AcquireDeviceLock(name_) != FileDeviceLock::InUse) {  // until it is that user's
        write(process, "");
    }
    // Process 1 is alive but not that user's. The second text names another host, where nobody can
    // look up whose process it is, so that file doesn't count either.
    for (const char* const more : {"", " AAAAAAAAAAAAAAAA"}) {
        write(1, more);
        EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::Acquired) << more;
        EXPECT_TRUE(FileLock_ReleaseDeviceLock(name_));
    }
    // Whoever can read a file can also hold its lock, by which two who remove it don't meet.
    std::ofstream(path_) << "no process";
    // A flock belongs to the open file, so this one hinders the acquiring code even within one
    // process. That code gives up after ten tries and goes on without it.
    const Descriptor held(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    ASSERT_EQ(flock(held.Get(), LOCK_EX), 0);
    EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::Acquired);
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
}

TEST_F(FileDeviceLockTest, GivesOtherProgramsTimeToWrite) {
    std::ofstream file(path_);
    // The first read finds the file empty, the sleep after it runs this, and the second read sees
    // the id. std::endl flushes; a mere newline could stay in the stream's buffer.
    whileAsleep = [&] { file << getpid() << std::endl; };
    EXPECT_EQ(FileLock_AcquireDeviceLock(name_), FileDeviceLock::InUse);
    // The function refers to the local `file`, so it must not outlive the test.
    whileAsleep = nullptr;
}

// A terminal program on a device of ours. What it prints can be read from `Output`.
class Minicom {
  public:
    explicit Minicom(const char* device) {
        pid_ = forkpty(&output_, nullptr, nullptr, nullptr);
        if (pid_ == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            setenv("TERM", "xterm", 1);
            execlp("minicom", "minicom", "-D", device, nullptr);
            _exit(127);
        }
    }
    // SIGKILL leaves the program no chance to remove its lock file, which the test needs as a
    // stale one. Waiting for it makes its id that of a dead process.
    ~Minicom() {
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
        close(output_);
    }
    // Reads until the text comes. False when the program ends without it.
    bool Prints(const std::string& text) const {
        std::string all;
        char buffer[256];
        // Searches all that has come so far, since a read can end in the middle of the text.
        while (all.find(text) == std::string::npos) {
            const ssize_t length = read(output_, buffer, sizeof buffer);
            if (length <= 0) {
                return false;
            }
            all.append(buffer, static_cast<size_t>(length));
        }
        return true;
    }

  private:
    pid_t pid_;
    int output_;
};

TEST_F(FileDeviceLockTest, SharesWithMinicom) {
    if (system("command -v minicom >/dev/null") != 0) {
        GTEST_SKIP() << "no minicom";
    }
    int device;
    int terminal;
    char path[64];
    ASSERT_EQ(openpty(&device, &terminal, path, nullptr, nullptr), 0);
    std::string name = path + strlen("/dev/");  // minicom's name for /dev/pts/3 is pts_3
    std::ranges::replace(name, '/', '_');
    {
        const Minicom minicom(path);
        ASSERT_TRUE(minicom.Prints("Welcome to minicom"));
        EXPECT_EQ(FileLock_AcquireDeviceLock(name), FileDeviceLock::InUse);
    }
    EXPECT_EQ(FileLock_AcquireDeviceLock(name), FileDeviceLock::Acquired);  // it was killed
    // The unnamed program lives until the end of the statement, and is then killed.
    EXPECT_TRUE(Minicom(path).Prints("is locked"));
    EXPECT_TRUE(FileLock_ReleaseDeviceLock(name));
    EXPECT_TRUE(Minicom(path).Prints("Welcome to minicom"));
    // The last program was killed while it held the lock. The fixture removes only `path_`, so its
    // file has to go here; the release goes by name and doesn't ask who the owner is.
    FileLock_ReleaseDeviceLock(name);
    close(device);
    close(terminal);
}

}  // namespace

// Takes the place of the C library's function in the whole test program, so sleeps that go through
// it take no time and `whileAsleep` runs instead. Returning 0 says that the full time has passed,
// so that nobody sleeps again for a rest.
extern "C" int nanosleep(const timespec*, timespec*) {
    if (whileAsleep) {
        whileAsleep();
    }
    return 0;
}
