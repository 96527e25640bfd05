// A process that is killed while its guest writes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

TEST(LinuxCrash, WhatTheGuestHadFlushedOutlivesTheProcess) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI +
                     "sata0:1.present = TRUE\nsata0:1.fileName = data.vuvu\nnumvcpus = 2\n");
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 4096));
    const std::string findDisk = "d=" + LinuxGuest::DiskOf(4096) + "; ";
    ASSERT_TRUE(guest.Boot());
    const std::string sum = guest.Run("head -c 2097152 /dev/urandom | tee /kept | md5sum; sync");

    // Four writers allocate grains in tables of their own, and a fifth keeps the file system busy.
    guest.Send(findDisk +
               "for i in 1 2 3 4; do dd if=/dev/urandom of=$d bs=20k seek=${i}0000 oflag=direct & "
               "done; while :; do cp /kept /busy; sync; done & "
               "dd if=/kept of=$d bs=12k seek=1 oflag=direct conv=fsync; echo flu''shed\n");
    ASSERT_TRUE(guest.Expect("flushed\n"));
    kill(guest.Pid(), SIGKILL);
    ASSERT_EQ(-SIGKILL, guest.Wait());

    ASSERT_TRUE(guest.Boot());
    EXPECT_THAT(guest.Log(), testing::HasSubstr("Disk needs repair."));
    EXPECT_EQ(sum, guest.Run("md5sum </kept"));
    EXPECT_EQ(sum, guest.Run(findDisk + "dd if=$d bs=4k skip=3 count=512 2>/dev/null | md5sum"));
    guest.PowerOff();
}

}  // namespace
