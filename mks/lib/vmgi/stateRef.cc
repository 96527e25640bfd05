/*
 * Hands out slots for the state values that a generated program reads, and records which groups of
 * state those values follow. Adding a reference finds its old slot or appends a new one, and
 * merges its dependencies from the static rows into the table's mask. Constants of guest shaders
 * take no slot: they widen a register range and set the shader constants bit. The name function
 * uses the same rows, for diagnostics. A table has to be emptied before its first use, which its
 * constructor does.
 */
#include "mks/lib/vmgi/stateRef.h"

#include <algorithm>

#include "lib/panic/panic.h"

namespace {

constexpr uint32_t kMaxLiteralRegister = 256;

// Both arrays of rows are indexed by an enum's value, so their order has to be that of the enum.
// The assertions catch a missing row, but not two that are swapped.
struct Row {
    const char* name;
    uint32_t deps;
};

// By StateRefDerived. The clip planes share the last row.
constexpr Row derivedRows[] = {
    {"DERIVED_SCREEN_INV", STATEREF_DEPS_VIEWPORT},
    {"DERIVED_FOG_LINEAR", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_FOG_EXP", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_FOG_EXP2", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_FOG_COLOR", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_AMBIENT", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_MATERIAL_AMBIENT", STATEREF_DEPS_MATERIAL},
    {"DERIVED_MATERIAL_DIFFUSE", STATEREF_DEPS_MATERIAL},
    {"DERIVED_MATERIAL_SPECULAR", STATEREF_DEPS_MATERIAL},
    {"DERIVED_MATERIAL_EMISSIVE", STATEREF_DEPS_MATERIAL},
    {"DERIVED_MATERIAL_POWER", STATEREF_DEPS_MATERIAL},
    {"DERIVED_POINT_SIZE", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_POINT_SCALE", STATEREF_DEPS_RENDER_STATES | STATEREF_DEPS_VIEWPORT},
    {"DERIVED_POINT_SIZE_MINMAX", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_ALPHAREF", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_TEXTUREFACTOR", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_POINT_RENDERING", STATEREF_DEPS_RENDER_STATES},
    {"DERIVED_UCP_", STATEREF_DEPS_CLIP_PLANES},
};
static_assert(std::size(derivedRows) == DERIVED_UCP + 1);

constexpr const char* combinerNames[] = {"COMBINER_BUMPENVMAT", "COMBINER_BUMPENVL",
                                         "COMBINER_COLORKEY", "COMBINER_CONSTANT"};

// The textures' matrices share the last name.
constexpr const char* matrixNames[] = {
    "MATRIX_WORLD",   "MATRIX_WORLD1",  "MATRIX_WORLD2", "MATRIX_WORLD3", "MATRIX_WV",
    "MATRIX_VIEW",    "MATRIX_VP",      "MATRIX_WVP",    "MATRIX_NORMAL", "MATRIX_NORMAL1",
    "MATRIX_NORMAL2", "MATRIX_NORMAL3", "MATRIX_TEXTURE"};
static_assert(std::size(matrixNames) == MATRIX_TEXTURE + 1);

// A light's direction and position are in eye space, so they follow the transforms too.
constexpr Row lightRows[] = {
    {"LIGHT_EYEDIR", STATEREF_DEPS_LIGHTS | STATEREF_DEPS_TRANSFORMS},
    {"LIGHT_EYEPOS", STATEREF_DEPS_LIGHTS | STATEREF_DEPS_TRANSFORMS},
    {"LIGHT_AMBIENT", STATEREF_DEPS_LIGHTS},
    {"LIGHT_DIFFUSE", STATEREF_DEPS_LIGHTS},
    {"LIGHT_SPECULAR", STATEREF_DEPS_LIGHTS},
    {"LIGHT_ATTENUATION", STATEREF_DEPS_LIGHTS},
    {"LIGHT_SPOT_PARAMS", STATEREF_DEPS_LIGHTS},
};
static_assert(std::size(lightRows) == LIGHT_COUNT);

uint32_t Deps(const StateRef& ref) {
    switch (ref.kind) {
        case STATEREF_DERIVED:
            VERIFY(ref.id < DERIVED_COUNT);
            // Ids 17 to 22 are the six clip planes and share row 17: id 20 becomes min(20, 17).
            return derivedRows[std::min<uint32_t>(ref.id, DERIVED_UCP)].deps;
        case STATEREF_COMBINER:
            return STATEREF_DEPS_TEXTURE_STAGES;
        case STATEREF_MATRIX:
            return STATEREF_DEPS_TRANSFORMS;
        case STATEREF_LIGHT:
            VERIFY(ref.id < LIGHT_COUNT);
            return lightRows[ref.id].deps;
        default:
            // References to a guest shader's constants end up here: they belong to the
            // StateFFP_Use functions and have no slot.
            NOT_REACHED();
    }
}

}  // namespace

StateRefTable::StateRefTable() { StateFFP_InitStateRefTable(this); }

void StateFFP_InitStateRefTable(StateRefTable* table) {
    table->count = 0;
    // The minimum starts at the top and the maximum at 0, so the first float register sets both
    // ends without a special case. The entries stay as they are, since `count` says how many are
    // valid.
    table->floatMin = 255;
    table->floatMax = 0;
    table->slotMin = STATEREF_SLOTS - 1;
    table->slotMax = 0;
    table->intMin = 15;
    table->intMax = 0;
    table->boolMin = 15;
    table->boolMax = 0;
    table->deps = 0;
    table->literals.clear();
}

uint32_t StateFFP_AddStateRef(StateRefTable* table, const StateRef& ref) {
    const auto used = table->entries.begin() + table->count;
    // The comparison includes the index, so the four rows of one matrix take four slots.
    const auto found = std::find(table->entries.begin(), used, ref);
    if (found != used) {
        return static_cast<uint32_t>(found - table->entries.begin());
    }

    // Checked after the search, so a full table still finds the references it has.
    VERIFY(table->count < STATEREF_SLOTS);
    table->deps |= Deps(ref);
    const uint32_t slot = table->count++;
    table->entries[slot] = ref;
    // Slots are given out from 0 without gaps, so the range runs from 0 to the newest.
    table->slotMin = 0;
    table->slotMax = slot;
    return slot;
}

uint32_t StateFFP_UseFloatConst(StateRefTable* table, uint32_t reg) {
    // Registers 7 and then 3 turn the empty range 255 to 0 into 7 to 7 and then 3 to 7.
    table->floatMin = std::min(table->floatMin, reg);
    table->floatMax = std::max(table->floatMax, reg);
    table->deps |= STATEREF_DEPS_SHADER_CONSTANTS;
    return reg;
}

// Integers and booleans are few: they are always handed over from the first on.
uint32_t StateFFP_UseIntConst(StateRefTable* table, uint32_t reg) {
    table->intMin = 0;
    table->intMax = std::max(table->intMax, reg);
    table->deps |= STATEREF_DEPS_SHADER_CONSTANTS;
    return reg;
}

uint32_t StateFFP_UseBoolConst(StateRefTable* table, uint32_t reg) {
    table->boolMin = 0;
    table->boolMax = std::max(table->boolMax, reg);
    table->deps |= STATEREF_DEPS_SHADER_CONSTANTS;
    return reg;
}

void StateFFP_AddLiteral(StateRefTable* table, uint32_t reg, const std::array<float, 4>& value) {
    if (reg >= kMaxLiteralRegister) {
        return;
    }
    auto found = std::find_if(table->literals.begin(), table->literals.end(),
                              [reg](const StateRefLiteral& literal) { return literal.reg == reg; });
    if (found != table->literals.end()) {
        found->value = value;
    } else {
        table->literals.push_back({reg, value});
    }
}

void StateFFP_FreeStateRefLiterals(StateRefTable* table) {
    // Clearing alone keeps the memory; shrinking asks for it back. Ranges and dependencies stay.
    table->literals.clear();
    table->literals.shrink_to_fit();
}

std::string StateFFP_StateRefName(const StateRef& ref) {
    switch (ref.kind) {
        case STATEREF_DERIVED:
            if (ref.id < DERIVED_UCP) {
                return derivedRows[ref.id].name;
            }
            // The first plane is number 0, so id 19 ends in 2.
            return derivedRows[DERIVED_UCP].name + std::to_string(ref.id - DERIVED_UCP);
        case STATEREF_COMBINER:
            return ref.id < std::size(combinerNames) ? combinerNames[ref.id] : "COMBINER_?";
        case STATEREF_MATRIX:
            if (ref.id < MATRIX_TEXTURE) {
                return matrixNames[ref.id];
            }
            return matrixNames[MATRIX_TEXTURE] + std::to_string(ref.id - MATRIX_TEXTURE);
        case STATEREF_LIGHT:
            // Unlike Deps, which stops at an unknown light, a name for a diagnostic text falls
            // back to a placeholder.
            return ref.id < LIGHT_COUNT ? lightRows[ref.id].name : "LIGHT_?";
        default:
            return "CONSTANT";
    }
}
