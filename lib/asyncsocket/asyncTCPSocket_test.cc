#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/lock/userLock.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testPort.h"
#include "lib/poll/vmdbPollInterface.h"
#include "lib/ssl/testing/sslTest.h"

// What the last connection to a vsock address was given.
static std::string vsockAddress;
int connect(int fd, const sockaddr* address, socklen_t length) {
    if (address->sa_family == 40) {
        vsockAddress.assign(reinterpret_cast<const char*>(address), length);
    }
    return static_cast<int>(syscall(SYS_connect, fd, address, length));
}

static int acceptError = 0;  // with which accepting fails; 0: it doesn't
int accept4(int fd, sockaddr* address, socklen_t* length, int flags) {
    errno = acceptError;
    return acceptError != 0 ? -1
                            : static_cast<int>(syscall(SYS_accept4, fd, address, length, flags));
}

namespace {

using Lengths = std::vector<int>;

// A socket, and its peer's descriptor, which blocks.
struct Pair {
    explicit Pair(const AsyncSocketPollParams* poll = nullptr) {
        int fds[2];
        EXPECT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, fds));
        peer.Reset(fds[1]);
        owner.Take(AsyncSocket_AttachToFd(fds[0], poll, nullptr));
    }
    void Write(const std::string& text) {
        EXPECT_EQ(static_cast<ssize_t>(text.size()), write(peer.Get(), text.data(), text.size()));
    }
    std::string Read(size_t length) {
        std::string text(length, 0);
        text.resize(static_cast<size_t>(recv(peer.Get(), text.data(), length, MSG_WAITALL)));
        return text;
    }

    Descriptor peer;
    SocketOwner owner;
};

using AsyncTCPSocketTest = AsyncSocketTest;

// ---- Connections -----------------------------------------------------------------------------

TEST_F(AsyncTCPSocketTest, ListensAndConnects) {
    struct {
        const char* listenOn;  // null: all interfaces; "loopback": ListenLoopback
        const char* connectTo;
    } const cases[] = {
        {nullptr, "127.0.0.1"},     {nullptr, "::1"}, {"localhost", "localhost"},
        {"127.0.0.1", "127.0.0.1"}, {"::1", "::1"},   {"loopback", "localhost"},
    };
    for (const auto& [listenOn, connectTo] : cases) {
        SCOPED_TRACE(std::string(listenOn ? listenOn : "all") + " from " + connectTo);
        const bool loopback = listenOn != nullptr && strcmp(listenOn, "loopback") == 0;
        const int family = strchr(connectTo, ':') ? AF_INET6 : AF_INET;
        SocketOwner server;
        AsyncSocketError error;
        AsyncSocket* listener =
            loopback
                ? AsyncSocket_ListenLoopback(0, SocketOwner::Connected, &server, nullptr, &error)
                : AsyncSocket_Listen(listenOn, 0, SocketOwner::Connected, &server, nullptr, &error);
        ASSERT_NE(nullptr, listener) << AsyncSocket_Err2String(error);
        // Each family may have a port of its own.
        std::string address;
        ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_GetINETIPStr(listener, family, &address));
        int port = AsyncSocket_GetPort(listener);
        if (family == AF_INET) {
            sockaddr_in own;
            socklen_t length = sizeof own;
            getsockname(AsyncSocket_GetFd(listener), reinterpret_cast<sockaddr*>(&own), &length);
            port = ntohs(own.sin_port);
        }
        SocketOwner client;
        client.asock = AsyncSocket_Connect(connectTo, static_cast<unsigned>(port),
                                           SocketOwner::Connected, &client, nullptr, &error);
        ASSERT_NE(nullptr, client.asock) << AsyncSocket_Err2String(error);
        const std::string question = "question";
        const std::string answer = "answer";
        RunUntil([&] { return AsyncSocket_GetState(client.asock) == AsyncSocketConnected; });
        EXPECT_EQ(ASOCKERR_SUCCESS, client.Send(question));
        RunUntil([&] { return server.received == question; });
        EXPECT_EQ(ASOCKERR_SUCCESS, server.Send(answer));
        RunUntil([&] { return client.received == answer; });
        EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_GetRemoteIPStr(server.asock, &address));
        EXPECT_EQ(family == AF_INET ? "127.0.0.1" : "::1", address);
        EXPECT_EQ(ASOCKERR_GENERIC, AsyncSocket_GetRemoteVsockAddr(server.asock, nullptr, nullptr));
        client.Close();
        RunUntil([&] { return !server.errors.empty(); });
        EXPECT_EQ(Lengths{ASOCKERR_REMOTE_DISCONNECT}, server.errors);
        AsyncSocket_Close(listener);
    }
}

TEST_F(AsyncTCPSocketTest, TellsWhyThereIsNoSocket) {
    AsyncSocketError error;
    const auto listen = [&](const char* address, unsigned port, AsyncSocketConnectFn fn) {
        return AsyncSocket_Listen(address, port, fn, nullptr, nullptr, &error);
    };
    const auto connected = SocketOwner::Connected;
    AsyncSocket* listener = listen("127.0.0.1", 0, connected);
    const auto port = static_cast<unsigned>(AsyncSocket_GetPort(listener));
    EXPECT_EQ(nullptr, listen("127.0.0.1", port, connected));
    EXPECT_EQ(ASOCKERR_BINDADDRINUSE, error);
    EXPECT_EQ(nullptr, listen("127.0.0.1", 0, nullptr));
    EXPECT_EQ(ASOCKERR_INVALID, error);
    EXPECT_EQ(nullptr, listen("127.0.0.1", 65536, connected));
    EXPECT_EQ(ASOCKERR_ADDRUNRESV, error);
    EXPECT_EQ(nullptr, listen("192.0.2.1", 0, connected));
    EXPECT_EQ(ASOCKERR_BIND, error);
    EXPECT_EQ(nullptr, AsyncSocket_Connect("host.invalid", 1, connected, nullptr, nullptr, &error));
    EXPECT_EQ(ASOCKERR_ADDRUNRESV, error);
    EXPECT_EQ(nullptr, AsyncSocket_ConnectUnixDomain(std::string(108, 'x'), connected, nullptr,
                                                     nullptr, &error));
    EXPECT_EQ(ASOCKERR_INVALID, error);
    AsyncSocket_Close(listener);

    const TestPort silent;  // nobody listens there
    SocketOwner client;
    client.Take(
        AsyncSocket_Connect("127.0.0.1", silent.Number(), connected, &client, nullptr, &error));
    RunUntil([&] { return !client.errors.empty(); });
    RunPasses();
    EXPECT_EQ(Lengths{ASOCKERR_GENERIC}, client.errors) << "once";
    EXPECT_EQ(ECONNREFUSED, AsyncSocket_GetOSError(client.asock));
}

// Empty when somebody else has the port there.
Descriptor TakePort(const char* address, uint16_t port) {
    const auto bindTo = [](int family, const auto& name) {
        const int on = 1;
        Descriptor fd(socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0));
        setsockopt(fd.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        if (family == AF_INET6) {
            setsockopt(fd.Get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
        }
        return bind(fd.Get(), reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 &&
                       listen(fd.Get(), 1) == 0
                   ? std::move(fd)
                   : Descriptor();
    };
    sockaddr_in v4 = {.sin_family = AF_INET, .sin_port = htons(port)};
    sockaddr_in6 v6 = {.sin6_family = AF_INET6, .sin6_port = htons(port)};
    return inet_pton(AF_INET, address, &v4.sin_addr) == 1     ? bindTo(AF_INET, v4)
           : inet_pton(AF_INET6, address, &v6.sin6_addr) == 1 ? bindTo(AF_INET6, v6)
                                                              : Descriptor();
}

// Whoever has the rest of the port would get some of the clients.
TEST_F(AsyncTCPSocketTest, TakesAPortInBothFamiliesOrNotAtAll) {
    if (!TakePort("::1", 0)) {
        GTEST_SKIP() << "this host has no IPv6";
    }
    const TestPort port;
    for (const char* const listenOn : {static_cast<const char*>(nullptr), "localhost"}) {
        for (const char* const taken : {"127.0.0.1", "0.0.0.0", "::1", "::"}) {
            SCOPED_TRACE(std::string(listenOn != nullptr ? listenOn : "all") + " beside " + taken);
            AsyncSocketError error;
            const auto listen = [&] {
                return AsyncSocket_Listen(listenOn, port.Number(), SocketOwner::Connected, nullptr,
                                          nullptr, &error);
            };
            Descriptor other = TakePort(taken, port.Number());
            ASSERT_TRUE(other);
            EXPECT_EQ(listen(), nullptr);
            EXPECT_EQ(error, ASOCKERR_BINDADDRINUSE);
            other.Reset();
            AsyncSocket* const listener = listen();  // so nothing was left of the first try
            ASSERT_NE(listener, nullptr) << AsyncSocket_Err2String(error);
            EXPECT_FALSE(TakePort(taken, port.Number()));
            AsyncSocket_Close(listener);
        }
    }
}

TEST_F(AsyncTCPSocketTest, WaitsForConnections) {
    TestDirectory directory;
    SocketOwner server;
    AsyncSocket* listener = AsyncSocket_ListenUnixDomain(
        directory.Path("socket"), SocketOwner::Connected, &server, nullptr, nullptr);
    EXPECT_EQ(ASOCKERR_TIMEOUT, AsyncSocket_WaitForConnection(listener, 0));
    SocketOwner client;
    client.asock = AsyncSocket_ConnectUnixDomain(directory.Path("socket"), SocketOwner::Connected,
                                                 &client, nullptr, nullptr);
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForConnection(listener, -1));
    EXPECT_NE(nullptr, server.asock);
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForConnection(client.asock, -1));
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForConnection(client.asock, -1));
    EXPECT_EQ(-1, AsyncSocket_GetPort(client.asock));
    AsyncSocket_Close(listener);

    std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("test", 0xf0006000));
    const AsyncSocketPollParams poll = {.lock = lock.get()};
    AsyncSocket* both =
        AsyncSocket_ListenLoopback(0, SocketOwner::Connected, &server, &poll, nullptr);
    const auto port = static_cast<unsigned>(AsyncSocket_GetPort(both));
    SocketOwner other;
    other.asock =
        AsyncSocket_Connect("::1", port, SocketOwner::Connected, &other, nullptr, nullptr);
    server.Close();
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForConnection(both, -1));
    EXPECT_NE(nullptr, server.asock);
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(lock.get()));
    server.Close();
    AsyncSocket_Close(both);

    // A refusal is returned, also to who has no error handler yet.
    const TestPort silent;
    AsyncSocket* refused = AsyncSocket_Connect("127.0.0.1", silent.Number(), SocketOwner::Connected,
                                               &other, nullptr, nullptr);
    EXPECT_EQ(ASOCKERR_GENERIC, AsyncSocket_WaitForConnection(refused, -1));
    EXPECT_EQ(ECONNREFUSED, AsyncSocket_GetOSError(refused));
    RunPasses();
    EXPECT_EQ(AsyncSocketConnecting, AsyncSocket_GetState(refused));
    AsyncSocket_Close(refused);
}

// Without descriptors the connection stays where it is. Its listener must not turn in circles.
TEST_F(AsyncTCPSocketTest, TriesToAcceptAgain) {
    SocketOwner server, client;
    SocketOwner listener;
    listener.Take(
        AsyncSocket_Listen("127.0.0.1", 0, SocketOwner::Connected, &server, nullptr, nullptr));
    const auto port = static_cast<unsigned>(AsyncSocket_GetPort(listener.asock));
    acceptError = EMFILE;
    client.asock =
        AsyncSocket_Connect("127.0.0.1", port, SocketOwner::Connected, &client, nullptr, nullptr);
    RunUntil([&] { return !listener.errors.empty(); });
    RunPasses(20);
    EXPECT_EQ(ASOCKERR_ACCEPT, listener.errors[0]);
    EXPECT_LT(listener.errors.size(), 10u);
    acceptError = 0;
    RunUntil([&] { return server.asock != nullptr; });
}

TEST_F(AsyncTCPSocketTest, AddressesVsock) {
    SocketOwner client;
    client.asock =
        AsyncSocket_ConnectVsock(5, 0x12345678, SocketOwner::Connected, &client, nullptr, nullptr);
    if (vsockAddress.empty()) {
        GTEST_SKIP() << "this host has no vsock";
    }
    EXPECT_EQ(std::string("\x28\0\0\0\x78\x56\x34\x12\5\0\0\0\0\0\0\0", 16), vsockAddress);
}

TEST_F(AsyncTCPSocketTest, SetsOptions) {
    SocketOwner server;
    AsyncSocket* asock =
        AsyncSocket_Listen("127.0.0.1", 0, SocketOwner::Connected, &server, nullptr, nullptr);
    int value = 0;
    uint32_t length = sizeof value;
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_SetKeepAliveParams(asock, 31, 7, 3));
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_GetOption(asock, IPPROTO_TCP, 5, &value, &length));
    EXPECT_EQ(7, value);
    EXPECT_EQ(ASOCKERR_SUCCESS,
              AsyncSocket_GetOption(asock, SOL_SOCKET, SO_RCVBUF, &value, &length));
    const int before = value;
    EXPECT_TRUE(AsyncSocket_SetBufferSizes(asock, 1, 1));
    EXPECT_EQ(ASOCKERR_SUCCESS,
              AsyncSocket_GetOption(asock, SOL_SOCKET, SO_RCVBUF, &value, &length));
    EXPECT_EQ(before, value);
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_SetSendLowLatencyMode(asock, true));
    value = 0;
    EXPECT_EQ(ASOCKERR_SUCCESS,
              AsyncSocket_GetOption(asock, ASYNCSOCKET_LAYER, 0, &value, &length));
    EXPECT_EQ(1, value);
    EXPECT_EQ(1u, length);
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_SetOption(asock, SOL_SOCKET, SO_LINGER, &value, 4));
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_SetOption(asock, IPPROTO_IP, 1, &value, 4));
    AsyncSocket_Close(asock);
}

// ---- Receiving -------------------------------------------------------------------------------

TEST_F(AsyncTCPSocketTest, ReceivesWholeOrPartialLengths) {
    for (bool partial : {false, true}) {
        Pair pair;
        EXPECT_EQ(ASOCKERR_SUCCESS, partial ? pair.owner.RecvPartial() : pair.owner.Recv(10));
        pair.Write("0123");
        RunPasses();
        pair.Write("456789");
        RunPasses();
        EXPECT_EQ(partial ? (Lengths{4, 6}) : Lengths{10}, pair.owner.lengths);
        EXPECT_EQ("0123456789", pair.owner.received);
        pair.Write("abcdefghij");  // the receive is posted again
        RunPasses();
        EXPECT_EQ("0123456789abcdefghij", pair.owner.received);
        pair.peer.Reset();
        RunPasses();
        EXPECT_EQ(Lengths{ASOCKERR_REMOTE_DISCONNECT}, pair.owner.errors) << "once";
    }
}

// A callback can post the next receive and wait for a part of it, or for the end.
TEST_F(AsyncTCPSocketTest, WaitsInsideCallbacks) {
    const auto first = [](void*, int, AsyncSocket*, void* data) {
        EXPECT_EQ(ASOCKERR_SUCCESS, static_cast<SocketOwner*>(data)->Recv(4));
        RunPasses();
    };
    char byte;
    Pair pair;
    pair.Write("x01");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Recv(pair.owner.asock, &byte, 1, first, &pair.owner));
    RunPasses();
    pair.Write("23");
    RunPasses();
    EXPECT_EQ("0123", pair.owner.received);

    pair.Write("x");
    pair.peer.Reset();
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Recv(pair.owner.asock, &byte, 1, first, &pair.owner));
    RunPasses();
    EXPECT_EQ(Lengths{ASOCKERR_REMOTE_DISCONNECT}, pair.owner.errors) << "once";

    // Data for which no receive is posted yet doesn't keep a loop from sleeping.
    Pair busy;
    static std::chrono::steady_clock::duration slept;
    const auto sleep = [](void*, int, AsyncSocket*, void*) {
        RunPasses();
        const auto start = std::chrono::steady_clock::now();
        Poll_LoopTimeout(false, nullptr, PollClassMain, 20'000);
        slept = std::chrono::steady_clock::now() - start;
    };
    busy.Write("xy");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Recv(busy.owner.asock, &byte, 1, sleep, nullptr));
    RunPasses(1);
    EXPECT_GE(slept, std::chrono::milliseconds(10));
    slept = {};
    RunPasses(2);
    EXPECT_GE(slept, std::chrono::milliseconds(10)) << "the next byte";
}

TEST_F(AsyncTCPSocketTest, RefusesReceives) {
    Pair pair;
    char byte;
    const auto fn = SocketOwner::Received;
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_Recv(pair.owner.asock, &byte, 0, fn, nullptr));
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_Recv(pair.owner.asock, nullptr, 1, fn, nullptr));
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_Recv(pair.owner.asock, &byte, 1, nullptr, nullptr));
    AsyncSocket_SetErrorFn(pair.owner.asock, nullptr, nullptr);
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_Recv(pair.owner.asock, &byte, 1, fn, nullptr));
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_Recv(nullptr, &byte, 1, fn, nullptr));
    AsyncSocket* listener =
        AsyncSocket_Listen("127.0.0.1", 0, SocketOwner::Connected, nullptr, nullptr, nullptr);
    AsyncSocket_SetErrorFn(listener, SocketOwner::Failed, nullptr);
    EXPECT_EQ(ASOCKERR_NOTCONNECTED, AsyncSocket_Recv(listener, &byte, 1, fn, nullptr));
    AsyncSocket_Close(listener);
}

TEST_F(AsyncTCPSocketTest, CancelsReceives) {
    Pair pair;
    int received;
    void* buffer;
    AsyncSocketRecvFn fn;
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Recv(10));
    pair.Write("0123");
    RunPasses();
    const std::string text = "text";
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send(text));
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_CancelRecv(pair.owner.asock, &received, &buffer, &fn));
    EXPECT_EQ(ASOCKERR_SUCCESS,
              AsyncSocket_CancelRecvEx(pair.owner.asock, &received, &buffer, &fn, true));
    EXPECT_EQ(4, received);
    EXPECT_EQ(pair.owner.buffer, buffer);
    EXPECT_EQ(SocketOwner::Received, fn);
    pair.Write("456789");
    RunPasses();
    EXPECT_EQ("", pair.owner.received);
    EXPECT_EQ(Lengths{4}, pair.owner.sent);
}

TEST_F(AsyncTCPSocketTest, TakesPassedDescriptors) {
    Pair pair;
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_RecvPassedFd(pair.owner.asock, pair.owner.buffer, 1,
                                                         SocketOwner::Received, &pair.owner));
    char control[CMSG_SPACE(sizeof(int))] = {};
    iovec data = {pair.owner.buffer, 1};
    msghdr message = {.msg_iov = &data,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof control};
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    *header = {CMSG_LEN(sizeof(int)), SOL_SOCKET, SCM_RIGHTS};
    const int sent = pair.peer.Get();
    memcpy(CMSG_DATA(header), &sent, sizeof sent);
    EXPECT_EQ(1, sendmsg(pair.peer.Get(), &message, 0));
    RunPasses();
    EXPECT_EQ(1u, pair.owner.received.size());
    Descriptor passed(AsyncSocket_GetReceivedFd(pair.owner.asock));
    EXPECT_TRUE(passed);
    EXPECT_EQ(-1, AsyncSocket_GetReceivedFd(pair.owner.asock));
}

// ---- Sending and closing ---------------------------------------------------------------------

TEST_F(AsyncTCPSocketTest, ReturnsUnsentBuffersOnClose) {
    Pair pair;
    const std::string large(4 << 20, 'x');
    const std::string small = "small";
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send(large));
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send(small));
    RunPasses();
    EXPECT_EQ(1, AsyncSocket_IsSendBufferFull(pair.owner.asock));
    EXPECT_EQ(ASOCKERR_TIMEOUT, AsyncSocket_Flush(pair.owner.asock, 10));
    EXPECT_EQ(ASOCKERR_BUSY,
              AsyncSocket_StartSslAccept(pair.owner.asock, nullptr, nullptr, nullptr));
    pair.owner.Close();
    ASSERT_EQ(2u, pair.owner.sent.size());
    const int written = pair.owner.sent[0];
    EXPECT_GT(written, 0);
    EXPECT_LT(written, static_cast<int>(large.size()));
    EXPECT_EQ(0, pair.owner.sent[1]);
    EXPECT_EQ(static_cast<size_t>(written), pair.Read(large.size()).size());
}

TEST_F(AsyncTCPSocketTest, FlushesOnClose) {
    Pair pair;
    const std::string large(4 << 20, 'x');
    AsyncSocket_SetCloseOptions(pair.owner.asock, 60'000, nullptr);
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send(large));
    std::string got;
    std::thread reader([&] { got = pair.Read(large.size() + 1); });
    pair.owner.Close();
    reader.join();
    EXPECT_EQ(large, got);
    EXPECT_EQ(Lengths{static_cast<int>(large.size())}, pair.owner.sent);
}

TEST_F(AsyncTCPSocketTest, ClosesInsideCallbacks) {
    const std::string text = "text";
    const auto closeInRecv = [](void*, int, AsyncSocket* asock, void* calls) {
        ++*static_cast<int*>(calls);
        AsyncSocket_Close(asock);
    };
    const auto closeInSend = [](const void*, int, AsyncSocket* asock, void* calls) {
        if (++*static_cast<int*>(calls) == 1) {
            AsyncSocket_Close(asock);
        }
    };
    Pair receiving;
    int calls = 0;
    char byte;
    receiving.Write(text);
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Recv(std::exchange(receiving.owner.asock, nullptr),
                                                 &byte, 1, closeInRecv, &calls));
    RunPasses();
    EXPECT_EQ(1, calls);

    for (bool lowLatency : {false, true}) {
        Pair sending;
        AsyncSocket* asock = std::exchange(sending.owner.asock, nullptr);
        calls = 0;
        if (!lowLatency) {
            EXPECT_EQ(ASOCKERR_SUCCESS,
                      AsyncSocket_Send(asock, text.data(), 4, closeInSend, &calls));
        }
        AsyncSocket_SetSendLowLatencyMode(asock, lowLatency);
        EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Send(asock, "more", 4, closeInSend, &calls));
        RunPasses();
        EXPECT_EQ(lowLatency ? 1 : 2, calls) << "the second buffer comes back unsent";
        EXPECT_EQ(lowLatency ? "more" : "text", sending.Read(8));
    }
}

// ---- Waiting ---------------------------------------------------------------------------------

TEST_F(AsyncTCPSocketTest, MovesDataWhileItWaits) {
    Pair pair;
    AsyncSocket* asock = pair.owner.asock;
    char buffer[16] = {};
    int done;
    pair.Write("0123");
    EXPECT_EQ(ASOCKERR_TIMEOUT, AsyncSocket_RecvBlocking(asock, buffer, 8, &done, 10));
    EXPECT_EQ(4, done);
    pair.Write("4567");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_RecvPartialBlocking(asock, buffer, 8, &done, -1));
    EXPECT_EQ(4, done);

    // Queued data stays ahead of what is sent past the queue.
    std::string large(4 << 20, 'x');
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send(large));
    RunPasses();
    std::string got;
    std::thread reader([&] { got = pair.Read(large.size() + 3); });
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_SendBlocking(asock, "end", 3, &done, -1));
    reader.join();
    EXPECT_EQ(large + "end", got);

    pair.peer.Reset();
    EXPECT_EQ(ASOCKERR_REMOTE_DISCONNECT, AsyncSocket_RecvBlocking(asock, buffer, 8, &done, -1));
    EXPECT_EQ(ASOCKERR_GENERIC, AsyncSocket_SendBlocking(asock, "end", 3, &done, -1));
    EXPECT_EQ(EPIPE, AsyncSocket_GetOSError(asock));
    EXPECT_TRUE(pair.owner.errors.empty());
}

TEST_F(AsyncTCPSocketTest, ServesOneMessageOrAllThatAreLeft) {
    Pair pair;
    AsyncSocket* asock = pair.owner.asock;
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Recv(4));
    EXPECT_EQ(ASOCKERR_TIMEOUT, AsyncSocket_DoOneMsg(asock, AsyncSocketSide::Read, 1));
    pair.Write("0123");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_DoOneMsg(asock, AsyncSocketSide::Read, -1));
    EXPECT_EQ("0123", pair.owner.received);
    pair.Write("4567");
    RunPasses();
    EXPECT_EQ("01234567", pair.owner.received) << "the poll loop goes on";

    EXPECT_EQ(ASOCKERR_TIMEOUT, AsyncSocket_TCPDrainRecv(asock, 10));
    pair.Write("89abcdef");
    pair.peer.Reset();
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_TCPDrainRecv(asock, 60'000));
    EXPECT_EQ("0123456789abcdef", pair.owner.received);
    EXPECT_TRUE(pair.owner.errors.empty());
}

TEST_F(AsyncTCPSocketTest, EndsTheIncomingHalf) {
    Pair pair;
    AsyncSocket* asock = pair.owner.asock;
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Recv(4));
    pair.Write("0123456789");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_TCPEndRecv(asock, 60'000));
    EXPECT_EQ("01234567", pair.owner.received);
    EXPECT_EQ(-1, send(pair.peer.Get(), "x", 1, MSG_NOSIGNAL));
    EXPECT_EQ(EPIPE, errno);
    EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send("answer"));
    RunPasses();
    EXPECT_EQ("answer", pair.Read(6));
    EXPECT_TRUE(pair.owner.errors.empty());
}

TEST_F(AsyncTCPSocketTest, FindsTheReadableSocket) {
    Pair first, second;
    AsyncSocket* const asocks[] = {first.owner.asock, second.owner.asock};
    int ready = -1;
    EXPECT_EQ(ASOCKERR_TIMEOUT, AsyncSocket_WaitForReadMultiple(asocks, 2, 1, &ready));
    second.Write("x");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForReadMultiple(asocks, 2, -1, &ready));
    EXPECT_EQ(1, ready);
    EXPECT_EQ(ASOCKERR_INVALID, AsyncSocket_WaitForReadMultiple(asocks, 0, -1, &ready));
}

TEST_F(AsyncTCPSocketTest, CloseWakesAWaitingThread) {
    std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("test", 0xf0006000));
    const AsyncSocketPollParams poll = {.lock = lock.get()};
    Pair pair(&poll);
    std::atomic<int> result = -1;
    std::atomic<bool> started = false;
    AsyncSocket* asock = std::exchange(pair.owner.asock, nullptr);
    std::thread waiter([&] {
        char byte;
        RecLockScope hold(lock.get());
        started = true;
        hold.Release();
        result = AsyncSocket_RecvBlocking(asock, &byte, 1, nullptr, -1);
    });
    // The thread counts as a waiter as soon as a receive is refused for it.
    RunUntil([&] {
        char byte;
        return started && AsyncSocket_Recv(asock, &byte, 1, SocketOwner::Received, nullptr) ==
                              ASOCKERR_INVALID;
    });
    AsyncSocket_Close(asock);
    waiter.join();
    EXPECT_EQ(ASOCKERR_CLOSED, result);
    EXPECT_EQ("", pair.Read(1));
}

TEST_F(AsyncTCPSocketTest, OneThreadReceivesAtATime) {
    static std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("test", 0xf0006000));
    const AsyncSocketPollParams poll = {.lock = lock.get()};
    Pair pair(&poll);
    static int other;
    other = -1;
    pair.Write("xy");
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Recv(
                                    pair.owner.asock, pair.owner.buffer, 1,
                                    [](void*, int, AsyncSocket* asock, void*) {
                                        MXUser_ReleaseRecLock(lock.get());
                                        std::thread([asock] {
                                            other = AsyncSocket_DoOneMsg(asock,
                                                                         AsyncSocketSide::Read, -1);
                                        }).join();
                                        MXUser_AcquireRecLock(lock.get());
                                    },
                                    nullptr));
    RunUntil([] { return other >= 0; });
    EXPECT_EQ(ASOCKERR_BUSY, other);
}

// ---- An adaptor in place of the poll loop ----------------------------------------------------

struct Adaptor : VmdbPollInterface {
    static uint32_t Flags(int kind) { return kind == ReadOnce ? PollFlagRead : PollFlagWrite; }
    int AddFdCallback(int kind, PollCallbackFn fn, void* data, int fd) override {
        live++;
        return refuse ? -1 : -Poll_Callback(1, Flags(kind), fn, data, PollDevice, fd, nullptr);
    }
    int AddTimerCallback(PollCallbackFn fn, void* data, int64_t delayUs) override {
        return -Poll_Callback(1, PollFlagPeriodic, fn, data, PollRTime, delayUs, nullptr);
    }
    bool RemoveFdCallback(int kind, PollCallbackFn fn, void* data) override {
        live--;
        return Poll_CallbackRemove(1, Flags(kind), fn, data, PollDevice);
    }
    bool RemoveTimerCallback(PollCallbackFn fn, void* data) override {
        return Poll_CallbackRemove(1, PollFlagPeriodic, fn, data, PollRTime);
    }
    bool refuse = false;
    std::atomic<int> live = 0;
};

TEST_F(AsyncTCPSocketTest, WorksThroughAnAdaptor) {
    std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("test", 0xf0006000));
    Adaptor adaptor;
    const AsyncSocketPollParams poll = {.lock = lock.get(), .iPoll = &adaptor};
    SocketOwner servers[2];
    AsyncSocket* listener =
        AsyncSocket_Listen("127.0.0.1", 0, SocketOwner::Connected, &servers[0], &poll, nullptr);
    const auto port = static_cast<unsigned>(AsyncSocket_GetPort(listener));
    const std::string text(1 << 20, 'x');
    SocketOwner client;
    client.asock =
        AsyncSocket_Connect("127.0.0.1", port, SocketOwner::Connected, &client, &poll, nullptr);
    RunUntil([&] { return AsyncSocket_GetState(client.asock) == AsyncSocketConnected; });
    EXPECT_EQ(ASOCKERR_SUCCESS, client.Send(text));
    RunUntil([&] { return servers[0].received == text; });
    EXPECT_EQ(Lengths{1 << 20}, client.sent);
    adaptor.refuse = true;
    EXPECT_EQ(ASOCKERR_POLL, client.Send(text));
    adaptor.refuse = false;
    client.Close();
    servers[0].Close();
    AsyncSocket_Close(listener);
    EXPECT_EQ(0, adaptor.live);
    MXUser_AddRefRecLock(lock.get());  // destroying it while a registration holds it would end us
    MXUser_ReleaseRecLockRef(lock.get());
}

// One thread runs the loop, the other uses and closes sockets at any moment.
TEST_F(AsyncTCPSocketTest, ServesTwoThreads) {
    std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("test", 0xf0006000));
    Adaptor adaptor;
    PollExitFlag exit = false;
    std::thread loop([&] { Poll_LoopTimeout(true, &exit, PollClassMain, 1'000'000); });
    for (int i = 0; i < 200; i++) {
        const AsyncSocketPollParams poll = {.lock = lock.get(),
                                            .iPoll = i % 2 ? &adaptor : nullptr};
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, fds));
        SocketOwner client, server;
        {
            RecLockScope hold(lock.get());
            client.Take(AsyncSocket_AttachToFd(fds[0], &poll, nullptr));
            server.Take(AsyncSocket_AttachToFd(fds[1], &poll, nullptr));
            ASSERT_EQ(ASOCKERR_SUCCESS,
                      AsyncSocket_RecvPartial(
                          server.asock, server.buffer, sizeof server.buffer,
                          [](void* data, int length, AsyncSocket* asock, void*) {
                              EXPECT_EQ(ASOCKERR_SUCCESS,
                                        AsyncSocket_Send(asock, data, length, nullptr, nullptr));
                          },
                          nullptr));
        }
        char echo[5] = "";
        EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_SendBlocking(client.asock, "echo", 4, nullptr, -1));
        EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_RecvBlocking(client.asock, echo, 4, nullptr, -1));
        EXPECT_STREQ("echo", echo);
        EXPECT_EQ(ASOCKERR_SUCCESS, client.RecvPartial());
        EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Send(client.asock, "more", 4, nullptr, nullptr));
    }
    exit = true;
    Poll_NotifyChange(PollMaskMain);
    loop.join();
    EXPECT_EQ(0, adaptor.live);
}

// ---- TLS -------------------------------------------------------------------------------------

TEST_F(AsyncTCPSocketTest, UpgradesToTLS) {
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    SSL_CTX* serverContext = authority.Context("server");
    SSL_CTX* clientContext = SSL_NewDefaultContext();
    const auto done = [](bool ok, AsyncSocket*, void* result) { *static_cast<int*>(result) = ok; };
    for (const char* hostName : {"host.test", "other.test"}) {
        SCOPED_TRACE(hostName);
        const bool right = strcmp(hostName, "host.test") == 0;
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, fds));
        SocketOwner client, server;
        client.Start(AsyncSocket_AttachToFd(fds[0], nullptr, nullptr));
        server.Take(AsyncSocket_AttachToFd(fds[1], nullptr, nullptr));
        SSLVerifyParam verify;
        verify.hostName = hostName;
        verify.trustedCerts = {authority.Pem("ca")};
        int clientDone = -1, serverDone = -1;
        EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_StartSslConnect(client.asock, &verify,
                                                                clientContext, done, &clientDone));
        // What is queued during the handshake waits for its end.
        const std::string secret(100'000, 's');
        EXPECT_EQ(ASOCKERR_SUCCESS, client.Send(secret));
        EXPECT_EQ(ASOCKERR_BUSY, AsyncSocket_Flush(client.asock, -1));
        EXPECT_EQ(ASOCKERR_SUCCESS,
                  AsyncSocket_StartSslAccept(server.asock, serverContext, done, &serverDone));
        RunUntil([&] { return clientDone >= 0; });
        EXPECT_EQ(right, clientDone);
        EXPECT_EQ(ASOCKERR_GENERIC, AsyncSocket_StartSslConnect(client.asock, &verify,
                                                                clientContext, done, &clientDone));
        EXPECT_FALSE(AsyncSocket_ConnectSSL(client.asock, &verify, clientContext, 1000));
        if (!right) {
            continue;
        }
        RunUntil([&] { return serverDone >= 0; });
        EXPECT_EQ(1, serverDone);
        // Small receives leave decrypted bytes for which no descriptor wakes.
        EXPECT_EQ(ASOCKERR_SUCCESS, server.Recv(1000));
        RunUntil([&] { return server.received.size() == secret.size(); });
        EXPECT_EQ(secret, server.received);
        client.Close();
        RunUntil([&] { return !server.errors.empty(); });
        EXPECT_EQ(Lengths{ASOCKERR_REMOTE_DISCONNECT}, server.errors);
    }
    SSL_FreeContext(clientContext);
    SSL_FreeContext(serverContext);
}

// Whatever is queued behind that buffer waits for the end of the handshake.
TEST_F(AsyncTCPSocketTest, BeginsTLSInASendCallback) {
    static SSL_CTX* context = SSL_NewDefaultContext();
    static const std::string secret = "secret";
    Pair pair;
    const auto begin = [](const void*, int, AsyncSocket* asock, void* data) {
        const auto done = [](bool, AsyncSocket*, void*) {};
        EXPECT_EQ(ASOCKERR_SUCCESS,
                  AsyncSocket_StartSslConnect(asock, nullptr, context, done, nullptr));
        EXPECT_EQ(ASOCKERR_SUCCESS, static_cast<SocketOwner*>(data)->Send(secret));
    };
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Send(pair.owner.asock, "plain", 5, begin, &pair.owner));
    RunPasses();
    pair.owner.Close();
    const std::string got = pair.Read(100'000);
    EXPECT_EQ("plain\x16\x03", got.substr(0, 7)) << "and the record of a handshake";
    EXPECT_EQ(std::string::npos, got.find(secret));
    EXPECT_EQ(Lengths{0}, pair.owner.sent);
    SSL_FreeContext(context);
}

// The server's handshake goes on inside its reads and writes.
TEST_F(AsyncTCPSocketTest, AcceptsTLSWithoutWaiting) {
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    SSL_CTX* context = authority.Context("server");
    for (bool blocking : {false, true}) {
        SCOPED_TRACE(blocking);
        Pair pair;
        EXPECT_TRUE(AsyncSocket_AcceptSSL(pair.owner.asock, context));
        const std::string answer = "answer";
        EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.Send(answer));
        RunPasses();
        std::atomic<bool> over = false;
        std::thread client([&] {
            SSLSock* sock = SSL_SockNew(pair.peer.Get(), false);
            EXPECT_TRUE(SSL_Connect(sock));
            EXPECT_EQ(8, SSL_SockWrite(sock, "question", 8));
            char buffer[16];
            EXPECT_EQ(6, SSL_SockRead(sock, buffer, sizeof buffer));
            SSL_SockClose(sock);
            over = true;
        });
        if (blocking) {
            pair.owner.received.resize(8);
            EXPECT_EQ(ASOCKERR_SUCCESS,
                      AsyncSocket_RecvBlocking(pair.owner.asock, pair.owner.received.data(), 8,
                                               nullptr, -1));
        } else {
            EXPECT_EQ(ASOCKERR_SUCCESS, pair.owner.RecvPartial());
        }
        RunUntil([&] { return over && !pair.owner.received.empty(); });
        client.join();
        EXPECT_EQ("question", pair.owner.received);
    }
    SSL_FreeContext(context);
}

}  // namespace
