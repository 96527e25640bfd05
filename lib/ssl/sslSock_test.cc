/*
 * Exercises sockets as plain and encrypted channels: descriptor passing, handshakes that succeed,
 * fail or stall, the errors reported afterwards and the check of the peer's name. Most tests
 * connect the two ends of a TestPair with contexts that the fixture makes once for the suite, the
 * server's certificate being signed by a test authority. The file also defines poll and the
 * monotonic clock for the whole program. While skipWaits is set, a poll returns at once and adds
 * its timeout to the clock, so a long timeout can be tested quickly; a test that sets it has to
 * clear it again.
 */
#include <fcntl.h>
#include <poll.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <thread>

#include "lib/ssl/testing/sslTest.h"

// Waiting takes no time while this is set; the clock moves on all the same.
static std::atomic<bool> skipWaits = false;
static std::atomic<uint64_t> skippedNS = 0;

// A skipped wait reports 0, as if the time had run out with nothing ready. A timeout of 500 moves
// the clock on by 500,000,000 ns.
extern "C" int poll(pollfd* descriptors, nfds_t count, int timeoutMs) {
    if (skipWaits) {
        skippedNS += uint64_t(timeoutMs) * 1'000'000;
        return 0;
    }
    // The wait goes through ppoll, since poll would end up here again. 1500 ms become 1 s and
    // 500,000,000 ns; a negative timeout waits without limit and so passes null.
    timespec timeout = {timeoutMs / 1000, timeoutMs % 1000 * 1'000'000};
    return ppoll(descriptors, count, timeoutMs < 0 ? nullptr : &timeout, nullptr);
}

uint64_t Hostinfo_MonotonicTimeNS() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1'000'000'000ull + now.tv_nsec + skippedNS;
}

namespace {

class SSLSockTest : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        SSL_Init(nullptr, nullptr, nullptr);
        authority = new TestAuthority;
        authority->Sign("server", "/CN=host.test", "");
        clients = SSL_NewDefaultContext();
        servers = authority->Context("server");
    }
    static void TearDownTestSuite() {
        SSL_FreeContext(clients);
        SSL_FreeContext(servers);
        delete authority;
    }

    // Trusts the test authority alone and expects the name that the server's certificate carries.
    SSLVerifyParam Trusted() {
        SSLVerifyParam verify;
        verify.hostName = "host.test";
        verify.trustedCerts = {authority->Pem("ca")};
        return verify;
    }

    static inline TestAuthority* authority;
    static inline SSL_CTX* clients;
    static inline SSL_CTX* servers;
};

// In a process of its own, which hasn't used the library yet.
TEST(SSLSockDeathTest, LoadsTheLibraryForTheFirstClient) {
    // In this style the child starts the program afresh instead of going on from a fork, so
    // nothing that other tests loaded is there.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(_exit(SSL_SetupConnect(SSL_SockNew(0, false), nullptr, nullptr) ? 0 : 1),
                testing::ExitedWithCode(0), "");
}

TEST_F(SSLSockTest, PassesPlainDataAndDescriptors) {
    TestPair pair;
    char buffer[16];
    int passed;
    EXPECT_EQ(3, SSL_SockWrite(pair.client, "abc", 3));
    EXPECT_EQ(3, SSL_SockRecvMsg(pair.server, buffer, sizeof buffer, &passed));
    // -1 says that no descriptor came with the data.
    EXPECT_EQ(-1, passed);

    // Two descriptors, of which only the first has a taker.
    int sent[2];
    // Should someone still hold the writing end, the read below fails at once instead of hanging.
    ASSERT_EQ(0, pipe2(sent, O_NONBLOCK));
    char control[CMSG_SPACE(sizeof sent)] = {};
    iovec data = {buffer, 1};
    msghdr message = {};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    *header = {CMSG_LEN(sizeof sent), SOL_SOCKET, SCM_RIGHTS};
    memcpy(CMSG_DATA(header), sent, sizeof sent);
    // The descriptors travel with one byte of ordinary data, which the receiver gets as its result
    // of 1.
    EXPECT_EQ(1, sendmsg(SSL_SockGetFd(pair.client), &message, 0));
    EXPECT_EQ(1, SSL_SockRecvMsg(pair.server, buffer, sizeof buffer, &passed));
    // With these copies closed, only what the receiver kept can hold the pipe open. The end of
    // file below therefore shows that it closed the second descriptor.
    close(sent[0]);
    close(sent[1]);
    char byte;
    EXPECT_EQ(0, read(passed, &byte, 1));  // nobody holds the writing end
    EXPECT_EQ(0, close(passed));

    pair.CloseClient();
    EXPECT_EQ(0, SSL_SockRead(pair.server, buffer, sizeof buffer));
    EXPECT_EQ(SSL_SOCK_OK, SSL_SockGetLastError(pair.server));
}

TEST_F(SSLSockTest, LeavesBorrowedDescriptorsOpen) {
    int fd = dup(0);
    EXPECT_EQ(0, SSL_SockClose(SSL_SockNew(fd, false)));
    // Would fail with EBADF if closing the socket had closed the descriptor too.
    EXPECT_EQ(0, close(fd));
}

TEST_F(SSLSockTest, EncryptsAndReportsWhatItWaitsFor) {
    TestPair pair;
    SSLVerifyParam verify = Trusted();
    ASSERT_TRUE(pair.Connect(&verify, clients, servers));
    EXPECT_TRUE(SSL_SockIsEncrypted(pair.client));

    char buffer[16] = {};
    // Cleared so that the EAGAIN below must come from this read.
    errno = 0;
    EXPECT_EQ(-1, SSL_SockRead(pair.server, buffer, sizeof buffer));
    EXPECT_EQ(EAGAIN, errno);
    EXPECT_EQ(SSL_SOCK_WANT_READ, SSL_SockGetLastError(pair.server));
    EXPECT_TRUE(SSL_SockWantsRead(pair.server));

    EXPECT_EQ(10, SSL_SockWrite(pair.client, "0123456789", 10));
    EXPECT_EQ(0, SSL_SockWrite(pair.client, "", 0));
    EXPECT_EQ(4, SSL_SockRead(pair.server, buffer, 4));
    // The whole record was decrypted for the first 4 bytes. The other 6 wait in the library, where
    // polling the descriptor wouldn't show them.
    EXPECT_EQ(6, SSL_SockPending(pair.server));
    EXPECT_EQ(6, SSL_SockRead(pair.server, buffer + 4, 12));
    EXPECT_STREQ("0123456789", buffer);

    std::string large(1 << 20, 'x');
    // Lets a write return once part of the data is out. Nobody reads at the other end, so the loop
    // runs until the buffers are full.
    SSL_SockSetMode(pair.client, SSL_MODE_ENABLE_PARTIAL_WRITE);
    ssize_t written;
    while ((written = SSL_SockWrite(pair.client, large.data(), large.size())) > 0) {
    }
    EXPECT_EQ(EAGAIN, errno);
    EXPECT_TRUE(SSL_SockWantsWrite(pair.client));
}

TEST_F(SSLSockTest, TellsAnOrderlyEndFromATornOne) {
    SSLVerifyParam verify = Trusted();
    char byte;
    for (bool orderly : {true, false}) {
        TestPair pair;
        // A quiet shutdown sends no closing alert, so the server sees the stream break off.
        SSL_CTX_set_quiet_shutdownFn(clients, orderly ? 0 : 1);
        ASSERT_TRUE(pair.Connect(&verify, clients, servers));
        pair.CloseClient();
        // Unlike on a plain socket, where the end reads as 0, both ends give -1 here and only the
        // last error tells them apart.
        EXPECT_EQ(-1, SSL_SockRead(pair.server, &byte, 1));
        EXPECT_EQ(orderly ? SSL_SOCK_CLOSED : SSL_SOCK_SYSCALL, SSL_SockGetLastError(pair.server));
        // The peer is gone: this must neither succeed for ever nor end the process.
        for (int i = 0; i < 3; i++) {
            SSL_SockWrite(pair.server, "x", 1);
        }
        EXPECT_EQ(-1, SSL_SockWrite(pair.server, "x", 1));
    }
}

TEST_F(SSLSockTest, StaysFailedAfterAFailedHandshake) {
    TestPair pair;
    SSLVerifyParam verify = Trusted();
    verify.hostName = "other.test";
    EXPECT_FALSE(pair.Connect(&verify, clients, servers));
    // A raw byte lies ready for the client: a read that fell back to plain data would return 1.
    ASSERT_EQ(1, write(SSL_SockGetFd(pair.server), "x", 1));
    char byte;
    errno = 0;
    EXPECT_EQ(-1, SSL_SockRead(pair.client, &byte, 1));
    EXPECT_EQ(EPERM, errno);
    EXPECT_EQ(-1, SSL_SockWrite(pair.client, "x", 1));
    EXPECT_FALSE(SSL_CompleteAccept(pair.client));
}

// Whoever is between could speak without a certificate, and the verification would never run.
TEST_F(SSLSockTest, RefusesServersWithoutCertificate) {
    SSL_CTX* context = SSL_NewDefaultContext();
    EXPECT_EQ(1, SSL_CTX_set_cipher_listFn(context, "AECDH-AES128-SHA:@SECLEVEL=0"));
    SSLVerifyParam verify = Trusted();
    EXPECT_FALSE(TestPair().Connect(&verify, context, context));
    // The status is still None because no certificate came that could have started the
    // verification.
    EXPECT_EQ(SSLVerifyStatus::None, verify.status);
    // Without a record to verify against, the same suite is accepted.
    EXPECT_TRUE(TestPair().Connect(nullptr, context, context));
    SSL_FreeContext(context);
}

TEST_F(SSLSockTest, CompletesHandshakesAtOnce) {
    TestPair pair(0);  // blocking descriptors
    std::thread server([&] {
        // The server's end doesn't block, so completing the handshake has to include the waiting.
        fcntl(SSL_SockGetFd(pair.server), F_SETFL, O_NONBLOCK);
        EXPECT_TRUE(SSL_AcceptWithContext(pair.server, servers));
        EXPECT_TRUE(SSL_CompleteAccept(pair.server));
        EXPECT_EQ(5, SSL_SockWrite(pair.server, "hello", 5));
    });
    SSLVerifyParam verify = Trusted();
    EXPECT_TRUE(SSL_ConnectAndVerifyWithContext(pair.client, &verify, clients));
    // The caller's blocking mode must have survived the handshake.
    EXPECT_EQ(0, fcntl(SSL_SockGetFd(pair.client), F_GETFL) & O_NONBLOCK);
    char buffer[8];
    EXPECT_EQ(5, SSL_SockRead(pair.client, buffer, sizeof buffer));
    server.join();
    EXPECT_EQ(SSLVerifyStatus::AcceptedTrusted, verify.status);
}

TEST_F(SSLSockTest, GivesUpOnSilentPeers) {
    TestPair pair(0);  // blocking descriptors
    skipWaits = true;
    SSLVerifyParam verify = Trusted();
    EXPECT_FALSE(SSL_ConnectAndVerifyWithContext(pair.client, &verify, clients));
    EXPECT_EQ(SSL_SOCK_WANT_READ, SSL_SockGetLastError(pair.client));
    // Only skipped waits add to this count, so the client held out for at least 119 seconds of the
    // moved clock.
    EXPECT_GE(skippedNS, 119'000'000'000u);

    TestPair other;
    // Accepting succeeds before the client has said a word; it is the completion that has to wait
    // and give up.
    EXPECT_TRUE(SSL_AcceptWithContext(other.server, servers));
    EXPECT_FALSE(SSL_CompleteAccept(other.server));
    skipWaits = false;
}

TEST_F(SSLSockTest, ChecksThePeersCommonName) {
    authority->Make("self", "/CN=host.test", "");
    struct {
        const char* certificate;
        bool trusted;
        const char* hostName;
        bool tolerateSelfSigned;
        bool expected;
    } cases[] = {
        {"server", true, "HOST.test", false, true},
        {"server", true, "other.test", false, false},
        {"server", true, nullptr, false, false},
        {"server", false, "host.test", true, false},  // an unknown issuer is something else
        {"self", true, "host.test", false, false},
        {"self", true, "host.test", true, true},
        {"self", true, "other.test", true, false},
    };
    for (const auto& row : cases) {
        TestPair pair;
        SSL_CTX* client = SSL_NewDefaultContext();
        SSL_CTX* server = authority->Context(row.certificate);
        // Decides whether the client's context knows the authority that signed the "server"
        // certificate.
        if (row.trusted) {
            EXPECT_TRUE(
                SSL_LoadVerifyLocations(client, authority->Path("ca.crt").c_str(), nullptr));
        }
        // Connecting without a record keeps the handshake from judging the certificate, which
        // leaves the verdict to the call under test.
        ASSERT_TRUE(pair.Connect(nullptr, client, server));
        EXPECT_EQ(row.expected,
                  SSL_SockCheckPeerName(pair.client, row.hostName, row.tolerateSelfSigned))
            << row.certificate << " " << (row.hostName ? row.hostName : "null");
        SSL_FreeContext(client);
        SSL_FreeContext(server);
    }
}

}  // namespace
