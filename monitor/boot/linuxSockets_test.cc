// Programs in a Linux guest and the machine's process, connected through the device "vmci0".
#include <gmock/gmock.h>

#include <thread>

#include "monitor/boot/testing/linuxGuest.h"

using testing::HasSubstr;
using testing::Optional;

namespace {

// Fixture for guests that carry the test program guestTools, the counterpart of a Python client on
// the host.
class LinuxSockets : public testing::Test {
  protected:
    void SetUp() override {
        SKIP_WITHOUT_LINUX();
        if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
            GTEST_SKIP() << obstacle;
        }
    }
    // Copies the program from the disc to /bin, so that it can be called by name. It returns a
    // bool because googletest's ASSERT macros work only in functions that return void.
    static bool Boot(LinuxGuest* guest) {
        if (!guest->Start({"-s", "monitor.virtual_exec=software"}) || !guest->AwaitShell()) {
            return false;
        }
        guest->Run("mkdir /tmp/t && mount -t iso9660 /dev/sr0 /tmp/t && cp /tmp/t/guestTools /bin");
        return true;
    }
};

TEST_F(LinuxSockets, CarryWhatIsSentEachWay) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools +
                     "vmci0.present = TRUE\nvmci0.id = 4660\nmachine.id = here\n"
                     "isolation.tools.hgfs.disable = FALSE\n");
    ASSERT_TRUE(Boot(&guest));
    EXPECT_EQ(guest.Run("guestTools vmci"), "context 4660\n");
    // The reply starts with a status of 1, followed by a blank and the value.
    EXPECT_EQ(guest.Run("guestTools vsockRpc machine.id.get"), "1 here\n");
    // A request for a shared folder, which a virtual CPU works on. This one gets no reply.
    EXPECT_EQ(guest.Run("guestTools vsockRpc 'f AAAAAAAA'"), "1 \n");

    const std::string client = "/usr/bin/python3 " QEV_SOURCE_DIR
                               "/monitor/boot/testing/vsockClient.py " +
                               guest.Path("vm.qev") + " ";
    std::optional<std::string> seen;
    // The host's side blocks until its transfer is over, so it needs a thread while the guest runs
    // the other end. The guest retries until the host listens. "seen" may be read only after the
    // join.
    std::thread listener([&] { seen = RunOnHost(client + "5000 16777216 2>&1"); });
    EXPECT_EQ(guest.Run("until guestTools echo 5000 16777216 2>/dev/null; do sleep 1; done"),
              "echoed 16777216\n");
    listener.join();
    EXPECT_THAT(seen, Optional(HasSubstr("the same 16777216 bytes")));

    // Now the guest listens.
    EXPECT_THAT(RunOnHost(client + "4000 100 connect 2>&1 || true"),
                Optional(HasSubstr("An error occurred on vSocket")));
    // Runs in the background, and the shell waits for the word "listening", since a connection
    // that came earlier would be refused like the one above.
    guest.Run(
        "guestTools listen 4000 16777216 >/tmp/echo 2>&1 &\n"
        "until grep listening /tmp/echo; do sleep 0.1; done");
    EXPECT_THAT(RunOnHost(client + "4000 16777216 connect 2>&1"),
                Optional(HasSubstr("the same 16777216 bytes")));
    EXPECT_EQ(guest.Run("until grep echoed /tmp/echo; do sleep 0.1; done"), "echoed 16777216\n");

    // The machine comes back with its context, its connections and its listeners.
    guest.Run(
        "(guestTools vsockRpc machine.id.get /tmp/resumed; echo done) >/tmp/answers 2>&1 &\n"
        "until grep here /tmp/answers; do sleep 0.1; done");
    // At this moment guestTools has had its first answer and waits for /tmp/resumed with its
    // connection open.
    EXPECT_THAT(guest.Ask("PowerState.InitiateSuspend"), Optional(testing::_));
    EXPECT_EQ(guest.Wait(), 0);
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}));
    // Creating the file lets the waiting program ask again. Two answers before "done" mean that
    // the connection from before the suspend still carries requests.
    EXPECT_EQ(guest.Run("touch /tmp/resumed\n"
                        "until grep -q done /tmp/answers; do sleep 0.1; done; cat /tmp/answers"),
              "1 here\n1 here\ndone\n");
    // A new connection must work too, beside the one that was kept.
    EXPECT_EQ(guest.Run("guestTools vsockRpc machine.id.get"), "1 here\n");
    guest.PowerOff();
}

TEST_F(LinuxSockets, SurviveNoise) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + "vmci0.present = TRUE\n");
    ASSERT_TRUE(Boot(&guest));
    // The noise depends on fixed seeds, so a failing run can be repeated. Each round must end with
    // the device still answering with its context.
    for (const char* seed : {"1", "2", "3"}) {
        EXPECT_EQ(guest.Run("guestTools vmciNoise 20000 " + std::string(seed)), "context kept\n");
    }
    guest.PowerOff();
}

}  // namespace
