/*
 * Runs the manager through the AIOMgr calls against an HTTP test server, and checks the data, the
 * errors and the number of connections. The fixture sets up the poll loop and the manager for each
 * test and serves one made-up file. Completions of its Queue put their errors into `results_`,
 * either while RunUntil turns the poll loop or inside a call that waits or is synchronous. Tests
 * break connections through `fails_`, which the server asks before it answers.
 */
#include "lib/aioManagers/aioHttp.h"

#include <gtest/gtest.h>

#include "lib/aiomgr/aioMgr.h"
#include "lib/http/httpError.h"
#include "lib/http/testing/httpTestServer.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/thread/vthread.h"

namespace {

constexpr AIOMgrError kDisconnected = AIOMgr_Error(AIOMGR_KIND_HTTP, HTTP_DISCONNECTED);

class AIOHttp : public testing::Test {
  protected:
    static void SetUpTestSuite() { VThread_Init("test"); }
    AIOHttp() {
        unsetenv("http_proxy");
        // The second term makes each block of 256 bytes differ from the one before: byte 0 is 0
        // and byte 256 is 1. With `i * 7` alone the blocks would be equal, and a read from a wrong
        // block would go unnoticed.
        for (size_t i = 0; i < file_.size(); i++) {
            file_[i] = static_cast<char>(i * 7 + i / 256);
        }
        PollDefault_Init();
        AIOMgr_Init();
        EXPECT_TRUE(AIOMgr_AddMgr(&gHttpAIOMgr));
    }
    ~AIOHttp() override {
        // The manager goes before the poll loop, since its end may still remove a callback there.
        AIOMgr_Exit();
        Poll_Exit();
    }
    std::unique_ptr<AIOHandle> Open(const std::string& url) {
        AIOHandle* handle;
        EXPECT_EQ(AIOMgr_Open(&handle, url, FIO_READ, FIO_ACT_OPEN, "http"), AIOMGR_SUCCESS);
        return std::unique_ptr<AIOHandle>(handle);
    }
    void Queue(AIOHandle* handle, uint64_t offset, char* data, size_t size) {
        // Two entries, so that the read goes through the bounce buffer: 10000 bytes are split into
        // 3333 and 6667. The completion adds to `results_` without a lock, so it has to run on the
        // test's own thread.
        const iovec entries[] = {{data, size / 3}, {data + size / 3, size - size / 3}};
        EXPECT_EQ(
            AIOMgr_Queue(handle, {entries, false, offset, size, 1,
                                  [](void* results, uint32_t, uint64_t, AIOMgrError error) {
                                      static_cast<std::vector<AIOMgrError>*>(results)->push_back(
                                          error);
                                  },
                                  &results_}),
            AIOMGR_PENDING);
    }
    void RunUntil(size_t results) {
        while (results_.size() < results) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
        }
    }

    std::string file_ = std::string(300'000, '\0');
    std::vector<AIOMgrError> results_;
    HttpTestServer server_{[this](int connection, const std::string& request) {
        return fails_ && fails_(connection) ? "" : HttpTestServer::Range(file_, request);
    }};
    std::function<bool(int connection)> fails_;
};

TEST_F(AIOHttp, ReadsFilesOfAServer) {
    const auto file = Open(server_.Url("/disk", "LOCALHOST"));
    const auto other = Open(server_.Url("/other", "localhost"));
    uint64_t size;
    EXPECT_EQ(AIOMgr_GetSize(file.get(), &size), AIOMGR_SUCCESS);
    EXPECT_EQ(size, file_.size());
    EXPECT_EQ(server_.Connections(), 1) << "shared";

    std::string read(file_.size(), '\0');
    // 30 reads of 10000 bytes cover the 300000 of the file, by turns through both handles. One
    // read in flight is already over the limit of 4096 for a single line.
    for (size_t i = 0; i < 30; i++) {
        Queue((i % 2 ? file : other).get(), i * 10000, read.data() + i * 10000, 10000);
    }
    // The poll loop runs at least half of the completions, and the waits below see to the rest.
    RunUntil(15);
    AIOMgr_Wait(file.get());
    AIOMgr_Wait(other.get());
    EXPECT_EQ(results_, std::vector<AIOMgrError>(30));
    EXPECT_TRUE(read == file_);
    EXPECT_EQ(server_.Connections(), 2) << "one more for much to do";

    AIOMgr_ForceSyncMode(file.get(), true);
    // No loop runs after this: in sync mode the completion has run when Queue returns.
    Queue(file.get(), 0, read.data(), 100);
    EXPECT_EQ(results_.size(), 31);
    AIOMgr_ForceSyncMode(file.get(), false);
    EXPECT_TRUE(AIOMgr_IsAsync(file.get()));
    const iovec entry = {read.data(), 10};
    EXPECT_EQ(AIOMgr_Queue(file.get(), {{&entry, 1}, true, 0, 10}), 0x10002);
    EXPECT_EQ(AIOMgr_Sync(file.get()), AIOMGR_UNSUPPORTED);
}

TEST_F(AIOHttp, MovesRequestsToTheOtherConnection) {
    std::string read(file_.size(), '\0');
    const auto file = Open(server_.Url());
    int broken = -1;
    // Latches when connection 1 is first asked. From then on each connection but 0 fails, so the
    // reads can succeed only by moving to the first one.
    fails_ = [&](int connection) {
        broken = broken < 0 && connection == 1 ? connection : broken;
        return broken >= 0 && connection != 0;  // the second one, and all that replace it
    };
    for (size_t i = 0; i < 10; i++) {
        Queue(file.get(), i * 10000, read.data() + i * 10000, 10000);
    }
    RunUntil(10);
    EXPECT_EQ(results_, std::vector<AIOMgrError>(10));
    EXPECT_TRUE(read.substr(0, 100000) == file_.substr(0, 100000));
    EXPECT_EQ(broken, 1);
}

TEST_F(AIOHttp, FailsAtOnceWhenTheServerIsLost) {
    char data[100];
    const auto file = Open(server_.Url());
    fails_ = [](int) { return true; };
    // The server has one line, so there is nowhere to move: the read reports its own error, and
    // the server counts as lost.
    Queue(file.get(), 0, data, sizeof data);
    RunUntil(1);
    EXPECT_EQ(results_[0], AIOMgr_Error(AIOMGR_KIND_HTTP, HTTP_IO));
    const int connections = server_.Connections();
    Queue(file.get(), 0, data, sizeof data);
    // Already there without the poll loop, since Queue itself runs the completion for a lost
    // server.
    EXPECT_EQ(results_.at(1), kDisconnected);
    uint64_t size;
    EXPECT_EQ(AIOMgr_GetSize(file.get(), &size), kDisconnected);
    EXPECT_EQ(server_.Connections(), connections);
}

TEST_F(AIOHttp, ClosingCompletesEverything) {
    std::string read(file_.size(), '\0');
    auto file = Open(server_.Url());
    for (size_t i = 0; i < 10; i++) {
        Queue(file.get(), i * 10000, read.data() + i * 10000, 10000);
    }
    // The poll loop never runs in this test, so Close has to bring in the ten answers itself.
    EXPECT_EQ(AIOMgr_Close(file.release()), AIOMGR_SUCCESS);
    EXPECT_EQ(results_, std::vector<AIOMgrError>(10));
    AIOHandle* handle;
    EXPECT_EQ(AIOMgr_Open(&handle, "ftp://h", FIO_READ, FIO_ACT_OPEN, "Http"), 0x4000D);
}

TEST_F(AIOHttp, ServesManyThreads) {
    std::atomic<int> running = 4;
    std::list<std::thread> threads;
    for (size_t t = 0; t < 4; t++) {
        // Each thread has its own handle and its own 20000 bytes of the file: thread 3 reads from
        // 60000 to 80000. The main thread turns the poll loop meanwhile, so a completion may run
        // there or in a thread that waits, which is why `done` is atomic.
        threads.emplace_back([&, t] {
            const auto file = Open(server_.Url());
            std::atomic<int> done = 0;
            std::string read(20'000, '\0');
            for (size_t i = 0; i < 20; i++) {
                const iovec entry = {read.data() + i * 1000, 1000};
                const uint64_t offset = t * 20'000 + i * 1000;
                EXPECT_EQ(AIOMgr_Queue(file.get(),
                                       {{&entry, 1},
                                        false,
                                        offset,
                                        1000,
                                        1,
                                        [](void* count, uint32_t, uint64_t, AIOMgrError error) {
                                            EXPECT_EQ(error, AIOMGR_SUCCESS);
                                            ++*static_cast<std::atomic<int>*>(count);
                                        },
                                        &done}),
                          AIOMGR_PENDING);
            }
            // Must come before `done` and `read` go out of scope, as the requests point to both.
            AIOMgr_Wait(file.get());
            EXPECT_EQ(done, 20);
            EXPECT_TRUE(read == file_.substr(t * 20'000, 20'000));
            running--;
        });
    }
    while (running > 0) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1000);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

}  // namespace
