// Whether the machine is off, starting, on, restarting or ending, and why: the one place that
// knows.
//
//     Off ── power-on ──► Starting ── virtual CPUs run ──► Launching ── the guest runs ──► On
//                                                              ▲                           │
//                                                              └── Restarting ◄── reset, ──┤
//                                                                                 resume   │
//     Off ◄── virtual CPUs have stopped ── Ending ◄── power-off, revert ───────────────────┘
//
// A power-on that fails leads to Ending, too.
//
// The run loop (runLoop.cc) takes the machine from phase to phase; requests (requests.cc) only say
// what is wanted. A table in powerCycle.cc has each step and request, and what becomes of it in
// each phase: whether a power-off, a reset or a revert may begin is decided there.
//
// Most callers need one of the questions below. Any thread may ask.
#pragma once

#include <cstdint>

enum class PowerPhase : uint8_t {
    Off,         // no machine yet, or none any more: its devices may still be powering off
    Starting,    // powers on
    Launching,   // the virtual CPUs run, and the guest is about to
    On,          // the guest runs, or would if it weren't paused
    Restarting,  // goes off, and comes back within the process
    Ending,      // goes off for good
};

// Why the machine restarts or ends: until the guest runs again, or while the machine is off.
enum class PowerReason : uint8_t {
    None,      // it does neither
    Reset,     // Restarting: the guest starts afresh, on devices that are made anew
    Resume,    // Restarting: the guest goes on where it was, as for a hot plug
    PowerOff,  // also after a suspend or a move
    Revert,    // until the snapshot's state is in place
    NoStart,   // a module has decided that the guest doesn't start
    Failed,    // the power-on has failed. The machine is Ending until the user has been told why
};

struct PowerState {
    PowerPhase phase;
    PowerReason why;
};
PowerState PowerCycle_GetState();

// ---- The machine that is there just now: one of a restart's two, or none -----------------------

// It powers on, also in a restart, and its guest doesn't run yet.
bool PowerCycle_IsStarting();
// Its guest runs, and nobody has asked for its end. It may be paused.
bool PowerCycle_IsRunning();
// It has yet to stop for a restart. What can't begin any more begins again in the next machine.
bool PowerCycle_IsAboutToRestart();
// Its devices power off, or there is none: nothing begins any more.
bool PowerCycle_HasStopped();

// ---- The whole power cycle, through restarts ---------------------------------------------------

// The machine goes off and comes back within the process, until its guest runs again. What belongs
// to it has to wait.
bool PowerCycle_IsRestarting();
// It does so only to resume: its guest goes on.
bool PowerCycle_IsResuming();
// It goes off for good, or has.
bool PowerCycle_HasEnded();
// Its power-off isn't the end of what clients have asked for: it comes back, or a revert follows.
bool PowerCycle_IsMoreToCome();
// Somebody has asked for its power-off, which nothing but the machine itself may hold up.
bool PowerCycle_IsPowerOffAwaited();
// Counts the power-ons of the process, those of restarts included.
uint32_t PowerCycle_CountPowerOns();
