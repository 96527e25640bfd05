// Debian's kernel with a disk whose file doesn't answer for a while, as on a network that is down.
// It gives up on its requests and resets the port or the controller, with all of them in flight.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

// Loaded into the machine's process. While there is a file "stalled" beside data.vuvu, transfers of
// the latter don't return.
constexpr char kStallingCalls[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>
#include <sys/uio.h>
#include <unistd.h>
static void Await(int fd) {
    char link[32], path[4096] = "";
    snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    if (readlink(link, path, sizeof path - 1) <= 0) return;
    char *name = strrchr(path, '/');
    if (name == NULL || strcmp(name, "/data.vuvu") != 0) return;
    strcpy(name, "/stalled");
    while (access(path, F_OK) == 0) usleep(10000);
}
#define STALL(name, Buffer, Size)                                                 \
    ssize_t name(int fd, Buffer buffer, Size size, off_t offset) {                \
        static ssize_t (*next)(int, Buffer, Size, off_t);                         \
        if (next == NULL) next = (ssize_t(*)(int, Buffer, Size, off_t))dlsym(RTLD_NEXT, #name); \
        Await(fd);                                                                \
        return next(fd, buffer, size, offset);                                    \
    }
STALL(pread64, void *, size_t)
STALL(pwrite64, const void *, size_t)
STALL(preadv64, const struct iovec *, int)
STALL(pwritev64, const struct iovec *, int)
)";

// A storage controller to test: the name of the variant, the label of the unit that gets the slow
// disk, and the settings needed besides those of the disk itself.
struct Controller {
    const char* name;
    const char* unit;
    const char* settings;
};
constexpr Controller kControllers[] = {
    {"AHCI", "sata0:1", "ahci.port.hotplug.enabled = TRUE\n"},
    {"NVMe", "nvme0:0", "nvme0.present = TRUE\n"},
    {"LSISAS", "scsi0:0", "scsi0.present = TRUE\nscsi0.virtualDev = lsisas1068\n"},
};

class LinuxStalledDisk : public testing::TestWithParam<Controller> {};

// A stalled disk may hold up its readers, but neither the rest of the process nor, once it
// answers, the data. The first round lets the disk come back, the second unplugs it with requests
// in flight.
TEST_P(LinuxStalledDisk, HoldsUpOnlyThoseWhoUseIt) {
    SKIP_WITHOUT_LINUX();
    SKIP_WITHOUT_CLIENT_AND_PRELOAD();
    const std::string unit = GetParam().unit;
    LinuxGuest guest(LinuxGuest::kOnAHCI + GetParam().settings + "numvcpus = 2\n" + unit +
                     ".present = TRUE\n" + unit + ".fileName = data.vuvu\n");
    // Both here and in the guest md5sum reads its standard input and so prints the same "-" for a
    // name. The outputs can be compared as they are.
    const auto sum = RunOnHost("head -c 8M /dev/urandom | tee " + guest.Path("data") + " | md5sum");
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 8, guest.Path("data")));
    ASSERT_TRUE(guest.Preload(kStallingCalls) && guest.Start() && guest.AwaitShell());

    // Shortens the kernel's patience to one second: io_timeout counts milliseconds, device/timeout
    // seconds. The latter exists only for SCSI devices, hence the test for it.
    guest.Run("disk=" + LinuxGuest::DiskOf(8) +
              "; ln -s $disk /tmp/disk; cd /sys/block/$(basename $disk); "
              "echo 1000 >queue/io_timeout; ! [ -e device/timeout ] || echo 1 >device/timeout");
    // Eight readers at once, each with its own MiB: 16 blocks of 64 KB, starting at block 0, 16
    // and so on up to 112. The done file is made even if dd fails, so that waiting for them ends.
    const std::string startReaders =
        "for i in $(seq 0 16 112); do { dd if=/tmp/disk of=/tmp/part$i bs=64k count=16 skip=$i "
        "iflag=direct; touch /tmp/done$i; } 2>/dev/null & done";
    // Removes the done files at the end, so that the next round counts from zero.
    const std::string awaitReaders =
        "until [ $(ls /tmp | grep -c done) = 8 ]; do sleep 0.2; done; rm /tmp/done*";
    const auto stall = [&] {
        std::ofstream(guest.Path("stalled")).put('1');
        guest.Run(startReaders);
        sleep(5);  // by then the kernel has lost its patience
        // A client asks while the transfers hang. The time limit turns a process that is stuck as
        // a whole into a failure.
        EXPECT_TRUE(RunOnHost("timeout 60 /usr/bin/python3 " QEV_SOURCE_DIR "/examples/client.py " +
                              guest.Path("vm.qev") + " SATA"));
    };
    const auto answer = [&] { std::filesystem::remove(guest.Path("stalled")); };

    stall();
    answer();
    guest.Run(awaitReaders);
    // The parts in numerical order make up the whole disk, so a read that was lost or mixed up in
    // the reset changes the sum.
    EXPECT_EQ(sum, guest.Run("for i in $(seq 0 16 112); do cat /tmp/part$i; done | md5sum"));

    stall();
    // Unplugging may have to wait for the transfers, so it gets a thread, and two seconds to
    // arrive before the disk answers.
    std::thread client([&] { guest.Plug({"Disk.SetPresent present=false deviceLabel=" + unit}); });
    sleep(2);
    answer();
    client.join();
    // Linux gives sizes in units of 512 bytes: 16384 of them are the 8 MB of this disk, which must
    // disappear.
    guest.Run(awaitReaders + "; while grep -qx 16384 /sys/block/*/size; do sleep 0.2; done");
    guest.PowerOff();
}

INSTANTIATE_TEST_SUITE_P(, LinuxStalledDisk, testing::ValuesIn(kControllers),
                         [](const auto& test) { return test.param.name; });

}  // namespace
