/*
 * Powers a module on for a machine made just for this test and follows its crash flag through a
 * report, a device reset and a power-off. Afterwards it calls the handler for crash MSR writes
 * directly, without a monitor, and compares the log line.
 */
#include "vmcore/dump/crashDetector.h"

#include <gtest/gtest.h>

#include <cstring>

#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "qev/zorad/testing/moduleFields.h"
#include "vmcore/userCalls.h"
#include "zorad/modules/CrashDetector.h"

namespace {

bool IsCrashed() { return ModuleFields(_zoradvtable_CrashDetector).crashDetected; }

TEST(CrashDetector, PublishesCrashesOfTheRunningMachine) {
    VM vm;
    theCurrentVM = &vm;
    ASSERT_TRUE(PowerOnModule("CrashDetector"));
    EXPECT_FALSE(IsCrashed());
    CrashDetector_SetCrashed();
    EXPECT_TRUE(IsCrashed());
    vm.devices->ops->reset(vm.devices);
    EXPECT_FALSE(IsCrashed());
    DevicesPowerOffAll();
    // The log is compared as a whole below, so what the steps before have logged must go first.
    capturedLog.clear();
    CrashDetector_SetCrashed();
    EXPECT_FALSE(IsCrashed());
    EXPECT_EQ(capturedLog, "VM powering off. Crash detected, but ignored.\n");
    theCurrentVM = nullptr;

    capturedLog.clear();
    UserCallBlock block = {};
    // The MSR's number and the value written to it; the expected line shows both.
    const uint64_t arguments[] = {0x40000100, 0xfeed};
    memcpy(block.arguments, arguments, sizeof arguments);
    UserCall_GetEntry(USERCALL_CRASH_MSR)->handler(&block);
    EXPECT_EQ(capturedLog, "WinBSOD: Synthetic MSR[0x40000100] 0xfeed\n");
}

}  // namespace
