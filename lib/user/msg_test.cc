#include "lib/user/msg.h"

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panicSupport.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::map<std::string, std::string> config;
std::string logged;
std::vector<std::string> shown;  // what the callbacks got
unsigned reply;
bool tellPanics = true;

std::string Format(const char* format, va_list arguments) {
    char text[4096];
    vsnprintf(text, sizeof text, format, arguments);
    return text;
}

std::optional<std::string> Find(const std::string& key) {
    const auto entry = config.find(key);
    return entry != config.end() ? std::optional(entry->second) : std::nullopt;
}

}  // namespace

// In place of the process's own.

void Log(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    logged += Format(format, arguments);
    va_end(arguments);
}

void Warning(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    logged += "W " + Format(format, arguments);
    va_end(arguments);
}

bool Panic_GetMsgPostOnPanic() { return tellPanics; }

bool ConfigDB_GetBool(bool defaultValue, const char* keyFormat, ...) {
    const auto value = Find(keyFormat);
    return value ? *value == "TRUE" : defaultValue;
}

std::optional<std::string> ConfigDB_GetString(const char*, const char* keyFormat, ...) {
    va_list arguments;
    va_start(arguments, keyFormat);
    const std::string key = Format(keyFormat, arguments);
    va_end(arguments);
    return Find(key);
}

namespace {

class Msg : public testing::Test {
  protected:
    void SetUp() override {
        config.clear();
        logged.clear();
        shown.clear();
        reply = 0;
        Msg_SetCallbacks({
            .post =
                [](MsgSeverity severity, const char* id, const std::string& text) {
                    shown.push_back(std::to_string(static_cast<int>(severity)) + " " + id + " " +
                                    text);
                },
            .question =
                [](std::span<const std::string> labels, unsigned, const char*, const std::string&) {
                    std::string all;
                    for (const std::string& label : labels) {
                        all += label + "|";
                    }
                    shown.push_back(all);
                    return reply;
                },
            .progress =
                [](const char*, const std::string& text, int percent, bool) {
                    shown.push_back(text + std::to_string(percent));
                    return false;
                },
            .hint =
                [](MsgHintType, const char* id, const std::string&) {
                    shown.push_back(id);
                    return MsgHintAnswer::Cancel;
                },
        });
    }
    void TearDown() override { Msg_Exit(); }

    // Loads a catalog of these lines.
    void LoadCatalog(const std::string& lines) {
        const std::string directory = testing::TempDir() + "msg_test." + std::to_string(getpid());
        std::filesystem::create_directories(directory + "/messages/de");
        std::ofstream(directory + "/messages/de/zorvan.vmsg") << lines;
        Msg_SetLocaleEx("de", "zorvan", directory.c_str());
        std::filesystem::remove_all(directory);
        ASSERT_EQ(Msg_GetLocale(), "de");
    }
};

TEST_F(Msg, APostShowsAllThatIsPendingOldestFirst) {
    Msg_Post(MsgSeverity::Error, "msg.nothing");
    MsgList list = MsgList_Create("@&!*@*@(msg.b)B");
    MsgList_Append(&list, "@&!*@*@(msg.c)C");
    Msg_AppendFormatted("@&!*@*@(msg.a)A %s", "a");
    Msg_AppendMsgList(list);
    std::thread([] { EXPECT_FALSE(Msg_HasPending()); }).join();
    EXPECT_EQ(Msg_PendingText(), "A a\nB\nC\n");
    Msg_Post(MsgSeverity::Error);
    EXPECT_THAT(shown, ElementsAre("3 msg.c A a\nB\nC\n"));
    EXPECT_FALSE(Msg_HasPending());
    EXPECT_EQ(logged,
              "Msg_Post: Error\n[msg.a] A a\n[msg.b] B\n[msg.c] C\n"
              "----------------------------------------\n");
}

TEST_F(Msg, TheConfigurationSilencesPosts) {
    const struct {
        std::map<std::string, std::string> config;
        MsgSeverity severity;
        bool shown;
        const char* log;  // among the lines
    } cases[] = {
        {{}, MsgSeverity::Warning, true, "Msg_Post: Warning\n"},
        {{{"msg.noOK", "TRUE"}}, MsgSeverity::Warning, false, "W MSG: full\n"},
        {{{"msg.noOK", "TRUE"}}, MsgSeverity::Error, true, "Msg_Post: Error\n"},
        {{{"msg.autoAnswer", "TRUE"}}, MsgSeverity::Error, false, "builtin default 'OK'"},
        {{{"answer.msg.disk", "ok"}}, MsgSeverity::Error, false, "config default 'ok'"},
        {{{"answer.msg.disk", "no"}}, MsgSeverity::Error, true, "[msg.disk] full\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.log);
        config = row.config;
        shown.clear();
        logged.clear();
        Msg_AppendAndPost(row.severity, "@&!*@*@(msg.disk)full");
        EXPECT_EQ(shown.size(), row.shown ? 1u : 0u);
        EXPECT_THAT(logged, HasSubstr(row.log));
    }
}

TEST_F(Msg, AQuestionIsAskedTwiceAtMost) {
    const struct {
        std::map<std::string, std::string> config;
        unsigned reply;
        unsigned answer;
        size_t asked;
    } cases[] = {
        {{}, 0, 0, 1},
        {{}, 5, 1, 2},
        {{{"answer.msg.sure", "YES"}}, 1, 0, 0},
        {{{"answer.msg.sure", "maybe"}, {"msg.autoAnswer", "TRUE"}}, 0, 1, 0},
    };
    for (const auto& row : cases) {
        config = row.config;
        shown.clear();
        reply = row.reply;
        EXPECT_EQ(MsgQuestion(Msg_YesNoButtons, 1, "@&!*@*@(msg.sure)Sure?"), row.answer);
        EXPECT_EQ(shown, std::vector<std::string>(row.asked, "_Yes|_No|"));
    }
    Msg_SetCallbacks({});
    config.clear();
    EXPECT_EQ(MsgQuestion(Msg_YesNoButtons, 1, "@&!*@*@(msg.sure)Sure?"), 1u);
}

TEST_F(Msg, HintsCanBeAnsweredAhead) {
    const auto hint = [] {
        return Msg_Hint(MsgHintType::OkCancel, "@&!*@*@(msg.hint)Try %s", "this");
    };
    EXPECT_EQ(hint(), MsgHintAnswer::Cancel);
    config = {{"answer.msg.hint", "OK"}};
    EXPECT_EQ(hint(), MsgHintAnswer::Ok);
    config = {{"msg.autoAnswer", "TRUE"}};
    EXPECT_EQ(hint(), MsgHintAnswer::NotShown);
    config = {{"msg.noOK", "TRUE"}};
    EXPECT_EQ(hint(), MsgHintAnswer::NotShown);
    EXPECT_THAT(shown, ElementsAre("msg.hint"));
}

TEST_F(Msg, AThreadCanHaveCallbacksOfItsOwn) {
    Msg_SetThreadCallbacks(
        {.post = [](MsgSeverity, const char*, const std::string&) { shown.push_back("own"); }});
    Msg_AppendAndPost(MsgSeverity::Info, "@&!*@*@(msg.a)A");
    std::thread([] { Msg_AppendAndPost(MsgSeverity::Info, "@&!*@*@(msg.b)B"); }).join();
    Msg_ExitThread();
    Msg_AppendAndPost(MsgSeverity::Info, "@&!*@*@(msg.c)C");
    EXPECT_THAT(shown, ElementsAre("own", "0 msg.b B\n", "0 msg.c C\n"));
}

TEST_F(Msg, ProgressOfAStepIsPartOfTheWhole) {
    const struct {
        int percent, step, steps;
        const char* shown;  // null: nothing
    } cases[] = {
        {50, 0, 0, "50"}, {50, 1, 2, "75"},     {100, 2, 3, "100"},
        {0, 1, 3, "33"},  {101, 1, 2, nullptr}, {-1, 1, 2, nullptr},
    };
    for (const auto& row : cases) {
        shown.clear();
        Msg_ProgressScaled(row.percent, row.step, row.steps, false);
        EXPECT_EQ(shown, row.shown != nullptr ? std::vector<std::string>{row.shown}
                                              : std::vector<std::string>{});
    }
}

// What the user reads is in the user's language, what the log says is in English.
TEST_F(Msg, CatalogsTranslateWhatFitsThem) {
    LoadCatalog(
        "msg.gone = \"%2$s fehlt (%1$d)\"\n"
        "msg.broken = \"%s kaputt\"\n"
        "button.yes = \"_Ja\"\n"
        "msg.msg.kilobyte.abbreviation = \"%s KByte\"\n");
    Msg_AppendFormatted("@&!*@*@(msg.gone)%d: %s has gone", 7, "x");
    Msg_AppendFormatted("@&!*@*@(msg.broken)%d broken", 7);
    Msg_AppendFormatted("@&!*@*@(msg.other)Choose %s", "@&!*@*@(button.yes)_Yes");
    Msg_Post(MsgSeverity::Info);
    EXPECT_THAT(shown, ElementsAre("0 msg.other x fehlt (7)\n7 broken\nChoose Ja\n"));
    EXPECT_THAT(logged, HasSubstr("[msg.gone] 7: x has gone\n"));

    EXPECT_EQ(Msg_FormatByteSize(1536), "1.5 KByte");
    EXPECT_EQ(Msg_FormatLocalized("@&!*@*@(msg.broken)%d broken", 7), "7 broken");
    EXPECT_EQ(Msg_LocalizeString("@&!*@*@(button.yes)_Yes"), "_Ja");
    EXPECT_EQ(Msg_LocalizeOrCopy("plain"), "plain");
    EXPECT_EQ(Msg_LocalizeOrCopy(nullptr), std::nullopt);

    Msg_SetLocaleEx("fr", "zorvan", "/nowhere");
    EXPECT_THAT(logged, HasSubstr("W Cannot load message dictionary "
                                  "\"/nowhere/messages/fr/zorvan.vmsg\".\n"));
    EXPECT_EQ(Msg_GetLocale(), "de");
    Msg_SetLocale(nullptr, "zorvan");
    EXPECT_EQ(Msg_FormatByteSize(1536), "1.5 KB");
}

TEST_F(Msg, ByteSizesHaveOneDecimalAtMost) {
    const struct {
        uint64_t bytes;
        const char* text;
    } cases[] = {
        {0, "0 bytes"},
        {1, "1 byte"},
        {1023, "1023 bytes"},
        {1024, "1 KB"},
        {1536, "1.5 KB"},
        {(1 << 20) - 1, "1024 KB"},
        {1 << 20, "1 MB"},
        {1078000000, "1 GB"},
        {uint64_t{1} << 40, "1 TB"},
        {~uint64_t{0}, "16777216 TB"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(Msg_FormatByteSize(row.bytes), row.text);
    }
}

TEST_F(Msg, APanicIsToldUnlessItShouldNotBe) {
    Msg_PanicReport("lost %s", "it");
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_THAT(shown[0], HasSubstr(")\nlost it\nYou can request support."));
    EXPECT_THAT(shown[0], HasSubstr("entitlement.\n"));
    tellPanics = false;
    Msg_PanicReport("again");
    tellPanics = true;
    EXPECT_EQ(shown.size(), 1u);
}

// A pipe that nobody reads stands for a frozen terminal. What it has taken comes in order.
TEST_F(Msg, NobodyWaitsForATerminalThatTakesNothing) {
    Msg_Exit();
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    const int before = dup(STDERR_FILENO);
    dup2(pipes[1], STDERR_FILENO);
    close(pipes[1]);
    alarm(60);
    const std::string text(1000, 'x');
    for (int i = 0; i < 1000; i++) {
        Msg_AppendAndPost(MsgSeverity::Info, "@&!*@*@(msg.some)%d%s", i, text.c_str());
    }
    std::string all;
    std::vector<char> piece(1 << 16);
    fcntl(pipes[0], F_SETFL, O_NONBLOCK);
    usleep(200'000);
    for (ssize_t length; (length = read(pipes[0], piece.data(), piece.size())) > 0;) {
        all.append(piece.data(), static_cast<size_t>(length));
        usleep(50'000);
    }
    dup2(before, STDERR_FILENO);
    close(before);
    close(pipes[0]);
    alarm(0);
    size_t at = 0;
    for (int i = 0; i < 100; i++) {
        at = all.find("\n" + std::to_string(i) + "x", at);
        ASSERT_NE(at, all.npos) << i;
    }
}

// On the terminal. An input that has ended can't answer any more.
TEST_F(Msg, TheTerminalAsksUntilItGetsAnAnswer) {
    Msg_Exit();
    const std::string path = testing::TempDir() + "msg_test." + std::to_string(getpid()) + ".in";
    std::ofstream(path) << "7\nwhat\n1 x\n 1\n1 \r\n";
    ASSERT_NE(freopen(path.c_str(), "r", stdin), nullptr);
    std::filesystem::remove(path);
    testing::internal::CaptureStdout();
    EXPECT_EQ(MsgQuestion(Msg_YesNoButtons, 0, "@&!*@*@(msg.sure)Sure?"), 1u);
    EXPECT_EQ(MsgQuestion(Msg_YesNoButtons, 1, "@&!*@*@(msg.sure)Sure?"), 1u);
    EXPECT_EQ(Msg_Hint(MsgHintType::OkCancel, "@&!*@*@(msg.hint)Try"), MsgHintAnswer::Ok);
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_THAT(output, HasSubstr("Question:\nSure?\n\n0) Yes\n1) No\n"
                                  "Select a number from 0-1: Select a number from 0-1: "));
}

TEST_F(Msg, TextsDontCommandTheTerminal) {
    Msg_Exit();
    testing::internal::CaptureStderr();
    Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.gone)No \"%s\".\n",
                      "\xC3\xA9\x1B[2J\r\xC2\x9B"
                      "1m.disk");
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                HasSubstr("No \"\xC3\xA9?[2J???1m.disk\".\n"));
}

void CopyWithProgress() {
    Msg_Progress(-1, false, "@&!*@*@(msg.copy)Copying");
    Msg_Progress(50, false);
    Msg_Progress(101, false);
}

TEST_F(Msg, ATerminalShowsProgressOnOneLine) {
    const struct {
        unsigned short columns;
        const char* title;
        size_t length;  // of each line
    } cases[] = {
        {0, "Copying", 79},  // a serial line doesn't know
        {200, "Copying", 79},
        {40, "Copying", 39},
        {12, "Copy", 11},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.columns);
        Msg_Exit();
        int master, terminal;
        const winsize size = {.ws_row = 25, .ws_col = row.columns};
        ASSERT_EQ(openpty(&master, &terminal, nullptr, nullptr, &size), 0);
        const int before = dup(STDOUT_FILENO);
        dup2(terminal, STDOUT_FILENO);
        CopyWithProgress();
        dup2(before, STDOUT_FILENO);
        close(before);
        close(terminal);
        std::string text;
        char piece[1024];
        for (ssize_t length; (length = read(master, piece, sizeof piece)) > 0;) {
            text.append(piece, static_cast<size_t>(length));
        }
        close(master);
        std::string expected = "\r\n";
        for (const char* percent : {" (0%)", " (50%)", " (100%)"}) {
            std::string line = row.title + std::string(percent);
            line.resize(row.length, ' ');
            expected += "\r" + line;
        }
        EXPECT_EQ(text, expected + "\r\n");
    }
}

TEST_F(Msg, AFileGetsNoProgressButTheStart) {
    Msg_Exit();
    testing::internal::CaptureStdout();
    CopyWithProgress();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\nCopying\n");
}

}  // namespace
