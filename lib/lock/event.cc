// Events: wake-ups to poll for.
#include <poll.h>

#include <cerrno>

#include <atomic>

#include "lib/lock/userLock.h"
#include "lib/lock/userLockCore.h"
#include "lib/lock/wakeFds.h"
#include "lib/log/log.h"

namespace {

// Declared ahead because the constructor passes its address, while its body needs the complete
// type.
void MXUserDumpEvent(const MXUserHeader* header);

}  // namespace

struct MXUserEvent : MXUserHeader {
    MXUserEvent(const char* name, const void* creator, uint32_t rank)
        : MXUserHeader(LockKind::Event, name, "Event-", creator, rank, MXUserDumpEvent) {}
    ~MXUserEvent() { WakeFds_Close(fds); }

    // The descriptor only wakes who polls for it, and may do so once too often.
    std::atomic<uint32_t> signalled = 0;
    const WakeFds fds = WakeFds_Open();
};

namespace {

void MXUserDumpEvent(const MXUserHeader* header) {
    const auto* event = static_cast<const MXUserEvent*>(header);
    Warning("%s: Event @ 0x%p\n", __func__, static_cast<const void*>(event));
    MXUserDumpHeader(header);
    Warning("\tstate %u\n", event->signalled.load());
    Warning("\twaitHandle %u\n", event->fds.readFd);
    Warning("\tsignalHandle %u\n", event->fds.writeFd);
}

}  // namespace

MXUserEvent* MXUser_CreateEvent(const char* name, uint32_t rank) {
    return new MXUserEvent(name, __builtin_return_address(0), rank);
}

MXUserEvent* MXUser_GetOrCreateEvent(MXUserEvent** slot, const char* name, uint32_t rank) {
    return MXUserGetOrCreate<MXUserEvent, MXUser_CreateEvent, MXUser_DestroyEvent>(slot, name,
                                                                                   rank);
}

void MXUser_DestroyEvent(MXUserEvent* event) { delete event; }

void MXUser_SignalEvent(MXUserEvent* event) {
    // Only the caller that turns 0 into 1 writes to the descriptor, so signals that come before
    // the next wait count as one. The flag is set before the wake-up, so whoever is woken by it
    // finds the flag.
    if (event->signalled.exchange(1) == 1) {
        return;
    }
    if (const int error = WakeFds_Wake(event->fds)) {
        MXUserInternalError(event, __func__, error);
    }
}

bool MXUser_TryWaitEvent(MXUserEvent* event) {
    // Drained first: a signal that comes in between is then either taken here or still readable.
    if (const int error = WakeFds_Drain(event->fds)) {
        MXUserInternalError(event, __func__, error);
    }
    // Taking the flag before draining could swallow the wake-up of a signal in between. The flag
    // would then stay 1, later signals would return early, and a waiter would sleep on.
    return event->signalled.exchange(0) == 1;
}

void MXUser_WaitEvent(MXUserEvent* event) {
    // Tries before it polls, so an earlier signal returns at once. A wake-up without the flag, or
    // a system call interrupted by a signal handler, just leads to another round.
    while (!MXUser_TryWaitEvent(event)) {
        pollfd waitHandle = {.fd = event->fds.readFd, .events = POLLIN};
        if (poll(&waitHandle, 1, -1) == -1 && errno != EINTR) {
            MXUserInternalError(event, __func__, errno);
        }
    }
}

// Readable only means that a signal is likely; MXUser_TryWaitEvent decides and takes it.
int MXUser_GetEventWaitHandle(MXUserEvent* event) { return event->fds.readFd; }
