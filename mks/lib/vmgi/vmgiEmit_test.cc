/*
 * Checks the emitter by writing small programs, finalizing them and looking at the result: as raw
 * tokens, as items decoded by the reader, or directly in the fields of the program. Finish turns a
 * program into tokens and Items turns tokens into items, so most round trips go through both.
 * Programs are built anew for each test or case, because registers, literals and failure all
 * accumulate in the program. The last test does without a program and fills a state reference
 * table by hand.
 */
#include "mks/lib/vmgi/vmgiEmit.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mks/lib/vmgi/vmgiReader.h"

namespace {

// The reader holds one item at a time and overwrites it with the next, so each is copied out. Next
// has to come before the first look at the item.
std::vector<VMGIItem> Items(const VMGITokens& tokens) {
    std::vector<VMGIItem> items;
    VMGIReader reader;
    EXPECT_TRUE(VMGIReader_Init(&reader, tokens));
    while (!VMGIReader_AtEnd(&reader)) {
        VMGIReader_Next(&reader);
        EXPECT_NE(reader.item.kind, VMGI_ITEM_BROKEN);
        items.push_back(reader.item);
    }
    return items;
}

// EXPECT and not ASSERT, since gtest's ASSERT macros return without a value and so need a void
// function.
VMGITokens Finish(VMGIProgram* program) {
    VMGIProgramResult result;
    EXPECT_TRUE(VMGIProgram_Finalize(program, &result));
    return result.tokens;
}

TEST(VMGIEmit, LeastProgramsAreAsTheFormatHasThem) {
    // The temporary program lives until the end of the whole expression, long enough for Finish to
    // return its own copy of the tokens.
    EXPECT_EQ(Finish(VMGIProgram_Create(VMGI_PROGRAM_DOMAIN).get()), (VMGITokens{2, 4}));

    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    const VMGIEmitOperand input = VMGIEmit_DeclareInput(program.get(), VMGI_SEMANTIC_POSITION, 0);
    const VMGIEmitOperand output = VMGIEmit_DeclareOutput(program.get(), VMGI_SEMANTIC_POSITION, 0);
    VMGIEmit_Instruction(program.get(), VMGI_OP_MOV, {output}, {input});
    VMGIProgramResult result;
    VMGIInputMap inputs;
    std::vector<VMGIOutputSemantic> outputs;
    ASSERT_TRUE(VMGIProgram_Finalize(program.get(), &result, &inputs, &outputs));
    // Written out as numbers and not read back, so that a change made to the writer and the reader
    // alike still shows up here.
    EXPECT_EQ(result.tokens, (VMGITokens{0x902, 0, 0x40F1018, 0, 0, 0x40F1818, 0, 0, 0x50001A,
                                         0x1E3, 0x39000002}));
    // The map goes by register. The only input took the first free one, 0, so 1 has to be absent.
    EXPECT_TRUE(inputs[0].present);
    EXPECT_FALSE(inputs[1].present);
    EXPECT_EQ(outputs.size(), 1u);
}

// Whatever an operand can say, the reader gives it back.
TEST(VMGIEmit, ReaderReturnsWhatWasWritten) {
    // Both indices are relative, each through another file and with other numbers, so that fields
    // mixed up between them would show.
    VMGIEmitOperand element = VMGI_Register(VMGI_FILE_CONSTANT_BUFFER, 700);
    element.indexDim = 2;
    element.index1 = 14;
    element.rel0 = {true, VMGI_FILE_INDEXABLE_TEMP, 3, 2, 12, 4095};
    element.rel1 = {true, VMGI_FILE_TEMP, 1, 1, 4095, 0};
    // 0x7FFF is the largest index that a source can have: the limits test below shows 0x8000
    // failing.
    const VMGIEmitOperand sources[] = {
        VMGI_Negated(VMGI_Absolute(VMGI_Register(VMGI_FILE_TEMP, 0x7FFF))),
        VMGI_Swizzled(VMGI_Register(VMGI_FILE_INPUT, 31), VMGI_Swizzle(3, 1, 0, 2)), element};
    VMGIEmitOperand destination = VMGI_Masked(VMGI_Register(VMGI_FILE_OUTPUT, 9), VMGI_MASK_XYZ);
    // The emitter takes an instruction's saturation from its first destination, and the reader has
    // to hand it back on that same operand.
    destination.saturate = true;
    destination.rel0 = {true, VMGI_FILE_LOOP_COUNTER, 0, 1, 0, 0};

    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    VMGIEmit_Instruction(program.get(), VMGI_OP_MAD, {&destination, 1}, sources, {-1, 0, 2});
    const VMGITokens tokens = Finish(program.get());
    // Each offset takes four bits in two's complement, from bit 8 up: -1 is F, 0 is 0 and 2 is 2,
    // which gives 0x20F00.
    EXPECT_EQ(tokens[3], 0x20F00u);  // the offsets
    // Nothing was declared, so the instruction is the first item. It is copied because the vector
    // is gone after this statement.
    const VMGIInstruction read = Items(tokens).at(0).instruction;
    EXPECT_EQ(read.texelOffset, (std::array<int8_t, 3>{-1, 0, 2}));
    EXPECT_EQ(read.dst[0], destination);
    for (size_t i = 0; i < std::size(sources); i++) {
        EXPECT_EQ(read.src[i], sources[i]) << i;
    }
}

// The calls run in the order of the list, and the indices depend on it. Literal 0 starts with 1
// and 0; {0, 1} finds both there and only swizzles them. {2, 3, 4} doesn't fit in the two places
// left and opens literal 2. {2, 1} then finds the 1 and puts its 2 in the third place, hence the
// swizzle 2, 0, 2, 2. Integer 0x3F800000 has the bits of 1.0f but stays apart, and doubles aren't
// shared even when equal.
TEST(VMGIEmit, LiteralsShareEqualValues) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    VMGIProgram* p = program.get();
    const struct {
        VMGIEmitOperand operand;
        uint32_t index;
        uint8_t swizzle;
    } cases[] = {
        {VMGIEmit_ImmFloat(p, {1.0f, 0.0f}), 0, VMGI_Swizzle(0, 1, 0, 0)},
        {VMGIEmit_ImmFloat(p, {0.0f, 1.0f}), 0, VMGI_Swizzle(1, 0, 1, 1)},
        {VMGIEmit_ImmFloat(p, {1.0f}), 0, VMGI_SWIZZLE_XXXX},
        {VMGIEmit_ImmInt(p, {0x3F800000}), 1, VMGI_SWIZZLE_XXXX},  // another kind
        {VMGIEmit_ImmFloat(p, {2.0f, 3.0f, 4.0f}), 2, VMGI_Swizzle(0, 1, 2, 0)},
        {VMGIEmit_ImmFloat(p, {2.0f, 1.0f}), 0, VMGI_Swizzle(2, 0, 2, 2)},
        {VMGIEmit_ImmBool(p, true), 3, VMGI_SWIZZLE_XXXX},
        {VMGIEmit_ImmBool(p, false), 4, VMGI_SWIZZLE_XXXX},
        {VMGIEmit_ImmBool(p, true), 3, VMGI_SWIZZLE_XXXX},
        {VMGIEmit_ImmDouble(p, 1.0, 1.0), 5, VMGI_SWIZZLE_XYZW},
        {VMGIEmit_ImmDouble(p, 1.0, 1.0), 6, VMGI_SWIZZLE_XYZW},
    };
    for (size_t i = 0; i < std::size(cases); i++) {
        EXPECT_EQ(cases[i].operand.index0, cases[i].index) << i;
        EXPECT_EQ(cases[i].operand.swizzle, cases[i].swizzle) << i;
    }
}

// The lowest run of free registers that is long enough is taken. Registers 0 and 1 are in use
// first; 0 is freed and given out again, and the next 100 go from 2 to 101.
TEST(VMGIEmit, TemporariesAreUsedAgain) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    VMGIProgram* p = program.get();
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 2), 0u);
    VMGIEmit_FreeTemp(p, VMGI_Register(VMGI_FILE_TEMP, 0));
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 1), 0u);
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 100), 2u);
    VMGIEmit_FreeTemp(p, VMGI_Register(VMGI_FILE_TEMP, 63));
    VMGIEmit_FreeTemp(p, VMGI_Register(VMGI_FILE_TEMP, 64));
    // The hole at 63 and 64 is too short for three, so they go behind the last register: 102 to
    // 104. The next request, for two, fills the hole.
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 3), 102u);
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 2), 63u);                    // across two words of the map
    EXPECT_EQ(VMGIEmit_AllocTemps(p, VMGI_TEMP_MAP_BITS), 105u);  // beyond it
    // The count is one past the highest register, here 105 plus the size of the request.
    EXPECT_EQ(p->tempCount, 105 + VMGI_TEMP_MAP_BITS);
}

// With 5 and 7 there, 6 closes the gap and leaves one range. A register asked for twice, like 9,
// changes nothing. The last case has 33 registers without neighbours: they end up as a single
// range from 0 to 100 that covers the gaps too.
TEST(VMGIEmit, ConstantRangesMerge) {
    const struct {
        std::vector<uint32_t> registers;
        std::vector<std::pair<uint32_t, uint32_t>> ranges;
    } cases[] = {
        {{5, 7, 6}, {{5, 7}}},
        {{1, 9, 0, 2, 9}, {{0, 2}, {9, 9}}},
        {{0,  2,  4,  6,  8,  10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30, 32,
          34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 100},
         {{0, 100}}},
    };
    for (const auto& test : cases) {
        const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
        for (const uint32_t reg : test.registers) {
            // Merging never renumbers: the operand keeps the register that was asked for.
            EXPECT_EQ(VMGIEmit_FloatConstant(program.get(), reg).index0, reg);
        }
        std::vector<std::pair<uint32_t, uint32_t>> ranges;
        for (const VMGIRegisterRange& range : program->floatConsts.Used()) {
            ranges.emplace_back(range.first, range.last);
        }
        EXPECT_EQ(ranges, test.ranges);
    }
}

// The mask has bits 0, 2 and 5, so three distances are written. The second one reads plane 2 and
// the third plane 5: outputs are packed, while references keep the plane's own number.
TEST(VMGIEmit, ClipDistancesFollowThePlanes) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    VMGIEmit_ClipDistances(program.get(), 0b100101, VMGI_Register(VMGI_FILE_TEMP, 0));
    EXPECT_EQ(program->outputs.count, 3u);
    const StateRefTable& refs = program->stateRefs;
    ASSERT_EQ(refs.count, 3u);
    EXPECT_EQ(refs.entries[1], (StateRef{STATEREF_DERIVED, DERIVED_UCP + 2, 0}));
    EXPECT_EQ(StateFFP_StateRefName(refs.entries[2]), "DERIVED_UCP_5");
    EXPECT_EQ(refs.deps, STATEREF_DEPS_CLIP_PLANES);
    EXPECT_EQ(refs.slotMax, 2u);
}

// A guest can ask for all of these.
TEST(VMGIEmit, PassedLimitsFailTheProgram) {
    const struct {
        const char* name;
        void (*emit)(VMGIProgram* program, uint32_t i);
        // How many calls with i = 0, 1, 2 and so on still succeed; one more has to fail. Index
        // ranges aren't shared, so even the same one counts each time.
        uint32_t most;
    } cases[] = {
        {"inputs",
         [](VMGIProgram* p, uint32_t i) { VMGIEmit_DeclareInput(p, VMGI_SEMANTIC_GENERIC, i); },
         32},
        {"input registers",
         [](VMGIProgram* p, uint32_t i) {
             // Twelve calls fill registers 20 to 31. The thirteenth asks for 32, which fails
             // although far fewer than 32 inputs are declared.
             VMGIEmit_DeclareInputAt(p, VMGI_SEMANTIC_GENERIC, i, 20 + i);
         },
         12},
        {"outputs",
         [](VMGIProgram* p, uint32_t i) { VMGIEmit_DeclareOutput(p, VMGI_SEMANTIC_GENERIC, i); },
         32},
        {"literals",
         [](VMGIProgram* p, uint32_t i) {
             // Four new values each time, so that no literal can share a place with an earlier
             // one.
             const int32_t n = static_cast<int32_t>(4 * i);
             VMGIEmit_ImmInt(p, {n, n + 1, n + 2, n + 3});
         },
         4096},
        {"literals that are looked at",
         [](VMGIProgram* p, uint32_t i) {
             // Sets the counter by hand instead of searching that often: exactly at the limit the
             // request passes, one step beyond it fails.
             p->literalSteps = VMGI_MAX_LITERAL_STEPS + i;
             VMGIEmit_ImmInt(p, {1});
         },
         1},
        {"index ranges",
         [](VMGIProgram* p, uint32_t) { VMGIEmit_DeclareIndexRange(p, VMGI_FILE_INPUT, 1, 0, 2); },
         16},
        {"interpolations",
         [](VMGIProgram* p, uint32_t i) {
             // The same input each time. The second call asks for another interpolation, which an
             // input can't have.
             VMGIEmit_DeclareInput(p, VMGI_SEMANTIC_GENERIC, 0, static_cast<VMGIInterpolation>(i));
         },
         1},
        {"instructions",
         [](VMGIProgram* p, uint32_t) { VMGIEmit_Instruction(p, VMGI_OP_RET, {}, {}); }, 65536},
        {"index of a source",
         [](VMGIProgram* p, uint32_t i) {
             VMGIEmit_Instruction(p, VMGI_OP_IF, {}, {VMGI_Register(VMGI_FILE_TEMP, 0x7FFF + i)});
         },
         1},
    };
    for (const auto& test : cases) {
        // Once exactly up to the limit and once one past it, each with a fresh program, since a
        // failure stays with the program until it is finalized.
        for (const uint32_t extra : {0u, 1u}) {
            const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
            for (uint32_t i = 0; i < test.most + extra; i++) {
                test.emit(program.get(), i);
            }
            VMGIProgramResult result;
            EXPECT_EQ(VMGIProgram_Finalize(program.get(), &result), extra == 0) << test.name;
            // A failed program hands out no tokens at all, not those written before the limit.
            EXPECT_EQ(result.tokens.empty(), extra != 0) << test.name;
        }
    }
}

// Literals are shared by the phases: each is written once, and isn't changed afterwards.
TEST(VMGIEmit, PhasesDeclareAnewButKeepLiterals) {
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_HULL);
    VMGIProgram* p = program.get();
    VMGIEmit_BeginPhase(p, VMGI_PHASE_CONTROL_POINT);
    EXPECT_EQ(VMGIEmit_ImmFloat(p, {1.0f}).index0, 0u);
    // Even NaN has to leave a program that can be finalized, with the property in it.
    VMGIEmit_SetMaxTessFactor(p, std::nanf(""));
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 3), 0u);
    VMGIEmit_BeginPhase(p, VMGI_PHASE_FORK);
    EXPECT_EQ(VMGIEmit_ImmFloat(p, {1.0f}).index0, 0u);
    // Literal 0 holds just one value, but it was written with the first phase and can't take
    // another, so 2.0 opens literal 1.
    EXPECT_EQ(VMGIEmit_ImmFloat(p, {2.0f}).index0, 1u);
    // The first phase used registers 0 to 2; the new phase counts from 0 again.
    EXPECT_EQ(VMGIEmit_AllocTemps(p, 1), 0u);

    std::string kinds;
    for (const VMGIItem& item : Items(Finish(p))) {
        // One letter for each item, picked by the number of its kind, so the string depends on the
        // order of the kinds in their enum.
        kinds += "dlipP"[item.kind];
    }
    EXPECT_EQ(kinds,
              "PpdlPdl");  // phase, property, temporaries, literal; phase, temporaries, literal
}

TEST(StateRef, TableNotesWhatAProgramReads) {
    StateRefTable table;
    // An untouched range is empty because its minimum lies above its maximum.
    EXPECT_GT(table.floatMin, table.floatMax);
    EXPECT_EQ(StateFFP_AddStateRef(&table, {STATEREF_MATRIX, MATRIX_WVP, 2}), 0u);
    EXPECT_EQ(StateFFP_AddStateRef(&table, {STATEREF_LIGHT, LIGHT_EYEPOS, 0}), 1u);
    // Asking again for the same reference returns its first slot and adds none.
    EXPECT_EQ(StateFFP_AddStateRef(&table, {STATEREF_MATRIX, MATRIX_WVP, 2}), 0u);
    EXPECT_EQ(table.deps, STATEREF_DEPS_LIGHTS | STATEREF_DEPS_TRANSFORMS);
    StateFFP_UseIntConst(&table, 5);
    // Only register 5 is used, yet the integer range begins at 0.
    EXPECT_EQ(table.intMin, 0u);
    EXPECT_EQ(table.intMax, 5u);
    EXPECT_NE(table.deps & STATEREF_DEPS_SHADER_CONSTANTS, 0u);

    // Register 300 leaves no entry, and the second value for register 7 replaces the first, so one
    // literal remains.
    StateFFP_AddLiteral(&table, 300, {});
    StateFFP_AddLiteral(&table, 7, {1, 1, 1, 1});
    StateFFP_AddLiteral(&table, 7, {2, 2, 2, 2});
    ASSERT_EQ(table.literals.size(), 1u);
    EXPECT_EQ(table.literals[0].value[0], 2.0f);
}

}  // namespace
