// WebSockets (RFC 6455, version 13): asynchronous sockets that carry bytes in binary frames over
// HTTP ports.
//
// Once connected they are used like any other socket (lib/asyncsocket/asyncSocket.h), but offer
// neither the calls that wait nor those for TLS, which the URL or the listener asks for. Each Send
// is one frame; received frames make one stream of bytes. A receive callback may run before Recv
// returns, when the data is there already. A peer that closes ends with ASOCKERR_REMOTE_DISCONNECT
// at the error handler, with which later receives are refused;
// AsyncSocket_GetWebSocketCloseStatus then tells its reason.
//
// Both sides agree on one of the sub-protocols that they know. An empty list stands for
// `webSocketDefaultProtocols`.
//
// For remote displays over virtual channels, whose clients may be behind a web proxy. This program
// doesn't link it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"

inline constexpr const char* webSocketDefaultProtocols[] = {"binary"};

// HTTP text on its way, at most 8,191 bytes.
struct WebSocketHttpBuffer {
    static constexpr size_t kMaxText = 8191;
    std::string text;
    bool overflow = false;  // something didn't fit; nothing is added any more
};
void WebSocketBufferPrintf(WebSocketHttpBuffer* buffer, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// Hooks of a client. The first adds header lines ("Name: value\r\n") to its upgrade request, the
// second looks at the whole answer and returns true to refuse it. Both may be null.
using WebSocketClientUpgradeFn = void (*)(AsyncSocket* asock, WebSocketHttpBuffer* request,
                                          void* hookArg);
using WebSocketClientAnswerFn = bool (*)(AsyncSocket* asock, const WebSocketHttpBuffer& answer,
                                         void* hookArg);
// Hook of a server: judges an upgrade request, and may add header lines to the answer, also with
// AsyncSocket_SetWebSocketCookie. Anything but success refuses it.
using WebSocketServerUpgradeFn = AsyncSocketError (*)(AsyncSocket* asock, void* clientData,
                                                      std::string_view request,
                                                      std::string* extraHeaders);

// Connects to "ws://HOST:PORT/PATH" or, with TLS, "wss://HOST:PORT/PATH". `connectFn` runs when the
// server has accepted the upgrade. `verify` (may be null) says how to judge its certificate; it is
// copied, and its host name is the URL's. `proxy` is "HOST:PORT" of an HTTP proxy or null; `cookie`
// may be null. Returns null with `error` set on failure.
AsyncSocket* AsyncSocket_ConnectWebSocket(const char* url, const SSLVerifyParam* verify,
                                          const char* proxy, const char* cookie,
                                          const std::vector<std::string>& protocols,
                                          AsyncSocketConnectFn connectFn, void* clientData,
                                          const AsyncSocketPollParams* poll,
                                          AsyncSocketError* error);
AsyncSocket* AsyncSocket_ConnectWebSocketEx(const char* url, const SSLVerifyParam* verify,
                                            const char* proxy, const char* cookie,
                                            const std::vector<std::string>& protocols,
                                            AsyncSocketConnectFn connectFn, void* clientData,
                                            const AsyncSocketPollParams* poll,
                                            AsyncSocketError* error,
                                            WebSocketClientUpgradeFn clientUpgradeFn,
                                            WebSocketClientAnswerFn clientAnswerFn, void* hookArg);

// Listens (address and port as in AsyncSocket_Listen). `connectFn` runs for each WebSocket that is
// connected. Until then its failures go to the listener's error handler, which accepted sockets
// inherit. The context (null: the default one) holds the certificate for `useSSL`.
AsyncSocket* AsyncSocket_ListenWebSocket(const char* address, unsigned port, bool useSSL,
                                         const std::vector<std::string>& protocols,
                                         AsyncSocketConnectFn connectFn, void* clientData,
                                         const AsyncSocketPollParams* poll, SSL_CTX* sslContext,
                                         AsyncSocketError* error);
AsyncSocket* AsyncSocket_ListenWebSocketEx(const char* address, unsigned port, bool useSSL,
                                           const std::vector<std::string>& protocols,
                                           AsyncSocketConnectFn connectFn, void* clientData,
                                           const AsyncSocketPollParams* poll, SSL_CTX* sslContext,
                                           AsyncSocketError* error,
                                           WebSocketServerUpgradeFn serverUpgradeFn);
AsyncSocket* AsyncSocket_ListenWebSocketUnixDomain(const std::string& path, bool useSSL,
                                                   const std::vector<std::string>& protocols,
                                                   AsyncSocketConnectFn connectFn, void* clientData,
                                                   const AsyncSocketPollParams* poll,
                                                   AsyncSocketError* error);
