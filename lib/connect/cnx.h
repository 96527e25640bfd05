// Connections that come and go through the host's authentication daemon, zorvan-authd.
//
// As a server, a process listens on a named local socket (or on a TCP port). When the daemon has
// let a client in, it hands the client's descriptor over there, with what it knows about the
// client. As a client, a process logs in at a daemon and asks for a service or a virtual machine.
// Both ends with a plain connected descriptor, on which this library does nothing more.
//
//     std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
//     Cnx_SetUnixSocketParams(params.get(), "remoteDevice", nullptr, nullptr, 0);
//     std::unique_ptr<CnxConnection> listener = Cnx_NewConnection();
//     if (Cnx_PrepareToListen(params.get(), listener.get())) {
//         ... poll Cnx_GetWaitFD; then, for each client:
//         Cnx_Accept(listener.get(), {.receive = TakeClient});
//     }
//     void TakeClient(void*, std::unique_ptr<CnxConnection> client) {
//         int fd = client == nullptr ? -1 : Cnx_GetPeerFD(client.get(), true);
//
// Local sockets are in the process's socket directory, which must exist (lib/connect/cnxUnix.h).
//
// Records belong to one thread at a time; a connection serves once, parameters any number of times.
// Texts that a record doesn't have are empty. Connecting blocks.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "lib/poll/poll.h"

struct CnxConnectParams;
struct CnxConnection;
struct SSLSock;
struct SSLVerifyParam;

// What the last call on a connection ended with. 7 is never used.
enum CnxError : int {
    CNX_OK = 0,
    CNX_NO_RESOURCES = 1,
    CNX_TRANSPORT = 2,  // no connection, or no TLS session that verifies
    CNX_INVALID_PARAMS = 3,
    CNX_DENIED = 4,  // wrong login, or no permission
    CNX_NOT_CONNECTED = 5,
    CNX_INCOMPATIBLE = 6,  // the daemon's version or abilities
    CNX_NO_DAEMON = 8,     // on this host
    CNX_NO_VM = 9,
    CNX_LOST = 10,
    CNX_UNEXPECTED_REPLY = 11,
    CNX_MALFORMED_REPLY = 12,
    CNX_LOCAL_CONSOLE = 13,  // which holds the virtual machine
    CNX_PROXY = 14,
    CNX_REFUSED = 15,
};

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

// ---- Where to -------------------------------------------------------------------------------

std::unique_ptr<CnxConnectParams> Cnx_NewConnectParams();

// A host and port; a null host for listeners. `verify` (may be null) judges the daemon's
// certificate and makes TLS a condition; it must outlive the parameters. User and password may be
// null.
void Cnx_SetTCPParams(CnxConnectParams* params, const char* host, unsigned port,
                      SSLVerifyParam* verify, const char* user, const char* password);
// The local socket of that name; or, with a null name, this host's own daemon. `mode` is 0 or 3 and
// changes nothing.
void Cnx_SetUnixSocketParams(CnxConnectParams* params, const char* socketName, const char* user,
                             const char* password, int mode);

// These three are for TCP and do nothing otherwise.
//
// An HTTP proxy for all hosts but those whose names end like an entry of the comma-separated list
// (may be null). The environment variable ZORVAN_HTTPSPROXY ("host:port") goes before it.
void Cnx_SetProxy(CnxConnectParams* params, const std::string& host, unsigned port,
                  const char* noProxyList);
// The port of an HTTPS server that passes connections on to the daemon.
void Cnx_SetHTTPSTunnelPort(CnxConnectParams* params, unsigned port);
void Cnx_SetLocalAddress(CnxConnectParams* params, const std::string& address);  // to connect from
std::string Cnx_GetLocalAddress(const CnxConnectParams* params);

// For the daemon's greeting; 10 seconds by default.
void Cnx_SetTimeout(CnxConnectParams* params, int timeoutMs);
// The same time holds for the TCP connection and every reply, and a vanished daemon is noticed.
void Cnx_SetNonBlockingConnect(CnxConnectParams* params);

// ---- What for: one of these -----------------------------------------------------------------

void Cnx_SetGlobalService(CnxConnectParams* params, const std::string& service);

enum class CnxStartVM { No, Yes };  // unless it runs already
enum class CnxVMArgs { Plain, Debug, Stats };
// A service of the virtual machine with that configuration file. `id` 0 is none.
void Cnx_SetVMConnect(CnxConnectParams* params, const std::string& configPath,
                      const std::string& service, CnxStartVM start, CnxVMArgs argsKind,
                      unsigned id);
// Arguments for the process that is started.
void Cnx_SetCommandArgs(CnxConnectParams* params, std::span<const std::string> args);

void Cnx_SetJypaService(CnxConnectParams* params, const std::string& service);
// With a session's ticket (may be null) instead of a login.
void Cnx_SetProxyService(CnxConnectParams* params, const std::string& service, const char* ticket);
void Cnx_SetGreetingOnly(CnxConnectParams* params);
// Starts this host's daemon and says nothing to it, not even the target.
void Cnx_SetLocalTicketTarget(CnxConnectParams* params, const std::string& target);

// What a client sends first on the TLS session behind a daemon; empty before a connect.
std::string Cnx_GetNonce(const CnxConnectParams* params);

// Parameters for a virtual machine's service (by default "qev-vmdb"; started if need be), or
// without a configuration path for a global one ("server-vmdb"). Without a host: this host's
// daemon. Port 0 is 902. All texts may be null.
std::unique_ptr<CnxConnectParams> CnxUtil_NewAuthParams(const char* host, unsigned port,
                                                        const char* user, const char* password,
                                                        const char* configPath,
                                                        const char* service);
std::unique_ptr<CnxConnectParams> CnxUtil_NewAuthParamsEx(const char* host, unsigned port,
                                                          SSLVerifyParam* verify, const char* user,
                                                          const char* password,
                                                          const char* configPath,
                                                          const char* service);

// ---- Connecting -----------------------------------------------------------------------------

std::unique_ptr<CnxConnection> Cnx_NewConnection();

// False with an error and mostly a text in the connection.
[[nodiscard]] bool Cnx_Connect(CnxConnectParams* params, CnxConnection* connection);
// The same, then TLS if the daemon wants it. The socket doesn't block and is the caller's; null on
// failure.
[[nodiscard]] CnxError Cnx_ConnectSSLSock(CnxConnectParams* params, CnxConnection* connection,
                                          SSLSock** sock);
// All of it for one socket. The arguments are those of CnxUtil_NewAuthParamsEx.
[[nodiscard]] CnxError CnxUtil_ConnectSSL(const char* host, unsigned port, const char* user,
                                          const char* password, const char* configPath,
                                          const char* service, SSLSock** sock);
[[nodiscard]] CnxError CnxUtil_ConnectSSLEx(const char* host, unsigned port, SSLVerifyParam* verify,
                                            const char* user, const char* password,
                                            const char* configPath, const char* service,
                                            SSLSock** sock);
// Whether it would work, and whether the server speaks SOAP (may be null).
[[nodiscard]] bool Cnx_TestConnection(CnxConnectParams* params, CnxConnection* connection,
                                      bool* serverIsSOAP);
// This host has a daemon that starts.
bool Cnx_CanConnectLocally();
// From now on the preference "authd.fullpath" doesn't name this host's daemon.
void Cnx_IgnoreAuthdPathPreference();

// ---- Listening ------------------------------------------------------------------------------

// Makes the connection a listener.
[[nodiscard]] bool Cnx_PrepareToListen(CnxConnectParams* params, CnxConnection* connection);
// Removes the socket's name. The listener itself ends when it is freed.
bool Cnx_StopListening(CnxConnectParams* params);

// Who gets a client, and in which classes of the poll loop.
struct CnxReceiver {
    // Null: the client has vanished, isn't trusted or wasn't handed over in time. May end the
    // listener.
    void (*receive)(void* data, std::unique_ptr<CnxConnection> client);
    void* data = nullptr;
    PollClassMask classes = PollMaskMainThread;
    MXUserRecLock* lock = nullptr;  // as for Poll_Callback
};
// Takes one client over. Nothing waits for a daemon that has connected and doesn't hand over: the
// receiver is called once, by this call or later by the poll loop, unless the listener ends before.
void Cnx_Accept(CnxConnection* listener, const CnxReceiver& receiver);
void Cnx_Refuse(CnxConnection* listener);  // hangs up on one client

// For the listeners of local sockets. The host refuses new clients from now on, and all that have
// connected before are accepted. The listener must live until they have been handed over, and its
// descriptor mustn't be polled any more.
void Cnx_AcceptLast(CnxConnection* listener, const CnxReceiver& receiver);
// Whether a client of any listener has yet to be handed over.
bool Cnx_IsAccepting();

// ---- A connection ---------------------------------------------------------------------------

// The descriptor that becomes readable when a client waits, and that of the peer. With `take` it is
// the caller's from then on. -1 when there is none.
int Cnx_GetWaitFD(CnxConnection* connection, bool take);
int Cnx_GetPeerFD(CnxConnection* connection, bool take);

// Whether the peer expects TLS.
bool Cnx_IsSSL(const CnxConnection* connection);
void Cnx_SetSSL(CnxConnection* connection, bool on);

// What the daemon says about an accepted client.
bool Cnx_IsProxy(const CnxConnection* connection);  // it came through one
std::string Cnx_GetPeerUser(const CnxConnection* connection);
std::string Cnx_GetPeerIP(const CnxConnection* connection);
std::string Cnx_GetPeerAuxInfo(const CnxConnection* connection);
std::string Cnx_GetPeerExtraInfo(const CnxConnection* connection);

// After a connect.
std::string Cnx_GetRemoteHost(const CnxConnection* connection);
enum CnxDisplayProtocol : uint32_t { CNX_DISPLAY_IPC = 0x1, CNX_DISPLAY_VNC = 0x2 };
uint32_t Cnx_GetDisplayProtocol(const CnxConnection* connection);
// "MKSDisplayProtocol:IPC VNC ", as daemons announce them.
std::string Cnx_FormatDisplayProtocols(uint32_t protocols);
// What verifies the service's certificate: the daemon has told its thumbprint. False when it
// hasn't. `verify` may be null.
bool Cnx_GetSSLVerifyParam(const CnxConnection* connection, SSLVerifyParam* verify);

CnxError Cnx_GetError(const CnxConnection* connection, std::string* text);  // `text` may be null

// Notices a peer that vanished: probes after `idleSeconds` of silence, then `count` of them.
[[nodiscard]] CnxError Cnx_SetTCPTimeouts(CnxConnection* connection, int idleSeconds,
                                          int intervalSeconds, int count);
