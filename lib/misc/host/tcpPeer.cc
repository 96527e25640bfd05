#include "lib/misc/host/tcpPeer.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <sstream>
#include <string>

#include "lib/misc/descriptor.h"
#include "lib/misc/host/id.h"

namespace {

// One end of a connection. IPv4 addresses have their form in IPv6, ::ffff:a.b.c.d: a socket of
// either family can be at the other end.
struct End {
    in6_addr address = {};
    uint16_t port = 0;

    bool operator==(const End& other) const {
        return port == other.port && memcmp(&address, &other.address, sizeof address) == 0;
    }
};

in6_addr MapIPv4(uint32_t address) {  // in network order
    in6_addr mapped = {};
    mapped.s6_addr32[2] = htonl(0xFFFF);
    mapped.s6_addr32[3] = address;
    return mapped;
}

// `getName` is getsockname or getpeername.
std::optional<End> GetEnd(int fd, int (*getName)(int, sockaddr*, socklen_t*)) {
    union {
        sockaddr any;
        sockaddr_in v4;
        sockaddr_in6 v6;
    } name = {};
    socklen_t length = sizeof name;
    if (getName(fd, &name.any, &length) != 0) {
        return std::nullopt;
    }
    if (name.any.sa_family == AF_INET) {
        return End{MapIPv4(name.v4.sin_addr.s_addr), ntohs(name.v4.sin_port)};
    }
    if (name.any.sa_family == AF_INET6) {
        return End{name.v6.sin6_addr, ntohs(name.v6.sin6_port)};
    }
    return std::nullopt;
}

bool IsLoopback(const End& end) {
    return IN6_IS_ADDR_LOOPBACK(&end.address) ||
           (IN6_IS_ADDR_V4MAPPED(&end.address) && end.address.s6_addr[12] == IN_LOOPBACKNET);
}

// Addresses are printed as words in the host's order, 1 for IPv4 and 4 for IPv6.
std::optional<End> ParseEnd(const char* address, unsigned port) {
    std::array<uint32_t, 4> words = {};
    const size_t count = strlen(address) / 8;
    for (size_t i = 0; i < count; i++) {
        if (sscanf(address + 8 * i, "%8x", &words[i]) != 1) {
            return std::nullopt;
        }
    }
    End end = {.port = static_cast<uint16_t>(port)};
    if (count == 1) {
        end.address = MapIPv4(words[0]);
    } else {
        memcpy(&end.address, words.data(), sizeof end.address);
    }
    return end;
}

// The host's tables of sockets, and who is meant by their users.
struct Tables {
    std::array<std::string, 2> texts;
    uid_t self;
};

std::string ReadFromStart(int fd) {
    std::string text;
    std::array<char, 4096> part;
    for (ssize_t length;
         (length = pread(fd, part.data(), part.size(), static_cast<off_t>(text.size()))) > 0;) {
        text.append(part.data(), static_cast<size_t>(length));
    }
    return text;
}

Tables ReadTables() {
    constexpr std::array kPaths = {"/proc/net/tcp", "/proc/net/tcp6"};
    Tables tables = {.texts = {}, .self = Id_GetHostUser(getuid())};
    const char* const opened = tables.self != getuid() ? secure_getenv(TCP_PEER_TABLES) : nullptr;
    std::array<int, 2> fds = {-1, -1};
    if (opened != nullptr && sscanf(opened, "%d %d", &fds[0], &fds[1]) > 0) {
        std::ranges::transform(fds, tables.texts.begin(), ReadFromStart);
        if (!tables.texts[0].empty()) {  // else the variable is older than the process
            return tables;
        }
    }
    tables.self = getuid();
    for (size_t i = 0; i < kPaths.size(); i++) {
        if (const Descriptor table(open(kPaths[i], O_RDONLY | O_CLOEXEC)); table) {
            tables.texts[i] = ReadFromStart(table.Get());
        }
    }
    return tables;
}

// The user whose socket is connected from `from` to `to`. A socket that its process has closed has
// no user any more, and the table says root for it.
std::optional<uid_t> FindUser(const Tables& tables, const End& from, const End& to) {
    constexpr unsigned kEstablished = 1;
    for (const std::string& table : tables.texts) {
        std::istringstream rows(table);
        for (std::string row; std::getline(rows, row);) {
            char local[33];
            char remote[33];
            unsigned localPort = 0;
            unsigned remotePort = 0;
            unsigned state = 0;
            uid_t user = 0;
            unsigned long inode = 0;
            if (sscanf(row.c_str(),
                       "%*d: %32[0-9A-F]:%x %32[0-9A-F]:%x %x %*x:%*x %*x:%*x %*x %u %*d %lu",
                       local, &localPort, remote, &remotePort, &state, &user, &inode) == 7 &&
                state == kEstablished && inode != 0 && localPort == from.port &&
                remotePort == to.port && ParseEnd(local, localPort) == from &&
                ParseEnd(remote, remotePort) == to) {
                return user;
            }
        }
    }
    return std::nullopt;
}

}  // namespace

TcpPeer TcpPeer_Find(int socketFd) {
    constexpr int kAttempts = 3;  // a row can be missed while others come and go
    const std::optional<End> here = GetEnd(socketFd, getsockname);
    const std::optional<End> there = GetEnd(socketFd, getpeername);
    if (!here || !there) {
        return TcpPeer::Stranger;
    }
    // A process of this host may connect from any of its addresses, but only to this one.
    if (!IsLoopback(*here) && !IsLoopback(*there)) {
        return TcpPeer::Remote;
    }
    for (int i = 0; i < kAttempts; i++) {
        const Tables tables = ReadTables();
        if (const std::optional<uid_t> user = FindUser(tables, *there, *here)) {
            // While the connection lasts, nobody else can have its two ends.
            const bool isConnected = GetEnd(socketFd, getpeername).has_value();
            const bool isOwn = *user == tables.self || *user == 0;
            return isConnected && isOwn && !Id_IsUnknownOwner(*user) ? TcpPeer::Own
                                                                     : TcpPeer::Stranger;
        }
    }
    return TcpPeer::Stranger;
}
