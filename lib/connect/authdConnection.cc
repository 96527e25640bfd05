// The ways to the authentication daemon: over TCP, through an HTTP proxy, through an HTTPS server
// in front of it, or by starting the one of this host.
#include <sys/socket.h>

#include <atomic>

#include "lib/config/preference.h"
#include "lib/connect/cnxInt.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/process.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/connect/authdConnection"

namespace {

constexpr size_t kMaxProxyLine = 4095;

std::atomic<bool> usesPathPreference = true;

void StartExchange(CnxConnection* connection) {
    connection->authdSock.reset(SSL_SockNew(connection->waitFd.Get(), false));
}

// ---- TCP -------------------------------------------------------------------------------------

bool IsInNoProxyList(const CnxConnectParams& params) {
    size_t index = 0;
    while (const auto token = StrUtil_NextToken(&index, params.noProxyList, ",")) {
        const std::string entry = StrUtil_TrimWhitespace(*token);
        const std::string& host = params.host;
        if (!entry.empty() && entry.size() <= host.size() &&
            strcasecmp(host.c_str() + host.size() - entry.size(), entry.c_str()) == 0) {
            return true;
        }
    }
    return false;
}

// Asks the proxy for a connection to the daemon. The reason for a failure, or an empty text.
std::string OpenTunnel(const CnxConnectParams& params, CnxConnection* connection, unsigned port) {
    if (!CnxAuthdProtoSendLine(
            connection, Str_AsprintfOrPanic("CONNECT %s:%d HTTP/1.1", params.host.c_str(), port)) ||
        !CnxAuthdProtoSendLine(connection, "Host: " + params.host) ||
        !CnxAuthdProtoSendLine(connection, "")) {
        return "Could not establish a tunnel through proxy.";
    }
    const uint64_t deadlineNs = CnxAuthdProtoDeadline(connection->replyTimeoutMs);
    std::string line;
    if (!CnxAuthdProtoReadLine(connection, kMaxProxyLine, deadlineNs, &line)) {
        return "Invalid response from proxy while requesting tunnel.";
    }
    int status;
    std::string reason;
    if (std::string error = CnxParseHTTPStatusLine(line, &status, &reason); !error.empty()) {
        return error;
    }
    if (status < 200 || status > 299) {
        return Str_AsprintfOrPanic("Failed to connect to proxy %s:%d.  Error %d: %s.",
                                   params.proxyHost.c_str(), params.proxyPort, status,
                                   reason.c_str());
    }
    do {
        if (!CnxAuthdProtoReadLine(connection, kMaxProxyLine, deadlineNs, &line)) {
            return "Tunnel connection was closed unexpectedly.";
        }
    } while (!line.empty());
    return "";
}

bool CnxAuthdConnectProxy(const CnxConnectParams& params, CnxConnection* connection,
                          unsigned port) {
    std::string error;
    if (params.proxyHost.empty()) {
        error = "Proxy host not specified.";
    } else if (params.proxyPort == 0) {
        error = "Proxy port not specified.";
    } else if (!CnxOpenTCPSocket(connection, params, params.proxyHost, params.proxyPort)) {
        error = "Could not establish a connection to the proxy.";
    } else {
        StartExchange(connection);
        error = OpenTunnel(params, connection, port);
        connection->authdSock.reset();
    }
    return error.empty() || CnxDisconnect(connection, CNX_PROXY, error);
}

bool CnxAuthdConnectTCP(const CnxConnectParams& params, CnxConnection* connection) {
    if (params.serviceKind != CnxService::GreetingOnly && params.login != CnxLogin::Ticket &&
        params.user.empty()) {
        CnxSetError(connection, CNX_INVALID_PARAMS, "Must specify username and password");
        Log("CnxAuthdConnect: Returning false because CnxAuthdConnectTCP failed\n");
        return false;
    }
    const unsigned port = params.tunnelPort != 0 ? params.tunnelPort : params.port;
    if (params.useProxy && !IsInNoProxyList(params)) {
        if (!CnxAuthdConnectProxy(params, connection, port)) {
            Log("CnxAuthdConnect: Returning false because CnxAuthdConnectProxy failed\n");
            return false;
        }
    } else if (!CnxOpenTCPSocket(connection, params, params.host, port)) {
        Log("CnxAuthdConnect: Returning false because CnxAuthdConnectTCP failed\n");
        return false;
    }
    return true;
}

// The HTTPS server takes one request and then passes the connection on to the daemon, which speaks
// in plain again. Its certificate doesn't matter: the daemon's own is verified.
bool PassHTTPSServer(const CnxConnectParams& params, CnxConnection* connection) {
    if (SSL_Connect(connection->authdSock.get()) &&
        CnxAuthdProtoSendLine(connection, Str_AsprintfOrPanic("CONNECT %s:%d HTTP/1.1",
                                                              params.host.c_str(), params.port)) &&
        CnxAuthdProtoSendLine(connection, "")) {
        StartExchange(connection);
        return true;
    }
    Log("CnxAuthdConnect: connecting MKS over HTTPS failed\n");
    return CnxDisconnect(connection, CNX_TRANSPORT, connection->errorText);
}

// ---- After the greeting ----------------------------------------------------------------------

bool StartTLS(const CnxConnectParams& params, CnxConnection* connection) {
    if (!connection->isSSL) {
        if (params.transport == CnxTransport::TCP && params.verify != nullptr) {
            Log("CnxAuthdConnect: Returning false because SSL verification requested and target "
                "authd does not support SSL\n");
            return CnxDisconnect(connection, CNX_INCOMPATIBLE, "SSL required");
        }
        return true;
    }
    if (params.transport == CnxTransport::Local) {
        return SSL_Connect(connection->authdSock.get()) ||
               CnxDisconnect(connection, CNX_TRANSPORT, "");
    }
    SSLVerifyParam own;
    SSLVerifyParam* verify = params.verify != nullptr ? params.verify : &own;
    verify->hostName = params.host;
    if (!SSL_ConnectAndVerify(connection->authdSock.get(), verify)) {
        Log("CnxAuthdConnect: Returning false because SSL_ConnectAndVerify failed\n");
        return CnxDisconnect(connection, CNX_TRANSPORT, verify->problemText);
    }
    return true;
}

// ---- This host's daemon ----------------------------------------------------------------------

// The first of the places where it can be that has it.
std::optional<std::string> FindDaemon() {
    const auto isProgram = [](const std::string& path) {
        return FileIO_Access(path, FIO_ACCESS_EXEC) == FIO_SUCCESS;
    };
    std::string directory = Hostinfo_GetModulePath(HostinfoPrivilege::Caller).value_or("");
    directory.resize(directory.rfind('/') + 1);
    for (const char* above : {"../../", "../"}) {
        std::string path = directory + above + "vmauthd/zorvan-authd";
        if (isProgram(path)) {
            return path;
        }
    }
    if (usesPathPreference) {
        std::optional<std::string> path = Preference_GetPathName(nullptr, "authd.fullpath");
        if (path && isProgram(*path)) {
            return path;
        }
    }
    std::string path = Hostinfo_OSIsZULkernel() ? "/sbin/authd" : "/usr/sbin/zorvan-authd";
    if (isProgram(path)) {
        return path;
    }
    Log("CnxFindVMAuthd: Could not access %s\n", path.c_str());
    return std::nullopt;
}

}  // namespace

void Cnx_IgnoreAuthdPathPreference() { usesPathPreference = false; }

bool CnxFindVMAuthd(const CnxConnectParams& params, CnxConnection* connection) {
    if (!params.socketName.empty()) {
        NOT_IMPLEMENTED();
    }
    const std::optional<std::string> path = FindDaemon();
    if (!path) {
        return CnxSetError(connection, CNX_NO_DAEMON, "Could not locate zorvan-authd executable.");
    }
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        return CnxSetError(connection, CNX_NO_DAEMON, "Socketpair call failed. Reason %s",
                           Err_LastErrnoString());
    }
    Descriptor ours(ends[0]);
    const Descriptor its(ends[1]);
    // Without a user it asks for no login.
    const bool logsIn = !params.user.empty() || params.serviceKind == CnxService::Proxy;
    const int streams[] = {its.Get(), its.Get()};
    if (!FdUtil_SetNonBlocking(ours.Get()) ||
        Process_Spawn({*path, logsIn ? "-p" : "-pn"}, {.descriptors = streams}, nullptr) != 0) {
        return CnxSetError(connection, CNX_NO_DAEMON, "Could not fork: %s", Err_LastErrnoString());
    }
    connection->waitFd = std::move(ours);
    return true;
}

bool CnxAuthdConnect(CnxConnectParams* params, CnxConnection* connection) {
    if (params->transport == CnxTransport::TCP) {
        if (!CnxAuthdConnectTCP(*params, connection)) {
            return false;
        }
    } else if (!CnxFindVMAuthd(*params, connection)) {
        Log("CnxAuthdConnect: Returning false because CnxAuthdConnectUnix failed\n");
        return false;
    }
    if (params->serviceKind == CnxService::LocalTicket) {
        return true;
    }
    StartExchange(connection);
    if (params->transport == CnxTransport::TCP && params->tunnelPort != 0 &&
        !PassHTTPSServer(*params, connection)) {
        return false;
    }
    std::string greeting;
    const int code = CnxAuthdProtoReadResponse(connection, params->timeoutMs, &greeting);
    if (code == 0) {
        Log("CnxAuthdConnect: Returning false because CnxAuthdProtoReadResponse2 failed\n");
        return false;
    }
    if (!CnxAuthdCheckGreeting(connection, code, greeting)) {
        Log("CnxAuthdConnect: Returning false because CnxAuthdCheckAuthdVersion failed\n");
        return false;
    }
    return StartTLS(*params, connection);
}

std::string CnxParseHTTPStatusLine(std::string_view line, int* status, std::string* reason) {
    constexpr std::string_view kProtocol = "HTTP/";
    if (!line.starts_with(kProtocol)) {
        return Str_AsprintfOrPanic("Response status line did not begin with '%s'.",
                                   kProtocol.data());
    }
    const size_t blank = line.find(' ');
    if (blank == line.npos) {
        return "Premature end of status line while getting version number.";
    }
    line.remove_prefix(blank + 1);
    if (line.size() < 4) {
        return "Premature end of status line while getting status code.";
    }
    *status = 0;
    for (const char digit : line.substr(0, 3)) {
        if (digit < '0' || digit > '9') {
            return "Invalid data read while getting status code.";
        }
        *status = *status * 10 + (digit - '0');
    }
    if (line[3] != ' ') {
        return "Invalid data read while getting status code.";
    }
    *reason = line.substr(4);
    return "";
}
