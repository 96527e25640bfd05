// The host's authentication daemon: nobody comes.
#include "lib/connect/cnx.h"

#include <sys/eventfd.h>

#include "lib/misc/descriptor.h"
#include "qev/pending/pending.h"

struct CnxConnectParams {};
struct CnxConnection {
    Descriptor never{eventfd(0, EFD_CLOEXEC)};
};

PENDING void Cnx_FreeConnectParams(CnxConnectParams* params) { delete params; }
PENDING void Cnx_FreeConnection(CnxConnection* connection) { delete connection; }
PENDING std::unique_ptr<CnxConnectParams> Cnx_NewConnectParams() {
    return std::make_unique<CnxConnectParams>();
}
PENDING void Cnx_SetUnixSocketParams(CnxConnectParams*, const char*, const char*, const char*,
                                     int) {}
PENDING std::unique_ptr<CnxConnection> Cnx_NewConnection() {
    return std::make_unique<CnxConnection>();
}
PENDING bool Cnx_PrepareToListen(CnxConnectParams*, CnxConnection*) {
    LOG_PENDING_ONCE();
    return true;
}
PENDING bool Cnx_Accept(CnxConnection*, CnxConnection*) { return false; }
PENDING int Cnx_GetWaitFD(CnxConnection* connection, bool) { return connection->never.Get(); }
PENDING int Cnx_GetPeerFD(CnxConnection*, bool) { return -1; }
PENDING bool Cnx_IsSSL(const CnxConnection*) { return false; }
PENDING std::string Cnx_GetPeerExtraInfo(const CnxConnection*) { return ""; }
