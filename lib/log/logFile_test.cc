#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <numeric>
#include <thread>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/log/logTogether.h"
#include "lib/log/testing/logTest.h"
#include "lib/thread/vthread.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

std::string safeTmpDir;

class LogFileTest : public LogTest {
  protected:
    // Files of the test's directory, and which process they belong to.
    std::vector<std::string> Files() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(directory_.Path())) {
            names.push_back(entry.path().filename());
        }
        std::ranges::sort(names);
        return names;
    }
    void Write(const std::string& name, const std::string& text) {
        std::ofstream(directory_.Path(name)) << text;
    }
};

TEST_F(LogFileTest, NewFilesAreLabelled) {
    Log_SetProductInfo("tester", "1.2", nullptr, nullptr);
    ASSERT_NE(StartFile(), nullptr);
    EXPECT_THAT(
        LogTest_ReadLines(path_),
        ElementsAre("I125: Log for tester pid=" + std::to_string(getpid()) +
                        " version=1.2 build=unknown option=unknown",
                    "I125: The process is 64-bit.", StartsWith("I125: Host codepage="),
                    StartsWith("I125: Log creation time is 20"), StartsWith("I125: Host is ")));
    EXPECT_EQ(Log_GetFileName(), path_);
    struct stat status;
    ASSERT_EQ(stat(path_.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777 & ~0640, 0U);
}

TEST_F(LogFileTest, RefusesPathsThatAreNotFiles) {
    Write("target", "precious");
    ASSERT_EQ(symlink("target", directory_.Path("link").c_str()), 0);
    ASSERT_EQ(symlink("nowhere", directory_.Path("dangling").c_str()), 0);
    ASSERT_EQ(mkfifo(directory_.Path("fifo").c_str(), 0600), 0);
    for (const char* name : {"link", "dangling", "fifo", ".", "missing/file"}) {
        for (const char* append : {"TRUE", "FALSE"}) {
            EXPECT_EQ(
                StartFile(directory_.Path(name), {{"log.append", append}, {"log.keepOld", "0"}}),
                nullptr)
                << name;
        }
    }
    EXPECT_THAT(LogTest_ReadLines(directory_.Path("target")), ElementsAre("precious"));
    EXPECT_THAT(Files(), ElementsAre("dangling", "fifo", "link", "target"));
}

TEST_F(LogFileTest, ExistingFiles) {
    Write("run.log", "Log for old\n");
    ASSERT_NE(StartFile({{"log.append", "TRUE"}}), nullptr);
    Log("appended\n");
    EXPECT_THAT(LogTest_ReadLines(path_), ElementsAre("Log for old", "I125: appended"));
    Log_Shutdown();

    for (int i = 0; i < 4; i++) {
        ASSERT_NE(StartFile(), nullptr);
        Log("start %d\n", i);
        Log_Shutdown();
    }
    EXPECT_THAT(Files(), ElementsAre("run-0.log", "run-1.log", "run-2.log", "run.log"));
    EXPECT_EQ(LogTest_ReadLines(directory_.Path("run-2.log")).back(), "I125: start 0");
    EXPECT_EQ(LogTest_ReadLines(path_).back(), "I125: start 3");
}

TEST_F(LogFileTest, OnlyALogGivesWayToALog) {
    const std::string thesis = directory_.Path("thesis");
    Write("thesis", "Chapter 1\n");
    for (const char* append : {"TRUE", "FALSE"}) {
        for (const char* keepOld : {"3", "0"}) {
            EXPECT_EQ(StartFile(thesis, {{"log.append", append}, {"log.keepOld", keepOld}}),
                      nullptr);
        }
    }
    EXPECT_THAT(LogTest_ReadLines(thesis), ElementsAre("Chapter 1"));

    const std::string run = directory_.Path("run");
    for (int i = 0; i < 2; i++) {
        EXPECT_NE(StartFile(run, {{"log.useTimeStamps", "TRUE"}}), nullptr);
        Log_Shutdown();
    }
    EXPECT_THAT(Files(), ElementsAre("run", "run-0", "thesis"));
}

// Each rotation would rename what is numbered like a copy, and delete it in the end.
TEST_F(LogFileTest, RotatesOnlyLogs) {
    const auto makeFile = [](const std::string& path) { std::ofstream(path) << "Chapter 1\n"; };
    const auto makeDirectory = [](const std::string& path) {
        std::filesystem::create_directory(path);
    };
    const auto makeLink = [](const std::string& path) {
        std::filesystem::create_symlink("nowhere", path);
    };
    for (const std::string name : {"run", "run.log"}) {
        const std::string copy = name == "run" ? "run-2" : "run-2.log";
        for (void (*make)(const std::string&) : {+makeFile, +makeDirectory, +makeLink}) {
            for (const char* fast : {"FALSE", "TRUE"}) {
                const auto start = [&] {
                    EXPECT_NE(StartFile(directory_.Path(name),
                                        {{"log.keepOld", "1"}, {"log.fastRotation", fast}}),
                              nullptr);
                    Log("new\n");
                    Log_Shutdown();
                };
                start();
                make(directory_.Path(copy));
                start();
                EXPECT_THAT(Files(), ElementsAre(name == "run" ? "run" : copy,
                                                 name == "run" ? copy : "run.log"));
                EXPECT_EQ(std::ranges::count(LogTest_ReadLines(directory_.Path(name)), "I125: new"),
                          2);
                std::filesystem::remove(directory_.Path(copy));
                start();
                EXPECT_THAT(Files(), testing::SizeIs(2));
                for (const std::string& file : Files()) {
                    std::filesystem::remove(directory_.Path(file));
                }
            }
        }
    }
    for (const char* keepOld :
         {"3", "0"}) {  // another program's, which the name alone doesn't tell
        makeFile(path_);
        EXPECT_NE(StartFile({{"log.keepOld", keepOld}}), nullptr);
        Log_Shutdown();
        EXPECT_EQ(LogTest_ReadLines(path_).front(), "Chapter 1");
    }
}

// Its label is gone, and it still isn't to grow for ever.
TEST_F(LogFileTest, RotatesALogThatWasEmptiedMeanwhile) {
    for (int i = 0; i < 2; i++) {
        ASSERT_NE(StartFile({{"log.useTimeStamps", "TRUE"}}), nullptr);
        std::filesystem::resize_file(path_, 0);
        Log("later\n");
        Log_Shutdown();
    }
    EXPECT_THAT(Files(), ElementsAre("run-0.log", "run.log"));
    EXPECT_THAT(LogTest_ReadLines(path_), testing::SizeIs(1));
}

TEST_F(LogFileTest, KeepsAnExistingFileThatCannotBeMoved) {
    Write("run.log", "old\n");
    std::filesystem::create_directory(directory_.Path("run-0.log"));  // in the way of the copy
    std::filesystem::create_directory(directory_.Path("run-0.log/x"));
    ASSERT_NE(StartFile({{"log.keepOld", "1"}}), nullptr);
    EXPECT_EQ(LogTest_ReadLines(path_).front(), "old");
    EXPECT_THAT(LogTest_ReadLines(path_), testing::Contains(StartsWith("I125: Host is ")));
}

TEST_F(LogFileTest, SettingsComeFromTheOutputTheConfigurationAndTheApplication) {
    const auto dictionary = LogTest_Dictionary(
        {{"log.config", "app.logName"}, {"log.fileName", path_}, {"log.fileLevel", "error"}});
    const auto config = LogTest_Dictionary({{"app.logName", directory_.Path("named-$PID.log")},
                                            {"log.useTimeStamps.second", "FALSE"},
                                            {"log.useThreadName.second", "FALSE"},
                                            {"log.fileLevel.second", "none"},
                                            {"app.log.fileLevel.second", "warning"}});
    LogOutput* output =
        Log_RegisterOutput(Log_NewFileOutput("app", "second", dictionary.get(), config.get()));
    ASSERT_NE(output, nullptr);
    const std::string name = directory_.Path("named-" + std::to_string(getpid()) + ".log");
    EXPECT_EQ(Log_GetOutputFileName(output), name);
    Log("info\n");
    Warning("warning\n");
    EXPECT_EQ(LogTest_ReadLines(name).back(), "W115: warning");
    EXPECT_EQ(LogTest_ReadLines(name).size(), 6U);
    EXPECT_EQ(Log_SetOutputLevel(output, LOG_LEVEL_INFO), LOG_LEVEL_WARNING);
    EXPECT_TRUE(Log_LevelIsOn(LOG_LEVEL_INFO));
}

TEST_F(LogFileTest, RotationUnderLoadLosesNothing) {
    constexpr int kThreads = 8;
    constexpr int kLines = 5'000;
    ASSERT_NE(StartFile({{"log.rotateSize", "5000"},  // raised to 100,000
                         {"log.keepOld", "100"},
                         {"log.throttleBytesPerSec", "0"}}),
              nullptr);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; thread++) {
        threads.emplace_back([thread] {
            for (int i = 0; i < kLines; i++) {
                Log("thread %d line %d of many, and some more text to fill the file\n", thread, i);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }

    const int copies = static_cast<int>(Files().size()) - 1;
    EXPECT_GT(copies, 10);
    int next[kThreads] = {};
    for (int copy = copies - 1; copy >= -1; copy--) {
        const std::string name =
            copy < 0 ? path_ : directory_.Path("run-" + std::to_string(copy) + ".log");
        EXPECT_LT(std::filesystem::file_size(name), 101'000U);
        for (const std::string& line : LogTest_ReadLines(name)) {
            int thread;
            int number;
            if (sscanf(line.c_str(), "I125: thread %d line %d", &thread, &number) == 2) {
                EXPECT_EQ(number, next[thread]++);
                EXPECT_TRUE(line.ends_with(" to fill the file"));
            }
        }
    }
    EXPECT_THAT(next, testing::Each(kLines));
}

// Logs at least so many bytes.
void Fill(size_t bytes) {
    const std::string text(1'000, 'x');
    for (size_t written = 0; written < bytes; written += text.size()) {
        Log("%s\n", text.c_str());
    }
}

TEST_F(LogFileTest, WritesTheLinesOfATableTogether) {
    ASSERT_NE(StartFile(), nullptr);
    const auto label = LogTest_ReadLines(path_);
    const auto newLines = [&] {
        const auto lines = LogTest_ReadLines(path_);
        return std::vector(lines.begin() + static_cast<ptrdiff_t>(label.size()), lines.end());
    };
    {
        const LogTogether together;
        Log("one\n");
        Warning("two,\nthree\n");
        const LogTogether inner;
        Log("fo");
        EXPECT_THAT(newLines(), ElementsAre());
    }
    Log("ur\n");
    const std::vector<std::string> kLines = {"I125: one", "W115: two,", "W115+ three",
                                             "I125: four"};
    EXPECT_EQ(newLines(), kLines);

    // A panic returns to no scope's end.
    EXPECT_EXIT(
        {
            const LogTogether together;
            Log("last\n");
            Log_EnterPanic();
            Log("panic\n");
            std::thread([] { Log("another thread\n"); }).join();
            _exit(0);
        },
        testing::ExitedWithCode(0), "");
    EXPECT_THAT(newLines(),
                testing::IsSupersetOf({"I125: last", "I125: panic", "I125: another thread"}));
}

// Also where its lines have no mark of their own.
TEST_F(LogFileTest, RotatesALogThatIsAppendedTo) {
    const std::string name = directory_.Path("run");
    for (int i = 0; i < 2; i++) {
        ASSERT_NE(StartFile(name, {{"log.append", "TRUE"},
                                   {"log.useLevelDesignator", "FALSE"},
                                   {"log.rotateSize", "100000"}}),
                  nullptr);
        Fill(110'000);
        Log_Shutdown();
    }
    EXPECT_THAT(Files(), ElementsAre("run", "run-0", "run-1"));
}

TEST_F(LogFileTest, SignalHandlersDoNotRotate) {
    ASSERT_NE(StartFile({{"log.rotateSize", "100000"}}), nullptr);
    VThread_SetIsInSignalHandler(true);
    Fill(150'000);
    VThread_SetIsInSignalHandler(false);
    EXPECT_THAT(Files(), ElementsAre("run.log"));
    Log("after\n");
    EXPECT_THAT(Files(), ElementsAre("run-0.log", "run.log"));
}

TEST_F(LogFileTest, KeepsTheFileInUseWhileNoNewOneCanBeOpened) {
    ASSERT_NE(StartFile({{"log.rotateSize", "100000"}, {"log.keepOld", "1"}}), nullptr);
    Log("first\n");
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    const rlimit none = {0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    Fill(350'000);
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_THAT(Files(), ElementsAre("run.log"));
    EXPECT_THAT(LogTest_ReadLines(path_), testing::Contains("I125: first"));
    Fill(100'000);
    Log("last\n");
    EXPECT_EQ(LogTest_ReadLines(path_).back(), "I125: last");
}

TEST_F(LogFileTest, ThrottlesARunawayWriterUntilThereIsTrouble) {
    ASSERT_NE(StartFile({{"log.throttleThreshold", "2000"}, {"log.noLogAfterThreshold", "TRUE"}}),
              nullptr);
    const std::string text(100, 'x');
    for (int i = 0; i < 2'000; i++) {
        Log("%d %s\n", i, text.c_str());
    }
    std::vector<std::string> lines = Lines();
    EXPECT_EQ(lines.back(), "A100: <<< file Throttled >>>");
    EXPECT_LT(lines.size(), 20U);

    // The latest lines come after all, and everything from now on.
    Log_DisableThrottling();
    Log("trouble\n");
    lines = Lines();
    EXPECT_GT(lines.size(), 200U);
    EXPECT_EQ(lines.back(), "I125: trouble");
    EXPECT_THAT(lines[lines.size() - 2], StartsWith("I125: 1999 "));
}

TEST_F(LogFileTest, TellsWhatAFullDiskHasCost) {
    ASSERT_NE(StartFile(), nullptr);
    Log("before\n");
    const auto size = std::filesystem::file_size(path_);

    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full = {size + 10, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    Log("within this line\n");  // 23 bytes with the prefix, of which 10 fit
    Log("lost\n");              // 11 bytes
    setrlimit(RLIMIT_FSIZE, &limit);

    Log("after\n");
    Log("all is well\n");
    EXPECT_THAT(Lines(), ElementsAre("I125: before", "I125: with",
                                     "A100: >>> Error writing log, 24 bytes discarded. Disk full?",
                                     "I125: after", "I125: all is well"));
}

TEST_F(LogFileTest, TellsInTheNextFileWhatTheFullDiskHasCost) {
    ASSERT_NE(StartFile({{"log.rotateSize", "100000"}}), nullptr);
    Fill(90'000);
    const size_t missing = 99'990 - std::filesystem::file_size(path_);
    Log("%s\n", std::string(missing - strlen("I125: \n"), 'x').c_str());

    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full = {100'005, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    Log("within this line\n");  // 23 bytes with the prefix, of which 15 fit
    setrlimit(RLIMIT_FSIZE, &limit);

    Log("after\n");
    EXPECT_THAT(Lines(), ElementsAre("A100: >>> Error writing log, 8 bytes discarded. Disk full?",
                                     "I125: after"));
}

// ---- From one file to another ----------------------------------------------------------------

TEST_F(LogFileTest, TakesOverTheLinesOfAnEarlierFile) {
    LogOutput* early = StartFile(directory_.Path("early.log"));
    ASSERT_NE(early, nullptr);
    Log("early\n");

    const auto settings = LogTest_Dictionary(
        {{"log.fileName", path_}, {"log.useTimeStamps", "FALSE"}, {"log.useThreadName", "FALSE"}});
    const auto create = [&](const char* name) {
        return Log_NewFileOutput(nullptr, name, settings.get(), nullptr);
    };
    EXPECT_FALSE(Log_SwapOutput(early, create("other"), LogTakeOver::Contents));
    EXPECT_TRUE(Log_SwapOutput(early, create("file"), LogTakeOver::Contents));
    Log("late\n");
    EXPECT_THAT(Lines(), ElementsAre("I125: early", "I125: late"));
    EXPECT_THAT(Files(), ElementsAre("run.log"));
}

TEST_F(LogFileTest, TakingOverKeepsWhatCouldNotBeMovedAway) {
    Write("run.log", "old\n");
    std::filesystem::create_directory(directory_.Path("run-0.log"));  // in the way of the copy
    std::filesystem::create_directory(directory_.Path("run-0.log/x"));
    LogOutput* early = StartFile(directory_.Path("early.log"));
    ASSERT_NE(early, nullptr);
    const auto settings = LogTest_Dictionary({{"log.fileName", path_}, {"log.keepOld", "1"}});
    EXPECT_TRUE(Log_SwapOutput(early, Log_NewFileOutput(nullptr, "file", settings.get(), nullptr),
                               LogTakeOver::Contents));
    const std::vector<std::string> lines = LogTest_ReadLines(path_);
    EXPECT_EQ(lines.front(), "old");
    EXPECT_THAT(lines[1], StartsWith("I125: Log for "));
}

TEST_F(LogFileTest, KeepsAnEarlierFileThatCannotBeCopied) {
    LogOutput* early = StartFile(directory_.Path("early.log"), {{"log.throttleBytesPerSec", "0"}});
    ASSERT_NE(early, nullptr);
    for (int i = 0; i < 1'000; i++) {
        Log("early line %d\n", i);
    }
    const auto size = std::filesystem::file_size(directory_.Path("early.log"));
    const auto settings = LogTest_Dictionary({{"log.fileName", path_}});

    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full = {size / 2, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_TRUE(Log_SwapOutput(early, Log_NewFileOutput(nullptr, "file", settings.get(), nullptr),
                               LogTakeOver::Contents));
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(std::filesystem::file_size(directory_.Path("early.log")), size);
}

TEST_F(LogFileTest, RemovesFilesOfEndedProcesses) {
    safeTmpDir = directory_.Path();
    // No process has a number that large. Older files first; those of others are none of ours.
    for (const char* name : {"zorvan-tool-99999994.log", "zorvan-tool-99999991.log",
                             "zorvan-tool-99999993.log", "zorvan-tool-99999992.log"}) {
        Write(name, "");
        const timespec times[] = {{0, 0}, {1'000'000 + static_cast<int>(Files().size()), 0}};
        utimensat(AT_FDCWD, directory_.Path(name).c_str(), times, 0);
    }
    Write("zorvan-tool-1.log", "");
    Write("zorvan-tool-x-99999991.log", "");
    const auto settings = LogTest_Dictionary({{"log.suffix", "tool"}, {"log.keepOld", "2"}});
    ASSERT_NE(Log_StartFileOutput(nullptr, settings.get(), nullptr, true), nullptr);
    EXPECT_THAT(Files(), testing::UnorderedElementsAre(
                             "zorvan-tool-" + std::to_string(getpid()) + ".log",
                             "zorvan-tool-1.log", "zorvan-tool-99999992.log",
                             "zorvan-tool-99999993.log", "zorvan-tool-x-99999991.log"));
}

}  // namespace

std::optional<std::string> File_GetSafeTmpDir(bool) { return safeTmpDir; }
