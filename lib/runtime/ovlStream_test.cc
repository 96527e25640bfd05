/*
 * Drives OvlStream through its results twice: over a plain socket pair, where each step shows one
 * of them, and over a TLS connection. In both, a read that finds nothing is remembered, the peer
 * then sends, and Continue finishes the read into the buffer given to Start. Both end by closing
 * the peer, since how the end is reported depends on how the peer left.
 */
#include "lib/runtime/ovlStream.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

#include "lib/ssl/testing/sslTest.h"

namespace {

TEST(OvlStream, FinishesLaterWhatWouldBlock) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    OvlStream* stream = OvlStream_Create(ends[0]);
    EXPECT_EQ(OvlStream_GetEvent(stream, OvlDirection::Read), ends[0]);

    char buffer[8] = {};
    size_t count = 0;
    EXPECT_EQ(OvlStream_Continue(stream, OvlDirection::Read, &count), OVL_NOTHING_PENDING);
    EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Read, buffer, 8, &count), OVL_PENDING);
    EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Read, buffer, 8, &count), OVL_BUSY);
    // Continuing too early does no harm: the read stays remembered, with its buffer.
    EXPECT_EQ(OvlStream_Continue(stream, OvlDirection::Read, &count), OVL_PENDING);

    // The other direction is free meanwhile.
    char text[] = "out";
    EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Write, text, 3, &count), OVL_DONE);
    EXPECT_EQ(count, 3u);
    // Zero bytes to write are done at once, with a count of 0, and not taken for an end.
    EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Write, text, 0, &count), OVL_DONE);
    EXPECT_EQ(count, 0u);

    ASSERT_EQ(write(ends[1], "in", 2), 2);
    EXPECT_EQ(OvlStream_Continue(stream, OvlDirection::Read, &count), OVL_DONE);
    EXPECT_EQ(std::string(buffer, count), "in");
    EXPECT_EQ(OvlStream_Continue(stream, OvlDirection::Read, &count), OVL_NOTHING_PENDING);

    ASSERT_EQ(read(ends[1], buffer, 8), 3);  // else the close resets the connection
    close(ends[1]);
    EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Read, buffer, 8, &count), OVL_END_OF_STREAM);
    OvlStream_Destroy(stream);
    // Destroy has closed the descriptor already, so closing it again must fail.
    EXPECT_EQ(close(ends[0]), -1);
}

TEST(OvlStream, EncryptsAndTellsAnOrderlyEndFromATornOne) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    SSL_CTX* const servers = authority.Context("server");
    SSL_CTX* const clients = SSL_NewDefaultContext();
    SSLVerifyParam verify;
    verify.hostName = "host.test";
    verify.trustedCerts = {authority.Pem("ca")};
    for (const bool orderly : {true, false}) {
        SCOPED_TRACE(orderly);
        // With quiet shutdown the client leaves without the TLS closing alert, so the server can't
        // tell its end from a cut connection.
        SSL_CTX_set_quiet_shutdownFn(clients, orderly ? 0 : 1);
        TestPair pair;
        ASSERT_TRUE(pair.Connect(&verify, clients, servers));
        // The stream owns the socket from here on; emptying the pair's pointer keeps it from being
        // freed twice.
        OvlStream* const stream = OvlStream_Create(std::exchange(pair.server, nullptr));

        char buffer[8] = {};
        size_t count = 0;
        EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Read, buffer, 8, &count), OVL_PENDING);
        EXPECT_EQ(SSL_SockWrite(pair.client, "in", 2), 2);
        EXPECT_EQ(OvlStream_Continue(stream, OvlDirection::Read, &count), OVL_DONE);
        EXPECT_EQ(std::string(buffer, count), "in");

        pair.CloseClient();
        EXPECT_EQ(OvlStream_Start(stream, OvlDirection::Read, buffer, 8, &count),
                  orderly ? OVL_END_OF_STREAM : OVL_SYSTEM_ERROR);
        OvlStream_Destroy(stream);
    }
    SSL_FreeContext(clients);
    SSL_FreeContext(servers);
}

}  // namespace
