// A running machine draws 3D: a program in a Linux guest does what a driver does, and a VNC viewer
// sees the scene on the guest's screen.
#include <signal.h>

#include <fstream>

#include "devices/svga/testing/svgaDXDriver.h"
#include "devices/svga/testing/svgaGLGuest.h"
#include "lib/misc/testing/testPort.h"
#include "lib/vnc/testing/rfbClient.h"
#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/svgaTape.h"

namespace {

constexpr uint32_t kWidth = 640;
constexpr uint32_t kHeight = 480;
constexpr uint32_t kScreen = 0;
// The machine has 512 MB, of which its kernel uses the first ones.
constexpr char kKernelArguments[] = "mem=320M";
constexpr char kDriversMemory[] = "0x16000000";

class Linux3D : public svga3dDriver::DXDriver<svgaTape::Recorder<svgaGLGuest::Guest>> {
  protected:
    // Draws the scene to a screen, with a pause in the middle.
    std::vector<uint8_t> RecordScene(const DXScene& scene, std::vector<uint32_t>* picture) {
        PowerOn("mks.enable3d = TRUE\nmemsize = 64\n");
        StartTape();
        StartDriver();
        svga3dDriver::DXContext context =
            Begin(0, scene, kWidth, kHeight, SVGA3D_SURFACE_SCREENTARGET);
        Put(1124, {kScreen, kWidth, kHeight, 0, 0, 1, 0});
        Put(1126, {kScreen, context.target.sid, 0, 0});
        for (size_t i = 0; i < scene.draws.size(); i++) {
            if (i == scene.draws.size() / 2) {
                Pause();
            }
            Draw(&context, scene.draws[i]);
        }
        Put(1127, {kScreen, 0, 0, kWidth, kHeight});
        EXPECT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();
        std::vector<uint8_t> tape = TakeTape();
        *picture = Finish(context);
        TearDown();
        return tape;
    }
};

TEST_F(Linux3D, ViewersSeeWhatTheGuestDraws) {
    SKIP_WITHOUT_LINUX();
    if (!HasGL()) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    std::vector<uint32_t> expected;
    const std::vector<uint8_t> tape = RecordScene(
        DXScene_Read(QEV_SOURCE_DIR "/mks/hostops/shim/shimScene_test.cases/scene-dx10"),
        &expected);

    const TestPort port;
    setenv("EGL_PLATFORM", "surfaceless", 1);
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + R"(
sata0:2.present = TRUE
sata0:2.fileName = tape.vuvu
virtualHW.version = 16
signal.suspendOnHUP = TRUE
mks.enable3d = TRUE
mks.enableEGL = TRUE
mks.gl.allowBlacklistedDrivers = TRUE
RemoteDisplay.vnc.enabled = TRUE
RemoteDisplay.vnc.port = )" + std::to_string(port.Number()) +
                         "\n",
                     kKernelArguments);
    std::ofstream(guest.Path("tape.raw"), std::ios::binary)
        .write(reinterpret_cast<const char*>(tape.data()), static_cast<std::streamsize>(tape.size()));
    ASSERT_TRUE(guest.MakeDisk("tape.vuvu", static_cast<int>(tape.size() >> 20) + 1,
                               guest.Path("tape.raw")));
    ASSERT_TRUE(guest.Boot());
    const auto play = [&guest](int part) {
        return guest.Run("guestTools svga /dev/sdb " + std::string(kDriversMemory) + " " +
                         std::to_string(part));
    };
    guest.Run("mkdir -p /tmp/tools && mount -t iso9660 /dev/sr0 /tmp/tools && "
              "cp /tmp/tools/guestTools /bin");
    play(0);
    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    play(1);

    RfbClient viewer(RfbSocket::Connect("127.0.0.1", port.Number()));
    ASSERT_TRUE(viewer.Open()) << viewer.error();
    const auto countDifferences = [&] {
        std::vector<uint32_t> seen = viewer.pixels;
        std::vector<uint32_t> drawn = expected;
        for (uint32_t& pixel : drawn) {
            pixel &= 0xFFFFFF;
        }
        return viewer.width == int{kWidth} && viewer.height == int{kHeight}
                   ? DXScene_CountDifferences(seen, drawn)
                   : UINT32_MAX;
    };
    EXPECT_TRUE(viewer.WaitFor([&] { return countDifferences() == 0; }))
        << viewer.error() << ", differences: " << countDifferences() << ", see "
        << DXScene_WritePicture("viewer", viewer.pixels, static_cast<uint32_t>(viewer.width));

    guest.Run("guestTools svgaOff " + std::string(kDriversMemory));
    guest.ExpectCleanLog();
    guest.PowerOff();
}

}  // namespace
