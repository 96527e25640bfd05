// The client with a server and a proxy that others wrote: nginx and tinyproxy. What isn't installed
// is skipped. Debian's nginx-light starts a server of its own, so that it is nobody's duty to have
// it.
#include <arpa/inet.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include "lib/http/httpIO.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testPort.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/ssl/testing/sslTest.h"

namespace {

class Child {
  public:
    explicit Child(const std::vector<std::string>& command) : pid_(fork()) {
        if (pid_ == 0) {
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            std::vector<char*> arguments;
            for (const std::string& argument : command) {
                arguments.push_back(const_cast<char*>(argument.c_str()));
            }
            arguments.push_back(nullptr);
            execvp(arguments[0], arguments.data());
            _exit(127);
        }
    }
    ~Child() {
        kill(pid_, SIGTERM);
        waitpid(pid_, nullptr, 0);
    }
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;

  private:
    const pid_t pid_;
};

struct Listener {
    Descriptor fd{socket(AF_INET, SOCK_STREAM, 0)};
    int port;

    Listener() {
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t length = sizeof address;
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        EXPECT_EQ(bind(fd.Get(), any, length), 0);
        EXPECT_EQ(listen(fd.Get(), 10), 0);
        EXPECT_EQ(getsockname(fd.Get(), any, &length), 0);
        port = ntohs(address.sin_port);
    }
};

class HttpPeers : public testing::Test {
  protected:
    HttpPeers() {
        unsetenv("http_proxy");
        unsetenv("https_proxy");
        signal(SIGPIPE, SIG_IGN);  // as in every process with sockets
        PollDefault_Init();
        EXPECT_TRUE(HttpIO_Init());
    }
    ~HttpPeers() override { Poll_Exit(); }

    void SetUp() override {
        if (system("nginx -v 2>/dev/null") != 0) {
            GTEST_SKIP() << "no nginx";
        }
        for (size_t i = 0; i < file_.size(); i++) {
            file_[i] = static_cast<char>(i * 7 + i / 256);
        }
        authority_.Sign("server", "/CN=localhost", "-addext subjectAltName=DNS:localhost");
        mkdir(directory_.Path("www").c_str(), 0755);
        std::ofstream(directory_.Path("www/disk")) << file_;
        std::ofstream(directory_.Path("conf"))
            << "daemon off; user root; worker_processes 1; pid " << directory_.Path("pid")
            << "; events {} http { access_log off; keepalive_requests 7;"
            << " client_body_temp_path " << directory_.Path("body")
            << "; server { listen 127.0.0.1:" << plain_.port << "; listen 127.0.0.1:" << tls_.port
            << " ssl; ssl_certificate " << authority_.Path("server.crt") << "; ssl_certificate_key "
            << authority_.Path("server.key") << "; dav_methods PUT DELETE; root "
            << directory_.Path("www") << "; } }\n";
        // It takes over listeners that are named like this, so that ports needn't be guessed.
        setenv(
            "NGINX",
            (std::to_string(plain_.fd.Get()) + ";" + std::to_string(tls_.fd.Get()) + ";").c_str(),
            1);
        server_ = std::make_unique<Child>(std::vector<std::string>{
            "nginx", "-e", directory_.Path("errors"), "-c", directory_.Path("conf")});
        unsetenv("NGINX");
    }

    void ReadAll(const std::string& url) {
        HttpIOConnection* connection;
        ASSERT_EQ(HttpIO_Open(url, 3, 10'000, nullptr, {{authority_.Pem("ca")}}, &connection),
                  HTTP_SUCCESS)
            << ReadFile(directory_.Path("errors"));
        uint64_t size;
        EXPECT_EQ(HttpIO_GetSize(connection, url, &size), HTTP_SUCCESS);
        EXPECT_EQ(size, file_.size());

        static constexpr size_t kPiece = 50'000;
        std::string read(file_.size(), '\0');
        size_t left = file_.size() / kPiece;
        for (size_t i = 0; i < read.size(); i += kPiece) {
            EXPECT_EQ(HttpIO_Read(
                          connection, url, i, read.data() + i, kPiece,
                          [](void* count, uint64_t bytes, HttpError error) {
                              EXPECT_EQ(error, HTTP_SUCCESS);
                              EXPECT_EQ(bytes, kPiece);
                              --*static_cast<size_t*>(count);
                          },
                          &left),
                      HTTP_SUCCESS);
        }
        while (left > 0) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
        }
        EXPECT_TRUE(read == file_);
        EXPECT_EQ(HttpIO_Read(connection, url, file_.size(), read.data(), 1, nullptr, nullptr),
                  HTTP_ERROR_RESPONSE);
        EXPECT_EQ(HttpIO_Close(connection), HTTP_SUCCESS);
    }

    const TestDirectory directory_;
    TestAuthority authority_;
    const Listener plain_, tls_;
    std::string file_ = std::string(1'000'000, '\0');
    std::unique_ptr<Child> server_;
};

TEST_F(HttpPeers, ReadWriteAndDelete) {
    const std::string host = "http://127.0.0.1:" + std::to_string(plain_.port);
    ReadAll(host + "/disk");

    HttpIOConnection* connection;
    ASSERT_EQ(HttpIO_Open(host, 3, 10'000, nullptr, {}, &connection), HTTP_SUCCESS);
    EXPECT_EQ(HttpIO_Put(connection, host + "/new", "text", 4, nullptr, nullptr), HTTP_SUCCESS);
    EXPECT_EQ(ReadFile(directory_.Path("www/new")), "text");
    char text[10];
    uint64_t count = sizeof text;
    EXPECT_EQ(HttpIO_Get(connection, host + "/new", text, &count), HTTP_SUCCESS);
    EXPECT_EQ(std::string(text, count), "text");
    EXPECT_EQ(HttpIO_Delete(connection, host + "/new", nullptr, nullptr), HTTP_SUCCESS);
    EXPECT_EQ(HttpIO_Delete(connection, host + "/new", nullptr, nullptr), HTTP_ERROR_RESPONSE);
    EXPECT_EQ(HttpIO_Close(connection), HTTP_SUCCESS);
}

TEST_F(HttpPeers, VerifiesTLSServers) {
    const std::string port = std::to_string(tls_.port);
    ReadAll("https://localhost:" + port + "/disk");
    const struct {
        std::string url;
        HttpError result;
    } rows[] = {
        {"https://localhost:" + port, HTTP_CONNECT},  // the host doesn't trust the authority
        {"https://localhost:" + port + "#thumbprint=" + authority_.Thumbprint("server"),
         HTTP_SUCCESS},
        {"https://localhost:" + port + "#thumbprint=" + authority_.Thumbprint("ca"), HTTP_CONNECT},
    };
    for (const auto& row : rows) {
        HttpIOConnection* connection;
        EXPECT_EQ(HttpIO_Open(row.url, 1, 10'000, nullptr, {}, &connection), row.result) << row.url;
        if (connection != nullptr) {
            EXPECT_EQ(HttpIO_Close(connection), HTTP_SUCCESS);
        }
    }
}

TEST_F(HttpPeers, ReadThroughAProxy) {
    if (system("tinyproxy -v >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "no tinyproxy";
    }
    const TestPort port;
    std::ofstream(directory_.Path("proxy"))
        << "Listen 127.0.0.1\nTimeout 60\nLogLevel Critical\nPort " << port.Number() << "\n";
    const Child proxy({"tinyproxy", "-d", "-c", directory_.Path("proxy")});
    const std::string url = "http://127.0.0.1:" + std::to_string(port.Number());
    HttpIOConnection* connection = nullptr;
    while (HttpIO_Open(url, 1, 10'000, nullptr, {}, &connection) != HTTP_SUCCESS) {
        usleep(1000);  // until it listens
    }
    EXPECT_EQ(HttpIO_Close(connection), HTTP_SUCCESS);

    setenv("http_proxy", url.c_str(), 1);
    setenv("https_proxy", url.c_str(), 1);
    ReadAll("http://127.0.0.1:" + std::to_string(plain_.port) + "/disk");
    ReadAll("https://localhost:" + std::to_string(tls_.port) + "/disk");
}

}  // namespace
