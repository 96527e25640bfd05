// A pipe on a poll loop: what can't be done at once goes on when the loop finds the stream ready.
//
// The connection's lock guards it. Negative results of the pipe are passed on; a pipe that is found
// broken after a step is VMDB_PIPE_BROKEN.
#pragma once

#include <memory>

#include "lib/vmdb/pipe.h"
#include "lib/vmdbpoll/onPoll.h"

class VmdbPipe2OnPipe {
  public:
    VmdbPipe2OnPipe(std::unique_ptr<VmdbPipe> pipe, std::shared_ptr<VmdbOnPoll> poll)
        : pipe_(std::move(pipe)), poll_(std::move(poll)) {}
    VmdbPipe2OnPipe(const VmdbPipe2OnPipe&) = delete;
    VmdbPipe2OnPipe& operator=(const VmdbPipe2OnPipe&) = delete;
    ~VmdbPipe2OnPipe();

    VmdbError WriteStr(std::string_view text);
    VmdbError ReadStr(std::string* text, size_t maxLength) {
        return pipe_->ReadStr(text, maxLength);
    }

    // VMDB_SUCCESS when the message is written (or one is readable) already. Otherwise VMDB_FALSE,
    // and the poll loop calls `callback`, which calls CheckIOCompletion, until that is so.
    // VMDB_IN_PROGRESS while an earlier one waits.
    VmdbError SendInitiate(PollCallbackFn callback, void* clientData);
    VmdbError RecvInitiate(PollCallbackFn callback, void* clientData);
    VmdbError CheckIOCompletion(VmdbPipeDirection direction);

    // These block: until the message is written, until one is readable, and until the message that
    // SendInitiate began is written.
    VmdbError Send(int64_t timeoutMs);
    VmdbError Recv(int64_t timeoutMs);
    VmdbError WaitSend(int64_t timeoutMs);

    void EndReading() { pipe_->EndReading(); }

    bool IsReadable() const { return pipe_->IsReadable(); }
    bool IsBroken() const { return pipe_->IsBroken(); }
    bool HasUnsent() const { return unsent_; }
    bool IsSending() const { return Waiting(VmdbPipeDirection::Write).function != nullptr; }
    bool IsReceiving() const { return Waiting(VmdbPipeDirection::Read).function != nullptr; }

  private:
    struct Callback {
        PollCallbackFn function = nullptr;
        void* clientData = nullptr;
    };

    Callback& Waiting(VmdbPipeDirection direction) { return waiting_[static_cast<int>(direction)]; }
    const Callback& Waiting(VmdbPipeDirection direction) const {
        return waiting_[static_cast<int>(direction)];
    }
    bool IsDone(VmdbPipeDirection direction) const;
    VmdbError Wait(VmdbPipeDirection direction, const Callback& callback);
    void StopWaiting(VmdbPipeDirection direction);
    VmdbError Settle();

    const std::unique_ptr<VmdbPipe> pipe_;
    const std::shared_ptr<VmdbOnPoll> poll_;
    bool unsent_ = false;
    Callback waiting_[2];
};
