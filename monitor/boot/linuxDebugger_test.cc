// gdb attaches to a running guest, and stops its kernel at a function while it boots.
#include <gmock/gmock.h>

#include <fstream>
#include <regex>

#include "monitor/boot/testing/linuxGuest.h"
#include "vmmon/engine.h"

using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

// "set $symbol = address" for each of the kernel's symbols.
std::string Define(LinuxGuest& guest, const std::vector<std::string>& symbols) {
    std::string commands;
    for (const std::string& symbol : symbols) {
        const std::string line = guest.Run("grep ' " + symbol + "$' /proc/kallsyms");
        commands += "set $" + symbol + " = 0x" + line.substr(0, line.find(' ')) + "\n";
    }
    return commands;
}

// Runs gdb's commands on the machine, and returns what they print.
std::string RunGDB(const LinuxGuest& guest, const std::string& commands) {
    std::smatch port;
    const std::string log = guest.Log();
    if (!std::regex_search(log, port, std::regex("target remote localhost:(\\d+)"))) {
        ADD_FAILURE() << log;
        return "";
    }
    std::ofstream(guest.Path("commands"))
        << "set pagination off\nset confirm off\nset remotetimeout 60\ntarget remote localhost:"
        << port.str(1) << "\n"
        << commands;
    return RunOnHost("timeout 600 gdb -nx -batch -x " + guest.Path("commands")).value_or("");
}

const std::string kSettings = LinuxGuest::kOnAHCI + "debugStub.listen.guest64 = TRUE\n";

TEST(LinuxDebugger, StopsABootingKernelAtAFunction) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(kSettings + "numvcpus = 2\nvprobe.enable = TRUE\n", "nokaslr");
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}) && guest.AwaitShell());
    const std::string symbols = Define(guest, {"do_sys_openat2", "jiffies", "kptr_restrict",
                                               "run_init_process", "saved_command_line"});
    // Its function is called from everywhere, and returns to more places than there are
    // breakpoints.
    if (RealMachine::GetClientObstacle().empty()) {
        const std::string line = guest.Run("grep ' fput$' /proc/kallsyms");
        guest.Ask("VProbe.Load str='(vprobe GUEST:EXIT:0x" + line.substr(0, line.find(' ')) +
                  " 0)'");
    }
    // Both processors open files, until gdb has the guest start anew.
    guest.Send(
        "for i in 1 2; do while true; do cat /proc/uptime; done >/dev/null & done; "
        "(until grep -q 2 /proc/sys/kernel/kptr_restrict; do sleep 0.1; done; reboot -f) &\n");
    const std::string output = RunGDB(guest, symbols + R"(
info threads
hbreak *$do_sys_openat2
ignore 1 50
continue
printf "opens %s\n", (char*)$rsi
info breakpoints
delete
watch *(unsigned long*)$jiffies
continue
delete
set var *(int*)$kptr_restrict = 2
hbreak *$run_init_process
continue
printf "runs %s\n", (char*)$rdi
printf "with %s\n", *(char**)$saved_command_line
delete
stepi
printf "steps %d\n", $rip - $run_init_process
set $screen = (unsigned short*)0xffff8880000b8000
set var $screen[79] = 0x1741
printf "shows %x beside text: %d\n", $screen[79], $screen[78] != 0xffff
detach
)");
    SCOPED_TRACE(output);
    EXPECT_THAT(output, ContainsRegex("  2 +Thread 2"));
    EXPECT_THAT(output, ContainsRegex("opens [/a-z]+"));
    EXPECT_THAT(output, HasSubstr("breakpoint already hit 51 times"));
    EXPECT_THAT(output, ContainsRegex("Old value = [0-9]+\nNew value = [0-9]+"));
    EXPECT_THAT(output, HasSubstr("runs /init\n"));
    EXPECT_THAT(output, ContainsRegex("with .* nokaslr"));
    EXPECT_THAT(output, ContainsRegex("steps [1-9]"));
    EXPECT_THAT(output, HasSubstr("shows 1741 beside text: 1"));
    ASSERT_TRUE(guest.AwaitShell());
    guest.ExpectCleanLog();
    guest.PowerOff();
}

// An emulated host's KVM has no breakpoints.
TEST(LinuxDebugger, StepsThroughAKernelOnTheHostsKVM) {
    if (!VMMonEngine_IsKVMAvailable()) {
        GTEST_SKIP() << "no KVM";
    }
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(kSettings + "memsize = 256\n");
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=hardware"}) && guest.AwaitShell());
    const std::string output = RunGDB(guest, Define(guest, {"linux_banner"}) + R"(
printf "reads %s", (char*)$linux_banner
set $start = $rip
stepi
stepi
stepi
printf "steps %d\n", $rip != $start
detach
)");
    SCOPED_TRACE(output);
    EXPECT_THAT(output, HasSubstr("reads Linux version "));
    EXPECT_THAT(output, HasSubstr("steps 1"));
    EXPECT_EQ(guest.Run("echo goes on"), "goes on\n");
    guest.PowerOff();
}

}  // namespace
