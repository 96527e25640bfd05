/*
 * Serves one picture over VNC on a loopback port, with a single thread that polls the listener, a
 * wake pipe and the connections. Each connection gets its own VNC server, whose callbacks note
 * what it wants to receive, send or update; the thread's loop then does it on the socket. Pixels,
 * cursor, keys and pointer belong to the test server and are shared by its connections. The loop
 * holds the lock except while it waits in poll.
 */
#include "lib/vnc/testing/vncTestServer.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <deque>

#include "lib/region/tileBitmap.h"

namespace {
constexpr int kPollMs = 20;
}

// One connection: a socket, the VNC server that talks over it, and what that server still waits
// for. It ends when `result` is no longer VNC_SUCCESS, upon which the loop drops it.
struct VNCTestServer::Client {
    VNCTestServer* owner;
    int fd;
    VNCServerPtr server;
    VNCResult result = VNC_SUCCESS;
    uint8_t* recvBuffer = nullptr;
    size_t recvLength = 0;
    size_t received = 0;
    // Borrowed from the VNC server, oldest first. A buffer has to stay valid until
    // VNCEncode_ServerMKSDataSent hands it back.
    std::deque<std::pair<const uint8_t*, size_t>> unsent;
    size_t sent = 0;  // of the first buffer
    bool isScheduled = false;
    bool isPolling = false;
    std::vector<miBox> changes;

    static Client* Me(void* me) { return static_cast<Client*>(me); }
    static constexpr VNCServerCallbacks kCallbacks = {
        .recv =
            [](void* me, void* buffer, size_t length) {
                Me(me)->recvBuffer = static_cast<uint8_t*>(buffer);
                Me(me)->recvLength = length;
                Me(me)->received = 0;
            },
        .send =
            [](void* me, const void* buffer, size_t length) {
                Me(me)->unsent.emplace_back(static_cast<const uint8_t*>(buffer), length);
            },
        .canSend = [](void*) { return true; },
        .takeChanges =
            [](void* me, unsigned, TileBitmap* changed) {
                for (const miBox& box : Me(me)->changes) {
                    TileBitmap_SetBox(changed, box);
                }
                Me(me)->changes.clear();
            },
        .requestPoll = [](void* me, bool isOn) { Me(me)->isPolling = isOn; },
        .scheduleUpdate = [](void* me) { Me(me)->isScheduled = true; },
        .key =
            [](void* me, uint16_t scancode, bool isPressed) {
                char text[16];
                // Scancodes are written in hex with a space after each, and a release has a minus:
                // pressing and letting go of 0x1e gives "1e -1e ". The longest, "-ffff ", fits
                // well within the 16 bytes.
                snprintf(text, sizeof text, "%s%x ", isPressed ? "" : "-", unsigned{scancode});
                Me(me)->owner->keys_ += text;
            },
        .pointer = [](void* me, const VNCPointerEvent& event) { Me(me)->owner->pointer_ = event; },
        .nowUs =
            [](void*) {
                using namespace std::chrono;
                return int64_t{
                    duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count()};
            },
    };

    Client(VNCTestServer* testServer, int socket)
        : owner(testServer),
          fd(socket),
          server(VNCEncode_ServerCreate(testServer->config_, &kCallbacks, this)) {
        // Each connection is given the same pixels, not a copy, so one write to the picture is
        // there for them all.
        const VNCScreen screen = {
            .rect = {0, 0, owner->width_, owner->height_},
            .pixels = owner->pixels_.data(),
            .strideBytes = static_cast<size_t>(owner->width_) * sizeof(uint32_t)};
        result = VNCEncode_ServerSetTopology(server.get(), {&screen, 1});
        if (!owner->cursor_.argb.empty()) {
            VNCEncode_ServerSetCursor(server.get(), owner->cursor_);
        }
        if (result == VNC_SUCCESS) {
            result = VNCEncode_ServerStart(server.get());
        }
    }
    ~Client() { close(fd); }

    // Takes what has arrived without blocking, and tells the server only when the whole piece is
    // there: 5 of 12 bytes leave `received` at 5 for the next call. An end of the stream or an
    // error closes the connection.
    void Receive() {
        const ssize_t got = recv(fd, recvBuffer + received, recvLength - received, MSG_DONTWAIT);
        if (got <= 0) {
            result = VNC_CLOSED;
            return;
        }
        received += static_cast<size_t>(got);
        if (received == recvLength) {
            // Cleared first, since the server may set the next buffer from within
            // VNCEncode_ServerRecvDone.
            recvBuffer = nullptr;
            result = VNCEncode_ServerRecvDone(server.get(), recvLength);
        }
    }
    // Sends until the queue is empty or the socket takes no more. After a partial send, `sent`
    // remembers where to go on: with 300 of 1000 bytes gone, the next call starts at byte 300.
    // MSG_NOSIGNAL keeps a client that has left from killing the process with SIGPIPE.
    void Send() {
        while (!unsent.empty()) {
            const auto [buffer, length] = unsent.front();
            const ssize_t done =
                send(fd, buffer + sent, length - sent, MSG_DONTWAIT | MSG_NOSIGNAL);
            if (done <= 0) {
                return;
            }
            sent += static_cast<size_t>(done);
            if (sent == length) {
                unsent.pop_front();
                sent = 0;
                VNCEncode_ServerMKSDataSent(server.get(), buffer);
            }
        }
    }
};

VNCTestServer::VNCTestServer(int width, int height, VNCServerConfig config)
    : config_(std::move(config)),
      width_(width),
      height_(height),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      pixels_(static_cast<size_t>(width) * static_cast<size_t>(height)) {
    // The port is left at 0, so the system picks a free one, and getsockname then tells which.
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener_, generic, length) != 0 || listen(listener_, 64) != 0 ||
        getsockname(listener_, generic, &length) != 0 || pipe(wake_) != 0) {
        abort();
    }
    port_ = ntohs(address.sin_port);
    // Started last, as the thread uses the listener and the pipe at once.
    thread_ = std::thread([this] { Run(); });
}

VNCTestServer::~VNCTestServer() {
    {
        std::lock_guard scope(lock_);
        isStopping_ = true;
    }
    // With its only writing end closed, the pipe reports a hang-up, which ends a poll that has no
    // timeout. The flag is set before that, so the loop sees it when it wakes.
    close(wake_[1]);
    thread_.join();
    // Only after the join, as the thread works on the clients until then.
    clients_.clear();
    close(wake_[0]);
    close(listener_);
}

// Each connection keeps its own list of boxes, because each server fetches its changes in its own
// time. The byte in the pipe wakes the loop, which may be waiting without a timeout.
void VNCTestServer::Changed(const miBox& box) {
    for (const auto& client : clients_) {
        client->changes.push_back(box);
        VNCEncode_ServerFramebufferChanged(client->server.get());
    }
    (void)!write(wake_[1], "", 1);
}

void VNCTestServer::SetCursor(const VNCCursor& cursor) {
    std::lock_guard scope(lock_);
    // Kept as well as passed on, so that clients who connect later start with it.
    cursor_ = cursor;
    for (const auto& client : clients_) {
        VNCEncode_ServerSetCursor(client->server.get(), cursor);
    }
}

// Hands over the keys since the last call and leaves none, so a test sees each key once.
std::string VNCTestServer::TakeKeys() {
    std::lock_guard scope(lock_);
    return std::exchange(keys_, {});
}

VNCPointerEvent VNCTestServer::LastPointer() {
    std::lock_guard scope(lock_);
    return pointer_;
}

void VNCTestServer::Run() {
    std::unique_lock scope(lock_);
    while (!isStopping_) {
        std::vector<pollfd> waits = {{.fd = listener_, .events = POLLIN},
                                     {.fd = wake_[0], .events = POLLIN}};
        // Waits for as long as it takes, unless a client has an update scheduled (0) or is polling
        // (20 ms). The 0 wins whatever the order of the clients.
        int timeoutMs = -1;
        for (const auto& client : clients_) {
            // Input is asked for only while the server has a buffer for it; otherwise unread bytes
            // would make poll return again and again.
            const int wanted = (client->recvBuffer != nullptr ? POLLIN : 0) |
                               (client->unsent.empty() ? 0 : POLLOUT);
            waits.push_back({.fd = client->fd, .events = static_cast<short>(wanted)});
            if (client->isScheduled) {
                timeoutMs = 0;
            } else if (client->isPolling && timeoutMs != 0) {
                timeoutMs = kPollMs;
            }
        }
        // Other threads can get the lock only here. The set of clients stays the same meanwhile,
        // as only this thread adds or removes any while it runs.
        scope.unlock();
        poll(waits.data(), waits.size(), timeoutMs);
        scope.lock();
        // Read only when there is something, since the pipe blocks. One read takes up to 256
        // wake-ups together.
        if ((waits[1].revents & POLLIN) != 0) {
            char bytes[256];
            (void)!read(wake_[0], bytes, sizeof bytes);
        }
        for (size_t i = 0; i < clients_.size(); i++) {
            Client* const client = clients_[i].get();
            // The listener and the pipe come first, so client 0 is at waits[2]. This holds because
            // clients are removed and added only after this loop.
            const int ready = waits[i + 2].revents;
            if ((ready & POLLOUT) != 0) {
                client->Send();
            }
            if ((ready & (POLLIN | POLLHUP | POLLERR)) != 0) {
                client->Receive();
            }
            if (client->result == VNC_SUCCESS && (client->isScheduled || client->isPolling)) {
                // Cleared before the update, which may schedule the next one.
                client->isScheduled = false;
                client->result = VNCEncode_ServerUpdate(client->server.get());
            }
        }
        // Sends at once what the steps above have queued, rather than after another poll. It also
        // comes before the removal, so a server that has just ended gets a last try at its final
        // bytes.
        for (const auto& client : clients_) {
            client->Send();
        }
        std::erase_if(clients_, [](const auto& client) { return client->result != VNC_SUCCESS; });
        if ((waits[0].revents & POLLIN) != 0) {
            clients_.push_back(
                std::make_unique<Client>(this, accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)));
        }
    }
}
