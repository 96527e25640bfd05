// The VGA through its ports and its window, up to the pixels that a painter makes of its memory.
#include "devices/vga/vga.h"

#include "devices/svga/svgaShared.h"
#include "devices/vga/vgaDraw.h"
#include "firmware/vga/modeTable.h"
#include "monitor/devices/testing/halvesGuest.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/host/ptsc.h"

using testing::ElementsAre;

namespace {

constexpr uint16_t kSequencer = 0x3C4;
constexpr uint16_t kGraphics = 0x3CE;
constexpr uint16_t kCRTC = 0x3D4;
// Where the graphics modes 0x12 and 0x13 have their memory. Text and the modes of the CGA have it
// at kText.
constexpr uint32_t kWindow = 0xA0000;
constexpr uint32_t kText = 0xB8000;

// Acts as a guest that reaches the VGA through ports and memory accesses, then checks the shared
// record or what a painter makes of it. No thread of the process draws here, so a test clears
// `updating` itself where a picture is to count as drawn.
class VGA : public halvesGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        // At 1 GHz a tick is a nanosecond, so a millisecond is 1,000,000 ticks.
        ptscInfo.hz = 1'000'000'000;
        ptscInfo.msToTicks = {.multiplier = 1'000'000, .shift = 0};
        shared_ = kSharedVGA.Get();
        // The VGA's requests go to the adapter's record, so its event is made before the guest can
        // cause one.
        MX_InitEvent(&kSharedSVGA.Get()->semaphore, 1310);
        ASSERT_TRUE(VGA_PowerOn());
        StartHalves();
    }
    void TearDown() override {
        MX_DestroyEvent(&kSharedSVGA.Get()->semaphore);
        Guest::TearDown();
    }

    // A word write sets an index and its register.
    void Set(uint16_t port, uint32_t index, uint32_t value) { Out(port, 2, value << 8 | index); }
    // Index and data share port 0x3C0. Reading the status port makes the next write an index; it
    // is at 0x3DA or 0x3BA, depending on the mode, so both are read. An index without bit 5 turns
    // the screen off, and the last write turns it on again.
    void SetAttribute(uint32_t index, uint32_t value) {
        In(0x3DA, 1);
        In(0x3BA, 1);
        Out(0x3C0, 1, index);
        Out(0x3C0, 1, value);
        Out(0x3C0, 1, 0x20);
    }

    // As the BIOS does it.
    void SetMode(uint8_t number) {
        const VideoMode& mode = *std::ranges::find(kVideoModes, number, &VideoMode::number);
        // Bit 0 of the output register moves the CRT controller between its colour and monochrome
        // ports, so the output register is written first.
        const uint16_t crtc = (mode.miscOutput & 1) != 0 ? kCRTC : 0x3B4;
        Out(0x3C2, 1, mode.miscOutput);
        // Ends the sequencer's reset. The table starts at register 1, hence i + 1 below.
        Set(kSequencer, 0, 3);
        for (uint32_t i = 0; i < std::size(mode.sequencer); i++) {
            Set(kSequencer, i + 1, mode.sequencer[i]);
        }
        // Lifts the write protection that the previous mode may have left on registers 0 to 7.
        // Otherwise the first eight writes of the loop would be lost, but for a bit of register 7.
        // The table's own value for 0x11 follows in its turn.
        Set(crtc, 0x11, 0);
        for (uint32_t i = 0; i < std::size(mode.crtc); i++) {
            Set(crtc, i, mode.crtc[i]);
        }
        for (uint32_t i = 0; i < std::size(mode.graphics); i++) {
            Set(kGraphics, i, mode.graphics[i]);
        }
        for (uint32_t i = 0; i < std::size(mode.attribute); i++) {
            SetAttribute(i, mode.attribute[i]);
        }
    }

    // The bytes at one offset of the four planes, plane 0 lowest: 0x41 in plane 0 and 0x1F in
    // plane 1 give 0x00001F41.
    uint32_t Planes(uint32_t offset) const {
        uint32_t value = 0;
        for (uint32_t plane = 0; plane < kVGAPlanes; plane++) {
            value |= uint32_t{shared_->Memory()[plane * kVGAPlaneBytes + offset]} << 8 * plane;
        }
        return value;
    }

    // The pixels of a part of the screen, a digit each.
    std::vector<std::string> Draw(const miBox& box, bool blinkOn = true) {
        // A new painter has nothing left from an earlier picture, so the result depends just on
        // the current registers and memory. It draws the whole screen, from which the box is cut;
        // the box must lie within the mode's size.
        VGAPainter painter;
        painter.Update(shared_->mode, shared_->shown, shared_->Memory(), true);
        painter.SetBlinkPhase(true, blinkOn);
        const VGAMode& mode = painter.Mode();
        std::vector<uint8_t> pixels(size_t{mode.width} * mode.height);
        painter.Draw(VGAMode_WholeScreen(mode), pixels.data(), mode.width);
        std::vector<std::string> rows;
        for (int32_t y = box.y1; y < box.y2; y++) {
            std::string& row = rows.emplace_back();
            for (int32_t x = box.x1; x < box.x2; x++) {
                // These are values before the palette, so attribute 0x17 shows as 7 on 1. Whatever
                // is above 15 becomes '#'.
                row += "0123456789ABCDEF#"[std::min<int>(pixels[y * mode.width + x], 16)];
            }
        }
        return rows;
    }

    void TakeRequests() { kSharedSVGA.Get()->requests = 0; }
    // Takes the requests as it looks, so a second call in a row finds none. A request of another
    // kind beside the VGA's makes it false too.
    bool HasRequest() {
        return kSharedSVGA.Get()->requests.exchange(0) == 1u << SVGA_REQUEST_VGA_MODE;
    }

    VGAShared* shared_ = nullptr;
};

// ---- Registers ---------------------------------------------------------------------------------

TEST_F(VGA, HasTheModesOfItsBIOS) {
    const struct {
        uint8_t number;
        VGAModeKind kind;
        // Columns times the pixels of a character give the width: 40 characters of 18 pixels are
        // 720 in mode 1, and 80 of 4 are 320 in mode 0x13. Rows of graphics can be several lines
        // high, as in mode 6, where 100 rows of 4 make 400.
        uint16_t columns, rows, width, height;
    } kCases[] = {
        {0x01, VGA_MODE_TEXT, 40, 25, 720, 400},
        {0x03, VGA_MODE_TEXT, 80, 25, 720, 400},
        {0x04, VGA_MODE_4_COLORS, 40, 100, 320, 200},
        {0x06, VGA_MODE_PLANAR, 80, 100, 640, 400},
        {0x07, VGA_MODE_TEXT, 80, 25, 720, 400},
        {0x0D, VGA_MODE_PLANAR, 40, 200, 320, 200},
        {0x0E, VGA_MODE_PLANAR, 80, 200, 640, 400},
        {0x10, VGA_MODE_PLANAR, 80, 350, 640, 350},
        {0x12, VGA_MODE_PLANAR, 80, 480, 640, 480},
        {0x13, VGA_MODE_256_COLORS, 80, 200, 320, 200},
    };
    // The modes follow one another on the same machine, so each has to replace what the one before
    // it has set.
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.number);
        SetMode(c.number);
        const VGAMode& mode = shared_->mode;
        EXPECT_EQ(mode.kind, c.kind);
        EXPECT_EQ(mode.blank, 0);
        // The extra parentheses keep the macro from taking the commas in the braces for its own.
        EXPECT_THAT((std::array{mode.columns, mode.rows, mode.width, mode.height}),
                    ElementsAre(c.columns, c.rows, c.width, c.height));
    }
}

TEST_F(VGA, ReadsItsRegistersBack) {
    SetMode(3);
    EXPECT_EQ(In(0x3CC, 1), 0x67u);
    Out(kSequencer, 1, 4);
    // A word read returns the index in the low byte and the register in the high one.
    EXPECT_EQ(In(kSequencer, 2), 0x0204u);
    // There is no graphics register 200; the index is accepted, and its data reads as 0.
    Out(kGraphics, 1, 200);
    EXPECT_EQ(In(kGraphics + 1, 1), 0u);

    // Registers 0 to 7 of the CRT controller are protected, but for a bit of the split.
    Set(kCRTC, 0x11, 0x8E);
    Set(kCRTC, 0, 0x11);
    Set(kCRTC, 7, 0x00);
    Out(kCRTC, 1, 0);
    EXPECT_EQ(In(kCRTC + 1, 1), 0x5Fu);
    Out(kCRTC, 1, 7);
    // Writing 0 has cleared bit 4 alone, which is bit 8 of the line of the split.
    EXPECT_EQ(In(kCRTC + 1, 1), 0x0Fu);
    EXPECT_EQ(In(0x3B5, 1), 0xFFu);  // it isn't there for a screen with colours

    In(0x3DA, 1);
    Out(0x3C0, 1, 0x12);
    Out(0x3C0, 1, 0x07);
    // Selects register 0x12 again, this time with bit 5, which isn't part of the index.
    Out(0x3C0, 1, 0x32);
    EXPECT_EQ(In(0x3C1, 1), 0x07u);

    // Colours count on by themselves, and have six bits.
    Out(0x3C8, 1, 255);
    // Three bytes fill entry 255, and the fourth wraps around to the red of entry 0. Of 0xC3, the
    // low six bits stay, which is 3.
    for (const uint32_t value : {1, 2, 0xC3, 4}) {
        Out(0x3C9, 1, value);
    }
    Out(0x3C7, 1, 255);
    EXPECT_EQ(In(0x3C7, 1), 3u);
    // The elements of a braced list are evaluated from left to right, so these reads take the
    // colours in order.
    EXPECT_THAT((std::array{In(0x3C9, 1), In(0x3C9, 1), In(0x3C9, 1), In(0x3C9, 1)}),
                ElementsAre(1, 2, 3, 4));
}

TEST_F(VGA, HasARetraceInEachFrame) {
    constexpr uint64_t kFrameNs = halvesGuest::kApparentHz / 70;
    bool seen[2] = {};
    for (int i = 0; i < 100; i++) {
        // A hundred small steps cover one frame at 70 Hz, so that some reads fall into the
        // vertical retrace, bit 3, and others outside it.
        PassTime(kFrameNs / 100);
        seen[(In(0x3DA, 1) & 0x08) != 0] = true;
    }
    EXPECT_TRUE(seen[0] && seen[1]);
}

// ---- Memory ------------------------------------------------------------------------------------

TEST_F(VGA, ChangesWhatItStores) {
    struct Setting {
        uint16_t port;
        uint8_t index, value;
    };
    // The planes hold 0x44332211 before, and the latch too.
    const struct {
        const char* name;
        std::vector<Setting> settings;
        uint8_t value;
        // With the bit mask 0x0F, plane 0 takes its high half from the latch and its low half from
        // the written byte: 0x1F. In mode 2 the bits of 0x6 choose planes 1 and 2 to be filled
        // with ones, under the mask 0xF0: 0xF2 and 0xF3. In mode 3 the written byte narrows the
        // mask to 0x3C & 0xF0 = 0x30, and set/reset 0x9 gives the colour: plane 0 becomes 0x31,
        // plane 3 0x74.
        uint32_t expected;
    } kCases[] = {
        {"all planes", {}, 0xA5, 0xA5A5A5A5},
        {"map mask", {{kSequencer, 2, 0x5}}, 0xFF, 0x44FF22FF},
        {"rotated", {{kGraphics, 3, 0x04}}, 0xA5, 0x5A5A5A5A},
        {"and", {{kGraphics, 3, 0x08}}, 0x0F, 0x04030201},
        {"or", {{kGraphics, 3, 0x10}}, 0x80, 0xC4B3A291},
        {"xor", {{kGraphics, 3, 0x18}}, 0xFF, 0xBBCCDDEE},
        {"bit mask", {{kGraphics, 8, 0x0F}}, 0xFF, 0x4F3F2F1F},
        {"set and reset", {{kGraphics, 0, 0x1}, {kGraphics, 1, 0x3}}, 0x77, 0x777700FF},
        {"mode 1", {{kGraphics, 5, 1}}, 0xFF, 0x44332211},
        {"mode 2", {{kGraphics, 5, 2}, {kGraphics, 8, 0xF0}}, 0x6, 0x04F3F201},
        {"mode 3",
         {{kGraphics, 5, 3}, {kGraphics, 0, 0x9}, {kGraphics, 8, 0xF0}},
         0x3C,
         0x74030231},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        // Also undoes the settings of the previous case.
        SetMode(0x12);
        for (uint32_t plane = 0; plane < kVGAPlanes; plane++) {
            Set(kSequencer, 2, 1 << plane);
            Write(kWindow + 100, 1, 0x11 * (plane + 1));
        }
        Set(kSequencer, 2, 0xF);
        // Loads the latch. The logical functions, the bit mask and mode 1 take the old bits from
        // there, not from memory.
        Read(kWindow + 100, 1);
        for (const Setting& setting : c.settings) {
            Set(setting.port, setting.index, setting.value);
        }
        Write(kWindow + 100, 1, c.value);
        EXPECT_EQ(Planes(100), c.expected) << std::hex << Planes(100);
    }
}

TEST_F(VGA, ReadsOnePlaneOrCompares) {
    SetMode(0x12);
    Set(kSequencer, 2, 0x5);
    // Goes to planes 0 and 2, so the first four pixels have colour 5 and the others 0.
    Write(kWindow, 1, 0xF0);
    Set(kGraphics, 4, 2);
    EXPECT_EQ(Read(kWindow, 1), 0xF0u);
    Set(kGraphics, 4, 1);
    EXPECT_EQ(Read(kWindow, 1), 0x00u);
    // From here on, a read returns a one for each pixel whose colour matches register 2, in the
    // planes that register 7 selects.
    Set(kGraphics, 5, 0x08);
    Set(kGraphics, 2, 0x5);
    EXPECT_EQ(Read(kWindow, 1), 0xF0u);
    Set(kGraphics, 2, 0x7);
    EXPECT_EQ(Read(kWindow, 1), 0x00u);
    Set(kGraphics, 7, 0x5);  // plane 1 doesn't matter
    EXPECT_EQ(Read(kWindow, 1), 0xF0u);
}

TEST_F(VGA, SpreadsBytesOverThePlanes) {
    SetMode(3);
    // Even addresses go to plane 0 and odd ones to plane 1, both at the even offset: characters
    // and attributes lie side by side for the guest, but in different planes.
    Write(kText + 4, 4, 0x1F421F41);
    EXPECT_EQ(Planes(4), 0x00001F41u);
    EXPECT_EQ(Planes(6), 0x00001F42u);
    EXPECT_EQ(Read(kText + 4, 4), 0x1F421F41u);
    EXPECT_EQ(Read(kWindow, 1), 0xFFu);  // outside its window

    SetMode(0x13);
    // Here the two lowest address bits choose the plane, so four bytes in a row share an offset.
    // The read below starts at plane 2 and crosses into the next four.
    Write(kWindow + 8, 8, 0x0807060504030201);
    EXPECT_EQ(Planes(8), 0x04030201u);
    EXPECT_EQ(Planes(12), 0x08070605u);
    EXPECT_EQ(Read(kWindow + 10, 4), 0x06050403u);
}

// ---- Pictures ----------------------------------------------------------------------------------

// A font with one character, whose lower lines reach the right edge.
class VGAText : public VGA {
  protected:
    void SetUp() override {
        VGA::SetUp();
        SetMode(3);
        // Opens plane 2 alone at kWindow, with odd/even addressing off, so that the bytes of the
        // font lie one after another.
        Set(kSequencer, 2, 4);
        Set(kSequencer, 4, 6);
        Set(kGraphics, 5, 0);
        Set(kGraphics, 6, 4);
        // The lowest byte is the top line: 0x18, 0x81, 0xFF and an empty one.
        Write(kWindow + 'A' * 32, 4, 0x00FF8118);
        Write(kWindow + 0xC4 * 32, 4, 0x000000FF);
        // Back to the addressing of text, in which the tests write characters and attributes to
        // planes 0 and 1.
        Set(kSequencer, 2, 3);
        Set(kSequencer, 4, 2);
        Set(kGraphics, 5, 0x10);
        Set(kGraphics, 6, 0xE);
        // Character 99 is in row 1, column 19, outside the cells that the tests draw.
        Set(kCRTC, 0xF, 99);  // the cursor
    }
};

TEST_F(VGAText, DrawsCharactersOfNineDots) {
    // 'A' in 7 on 1, then 0xC4 in 15 on 2. The ninth dot of 'A' is background, while 0xC4 is among
    // the line-drawing characters, which repeat the eighth.
    Write(kText, 4, 0x2FC41741);
    EXPECT_THAT(Draw({0, 0, 18, 4}), ElementsAre("111771111FFFFFFFFF", "711111171222222222",
                                                 "777777771222222222", "111111111222222222"));
}

TEST_F(VGAText, BlinksWithBit7) {
    Write(kText, 2, 0x9741);
    EXPECT_THAT(Draw({0, 0, 9, 1}, true), ElementsAre("111771111"));
    EXPECT_THAT(Draw({0, 0, 9, 1}, false), ElementsAre("111111111"));
    // Clears the blink bit. Bit 7 of the attribute now belongs to the background, which turns from
    // 1 into 9, and the character stays in both phases.
    SetAttribute(0x10, 0x04);
    EXPECT_THAT(Draw({0, 0, 9, 1}, false), ElementsAre("999779999"));
}

TEST_F(VGAText, ShowsTheCursorAndScrolls) {
    Write(kText + 160, 2, 0x1741);
    Set(kCRTC, 0xF, 80);
    Set(kCRTC, 0xA, 1);
    Set(kCRTC, 0xB, 2);
    EXPECT_THAT(Draw({0, 16, 9, 20}),
                ElementsAre("111771111", "777777777", "777777777", "111111111"));
    Set(kCRTC, 0xA, 0x20);
    // Row 1 becomes the top of the screen. With two dots lost at the left, the first two of the
    // next, empty cell come in at the right.
    Set(kCRTC, 0xD, 80);
    SetAttribute(0x13, 1);  // two dots to the left
    EXPECT_THAT(Draw({0, 0, 9, 2}), ElementsAre("177111100", "111117100"));
}

TEST_F(VGA, DrawsItsGraphicsModes) {
    SetMode(0x12);
    Set(kSequencer, 2, 0x9);
    // A row has 80 bytes, so this is the second. 0xA0 in planes 0 and 3 and 0x30 in plane 1 give
    // 9, 0, 9 + 2 = B, and 2.
    Write(kWindow + 80, 1, 0xA0);
    Set(kSequencer, 2, 0x2);
    Write(kWindow + 80, 1, 0x30);
    EXPECT_THAT(Draw({0, 0, 8, 2}), ElementsAre("00000000", "90B20000"));
    Set(kCRTC, 0x18, 0);  // from the second row on, the screen begins anew
    // The line of the split has its bit 8 in this register and bit 9 in the next; both must be
    // clear for it to be 0.
    Set(kCRTC, 0x07, 0x2E);
    Set(kCRTC, 0x09, 0x00);
    EXPECT_THAT(Draw({0, 0, 8, 3}), ElementsAre("00000000", "00000000", "90B20000"));

    SetMode(0x04);
    // Two bits make a pixel, the highest first: 0x1B is 0, 1, 2, 3 and 0xE4 the reverse. Odd lines
    // start 0x2000 bytes further on.
    Write(kText, 2, 0xE41B);
    Write(kText + 0x2000, 1, 0xFF);
    EXPECT_THAT(Draw({0, 0, 8, 2}), ElementsAre("01233210", "33330000"));

    SetMode(0x13);
    Write(kWindow + 320, 4, 0x0F030201);
    EXPECT_THAT(Draw({0, 1, 5, 2}), ElementsAre("123F0"));
}

TEST_F(VGA, IsBlackWhileItIsSwitchedOff) {
    SetMode(0x13);
    // Bit 5 switches the screen off; bit 0 stays as it was. Black then has a value above 15, since
    // colour 0 could be set to something else.
    Set(kSequencer, 1, 0x21);
    EXPECT_THAT(Draw({0, 0, 3, 1}), ElementsAre("###"));
}

TEST_F(VGA, TranslatesColors) {
    SetMode(3);
    const auto setColor = [this](uint32_t entry, uint32_t value) {
        Out(0x3C8, 1, entry);
        for (int i = 0; i < 3; i++) {
            Out(0x3C9, 1, value >> 8 * i);
        }
    };
    // The low byte goes out first, as red. In mode 3, attribute 6 leads to entry 0x14 and
    // attribute 15 to 0x3F.
    setColor(0x14, 0x00152A);  // blue, green, red
    setColor(0x3F, 0x3F3F3F);
    setColor(0x4F, 0x3F0000);
    const auto color = [this](uint32_t i, bool truncate = false) {
        VGAPainter painter;
        painter.Update(shared_->mode, shared_->shown, shared_->Memory(), true);
        return painter.GetAttributePalette(truncate)[i];
    };
    // Six bits become eight by repeating the top two below: 0x2A gives 0xA8 + 2 = 0xAA. Truncated,
    // the low bits stay 0.
    EXPECT_EQ(color(6), 0xAA5500u);
    EXPECT_EQ(color(6, true), 0xA85400u);
    EXPECT_EQ(color(15), 0xFFFFFFu);
    SetAttribute(0x10, 0x8C);  // colour select gives bits 4 to 7
    // Attribute 15 keeps its low bits 0xF, gets 0 for bits 4 and 5, and bit 6 from the 4 written
    // here: entry 0x4F, which is blue.
    SetAttribute(0x14, 0x04);
    EXPECT_EQ(color(15), 0x0000FFu);
}

TEST_F(VGA, SetsTheAdaptersPaletteWhileThatIsShown) {
    SVGAShared* const svga = kSharedSVGA.Get();
    const auto setColor = [this](uint32_t value) {
        Out(0x3C8, 1, 7);
        Out(0x3C9, 1, value);
        // Starts reading at the red of entry 7, though just one of its three bytes has been
        // written.
        Out(0x3C7, 1, 7);
        return In(0x3C9, 1);
    };
    EXPECT_EQ(setColor(0x3F), 0x3Fu);
    EXPECT_EQ(svga->palette[7], 0u);
    svga->Set(SVGA_REG_ENABLE, SVGA_ENABLE_ON);
    svga->vbeStretchDAC = 1;
    EXPECT_EQ(setColor(0x21), 0x21u);
    // Six bits are stretched to eight: 0x21 gives 0x84 + 2 = 0x86. Without the stretching, as
    // below, the guest's byte is taken whole, and reads back whole.
    EXPECT_EQ(svga->palette[7], 0x860000u);
    svga->vbeStretchDAC = 0;
    EXPECT_EQ(setColor(0xC1), 0xC1u);
    EXPECT_EQ(svga->palette[7], 0xC10000u);
}

// ---- Requests ----------------------------------------------------------------------------------

// Programs that keep the screen-on bit in the index change nothing else.
TEST_F(VGA, DrawsAnewWhenRegistersChangeItsPixels) {
    enum What { NOTHING, PIXELS, FONT };
    const struct {
        // The cases build on each other. 0x0F and 0x0C are what mode 3 has already set, and 0x11
        // is the colour of the border, which isn't drawn. Clearing the bit for line graphics, from
        // 0x04 to 0x00, alters the ninth dot of characters, so the font has to be made anew as
        // well.
        uint32_t index, value;
        What changes;
    } kCases[] = {{0x12, 0x0F, NOTHING}, {0x12, 0x07, PIXELS}, {0x10, 0x0C, NOTHING},
                  {0x10, 0x04, PIXELS},  {0x10, 0x00, FONT},   {0x11, 0x01, NOTHING}};
    SetMode(3);
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.index << " " << c.value);
        shared_->redrawAll = shared_->fontChanged = 0;
        In(0x3DA, 1);
        Out(0x3C0, 1, c.index | 0x20);
        Out(0x3C0, 1, c.value);
        EXPECT_EQ(shared_->redrawAll, c.changes != NOTHING);
        EXPECT_EQ(shared_->fontChanged, c.changes == FONT);
    }
}

TEST_F(VGA, AsksForAPictureUntilItIsDrawn) {
    constexpr uint64_t kMs = 1'000'000;
    SetMode(3);
    for (int i = 0; i < 5; i++) {  // until the last request for the mode has been made
        PassTime(20 * kMs);
    }
    // Puts the record into the state after a finished picture, so that what follows comes from the
    // writes below.
    shared_->updating = shared_->sizeChanged = 0;
    shared_->dirty = {};
    TakeRequests();

    Write(kText + 2 * (80 + 7), 2, 0x0741);
    EXPECT_TRUE(HasRequest());
    EXPECT_EQ(shared_->dirty, (VGARect{7, 1, 8, 2}));
    PassTime(20 * kMs);
    Write(kText + 2 * (160 + 3), 2, 0x0741);
    EXPECT_FALSE(HasRequest());  // the first is still to be drawn
    // The rectangle grows to span both characters, although no new request was made: the pending
    // picture will include them.
    EXPECT_EQ(shared_->dirty, (VGARect{3, 1, 8, 3}));

    // Does what the process does when it has drawn. Enough time has passed since the last request,
    // so the next write may ask at once.
    shared_->updating = 0;
    Write(kText, 2, 0x0741);
    EXPECT_TRUE(HasRequest());
    shared_->updating = 0;
    Write(kText, 2, 0x0742);  // too early, so it comes later
    EXPECT_FALSE(HasRequest());
    PassTime(20 * kMs);
    EXPECT_TRUE(HasRequest());

    shared_->updating = 0;
    // The screen takes 80 * 25 * 2 = 4000 bytes, far less than 0x7000.
    Write(kText + 0x7000, 2, 0x0741);  // not on the screen
    EXPECT_FALSE(HasRequest());
}

TEST_F(VGA, KeepsItsStateInACheckpoint) {
    // Registers can be saved as blocks or one by one, according to the configuration; both forms
    // have to restore the same state.
    for (const char* asBlocks : {"TRUE", "FALSE"}) {
        SCOPED_TRACE(asBlocks);
        ConfigDB_SetString(asBlocks, "vga.checkpointRegBlock");
        SetMode(0x12);
        Write(kWindow, 1, 0x5A);
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save("VGA"), CHECKPOINT_DONE);
        EXPECT_FALSE(TestCheckpoint::SaveNeeded("VGA"));
        EXPECT_EQ(checkpoint.Has("crtcBlock"), *asBlocks == 'T');
        EXPECT_EQ(checkpoint.Has({"pel", 255, 2}), *asBlocks == 'F');

        const VGARegisters saved = shared_->registers;
        SetMode(3);
        // Overwrites plane 0 at the offset that held 0x5A, so the check of the planes below fails
        // unless the memory is restored too.
        Write(kText, 1, 0x77);
        EXPECT_TRUE(TestCheckpoint::SaveNeeded("VGA"));
        ASSERT_EQ(checkpoint.Restore("VGA"), CHECKPOINT_DONE);
        EXPECT_EQ(memcmp(&saved, &shared_->registers, sizeof saved), 0);
        EXPECT_EQ(Planes(0), 0x5A5A5A5Au);
    }
}

}  // namespace
