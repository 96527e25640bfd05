// The records of the connection library, and what its sources call of each other.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/connect/cnx.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/secret.h"
#include "lib/ssl/ssl.h"

enum class CnxLogin { None, Password, Local, Ticket };
enum class CnxTransport { None, TCP, Local };
enum class CnxService { None, Global, VM, Jypa, GreetingOnly, Proxy, LocalTicket };

struct CnxConnectParams {
    CnxLogin login = CnxLogin::None;
    std::string user;
    SecretText password;

    CnxTransport transport = CnxTransport::None;
    // TCP
    std::string host;
    unsigned port = 0;
    SSLVerifyParam* verify = nullptr;
    std::string nonce;
    std::string proxyHost;
    unsigned proxyPort = 0;
    bool useProxy = false;
    std::string noProxyList;
    std::string localAddress;
    unsigned tunnelPort = 0;
    // Local. Without a name it is this host's daemon.
    std::string socketName;

    CnxService serviceKind = CnxService::None;
    std::string service;
    std::string ticket;
    // CnxService::VM
    std::string configPath;
    CnxStartVM start = CnxStartVM::No;
    CnxVMArgs argsKind = CnxVMArgs::Plain;
    std::vector<std::string> args;  // escaped
    unsigned id = 0;

    bool skipBanner = false;  // a daemon didn't know that command
    int timeoutMs = 10'000;
    bool nonBlockingConnect = false;
};

// Values of the options in cnxTCP.cc: whether to probe, the seconds before and between probes, and
// their number.
using CnxTCPOptions = std::array<int, 4>;

struct CnxSockCloser {
    void operator()(SSLSock* sock) const { SSL_SockClose(sock); }
};

// Takes a client over from the daemon, in callbacks of the poll loop.
struct CnxHandshake {
    CnxHandshake(CnxConnection* listener, const CnxReceiver& receiver, Descriptor socket);
    ~CnxHandshake();
    CnxHandshake(const CnxHandshake&) = delete;
    CnxHandshake& operator=(const CnxHandshake&) = delete;

    CnxConnection* const listener;
    const CnxReceiver receiver;
    const Descriptor socket;  // to the daemon
    Descriptor peer;          // the client's, once it has come
    std::string peerInfo;     // as far as it has come
};

struct CnxConnection {
    CnxError error = CNX_OK;
    std::string errorText;
    Descriptor peerFd;
    Descriptor waitFd;                                  // a listener's, or the daemon's meanwhile
    std::unique_ptr<SSLSock, CnxSockCloser> authdSock;  // on waitFd, which it doesn't own
    int replyTimeoutMs = 600'000;
    std::optional<CnxTCPOptions> savedTCPOptions;  // to put back when the daemon is done
    void (*acceptFn)(CnxConnection* listener, const CnxReceiver& receiver) = nullptr;
    std::list<CnxHandshake> handshakes;  // of a listener's clients on their way in

    bool isSSL = false;
    // From the daemon's greeting.
    uint32_t displayProtocols = 0;
    bool serverIsSOAP = false;
    bool supportsQevArgs = false;
    std::unique_ptr<SSLVerifyParam> thumbprintParam;
    std::string remoteHost;
    // From the information about an accepted client.
    bool isProxy = false;
    std::string peerUser;
    std::string peerAddress;
    std::string peerAux;
    std::string peerExtra;
};

// ---- cnx.cc ----------------------------------------------------------------------------------

// Each returns false. A null format leaves no text.
bool CnxSetError(CnxConnection* connection, CnxError error, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
// The same, and hangs up.
bool CnxDisconnect(CnxConnection* connection, CnxError error, std::string_view text);

// ---- cnxTCP.cc -------------------------------------------------------------------------------

// Connects waitFd, which doesn't block from then on.
bool CnxOpenTCPSocket(CnxConnection* connection, const CnxConnectParams& params,
                      const std::string& host, unsigned port);
bool CnxListenTCP(CnxConnection* connection, unsigned port);
bool CnxSetTCPOptions(int fd, const CnxTCPOptions& options);

// ---- authdConnection.cc ----------------------------------------------------------------------

// Reaches the daemon and reads its greeting.
bool CnxAuthdConnect(CnxConnectParams* params, CnxConnection* connection);
// Starts this host's daemon at the other end of waitFd.
bool CnxFindVMAuthd(const CnxConnectParams& params, CnxConnection* connection);
// The reason why the line is none, or an empty text.
std::string CnxParseHTTPStatusLine(std::string_view line, int* status, std::string* reason);

// ---- authdProtocol.cc ------------------------------------------------------------------------
//
// Failures hang up, with error and text in the connection.

// Exactly one command: the text can't hold line ends.
bool CnxAuthdProtoSendLine(CnxConnection* connection, std::string_view line);
// One line without its end, of at most `maxBytes` with it.
bool CnxAuthdProtoReadLine(CnxConnection* connection, size_t maxBytes, uint64_t deadlineNs,
                           std::string* line);
uint64_t CnxAuthdProtoDeadline(int timeoutMs);
// The code of a reply and its lines, joined by "\n". 0 on failure.
int CnxAuthdProtoReadResponse(CnxConnection* connection, int timeoutMs, std::string* text);
// Takes over what a greeting tells.
bool CnxAuthdCheckGreeting(CnxConnection* connection, int code, std::string_view text);

bool CnxAuthdProtoAuthenticate(const CnxConnectParams& params, CnxConnection* connection);
bool CnxAuthdProtoConnect(CnxConnectParams* params, CnxConnection* connection);

// One word of a command that holds several.
std::string CnxEscapeArgument(std::string_view text);

// Passwords cross the wire XORed with a key that daemon and clients share: unreadable at a glance,
// no more. Empty on failure.
std::optional<SecretText> CnxScramblePassword(std::string_view password);
std::optional<SecretText> CnxUnscramblePassword(std::string_view text);

// ---- cnxSocketDir.cc -------------------------------------------------------------------------

std::string CnxRootDir();     // "/var/run/zorvan"; tests have their own
std::string CnxProcessDir();  // of this process, below its user's
// The process id at the end of a process directory's name; -1 without one.
int CnxPidFromPath(std::string_view path);
// A process directory, also another process's; none when `path` isn't one. Its user could replace
// it by a link at any time: privileged steps name files in it by CnxPathIn.
Descriptor CnxOpenProcessDir(const std::string& path);
std::string CnxPathIn(const Descriptor& directory, const std::string& name);

// ---- cnxUnix.cc ------------------------------------------------------------------------------

bool CnxSetUpListener(const std::string& socketFile, CnxConnection* connection);
bool CnxUnixRemoveListener(const std::string& socketFile);
// False when the information lacks the user or the address.
bool CnxParsePeerInfo(CnxConnection* connection, std::string_view info);
// Connects without waiting to a socket in a process directory. On failure errno is EAGAIN when
// somebody listens and is busy.
Descriptor CnxConnectIn(const std::string& processDir, const std::string& socketFile);
