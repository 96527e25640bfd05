/*
 * Composes windows for a fake host in place of X11 and checks the pictures that reach it. The fake
 * back-end records the surfaces and regions it is given in `presented` and the calls about windows
 * in `told`, while a few switches make it refuse pictures, lack a display or lack a window. A test
 * makes screens, defines a window through validation, reports damage and runs a frame, then reads
 * pixels from the surface that was presented last. Records and switches are globals, so the
 * fixture's constructor resets them before a test begins.
 */
#include "mks/swb/swbWinComp.h"

#include "mks/main/mksFrame.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/testing/screenTest.h"
#include "mks/x11/mksX.h"

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// The host: what it has been shown, and told about windows.
struct Presented {
    uint32_t surface;
    std::vector<miBox> region;
};
std::vector<Presented> presented;
std::vector<std::string> told;
bool hasDisplay = true;
// MKSX_HasWindow denies the window with this number; at 0 the windows defined here, whose host
// windows are 1 or 2, are all found.
uint64_t missingWindow = 0;  // of the host
// What PresentWindow answers. The picture is recorded even if it is refused, so a test can see
// what was offered.
bool acceptsPictures = true;

void Tell(const char* what, uint32_t window) { told.push_back(what + std::to_string(window)); }

}  // namespace

const HWinMuxBackendOps x11HWinMuxOps = {
    .Start =
        [] {
            told.push_back("start");
            return true;
        },
    .Stop = [] { told.push_back("stop"); },
    .WindowChanged =
        [](const SWBWindow& window, uint32_t changes) {
            // An attached bit together with the defined bit means that the back-end gains the
            // window, and alone that it loses it; without the attached bit the window has merely
            // changed.
            Tell(changes & SWB_WINDOW_ATTACHED
                     ? (changes & SWB_WINDOW_DEFINED ? "attach " : "detach ")
                     : "change ",
                 window.id);
        },
    .PreDefineWindow =
        [](const SWBWindow& window, uint32_t) {
            Tell("prepare ", window.id);
            return true;
        },
    .WindowDestroyed = [](const SWBWindow& window) { Tell("destroy ", window.id); },
    .FindWindowByHostWindow = [](uint64_t) { return SWB_NO_WINDOW; },
    .GetWindowHandles = [](uint32_t, uint64_t*, uint64_t*) { return false; },
    .PresentWindow =
        [](const SWBWindow&, uint32_t surface, const miRegion& region) {
            // The boxes are copied, because the region is passed by reference and the tests look
            // at it after the frame.
            const auto boxes = miRegionBoxes(region);
            presented.push_back({surface, {boxes.begin(), boxes.end()}});
            return acceptsPictures;
        },
};
bool MKSX_Start() { return hasDisplay; }
bool MKSX_HasWindow(uint64_t window) { return window != missingWindow; }
void MKSX_Stop() { told.push_back("disconnect"); }

namespace {

constexpr uint32_t kGreen = 0x00FF00;
constexpr uint32_t kBlack = 0xFF000000;
// The top byte of an X8R8G8B8 pixel carries no colour, so comparisons of colours mask it off.
constexpr uint32_t kColor = 0xFFFFFF;  // the bits that have one

class SWBWinCompTest : public ScreenTest {
  protected:
    // The fake host's state outlives a test, and a switch left over from the one before would
    // change the next.
    SWBWinCompTest() {
        presented.clear();
        told.clear();
        hasDisplay = acceptsPictures = true;
        missingWindow = 0;
    }

    // Shows `source` of the desktop, `width` x `height` pixels large.
    static SWBWindowDef MakeWindow(const miBox& source, int32_t width, int32_t height) {
        // The host size stays zero here, and SWBWindow_Validate then takes it from the
        // destination.
        return {.id = 1,
                .flags = SWB_WINDOW_IS_RENDERING | SWB_WINDOW_ENABLE_MOUSE,
                .sourceRect = source,
                .destRect = {0, 0, width, height},
                .hostWindow = 1};
    }
    // Takes a copy, because validation writes into the definition; the caller can change its own
    // and define it again.
    static void Define(SWBWindowDef window) {
        ASSERT_TRUE(SWBWindow_Validate(&window));
        SWBWindow_Define(window);
    }
    // Returns the last picture of this frame, or one with MKS_RENDER_NO_ID and no region if
    // nothing was presented. As the list is cleared first, a test can also check `presented`
    // itself after the call.
    static Presented Frame() {
        presented.clear();
        RunFrame();
        return presented.empty() ? Presented{MKS_RENDER_NO_ID, {}} : presented.back();
    }
    static uint32_t Color(uint32_t surface, uint32_t x, uint32_t y) {
        return GetPixel(surface, x, y) & kColor;
    }
    static void ShowPointer(miPoint position) {
        SWBCursor_SetPosition({.isVisible = true, .x = position.x, .y = position.y});
    }
};

TEST_F(SWBWinCompTest, AWholeScreenIsPresentedWithoutACopy) {
    const uint32_t screen = MakeScreen(0, {0, 0}, 64, 48, kGreen);
    Define(MakeWindow({0, 0, 64, 48}, 64, 48));
    TakeRenderCalls();
    Presented frame = Frame();
    EXPECT_EQ(frame.surface, screen);
    EXPECT_THAT(frame.region, ElementsAre(miBox{0, 0, 64, 48}));
    SWBScreenComp_AddDamage(0, {10, 10, 12, 12});
    // Damage grows outwards to multiples of 8: 10 goes down to 8 and 12 up to 16.
    EXPECT_THAT(Frame().region, ElementsAre(miBox{8, 8, 16, 16}));
    EXPECT_THAT(TakeRenderCalls(), IsEmpty());
    // Reading the count also resets it, so the check below covers the idle frame alone.
    TakeNumRenderMaps();
    Frame();
    EXPECT_THAT(presented, IsEmpty());
    EXPECT_EQ(TakeNumRenderMaps(), 0);

    // Something to draw over the screen needs the window's own surface.
    mks.config.enableDebugTextOverlay = true;
    frame = Frame();
    EXPECT_NE(frame.surface, screen);
    EXPECT_EQ(Color(frame.surface, 63, 47), kGreen);
    mks.config.enableDebugTextOverlay = false;
    EXPECT_EQ(Frame().surface, screen);
}

TEST_F(SWBWinCompTest, ADesktopShowsItsScreensAndBlackBetween) {
    MakeScreen(0, {0, 0}, 16, 16, 1);
    MakeScreen(1, {24, 0}, 16, 16, 2);
    // Defined without a backing surface, so the desktop has a place for it from x 40 to 48 but no
    // pixels.
    SWBScreen_Define({.id = 2, .flags = 0, .width = 8, .height = 16, .x = 40, .y = 0});
    Define(MakeWindow({0, 0, 48, 16}, 48, 16));
    const uint32_t shown = Frame().surface;
    EXPECT_EQ(Color(shown, 15, 15), 1u);
    // Compared with its top byte: the gap has to be opaque black, unlike what a clip region cuts
    // away, which is 0.
    EXPECT_EQ(GetPixel(shown, 16, 0), kBlack);  // no screen
    EXPECT_EQ(Color(shown, 24, 0), 2u);
    EXPECT_EQ(GetPixel(shown, 40, 0), kBlack);  // a screen without a picture
}

TEST_F(SWBWinCompTest, ScaledWindowsDrawWhatHasChanged) {
    struct Case {
        int32_t width;
        const char* call;
    };
    // Doubling 64 pixels to 128 can repeat whole pixels and takes another renderer call than the
    // factors 1.5 and 0.5.
    const Case cases[] = {{128, "SurfaceStretchBlt"}, {96, "ScaledBlit"}, {32, "ScaledBlit"}};
    const uint32_t screen = MakeScreen(0, {0, 0}, 64, 64, kGreen);
    for (const Case& row : cases) {
        SCOPED_TRACE(row.width);
        Define(MakeWindow({0, 0, 64, 64}, row.width, row.width));
        Frame();
        // FillRect takes a position and a size, while the damage is given by its corners; both
        // mean the guest's pixels 4 to 12.
        mksRenderOps.active.FillRect({screen, 0, 0}, 0xFF, {4, 4, 8, 8});
        SWBScreenComp_AddDamage(0, {4, 4, 12, 12});
        TakeRenderCalls();
        const Presented frame = Frame();
        EXPECT_THAT(TakeRenderCalls(), Contains(StartsWith(row.call)));
        // The middle of the changed square, in the window's pixels: 8 becomes 16 at a width of
        // 128, 12 at 96 and 4 at 32. Four times that is guest pixel 32, well outside the square.
        const int32_t middle = 8 * row.width / 64;
        EXPECT_EQ(Color(frame.surface, middle, middle), 0xFFu);
        EXPECT_EQ(Color(frame.surface, middle * 4, middle), kGreen);
        // The change may come in several boxes, so they are joined before the test whether they
        // cover it.
        miRegion region;
        for (const miBox& box : frame.region) {
            miRegionOpRect(&region, &region, box, miUnion);
        }
        EXPECT_EQ(miRegionContainsRect(&region, {middle / 2, middle / 2, middle, middle}),
                  miRegionIn);
        // Restores the green, or the next case would begin with the blue square already on the
        // screen.
        mksRenderOps.active.FillRect({screen, 0, 0}, kGreen, {4, 4, 8, 8});
        SWBScreenComp_AddDamage(0, {4, 4, 12, 12});
    }
}

TEST_F(SWBWinCompTest, WhatIsClippedAwayStaysTransparent) {
    MakeScreen(0, {0, 0}, 64, 64, 0xFF00FF00);
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 128, 128);
    // The second rectangle reaches past the window's 128 pixels, which is allowed; what lies
    // beyond is ignored.
    window.clipRegion = SWBRectList_Parse("0 0 32 128 100 100 999 999");
    Define(window);
    const uint32_t shown = Frame().surface;
    EXPECT_EQ(Color(shown, 31, 127), kGreen);
    EXPECT_EQ(GetPixel(shown, 32, 0), 0u);
    EXPECT_EQ(Color(shown, 100, 100), kGreen);

    window = MakeWindow({0, 0, 64, 64}, 64, 64);
    window.pixelScale = 2;
    // The clip region counts in units before the pixel scale: 16 x 64 at scale 2 is 32 x 128 host
    // pixels, hence the edge between x 31 and 32.
    window.clipRegion = SWBRectList_Parse("0 0 16 64");
    Define(window);
    const uint32_t scaled = Frame().surface;
    EXPECT_EQ(Color(scaled, 31, 127), kGreen);
    EXPECT_EQ(GetPixel(scaled, 32, 0), 0u);
}

// Draws the window's picture piece by piece, and compares it with what it has to be.
TEST_F(SWBWinCompTest, ClippedWindowsKeepTheirPictureWhateverChanges) {
    const uint32_t screen = MakeScreen(0, {0, 0}, 64, 64, 0xFF000000);
    const std::vector<uint32_t> red(16, 0xFFFF0000);
    SWBCursor_Define({.type = RasterCursorType::Alpha,
                      .hotX = 0,
                      .hotY = 0,
                      .width = 4,
                      .height = 4,
                      .pixels = {reinterpret_cast<const uint8_t*>(red.data()), 64}});
    SWBWinComp_SetShowCursor(true, SWB_NO_WINDOW);
    for (const int32_t scale : {1, 2, 3}) {
        SCOPED_TRACE(scale);
        for (uint32_t y = 0; y < 64; y++) {  // no two rows are alike
            // The added 0x100 keeps row 0 from being black, so that it can't be mistaken for a
            // clipped pixel.
            mksRenderOps.active.FillRect({screen, 0, 0}, 0xFF000100 + y, {0, y, 64, 1});
        }
        SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64 * scale, 64 * scale);
        window.clipRegion = SWBRectList_Parse("3 5 20 21 33 7 50 30");
        Define(window);
        ShowPointer({24, 8});  // between the two parts
        Frame();
        ShowPointer({60, 60});
        // A small change that reaches into the first clip part, so the second frame repairs a
        // piece of the picture instead of drawing it whole.
        SWBScreenComp_AddDamage(0, {9, 9, 11, 11});
        const uint32_t shown = Frame().surface;
        const auto isInside = [](int32_t x, int32_t y) {
            return (x >= 3 && x < 20 && y >= 5 && y < 21) ||
                   (x >= 33 && x < 50 && y >= 7 && y < 30);
        };
        // Both clip parts end by x 50 and y 30, so 55 covers them and a margin around them.
        for (int32_t y = 0; y < 55; y++) {
            for (int32_t x = 0; x < 55; x++) {
                // A window row shows the guest row it was enlarged from: at scale 3, rows 27 to 29
                // show row 9.
                const uint32_t expected =
                    isInside(x, y) ? 0xFF000100 + static_cast<uint32_t>(y / scale) : 0;
                ASSERT_EQ(
                    GetPixel(shown, static_cast<uint32_t>(x), static_cast<uint32_t>(y)) & kColor,
                    expected & kColor)
                    << x << ", " << y;
            }
        }
    }
}

// A user interface that scrolls gives the whole picture a place that begins outside of the window.
TEST_F(SWBWinCompTest, ScrolledScreensKeepTheirSize) {
    const uint32_t screen = MakeScreen(0, {0, 0}, 64, 64, 0xFF000000);
    // Column in one byte and row in another, so a pixel that is off by one in either direction is
    // noticed.
    const auto color = [](uint32_t x, uint32_t y) { return 0xFF000000 + x * 0x100 + y; };
    for (uint32_t i = 0; i < 64 * 64; i++) {
        mksRenderOps.active.FillRect({screen, 0, 0}, color(i % 64, i / 64), {i % 64, i / 64, 1, 1});
    }
    for (const int32_t scale : {1, 2, 3}) {
        // The last one scrolls until a single guest column, `scale` pixels wide, is left in the
        // window.
        for (const miPoint scrolled : {miPoint{0, 7}, {5, 0}, {16, 16}, {63 * scale, 1}}) {
            SCOPED_TRACE(testing::Message() << scale << ": " << scrolled.x << " " << scrolled.y);
            SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64 * scale, 64 * scale);
            window.destRect = Rect_OffsetNegated(window.destRect, scrolled);
            Define(window);
            const uint32_t shown = Frame().surface;
            // Has part of the picture drawn again into the same surface; the pieces must meet the
            // pixels of the first frame exactly.
            SWBScreenComp_AddDamage(0, {3, 3, 30, 30});
            Frame();
            for (int32_t y = 0; y < 64 * scale - scrolled.y; y++) {
                for (int32_t x = 0; x < 64 * scale - scrolled.x; x++) {
                    // With scale 3 and a scroll of 5, window column 0 is column 5 of the whole
                    // picture and shows guest column 1.
                    ASSERT_EQ(Color(shown, static_cast<uint32_t>(x), static_cast<uint32_t>(y)),
                              color(static_cast<uint32_t>((x + scrolled.x) / scale),
                                    static_cast<uint32_t>((y + scrolled.y) / scale)) &
                                  kColor)
                        << x << ", " << y;
                }
            }
        }
    }
    // With a smooth picture, where the right half begins.
    mksRenderOps.active.FillRect({screen, 0, 0}, 0, {0, 0, 32, 64});
    mksRenderOps.active.FillRect({screen, 0, 0}, kGreen, {32, 0, 32, 64});
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 96, 96);
    // The picture is 96 pixels wide and starts at -21, so guest column 32 begins at 48 - 21 = 27.
    // Columns 24 and 30 lie on either side, far enough for the smoothing between them.
    window.destRect = {-21, -30, 75, 66};
    Define(window);
    const uint32_t shown = Frame().surface;
    EXPECT_EQ(Color(shown, 24, 0), 0u);
    EXPECT_EQ(Color(shown, 30, 65), kGreen);
}

TEST_F(SWBWinCompTest, SmoothScreensScrollAsTheyAre) {
    const uint32_t screen = MakeScreen(0, {0, 0}, 64, 64, 0);
    for (uint32_t i = 0; i < 64; i++) {
        // Squares modulo 251 make neighbouring columns differ unevenly, so a filter that samples
        // at a shifted place gives other colours. A column ends at row 63 at the latest, as i % 7
        // + 57 is at most 63.
        mksRenderOps.active.FillRect({screen, 0, 0}, 0xFF000000 + i * i % 251, {i, i % 7, 1, 57});
    }
    for (const int32_t size : {40, 96, 500}) {
        // Reads row 20 of the whole picture from column 20 on, wherever it lies in the window: at
        // a scroll of 16 that begins at pixel 4. The results compare directly, because the same
        // size - 20 pixels are read for each scroll.
        const auto read = [&](int32_t scrolled) {
            SWBWindowDef window = MakeWindow({0, 0, 64, 64}, size, size);
            window.destRect = Rect_OffsetNegated(window.destRect, {scrolled, scrolled});
            Define(window);
            const uint32_t shown = Frame().surface;
            std::vector<uint32_t> pixels;
            for (int32_t i = 20 - scrolled; i < size - scrolled; i++) {
                pixels.push_back(
                    Color(shown, static_cast<uint32_t>(i), static_cast<uint32_t>(20 - scrolled)));
            }
            return pixels;
        };
        const std::vector<uint32_t> unscrolled = read(0);
        for (const int32_t scrolled : {1, 5, 16}) {
            EXPECT_EQ(read(scrolled), unscrolled) << size << ", " << scrolled;
        }
    }
}

TEST_F(SWBWinCompTest, AWindowOfOneScreenShowsNoOtherBehindOrOverIt) {
    MakeScreen(0, {0, 0}, 64, 64, 1);
    // Overlaps the right half of screen 0, from x 32 to 64.
    MakeScreen(1, {32, 0}, 64, 64, 2);
    for (const int32_t width : {64, 96, 128}) {
        SCOPED_TRACE(width);
        SWBWindowDef window = MakeWindow({0, 0, 64, 64}, width, width);
        window.sourceScreenId = 0;
        window.clipRegion =
            SWBRectList_Parse("0 0 999 999");  // so that it has a picture of its own
        Define(window);
        // Two pixels from the right edge is guest column 62 at a width of 64 and also at 96, where
        // both screens have pixels.
        EXPECT_EQ(Color(Frame().surface, static_cast<uint32_t>(width) - 2, 8), 1u);
    }
}

TEST_F(SWBWinCompTest, ScaledDesktopsAreBlackBelowAScreenThatHasShrunk) {
    MakeScreen(0, {0, 0}, 64, 64, 0xFFFFFF);
    MakeScreen(1, {64, 0}, 64, 64, 0xFFFFFF);
    for (const auto& [width, height] : {std::pair{96, 48}, {256, 128}, {300, 150}, {90, 100}}) {
        SCOPED_TRACE(width);
        // Gives screen 1 its full height back, which the case before had halved.
        MakeScreen(1, {64, 0}, 64, 64, 0xFFFFFF);
        Define(MakeWindow({0, 0, 128, 64}, width, height));
        Frame();
        MakeScreen(1, {64, 0}, 64, 32, 0xFFFFFF);
        const uint32_t shown = Frame().surface;
        for (int32_t y = 0; y < height; y++) {
            const auto row = static_cast<uint32_t>(y);
            // Three quarters across is the middle of screen 1, whose lower half has gone; column
            // 20 lies on screen 0 at these widths and stays white to the bottom.
            EXPECT_EQ(Color(shown, static_cast<uint32_t>(width) * 3 / 4, row),
                      y < height / 2 ? 0xFFFFFFu : 0u)
                << y;
            EXPECT_EQ(Color(shown, 20, row), 0xFFFFFFu) << y;
        }
    }
}

TEST_F(SWBWinCompTest, ThePointerMovesOverTheScreen) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    Define(MakeWindow({0, 0, 64, 64}, 64, 64));
    SWBWinComp_SetShowCursor(true, SWB_NO_WINDOW);
    const std::vector<uint32_t> red(4, 0xFFFF0000);
    SWBCursor_Define({.type = RasterCursorType::Alpha,
                      .hotX = 1,
                      .hotY = 0,
                      .width = 2,
                      .height = 2,
                      .pixels = {reinterpret_cast<const uint8_t*>(red.data()), 16}});
    ShowPointer({10, 10});
    Presented frame = Frame();
    // The hot spot is 1 pixel from the left, so the pointer at 10, 10 covers columns 9 and 10.
    EXPECT_EQ(Color(frame.surface, 9, 10), 0xFF0000u);
    EXPECT_EQ(Color(frame.surface, 11, 10), kGreen);
    Frame();
    EXPECT_THAT(presented, IsEmpty());  // it rests

    ShowPointer({40, 40});
    frame = Frame();
    EXPECT_EQ(Color(frame.surface, 9, 10), kGreen);
    EXPECT_EQ(Color(frame.surface, 40, 41), 0xFF0000u);
    // The old place is repaired as a block rounded to multiples of 8, while the pointer's new
    // place is reported exactly.
    EXPECT_THAT(frame.region, ElementsAre(miBox{8, 8, 16, 16}, miBox{39, 40, 41, 42}));

    ShowPointer({0, 63});  // half outside
    EXPECT_EQ(Color(Frame().surface, 0, 63), 0xFF0000u);

    // A pointer that inverts can only be drawn with its masks.
    const std::vector<uint32_t> keep(1, 0xFFFFFF);
    const std::vector<uint32_t> invert(1, 0x00FFFF);
    SWBCursor_Define({.type = RasterCursorType::Masks,
                      .hotX = 0,
                      .hotY = 0,
                      .width = 1,
                      .height = 1,
                      .andDepth = 32,
                      .xorDepth = 32,
                      .andPlane = {reinterpret_cast<const uint8_t*>(keep.data()), 4},
                      .xorPlane = {reinterpret_cast<const uint8_t*>(invert.data()), 4}});
    ShowPointer({20, 20});
    EXPECT_EQ(Color(Frame().surface, 20, 20), 0x0000FFu);

    // A window that alone shows it still does so with another renderer.
    SWBWinComp_SetShowCursor(false, SWB_NO_WINDOW);
    // Shown through its own setting alone, now that the one for all windows is off; both the
    // setting and the image must outlast the renderer.
    SWBWinComp_SetShowCursor(true, 1);
    RenderMain_ResetRendererAction();
    SWBScreenComp_SetBackingSurface(0, MakeSurface(SVGA3D_X8R8G8B8, 64, 64, kGreen));
    EXPECT_EQ(Color(Frame().surface, 20, 20), 0x0000FFu);
}

TEST_F(SWBWinCompTest, OverlaysMustFitExactly) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64, 64);
    window.overlays[0] = {.bitmapId = 1, .destRect = {8, 8, 12, 12}};  // 4 x 4 pixels, 0xABABABAB
    Define(window);
    EXPECT_NE(Color(Frame().surface, 9, 9), kGreen);
    // One pixel wider than the bitmap: it is left out instead of being stretched.
    window.overlays[0].destRect = {8, 8, 13, 12};
    Define(window);
    EXPECT_EQ(Color(Frame().surface, 9, 9), kGreen);
}

TEST_F(SWBWinCompTest, PicturesThatAreRefusedOrTooEarlyComeLater) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64, 64);
    Define(window);
    acceptsPictures = false;
    EXPECT_THAT(Frame().region, ElementsAre(miBox{0, 0, 64, 64}));
    acceptsPictures = true;
    // Nothing was damaged in between, so the whole region must have been kept from the refused
    // frame.
    EXPECT_THAT(Frame().region, ElementsAre(miBox{0, 0, 64, 64}));
    SWBWinComp_ExposeRect(*SWBWindow_Get(1), {60, 60, 99, 99});
    // Cut to the window's 64 pixels, but not rounded to multiples of 8 as damage is.
    EXPECT_THAT(Frame().region, ElementsAre(miBox{60, 60, 64, 64}));

    window.flags |= SWB_WINDOW_LIMIT_REFRESH_RATE;
    Define(window);
    // The frame follows straight after the last one, so with a limited rate the damage has to
    // wait.
    SWBScreenComp_AddDamage(0, {0, 0, 8, 8});
    Frame();
    EXPECT_THAT(presented, IsEmpty());
}

// ---- Back-ends --------------------------------------------------------------------------------

TEST_F(SWBWinCompTest, TheFirstWindowBringsABackendAndTheLastOneEndsIt) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64, 64);
    Define(window);
    window.id = 2;
    Define(window);
    SWBWindow_Destroy(1);
    SWBWindow_Destroy(2);
    // Start comes with the first window, which is attached; the second finds the back-end running
    // and is merely changed. The connection is closed after the back-end has stopped.
    EXPECT_THAT(told,
                ElementsAre("start", "prepare 1", "attach 1", "prepare 2", "change 2", "change 1",
                            "destroy 1", "change 2", "destroy 2", "stop", "disconnect"));
}

TEST_F(SWBWinCompTest, AHostWithoutADisplayCostsOnlyTheWindows) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    hasDisplay = false;
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64, 64);
    Define(window);
    Frame();
    EXPECT_THAT(told, IsEmpty());

    hasDisplay = true;
    Define(window);  // tries again
    window.id = 2;
    Define(window);
    EXPECT_THAT(told, ElementsAre("start", "prepare 1", "attach 1", "prepare 2", "change 2"));
    told.clear();
    HWinMux_HostLost();
    // Both windows are detached before either is destroyed for the back-end; SWBWindow's own table
    // keeps them.
    EXPECT_THAT(
        told, ElementsAre("detach 1", "detach 2", "destroy 1", "destroy 2", "stop", "disconnect"));
    Frame();
    window.id = 3;
    Define(window);
    Frame();
    // Frame clears the list first, so these are the pictures of one frame: windows 1 and 2 have
    // outlived the loss and are shown again beside window 3.
    EXPECT_EQ(presented.size(), 3u);
}

// A user interface may define a window when its display has just gone. The next display doesn't
// have the window, or gives its id to another one, which is then defined anew.
TEST_F(SWBWinCompTest, WindowsThatTheHostLacksAreDropped) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    SWBWindowDef window = MakeWindow({0, 0, 64, 64}, 64, 64);
    Define(window);
    missingWindow = 2;
    window.id = 2;
    window.hostWindow = missingWindow;
    Define(window);
    SWBWindow_DestroyMarked();
    EXPECT_EQ(SWBWindow_Get(2), nullptr);

    missingWindow = 1;
    RenderMain_ResetRendererAction();
    told.clear();
    missingWindow = 0;
    window = MakeWindow({0, 0, 64, 64}, 64, 64);
    // The old window still has its mark, so defining its id destroys it first. The new one carries
    // no mark, and SWBWindow_DestroyMarked leaves it alone.
    Define(window);
    EXPECT_THAT(told, Contains("attach 1"));
    SWBWindow_DestroyMarked();
    EXPECT_NE(SWBWindow_Get(1), nullptr);
}

TEST_F(SWBWinCompTest, ARendererSwitchMakesEverythingAnew) {
    MakeScreen(0, {0, 0}, 64, 64, kGreen);
    Define(MakeWindow({0, 0, 64, 64}, 128, 128));
    Frame();
    told.clear();
    RenderMain_ResetRendererAction();
    // The back-end goes and comes back around the switch, but no disconnect is told: the
    // connection to the display stays.
    EXPECT_THAT(told,
                ElementsAre("detach 1", "destroy 1", "stop", "start", "prepare 1", "attach 1"));
    EXPECT_EQ(SWBScreenComp_GetPresentSurface(0), MKS_RENDER_NO_ID);
    SWBScreenComp_SetBackingSurface(0, MakeSurface(SVGA3D_X8R8G8B8, 64, 64, 0xFF));
    EXPECT_EQ(Color(Frame().surface, 127, 127), 0xFFu);
}

}  // namespace
