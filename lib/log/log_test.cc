#include "lib/log/log.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "lib/lock/userLock.h"
#include "lib/log/testing/logTest.h"
#include "lib/misc/errnoGuard.h"
#include "lib/thread/vthread.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

TEST_F(LogTest, LinesCarryTheirLevel) {
    ASSERT_NE(StartFile({{"log.fileLevel", "debug"}}), nullptr);
    Warning("one\ntwo\n");
    Log("be");
    Warning("gun\n");
    Log_Level(LOG_LEVEL_PANIC, "worst\n");
    Log_Level(LOG_LEVEL_AUDIT, "audit\n");
    Log_Level(LOG_LEVEL_DEBUG, "debug\n");
    Log_Level(LOG_LEVEL_DEBUG + 1, "too detailed\n");
    Log_Level(99, "unknown\n");
    Log("%s", "");
    EXPECT_THAT(Lines(), ElementsAre("W115: one", "W115+ two", "I125: begun", "E105: worst",
                                     "A100: audit", "D140: debug", "I125: unknown"));
}

TEST_F(LogTest, PrefixNamesTimeAndThread) {
    ASSERT_NE(StartFile({{"log.useTimeStamps", "TRUE"}, {"log.useThreadName", "TRUE"}}), nullptr);
    VThread_SetCurName("tester");
    Log("line\n");
    EXPECT_THAT(LogTest_ReadLines(path_).back(),
                MatchesRegex("20[0-9-]{8}T[0-9:]{8}[.][0-9]{3}(Z|[+-][0-9:]{5})[|] tester[|] "
                             "I125: line"));
}

TEST_F(LogTest, LongLinesAreWholeOrCutAfterACharacter) {
    ASSERT_NE(StartFile(), nullptr);
    const std::string whole(400, 'x');
    std::string tooLong(1, 'x');
    while (tooLong.size() < 40'000) {
        tooLong += "€";
    }
    Log("%s\n", whole.c_str());
    Log("%s\n", tooLong.c_str());
    Log("next\n");
    const std::vector<std::string> lines = Lines();
    ASSERT_EQ(lines.size(), 3U);
    EXPECT_EQ(lines[0], "I125: " + whole);
    // 32,766 bytes are left for the text: one "x" and 10,921 characters of three bytes.
    EXPECT_EQ(lines[1], "I125: " + tooLong.substr(0, 1 + 3 * 10'921));
    EXPECT_EQ(lines[2], "I125: next");
}

TEST_F(LogTest, LinesBeforeTheFirstOutputReachIt) {
    Log("early\n");
    Warning("no end");
    Log("earlier still\n");
    ASSERT_NE(StartFile(), nullptr);
    Log("late\n");
    EXPECT_THAT(Lines(),
                ElementsAre("I125: early", "W115: no end", "I125: earlier still", "I125: late"));
}

TEST_F(LogTest, OutputsThatMayJoin) {
    struct {
        const char* kind;
        bool accepted;
    } const steps[] = {
        {"stdio", true}, {"stdio", false}, {"custom", false}, {"file", true}, {"file", false},
        {"f1", true},    {"f2", true},     {"f3", true},      {"f4", true},   {"f5", true},
        {"f6", true},    {"f7", true},     {"f8", true},      {"f9", false},
    };
    for (const auto& [kind, accepted] : steps) {
        SCOPED_TRACE(kind);
        const std::string name = kind;
        LogOutput* output;
        if (name == "stdio") {
            output = Log_StartStdioOutput(nullptr, nullptr, nullptr, false);
        } else if (name == "custom") {
            output = Log_StartCustomOutput([](int, const char*) {}, LOG_LEVEL_INFO);
        } else {
            const auto settings = LogTest_Dictionary({{"log.fileName", directory_.Path(name)}});
            output = Log_RegisterOutput(Log_NewFileOutput(nullptr, kind, settings.get(), nullptr));
        }
        EXPECT_EQ(output != nullptr, accepted);
    }
    EXPECT_FALSE(std::filesystem::exists(directory_.Path("f9")));  // refused before it is opened
    EXPECT_EQ(Log_StartCustomOutput([](int, const char*) {}, 99), nullptr);
}

TEST_F(LogTest, RegisteredOutputsAreNotFreed) {
    LogOutput* output = StartFile();
    EXPECT_FALSE(Log_FreeOutput(output));
    Log("still there\n");
    EXPECT_THAT(Lines(), ElementsAre("I125: still there"));
}

std::vector<std::string> customLines;

TEST_F(LogTest, LinesOfAnOutputItselfFollowLater) {
    customLines.clear();
    Log_StartCustomOutput(
        [](int level, const char* text) {
            customLines.push_back(std::to_string(level) + text);
            if (customLines.size() < 3) {
                Warning("about %s", text);
            }
        },
        LOG_LEVEL_INFO);
    Log("first\n");
    EXPECT_THAT(customLines, ElementsAre("125first\n", "115about first\n"));
    Log("second\n");
    EXPECT_THAT(customLines, ElementsAre("125first\n", "115about first\n", "115about about first\n",
                                         "125second\n"));
}

TEST_F(LogTest, StandardErrorStreamTakesItsLevel) {
    ASSERT_NE(StartFile(), nullptr);
    Log_SetStderrLevel(LOG_LEVEL_WARNING);
    testing::internal::CaptureStderr();
    Log("info\n");
    Warning("warn\ning\n");
    Log_Level(LOG_LEVEL_AUDIT, "audit\n");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "warn\ning\n");
}

TEST_F(LogTest, ThinsWhatRepeats) {
    ASSERT_NE(StartFile({{"log.throttleBytesPerSec", "0"}}), nullptr);
    uint32_t counter = 0;
    for (int i = 1; i <= 30'000; i++) {
        errno = 7;
        LogThrottled(&counter, "%d\n", i);
        EXPECT_EQ(errno, 7);
    }
    // 1 to 99, every 100th to 9,900, then 10,000, 20,000 and 30,000.
    EXPECT_EQ(Lines().size(), 99U + 99U + 3U);
}

TEST_F(LogTest, DumpsAndMeasurements) {
    ASSERT_NE(StartFile(), nullptr);
    Log_HexDump("dump", "0123456789abcdef\n", 17);
    int32_t bins[5];
    uint32_t samples = 0;
    for (uint32_t value : {0, 1, 3, 9, 1000}) {
        Log_Histogram(value, bins, 5, "sizes", &samples, 5);
    }
    EXPECT_THAT(Lines(),
                ElementsAre("I125: dump 000: 30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66 "
                            "0123456789abcdef",
                            "I125: dump 010: 0a                                              .",
                            "I125: sizes:        1,2            2,1            4,0            8,1"
                            "    ",
                            "I125: sizes:       16,1    "));
}

// ---- From anywhere ---------------------------------------------------------------------------

// Each line whole, and those of one writer in order.
void ExpectWholeAndInOrder(const std::vector<std::string>& lines, size_t expected) {
    std::map<std::string, int> next;
    size_t found = 0;
    for (const std::string& line : lines) {
        char writer[16];
        int number;
        char end;
        if (sscanf(line.c_str(), "I125: writer %15s line %d of man%c", writer, &number, &end) ==
            3) {
            EXPECT_EQ(number, next[writer]++) << line;
            EXPECT_TRUE(line.ends_with(" of many")) << line;
            found++;
        }
    }
    EXPECT_EQ(found, expected);
}

std::atomic<int> linesOfHandler;

void LoggingHandler(int) {
    ErrnoGuard keep;
    VThread_SetIsInSignalHandler(true);
    Log("writer handler line %d of many\n", linesOfHandler++);
    VThread_SetIsInSignalHandler(false);
}

TEST_F(LogTest, SignalHandlersMayInterruptLogging) {
    ASSERT_NE(StartFile({{"log.throttleBytesPerSec", "0"}}), nullptr);
    struct sigaction action = {};
    struct sigaction previous;
    action.sa_handler = LoggingHandler;
    action.sa_flags = SA_RESTART;
    sigaction(SIGUSR1, &action, &previous);

    // A signal for each line, at any point of it.
    constexpr int kLines = 20'000;
    std::atomic<int> linesOfMain = 0;
    const pthread_t target = pthread_self();
    std::thread signaller([&] {
        for (int seen = -1; seen < kLines;) {
            if (const int now = linesOfMain; now != seen) {
                seen = now;
                pthread_kill(target, SIGUSR1);
            }
        }
    });
    std::thread other([] {
        for (int i = 0; i < kLines; i++) {
            Log("writer other line %d of many\n", i);
        }
    });
    while (linesOfMain < kLines) {
        Log("writer main line %d of many\n", linesOfMain++);
    }
    signaller.join();
    other.join();
    sigaction(SIGUSR1, &previous, nullptr);
    EXPECT_GT(linesOfHandler, 0);
    ExpectWholeAndInOrder(Lines(), 2 * kLines + linesOfHandler);
}

std::atomic<bool> interruptRelease;

TEST_F(LogTest, SignalWhileLeavingTheLogIsWritten) {
    ASSERT_NE(StartFile(), nullptr);
    linesOfHandler = 0;
    const auto previous = signal(SIGUSR1, LoggingHandler);
    interruptRelease = true;
    Log("last\n");
    signal(SIGUSR1, previous);
    EXPECT_THAT(Lines(), ElementsAre("I125: last", "I125: writer handler line 0 of many"));
}

TEST_F(LogTest, ForkedChildrenLog) {
    ASSERT_NE(StartFile(), nullptr);
    std::atomic<bool> done = false;
    std::thread other([&] {
        while (!done) {
            Log("busy\n");
        }
    });
    for (int i = 0; i < 20; i++) {
        const pid_t child = fork();
        if (child == 0) {
            Log("child %d\n", i);
            _exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    done = true;
    other.join();
    const std::vector<std::string> lines = Lines();
    EXPECT_EQ(std::ranges::count_if(
                  lines, [](const std::string& line) { return line.starts_with("I125: child "); }),
              20);
}

TEST_F(LogTest, ThreadsForkAtTheSameTime) {
    ASSERT_NE(StartFile({{"log.throttleBytesPerSec", "0"}}), nullptr);
    constexpr int kThreads = 4;
    constexpr int kForks = 100;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; thread++) {
        threads.emplace_back([thread] {
            for (int i = 0; i < kForks; i++) {
                const pid_t child = fork();
                if (child == 0) {
                    _exit(0);
                }
                Log("writer %d line %d of many\n", thread, i);
                waitpid(child, nullptr, 0);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    ExpectWholeAndInOrder(Lines(), kThreads * kForks);
}

}  // namespace

// Lets a signal come when a thread has just released the log.
void MXUser_ReleaseRecLock(MXUserRecLock* lock) {
    static const auto real = reinterpret_cast<decltype(&MXUser_ReleaseRecLock)>(
        dlsym(RTLD_NEXT, "_Z21MXUser_ReleaseRecLockP13MXUserRecLock"));
    real(lock);
    if (interruptRelease.exchange(false)) {
        raise(SIGUSR1);
    }
}
