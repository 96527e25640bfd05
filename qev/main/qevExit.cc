// The process's end in good order.
#include "qev/main/qev.h"

#include <cstdlib>
#include <string>
#include <utility>

#include "lib/aiomgr/aioMgr.h"
#include "lib/disklib/diskLib.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/encoding/url.h"
#include "lib/policy/oqe.h"
#include "lib/poll/poll.h"
#include "lib/ssl/ssl.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/keyLocatorQEV.h"
#include "qev/main/logQEV.h"
#include "qev/main/moduleTable.h"
#include "qev/operations/operations.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradTransport.h"

namespace {

void AnswerLastRequests() {
    constexpr int kPasses = 8;  // a request is received, carried out and answered in several
    Operations_Forget();
    ZoradTransport_ServerResumeClients();
    for (int pass = 0; pass < kPasses; pass++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    }
    Operations_Forget();
}

}  // namespace

void QEVExitAfterMachine(int status) {
    static bool leaving = false;
    if (!std::exchange(leaving, true)) {  // else one of the requests ends the process, too
        AnswerLastRequests();
    }
    QEVExit(status);
}

void QEVExit(int status) {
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
