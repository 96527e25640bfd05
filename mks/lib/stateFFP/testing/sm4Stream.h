// Small shaders of model 4, put together from their instructions.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

#include "mks/lib/shaders/sm4Opcodes.h"

enum SM4StreamVersion : uint32_t {
    SM4_PS_4_0 = 0x00000040,
    SM4_PS_4_1 = 0x00000041,
    SM4_VS_4_0 = 0x00010040,
    SM4_VS_4_1 = 0x00010041,
    SM4_GS_4_0 = 0x00020040,
    SM4_VS_5_0 = 0x00010050,
    SM4_HS_5_0 = 0x00030050,
};

using SM4Tokens = std::vector<uint32_t>;

// First tokens of operands.
constexpr uint32_t SM4Dst(uint32_t type, uint32_t mask = 0xF, uint32_t indices = 1) {
    // The low 2 says four components and leaves the selection mode at mask, so a write to all of a
    // temporary, type 0, is 0x001000F2.
    return 2 | mask << 4 | type << 12 | indices << 20;
}
constexpr uint32_t SM4Src(uint32_t type, uint32_t indices = 1) {
    return 0xE46 | type << 12 | indices << 20;  // xyzw
}
constexpr uint32_t SM4Component(uint32_t type, uint32_t component, uint32_t indices = 1) {
    // The 8 in 0xA sets the mode in which bits 4 and 5 name one component: type 0 with component 1
    // gives 0x0010001A.
    return 0xA | component << 4 | type << 12 | indices << 20;
}
constexpr uint32_t SM4Plain(uint32_t type, uint32_t indices = 1) {  // without components
    return type << 12 | indices << 20;
}
constexpr uint32_t SM4Immediate = 0x4001;
constexpr uint32_t SM4Relative = 3u << 22;        // index 0 is a number and an address
constexpr uint32_t SM4SecondRelative = 3u << 25;  // so is index 1

// `control` is what the opcode has in bits 11 to 23.
inline SM4Tokens SM4Instr(SM4Opcode opcode, std::initializer_list<uint32_t> rest = {},
                          uint32_t control = 0) {
    // The length in bits 24 and up counts the opcode's own token: two operand tokens give 3. The
    // field has seven bits, so `rest` may have at most 126 tokens.
    SM4Tokens tokens = {opcode | control << 11 | static_cast<uint32_t>(rest.size() + 1) << 24};
    tokens.insert(tokens.end(), rest);
    return tokens;
}

inline SM4Tokens SM4Repeat(size_t count, const SM4Tokens& tokens) {
    SM4Tokens result;
    for (size_t i = 0; i < count; i++) {
        result.insert(result.end(), tokens.begin(), tokens.end());
    }
    return result;
}

inline SM4Tokens SM4Stream(SM4StreamVersion version, std::initializer_list<SM4Tokens> parts) {
    SM4Tokens tokens = {version, 0};
    for (const SM4Tokens& part : parts) {
        tokens.insert(tokens.end(), part.begin(), part.end());
    }
    // The second token is the length of the whole stream, header included, and is known only once
    // the parts are in. A stream without parts has length 2.
    tokens[1] = static_cast<uint32_t>(tokens.size());
    return tokens;
}
