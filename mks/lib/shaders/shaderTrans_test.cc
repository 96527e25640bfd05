// Legacy guest shaders that break rules. Those that don't are drawn in stateFFPBuild_test.cc.
#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/shaders/shaderTransPS.h"
#include "mks/lib/shaders/shaderTransPS1x.h"
#include "mks/lib/shaders/shaderTransVS.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"
#include "mks/lib/vmgi/vmgiReader.h"

namespace {

using Tokens = std::vector<uint32_t>;

// Tokens of register 0 in each file, so that adding a number gives another register: kR0 + 31 is
// r31. Destinations have the write mask in bits 16 to 19, here all four components, and sources
// have a swizzle in bits 16 to 23, where 0xE4 keeps the order.
constexpr uint32_t kEnd = 0xFFFF;
constexpr uint32_t kR0 = 0x800F0000;  // as a destination
constexpr uint32_t kR0Source = 0x80E40000;
constexpr uint32_t kC0 = 0xA0E40000;
constexpr uint32_t kB0 = 0xE0E40800;
constexpr uint32_t kL0 = 0xA0E41000;

// True only if the translator accepts the stream and the program can be finalized as well. The
// first token must exist, since it decides the kind.
bool Translate(const Tokens& tokens, bool hasNativeLoops, VMGIProgramResult* result) {
    const bool isVertex = tokens[0] >> 16 == 0xFFFE;
    const VMGIProgramPtr program =
        VMGIProgram_Create(isVertex ? VMGI_PROGRAM_VERTEX : VMGI_PROGRAM_PIXEL);
    // Everything that is added to a guest's shader.
    StateFFPVertexKey vertex{};
    // Bits 0, 2 and 5: planes with gaps between them.
    vertex.clipPlaneMask = 0x25;
    StateFFPPixelKey pixel{};
    pixel.alphaFunc = 5;
    pixel.outputGamma = 1;
    pixel.shared.fog = 1;
    pixel.stages.fill({.colorKeyEnable = 1, .colorKeyFormat = 2});
    // Versions compare as numbers, with the major one in the higher byte: 1.4 ends in 0x0104 and
    // 2.1 in 0x0201. So everything up to 1.4 goes to the translator for model 1, which has no
    // choice of native loops.
    const bool isTranslated =
        isVertex ? ShaderTransVS_Translate(program.get(), tokens, vertex, hasNativeLoops, {})
        : tokens[0] <= LEGACY_PS(1, 4)
            ? ShaderTransPS1x_Translate(program.get(), tokens, pixel, {})
            : ShaderTransPS_Translate(program.get(), tokens, pixel,
                                      {.hasNativeLoops = hasNativeLoops}, {});
    return isTranslated && VMGIProgram_Finalize(program.get(), result);
}

// Takes the tokens by value and returns them with the copies added, so the lists shared by several
// cases below stay as they are.
Tokens Repeat(Tokens tokens, uint32_t times, const Tokens& what) {
    for (uint32_t i = 0; i < times; i++) {
        tokens.insert(tokens.end(), what.begin(), what.end());
    }
    return tokens;
}
Tokens operator+(Tokens a, const Tokens& b) { return Repeat(std::move(a), 1, b); }

TEST(ShaderTrans, RulesAreChecked) {
    const Tokens ps2 = {LEGACY_PS(2, 1)};
    const Tokens vs3 = {LEGACY_VS(3, 0)};
    // Opcodes are bare numbers here, without the instruction length that can stand in bits 24 to
    // 27: 40 opens a block and 43 closes it.
    const Tokens ifB0 = {40, kB0};
    const Tokens endIf = {43};
    const Tokens end = {kEnd};
    const struct {
        const char* name;
        Tokens tokens;
        bool accepted;
    } cases[] = {
        {"nothing", ps2 + end, true},
        {"no end", ps2, false},
        {"64 blocks", Repeat(Repeat(ps2, 64, ifB0), 64, endIf) + end, true},
        {"65 blocks", Repeat(Repeat(ps2, 65, ifB0), 65, endIf) + end, false},
        {"open block", ps2 + ifB0 + end, false},
        {"block that isn't open", ps2 + endIf + end, false},
        {"subroutine", ps2 + Tokens{25, kL0, 28, 30, kL0, 28, kEnd}, true},
        {"no subroutine", ps2 + Tokens{25, kL0, kEnd}, false},
        {"two subroutines of one number", ps2 + Tokens{25, kL0, 28, 30, kL0, 28, 30, kL0, 28, kEnd},
         false},
        {"r31", ps2 + Tokens{1, kR0 + 31, kC0, kEnd}, true},
        {"r32", ps2 + Tokens{1, kR0 + 32, kC0, kEnd}, false},
        {"c255", ps2 + Tokens{1, kR0, kC0 + 255, kEnd}, true},
        {"c256", ps2 + Tokens{1, kR0, kC0 + 256, kEnd}, false},
        {"sampler that isn't declared", ps2 + Tokens{66, kR0, kR0Source, 0xA0E40800, kEnd}, false},
        {"sampler 15",
         ps2 + Tokens{31, 0x90000000, 0xA00F080F, 66, kR0, kR0Source, 0xA0E4080F, kEnd}, true},
        {"point size without x", vs3 + Tokens{1, 0xC0020002, kC0, kEnd}, false},
        {"33 outputs",
         [&] {
             Tokens tokens = vs3;
             for (uint32_t i = 0; i < 33; i++) {
                 // The usage is in the low bits and its index starts at bit 16: i = 20 gives usage
                 // 6 with index 4, or 0x00040006. This makes 33 different pairs, all declared on
                 // output register 0, so the number of outputs is what breaks the rule and not the
                 // register number.
                 const uint32_t usage = (i < 16 ? 5 : i < 32 ? 6 : 7) | (i % 16) << 16;
                 tokens = tokens + Tokens{31, 0x80000000 | usage, 0xE00F0000};
             }
             return tokens + end;
         }(),
         false},
        {"300 definitions of an array",
         Repeat(vs3, 300, {81, 0xA00F0003, 1, 2, 3, 4}) +
             Tokens{1, kR0, kC0 | 1 << 13, 0xB0000000, kEnd},
         true},
        {"bem of r5", {LEGACY_PS(1, 4), 89, 0x80030005, kR0Source, kR0Source, kEnd}, true},
        {"bem of r6", {LEGACY_PS(1, 4), 89, 0x80030006, kR0Source, kR0Source, kEnd}, false},
        {"matrix without its first row",
         {LEGACY_PS(1, 1), 72, 0xB00F0001, 0xB0E40000, kEnd},
         false},
    };
    for (const auto& test : cases) {
        // The verdict on a shader must not depend on how its loops are translated.
        for (const bool hasNativeLoops : {false, true}) {
            VMGIProgramResult result;
            EXPECT_EQ(Translate(test.tokens, hasNativeLoops, &result), test.accepted) << test.name;
        }
    }
}

std::set<Tokens> AllStreams() {
    std::set<Tokens> streams;
    for (const ShaderCase& test : LegacyCases_Read("legacy")) {
        for (const ShaderCaseDraw& draw : test.draws) {
            streams.insert(draw.settings->vertex.tokens);
            streams.insert(draw.settings->pixel.tokens);
        }
    }
    // A stage without a shader has an empty stream, and Translate reads tokens[0].
    streams.erase(Tokens());
    return streams;
}

// What is accepted must be a whole program.
TEST(ShaderTrans, FlippedBytesDoNoHarm) {
    // Copies each stream, because elements of a set can't be changed in place.
    for (Tokens tokens : AllStreams()) {
        const uint32_t kind = tokens[0] >> 16 == 0xFFFE ? VMGI_PROGRAM_VERTEX : VMGI_PROGRAM_PIXEL;
        // Starts at byte 4 to leave the version token alone. A flip there could change the kind or
        // the translator, and kind was read before the loop.
        for (size_t i = 4; i < 4 * tokens.size(); i++) {
            // Changes one bit, and a different one in each of eight successive bytes. For i = 9 it
            // is bit 5 of byte 1 in token 2, so bit 13.
            const uint32_t flip = (1u << i * 5 % 8) << i % 4 * 8;
            tokens[i / 4] ^= flip;
            VMGIProgramResult result;
            VMGIProgramInfo info;
            // Even bytes are tried with native loops and odd ones without, which covers both ways
            // in one pass. A stream that is refused needs no further check.
            if (Translate(tokens, i % 2 == 0, &result)) {
                EXPECT_TRUE(
                    VMGI_AnalyzeProgram(result.tokens, static_cast<VMGIProgramKind>(kind), &info));
            }
            // Undoes the flip, so that changes don't add up from byte to byte.
            tokens[i / 4] ^= flip;
        }
    }
}

}  // namespace
