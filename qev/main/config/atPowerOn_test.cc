/*
 * Drives the waiting settings through a real configuration file: it sets them, writes the file,
 * sometimes edits it as a person would, applies them and compares the saved text. The table of
 * cases shares one start, a memory size of 064 in the file with 128 waiting, and differs in what
 * happens before the power-on. Quotes in the expected text tell who had the last word, since a
 * line that the program has set is saved with them and a person's line stays as typed.
 */
#include "qev/main/config/atPowerOn.h"

#include <regex>

#include "qev/main/testing/machineTest.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// The leading zero shows that notes hold the file's text and not a number: read as a number, 064
// is octal, 6 * 8 + 4 = 52.
constexpr char kLine[] = "memsize = 064";

class AtPowerOn : public machineTest::Machine {
  public:
    // A person's edit of the file.
    void Edit(const std::string& line, const std::string& text) {
        const std::string edited = std::regex_replace(SavedConfig(), std::regex(line), text);
        // Without this a pattern that matches nothing would leave the file alone, and the case
        // would test no edit.
        EXPECT_NE(edited, SavedConfig()) << line;
        // The temporary stream closes at the end of the statement, so the text is in the file
        // before anything reads it.
        std::ofstream(ConfigDB_GetConfigFilePath().value()) << edited;
    }
    void Reload() { EXPECT_TRUE(ConfigDB_Load(ConfigDB_GetConfigFilePath().value())); }
    // The line that tells the memory's size; empty without one.
    std::string MemoryLine() const {
        std::smatch line;
        // Needs a name of its own, as the match holds iterators into it.
        const std::string text = SavedConfig();
        // The name has to start a line, which passes over the waiting entry that has "memsize" as
        // its value. Case is ignored to find "MemSize=96" too.
        const std::regex pattern("(^|\n)(memsize.*)", std::regex::icase);
        return std::regex_search(text, line, pattern) ? line[2] : std::string();
    }
};

TEST_F(AtPowerOn, KeepsSettingsUntilThen) {
    Configure("a = 0\n");
    ConfigDB_SetAtPowerOn("a", "1");
    ConfigDB_SetAtPowerOn("b", "2");
    ConfigDB_SetAtPowerOn("c", "3");
    // Replaces "b", since names are compared without case. The list is then a, c, B, and
    // forgetting c moves B into slot 1.
    ConfigDB_SetAtPowerOn("B", "4");
    EXPECT_TRUE(ConfigDB_ForgetAtPowerOn("c"));
    EXPECT_FALSE(ConfigDB_ForgetAtPowerOn("c"));
    EXPECT_TRUE(ConfigDB_WriteConfig());
    EXPECT_EQ(SavedConfig(),
              ".encoding = \"UTF-8\"\nconfig.version = 8\na = 0\nqev.onpoweron0.key = \"a\"\n"
              "qev.onpoweron0.value = \"1\"\nqev.onpoweronkeys = \"2\"\nqev.onpoweron1.key = "
              "\"B\"\nqev.onpoweron1.value = \"4\"\nqev.onpoweron0.insteadOf = \"0\"\n"
              "qev.onpoweron1.insteadOf = \"\"\n");
    ConfigDB_ApplyAtPowerOn();
    EXPECT_EQ(SavedConfig(), ".encoding = \"UTF-8\"\nconfig.version = 8\na = \"1\"\nB = \"4\"\n");
}

// Clients can write any count, and leave any of them out.
TEST_F(AtPowerOn, ReadsWhatOthersHaveWritten) {
    Configure(
        "qev.onpoweronkeys = 2000000000\nqev.onpoweron1.key = a\nqev.onpoweron1.value = b\n"
        "qev.onpoweron2.key = c\nqev.onpoweron3.value = d\nqev.onpoweron4.key = x.password\n"
        "qev.onpoweron4.value = e\nx.password = secret\n");
    // Entry 2 has a key but no value, so nothing waits for it. The call still closes the gaps, and
    // the entries 1 and 4 become 0 and 1.
    EXPECT_FALSE(ConfigDB_ForgetAtPowerOn("c"));
    EXPECT_TRUE(ConfigDB_WriteConfig());
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("insteadOf = \"secret\"")));
    ConfigDB_ApplyAtPowerOn();
    EXPECT_EQ(SavedConfig(),
              ".encoding = \"UTF-8\"\nconfig.version = 8\nx.password = \"e\"\na = \"b\"\n");
}

TEST_F(AtPowerOn, ALaterEditOfTheFileHolds) {
    const struct {
        const char* what;
        std::function<void(AtPowerOn*)> act;
        const char* expected;
    } kCases[] = {
        {"nothing", [](AtPowerOn* test) { test->Reload(); }, "memsize = \"128\""},
        {"an edit while the machine is off",
         [](AtPowerOn* test) {
             test->Edit(kLine, "MemSize=96");
             test->Reload();
         },
         "MemSize=96"},
        {"another line",
         [](AtPowerOn* test) {
             test->Edit(kLine, "memsize = 064\nannotation = x");
             test->Reload();
         },
         "memsize = \"128\""},
        {"the line has gone",
         [](AtPowerOn* test) {
             // The note says 064 and the file now has no line, which reads as an empty text. The
             // two differ, so removing a line counts as an edit.
             test->Edit(kLine, "");
             test->Reload();
         },
         ""},
        {"an edit while the machine runs",
         [](AtPowerOn* test) {
             test->Edit(kLine, "memsize = 96");
             ConfigDB_SetString("1", "x");
             EXPECT_TRUE(ConfigDB_WriteConfig());
             ConfigDB_SetString("2", "x");
             // The second write checks that the edit also outlasts a write after the one that met
             // it.
             EXPECT_TRUE(ConfigDB_WriteConfig());
             test->Reload();
         },
         "memsize = 96"},
        {"the machine restarts", [](AtPowerOn* test) { test->Edit(kLine, "memsize = 96"); },
         "memsize = 96"},
        {"a client's change after an edit",
         [](AtPowerOn* test) {
             test->Edit(kLine, "memsize = 96");
             ConfigDB_SetAtPowerOn("memsize", "256");
             EXPECT_TRUE(ConfigDB_WriteConfig());
             test->Reload();
         },
         "memsize = \"256\""},
        {"and another edit",
         [](AtPowerOn* test) {
             test->Edit(kLine, "memsize = 96");
             ConfigDB_SetAtPowerOn("memsize", "256");
             EXPECT_TRUE(ConfigDB_WriteConfig());
             // The quotes are there because the client's change overruled the edit to 96, and the
             // program wrote its own 064 back.
             test->Edit("memsize = \"064\"", "memsize = 96");
             ConfigDB_SetString("1", "x");
             EXPECT_TRUE(ConfigDB_WriteConfig());
             test->Reload();
         },
         "memsize = 96"},
        {"the machine's own change",
         [](AtPowerOn* test) {
             // The program's own change of the line isn't a person's edit, so 128 goes on waiting.
             ConfigDB_SetInt32(70, "memsize");
             EXPECT_TRUE(ConfigDB_WriteConfig());
             test->Reload();
         },
         "memsize = \"128\""},
        {"and its removal",
         [](AtPowerOn* test) {
             ConfigDB_Unset("memsize");
             EXPECT_TRUE(ConfigDB_WriteConfig());
             test->Reload();
         },
         "memsize = \"128\""},
        {"a file without a note",
         [](AtPowerOn* test) {
             // With the note gone there is nothing to compare 96 with, and the edit can't be
             // noticed.
             test->Edit("qev.onpoweron0.insteadOf.*\n", "");
             test->Edit(kLine, "memsize = 96");
             test->Reload();
         },
         "memsize = \"128\""},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        Configure(std::string(kLine) + "\n");
        EXPECT_EQ(ConfigDB_GetInt32(32, "memsize"), 064);
        ConfigDB_SetAtPowerOn("memsize", "128");
        EXPECT_TRUE(ConfigDB_WriteConfig());
        row.act(this);
        // Settles the list itself, which is how the case without a reload notices its edit.
        ConfigDB_ApplyAtPowerOn();
        EXPECT_TRUE(ConfigDB_WriteConfig());
        EXPECT_EQ(MemoryLine(), row.expected);
        EXPECT_THAT(SavedConfig(), Not(HasSubstr("onpoweron")));
    }
}

}  // namespace
