// For tests: a KVM that executes the guest by itself, on hosts with or without a real one.
//
// It answers what the real one answers, as far as vmmon/ and monitor/ ask, and keeps KVM's rules:
//
// - A virtual CPU leaves guest code for a signal; "immediate_exit" only keeps it from entering.
// - A port or register that the guest reads gets its value when KVM is entered again, even with
//   "immediate_exit" set. If registers are set before that, the value is lost.
// - REP INS may ask for several elements at once; REP OUTS leaves for each.
// - A virtual CPU that awaits its start blocks and then leaves with EAGAIN.
// - Halted virtual CPUs stay inside until an interrupt or a signal comes.
// - Requests have their order, and records that make no sense are refused (playedRules.h).
// - Requests for a virtual CPU wait while another thread runs it.
// - Only the process that has made a machine can use it.
//
// What it doesn't know ends in KVM_EXIT_INTERNAL_ERROR and a line in the log.
//
// Included by one source of a test program: the process's calls of `ioctl` and its way to /dev/kvm
// are replaced here.
#pragma once

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <optional>
#include <string>

#include "lib/file/fileIO.h"
#include "vmmon/kvm.h"

int PlayedKVM_Open();  // a descriptor like that of /dev/kvm
// Nothing for descriptors that aren't the played KVM's.
std::optional<int> PlayedKVM_Request(int fd, unsigned long request, void* argument);

namespace playedKVM {
inline bool useHostKVM = false;  // the real one, where there is one
// For benchmarks of what happens outside of KVM: guest code is left again at once, for the reason
// for which it was left last.
inline std::atomic<bool> repeatsExits = false;
}  // namespace playedKVM

int File_OpenPrivileged(const std::string& path, int flags) {
    if (path != "/dev/kvm") {
        errno = EACCES;
        return -1;
    }
    return playedKVM::useHostKVM ? open(path.c_str(), flags) : PlayedKVM_Open();
}

extern "C" int ioctl(int fd, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    if (request == KVM_RUN && playedKVM::repeatsExits) {
        return 0;
    }
    if (const std::optional<int> result = PlayedKVM_Request(fd, request, argument)) {
        return *result;
    }
    return static_cast<int>(syscall(SYS_ioctl, fd, request, argument));
}
