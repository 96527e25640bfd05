/*
 * Checks the translation of model 4 and 5 token streams, both by what the finished programs draw
 * and by whether they can be finished at all. Each stream is parsed, translated into a new program
 * of the parsed kind and finalized, and a translation that went wrong shows only at that last
 * step. Stored cases run in an interpreter and are compared with their pixels; the same streams
 * with flipped bits then test bad input. Small streams built by hand cover limits, output order,
 * negative indices and hull shader phases.
 */
#include "mks/lib/shaders/shaderTransSM4.h"

#include <gtest/gtest.h>

#include <set>

#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/lib/vmgi/testing/shaderCases.h"

namespace {

std::vector<ShaderCase> AllCases() {
    std::vector<ShaderCase> all;
    for (const char* file : {"compiled", "pixel", "vertex"}) {
        auto cases =
            ShaderCases_Read(std::string(QEV_SOURCE_DIR) +
                             "/mks/lib/shaders/shaderTransSM4_test.cases/" + file + ".txt");
        // This std::move is the algorithm on a range: it moves each case over instead of copying
        // its tokens.
        std::move(cases.begin(), cases.end(), std::back_inserter(all));
    }
    return all;
}

// An empty stream means that the draw doesn't use the stage, and gives null without a failure. The
// other nulls come with one: ADD_FAILURE doesn't leave the function, so each needs its own return.
std::shared_ptr<VMGIInterpreter> Translate(const std::vector<uint32_t>& tokens) {
    if (tokens.empty()) {
        return nullptr;
    }
    SM4Shader shader;
    VMGIProgramResult result;
    if (!ShaderParseSM4_Parse(tokens, &shader)) {
        ADD_FAILURE() << "the parser refuses it";
        return nullptr;
    }
    const VMGIProgramPtr program = VMGIProgram_Create(shader.kind);
    ShaderTransSM4_Translate(shader, {}, program.get());
    if (!VMGIProgram_Finalize(program.get(), &result)) {
        ADD_FAILURE() << "the program fails";
        return nullptr;
    }
    return std::make_shared<VMGIInterpreter>(result.tokens);
}

// Shaders from a compiler and an assembler give the pixels that they should.
TEST(ShaderTransSM4, CasesGiveTheirPixels) {
    const std::vector<ShaderCase> cases = AllCases();
    // Without the count, a case file that gave nothing would let the loop below pass with no work
    // done.
    ASSERT_EQ(cases.size(), 50u);
    for (const ShaderCase& test : cases) {
        ShaderCases_Check(test, [](const ShaderCaseDraw& draw) {
            const ShaderCaseSettings& settings = *draw.settings;
            ShaderCasePrograms programs;
            programs.vertex = Translate(settings.vertex.tokens);
            programs.geometry = Translate(settings.geometry.tokens);
            programs.pixel = Translate(settings.pixel.tokens);
            programs.vertexState = settings.vertex.state;
            programs.geometryState = settings.geometry.state;
            programs.pixelState = settings.pixel.state;
            // Only input rows are kept. An output row can have the same register number, and would
            // replace the input's name in the map.
            for (const ShaderCaseSignature& row : settings.vertex.signature) {
                if (row.input) {
                    programs.inputNames[row.reg] = row.name;
                }
            }
            return programs;
        });
    }
}

// The set drops streams that several draws share, so that the slow test of every byte runs once
// for each different shader.
std::vector<std::vector<uint32_t>> AllStreams() {
    std::set<std::vector<uint32_t>> streams;
    for (const ShaderCase& test : AllCases()) {
        for (const ShaderCaseDraw& draw : test.draws) {
            for (const ShaderCaseStage* stage :
                 {&draw.settings->vertex, &draw.settings->geometry, &draw.settings->pixel}) {
                streams.insert(stage->tokens);
            }
        }
    }
    // Stages without a shader left an empty stream, and ExpectHarmless reads tokens[0].
    streams.erase(std::vector<uint32_t>());
    return {streams.begin(), streams.end()};
}

// What the parser accepts must come out as a whole program or be refused by the emitter.
void ExpectHarmless(const std::vector<uint32_t>& tokens) {
    SM4Shader shader;
    const bool accepted = ShaderParseSM4_Parse(tokens, &shader);
    // The upper half of the first token is the kind and indexes the table below: 0 is pixel, 1
    // vertex, 2 geometry. Other kinds, which a flipped byte can also produce, have no entry and
    // skip the comparison.
    if (tokens[0] >> 16 < 3) {
        static constexpr VMGIProgramKind kinds[] = {VMGI_PROGRAM_PIXEL, VMGI_PROGRAM_VERTEX,
                                                    VMGI_PROGRAM_GEOMETRY};
        // The validator has to agree with the parser on good and bad streams alike. It takes its
        // size in bytes, not in tokens.
        EXPECT_EQ(ShaderParseSM4_Validate(kinds[tokens[0] >> 16], tokens.data(),
                                          tokens.size() * sizeof(uint32_t)),
                  accepted);
    }
    if (!accepted) {
        return;
    }
    const VMGIProgramPtr program = VMGIProgram_Create(shader.kind);
    ShaderTransSM4_Translate(shader, {}, program.get());
    VMGIProgramResult result;
    VMGIProgramInfo info;
    // A refusal here is a valid end. Only a program that was finished has to be readable by the
    // analyzer.
    if (VMGIProgram_Finalize(program.get(), &result)) {
        EXPECT_TRUE(VMGI_AnalyzeProgram(result.tokens, shader.kind, &info));
    }
}

TEST(ShaderTransSM4, FlippedBytesDoNoHarm) {
    for (const std::vector<uint32_t>& stream : AllStreams()) {
        std::vector<uint32_t> tokens = stream;
        // Counts bytes: i / 4 is the token and i % 4 the byte in it.
        for (size_t i = 0; i < 4 * tokens.size(); i++) {
            // One bit, another one in each place, and all.
            for (const uint32_t flip : {1u << i * 5 % 8, 0xFFu}) {
                // Since 5 and 8 share no factor, i * 5 % 8 goes through all eight bits in eight
                // successive bytes: 0, 5, 2, 7, 4, 1, 6, 3. For i = 6 that is bit 6 of byte 2 in
                // token 1, so bit 22.
                tokens[i / 4] ^= flip << i % 4 * 8;
                ExpectHarmless(tokens);
                // The same XOR again restores the token, so each trial differs from the stream in
                // one byte only.
                tokens[i / 4] ^= flip << i % 4 * 8;
            }
        }
    }
}

SM4Tokens DeclareOutput(uint32_t reg, SM4SystemValue name, uint32_t mask = 0xF) {
    return SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT, mask), reg, name});
}

// The parser is expected to accept the tokens, so a false result speaks of the translation or the
// program. Streams of model 5 must pass their own models, as the default is model 4.
bool Finalize(const SM4Tokens& tokens, VMGIProgramResult* result,
              std::vector<VMGIOutputSemantic>* outputs = nullptr,
              SM4Models models = SM4Models::Four) {
    SM4Shader shader;
    EXPECT_TRUE(ShaderParseSM4_Parse(tokens, &shader, models));
    const VMGIProgramPtr program = VMGIProgram_Create(shader.kind);
    ShaderTransSM4_Translate(shader, {}, program.get());
    return VMGIProgram_Finalize(program.get(), result, nullptr, outputs);
}

// Distances are scalar outputs, and one register for the stage that follows.
TEST(ShaderTransSM4, EachClipDistanceIsAnOutput) {
    for (const SM4StreamVersion version : {SM4_VS_4_0, SM4_GS_4_0}) {
        VMGIProgramResult result;
        std::vector<VMGIOutputSemantic> outputs;
        ASSERT_TRUE(Finalize(SM4Stream(version, {DeclareOutput(0, SM4_SYSTEM_POSITION),
                                                 DeclareOutput(1, SM4_SYSTEM_CLIP_DISTANCE, 3)}),
                             &result, &outputs));
        // The mask 3 of register 1 declares two distances, x and y. They become clip outputs 0 and
        // 1, after the guest's own registers, and register 1 also stays as a generic output.
        const VMGIOutputSemantic expected[] = {{VMGI_SEMANTIC_POSITION, 0},
                                               {VMGI_SEMANTIC_GENERIC, 1},
                                               {VMGI_SEMANTIC_CLIP_DISTANCE, 0},
                                               {VMGI_SEMANTIC_CLIP_DISTANCE, 1}};
        // Must stop the test on a mismatch, because the loop indexes expected by the size of
        // outputs.
        ASSERT_EQ(outputs.size(), std::size(expected));
        for (size_t i = 0; i < outputs.size(); i++) {
            EXPECT_EQ(outputs[i].semantic, expected[i].semantic) << i;
            EXPECT_EQ(outputs[i].semanticIndex, expected[i].semanticIndex) << i;
        }
    }
}

// The parser lets these through, since each instruction is right in itself.
TEST(ShaderTransSM4, ProgramsThatAreTooMuchFail) {
    // The default mask has four components, so clip0 and clip1 fill the 8 places of
    // SM4_MAX_CLIP_OUTPUTS exactly. The single component of clip2 is the ninth: cull distances
    // count against the same limit.
    const SM4Tokens clip0 = DeclareOutput(0, SM4_SYSTEM_CLIP_DISTANCE);
    const SM4Tokens clip1 = DeclareOutput(1, SM4_SYSTEM_CLIP_DISTANCE);
    const SM4Tokens clip2 = DeclareOutput(2, SM4_SYSTEM_CULL_DISTANCE, 1);
    // Each return in the main program needs its own copies of the outputs, so many returns make a
    // short guest shader grow far beyond its size.
    const SM4Tokens returnIf = SM4Instr(SM4_OP_RETC, {SM4Immediate, 1});
    // Declares some components of input register 1. Two declarations may share the register, here
    // x and y, if their modes are equal.
    const auto input = [](uint32_t mask, uint32_t mode) {
        return SM4Instr(SM4_OP_DCL_INPUT_PS, {SM4Dst(SM4_OPERAND_INPUT, mask), 1}, mode);
    };
    const struct {
        const char* name;
        SM4Tokens tokens;
        bool finished;
    } cases[] = {
        {"8 distances", SM4Stream(SM4_VS_4_0, {clip0, clip1}), true},
        {"9 distances", SM4Stream(SM4_VS_4_0, {clip0, clip1, clip2}), false},
        {"outputs copied 28,000 times",
         SM4Stream(SM4_VS_4_0, {clip0, clip1, SM4Repeat(28000, returnIf)}), false},
        {"no subroutine",
         SM4Stream(SM4_VS_4_0, {SM4Instr(SM4_OP_CALL, {SM4Plain(SM4_OPERAND_LABEL), 7})}), false},
        {"one input", SM4Stream(SM4_PS_4_0, {input(1, 2), input(2, 2)}), true},
        {"one input interpolated in two ways", SM4Stream(SM4_PS_4_0, {input(1, 2), input(2, 1)}),
         false},
    };
    for (const auto& test : cases) {
        VMGIProgramResult result;
        EXPECT_EQ(Finalize(test.tokens, &result), test.finished) << test.name;
    }
}

// An offset of -1 to the address doesn't fit in a token's index.
TEST(ShaderTransSM4, RelativeIndicesMayBeNegative) {
    // The operand that selects r0.x as the index. The register's number follows it in the stream
    // as a token of its own.
    const uint32_t r0x = SM4Component(SM4_OPERAND_TEMP, 0);
    VMGIProgramResult result;
    ASSERT_TRUE(Finalize(
        SM4Stream(SM4_PS_4_0, {{SM4_OP_CUSTOMDATA | 3 << 11, 10, 1, 2, 3, 4, 5, 6, 7, 8},
                               SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                               SM4Instr(SM4_OP_DCL_TEMPS, {1}),
                               SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Immediate, 2}),
                               SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0,
                                                     SM4Src(SM4_OPERAND_IMMEDIATE_CONSTANT_BUFFER) |
                                                         SM4Relative,
                                                     ~0u, r0x, 0})}),
        &result));
    VMGIInterpreter program(result.tokens);
    VMGILane lane;
    ASSERT_TRUE(program.Run({}, {&lane, 1})) << program.Error();
    // The constant buffer has two rows, 1 to 4 and 5 to 8. r0.x is 2 and the offset ~0u counts as
    // -1, so row 1 is read.
    EXPECT_EQ(lane.outputs[0], (VMGIWords{5, 6, 7, 8}));
}

// Each phase of a hull shader has registers of its own.
TEST(ShaderTransSM4, HullShadersGoPhaseByPhase) {
    // Both fork phases declare and write o0, which would collide if the declarations of the first
    // were still in force in the second.
    const SM4Tokens writeO0 =
        SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Immediate, 1});
    const SM4Tokens phase = SM4Instr(SM4_OP_HS_FORK_PHASE);
    const SM4Tokens output = SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0});
    VMGIProgramResult result;
    ASSERT_TRUE(Finalize(SM4Stream(SM4_HS_5_0, {SM4Instr(SM4_OP_HS_DECLS), phase, output, writeO0,
                                                phase, output, writeO0}),
                         &result, nullptr, SM4Models::FourAndFive));
    VMGIReader reader;
    ASSERT_TRUE(VMGIReader_Init(&reader, result.tokens));
    std::vector<uint32_t> phases;
    while (!VMGIReader_AtEnd(&reader)) {
        VMGIReader_Next(&reader);
        // Two phases of the same kind in a row must remain two items, so the expected list has the
        // fork phase twice.
        if (reader.item.kind == VMGI_ITEM_PHASE) {
            phases.push_back(reader.item.phase);
        }
    }
    EXPECT_EQ(phases,
              (std::vector<uint32_t>{VMGI_PHASE_DECLARATIONS, VMGI_PHASE_FORK, VMGI_PHASE_FORK}));
}

}  // namespace
