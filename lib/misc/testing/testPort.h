// For tests of programs that take a port only by number.
#pragma once

#include <arpa/inet.h>
#include <stdlib.h>
#include <sys/socket.h>

#include "lib/misc/descriptor.h"

// A port of the loopback interface that nobody else is given. A program that binds it with
// SO_REUSEADDR, as most servers do, gets it all the same.
class TestPort {
  public:
    TestPort() {
        const int on = 1;
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t length = sizeof address;
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        if (setsockopt(fd_.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
            bind(fd_.Get(), any, length) != 0 || getsockname(fd_.Get(), any, &length) != 0) {
            abort();
        }
        number_ = ntohs(address.sin_port);
    }

    uint16_t Number() const { return number_; }

    // Whether another program would get it.
    bool IsFree() const {
        const int on = 1;
        const sockaddr_in address = {.sin_family = AF_INET,
                                     .sin_port = htons(number_),
                                     .sin_addr = {htonl(INADDR_LOOPBACK)}};
        const Descriptor other(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        setsockopt(other.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        return bind(other.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ==
                   0 &&
               listen(other.Get(), 1) == 0;
    }

  private:
    const Descriptor fd_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    uint16_t number_;
};
