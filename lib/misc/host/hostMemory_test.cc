/*
 * Runs HostMemoryRead against small trees of fake kernel files, one tree for each row of a table.
 * A row maps file names to their text. The test writes them below a directory of its own, reads
 * the memory figures back with that directory as root and compares them with the row's numbers.
 * The rows go from a host that tells nothing, over plain meminfo, to limits of both generations of
 * control groups, so that a change to the parsing or to the choice of the smallest limit shows
 * under the row's name.
 */
#include "lib/misc/host/hostMemory.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "lib/misc/testing/testDirectory.h"

namespace {

// What HostMemory holds by default, so a missing file must leave it untouched.
constexpr uint64_t kUnlimited = UINT64_MAX;
constexpr char kMemInfo[] =
    "MemTotal:        1000 kB\nMemFree:          300 kB\nMemAvailable:     600 kB\n"
    "SwapTotal:        200 kB\nSwapFree:         100 kB\n";

// With limits on two levels, group b leaves 512000 - 409600 = 102400 bytes, less than its parent,
// and so decides what is free, while the parent's 409600 decides the RAM. In the first-generation
// row the inactive file cache counts as free: 204800 - 102400 + 51200 = 153600 bytes, which is 150
// << 10. A group that uses more than its limit has 0 free, not a wrapped difference.
TEST(HostMemory, IsWhatTheKernelAndAllControlGroupsAllow) {
    const struct {
        const char* name;
        std::map<std::string, std::string> files;
        uint64_t freeBytes, ramBytes, swapBytes;
    } cases[] = {
        {"nothing told", {}, kUnlimited, kUnlimited, 0},
        {"no groups", {{"proc/meminfo", kMemInfo}}, 600 << 10, 1000 << 10, 200 << 10},
        {"no limits",
         {{"proc/meminfo", kMemInfo},
          {"proc/self/cgroup", "0::/a\n"},
          {"sys/fs/cgroup/a/memory.max", "max\n"},
          {"sys/fs/cgroup/a/memory.current", "1000\n"}},
         600 << 10,
         1000 << 10,
         200 << 10},
        {"limits on two levels, and a cache",
         {{"proc/meminfo", kMemInfo},
          {"proc/self/cgroup", "0::/a/b\n"},
          {"sys/fs/cgroup/a/memory.max", "409600\n"},
          {"sys/fs/cgroup/a/memory.current", "204800\n"},
          {"sys/fs/cgroup/a/memory.stat", "anon 1\ninactive_file 102400\nactive_file 51200\n"},
          {"sys/fs/cgroup/a/b/memory.max", "512000\n"},
          {"sys/fs/cgroup/a/b/memory.current", "409600\n"}},
         100 << 10,
         400 << 10,
         200 << 10},
        {"a container that sees its own group at the top",
         {{"proc/meminfo", kMemInfo},
          {"proc/self/cgroup", "1:name=systemd:/x\n0::/docker/1\n"},
          {"sys/fs/cgroup/memory.max", "102400\n"},
          {"sys/fs/cgroup/memory.current", "204800\n"}},
         0,
         100 << 10,
         200 << 10},
        {"the first generation",
         {{"proc/meminfo", kMemInfo},
          {"proc/self/cgroup", "4:cpu,memory:/a\n1:memoryless:/\nrubbish\n0::/\n"},
          {"sys/fs/cgroup/memory/memory.limit_in_bytes", "9223372036854771712\n"},
          {"sys/fs/cgroup/memory/a/memory.limit_in_bytes", "204800\n"},
          {"sys/fs/cgroup/memory/a/memory.usage_in_bytes", "102400\n"},
          {"sys/fs/cgroup/memory/a/memory.stat", "total_inactive_file 51200\n"}},
         150 << 10,
         200 << 10,
         200 << 10},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const TestDirectory root;
        for (const auto& [name, text] : row.files) {
            const std::filesystem::path path = root.Path(name);
            std::filesystem::create_directories(path.parent_path());
            // The temporary stream is closed at the end of this statement, so the text is in the
            // file before HostMemoryRead opens it.
            std::ofstream(path) << text;
        }
        const HostMemory memory = HostMemoryRead(root.Path());
        EXPECT_EQ(memory.freeBytes, row.freeBytes);
        EXPECT_EQ(memory.ramBytes, row.ramBytes);
        // The first row has no swap space, so its sum stays at UINT64_MAX and doesn't wrap.
        EXPECT_EQ(memory.totalBytes, row.ramBytes + row.swapBytes);
        EXPECT_EQ(memory.freeSwapBytes, row.files.empty() ? 0u : 100u << 10);
    }
}

}  // namespace
