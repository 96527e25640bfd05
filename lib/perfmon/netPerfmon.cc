// The counters of the machine's network traffic.
#include "lib/perfmon/netPerfmon.h"

#include "lib/perfmon/perfmon.h"

// These start out null, being static, and counting into a null one does nothing.
PerfmonCounter* netPerfmonNumIOs;
PerfmonCounter* netPerfmonNumIOBytes;
PerfmonCounter* netPerfmonNumErrors;
PerfmonCounter* netPerfmonNumSendIOs;
PerfmonCounter* netPerfmonNumSendIOBytes;
PerfmonCounter* netPerfmonNumSendErrors;
PerfmonCounter* netPerfmonNumReceiveIOs;
PerfmonCounter* netPerfmonNumReceiveIOBytes;
PerfmonCounter* netPerfmonNumReceiveErrors;

// Successes and errors come in separately, and only the overall count of transfers joins them: 3
// sent, 2 received and 1 send error add 6 to netPerfmonNumIOs but 3 to netPerfmonNumSendIOs. The
// nine additions are independent, so a reader on another thread may see totals that don't agree
// yet.
void Perfmon_AddNetStats(uint64_t sendBytes, uint64_t receiveBytes, uint64_t sendIOs,
                         uint64_t receiveIOs, uint64_t sendErrors, uint64_t receiveErrors) {
    Perfmon_Count(netPerfmonNumIOs, sendIOs + receiveIOs + sendErrors + receiveErrors);
    Perfmon_Count(netPerfmonNumIOBytes, sendBytes + receiveBytes);
    Perfmon_Count(netPerfmonNumErrors, sendErrors + receiveErrors);
    Perfmon_Count(netPerfmonNumSendIOs, sendIOs);
    Perfmon_Count(netPerfmonNumSendIOBytes, sendBytes);
    Perfmon_Count(netPerfmonNumSendErrors, sendErrors);
    Perfmon_Count(netPerfmonNumReceiveIOs, receiveIOs);
    Perfmon_Count(netPerfmonNumReceiveIOBytes, receiveBytes);
    Perfmon_Count(netPerfmonNumReceiveErrors, receiveErrors);
}
