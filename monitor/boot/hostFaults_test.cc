// Snapshots where the host lacks space or has lost a file. None of that may cost the running guest.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "monitor/boot/testing/realMachine.h"

using testing::HasSubstr;
using testing::Optional;

namespace {

// Loaded into the machine's process. While there is a file "full" beside the machine's, no lock
// can be made there.
constexpr char kFullHost[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>
static int IsFull(void) { return access(FULL, F_OK) == 0; }
int mkdir(const char *path, mode_t mode) {
    static int (*next)(const char *, mode_t);
    if (next == NULL) next = (int (*)(const char *, mode_t))dlsym(RTLD_NEXT, "mkdir");
    if (strstr(path, ".vuvu.lck") == NULL || !IsFull()) return next(path, mode);
    errno = ENOSPC;
    return -1;
}
#define STATFS(name)                                                              \
    int name(const char *path, struct name *status) {                             \
        static int (*next)(const char *, struct name *);                          \
        if (next == NULL) next = (int (*)(const char *, struct name *))dlsym(RTLD_NEXT, #name); \
        int result = next(path, status);                                          \
        if (IsFull()) status->f_bavail = 0;                                       \
        return result;                                                            \
    }
STATFS(statfs)
STATFS(statfs64)
)";

TEST(HostFaults, LeaveTheGuestRunning) {
    SKIP_WITHOUT_CLIENT_AND_PRELOAD();
    RealMachine machine(
        "sata0.present = TRUE\nsata0:0.present = TRUE\nsata0:0.fileName = data.vuvu\n");
    const std::string full = machine.Path("full");
    ASSERT_TRUE(machine.MakeDisk("data.vuvu", 8));
    ASSERT_TRUE(machine.Preload("#define FULL \"" + full + "\"\n" + kFullHost));
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));

    std::ofstream(full).put('1');
    std::thread client([&] {
        EXPECT_THAT(machine.Ask("Snapshot.Take displayName=a || true"),
                    Optional(HasSubstr("not enough space")));
    });
    EXPECT_TRUE(machine.AwaitLog("The guest waits for it."));
    std::filesystem::remove(full);
    client.join();
    EXPECT_THAT(machine.Ask("PowerState"), Optional(HasSubstr("powerState: 2\n")));

    EXPECT_TRUE(machine.Ask("Snapshot.Take displayName=b saveDeviceState=true"));
    const std::optional<std::string> memory = RunOnHost("ls " + machine.Path("") + "/*.vmem");
    ASSERT_THAT(memory, Optional(HasSubstr("-Snapshot")));
    ASSERT_TRUE(RunOnHost("rm " + machine.Path("") + "/*.vmem"));
    const std::string uid = memory->substr(memory->find("-Snapshot") + 9, 1);
    EXPECT_THAT(machine.Ask("PowerState.InitiatePowerOff opType=2 forRevert=true snapshotUid=" +
                            uid + " || true"),
                Optional(HasSubstr("A required file was not found")));
    EXPECT_THAT(machine.Ask("PowerState"), Optional(HasSubstr("powerState: 2\n")));
    EXPECT_TRUE(machine.Ask("PowerState.PowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
}

TEST(HostFaults, APowerOffDoesNotWaitForSpace) {
    SKIP_WITHOUT_CLIENT_AND_PRELOAD();
    RealMachine machine(
        "sata0.present = TRUE\nsata0:0.present = TRUE\nsata0:0.fileName = data.vuvu\n");
    const std::string full = machine.Path("full");
    ASSERT_TRUE(machine.MakeDisk("data.vuvu", 8));
    ASSERT_TRUE(machine.Preload("#define FULL \"" + full + "\"\n" + kFullHost));
    ASSERT_TRUE(machine.Start());
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    std::ofstream(full).put('1');
    std::thread client([&] { machine.Ask("Snapshot.Take displayName=a || true"); });
    EXPECT_TRUE(machine.AwaitLog("The guest waits for it."));
    EXPECT_TRUE(machine.Ask("PowerState.PowerOff"));
    EXPECT_EQ(machine.Wait(), 0);
    client.join();
}

}  // namespace
