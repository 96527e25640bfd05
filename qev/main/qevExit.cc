// The process's end in good order.
#include "qev/main/qev.h"

#include <cstdlib>
#include <string>

#include "lib/aiomgr/aioMgr.h"
#include "lib/connect/cnx.h"
#include "lib/disklib/diskLib.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/policy/oqe.h"
#include "lib/poll/poll.h"
#include "lib/ssl/ssl.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/keyLocatorQEV.h"
#include "qev/main/logQEV.h"
#include "qev/main/moduleTable.h"
#include "qev/operations/operations.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradTransport.h"

namespace {

// A request is received, carried out and answered in several passes.
void ServeClients() {
    constexpr int kPasses = 8;
    for (int pass = 0; pass < kPasses; pass++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    }
}

// From some moment on the host refuses what clients want to send, and all that they have sent
// before it is answered.
void AnswerLastRequests() {
    constexpr uint64_t kHandOverNs = 1'000'000'000;
    constexpr uint32_t kStepUs = 10'000;
    qevState.exiting = true;
    Operations_Forget();
    ZoradTransport_ServerStopListen(false);
    VMAutomation_StopListen();
    QEVVmdb_StopListen();
    const uint64_t endNs = Hostinfo_MonotonicTimeNS() + kHandOverNs;
    while (Cnx_IsAccepting() && Hostinfo_MonotonicTimeNS() < endNs) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, kStepUs);
    }
    ServeClients();
    ZoradTransport_ServerEndIntake();
    VMAutomation_EndIntake();
    QEVVmdb_EndIntake();
    ServeClients();
    Operations_Forget();
}

}  // namespace

void QEVExit(int status) {
    AnswerLastRequests();
    // The answers are gone with the configuration.
    const std::string failedLog = status != 0 ? LogQEV_FailedLogPath() : "";
    ModuleTable_Exit();
    SSL_Exit();
    Log("QEV exit (%d).\n", status);

    OQE_Exit();
    ConfigDB_Exit();
    KeyLocatorQEV_Exit();
    URL_ClearParams();
    Msg_Exit();
    DiskLib_Exit();
    AIOMgr_Exit();
    Poll_Exit();

    const std::string logFile = Log_GetFileName();
    Log_Shutdown();
    if (!failedLog.empty() && !logFile.empty()) {
        // It keeps its permissions. Where it can't be moved it stays where it is.
        (void)File_Move(logFile, failedLog);
    }
    exit(status);
}

void QEVBootstrapFailExit(int status) {
    Zorad_ReportExitError(status);
    QEVExit(status);
}
