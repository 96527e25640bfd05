// Debian's kernel with its stock drivers on each storage controller.
#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "devices/firmware/backdoor.h"
#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/diskLib.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

using testing::HasSubstr;
using testing::Matcher;
using testing::Not;
using testing::Optional;
using testing::StartsWith;

// A way to attach the disks, with what the guest should then find.
struct Controller {
    const char* name;
    std::string settings;  // with a second disk "data.vuvu", and perhaps "disc.iso"
    std::string dataDisk;  // how the guest's name for it begins
    bool hasDisc;
};

// Turns a unit and a file into settings. "ide1:0" with "disc.iso" gives ide1.present,
// ide1:0.present, the file name and the type cdrom-image. The adapter is switched on only with its
// unit 0, so for a unit like "scsi0:2" on its own, something else must do that.
std::string Attach(const std::string& unit, const std::string& file) {
    const std::string adapter = unit.substr(0, unit.find(':'));
    return (unit.ends_with(":0") ? adapter + ".present = TRUE\n" : "") + unit +
           ".present = TRUE\n" + unit + ".fileName = " + file + "\n" +
           (file.ends_with(".iso") ? unit + ".deviceType = cdrom-image\n" : "");
}
// The boot disk is unit 0, which also brings the adapter, and the data disk is unit 1.
std::string AttachDisks(const std::string& adapter) {
    return Attach(adapter + ":0", LinuxGuest::kDisk) + Attach(adapter + ":1", "data.vuvu");
}

// hasDisc must agree with the settings, as the test reads /dev/sr0 only where it is true.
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

// "drive eject /dev/sr0", and "drive ide1:0 1", which has the process connect a device as the
// guest's tools do.
constexpr char kDriveProgram[] = R"(
#include <fcntl.h>
#include <linux/cdrom.h>
#include <string.h>
#include <sys/io.h>
#include <sys/ioctl.h>
static unsigned Call(unsigned command, unsigned *argument) {
    unsigned result = MAGIC;
    __asm__ volatile("inl %%dx, %%eax"
                     : "+a"(result), "+b"(*argument) : "c"(command), "d"(0x5658) : "memory");
    return result;
}
int main(int count, char **arguments) {
    if (count != 3) return 1;
    if (strcmp(arguments[1], "eject") == 0)
        return ioctl(open(arguments[2], O_RDONLY | O_NONBLOCK), CDROMEJECT) != 0;
    if (iopl(3) != 0) return 2;
    for (unsigned index = 0; index < 52; index++) {
        char name[32];
        for (unsigned offset = 0; offset < sizeof name; offset += 4) {
            unsigned argument = index << 16 | offset;
            if (Call(11, &argument) != 1) return 3;
            memcpy(name + offset, &argument, 4);
        }
        if (strcmp(name, arguments[1]) == 0) {
            unsigned argument = index | (arguments[2][0] == '1') << 31;
            return Call(12, &argument) != 1;
        }
    }
    return 4;
}
)";

// Makes a file of random bytes, and returns what md5sum says of them.
std::string MakeImage(const std::string& path, int sizeMB) {
    return RunOnHost("head -c " + std::to_string(sizeMB) + "M /dev/urandom | tee " + path +
                     " | md5sum")
        .value_or("");
}

class LinuxStorage : public testing::TestWithParam<Controller> {};

// Checks reading, writing and flushing through one controller, with a suspend while writes are in
// flight.
TEST_P(LinuxStorage, BootsAndKeepsDataAcrossASuspend) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(GetParam().settings + "numvcpus = 2\nsignal.suspendOnHUP = TRUE\n");
    const std::string dataSum = MakeImage(guest.Path("data"), 8);
    const std::string discSum = MakeImage(guest.Path("disc.iso"), 2);
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 8, guest.Path("data")));
    ASSERT_TRUE(guest.Boot());
    // The disk is found by its size. Its name shows whether the expected kind of driver has it.
    // The newline at the end of the output has to go before the name can be part of a path.
    std::string name = guest.Run("basename " + LinuxGuest::DiskOf(8));
    ASSERT_THAT(name, StartsWith(GetParam().dataDisk));
    name.pop_back();
    const std::string disk = "/dev/" + name;
    EXPECT_EQ(dataSum, guest.Run("md5sum <" + disk));
    if (GetParam().hasDisc) {
        EXPECT_EQ(discSum, guest.Run("md5sum </dev/sr0"));
    }

    // The guest must see a write cache, or its kernel would have no reason to send the flushes
    // that are counted further down.
    EXPECT_EQ("write back\n", guest.Run("cat /sys/block/" + name + "/queue/write_cache"));

    // Eight writers at once, which are busy while the machine is suspended.
    const std::string newSum = guest.Run("head -c 8388608 /dev/urandom | tee /tmp/new | md5sum");
    // Each writer puts its own MiB of /tmp/new at the same place on the disk, again and again.
    // Since dd comes first in the loop's condition, each writes at least once, and all of them
    // together cover the 8 MB. conv=fsync adds a flush to each pass.
    guest.Run("for i in $(seq 0 16 112); do { while dd if=/tmp/new of=" + disk +
              " bs=64k count=16 skip=$i seek=$i oflag=direct conv=fsync && [ ! -e /tmp/stop ]; "
              "do :; done; touch /tmp/done$i; } >/dev/null 2>&1 & done; sleep 2");
    // The settings turn this signal into a suspend. The start after it resumes the guest with its
    // writers.
    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    guest.Run(
        "sleep 1; touch /tmp/stop; until [ $(ls /tmp | grep -c done) = 8 ]; do sleep 1; done");
    // With the caches dropped, the sum is of what the disk holds, not of what the guest remembers.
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

// Resets controllers and puts devices to sleep under load. Requests that were in flight must be
// done in the end, though the drivers saw them interrupted.
TEST(LinuxReset, LosesNothingThatIsInFlight) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI + Attach("sata0:1", "sata.vuvu") +
                     Attach("nvme0:0", "nvme.vuvu") + "numvcpus = 2\n");
    // The sizes differ by one MB only to let the guest tell the disks apart, since it looks for
    // them by size.
    ASSERT_TRUE(guest.MakeDisk("sata.vuvu", 8) && guest.MakeDisk("nvme.vuvu", 9));
    ASSERT_TRUE(guest.Boot());
    guest.Run("ln -s " + LinuxGuest::DiskOf(8) + " /tmp/sata; ln -s " + LinuxGuest::DiskOf(9) +
              " /tmp/nvme");
    const std::string sum = guest.Run("head -c 8388608 /dev/urandom | tee /tmp/new | md5sum");
    // Eight writers for each of the two disks, 16 in all, each with its own MiB. The done files
    // carry the name of the disk so that they don't coincide.
    guest.Run(
        "for disk in sata nvme; do for i in $(seq 0 16 112); do { while dd if=/tmp/new "
        "of=/tmp/$disk bs=64k count=16 skip=$i seek=$i oflag=direct && [ ! -e /tmp/stop ]; do :; "
        "done; touch /tmp/done$disk$i; } >/dev/null 2>&1 & done; done; sleep 1");
    // The writers are kept running across all five resets, with a second between them for new
    // requests to build up.
    guest.Run(
        "for i in 1 2 3 4 5; do echo 1 >/sys/class/nvme/nvme0/reset_controller; sleep 1; done");
    // Every device goes to sleep for five seconds.
    guest.Run("echo devices >/sys/power/pm_test; echo mem >/sys/power/state");
    // The last passes are over when all 16 done files are there. Only then is the content of the
    // disks settled.
    guest.Run(
        "sleep 1; touch /tmp/stop; until [ $(ls /tmp | grep -c done) = 16 ]; do sleep 1; done");
    for (const std::string disk : {"/tmp/sata", "/tmp/nvme"}) {
        // The NVMe disk has a ninth MB that nobody writes, so only the first 8388608 bytes, 8 MiB,
        // are compared.
        EXPECT_EQ(sum, guest.Run("echo 3 >/proc/sys/vm/drop_caches; head -c 8388608 " + disk +
                                 " | md5sum"))
            << disk;
    }
    guest.PowerOff();
}

// Creates disks with physical sectors of 4096 bytes and logical ones of 4096 or 512, and checks
// that each controller tells the guest these sizes and moves data correctly with them.
TEST(LinuxSectors, AreOfTheDisksSize) {
    SKIP_WITHOUT_LINUX();
    const struct {
        const char *unit, *settings;
        uint32_t logical;
    } disks[] = {
        {"sata0:1", "", 4096},
        {"sata0:2", "", 512},
        {"nvme0:0", "", 4096},
        {"ide0:0", "", 4096},
        {"scsi0:0", "scsi0.virtualDev = lsisas1068\n", 4096},
    };
    std::string settings = LinuxGuest::kOnAHCI;
    for (const auto& disk : disks) {
        // A disk's file is named by its place in the table, "0.vuvu" to "4.vuvu". The loop that
        // creates the files derives the same names.
        settings += Attach(disk.unit, std::to_string(&disk - disks) + ".vuvu") + disk.settings;
    }
    LinuxGuest guest(settings);
    ASSERT_TRUE(DiskLib_Init());
    for (const auto& disk : disks) {
        // The capacity counts units of 512 bytes even for disks with larger sectors: 16384 of them
        // are 8 MiB. Linux counts the same way in /sys/block, which is why one number finds all
        // five.
        EXPECT_EQ(DiskLib_Create({.path = guest.Path(std::to_string(&disk - disks) + ".vuvu"),
                                  .capacity = 16384,
                                  .layout = DiskLibMonolithicSparse{},
                                  .logicalSectorSize = disk.logical,
                                  .physicalSectorSize = 4096}),
                  DISKLIB_SUCCESS);
    }
    DiskLib_Exit();
    ASSERT_TRUE(guest.Boot());
    guest.Run("until [ $(grep -lx 16384 /sys/block/*/size | wc -l) = 5 ]; do sleep 0.1; done");
    // Fills each disk and compares it with the source, so "good" appears only if all 8 MiB came
    // back. The order of the devices doesn't matter: sort -r compares text, which puts "512"
    // before "4096".
    EXPECT_EQ(guest.Run("head -c 8388608 /dev/urandom >/tmp/new; "
                        "for disk in $(grep -lx 16384 /sys/block/*/size | cut -d/ -f4); do "
                        "dd if=/tmp/new of=/dev/$disk bs=1M oflag=direct 2>/dev/null; "
                        "cd /sys/block/$disk/queue; echo $(cat logical_block_size "
                        "physical_block_size) $(cmp /tmp/new /dev/$disk && echo good); done | "
                        "sort -r"),
              "512 4096 good\n4096 4096 good\n4096 4096 good\n4096 4096 good\n4096 4096 good\n");
    guest.PowerOff();
}

// The disc is in the drive that the settings name, a CD-ROM drive of each kind.
class LinuxDisc : public testing::TestWithParam<std::pair<const char*, std::string>> {};

// Takes a disc out by the guest's own eject and by a request like that of the guest's tools. The
// discs have 2, 3 and 1 MB, so that a kernel that kept an old size would also get a wrong sum.
TEST_P(LinuxDisc, IsEjectedAndChanged) {
    SKIP_WITHOUT_LINUX();
    const auto& [drive, settings] = GetParam();
    // The data disk has no file system. It only carries the helper program into the guest. The
    // last setting allows a guest to connect and disconnect devices.
    LinuxGuest guest(LinuxGuest::kOnAHCI + Attach("sata0:1", "data.vuvu") +
                     Attach(drive, "disc.iso") + settings +
                     "isolation.device.connectable.disable = FALSE\n");
    const std::string firstSum = MakeImage(guest.Path("disc.iso"), 2);
    // The quotes around END keep the shell from changing the program's text. Static linking makes
    // it independent of the guest's libraries. The zeros that fill it up to 2 MB, the size of the
    // disk, don't matter to an executable.
    ASSERT_TRUE(RunOnHost("cd " + guest.Path("") + " && cat > drive.c <<'END'\n" + kDriveProgram +
                          "\nEND\ngcc -Os -static -DMAGIC=" + std::to_string(kBackdoorMagic) +
                          " drive.c -o drive && truncate -s 2M drive"));
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 2, guest.Path("drive")));
    ASSERT_TRUE(guest.Boot());
    guest.Run("cat " + LinuxGuest::DiskOf(2) + " >/tmp/drive; chmod +x /tmp/drive");
    EXPECT_EQ(firstSum, guest.Run("md5sum </dev/sr0"));

    // While a guest has the disc open, it can't be taken away.
    guest.Run("exec 3</dev/sr0; ! /tmp/drive eject /dev/sr0; exec 3<&-");
    // The refused eject must leave the disc readable, also from the drive rather than from the
    // cache.
    EXPECT_EQ(firstSum, guest.Run("echo 3 >/proc/sys/vm/drop_caches; md5sum </dev/sr0"));
    // After the eject, a read of even one byte has to fail.
    guest.Run("/tmp/drive eject /dev/sr0; sleep 1; ! head -c 1 /dev/sr0 2>/dev/null");

    // The user puts another disc in, and then exchanges it without asking the guest.
    const std::string connect = std::string("/tmp/drive ") + drive + " ";
    // The kernel needs a moment to notice a disc, so this tries up to 20 times, half a second
    // apart. md5sum runs even if no try succeeds, and a missing disc shows as a wrong sum.
    const std::string awaitDisc =
        "for i in $(seq 20); do head -c 1 /dev/sr0 >/dev/null 2>&1 && "
        "break; sleep 0.5; done; md5sum </dev/sr0";
    const std::string secondSum = MakeImage(guest.Path("disc.iso"), 3);
    // The helper searches the process's list of devices for the drive's label and sends its index
    // back, with bit 31 set to connect it and clear to disconnect it.
    EXPECT_EQ(secondSum, guest.Run(connect + "1 && " + awaitDisc));
    const std::string thirdSum = MakeImage(guest.Path("next.iso"), 1);
    // The image is replaced by a rename while the drive is connected. The process may still have
    // the old file open, whose bytes stay as they were until it opens the name again.
    ASSERT_TRUE(RunOnHost("mv " + guest.Path("next.iso") + " " + guest.Path("disc.iso")));
    // Disconnecting and connecting stand in for the user here. The guest hasn't ejected the disc,
    // and must still notice that there is another.
    EXPECT_EQ(thirdSum, guest.Run(connect + "0 && " + connect + "1 && " + awaitDisc));
    guest.PowerOff();
}

// The first four characters, such as "ide1" or "sata", name the variants. A whole label wouldn't
// do, as test names can't have a colon.
INSTANTIATE_TEST_SUITE_P(
    , LinuxDisc,
    testing::Values(std::pair("ide1:0", ""), std::pair("sata0:2", ""),
                    std::pair("scsi0:2", "scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\n")),
    [](const auto& test) { return std::string(test.param.first, 4); });

TEST(LinuxFloppy, IsReadAndWritten) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI +
                     "floppy0.present = TRUE\nfloppy0.fileType = file\nfloppy0.fileName = a.img\n");
    const std::string image = guest.Path("a.img");
    const auto sum = RunOnHost("head -c 1440K /dev/urandom | tee " + image + " | md5sum");
    ASSERT_TRUE(guest.Boot());
    guest.Run("modprobe floppy; for i in 1 2 3 4 5; do [ -e /dev/fd0 ] || sleep 1; done");
    EXPECT_EQ(sum, guest.Run("md5sum </dev/fd0"));
    // The 100 KB start at block 7, which is byte 7168. conv=fsync makes dd wait until they have
    // left the guest's cache, so that the host's image can be read right after.
    guest.Run("dd if=/bin/busybox of=/dev/fd0 bs=1k count=100 seek=7 conv=fsync");
    const std::string written = guest.Run("head -c 102400 /bin/busybox | md5sum");
    // tail counts bytes from one, so +7169 skips exactly 7168 of them.
    EXPECT_EQ(written, RunOnHost("tail -c +7169 " + image + " | head -c 100K | md5sum"));
    guest.ExpectCleanLog();
}

// The user is asked while the machine waits for the floppy disk.
TEST(LinuxFloppy, LosesNothingWhenTheHostIsFull) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI +
                     "floppy0.present = TRUE\nfloppy0.fileType = file\n"
                     "floppy0.fileName = small/a.img\n");
    const std::string small = guest.Path("small");
    // The file system has room for 256 KB only. The image of 1440 KB fits at first because
    // truncate makes it without any blocks, which the guest's writes then need.
    if (system(("mkdir " + small + " && mount -t tmpfs -o size=256k none " + small).c_str()) != 0) {
        GTEST_SKIP() << "needs the right to mount file systems";
    }
    // Holds no object. Its deleter unmounts the directory however the test ends. It is declared
    // after the guest and so runs before the guest is destroyed, with the image perhaps still
    // open, which is why the unmount is a lazy one.
    const std::shared_ptr<void> unmount(nullptr, [&](void*) { RunOnHost("umount -l " + small); });
    ASSERT_TRUE(RunOnHost("truncate -s 1440K " + small + "/a.img"));
    // With automatic answers off, the question about the full disk stays open until the client
    // replies below.
    ASSERT_TRUE(guest.StartProcess({"-s", "msg.autoAnswer=FALSE", "-x"}) && guest.Reconnect() &&
                guest.AwaitShell());
    // Without a client nobody would be asked.
    ASSERT_TRUE(RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/client.py " +
                          guest.Path("vm.qev") + " --watch Bootstrap >/dev/null 2>&1 &"));
    guest.Run("modprobe floppy; for i in 1 2 3 4 5; do [ -e /dev/fd0 ] || sleep 1; done");
    // Sent without waiting for it to end: the 600 KB don't fit into the 256, so dd hangs until the
    // question is answered, and the answer comes from this same thread.
    guest.Send("dd if=/bin/busybox of=/dev/fd0 bs=1k count=600 conv=fsync; echo status=$?\n");

    ASSERT_TRUE(guest.AskUntil("Bootstrap", "diskfull"));
    const std::string messages = guest.Ask("Bootstrap").value_or("");
    // Room is made before the reply. The write that is tried again would otherwise run into the
    // full disk once more.
    ASSERT_TRUE(RunOnHost("mount -o remount,size=4M " + small));
    // The last "seq: " belongs to the newest message. The number starts five characters after it,
    // and atoi stops at its end.
    const size_t number = messages.rfind("seq: ");
    ASSERT_NE(number, std::string::npos);
    EXPECT_TRUE(guest.Ask("Bootstrap.MessageReply choice=0 seq=" +
                          std::to_string(atoi(&messages[number + 5]))));
    // The guest mustn't learn of the trouble: dd ends with success, and the image holds all 614400
    // bytes, which are 600 blocks of 1024.
    EXPECT_TRUE(guest.Expect("status=0\n"));
    EXPECT_EQ(guest.Run("head -c 614400 /bin/busybox | md5sum"),
              RunOnHost("head -c 614400 " + small + "/a.img | md5sum"));
}

// The guest plays the host: its kernel has the drives that ours lacks.
TEST(LinuxHostDrives, ServeTheLibrariesOfOurDrives) {
    SKIP_WITHOUT_LINUX();
    const std::string program =
        std::filesystem::path(QEV_BINARY).parent_path() / "../tests/lib_cdromlib_realDrives_test";
    // The program comes from another target of the build, so it may be absent. Its path is derived
    // from that of the machine's binary.
    if (!std::filesystem::exists(program)) {
        GTEST_SKIP() << program << " isn't built";
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI + Attach("sata0:1", "data.vuvu") +
                     Attach("ide1:0", "disc.iso") +
                     "floppy0.present = TRUE\nfloppy0.fileType = file\nfloppy0.fileName = a.img\n");
    MakeImage(guest.Path("disc.iso"), 3);
    // Builds a file system with the test program and the libraries that ldd lists, following links
    // to the real files. So it brings all it needs to a guest that may have none of them.
    // Stripping keeps it within 80 MB.
    ASSERT_TRUE(RunOnHost("cd " + guest.Path("") +
                          " && truncate -s 1440K a.img && mkdir root && cp " + program +
                          " root/test && cp -L $(ldd root/test | grep -o '/[^ ]*') root/ && "
                          "strip root/* && truncate -s 80M fs && mkfs.ext4 -q -d root fs"));
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 80, guest.Path("fs")));
    ASSERT_TRUE(guest.Boot());
    // The program is started through the dynamic loader that came along, with the current
    // directory as its library path, so that none of the guest's own libraries are used.
    const std::string output = guest.Run(
        "modprobe floppy; for i in 1 2 3 4 5; do [ -e /dev/fd0 ] || sleep 1; done; "
        "mkdir /tmp/root; mount " +
        LinuxGuest::DiskOf(80) +
        " /tmp/root; "
        "cd /tmp/root; QEV_TEST_DRIVES=1 ./ld-linux-x86-64.so.2 --library-path . ./test 2>&1");
    // googletest doesn't count skipped tests as passed, so this also fails if the program runs but
    // skips a test for want of a drive.
    EXPECT_THAT(output, HasSubstr("[  PASSED  ] 2 tests"));
}

// ---- Hot plug ----------------------------------------------------------------------------------

class PluggableGuest : public LinuxGuest {
  public:
    using LinuxGuest::LinuxGuest;

    // What adds a disk of 20 MB to it.
    std::vector<std::string> AddDisk(const std::string& unit) {
        // New random bytes for each disk, so that one left over from an earlier case can't pass
        // for this one. The sum is kept for UseDisk, which must come after this.
        sum_ = MakeImage(Path("plugged"), kSizeMB);
        // The name is used again by each case, so the file of the case before has to go.
        EXPECT_TRUE(RunOnHost("rm -f " + Path("plugged.vuvu")));
        EXPECT_TRUE(MakeDisk("plugged.vuvu", kSizeMB, Path("plugged")));
        // The operations are returned and not run, so that a caller can put them in one batch with
        // others, such as those that add the adapter. The file must be set before the disk becomes
        // present.
        return {
            "Disk.SetBackingInfo deviceLabel=" + unit + " backingPathName=" + Path("plugged.vuvu"),
            "Disk.SetPresent present=true deviceLabel=" + unit};
    }
    // The guest finds the disk, reads it and writes it.
    void UseDisk() {
        // The disk is found by its size alone, so only one of 20 MB may be plugged in at a time.
        EXPECT_EQ(sum_, Run("md5sum <" + DiskOf(kSizeMB)));
        // Writes 100 blocks of 4096 bytes, 409600 in all, at block 200 and reads them back. Both
        // ways are direct, so the bytes come from the disk and not from the guest's cache.
        EXPECT_EQ(Run("head -c 409600 /bin/busybox | md5sum"),
                  Run("disk=" + DiskOf(kSizeMB) +
                      "; dd if=/bin/busybox of=$disk bs=4096 count=100 seek=200 oflag=direct "
                      "conv=fsync 2>/dev/null; dd if=$disk bs=4096 count=100 skip=200 iflag=direct "
                      "2>/dev/null | md5sum"));
    }
    void AwaitDiskGone() {
        Run("for i in $(seq 60); do grep -qx 40960 /sys/block/*/size || exit 0; sleep 1; done; "
            "exit 1");
    }

  private:
    // The number 40960 by which the guest looks for the disk depends on this: 20 MB in sectors of
    // 512 bytes.
    static constexpr int kSizeMB = 20;
    std::string sum_;
};

TEST(LinuxHotPlug, DisksComeAndGo) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    PluggableGuest guest(LinuxGuest::kOnAHCI +
                         "ahci.port.hotplug.enabled = TRUE\nnvme0.present = TRUE\n"
                         "scsi0.present = TRUE\nscsi0.virtualDev = lsisas1068\n"
                         "scsi1.present = TRUE\nscsi1.virtualDev = lsilogic\n");
    ASSERT_TRUE(guest.Boot());
    // The guest's part in each case. For the parallel bus it must scan for a new disk, and delete
    // the device itself after the removal, as nothing announces either. Elsewhere "true" does
    // nothing.
    const struct {
        std::string unit;
        const char* afterAdding;  // a parallel bus doesn't tell its host
        const char* afterRemoving;
    } cases[] = {
        {"sata0:3", "true", "true"},
        {"nvme0:1", "true", "true"},
        {"scsi0:2", "true", "true"},
        {"scsi1:2", "for host in /sys/class/scsi_host/*; do echo - - - >$host/scan; done",
         "echo 1 >/sys/block/$(grep -lx 40960 /sys/block/*/size | cut -d/ -f4)/device/delete"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.unit);
        guest.Plug(guest.AddDisk(c.unit));
        guest.Run(c.afterAdding);
        guest.UseDisk();
        guest.Plug({"Disk.SetPresent present=false deviceLabel=" + c.unit});
        guest.Run(c.afterRemoving);
        guest.AwaitDiskGone();
        // The machine too must have forgotten the unit, not only the guest.
        EXPECT_THAT(guest.Ask("Disk"), Optional(Not(HasSubstr(c.unit))));
    }
    guest.PowerOff();
}

// The guest's drivers let go of their controllers and look for their registers anew, while a client
// plugs disks. Debug builds end themselves when somebody takes locks in a wrong order.
TEST(LinuxHotPlug, DisksComeAndGoWhileDriversDo) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    // Linux boots from the IDE disk, so that its root doesn't depend on the controllers whose
    // disks and drivers come and go.
    LinuxGuest guest(Attach("ide0:0", LinuxGuest::kDisk) +
                     "numvcpus = 2\nahci.port.hotplug.enabled = TRUE\nsata0.present = TRUE\n"
                     "nvme0.present = TRUE\nscsi0.present = TRUE\n"
                     "scsi0.virtualDev = lsisas1068\n");
    const std::vector<std::string> units = {"sata0:1", "nvme0:1", "scsi0:1"};
    for (size_t i = 0; i < units.size(); i++) {
        ASSERT_TRUE(guest.MakeDisk(std::to_string(i) + ".vuvu", 20));
    }
    ASSERT_TRUE(guest.Boot());
    // "repeat" runs a function until /tmp/stop exists and then makes a file with the function's
    // name in it. One loop unloads and loads the nvme driver. The other removes each PCI device of
    // the NVMe class and has the bus scanned again. They run at the same time and may fail, which
    // is ignored.
    guest.Run(R"(
repeat() { while [ ! -e /tmp/stop ]; do "$@"; done >/dev/null 2>&1; touch /tmp/done$1; }
reload() { modprobe -r $1; modprobe $1; }
replug() {
    for device in /sys/bus/pci/devices/*; do
        [ $(cat $device/class) != 0x010802 ] ||
            { echo 1 >$device/remove; echo 1 >/sys/bus/pci/rescan; }
    done
}
repeat reload nvme & repeat replug &)");
    // All three disks come in one batch and go in another, twice, so that the second round meets
    // controllers that have been through it before.
    for (int round = 0; round < 2; round++) {
        std::vector<std::string> add, remove;
        for (size_t i = 0; i < units.size(); i++) {
            add.push_back("Disk.SetBackingInfo deviceLabel=" + units[i] +
                          " backingPathName=" + guest.Path(std::to_string(i) + ".vuvu"));
            add.push_back("Disk.SetPresent present=true deviceLabel=" + units[i]);
            remove.push_back("Disk.SetPresent present=false deviceLabel=" + units[i]);
        }
        guest.Plug(add);
        guest.Plug(remove);
    }
    // A loop looks at /tmp/stop only between two commands, so the test waits until both have
    // really ended.
    guest.Run(
        "touch /tmp/stop; until [ -e /tmp/donereload -a -e /tmp/donereplug ]; do sleep 1; done");
    guest.PowerOff();
}

TEST(LinuxHotPlug, AdaptersComeAndGo) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    PluggableGuest guest(LinuxGuest::kOnAHCI + "ahci.port.hotplug.enabled = TRUE\n");
    ASSERT_TRUE(guest.Boot());
    // 64-bit guests can't have this one. The machine goes on without.
    testing::TestPartResultArray refusals;
    {
        // Plug reports a refusal as a test failure, which is expected here. While the reporter
        // exists, failures of this thread go to the array instead of failing the test. The braces
        // end that before the array is checked, or failed checks would vanish in it too.
        const testing::ScopedFakeTestPartResultReporter reporter(&refusals);
        guest.Plug({"SCSI.SetType deviceLabel=scsi0 hbaType=SCSI_HBA_BUSLOGIC",
                    "SCSI.SetPresent deviceLabel=scsi0 present=true"});
    }
    // Has to be fatal, as asking for the first result of an empty array ends the program.
    ASSERT_GT(refusals.size(), 0);
    EXPECT_THAT(refusals.GetTestPartResult(0).message(), HasSubstr("Hot-add of 'scsi0' failed."));
    const struct {
        std::string module, adapter, driver;
        std::vector<std::string> settings;
    } cases[] = {
        {"SATA", "sata1", "ahci", {}},
        {"SCSI", "scsi0", "mptsas", {"SCSI.SetType deviceLabel=scsi0 hbaType=SCSI_HBA_LSISAS"}},
        {"NVME", "nvme0", "nvme", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.adapter);
        const std::string setPresent = c.module + ".SetPresent deviceLabel=" + c.adapter;
        // The order within the batch matters: first the type of the adapter, then the adapter,
        // then the disk on its unit 0.
        std::vector<std::string> operations = c.settings;
        operations.push_back(setPresent + " present=true");
        for (const std::string& operation : guest.AddDisk(c.adapter + ":0")) {
            operations.push_back(operation);
        }
        guest.Plug(operations);
        // The guest may not have had such a controller before, so its driver isn't necessarily
        // loaded.
        guest.Run("modprobe " + c.driver);
        guest.UseDisk();
        // Only the adapter is removed. Its disk must disappear with it, from the guest and from
        // the machine's lists.
        guest.Plug({setPresent + " present=false"});
        guest.AwaitDiskGone();
        for (const std::string& module : {c.module, std::string("Disk")}) {  // which goes with it
            EXPECT_THAT(guest.Ask(module), Optional(Not(HasSubstr(c.adapter))));
        }
    }
    guest.PowerOff();
}

// Shrinks one disk by way of a copy and one in place, while the guest reads and writes them. The
// file must get smaller without a byte changing for the guest.
TEST(LinuxHotPlug, DisksShrinkWhileTheyAreUsed) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    PluggableGuest guest(LinuxGuest::kOnAHCI + Attach("sata0:1", "copy.vuvu") +
                         Attach("sata0:2", "inPlace.vuvu") + "sata0:2.shrinkMode = inPlace\n");
    const struct {
        const char* file;
        const char* label;
        int megabytes;
    } disks[] = {{"copy.vuvu", "sata0:1", 40}, {"inPlace.vuvu", "sata0:2", 80}};
    for (const auto& disk : disks) {
        // Random bytes fill the disk's file first, so that there is something to give back once
        // the guest has zeroed most of it.
        MakeImage(guest.Path("data"), disk.megabytes);
        ASSERT_TRUE(guest.MakeDisk(disk.file, disk.megabytes, guest.Path("data")));
    }
    ASSERT_TRUE(guest.Boot());
    for (const auto& disk : disks) {
        SCOPED_TRACE(disk.file);
        const auto fileBytes = [&] { return std::filesystem::file_size(guest.Path(disk.file)); };
        guest.Run("ln -sf " + LinuxGuest::DiskOf(disk.megabytes) + " /tmp/disk");
        // Zeroes three quarters, which is 30 of 40 MB or 60 of 80. About a quarter is left to
        // keep, well below the half that the file may have after the shrink.
        guest.Run("dd if=/dev/zero of=/tmp/disk bs=1M count=" +
                  std::to_string(disk.megabytes * 3 / 4) + " conv=fsync");
        // tail counts from one, so this starts right after the first MiB, the part that the writer
        // changes all the time. The rest must have the same sum before and after.
        const std::string rest = "tail -c +1048577 /tmp/disk | md5sum";
        const std::string sum = guest.Run(rest);
        const uintmax_t before = fileBytes();
        // Meanwhile the guest reads all of it, and writes the first MiB over and over.
        guest.Run(
            "rm -f /tmp/stop /tmp/last; while [ ! -e /tmp/stop ]; do cat /tmp/disk >/dev/null; "
            "done "
            "& { n=0; while [ ! -e /tmp/stop ]; do n=$((n + 1)); yes $n | head -c 1048576 | dd "
            "of=/tmp/disk bs=64k iflag=fullblock conv=notrunc,fsync 2>/dev/null; done; echo $n "
            ">/tmp/last; } &");
        // Returns once the shrink is over, while both loops in the guest are still running.
        EXPECT_TRUE(guest.Ask(std::string("Disk.ShrinkDisk deviceLabel=") + disk.label));
        EXPECT_LT(fileBytes(), before / 2);
        // The writer notes the number of its last pass only after that pass is finished, so a
        // nonempty file means that the disk is at rest.
        guest.Run("touch /tmp/stop; while [ ! -s /tmp/last ]; do sleep 0.1; done");
        guest.Run("echo 3 >/proc/sys/vm/drop_caches");
        EXPECT_EQ(sum, guest.Run(rest));
        // Each pass fills the MiB with its own number, so the number alone is enough to make the
        // expected bytes again. A write lost during the shrink would leave those of an older pass.
        EXPECT_EQ(guest.Run("yes $(cat /tmp/last) | head -c 1048576 | md5sum"),
                  guest.Run("head -c 1048576 /tmp/disk | md5sum"));
    }
    guest.PowerOff();
}

// Loaded into the machine's process: a shrink writes its copy at 1 MB/s, so that it is still at
// work when another operation comes, however late that is.
constexpr char kSlowCopies[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>
#include <sys/uio.h>
#include <unistd.h>
static ssize_t Delay(int fd, ssize_t bytes) {
    char link[32], path[4096] = "";
    snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    if (bytes > 0 && readlink(link, path, sizeof path - 1) > 0 && strstr(path, "-dfgshkgrw-tmp"))
        usleep(bytes);
    return bytes;
}
#define SLOW(name, Buffer, Size)                                                                \
    ssize_t name(int fd, Buffer buffer, Size size, off_t offset) {                              \
        static ssize_t (*next)(int, Buffer, Size, off_t);                                       \
        if (next == NULL) next = (ssize_t(*)(int, Buffer, Size, off_t))dlsym(RTLD_NEXT, #name); \
        return Delay(fd, next(fd, buffer, size, offset));                                       \
    }
SLOW(pwrite64, const void *, size_t)
SLOW(pwritev64, const struct iovec *, int)
)";

// In the middle of the copy one disk is unplugged. The other's goes on beside other operations, and
// ends with the snapshot that gives the disk a new link.
TEST(LinuxHotPlug, AShrinkGivesWayToOtherOperations) {
    SKIP_WITHOUT_LINUX();
    SKIP_WITHOUT_CLIENT_AND_PRELOAD();
    constexpr int kMegabytes = 200;
    PluggableGuest guest(LinuxGuest::kOnAHCI + "ahci.port.hotplug.enabled = TRUE\n" +
                         Attach("sata0:1", "data.vuvu") + Attach("sata0:2", "gone.vuvu"));
    MakeImage(guest.Path("data"), kMegabytes);
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", kMegabytes, guest.Path("data")));
    // Both disks get the same content, so one image on the host is enough.
    ASSERT_TRUE(RunOnHost("cp " + guest.Path("data.vuvu") + " " + guest.Path("gone.vuvu")));
    // The library must be in place before the process starts. It sleeps a microsecond for each
    // byte written to a copy, so 200 MB of random bytes would take over three minutes.
    ASSERT_TRUE(guest.Preload(kSlowCopies) && guest.Boot());
    // Runs an operation in the middle of a shrink. The shrink's request blocks until it is
    // answered, so it has a thread of its own. Afterwards its answer must match what is expected,
    // and its copy must be gone whether it succeeded or not.
    const auto interrupt = [&](const std::string& label, const std::string& file, auto operation,
                               const Matcher<std::string>& expected) {
        SCOPED_TRACE(file);
        std::optional<std::string> answer;
        std::thread shrink(
            [&] { answer = guest.Ask("Disk.ShrinkDisk deviceLabel=" + label + " 2>&1 || true"); });
        // The end of this name is also what the preloaded calls look for in a path. The two must
        // stay the same, or the copy would run at full speed.
        const std::string copy = guest.Path(file + "-dfgshkgrw-tmp");
        // The copy's file shows that the shrink is at work. The wait is limited to 3000 times 10
        // ms, half a minute.
        for (int i = 0; i < 3000 && !std::filesystem::exists(copy); i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        operation();
        shrink.join();
        EXPECT_THAT(answer, Optional(expected));
        EXPECT_FALSE(std::filesystem::exists(copy));
    };
    const auto fails = HasSubstr("Failed to complete a disk shrink operation");
    // The disk disappears under the shrink, which can't go on and has to report a failure.
    interrupt(
        "sata0:2", "gone.vuvu",
        [&] { guest.Plug({"Disk.SetPresent present=false deviceLabel=sata0:2"}); }, fails);
    // The batch and its settings are prepared before the shrink, so that only the step that fails
    // falls into the copy. The file none.vuvu doesn't exist.
    EXPECT_TRUE(guest.Ask("HotPlugManager.BeginBatch"));
    EXPECT_TRUE(guest.Ask("Disk.SetBackingInfo deviceLabel=sata0:3 backingPathName=none.vuvu"));
    interrupt(
        "sata0:1", "data.vuvu",
        [&] {
            EXPECT_THAT(guest.Ask("Disk.SetPresent deviceLabel=sata0:3 present=true 2>&1 || true"),
                        Optional(HasSubstr("cannot find the virtual disk")));
            // The failed hot-add and its clean-up must not have ended the shrink of another disk,
            // so its copy is still there.
            EXPECT_TRUE(std::filesystem::exists(guest.Path("data.vuvu-dfgshkgrw-tmp")));
            EXPECT_TRUE(guest.Ask("Disk.SetSharing deviceLabel=sata0:1"));
            // The snapshot ends the shrink early. Unlike the unplugged disk's, this request must
            // not be answered with a failure.
            EXPECT_TRUE(guest.Ask("Snapshot.Take displayName=during"));
        },
        Not(fails));
    // The disk that has gone is as large, and Linux takes a moment to let go of it.
    const std::string find = "grep -lx " + std::to_string(kMegabytes * 2048) + " /sys/block/*/size";
    // 200 MB are 409600 sectors of 512 bytes. Until the unplugged disk is gone, two devices have
    // that size and the search below would be ambiguous.
    guest.Run("until [ $(" + find + " | wc -l) = 1 ]; do sleep 0.1; done");
    const std::string disk = "/dev/$(" + find + " | cut -d/ -f4)";
    const std::string sum = " | head -c 20971520 | md5sum";
    // Compares the first 20 MiB with the host's original image, to see that the interrupted shrink
    // and the snapshot left the data as it was.
    EXPECT_EQ(guest.Run("cat " + disk + sum), RunOnHost("cat " + guest.Path("data") + sum));
    guest.PowerOff();
}

}  // namespace
