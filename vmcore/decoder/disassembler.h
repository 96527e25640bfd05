// Decoded instructions as text, with the destination first.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "vmcore/decoder/decoder.h"

// A line without its end: `label` (if there is one), the address (after the code segment's
// `selector`, except in 64-bit mode), the bytes, the prefixes, the mnemonic with its operands, and
// behind a semicolon where a branch goes or a RIP-relative operand lies. "XX" among the bytes is a
// prefix that means nothing to the instruction. Any thread.
//
//   0x401000 | 488d051c000000       <REXW> LEA   %rax,0x1c(%rip) ;0x401023
std::string x86_Disassemble(const x86_Instr& instr, std::string_view label = {},
                            uint16_t selector = 0);
