// The records of the connection library, and the way from parameters to a connection.
#include "lib/connect/cnx.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <cstdarg>

#include "lib/connect/cnxInt.h"
#include "lib/log/log.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/connect/cnx"

namespace {

constexpr unsigned kDaemonPort = 902;

// Constructing a std::string from a null pointer is undefined, so optional C texts pass through
// here and a missing one is stored as empty.
std::string TextOrEmpty(const char* text) { return text == nullptr ? "" : text; }

// A user always selects the password login, with a null password kept as an empty one. Without a
// user the login becomes `without`, and a user and password from an earlier call stay in the
// record.
void SetLogin(CnxConnectParams* params, const char* user, const char* password, CnxLogin without) {
    params->login = user == nullptr ? without : CnxLogin::Password;
    if (user != nullptr) {
        params->user = user;
        params->password = SecretText(password == nullptr ? "" : password);
    }
}

// Splits at the first colon and changes nothing unless both halves are usable: "proxy:3128" gives
// host "proxy" and port 3128, while "proxy", ":3128" and "proxy:0" are ignored. Because it goes
// through Cnx_SetProxy, it has no effect on a local transport.
void UseProxyOfEnvironment(CnxConnectParams* params) {
    const std::string proxy = TextOrEmpty(Posix_Getenv("ZORVAN_HTTPSPROXY"));
    const size_t colon = proxy.find(':');
    uint32_t port;
    if (colon != proxy.npos && colon > 0 && StrUtil_ParseUint32(&port, proxy.substr(colon + 1)) &&
        port != 0) {
        // The null list also empties a noProxyList that the caller had set, so the proxy from the
        // environment applies without exceptions.
        Cnx_SetProxy(params, proxy.substr(0, colon), port, nullptr);
    }
}

// Reaches the daemon, logs in, then asks for the service, and stops at the first step that fails.
// The descriptors are left to Cnx_Connect, which drops them on failure. The environment is read
// again on each connect and written into the caller's parameters, so a proxy taken from it stays
// there for later connects.
bool CnxConnectAuthd(CnxConnectParams* params, CnxConnection* connection) {
    UseProxyOfEnvironment(params);
    if (!CnxAuthdConnect(params, connection)) {
        Log("%s: Returning false because CnxAuthdConnect failed\n", __func__);
        return false;
    }
    // These two kinds are complete once the daemon is reached: no login is sent and no service is
    // requested.
    if (params->serviceKind == CnxService::GreetingOnly ||
        params->serviceKind == CnxService::LocalTicket) {
        return true;
    }
    if (!CnxAuthdProtoAuthenticate(*params, connection)) {
        Log("%s: Returning false because CnxAuthdProtoAuthenticate failed\n", __func__);
        return false;
    }
    if (!CnxAuthdProtoConnect(params, connection)) {
        Log("%s: Returning false because CnxAuthdProtoConnect failed\n", __func__);
        return false;
    }
    return true;
}

// The daemon is done: the descriptor becomes as callers know them.
void CnxFinishConnect(CnxConnection* connection) {
    connection->authdSock.reset();
    const int fd = connection->waitFd.Get();
    // Options that were saved before are put back on the descriptor, then forgotten so that they
    // can't be applied a second time.
    if (connection->savedTCPOptions) {
        CnxSetTCPOptions(fd, *connection->savedTCPOptions);
        connection->savedTCPOptions.reset();
    }
    // Clears only the non-blocking flag and keeps the other status flags. Cnx_ConnectSSLSock
    // relies on the descriptor blocking from here on.
    fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) & ~O_NONBLOCK);
    // Ownership moves from waitFd to peerFd, which is where Cnx_GetPeerFD and Cnx_ConnectSSLSock
    // look for it.
    connection->peerFd = std::move(connection->waitFd);
}

// Get only lends the descriptor, which the connection still closes when it is freed. Take hands it
// over, and the caller must close it.
int GetOrTake(Descriptor* descriptor, bool take) {
    return take ? descriptor->Take() : descriptor->Get();
}

}  // namespace

// ---- Parameters ------------------------------------------------------------------------------

std::unique_ptr<CnxConnectParams> Cnx_NewConnectParams() {
    return std::make_unique<CnxConnectParams>();
}
void Cnx_FreeConnectParams(CnxConnectParams* params) { delete params; }

// Passing the current login as the fallback means that a null user keeps what was chosen before,
// such as the ticket login of Cnx_SetProxyService. Call this before Cnx_SetProxy and
// Cnx_SetHTTPSTunnelPort: they need the TCP transport, and the tunnel port is reset here.
void Cnx_SetTCPParams(CnxConnectParams* params, const char* host, unsigned port,
                      SSLVerifyParam* verify, const char* user, const char* password) {
    params->transport = CnxTransport::TCP;
    params->host = TextOrEmpty(host);
    params->port = port;
    params->tunnelPort = 0;
    params->verify = verify;
    SetLogin(params, user, password, params->login);
}

// Unlike Cnx_SetTCPParams, a null user here replaces the earlier login with the local one. A
// ticket login therefore has to be set after this call.
void Cnx_SetUnixSocketParams(CnxConnectParams* params, const char* socketName, const char* user,
                             const char* password, int) {
    params->transport = CnxTransport::Local;
    params->socketName = TextOrEmpty(socketName);
    SetLogin(params, user, password, CnxLogin::Local);
}

void Cnx_SetProxy(CnxConnectParams* params, const std::string& host, unsigned port,
                  const char* noProxyList) {
    // With any other transport the call is dropped silently, so the transport must have been
    // chosen first.
    if (params->transport == CnxTransport::TCP) {
        params->useProxy = true;
        params->proxyHost = host;
        params->proxyPort = port;
        params->noProxyList = TextOrEmpty(noProxyList);
    }
}

void Cnx_SetHTTPSTunnelPort(CnxConnectParams* params, unsigned port) {
    if (params->transport == CnxTransport::TCP) {
        params->tunnelPort = port;
    }
}

void Cnx_SetLocalAddress(CnxConnectParams* params, const std::string& address) {
    params->localAddress = address;
}
std::string Cnx_GetLocalAddress(const CnxConnectParams* params) { return params->localAddress; }
void Cnx_SetTimeout(CnxConnectParams* params, int timeoutMs) { params->timeoutMs = timeoutMs; }
void Cnx_SetNonBlockingConnect(CnxConnectParams* params) { params->nonBlockingConnect = true; }

void Cnx_SetGlobalService(CnxConnectParams* params, const std::string& service) {
    params->serviceKind = CnxService::Global;
    params->service = service;
}

void Cnx_SetVMConnect(CnxConnectParams* params, const std::string& configPath,
                      const std::string& service, CnxStartVM start, CnxVMArgs argsKind,
                      unsigned id) {
    params->serviceKind = CnxService::VM;
    params->configPath = configPath;
    params->service = service;
    params->start = start;
    params->argsKind = argsKind;
    params->id = id;
}

// Replaces the earlier arguments instead of adding to them, and an empty span clears them. They
// are escaped here, so params->args holds escaped text and mustn't be escaped again.
void Cnx_SetCommandArgs(CnxConnectParams* params, std::span<const std::string> args) {
    params->args.clear();
    for (const std::string& arg : args) {
        params->args.push_back(CnxEscapeArgument(arg));
    }
}

void Cnx_SetJypaService(CnxConnectParams* params, const std::string& service) {
    params->serviceKind = CnxService::Jypa;
    params->service = service;
}

// The ticket login replaces one with a password. Setting a user afterwards through
// Cnx_SetTCPParams would switch it back to the password.
void Cnx_SetProxyService(CnxConnectParams* params, const std::string& service, const char* ticket) {
    params->serviceKind = CnxService::Proxy;
    params->service = service;
    params->ticket = TextOrEmpty(ticket);
    params->login = CnxLogin::Ticket;
}

void Cnx_SetGreetingOnly(CnxConnectParams* params) {
    params->serviceKind = CnxService::GreetingOnly;
}

// CnxConnectAuthd returns for this kind before it authenticates, so the connect ends with the
// daemon reached. The target is not stored.
void Cnx_SetLocalTicketTarget(CnxConnectParams* params, const std::string&) {
    params->transport = CnxTransport::Local;
    params->serviceKind = CnxService::LocalTicket;
    params->login = CnxLogin::Ticket;
}

std::string Cnx_GetNonce(const CnxConnectParams* params) { return params->nonce; }

std::unique_ptr<CnxConnectParams> CnxUtil_NewAuthParams(const char* host, unsigned port,
                                                        const char* user, const char* password,
                                                        const char* configPath,
                                                        const char* service) {
    return CnxUtil_NewAuthParamsEx(host, port, nullptr, user, password, configPath, service);
}

// The host decides the transport and the configuration path decides the kind of service. For
// example, host "h" with port 0 and neither path nor service gives TCP to h on port 902 and the
// global service "server-vmdb". Without a host, `port` and `verify` go unused.
std::unique_ptr<CnxConnectParams> CnxUtil_NewAuthParamsEx(const char* host, unsigned port,
                                                          SSLVerifyParam* verify, const char* user,
                                                          const char* password,
                                                          const char* configPath,
                                                          const char* service) {
    std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
    if (host != nullptr) {
        Cnx_SetTCPParams(params.get(), host, port == 0 ? kDaemonPort : port, verify, user,
                         password);
    } else {
        Cnx_SetUnixSocketParams(params.get(), nullptr, user, password, 0);
    }
    if (configPath != nullptr) {
        Cnx_SetVMConnect(params.get(), configPath, service == nullptr ? "qev-vmdb" : service,
                         CnxStartVM::Yes, CnxVMArgs::Plain, 0);
    } else {
        Cnx_SetGlobalService(params.get(), service == nullptr ? "server-vmdb" : service);
    }
    return params;
}

// ---- Connecting ------------------------------------------------------------------------------

std::unique_ptr<CnxConnection> Cnx_NewConnection() { return std::make_unique<CnxConnection>(); }
void Cnx_FreeConnection(CnxConnection* connection) { delete connection; }

// Returns false in every case, so that a failing function can record its error and return in one
// statement. A null format leaves the text empty, and an old text never survives. The descriptors
// stay open, unlike with CnxDisconnect.
bool CnxSetError(CnxConnection* connection, CnxError error, const char* format, ...) {
    connection->error = error;
    connection->errorText.clear();
    if (format != nullptr) {
        va_list args;
        va_start(args, format);
        connection->errorText = Str_VasprintfOrPanic(format, args);
        va_end(args);
    }
    return false;
}

// Records the error and also drops both the daemon's socket and the descriptor, so nothing can be
// sent on this connection afterwards.
bool CnxDisconnect(CnxConnection* connection, CnxError error, std::string_view text) {
    connection->error = error;
    connection->errorText = text;
    connection->authdSock.reset();
    connection->waitFd.Reset();
    return false;
}

// On failure the error is the one that the failing step has recorded, and it is kept for
// Cnx_GetError. On success, whatever error and text the steps left behind are cleared.
bool Cnx_Connect(CnxConnectParams* params, CnxConnection* connection) {
    if (!CnxConnectAuthd(params, connection)) {
        Log("%s: Returning false because CnxConnectAuthd failed\n", __func__);
        if (!connection->errorText.empty()) {
            Log("%s: Error message: %s\n", __func__, connection->errorText.c_str());
        }
        connection->authdSock.reset();
        connection->waitFd.Reset();
        return false;
    }
    CnxFinishConnect(connection);
    connection->error = CNX_OK;
    connection->errorText.clear();
    connection->remoteHost = params->host;
    return true;
}

CnxError Cnx_ConnectSSLSock(CnxConnectParams* params, CnxConnection* connection, SSLSock** sock) {
    *sock = nullptr;
    if (!Cnx_Connect(params, connection)) {
        return connection->error;
    }
    // The descriptor leaves the connection here and belongs to `peer`. Each failing return below
    // disposes of it through CnxSockCloser, and only the release at the end passes it to the
    // caller.
    std::unique_ptr<SSLSock, CnxSockCloser> peer(SSL_SockNew(connection->peerFd.Take(), true));
    if (connection->isSSL) {
        // A thumbprint from the daemon selects the verifying handshake. It works on a copy, so the
        // connection's own parameter keeps its values, and problemText is read from that copy.
        const bool verified = connection->thumbprintParam != nullptr;
        SSLVerifyParam verify = verified ? *connection->thumbprintParam : SSLVerifyParam();
        if (!(verified ? SSL_ConnectAndVerify(peer.get(), &verify) : SSL_Connect(peer.get()))) {
            CnxSetError(connection, CNX_TRANSPORT, "%s", verify.problemText.c_str());
            return CNX_TRANSPORT;
        }
    }
    // The nonce must be the first data on the session, so it follows the handshake. An empty one
    // sends nothing, and a short write counts as a lost connection.
    const int length = static_cast<int>(params->nonce.size());
    if (length != 0 && SSL_SockWrite(peer.get(), params->nonce.data(), length) != length) {
        CnxSetError(connection, CNX_LOST, nullptr);
        return CNX_LOST;
    }
    // This has to come last: the handshake and the single write of the nonce above count on a
    // blocking descriptor.
    if (!FdUtil_SetNonBlocking(SSL_SockGetFd(peer.get()))) {
        CnxSetError(connection, CNX_REFUSED, nullptr);
        return CNX_REFUSED;
    }
    *sock = peer.release();
    return CNX_OK;
}

CnxError CnxUtil_ConnectSSL(const char* host, unsigned port, const char* user, const char* password,
                            const char* configPath, const char* service, SSLSock** sock) {
    return CnxUtil_ConnectSSLEx(host, port, nullptr, user, password, configPath, service, sock);
}

CnxError CnxUtil_ConnectSSLEx(const char* host, unsigned port, SSLVerifyParam* verify,
                              const char* user, const char* password, const char* configPath,
                              const char* service, SSLSock** sock) {
    const std::unique_ptr<CnxConnectParams> params =
        CnxUtil_NewAuthParamsEx(host, port, verify, user, password, configPath, service);
    // The temporary connection lives until the call has returned and is then freed together with
    // its error text, so callers get only the code. The socket survives because its descriptor was
    // taken out of the connection.
    return Cnx_ConnectSSLSock(params.get(), Cnx_NewConnection().get(), sock);
}

// The connection stays open after a successful test, until the caller frees it. On failure
// `serverIsSOAP` is set to false.
bool Cnx_TestConnection(CnxConnectParams* params, CnxConnection* connection, bool* serverIsSOAP) {
    const bool connected = Cnx_Connect(params, connection);
    if (serverIsSOAP != nullptr) {
        *serverIsSOAP = connected && connection->serverIsSOAP;
    }
    return connected;
}

// Both records exist only for this call, and it goes directly to CnxFindVMAuthd, without the login
// and service steps of Cnx_Connect.
bool Cnx_CanConnectLocally() {
    CnxConnectParams params;
    Cnx_SetUnixSocketParams(&params, nullptr, nullptr, nullptr, 0);
    CnxConnection connection;
    return CnxFindVMAuthd(params, &connection);
}

// ---- Listening -------------------------------------------------------------------------------

bool Cnx_PrepareToListen(CnxConnectParams* params, CnxConnection* connection) {
    switch (params->transport) {
        case CnxTransport::TCP:
            return CnxListenTCP(connection, params->port);
        case CnxTransport::Local:
            // The suffix is part of the socket's real name: "remoteDevice" listens as
            // "remoteDevice-fd". Cnx_StopListening builds the same name, so the two must change
            // together.
            return CnxSetUpListener(params->socketName + "-fd", connection);
        case CnxTransport::None:
            break;
    }
    // Reached when no transport was set before listening.
    NOT_IMPLEMENTED();
}

// Other transports have no name to remove and count as success. For a local one the parameters
// must still hold the socket name that was used for listening.
bool Cnx_StopListening(CnxConnectParams* params) {
    return params->transport != CnxTransport::Local ||
           CnxUnixRemoveListener(params->socketName + "-fd");
}

// The listener carries its own way of accepting, so callers needn't know its transport. It must
// have been prepared as a listener before.
void Cnx_Accept(CnxConnection* listener, const CnxReceiver& receiver) {
    listener->acceptFn(listener, receiver);
}

void Cnx_Refuse(CnxConnection* listener) {
    // The client has to be accepted to be refused, as it would otherwise stay queued and keep the
    // descriptor readable. It is closed when `client` goes out of scope, and no receiver hears of
    // it. SOCK_CLOEXEC keeps a process started meanwhile from inheriting it.
    const Descriptor client(accept4(listener->waitFd.Get(), nullptr, nullptr, SOCK_CLOEXEC));
}

// ---- A connection ----------------------------------------------------------------------------

int Cnx_GetWaitFD(CnxConnection* connection, bool take) {
    return GetOrTake(&connection->waitFd, take);
}
int Cnx_GetPeerFD(CnxConnection* connection, bool take) {
    return GetOrTake(&connection->peerFd, take);
}
bool Cnx_IsSSL(const CnxConnection* connection) { return connection->isSSL; }
void Cnx_SetSSL(CnxConnection* connection, bool on) { connection->isSSL = on; }
bool Cnx_IsProxy(const CnxConnection* connection) { return connection->isProxy; }
std::string Cnx_GetPeerUser(const CnxConnection* connection) { return connection->peerUser; }
std::string Cnx_GetPeerIP(const CnxConnection* connection) { return connection->peerAddress; }
std::string Cnx_GetPeerAuxInfo(const CnxConnection* connection) { return connection->peerAux; }
std::string Cnx_GetPeerExtraInfo(const CnxConnection* connection) { return connection->peerExtra; }
std::string Cnx_GetRemoteHost(const CnxConnection* connection) { return connection->remoteHost; }
uint32_t Cnx_GetDisplayProtocol(const CnxConnection* connection) {
    return connection->displayProtocols;
}

// Each name brings its own trailing space: 0x2 gives "MKSDisplayProtocol:VNC ", and 0 gives the
// bare prefix. Other bits are ignored.
std::string Cnx_FormatDisplayProtocols(uint32_t protocols) {
    std::string text = "MKSDisplayProtocol:";
    text += (protocols & CNX_DISPLAY_IPC) != 0 ? "IPC " : "";
    text += (protocols & CNX_DISPLAY_VNC) != 0 ? "VNC " : "";
    return text;
}

// When there is no thumbprint, `verify` is left untouched, so its contents count only if the
// result is true.
bool Cnx_GetSSLVerifyParam(const CnxConnection* connection, SSLVerifyParam* verify) {
    if (connection->thumbprintParam != nullptr && verify != nullptr) {
        *verify = *connection->thumbprintParam;
    }
    return connection->thumbprintParam != nullptr;
}

// The text can be empty even when there is an error, since some failures record only a code.
CnxError Cnx_GetError(const CnxConnection* connection, std::string* text) {
    if (text != nullptr) {
        *text = connection->errorText;
    }
    return connection->error;
}
