// Two processes, ten channels, and a bad line between them: a third process passes the bytes on
// late and cuts the connection again and again, with whatever was on its way. Every message must
// arrive once, whole and in order. KBZ_CUTS_SECONDS makes it longer than the usual few seconds.
#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <random>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/kbzlib/testing/kbzPeer.h"
#include "lib/misc/descriptor.h"

namespace {

constexpr int kChannels = 10;
constexpr int kMessagesPerSecond = 10;  // on each channel, in each direction

using Clock = std::chrono::steady_clock;

// Both processes derive the number of messages from this, and the fork gives them the same
// environment, so they agree. Unset means 4; a text that is not a number gives 0 from atoi, which
// is raised to 1.
int Seconds() {
    const char* const value = getenv("KBZ_CUTS_SECONDS");
    return value != nullptr ? std::max(atoi(value), 1) : 4;
}

sockaddr_in Loopback(uint16_t port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

// Port 0 lets the kernel choose a free port, which getsockname then reads back. The test calls
// this before it forks, so a connect that comes before the other process accepts waits in the
// backlog.
Descriptor ListenTcp(uint16_t* port) {
    Descriptor fd(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = Loopback(0);
    socklen_t length = sizeof address;
    auto* const raw = reinterpret_cast<sockaddr*>(&address);
    if (bind(fd.Get(), raw, length) != 0 || listen(fd.Get(), 8) != 0 ||
        getsockname(fd.Get(), raw, &length) != 0) {
        abort();
    }
    *port = ntohs(address.sin_port);
    return fd;
}

Descriptor ConnectTcp(uint16_t port) {
    Descriptor fd(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in address = Loopback(port);
    if (connect(fd.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        fd.Reset();
    }
    return fd;
}

// ---- The line --------------------------------------------------------------------------------

struct Piece {
    Clock::time_point due;
    std::vector<char> bytes;
};

// Passes bytes on for a while, then breaks the connection without a warning.
void Pass(const Descriptor (&ends)[2], std::chrono::milliseconds life, std::mt19937* random) {
    // Index i holds what was read from ends[i] and is still to be written to ends[1 - i]. What is
    // left here on return is lost, which is the point of the cut.
    std::deque<Piece> underway[2];
    const auto end = Clock::now() + life;
    bool ended[2] = {};  // an end has closed: what it sent before still arrives
    while (Clock::now() < end) {
        if ((ended[0] && underway[0].empty()) || (ended[1] && underway[1].empty())) {
            return;
        }
        pollfd fds[2] = {{ends[0].Get(), POLLIN, 0}, {ends[1].Get(), POLLIN, 0}};
        // The wait is at most 1 ms, because a piece can fall due, or the life run out, while
        // neither socket has news.
        poll(fds, 2, 1);
        for (int from = 0; from < 2; from++) {
            // Any event counts, a hang-up too, so that recv gets to report the close. At 100
            // pieces reading stops, and the unread bytes stay in the kernel and slow the sender
            // down.
            if (fds[from].revents != 0 && !ended[from] && underway[from].size() < 100) {
                std::vector<char> bytes(1 + (*random)() % 60000);
                const ssize_t got =
                    recv(ends[from].Get(), bytes.data(), bytes.size(), MSG_DONTWAIT);
                if (got <= 0) {
                    ended[from] = true;
                    continue;
                }
                bytes.resize(static_cast<size_t>(got));
                auto due = Clock::now() + std::chrono::milliseconds((*random)() % 8);
                // A random delay of 0 to 7 ms could let a piece overtake the one before. If the
                // last is due at 7 ms and the new one draws 2, it gets 7 as well.
                if (!underway[from].empty()) {
                    due = std::max(due, underway[from].back().due);
                }
                underway[from].push_back({due, std::move(bytes)});
            }
            while (!underway[from].empty() && underway[from].front().due <= Clock::now()) {
                std::vector<char>& bytes = underway[from].front().bytes;
                const ssize_t put = send(ends[1 - from].Get(), bytes.data(), bytes.size(),
                                         MSG_DONTWAIT | MSG_NOSIGNAL);
                if (put < 0) {
                    break;  // no room yet, or the end of this connection
                }
                // A short write keeps the unsent rest at the front, so the order holds and the
                // next turn goes on from there.
                bytes.erase(bytes.begin(), bytes.begin() + put);
                if (!bytes.empty()) {
                    break;
                }
                underway[from].pop_front();
            }
        }
    }
}

[[noreturn]] void RunLine(const Descriptor& listener, uint16_t agentPort) {
    std::mt19937 random(42);
    for (;;) {
        // A braced list is evaluated from left to right, so the line waits for the client first
        // and then connects to the agent: one agent connection for one client connection.
        const Descriptor ends[2] = {Descriptor(accept(listener.Get(), nullptr, nullptr)),
                                    ConnectTcp(agentPort)};
        // Lives run from 20 to 619 ms. The fixed seed repeats the draws, though not the timing of
        // the sockets.
        Pass(ends, std::chrono::milliseconds(20 + random() % 600), &random);
        for (const Descriptor& end : ends) {
            const linger now = {.l_onoff = 1, .l_linger = 0};  // a reset, as of a lost host
            setsockopt(end.Get(), SOL_SOCKET, SO_LINGER, &now, sizeof now);
        }
    }
}

// ---- The ends --------------------------------------------------------------------------------

class Loop {
  public:
    Loop() {
        SSL_Init(nullptr, nullptr, nullptr);  // ignores broken pipes
        PollDefault_Init();
    }
    ~Loop() { Poll_Exit(); }
    template <typename Condition>
    static bool RunUntil(Condition condition, int seconds) {
        const auto end = Clock::now() + std::chrono::seconds(seconds);
        // The condition is tested before the clock, so one that comes true at the last moment
        // still counts. Conditions here also do work, such as pumping and reconnecting, so they
        // must bear being called many times.
        while (!condition()) {
            if (Clock::now() > end) {
                return false;
            }
            Poll_LoopTimeout(false, nullptr, PollClassMain, 5000);
        }
        return true;
    }
};

// Sends at an even pace, and says when all has arrived.
bool Exchange(KbzPeer* peer, int seconds) {
    const int messages = seconds * kMessagesPerSecond;
    const auto start = Clock::now();
    return Loop::RunUntil(
        [&] {
            const auto ms =
                std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
            // The first argument is the total due since the start, not a step: after 250 ms it is
            // 2, after 4000 ms 40, and min holds it there for a run of 4 seconds.
            peer->Pump(std::min(messages, static_cast<int>(ms * kMessagesPerSecond / 1000)), 8);
            // An error ends the wait with true as well, so the caller has to look at error itself.
            return peer->error != 0 ||
                   (peer->channels.size() == kChannels && peer->AllReceived(messages));
        },
        seconds + 60);
}

// A failed expectation in a forked child would not reach the test's result, so the agent reports
// through stderr and its exit code: 0 for success, 1 for a failed check, 2 if the listener can't
// be watched.
int RunAgent(const Descriptor& listener) {
    Loop loop;
    KbzPeer agent("agent", KBZ_TRANSPORT_BE_AGENT_SIDE | KBZ_TRANSPORT_BE_CHANNEL_RESYNC);
    agent.longest = 9000;
    agent.Start();
    struct Context {
        KbzPeer* agent;
        int fd;
    } context = {&agent, listener.Get()};
    // Captures nothing, so that it converts to a plain function pointer; what it needs comes
    // through data. That context lives on the stack, hence the removal of the callback before the
    // function returns.
    const auto accepted = [](void* data) {
        const auto* const to = static_cast<Context*>(data);
        const int fd = accept4(to->fd, nullptr, nullptr, SOCK_NONBLOCK);
        if (fd >= 0 && to->agent->session != nullptr && to->agent->AddFd(fd) != KBZ_SUCCESS) {
            fprintf(stderr, "agent: the session takes no socket\n");
        }
    };
    if (Poll_Callback(PollMaskMain, PollFlagRead | PollFlagPeriodic, accepted, &context, PollDevice,
                      listener.Get(), nullptr) != PollSuccess) {
        return 2;
    }
    const bool all = Exchange(&agent, Seconds());
    const bool closed = Loop::RunUntil([&] { return agent.closeReason >= 0; }, 30);
    Poll_CallbackRemove(PollMaskMain, PollFlagRead | PollFlagPeriodic, accepted, &context,
                        PollDevice);
    if (!all || !closed || agent.Faults() != 0 || agent.error != 0) {
        fprintf(stderr, "agent: all %d, closed %d, faults %d, error %d\n", all, closed,
                agent.Faults(), agent.error);
        for (const auto& [name, channel] : agent.channels) {
            fprintf(stderr, "  %s sent %d, received %d\n", name.c_str(), channel->sent,
                    channel->received);
        }
        return 1;
    }
    return 0;
}

TEST(KbzCuts, EveryMessageArrivesOnceAndInOrder) {
    uint16_t agentPort;
    uint16_t linePort;
    Descriptor agentListener = ListenTcp(&agentPort);
    Descriptor lineListener = ListenTcp(&linePort);
    const pid_t agent = fork();
    if (agent == 0) {
        _exit(RunAgent(agentListener));
    }
    const pid_t line = fork();
    if (line == 0) {
        RunLine(lineListener, agentPort);
    }
    agentListener.Reset();
    lineListener.Reset();

    int connections = 0;
    {
        Loop loop;
        KbzPeer client("client", KBZ_TRANSPORT_BE_CHANNEL_RESYNC);
        client.longest = 9000;
        client.Start();
        // Equal numbers mean that all connections so far have reported their loss. With 3 made and
        // 2 lost the third is still in use; once it fails as well, the fourth is made.
        const auto reconnect = [&] {
            if (connections == client.socketErrors && client.session != nullptr) {
                Descriptor fd = ConnectTcp(linePort);
                ASSERT_GE(fd.Get(), 0);
                ASSERT_EQ(KBZ_SUCCESS, client.AddFd(fd.Take()));
                connections++;
            }
        };
        EXPECT_TRUE(Loop::RunUntil(
            [&] {
                reconnect();
                return client.connection != nullptr;
            },
            30));
        for (int i = 0; i < kChannels; i++) {
            client.Open("test" + std::to_string(i), static_cast<uint32_t>(10 + i * 10));
        }
        const int messages = Seconds() * kMessagesPerSecond;
        const auto start = Clock::now();
        EXPECT_TRUE(Loop::RunUntil(
            [&] {
                reconnect();
                const auto ms =
                    std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start)
                        .count();
                client.Pump(std::min(messages, static_cast<int>(ms * kMessagesPerSecond / 1000)),
                            8);
                return client.error != 0 || client.AllReceived(messages);
            },
            Seconds() + 60));
        EXPECT_EQ(0, client.error);
        EXPECT_EQ(0, client.Faults());
        // Proves that the line did cut: a connection lives at most 619 ms, so a run of 4 seconds
        // should need 6 or more.
        EXPECT_GT(connections, Seconds());
        if (client.session != nullptr) {
            EXPECT_EQ(KBZ_SUCCESS, KBZLIB_CloseSession(client.session, {}));
        }
        // The line goes on cutting while the session closes, so the client must keep reconnecting
        // for the close to get through.
        EXPECT_TRUE(Loop::RunUntil(
            [&] {
                reconnect();
                return client.closeReason >= 0;
            },
            30));
        for (const auto& [name, channel] : client.channels) {
            EXPECT_EQ(messages, channel->received) << name;
        }
    }
    int status;
    EXPECT_EQ(agent, waitpid(agent, &status, 0));
    // A status of 0 stands for a normal exit with code 0; a crash or another code gives something
    // else.
    EXPECT_EQ(0, status);
    kill(line, SIGKILL);
    waitpid(line, nullptr, 0);
    printf("%d connections\n", connections);
}

}  // namespace
