#include "lib/connect/cnxUnix.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "lib/connect/cnxInt.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/pollDefault/pollDefault.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

std::string rootDir;

std::atomic<uint64_t> skippedNs;  // by the clock

// Sockets of this process, in a directory of the test's own.
class LocalSockets : public testing::Test {
  protected:
    void SetUp() override {
        rootDir = directory_.Path("zorvan");
        capturedLog.clear();
        PollDefault_Init();
    }
    void TearDown() override { Poll_Exit(); }

    static std::string UserDir() { return rootDir + "/" + std::to_string(getuid()); }
    std::string File(const std::string& name) {
        const std::string path = directory_.Path(name);
        std::ofstream(path) << name;
        return path;
    }
    // A process id that nobody has.
    static std::string DeadPid() {
        const pid_t child = fork();
        if (child == 0) {
            _exit(0);
        }
        waitpid(child, nullptr, 0);
        return std::to_string(child);
    }
    // What the user of the process directory can do to it.
    static void ReplaceProcessDirByLink(const std::string& target) {
        fs::rename(CnxProcessDir(), CnxProcessDir() + ".away");
        fs::create_symlink(target, CnxProcessDir());
    }

    TestDirectory directory_;
};

std::unique_ptr<CnxConnection> Listen(const char* name) {
    const auto params = Cnx_NewConnectParams();
    Cnx_SetUnixSocketParams(params.get(), name, nullptr, nullptr, 0);
    auto listener = Cnx_NewConnection();
    EXPECT_TRUE(Cnx_PrepareToListen(params.get(), listener.get())) << capturedLog;
    return listener;
}

// Clients as a listener's owner gets them.
struct Arrivals {
    std::vector<std::unique_ptr<CnxConnection>> clients;

    CnxReceiver Receiver() {
        return {.receive =
                    [](void* data, std::unique_ptr<CnxConnection> client) {
                        static_cast<Arrivals*>(data)->clients.push_back(std::move(client));
                    },
                .data = this};
    }
    void Await(size_t count) {
        while (clients.size() < count) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
        }
    }
};

void RunPasses() {
    for (int i = 0; i < 5; i++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    }
}

size_t CountDescriptors() {
    const fs::directory_iterator list("/proc/self/fd");
    return static_cast<size_t>(std::distance(begin(list), end(list)));
}

}  // namespace

std::string CnxRootDir() { return rootDir; }
uint64_t Hostinfo_MonotonicTimeNS() {
    return static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch().count()) +
           skippedNs;
}

TEST_F(LocalSockets, HaveADirectoryWhileItIsUsed) {
    ASSERT_TRUE(CnxUnix_InitSocketDir()) << capturedLog;
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    EXPECT_EQ(fs::status(rootDir).permissions(), fs::perms(0755));
    EXPECT_EQ(fs::status(UserDir()).permissions(), fs::perms(0700));
    const auto listener = Listen("a");
    EXPECT_TRUE(fs::is_socket(CnxProcessDir() + "/a-fd"));
    EXPECT_TRUE(CnxUnix_ExitSocketDir());
    EXPECT_TRUE(fs::exists(CnxProcessDir()));
    EXPECT_TRUE(CnxUnix_ExitSocketDir());
    EXPECT_FALSE(fs::exists(CnxProcessDir()));
    EXPECT_TRUE(CnxUnix_ExitSocketDir());
}

TEST_F(LocalSockets, RefuseADirectoryThatIsNotPrivate) {
    fs::create_directories(UserDir());
    fs::permissions(UserDir(), fs::perms(0750));
    EXPECT_FALSE(CnxUnix_InitSocketDir());
    EXPECT_THAT(capturedLog, HasSubstr("has incorrect permissions (0750)"));
    EXPECT_TRUE(fs::is_empty(UserDir()));
    fs::remove(UserDir());
    fs::create_directory_symlink(directory_.Path(), UserDir());
    EXPECT_FALSE(CnxUnix_InitSocketDir());
    EXPECT_THAT(capturedLog, HasSubstr("is not a directory"));
}

TEST_F(LocalSockets, RemoveWhatDeadProcessesLeft) {
    const std::string precious = File("precious");
    const std::string dead = UserDir() + "/1_" + DeadPid();
    const std::string alive = UserDir() + "/1_" + std::to_string(getppid());
    const std::string contained = UserDir() + "/1_" + DeadPid();  // has this id in its container
    fs::create_directories(dead + "/deep");
    fs::permissions(UserDir(), fs::perms(0700));
    fs::create_directory(alive);
    fs::create_directory_symlink(directory_.Path(), dead + "/deep/link");
    fs::create_symlink(dead, rootDir + "/0123");
    fs::create_symlink(alive, rootDir + "/4567");
    fs::create_directory(contained);
    fs::create_symlink(contained, rootDir + "/89ab");
    const Descriptor holder(open(contained.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ASSERT_EQ(flock(holder.Get(), LOCK_SH), 0);
    ASSERT_TRUE(CnxUnix_InitSocketDir()) << capturedLog;
    EXPECT_FALSE(fs::exists(dead));
    EXPECT_FALSE(fs::is_symlink(rootDir + "/0123"));
    EXPECT_TRUE(fs::exists(rootDir + "/4567"));
    EXPECT_TRUE(fs::exists(rootDir + "/89ab"));
    EXPECT_TRUE(fs::exists(precious));
    EXPECT_TRUE(CnxUnix_ExitSocketDir());
}

// In another container, a process can have the same id and have started at the same time.
TEST_F(LocalSockets, HaveADirectoryOfTheirOwn) {
    const std::string others = CnxProcessDir();
    const std::string former = UserDir() + "/1_" + std::to_string(getpid());
    fs::create_directories(others);
    fs::create_directory(former);
    fs::permissions(UserDir(), fs::perms(0700));
    const Descriptor holder(open(others.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ASSERT_EQ(flock(holder.Get(), LOCK_EX), 0);
    ASSERT_TRUE(CnxUnix_InitSocketDir()) << capturedLog;
    EXPECT_NE(CnxProcessDir(), others);
    EXPECT_TRUE(fs::exists(CnxProcessDir()));
    EXPECT_FALSE(fs::exists(former));
    EXPECT_TRUE(CnxUnix_ExitSocketDir());
    EXPECT_TRUE(fs::exists(others));
}

// Steps that root makes in a directory whose user leads it elsewhere meanwhile.
TEST_F(LocalSockets, StayInTheirDirectory) {
    const std::string config = File("a.qev");
    const std::string victim = directory_.Path("victim");
    fs::create_directory(victim);
    std::ofstream(victim + "/a-fd") << "precious";
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    ASSERT_TRUE(CnxUnix_UseConfigFile(config, CnxConfigFile::Claim, "a", 0)) << capturedLog;
    ReplaceProcessDirByLink(victim);
    EXPECT_FALSE(CnxUnix_SetConfigFileLink(config, true));
    EXPECT_TRUE(CnxUnixRemoveListener("a-fd"));
    CnxUnix_ExitSocketDir();
    EXPECT_TRUE(fs::exists(victim + "/a-fd"));
    EXPECT_FALSE(fs::is_symlink(victim + "/configFile"));
}

TEST_F(LocalSockets, PassDescriptorsToTheProcessOfAConfiguration) {
    const std::string config = File("a.qev");
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    EXPECT_EQ(CnxUnix_ConnectSocket(config, "mks-fd"), -1);
    EXPECT_EQ(CnxUnix_ConnectSocket(config, "../mks-fd"), -2);
    ASSERT_TRUE(CnxUnix_UseConfigFile(config, CnxConfigFile::Claim, "mks", 0));
    EXPECT_EQ(CnxUnix_ConnectSocket(config, "mks-fd"), -1);
    const auto listener = Listen("mks");

    int ends[2];
    ASSERT_TRUE(CnxUnix_SocketPair(&ends[0], &ends[1]));
    const Descriptor ours(ends[0]);
    Descriptor passed(ends[1]);
    const std::string secret(1700, 's');
    std::thread sender([&] {
        const Descriptor socket(CnxUnix_ConnectToPath(config, "mks-fd", 0, 60));
        EXPECT_TRUE(
            CnxUnix_PassFD(socket.Get(), passed.Get(), {"10.1.2.3", true, false, "aux", secret}));
        passed.Reset();
    });
    pollfd polled = {Cnx_GetWaitFD(listener.get(), false), POLLIN, 0};
    EXPECT_EQ(ppoll(&polled, 1, nullptr, nullptr), 1);
    Arrivals arrivals;
    Cnx_Accept(listener.get(), arrivals.Receiver());
    arrivals.Await(1);
    sender.join();
    const auto client = std::move(arrivals.clients[0]);
    ASSERT_NE(client, nullptr) << capturedLog;
    EXPECT_EQ(Cnx_GetPeerUser(client.get()), Hostinfo_GetUser());
    EXPECT_EQ(Cnx_GetPeerIP(client.get()), "10.1.2.3");
    EXPECT_TRUE(Cnx_IsSSL(client.get()));
    EXPECT_FALSE(Cnx_IsProxy(client.get()));
    EXPECT_EQ(Cnx_GetPeerAuxInfo(client.get()), "aux");
    EXPECT_EQ(Cnx_GetPeerExtraInfo(client.get()), secret);
    const Descriptor peer(Cnx_GetPeerFD(client.get(), true));
    char byte;
    EXPECT_EQ(write(peer.Get(), "x", 1), 1);
    EXPECT_EQ(read(ours.Get(), &byte, 1), 1);
    EXPECT_EQ(Cnx_GetPeerFD(client.get(), false), -1);

    // Nobody passes more than the other side takes.
    EXPECT_FALSE(CnxUnix_PassFD(ours.Get(), 0, {.extra = std::string(1792, 's')}));
    CnxUnix_ExitSocketDir();
}

TEST_F(LocalSockets, RefuseClientsThatTheyDontUnderstand) {
    using namespace std::string_literals;
    const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM, 0));
    const Descriptor datagrams(::socket(AF_UNIX, SOCK_DGRAM, 0));
    const Descriptor endless(open("/dev/zero", O_RDWR));
    const struct {
        size_t descriptors;
        std::string info;
        bool closes;
        const char* log;
        const Descriptor& passed;
    } cases[] = {
        {1, "ann\0host\0"s, true, nullptr, socket},
        {1, "ann\0host\0"s, true, "is no stream socket", endless},
        {1, "ann\0host\0"s, true, "is no stream socket", datagrams},
        {1, "ann\0"s, true, "No username or IP address", socket},
        {1, "\0host\0"s, true, "No username or IP address", socket},
        {1, std::string(1793, 'x'), true, "Failed to read cnx handshake data: too long", socket},
        {1, "ann\0host\0"s, false, "Failed to read cnx handshake data: Connection timed out",
         socket},
        {0, "ann\0host\0"s, true, "control message is NULL", socket},
        {2, "ann\0host\0"s, true, "bad control message (len 24, expected 20", socket},
        {3, "ann\0host\0"s, true, "bad control message (len 24, expected 20", socket},
        {0, "", true, "", socket},
        {0, "", false, "recvmsg failed: Connection timed out", socket},
    };
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    const auto listener = Listen("mks");
    RunPasses();  // the loop takes a descriptor of its own
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::PrintToString(row.info.substr(0, 20)) + " with " +
                     std::to_string(row.descriptors));
        capturedLog.clear();
        Descriptor client = CnxConnectIn(CnxProcessDir(), "mks-fd");
        const size_t before = CountDescriptors();
        if (!row.info.empty()) {
            char byte = 0;
            iovec data = {&byte, 1};
            alignas(cmsghdr) char control[CMSG_SPACE(3 * sizeof(int))] = {};
            msghdr message = {};
            message.msg_iov = &data;
            message.msg_iovlen = 1;
            if (row.descriptors > 0) {
                message.msg_control = control;
                message.msg_controllen = CMSG_SPACE(row.descriptors * sizeof(int));
                cmsghdr* header = CMSG_FIRSTHDR(&message);
                *header = {CMSG_LEN(row.descriptors * sizeof(int)), SOL_SOCKET, SCM_RIGHTS};
                std::fill_n(reinterpret_cast<int*>(CMSG_DATA(header)), row.descriptors,
                            row.passed.Get());
            }
            ASSERT_EQ(sendmsg(client.Get(), &message, 0), 1);
            ASSERT_EQ(write(client.Get(), row.info.data(), row.info.size()),
                      static_cast<ssize_t>(row.info.size()));
        }
        if (row.closes) {
            client.Reset();
        }
        {
            Arrivals arrivals;
            Cnx_Accept(listener.get(), arrivals.Receiver());
            RunPasses();
            EXPECT_EQ(arrivals.clients.size(), row.closes ? 1 : 0);
            skippedNs += 5'000'000'000;
            arrivals.Await(1);
            EXPECT_EQ(arrivals.clients[0] != nullptr, row.log == nullptr);
        }
        EXPECT_THAT(capturedLog, HasSubstr(row.log == nullptr ? "" : row.log));
        EXPECT_EQ(CountDescriptors(), before - (row.closes ? 1 : 0));
    }
    const Descriptor client = CnxConnectIn(CnxProcessDir(), "mks-fd");
    Cnx_Refuse(listener.get());
    char byte;
    EXPECT_EQ(read(client.Get(), &byte, 1), 0);
    CnxUnix_ExitSocketDir();
}

TEST_F(LocalSockets, TakeWhoeverHasConnectedBeforeTheEnd) {
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    const auto listener = Listen("mks");
    Descriptor clients[] = {CnxConnectIn(CnxProcessDir(), "mks-fd"),
                            CnxConnectIn(CnxProcessDir(), "mks-fd")};
    Arrivals arrivals;
    Cnx_AcceptLast(listener.get(), arrivals.Receiver());
    EXPECT_FALSE(CnxConnectIn(CnxProcessDir(), "mks-fd"));
    EXPECT_EQ(errno, ECONNREFUSED);
    EXPECT_TRUE(Cnx_IsAccepting());
    for (Descriptor& client : clients) {
        const Descriptor passed(::socket(AF_UNIX, SOCK_STREAM, 0));
        EXPECT_TRUE(CnxUnix_PassFD(client.Get(), passed.Get(), {}));
        client.Reset();
    }
    arrivals.Await(2);
    EXPECT_FALSE(Cnx_IsAccepting());
    CnxUnix_ExitSocketDir();
}

TEST_F(LocalSockets, ASilentClientKeepsNobodyWaiting) {
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    auto listener = Listen("mks");
    Arrivals arrivals;
    const auto arrive = [&] {
        Descriptor socket = CnxConnectIn(CnxProcessDir(), "mks-fd");
        Cnx_Accept(listener.get(), arrivals.Receiver());
        RunPasses();
        int32_t pid = 0;
        EXPECT_EQ(read(socket.Get(), &pid, sizeof pid), 4);
        EXPECT_EQ(pid, getpid());
        return socket;
    };
    const Descriptor passed(::socket(AF_UNIX, SOCK_STREAM, 0));
    const auto handOver = [&](Descriptor socket, const char* address) {
        EXPECT_TRUE(CnxUnix_PassFD(socket.Get(), passed.Get(), {.address = address}));
        socket.Reset();
        arrivals.Await(arrivals.clients.size() + 1);
        ASSERT_NE(arrivals.clients.back(), nullptr) << capturedLog;
        EXPECT_EQ(Cnx_GetPeerIP(arrivals.clients.back().get()), address);
    };
    Descriptor hesitant = arrive();
    handOver(arrive(), "quick");
    // The loop was away meanwhile.
    skippedNs += 5'000'000'000;
    handOver(std::move(hesitant), "late");

    // They go with the listener.
    const Descriptor silent = arrive();
    listener.reset();
    skippedNs += 5'000'000'000;
    RunPasses();
    EXPECT_EQ(arrivals.clients.size(), 2);
    char byte;
    EXPECT_EQ(read(silent.Get(), &byte, 1), 0);
    CnxUnix_ExitSocketDir();
}

TEST_F(LocalSockets, NameConfigurationsByTheirFile) {
    const std::string config = File("a.qev");
    fs::create_symlink(config, directory_.Path("b.qev"));
    EXPECT_EQ(CnxUnix_HashCfg(config, 0), CnxUnix_HashCfg(directory_.Path("b.qev"), 0));
    EXPECT_EQ(CnxUnix_HashCfg("/missing", 0), rootDir + "/4944edcc239593e24f5c19917360109d");
    EXPECT_EQ(CnxUnix_HashCfg("/missing", 1), rootDir + "/4944edcc239593e24f5c19917360109d.1");
    EXPECT_THAT(CnxUnix_HashCfg("/missing", 2), IsEmpty());
}

TEST_F(LocalSockets, LetOneProcessServeAConfiguration) {
    const std::string config = File("a.qev");
    const std::string links[] = {CnxUnix_HashCfg(config, 0), CnxUnix_HashCfg(config, 1)};
    ASSERT_TRUE(CnxUnix_InitSocketDir());
    auto listener = Listen("qev-vmdb");
    const auto claim = [&](int variant) {
        return CnxUnix_UseConfigFile(config, CnxConfigFile::Claim, "qev-vmdb", variant);
    };
    EXPECT_TRUE(claim(0)) << capturedLog;
    EXPECT_EQ(fs::read_symlink(links[0]), CnxProcessDir());
    EXPECT_FALSE(claim(0));
    EXPECT_THAT(capturedLog, HasSubstr("Another process is already running for this config file : "
                                       "pid=" +
                                       std::to_string(getpid())));
    listener.reset();
    EXPECT_TRUE(claim(0));

    EXPECT_TRUE(CnxUnix_SetConfigFileLink(config, true));
    EXPECT_EQ(fs::read_symlink(CnxProcessDir() + "/configFile"), config);
    EXPECT_TRUE(CnxUnix_SetConfigFileLink(config, false));
    EXPECT_FALSE(fs::is_symlink(CnxProcessDir() + "/configFile"));
    EXPECT_TRUE(CnxUnix_SetConfigFileLink(config, false));  // it is gone

    // The second process takes over from the first.
    fs::remove(links[0]);
    fs::create_symlink(UserDir() + "/1_1", links[0]);
    EXPECT_TRUE(claim(1));
    EXPECT_TRUE(Cnx_SwitchLink(config, 1, 1));
    EXPECT_TRUE(Cnx_SwitchLink(config, 1, 0));
    EXPECT_EQ(fs::read_symlink(links[0]), CnxProcessDir());
    EXPECT_FALSE(fs::is_symlink(links[1]));
    EXPECT_TRUE(Cnx_SwitchLink(config, 1, 0));
    EXPECT_THAT(capturedLog, HasSubstr("lost race"));
    EXPECT_TRUE(CnxUnix_UseConfigFile(config, CnxConfigFile::Release, "qev-vmdb", 0));
    EXPECT_FALSE(fs::is_symlink(links[0]));

    // Others' links are left alone.
    fs::create_symlink(UserDir() + "/1_1", links[0]);
    EXPECT_FALSE(Cnx_SwitchLink(config, 0, 1));
    EXPECT_TRUE(CnxUnix_UseConfigFile(config, CnxConfigFile::Release, "qev-vmdb", 0));
    EXPECT_TRUE(fs::is_symlink(links[0]));
    CnxUnix_ExitSocketDir();
}

TEST_F(LocalSockets, KeepDaemonsApart) {
    fs::create_directory(rootDir);
    auto lock = CnxUnix_LockConfig("/missing", 0);
    ASSERT_NE(lock, nullptr) << capturedLog;
    EXPECT_EQ(CnxUnix_LockConfig("/missing", 0), nullptr);
    EXPECT_THAT(capturedLog, HasSubstr("(reason Lock timed out)"));
    EXPECT_TRUE(CnxUnix_UnlockConfig("/missing", std::move(lock)));
    EXPECT_NE(CnxUnix_LockConfig("/missing", 0), nullptr);
}
