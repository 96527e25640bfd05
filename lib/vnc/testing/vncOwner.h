// Owns a VNC server without a connection: its client is in the same thread, and what either sends
// is there at once. Time passes only while the server waits for it.
#pragma once

#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/region/tileBitmap.h"
#include "lib/vnc/testing/rfbClient.h"
#include "lib/vnc/vnc.h"

// The server's callbacks only note in the fields below what it wants, and Step carries out one
// such wish at a time. A test can therefore stop between two steps and look at the fields, or
// change them.
class VNCOwner {
  public:
    struct Key {
        uint16_t scancode;
        bool isPressed;
        bool operator==(const Key&) const = default;
    };

    // The callbacks get `this` back as `me`, so the owner has to stay at one address for as long
    // as the server lives.
    explicit VNCOwner(VNCServerConfig config = {})
        : server(VNCEncode_ServerCreate(std::move(config), &kCallbacks, this)) {}

    // One screen with its corner at 0, 0.
    void SetScreen(int width, int height, uint32_t colour) {
        // Comes before the assign, which may move the pixels that the server was told of by an
        // earlier call.
        VNCEncode_ServerPrepareTopology(server.get());
        pixels.assign(static_cast<size_t>(width) * static_cast<size_t>(height), colour);
        // Counted in pixels, while the server is told bytes: a width of 100 gives a stride of 100
        // and 400 bytes.
        stride = width;
        const VNCScreen screen = {.rect = {0, 0, width, height},
                                  .pixels = pixels.data(),
                                  .strideBytes = static_cast<size_t>(width) * sizeof(uint32_t)};
        result = VNCEncode_ServerSetTopology(server.get(), {&screen, 1});
    }
    // x2 and y2 are outside the box: {10, 10, 12, 11} paints the two pixels at 10 and 11 of row
    // 10. Nothing is clipped, so the box has to lie within the screen.
    void Fill(const miBox& box, uint32_t colour) {
        for (int y = box.y1; y < box.y2; y++) {
            for (int x = box.x1; x < box.x2; x++) {
                pixels[static_cast<size_t>(y * stride + x)] = colour;
            }
        }
        Changed(box);
    }
    // The server learns here only that something changed; the box waits in `changes` until
    // takeChanges fetches it. Code that writes to `pixels` directly has to call this too.
    void Changed(const miBox& box) {
        changes.push_back(box);
        VNCEncode_ServerFramebufferChanged(server.get());
    }

    // Does one thing that waits to be done. False when nothing does.
    bool Step() {
        // Comes before the look at `result`, so that what the server queued before it ended still
        // reaches the client.
        if (!unsent.empty() && !isStalled) {
            const auto [buffer, length] = unsent.front();
            unsent.pop_front();
            // `unsent` holds pointers into the server's memory, so the bytes are copied before the
            // server hears that the buffer is done with.
            toClient.insert(toClient.end(), buffer, buffer + length);
            VNCEncode_ServerMKSDataSent(server.get(), buffer);
            return true;
        }
        if (result != VNC_SUCCESS) {
            return false;
        }
        // A receive is met whole or not at all: with 12 bytes wanted and 8 there, the 8 stay
        // queued.
        if (recvBuffer != nullptr && fromClient.size() >= recvLength) {
            std::copy_n(fromClient.begin(), recvLength, recvBuffer);
            fromClient.erase(fromClient.begin(),
                             fromClient.begin() + static_cast<ptrdiff_t>(recvLength));
            // Cleared before the call, because the server may ask for its next piece from within
            // it, and that request has to survive.
            recvBuffer = nullptr;
            result = VNCEncode_ServerRecvDone(server.get(), recvLength);
            return true;
        }
        if (isScheduled) {
            isScheduled = false;
            updateSteps++;
            result = VNCEncode_ServerUpdate(server.get());
            return true;
        }
        // Reached only when there is nothing to send, receive or update, so the clock moves by 20
        // ms a poll, from 1000000 to 1020000 at first.
        if (isPolling) {
            now += 20000;
            result = VNCEncode_ServerPoll(server.get());
            return true;
        }
        return false;
    }
    // While the server keeps polling there is always another step, so this returns only once
    // polling is off or the server has ended.
    void Settle() {
        while (Step()) {
        }
    }

    // The transport points back to this owner and must not outlive it.
    std::unique_ptr<RfbTransport> Transport() { return std::make_unique<Memory>(this); }

    VNCServerPtr server;
    VNCResult result = VNC_SUCCESS;
    std::vector<uint32_t> pixels;
    int stride = 0;
    std::vector<miBox> changes;

    std::deque<uint8_t> fromClient;
    std::deque<uint8_t> toClient;
    std::deque<std::pair<const uint8_t*, size_t>> unsent;
    bool isStalled = false;  // the client doesn't read
    uint8_t* recvBuffer = nullptr;
    size_t recvLength = 0;
    bool isScheduled = false;
    bool isPolling = false;
    unsigned updateSteps = 0;
    int64_t now = 1000000;

    std::vector<Key> keys;
    std::vector<VNCPointerEvent> pointer;
    std::string cutText;
    std::vector<miBox> layout;

  private:
    struct Memory : RfbTransport {
        explicit Memory(VNCOwner* memoryOwner) : owner(memoryOwner) {}
        // Drives the server until enough bytes are there. When no step is left it gives up, and
        // what did arrive stays queued for a later read.
        bool Read(void* buffer, size_t length) override {
            while (owner->toClient.size() < length) {
                if (!owner->Step()) {
                    return false;
                }
            }
            std::copy_n(owner->toClient.begin(), length, static_cast<uint8_t*>(buffer));
            owner->toClient.erase(owner->toClient.begin(),
                                  owner->toClient.begin() + static_cast<ptrdiff_t>(length));
            return true;
        }
        // Only queues the bytes; the server sees them in a later Step, which a Read or Settle
        // brings about.
        bool Write(const void* buffer, size_t length) override {
            const auto* bytes = static_cast<const uint8_t*>(buffer);
            owner->fromClient.insert(owner->fromClient.end(), bytes, bytes + length);
            return true;
        }
        VNCOwner* owner;
    };

    static VNCOwner* Me(void* me) { return static_cast<VNCOwner*>(me); }
    static constexpr VNCServerCallbacks kCallbacks = {
        .recv =
            [](void* me, void* buffer, size_t length) {
                Me(me)->recvBuffer = static_cast<uint8_t*>(buffer);
                Me(me)->recvLength = length;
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
                Me(me)->keys.push_back({scancode, isPressed});
            },
        .pointer = [](void* me, const VNCPointerEvent& event) { Me(me)->pointer.push_back(event); },
        .cutText = [](void* me, std::string_view text) { Me(me)->cutText = text; },
        .layout =
            [](void* me, std::span<const miBox> screens) {
                Me(me)->layout.assign(screens.begin(), screens.end());
            },
        .nowUs = [](void* me) { return Me(me)->now; },
    };
};
