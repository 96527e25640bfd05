#include "lib/asyncsocket/webSocketHttp.h"

#include <strings.h>

#include <algorithm>

#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/digest.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

constexpr std::string_view kBlanks = " \t";
constexpr std::string_view kDigits = "0123456789";

std::string_view TrimBlanks(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// Takes a decimal number off the front. One that is no port comes out above 65535.
std::optional<unsigned> TakePort(std::string_view* text) {
    const size_t digits = std::min(text->find_first_not_of(kDigits), text->size());
    if (digits == 0) {
        return {};
    }
    unsigned port = 0;
    for (char digit : text->substr(0, digits)) {
        port = std::min(port * 10 + static_cast<unsigned>(digit - '0'), 65536u);
    }
    text->remove_prefix(digits);
    return port;
}

bool TakePrefix(std::string_view* text, std::string_view prefix) {
    if (!StrUtil_StartsWith(*text, prefix)) {
        return false;
    }
    text->remove_prefix(prefix.size());
    return true;
}

// Whatever would end a line or a word of a request.
bool HasSeparators(std::string_view text) {
    return std::any_of(text.begin(), text.end(),
                       [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 0x7F; });
}

// Takes the host off the front, and leaves the rest behind the colon.
std::optional<std::string> TakeHost(std::string_view* text) {
    const bool bracketed = TakePrefix(text, "[");
    const size_t end = text->find_first_of(bracketed ? "]/?" : ":/?");
    if (end == std::string_view::npos || (*text)[end] != (bracketed ? ']' : ':')) {
        return {};
    }
    std::string host(text->substr(0, end));
    text->remove_prefix(end + 1);
    if (bracketed && !TakePrefix(text, ":")) {
        return {};
    }
    return host;
}

}  // namespace

std::string WebSocketURL::HostPort() const {
    return Str_AsprintfOrPanic(host.find(':') == std::string::npos ? "%s:%d" : "[%s]:%d",
                               host.c_str(), static_cast<int>(port));
}

std::optional<WebSocketURL> WebSocketParseURL(std::string_view url) {
    WebSocketURL parsed;
    std::string_view rest = url;
    if (HasSeparators(url)) {
        return {};
    }
    parsed.useSSL = TakePrefix(&rest, "wss://");
    if (!parsed.useSSL && !TakePrefix(&rest, "ws://")) {
        return {};
    }
    std::optional<std::string> host = TakeHost(&rest);
    const std::optional<unsigned> port = host ? TakePort(&rest) : std::nullopt;
    if (!port) {
        Warning("SOCKET port number missing from WebSocket URL <%.80s>\n",
                std::string(url).c_str());
        return {};
    }
    parsed.host = std::move(*host);
    parsed.port = *port;
    const size_t slash = rest.find('/');
    parsed.path = slash == std::string_view::npos ? "/" : rest.substr(slash);
    return parsed;
}

std::optional<WebSocketProxy> WebSocketParseProxy(std::string_view proxy) {
    TakePrefix(&proxy, "http://");
    if (HasSeparators(proxy) || proxy.find_first_of("@%") != std::string_view::npos) {
        return {};
    }
    const size_t colon = proxy.rfind(':');
    if (colon == std::string_view::npos) {
        return WebSocketProxy{std::string(proxy.substr(0, proxy.find('/'))), 80};
    }
    std::string_view rest = proxy.substr(colon + 1);
    const std::optional<unsigned> port =
        StrUtil_StartsWith(rest, "0") ? std::nullopt : TakePort(&rest);
    if (!port) {
        return {};
    }
    return WebSocketProxy{std::string(proxy.substr(0, colon)), *port};
}

std::optional<std::string> WebSocketGetHeader(std::string_view text, std::string_view name) {
    for (size_t line = text.find('\n'); line != std::string_view::npos;
         line = text.find('\n', line)) {
        std::string_view rest = text.substr(++line);
        if (StrUtil_StartsWithNoCase(rest, name)) {
            rest.remove_prefix(name.size());
            return std::string(TrimBlanks(rest.substr(0, rest.find_first_of("\r\n"))));
        }
    }
    return {};
}

std::optional<std::string> WebSocketChooseProtocol(std::string_view value,
                                                   const std::vector<std::string>& protocols) {
    for (const std::string& protocol : protocols) {
        for (std::string_view rest = value; !rest.empty();) {
            const size_t comma = std::min(rest.find(','), rest.size());
            if (TrimBlanks(rest.substr(0, comma)) == protocol) {
                return protocol;
            }
            rest.remove_prefix(std::min(comma + 1, rest.size()));
        }
    }
    return {};
}

std::string WebSocketAcceptValue(const std::string& key) {
    const std::string text = key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    Sha1Digest digest;
    Sha1Digest_Init(&digest);
    Sha1Digest_Update(&digest, text.data(), text.size());
    const auto hash = Sha1Digest_Final(&digest);
    return Base64_EasyEncode(hash.data(), hash.size());
}

int WebSocketHttpStatus(std::string_view answer) {
    if (!TakePrefix(&answer, "HTTP/1.1 ") && !TakePrefix(&answer, "HTTP/1.0 ")) {
        return 0;
    }
    return static_cast<int>(TakePort(&answer).value_or(0));
}

std::optional<WebSocketRequest> WebSocketParseRequest(std::string_view text) {
    const auto isLetter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
    const auto end = std::find_if_not(text.begin(), text.end(), isLetter);
    WebSocketRequest request;
    request.method.assign(text.begin(), end);
    text.remove_prefix(request.method.size());
    const size_t target = text.find_first_not_of(' ');
    if (request.method.empty() || target == 0 || target == std::string_view::npos) {
        return {};
    }
    text.remove_prefix(target);
    request.target = text.substr(0, text.find_first_of(" \r\n"));
    if (request.target.empty()) {
        return {};
    }
    return request;
}
