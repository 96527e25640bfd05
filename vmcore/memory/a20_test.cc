#include "vmcore/memory/a20.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/monitorAction.h"
#include "vmcore/testing/fakeSharedArea.h"

namespace {

int told;

}  // namespace

void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) { told += msg.kindWord == 0x8003; }

namespace {

TEST(A20, TheMonitorHearsOfChangesOnly) {
    VM vm;
    theCurrentVM = &vm;
    ASSERT_TRUE(PowerOnModule("A20"));
    auto* lines = static_cast<uint8_t*>(SharedArea_GetPerVM("a20Lines", 2));
    Device* device = Device_Lookup("A20");
    ASSERT_NE(device, nullptr);

    A20_SetGate(1);
    device->ops->reset(device);
    EXPECT_EQ(told, 0);
    lines[1] = 1;  // the monitor's fast gate
    device->ops->reset(device);
    EXPECT_EQ(lines[1], 0);
    EXPECT_EQ(told, 1);
    A20_SetGate(0);
    EXPECT_EQ(A20_GetGate(), 0);
    EXPECT_EQ(told, 2);

    TestCheckpoint checkpoint;
    EXPECT_EQ(checkpoint.Save("A20"), CHECKPOINT_DONE);
    EXPECT_FALSE(TestCheckpoint::SaveNeeded("A20"));
    EXPECT_EQ(checkpoint.Count(), 2u);
    EXPECT_EQ(checkpoint.Get<uint8_t>("gate") + checkpoint.Get<uint8_t>("fast"), 0);
    checkpoint.Set("gate", uint8_t{1});
    checkpoint.Restore("A20");
    EXPECT_EQ(A20_GetGate(), 1);
    EXPECT_TRUE(TestCheckpoint::SaveNeeded("A20"));

    DevicesPowerOffAll();
    theCurrentVM = nullptr;
}

}  // namespace
