// The texts of WebSocket handshakes: URLs, requests and answers. Pure functions of their arguments.
// Private to this directory.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct WebSocketURL {
    bool useSSL = false;
    std::string host;  // a name or numeric address, without brackets
    unsigned port = 0;
    std::string path;  // from the slash on, with the query

    std::string HostPort() const;  // as headers have it
};
// "ws://HOST:PORT/PATH" or "wss://...". The port must be there.
std::optional<WebSocketURL> WebSocketParseURL(std::string_view url);

struct WebSocketProxy {
    std::string host;
    unsigned port = 0;
};
// "HOST:PORT" or "HOST", perhaps behind "http://".
std::optional<WebSocketProxy> WebSocketParseProxy(std::string_view proxy);

// The value of the first header line with this name, which ends in a colon. Letters' case doesn't
// matter.
std::optional<std::string> WebSocketGetHeader(std::string_view text, std::string_view name);

// The first of the known protocols that the header value names.
std::optional<std::string> WebSocketChooseProtocol(std::string_view value,
                                                   const std::vector<std::string>& protocols);

// What a server answers to a client's key.
std::string WebSocketAcceptValue(const std::string& key);

// The status of "HTTP/1.x STATUS ..."; 0 for other texts.
int WebSocketHttpStatus(std::string_view answer);

struct WebSocketRequest {
    std::string method;
    std::string target;  // with the query

    std::string Path() const { return target.substr(0, target.find('?')); }
};
std::optional<WebSocketRequest> WebSocketParseRequest(std::string_view text);
