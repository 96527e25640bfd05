// Starting other programs.
//
// Between fork and exec the child of a process with threads may only make system calls: another
// thread may have held the allocator's or the log's lock. Everything is prepared before the fork,
// and what fails in the child is told to the parent through a pipe.
#include "lib/misc/host/process.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <numeric>
#include <optional>

#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/localText.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"

int Process_SetCloseOnExec(int descriptor, ProcessInherit inherit) {
    const int flags = fcntl(descriptor, F_GETFD);
    if (flags < 0) {
        return flags;
    }
    const int wanted = inherit == ProcessInherit::Yes ? flags & ~FD_CLOEXEC : flags | FD_CLOEXEC;
    return wanted == flags ? 0 : fcntl(descriptor, F_SETFD, wanted);
}

int Process_PipeCloExec(int ends[2]) { return pipe2(ends, O_CLOEXEC); }

pid_t Process_Fork() {
    sigset_t all, previous;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &previous);
    const pid_t child = fork();
    if (child != 0) {
        pthread_sigmask(SIG_SETMASK, &previous, nullptr);
    }
    return child;
}

namespace {

struct Program {
    char* const* arguments;
    char* const* environment;
    const ProcessSpawnOptions& options;
    // Where each descriptor of the program is now, by its number in the program. The last one
    // isn't the program's: it tells errors.
    std::span<int> descriptors;
    std::span<const int> keep;  // those numbers
    int errorPipeReadEnd;
    bool detached;
};

// Puts each descriptor on its number.
bool Arrange(std::span<int> descriptors) {
    const int count = static_cast<int>(descriptors.size());
    // First out of the way of lower numbers, so that none is overwritten before its turn.
    for (int i = 0; i < count; i++) {
        if (descriptors[i] < i) {
            const int moved = fcntl(descriptors[i], F_DUPFD_CLOEXEC, i);
            if (moved < 0) {
                return false;
            }
            descriptors[i] = moved;
        }
    }
    for (int i = 0; i < count; i++) {
        const int result = descriptors[i] == i ? Process_SetCloseOnExec(i, ProcessInherit::Yes)
                                               : dup2(descriptors[i], i);
        if (result < 0) {
            return false;
        }
        descriptors[i] = i;
    }
    return true;
}

// Runs in the child. Returns only on failure, with errno.
void Run(const Program& program) {
    const ProcessSpawnOptions& options = program.options;
    close(program.errorPipeReadEnd);
    if (options.workingDirectory >= 0 && fchdir(options.workingDirectory) != 0) {
        return;
    }
    if (program.detached) {
        const pid_t child = fork();
        if (child < 0) {
            return;
        }
        if (child > 0) {
            _exit(0);
        }
    }
    if (!Arrange(program.descriptors) ||
        Process_SetCloseOnExec(program.descriptors.back(), ProcessInherit::No) != 0) {
        return;
    }
    Hostinfo_ResetProcessState(program.keep);
    constexpr gid_t kKeepGroup = static_cast<gid_t>(-1);
    if (options.realGroup != kKeepGroup &&
        Id_SetRESGid(options.realGroup, kKeepGroup, kKeepGroup) != 0) {
        return;
    }
    if (options.realUser != kIdNone && Id_SetRESUid(options.realUser, kIdNone, kIdNone) != 0) {
        return;
    }
    if (options.newSession && setsid() < 0) {
        return;
    }
    execve(program.arguments[0], program.arguments, program.environment);
}

// The child's error number, 0 when the program runs.
int ReadError(int pipe) {
    int error = 0;
    ssize_t length;
    do {
        length = read(pipe, &error, sizeof error);
    } while (length < 0 && errno == EINTR);
    if (length < 0) {
        return errno;
    }
    if (length == 0) {
        return 0;  // closed by the exec
    }
    return length == sizeof error && error != 0 ? error : EBADMSG;
}

}  // namespace

int Process_Spawn(const std::vector<std::string>& arguments, const ProcessSpawnOptions& options,
                  pid_t* pid) {
    const LocalList localArguments(arguments);
    std::optional<LocalList> localEnvironment;
    if (options.environment != nullptr) {
        localEnvironment.emplace(*options.environment);
    }
    if (arguments.empty() || !localArguments || (localEnvironment && !*localEnvironment)) {
        errno = EILSEQ;
        return -1;
    }
    int ends[2];
    if (Process_PipeCloExec(ends) != 0) {
        return -1;
    }
    const Descriptor readEnd(ends[0]);
    Descriptor writeEnd(ends[1]);

    std::vector<int> descriptors(options.descriptors.begin(), options.descriptors.end());
    while (descriptors.size() <= STDERR_FILENO) {
        descriptors.push_back(static_cast<int>(descriptors.size()));
    }
    descriptors.push_back(writeEnd.Get());
    std::vector<int> keep(descriptors.size());
    std::iota(keep.begin(), keep.end(), 0);
    const Program program = {
        .arguments = localArguments.Get(),
        .environment = localEnvironment ? localEnvironment->Get() : environ,
        .options = options,
        .descriptors = descriptors,
        .keep = keep,
        .errorPipeReadEnd = readEnd.Get(),
        .detached = pid == nullptr,
    };

    const pid_t child = Process_Fork();
    if (child == 0) {
        Run(program);
        const int error = errno;
        // Nothing is left to do when even this fails: the parent then sees the pipe's end.
        [[maybe_unused]] const ssize_t written = write(descriptors.back(), &error, sizeof error);
        _exit(1);
    }
    int error = child < 0 ? errno : 0;
    if (error == 0) {
        writeEnd.Reset();
        error = ReadError(readEnd.Get());
        if (pid == nullptr || error != 0) {
            while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
            }
        }
    }
    if (error != 0) {
        errno = error;
        return -1;
    }
    if (pid != nullptr) {
        *pid = child;
    }
    return 0;
}
