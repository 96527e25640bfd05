// What the monitor is told of processor trace and of Windows guests' protection.
#include "vmcore/cpu/monitorPt.h"

#include <gmock/gmock.h>

#include <cstring>
#include <string>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/winVbs.h"
#include "vmcore/testing/fakeSharedArea.h"

namespace {

CPUIDSet host;
CPUIDSet guest;
uint64_t secondaryControls;

}  // namespace

const CPUIDSet* CPUID_GetHost() { return &host; }
const CPUIDSet* CPUID_GetGuest() { return &guest; }
// Registers other than 0x48b read as 0, so a test controls the answer through secondaryControls
// alone.
uint64_t VMMon_GetMSR(uint32_t msr) { return msr == 0x48b ? secondaryControls : 0; }
bool HWVersionQEV_ConfigGetBool(const std::string&) { return true; }

namespace {

class MonPT : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        fakeSharedArea::PowerOn(2);
    }
    void TearDown() override {
        Machine::TearDown();
        fakeSharedArea::PowerOff();
    }
    // Each call powers the module on again, so it reflects the CPUID sets of that moment. The raw
    // 40 bytes come back as a string, and tests pick fields by their offset.
    static std::string Config() {
        EXPECT_TRUE(PowerOnModule("MonPT"));
        return std::string(static_cast<char*>(SharedArea_GetPerVM("monPTConfig", 40)), 40);
    }
};

TEST_F(MonPT, TellsWhatHostAndGuestHave) {
    host = {{{7, 0, {0, 1u << 25, 0, 0}},
             {0x14, 0, {1, 0b0101, 0x80000001, 0}},
             {0x14, 1, {0x02490002, 0x003f1fff, 0, 0}}},
            CPUID_VENDOR_INTEL};
    guest = {};
    // 5,000,000 is 0x4c4b40, stored with the low byte first. It is the default of the timeout.
    const char timeout[] = "\x40\x4b\x4c\0\0\0\0\0";
    const std::string noOptions(16, '\0');
    EXPECT_EQ(Config().substr(24), std::string(timeout, 8) + std::string(8, '\0'));
    // EBX 0b0101 sets the first and fifth bytes, CR3 and IP filtering. Bits 0 and 31 of ECX set
    // the sixth byte and the one at offset 14.
    EXPECT_EQ(Config().substr(0, 17),
              std::string("\1\1\0\0\1\1\0\0\x49\x02\xff\x1f\x3f\0\1\2\0", 17));
    const auto move = [](CheckpointState* state) {
        MonPT_CheckpointGuestPT(state, 1);
        return true;
    };
    TestCheckpoint checkpoint;
    checkpoint.Save(move);
    // The host has trace here but the guest has not, and the guest decides.
    EXPECT_EQ(checkpoint.Count(), 0u);

    // The next power-on writes none of the host's fields, so the area must start afresh for them
    // to read as zero.
    fakeSharedArea::PowerOn(2);
    guest = {{{7, 0, {0, 1u << 25, 0, 0}}}, CPUID_VENDOR_INTEL};
    host = {};
    EXPECT_EQ(Config().substr(0, 17), std::string(16, '\0') + '\1');
    EXPECT_EQ(Config().substr(32, 2), "\1\1");
    // Index 12 is the last of 13 registers, 104 bytes in all, so it must turn up under the last
    // name, ptAddr3B.
    static_cast<uint64_t*>(SharedArea_GetPerVCPU(1, "guestPT", 104))[12] = 5;
    checkpoint.Save(move);
    ASSERT_EQ(checkpoint.Count(), 13u);
    EXPECT_EQ(checkpoint.Get<uint64_t>({"ptCtl", 1}), 0u);
    EXPECT_EQ(checkpoint.Get<uint64_t>({"ptAddr3B", 1}), 5u);
}

TEST_F(MonPT, SimulatesExecuteControlWhereTheHostHasNone) {
    host = {{{1, 0, {0, 0, 1u << 5, 0}}}, CPUID_VENDOR_INTEL};
    secondaryControls = 0;
    EXPECT_FALSE(WinVBS_SimMBXPermitted());
    Configure("windows.vbs.enabled = \"TRUE\"\nvhv.enable = \"TRUE\"\n");
    EXPECT_TRUE(WinVBS_SimMBXPermitted());
    EXPECT_TRUE(WinVBS_SimMBXEnabled());
    // Bit 54 is bit 22 of the upper half. Once the host reports it, the simulation is no longer
    // enabled, though the configuration is unchanged.
    secondaryControls = uint64_t{1} << 54;
    EXPECT_FALSE(WinVBS_SimMBXEnabled());
    host = {};
    EXPECT_FALSE(WinVBS_SimMBXPermitted());
}

}  // namespace
