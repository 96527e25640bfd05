// A guest that uses the adapter at random, from its ports and its BARs to its commands, in both of
// its generations, while it is suspended and resumed, and while its renderer changes.
//
// QEV_TEST_COMMANDS says how many steps there are, QEV_TEST_SEED which.
#include <random>

#include "devices/svga/svgaScreen.h"
#include "devices/svga/testing/svgaGuest.h"
#include "qev/calls/graphics.h"

namespace {

using svgaGuest::kBdf;
using svgaGuest::kCommands;
using svgaGuest::kHeader;
using svgaGuest::kHeaderStep;
using svgaGuest::kPorts;
using svgaGuest::Words;

uint32_t GetSetting(const char* name, uint32_t otherwise) {
    const char* const text = getenv(name);
    return text != nullptr ? static_cast<uint32_t>(strtoul(text, nullptr, 0)) : otherwise;
}

constexpr uint32_t kMin = SVGA_FIFO_REGISTERS;  // words
constexpr uint32_t kMax = kMin + 300;

class RandomGuest : public svgaGuest::Guest {
  protected:
    void SetUp() override {}

    uint32_t Below(uint32_t end) { return static_cast<uint32_t>(engine_() % end); }
    bool OneIn(uint32_t n) { return Below(n) == 0; }
    uint32_t Number() {
        constexpr uint32_t kEdges[] = {0,      1,      2,          3,          31,         32,
                                       4096,   0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF,
                                       0x1000, 0x7FFF, 0x10000,    0xFFFFF000};
        return OneIn(3) ? kEdges[Below(std::size(kEdges))]
               : OneIn(8) ? static_cast<uint32_t>(engine_())
                          : Below(700);
    }

    static std::atomic<uint32_t>& Fifo(uint32_t word) { return svgaUser.fifo[word]; }

    void Place() {
        WriteConfig(kBdf, PCI_REG_BAR0, kPorts);
        WriteConfig(kBdf, PCI_REG_BAR1, svgaGuest::kFrameBuffer);
        WriteConfig(kBdf, PCI_REG_BAR2, svgaGuest::kFifo);
        WriteConfig(kBdf, PCI_REG_COMMAND, kPCICommandIO | kPCICommandMemory);
    }

    void StartFifo() {
        constexpr uint32_t kMins[] = {4, 9, 16, 288, 290, kMin, kMin, kMin, kMin, kMin};
        const uint32_t min = kMins[Below(std::size(kMins))];
        const Words registers = {min * 4, kMax * 4, min * 4, min * 4};
        for (uint32_t i = 0; i < registers.size(); i++) {
            Fifo(i) = registers[i];
        }
        Set(SVGA_REG_CONFIG_DONE, 1);
    }

    void Put(const Words& words) {
        uint32_t next = Fifo(SVGA_FIFO_NEXT_CMD) / 4;
        const uint32_t min = Fifo(SVGA_FIFO_MIN) / 4, max = Fifo(SVGA_FIFO_MAX) / 4;
        if (min >= max || max > 0x8000 || next < min || next >= max) {
            return;
        }
        for (const uint32_t word : words) {
            Fifo(next) = word;
            next = next + 1 == max ? min : next + 1;
        }
        Fifo(SVGA_FIFO_NEXT_CMD) = next * 4;
    }

    Words Command() {
        Words words;
        switch (Below(14)) {
            case 0:
                return {34, 28, Below(3), 3, 64 + Below(700), 32, Number(), Number()};
            case 1:
                return {34, 44, Below(3), 3, 64, 32, 0, 0, kSVGAGMRFrameBuffer, Below(4) << 12, 256, 0};
            case 2:
                return {34, 44, Below(3), 11 | Below(2) << 4, 640, 480, 0, 0, 0xFFFFFFFF, 0, 0, 0};
            case 3:
                return {36, kSVGAGMRFrameBuffer, Number(), Number(),
                        8 * Below(5) | Below(33) << 8};
            case 4:
                return {36, Below(3), Below(3) * 100, 256, 0x1820};
            case 5:
                return {37, Below(10), Below(10), Below(70), Below(40), Below(99), Below(99), Below(3)};
            case 6:
                return {38, Below(10), Below(10), Below(70), Below(40), Below(99), Below(99), Below(3)};
            case 7:
                return {41, Below(4), Below(20)};
            case 8:
                words = {42, Below(4), Below(8), Below(4), 1 + Below(4)};
                for (int i = 0; i < 8; i++) {
                    words.push_back(Below(0x500));
                }
                return words;
            case 9: {  // an overlay
                words = {33, 0, 0, 0x20001, Below(5)};
                constexpr uint32_t kFormats[] = {0x32595559, 0x32315659, 0x59565955, 5};
                const uint32_t w = 2 * Below(20), h = 2 * Below(20);
                const Words values = {1,     0,         Number(), kFormats[Below(4)], 0, 0, w, h,
                                      0,     0,         w,        h,                  Number(), Number(), 1 + Below(50), 1 + Below(40),
                                      w * 2, w / 2 + 2, w,        kSVGAGMRFrameBuffer, 0};
                for (uint32_t i = 0; i < values.size(); i++) {
                    words.push_back(i);
                    words.push_back(values[i]);
                }
                words[2] = static_cast<uint32_t>((words.size() - 3) * 4);
                words.insert(words.end(), {33, 0, 8, 0x20002, Below(5)});
                return words;
            }
            case 10:
                return {30, Number()};
            case 11: {  // a pointer
                const uint32_t side = 1 + Below(40);
                words = {22, 0, Number(), Number(), side, side};
                words.resize(6 + side * side % 200);
                return words;
            }
            default:
                words = {OneIn(10) ? 1040 + Below(240) : Below(48)};
                for (uint32_t word = Below(16); word > 0; word--) {
                    words.push_back(Number());
                }
                return words;
        }
    }

    void StepRegister() {
        constexpr uint32_t kWidths[] = {0, 1, 320, 640, 800, 1024, 8192, 8193};
        constexpr uint32_t kBits[] = {0, 8, 16, 32, 32, 24, 1};
        switch (Below(12)) {
            case 0:
                return Set(SVGA_REG_WIDTH, kWidths[Below(8)]);
            case 1:
                return Set(SVGA_REG_HEIGHT, kWidths[Below(8)]);
            case 2:
                return Set(SVGA_REG_BITS_PER_PIXEL, kBits[Below(7)]);
            case 3:
                return Set(SVGA_REG_ENABLE, OneIn(3) ? Number() : 1);
            case 4:
                return OneIn(4) ? Set(SVGA_REG_CONFIG_DONE, Below(2) * Number()) : StartFifo();
            case 5:
                Set(SVGA_REG_DISPLAY_ID, Below(12));
                Set(SVGA_REG_DISPLAY_X, Number());
                Set(SVGA_REG_DISPLAY_Y, OneIn(2) ? 0 : Number());
                Set(SVGA_REG_DISPLAY_WIDTH, kWidths[Below(8)]);
                Set(SVGA_REG_DISPLAY_HEIGHT, kWidths[Below(8)]);
                return Set(SVGA_REG_NUM_GUEST_DISPLAYS, Below(12));
            case 6:
                return Set(Below(20) + SVGA_REG_VBE - 10, Number());
            case 7:
                return Set(SVGA_REG_VBE, Below(10) << 16 | Below(16));
            case 8: {
                const std::array<uint32_t, 6> chain = {Number(), Below(5), Number(), Below(3), 0, 0};
                Poke(0x20 * kPageSize, chain);
                Set(SVGA_REG_GMR_ID, Below(5));
                return Set(SVGA_REG_GMR_DESCRIPTOR, OneIn(5) ? Number() : 0x20);
            }
            case 9:
                (void)Get(Below(80));
                return;
            default:
                return Set(OneIn(8) ? Number() : Below(70), Number());
        }
    }

    void StepBuffer() {
        if (OneIn(3)) {
            RunDeviceCommand({1 + Below(2), Below(3), Below(3)});
            return;
        }
        Words words;
        for (uint32_t i = Below(6); i > 0; i--) {
            const Words command = Command();
            words.insert(words.end(), command.begin(), command.end());
        }
        SVGACBHeader header = {.length = static_cast<uint32_t>(words.size() * 4)};
        if (OneIn(6)) {
            header.flags = Below(8);
            header.length = Number();
            header.offset = Below(3) * 4;
            header.dxContext = Below(2);
        }
        Submit(header, words, OneIn(4) ? Below(64) : Below(2), Below(8));
    }

    void StepVGA() {
        const auto port = static_cast<uint16_t>(0x3B0 + Below(0x30));
        if (OneIn(3)) {
            for (uint32_t i = 0; i < 20; i++) {
                Write(0xA0000 + Below(0x20000 - 8), 1 + Below(4), engine_());
            }
        } else if (OneIn(2)) {
            Out(0x3D4, 2, Below(26) | Number() << 8);
            Out(0x3C4, 2, Below(6) | Number() << 8);
            Out(0x3CE, 2, Below(10) | Number() << 8);
            (void)In(0x3DA, 1);
            Out(0x3C0, 1, Below(64));
            Out(0x3C0, 1, Number());
        } else if (OneIn(2)) {
            Out(port, 1 + Below(2), Number());
        } else {
            (void)In(port, 1 + Below(2));
        }
    }

    void StepMachine() {
        switch (Below(8)) {
            case 0:
                svgaUser.device->ops->reset(svgaUser.device);
                DeliverMessages();
                return Place();
            case 1:
                WriteConfig(kBdf, 4 * Below(20), Number());
                return;
            case 2: {
                const MKSGLLockScope lock;
                if (OneIn(3)) {
                    SVGA_LostRenderer();
                }
                SVGA_BeforeRendererChange();
                SVGA_RendererChanged();
                return;
            }
            case 3:
                return Place();
            case 4:
                return OneIn(4) ? Resume() : void();
            default:
                Draw(Below(0x10000) * 4, Number(), 1 + Below(2000));
                PassTime(svgaGuest::kTraceIntervalNs);
                return RunFrame();
        }
    }

    void Resume() {
        TestCheckpoint svga, vga;
        {
            const CheckpointModeScope mode(CHECKPOINT_MODE_STUNNING);
            SVGA_CheckpointSyncRequest();
            SVGA_CheckpointSyncWait();
            ASSERT_EQ(vga.Sync("VGA", CHECKPOINT_MODE_STUNNING), CHECKPOINT_DONE);
        }
        DeliverMessages();
        ASSERT_EQ(vga.Save("VGA"), CHECKPOINT_DONE);
        ASSERT_EQ(svga.Save("SVGA"), CHECKPOINT_DONE);
        if (OneIn(2)) {
            PowerOn(settings_, Adapter::Restored);
            const CheckpointModeScope mode(CHECKPOINT_MODE_RESTORING);
            ASSERT_EQ(vga.Restore("VGA"), CHECKPOINT_DONE);
            ASSERT_EQ(svga.Restore("SVGA"), CHECKPOINT_DONE);
            numResumes_++;
        }
        const CheckpointMode next =
            svgaUser.shared->paused ? CHECKPOINT_MODE_RESTORE_SYNC : CHECKPOINT_MODE_CONTINUE_SYNC;
        const CheckpointModeScope mode(next);
        SVGA_CheckpointSyncRequest();
        SVGA_CheckpointSyncWait();
        ASSERT_EQ(vga.Sync("VGA", next), CHECKPOINT_DONE);
    }

    void Use(const std::string& settings) {
        settings_ = settings;
        PowerOn(settings);
        SetMode(640, 480, 32);
        const uint32_t count = GetSetting("QEV_TEST_COMMANDS", 4000);
        for (uint32_t i = 0; i < count && !HasFatalFailure(); i++) {
            step_ = i;
            switch (Below(8)) {
                case 0:
                case 1:
                    StepRegister();
                    break;
                case 2:
                case 3:
                    StepBuffer();
                    break;
                case 4:
                    StepVGA();
                    break;
                case 5:
                    OneIn(3) ? StepMachine() : void();
                    break;
                case 6:
                    Fifo(Below(OneIn(5) ? 1200 : 18)) = Number();
                    break;
                default:
                    for (int n = 0; n < 5; n++) {
                        Put(Command());
                    }
                    Set(SVGA_REG_SYNC, 1);
            }
        }
        printf("%u resumes\n", numResumes_);
        ASSERT_FALSE(HasFatalFailure()) << "step " << step_;
        // Whatever has happened, the next driver finds a sound adapter.
        svgaUser.device->ops->reset(svgaUser.device);
        DeliverMessages();
        Place();
        SetMode(640, 480, 32);
        for (uint32_t i = 0; i < 4; i++) {
            Fifo(i) = (i == 1 ? kMax : kMin) * 4;
        }
        Set(SVGA_REG_CONFIG_DONE, 1);
        Put({30, 77});
        Set(SVGA_REG_SYNC, 1);
        for (int i = 0; i < 2000 && Get(SVGA_REG_BUSY) != 0; i++) {
        }
        EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 77u);
        if (svgaUser.shared->Has(SVGA_CAP_COMMAND_BUFFERS)) {
            SwitchContext(true);
            Submit({.length = 8}, {30, 78});
            EXPECT_EQ(WaitForBuffer().status, 1u);
        }
        Draw(0, 0x123456, 1);
        svgaGuest::written = {};
        Put({1, 0, 0, 8, 8});
        Set(SVGA_REG_SYNC, 1);
        for (int i = 0; i < 2000 && Get(SVGA_REG_BUSY) != 0; i++) {
        }
        RunFrame();
        EXPECT_EQ(PixelOf(0, 0, 0), 0x123456u);
    }

    std::string settings_;
    uint32_t step_ = 0;
    uint32_t numResumes_ = 0;
    std::mt19937 engine_{GetSetting("QEV_TEST_SEED", 1)};
};

TEST_F(RandomGuest, EndsNothing) { Use(""); }
TEST_F(RandomGuest, EndsNothingOfAnOldMachine) { Use("virtualHW.version = 7\n"); }

}  // namespace
