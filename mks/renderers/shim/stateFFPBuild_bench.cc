// What a draw of a legacy context costs: its keys, its programs and their values; and the
// translation of a guest's shader.
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <vector>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/shaders/shaderTransPS.h"
#include "mks/lib/shaders/shaderTransPS1x.h"
#include "mks/lib/stateFFP/stateFFPTransPS.h"
#include "mks/lib/stateFFP/stateFFPTransVS.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "mks/renderers/shim/stateFFPKeyUpdate.h"

namespace {

// Answers for any surface id alike, so keys can be computed without a renderer or defined
// surfaces.
constexpr StateFFPTextureQueries textures = {
    .dimension = [](uint32_t) { return MKS_USAGE_2D; },
    .format = [](uint32_t) -> uint32_t { return SVGA3D_A8R8G8B8; },
};
constexpr std::array<MKSRenderVertexDecl, 4> elements = {{
    {.type = 2, .usage = STATEFFP_USAGE_POSITION},
    {.type = 2, .usage = STATEFFP_USAGE_NORMAL},
    {.type = 4, .usage = STATEFFP_USAGE_COLOR},
    {.type = 1, .usage = STATEFFP_USAGE_TEXCOORD},
}};

// Eight lights and two texture stages.
struct Guest {
    // The order matters: SVGA3dState_InitLegacy fills the whole state before single fields are
    // overridden, and the keys are computed last, from the finished state. Both dirty sets are
    // ready by then, since Update needs one.
    Guest() {
        SVGA3dState_InitLegacy(&state);
        SVGA3dState_MarkAllChanged(&all);
        SVGA3dState_ClearChanged(&none);
        state.viewport = {0, 0, 800, 600};
        // Lights 0 to 3 become point lights and the rest directional, so both kinds of light take
        // part in the vertex key and in the values computed from it.
        for (size_t i = 0; i < state.lights.size(); i++) {
            state.lights[i].enabled = 1;
            state.lights[i].data.type =
                i < 4 ? SVGA3D_LIGHTTYPE_POINT : SVGA3D_LIGHTTYPE_DIRECTIONAL;
            state.lights[i].data.direction = {0.5f, 1, 2, 0};
        }
        // Both stages name the same texture, id 1, whose dimension and format come from the
        // constant queries above.
        for (size_t i = 0; i < 2; i++) {
            state.textureStages[i][SVGA3D_TS_COLOR_OP] = SVGA3D_TC_MODULATE;
            state.textureStages[i][SVGA3D_TS_BOUND_TEXTURE] = 1;
        }
        Update(all);
    }
    // Between calls only the dirty set differs. The keys are updated in place, so a call with an
    // empty set starts from those that the constructor left.
    bool Update(const SVGALegacyDirtySet& changes) {
        return StateFFP_UpdateKeys(state, elements, false, changes, textures,
                                   SVGA3D_PRIMITIVE_TRIANGLELIST, {}, &keys);
    }

    SVGALegacyContextState state;
    SVGALegacyDirtySet all;
    SVGALegacyDirtySet none{};
    StateFFPKeyBlock keys{};
};

// The constructor has already built the keys, so what is timed is a draw before which no state
// changed.
void UpdateUnchangedKeys(benchmark::State& state) {
    Guest guest;
    for (auto _ : state) {
        benchmark::DoNotOptimize(guest.Update(guest.none));
    }
}
BENCHMARK(UpdateUnchangedKeys);

// Everything is marked as changed each time though the state stays the same, so each iteration
// does the same work.
void RebuildKeys(benchmark::State& state) {
    Guest guest;
    for (auto _ : state) {
        benchmark::DoNotOptimize(guest.Update(guest.all));
    }
}
BENCHMARK(RebuildKeys);

// Both comparisons are of equal keys, as when a lookup finds its program: no early difference can
// cut them short.
void FindPrograms(benchmark::State& state) {
    const Guest guest;
    const StateFFPKeyBlock cached = guest.keys;
    for (auto _ : state) {
        benchmark::DoNotOptimize(StateFFP_HashVertexKey(&guest.keys.vertex));
        benchmark::DoNotOptimize(StateFFP_HashPixelKey(&guest.keys.pixel));
        benchmark::DoNotOptimize(StateFFP_CompareVertexKeys(&cached.vertex, &guest.keys.vertex));
        benchmark::DoNotOptimize(StateFFP_ComparePixelKeys(&cached.pixel, &guest.keys.pixel));
    }
}
BENCHMARK(FindPrograms);

// Shared by several benchmarks below. Emission and finalizing are chained as in the real builders,
// but without asking for the input map or the output semantics.
VMGIProgramResult BuildVertexProgram(const Guest& guest) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    VMGIProgramResult result;
    benchmark::DoNotOptimize(StateFFP_EmitVertexProgram(program.get(), guest.keys.vertex) &&
                             VMGIProgram_Finalize(program.get(), &result));
    return result;
}

// An iteration covers one vertex and one pixel program, including creating and releasing the
// program objects. The pixel emitter gets default options, so the configuration has no influence
// on the time.
void BuildPrograms(benchmark::State& state) {
    const Guest guest;
    for (auto _ : state) {
        benchmark::DoNotOptimize(BuildVertexProgram(guest));
        const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
        VMGIProgramResult result;
        benchmark::DoNotOptimize(StateFFP_EmitPixelProgram(program.get(), guest.keys.pixel, {}) &&
                                 VMGIProgram_Finalize(program.get(), &result));
    }
}
BENCHMARK(BuildPrograms);

using Values = std::array<Svga3dVector, STATEREF_SLOTS>;

void ComputeValuesOfEightLights(benchmark::State& state) {
    const Guest guest;
    // Built outside the loop, so that only the computation of the values is timed.
    const VMGIProgramResult program = BuildVertexProgram(guest);
    Values values{};
    StateFFPMatrixCache cache;
    // The cache is set up once and kept for all iterations, so later ones may find matrices that
    // earlier ones left in it.
    StateFFP_InitMatrixCache(&cache);
    for (auto _ : state) {
        StateFFP_ComputeStateRefs(program.stateRefs, guest.state, guest.keys, &cache, values);
        benchmark::DoNotOptimize(values);
    }
    // Reports the number of vectors computed per iteration beside the time.
    state.counters["values"] = program.stateRefs.count;
}
BENCHMARK(ComputeValuesOfEightLights);

// Multiplies a row vector by the matrix, with w in place of the vector's own fourth component. If
// the view only moves by (10, 0, 0), then (1, 2, 3) becomes (11, 2, 3, 1) with w = 1, for
// positions, and stays (1, 2, 3, 0) with w = 0, for directions.
Svga3dVector TimesView(const Svga3dVector& v, const Svga3dMatrix& view, float w) {
    Svga3dVector result;
    for (size_t j = 0; j < 4; j++) {
        result[j] = v[0] * view[0][j] + v[1] * view[1][j] + v[2] * view[2][j] + w * view[3][j];
    }
    return result;
}

// What the call above comes to, with the lights where they are.
void WriteTheSameStraightDown(benchmark::State& state) {
    const Guest guest;
    // Taken from the real program, so that both benchmarks write the same number of vectors.
    const uint32_t count = BuildVertexProgram(guest).stateRefs.count;
    const Svga3dMatrix& view = guest.state.transforms[SVGA3D_TRANSFORM_VIEW];
    Values values{};
    for (auto _ : state) {
        size_t n = 0;
        for (const Svga3dLight& light : guest.state.lights) {
            const Svga3dLightData& data = light.data;
            values[n++] = data.ambient;
            values[n++] = data.diffuse;
            values[n++] = data.specular;
            // A point light takes five vectors in all and a directional one four, so four of each
            // come to 4 * 5 + 4 * 4 = 36.
            if (data.type == SVGA3D_LIGHTTYPE_POINT) {
                values[n++] = TimesView(data.position, view, 1);
                values[n++] = {data.attenuation0, data.attenuation1, data.attenuation2, data.range};
            } else {
                const Svga3dVector v = TimesView(data.direction, view, 0);
                // Normalizes and reverses the direction in one factor. With an identity view (0.5,
                // 1, 2) has the squared length 5.25, the scale is about -0.436, and the result is
                // about (-0.218, -0.436, -0.873). The length must not be zero, which the direction
                // set in Guest ensures.
                const float scale = -1 / std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]);
                values[n++] = {v[0] * scale, v[1] * scale, v[2] * scale, data.direction[3]};
            }
        }
        // Pads with rows of the transforms until the count is reached; i = 5, for example, is row
        // 1 of transform 1. Nothing is added if the lights already fill it.
        for (size_t i = 0; n < count; i++) {  // matrices and colours
            values[n++] = guest.state.transforms[i / 4][i % 4];
        }
        benchmark::DoNotOptimize(values);
    }
}
BENCHMARK(WriteTheSameStraightDown);

// mad r0, r0, c0, r0
std::vector<uint32_t> Shader(uint32_t version, int64_t instructions) {
    // The version comes first, then five tokens per instruction (opcode, destination, three
    // sources), then the end token. Sixty instructions make 1 + 60 * 5 + 1 = 302 tokens.
    std::vector<uint32_t> tokens = {version};
    for (int64_t i = 0; i < instructions; i++) {
        tokens.insert(tokens.end(), {4, 0x800F0000, 0x80E40000, 0xA0E40000, 0x80E40000});
    }
    tokens.push_back(0xFFFF);
    return tokens;
}

void ReadShader(benchmark::State& state) {
    const std::vector<uint32_t> tokens = Shader(LEGACY_PS(2, 0), 60);
    for (auto _ : state) {
        // Reading moves the reader forward, so each iteration needs a fresh one to see the whole
        // shader again.
        LegacyShaderReader reader;
        LegacyShaderInstruction instruction;
        benchmark::DoNotOptimize(LegacyShaderReader_Init(&reader, tokens, LegacyShaderKind::Pixel));
        while (LegacyShaderReader_NextInstruction(&reader, &instruction)) {
            benchmark::DoNotOptimize(instruction);
        }
    }
}
BENCHMARK(ReadShader);

// Uses the same tokens as ReadShader, so the two times show how much of a translation goes into
// reading.
void TranslateShader(benchmark::State& state) {
    const std::vector<uint32_t> tokens = Shader(LEGACY_PS(2, 0), 60);
    for (auto _ : state) {
        const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
        VMGIProgramResult result;
        benchmark::DoNotOptimize(ShaderTransPS_Translate(program.get(), tokens, {}, {}, {}) &&
                                 VMGIProgram_Finalize(program.get(), &result));
    }
}
BENCHMARK(TranslateShader);

void TranslateShader1x(benchmark::State& state) {
    const std::vector<uint32_t> tokens = Shader(LEGACY_PS(1, 4), state.range(0));
    for (auto _ : state) {
        const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
        // The program isn't finalized here, so this time leaves out a step that TranslateShader
        // includes.
        benchmark::DoNotOptimize(ShaderTransPS1x_Translate(program.get(), tokens, {}, {}));
    }
}
// The arguments are instruction counts, giving shaders of 42 and 142 tokens; two lengths show how
// the time grows with the size.
BENCHMARK(TranslateShader1x)->Arg(8)->Arg(28);

}  // namespace
