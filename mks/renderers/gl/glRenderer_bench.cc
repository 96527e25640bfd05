// What the GL renderer adds to GL's own work: after each ...OfGL comes what does the same by the
// renderer. Mesa's llvmpipe draws with the processor, so where draws are measured nothing is
// rasterized.
#include <benchmark/benchmark.h>

#include <cstring>

#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/shim/shimInt.h"

namespace {

// Starts a renderer and makes one draw of a triangle to a 4 by 4 target, so that GL and the
// renderer are both set up for it before the timing begins. The benchmarks then repeat that draw,
// or change one thing about it. SetUp makes the context, the views and the shaders anew for each
// run, so what a benchmark does to draw_ or dirty_ doesn't reach the next.
class GLBench : public benchmark::Fixture {
  public:
    void SetUp(benchmark::State& state) override {
        gl_ = std::make_unique<GLTest>(GLTestHost{});
        if (!gl_->Starts()) {
            // SkipWithError only marks the run and doesn't leave the function, hence the return.
            state.SkipWithError("there is no usable GL here");
            return;
        }
        const MKSRenderOpsTable& ops = mksRenderOps.active;
        SVGA3dState_InitDxBindings(&draw_);
        cid_ = ops.DXDefineContext();
        const uint32_t target = MKSRenderOps_DefineSurface(
            {.format = SVGA3D_X8R8G8B8, .extent = {4, 4, 1}, .usageClass = MKS_SURFACE_GUEST});
        draw_.renderTargetViewIds[0] =
            ops.DXDefineRenderTargetView(target, SVGA3D_B8G8R8X8_UNORM, 3, {0, 0, 1});
        draw_.numViewports = 1;
        draw_.viewports[0] = {0, 0, 4, 4, 0, 1};
        draw_.sampleMask = ~0U;
        draw_.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
        DefineShaders(0);
        // The layout is empty since the vertex shader reads no input; no vertex buffer is needed
        // either.
        draw_.elementLayoutId = ops.DXDefineElementLayout({});
        SVGA3dState_MarkAllChanged(&dirty_);
        // Applies the whole state once. Clearing dirty_ afterwards makes later draws with the same
        // draw_ count as unchanged.
        ops.DXDraw(cid_, draw_, dirty_, 3, 0);
        dirty_ = {};
        _vmglEnable(GL_RASTERIZER_DISCARD);  // the renderer doesn't know, and leaves it so
    }
    void TearDown(benchmark::State&) override { gl_ = nullptr; }

  protected:
    // Both give constants, with that number among them.
    void DefineShaders(uint32_t number) {
        // Builds a shader that moves four immediate values to its output and returns. The number
        // is one of those values, so different numbers give different tokens and hence different
        // shaders.
        const auto define = [&](uint32_t type, SM4StreamVersion version,
                                const SM4Tokens& declaration) {
            const SM4Tokens tokens =
                SM4Stream(version, {declaration,
                                    SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002,
                                                          number, 0, 0, 0x3F800000}),
                                    SM4Instr(SM4_OP_RET)});
            // Stores the new id in draw_, so the next draw that marks the stage as changed uses
            // it. The tokens are 4 bytes each, and the size is wanted in bytes.
            draw_.stages[type].shaderId = mksRenderOps.active.DXDefineShader(
                type, {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * 4});
        };
        define(
            0, SM4_VS_4_0,
            SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}));
        define(1, SM4_PS_4_0, SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}));
    }

    std::unique_ptr<GLTest> gl_;
    SVGADXContextState draw_;
    SVGADXDirtySet dirty_ = {};
    uint32_t cid_ = 0;
};

BENCHMARK_F(GLBench, DrawOfGL)(benchmark::State& state) {
    for (auto _ : state) {
        // Relies on the program and state that the draw in SetUp left bound.
        _vmglDrawArrays(GL_TRIANGLES, 0, 3);
    }
}

BENCHMARK_F(GLBench, DrawWithoutChanges)(benchmark::State& state) {
    for (auto _ : state) {
        // With dirty_ empty, this measures the least that a draw costs in the renderer.
        mksRenderOps.active.DXDraw(cid_, draw_, dirty_, 3, 0);
    }
}

BENCHMARK_F(GLBench, DrawWithNewShader)(benchmark::State& state) {
    dirty_.groups = SVGADX_DIRTY_SHADERS;
    // Bit 1 stands for stage 1, the pixel shader. Its id stays the same, so the time is that of
    // handling a reported change, not of building a shader.
    dirty_.stages = 2;
    for (auto _ : state) {
        mksRenderOps.active.DXDraw(cid_, draw_, dirty_, 3, 0);
    }
}

// Among the programs of 32 vertex and 32 pixel shaders.
BENCHMARK_F(GLBench, ChooseProgram)(benchmark::State& state) {
    constexpr uint32_t kShaders = 32;
    std::array<std::array<uint32_t, 2>, kShaders> shaders;
    // A copy, so that the choices below don't alter the context's own state.
    Shim3DDrawState chosen = shim3D.contexts[cid_]->state;
    for (uint32_t i = 0; i < kShaders; i++) {
        DefineShaders(i);
        dirty_.groups = SVGADX_DIRTY_SHADERS;
        dirty_.stages = 3;
        // The draw makes the context's state take up the new pair, from which the renderer's own
        // shader values can then be read. Bits 0 and 1 of stages mark both shaders as changed.
        mksRenderOps.active.DXDraw(cid_, draw_, dirty_, 3, 0);
        const Shim3DDrawState& drawn = shim3D.contexts[cid_]->state;
        shaders[i] = {drawn.shaders[0], drawn.shaders[1]};
    }
    uint32_t number = 0;
    const auto choose = [&] {
        // The number runs through all 1024 pairs: 100 gives vertex shader 100 % 32 = 4 and pixel
        // shader 100 / 32 = 3.
        chosen.shaders[0] = shaders[number % kShaders][0];
        chosen.shaders[1] = shaders[number / kShaders][1];
        number = (number + 1) % (kShaders * kShaders);
        // Marks the shaders as changed before each choice, as a real change of shader would.
        glManager.dirty.groups |= SHIM3D_DIRTY_SHADERS;
        return GLShader_BindProgram(chosen, false);
    };
    // Goes through every pair once before the timing, so that the loop below measures finding
    // programs and not making them. It ends when the number has wrapped to 0.
    do {
        choose();
    } while (number != 0);
    for (auto _ : state) {
        benchmark::DoNotOptimize(choose());
    }
}

constexpr uint32_t kQuads = 512;

BENCHMARK_F(GLBench, QuadsOfGL)(benchmark::State& state) {
    // Four vertices of four floats, 64 bytes per quad. Their values don't matter, as nothing is
    // rasterized.
    constexpr std::array<float, 16> kVertices = {};
    GLuint buffer = 0;
    _vmglGenBuffers(1, &buffer);
    _vmglBindBuffer(GL_ARRAY_BUFFER, buffer);
    _vmglBufferData(GL_ARRAY_BUFFER, kQuads * sizeof kVertices, nullptr, GL_STREAM_DRAW);
    _vmglVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 4 * sizeof(float), nullptr);
    _vmglEnableVertexAttribArray(0);
    for (auto _ : state) {
        for (uint32_t i = 0; i < kQuads; i++) {
            // Each quad has its own part of the buffer: quad 3 is written at byte 192 and drawn
            // from vertex 12.
            _vmglBufferSubData(GL_ARRAY_BUFFER, i * sizeof kVertices, sizeof kVertices,
                               kVertices.data());
            _vmglDrawArrays(GL_TRIANGLE_STRIP, static_cast<GLint>(i * 4), 4);
        }
    }
    _vmglDeleteBuffers(1, &buffer);
}

BENCHMARK_F(GLBench, Quads)(benchmark::State& state) {
    // The program is chosen once, outside the timing, as in the GL benchmark above, so that only
    // the quads are compared.
    if (!GLPrograms_Use(GLProgram::Fill)) {
        state.SkipWithError("there is no program");
        return;
    }
    for (auto _ : state) {
        for (uint32_t i = 0; i < kQuads; i++) {
            GLManagerUtil_DrawQuad({0, 0, 4, 4}, 4, 4, {0, 0, 4, 4}, 4, 4, 0);
        }
    }
}

constexpr uint32_t kWidth = 1920, kHeight = 1080;

// A scene of small triangles, which are rasterized here: without a GPU the renderer limits what
// waits for the driver.
class GLSceneBench : public GLBench {
  public:
    void SetUp(benchmark::State& state) override {
        GLBench::SetUp(state);
        // The base may have found no usable GL, and then there is no renderer to define anything
        // with.
        if (state.error_occurred()) {
            return;
        }
        const MKSRenderOpsTable& ops = mksRenderOps.active;
        const uint32_t target = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                                            .extent = {kWidth, kHeight, 1},
                                                            .usageClass = MKS_SURFACE_GUEST});
        draw_.renderTargetViewIds[0] =
            ops.DXDefineRenderTargetView(target, SVGA3D_B8G8R8X8_UNORM, 3, {0, 0, 1});
        draw_.viewports[0] = {0, 0, kWidth, kHeight, 0, 1};
        // Hands the position from the vertex buffer through unchanged, in place of the constant
        // one of DefineShaders. The pixel shader of the base is kept.
        const SM4Tokens tokens = SM4Stream(
            SM4_VS_4_0,
            {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
             SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
             SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT), 0}),
             SM4Instr(SM4_OP_RET)});
        draw_.stages[0].shaderId = ops.DXDefineShader(
            0, {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * 4});
        const MKSRenderInputElement position = {0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0};
        draw_.elementLayoutId = ops.DXDefineElementLayout({&position, 1});
        draw_.vertexBuffers[0] = {DefineTriangles(), sizeof(Vertex), 0};
        // Undoes what the base did at its end, so that this scene does reach the rasterizer.
        _vmglDisable(GL_RASTERIZER_DISCARD);
        SVGA3dState_MarkAllChanged(&dirty_);
        // As in the base, one draw applies all state before the timing. SceneOfGL depends on it
        // for its buffers and program.
        ops.DXDraw(cid_, draw_, dirty_, kVertices, 0);
        dirty_ = {};
    }

  protected:
    using Vertex = std::array<float, 4>;
    static constexpr uint32_t kVertices = 300'000;

    static uint32_t DefineTriangles() {
        // The 100,000 triangles make 250 rows of 400. A step is 2 / 400 = 0.005 of clip space,
        // about 4.8 pixels across and 2.7 down, and the rows reach from -1 to 0.25.
        constexpr uint32_t kColumns = 400;
        constexpr float kStep = 2.0F / kColumns;
        const uint32_t buffer =
            MKSRenderOps_DefineSurface({.format = SVGA3D_BUFFER,
                                        .extent = {kVertices * sizeof(Vertex), 1, 1},
                                        .usageClass = MKS_SURFACE_GUEST,
                                        .flags = MKS_SURFACE_VERTEX_BUFFER,
                                        .usageKind = MKS_USAGE_BUFFER});
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({buffer, 0, 0}, MKS_MAP_WRITE, &map);
        auto* const vertices = reinterpret_cast<Vertex*>(map.data);
        for (uint32_t i = 0; i < kVertices; i++) {
            const uint32_t triangle = i / 3;
            // Triangle 401 is in column 1 of row 1, so it starts at -0.995 in both directions.
            const float x = static_cast<float>(triangle % kColumns) * kStep - 1;
            const float y = static_cast<float>(triangle / kColumns) * kStep - 1;
            // The second vertex lies one step along x and the third one step along y, which gives
            // a right triangle in half of its cell.
            vertices[i] = {x + (i % 3 == 1 ? kStep : 0), y + (i % 3 == 2 ? kStep : 0), 0, 1};
        }
        mksRenderOps.active.UnmapImage(&map);
        return buffer;
    }
    // Waits until the work is done, so that an iteration includes the drawing and not just handing
    // it over.
    static void Finish() { MKSRenderOps_WaitFence(MKSRenderOps_InsertFence()); }
};

BENCHMARK_F(GLSceneBench, SceneOfGL)(benchmark::State& state) {
    for (auto _ : state) {
        _vmglDrawArrays(GL_TRIANGLES, 0, kVertices);  // as the renderer has prepared it
        Finish();
    }
}

BENCHMARK_F(GLSceneBench, Scene)(benchmark::State& state) {
    for (auto _ : state) {
        // The same triangles as in SceneOfGL, so the difference between the two is the renderer's
        // share.
        mksRenderOps.active.DXDraw(cid_, draw_, dirty_, kVertices, 0);
        Finish();
    }
}

uint32_t DefineScreen() {
    return MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
                                       .extent = {kWidth, kHeight, 1},
                                       .usageClass = MKS_SURFACE_SVGA_SCREEN});
}

BENCHMARK_F(GLBench, UploadOfGL)(benchmark::State& state) {
    std::vector<uint32_t> pixels(kWidth * kHeight);
    GLuint texture = 0;
    _vmglGenTextures(1, &texture);
    _vmglBindTexture(GL_TEXTURE_2D, texture);
    // Allocates the storage once; the loop then only replaces its contents.
    _vmglTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, kWidth, kHeight, 0, GL_BGRA,
                    GL_UNSIGNED_INT_8_8_8_8_REV, nullptr);
    for (auto _ : state) {
        // The fill belongs to the measured time because MapAndFillScreen has to fill its map too.
        memset(pixels.data(), 0x55, pixels.size() * sizeof pixels[0]);
        _vmglTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kWidth, kHeight, GL_BGRA,
                           GL_UNSIGNED_INT_8_8_8_8_REV, pixels.data());
    }
    _vmglDeleteTextures(1, &texture);
}

BENCHMARK_F(GLBench, MapAndFillScreen)(benchmark::State& state) {
    const uint32_t screen = DefineScreen();
    for (auto _ : state) {
        MKSRenderImageMap map;
        // The whole image is overwritten, so its old contents may be discarded.
        mksRenderOps.active.MapImage({screen, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
        // Uses the map's own pitch, as rows may be longer than the 7680 bytes of their pixels.
        memset(map.data, 0x55, size_t{map.rowPitch} * kHeight);
        mksRenderOps.active.UnmapImage(&map);
    }
}

BENCHMARK_F(GLBench, MapAndFillBox)(benchmark::State& state) {
    const uint32_t screen = DefineScreen();
    for (auto _ : state) {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImageBox({screen, 0, 0}, {100, 100, 0, 64, 16, 1},
                                        MKS_MAP_WRITE | MKS_MAP_BOX_WRITE, &map);
        for (uint32_t y = 0; y < 16; y++) {
            // Writes 64 pixels of 4 bytes in each row and leaves alone what lies between the rows,
            // which isn't part of the box.
            memset(map.data + y * map.rowPitch, 0x55, 64 * 4);
        }
        mksRenderOps.active.UnmapImageBox(&map);
    }
}

BENCHMARK_F(GLBench, CopyBox)(benchmark::State& state) {
    const uint32_t from = DefineScreen(), to = DefineScreen();
    for (auto _ : state) {
        // Copies 64 by 16 pixels between two different surfaces, so source and destination can't
        // overlap.
        mksRenderOps.active.SurfaceCopy({from, 0, 0}, {to, 0, 0}, {9, 9, 0, 64, 16, 1, 5, 5, 0});
    }
}

}  // namespace
