// Two ends of a session over real sockets, in one process.
#include "lib/kbzlib/kbzLib.h"

#include <sys/socket.h>

#include <algorithm>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/testing/kbzPeer.h"
#include "lib/quarnSockets/asyncBweSocket.h"

namespace {

// The parameter holds transport flags, which the TEST_P case adds to those of both peers. A TEST_F
// case on this fixture has no parameter and must not call GetParam.
class KbzLib : public AsyncSocketTest, public testing::WithParamInterface<uint32_t> {
  protected:
    // A failed ASSERT in here leaves only this helper; the calling test goes on.
    void Connect(KbzPeer* agent, KbzPeer* client) {
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
        EXPECT_EQ(KBZ_SUCCESS, agent->AddFd(fds[0]));
        EXPECT_EQ(KBZ_SUCCESS, client->AddFd(fds[1]));
    }
    // Both peers start before they get a socket. A test may open channels once this returns, as
    // each side has its connection by then.
    void Establish(KbzPeer* agent, KbzPeer* client) {
        agent->Start();
        client->Start();
        Connect(agent, client);
        RunUntil([&] { return agent->connection != nullptr && client->connection != nullptr; });
    }
};

TEST_P(KbzLib, CarriesTenChannelsBothWays) {
    KbzPeer agent("agent", KBZ_TRANSPORT_BE_AGENT_SIDE | GetParam());
    KbzPeer client("client", GetParam());
    Establish(&agent, &client);
    // The agent opens the even names and the client the odd ones, so channels are set up from both
    // directions. The second argument runs 1, 51, 101 and so on to 451.
    for (int i = 0; i < 10; i++) {
        KbzPeer& opener = i % 2 == 0 ? agent : client;
        opener.Open("test" + std::to_string(i), static_cast<uint32_t>(1 + i * 50));
    }
    // The condition also drives the traffic, so it runs many times. Its 40 is a total for each
    // channel, not an increment. The channel counts come first, so AllReceived is asked only once
    // both sides have all ten.
    RunUntil([&] {
        agent.Pump(40, 4);
        client.Pump(40, 4);
        return agent.channels.size() == 10 && client.channels.size() == 10 &&
               agent.AllReceived(40) && client.AllReceived(40);
    });
    EXPECT_EQ(0, agent.Faults());
    EXPECT_EQ(0, client.Faults());

    KbzDebugDumpInstance(agent.instance);

    // What was sent before a close arrives, and both ends hear of it.
    KbzPeer::Channel* const closing = agent.channels["test3"].get();
    // This raises the total from 40 to 50 on the agent's side only. The close follows with no wait
    // between, so the last messages may still be on their way.
    agent.Pump(50, 10);
    EXPECT_EQ(KBZ_SUCCESS, KBZLIB_CloseChannel(closing->handle, KBZ_CHANNEL_CLOSE_NORMAL));
    // A close reason is negative until the close has been reported.
    RunUntil([&] { return closing->closeReason >= 0; });
    EXPECT_EQ(KBZ_CHANNEL_CLOSE_NORMAL, static_cast<uint32_t>(closing->closeReason));
    EXPECT_EQ(50, client.channels["test3"]->received);
    EXPECT_EQ(0, client.channels["test3"]->closeReason);

    // The same for the session.
    EXPECT_EQ(KBZ_SUCCESS, KBZLIB_CloseSession(agent.session, {}));
    RunUntil([&] { return agent.closeReason >= 0 && client.closeReason >= 0; });
    EXPECT_EQ(KbzSessionCloseNormal, static_cast<uint32_t>(client.closeReason));
    EXPECT_EQ(1, client.disconnects);
    // The nine other channels got their last ten messages from the same Pump, and end with the
    // session instead of by their own close.
    for (const auto& [name, channel] : client.channels) {
        EXPECT_EQ(50, channel->received) << name;
        EXPECT_EQ(name == "test3" ? KBZ_CHANNEL_CLOSE_NORMAL : KBZ_CHANNEL_CLOSE_SESSION_ENDED,
                  static_cast<uint32_t>(channel->closeReason))
            << name;
    }
    EXPECT_EQ(0, client.Faults());
}
INSTANTIATE_TEST_SUITE_P(WithAndWithoutResync, KbzLib,
                         testing::Values(0, KBZ_TRANSPORT_BE_CHANNEL_RESYNC));

// The scheduler then follows what the socket says of its line.
TEST_F(KbzLib, FollowsASocketThatMeasuresItself) {
    // Both sockets are wrapped, so that each end has one that measures bandwidth.
    KbzPeer agent("agent", KBZ_TRANSPORT_BE_AGENT_SIDE);
    KbzPeer client("client", 0);
    agent.Start();
    client.Start();
    int fds[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
    const auto wrap = [](AsyncSocket* asock) { return AsyncBweSocket_Wrap(asock, nullptr); };
    EXPECT_EQ(KBZ_SUCCESS, agent.AddFd(fds[0], true, wrap));
    EXPECT_EQ(KBZ_SUCCESS, client.AddFd(fds[1], true, wrap));
    // Waiting for the client is enough here, because only the client opens channels.
    RunUntil([&] { return client.connection != nullptr; });
    client.Open("test1", 1);
    client.Open("test2", 1000);
    RunUntil([&] {
        agent.Pump(200, 10);
        client.Pump(200, 10);
        return agent.AllReceived(200) && client.AllReceived(200);
    });
    EXPECT_EQ(0, agent.Faults() + client.Faults());
    KbzNetworkStats stats;
    EXPECT_EQ(KBZ_SUCCESS, KbzMultiAsockBackendGetNwStats(client.session, &stats));
    EXPECT_GT(stats.bandwidthBytesPerSecond, 0);
    // The estimate above is positive though the session has no detector of its own, so it must
    // come from the socket.
    EXPECT_EQ(nullptr, client.session->detection.bwd);

    // The line breaks, and another one takes its place.
    shutdown(fds[0], SHUT_RDWR);
    // Shutting down one end in both directions also ends the stream for its partner, so each side
    // counts one error.
    RunUntil([&] { return agent.socketErrors == 1 && client.socketErrors == 1; });
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
    // The peers are not started again: the same session and channels go on over the new pair.
    EXPECT_EQ(KBZ_SUCCESS, agent.AddFd(fds[0], true, wrap));
    EXPECT_EQ(KBZ_SUCCESS, client.AddFd(fds[1], true, wrap));
    RunUntil([&] {
        // The total includes the 200 from before the break, so ten more messages on each channel
        // must cross the new line.
        agent.Pump(210, 10);
        client.Pump(210, 10);
        return agent.AllReceived(210) && client.AllReceived(210);
    });
    EXPECT_EQ(0, agent.Faults() + client.Faults());
}

}  // namespace
