// The program from its command line: what it answers, and how it ends.
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "lib/log/testing/logTest.h"
#include "lib/misc/testing/testDirectory.h"
#include "monitor/boot/testing/realMachine.h"

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string ReadFile(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// One run of the program, in a directory of its own that holds machines.
class Process {
  public:
    // `setup` is shell code for the process's surroundings, `launcher` a program that starts it.
    Process(const std::string& arguments, const std::string& setup = "",
            const std::string& launcher = "") {
        WriteMachine("idle.qev", "qev.idleTimeout.delaySecs = \"0\"\n");
        WriteMachine(
            "on.qev",
            "virtualHW.version = \"16\"\nguestOS = \"other\"\nqev.allowNested = \"TRUE\"\n");
        WriteMachine("newer.qev", "virtualHW.version = \"99\"\n");
        std::filesystem::create_directory(directory_.Path("tmp"));
        std::string command =
            "cd " + directory_.Path() + " && export TMPDIR=$PWD/tmp; " + setup + " exec ";
        static const TestDirectory home;  // where all processes of a user have their sockets
        for (const std::string& word : RealMachine::GetLauncher(home.Path("sockets"))) {
            command += word + " ";
        }
        command += "setpriv --pdeathsig KILL " + launcher +
                   " " QEV_BINARY " -s gui.shellMsg=TRUE " + arguments +
                   " < /dev/null > out 2> err";
        const char* argv[] = {"sh", "-c", command.c_str(), nullptr};
        EXPECT_EQ(
            posix_spawn(&pid_, "/bin/sh", nullptr, nullptr, const_cast<char**>(argv), environ), 0);
    }
    int Wait() const {
        int status = -1;
        waitpid(pid_, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }
    std::string Path(const std::string& name) const { return directory_.Path(name); }
    void Kill() const { kill(pid_, SIGKILL); }
    std::string Read(const std::string& name) const { return ReadFile(directory_.Path(name)); }

  private:
    void WriteMachine(const std::string& name, const std::string& settings) const {
        std::ofstream(directory_.Path(name)) << "config.version = \"8\"\n" << settings;
    }

    const TestDirectory directory_;
    pid_t pid_ = -1;
};

TEST(Main, CommandLines) {
    const std::string longText(513, 'x');
    const std::string otherEncoding =
        R"(name=$(printf 'caf\351'); mkdir $name; ln -s $name link; cp idle.qev $name/a.qev;)";
    const struct {
        const char* arguments;
        std::string setup;
        int status;
        const char* out;
        const char* err;
    } cases[] = {
        {"idle.qev", "", 0, "", ""},
        {"-v", "", 0, "", "Zorvan Calvex 1.0.0 build-00001 Release"},
        {"-h idle.qev", "", 0, "56 4d", ""},
        {"-h", "", 1, "", ""},
        {"-e nvram", "", 0, "MRVN", ""},
        {"-e nothing", "", 1, "", "Failed to extract resource nothing\n"},
        {"", "", 237, "", "No args to initialize the QEV VMDB instance\n"},
        {"-G", "", 1, "", "Cannot start zorvan-qev.\n-3 Failed to parse command line options.\n"},
        {"''", "", 1, "", "Invalid empty configuration filename.\n"},
        {"idle.qev on.qev", "", 1, "", "specifies more than one configuration file.\n"},
        {"-x", "", 1, "", "Cannot power on at startup without a configuration file.\n"},
        {"'-q -f' idle.qev", "", 1, "", "There is a space character in the options."},
        {"missing.qev", "", 238, "", "Cannot open the configuration file missing.qev.\n"},
        {"$PWD/$name/a.qev", otherEncoding, 1, "", "a.qev is not valid UTF-8."},
        {"a.qev", otherEncoding + "cd $name; ln -s ../err err;", 1, "",
         "a.qev is not valid UTF-8."},
        {"link/a.qev", otherEncoding, 1, "", "a.qev is not valid UTF-8."},
        {"$TMPDIR/../idle.qev", otherEncoding + "cd $name;", 0, "", ""},
        {"newer.qev", "", 238, "", "incompatible with this version"},
        {"-v", "HOME=" + longText, 1, "", "-19 $HOME environment variable too long.\n"},
        {"-v", "DISPLAY=" + longText.substr(1), 0, "", ""},
        {"idle.qev", "exec 0<&- 1>&- 2>&-;", 0, "", ""},
        {"idle.qev", "ulimit -f 8;", 0, "", ""},  // less than the log needs
        // Settings that a hostile machine's file may have.
        {"idle.qev", R"(echo 'qev.log.syslogID = "my vm"' >>idle.qev;)", 0, "", ""},
        {"-s log.keepOld=2147483647 -s vmmcores.keepOld=2147483647 idle.qev", "touch zorvan.log;",
         0, "", ""},
        {"-s log.fileName=idle.qev idle.qev", "", 0, "",
         "is the virtual machine's configuration file"},
        {"-s log.fileName=disk idle.qev", "echo data >disk;", 0, "", "is not a log"},
        {"-s log.fileName=none/log idle.qev", "", 0, "", "/zorvan-qev-"},  // where it is instead
        {"-x -s mainMem.backing=swap -s monitor.phys_bits=31 on.qev", "", 1, "",
         "below the minimum of 32 bits"},
        {"-x -s mainMem.backing=swap -s readme.numFiles=2147483647 -s bios440.filename=pipe on.qev",
         "mkfifo pipe;", 1, "", "Could not open"},
        {"-x -s mainMem.backing=swap -s nvram=pipe on.qev", "mkfifo pipe;", 1, "", "NVRAM"},
        {"-x -s mainMem.backing=swap -s usb.present=TRUE -s sound.present=TRUE "
         "-s gui.exitOnCLIHLT=TRUE -s bios440.filename=" QEV_SOURCE_DIR
         "/examples/hello.rom on.qev",
         "", 0, "", "runs without \"usb\""},
        {"-x -s mainMem.backing=swap -s nvram=tmp on.qev", "", 1, "", "NVRAM"},
        {"-x -s mainMem.backing=swap -s nvram=link on.qev", "ln -s on.qev link;", 1, "",
         "is the virtual machine's configuration file"},
        {"-x -s mainMem.backing=swap -s serial0.present=TRUE -s serial0.fileType=file "
         "-s serial0.fileName=on.qev -s gui.exitOnCLIHLT=TRUE -s bios440.filename=" QEV_SOURCE_DIR
         "/examples/hello.rom on.qev",
         "", 0, "", "is the virtual machine's configuration file"},
        {"-x -s mainMem.backing=swap -s sata0.present=TRUE -s sata0:0.present=TRUE "
         "-s sata0:0.fileName=pipe on.qev",
         "mkfifo pipe;", 1, "", "Cannot open the disk"},
    };
    std::vector<std::unique_ptr<Process>> processes;
    for (const auto& row : cases) {
        processes.push_back(std::make_unique<Process>(row.arguments, row.setup));
    }
    for (size_t i = 0; i < std::size(cases); i++) {
        SCOPED_TRACE(testing::Message() << "row " << i << ": qev " << cases[i].arguments);
        EXPECT_EQ(processes[i]->Wait(), cases[i].status);
        EXPECT_THAT(processes[i]->Read("out"), HasSubstr(cases[i].out));
        EXPECT_THAT(processes[i]->Read("err"), HasSubstr(cases[i].err));
    }
}

TEST(Main, SaysThatTheHostCantRunGuests) {
    if (access("/dev/kvm", F_OK) == 0) {
        GTEST_SKIP() << "it can";
    }
    const Process process("-s monitor.virtual_exec=hardware -x on.qev");
    EXPECT_EQ(process.Wait(), 1);
    const std::string error = process.Read("err");
    EXPECT_THAT(error, HasSubstr("Hardware virtualization is not available: cannot open /dev/kvm"));
    EXPECT_THAT(error, HasSubstr("Module 'MonitorLoop' power on failed.\n"));
}

TEST(Main, LetsOneProcessAtATimeHaveAMachine) {
    const Process first("-s qev.idleTimeout.delaySecs=100 idle.qev");
    while (first.Read("zorvan.log").empty()) {
        usleep(10000);
    }
    const Process second(first.Path("idle.qev"));
    EXPECT_NE(second.Wait(), 0);
    const std::string error = second.Read("err");
    EXPECT_THAT(error, HasSubstr("This virtual machine already runs, as process"));
    EXPECT_THAT(error, HasSubstr("Failed to get exclusive lock"));
    first.Kill();
    EXPECT_EQ(first.Wait(), -SIGKILL);
    EXPECT_EQ(Process(first.Path("idle.qev")).Wait(), 0);
}

TEST(Main, SaysThatTheConfigurationWasNotSaved) {
    // The lock that a save needs is a directory, which can't be made where a file is.
    const Process process(
        "-x -s mainMem.backing=swap -s gui.exitOnCLIHLT=TRUE -s bios440.filename=" QEV_SOURCE_DIR
        "/examples/hello.rom on.qev",
        "touch on.qev.lck;");
    process.Wait();
    EXPECT_THAT(process.Read("err"), HasSubstr("could not be saved"));
}

TEST(Main, RefusesWhoCantBecomeRoot) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs root to run as another user";
    }
    const Process process("idle.qev", "", "setpriv --reuid=65534 --clear-groups");
    EXPECT_EQ(process.Wait(), 1);
    EXPECT_THAT(process.Read("err"), HasSubstr("-19 Zorvan Calvex must be set-UID root"));
}

// As ./run does it, on a host where root hasn't made the directory of the sockets.
TEST(Main, RunsForAnOrdinaryUserWithoutRootsHelp) {
#define AS_USER "setpriv --reuid=1234 --clear-groups unshare --map-root-user --mount "
    if (geteuid() != 0 || system(AS_USER "test -x " QEV_BINARY " 2>/dev/null") != 0) {
        GTEST_SKIP() << "needs root, and for others user namespaces and a way to this checkout";
    }
    const Process process(
        "idle.qev", "mkdir sockets; chown 1234 sockets; chmod 777 . tmp; export HOME=$PWD;",
        "unshare --mount sh -c 'mount -t tmpfs run /run && exec " AS_USER QEV_SOURCE_DIR
        "/tools/coverSockets $PWD/sockets \"$@\"' sh");
#undef AS_USER
    EXPECT_EQ(process.Wait(), 0) << process.Read("err");
    struct stat status;
    ASSERT_EQ(stat(process.Path("sockets/0").c_str(), &status), 0) << "no sockets in his directory";
    EXPECT_EQ(status.st_uid, 1234u);
}

TEST(Main, KeepsSecretsOutOfTheLog) {
    const Process process("-s RemoteDisplay.vnc.key=sesame -s other=def idle.qev");
    EXPECT_EQ(process.Wait(), 0);
    const std::string log = process.Read("zorvan.log");
    EXPECT_THAT(log, HasSubstr("\"RemoteDisplay.vnc.key=<not printed>\" \"-s\" \"other=def\""));
    EXPECT_THAT(log, Not(HasSubstr("sesame")));
}

TEST(Main, RedirectsItsStreams) {
    const Process process(
        "-x -s qev.stderr=errors -s qev.stdin=absent/file -s qev.buildType=x on.qev");
    EXPECT_EQ(process.Wait(), 1);
    EXPECT_THAT(process.Read("errors"), HasSubstr("power on failed"));
    const std::string log = process.Read("zorvan.log");
    EXPECT_THAT(log, HasSubstr("Redirected stderr to errors."));
    EXPECT_THAT(log, HasSubstr("Error redirecting stdin to absent/file: (2)"));
}

}  // namespace
