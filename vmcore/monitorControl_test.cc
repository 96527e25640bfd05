// The monitor's switches from the configuration to the backdoor, and the registers on which the
// backdoor rests.
#include "vmcore/monitorControl.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "lib/misc/encoding/checksum.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/host/iopl.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/monitorAction.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

uint32_t guest;
std::vector<uint32_t> raised;
std::vector<MonitorActionMsg> posted;

}  // namespace

GuestOSId GuestOS_GetId() { return static_cast<GuestOSId>(guest); }
bool IOPL_InHypervisor() { return true; }
void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) { posted.push_back(msg); }
bool MonitorAction_RaiseOnAll(uint32_t action) {
    raised.push_back(action);
    return false;
}

namespace {

class MonitorControl : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        fakeSharedArea::PowerOn(2);
        guest = UINT32_MAX;
        raised.clear();
        posted.clear();
    }
    void TearDown() override {
        PowerOff();
        PowerOffModule("MonitorControlEarly");
        fakeSharedArea::PowerOff();
        Machine::TearDown();
    }

    static std::string SetFlags() {
        std::string flags;
        for (int flag = 0; flag < kMonitorControlFlags; flag++) {
            if (MonitorControl_IsSet(static_cast<MonitorControlFlag>(flag))) {
                flags += std::to_string(flag) + ' ';
            }
        }
        return flags;
    }
};

TEST_F(MonitorControl, GuestAndConfigurationDecide) {
    const struct {
        uint32_t guest;
        const char* settings;
        const char* flags;
    } kCases[] = {
        {UINT32_MAX, "", "23 52 64 "},
        {0x5003, "", "23 39 43 52 60 64 "},
        {0x5007, "", "23 39 45 46 52 62 64 "},
        {0x5016, "", "23 34 39 47 52 62 64 "},
        {0x5029, "", "23 36 50 52 64 "},
        {0x505e, "", "23 38 47 50 52 64 "},
        {0x504c, "", "23 34 50 52 59 64 "},
        {0x504d, "monitor_control.restrict_backdoor = \"TRUE\"\n", "23 34 52 59 64 "},
        {0x5035, "", "23 52 61 64 "},
        {0, "monitor_control.halt_desched = \"FALSE\"\n", "23 64 "},
        {0,
         "monitor_control.halt_desched = \"FALSE\"\nmonitor.SleepWhenIdle = \"TRUE\"\n"
         "monitor_control.DISABLE_PML = \"TRUE\"\nmonitor_control.available62 = \"TRUE\"\n",
         "23 28 52 64 65 "},
        {0,
         "monitor_control.debugctl_lbr = \"TRUE\"\nvprobe.enable = \"TRUE\"\n"
         "windows.vbs.available = \"TRUE\"\nwindows.vbs.enabled = \"TRUE\"\n"
         "smx.enable = \"TRUE\"\nmonitor_control.available0 = \"TRUE\"\n",
         "23 48 49 52 61 64 127 "},
    };
    for (const auto& row : kCases) {
        guest = row.guest;
        Configure(row.settings);
        ASSERT_TRUE(PowerOnModule("MonitorControlEarly"));
        EXPECT_EQ(SetFlags(), row.flags) << row.guest << '\n' << row.settings;
        EXPECT_THAT(TakeLog(), testing::Not(HasSubstr("unrecognized")));
        PowerOffModule("MonitorControlEarly");
        EXPECT_EQ(SetFlags(), "");
    }
    Configure("monitor_control.available63 = \"TRUE\"\n");
    ASSERT_TRUE(PowerOnModule("MonitorControlEarly"));
    EXPECT_THAT(TakeLog(), HasSubstr("\"vm.qev\" contains an unrecognized monitor control: "
                                     "\"monitor_control.available63\""));
    EXPECT_FALSE(Msg_HasPending());
}

TEST_F(MonitorControl, TheMonitorSeesChanges) {
    ASSERT_TRUE(PowerOnModule("MonitorControlEarly"));
    MonitorControl_SetLogVMSample(true);
    EXPECT_THAT(raised, ElementsAre()) << "no monitor yet";
    ASSERT_TRUE(PowerOnModule("MonitorControl"));
    const auto* shared =
        static_cast<const uint32_t*>(SharedArea_GetPerVM("monitorControlFlags", 16));
    EXPECT_EQ(shared[1], 1u << (52 - 32) | 1u << (56 - 32));
    MonitorControl_SetLogVMSample(true);
    MonitorControl_SetLogVMSample(false);
    EXPECT_EQ(shared[1], 1u << (52 - 32));
    EXPECT_THAT(raised, ElementsAre(MONITOR_ACTION_CONTROL_FLAGS));

    // The process's flags outlive the area.
    PowerOff();
    fakeSharedArea::PowerOff();
    EXPECT_EQ(SetFlags(), "23 52 64 ");
}

TEST_F(MonitorControl, TestsInTheGuestAsk) {
    ASSERT_TRUE(PowerOnModule("MonitorControlEarly"));
    const uint32_t crc = Util_Crc32("halt_desched", 12) << 16;
    const struct {
        uint32_t command;
        uint32_t argument;
        uint32_t eax;
        uint32_t ecx;
    } kCases[] = {
        {2, 52, 1, 0},
        {2, 51, 0, 0},
        {2, 128, 0, 0},
        {26, crc | 52, 1, 0},
        {26, crc | 51, 0, 0xdeadc0de},
        {26, 200, 0, 0xdeadc0de},
        {23, 0, 1, 0},
        {3, 77, 0, 0},
        {15, 0, 0, 0},
        {11, 0, 0, 0xdeafc0de},
        {99, 0, 0, 0xdeafc0de},
    };
    QEV_SetCurrentVCPU(1);
    for (const auto& row : kCases) {
        VC_SetReg32(VCPU_RCX, row.command << 16 | 16);
        VC_SetReg32(VCPU_RBX, row.argument);
        EXPECT_EQ(MonitorControl_BackdoorCallback(nullptr), row.eax) << row.command;
        EXPECT_EQ(VC_GetReg32(VCPU_RCX), row.ecx) << row.command;
    }
    QEV_SetCurrentVCPU(-1);
    ASSERT_EQ(posted.size(), 1u);
    EXPECT_EQ(posted[0].kindWord, 0x800bu);
    EXPECT_EQ(posted[0].As<uint32_t>(), 77u);
}

TEST_F(MonitorControl, RegistersAreTheCallersOwn) {
    auto* context = kSharedContext.Get(1);
    context->generalRegisters[VCPU_RAX] = 0x1122334455667788;
    context->systemFlags = 0x3000 | 0x200 | 0x1;
    context->arithmeticFlags = 0x41 | 0x2000;
    context->privilegeLevel = 3;
    context->codeSize = 4;
    QEV_SetCurrentVCPU(1);
    VC_SetReg32(VCPU_RAX, 1);
    EXPECT_EQ(VC_GetReg64(VCPU_RAX), 0x1122334400000001u);
    EXPECT_EQ(VC_GetRegByMode(VCPU_RAX), 1u);
    context->codeSize = 8;
    EXPECT_EQ(VC_GetRegByMode(VCPU_RAX), 0x1122334400000001u);
    EXPECT_EQ(VC_GetEFLAGS(), 0x3243u);
    EXPECT_TRUE(VC_IOPLAllowsIO());
    context->systemFlags = 0x2000;
    EXPECT_FALSE(VC_IOPLAllowsIO());
    EXPECT_FALSE(VC_IsCPL0());
    EXPECT_TRUE(VC_IsRealMode());
    QEV_SetCurrentVCPU(0);
    EXPECT_EQ(VC_GetReg64(VCPU_RAX), 0u);
    QEV_SetCurrentVCPU(-1);
}

}  // namespace
