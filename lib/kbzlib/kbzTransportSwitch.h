// Moving the data between the two sockets of a session with concurrent transports.
//
// Each end looks at its own line once a period and moves its own sending side: to TCP when the line
// is good, away from it when it's poor, after so many polls in a row that agree. Both ends hold the
// same policy. All calls need the session lock.
#pragma once

#include <cstdint>
#include <optional>

#include "lib/kbzlib/kbzSession.h"

struct KbzSwitchPolicy {
    KbzSwitchPolicyValues values;
    bool isKbzBweUsedForTcp = false;  // this library measures the TCP socket
    uint32_t consecutiveCount = 0;    // polls in a row that agreed
    uint32_t switchCount = 0;
    bool forceSwitch = false;  // at the next poll, whatever the policy says
};

// Once in the life of a session.
bool KbzDataTransportSwitch_SetTransportSwitchPolicy(KbzSession* session,
                                                     const KbzSwitchPolicyValues& values);
std::optional<KbzSwitchPolicyValues> KbzDataTransportSwitch_GetTransportSwitchPolicy(
    KbzSession* session);
// False without a policy; true when the polls run.
bool KbzDataTransportSwitch_Start(KbzSession* session);
void KbzDataTransportSwitch_Stop(KbzSession* session);
bool KbzDataTransportSwitch_Destroy(KbzSession* session);  // whether there was a policy
bool KbzDataTransportSwitch_ForceSwitch(KbzSession* session);
void KbzDataTransportSwitch_ResetSwitchCount(KbzSession* session);
// The decision of one poll.
bool KbzDataTransportSwitchNeeded(KbzSession* session, const KbzNetworkStats& stats);
