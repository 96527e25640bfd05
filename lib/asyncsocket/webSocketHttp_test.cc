#include "lib/asyncsocket/webSocketHttp.h"

#include <gtest/gtest.h>

namespace {

TEST(WebSocketHttp, ParsesURLs) {
    struct {
        const char* url;
        const char* host;  // null: refused
        unsigned port;
        const char* path;
        const char* hostPort;
    } const cases[] = {
        {"ws://host.test:80/a/b?c=d", "host.test", 80, "/a/b?c=d", "host.test:80"},
        {"wss://[::1]:8443", "::1", 8443, "/", "[::1]:8443"},
        {"ws://host:70000/", "host", 65536, "/", "host:65536"},
        {"ws://host/path", nullptr, 0, nullptr, nullptr},
        {"ws://host/path:80", nullptr, 0, nullptr, nullptr},
        {"ws://host:", nullptr, 0, nullptr, nullptr},
        {"ws://[::1/]:80", nullptr, 0, nullptr, nullptr},
        {"http://host:80/", nullptr, 0, nullptr, nullptr},
        {"ws://host:80/a HTTP/1.1\r\nX: y", nullptr, 0, nullptr, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        const std::optional<WebSocketURL> url = WebSocketParseURL(c.url);
        ASSERT_EQ(c.host != nullptr, url.has_value());
        if (url) {
            EXPECT_EQ(c.host, url->host);
            EXPECT_EQ(c.port, url->port);
            EXPECT_EQ(c.path, url->path);
            EXPECT_EQ(c.hostPort, url->HostPort());
            EXPECT_EQ(c.url[2] == 's', url->useSSL);
        }
    }
}

TEST(WebSocketHttp, ParsesProxies) {
    struct {
        const char* proxy;
        const char* host;  // null: refused
        unsigned port;
    } const cases[] = {
        {"http://proxy:3128", "proxy", 3128},
        {"proxy:3128/", "proxy", 3128},
        {"http://proxy/", "proxy", 80},
        {"user@proxy:1", nullptr, 0},
        {"proxy:", nullptr, 0},
        {"proxy:08", nullptr, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.proxy);
        const std::optional<WebSocketProxy> proxy = WebSocketParseProxy(c.proxy);
        ASSERT_EQ(c.host != nullptr, proxy.has_value());
        if (proxy) {
            EXPECT_EQ(c.host, proxy->host);
            EXPECT_EQ(c.port, proxy->port);
        }
    }
}

TEST(WebSocketHttp, FindsHeadersAtLineStarts) {
    const char text[] =
        "GET /?Cookie: no HTTP/1.1\r\nX-Cookie: no\r\nSet-Cookie: no\r\ncookie:  yes \r\nLast:\r\n";
    EXPECT_EQ("yes", WebSocketGetHeader(text, "Cookie:"));
    EXPECT_EQ("", WebSocketGetHeader(text, "Last:"));
    EXPECT_EQ(std::nullopt, WebSocketGetHeader(text, "GET"));
}

TEST(WebSocketHttp, ChoosesTheFirstKnownProtocol) {
    EXPECT_EQ("b", WebSocketChooseProtocol("a, b ,c", {"x", "b", "a"}));
    EXPECT_EQ(std::nullopt, WebSocketChooseProtocol("binary2", {"binary"}));
    EXPECT_EQ(std::nullopt, WebSocketChooseProtocol("", {"binary"}));
}

TEST(WebSocketHttp, AnswersKeys) {  // the example of RFC 6455, section 1.3
    EXPECT_EQ("s3pPLMBiTxaQ9kYGzzhZRbK+xOo=", WebSocketAcceptValue("dGhlIHNhbXBsZSBub25jZQ=="));
}

}  // namespace
