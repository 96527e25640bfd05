// Texts of HTTP: URIs, percent-escapes, requests, header lines and the proxy settings.
//
// Pure functions of their arguments but for the proxy settings, which are read from preferences,
// configuration and environment. Any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// ---- URIs ------------------------------------------------------------------------------------

// The parts of a URI, still escaped unless they come from HttpURI_ParseAndDecode.
struct HttpURI {
    std::optional<std::string> scheme, user, password, host, port;
    std::string path;  // empty when there is none
    std::optional<std::string> query, fragment;
    bool ipv6Literal = false;  // the host stood in brackets
};

// "HOST:NUMBER" has no scheme. Every text gives a URI.
HttpURI HttpURI_Parse(std::string_view text);
// "USER:PASSWORD@HOST:PORT" alone.
HttpURI HttpURI_ParseAuthority(std::string_view text);
// With user, password, host, port and path decoded. Empty when one of them can't be.
std::optional<HttpURI> HttpURI_ParseAndDecode(std::string_view text);

// ---- Percent-escapes -------------------------------------------------------------------------

enum class [[nodiscard]] HttpDecodeResult : int{
    Decoded = 0,
    BadEscape = 1,  // "%" without two hexadecimal digits; the text ends before it
    Nul = 2,        // an escaped NUL byte; the text ends before it
    NotUTF8 = 3,
};
// In place. A text without "%" isn't looked at.
HttpDecodeResult HttpUtil_PercentDecode(std::string* text);

int HttpUtil_HexValue(char digit);  // -1 for other characters

// Strict escapes all but letters, digits, "-", ".", "_" and "~"; otherwise the characters that have
// a meaning in URLs stay too, and so do escapes.
std::string HttpUtil_Escape(std::string_view text, bool strict);

// The same URL as a server gets it: escapes only where they are needed, in upper case.
std::string HttpUtil_NormalizeURL(std::string_view url);

// ---- URLs ------------------------------------------------------------------------------------

// Null for schemes other than ftp, ssh, telnet, http and https.
const char* HttpUtil_DefaultPort(std::string_view scheme);

// For the log: without user and password.
std::string HttpUtil_HideLogin(std::string_view url);

// Port 0 and a null path stand for none. The parts are escaped.
std::string HttpUtil_BuildURL(std::string_view scheme, std::string_view host, uint16_t port,
                              const char* path);

struct HttpURL {
    std::string scheme;  // "http" where the URL has none
    std::string host;    // decoded, without brackets
    uint16_t port = 0;   // 0 where the URL has none
    std::string path;    // decoded, with the query; at least "/"
    bool ipv6Literal = false;
    std::string zone;      // of an IPv6 address; empty for none
    bool isHTTPS = false;  // HttpUtil_ParseHTTPURL alone
};
std::optional<HttpURL> HttpUtil_ParseURL(std::string_view url);
// Of http and https only; the port is then never 0.
std::optional<HttpURL> HttpUtil_ParseHTTPURL(std::string_view url);

// ---- Proxies ---------------------------------------------------------------------------------

struct HttpProxy {
    std::string host;  // empty: no proxy
    uint16_t port = 0;
};
// The proxy for URLs of http or https. Empty when proxies are switched off, or their setting is no
// proxy.
std::optional<HttpProxy> HttpUtil_GetProxy(bool isHTTPS);

// Where to connect for a URL.
struct HttpConnectTarget {
    std::string connectHost;  // the proxy's when there is one
    uint16_t port = 0;        // of `connectHost`
    std::string host;         // the URL's
    bool isHTTPS = false;
    bool viaProxy = false;
};
std::optional<HttpConnectTarget> HttpUtil_GetConnectTarget(std::string_view url);

// ---- Requests --------------------------------------------------------------------------------

struct HttpSimpleGet {
    std::string connectHost;
    uint16_t port = 0;
    bool isHTTPS = false;
    std::string text;
};
// A whole request for a URL, which the server answers and then closes the connection. `userAgent`
// may be null. Empty for other than http and https, and for texts with control characters, which
// would be further header lines.
std::optional<HttpSimpleGet> HttpUtil_BuildSimpleGet(const std::string& url, const char* userAgent);

enum class HttpMethod : int { Get = 0, Head = 1, Post = 2, Put = 3, Delete = 4, Connect = 5 };

struct HttpRequestOptions {
    HttpMethod method = HttpMethod::Get;
    bool http11 = true;
    bool viaProxy = false;
    bool noCache = false;
    uint64_t offset = 0;  // of the range of a GET
    uint64_t count = 0;   // bytes in the range; 0 for the whole
    std::optional<std::span<const uint8_t>> body;
};
// Empty when the URI has no usable host.
std::optional<std::string> HttpUtil_BuildRequest(const HttpURI& uri,
                                                 const HttpRequestOptions& options);

// ---- Answers ---------------------------------------------------------------------------------

// The value of the first header line with this name, in any case. `headers` begins with the status
// line. Lines end in CR LF.
std::optional<std::string_view> HttpUtil_FindHeader(std::string_view headers,
                                                    std::string_view name);
// A decimal number at the value's begin.
std::optional<uint64_t> HttpUtil_GetHeaderInt64(std::string_view headers, std::string_view name);
struct HttpContentRange {
    uint64_t first, last;
};
std::optional<HttpContentRange> HttpUtil_GetContentRange(std::string_view headers,
                                                         std::string_view name);
bool HttpUtil_IsSuccess(int status);  // 200 and 206

bool HttpUtil_HasNoControlChars(std::string_view text);

// Calls back for each item of "NAME=VALUE&NAME&...", decoded; `value` is null where there is no
// "=". False when an item can't be decoded or the callback returns false.
using HttpOptionFn = bool (*)(const std::string& name, const std::string* value, void* clientData);
[[nodiscard]] bool HttpUtil_ParseOptions(std::string_view text, HttpOptionFn option,
                                         void* clientData);
