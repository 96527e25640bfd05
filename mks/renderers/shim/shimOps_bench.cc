// What the shared 3D implementation adds to a renderer's own work, which is nothing here.
#include <benchmark/benchmark.h>

#include "mks/renderers/shim/shimOps.h"
#include "mks/renderers/shim/testing/recordingBackend.h"

namespace {

// Each benchmark runs against the recording renderer with its recording off, so that storing calls
// doesn't count towards the time.
class Fixture : public benchmark::Fixture {
  public:
    void SetUp(benchmark::State&) override {
        recordingShim.Start();
        recordingShim.doesRecord = false;
        SVGA3dState_InitDxBindings(&state_);
        cid_ = Shim3D_DXDefineContext();
    }
    void TearDown(benchmark::State&) override { recordingShim.Stop(); }

  protected:
    SVGADXContextState state_;
    SVGADXDirtySet changes_ = {};
    uint32_t cid_;
};

// The base to compare with: the renderer's own slot is called directly, with a state and dirty set
// that are prepared once.
BENCHMARK_F(Fixture, DirectDraw)(benchmark::State& state) {
    Shim3DDrawState drawState;
    Shim3DDirtySet dirty;
    Shim3DDrawState_Init(&drawState);
    Shim3DDirtySet_Init(&dirty);
    for (auto _ : state) {
        recordingShimOps.Draw(cid_, drawState, &dirty, 3, 0);
    }
}

// The dirty set is empty here, so the difference from DirectDraw is what the shared code costs per
// draw.
BENCHMARK_F(Fixture, DrawWithoutChanges)(benchmark::State& state) {
    for (auto _ : state) {
        Shim3D_DXDraw(cid_, state_, changes_, 3, 0);
    }
}

BENCHMARK_F(Fixture, DrawWithNewTarget)(benchmark::State& state) {
    // The set isn't cleared between iterations, so one render target counts as changed in every
    // draw.
    changes_.groups = SVGADX_DIRTY_RENDER_TARGETS;
    changes_.renderTargetCount = 1;
    for (auto _ : state) {
        Shim3D_DXDraw(cid_, state_, changes_, 3, 0);
    }
}

}  // namespace
