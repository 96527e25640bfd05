// A viewer's pointer in a Linux guest, whose own drivers find the xHCI controller and its mouse.
#include <gmock/gmock.h>
#include <signal.h>

#include <map>
#include <sstream>

#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/screenPort.h"

namespace {

using testing::Contains;
using testing::Pair;

// What Linux calls buttons, positions and movements: the type above the code.
enum Input : uint32_t {
    BUTTON_LEFT = 0x1'0110,
    BUTTON_RIGHT = 0x1'0111,
    BUTTON_MIDDLE = 0x1'0112,
    MOVED_X = 0x2'0000,
    PANNED = 0x2'0006,
    WHEEL = 0x2'0008,
    POSITION_X = 0x3'0000,
    POSITION_Y = 0x3'0001,
};
using Inputs = std::multimap<uint32_t, int>;

// A guest, and a viewer before it.
class LinuxPointer : public testing::Test {
  protected:
    void SetUp() override {
        SKIP_WITHOUT_LINUX();
        guest_ = std::make_unique<LinuxGuest>(
            LinuxGuest::kOnAHCI + "usb_xhci.present = TRUE\nsignal.suspendOnHUP = TRUE\n" +
            screen_.Settings());
        ASSERT_TRUE(guest_->Boot());
    }
    void Connect() { viewer_ = screen_.Watch(); }
    // Has the guest read a mouse.
    void Listen(const std::string& mouse) {
        guest_->Run("modprobe -a usbhid hid-generic psmouse evdev\nmouse=" + mouse + R"(
until event=$(grep -A 5 "Name=.*$mouse" /proc/bus/input/devices | grep -o 'event[0-9]*') &&
    [ -e /dev/input/$event ]; do sleep 0.1; done
: >/tmp/$mouse
cat /dev/input/$event >>/tmp/$mouse 2>/dev/null &
sleep 1)");  // Linux drops what comes just after the first reader
    }
    // What the guest has read of a mouse since the last call.
    Inputs Take(const std::string& mouse) {
        const std::string file = "/tmp/" + mouse;
        std::istringstream text(
            guest_->Run("until [ -s " + file + " ]; do sleep 0.1; done; sleep 0.3\n" +
                        "hexdump -v -e '6/4 \"%u \" \"\\n\"' " + file + "; : >" + file));
        Inputs inputs;
        uint32_t time, code, value;
        while (text >> time >> time >> time >> time >> code >> value) {
            inputs.emplace(code << 16 | code >> 16, static_cast<int>(value));
        }
        return inputs;
    }
    void ExpectPointerFollows() {
        const int width = viewer_->width, height = viewer_->height;
        for (const auto& [x, y] : {std::pair(0, 0), {width - 1, height - 1}, {1, 2}, {361, 207}}) {
            viewer_->Pointer(0, x, y);
            for (const auto& [code, value] : Take("Pointer")) {
                if (code == POSITION_X) {
                    x_ = value;
                } else if (code == POSITION_Y) {
                    y_ = value;
                }
            }
            EXPECT_EQ(x_ * width / 0x8000, x);
            EXPECT_EQ(y_ * height / 0x8000, y);
        }
    }

    const ScreenPort screen_;
    std::unique_ptr<LinuxGuest> guest_;
    std::unique_ptr<RfbClient> viewer_;
    int x_ = 0, y_ = 0;
};

TEST_F(LinuxPointer, IsWhereTheViewersIs) {
    Connect();
    Listen("Pointer");
    Listen("ImPS");
    ExpectPointerFollows();
    for (const auto& [button, code] :
         {std::pair(1, BUTTON_LEFT), {2, BUTTON_MIDDLE}, {4, BUTTON_RIGHT}}) {
        viewer_->Pointer(static_cast<uint8_t>(button), 10, 10);
        viewer_->Pointer(0, 10, 10);
        const Inputs inputs = Take("Pointer");
        EXPECT_THAT(inputs, Contains(Pair(code, 1)));
        EXPECT_THAT(inputs, Contains(Pair(code, 0)));
    }
    for (const auto& [button, code, value] :
         {std::tuple(8, WHEEL, 1), {16, WHEEL, -1}, {32, PANNED, -1}, {64, PANNED, 1}}) {
        viewer_->Pointer(static_cast<uint8_t>(button), 10, 10);
        viewer_->Pointer(0, 10, 10);
        EXPECT_THAT(Take("Pointer"), Contains(Pair(code, value)));
    }

    // One viewer lets go of what another one, which has frozen, still holds. That isn't a click of
    // the other mouse.
    const std::unique_ptr<RfbClient> frozen = screen_.Watch();
    frozen->Pointer(1, 30, 30);
    EXPECT_THAT(Take("Pointer"), Contains(Pair(BUTTON_LEFT, 1)));
    viewer_->Pointer(1, 30, 30);
    viewer_->Pointer(0, 30, 30);
    EXPECT_THAT(Take("Pointer"), Contains(Pair(BUTTON_LEFT, 0)));
    EXPECT_EQ(guest_->Run("wc -c </tmp/ImPS"), "0\n");

    // A machine that is suspended while a button is held.
    viewer_->Pointer(1, 20, 20);
    EXPECT_THAT(Take("Pointer"), Contains(Pair(BUTTON_LEFT, 1)));
    kill(guest_->Pid(), SIGHUP);
    ASSERT_EQ(0, guest_->Wait());
    ASSERT_TRUE(guest_->Start());
    EXPECT_THAT(Take("Pointer"), Contains(Pair(BUTTON_LEFT, 0)));
    Connect();
    ExpectPointerFollows();

    // Linux puts the controller to sleep and wakes it again, here after a second: it counts the
    // time in steps, and on a busy host takes the usual five for a lockup.
    guest_->Run(
        "echo 1 >/sys/module/suspend/parameters/pm_test_delay\n"
        "echo devices >/sys/power/pm_test; echo mem >/sys/power/state");
    ExpectPointerFollows();

    // Without a driver, the PS/2 mouse has all events.
    guest_->Run(
        "cd /sys/bus/pci/drivers/xhci_hcd; echo 0000:* >/tmp/device; cat /tmp/device >unbind");
    viewer_->Pointer(1, 100, 100);
    EXPECT_THAT(Take("ImPS"), Contains(Pair(BUTTON_LEFT, 1)));
    viewer_->Pointer(1, 105, 100);
    EXPECT_THAT(Take("ImPS"), Contains(Pair(MOVED_X, 5)));
    guest_->Run("cat /tmp/device >/sys/bus/pci/drivers/xhci_hcd/bind");
    Listen("Pointer");
    viewer_->Pointer(1, 110, 100);
    EXPECT_THAT(Take("Pointer"), Contains(Pair(BUTTON_LEFT, 1)));
    EXPECT_THAT(Take("ImPS"), Contains(Pair(BUTTON_LEFT, 0)));
    ExpectPointerFollows();
    guest_->ExpectCleanLog();

    guest_->Send("reboot\n");
    ASSERT_TRUE(guest_->AwaitShell());
    Listen("Pointer");
    Connect();
    ExpectPointerFollows();
    guest_->ExpectCleanLog();
    guest_->PowerOff();
}

}  // namespace
