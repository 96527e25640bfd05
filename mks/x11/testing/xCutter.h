// A way to an X server that is cut off after some messages, for tests of what its loss leaves.
//
//     XCutter cutter(server.Name());
//     cutter.CutAfter(10);       // messages, of all clients together
//     setenv("DISPLAY", cutter.Name().c_str(), 1);
//     ... cutter.IsCut()
#pragma once

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "lib/misc/descriptor.h"

class XCutter {
  public:
    explicit XCutter(const std::string& server) : server_(server) {
        sockaddr_un address = MakeAddress(kName);
        unlink(address.sun_path);
        if (bind(listener_.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
            listen(listener_.Get(), 16) == 0) {
            thread_ = std::thread([this] { Accept(); });
        }
    }
    ~XCutter() {
        shutdown(listener_.Get(), SHUT_RDWR);
        if (thread_.joinable()) {
            thread_.join();
        }
        unlink(MakeAddress(kName).sun_path);
    }
    XCutter(const XCutter&) = delete;
    XCutter& operator=(const XCutter&) = delete;

    std::string Name() const { return kName; }
    // Begins anew. No client may be connected.
    void CutAfter(uint32_t messages) { left_ = messages; }
    bool IsCut() const { return left_ < 0; }

  private:
    static constexpr char kName[] = ":77";

    static sockaddr_un MakeAddress(const std::string& display) {
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        strcpy(address.sun_path, ("/tmp/.X11-unix/X" + display.substr(1)).c_str());
        return address;
    }

    void Accept() {
        std::vector<std::thread> clients;
        for (;;) {
            Descriptor client(accept(listener_.Get(), nullptr, nullptr));
            if (client.Get() < 0) {
                break;
            }
            const sockaddr_un address = MakeAddress(server_);
            Descriptor server(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
            if (!IsCut() && connect(server.Get(), reinterpret_cast<const sockaddr*>(&address),
                                    sizeof address) == 0) {
                clients.emplace_back([this, client = std::move(client),
                                      server = std::move(server)] { Relay(client, server); });
            }
        }
        for (std::thread& client : clients) {
            client.join();
        }
    }

    void Relay(const Descriptor& client, const Descriptor& server) {
        std::thread answers([&] {
            PassMessages(server.Get(), client.Get());
            shutdown(client.Get(), SHUT_RDWR);
        });
        char requests[1 << 16];
        ssize_t size;
        while ((size = read(client.Get(), requests, sizeof requests)) > 0 &&
               Write(server.Get(), {requests, static_cast<size_t>(size)})) {
        }
        shutdown(server.Get(), SHUT_RDWR);
        answers.join();
    }

    // Of the server's: its greeting, then events, errors and replies of 32 bytes, and some of them
    // have more. The length is in words.
    void PassMessages(int from, int to) {
        constexpr size_t kGreeting = 8, kMessage = 32;
        constexpr uint8_t kReply = 1, kGenericEvent = 35;
        std::vector<char> message(kGreeting);
        uint16_t words;
        if (!Read(from, message)) {
            return;
        }
        memcpy(&words, &message[6], sizeof words);
        size_t more = size_t{words} * 4;
        for (;;) {
            const size_t head = message.size();
            message.resize(head + more);
            if (!Read(from, std::span(message).subspan(head)) || left_-- <= 0 ||
                !Write(to, message)) {
                return;
            }
            message.resize(kMessage);
            if (!Read(from, message)) {
                return;
            }
            uint32_t length;
            memcpy(&length, &message[4], sizeof length);
            const auto kind = static_cast<uint8_t>(message[0] & 0x7F);
            more = kind == kReply || kind == kGenericEvent ? size_t{length} * 4 : 0;
        }
    }

    static bool Read(int from, std::span<char> bytes) {
        return bytes.empty() || recv(from, bytes.data(), bytes.size(), MSG_WAITALL) ==
                                    static_cast<ssize_t>(bytes.size());
    }
    static bool Write(int to, std::span<const char> bytes) {
        while (!bytes.empty()) {
            const ssize_t size = send(to, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (size <= 0) {
                return false;
            }
            bytes = bytes.subspan(static_cast<size_t>(size));
        }
        return true;
    }

    const std::string server_;
    const Descriptor listener_{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::atomic<int64_t> left_ = 0;
    std::thread thread_;
};
