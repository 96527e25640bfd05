// The poll adaptor of the tree database.
#include "lib/vmdbpoll/onPoll.h"

#include <algorithm>
#include <mutex>

#include "lib/misc/host/hostinfo.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/vmdb/vmdbError.h"

namespace {

constexpr int kOnce = 8;  // in a kind
constexpr int64_t kUsPerMs = 1000;
constexpr int64_t kNsPerMs = 1000 * 1000;
constexpr int32_t kLongestPassMs = 1000;

VmdbError ResultOf(PollStatus status) { return status == PollSuccess ? VMDB_SUCCESS : VMDB_ERROR; }

}  // namespace

// Turns a kind into poll flags: 1 gives read and periodic, 2 gives write and periodic, and 10,
// which is kWrite with kOnce, gives write alone. A kind other than write counts as read. Adding
// and removing both come through here, so a callback has to be removed with the kind it was added
// with.
uint32_t VmdbOnPoll::FlagsOf(int kind) const {
    return descriptorFlags_ | ((kind & ~kOnce) == kWrite ? PollFlagWrite : PollFlagRead) |
           ((kind & kOnce) != 0 ? 0 : uint32_t{PollFlagPeriodic});
}

int VmdbOnPoll::AddFdCallback(int kind, PollCallbackFn callback, void* clientData, int fd) {
    return ResultOf(
        Poll_Callback(classes_, FlagsOf(kind), callback, clientData, PollDevice, fd, lock_));
}

int VmdbOnPoll::AddTimerCallback(PollCallbackFn callback, void* clientData, int64_t delayUs) {
    return ResultOf(
        Poll_Callback(classes_, PollFlagPeriodic, callback, clientData, PollRTime, delayUs, lock_));
}

bool VmdbOnPoll::RemoveFdCallback(int kind, PollCallbackFn callback, void* clientData) {
    return Poll_CallbackRemove(classes_, FlagsOf(kind), callback, clientData, PollDevice);
}

bool VmdbOnPoll::RemoveTimerCallback(PollCallbackFn callback, void* clientData) {
    return Poll_CallbackRemove(classes_, PollFlagPeriodic, callback, clientData, PollRTime);
}

std::shared_ptr<VmdbOnPoll> VmdbOnPoll_Create(PollClassMask classes, uint32_t descriptorFlags,
                                              MXUserRecLock* lock) {
    return std::make_shared<VmdbOnPoll>(classes, descriptorFlags, lock);
}

std::shared_ptr<VmdbOnPoll> VmdbOnPoll_CreateForClass(PollClassMask classes) {
    return VmdbOnPoll_Create(classes, 0, nullptr);
}

std::shared_ptr<VmdbOnPoll> VmdbOnPoll_CreateDefault() {
    static std::once_flag installed;
    // Several threads may ask for a first adaptor at once; the others wait here until the loop is
    // installed.
    std::call_once(installed, PollDefault_Init);
    return VmdbOnPoll_CreateForClass(PollMaskMain);
}

// With 2500 left, the pass is cut to 1000 ms; with 300 left, it gets 300. Callbacks may run past
// that, hence the floor at 0. Without a limit a pass also waits up to a second, and the number
// stays untouched.
void VmdbOnPoll_LoopFor(int32_t* remainingMs) {
    const bool limited = *remainingMs >= 0;
    const int32_t passMs = limited ? std::min(*remainingMs, kLongestPassMs) : kLongestPassMs;
    // Rounding the readings, and not their difference, lets many short passes add up.
    const int64_t startMs = Hostinfo_MonotonicTimeNS() / kNsPerMs;
    Poll_LoopTimeout(false, nullptr, PollClassMain, passMs * kUsPerMs);
    // A pass from 10.8 to 11.2 ms counts as 11 - 10 = 1, while its own 0.4 ms would round down to
    // 0, and a run of such passes would never use up the limit.
    const int64_t endMs = Hostinfo_MonotonicTimeNS() / kNsPerMs;
    if (limited) {
        *remainingMs = std::max<int64_t>(0, *remainingMs - (endMs - startMs));
    }
}
