#include "devices/serial/serialSocket.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/un.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/poll/poll.h"

// ---- Addresses ---------------------------------------------------------------------------------

Descriptor SerialAddress::NewSocket() const {
    return Descriptor(socket(storage.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

std::vector<SerialAddress> SerialAddress_OfFile(const std::string& path) {
    sockaddr_un name = {.sun_family = AF_UNIX};
    if (path.size() >= sizeof name.sun_path) {
        errno = ENAMETOOLONG;
        return {};
    }
    path.copy(name.sun_path, path.size());
    SerialAddress address = {.length = sizeof name};
    memcpy(&address.storage, &name, sizeof name);
    return {address};
}

std::vector<SerialAddress> SerialAddress_OfHost(const std::string& host, const std::string& port) {
    const addrinfo hints = {.ai_flags = AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &hints, &list) != 0) {
        errno = EADDRNOTAVAIL;
        return {};
    }
    std::vector<SerialAddress> addresses;
    for (const addrinfo* it = list; it != nullptr; it = it->ai_next) {
        SerialAddress& address = addresses.emplace_back(SerialAddress{.length = it->ai_addrlen});
        memcpy(&address.storage, it->ai_addr, it->ai_addrlen);
    }
    freeaddrinfo(list);
    return addresses;
}

// ---- Peers -------------------------------------------------------------------------------------

namespace {

// Typed characters go at once, and a host that has vanished doesn't keep the port for ever. Changes
// nothing for Unix sockets.
void PrepareTCP(const Descriptor& fd) {
    constexpr struct {
        int level, name, value;
    } kOptions[] = {
        {IPPROTO_TCP, TCP_NODELAY, 1},
        {SOL_SOCKET, SO_KEEPALIVE, 1},
        {IPPROTO_TCP, TCP_KEEPIDLE, 60},
        {IPPROTO_TCP, TCP_KEEPINTVL, 10},
        {IPPROTO_TCP, TCP_KEEPCNT, 6},
        {IPPROTO_TCP, TCP_USER_TIMEOUT, 120'000},  // ms, for output that isn't confirmed
    };
    for (const auto& option : kOptions) {
        setsockopt(fd.Get(), option.level, option.name, &option.value, sizeof option.value);
    }
}

}  // namespace

SerialSocket::SerialSocket(Port port)
    : SerialStream(std::move(port), Kind::Socket),
      departureWatch_(this, OnDeparture, PollFlagRead) {}

void SerialSocket::TakePeer(Descriptor peer) {
    PrepareTCP(peer);
    // The poll loop only tells of a peer's end where input is wanted. This always does.
    departureWatch_.Set({}, false);
    departure_.Reset(epoll_create1(EPOLL_CLOEXEC));
    epoll_event event = {.events = EPOLLRDHUP, .data = {}};
    epoll_ctl(departure_.Get(), EPOLL_CTL_ADD, peer.Get(), &event);
    SetPeer(std::move(peer));
    hasLeft_ = isIgnored_ = false;
}

void SerialSocket::DropPeer() {
    departureWatch_.Set({}, false);
    departure_.Reset();
    EndInput();
    SetPeer({});
    hasLeft_ = isIgnored_ = false;
}

void SerialSocket::OnDeparture(void* stream) {
    auto* const self = static_cast<SerialSocket*>(static_cast<SerialStream*>(stream));
    epoll_event event;
    if (!self->departure_ || epoll_wait(self->departure_.Get(), &event, 1, 0) != 1) {
        return;
    }
    self->departureWatch_.Set({}, false);
    self->departure_.Reset();
    self->hasLeft_ = true;
    uint8_t next;
    if (recv(self->Peer().Get(), &next, 1, MSG_PEEK) <= 0) {
        self->EndInput();
    }
    self->Update();
}

size_t SerialSocket::Receive(std::span<uint8_t> buffer) {
    const size_t length = SerialStream::Receive(buffer);
    guestHasRead_ |= length != 0;
    return length;
}

void SerialSocket::Update() {
    SerialStream::Update();
    departureWatch_.Set(departure_, bool{departure_});
}

bool SerialSocket::IsWaiting() const {
    return (hasLeft_ && !IsFree()) || SerialStream::IsWaiting();
}

void SerialSocket::OnSecond() {
    SerialStream::OnSecond();
    isIgnored_ = hasLeft_ && !std::exchange(guestHasRead_, false);
}
