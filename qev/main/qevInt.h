// What the requests leave for the run loop, beside the machine's run state. Main thread.
#pragma once

#include <cstdint>

struct PowerCycleWishes {
    uint32_t revertUid = 0;  // the snapshot of a requested revert
    bool skipCleanShutdown = false;
};
extern PowerCycleWishes powerCycleWishes;
