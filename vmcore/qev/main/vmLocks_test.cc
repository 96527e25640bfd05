#include "vmcore/qev/main/vmLocks.h"

#include <gtest/gtest.h>

#include <thread>

#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/testing/fakeSharedArea.h"

extern "C" const ModulePowerOnEntry powerOnRow36;

namespace {

TEST(VMLocks, ExistWhileTheMachineIsOn) {
    for (int cycle = 0; cycle < 2; cycle++) {
        VM vm;
        theCurrentVM = &vm;
        EXPECT_FALSE(VMLocks_Ready());
        ASSERT_TRUE(powerOnRow36.powerOn());
        EXPECT_TRUE(VMLocks_Ready());
        EXPECT_EQ(MXUser_GetRecLockRank(vm.vmLock), 1000u);
        EXPECT_EQ(MXUser_GetRecLockRank(vm.defaultDeviceLock), 1101u);

        std::thread([&] {
            RecLockScope machine(vm.vmLock);
            RecLockScope device(vm.defaultDeviceLock);
        }).join();

        MXUser_AcquireRecLock(vm.vmLock);
        powerOnRow36.powerOff(nullptr);
        EXPECT_FALSE(VMLocks_Ready());
        EXPECT_EQ(vm.vmLock, nullptr);
        EXPECT_EQ(vm.defaultDeviceLock, nullptr);
        theCurrentVM = nullptr;
    }
}

}  // namespace
