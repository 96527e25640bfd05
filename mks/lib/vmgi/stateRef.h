// State references: the values of the 3D state that a program reads.
//
// A generated program doesn't hold the values of a matrix, a light or a fog colour. It names them,
// and its table gives each name a slot; the program reads the slot as a register of
// VMGI_FILE_STATE_CONST. Before a draw the values of all slots are computed anew if the state that
// they depend on has changed.
//
// The table also has the ranges of a legacy guest shader's own constants that the program reads,
// and the constants that such a vertex shader defines itself.
//
// A table belongs to one program and to the thread that builds it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "mks/main/mksMemAllocator.h"

enum StateRefKind : uint32_t {
    STATEREF_DERIVED = 0,
    STATEREF_COMBINER = 1,      // index: the texture stage
    STATEREF_MATRIX = 2,        // index: the row, 0 to 3
    STATEREF_LIGHT = 3,         // index: the ordinal of the light among those that are on
    STATEREF_VERTEX_CONST = 4,  // constants of a legacy guest shader: id is the StateRefConstFile,
    STATEREF_PIXEL_CONST = 5,   // index the register. They have no slot
};

// Groups of state that a program's values depend on. The values are those of the change flags of
// the 3D state.
enum StateRefDeps : uint32_t {
    STATEREF_DEPS_VIEWPORT = 0x1,
    STATEREF_DEPS_RENDER_STATES = 0x10,
    STATEREF_DEPS_TEXTURE_STAGES = 0x20,
    STATEREF_DEPS_MATERIAL = 0x40,
    STATEREF_DEPS_CLIP_PLANES = 0x80,
    STATEREF_DEPS_TRANSFORMS = 0x100,
    STATEREF_DEPS_LIGHTS = 0x200,
    STATEREF_DEPS_SHADER_CONSTANTS = 0x1000,
};

enum StateRefDerived : uint32_t {
    DERIVED_SCREEN_INV = 0,
    DERIVED_FOG_LINEAR = 1,
    DERIVED_FOG_EXP = 2,
    DERIVED_FOG_EXP2 = 3,
    DERIVED_FOG_COLOR = 4,
    DERIVED_AMBIENT = 5,
    DERIVED_MATERIAL_AMBIENT = 6,
    DERIVED_MATERIAL_DIFFUSE = 7,
    DERIVED_MATERIAL_SPECULAR = 8,
    DERIVED_MATERIAL_EMISSIVE = 9,
    DERIVED_MATERIAL_POWER = 10,
    DERIVED_POINT_SIZE = 11,
    DERIVED_POINT_SCALE = 12,
    DERIVED_POINT_SIZE_MINMAX = 13,
    DERIVED_ALPHAREF = 14,
    DERIVED_TEXTUREFACTOR = 15,
    DERIVED_POINT_RENDERING = 16,
    DERIVED_UCP = 17,  // and the next five: the user's clip planes
    DERIVED_COUNT = 23,
};

enum StateRefCombiner : uint32_t {
    COMBINER_BUMPENVMAT = 0,
    COMBINER_BUMPENVL = 1,
    COMBINER_COLORKEY = 2,
    COMBINER_CONSTANT = 3,
};

enum StateRefMatrix : uint32_t {
    MATRIX_WORLD = 0,
    MATRIX_WORLD1 = 1,
    MATRIX_WORLD2 = 2,
    MATRIX_WORLD3 = 3,
    MATRIX_WV = 4,
    MATRIX_VIEW = 5,
    MATRIX_VP = 6,
    MATRIX_WVP = 7,
    MATRIX_NORMAL = 8,
    MATRIX_NORMAL1 = 9,
    MATRIX_NORMAL2 = 10,
    MATRIX_NORMAL3 = 11,
    MATRIX_TEXTURE = 12,  // and the next seven: of texture stages 0 to 7
};

enum StateRefLight : uint32_t {
    LIGHT_EYEDIR = 0,
    LIGHT_EYEPOS = 1,
    LIGHT_AMBIENT = 2,
    LIGHT_DIFFUSE = 3,
    LIGHT_SPECULAR = 4,
    LIGHT_ATTENUATION = 5,
    LIGHT_SPOT_PARAMS = 6,
    LIGHT_COUNT = 7,
};

enum StateRefConstFile : uint32_t {
    STATEREF_CONST_FLOAT = 0,
    STATEREF_CONST_BOOL = 1,
    STATEREF_CONST_INT = 2,
};

struct StateRef {
    StateRefKind kind = STATEREF_DERIVED;
    uint32_t id = 0;
    uint32_t index = 0;  // 0 if the kind has none

    bool operator==(const StateRef&) const = default;
};

constexpr uint32_t STATEREF_SLOTS = 184;

// A constant that a legacy vertex shader defines for itself: it stands in for the guest's.
struct StateRefLiteral {
    uint32_t reg;
    std::array<float, 4> value;
};

// In every program; it goes with the finished program to whoever receives that.
struct StateRefTable {
    std::array<StateRef, STATEREF_SLOTS> entries;  // in the order of their slots
    uint32_t count;

    // Registers in use, from minimum to maximum. A range is empty while its minimum is above its
    // maximum.
    uint32_t floatMin, floatMax;
    uint32_t slotMin, slotMax;
    uint32_t intMin, intMax;
    uint32_t boolMin, boolMax;

    uint32_t deps;  // StateRefDeps
    std::vector<StateRefLiteral, MKSMemAllocator<StateRefLiteral, MKSMemTag::Shim3D>> literals;

    StateRefTable();  // empty
};

// Empties the table.
void StateFFP_InitStateRefTable(StateRefTable* table);

// The slot of a reference of kind 0 to 3, new or not. More than 184 different ones end the process:
// no program that we generate has as many.
uint32_t StateFFP_AddStateRef(StateRefTable* table, const StateRef& ref);

// Note that the program reads this register of a legacy guest shader's constants, and return it.
uint32_t StateFFP_UseFloatConst(StateRefTable* table, uint32_t reg);
uint32_t StateFFP_UseIntConst(StateRefTable* table, uint32_t reg);
uint32_t StateFFP_UseBoolConst(StateRefTable* table, uint32_t reg);

// A constant that the shader defines. Registers from 256 on are ignored; a register that is defined
// again keeps its last value.
void StateFFP_AddLiteral(StateRefTable* table, uint32_t reg, const std::array<float, 4>& value);
void StateFFP_FreeStateRefLiterals(StateRefTable* table);

// A reference's name in diagnostic texts, such as "MATRIX_WVP" or "DERIVED_UCP_2", without its
// index.
std::string StateFFP_StateRefName(const StateRef& ref);
