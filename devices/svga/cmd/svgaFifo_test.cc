// The adapter's commands, as a driver gives them: through the FIFO and as buffers in guest memory.
#include "devices/svga/cmd/svgaFifo.h"

#include <random>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/testing/svgaGuest.h"
#include "qev/calls/graphics.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using testing::SizeIs;

namespace {

using svgaGuest::kCommands;
using svgaGuest::kHeader;
using svgaGuest::kHeaderStep;
using svgaGuest::kPorts;
using svgaGuest::Words;

enum CommandId : uint32_t {
    OLD_3D = 1002,
};

// Ring positions are in words here and in bytes in the FIFO's registers, hence the factors of 4
// below. The ring has 64 words, and kMax is the first word behind it.
constexpr uint32_t kMin = SVGA_FIFO_REGISTERS;  // words
constexpr uint32_t kMax = kMin + 64;

// A driver that writes the FIFO as it likes.
class SVGACommands : public svgaGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        SetMode(640, 480, 32);
        StartFifo();
    }

    // Takes words. The four registers are MIN, MAX, NEXT_CMD and STOP; with the last two equal to
    // MIN the ring is empty. The FIFO is off while they change and is switched on last, so that
    // the adapter doesn't start with half of them.
    void StartFifo(uint32_t min = kMin, uint32_t max = kMax) {
        Set(SVGA_REG_CONFIG_DONE, 0);
        const Words registers = {min * 4, max * 4, min * 4, min * 4};
        for (uint32_t i = 0; i < registers.size(); i++) {
            Fifo(i) = registers[i];
        }
        Set(SVGA_REG_CONFIG_DONE, 1);
    }

    static std::atomic<uint32_t>& Fifo(uint32_t word) { return svgaUser.fifo[word]; }

    // Writes the words from NEXT_CMD on, wrapping from MAX to MIN, and moves NEXT_CMD once at the
    // end, so that the adapter sees them together. Nothing checks for room: 64 words in an empty
    // ring of 64 would bring NEXT_CMD back to STOP, and the ring would look empty.
    void Put(const Words& words) {
        uint32_t next = Fifo(SVGA_FIFO_NEXT_CMD);
        for (const uint32_t word : words) {
            Fifo(next / 4) = word;
            next = next + 4 == Fifo(SVGA_FIFO_MAX) ? Fifo(SVGA_FIFO_MIN).load() : next + 4;
        }
        Fifo(SVGA_FIFO_NEXT_CMD) = next;
    }

    // Until the adapter has done all that it was given.
    void Sync() {
        Set(SVGA_REG_SYNC, 1);
        // The limit turns an adapter that hangs into a failed test. BUSY also falls to 0 when the
        // rest is half a command, so being done doesn't mean that STOP has reached NEXT_CMD.
        for (int i = 0; i < 100'000 && Get(SVGA_REG_BUSY) != 0; i++) {
        }
        EXPECT_EQ(Get(SVGA_REG_BUSY), 0u);
    }
    void Run(const Words& words) {
        Put(words);
        Sync();
    }
    // Writing the pending bits back acknowledges them, so a second call returns just what has come
    // since.
    uint32_t TakeIrqs() {
        const uint32_t irqs = In(kPorts + SVGA_PORT_IRQ_STATUS, 4);
        Out(kPorts + SVGA_PORT_IRQ_STATUS, 4, irqs);
        return irqs;
    }

    // ---- Command buffers ----

    SVGACBHeader RunBuffer(const SVGACBHeader& header, const Words& words) {
        // An error in a buffer switches its context off, so it is switched on again before every
        // buffer.
        SwitchContext(true);
        Submit(header, words);
        return WaitForBuffer();
    }
};

// ---- The FIFO ----------------------------------------------------------------------------------

TEST_F(SVGACommands, PassesFencesInOrder) {
    Set(SVGA_REG_IRQ_MASK, SVGA_IRQ_FENCE_GOAL);
    Fifo(SVGA_FIFO_FENCE_GOAL) = 8;
    // The goal is 8, so fence 7 sets two status bits but not the one in the mask, and the
    // interrupt line stays low.
    Run({SVGA_CMD_FENCE, 7});
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 7u);
    EXPECT_EQ(TakeIrqs(), uint32_t{SVGA_IRQ_ANY_FENCE} | SVGA_IRQ_FIFO_PROGRESS);
    EXPECT_EQ(svgaUser.shared->irqLevel, 0u);
    Run({SVGA_CMD_FENCE, 8});
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 8u);
    DeliverMessages();
    EXPECT_NE(svgaUser.shared->irqLevel, 0u);
    EXPECT_NE(TakeIrqs() & SVGA_IRQ_FENCE_GOAL, 0u);
    EXPECT_EQ(svgaUser.shared->irqLevel, 0u);
    EXPECT_EQ(Fifo(SVGA_FIFO_BUSY), 0u);
}

TEST_F(SVGACommands, GoOnBehindCommandsThatNobodyServes) {
    // Every case is a whole command, with nines as its payload. In the first, 33 bits take two
    // words a row, so two rows are 4 words. In the second, 9 bits take 2 bytes a row, so three
    // rows are 6 bytes, rounded up to 2 words. If the adapter skipped too much or too little, it
    // would miss the fence behind the command.
    const Words kCases[] = {
        {4, 0, 33, 2, 9, 9, 9, 9},  // two words a row
        {23, 0, 0, 9, 3, 0, 9, 9},  // six bytes
        {OLD_3D, 0, 0, 0, 0, 0, 0, 1, 9, 9, 9, 9, 9, 9},
        {SVGA_CMD_DEFINE_SURFACE, 8, 9, 9},
        {500},
        {5000},
        {SVGA_CMD_ESCAPE, 1, 5, 9, 9},                  // a name space that nobody has
        {SVGA_CMD_RECT_ROP_COPY, 0, 0, 1, 1, 8, 8, 5},  // not a copy
        {SVGA_CMD_DESTROY_SCREEN, 3},
    };
    // Counts on through all cases, so a fence left from an earlier command can't pass for the
    // expected one.
    uint32_t fence = 0;
    for (const Words& words : kCases) {
        SCOPED_TRACE(words[0]);
        // A round of a case moves the ring on by the command and the 2 words of its fence. The
        // nine cases have 51 words, so five rounds come to 5 * (51 + 18) = 345 words, which is
        // five times round the ring of 64.
        for (int round = 0; round < 5; round++) {  // at any place of the ring
            Put(words);
            Run({SVGA_CMD_FENCE, ++fence});
            ASSERT_EQ(Fifo(SVGA_FIFO_FENCE), fence);
        }
    }
    // Lengths that can't be: the header alone is skipped.
    for (const Words& words :
         {Words{4, 0, 0xFFFFFFFF, 0xFFFFFFFF}, Words{SVGA_CMD_DEFINE_SURFACE, 0xFFFFFFFC},
          Words{1000, 0, 0, 0x80000000, 0x80000000, 1, 0, 0, 0}}) {
        // These lengths overflow 32 bits: 0xFFFFFFFC and a header of 8 bytes make 4, and
        // 0x80000000 * 0x80000000 makes 0. The fence shows that the adapter neither waits for such
        // a payload nor takes the wrapped length.
        Put(words);
        Run({SVGA_CMD_FENCE, ++fence});
        EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), fence);
    }
}

TEST_F(SVGACommands, WaitForTheRestOfACommand) {
    Put({SVGA_CMD_FENCE});
    Sync();
    // The number of the fence is missing, so STOP stays at the start of the command until the next
    // word comes.
    EXPECT_EQ(Fifo(SVGA_FIFO_STOP), kMin * 4);
    Run({1});
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 1u);

    // A payload that is longer than the ring.
    Words payload(100, 0);
    payload[0] = 0x30001;
    payload[1] = 1;
    Run({SVGA_CMD_ESCAPE, 0, 400});
    // The payload has 100 words and the ring 64, so the adapter has to take the first 50 out
    // before the command is complete. The hint must not appear before the last word is there.
    for (size_t i = 0; i < payload.size(); i += 50) {
        EXPECT_FALSE(SVGAScreen_HasFullscreenHint());
        Run({payload.begin() + static_cast<ptrdiff_t>(i),
             payload.begin() + static_cast<ptrdiff_t>(i) + 50});
    }
    EXPECT_TRUE(SVGAScreen_HasFullscreenHint());
}

TEST_F(SVGACommands, AreLeftAloneWhileTheRegistersMakeNoSense) {
    // MIN, MAX, NEXT_CMD and STOP, in words: MIN above MAX; a MAX of 1 GiB; NEXT_CMD at MAX, which
    // is already outside; STOP below MIN. Sync must still come to an end, and STOP must stay as
    // the guest wrote it.
    const Words kCases[] = {{kMax, kMin, kMin, kMin},
                            {kMin, 0x10000000, kMin, kMin + 1},
                            {kMin, kMax, kMax, kMin},
                            {kMin, kMax, kMin + 1, kMin - 1}};
    for (const Words& registers : kCases) {
        for (uint32_t i = 0; i < registers.size(); i++) {
            Fifo(i) = registers[i] * 4;
        }
        Sync();
        EXPECT_EQ(Fifo(SVGA_FIFO_STOP), registers[3] * 4);
    }
    // The ring now begins where the further registers would be. The third word put into it, the id
    // of the update, lies where SVGA_FIFO_FENCE would be, so passing fence 5 must not write there.
    StartFifo(SVGA_FIFO_CAPABILITIES);  // no room for more registers
    Run({SVGA_CMD_FENCE, 5, SVGA_CMD_UPDATE, 0, 0, 1, 1});
    EXPECT_EQ(Fifo(SVGA_FIFO_STOP), Fifo(SVGA_FIFO_NEXT_CMD));
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), uint32_t{SVGA_CMD_UPDATE});  // the word is the command's
}

// ---- What the commands do ----------------------------------------------------------------------

TEST_F(SVGACommands, ShowWhatTheGuestHasDrawn) {
    // Byte 4 is pixel (1, 0) at 32 bits a pixel. The copy below takes 4 by 4 pixels from there to
    // (100, 100).
    Draw(4, 0x112233, 1);
    svgaGuest::written = {};
    Run({SVGA_CMD_UPDATE, 0, 0, 8, 8});
    RunFrame();
    EXPECT_EQ(PixelOf(0, 1, 0), 0x112233u);
    Run({SVGA_CMD_RECT_COPY, 1, 0, 100, 100, 4, 4});
    RunFrame();
    EXPECT_EQ(PixelOf(0, 100, 100), 0x112233u);
}

// A copy is owed to the frame buffer, but the renderer that has it is gone.
TEST_F(SVGACommands, LeaveTheFrameBufferWhenTheRendererIsLost) {
    // The byte of pixel (100, 100): (64000 + 100) * 4 = 256400.
    constexpr uint32_t kOffset = (100 * 640 + 100) * 4;
    RunFrame();
    {
        const MKSGLLockScope lock;
        Draw(kOffset, 0x778899, 1);
        {
            const SVGAUserLockScope userLock;
            // Carrying out this readback would put the renderer's old picture over the pixel that
            // has just been drawn. With the renderer lost it has to be dropped, so that the next
            // frame shows 0x778899.
            SVGAUpdate_AddReadback({100, 100, 104, 104});
        }
        SVGA_LostRenderer();
        SVGA_BeforeRendererChange();
        SVGA_RendererChanged();
    }
    RunFrame();
    EXPECT_EQ(PixelOf(0, 100, 100), 0x778899u);
}

TEST_F(SVGACommands, DefineScreensAndFillThem) {
    constexpr uint32_t kPixels = 0x100000;  // in the frame buffer
    Draw(kPixels, 0x445566, 64);
    // A definition without backing store has seven words, 28 bytes. One that claims 27 is refused,
    // and the screen stays in register mode.
    Run({SVGA_CMD_DEFINE_SCREEN, 27, 0, 3, 64, 32, 0, 0});
    EXPECT_EQ(SVGAScreen_CurrentType(), SVGAScreenType::RegisterMode);
    // A longer definition than the adapter knows.
    Run({SVGA_CMD_DEFINE_SCREEN, 60, 2, 3, 64, 32, 0, 0, kSVGAGMRFrameBuffer, 0, 256, 0, 7, 7, 7,
         7});
    ASSERT_THAT(SVGAScreen_GetAll(), SizeIs(1));
    // 0x1820 stands for 32 bits a pixel with a colour depth of 24. The two definitions that are
    // refused leave this one in force, and the blits below go on using it.
    Run({SVGA_CMD_DEFINE_GMRFB, kSVGAGMRFrameBuffer, kPixels, 256, 0x1820});
    Run({SVGA_CMD_DEFINE_GMRFB, kSVGAGMRFrameBuffer, 0, 0, 0x11820});  // refused
    Run({SVGA_CMD_DEFINE_GMRFB, kSVGAGMRFrameBuffer, kPixels, 256,
         0x6308});  // refused: it has no palette
    // The rectangle begins at -16 and its source at 0x7FFFFFFF, so the source of pixel 59 would be
    // 0x7FFFFFFF + 75, more than a signed word holds. Pixel 59 must stay 0.
    Run({SVGA_CMD_BLIT_GMRFB_TO_SCREEN, 0x7FFFFFFF, 0, 0xFFFFFFF0, 0, 70, 1, 2});
    // Goes from x = 60 to 70 on a screen that is 64 wide: it is clipped, and pixel 63 is the last
    // one filled.
    Run({SVGA_CMD_BLIT_GMRFB_TO_SCREEN, 0, 0, 60, 0, 70, 1, 2});
    RunFrame();
    EXPECT_EQ(PixelOf(2, 63, 0), 0x445566u);
    EXPECT_EQ(PixelOf(2, 59, 0), 0u);
    Run({SVGA_CMD_BLIT_SCREEN_TO_GMRFB, 2, 1, 63, 0, 64, 1, 2});
    uint32_t pixel;
    // The pixel was sent to (2, 1) of the rectangle in memory: one row of 256 bytes and two pixels
    // of 4.
    memcpy(&pixel, svgaUser.frameBuffer + kPixels + 256 + 8, sizeof pixel);
    EXPECT_EQ(pixel & 0xFFFFFF, 0x445566u);
    Run({SVGA_CMD_DESTROY_SCREEN, 2});
    EXPECT_THAT(SVGAScreen_GetAll(), SizeIs(0));
}

TEST_F(SVGACommands, DefineRegions) {
    // Region 5 has three pages. The first remap gives pages 0 and 1 as one word each; the second,
    // with flags 6, gives page 2 as a number of two words, 0x40 and 0.
    Run({SVGA_CMD_DEFINE_GMR2, 5, 3, SVGA_CMD_REMAP_GMR2, 5, 0, 0, 2, 0x30, 0x32,
         SVGA_CMD_REMAP_GMR2, 5, 6, 2, 1, 0x40, 0});
    const SVGAUserLockScope lock;
    for (const uint32_t page : {0x30, 0x32, 0x40}) {
        Poke(page * kPageSize, page);
    }
    // Pages that are apart in guest memory must appear in a row. Each begins with its own number,
    // which shows whether the order is right.
    const uint8_t* const bytes = SVGAGMR_Map({5, 0}, 3 * kPageSize, SVGA_GMR_READ);
    ASSERT_NE(bytes, nullptr);
    EXPECT_EQ(bytes[kPageSize], 0x32);
    EXPECT_EQ(bytes[2 * kPageSize], 0x40);
    SVGAGMR_Unmap();
}

// ---- Overlays ----------------------------------------------------------------------------------

TEST_F(SVGACommands, LayFilmsOverTheScreen) {
    constexpr uint32_t kYUY2 = 0x32595559;
    constexpr uint32_t kYV12 = 0x32315659;
    constexpr uint32_t kData = 0x200000;
    // Puts the id, the name space and the size in bytes before the payload. The size is taken
    // before the insertion, so it counts the payload alone: six words give 24.
    const auto escape = [&](Words payload) {
        payload.insert(payload.begin(), {SVGA_CMD_ESCAPE, 0,
                                         static_cast<uint32_t>(payload.size() * sizeof(uint32_t))});
        Run(payload);
    };
    // Sets the 19 registers of a unit one at a time, then has them applied with 0x20002. The film
    // lies at (8, 8) and is 4 rows high, so pixel (9, 9) is inside it. Each escape also carries a
    // register 21, beyond those 19, which must do no harm.
    const auto show = [&](uint32_t unit, uint32_t format, uint32_t width, uint32_t pitch) {
        const Words values = {1,     0, kData, format, 0,     0, width, 4,         0,        0,
                              width, 4, 8,     8,      width, 4, pitch, pitch / 2, pitch / 2};
        for (uint32_t i = 0; i < values.size(); i++) {
            escape({0x20001, unit, i, values[i], 21, 7});
        }
        escape({0x20002, unit});
        RunFrame();
        return PixelOf(0, 9, 9);
    };
    Run({SVGA_CMD_UPDATE, 0, 0, 640, 480});
    memset(svgaUser.frameBuffer + kData, 0x80, 0x1000);  // grey
    // A luma of 0x80 in video range is (128 - 16) * 255 / 219, about 130 or 0x82; neutral chroma
    // adds no colour. The tolerance is for rounding.
    EXPECT_NEAR(show(0, kYUY2, 4, 8) & 0xFF, 0x82, 4);
    EXPECT_EQ(show(0, kYUY2, 4, 7), 0u);  // rows that overlap
    EXPECT_NEAR(show(0, kYV12, 4, 6) & 0xFF, 0x82, 4);
    // Four pixels need 4 bytes of luma a row. The film of the line before was visible, so the 0
    // also shows that a refused one takes its predecessor off the screen.
    EXPECT_EQ(show(0, kYV12, 4, 2), 0u);
    EXPECT_EQ(show(0, kYV12, 3, 8), 0u);
    EXPECT_EQ(show(0, 0x12345678, 4, 8), 0u);
    EXPECT_EQ(show(5, kYUY2, 4, 8), 0u);
}

// ---- Command buffers ---------------------------------------------------------------------------

TEST_F(SVGACommands, ComeInBuffers) {
    // The error offset is in bytes and lies behind the id that failed: 4 for an unknown first
    // command, 8 + 4 = 12 for half a command behind a fence. Stray bytes too few for an id give
    // the place where they begin, 8. In "nowhere", the 8 bytes would run over the end of the
    // address space.
    const struct {
        const char* name;
        SVGACBHeader header;
        Words words;
        uint32_t status, errorOffset;
    } kCases[] = {
        {"fence", {.length = 8}, {SVGA_CMD_FENCE, 11}, SVGA_CB_COMPLETED, 0},
        {"empty", {.length = 0}, {}, SVGA_CB_COMPLETED, 0},
        {"stray bytes", {.length = 10}, {SVGA_CMD_FENCE, 12, 0}, SVGA_CB_COMMAND_ERROR, 8},
        {"half a command",
         {.length = 12},
         {SVGA_CMD_FENCE, 13, SVGA_CMD_FENCE},
         SVGA_CB_COMMAND_ERROR,
         12},
        {"unknown", {.length = 12}, {500, SVGA_CMD_FENCE, 14}, SVGA_CB_COMMAND_ERROR, 4},
        {"too long", {.length = 0x80001}, {}, SVGA_CB_HEADER_ERROR, 0},
        {"in the midst", {.length = 16, .offset = 20}, {}, SVGA_CB_HEADER_ERROR, 0},
        {"nowhere", {.length = 8, .commands = ~0ull - 3}, {}, SVGA_CB_HEADER_ERROR, 0},
        {"of 3D",
         {.flags = SVGA_CB_DX_CONTEXT, .length = 8},
         {SVGA_CMD_FENCE, 1},
         SVGA_CB_HEADER_ERROR,
         0},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        TakeIrqs();
        const SVGACBHeader done = RunBuffer(c.header, c.words);
        EXPECT_EQ(done.status, c.status);
        EXPECT_EQ(done.errorOffset, c.errorOffset);
        const bool isError = c.status != SVGA_CB_COMPLETED;
        // The status in guest memory may be there before the adapter has finished with the buffer,
        // so the interrupt and the context are looked at after a sync.
        Sync();
        EXPECT_EQ((TakeIrqs() & SVGA_IRQ_ERROR) != 0, isError);
        EXPECT_EQ(svgaUser.shared->contexts[0].enabled, !isError);
    }
    // Fence 13 ran although half a command followed it. Fence 14, behind an unknown command, and
    // fence 1, in a refused buffer, did not.
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 13u);
}

// A driver that hasn't heard of an error yet goes on submitting.
TEST_F(SVGACommands, WaitInBuffersUntilTheirContextGoesOn) {
    SwitchContext(true);
    Submit({.length = 4}, {500});
    ASSERT_EQ(WaitForBuffer().status, uint32_t{SVGA_CB_COMMAND_ERROR});
    // The error has switched the context off, so these three are queued and their status stays 0.
    // Ending what runs must not drop them: they complete once the context is on again, in order,
    // up to 103.
    for (uint32_t slot = 1; slot < 4; slot++) {
        Submit({.length = 8}, {SVGA_CMD_FENCE, 100 + slot}, 0, slot);
        EXPECT_EQ(Peek<SVGACBHeader>(kHeader + slot * kHeaderStep).status, 0u);
    }
    RunDeviceCommand({2, 0});  // ends what runs: nothing
    SwitchContext(true);
    for (uint32_t slot = 1; slot < 4; slot++) {
        EXPECT_EQ(WaitForBuffer(slot).status, uint32_t{SVGA_CB_COMPLETED});
    }
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 103u);
}

TEST_F(SVGACommands, ComeInAsManyBuffersAsTheRingHas) {
    SwitchContext(true);
    for (uint32_t round = 0; round < 4; round++) {
        for (uint32_t slot = 0; slot < 32; slot++) {
            Submit({.flags = SVGA_CB_NO_IRQ, .length = 8}, {SVGA_CMD_FENCE, round * 32 + slot}, 0,
                   slot);
        }
        // The next round uses the same 32 slots, so the adapter must be done with all of them
        // first.
        for (uint32_t slot = 0; slot < 32; slot++) {
            ASSERT_EQ(WaitForBuffer(slot).status, uint32_t{SVGA_CB_COMPLETED});
        }
        EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), round * 32 + 31);
    }
}

TEST_F(SVGACommands, OfABufferEndWhereTheGuestStopsThem) {
    SwitchContext(true);
    Words words;
    // 60,000 fences of 8 bytes are 480,000 bytes, which is still below the limit of 0x80000. Fence
    // i ends at byte 8 * i, so the offset at which the buffer was stopped tells which fence was
    // the last.
    for (uint32_t i = 1; i <= 60'000; i++) {
        words.insert(words.end(), {SVGA_CMD_FENCE, i});
    }
    Submit({.length = static_cast<uint32_t>(words.size() * 4), .commands = 0x100000}, words);
    const SVGACBHeader stop = {.length = 8, .commands = 0x8000};
    Poke(0x8000, std::array<uint32_t, 2>{2, 0});
    Poke(kHeader + kHeaderStep, stop);
    // The stop is submitted by hand, from the header in slot 1, while the long buffer in slot 0
    // may still be running. The context goes into the low bits of the header's address.
    Set(SVGA_REG_COMMAND_LOW, (kHeader + kHeaderStep) | kSVGADeviceContext);
    const SVGACBHeader done = WaitForBuffer();
    Sync();
    if (done.status == SVGA_CB_PREEMPTED) {
        EXPECT_EQ(done.errorOffset % 8, 0u);
        EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), done.errorOffset / 8);
    } else {
        EXPECT_EQ(done.status, uint32_t{SVGA_CB_COMPLETED});  // it was faster
    }
}

// ---- Fences ------------------------------------------------------------------------------------

TEST_F(SVGACommands, WaitForTheRendererAndTheMonitor) {
    const MKSGLLockScope glLock;
    const SVGAUserLockScope lock;
    // Numbers the monitor's syncs from the start, so that the acknowledgement of 1 below answers
    // the first of them.
    svgaUser.shared->requests = 0;
    SVGAFence_SelectQueue(SVGAFenceQueue::Fifo);
    const SVGAFenceToken sync = SVGAFence_AddHostSync();
    // Nothing was added in between, so the same sync serves both.
    EXPECT_EQ(SVGAFence_AddHostSync(), sync);
    // The callbacks are plain functions and can't capture, hence static; it is cleared because it
    // would outlive a repeated run of the test.
    static Words delivered;
    delivered.clear();
    // Turns 41 into 42 on fetching, so the value delivered shows that fetch ran before deliver.
    SVGAFence_AddEffect({.fetch = [](SVGAFenceEffect* effect) { effect->data[0]++; },
                         .deliver =
                             [](const SVGAFenceEffect& effect) {
                                 delivered.push_back(static_cast<uint32_t>(effect.data[0]));
                             },
                         .data = {41}});
    SVGAFence_Process();
    EXPECT_THAT(delivered, SizeIs(0));  // the renderer hasn't been told
    SVGAFence_WaitToken(sync);
    EXPECT_FALSE(SVGAFence_IsSettled());
    SVGAFence_Process();  // so it is told now
    EXPECT_TRUE(SVGAFence_IsSettled());
    EXPECT_EQ(delivered, Words{42});

    SVGAFence_AddMonitorSync();
    SVGAFence_AddFifoFence(9);
    // Waiting can't settle this: fence 9 is behind a sync that the monitor has to acknowledge.
    EXPECT_FALSE(SVGAFence_WaitAll());
    SVGAFence_SyncAndProcess();
    EXPECT_FALSE(SVGAFence_IsSettled());
    svgaUser.shared->acknowledged = 1;
    SVGAFence_SyncAndProcess();
    EXPECT_TRUE(SVGAFence_IsSettled());
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 9u);

    // The second queue goes first, and a stun waits for nobody.
    SVGAFence_AddFifoFence(10);
    // Fence 10 is in the FIFO's queue. The other queue, with fence 11 behind a sync that isn't
    // acknowledged, holds it up, so the register stays at 9. The flush passes 11 first and 10
    // after it, which leaves 10.
    SVGAFence_SelectQueue(SVGAFenceQueue::Priority);
    SVGAFence_AddMonitorSync();
    SVGAFence_AddFifoFence(11);
    SVGAFence_Process();
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 9u);
    SVGAFence_FlushForStun();
    EXPECT_TRUE(SVGAFence_IsEmpty());
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 10u);

    SVGAFence_AddFifoFence(12);
    SVGAFence_Discard();
    SVGAFence_Process();
    EXPECT_TRUE(SVGAFence_IsEmpty());
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 10u);
    SVGAFence_SelectQueue(SVGAFenceQueue::None);
}

// ---- Checkpoints -------------------------------------------------------------------------------

TEST_F(SVGACommands, SurviveACheckpoint) {
    Run({SVGA_CMD_ESCAPE, 0, 16, 0x30001, 1});  // two more words are to come
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
    // Powers the machine off and on again. The restoring mode has to be set before PowerOn,
    // because it decides whether the FIFO's memory is allocated there, and it lasts until Restore
    // is through.
    const auto restore = [&](TestCheckpoint* from) {
        TearDown();
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        PowerOn();
        return from->Restore("SVGA");
    };
    ASSERT_EQ(restore(&checkpoint), CHECKPOINT_DONE);
    svgaUser.shared->paused = 0;
    EXPECT_FALSE(SVGAScreen_HasFullscreenHint());
    // The two zeros complete the escape begun before the checkpoint. Had its first half been lost,
    // they would be taken for commands and the hint would not appear.
    Run({0, 0, SVGA_CMD_FENCE, 3});
    EXPECT_TRUE(SVGAScreen_HasFullscreenHint());
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 3u);

    TestCheckpoint damaged = checkpoint;
    damaged.Set("fifoDataSize", 0x10001u);
    EXPECT_EQ(restore(&damaged), CHECKPOINT_IO_ERROR);
}

// ---- Hostile guests ----------------------------------------------------------------------------

// Random commands, while another processor rewrites the ring and its registers.
TEST_F(SVGACommands, EndNothingWhateverTheyAre) {
    std::atomic<bool> isDone = false;
    std::thread other([&] {
        std::minstd_rand random(2);
        while (!isDone) {
            // One write in 32 hits one of the four registers, with any value below 4096, aligned
            // or not. The others put small numbers, likely command ids, into the first 256 words
            // of the ring.
            const uint32_t word = random() % 32 == 0 ? random() % 4 : kMin + random() % 256;
            Fifo(word) = word < 4 ? random() % 4096 : random() % 64;
        }
    });
    // Fixed seeds repeat the same numbers in every run, though not the timing of the two threads.
    std::minstd_rand random(1);
    const auto number = [&] {
        constexpr uint32_t kEdges[] = {0,      1,          2,          31,         32,
                                       0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF};
        return random() % 3 == 0 ? kEdges[random() % std::size(kEdges)]
                                 : static_cast<uint32_t>(random() % 700);
    };
    for (int i = 0; i < 1500; i++) {
        // Repairs the registers now and then; otherwise the other thread could leave the FIFO
        // unusable for the rest of the test.
        if (i % 50 == 0) {
            StartFifo(kMin, kMin + 300);
        }
        Words words;
        // With the choice between buffer and FIFO below, i % 4 gives every combination: 0 and 1
        // have the screen, 0 and 2 go as buffers.
        if (i % 4 < 2) {  // a screen and a rectangle in guest memory, for those that copy
            const auto format = static_cast<uint32_t>(8 * (random() % 5) | (random() % 33) << 8);
            words = {SVGA_CMD_DEFINE_SCREEN,
                     28,
                     0,
                     3,
                     64,
                     32,
                     0,
                     0,
                     SVGA_CMD_DEFINE_GMRFB,
                     kSVGAGMRFrameBuffer,
                     number(),
                     number(),
                     format};
        }
        words.push_back(random() % 4 == 0 ? SVGA_CMD_BLIT_GMRFB_TO_SCREEN + random() % 2
                                          : random() % 48);
        for (uint32_t word = random() % 16; word > 0; word--) {
            words.push_back(number());
        }
        if (i % 2 == 0) {
            SwitchContext(true);
            Submit({.length = static_cast<uint32_t>(words.size() * 4)}, words);
        } else {
            // Doesn't use Put, which would follow registers that the other thread is changing. At
            // most 13 + 1 + 15 = 29 words are written, from the start of the ring, and NEXT_CMD is
            // set last.
            uint32_t position = kMin;
            for (const uint32_t word : words) {
                Fifo(position++) = word;
            }
            Fifo(SVGA_FIFO_STOP) = kMin * 4;
            Fifo(SVGA_FIFO_NEXT_CMD) = position * 4;
            Set(SVGA_REG_SYNC, 1);
        }
    }
    isDone = true;
    // The other thread must have ended before the FIFO is set up anew, or it would spoil the
    // registers again. The last fence shows that the adapter still works.
    other.join();
    StartFifo();
    Run({SVGA_CMD_FENCE, 77});
    EXPECT_EQ(Fifo(SVGA_FIFO_FENCE), 77u);
}

}  // namespace
