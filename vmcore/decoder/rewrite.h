// Turning a decoded instruction into a related one. Each call leaves the instruction as it was and
// returns nothing if there is no such instruction. What it returns is as if it had been decoded at
// the same address. Any thread.
#pragma once

#include <cstdint>
#include <optional>

#include "vmcore/decoder/decoder.h"
#include "vmcore/decoder/queries.h"

// The same with another address for its memory operand, in the fewest bytes. In 64-bit mode an
// address without registers is absolute, not relative to the instruction. Not for 16-bit addresses.
std::optional<x86_Instr> x86_WithMemOperand(const x86_Instr& instr,
                                            const x86_MemOperandParts& parts, int32_t displacement);

// The same with another displacement from the same registers.
std::optional<x86_Instr> x86_WithDisplacement(const x86_Instr& instr, int32_t displacement);

// The other encoding of an instruction on two registers, with ModRM.reg and ModRM.rm exchanged.
std::optional<x86_Instr> x86_WithRegRmSwapped(const x86_Instr& instr);

// A move between `reg` and the instruction's memory operand, of 4 or 8 bytes, or of 2 in a load,
// which then clears the rest of the register.
enum class x86_MoveDirection { Load, Store };
std::optional<x86_Instr> x86_MakeMove(const x86_Instr& instr, x86_MoveDirection direction, int reg,
                                      int bytes);

// What 64-bit mode has for an instruction of 32-bit code. Its address stays 32 bits wide.
std::optional<x86_Instr> x86_To64BitForm(const x86_Instr& instr);
