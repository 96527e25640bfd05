// The installed poll implementation and the calls that forward to it.
#include "lib/poll/poll.h"

namespace {

// Not owned. Null before Poll_InitWithImpl and after Poll_Exit, and the calls below use it without
// a check.
const PollImpl* installed;

// Flags of the registrations that the convenience calls make.
constexpr uint32_t Flags(uint32_t interest, bool periodic) {
    // Registration and removal both build their flags here, because removal compares them whole. A
    // periodic readable descriptor gets 0x2 | 0x4 | 0x1 = 0x7; asking for its removal with
    // `periodic` false looks for 0x6 and finds nothing.
    return PollFlagRemoveAtPowerOff | interest | (periodic ? PollFlagPeriodic : 0u);
}

}  // namespace

void Poll_InitWithImpl(const PollImpl* impl) {
    // Set before init runs, so that init can already use the calls of this front end.
    installed = impl;
    installed->init();
}

void Poll_Exit() {
    // The table stays installed while exit runs, so clean-up there can still remove callbacks
    // through these calls.
    installed->exit();
    installed = nullptr;
}

void Poll_LoopTimeout(bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs) {
    installed->loopTimeout(loop, exitFlag, pollClass, timeoutUs);
}

void Poll_Loop(bool loop, const PollExitFlag* exitFlag, int pollClass) {
    installed->loopTimeout(loop, exitFlag, pollClass, 1'000'000);
}

PollStatus Poll_Callback(PollClassMask mask, uint32_t flags, PollCallbackFn fn, void* clientData,
                         PollCallbackType type, int64_t info, MXUserRecLock* lock) {
    return installed->callback(mask, flags, fn, clientData, type, info, lock);
}

bool Poll_CallbackRemove(PollClassMask mask, uint32_t flags, PollCallbackFn fn, void* clientData,
                         PollCallbackType type) {
    return installed->callbackRemove(mask, flags, fn, clientData, type);
}

bool Poll_CallbackRemoveByFunction(PollClassMask mask, uint32_t flags, PollCallbackFn fn,
                                   PollCallbackType type, void** clientData) {
    return installed->callbackRemoveByFunction(mask, flags, fn, type, clientData);
}

bool Poll_LockingEnabled() { return installed->lockingEnabled(); }

void Poll_NotifyChange(PollClassMask mask) { installed->notifyChange(mask); }

PollStatus Poll_CallbackRTime(PollCallbackFn fn, void* clientData, int64_t delayUs, bool periodic,
                              MXUserRecLock* lock) {
    return Poll_Callback(PollMaskMain, Flags(0, periodic), fn, clientData, PollRTime, delayUs,
                         lock);
}

bool Poll_CallbackRemoveRTime(PollCallbackFn fn, void* clientData, bool periodic) {
    return Poll_CallbackRemove(PollMaskMain, Flags(0, periodic), fn, clientData, PollRTime);
}

PollStatus Poll_CallbackDevice(PollCallbackFn fn, void* clientData, int fd, bool periodic) {
    return Poll_Callback(PollMaskMain, Flags(PollFlagRead, periodic), fn, clientData, PollDevice,
                         fd, nullptr);
}

// The descriptor isn't part of a registration's identity. Two descriptors that share function and
// client data can't be told apart here, so each needs client data of its own.
bool Poll_CallbackRemoveDevice(PollCallbackFn fn, void* clientData, bool periodic) {
    return Poll_CallbackRemove(PollMaskMain, Flags(PollFlagRead, periodic), fn, clientData,
                               PollDevice);
}
