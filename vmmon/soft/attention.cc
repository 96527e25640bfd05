#include "vmmon/soft/attention.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>

#include "lib/misc/host/hostinfo.h"

namespace soft {

void Attention::Raise(Reason reason) {
    if (word_.fetch_or(reason) == 0 && sleeping_) {
        syscall(SYS_futex, &word_, FUTEX_WAKE_PRIVATE, 1);
    }
}

void Attention::Sleep(uint64_t deadlineNs) {
    constexpr uint64_t kNsPerSecond = 1'000'000'000;
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    if (deadlineNs <= now) {
        return;
    }
    const timespec timeout = {.tv_sec = static_cast<time_t>((deadlineNs - now) / kNsPerSecond),
                              .tv_nsec = static_cast<long>((deadlineNs - now) % kNsPerSecond)};
    sleeping_ = true;
    syscall(SYS_futex, &word_, FUTEX_WAIT_PRIVATE, 0, deadlineNs == kNever ? nullptr : &timeout);
    sleeping_ = false;
}

}  // namespace soft
