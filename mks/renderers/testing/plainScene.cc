/*
 * Runs a fixed script of drawing operations through the active renderer's table and keeps copies
 * of the surfaces on the way, as named steps. The surfaces live through the whole script, so what
 * a step shows depends on the ones before it. No picture is stored anywhere: the expected steps
 * come from the same script on the basic renderer, so a change to the script changes both sides at
 * once. A renderer must be installed before the script runs; the run on the basic one brings its
 * own power on, start, stop and power off. The comparison pairs steps by position and gives an
 * empty string when they agree.
 */
#include "mks/renderers/testing/plainScene.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Pixels = std::vector<uint32_t>;

using Step = PlainSceneStep;

class Scenario {
  public:
    std::vector<Step> Run();

  private:
    static uint32_t Define(uint32_t format, uint32_t width, uint32_t height) {
        return MKSRenderOps_DefineSurface(
            {.format = format, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_WIN_COMP});
    }
    // Each byte comes from its column in bytes, its row and the seed, modulo 256. With seed 1 the
    // first pixel of a 32-bit surface has the bytes 1, 8, 15, 22, and the one below it starts with
    // 14. Different seeds keep a copied area distinct from what it covers.
    static void Fill(uint32_t surface, uint32_t bytesPerPixel, uint32_t seed) {
        const Svga3dExtent extent = MKSRenderOps_GetSurface(surface)->extent;
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
        // Video has all its bytes filled.
        const uint32_t rows = bytesPerPixel ? extent.height : map.slicePitch / map.rowPitch;
        // With 0 for bytesPerPixel the pitches give the size instead of the extent, which reaches
        // planes that lie below the picture's own rows.
        const uint32_t rowBytes = bytesPerPixel ? extent.width * bytesPerPixel : map.rowPitch;
        for (uint32_t y = 0; y < rows; y++) {
            for (uint32_t x = 0; x < rowBytes; x++) {
                map.data[y * map.rowPitch + x] = static_cast<uint8_t>(x * 7 + y * 13 + seed);
            }
        }
        mksRenderOps.active.UnmapImage(&map);
    }
    // For surfaces with 32 bits a pixel, as the buffer's rows are width * 4 bytes. The pixels are
    // copied out now, so later operations can draw over the surface.
    void Keep(const char* name, uint32_t surface, int tolerance = 0) {
        const Svga3dExtent extent = MKSRenderOps_GetSurface(surface)->extent;
        Pixels pixels(extent.width * extent.height);
        MKSRenderOps_ReadSurfaceToBuffer({surface, 0, 0}, pixels.data(), extent.width * 4);
        steps_.push_back({name, std::move(pixels), tolerance});
    }

    // Nobody needs a screen's alpha.
    void IgnoreAlpha() {
        // Works on the newest step, so it has to come right after the Keep or push that it is
        // meant for.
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
        // Corners, not sizes. The boxes share rows 9 to 19 and leave columns 30 to 32 between
        // them, so the region isn't one rectangle.
        const miBox boxes[] = {{2, 3, 30, 20}, {33, 9, 64, 41}};
        miRegion region;
        for (const miBox& box : boxes) {
            EXPECT_TRUE(miRegionOpRect(&region, &region, box, miUnion));
        }
        mksRenderOps.active.ScreenRegionRead({previous, 0, 0}, {surface, 0, 0}, region, &format,
                                             report, &size, result.data(), 64 * 4);
        // The format and the report's size follow the 3072 pixels, then the report with a word for
        // each byte, so that IgnoreAlpha leaves those bytes readable. In a comparison they seem to
        // lie below the picture: the format at (0,48), the size at (1,48).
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
    // The two areas, 30x20 at (3,4) and at (8,9), overlap, so the order in which pixels are moved
    // matters.
    ops.CopyWithinSurface({a, 0, 0}, {3, 4, 0, 30, 20, 1, 8, 9, 0});
    Keep("CopyWithinSurface", a);
    Fill(r565, 2, 5);
    ops.FillRect({r565, 0, 0}, 0xFFFFFFFF, {5, 6, 20, 10});
    ops.SurfaceCopy({r565, 0, 0}, {b, 0, 0}, {0, 0, 0, 64, 48, 1, 0, 0, 0});
    // Widening 5 bits to 8 has two usual ways: 3 becomes 24 when its bits are repeated, but 25
    // when 3 * 255 / 31 is rounded. Hence a tolerance of 1.
    Keep("565ToX8", b, 1);  // GL rounds as it likes
    const uint32_t r555 = Define(SVGA3D_X1R5G5B5, 64, 48);
    Fill(r555, 2, 50);
    ops.FillRect({r555, 0, 0}, 0xFFFFFFFF, {5, 6, 20, 10});
    ops.SurfaceCopy({r555, 0, 0}, {b, 0, 0}, {1, 2, 0, 60, 40, 1, 3, 4, 0});
    Keep("555ToX8", b, 1);
    for (const auto& [format, name] :
         {std::pair(SVGA3D_YUY2, "YUY2ToX8"), std::pair(SVGA3D_UYVY, "UYVYToX8"),
          std::pair(SVGA3D_YV12, "YV12ToX8")}) {
        // Both sides are even, because these formats share their colour between neighbouring
        // pixels.
        const uint32_t video = Define(format, 62, 46);
        Fill(video, 0, 21);
        ops.SurfaceCopy({video, 0, 0}, {b, 0, 0}, {1, 2, 0, 50, 40, 1, 2, 4, 0});
        Keep(name, b, 2);
        IgnoreAlpha();
    }
    Fill(b, 4, 77);
    ops.SurfaceCopy({b, 0, 0}, {a, 0, 0}, {0, 8, 0, 64, 24, 1, 0, 0, 0});
    // Alpha counts here: what the top byte becomes when the source has none must agree too.
    Keep("X8ToA8", a);
    ops.BasicBitBlt({a, 0, 0}, {b, 0, 0}, MKS_BITBLT_AND, {7, 8, 0, 20, 20, 1, 3, 2, 0});
    Keep("And", b);
    // Columns 17 to 26 were already changed by the And, so there the Xor works on its result.
    ops.BasicBitBlt({a, 0, 0}, {b, 0, 0}, MKS_BITBLT_XOR, {17, 8, 0, 20, 20, 1, 3, 2, 0});
    Keep("Xor", b);
    Fill(a, 4, 50);
    ops.SurfaceStretchBlt({a, 0, 0}, {b, 0, 0}, {0, 0, 0, 32, 24, 1}, {0, 0, 0, 64, 48, 1}, 0);
    Keep("Stretch", b);
    const uint32_t small = Define(SVGA3D_A8R8G8B8, 32, 24);
    Fill(small, 4, 50);
    ops.SurfaceStretchBlt({small, 0, 0}, {b, 0, 0}, {0, 0, 0, 32, 24, 1}, {0, 0, 0, 64, 48, 1}, 1);
    Keep("StretchSmooth", b, 4);
    // The boxes are those of the smooth stretch, but the last argument is a clip given by its
    // corners, 40x30 pixels in size.
    ops.ScaledBlit({small, 0, 0}, {b, 0, 0}, {0, 0, 0, 32, 24, 1}, {0, 0, 0, 64, 48, 1},
                   {10, 10, 50, 40});
    Keep("ScaledBlit", b, 4);
    ops.BasicAlphaBlend({small, 0, 0}, {a, 0, 0}, 1, {0, 0, 0, 32, 24, 1}, {5, 6, 0, 32, 24, 1});
    Keep("BasicAlphaBlend", a, 2);
    IgnoreAlpha();
    const uint32_t indexes = Define(SVGA3D_P8, 64, 48);
    Fill(indexes, 1, 3);
    ops.FillRect({indexes, 0, 0}, 0xFFFFFFFF, {5, 6, 20, 10});
    // 256 entries, one for each value that a byte of the index surface can have.
    const uint32_t palette = Define(SVGA3D_X8R8G8B8, 256, 1);
    Fill(palette, 4, 9);
    Fill(b, 4, 33);
    ops.PaletteBlit({indexes, 0, 0}, {palette, 0, 0}, {b, 0, 0}, {4, 5, 30, 20, 2, 3});
    Keep("PaletteBlit", b);
    IgnoreAlpha();
    ops.ColorKeyBlit({b, 0, 0}, {indexes, 0, 0}, {small, 0, 0}, 0xFF, {1, 2}, {3, 4, 30, 20});
    Keep("ColorKeyBlitByIndex", b);
    IgnoreAlpha();
    ops.FillRect({a, 0, 0}, 0xAA123456, {10, 10, 20, 3});
    // The filled pixels have an alpha of 0xAA and the key has none, so they match only if the top
    // byte is left out.
    ops.ColorKeyBlit({b, 0, 0}, {a, 0, 0}, {small, 0, 0}, 0x123456, {1, 2}, {3, 4, 30, 20});
    MKSRenderImageMap keys;
    ops.MapImageBox({r565, 0, 0}, {10, 14, 0, 8, 1, 1}, MKS_MAP_WRITE | MKS_MAP_BOX_WRITE, &keys);
    // Raw 16-bit words, equal to the key below. The mapped box is a single row of 8 pixels, so the
    // row pitch isn't needed.
    std::fill_n(reinterpret_cast<uint16_t*>(keys.data), 8, uint16_t{0xF81F});
    ops.UnmapImageBox(&keys);
    ops.ColorKeyBlit({b, 0, 0}, {r565, 0, 0}, {small, 0, 0}, 0xF81F, {1, 2}, {3, 4, 30, 20});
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
    // A member isn't moved by a plain return, so without this the pictures would be copied. The
    // Scenario is spent afterwards.
    return std::move(steps_);
}

// Empty when all pixels are near enough.
std::string CompareStep(const Step& expected, const Step& step) {
    if (step.pixels.size() != expected.pixels.size()) {
        return expected.name + ": another size\n";
    }
    size_t numBad = 0;
    std::string text;
    for (size_t p = 0; p < step.pixels.size(); p++) {
        const uint32_t got = step.pixels[p];
        const uint32_t want = expected.pixels[p];
        bool isBad = false;
        for (int shift = 0; shift < 32; shift += 8) {
            // Signed, because the difference of two unsigned values would wrap around. With a
            // tolerance of 1, 0x10 against 0x12 is bad and 0x11 isn't. Channels are judged one by
            // one, so errors don't add up across them.
            const int difference =
                static_cast<int>(got >> shift & 0xFF) - static_cast<int>(want >> shift & 0xFF);
            isBad |= std::abs(difference) > expected.tolerance;
        }
        // Bad pixels are counted to the end, but only the first is described. Its position assumes
        // rows of 64, the width of each surface that is kept.
        if (isBad && numBad++ == 0) {
            char first[100];
            snprintf(first, sizeof first, "(%zu,%zu): %08x, expected %08x", p % 64, p / 64, got,
                     want);
            text = first;
        }
    }
    return numBad == 0 ? ""
                       : expected.name + " " + text + "; " + std::to_string(numBad) + " in all\n";
}

}  // namespace

std::vector<PlainSceneStep> PlainScene_Draw() { return Scenario().Run(); }

std::vector<PlainSceneStep> PlainScene_DrawOnBasic() {
    mks.config = MKS_ReadConfig();
    MKSRenderOps_PowerOn();
    SVGA3dRendererLimits limits;
    EXPECT_TRUE(MKSRenderOpsBasic.Start(&limits));
    MKSRenderOps_InstallRenderer(MKSRenderOpsBasic);
    std::vector<Step> steps = PlainScene_Draw();
    // The steps own their pixels, so they stay valid once the renderer is gone.
    MKSRenderOpsBasic.Stop();
    MKSRenderOps_UninstallRenderer();
    MKSRenderOps_PowerOff();
    return steps;
}

std::string PlainScene_Compare(const std::vector<PlainSceneStep>& expected,
                               const std::vector<PlainSceneStep>& steps) {
    // Steps are matched by index, which makes sense only for lists of equal length.
    if (steps.size() != expected.size()) {
        return "another number of steps";
    }
    std::string text;
    for (size_t i = 0; i < steps.size(); i++) {
        text += CompareStep(expected[i], steps[i]);
    }
    return text;
}
