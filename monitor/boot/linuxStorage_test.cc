// Debian's kernel with its stock drivers on each storage controller.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <string>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

using testing::StartsWith;

struct Controller {
    const char* name;
    std::string settings;  // with a second disk "data.vuvu", and perhaps "disc.iso"
    std::string dataDisk;  // how the guest's name for it begins
    bool hasDisc;
};

std::string Attach(const std::string& unit, const std::string& file) {
    const std::string adapter = unit.substr(0, unit.find(':'));
    return (unit.ends_with(":0") ? adapter + ".present = TRUE\n" : "") + unit +
           ".present = TRUE\n" + unit + ".fileName = " + file + "\n" +
           (file.ends_with(".iso") ? unit + ".deviceType = cdrom-image\n" : "");
}
std::string AttachDisks(const std::string& adapter) {
    return Attach(adapter + ":0", LinuxGuest::kDisk) + Attach(adapter + ":1", "data.vuvu");
}

const Controller kControllers[] = {
    {"AHCI", AttachDisks("sata0") + Attach("sata0:2", "disc.iso"), "sd", true},
    {"IDE", AttachDisks("ide0") + Attach("ide1:0", "disc.iso"), "sd", true},
    {"NVMe", AttachDisks("nvme0"), "nv", false},
    {"LSILogic",
     AttachDisks("scsi0") + Attach("scsi0:2", "disc.iso") + "scsi0.virtualDev = lsilogic\n", "sd",
     true},
    {"LSISAS", AttachDisks("scsi0") + "scsi0.virtualDev = lsisas1068\n", "sd", false},
    // The BIOS can't boot from this one.
    {"BusLogic",
     LinuxGuest::kOnAHCI + Attach("scsi0:0", "data.vuvu") + Attach("scsi0:2", "disc.iso") +
         "scsi0.allow64bitBuslogic = TRUE\n",
     "sd", true},
};

// Makes a file of random bytes, and returns what md5sum says of them.
std::string MakeImage(const std::string& path, int sizeMB) {
    return RunOnHost("head -c " + std::to_string(sizeMB) + "M /dev/urandom | tee " + path +
                     " | md5sum")
        .value_or("");
}

class LinuxStorage : public testing::TestWithParam<Controller> {};

TEST_P(LinuxStorage, BootsAndKeepsDataAcrossASuspend) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(GetParam().settings + "numvcpus = 2\nsignal.suspendOnHUP = TRUE\n");
    const std::string dataSum = MakeImage(guest.Path("data"), 8);
    const std::string discSum = MakeImage(guest.Path("disc.iso"), 2);
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 8, guest.Path("data")));
    ASSERT_TRUE(guest.Boot());
    // Disks of one kind get their names in the order in which they answer.
    std::string name = guest.Run("grep -lx 16384 /sys/block/*/size | cut -d/ -f4");
    ASSERT_THAT(name, StartsWith(GetParam().dataDisk));
    name.pop_back();
    const std::string disk = "/dev/" + name;
    EXPECT_EQ(dataSum, guest.Run("md5sum <" + disk));
    if (GetParam().hasDisc) {
        EXPECT_EQ(discSum, guest.Run("md5sum </dev/sr0"));
    }

    EXPECT_EQ("write back\n", guest.Run("cat /sys/block/" + name + "/queue/write_cache"));

    // Eight writers at once, which are busy while the machine is suspended.
    const std::string newSum = guest.Run("head -c 8388608 /dev/urandom | tee /tmp/new | md5sum");
    guest.Run("for i in $(seq 0 16 112); do { while dd if=/tmp/new of=" + disk +
              " bs=64k count=16 skip=$i seek=$i oflag=direct conv=fsync && [ ! -e /tmp/stop ]; "
              "do :; done; touch /tmp/done$i; } >/dev/null 2>&1 & done; sleep 2");
    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    guest.Run(
        "sleep 1; touch /tmp/stop; until [ $(ls /tmp | grep -c done) = 8 ]; do sleep 1; done");
    EXPECT_EQ(newSum, guest.Run("echo 3 >/proc/sys/vm/drop_caches; md5sum <" + disk));
    // The kernel has sent flushes.
    guest.Run("set -- $(cat /sys/block/" + name + "/stat); [ ${16} -gt 0 ]");
    if (GetParam().hasDisc) {
        EXPECT_EQ(discSum, guest.Run("md5sum </dev/sr0"));
    }
    guest.ExpectCleanLog();
    guest.PowerOff();
}

INSTANTIATE_TEST_SUITE_P(, LinuxStorage, testing::ValuesIn(kControllers),
                         [](const auto& test) { return test.param.name; });

TEST(LinuxFloppy, IsReadAndWritten) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI +
                     "floppy0.present = TRUE\nfloppy0.fileType = file\nfloppy0.fileName = a.img\n");
    const std::string image = guest.Path("a.img");
    const auto sum = RunOnHost("head -c 1440K /dev/urandom | tee " + image + " | md5sum");
    ASSERT_TRUE(guest.Boot());
    guest.Run("modprobe floppy; for i in 1 2 3 4 5; do [ -e /dev/fd0 ] || sleep 1; done");
    EXPECT_EQ(sum, guest.Run("md5sum </dev/fd0"));
    guest.Run("dd if=/bin/busybox of=/dev/fd0 bs=1k count=100 seek=7 conv=fsync");
    const std::string written = guest.Run("head -c 102400 /bin/busybox | md5sum");
    EXPECT_EQ(written, RunOnHost("tail -c +7169 " + image + " | head -c 100K | md5sum"));
    guest.ExpectCleanLog();
}

}  // namespace
