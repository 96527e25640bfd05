// The instructions of the intermediate program (vmgiTokens.h): numbers, names and operand counts.
//
// Constant data: any thread may read it.
#pragma once

#include <cstdint>

// VMGI_OP_MOV and so on.
enum VMGIOpcode : uint8_t {
#define VMGI_OPCODE(number, name, dst, src, type, flags) VMGI_OP_##name = number,
#include "mks/lib/vmgi/vmgiOpcodes.inc"
#undef VMGI_OPCODE
    VMGI_OPCODE_COUNT = 179,
};

// How an instruction reads its sources. Registers hold bits: the instruction gives them a type.
enum class VMGISourceType : uint8_t {
    None,       // the instruction was given no class
    Untyped,    // it has no sources that it reads as values
    Bits,       // copied as they are
    Condition,  // the source of IF
    Signed,
    Unsigned,
    Float,
};

struct VMGIOpcodeInfo {
    const char* name;
    VMGIOpcode opcode;
    uint8_t dstCount;  // at most 2
    uint8_t srcCount;  // at most 5
    bool texture;      // a texture instruction of the old kind, whose target is in its extra token
    bool branch;       // it takes part in jumps
    uint8_t closes;    // block levels that it closes before it
    uint8_t opens;     // block levels that it opens after it
    VMGISourceType sourceType;
};

// Null for a number without an instruction.
const VMGIOpcodeInfo* VMGIOpcode_GetInfo(uint32_t opcode);

// Ends the process for an instruction without a class: VMGISourceType::None is never returned.
VMGISourceType VMGIOpcode_SourceType(VMGIOpcode opcode);

// Whether the instruction works on doubles, each in two components.
bool VMGIOpcode_IsDouble(VMGIOpcode opcode);
