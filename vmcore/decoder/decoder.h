// The x86 instruction decoder: turns the bytes of one instruction (legacy, VEX, XOP, EVEX or
// 3DNow!, in 16-, 32- or 64-bit code) into a record of 32 bytes. It knows every instruction,
// whatever this host's processor can do, and touches nothing but the bytes it is given.
//
//   opcodes.inc      the opcode maps, as text
//   opcodeTable.h    the same as rows, with their operands
//   queries.h        questions about a decoded instruction, and the way back into bytes
//   rewrite.h        related instructions
//   disassembler.h   a line of text
//
// Everything here may be called from any thread.
//
// For debuggers and for rewriting guest code. The program itself links patchDecoder.h only: the
// software processor has a decoder of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The default operand size of the code in bytes; 8 means 64-bit mode.
enum class x86_Mode : uint8_t { Code16 = 2, Code32 = 4, Code64 = 8 };

// The numbers of faults are those of their exceptions.
enum class [[nodiscard]] x86_Status : int{
    Ok = -1,
    Truncated = -6,  // the instruction is longer than the bytes given
    Undefined = 6,   // #UD: no valid instruction
    TooLong = 13,    // #GP: longer than 15 bytes
};

constexpr size_t kX86MaxLength = 15;

// Bits of x86_Instr::flags. A prefix that means nothing to its instruction isn't kept, except that
// one selecting the instruction is in one of the kX86Mandatory bits.
constexpr uint32_t kX86AddressPrefix = 0x1;  // 67
constexpr uint32_t kX86OperandPrefix = 0x2;  // 66
constexpr uint32_t kX86Rep = 0x4;            // F3
constexpr uint32_t kX86Repne = 0x8;          // F2
constexpr uint32_t kX86Lock = 0x10;          // F0
constexpr uint32_t kX86SegmentShift =
    5;  // three bits: 0 none, else the segment register's number plus 1
constexpr uint32_t kX86SegmentMask = 0xe0;
constexpr uint32_t kX86Rex = 0x100;
constexpr uint32_t kX86RexB = 0x200;  // of a VEX, XOP or EVEX prefix too, like the next ones
constexpr uint32_t kX86RexX = 0x400;
constexpr uint32_t kX86RexR = 0x800;
constexpr uint32_t kX86EvexR = 0x1000;  // the fifth bit of ModRM.reg
constexpr uint32_t kX86RexW = 0x2000;
constexpr uint32_t kX86Vex = 0x4000;  // there is a VEX, XOP or EVEX prefix
constexpr uint32_t kX86HasModrm = 0x10000;
constexpr uint32_t kX86Addressing = 0x20000;  // ModRM names an operand, not just the instruction
constexpr uint32_t kX86HasSib = 0x40000;
constexpr uint32_t kX86Mandatory66 = 0x80000;
constexpr uint32_t kX86MandatoryF3 = 0x100000;
constexpr uint32_t kX86MandatoryF2 = 0x200000;
constexpr uint32_t kX86Address32 = 0x400000;  // clear: 64-bit in 64-bit mode, else 16-bit
constexpr uint32_t kX86Operand32 = 0x800000;  // clear: 16-bit. REX.W makes it 64-bit
constexpr uint32_t kX86Code64 = 0x1000000;
constexpr uint32_t kX86PrefixConsumed = 0x2000000;
constexpr uint32_t kX86WConsumed =
    0x80000000;  // W was set and selected the instruction, not the operand size

// x86_Instr::map. The maps of EVEX are the highest.
constexpr uint32_t kX86MapVex0F = 1;
constexpr uint32_t kX86MapVex0F38 = 2;
constexpr uint32_t kX86MapVex0F3A = 3;
constexpr uint32_t kX86MapOneByte = 32;
constexpr uint32_t kX86MapOneByte64 = 33;
constexpr uint32_t kX86Map0F = 34;
constexpr uint32_t kX86Map0F38 = 35;
constexpr uint32_t kX86Map0F3A = 36;
constexpr uint32_t kX86MapXop8 = 40;
constexpr uint32_t kX86MapXop9 = 41;
constexpr uint32_t kX86MapXopA = 42;
constexpr uint32_t kX86MapEvex0F = 43;
constexpr uint32_t kX86MapEvex0F38 = 44;
constexpr uint32_t kX86MapEvex0F3A = 45;
constexpr uint32_t kX86Map3DNow = 46;  // by the byte that follows the operands; only in the table
constexpr uint32_t kX86Maps = 47;

struct x86_Instr {
    uint64_t address;
    // An immediate of 6 or 8 bytes begins in `displacement`; its last 4 bytes are in `immediate`.
    int32_t displacement;
    int32_t immediate;  // sign-extended, except that of ENTER
    uint32_t flags;
    uint32_t immediateSize : 4;
    uint32_t column : 2;        // the selecting prefix: 0 none, 1 66, 2 F3, 3 F2
    uint32_t vectorLength : 2;  // 16 bytes shifted left by this; the rounding if broadcast is set
                                // and both operands are registers
    uint32_t vvvv : 5;          // a register's number
    uint32_t opmask : 3;
    uint32_t broadcast : 1;
    uint32_t zeroing : 1;
    uint32_t : 4;
    uint32_t map : 6;
    uint32_t displacementSize : 4;
    uint16_t entry;     // row of x86_OpcodeTable
    uint16_t opcodeId;  // number of the mnemonic
    uint8_t opcode;
    uint8_t modrm;
    uint8_t sib;
    uint8_t length;

    int Mod() const { return modrm >> 6; }
    int Reg() const { return modrm >> 3 & 7; }
    int Rm() const { return modrm & 7; }
    bool IsRegisterForm() const { return Mod() == 3; }
    bool IsEvex() const { return map >= kX86MapEvex0F; }
};
static_assert(sizeof(x86_Instr) == 32);

// Decodes the instruction at the start of `bytes`, which lies at `address`. Reads no more than 15
// bytes. After a failure the record says nothing.
x86_Status x86_Decode(x86_Mode mode, uint64_t address, std::span<const uint8_t> bytes,
                      x86_Instr* instr);
