/*
 * Translates a guest shader one instruction at a time, from its tokens to the intermediate
 * program. The operands of an instruction are resolved first, then the shader kind's own handling
 * is tried, and what that leaves goes to the shared translation; a predicated result takes a
 * detour through a temporary. Registers, open blocks, loops and labels live in members for the
 * length of the shader, and the checks at its end need the blocks closed and the calls patched. A
 * refusal at any step ends the translation.
 */
#include "mks/lib/shaders/shaderTransMain.h"

#include <bit>

#include "lib/log/log.h"
#include "mks/lib/shaders/shaderTransArith.h"
#include "mks/lib/shaders/shaderTransFlow.h"

namespace {

// A matrix opcode is a dot product of dotSize components for each of the rows. The first digit of
// its name is the dot size and the second the rows, so m4x3 is {3, 4}.
struct MatrixShape {
    uint32_t rows;
    uint32_t dotSize;
};
MatrixShape ShapeOf(LegacyOpcode opcode) {
    switch (opcode) {
        case LEGACY_OP_M4X4:
            return {4, 4};
        case LEGACY_OP_M4X3:
            return {3, 4};
        case LEGACY_OP_M3X4:
            return {4, 3};
        case LEGACY_OP_M3X3:
            return {3, 3};
        default:
            return {2, 3};
    }
}

}  // namespace

ShaderTransMain::ShaderTransMain(VMGIProgram* program, const ShaderTransOptions& options,
                                 LegacyShaderKind kind, std::span<const uint32_t> tokens,
                                 bool hasNativeLoops)
    : tokens_(tokens), kind_(kind), hasNativeLoops_(hasNativeLoops) {
    base_.program = program;
    base_.options = options;
}

bool ShaderTransMain::Translate() {
    if (!LegacyShaderReader_Init(&reader_, tokens_, kind_) || !Begin()) {
        return false;
    }
    LegacyShaderInstruction guest;
    while (LegacyShaderReader_NextInstruction(&reader_, &guest)) {
        if (!Instruction(guest)) {
            Log_Level(LOG_LEVEL_DEBUG, "ShaderTrans: shader %08x refused at %08x\n", Version(),
                      guest.token);
            return false;
        }
        // Scratches may be given out again only once the instruction is wholly written, as its
        // sources can sit in them.
        ShaderTrans_ResetScratch(&base_);
    }
    // A main program that ended in a return outside of blocks has its outputs finished already;
    // doing it again would put them behind its RET.
    if (!mainEnded_) {
        FinishOutputs();
    }
    VMGIEmit_Instruction(Program(), VMGI_OP_END, {}, {});
    // The loop ends for a reader error as it does for the end of the shader, and a subroutine that
    // never came or a block left open shows only now.
    return !reader_.error && ShaderTrans_AllCallsResolved(base_) &&
           ShaderTransCond_IsEmpty(&blocks_);
}

bool ShaderTransMain::Instruction(const LegacyShaderInstruction& guest) {
    switch (guest.Opcode()) {
        case LEGACY_OP_DCL:
            return Declare(guest.declaration[0], guest.declaration[1]);
        case LEGACY_OP_DEF:
        case LEGACY_OP_DEFI:
        case LEGACY_OP_DEFB:
            return Define(guest);
        case LEGACY_OP_NOP:
        case LEGACY_OP_COMMENT:
            return true;
        // phase belongs to pixel shaders 1.4, which have a translator of their own.
        case LEGACY_OP_PHASE:
            return false;
        default:
            break;
    }

    ShaderTransInstruction instruction{.guest = guest};
    // texkill carries its register in the place of a destination but reads it, so it mustn't get a
    // mask or a predicated temporary here.
    const bool hasDst = guest.info.dstCount != 0 && guest.Opcode() != LEGACY_OP_TEXKILL;
    if (hasDst) {
        const Operand dst = Destination(guest.dst, guest.dstAddress);
        if (!dst) {
            return false;
        }
        // Without a mask it is x.
        const uint8_t mask = Legacy_WriteMask(guest.dst);
        // The register's own mask limits the guest's: if the register has only x (1) and the guest
        // writes xyzw (15), the result is 1.
        instruction.dst =
            VMGI_Masked(*dst, dst->writeMask & (mask != 0 ? mask : uint8_t{VMGI_MASK_X}));
        instruction.dst.saturate |= Legacy_IsSaturated(guest.dst);
    }
    const VMGIEmitOperand dst = instruction.dst;
    const bool isPredicated = hasDst && Legacy_IsPredicated(guest.token);
    if (isPredicated) {
        // The result goes to a temporary first, since the destination must keep its old value
        // where the predicate fails. A saturate stays with `dst` and takes effect in the MOV of
        // MergePredicated.
        instruction.dst = VMGI_Masked(VMGIEmit_AllocTemp(Program()), dst.writeMask);
    }
    for (uint32_t i = 0; i < guest.info.srcCount; i++) {
        const Operand source = Source(guest.src[i]);
        if (!source) {
            return false;
        }
        instruction.src[i] = *source;
    }

    // The kind's own translation goes first, so it can take over an opcode that the shared one
    // would handle too.
    const Result result = TranslateOwn(instruction);
    if (result == Result::Refused || (result == Result::Shared && !TranslateShared(instruction))) {
        return false;
    }
    if (isPredicated) {
        MergePredicated(guest, dst, instruction.dst);
        VMGIEmit_FreeTemp(Program(), instruction.dst);
    }
    return true;
}

// ---- Registers ----

VMGIEmitOperand ShaderTransMain::Once(VMGIEmitOperand* slot) {
    if (!IsSet(*slot)) {
        *slot = VMGIEmit_AllocTemp(Program());
    }
    return *slot;
}

ShaderTransMain::Operand ShaderTransMain::SharedDestination(uint32_t type, uint32_t number) {
    if (type == LEGACY_REG_TEMP && number < temps_.size()) {
        return Once(&temps_[number]);
    }
    return type == LEGACY_REG_PREDICATE ? Operand(Once(&predicate_)) : std::nullopt;
}

ShaderTransMain::Operand ShaderTransMain::SharedRegister(uint32_t type, uint32_t number) {
    // The guest's constant, unless the shader defines it.
    const auto constant = [&](const auto& defs, StateRefConstFile file) -> Operand {
        if (number >= defs.size()) {
            return std::nullopt;
        }
        // When indexesConstants_ is set, Define leaves floatDefs_ alone, and the reference by
        // number serves the constants that the shader defines as well.
        return IsSet(defs[number]) ? defs[number]
                                   : VMGIEmit_StateRefLegacy(Program(), file, number);
    };
    switch (type) {
        case LEGACY_REG_TEMP:
            return SharedDestination(type, number);
        case LEGACY_REG_CONST:
            return constant(floatDefs_, STATEREF_CONST_FLOAT);
        case LEGACY_REG_CONSTINT:
            return constant(intDefs_, STATEREF_CONST_INT);
        case LEGACY_REG_CONSTBOOL:
            return constant(boolDefs_, STATEREF_CONST_BOOL);
        case LEGACY_REG_SAMPLER:
            return number < samplers_.size() && IsSet(samplers_[number].operand)
                       ? Operand(samplers_[number].operand)
                       : std::nullopt;
        case LEGACY_REG_LOOP:
            if (!hasNativeLoops_) {
                return ShaderTrans_GetLoopCounter(&loops_, Program());
            }
            return number == 0 ? Operand(VMGIEmit_LoopCounter(Program())) : std::nullopt;
        // Instruction resolves each source before the opcode is translated, so a label needs some
        // operand, or its call would be refused. The value isn't used.
        case LEGACY_REG_LABEL:  // calls look at the token
            return VMGIEmit_ImmFloat(Program(), {0.0f});
        case LEGACY_REG_PREDICATE: {
            VMGIEmitOperand predicate = Once(&predicate_);
            predicate.testNonZero = true;
            return predicate;
        }
        default:
            return std::nullopt;
    }
}

VMGIEmitOperand ShaderTransMain::ApplyModifier(uint32_t token, VMGIEmitOperand operand) {
    switch (Legacy_SourceModifier(token)) {
        case LEGACY_MOD_NEG:
            return VMGI_Negated(operand);
        case LEGACY_MOD_ABS:
            return VMGI_Absolute(operand);
        case LEGACY_MOD_ABSNEG:
            return VMGI_Negated(VMGI_Absolute(operand));
        case LEGACY_MOD_BIAS: {
            // A bias has no flag in the operand, so it is worked out in a scratch. The ADD already
            // applies the swizzle and the relative index, and the scratch is read as it is: 0.75
            // gives 0.25.
            const VMGIEmitOperand result = ShaderTrans_GetScratch(&base_);
            Emit(VMGI_OP_ADD, result, {operand, VMGIEmit_ImmFloat(Program(), {-0.5f})});
            return result;
        }
        case LEGACY_MOD_NOT: {
            const uint32_t type = Legacy_RegisterType(token);
            // A predicate holds all ones or 0 and not a number, so the test is turned round
            // instead of the value.
            if (type == LEGACY_REG_PREDICATE) {
                operand.testNonZero = false;
                return operand;
            }
            if (type == LEGACY_REG_CONSTBOOL) {
                return VMGI_Negated(operand);
            }
            // For other registers "not" is 1 - x: 0.25 becomes 0.75.
            const VMGIEmitOperand result = ShaderTrans_GetScratch(&base_);
            Emit(VMGI_OP_ADD, result,
                 {VMGIEmit_ImmFloat(Program(), {1.0f}), VMGI_Negated(operand)});
            return result;
        }
        default:  // those of models 1
            return operand;
    }
}

ShaderTransMain::Operand ShaderTransMain::Source(const LegacyShaderSource& source) {
    const uint32_t type = Legacy_RegisterType(source.token);
    const Operand reg = Register(type, Legacy_RegisterNumber(source.token));
    if (!reg) {
        return std::nullopt;
    }
    VMGIEmitOperand operand = VMGI_Swizzled(*reg, Legacy_Swizzle(source.token));
    if (Legacy_IsRelative(source.token)) {
        const uint32_t addressType = Legacy_RegisterType(source.address);
        const Operand address = Register(addressType, Legacy_RegisterNumber(source.address));
        // MayIndex decides which register may index which file, and of the address registers only
        // number 0 is accepted.
        if (!address || !MayIndex(type, addressType) ||
            Legacy_RegisterNumber(source.address) != 0) {
            return std::nullopt;
        }
        const VMGIEmitOperand index = VMGI_Swizzled(*address, Legacy_Swizzle(source.address));
        // The index is a single component, the one in the low two bits of the swizzle: yyyy (0x55)
        // gives 1, which is y. It has to be set before ApplyModifier, whose instruction may be the
        // one that reads the indexed register.
        operand.rel0 = {true,           index.file,   static_cast<uint8_t>(index.swizzle & 3),
                        index.indexDim, index.index0, index.index1};
    }
    return ApplyModifier(source.token, operand);
}

bool ShaderTransMain::Define(const LegacyShaderInstruction& guest) {
    const uint32_t number = Legacy_RegisterNumber(guest.declaration[0]);
    const std::array<uint32_t, 4> words = {guest.declaration[1], guest.declaration[2],
                                           guest.declaration[3], guest.declaration[4]};
    switch (guest.Opcode()) {
        case LEGACY_OP_DEF: {
            // The tokens hold the bits of the floats, so a conversion by value would be wrong:
            // 0x3F800000 is 1.0.
            const auto values = std::bit_cast<std::array<float, 4>>(words);
            if (number >= floatDefs_.size()) {
                return false;
            }
            // An immediate can't be reached through an index. A shader that indexes its constants
            // needs the defined values among the others, each at its own number.
            if (indexesConstants_) {
                VMGIEmit_PushStateRef(Program(), number, values);
            } else {
                floatDefs_[number] = VMGIEmit_ImmFloat(Program(), values);
            }
            return true;
        }
        case LEGACY_OP_DEFI:
            if (number >= intDefs_.size()) {
                return false;
            }
            intDefs_[number] =
                VMGIEmit_ImmInt(Program(), std::bit_cast<std::array<int32_t, 4>>(words));
            return true;
        default:
            if (number >= boolDefs_.size()) {
                return false;
            }
            boolDefs_[number] = VMGIEmit_ImmBool(Program(), (words[0] & 0xFF) != 0);
            return true;
    }
}

// Components of the result are written one by one, each under the predicate's component that the
// guest names for it.
void ShaderTransMain::MergePredicated(const LegacyShaderInstruction& guest,
                                      const VMGIEmitOperand& dst, const VMGIEmitOperand& result) {
    VMGIEmitOperand predicate = Once(&predicate_);
    // With "not" the IF runs where the predicate is 0.
    predicate.testNonZero = Legacy_SourceModifier(guest.predicate) != LEGACY_MOD_NOT;
    const uint8_t swizzle = Legacy_Swizzle(guest.predicate);
    // Components that name the same selector share one IF. With swizzle xxyy (0x50) and mask xyw
    // (0xB), selector 0 gives 0x3 and selector 1 gives 0xC & 0xB = 0x8, so there are two IFs, and
    // z keeps its old value.
    for (unsigned selector = 0; selector < 4; selector++) {
        uint8_t mask = 0;
        for (unsigned c = 0; c < 4; c++) {
            mask = static_cast<uint8_t>(mask | uint32_t{(swizzle >> 2 * c & 3) == selector} << c);
        }
        mask &= dst.writeMask;
        if (mask != 0) {
            ShaderTransInst_If(&base_, ShaderTrans_Replicated(predicate, selector));
            Emit(VMGI_OP_MOV, VMGI_Masked(dst, mask), {result});
            VMGIEmit_Instruction(Program(), VMGI_OP_ENDIF, {}, {});
        }
    }
}

// ---- Instructions ----

bool ShaderTransMain::Sample(const ShaderTransInstruction& instruction) {
    const LegacyShaderInstruction& guest = instruction.guest;
    const VMGIEmitOperand& sampler = instruction.src[1];
    if (sampler.file != VMGI_FILE_SAMPLER) {
        return false;
    }
    const ShaderTransSampler& declared = samplers_[sampler.index0];
    ShaderTransInst_TexSample(
        &base_, guest.Opcode(), Legacy_Control(guest.token), declared.target, declared.comparison,
        {instruction.src[0], sampler, instruction.src[2], instruction.src[3]}, instruction.dst);
    return true;
}

// The rows are the registers from source 1 on.
bool ShaderTransMain::Matrix(const ShaderTransInstruction& instruction) {
    const MatrixShape shape = ShapeOf(instruction.guest.Opcode());
    std::array<VMGIEmitOperand, 4> rows;
    LegacyShaderSource source = instruction.guest.src[1];
    const uint32_t first = Legacy_RegisterNumber(source.token);
    for (uint32_t i = 0; i < shape.rows; i++) {
        // Only the number moves on, so the rows share the first one's swizzle, modifier and index:
        // m4x3 with c10 reads c10, c11 and c12. The mask keeps a carry from reaching bit 11, where
        // the register type has its upper bits.
        source.token = (source.token & ~0x7FFu) | ((first + i) & 0x7FF);
        const Operand row = Source(source);
        if (!row) {
            return false;
        }
        rows[i] = *row;
    }
    ShaderTransInst_Matrix(&base_, shape.dotSize, std::span(rows).first(shape.rows),
                           instruction.dst, instruction.src[0]);
    return true;
}

bool ShaderTransMain::OpenBlock(const ShaderTransInstruction& instruction) {
    const LegacyOpcode opcode = instruction.guest.Opcode();
    if (!ShaderTransCond_Push(&blocks_, opcode)) {
        return false;
    }
    const auto& src = instruction.src;
    if (opcode == LEGACY_OP_IF) {
        ShaderTransInst_If(&base_, src[0]);
        return true;
    }
    if (opcode == LEGACY_OP_IFC) {
        ShaderTransInst_Ifc(&base_, instruction.guest.token, src[0], src[1]);
        return true;
    }
    const bool isLoop = opcode == LEGACY_OP_LOOP;
    const VMGIEmitOperand& rounds = src[isLoop ? 1 : 0];
    // loop names aL as source 0 and its integers as source 1; rep has only the integers. Those
    // that the shader defines arrive as immediates, the others as integer constants.
    if ((isLoop && Legacy_RegisterType(instruction.guest.src[0].token) != LEGACY_REG_LOOP) ||
        (rounds.file != VMGI_FILE_IMMEDIATE && rounds.file != VMGI_FILE_INT_CONST)) {
        return false;
    }
    if (!hasNativeLoops_) {
        // This fails at the fifth nested loop, although blocks_ has room for 64 blocks.
        return ShaderTransInst_LoopBegin(
            &loops_, Program(), isLoop ? ShaderTransLoopKind::Loop : ShaderTransLoopKind::Rep,
            rounds);
    }
    if (isLoop) {
        VMGIEmit_Instruction(Program(), VMGI_OP_LOOP2, {}, {src[0], rounds});
    } else {
        VMGIEmit_Instruction(Program(), VMGI_OP_REP, {}, {rounds});
    }
    return true;
}

bool ShaderTransMain::CloseBlock(LegacyOpcode opcode) {
    if (!ShaderTransCond_PopMatch(&blocks_, opcode)) {
        return false;
    }
    if (opcode == LEGACY_OP_ENDIF) {
        VMGIEmit_Instruction(Program(), VMGI_OP_ENDIF, {}, {});
        return true;
    }
    const bool isLoop = opcode == LEGACY_OP_ENDLOOP;
    if (!hasNativeLoops_) {
        return ShaderTransInst_LoopEnd(
            &loops_, Program(), isLoop ? ShaderTransLoopKind::Loop : ShaderTransLoopKind::Rep);
    }
    VMGIEmit_Instruction(Program(), isLoop ? VMGI_OP_ENDLOOP2 : VMGI_OP_ENDREP, {}, {});
    return true;
}

void ShaderTransMain::Return() {
    // A return from the main program ends the shader, so the outputs have to be finished before
    // each of them. One from a subroutine only goes back to the caller.
    if (!base_.inSubroutine) {
        FinishOutputs();
        // Within an open block the return may be skipped, and the main program goes on behind it.
        mainEnded_ |= ShaderTransCond_IsEmpty(&blocks_);
    }
    VMGIEmit_Instruction(Program(), VMGI_OP_RET, {}, {});
    // A return inside a block leaves the subroutine open; the one outside of blocks is its end.
    if (base_.inSubroutine && ShaderTransCond_IsEmpty(&blocks_)) {
        VMGIEmit_Instruction(Program(), VMGI_OP_ENDSUB, {}, {});
        base_.inSubroutine = false;
    }
}

bool ShaderTransMain::TranslateShared(const ShaderTransInstruction& instruction) {
    const LegacyShaderInstruction& guest = instruction.guest;
    const VMGIEmitOperand& dst = instruction.dst;
    const auto& src = instruction.src;
    switch (guest.Opcode()) {
        case LEGACY_OP_MOV:
        case LEGACY_OP_ADD:
        case LEGACY_OP_MAD:
        case LEGACY_OP_MUL:
        case LEGACY_OP_DP3:
        case LEGACY_OP_DP4:
        case LEGACY_OP_MIN:
        case LEGACY_OP_MAX:
        case LEGACY_OP_EXP:
        case LEGACY_OP_LRP:
        case LEGACY_OP_FRC:
            // One guest instruction is one of ours here, so the table's opcode is enough. srcCount
            // cuts off the operands that the instruction doesn't have.
            VMGIEmit_Instruction(Program(), guest.info.vmgi, {&dst, 1},
                                 std::span(src).first(guest.info.srcCount));
            return true;
        case LEGACY_OP_SUB:
            Emit(VMGI_OP_ADD, dst, {src[0], VMGI_Negated(src[1])});
            return true;
        case LEGACY_OP_POW:
            // The guest's pow takes the base without its sign: -2 to the power of 3 gives 8.
            Emit(VMGI_OP_POW, dst, {VMGI_Absolute(src[0]), src[1]});
            return true;
        case LEGACY_OP_ABS:
            Emit(VMGI_OP_MOV, dst, {VMGI_Absolute(src[0])});
            return true;
        case LEGACY_OP_RCP:
            ShaderTransInst_Rcp(&base_, dst, src[0]);
            return true;
        case LEGACY_OP_RSQ:
            ShaderTransInst_Rsq(&base_, dst, src[0]);
            return true;
        case LEGACY_OP_LOG:
            ShaderTransInst_Log(&base_, dst, src[0]);
            return true;
        case LEGACY_OP_NRM:
            ShaderTransInst_Nrm(&base_, dst, src[0]);
            return true;
        case LEGACY_OP_SINCOS:
            ShaderTransInst_SinCos(&base_, dst, src[0]);
            return true;
        case LEGACY_OP_CRS:
            ShaderTransInst_Crs(&base_, dst, src[0], src[1]);
            return true;
        case LEGACY_OP_M4X4:
        case LEGACY_OP_M4X3:
        case LEGACY_OP_M3X4:
        case LEGACY_OP_M3X3:
        case LEGACY_OP_M3X2:
            return Matrix(instruction);
        case LEGACY_OP_SETP:
            // The destination is the predicate, which gets all ones or 0, the form that
            // ShaderTransInst_If tests.
            ShaderTransInst_Compare(&base_, guest.token, src[0], src[1], dst);
            return true;
        case LEGACY_OP_TEXLDL:
            return Sample(instruction);

        case LEGACY_OP_LOOP:
        case LEGACY_OP_REP:
        case LEGACY_OP_IF:
        case LEGACY_OP_IFC:
            return OpenBlock(instruction);
        case LEGACY_OP_ENDLOOP:
        case LEGACY_OP_ENDREP:
        case LEGACY_OP_ENDIF:
            return CloseBlock(guest.Opcode());
        case LEGACY_OP_ELSE:
        case LEGACY_OP_BREAK:
            VMGIEmit_Instruction(Program(), guest.info.vmgi, {}, {});
            return true;
        case LEGACY_OP_BREAKC:
            ShaderTransInst_BreakC(&base_, guest.token, src[0], src[1]);
            return true;
        case LEGACY_OP_BREAKP:
            ShaderTransInst_BreakP(&base_, src[0]);
            return true;
        case LEGACY_OP_CALL:
            return ShaderTransInst_Call(&base_, guest.src[0].token);
        case LEGACY_OP_CALLNZ: {
            // Source 0 is the label and source 1 the condition. The IF around the call isn't noted
            // in blocks_, since it is closed at once.
            ShaderTransInst_If(&base_, src[1]);
            const bool isCalled = ShaderTransInst_Call(&base_, guest.src[0].token);
            VMGIEmit_Instruction(Program(), VMGI_OP_ENDIF, {}, {});
            return isCalled;
        }
        case LEGACY_OP_LABEL:
            if (!mainEnded_) {
                Return();  // the main program may not run into a subroutine
            }
            return ShaderTransInst_Label(&base_, guest.src[0].token);
        case LEGACY_OP_RET:
            Return();
            return true;
        // The kind's own translation has passed this opcode on, so neither side knows it and the
        // shader is refused.
        default:
            return false;
    }
}
