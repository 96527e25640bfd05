// Core dumps through a forked child, and where they are.
#include "lib/sig/coreDump.h"

#include <glob.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/utsname.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/misc/page.h"
#include "lib/panic/panicSupport.h"
#include "lib/sig/sig.h"

namespace {

constexpr int kWaitSeconds = 120;
constexpr int kQuietSeconds = 10;  // before the wait is logged

struct Region {
    char* address;
    size_t length;  // whole pages
    bool include;
};

struct Regions {
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("coreDumpRegions", 0xff000000)};
    std::map<char*, Region> byAddress;
};
std::unique_ptr<Regions> regions;

bool setUid;

// The child of a process with many threads: nothing here may allocate, lock or log.

// Puts private memory with the same contents in a region's place, which the kernel then dumps.
// Pages that can't be read stay as they are.
void MakePrivate(const Region& region) {
    char copy[kPageSize];
    for (size_t offset = 0; offset < region.length; offset += kPageSize) {
        char* const page = region.address + offset;
        if (CoreDump_ReadMemory(copy, page, kPageSize) &&
            mmap(page, kPageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED,
                 -1, 0) == page) {
            memcpy(page, copy, kPageSize);
        }
    }
}

// The kernel writes no core of a process that has changed its user, unless that process says that
// it may be read: safe only once it can't become root again.
void GiveUpRoot() {
    Id_SetRESUid(kIdNone, getuid(), kIdNone);
    if (!setUid || prctl(PR_GET_DUMPABLE) == 1) {
        return;
    }
    const uid_t user = Id_RaiseToRoot();
    if (user != kIdNone && Id_SetUid(user) == 0 && Id_SetRESUid(kIdNone, 0, kIdNone) != 0) {
        prctl(PR_SET_DUMPABLE, 1);
    }
}

[[noreturn]] void DumpCoreOfChild() {
    // A fault in here must end the child, not start another dump.
    for (int signal : {SIGABRT, SIGSEGV, SIGBUS, SIGILL, SIGFPE}) {
        struct sigaction action = {};
        action.sa_handler = SIG_DFL;
        sigaction(signal, &action, nullptr);
    }
    if (regions != nullptr) {
        for (const auto& [address, region] : regions->byAddress) {
            if (region.include) {
                MakePrivate(region);
            } else {
                munmap(region.address, region.length);
            }
        }
    }
    GiveUpRoot();
    sigset_t abort;
    sigemptyset(&abort);
    sigaddset(&abort, SIGABRT);
    syscall(SYS_tgkill, getpid(), gettid(), SIGABRT);
    pthread_sigmask(SIG_UNBLOCK, &abort, nullptr);
    _exit(1);
}

void LogCoreFile(pid_t pid) {
    std::string pattern;
    std::getline(std::ifstream("/proc/sys/kernel/core_pattern"), pattern);
    int usesPid = 0;
    std::ifstream("/proc/sys/kernel/core_uses_pid") >> usesPid;
    if (const auto name = SigGetCoreFileName(pattern, usesPid != 0, pid)) {
        Log("A core file is available in \"%s\"\n", name->c_str());
    } else {
        Log("%s: SigGetCoreFileName failure\n", "Sig_CoreDump");
    }
}

void WaitForChild(pid_t pid) {
    for (int second = 0; second < kWaitSeconds; second++) {
        int status = 0;
        pid_t ended = 0;
        for (int i = 0; i < 100 && ended == 0; i++) {
            ended = waitpid(pid, &status, WNOHANG);
            if (ended == 0) {
                usleep(10'000);
            }
        }
        if (ended == -1) {
            Log("Failed to wait for child process %d: %s.\n", pid, Err_LastErrnoString());
            return;
        }
        if (ended == pid) {
            if (WCOREDUMP(status)) {
                Log("Core dumped.\n");
                if (Panic_CanAllocate()) {
                    LogCoreFile(pid);
                }
            } else {
                Log("Child process %d failed to dump core (status %#x).\n", pid, status);
            }
            return;
        }
        if (second >= kQuietSeconds) {
            Log("Waiting (waitpid returned %d, status: %#x) for child process %d to dump core...\n",
                ended, status, pid);
        }
    }
    Log("Timed out waiting for child process %d.\n", pid);
}

// The part of a name that a "%" and this letter of the core pattern stand for; "*" where only the
// kernel knows.
std::string Expand(char specifier, pid_t pid) {
    utsname host;
    switch (specifier) {
        case '%':
            return "%";
        case 'p':
        case 'P':
            return std::to_string(pid);
        case 's':
            return std::to_string(SIGABRT);
        case 'u':
            return std::to_string(getuid());
        case 'g':
            return std::to_string(getgid());
        case 'h':
            return uname(&host) == 0 ? host.nodename : "*";
        default:
            return "*";
    }
}

}  // namespace

std::optional<std::string> SigGetCoreFileName(std::string pattern, bool usesPid, pid_t pid) {
    if (pattern.starts_with("|")) {
        Log("Core dump pipes to process %s, core file unreliable\n", pattern.c_str() + 1);
        pattern = "core";
    }
    if (pattern.empty()) {
        pattern = "core";
    }
    std::string name;
    if (!pattern.starts_with("/")) {
        char* const directory = getcwd(nullptr, 0);
        name = std::string(directory == nullptr ? "" : directory) + "/";
        free(directory);
    }
    bool search = false;
    for (size_t i = 0; i < pattern.size(); i++) {
        if (pattern[i] != '%') {
            name += pattern[i];
        } else if (++i < pattern.size()) {
            const std::string part = Expand(pattern[i], pid);
            search = search || part == "*";
            usesPid = usesPid && pattern[i] != 'p';
            name += part;
        }
    }
    if (usesPid) {
        name += "." + std::to_string(pid);
    }
    if (!search) {
        return name;
    }
    glob_t found;
    if (glob(name.c_str(), GLOB_NOSORT, nullptr, &found) != 0) {
        return name;
    }
    std::optional<std::string> only;
    if (found.gl_pathc == 1) {
        only = found.gl_pathv[0];
    }
    globfree(&found);
    return only;
}

bool CoreDump_ReadMemory(void* to, const void* from, size_t length) {
    const iovec local = {to, length};
    const iovec remote = {const_cast<void*>(from), length};
    return process_vm_readv(getpid(), &local, 1, &remote, 1, 0) == static_cast<ssize_t>(length);
}

void CoreDump_InitRegions() { regions = std::make_unique<Regions>(); }
void CoreDump_ExitRegions() { regions.reset(); }

void Sig_SetSetUid() { setUid = true; }

void Sig_SetCoreDumpRegion(SigCoreRegion kind, void* address, size_t length) {
    if (regions == nullptr) {
        return;
    }
    ExclLockScope hold(regions->lock.get());
    char* const start = static_cast<char*>(address);
    if (kind == SigCoreRegion::Forget) {
        regions->byAddress.erase(start);
    } else {
        const size_t pages = length / kPageSize + (length % kPageSize != 0);
        regions->byAddress[start] = {start, pages * kPageSize, kind == SigCoreRegion::Include};
    }
}

void Sig_CoreDump() {
    rlimit limit;
    if (getrlimit(RLIMIT_CORE, &limit) != 0) {
        Log("\nAttempting a core dump using an unknown size limit: %s\n", Err_LastErrnoString());
    } else if (limit.rlim_cur == 0) {
        Log("\nThe core dump limit is set to ZERO; no core dump should be expected\n");
        return;
    } else {
        char text[64] = "an unlimited";
        if (limit.rlim_cur != RLIM_INFINITY) {
            snprintf(text, sizeof text, "a %lu KB", limit.rlim_cur / 1024);
        }
        Log("\nAttempting a core dump using %s size limit\n", text);
    }

    // The child finds the regions complete. This thread may have crashed with the heap's lock held:
    // nothing may be allocated before the dump is written.
    ExclLockScope hold(regions == nullptr ? nullptr : regions->lock.get());
    // The profiling timer would interrupt the fork of a large process again and again.
    sigset_t profiling, previous;
    sigemptyset(&profiling);
    sigaddset(&profiling, SIGPROF);
    pthread_sigmask(SIG_BLOCK, &profiling, &previous);
    // Unlike fork it takes no locks.
    const pid_t pid = _Fork();
    if (pid == 0) {
        DumpCoreOfChild();
    }
    const int error = errno;
    hold.Release();
    pthread_sigmask(SIG_SETMASK, &previous, nullptr);
    if (pid == -1) {
        Log("Fork failed: %s\n", Err_ErrnoToString(error));
    } else {
        WaitForChild(pid);
    }
}
