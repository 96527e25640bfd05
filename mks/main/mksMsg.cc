// The queue of messages that the main thread shows.
#include "mks/main/mksMsg.h"

#include <cstdarg>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/poll/poll.h"
#include "qev/main/vm.h"

namespace {

constexpr uint32_t kLockRank = 2000;

// isHint decides which of severity and hint counts; the other one is only value-initialized.
struct Entry {
    bool isHint;
    MsgSeverity severity;  // of a message
    MsgHintType hint;
    MsgList list;
};

// Exists only between MKSMsgQueue_Init and MKSMsgQueue_Exit, so nothing may be queued outside of
// that time.
std::unique_ptr<MXUserExclLock> queueLock;
std::deque<Entry> queue;  // under it

// The lock is released on return, so Deliver shows the entry without it and other threads can go
// on queueing while the user reads.
std::optional<Entry> TakeFirst() {
    const ExclLockScope lock(queueLock.get());
    if (queue.empty()) {
        return {};
    }
    Entry entry = std::move(queue.front());
    queue.pop_front();
    return entry;
}

// Runs until the queue is empty, so one call also shows what is queued meanwhile, and a later
// callback may find nothing to do.
void Deliver(void*) {
    while (const std::optional<Entry> entry = TakeFirst()) {
        if (entry->isHint) {
            Msg_HintMsgList(entry->hint, entry->list);
        } else {
            Msg_PostMsgList(entry->severity, entry->list);
        }
    }
}

void Queue(Entry entry) {
    {
        const ExclLockScope lock(queueLock.get());
        queue.push_back(std::move(entry));
    }
    // Whatever it doesn't reach is shown by MKS_DeliverMsgs at the latest.
    (void)Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, Deliver, nullptr,
                        PollRTime, 0, nullptr);
}

}  // namespace

void MKS_PostMsg(MsgSeverity severity, const char* message, ...) {
    va_list args;
    va_start(args, message);
    // The text is formatted on the caller's thread, because the arguments are gone once this
    // function returns.
    Queue({.isHint = false,
           .severity = severity,
           .hint = {},
           .list = MsgList_VCreate(message, args)});
    va_end(args);
}

void MKS_PostHint(MsgHintType type, const char* message, ...) {
    va_list args;
    va_start(args, message);
    Queue({.isHint = true, .severity = {}, .hint = type, .list = MsgList_VCreate(message, args)});
    va_end(args);
}

void MKS_DeliverMsgs() {
    const RecLockScope lock(VM_GetLock());
    Deliver(nullptr);
}

void MKSMsgQueue_Init() { queueLock.reset(MXUser_CreateExclLock("mksMsgLock", kLockRank)); }

void MKSMsgQueue_Exit() {
    // Comes before the reset, as TakeFirst still needs the lock.
    MKS_DeliverMsgs();
    queueLock.reset();
}
