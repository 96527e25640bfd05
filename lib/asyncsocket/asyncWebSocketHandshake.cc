// How WebSockets become connected.
//
// A client connects the inner socket to the server or to a proxy, which it asks for a tunnel; then
// comes TLS, if the URL wants it, the upgrade request and its answer. A server reads one request on
// each accepted connection and answers it: upgrades, a helper page for certificates, and errors.
//
// Both sides read into the buffer for frames: what follows a text is already in its place.
#include <string.h>
#include <strings.h>

#include <cstdlib>
#include <utility>

#include "lib/asyncsocket/asyncWebSocketInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/ssl/ssl.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

using Step = void (*)(AsyncWebSocket*);

constexpr char kEndOfText[] = "\r\n\r\n";

// What a browser shows after the user accepted a certificate: it goes back to where that was asked.
constexpr char kCertificatePage[] =
    "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Strict//EN\"\r\n"
    " \"http://www.w3.org/TR/xhtml1/DTD/xhtml1-strict.dtd\">\r\n"
    "<html xmlns=\"http://www.w3.org/1999/xhtml\">\r\n"
    "<head>\r\n"
    "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" />\r\n"
    "<title>Certificate Helper</title>\r\n"
    "<script type=\"text/javascript\">\r\n"
    "var match = /[?&]numPages=([0-9]+)/.exec(window.location.search);\r\n"
    "var pages = match ? parseInt(match[1], 10) : 2;\r\n"
    "if (pages < 1 || pages > 4) { pages = 2; }\r\n"
    "setTimeout(function () { window.history.go(-pages); }, 1000);\r\n"
    "</script>\r\n"
    "</head>\r\n"
    "<body></body>\r\n"
    "</html>\r\n";

void SetError(AsyncSocketError* error, AsyncSocketError value) {
    if (error != nullptr) {
        *error = value;
    }
}

// ---- Texts -----------------------------------------------------------------------------------

// Sends httpBuf, then goes on with `next`.
void SendHttp(AsyncWebSocket* ws, Step next) {
    // The builders don't check each line; a text that didn't fit is caught here, before anything
    // goes out.
    if (ws->httpBuf.overflow) {
        WebSocketReportError(ws, ASOCKERR_INVALID);
        return;
    }
    // Set before the send, as `sent` may run within it. `httpBuf` is handed over by pointer and
    // measured again in `sent`, so it must stay unchanged until then.
    ws->httpFn = next;
    const auto sent = [](const void*, int length, AsyncSocket*, void* webSocket) {
        auto self = static_cast<AsyncWebSocket*>(webSocket);
        // After a short send or a close the next step doesn't come. The reference keeps the socket
        // while that step runs, since it may report an error and have the owner close it.
        if (self->state != AsyncSocketClosed &&
            static_cast<size_t>(length) == self->httpBuf.text.size()) {
            AsyncSocketReference keep(self);
            self->httpFn(self);
        }
    };
    const std::string& text = ws->httpBuf.text;
    const AsyncSocketError result =
        AsyncSocket_Send(ws->inner, text.data(), static_cast<int>(text.size()), sent, ws);
    if (result != ASOCKERR_SUCCESS) {
        WebSocketReportError(ws, result);
    }
}

// Answers a request with a status line, such as that of a 404, and a header that announces the end
// of the connection. The error is reported after the answer has gone out, since the owner is then
// to close the socket, which could cut the answer short.
void SendHttpError(AsyncWebSocket* ws, const char* statusLine) {
    ws->httpBuf = {};
    WebSocketBufferPrintf(&ws->httpBuf, "%sConnection: close\r\n\r\n", statusLine);
    SendHttp(ws, [](AsyncWebSocket* self) { WebSocketReportError(self, ASOCKERR_GENERIC); });
}

void HttpReceived(void*, int length, AsyncSocket*, void* webSocket);

// Reads behind what has come so far, and up to kMaxText in all. Callers have `encodedLen` below
// that, so at least one byte is asked for.
void ReceiveMoreHttp(AsyncWebSocket* ws) {
    const AsyncSocketError result = AsyncSocket_RecvPartial(
        ws->inner, &ws->encodedBuf[ws->encodedLen],
        static_cast<int>(WebSocketHttpBuffer::kMaxText - ws->encodedLen), HttpReceived, ws);
    if (result != ASOCKERR_SUCCESS) {
        WebSocketReportError(ws, result);
    }
}

// Collects a request or answer until its empty line, then runs the step in `httpFn`. Below 8,191
// bytes it reads on; at that length without an end, a client reports an error and a server answers
// 413. The whole text is searched each time, as the end mark may be split between two reads.
// `keep` is needed because the steps may close the socket.
void HttpReceived(void*, int length, AsyncSocket*, void* webSocket) {
    auto ws = static_cast<AsyncWebSocket*>(webSocket);
    AsyncSocketReference keep(ws);
    ws->encodedLen += static_cast<size_t>(length);
    const std::string_view text(reinterpret_cast<const char*>(ws->encodedBuf.data()),
                                ws->encodedLen);
    const size_t end = text.find(kEndOfText);
    if (end == std::string_view::npos && ws->encodedLen < WebSocketHttpBuffer::kMaxText) {
        ReceiveMoreHttp(ws);
        return;
    }
    // The steps that follow post receives of their own or start TLS on the inner socket, so this
    // one is withdrawn first.
    AsyncSocket_CancelRecvEx(ws->inner, nullptr, nullptr, nullptr, true);
    if (end != std::string_view::npos) {
        // The text keeps its empty line. Of 200 bytes with the end found at 146, httpBuf gets 150,
        // and the other 50 stay in place behind `encodedPos`, where WebSocketDecode looks for
        // frames.
        ws->encodedPos = end + strlen(kEndOfText);
        ws->httpBuf = {std::string(text.substr(0, ws->encodedPos))};
        ws->httpFn(ws);
    } else if (ws->isClient) {
        WebSocketReportError(ws, ASOCKERR_INVALID);
    } else {
        SendHttpError(ws, "HTTP/1.1 413 Request Entity Too Large\r\n");
    }
}

// Reads a text up to its empty line into httpBuf, then goes on with `next`.
void ReceiveHttp(AsyncWebSocket* ws, Step next) {
    ws->httpFn = next;
    ws->encodedLen = 0;
    ws->encodedPos = 0;
    ReceiveMoreHttp(ws);
}

// Turns a finished handshake into a connected socket, for both sides. An accepted socket leaves
// its listener's set, as it is the owner's from now on. The state changes before `connectFn`,
// which may thus send and receive at once. Decoding afterwards handles frames that came along with
// the handshake, also when the owner posted no receive; if it closed the socket, nothing is
// decoded. Callers hold a reference over all this.
void BecomeConnected(AsyncWebSocket* ws) {
    ws->httpBuf = {};
    if (ws->listener != nullptr) {
        std::exchange(ws->listener, nullptr)->halfOpen.erase(ws);
    }
    ws->state = AsyncSocketConnected;
    ws->connectFn(ws, ws->clientData);
    WebSocketDecode(ws);
}

// ---- The client ------------------------------------------------------------------------------

// What is wrong with the answer to an upgrade request; null when it is accepted.
const char* RefuseAnswer(AsyncWebSocket* ws) {
    // Besides judging, this stores the cookie and protocol of the answer in `ws`. The values of
    // `Upgrade` and `Connection` are compared without regard to case; an absent header counts as
    // empty and so fails.
    const std::string& answer = ws->httpBuf.text;
    const auto header = [&](const char* name) { return WebSocketGetHeader(answer, name); };
    const auto is = [&](const char* name, const char* value) {
        return strcasecmp(header(name).value_or("").c_str(), value) == 0;
    };
    if (ws->httpStatus != 101) {
        return "status";
    }
    if (!is("Upgrade:", "websocket") || !is("Connection:", "upgrade")) {
        return "upgrade";
    }
    // What the answer says replaces the cookie that the socket had, even by none when the answer
    // has neither header.
    ws->cookie = header("Set-Cookie:");
    if (!ws->cookie) {
        ws->cookie = header("Cookie:");
    }
    const std::optional<std::string> protocol = header("Sec-WebSocket-Protocol:");
    if (protocol && ws->clientAnswerFn != nullptr &&
        ws->clientAnswerFn(ws, ws->httpBuf, ws->hookArg)) {
        return "refused by its user";
    }
    ws->protocol = WebSocketChooseProtocol(protocol.value_or(""), ws->protocols);
    if (!ws->protocol) {
        return "protocol";
    }
    // The accept value is computed from the key of this request, so an answer from a server that
    // didn't process that key doesn't match. An absent header compares unequal too.
    if (header("Sec-WebSocket-Accept:") != WebSocketAcceptValue(ws->key)) {
        return "key";
    }
    return nullptr;
}

// Judges the answer, then connects or reports. `httpStatus` is stored before that, so the owner
// can ask for it after a refusal. The log gets the first 12 characters, "HTTP/1.1 101" for
// example.
void TakeUpgradeAnswer(AsyncWebSocket* ws) {
    AsyncSocketLog(ws, LOG_LEVEL_INFO, "Received http message - %.12s\n", ws->httpBuf.text.c_str());
    ws->httpStatus = WebSocketHttpStatus(ws->httpBuf.text);
    const char* const refusal = RefuseAnswer(ws);
    // The user's hook ran inside RefuseAnswer and may have closed the socket; the verdict no
    // longer matters then.
    if (ws->state == AsyncSocketClosed) {
        return;
    }
    if (refusal != nullptr) {
        AsyncSocketLog(ws, LOG_LEVEL_WARNING, "WebSocket upgrade failed: %s\n", refusal);
        WebSocketReportError(ws, ASOCKERR_CONNECT);
        return;
    }
    BecomeConnected(ws);
}

// Writes the upgrade request into httpBuf, sends it and waits for the answer. The key is 16 random
// bytes in Base64, 24 characters, kept in `ws` for the check of the answer. Without random bytes
// no request is sent.
void SendUpgradeRequest(AsyncWebSocket* ws) {
    uint8_t nonce[16];
    if (!Random_Crypto(sizeof nonce, nonce)) {
        AsyncSocketLog(ws, LOG_LEVEL_WARNING, "%s: Failed to generate random upgrade nonce\n",
                       "WebSocketClientSendUpgradeRequest");
        WebSocketReportError(ws, ASOCKERR_INVALID);
        return;
    }
    ws->key = Base64_EasyEncode(nonce, sizeof nonce);
    std::string protocols;
    for (const std::string& protocol : ws->protocols) {
        protocols += (protocols.empty() ? "" : ", ") + protocol;
    }
    WebSocketHttpBuffer* const request = &ws->httpBuf;
    *request = {};
    WebSocketBufferPrintf(request, "GET %s HTTP/1.1\r\n", ws->url.path.c_str());
    WebSocketBufferPrintf(request, "Upgrade: websocket\r\nConnection: Upgrade\r\n");
    WebSocketBufferPrintf(request, "Host: %s\r\n", ws->url.HostPort().c_str());
    WebSocketBufferPrintf(request, "Sec-WebSocket-Key: %s\r\n", ws->key.c_str());
    WebSocketBufferPrintf(request, "Sec-WebSocket-Protocol: %s\r\n", protocols.c_str());
    WebSocketBufferPrintf(request, "Sec-WebSocket-Version: %d\r\n", 13);
    // The hook adds its header lines here, ahead of the empty line that ends the request. If they
    // don't fit, SendHttp refuses the whole.
    if (ws->clientUpgradeFn != nullptr) {
        ws->clientUpgradeFn(ws, request, ws->hookArg);
    }
    WebSocketBufferPrintf(request, "\r\n");
    ws->httpStatus = 0;
    SendHttp(ws, [](AsyncWebSocket* self) { ReceiveHttp(self, TakeUpgradeAnswer); });
}

// Logs why the certificate was accepted. It runs after a successful handshake, so one of the four
// accepting values is expected, and any other ends at NOT_REACHED. Problems can be noted all the
// same, for instance when the checks are disabled or ignored.
void LogVerification(AsyncWebSocket* ws) {
    const SSLVerifyParam& verify = ws->verifyParams;
    if (verify.selfSigned) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO, "Host %s has a self-signed ssl certificate.\n",
                       verify.hostName.c_str());
    }
    switch (verify.status) {
        case SSLVerifyStatus::AcceptedUnverified:
            AsyncSocketLog(ws, LOG_LEVEL_INFO, "SSL checking is globally disabled.\n");
            break;
        case SSLVerifyStatus::AcceptedReportOnly:
            AsyncSocketLog(ws, LOG_LEVEL_INFO, "SSL checking is ignored due to config option.\n");
            break;
        case SSLVerifyStatus::Accepted:
            AsyncSocketLog(ws, LOG_LEVEL_INFO, "Connection verified with thumbprint: %s\n",
                           verify.actualThumbprint.c_str());
            break;
        case SSLVerifyStatus::AcceptedTrusted:
            AsyncSocketLog(ws, LOG_LEVEL_INFO, "Connection verified with certificate check.\n");
            break;
        default:
            NOT_REACHED();
    }
    if (!verify.problemText.empty()) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO,
                       "SSL connection would have failed with the following errors:\n%s\n",
                       verify.problemText.c_str());
    }
}

void LogRefusedServer(AsyncWebSocket* ws) {
    const SSLVerifyParam& verify = ws->verifyParams;
    AsyncSocketLog(ws, LOG_LEVEL_WARNING, "Could not negotiate SSL\n%s\n",
                   verify.problemText.c_str());
    if (!verify.thumbprint.empty() && !verify.actualThumbprint.empty()) {
        AsyncSocketLog(ws, LOG_LEVEL_WARNING,
                       "Expected thumbprint doesn't match actual thumbprint.\n");
        AsyncSocketLog(ws, LOG_LEVEL_WARNING,
                       "Expected thumbprint is: %s\n  Actual thumbprint is: %s\n",
                       verify.thumbprint.c_str(), verify.actualThumbprint.c_str());
    }
    AsyncSocketLog(ws, LOG_LEVEL_WARNING, "Cannot verify target host.\n");
}

// Goes on with the upgrade request over TLS, or reports the failure. ReachServer calls it directly
// with false if the handshake can't be started, so both failures take one path.
void SSLConnected(bool ok, AsyncSocket*, void* webSocket) {
    auto ws = static_cast<AsyncWebSocket*>(webSocket);
    AsyncSocketReference keep(ws);
    if (ok) {
        LogVerification(ws);
        SendUpgradeRequest(ws);
    } else {
        LogRefusedServer(ws);
        WebSocketReportError(ws, ASOCKERR_CONNECTSSL);
    }
}

// The inner socket reaches the server.
void ReachServer(AsyncWebSocket* ws) {
    if (!ws->useSSL) {
        SendUpgradeRequest(ws);
        return;
    }
    // The name to check is the URL's host, also when the connection goes through a proxy; it
    // replaces one that the caller gave. `verifyParams` is a member because the handshake may
    // outlast this call, and the logging reads the outcome from it.
    ws->verifyParams.hostName = ws->url.host;
    const AsyncSocketError result =
        AsyncSocket_StartSslConnect(ws->inner, &ws->verifyParams, nullptr, SSLConnected, ws);
    if (result != ASOCKERR_SUCCESS) {
        Warning("%s: Failed AsyncSocket_StartSslConnect: error %d\n", "WebSocketClientConnectSSL",
                result);
        SSLConnected(false, ws->inner, ws);
    }
}

// Any status but 200 means that there is no tunnel. After 200 the bytes on the inner socket go to
// the server itself, so the same steps follow as without a proxy. The log is cut at 256
// characters.
void TakeProxyAnswer(AsyncWebSocket* ws) {
    if (WebSocketHttpStatus(ws->httpBuf.text) != 200) {
        Log("SOCKET proxy response %.256s\n", ws->httpBuf.text.c_str());
        WebSocketReportError(ws, ASOCKERR_CONNECT);
        return;
    }
    ReachServer(ws);
}

// Runs when the inner socket is connected, to the server or the proxy. A proxy gets a CONNECT
// request with the server's host and port, and TLS and the upgrade wait for its answer.
void InnerConnected(AsyncSocket*, void* webSocket) {
    auto ws = static_cast<AsyncWebSocket*>(webSocket);
    AsyncSocketReference keep(ws);
    if (!ws->viaProxy) {
        ReachServer(ws);
        return;
    }
    const std::string hostPort = ws->url.HostPort();
    ws->httpBuf = {};
    WebSocketBufferPrintf(&ws->httpBuf, "CONNECT %s HTTP/1.1\r\n", hostPort.c_str());
    WebSocketBufferPrintf(&ws->httpBuf, "Host: %s\r\n\r\n", hostPort.c_str());
    SendHttp(ws, [](AsyncWebSocket* self) { ReceiveHttp(self, TakeProxyAnswer); });
}

// ---- The server ------------------------------------------------------------------------------

void SendCertificatePage(AsyncWebSocket* ws) {
    // The page takes the place of the request in httpBuf. Once it is out an error is reported, as
    // after an error answer, because this connection doesn't become a WebSocket.
    ws->httpBuf = {};
    WebSocketBufferPrintf(&ws->httpBuf,
                          "HTTP/1.1 200 OK\r\n"
                          "Content-Type: text/html\r\n"
                          "Connection: close\r\n"
                          "Content-Length: %d\r\n"
                          "\r\n"
                          "%s",
                          static_cast<int>(strlen(kCertificatePage)), kCertificatePage);
    SendHttp(ws, [](AsyncWebSocket* self) { WebSocketReportError(self, ASOCKERR_GENERIC); });
}

// Writes the answer to an upgrade request, or tells why there is none.
AsyncSocketError AnswerUpgrade(AsyncWebSocket* ws, const WebSocketRequest& request,
                               WebSocketHttpBuffer* response) {
    // The request is read from httpBuf and the answer written into a separate buffer, since the
    // header lookups and the hook need the request until the end.
    const std::string& text = ws->httpBuf.text;
    const auto header = [&](const char* name) { return WebSocketGetHeader(text, name); };
    // Stored before the hook runs, so that it can ask the socket for URI, cookie and protocol.
    ws->uri = request.target;
    ws->cookie = header("Cookie:");
    ws->protocol =
        WebSocketChooseProtocol(header("Sec-WebSocket-Protocol:").value_or(""), ws->protocols);
    const std::string key = header("Sec-WebSocket-Key:").value_or("");
    // `atoi` gives 0 for an absent or unreadable version, which is refused like any other below 8;
    // 8 and 13 pass. A protocol that both sides know and a key are needed as well.
    if (strcasecmp(header("Upgrade:").value_or("").c_str(), "websocket") != 0 ||
        atoi(header("Sec-WebSocket-Version:").value_or("").c_str()) < 8 || !ws->protocol ||
        key.empty()) {
        return ASOCKERR_INVALID;
    }
    WebSocketBufferPrintf(response,
                          "HTTP/1.1 101 Switching Protocols\r\n"
                          "Upgrade: websocket\r\nConnection: Upgrade\r\n");
    if (ws->serverUpgradeFn != nullptr) {
        std::string extraHeaders;
        // Set for the time of the hook alone: WebSocketSetCookie writes its line straight into the
        // answer, and returns 1 when there is none. Lines in `extraHeaders` come after those.
        ws->responseBuf = response;
        const AsyncSocketError result =
            ws->serverUpgradeFn(ws, ws->clientData, text, &extraHeaders);
        ws->responseBuf = nullptr;
        if (result != ASOCKERR_SUCCESS) {
            return result;
        }
        WebSocketBufferPrintf(response, "%s", extraHeaders.c_str());
    }
    WebSocketBufferPrintf(response, "Sec-WebSocket-Protocol: %s\r\n", ws->protocol->c_str());
    WebSocketBufferPrintf(response, "Sec-WebSocket-Accept: %s\r\n\r\n",
                          WebSocketAcceptValue(key).c_str());
    return response->overflow ? ASOCKERR_INVALID : ASOCKERR_SUCCESS;
}

// Decides what a request gets, in this order: an error without an answer if it can't be parsed,
// 403 for a method other than GET, the certificate page, 404 without an Upgrade header, then the
// upgrade. The page comes before the Upgrade test because a browser asks for it with a plain GET.
void TakeRequest(AsyncWebSocket* ws) {
    const std::optional<WebSocketRequest> request = WebSocketParseRequest(ws->httpBuf.text);
    if (!request) {
        WebSocketReportError(ws, ASOCKERR_INVALID);
        return;
    }
    if (request->method != "GET") {
        SendHttpError(ws, "HTTP/1.1 403 Forbidden\r\n");
        return;
    }
    const std::string path = request->Path();
    if (StrUtil_EndsWith(path, "/certAccept.html")) {
        SendCertificatePage(ws);
        return;
    }
    if (!WebSocketGetHeader(ws->httpBuf.text, "Upgrade:")) {
        SendHttpError(ws, "HTTP/1.1 404 Not Found\r\n");
        return;
    }
    WebSocketHttpBuffer response;
    const AsyncSocketError result = AnswerUpgrade(ws, *request, &response);
    if (ws->state == AsyncSocketClosed) {  // by the hook
        return;
    }
    if (result != ASOCKERR_SUCCESS) {
        WebSocketReportError(ws, result);
        return;
    }
    // The answer replaces the request here, when nothing reads that any more. The socket becomes
    // connected after the whole answer was sent, so no frame can go out ahead of it.
    ws->httpBuf = std::move(response);
    SendHttp(ws, BecomeConnected);
}

// Wraps an accepted inner socket in a WebSocket of its own, which takes over the listener's
// handlers, client data, protocols and hook, and waits for the request. `keep` holds it in case it
// is closed before this returns.
void InnerAccepted(AsyncSocket* inner, void* webSocket) {
    auto listener = static_cast<AsyncWebSocket*>(webSocket);
    AsyncWebSocket* ws = WebSocketCreate(&inner->pollParams, AsyncSocketConnecting);
    AsyncSocketReference keep(ws);
    ws->inner = inner;
    ws->errorFn = listener->errorFn;
    ws->errorClientData = listener->errorClientData;
    ws->connectFn = listener->connectFn;
    ws->clientData = listener->clientData;
    ws->protocols = listener->protocols;
    ws->serverUpgradeFn = listener->serverUpgradeFn;
    // Both directions are set together: the listener's Close closes the members of `halfOpen`, and
    // a member uses `listener` to leave the set.
    ws->listener = listener;
    listener->halfOpen.insert(ws);
    AsyncSocket_SetErrorFn(inner, WebSocketInnerErrorFn, ws);
    // A connection that can't start TLS is closed without a word to the owner; Close takes it out
    // of `halfOpen`.
    if (listener->useSSL && !AsyncSocket_AcceptSSL(inner, listener->sslContext)) {
        AsyncSocket_Close(ws);
        return;
    }
    ReceiveHttp(ws, TakeRequest);
}

std::vector<std::string> OrDefault(const std::vector<std::string>& protocols) {
    return !protocols.empty() ? protocols
                              : std::vector<std::string>(std::begin(webSocketDefaultProtocols),
                                                         std::end(webSocketDefaultProtocols));
}

// `listen` makes the inner listener, given its callback and client data.
template <typename Listen>
AsyncSocket* ListenWebSocket(bool useSSL, const std::vector<std::string>& protocols,
                             AsyncSocketConnectFn connectFn, void* clientData,
                             const AsyncSocketPollParams* poll, SSL_CTX* sslContext,
                             AsyncSocketError* error, WebSocketServerUpgradeFn serverUpgradeFn,
                             Listen listen) {
    if (connectFn == nullptr) {
        Warning("SOCKET invalid arguments to listen!\n");
        SetError(error, ASOCKERR_INVALID);
        return nullptr;
    }
    AsyncWebSocket* ws = WebSocketCreate(poll, AsyncSocketListening);
    AsyncSocketScope hold(ws);  // no connection comes before everything is in place
    ws->useSSL = useSSL;
    ws->sslContext = sslContext;
    ws->protocols = OrDefault(protocols);
    ws->connectFn = connectFn;
    ws->clientData = clientData;
    ws->serverUpgradeFn = serverUpgradeFn;
    ws->inner = listen(InnerAccepted, ws);
    // `listen` was given the caller's `error`, so nothing is set here; the socket made above just
    // has to go.
    if (ws->inner == nullptr) {
        AsyncSocket_Close(ws);
        return nullptr;
    }
    AsyncSocket_SetErrorFn(ws->inner, WebSocketInnerErrorFn, ws);
    return ws;
}

}  // namespace

// Adds formatted text whole or not at all. With 8,000 bytes held, 191 more fit and 192 set
// `overflow`, after which even short texts are dropped, so no later line can follow a gap. The
// text stays within kMaxText, so the subtraction can't wrap.
void WebSocketBufferPrintf(WebSocketHttpBuffer* buffer, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    buffer->overflow |= text.size() > WebSocketHttpBuffer::kMaxText - buffer->text.size();
    if (!buffer->overflow) {
        buffer->text += text;
    }
}

// Works during the server's hook, when `responseBuf` is set. It returns 0 on success and 1
// otherwise. Path and ID must not hold CR, LF or a semicolon: the first two would break the header
// line, the last would begin another attribute of the cookie.
int WebSocketSetCookie(AsyncSocket* asock, void*, const char* path, const char* sessionId) {
    WebSocketHttpBuffer* const response = WS(asock)->responseBuf;
    const auto breaksLine = [](const char* text) { return strpbrk(text, "\r\n;") != nullptr; };
    if (response == nullptr || path == nullptr || sessionId == nullptr || breaksLine(path) ||
        breaksLine(sessionId)) {
        return 1;
    }
    WebSocketBufferPrintf(response, "Set-Cookie: session=%s; Path=%s; HttpOnly; Secure\r\n",
                          sessionId, path);
    return 0;
}

// ---- Public calls ----------------------------------------------------------------------------

AsyncSocket* AsyncSocket_ConnectWebSocketEx(const char* url, const SSLVerifyParam* verify,
                                            const char* proxy, const char* cookie,
                                            const std::vector<std::string>& protocols,
                                            AsyncSocketConnectFn connectFn, void* clientData,
                                            const AsyncSocketPollParams* poll,
                                            AsyncSocketError* error,
                                            WebSocketClientUpgradeFn clientUpgradeFn,
                                            WebSocketClientAnswerFn clientAnswerFn, void* hookArg) {
    // Set in advance for the early returns below. No socket exists until the arguments are
    // checked, so these have nothing to close.
    SetError(error, ASOCKERR_INVALID);
    if (url == nullptr || connectFn == nullptr) {
        Warning("SOCKET invalid arguments to connect!\n");
        return nullptr;
    }
    std::optional<WebSocketProxy> through;
    // A null proxy leaves `through` empty, which means a direct connection; one that can't be
    // parsed fails the call.
    if (proxy != nullptr && !(through = WebSocketParseProxy(proxy))) {
        Warning("SOCKET invalid proxy to connect!\n");
        return nullptr;
    }
    const std::optional<WebSocketURL> parsed = WebSocketParseURL(url);
    if (!parsed) {
        Warning("SOCKET invalid URL to connect!\n");
        return nullptr;
    }
    const char* const scheme = parsed->useSSL ? "wss" : "ws";
    const int port = static_cast<int>(parsed->port);
    if (through) {
        Log("SOCKET connect to %s://%s:%d via proxy http://%s:%d\n", scheme, parsed->host.c_str(),
            port, through->host.c_str(), static_cast<int>(through->port));
    } else {
        Log("SOCKET connect to %s://%s:%d\n", scheme, parsed->host.c_str(), port);
    }
    AsyncWebSocket* ws = WebSocketCreate(poll, AsyncSocketConnecting);
    AsyncSocketScope hold(ws);  // the connection isn't established before everything is in place
    ws->isClient = true;
    ws->url = *parsed;
    ws->uri = parsed->path;
    ws->useSSL = parsed->useSSL;
    ws->viaProxy = through.has_value();
    ws->protocols = OrDefault(protocols);
    ws->connectFn = connectFn;
    ws->clientData = clientData;
    ws->clientUpgradeFn = clientUpgradeFn;
    ws->clientAnswerFn = clientAnswerFn;
    ws->hookArg = hookArg;
    if (cookie != nullptr) {
        ws->cookie = cookie;
    }
    if (verify != nullptr) {
        ws->verifyParams = *verify;
    }
    // The inner socket connects to the proxy if there is one; InnerConnected then asks for the
    // tunnel to the URL's host.
    const std::string& host = through ? through->host : parsed->host;
    const unsigned hostPort = through ? through->port : parsed->port;
    ws->inner = AsyncSocket_Connect(host.c_str(), hostPort, InnerConnected, ws, poll, error);
    if (ws->inner == nullptr) {
        Log("SOCKET Failed to connect host '%s' and port %u\n", host.c_str(), hostPort);
        AsyncSocket_Close(ws);
        return nullptr;
    }
    AsyncSocket_SetErrorFn(ws->inner, WebSocketInnerErrorFn, ws);
    return ws;
}

AsyncSocket* AsyncSocket_ConnectWebSocket(const char* url, const SSLVerifyParam* verify,
                                          const char* proxy, const char* cookie,
                                          const std::vector<std::string>& protocols,
                                          AsyncSocketConnectFn connectFn, void* clientData,
                                          const AsyncSocketPollParams* poll,
                                          AsyncSocketError* error) {
    return AsyncSocket_ConnectWebSocketEx(url, verify, proxy, cookie, protocols, connectFn,
                                          clientData, poll, error, nullptr, nullptr, nullptr);
}

AsyncSocket* AsyncSocket_ListenWebSocketEx(const char* address, unsigned port, bool useSSL,
                                           const std::vector<std::string>& protocols,
                                           AsyncSocketConnectFn connectFn, void* clientData,
                                           const AsyncSocketPollParams* poll, SSL_CTX* sslContext,
                                           AsyncSocketError* error,
                                           WebSocketServerUpgradeFn serverUpgradeFn) {
    // The lambda runs before ListenWebSocket returns, so it may capture the arguments by
    // reference. `accepted` and `ws` are InnerAccepted and the new listener.
    return ListenWebSocket(useSSL, protocols, connectFn, clientData, poll, sslContext, error,
                           serverUpgradeFn, [&](AsyncSocketConnectFn accepted, void* ws) {
                               return AsyncSocket_Listen(address, port, accepted, ws, poll, error);
                           });
}

AsyncSocket* AsyncSocket_ListenWebSocket(const char* address, unsigned port, bool useSSL,
                                         const std::vector<std::string>& protocols,
                                         AsyncSocketConnectFn connectFn, void* clientData,
                                         const AsyncSocketPollParams* poll, SSL_CTX* sslContext,
                                         AsyncSocketError* error) {
    return AsyncSocket_ListenWebSocketEx(address, port, useSSL, protocols, connectFn, clientData,
                                         poll, sslContext, error, nullptr);
}

AsyncSocket* AsyncSocket_ListenWebSocketUnixDomain(const std::string& path, bool useSSL,
                                                   const std::vector<std::string>& protocols,
                                                   AsyncSocketConnectFn connectFn, void* clientData,
                                                   const AsyncSocketPollParams* poll,
                                                   AsyncSocketError* error) {
    // No context and no hook: `useSSL` then means the default context, and AnswerUpgrade judges
    // the upgrade requests alone.
    return ListenWebSocket(useSSL, protocols, connectFn, clientData, poll, nullptr, error, nullptr,
                           [&](AsyncSocketConnectFn accepted, void* ws) {
                               return AsyncSocket_ListenUnixDomain(path, accepted, ws, poll, error);
                           });
}
