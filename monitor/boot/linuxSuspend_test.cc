// Debian's kernel, suspended in the middle of its work and resumed by other processes.
#include <gmock/gmock.h>
#include <signal.h>

#include "monitor/boot/testing/linuxGuest.h"

namespace {

using testing::HasSubstr;

// Each processor copies a file in memory and sums the copy up, until it is told to stop.
constexpr char kStartWork[] = R"(
mkdir /tmp/w && mount -t tmpfs tmpfs /tmp/w && cd /tmp/w && head -c 2000000 /dev/urandom >data
md5sum <data >sums
for cpu in 1 2; do
    (while [ ! -e stop ]; do cp data $cpu; md5sum <$cpu >>sums; done; touch done$cpu) >/dev/null &
done)";

constexpr char kAwaitRounds[] =
    "n=$(wc -l </tmp/w/sums); until [ $(wc -l </tmp/w/sums) -gt $((n + 3)) ]; do sleep 0.1; done";

TEST(LinuxSuspend, WorkGoesOnWithEveryKindOfBacking) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI + R"(
numvcpus = 2
hpet0.present = TRUE
signal.suspendOnHUP = TRUE
)");
    ASSERT_TRUE(guest.Start({"-s", "mainMem.backing=swap"}) && guest.AwaitShell());
    guest.Run(kStartWork);
    const std::string sum = guest.Run("cp /tmp/w/data /kept; md5sum </kept");

    // The first is restored on demand, the second takes the image over, and the third reads all of
    // the file that the second has run on.
    for (const std::string backing : {"swap", "named", "unnamed"}) {
        SCOPED_TRACE(backing);
        kill(guest.Pid(), SIGHUP);
        ASSERT_EQ(0, guest.Wait());
        ASSERT_TRUE(guest.Start({"-s", "mainMem.backing=" + backing}));
        guest.Run(kAwaitRounds);
        EXPECT_THAT(guest.Log(), HasSubstr("Resuming virtual machine"));
        EXPECT_EQ(sum, guest.Run("sync; echo 1 >/proc/sys/vm/drop_caches; md5sum </kept"));
    }
    EXPECT_EQ(sum, guest.Run("cd /tmp/w; touch stop; until [ -e done1 -a -e done2 ]; do sleep 0.1; "
                             "done; sort -u sums"));
    guest.ExpectCleanLog();
    guest.PowerOff();
}

}  // namespace
