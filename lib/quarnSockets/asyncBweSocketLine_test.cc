// What a socket estimates, beside what the kernel measures of the TCP connection under it, over an
// emulated line with a delay and a rate. Needs root, /dev/net/tun, and Debian's vde2, iproute2 and
// util-linux; skipped without them.
//
// The socket's round trips go through both processes' loops, the kernel's end in the kernel. So all
// here runs in real time: on a busy host, waiting for a processor would make the difference.
#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/tcp.h>
#include <sched.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>

#include "lib/asyncsocket/asyncSocketNetworkStats.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/quarnSockets/asyncBweSocket.h"
#include "lib/string/str.h"

namespace {

// A shell command that ends with this object, at the latest with this process: it reads from a pipe
// whose other end is here.
class Command {
  public:
    enum class Network { Shared, Own };

    Command(Network network, const std::string& text) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) {
            return;
        }
        Descriptor input(ends[0]);
        keepOpen_.Reset(ends[1]);
        pid_ = fork();
        if (pid_ == 0) {
            const int null = open("/dev/null", O_WRONLY);
            if ((network == Network::Own && unshare(CLONE_NEWNET) != 0) ||
                dup2(input.Get(), 0) < 0 || dup2(null, 1) < 0 || dup2(null, 2) < 0) {
                _exit(1);
            }
            execl("/bin/sh", "sh", "-c", text.c_str(), nullptr);
            _exit(1);
        }
    }
    ~Command() {
        if (pid_ > 0) {
            kill(pid_, SIGTERM);
            waitpid(pid_, nullptr, 0);
        }
    }
    Command(const Command&) = delete;
    Command& operator=(const Command&) = delete;

    pid_t Pid() const { return pid_; }

  private:
    Descriptor keepOpen_;
    pid_t pid_ = -1;
};

bool Shell(const std::string& text) {
    return system(("{ " + text + "; } >/dev/null 2>&1").c_str()) == 0;
}

// Until it ends, this thread and what it starts go before all ordinary ones.
class RealTime {
  public:
    RealTime() : isGranted_(Set(SCHED_RR, 1)) {}
    ~RealTime() { Set(SCHED_OTHER, 0); }
    RealTime(const RealTime&) = delete;
    RealTime& operator=(const RealTime&) = delete;

    bool IsGranted() const { return isGranted_; }

  private:
    static bool Set(int policy, int priority) {
        const sched_param param = {.sched_priority = priority};
        return sched_setscheduler(0, policy, &param) == 0;
    }

    const bool isGranted_;
};

// A host of its own at one end of the line.
class Host {
  public:
    Host(const std::string& directory, int number)
        : address_(Str_AsprintfOrPanic("10.77.0.%d", number)),
          switch_(Command::Network::Own, "exec vde_switch -sock " + directory + " -tap line") {}

    bool Start() const {
        const std::string command = Str_AsprintfOrPanic(
            "nsenter -t %d -n sh -c 'ip address add %s/24 dev line && ip link set line up'",
            switch_.Pid(), address_.c_str());
        for (int i = 0; i < 100; i++, usleep(50'000)) {
            if (Shell(command)) {
                return true;
            }
        }
        return false;
    }
    // A socket belongs to the network in which it was made.
    int Socket() const {
        const std::string path = Str_AsprintfOrPanic("/proc/%d/ns/net", switch_.Pid());
        const Descriptor home(open("/proc/self/ns/net", O_RDONLY | O_CLOEXEC));
        const Descriptor there(open(path.c_str(), O_RDONLY | O_CLOEXEC));
        EXPECT_EQ(0, setns(there.Get(), CLONE_NEWNET));
        const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        EXPECT_EQ(0, setns(home.Get(), CLONE_NEWNET));
        return fd;
    }
    sockaddr_in Address() const {
        return {.sin_family = AF_INET,
                .sin_port = htons(5000),
                .sin_addr = {inet_addr(address_.c_str())},
                .sin_zero = {}};
    }

  private:
    const std::string address_;
    const Command switch_;
};

struct Line {
    const char* name;
    int delayMs;  // each way
    int bytesPerSecond;
};

class BweLineTest : public AsyncSocketTest, public testing::WithParamInterface<Line> {};

TEST_P(BweLineTest, AgreesWithTheKernel) {
    if (geteuid() != 0 || access("/dev/net/tun", R_OK | W_OK) != 0 ||
        !Shell("which vde_switch wirefilter ip nsenter && unshare -n true")) {
        GTEST_SKIP() << "needs root, /dev/net/tun, vde2, iproute2 and util-linux";
    }
    const RealTime realTime;
    if (!realTime.IsGranted()) {
        GTEST_SKIP() << "this host lets nobody run in real time";
    }
    const TestDirectory directory;
    const std::string here = directory.Path("here");
    const std::string there = directory.Path("there");
    const Host client(here, 1);
    const Host server(there, 2);
    ASSERT_TRUE(client.Start() && server.Start());
    const Command wire(
        Command::Network::Shared,
        Str_AsprintfOrPanic("exec wirefilter -v %s:%s -d %d -b %d", here.c_str(), there.c_str(),
                            GetParam().delayMs, GetParam().bytesPerSecond));

    const Descriptor listener(server.Socket());
    const int fd = client.Socket();
    const sockaddr_in address = server.Address();
    const auto* const any = reinterpret_cast<const sockaddr*>(&address);
    ASSERT_EQ(0, bind(listener.Get(), any, sizeof address));
    ASSERT_EQ(0, listen(listener.Get(), 1));
    ASSERT_EQ(0, connect(fd, any, sizeof address));
    const int peer = accept(listener.Get(), nullptr, nullptr);
    fcntl(fd, F_SETFL, O_NONBLOCK);
    fcntl(peer, F_SETFL, O_NONBLOCK);

    const std::string data(size_t{1} << 20, 'x');
    SocketOwner sender, receiver;
    sender.Start(AsyncBweSocket_Wrap(AsyncSocket_AttachToFd(fd, nullptr, nullptr), nullptr));
    receiver.Start(AsyncBweSocket_Wrap(AsyncSocket_AttachToFd(peer, nullptr, nullptr), nullptr));
    AsyncSocket_UseNodelay(sender.asock, true);
    AsyncSocket_UseNodelay(receiver.asock, true);
    for (int i = 0; i < 200; i++) {
        ASSERT_EQ(ASOCKERR_SUCCESS, sender.Send(data));
    }

    // Both fill the line's queue at first; the first six seconds are for them to learn. Now and
    // then the queue takes longer to drain, so they may agree in a later round.
    constexpr int kSamples = 30;
    constexpr int kLearningRounds = 2;
    constexpr int kRounds = 12;
    const auto isNear = [](double expected, double value) {
        return std::abs(value - expected) <= expected / 3;
    };
    double rtt = 0, kernelRtt = 0, bandwidth = 0, kernelBandwidth = 0;
    for (int round = 0; round < kRounds; round++) {
        rtt = kernelRtt = bandwidth = kernelBandwidth = 0;
        for (int i = 0; i < kSamples; i++) {
            const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(100);
            RunUntil([&] { return std::chrono::steady_clock::now() >= end; });
            tcp_info kernel = {};
            socklen_t length = sizeof kernel;
            ASSERT_EQ(0, getsockopt(fd, IPPROTO_TCP, TCP_INFO, &kernel, &length));
            AsyncSocketNetworkStats stats;
            ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_GetNetworkStats(sender.asock, &stats));
            rtt += stats.smoothedRttMs;
            kernelRtt += kernel.tcpi_rtt / 1e3;
            bandwidth += stats.bandwidthDelayBytes * 1e3 / stats.smoothedRttMs;
            kernelBandwidth += static_cast<double>(kernel.tcpi_delivery_rate);
        }
        if (round >= kLearningRounds && isNear(kernelRtt, rtt) &&
            isNear(kernelBandwidth, bandwidth)) {
            break;
        }
    }
    EXPECT_TRUE(sender.errors.empty() && receiver.errors.empty());
    EXPECT_NEAR(kernelRtt, rtt, kernelRtt / 3);
    EXPECT_NEAR(kernelBandwidth, bandwidth, kernelBandwidth / 3);
}
INSTANTIATE_TEST_SUITE_P(Lines, BweLineTest,
                         testing::Values(Line{"Mobile", 40, 250'000}, Line{"Home", 10, 2'500'000}),
                         [](const auto& line) { return std::string(line.param.name); });

}  // namespace
