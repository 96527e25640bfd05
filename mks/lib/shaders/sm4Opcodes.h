// The instructions of the guest's shaders of models 4 and 5. Constant data.
#pragma once

#include <cstdint>

// SM4_OP_ADD and so on: bits 0 to 10 of an instruction's first token.
enum SM4Opcode : uint16_t {
#define SM4_OPCODE(number, name, dst, src, type, stages, since, saturates) SM4_OP_##name = number,
#include "mks/lib/shaders/sm4Opcodes.inc"
#undef SM4_OPCODE
    SM4_OPCODE_COUNT = 207,
};

// What an immediate operand of the instruction holds.
enum class SM4DataType : uint8_t { None, Float, Untyped, Signed, Double };

enum SM4Stage : uint8_t {
    SM4_STAGE_VERTEX = 1,
    SM4_STAGE_GEOMETRY = 2,
    SM4_STAGE_PIXEL = 4,
    SM4_STAGE_COMPUTE = 0x20,
    SM4_STAGE_HULL = 0x40,
    SM4_STAGE_DOMAIN = 0x80,
};

struct SM4OpcodeInfo {
    const char* name;      // in upper case
    uint8_t dstCount;      // at most 2
    uint8_t srcCount;      // at most 5
    SM4DataType dataType;  // None: it takes no immediate operands
    uint8_t stages;        // SM4Stage: where it may be used
    uint8_t since;         // the first version, such as 41 for 4.1
    bool saturates;        // may ask for its result to be clamped to 0..1
};

// Null for a number without an instruction.
const SM4OpcodeInfo* ShaderTrans_SM4OpcodeInfo(uint32_t opcode);
