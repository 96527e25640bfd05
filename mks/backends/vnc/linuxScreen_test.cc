// What a Linux guest has on its text console and in its frame buffer is what people see: in a VNC
// viewer, in a window and in a screenshot.
#include <signal.h>

#include <fstream>
#include <map>
#include <random>

#include "lib/image/imageUtil.h"
#include "mks/backends/vnc/vncBackend.h"
#include "mks/x11/testing/xvfb.h"
#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/screenPort.h"

namespace {

// Boots a Linux guest and compares what it was told to show with what a VNC client, a screenshot
// and, where the tools for it exist, a window on an X server receive. For text, each character
// cell is cut from the picture and matched against the console's contents without a font. For
// graphics, noise from a fixed seed is copied from a disk to the frame buffer, and Picture works
// out from the same noise which colours must appear. Pictures are compared as 0x00RRGGBB, and
// since they arrive late, most comparisons are repeated until they hold or the wait is given up.
constexpr size_t kColumns = 80;
constexpr size_t kRows = 25;

// The picture of one character, as text. A selected line has the colours the other way round.
std::string Cell(const RfbClient& client, size_t column, size_t row) {
    // The size of a cell follows from the picture: 720 by 400 pixels give cells of 9 by 16.
    const int width = client.width / static_cast<int>(kColumns);
    const int height = client.height / static_cast<int>(kRows);
    std::string cell;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            const uint32_t colour =
                client.At(static_cast<int>(column) * width + x, static_cast<int>(row) * height + y);
            cell += colour == 0 ? '.' : '#';
        }
        cell += '\n';
    }
    // A cell that is mostly lit is taken to be inverted and is flipped, so that the highlighted
    // line of the boot menu matches the same letters elsewhere. Newlines stay as they are.
    if (std::ranges::count(cell, '#') > std::ranges::count(cell, '.')) {
        std::ranges::transform(cell, cell.begin(), [](char dot) {
            return dot == '#' ? '.' : dot == '.' ? '#' : dot;
        });
    }
    return cell;
}

// Without knowing the font: equal characters look the same, and different ones don't. Returns the
// first place where that doesn't hold.
std::string FindDifference(const RfbClient& client, const std::string& text) {
    // The two maps check both directions, with try_emplace keeping the first entry. If 'A' looks
    // different the second time, first differs from cell; if 'B' looks like an earlier 'A', other
    // is 'A' and not 'B'.
    std::map<char, std::string> cells;
    std::map<std::string, char> characters;
    for (size_t i = 0; i < kColumns * kRows; i++) {
        const std::string cell = Cell(client, i % kColumns, i / kColumns);
        const std::string& first = cells.try_emplace(text[i], cell).first->second;
        const char other = characters.try_emplace(cell, text[i]).first->second;
        if (first != cell || other != text[i]) {
            return "row " + std::to_string(i / kColumns) + ", column " +
                   std::to_string(i % kColumns) + ": '" + text[i] + "' looks like\n" + cell;
        }
    }
    return "";
}

// The bytes of a field as the example's client prints them.
std::vector<uint8_t> ReadBytes(const std::string& fields, const std::string& name) {
    std::vector<uint8_t> bytes;
    // A missing field leaves start at npos, and the loop never runs, giving an empty result.
    const size_t start = fields.find(name + ": \"");
    for (size_t at = start + name.size() + 3; start != fields.npos && fields[at] != '"'; at++) {
        if (fields[at] != '\\') {
            bytes.push_back(static_cast<uint8_t>(fields[at]));
        } else if (const char next = fields[++at]; next >= '0' && next <= '7') {
            // For \101 the three octal digits give 65, an 'A'. The index stands on the first
            // digit, so 2 more and the loop's own step lead past the last.
            bytes.push_back(static_cast<uint8_t>(std::stoi(fields.substr(at, 3), nullptr, 8)));
            at += 2;
        } else {
            // Other escapes stand for the character itself, so an escaped quote is stored and
            // doesn't end the field.
            bytes.push_back(static_cast<uint8_t>(next == 'n'   ? '\n'
                                                 : next == 'r' ? '\r'
                                                 : next == 't' ? '\t'
                                                               : next));
        }
    }
    return bytes;
}

// A screenshot, as 0x00RRGGBB.
std::vector<uint32_t> TakeScreenshot(const RealMachine& machine) {
    machine.Ask("MKS.RefreshScreenshot");
    ImageInfo image;
    EXPECT_TRUE(ImageUtil_ReadPNGBuffer(
        &image, ReadBytes(machine.Ask("MKS").value_or(""), "screenData"), IMAGE_READ_KEEP_ALPHA));
    std::vector<uint32_t> pixels(size_t{image.width} * image.height);
    // Rows with padding can't be copied in one go. The pixels then stay 0, which won't match a
    // picture with anything on it.
    if (image.stride == image.width * sizeof(uint32_t)) {
        memcpy(pixels.data(), image.data.get(), pixels.size() * sizeof(uint32_t));
    }
    for (uint32_t& pixel : pixels) {
        pixel &= 0xFFFFFF;
    }
    return pixels;
}

TEST(LinuxScreen, ShowsTheTextConsole) {
    const ScreenPort screen;
    LinuxGuest guest(LinuxGuest::kOnAHCI + screen.Settings());
    SKIP_WITHOUT_LINUX();
    ASSERT_TRUE(guest.Boot());
    const std::unique_ptr<RfbClient> viewer = screen.Watch();
    RfbClient& client = *viewer;
    // As many others as there may be ask for pictures and never read one. Some vanish.
    std::vector<std::unique_ptr<RfbClient>> others;
    // The test's own viewer takes one session, hence the 1. With the limit reached, one more
    // connection must be turned away below.
    while (others.size() + 1 < VNC_MAX_SESSIONS) {
        others.push_back(screen.Watch());
        others.back()->SetEncodings({RFB_RAW});
        for (int request = 0; request < 20; request++) {
            others.back()->RequestUpdate(false);
        }
    }
    EXPECT_FALSE(screen.Connect()->Open());
    others.resize(others.size() / 2);

    // Every character, then lines that scroll; the kernel's cursor would cover one.
    guest.Run("printf '\\033[?25l\\033[2J\\033[H' >/dev/tty1");
    for (const char* const command :
         {"for i in $(seq 32 126); do printf \"\\\\$(printf %o $i) \"; done >/dev/tty1",
          "seq 100 160 >/dev/tty1", "ls -l /bin | tail -n 5 >/dev/tty1"}) {
        guest.Run(command);
        // /dev/vcs1 gives the characters without attributes or line ends, so 80 * 25 = 2,000
        // bytes. A NUL looks like a space, and FindDifference would object to two characters with
        // one picture.
        std::string text = guest.Run("tr '\\000' ' ' </dev/vcs1");
        ASSERT_EQ(text.size(), kColumns * kRows);
        EXPECT_TRUE(client.WaitFor([&] { return FindDifference(client, text).empty(); }))
            << client.error() << "\n"
            << FindDifference(client, text);
    }
    // What follows needs the client, both for screenshots and to read the boot menu as text.
    if (!RealMachine::GetClientObstacle().empty()) {
        return guest.PowerOff();
    }
    EXPECT_TRUE(TakeScreenshot(guest) == client.pixels);

    // A timeout of -1 keeps the menu on the screen until a key is pressed, so there is time to
    // compare it.
    guest.Run(
        "printf 'menuentry \"A choice\" { true; }\\nmenuentry Another { true; }\\nset timeout=-1' "
        ">/boot/grub/grub.cfg; sync");
    guest.Send("reboot\n");
    std::string menu;
    // Text and picture are fetched anew at each try, because the guest is still restarting and
    // they may show different moments.
    EXPECT_TRUE(client.WaitFor([&] {
        guest.Ask("MKS.RefreshTextScreen");
        const std::vector<uint8_t> bytes =
            ReadBytes(guest.Ask("MKS").value_or(""), "characterData");
        menu.assign(bytes.begin(), bytes.end());
        std::ranges::replace(menu, '\0', ' ');
        return menu.size() == kColumns * kRows && menu.find("Another") != menu.npos &&
               FindDifference(client, menu).empty();
    })) << client.error()
        << "\n"
        << menu;
    guest.Ask("PowerState.InitiatePowerOff opType=2");
    EXPECT_EQ(guest.Wait(), 0);
}

// The guest's frame buffer is filled with noise from a disk.
constexpr int kWidth = 640;
constexpr int kHeight = 480;
constexpr size_t kPixels = size_t{kWidth} * kHeight;

struct Depth {
    int bits;
    uint32_t exact;  // what of a colour the guest gives; the rest is made up
    uint32_t (*read)(const uint8_t* pixel);  // as 0x00RRGGBB
};

constexpr Depth kDepths[] = {
    {8, 0xFCFCFC,  // the console's colours; the DAC has 6 bits for each part
     [](const uint8_t* pixel) {
         // Bits 4, 2 and 1 switch on red, green and blue, and 8 brightens all three: 12 is
         // 0xAA0000 + 0x555555 = 0xFF5555. Colour 6 is brown and not dark yellow, so it breaks the
         // pattern.
         const uint32_t index = *pixel;
         const uint32_t parts =
             (index & 4 ? 0xAA0000u : 0) | (index & 2 ? 0xAA00u : 0) | (index & 1 ? 0xAAu : 0);
         return index == 6 ? 0xAA5500u : parts + (index & 8 ? 0x555555u : 0);
     }},
    {16, 0xF8FCF8,
     [](const uint8_t* pixel) {
         const uint32_t value = pixel[0] | uint32_t{pixel[1]} << 8;
         // Moves the 5, 6 and 5 bits to the top of their bytes, so 0xFFFF gives 0xF8FCF8, the bits
         // that exact keeps.
         return (value & 0xF800) << 8 | (value & 0x07E0) << 5 | (value & 0x001F) << 3;
     }},
    {32, 0xFFFFFF,
     [](const uint8_t* pixel) {
         return pixel[0] | uint32_t{pixel[1]} << 8 | uint32_t{pixel[2]} << 16;
     }},
};

std::vector<uint8_t> MakeNoise(int bits) {
    // The depth is the seed, so the bytes written to the disk and those that Picture makes later
    // are the same.
    std::mt19937 random(static_cast<uint32_t>(bits));
    std::vector<uint8_t> bytes(kPixels * static_cast<size_t>(bits) / 8);
    for (uint8_t& byte : bytes) {
        // At 8 bits, only the 16 console colours that the table can translate are used.
        byte = static_cast<uint8_t>(random()) & (bits == 8 ? 0x0F : 0xFF);
    }
    return bytes;
}

// What people see of the noise.
class Picture {
  public:
    explicit Picture(const Depth& depth) : exact_(depth.exact) {
        const std::vector<uint8_t> noise = MakeNoise(depth.bits);
        for (size_t at = 0; at < noise.size(); at += static_cast<size_t>(depth.bits) / 8) {
            pixels_.push_back(depth.read(&noise[at]) & exact_);
        }
    }

    // How many pixels of another picture differ.
    size_t CountDifferences(const std::vector<uint32_t>& other) const {
        // A picture of another size, as before a change of mode has arrived, counts as wholly
        // different and isn't indexed.
        if (other.size() != kPixels) {
            return kPixels;
        }
        size_t differences = 0;
        for (size_t i = 0; i < kPixels; i++) {
            differences += (other[i] & exact_) != pixels_[i];
        }
        return differences;
    }

  private:
    const uint32_t exact_;
    std::vector<uint32_t> pixels_;
};

// The whole screen of an X server.
std::vector<uint32_t> GrabServer(const RealMachine& machine) {
    const std::string file = machine.Path("root.bgra");
    RunOnHost("xwd -silent -root | convert xwd:- -depth 8 bgra:" + file);
    std::vector<uint32_t> pixels(kPixels);
    std::ifstream(file, std::ios::binary)
        .read(reinterpret_cast<char*>(pixels.data()), kPixels * sizeof(uint32_t));
    for (uint32_t& pixel : pixels) {
        pixel &= 0xFFFFFF;
    }
    return pixels;
}

TEST(LinuxScreen, ShowsTheFrameBuffer) {
    SKIP_WITHOUT_LINUX();
    const ScreenPort screen;
    LinuxGuest guest(LinuxGuest::kOnAHCI + screen.Settings() +
                     "sata0:1.present = TRUE\nsata0:1.fileName = noise.vuvu\n"
                     "signal.suspendOnHUP = TRUE\n");
    std::ofstream noise(guest.Path("noise.raw"), std::ios::binary);
    // The noise for the depths lies end to end in the order of kDepths, which the loop with offset
    // below relies on.
    for (const Depth& depth : kDepths) {
        const std::vector<uint8_t> bytes = MakeNoise(depth.bits);
        noise.write(reinterpret_cast<const char*>(bytes.data()),
                    static_cast<std::streamsize>(bytes.size()));
    }
    noise.close();
    ASSERT_TRUE(guest.MakeDisk("noise.vuvu", 4, guest.Path("noise.raw")));

    const bool hasClient = RealMachine::GetClientObstacle().empty();
    const Xvfb server(std::to_string(kWidth) + "x" + std::to_string(kHeight) + "x24");
    const bool hasWindow =
        hasClient && !server.Name().empty() &&
        system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null && which xwd convert >/dev/null") ==
            0;
    // Set before the window's program and xwd start, as both inherit it.
    setenv("DISPLAY", server.Name().c_str(), 1);

    ASSERT_TRUE(guest.Boot());
    if (hasWindow) {
        ASSERT_EQ(system(("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py " +
                          guest.Path("vm.qev") + " >" + guest.Path("window.log") + " 2>&1 &")
                             .c_str()),
                  0);
    }
    size_t offset = 0;
    for (const Depth& depth : kDepths) {
        SCOPED_TRACE(depth.bits);
        const Picture picture(depth);
        const std::string mode = std::to_string(kWidth) + "x" + std::to_string(kHeight) + "x" +
                                 std::to_string(depth.bits);
        guest.Run("sed -i 's/^set gfxpayload=.*/set gfxpayload=" + mode +
                  "/' /boot/grub/grub.cfg; sync");
        guest.Send("reboot\n");
        ASSERT_TRUE(guest.AwaitShell());
        const std::unique_ptr<RfbClient> viewer = screen.Watch();
        // 307,200 pixels make 75, 150 and 300 blocks of 4,096 bytes, without remainder, so the
        // depths start at blocks 0, 75 and 225.
        const size_t blocks = kPixels * static_cast<size_t>(depth.bits) / 8 / 4096;
        guest.Run("noise=" + LinuxGuest::DiskOf(4) +
                  "; printf '\\033[?25l' >/dev/tty1; dd if=$noise of=/dev/fb0 bs=4096 skip=" +
                  std::to_string(offset) + " count=" + std::to_string(blocks));
        offset += blocks;

        EXPECT_TRUE(viewer->WaitFor([&] { return picture.CountDifferences(viewer->pixels) == 0; }))
            << viewer->error() << " " << picture.CountDifferences(viewer->pixels);
        if (hasClient) {
            EXPECT_EQ(picture.CountDifferences(TakeScreenshot(guest)), 0u);
        }
        if (hasWindow) {
            // The window is polled with pauses of 0.1 s, up to 500 times, so that it can catch up
            // before the check that counts.
            for (int i = 0; i < 500 && picture.CountDifferences(GrabServer(guest)) != 0; i++) {
                usleep(100'000);
            }
            EXPECT_EQ(picture.CountDifferences(GrabServer(guest)), 0u);
        }
    }

    // Whoever watches is told of a suspend by the end of the connection, and finds the picture
    // again.
    const std::unique_ptr<RfbClient> viewer = screen.Watch();
    kill(guest.Pid(), SIGHUP);
    EXPECT_FALSE(viewer->WaitFor([] { return false; }));
    ASSERT_EQ(guest.Wait(), 0);
    ASSERT_TRUE(guest.Start());
    const std::unique_ptr<RfbClient> next = screen.Watch();
    // The last depth of the loop is what the frame buffer held when the guest was suspended.
    const Picture last(std::end(kDepths)[-1]);
    EXPECT_TRUE(next->WaitFor([&] { return last.CountDifferences(next->pixels) == 0; }))
        << next->error();
    guest.PowerOff();
}

}  // namespace
