// 2D on GL gives the pixels that the basic renderer gives.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "mks/renderers/gl/glSurfaceCopy.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/gl/vmgl.h"

namespace {

using Pixels = std::vector<uint32_t>;

struct Step {
    std::string name;
    Pixels pixels;
    int tolerance;
};

class Scenario {
  public:
    std::vector<Step> Run();

  private:
    static uint32_t Define(uint32_t format, uint32_t width, uint32_t height) {
        return MKSRenderOps_DefineSurface(
            {.format = format, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_WIN_COMP});
    }
    static void Fill(uint32_t surface, uint32_t bytesPerPixel, uint32_t seed) {
        const Svga3dExtent extent = MKSRenderOps_GetSurface(surface)->extent;
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
        for (uint32_t y = 0; y < extent.height; y++) {
            for (uint32_t x = 0; x < extent.width * bytesPerPixel; x++) {
                map.data[y * map.rowPitch + x] = static_cast<uint8_t>(x * 7 + y * 13 + seed);
            }
        }
        mksRenderOps.active.UnmapImage(&map);
    }
    void Keep(const char* name, uint32_t surface, int tolerance = 0) {
        const Svga3dExtent extent = MKSRenderOps_GetSurface(surface)->extent;
        Pixels pixels(extent.width * extent.height);
        MKSRenderOps_ReadSurfaceToBuffer({surface, 0, 0}, pixels.data(), extent.width * 4);
        steps_.push_back({name, std::move(pixels), tolerance});
    }

    // Nobody needs a screen's alpha.
    void IgnoreAlpha() {
        for (uint32_t& pixel : steps_.back().pixels) {
            pixel |= 0xFF000000;
        }
    }

    // The pixels that a remote console gets, then the report of what has changed.
    void ReadRegion(const char* name, uint32_t previous, uint32_t surface, int32_t format,
                    size_t reportSize) {
        Pixels result(64 * 48);
        std::vector<uint8_t> report(reportSize);
        uint32_t size = 0;
        const miBox boxes[] = {{2, 3, 30, 20}, {33, 9, 64, 41}};
        miRegion region;
        for (const miBox& box : boxes) {
            EXPECT_TRUE(miRegionOpRect(&region, &region, box, miUnion));
        }
        mksRenderOps.active.ScreenRegionRead({previous, 0, 0}, {surface, 0, 0}, region, &format,
                                             report, &size, result.data(), 64 * 4);
        result.push_back(static_cast<uint32_t>(format));
        result.push_back(size);
        result.insert(result.end(), report.begin(), report.begin() + size);
        steps_.push_back({name, std::move(result), 0});
        IgnoreAlpha();
    }

    std::vector<Step> steps_;
};

std::vector<Step> Scenario::Run() {
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t a = Define(SVGA3D_A8R8G8B8, 64, 48);
    const uint32_t b = Define(SVGA3D_X8R8G8B8, 64, 48);
    const uint32_t r565 = Define(SVGA3D_R5G6B5, 64, 48);
    Fill(a, 4, 1);
    Keep("map", a);
    Fill(b, 4, 99);
    Keep("mapX8", b);
    ops.FillRect({a, 0, 0}, 0x80112233, {5, 6, 20, 10});
    Keep("FillRect", a);
    ops.SurfaceCopy({a, 0, 0}, {b, 0, 0}, {3, 4, 0, 30, 20, 1, 10, 11, 0});
    Keep("SurfaceCopy", b);
    ops.CopyWithinSurface({a, 0, 0}, {3, 4, 0, 30, 20, 1, 8, 9, 0});
    Keep("CopyWithinSurface", a);
    Fill(r565, 2, 5);
    ops.SurfaceCopy({r565, 0, 0}, {b, 0, 0}, {0, 0, 0, 64, 48, 1, 0, 0, 0});
    Keep("565ToX8", b, 1);  // GL rounds as it likes
    Fill(b, 4, 77);
    ops.SurfaceCopy({b, 0, 0}, {a, 0, 0}, {0, 8, 0, 64, 24, 1, 0, 0, 0});
    Keep("X8ToA8", a);
    ops.BasicBitBlt({a, 0, 0}, {b, 0, 0}, MKS_BITBLT_AND, {7, 8, 0, 20, 20, 1, 3, 2, 0});
    Keep("And", b);
    ops.BasicBitBlt({a, 0, 0}, {b, 0, 0}, MKS_BITBLT_XOR, {17, 8, 0, 20, 20, 1, 3, 2, 0});
    Keep("Xor", b);
    Fill(a, 4, 50);
    ops.SurfaceStretchBlt({a, 0, 0}, {b, 0, 0}, {0, 0, 0, 32, 24, 1}, {0, 0, 0, 64, 48, 1}, 0);
    Keep("Stretch", b);
    const uint32_t small = Define(SVGA3D_A8R8G8B8, 32, 24);
    Fill(small, 4, 50);
    ops.SurfaceStretchBlt({small, 0, 0}, {b, 0, 0}, {0, 0, 0, 32, 24, 1}, {0, 0, 0, 64, 48, 1}, 1);
    Keep("StretchSmooth", b, 4);
    ops.ScaledBlit({small, 0, 0}, {b, 0, 0}, {0, 0, 0, 32, 24, 1}, {0, 0, 0, 64, 48, 1},
                   {10, 10, 50, 40});
    Keep("ScaledBlit", b, 4);
    ops.BasicAlphaBlend({small, 0, 0}, {a, 0, 0}, 1, {0, 0, 0, 32, 24, 1}, {5, 6, 0, 32, 24, 1});
    Keep("BasicAlphaBlend", a, 2);
    IgnoreAlpha();
    const uint32_t indexes = Define(SVGA3D_P8, 64, 48);
    Fill(indexes, 1, 3);
    const uint32_t palette = Define(SVGA3D_X8R8G8B8, 256, 1);
    Fill(palette, 4, 9);
    Fill(b, 4, 33);
    ops.PaletteBlit({indexes, 0, 0}, {palette, 0, 0}, {b, 0, 0}, {4, 5, 30, 20, 2, 3});
    Keep("PaletteBlit", b);
    IgnoreAlpha();
    ops.ColorKeyBlit({b, 0, 0}, {a, 0, 0}, {r565, 0, 0}, 0x123456, {1, 2}, {3, 4, 40, 30});
    Keep("ColorKeyBlit", b);
    IgnoreAlpha();
    Fill(a, 4, 8);
    Fill(b, 4, 8);
    ops.FillRect({a, 0, 0}, 0xFF00FF00, {12, 13, 3, 2});
    ops.FillRect({a, 0, 0}, 0xFFFFFF00, {40, 30, 20, 2});
    ReadRegion("TilesOfAll", MKS_RENDER_NO_ID, a, MKS_CHANGES_TILES, 64);
    ops.ZeroSurface(b);
    Keep("Zero", b);
    ops.FillSurfaceOnes({b, 0, 0});
    Keep("Ones", b);
    return std::move(steps_);
}

std::vector<Step> RunOnBasic() {
    mks.config = MKS_ReadConfig();
    MKSRenderOps_PowerOn();
    SVGA3dRendererLimits limits;
    EXPECT_TRUE(MKSRenderOpsBasic.Start(&limits));
    MKSRenderOps_InstallRenderer(MKSRenderOpsBasic);
    std::vector<Step> steps = Scenario().Run();
    MKSRenderOpsBasic.Stop();
    MKSRenderOps_UninstallRenderer();
    MKSRenderOps_PowerOff();
    return steps;
}

class GLRendererTest : public testing::TestWithParam<GLTestHost> {};
INSTANTIATE_TEST_SUITE_P(
    , GLRendererTest,
    testing::Values(GLTestHost{}, kOldGL, GLTestHost{.name = "GLX", .egl = false},
                    GLTestHost{.name = "Compat", .egl = false, .compat = true}),
    [](const auto& info) { return info.param.name; });

TEST_P(GLRendererTest, DrawsWhatTheBasicRendererDraws) {
    const std::vector<Step> expected = RunOnBasic();
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    const std::vector<Step> steps = Scenario().Run();
    ASSERT_EQ(steps.size(), expected.size());
    for (size_t i = 0; i < steps.size(); i++) {
        ASSERT_EQ(steps[i].pixels.size(), expected[i].pixels.size()) << steps[i].name;
        size_t numBad = 0;
        std::string first;
        for (size_t p = 0; p < steps[i].pixels.size(); p++) {
            const uint32_t got = steps[i].pixels[p];
            const uint32_t want = expected[i].pixels[p];
            for (int shift = 0; shift < 32; shift += 8) {
                const int difference =
                    static_cast<int>(got >> shift & 0xFF) - static_cast<int>(want >> shift & 0xFF);
                if (std::abs(difference) > steps[i].tolerance) {
                    if (numBad++ == 0) {
                        char text[100];
                        snprintf(text, sizeof text, "(%zu,%zu): %08x, expected %08x", p % 64,
                                 p / 64, got, want);
                        first = text;
                    }
                    break;
                }
            }
        }
        EXPECT_EQ(numBad, 0u) << steps[i].name << " " << first;
    }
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
    const uint32_t before = define(), now = define();
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    for (const uint32_t surface : {before, now}) {
        ops.FillRect({surface, 0, 0}, 0xFF123456, {0, 0, 64, 48});
    }
    ops.FillRect({now, 0, 0}, 0xFF00FF00, {12, 13, 3, 2});
    ops.FillRect({now, 0, 0}, 0xFFFFFF00, {40, 30, 20, 2});
    const miRegion all(miBox{0, 0, 64, 48});
    Pixels pixels(64 * 48);
    std::vector<uint8_t> report(200);
    const auto read = [&](int32_t format) {
        uint32_t size = 0;
        ops.ScreenRegionRead({before, 0, 0}, {now, 0, 0}, all, &format, report, &size,
                             pixels.data(), 64 * 4);
        return std::pair(format, std::vector<uint8_t>(report.begin(), report.begin() + size));
    };
    const std::vector<uint8_t> tiles = {0, 0x02, 0, 0xE0, 0, 0};
    EXPECT_EQ(read(MKS_CHANGES_TILES), std::pair(int32_t{MKS_CHANGES_TILES}, tiles));
    EXPECT_EQ(pixels[13 * 64 + 12] & 0xFFFFFF, 0x00FF00u);
    EXPECT_EQ(read(MKS_CHANGES_RECTS).second.size(), sizeof(miBox));  // not so, only for tiles
    report.resize(4);
    EXPECT_EQ(read(MKS_CHANGES_RECTS).first, MKS_CHANGES_NONE);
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
    const auto combine = [&](const auto& operation) {
        ops.FillRect({from, 0, 0}, kSource, {0, 0, 8, 8});
        ops.FillRect({to, 0, 0}, kTarget, {0, 0, 8, 8});
        operation();
        Pixels pixels(64);
        MKSRenderOps_ReadSurfaceToBuffer({to, 0, 0}, pixels.data(), 32);
        return pixels[9];
    };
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
        EXPECT_EQ(combine([&] {
                      ops.LogicOpsColorFill({to, 0, 0}, operation, kSource, {0, 0, 8, 8});
                  }),
                  result)
            << operation;
    }
    EXPECT_EQ(combine([&] {
                  ops.LogicOpsTransBlt({from, 0, 0}, {to, 0, 0}, kSource, 0, all, all);
              }),
              kTarget);
    EXPECT_EQ(combine([&] {
                  ops.LogicOpsTransBlt({from, 0, 0}, {to, 0, 0}, kTarget, 0, all, all);
              }) & 0xFFFFFF,
              kSource & 0xFFFFFF);
    const uint32_t half = combine([&] {
        ops.LogicOpsAlphaBlend({from, 0, 0}, {to, 0, 0}, 128, 0, all, all);
    });
    EXPECT_NEAR(half >> 16 & 0xFF, (0x40 + 0x33) / 2, 1);
    EXPECT_NEAR(half & 0xFF, (0x10 + 0x77) / 2, 1);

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
        _vmglReadPixels(x, 31 - y, 1, 1, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, &pixel);
        return pixel & 0xFFFFFF;
    };
    EXPECT_EQ(read(0, 0), 0xAA5500u);
    EXPECT_EQ(read(31, 0), 0x123456u);
    EXPECT_EQ(read(0, 31), 0x123456u);
}

}  // namespace
