// What the requests leave for the run loop, beside the machine's phase (powerCycleInt.h).
#pragma once

#include <cstdint>

#include "lib/poll/poll.h"

// Ends the main loop's present pass, so that it looks at what is wanted. See QEV_WakeMainLoop.
extern PollExitFlag mainLoopExit;

// Main thread.
struct PowerCycleWishes {
    uint32_t revertUid = 0;  // the snapshot of a requested revert
    bool skipCleanShutdown = false;
};
extern PowerCycleWishes powerCycleWishes;

// What has been asked for while the machine couldn't do it. Now it runs, or there is none.
void QEVCarryOutLater();
