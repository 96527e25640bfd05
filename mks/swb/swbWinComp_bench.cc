// Frames of a screen of 1920 x 1080 pixels, beside a plain copy of its pixels; and a surface,
// beside its memory.
#include <benchmark/benchmark.h>

#include <cstring>

#include "mks/swb/hwinMuxMain.h"
#include "mks/swb/testing/screenTest.h"
#include "mks/x11/mksX.h"

// A host that takes every picture at once.
const HWinMuxBackendOps x11HWinMuxOps = {
    .WindowChanged = [](const SWBWindow&, uint32_t) {},
    .FindWindowByHostWindow = [](uint64_t) { return SWB_NO_WINDOW; },
    .GetWindowHandles = [](uint32_t, uint64_t*, uint64_t*) { return false; },
    .PresentWindow = [](const SWBWindow&, uint32_t, const miRegion&) { return true; },
};
bool MKSX_Start() { return true; }
bool MKSX_HasWindow(uint64_t) { return true; }

namespace {

constexpr int32_t kWidth = 1920;
constexpr int32_t kHeight = 1080;

// A window that shows the screen at a scale, with an overlay if it is to have a surface of its own.
class ShownScreen : public ScreenTest {
  public:
    // Screens leaves the window without an overlay, so the screen's own surface is presented;
    // Windows adds one, which forces a copy into a surface of the window's own.
    enum class Picture { Screens, Windows };
    // Runs a first frame here, so that what a window costs once, such as its surface and its first
    // full picture, stays out of the measured loops.
    ShownScreen(int32_t scale, Picture picture) {
        MKSRenderOps_InstallRenderer(MKSRenderOpsBasic);
        MakeScreen(0, {0, 0}, kWidth, kHeight, 0x123456);
        SWBWindowDef window = {.id = 1,
                               .flags = SWB_WINDOW_IS_RENDERING,
                               .sourceRect = {0, 0, kWidth, kHeight},
                               .destRect = {0, 0, kWidth * scale, kHeight * scale},
                               .hostWindow = 1};
        // The rectangle has to match the bitmap's size exactly, or the overlay isn't drawn.
        if (picture == Picture::Windows) {
            window.overlays[0] = {.bitmapId = 1, .destRect = {0, 0, 4, 4}};
        }
        if (SWBWindow_Validate(&window)) {
            SWBWindow_Define(window);
        }
        RunFrame();
    }
    void TestBody() override {}
    using ScreenTest::RunFrame;
};

void CopyPixels(benchmark::State& state) {
    // 1920 x 1080 pixels of 4 bytes make 8,294,400 bytes for a copy, the yardstick for the frames
    // below.
    const std::vector<uint32_t> from(size_t{kWidth} * kHeight, 1);
    std::vector<uint32_t> to(from.size());
    for (auto _ : state) {
        memcpy(to.data(), from.data(), from.size() * sizeof(uint32_t));
        // Makes the compiler take the copied pixels as read; otherwise it could drop the copy.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyPixels)->Unit(benchmark::kMicrosecond);

void WholeFrame(benchmark::State& state) {
    ShownScreen screen(static_cast<int32_t>(state.range(0)), ShownScreen::Picture::Windows);
    for (auto _ : state) {
        // Without damage there is nothing to draw, and the loop would measure the same as
        // UnchangedFrame.
        SWBScreenComp_DamageScreen(0);
        screen.RunFrame();
    }
}
// Scale 2 fills 3840 x 2160 pixels, four times as many as scale 1, from the same screen.
BENCHMARK(WholeFrame)->ArgName("scale")->Arg(1)->Arg(2)->Unit(benchmark::kMicrosecond);

void UnchangedFrame(benchmark::State& state) {
    ShownScreen screen(1, ShownScreen::Picture::Windows);
    for (auto _ : state) {
        screen.RunFrame();
    }
}
BENCHMARK(UnchangedFrame)->Unit(benchmark::kMicrosecond);

void DirectFrame(benchmark::State& state) {
    // At scale 1 and without an overlay no pixels are copied, which leaves the frame's bookkeeping
    // for a damaged screen.
    ShownScreen screen(1, ShownScreen::Picture::Screens);
    for (auto _ : state) {
        SWBScreenComp_DamageScreen(0);
        screen.RunFrame();
    }
}
BENCHMARK(DirectFrame)->Unit(benchmark::kMicrosecond);

// Pixels that are written once and go.
void PixelsAlone(benchmark::State& state) {
    const auto edge = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        // Allocated anew in each round, as SurfaceOfPixels defines its surface anew: 16,384 bytes
        // for an edge of 64, 4 MiB for 1024.
        auto* pixels = new uint32_t[edge * edge];
        memset(pixels, 0, edge * edge * sizeof *pixels);
        benchmark::DoNotOptimize(pixels);
        benchmark::ClobberMemory();
        delete[] pixels;
    }
}
BENCHMARK(PixelsAlone)->ArgName("edge")->Arg(64)->Arg(1024);

void SurfaceOfPixels(benchmark::State& state) {
    // The loop doesn't draw it; its constructor installs the renderer that makes the surfaces
    // below.
    const ShownScreen screen(1, ShownScreen::Picture::Screens);
    const auto edge = static_cast<uint32_t>(state.range(0));
    for (auto _ : state) {
        const uint32_t surface = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                                             .extent = {edge, edge, 1},
                                                             .usageClass = MKS_SURFACE_GUEST});
        // The counterpart of the memset in PixelsAlone, so that both write their pixels once.
        mksRenderOps.active.ClearSurface(surface);
        MKSRenderOps_DestroySurface(surface);
    }
}
BENCHMARK(SurfaceOfPixels)->ArgName("edge")->Arg(64)->Arg(1024);

}  // namespace
