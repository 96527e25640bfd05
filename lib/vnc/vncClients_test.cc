// The server with other people's clients: they must show the same picture, and type the same keys.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <thread>

#include "lib/crypto/des.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/vnc/testing/rfbClient.h"
#include "lib/vnc/testing/vncTestServer.h"

namespace {

constexpr int kWidth = 400;
constexpr int kHeight = 300;

bool HasProgram(const std::string& name) {
    return system(("command -v " + name + " >/dev/null").c_str()) == 0;
}

// The parameter is the password, empty for a server without one. Each test has its own server,
// directory and picture, so no keys or files carry over from another.
class VNCClients : public testing::TestWithParam<const char*> {
  protected:
    VNCClients() : server_(kWidth, kHeight, MakeConfig()) {
        server_.Show({0, 0, kWidth, kHeight}, [&](uint32_t* pixels) {
            for (uint32_t y = 0; y < kHeight; y++) {
                for (uint32_t x = 0; x < kWidth; x++) {
                    // The left half consists of cells of 4 by 4 pixels in two colours. In the top
                    // row cell 3 gives 3 ^ 0 = 3, a multiple of 3, and is white; cell 1 is blue.
                    const uint32_t text = (x / 4 ^ y / 4) % 3 == 0 ? 0xFFFFFF : 0x204060;
                    // The right half is a smooth slope: x = 300, y = 100 gives red 100, green 50
                    // and blue 128, which is 0x643280. Red stays below 200 and green below 150, so
                    // neither spills into the next channel.
                    expected_.push_back(x < 200 ? text : (x - 200) << 16 | y / 2 << 8 | 0x80);
                }
            }
            std::ranges::copy(expected_, pixels);
        });
        // VNC's password files hide the password with a key that everybody knows.
        const DesBlock hidden =
            Des_CryptBlock(Des_SetKey("\x17\x52\x6b\x06\x23\x4e\x58\x07", DesMode::Encrypt),
                           std::array<uint8_t, DES_BLOCK_SIZE>{'s', 'e', 'c', 'r', 'e', 't'});
        // The stream is a temporary: the file is closed at the end of this statement, so it is
        // complete before a client reads it.
        std::ofstream(directory_.Path("password"))
            .write(reinterpret_cast<const char*>(hidden.data()), hidden.size());
    }
    // Static, since the constructor calls it to make server_, before the object is complete.
    static VNCServerConfig MakeConfig() {
        VNCServerConfig config = {.name = "test"};
        if (std::string_view(GetParam()) != "") {
            config.key = Des_SetKey(GetParam(), DesMode::Encrypt);
        }
        return config;
    }

    // Runs a shell command in the directory, with $port, $display (the port counted from 5900) and
    // $password, which names a file or nothing.
    void Run(const std::string& command) {
        const int port = server_.port();
        // Port 40000 gives display 34100. The parentheses make the command one subshell, so that
        // all its output goes to the log and an EXIT trap set in it runs when it ends.
        const std::string line = "cd " + directory_.Path() + "; port=" + std::to_string(port) +
                                 "; display=" + std::to_string(port - 5900) + "; password=" +
                                 (std::string_view(GetParam()) == "" ? "" : "password") + "; (" +
                                 command + "\n) >log 2>&1";
        // A failure here leaves only Run; the calling test goes on with whatever files there are.
        ASSERT_EQ(system(line.c_str()), 0) << line << "\n"
                                           << std::ifstream(directory_.Path("log")).rdbuf();
    }
    // The mean difference of a channel between an image file and the picture.
    double Difference(const std::string& image) {
        Run("convert " + image + " -depth 8 rgb:raw");
        std::ifstream file(directory_.Path("raw"));
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        // The right size is 400 * 300 * 3 = 360000 bytes. No real mean exceeds 255, so 256 misses
        // every limit, also when convert has written nothing.
        if (bytes.size() != expected_.size() * 3) {
            return 256;
        }
        double sum = 0;
        for (size_t i = 0; i < bytes.size(); i++) {
            // The file has red, green and blue in turn: the shifts are 16, 8 and 0, and the cast
            // drops the channels above.
            const auto wanted = static_cast<uint8_t>(expected_[i / 3] >> (16 - i % 3 * 8));
            sum += std::abs(static_cast<uint8_t>(bytes[i]) - wanted);
        }
        return sum / static_cast<double>(bytes.size());
    }

    std::vector<uint32_t> expected_;
    const TestDirectory directory_;
    VNCTestServer server_;
};

TEST_P(VNCClients, Snapshots) {
    if (!HasProgram("gvnccapture") || !HasProgram("vncsnapshot") || !HasProgram("convert")) {
        GTEST_SKIP() << "needs gvnccapture, vncsnapshot and ImageMagick";
    }
    if (std::string_view(GetParam()) == "") {  // it asks a person for passwords
        Run("timeout 100 gvnccapture 127.0.0.1:$display a.png");
        EXPECT_EQ(Difference("a.png"), 0);
    }
    Run("timeout 100 vncsnapshot -allowblank -quality 100 ${password:+-passwd $password} "
        "127.0.0.1:$display b.jpg");
    EXPECT_LT(Difference("b.jpg"), 3);  // which is JPEG's
}

TEST_P(VNCClients, Viewer) {
    if (!HasProgram("xtigervncviewer") || !HasProgram("Xvfb") || !HasProgram("xdotool") ||
        !HasProgram("convert")) {
        GTEST_SKIP() << "needs xtigervncviewer, Xvfb, xdotool and ImageMagick";
    }
    // Xvfb chooses a display and writes its number to descriptor 3, the file "screen", for which
    // the loop waits up to 10 seconds. The trap ends both programs when the script is done. Button
    // 4 is a step of the wheel, and the pauses give the picture and the keys time to arrive.
    Run(R"(
        exec 3>screen; setpriv --pdeathsig KILL Xvfb -displayfd 3 -screen 0 800x600x24 3>&3 & x=$!
        trap 'kill $viewer $x; wait' EXIT
        for i in $(seq 100); do [ -s screen ] && break; sleep 0.1; done
        export DISPLAY=:$(cat screen)
        xtigervncviewer 127.0.0.1::$port -MenuKey= ${password:+-PasswordFile=$password} & viewer=$!
        window=$(timeout 100 xdotool search --sync --onlyvisible --name 'TigerVNC$' | tail -1)
        xdotool windowfocus --sync $window mousemove --window $window 50 60 click 4
        sleep 2
        xdotool type 'a%'
        sleep 1
        import -window $window c.png)");
    // The viewer may get photographs with small losses.
    EXPECT_LT(Difference("c.png"), 3);
    // The codes are hexadecimal: 1e is the A key, 2a the left Shift, and 6 the key that has 5 and
    // % on a US keyboard.
    EXPECT_EQ(server_.TakeKeys(), "1e -1e 2a 6 -2a -6 ");
    EXPECT_EQ(server_.LastPointer().x, 50);
    EXPECT_EQ(server_.LastPointer().y, 60);
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutPassword, VNCClients, testing::Values("", "secret"));

// Forty clients, of which every fourth one never reads.
TEST(VNCServer, ServesManyClientsAtOnce) {
    VNCTestServer server(kWidth, kHeight, {.maxFps = 60});
    // Declared after the server, so the clients are destroyed first, also when an ASSERT ends the
    // test early.
    std::vector<std::unique_ptr<RfbClient>> clients;
    for (int i = 0; i < 40; i++) {
        clients.push_back(
            std::make_unique<RfbClient>(RfbSocket::Connect("127.0.0.1", server.port())));
        ASSERT_TRUE(clients.back()->Open()) << clients.back()->error();
        // Clients 0, 4, 8 and so on, which never read, all get raw pixels, the encoding that fills
        // their connections soonest.
        clients.back()->SetEncodings({i % 2 == 0 ? RFB_RAW : RFB_ZRLE});
        for (int request = 0; request < 100; request++) {
            clients.back()->RequestUpdate(false);
        }
    }
    for (uint32_t colour = 1; colour <= 5; colour++) {
        server.Show({0, 0, kWidth, kHeight},
                    [&](uint32_t* pixels) { std::fill_n(pixels, kWidth * kHeight, colour); });
        // All readers must have this colour before the next one is drawn. A server that waits for
        // the clients that don't read fails here.
        for (size_t i = 0; i < clients.size(); i++) {
            if (i % 4 != 0) {
                ASSERT_TRUE(clients[i]->WaitFor([&] {
                    return clients[i]->At(kWidth - 1, kHeight - 1) == colour;
                })) << clients[i]->error();
            }
        }
    }
}

}  // namespace
