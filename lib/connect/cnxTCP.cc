// TCP connections and listeners.
#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "lib/connect/cnxInt.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/string/str.h"

namespace {

// Opens outgoing TCP connections, listens for incoming ones and sets their keepalive options.
// CnxOpenTCPSocket resolves the host, tries its addresses one by one and stores the first socket
// that connects in waitFd. CnxListenTCP stores a listening socket there instead and names
// AcceptTCP as acceptFn, which wraps an accepted socket in a new connection, as its peerFd, and
// hands that to the receiver. The table here ties each position in CnxTCPOptions to one socket
// option, so reading, setting and every braced list of values depend on its order.
constexpr struct {
    int layer;
    int option;
    const char* name;
} kOptions[] = {
    {SOL_SOCKET, SO_KEEPALIVE, "SO_KEEPALIVE"},
    {IPPROTO_TCP, TCP_KEEPIDLE, "TCP_KEEPIDLE"},
    {IPPROTO_TCP, TCP_KEEPINTVL, "TCP_KEEPINTVL"},
    {IPPROTO_TCP, TCP_KEEPCNT, "TCP_KEEPCNT"},
};
// Values and rows are matched by index alone. A row without a value, or the reverse, must stop the
// build, as the loops below would otherwise run past the end of the table or leave an option out.
static_assert(std::size(kOptions) == std::tuple_size_v<CnxTCPOptions>);

CnxTCPOptions GetTCPOptions(int fd) {
    CnxTCPOptions options = {};
    for (size_t i = 0; i < options.size(); i++) {
        socklen_t size = sizeof(int);
        // An option that can't be read keeps the 0 from the initializer.
        getsockopt(fd, kOptions[i].layer, kOptions[i].option, &options[i], &size);
    }
    return options;
}

// The option that can't be set, with errno, or null.
const char* SetTCPOptions(int fd, const CnxTCPOptions& options) {
    // Stops at the first failure and leaves the options before it set. Nothing runs between the
    // failing setsockopt and the return, so errno still belongs to the option that is named.
    for (size_t i = 0; i < options.size(); i++) {
        if (setsockopt(fd, kOptions[i].layer, kOptions[i].option, &options[i], sizeof(int)) != 0) {
            return kOptions[i].name;
        }
    }
    return nullptr;
}

struct AddressListDeleter {
    void operator()(addrinfo* list) const { freeaddrinfo(list); }
};
using AddressList = std::unique_ptr<addrinfo, AddressListDeleter>;

// The resolver's error, or 0.
int LookUp(const std::string& host, const char* service, int family, AddressList* addresses) {
    // Asking for one socket type gives one entry per address instead of one for each type. The
    // service is a port number in digits, or null when only an address is wanted, as for the local
    // one.
    const addrinfo hints = {.ai_flags = AI_ADDRCONFIG | (service != nullptr ? AI_NUMERICSERV : 0),
                            .ai_family = family,
                            .ai_socktype = SOCK_STREAM};
    // Stays null when the lookup fails, and the deleter isn't run for null.
    addrinfo* list = nullptr;
    const int error = getaddrinfo(host.c_str(), service, &hints, &list);
    addresses->reset(list);
    return error;
}

// A socket that is bound to the local address, if the parameters have one.
Descriptor OpenSocket(const CnxConnectParams& params, const std::string& host, int family) {
    Descriptor socket(::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_TCP));
    if (!socket) {
        Log("Cannot open TCP stream socket for address family %d: %s\n", family,
            Err_LastErrnoString());
        return {};
    }
    if (params.localAddress.empty()) {
        return socket;
    }
    AddressList local;
    // The family is that of the socket, since bind refuses an address of another one. With an IPv4
    // local address the lookup fails for IPv6 sockets, and the caller goes on to its next address.
    if (const int error = LookUp(params.localAddress, nullptr, family, &local)) {
        Log("Local address lookup for %s failed: %s\n", host.c_str(), gai_strerror(error));
        return {};
    }
    if (bind(socket.Get(), local->ai_addr, local->ai_addrlen) != 0) {
        Log("CnxOpenTCPSocket: Cannot bind to local address %s: %s\n", params.localAddress.c_str(),
            Err_LastErrnoString());
        return {};
    }
    return socket;
}

// The receiver is called once per attempt, with null when accept fails, so it learns of failures
// too.
void AcceptTCP(CnxConnection* listener, const CnxReceiver& receiver) {
    // An IPv4 address is enough, because CnxListenTCP opens its socket for AF_INET.
    sockaddr_in address = {};
    socklen_t size = sizeof address;
    Descriptor socket(accept4(listener->waitFd.Get(), reinterpret_cast<sockaddr*>(&address), &size,
                              SOCK_CLOEXEC));
    if (!socket) {
        Log("Failed to accept connection. Reason: %s\n", Err_LastErrnoString());
        receiver.receive(receiver.data, nullptr);
        return;
    }
    std::unique_ptr<CnxConnection> connection = Cnx_NewConnection();
    char text[INET_ADDRSTRLEN];
    connection->peerAddress = inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
    connection->peerFd = std::move(socket);
    receiver.receive(receiver.data, std::move(connection));
}

}  // namespace

// A failure at one address is only logged and the next one is tried. The connection gets an error
// when the lookup fails or no address is left.
bool CnxOpenTCPSocket(CnxConnection* connection, const CnxConnectParams& params,
                      const std::string& host, unsigned port) {
    AddressList addresses;
    if (const int error = LookUp(host, std::to_string(port).c_str(), AF_UNSPEC, &addresses)) {
        return CnxSetError(connection, CNX_TRANSPORT,
                           "Host address lookup for server %s failed: %s", host.c_str(),
                           gai_strerror(error));
    }
    // Without a time of its own, a connection has the system's.
    const int timeoutMs = params.nonBlockingConnect ? params.timeoutMs : INT_MAX;
    // The list is walked once per family, so IPv4 goes first whatever order the resolver chose.
    // Results of IPv6 a, IPv4 b, IPv6 c are tried as b, a, c.
    for (const int family : {AF_INET, AF_INET6}) {
        for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
            if (address->ai_family != family) {
                continue;
            }
            Descriptor socket = OpenSocket(params, host, family);
            if (!socket) {
                continue;
            }
            if (!FdUtil_Connect(socket.Get(), address->ai_addr, address->ai_addrlen, timeoutMs)) {
                // Copied before other calls can change errno.
                const int error = errno;
                Log("%s: Cannot connect to server %s:%d: %s\n", __func__, host.c_str(), port,
                    Err_ErrnoToString(error));
                continue;
            }
            if (params.nonBlockingConnect) {
                connection->replyTimeoutMs = params.timeoutMs;
                // Has to come before the next call, which overwrites the same four options.
                connection->savedTCPOptions = GetTCPOptions(socket.Get());
                // Keepalive on, first probe after 1 idle second, then one each second; the count
                // carries the timeout. 20000 ms gives 20 probes, while 500 ms would give 0 and is
                // raised to 1. If this fails, the connection is kept all the same.
                if (!CnxSetTCPOptions(socket.Get(),
                                      {1, 1, 1, std::max(params.timeoutMs / 1000, 1)})) {
                    Log("%s: Couldn't set early TCP timeout connecting to server %s:%d: %d\n",
                        __func__, host.c_str(), port, errno);
                }
            }
            connection->waitFd = std::move(socket);
            return true;
        }
    }
    return CnxSetError(connection, CNX_TRANSPORT, "Failed to connect to server %s:%d", host.c_str(),
                       port);
}

bool CnxSetTCPOptions(int fd, const CnxTCPOptions& options) {
    return SetTCPOptions(fd, options) == nullptr;
}

CnxError Cnx_SetTCPTimeouts(CnxConnection* connection, int idleSeconds, int intervalSeconds,
                            int count) {
    const int fd = connection->peerFd.Get();
    // The leading 1 switches keepalive on, without which the three times have no effect. This
    // works on peerFd, so the connection must already have its peer.
    if (const char* option = SetTCPOptions(fd, {1, idleSeconds, intervalSeconds, count})) {
        const int error = errno;
        Log("%s Could not set %s: fd %d, errno %d)\n", __func__, option, fd, error);
        CnxSetError(connection, CNX_INVALID_PARAMS, "Failed to set keepalive options. Error: %d",
                    error);
        return CNX_INVALID_PARAMS;
    }
    return CNX_OK;
}

bool CnxListenTCP(CnxConnection* connection, unsigned port) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_TCP));
    if (!socket) {
        return CnxSetError(connection, CNX_TRANSPORT, "Cannot open TCP socket: %s",
                           Err_LastErrnoString());
    }
    // Listens on all IPv4 interfaces of the host.
    const sockaddr_in address = {.sin_family = AF_INET,
                                 .sin_port = htons(static_cast<uint16_t>(port)),
                                 .sin_addr = {htonl(INADDR_ANY)}};
    if (bind(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        return CnxSetError(connection, CNX_TRANSPORT, "Cannot bind to port %d: %s", port,
                           Err_LastErrnoString());
    }
    if (listen(socket.Get(), 5) != 0) {
        return CnxSetError(connection, CNX_TRANSPORT, "Cannot set up listen queue on port %d: %s",
                           port, Err_LastErrnoString());
    }
    // Stored only once the socket listens. On the failures above it is closed by its Descriptor,
    // and waitFd and acceptFn aren't set.
    connection->waitFd = std::move(socket);
    connection->acceptFn = AcceptTCP;
    return true;
}
