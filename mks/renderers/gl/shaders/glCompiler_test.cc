// Shaders that the drivers' compilers would fail on, or take too long for.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <thread>

#include "mks/renderers/gl/testing/glDrawFixture.h"

namespace {

// Has to be followed by four words, one for each component.
constexpr uint32_t kFour = 0x4002;  // literals

// Makes the loops below leave when their comparison gave anything but 0.
constexpr uint32_t kNonZero = 0x80;  // control of a conditional instruction

using Words = std::array<uint32_t, 4>;

class GLCompilerTest : public GLDrawFixture {
  protected:
    // What the pixel shader writes as numbers.
    Words Run(const SM4Tokens& shader) {
        // A new target of whole numbers for each run, so that the register's bits come back
        // without conversion. If the shader is refused, nothing is drawn and the tests expect
        // zeros.
        const uint32_t target = Define(SVGA3D_R32G32B32A32_UINT, 1);
        state_.renderTargetViewIds[0] =
            Ops().DXDefineRenderTargetView(target, SVGA3D_R32G32B32A32_UINT, 3, {0, 0, 1});
        state_.stages[1].shaderId = DefineShader(1, shader);
        Draw();
        std::vector<Words> pixels(kSize * kSize);
        // The whole surface is read, with rows of kSize pixels, though one pixel is enough: these
        // shaders take no input, so each pixel gets the same value.
        MKSRenderOps_ReadSurfaceToBuffer({target, 0, 0}, pixels.data(), kSize * sizeof(Words));
        Ops().DXDestroyShader(state_.stages[1].shaderId);
        return pixels[0];
    }
};
// Each test runs twice, once with the default host and once with kOldGL.
INSTANTIATE_TEST_SUITE_P(, GLCompilerTest, testing::Values(GLTestHost{}, kOldGL),
                         [](const auto& info) { return info.param.name; });

// With literals, which compilers compute by themselves, in registers and in the instruction, and
// with constants.
TEST_P(GLCompilerTest, ComputesWholeNumbers) {
    // Read as signed numbers these are the least, the greatest and -1; unsigned, kAll is the
    // greatest.
    constexpr uint32_t kLeast = 0x80000000, kMost = 0x7FFFFFFF, kAll = 0xFFFFFFFF;
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    // Conversions end at the nearest limit when the number is out of range, and NaN becomes 0. The
    // rows also hold 2147483520 and 4294967040, the greatest floats below 2^31 and 2^32, which
    // must still come out exactly.
    const uint32_t kNaN = 0x7FC00000, kInfinity = bits(INFINITY);
    struct Row {
        SM4Opcode opcode;
        uint32_t result;  // 0 or 1, of an instruction with two
        Words a, b;
        Words wanted;
    };
    // Marks an instruction with a single destination; it can't be mistaken for an index of two.
    constexpr uint32_t kOnly = 2;
    // The edges that hosts treat differently. The least number divided by -1 stays the least,
    // division by 0 gives all ones for quotient and remainder, and signed quotients are cut
    // towards 0, as -7 / 2 = -3. Products have the high half as result 0 and the low half as 1:
    // the least number times 2 is -2^32, thus all ones and 0. Shifts use the low five bits of
    // their count, so 32 shifts by 0, 33 by 1 and all ones by 31.
    const Row kRows[] = {
        {SM4_OP_IDIV,
         0,
         {kLeast, kLeast, 7, kLeast},
         {kAll, 1, 0, kLeast},
         {kLeast, kLeast, kAll, 1}},
        {SM4_OP_IDIV,
         0,
         {0u - 7, 7, 0u - 7, 5},
         {2, 0u - 2, 0u - 2, kLeast},
         {0u - 3, 0u - 3, 3, 0}},
        {SM4_OP_UDIV, 0, {kLeast, kAll, 7, kAll}, {kAll, 1, 0, 10}, {0, kAll, kAll, 429496729}},
        {SM4_OP_UDIV, 1, {kLeast, kAll, 7, kAll}, {kAll, 2, 0, 10}, {kLeast, 1, kAll, 5}},
        {SM4_OP_IMUL,
         0,
         {kLeast, kLeast, 3, kMost},
         {kAll, 2, kAll, kMost},
         {0, kAll, kAll, 0x3FFFFFFF}},
        {SM4_OP_IMUL,
         1,
         {kLeast, kLeast, 3, kMost},
         {kAll, 2, kAll, kMost},
         {kLeast, 0, 0u - 3, 1}},
        {SM4_OP_UMUL, 0, {kLeast, kAll, 3, kAll}, {2, kAll, 5, 1}, {1, kAll - 1, 0, 0}},
        {SM4_OP_ISHL, kOnly, {1, 1, 3, kAll}, {32, 33, 31, kAll}, {1, 2, kLeast, kLeast}},
        {SM4_OP_ISHR,
         kOnly,
         {kLeast, kLeast, 3, kAll},
         {32, 31, 33, kAll},
         {kLeast, kAll, 1, kAll}},
        {SM4_OP_USHR, kOnly, {kLeast, kLeast, 3, kAll}, {32, 31, 33, kAll}, {kLeast, 1, 1, 1}},
        {SM4_OP_FTOI,
         kOnly,
         {bits(3e9F), bits(-3e9F), kNaN, bits(-2.9F)},
         {},
         {kMost, kLeast, 0, 0u - 2}},
        {SM4_OP_FTOI,
         kOnly,
         {kInfinity, bits(-INFINITY), bits(2147483520.0F), bits(-2147483648.0F)},
         {},
         {kMost, kLeast, 2147483520, kLeast}},
        {SM4_OP_FTOU, kOnly, {bits(5e9F), bits(-1), kNaN, bits(0.9F)}, {}, {kAll, 0, 0, 0}},
        {SM4_OP_FTOU,
         kOnly,
         {kInfinity, bits(-INFINITY), bits(3e9F), bits(4294967040.0F)},
         {},
         {kAll, 0, 3000000000, 4294967040}},
    };
    for (const Row& row : kRows) {
        // Conversions have one source, and their b stays zero and is left out of the instruction.
        const bool hasOne = row.opcode == SM4_OP_FTOI || row.opcode == SM4_OP_FTOU;
        const std::array<Words, 2> values = {row.a, row.b};
        // Holds a as element 0 and b as element 1. It is bound for all three sources, though only
        // Constant reads it.
        const uint32_t buffer =
            DefineBuffer(values.data(), sizeof values, MKS_SURFACE_CONSTANT_BUFFER);
        state_.stages[1].constantBuffers[0] = {buffer, 0, sizeof values};
        enum class Source { Literal, Operand, Constant };
        // Literals let the compiler compute the result by itself, by way of registers or straight
        // from the instruction. Constants are unknown to it, so the GPU's own arithmetic is
        // tested.
        for (const Source source : {Source::Literal, Source::Operand, Source::Constant}) {
            SM4Tokens operands;
            // Instructions with two results need both destinations, and the one that isn't wanted
            // becomes a null operand. For result 1 that gives null and then register 0. With kOnly
            // just the first turn adds a destination.
            for (uint32_t i = 0; i < 2; i++) {
                if (row.result != kOnly && i != row.result) {
                    operands.push_back(SM4Plain(SM4_OPERAND_NULL, 0));
                } else if (row.result != kOnly || i == 0) {
                    operands.insert(operands.end(), {SM4Dst(SM4_OPERAND_TEMP), 0});
                }
            }
            for (uint32_t i = 0; i < (hasOne ? 1 : 2); i++) {
                if (source == Source::Operand) {
                    operands.push_back(kFour);
                    operands.insert(operands.end(), values[i].begin(), values[i].end());
                } else {
                    operands.insert(operands.end(), {SM4Src(SM4_OPERAND_TEMP), i});
                }
            }
            // The length is known only now, so the first word goes in last. It counts itself,
            // hence the + 1: IDIV on registers has 3 words of destinations and 4 of sources, which
            // makes 8.
            operands.insert(operands.begin(),
                            row.opcode | static_cast<uint32_t>(operands.size() + 1) << 24);
            // Fills register i. This happens for Operand too, where the instruction doesn't read
            // the registers. Register 0 is also the destination, so each program has to load it
            // anew.
            const auto load = [&](uint32_t i) {
                return source != Source::Constant
                           ? SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), i, kFour, values[i][0],
                                                   values[i][1], values[i][2], values[i][3]})
                           : SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), i,
                                                   SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, i});
            };
            const Words result = Run(SM4Stream(
                SM4_PS_4_0,
                {SM4Instr(SM4_OP_DCL_CONSTANT_BUFFER,
                          {SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 2}),
                 SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                 SM4Instr(SM4_OP_DCL_TEMPS, {2}), load(0), load(1), operands,
                 SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
                 SM4Instr(SM4_OP_RET)}));
            EXPECT_EQ(result, row.wanted)
                << "row " << &row - kRows << " source " << static_cast<int>(source);
        }
    }
}

// ---- Flow --------------------------------------------------------------------------------------

// A loop of five turns, with a switch in a switch that goes on with the next turn, ends the inner
// or both, or falls through.
TEST_P(GLCompilerTest, SwitchesContinueTheirLoop) {
    constexpr uint32_t kTurns = 5;
    // y gathers the numbers. Those in the shader are different powers of ten, so the sum shows
    // which paths were taken.
    const auto add = [](uint32_t number) {  // to y
        return SM4Instr(SM4_OP_IADD, {SM4Dst(SM4_OPERAND_TEMP, 2), 0,
                                      SM4Component(SM4_OPERAND_TEMP, 1), 0, SM4Immediate, number});
    };
    // The selector comes from the constants, so the compiler can't drop the other cases.
    const auto select = [](uint32_t component) {
        return SM4Instr(SM4_OP_SWITCH,
                        {SM4Component(SM4_OPERAND_CONSTANT_BUFFER, component, 2), 0, 0});
    };
    const auto label = [](uint32_t number) {
        return SM4Instr(SM4_OP_CASE, {SM4Immediate, number});
    };
    const SM4Tokens end = SM4Instr(SM4_OP_BREAK), next = SM4Instr(SM4_OP_CONTINUE);
    const SM4Tokens endSwitch = SM4Instr(SM4_OP_ENDSWITCH);
    // x counts the turns and is raised before the outer switch. Behind it a continue would skip
    // the count, and the loop wouldn't end. z holds the comparison for leaving.
    const SM4Tokens shader = SM4Stream(
        SM4_PS_4_0,
        {SM4Instr(SM4_OP_DCL_CONSTANT_BUFFER, {SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 1}),
         SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
         SM4Instr(SM4_OP_DCL_TEMPS, {1}),
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), 0, kFour, 0, 0, 0, 0}),
         SM4Instr(SM4_OP_LOOP),
         SM4Instr(SM4_OP_UGE, {SM4Dst(SM4_OPERAND_TEMP, 4), 0, SM4Component(SM4_OPERAND_TEMP, 0), 0,
                               SM4Immediate, kTurns}),
         SM4Instr(SM4_OP_BREAKC, {SM4Component(SM4_OPERAND_TEMP, 2), 0}, kNonZero),
         SM4Instr(SM4_OP_IADD, {SM4Dst(SM4_OPERAND_TEMP, 1), 0, SM4Component(SM4_OPERAND_TEMP, 0),
                                0, SM4Immediate, 1}),
         select(0),
         label(1),
         select(1),
         label(0),
         next,
         label(1),
         label(2),
         add(10),
         end,
         SM4Instr(SM4_OP_DEFAULT),
         add(100),
         end,
         label(3),
         select(1),
         label(3),
         next,
         endSwitch,
         end,
         endSwitch,
         add(1000),
         end,
         SM4Instr(SM4_OP_DEFAULT),
         add(10000),
         end,
         endSwitch,
         add(1),
         SM4Instr(SM4_OP_ENDLOOP),
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
         SM4Instr(SM4_OP_RET)});
    // What one turn adds to y. With {1, 1} the inner switch adds 10, the outer case 1000 and the
    // end of the loop 1, thus 1011. With {1, 9} the inner default makes it 1101. With {1, 3} the
    // third switch continues the loop from two levels down, so even the last 1 is skipped.
    constexpr struct {
        Words selected;
        uint32_t wanted;
    } kRows[] = {{{1, 0}, 0}, {{1, 1}, 1011}, {{1, 2}, 1011},
                 {{1, 3}, 0}, {{1, 9}, 1101}, {{2, 0}, 10001}};
    for (const auto& [selected, wanted] : kRows) {
        const uint32_t buffer =
            DefineBuffer(&selected, sizeof selected, MKS_SURFACE_CONSTANT_BUFFER);
        state_.stages[1].constantBuffers[0] = {buffer, 0, sizeof selected};
        const Words result = Run(shader);
        // The count must be full on each path, also where every turn ends in a continue.
        EXPECT_EQ(result[0], kTurns) << selected[0] << " " << selected[1];
        EXPECT_EQ(result[1], wanted * kTurns) << selected[0] << " " << selected[1];
    }
}

// Each adds `turns` to x, one after the other or in each other.
SM4Tokens LoopShader(uint32_t count, bool areNested, uint32_t turns) {
    const auto temp = [](uint32_t component) { return SM4Component(SM4_OPERAND_TEMP, component); };
    std::vector<SM4Tokens> parts;
    const SM4Tokens end = SM4Instr(SM4_OP_ENDLOOP);
    for (uint32_t i = 0; i < count; i++) {
        // Every loop counts in a register of its own.
        const uint32_t counter = areNested ? i + 1 : 1;
        // x of the counter's register holds the count and y the comparison. The bound is a
        // constant of the draw, so the compiler can't unroll the loop by a known number.
        parts.insert(parts.end(),
                     {SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP, 1), counter, SM4Immediate, 0}),
                      SM4Instr(SM4_OP_LOOP),
                      SM4Instr(SM4_OP_UGE, {SM4Dst(SM4_OPERAND_TEMP, 2), counter, temp(0), counter,
                                            SM4Component(SM4_OPERAND_CONSTANT_BUFFER, 0, 2), 0, 0}),
                      SM4Instr(SM4_OP_BREAKC, {temp(1), counter}, kNonZero),
                      SM4Instr(SM4_OP_IADD, {SM4Dst(SM4_OPERAND_TEMP, 1), counter, temp(0), counter,
                                             SM4Immediate, 1}),
                      SM4Instr(SM4_OP_IADD,
                               {SM4Dst(SM4_OPERAND_TEMP, 1), 0, temp(0), 0, SM4Immediate, turns})});
        // In a row, each loop is closed before the next begins. Nested ones stay open and are all
        // closed together below.
        if (!areNested) {
            parts.push_back(end);
        }
    }
    for (uint32_t i = 0; i < count && areNested; i++) {
        parts.push_back(end);
    }
    SM4Tokens body;
    for (const SM4Tokens& part : parts) {
        body.insert(body.end(), part.begin(), part.end());
    }
    // Register 0 gathers the sum, and up to `count` more hold the counters.
    return SM4Stream(
        SM4_PS_4_0,
        {SM4Instr(SM4_OP_DCL_CONSTANT_BUFFER, {SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 1}),
         SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
         SM4Instr(SM4_OP_DCL_TEMPS, {count + 1}),
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP), 0, kFour, 0, 0, 0, 0}), body,
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
         SM4Instr(SM4_OP_RET)});
}

// The driver's compilers took twice as long for each further loop, and would go on for hours here.
TEST_P(GLCompilerTest, ManyLoopsAreCompiled) {
    // A bound of 1 gives one turn for each loop, so even nested ones add their number just once,
    // and the sum is the number of loops times 3.
    constexpr Words kTurns = {1, 0, 0, 0};
    const uint32_t buffer = DefineBuffer(&kTurns, sizeof kTurns, MKS_SURFACE_CONSTANT_BUFFER);
    state_.stages[1].constantBuffers[0] = {buffer, 0, sizeof kTurns};
    EXPECT_EQ(Run(LoopShader(40, false, 3))[0], 120u);
    EXPECT_EQ(Run(LoopShader(12, true, 3))[0], 36u);
    // Had it been drawn, the sum would be 69; 0 shows that this depth is turned down instead of
    // keeping the compiler busy.
    EXPECT_EQ(Run(LoopShader(23, true, 3))[0], 0u) << "refused";
}

// ---- Geometry ----------------------------------------------------------------------------------

// Hands its triangle's vertices on again and again, and ends a strip after some.
SM4Tokens StripShader(uint32_t declared, uint32_t emitted, uint32_t stripLength) {
    const auto temp = [](uint32_t component) { return SM4Component(SM4_OPERAND_TEMP, component); };
    // One turn emits a whole strip, taking the triangle's vertices in rotation by i % 3. A strip
    // of three is thus the triangle itself.
    SM4Tokens turn;
    for (uint32_t i = 0; i < stripLength; i++) {
        for (const SM4Tokens& part :
             {SM4Instr(SM4_OP_MOV,
                       {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT, 2), i % 3, 0}),
              SM4Instr(SM4_OP_EMIT)}) {
            turn.insert(turn.end(), part.begin(), part.end());
        }
    }
    // The count is tested only before a strip and grows by its length, so `emitted` is rounded up
    // to whole strips. The cut behind each turn keeps vertices of different strips from forming a
    // triangle.
    return SM4Stream(
        SM4_GS_4_0,
        {SM4Instr(SM4_OP_DCL_INPUT_SIV,
                  {SM4Dst(SM4_OPERAND_INPUT, 0xF, 2), 3, 0, SM4_SYSTEM_POSITION}),
         SM4Instr(SM4_OP_DCL_GS_INPUT_PRIMITIVE, {}, 3),
         SM4Instr(SM4_OP_DCL_GS_OUTPUT_PRIMITIVE_TOPOLOGY, {}, 5),
         SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
         SM4Instr(SM4_OP_DCL_TEMPS, {1}), SM4Instr(SM4_OP_DCL_MAX_OUTPUT_VERTEX_COUNT, {declared}),
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_TEMP, 1), 0, SM4Immediate, 0}),
         SM4Instr(SM4_OP_LOOP),
         SM4Instr(SM4_OP_UGE, {SM4Dst(SM4_OPERAND_TEMP, 2), 0, temp(0), 0, SM4Immediate, emitted}),
         SM4Instr(SM4_OP_BREAKC, {temp(1), 0}, kNonZero), turn, SM4Instr(SM4_OP_CUT),
         SM4Instr(SM4_OP_IADD,
                  {SM4Dst(SM4_OPERAND_TEMP, 1), 0, temp(0), 0, SM4Immediate, stripLength}),
         SM4Instr(SM4_OP_ENDLOOP), SM4Instr(SM4_OP_RET)});
}

// Drivers have written strips without a whole triangle, and vertices above the declared number,
// behind their memory.
TEST_P(GLCompilerTest, StripsStayInTheirMemory) {
    // isSeen needs a strip of three that fits in the declared number. {5, 300, 3} has room for one
    // whole triangle and two vertices more, so it paints; {2, 300, 3} is cut off before its first
    // triangle is complete.
    constexpr struct {
        uint32_t declared, emitted, stripLength;
        bool isSeen;
    } kRows[] = {{1, 1, 1, false},       {2, 2, 1, false},       {2, 2, 2, false},
                 {3, 3, 1, false},       {2, 300, 1, false},     {2, 300, 3, false},
                 {64, 64, 1, false},     {64, 1000, 1, false},   {1024, 1024, 1, false},
                 {1023, 1023, 1, false}, {1024, 2000, 1, false}, {3, 3, 3, true},
                 {1024, 1023, 3, true},  {5, 300, 3, true}};
    // Many triangles run the geometry shader many times in one draw, so that output past its room
    // would reach what belongs to other runs.
    constexpr uint32_t kTriangles = 1000;
    std::vector<Point> vertices;
    for (uint32_t i = 0; i < kTriangles; i++) {
        // The corners reach beyond the view, so a single triangle covers it whole, and the count
        // below is either all pixels or none.
        vertices.insert(vertices.end(), {{-1, 3, 0, 1}, {3, -1, 0, 1}, {-1, -1, 0, 1}});
    }
    SetVertices(vertices);
    state_.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
    for (const auto& [declared, emitted, stripLength, isSeen] : kRows) {
        state_.stages[2].shaderId = DefineShader(2, StripShader(declared, emitted, stripLength));
        // Otherwise the picture of an earlier row would be counted for one that must paint
        // nothing.
        Clear();
        Draw();
        EXPECT_EQ(CountPainted(), isSeen ? kSize * kSize : 0)
            << declared << " " << emitted << " " << stripLength;
        Ops().DXDestroyShader(state_.stages[2].shaderId);
    }
}

// ---- Time --------------------------------------------------------------------------------------

SM4Tokens DivisionShader(uint32_t count) {
    // Each division has the former quotient as its divisor, so none can be left out or done ahead
    // of the others. The quotient goes to register 0 and the remainder to register 1.
    return SM4Stream(
        SM4_PS_4_0,
        {SM4Instr(SM4_OP_DCL_CONSTANT_BUFFER, {SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 1}),
         SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
         SM4Instr(SM4_OP_DCL_TEMPS, {2}),
         SM4Repeat(count,
                   SM4Instr(SM4_OP_UDIV, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Dst(SM4_OPERAND_TEMP), 1,
                                          SM4Src(SM4_OPERAND_CONSTANT_BUFFER, 2), 0, 0,
                                          SM4Src(SM4_OPERAND_TEMP), 0})),
         SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 0}),
         SM4Instr(SM4_OP_RET)});
}

// The driver would compile for minutes. A shader that it can't have draws nothing.
TEST_P(GLCompilerTest, DivisionsAreLimited) {
    constexpr Words kNumbers = {100, 10, 7, 0};
    const uint32_t buffer = DefineBuffer(&kNumbers, sizeof kNumbers, MKS_SURFACE_CONSTANT_BUFFER);
    state_.stages[1].constantBuffers[0] = {buffer, 0, sizeof kNumbers};
    // Register 0 starts at 0, so the first division gives all ones and the second, 100 by all
    // ones, gives 0. From there the results alternate: an even count ends at 0, an odd one such as
    // 21 at all ones.
    EXPECT_EQ(Run(DivisionShader(2)), (Words{0, 0, 0, 0}));
    EXPECT_EQ(Run(DivisionShader(21)), (Words{~0U, ~0U, ~0U, ~0U}));
    EXPECT_EQ(Run(DivisionShader(4000)), (Words{0, 0, 0, 0}));
}

// Each SINCOS takes the cosine of the one before from register 1, so the whole chain is needed for
// the output.
TEST_P(GLCompilerTest, LongInstructionsAreLimited) {
    const auto run = [&](uint32_t count) {
        return Run(SM4Stream(
            SM4_PS_4_0,
            {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
             SM4Instr(SM4_OP_DCL_TEMPS, {2}),
             SM4Repeat(count, SM4Instr(SM4_OP_SINCOS,
                                       {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Dst(SM4_OPERAND_TEMP), 1,
                                        SM4Src(SM4_OPERAND_TEMP), 1})),
             SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_TEMP), 1}),
             SM4Instr(SM4_OP_RET)}));
    };
    // The cosines start with 1 for 0 and stay well above 0, so zeros can only mean that nothing
    // was drawn, as is expected of the long chain.
    EXPECT_NE(run(10), (Words{0, 0, 0, 0}));
    EXPECT_EQ(run(1000), (Words{0, 0, 0, 0}));
}

// The caller holds the lock all along. The other thread can get it before the draw returns only if
// the draw lets go of it while the driver compiles.
TEST_P(GLCompilerTest, OthersHaveTheLockMeanwhile) {
    std::atomic<bool> hadLock = false;
    // On a busy host the other thread may be too late for a program.
    for (uint32_t i = 0; i < 20 && !hadLock; i++) {
        // The length differs in each round, so that no round finds the program of an earlier one
        // ready.
        state_.stages[1].shaderId = DefineShader(1, DivisionShader(80 + i));
        SVGA3dState_MarkAllChanged(&dirty_);
        std::atomic<bool> isWaiting = false;
        std::thread other([&] {
            isWaiting = true;
            const MKSLockScope lock;
            hadLock = true;
        });
        // Starts the draw only once the other thread runs and is about to ask for the lock;
        // otherwise a short compilation could be over before it does.
        while (!isWaiting) {
        }
        MKSRenderDrawProgress progress;
        {
            const MKSRenderLongDraw scope(&progress);
            Ops().DXDraw(cid_, state_, dirty_, count_, 0);
        }
        // Has to be read while the lock is held here. Once it is released, the other thread gets
        // it in any case, and the flag says nothing more.
        const bool hadItMeanwhile = hadLock;
        // Joining with the lock held would wait forever for a thread that needs it to finish.
        MKS_ReleaseLock();
        other.join();
        MKS_AcquireLock();
        // The other thread has set the flag by now, however late it came, so the value from before
        // the release is put back. It also decides whether there is another round.
        hadLock = hadItMeanwhile;
        Ops().DXDestroyShader(state_.stages[1].shaderId);
    }
    EXPECT_TRUE(hadLock);
}

// A program that the driver links for long is a turn of its own, also for a draw that has been
// begun where the machine was saved, and the draw is done once.
TEST_P(GLCompilerTest, LongProgramsAreATurnOfTheirDraw) {
    alignas(8) std::array<uint8_t, MKS_RENDER_QUERY_RESULT_SIZE> result = {};
    const uint32_t query = Ops().DXCreateQuery(cid_, 0, 0, result.data());
    // Shared by the draws below, since it carries from one call to the next whether a draw is
    // still unfinished.
    MKSRenderDrawProgress progress;
    const auto draw = [&] {
        const MKSRenderLongDraw scope(&progress);
        SVGA3dState_MarkAllChanged(&dirty_);
        Ops().DXDraw(cid_, state_, dirty_, count_, 0);
    };
    state_.stages[1].shaderId = DefineShader(1, DivisionShader(10));
    SVGA3dState_MarkAllChanged(&dirty_);
    // Begun before the first attempt, so that the samples of each later one are counted, too.
    Ops().DXBeginQuery(query);
    draw();
    // The first call only gets the program made: it reports the draw as unfinished, and no pixel
    // may have changed.
    EXPECT_TRUE(progress.isUnfinished);
    EXPECT_EQ(CountPainted(), 0u);

    Ops().DXDestroyShader(state_.stages[1].shaderId);
    // The same code as a new shader, so that its program has to be made once more.
    state_.stages[1].shaderId = DefineShader(1, DivisionShader(10));
    // Stands for a draw that was begun before the state was saved: it is marked unfinished, but
    // its program isn't there yet.
    progress = {.isUnfinished = true};
    draw();
    // That mark alone mustn't make the draw wait for the driver: this call is again a turn for the
    // program, and the next one draws.
    EXPECT_TRUE(progress.isUnfinished);
    draw();
    EXPECT_FALSE(progress.isUnfinished);
    Ops().DXEndQuery(query);
    while (!Ops().DXGetQueryResult(query, result.data())) {
    }
    // The count of samples is the first four bytes of the result.
    uint32_t samples;
    memcpy(&samples, result.data(), sizeof samples);
    // Three calls were made, and one of them drew. A draw done twice would give double the number
    // of pixels, and a lost one 0.
    EXPECT_EQ(samples, kSize * kSize);
    Ops().DXDestroyQuery(query);
}

}  // namespace
