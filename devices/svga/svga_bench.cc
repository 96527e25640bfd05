// A whole picture of the guest's frame buffer on its way to the screen, beside copying as many
// bytes: it must reach 0.7 of that speed.
#include <benchmark/benchmark.h>

#include "devices/svga/testing/svgaGuest.h"

namespace {

constexpr uint32_t kWidth = 1920;
constexpr uint32_t kHeight = 1080;

class Rig : public svgaGuest::Guest {
  public:
    Rig() { SetUp(); }
    ~Rig() override { TearDown(); }
    using Guest::SetMode;

  private:
    void TestBody() override {}
};

void BM_FlushUpdates(benchmark::State& state) {
    Rig rig;
    rig.SetMode(kWidth, kHeight, 32);
    const MKSGLLockScope glLock;
    const SVGAUserLockScope lock;
    for (auto _ : state) {
        SVGAUpdate_AddUpdate({0, 0, kWidth, kHeight});
        SVGAUpdate_FlushUpdates();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * kWidth * kHeight * 4);
}
BENCHMARK(BM_FlushUpdates);

void BM_Copy(benchmark::State& state) {
    const std::vector<uint8_t> source(size_t{kWidth} * kHeight * 4, 1);
    std::vector<uint8_t> destination(source.size());
    for (auto _ : state) {
        memcpy(destination.data(), source.data(), source.size());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * source.size()));
}
BENCHMARK(BM_Copy);

}  // namespace
