#include "devices/serial/serialClient.h"

#include <poll.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/misc/host/fdUtil.h"
#include "lib/misc/host/localSocket.h"
#include "lib/misc/host/tcpPeer.h"
#include "qev/checkpoint/migrate.h"

std::unique_ptr<SerialStream> SerialClient::Connect(Port port,
                                                    const std::vector<SerialAddress>& addresses) {
    constexpr int kTimeoutMs = 3000;
    for (const SerialAddress& address : addresses) {
        Descriptor socket = address.NewSocket();
        if (!socket || !FdUtil_Connect(socket.Get(), address.Get(), address.length, kTimeoutMs)) {
            continue;
        }
        std::unique_ptr<SerialClient> self(new SerialClient(std::move(port)));
        self->program_ = address;
        if (address.storage.ss_family != AF_UNIX) {
            // "0.0.0.0" has led to the loopback interface, where others may be next.
            getpeername(socket.Get(), reinterpret_cast<sockaddr*>(&self->program_.storage),
                        &self->program_.length);
        }
        self->user_ = LocalSocket_GetPeer(socket.Get()).uid;
        self->TakePeer(std::move(socket));
        return self;
    }
    return nullptr;
}

// A program that only listens may say so by ending its side of the connection, and still takes
// output. The host tells whether one of its own programs has the other side open. Over a network
// that shows when the guest sends something, or in a minute or two.
bool SerialClient::MayProgramHaveLeft() const {
    pollfd peer = {Peer().Get(), 0, 0};
    return IsFree() &&
           (!Peer() || poll(&peer, 1, 0) != 0 ||
            (TcpPeer_IsLoopback(*program_.Get()) && TcpPeer_Find(Peer().Get()) != TcpPeer::Own));
}

// Doesn't wait: a connection that takes its time is there at a later call. Others can have the
// address by then, who mustn't get the guest's console.
Descriptor SerialClient::ConnectAgain() {
    constexpr int kMostCalls = 10;  // a second apart
    if (!attempt_.socket) {
        attempt_ = {program_.NewSocket(), 0};
    }
    const int fd = attempt_.socket.Get();
    if (connect(fd, program_.Get(), program_.length) != 0 && errno != EISCONN) {
        if (errno != EINPROGRESS && errno != EALREADY) {
            attempt_.socket.Reset();
        }
        return {};
    }
    // The host chooses the socket's own port, which can be the one where nobody listens.
    sockaddr_storage own = {};
    socklen_t length = sizeof own;
    getsockname(fd, reinterpret_cast<sockaddr*>(&own), &length);
    const bool isLocal = program_.storage.ss_family == AF_UNIX;
    const bool isItself = !isLocal && memcmp(&own, &program_.storage, program_.length) == 0;
    const bool isStranger = TcpPeer_IsLoopback(*program_.Get())
                                ? TcpPeer_Find(fd) != TcpPeer::Own
                                : LocalSocket_GetPeer(fd).uid != user_;
    if (!isItself && !isStranger) {
        return std::move(attempt_.socket);
    }
    // Until a program accepts a connection, the host doesn't tell whose it is. Many accept only
    // one, which mustn't be closed by then.
    pollfd end = {fd, POLLRDHUP, 0};
    if (isItself || ++attempt_.numCalls == kMostCalls || poll(&end, 1, 0) != 0) {
        attempt_.socket.Reset();
    }
    return {};
}

void SerialClient::OnSecond() {
    SerialSocket::OnSecond();
    // In a move, the program may have left for the process at the other end.
    if (MayProgramHaveLeft() && !Migrate_InProgress()) {
        if (Descriptor peer = ConnectAgain()) {
            TakePeer(std::move(peer));
        }
    }
}
