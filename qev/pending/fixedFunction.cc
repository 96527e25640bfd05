// Geometry programs for the fixed-function state of legacy contexts: their draws are left out.
#include "mks/lib/stateFFP/stateFFPBuild.h"
#include "qev/pending/pending.h"

PENDING bool StateFFP_BuildGeometryProgram(const StateFFPKeyBlock&,
                                           std::span<const VMGIOutputSemantic>,
                                           VMGIProgramResult*) {
    return false;
}
