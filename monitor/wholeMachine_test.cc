// Machines from their power-on to their end, all modules being the real ones. Only KVM is played.
// Where the host has one, they run there, too.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "lib/aiomgr/aioMgr.h"
#include "lib/log/logTest.h"
#include "lib/misc/testProcess.h"
#include "lib/thread/vthread.h"
#include "monitor/playedKVM.h"
#include "qev/main/configDB.h"
#include "qev/main/configFile.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"

using testing::Contains;
using testing::HasSubstr;

namespace {

enum class KVMKind { Played, Hosts };

class WholeMachine : public LogTest, public testing::WithParamInterface<KVMKind> {
  protected:
    void SetUp() override {
        playedKVM::useHostKVM = GetParam() == KVMKind::Hosts;
        if (playedKVM::useHostKVM && access("/dev/kvm", R_OK | W_OK) != 0) {
            GTEST_SKIP() << "no KVM";
        }
        for (const char* name : {"hello.qev", "hello.rom"}) {
            std::filesystem::copy_file(std::string(QEV_SOURCE_DIR "/examples/") + name,
                                       directory_.Path(name));
        }
    }
    void Run();
};

void WholeMachine::Run() {
    std::filesystem::current_path(directory_.Path());
    const int status = TestProcess_Run(directory_.Path("stderr"), [&] {
        StartFile();
        VThread_Init("qev");
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, "gui.shellMsg=TRUE", ConfigReplace::No);
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, "gui.silentRebootOnOsCrash=TRUE",
                               ConfigReplace::No);
        PollQEV_Install();
        AIOMgr_Init();
        if (!ModuleTable_Init() || !ConfigDB_Load(directory_.Path("hello.qev"))) {
            _exit(98);
        }
        QEVRequestPowerOn();
        QEV_Run();
    });
    std::string errors;
    for (const std::string& line : LogTest_ReadLines(directory_.Path("stderr"))) {
        errors += line + "\n";
    }
    EXPECT_EQ(status, 0) << errors;
}

TEST_P(WholeMachine, WritesALineAndEnds) {
    Run();
    EXPECT_THAT(Lines(), Contains(HasSubstr("Guest: Hello from the virtual machine.")));
    EXPECT_THAT(Lines(), Contains(HasSubstr("Exiting on CLI;HLT at")));
}

TEST_P(WholeMachine, EndsWhenTheGuestOnlyCrashes) {
    // An interrupt without a table: LIDT CS:[0xFFF8], INT3.
    constexpr std::string_view kCode = "\x2E\x0F\x01\x1E\xF8\xFF\xCC";
    std::fstream rom(directory_.Path("hello.rom"), std::ios::in | std::ios::out | std::ios::binary);
    rom.seekp(0xFFF0) << kCode << std::string(16 - kCode.size(), '\0');
    rom.close();
    Run();
    EXPECT_THAT(Lines(), Contains(HasSubstr("Triple fault.")).Times(testing::Lt(20)));
}

INSTANTIATE_TEST_SUITE_P(, WholeMachine, testing::Values(KVMKind::Played, KVMKind::Hosts),
                         [](const auto& info) {
                             return info.param == KVMKind::Played ? "PlayedKVM" : "HostsKVM";
                         });

}  // namespace
