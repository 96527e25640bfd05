// The graphics adapter as a driver meets it: through its ports, its frame buffer and guest memory,
// up to the pixels of the screens.
#include "devices/svga/svga.h"

#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/screen/svgaCursor.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/screen/svgaScreenCheck.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/testing/svgaGuest.h"
#include "devices/vga/vgaShared.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using testing::SizeIs;

namespace {

using namespace svgaGuest;

// Drives the adapter the way a guest driver does and checks what comes out the other end. A test
// sets a mode through registers, draws into the frame buffer, lets a trace interval pass so that
// the writes are noticed, runs a frame and then compares pixels of a screen. Region, screen and
// pointer functions are also called directly for cases that are easier to reach that way. Region
// and pointer calls are made under SVGAUserLockScope, and register accesses stay outside that
// scope, so a new test should read or write its registers before it takes the lock.
class SVGA : public Guest {};

// ---- Registers ---------------------------------------------------------------------------------

TEST_F(SVGA, TellsDriversWhatItHas) {
    // The class sits in the upper bytes: base class 3 with subclass 0 is a VGA-compatible display
    // controller, and the low byte, the revision, is 0.
    EXPECT_EQ(ReadConfig(kBdf, PCI_REG_CLASS), 0x03000000u);
    EXPECT_EQ(Get(SVGA_REG_FB_START), kFrameBuffer);
    EXPECT_EQ(Get(SVGA_REG_MEM_START), kFifo);
    EXPECT_EQ(Get(SVGA_REG_CAPABILITIES) & SVGA_CAP_3D, 0u);

    // A driver offers the highest version it knows and reads back whether it was taken. 0x90000002
    // is accepted, 0x90000003 is not, and the register keeps the last accepted value.
    Set(SVGA_REG_ID, 0x90000002);
    Set(SVGA_REG_ID, 0x90000003);
    EXPECT_EQ(Get(SVGA_REG_ID), 0x90000002u);
    // The size of video memory can't be changed by the guest, so the write has no effect.
    Set(SVGA_REG_VRAM_SIZE, 1);
    EXPECT_EQ(Get(SVGA_REG_VRAM_SIZE), svgaUser.frameBufferBytes);
    Set(SVGA_REG_SCRATCH + 5, 77);
    EXPECT_EQ(Get(SVGA_REG_SCRATCH + 5), 77u);
    // Each palette entry takes three registers, for red, green and blue, so 3 * 2 + 1 is the green
    // of entry 2. Only the low eight bits count: 0x1AB becomes 0xAB, in bits 8 to 15 of the packed
    // color.
    Set(SVGA_REG_PALETTE + 3 * 2 + 1, 0x1AB);
    EXPECT_EQ(svgaUser.shared->palette[2], 0x00AB00u);
    // A register number far out of range reads as 0. The write after it has no expectation of its
    // own; it only has to return.
    EXPECT_EQ(Get(0xFFFFFFFF), 0u);
    Set(0xFFFFFFFF, 1);
}

// A refused value leaves the register at its last good one, so that a driver finds out by reading
// back. A pitch lock at or above the 4096 bytes that 1024 pixels need is used as it is, here 5000.
TEST_F(SVGA, RefusesModesThatDontFit) {
    SetMode(1024, 768, 32);
    EXPECT_EQ(Get(SVGA_REG_BYTES_PER_LINE), 4096u);
    EXPECT_EQ(Get(SVGA_REG_FB_SIZE), 4096u * 768);
    Set(SVGA_REG_WIDTH, Get(SVGA_REG_MAX_WIDTH) + 1);
    EXPECT_EQ(Get(SVGA_REG_WIDTH), 1024u);
    Set(SVGA_REG_BITS_PER_PIXEL, 24);
    EXPECT_EQ(Get(SVGA_REG_BITS_PER_PIXEL), 32u);
    Set(SVGA_REG_PITCHLOCK, 5000);
    EXPECT_EQ(Get(SVGA_REG_BYTES_PER_LINE), 5000u);
}

TEST(SVGAMode, HasThePitchThatFits) {
    // 16777216 bytes: 8192 x 512 at 32 bits fills them exactly and is accepted, while one more
    // line is refused.
    constexpr uint32_t kVRAM = 16 << 20;
    // At 16 bits, 801 pixels take 1602 bytes, and the pitch is the next multiple of 32, 1632. A
    // wanted pitch is dropped without refusing the mode if it is shorter than a line (799 for 800
    // bytes) or makes the picture too large: 30000 * 600 is more than video memory holds, so 3200
    // is used instead.
    const struct {
        uint32_t width, height, bits, pitch, bytesPerLine;  // 0: refused
    } kCases[] = {
        {800, 600, 32, 0, 3200},    {801, 600, 16, 0, 1632},     {800, 600, 8, 799, 800},
        {800, 600, 32, 4096, 4096}, {800, 600, 32, 30000, 3200}, {800, 600, 24, 0, 0},
        {8192, 512, 32, 0, 32768},  {8193, 1, 8, 0, 0},          {1, 8193, 8, 0, 0},
        {8192, 513, 32, 0, 0},      {0, 0, 32, 0, 0xFFFFFFFF},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.width << "x" << c.height << "x" << c.bits);
        SVGAMode mode = {};
        const bool fits = SVGAMode_Compute(c.width, c.height, c.bits, c.pitch, kVRAM, &mode);
        EXPECT_EQ(fits, c.bytesPerLine != 0);
        // 0xFFFFFFFF in the table marks the empty mode, which is accepted although its pitch is 0.
        // Without that mark it would look like a refusal.
        EXPECT_EQ(mode.bytesPerLine, c.bytesPerLine == 0xFFFFFFFF ? 0 : c.bytesPerLine);
    }
}

TEST_F(SVGA, OffersWhatTheSettingsSay) {
    const struct {
        const char* settings;
        // Only the bits in the mask are compared. The first case shows that enableGMR wins over
        // noGMR; the last compares all 32 bits, because capabilitiesMask must remove everything
        // except the one bit it names.
        uint32_t mask, capabilities;
    } kCases[] = {
        {"svga.noGMR = TRUE\nsvga.enableGMR = TRUE\n", SVGA_CAP_GMR, SVGA_CAP_GMR},
        {"svga.noMultimon = TRUE\n", SVGA_CAP_MULTIMON | SVGA_CAP_DISPLAY_TOPOLOGY, 0},
        {"svga.capabilitiesMask = 65536\n", UINT32_MAX, SVGA_CAP_MULTIMON},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.settings);
        PowerOn(c.settings);
        EXPECT_EQ(Get(SVGA_REG_CAPABILITIES) & c.mask, c.capabilities);
    }
}

// Without its second base address and its ports, the adapter can't be reached as anything but a
// VGA. Reads that no device answers give all ones, and the write to the enable register goes
// nowhere.
TEST_F(SVGA, IsOnlyAVGAIfConfiguredSo) {
    PowerOn("svga.vgaOnly = TRUE\n");
    EXPECT_EQ(ReadConfig(kBdf, PCI_REG_BAR1), 0u);
    EXPECT_EQ(Get(SVGA_REG_CAPABILITIES), 0xFFFFFFFFu);
    Set(SVGA_REG_ENABLE, 1);
    EXPECT_FALSE(svgaUser.shared->IsEnabled());
}

// ---- Pictures ----------------------------------------------------------------------------------

TEST_F(SVGA, ShowsWhatTheGuestDraws) {
    SetMode(640, 480, 32);
    RunFrame();
    EXPECT_EQ(PixelOf(0, 0, 0), 0u);

    Draw(10 * 2560 + 20 * 4, 0x123456, 4);
    PassTime(kTraceIntervalNs);
    RunFrame();
    EXPECT_EQ(PixelOf(0, 20, 10), 0x123456u);
    EXPECT_EQ(PixelOf(0, 24, 10), 0u);

    Set(SVGA_REG_ENABLE, 0);
    EXPECT_EQ(SVGAScreen_CurrentType(), SVGAScreenType::RegisterMode);  // the VGA comes back later
    Set(SVGA_REG_ENABLE, SVGA_ENABLE_ON | SVGA_ENABLE_HIDE);
    EXPECT_EQ(kSharedVGA.Get()->svgaActive, 0);  // or at once
}

TEST_F(SVGA, ShowsPaletteColors) {
    SetMode(640, 480, 8);
    EXPECT_EQ(Get(SVGA_REG_PSEUDOCOLOR), 1u);
    Set(SVGA_REG_PALETTE + 3 * 9, 0x11);
    Set(SVGA_REG_PALETTE + 3 * 9 + 2, 0x33);
    // One word holds four pixels of color 9, so x = 3 is the last of them. Green has not been set
    // yet and shows as 0.
    Draw(0, 0x09090909, 1);
    PassTime(kTraceIntervalNs);
    RunFrame();
    EXPECT_EQ(PixelOf(0, 3, 0), 0x110033u);
    // No pixel is written from here on: a changed palette entry alone has to bring the old pixels
    // up in the new color.
    Set(SVGA_REG_PALETTE + 3 * 9 + 1, 0x22);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    RunFrame();
    EXPECT_EQ(PixelOf(0, 3, 0), 0x112233u);
}

TEST_F(SVGA, ShowsTheDisplaysThatTheGuestArranges) {
    SetMode(1600, 600, 32);
    // In a mode 1600 wide, display 1 begins left of the frame buffer and display 3 ends at 1601,
    // one pixel past it. Displays 0 and 2 remain.
    const struct {
        int32_t x;
        uint32_t width;
    } kDisplays[] = {{0, 800}, {-1, 800}, {800, 800}, {801, 800}};
    for (uint32_t id = 0; id < std::size(kDisplays); id++) {
        Set(SVGA_REG_DISPLAY_ID, id);
        Set(SVGA_REG_DISPLAY_X, static_cast<uint32_t>(kDisplays[id].x));
        Set(SVGA_REG_DISPLAY_WIDTH, kDisplays[id].width);
        Set(SVGA_REG_DISPLAY_HEIGHT, 600);
    }
    // A count far above the displays that were described must do no harm; the screens are still
    // the two that fit.
    Set(SVGA_REG_NUM_GUEST_DISPLAYS, 99);
    ASSERT_THAT(SVGAScreen_GetAll(), SizeIs(2));
    // Pixel 801 of the frame buffer is x = 1 of the display that starts at 800. Its screen keeps
    // the display's number, 2, although it is only the second screen.
    Draw(801 * 4, 0xABCDEF, 1);
    PassTime(kTraceIntervalNs);
    RunFrame();
    EXPECT_EQ(PixelOf(2, 1, 0), 0xABCDEFu);
}

// Drivers differ in the order of the registers, and the next one may know nothing of displays.
TEST_F(SVGA, ShowsDisplaysInWhateverOrderTheyAreWritten) {
    // In nanoseconds, so 50 ms: long enough for displays to take effect when no last write
    // announces that they are complete.
    constexpr uint64_t kAMoment = 50'000'000;
    const auto getSizes = [] {
        const SVGAUserLockScope lock;
        std::vector<std::pair<int32_t, uint32_t>> sizes;  // x, width
        for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
            sizes.emplace_back(screen->x, screen->width);
        }
        return sizes;
    };
    using Sizes = std::vector<std::pair<int32_t, uint32_t>>;
    const Sizes kWhole = {{0, 1600}};
    const Sizes kTwo = {{0, 600}, {600, 1000}};
    const std::vector<std::vector<uint32_t>> kOrders = {
        {SVGA_REG_DISPLAY_X, SVGA_REG_DISPLAY_WIDTH, SVGA_REG_DISPLAY_HEIGHT},
        {SVGA_REG_DISPLAY_HEIGHT, SVGA_REG_DISPLAY_WIDTH, SVGA_REG_DISPLAY_X},
    };
    SetMode(1600, 600, 32);
    for (const auto& order : kOrders) {
        for (const bool isNumberFirst : {true, false}) {
            SCOPED_TRACE(testing::Message()
                         << order.front() << (isNumberFirst ? " first" : " last"));
            if (isNumberFirst) {
                Set(SVGA_REG_NUM_GUEST_DISPLAYS, 2);
            }
            for (uint32_t id = 0; id < 2; id++) {
                Set(SVGA_REG_DISPLAY_ID, id);
                for (const uint32_t number : order) {
                    // Display 0 covers 0 to 600 and display 1 covers 600 to 1600, so together they
                    // fill the mode exactly.
                    Set(number, number == SVGA_REG_DISPLAY_X       ? id * 600
                                : number == SVGA_REG_DISPLAY_WIDTH ? 600 + id * 400
                                                                   : 600);
                    EXPECT_EQ(getSizes(), kWhole);  // not half of it
                }
            }
            // If the count comes last, its write completes the arrangement and the screens change
            // at once. If it came first, nothing tells which write is the last, so the change
            // waits until the registers have been quiet for a while.
            isNumberFirst ? PassTime(kAMoment) : Set(SVGA_REG_NUM_GUEST_DISPLAYS, 2);
            EXPECT_EQ(getSizes(), kTwo);

            // Negotiating the version again makes the adapter forget the displays; otherwise the
            // next mode would still be split in two.
            Set(SVGA_REG_ID, kSVGALastID);  // another driver
            SetMode(1600, 500, 32);
            EXPECT_EQ(getSizes(), kWhole);
            SetMode(1600, 600, 32);
        }
    }
    Set(SVGA_REG_DISPLAY_WIDTH, 1600);
    Set(SVGA_REG_DISPLAY_HEIGHT, 600);
    Set(SVGA_REG_NUM_GUEST_DISPLAYS, 1);
    // A display of 1600 x 600 can't lie within 800 x 500, so the screen falls back to the whole
    // mode.
    SetMode(800, 500, 32);  // which is smaller than all displays
    EXPECT_EQ(getSizes(), (Sizes{{0, 800}}));
    // Switching the adapter off and setting a mode again also drops the count of displays.
    Set(SVGA_REG_ENABLE, 0);
    SetMode(1600, 600, 32);
    EXPECT_EQ(Get(SVGA_REG_NUM_GUEST_DISPLAYS), 0u);
}

// The count comes first here, so the displays are still waiting for their moment when a command
// defines a screen. When the time is up they must not replace that screen.
TEST_F(SVGA, LeavesCommandsScreensWhenDisplaysComeLate) {
    SetMode(640, 480, 32);
    Set(SVGA_REG_NUM_GUEST_DISPLAYS, 1);
    Set(SVGA_REG_DISPLAY_WIDTH, 640);
    Set(SVGA_REG_DISPLAY_HEIGHT, 480);
    {
        const SVGAUserLockScope lock;
        SVGAScreen_ApplyObject({.size = 44, .id = 0, .flags = 9, .width = 64, .height = 32});
    }
    PassTime(50'000'000);
    EXPECT_EQ(SVGAScreen_CurrentType(), SVGAScreenType::ScreenObject);
}

// Here "written" holds what the guest has drawn and the adapter has not collected yet, so it
// becomes empty when the adapter looks. After twelve quiet intervals a single one no longer brings
// a look, but five do. Once a frame is skipped, even ten intervals bring none, until a frame runs
// again.
TEST_F(SVGA, LooksSeldomAtAStillPicture) {
    SetMode(640, 480, 32);
    RunFrame();
    for (int i = 0; i < 12; i++) {
        PassTime(kTraceIntervalNs);
    }
    Draw(0, 1, 1);
    PassTime(kTraceIntervalNs);
    EXPECT_FALSE(written.IsEmpty());
    PassTime(4 * kTraceIntervalNs);
    EXPECT_TRUE(written.IsEmpty());
    SVGA_SkipFrame();
    Draw(0, 2, 1);
    PassTime(10 * kTraceIntervalNs);
    EXPECT_FALSE(written.IsEmpty());
    RunFrame();  // someone watches again
    PassTime(kTraceIntervalNs);
    EXPECT_TRUE(written.IsEmpty());
}

// A program may think before it draws what the user has asked for.
TEST_F(SVGA, LooksOftenBehindInput) {
    SetMode(640, 480, 32);
    RunFrame();
    const auto waitQuietly = [](int intervals) {
        for (int i = 0; i < intervals; i++) {
            PassTime(kTraceIntervalNs);
        }
    };
    // The adapter first has to slow down, or the input would have nothing to undo. After the
    // input, even sixty quiet intervals must not slow it again: one interval is enough to collect
    // the write.
    waitQuietly(20);
    SVGA_NoteInput();
    waitQuietly(60);
    Draw(0, 1, 1);
    PassTime(kTraceIntervalNs);
    EXPECT_TRUE(written.IsEmpty());
}

// ---- Guest memory regions ----------------------------------------------------------------------

constexpr uint32_t kChain = 0x20;  // pages of descriptors
constexpr uint32_t kNextChain = 0x21;

TEST_F(SVGA, MapsRegionsOfGuestMemory) {
    // Descriptors are pairs of first page and number of pages. A pair with a page but no count
    // leads to the next page of descriptors, and a pair of zeros ends the list. The region thus
    // consists of pages 0x30, 0x31, 0x40 and 0x35, in this order.
    Poke(kChain * kPageSize, std::array<uint32_t, 6>{0x30, 2, 0x40, 1, kNextChain, 0});
    Poke(kNextChain * kPageSize, std::array<uint32_t, 4>{0x35, 1, 0, 0});
    // The number selects the region that the descriptor write then defines, so it has to be
    // written first.
    Set(SVGA_REG_GMR_ID, 3);
    Set(SVGA_REG_GMR_DESCRIPTOR, kChain);

    const SVGAUserLockScope lock;
    EXPECT_TRUE(SVGAGMR_InBounds({3, 4 * kPageSize - 1}, 1));
    EXPECT_FALSE(SVGAGMR_InBounds({3, 4 * kPageSize - 1}, 2));
    // In 32 bits, offset 0xFFFFFFFF plus 2 wraps around to 1, which would seem to lie within the
    // region.
    EXPECT_FALSE(SVGAGMR_InBounds({3, 0xFFFFFFFF}, 2));
    EXPECT_FALSE(SVGAGMR_InBounds({2, 0}, 1));
    // The range starts at the last byte of page 0x31, covers all of 0x40 and ends at the first
    // byte of 0x35. The caller sees it as contiguous although the pages are scattered.
    uint8_t* const bytes = SVGAGMR_Map({3, 2 * kPageSize - 1}, kPageSize + 2, SVGA_GMR_WRITE);
    ASSERT_NE(bytes, nullptr);
    bytes[0] = 1;
    bytes[1] = 2;
    bytes[kPageSize + 1] = 3;
    // Guest memory is checked only after the unmap; by then the writes must have arrived in the
    // pages they belong to.
    SVGAGMR_Unmap();
    EXPECT_EQ(Peek<uint8_t>(0x32 * kPageSize - 1), 1);
    EXPECT_EQ(Peek<uint8_t>(0x40 * kPageSize), 2);
    EXPECT_EQ(Peek<uint8_t>(0x35 * kPageSize), 3);
    // Offset kPageSize plus index kPageSize - 1 is byte 8191 of the region, the one set to 1
    // above.
    const uint8_t* const same = SVGAGMR_Map({3, kPageSize}, 2 * kPageSize, SVGA_GMR_READ);
    ASSERT_NE(same, nullptr);
    EXPECT_EQ(same[kPageSize - 1], 1);
    SVGAGMR_Unmap();
}

// Each bad list must leave region 0 undefined: a full page with neither end nor link, a page that
// links to itself forever, 511 descriptors of 0x10000 pages each, and a list that begins with a
// link.
TEST_F(SVGA, RefusesMalformedRegions) {
    const auto page = [](uint32_t numPages) {
        // 1024 words fill one page of 4 KB, which makes 512 pairs; words 1022 and 1023 are the
        // last one.
        std::array<uint32_t, 1024> descriptors;
        for (size_t i = 0; i < descriptors.size(); i += 2) {
            descriptors[i] = 0x30;
            descriptors[i + 1] = numPages;
        }
        return descriptors;
    };
    auto link = page(1);  // to itself: more and more descriptors
    link[1022] = kChain;
    link[1023] = 0;
    auto large = page(0x10000);
    large[1022] = large[1023] = 0;
    auto first = page(1);
    first[0] = kNextChain;
    first[1] = 0;
    for (const auto& descriptors : {page(1), link, large, first}) {
        Poke(kChain * kPageSize, descriptors);
        Set(SVGA_REG_GMR_DESCRIPTOR, kChain);
        const SVGAUserLockScope lock;
        EXPECT_FALSE(SVGAGMR_InBounds({0, 0}, 1));
    }
    // A descriptor page out of reach and a list for region 64 have no expectation of their own;
    // the adapter only has to survive them.
    Set(SVGA_REG_GMR_DESCRIPTOR, 0xFFFFFFFF);
    Set(SVGA_REG_GMR_ID, 64);
    Set(SVGA_REG_GMR_DESCRIPTOR, kChain);

    const uint32_t maxPages = Get(SVGA_REG_GMRS_MAX_PAGES);
    const SVGAUserLockScope lock;
    EXPECT_FALSE(SVGAGMR_Define(0, maxPages + 1));
    ASSERT_TRUE(SVGAGMR_Define(0, 4));
    EXPECT_EQ(SVGAGMR_Map({0, 0}, 1, SVGA_GMR_READ), nullptr);  // no pages yet
    const std::array<uint32_t, 2> pages = {0x30, 0xFFFFFFF0};
    // The region has 4 pages and two page numbers are given. Pages 3 and 4 would run past the end,
    // a count of 3 needs more numbers than there are, and 0xFFFFFFFF + 1 wraps around to 0.
    EXPECT_FALSE(SVGAGMR_Remap(0, 0, 3, 2, {}, pages));
    EXPECT_FALSE(SVGAGMR_Remap(0, 0, 0, 3, {}, pages));
    EXPECT_FALSE(SVGAGMR_Remap(0, 0, 0xFFFFFFFF, 1, {}, pages));
    // Remapping accepts a page number that guest memory doesn't have. It matters only when a
    // mapping touches it: the first page can be mapped, one byte more can't.
    ASSERT_TRUE(SVGAGMR_Remap(0, 0, 0, 2, {}, pages));
    EXPECT_NE(SVGAGMR_Map({0, 0}, kPageSize, SVGA_GMR_READ), nullptr);
    SVGAGMR_Unmap();
    EXPECT_EQ(SVGAGMR_Map({0, 0}, kPageSize + 1, SVGA_GMR_READ), nullptr);
}

// ---- Screens by commands -----------------------------------------------------------------------

TEST_F(SVGA, ChecksScreenObjects) {
    SetMode(640, 480, 32);
    SVGAScreenObject good = {.size = 44, .id = 1, .flags = 9, .width = 640, .height = 480};
    good.x = -81920;
    // Each case changes a fresh copy of the good object, so a refusal can come only from that one
    // change.
    const auto check = [&](auto change) {
        SVGAScreenObject object = good;
        change(&object);
        const SVGAUserLockScope lock;
        return SVGAScreen_CheckObject(object);
    };
    EXPECT_TRUE(check([](SVGAScreenObject*) {}));
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->x = -81921; }));
    // The right edge may reach 81920 but not pass it: 81920 - 640 + 640 is just allowed, and
    // starting one pixel further right is not.
    EXPECT_TRUE(check([](SVGAScreenObject* o) { o->x = 81920 - 640; }));
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->x = 81920 - 639; }));
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->flags = 8; }));
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->flags = 1; }));  // neither a store nor none
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->size = 40; }));
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->id = 10; }));
    EXPECT_FALSE(check([](SVGAScreenObject* o) { o->width = 8193; }));
    // A line of 640 pixels takes 2560 bytes, the smallest pitch allowed. With the offset
    // 0xFFFFF000, the 480 lines would run past 32 bits and wrap around to low addresses.
    const auto backed = [](SVGAScreenObject* o) {
        o->flags = 1;
        o->backing = {kSVGAGMRFrameBuffer, 4096};
        o->pitch = 2560;
    };
    EXPECT_TRUE(check(backed));
    EXPECT_FALSE(check([&](SVGAScreenObject* o) {
        backed(o);
        o->pitch = 2559;
    }));
    EXPECT_FALSE(check([&](SVGAScreenObject* o) {
        backed(o);
        o->backing.offset = 0xFFFFF000;
    }));
}

TEST_F(SVGA, CopiesBetweenScreensAndGuestMemory) {
    SetMode(640, 480, 32);
    {
        const SVGAUserLockScope lock;
        SVGAScreenObject object = {.size = 44, .id = 0, .flags = 3, .width = 64, .height = 32};
        object.backing = {kSVGAGMRFrameBuffer, 0};
        object.pitch = 256;
        ASSERT_TRUE(SVGAScreen_CheckObject(object));
        SVGAScreen_ApplyObject(object);
        SVGAScreen* const screen = SVGAScreen_Get(0);
        ASSERT_NE(screen, nullptr);
        EXPECT_FALSE(SVGAScreen_DirtyRect({0, 0, 1, 1}));

        const uint16_t red = 0xF800;
        memcpy(svgaUser.frameBuffer + 0x10000, &red, sizeof red);
        svgaUser.gmrFB = {{kSVGAGMRFrameBuffer, 0x10000}, 64, 16, 16, 0};
        // The target is 2 x 2 pixels, but only its first lies on the 64 x 32 screen. Copying in
        // clips the rest and still succeeds, whereas copying out, below, refuses a rectangle that
        // passes the edge.
        EXPECT_TRUE(SVGAScreen_CopyFromGMRFB(*screen, 0, 0, {63, 31, 65, 33}));
        svgaUser.gmrFB = {{kSVGAGMRFrameBuffer, 0x20000}, 64, 32, 24, 0};
        EXPECT_TRUE(SVGAScreen_CopyToGMRFB(*screen, {63, 31, 64, 32}, 1, 0));
        EXPECT_FALSE(SVGAScreen_CopyToGMRFB(*screen, {63, 31, 65, 32}, 0, 0));
        // The screen's own backing in the frame buffer is read further down, so the screen has to
        // be written there first.
        SVGAScreen_WriteBackingAll();
    }
    uint32_t pixel;
    memcpy(&pixel, svgaUser.frameBuffer + 0x20004, sizeof pixel);
    // 0xF800 is full red in 16 bits and must widen to 0xFF, not 0xF8. The top byte is masked off
    // because a depth of 24 doesn't define it.
    EXPECT_EQ(pixel & 0xFFFFFF, 0xFF0000u);
    memcpy(&pixel, svgaUser.frameBuffer + 31 * 256 + 63 * 4, sizeof pixel);
    EXPECT_EQ(pixel & 0xFFFFFF, 0xFF0000u);
    RunFrame();
    EXPECT_EQ(PixelOf(0, 63, 31), 0xFF0000u);
}

// ---- The pointer -------------------------------------------------------------------------------

TEST_F(SVGA, TakesPointersOfAllowedSizes) {
    // Enough for the largest case with a real size: 80 x 80 with two masks of 32 bits takes 12800
    // words. Its refusal is therefore not for lack of data.
    const std::vector<uint32_t> data(20000, 0xFFFFFFFF);
    const struct {
        SVGADefineCursor command;
        // The cases build on each other: isShown tells whether any pointer is defined afterwards.
        // A wrong depth leaves the previous pointer in place, while a wrong size takes it away.
        bool isTaken, isShown;
    } kCases[] = {
        {{.width = 32, .height = 32, .andDepth = 1, .xorDepth = 1}, true, true},
        {{.width = 32, .height = 32, .andDepth = 1, .xorDepth = 24}, false, true},  // left alone
        {{.width = 32, .height = 32, .andDepth = 1, .xorDepth = 32}, true, true},
        {{.width = 1025, .height = 1, .andDepth = 1, .xorDepth = 1}, false, false},
        {{.width = 0xFFFFFFFF, .height = 0xFFFFFFFF, .andDepth = 1, .xorDepth = 1}, false, false},
        {{.width = 80, .height = 80, .andDepth = 32, .xorDepth = 32}, false, false},
    };
    const SVGAUserLockScope lock;
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.command.width << " at " << c.command.xorDepth);
        EXPECT_EQ(SVGACursor_DefineColor(c.command, data), c.isTaken);
        // Taken inside the user lock, here and in the next test; keep this order.
        const MKSLockScope mksLock;
        EXPECT_EQ(SWBCursor_IsDefined(), c.isShown);
    }
}

TEST_F(SVGA, PointersOfOneBitAreBlackAndWhiteInEveryMode) {
    // One word for the AND row and one for the XOR row, with the leftmost pixel in bit 7. The bits
    // per pixel are 1 and 1, 0 and 1, 0 and 0: inverting, white, black.
    const std::vector<uint32_t> data = {0x80, 0xC0};  // inverting, white, black
    // With 8 bits, white must still be all ones and not the number of some palette entry.
    for (const uint32_t depth : {8, 32}) {
        SetMode(640, 480, depth);
        const SVGAUserLockScope lock;
        ASSERT_TRUE(
            SVGACursor_DefineColor({.width = 3, .height = 1, .andDepth = 1, .xorDepth = 1}, data));
        const MKSLockScope mksLock;
        const RasterCursor& cursor = *SWBCursor_GetDefinition();
        EXPECT_THAT(cursor.andPlane, testing::ElementsAre(0xFFFFFFFF, 0, 0)) << depth;
        EXPECT_THAT(cursor.xorPlane, testing::ElementsAre(0xFFFFFFFF, 0xFFFFFFFF, 0)) << depth;
    }
}

// ---- Checkpoints -------------------------------------------------------------------------------

TEST_F(SVGA, ShowsTheSamePictureAfterARestore) {
    SetMode(640, 480, 32);
    Draw(0, 0x445566, 1);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);

    TearDown();
    {
        // The restoring mode has to cover both the power-on and the restore, and must end before
        // the guest goes on.
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        PowerOn();
        ASSERT_EQ(checkpoint.Restore("SVGA"), CHECKPOINT_DONE);
    }
    // Nothing else in this test resumes the adapter, so the pause is lifted by hand before a frame
    // is asked for.
    svgaUser.shared->paused = 0;
    EXPECT_EQ(Get(SVGA_REG_WIDTH), 640u);
    RunFrame();
    EXPECT_EQ(PixelOf(0, 0, 0), 0x445566u);

    // Each case changes one saved register to a value the adapter could not have had, such as a
    // memory size of 4097 bytes, which is not whole pages. The restore must fail instead of
    // working with it.
    const struct {
        uint32_t number, value;
    } kDamages[] = {{SVGA_REG_VRAM_SIZE, 0x10000000}, {SVGA_REG_VRAM_SIZE, 4097},
                    {SVGA_REG_MEM_SIZE, 0x201000},    {SVGA_REG_WIDTH, 100000},
                    {SVGA_REG_MAX_WIDTH, 0xFFFFFFFF}, {SVGA_REG_BITS_PER_PIXEL, 24}};
    for (const auto& damage : kDamages) {
        SCOPED_TRACE(damage.number);
        TestCheckpoint damaged = checkpoint;
        damaged.Set({"reg", damage.number}, damage.value);
        TearDown();
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        PowerOn();
        EXPECT_EQ(damaged.Restore("SVGA"), CHECKPOINT_IO_ERROR);
    }
}

TEST_F(SVGA, IsAVGAAgainAfterAReset) {
    SetMode(640, 480, 32);
    svgaUser.device->ops->reset(svgaUser.device);
    // The reset does part of its work through messages, so they are delivered before its effects
    // are checked.
    DeliverMessages();
    EXPECT_FALSE(svgaUser.shared->IsEnabled());
    // With the command register at 0 the device no longer decodes its ports, so the read below
    // gives all ones.
    EXPECT_EQ(ReadConfig(kBdf, PCI_REG_COMMAND) & 0xFFFF, 0u);
    EXPECT_EQ(In(kPorts, 4), 0xFFFFFFFFu);
}

TEST_F(SVGA, ForgetsDisplaysAndPitchAtAReset) {
    SetMode(1600, 600, 32);
    Set(SVGA_REG_PITCHLOCK, 8192);
    Set(SVGA_REG_DISPLAY_WIDTH, 1600);
    Set(SVGA_REG_DISPLAY_HEIGHT, 600);
    Set(SVGA_REG_NUM_GUEST_DISPLAYS, 1);
    // Makes sure that there is an arrangement to forget; otherwise the checks after the reset
    // would prove nothing.
    ASSERT_EQ(SVGAScreen_CurrentType(), SVGAScreenType::TopologyMode);
    svgaUser.device->ops->reset(svgaUser.device);
    DeliverMessages();
    // A reset clears the command register, so the adapter needs its place on the bus again before
    // its registers can be reached.
    Place();
    SetMode(640, 480, 32);
    EXPECT_EQ(SVGAScreen_CurrentType(), SVGAScreenType::RegisterMode);
    EXPECT_EQ(Get(SVGA_REG_BYTES_PER_LINE), 640u * 4);
}

}  // namespace
