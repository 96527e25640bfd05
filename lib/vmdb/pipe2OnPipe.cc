// A pipe on a poll loop.
#include "lib/vmdb/pipe2OnPipe.h"

#include <utility>

#include "lib/log/log.h"

using enum VmdbPipeDirection;

namespace {

int KindOf(VmdbPipeDirection direction) {
    return direction == Read ? VmdbOnPoll::kRead : VmdbOnPoll::kWrite;
}

}  // namespace

VmdbPipe2OnPipe::~VmdbPipe2OnPipe() {
    StopWaiting(Write);
    StopWaiting(Read);
}

VmdbError VmdbPipe2OnPipe::WriteStr(std::string_view text) {
    VMDB_TRY(pipe_->WriteStr(text));
    unsent_ = true;
    return VMDB_SUCCESS;
}

VmdbError VmdbPipe2OnPipe::SendInitiate(PollCallbackFn callback, void* clientData) {
    if (IsSending()) {
        return VMDB_IN_PROGRESS;
    }
    VMDB_TRY(pipe_->Flush());
    unsent_ = false;
    return Wait(Write, {callback, clientData});
}

VmdbError VmdbPipe2OnPipe::RecvInitiate(PollCallbackFn callback, void* clientData) {
    if (IsReceiving()) {
        return VMDB_IN_PROGRESS;
    }
    // A message that is complete already must not wait for the stream's end to be noticed.
    if (!IsReadable()) {
        VMDB_TRY(pipe_->ProcessIO());
        VMDB_TRY(Settle());
    }
    return Wait(Read, {callback, clientData});
}

VmdbError VmdbPipe2OnPipe::CheckIOCompletion(VmdbPipeDirection direction) {
    if (Waiting(direction).function == nullptr) {
        Log("%s: %s completion signaled but no callback is registered\n",
            "VmdbPipe2OnPipe_CheckIOCompletion", direction == Write ? "send" : "recv");
        return VMDB_FALSE;
    }
    VMDB_TRY(pipe_->ProcessIO());
    VMDB_TRY(Settle());
    return IsDone(direction) ? VMDB_SUCCESS : VMDB_FALSE;
}

VmdbError VmdbPipe2OnPipe::Send(int64_t timeoutMs) {
    VMDB_TRY(pipe_->Flush());
    unsent_ = false;
    VMDB_TRY(pipe_->BlockTimeout(Write, timeoutMs));
    return Settle();
}

VmdbError VmdbPipe2OnPipe::Recv(int64_t timeoutMs) {
    VMDB_TRY(pipe_->BlockTimeout(Read, timeoutMs));
    return Settle();
}

VmdbError VmdbPipe2OnPipe::WaitSend(int64_t timeoutMs) {
    if (!IsSending()) {
        return VMDB_SUCCESS;
    }
    VMDB_TRY(pipe_->BlockTimeout(Write, timeoutMs));
    return Settle();
}

bool VmdbPipe2OnPipe::IsDone(VmdbPipeDirection direction) const {
    return direction == Write ? pipe_->IsWriterIdle() : pipe_->IsReadable();
}

VmdbError VmdbPipe2OnPipe::Wait(VmdbPipeDirection direction, const Callback& callback) {
    if (IsDone(direction)) {
        return VMDB_SUCCESS;
    }
    const int result = poll_->AddFdCallback(KindOf(direction), callback.function,
                                            callback.clientData, pipe_->GetEvent(direction));
    if (result < 0) {
        return static_cast<VmdbError>(result);
    }
    Waiting(direction) = callback;
    return VMDB_FALSE;
}

void VmdbPipe2OnPipe::StopWaiting(VmdbPipeDirection direction) {
    const Callback callback = std::exchange(Waiting(direction), {});
    if (callback.function != nullptr) {
        poll_->RemoveFdCallback(KindOf(direction), callback.function, callback.clientData);
    }
}

// Ends the waiting that is over.
VmdbError VmdbPipe2OnPipe::Settle() {
    for (const VmdbPipeDirection direction : {Write, Read}) {
        if (IsDone(direction)) {
            StopWaiting(direction);
        }
    }
    return pipe_->IsBroken() ? VMDB_PIPE_BROKEN : VMDB_SUCCESS;
}
