// For tests of code that ends the process: runs it in a process of its own.
#pragma once

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <string>

// Runs `fn` in a forked process without core dumps, its standard error stream in a file and its
// standard input empty. The terminal's signals reach it, also where the test itself is to ignore
// them, as behind "nohup". Returns the exit status (0 when `fn` returns), or the signal below 0.
template <typename Function>
int TestProcess_Run(const std::string& stderrPath, Function fn) {
    fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        const rlimit noCore = {0, 0};
        setrlimit(RLIMIT_CORE, &noCore);
        for (const int number : {SIGHUP, SIGINT, SIGQUIT, SIGTSTP}) {
            signal(number, SIG_DFL);
        }
        if (freopen("/dev/null", "r", stdin) == nullptr ||
            freopen(stderrPath.c_str(), "w", stderr) == nullptr) {
            _exit(99);
        }
        fn();
        _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}
