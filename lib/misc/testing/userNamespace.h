// For tests: what an ordinary user's process sees that ./run has made the root of a user namespace.
#pragma once

#include <sched.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <optional>

// Runs `check` in such a process, with the number of the user outside, and returns what it returns.
// Nothing on a host that permits no user namespaces.
template <typename Check>
std::optional<bool> UserNamespace_Run(Check check) {
    enum { RIGHT, WRONG, NOT_PERMITTED };
    constexpr uid_t kUser = 1234;  // in the place of root, who would keep his rights
    const pid_t child = fork();
    if (child == 0) {
        const bool isOrdinary = geteuid() != 0 || setresuid(kUser, kUser, kUser) == 0;
        const uid_t user = geteuid();
        // The map belongs to root while the process may not be dumped.
        if (!isOrdinary || prctl(PR_SET_DUMPABLE, 1) != 0 || unshare(CLONE_NEWUSER) != 0) {
            _exit(NOT_PERMITTED);
        }
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1" << std::flush;
        _exit(check(user) ? RIGHT : WRONG);
    }
    int status = -1;
    waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == NOT_PERMITTED) {
        return std::nullopt;
    }
    return WIFEXITED(status) && WEXITSTATUS(status) == RIGHT;
}
