// The poll adaptor: the one way from the tree database to the poll loop.
//
// Whoever creates an adaptor chooses the poll classes, and so the thread, that serve everything
// that is registered through it. Any thread may call. Registrations hold no reference: remove them
// before the adaptor goes.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/poll/poll.h"
#include "lib/poll/vmdbPollInterface.h"

class VmdbOnPoll final : public VmdbPollInterface {
  public:
    // The kinds of descriptor callbacks that repeat until they are removed.
    static constexpr int kRead = 1;
    static constexpr int kWrite = 2;

    VmdbOnPoll(PollClassMask classes, uint32_t descriptorFlags, MXUserRecLock* lock)
        : classes_(classes), descriptorFlags_(descriptorFlags), lock_(lock) {}

    int AddFdCallback(int kind, PollCallbackFn, void* clientData, int fd) override;
    int AddTimerCallback(PollCallbackFn, void* clientData, int64_t delayUs) override;
    bool RemoveFdCallback(int kind, PollCallbackFn, void* clientData) override;
    bool RemoveTimerCallback(PollCallbackFn, void* clientData) override;

  private:
    uint32_t FlagsOf(int kind) const;

    const PollClassMask classes_;
    const uint32_t descriptorFlags_;
    MXUserRecLock* const lock_;
};

// `descriptorFlags` is 0 or PollFlagNoVMLock. Callbacks run with `lock` held, which may be null.
std::shared_ptr<VmdbOnPoll> VmdbOnPoll_Create(PollClassMask classes, uint32_t descriptorFlags,
                                              MXUserRecLock* lock);
std::shared_ptr<VmdbOnPoll> VmdbOnPoll_CreateForClass(PollClassMask classes);
// For a process without a poll loop of its own: the first call installs the default one.
std::shared_ptr<VmdbOnPoll> VmdbOnPoll_CreateDefault();

// Runs one pass of the main class's loop and takes its time off `remainingMs`, down to 0. A
// negative number stands for no limit and stays. Suits a context as its wait function.
void VmdbOnPoll_LoopFor(int32_t* remainingMs);
