// Connections that come through the host's authentication daemon.
//
// A process listens on a named local socket. When the daemon has let a client in, it hands the
// client's descriptor over there, with what it knows about the client.
//
// Records belong to one thread at a time.
#pragma once

#include <memory>
#include <string>

struct CnxConnectParams;
struct CnxConnection;

void Cnx_FreeConnectParams(CnxConnectParams* params);  // accepts null
void Cnx_FreeConnection(CnxConnection* connection);    // closes the descriptors it still has

template <>
struct std::default_delete<CnxConnectParams> {
    void operator()(CnxConnectParams* params) const { Cnx_FreeConnectParams(params); }
};
template <>
struct std::default_delete<CnxConnection> {
    void operator()(CnxConnection* connection) const { Cnx_FreeConnection(connection); }
};

std::unique_ptr<CnxConnectParams> Cnx_NewConnectParams();
// The local socket of that name. User and password may be null.
void Cnx_SetUnixSocketParams(CnxConnectParams* params, const char* socketName, const char* user,
                             const char* password, int mode);

std::unique_ptr<CnxConnection> Cnx_NewConnection();
// Makes the connection a listener.
[[nodiscard]] bool Cnx_PrepareToListen(CnxConnectParams* params, CnxConnection* connection);
// Takes one client over into a new connection. Null refuses it, and false is returned.
bool Cnx_Accept(CnxConnection* listener, CnxConnection* connection);

// The descriptor that becomes readable when a client waits, and that of the accepted client. With
// `take` it is the caller's from then on. -1 when there is none.
int Cnx_GetWaitFD(CnxConnection* connection, bool take);
int Cnx_GetPeerFD(CnxConnection* connection, bool take);

// What the daemon says about the client: whether it speaks TLS, and a text for the service.
bool Cnx_IsSSL(const CnxConnection* connection);
std::string Cnx_GetPeerExtraInfo(const CnxConnection* connection);
