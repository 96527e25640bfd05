// A guest that uses the adapter at random: its ports, the VGA's, its configuration space, its FIFO
// and its command buffers, while it is suspended and resumed and while the renderer changes.
//
// Whatever it has done, the machine can be resumed, and after a reset the next driver finds a sound
// adapter. The rest is for the sanitizers to find. QEV_TEST_COMMANDS says how many steps there are,
// QEV_TEST_SEED which.
#include <random>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/testing/svgaGuest.h"
#include "lib/svga/svga3dFormat.h"
#include "lib/svga/svga3dSurface.h"
#include "qev/calls/graphics.h"
#include "vmcore/memory/vmOvhd.h"

namespace {

using svgaGuest::kBdf;
using svgaGuest::Words;

constexpr uint32_t kFifoMin = SVGA_FIFO_REGISTERS;  // words
// A ring of 300 words is short enough that commands wrap around its end often.
constexpr uint32_t kFifoMax = kFifoMin + 300;
constexpr uint32_t kPageBytes = kPageSize;
constexpr uint32_t kMemoryBytes = 4 << 20;
// Of the guest's memory, by pages.
constexpr uint32_t kDescriptors = 0x20;
// One page for each type of table, from 0x100 on. Types go up to 5 in these tests, so the tables
// end well below kObjects.
constexpr uint32_t kTables = 0x100;
constexpr uint32_t kTableTypes = 5;
constexpr uint32_t kObjects = 0x110;
// Four objects of up to 0x50 pages lie side by side from 0x110 and end at 0x250, within the 0x400
// pages that SuspendAndResume carries over.
constexpr uint32_t kPagesOfObject = 0x50;

uint32_t GetSetting(const char* name, uint32_t otherwise) {
    const char* const text = getenv(name);
    // Base 0 accepts decimal as well as 0x numbers. Text that isn't a number counts as 0.
    return text != nullptr ? static_cast<uint32_t>(strtoul(text, nullptr, 0)) : otherwise;
}

// Each choice is drawn from one seeded engine, so a failing run can be repeated with its seed and
// number of steps. A draw that is added, dropped or moved changes everything that follows it.
class RandomGuest : public svgaGuest::Guest {
  protected:
    // Left empty because UseAdapter powers on itself, with the settings of its test.
    void SetUp() override {}

    // ---- Numbers ----

    uint32_t Below(uint32_t end) { return static_cast<uint32_t>(engine_() % end); }
    // `n` must not be 0, since Below divides by it. OneIn(1) is always true.
    bool OneIn(uint32_t n) { return Below(n) == 0; }
    template <size_t count>
    uint32_t Of(const uint32_t (&values)[count]) {
        return values[Below(count)];
    }
    // A third of the results are edge values, a twelfth are any number at all, and the rest lie
    // below 700, where they have a chance of being a valid id, size or position.
    uint32_t Number() {
        constexpr uint32_t kEdges[] = {0,          1,          2,          3,      31,     32,
                                       4096,       0xFFFF,     0x10000,    0x7FFF, 0xFFFF, 0x10000,
                                       0x7FFFFFFF, 0x80000000, 0xFFFFF000, ~1u,    ~0u};
        return OneIn(3) ? Of(kEdges) : OneIn(8) ? static_cast<uint32_t>(engine_()) : Below(700);
    }

    // ---- Commands ----

    static Words Make3D(uint32_t id, Words words) {
        // The size leaves out the two header words, as it is taken before they go in: a body of
        // two words gives 8.
        words.insert(words.begin(), {id, static_cast<uint32_t>(words.size() * sizeof words[0])});
        return words;
    }
    static Words MakeTable(uint32_t type, uint32_t bytes) {
        // The page number takes two words, the low one first. SVGA_MOB_RANGE says that the pages
        // follow one another from there, so no page table has to be written.
        return Make3D(SVGA_CMD_SET_OTABLE_64, {type, kTables + type, 0, bytes, 0, SVGA_MOB_RANGE});
    }

    Words MakeOverlay() {
        constexpr uint32_t kFormats[] = {0x32595559, 0x32315659, 0x59565955, 5};
        // Sizes are even and go from 0 to 38, so empty overlays occur as well.
        const uint32_t width = 2 * Below(20);
        const uint32_t height = 2 * Below(20);
        const Words registers = {1,         0,        Number(),      Of(kFormats),
                                 0,         0,        width,         height,
                                 0,         0,        width,         height,
                                 Number(),  Number(), 1 + Below(50), Below(40),
                                 width * 2, width,    width,         kSVGAGMRFrameBuffer};
        const uint32_t unit = Below(5);
        // The size counts what follows it: two words, then a pair of index and value for each
        // register. With 20 registers that is 8 + 20 * 8 = 168 bytes.
        Words words = {SVGA_CMD_ESCAPE, 0, static_cast<uint32_t>(8 + registers.size() * 8), 0x20001,
                       unit};
        for (uint32_t i = 0; i < registers.size(); i++) {
            words.insert(words.end(), {i, registers[i]});
        }
        words.insert(words.end(), {SVGA_CMD_ESCAPE, 0, 8, 0x20002, unit});
        return words;
    }

    // With objects in guest memory, which every renderer shows.
    Words MakeGuestBacked() {
        constexpr uint32_t kFormats[] = {SVGA3D_X8R8G8B8, SVGA3D_R5G6B5, SVGA3D_P8, SVGA3D_BUFFER};
        constexpr uint32_t kFlags[] = {SVGA3D_SURFACE_SCREENTARGET, SVGA3D_SURFACE_SCREENTARGET, 0,
                                       SVGA3D_SURFACE_INACTIVE};
        // Few ids, shared by memory objects, surfaces and screens, so that commands often meet
        // what earlier ones have made, and often redefine or destroy it while it is in use.
        const uint32_t id = Below(4);
        const uint32_t screen = Below(3);
        switch (Below(18)) {
            case 0:
                // One type more than UseAdapter sets up is tried, and a third of the tables get no
                // bytes.
                return MakeTable(Below(kTableTypes + 1), OneIn(3) ? 0 : kPageBytes);
            case 1:
            case 2:
                // A range can fill its place up to the next object: id 1 starts at page 0x160 and
                // ends at 0x1B0 at most, where id 2 starts. One in five gets some other layout,
                // from 0 to 7.
                return Make3D(
                    SVGA_CMD_DEFINE_MOB_64,
                    {id, OneIn(5) ? Below(8) : uint32_t{SVGA_MOB_RANGE},
                     kObjects + id * kPagesOfObject, 0, kPageBytes * (1 + Below(kPagesOfObject))});
            case 3:
            case 4:
                // Three in four are 64 by 32, the size that screen targets get below, so that many
                // of the bindings fit.
                return Make3D(SVGA_CMD_DEFINE_GB_SURFACE_2,
                              {id, Of(kFlags), OneIn(2) ? Below(kSVGA3dFormats) : Of(kFormats), 1,
                               0, 0, OneIn(4) ? Below(40) : 64u, 32, 1, 1, 0});
            case 5:
            case 6:
                return Make3D(SVGA_CMD_BIND_GB_SURFACE, {id, Below(4)});
            case 7:
            case 8:
                return Make3D(SVGA_CMD_DEFINE_SCREEN_TARGET, {screen, 64, 32, 0, Below(3), 0, 0});
            case 9:
            case 10:
                return Make3D(SVGA_CMD_BIND_SCREEN_TARGET, {screen, id, 0, 0});
            case 11:
                // The box may be up to 69 by 39 and so reach beyond a surface of 64 by 32.
                return Make3D(SVGA_CMD_UPDATE_GB_IMAGE,
                              {id, 0, 0, 0, 0, 0, Below(70), Below(40), 1});
            case 12:
                return Make3D(SVGA_CMD_UPDATE_SCREEN_TARGET,
                              {screen, Number(), 0, Below(99), Below(99)});
            case 13:
                return Make3D(SVGA_CMD_COPY_SCREEN_TARGET,
                              {screen, 0, Below(4), 256 + Below(2), Below(4)});
            case 14:
                return Make3D(OneIn(2) ? SVGA_CMD_DESTROY_MOB : SVGA_CMD_DESTROY_SCREEN_TARGET,
                              {screen});
            case 15:
                return OneIn(3) ? Make3D(SVGA_CMD_ENABLE_GART, {id, 0, 1})
                                : Make3D(SVGA_CMD_DISABLE_GART, {});
            default:
                return Make3D(SVGA_CMD_READ_SCREEN_TARGET, {screen, id, 0, 0, Below(4), 0, ~0u, 0});
        }
    }

    Words MakeCommand() {
        if (svgaUser.gbObjects && OneIn(2)) {
            return MakeGuestBacked();
        }
        const uint32_t screen = Below(3);
        Words words;
        switch (Below(13)) {
            case 0:
                // The size counts itself but not the command: 28 bytes are the seven words from
                // here on. The longer form of 44 bytes adds the four words that say where the
                // screen's pixels are.
                return {SVGA_CMD_DEFINE_SCREEN, 28, screen,   3,
                        64 + Below(700),        32, Number(), Number()};
            case 1:
                return {SVGA_CMD_DEFINE_SCREEN, 44,  screen, 3, 64, 32, 0, 0, kSVGAGMRFrameBuffer,
                        Below(4) * kPageBytes,  256, 0};
            case 2:
                return {SVGA_CMD_DEFINE_SCREEN,
                        44,
                        screen,
                        11 | Below(2) << 4,
                        640,
                        480,
                        0,
                        0,
                        ~0u,
                        0,
                        0,
                        0};
            case 3:
                // The format has the bits per pixel in its lowest byte and the color depth in the
                // next, here often an impossible pair. The 0x1820 below is 32 bits with a depth of
                // 24.
                return {SVGA_CMD_DEFINE_GMRFB, kSVGAGMRFrameBuffer, Number(), Number(),
                        8 * Below(5) | Below(33) << 8};
            case 4:
                return {SVGA_CMD_DEFINE_GMRFB, screen, Below(300), 256, 0x1820};
            case 5:
            case 6:
                // The id after this one is the copy in the other direction, which has as many
                // words.
                return {SVGA_CMD_BLIT_GMRFB_TO_SCREEN + Below(2),
                        Below(10),
                        Below(10),
                        Below(70),
                        Below(40),
                        Below(99),
                        Below(99),
                        screen};
            case 7:
                return {SVGA_CMD_DEFINE_GMR2, screen, Below(20)};
            case 8:
                words = {SVGA_CMD_REMAP_GMR2, screen, Below(8), Below(4), 1 + Below(4)};
                // Eight words are enough for four pages with numbers of 64 bits. If the command
                // takes fewer, the adapter finds the rest where it expects its next command.
                // Numbers from 1024 to 1032 lie past the 4 MB.
                for (int i = 0; i < 8; i++) {
                    words.push_back(Below(kMemoryBytes / kPageBytes + 9));
                }
                return words;
            case 9:
                return MakeOverlay();
            case 10:
                return {SVGA_CMD_FENCE, Number()};
            case 11:
                words = {SVGA_CMD_DEFINE_ALPHA_CURSOR,
                         0,
                         Number(),
                         Number(),
                         1 + Below(9),
                         1 + Below(9)};
                // One word for each pixel, all zero. Words 4 and 5 are the width and the height,
                // so at most 81 are added.
                words.resize(words.size() + words[4] * words[5]);
                return words;
            default:
                // The number of words has nothing to do with the id, so the adapter may lose its
                // place in the stream and take data for commands.
                words = {OneIn(10) ? 1040 + Below(240) : Below(48)};
                for (uint32_t i = Below(16); i > 0; i--) {
                    words.push_back(Number());
                }
                return words;
        }
    }

    static std::atomic<uint32_t>& Fifo(uint32_t word) { return svgaUser.fifo[word]; }

    void Put(const Words& words) {
        uint32_t next = Fifo(SVGA_FIFO_NEXT_CMD) / 4;
        for (const uint32_t word : words) {
            // Checked for each word, for two reasons: UseRegister may have left nonsense in
            // NEXT_CMD, and the ring may end amid a command.
            next = next < kFifoMin || next >= kFifoMax ? kFifoMin : next;
            Fifo(next++) = word;
        }
        // Written once all words are in place, so that the adapter doesn't see half a command. It
        // must stay below MAX: after a last word at kFifoMax - 1 it goes back to kFifoMin.
        Fifo(SVGA_FIFO_NEXT_CMD) = (next == kFifoMax ? kFifoMin : next) * 4;
    }
    void Sync() {
        // Unlike TakeStep, which also writes this register, Sync waits until the work is done, so
        // the caller can look at the results.
        Set(SVGA_REG_SYNC, 1);
        while (Get(SVGA_REG_BUSY) != 0) {
        }
    }

    // ---- Steps ----

    // As a driver does when it is loaded after a reset.
    void StartDriver() {
        svgaUser.device->ops->reset(svgaUser.device);
        DeliverMessages();
        Place();
        SetMode(640, 480, 32);
        // NEXT_CMD equals STOP: the FIFO starts out empty.
        for (const uint32_t word : {SVGA_FIFO_MIN, SVGA_FIFO_NEXT_CMD, SVGA_FIFO_STOP}) {
            Fifo(word) = kFifoMin * 4;
        }
        Fifo(SVGA_FIFO_MAX) = kFifoMax * 4;
        // Comes after the FIFO's registers, because the adapter looks at MIN at this moment to
        // decide whether there is room for the extended ones.
        Set(SVGA_REG_CONFIG_DONE, 1);
        SwitchContext(true);
    }

    void UseRegister() {
        constexpr uint32_t kSizes[] = {0, 1, 320, 640, 800, 1024, 8192, 8193};
        switch (Below(9)) {
            case 0:
                return Set(SVGA_REG_WIDTH + Below(2), Of(kSizes));
            case 1:
                return Set(SVGA_REG_BITS_PER_PIXEL, 8 * Below(6));
            case 2:
                return Set(SVGA_REG_ENABLE, OneIn(8) ? Number() : 1);
            case 3:
                // The id comes first, as it selects the display that the next registers describe.
                Set(SVGA_REG_DISPLAY_ID, Below(12));
                Set(SVGA_REG_DISPLAY_X, Number());
                Set(SVGA_REG_DISPLAY_WIDTH, Of(kSizes));
                Set(SVGA_REG_DISPLAY_HEIGHT, Of(kSizes));
                // Both branches of the conditional have to be void, hence the empty expression.
                return OneIn(4) ? Set(SVGA_REG_NUM_GUEST_DISPLAYS, Below(12)) : void();
            case 4:
                return Set(SVGA_REG_VBE, Below(10) << 16 | Below(16));
            case 5:
                // Two random pairs of page number and count, then a pair of zeros that ends the
                // list.
                Poke(kDescriptors * kPageSize,
                     std::array<uint32_t, 6>{Number(), Below(5), Number(), Below(3), 0, 0});
                // Selects the region that the write to the descriptor register then defines.
                Set(SVGA_REG_GMR_ID, Below(5));
                return Set(SVGA_REG_GMR_DESCRIPTOR, OneIn(5) ? Number() : kDescriptors);
            case 6:
                (void)Get(Below(80));
                return;
            case 7:
                // One in twenty hits the first four words, the FIFO's own bounds and positions.
                // The damage lasts until StartDriver writes them again, at most 64 steps later.
                Fifo(OneIn(20) ? Below(4) : 4 + Below(kFifoMax)) = Number();
                return;
            default:
                return Set(OneIn(8) ? Number() : Below(70), Number());
        }
    }

    void UseBuffer() {
        if (OneIn(3)) {
            return RunDeviceCommand({1 + Below(2), Below(3), Below(3)});
        }
        Words words;
        // Zero commands are possible, which makes a buffer of length 0.
        for (uint32_t i = Below(6); i > 0; i--) {
            const Words command = MakeCommand();
            words.insert(words.end(), command.begin(), command.end());
        }
        SVGACBHeader header = {.length = static_cast<uint32_t>(words.size() * 4)};
        // One header in six is spoiled: its length no longer has to match the words that follow,
        // and its offset may be 0, 4 or 8.
        if (OneIn(6)) {
            header.flags = Below(8);
            header.length = Number();
            header.offset = Below(3) * 4;
            header.dxContext = Below(2);
        }
        Submit(header, words, OneIn(4) ? Below(64) : Below(2), Below(8));
    }

    void UseVGA() {
        for (uint32_t i = Below(20); i > 0; i--) {
            // Keeps eight bytes clear of the end, so that a write of up to four bytes stays below
            // 0xC0000.
            Write(0xA0000 + Below(0x20000 - 8), 1 + Below(4), engine_());
        }
        for (const uint16_t port : {0x3C4, 0x3CE, 0x3D4}) {
            // A write of two bytes sets an index and its value at once: index 5 with value 0x12 is
            // 0x1205.
            Out(port, 2, Below(26) | Number() << 8);
        }
        const auto port = static_cast<uint16_t>(0x3B0 + Below(0x30));
        Out(port, 1 + Below(2), Number());
        (void)In(port, 1);
    }

    void Disturb() {
        switch (Below(5)) {
            case 0:
                // Reaches offsets 0 to 0x4C, that is, the header and both capabilities. It can
                // move the BARs or switch decoding off, which is why StartDriver places the
                // adapter anew.
                return WriteConfig(kBdf, 4 * Below(20), Number());
            case 1: {
                // Held over the whole change of renderer, so that nothing else that takes this
                // lock can come between the two calls.
                const MKSGLLockScope lock;
                if (OneIn(3)) {
                    SVGA_LostRenderer();
                }
                SVGA_BeforeRendererChange();
                return SVGA_RendererChanged();
            }
            case 2:
                return SuspendAndResume();
            default:
                Draw(Below(0x10000) * 4, Number(), 1 + Below(2000));
                PassTime(svgaGuest::kTraceIntervalNs);
                return RunFrame();
        }
    }

    // Used on both sides of a suspend: before the state is saved, and again after it has been
    // restored. The request has to precede the wait.
    static void Synchronize(CheckpointMode mode) {
        const CheckpointModeScope scope(mode);
        SVGA_CheckpointSyncRequest();
        SVGA_CheckpointSyncWait();
        ASSERT_EQ(TestCheckpoint().Sync("VGA", mode), CHECKPOINT_DONE);
    }

    void SuspendAndResume() {
        Synchronize(CHECKPOINT_MODE_STUNNING);
        DeliverMessages();
        TestCheckpoint svga;
        TestCheckpoint vga;
        ASSERT_EQ(vga.Save("VGA"), CHECKPOINT_DONE);
        ASSERT_EQ(svga.Save("SVGA"), CHECKPOINT_DONE);
        // PowerOn makes a new machine, so the guest's memory is carried over by hand. It goes back
        // in before the restore, since the adapter's state refers to tables and objects there.
        std::vector<uint8_t> memory(kMemoryBytes);
        PhysMem_Read(0, memory.data(), memory.size(), 0, PHYSMEM_REQUESTER_CPU);
        PowerOn(settings_, Adapter::Restored);
        PhysMem_Write(0, memory.data(), memory.size(), 0, PHYSMEM_REQUESTER_CPU);
        {
            const CheckpointModeScope scope(CHECKPOINT_MODE_RESTORING);
            // Restored in the order in which they were saved, the VGA first.
            ASSERT_EQ(vga.Restore("VGA"), CHECKPOINT_DONE);
            ASSERT_EQ(svga.Restore("SVGA"), CHECKPOINT_DONE);
        }
        Synchronize(CHECKPOINT_MODE_RESTORE_SYNC);
    }

    // A calm step replaces the register writes with command buffers. The VGA's ports and Disturb
    // still get their turn, the latter in one step of 32, or about twice between two starts of the
    // driver.
    void TakeStep(bool isCalm) {
        switch (Below(8)) {
            case 0:
            case 1:
                return isCalm ? UseBuffer() : UseRegister();
            case 2:
            case 3:
                return UseBuffer();
            case 4:
                return UseVGA();
            case 5:
                return OneIn(4) ? Disturb() : void();
            default:
                for (int i = 0; i < 5; i++) {
                    Put(MakeCommand());
                }
                // Doesn't wait, so the next step may meet an adapter that is still at work.
                return Set(SVGA_REG_SYNC, 1);
        }
    }

    void UseAdapter(const std::string& settings) {
        settings_ = settings;
        PowerOn(settings);
        // The default makes 24 rounds of up to 64 steps, each of which begins with a reset.
        const uint32_t count = GetSetting("QEV_TEST_COMMANDS", 1500);
        bool isCalm = false;  // the registers are left alone, so that screens last
        for (uint32_t i = 0; i < count; i++) {
            if (i % 64 == 0) {
                StartDriver();
                isCalm = OneIn(2);
                // The FIFO has just been emptied, so these come before any random command. In a
                // round that isn't calm the tables get no bytes, and objects can't be defined
                // until MakeTable happens to give them a page.
                for (uint32_t type = 0; svgaUser.gbObjects && type < kTableTypes; type++) {
                    Put(MakeTable(type, isCalm ? kPageBytes : 0));
                }
            }
            TakeStep(isCalm);
            // A failed ASSERT in a helper leaves just that helper. This ends the run as well and
            // tells the step.
            ASSERT_FALSE(HasFatalFailure()) << "in step " << i;
        }

        // From here on nothing is random: a fence through the FIFO, one through a command buffer
        // and one pixel on the screen show that the adapter works after all that.
        StartDriver();
        Put({SVGA_CMD_FENCE, 77});
        Sync();
        EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 77u);
        // An adapter without command buffers skips this part, and the other two checks remain.
        if (svgaUser.shared->Has(SVGA_CAP_COMMAND_BUFFERS)) {
            Submit({.length = 8}, {SVGA_CMD_FENCE, 78});
            EXPECT_EQ(WaitForBuffer().status, uint32_t{SVGA_CB_COMPLETED});
        }
        Draw(0, 0x123456, 1);
        // Forgets what was shown so far, so that the pixel below has to come from this update.
        svgaGuest::written = {};
        Put({SVGA_CMD_UPDATE, 0, 0, 8, 8});
        Sync();
        RunFrame();
        EXPECT_EQ(PixelOf(0, 0, 0), 0x123456u);
    }

  private:
    // Kept for SuspendAndResume, which must power on the new machine with the same settings.
    std::string settings_;
    // Each test has a fixture of its own, so both start from the same seed, and a run without
    // QEV_TEST_SEED repeats the last one.
    std::mt19937 engine_{GetSetting("QEV_TEST_SEED", 1)};
};

TEST_F(RandomGuest, LeavesASoundAdapter) { UseAdapter("svga.enableScreenDMA = TRUE\n"); }
TEST_F(RandomGuest, LeavesASoundOldAdapter) { UseAdapter("virtualHW.version = 7\n"); }

}  // namespace

// A frame buffer that is soon saved.
VMOvhdAnswer VMOvhd_Eval(const std::string&, VMOvhdMessages) {
    VMOvhdAnswer answer;
    // The interpreter goes into the answer along with the value made in it, so that it lives as
    // long. The expression asked for is ignored: the answer is 4 MB.
    answer.interp = Scheme_NewInterp(nullptr);
    answer.value = Scheme_MakeInt(4 << 20, answer.interp.get());
    return answer;
}
