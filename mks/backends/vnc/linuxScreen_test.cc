// What a Linux guest has on its text console is what a VNC client sees.
#include <map>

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
    guest.PowerOff();
}

}  // namespace
