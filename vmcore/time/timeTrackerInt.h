// What the time tracker's sources share. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "vmcore/time/timeTracker.h"

struct MXUserRecLock;

// What the configuration says, in the units of its keys. Values are within their ranges.
struct TimeTrackerSettings {
    uint32_t catchupPercentage;
    uint32_t catchupLimitPercentage;
    uint32_t catchupIfBehindByUs;
    uint32_t giveupIfBehindByUs;
    uint32_t catchupLimitMaxAllowanceUs;
    uint32_t minATIncrement;
    uint32_t gradualApproach;
    uint32_t lazyApicMinPeriodUs;
    uint32_t maxLagMs;
    uint32_t minTSCDifferenceUs;
    uint32_t gpBackoffUs;
    uint32_t gpMaxAllowanceMs;
    uint32_t gpClientHz;
    uint32_t gpToAllowanceNs;
    uint32_t alignMaxAdjustmentUs;
    uint32_t stopAllDelayNs;
    uint32_t stopAllDelayRelaxedNs;
    uint32_t allowedDivergenceNs;
};
// Writes the tracker's switches, too.
TimeTrackerSettings TimeTracker_ReadSettings(TimeTrackerShared* shared);

struct TimeTrackerNamedClient {
    TimeTrackerClient* client;
    std::string name;
};
extern std::vector<TimeTrackerNamedClient> timeTrackerClients;  // newest last

// "timeTracker", which the monitor shares. Any thread.
extern MXUserRecLock* timeTrackerLock;

// How far apparent time is behind the host's, in apparent cycles; negative when it is ahead. With
// the lock held, on any thread.
int64_t TimeTracker_GetLag();
int64_t TimeTracker_CyclesToUs(int64_t apparentCycles);

void TimeTracker_RegisterBackdoor();

void TimeTracker_StartStats();  // as configured
void TimeTracker_StopStats();
