/*
 * Runs a WebSocket listener on localhost and checks it from the other end. The first tests use a
 * plain TCP peer, so that requests, answers and frames are compared byte for byte; later ones let
 * the library's own client connect, for large data, hooks and TLS. A test listens first, then
 * dials and upgrades, after which server_ holds the accepted socket and collects what it receives,
 * sends and fails with. Nothing moves unless RunPasses or RunUntil runs the loop, so the place of
 * these calls decides what the server has seen.
 */
#include "lib/asyncsocket/asyncWebSocket.h"

#include <sys/socket.h>
#include <unistd.h>

#include <functional>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/misc/descriptor.h"
#include "lib/ssl/testing/sslTest.h"

namespace {

using Lengths = std::vector<int>;

std::string Url(AsyncSocket* listener, const char* scheme = "ws", const char* path = "/") {
    return std::string(scheme) + "://localhost:" + std::to_string(AsyncSocket_GetPort(listener)) +
           path;
}

// A listener, and a peer that speaks to it byte by byte.
class AsyncWebSocketTest : public AsyncSocketTest {
  protected:
    // Port 0 lets the system pick a free port, so Url and Dial ask the listener for it. server_ is
    // client data for both callbacks: it gets the accepted socket as well as the errors of
    // handshakes that fail.
    void Listen(const std::vector<std::string>& protocols = {}) {
        AsyncSocketError error;
        listener_ =
            AsyncSocket_ListenWebSocket("localhost", 0, false, protocols, SocketOwner::Connected,
                                        &server_, nullptr, nullptr, &error);
        ASSERT_NE(nullptr, listener_) << AsyncSocket_Err2String(error);
        AsyncSocket_SetErrorFn(listener_, HandshakeFailed, &server_);
    }
    void TearDown() override {
        server_.Close();
        AsyncSocket_Close(listener_);
        AsyncSocketTest::TearDown();
    }
    // A socket whose handshake fails hasn't been handed to an owner, so it is closed here, after
    // the error was recorded.
    static void HandshakeFailed(AsyncSocketError error, AsyncSocket* asock, void* owner) {
        SocketOwner::Failed(error, asock, owner);
        AsyncSocket_Close(asock);
    }

    void Dial() {
        SocketOwner dialer;
        const auto stay = [](AsyncSocket*, void*) {};
        dialer.asock =
            AsyncSocket_Connect("localhost", static_cast<unsigned>(AsyncSocket_GetPort(listener_)),
                                stay, nullptr, nullptr, nullptr);
        ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForConnection(dialer.asock, -1));
        // dialer ends with this function. The duplicate is a descriptor of its own for the same
        // connection, which the tests can write, read and close without an AsyncSocket.
        peer_.Reset(dup(AsyncSocket_GetFd(dialer.asock)));
        // Bytes left over from the connection before would be taken for an answer on this one.
        got_.clear();
    }
    void Write(const std::string& bytes) {
        EXPECT_EQ(static_cast<ssize_t>(bytes.size()),
                  write(peer_.Get(), bytes.data(), bytes.size()));
    }
    // All that has come, once it has this many bytes or the server has closed.
    std::string Read(size_t length) {
        bool closed = false;
        // The condition is tried again and again while the server runs, so recv must not block. It
        // returns 0 at the end of the stream and -1 when nothing is waiting, which leaves closed
        // false and keeps the wait going.
        RunUntil([&] {
            char buffer[1024];
            ssize_t got;
            while ((got = recv(peer_.Get(), buffer, sizeof buffer, MSG_DONTWAIT)) > 0) {
                got_.append(buffer, static_cast<size_t>(got));
            }
            closed = got == 0;
            return closed || got_.size() >= length;
        });
        // Everything that came is returned, even beyond length, so a comparison also catches
        // surplus bytes. got_ is left empty for the next call.
        return std::exchange(got_, {});
    }
    std::string Ask(const std::string& request) {
        Dial();
        Write(request);
        // No answer reaches SIZE_MAX bytes, so this reads until the server closes.
        return Read(SIZE_MAX);
    }
    // The request differs from the plainest form on purpose of the checks: another case in the
    // Upgrade value, a list in Connection, and a protocol that is only second in its list. The
    // listener was given no protocols, and still "binary" is agreed on.
    void Upgrade() {
        Dial();
        Write(
            "GET /path?query HTTP/1.1\r\nHost: localhost\r\nUpgrade: WebSocket\r\n"
            "Connection: keep-alive, Upgrade\r\nSec-WebSocket-Version: 13\r\n"
            "Sec-WebSocket-Protocol: other, binary\r\n"
            "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nCookie: a=b\r\n\r\n");
        const std::string expected =
            "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
            "Sec-WebSocket-Protocol: binary\r\n"
            "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n";
        EXPECT_EQ(expected, Read(expected.size()));
        // The peer can have the answer before the connect callback has run. The wait only works if
        // server_ held no socket before, so tests that upgrade repeatedly close it in between.
        RunUntil([&] { return server_.asock != nullptr; });
    }

    SocketOwner server_;
    AsyncSocket* listener_ = nullptr;
    Descriptor peer_;
    std::string got_;
};

TEST_F(AsyncWebSocketTest, ServesRequests) {
    Listen();
    // Lacks both the protocol and the key. Two cases below add just one of them, and both are
    // closed without an answer.
    const std::string upgrade =
        "GET / HTTP/1.1\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n";
    // The long request is 5 + 8186 = 8191 bytes without the blank line that ends a header, so the
    // 413 has to come while the header is still incomplete.
    struct {
        std::string request;
        const char* answer;
        int error;
    } const cases[] = {
        {"POST / HTTP/1.1\r\n\r\n", "HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n",
         ASOCKERR_GENERIC},
        {"GET /certAccept.htm HTTP/1.1\r\n\r\n",
         "HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n", ASOCKERR_GENERIC},
        {"GET /" + std::string(8186, 'x'),
         "HTTP/1.1 413 Request Entity Too Large\r\nConnection: close\r\n\r\n", ASOCKERR_GENERIC},
        {"\r\n\r\n", "", ASOCKERR_INVALID},
        {upgrade + "Sec-WebSocket-Protocol: binary\r\n\r\n", "", ASOCKERR_INVALID},
        {upgrade + "Sec-WebSocket-Key: x\r\n\r\n", "", ASOCKERR_INVALID},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.request.substr(0, 40));
        EXPECT_EQ(c.answer, Ask(c.request));
        // Exactly one error for each request. Taking the list out empties it for the next case.
        EXPECT_EQ(Lengths{c.error}, std::exchange(server_.errors, {}));
    }
    const std::string page = Ask("GET /x/certAccept.html?numPages=3 HTTP/1.1\r\n\r\n");
    // The body starts after the four bytes of the blank line. The search below joins the length,
    // that blank line and the doctype, so it also proves that Content-Length is the last header
    // and counts the body alone.
    const size_t body = page.find("\r\n\r\n") + 4;
    EXPECT_NE(std::string::npos,
              page.find("\r\nContent-Length: " + std::to_string(page.size() - body) +
                        "\r\n\r\n<!DOCTYPE"));
}

TEST_F(AsyncWebSocketTest, ExchangesFrames) {
    Listen();
    Upgrade();
    EXPECT_EQ("/path?query", AsyncSocket_GetWebSocketURI(server_.asock));
    EXPECT_EQ("a=b", AsyncSocket_GetWebSocketCookie(server_.asock));
    const std::string key("\1\2\3\4");
    // Gives what follows the length in a masked frame: the key, then the payload XORed with it.
    // "abc" is 61 62 63, which with the key 01 02 03 04 becomes 60 60 60.
    const auto masked = [&](std::string payload) {
        for (size_t i = 0; i < payload.size(); i++) {
            payload[i] ^= key[i % 4];
        }
        return key + payload;
    };
    // A message in two frames with a ping and a pong between them, byte by byte.
    const std::string frames = "\x02\x83" + masked("abc") + "\x89\x82" + masked("hi") + "\x8A\x82" +
                               masked("no") + std::string("\x80\xFE\x00\x03", 4) + masked("def");
    // The server gets a turn after each byte, so headers, keys and payloads are all split. 02 83
    // starts a binary message of 3 masked bytes that isn't final; 80 FE 00 03 ends it, with its
    // length of 3 in the 16-bit form.
    for (char byte : frames) {
        Write({byte});
        RunPasses(1);
    }
    // The ping's payload comes back unmasked, as a server sends it. The pong gets no reply, and
    // neither frame disturbs the message around it.
    EXPECT_EQ("\x8A\x02hi", Read(4));
    EXPECT_EQ("abcdef", server_.received);
    // The lengths sit at the borders of the three forms: 125 is the largest in the first length
    // byte, 126 the smallest after 7E in 16 bits, 65536 the smallest after 7F in 64 bits. Headers
    // with zero bytes need an explicit size, or the string would end early.
    for (const auto& [length, header] : {std::pair{125, std::string("\x82\x7D")},
                                         {126, std::string("\x82\x7E\0\x7E", 4)},
                                         {65536, std::string("\x82\x7F\0\0\0\0\0\1\0\0", 10)}}) {
        const std::string payload(static_cast<size_t>(length), 'x');
        EXPECT_EQ(ASOCKERR_SUCCESS, server_.Send(payload));
        EXPECT_EQ(header + payload, Read(header.size() + payload.size()));
        // The send callback counts the payload without its header.
        EXPECT_EQ(Lengths{length}, std::exchange(server_.sent, {}));
    }
    server_.Close();
    // 03 E8 is 1000, the status of a normal close.
    EXPECT_EQ("\x88\x02\x03\xE8", Read(SIZE_MAX));
}

TEST_F(AsyncWebSocketTest, EndsOnCloseAndOnBrokenFrames) {
    Listen();
    // Masked cases use a key of zeroes, so their payload stays legible. Status 4000 (0F A0) is
    // echoed. An unmasked close frame still counts as one, but is answered with 1002 (03 EA). One
    // without a status is reported as 1005. The long ping fails on its first two bytes, as FE
    // announces more than the 125 bytes a control frame may have.
    struct {
        const char* what;
        std::string bytes;
        int error;
        uint16_t status;
        std::string answer;
    } const cases[] = {
        {"close", std::string("\x88\x82\0\0\0\0\x0F\xA0", 8), ASOCKERR_REMOTE_DISCONNECT, 4000,
         "\x88\x02\x0F\xA0"},
        {"plain close", "\x88\x02\x03\xEE", ASOCKERR_REMOTE_DISCONNECT, 1006, "\x88\x02\x03\xEA"},
        {"empty close", std::string("\x88\x80\0\0\0\0", 6), ASOCKERR_REMOTE_DISCONNECT, 1005,
         "\x88\x02\x03\xE8"},
        {"text", std::string("\x81\x81\0\0\0\0x", 7), ASOCKERR_INVALID, 0, "\x88\x02\x03\xE8"},
        {"compressed", std::string("\xC2\x81\0\0\0\0x", 7), ASOCKERR_INVALID, 0,
         "\x88\x02\x03\xE8"},
        {"plain data", "\x82\x01x", ASOCKERR_INVALID, 0, "\x88\x02\x03\xE8"},
        {"long ping", "\x89\xFE", ASOCKERR_INVALID, 0, "\x88\x02\x03\xE8"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Upgrade();
        Write(c.bytes);
        RunUntil([&] { return !server_.errors.empty(); });
        // More passes after the first error, so that a second report would show up in the
        // comparison.
        RunPasses();
        EXPECT_EQ(Lengths{c.error}, std::exchange(server_.errors, {}));
        EXPECT_EQ(c.status, AsyncSocket_GetWebSocketCloseStatus(server_.asock));
        server_.Close();
        // Reads to the end of the stream, so a second close frame would be noticed too.
        EXPECT_EQ(c.answer, Read(SIZE_MAX));
    }
}

TEST_F(AsyncWebSocketTest, TellsTheEndOnce) {
    Listen();
    const std::string unread = "unread";
    for (bool lowLatency : {false, true}) {
        for (bool announced : {true, false}) {
            SCOPED_TRACE(std::string(lowLatency ? "at once" : "later") +
                         (announced ? ", after a close frame" : ""));
            Upgrade();
            AsyncSocket_SetSendLowLatencyMode(server_.asock, lowLatency);
            // The peer never reads this. Closing a TCP socket that has unread data sends a reset,
            // so the passes below must deliver it before peer_ is closed.
            EXPECT_EQ(ASOCKERR_SUCCESS, server_.Send(unread));
            RunPasses();
            if (announced) {
                Write("\x88\x02\x03\xEE");
            }
            peer_.Reset();  // answers everything with a reset
            if (announced) {
                RunPasses();
                // The end was already told through the error handler; a later receive returns it,
                // and must not report it again.
                EXPECT_EQ(ASOCKERR_REMOTE_DISCONNECT, server_.RecvPartial());
                RunPasses();
            }
            // Without a close frame no pass has run since the peer went away, so the server finds
            // out at the earliest while closing. The owner must not be called for that.
            server_.Close();
            EXPECT_EQ(announced ? Lengths{ASOCKERR_REMOTE_DISCONNECT} : Lengths{},
                      std::exchange(server_.errors, {}));
        }
    }
}

TEST_F(AsyncWebSocketTest, TalksToItself) {
    Listen({"first", "second"});
    SocketOwner client;
    AsyncSocketError error;
    client.asock = AsyncSocket_ConnectWebSocket(Url(listener_).c_str(), nullptr, nullptr, nullptr,
                                                {"second", "first"}, SocketOwner::Connected,
                                                &client, nullptr, &error);
    ASSERT_NE(nullptr, client.asock) << AsyncSocket_Err2String(error);
    RunUntil([&] { return AsyncSocket_GetState(client.asock) == AsyncSocketConnected; });
    EXPECT_EQ(101, AsyncSocket_GetWebSocketError(client.asock));
    // Both sides know both protocols but in opposite order, and the listener's order decides.
    EXPECT_EQ("first", AsyncSocket_GetWebSocketProtocol(client.asock));
    // Far more than encodedBuf holds, so decoding takes many rounds. i * 7 repeats every 256 bytes
    // and i / 256 shifts each repetition by one: byte 0 is 0, byte 256 is 1. Lost or swapped
    // blocks therefore change the data.
    std::string data(1'000'000, 0);
    for (size_t i = 0; i < data.size(); i++) {
        data[i] = static_cast<char>(i * 7 + i / 256);
    }
    EXPECT_EQ(ASOCKERR_SUCCESS, client.Send(data));
    RunUntil([&] { return server_.received.size() >= data.size(); });
    // EXPECT_EQ would print both strings of a million bytes on failure.
    EXPECT_TRUE(data == server_.received);

    // Data that waits isn't overtaken by the end of the stream, and comes at once when asked for.
    AsyncSocket_CancelRecvEx(client.asock, nullptr, nullptr, nullptr, true);
    client.received.clear();
    EXPECT_EQ(ASOCKERR_SUCCESS, server_.Send(data));
    RunPasses();
    EXPECT_EQ(ASOCKERR_SUCCESS, client.Recv(10));
    // 20 bytes are more than one receive of 10, so the data has to keep coming after the first.
    RunUntil([&] { return client.received.size() >= 20; });
    AsyncSocket_SetCloseOptions(server_.asock, 60'000, nullptr);
    RunUntil([&] { return client.received.size() == data.size(); });
    EXPECT_TRUE(data == client.received);
    server_.Close();
    RunUntil([&] { return !client.errors.empty(); });
    EXPECT_EQ(Lengths{ASOCKERR_REMOTE_DISCONNECT}, client.errors);
    EXPECT_EQ(1000, AsyncSocket_GetWebSocketCloseStatus(client.asock));
}

TEST_F(AsyncWebSocketTest, RunsTheHooks) {
    // Static, because the hook is a plain function pointer and its lambda can't capture.
    static std::string request;
    AsyncSocketError error;
    const auto judge = [](AsyncSocket* asock, void*, std::string_view text, std::string* extra) {
        request = text;
        *extra = "X-Server: yes\r\n";
        // A path with a line break would add a header of its own to the answer, so it is rejected
        // with 1. The cookie set after it is the one the client finds below.
        EXPECT_EQ(1, AsyncSocket_SetWebSocketCookie(asock, nullptr, "/\r\nX: y", "id"));
        EXPECT_EQ(0, AsyncSocket_SetWebSocketCookie(asock, nullptr, "/", "id"));
        return text.find("refuse") == std::string_view::npos ? ASOCKERR_SUCCESS : ASOCKERR_GENERIC;
    };
    listener_ = AsyncSocket_ListenWebSocketEx("localhost", 0, false, {}, SocketOwner::Connected,
                                              &server_, nullptr, nullptr, &error, judge);
    ASSERT_NE(nullptr, listener_);
    const auto addHeader = [](AsyncSocket*, WebSocketHttpBuffer* text, void*) {
        WebSocketBufferPrintf(text, "X-Client: yes\r\n");
    };
    const auto refuse = [](AsyncSocket*, const WebSocketHttpBuffer& answer, void* refused) {
        EXPECT_NE(std::string::npos, answer.text.find("\r\nX-Server: yes\r\n"));
        return *static_cast<bool*>(refused);
    };
    for (bool refused : {false, true}) {
        SocketOwner client;
        // The hooks get the address of refused, which stays valid because the wait below ends the
        // handshake within the same round.
        client.Take(AsyncSocket_ConnectWebSocketEx(Url(listener_).c_str(), nullptr, nullptr,
                                                   nullptr, {}, SocketOwner::Connected, &client,
                                                   nullptr, &error, addHeader, refuse, &refused));
        RunUntil([&] {
            return AsyncSocket_GetState(client.asock) == AsyncSocketConnected ||
                   !client.errors.empty();
        });
        // The server has accepted in both rounds; in the second it is the client's own hook that
        // turns the answer down. The cookie can be read even then.
        EXPECT_EQ(refused ? Lengths{ASOCKERR_CONNECT} : Lengths{}, client.errors);
        EXPECT_EQ("session=id; Path=/; HttpOnly; Secure",
                  AsyncSocket_GetWebSocketCookie(client.asock));
        EXPECT_NE(std::string::npos, request.find("\r\nX-Client: yes\r\n"));
    }
    SocketOwner stranger;  // who gets a page instead
    stranger.Take(AsyncSocket_ConnectWebSocket(Url(listener_, "ws", "/certAccept.html").c_str(),
                                               nullptr, nullptr, nullptr, {},
                                               SocketOwner::Connected, &stranger, nullptr, &error));
    RunUntil([&] { return !stranger.errors.empty(); });
    EXPECT_EQ(Lengths{ASOCKERR_CONNECT}, stranger.errors);
    // A page is a complete HTTP answer, so the client keeps its status although the connect
    // failed.
    EXPECT_EQ(200, AsyncSocket_GetWebSocketError(stranger.asock));
    SocketOwner client;
    client.Take(AsyncSocket_ConnectWebSocket(Url(listener_, "ws", "/refuse").c_str(), nullptr,
                                             nullptr, nullptr, {}, SocketOwner::Connected, &client,
                                             nullptr, &error));
    RunUntil([&] { return !client.errors.empty(); });
    // The word is in the path, so judge refuses. Unlike with the page, the client sees this as a
    // disconnect.
    EXPECT_EQ(Lengths{ASOCKERR_REMOTE_DISCONNECT}, client.errors);
}

TEST_F(AsyncWebSocketTest, EncryptsAndVerifies) {
    TestAuthority authority;
    // The name in the certificate is the host that Url puts in the address.
    authority.Sign("server", "/CN=localhost", "");
    SSL_CTX* context = authority.Context("server");
    AsyncSocketError error;
    listener_ = AsyncSocket_ListenWebSocket("localhost", 0, true, {}, SocketOwner::Connected,
                                            &server_, nullptr, context, &error);
    ASSERT_NE(nullptr, listener_);
    // Only the thumbprint differs between the rounds, so it decides whether the client accepts the
    // certificate.
    for (bool known : {true, false}) {
        SSLVerifyParam verify;
        verify.thumbprint = known ? authority.Thumbprint("server") : "";
        SocketOwner client;
        client.Take(AsyncSocket_ConnectWebSocket(Url(listener_, "wss").c_str(), &verify, nullptr,
                                                 nullptr, {}, SocketOwner::Connected, &client,
                                                 nullptr, &error));
        RunUntil([&] {
            return AsyncSocket_GetState(client.asock) == AsyncSocketConnected ||
                   !client.errors.empty();
        });
        EXPECT_EQ(known ? Lengths{} : Lengths{ASOCKERR_CONNECTSSL}, client.errors);
        if (known) {
            const std::string text = "secret";
            EXPECT_EQ(ASOCKERR_SUCCESS, client.Send(text));
            RunUntil([&] { return server_.received == text; });
        }
    }
    SSL_FreeContext(context);
}

// Who listens no longer is never called, also not for a handshake that had begun.
TEST_F(AsyncWebSocketTest, ClosesHalfOpenSocketsWithTheListener) {
    Listen();
    Dial();
    // An unfinished request keeps the handshake waiting. The passes let the server accept the
    // connection and read this much, which makes the socket one of the listener's half-open ones.
    Write("GET ");
    RunPasses();
    // Set to null first, so that TearDown doesn't close the same listener again.
    AsyncSocket_Close(std::exchange(listener_, nullptr));
    // Ends only when the server closes the connection, and no byte of an answer may come before
    // that.
    EXPECT_EQ("", Read(SIZE_MAX));
    EXPECT_EQ(nullptr, server_.asock);
    EXPECT_EQ(Lengths{}, server_.errors);
}

}  // namespace
