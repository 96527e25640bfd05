/*
 * Turns shader test cases into what a guest would hand over: the state of a legacy context with
 * its shaders, and the elements of its vertices. LegacyCases_Read collects the cases of a
 * directory, LegacyCases_MakeGuest builds the state for one group of settings, and
 * LegacyCases_MakeElements lays out the vertices of a draw. Settings are rows of words whose first
 * word picks the setter. They are applied in order over defaults set beforehand, so a later row
 * wins over an earlier one. Unknown names of states, stage settings and transforms are reported as
 * failures of the running test without ending it.
 */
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

// ADD_FAILURE marks the test as failed but lets it go on, so callers get 0 for an unknown name and
// need no check of their own.
uint32_t Named(const std::map<std::string, uint32_t>& names, const std::string& name) {
    const auto found = names.find(name);
    if (found == names.end()) {
        ADD_FAILURE() << "unknown: " << name;
        return 0;
    }
    return found->second;
}

// Float states are stored as the bits of the float in a 32-bit word: "1" becomes 0x3F800000, not
// 1.
uint32_t Bits(const std::string& word) { return std::bit_cast<uint32_t>(std::stof(word)); }
// Base 0 lets the prefix choose: "0x10" is 16, "10" is 10, and "010" is octal and gives 8.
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
    // The words from the fourth on are combined with a bitwise or, so the modifiers may stand in
    // any order: "texture complement" gives SVGA3D_TA_TEXTURE | 0x20. An unknown word adds 0 and a
    // failure.
    uint32_t value = 0;
    for (size_t i = 3; i < row.size(); i++) {
        value |= Named(names, row[i]);
    }
    return value;
}

// Applies a row of the form "stage", number, name, value and further words. The caller has already
// used the number to pick the stage, so only the words from the third on are read here.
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
    // These names take an argument with modifiers, those of the next table a float. The maps give
    // the index of the state within the stage, not a value.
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
    // The optional word after a coordinate index. Without it the generator is set to 0, so a row
    // that gives only an index also ends an earlier generation.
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
        // Only the last character counts, so a word that ends in the digit works as well as the
        // digit alone. The count becomes a mask with that many low bits: 2 gives 0b11 and 0 gives
        // none. Any further word in the row adds the bit 0x8000.
        const uint32_t count = static_cast<uint32_t>(row[3].back() - '0');
        (*stage)[SVGA3D_TS_TRANSFORM_FLAGS] = ((1u << count) - 1) | (row.size() > 4 ? 0x8000u : 0);
    } else if (name == "colorkey") {
        (*stage)[SVGA3D_TS_COLOR_KEY_ENABLE] = 1;
        (*stage)[SVGA3D_TS_COLOR_KEY] = Integer(row[3]);
    } else {
        // The row is dropped and the stage stays as it was.
        ADD_FAILURE() << "unknown: " << name;
    }
}

// States whose values are numbers or these words.
void SetRenderState(const ShaderCaseRow& row, SVGALegacyContextState* state) {
    // Values of these states are parsed as floats and stored by their bits; those of the next
    // table are integers or words.
    static const std::map<std::string, SVGA3dRenderState> floats = {
        {"fogdensity", SVGA3D_RS_FOG_DENSITY},
        {"fogstart", SVGA3D_RS_FOG_START},
        {"fogend", SVGA3D_RS_FOG_END},
        {"pointsize", SVGA3D_RS_POINT_SIZE},
        {"pointsize_max", SVGA3D_RS_POINT_SIZE_MAX},
        {"pointscale_a", SVGA3D_RS_POINT_SCALE_A},
        {"pointscale_b", SVGA3D_RS_POINT_SCALE_B},
        {"pointscale_c", SVGA3D_RS_POINT_SCALE_C},
        {"depthbias", SVGA3D_RS_DEPTH_BIAS},
        {"slopescaledepthbias", SVGA3D_RS_SLOPE_SCALE_DEPTH_BIAS}};
    static const std::map<std::string, SVGA3dRenderState> states = {
        {"lighting", SVGA3D_RS_LIGHTING_ENABLE},
        {"ambient", SVGA3D_RS_AMBIENT_COLOR},
        {"alphatestenable", SVGA3D_RS_ALPHA_TEST_ENABLE},
        {"alphafunc", SVGA3D_RS_ALPHA_FUNC},
        {"fogenable", SVGA3D_RS_FOG_ENABLE},
        {"fogcolor", SVGA3D_RS_FOG_COLOR},
        {"localviewer", SVGA3D_RS_LOCAL_VIEWER},
        {"normalizenormals", SVGA3D_RS_NORMALIZE_NORMALS},
        {"specularenable", SVGA3D_RS_SPECULAR_ENABLE},
        {"texturefactor", SVGA3D_RS_TEXTURE_FACTOR},
        {"vertexblend", SVGA3D_RS_VERTEX_BLEND},
        {"pointspriteenable", SVGA3D_RS_POINT_SPRITE_ENABLE},
        {"pointscaleenable", SVGA3D_RS_POINT_SCALE_ENABLE},
        {"wrap0", SVGA3D_RS_WRAP_0},
        {"diffusematerialsource", SVGA3D_RS_DIFFUSE_MATERIAL_SOURCE},
        {"specularmaterialsource", SVGA3D_RS_SPECULAR_MATERIAL_SOURCE},
        {"ambientmaterialsource", SVGA3D_RS_AMBIENT_MATERIAL_SOURCE},
        {"emissivematerialsource", SVGA3D_RS_EMISSIVE_MATERIAL_SOURCE},
        {"zenable", SVGA3D_RS_Z_ENABLE},
        {"zwriteenable", SVGA3D_RS_Z_WRITE_ENABLE},
        {"zfunc", SVGA3D_RS_Z_FUNC},
        {"colorwriteenable", SVGA3D_RS_COLOR_WRITE_ENABLE},
        {"alphablendenable", SVGA3D_RS_BLEND_ENABLE},
        {"srcblend", SVGA3D_RS_SRC_BLEND},
        {"destblend", SVGA3D_RS_DST_BLEND},
        {"blendop", SVGA3D_RS_BLEND_EQUATION},
        {"scissortestenable", SVGA3D_RS_SCISSOR_ENABLE},
        {"stencilenable", SVGA3D_RS_STENCIL_ENABLE},
        {"stencilref", SVGA3D_RS_STENCIL_REF},
        {"stencilfunc", SVGA3D_RS_STENCIL_FUNC},
        {"stencilpass", SVGA3D_RS_STENCIL_PASS},
        {"stencilzfail", SVGA3D_RS_STENCIL_Z_FAIL},
        {"twosidedstencilmode", SVGA3D_RS_TWO_SIDED_STENCIL_ENABLE},
        {"ccw_stencilfunc", SVGA3D_RS_CCW_STENCIL_FUNC},
        {"ccw_stencilzfail", SVGA3D_RS_CCW_STENCIL_Z_FAIL}};
    // One table serves all integer states, so a word isn't checked against the state it is given
    // for. Each word can therefore have only one value here, even if several kinds of state were
    // to use it.
    static const std::map<std::string, uint32_t> words = {
        {"material", 0},
        {"color0", 1},
        {"color1", 2},
        {"never", SVGA3D_CMP_NEVER},
        {"less", SVGA3D_CMP_LESS},
        {"equal", SVGA3D_CMP_EQUAL},
        {"lessequal", SVGA3D_CMP_LESS_EQUAL},
        {"greater", SVGA3D_CMP_GREATER},
        {"notequal", SVGA3D_CMP_NOT_EQUAL},
        {"greaterequal", SVGA3D_CMP_GREATER_EQUAL},
        {"always", SVGA3D_CMP_ALWAYS},
        {"keep", SVGA3D_STENCILOP_KEEP},
        {"replace", SVGA3D_STENCILOP_REPLACE},
        {"incr", SVGA3D_STENCILOP_INCR},
        {"decr", SVGA3D_STENCILOP_DECR},
        {"one", SVGA3D_BLENDOP_ONE},
        {"srcalpha", SVGA3D_BLENDOP_SRCALPHA},
        {"invsrcalpha", SVGA3D_BLENDOP_INVSRCALPHA},
        {"revsubtract", SVGA3D_BLENDEQ_REVSUBTRACT}};
    static const std::map<std::string, uint32_t> fogFunctions = {
        {"exp", 1}, {"exp2", 2}, {"linear", 3}};
    const std::string& name = row[1];
    const std::string& value = row[2];
    auto& rs = state->renderStates;
    if (states.contains(name)) {
        // A word is looked up first, and anything else has to be a number, as std::stoul throws on
        // text without one.
        rs[states.at(name)] = words.contains(value) ? words.at(value) : Integer(value);
    } else if (floats.contains(name)) {
        rs[floats.at(name)] = Bits(value);
    } else if (name == "fogtablemode" || name == "fogvertexmode") {
        // One state holds the function in its low bits, the choice between table and vertex from
        // bit 16 on, and a 1 at bit 24. "fogvertexmode exp2" gives 0x01010002 and "fogtablemode
        // linear" 0x01020003. Both names write the same state, so the later row replaces the
        // earlier one.
        rs[SVGA3D_RS_FOG_MODE] =
            Named(fogFunctions, value) | (name == "fogtablemode" ? 2u : 1u) << 16 | 1u << 24;
    } else if (name == "alpharef") {
        // Cases give the reference from 0 to 255, the state holds it from 0 to 1. 128 becomes
        // about 0.502, which DERIVED_ALPHAREF rounds back to 128.
        rs[SVGA3D_RS_ALPHA_REF] = std::bit_cast<uint32_t>(std::stof(value) / 255);
    } else if (name == "srgbwriteenable") {
        // The state holds a gamma as a float rather than a switch. The row's value isn't read: its
        // presence sets 2.2.
        rs[SVGA3D_RS_OUTPUT_GAMMA] = std::bit_cast<uint32_t>(2.2f);
    } else if (name == "cullmode") {  // the winding of what goes
        // Cases name the winding to remove, while the state names a face and the winding of the
        // front. So the back face is culled and the front gets the opposite winding: "cw" makes
        // counterclockwise triangles the front ones. Any value but "none" and "cw" is treated as
        // counterclockwise.
        rs[SVGA3D_RS_CULL_MODE] = value == "none" ? SVGA3D_FACE_NONE : SVGA3D_FACE_BACK;
        rs[SVGA3D_RS_FRONT_WINDING] =
            value == "cw" ? SVGA3D_FRONTWINDING_CCW : SVGA3D_FRONTWINDING_CW;
    } else {
        ADD_FAILURE() << "unknown: " << name;
    }
}

// Reads count numbers from the word at first on and leaves the rest of the vector at 0. A row that
// is too short makes at() throw instead of reading past its end.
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
    // The name is followed by sixteen numbers, row after row: matrix row 0 takes words 2 to 5 and
    // row 3 words 14 to 17. An unknown name is reported for each of the four rows, and the numbers
    // then land in transform 0.
    for (size_t i = 0; i < 4; i++) {
        state->transforms[Named(names, row[1])][i] = Vector(row, 2 + 4 * i);
    }
}

void SetMaterial(const ShaderCaseRow& row, Svga3dMaterial* material) {
    *material = {};
    // Each colour takes five words, its name and four numbers. "power" has a single number and
    // ends the reading, so it has to come last: in "material diffuse 1 0 0 1 power 8" the second
    // step lands on word 6, the power. Other names than the three tested below set the emissive
    // colour.
    for (size_t i = 1; i < row.size(); i += 5) {
        const std::string& name = row[i];
        if (name == "power") {
            material->shininess = std::stof(row[i + 1]);
            return;
        }
        (name == "diffuse"    ? material->diffuse
         : name == "ambient"  ? material->ambient
         : name == "specular" ? material->specular
                              : material->emissive) = Vector(row, i + 1);
    }
}

// Reads a row of the form "light", number, type, then names with their numbers. A light is enabled
// by having a row.
void SetLight(const ShaderCaseRow& row, Svga3dLight* light) {
    static const std::map<std::string, uint32_t> types = {
        {"point", SVGA3D_LIGHTTYPE_POINT},
        {"spot", SVGA3D_LIGHTTYPE_SPOT2},
        {"directional", SVGA3D_LIGHTTYPE_DIRECTIONAL}};
    light->enabled = 1;
    // The initializer sets the other members to zero, so a range, an attenuation or an angle that
    // the row doesn't give is 0, and a second row for the same light starts afresh.
    light->data = {.type = Named(types, row[2])};
    // The step differs by name, so i moves past the name here and past its numbers in the
    // branches: four for a colour, three for a vector or the attenuation, one for the rest. A
    // branch that moved by a wrong count would read a number as the next name.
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

// Without tokens the shader stays as it was initialized, which leaves that part of the pipeline
// fixed. Otherwise its size is in bytes, 40 for ten tokens, and it gets the address of the case's
// own tokens, so the case has to outlive the guest.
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
    // Has to come first, as it sets up the whole state. What follows are the defaults of the
    // cases, which differ from it where a row would otherwise be needed in each case.
    SVGA3dState_InitLegacy(&state);
    state.renderStates[SVGA3D_RS_LIGHTING_ENABLE] = 0;
    state.renderStates[SVGA3D_RS_Z_ENABLE] = 0;
    state.renderStates[SVGA3D_RS_CULL_MODE] = SVGA3D_FACE_NONE;
    Svga3dTextureStage& first = state.textureStages[0];
    // Stage 0 passes the diffuse colour through unless the case says otherwise, so a case without
    // stage rows shows its vertex colours.
    first[SVGA3D_TS_COLOR_OP] = first[SVGA3D_TS_ALPHA_OP] = SVGA3D_TC_SELECTARG1;
    first[SVGA3D_TS_COLOR_ARG_1] = first[SVGA3D_TS_ALPHA_ARG_1] = SVGA3D_TA_DIFFUSE;
    // The second arguments are set for the whole array, which also holds the stages of the vertex
    // shader.
    for (Svga3dTextureStage& stage : state.textureStages) {
        stage[SVGA3D_TS_COLOR_ARG_2] = stage[SVGA3D_TS_ALPHA_ARG_2] = SVGA3D_TA_PREVIOUS;
    }
    state.viewport = {0, 0, test.width, test.height};
    // The callback makes or finds the texture and returns what the stage binds. Units of the pixel
    // shader are used unchanged, those of the vertex shader are moved up by kVertexStages, both in
    // the state and in the call.
    for (const auto& [unit, image] : settings.pixel.state.textures) {
        state.textureStages[unit][SVGA3D_TS_BOUND_TEXTURE] = texture(unit, image);
    }
    for (const auto& [unit, image] : settings.vertex.state.textures) {
        state.textureStages[kVertexStages + unit][SVGA3D_TS_BOUND_TEXTURE] =
            texture(kVertexStages + unit, image);
    }
    // Rows with a first word that isn't tested below are passed over without a failure.
    for (const ShaderCaseRow& row : settings.others) {
        if (row[0] == "state") {
            SetRenderState(row, &state);
        } else if (row[0] == "stage" && row[2] == "constant") {
            // The context has no state for a stage's constant, so it is kept beside the state for
            // the caller. This test has to stand before the general one for "stage", since
            // SetStage would report "constant" as unknown.
            guest.stageConstants[Integer(row[1])] = StateFFP_UnpackColor(Integer(row[3]));
        } else if (row[0] == "stage") {
            SetStage(row, &state.textureStages[Integer(row[1])]);
        } else if (row[0] == "matrix") {
            SetMatrix(row, &state);
        } else if (row[0] == "material") {
            SetMaterial(row, &state.material);
        } else if (row[0] == "light") {
            SetLight(row, &state.lights[Integer(row[1])]);
        } else if (row[0] == "scissor") {
            // Cases give the left, top, right and bottom edges, the state wants a size: 10 20 110
            // 70 becomes 100 by 50 at (10, 20).
            const uint32_t left = Integer(row[1]), top = Integer(row[2]);
            state.scissorRect = {left, top, Integer(row[3]) - left, Integer(row[4]) - top};
        }
    }
    // The ids only have to differ between the two shaders of a guest; they are the same for each
    // case.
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
    // Without vertex shader tokens the fixed pipeline processes the vertices.
    const bool isFixed = draw.settings->vertex.tokens.empty();
    LegacyCaseElements elements;
    const auto add = [&elements](const std::string& name, uint32_t type, StateFFPUsage usage,
                                 uint32_t usageIndex) {
        // An element's number is its place in the list, taken before it is appended. Each element
        // gets a slot of sizeof(VMGIFloats) whatever its type, so the third starts at twice that
        // size. The names let the caller find the input that belongs to a number.
        const auto number = static_cast<uint32_t>(elements.decls.size());
        elements.names[number] = name;
        elements.decls.push_back({.type = type,
                                  .usage = usage,
                                  .usageIndex = usageIndex,
                                  .offset = number * uint32_t{sizeof(VMGIFloats)}});
    };
    // These two are declared for each draw, whether or not its inputs name them, and so have the
    // numbers 0 and 1.
    add("position", kFloat3, STATEFFP_USAGE_POSITION, 0);
    add("color0", kFloat4, STATEFFP_USAGE_COLOR, 0);
    for (const auto& [name, input] : draw.inputs) {
        // Only one digit is split off, by subtracting the bool from the length: "texcoord1"
        // becomes "texcoord" with index 1, and "normal" stays whole with index 0.
        const bool isNumbered = std::isdigit(name.back()) != 0;
        const auto usage = usages.find(name.substr(0, name.size() - isNumbered));
        // Names without a usage, such as a position, are passed over. color0 is left out because
        // it has been added above, and a second declaration would shift the later numbers.
        if (usage != usages.end() && name != "color0") {
            add(name, isFixed && usage->second == STATEFFP_USAGE_TEXCOORD ? kFloat2 : kFloat4,
                usage->second, isNumbered ? static_cast<uint32_t>(name.back() - '0') : 0);
        }
    }
    return elements;
}

std::vector<ShaderCase> LegacyCases_Read(const std::string& directory) {
    std::vector<ShaderCase> all;
    // Reads the directory itself, not those inside it, and throws if it doesn't exist. The order
    // of the files isn't specified, so callers can't rely on the order of cases from different
    // files.
    for (const auto& file : std::filesystem::directory_iterator(
             std::string(QEV_SOURCE_DIR) + "/mks/renderers/shim/stateFFPBuild_test.cases/" +
             directory)) {
        std::vector<ShaderCase> cases = ShaderCases_Read(file.path());
        // The cases are moved, not copied; the local vector ends with this step of the loop.
        std::move(cases.begin(), cases.end(), std::back_inserter(all));
    }
    return all;
}
