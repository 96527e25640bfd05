/*
 * Runs a job from a timer and spaces its runs by their own cost. The request that raises the count
 * from zero sets the timer; Run takes off the count just those requests that it saw before the
 * job, so that later ones set the timer again.
 */
#include "management/tools/backup/throttledJob.h"

#include <algorithm>

#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"

namespace {

uint64_t NowUs() { return Hostinfo_MonotonicTimeNS() / 1'000; }

}  // namespace

void ThrottledJob::Request() {
    if (numRequests_++ == 0) {
        Schedule();
    }
}

void ThrottledJob::Finish() {
    Poll_CallbackRemoveRTime(Run, this, false);
    if (numRequests_ != 0) {
        Run(this);
    }
    notBeforeUs_ = 0;
}

void ThrottledJob::Schedule() {
    // A time already past wraps around in the unsigned subtraction, turns negative as int64_t and
    // becomes a delay of 0.
    const auto delayUs = static_cast<int64_t>(notBeforeUs_ - NowUs());
    Poll_CallbackRTime(Run, this, std::max<int64_t>(delayUs, 0), false, nullptr);
}

void ThrottledJob::Run(void* self) {
    constexpr uint64_t kRest = 10;
    auto* const job = static_cast<ThrottledJob*>(self);
    const uint64_t numServed = job->numRequests_;
    const uint64_t startUs = NowUs();
    job->job_();
    const uint64_t endUs = NowUs();
    // A job that took 2 ms rests for 20 ms, unless minRestUs_ is longer.
    job->notBeforeUs_ = endUs + std::max(kRest * (endUs - startUs), job->minRestUs_);
    if (job->numRequests_.fetch_sub(numServed) != numServed) {  // more have come meanwhile
        job->Schedule();
    }
}
