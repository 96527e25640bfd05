// Debian's kernel on a child disk, in a process that is killed.
#include <gtest/gtest.h>
#include <signal.h>

#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/testing/testDisks.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

constexpr uint64_t kSectors = 8192;

class LinuxChildDisk : public DiskTest {
  protected:
    std::string SumOf(const std::string& name) {
        std::string bytes(kSectors * DISKLIB_SECTOR_SIZE, '\0');
        EXPECT_EQ(
            DiskLib_Read(Open(name, kReadOnly | OPEN_REPAIR).get(), 0, kSectors, bytes.data()),
            DISKLIB_SUCCESS);
        WriteFile("raw", bytes);
        return Shell("md5sum <raw");
    }
};

TEST_F(LinuxChildDisk, KeepsWhatTheGuestHasSyncedAndSparesItsParent) {
    SKIP_WITHOUT_LINUX();
    DiskImage image;
    Create("base.vuvu", DiskLibSplitSparse{.splitSize = kSectors / 4}, kSectors);
    Scribble("base.vuvu", &image, 1, 100);
    CreateChild("base.vuvu", "child.vuvu");
    const std::string baseSum = SumOf("base.vuvu");

    LinuxGuest guest(LinuxGuest::kOnAHCI + "numvcpus = 2\nsata0:1.present = TRUE\n" +
                     "sata0:1.fileName = " + Path("child.vuvu") + "\n");
    ASSERT_TRUE(guest.Boot());
    guest.Run("ln -s " + LinuxGuest::DiskOf(4) + " /tmp/d");
    EXPECT_EQ(baseSum, guest.Run("tee /tmp/copy </tmp/d | md5sum"));
    // Data and zeros side by side, in pieces that share grains and fill none.
    guest.Run(
        "head -c 20480 /dev/urandom >/tmp/new; for i in $(seq 3 83 4000); do "
        "f=/tmp/new; [ $((i % 3)) = 0 ] && f=/dev/zero; "
        "dd if=$f of=/tmp/copy seek=$i count=40 conv=notrunc; "
        "dd if=$f of=/tmp/d seek=$i count=40 conv=notrunc,fsync oflag=direct & done; wait");
    const std::string newSum = guest.Run("md5sum </tmp/copy");
    EXPECT_NE(baseSum, newSum);
    kill(guest.Pid(), SIGKILL);
    ASSERT_EQ(-SIGKILL, guest.Wait());

    EXPECT_EQ(baseSum, SumOf("base.vuvu"));
    EXPECT_EQ(newSum, SumOf("child.vuvu"));
    EXPECT_EQ(DiskLib_Combine(Open("child.vuvu", kReadWrite | OPEN_FIRST_PARENT_RW).get(), 0, 2),
              DISKLIB_SUCCESS);
    EXPECT_EQ(newSum, SumOf("base.vuvu"));
}

}  // namespace
