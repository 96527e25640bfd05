// The state of a legacy context, and its vertices, from the rows of a case
// (mks/lib/vmgi/testing/shaderCases.h). The cases are in stateFFPBuild_test.cases.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "lib/svga/svga3dState.h"
#include "mks/lib/vmgi/testing/shaderCases.h"
#include "mks/renderers/mksRenderTypes.h"

struct LegacyCaseGuest {
    SVGALegacyContextState state;
    std::map<uint32_t, Svga3dVector> stageConstants;  // which no guest of ours has
};
// The id to bind for a texture. Those of the vertex shader are at stages 16 and up.
using LegacyCaseTexture = std::function<uint32_t(uint32_t stage, const VMGITestTexture&)>;
LegacyCaseGuest LegacyCases_MakeGuest(const ShaderCase& test, const ShaderCaseSettings& settings,
                                      const LegacyCaseTexture& texture);

// Each element is four floats, whatever its type reads of them.
struct LegacyCaseElements {
    std::vector<MKSRenderVertexDecl> decls;
    std::map<uint32_t, std::string> names;  // by element
};
LegacyCaseElements LegacyCases_MakeElements(const ShaderCaseDraw& draw);

// "fixed" or "legacy".
std::vector<ShaderCase> LegacyCases_Read(const std::string& directory);
