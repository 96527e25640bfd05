/*
 * Each builder creates an empty program of one kind, has one emitter or translator fill it, and
 * finalizes it into the caller's result. For vertices and pixels the shader id in the key picks
 * between the fixed-function generator and a translator. The outputs collected with a vertex
 * program are the form in which the geometry builder takes its input, so the vertex program is
 * built first.
 */
#include "mks/renderers/shim/stateFFPBuild.h"

#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/shaders/shaderTransPS.h"
#include "mks/lib/shaders/shaderTransPS1x.h"
#include "mks/lib/shaders/shaderTransVS.h"
#include "mks/lib/stateFFP/stateFFPTransGS.h"
#include "mks/lib/stateFFP/stateFFPTransPS.h"
#include "mks/lib/stateFFP/stateFFPTransVS.h"
#include "mks/main/mks.h"

namespace {

ShaderTransOptions Options() {
    return {.emulateLegacyTex = mks.config.shimEmulateLegacyTex,
            .strictSM3 = mks.config.shimStrictSM3};
}

// Pixel shaders up to 1.4 have a translator of their own.
bool TranslatePixelShader(VMGIProgram* program, std::span<const uint32_t> shader,
                          const StateFFPPixelKey& key, const Shim3DCaps& caps) {
    // The test for an empty span has to come first, because it guards the read of the version
    // token. Both ends of the range count: 1.0 and 1.4 go to the translator for 1.x, 2.0 goes on
    // to the general one, and so does an empty shader.
    if (!shader.empty() && shader[0] >= LEGACY_PS(1, 0) && shader[0] <= LEGACY_PS(1, 4)) {
        return ShaderTransPS1x_Translate(program, shader, key, Options());
    }
    return ShaderTransPS_Translate(
        program, shader, key,
        {.hasNativeLoops = caps.nativeLoops != 0, .hasKnownShaders = caps.knownShaders != 0},
        Options());
}

}  // namespace

bool StateFFP_BuildVertexProgram(const StateFFPKeyBlock& keys, std::span<const uint32_t> shader,
                                 const Shim3DCaps& caps, VMGIProgramResult* result,
                                 VMGIInputMap* inputs, std::vector<VMGIOutputSemantic>* outputs) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    const StateFFPVertexKey& key = keys.vertex;
    // UINT32_MAX marks a key without a guest shader, so 0 is an ordinary id. If emission fails, &&
    // skips VMGIProgram_Finalize.
    return (key.shaderId == UINT32_MAX
                ? StateFFP_EmitVertexProgram(program.get(), key)
                : ShaderTransVS_Translate(program.get(), shader, key, caps.nativeLoops != 0,
                                          Options())) &&
           VMGIProgram_Finalize(program.get(), result, inputs, outputs);
}

bool StateFFP_BuildGeometryProgram(const StateFFPKeyBlock& keys,
                                   std::span<const VMGIOutputSemantic> vertexOutputs,
                                   VMGIProgramResult* result) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_GEOMETRY);
    // No shader id is looked at here: geometry programs are always generated.
    return StateFFPGS_EmitProgram(program.get(), keys.geometry, vertexOutputs) &&
           VMGIProgram_Finalize(program.get(), result);
}

bool StateFFP_BuildPixelProgram(const StateFFPKeyBlock& keys, std::span<const uint32_t> shader,
                                const Shim3DCaps& caps, VMGIProgramResult* result) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    const StateFFPPixelKey& key = keys.pixel;
    // Unlike its vertex counterpart, the fixed-function pixel emitter takes the configured options
    // too.
    return (key.shaderId == UINT32_MAX ? StateFFP_EmitPixelProgram(program.get(), key, Options())
                                       : TranslatePixelShader(program.get(), shader, key, caps)) &&
           VMGIProgram_Finalize(program.get(), result);
}
