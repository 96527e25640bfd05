// For tests: random instructions by the software processor's table.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <random>
#include <string>

#include "vmmon/soft/instructions/instructions.h"

namespace randomCode {

// `trait` may combine several bits, and the row must then have all of them.
inline bool Has(const soft::Row& row, uint32_t trait) { return (row.traits & trait) == trait; }
inline bool IsIn(uint32_t value, std::initializer_list<uint32_t> values) {
    return std::ranges::find(values, value) != values.end();
}
inline bool IsX87(const soft::Row& row) { return row.opcode >= 0xD8 && row.opcode <= 0xDF; }
// Clearing bit 0 lets one value stand for both operand sizes: 0xA5 is found as 0xA4.
inline bool IsString(const soft::Row& row) {
    return IsIn(row.opcode & ~1u, {0xA4, 0xA6, 0xAA, 0xAC, 0xAE});
}

// The bytes between the prefixes and the last one of the opcode.
inline std::string Escapes(const soft::Row& row) {
    // What remains above the last opcode byte is at most two bytes, the higher one first: 0x0F3810
    // gives 0F 38, 0x0FAF gives 0F, and 0x90 gives nothing.
    const uint32_t escapes = soft::WithoutPrefix(row.opcode) >> 8;
    std::string bytes(escapes > 0xFF, static_cast<char>(escapes >> 8));
    return bytes.append(escapes != 0, static_cast<char>(escapes));
}

inline std::string Hex(const void* data, size_t bytes) {
    std::string text;
    for (size_t i = 0; i < bytes; i++) {
        char digits[4];
        snprintf(digits, sizeof digits, "%02x ", static_cast<const uint8_t*>(data)[i]);
        text += digits;
    }
    return text;
}

class Dice {
  public:
    explicit Dice(uint64_t seed = 1) : engine_(seed) {}

    uint64_t Any() { return engine_(); }
    // `count` must not be 0, since it is the divisor.
    unsigned Below(size_t count) { return static_cast<unsigned>(Any() % count); }
    bool OneIn(unsigned count) { return Below(count) == 0; }
    template <typename T>
    T OneOf(std::initializer_list<T> values) {
        return values.begin()[Below(values.size())];
    }

    // An instruction of the row. Its operands are the bytes that happen to follow.
    std::string Encode(const soft::Row& row, unsigned codeBytes) {
        std::string code;
        const auto add = [&](uint64_t byte) { code += static_cast<char>(byte); };
        // The vendors disagree on near jumps and MOVSXD of 16 bits in 64-bit mode.
        if ((!Has(row, soft::kVector) || Has(row, soft::kSized)) &&
            !(codeBytes == 8 && (Has(row, soft::kNear) || row.opcode == 0x63)) && OneIn(4)) {
            add(0x66);
        }
        if (OneIn(8)) {
            add(OneOf({0x67, 0x67, 0x26, 0x3E, 0xF0}));
        }
        if (IsString(row) && !OneIn(4)) {
            add(OneOf({0xF2, 0xF3}));
        }
        if (soft::PrefixOf(row.opcode) != 0) {
            add(soft::PrefixOf(row.opcode));
        }
        // A REX prefix counts only directly before the opcode, so it has to come after all the
        // other prefixes.
        if (codeBytes == 8 && OneIn(2)) {
            add(0x40 | Below(16));
        }
        code += Escapes(row);
        // The sum may choose a register in the low three bits, and `add` keeps only the lowest
        // byte, as the escapes are already there: 0x0FC8 plus 3 adds 0xCB.
        add(row.opcode + (Has(row, soft::kInOpcode) ? Below(8) : 0));
        if (row.digit != soft::kAnyDigit || Has(row, soft::kModRM)) {
            const bool inMemory =
                Has(row, soft::kOnlyMemory) || (!Has(row, soft::kOnlyRegister) && OneIn(2));
            // A mode of 3 means a register, the others memory. A fixed digit takes the place of
            // the middle field: mode 1, digit 4 and a last field of 2 make 0x62.
            add((inMemory ? OneOf({0u, 0u, 1u, 1u, 2u}) : 3) << 6 |
                (row.digit == soft::kAnyDigit ? Below(8) : static_cast<unsigned>(row.digit)) << 3 |
                Below(8));
        }
        // Random bytes up to the longest instruction serve as SIB, displacement and immediate,
        // whichever the instruction has. In sparse code three of four are zero, which makes small
        // values frequent.
        for (const bool sparse = OneIn(2); code.size() < soft::kMaxInstructionBytes;) {
            add(sparse && !OneIn(4) ? 0 : Any());
        }
        return code;
    }

  private:
    std::mt19937_64 engine_;
};

}  // namespace randomCode
