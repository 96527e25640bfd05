// A VNC server on a port of this host, for real clients: it shows one screen to any number of them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "lib/vnc/vnc.h"

class VNCTestServer {
  public:
    // `config` is that of each client's server.
    VNCTestServer(int width, int height, VNCServerConfig config);
    ~VNCTestServer();
    VNCTestServer(const VNCTestServer&) = delete;
    VNCTestServer& operator=(const VNCTestServer&) = delete;

    uint16_t port() const { return port_; }

    // Calls draw(pixels), then tells the clients. Any thread.
    template <typename Draw>
    void Show(const miBox& changed, Draw draw) {
        std::lock_guard scope(lock_);
        draw(pixels_.data());
        Changed(changed);
    }
    void SetCursor(const VNCCursor& cursor);

    // What the clients typed, as scan codes with a minus for releases, and where they last pointed.
    std::string TakeKeys();
    VNCPointerEvent LastPointer();

  private:
    struct Client;
    void Changed(const miBox& box);
    void Run();

    const VNCServerConfig config_;
    const int width_;
    const int height_;
    int listener_;
    int wake_[2];
    uint16_t port_ = 0;
    std::mutex lock_;  // guards what follows
    std::vector<uint32_t> pixels_;
    std::vector<std::unique_ptr<Client>> clients_;
    std::string keys_;
    VNCPointerEvent pointer_ = {};
    VNCCursor cursor_;
    bool isStopping_ = false;
    std::thread thread_;
};
