// Trace files of a busy session, as sqlite3 reads them.
#include "lib/kbzlib/kbzTrace.h"

#include <sys/socket.h>

#include <cstdarg>
#include <cstdio>
#include <filesystem>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/testing/kbzPeer.h"
#include "lib/misc/posix.h"

namespace {

// Both peers write here, and ConfigDB_GetString below hands it out as the trace folder.
const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "kbzTraces";

std::string Key(const char* format, va_list args) {
    char key[1024];
    vsnprintf(key, sizeof key, format, args);
    return key;
}

}  // namespace

// Answers the settings lookups of the code under test. The key is formatted first, so that a
// channel's setting can be matched by its full name.
int32_t ConfigDB_GetInt32(int32_t defaultValue, const char* keyFormat, ...) {
    va_list args;
    va_start(args, keyFormat);
    const std::string key = Key(keyFormat, args);
    va_end(args);
    // 0x6FF sets all ten flags of KbzTraceFlags, that is 0xFF, 0x200 and 0x400. The channel's own
    // 0x80 asks for its messages in the send and receive file.
    return key == "kbz.debugTraceFlags"                              ? 0x6FF
           : key == "kbz.channelProperties.test,odd.debugTraceFlags" ? 0x80
                                                                     : defaultValue;
}
std::optional<std::string> ConfigDB_GetString(const char* defaultValue, const char* keyFormat,
                                              ...) {
    va_list args;
    va_start(args, keyFormat);
    const std::string key = Key(keyFormat, args);
    va_end(args);
    return key == "kbz.debugTraceFolder" ? std::optional(folder.string())
           : defaultValue != nullptr     ? std::optional<std::string>(defaultValue)
                                         : std::nullopt;
}

namespace {

// Error output is merged into the result, because sqlite3 reports rows with a wrong number of
// columns there.
std::string RunOnHost(const std::string& command) {
    std::string output;
    FILE* const pipe = Posix_Popen(command + " 2>&1", "r");
    char buffer[4096];
    for (size_t got; (got = fread(buffer, 1, sizeof buffer, pipe)) > 0;) {
        output.append(buffer, got);
    }
    pclose(pipe);
    return output;
}

class KbzTrace : public AsyncSocketTest {};

TEST_F(KbzTrace, EveryRowHasItsColumns) {
    // Without sqlite3 the output is the shell's error message, which doesn't begin with "3.", and
    // the test is skipped.
    if (RunOnHost("sqlite3 -version").find("3.") != 0) {
        GTEST_SKIP() << "needs sqlite3";
    }
    // Files left by an earlier run that broke off would spoil the count below.
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    {
        KbzPeer agent("agent", KBZ_TRANSPORT_BE_AGENT_SIDE);
        KbzPeer client("client", 0);
        agent.Start();
        client.Start();
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
        agent.AddFd(fds[0]);
        client.AddFd(fds[1]);
        RunUntil([&] { return client.connection != nullptr; });
        // The comma in the name checks that a channel's name stays within one column.
        client.Open("test,odd");
        RunUntil([&] {
            client.Pump(60, 20);
            agent.Pump(60, 20);
            return client.AllReceived(60) && agent.AllReceived(60);
        });
    }
    // The peers have gone out of scope by now. Most rows aren't flushed when written, so they can
    // be counted only once the files are closed.
    int files = 0;
    std::string names;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const std::string path = entry.path().string();
        names += path + "\n";
        files++;
        // More columns than the header has are reported, fewer are filled up with a report too.
        const std::string output = RunOnHost("sqlite3 :memory: '.import --csv \"" + path +
                                             "\" t' 'select count(*) from t'");
        EXPECT_EQ(std::string::npos, output.find("expected")) << path << "\n" << output;
        const bool mayBeEmpty =
            path.find("NwStats") != std::string::npos;  // others measure nothing
        EXPECT_TRUE(mayBeEmpty || atoi(output.c_str()) > 0) << path << "\n" << output;
    }
    // Ten files for each of the two peers. They share a process id, so it is the instance name
    // that keeps their files apart.
    EXPECT_EQ(20, files) << names;
    EXPECT_NE(std::string::npos, names.find("zorvan-kbz-agent-primary-0-7-rtt-history-"));
    std::filesystem::remove_all(folder);
}

// A level may be given by the first letters of its name in either case, as "de" and "E" show. A
// longer word such as "warning" doesn't match and gives 0, as does an empty value. "all" and
// "NONE" are the only values here that also set a memory level.
TEST(KbzLogSettings, NamesMayBeCut) {
    const struct {
        const char* value;
        int32_t level;
        int32_t memLevel;
    } cases[] = {{"de", 5, 0},  {"E", 2, 0},       {"verbose", 0, 0}, {"", 0, 0},
                 {"all", 7, 2}, {"WARN", 3, 0},    {"NONE", 0, 1},    {"info", 4, 0},
                 {"tr", 6, 0},  {"warning", 0, 0}, {"fatal", 1, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.level, KbzLogParseLevel(c.value)) << c.value;
        EXPECT_EQ(c.memLevel, KbzLogParseMemLevel(c.value)) << c.value;
    }
}

}  // namespace
