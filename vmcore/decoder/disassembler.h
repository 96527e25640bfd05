// Decoded instructions as text, with the destination first.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vmcore/decoder/decoder.h"

// A line without its end: `label` (if there is one), the address (after the code segment's
// `selector`, except in 64-bit mode), the bytes, the prefixes, the mnemonic with its operands, and
// behind a semicolon where a branch goes or a RIP-relative operand lies. "XX" among the bytes is a
// prefix that means nothing to the instruction. Any thread.
//
//   0x401000 | 488d051c000000       <REXW> LEA   %rax,0x1c(%rip) ;0x401023
std::string x86_Disassemble(const x86_Instr& instr, std::string_view label = {},
                            uint16_t selector = 0);

// Names of places in the code. The first one that holds an address counts.
struct x86_Label {
    std::string name;
    uint64_t start;
    uint64_t size;
};
using x86_Labels = std::vector<x86_Label>;
void x86_LabelAdd(x86_Labels* labels, std::string_view name, uint64_t address, uint64_t size = 1);
std::string_view x86_LabelFind(const x86_Labels& labels, uint64_t address);  // empty: there is none

// Hands `print` the line of each instruction. A byte that begins none has a line of its own, and so
// have those of an instruction that goes beyond the end.
struct x86_Code {
    std::span<const uint8_t> bytes;
    uint64_t address;
    x86_Mode mode = x86_Mode::Code64;
    uint16_t selector = 0;
};
void x86_DisassembleRange(const x86_Code& code, const x86_Labels& labels,
                          const std::function<void(const std::string& line)>& print);
void DisassemblePrintToLog(const std::string& line);  // a `print` for the machine's log
