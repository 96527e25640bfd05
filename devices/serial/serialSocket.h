// A serial port whose other end is a socket, with one program after the other:
//
//     serialServer.h  the port listens, and serves one peer at a time
//     serialClient.h  the port connects to a program, and again when that has ended and come back
//
// The next one waits until the guest has read all that the last one has sent, but not for a guest
// that doesn't read. Without a peer output is dropped.
#pragma once

#include <sys/socket.h>

#include <span>
#include <string>
#include <vector>

#include "devices/serial/serialStream.h"

struct SerialAddress {
    sockaddr_storage storage = {};
    socklen_t length = 0;
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&storage); }
    Descriptor NewSocket() const;
};
// Empty, with errno, when there is none.
std::vector<SerialAddress> SerialAddress_OfFile(const std::string& path);
std::vector<SerialAddress> SerialAddress_OfHost(const std::string& host, const std::string& port);

class SerialSocket : public SerialStream {
  public:
    size_t Receive(std::span<uint8_t> buffer) override;

  protected:
    explicit SerialSocket(Port port);

    bool IsFree() const { return !HasInput() || isIgnored_; }  // for the next peer
    // In the place of the one that there may be, whose input comes first.
    void TakePeer(Descriptor peer);
    void DropPeer();

    void Update() override;
    bool IsWaiting() const override;
    void OnSecond() override;

  private:
    static void OnDeparture(void* stream);

    Descriptor departure_;       // an epoll instance, readable when the peer sends no more
    bool hasLeft_ = false;       // perhaps with input that the guest hasn't read
    bool guestHasRead_ = false;  // in the last second
    bool isIgnored_ = false;     // the guest doesn't read what has been left
    Watch departureWatch_;
};
