/*
 * Checks that one process-wide choice yields the right transport for each connection, and that
 * URLs are put together from their parts. The first test reads the choice before anything has set
 * it, then sets it by name for each case and reads back what follows. The second doesn't touch
 * that shared choice.
 */
#include "lib/quarnSockets/connectionTypes.h"

#include "gtest/gtest.h"

namespace {

TEST(QuarnConnectionTest, DerivesTheTransportsFromOneChoice) {
    struct Case {
        const char* name;
        QuarnConnectionType type;
        QuarnTransportType broker, webSocket, data;
        bool dataUsesUdp;
    };
    constexpr Case kCases[] = {
        {"mixed-MODE", QuarnConnectionMixedMode, CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_TCP_ONLY,
         CONNECTION_TYPE_MIXED_MODE, true},
        {"TCP-only", QuarnConnectionTcpOnly, CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_TCP_ONLY,
         CONNECTION_TYPE_TCP_ONLY, false},
        {"udp-only", QuarnConnectionUdpOnly, CONNECTION_TYPE_UDP_ONLY, CONNECTION_TYPE_UDP_ONLY,
         CONNECTION_TYPE_UDP_ONLY, true},
        {"udp", QuarnConnectionMixedMode, CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_TCP_ONLY,
         CONNECTION_TYPE_MIXED_MODE, true},
        {nullptr, QuarnConnectionLegacy, CONNECTION_TYPE_LEGACY, CONNECTION_TYPE_LEGACY,
         CONNECTION_TYPE_LEGACY, false},
    };
    // These two come before the loop because they check the state of a process in which no type
    // was set. The loop leaves Legacy behind, so a test that needs the initial value can't run
    // after it.
    EXPECT_EQ(QuarnConnectionMixedMode, QuarnConnection_GetType());
    EXPECT_EQ(CONNECTION_TYPE_MIXED_MODE, QuarnConnection_GetDataType());
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name != nullptr ? c.name : "none");
        QuarnConnection_SetTypes(c.name);
        EXPECT_EQ(c.type, QuarnConnection_GetType());
        EXPECT_EQ(c.broker, QuarnConnection_GetBrokerType());
        EXPECT_EQ(c.webSocket, QuarnConnection_GetWebSocketType());
        EXPECT_EQ(c.data, QuarnConnection_GetDataType());
        EXPECT_EQ(c.dataUsesUdp, QuarnConnection_DataUsesUdp());
    }
}

TEST(QuarnConnectionTest, FormatsUrls) {
    // A null host comes out as localhost, and the port is written even where it is the usual one
    // for the scheme.
    EXPECT_EQ("wss://localhost:443/r/abc",
              QuarnConnection_FormatWebSocketUrl("/r/abc", true, nullptr, 443));
    EXPECT_EQ("ws://example.org:65535/",
              QuarnConnection_FormatWebSocketUrl("/", false, "example.org", 65535));
}

}  // namespace
