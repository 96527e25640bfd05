// Debian's kernel on disks whose host can't save what has been written. A host tells one sync of
// that, and the next one succeeds, so a driver that repeats its flush would hide the loss from the
// guest.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

// Loaded into the machine's process. A sync of a file fails if there is one with ".fail" behind its
// name, which is deleted. It doesn't return before a file "stalled" beside it is gone.
constexpr char kFailingSyncs[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>
#define SYNC(name)                                                                \
    int name(int fd) {                                                            \
        static int (*next)(int);                                                  \
        if (next == NULL) next = (int (*)(int))dlsym(RTLD_NEXT, #name);           \
        char link[32], path[4096] = "";                                           \
        snprintf(link, sizeof link, "/proc/self/fd/%d", fd);                      \
        if (readlink(link, path, sizeof path - 9) <= 0) return next(fd);          \
        if (unlink(strcat(path, ".fail")) != 0) return next(fd);                  \
        strcpy(strrchr(path, '/'), "/stalled");                                   \
        while (access(path, F_OK) == 0) usleep(10000);                            \
        errno = EIO;                                                              \
        return -1;                                                                \
    }
SYNC(fsync)
SYNC(fdatasync)
)";

struct Controller {
    const char* name;
    const char* unit;
    const char* settings;
};
constexpr size_t kNVMe = 2, kLSISAS = 4, kLSISASToo = 5;
constexpr Controller kControllers[] = {
    {"AHCI", "sata0:1", ""},
    {"IDE", "ide0:0", "ide0.present = TRUE\n"},
    {"NVMe", "nvme0:0", "nvme0.present = TRUE\n"},
    {"LSILogic", "scsi0:0", "scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\n"},
    {"LSISAS", "scsi1:0", "scsi1.present = TRUE\nscsi1.virtualDev = lsisas1068\n"},
    {"LSISASToo", "scsi1:1", ""},
    {"BusLogic", "scsi2:0", "scsi2.present = TRUE\nscsi2.allow64bitBuslogic = TRUE\n"},
};

TEST(LinuxFailedSync, IsAFailureToTheGuestToo) {
    SKIP_WITHOUT_LINUX();
    SKIP_WITHOUT_CLIENT_AND_PRELOAD();
    std::string settings = LinuxGuest::kOnAHCI;
    for (const Controller& controller : kControllers) {
        const std::string unit = controller.unit;
        settings += controller.settings + unit + ".present = TRUE\n" + unit +
                    ".fileName = " + controller.name + ".vuvu\n";
    }
    LinuxGuest guest(settings);
    int sizeMB = 8;
    for (const Controller& controller : kControllers) {
        ASSERT_TRUE(guest.MakeDisk(std::string(controller.name) + ".vuvu", sizeMB++));
    }
    ASSERT_TRUE(guest.Preload(kFailingSyncs) && guest.Boot());
    const auto fail = [&](const Controller& controller) {
        std::ofstream(guest.Path(std::string(controller.name) + ".vuvu.fail")).put('1');
    };
    const auto write = [](const Controller& controller) {
        return "dd if=/dev/urandom of=/tmp/" + std::string(controller.name) +
               " bs=4k count=1 conv=fsync";
    };
    sizeMB = 8;
    for (const Controller& controller : kControllers) {
        SCOPED_TRACE(controller.name);
        guest.Run("ln -s " + LinuxGuest::DiskOf(sizeMB++) + " /tmp/" + controller.name);
        guest.Run(write(controller));
        fail(controller);
        guest.Run("! " + write(controller));
        guest.Run(write(controller));
    }

    // The kernel gives the flush up, has it aborted or resets the controller, and flushes again.
    // When it comes to abort that of a second disk, the flush has failed already.
    for (const std::vector<size_t>& together : {std::vector{kNVMe}, {kLSISAS, kLSISASToo}}) {
        SCOPED_TRACE(kControllers[together.front()].name);
        const std::string stalled = guest.Path("stalled");
        std::ofstream(stalled).put('1');
        for (const size_t index : together) {
            const Controller& controller = kControllers[index];
            const std::string name = controller.name;
            fail(controller);
            guest.Run("echo 1000 >/sys/block/$(basename $(readlink /tmp/" + name +
                      "))/queue/io_timeout; { " + write(controller) + "; echo $? >/tmp/" + name +
                      ".status; } 2>/dev/null &");
        }
        sleep(5);
        std::filesystem::remove(stalled);
        for (const size_t index : together) {
            const std::string status = "/tmp/" + std::string(kControllers[index].name) + ".status";
            guest.Run("until [ -s " + status + " ]; do sleep 0.1; done; grep -qx 1 " + status);
            // A guest that has seen the failure after all is told twice.
            const std::string again = write(kControllers[index]);
            guest.Run(again + " || " + again);
        }
    }

    const Controller& controller = kControllers[0];
    for (const char* kind : {"", " saveDeviceState=true", " saveDeviceState=true lazy=true"}) {
        SCOPED_TRACE(kind);
        fail(controller);
        EXPECT_THAT(guest.Ask(std::string("Snapshot.Take displayName=a") + kind + " || true"),
                    testing::Optional(testing::HasSubstr("could not be saved")));
        guest.Run("! " + write(controller));
        guest.Run(write(controller));
    }
    EXPECT_TRUE(guest.Ask("Snapshot.Take displayName=b saveDeviceState=true"));
    guest.Run(write(controller));
    guest.PowerOff();
}

}  // namespace
