// A real machine, driven by a client in another language that knows nothing but the messages.
#include <gtest/gtest.h>
#include <unistd.h>

#include "monitor/boot/testing/realMachine.h"

namespace {

TEST(AutomationProcess, ServesAnIndependentClient) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root's machines have a directory for clients";
    }
    RealMachine machine(
        "memsize = \"256\"\nRemoteDisplay.vnc.key = \"hunter2\"\n"
        "pciBridge0.present = \"TRUE\"\n");
    const auto run = [&](const char* scenario) {
        return RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR
                         "/qev/automation/testing/automationClient.py " +
                         machine.Path("vm.qev") + " " + scenario)
            .has_value();
    };
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    for (const char* scenario :
         {"tells_its_state", "keeps_variables", "pauses", "refuses_strangers", "guards_requests",
          "takes_connections_over", "survives_nonsense", "bounds_its_clients", "resets",
          "plugs_devices", "suspends"}) {
        EXPECT_TRUE(run(scenario)) << scenario;
    }
    EXPECT_EQ(machine.Wait(), 0);
    ASSERT_TRUE(machine.Start());
    EXPECT_TRUE(run("powers_off"));
    EXPECT_EQ(machine.Wait(), 0);
}

}  // namespace
