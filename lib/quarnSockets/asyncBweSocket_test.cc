// Estimating sockets: two of them over real streams, and one over a transport that the test plays.
#include "lib/quarnSockets/asyncBweSocket.h"

#include <sys/socket.h>

#include <random>
#include <thread>

#include "lib/asyncsocket/asyncSocketNetworkStats.h"
#include "lib/asyncsocket/asyncWebSocket.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/file/skippedSleep.h"
#include "lib/lock/userLock.h"
#include "lib/quarnSockets/testing/fakeTransport.h"

namespace {

std::string RandomBytes(size_t size) {
    std::mt19937 random(static_cast<unsigned>(size));
    std::string bytes(size, '\0');
    for (char& c : bytes) {
        c = static_cast<char>(random());
    }
    return bytes;
}

// A word on the wire.
std::string Word(uint16_t word) { return {static_cast<char>(word >> 8), static_cast<char>(word)}; }

// ---- Two sockets -----------------------------------------------------------------------------

class BwePairTest : public AsyncSocketTest {
  protected:
    void TearDown() override {
        a_.Close();
        b_.Close();
        AsyncSocketTest::TearDown();
    }
    void Wrap(AsyncSocket* first, AsyncSocket* second) {
        a_.Take(AsyncBweSocket_Wrap(first, nullptr));
        b_.Take(AsyncBweSocket_Wrap(second, nullptr));
    }
    void WrapStreams(const AsyncSocketPollParams* poll = nullptr) {
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, fds));
        Wrap(AsyncSocket_AttachToFd(fds[0], poll, nullptr),
             AsyncSocket_AttachToFd(fds[1], poll, nullptr));
    }
    void ExchangeData() {
        const std::string there = RandomBytes(3'000'001);
        const std::string back = RandomBytes(1'234'567);
        ASSERT_EQ(ASOCKERR_SUCCESS, a_.Send(there));  // its first part before anybody receives
        ASSERT_EQ(ASOCKERR_SUCCESS, a_.RecvPartial());
        ASSERT_EQ(ASOCKERR_SUCCESS, b_.RecvPartial());
        ASSERT_EQ(ASOCKERR_SUCCESS, b_.Send(back));
        RunUntil([&] {
            return b_.received.size() >= there.size() && a_.received.size() >= back.size() &&
                   !a_.sent.empty() && !b_.sent.empty();
        });
        EXPECT_TRUE(b_.received == there);
        EXPECT_TRUE(a_.received == back);
        EXPECT_EQ(std::vector<int>{3'000'001}, a_.sent);
        EXPECT_EQ(std::vector<int>{1'234'567}, b_.sent);
    }

    SocketOwner a_, b_;
};

TEST_F(BwePairTest, CarriesBothDirectionsOverAStream) {
    WrapStreams();
    ExchangeData();
    AsyncSocketNetworkStats stats;
    ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_GetNetworkStats(a_.asock, &stats));
    EXPECT_GT(stats.bandwidthDelayBytes, 0u);
    EXPECT_EQ(0u, stats.queuedBytes);
}

TEST_F(BwePairTest, CarriesBothDirectionsOverAWebSocket) {
    static AsyncSocket* accepted;
    static bool connected;
    accepted = nullptr;
    connected = false;
    const auto accept = [](AsyncSocket* asock, void*) { accepted = asock; };
    const auto connect = [](AsyncSocket*, void*) { connected = true; };
    AsyncSocketError error;
    AsyncSocket* listener = AsyncSocket_ListenWebSocket("localhost", 0, false, {}, accept, nullptr,
                                                        nullptr, nullptr, &error);
    ASSERT_NE(nullptr, listener) << AsyncSocket_Err2String(error);
    const std::string url = "ws://localhost:" + std::to_string(AsyncSocket_GetPort(listener)) + "/";
    AsyncSocket* client = AsyncSocket_ConnectWebSocket(url.c_str(), nullptr, nullptr, nullptr, {},
                                                       connect, nullptr, nullptr, &error);
    ASSERT_NE(nullptr, client) << AsyncSocket_Err2String(error);
    RunUntil([&] { return accepted != nullptr && connected; });
    Wrap(client, accepted);
    EXPECT_EQ("binary", AsyncSocket_GetWebSocketProtocol(a_.asock));
    ExchangeData();
    AsyncSocket_Close(listener);
}

TEST_F(BwePairTest, HoldsThePeerBackWhileTheOwnerDoesNotReceive) {
    WrapStreams();
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.RecvPartial());
    const std::string data = RandomBytes(20'000'000);
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.Send(data));
    ASSERT_EQ(ASOCKERR_SUCCESS, b_.Recv(10));
    while (b_.received.size() < data.size()) {
        const size_t before = b_.received.size();
        RunUntil([&] { return b_.received.size() > before; });
        // Takes the receive back, with what is in it, and asks for another piece a little later.
        int part = 0;
        ASSERT_EQ(ASOCKERR_SUCCESS,
                  AsyncSocket_CancelRecvEx(b_.asock, &part, nullptr, nullptr, true));
        b_.received.append(b_.buffer, static_cast<size_t>(part));
        const size_t taken = b_.received.size();
        RunPasses(2);
        ASSERT_EQ(taken, b_.received.size());
        if (taken < data.size()) {
            ASSERT_EQ(ASOCKERR_SUCCESS,
                      b_.Recv(static_cast<int>(std::min<size_t>(data.size() - taken, 60'000))));
        }
    }
    EXPECT_TRUE(b_.received == data);
}

TEST_F(BwePairTest, FlushesWhatTheWindowHoldsBackWhenItIsClosed) {
    WrapStreams();
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.RecvPartial());
    ASSERT_EQ(ASOCKERR_SUCCESS, b_.RecvPartial());
    AsyncSocket_SetCloseOptions(a_.asock, 5000, nullptr);
    const std::string data = RandomBytes(100'000);
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.Send(data));
    a_.Close();
    EXPECT_EQ(std::vector<int>{100'000}, a_.sent);
    RunUntil([&] { return !b_.errors.empty(); });
    EXPECT_TRUE(b_.received == data);
    EXPECT_EQ(std::vector<int>{ASOCKERR_REMOTE_DISCONNECT}, b_.errors);
}

TEST_F(BwePairTest, MayBeUsedByAThreadBesideThePollLoop) {
    const std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("test", 0xf0006000));
    const AsyncSocketPollParams poll = {.lock = lock.get()};
    WrapStreams(&poll);
    ASSERT_EQ(ASOCKERR_SUCCESS, a_.RecvPartial());
    ASSERT_EQ(ASOCKERR_SUCCESS, b_.RecvPartial());
    const std::string data = RandomBytes(1'000'000);
    constexpr size_t kPiece = 1000;
    std::thread sender([&] {
        for (size_t pos = 0; pos < data.size(); pos += kPiece) {
            AsyncSocketNetworkStats stats;
            EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_GetNetworkStats(a_.asock, &stats));
            EXPECT_EQ(ASOCKERR_SUCCESS,
                      AsyncSocket_Send(a_.asock, &data[pos], kPiece, nullptr, nullptr));
        }
    });
    RunUntil([&] { return b_.received.size() == data.size(); });
    sender.join();
    EXPECT_TRUE(b_.received == data);
    a_.Close();
    b_.Close();
}

// ---- One socket ------------------------------------------------------------------------------

class BweSocketTest : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        transport_ = FakeTransport::Create();
    }
    void TearDown() override {
        owner_.Close();
        if (transport_->state != AsyncSocketClosed) {
            AsyncSocket_Close(transport_);
        }
        AsyncSocket_Release(transport_);
        AsyncSocketTest::TearDown();
    }
    void Wrap(const AsyncBweSocketOptions& options = {}) {
        owner_.Take(AsyncBweSocket_Wrap(transport_, &options));
    }
    void Skip(double seconds) {
        skippedNs += static_cast<uint64_t>(seconds * 1e9);
        RunPasses();
    }

    FakeTransport* transport_;
    SocketOwner owner_;
};

TEST_F(BweSocketTest, AnswersThePeersWords) {
    // Nothing of its own is on its way, so that each of its words has the bit for that.
    constexpr uint16_t kDrained = 0x2000;
    struct Case {
        const char* name;
        std::vector<std::string> pieces;
        std::string payload;
        std::string answer;
    };
    std::string many;
    for (int i = 0; i < 300; i++) {
        many += Word(0x1001) + "x";
    }
    const Case kCases[] = {
        {"a packet", {Word(0x1003) + "abc"}, "abc", Word(0x8001 | kDrained)},
        {"one that wants no answer", {Word(0x0003) + "abc"}, "abc", ""},
        {"a probe", {Word(0x1000)}, "", Word(0x8000 | kDrained)},
        {"one that wants no answer", {Word(0x0000)}, "", ""},
        {"a word in two pieces", {"\x10", "\x02xy"}, "xy", Word(0x8001 | kDrained)},
        {"payload in pieces",
         {Word(0x1004) + "a", "bc", "d" + Word(0x1000)},
         "abcd",
         Word(0x8000 | kDrained) + Word(0x8001 | kDrained)},
        {"more than a word can count",
         {many},
         std::string(300, 'x'),
         Word(0x80FF | kDrained) + Word(0x802D | kDrained)},
        {"acknowledgements of what was never sent",
         {Word(0x8005) + Word(0x8000) + Word(0x80FF)},
         "",
         ""},
    };
    Wrap();
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.RecvPartial());
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        owner_.received.clear();
        for (const std::string& piece : c.pieces) {
            EXPECT_EQ(piece.size(), transport_->Receive(piece));
        }
        RunPasses();
        EXPECT_EQ(c.payload, owner_.received);
        EXPECT_EQ(c.answer, transport_->TakeWritten());
    }
}

TEST_F(BweSocketTest, SendsWithoutMeasuringUntilItsOwnerReceives) {
    Wrap();
    const std::string data = RandomBytes(100'000);
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.Send(data));
    RunUntil([&] { return !owner_.sent.empty(); });
    const std::string written = transport_->TakeWritten();
    EXPECT_GE(16336u, transport_->largestWrite);
    std::string payload;
    for (size_t pos = 0; pos < written.size();) {
        const auto word = static_cast<uint16_t>(static_cast<uint8_t>(written[pos]) << 8 |
                                                static_cast<uint8_t>(written[pos + 1]));
        ASSERT_GE(1210, word);
        payload += written.substr(pos + 2, word);
        pos += 2u + word;
    }
    EXPECT_TRUE(payload == data);

    // From now on a window limits it.
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.RecvPartial());
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.Send(data));
    for (int i = 0; i < 10; i++) {
        Skip(0.05);
    }
    const std::string first = transport_->TakeWritten();
    EXPECT_GT(20'000u, first.size());
    EXPECT_EQ(Word(0x3000 | 1210), first.substr(0, 2));
    EXPECT_EQ(5, AsyncSocket_CancelRecv(owner_.asock, nullptr, nullptr, nullptr));
    // Without its receives no acknowledgement comes: what waits must leave all the same.
    EXPECT_EQ(0, AsyncSocket_CancelRecvEx(owner_.asock, nullptr, nullptr, nullptr, true));
    RunUntil([&] { return owner_.sent.size() == 2; });
}

TEST_F(BweSocketTest, KeepsAnIdleLineOpenAndNoticesADeadOne) {
    Wrap({.keepAliveInterval = 20, .keepAliveTimeout = 40, .statsLogInterval = 0});
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.RecvPartial());
    Skip(1);
    Skip(18);
    EXPECT_EQ("", transport_->TakeWritten());
    Skip(2);
    Skip(1);
    EXPECT_EQ(Word(0x7000), transport_->TakeWritten());  // a probe of the empty line
    EXPECT_EQ(2u, transport_->Receive(Word(0x8000)));
    Skip(1);
    EXPECT_EQ(Word(0x3000), transport_->TakeWritten());  // that is over
    EXPECT_EQ(2u, transport_->Receive(Word(0x8000)));
    Skip(37);
    EXPECT_TRUE(owner_.errors.empty());
    Skip(3);
    EXPECT_EQ(std::vector<int>{ASOCKERR_TIMEOUT}, owner_.errors);
}

TEST_F(BweSocketTest, AnswersNobodyWhoDoesNotRead) {
    Wrap();
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.RecvPartial());
    std::string probes;
    for (int i = 0; i < 1000; i++) {
        probes += Word(0x1000);
    }
    EXPECT_EQ(2u, transport_->Receive(probes.substr(0, 2)));
    transport_->full = true;
    for (int i = 0; i < 100; i++) {
        EXPECT_EQ(probes.size(), transport_->Receive(probes));
        RunPasses(1);
    }
    EXPECT_TRUE(transport_->waiting.empty());
    transport_->full = false;
    RunUntil([&] { return transport_->written.size() == 2 * 100'001; });
}

TEST_F(BweSocketTest, MayBeClosedInEachOfItsCallbacks) {
    enum Callback { Received, Sent, Failed };
    for (const Callback callback : {Received, Sent, Failed}) {
        SCOPED_TRACE(callback);
        FakeTransport* const transport = FakeTransport::Create();
        AsyncSocket* const asock = AsyncBweSocket_Wrap(transport, nullptr);
        static int returned;
        returned = 0;
        AsyncSocket_SetErrorFn(
            asock, [](AsyncSocketError, AsyncSocket* socket, void*) { AsyncSocket_Close(socket); },
            nullptr);
        char buffer[100];
        const auto received = [](void*, int, AsyncSocket* socket, void*) {
            AsyncSocket_Close(socket);
        };
        const auto sent = [](const void*, int, AsyncSocket* socket, void* close) {
            returned++;
            if (close != nullptr) {
                AsyncSocket_Close(socket);
            }
        };
        ASSERT_EQ(ASOCKERR_SUCCESS,
                  AsyncSocket_RecvPartial(asock, buffer, sizeof buffer, received, nullptr));
        const std::string data(100'000, 'x');
        for (int i = 0; i < 3; i++) {
            void* const close = callback == Sent && i == 0 ? &returned : nullptr;
            ASSERT_EQ(ASOCKERR_SUCCESS,
                      AsyncSocket_Send(asock, data.data(), i == 0 ? 1000 : 50'000, sent, close));
        }
        if (callback == Failed) {
            AsyncSocketHandleError(transport, ASOCKERR_REMOTE_DISCONNECT);
        } else if (callback == Received) {
            transport->Receive(Word(0x1001) + "x");
        }
        RunUntil([&] { return transport->state == AsyncSocketClosed; });
        EXPECT_EQ(3, returned);
        AsyncSocket_Release(transport);
    }
}

TEST_F(BweSocketTest, FlushesTheRestWhenItIsClosedInASendCallback) {
    Wrap();
    AsyncSocket_SetCloseOptions(owner_.asock, 5000, nullptr);
    const std::string data(50'000, 'x');
    const auto close = [](const void*, int, AsyncSocket*, void* owner) {
        static_cast<SocketOwner*>(owner)->Close();
    };
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.RecvPartial());
    ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Send(owner_.asock, "first", 5, close, &owner_));
    ASSERT_EQ(ASOCKERR_SUCCESS, owner_.Send(data));
    RunUntil([&] { return owner_.asock == nullptr; });
    EXPECT_EQ(std::vector<int>{50'000}, owner_.sent);
    EXPECT_EQ(50'000, std::ranges::count(transport_->written, 'x'));
}

TEST_F(BweSocketTest, RefusesOptionsOutOfRange) {
    struct Case {
        AsyncBweSocketOptions options;
        bool accepted;
    };
    constexpr Case kCases[] = {
        {{}, true},
        {{20, 40, 1, 1}, true},
        {{0, 0, 0, 4095}, true},
        {{19.9, 0, 10, 1210}, false},
        {{20, 39.9, 10, 1210}, false},
        {{20, 40, 0.9, 1210}, false},
        {{20, 40, 1, 0}, false},
        {{20, 40, 1, 4096}, false},
    };
    for (const Case& c : kCases) {
        FakeTransport* const transport = FakeTransport::Create();
        AsyncSocket* const asock = AsyncBweSocket_Wrap(transport, &c.options);
        EXPECT_EQ(c.accepted, asock != nullptr) << &c - kCases;
        AsyncSocket_Close(c.accepted ? asock : transport);
        EXPECT_EQ(AsyncSocketClosed, transport->state);
        AsyncSocket_Release(transport);
    }
}

TEST_F(BweSocketTest, LeavesATransportAloneThatIsReceiving) {
    owner_.Start(transport_);
    EXPECT_EQ(nullptr, AsyncBweSocket_Wrap(transport_, nullptr));
    transport_->Receive("hello");
    EXPECT_EQ("hello", owner_.received);
}

}  // namespace
