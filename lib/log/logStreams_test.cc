// The system log, with a daemon of the test's own.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "lib/log/log.h"
#include "lib/log/testing/logTest.h"

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

std::string daemonPath;  // stands for /dev/log

sockaddr_un AddressOf(const std::string& path) {
    sockaddr_un address = {AF_UNIX, {}};
    strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    return address;
}

class LogSyslogTest : public LogTest {
  protected:
    LogSyslogTest() {
        daemonPath = directory_.Path("log");
        StartDaemon();
    }
    ~LogSyslogTest() override { StopDaemon(); }

    void StartDaemon() {
        const sockaddr_un address = AddressOf(daemonPath);
        socket_ = socket(AF_UNIX, SOCK_DGRAM, 0);
        ASSERT_EQ(bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    }
    void StopDaemon() {
        close(socket_);
        unlink(daemonPath.c_str());
    }
    // The next message, empty when there is none.
    std::string Receive() {
        char buffer[65536];
        const ssize_t length = recv(socket_, buffer, sizeof buffer, MSG_DONTWAIT);
        return length < 0 ? "" : std::string(buffer, length);
    }

  private:
    int socket_ = -1;
};

TEST_F(LogSyslogTest, MessagesCarryPriorityIdentAndProcess) {
    ASSERT_NE(Log_StartSyslogOutputWithID(nullptr, nullptr, "vm-1"), nullptr);
    const std::string process = "vm-1[" + std::to_string(getpid()) + "]: ";
    EXPECT_THAT(Receive(), HasSubstr(process + "Log for "));
    const struct {
        int level;
        const char* priority;  // of the user facility, 8
    } levels[] = {
        {LOG_LEVEL_PANIC, "<8>"},   {LOG_LEVEL_ERROR, "<11>"}, {LOG_LEVEL_WARNING, "<12>"},
        {LOG_LEVEL_AUDIT, "<13>"},  {LOG_LEVEL_INFO, "<13>"},  {LOG_LEVEL_VERBOSE, nullptr},
        {LOG_LEVEL_NOTICE, "<13>"},
    };
    for (const auto& [level, priority] : levels) {
        Log_Level(level, "%d\n", level);
        const std::string message = Receive();
        if (priority == nullptr) {
            EXPECT_EQ(message, "");
        } else {
            EXPECT_THAT(message, StartsWith(priority));
            EXPECT_THAT(message, MatchesRegex("<[0-9]+>[A-Z][a-z][a-z] [ 1-3][0-9] [0-9:]{8} "
                                              "vm-1.[0-9]+.: [0-9]{3}\n"));
        }
    }
}

TEST_F(LogSyslogTest, LinesWaitWhileTheDaemonIsAway) {
    StopDaemon();
    ASSERT_NE(Log_StartSyslogOutput("app", nullptr, nullptr), nullptr);
    Log("one\n");
    StartDaemon();
    Log("two\n");
    StopDaemon();
    StartDaemon();
    Log("three\n");
    EXPECT_THAT(Receive(), HasSubstr("]: three"));

    // The second daemon's messages went with it; the first line shows what the others did before.
    StopDaemon();
    Log("four\n");
    Log("five\n");
    StartDaemon();
    Log("six\n");
    for (const char* text : {"four", "five", "six"}) {
        EXPECT_THAT(Receive(), HasSubstr(std::string("]: ") + text));
    }
    EXPECT_EQ(Receive(), "");
}

TEST_F(LogSyslogTest, RefusesIdentsThatDaemonsMisread) {
    for (const std::string& ident :
         {std::string(49, 'x'), std::string("a b"), std::string("a\n"), std::string()}) {
        EXPECT_EQ(Log_StartSyslogOutputWithID(nullptr, nullptr, ident.c_str()), nullptr) << ident;
    }
    EXPECT_NE(Log_StartSyslogOutputWithID(nullptr, nullptr, std::string(48, 'x').c_str()), nullptr);
}

TEST_F(LogTest, StandardOutputStream) {
    testing::internal::CaptureStdout();
    Log_StartStdioOutput(nullptr, nullptr, "warning", false);
    Log("info\n");
    Warning("plain\n");
    Log_Shutdown();
    Log_StartStdioOutput(nullptr, nullptr, "info", true);
    Log("prefixed\n");
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                MatchesRegex("plain\n20.*[|] .*[|] I125: prefixed\n"));
}

}  // namespace

// Leads the log to the test's daemon.
int connect(int socket, const sockaddr* address, socklen_t length) {
    static const auto real = reinterpret_cast<decltype(&connect)>(dlsym(RTLD_NEXT, "connect"));
    const auto* local = reinterpret_cast<const sockaddr_un*>(address);
    if (local->sun_family == AF_UNIX && strcmp(local->sun_path, "/dev/log") == 0) {
        const sockaddr_un own = AddressOf(daemonPath);
        return real(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own);
    }
    return real(socket, address, length);
}
