// How the run loop and the requests change the machine's phase.
#pragma once

#include <cstdint>

#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"

enum class PowerEvent : uint8_t {
    // Steps of the run loop
    PowerOn,   // begins
    Run,       // the virtual CPUs start
    Launched,  // the guest runs
    NoStart,   // a module doesn't let them
    Fail,      // the power-on has failed
    Stop,      // the virtual CPUs have stopped, or the user knows why there are none
    Reverted,  // the snapshot's state is in place
    // Requests
    PowerOff,
    Revert,
    Reset,
    Resume,  // the machine's state is saved
};
inline constexpr int kPowerEvents = static_cast<int>(PowerEvent::Resume) + 1;

// What becomes of an event.
enum class PowerOutcome : char {
    Done = '=',
    Later = 'W',    // waits: it is carried out when the machine runs again: PowerCycleTakeLater
    Cancels = 'C',  // gives up the power-on, or the waiting for one
    Refused = '-',  // isn't possible, or has happened
};
// Also on a virtual CPU's thread that holds the VM lock.
PowerOutcome PowerCycleMove(PowerEvent event);

// Makes the machine's record, before its modules power on.
void PowerCycleStartVM();
// The devices power off next. Returns the run state until now.
VMRunState PowerCycleStopVM();

// What has been asked for while the machine couldn't do it. Asking takes it.
struct PowerCycleLater {
    bool powerOff;
    bool reset;
};
PowerCycleLater PowerCycleTakeLater();
