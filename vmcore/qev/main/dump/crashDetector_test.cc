#include "vmcore/qev/main/dump/crashDetector.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/zorad.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/userCalls.h"

namespace {
std::string published;
}

void CrashDetector_Put(bool crashed) { published += crashed ? '1' : '0'; }

namespace {

TEST(CrashDetector, PublishesCrashesOfTheRunningMachine) {
    VM vm;
    theCurrentVM = &vm;
    ASSERT_TRUE(PowerOnModule("CrashDetector"));
    CrashDetector_SetCrashed();
    vm.devices->ops->reset(vm.devices);
    EXPECT_EQ(published, "010");
    DevicesPowerOffAll();
    capturedLog.clear();
    CrashDetector_SetCrashed();
    EXPECT_EQ(published, "010");
    EXPECT_EQ(capturedLog, "VM powering off. Crash detected, but ignored.\n");
    theCurrentVM = nullptr;

    capturedLog.clear();
    UserCallBlock block = {};
    const uint64_t arguments[] = {0x40000100, 0xfeed};
    memcpy(block.arguments, arguments, sizeof arguments);
    UserCall_GetEntry(USERCALL_CRASH_MSR)->handler(&block);
    EXPECT_EQ(capturedLog, "WinBSOD: Synthetic MSR[0x40000100] 0xfeed\n");
}

}  // namespace
