// Both ends of a session while threads send, the line breaks, and at last the instances end under
// all of it. The library's own thread runs the callbacks, and the main thread the sockets.
// KBZ_THREADS_ROUNDS makes it longer, for a sanitizer.
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <random>
#include <thread>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/kbzlib/kbzLib.h"
#include "lib/lock/userLock.h"
#include "lib/misc/descriptor.h"
#include "lib/thread/vthread.h"

namespace {

constexpr int kChannels = 6;

// One end of the session, used by three threads: the sender calls Use, the main thread adds
// sockets and the library's thread runs the callbacks. The library holds its address as client
// data, so it must not move, and must outlive Finish.
class End {
  public:
    explicit End(uint32_t flags) : isAgent_((flags & KBZ_TRANSPORT_BE_AGENT_SIDE) != 0) {
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_Init({.name = isAgent_ ? "agent" : "client"}, &instance_));
        const KbzListenerEvents listenerEvents = {.onConnect = OnConnect, .onPeerOpen = OnPeerOpen};
        KbzListener* listener;
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_CreateListenerInstance(instance_, 0, KBZ_ANY_SESSION, "test*",
                                                             &listenerEvents, this, &listener));
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_ActivateListener(listener));
        EXPECT_EQ(KBZ_SUCCESS,
                  KBZLIB_OpenSession(instance_, {.flags = flags | KBZ_TRANSPORT_BE_MULTI_PROTOCOL},
                                     7, {}, this, &session_));
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_StartSession(session_));
    }
    // Ends the instance; no callback comes afterwards.
    void Finish() {
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_Uninit(instance_));
        // Set only after the call has returned, so that a callback during the shutdown is not
        // counted as late.
        isOver_ = true;
    }
    // With the senders gone.
    ~End() {
        // Gives back the references taken in onOpen. No lock is needed once the senders are
        // joined.
        for (KbzChannel* const channel : channels_) {
            KBZLIB_ReleaseChannel(channel);
        }
        // Every buffer the library accepted must have come back through onSendComplete, also those
        // cut off by a break or the shutdown.
        EXPECT_EQ(0, numSending_);
        EXPECT_EQ(0, numLate_);
    }

    void AddFd(int fd) {
        // Each socket gets its own lock, kept until this object ends, because an earlier socket
        // may still be using its lock when the next is added.
        locks_.emplace_back(MXUser_CreateRecLock("test", 0xf0006000));
        const AsyncSocketPollParams poll = {.lock = locks_.back().get()};
        AsyncSocket* const asock = AsyncSocket_AttachToFd(fd, &poll, nullptr);
        // Cleared before the socket is handed over. Afterwards it could wipe out an error already
        // reported by onError.
        needsSocket = false;
        const KbzSocket socket = {
            .asock = asock,
            .lock = poll.lock,
            .onError = [](int, int32_t, void* me) { static_cast<End*>(me)->needsSocket = true; },
            .onErrorData = this};
        if (KBZLIB_AddSocket(session_, socket) != KBZ_SUCCESS) {
            // A refused socket still belongs to the caller.
            AsyncSocket_Close(asock);
        }
    }

    // Sends on one of the channels, which may close meanwhile, or closes it. The first one stays.
    void Use(std::mt19937* random) {
        KbzChannel* channel = nullptr;
        bool isFirst = false;
        {
            // Covers only the choice and the reference, which keeps the channel valid afterwards.
            // Closing and sending happen outside it, as onOpen takes the same mutex from within
            // the library.
            const std::lock_guard hold(mutex_);
            if (!channels_.empty()) {
                const size_t i = (*random)() % channels_.size();
                // Channels are only ever appended, so index 0 stays the same channel.
                isFirst = i == 0;
                channel = channels_[i];
                KBZLIB_AddRefChannel(channel);
            }
        }
        if (channel == nullptr) {
            return;
        }
        if (!isFirst && (*random)() % 500 == 0) {
            KBZLIB_CloseChannel(channel, (*random)() % 2);
        } else if (numSending_ < 200) {
            const uint32_t length = 1 + (*random)() % 400;
            auto* const buffer = new uint8_t[length]();
            // Counted before sending, since onSendComplete may run on the library's thread before
            // KBZLIB_Send returns.
            numSending_++;
            if (KBZLIB_Send(channel, 0, 0, buffer, length, nullptr, nullptr) != KBZ_SUCCESS) {
                // No completion follows a refused send, so count and buffer are taken back here.
                numSending_--;
                delete[] buffer;
            }
        }
        KBZLIB_ReleaseChannel(channel);
    }

    // True from the start, so the first step of the test connects the two ends.
    std::atomic<bool> needsSocket = true;
    std::atomic<int> numReceived = 0;

  private:
    const bool isAgent_;
    KbzInstance* instance_ = nullptr;
    KbzSession* session_ = nullptr;
    std::vector<std::unique_ptr<MXUserRecLock>> locks_;
    std::mutex mutex_;
    std::vector<KbzChannel*> channels_;  // also the closed ones, with a reference
    std::atomic<int> numSending_ = 0;
    std::atomic<int> numLate_ = 0;
    std::atomic<bool> isOver_ = false;

    static End* Me(void* me) {
        // Counts uses after Finish, of which the destructor expects none. A callback that calls Me
        // twice counts twice, which doesn't matter for a check against zero.
        static_cast<End*>(me)->numLate_ += static_cast<End*>(me)->isOver_ ? 1 : 0;
        return static_cast<End*>(me);
    }
    static void OnConnect(const char*, KbzListener* listener, void* connection, uint32_t, int32_t,
                          void* me) {
        // Only the client opens channels, six for each connection. On the agent the loop ends
        // before its first pass.
        for (int i = 0; i < kChannels && !Me(me)->isAgent_; i++) {
            uint32_t id;
            KBZLIB_OpenChannel(listener, ("test" + std::to_string(i)).c_str(), connection, &kEvents,
                               1, 0, 0, nullptr, 0, me, &id);
        }
    }
    static void OnPeerOpen(const char*, KbzListener*, KbzOpenChan* request, uint32_t, int32_t,
                           const void*, uint32_t, void* me) {
        uint32_t id;
        // The same events as on the opening side, so both ends store, send and receive alike.
        KBZLIB_AcceptChannel(request, 0, &kEvents, nullptr, 0, Me(me), &id);
    }
    static constexpr KbzChannelEvents kEvents = {
        .onOpen =
            [](KbzChannel* channel, int32_t status, const void*, uint32_t, void* me) {
                if (status == KBZ_SUCCESS) {
                    const std::lock_guard hold(Me(me)->mutex_);
                    // The list's own reference, released in the destructor. It lets Use try a
                    // channel that has closed meanwhile.
                    KBZLIB_AddRefChannel(channel);
                    Me(me)->channels_.push_back(channel);
                }
            },
        .onClose = [](KbzChannel*, uint32_t, void* me) { Me(me); },
        .onSendComplete =
            [](KbzChannel*, int32_t, void* buffer, uint32_t, void* me, void*, uint64_t) {
                // Freed whatever the status is, as a failed send returns its buffer this way too.
                delete[] static_cast<uint8_t*>(buffer);
                Me(me)->numSending_--;
            },
        .onRecv =
            [](KbzChannel* channel, uint32_t, void* buffer, uint32_t, void* me) {
                Me(me)->numReceived++;
                EXPECT_EQ(KBZ_SUCCESS, KBZLIB_RecvComplete(channel, buffer));
            },
    };
};

class KbzThreads : public AsyncSocketTest {
  protected:
    static void SetUpTestSuite() {
        AsyncSocketTest::SetUpTestSuite();
        VThread_Init("test");  // or the end of the library's thread would be that of the process
    }
};

TEST_F(KbzThreads, EndWhileEverythingIsUnderWay) {
    // A fixed seed repeats the same draws, though the timing of the threads still varies.
    std::mt19937 random(1);
    const char* const wanted = getenv("KBZ_THREADS_ROUNDS");
    // Text that is not a number reads as 0, and then no round is run.
    const int rounds = wanted != nullptr ? atoi(wanted) : 8;
    for (int round = 0; round < rounds; round++) {
        // Rounds alternate between channels that survive a break and channels that don't, four of
        // each by default.
        const uint32_t flags = round % 2 == 0 ? KBZ_TRANSPORT_BE_CHANNEL_RESYNC : 0u;
        End agent(flags | KBZ_TRANSPORT_BE_AGENT_SIDE);
        End client(flags);
        std::atomic<bool> stop = false;
        std::vector<std::thread> senders;
        for (End* const end : {&agent, &client}) {
            // The seed is drawn here, on the main thread, because the generator must not be shared
            // between threads.
            senders.emplace_back([&stop, end, seed = random()] {
                std::mt19937 own(seed);
                while (!stop) {
                    end->Use(&own);
                    std::this_thread::sleep_for(std::chrono::microseconds(50));
                }
            });
        }
        Descriptor line;  // the client's end, to break it
        const auto numReceived = [&] { return agent.numReceived + client.numReceived; };
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        // At least 200 steps, and on until 100 messages have come, with the deadline as the way
        // out if none do.
        for (int step = 0; step < 200 || numReceived() < 100; step++) {
            if (std::chrono::steady_clock::now() > end) {
                ADD_FAILURE() << "only " << numReceived() << " messages came";
                break;
            }
            // Waits for both ends, since one may notice the break later than the other.
            if (agent.needsSocket && client.needsSocket) {
                int fds[2];
                ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
                // The client's socket owns fds[1]. The duplicate refers to the same connection, so
                // a shutdown through it breaks the line without closing a descriptor the client
                // still uses.
                line = Descriptor(dup(fds[1]));
                agent.AddFd(fds[0]);
                client.AddFd(fds[1]);
            } else if (random() % 60 == 0) {
                shutdown(line.Get(), SHUT_RDWR);
            }
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1000);
        }
        // The instances end while the senders are still calling Use. Stopping them first would
        // leave the hardest case untested, and joining them must come before the two ends are
        // destroyed.
        client.Finish();
        agent.Finish();
        stop = true;
        for (std::thread& sender : senders) {
            sender.join();
        }
    }
}

}  // namespace
