// The example's client, which knows nothing but the messages that the build writes, controls a real
// machine.
#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>

#include "monitor/boot/testing/realMachine.h"

using testing::HasSubstr;
using testing::Not;
using testing::Optional;

namespace {

TEST(Client, ControlsAMachine) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    RealMachine machine("memsize = 256\nmem.hotadd = TRUE\nmy.own = 1");
    const auto run = [&](const std::string& request) { return machine.Ask(request); };
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    EXPECT_THAT(run("Serial"), Optional(HasSubstr("label: \"serial0\"\n")));
    EXPECT_THAT(run("Serial.SetStartConnected deviceLabel=serial7 || true"),
                Optional(HasSubstr("Device label 'serial7' is invalid.")));
    EXPECT_THAT(run("Serial.SetStartConnected deviceLabel=serial0"), Optional(std::string()));
    EXPECT_THAT(run("Serial"), Optional(HasSubstr("startConnected: false\n")));

    // The machine stops for a moment, and takes no clients meanwhile.
    machine.Plug({"HotPlugManager.ResizeMemory newMemSizeMB=512"});
    EXPECT_THAT(run("Chipset"), Optional(HasSubstr("memorySize: 512\n")));
    const std::string log = machine.Log();
    const size_t told = log.find("my.own is unknown");
    EXPECT_NE(told, std::string::npos);
    EXPECT_EQ(log.find("my.own is unknown", told + 1), std::string::npos) << "told again";

    // A paused machine doesn't keep clients waiting until it goes on.
    for (const char* request :
         {"ConfigParams.SetEntry name=memsize value=1024", "VMAutomation.PauseVM",
          "PowerState.Reset", "Snapshot.Take displayName=a", "PowerState.Suspend"}) {
        EXPECT_TRUE(run(request)) << request;
    }
    EXPECT_EQ(machine.Wait(), 0);
    ASSERT_TRUE(machine.Start());
    EXPECT_THAT(run("PowerState"), Optional(HasSubstr("powerState: 2\n")));
    EXPECT_TRUE(run("PowerState.PowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
}

// A hot plug has the machine take up its settings.
TEST(Client, KeepsAMachineThatCantResumeWithItsSettings) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    RealMachine machine("memsize = 256\nmem.hotadd = TRUE\n");
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    EXPECT_TRUE(machine.Ask("ConfigParams.SetEntry name=mce.enable value=FALSE"));
    testing::TestPartResultArray refusals;
    {
        const testing::ScopedFakeTestPartResultReporter reporter(&refusals);
        machine.Plug({"HotPlugManager.ResizeMemory newMemSizeMB=512"});
    }
    ASSERT_GT(refusals.size(), 0);
    EXPECT_THAT(refusals.GetTestPartResult(0).message(), HasSubstr("Hot-add of 'memory' failed."));
    const std::optional<size_t> end = machine.AwaitLog("have their old values again: mce.enable.");
    ASSERT_TRUE(end && machine.AwaitLog("Resumed listening for new Zorad connections", *end));
    EXPECT_THAT(machine.Ask("Chipset"), Optional(HasSubstr("memorySize: 256\n")));
    EXPECT_THAT(RunOnHost("cat " + machine.Path("vm.qev")),
                Optional(AllOf(Not(HasSubstr("mce.enable")), HasSubstr("memsize = \"256\""))));
    EXPECT_TRUE(machine.Ask("PowerState.PowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
}

// Another disk waits for the next power-on when the snapshot is taken.
TEST(Client, GoesBackToTheDiskOfASnapshot) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    RealMachine machine(
        "memsize = 64\nsata0.present = TRUE\nsata0:0.present = TRUE\nsata0:0.fileName = a.vuvu\n");
    ASSERT_TRUE(machine.MakeDisk("a.vuvu", 4) && machine.MakeDisk("b.vuvu", 4));
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    EXPECT_TRUE(machine.Ask("ConfigParams.SetEntry name=sata0:0.fileName value=b.vuvu"));
    EXPECT_TRUE(machine.Ask("Snapshot.Take displayName=a"));
    EXPECT_TRUE(machine.Ask("PowerState.InitiatePowerOff opType=2 forRevert=true snapshotUid=1"));
    EXPECT_EQ(machine.Wait(), 0);
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    EXPECT_THAT(RunOnHost("grep sata0:0.fileName " + machine.Path("vm.qev")),
                Optional(HasSubstr("\"a-000002.vuvu\"")));
}

TEST(Client, LeavesNoTraceOfAChangeThatFails) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    RealMachine machine(
        "memsize = 64\nsata0.present = TRUE\nsata0:0.present = TRUE\nsata0:0.fileName = a.vuvu\n");
    ASSERT_TRUE(machine.MakeDisk("a.vuvu", 4));
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    // Disks that build on others can't be shared.
    EXPECT_TRUE(machine.Ask("Disk.Branch diskLabel=sata0:0"));
    EXPECT_THAT(machine.Ask("Disk.SetSharing deviceLabel=sata0:0 sharing=1 || true"),
                Optional(HasSubstr("as a shared disk")));
    EXPECT_THAT(RunOnHost("cat " + machine.Path("vm.qev")), Optional(Not(HasSubstr("sharing"))));
}

}  // namespace
