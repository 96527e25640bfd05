// 2D on GL gives the pixels that the basic renderer gives.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/testing/plainScene.h"
#include "mks/swb/swbWindow.h"

namespace {

// The fixture holds nothing. Each test builds its own GLTest from GetParam(), so a test starts and
// ends its own GL and shares no surfaces with the others.
class GLRendererTest : public testing::TestWithParam<GLTestHost> {};
INSTANTIATE_TEST_SUITE_P(
    , GLRendererTest,
    testing::Values(GLTestHost{}, kOldGL, GLTestHost{.name = "GLX", .egl = false},
                    GLTestHost{.name = "Compat", .egl = false, .compat = true}),
    [](const auto& info) { return info.param.name; });

TEST_P(GLRendererTest, DrawsWhatTheBasicRendererDraws) {
    // The reference is drawn before a GLTest exists, while PlainScene_Draw runs after GL has
    // started. The comparison gives a string that is empty when the steps agree, so a failure
    // prints the differences themselves.
    const std::vector<PlainSceneStep> expected = PlainScene_DrawOnBasic();
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    EXPECT_EQ(PlainScene_Compare(expected, PlainScene_Draw()), "");
}

// Unlike the basic renderer it looks at the pixels.
TEST_P(GLRendererTest, ReportsWhatHasChanged) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    const auto define = [] {
        return MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                           .extent = {64, 48, 1},
                                           .usageClass = MKS_SURFACE_SVGA_SCREEN});
    };
    // Both surfaces start with the same fill. What differs afterwards comes only from the two
    // fills of now, so the report can be worked out by hand.
    const uint32_t before = define(), now = define();
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    for (const uint32_t surface : {before, now}) {
        ops.FillRect({surface, 0, 0}, 0xFF123456, {0, 0, 64, 48});
    }
    ops.FillRect({now, 0, 0}, 0xFF00FF00, {12, 13, 3, 2});
    ops.FillRect({now, 0, 0}, 0xFFFFFF00, {40, 30, 20, 2});
    const miRegion all(miBox{0, 0, 64, 48});
    std::vector<uint32_t> pixels(64 * 48);
    std::vector<uint8_t> report(200);
    // The format is taken by value because the renderer can answer with another one through the
    // pointer, and the lambda returns what came back. Only the first size bytes of the report are
    // compared, as the rest of the vector keeps what an earlier read left.
    const auto read = [&](int32_t format) {
        uint32_t size = 0;
        ops.ScreenRegionRead({before, 0, 0}, {now, 0, 0}, all, &format, report, &size,
                             pixels.data(), 64 * 4);
        return std::pair(format, std::vector<uint8_t>(report.begin(), report.begin() + size));
    };
    // One bit stands for 8x8 pixels and one byte for a row of 8 tiles, lowest bit leftmost. The
    // fill at 12,13 of 3x2 lies in column 12 / 8 = 1 and row 13 / 8 = 1, so byte 1 is 0x02. The
    // fill at 40,30 of 20x2 covers columns 5 to 7 of row 3, so byte 3 is 0xE0.
    const std::vector<uint8_t> tiles = {0, 0x02, 0, 0xE0, 0, 0};
    EXPECT_EQ(read(MKS_CHANGES_TILES), std::pair(int32_t{MKS_CHANGES_TILES}, tiles));
    // The top byte is masked away because an X8 format gives it no meaning.
    EXPECT_EQ(pixels[13 * 64 + 12] & 0xFFFFFF, 0x00FF00u);
    // Two separate places have changed, yet a single box is expected back.
    EXPECT_EQ(read(MKS_CHANGES_RECTS).second.size(), sizeof(miBox));  // not so, only for tiles
    // The lambda holds the vector by reference, so the next read offers only these 4 bytes. A
    // report that doesn't fit has to be answered with MKS_CHANGES_NONE and not with part of a box.
    report.resize(4);
    EXPECT_EQ(read(MKS_CHANGES_RECTS).first, MKS_CHANGES_NONE);
}

// As guests scroll.
TEST_P(GLRendererTest, PicturesMoveOntoThemselves) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    // The target starts at 9,5 and ends before 209,205, so it stays inside the picture and
    // overlaps most of its source. A copy that runs in the wrong order would read pixels that it
    // has already overwritten.
    constexpr uint32_t kSize = 256, kMoved = 200;
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t sid = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_A8R8G8B8, .extent = {kSize, kSize, 1}, .usageClass = MKS_SURFACE_GUEST});
    const MKSRenderImageId image = {sid, 0, 0};
    const MKSRenderBox from = {0, 0, 0, kMoved, kMoved, 1}, to = {9, 5, 0, kMoved, kMoved, 1};
    const std::function<void()> kMoves[] = {
        [&] {
            ops.LogicOpsBitBlt(image, image, 1, {to.x, to.y, 0, kMoved, kMoved, 1, 0, 0, 0});
        },
        [&] { ops.LogicOpsStretchBlt(image, image, 0, 0, from, to); },
        [&] { ops.LogicOpsTransBlt(image, image, 0, 0, from, to); },
    };
    for (const auto& move : kMoves) {
        // The picture is written anew for each way, as the move before has changed it. Each pixel
        // gets its own number, so a pixel from the wrong place can't pass for the right one.
        MKSRenderImageMap map;
        ops.MapImage(image, MKS_MAP_WRITE, &map);
        for (uint32_t i = 0; i < kSize * kSize; i++) {
            const uint32_t pixel = 0xFF000001 + i;
            // Rows are placed by the map's rowPitch, which can be longer than the 1024 bytes of
            // pixels in a row.
            memcpy(map.data + i / kSize * map.rowPitch + i % kSize * 4, &pixel, 4);
        }
        ops.UnmapImage(&map);
        move();
        std::vector<uint32_t> pixels(kSize * kSize);
        MKSRenderOps_ReadSurfaceToBuffer(image, pixels.data(), kSize * 4);
        uint32_t wrong = 0;
        for (uint32_t i = 0; i < kSize * kSize; i++) {
            // The subtraction is unsigned, so a column left of the target wraps to a huge number
            // and the single test against kMoved covers both sides. Pixel 10,7 gives x = 1 and y =
            // 2 and so must hold the number of source pixel 2 * 256 + 1 = 513.
            const uint32_t x = i % kSize - to.x, y = i / kSize - to.y;
            const bool isMoved = x < kMoved && y < kMoved;
            wrong += pixels[i] != 0xFF000001 + (isMoved ? y * kSize + x : i);
        }
        EXPECT_EQ(wrong, 0u) << "by way " << &move - kMoves;
    }
}

// The guest's own blits, on pixels that show each operation.
TEST_P(GLRendererTest, CombinesPixels) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const auto define = [](uint32_t mipLevels) {
        return MKSRenderOps_DefineSurface({.format = SVGA3D_A8R8G8B8,
                                           .extent = {8, 8, 1},
                                           .mipLevels = mipLevels,
                                           .usageClass = MKS_SURFACE_GUEST});
    };
    const uint32_t from = define(1), to = define(1);
    constexpr uint32_t kSource = 0x80402010, kTarget = 0xFF335577;
    const MKSRenderBox all = {0, 0, 0, 8, 8, 1};
    // Both surfaces are filled again before each operation, so the results don't depend on the
    // order of the checks. Pixel 9 is at 1,1, as a row has 8 pixels or 32 bytes.
    const auto combine = [&](const auto& operation) {
        ops.FillRect({from, 0, 0}, kSource, {0, 0, 8, 8});
        ops.FillRect({to, 0, 0}, kTarget, {0, 0, 8, 8});
        operation();
        std::vector<uint32_t> pixels(64);
        MKSRenderOps_ReadSurfaceToBuffer({to, 0, 0}, pixels.data(), 32);
        return pixels[9];
    };
    // The two colours are chosen so that the four results differ: 0x80402010 for the copy,
    // 0x80000010 for and, 0xFF737577 for or, 0x7F737567 for exclusive or. One operation taken for
    // another therefore shows.
    const struct {
        uint16_t operation;
        uint32_t result;
    } kBlits[] = {
        {1, kSource}, {3, kSource & kTarget}, {4, kSource | kTarget}, {5, kSource ^ kTarget}};
    for (const auto& [operation, result] : kBlits) {
        EXPECT_EQ(combine([&] {
                      ops.LogicOpsBitBlt({from, 0, 0}, {to, 0, 0}, operation,
                                         {0, 0, 0, 8, 8, 1, 0, 0, 0});
                  }),
                  result)
            << operation;
        // Filling with the source colour must give what blitting a surface full of it gives, so
        // the same table serves both.
        EXPECT_EQ(combine([&] {
                      ops.LogicOpsColorFill({to, 0, 0}, operation, kSource, {0, 0, 8, 8});
                  }),
                  result)
            << operation;
    }
    // The key equals each source pixel, so nothing is copied and the target stays as it was.
    EXPECT_EQ(combine([&] {
                  ops.LogicOpsTransBlt({from, 0, 0}, {to, 0, 0}, kSource, 0, all, all);
              }),
              kTarget);
    // Here the key is a colour that the source doesn't have, so the copy takes place. Alpha is
    // left out of the comparison.
    EXPECT_EQ(combine([&] {
                  ops.LogicOpsTransBlt({from, 0, 0}, {to, 0, 0}, kTarget, 0, all, all);
              }) & 0xFFFFFF,
              kSource & 0xFFFFFF);
    // 128 of 255 is about one half. Red comes to (64 * 128 + 51 * 127) / 255 = 57.5 and blue to
    // 67.3, and the tolerance of 1 leaves the rounding to the driver.
    const uint32_t half = combine([&] {
        ops.LogicOpsAlphaBlend({from, 0, 0}, {to, 0, 0}, 128, 0, all, all);
    });
    EXPECT_NEAR(half >> 16 & 0xFF, (0x40 + 0x33) / 2, 1);
    EXPECT_NEAR(half & 0xFF, (0x10 + 0x77) / 2, 1);

    // Four levels take 8x8 down to 4x4, 2x2 and 1x1. Half of level 0 is blue and half is green, so
    // the one pixel of level 3 averages to about 127.5 in both channels, but only if each level is
    // made from a filled one.
    const uint32_t chain = define(4);
    ops.FillRect({chain, 0, 0}, 0xFF0000FF, {0, 0, 4, 8});
    ops.FillRect({chain, 0, 0}, 0xFF00FF00, {4, 0, 4, 8});
    ops.GenerateMipmaps(chain, 2);
    MKSRenderImageMap map;
    ops.MapImage({chain, 0, 3}, MKS_MAP_READ, &map);
    uint32_t last;
    memcpy(&last, map.data, sizeof last);
    ops.UnmapImage(&map);
    EXPECT_NEAR(last & 0xFF, 128, 1);
    EXPECT_NEAR(last >> 8 & 0xFF, 128, 1);
}

// Also what the driver had in a buffer's memory before.
TEST_P(GLRendererTest, ZeroesBuffers) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    constexpr uint32_t kBytes = 100;
    const uint32_t buffer = MKSRenderOps_DefineSurface({.format = SVGA3D_BUFFER,
                                                        .extent = {kBytes, 1, 1},
                                                        .usageClass = MKS_SURFACE_GUEST_ALTERNATE,
                                                        .usageKind = MKS_USAGE_BUFFER});
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    std::vector<uint8_t> bytes(kBytes, 0xAB);
    // The map points at the vector itself, so it is the source of the write and the target of the
    // read. A read that did nothing would leave the 0xAB bytes and fail the check.
    const MKSRenderImageMap memory = {
        {SVGA3D_BUFFER, {kBytes, 1, 1}, kBytes, kBytes, bytes.data()}};
    const MKSRenderCopyBox all = {0, 0, 0, kBytes, 1, 1, 0, 0, 0};
    ops.WriteSurfaceBox(memory, {buffer, 0, 0}, 0, all);
    ops.ZeroSurface(buffer);
    ops.ReadSurfaceBox({buffer, 0, 0}, memory, all);
    EXPECT_THAT(bytes, testing::Each(0));
}

TEST_P(GLRendererTest, PresentsColoursAsTheyAre) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    const uint32_t surface = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_X8R8G8B8, .extent = {32, 32, 1}, .usageClass = MKS_SURFACE_WIN_COMP});
    mksRenderOps.active.FillRect({surface, 0, 0}, 0xFF123456, {0, 0, 32, 32});
    mksRenderOps.active.FillRect({surface, 0, 0}, 0xFFAA5500, {0, 0, 8, 8});
    ASSERT_TRUE(GLSurface_Present(surface, {0, 0, 0, 32, 32, 1}, 32, 32));
    const auto read = [](GLint x, GLint y) {
        uint32_t pixel = 0;
        _vmglReadBuffer(GL_BACK);
        // GL counts rows from the bottom, so the top row 0 is read at 31. BGRA with the reversed
        // packed type puts red in bits 16 to 23, as in the fill colours.
        _vmglReadPixels(x, 31 - y, 1, 1, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, &pixel);
        return pixel & 0xFFFFFF;
    };
    // The marked square is only in the top left corner. A picture upside down would show it at
    // 0,31, a mirrored one at 31,0, and swapped channels or an sRGB conversion would change the
    // numbers.
    EXPECT_EQ(read(0, 0), 0xAA5500u);
    EXPECT_EQ(read(31, 0), 0x123456u);
    EXPECT_EQ(read(0, 31), 0x123456u);
}

// Mesa would write past the end of its memory.
TEST(GLHost, DoesNotDrawToWindowsThatHaveGone) {
    GLTest gl({.egl = false});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    Display* const display = XConnection_GetRenderingDisplay();
    SWBWindow window;
    window.id = 1;
    window.destRect = {0, 0, 100, 80};
    window.hostWindow = MKSXlib_XCreateWindow(display, MKSXlib_DefaultRootWindow(display), 0, 0,
                                              100, 80, 0, 0, InputOutput, nullptr, 0, nullptr);
    // The window is first shown to be usable, so that the refusal at the end can come only from
    // its destruction. It is destroyed through Xlib without a call that tells GLHost, which has to
    // find out for itself.
    ASSERT_TRUE(GLHost_DefineWindow(window));
    EXPECT_TRUE(GLHost_MakeWindowCurrent(window.id));
    MKSXlib_XDestroyWindow(display, window.hostWindow);
    GLHost_ReleaseCurrent();
    GLHost_MakeCurrent();
    EXPECT_FALSE(GLHost_MakeWindowCurrent(window.id));
}

}  // namespace
