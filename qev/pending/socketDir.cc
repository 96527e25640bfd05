// Of the machine's database, what no machine can do without: the process's socket directory, and
// the claim that keeps a second process away from the same machine.
#include "lib/connect/cnx.h"
#include "lib/connect/cnxUnix.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/pending/pending.h"

namespace {

// A claim holds while this socket answers. It listens before the claim is made and in every
// process, which the clients' socket doesn't.
constexpr char kLiveSocket[] = "qev-live";
constexpr uint32_t kAcceptFlags = PollFlagPeriodic | PollFlagRead | PollFlagNoVMLock;

std::string claimedPath;  // empty in a program that wasn't started for a machine's file
std::unique_ptr<CnxConnection> liveListener;

void RemoveSocketDir() { CnxUnix_ExitSocketDir(); }

void QEVVmdbLiveAccept(void*) { Cnx_Accept(liveListener.get(), nullptr); }

void StopListening() {
    Poll_CallbackRemove(PollMaskMainThread, kAcceptFlags, QEVVmdbLiveAccept, nullptr, PollDevice);
    liveListener.reset();
}

bool QEVVmdb_IPCInit() {
    const std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
    Cnx_SetUnixSocketParams(params.get(), kLiveSocket, nullptr, nullptr, 0);
    liveListener = Cnx_NewConnection();
    if (!Cnx_PrepareToListen(params.get(), liveListener.get()) ||
        Poll_Callback(PollMaskMainThread, kAcceptFlags, QEVVmdbLiveAccept, nullptr, PollDevice,
                      Cnx_GetWaitFD(liveListener.get(), false), nullptr) != PollSuccess) {
        Log("%s: Failed to set up liveness socket\n", "QEVVmdbLiveInit");
        liveListener.reset();
        return false;
    }
    if (!claimedPath.empty() &&
        !CnxUnix_UseConfigFile(claimedPath, CnxConfigFile::Claim, kLiveSocket, 0)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.ipc.useConfigFileFailed)Failed to get exclusive lock on the "
                          "configuration file. Another Zorvan process might be running using this "
                          "configuration file.");
        StopListening();
        return false;
    }
    return true;
}

void QEVVmdb_IPCExit() {
    StopListening();
    if (!claimedPath.empty() &&
        !CnxUnix_UseConfigFile(claimedPath, CnxConfigFile::Release, kLiveSocket, 0)) {
        Warning("%s: Cannot unregister VMDB socket\n", __func__);
    }
}

}  // namespace

bool QEVVmdb_ParseInstanceArgs(const std::string&, const std::string& configPath) {
    claimedPath = configPath;
    return true;
}

PENDING int QEVVmdb_GetZoradTransport(bool*) { return -1; }

INIT_ROW(3, "QEVVmdb", CnxUnix_InitSocketDir, RemoveSocketDir);
INIT_ROW(5, "QEVVmdbIPC", QEVVmdb_IPCInit, QEVVmdb_IPCExit);
