// Conversions of a whole screen beside memcpy.
#include "lib/svga/svga3dBlt.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

namespace {

constexpr Svga3dExtent kScreen = {1920, 1080, 1};

// The pixels and a view that points into them, so the view must not outlive the object.
struct Image {
    explicit Image(uint32_t format) {
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        view = {.format = format, .extent = kScreen};
        view.rowPitch = SVGA3dFormat_GetRowPitch(info, kScreen);
        SVGA3dSurface_ComputeSlicePitch(&view);
        // One slice is enough because the depth is 1. Writing a value other than 0 also touches
        // all the memory before the timing starts.
        bytes.assign(view.slicePitch, 0x55);
        view.data = bytes.data();
    }
    Svga3dImageView view;
    std::vector<uint8_t> bytes;
};

void Convert(benchmark::State& state, uint32_t from, uint32_t to) {
    const Image source(from), destination(to);
    const Svga3dCopyRegion all = {0, 0, 0, kScreen.width, kScreen.height, 1, 0, 0, 0};
    for (auto _ : state) {
        SVGA3dBlt_ConvertImage(source.view, destination.view, all);
        // Makes the compiler take the written pixels as read, so that it can't drop the work of a
        // round.
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(Convert, SameFormat, SVGA3D_X8R8G8B8, SVGA3D_X8R8G8B8);
BENCHMARK_CAPTURE(Convert, SetAlpha, SVGA3D_X8R8G8B8, SVGA3D_A8R8G8B8);
BENCHMARK_CAPTURE(Convert, SwapRedBlue, SVGA3D_A8R8G8B8, SVGA3D_R8G8B8A8_UNORM);
BENCHMARK_CAPTURE(Convert, To16Bits, SVGA3D_X8R8G8B8, SVGA3D_R5G6B5);
BENCHMARK_CAPTURE(Convert, YUY2ToRGB, SVGA3D_YUY2, SVGA3D_X8R8G8B8);
BENCHMARK_CAPTURE(Convert, NV12ToRGB, SVGA3D_NV12, SVGA3D_X8R8G8B8);
BENCHMARK_CAPTURE(Convert, YV12ToNV12, SVGA3D_YV12, SVGA3D_NV12);
BENCHMARK_CAPTURE(Convert, PixelByPixel, SVGA3D_R5G6B5, SVGA3D_A8R8G8B8);

// The yardstick for the conversions: about 8.3 million bytes, at 4 per pixel, moved in one call
// with no regard to rows or regions.
void Memcpy(benchmark::State& state) {
    const Image source(SVGA3D_X8R8G8B8);
    Image destination(SVGA3D_X8R8G8B8);
    for (auto _ : state) {
        memcpy(destination.bytes.data(), source.bytes.data(), source.bytes.size());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memcpy);

}  // namespace
