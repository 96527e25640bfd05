// One end of a virtual-channel session for the tests: it accepts or opens channels, and sends on
// each a stream of messages whose lengths and bytes follow from their place, so that the other end
// can check each of them.
#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "gtest/gtest.h"
#include "lib/asyncsocket/asyncSocket.h"
#include "lib/kbzlib/kbzLib.h"
#include "lib/lock/userLock.h"
#include "lib/poll/poll.h"

inline const KbzPollHooks kPollLoopHooks = {
    .callback = [](KbzPollFn fn, void* clientData, bool periodic, uint64_t delayUs) -> int {
        return Poll_Callback(PollMaskMain, periodic ? PollFlagPeriodic : 0u, fn, clientData,
                             PollRTime, static_cast<int64_t>(delayUs), nullptr);
    },
    .remove = [](KbzPollFn fn, void* clientData, bool periodic) -> int {
        return Poll_CallbackRemove(PollMaskMain, periodic ? PollFlagPeriodic : 0u, fn, clientData,
                                   PollRTime)
                   ? 0
                   : 1;
    },
};

// The n-th message of a channel, at most `longest` bytes.
class MessageStream {
  public:
    MessageStream(const std::string& name, uint32_t longest) : longest_(longest) {
        for (const char c : name) {
            state_ = (state_ ^ static_cast<uint8_t>(c)) * 1099511628211ull;
        }
    }
    std::vector<uint8_t> Next() {
        // Mostly short ones, as programs send.
        const uint64_t kind = Random();
        const uint32_t limit = kind % 8 == 0 ? longest_ : std::min(longest_, 2000u);
        std::vector<uint8_t> message(1 + Random() % limit);
        for (size_t i = 0; i < message.size(); i += 8) {
            const uint64_t word = Random();
            memcpy(message.data() + i, &word, std::min<size_t>(8, message.size() - i));
        }
        return message;
    }

  private:
    uint64_t Random() {
        state_ ^= state_ << 13;
        state_ ^= state_ >> 7;
        state_ ^= state_ << 17;
        return state_;
    }
    uint64_t state_ = 14695981039346656037ull;
    const uint32_t longest_;
};

class KbzPeer {
  public:
    struct Channel {
        Channel(const std::string& channelName, KbzPeer* peer)
            : name(channelName),
              owner(peer),
              out(channelName + peer->side_, peer->longest),
              in(channelName + peer->otherSide_, peer->longest) {}
        const std::string name;
        KbzPeer* const owner;
        KbzChannel* handle = nullptr;
        MessageStream out;
        MessageStream in;
        std::map<void*, std::vector<uint8_t>> sending;
        int sent = 0;
        int received = 0;
        int faults = 0;
        int openStatus = -1;
        int closeReason = -1;
    };

    KbzPeer(const char* name, uint32_t transportFlags, uint32_t initFlags = 0,
            const KbzPollHooks& hooks = kPollLoopHooks)
        : side_((transportFlags & KBZ_TRANSPORT_BE_AGENT_SIDE) != 0 ? "-agent" : "-client"),
          otherSide_((transportFlags & KBZ_TRANSPORT_BE_AGENT_SIDE) != 0 ? "-client" : "-agent") {
        EXPECT_EQ(KBZ_SUCCESS,
                  KBZLIB_Init({.flags = initFlags, .name = name, .poll = hooks}, &instance));
        const KbzListenerEvents listenerEvents = {.onConnect = OnConnect,
                                                  .onPeerOpen = OnPeerOpen,
                                                  .onClose = nullptr,
                                                  .onDisconnect = OnDisconnect};
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_CreateListenerInstance(instance, 0, KBZ_ANY_SESSION, "test*",
                                                             &listenerEvents, this, &listener));
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_ActivateListener(listener));
        const KbzSessionEvents sessionEvents = {
            .onEstablished = OnEstablished, .onError = OnError, .onClose = OnClose};
        const KbzTransport transport = {.flags = transportFlags | KBZ_TRANSPORT_BE_MULTI_PROTOCOL};
        EXPECT_EQ(KBZ_SUCCESS,
                  KBZLIB_OpenSession(instance, transport, 7, sessionEvents, this, &session));
    }
    ~KbzPeer() { EXPECT_EQ(KBZ_SUCCESS, KBZLIB_Uninit(instance)); }

    void Start() { EXPECT_EQ(KBZ_SUCCESS, KBZLIB_StartSession(session)); }
    // `wrap` may lay another kind of socket over the descriptor's.
    int32_t AddFd(int fd, bool isControl = true, AsyncSocket* (*wrap)(AsyncSocket*) = nullptr) {
        locks_.emplace_back(MXUser_CreateRecLock("test", 0xf0006000));
        const AsyncSocketPollParams poll = {.lock = locks_.back().get()};
        AsyncSocket* asock = AsyncSocket_AttachToFd(fd, &poll, nullptr);
        asock = wrap != nullptr ? wrap(asock) : asock;
        const int32_t status = KBZLIB_AddSocket(session, {.asock = asock,
                                                          .lock = poll.lock,
                                                          .onError = OnSocketError,
                                                          .onErrorData = this,
                                                          .isEndToEndConnection = wrap != nullptr,
                                                          .isControlAsock = isControl});
        if (status != KBZ_SUCCESS) {
            AsyncSocket_Close(asock);
        }
        return status;
    }

    // Opens a channel as soon as the session is there.
    Channel* Open(const std::string& name, uint32_t priority = 100) {
        Channel* const channel =
            channels.emplace(name, std::make_unique<Channel>(name, this)).first->second.get();
        uint32_t id;
        EXPECT_EQ(KBZ_SUCCESS,
                  KBZLIB_OpenChannel(listener, name.c_str(), connection, &kChannelEvents, priority,
                                     0, 0, "hello", 5, channel, &id));
        return channel;
    }
    // Keeps `depth` messages under way on each channel until `messages` are sent.
    void Pump(int messages, size_t depth) {
        for (const auto& [_, channel] : channels) {
            while (channel->handle != nullptr && channel->sent < messages &&
                   channel->sending.size() < depth) {
                std::vector<uint8_t> message = channel->out.Next();
                void* const buffer = message.data();
                const auto length = static_cast<uint32_t>(message.size());
                channel->sending.emplace(buffer, std::move(message));
                if (KBZLIB_Send(channel->handle, 0, 0, buffer, length, this, nullptr) !=
                    KBZ_SUCCESS) {
                    ADD_FAILURE() << channel->name << " takes no message";
                    return;
                }
                channel->sent++;
            }
        }
    }
    // Both ways: so many messages have come, and as many of its own are with the other end.
    bool AllReceived(int messages) const {
        return !channels.empty() && std::ranges::all_of(channels, [&](const auto& entry) {
            return entry.second->received >= messages && entry.second->sent >= messages &&
                   entry.second->sending.empty();
        });
    }
    int Faults() const {
        int faults = 0;
        for (const auto& [_, channel] : channels) {
            faults += channel->faults;
        }
        return faults;
    }

    uint32_t longest = 200000;
    bool acceptPaused = false;
    bool reject = false;
    KbzInstance* instance = nullptr;
    KbzListener* listener = nullptr;
    KbzSession* session = nullptr;
    void* connection = nullptr;  // while the session is connected
    bool established = false;
    int error = 0;
    int closeReason = -1;
    int socketErrors = 0;
    int disconnects = 0;
    std::map<std::string, std::unique_ptr<Channel>> channels;

    static constexpr KbzChannelEvents kChannelEvents = {
        .onOpen =
            [](KbzChannel* handle, int32_t status, const void*, uint32_t, void* data) {
                auto* const channel = static_cast<Channel*>(data);
                channel->openStatus = status;
                channel->handle = status == KBZ_SUCCESS ? handle : nullptr;
            },
        .onClose =
            [](KbzChannel*, uint32_t reason, void* data) {
                static_cast<Channel*>(data)->handle = nullptr;
                static_cast<Channel*>(data)->closeReason = static_cast<int>(reason);
            },
        .onSendComplete =
            [](KbzChannel*, int32_t, void* buffer, uint32_t length, void* data, void* owner,
               uint64_t) {
                auto* const channel = static_cast<Channel*>(data);
                const auto it = channel->sending.find(buffer);
                channel->faults += it == channel->sending.end() || it->second.size() != length ||
                                   owner != channel->owner;
                channel->sending.erase(it);
            },
        .onRecv =
            [](KbzChannel* handle, uint32_t, void* buffer, uint32_t length, void* data) {
                auto* const channel = static_cast<Channel*>(data);
                const std::vector<uint8_t> expected = channel->in.Next();
                channel->faults +=
                    expected.size() != length || memcmp(expected.data(), buffer, length) != 0;
                channel->received++;
                channel->faults += KBZLIB_RecvComplete(handle, buffer) != KBZ_SUCCESS;
            },
    };

  private:
    static KbzPeer* Me(void* clientData) { return static_cast<KbzPeer*>(clientData); }
    static void OnConnect(const char*, KbzListener*, void* connection, uint32_t, int32_t,
                          void* me) {
        Me(me)->connection = connection;
    }
    static void OnDisconnect(KbzListener*, int32_t, void* me) {
        Me(me)->connection = nullptr;
        Me(me)->disconnects++;
    }
    static void OnPeerOpen(const char* name, KbzListener*, KbzOpenChan* request, uint32_t, int32_t,
                           const void*, uint32_t, void* me) {
        if (Me(me)->reject) {
            EXPECT_EQ(KBZ_SUCCESS, KBZLIB_RejectChannel(request, 0, "no", 2));
            return;
        }
        auto& channel = Me(me)->channels[name];
        channel = std::make_unique<Channel>(name, Me(me));
        uint32_t id;
        EXPECT_EQ(KBZ_SUCCESS,
                  KBZLIB_AcceptChannel(request, Me(me)->acceptPaused ? KBZ_ACCEPT_PAUSED : 0u,
                                       &kChannelEvents, "welcome", 7, channel.get(), &id));
    }
    static void OnEstablished(KbzSession*, void* me) { Me(me)->established = true; }
    static void OnError(KbzSession*, int32_t status, void* me) { Me(me)->error = status; }
    static void OnClose(KbzSession*, uint32_t reason, void* me) {
        Me(me)->session = nullptr;
        Me(me)->closeReason = static_cast<int>(reason);
    }
    static void OnSocketError(int, int32_t, void* me) { Me(me)->socketErrors++; }

    const std::string side_;
    const std::string otherSide_;
    std::vector<std::unique_ptr<MXUserRecLock>> locks_;
};
