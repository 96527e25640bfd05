// The client against a server that answers in every way.
#include "lib/http/httpIO.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "lib/http/testing/httpTestServer.h"
#include "lib/misc/descriptor.h"
#include "lib/pollDefault/pollDefault.h"

namespace {

std::string TestFile() {
    std::string file(300000, '\0');
    for (size_t i = 0; i < file.size(); i++) {
        file[i] = static_cast<char>(i * 7 + i / 256);
    }
    return file;
}
const std::string kFile = TestFile();

std::string Repeated(std::string_view text, int times) {
    std::string repeated;
    while (times-- > 0) {
        repeated += text;
    }
    return repeated;
}

class HttpIO : public testing::Test {
  public:
    HttpIO() {
        unsetenv("http_proxy");
        PollDefault_Init();
        EXPECT_TRUE(HttpIO_Init());
    }
    ~HttpIO() override {
        Close();
        Poll_Exit();
    }
    void Open(HttpTestServer::AnswerFn answer, int retries = 2, int timeoutMs = 10000) {
        Close();
        server_ = std::make_unique<HttpTestServer>(std::move(answer));
        ASSERT_EQ(HttpIO_Open(server_->Url(), retries, timeoutMs, nullptr, {}, &connection_),
                  HTTP_SUCCESS);
    }
    void Close() {
        if (connection_ != nullptr) {
            EXPECT_EQ(HttpIO_Close(std::exchange(connection_, nullptr)), HTTP_SUCCESS);
        }
    }
    // Blocks. The bytes, or the error's text.
    std::string Read(uint64_t offset, size_t count) {
        std::string text(count, '\0');
        const HttpError error =
            HttpIO_Read(connection_, server_->Url(), offset, text.data(), count, nullptr, nullptr);
        return error == HTTP_SUCCESS ? text : Http_Err2String(error);
    }
    struct Result {
        uint64_t bytes;
        HttpError error;
        bool operator==(const Result&) const = default;
    };
    void Queue(uint64_t offset, char* buffer, size_t count) {
        EXPECT_EQ(HttpIO_Read(
                      connection_, server_->Url(), offset, buffer, count,
                      [](void* results, uint64_t bytes, HttpError error) {
                          static_cast<std::vector<Result>*>(results)->push_back({bytes, error});
                      },
                      &results_),
                  HTTP_SUCCESS);
    }
    void RunUntil(size_t results) {
        while (results_.size() < results) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
    }

    std::unique_ptr<HttpTestServer> server_;
    HttpIOConnection* connection_ = nullptr;
    std::vector<Result> results_;
};

TEST_F(HttpIO, ReadsRangesOneBehindTheOther) {
    Open([](int, const std::string& request) { return HttpTestServer::Range(kFile, request); });
    std::string read(kFile.size(), '\0');
    for (size_t i = 0; i < 30; i++) {
        Queue(i * 10000, read.data() + i * 10000, 10000);
        if (i == 10) {
            EXPECT_EQ(Read(5, 10), kFile.substr(5, 10)) << "in between";
        }
    }
    RunUntil(30);
    EXPECT_TRUE(read == kFile);
    EXPECT_EQ(server_->Connections(), 1);

    std::fill(read.begin(), read.end(), 0);
    Queue(0, read.data(), 150000);
    Queue(150000, read.data() + 150000, 150000);
    EXPECT_TRUE(HttpIO_Drain(connection_));
    EXPECT_EQ(results_.size(), 32);
    EXPECT_TRUE(read == kFile);
    EXPECT_FALSE(HttpIO_Drain(connection_));

    uint64_t size;
    EXPECT_EQ(HttpIO_GetSize(connection_, server_->Url(), &size), HTTP_SUCCESS);
    EXPECT_EQ(size, kFile.size());
}

// Each for 4 bytes at offset 8.
TEST_F(HttpIO, JudgesAnswers) {
    const std::string good = "Content-Length: 4\r\nContent-Range: bytes 8-11/99\r\n\r\ndata";
    const struct {
        const char* what;
        std::string answer;
        const char* result;
    } rows[] = {
        {"a range", "HTTP/1.1 206 OK\r\n" + good, "data"},
        {"an interim answer", "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 206 OK\r\n" + good, "data"},
        {"nothing but interim answers", Repeated("HTTP/1.1 100 Continue\r\n\r\n", 200),
         "Corrupt server response on connection"},
        {"another range",
         "HTTP/1.1 206 OK\r\nContent-Length: 4\r\nContent-Range: bytes 9-12/99\r\n\r\ndata",
         "Corrupt server response on connection"},
        {"a short range",
         "HTTP/1.1 206 OK\r\nContent-Length: 3\r\nContent-Range: bytes 8-10/11\r\n\r\ndat",
         "Corrupt server response on connection"},
        {"a short body",
         "HTTP/1.1 206 OK\r\nContent-Length: 3\r\nContent-Range: bytes 8-11/99\r\n\r\ndat",
         "Corrupt server response on connection"},
        {"no range", "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ndata",
         "Corrupt server response on connection"},
        {"chunks", "HTTP/1.1 206 OK\r\nTransfer-Encoding: chunked\r\n" + good,
         "Corrupt server response on connection"},
        {"no HTTP", "SSH-2.0-OpenSSH\r\n\r\n", "Corrupt server response on connection"},
        {"endless headers", "HTTP/1.1 206 " + std::string(5000, 'x'),
         "Corrupt server response on connection"},
        {"an error", "HTTP/1.1 404 No\r\nContent-Length: 100\r\n\r\n" + std::string(100, 'x'),
         "Server sent error response"},
        {"a redirection", "HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: /\r\n\r\n",
         "Server sent error response"},
        {"silence", "", "HTTP I/O failure after all retry attempts"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        std::atomic<bool> broken = true;
        Open([&](int, const std::string& request) {
            return broken ? row.answer : HttpTestServer::Range(kFile, request);
        });
        EXPECT_EQ(Read(8, 4), row.result);
        char buffer[4];
        Queue(8, buffer, 4);
        RunUntil(1);
        EXPECT_EQ(results_[0].bytes, row.result == std::string("data") ? 4 : 0);
        results_.clear();
        broken = false;
        EXPECT_EQ(Read(8, 4), kFile.substr(8, 4)) << "the connection goes on";
    }
}

TEST_F(HttpIO, TriesAgainOnNewConnections) {
    int answers = 0;
    // Every third request breaks the connection.
    const auto flaky = [&](int, const std::string& request) {
        return ++answers % 3 == 0 ? "" : HttpTestServer::Range(kFile, request);
    };
    Open(flaky, 1);
    std::string read(100000, '\0');
    for (size_t i = 0; i < 10; i++) {
        Queue(i * 10000, read.data() + i * 10000, 10000);
    }
    RunUntil(10);
    EXPECT_TRUE(read == kFile.substr(0, 100000));
    for (int i = 0; i < 10; i++) {
        EXPECT_EQ(Read(100, 100), kFile.substr(100, 100));
    }

    // One that never answers, for the first request and the one behind it.
    std::atomic<int> requests = 0;
    results_.clear();
    Open([&](int, const std::string&) { return requests++, ""; }, 3);
    Queue(0, read.data(), 10);
    RunUntil(1);
    EXPECT_EQ(results_.back(), (Result{0, HTTP_IO}));
    EXPECT_EQ(requests, 4) << "sent once, and three times again";
}

// What a closing server hasn't read makes the system reset the connection, often before the client
// has the whole answer.
TEST_F(HttpIO, SendsNothingBehindARequestThatMayBeTheLast) {
    std::vector<int> requests(20);
    Open([&](int connection, const std::string& request) {
        requests.at(static_cast<size_t>(connection))++;
        std::string answer = HttpTestServer::Range(kFile, request);
        return answer.insert(answer.find("\r\n") + 2, "Connection: close\r\n");
    });
    std::string read(100000, '\0');
    for (size_t i = 0; i < 10; i++) {
        Queue(i * 10000, read.data() + i * 10000, 10000);
    }
    RunUntil(5);
    EXPECT_TRUE(HttpIO_Drain(connection_));
    EXPECT_TRUE(read == kFile.substr(0, 100000));
    EXPECT_EQ(std::count(requests.begin(), requests.end(), 1), 10);
    EXPECT_EQ(std::count(requests.begin(), requests.end(), 0), 10);
}

TEST_F(HttpIO, GivesUpSilentServers) {
    Open(
        [&](int connection, const std::string& request) {
            return connection == 0 ? "HTTP/1.1 206 OK\r\n" : HttpTestServer::Range(kFile, request);
        },
        1, 50);
    char buffer[4];
    Queue(0, buffer, 4);
    RunUntil(1);
    EXPECT_EQ(results_[0], (Result{4, HTTP_SUCCESS}));

    // This one expects another protocol, and waits.
    Close();
    const std::string url = "https" + server_->Url().substr(strlen("http"));
    EXPECT_EQ(HttpIO_Open(url, 1, 50, nullptr, {}, &connection_), HTTP_CONNECT);
}

// Each of the retries would wait as long again.
TEST_F(HttpIO, ACallThatBlocksWaitsForOneMoreConnection) {
    std::atomic<int> connections = 0;
    Open(
        [&](int connection, const std::string&) {
            connections = connection + 1;
            return std::string("HTTP/1.1 206 OK\r\n");
        },
        4, 200);
    char buffer[4];
    Queue(0, buffer, 4);
    Queue(4, buffer, 4);
    EXPECT_TRUE(HttpIO_Drain(connection_));
    EXPECT_EQ(results_, (std::vector<Result>{{0, HTTP_IO}, {0, HTTP_IO}}));
    EXPECT_LE(connections, 3);
}

// A server without the manners of HttpTestServer's. Returns its URL.
std::string Listen(int listener, sockaddr_in* address) {
    *address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof *address;
    auto* const where = reinterpret_cast<sockaddr*>(address);
    EXPECT_EQ(bind(listener, where, length), 0);
    EXPECT_EQ(listen(listener, 0), 0);
    EXPECT_EQ(getsockname(listener, where, &length), 0);
    return "http://127.0.0.1:" + std::to_string(ntohs(address->sin_port)) + "/disk";
}

// Each byte comes in time, and the answer never ends.
TEST_F(HttpIO, AnAnswerThatTricklesHoldsNobodyUp) {
    const Descriptor listener(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address;
    const std::string url = Listen(listener.Get(), &address);
    ASSERT_EQ(HttpIO_Open(url, 1, 200, nullptr, {}, &connection_), HTTP_SUCCESS);
    std::jthread server([&listener](const std::stop_token& isOver) {
        const Descriptor accepted(accept(listener.Get(), nullptr, nullptr));
        while (!isOver.stop_requested() && send(accepted.Get(), "H", 1, MSG_NOSIGNAL) == 1) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    });
    uint64_t size;
    EXPECT_EQ(HttpIO_GetSize(connection_, url, &size), HTTP_IO);
}

// A server that has vanished from the network: nobody answers to a new connection.
TEST_F(HttpIO, LostServersDontHoldUpThePollLoop) {
    const Descriptor listener(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address;
    const std::string url = Listen(listener.Get(), &address);
    ASSERT_EQ(HttpIO_Open(url, 1, 10000, nullptr, {}, &connection_), HTTP_SUCCESS);
    Descriptor accepted(accept(listener.Get(), nullptr, nullptr));
    // The host drops whoever comes when this many wait already.
    const Descriptor waiting(socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(connect(waiting.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address),
              0);

    char byte;
    ASSERT_EQ(HttpIO_Read(
                  connection_, url, 0, &byte, 1,
                  [](void* results, uint64_t bytes, HttpError error) {
                      static_cast<std::vector<Result>*>(results)->push_back({bytes, error});
                  },
                  &results_),
              HTTP_SUCCESS);
    accepted.Reset();
    int ticks = 0;
    const PollCallbackFn tick = [](void* count) { ++*static_cast<int*>(count); };
    ASSERT_EQ(
        Poll_Callback(PollMaskMain, PollFlagPeriodic, tick, &ticks, PollRTime, 10000, nullptr),
        PollSuccess);
    while (ticks < 10) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
    }
    EXPECT_TRUE(results_.empty());
    Poll_CallbackRemove(PollMaskMain, PollFlagPeriodic, tick, &ticks, PollRTime);
}

TEST_F(HttpIO, SpeaksTheServersVersion) {
    std::vector<std::string> requests;
    Open([&](int connection, const std::string& request) {
        requests.push_back(std::to_string(connection) + " " + request);
        return "HTTP/1.0" + HttpTestServer::Range(kFile, request).substr(8);
    });
    EXPECT_EQ(Read(0, 4), kFile.substr(0, 4));
    EXPECT_EQ(Read(4, 4), kFile.substr(4, 4));
    ASSERT_EQ(requests.size(), 2);
    EXPECT_TRUE(requests[1].starts_with("1 GET /disk HTTP/1.0\r\n")) << requests[1];
    EXPECT_NE(requests[1].find("Connection: Keep-Alive\r\n"), std::string::npos);
}

TEST_F(HttpIO, PutsAndDeletes) {
    const char* answer = "HTTP/1.1 201 Created\r\nContent-Length: 2\r\n\r\nok";
    std::string seen;
    Open([&](int, const std::string& request) {
        seen = request.substr(0, request.find('\r'));
        return answer;
    });
    char buffer[10];
    uint64_t count = sizeof buffer;
    EXPECT_EQ(HttpIO_Put(connection_, server_->Url(), nullptr, 0, buffer, &count), HTTP_SUCCESS);
    EXPECT_EQ(seen, "PUT /disk HTTP/1.1");
    EXPECT_EQ(std::string(buffer, count), "ok");
    EXPECT_EQ(HttpIO_Put(connection_, server_->Url(), nullptr, 0, nullptr, nullptr), HTTP_SUCCESS);
    answer = "HTTP/1.1 204 Gone\r\n\r\n";
    EXPECT_EQ(HttpIO_Delete(connection_, server_->Url(), nullptr, nullptr), HTTP_SUCCESS);
    answer = "HTTP/1.1 200 OK\r\nDate: today\r\n\r\n";
    std::string date;
    EXPECT_EQ(HttpIO_GetDate(connection_, server_->Url(), &date), HTTP_SUCCESS);
    EXPECT_EQ(date, "today");
    EXPECT_EQ(server_->Connections(), 1);
}

// More than the sockets hold in both directions.
TEST_F(HttpIO, SendsABodyWhenTheServerListens) {
    Open([](int, const std::string& request) {
        return request.starts_with("PUT") ? "HTTP/1.1 204 Done\r\n\r\n"
                                          : HttpTestServer::Range(kFile, request);
    });
    std::string read(kFile.size(), '\0');
    for (size_t i = 0; i < 50; i++) {
        Queue(0, read.data(), read.size());
    }
    const std::string body(12'000'000, 'x');
    EXPECT_EQ(HttpIO_Put(connection_, server_->Url(), body.data(), body.size(), nullptr, nullptr),
              HTTP_SUCCESS);
    EXPECT_EQ(server_->Connections(), 1);
}

TEST_F(HttpIO, CallbacksMayCloseTheConnection) {
    Open([](int, const std::string& request) { return HttpTestServer::Range(kFile, request); });
    char buffer[20];

    const auto close = [](void* test, uint64_t, HttpError) { static_cast<HttpIO*>(test)->Close(); };
    EXPECT_EQ(HttpIO_Read(connection_, server_->Url(), 0, buffer, 10, close, this), HTTP_SUCCESS);
    Queue(10, buffer + 10, 10);
    while (connection_ != nullptr) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
    }
    EXPECT_TRUE(results_.empty());
}

TEST_F(HttpIO, RefusesWrongArguments) {
    Open([](int, const std::string& request) { return HttpTestServer::Range(kFile, request); });
    HttpIOConnection* other;
    for (const int retries : {0, 5}) {
        EXPECT_EQ(HttpIO_Open(server_->Url(), retries, 100, nullptr, {}, &other), HTTP_INVALID);
    }
    for (const char* url : {"example.org", "ftp://h/", "http://u:p@h/", "http:///x",
                            "http://h/#verify", "https://h/#verify=1", "https://h/#thumbprint",
                            "https://h/#verify&verify", "https://h/#what"}) {
        EXPECT_EQ(HttpIO_Open(url, 1, 100, nullptr, {}, &other), HTTP_INVALID) << url;
    }
    char buffer[4];
    EXPECT_EQ(HttpIO_Read(connection_, "http://example.org/", 0, buffer, 4, nullptr, nullptr),
              HTTP_INVALID);
    EXPECT_EQ(Read(0, 1), kFile.substr(0, 1));
    EXPECT_EQ(server_->Connections(), 1);
}

}  // namespace
