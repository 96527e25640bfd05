// A serial port that connects to a program, at a Unix socket or over the network.
//
// When the program has ended and come back, the port connects to it again. At a loopback address
// the new one has to be the machine's own user's, or root's; at a Unix socket, the old one's. Until
// then, output still goes to the old connection. Over a network, the end of a program that sends
// nothing more is noticed after two minutes, or when the guest sends something.
#pragma once

#include <memory>
#include <vector>

#include "devices/serial/serialSocket.h"

class SerialClient : public SerialSocket {
  public:
    // To the first of these addresses where a program listens, which may take 3 seconds for each.
    // Null, with errno.
    static std::unique_ptr<SerialStream> Connect(Port port,
                                                 const std::vector<SerialAddress>& addresses);

  private:
    explicit SerialClient(Port port) : SerialSocket(std::move(port)) {}
    bool MayProgramHaveLeft() const;
    Descriptor ConnectAgain();  // empty while there is no connection
    bool IsWaiting() const override { return IsFree() || SerialSocket::IsWaiting(); }
    void OnSecond() override;

    SerialAddress program_;
    uid_t user_ = 0;  // the program's, at a Unix socket
    struct {
        Descriptor socket;
        int numCalls;  // since it was connected
    } attempt_ = {};
};
