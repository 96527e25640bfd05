/*
 * Runs two ends of a link over a loopback connection and checks that it opens only if each side
 * accepts the other's fingerprint, that bodies arrive whole and in order both ways, and that
 * sending without a reader comes to a stop. The callbacks only record what happened in an End, and
 * the tests run the event loop with RunUntil until the records show it. Listen must come before
 * Connect, which asks the listener for its port, and Close drops both links before the listener.
 */
#include "devices/zorud/zorudLink.h"

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/ssl/testing/sslTest.h"

namespace {

struct End {
    std::unique_ptr<ZORUDLink> link;
    bool opened = false;
    bool failed = false;
    std::vector<std::pair<uint16_t, std::vector<uint8_t>>> received;

    // The lambdas capture `this`, so an End must stay in place while its link lives. Close assigns
    // to the fixture's members and doesn't move them.
    ZORUDLink::Callbacks Callbacks() {
        return {.opened = [this] { opened = true; },
                .received =
                    [this](uint16_t kind, std::span<const uint8_t> body) {
                        received.emplace_back(kind, std::vector(body.begin(), body.end()));
                    },
                .failed =
                    [this] {
                        failed = true;
                        // The link is destroyed inside its own callback, so it must not touch
                        // itself after calling `failed`.
                        link.reset();
                    }};
    }
};

class ZORUDLinkTest : public AsyncSocketTest {
  protected:
    ZORUDLinkTest() {
        // One authority signs all three, so the stranger can be told apart only by its
        // fingerprint.
        for (const char* name : {"server", "client", "stranger"}) {
            authority_.Sign(name, std::string("/CN=") + name, "");
        }
    }
    std::unique_ptr<ZORUDLinkContext> Context(const char* name, const std::string& known) {
        return std::make_unique<ZORUDLinkContext>(
            authority_.Context(name),
            [known](const std::string& fingerprint) { return fingerprint == known; });
    }
    void Listen(const ZORUDLinkContext* context) {
        // Read when a connection arrives, so the context must outlive the listener.
        accepting_ = context;
        listener_ = AsyncSocket_Listen(
            "127.0.0.1", 0,
            [](AsyncSocket* asock, void* test) {
                auto* const self = static_cast<ZORUDLinkTest*>(test);
                self->server_.link =
                    ZORUDLink::Accept(asock, *self->accepting_, self->server_.Callbacks());
            },
            this, nullptr, nullptr);
        ASSERT_NE(listener_, nullptr);
    }
    void Close() {
        client_ = {};
        server_ = {};
        AsyncSocket_Close(listener_);
    }
    void Connect(const ZORUDLinkContext& context, const std::string& fingerprint) {
        AsyncSocket* const asock = AsyncSocket_Connect(
            "127.0.0.1", AsyncSocket_GetPort(listener_), [](AsyncSocket*, void*) {}, nullptr,
            nullptr, nullptr);
        ASSERT_EQ(AsyncSocket_WaitForConnection(asock, -1), ASOCKERR_SUCCESS);
        client_.link = ZORUDLink::Open(asock, context, fingerprint, client_.Callbacks());
    }

    TestAuthority authority_;
    const ZORUDLinkContext* accepting_ = nullptr;
    AsyncSocket* listener_ = nullptr;
    End client_;
    End server_;
};

TEST_F(ZORUDLinkTest, BothSidesCheckTheFingerprint) {
    const std::string server = authority_.Thumbprint("server", "sha1");
    const std::string client = authority_.Thumbprint("client", "sha1");
    // In the second case the server refuses the stranger. In the third the client refuses, because
    // it expects its own thumbprint from the server.
    const struct {
        const char* connects;
        std::string expected;
        bool works;
    } cases[] = {{"client", server, true}, {"stranger", server, false}, {"client", client, false}};
    for (const auto& [connects, expected, works] : cases) {
        SCOPED_TRACE(std::string(connects) + " " + expected);
        const auto accepting = Context("server", client);
        const auto connecting = Context(connects, "");
        EXPECT_EQ(accepting->Fingerprint(), server);
        Listen(accepting.get());
        Connect(*connecting, expected);
        // The server has to notice a refusal by the client too, or this wait would not end in the
        // third case.
        RunUntil([&] { return server_.opened || server_.failed; });
        EXPECT_EQ(server_.opened, works);
        if (works) {
            RunUntil([&] { return client_.opened; });
            // An empty body, a short one and the longest, 65535 bytes. Their kinds 0, 1 and 2
            // serve below as indices into `received`.
            const std::vector<uint8_t> bodies[] = {{}, {7}, std::vector<uint8_t>(UINT16_MAX, 9)};
            for (uint16_t kind = 0; const auto& body : bodies) {
                EXPECT_TRUE(client_.link->Send(kind, body));
                EXPECT_TRUE(server_.link->Send(kind++, body));
            }
            EXPECT_FALSE(client_.link->Send(0, std::vector<uint8_t>(UINT16_MAX + 1)));
            RunUntil([&] { return client_.received.size() == 3 && server_.received.size() == 3; });
            for (uint16_t kind = 0; const auto& body : bodies) {
                EXPECT_EQ(client_.received[kind], std::pair(kind, body));
                EXPECT_EQ(server_.received[kind], std::pair(kind, body));
                kind++;
            }
            // A peer that takes nothing doesn't fill the process's memory.
            int numQueued = 0;
            // The event loop doesn't run here, so nothing drains the queue. Send has to refuse
            // before 1000 bodies, about 65 MB, are waiting.
            while (numQueued < 1000 && server_.link->Send(0, bodies[2])) {
                numQueued++;
            }
            EXPECT_LT(numQueued, 1000);
            client_.link.reset();
            RunUntil([&] { return server_.failed; });
        } else {
            RunUntil([&] { return client_.failed; });
            EXPECT_TRUE(server_.received.empty());
        }
        Close();
    }
}

// A real client that has no certificate to show.
TEST_F(ZORUDLinkTest, RefusesClientsWithoutCertificate) {
    const auto accepting = Context("server", "");
    Listen(accepting.get());
    const std::string command = "openssl s_client -quiet -connect 127.0.0.1:" +
                                std::to_string(AsyncSocket_GetPort(listener_)) +
                                " </dev/null >/dev/null 2>&1";
    FILE* const client = popen(command.c_str(), "r");
    RunUntil([&] { return server_.opened || server_.failed; });
    EXPECT_FALSE(server_.opened);
    // Closing drops the connection first, since pclose waits until the client has ended.
    Close();
    pclose(client);
}

}  // namespace
