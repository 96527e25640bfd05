// Clients of a daemon that the test fakes.
#include "lib/connect/cnx.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <fstream>
#include <thread>

#include "lib/config/preference.h"
#include "lib/connect/cnxInt.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/host/process.h"
#include "lib/misc/posix.h"
#include "lib/misc/testing/testPort.h"
#include "lib/ssl/testing/sslTest.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr char kGreeting[] = "220 Zorvan Authentication Daemon Version 1.10";
constexpr char kSecureGreeting[] =
    "220 Zorvan Authentication Daemon Version 1.10: SSL Required, ServerDaemonProtocol:SOAP, "
    "MKSDisplayProtocol:VNC , NFCSSL supported/t, QEVARGS supported";

TestAuthority* authority;
std::string localDaemon;

// Lets one client in. It says the first text, then one more for each line that it hears; an empty
// text says nothing. When the first offers TLS, everything after it is encrypted, and the service
// behind the daemon too. What a proxy or an HTTPS server in front would do is part of it.
class Daemon {
  public:
    enum Front { None, Proxy, HTTPSServer };

    explicit Daemon(std::vector<std::string> texts, Front front = None, std::string status = "")
        : texts_(std::move(texts)), front_(front), status_(std::move(status)) {
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(listener_.Get(), reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(listen(listener_.Get(), 1), 0);
        getsockname(listener_.Get(), reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        thread_ = std::thread([this] { Run(); });
    }
    ~Daemon() { Heard(); }

    // All lines that came, once the client has gone.
    std::string Heard() {
        if (thread_.joinable()) {
            shutdown(listener_.Get(), SHUT_RDWR);  // nobody came
            thread_.join();
        }
        return heard_;
    }

    unsigned port;

  private:
    using Sock = std::unique_ptr<SSLSock, CnxSockCloser>;

    static void Say(const Sock& sock, const std::string& text) {
        SSL_SockWrite(sock.get(), text.data(), static_cast<int>(text.size()));
    }
    bool Hear(const Sock& sock) {
        for (char byte = 0; byte != '\n'; heard_ += byte == '\r' ? '|' : byte) {
            if (SSL_SockRead(sock.get(), &byte, 1) != 1) {
                return false;
            }
        }
        heard_.pop_back();
        return true;
    }
    static bool StartTLS(const Sock& sock, SSL_CTX* context) {  // unless the client refuses
        return SSL_AcceptWithContext(sock.get(), context) && SSL_CompleteAccept(sock.get());
    }
    void Run() {
        const Descriptor client(accept(listener_.Get(), nullptr, nullptr));
        if (!client) {
            return;
        }
        SSL_CTX* context = authority->Context("server");
        Sock sock(SSL_SockNew(client.Get(), false));
        if (front_ != None) {
            if (front_ == HTTPSServer) {
                EXPECT_TRUE(StartTLS(sock, context));
            }
            while (!heard_.ends_with("||") && Hear(sock)) {
            }
            sock.reset(SSL_SockNew(client.Get(), false));
            Say(sock, status_);
        }
        const bool isSecure = !texts_.empty() && texts_[0].find("SSL") != std::string::npos;
        for (size_t i = 0; i < texts_.size(); i++) {
            if (i > 0 && !Hear(sock)) {
                break;
            }
            Say(sock, texts_[i] + (texts_[i].empty() ? "" : "\r\n"));
            if (isSecure && (i == 0 || texts_[i].starts_with("200 Connect "))) {
                sock.reset(SSL_SockNew(client.Get(), false));
                if (!StartTLS(sock, context)) {
                    break;
                }
            }
        }
        while (Hear(sock)) {
        }
        sock.reset();
        SSL_FreeContext(context);
    }

    const std::vector<std::string> texts_;
    const Front front_;
    const std::string status_;
    const Descriptor listener_{socket(AF_INET, SOCK_STREAM, 0)};
    std::string heard_;
    std::thread thread_;
};

class Clients : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        SSL_Init(nullptr, nullptr, nullptr);
        authority = new TestAuthority;
        authority->Sign("server", "/CN=localhost", "-addext subjectAltName=DNS:localhost");
    }
    static void TearDownTestSuite() { delete authority; }
    void SetUp() override { capturedLog.clear(); }

    std::unique_ptr<CnxConnectParams> Params(unsigned port, SSLVerifyParam* verify = nullptr) {
        auto params = Cnx_NewConnectParams();
        Cnx_SetTCPParams(params.get(), "localhost", port, verify, "ann", "pass");
        Cnx_SetGlobalService(params.get(), "server-vmdb");
        return params;
    }
    // The code, and the text in `errorText_`. The service hears "hi" when there is a connection.
    CnxError Connect(CnxConnectParams* params) {
        const auto connection = Cnx_NewConnection();
        const bool connected = Cnx_Connect(params, connection.get());
        const CnxError error = Cnx_GetError(connection.get(), &errorText_);
        EXPECT_EQ(connected, error == CNX_OK);
        const int fd = Cnx_GetPeerFD(connection.get(), false);
        EXPECT_EQ(fd != -1, connected);
        EXPECT_EQ(Cnx_GetWaitFD(connection.get(), false), -1);
        if (connected) {
            EXPECT_EQ(fcntl(fd, F_GETFL) & O_NONBLOCK, 0);
            EXPECT_EQ(write(fd, "hi\r\n", 4), 4);
        }
        return error;
    }

    std::string errorText_;
};

std::string Login() { return "USER ann|XPAS " + std::string(*CnxScramblePassword("pass")) + "|"; }

}  // namespace

std::optional<std::string> Preference_GetPathName(const char*, const char* key) {
    EXPECT_STREQ(key, "authd.fullpath");
    return localDaemon;
}

TEST_F(Clients, AskForServices) {
    const std::string login = Login();
    const auto global = [](CnxConnectParams* params) {
        Cnx_SetGlobalService(params, "server-vmdb");
    };
    const auto vm = [](CnxConnectParams* params) {
        Cnx_SetVMConnect(params, "/vms/a b.qev", "mks", CnxStartVM::Yes, CnxVMArgs::Stats, 7);
    };
    const auto vmWithArgs = [](CnxConnectParams* params) {
        Cnx_SetVMConnect(params, "/vms/a b.qev", "mks", CnxStartVM::Yes, CnxVMArgs::Stats, 7);
        const std::string args[] = {"-x", "100% a\n"};
        Cnx_SetCommandArgs(params, args);
    };
    const auto jypa = [](CnxConnectParams* params) { Cnx_SetJypaService(params, "ha-nfc"); };
    const auto proxy = [](CnxConnectParams* params) { Cnx_SetProxyService(params, "x", "ticket"); };
    const struct {
        void (*prepare)(CnxConnectParams* params);
        std::vector<std::string> replies;  // after the greeting
        std::string heard;
        CnxError error;
        const char* text;
    } cases[] = {
        {global,
         {"331 Password", "230 In", "500 What?", "200 Connect global"},
         login + "BANNER |GLOBAL server-vmdb|hi|",
         CNX_OK,
         ""},
        {global,
         {"230 In", kGreeting, "550 No"},
         "USER ann|BANNER |GLOBAL server-vmdb|",
         CNX_DENIED,
         "550 No"},
        {global,
         {"331 Password", "530 No"},
         login,
         CNX_DENIED,
         "Login (username/password) incorrect"},
        {global, {"511 No"}, "USER ann|", CNX_UNEXPECTED_REPLY, "511 No"},
        {global, {"230 In", "511 No"}, "USER ann|BANNER |", CNX_UNEXPECTED_REPLY, "511 No"},
        {global,
         {"230 In", "530 What?", "200 Fine"},
         "USER ann|BANNER |GLOBAL server-vmdb|",
         CNX_UNEXPECTED_REPLY,
         "200 Fine"},
        {vm,
         {"230 In", "530 What?", "200 Connect a"},
         "USER ann|BANNER |CONNECT /vms/a b.qev mks,id:7|hi|",
         CNX_OK,
         ""},
        {vmWithArgs,
         {"230 In", "220 Zorvan Authentication Daemon Version 1.1 QEVARGS supported",
          "200 Connect a"},
         "USER ann|BANNER |CONNECT_STATS_ARGV -x 100%25%20a%0A /vms/a%20b.qev mks,id:7 |hi|",
         CNX_OK,
         ""},
        {[](CnxConnectParams* params) {
             Cnx_SetVMConnect(params, std::string(2000, 'x'), "mks", CnxStartVM::No,
                              CnxVMArgs::Plain, 0);
         },
         {"230 In", "530 What?"},
         "USER ann|BANNER |",
         CNX_INVALID_PARAMS,
         ""},
        {[](CnxConnectParams* params) { Cnx_SetGlobalService(params, "a\r\nGLOBAL b"); },
         {"230 In", "530 What?"},
         "USER ann|BANNER |",
         CNX_INVALID_PARAMS,
         ""},
        {vm,
         {"230 In", "530 What?", "551-No\r\n    such\r\n551 machine"},
         "USER ann|BANNER |CONNECT /vms/a b.qev mks,id:7|",
         CNX_NO_VM,
         "No\nsuch\nmachine"},
        {vm,
         {"230 In", "530 What?", "552 No"},
         "USER ann|BANNER |CONNECT /vms/a b.qev mks,id:7|",
         CNX_LOCAL_CONSOLE,
         "Check to see if it is running in a Local Console."},
        {vm,
         {"230 In", "530 What?", "513 No"},
         "USER ann|BANNER |CONNECT /vms/a b.qev mks,id:7|",
         CNX_REFUSED,
         "No"},
        {jypa, {"230 In", "200 Connect a"}, "USER ann|CONNECT_JYPA ha-nfc|hi|", CNX_OK, ""},
        {jypa,
         {"230 In", "500 What?"},
         "USER ann|CONNECT_JYPA ha-nfc|",
         CNX_INCOMPATIBLE,
         "500 What?"},
        {proxy,
         {"200 In", "500 What?", "200 Fine"},
         "SESSION ticket|BANNER |PROXY x|hi|",
         CNX_OK,
         ""},
        {Cnx_SetGreetingOnly, {}, "hi|", CNX_OK, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.heard + testing::PrintToString(row.replies));
        std::vector<std::string> texts = {kGreeting};
        texts.insert(texts.end(), row.replies.begin(), row.replies.end());
        Daemon daemon(texts);
        const auto params = Params(daemon.port);
        row.prepare(params.get());
        EXPECT_EQ(Connect(params.get()), row.error);
        EXPECT_EQ(errorText_, row.text);
        EXPECT_EQ(daemon.Heard(), row.heard);
    }
}

TEST_F(Clients, ReadGreetings) {
    const struct {
        std::string greeting;
        CnxError error;
        const char* text;
    } cases[] = {
        {"220-Zorvan Authentication Daemon Version 1.0\r\n    and more\r\n220 end", CNX_OK, ""},
        {"220 Zorvan Authentication Daemon Version 1.11 x", CNX_INCOMPATIBLE,
         "zorvan-authd version (1.11 x) does not match that of client (1.10)"},
        {"220 Zorvan Authentication Daemon Version 2.0", CNX_INCOMPATIBLE, "version (2.0)"},
        {"220 smtp.example.org", CNX_INCOMPATIBLE, "version (smtp.example.org)"},
        {"220-a\r\n221 b", CNX_MALFORMED_REPLY, "First line error code 220, next line 221."},
        {"22", CNX_MALFORMED_REPLY, "Badly formed response from zorvan-authd: '22'"},
        {"2200x", CNX_MALFORMED_REPLY, "Badly formed"},
        {"99999999999 x", CNX_MALFORMED_REPLY, "Badly formed"},
        {"220 a\n", CNX_MALFORMED_REPLY, "Malformed response from server"},
        {std::string(1100, '2'), CNX_MALFORMED_REPLY, "Buffer overrun"},
        {"", CNX_LOST, "Error reading from zorvan-authd socket. Reason: Connection timed out"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.greeting);
        Daemon daemon({row.greeting});
        const auto params = Params(daemon.port);
        Cnx_SetGreetingOnly(params.get());
        Cnx_SetTimeout(params.get(), row.greeting.empty() ? 50 : 60'000);
        EXPECT_EQ(Connect(params.get()), row.error);
        EXPECT_THAT(errorText_, HasSubstr(row.text));
    }
    // The text of a reply has an end, the reply itself another.
    std::string longReply;
    for (int i = 0; i < 30; i++) {
        longReply += "220-Zorvan Authentication Daemon Version 1.0 ...........\r\n";
    }
    Daemon daemon({longReply + "220 end"});
    const auto params = Params(daemon.port);
    Cnx_SetGreetingOnly(params.get());
    EXPECT_EQ(Connect(params.get()), CNX_OK);
    EXPECT_THAT(capturedLog, HasSubstr("discarded: 220 end"));
}

TEST_F(Clients, GiveUpOnASilentDaemon) {
    Daemon daemon({kGreeting, ""});
    const auto params = Params(daemon.port);
    Cnx_SetTimeout(params.get(), 200);
    Cnx_SetNonBlockingConnect(params.get());
    EXPECT_EQ(Connect(params.get()), CNX_LOST);
    EXPECT_THAT(errorText_, HasSubstr("Connection timed out"));
}

TEST_F(Clients, GiveUpOnADaemonThatNeverEnds) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const Descriptor daemon(ends[1]);
    CnxConnection connection;
    connection.waitFd.Reset(ends[0]);
    connection.authdSock.reset(SSL_SockNew(ends[0], false));
    std::thread talk([&] {
        while (send(daemon.Get(), "220-and\r\n", 9, MSG_NOSIGNAL) == 9) {
        }
    });
    std::string reply;
    EXPECT_EQ(CnxAuthdProtoReadResponse(&connection, 50, &reply), 0);
    EXPECT_THAT(connection.errorText, HasSubstr("Connection timed out"));
    talk.join();
}

TEST_F(Clients, VerifyDaemonAndService) {
    SSLVerifyParam verify;
    verify.trustedCerts = {authority->Pem("ca")};
    const std::string thumbprint = authority->Thumbprint("server");
    for (const bool isRight : {true, false}) {
        Daemon daemon({kSecureGreeting, "230 In", kSecureGreeting,
                       "200 " + (isRight ? thumbprint : authority->Thumbprint("ca")),
                       "200 Connect a"});
        const auto params = Params(daemon.port, &verify);
        const auto connection = Cnx_NewConnection();
        SSLSock* sock;
        EXPECT_EQ(Cnx_ConnectSSLSock(params.get(), connection.get(), &sock),
                  isRight ? CNX_OK : CNX_TRANSPORT);
        ASSERT_EQ(sock != nullptr, isRight);
        const std::string nonce = Cnx_GetNonce(params.get());
        EXPECT_EQ(nonce.size(), 16u);
        if (isRight) {
            EXPECT_EQ(SSL_SockWrite(sock, "\r\n", 2), 2);
            SSL_SockClose(sock);
            EXPECT_EQ(daemon.Heard(), "USER ann|BANNER |THUMBPRINT " + nonce +
                                          "|GLOBAL server-vmdb|" + nonce + "|");
            EXPECT_EQ(Cnx_GetDisplayProtocol(connection.get()), CNX_DISPLAY_VNC);
            EXPECT_EQ(Cnx_GetRemoteHost(connection.get()), "localhost");
        }
    }
    // Whoever pretends to be the daemon gets no password.
    authority->Sign("server", "/CN=elsewhere", "");
    Daemon other({kSecureGreeting});
    EXPECT_EQ(Connect(Params(other.port, &verify).get()), CNX_TRANSPORT);
    EXPECT_EQ(other.Heard(), "");
    Daemon plain({kGreeting});
    EXPECT_EQ(Connect(Params(plain.port, &verify).get()), CNX_INCOMPATIBLE);
    EXPECT_EQ(errorText_, "SSL required");
    EXPECT_EQ(plain.Heard(), "");
    authority->Sign("server", "/CN=localhost", "-addext subjectAltName=DNS:localhost");
}

TEST_F(Clients, GoThroughProxies) {
    const struct {
        const char* status;
        CnxError error;
        const char* text;
    } cases[] = {
        {"HTTP/1.1 200 Fine\r\nVia: x\r\n\r\n", CNX_OK, ""},
        {"HTTP/1.0 407 Who are you?\r\n\r\n", CNX_PROXY, ".  Error 407: Who are you?."},
        {"HTTP/1.1\r\n", CNX_PROXY, "Premature end of status line while getting version number."},
        {"HTTP/1.1 20\r\n", CNX_PROXY, "Premature end of status line while getting status code."},
        {"HTTP/1.1 2000\r\n", CNX_PROXY, "Invalid data read while getting status code."},
        {"220 Hi\r\n", CNX_PROXY, "Response status line did not begin with 'HTTP/'."},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.status);
        Daemon proxy({kGreeting}, Daemon::Proxy, row.status);
        const auto params = Params(902);
        Cnx_SetGreetingOnly(params.get());
        Cnx_SetProxy(params.get(), "127.0.0.1", proxy.port, " example.org ,, x");
        EXPECT_EQ(Connect(params.get()), row.error);
        EXPECT_THAT(errorText_, HasSubstr(row.text));
        EXPECT_THAT(proxy.Heard(), StartsWith("CONNECT localhost:902 HTTP/1.1|Host: localhost||"));
    }
    Daemon daemon({kGreeting});
    const auto params = Params(daemon.port);
    Cnx_SetGreetingOnly(params.get());
    Cnx_SetProxy(params.get(), "", 0, "example.org,, LocalHost ");
    EXPECT_EQ(Connect(params.get()), CNX_OK);

    Daemon proxy({kGreeting}, Daemon::Proxy, "HTTP/1.1 200 Fine\r\n\r\n");
    Posix_Setenv("ZORVAN_HTTPSPROXY", "127.0.0.1:" + std::to_string(proxy.port), true);
    EXPECT_EQ(Connect(params.get()), CNX_OK);
    Posix_Unsetenv("ZORVAN_HTTPSPROXY");

    Daemon server({kGreeting}, Daemon::HTTPSServer);
    const auto behindServer = Params(902);
    Cnx_SetGreetingOnly(behindServer.get());
    Cnx_SetHTTPSTunnelPort(behindServer.get(), server.port);
    EXPECT_EQ(Connect(behindServer.get()), CNX_OK);
    EXPECT_EQ(server.Heard(), "CONNECT localhost:902 HTTP/1.1||hi|");
}

TEST_F(Clients, GoThroughTinyproxy) {
    TestDirectory directory;
    const TestPort port;
    std::ofstream(directory.Path("conf"))
        << "Listen 127.0.0.1\nTimeout 60\nPort " << port.Number() << "\n";
    pid_t proxy;
    if (Process_Spawn({"/usr/bin/tinyproxy", "-d", "-c", directory.Path("conf")}, {}, &proxy) !=
        0) {
        GTEST_SKIP() << "no tinyproxy";
    }
    Daemon daemon({kGreeting});
    const auto params = Params(daemon.port);
    Cnx_SetGreetingOnly(params.get());
    Cnx_SetProxy(params.get(), "127.0.0.1", port.Number(), nullptr);
    CnxError error;
    do {
        error = Connect(params.get());
    } while (errorText_ == "Could not establish a connection to the proxy." &&
             waitpid(proxy, nullptr, WNOHANG) == 0);
    EXPECT_EQ(error, CNX_OK) << errorText_;
    EXPECT_EQ(daemon.Heard(), "hi|");
    kill(proxy, SIGTERM);
    waitpid(proxy, nullptr, 0);
}

TEST_F(Clients, StartTheDaemonOfThisHost) {
    TestDirectory directory;
    localDaemon = directory.Path("authd");
    EXPECT_FALSE(Cnx_CanConnectLocally());
    std::ofstream(localDaemon) << "#!/bin/sh\n"
                                  "printf '"
                               << kGreeting
                               << " %s\\r\\n' $1\n"
                                  "while read line; do printf '200 Connect a\\r\\n'; done\n";
    chmod(localDaemon.c_str(), 0755);
    EXPECT_TRUE(Cnx_CanConnectLocally());
    const auto params = CnxUtil_NewAuthParams(nullptr, 0, nullptr, nullptr, "/a.qev", nullptr);
    params->skipBanner = true;
    const auto connection = Cnx_NewConnection();
    EXPECT_TRUE(Cnx_Connect(params.get(), connection.get())) << capturedLog;
    EXPECT_EQ(write(Cnx_GetPeerFD(connection.get(), false), "x\n", 2), 2);
    char reply[3];
    EXPECT_EQ(read(Cnx_GetPeerFD(connection.get(), false), reply, 3), 3);
    Cnx_IgnoreAuthdPathPreference();
    EXPECT_FALSE(Cnx_CanConnectLocally());
}

TEST_F(Clients, ScramblePasswords) {
    for (const char* password : {"", "a", "pass", "longer than the key"}) {
        const auto text = CnxScramblePassword(password);
        ASSERT_TRUE(text);
        EXPECT_EQ(text->size(), (strlen(password) + 2) / 3 * 4);
        EXPECT_EQ(*CnxUnscramblePassword(*text), std::string_view(password));
    }
    for (const char* text : {"abc", "ab=="}) {
        EXPECT_FALSE(CnxUnscramblePassword(text));
    }
}

TEST_F(Clients, ComeToTCPListeners) {
    const auto params = Cnx_NewConnectParams();
    Cnx_SetTCPParams(params.get(), nullptr, 0, nullptr, nullptr, nullptr);
    const auto listener = Cnx_NewConnection();
    ASSERT_TRUE(Cnx_PrepareToListen(params.get(), listener.get()));
    const int fd = Cnx_GetWaitFD(listener.get(), false);
    sockaddr_in address;
    socklen_t size = sizeof address;
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
    std::unique_ptr<CnxConnection> peer;
    const CnxReceiver receiver = {.receive =
                                      [](void* data, std::unique_ptr<CnxConnection> accepted) {
                                          *static_cast<std::unique_ptr<CnxConnection>*>(data) =
                                              std::move(accepted);
                                      },
                                  .data = &peer};
    Cnx_Accept(listener.get(), receiver);
    EXPECT_EQ(peer, nullptr);
    const Descriptor client(socket(AF_INET, SOCK_STREAM, 0));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ASSERT_EQ(connect(client.Get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    Cnx_Accept(listener.get(), receiver);
    ASSERT_NE(peer, nullptr);
    EXPECT_EQ(Cnx_GetPeerIP(peer.get()), "127.0.0.1");
    EXPECT_EQ(Cnx_SetTCPTimeouts(peer.get(), 10, 1, 3), CNX_OK);
    EXPECT_EQ(Cnx_SetTCPTimeouts(peer.get(), 10, -1, 3), CNX_INVALID_PARAMS);
    EXPECT_THAT(capturedLog, HasSubstr("Could not set TCP_KEEPINTVL"));
}
