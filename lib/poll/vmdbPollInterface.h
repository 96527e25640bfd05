// How a module reaches a poll loop through somebody else's adaptor instead of lib/poll/poll.h.
//
// The tree database implements this over its poll adaptors; sockets take one in their poll
// parameters. The callbacks run on the thread of the adaptor's loop, without the socket's lock.
#pragma once

#include <cstdint>

#include "lib/poll/poll.h"

struct VmdbPollInterface {
    // What a descriptor callback waits for. These fire once.
    enum Kind : int { ReadOnce = 9, WriteOnce = 10 };

    // 0, or a negative error of the database.
    virtual int AddFdCallback(int kind, PollCallbackFn, void* clientData, int fd) = 0;
    // Repeats until it is removed.
    virtual int AddTimerCallback(PollCallbackFn, void* clientData, int64_t delayUs) = 0;
    // True when one was removed.
    virtual bool RemoveFdCallback(int kind, PollCallbackFn, void* clientData) = 0;
    virtual bool RemoveTimerCallback(PollCallbackFn, void* clientData) = 0;

  protected:
    ~VmdbPollInterface() = default;
};
