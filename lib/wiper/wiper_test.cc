/*
 * Checks the reading of mount lines on hand-written rows, then runs a real wipe on a small tmpfs.
 * The wipe test goes from finding the partition through repeated steps to comparing the free space
 * before and after.
 */
#include "lib/wiper/wiper.h"

#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/statfs.h>

#include "lib/misc/testing/testDirectory.h"

namespace {

TEST(Wiper, ClassifiesMounts) {
    const struct {
        WiperMount mount;
        WiperType type;
        const char* message;
    } kCases[] = {
        {{"server:/home", "/home", "nfs", "rw"}, WiperType::NotWipable, "Remote filesystem."},
        {{"x", "/x", "strangefs", "rw"},
         WiperType::NotWipable,
         "Unknown filesystem. Contact Zorvan."},
        {{"/no/such/disk", "/x", "ext4", "rw"}, WiperType::NotWipable, "Unknown device."},
        {{"/dev/null", "/x", "ext4", "rw"}, WiperType::NotWipable, "Not a block device."},
        {{"pool", "/tmp", "zfs", "rw"}, WiperType::ZFS, ""},
    };
    // Rows stop at different stages: "nfs" and "strangefs" at the type, the ext4 rows at the
    // device. ZFS passes though "pool" is no device path.
    for (const auto& row : kCases) {
        const WiperPartition found = WiperPartitionClassify(row.mount, WiperCheck::Writability);
        EXPECT_EQ(found.type, row.type) << row.mount.fileSystem;
        EXPECT_EQ(found.message, row.message);
    }
    // The same mount fails above under Writability; TypeOnly doesn't look at the device, so the
    // missing disk doesn't matter.
    EXPECT_EQ(
        WiperPartitionClassify({"/no/such/disk", "/x", "ext4", "rw"}, WiperCheck::TypeOnly).type,
        WiperType::Ext4);
}

TEST(Wiper, FillsAndFreesAFileSystem) {
    const TestDirectory directory;
    if (mount("none", directory.Path().c_str(), "tmpfs", 0, "size=24m") != 0) {
        GTEST_SKIP() << "this needs to mount a file system";
    }
    const auto partition = Wiper_SinglePartitionOpen(directory.Path() + "/", WiperCheck::TypeOnly);
    ASSERT_TRUE(partition);
    EXPECT_EQ(partition->mountPoint, directory.Path());

    WiperSpace before, after;
    EXPECT_EQ(Wiper_GetSpace(directory.Path(), &before), "");
    EXPECT_EQ(before.totalBytes, 24u << 20);
    int percent = 0, last = 0, steps = 0;
    auto wipe = Wiper_Start(*partition);
    // At up to 2 MiB a step, 24 MiB takes about a dozen steps; the bound of 100 ends a wipe that
    // stands still.
    for (; percent < 100 && steps < 100; steps++) {
        last = percent;
        ASSERT_EQ(Wiper_Next(wipe.get(), &percent), "");
        EXPECT_GE(percent, last);
    }
    EXPECT_EQ(percent, 100);
    // `last` is the percentage before the final step, so this catches a jump to 100 from early on.
    EXPECT_GT(last, 70);
    EXPECT_EQ(Wiper_GetSpace(directory.Path(), &after), "");
    EXPECT_EQ(after.freeBytes, before.freeBytes);
    EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
    // Unmounted before `directory` goes out of scope, as a mount point can't be removed.
    umount2(directory.Path().c_str(), MNT_DETACH);
    EXPECT_NE(Wiper_GetSpace("/no/such/path", &after), "");
}

}  // namespace
