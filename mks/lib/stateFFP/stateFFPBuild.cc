/*
 * Builds the vertex and the pixel program of the fixed pipeline from a context's keys. Both
 * functions create a program, emit instructions into it as the key says and finalize it into the
 * result. The steps are chained with &&, so the first that fails ends the build and the caller
 * gets false.
 */
#include "mks/lib/stateFFP/stateFFPBuild.h"

#include "mks/lib/stateFFP/stateFFPTransPS.h"
#include "mks/lib/stateFFP/stateFFPTransVS.h"
#include "mks/main/mks.h"

namespace {

ShaderTransOptions Options() {
    return {.emulateLegacyTex = mks.config.shimEmulateLegacyTex,
            .strictSM3 = mks.config.shimStrictSM3};
}

}  // namespace

bool StateFFP_BuildVertexProgram(const StateFFPKeyBlock& keys, std::span<const uint32_t>,
                                 const Shim3DCaps&, VMGIProgramResult* result, VMGIInputMap* inputs,
                                 std::vector<VMGIOutputSemantic>* outputs) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    // UINT32_MAX means that the key names no guest shader. A key that names one is refused before
    // anything is emitted.
    return keys.vertex.shaderId == UINT32_MAX &&
           StateFFP_EmitVertexProgram(program.get(), keys.vertex) &&
           VMGIProgram_Finalize(program.get(), result, inputs, outputs);
}

bool StateFFP_BuildPixelProgram(const StateFFPKeyBlock& keys, std::span<const uint32_t>,
                                const Shim3DCaps&, VMGIProgramResult* result) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    return keys.pixel.shaderId == UINT32_MAX &&
           StateFFP_EmitPixelProgram(program.get(), keys.pixel, Options()) &&
           VMGIProgram_Finalize(program.get(), result);
}
