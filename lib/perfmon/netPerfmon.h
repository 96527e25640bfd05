// The counters of the machine's network traffic, over all adapters.
//
// Each pointer is null while its counter doesn't exist. They are set on the main thread, before the
// adapters power on and after they have powered off.
#pragma once

#include <cstdint>

struct PerfmonCounter;

extern PerfmonCounter* netPerfmonNumIOs;  // frames and errors in both directions
extern PerfmonCounter* netPerfmonNumIOBytes;
extern PerfmonCounter* netPerfmonNumErrors;
extern PerfmonCounter* netPerfmonNumSendIOs;
extern PerfmonCounter* netPerfmonNumSendIOBytes;
extern PerfmonCounter* netPerfmonNumSendErrors;
extern PerfmonCounter* netPerfmonNumReceiveIOs;
extern PerfmonCounter* netPerfmonNumReceiveIOBytes;
extern PerfmonCounter* netPerfmonNumReceiveErrors;

// Any thread.
void Perfmon_AddNetStats(uint64_t sendBytes, uint64_t receiveBytes, uint64_t sendIOs,
                         uint64_t receiveIOs, uint64_t sendErrors, uint64_t receiveErrors);
