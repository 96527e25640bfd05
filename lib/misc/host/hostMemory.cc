#include "lib/misc/host/hostMemory.h"

#include <algorithm>
#include <fstream>
#include <limits>
#include <optional>

namespace {

// The first number behind the name, in a file whose lines begin with names. Without a name, the
// file is nothing but the number, or a word for none.
std::optional<uint64_t> ReadNumber(const std::string& path, const std::string& name = "") {
    std::ifstream file(path);
    uint64_t number;
    if (name.empty()) {
        return file >> number ? std::optional(number) : std::nullopt;
    }
    for (std::string word; file >> word;) {
        if (word == name) {
            return file >> number ? std::optional(number) : std::nullopt;
        }
        file.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
    }
    return std::nullopt;
}

std::optional<uint64_t> ReadMemInfo(const std::string& root, const char* name) {
    constexpr uint64_t kKilobyte = 1024;
    const std::optional<uint64_t> kilobytes = ReadNumber(root + "/proc/meminfo", name);
    return kilobytes ? std::optional(*kilobytes * kKilobyte) : std::nullopt;
}

// Both generations of control groups have the same numbers under other names.
struct GroupFiles {
    const char* mount;
    const char* limit;
    const char* used;
    const char* cached[2];  // in "memory.stat": parts of `used` that the kernel would give up
};
constexpr GroupFiles kUnified = {
    "/sys/fs/cgroup", "/memory.max", "/memory.current", {"inactive_file", "active_file"}};
constexpr GroupFiles kMemoryController = {"/sys/fs/cgroup/memory",
                                          "/memory.limit_in_bytes",
                                          "/memory.usage_in_bytes",
                                          {"total_inactive_file", "total_active_file"}};

// Applies the limits of a group and of all that it is in. A container may not see its own group
// under the path that the kernel tells, but at the top.
void Limit(const std::string& root, const GroupFiles& files, std::string group,
           HostMemory* memory) {
    for (;; group.erase(group.rfind('/'))) {
        const std::string directory = root + files.mount + group;
        if (const std::optional<uint64_t> limit = ReadNumber(directory + files.limit)) {
            uint64_t used = ReadNumber(directory + files.used).value_or(0);
            for (const char* name : files.cached) {
                used -= std::min(ReadNumber(directory + "/memory.stat", name).value_or(0), used);
            }
            memory->freeBytes = std::min(memory->freeBytes, *limit - std::min(used, *limit));
            memory->ramBytes = std::min(memory->ramBytes, *limit);
        }
        if (group.find('/') == std::string::npos) {
            return;
        }
    }
}

}  // namespace

HostMemory HostMemoryRead(const std::string& root) {
    HostMemory memory;
    memory.freeBytes = ReadMemInfo(root, "MemAvailable:").value_or(memory.freeBytes);
    memory.ramBytes = ReadMemInfo(root, "MemTotal:").value_or(memory.ramBytes);
    // Each line is "number:controllers:group".
    std::ifstream groups(root + "/proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {
        const size_t controllers = line.find(':') + 1;
        const size_t group = line.find(':', controllers) + 1;
        if (controllers == 0 || group == 0) {
            continue;
        }
        const std::string names = ',' + line.substr(controllers, group - 1 - controllers) + ',';
        if (names == ",,") {
            Limit(root, kUnified, line.substr(group), &memory);
        } else if (names.find(",memory,") != std::string::npos) {
            Limit(root, kMemoryController, line.substr(group), &memory);
        }
    }
    memory.freeSwapBytes = ReadMemInfo(root, "SwapFree:").value_or(0);
    const uint64_t swapBytes = ReadMemInfo(root, "SwapTotal:").value_or(0);
    memory.totalBytes = memory.ramBytes + std::min(swapBytes, UINT64_MAX - memory.ramBytes);
    return memory;
}

HostMemory HostMemory_Get() { return HostMemoryRead(""); }

bool HostMemory_MayRefusePages() {
    constexpr uint64_t kNever = 2;
    return ReadNumber("/proc/sys/vm/overcommit_memory") == kNever;
}
