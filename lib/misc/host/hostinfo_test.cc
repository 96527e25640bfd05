#include "lib/misc/host/hostinfo.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysinfo.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"

// The host's memory in these tests.
static struct sysinfo fakeMemory;
int sysinfo(struct sysinfo* info) noexcept {
    *info = fakeMemory;
    return info->totalram == 0 ? -1 : 0;
}

namespace {

std::string ReadFile(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Hostinfo, ClocksRun) {
    const uint64_t monotonic = Hostinfo_MonotonicTimeNS();
    const int64_t wall = Hostinfo_GetTimeOfDayUS();
    EXPECT_GE(Hostinfo_MonotonicTimeNS(), monotonic);
    EXPECT_NEAR(static_cast<double>(wall / 1'000'000), static_cast<double>(time(nullptr)), 2);
    // Both count from the start of the host, up to the time that it slept.
    EXPECT_GE(Hostinfo_UptimeUS() / 1'000'000 + 1, monotonic / 1'000'000'000);
}

TEST(Hostinfo, RoundsMemoryUpToModules) {
    constexpr uint64_t kMiB = 1024 * 1024;
    const struct {
        unsigned long amount;
        unsigned unit;
        uint64_t pages;
    } cases[] = {
        {100 * kMiB, 1, 26'624},         {100 * kMiB, 0, 26'624}, {104 * kMiB, 1, 26'624},
        {1000 * kMiB, 1, 262'144},       {128 * kMiB, 1, 32'768}, {128 * kMiB + 1, 1, 40'960},
        {0x80000000, 65536, 1ull << 35},
    };
    for (const auto& c : cases) {
        fakeMemory = {.totalram = c.amount,
                      .freeram = 2,
                      .totalswap = 8192,
                      .freeswap = 4096,
                      .mem_unit = c.unit};
        uint64_t minimum, maximum, current, swap, freeSwap;
        ASSERT_TRUE(Hostinfo_GetMemoryInfoInPages(&minimum, &maximum, &current));
        EXPECT_EQ(minimum, 128u);
        EXPECT_EQ(maximum, c.pages) << c.amount;
        ASSERT_TRUE(Hostinfo_GetSwapInfoInPages(&swap, &freeSwap));
        EXPECT_EQ(swap, 2 * std::max(c.unit, 1u));
        EXPECT_EQ(freeSwap, std::max(c.unit, 1u));
    }
    fakeMemory = {};
    uint64_t ignored;
    EXPECT_FALSE(Hostinfo_GetMemoryInfoInPages(&ignored, &ignored, nullptr));
}

TEST(Hostinfo, KnowsItsProcessors) {
    EXPECT_GE(Hostinfo_NumProcessors(), static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)));
    const auto model = Hostinfo_GetCpuModelName(0);
    ASSERT_TRUE(model);
    EXPECT_THAT(*model, testing::Not(testing::AnyOf("", testing::StartsWith(" "))));
    EXPECT_TRUE(Hostinfo_GetCpuModelName(100'000));
    EXPECT_EQ(Hostinfo_GetCpuModelName(-1), std::nullopt);
    uint32_t mhz = 0;
    EXPECT_TRUE(Hostinfo_GetCpuMHz(0, &mhz));
    EXPECT_GT(mhz, 100u);
}

TEST(Hostinfo, KnowsItself) {
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_EQ(Hostinfo_GetModulePath(HostinfoPrivilege::Caller), self);
    EXPECT_EQ(Hostinfo_GetModulePath(HostinfoPrivilege::Root), self);
    EXPECT_EQ(Hostinfo_GetModulePath(static_cast<HostinfoPrivilege>(2)), std::nullopt);
    const auto library = Hostinfo_GetLibraryPath(reinterpret_cast<void*>(&Hostinfo_GetLibraryPath));
    ASSERT_TRUE(library);
    EXPECT_THAT(*library, testing::HasSubstr("libqevtest.so"));
    int onTheStack;
    EXPECT_EQ(Hostinfo_GetLibraryPath(&onTheStack), std::nullopt);
    EXPECT_EQ(Hostinfo_QueryProcessExistence(getpid()), HostinfoProcess::Exists);
    const HostinfoMachineID id = Hostinfo_MachineID();
    EXPECT_EQ(id.hardwareAddress >> 48, 0u);
    EXPECT_EQ(id.hostNameHash != 0, Hostinfo_HostNameCached() != nullptr);
}

TEST(Hostinfo, TellsEndedProcesses) {
    const pid_t child = fork();
    if (child == 0) {
        _exit(0);
    }
    ASSERT_EQ(waitpid(child, nullptr, 0), child);
    EXPECT_EQ(Hostinfo_QueryProcessExistence(child), HostinfoProcess::Gone);
}

TEST(Hostinfo, ExecutesPrograms) {
    TestDirectory directory;
    const Descriptor kept(open(directory.Path("kept").c_str(), O_WRONLY | O_CREAT, 0600));
    const Descriptor other(open(directory.Path("other").c_str(), O_WRONLY | O_CREAT, 0600));
    const int keep[] = {kept.Get()};
    const std::string script = "echo yes >&" + std::to_string(kept.Get()) + "; { echo no >&" +
                               std::to_string(other.Get()) + "; } 2>/dev/null; exit 3";
    const int status = Hostinfo_Execute("sh", {"sh", "-c", script}, true, keep);
    EXPECT_EQ(WEXITSTATUS(status), 3);
    EXPECT_EQ(ReadFile(directory.Path("kept")), "yes\n");
    EXPECT_EQ(ReadFile(directory.Path("other")), "");
    EXPECT_EQ(WEXITSTATUS(Hostinfo_Execute("/no/such/program", {"x"}, true)), 127);
    EXPECT_EQ(Hostinfo_Execute("", {}, true), 1);
    EXPECT_EQ(Hostinfo_Execute("true", {"\xFF"}, true), -1);
}

TEST(Hostinfo, DaemonizesPrograms) {
    TestDirectory directory;
    const std::string pidPath = directory.Path("pid");
    const std::string where = directory.Path("where");
    const std::string end = directory.Path("end");
    ASSERT_EQ(mkfifo(end.c_str(), 0600), 0);
    ASSERT_TRUE(Hostinfo_Daemonize("/bin/sh", {"sh", "-c", "read x <" + end + "; pwd >" + where},
                                   HOSTINFO_DAEMONIZE_LOCK_PID_FILE, pidPath.c_str()));
    const pid_t pid = std::stoi(ReadFile(pidPath));
    EXPECT_EQ(ReadFile(pidPath), std::to_string(pid) + "\n");
    EXPECT_NE(getsid(pid), getsid(0));
    // One at a time, and the running one keeps its file.
    EXPECT_FALSE(Hostinfo_Daemonize("/bin/true", {"true"}, HOSTINFO_DAEMONIZE_LOCK_PID_FILE,
                                    pidPath.c_str()));
    EXPECT_EQ(ReadFile(pidPath), std::to_string(pid) + "\n");

    const Descriptor order(open(end.c_str(), O_RDWR));
    ASSERT_EQ(write(order.Get(), "\n", 1), 1);
    const Descriptor file(open(pidPath.c_str(), O_RDONLY));
    ASSERT_EQ(flock(file.Get(), LOCK_EX), 0);  // free once the daemon has ended
    EXPECT_EQ(ReadFile(where), "/\n");
}

TEST(Hostinfo, TellsWhyADaemonDidntStart) {
    TestDirectory directory;
    const std::string pidPath = directory.Path("pid");
    EXPECT_FALSE(Hostinfo_Daemonize("/no/such/program", {"x"}, 0, pidPath.c_str()));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(std::filesystem::exists(pidPath));
    EXPECT_FALSE(Hostinfo_Daemonize("/bin/true", {"\xFF"}, 0, nullptr));
    EXPECT_EQ(errno, EINVAL);
    EXPECT_EQ(waitpid(-1, nullptr, 0), -1);
}

}  // namespace
