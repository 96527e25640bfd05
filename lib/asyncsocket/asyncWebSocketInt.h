// The record of a WebSocket. Private to this directory.
//
//     asyncWebSocket.cc           frames, once it is connected
//     asyncWebSocketHandshake.cc  how it becomes connected
#pragma once

#include <array>
#include <cstdint>
#include <set>

#include "lib/asyncsocket/asyncSocketKind.h"
#include "lib/asyncsocket/asyncWebSocket.h"
#include "lib/asyncsocket/webSocketHttp.h"
#include "lib/ssl/sslVerify.h"

struct AsyncWebSocket : AsyncSocket {
    // The socket that carries the frames, or listens. Null once this one is closed. Both have the
    // same lock, and it calls back with this one as client data.
    AsyncSocket* inner = nullptr;
    bool isClient = false;
    uint16_t closeStatus = 0;  // of the close frame that came; 0 for none
    bool closeSent = false;

    // What came from the inner socket: [encodedPos, encodedLen) isn't used yet.
    std::array<uint8_t, 16384> encodedBuf;
    size_t encodedLen = 0;
    size_t encodedPos = 0;
    bool decoding = false;
    bool recvStopped = false;  // the owner cancelled its receive
    // Not success once the peer has closed or has sent something else than frames.
    AsyncSocketError recvError = ASOCKERR_SUCCESS;

    // The frame whose header was taken.
    bool inFrame = false;
    uint8_t opcode = 0;
    uint64_t frameRemaining = 0;          // bytes of its payload
    std::array<uint8_t, 4> maskKey = {};  // zeroes for a frame without one
    unsigned maskPos = 0;                 // of the next byte in the key
    std::string pong;                     // payload of the latest ping
    bool pongDue = false;
    bool pongSending = false;
    // Random bytes for the masks of sent frames; those before maskPoolPos are used.
    std::array<uint8_t, 256> maskPool;
    size_t maskPoolPos = sizeof maskPool;

    // The handshake.
    AsyncSocketConnectFn connectFn = nullptr;
    void* clientData = nullptr;
    std::vector<std::string> protocols;
    std::optional<std::string> protocol;  // agreed on
    std::optional<std::string> uri;
    std::optional<std::string> cookie;
    int httpStatus = 0;
    bool useSSL = false;
    WebSocketHttpBuffer httpBuf;                // on its way out, or received
    void (*httpFn)(AsyncWebSocket*) = nullptr;  // runs when httpBuf is sent or received
    // Client.
    WebSocketURL url;
    bool viaProxy = false;
    std::string key;
    SSLVerifyParam verifyParams;
    WebSocketClientUpgradeFn clientUpgradeFn = nullptr;
    WebSocketClientAnswerFn clientAnswerFn = nullptr;
    void* hookArg = nullptr;
    // Server.
    SSL_CTX* sslContext = nullptr;
    WebSocketServerUpgradeFn serverUpgradeFn = nullptr;
    WebSocketHttpBuffer* responseBuf = nullptr;  // while the upgrade hook runs
    // Accepted sockets whose handshake goes on belong to their listener: their owner doesn't know
    // them yet.
    AsyncWebSocket* listener = nullptr;
    std::set<AsyncWebSocket*> halfOpen;
};

inline AsyncWebSocket* WS(AsyncSocket* asock) { return static_cast<AsyncWebSocket*>(asock); }

// ---- asyncWebSocket.cc -----------------------------------------------------------------------

AsyncWebSocket* WebSocketCreate(const AsyncSocketPollParams* poll, AsyncSocketState state);
// Tells the owner, unless the socket is closed.
void WebSocketReportError(AsyncWebSocket* ws, AsyncSocketError error);
// The error handler of the inner socket.
void WebSocketInnerErrorFn(AsyncSocketError error, AsyncSocket* inner, void* webSocket);
// Uses what encodedBuf holds, as far as the owner takes it, and asks for more. May run callbacks.
void WebSocketDecode(AsyncWebSocket* ws);

// ---- asyncWebSocketHandshake.cc --------------------------------------------------------------

int WebSocketSetCookie(AsyncSocket* asock, void* clientData, const char* path,
                       const char* sessionId);
