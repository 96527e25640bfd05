// Reading a guest's legacy shaders, of models 1 to 3, instruction by instruction.
//
// The reader decides how many tokens belong to an instruction, and gathers them; what they mean is
// the translation's business. It never reads beyond the tokens, and its first error ends the walk:
//
//     LegacyShaderReader reader;
//     if (!LegacyShaderReader_Init(&reader, tokens, LegacyShaderKind::Pixel)) ...
//     LegacyShaderInstruction instruction;
//     while (LegacyShaderReader_NextInstruction(&reader, &instruction)) ...
//     if (reader.error) ...
//
// The tokens are the caller's and must outlive the reader.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/lib/shaders/shaderTransCond.h"

enum class LegacyShaderKind : uint8_t { Vertex, Pixel };

// Version tokens: kind, major and minor version.
constexpr uint32_t LEGACY_VS(uint32_t major, uint32_t minor) {
    return 0xFFFE0000 | major << 8 | minor;
}
constexpr uint32_t LEGACY_PS(uint32_t major, uint32_t minor) {
    return 0xFFFF0000 | major << 8 | minor;
}

// What shaders of model 1 mean by a relative source, which has no token for its address: a0.x.
constexpr uint32_t LEGACY_IMPLIED_ADDRESS = 0xB0000000;

struct LegacyShaderSource {
    uint32_t token;
    uint32_t address;  // the register of a relative index
};

// Tokens that an instruction doesn't have are 0.
struct LegacyShaderInstruction {
    uint32_t token;  // the opcode is in bits 0 to 15
    uint32_t dst;
    uint32_t dstAddress;
    std::array<LegacyShaderSource, 4> src;
    uint32_t predicate;
    // Of `def` and `defi` the register and four values, of `defb` the register and one, of `dcl`
    // the usage and the register. Their other fields are 0.
    std::array<uint32_t, 5> declaration;

    // The opcode's row, with the number of sources that this version's form has. Its name is null
    // for `def`, `defi`, `defb`, `dcl`, a comment and a phase.
    LegacyOpcodeInfo info;

    LegacyOpcode Opcode() const { return static_cast<LegacyOpcode>(token & 0xFFFF); }
};

struct LegacyShaderReader {
    std::span<const uint32_t> tokens;
    size_t position = 0;  // of the next token
    uint32_t version = 0;
    LegacyShaderKind kind = LegacyShaderKind::Vertex;
    bool error = false;  // never cleared: every read fails from then on
};

// False, with `error` set, for a version that doesn't exist or isn't of this kind.
[[nodiscard]] bool LegacyShaderReader_Init(LegacyShaderReader* reader,
                                           std::span<const uint32_t> tokens, LegacyShaderKind kind);

// False at the end of the shader, or on an error. Comments are returned too, without their text.
[[nodiscard]] bool LegacyShaderReader_NextInstruction(LegacyShaderReader* reader,
                                                      LegacyShaderInstruction* instruction);
