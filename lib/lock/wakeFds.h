// A descriptor that one thread makes readable to wake another out of a poll: an event descriptor,
// or the two ends of a pipe where the host has none.
//
// Wake-ups that nobody has drained may merge into one. Any thread may call.
#pragma once

struct WakeFds {
    int readFd = -1;   // to poll for readability
    int writeFd = -1;  // the same for an event descriptor
};

// Ends the process when the host has no descriptor left.
WakeFds WakeFds_Open();
// Returns false with errno instead, and leaves `fds` alone.
[[nodiscard]] bool WakeFds_TryOpen(WakeFds* fds);
void WakeFds_Close(const WakeFds& fds);

// Neither blocks. Both return 0 or an error number; having nothing to drain, or more wake-ups
// pending than fit, is no error.
[[nodiscard]] int WakeFds_Wake(const WakeFds& fds);
[[nodiscard]] int WakeFds_Drain(const WakeFds& fds);
