// Host facts from the kernel: clocks, processors, memory, the process's own user and files.
#include "lib/misc/host/hostinfo.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/sysinfo.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>

#include "lib/log/log.h"
#include "lib/misc/encoding/localText.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/misc/page.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"

namespace {

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

}  // namespace

// Clocks

uint64_t Hostinfo_MonotonicTimeNS() {
    // The monotonic clock has no fixed starting point, so only differences between two results
    // mean something.
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
}

int64_t Hostinfo_GetTimeOfDayUS() {
    struct timeval now;
    gettimeofday(&now, nullptr);
    return int64_t{now.tv_sec} * 1'000'000 + now.tv_usec;
}

namespace {

// The start of /proc/uptime as a text in `buffer`. False, and logged, when it can't be read.
bool ReadUptime(char* buffer, size_t size) {
    // One descriptor for all threads, opened by the first call and then kept open; -1 until then.
    static std::atomic<int> kept = -1;
    int fd = kept.load();
    if (fd < 0) {
        fd = open("/proc/uptime", O_RDONLY | O_CLOEXEC);
        if (fd < 0) {
            Warning("HOSTINFO: Failed to open /proc/uptime: %s\n", Err_LastErrnoString());
            return false;
        }
        // Several threads may get here at once. The first one stores its descriptor; the others
        // find the stored one in `other`, close their own and go on with it, so that no descriptor
        // leaks.
        int other = -1;
        if (!kept.compare_exchange_strong(other, fd)) {
            close(fd);
            fd = other;
        }
    }
    // Reading at offset 0 gives the current value each time and leaves the shared file position
    // alone, so threads need no lock. One byte is left for the NUL.
    ssize_t length = pread(fd, buffer, size - 1, 0);
    if (length < 0) {
        const int error = errno;
        // A kept descriptor that fails would fail at each call, so this is logged once in a
        // process.
        static std::atomic<bool> reported = false;
        if (!reported.exchange(true)) {
            Warning("HOSTINFO: Failed to pread /proc/uptime: %s\n", Err_ErrnoToString(error));
        }
        // This descriptor serves the current call alone. The kept one isn't replaced, as another
        // thread may be reading from it.
        fd = open("/proc/uptime", O_RDONLY | O_CLOEXEC);
        if (fd < 0) {
            Warning("HOSTINFO: Failed to retry open /proc/uptime: %s\n", Err_LastErrnoString());
            return false;
        }
        length = read(fd, buffer, size - 1);
        if (length < 0) {
            Warning("HOSTINFO: Failed to read /proc/uptime: %s\n", Err_LastErrnoString());
        }
        // Closed before the length is judged, so that the failing path doesn't leak it.
        close(fd);
        if (length < 0) {
            return false;
        }
    }
    buffer[length] = '\0';
    return true;
}

}  // namespace

uint64_t Hostinfo_UptimeUS() {
    char text[256];
    if (!ReadUptime(text, sizeof text)) {
        return 0;
    }
    double seconds;  // with a point, whatever the locale says
    // The file has two numbers, and parsing stops at the blank behind the first: "350.25 1200.00"
    // gives 350.25 and then 350,250,000 microseconds.
    if (std::from_chars(text, text + strlen(text), seconds).ec != std::errc()) {
        Warning("HOSTINFO: Failed to parse /proc/uptime\n");
        return 0;
    }
    return static_cast<uint64_t>(seconds * 1'000'000);
}

// Processors

int Hostinfo_NumProcessors() {
    // Only a positive count is kept. After a failure the next call reads the list again. Threads
    // that come at the same time may each count, which costs time but needs no lock.
    static std::atomic<int> known = 0;
    if (const int count = known.load(); count > 0) {
        return count;
    }
    File list(Posix_Fopen("/proc/cpuinfo", "r"), fclose);
    int count = 0;
    // An unopened list ends the loop before its first step, so the count stays 0 and the caller
    // gets -1.
    for (std::string line; list && Util_ReadLine(list.get(), &line) == UtilReadLine::Line;) {
        count += line.starts_with("processor");
    }
    if (count == 0) {
        return -1;
    }
    known = count;
    return count;
}

namespace {

// A text of blanks alone becomes empty; the test for npos is needed because substr would throw on
// it.
std::string Trim(const std::string& text) {
    static const char kBlanks[] = " \t\n\v\f\r";
    const size_t first = text.find_first_not_of(kBlanks);
    return first == std::string::npos
               ? ""
               : text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

// Counts the lines that contain `name` and keeps the value of the latest. For processor 1 it stops
// after the second such line; with fewer lines the last value stays, which is how an index beyond
// the end gets the last processor's. Empty when no line has the field, or for a negative index.
std::optional<std::string> GetCpuField(int cpu, const char* name) {
    File list(Posix_Fopen("/proc/cpuinfo", "r"), fclose);
    if (!list) {
        Warning("HOSTINFO: %s: Unable to open /proc/cpuinfo\n", "HostinfoGetCpuInfo");
        return std::nullopt;
    }
    std::optional<std::string> value;
    int found = 0;
    for (std::string line;
         found <= cpu && Util_ReadLine(list.get(), &line) == UtilReadLine::Line;) {
        // The colon is looked for behind the name, and the value is all that follows it: "model
        // name : X 5" gives "X 5".
        const size_t start = line.find(name);
        const size_t colon = start == std::string::npos ? start : line.find(':', start);
        if (colon != std::string::npos) {
            value = Trim(line.substr(colon + 1));
            found++;
        }
    }
    return value;
}

}  // namespace

// Adding a half before the cast rounds to the nearest whole number, so "2399.996" becomes 2400.
// The number is parsed with a point in any locale.
bool Hostinfo_GetCpuMHz(int cpu, uint32_t* mhz) {
    const std::optional<std::string> text = GetCpuField(cpu, "cpu MHz");
    float value;
    if (text &&
        std::from_chars(text->data(), text->data() + text->size(), value).ec == std::errc()) {
        *mhz = static_cast<uint32_t>(value + 0.5);
    }
    return text.has_value();
}

std::optional<std::string> Hostinfo_GetCpuModelName(int cpu) {
    return GetCpuField(cpu, "model name");
}

// Memory and load

namespace {

// The kernel counts in units of mem_unit bytes. A unit of 0 is taken as 1, and the amount is
// widened first so that the product has 64 bits.
uint64_t Bytes(unsigned long amount, const struct sysinfo& info) {
    return uint64_t{amount} * std::max(info.mem_unit, 1u);
}

// What the kernel would give up of its file cache, in pages.
uint64_t CachedPages() {
    File memory(Posix_Fopen("/proc/meminfo", "r"), fclose);
    for (std::string line; memory && Util_ReadLine(memory.get(), &line) == UtilReadLine::Line;) {
        unsigned long kilobytes;
        // The pattern has to match from the start of the line, which keeps "SwapCached:" out. Four
        // kilobytes make a page.
        if (sscanf(line.c_str(), "Cached: %lu", &kilobytes) == 1) {
            return kilobytes / 4;
        }
    }
    return 0;
}

}  // namespace

// The maximum is rounded up to the next step: 1000 MiB with steps of 32 MiB becomes 1024 MiB, or
// 262,144 pages, and 100 MiB with steps of 8 MiB becomes 104 MiB. Nothing is written when sysinfo
// fails.
bool Hostinfo_GetMemoryInfoInPages(uint64_t* minimum, uint64_t* maximum, uint64_t* current) {
    struct sysinfo info;
    if (sysinfo(&info) != 0) {
        return false;
    }
    constexpr uint64_t kMiB = 1024 * 1024;
    const uint64_t total = Bytes(info.totalram, info);
    // The kernel keeps some memory to itself; memory modules come in these steps.
    const uint64_t step = total < 128 * kMiB ? 8 * kMiB : 32 * kMiB;
    *minimum = 128;
    *maximum = (total + step - 1) / step * step >> kPageShift;
    if (current != nullptr) {
        *current = CachedPages() + (Bytes(info.freeram, info) >> kPageShift);
    }
    return true;
}

bool Hostinfo_GetSwapInfoInPages(uint64_t* total, uint64_t* free) {
    struct sysinfo info;
    if (sysinfo(&info) != 0) {
        return false;
    }
    if (total != nullptr) {
        *total = Bytes(info.totalswap, info) >> kPageShift;
    }
    if (free != nullptr) {
        *free = Bytes(info.freeswap, info) >> kPageShift;
    }
    return true;
}

bool Hostinfo_GetLoadAverage(uint32_t* hundredths) {
    double average[3];
    // getloadavg returns how many averages it got, or -1, so anything below 3 is a failure. The
    // result is cut off, not rounded: 1.25 gives 125.
    if (getloadavg(average, 3) < 3) {
        return false;
    }
    *hundredths = static_cast<uint32_t>(static_cast<float>(average[0]) * 100.0f);
    return true;
}

void Hostinfo_LogLoadAverage() {
    double average[3];
    if (getloadavg(average, 3) == 3) {
        Log("LOADAVG: %.2f %.2f %.2f\n", average[0], average[1], average[2]);
    }
}

void Hostinfo_LogMemUsage() {
    const int fd = open("/proc/self/statm", O_RDONLY | O_CLOEXEC);
    if (fd < 0) {
        return;
    }
    char text[64 + 1];
    const ssize_t length = read(fd, text, sizeof text - 1);
    close(fd);
    if (length < 0) {
        return;
    }
    text[length] = '\0';
    // Zeros stand for the fields that the line doesn't have, so the log below never prints unset
    // numbers.
    int n[7] = {};
    sscanf(text, "%d %d %d %d %d %d %d", &n[0], &n[1], &n[2], &n[3], &n[4], &n[5], &n[6]);
    Log("RUSAGE size=%d resident=%d share=%d trs=%d lrs=%d drs=%d dt=%d\n", n[0], n[1], n[2], n[3],
        n[4], n[5], n[6]);
}

// The process itself and others

std::optional<std::string> Hostinfo_GetUser() {
    struct passwd entry;
    struct passwd* found = nullptr;
    char buffer[8192];
    // The call also returns 0 when the user has no entry, and then only the null `found` tells.
    // The real user is asked for, not the effective one.
    if (Posix_Getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 &&
        found != nullptr) {
        // The name lies in `buffer`, so it has to be copied into the result before the function
        // returns.
        return found->pw_name;
    }
    const char* user = Posix_Getenv("USER");
    return user != nullptr ? std::optional<std::string>(user) : std::nullopt;
}

std::optional<std::string> Hostinfo_GetModulePath(HostinfoPrivilege privilege) {
    std::optional<std::string> path;
    switch (privilege) {
        case HostinfoPrivilege::Root: {
            // Lives until the break leaves this block, so the raised rights cover the reading of
            // the link and nothing after it.
            RootScope root;
            path = Posix_ReadLink("/proc/self/exe");
            break;
        }
        case HostinfoPrivilege::Caller:
            path = Posix_ReadLink("/proc/self/exe");
            break;
        default:
            Warning("%s: invalid privilege parameter\n", __func__);
            return std::nullopt;
    }
    if (!path) {
        Warning("HOSTINFO: %s: readlink failed: %s\n", __func__, Err_LastErrnoString());
    }
    return path;
}

std::optional<std::string> Hostinfo_GetLibraryPath(const void* address) {
    Dl_info info;
    // Unlike most calls, dladdr returns 0 for failure, here an address that no loaded object
    // holds.
    if (dladdr(address, &info) == 0) {
        return std::nullopt;
    }
    return LocalText_ToUtf8(info.dli_fname);
}

HostinfoProcess Hostinfo_QueryProcessExistence(pid_t pid) {
    // Signal 0 is checked but not delivered. EPERM means that the process is there and belongs to
    // somebody else.
    if (kill(pid, 0) == 0 || errno == EPERM) {
        return HostinfoProcess::Exists;
    }
    return errno == ESRCH ? HostinfoProcess::Gone : HostinfoProcess::Unknown;
}
