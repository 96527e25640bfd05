// For tests of what the ACPI daemon tells: a daemon that says what the test wants.
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cstring>
#include <string>

#include "lib/misc/descriptor.h"

class AcpidDaemon {
  public:
    explicit AcpidDaemon(const std::string& path) {
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
        EXPECT_EQ(bind(listener_.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(listener_.Get(), 1), 0);
    }
    void Say(const std::string& text) {
        if (!client_) {
            client_.Reset(accept(listener_.Get(), nullptr, nullptr));
        }
        EXPECT_EQ(send(client_.Get(), text.data(), text.size(), 0),
                  static_cast<ssize_t>(text.size()));
    }
    void End() { client_.Reset(); }

  private:
    Descriptor listener_{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    Descriptor client_;
};
