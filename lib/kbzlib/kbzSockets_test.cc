// Several sockets of a session: which one carries the data, and what happens when one falls silent.
// Time is paused until the test moves it.
#include <fcntl.h>
#include <sys/socket.h>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzTransportSwitch.h"
#include "lib/kbzlib/testing/kbzPeer.h"

namespace {

// In microseconds. It only grows and carries on from one test to the next, so due times are
// absolute points on this one clock.
uint64_t nowUs = 1'000'000'000;

struct Timer {
    KbzPollFn fn;
    void* clientData;
    uint64_t dueUs;
    uint64_t periodUs;  // 0 for a one-shot
};
// Both ends of a session share this list. Their entries are told apart by function and client data
// only.
std::vector<Timer> timers;

constexpr KbzPollHooks kHooks = {
    .callback = [](KbzPollFn fn, void* clientData, bool periodic, uint64_t delayUs) -> int {
        timers.push_back({fn, clientData, nowUs + delayUs, periodic ? delayUs : 0});
        return 0;
    },
    .remove = [](KbzPollFn fn, void* clientData, bool) -> int {
        // Erasing yields the number of entries removed, so the result is 0 when something matched
        // and 1 when nothing did. The periodic flag is ignored: timers of both sorts go.
        return std::erase_if(timers, [&](const Timer& timer) {
                   return timer.fn == fn && timer.clientData == clientData;
               }) == 0;
    },
};

}  // namespace

// The clock of the library, and of the poll loop that serves the sockets.
uint64_t Hostinfo_MonotonicTimeNS() { return nowUs * 1000; }

namespace {

class KbzSockets : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        // Entries left by an earlier test could still point to peers that no longer exist.
        timers.clear();
    }
    // Lets both ends talk, within the same moment.
    static void Talk() {
        // One turn is not enough, since what a timer sends is read by the other end only at a
        // later poll. The polls don't wait.
        for (int turns = 0; turns < 50; turns++) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
            for (;;) {
                // The search starts anew after each call, because a callback may add or remove
                // timers and so invalidate the iterator.
                const auto due = std::ranges::find_if(
                    timers, [](const Timer& timer) { return timer.dueUs <= nowUs; });
                if (due == timers.end()) {
                    break;
                }
                // A copy, as the entry may be erased or moved before its function is called.
                const Timer timer = *due;
                if (timer.periodUs != 0) {
                    // Counted from the due time and not from now, so the period doesn't drift, and
                    // an overdue timer runs once for each period missed.
                    due->dueUs += timer.periodUs;
                } else {
                    // Removed before the call, so that the callback can register the same timer
                    // again without losing it here.
                    timers.erase(due);
                }
                timer.fn(timer.clientData);
            }
        }
    }
    static void Advance(uint64_t us) {
        for (const uint64_t end = nowUs + us; nowUs < end;) {
            // Steps of at most 100 ms: 250,000 us become 100,000, 100,000 and 50,000, with a talk
            // after each. One big jump would let timers expire before the other end had a chance
            // to answer.
            nowUs += std::min<uint64_t>(end - nowUs, 100'000);
            Talk();
        }
    }
    static void Connect(KbzPeer* agent, KbzPeer* client, bool isControl) {
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
        EXPECT_EQ(KBZ_SUCCESS, agent->AddFd(fds[0], isControl));
        EXPECT_EQ(KBZ_SUCCESS, client->AddFd(fds[1], isControl));
        Talk();
    }
    static bool OnTcp(const KbzPeer& peer) { return KbzIsActiveAsockBackendTCP(peer.session); }
};

TEST_F(KbzSockets, ConcurrentTransportsSwitchWithoutLosingAnything) {
    constexpr uint32_t kFlags = KBZ_TRANSPORT_BE_CONCURRENT | KBZ_TRANSPORT_BE_CHANNEL_RESYNC;
    KbzPeer agent("agent", KBZ_TRANSPORT_BE_AGENT_SIDE | kFlags, 0, kHooks);
    KbzPeer client("client", kFlags, 0, kHooks);
    ASSERT_EQ(KBZ_SUCCESS,
              KBZLIB_SetTransportSwitchPolicy(agent.session, {.switchPollPeriodMS = 200,
                                                              .isSwitchingAlwaysEnabled = true,
                                                              .switchCountMax = 3}));
    // The policy can be set only once, even before the session starts.
    EXPECT_EQ(KBZ_INVALID_STATE, KBZLIB_SetTransportSwitchPolicy(agent.session, {}));
    agent.Start();
    client.Start();
    Connect(&agent, &client, true);
    Connect(&agent, &client, false);
    ASSERT_NE(nullptr, client.connection);
    for (int i = 0; i < 4; i++) {
        client.Open("test" + std::to_string(i));
    }
    Talk();
    int switches = 0;
    bool onTcp = OnTcp(client);
    int messages = 0;
    for (int step = 0; step < 80; step++) {
        // A running total: 3 more each step, 240 after 80 steps. The same figure is what both ends
        // must have received at the end.
        messages += 3;
        agent.Pump(messages, 50);
        client.Pump(messages, 50);
        Advance(100'000);
        // The exchange stores the present state and returns that of the step before, so a change
        // adds 1.
        switches += OnTcp(client) != std::exchange(onTcp, OnTcp(client));
    }
    // No new messages here, only time for those still under way to arrive.
    Advance(3'000'000);
    EXPECT_TRUE(agent.AllReceived(messages));
    EXPECT_TRUE(client.AllReceived(messages));
    EXPECT_EQ(0, agent.Faults() + client.Faults());
    EXPECT_EQ(4, switches);  // one forced, and three by the policy, which the agent has told
    EXPECT_GT(client.session->sockets.sentBytes[static_cast<size_t>(KbzTransportKind::TCP)], 0u);
    EXPECT_GT(client.session->sockets.sentBytes[static_cast<size_t>(KbzTransportKind::RIDO)], 0u);

    // No third one.
    int fds[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
    EXPECT_NE(KBZ_SUCCESS, agent.AddFd(fds[0], false));
    // This end was given to no peer, so the test closes it.
    close(fds[1]);
}

TEST_F(KbzSockets, SilenceEndsASocketAndANewOneGoesOn) {
    KbzPeer agent("agent", KBZ_TRANSPORT_BE_AGENT_SIDE | KBZ_TRANSPORT_BE_CHANNEL_RESYNC, 0,
                  kHooks);
    KbzPeer client("client", KBZ_TRANSPORT_BE_CHANNEL_RESYNC, 0, kHooks);
    agent.Start();
    client.Start();
    // Two pairs with the test in between: the agent holds to[0], the client from[0], and the test
    // carries bytes between to[1] and from[1]. Nothing crosses unless it does, which is how the
    // line can fall silent without being closed.
    int to[2];
    int from[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, to));
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, from));
    agent.AddFd(to[0]);
    client.AddFd(from[0]);
    const auto pass = [&] {
        for (int turns = 0; turns < 10; turns++) {
            Talk();
            char buffer[65536];
            for (const auto& [in, out] : {std::pair(to[1], from[1]), std::pair(from[1], to[1])}) {
                // The sockets don't block, so an idle direction returns -1 and is skipped.
                const ssize_t got = recv(in, buffer, sizeof buffer, 0);
                if (got > 0) {
                    ASSERT_EQ(got, send(out, buffer, static_cast<size_t>(got), 0));
                }
            }
        }
    };
    pass();
    ASSERT_NE(nullptr, client.connection);
    KbzPeer::Channel* const channel = client.Open("test");
    pass();
    ASSERT_NE(nullptr, channel->handle);

    // A minute without a program's word is no silence: the ends ask each other how far they are.
    for (int seconds = 0; seconds < 60; seconds++) {
        // Sixty seconds are more than the 46 after which silence ends a socket below, so without
        // that exchange the errors would show up here.
        Advance(1'000'000);
        pass();
    }
    EXPECT_EQ(0, agent.socketErrors + client.socketErrors);
    // From now on the line swallows everything.
    client.Pump(5, 5);
    // Advance without pass: both ends go on writing, but nobody forwards it. The limit lies
    // between 39 and 46 seconds.
    Advance(39'000'000);
    EXPECT_EQ(0, client.socketErrors);
    Advance(7'000'000);
    EXPECT_EQ(1, client.socketErrors);
    EXPECT_EQ(1, agent.socketErrors);
    // A direct pair this time, so Talk alone is enough to carry the data.
    Connect(&agent, &client, true);
    Advance(1'000'000);
    // The five messages went into the dead line. That exactly five arrive shows they were sent
    // again on the new socket, and none twice.
    EXPECT_EQ(5, agent.channels["test"]->received);
    EXPECT_EQ(0, agent.Faults());
    close(to[1]);
    close(from[1]);
}

TEST(KbzTransportSwitch, DecidesByTheActiveTransport) {
    const KbzSwitchPolicyValues policy = {
        .beatToTcpBwKbps = 8000,
        .beatToTcpPktLossPercentage = 1,
        .beatToTcpRttMS = 50,
        .beatToTcpRttVarPercentage = 30,
        .tcpToBeatBwKbps = 800,
        .tcpToBeatRttVarPercentage = 80,
        .tcpToBeatRttMS = 200,
        .beatToTcpThreshold = 3,
        .tcpToBeatThreshold = 1,
    };
    // The samples sit right on the limits, which therefore count as reached: 1,000,000 bytes a
    // second are 8000 kbps, 0.05 s are 50 ms, and a variation of 0.01 on 0.05 is 20 percent, under
    // the 30 allowed.
    constexpr KbzNetworkStats kGood = {1'000'000, 0.05, 0.01, 1, 0, 0};
    constexpr KbzNetworkStats kSlow = {999'999, 0.05, 0.01, 1, 0, 0};
    // 100,000 bytes a second are 800 kbps and 0.2 s are 200 ms, both at the limits for leaving
    // TCP.
    constexpr KbzNetworkStats kPoor = {100'000, 0.2, 0.01, 0, 0, 0};
    // 0.08 on 0.1 is 80 percent, enough by itself to leave TCP, unless the figures were measured
    // here. The next one has 150 percent and is disbelieved.
    constexpr KbzNetworkStats kUnsteady = {1'000'000, 0.1, 0.08, 0, 0, 0};
    constexpr KbzNetworkStats kWild = {1'000'000, 0.1, 0.15, 0, 0, 0};
    const struct {
        const char* what;
        bool onTcp;
        bool measuredHere;
        std::vector<KbzNetworkStats> polls;
        bool switched;  // at the last one
    } cases[] = {
        {"good three times", false, false, {kGood, kGood, kGood}, true},
        {"good twice", false, false, {kGood, kGood}, false},
        {"interrupted", false, false, {kGood, kGood, kSlow, kGood}, false},
        {"poor", true, false, {kPoor}, true},
        {"poor, measured here", true, true, {kPoor}, true},
        {"good enough", true, false, {kGood}, false},
        {"unsteady", true, false, {kUnsteady}, true},
        {"unsteady, measured here", true, true, {kUnsteady}, false},
        {"beyond belief", true, false, {kWild}, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // A new session for each case, since the count towards the threshold lasts between polls.
        // In "interrupted" the slow poll resets it, so the last good one is the first of three
        // again.
        KbzSession session;
        if (c.onTcp) {
            session.sockets.backends.push_back(
                KbzRef<KbzAsockBackend>::Adopt(new KbzAsockBackend, KbzRefTag::Creation));
            session.sockets.activeIndex = 0;
        }
        ASSERT_TRUE(KbzDataTransportSwitch_SetTransportSwitchPolicy(&session, policy));
        // Needs the policy set above, which creates the object behind this pointer.
        session.sockets.switchPolicy->isKbzBweUsedForTcp = c.measuredHere;
        bool switched = false;
        for (const KbzNetworkStats& stats : c.polls) {
            // Checked before each further poll: a switch earlier than the last one is a failure
            // too.
            EXPECT_FALSE(switched);
            switched = KbzDataTransportSwitchNeeded(&session, stats);
        }
        EXPECT_EQ(c.switched, switched);
    }
}

}  // namespace
