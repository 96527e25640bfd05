// Programs for the fixed-function state and the shaders of legacy contexts: their draws are left
// out.
#include "mks/lib/stateFFP/stateFFPBuild.h"
#include "mks/lib/stateFFP/stateFFPKeyUpdate.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "qev/pending/pending.h"

PENDING bool StateFFP_UpdateKeys(const SVGALegacyContextState&,
                                 std::span<const MKSRenderVertexDecl>, bool,
                                 const SVGALegacyDirtySet&, const StateFFPTextureQueries&, uint32_t,
                                 const Shim3DCaps&, StateFFPKeyBlock*) {
    return false;
}
PENDING void StateFFP_SetPrimClass(StateFFPKeyBlock*, StateFFPPrimClass) {}
PENDING void StateFFP_InitMatrixCache(StateFFPMatrixCache*) {}
PENDING void StateFFP_ComputeStateRefs(const StateRefTable&, const SVGALegacyContextState&,
                                       const StateFFPKeyBlock&, StateFFPMatrixCache*,
                                       std::span<Svga3dVector, STATEREF_SLOTS>) {}
PENDING void StateFFP_LinearToSRGB(std::array<float, 4>*) {}

PENDING bool StateFFP_BuildVertexProgram(const StateFFPKeyBlock&, std::span<const uint32_t>,
                                         const Shim3DCaps&, VMGIProgramResult*, VMGIInputMap*,
                                         std::vector<VMGIOutputSemantic>*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING bool StateFFP_BuildGeometryProgram(const StateFFPKeyBlock&,
                                           std::span<const VMGIOutputSemantic>,
                                           VMGIProgramResult*) {
    return false;
}
PENDING bool StateFFP_BuildPixelProgram(const StateFFPKeyBlock&, std::span<const uint32_t>,
                                        const Shim3DCaps&, VMGIProgramResult*) {
    return false;
}
