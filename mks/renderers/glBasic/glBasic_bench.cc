// What the 2D-only GL renderer adds to the GL calls that it makes. Each iteration is 10,000 copies.
#include <benchmark/benchmark.h>

#include <memory>

#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/glBasic/glBasic.h"

namespace {

constexpr int kCopies = 10'000;
constexpr uint32_t kSize = 64;

// Each benchmark gets its own GL host and two surfaces, one with alpha and one without. The
// direction of a copy thus decides whether it has to be drawn with a program.
class GLBasicBench : public benchmark::Fixture {
  public:
    void SetUp(benchmark::State& state) override {
        gl_ = std::make_unique<GLTest>(GLTestHost{.ops = &mksRenderOpsGLBasic});
        if (!gl_->Starts()) {
            state.SkipWithError("there is no usable GL here");
            return;
        }
        from_ = Define(SVGA3D_A8R8G8B8);
        to_ = Define(SVGA3D_X8R8G8B8);
    }
    void TearDown(benchmark::State&) override { gl_.reset(); }

  protected:
    static uint32_t Define(uint32_t format) {
        const uint32_t sid = MKSRenderOps_DefineSurface(
            {.format = format, .extent = {1024, 768, 1}, .usageClass = MKS_SURFACE_WIN_COMP});
        // Gives the surface defined contents outside the timed loop.
        mksRenderOps.active.ClearSurface(sid);
        return sid;
    }

    std::unique_ptr<GLTest> gl_;
    uint32_t from_ = 0;
    uint32_t to_ = 0;
};

// Copies from the format with alpha to the one without. The 64 by 64 pixels at 5, 5 go to 9, 9.
BENCHMARK_F(GLBasicBench, Copy)(benchmark::State& state) {
    for (auto _ : state) {
        for (int i = 0; i < kCopies; i++) {
            mksRenderOps.active.SurfaceCopy({from_, 0, 0}, {to_, 0, 0},
                                            {9, 9, 0, kSize, kSize, 1, 5, 5, 0});
        }
        // GL may only queue the copies, so waiting here counts their execution in the iteration
        // too.
        _vmglFinish();
    }
}

// The same copies in bare GL calls. What Copy takes beyond this is the renderer's own cost.
BENCHMARK_F(GLBasicBench, CopyByGL)(benchmark::State& state) {
    const GLuint from = glBasic.surfaces[from_].framebuffer;
    const GLuint to = glBasic.surfaces[to_].framebuffer;
    for (auto _ : state) {
        for (int i = 0; i < kCopies; i++) {
            _vmglBindFramebuffer(GL_READ_FRAMEBUFFER, from);
            _vmglBindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
            // GL wants corners instead of sizes: 5 to 69 goes to 9 to 73 on both axes.
            _vmglBlitFramebuffer(5, 5, 5 + kSize, 5 + kSize, 9, 9, 9 + kSize, 9 + kSize,
                                 GL_COLOR_BUFFER_BIT, GL_NEAREST);
        }
        _vmglFinish();
    }
}

// Drawn with a program: the destination has an alpha that the source lacks.
BENCHMARK_F(GLBasicBench, Draw)(benchmark::State& state) {
    for (auto _ : state) {
        for (int i = 0; i < kCopies; i++) {
            mksRenderOps.active.SurfaceCopy({to_, 0, 0}, {from_, 0, 0},
                                            {9, 9, 0, kSize, kSize, 1, 5, 5, 0});
        }
        _vmglFinish();
    }
}

// The bare GL calls to hold against Draw.
BENCHMARK_F(GLBasicBench, DrawByGL)(benchmark::State& state) {
    const GLuint texture = glBasic.surfaces[to_].texture;
    const GLuint framebuffer = glBasic.surfaces[from_].framebuffer;
    // The first copy leaves its program in use.
    mksRenderOps.active.SurfaceCopy({to_, 0, 0}, {from_, 0, 0}, {0, 0, 0, 1, 1, 1, 0, 0, 0});
    // Four corners of x, y in clip space and u, v in the texture, rounded from the box that Draw
    // copies. The left edge is 9 / 512 - 1, about -0.98, and reads from 5 / 1024, about 0.005. The
    // right edge is 73 / 512 - 1, about -0.86, and reads from 69 / 1024, about 0.067.
    constexpr float kCorners[16] = {-0.98F, -0.98F, 0.005F, 0.007F, -0.86F, -0.98F, 0.067F, 0.007F,
                                    -0.98F, -0.81F, 0.005F, 0.090F, -0.86F, -0.81F, 0.067F, 0.090F};
    for (auto _ : state) {
        for (int i = 0; i < kCopies; i++) {
            _vmglBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
            _vmglBindTexture(GL_TEXTURE_2D, texture);
            _vmglViewport(0, 0, 1024, 768);
            _vmglBufferData(GL_ARRAY_BUFFER, sizeof kCorners, kCorners, GL_STREAM_DRAW);
            _vmglDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
        }
        _vmglFinish();
    }
}

}  // namespace
