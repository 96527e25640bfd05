// gdb attaches to a running guest, and stops its kernel at a function while it boots.
#include <gmock/gmock.h>

#include <fstream>
#include <regex>

#include "monitor/boot/testing/linuxGuest.h"

using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

// Runs gdb's commands on the machine, and returns what they print.
std::string RunGDB(const LinuxGuest& guest, const std::string& commands) {
    std::smatch port;
    const std::string log = guest.Log();
    if (!std::regex_search(log, port, std::regex("target remote localhost:(\\d+)"))) {
        ADD_FAILURE() << log;
        return "";
    }
    std::ofstream(guest.Path("commands"))
        << "set pagination off\nset confirm off\nset remotetimeout 60\n"
        << "target remote localhost:" << port.str(1) << "\n"
        << commands;
    return RunOnHost("timeout 300 gdb -nx -batch -x " + guest.Path("commands")).value_or("");
}

TEST(LinuxDebugger, StopsABootingKernelAtAFunction) {
    SKIP_WITHOUT_LINUX();
    if (system("command -v gdb >/dev/null") != 0) {
        GTEST_SKIP() << "no gdb";
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI + "numvcpus = 2\ndebugStub.listen.guest64 = TRUE\n",
                     "nokaslr");
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}) && guest.AwaitShell());
    const auto addressOf = [&](const std::string& symbol) {
        const std::string line = guest.Run("grep ' " + symbol + "$' /proc/kallsyms");
        return "0x" + line.substr(0, line.find(' '));
    };
    const std::string openFile = addressOf("do_sys_openat2");
    const std::string runInit = addressOf("run_init_process");
    const std::string jiffies = addressOf("jiffies");
    const std::string arguments = addressOf("saved_command_line");

    // It opens a file, and then starts anew.
    guest.Send("(sleep 2; cat /proc/uptime; reboot -f) &\n");
    const std::string output = RunGDB(guest,
                                      "info threads\n"
                                      "hbreak *" +
                                          openFile +
                                          "\n"
                                          "continue\n"
                                          "printf \"opens %s\\n\", (char*)$rsi\n"
                                          "delete\n"
                                          "watch *(unsigned long*)" +
                                          jiffies +
                                          "\n"
                                          "continue\n"
                                          "delete\n"
                                          "hbreak *" +
                                          runInit +
                                          "\n"
                                          "continue\n"
                                          "printf \"runs %s\\n\", (char*)$rdi\n"
                                          "printf \"with %s\\n\", *(char**)" +
                                          arguments +
                                          "\n"
                                          "delete\n"
                                          "stepi\n"
                                          "printf \"steps %d\\n\", $rip - " +
                                          runInit +
                                          "\n"
                                          "detach\n");
    SCOPED_TRACE(output);
    EXPECT_THAT(output, ContainsRegex("  2 +Thread 2"));
    EXPECT_THAT(output, HasSubstr("opens /"));
    EXPECT_THAT(output, ContainsRegex("Old value = [0-9]+\nNew value = [0-9]+"));
    EXPECT_THAT(output, HasSubstr("runs /init\n"));
    EXPECT_THAT(output, ContainsRegex("with .* nokaslr"));
    EXPECT_THAT(output, ContainsRegex("steps [1-9]"));
    ASSERT_TRUE(guest.AwaitShell());
    guest.ExpectCleanLog();
    guest.PowerOff();
    if (HasFailure())
        printf("%s", output.c_str());
}

}  // namespace
