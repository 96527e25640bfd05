#include "lib/http/httpUtil.h"

#include <gmock/gmock.h>

#include <map>

#include "lib/config/preference.h"
#include "lib/log/capturedLog.h"

namespace {
std::map<std::string, std::string> preferences;
}  // namespace

bool Preference_GetBool(bool defaultValue, const char* key) {
    const auto found = preferences.find(key);
    return found == preferences.end() ? defaultValue : found->second == "TRUE";
}
std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key) {
    const auto found = preferences.find(key);
    return found != preferences.end() ? std::optional(found->second)
           : defaultValue != nullptr  ? std::optional<std::string>(defaultValue)
                                      : std::nullopt;
}

namespace {

std::string Show(const std::optional<std::string>& text) { return text.value_or("-"); }

TEST(HttpURI, SplitsIntoParts) {
    const struct {
        const char* text;
        const char* parts;  // scheme user password host port path query fragment
    } rows[] = {
        {"http://example.org", "http - - example.org -  - -"},
        {"https://a:b:c@h@x:81/p/q?r=1?2#f?#", "https a b:c@h x 81 /p/q r=1?2 f?#"},
        {"http://[fe80::1%25eth0]:8080?q", "http - - fe80::1%25eth0 8080  q -"},
        {"http://[::1/x", "http - - [ :1 /x - -"},
        {"host:80", "- - - - - host:80 - -"},
        {"mailto:me", "mailto - - - - me - -"},
        {"//h/p", "- - - h - /p - -"},
        {":x", "- - - - - :x - -"},
        {"", "- - - - -  - -"},
    };
    for (const auto& row : rows) {
        const HttpURI uri = HttpURI_Parse(row.text);
        EXPECT_EQ(Show(uri.scheme) + " " + Show(uri.user) + " " + Show(uri.password) + " " +
                      Show(uri.host) + " " + Show(uri.port) + " " + uri.path + " " +
                      Show(uri.query) + " " + Show(uri.fragment),
                  row.parts)
            << row.text;
    }
    EXPECT_EQ(HttpURI_ParseAndDecode("http://a%2eb/%C3%A9")->path, "/é");
    EXPECT_FALSE(HttpURI_ParseAndDecode("http://a%2/"));
}

TEST(HttpUtil, DecodesEscapes) {
    const struct {
        const char* text;
        HttpDecodeResult result;
        const char* decoded;
    } rows[] = {
        {"plain", HttpDecodeResult::Decoded, "plain"},
        {"a%20b%2Fc", HttpDecodeResult::Decoded, "a b/c"},
        {"a%2", HttpDecodeResult::BadEscape, "a"},
        {"a%41%gg", HttpDecodeResult::BadEscape, "aA"},
        {"a%00b", HttpDecodeResult::Nul, "a"},
        {"%FF", HttpDecodeResult::NotUTF8, "\xFF"},
    };
    for (const auto& row : rows) {
        std::string text = row.text;
        EXPECT_EQ(HttpUtil_PercentDecode(&text), row.result) << row.text;
        EXPECT_EQ(text, row.decoded);
    }
    EXPECT_EQ(HttpUtil_Escape("a/b c%20%\xFF", false), "a/b%20c%20%25%FF");
    EXPECT_EQ(HttpUtil_Escape("a/b%20", true), "a%2Fb%2520");
    EXPECT_EQ(HttpUtil_NormalizeURL("/a b%7e%2f%/?&=\n\x80"), "/a%20b~%2F%25/?&=%0A%80");
}

TEST(HttpUtil, ParsesURLs) {
    const auto url = HttpUtil_ParseURL("https://[fe80::1%25eth0]:8080/a%20b?c=d#e");
    ASSERT_TRUE(url);
    EXPECT_EQ(url->host, "fe80::1");
    EXPECT_EQ(url->zone, "eth0");
    EXPECT_EQ(url->port, 8080);
    EXPECT_EQ(url->path, "/a b?c=d");
    EXPECT_TRUE(url->ipv6Literal);

    const struct {
        const char* url;
        int port;  // -1: refused
    } rows[] = {
        {"example.org", 80},    {"example.org:81/x", 81}, {"HTTPS://e", 443}, {"ftp://e", -1},
        {"http://e:65536", -1}, {"http://e:8x", -1},      {"http://e:", -1},  {"http://e/%zz", -1},
    };
    for (const auto& row : rows) {
        const auto parsed = HttpUtil_ParseHTTPURL(row.url);
        EXPECT_EQ(parsed ? parsed->port : -1, row.port) << row.url;
    }
    EXPECT_EQ(HttpUtil_BuildURL("http", "h", 81, "/a b"), "http://h:81/a%20b");
    EXPECT_EQ(HttpUtil_BuildURL("http", "h", 0, nullptr), "http://h/");
}

TEST(HttpUtil, HidesLogins) {
    for (const auto& [url, shown] : {
             std::pair{"http://ann:pass@word@h/a@b", "http://...@h/a@b"},
             {"ann:pass@h?u=http://x", "...@h?u=http://x"},
             {"http://h/a@b", "http://h/a@b"},
             {"h", "h"},
         }) {
        EXPECT_EQ(HttpUtil_HideLogin(url), shown);
    }
}

TEST(HttpUtil, BuildsRequests) {
    const HttpURI uri = HttpURI_Parse("http://example.org:81/disk?v=1#secret");
    EXPECT_EQ(*HttpUtil_BuildRequest(uri, {.offset = 1024, .count = 512}),
              "GET /disk?v=1 HTTP/1.1\r\nHost: example.org:81\r\nRange: bytes=1024-1535\r\n\r\n");
    EXPECT_EQ(
        *HttpUtil_BuildRequest(
            uri, {.method = HttpMethod::Head, .http11 = false, .viaProxy = true, .noCache = true}),
        "HEAD http://example.org:81/disk?v=1 HTTP/1.0\r\nHost: example.org:81\r\n"
        "Connection: Keep-Alive\r\nProxy-Connection: Keep-Alive\r\n"
        "Cache-Control: no-cache\r\n\r\n");
    EXPECT_EQ(
        *HttpUtil_BuildRequest(HttpURI_Parse("https://[::1]/x"), {.method = HttpMethod::Connect}),
        "CONNECT [::1]:443 HTTP/1.1\r\nHost: [::1]:443\r\n\r\n");
    const uint8_t body[] = {'h', 'i'};
    EXPECT_EQ(*HttpUtil_BuildRequest(HttpURI_Parse("http://h"),
                                     {.method = HttpMethod::Put, .body = body}),
              "PUT / HTTP/1.1\r\nHost: h\r\nContent-Length: 2\r\n\r\nhi");
    EXPECT_FALSE(HttpUtil_BuildRequest(HttpURI_Parse("http://h%0D%0AX: y/"), {}));

    preferences = {{"pref.downloadProxy.source", "none"}};
    EXPECT_EQ(HttpUtil_BuildSimpleGet("http://h:1/a", "me")->text,
              "GET http://h:1/a HTTP/1.0\r\nUser-Agent: me\r\n\r\n");
    EXPECT_FALSE(HttpUtil_BuildSimpleGet("http://h/a\r\nX: y", nullptr));
}

TEST(HttpUtil, FindsHeaders) {
    const std::string_view headers =
        "Content-Length: 1\r\nX-Content-Length: 2\r\ncontent-length: \t 37;x\r\n"
        "Content-Range: bytes 5-9/20\r\nEmpty:\r\n\r\n";
    EXPECT_EQ(HttpUtil_GetHeaderInt64(headers, "Content-Length"), 37);
    EXPECT_EQ(HttpUtil_FindHeader(headers, "Empty"), "");
    EXPECT_FALSE(HttpUtil_FindHeader(headers, "Length"));
    EXPECT_FALSE(HttpUtil_GetHeaderInt64(headers, "Empty"));
    const auto range = HttpUtil_GetContentRange(headers, "Content-Range");
    ASSERT_TRUE(range);
    EXPECT_EQ(range->first, 5);
    EXPECT_EQ(range->last, 9);
}

TEST(HttpUtil, ChoosesTheProxy) {
    using Settings = std::map<std::string, std::string>;
    const struct {
        Settings settings;
        const char* environment;
        const char* proxy;  // "" for none, "-" for a failure
    } rows[] = {
        {{}, "", ""},
        {{}, "http://env:3128", "env:3128"},
        {{{"pref.http.proxy", "http://pref/"}}, "", "pref:80"},
        {{{"pref.http.proxy", "http://pref/"}}, "http://env:1/", "env:1"},
        {{{"pref.downloadProxy.source", "none"}}, "http://env:1/", "-"},
        {{{"pref.downloadProxy.source", "url"}}, "http://env:1/", "-"},
        {{{"pref.downloadProxy.source", "url"}, {"pref.downloadProxy", "p:5"}}, "", "p:5"},
        {{{"pref.downloadProxy.source", "x"}, {"pref.http.proxy", "q"}}, "http://env:1/", "q:80"},
        {{{"webUpdate.proxy.server", "w"}, {"webUpdate.proxy.port", "7"}}, "", "w:7"},
        {{{"pref.http.useProxy", "FALSE"}, {"pref.http.proxy", "q"}}, "", ""},
        {{}, "http://env/path", "-"},
    };
    for (const auto& row : rows) {
        preferences = row.settings;
        setenv("https_proxy", row.environment, 1);
        const auto proxy = HttpUtil_GetProxy(true);
        EXPECT_EQ(!proxy                ? "-"
                  : proxy->host.empty() ? ""
                                        : proxy->host + ":" + std::to_string(proxy->port),
                  row.proxy)
            << row.environment << testing::PrintToString(row.settings);
    }
}

TEST(HttpUtil, ParsesOptions) {
    std::string seen;
    const HttpOptionFn add = [](const std::string& name, const std::string* value, void* text) {
        *static_cast<std::string*>(text) += name + (value ? "=" + *value : "") + ";";
        return name != "stop";
    };
    EXPECT_TRUE(HttpUtil_ParseOptions("a=1&b&c=x%26y=z", add, &seen));
    EXPECT_EQ(seen, "a=1;b;c=x&y=z;");
    EXPECT_FALSE(HttpUtil_ParseOptions("stop&d", add, &seen));
    EXPECT_FALSE(HttpUtil_ParseOptions("a=%", add, &seen));
}

}  // namespace
