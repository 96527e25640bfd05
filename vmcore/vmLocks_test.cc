/*
 * Powers the module "Mutex" on and off twice and checks that the machine's two locks exist just in
 * between, so a second power-on must work like the first.
 */
#include "vmcore/vmLocks.h"

#include <gtest/gtest.h>

#include <thread>

#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/testing/fakeSharedArea.h"

namespace {

TEST(VMLocks, ExistWhileTheMachineIsOn) {
    for (int cycle = 0; cycle < 2; cycle++) {
        VM vm;
        theCurrentVM = &vm;
        EXPECT_FALSE(VMLocks_Ready());
        ASSERT_TRUE(PowerOnModule("Mutex"));
        EXPECT_TRUE(VMLocks_Ready());
        EXPECT_EQ(MXUser_GetRecLockRank(vm.vmLock), 1000u);
        EXPECT_EQ(MXUser_GetRecLockRank(vm.defaultDeviceLock), 1101u);

        // Taking both locks on a second thread follows their ranks, 1000 before 1101.
        std::thread([&] {
            RecLockScope machine(vm.vmLock);
            RecLockScope device(vm.defaultDeviceLock);
        }).join();

        // The power-off runs while this thread holds the machine's lock.
        MXUser_AcquireRecLock(vm.vmLock);
        PowerOffModule("Mutex");
        EXPECT_FALSE(VMLocks_Ready());
        EXPECT_EQ(vm.vmLock, nullptr);
        EXPECT_EQ(vm.defaultDeviceLock, nullptr);
        theCurrentVM = nullptr;
    }
}

}  // namespace
