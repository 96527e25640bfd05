// A Linux guest's own drivers get what users and clients type and point at.
#include <signal.h>

#include <fstream>
#include <sstream>

#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/screenPort.h"

namespace {

const std::string kText = "The quick brown fox jumps over 13 lazy dogs; ([{|}] ~!@#$%^&*_+=<>?:) 0";

// The keys of a US keyboard: scan codes of set 1, and behind an E0 the kernel's numbers. The others
// have the same number there.
constexpr uint32_t kLastPlainKey = 0x53;
constexpr uint32_t kF11 = 0x57;
constexpr uint32_t kF12 = 0x58;
constexpr uint32_t kExtended = 0x80;  // of a scan code, as viewers send it
constexpr struct {
    uint32_t scancode;
    int number;
} kExtendedKeys[] = {
    {0x1C, 96},  {0x1D, 97},  {0x35, 98},  {0x37, 99},  {0x38, 100}, {0x46, 119}, {0x47, 102},
    {0x48, 103}, {0x49, 104}, {0x4B, 105}, {0x4D, 106}, {0x4F, 107}, {0x50, 108}, {0x51, 109},
    {0x52, 110}, {0x53, 111}, {0x5B, 125}, {0x5C, 126}, {0x5D, 127},
};

constexpr int kShift = 42;
constexpr int kAltGr = 100;

// Characters on a German keyboard, and the kernel's numbers of the keys that type them.
constexpr struct {
    uint32_t keysym;
    int modifier;
    int number;
} kGermanKeys[] = {
    {'y', 0, 44},       {'Z', kShift, 21}, {0xE4, 0, 40},     {0xD6, kShift, 39},
    {0xDF, 0, 12},      {'/', kShift, 8},  {'{', kAltGr, 8},  {'@', kAltGr, 16},
    {'\\', kAltGr, 12}, {'#', 0, 43},      {'|', kAltGr, 86}, {0x20AC, kAltGr, 18},
};

// What an input device of the guest reports, a line for each event but those that repeat a key or
// end a report: "type:code:value".
class EventReader {
  public:
    EventReader(LinuxGuest* guest, const std::string& device)
        : guest_(guest), file_("/tmp/" + device) {
        guest_->Run("cat /dev/input/" + device + " >" + file_ + " & sleep 0.5");
    }

    // As many lines as `expected` has, and what comes a little later.
    std::string Read(const std::string& expected) {
        std::string events;
        for (int i = 0;
             i < 50 && std::ranges::count(events, '\n') < std::ranges::count(expected, '\n'); i++) {
            const std::string dump =
                guest_->Run("sleep 0.3; hexdump -s " + std::to_string(offset_) +
                            " -ve '24/1 \"%02x\" \"\\n\"' " + file_);
            offset_ += kEventBytes * static_cast<size_t>(std::ranges::count(dump, '\n'));
            std::istringstream lines(dump);
            for (std::string line; getline(lines, line);) {
                events += Describe(line);
            }
        }
        return events;
    }

  private:
    static constexpr size_t kEventBytes = 24;

    static std::string Describe(const std::string& digits) {
        constexpr int kKey = 1;
        constexpr int kRelative = 2;
        constexpr int kRepeated = 2;
        constexpr int kFineWheel = 11;
        const auto read = [&digits](size_t byte) {
            return std::stoi(digits.substr(2 * byte + 2, 2) + digits.substr(2 * byte, 2), nullptr,
                             16);
        };
        const int type = read(16);
        const int code = read(18);
        const auto value = static_cast<int16_t>(read(20));
        const bool counts =
            (type == kKey && value != kRepeated) || (type == kRelative && code != kFineWheel);
        return counts ? std::to_string(type) + ":" + std::to_string(code) + ":" +
                            std::to_string(value) + "\n"
                      : "";
    }

    LinuxGuest* const guest_;
    const std::string file_;
    size_t offset_ = 0;
};

std::string Down(int key) { return "1:" + std::to_string(key) + ":1\n"; }
std::string Up(int key) { return "1:" + std::to_string(key) + ":0\n"; }

constexpr useconds_t kHalfOfAKeyUs = 10'000;  // at 50 keys a second

void TypeEveryKey(RfbClient* client, EventReader* keyboard) {
    std::vector<std::pair<uint32_t, int>> keys;
    for (uint32_t key = 1; key <= kLastPlainKey; key++) {
        keys.emplace_back(key, static_cast<int>(key));
    }
    keys.emplace_back(kF11, static_cast<int>(kF11));
    keys.emplace_back(kF12, static_cast<int>(kF12));
    for (const auto& key : kExtendedKeys) {
        keys.emplace_back(key.scancode + kExtended, key.number);
    }
    for (const uint32_t lock : {0x3A, 0x45, 0x46}) {  // goes out again
        keys.emplace_back(lock, static_cast<int>(lock));
    }
    std::string expected;
    for (const auto& [scancode, number] : keys) {
        client->ExtendedKey(0, scancode, true);
        usleep(kHalfOfAKeyUs);
        client->ExtendedKey(0, scancode, false);
        usleep(kHalfOfAKeyUs);
        expected += Down(number) + Up(number);
    }
    EXPECT_EQ(keyboard->Read(expected), expected);
}

void TypeGerman(RfbClient* client, EventReader* keyboard) {
    std::string expected;
    for (const auto& key : kGermanKeys) {
        client->Key(key.keysym, true);
        usleep(kHalfOfAKeyUs);
        client->Key(key.keysym, false);
        usleep(kHalfOfAKeyUs);
        const std::string pressed = Down(key.number) + Up(key.number);
        expected += key.modifier == 0 ? pressed : Down(key.modifier) + pressed + Up(key.modifier);
    }
    EXPECT_EQ(keyboard->Read(expected), expected);
}

TEST(LinuxInput, KeysAndMovementsArrive) {
    const ScreenPort screen;
    LinuxGuest guest(LinuxGuest::kOnAHCI + screen.Settings() + "signal.suspendOnHUP = TRUE\n");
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
    const std::unique_ptr<RfbClient> viewer = screen.Watch();
    RfbClient& client = *viewer;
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
    guest.FindMouse();
    guest.Run("head -c 6 </dev/input/mice >/tmp/moved & sleep 1");
    client.Pointer(0, 110, 95);
    client.Pointer(1, 110, 95);
    EXPECT_EQ(guest.Run(awaitFile("/tmp/moved", 6) + "hexdump -ve '/1 \"%02x \"' /tmp/moved"),
              "08 0a 05 09 00 00 ");
    client.Pointer(0, 110, 95);

    guest.Run("modprobe evdev; sleep 1");
    EventReader keyboard(&guest, "event0");
    TypeEveryKey(&client, &keyboard);
    EventReader mouse(&guest, "event1");
    for (const uint8_t button : {1, 2, 4, 8, 16}) {  // left, middle, right, wheel up and down
        client.Pointer(button, 110, 95);
        client.Pointer(0, 110, 95);
        usleep(100'000);  // steps of the wheel that wait for the guest add up
    }
    const std::string clicks =
        Down(272) + Up(272) + Down(274) + Up(274) + Down(273) + Up(273) + "2:8:1\n2:8:-1\n";
    EXPECT_EQ(mouse.Read(clicks), clicks);

    // A viewer that has frozen doesn't keep a key and a button down for the others.
    const std::unique_ptr<RfbClient> frozen = screen.Watch();
    frozen->ExtendedKey(0, kShift, true);
    EXPECT_EQ(keyboard.Read(Down(kShift)), Down(kShift));
    frozen->Pointer(1, 110, 95);
    EXPECT_EQ(mouse.Read(Down(272)), Down(272));
    for (const bool isPressed : {true, false}) {
        client.ExtendedKey(0, kShift, isPressed);
        client.Pointer(isPressed, 110, 95);
    }
    EXPECT_EQ(keyboard.Read(Up(kShift)), Up(kShift));
    EXPECT_EQ(mouse.Read(Up(272)), Up(272));

    // The guest's layout may change while the machine is suspended.
    if (system("which ckbcomp >/dev/null && [ -e /usr/include/X11/keysymdef.h ]") == 0) {
        kill(guest.Pid(), SIGHUP);
        ASSERT_EQ(guest.Wait(), 0);
        RunOnHost(QEV_SOURCE_DIR "/tools/vncKeymap de >" + guest.Path("de"));
        std::ofstream(guest.Path("vm.qev"), std::ios::app)
            << "RemoteDisplay.vnc.keyMapFile = \"" << guest.Path("de") << "\"\n";
        ASSERT_TRUE(guest.Start());
        EXPECT_EQ(guest.Run("echo runs"), "runs\n");  // a keyboard keeps few keys for later
        TypeGerman(screen.Watch().get(), &keyboard);
    }
    guest.PowerOff();
}

}  // namespace
