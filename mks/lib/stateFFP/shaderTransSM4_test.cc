/*
 * Tests the way from shader tokens to a finished VMGI program: parse, translate, finalize, in that
 * order. One test does this for the stages of each draw in the case files and has the resulting
 * pixels checked. The other takes the distinct token streams of the same cases, damages one byte
 * at a time and checks that parser, validator and program analysis agree with each other. There a
 * refusal is a valid outcome, whereas in the first test it is a failure.
 */
#include "mks/lib/stateFFP/shaderTransSM4.h"

#include <gtest/gtest.h>

#include <set>

#include "mks/lib/vmgi/testing/shaderCases.h"

namespace {

std::vector<ShaderCase> AllCases() {
    std::vector<ShaderCase> all;
    for (const char* file : {"compiled", "pixel", "vertex"}) {
        auto cases =
            ShaderCases_Read(std::string(QEV_SOURCE_DIR) +
                             "/mks/lib/stateFFP/shaderTransSM4_test.cases/" + file + ".txt");
        std::move(cases.begin(), cases.end(), std::back_inserter(all));
    }
    return all;
}

// An empty stream gives null without a failure: the draw doesn't use that stage. A refused one
// gives null as well, but ADD_FAILURE records it and lets the remaining cases run.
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
    // Without the count, cases lost in reading would go unnoticed, as the loop would just be
    // shorter.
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
            for (const ShaderCaseSignature& row : settings.vertex.signature) {
                if (row.input) {
                    programs.inputNames[row.reg] = row.name;
                }
            }
            return programs;
        });
    }
}

std::vector<std::vector<uint32_t>> AllStreams() {
    // The set drops streams that several draws share, so that each is damaged only once.
    std::set<std::vector<uint32_t>> streams;
    for (const ShaderCase& test : AllCases()) {
        for (const ShaderCaseDraw& draw : test.draws) {
            for (const ShaderCaseStage* stage :
                 {&draw.settings->vertex, &draw.settings->geometry, &draw.settings->pixel}) {
                streams.insert(stage->tokens);
            }
        }
    }
    streams.erase(std::vector<uint32_t>());
    return {streams.begin(), streams.end()};
}

// What the parser accepts must come out as a whole program or be refused by the emitter.
void ExpectHarmless(const std::vector<uint32_t>& tokens) {
    SM4Shader shader;
    const bool accepted = ShaderParseSM4_Parse(tokens, &shader);
    // The upper half of the first token tells the kind: 0 pixel, 1 vertex, 2 geometry. Flips reach
    // these bits too, and without the check a larger number would index past the array.
    if (tokens[0] >> 16 < 3) {
        static constexpr VMGIProgramKind kinds[] = {VMGI_PROGRAM_PIXEL, VMGI_PROGRAM_VERTEX,
                                                    VMGI_PROGRAM_GEOMETRY};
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
    if (VMGIProgram_Finalize(program.get(), &result)) {
        EXPECT_TRUE(VMGI_AnalyzeProgram(result.tokens, shader.kind, &info));
    }
}

TEST(ShaderTransSM4, FlippedBytesDoNoHarm) {
    for (const std::vector<uint32_t>& stream : AllStreams()) {
        std::vector<uint32_t> tokens = stream;
        for (size_t i = 0; i < 4 * tokens.size(); i++) {
            // One bit, another one in each place, and all.
            for (const uint32_t flip : {1u << i * 5 % 8, 0xFFu}) {
                // As 5 and 8 share no factor, eight bytes in a row have eight different bits
                // flipped. For i = 6 it is bit 30 % 8 = 6 of byte 2 in token 1, which is bit 22 of
                // the token.
                tokens[i / 4] ^= flip << i % 4 * 8;
                ExpectHarmless(tokens);
                // The same XOR again restores the token, so only one byte is ever wrong.
                tokens[i / 4] ^= flip << i % 4 * 8;
            }
        }
    }
}

}  // namespace
