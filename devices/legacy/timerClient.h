// The platform's timers as clients of the time tracker.
#pragma once

#include <algorithm>

#include "lib/config/configDB.h"
#include "qev/main/host/ptsc.h"
#include "vmcore/time/timeTracker.h"

// The setting `progressKey` gives the microseconds that the guest runs at least between two of the
// timer's interrupts. Main thread.
inline void TimerClient_Init(TimeTrackerClient* client, const char* name, const char* progressKey,
                             uint64_t rate) {
    constexpr int32_t kDefaultProgressUs = 50;
    const int32_t progressUs =
        std::max(ConfigDB_GetInt32(kDefaultProgressUs, "%s", progressKey), 0);
    const uint64_t cycles =
        RateConv_ConvertNearest(ptscInfo.usToTicks, static_cast<uint64_t>(progressUs));
    TimeTracker_InitClient(client, name, static_cast<int64_t>(cycles), rate);
}
