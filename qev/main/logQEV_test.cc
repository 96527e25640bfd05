// The log's way from the temporary file to its place, each time in a process of its own.
#include "qev/main/logQEV.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "lib/aiomgr/aioMgr.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/log/testing/logTest.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/thread/vthread.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"

using testing::Contains;
using testing::HasSubstr;

namespace {

// Runs each scenario in a process of its own, since log and configuration belong to the whole
// process, and judges it from outside by exit status and the files left behind. Run writes the
// machine's file, starts the temporary log, logs one line and calls the test's function; Switch
// loads the configuration and then moves the log. The two variables here feed the replacements at
// the end for the safe temporary directory and the host's settings, so they are set before the
// process starts.
std::string temporaryDirectory;
bool singlePanicFile = false;

class LogQEVTest : public testing::Test {
  protected:
    // Runs `then` in a process that has just started its log.
    template <typename Function>
    int Run(const std::string& settings, Function then) {
        std::ofstream(machine_) << "config.version = \"8\"\n" << settings;
        // Has execute bits on purpose: the log must come out as 0644, without them.
        std::filesystem::permissions(machine_, std::filesystem::perms(0754));
        temporaryDirectory = directory_.Path();
        return TestProcess_Run(directory_.Path("stderr"), [&] {
            // Makes the log's permissions independent of the umask that the tests are started
            // with.
            umask(022);
            VThread_Init("qev");
            ConfigDB_InitDictionaries(ConfigManagedVM::No);
            PollQEV_Install();
            AIOMgr_Init();
            ConfigDB_SetFromString(ConfigLayer::NonPersistent,
                                   "qev.log.temporaryFileName=" + early_, ConfigReplace::No);
            if (!LogQEV_EarlyInit(machine_) || !LogQEV_HasTemporaryLog()) {
                // 98 here and 97 in Switch are statuses that no test expects, so a failed
                // preparation can't pass for a result.
                _exit(98);
            }
            Log("an early line\n");
            then();
        });
    }
    void Switch() const {
        // Has to come before the switch, which reads "logging" and the log's file name from the
        // configuration.
        if (!ConfigDB_Load(machine_)) {
            _exit(97);
        }
        LogQEV_UpdateStateAndSwitchFile(directory_.Path());
    }
    static bool HasEarlyLine(const std::string& path) {
        const std::vector<std::string> lines = LogTest_ReadLines(path);
        // Compares only the end because the log puts its own prefix before the text.
        return std::ranges::any_of(
            lines, [](const std::string& line) { return line.ends_with("an early line"); });
    }

    const TestDirectory directory_;
    const std::string machine_ = directory_.Path("test.qev");
    const std::string early_ = directory_.Path("early.log");
    const std::string final_ = directory_.Path("zorvan.log");
    const std::string panic_ = directory_.Path("zorvan-panic.log");
};

TEST_F(LogQEVTest, MovesToTheMachinesDirectory) {
    EXPECT_EQ(Run("",
                  [this] {
                      Switch();
                      Log("a line between\n");
                      // The second call finds the same name and returns; the lines written so far
                      // must survive it.
                      Switch();  // already there
                      _exit(LogQEV_HasTemporaryLog() ? 1 : 0);
                  }),
              0);
    EXPECT_TRUE(HasEarlyLine(final_));
    EXPECT_THAT(LogTest_ReadLines(final_), Contains(HasSubstr("a line between")));
    EXPECT_FALSE(File_Exists(early_));
    // Who may read the machine's file may read its log.
    EXPECT_EQ(std::filesystem::status(final_).permissions(), std::filesystem::perms(0644));
}

TEST_F(LogQEVTest, CanBeTurnedOff) {
    EXPECT_EQ(Run("logging = \"FALSE\"\n",
                  [this] {
                      Switch();
                      // Logging must do no harm when no output is left.
                      Log("lost\n");
                  }),
              0);
    EXPECT_FALSE(File_Exists(early_));
    EXPECT_FALSE(File_Exists(final_));
}

TEST_F(LogQEVTest, AFailedStartCanLeaveItsLogInOnePlace) {
    const struct {
        bool singlePanicFile;
        int status;
        bool isMoved;
    } cases[] = {{true, 1, true}, {true, 0, false}, {false, 1, false}};
    for (const auto& [single, status, isMoved] : cases) {
        SCOPED_TRACE(testing::Message() << single << " " << status);
        singlePanicFile = single;
        EXPECT_EQ(Run("", [exitStatus = status] { QEVExit(exitStatus); }), status);
        EXPECT_EQ(HasEarlyLine(panic_), isMoved);
        EXPECT_EQ(File_Exists(early_), !isMoved);
        // The next row expects this file to be absent unless its own process makes it.
        std::filesystem::remove(panic_);
    }
}

}  // namespace

std::optional<std::string> File_GetSafeTmpDir(bool) { return temporaryDirectory; }

// Only this key is under the test's control; others get the caller's default.
bool HostConfig_GetBool(bool defaultValue, const char* key) {
    return std::string_view(key) == "qev.singlePanicFile" ? singlePanicFile : defaultValue;
}
