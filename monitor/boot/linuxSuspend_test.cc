// Debian's kernel, suspended in the middle of its work and resumed by other processes.
#include <gmock/gmock.h>
#include <signal.h>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

using testing::HasSubstr;

TEST(LinuxSuspend, WorkGoesOnWithEveryKindOfBacking) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI + R"(
numvcpus = 2
hpet0.present = TRUE
signal.suspendOnHUP = TRUE
)");
    ASSERT_TRUE(guest.Start({"-s", "mainMem.backing=swap"}) && guest.AwaitShell());
    const std::string sum = guest.StartWork();
    guest.Run("cp /tmp/w/data /kept");

    // The first is restored on demand, the second takes the image over, and the third reads all of
    // the file that the second has run on.
    for (const std::string backing : {"swap", "named", "unnamed"}) {
        SCOPED_TRACE(backing);
        kill(guest.Pid(), SIGHUP);
        ASSERT_EQ(0, guest.Wait());
        ASSERT_TRUE(guest.Start({"-s", "mainMem.backing=" + backing}));
        guest.AwaitWork();
        EXPECT_THAT(guest.Log(), HasSubstr("Resuming virtual machine"));
        EXPECT_EQ(sum, guest.Run("sync; echo 1 >/proc/sys/vm/drop_caches; md5sum </kept"));
    }
    EXPECT_EQ(sum, guest.EndWork());

    // The guest's clock catches up with the time of a suspension.
    constexpr int kSuspendedS = 60;
    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    std::this_thread::sleep_for(std::chrono::seconds(kSuspendedS));
    ASSERT_TRUE(guest.Start());
    guest.Run("start=$(date +%s); for i in $(seq 100); do [ $(date +%s) -lt " +
              std::to_string(time(nullptr)) + " ] || break; sleep 1; done; [ $i -lt 100 ]");
    guest.ExpectCleanLog();
    guest.PowerOff();
}

}  // namespace
