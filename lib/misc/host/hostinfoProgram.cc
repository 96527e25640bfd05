// Running other programs: the state that a child starts with, waiting, daemons.
//
// As in process.cc, a child makes only system calls between fork and exec, and the parent logs what
// failed there.
#include <fcntl.h>
#include <limits.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/io.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/localText.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/host/process.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"

// The state of a child

namespace {

// Closes the descriptors `first` to `last`.
void CloseRange(unsigned first, unsigned last) {
    if (first > last || close_range(first, last, 0) == 0) {
        return;
    }
    // An older kernel.
    const long limit = sysconf(_SC_OPEN_MAX);
    for (unsigned fd = first; fd <= last && static_cast<long>(fd) < limit; fd++) {
        close(static_cast<int>(fd));
    }
}

void CloseAllBut(std::span<const int> keep) {
    for (unsigned first = STDERR_FILENO + 1;;) {
        unsigned next = UINT_MAX;  // the lowest one to keep from here on
        for (const int fd : keep) {
            if (fd >= 0 && static_cast<unsigned>(fd) >= first) {
                next = std::min(next, static_cast<unsigned>(fd));
            }
        }
        if (next == UINT_MAX) {
            CloseRange(first, UINT_MAX);
            return;
        }
        CloseRange(first, next - 1);
        first = next + 1;
    }
}

}  // namespace

void Hostinfo_ResetProcessState(std::span<const int> keep) {
    const struct itimerval off = {};
    for (const auto timer : {ITIMER_REAL, ITIMER_VIRTUAL, ITIMER_PROF}) {
        setitimer(timer, &off, nullptr);
    }

    struct sigaction standard = {};
    standard.sa_handler = SIG_DFL;
    standard.sa_flags = SA_RESTART;
    sigfillset(&standard.sa_mask);
    for (int number = 1; number < NSIG; number++) {
        sigaction(number, &standard, nullptr);  // fails for those that can't be changed
    }
    // Threads that leave signals to the main thread block them; a program would never see them.
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    CloseAllBut(keep);

    struct rlimit space;
    if (getrlimit(RLIMIT_AS, &space) == 0) {
        space.rlim_cur = space.rlim_max;
        setrlimit(RLIMIT_AS, &space);
    }

    RootScope root;
    // Where the kernel has no such call, or a sandbox forbids it, there is no right to give up.
    VERIFY(iopl(0) == 0 || errno == ENOSYS || errno == EPERM);
}

// Running a program

int Hostinfo_Execute(const std::string& path, const std::vector<std::string>& arguments, bool wait,
                     std::span<const int> keep) {
    if (path.empty()) {
        return 1;
    }
    const LocalName file(path);
    const LocalList list(arguments);
    if (!file || !list) {
        return -1;
    }
    const pid_t child = Process_Fork();
    if (child == 0) {
        Hostinfo_ResetProcessState(keep);
        execvp(file.Get(), list.Get());
        _exit(127);
    }
    if (child < 0) {
        return -1;
    }
    if (!wait) {
        return 0;
    }
    int status = 0;
    while (waitpid(child, &status, 0) < 0) {
        if (errno != EINTR) {
            return errno == ECHILD ? 0 : -1;  // ECHILD: someone else has reaped it
        }
    }
    return status;
}

// Daemons
//
// The daemon is a grandchild, so that the host's first process adopts it. The first child starts
// its session and ends at once. Both report a failed step through a pipe that the exec closes.

namespace {

enum class DaemonStep : int {
    None,
    Session,
    Fork,
    Directory,
    NullDevice,
    Truncate,
    Write,
    Flush,
    Exec
};

struct DaemonFailure {
    DaemonStep step;
    int error;
};

struct Daemon {
    const char* path;
    char* const* arguments;
    uint32_t flags;
    int pidFile;  // -1 for none
    int report;   // write end of the pipe
    std::span<const int> keep;
};

DaemonStep WritePid(int pidFile) {
    char text[16];
    char* end = std::to_chars(text, text + sizeof text - 1, getpid()).ptr;
    *end++ = '\n';
    if (ftruncate(pidFile, 0) != 0) {
        return DaemonStep::Truncate;
    }
    errno = ENOSPC;  // stays so after a short write
    if (write(pidFile, text, end - text) != end - text) {
        return DaemonStep::Write;
    }
    return fsync(pidFile) == 0 ? DaemonStep::None : DaemonStep::Flush;
}

bool SilenceStandardStreams() {
    const int in = open("/dev/null", O_RDONLY | O_CLOEXEC);
    const int out = open("/dev/null", O_WRONLY | O_CLOEXEC);
    return in >= 0 && out >= 0 && dup2(in, STDIN_FILENO) >= 0 && dup2(out, STDOUT_FILENO) >= 0 &&
           dup2(out, STDERR_FILENO) >= 0;
}

// Runs in the grandchild. Returns the step that failed, with errno.
DaemonStep RunDaemon(const Daemon& daemon) {
    if ((daemon.flags & HOSTINFO_DAEMONIZE_KEEP_DIRECTORY) == 0 && chdir("/") != 0) {
        return DaemonStep::Directory;
    }
    if ((daemon.flags & HOSTINFO_DAEMONIZE_KEEP_SESSION) == 0 && !SilenceStandardStreams()) {
        return DaemonStep::NullDevice;
    }
    if (daemon.pidFile >= 0) {
        if (const DaemonStep failed = WritePid(daemon.pidFile); failed != DaemonStep::None) {
            return failed;
        }
        if ((daemon.flags & HOSTINFO_DAEMONIZE_LOCK_PID_FILE) != 0) {
            // The lock lives as long as a descriptor of this file.
            Process_SetCloseOnExec(daemon.pidFile, ProcessInherit::Yes);
        }
    }
    execv(daemon.path, daemon.arguments);
    return DaemonStep::Exec;
}

// Runs in the first child, and on in the grandchild.
[[noreturn]] void StartDaemon(const Daemon& daemon) {
    Hostinfo_ResetProcessState(daemon.keep);
    DaemonStep failed = DaemonStep::None;
    if ((daemon.flags & HOSTINFO_DAEMONIZE_KEEP_SESSION) == 0 && setsid() < 0) {
        failed = DaemonStep::Session;
    } else if (const pid_t grandchild = fork(); grandchild < 0) {
        failed = DaemonStep::Fork;
    } else if (grandchild > 0) {
        _exit(0);
    } else {
        failed = RunDaemon(daemon);
    }
    const DaemonFailure failure = {failed, errno};
    [[maybe_unused]] const ssize_t written = write(daemon.report, &failure, sizeof failure);
    _exit(1);
}

const char kDaemonize[] = "Hostinfo_Daemonize";

void LogFailure(const DaemonFailure& failure, const std::string& path, const char* pidPath) {
    const int error = failure.error;
    switch (failure.step) {
        case DaemonStep::None:
            break;
        case DaemonStep::Session:
            Warning("%s: Couldn't create new session, error %d.\n", kDaemonize, error);
            break;
        case DaemonStep::Fork:
            Warning("%s: Couldn't fork second child, error %d.\n", kDaemonize, error);
            break;
        case DaemonStep::Directory:
            Warning("%s: Couldn't chdir to /, error %u.\n", kDaemonize, error);
            break;
        case DaemonStep::NullDevice:
            Warning("%s: Couldn't redirect to /dev/null, error %d.\n", kDaemonize, error);
            break;
        case DaemonStep::Truncate:
            Warning("%s: Couldn't truncate path [%s], error %d.\n", kDaemonize, pidPath, error);
            break;
        case DaemonStep::Write:
            Warning("%s: Couldn't write PID to path [%s], error %d.\n", kDaemonize, pidPath, error);
            break;
        case DaemonStep::Flush:
            Warning("%s: Couldn't flush PID to path [%s], error %d.\n", kDaemonize, pidPath, error);
            break;
        case DaemonStep::Exec:
            Warning("%s: Couldn't exec %s, error %d.\n", kDaemonize, path.c_str(), error);
            break;
    }
}

// What became of the daemon whose first child this is: 0 when it runs, else an error number.
int AwaitDaemon(pid_t child, int report, const std::string& path, const char* pidPath) {
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    DaemonFailure failure = {DaemonStep::None, 0};
    ssize_t length;
    do {
        length = read(report, &failure, sizeof failure);
    } while (length < 0 && errno == EINTR);
    const int error = length < 0 ? errno : length > 0 ? failure.error : 0;
    LogFailure(failure, path, pidPath);
    if (WIFSIGNALED(status)) {
        Warning("%s: Child %d exited with signal %d.\n", kDaemonize, child, WTERMSIG(status));
    } else if (WEXITSTATUS(status) != 0) {
        Warning("%s: Child %d exited with error %d.\n", kDaemonize, child, WEXITSTATUS(status));
    } else if (length == 0) {
        return 0;  // closed by the exec
    } else {
        Warning("%s: Child could not exec %s, read %d, error %u.\n", kDaemonize, path.c_str(),
                static_cast<int>(length), error);
    }
    return error != 0 ? error : EINVAL;
}

// 0 when the daemon runs, else an error number.
int Daemonize(const std::string& path, const std::vector<std::string>& arguments, uint32_t flags,
              const char* pidPath, int pidFile, std::span<const int> keep) {
    int ends[2];
    if (Process_PipeCloExec(ends) != 0) {
        const int error = errno;
        Warning("%s: Couldn't create pipe, error %u.\n", kDaemonize, error);
        return error;
    }
    const Descriptor readEnd(ends[0]);
    Descriptor writeEnd(ends[1]);
    std::vector<int> kept(keep.begin(), keep.end());
    kept.push_back(writeEnd.Get());
    kept.push_back(pidFile);

    const LocalName localPath(path);
    if (!localPath) {
        Warning("%s: Couldn't convert path [%s] to default encoding.\n", kDaemonize, path.c_str());
        return EINVAL;
    }
    const LocalList localArguments(arguments);
    if (!localArguments) {
        Warning("%s: Couldn't convert arguments to default encoding.\n", kDaemonize);
        return EINVAL;
    }
    const pid_t child = Process_Fork();
    if (child < 0) {
        const int error = errno;
        Warning("%s: Couldn't fork first child, error %u.\n", kDaemonize, error);
        return error;
    }
    if (child == 0) {
        StartDaemon({
            .path = localPath.Get(),
            .arguments = localArguments.Get(),
            .flags = flags,
            .pidFile = pidFile,
            .report = writeEnd.Get(),
            .keep = kept,
        });
    }
    writeEnd.Reset();
    return AwaitDaemon(child, readEnd.Get(), path, pidPath);
}

}  // namespace

bool Hostinfo_Daemonize(const std::string& path, const std::vector<std::string>& arguments,
                        uint32_t flags, const char* pidPath, std::span<const int> keep) {
    Descriptor pidFile;
    if (pidPath != nullptr) {
        pidFile.Reset(Posix_Open(pidPath, O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
        if (!pidFile) {
            Warning("%s: Couldn't open PID path [%s], error %u.\n", kDaemonize, pidPath, errno);
            return false;
        }
        if ((flags & HOSTINFO_DAEMONIZE_LOCK_PID_FILE) != 0 &&
            flock(pidFile.Get(), LOCK_EX | LOCK_NB) != 0) {
            Warning("%s: Lock held on PID path [%s], error %u, not daemonizing.\n", kDaemonize,
                    pidPath, errno);
            return false;
        }
    }
    const int error = Daemonize(path, arguments, flags, pidPath, pidFile.Get(), keep);
    if (error != 0) {
        if (pidPath != nullptr) {
            Posix_Unlink(pidPath);
        }
        errno = error;
        return false;
    }
    if ((flags & HOSTINFO_DAEMONIZE_EXIT) != 0) {
        _exit(0);
    }
    return true;
}
