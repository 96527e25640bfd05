// What the translation of legacy guest shaders (models 1 to 3) needs of their opcodes: a table, and
// the check that blocks are closed by what closes them.
#pragma once

#include <array>
#include <cstdint>

#include "mks/lib/vmgi/vmgiOpcodes.h"

// Bits 0 to 15 of an instruction token.
enum LegacyOpcode : uint16_t {
#define LEGACY_OPCODE(number, id, name, dst, src, block, mapping, vmgi) LEGACY_OP_##id = number,
#include "mks/lib/shaders/legacyOpcodes.inc"
#undef LEGACY_OPCODE
    LEGACY_OP_PHASE = 0xFFFD,
    LEGACY_OP_COMMENT = 0xFFFE,
    LEGACY_OP_END = 0xFFFF,
};

// What becomes of an opcode in the translation.
enum class LegacyMapping : uint8_t {
    Direct,      // the instruction `vmgi`
    Own,         // several instructions, or none: the translation knows
    Comparison,  // like Own, and bits 16 to 18 of the token are a comparison
    Constant,    // defines a constant: no instruction
};

struct LegacyOpcodeInfo {
    const char* name;  // in lower case
    LegacyOpcode opcode;
    uint8_t dstCount;  // 0 or 1
    uint8_t srcCount;  // of the oldest form; LegacyShaderReader_NextInstruction corrects it
    bool opens;        // a block
    bool closes;
    LegacyMapping mapping;
    VMGIOpcode vmgi;  // if the mapping is Direct
};

// Null for numbers without an instruction, and for those that only define constants.
const LegacyOpcodeInfo* ShaderTrans_LegacyOpcodeInfo(uint32_t opcode);

// The blocks that are open, innermost last. It starts empty.
struct ShaderTransCond {
    std::array<LegacyOpcode, 64> items{};
    uint32_t count = 0;
};

// The opcode is loop, rep, if or ifc. False, with nothing changed, if 64 blocks are open.
[[nodiscard]] bool ShaderTransCond_Push(ShaderTransCond* stack, LegacyOpcode opcode);
// Closes the innermost block, and answers whether the opcode (endloop, endrep or endif) is the one
// that closes it. False as well if none is open.
[[nodiscard]] bool ShaderTransCond_PopMatch(ShaderTransCond* stack, LegacyOpcode closingOpcode);
bool ShaderTransCond_IsEmpty(const ShaderTransCond* stack);
