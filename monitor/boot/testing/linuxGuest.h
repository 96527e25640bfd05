// For tests: the Linux example's guest, with Debian's unmodified kernel, driven through its shell.
//
//     LinuxGuest guest(LinuxGuest::kOnAHCI + "numvcpus = 2\n");
//     SKIP_WITHOUT_LINUX();
//     ASSERT_TRUE(guest.Boot());
//     EXPECT_EQ("2\n", guest.Run("nproc"));
//     guest.PowerOff();
//
// The guest has busybox and the drivers of examples/linux/modules.txt, and loads those that its PCI
// devices need. It asks for an address on eth0. A boot takes a while: let one show several things.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "monitor/boot/testing/realMachine.h"

// Why there is no guest: its packages can't be downloaded. Empty when there is one.
const std::string& LinuxGuest_GetObstacle();
#define SKIP_WITHOUT_LINUX()               \
    if (!LinuxGuest_GetObstacle().empty()) \
    GTEST_SKIP() << LinuxGuest_GetObstacle()

class LinuxGuest : public RealMachine {
  public:
    // The settings must attach this disk, a copy of the example's, to some controller.
    static constexpr char kDisk[] = "linux.vuvu";
    static inline const std::string kOnAHCI =
        "sata0.present = TRUE\nsata0:0.present = TRUE\nsata0:0.fileName = linux.vuvu\n";

    // Behind kOnAHCI: attaches the disc with the tests' program for the guest (guestTools.cc).
    static const std::string kWithTools;

    // The machine has 512 MB unless the settings have "memsize", and PCI and PCI Express slots. A
    // disk for other arguments of the kernel takes half a minute.
    explicit LinuxGuest(const std::string& settings, const std::string& kernelArguments = "");

    // Starts the process and waits for the shell.
    [[nodiscard]] bool Boot();
    [[nodiscard]] bool AwaitShell();  // after a reboot
    // What a command line prints. A status other than 0 fails the test.
    std::string Run(const std::string& command);
    // The path of the disk of this size, for command lines. The kernel names disks in the order in
    // which they answer, which differs from boot to boot, and some answer only when there is a
    // shell. So the command line waits for the disk.
    static std::string DiskOf(int megabytes);
    // Loads the driver of the PS/2 mouse, which takes a while to find it.
    void FindMouse() {
        Run("modprobe psmouse; until grep ImPS /proc/bus/input/devices; do sleep 0.1; done");
    }
    // Has the program play the tools: the service and the process of the user at the screen. The
    // machine has kWithTools. `manners`: see guestTools.cc. Returns when the machine knows of them.
    void StartTools(const std::string& manners = "");
    // Fails the test if the kernel has logged a warning, an error or a call trace.
    void ExpectCleanLog();

    // Has two processors copy a file in memory and sum the copies up, over and over. Returns the
    // right sum, as "md5sum <file" prints it.
    std::string StartWork();
    void AwaitWork();       // a few more rounds of it
    std::string EndWork();  // the different sums that have come out

    // Fails the test unless the process ends with status 0.
    void PowerOff();
};
