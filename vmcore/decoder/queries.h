// Questions about an instruction that x86_Decode has decoded, and its way back into bytes. None
// needs a register's value or memory. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vmcore/decoder/decoder.h"
#include "vmcore/decoder/opcodeTable.h"

const x86_OpcodeRow& x86_GetRow(const x86_Instr& instr);
std::string_view x86_OpcodeName(const x86_Instr& instr);

x86_Mode x86_CodeSize(const x86_Instr& instr);
int x86_AddressBytes(const x86_Instr& instr);

// 16, 32 or 64 bytes.
int x86_VectorLength(const x86_Instr& instr);

// How many bytes an operand of this size has in this instruction; 0 if that isn't fixed.
int x86_SizeBytes(const x86_Instr& instr, x86_OperandSize size);

uint64_t x86_NextAddress(const x86_Instr& instr);

// Where a relative branch goes; nothing for any other instruction.
std::optional<uint64_t> x86_BranchTarget(const x86_Instr& instr);

// The same for a direct far jump or call.
struct x86_FarPointer {
    uint16_t selector;
    uint32_t offset;
};
std::optional<x86_FarPointer> x86_FarBranchTarget(const x86_Instr& instr);

// Interrupts wait until the instruction behind this one is through, or longer.
bool x86_InhibitsInterrupts(const x86_Instr& instr);

bool x86_IsRipRelative(const x86_Instr& instr);
uint64_t x86_RipRelativeAddress(const x86_Instr& instr);

// The immediate of 8 bytes, or the memory offset of any size.
uint64_t x86_WideImmediate(const x86_Instr& instr);

// The memory operand in ModRM; meaningless without one. The index may be a vector register.
struct x86_MemOperandParts {
    int base = -1;  // -1: none
    int index = -1;
    int scaleShift = 0;
};
x86_MemOperandParts x86_MemOperand(const x86_Instr& instr);

// The displacement in bytes. In an EVEX instruction, one of a single byte counts operands.
int64_t x86_ScaledDisplacement(const x86_Instr& instr);

// The segment of the memory operand: the prefix's, else SS for the stack's registers, else DS.
int x86_DefaultSegment(const x86_Instr& instr);

// Whether the operand lies in memory. That of LEA is only an address.
bool x86_IsMemoryOperand(const x86_Instr& instr, const x86_Operand& operand);

// Whether an operand in memory is accessed in one of these ways (kX86Reads, kX86Writes). What the
// instruction does on the stack doesn't count.
bool x86_AccessesMemory(const x86_Instr& instr, uint8_t access);

// The general registers that an operand, the memory operand's address, or the whole instruction
// uses. A register of which only 8 or 16 bits are written is read too, as the rest stays. XOR and
// SUB of a register with itself only write it.
x86_Registers x86_OperandRegs(const x86_Instr& instr, const x86_Operand& operand);
x86_Registers x86_AddressRegs(const x86_Instr& instr);
x86_Registers x86_InstrRegs(const x86_Instr& instr);

// What an instruction puts into a general register, if that depends on nothing but its bytes and
// its address, and has at least 32 bits.
struct x86_Constant {
    int reg;
    uint64_t value;
};
std::optional<x86_Constant> x86_ConstantLoad(const x86_Instr& instr);

// One of the candidates that the instruction doesn't access in these ways (kX86Reads, kX86Writes):
// the lowest that is among the first choices, else among the second ones, else any. -1: none is.
// Sets have a bit for each register.
int x86_PickFreeReg(const x86_Instr& instr, uint32_t candidates, uint32_t firstChoices,
                    uint32_t secondChoices, uint8_t access);

x86_FlagUse x86_GetFlagUse(const x86_Instr& instr);

// The instruction's bytes, without prefixes that mean nothing to it, and the others in one order:
// 67, 66, segment, F3 or F2, LOCK, the one that selects the instruction, REX.
std::vector<uint8_t> x86_Encode(const x86_Instr& instr);
