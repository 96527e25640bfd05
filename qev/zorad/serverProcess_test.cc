// A real process without a machine yet, and clients on its management socket.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "lib/connect/cnxUnix.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/host/process.h"
#include "lib/misc/testing/testDirectory.h"
#include "qev/zorad/testing/zoradFrames.h"

namespace {

// Runs the program itself as a child. Start spawns it on a configuration file that the test has
// written, Connect opens a client's stream, Tell and Hear exchange frames on it, and Wait collects
// the exit status.
class ServerProcess : public testing::Test {
  protected:
    void SetUp() override {
        if (geteuid() != 0) {
            GTEST_SKIP() << "only root's machines have a directory for clients";
        }
    }
    void TearDown() override {
        // The check matters: kill with -1 would signal every process that root may signal. The
        // value is -1 before Start and again after Wait.
        if (pid_ > 0) {
            kill(pid_, SIGKILL);
            waitpid(pid_, nullptr, 0);
        }
    }

    // `socket` becomes the program's descriptor 3.
    void Start(std::vector<std::string> options, int socket = -1) {
        // It ends with the test, also when that is killed.
        options.insert(options.begin(), {"/usr/bin/setpriv", "--pdeathsig", "KILL", QEV_BINARY,
                                         "-s", "gui.shellMsg=TRUE"});
        options.push_back(configPath_);
        const Descriptor input(open("/dev/null", O_RDONLY | O_CLOEXEC));
        const Descriptor output(open(directory_.Path("output").c_str(),
                                     O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        // The place in the list is the number that the child sees: 0 for the input, 1 and 2 for
        // the output file, 3 for the socket. Without a socket the list is cut to three, so -1 is
        // not passed on.
        const std::vector<int> streams = {input.Get(), output.Get(), output.Get(), socket};
        ASSERT_EQ(
            Process_Spawn(options, {.descriptors = std::span(streams).first(socket == -1 ? 3 : 4)},
                          &pid_),
            0);
    }
    // An exit code comes back as it is and a signal as its negative, so a kill by SIGKILL gives
    // -9. The pid is forgotten because TearDown must not signal a process that has been reaped.
    int Wait() {
        int status = 0;
        waitpid(std::exchange(pid_, -1), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

    static std::pair<Descriptor, Descriptor> MakePair() {
        int ends[2] = {-1, -1};
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        return {Descriptor(ends[0]), Descriptor(ends[1])};
    }
    // The socket appears some time after the spawn, hence up to 600 tries with 100 ms between
    // them, about a minute. The connection itself just carries a descriptor: the client talks over
    // a pair whose other end is handed to the server. Our copy of that end closes on return, so
    // the end of the stream can be seen.
    Descriptor Connect() {
        constexpr int kTries = 600;
        for (int i = 0; i < kTries; ++i) {
            const Descriptor door(CnxUnix_ConnectToPath(configPath_, "qev-zorad-fd", 0, 60));
            if (door.Get() >= 0) {
                auto [ours, theirs] = MakePair();
                EXPECT_TRUE(CnxUnix_PassFD(door.Get(), theirs.Get(), {}));
                // A structured binding isn't moved by a plain return.
                return std::move(ours);
            }
            usleep(100'000);
        }
        ADD_FAILURE() << "no socket";
        return Descriptor(-1);
    }
    // The server may have closed already. MSG_NOSIGNAL makes that a failed expectation instead of
    // a SIGPIPE that ends the test program.
    static void Tell(const Descriptor& client, const std::string& bytes) {
        EXPECT_EQ(send(client.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL),
                  static_cast<ssize_t>(bytes.size()));
    }
    static std::string Hear(const Descriptor& client) {
        return ReceiveZoradFrame(client.Get(), true);
    }

    // Declared before the path, which is made from it on construction.
    const TestDirectory directory_;
    const std::string configPath_ = directory_.Path("vm.qev");
    pid_t pid_ = -1;
};

TEST_F(ServerProcess, OutlivesHostileClientsAndTellsWhyTheMachineDoesNotStart) {
    std::ofstream(configPath_) << ".encoding = \"UTF-8\"\n"
                                  "config.version = \"8\"\n"
                                  "virtualHW.version = \"16\"\n"
                                  "workingDir = \"/no/such/directory\"\n";
    Start({});
    const Descriptor client = Connect();
    // Three bad headers, each before 8 bytes of payload. In the first, the lengths 2^64-1 and 9
    // add up to 8 when the sum wraps. The second announces 4 GiB of data. The third has the right
    // sum, but its names lack their final zero. Each costs its sender the connection, while
    // `client` goes on.
    for (const ZoradFrameHeader& header : {
             ZoradFrameHeader{ZORAD_CALL, 1, ~uint64_t{0}, 9, 0, 0},
             ZoradFrameHeader{ZORAD_CALL, 1, 4, 4, 0, uint64_t{1} << 32},
             ZoradFrameHeader{ZORAD_CALL, 1, 4, 4, 0, 0},
         }) {
        const Descriptor hostile = Connect();
        Tell(hostile, EncodeZoradFrame(header, "AAAAAAAA"));
        EXPECT_EQ(Hear(hostile), "closed");
    }
    // Data that can't be read gets an error and the connection stays: the next call goes over the
    // same one.
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 1, "Bootstrap", "PowerOn", "\xFF\xFF\xFF"));
    EXPECT_EQ(Hear(client), "error 1 Bootstrap msg.rpc.error.generic");
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 2, "Bootstrap", "PowerOn"));
    EXPECT_EQ(Hear(client),
              "error 2 Bootstrap msg.qev.badWorkingDir msg.qev.poweron.failed "
              "msg.zorad.waitForShutdown.fail");
    EXPECT_EQ(Hear(client), "closed");
    EXPECT_EQ(Wait(), 1);
}

TEST_F(ServerProcess, TellsTheClientThatStartedItOfABadFile) {
    std::ofstream(configPath_) << "this is no configuration\n";
    auto [client, theirs] = MakePair();
    // Sent before the process exists. The bytes wait in the socket's buffer until it reads its
    // descriptor 3.
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 1, "Bootstrap", "PowerOn"));
    Start({"-@", "transport=3;msgs=ui"}, theirs.Get());
    // While this copy is open the stream has no end, and the wait for "closed" below would hang.
    theirs.Reset();
    // Not a status: Hear gives the opcode, 0, and an empty device name.
    EXPECT_EQ(Hear(client), "0 ");
    EXPECT_EQ(Hear(client),
              "error 1 Bootstrap msg.dictionary.read.syntaxError "
              "msg.main.cannotopen msg.qev.poweron.failedErrorCode "
              "msg.zorad.waitForShutdown.fail");
    EXPECT_EQ(Hear(client), "closed");
    EXPECT_EQ(Wait(), 238);
}

}  // namespace
