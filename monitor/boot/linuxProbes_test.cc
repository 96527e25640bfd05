// Probe scripts that a client loads while Linux runs.
#include <gmock/gmock.h>

#include <fstream>
#include <regex>
#include <sstream>
#include <thread>

#include "monitor/boot/testing/linuxGuest.h"
#include "vmmon/engine.h"
#include "vmmon/testing/smallGuest.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// Fixture for the tests that load probe scripts as a client. What the scripts print goes to a file
// beside the machine's configuration, and the tests compare that file's text with what the guest
// was made to do.
class LinuxProbes : public testing::Test {
  protected:
    // A skip in SetUp also keeps googletest from running the test's body, so the tests can take a
    // usable Linux image and client for granted.
    void SetUp() override {
        SKIP_WITHOUT_LINUX();
        if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
            GTEST_SKIP() << obstacle;
        }
    }
    // Reads the file from its start at each call, so a caller can poll it while the machine still
    // writes. A file that isn't there yet gives an empty string.
    static std::string Output(const LinuxGuest& guest) {
        std::stringstream text;
        text << std::ifstream(guest.Path("vprobe.out")).rdbuf();
        return text.str();
    }
};

TEST_F(LinuxProbes, CountWhatTheGuestDoes) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + "vprobe.enable = TRUE\n");
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}) && guest.AwaitShell());

    // The script stands between single quotes of the host's shell, so it can use double quotes
    // freely. The first call closes these quotes on purpose, to have the shell insert a file with
    // cat. "|| true" keeps the text of a refusal, which a failing command would lose, and a script
    // that is accepted prints nothing.
    const auto load = [&](const std::string& script) {
        return guest.Ask("VProbe.Load str='" + script + "' 2>&1 || true").value_or("");
    };
    // 40 reads of 256 KB each, by the script of MACHINES.md. Linux may split larger ones, by the
    // places in memory that they go to.
    EXPECT_EQ(load("'\"$(cat " QEV_SOURCE_DIR "/examples/diskAccesses.vp)\"'"), "");
    // Direct reads go past the guest's page cache, so each block of dd has to reach the virtual
    // disk, where the script counts it.
    guest.Run("dd if=/dev/sda of=/dev/null bs=256k count=40 iflag=direct 2>/dev/null");
    EXPECT_TRUE(guest.Ask("VProbe.Reset"));
    std::smatch reads;
    const std::string table = Output(guest);
    ASSERT_TRUE(std::regex_search(table, reads, std::regex(R"(read +512 +(\d+))"))) << table;
    // Only a lower bound, as the guest may do more reads of this size than those of dd.
    EXPECT_GE(std::stoi(reads.str(1)), 40) << table;

    // A script that comes takes the place of the one before, which still prints its last words.
    EXPECT_EQ(load("(vprobe QEVUnload (logstr \"first ends\\n\"))"), "");
    // Twenty ticks of 50 ms make the script run for at least a second. It also waits for an exit
    // to be counted, which shows that both probes fired, and then ends itself.
    EXPECT_EQ(load("(definteger ticks) (definteger exits 0 \"perdomain\")"
                   "(vprobe HV_Exit (fetchadd exits 1))"
                   "(vprobe TIMER:50msec (setint ticks (+ ticks 1))"
                   "  (cond ((&& (>= ticks 20) (> exits 0))"
                   "         (do (printf \"ticks and exits on %d\\n\" VCPUID) (exit)))))"),
              "");
    guest.Run("true");  // an idle guest may have no exits
    // It ends by itself.
    const std::string lastWords = "VProbe: Script exit requested\n";
    // Polls for up to 600 times 100 ms, which is a minute. Running out of time isn't reported here
    // but by the expectations that follow, with the whole output.
    for (int i = 0; i < 600 && !Output(guest).ends_with(lastWords); i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    // The two lines must be neighbours in this order: the old script's unload probe prints before
    // the new script prints anything.
    EXPECT_THAT(Output(guest), HasSubstr("first ends\nticks and exits on 0\n"));
    EXPECT_THAT(Output(guest), HasSubstr(lastWords));

    EXPECT_THAT(load("(vprobe Disk_IOStart (f))"), HasSubstr("call to undefined function: f"));
    // The reason for the refusal stays readable in the module's fields until a later script loads,
    // which the expectation after the next load checks.
    EXPECT_THAT(guest.Ask("VProbe").value_or(""),
                HasSubstr("errors: \"line 1: call to undefined function: f\""));
    // The monitor has a stack of its own.
    EXPECT_EQ(
        load("(vprobe QEV10Hz (logstr \"again\")) (vprobe VMMLoad (logint (!= (getra 1) 0)))"), "");
    EXPECT_THAT(guest.Ask("VProbe").value_or(""), Not(HasSubstr("errors: ")));
    guest.PowerOff();  // with the script
    // The 1 is the result of the comparison in VMMLoad. It is printed without a newline, so the
    // first text of the 10 Hz probe follows it directly.
    EXPECT_THAT(Output(guest), ContainsRegex("1again"));
}

// On both engines, in the kernel of a guest with two processors.
class LinuxCodeProbes : public LinuxProbes, public testing::WithParamInterface<bool> {};

TEST_P(LinuxCodeProbes, FireInTheGuest) {
    // Only the hardware variant depends on the host's KVM. The software one runs in any case.
    if (GetParam() &&
        (!VMMonEngine_IsKVMAvailable() || !SmallGuest_HasBreakpoints(BareEngine::HostsKVM))) {
        GTEST_SKIP() << "no KVM with breakpoints";
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI + "vprobe.enable = TRUE\nnumvcpus = 2\n", "nokaslr");
    ASSERT_TRUE(guest.Start({"-s", GetParam() ? "monitor.virtual_exec=hardware"
                                              : "monitor.virtual_exec=software"}) &&
                guest.AwaitShell());
    // A line of kallsyms is an address, a type and a name. The blank before the symbol and the "$"
    // after it keep longer names from matching, and the text up to the first blank is the address.
    const auto addressOf = [&](const std::string& symbol) {
        const std::string line = guest.Run("grep ' " + symbol + "$' /proc/kallsyms");
        return "0x" + line.substr(0, line.find(' '));
    };
    const auto load = [&](const std::string& script) {
        return guest.Ask("VProbe.Load str='" + script + "' 2>&1 || true").value_or("");
    };
    const std::string setName = addressOf("__x64_sys_sethostname");
    const std::string changeDirectory = addressOf("__x64_sys_chdir");
    const std::string variable = addressOf("kptr_restrict");
    // Three kinds of probes: on entry, RIP is compared with the probed address, which prints 1; on
    // exit, RAX holds the system call's result; on a write, the variable is read back. The mask
    // keeps its lowest byte, so that neighbours in memory don't show.
    const std::string script = "(vprobe GUEST:ENTER:" + changeDirectory +
                               " (printf \"enters %d\\n\" (== RIP " + changeDirectory +
                               ")))"
                               "(vprobe GUEST:EXIT:" +
                               setName +
                               " (printf \"returns %d\\n\" RAX))"
                               "(vprobe GUEST:WRITE:" +
                               variable + " (printf \"writes %d\\n\" (& (getguest " + variable +
                               ") 0xff)))";
    // One more code probe than the processor can serve makes the load fail as a whole. The same
    // script without it then loads.
    EXPECT_THAT(load(script + "(vprobe GUEST:ENTER:1)"), HasSubstr("too few of the processor"));
    EXPECT_EQ(load(script), "");
    // Each round calls chdir and then sethostname. The name of 99 letters exceeds Linux's limit of
    // 64, so that call returns -22, which is EINVAL. The last command writes 2 to the probed
    // variable.
    guest.Run(
        "for i in 1 2 3; do cd /tmp; hostname name$i; done; hostname $(head -c 99 /dev/zero | tr "
        "'\\0' x); echo 2 >/proc/sys/kernel/kptr_restrict; true");
    EXPECT_TRUE(guest.Ask("VProbe.Reset"));
    EXPECT_EQ(Output(guest),
              "enters 1\nreturns 0\nenters 1\nreturns 0\nenters 1\nreturns 0\nreturns -22\n"
              "writes 2\n");
    guest.Run("cd /; hostname after");  // without its probes
    guest.PowerOff();
}

// The parameter picks the engine, and this names the variants after it. The empty first argument
// leaves the suite without a prefix.
INSTANTIATE_TEST_SUITE_P(, LinuxCodeProbes, testing::Bool(), [](const auto& info) {
    return std::string(info.param ? "HostsKVM" : "Software");
});

TEST_F(LinuxProbes, AreRefusedUnlessTheMachineHasThem) {
    // No Linux is needed here. With empty settings nothing enables the facility, and the refusal
    // comes from the machine's process.
    RealMachine machine("");
    ASSERT_TRUE(machine.Start({"-s", "monitor.virtual_exec=software"}));
    EXPECT_THAT(machine.Ask("VProbe.Load str='(vprobe QEVLoad)' 2>&1 || true").value_or(""),
                HasSubstr("VProbes facility is disabled."));
    EXPECT_THAT(machine.Ask("VProbe").value_or(""),
                HasSubstr("version: \"VProbes version: 1.0 (disabled)\""));
}

}  // namespace
