// Copies of whole surfaces on the video-only renderer, beside memcpy.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kWidth = 1920, kHeight = 1080;
// The cast comes first so that the product is taken in size_t: 1920 * 1080 * 4 = 8,294,400 bytes
// for one copy. Both benchmarks report this amount, which makes their rates comparable.
constexpr size_t kBytes = size_t{kWidth} * kHeight * sizeof(uint32_t);

uint32_t Define() {
    const uint32_t sid = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                                     .extent = {kWidth, kHeight, 1},
                                                     .usageClass = MKS_SURFACE_SVGA_SCREEN});
    mksRenderOps.active.ClearSurface(sid);
    return sid;
}

void CopySurface(benchmark::State& state) {
    mks.config = {};
    MKSRenderOps_PowerOn();
    // What it adds to the basic renderer is video, which needs an X server, and no copy does.
    SVGA3dRendererLimits limits;
    static_cast<void>(MKSRenderOpsBasic.Start(&limits));
    MKSRenderOps_InstallRenderer(MKSRenderOpsVABasic);
    // Define clears each surface through the active table, so the renderer has to be installed by
    // now. Both surfaces are written before the loop, outside the timing.
    const uint32_t from = Define(), to = Define();
    for (auto _ : state) {
        mksRenderOps.active.SurfaceCopy({from, 0, 0}, {to, 0, 0},
                                        {0, 0, 0, kWidth, kHeight, 1, 0, 0, 0});
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kBytes));
    // Pairs with the direct Start above. The installed table's own Stop would stop video as well,
    // which was not started here.
    MKSRenderOpsBasic.Stop();
    MKSRenderOps_PowerOff();
}
BENCHMARK(CopySurface);

void CopyMemory(benchmark::State& state) {
    // The vectors fill themselves with zeros, so their memory has been written before the timing
    // starts.
    std::vector<uint8_t> from(kBytes), to(kBytes);
    for (auto _ : state) {
        memcpy(to.data(), from.data(), kBytes);
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kBytes));
}
BENCHMARK(CopyMemory);

}  // namespace
