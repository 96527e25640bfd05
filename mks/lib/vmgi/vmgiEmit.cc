/*
 * Builds a shader program piece by piece: instructions are appended to a token stream, while
 * registers, constants, samplers, resources and literals are noted in tables beside it. The
 * declaring calls return operands to hand to the instruction calls. An instruction is begun, gets
 * its label or extra token, then its destinations and sources, and is ended, which fills in its
 * length; VMGIEmit_Instruction does this for the plain case. Many overflows set one flag,
 * `failed`, which nothing here clears and which stops further tokens and literals.
 */
#include "mks/lib/vmgi/vmgiEmit.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>

#include "lib/panic/panic.h"
#include "mks/lib/vmgi/vmgiProgramInt.h"

namespace {

constexpr uint32_t kLabelBit = 1u << 26;
constexpr uint32_t kExtendedBit = 1u << 27;
// A source token has 15 bits for its first index, between bit 7 and the swizzle at bit 22. A
// destination token has 16, from bit 11.
constexpr uint32_t kMaxSrcIndex = 0x7FFF;
constexpr uint32_t kMaxIndex = 0xFFFF;

// A relative index's register, laid out like a source.
void AddressToken(VMGIProgram* program, const VMGIAddress& address) {
    // Component 2 becomes 0xAA, so whichever place is read yields the same component.
    const uint32_t swizzle = address.component * 0x55u;  // in all four places
    uint32_t token = address.file | swizzle << 22;
    if (address.indexDim > 0) {
        token |= (address.index0 & kMaxSrcIndex) << 7;
    }
    // The second index sits in the upper half of a token of its own, which bit 6 announces.
    if (address.indexDim > 1) {
        program->body.push_back(token | 1u << 6);
        program->body.push_back(address.index1 << 16);
    } else {
        program->body.push_back(token);
    }
}

// What follows an operand's own token.
void IndexTokens(VMGIProgram* program, const VMGIEmitOperand& operand) {
    // The order is fixed: the register of the first relative index, the token of the second index,
    // whose bit 0 says whether another register follows, then that register. The flag for the
    // first one is in the operand's own token.
    if (operand.indexDim > 0 && operand.rel0.used) {
        AddressToken(program, operand.rel0);
    }
    if (operand.indexDim > 1) {
        program->body.push_back(operand.index1 << 16 | uint32_t{operand.rel1.used});
        if (operand.rel1.used) {
            AddressToken(program, operand.rel1);
        }
    }
}

// The register of a declaration that is found, or added if there is room.
template <typename Matches>
VMGIProgramInput* FindInput(VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS>* table,
                            Matches matches) {
    const auto used = table->Used();
    const auto found = std::find_if(used.begin(), used.end(), matches);
    return found != used.end() ? &*found : nullptr;
}

// False, and the program fails, if there is no room or no such register.
bool AddInput(VMGIProgram* program, VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS>* table,
              const VMGIProgramInput& input) {
    if (table->Full() || input.reg >= VMGI_MAX_REGISTERS) {
        VMGIEmit_Fail(program);
        return false;
    }
    table->entries[table->count++] = input;
    return true;
}

// Stands in when a declaration was refused: a register that is in the table, or 0 if the table is
// empty. The program has failed by then, so the operand reaches no token.
VMGIEmitOperand FirstRegister(VMGIRegFile file,
                              const VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS>& table) {
    return VMGI_Register(file, table.count != 0 ? table.entries[0].reg : 0);
}

// Inputs and outputs that are known by their semantics. The register counts only for a new one.
VMGIEmitOperand DeclareBySemantic(VMGIProgram* program, VMGIRegFile file,
                                  VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS>* table,
                                  uint32_t* next, const VMGIProgramInput& wanted) {
    VMGIProgramInput* found = FindInput(table, [&wanted](const VMGIProgramInput& input) {
        return input.semantic == wanted.semantic && input.semanticIndex == wanted.semanticIndex;
    });
    // A repeated declaration keeps its first register and ignores the wanted one. Masks add up, so
    // x first and yz later give xyz, but the interpolation must agree.
    if (found != nullptr) {
        if (found->interpolation != wanted.interpolation) {
            VMGIEmit_Fail(program);
        }
        found->mask |= wanted.mask;
        return VMGI_Register(file, found->reg);
    }
    // After a new entry `next` lies beyond the highest register declared this way: register 5
    // moves it from 2 to 6, and register 1 then leaves it at 6.
    if (!AddInput(program, table, wanted)) {
        return FirstRegister(file, *table);
    }
    *next = std::max(*next, wanted.reg + 1);
    return VMGI_Register(file, wanted.reg);
}

// Inputs that are known by their registers.
VMGIEmitOperand DeclareByRegister(VMGIProgram* program, VMGIRegFile file,
                                  VMGIDeclarations<VMGIProgramInput, VMGI_MAX_REGISTERS>* table,
                                  const VMGIProgramInput& wanted) {
    VMGIProgramInput* found = FindInput(
        table, [&wanted](const VMGIProgramInput& input) { return input.reg == wanted.reg; });
    // The register is the key here, so a second semantic index for it is a conflict. Otherwise the
    // first entry stays and only its mask grows. No counter is moved, as the caller picks the
    // numbers.
    if (found != nullptr) {
        if (found->semanticIndex != wanted.semanticIndex) {
            VMGIEmit_Fail(program);
        }
        found->mask |= wanted.mask;
    } else if (!AddInput(program, table, wanted)) {
        return FirstRegister(file, *table);
    }
    return VMGI_Register(file, wanted.reg);
}

// A register without an index.
VMGIEmitOperand SingleRegister(VMGIRegFile file, uint8_t writeMask = VMGI_MASK_XYZW) {
    VMGIEmitOperand operand;
    operand.file = file;
    operand.writeMask = writeMask;
    return operand;
}

// Merges ranges that touch until none do.
void MergeRanges(VMGIRangeSet* set) {
    for (uint32_t k = 0; k < set->count; k++) {
        for (uint32_t l = k + 1; l < set->count; l++) {
            VMGIRegisterRange& a = set->entries[k];
            const VMGIRegisterRange& b = set->entries[l];
            // Ranges include both ends, so {0, 2} and {3, 4} touch and become {0, 4}. The last
            // entry then fills the gap, so the order of entries means nothing.
            if (a.last + 1 == b.first || b.last + 1 == a.first) {
                a = {std::min(a.first, b.first), std::max(a.last, b.last)};
                set->entries[l] = set->entries[--set->count];
                // The grown range may now touch one that was compared before. The loop's increment
                // wraps this value to 0.
                k = UINT32_MAX;  // from the start
                break;
            }
        }
    }
}

// Notes that a register is used. A set that is full becomes one range over all of it.
VMGIEmitOperand RangeSetAdd(VMGIRangeSet* set, VMGIRegFile file, uint32_t reg) {
    // The operand is the same whichever way the register is noted. Ranges are left disjoint and
    // with a gap between them, so growing one calls for a merge: 2 added to {0, 1} and {3, 4}
    // gives {0, 4}.
    const VMGIEmitOperand operand = VMGI_Register(file, reg);
    for (const VMGIRegisterRange& range : set->Used()) {
        if (range.first <= reg && reg <= range.last) {
            return operand;
        }
    }
    for (VMGIRegisterRange& range : set->Used()) {
        if (range.last + 1 == reg || range.first == reg + 1) {
            range = {std::min(range.first, reg), std::max(range.last, reg)};
            MergeRanges(set);
            return operand;
        }
    }
    if (!set->Full()) {
        set->entries[set->count++] = {reg, reg};
        return operand;
    }
    // A full set gives up precision instead of failing the program: {0, 0} and {4, 5} with 9
    // become {0, 9}. That covers registers nobody asked for, but leaves out none that was added.
    VMGIRegisterRange all = {reg, reg};
    for (const VMGIRegisterRange& range : set->Used()) {
        all = {std::min(all.first, range.first), std::max(all.last, range.last)};
    }
    set->entries[0] = all;
    set->count = 1;
    return operand;
}

// EqualValues lets one word of a literal serve several equal values. None gives each value the
// next free word, which keeps the two halves of a double side by side.
enum class Sharing : bool { None, EqualValues };

// Places the values in a literal and returns the swizzle that reads them there, or nothing if they
// don't fit. `used` is then the literal's new number of words.
bool PlaceValues(VMGIProgramLiteral* literal, std::span<const uint32_t> values, Sharing sharing,
                 uint8_t* swizzle) {
    const uint32_t capacity = literal->kind == VMGI_LITERAL_BOOL ? 1 : 4;
    uint32_t used = literal->used;
    uint32_t selectors = 0;
    uint32_t firstSelector = 0;
    for (uint32_t j = 0; j < 4; j++) {
        // Places past the last value repeat the first value's selector. A literal that holds {1.0}
        // and gets {2.0, 1.0} stores 2.0 as word 1, and the swizzle reads words 1, 0, 1, 1, which
        // is 0x51.
        uint32_t at = firstSelector;
        if (j < values.size()) {
            at = used;
            if (sharing == Sharing::EqualValues) {
                const auto end = literal->words.begin() + used;
                // The search includes words placed earlier in this call, so {3, 3} takes one word.
                // A value that isn't found yields `used`, the next free word.
                at = static_cast<uint32_t>(std::find(literal->words.begin(), end, values[j]) -
                                           literal->words.begin());
            }
            // A found word lies below `used`, so this holds only when a new word is needed and
            // none is left.
            if (at == capacity) {
                return false;
            }
            if (at == used) {
                literal->words[used++] =
                    values[j];  // beyond `used` of a literal that they don't fit
            }
        }
        if (j == 0) {
            firstSelector = at;
        }
        selectors |= at << 2 * j;
    }
    // Set only once each value has its place, so a failed try keeps the old count. The words may
    // have changed by then, which is why Immediate tries existing literals on a copy.
    literal->used = used;
    *swizzle = static_cast<uint8_t>(selectors);
    return true;
}

// Takes the first literal of the same kind that holds the values or has room for them, and adds a
// new one only if there is none. Needs at least one value, as values[0] is read without a check.
VMGIEmitOperand Immediate(VMGIProgram* program, std::span<const uint32_t> values,
                          VMGILiteralKind kind, Sharing sharing) {
    VMGIEmitOperand operand = VMGI_Register(VMGI_FILE_IMMEDIATE, 0);
    auto& pool = program->literals;
    // Each search walks the pool, so the steps of all searches are added up to bound the work for
    // a long program. The test comes before the walk: one search may run past the limit, and the
    // next call fails.
    if (program->literalSteps > VMGI_MAX_LITERAL_STEPS) {
        VMGIEmit_Fail(program);
    }
    if (program->failed) {
        return operand;
    }
    const __m128i firstValue = _mm_set1_epi32(static_cast<int>(values[0]));
    for (uint32_t i = 0; i < pool.count; i++) {
        program->literalSteps++;
        VMGIProgramLiteral& literal = pool.entries[i];
        // Most literals of a long program are full and hold something else. Their words are
        // compared at once: with a jump for each, the search takes up to twice as long, depending
        // on where the linker puts it.
        const auto* const words = reinterpret_cast<const __m128i*>(literal.words.data());
        // A full literal is of use only if it already holds all the values, the first included.
        // This test only rules literals out; PlaceValues decides.
        const bool mayFit = literal.used < 4 || _mm_movemask_epi8(_mm_cmpeq_epi32(
                                                    _mm_loadu_si128(words), firstValue)) != 0;
        if (!mayFit || literal.kind != kind) {
            continue;
        }
        // Literals that are in the stream already can't take new values.
        VMGIProgramLiteral changed = literal;
        // A literal in the stream still serves if it holds the values already, which shows in an
        // unchanged `used`. A candidate turned down here may have set the swizzle; the literal
        // that is taken sets it again.
        if (!PlaceValues(&changed, values, sharing, &operand.swizzle) ||
            (i < program->literalsWritten && changed.used != literal.used)) {
            continue;
        }
        literal = changed;
        operand.index0 = i;
        return operand;
    }

    if (pool.Full()) {
        VMGIEmit_Fail(program);
        return operand;
    }
    operand.index0 = pool.count;
    VMGIProgramLiteral& literal = pool.entries[pool.count++];
    literal = {.words = {}, .used = 0, .kind = kind};
    // An empty literal has room for what the callers pass: up to four words, or one for a bool.
    // The call also fills the literal and sets the swizzle, so it is more than a check.
    VERIFY(PlaceValues(&literal, values, sharing, &operand.swizzle));
    return operand;
}

// Works on raw words, so values are shared by bit pattern: 0.0 and -0.0 stay apart.
template <typename T>
VMGIEmitOperand ImmediateValues(VMGIProgram* program, std::span<const T> values,
                                VMGILiteralKind kind) {
    VERIFY(!values.empty() && values.size() <= 4);
    std::array<uint32_t, 4> words{};
    std::transform(values.begin(), values.end(), words.begin(),
                   [](T value) { return std::bit_cast<uint32_t>(value); });
    return Immediate(program, std::span(words).first(values.size()), kind, Sharing::EqualValues);
}

// The reference first gets a slot in the table of state references, and that slot is then noted as
// a used state constant.
VMGIEmitOperand StateRefOperand(VMGIProgram* program, const StateRef& ref) {
    return VMGIEmit_StateConstant(program, StateFFP_AddStateRef(&program->stateRefs, ref));
}

// The operand names the register that the StateFFP call returns, not `reg` itself, and that one is
// noted in the program's ranges.
VMGIEmitOperand GuestConstant(VMGIProgram* program, StateRefConstFile file, uint32_t reg) {
    switch (file) {
        case STATEREF_CONST_FLOAT:
            return VMGIEmit_FloatConstant(program,
                                          StateFFP_UseFloatConst(&program->stateRefs, reg));
        case STATEREF_CONST_BOOL:
            return VMGIEmit_BoolConstant(program, StateFFP_UseBoolConst(&program->stateRefs, reg));
        case STATEREF_CONST_INT:
            return VMGIEmit_IntConstant(program, StateFFP_UseIntConst(&program->stateRefs, reg));
    }
    NOT_REACHED();
}

void AddIndexRange(VMGIProgram* program, const VMGIIndexRange& range) {
    if (program->indexRanges.Full()) {
        VMGIEmit_Fail(program);
        return;
    }
    program->indexRanges.entries[program->indexRanges.count++] = range;
}

}  // namespace

// Emitting calls report no error of their own, so whoever uses the program has to look at this
// flag.
void VMGIEmit_Fail(VMGIProgram* program) { program->failed = true; }

// ---- Instructions ----
//
// A program that has failed takes no more tokens: whatever the guest's shader asks for, it stays
// small.

uint32_t VMGIEmit_BeginInstruction(VMGIProgram* program, VMGIOpcode opcode, bool saturate,
                                   bool testNonZero, uint32_t dstCount, uint32_t srcCount,
                                   VMGITexelOffset offset) {
    if (program->instructionCount == VMGI_MAX_INSTRUCTIONS) {
        VMGIEmit_Fail(program);
    }
    // 0 is no error code: the later calls for this instruction test `failed` before they use the
    // position.
    if (program->failed) {
        return 0;
    }
    program->instructionCount++;

    const uint32_t position = static_cast<uint32_t>(program->body.size());
    // Each offset takes four bits in two's complement: u = -1 and v = 2 give 0xF00 | 0x2000 =
    // 0x2F00. If all are zero, no extended token is written.
    const uint32_t offsets =
        (offset.u & 0xFu) << 8 | (offset.v & 0xFu) << 12 | (offset.w & 0xFu) << 16;
    // The length, from bit 3, and the label bit stay zero here and are ORed in later. The counts
    // are cut to two and four bits, which hold up to 3 destinations and 15 sources.
    program->body.push_back(VMGI_ITEM_INSTRUCTION | opcode << 11 | uint32_t{saturate} << 19 |
                            (dstCount & 3) << 20 | (srcCount & 0xF) << 22 |
                            uint32_t{testNonZero} << 28 | (offsets != 0 ? kExtendedBit : 0));
    if (offsets != 0) {
        program->body.push_back(offsets);
    }
    return position;
}

// Adds a placeholder and returns its place in the body for VMGIEmit_PatchLabel, so a jump can be
// written before its target is known. It has to come before VMGIEmit_EndInstruction, or the length
// leaves the token out.
uint32_t VMGIEmit_ReserveLabel(VMGIProgram* program, uint32_t position) {
    if (program->failed) {
        return 0;
    }
    program->body[position] |= kLabelBit;
    program->body.push_back(0);
    return static_cast<uint32_t>(program->body.size() - 1);
}

// The token is announced by the same bit as texel offsets and, like a label, must be added before
// the instruction is ended.
void VMGIEmit_ExtraToken(VMGIProgram* program, uint32_t position, uint8_t value) {
    if (!program->failed) {
        program->body[position] |= kExtendedBit;
        program->body.push_back(value);
    }
}

// The file is in the low five bits, then come the write mask from bit 5, the relative flag at 9,
// the second index's flag at 10 and the index from 11. The index isn't masked, so one above 0xFFFF
// has to fail first, or it would spill out of its field.
void VMGIEmit_DstOperand(VMGIProgram* program, const VMGIEmitOperand& operand) {
    if (operand.indexDim > 0 && operand.index0 > kMaxIndex) {
        VMGIEmit_Fail(program);
    }
    if (program->failed) {
        return;
    }
    uint32_t token = operand.file | (operand.writeMask & 0xFu) << 5;
    if (operand.indexDim > 0) {
        token |= uint32_t{operand.rel0.used} << 9 | operand.index0 << 11;
    }
    if (operand.indexDim > 1) {
        token |= 1u << 10;
    }
    program->body.push_back(token);
    IndexTokens(program, operand);
}

// Here the relative flag is at bit 5, the second index's flag at 6, the index from 7, the swizzle
// from 22, absolute at 30 and negate at 31. The index has one bit less than in a destination, so
// register 0x8000 can be written to but fails as a source.
void VMGIEmit_SrcOperand(VMGIProgram* program, const VMGIEmitOperand& operand) {
    if (operand.indexDim > 0 && operand.index0 > kMaxSrcIndex) {
        VMGIEmit_Fail(program);
    }
    if (program->failed) {
        return;
    }
    uint32_t token = operand.file | uint32_t{operand.swizzle} << 22 |
                     uint32_t{operand.absolute} << 30 | uint32_t{operand.negate} << 31;
    if (operand.indexDim > 0) {
        token |= uint32_t{operand.rel0.used} << 5 | operand.index0 << 7;
    }
    if (operand.indexDim > 1) {
        token |= 1u << 6;
    }
    program->body.push_back(token);
    IndexTokens(program, operand);
}

// Counts the tokens from `position` on, the first included: one destination and one source without
// extra index tokens make 3, stored as 3 << 3. The length is ORed in, so an instruction must be
// ended only once.
void VMGIEmit_EndInstruction(VMGIProgram* program, uint32_t position) {
    if (!program->failed) {
        const uint32_t length = static_cast<uint32_t>(program->body.size()) - position;
        program->body[position] |= (length & 0xFF) << 3;
    }
}

// Saturation and the test for nonzero belong to the whole instruction and are read from the first
// destination and the first source; on later operands they have no effect here.
void VMGIEmit_Instruction(VMGIProgram* program, VMGIOpcode opcode,
                          std::span<const VMGIEmitOperand> dst,
                          std::span<const VMGIEmitOperand> src, VMGITexelOffset offset) {
    const uint32_t position = VMGIEmit_BeginInstruction(
        program, opcode, !dst.empty() && dst[0].saturate, !src.empty() && src[0].testNonZero,
        static_cast<uint32_t>(dst.size()), static_cast<uint32_t>(src.size()), offset);
    for (const VMGIEmitOperand& operand : dst) {
        VMGIEmit_DstOperand(program, operand);
    }
    for (const VMGIEmitOperand& operand : src) {
        VMGIEmit_SrcOperand(program, operand);
    }
    VMGIEmit_EndInstruction(program, position);
}

// Replaces the low 24 bits and keeps the upper eight, so a label can be patched again.
// `labelPosition` is what VMGIEmit_ReserveLabel returned, not the position of the instruction.
void VMGIEmit_PatchLabel(VMGIProgram* program, uint32_t labelPosition, uint32_t instruction) {
    if (!program->failed) {
        uint32_t& token = program->body[labelPosition];
        token = (token & 0xFF000000) | (instruction & 0xFFFFFF);
    }
}

// Instructions are counted as they begin, so between two of them this is the number of the next
// one, from zero.
uint32_t VMGIEmit_InstructionCount(const VMGIProgram* program) { return program->instructionCount; }

// Writes the dot product of position and plane for each enabled plane. The outputs are numbered
// without gaps: planes 0, 2 and 5 go to clip distances 0, 1 and 2.
void VMGIEmit_ClipDistances(VMGIProgram* program, uint32_t planeMask,
                            const VMGIEmitOperand& position) {
    constexpr uint32_t kPlanes = 6;
    VMGIEmitOperand source = position;
    // The dot product needs the four components as they are, so modifiers on the caller's operand
    // are dropped.
    source.swizzle = VMGI_SWIZZLE_XYZW;
    source.absolute = false;
    source.negate = false;

    // One temporary serves the planes in turn and is given back after the loop.
    const VMGIEmitOperand distance = VMGI_Masked(VMGIEmit_AllocTemp(program), VMGI_MASK_X);
    uint32_t written = 0;
    for (uint32_t plane = 0; plane < kPlanes; plane++) {
        if ((planeMask >> plane & 1) == 0) {
            continue;
        }
        const VMGIEmitOperand output =
            VMGIEmit_DeclareOutput(program, VMGI_SEMANTIC_CLIP_DISTANCE, written++, VMGI_MASK_X);
        VMGIEmit_Instruction(program, VMGI_OP_DP4, {distance},
                             {source, VMGIEmit_StateRef(program, DERIVED_UCP + plane)});
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Masked(output, VMGI_MASK_X)}, {distance});
    }
    VMGIEmit_FreeTemp(program, distance);
}

void VMGIEmit_BeginPhase(VMGIProgram* program, VMGIPhase phase) {
    VMGIProgramBeginPhase(program, phase);
}

// ---- Inputs and outputs ----

VMGIEmitOperand VMGIEmit_DeclareInputAt(VMGIProgram* program, VMGISemantic semantic,
                                        uint32_t semanticIndex, uint32_t reg,
                                        VMGIInterpolation interpolation, uint8_t mask) {
    return DeclareBySemantic(program, VMGI_FILE_INPUT, &program->inputs, &program->nextInput,
                             {semantic, semanticIndex, reg, 0, interpolation, mask});
}

VMGIEmitOperand VMGIEmit_DeclareInput(VMGIProgram* program, VMGISemantic semantic,
                                      uint32_t semanticIndex, VMGIInterpolation interpolation,
                                      uint8_t mask) {
    // The next register is only a proposal: a semantic that is known keeps its own, and the
    // counter stays.
    return VMGIEmit_DeclareInputAt(program, semantic, semanticIndex, program->nextInput,
                                   interpolation, mask);
}

VMGIEmitOperand VMGIEmit_DeclareOutputAt(VMGIProgram* program, VMGISemantic semantic,
                                         uint32_t semanticIndex, uint32_t reg, uint8_t mask) {
    return DeclareBySemantic(program, VMGI_FILE_OUTPUT, &program->outputs, &program->nextOutput,
                             {semantic, semanticIndex, reg, 0, VMGI_INTERPOLATION_CONSTANT, mask});
}

VMGIEmitOperand VMGIEmit_DeclareOutput(VMGIProgram* program, VMGISemantic semantic,
                                       uint32_t semanticIndex, uint8_t mask) {
    return VMGIEmit_DeclareOutputAt(program, semantic, semanticIndex, program->nextOutput, mask);
}

VMGIEmitOperand VMGIEmit_DeclareInputRegister(VMGIProgram* program, uint32_t reg,
                                              VMGISemantic semantic, uint32_t semanticIndex,
                                              uint8_t mask) {
    return DeclareByRegister(program, VMGI_FILE_INPUT, &program->inputs,
                             {semantic, semanticIndex, reg, 0, VMGI_INTERPOLATION_CONSTANT, mask});
}

void VMGIEmit_DeclareInputArray(VMGIProgram* program, uint32_t arraySize, uint32_t reg,
                                VMGISemantic semantic, uint32_t semanticIndex, uint8_t mask) {
    DeclareByRegister(program, VMGI_FILE_INPUT, &program->inputs,
                      {semantic, semanticIndex, reg, arraySize, VMGI_INTERPOLATION_CONSTANT, mask});
}

VMGIEmitOperand VMGIEmit_DeclarePatchConstantInput(VMGIProgram* program, uint32_t reg,
                                                   VMGISemantic semantic, uint32_t semanticIndex,
                                                   uint8_t mask) {
    return DeclareByRegister(program, VMGI_FILE_PATCH_CONSTANT, &program->patchConstants,
                             {semantic, semanticIndex, reg, 0, VMGI_INTERPOLATION_CONSTANT, mask});
}

void VMGIEmit_DeclareInputControlPoint(VMGIProgram* program, uint32_t controlPoints, uint32_t reg,
                                       uint8_t mask) {
    // The register doubles as the semantic index, so declaring it again can't conflict and only
    // widens the mask. The first number of control points stays.
    DeclareByRegister(
        program, VMGI_FILE_INPUT_CONTROL_POINT, &program->controlPoints,
        {VMGI_SEMANTIC_GENERIC, reg, reg, controlPoints, VMGI_INTERPOLATION_CONSTANT, mask});
}

VMGIEmitOperand VMGIEmit_DepthOutput(VMGIProgram* program) {
    // Registers like this one are in no table; a flag in the program notes their use.
    program->depthOutputUsed = true;
    return SingleRegister(VMGI_FILE_DEPTH_OUTPUT, VMGI_MASK_X);
}

VMGIEmitOperand VMGIEmit_CoverageMaskOutput(VMGIProgram* program) {
    program->coverageOutputUsed = true;
    return SingleRegister(VMGI_FILE_COVERAGE_OUTPUT, VMGI_MASK_X);
}

VMGIEmitOperand VMGIEmit_PrimitiveID(VMGIProgram* program) {
    program->primitiveIdUsed = true;
    return SingleRegister(VMGI_FILE_PRIMITIVE_ID);
}

VMGIEmitOperand VMGIEmit_OutputControlPointID(VMGIProgram* program) {
    program->outputControlPointIdUsed = true;
    return SingleRegister(VMGI_FILE_OUTPUT_CONTROL_POINT_ID);
}

VMGIEmitOperand VMGIEmit_ForkInstanceID(VMGIProgram* program) {
    program->forkInstanceIdUsed = true;
    return SingleRegister(VMGI_FILE_FORK_INSTANCE_ID);
}

VMGIEmitOperand VMGIEmit_DomainPoint(VMGIProgram* program, uint8_t mask) {
    // Replaces the mask and doesn't add to it, so a later call has to pass the earlier components
    // too.
    program->domainPointMask = mask;
    return SingleRegister(VMGI_FILE_DOMAIN_POINT);
}

VMGIEmitOperand VMGIEmit_LoopCounter(VMGIProgram* program) {
    program->loopCounterUsed = 1;
    return VMGI_Register(VMGI_FILE_LOOP_COUNTER, 0);
}

// ---- Constants, samplers and resources ----

VMGIEmitOperand VMGIEmit_FloatConstant(VMGIProgram* program, uint32_t reg) {
    return RangeSetAdd(&program->floatConsts, VMGI_FILE_CONST, reg);
}

VMGIEmitOperand VMGIEmit_IntConstant(VMGIProgram* program, uint32_t reg) {
    return RangeSetAdd(&program->intConsts, VMGI_FILE_INT_CONST, reg);
}

VMGIEmitOperand VMGIEmit_BoolConstant(VMGIProgram* program, uint32_t reg) {
    return RangeSetAdd(&program->boolConsts, VMGI_FILE_BOOL_CONST, reg);
}

VMGIEmitOperand VMGIEmit_StateConstant(VMGIProgram* program, uint32_t slot) {
    return RangeSetAdd(&program->stateConsts, VMGI_FILE_STATE_CONST, slot);
}

void VMGIEmit_DeclareConstantBuffer(VMGIProgram* program, uint32_t slot, uint32_t vectors) {
    VERIFY(slot < VMGI_MAX_CONSTANT_BUFFERS && vectors != 0);
    // Buffers are kept by slot, so declaring one again replaces its size.
    program->constantBufferDeclared.set(slot);
    program->constantBufferSize[slot] = vectors;
}

void VMGIEmit_DeclareIndexableTemp(VMGIProgram* program, uint32_t array, uint32_t registers,
                                   uint8_t mask) {
    VERIFY(array < VMGI_MAX_INDEXABLE_TEMPS && registers != 0);
    program->indexableTempDeclared.set(array);
    program->indexableTemps[array] = {registers, mask};
}

void VMGIEmit_SetImmediateConstantBuffer(VMGIProgram* program, std::span<const uint32_t> words) {
    VERIFY(words.size() <= VMGI_MAX_ICB_WORDS);
    std::copy(words.begin(), words.end(), program->icb.entries.begin());
    program->icb.count = static_cast<uint32_t>(words.size());
}

VMGIEmitOperand VMGIEmit_DeclareSampler(VMGIProgram* program, uint32_t index, bool comparison) {
    auto& samplers = program->samplers;
    const auto used = samplers.Used();
    const bool known =
        std::any_of(used.begin(), used.end(),
                    [index](const VMGIProgramSampler& sampler) { return sampler.index == index; });
    // The first declaration of an index decides on the comparison; later ones change nothing. With
    // a full table the operand names the first sampler, so it still refers to a declared one.
    if (!known) {
        if (samplers.Full()) {
            return VMGI_Register(VMGI_FILE_SAMPLER, samplers.entries[0].index);
        }
        samplers.entries[samplers.count++] = {index, comparison};
    }
    return VMGI_Register(VMGI_FILE_SAMPLER, index);
}

VMGIEmitOperand VMGIEmit_Sampler(VMGIProgram* program, uint32_t index) {
    // `false` counts only for a new sampler, so one that compares has to be declared before this
    // is called for its index.
    return VMGIEmit_DeclareSampler(program, index, false);
}

VMGIEmitOperand VMGIEmit_DeclareResource(VMGIProgram* program, uint32_t index,
                                         const VMGIResourceInfo& info) {
    auto& resources = program->resources;
    const auto used = resources.Used();
    const bool known = std::any_of(
        used.begin(), used.end(),
        [index](const VMGIProgramResource& resource) { return resource.index == index; });
    // As with samplers, the first declaration of an index stays, and a different `info` later is
    // ignored.
    if (!known) {
        if (resources.Full()) {
            return VMGI_Register(VMGI_FILE_RESOURCE, resources.entries[0].index);
        }
        resources.entries[resources.count++] = {index, info};
    }
    return VMGI_Register(VMGI_FILE_RESOURCE, index);
}

void VMGIEmit_DeclareIndexRange(VMGIProgram* program, VMGIRegFile file, uint8_t mask,
                                uint32_t first, uint32_t count) {
    AddIndexRange(program, {file, mask, false, first, 0, count});
}

void VMGIEmit_DeclareIndexRange2D(VMGIProgram* program, VMGIRegFile file, uint8_t mask,
                                  uint32_t first, uint32_t index1, uint32_t count) {
    AddIndexRange(program, {file, mask, true, first, index1, count});
}

// ---- Literals ----

VMGIEmitOperand VMGIEmit_ImmFloat(VMGIProgram* program, std::span<const float> values) {
    // The kind is part of the match, so a float and an integer with the same bits don't share a
    // literal.
    return ImmediateValues(program, values, VMGI_LITERAL_FLOAT);
}

VMGIEmitOperand VMGIEmit_ImmInt(VMGIProgram* program, std::span<const int32_t> values) {
    return ImmediateValues(program, values, VMGI_LITERAL_INT);
}

VMGIEmitOperand VMGIEmit_ImmBool(VMGIProgram* program, bool value) {
    const uint32_t word = value;
    return Immediate(program, {&word, 1}, VMGI_LITERAL_BOOL, Sharing::EqualValues);
}

VMGIEmitOperand VMGIEmit_ImmDouble(VMGIProgram* program, double xy, double zw) {
    // Each double fills two words. Without sharing, four words fit only an empty literal, so each
    // pair takes a new one, even if it repeats an earlier pair. The swizzle is 0xE4, words 0 to 3
    // in order.
    const auto words = std::bit_cast<std::array<uint32_t, 4>>(std::array<double, 2>{xy, zw});
    return Immediate(program, words, VMGI_LITERAL_DOUBLE, Sharing::None);
}

// ---- Temporaries ----

uint32_t VMGIEmit_AllocTemps(VMGIProgram* program, uint32_t n) {
    // `run` counts the free registers that end at `reg`, and the first run that is long enough
    // wins. With registers 0 and 2 taken and n = 2, it reaches 2 at register 4, so `first` is 4 +
    // 1 - 2 = 3. A run may cross from one word of the map to the next.
    uint32_t run = 0;
    for (uint32_t reg = 0; reg < VMGI_TEMP_MAP_BITS; reg++) {
        const uint64_t word = program->tempMap[reg / 64];
        // A word without free bits is skipped at once: `reg` moves to its last bit, and the loop's
        // increment to the next word.
        if (word == UINT64_MAX) {
            run = 0;
            reg |= 63;
            continue;
        }
        run = (word >> reg % 64 & 1) != 0 ? 0 : run + 1;
        if (run < n) {
            continue;
        }
        const uint32_t first = reg + 1 - n;
        for (uint32_t i = first; i <= reg; i++) {
            program->tempMap[i / 64] |= uint64_t{1} << i % 64;
        }
        program->tempCount = std::max(program->tempCount, reg + 1);
        return first;
    }

    const uint32_t first = program->tempCount;
    program->tempCount += n;
    // The highest register has to fit the index of a source operand.
    if (program->tempCount > kMaxSrcIndex) {
        VMGIEmit_Fail(program);
    }
    return first;
}

// Frees a single register, so a run from VMGIEmit_AllocTemps takes a call for each. `tempCount`
// isn't lowered, as it stands for the highest register ever handed out. Registers past the end of
// the map aren't tracked and don't come back.
void VMGIEmit_FreeTemp(VMGIProgram* program, const VMGIEmitOperand& temp) {
    VERIFY(temp.file == VMGI_FILE_TEMP);
    if (temp.index0 < VMGI_TEMP_MAP_BITS) {
        program->tempMap[temp.index0 / 64] &= ~(uint64_t{1} << temp.index0 % 64);
    }
}

// ---- Properties ----

void VMGIEmit_SetGSInputPrimitive(VMGIProgram* program, VMGIPrimitive primitive) {
    // The setters in this section only store: a later call replaces the value, and a failed
    // program still takes it.
    program->gsInputPrimitive = primitive;
}

void VMGIEmit_SetGSOutputTopology(VMGIProgram* program, VMGIPrimitive primitive) {
    program->gsOutputTopology = primitive;
}

void VMGIEmit_SetGSMaxOutputVertices(VMGIProgram* program, uint32_t vertices) {
    program->gsMaxOutputVertices = vertices;
}

void VMGIEmit_SetPixelProperty3(VMGIProgram* program, uint32_t usesPosition) {
    program->pixelUsesPosition = usesPosition;
}

void VMGIEmit_SetPixelProperty5(VMGIProgram* program, uint32_t knownShader) {
    program->knownShader = knownShader;
}

void VMGIEmit_SetInputControlPointCount(VMGIProgram* program, uint32_t count) {
    program->inputControlPointCount = count;
}

void VMGIEmit_SetOutputControlPointCount(VMGIProgram* program, uint32_t count) {
    program->outputControlPointCount = count;
}

void VMGIEmit_SetTessDomain(VMGIProgram* program, uint32_t domain) { program->tessDomain = domain; }

void VMGIEmit_SetTessPartitioning(VMGIProgram* program, uint32_t partitioning) {
    program->tessPartitioning = partitioning;
}

void VMGIEmit_SetTessOutputPrimitive(VMGIProgram* program, uint32_t primitive) {
    program->tessOutputPrimitive = primitive;
}

void VMGIEmit_SetMaxTessFactor(VMGIProgram* program, float factor) {
    program->maxTessFactor = factor;
}

void VMGIEmit_SetForkInstanceCount(VMGIProgram* program, uint32_t count) {
    program->forkInstanceCount = count;
}

// ---- State references ----

VMGIEmitOperand VMGIEmit_StateRef(VMGIProgram* program, uint32_t id) {
    return StateRefOperand(program, {STATEREF_DERIVED, id, 0});
}

VMGIEmitOperand VMGIEmit_StateRefIndexed(VMGIProgram* program, StateRefCombiner id,
                                         uint32_t stage) {
    return StateRefOperand(program, {STATEREF_COMBINER, id, stage});
}

VMGIEmitOperand VMGIEmit_StateRefKind2(VMGIProgram* program, uint32_t id, uint32_t row) {
    // A reference covers one row, so a whole matrix takes a call for each of its rows.
    return StateRefOperand(program, {STATEREF_MATRIX, id, row});
}

VMGIEmitOperand VMGIEmit_StateRefKind3(VMGIProgram* program, StateRefLight id, uint32_t light) {
    return StateRefOperand(program, {STATEREF_LIGHT, id, light});
}

// The table notes a register and no kind: a program reads the constants of its own shader only.
VMGIEmitOperand VMGIEmit_StateRefLegacy(VMGIProgram* program, StateRefConstFile file,
                                        uint32_t reg) {
    return GuestConstant(program, file, reg);
}

VMGIEmitOperand VMGIEmit_StateRefKind5(VMGIProgram* program, StateRefConstFile file, uint32_t reg) {
    return GuestConstant(program, file, reg);
}

void VMGIEmit_StateRefLegacyRange(VMGIProgram* program, uint32_t first, uint32_t count) {
    // Called for what it notes in the tables; the operands are dropped. A count of 0 still notes
    // `first`.
    for (uint32_t i = 0; i < std::max(count, 1u); i++) {
        GuestConstant(program, STATEREF_CONST_FLOAT, first + i);
    }
}

void VMGIEmit_PushStateRef(VMGIProgram* program, uint32_t reg, const std::array<float, 4>& value) {
    // Only the table of state references takes the value: no token is emitted, and no constant
    // range is noted.
    StateFFP_AddLiteral(&program->stateRefs, reg, value);
}
