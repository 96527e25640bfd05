// A running machine draws 3D: a program in a Linux guest does what a driver does, and a VNC viewer
// sees the scenes on the guest's screen.
#include <signal.h>
#include <unistd.h>

#include <bit>
#include <fstream>

#include "devices/svga/testing/svgaDXDriver.h"
#include "devices/svga/testing/svgaGLGuest.h"
#include "devices/svga/testing/svgaLegacyDriver.h"
#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/x11/testing/xvfb.h"
#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/screenPort.h"
#include "monitor/boot/testing/svgaTape.h"

namespace {

constexpr uint32_t kWidth = 640;
constexpr uint32_t kHeight = 480;
constexpr char kMachine[] = "mks.enable3d = TRUE\nmemsize = 64\n";

// What a driver has done to show a scene, with a pause in the middle of it.
struct Recording {
    std::vector<uint8_t> tape;
    std::vector<uint32_t> picture;
};

using Machine = svgaTape::Recorder<svgaGLGuest::Guest>;

template <typename Driver>
class SceneRecorder : public Driver {
  public:
    void TestBody() override {}
    ~SceneRecorder() override { this->TearDown(); }

    using Driver::HasGL;

  protected:
    void PutPlain(uint32_t id, const std::vector<uint32_t>& words) {
        svga3dDriver::Driver<Machine>::Put(id, words);
    }
    void Begin() {
        this->PowerOn(kMachine);
        this->StartTape();
    }
    void ShowOnScreen(uint32_t sid) {
        this->PutPlain(1124, {0, kWidth, kHeight, 0, 0, 1, 0});
        this->PutPlain(1126, {0, sid, 0, 0});
    }
    void Update() {
        this->PutPlain(1127, {0, 0, 0, kWidth, kHeight});
        EXPECT_EQ(this->Flush(), SVGA_CB_COMPLETED) << this->ErrorOffset();
    }
    template <typename Draws, typename DrawOne>
    void DrawAll(const Draws& draws, DrawOne drawOne) {
        for (size_t i = 0; i < draws.size(); i++) {
            if (i == draws.size() / 2) {
                this->Pause();
            }
            drawOne(draws[i]);
        }
    }
};

class DXRecorder : public SceneRecorder<svga3dDriver::DXDriver<Machine>> {
  public:
    Recording Record(const DXScene& scene) {
        return RecordWith(scene, [&](svga3dDriver::DXContext* context) {
            DrawAll(scene.draws, [&](const DXSceneDraw& draw) { Draw(context, draw); });
        });
    }

  protected:
    template <typename DrawScene>
    Recording RecordWith(const DXScene& scene, DrawScene drawScene) {
        SceneRecorder::Begin();
        StartDriver();
        svga3dDriver::DXContext context =
            DXDriver::Begin(0, scene, kWidth, kHeight, SVGA3D_SURFACE_SCREENTARGET);
        ShowOnScreen(context.target.sid);
        drawScene(&context);
        Update();
        std::vector<uint8_t> tape = TakeTape();
        return {std::move(tape), Finish(context)};
    }
};

// Bars beside each other, drawn by one buffer, with a shader each that software GL compiles for
// long.
class SlowRecorder : public DXRecorder {
  public:
    static constexpr uint32_t kBars = 8;

    Recording Record(const DXScene& scene) {
        return RecordWith(scene, [&](svga3dDriver::DXContext* context) {
            for (uint32_t i = 0; i < kBars; i++) {
                const DXSceneDraw bar = MakeBar(scene.draws[0], i);
                Bind(context, bar);
                Put(SVGA_CMD_DX_DRAW_INDEXED, {static_cast<uint32_t>(bar.indexes.size()), 0, 0});
            }
            EXPECT_EQ(Flush(context->cid), SVGA_CB_COMPLETED) << ErrorOffset();
            Pause();
        });
    }

  private:
    static DXSceneDraw MakeBar(const DXSceneDraw& model, uint32_t number) {
        DXSceneDraw bar;
        bar.blend = model.blend;
        bar.blend.targets[0].blendEnable = 0;
        bar.rasterizer = model.rasterizer;
        bar.depthStencil = model.depthStencil;
        bar.depthStencil.depthEnable = bar.depthStencil.stencilEnable = 0;
        bar.shaders = {
            SM4Stream(SM4_VS_4_0, {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
                                   SM4Instr(SM4_OP_DCL_OUTPUT_SIV,
                                            {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
                                   SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0,
                                                         SM4Src(SM4_OPERAND_INPUT), 0}),
                                   SM4Instr(SM4_OP_RET)}),
            MakeShader(number)};
        bar.constants[1] = {100, 10, 7, 3};
        bar.elements = {{0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0}};
        bar.vertexStride = 4 * sizeof(float);
        const auto edge = [](uint32_t i) { return 2.0F * static_cast<float>(i) / kBars - 1; };
        const float left = edge(number), right = edge(number + 1);
        bar.vertices = {left, 1, 0, 1, right, 1, 0, 1, left, -1, 0, 1, right, -1, 0, 1};
        bar.indexes = {0, 1, 2, 2, 1, 3, 0, 2, 1, 2, 3, 1};  // either side
        return bar;
    }
    // The quotients come to zero.
    static SM4Tokens MakeShader(uint32_t number) {
        constexpr uint32_t kFour = 0x4002, kDivisions = 60;
        const auto bits = [](uint32_t value) {
            return std::bit_cast<uint32_t>(static_cast<float>(value) / (kBars - 1));
        };
        return SM4Stream(
            SM4_PS_4_0,
            {SM4Instr(SM4_OP_DCL_CONSTANT_BUFFER, {SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 1}),
             SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
             SM4Instr(SM4_OP_DCL_TEMPS, {2}),
             SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), 0, kFour, 0, 0, 0, 0}),
             SM4Repeat(kDivisions,
                       SM4Instr(SM4_OP_UDIV, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Dst(SM4_OPERAND_TEMP),
                                              1, SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 0,
                                              SM4Src(SM4_OPERAND_TEMP), 0})),
             SM4Instr(SM4_OP_UTOF, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
             SM4Instr(SM4_OP_ADD,
                      {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0, kFour,
                       bits(number), bits(kBars - 1 - number), bits(number % 2), bits(kBars - 1)}),
             SM4Instr(SM4_OP_RET)});
    }
};

// A legacy context doesn't draw to a screen, but what it draws is copied there.
class LegacyRecorder : public SceneRecorder<svgaLegacyDriver::Driver<Machine>> {
  public:
    Recording Record(ShaderCase scene) {
        SceneRecorder::Begin();
        StartLegacyDriver();
        const uint32_t screen = NewId();
        const svga3dDriver::Mob memory = DefineMob(kWidth * kHeight * 4);
        Put(SVGA_CMD_DEFINE_GB_SURFACE, screen, uint32_t{SVGA3D_SURFACE_SCREENTARGET},
            uint32_t{SVGA3D_X8R8G8B8}, 1u, 0u, 0u, Svga3dExtent{kWidth, kHeight, 1});
        Put(SVGA_CMD_BIND_GB_SURFACE, screen, memory.id);
        ShowOnScreen(screen);

        scene.width = kWidth;
        scene.height = kHeight;
        const auto device = MakeDevice(0);
        LegacyDrawer drawer(scene, device.get());
        DrawAll(scene.draws, [&](const ShaderCaseDraw& draw) { drawer.Draw(draw); });
        Put(SVGA_CMD_COPY_SURFACE, Svga3dImageId{drawer.Target(), 0, 0},
            Svga3dImageId{screen, 0, 0}, Svga3dCopyRegion{0, 0, 0, kWidth, kHeight, 1, 0, 0, 0});
        Update();
        std::vector<uint8_t> tape = TakeTape();
        return {std::move(tape), drawer.Read()};
    }
};

class Linux3D : public testing::Test {
  protected:
    // The machine has 512 MB, of which its kernel uses the first ones.
    static constexpr char kKernelArguments[] = "mem=320M";
    static inline const std::string kDriversMemory = "0x16000000";
    static constexpr int kTapeMegabytes = 16;
    static constexpr char kInstallTools[] =
        "mkdir -p /tmp/tools && mount -r -t iso9660 /dev/sr0 /tmp/tools && "
        "cp /tmp/tools/guestTools /bin";

    std::string Settings() const {
        return LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + R"(
sata0:2.present = TRUE
sata0:2.fileName = tape0.vuvu
virtualHW.version = 16
signal.suspendOnHUP = TRUE
mks.enable3d = TRUE
mks.gl.allowBlacklistedDrivers = TRUE
)" + screen_.Settings();
    }
    // The disk "tape0.vuvu" and so on. Returns the guest's command that plays it.
    static std::string Insert(LinuxGuest* guest, int number, const std::vector<uint8_t>& tape) {
        const int megabytes = kTapeMegabytes + number;
        const std::string name = "tape" + std::to_string(number);
        const std::string raw = guest->Path(name + ".raw");
        std::ofstream(raw, std::ios::binary)
            .write(reinterpret_cast<const char*>(tape.data()),
                   static_cast<std::streamsize>(tape.size()));
        EXPECT_LE(tape.size(), size_t{kTapeMegabytes} << 20);
        EXPECT_TRUE(guest->MakeDisk(name + ".vuvu", megabytes, raw));
        return "guestTools svga " + LinuxGuest::DiskOf(megabytes) + " " + kDriversMemory;
    }
    void ExpectSeen(std::vector<uint32_t> picture) const {
        for (uint32_t& pixel : picture) {
            pixel &= 0xFFFFFF;
        }
        const std::unique_ptr<RfbClient> viewer = screen_.Watch();
        const bool isSeen = viewer->WaitFor([&] {
            return viewer->width == int{kWidth} && viewer->height == int{kHeight} &&
                   DXScene_CountDifferences(viewer->pixels, picture) == 0;
        });
        EXPECT_TRUE(isSeen) << viewer->error() << ", see "
                            << DXScene_WritePicture("seen", viewer->pixels,
                                                    static_cast<uint32_t>(viewer->width))
                            << " and " << DXScene_WritePicture("drawn", picture, kWidth);
    }

  private:
    const ScreenPort screen_;
};

TEST_F(Linux3D, ViewersSeeWhatTheGuestDraws) {
    SKIP_WITHOUT_LINUX();
    if (!DXRecorder::HasGL()) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    const std::string cases = QEV_SOURCE_DIR "/mks/";
    std::vector<Recording> recordings;  // one machine at a time
    recordings.push_back(DXRecorder().Record(
        DXScene_Read(cases + "renderers/shim/shimScene_test.cases/scene-dx10")));
    recordings.push_back(LegacyRecorder().Record(
        ShaderCases_Read(cases + "renderers/gl/glLegacy_test.cases/scene-fixed.txt").at(0)));

    setenv("EGL_PLATFORM", "surfaceless", 1);
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
    LinuxGuest guest(Settings() +
                         "mks.enableEGL = TRUE\n"
                         "sata0:3.present = TRUE\n"
                         "sata0:3.fileName = tape1.vuvu\n",
                     kKernelArguments);
    const std::string plays[] = {Insert(&guest, 0, recordings[0].tape),
                                 Insert(&guest, 1, recordings[1].tape)};
    ASSERT_TRUE(guest.Boot());
    guest.Run(kInstallTools);
    for (size_t i = 0; i < recordings.size(); i++) {
        SCOPED_TRACE(i);
        const std::string& play = plays[i];
        guest.Run(play + " 0");
        kill(guest.Pid(), SIGHUP);
        ASSERT_EQ(0, guest.Wait());
        ASSERT_TRUE(guest.Start());
        guest.Run(play + " 1");
        ExpectSeen(recordings.at(i).picture);
        guest.Run("guestTools svgaOff " + kDriversMemory);
    }
    guest.ExpectCleanLog();
    guest.PowerOff();
}

// The machine is suspended in the middle of a buffer that takes long, and draws the rest when it
// goes on. It is also switched off in the middle of one.
TEST_F(Linux3D, IsSavedWhileShadersCompile) {
    SKIP_WITHOUT_LINUX();
    if (!DXRecorder::HasGL()) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);  // which recording fills
    const Recording recording = SlowRecorder().Record(
        DXScene_Read(QEV_SOURCE_DIR "/mks/renderers/shim/shimScene_test.cases/scene-dx10"));
    setenv("EGL_PLATFORM", "surfaceless", 1);
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
    LinuxGuest guest(Settings() + "mks.enableEGL = TRUE\n", kKernelArguments);
    const std::string play = Insert(&guest, 0, recording.tape);
    ASSERT_TRUE(guest.Boot());
    guest.Run(kInstallTools);
    const auto beginToPlay = [&] {
        guest.Run("(" + play + " 0; touch /tmp/played) >/dev/null 2>&1 &");
        sleep(1);
    };
    beginToPlay();
    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    guest.Run("while ! test -e /tmp/played; do sleep 1; done; " + play + " 1");
    ExpectSeen(recording.picture);
    guest.Run("guestTools svgaOff " + kDriversMemory);

    beginToPlay();
    guest.ExpectCleanLog();
    guest.PowerOff();
}

// The X server goes in the middle of a scene. 3D waits until the host can draw it again, and the
// guest runs on: first on another server, after a suspension, and then by EGL.
TEST_F(Linux3D, GuestsOutliveTheServerThatDraws) {
    SKIP_WITHOUT_LINUX();
    if (!DXRecorder::HasGL()) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    const Recording recording = DXRecorder().Record(
        DXScene_Read(QEV_SOURCE_DIR "/mks/renderers/shim/shimScene_test.cases/scene-dx10"));
    if (system("/usr/bin/python3 -c 'import Xlib' 2>/dev/null")) {
        GTEST_SKIP() << "needs python3-xlib";
    }
    std::string obstacle = RealMachine::GetClientObstacle();
    const auto server = obstacle.empty() ? Xvfb::StartAlone("1024x768x24", &obstacle) : nullptr;
    if (!server) {
        GTEST_SKIP() << obstacle;
    }
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
    LinuxGuest guest(Settings(), kKernelArguments);
    const std::string play = Insert(&guest, 0, recording.tape);
    const std::string library = guest.Path("libEGL.so");
    const std::vector<std::string> options = {"-s", "vmgl.libEGL=" + library};
    ASSERT_TRUE(guest.Start(options));
    ASSERT_TRUE(guest.AwaitShell());
    guest.Run(kInstallTools);
    const std::string stop = "guestTools svgaOff " + kDriversMemory;
    const auto drawWithoutServer = [&](Xvfb* lost) {
        guest.Run(play + " 0");
        EXPECT_EQ(system(("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/window.py " +
                          guest.Path("vm.qev") + " >/dev/null 2>&1 &")
                             .c_str()),
                  0);
        guest.AwaitLog("GLWindow: successfully started");
        lost->Kill();
        guest.AwaitLog("3D waits for it");
        guest.Run(stop);
        guest.Run("(" + play + " 0 && " + play + " 1) >/dev/null 2>&1 &");
        EXPECT_EQ(guest.Run("echo runs"), "runs\n");
    };
    const auto expectScene = [&] {
        guest.Run("wait");
        ExpectSeen(recording.picture);
        guest.Run(stop);
    };

    drawWithoutServer(server.get());
    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    Xvfb next("1024x768x24", server->Name());
    ASSERT_EQ(next.Name(), server->Name());
    ASSERT_TRUE(guest.Start(options));
    expectScene();

    drawWithoutServer(&next);
    ASSERT_EQ(symlink("/usr/lib/x86_64-linux-gnu/libEGL.so.1", library.c_str()), 0);
    expectScene();
    guest.ExpectCleanLog();
    guest.PowerOff();
}

}  // namespace
