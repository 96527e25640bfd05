#include "vmcore/qev/main/memory/a20.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/monitorAction.h"
#include "vmcore/qev/main/testing/fakeSharedArea.h"

namespace {

int told;
bool restoring;
std::map<std::string, uint8_t> items;

}  // namespace

void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) { told += msg.kindWord == 0x8003; }
bool Checkpoint_Uint8(CheckpointState*, const char* name, int, int, uint8_t* value) {
    restoring ? * value = items[name] : items[name] = *value;
    return true;
}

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

    const CheckpointGroupOps& group = *device->checkpointOps;
    EXPECT_EQ(group.checkpoint(nullptr, nullptr), CHECKPOINT_DONE);
    EXPECT_FALSE(group.saveNeeded(nullptr));
    EXPECT_EQ(items, (std::map<std::string, uint8_t>{{"gate", 0}, {"fast", 0}}));
    items["gate"] = 1;
    restoring = true;
    group.checkpoint(nullptr, nullptr);
    EXPECT_EQ(A20_GetGate(), 1);
    EXPECT_TRUE(group.saveNeeded(nullptr));

    DevicesPowerOffAll();
    theCurrentVM = nullptr;
}

}  // namespace
