// The poll loop: timers, descriptors and callbacks for every pass, run by the thread that waits.
//
// The process has one installed implementation (qev/main/pollQEV.h in the VM process,
// lib/pollDefault/pollDefault.h elsewhere); these calls forward to it. All but the installation
// may be made on any thread, also inside callbacks; none of them blocks except the loops.
//
// A registration is known by its class mask, flags, function, client data and type. Removal takes
// the same values and compares them whole, also flag bits without an effect; only in the VM process
// is it enough that the two masks have a class in common. The same function may
// be registered many times with different client data.
//
// Classes tell in which loop a callback may run. Each thread that waits runs the loop of one class;
// a callback registered for several classes runs in whichever of their loops comes first.
//
// A one-shot callback (without PollFlagPeriodic) runs once and is gone. A callback that is removed
// on the thread of its loop, or with its lock held, never runs again; otherwise it may just be
// running on the other thread.
#pragma once

#include <atomic>
#include <cstdint>

struct MXUserRecLock;

enum PollClass : int {
    PollClassMain = 0,        // the main thread while the machine runs, and the idle wait
    PollClassPaused = 1,      // the main thread while the machine is paused
    PollClassPump = 2,        // nested waits that keep management and user interface alive
    PollClassCheckpoint = 3,  // the main thread during a checkpoint, and the migration's waits
    PollClassMks = 4,         // the thread of screens and input
    PollClassGuest = 5,       // the main thread while it waits for the user, but the guest doesn't
};

// Bit n stands for class n. Bits 0 to 30 may be used; several bits are combined with "|".
using PollClassMask = uint64_t;
inline constexpr PollClassMask PollMaskMain = 0x1;
inline constexpr PollClassMask PollMaskPaused = 0x2;
inline constexpr PollClassMask PollMaskPump = 0x4;
inline constexpr PollClassMask PollMaskCheckpoint = 0x8;
inline constexpr PollClassMask PollMaskMks = 0x10;
inline constexpr PollClassMask PollMaskGuest = 0x20;
inline constexpr PollClassMask PollMaskMainThread = 0xF;  // whatever the main thread waits for

// The type gives the meaning of the `info` argument. Delays are microseconds.
enum PollCallbackType : int32_t {
    PollVirtualRealTime = -1,  // real delay that virtual time may stretch; see pollQEV.h
    PollVirtualTime = 0,       // delay in the machine's time; VM process, PollMaskMain, one-shot
    PollRTime = 1,             // delay in the host's monotonic time
    PollDevice = 2,            // a descriptor, with PollFlagRead and PollFlagWrite
    PollLoopPass = 3,          // 0; runs in every pass of the loop, or in the next one only, and
                               // doesn't wake a loop that waits
};

enum PollCallbackFlags : uint32_t {
    PollFlagPeriodic = 0x1,
    PollFlagRemoveAtPowerOff = 0x2,  // the VM process drops the registration at power-off
    PollFlagRead = 0x4,              // when readable, and on an error or hang-up
    PollFlagWrite = 0x8,             // when writable, and on an error or hang-up
    PollFlagNoVMLock = 0x20,         // the callback runs without the virtual machine's lock
};

enum PollStatus : int {
    PollSuccess = 0,
    PollTooManyDescriptors = 3,  // descriptor registrations only; nothing was registered
};

using PollCallbackFn = void (*)(void* clientData);

// Set by a callback or by another thread (which then calls Poll_NotifyChange) to end a loop.
using PollExitFlag = std::atomic<bool>;

// What an implementation provides. All slots are filled.
struct PollImpl {
    void (*init)();  // called once, when the table is installed
    void (*exit)();
    void (*loopTimeout)(bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs);
    PollStatus (*callback)(PollClassMask, uint32_t flags, PollCallbackFn, void* clientData,
                           PollCallbackType, int64_t info, MXUserRecLock* lock);
    bool (*callbackRemove)(PollClassMask, uint32_t flags, PollCallbackFn, void* clientData,
                           PollCallbackType);
    bool (*callbackRemoveByFunction)(PollClassMask, uint32_t flags, PollCallbackFn,
                                     PollCallbackType, void** clientData);
    bool (*lockingEnabled)();
    void (*notifyChange)(PollClassMask);
};

// Installation and its end, on the main thread while no other thread uses the poll loop. `impl`
// must live until Poll_Exit. Every call below needs an installed implementation.
void Poll_InitWithImpl(const PollImpl* impl);
void Poll_Exit();

// Runs the loop of a class on the calling thread: one pass when `loop` is false, else passes until
// the exit flag is set. A pass runs what is due and waits for at most the timeout when nothing is.
// May be called inside a callback.
void Poll_LoopTimeout(bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs);
// The same with a timeout of one second.
void Poll_Loop(bool loop, const PollExitFlag* exitFlag, int pollClass);

// Registers a callback. `lock` may be null; the registration keeps its own reference on it and the
// callback runs with it held. Descriptors stay the caller's and are closed only after the removal.
// In each class a descriptor has one callback for reading and one for writing: a later registration
// takes the place of the earlier one for good. Only PollDevice registrations can fail.
[[nodiscard]] PollStatus Poll_Callback(PollClassMask, uint32_t flags, PollCallbackFn,
                                       void* clientData, PollCallbackType, int64_t info,
                                       MXUserRecLock* lock);

// True when a registration was found and removed.
bool Poll_CallbackRemove(PollClassMask, uint32_t flags, PollCallbackFn, void* clientData,
                         PollCallbackType);
// Removes the first registration that agrees in all but the client data, and hands that back.
// `clientData` is null when there was none.
bool Poll_CallbackRemoveByFunction(PollClassMask, uint32_t flags, PollCallbackFn, PollCallbackType,
                                   void** clientData);

// True while callbacks run under locks of the implementation: who registers callbacks without a
// lock of their own must then expect the virtual machine's lock to be held.
bool Poll_LockingEnabled();

// Wakes the loops of these classes, so that they see what another thread has changed. A thread that
// isn't waiting just then doesn't wait in its next pass: who looks at a condition between single
// passes misses nothing.
void Poll_NotifyChange(PollClassMask);

// Timers and readable descriptors of the main class that go away at power-off.
PollStatus Poll_CallbackRTime(PollCallbackFn, void* clientData, int64_t delayUs, bool periodic,
                              MXUserRecLock* lock);
bool Poll_CallbackRemoveRTime(PollCallbackFn, void* clientData, bool periodic);
[[nodiscard]] PollStatus Poll_CallbackDevice(PollCallbackFn, void* clientData, int fd,
                                             bool periodic);
bool Poll_CallbackRemoveDevice(PollCallbackFn, void* clientData, bool periodic);
