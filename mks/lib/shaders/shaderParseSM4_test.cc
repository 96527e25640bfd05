/*
 * Feeds hand-built token streams to the SM4 parser and checks whether they are accepted, not which
 * records come out. The constants and helpers at the top make complete instructions as token
 * lists, and SM4Stream joins these into a shader for a given stage and model. Many limits are
 * pinned from both sides, with the last accepted value next to the first refused one. The streams
 * share their declarations, so changing one of these moves the limits in several cases. A second
 * test covers the entry point that takes a stage and a length in bytes.
 */
#include "mks/lib/shaders/shaderParseSM4.h"

#include <gtest/gtest.h>

#include "mks/lib/stateFFP/testing/sm4Stream.h"

namespace {

// The bits from 11 up tell data blocks apart: 3 holds constants, 0 is a comment. The token behind
// this one has the block's length, with both of these included, so one vector of constants gives 2
// + 4 = 6.
constexpr uint32_t kDataConstants = SM4_OP_CUSTOMDATA | 3 << 11;
constexpr uint32_t kDataComment = SM4_OP_CUSTOMDATA;

// Declares r0 to r3, so index 3 is the last that passes and 4 is refused. MovR0 and Sample write
// r0, so a stream that is to be accepted needs this before them.
const SM4Tokens temps4 = SM4Instr(SM4_OP_DCL_TEMPS, {4});
const SM4Tokens inputV0 = SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0});
// Slot 3 differs from the texture's slot 0, so a parser that looked up one kind of register among
// the other would fail the "sample" case.
const SM4Tokens sampler3 = SM4Instr(SM4_OP_DCL_SAMPLER, {SM4Plain(SM4_OPERAND_SAMPLER), 3});
const SM4Tokens texture0 =
    SM4Instr(SM4_OP_DCL_RESOURCE, {SM4Plain(SM4_OPERAND_RESOURCE), 0, 0x5555}, 3);
// The condition is an immediate value, so the stream needs no declarations and can only be refused
// for its blocks.
const SM4Tokens ifImmediate = SM4Instr(SM4_OP_IF, {SM4Immediate, 1});
const SM4Tokens endIf = SM4Instr(SM4_OP_ENDIF);
// Takes no operands, so it can be repeated to test the depth of nesting: 64 open loops pass, 65
// don't.
const SM4Tokens loop = SM4Instr(SM4_OP_LOOP);
const SM4Tokens endLoop = SM4Instr(SM4_OP_ENDLOOP);

// A move to r0 from any source, given as raw tokens: the operand, its indices and any address
// register. Passing them raw lets a case hold an index that is out of range or an operand of the
// wrong kind.
SM4Tokens MovR0(std::initializer_list<uint32_t> source) {
    SM4Tokens tokens = SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), 0});
    tokens.insert(tokens.end(), source);
    // The length in bits 24-30 covers only the opcode, the destination and its index so far. For a
    // source of two tokens it grows from 3 to 5; without this the parser would take the source for
    // the next instruction.
    tokens[0] += static_cast<uint32_t>(source.size()) << 24;
    return tokens;
}

// Samples into r0 with r0 as the coordinates. Only the two slots vary, so a refusal points at the
// texture or the sampler, provided that temps4, texture0 and sampler3 come first.
SM4Tokens Sample(uint32_t resource, uint32_t sampler) {
    return SM4Instr(SM4_OP_SAMPLE, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_TEMP), 0,
                                    SM4Src(SM4_OPERAND_RESOURCE), resource,
                                    SM4Plain(SM4_OPERAND_SAMPLER), sampler});
}

// Every case is a whole stream with the expected verdict. A refused one should have a single
// defect; with two, it would still pass after the check it was written for is gone.
TEST(ShaderParseSM4, AcceptsAndRefuses) {
    // The address register for relative indices, without its number, which is the next token. In
    // "address register too high" that number is 4, one past the declared r3.
    const uint32_t r0x = SM4Component(SM4_OPERAND_TEMP, 0);
    // Some numbers behind the verdicts: {1, 3, 4} declares array 1 with three registers of four
    // components, so element 2 is its last. Temporaries and arrays count together, and 4000 + 100
    // is above the 4096 that Direct3D 10 allows. Input register 16 is the seventeenth, which 4.1
    // has and 4.0 doesn't. The comment block of length 4 has only three tokens before the stream
    // ends.
    const struct {
        const char* name;
        SM4Tokens tokens;
        bool accepted;
    } cases[] = {
        {"nothing", {}, false},
        {"no instructions", {SM4_VS_4_0, 2}, true},
        {"length too short", {SM4_VS_4_0, 1}, false},
        {"length too long", {SM4_VS_4_0, 3}, false},
        {"model 5", {SM4_VS_5_0, 2}, false},
        {"unknown stage", {0x60040, 2}, false},

        {"if without end", SM4Stream(SM4_PS_4_0, {ifImmediate}), false},
        {"else without if", SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_ELSE)}), false},
        {"end of another block", SM4Stream(SM4_PS_4_0, {loop, endIf}), false},
        {"break outside", SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_BREAK)}), false},
        {"continue in a switch",
         SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_SWITCH, {SM4Immediate, 1}),
                                SM4Instr(SM4_OP_CONTINUE), SM4Instr(SM4_OP_ENDSWITCH)}),
         false},
        {"two defaults",
         SM4Stream(SM4_PS_4_0,
                   {SM4Instr(SM4_OP_SWITCH, {SM4Immediate, 1}), SM4Instr(SM4_OP_DEFAULT),
                    SM4Instr(SM4_OP_DEFAULT), SM4Instr(SM4_OP_ENDSWITCH)}),
         false},
        {"64 levels", SM4Stream(SM4_PS_4_0, {SM4Repeat(64, loop), SM4Repeat(64, endLoop)}), true},
        {"65 levels", SM4Stream(SM4_PS_4_0, {SM4Repeat(65, loop), SM4Repeat(65, endLoop)}), false},
        {"label in a block",
         SM4Stream(SM4_PS_4_0,
                   {loop, SM4Instr(SM4_OP_LABEL, {SM4Plain(SM4_OPERAND_LABEL), 0}), endLoop}),
         false},

        {"constants", SM4Stream(SM4_PS_4_0, {{kDataConstants, 6, 1, 2, 3, 4}}), true},
        {"constants of half a vector", SM4Stream(SM4_PS_4_0, {{kDataConstants, 4, 1, 2}}), false},
        {"constants twice", SM4Stream(SM4_PS_4_0, {SM4Repeat(2, {kDataConstants, 6, 1, 2, 3, 4})}),
         false},
        {"data block of length 0", SM4Stream(SM4_PS_4_0, {{kDataComment, 0}}), false},
        {"data block of length 1", SM4Stream(SM4_PS_4_0, {{kDataComment, 1}}), false},
        {"comment", SM4Stream(SM4_PS_4_0, {{kDataComment, 3, 0xFFFFFFFF}}), true},
        {"comment beyond the end", SM4Stream(SM4_PS_4_0, {{kDataComment, 4, 0}}), false},

        {"instruction of length 0", SM4Stream(SM4_PS_4_0, {{SM4_OP_RET}}), false},
        {"zeros behind operands", SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_RET, {0, 0})}), true},
        {"more behind operands", SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_RET, {0, 1})}), false},
        {"unknown opcode", SM4Stream(SM4_PS_4_0, {{1u << 24 | 207}}), false},
        {"opcode of 4.1", SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_SAMPLE_INFO)}), false},
        {"opcode of another stage", SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_EMIT)}), false},

        {"temporary", SM4Stream(SM4_VS_4_0, {temps4, MovR0({SM4Src(SM4_OPERAND_TEMP), 3})}), true},
        {"temporary too high",
         SM4Stream(SM4_VS_4_0, {temps4, MovR0({SM4Src(SM4_OPERAND_TEMP), 4})}), false},
        {"too many temporaries",
         SM4Stream(SM4_VS_4_0, {SM4Instr(SM4_OP_DCL_TEMPS, {4000}),
                                SM4Instr(SM4_OP_DCL_INDEXABLE_TEMP, {0, 100, 4})}),
         false},
        {"array that isn't declared",
         SM4Stream(SM4_VS_4_0, {temps4, MovR0({SM4Src(SM4_OPERAND_INDEXABLE_TEMP, 2), 1, 0})}),
         false},
        {"last element of an array",
         SM4Stream(SM4_VS_4_0, {temps4, SM4Instr(SM4_OP_DCL_INDEXABLE_TEMP, {1, 3, 4}),
                                MovR0({SM4Src(SM4_OPERAND_INDEXABLE_TEMP, 2), 1, 2})}),
         true},
        {"element behind an array",
         SM4Stream(SM4_VS_4_0, {temps4, SM4Instr(SM4_OP_DCL_INDEXABLE_TEMP, {1, 3, 4}),
                                MovR0({SM4Src(SM4_OPERAND_INDEXABLE_TEMP, 2), 1, 3})}),
         false},

        {"relative input",
         SM4Stream(SM4_VS_4_0,
                   {temps4, inputV0, MovR0({SM4Src(SM4_OPERAND_INPUT) | SM4Relative, 0, r0x, 0})}),
         true},
        {"relative input far away",
         SM4Stream(SM4_VS_4_0, {temps4, inputV0,
                                MovR0({SM4Src(SM4_OPERAND_INPUT) | SM4Relative, 100000, r0x, 0})}),
         false},
        {"address register too high",
         SM4Stream(SM4_VS_4_0,
                   {temps4, inputV0, MovR0({SM4Src(SM4_OPERAND_INPUT) | SM4Relative, 0, r0x, 4})}),
         false},
        {"input declared twice", SM4Stream(SM4_VS_4_0, {inputV0, inputV0}), false},
        {"17 inputs",
         SM4Stream(SM4_VS_4_0, {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 16})}),
         false},
        {"17 inputs in 4.1",
         SM4Stream(SM4_VS_4_1, {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 16})}),
         true},
        {"output that isn't declared",
         SM4Stream(SM4_VS_4_0, {temps4, SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0,
                                                              SM4Src(SM4_OPERAND_TEMP), 0})}),
         false},

        {"constant buffer 14",
         SM4Stream(SM4_VS_4_0, {temps4, MovR0({SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 14, 0})}),
         true},
        {"constant buffer 15",
         SM4Stream(SM4_VS_4_0, {temps4, MovR0({SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 15, 0})}),
         false},
        {"constant buffer 15, relative element",
         SM4Stream(SM4_VS_4_0,
                   {temps4, MovR0({SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2) | SM4SecondRelative, 15,
                                   0, r0x, 0})}),
         false},

        {"sample", SM4Stream(SM4_PS_4_0, {temps4, texture0, sampler3, Sample(0, 3)}), true},
        {"other sampler", SM4Stream(SM4_PS_4_0, {temps4, texture0, sampler3, Sample(0, 4)}), false},
        {"other texture", SM4Stream(SM4_PS_4_0, {temps4, texture0, sampler3, Sample(1, 3)}), false},
        {"sampler declared twice", SM4Stream(SM4_PS_4_0, {sampler3, sampler3}), false},
        {"texture as a number",
         SM4Stream(SM4_PS_4_0, {temps4, texture0, MovR0({SM4Src(SM4_OPERAND_RESOURCE), 0})}),
         false},
        {"number as a texture",
         SM4Stream(SM4_PS_4_0, {temps4, SM4Instr(SM4_OP_LD, {SM4Dst(SM4_OPERAND_TEMP), 0,
                                                             SM4Src(SM4_OPERAND_TEMP), 0,
                                                             SM4Src(SM4_OPERAND_TEMP), 0})}),
         false},
    };
    for (const auto& test : cases) {
        // Fresh for each case, so nothing left by a refused shader can affect the next.
        SM4Shader shader;
        EXPECT_EQ(ShaderParseSM4_Parse(test.tokens, &shader), test.accepted) << test.name;
    }
}

// The stream is three tokens, or 12 bytes: version, length and one instruction. The calls vary one
// argument at a time, up to the last.
TEST(ShaderParseSM4, ValidatesForAStage) {
    const SM4Tokens pixel = SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_RET)});
    EXPECT_TRUE(ShaderParseSM4_Validate(VMGI_PROGRAM_PIXEL, pixel.data(), 12));
    // The stage in the version token must match the one asked for, even if the shader itself is
    // valid.
    EXPECT_FALSE(ShaderParseSM4_Validate(VMGI_PROGRAM_VERTEX, pixel.data(), 12));
    // Two tokens are passed, but the stream's own length says three.
    EXPECT_FALSE(ShaderParseSM4_Validate(VMGI_PROGRAM_PIXEL, pixel.data(), 8));
    // 6 isn't a multiple of 4, so the call must return before it touches the pointer; null would
    // crash it otherwise.
    EXPECT_FALSE(ShaderParseSM4_Validate(VMGI_PROGRAM_PIXEL, nullptr, 6));
}

}  // namespace
