#include "mks/lib/stateFFP/testing/legacyCases.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cctype>
#include <filesystem>
#include <iterator>

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/stateFFP/stateRefValues.h"

namespace {

constexpr uint32_t kVertexStages = 16;  // texture stages of the vertex shader, from here on

uint32_t Named(const std::map<std::string, uint32_t>& names, const std::string& name) {
    const auto found = names.find(name);
    if (found == names.end()) {
        ADD_FAILURE() << "unknown: " << name;
        return 0;
    }
    return found->second;
}

uint32_t Bits(const std::string& word) { return std::bit_cast<uint32_t>(std::stof(word)); }
uint32_t Integer(const std::string& word) {
    return static_cast<uint32_t>(std::stoul(word, nullptr, 0));
}

// ARGUMENT [complement] [alphareplicate]
uint32_t Argument(const ShaderCaseRow& row) {
    static const std::map<std::string, uint32_t> names = {
        {"tfactor", SVGA3D_TA_TFACTOR},   {"current", SVGA3D_TA_PREVIOUS},
        {"diffuse", SVGA3D_TA_DIFFUSE},   {"texture", SVGA3D_TA_TEXTURE},
        {"specular", SVGA3D_TA_SPECULAR}, {"constant", SVGA3D_TA_CONSTANT},
        {"alphareplicate", 0x10},         {"complement", 0x20}};
    uint32_t value = 0;
    for (size_t i = 3; i < row.size(); i++) {
        value |= Named(names, row[i]);
    }
    return value;
}

void SetStage(const ShaderCaseRow& row, Svga3dTextureStage* stage) {
    static const std::map<std::string, uint32_t> operations = {
        {"disable", SVGA3D_TC_DISABLE},
        {"selectarg1", SVGA3D_TC_SELECTARG1},
        {"selectarg2", SVGA3D_TC_SELECTARG2},
        {"modulate", SVGA3D_TC_MODULATE},
        {"modulate2x", SVGA3D_TC_MODULATE2X},
        {"modulate4x", SVGA3D_TC_MODULATE4X},
        {"add", SVGA3D_TC_ADD},
        {"addsigned", SVGA3D_TC_ADDSIGNED},
        {"addsigned2x", SVGA3D_TC_ADDSIGNED2X},
        {"subtract", SVGA3D_TC_SUBTRACT},
        {"addsmooth", SVGA3D_TC_ADDSMOOTH},
        {"blenddiffusealpha", SVGA3D_TC_BLENDDIFFUSEALPHA},
        {"blendtexturealpha", SVGA3D_TC_BLENDTEXTUREALPHA},
        {"blendfactoralpha", SVGA3D_TC_BLENDFACTORALPHA},
        {"blendcurrentalpha", SVGA3D_TC_BLENDCURRENTALPHA},
        {"blendtexturealphapm", SVGA3D_TC_BLENDTEXTUREALPHAPM},
        {"modulatealpha_addcolor", SVGA3D_TC_MODULATEALPHA_ADDCOLOR},
        {"modulatecolor_addalpha", SVGA3D_TC_MODULATECOLOR_ADDALPHA},
        {"modulateinvalpha_addcolor", SVGA3D_TC_MODULATEINVALPHA_ADDCOLOR},
        {"modulateinvcolor_addalpha", SVGA3D_TC_MODULATEINVCOLOR_ADDALPHA},
        {"bumpenvmap", SVGA3D_TC_DSDT},
        {"bumpenvmapluminance", SVGA3D_TC_BUMPENVMAPLUMINANCE},
        {"dotproduct3", SVGA3D_TC_DOTPRODUCT3},
        {"multiplyadd", SVGA3D_TC_MULTIPLYADD},
        {"lerp", SVGA3D_TC_LERP}};
    static const std::map<std::string, uint32_t> arguments = {
        {"colorarg0", SVGA3D_TS_COLOR_ARG_0}, {"colorarg1", SVGA3D_TS_COLOR_ARG_1},
        {"colorarg2", SVGA3D_TS_COLOR_ARG_2}, {"alphaarg0", SVGA3D_TS_ALPHA_ARG_0},
        {"alphaarg1", SVGA3D_TS_ALPHA_ARG_1}, {"alphaarg2", SVGA3D_TS_ALPHA_ARG_2}};
    static const std::map<std::string, uint32_t> floats = {
        {"bumpenvmat00", SVGA3D_TS_BUMP_MAT_00},
        {"bumpenvmat01", SVGA3D_TS_BUMP_MAT_01},
        {"bumpenvmat10", SVGA3D_TS_BUMP_MAT_10},
        {"bumpenvmat11", SVGA3D_TS_BUMP_MAT_11},
        {"bumpenvlscale", SVGA3D_TS_BUMP_ENV_L_SCALE},
        {"bumpenvloffset", SVGA3D_TS_BUMP_ENV_L_OFFSET}};
    static const std::map<std::string, uint32_t> generated = {
        {"cameraspaceposition", STATEFFP_GEN_EYE_POSITION},
        {"cameraspacenormal", STATEFFP_GEN_EYE_NORMAL},
        {"cameraspacereflectionvector", STATEFFP_GEN_REFLECTION},
        {"spheremap", STATEFFP_GEN_SPHERE}};
    const std::string& name = row[2];
    if (name == "colorop" || name == "alphaop") {
        (*stage)[name == "colorop" ? SVGA3D_TS_COLOR_OP : SVGA3D_TS_ALPHA_OP] =
            Named(operations, row[3]);
    } else if (arguments.contains(name)) {
        (*stage)[arguments.at(name)] = Argument(row);
    } else if (floats.contains(name)) {
        (*stage)[floats.at(name)] = Bits(row[3]);
    } else if (name == "texcoordindex") {
        (*stage)[SVGA3D_TS_TEX_INDEX] = Integer(row[3]);
        (*stage)[SVGA3D_TS_TEX_COORD_GEN] = row.size() > 4 ? Named(generated, row[4]) : 0;
    } else if (name == "texturetransformflags") {
        const uint32_t count = static_cast<uint32_t>(row[3].back() - '0');
        (*stage)[SVGA3D_TS_TRANSFORM_FLAGS] = ((1u << count) - 1) | (row.size() > 4 ? 0x8000u : 0);
    } else if (name == "colorkey") {
        (*stage)[SVGA3D_TS_COLOR_KEY_ENABLE] = 1;
        (*stage)[SVGA3D_TS_COLOR_KEY] = Integer(row[3]);
    } else {
        ADD_FAILURE() << "unknown: " << name;
    }
}

void SetRenderState(const ShaderCaseRow& row, SVGALegacyContextState* state) {
    static const std::map<std::string, uint32_t> integers = {
        {"lighting", SVGA3D_RS_LIGHTING_ENABLE},
        {"ambient", SVGA3D_RS_AMBIENT_COLOR},
        {"alphatestenable", SVGA3D_RS_ALPHA_TEST_ENABLE},
        {"fogenable", SVGA3D_RS_FOG_ENABLE},
        {"fogcolor", SVGA3D_RS_FOG_COLOR},
        {"localviewer", SVGA3D_RS_LOCAL_VIEWER},
        {"normalizenormals", SVGA3D_RS_NORMALIZE_NORMALS},
        {"specularenable", SVGA3D_RS_SPECULAR_ENABLE},
        {"texturefactor", SVGA3D_RS_TEXTURE_FACTOR},
        {"vertexblend", SVGA3D_RS_VERTEX_BLEND},
        {"pointspriteenable", SVGA3D_RS_POINT_SPRITE_ENABLE},
        {"pointscaleenable", SVGA3D_RS_POINT_SCALE_ENABLE},
        {"wrap0", SVGA3D_RS_WRAP_0}};
    static const std::map<std::string, uint32_t> floats = {
        {"fogdensity", SVGA3D_RS_FOG_DENSITY},
        {"fogstart", SVGA3D_RS_FOG_START},
        {"fogend", SVGA3D_RS_FOG_END},
        {"pointsize", SVGA3D_RS_POINT_SIZE},
        {"pointsize_max", SVGA3D_RS_POINT_SIZE_MAX},
        {"pointscale_a", SVGA3D_RS_POINT_SCALE_A},
        {"pointscale_b", SVGA3D_RS_POINT_SCALE_B},
        {"pointscale_c", SVGA3D_RS_POINT_SCALE_C}};
    static const std::map<std::string, uint32_t> sources = {
        {"diffusematerialsource", SVGA3D_RS_DIFFUSE_MATERIAL_SOURCE},
        {"specularmaterialsource", SVGA3D_RS_SPECULAR_MATERIAL_SOURCE},
        {"ambientmaterialsource", SVGA3D_RS_AMBIENT_MATERIAL_SOURCE},
        {"emissivematerialsource", SVGA3D_RS_EMISSIVE_MATERIAL_SOURCE}};
    static const std::map<std::string, uint32_t> fogFunctions = {
        {"exp", 1}, {"exp2", 2}, {"linear", 3}};
    static const std::map<std::string, uint32_t> comparisons = {
        {"never", 1},   {"less", 2},     {"equal", 3},        {"lessequal", 4},
        {"greater", 5}, {"notequal", 6}, {"greaterequal", 7}, {"always", 8}};
    const std::string& name = row[1];
    auto& rs = state->renderStates;
    if (integers.contains(name)) {
        rs[integers.at(name)] = Integer(row[2]);
    } else if (floats.contains(name)) {
        rs[floats.at(name)] = Bits(row[2]);
    } else if (sources.contains(name)) {
        rs[sources.at(name)] =
            row[2].starts_with("color") ? static_cast<uint32_t>(row[2].back() - '0' + 1) : 0;
    } else if (name == "fogtablemode" || name == "fogvertexmode") {
        rs[SVGA3D_RS_FOG_MODE] =
            Named(fogFunctions, row[2]) | (name == "fogtablemode" ? 2u : 1u) << 16 | 1u << 24;
    } else if (name == "alphafunc") {
        rs[SVGA3D_RS_ALPHA_FUNC] = Named(comparisons, row[2]);
    } else if (name == "alpharef") {
        rs[SVGA3D_RS_ALPHA_REF] = std::bit_cast<uint32_t>(std::stof(row[2]) / 255);
    } else if (name == "srgbwriteenable") {
        rs[SVGA3D_RS_OUTPUT_GAMMA] = std::bit_cast<uint32_t>(2.2f);
    } else if (name != "zwriteenable") {
        ADD_FAILURE() << "unknown: " << name;
    }
}

Svga3dVector Vector(const ShaderCaseRow& row, size_t first, size_t count = 4) {
    Svga3dVector result{};
    for (size_t i = 0; i < count; i++) {
        result[i] = std::stof(row.at(first + i));
    }
    return result;
}

void SetMatrix(const ShaderCaseRow& row, SVGALegacyContextState* state) {
    static const std::map<std::string, uint32_t> names = {
        {"world", SVGA3D_TRANSFORM_WORLD},       {"world1", SVGA3D_TRANSFORM_WORLD1},
        {"world2", SVGA3D_TRANSFORM_WORLD2},     {"world3", SVGA3D_TRANSFORM_WORLD3},
        {"view", SVGA3D_TRANSFORM_VIEW},         {"projection", SVGA3D_TRANSFORM_PROJECTION},
        {"texture0", SVGA3D_TRANSFORM_TEXTURE0}, {"texture1", SVGA3D_TRANSFORM_TEXTURE1}};
    for (size_t i = 0; i < 4; i++) {
        state->transforms[Named(names, row[1])][i] = Vector(row, 2 + 4 * i);
    }
}

void SetMaterial(const ShaderCaseRow& row, Svga3dMaterial* material) {
    material->diffuse = Vector(row, 2);
    material->ambient = Vector(row, 7);
    material->specular = Vector(row, 12);
    material->emissive = Vector(row, 17);
    material->shininess = std::stof(row[22]);
}

void SetLight(const ShaderCaseRow& row, Svga3dLight* light) {
    static const std::map<std::string, uint32_t> types = {
        {"point", SVGA3D_LIGHTTYPE_POINT},
        {"spot", SVGA3D_LIGHTTYPE_SPOT2},
        {"directional", SVGA3D_LIGHTTYPE_DIRECTIONAL}};
    light->enabled = 1;
    light->data = {.type = Named(types, row[2])};
    for (size_t i = 3; i < row.size();) {
        const std::string& name = row[i++];
        if (name == "diffuse" || name == "specular" || name == "ambient") {
            (name == "diffuse"    ? light->data.diffuse
             : name == "specular" ? light->data.specular
                                  : light->data.ambient) = Vector(row, i);
            i += 4;
        } else if (name == "position" || name == "direction") {
            (name == "position" ? light->data.position : light->data.direction) = Vector(row, i, 3);
            i += 3;
        } else if (name == "attenuation") {
            light->data.attenuation0 = std::stof(row[i]);
            light->data.attenuation1 = std::stof(row[i + 1]);
            light->data.attenuation2 = std::stof(row[i + 2]);
            i += 3;
        } else {
            (name == "range"     ? light->data.range
             : name == "falloff" ? light->data.falloff
             : name == "theta"   ? light->data.theta
                                 : light->data.phi) = std::stof(row[i]);
            i++;
        }
    }
}

void SetShader(const ShaderCaseStage& stage, uint32_t id, SVGALegacyShader* shader) {
    if (!stage.tokens.empty()) {
        *shader = {id, static_cast<uint32_t>(stage.tokens.size() * sizeof(uint32_t)),
                   stage.tokens.data()};
    }
}

}  // namespace

LegacyCaseGuest LegacyCases_MakeGuest(const ShaderCase& test, const ShaderCaseSettings& settings,
                                      const LegacyCaseTexture& texture) {
    LegacyCaseGuest guest;
    SVGALegacyContextState& state = guest.state;
    SVGA3dState_InitLegacy(&state);
    state.renderStates[SVGA3D_RS_LIGHTING_ENABLE] = 0;
    Svga3dTextureStage& first = state.textureStages[0];
    first[SVGA3D_TS_COLOR_OP] = first[SVGA3D_TS_ALPHA_OP] = SVGA3D_TC_SELECTARG1;
    first[SVGA3D_TS_COLOR_ARG_1] = first[SVGA3D_TS_ALPHA_ARG_1] = SVGA3D_TA_DIFFUSE;
    for (Svga3dTextureStage& stage : state.textureStages) {
        stage[SVGA3D_TS_COLOR_ARG_2] = stage[SVGA3D_TS_ALPHA_ARG_2] = SVGA3D_TA_PREVIOUS;
    }
    state.viewport = {0, 0, test.width, test.height};
    for (const auto& [unit, image] : settings.pixel.state.textures) {
        state.textureStages[unit][SVGA3D_TS_BOUND_TEXTURE] = texture(unit, image);
    }
    for (const auto& [unit, image] : settings.vertex.state.textures) {
        state.textureStages[kVertexStages + unit][SVGA3D_TS_BOUND_TEXTURE] =
            texture(kVertexStages + unit, image);
    }
    for (const ShaderCaseRow& row : settings.others) {
        if (row[0] == "state") {
            SetRenderState(row, &state);
        } else if (row[0] == "stage" && row[2] == "constant") {
            guest.stageConstants[Integer(row[1])] = StateFFP_UnpackColor(Integer(row[3]));
        } else if (row[0] == "stage") {
            SetStage(row, &state.textureStages[Integer(row[1])]);
        } else if (row[0] == "matrix") {
            SetMatrix(row, &state);
        } else if (row[0] == "material") {
            SetMaterial(row, &state.material);
        } else if (row[0] == "light") {
            SetLight(row, &state.lights[Integer(row[1])]);
        } else if (row[0] != "sampler") {
            ADD_FAILURE() << "unknown: " << row[0];
        }
    }
    SetShader(settings.vertex, 1, &state.shaders[SVGA_LEGACY_VERTEX]);
    SetShader(settings.pixel, 2, &state.shaders[SVGA_LEGACY_PIXEL]);
    return guest;
}

// The position, a colour, then what else the case gives. Shaders read all four floats of their
// coordinates; to the fixed pipeline they are two.
LegacyCaseElements LegacyCases_MakeElements(const ShaderCaseDraw& draw) {
    static const std::map<std::string, StateFFPUsage> usages = {
        {"normal", STATEFFP_USAGE_NORMAL},     {"color", STATEFFP_USAGE_COLOR},
        {"texcoord", STATEFFP_USAGE_TEXCOORD}, {"blendweight", STATEFFP_USAGE_BLEND_WEIGHT},
        {"psize", STATEFFP_USAGE_POINT_SIZE},  {"fog", STATEFFP_USAGE_FOG}};
    constexpr uint32_t kFloat2 = 1, kFloat3 = 2, kFloat4 = 3;
    const bool isFixed = draw.settings->vertex.tokens.empty();
    LegacyCaseElements elements;
    const auto add = [&elements](const std::string& name, uint32_t type, StateFFPUsage usage,
                                 uint32_t usageIndex) {
        const auto number = static_cast<uint32_t>(elements.decls.size());
        elements.names[number] = name;
        elements.decls.push_back({.type = type,
                                  .usage = usage,
                                  .usageIndex = usageIndex,
                                  .offset = number * uint32_t{sizeof(VMGIFloats)}});
    };
    add("position", kFloat3, STATEFFP_USAGE_POSITION, 0);
    add("color0", kFloat4, STATEFFP_USAGE_COLOR, 0);
    for (const auto& [name, input] : draw.inputs) {
        const bool isNumbered = std::isdigit(name.back()) != 0;
        const auto usage = usages.find(name.substr(0, name.size() - isNumbered));
        if (usage != usages.end() && name != "color0") {
            add(name, isFixed && usage->second == STATEFFP_USAGE_TEXCOORD ? kFloat2 : kFloat4,
                usage->second, isNumbered ? static_cast<uint32_t>(name.back() - '0') : 0);
        }
    }
    return elements;
}

std::vector<ShaderCase> LegacyCases_Read(const std::string& directory) {
    std::vector<ShaderCase> all;
    for (const auto& file : std::filesystem::directory_iterator(
             std::string(QEV_SOURCE_DIR) + "/mks/lib/stateFFP/stateFFPBuild_test.cases/" +
             directory)) {
        std::vector<ShaderCase> cases = ShaderCases_Read(file.path());
        std::move(cases.begin(), cases.end(), std::back_inserter(all));
    }
    return all;
}
