// Starting other programs, and descriptors that they don't inherit.
//
// Calls return 0, or -1 with errno. Thread-safe.
#pragma once

#include <sys/types.h>

#include <span>
#include <string>
#include <vector>

// Whether programs started later inherit the descriptor.
enum class ProcessInherit { No, Yes };
int Process_SetCloseOnExec(int descriptor, ProcessInherit inherit);

// A pipe whose ends (0 to read, 1 to write) no started program inherits.
int Process_PipeCloExec(int ends[2]);

// Like fork, but the child begins with every signal blocked: no handler of this process runs in a
// copy of it, where the locks of other threads are never released. Hostinfo_ResetProcessState
// removes the handlers and lets the signals through.
pid_t Process_Fork();

struct ProcessSpawnOptions {
    // The environment as "NAME=value"; null: this process's own.
    const std::vector<std::string>* environment = nullptr;
    int workingDirectory = -1;  // a descriptor; -1: this process's own
    // The program sees these, in order, as its descriptors 0, 1, 2 and so on, and no others.
    // Standard streams that aren't given are this process's own.
    std::span<const int> descriptors;
    // The program's real user and group. Its effective ones are the calling thread's.
    uid_t realUser = static_cast<uid_t>(-1);
    gid_t realGroup = static_cast<gid_t>(-1);
    bool newSession = false;
};

// Runs arguments[0], a path, and returns once it is started; -1 with errno when it can't be.
// With `pid` it is a child that the caller must wait for; without, it is detached from this
// process and nobody's child here.
[[nodiscard]] int Process_Spawn(const std::vector<std::string>& arguments,
                                const ProcessSpawnOptions& options, pid_t* pid);
