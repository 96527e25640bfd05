/*
 * Tests pipes over real sockets at two levels. The fixture keeps one end of a socket pair as a raw
 * peer and gives the other to a pipe, so a test decides which bytes arrive and when. Serve puts a
 * pipe under a whole database connection, with or without TLS, runs the poll loop in the test's
 * own thread, and returns what an external client prints.
 */
#include "lib/vmdbcnx/pipeStreams.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/un.h>

#include <thread>

#include "lib/log/capturedLog.h"
#include "lib/misc/descriptor.h"
#include "lib/ssl/testing/sslTest.h"
#include "lib/vmdb/cnx.h"
#include "lib/vmdbpoll/onPoll.h"

namespace {

using enum VmdbPipeDirection;

class StreamPipe : public testing::Test {
  protected:
    void SetUp() override {
        signal(SIGPIPE, SIG_IGN);  // as in every process with sockets
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
        peer_.Reset(ends[0]);
        // The pipe takes over ends[1] and closes it, so only ends[0] goes into a Descriptor;
        // wrapping both would close one twice.
        pipe_ = VmdbPipeStreams_Create(ends[1]);
    }
    void Send(const std::string& bytes) {
        ASSERT_EQ(send(peer_.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL), std::ssize(bytes));
    }

    Descriptor peer_;
    std::unique_ptr<VmdbPipe> pipe_;
    std::string text_;
};

TEST_F(StreamPipe, WaitsForWholeMessages) {
    EXPECT_EQ(pipe_->ProcessIO(), VMDB_FALSE);
    // A message is its length in hex, a space, the text and a NUL. Here 9c40 is 40,000 and the NUL
    // is still missing, so the bytes arrive but nothing is readable yet.
    const std::string part = "9c40 " + std::string(40'000, 'a');
    Send(part);
    EXPECT_EQ(pipe_->ProcessIO(), VMDB_SUCCESS);
    EXPECT_FALSE(pipe_->IsReadable());
    EXPECT_EQ(pipe_->ReadStr(&text_, SIZE_MAX), VMDB_PIPE_WOULD_BLOCK);
    EXPECT_EQ(pipe_->BlockTimeout(Read, 10), VMDB_TIMED_OUT);
    Send(std::string(1, '\0'));
    EXPECT_EQ(pipe_->BlockTimeout(Read, 10'000), VMDB_SUCCESS);
    EXPECT_EQ(pipe_->ReadStr(&text_, SIZE_MAX), VMDB_FALSE);
    EXPECT_EQ(text_, part.substr(5));
}

TEST_F(StreamPipe, WritesOneMessageAtATime) {
    EXPECT_EQ(pipe_->Flush(), VMDB_SUCCESS);
    // Ten million is 989680 in hex, so the message takes 6 + 1 + 10,000,000 + 1 = 10,000,008
    // bytes, more than the socket takes at once. The first Flush succeeds all the same; the rest
    // waits in the pipe, which refuses a second message meanwhile.
    EXPECT_EQ(pipe_->WriteStr(std::string(10'000'000, 'a')), VMDB_SUCCESS);
    EXPECT_EQ(pipe_->Flush(), VMDB_SUCCESS);
    EXPECT_FALSE(pipe_->IsWriterIdle());
    EXPECT_EQ(pipe_->WriteStr("b"), VMDB_PIPE_WOULD_BLOCK);
    EXPECT_EQ(pipe_->Flush(), VMDB_PIPE_WOULD_BLOCK);
    size_t received = 0;
    // The peer's recv gives -1 while nothing is there; taking that as 0 keeps the unsigned count
    // from going down. The thread is joined before `received` goes.
    std::jthread reader([&] {
        char bytes[65536];
        while (received < 10'000'008) {
            received += std::max<ssize_t>(recv(peer_.Get(), bytes, sizeof bytes, 0), 0);
        }
    });
    EXPECT_EQ(pipe_->BlockTimeout(Write, 10'000), VMDB_SUCCESS);
}

TEST_F(StreamPipe, StillReadsWhatCameBeforeTheEnd) {
    Send(std::string("1 A\0", 4));
    peer_.Reset();
    EXPECT_EQ(pipe_->WriteStr("b"), VMDB_SUCCESS);
    EXPECT_EQ(pipe_->Flush(), VMDB_PIPE_WRITE_FAILED);
    EXPECT_TRUE(pipe_->IsBroken());
    EXPECT_EQ(pipe_->ReadStr(&text_, 1), VMDB_FALSE);
    EXPECT_EQ(text_, "A");
    EXPECT_EQ(pipe_->ProcessIO(), VMDB_PIPE_BROKEN);
}

// ---- Real clients ----------------------------------------------------------------------------

const std::string kHello("7 VERSION1 \n1 11 21 \n1 \n\0", 25);
// Repeats the 24 characters of kHello before its NUL and adds a STATUS part. The explicit 42 keeps
// the NUL that ends the message.
const std::string kAnswer("7 VERSION1 \n1 11 21 \n1 \n6 STATUS1 01 \n1 \n\0", 42);

// Runs a command that connects to `socket`, and serves it until it ends. Returns its output.
std::string Serve(const std::string& socketPath, const std::string& command, SSL_CTX* context) {
    const Descriptor listener(socket(AF_UNIX, SOCK_STREAM, 0));
    sockaddr_un address{AF_UNIX, {}};
    socketPath.copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(bind(listener.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(listener.Get(), 1), 0);
    // The socket listens before the client starts, so an early connect waits in the backlog
    // instead of failing.
    FILE* const client = popen(command.c_str(), "r");
    const int fd = accept4(listener.Get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    SSLSock* const sock = SSL_SockNew(fd, true);
    EXPECT_TRUE(context == nullptr || SSL_AcceptWithContext(sock, context));

    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    // Fails when the client has sent all it had already; it gets its answer all the same.
    static_cast<void>(
        VmdbAddConnectionOnPipe(db.get(), VmdbCnxType::Publisher, VmdbPipeStreams_Create(sock),
                                VmdbOnPoll_CreateDefault(), std::nullopt, 0, nullptr));
    std::string output;
    fcntl(fileno(client), F_SETFL, O_NONBLOCK);
    char bytes[4096];
    ssize_t count = -1;
    // Ends with a full answer, or when read gives 0 at the end of the output; -1 means that
    // nothing has come yet. Passes that wait at most 10 ms limit the whole wait to about 100
    // seconds.
    for (int pass = 0; pass < 10'000 && count != 0 && output.size() < kAnswer.size(); pass++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
        count = read(fileno(client), bytes, sizeof bytes);
        output.append(bytes, std::max<ssize_t>(count, 0));
    }
    EXPECT_EQ(VmdbDbRemoveCnx(db.get()), 0);
    pclose(client);
    return output;
}

TEST(StreamPipePeers, AnswersSocat) {
    const TestDirectory directory;
    const std::string path = directory.Path("socket");
    std::ofstream(directory.Path("hello")) << kHello;
    EXPECT_EQ(
        Serve(path, "socat -t5 - UNIX-CONNECT:" + path + " <" + directory.Path("hello"), nullptr),
        kAnswer);
}

// With -quiet, s_client stays connected after its input ends, and -verify_return_error makes a bad
// certificate end the handshake.
TEST(StreamPipePeers, AnswersATLSClient) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    SSL_CTX* const context = authority.Context("server");
    const std::string path = authority.Path("socket");
    std::ofstream(authority.Path("hello")) << kHello;
    EXPECT_EQ(
        Serve(path,
              "openssl s_client -quiet -verify_return_error -CAfile " + authority.Path("ca.crt") +
                  " -unix " + path + " 2>/dev/null <" + authority.Path("hello"),
              context),
        kAnswer);
    SSL_FreeContext(context);
}

}  // namespace
