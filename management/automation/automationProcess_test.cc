// A real machine, driven by a client in another language that knows nothing but the messages.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "management/automation/automationInt.h"
#include "monitor/boot/testing/realMachine.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

using testing::HasSubstr;
using testing::Not;

static std::string configPath;
std::optional<std::string> ConfigDB_GetConfigFilePath() { return configPath; }

namespace {

TEST(AutomationProcess, ServesAnIndependentClient) {
    SKIP_WITHOUT_CLIENT_DIRECTORY();
    RealMachine machine(
        "memsize = \"256\"\nRemoteDisplay.vnc.key = \"hunter2\"\n"
        "qev.allowMKSCommands = \"TRUE\"\n"
        // Commands for the guest wait that long for its tools, which may only be starting.
        "guest.commands.rpc.timeout = \"1\"\n"
        "pciBridge0.present = \"TRUE\"\nsata0.present = \"TRUE\"\n"
        "sata0:1.present = \"TRUE\"\nsata0:1.fileName = \"data.vuvu\"\n");
    ASSERT_TRUE(machine.MakeDisk("data.vuvu", 8));
    const auto run = [&](const char* scenario) {
        return RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR
                         "/management/automation/testing/automationClient.py " +
                         machine.Path("vm.qev") + " " + scenario)
            .has_value();
    };
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    EXPECT_TRUE(run("types_and_points"));
    EXPECT_TRUE(machine.Expect("No drive can boot."));  // it tries again with each key
    for (const char* scenario :
         {"tells_its_state", "keeps_variables", "pauses", "takes_snapshots", "refuses_strangers",
          "guards_requests", "reads_credentials", "takes_connections_over", "survives_nonsense",
          "bounds_its_clients", "resets", "plugs_devices", "suspends"}) {
        EXPECT_TRUE(run(scenario)) << scenario;
    }
    EXPECT_EQ(machine.Wait(), 0);
    ASSERT_TRUE(machine.Start());
    if (access("/etc/zorvan/ssl/rui.key", R_OK) == 0) {  // the server's, which few hosts have
        EXPECT_TRUE(run("speaks_tls"));
    }
    EXPECT_TRUE(run("powers_off"));
    EXPECT_EQ(machine.Wait(), 0);
}

// Syncing a file of the guest's memory takes a second.
constexpr char kSlowSync[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

static int Sync(const char *function, int fd) {
    char link[64], path[4096] = "";
    snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    if (readlink(link, path, sizeof path - 1) > 0 && strstr(path, ".vmem") != NULL) {
        sleep(1);
    }
    return ((int (*)(int))dlsym(RTLD_NEXT, function))(fd);
}
int fsync(int fd) { return Sync("fsync", fd); }
int fdatasync(int fd) { return Sync("fdatasync", fd); }
)";

class SlowSnapshots : public testing::Test {
  protected:
    void SetUp() override {
        const std::string obstacle = RealMachine::GetPreloadObstacle();
        if (geteuid() != 0 || !obstacle.empty()) {
            GTEST_SKIP() << (obstacle.empty() ? "only root's machines have a directory for clients"
                                              : obstacle);
        }
        ASSERT_TRUE(machine_.MakeDisk("data.vuvu", 8));
        ASSERT_TRUE(machine_.Preload(kSlowSync) && machine_.Start());
        ASSERT_TRUE(machine_.Expect("No drive can boot."));
    }
    void Run(const std::string& scenario) {
        EXPECT_TRUE(RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR
                              "/management/automation/testing/automationClient.py " +
                              machine_.Path("vm.qev") + " " + scenario));
    }

    RealMachine machine_{
        "memsize = \"64\"\npciBridge0.present = \"TRUE\"\nsata0.present = \"TRUE\"\n"
        "sata0:1.present = \"TRUE\"\nsata0:1.fileName = \"data.vuvu\"\n"};
};

TEST_F(SlowSnapshots, AnswerWhoeverWaitsForTheirMemory) { Run("overlaps_snapshots"); }

TEST_F(SlowSnapshots, FreezeTheDiskWhileItsLinksAreCombined) {
    Run("interrupts_a_consolidation");
    // The guest goes on in the new file, rather than in the snapshot's.
    const std::string log = machine_.Log();
    constexpr char kSetting[] = "Setting sata0:1.fileName = \"";
    const size_t end = log.find("Done with snapshot 'x': 4");
    const size_t start = log.rfind(kSetting, end);
    ASSERT_TRUE(start != std::string::npos && end != std::string::npos);
    const size_t name = start + sizeof kSetting - 1;
    const std::string file = log.substr(name, log.find('"', name) - name);
    EXPECT_THAT(log.substr(start, end - start),
                HasSubstr("Opened \"" + machine_.Path(file) + "\""));
}

TEST_F(SlowSnapshots, AreCompletedWhileTheGuestRuns) {
    Run("waits_for_memory");
    EXPECT_EQ(machine_.Wait(), 0);
    EXPECT_THAT(machine_.Log(), Not(HasSubstr("Completing pending lazy checkpoint save")));
    ASSERT_TRUE(machine_.Start());
    Run("powers_off_before_a_suspend");
    EXPECT_EQ(machine_.Wait(), 0);
}

// This process has a client, and the machine moves to another one.
class AutomationTransfer : public AsyncSocketTest {};

TEST_F(AutomationTransfer, LetsClientsGoOnInAnotherProcess) {
    SKIP_WITHOUT_CLIENT_DIRECTORY();
    RealMachine machine("memsize = \"256\"\n");
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    configPath = machine.Path("vm.qev");
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    vmAutomation = {.initialized = true};

    int ends[2] = {-1, -1};
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    const Descriptor client(ends[1]);
    const VMAutomationConnectionPtr connection = VMAutomationNewConnection(ends[0], true, false);
    VMAutomationAddConnection(connection);
    VMAutomationListenForNextMessage(connection);
    VMAutomationQueueCommand(
        {connection, JolMsg_NewRequest(JOL_COMMAND_VM_PAUSE, 1, 0, {}), Descriptor()});
    const std::vector<uint8_t> next = JolMsg_NewRequest(JOL_COMMAND_VM_UNPAUSE, 2, 0, {});
    constexpr size_t kBegun = 10;
    ASSERT_EQ(write(client.Get(), next.data(), kBegun), static_cast<ssize_t>(kBegun));
    RunPasses();
    VMAutomationCloseConnection(connection, VMAutomationEnd::HandedOver);
    ASSERT_EQ(write(client.Get(), next.data() + kBegun, next.size() - kBegun),
              static_cast<ssize_t>(next.size() - kBegun));

    std::vector<uint64_t> answered;
    while (answered.size() < 2) {
        std::vector<uint8_t> message(kJolHeaderSize);
        JolResponseHeader response;
        ASSERT_EQ(recv(client.Get(), message.data(), message.size(), MSG_WAITALL),
                  static_cast<ssize_t>(message.size()));
        ASSERT_EQ(JolMsg_CheckResponse(message, &response), JOL_OK);
        message.resize(response.common.bodyLength);
        if ((response.common.flags & JOL_MSG_EVENT) == 0) {
            EXPECT_EQ(uint32_t{response.error}, 0u);
            answered.push_back(response.cookie);
        } else {  // that it has paused
            ASSERT_EQ(recv(client.Get(), message.data(), message.size(), MSG_WAITALL),
                      static_cast<ssize_t>(message.size()));
        }
    }
    EXPECT_EQ(answered, (std::vector<uint64_t>{1, 2}));
    vmAutomation = {};
    ConfigDB_Exit();
}

}  // namespace
