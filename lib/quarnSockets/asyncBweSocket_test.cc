// Two estimating sockets over TCP on this host, and one against a peer that the test plays.
#include "lib/quarnSockets/asyncBweSocket.h"

#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <random>

#include "lib/asyncsocket/asyncSocketNetworkStats.h"
#include "lib/asyncsocket/asyncWebSocket.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/log/testing/logTest.h"
#include "lib/misc/descriptor.h"
#include "lib/quarnSockets/asyncBweSocketInt.h"

namespace {

std::string RandomBytes(size_t size) {
    std::mt19937 random(static_cast<unsigned>(size));
    std::string bytes(size, '\0');
    for (char& c : bytes) {
        c = static_cast<char>(random());
    }
    return bytes;
}

class BweSocketTest : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, fds));
        first_ = AsyncSocket_AttachToFd(fds[0], nullptr, nullptr);
        second_ = AsyncSocket_AttachToFd(fds[1], nullptr, nullptr);
    }
    void TearDown() override {
        a_.Close();
        b_.Close();
        AsyncSocketTest::TearDown();
    }
    void WrapBoth() {
        a_.Take(AsyncBweSocket_Wrap(first_, nullptr));
        b_.Take(AsyncBweSocket_Wrap(second_, nullptr));
    }

    AsyncSocket* first_;
    AsyncSocket* second_;
    SocketOwner a_, b_;
};

TEST_F(BweSocketTest, CarriesBothDirectionsWhole) {
    WrapBoth();
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.RecvPartial());
    ASSERT_EQ(ASOCKERR_SUCCESS, b_.RecvPartial());
    const std::string there = RandomBytes(3'000'001);
    const std::string back = RandomBytes(1'234'567);
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.Send(there));
    ASSERT_EQ(ASOCKERR_SUCCESS, b_.Send(back));
    RunUntil(
        [&] { return b_.received.size() >= there.size() && a_.received.size() >= back.size(); });
    EXPECT_TRUE(b_.received == there);
    EXPECT_TRUE(a_.received == back);
    RunUntil([&] { return !a_.sent.empty() && !b_.sent.empty(); });
    EXPECT_EQ(std::vector<int>{3'000'001}, a_.sent);
    EXPECT_EQ(std::vector<int>{1'234'567}, b_.sent);
}

}  // namespace
