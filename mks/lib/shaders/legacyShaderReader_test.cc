/*
 * Runs a reader of legacy shader tokens over hand-made streams, and a stack of open blocks over
 * matching and wrong endings. The reader is set up with Init and then asked for instructions until
 * it returns false; as false means both the end and a failure, reader.error tells the two apart.
 * One table covers what the shader versions accept, a single stream checks how tokens are sorted
 * into fields, and the last test fills the stack to its limit and empties it.
 */
#include "mks/lib/shaders/legacyShaderReader.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr uint32_t kEnd = 0x0000FFFF;
// Marks a register token as relatively addressed. Whether one more token follows for the address
// register depends on the version.
constexpr uint32_t kRelative = 1u << 13;
constexpr uint32_t kDst = 0x800F0000;
// Bits 16 to 23 are the swizzle: 0xE4 is 11 10 01 00 in pairs, so each component reads itself.
constexpr uint32_t kSrc = 0x80E40000;

TEST(LegacyShaderReader, EachVersionHasItsForms) {
    const struct {
        const char* name;
        LegacyShaderKind kind;
        std::vector<uint32_t> tokens;
        uint32_t instructions;
        bool error;
    } cases[] = {
        {"nothing", LegacyShaderKind::Pixel, {}, 0, true},
        {"unknown version", LegacyShaderKind::Pixel, {0xFFFF0105, kEnd}, 0, true},
        {"other kind", LegacyShaderKind::Vertex, {0xFFFF0200, kEnd}, 0, true},
        {"version alone", LegacyShaderKind::Pixel, {0xFFFF0200}, 0, true},
        {"empty", LegacyShaderKind::Pixel, {0xFFFF0200, kEnd}, 0, false},
        {"more behind the end", LegacyShaderKind::Pixel, {0xFFFF0200, kEnd, 0}, 0, true},
        {"comment", LegacyShaderKind::Pixel, {0xFFFF0200, 0x0002FFFE, 99, 99, kEnd}, 1, false},
        {"comment too long", LegacyShaderKind::Pixel, {0xFFFF0200, 0x0003FFFE, 99, kEnd}, 0, true},
        {"unknown opcode", LegacyShaderKind::Pixel, {0xFFFF0200, 55, kEnd}, 0, true},
        {"def", LegacyShaderKind::Pixel, {0xFFFF0200, 81, kDst, 1, 2, 3, 4, kEnd}, 1, false},
        {"phase", LegacyShaderKind::Pixel, {0xFFFF0104, 0xFFFD, kEnd}, 1, false},
        {"sincos in 2.0",
         LegacyShaderKind::Vertex,
         {0xFFFE0200, 37, kDst, kSrc, kSrc, kSrc, kEnd},
         1,
         false},
        {"sincos in 3.0", LegacyShaderKind::Vertex, {0xFFFE0300, 37, kDst, kSrc, kEnd}, 1, false},
        {"tex in 1.1", LegacyShaderKind::Pixel, {0xFFFF0101, 66, kDst, kEnd}, 1, false},
        {"tex in 1.4", LegacyShaderKind::Pixel, {0xFFFF0104, 66, kDst, kSrc, kEnd}, 1, false},
        {"tex in 2.0", LegacyShaderKind::Pixel, {0xFFFF0200, 66, kDst, kSrc, kSrc, kEnd}, 1, false},
        {"relative source in 1.1",
         LegacyShaderKind::Vertex,
         {0xFFFE0101, 1, kDst, kSrc | kRelative, kEnd},
         1,
         false},
        {"relative source in 2.0",
         LegacyShaderKind::Vertex,
         {0xFFFE0200, 1, kDst, kSrc | kRelative, kSrc, kEnd},
         1,
         false},
        {"relative destination in 2.0",
         LegacyShaderKind::Vertex,
         {0xFFFE0200, 1, kDst | kRelative, kSrc, kSrc, kEnd},
         0,
         true},
        {"relative destination in 3.0",
         LegacyShaderKind::Vertex,
         {0xFFFE0300, 1, kDst | kRelative, kSrc, kSrc, kEnd},
         1,
         false},
        {"predicate",
         LegacyShaderKind::Vertex,
         {0xFFFE0201, 1 | 1u << 28, kDst, kSrc, kSrc, kEnd},
         1,
         false},
    };
    // A comment's length is in the upper half of its token: 0x0002FFFE skips two words, while
    // 0x0003FFFE asks for three where two are left. A comment that fits counts as one instruction.
    for (const auto& test : cases) {
        LegacyShaderReader reader;
        LegacyShaderInstruction instruction;
        uint32_t instructions = 0;
        if (LegacyShaderReader_Init(&reader, test.tokens, test.kind)) {
            while (LegacyShaderReader_NextInstruction(&reader, &instruction)) {
                instructions++;
            }
        }
        EXPECT_EQ(instructions, test.instructions) << test.name;
        EXPECT_EQ(reader.error, test.error) << test.name;
        // After the end, after an error and after a refused Init, a further call must return false
        // again.
        EXPECT_FALSE(LegacyShaderReader_NextInstruction(&reader, &instruction)) << test.name;
    }
}

TEST(LegacyShaderReader, GathersAnInstructionsTokens) {
    // Version 1.1 has no token for the address register, so 12 must become the second source and
    // not the address of the first.
    const std::vector<uint32_t> tokens = {0xFFFE0101, 4, 10, 11 | kRelative, 12, 13, kEnd};
    LegacyShaderReader reader;
    LegacyShaderInstruction instruction;
    ASSERT_TRUE(LegacyShaderReader_Init(&reader, tokens, LegacyShaderKind::Vertex));
    ASSERT_TRUE(LegacyShaderReader_NextInstruction(&reader, &instruction));
    EXPECT_STREQ(instruction.info.name, "mad");
    EXPECT_EQ(instruction.info.vmgi, VMGI_OP_MAD);
    EXPECT_EQ(instruction.dst, 10u);
    EXPECT_EQ(instruction.src[0].address, LEGACY_IMPLIED_ADDRESS);
    EXPECT_EQ(instruction.src[2].token, 13u);
}

TEST(ShaderTransCond, BlocksEndAsTheyBegin) {
    ShaderTransCond stack;
    EXPECT_FALSE(ShaderTransCond_PopMatch(&stack, LEGACY_OP_ENDIF));
    for (int i = 0; i < 64; i++) {
        EXPECT_TRUE(ShaderTransCond_Push(&stack, LEGACY_OP_IFC));
    }
    // The 65th block is refused and must leave the stack as it was, or the 64 pops below wouldn't
    // end at an empty stack.
    EXPECT_FALSE(ShaderTransCond_Push(&stack, LEGACY_OP_IF));
    for (int i = 0; i < 64; i++) {
        EXPECT_TRUE(ShaderTransCond_PopMatch(&stack, LEGACY_OP_ENDIF));
    }
    EXPECT_TRUE(ShaderTransCond_IsEmpty(&stack));
    ASSERT_TRUE(ShaderTransCond_Push(&stack, LEGACY_OP_REP));
    EXPECT_FALSE(ShaderTransCond_PopMatch(&stack, LEGACY_OP_ENDLOOP));
}

}  // namespace
