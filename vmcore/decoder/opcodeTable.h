// The opcode maps as rows, made from opcodes.inc when the first instruction is decoded.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "vmcore/decoder/decoder.h"

enum class x86_OperandKind : uint8_t {
    None,
    General,    // general register in ModRM.reg
    GeneralRm,  // general register or memory in ModRM.rm
    GeneralVvvv,
    GeneralOpcode,  // in the low three bits of the opcode
    Control,
    Debug,
    Segment,
    Mmx,
    MmxRm,
    Vector,
    VectorRm,
    VectorVvvv,
    VectorImmediate,  // in the high four bits of the last immediate byte
    Mask,
    MaskRm,
    MaskVvvv,
    X87,  // x87 register in ModRM.rm
    Memory,
    VectorMemory,  // memory whose index is a vector register
    MemoryOffset,
    StringSource,
    StringDestination,
    TranslateTable,  // [rBX + AL]
    Immediate,
    Relative,
    FarPointer,
    Accumulator,
    FixedByte,  // the register in x86_Operand::number
    FixedWord,
    FixedSegment,
    FixedX87,
    Stack,    // implied: the instruction pushes or pops, and has the stack's operand size
    Implied,  // nothing but that the instruction's effect depends on the operand size
};

enum class x86_OperandSize : uint8_t {
    None,
    Byte,
    Word,
    Dword,
    Qword,
    Operand,      // 2, 4 or 8
    OperandMax4,  // 2 or 4
    Dword64,      // 4, or 8 with REX.W
    Mode,         // 4, or 8 in 64-bit mode
    Stack,        // 2 or 4; 2 or 8 in 64-bit mode
    FarPointer,   // a selector and an offset of the operand size
    Pair,         // 8, or 16 with REX.W
    Vector,       // the vector length, or an element that is broadcast
    VectorHalf,
    VectorQuarter,
    VectorEighth,
};

// General registers, a bit for each in the order of their numbers.
struct x86_Registers {
    uint32_t read = 0;
    uint32_t written = 0;

    bool operator==(const x86_Registers&) const = default;
    x86_Registers& operator|=(const x86_Registers& other) {
        read |= other.read;
        written |= other.written;
        return *this;
    }
};

// What an instruction does with the arithmetic flags.
struct x86_FlagUse {
    bool reads = false;
    bool writes = false;     // some of them, or only sometimes
    bool writesAll = false;  // whatever they were
};

// What a mnemonic does besides its operands.
struct x86_Effects {
    x86_Registers implied;
    x86_FlagUse flags;
};

enum : uint8_t { kX86Reads = 1, kX86Writes = 2 };

struct x86_Operand {
    x86_OperandKind kind;
    x86_OperandSize size;
    uint8_t access;
    uint8_t number;
};

struct x86_OpcodeRow {
    enum class Form : uint8_t { Any, Register, Memory };

    uint8_t map = 0;
    uint8_t opcode = 0;
    uint8_t column = 0;  // as in x86_Instr
    int8_t reg = -1;     // ModRM.reg that selects the row, or -1
    int16_t modrm = -1;  // the whole ModRM byte that selects it, or -1
    int8_t w = -1;       // W that selects it, or -1
    int8_t l = -1;       // 0: only the shortest vectors, else the least vectorLength; -1: any
    Form form = Form::Any;
    bool no64 = false;
    bool only64 = false;
    bool lockable = false;
    bool withoutRexB = false;
    bool withoutPrefix = false;  // invalid with 66, F2 or F3
    uint16_t opcodeId = 0;
    std::array<x86_Operand, 4> operands{};

    bool Has(x86_OperandKind kind) const;
    bool HasModrm() const;
    bool DependsOnOperandSize() const;  // a 66 prefix means something
    bool DependsOnW() const;            // W means an operand size
};

struct x86_OpcodeTable {
    std::vector<x86_OpcodeRow> rows;
    std::vector<std::string> names;    // by opcode id; the first is the invalid one
    std::vector<x86_Effects> effects;  // by opcode id

    // The rows of an opcode, in the order of preference.
    struct Place {
        uint16_t first;
        uint16_t count;
        bool hasModrm;
    };
    std::array<std::array<Place, 256>, kX86Maps> places{};
};

const x86_OpcodeTable& x86_GetOpcodeTable();

// The opcode ids that the decoder and its queries know; the table gives the others.
enum : uint16_t {
    kX86MOVCR = 18,
    kX86CALL = 52,
    kX86RSM = 27,
    kX86STI = 32,
    kX86JA = 69,
    kX86JCXZ = 72,
    kX86JMP = 86,
    kX86LEA = 92,
    kX86MOV = 101,
    kX86MOVRS = 103,
    kX86NOP = 109,
    kX86OR = 111,
    kX86AND = 42,
    kX86RET = 119,
    kX86SUB = 148,
    kX86TEST = 149,
    kX86XOR = 156,
    kX86VMLAUNCH = 517,
    kX86VMRESUME = 521,
    kX86VMRUN = 533,
};
