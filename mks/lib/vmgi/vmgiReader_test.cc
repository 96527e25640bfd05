/*
 * Checks program analysis, the mapping of vertex declaration usages and the opcode table.
 * Program() builds one pixel program with the emitter; the first test compares its analysis with
 * the numbers chosen there, the second feeds in its shorter prefixes. A register, slot or array
 * number changed in Program() therefore needs the matching expectation changed too.
 */
#include "mks/lib/vmgi/vmgiReader.h"

#include <gtest/gtest.h>

#include "mks/lib/vmgi/vmgiEmit.h"

namespace {

// Element 1 of the buffer in `slot`. The address, x of temp 0, is filled in either way; `relative`
// alone decides whether it is used.
VMGIEmitOperand Element(uint32_t slot, bool relative) {
    VMGIEmitOperand operand = VMGI_Register(VMGI_FILE_CONSTANT_BUFFER, 1);
    operand.indexDim = 2;
    operand.index1 = slot;
    operand.rel0 = {relative, VMGI_FILE_TEMP, 0, 1, 0, 0};
    return operand;
}

// A program with something of everything that the analysis looks at.
VMGITokens Program() {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    VMGIProgram* p = program.get();
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(p);
    const VMGIEmitOperand input =
        VMGIEmit_DeclareInputAt(p, VMGI_SEMANTIC_GENERIC, 2, 5, VMGI_INTERPOLATION_LINEAR);
    const VMGIEmitOperand output = VMGIEmit_DeclareOutput(p, VMGI_SEMANTIC_COLOR, 0);
    const VMGIEmitOperand texture = VMGIEmit_DeclareResource(p, 100, {});
    const VMGIEmitOperand sampler = VMGIEmit_DeclareSampler(p, 0, true);
    VMGIEmit_DeclareIndexableTemp(p, 6, 3, VMGI_MASK_XYZW);
    VMGIEmit_DeclareIndexRange(p, VMGI_FILE_INPUT, VMGI_MASK_XYZW, 5, 1);
    // Set before the literal of the sample below is made, yet the test expects the literal as
    // block 0 and this as block 1.
    VMGIEmit_SetImmediateConstantBuffer(p, std::vector<uint32_t>{1, 2, 3, 4});
    VMGIEmit_Instruction(p, VMGI_OP_SAMPLE_C, {temp},
                         {input, texture, sampler, VMGIEmit_ImmFloat(p, {0.5f})});
    // Slot 3 is read directly and slot 14 through an address, so constantBuffersUsed is 0x4008 but
    // relativeConstantBuffers just 0x4000.
    VMGIEmit_Instruction(p, VMGI_OP_ADD, {output}, {Element(3, false), Element(14, true)});
    VMGIEmit_Instruction(p, VMGI_OP_END, {}, {});
    VMGIProgramResult result;
    EXPECT_TRUE(VMGIProgram_Finalize(p, &result));
    return result.tokens;
}

TEST(VMGIReader, AnalysisTellsWhatAProgramNeeds) {
    const VMGITokens tokens = Program();
    VMGIProgramInfo info;
    EXPECT_FALSE(VMGI_AnalyzeProgram(tokens, VMGI_PROGRAM_VERTEX, &info));
    ASSERT_TRUE(VMGI_AnalyzeProgram(tokens, VMGI_PROGRAM_PIXEL, &info));
    EXPECT_EQ(info.inputSemantic[5], VMGI_SEMANTIC_GENERIC);
    EXPECT_EQ(info.inputSemantic[0], VMGI_SEMANTIC_UNDECLARED);
    EXPECT_EQ(info.highestRegister[VMGI_FILE_INPUT], 5);
    EXPECT_EQ(info.highestRegister[VMGI_FILE_CONST], -1);
    EXPECT_EQ(info.highestRegister[VMGI_FILE_IMMEDIATE], 0);
    EXPECT_EQ(info.highestRegister[VMGI_FILE_IMMEDIATE_CB], 1);
    EXPECT_EQ(info.indexableArrayCount, 7u);
    EXPECT_TRUE(info.comparisonResources[100]);
    EXPECT_EQ(info.constantBuffersUsed, 1u << 3 | 1u << 14);
    EXPECT_EQ(info.relativeConstantBuffers, 1u << 14);
    EXPECT_EQ(info.indexRangeFiles, 1u << VMGI_FILE_INPUT);
}

TEST(VMGIReader, CutOffProgramsEndInABrokenItem) {
    const VMGITokens tokens = Program();
    VMGIProgramInfo info;
    // The full length is left out, as it is the one that succeeds. A cut right between two items
    // must fail like one inside an item.
    for (size_t length = 0; length < tokens.size(); length++) {
        EXPECT_FALSE(
            VMGI_AnalyzeProgram(std::span(tokens).first(length), VMGI_PROGRAM_PIXEL, &info))
            << length;
    }
}

TEST(VMGIReader, VertexElementsHaveSemantics) {
    // Usages 4 and 9 drop their index, while 0, 5 and 10 keep it.
    const struct {
        uint32_t usage;
        uint32_t usageIndex;
        VMGISemantic semantic;
        uint32_t index;
    } cases[] = {{4, 3, VMGI_SEMANTIC_POINT_SIZE, 0},
                 {5, 3, VMGI_SEMANTIC_GENERIC, 3},
                 {9, 1, VMGI_SEMANTIC_POSITION, 0},
                 {0, 1, VMGI_SEMANTIC_POSITION, 1},
                 {10, 1, VMGI_SEMANTIC_COLOR, 1}};
    for (const auto& test : cases) {
        const VMGISemanticName name = VMGI_SemanticFromDeclUsage(test.usage, test.usageIndex);
        EXPECT_EQ(name.semantic, test.semantic) << test.usage;
        EXPECT_EQ(name.index, test.index) << test.usage;
    }
}

TEST(VMGIOpcodes, RowsHoldWhatInstructionsNeed) {
    EXPECT_STREQ(VMGIOpcode_GetInfo(178)->name, "EVAL_CENTROID");
    // There is no row after EVAL_CENTROID, and the lookup answers with null.
    EXPECT_EQ(VMGIOpcode_GetInfo(179), nullptr);
    EXPECT_FALSE(VMGIOpcode_IsDouble(VMGI_OP_SYNC));
    EXPECT_TRUE(VMGIOpcode_IsDouble(VMGI_OP_DADD));
    EXPECT_TRUE(VMGIOpcode_IsDouble(VMGI_OP_FTOD));
    EXPECT_FALSE(VMGIOpcode_IsDouble(VMGI_OP_EVAL_SNAPPED));
    EXPECT_EQ(VMGIOpcode_SourceType(VMGI_OP_SHL), VMGISourceType::Unsigned);
}

}  // namespace
