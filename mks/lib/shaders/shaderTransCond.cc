/*
 * Looks up what becomes of a guest opcode, and checks that blocks nest. The table is built at
 * compile time from the opcode list, with an opcode's number as its index. The stack holds the
 * opcodes that opened blocks, so each closing opcode is held against the latest of them, and a
 * shader is complete only once the stack is empty.
 */
#include "mks/lib/shaders/shaderTransCond.h"

#include "lib/panic/panic.h"

namespace {

enum class Block { None, Opens, Closes, Both };

constexpr uint32_t kOpcodes = 97;

// By number. Those without an instruction have no name.
constexpr std::array<LegacyOpcodeInfo, kOpcodes> BuildTable() {
    // Entries start out zeroed, so a number that the list leaves out keeps a null name, by which
    // the lookup knows it.
    std::array<LegacyOpcodeInfo, kOpcodes> table{};
#define LEGACY_OPCODE(number, id, name, dst, src, block, mapping, vmgi)            \
    table[number] = {name,                                                         \
                     LEGACY_OP_##id,                                               \
                     dst,                                                          \
                     src,                                                          \
                     Block::block == Block::Opens || Block::block == Block::Both,  \
                     Block::block == Block::Closes || Block::block == Block::Both, \
                     LegacyMapping::mapping,                                       \
                     VMGI_OP_##vmgi};
#include "mks/lib/shaders/legacyOpcodes.inc"
#undef LEGACY_OPCODE
    return table;
}
constexpr std::array<LegacyOpcodeInfo, kOpcodes> opcodes = BuildTable();

}  // namespace

const LegacyOpcodeInfo* ShaderTrans_LegacyOpcodeInfo(uint32_t opcode) {
    // The range test comes first, since numbers such as 0xFFFF for the end lie far outside the
    // table.
    if (opcode >= kOpcodes || opcodes[opcode].name == nullptr ||
        opcodes[opcode].mapping == LegacyMapping::Constant) {
        return nullptr;
    }
    return &opcodes[opcode];
}

bool ShaderTransCond_Push(ShaderTransCond* stack, LegacyOpcode opcode) {
    if (stack->count == stack->items.size()) {
        return false;
    }
    stack->items[stack->count++] = opcode;
    return true;
}

bool ShaderTransCond_PopMatch(ShaderTransCond* stack, LegacyOpcode closingOpcode) {
    if (stack->count == 0) {
        return false;
    }
    // The entry is gone even if the closing opcode doesn't match, so after false the stack is no
    // longer that of the shader.
    switch (stack->items[--stack->count]) {
        case LEGACY_OP_LOOP:
            return closingOpcode == LEGACY_OP_ENDLOOP;
        case LEGACY_OP_REP:
            return closingOpcode == LEGACY_OP_ENDREP;
        case LEGACY_OP_IF:
        case LEGACY_OP_IFC:
            return closingOpcode == LEGACY_OP_ENDIF;
        default:
            NOT_REACHED();
    }
}

bool ShaderTransCond_IsEmpty(const ShaderTransCond* stack) { return stack->count == 0; }
