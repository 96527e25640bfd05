// What the requests leave for the run loop, beside the machine's run state.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/poll/poll.h"

// Ends the main loop's present pass, so that it looks at what is wanted. See QEV_WakeMainLoop.
extern PollExitFlag mainLoopExit;

// Main thread, but for the flags of a restart.
struct PowerCycleWishes {
    uint32_t revertUid = 0;  // the snapshot of a requested revert
    bool skipCleanShutdown = false;
    bool exit = false;                             // a power-off without a machine
    std::atomic<bool> restarting = false;          // until the machine runs again
    std::atomic<bool> powerOffAfterwards = false;  // asked for while the machine powers on
    std::atomic<bool> resetAfterwards = false;
};
extern PowerCycleWishes powerCycleWishes;

// From the end of a machine to the next power-on: nothing waits for a reader of news.
extern std::atomic<bool> machineHasGone;

// What has been asked for while the machine restarted, which is over.
void QEVCarryOutAfterRestart();
