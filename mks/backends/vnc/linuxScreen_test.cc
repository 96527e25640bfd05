// What a Linux guest has on its text console is what a VNC client sees.
#include <map>

#include "lib/image/imageUtil.h"
#include "lib/misc/testing/testPort.h"
#include "lib/vnc/testing/rfbClient.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

constexpr size_t kColumns = 80;
constexpr size_t kRows = 25;

// The picture of one character, as text.
std::string Cell(const RfbClient& client, size_t column, size_t row) {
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
    return cell;
}

// Without knowing the font: equal characters look the same, and different ones don't. Returns the
// first place where that doesn't hold.
std::string FindDifference(const RfbClient& client, const std::string& text) {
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
    const size_t start = fields.find(name + ": \"");
    for (size_t at = start + name.size() + 3; start != fields.npos && fields[at] != '"'; at++) {
        if (fields[at] != '\\') {
            bytes.push_back(static_cast<uint8_t>(fields[at]));
        } else if (const char next = fields[++at]; next >= '0' && next <= '7') {
            bytes.push_back(static_cast<uint8_t>(std::stoi(fields.substr(at, 3), nullptr, 8)));
            at += 2;
        } else {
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
    if (image.stride == image.width * sizeof(uint32_t)) {
        memcpy(pixels.data(), image.data.get(), pixels.size() * sizeof(uint32_t));
    }
    for (uint32_t& pixel : pixels) {
        pixel &= 0xFFFFFF;
    }
    return pixels;
}

TEST(LinuxScreen, ShowsTheTextConsole) {
    const TestPort port;
    LinuxGuest guest(LinuxGuest::kOnAHCI + "RemoteDisplay.vnc.enabled = TRUE\n" +
                     "RemoteDisplay.vnc.port = " + std::to_string(port.Number()) + "\n");
    SKIP_WITHOUT_LINUX();
    ASSERT_TRUE(guest.Boot());
    RfbClient client(RfbSocket::Connect("127.0.0.1", port.Number()));
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_ZRLE, RFB_COPY_RECT, RFB_CURSOR, RFB_DESKTOP_SIZE});

    // Every character, then lines that scroll; the kernel's cursor would cover one.
    guest.Run("printf '\\033[?25l\\033[2J\\033[H' >/dev/tty1");
    for (const char* const command :
         {"for i in $(seq 32 126); do printf \"\\\\$(printf %o $i) \"; done >/dev/tty1",
          "seq 100 160 >/dev/tty1", "ls -l /bin | tail -n 5 >/dev/tty1"}) {
        guest.Run(command);
        std::string text = guest.Run("tr '\\000' ' ' </dev/vcs1");
        ASSERT_EQ(text.size(), kColumns * kRows);
        EXPECT_TRUE(client.WaitFor([&] { return FindDifference(client, text).empty(); }))
            << client.error() << "\n"
            << FindDifference(client, text);
    }
    if (RealMachine::GetClientObstacle().empty()) {
        EXPECT_TRUE(TakeScreenshot(guest) == client.pixels);
    }
    guest.PowerOff();
}

}  // namespace
