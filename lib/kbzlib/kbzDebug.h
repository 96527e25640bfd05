// Names of the library's numbers in log lines, and dumps of its objects.
#pragma once

#include <cstdint>

#include "lib/kbzlib/kbzSession.h"

// Each returns "unknown" (or "Unknown") for a number that it doesn't know.
const char* KbzObjectTagName(uint32_t tag);
const char* KbzSessionStateName(uint32_t state);
const char* KbzSessionCloseReasonName(uint32_t reason);
const char* KbzListenerStateName(uint32_t state);
const char* KbzEventName(uint32_t kind);
const char* KbzChannelStateName(uint32_t state);
const char* KbzChannelCloseReasonName(uint32_t reason);
const char* KbzOpenStatusName(uint32_t status);
const char* KbzDispatchContextName(uint32_t context);
const char* KbzChannelCloseTriggerName(uint32_t trigger);
const char* KbzSendPollCmdName(uint32_t command);
const char* KbzNwStatsQueryReasonName(uint32_t reason);
const char* KbzTransportKindName(uint32_t kind);
const char* KbzRefTagName(uint32_t tag);

// An instance with all its listeners, events and sessions. Without locks.
void KbzDebugDumpInstance(KbzInstance* instance);
// `label` is the instance's name, `level` the depth in the tree. With the session lock held.
void KbzDebugDumpSession(const char* label, int level, KbzSession* session);
void KbzDebugDumpChannel(const char* label, int level, KbzChannel* channel);
void KbzDebugLogStateTransition(const char* instanceName, const KbzSession* session,
                                KbzSessionState oldState, KbzSessionState newState);

// "kbz.debugLogLevel": above 0, a session that fails is dumped; above 1, an instance at its end
// too.
extern "C" int32_t gKbzDebugLogLevel;
void KbzDebugReadLogLevel();
