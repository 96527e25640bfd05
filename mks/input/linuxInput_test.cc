// A Linux guest's own drivers get what users and clients type and point at.
#include "lib/misc/testing/testPort.h"
#include "lib/vnc/testing/rfbClient.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

const std::string kText = "The quick brown fox jumps over 13 lazy dogs; ([{|}] ~!@#$%^&*_+=<>?:) 0";

TEST(LinuxInput, KeysAndMovementsArrive) {
    const TestPort port;
    LinuxGuest guest(LinuxGuest::kOnAHCI + "RemoteDisplay.vnc.enabled = TRUE\n" +
                     "RemoteDisplay.vnc.port = " + std::to_string(port.Number()) + "\n");
    SKIP_WITHOUT_LINUX();
    ASSERT_TRUE(guest.Boot());

    // The kernel's text console turns keys into characters, with a US layout.
    const auto readLines = [&guest](int lines) {
        guest.Run("head -n " + std::to_string(lines) + " </dev/tty1 >/tmp/typed & sleep 1");
    };
    const auto awaitFile = [](const std::string& file, size_t size) {
        return "for i in $(seq 100); do [ $(wc -c <" + file + ") -ge " + std::to_string(size) +
               " ] && break; sleep 0.1; done; ";
    };
    readLines(3);
    RfbClient client(RfbSocket::Connect("127.0.0.1", port.Number()));
    ASSERT_TRUE(client.Open()) << client.error();
    client.Type(kText + "\n" + kText + "\n" + kText + "\n");
    const std::string typed = kText + "\n" + kText + "\n" + kText + "\n";
    EXPECT_EQ(guest.Run(awaitFile("/tmp/typed", typed.size()) + "cat /tmp/typed"), typed);

    if (RealMachine::GetClientObstacle().empty()) {
        readLines(1);
        guest.Ask("MKS.SendKeySequence 'sequence=" + kText + "\n'");
        EXPECT_EQ(guest.Run(awaitFile("/tmp/typed", kText.size() + 1) + "cat /tmp/typed"),
                  kText + "\n");
    }

    // PS/2 reports, as the kernel passes them on: buttons, right, up.
    client.Pointer(0, 100, 100);
    guest.Run("modprobe psmouse; sleep 1; head -c 6 </dev/input/mice >/tmp/moved & sleep 1");
    client.Pointer(0, 110, 95);
    client.Pointer(1, 110, 95);
    EXPECT_EQ(guest.Run(awaitFile("/tmp/moved", 6) + "hexdump -ve '/1 \"%02x \"' /tmp/moved"),
              "08 0a 05 09 00 00 ");
    guest.PowerOff();
}

}  // namespace
