// Names of settings that do nothing are told, and no others.
#include "qev/main/config/settingNames.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>

#include "lib/misc/testing/testDirectory.h"
#include "monitor/boot/testing/realMachine.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// A file that can't be opened gives an empty string and no error here. ExpectAllKnown catches
// that, because it then finds no names.
std::string ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator(file), {}};
}

// The first group of `pattern` must capture the name. The names are written to a file of their
// own, each with the value FALSE, which is then loaded and checked like a machine's. Only
// complaints that a name is unknown count as failures: others, such as a name that isn't used, may
// be right for a documented name.
void ExpectAllKnown(const std::string& text, const std::regex& pattern, const std::string& from) {
    std::set<std::string> names;
    for (std::sregex_iterator i(text.begin(), text.end(), pattern), end; i != end; ++i) {
        names.insert((*i)[1].str());
    }
    // Without this a pattern that matches nothing would pass. The set drops duplicates, so the
    // text needs at least six different names.
    EXPECT_GT(names.size(), 5u) << from;
    names.erase(".encoding");  // of the file itself

    const TestDirectory directory;
    const std::string path = directory.Path("vm.qev");
    std::ofstream file(path);
    for (const std::string& name : names) {
        file << name << " = FALSE\n";
    }
    // Writes out what the stream still buffers, since the file is loaded while `file` is in scope.
    file.close();
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    // EXPECT and not ASSERT, so that a failure still reaches ConfigDB_Exit below and the next call
    // can start anew.
    EXPECT_TRUE(ConfigDB_Load(path)) << from;
    for (const SettingComplaint& complaint : SettingNames_Check()) {
        EXPECT_FALSE(complaint.reason.starts_with("is unknown"))
            << complaint.name << " in " << from;
    }
    ConfigDB_Exit();
}

// A name at the start of a line whose value is in quotes: `sata0:0.present = "TRUE"` gives
// sata0:0.present. The match ends at the opening quote, so the newline that the next line's match
// needs is left over.
const std::regex kLine(R"re((?:^|\n)([.A-Za-z][\w.:-]*) = ")re");

TEST(SettingNames, KnowWhatIsDocumentedAndUsed) {
    const std::filesystem::path root = QEV_SOURCE_DIR;
    for (const char* manual : {"README.md", "MACHINES.md"}) {
        // In the manuals a name stands behind a backquote or on a line indented by four spaces.
        ExpectAllKnown(ReadFile(root / manual),
                       std::regex(R"re((?:`|\n    )([.A-Za-z][\w.:-]*) = ")re"), manual);
    }
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root / "examples")) {
        if (entry.path().extension() == ".qev") {
            ExpectAllKnown(ReadFile(entry.path()), kLine, entry.path());
        }
    }
}

TEST(SettingNames, FindWhatIsWrong) {
    const TestDirectory directory;
    const std::string path = directory.Path("vm.qev");
    // `reason` is only the start of what is expected, so a case can leave out a suggestion or a
    // part that depends on the system.
    const struct {
        const char* line;
        const char* name;  // null when nothing is wrong
        const char* reason = "";
    } cases[] = {
        {"memsiz = 512", "memsiz", "is unknown; did you mean \"memsize\"?"},
        {"MEMSIZE = 512", nullptr},
        {"signal.suspendOnHup = TRUE", nullptr},
        {"signal.suspendOnHang = TRUE", "signal.suspendOnHang",
         "is unknown; did you mean \"signal.suspendOnHUP\"?"},
        {"ide0:0.presnt = TRUE", "ide0:0.presnt", "is unknown; did you mean \"ide0:0.present\"?"},
        {"ide0:0.file = a.vuvu", "ide0:0.file", "is unknown"},
        {"serial0.filname = a", "serial0.filname",
         "is unknown; did you mean \"serial0.fileName\"?"},
        {"ethernet0.virtualdevice = e1000", "ethernet0.virtualdevice", "is unknown"},
        {"ethernet0.interruptDelay = 1", nullptr},
        {"floppy0.present = FALSE", nullptr},
        {"sata9:0.present = TRUE", "sata9:0", "is no place for a device"},
        {"ide0:5.fileName = a.vuvu", "ide0:5", "is no place for a device"},
        {"ethernet10.present = TRUE", "ethernet10", "is no place for a device"},
        {"floppy2.present = TRUE", "floppy2", "is no place for a device"},
        {"serial3.present = TRUE", nullptr},
        {"serial4.present = TRUE", "serial4", "is no place for a device"},
        {"guestIntegrity.enable = TRUE", "guestIntegrity.enable", "asks in vain: there is no "},
        {"guestIntegrity.enable = FALSE", nullptr},
        {"RemoteDisplay.vncwheelstep = 3", "RemoteDisplay.vncwheelstep", "isn't used"},
        {"RemoteDisplay.maxFPS = 10", nullptr},
        {"monitor.useMwait = 1", "monitor.useMwait", "isn't used"},
        {"monitor_control.restrict_backdoor = TRUE", "monitor_control.restrict_backdoor",
         "isn't used"},
        {"sata0:0.present = TRUE", "sata0:0", "needs sata0.present = \"TRUE\""},
        {"sata0:0.present = FALSE", nullptr},
        {"sata0:0.present = TRUE\nsata0.present = TRUE", nullptr},
        {"ide1:1.present = TRUE", nullptr},
        {"guestinfo.anything.at.all = 1", nullptr},
        {"answer.msg.some.question = Yes", nullptr},
        {"sharedFolder0.hostPath = /srv", nullptr},
        {"featMask.vm.cpuid.AES = Val:0", nullptr},
    };
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.line);
        // The temporary stream truncates the file of the case before and closes it at the end of
        // the statement, so the load sees all of it.
        std::ofstream(path) << "config.version = 8\n" << c.line << "\n";
        ASSERT_TRUE(ConfigDB_Load(path));
        const std::vector<SettingComplaint> complaints = SettingNames_Check();
        // Exactly one complaint, so that sata9:0 isn't told both as unknown and as no place. It
        // must be an ASSERT, as complaints[0] is read next.
        ASSERT_EQ(complaints.size(), c.name == nullptr ? 0 : 1);
        if (c.name != nullptr) {
            EXPECT_EQ(complaints[0].name, c.name);
            EXPECT_EQ(complaints[0].reason.substr(0, strlen(c.reason)), c.reason);
        }
    }
    ConfigDB_Exit();
}

// The machine's file is told about once, and what the program adds to it is known.
TEST(SettingNames, AreCheckedAtPowerOn) {
    const TestDirectory directory;
    const std::filesystem::path example = QEV_SOURCE_DIR "/examples";
    std::filesystem::copy(example / "hello.rom", directory.Path("hello.rom"));
    // Plants the one misspelt name, in place of a setting that the example has.
    const std::string text = std::regex_replace(ReadFile(example / "hello.qev"),
                                                std::regex("config.readOnly"), "memsiz");
    std::ofstream(directory.Path("vm.qev"))
        << text << "sata0.present = \"TRUE\"\nethernet0.present = \"TRUE\"\n"
        << "ethernet0.connectionType = \"nat\"\npciBridge0.present = \"TRUE\"\n";
    std::string command = "cd " + directory.Path() + " && ";
    for (const std::string& word : RealMachine::GetLauncher(directory.Path("sockets"))) {
        command += word + " ";
    }
    // Input comes from /dev/null, so nothing can wait for an answer, and both output streams go to
    // `out` for the checks below.
    command += QEV_BINARY " -s gui.shellMsg=TRUE -x vm.qev </dev/null >out 2>&1";
    ASSERT_EQ(system(command.c_str()), 0) << ReadFile(directory.Path("out"));

    constexpr char kWarning[] =
        "have no effect:\n    memsiz is unknown; did you mean \"memsize\"?\n";
    const std::string out = ReadFile(directory.Path("out"));
    EXPECT_NE(out.find(kWarning), out.npos) << out;
    // The first and the last occurrence are the same, so the message came once and named no other
    // setting as unknown.
    EXPECT_EQ(out.find("is unknown"), out.rfind("is unknown")) << out;
    EXPECT_NE(ReadFile(directory.Path("zorvan.log")).find("memsiz is unknown"), std::string::npos);

    const std::string saved = ReadFile(directory.Path("vm.qev"));
    // `text` lacks the four lines appended above, so more than eight extra lines mean that the
    // program has added at least five itself.
    EXPECT_GT(std::ranges::count(saved, '\n'), std::ranges::count(text, '\n') + 8) << saved;
    // The planted name is mended first, as it would fail the check. The space behind it keeps a
    // real memsize line from being changed.
    ExpectAllKnown(std::regex_replace(saved, std::regex("memsiz "), "memsize "), kLine, "vm.qev");
}

}  // namespace
