// Sockets against programs that others wrote. A peer that isn't installed is skipped: Debian's
// python3-websockets and tinyproxy, and the package "ws" of Node.js on NODE_PATH.
#include <netinet/in.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "lib/asyncsocket/asyncWebSocket.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testPort.h"
#include "lib/ssl/testing/sslTest.h"

namespace {

// The scripts hold their own copies of this size and pattern (256 byte values times 1000, and a
// length of 256000), so a change here has to be made in both of them too.
constexpr int kMessage = 256'000;  // bytes that the scripts exchange, 0 to 255 over and over
// Also written out in both scripts. It lies in the range 4000 to 4999 that the WebSocket protocol
// leaves to applications, so seeing it shows that the script's own close came through.
constexpr int kStatus = 4001;      // with which they close

// Each runs as "client URL" or "server"; a server prints its port.
struct Peer {
    const char* name;
    // Goes to the shell unquoted, so that it splits into the program and its option.
    const char* command;  // before the script
    // A one-line program for the same interpreter. It fails if the library can't be loaded, and
    // the test is then skipped.
    const char* probe;
    const char* script;
};
// In both scripts the client sends the message as two fragments, of 1000 bytes and the rest, and
// compares what comes back. The server echoes each message as it arrives and closes once it has
// counted 256000 bytes. The clients send nothing before their ping is answered, and the Python
// server doesn't read before that either, so a socket that ignored pings would stall the test. The
// servers listen on port 0 and print the port they were given.
constexpr Peer kPeers[] = {
    {"python3-websockets", "/usr/bin/python3 -c", "import websockets", R"(
import asyncio, sys, websockets
data = bytes(range(256)) * 1000
async def client():
    async with websockets.connect(sys.argv[2], subprotocols=['binary'], max_size=None) as ws:
        await (await ws.ping())
        await ws.send([data[:1000], data[1000:]])
        got = b''
        while len(got) < len(data):
            got += await ws.recv()
        assert got == data
        await ws.close(4001)
async def serve(ws):
    await (await ws.ping())
    got = 0
    while got < len(data):
        message = await ws.recv()
        got += len(message)
        await ws.send(message)
    await ws.close(4001)
async def server():
    async with websockets.serve(serve, '127.0.0.1', 0, subprotocols=['binary'],
                                max_size=None) as s:
        print(s.sockets[0].getsockname()[1], flush=True)
        await asyncio.Future()
asyncio.run(client() if sys.argv[1] == 'client' else server())
)"},
    {"ws", "node -e", "require('ws')", R"(
const WebSocket = require('ws');
const data = Buffer.from(Array.from({length: 256000}, (_, i) => i % 256));
if (process.argv[1] == 'client') {
    const ws = new WebSocket(process.argv[2], 'binary');
    let got = Buffer.alloc(0);
    ws.on('open', () => ws.ping('hello'));
    ws.on('pong', () => {
        ws.send(data.slice(0, 1000), {fin: false});
        ws.send(data.slice(1000), {fin: true});
    });
    ws.on('message', (message) => {
        got = Buffer.concat([got, message]);
        if (got.length == data.length) {
            if (!got.equals(data)) process.exit(1);
            ws.close(4001);
        }
    });
} else {
    const server = new WebSocket.Server({host: '127.0.0.1', port: 0},
                                        () => console.log(server.address().port));
    server.on('connection', (ws) => {
        let got = 0;
        ws.ping('hello');
        ws.on('message', (message) => {
            ws.send(message);
            if ((got += message.length) == data.length) ws.close(4001);
        });
    });
}
)"},
};

// Makes one shell word of any text. Within single quotes only the quote itself is special, so each
// one closes the string, adds an escaped quote and opens it again: it's becomes 'it'\''s'.
std::string Quote(const std::string& text) {
    std::string quoted = "'";
    for (char c : text) {
        quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
    }
    return quoted + "'";
}

bool Runs(const std::string& command) {
    return system((command + " >/dev/null 2>&1").c_str()) == 0;  // NOLINT
}

// A shell command that runs beside the test, and is ended with it.
class Child {
  public:
    // The child's standard output becomes the write end of a pipe, whose read end stays here for
    // ReadLine.
    explicit Child(const std::string& command) {
        int output[2];
        EXPECT_EQ(0, pipe(output));
        output_ = fdopen(output[0], "r");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, output[1], 1);
        posix_spawn_file_actions_addclose(&actions, output[0]);
        // With exec the shell is replaced, so pid_ is the command itself and the kill in the
        // destructor reaches it. The death signal covers a test that dies before its destructors
        // run.
        const std::string line = "exec setpriv --pdeathsig KILL " + command;
        const char* arguments[] = {"sh", "-c", line.c_str(), nullptr};
        EXPECT_EQ(0, posix_spawn(&pid_, "/bin/sh", &actions, nullptr, const_cast<char**>(arguments),
                                 environ));
        posix_spawn_file_actions_destroy(&actions);
        // With this copy left open, ReadLine would never see the end of the output after the child
        // has gone.
        close(output[1]);
    }
    ~Child() {
        // Status sets pid_ to 0 once it has reaped the child. The check matters, because kill with
        // 0 would signal the test's own process group.
        if (pid_ > 0) {
            kill(pid_, SIGKILL);
            waitpid(pid_, nullptr, 0);
        }
        fclose(output_);
    }
    // Blocks until a whole line, the end of the output or 255 characters have come. The newline is
    // kept, so an empty string means the end and not a blank line.
    std::string ReadLine() {
        char line[256] = "";
        return fgets(line, sizeof line, output_) ? line : "";
    }
    // -1 while it runs.
    int Status() {
        // The result is the raw wait status: 0 for a clean exit, 256 for exit code 1. Don't call
        // it again after it has returned one, since waitpid takes a pid_ of 0 to mean any child in
        // the process group.
        int status;
        if (waitpid(pid_, &status, WNOHANG) == 0) {
            return -1;
        }
        pid_ = 0;
        return status;
    }

  private:
    pid_t pid_ = 0;
    // Stays open after the child was reaped, so output left in the pipe can still be read.
    FILE* output_;
};

std::string Message() {
    std::string message(kMessage, 0);
    for (size_t i = 0; i < message.size(); i++) {
        message[i] = static_cast<char>(i % 256);
    }
    return message;
}

class AsyncSocketPeers : public AsyncSocketTest, public testing::WithParamInterface<Peer> {
  protected:
    // The arguments aren't quoted, so they must hold nothing that the shell treats specially.
    static std::string Script(const std::string& arguments) {
        return std::string(GetParam().command) + " " + Quote(GetParam().script) + " " + arguments;
    }
    void SetUp() override {
        AsyncSocketTest::SetUp();
        if (!Runs(std::string(GetParam().command) + " " + Quote(GetParam().probe))) {
            GTEST_SKIP() << "not installed";
        }
    }

    // A client of ours sends the message, has it back and sees the server close.
    static void Exchange(const std::string& url, const char* proxy) {
        SocketOwner client;
        client.Take(AsyncSocket_ConnectWebSocket(url.c_str(), nullptr, proxy, nullptr, {},
                                                 SocketOwner::Connected, &client, nullptr,
                                                 nullptr));
        // An error ends the wait too, or a refused connection would keep it going.
        RunUntil([&] {
            return AsyncSocket_GetState(client.asock) == AsyncSocketConnected ||
                   !client.errors.empty();
        });
        const std::string message = Message();
        ASSERT_EQ(ASOCKERR_SUCCESS, client.Send(message));
        // The server closes after its last echo, and that close is reported here as an error.
        RunUntil([&] { return !client.errors.empty(); });
        // Compared as a bool so that a failure prints the size and not 256000 bytes.
        EXPECT_TRUE(message == client.received) << client.received.size();
        EXPECT_EQ(std::vector<int>{ASOCKERR_REMOTE_DISCONNECT}, client.errors);
        EXPECT_EQ(kStatus, AsyncSocket_GetWebSocketCloseStatus(client.asock));
    }
};

// Test names may hold only letters, digits and underscores, which rules out the hyphen:
// python3-websockets becomes python3, and ws stays. A new peer must get a name of its own from
// this rule.
INSTANTIATE_TEST_SUITE_P(All, AsyncSocketPeers, testing::ValuesIn(kPeers), [](const auto& info) {
    return std::string(info.param.name).substr(0, info.param.name[0] == 'p' ? 7 : 2);
});

TEST_P(AsyncSocketPeers, TheirClient) {
    SocketOwner server;
    // Port 0 lets the system choose. The listener exists before the client starts, so its port can
    // go into the URL.
    AsyncSocket* listener = AsyncSocket_ListenWebSocket(
        "127.0.0.1", 0, false, {}, SocketOwner::Connected, &server, nullptr, nullptr, nullptr);
    Child client(
        Script("client ws://127.0.0.1:" + std::to_string(AsyncSocket_GetPort(listener)) + "/"));
    RunUntil([&] { return server.received.size() == kMessage; });
    EXPECT_TRUE(Message() == server.received);
    EXPECT_EQ(ASOCKERR_SUCCESS, server.Send(server.received));
    RunUntil([&] { return !server.errors.empty(); });
    EXPECT_EQ(kStatus, AsyncSocket_GetWebSocketCloseStatus(server.asock));
    // Has to come before Close, the call that it applies to.
    AsyncSocket_SetCloseOptions(server.asock, 10'000, nullptr);
    server.Close();
    int status;
    RunUntil([&] { return (status = client.Status()) >= 0; });
    // A failed comparison makes either script exit with 1, so this also checks the echo.
    EXPECT_EQ(0, status);
    AsyncSocket_Close(listener);
}

TEST_P(AsyncSocketPeers, TheirServer) {
    Child server(Script("server"));
    // The line comes only once the server listens, so no retry is needed. atoi drops the newline.
    Exchange("ws://127.0.0.1:" + std::to_string(atoi(server.ReadLine().c_str())) + "/", nullptr);
}

TEST_P(AsyncSocketPeers, ThroughAProxy) {
    if (!Runs("tinyproxy -v")) {
        GTEST_SKIP() << "no tinyproxy";
    }
    const TestPort port;
    TestDirectory directory;
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the proxy reads it.
    std::ofstream(directory.Path("conf"))
        << "Listen 127.0.0.1\nTimeout 60\nPort " << port.Number() << "\n";
    // With -d it stays in the foreground. As a daemon it would leave the process that Child knows
    // and outlive the test.
    Child proxy("tinyproxy -d -c " + directory.Path("conf"));
    Child server(Script("server"));
    const std::string url = "ws://127.0.0.1:" + std::to_string(atoi(server.ReadLine().c_str()));
    RunUntil([&] {  // until it listens
        // The proxy prints no port to wait for, so connections are tried, each for up to a second,
        // and closed unused.
        AsyncSocket* asock = AsyncSocket_Connect(
            "127.0.0.1", port.Number(), [](AsyncSocket*, void*) {}, nullptr, nullptr, nullptr);
        const bool up = AsyncSocket_WaitForConnection(asock, 1000) == ASOCKERR_SUCCESS;
        AsyncSocket_Close(asock);
        return up;
    });
    Exchange(url, ("http://127.0.0.1:" + std::to_string(port.Number())).c_str());
}

TEST_F(AsyncSocketTest, CurlUnderstandsRefusals) {
    if (!Runs("curl --version")) {
        GTEST_SKIP() << "no curl";
    }
    AsyncSocket* listener = AsyncSocket_ListenWebSocket(
        "127.0.0.1", 0, false, {}, SocketOwner::Connected, nullptr, nullptr, nullptr, nullptr);
    const std::string url = "http://127.0.0.1:" + std::to_string(AsyncSocket_GetPort(listener));
    // Only the first pair names its type, and the others convert to it. The requests are pasted
    // unquoted into the command, which is how "/ -X POST" adds an option.
    for (const auto& [request, status] :
         {std::pair{"/", "404"}, {"/certAccept.html?numPages=1", "200"}, {"/ -X POST", "403"}}) {
        // Without -f curl exits with 0 for 404 and 403 as well, so the status has to be read from
        // its output. The newline ends the line for ReadLine, and --noproxy keeps proxy settings
        // in the environment out of it.
        Child curl("curl -s --noproxy '*' -o /dev/null -w '%{http_code}\n' " + url + request);
        int result;
        RunUntil([&] { return (result = curl.Status()) >= 0; });
        EXPECT_EQ(0, result) << request;
        EXPECT_EQ(std::string(status) + "\n", curl.ReadLine());
    }
    AsyncSocket_Close(listener);
}

// ---- TLS -------------------------------------------------------------------------------------

using AsyncSocketOpenSSL = AsyncSocketTest;

// Callback of both handshakes. The result starts at -1, which tells "not finished" from 0, a
// failure.
void Note(bool ok, AsyncSocket*, void* result) { *static_cast<int*>(result) = ok; }

TEST_F(AsyncSocketOpenSSL, TheirClient) {
    TestAuthority authority;
    // The alternative name is what -verify_hostname checks.
    authority.Sign("server", "/CN=localhost", "-addext subjectAltName=DNS:localhost");
    SSL_CTX* context = authority.Context("server");
    SocketOwner server;
    AsyncSocket* listener =
        AsyncSocket_Listen("127.0.0.1", 0, SocketOwner::Connected, &server, nullptr, nullptr);
    // Standard input from /dev/zero gives an endless stream of zeros to send, and -quiet keeps
    // session details out of the output, so that the first line read is the answer.
    Child client(
        "openssl s_client -quiet -verify_return_error -verify_hostname localhost -CAfile " +
        authority.Path("ca.crt") + " -connect 127.0.0.1:" +
        std::to_string(AsyncSocket_GetPort(listener)) + " 2>/dev/null </dev/zero");
    RunUntil([&] { return server.asock != nullptr; });
    int ok = -1;
    EXPECT_EQ(ASOCKERR_SUCCESS, AsyncSocket_StartSslAccept(server.asock, context, Note, &ok));
    // A TLS record carries at most 16384 bytes, so this much takes at least seven of them.
    RunUntil([&] { return ok >= 0 && server.received.size() > 100'000; });
    EXPECT_EQ(1, ok);
    EXPECT_EQ(std::string::npos, server.received.find_first_not_of('\0'));
    const std::string answer = "answer\n";
    EXPECT_EQ(ASOCKERR_SUCCESS, server.Send(answer));
    RunUntil([&] { return !server.sent.empty(); });
    EXPECT_EQ(answer, client.ReadLine());
    AsyncSocket_Close(listener);
    SSL_FreeContext(context);
}

TEST_F(AsyncSocketOpenSSL, TheirServer) {
    TestAuthority authority;
    // With no alternative name, only the common name can match localhost.
    authority.Sign("server", "/CN=localhost", "");
    SSL_CTX* context = SSL_NewDefaultContext();
    Child server("openssl s_server -rev -accept 127.0.0.1:0 -cert " + authority.Path("server.crt") +
                 " -key " + authority.Path("server.key") + " 2>/dev/null");
    std::string line;  // "ACCEPT 127.0.0.1:PORT"
    // A blank line arrives as "\n", so an empty string means that the server ended, and the loop
    // stops.
    while ((line = server.ReadLine()).find("ACCEPT") == std::string::npos && !line.empty()) {
    }
    const int port = atoi(line.substr(line.rfind(':') + 1).c_str());
    SocketOwner client;
    client.asock = AsyncSocket_Connect("127.0.0.1", static_cast<unsigned>(port),
                                       SocketOwner::Connected, &client, nullptr, nullptr);
    ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_WaitForConnection(client.asock, -1));
    SSLVerifyParam verify;
    verify.hostName = "localhost";
    verify.trustedCerts = {authority.Pem("ca")};
    int ok = -1;
    EXPECT_EQ(ASOCKERR_SUCCESS,
              AsyncSocket_StartSslConnect(client.asock, &verify, context, Note, &ok));
    const std::string question = "question\n";
    // Sent without waiting for Note, so Send has to accept data before the handshake's result is
    // known.
    EXPECT_EQ(ASOCKERR_SUCCESS, client.Send(question));
    RunUntil([&] { return ok == 0 || client.received.find('\n') != std::string::npos; });
    // With -rev the server returns each line reversed, its newline still last.
    EXPECT_EQ("noitseuq\n", client.received) << verify.problemText;
    client.Close();
    SSL_FreeContext(context);
}

}  // namespace
